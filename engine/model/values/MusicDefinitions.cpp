#include "engine/model/values/MusicDefinitions.h"

#include "engine/model/values/Error.h"
#include "engine/model/values/Utility.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace NE {
namespace {

constexpr char Source[] = "Notedefs";

bool IsPowerOfTwo(std::int64_t n) { return n > 0 && (n & (n - 1)) == 0; }

int Log2(std::int32_t n) { return std::bit_width(static_cast<std::uint32_t>(n)) - 1; }

int PitchClass(int pitch) { return (pitch % 12 + 12) % 12; }

[[noreturn]] void RefuseMeter() { ThrowNotationWarning(11050, "Invalid meter numerator"); }

}

// ---- Clefs and staff positions ------------------------------------------------------------------
namespace {

struct ClefRow
{
    ClefCode clef;
    int topLineStep; // none: every step lies on the top line
    int topLinePitch;
};
constexpr int NoStep = -1;
constexpr ClefRow Clefs[] = {
    { ClefNone, NoStep, 0 },   { ClefPercussion, NoStep, 0 }, { ClefBass, 33, 57 },
    { ClefTenor, 37, 64 },     { ClefAlto, 39, 67 },          { ClefTreble, 45, 77 },
    { ClefTreble8Up, 52, 89 }, { ClefTreble8Down, 38, 65 },
};

const ClefRow& RowOf(ClefCode clef)
{
    for (const ClefRow& row : Clefs) {
        if (row.clef == clef)
            return row;
    }
    ENGINE_FAIL(Source);
}

}

int DiatonicStepToStaffPosition(int diatonicStep, ClefCode clef)
{
    const int top = RowOf(clef).topLineStep;
    return top == NoStep ? 0 : top - diatonicStep;
}

int GetClefTopLinePitch(ClefCode clef) { return RowOf(clef).topLinePitch; }

// ---- Accidentals --------------------------------------------------------------------------------
AccidentalCode AccidentalListIndexToCode(int index)
{
    constexpr AccidentalCode codes[] = { AccidentalNatural, AccidentalSharp, AccidentalFlat,
                                         AccidentalDoubleFlat };
    ENGINE_ASSERT(index >= 1 && index <= 4, Source);
    return codes[index - 1];
}

int AccidentalCodeToListIndex(AccidentalCode accidental)
{
    switch (accidental) {
    case AccidentalNatural: return 1;
    case AccidentalSharp: return 2;
    case AccidentalFlat: return 3;
    case AccidentalDoubleFlat: return 4;
    default: ENGINE_FAIL(Source);
    }
}

int GetAccidentalSemitones(AccidentalCode accidental)
{
    switch (accidental) {
    case AccidentalSharp: return 1;
    case AccidentalDoubleSharp: return 2;
    case AccidentalFlat: return -1;
    case AccidentalDoubleFlat: return -2;
    default: return 0;
    }
}

char GetAccidentalGlyph(AccidentalCode accidental)
{
    if (IsAccidentalVariant8(accidental))
        return "QRSTU"[accidental - 9];
    if (IsBaseAccidentalCode(accidental) || IsAccidentalVariant24(accidental))
        return "LMNOP"[accidental % 8 - 1];
    return 'N';
}

// ---- Note values --------------------------------------------------------------------------------
NoteValue DecomposeDuration(std::int32_t units)
{
    NoteValue value;
    if (units <= 0)
        return value;
    if (units % 3 != 0) {
        value.tuplet = 3;
        value.valueClass = 1;
        units *= 3;
    } else if (units % 5 != 0) {
        value.tuplet = 5;
        value.valueClass = 2;
        units *= 5;
    }

    // A dotted length is 3, 7 or 15 times its shortest part.
    std::int32_t undotted = units / 15;
    if (undotted % 15 == 0) {
        value.dots = 3;
        undotted = units / 225 * 8;
    } else if (undotted % 3 == 0) {
        value.dots = 1;
        undotted = units / 45 * 2;
    } else if (undotted % 7 == 0) {
        value.dots = 2;
        undotted = units / 105 * 4;
    }
    if (undotted <= 0)
        return value;
    value.valueClass += 5 - Log2(undotted);
    value.plain = units % 15 == 0 && IsPowerOfTwo(undotted);
    return value;
}

