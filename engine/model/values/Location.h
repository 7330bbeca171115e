#pragma once
#include "engine/model/values/Slice.h"

#include <string>

namespace NE {

// A position in the song: the index of a measure, counted from 0, and a slice inside it. It is
// normalised against a meter when the slice lies inside that measure. Ticks come from the conductor.
class CLocation
{
public:
    std::int32_t measure = 0;
    CSlice slice;

    constexpr CLocation() = default;
    constexpr explicit CLocation(std::int32_t measure, std::int32_t units = 0)
        : measure(measure), slice(units)
    {
    }
    // The slice must be in 1920ths, or a sentinel.
    CLocation(std::int32_t measure, const CSlice& slice);
    // Any slice; carried over into other measures when it lies outside this one.
    CLocation(std::int32_t measure, const CSlice& slice, const CMeterDef& meter);

    void SetZero() { *this = CLocation(); }
    // Carries whole measures between slice and index, all of them in the given meter.
    CLocation& Normalize(const CMeterDef& meter);
    CLocation& AddUnits(std::int32_t units, const CMeterDef& meter);
    CLocation& SubtractUnits(std::int32_t units, const CMeterDef& meter)
    {
        return AddUnits(-units, meter);
    }

    friend bool operator==(const CLocation& a, const CLocation& b)
    {
        return a.measure == b.measure && a.slice == b.slice;
    }
    friend std::weak_ordering operator<=>(const CLocation& a, const CLocation& b)
    {
        return a.measure != b.measure ? a.measure <=> b.measure : a.slice <=> b.slice;
    }

    // "3:480": measure and units, for warnings.
    std::string Format(bool oneBased) const;

    // Three 16-bit words without sign: measure, numerator, denominator. The slice's offset is not
    // stored and stays as it was.
    void Serialize(CArchive& archive);
};
}
