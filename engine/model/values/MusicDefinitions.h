#pragma once
#include "engine/model/values/Slice.h"

#include <array>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The small codes and values of written music: clefs, accidentals, voices, note values, meters and keys.
// Lengths and positions are in 1920ths of a whole note.

namespace NE {

// ---- Clefs and staff positions ------------------------------------------------------------------
// High byte: staff step of the glyph, counted down from the top line. Low byte: its character in
// the music font; the small form in mid-measure stands 109 characters further.
enum ClefCode : std::uint16_t {
    ClefNone = 0,
    ClefPercussion = 96,
    ClefBass = 354,
    ClefTenor = 355,
    ClefAlto = 867,
    ClefTreble = 1377,
    ClefTreble8Up = 1380,
    ClefTreble8Down = 1381,
};
inline constexpr int SmallClefGlyphOffset = 109;
constexpr int GetClefGlyph(ClefCode clef) { return clef & 0xFF; }
constexpr int GetClefGlyphStep(ClefCode clef) { return static_cast<std::int8_t>(clef >> 8); }

// Diatonic steps: 7 to the octave, 0 is the C of MIDI pitch 0, so middle C is 35. The result counts
// steps below the staff's top line.
int DiatonicStepToStaffPosition(int diatonicStep, ClefCode clef);
int GetClefTopLinePitch(ClefCode clef);

// ---- Accidentals --------------------------------------------------------------------------------
// Variants of the base codes add 8, 16, 24 or 32.
using AccidentalCode = int;
enum : int {
    AccidentalSharp = 1,
    AccidentalDoubleSharp = 2,
    AccidentalNatural = 3,
    AccidentalFlat = 4,
    AccidentalDoubleFlat = 5,
    AccidentalNone = 16,
};
constexpr bool IsAccidentalCode(AccidentalCode a) { return a >= 1 && a <= 15; }
constexpr bool IsBaseAccidentalCode(AccidentalCode a) { return a >= 1 && a <= 5; }
constexpr bool IsAccidentalVariant8(AccidentalCode a) { return a >= 9 && a <= 13; }
constexpr bool IsAccidentalVariant16(AccidentalCode a) { return a >= 17 && a <= 21; }
constexpr bool IsAccidentalVariant24(AccidentalCode a) { return a >= 25 && a <= 29; }
constexpr bool IsAccidentalVariant32(AccidentalCode a) { return a >= 33 && a <= 37; }
constexpr bool IsAccidentalVariant24Or32(AccidentalCode a) { return a >= 25 && a <= 37; }
constexpr AccidentalCode GetAccidentalBaseCode(AccidentalCode a) { return a % 8; }
constexpr AccidentalCode ToAccidentalVariant(AccidentalCode a, int variant)
{
    return a == AccidentalNone ? a : a % 8 + variant;
}
constexpr AccidentalCode ToAccidentalVariant8(AccidentalCode a)
{
    return ToAccidentalVariant(a, 8);
}
constexpr AccidentalCode ToAccidentalVariant16(AccidentalCode a)
{
    return ToAccidentalVariant(a, 16);
}
constexpr AccidentalCode ToAccidentalVariant24(AccidentalCode a)
{
    return ToAccidentalVariant(a, 24);
}
constexpr AccidentalCode ToAccidentalVariant32(AccidentalCode a)
{
    return ToAccidentalVariant(a, 32);
}
constexpr AccidentalCode GetAccidentalVariant8(AccidentalCode a) { return a % 8 + 8; }
// Rows of the list that dialogs show: 1 natural, 2 sharp, 3 flat, 4 double flat.
// No command uses these three.
AccidentalCode AccidentalListIndexToCode(int index);
int AccidentalCodeToListIndex(AccidentalCode accidental);
int GetAccidentalSemitones(AccidentalCode accidental);
char GetAccidentalGlyph(AccidentalCode accidental);

// ---- Voices -------------------------------------------------------------------------------------
// At any place a staff has either the single voice, or an upper and a lower voice. No note is in
// AnyVoice: look-ups take it to match all three. Song files store these numbers.
enum Voice : int { SingleVoice, UpperVoice, LowerVoice, AnyVoice };
inline constexpr Voice AllVoices[] = { SingleVoice, UpperVoice, LowerVoice };
// Returns the lower voice for the upper one, and the upper voice for the lower one.
constexpr int GetOppositeVoice(int voice) { return UpperVoice + LowerVoice - voice; }

class VoiceSet
{
public:
    constexpr VoiceSet(std::initializer_list<Voice> voices)
    {
        for (const Voice voice : voices)
            m_bits |= 1u << voice;
    }
    constexpr bool Contains(int voice) const { return (m_bits & 1u << voice) != 0; }

private:
    unsigned m_bits = 0;
};
// The top line of a staff goes on through these two, whether the voices are split or not.
inline constexpr VoiceSet TopVoices{ SingleVoice, UpperVoice };
constexpr VoiceSet GetLowerOrTopVoices(bool lower)
{
    return lower ? VoiceSet{ LowerVoice } : TopVoices;
}

// ---- Note values --------------------------------------------------------------------------------
// Class 0 is a quarter, each class above halves it (1 eighth ... 5 hundred-twenty-eighth), each
// below doubles it (-1 half, -2 whole).
struct NoteValue
{
    int valueClass = 0;
    int dots = 0;
    int tuplet = 0;     // 3, 5, or 0 for none
    bool plain = false; // the duration is exactly this written value
};
NoteValue DecomposeDuration(std::int32_t units);
// The inverse of DecomposeDuration.
std::int32_t DurationClassToUnits(int valueClass, int dots, int tuplet);
// 15 times the largest power of two that fits; the units are at least 15.
std::int32_t GetLargestBinaryUnit(std::int32_t units);

// ---- Meters -------------------------------------------------------------------------------------
class CMeterDef
{
public:
    // Up to four parts (3, or 2+2+3), ended by 0. Without parts there is no meter.
    std::array<std::uint8_t, 5> numeratorParts{};
    std::uint8_t denominator = 0;
    std::uint8_t style = 0; // 0: numbers; 1: the signs for 4/4 and 2/2

