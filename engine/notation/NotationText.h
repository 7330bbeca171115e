#pragma once
#include <string>

namespace NE {
class CMeasure;
class CScore;
class CTrack;

// Notation as text, as it is seen on paper: to read it, and to compare it in tests. A line for each
// staff measure:
//
//     1 Piano: clef G, key 2#, 4/4 | 4. F5# ^, 8 A4 C5~ v[, 8 B4 C5 v], 4 r
//
// A chord is its value (1, 2, 4, 8 ...) with dots, its notes from the lowest, and signs:
//
//     F5#     letter and octave by the line it stands on, then the accidental if one is drawn: # x
//     n b bb ~       tied to the next chord ^ v     stem up, down [ = ]   first, inner, last chord
//     of a beam t3      in a tuplet r R     a rest; for the whole measure. In brackets when the
//     user hid it g       before the value: a grace note
//     @480    before it: where it stands, when it does not follow the chord before
//
// Changes of clef stand among the chords. The lower voice comes last, after "//".
std::string ToText(const CMeasure& measure);
// All measures but blank ones; of one track only.
std::string ToText(const CScore& score, const CTrack* track = nullptr);
}