std::int32_t DurationClassToUnits(int valueClass, int dots, int tuplet)
{
    std::int32_t units = valueClass > 0 ? 480 >> valueClass : 480 << -valueClass;
    units = units * 2 - (units >> dots);
    return tuplet ? units * (1 << Log2(tuplet)) / tuplet : units;
}

std::int32_t GetLargestBinaryUnit(std::int32_t units)
{
    ENGINE_ASSERT(units >= 15, Source);
    return 15 << Log2(units / 15);
}

// ---- Meters: the numerator ----------------------------------------------------------------------
CMeterDef::CMeterDef(std::string_view numerator, int denominator, int style)
    : denominator(static_cast<std::uint8_t>(denominator)), style(static_cast<std::uint8_t>(style))
{
    if (numerator.empty())
        return;
    if (!ParseNumerator(numerator) || !IsPowerOfTwo(denominator) || denominator > 64)
        RefuseMeter();
    if (GetMeasureLength() >= MeasureLengthLimit)
        RefuseMeter();
}

bool CMeterDef::ParseNumerator(std::string_view text)
{
    std::array<std::uint8_t, 5> parts{};
    for (std::size_t count = 0;; ++count) {
        // A plus at the very beginning is a sign.
        const std::size_t plus = text.find('+', count == 0 ? 1 : 0);
        const std::string piece(text.substr(0, plus));
        const long value = std::strtol(piece.c_str(), nullptr, 10);
        if (count == 4 || value < 1 || value > 255)
            return false;
        parts[count] = static_cast<std::uint8_t>(value);
        if (plus == std::string_view::npos)
            break;
        text.remove_prefix(plus + 1);
    }
    numeratorParts = parts;
    return true;
}

std::string CMeterDef::FormatNumerator() const
{
    std::string text;
    for (int i = 0; i < GetNumeratorPartCount(); ++i)
        text += (i ? "+" : "") + std::to_string(numeratorParts[i]);
    return text;
}

int CMeterDef::GetNumeratorPartCount() const
{
    int count = 0;
    while (count < 4 && numeratorParts[count])
        ++count;
    return count;
}

int CMeterDef::GetNumeratorSum() const
{
    int sum = 0;
    for (int i = 0; i < 4 && numeratorParts[i]; ++i)
        sum += numeratorParts[i];
    return sum;
}

int CMeterDef::GetEqualPartCount() const
{
    const int count = GetNumeratorPartCount();
    const auto end = numeratorParts.begin() + count;
    return std::all_of(numeratorParts.begin(), end,
                       [this](std::uint8_t part) { return part == numeratorParts[0]; })
               ? count
               : 0;
}

bool CMeterDef::HasHalfNoteGroups() const
{
    return denominator && GetEqualPartCount() && numeratorParts[0] * 128 / denominator % 64 == 0;
}

bool operator==(const CMeterDef& a, const CMeterDef& b)
{
    return a.denominator == b.denominator &&
           std::strncmp(reinterpret_cast<const char*>(a.numeratorParts.data()),
                        reinterpret_cast<const char*>(b.numeratorParts.data()),
                        a.numeratorParts.size()) == 0;
}

void CMeterDef::SimplifyNumerator()
{
    const int count = GetEqualPartCount(), part = numeratorParts[0];
    const bool simple =
        (count == 2 && (part == 2 || part == 4)) || (count == 4 && (part == 2 || part == 4));
    if (simple)
        numeratorParts = { static_cast<std::uint8_t>(count * part) };
}

void CMeterDef::CollapseOnes()
{
    const int count = GetEqualPartCount();
    if (count > 1 && numeratorParts[0] == 1)
        numeratorParts = { static_cast<std::uint8_t>(count) };
}

