#include "engine/engrave/Stages.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/model/tracks/Track.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/marks/Ornament.h"

#include <cstdlib>

namespace NE {
namespace {

// Returns the accidental that makes the pitch of the letter. Where the key has that pitch, the
// accidental is written only as the reminder that the user chose.
AccidentalCode SpellOnLetter(int pitch, int letter, const CKeyDef& key, int chosen)
{
    static constexpr int PitchClasses[] = { 9, 11, 0, 2, 4, 5, 7 }; // from A
    static constexpr int InFifths[] = { 4, 6, 1, 3, 5, 0, 2 };      // from F
    static constexpr AccidentalCode Codes[] = { AccidentalDoubleFlat, AccidentalFlat,
                                                AccidentalNatural, AccidentalSharp,
                                                AccidentalDoubleSharp };
    const int change = (pitch - PitchClasses[letter] + 18) % 12 - 6;
    if (std::abs(change) > 2)
        return AccidentalNone;
    const int fifths = key.GetFifths();
    const int ofKey = fifths > InFifths[letter] ? 1 : -fifths > 6 - InFifths[letter] ? -1 : 0;
    return change != ofKey || chosen == Codes[change + 2] ? Codes[change + 2] : AccidentalNone;
}

// Returns the letter of the main note as it sounds, counted from A.
int GetLetter(const CMeasure& measure, const CChord& chord, int pitch, const CKeyDef& key)
{
    for (const CNoteHead* head : CChain(chord.GetFirstNoteHead()))
        if (head->GetPitch() == pitch && head->GetNoteName().letter != ' ')
            // A fifth is four letters.
            return (head->GetNoteName().letter - 'A' + 7 * 16 - 4 * GetShownFifths(measure)) % 7;
    return key.SpellPitch(pitch, true, true).letter - 'A';
}

void ChooseAccidentals(const CMeasure& measure, const CKeyDef& key, COrnament& sign)
{
    const CEngraveOrnament& ornament = *sign.GetEngraveOrnament();
    const auto chosen = ornament.GetAccidentalOptions();
    if (!chosen)
        return;
    const int pitch = ornament.GetPrincipalPitch();
    const int letter = GetLetter(measure, sign.GetChord(), pitch, key);
    const auto choose = [&](int direction, int wanted) {
        const int interval = ornament.GetPlayedInterval(direction);
        return interval ? SpellOnLetter(pitch + interval * direction, (letter + 7 + direction) % 7,
                                        key, wanted)
                        : static_cast<AccidentalCode>(wanted);
    };
    if (chosen->hasUpper)
        sign.upperAccidental = choose(1, chosen->upper);
    // A turn goes a semitone down whatever the key says; its sign need not tell.
    if (chosen->hasLower && !(chosen->hasUpper && chosen->lower == AccidentalNone))
        sign.lowerAccidental = choose(-1, chosen->lower);
}
}

void ChooseOrnamentAccidentals(const CMeasure& measure, const CTrackMeasure& source)
{
    ForEachChord(measure, [&](const CChord& chord) {
        if (COrnament* sign = chord.GetOrnament())
            ChooseAccidentals(measure, source.GetConcertKey(), *sign);
    });
}
}
