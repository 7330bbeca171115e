#include "engine/model/values/Location.h"

#include "engine/model/values/Error.h"
#include "engine/model/values/MusicDefinitions.h"
#include "platform/core/Archive.h"

namespace NE {
namespace {
constexpr char Source[] = "Location";
}

CLocation::CLocation(std::int32_t measure, const CSlice& slice) : measure(measure), slice(slice)
{
    ENGINE_ASSERT(slice.IsNormalized(), Source);
}

CLocation::CLocation(std::int32_t measure, const CSlice& slice, const CMeterDef& meter)
    : measure(measure), slice(slice)
{
    Normalize(meter);
}

CLocation& CLocation::Normalize(const CMeterDef& meter)
{
    slice.Normalize();
    const std::int32_t length = meter.GetMeasureLength();
    ENGINE_ASSERT(slice.IsRealPosition() && length > 0, Source);
    std::int32_t measures = slice.numerator / length;
    if (slice.numerator % length < 0)
        --measures;
    measure += measures;
    slice.numerator -= measures * length;
    return *this;
}

CLocation& CLocation::AddUnits(std::int32_t units, const CMeterDef& meter)
{
    slice += CSlice(units);
    return Normalize(meter);
}

std::string CLocation::Format(bool oneBased) const
{
    return std::to_string(measure + oneBased) + ':' + std::to_string(slice.numerator);
}

void CLocation::Serialize(CArchive& ar)
{
    ar.UInt16(measure);
    ar.UInt16(slice.numerator);
    ar.UInt16(slice.denominator);
    if (ar.IsLoading() && slice.IsRealPosition()) {
        if (slice.denominator == 0 || CSlice::Whole % slice.denominator) // only in a damaged file
            slice.denominator = CSlice::Whole;
        slice.Normalize();
    }
}

}