// ---- Meters: groups, pulses and beats -----------------------------------------------------------
CMeterDef::MetricLengths CMeterDef::GetMetricLengths() const
{
    ENGINE_ASSERT(denominator == 1 || denominator == 2 || denominator == 4 || denominator >= 8,
                  Source);
    const std::int32_t unit = GetBeatUnitLength();
    if (!HasSinglePart())
        return { unit, unit };

    const int n = numeratorParts[0];
    switch (denominator) {
    case 1: return { 1920, 1920 };
    case 2: return { 960, 480 };
    case 4:
        if (n == 1)
            return { 240, 240 };
        if (n == 2 || n == 3)
            return { 480, 480 };
        return { n % 3 == 0 ? 1440 : 960, 480 };
    default:
        if (n % 3 == 0)
            return { 5760 / denominator, 5760 / denominator / 3 };
        if (n == 1 || n == 2 || n == 4)
            return { n * unit, n * unit };
        return { unit, unit };
    }
}

CMeterDef::PulsePosition CMeterDef::SplitIntoPulses(std::int32_t position) const
{
    const std::int32_t pulse = GetPulseLength();
    position = std::min(position, GetMeasureLength() - 1);
    return { position / pulse, position % pulse };
}

std::int32_t CMeterDef::MeasureBeatTickToUnits(std::int32_t pulse, std::int32_t remainder) const
{
    const std::int64_t units = std::int64_t{ pulse } * GetPulseLength() + remainder;
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(units, 0, GetMeasureLength()));
}

CMeterDef::Beats CMeterDef::GetBeatPositions() const
{
    Beats beats;
    if (HasSinglePart()) {
        const auto [group, pulse] = GetMetricLengths();
        beats.length = pulse;
        for (std::int32_t at = 0; at < GetMeasureLength(); at += pulse)
            beats.positions.push_back(at % group == 0 ? at : -at);
        return beats;
    }
    beats.length = GetBeatUnitLength();
    std::int32_t at = 0;
    for (int i = 0; i < GetNumeratorPartCount(); ++i) {
        for (int beat = 0; beat < numeratorParts[i]; ++beat, at += beats.length)
            beats.positions.push_back(beat == 0 ? at : -at);
    }
    return beats;
}

std::int32_t CMeterDef::GetDefaultGridUnit() const
{
    const std::int32_t unit = std::min(GetBeatUnitLength(), 240);
    return unit < GetMeasureLength() / 8 ? 2 * GetBeatUnitLength() : unit;
}

CMeterDef CMeterDef::GetBeamGroupingMeter() const
{
    if (!denominator)
        return {};
    CMeterDef grouping = *this;
    if (HasSinglePart()) {
        const int n = numeratorParts[0];
        grouping.style = 0;
        if (n == 3) {
            grouping.numeratorParts = { 2, 2, 2 };
            grouping.denominator *= 2;
            return grouping;
        }
        if (n > 15) {
            const auto quarter = static_cast<std::uint8_t>((1 << Log2(n)) / 4);
            grouping.numeratorParts = { static_cast<std::uint8_t>(n - 3 * quarter), quarter,
                                        quarter, quarter };
            return grouping;
        }
        static constexpr std::array<std::uint8_t, 5> byNumerator[] = {
            {},
            { 1 },
            { 1, 1 },
            { 2, 2, 2 },
            { 1, 1, 1, 1 },
            { 3, 2 },
            { 3, 3 },
            { 3, 2, 2 },
            { 2, 2, 2, 2 },
            { 3, 3, 3 },
            { 3, 2, 3, 2 },
            { 3, 3, 3, 2 },
            { 3, 3, 3, 3 },
            { 4, 3, 3, 3 },
            { 4, 3, 4, 3 },
            { 4, 4, 4, 3 },
        };
        grouping.numeratorParts = byNumerator[n];
    }
    if (denominator == 2 || denominator == 4) {
        for (std::uint8_t& part : grouping.numeratorParts)
            part = static_cast<std::uint8_t>(std::min(part * 8 / denominator, 255));
        grouping.denominator = 8;
    }
    return grouping;
}

