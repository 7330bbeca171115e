#pragma once
#include "engine/model/values/Location.h"

#include <string>

class CUndoManager;

// The lyrics of a track: marks that stand where its notes begin, with a line for each verse.
//
//     ImportLyricsText(track, undo, "Lul-la-by, and good night", start, end);
//     const std::string text = ExportLyricsText(track, start, end);

namespace NE {
class CTrack;

bool HasLyrics(const CTrack& track);
bool IsSinger(const CTrack& track); // by its words or its sound
// Nothing but a text at the very start, as files have it that put their notices there.
// No command uses these two.
bool HasLyricsOnlyAtStart(const CTrack& track, bool* hasLyrics = nullptr);
void MoveStartLyricsToOtherInformation(CTrack& track, CUndoManager* undo);
int GetMaxLyricVerseIndex(const CTrack& track, const CLocation& start, const CLocation& end);

void ImportLyricsText(CTrack& track, CUndoManager* undo, const std::string& text,
                      const CLocation& start, const CLocation& end);
std::string ExportLyricsText(const CTrack& track, const CLocation& from, const CLocation& to);
// They become verses below those that are there. False when the source has none.
bool CopyLyricsFromTrack(CTrack& track, CUndoManager* undo, CTrack& source, int sourceFirstMeasure,
                         const CLocation& start, const CLocation& end);
// One note on, or back. The range becomes the one that they stand in afterwards.
void ShiftLyricsOfVerse(CTrack& track, CUndoManager* undo, bool rightwards, CLocation& start,
                        CLocation& end, int verse);

// Syllables without a note go to a neighbour, at most so many ticks away, that has none.
void MoveLyricsToNearbyAttacks(CTrack& track, CUndoManager* undo, int tolerance);
// The track of the song whose notes fit the lyrics of this one best.
CTrack* FindBestLyricMatch(CTrack& source, int tolerance);

// Copies the lyrics to the track that sings them, as a verse of its own, each syllable under its
// note. False when no other track has notes for them.
bool GiveLyricsToSinger(CTrack& source, CUndoManager* undo, int tolerance);

// The marks for what MIDI files have as events.
void ConvertLyricEventsToLyrics(CTrack& track, CUndoManager* undo);
void ConvertChordNameEventsToChordNames(CTrack& track, CUndoManager* undo);
}
