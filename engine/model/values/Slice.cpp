#include "engine/model/values/Slice.h"

#include "engine/model/values/Error.h"
#include "engine/model/values/MusicDefinitions.h"
#include "engine/model/values/Utility.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <limits>

namespace NE {
namespace {

constexpr char Source[] = "Slice";

bool IsPowerOfTwo(std::int32_t n) { return n > 0 && (n & (n - 1)) == 0; }

// Bits of a position inside a pulse, in 256ths: the lower the first set bit, the weaker.
int LowestOfSixBits(std::int32_t n)
{
    int bit = 0;
    while (bit < 6 && !(n >> bit & 1))
        ++bit;
    return bit;
}

}

CSlice CSlice::MeasureLength(const CMeterDef& meter) { return CSlice(meter.GetMeasureLength()); }

void CSlice::Set(std::int32_t num, std::int32_t den, std::int32_t off, bool normalize)
{
    *this = CSlice(num, den, off);
    if (normalize)
        Normalize();
}

CSlice& CSlice::Normalize()
{
    if (denominator != Whole && IsRealPosition())
        SetExact(numerator, denominator);
    return *this;
}

void CSlice::SetExact(std::int64_t num, std::int64_t den)
{
    ENGINE_ASSERT(den != 0, Source);
    const std::int64_t common = GreatestCommonDivisor(num, den);
    num /= common;
    den /= common;
    ENGINE_ASSERT(Whole % den == 0, Source); // finer than a 1920th
    num *= Whole / den;
    ENGINE_ASSERT(num >= std::numeric_limits<std::int32_t>::min() &&
                      num <= std::numeric_limits<std::int32_t>::max(),
                  Source);
    numerator = static_cast<std::int32_t>(num);
    denominator = Whole;
}

bool CSlice::IsNormalized(bool strict) const
{
    if (denominator == Whole || !IsRealPosition())
        return true;
    return !strict && denominator != 0 &&
           std::abs(GreatestCommonDivisor(numerator, denominator)) == 1;
}

double CSlice::FractionValue() const
{
    ENGINE_ASSERT(IsRealPosition() && denominator != 0, Source);
    return static_cast<double>(numerator) / denominator;
}

void CSlice::CheckComparable(const CSlice& a, const CSlice& b)
{
    ENGINE_ASSERT(a.IsNormalized(false) && b.IsNormalized(false), Source);
}

std::weak_ordering CSlice::CompareOthers(const CSlice& a, const CSlice& b)
{
    CheckComparable(a, b);
    if (a.IsBeforeAll() || b.IsAfterAll())
        return a.numerator == b.numerator ? a.denominator <=> b.denominator
                                          : std::weak_ordering::less;
    if (b.IsBeforeAll() || a.IsAfterAll())
        return std::weak_ordering::greater;
    if (a.denominator == b.denominator)
        return a.numerator != b.numerator ? a.numerator <=> b.numerator : a.offset <=> b.offset;
    return std::int64_t{ a.numerator } * b.denominator <=>
           std::int64_t{ b.numerator } * a.denominator;
}

CSlice& CSlice::AddFraction(const CSlice& other, int sign)
{
    ENGINE_ASSERT(IsRealPosition() && other.IsRealPosition(), Source);
    SetExact(std::int64_t{ numerator } * other.denominator +
                 sign * std::int64_t{ other.numerator } * denominator,
             std::int64_t{ denominator } * other.denominator);
    return *this;
}

CSlice& CSlice::operator*=(std::int32_t factor)
{
    ENGINE_ASSERT(IsRealPosition(), Source);
    SetExact(std::int64_t{ numerator } * factor, denominator);
    return *this;
}

CSlice& CSlice::operator/=(std::int32_t divisor)
{
    ENGINE_ASSERT(IsRealPosition() && divisor != 0, Source);
    if (numerator % divisor == 0)
        numerator /= divisor;
    else
        SetExact(numerator, std::int64_t{ denominator } * divisor);
    return *this;
}

std::int32_t CSlice::IntegerQuotient(const CSlice& divisor) const
{
    ENGINE_ASSERT(IsRealPosition() && divisor.IsRealPosition(), Source);
    ENGINE_ASSERT(divisor.numerator != 0 && denominator != 0, Source);
    return static_cast<std::int32_t>(std::int64_t{ divisor.denominator } * numerator /
                                     (std::int64_t{ denominator } * divisor.numerator));
}

CSlice& CSlice::operator%=(const CSlice& divisor)
{
    const std::int32_t whole = IntegerQuotient(divisor);
    if (whole > 0)
        *this -= divisor * whole;
    return *this;
}

CSlice::Split CSlice::SplitByLengths(std::int32_t groupLength, std::int32_t pulseLength) const
{
    ENGINE_ASSERT(IsPlain() && groupLength > 0 && pulseLength > 0, Source);
    const std::int32_t inGroup = numerator % groupLength;
    return { numerator / groupLength, inGroup / pulseLength, inGroup % pulseLength };
}

CSlice::Split CSlice::SplitMetric(const CMeterDef& meter) const
{
    const CMeterDef::MetricLengths lengths = meter.GetMetricLengths();
    return SplitByLengths(lengths.group, lengths.pulse);
}

int CSlice::CompareMetricStrength(const CSlice& other, const CMeterDef& meter) const
{
    ENGINE_ASSERT(IsRealPosition() && other.IsRealPosition(), Source);
    if (*this == other)
        return 0;
    if (other.IsZero())
        return -1;
    if (IsZero())
        return 0;

    const Split a = SplitMetric(meter), b = other.SplitMetric(meter);
    auto stronger = [](bool first, bool second) { return int{ first } - int{ second }; };
    if (!a.remainder || !b.remainder) {
        if (a.remainder || b.remainder)
            return stronger(!a.remainder, !b.remainder);
        return stronger(!a.pulse, !b.pulse);
    }
    const bool aOnGrid = a.remainder % 15 == 0, bOnGrid = b.remainder % 15 == 0;
    if (!aOnGrid || !bOnGrid)
        return stronger(aOnGrid, bOnGrid);
    const int aBit = LowestOfSixBits(2 * a.remainder / 15),
              bBit = LowestOfSixBits(2 * b.remainder / 15);
    return stronger(aBit > bBit, bBit > aBit);
}

bool CSlice::IsMultipleOfMetricLength(std::int32_t length, const CMeterDef& meter) const
{
    if (IsZero())
        return true;
    ENGINE_ASSERT(IsNormalized() && length > 0, Source);
    if (*this >= MeasureLength(meter))
        return false;
    const auto [group, pulse] = meter.GetMetricLengths();
    if (length >= group)
        return length % group == 0 && numerator % length == 0;
    if (length >= pulse)
        return length % pulse == 0 && numerator % group % length == 0;
    return pulse % length == 0 && numerator % group % pulse % length == 0;
}

bool CSlice::FitsMetricGrid(std::int32_t length, const CMeterDef& meter) const
{
    CSlice start = *this;
    start.Normalize();
    if (!start.IsPlain() || length <= 0 || start.numerator + length > meter.GetMeasureLength())
        return false;
    const auto [group, pulse] = meter.GetMetricLengths();
    if (length == pulse)
        return start.numerator % pulse == 0;
    if (length < pulse)
        return pulse % length == 0 && IsPowerOfTwo(pulse / length) &&
               start.numerator % pulse % length == 0;
    return meter.denominator <= 4 && length % group == 0 && start.numerator % length == 0;
}

CSlice::BeatGroup CSlice::SplitAtBeatGroup(const CMeterDef& meter) const
{
    BeatGroup group{ 0, 0, numerator };
    for (int i = 0; i < meter.GetNumeratorPartCount(); ++i) {
        group.length = meter.numeratorParts[i] * meter.GetBeatUnitLength();
        if (group.position <= group.length)
            break;
        group.position -= group.length;
        group.start += group.length;
    }
    return group;
}

std::int32_t CSlice::GetLargestGridUnit(std::int32_t origin, std::int32_t span,
                                        std::int32_t n) const
{
    std::int32_t unit = std::max(span / n, 1);
    while ((numerator - origin) % unit > 0)
        unit /= 2;
    return unit;
}

int CSlice::GetRhythmicLevelCode(const CSlice& unitA, const CSlice& unitB,
                                 int unitsPerMeasure) const
{
    if (IsZero())
        return 448;
    int count = IntegerQuotient(unitA);
    CSlice rest = *this - unitA * count;
    if (rest.IsZero()) {
        int level = 1;
        while (count % 2 == 0 && unitsPerMeasure % 2 == 0 && unitsPerMeasure) {
            count /= 2;
            unitsPerMeasure /= 2;
            ++level;
        }
        return level % 8 * 64;
    }
    rest -= unitB * rest.IntegerQuotient(unitB);
    if (rest.IsZero())
        return 32;
    if (rest.denominator != Whole || rest.numerator % 5 != 0)
        return 0;
    const int code = rest.numerator % 3 ? 8 : 16;
    int factors = 0;
    for (std::int32_t n = rest.numerator - rest.numerator % 3; n && n % 2 == 0; n /= 2)
        ++factors;
    return code + factors % 8;
}

std::int32_t CSlice::InterpolateToRange(std::int32_t x0, const CSlice& from, std::int32_t x1,
                                        const CSlice& to) const
{
    ENGINE_ASSERT(x0 < x1, Source);
    if (denominator == from.denominator && denominator == to.denominator) {
        const std::int64_t length = std::int64_t{ to.numerator } - from.numerator;
        if (length == 0)
            return x0;
        const std::int64_t position = std::int64_t{ numerator } - from.numerator;
        return static_cast<std::int32_t>((x0 * length + position * (x1 - x0)) / length);
    }
    const double length = to.FractionDifference(from);
    return length == 0
               ? x0
               : static_cast<std::int32_t>(x0 + FractionDifference(from) * (x1 - x0) / length);
}

void CSlice::Serialize(CArchive& ar)
{
    ar.Int16(numerator);
    ar.Int16(denominator);
    ar.Int16(offset);
    if (ar.IsLoading() && IsRealPosition()) {
        if (denominator == 0 || Whole % denominator) // only in a damaged file
            denominator = Whole;
        Normalize();
    }
}

}