// ---- Meters: where positions fall ---------------------------------------------------------------
std::int32_t CMeterDef::GetMetricUnitAt(std::int32_t position, bool wholeMeasure) const
{
    std::int32_t unit = GetBeatUnitLength();
    ENGINE_ASSERT(unit > 0, Source);
    if (!wholeMeasure && HasSinglePart()) {
        if (IsPowerOfTwo(numeratorParts[0]))
            unit = GetMeasureLength();
        else if (numeratorParts[0] % 3 == 0 && position % (3 * unit) == 0)
            return 3 * unit;
    }
    if (position % unit == 0)
        return unit;

    std::int32_t inUnit = position % unit;
    if (inUnit % 15 != 0) { // inside a tuplet
        for (int pass = 0; unit % inUnit != 0; ++pass) {
            ENGINE_ASSERT(pass < 10, Source);
            if (3 * unit % inUnit == 0)
                return inUnit / 3;
            if (5 * unit % inUnit == 0)
                return inUnit / 5;
            inUnit /= 2;
        }
        return inUnit;
    }
    while (position % unit != 0) {
        unit /= 2;
        if (unit < 16)
            return 15;
    }
    return unit;
}

namespace {

// The smallest of the range's halves, quarters and so on that holds the whole span.
CMeterDef::Span HalveAround(CMeterDef::Span span, CMeterDef::Span range)
{
    for (int halvings = 0; halvings <= 10; ++halvings) {
        const std::int32_t middle = (range.start + range.end) / 2;
        if (span.start >= middle)
            range.start = middle;
        else if (span.end <= middle)
            range.end = middle;
        else
            return range;
    }
    ENGINE_FAIL(Source);
}

}

CMeterDef::Span CMeterDef::GetEnclosingMetricSpan(Span span) const
{
    const Span measure{ 0, GetMeasureLength() };
    const std::int32_t beat = GetBeatUnitLength();
    Span group{ 0, 0 };
    for (int i = 0; i < GetNumeratorPartCount() && group.end <= span.start; ++i)
        group = { group.end, group.end + numeratorParts[i] * beat };
    if (span.start < group.start || span.start >= group.end || span.end <= span.start)
        return measure;

    const bool regular = IsPowerOfTwo(GetEqualPartCount());
    if (span.end > group.end)
        return regular && span.end <= measure.end ? HalveAround(span, measure) : measure;

    const std::int32_t firstBeat = (span.start - group.start) / beat;
    const bool oneBeat = firstBeat == (span.end - group.start - 1) / beat;
    if (!oneBeat && !regular)
        return group;
    if (IsPowerOfTwo((group.end - group.start) / 15))
        return HalveAround(span, group);
    if (!oneBeat) // no beat of a group of three holds it
        return group;
    const std::int32_t start = group.start + firstBeat * beat;
    return HalveAround(span, { start, start + beat });
}

bool CMeterDef::IsOnBeatOrBinarySubdivision(std::int32_t position) const
{
    ENGINE_ASSERT(position < GetMeasureLength(), Source);
    const std::int32_t inBeat = position % GetBeatUnitLength();
    return inBeat == 0 || (inBeat % 15 == 0 && IsPowerOfTwo(inBeat / 15));
}

int CMeterDef::GetBeatStrength(std::int32_t position) const
{
    const std::int32_t beat = GetBeatUnitLength();
    ENGINE_ASSERT(beat > 0, Source);
    for (int i = 0; i < GetNumeratorPartCount(); ++i) {
        const std::int32_t length = numeratorParts[i] * beat;
        if (position == 0)
            return 1;
        if (position < length) {
            if (position % beat != 0)
                return position % beat * 2 == beat ? 3 : 4;
            return numeratorParts[i] % 2 == 1 || position * 2 == length ? 2 : 3;
        }
        position -= length;
    }
    return position == 0 ? 1 : 4;
}

CSlice CMeterDef::GetUnitForDuration(std::int32_t duration) const
{
    const std::int32_t beat = GetBeatUnitLength();
    const bool longerPart = HasSinglePart() && numeratorParts[0] * beat > duration;
    const NoteValue value = DecomposeDuration(duration);
    if (duration == 0 || !longerPart || !value.plain)
        return CSlice(beat);
    const std::int32_t divisor = value.tuplet ? value.tuplet : 1;
    return CSlice(value.valueClass <= 0 ? beat / divisor << value.dots
                                        : 480 / divisor / (value.valueClass << value.dots));
}