    // A measure is shorter than this; larger values are the sentinels of CSlice.
    static constexpr std::int32_t MeasureLengthLimit = 30000;

    constexpr CMeterDef() = default;
    constexpr CMeterDef(int numerator, int denominator, int style = 0)
        : numeratorParts{ static_cast<std::uint8_t>(numerator) },
          denominator(static_cast<std::uint8_t>(denominator)),
          style(static_cast<std::uint8_t>(style))
    {
    }
    // From "4" or "2+2+3"; an empty text gives no numerator. Throws "Invalid meter numerator".
    CMeterDef(std::string_view numerator, int denominator, int style = 0);
    bool ParseNumerator(std::string_view text);
    std::string FormatNumerator() const;

    bool HasNumerator() const { return numeratorParts[0] != 0; }
    bool HasSinglePart() const { return numeratorParts[0] != 0 && numeratorParts[1] == 0; }
    int GetNumeratorPartCount() const;
    int GetNumeratorSum() const;
    // The number of parts when all are equal, else 0.
    int GetEqualPartCount() const;
    bool HasHalfNoteGroups() const; // No command uses this.

    std::int32_t GetBeatUnitLength() const { return denominator ? 1920 / denominator : 0; }
    std::int32_t GetMeasureLength() const { return GetBeatUnitLength() * GetNumeratorSum(); }
    CSlice GetMeasureLengthSlice() const { return CSlice(GetMeasureLength()); }
    struct MetricLengths
    {
        std::int32_t group, pulse;
    };
    MetricLengths GetMetricLengths() const;
    std::int32_t GetPulseLength() const { return GetMetricLengths().pulse; }
    std::int32_t GetGroupLength() const { return GetMetricLengths().group; }
    std::int32_t GetGroupLengthOrQuarter() const
    {
        return denominator == 4 ? 480 : GetGroupLength();
    }
    std::int32_t GetPulseCount() const { return GetMeasureLength() / GetPulseLength(); }
    struct PulsePosition
    {
        std::int32_t pulse, remainder;
    };
    PulsePosition SplitIntoPulses(std::int32_t position) const;
    std::int32_t MeasureBeatTickToUnits(std::int32_t pulse, std::int32_t remainder) const;
    // One entry a beat: its position where a group starts, the negative position inside a group.
    struct Beats
    {
        std::vector<std::int32_t> positions;
        std::int32_t length = 0;
    };
    Beats GetBeatPositions() const;
    std::int32_t GetDefaultGridUnit() const;

    // How beams group by default: 4/4 as 2+2+2+2 over 8.
    CMeterDef GetBeamGroupingMeter() const;
    // No command uses SimplifyNumerator.
    void SimplifyNumerator(); // 2+2 to 4, 4+4 to 8 and their like
    void CollapseOnes();      // 1+1+1 to 3

