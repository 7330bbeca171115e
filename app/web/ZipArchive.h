#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

struct zip;

// The MIDI files and songs in a zip archive. Nothing else in it is looked at: archives from the web may hold
// programs, links, names that lead out of the folder, and files that grow without end.
//
// All functions throw CWebError.
class CZipArchive
{
public:
    struct CEntry
    {
        std::string name; // without folders
        std::uint64_t place;
    };

    explicit CZipArchive(const std::string& path);

    const std::vector<CEntry>& GetEntries() const { return m_entries; } // by name; at least one
    // The file appears under its name when all of it is there and undamaged.
    void Unpack(const CEntry& entry, const std::string& path);

private:
    std::unique_ptr<zip, void (*)(zip*)> m_archive;
    std::vector<CEntry> m_entries;
    std::int64_t m_unpacked = 0; // bytes so far
};