namespace {

// In 128ths: the span is one note value at a place where such values stand.
bool IsBinarySpan(std::int32_t start, std::int32_t end)
{
    start /= 15;
    end /= 15;
    while ((start & 1) == (end & 1)) {
        if (end < 2)
            return true;
        start >>= 1;
        end >>= 1;
    }
    return end == start + 1;
}

}

bool CMeterDef::IsIrregularSpan(const CSlice& start, const CSlice& end) const
{
    std::int32_t from = start.ToUnits(), to = end.ToUnits();
    for (int i = 0; i < GetNumeratorPartCount(); ++i) {
        const std::int32_t length = numeratorParts[i] * GetBeatUnitLength();
        if (from >= length) {
            from -= length;
            to -= length;
            continue;
        }
        if (to <= length)
            return !IsBinarySpan(from, to);
        return HasSinglePart() && IsPowerOfTwo(numeratorParts[0]) && from == 0 &&
               !IsBinarySpan(start.ToUnits(), end.ToUnits());
    }
    return false;
}

// ---- Meters: longer, shorter, joined and split --------------------------------------------------
namespace {

std::uint8_t MeterByte(std::int64_t value)
{
    if (value < 1 || value > 255)
        RefuseMeter();
    return static_cast<std::uint8_t>(value);
}

}

void CMeterDef::Scale(int a, int b)
{
    const int count = GetNumeratorPartCount();
    const bool partsDivide = std::all_of(numeratorParts.begin(), numeratorParts.begin() + count,
                                         [b](std::uint8_t part) { return part % b == 0; });
    const bool denominatorDivides = denominator % a == 0 && IsPowerOfTwo(denominator / a);

    CMeterDef scaled = *this;
    auto scaleParts = [&](int factor, int divisor) {
        for (int i = 0; i < count; ++i)
            scaled.numeratorParts[i] = MeterByte(numeratorParts[i] / divisor * factor);
    };
    if (partsDivide && denominatorDivides) {
        scaled.denominator = MeterByte(denominator / a);
        scaleParts(1, b);
    } else if (partsDivide && IsPowerOfTwo(a)) {
        scaleParts(a, b);
    } else if (denominatorDivides) {
        scaled.denominator = MeterByte(denominator / a * b);
    } else {
        scaled.denominator = MeterByte(denominator * b);
        scaleParts(a, 1);
    }
    if (scaled.GetMeasureLength() >= MeasureLengthLimit)
        RefuseMeter();
    *this = scaled;
}

CMeterDef CMeterDef::Combine(const CMeterDef& first, const CMeterDef& second, int denominator)
{
    const std::int32_t total = first.GetMeasureLength() + second.GetMeasureLength();
    if (total >= MeasureLengthLimit)
        RefuseMeter();
    if (denominator <= 0 || total % (1920 / denominator) != 0)
        denominator = std::max(first.denominator, second.denominator);
    std::int32_t numerator = total * denominator / 1920;
    while (numerator > 255 && numerator % 2 == 0 && denominator > 1) {
        numerator /= 2;
        denominator /= 2;
    }
    return { MeterByte(numerator), denominator };
}

namespace {

// Adds a group; what has no room any more joins the last one.
void AddGroup(CMeterDef& grouping, int part, const CMeterDef& meter)
{
    if (part == 0)
        return;
    const int count = grouping.GetNumeratorPartCount();
    if (count < 4) {
        grouping.numeratorParts[count] = MeterByte(part);
        return;
    }
    const int sum = grouping.numeratorParts[3] + part;
    if (!IsPowerOfTwo(sum) && !(sum % 3 == 0 && IsPowerOfTwo(sum / 3)))
        ThrowNotationWarning(27172, "The last division of meter " + meter.FormatNumerator() +
                                        " would be irregular");
    grouping.numeratorParts[3] = MeterByte(sum);
}

}

