#pragma once
#include "engine/model/conductor/TempoContext.h"
#include "engine/playback/InputPitchMap.h"
#include "engine/playback/MidiInputQueue.h"
#include "engine/playback/RecordingContext.h"
#include "platform/core/Messages.h"

#include <cstdint>
#include <map>
#include <vector>

namespace NE {
class CMidiSystem;

// Records what the user plays, as long as it lives: in time with the song where it plays, else from the
// given tick on at the song's tempo. Notes go to the tracks as CInputPitchMap says, and all other messages
// to the first track. No command uses this.
//
//     CMidiInputNotificationWnd recorder(midi, { rightHand, leftHand }, tick);      at least one track
class CMidiInputNotificationWnd
{
public:
    CMidiInputNotificationWnd(CMidiSystem& midi, const std::vector<CTrack*>& tracks, int startTick);
    ~CMidiInputNotificationWnd(); // what was played until now is in the tracks
    CMidiInputNotificationWnd(const CMidiInputNotificationWnd&) = delete;
    CMidiInputNotificationWnd& operator=(const CMidiInputNotificationWnd&) = delete;

    bool HasLostNotes() const { return m_queue.HasOverflowed(); }

private:
    void OnMidiInput();
    void Record(CMidiInputQueue::Entry entry, int tick);
    int FindTick(std::int64_t time);

    CMidiSystem& m_midi;
    CMidiInputQueue m_queue;
    CInputPitchMap m_pitchMap;
    CTrack* m_firstTrack;
    std::map<const CTrack*, CRecordingContext> m_contexts;
    CTempoContext m_tempo;
    std::int64_t m_startTime; // of the clock, when the song's time was 0
    WindowHandle m_window;
};

}
