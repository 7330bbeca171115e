#pragma once
#include <compare>
#include <cstdint>

class CArchive;

namespace NE {
class CMeterDef;

// A position or a length inside one measure, as a fraction of a whole note. Normal form is 1920ths,
// so that one unit is one tick: CSlice(480) is a quarter note, or the second beat.
//
// Three numerators are sentinels, not positions: "before all" and "after all" sort around all real
// positions, and their denominator is their rank among themselves; "unset" stands for no slice at
// all. The offset orders objects that share one instant: grace notes before their chord, a clef
// before the notes.
class CSlice
{
public:
    static constexpr std::int32_t Whole = 1920; // units of a whole note
    static constexpr std::int32_t BeforeAllCode = 30001;
    static constexpr std::int32_t AfterAllCode = 30002;
    static constexpr std::int32_t UnsetCode = 30003;

    // Offsets below this bound carry a bias: they sort before all others at their instant, and
    // their displacement is the offset plus 5000. See GetDisplacement.
    static constexpr std::int32_t LowestPlainOffset = -3080;
    static constexpr std::int32_t OffsetBias = 5000;
    static constexpr std::int32_t MidMeasureClefOffset = -10001;

    std::int32_t numerator = 0;
    std::int32_t denominator = Whole;
    std::int32_t offset = 0;

    constexpr CSlice() = default;
    constexpr explicit CSlice(std::int32_t units) : numerator(units) {}
    // The three fields as they are; Normalize() brings a fraction to 1920ths.
    constexpr CSlice(std::int32_t numerator, std::int32_t denominator, std::int32_t offset = 0)
        : numerator(numerator), denominator(denominator), offset(offset)
    {
    }
    static constexpr CSlice BeforeAll(int rank) { return { BeforeAllCode, rank }; }
    static constexpr CSlice AfterAll(int rank) { return { AfterAllCode, rank }; }
    static constexpr CSlice Unset() { return { UnsetCode, UnsetCode }; }
    static CSlice MeasureLength(const CMeterDef& meter);

    void Init(std::int32_t units) { *this = CSlice(units); }
    void SetZero() { *this = CSlice(); }
    void SetUnset() { *this = Unset(); }
    void Set(std::int32_t num, std::int32_t den, std::int32_t off = 0, bool normalize = true);
    void SetMeasureLength(const CMeterDef& meter) { *this = MeasureLength(meter); }
    // Brings a fraction to 1920ths; an internal error when it is finer than that. Sentinels stay.
    CSlice& Normalize();

    constexpr bool IsSet() const { return numerator != UnsetCode; }
    constexpr bool IsRealPosition() const
    {
        return static_cast<std::uint32_t>(numerator) - std::uint32_t{ BeforeAllCode } > 2u;
    }
    constexpr bool IsBeforeAll() const { return numerator == BeforeAllCode; }
    constexpr bool IsAfterAll() const { return numerator == AfterAllCode; }
    constexpr bool IsBeforeAllWithRank(int rank) const
    {
        return IsBeforeAll() && denominator == rank;
    }
    constexpr bool IsAfterAllWithRank(int rank) const
    {
        return IsAfterAll() && denominator == rank;
    }
    constexpr bool IsZero() const { return numerator == 0; }
    // Strict: in 1920ths or a sentinel. Otherwise a fully reduced fraction will do as well.
    bool IsNormalized(bool strict = true) const;
    // False for positions inside tuplets, and for sentinels.
    constexpr bool IsOn128thNoteGrid() const
    {
        return IsRealPosition() && denominator == Whole && numerator % 15 == 0;
    }
    constexpr std::int32_t ToUnits() const
    {
        return denominator == Whole ? numerator : UnitsOfFraction(numerator, denominator);
    }
    double FractionValue() const;
    double FractionDifference(const CSlice& other) const
    {
        return FractionValue() - other.FractionValue();
    }
    // How far the offset moves the object from its fraction, in units. A clef only stands before the notes.
    constexpr std::int32_t GetDisplacement() const
    {
        if (offset == MidMeasureClefOffset)
            return 0;
        return offset < LowestPlainOffset ? offset + OffsetBias : offset;
    }

    // The order of everything in a measure. Slices with unequal denominators compare as fractions
    // and ignore the offsets; equality never does.
    friend std::weak_ordering operator<=>(const CSlice& a, const CSlice& b)
    {
        if (a.denominator == Whole && b.denominator == Whole)
            return a.numerator != b.numerator ? a.numerator <=> b.numerator : a.offset <=> b.offset;
        return CompareOthers(a, b);
    }
    friend bool operator==(const CSlice& a, const CSlice& b)
    {
        return a.IsSameTime(b) && a.offset == b.offset;
    }
    // Equal but for the offset.
    bool IsSameTime(const CSlice& other) const
    {
        if (denominator != Whole || other.denominator != Whole)
            CheckComparable(*this, other);
        return numerator == other.numerator && denominator == other.denominator;
    }