CMeterDef::Halves CMeterDef::SplitAt(std::int32_t position) const
{
    const auto common = static_cast<int>(GreatestCommonDivisor(position / 15, 4096));
    const int newDenominator = std::max(128 / common, int{ denominator });
    const int cut = position / 15 * newDenominator / 128;
    const int whole = newDenominator * (GetMeasureLength() / 15) / 128;

    Halves halves;
    halves.firstMeter = { MeterByte(cut), newDenominator };
    halves.secondMeter = { MeterByte(whole - cut), newDenominator };
    halves.firstGrouping.denominator = halves.secondGrouping.denominator =
        static_cast<std::uint8_t>(newDenominator);

    const CMeterDef grouping = GetBeamGroupingMeter();
    int start = 0;
    for (int i = 0; i < grouping.GetNumeratorPartCount(); ++i) {
        const int part = grouping.numeratorParts[i] * newDenominator / grouping.denominator;
        const int before = std::clamp(cut - start, 0, part);
        start += part;
        if (before < part && before > 0 && !IsPowerOfTwo(before) &&
            halves.firstGrouping.GetNumeratorPartCount() < 3) {
            AddGroup(halves.firstGrouping, 1 << Log2(before), halves.firstMeter);
            AddGroup(halves.firstGrouping, before - (1 << Log2(before)), halves.firstMeter);
        } else {
            AddGroup(halves.firstGrouping, before, halves.firstMeter);
        }
        AddGroup(halves.secondGrouping, part - before, halves.secondMeter);
    }
    halves.firstGrouping.CollapseOnes();
    halves.secondGrouping.CollapseOnes();
    return halves;
}

std::string CMeterDef::FormatTempoMarking(std::int32_t tempo) const
{
    struct Beat
    {
        int glyph, factor, divisor;
    };
    const bool byThree = HasSinglePart() && numeratorParts[0] % 3 == 0;
    const Beat beat = denominator == 2    ? Beat{ 211, 2, 1 }
                      : denominator == 8  ? byThree ? Beat{ 212, 3, 2 } : Beat{ 215, 1, 2 }
                      : denominator == 16 ? byThree ? Beat{ 214, 3, 4 } : Beat{ 216, 1, 4 }
                                          : Beat{ 213, 1, 1 };
    const std::int64_t duration =
        std::max<std::int64_t>(std::int64_t{ tempo } * beat.factor / beat.divisor, 1);
    return '\\' + std::to_string(beat.glyph) + "= " + std::to_string(60000000 / duration);
}

void CMeterDef::Serialize(CArchive& ar)
{
    for (std::uint8_t& part : numeratorParts)
        ar.UInt8(part);
    ar.UInt8(denominator);
    ar.UInt8(style);
    if (ar.IsLoading() && HasNumerator() &&
        (numeratorParts[4] || GetMeasureLength() <= 0 || GetMeasureLength() >= MeasureLengthLimit))
        throw CArchiveException(CArchiveException::BadData, "meter");
}

