#pragma once
#include "engine/model/conductor/TempoContext.h"
#include "engine/playback/MidiInputQueue.h"
#include "engine/playback/RecordingContext.h"
#include "platform/core/Messages.h"

namespace NE {
class CMidiSystem;

// Records what the user plays into a track, as long as it lives: in time with the song where it plays, else
// from the given tick on at the song's tempo.
//
//     CMidiInputNotificationWnd recorder(midi, *track, tick);
class CMidiInputNotificationWnd
{
public:
    CMidiInputNotificationWnd(CMidiSystem& midi, CTrack& track, int startTick);
    ~CMidiInputNotificationWnd(); // what was played until now is in the track
    CMidiInputNotificationWnd(const CMidiInputNotificationWnd&) = delete;
    CMidiInputNotificationWnd& operator=(const CMidiInputNotificationWnd&) = delete;

    bool HasLostNotes() const { return m_queue.HasOverflowed(); }

private:
    void OnMidiInput();
    int FindTick(std::int64_t time);

    CMidiSystem& m_midi;
    CMidiInputQueue m_queue;
    CRecordingContext m_context;
    CTempoContext m_tempo;
    std::int64_t m_startTime; // of the clock, when the song's time was 0
    WindowHandle m_window;
};

}