    CSlice& operator+=(const CSlice& other)
    {
        if (!IsPlain() || !other.IsPlain())
            return AddFraction(other, 1);
        numerator += other.numerator;
        return *this;
    }
    CSlice& operator-=(const CSlice& other)
    {
        if (!IsPlain() || !other.IsPlain())
            return AddFraction(other, -1);
        numerator -= other.numerator;
        return *this;
    }
    CSlice& operator*=(std::int32_t factor);
    CSlice& operator/=(std::int32_t divisor);
    // What is left after taking the divisor away as often as it fits; unchanged when negative.
    CSlice& operator%=(const CSlice& divisor);
    friend CSlice operator+(CSlice a, const CSlice& b) { return a += b; }
    friend CSlice operator-(CSlice a, const CSlice& b) { return a -= b; }
    friend CSlice operator*(CSlice a, std::int32_t factor) { return a *= factor; }
    friend CSlice operator/(CSlice a, std::int32_t divisor) { return a /= divisor; }
    friend CSlice operator%(CSlice a, const CSlice& divisor) { return a %= divisor; }
    CSlice AddUnits(std::int32_t units) const { return *this + CSlice(units); }
    CSlice SubtractUnits(std::int32_t units) const { return *this - CSlice(units); }
    // How many whole divisors fit.
    std::int32_t IntegerQuotient(const CSlice& divisor) const; // No command uses this.

    // A position as group of beats, pulse in the group, and what is left of the pulse.
    struct Split
    {
        std::int32_t group, pulse, remainder;
    };
    Split SplitByLengths(std::int32_t groupLength, std::int32_t pulseLength) const;
    Split SplitMetric(const CMeterDef& meter) const;
    // 1: this position is metrically stronger, -1: weaker, 0: as strong, or not to be ranked. The
    // downbeat is stronger than all others, but returns 0 when it is this one.
    int CompareMetricStrength(const CSlice& other, const CMeterDef& meter) const;
    // No command uses this.
    bool IsMultipleOfMetricLength(std::int32_t length, const CMeterDef& meter) const;
    // Does a note of that length, starting here, sit on the metric grid?
    bool FitsMetricGrid(std::int32_t length, const CMeterDef& meter) const;
    struct BeatGroup
    {
        std::int32_t start, length; // of the group; no length without a meter
        std::int32_t position;      // of this slice in the group
    };
    BeatGroup SplitAtBeatGroup(const CMeterDef& meter) const; // No command uses this.
    // The largest halving of span / n on which the position falls, counted from the origin.
    // No command uses this.
    std::int32_t GetLargestGridUnit(std::int32_t origin, std::int32_t span, std::int32_t n) const;
    // A number that orders slices by metric weight while voices are split: 448 on the downbeat,
    // multiples of 64 on units A, 32 on units B, small numbers below. No command uses this.
    int GetRhythmicLevelCode(const CSlice& unitA, const CSlice& unitB, int unitsPerMeasure) const;
    // Maps this slice from the range from..to onto x0..x1.
    std::int32_t InterpolateToRange(std::int32_t x0, const CSlice& from, std::int32_t x1,
                                    const CSlice& to) const;

    // Three 16-bit words, each with its sign.
    void Serialize(CArchive& archive);

private:
    constexpr bool IsPlain() const { return denominator == Whole && IsRealPosition(); }
    static constexpr std::int32_t UnitsOfFraction(std::int64_t num, std::int32_t den)
    {
        return den == 0 ? 0 : static_cast<std::int32_t>(num * Whole / den);
    }
    static std::weak_ordering CompareOthers(const CSlice& a, const CSlice& b);
    static void CheckComparable(const CSlice& a, const CSlice& b);
    CSlice& AddFraction(const CSlice& other, int sign);
    void SetExact(std::int64_t num, std::int64_t den);
};

inline constexpr std::int32_t TicksPerQuarterNote = CSlice::Whole / 4;

inline constexpr CSlice SliceZero{};
inline constexpr CSlice SliceSongEnd{ 0x3FFFFFFF };              // to the end of the song
inline constexpr CSlice SliceSystemStart = CSlice::BeforeAll(5); // barline at a system's start
inline constexpr CSlice SliceSpacerBeforeClef = CSlice::BeforeAll(10);
inline constexpr CSlice SliceClef = CSlice::BeforeAll(20);
inline constexpr CSlice SliceKeySignature = CSlice::BeforeAll(30);
inline constexpr CSlice SliceMeter = CSlice::BeforeAll(40);
inline constexpr CSlice SliceStartRepeat = CSlice::BeforeAll(50); // after the signatures
inline constexpr CSlice SliceSpacerAfterSignatures = CSlice::BeforeAll(60);
inline constexpr CSlice SliceClefAtEnd = CSlice::AfterAll(80);  // the next measure's
inline constexpr CSlice SliceMeasureEnd = CSlice::AfterAll(90); // the measure's barline
}