// ---- Keys ---------------------------------------------------------------------------------------
namespace {

constexpr int None = -1;
// By the tonic's pitch class.
constexpr int FlatsOf[12] = { 0, 5, None, 3, None, 1, 6, None, 4, None, 2, 7 };
constexpr int SharpsOf[12] = { 0, 7, 2, None, 4, None, 6, 1, None, 3, None, 5 };

// By number of accidentals, from none to seven; two characters for each pitch class from C to B.
// The first two for sharp keys, the raised spellings first; the others for flat keys.
constexpr const char* SharpKeysFirst[8] = {
    "C C#D D#E F F#G G#A A#B ", "C C#D D#E E#F#G G#A A#B ", "B#C#D D#E E#F#G G#A A#B ",
    "B#C#D D#E E#F#FxG#A A#B ", "B#C#CxD#E E#F#FxG#A A#B ", "B#C#CxD#E E#F#FxG#GxA#B ",
    "B#C#CxD#DxE#F#FxG#GxA#B ", "B#C#CxD#DxE#F#FxG#GxA#Ax",
};
constexpr const char* SharpKeysSecond[8] = {
    "C DbD EbE F GbG AbA BbB ", "C DbD EbE F F#G AbA BbB ", "C C#D EbE F F#G AbA BbB ",
    "C C#D EbE F F#G G#A BbB ", "C C#D D#E F F#G G#A BbB ", "C C#D D#E F F#G G#A A#B ",
    "C C#D D#E E#F#G G#A A#B ", "B#C#D D#E E#F#G G#A A#B ",
};
constexpr const char* FlatKeysFirst[8] = {
    "C C#D D#E F F#G G#A A#B ", "C C#D D#E F F#G G#A BbB ", "C C#D EbE F F#G G#A BbB ",
    "C C#D EbE F F#G AbA BbB ", "C DbD EbE F F#G AbA BbB ", "C DbD EbE F GbG AbA BbB ",
    "C DbD EbE F GbG AbA BbCb", "C DbD EbFbF GbG AbA BbCb",
};
constexpr const char* FlatKeysSecond[8] = {
    "C DbD EbE F GbG AbA BbB ", "C DbD EbE F GbG AbA BbCb", "C DbD EbFbF GbG AbA BbCb",
    "C DbD EbFbF GbG AbBdBbCb", "C DbEdEbFbF GbG AbBdBbCb", "C DbEdEbFbF GbAdAbBdBbCb",
    "DdDbEdEbFbF GbAdAbBdBbCb", "DdDbEdEbFbGdGbAdAbBdBbCb",
};

AccidentalCode AccidentalOfCharacter(char c)
{
    switch (c) {
    case ' ': return AccidentalNatural;
    case '#': return AccidentalSharp;
    case 'b': return AccidentalFlat;
    case 'd': return AccidentalDoubleFlat;
    case 'x': return AccidentalDoubleSharp;
    default: return AccidentalNone;
    }
}

char CharacterOfAccidental(AccidentalCode accidental)
{
    switch (accidental) {
    case AccidentalSharp: return '#';
    case AccidentalDoubleSharp: return 'x';
    case AccidentalFlat: return 'b';
    case AccidentalNatural: return ' ';
    default: return 'd';
    }
}

int ValidCount(int count) { return count >= 0 && count <= 7 ? count : 0; }

}

void CKeyDef::Transpose(int semitones)
{
    semitones %= 12;
    if (semitones == 0)
        return;
    accidentalCount = ValidCount(accidentalCount);
    const int tonic = PitchClass(GetTonicPitchClass() + semitones);
    const int flats = FlatsOf[tonic], sharps = SharpsOf[tonic];
    if (tonic == 0)
        accidentalCount = 0;
    else if (sharps == None ||
             (flats != None && (flats < sharps || (flats == sharps && semitones < 0))))
        *this = { flats, AccidentalFlat };
    else
        *this = { sharps, AccidentalSharp };
}

int CKeyDef::GetTonicPitchClass() const
{
    const auto& counts = accidentalKind == AccidentalFlat ? FlatsOf : SharpsOf;
    const auto* found =
        std::find(std::begin(counts), std::end(counts), ValidCount(accidentalCount));
    return static_cast<int>(found - std::begin(counts));
}

int CKeyDef::GetTonicLetter() const
{
    constexpr int sharpKeys[8] = { 0, 4, 1, 5, 2, 6, 3, 0 };
    constexpr int flatKeys[8] = { 0, 3, 6, 2, 5, 1, 4, 0 };
    return (accidentalKind == AccidentalFlat ? flatKeys : sharpKeys)[ValidCount(accidentalCount)];
}

int CKeyDef::GetTonicStaffPosition(ClefCode clef) const
{
    constexpr int middleC = 35;
    return DiatonicStepToStaffPosition(middleC + GetTonicLetter(), clef);
}

