#include "engine/engrave/Stages.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/model/tracks/Track.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NoteHead.h"

#include <cstdlib>

namespace NE {
namespace {

// Of the notes that an ornament plays: how often each pitch near the main note.
class CNeighbourCount
{
public:
    CNeighbourCount(const CEngraveOrnament& ornament, int principal) : m_principal(principal)
    {
        const CTrack& track = *ornament.GetTrack();
        for (auto* slice = track.GetSliceAtOrAfter(ornament.GetStartLocation());
             slice && slice->GetLocation() < ornament.GetEndLocation();
             slice = track.GetNextSlice(slice))
            for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
                if (const int interval = note->GetPitch() - principal;
                    note->IsAttack() && ornament.IsInVoiceOf(*note) && std::abs(interval) <= 2)
                    ++m_counts[interval + 2];
    }
    // The pitch a semitone or a whole tone away; none when neither is played.
    std::optional<int> Find(int direction) const
    {
        const int near = m_counts[2 + direction], far = m_counts[2 + 2 * direction];
        if (!near && !far)
            return {};
        return m_principal + (far > near ? 2 : 1) * direction;
    }

private:
    int m_principal;
    int m_counts[5] = {}; // from two semitones below
};

// The accidental that makes the pitch of the letter, or none where the key has it.
AccidentalCode SpellOnLetter(int pitch, int letter, const CKeyDef& key)
{
    static constexpr int PitchClasses[] = { 9, 11, 0, 2, 4, 5, 7 }; // from A
    static constexpr int InFifths[] = { 4, 6, 1, 3, 5, 0, 2 };      // from F
    static constexpr AccidentalCode Codes[] = { AccidentalDoubleFlat, AccidentalFlat,
                                                AccidentalNatural, AccidentalSharp,
                                                AccidentalDoubleSharp };
    const int change = (pitch - PitchClasses[letter] + 18) % 12 - 6;
    const int fifths = key.GetFifths();
    const int ofKey = fifths > InFifths[letter] ? 1 : -fifths > 6 - InFifths[letter] ? -1 : 0;
    return change == ofKey || std::abs(change) > 2 ? AccidentalNone : Codes[change + 2];
}

void ChooseAccidentals(const CMeasure& measure, const CTrackMeasure& source,
                       CEngraveOrnament& ornament)
{
    const auto options = ornament.GetAccidentalOptions();
    const CEngraveNote* principal = ornament.GetPrincipalNote();
    // Drums show none. What was there stays, for a staff that has pitches again.
    if (!options || !principal || source.GetTrack()->IsPercussion())
        return;
    const int pitch = principal->GetPitch();
    const CKeyDef key = source.GetConcertKey();
    int letter = key.SpellPitch(pitch, true, true).letter - 'A';
    const CChordCell* cell = measure.FindChordCell(ornament.GetStartLocation().slice);
    for (const CNoteHead* head : cell ? cell->GetNoteHeads() : std::vector<CNoteHead*>())
        if (head->GetPitch() == pitch && head->GetNoteName().letter != ' ')
            // As it sounds: a fifth is four letters.
            letter = (head->GetNoteName().letter - 'A' + 7 * 16 - 4 * GetShownFifths(measure)) % 7;

    const CNeighbourCount played(ornament, pitch);
    const auto choose = [&](int direction) {
        const std::optional<int> neighbour = played.Find(direction);
        return neighbour ? SpellOnLetter(*neighbour, (letter + 7 + direction) % 7, key)
                         : AccidentalNone;
    };
    // A turn goes a semitone down whatever the key says; its sign need not tell.
    const bool lower =
        options->hasLower && !(options->hasUpper && options->lower == AccidentalNone);
    const int above = options->hasUpper ? choose(1) : AccidentalNone;
    const int below = lower ? choose(-1) : AccidentalNone;
    // It belongs to the edit that asked for it, which is still open while its effect is engraved.
    if (above != options->upper || below != options->lower)
        ornament.SetAccidentals(source.GetTrack()->GetUndoManager(), above, below, false);
}
}

void ChooseOrnamentAccidentals(const CMeasure& measure, const CTrackMeasure& source)
{
    for (auto* slice = source.GetFirstSlice(); slice; slice = slice->GetNext())
        for (auto* ornament = slice->GetFirstOrnament(); ornament; ornament = ornament->GetNext())
            if (ornament->NeedsLayout() && !ornament->IsAwayFromStart()) {
                ChooseAccidentals(measure, source, *ornament);
                ornament->SetLaidOut();
            }
}
}
