#include "engine/engrave/PitchSpeller.h"
#include "engine/engrave/Stages.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveOctave.h"
#include "engine/model/parts/StaffDescription.h"
#include "engine/model/tracks/DrumPlaces.h"
#include "engine/model/tracks/Track.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/StaffRow.h"
#include "engine/notation/Tie.h"

#include <array>
#include <cstdlib>

namespace NE {

// ---- Octave lines -------------------------------------------------------------------------------

namespace {

const CEngraveOctave* FindOctaveLine(const CTrackMeasure* measure, auto isWanted)
{
    for (auto* span = measure ? measure->GetFirstSpanningEngrave() : nullptr; span;
         span = span->GetNext())
        if (auto* line = As<CEngraveOctave>(span); line && isWanted(*line))
            return line;
    return nullptr;
}
}

int COctaveLines::GetWrittenShift(const CLocation& location)
{
    const CMeasureMarks& measures = m_track.GetMeasures().WithSpans();
    for (int i = measures.FindFrom(m_end); i >= 0 && i <= location.measure;
         i = measures.FindFrom(i + 1))
        if (FindOctaveLine(m_track.FindTrackMeasure(i), [](auto&) { return true; }))
            m_starts.push_back(i);
    m_end = std::max(m_end, location.measure + 1);
    for (const int start : m_starts)
        if (auto* line =
                FindOctaveLine(m_track.FindTrackMeasure(start), [&](const CEngraveOctave& each) {
                    return each.GetStartLocation() <= location && location <= each.GetEndLocation();
                }))
            return line->GetWrittenPitchShift();
    return 0;
}

void COctaveLines::Forget()
{
    m_starts.clear();
    m_end = 0;
}

void AssignClefsToChords(CMeasure& measure)
{
    const CTrackMeasure* source = measure.GetRow().GetTrack().FindTrackMeasure(measure.GetNumber());
    const bool changes = source && source->GetFirstClef();
    const ClefCode start = measure.GetStartClef();
    ForEachChord(measure, [&](CChord& chord) {
        chord.clef = changes ? source->GetClefAt(chord.GetSlice()) : start;
    });
}

namespace {

// ---- Letters and steps --------------------------------------------------------------------------

constexpr int Letters = 7;

AccidentalCode AccidentalOf(int alteration)
{
    constexpr AccidentalCode codes[] = { AccidentalDoubleFlat, AccidentalFlat, AccidentalNatural,
                                         AccidentalSharp, AccidentalDoubleSharp };
    return codes[alteration + 2];
}

// What the key signature does to each letter.
using KeyAlterations = std::array<std::int8_t, Letters>;
KeyAlterations GetKeyAlterations(const CKeyDef& key)
{
    constexpr int Sharps[] = { 3, 0, 4, 1, 5, 2, 6 }; // F C G D A E B
    KeyAlterations alterations{};
    const bool flat = key.accidentalKind == AccidentalFlat;
    for (int i = 0; i < key.accidentalCount; ++i)
        alterations[Sharps[flat ? 6 - i : i]] = flat ? -1 : 1;
    return alterations;
}

int FloorDivide(int a, int b) { return a >= 0 ? a / b : -((b - 1 - a) / b); }

// Diatonic steps, 7 to an octave: the accidental does not move the octave.
int GetDiatonicStep(int pitch, int letter, int alteration)
{
    return FloorDivide(pitch - alteration, 12) * Letters + letter;
}

void Write(CNoteHead& head, int letter, int alteration)
{
    head.accidental = static_cast<std::int16_t>(AccidentalOf(alteration));
    head.step = static_cast<std::int16_t>(DiatonicStepToStaffPosition(
        GetDiatonicStep(head.GetDisplayedPitch(), letter, alteration), head.GetChord().clef));
}

// The letter that is kept with the note, if it can have the pitch: one of the seven from the tonic on,
// or in older songs one or two letters above or below its usual name.
void ApplyChoice(CNoteHead& head, const CEngraveNoteHead::Spelling& kept, int usualLetter,
                 const CKeyDef& key)
{
    constexpr int Natural[] = { 0, 2, 4, 5, 7, 9, 11 };
    if (kept.byUser ? kept.choice < 0 || kept.choice >= Letters : std::abs(kept.choice) > 2)
        return;
    const int from = kept.byUser ? key.GetTonicLetter() : usualLetter;
    const int letter = (from + kept.choice + Letters) % Letters;
    const int alteration = (head.GetDisplayedPitch() - Natural[letter] + 18) % 12 - 6;
    if (alteration >= -2 && alteration <= 2)
        Write(head, letter, alteration);
}

// From what sounds to what the part shows.
struct Transposition
{
    int semitones, fifths;
};
Transposition GetShownTransposition(const CMeasure& measure)
{
    const CTrack& track = measure.GetRow().GetTrack();
    if (!measure.GetScore()->ShowsTransposedPitches())
        return {};
    const CMeasureStart start = track.GetMeasureStart(measure.GetNumber());
    const int semitones = -track.GetTransposition();
    // Twelve fifths more or less are the same pitch: the key tells which.
    const int fifths = start.GetWrittenKey().GetFifths() - start.GetConcertKey().GetFifths();
    const bool agree = (fifths * 7 - semitones) % 12 == 0;
    return { semitones, agree ? fifths : semitones * 7 % 12 };
}

void SpellHead(CNoteHead& head, const CPitchSpeller::Names& names, const Transposition& shown,
               const CKeyDef& key)
{
    if (const CNoteHead* before = head.GetPreviousTiedNoteHead();
        before && before->GetChord().clef == head.GetChord().clef) {
        head.step = before->step;
        head.accidental = static_cast<std::int16_t>(GetAccidentalBaseCode(before->accidental));
        return;
    }
    const int pitchClass = (head.GetDisplayedPitch() + 24 - shown.semitones) % 12;
    const auto [letter, alteration] =
        ToSpelledName(names[static_cast<std::size_t>(pitchClass)] + shown.fifths);
    Write(head, letter, alteration);
    const CEngraveNote* note = head.GetEngraveNote();
    if (const auto choice = note ? note->GetSpellingChoice() : std::nullopt)
        ApplyChoice(head, *choice, letter, key);
}

// ---- Which accidentals are written --------------------------------------------------------------

// What a reader takes each line and space to mean, as the measure goes on.
class CAccidentalsInForce
{
public:
    explicit CAccidentalsInForce(const CKeyDef& key) : m_key(GetKeyAlterations(key)) {}