CKeyDef::Spelling CKeyDef::SpellPitch(int pitch, bool preferFirst, bool relativeToKey,
                                      std::optional<AccidentalCode> wanted) const
{
    const AccidentalCode kind = wanted.value_or(accidentalKind);
    const bool raising = kind == AccidentalSharp || kind == AccidentalDoubleSharp;
    const int row = ValidCount(accidentalCount), column = 2 * PitchClass(pitch);
    const char* first = (raising ? SharpKeysFirst : FlatKeysFirst)[row] + column;
    const char* second = (raising ? SharpKeysSecond : FlatKeysSecond)[row] + column;

    const char sign = CharacterOfAccidental(kind);
    const bool takeFirst =
        (first[1] == sign) != (second[1] == sign) ? first[1] == sign : preferFirst;
    const char* taken = takeFirst ? first : second;

    const int degree = PitchClass(pitch - GetTonicPitchClass());
    const bool diatonic = degree != 1 && degree != 3 && degree != 6 && degree != 8 && degree != 10;
    return { taken[0], diatonic && relativeToKey ? AccidentalNone : AccidentalOfCharacter(taken[1]),
             diatonic };
}

CKeyDef::Spelling CKeyDef::SpellChordRoot(int pitchClass) const
{
    struct Row
    {
        const char* usual;
        const char* other; // in keys of that kind with at least so many accidentals
        int kind, atLeast;
    };
    static constexpr Row rows[12] = {
        { "C ", "C ", 0, 0 },
        { "Db", "C#", AccidentalSharp, 1 },
        { "D ", "D ", 0, 0 },
        { "Eb", "D#", AccidentalSharp, 2 },
        { "E ", "Fb", AccidentalFlat, 2 },
        { "F ", "F ", 0, 0 },
        { "Gb", "F#", AccidentalSharp, 1 },
        { "G ", "G ", 0, 0 },
        { "Ab", "G#", AccidentalSharp, 1 },
        { "A ", "A ", 0, 0 },
        { "Bb", "Bb", 0, 0 },
        { "B ", "Cb", AccidentalFlat, 1 },
    };
    const Row& row = rows[PitchClass(pitchClass)];
    const bool other = accidentalKind == row.kind && accidentalCount >= row.atLeast;
    const char* taken = other ? row.other : row.usual;
    return { taken[0], AccidentalOfCharacter(taken[1]), true };
}

int CKeyDef::StepDiatonically(int pitch, bool up) const
{
    constexpr int semitonesUp[12] = { 2, 1, 2, 1, 1, 2, 1, 2, 1, 2, 1, 1 };
    constexpr int semitonesDown[12] = { 1, 1, 2, 1, 2, 1, 1, 2, 1, 2, 1, 2 };
    const int degree = PitchClass(pitch - GetTonicPitchClass());
    return up ? pitch + semitonesUp[degree] : pitch - semitonesDown[degree];
}

bool CKeyDef::AreEnharmonicKeys(const CKeyDef& a, const CKeyDef& b)
{
    const std::optional<CKeyDef> partner = a.GetEnharmonicKey();
    return partner && *partner == b;
}

std::optional<CKeyDef> CKeyDef::GetEnharmonicKey() const
{
    if (accidentalCount < 5 || accidentalCount > 7)
        return {};
    if (accidentalKind == AccidentalFlat)
        return CKeyDef(12 - accidentalCount, AccidentalSharp);
    if (accidentalKind == AccidentalSharp)
        return CKeyDef(12 - accidentalCount, AccidentalFlat);
    return {};
}

void CKeyDef::Serialize(CArchive& ar)
{
    ar.Int16(accidentalCount);
    ar.Int16(accidentalKind);
    if (ar.IsLoading())
        accidentalCount = ValidCount(accidentalCount);
}

std::string FormatKeySignatureName(const CKeyDef& key, bool major)
{
    // By fifths from seven flats to seven sharps; minor keys stand three further.
    static constexpr const char* names[] = { "Cb", "Gb", "Db", "Ab", "Eb", "Bb", "F",  "C",  "G",
                                             "D",  "A",  "E",  "B",  "F#", "C#", "G#", "D#", "A#" };
    const int fifths = key.accidentalKind == AccidentalNone ? 0 : key.GetFifths();
    const std::string name = names[std::clamp(fifths, -7, 7) + 7 + (major ? 0 : 3)];
    const char* sign = name.size() == 1 ? "" : name[1] == '#' ? "\\076" : "\\079";
    return name[0] + std::string(sign) + (major ? " Major" : " Minor");
}

}
