#pragma once
#include "Undo/src/UndoObj.h"

#include <cstdint>

namespace NE {
class CConductor;
class CLocation;

// How many measures are counted in before playback or recording begins, and how many are played past
// its end. Each song has its own.
class CPickupBeatsOptions : public CUndoObj
{
    OBJECT_CLASS(CPickupBeatsOptions)

public:
    struct Values
    {
        std::uint8_t additionalPickupBeats = 1;
        std::uint16_t countInMeasures = 1;
        std::uint16_t fullMeasures = 0; // kept for the file only, as the next
        std::uint8_t countHangoverBeats = 1;
        std::uint16_t hangoverMeasures = 1;
        std::uint8_t evenWithoutMetronome = 1;
        std::uint8_t forPlaybackToo = 1;          // else before recording only
        std::int16_t practiceCountInMeasures = 0; // before each practice loop

        bool operator==(const Values&) const = default;
    };

    const Values& Get() const { return m_values; }
    void SetOptions(CUndoManager* undo, const Values& values);

    // From the beginning of the count-in to the start, in ticks.
    int CountInTicks(CConductor& conductor, const CLocation& start, bool practice) const;
    int HangoverTicks(CConductor& conductor, const CLocation& end) const; // No command uses this.

    void Serialize(CArchive& archive) override;

private:
    Values m_values;

    UNDO_STATE(CPickupBeatsOptions, CUndoObj, m_values)
};
}
