// Shows what is in an object archive, such as a song file: archive-tree FILE
//
//        0 CSong #2, version 513
//       13   CTrackList #4, version 513
//       29     count 1
//
// Each line begins with its place in the file. Only the classes know what their records hold, so
// the values stand in the order in which the classes read them, with their size: b (a byte), w
// (two) or d (four). "-> #4" refers to an object that stands elsewhere, "-> none" to none.
#include "platform/core/Archive.h"
#include "platform/core/File.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <cstdlib>
#include <unordered_map>

namespace {

std::string Hex(const std::uint8_t* bytes, std::size_t size)
{
    std::string text;
    for (std::size_t i = 0; i < size; ++i) {
        constexpr const char* digits = "0123456789abcdef";
        text += { digits[bytes[i] >> 4], digits[bytes[i] & 15], ' ' };
    }
    return text;
}

class CTreePrinter : public CArchiveObserver
{
public:
    ~CTreePrinter() override { EndLine(); }

    void OnClass(const CRuntimeClass& c, int schema, std::uint32_t) override
    {
        m_schemas[&c] = schema;
    }
    void OnObjectBegin(const CObject& object, std::uint32_t number, std::size_t at) override
    {
        const CRuntimeClass& c = object.GetRuntimeClass();
        EndLine();
        Add(at, std::string(c.name) + " #" + std::to_string(number) + ", version " +
                    std::to_string(m_schemas[&c]));
        EndLine();
        ++m_depth;
    }
    void OnObjectEnd(const CObject&) override
    {
        EndLine();
        --m_depth;
    }
    void OnReference(std::uint32_t number, std::size_t at) override
    {
        Add(at, number ? "-> #" + std::to_string(number) : "-> none");
    }
    void OnNumber(std::int64_t value, int bytes, std::size_t at) override
    {
        Add(at, (bytes == 1 ? "b" : bytes == 2 ? "w" : "d") + std::to_string(value));
    }
    void OnCount(std::size_t count, std::size_t at) override
    {
        Add(at, "count " + std::to_string(count));
    }
    void OnText(const std::string& text, std::size_t at) override { Add(at, '"' + text + '"'); }
    void OnBytes(const std::uint8_t* bytes, std::size_t size, std::size_t at) override
    {
        for (std::size_t i = 0; i < size; i += 16)
            Add(at + i, Hex(bytes + i, std::min<std::size_t>(size - i, 16)));
    }

private:
    void Add(std::size_t at, const std::string& text)
    {
        if (m_column + text.size() > 100)
            EndLine();
        if (m_column == 0) {
            // Chains of objects go far deeper than a screen is wide.
            const int indent = 2 * std::min(m_depth, 20);
            m_column = std::printf("%8zu %*s", at, indent, "");
            if (m_depth > 20)
                m_column += std::printf("(%d) ", m_depth);
        } else {
            m_column += std::printf("  ");
        }
        m_column += std::printf("%s", text.c_str());
    }
    void EndLine()
    {
        if (m_column > 0)
            std::puts("");
        m_column = 0;
    }

    std::unordered_map<const CRuntimeClass*, int> m_schemas;
    int m_depth = 0;
    std::size_t m_column = 0;
};

int PrintTree(const std::vector<std::uint8_t>& bytes)
{
    CArchive ar(bytes.data(), bytes.size());
    try {
        CTreePrinter printer;
        ar.SetObserver(&printer);
        ar.ReadObject(CObject::Class);
    } catch (const std::exception& e) {
        const std::size_t at = ar.Position();
        std::printf("%s\n%8zu %s\n", e.what(), at,
                    Hex(&bytes[at], std::min<std::size_t>(ar.BytesLeft(), 32)).c_str());
        return EXIT_FAILURE;
    }
    if (ar.BytesLeft() > 0)
        std::printf("%8zu %zu more bytes\n", ar.Position(), ar.BytesLeft());
    return EXIT_SUCCESS;
}

} // namespace

int main(int argc, char** argv)
{
    if (argc != 2) {
        std::fputs("Use: archive-tree FILE\n", stderr);
        return EXIT_FAILURE;
    }
    int result = EXIT_FAILURE;
    try {
        result = PrintTree(ReadFile(argv[1]));
    } catch (const CFileException& e) {
        std::fprintf(stderr, "%s\n", e.what());
    }
    std::fflush(stdout);
    std::_Exit(result); // the objects need not be taken apart one by one
}