    // The largest metric unit (measure, dotted beat, beat or a halving) on which the position falls.
    std::int32_t GetMetricUnitAt(std::int32_t position, bool wholeMeasure = false) const;
    struct Span
    {
        std::int32_t start, end;
        friend bool operator==(const Span&, const Span&) = default;
    };
    // The smallest metric span that holds both ends.
    Span GetEnclosingMetricSpan(Span span) const;
    bool IsOnBeatOrBinarySubdivision(std::int32_t position) const;
    int GetBeatStrength(std::int32_t position) const; // 1 (start of a group) to 4
    // The place after "from", and not after "to", where a note is most likely to end.
    int GetStrongestPositionBetween(int from, int to) const;
    CSlice GetUnitForDuration(std::int32_t duration) const; // No command uses this.
    // A span that no single note value of this meter covers: tuplets may not lie so.
    bool IsIrregularSpan(const CSlice& start, const CSlice& end) const;

    // Makes the measure a / b times as long.
    void Scale(int a, int b);
    // The meter of two measures joined; the denominator is used when it can hold the length.
    static CMeterDef Combine(const CMeterDef& first, const CMeterDef& second, int denominator);
    struct Halves;
    // The meters and beam groupings of the two measures that a barline at the position makes.
    // Throws "The last division of meter %s would be irregular".
    Halves SplitAt(std::int32_t position) const;

    // "quarter = 120" with the note as a music symbol; the tempo in microseconds per quarter.
    std::string FormatTempoMarking(std::int32_t tempo) const;

    friend bool operator==(const CMeterDef& a, const CMeterDef& b); // the style does not count

    void Serialize(CArchive& archive); // the 7 bytes
};
struct CMeterDef::Halves
{
    CMeterDef firstMeter, firstGrouping, secondMeter, secondGrouping;
};

inline constexpr CMeterDef CommonTime{ 4, 4 };

// ---- Keys ---------------------------------------------------------------------------------------
// A key signature: that many sharps or flats. Major or minor goes beside it where it matters.
class CKeyDef
{
public:
    std::int32_t accidentalCount = 0; // 0 to 7
    // AccidentalSharp, AccidentalFlat or AccidentalNone.
    std::int32_t accidentalKind = AccidentalNone;

    constexpr CKeyDef() = default;
    constexpr CKeyDef(int count, int kind) : accidentalCount(count), accidentalKind(kind) {}
    // From -7 (flats) to 7 (sharps), as MIDI files count.
    static constexpr CKeyDef FromFifths(int fifths)
    {
        return fifths > 0   ? CKeyDef(fifths, AccidentalSharp)
               : fifths < 0 ? CKeyDef(-fifths, AccidentalFlat)
                            : CKeyDef();
    }
    constexpr int GetFifths() const
    {
        return accidentalKind == AccidentalFlat ? -accidentalCount : accidentalCount;
    }

    void Transpose(int semitones);
    int GetTonicPitchClass() const; // of the major key
    int GetTonicPitch() const { return 60 + GetTonicPitchClass(); }
    int GetTonicLetter() const;                     // 0 is C, 6 is B
    int GetTonicStaffPosition(ClefCode clef) const; // No command uses this.

    struct Spelling
    {
        char letter;
        AccidentalCode accidental;
        bool diatonic;
    };
    // How to write a pitch in this key. Of two spellings without the wanted accidental, the first
    // is the raised one in sharp keys. Relative to the key, notes of the scale need no accidental.
    Spelling SpellPitch(int pitch, bool preferFirst, bool relativeToKey,
                        std::optional<AccidentalCode> wanted = {}) const;
    Spelling SpellChordRoot(int pitchClass) const;
    // The next pitch of the major scale above or below.
    int StepDiatonically(int pitch, bool up) const;

    static bool AreEnharmonicKeys(const CKeyDef& a, const CKeyDef& b);
    std::optional<CKeyDef> GetEnharmonicKey() const;

    // Without accidentals the kind does not count.
    friend bool operator==(const CKeyDef& a, const CKeyDef& b)
    {
        return a.accidentalCount == b.accidentalCount &&
               (a.accidentalCount == 0 || a.accidentalKind == b.accidentalKind);
    }

    void Serialize(CArchive& archive); // two 16-bit words
};

// "B\079 Major": accidentals as symbols of the music font.
std::string FormatKeySignatureName(const CKeyDef& key, bool major);
}
