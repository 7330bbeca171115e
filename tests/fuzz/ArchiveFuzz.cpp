// Reads what libFuzzer makes up as an archive of small classes that use every kind of call.
#include "platform/core/Archive.h"

// Only these are read: objects of the engine, whose classes are linked too, delete each other.
class CFuzzObject : public CObject
{
    OBJECT_CLASS(CFuzzObject)
};
PERSISTENT_CLASS(CFuzzObject, CObject, 0)

class CFuzzNode : public CFuzzObject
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
            for (CFuzzObject*& link : m_links)
                ar.Ref(link);
        }
        ar.Ref(m_next);
    }

private:
    CFuzzNode* m_next = nullptr;
    std::vector<CFuzzObject*> m_links;
};
PERSISTENT_CLASS(CFuzzNode, CFuzzObject, 513)

class CFuzzLeaf : public CFuzzObject
{
    OBJECT_CLASS(CFuzzLeaf)
};
PERSISTENT_CLASS(CFuzzLeaf, CFuzzObject, 0)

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
