#pragma once
#include "engine/model/values/Location.h"

#include <optional>
#include <string>
#include <vector>

namespace NE {
class CSong;
}

// A stretch that is played several times, slower at first. Each score view has its own.
struct CPracticeLoop
{
    CPracticeLoop(); // as the user chose last

    NE::CLocation from;
    std::optional<NE::CLocation> to; // the beginning of what is left out; none: the end of the song
    int times, pauseBefore, pauseBetween; // seconds
    int firstPercent, lastPercent;        // of the written tempo

    int GetPercent(int loop) const; // from 0
};

struct CMarkPlace
{
    NE::CLocation place;
    std::string name;
};
std::vector<CMarkPlace> FindRehearsalMarks(const NE::CSong& song);
