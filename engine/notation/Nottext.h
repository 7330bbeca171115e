#pragma once
#include <string>

namespace NE {
class CMeasure;
class CScore;
class CTrack;

// Notation as text, to read and compare it in tests. One line a staff measure:
//
//     1 Piano: clef G, key 1#, 4/4; q 60 up; e 64 67 up b1; e 65# up b1; h rest
//
// Each chord: value and dots, "@position" when it does not follow the chord before, notes from the
// lowest as MIDI pitch with their accidental, stem, and what else it has (Nottext.cpp lists the
// signs). Two voices stand apart: "upper: ... | lower: ...".
std::string ToText(const CMeasure& measure);
// All staff measures but blank ones; those of one track only.
std::string ToText(const CScore& score, const CTrack* track = nullptr);
}
