#pragma once
#include <cstdint>

class CArchive;

namespace NE {

// How the song writes chord names: which of the common spellings stands for each quality.
class CChordNameDisplayOptions
{
public:
    std::uint16_t diminished = 0;        // 0: dim, 1: -
    std::uint16_t diminishedSeventh = 0; // 0: dim7, 1: -7, 2: o
    std::uint16_t halfDiminished = 0;    // 0: m7b5, else o/
    std::uint16_t augmented = 0;         // 0: aug, 1: +
    std::uint16_t majorSeventh = 0;      // 0: maj7, 1: ma7

    bool operator==(const CChordNameDisplayOptions&) const = default;
    void Serialize(CArchive& archive);
};
}
