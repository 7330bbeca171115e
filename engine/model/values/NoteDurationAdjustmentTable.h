#pragma once
#include <array>
#include <cstdint>

class CArchive;

namespace NE {

// How much before its notated end a note is released, by note value. Each song has one.
class CNoteDurationAdjustmentTable
{
public:
    static constexpr int Classes = 13;

    // The class of a duration in ticks: from 0, a sixty-fourth, to 12, a whole note.
    static int Classify(std::int32_t duration);
    // Ticks to add to the notated end; negative.
    std::int32_t Lookup(std::int32_t duration) const { return m_adjustments[Classify(duration)]; }
    std::int32_t GetAdjustment(int durationClass) const { return m_adjustments[durationClass]; }
    void SetAdjustment(int durationClass, std::int32_t ticks)
    {
        m_adjustments[durationClass] = ticks;
    }

    void Serialize(CArchive& archive);

private:
    std::array<std::int32_t, Classes> m_adjustments{ -3,  -5,  -7,  -7,  -7,  -7, -7,
                                                     -11, -15, -22, -30, -45, -60 };
};
}
