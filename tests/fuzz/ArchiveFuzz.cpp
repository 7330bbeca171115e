// Reads what libFuzzer makes up as an archive of small classes that use every kind of call.
#include "platform/core/Archive.h"

class CFuzzNode : public CObject
{
    OBJECT_CLASS(CFuzzNode)
public:
    void Serialize(CArchive& ar) override
    {
        int number = 0;
        std::string text;
        std::vector<std::uint8_t> bytes;
        ar.UInt8(number);
        if (number & 1)
            ar.Text(text);
        if (number & 2) {
            ar.Int32(number);
            ar.Bytes(bytes, number);
        }
        if (number & 4)
            ar.Skip(3);
        if (number & 8) {
            m_links.resize(ar.Count(m_links.size()));
            for (CObject*& link : m_links)
                ar.Ref(link);
        }
        ar.Ref(m_next);
    }

private:
    CFuzzNode* m_next = nullptr;
    std::vector<CObject*> m_links;
};
PERSISTENT_CLASS(CFuzzNode, CObject, 513)

class CFuzzLeaf : public CObject
{
    OBJECT_CLASS(CFuzzLeaf)
};
PERSISTENT_CLASS(CFuzzLeaf, CObject, 0)

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    CArchive ar(data, size);
    try {
        ar.ReadObject(CFuzzNode::Class);
    } catch (const CArchiveException&) {
    }
    for (CObject* object : ar.LoadedObjects())
        delete object;
    return 0;
}
