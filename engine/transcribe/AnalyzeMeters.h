#pragma once

// Meter detection, for music that was played without a metronome. TranscribeSong runs it on request;
// no command asks for it.

class CUndoManager;

namespace NE {
class CSong;

// Replaces the tick of every event with its time in milliseconds, and deletes the tempo events.
void RetimeEventsToMilliseconds(CUndoManager* undo, CSong& song);

// For a song that is not written down yet, and whose ticks are milliseconds: finds the beats and the
// meter in the performance, moves all events onto these beats, and replaces the conductor's events and
// measures. New tempo events keep the timing as it was played. The first downbeat begins the second
// measure. A song without notes stays as it is; one with a single chord is refused.
void AnalyzeMeters(CUndoManager* undo, CSong& song);

}
