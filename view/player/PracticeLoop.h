#pragma once
#include "engine/model/values/Location.h"

#include <optional>
#include <string>
#include <vector>

namespace NE {
class CSong;
}

struct CMarkPlace
{
    NE::CLocation place;
    std::string name;
};
std::vector<CMarkPlace> FindRehearsalMarks(const NE::CSong& song);

// A stretch that is played several times, slower at first. Each score view has its own. An end at which
// a rehearsal mark stands stays with that mark when the song is edited.
class CPracticeLoop
{
public:
    CPracticeLoop(); // as the user chose last

    // `to` is exclusive; without it the loop runs to the end of the song.
    void SetRange(const NE::CSong& song, const NE::CLocation& from,
                  const std::optional<NE::CLocation>& to);
    // Where a mark was deleted, the loop begins or ends with the song.
    NE::CLocation GetFrom(const NE::CSong& song) const;
    std::optional<NE::CLocation> GetTo(const NE::CSong& song) const;
    int GetPercent(int loop) const; // from 0

    int times, pauseBefore, pauseBetween; // seconds
    int firstPercent, lastPercent;        // of the written tempo

private:
    CMarkPlace m_from; // without a name where no mark stands
    std::optional<CMarkPlace> m_to;
};
