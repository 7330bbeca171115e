#pragma once

namespace NE {
class CScore;

// Prints the notation as facts that can be compared with a printed edition, one a line. Onsets are
// quarters from the start of the song, as fractions; staves count from the top:
//
//     staff NUMBER NAME PROGRAM GROUP       - where there is none; equal groups are joined
//     bars ONSET...
//     meter ONSET 6/8                       of the top staff
//     key ONSET STAFF FIFTHS                as it sounds
//     clef ONSET STAFF treble_8
//     lyric ONSET STAFF SYLLABLE
//     mark ONSET STAFF staccato             articulations and dynamics
//     rest ONSET STAFF 4.
//     note ONSET PITCH 8. ~ STAFF VOICE F#  ~ tied on, else a dot
//     grace ...                             as note
void PrintFacts(const CScore& score);
}
