#pragma once
#include <vector>

class CUndoManager;

namespace NE {
class CChordStyle;
class CConductor;
class CScore;
class CTrack;

// Recognises the chords that the staves of the song play, except drums, and writes their names
// above the music, replacing existing names. Only chords of the style are named; where none is
// recognised, "[ __ ]" leaves room to write one.
struct ChordRecognition
{
    int firstMeasure = 0;
    int lastMeasure = -1;             // -1: the song's last
    std::vector<CTrack*> tracks = {}; // to analyse, shown or not; empty: all that the score shows
    int spanLength = 0;               // ticks that a chord lasts at least; 0: any length
    // Chords of any length are heard over whole stretches of the music. When this is off they are heard
    // beat by beat, which mistakes the notes of a broken chord for chords. No command turns this off.
    bool followsHarmony = true;
};
void RecognizeChordNames(CScore& score, const CChordStyle& style, const ChordRecognition& range);

bool HasChordNames(const CConductor& conductor);
void DeleteChordNames(CConductor& conductor, CUndoManager* undo, int firstMeasure, int lastMeasure);

}