    void Visit(CNoteHead& head)
    {
        const int step = DiatonicStepToStaffPosition(head.step, head.GetChord().clef);
        const AccidentalCode accidental = head.accidental;
        if (step < 0 || step >= Steps)
            return Set(head, accidental);
        State& state = m_states[step];
        if (!state.accidental)
            state.accidental = OfKey(step);
        if (const CNoteHead* before = head.GetPreviousTiedNoteHead()) {
            // Held over the barline, an accidental counts for that note alone.
            if (before->GetMeasure() != head.GetMeasure())
                state = { accidental, true };
            return Set(head, ToAccidentalVariant16(accidental));
        }
        const CEngraveNote* note = head.GetEngraveNote();
        const bool known =
            state.accidental == accidental && (!state.heldOver || accidental == OfKey(step));
        state = { accidental, false };
        if (note && note->HasCourtesyAccidental())
            return Set(head, ToAccidentalVariant8(accidental));
        Set(head, known ? ToAccidentalVariant16(accidental) : accidental);
    }

    // For beginners: every sharp and flat is written, those of the key in brackets.
    void VisitForBeginner(CNoteHead& head) const
    {
        const int step = DiatonicStepToStaffPosition(head.step, head.GetChord().clef);
        if (head.GetIncomingTie())
            Set(head, ToAccidentalVariant16(head.accidental));
        else if (step >= 0 && step < Steps && head.accidental == OfKey(step))
            Set(head, head.accidental == AccidentalNatural ? AccidentalNone
                                                           : ToAccidentalVariant8(head.accidental));
    }

private:
    static constexpr int Steps = 76;
    struct State
    {
        AccidentalCode accidental; // none: that of the key
        bool heldOver;
    };
    AccidentalCode OfKey(int step) const { return AccidentalOf(m_key[step % Letters]); }
    static void Set(CNoteHead& head, AccidentalCode code)
    {
        head.accidental = static_cast<std::int16_t>(code);
    }

    const KeyAlterations m_key;
    std::array<State, Steps> m_states{};
};

// Drums on one line, or under a clef without pitch, are only placed.
bool HasPitches(const CMeasure& measure)
{
    const CTrack& track = measure.GetRow().GetTrack();
    const ClefCode clef = measure.GetStartClef();
    return !(track.IsPercussion() && track.GetStaffKind() == CTrack::OneLineStaff) &&
           clef != ClefNone && clef != ClefPercussion;
}
}

bool SpellMeasurePitches(CMeasure& measure, CPitchSpeller& speller)
{
    if (!HasPitches(measure))
        return false;
    const CKeyDef key = measure.GetShownKey();
    const Transposition shown = GetShownTransposition(measure);
    CAccidentalsInForce inForce(key);
    bool changed = false;
    const bool drums = measure.GetRow().GetTrack().IsPercussion();
    const bool beginner = measure.GetRow().GetStaffDescription().GetSecondEasyNotesFlag();
    for (CChordCell* cell : ChordCells(measure)) {
        const CPitchSpeller::Names names =
            speller.GetNames(measure.GetNumber(), cell->GetSlicePosition().ToUnits());
        const int octaves = measure.GetRow().octaveLines.GetWrittenShift(cell->GetLocation());
        ForEachNoteHead(*cell, [&](CNoteHead& head) {
            const int step = head.step, accidental = head.accidental;
            head.displayPitchOffset = static_cast<std::int8_t>(octaves);
            if (drums) { // have places, not pitches
                head.step = static_cast<std::int16_t>(GetDrumPlace(head.GetPitch()).step);
                head.accidental = AccidentalNone;
                changed |= head.step != step;
                return;
            }
            SpellHead(head, names, shown, key);
            beginner ? inForce.VisitForBeginner(head) : inForce.Visit(head);
            changed |= head.step != step || head.accidental != accidental;
        });
    }
    return changed;
}

int GetShownFifths(const CMeasure& measure) { return GetShownTransposition(measure).fifths; }
}
