#include "engine/playback/MidiInputNotificationWnd.h"

#include "engine/model/tracks/Track.h"
#include "engine/playback/MidiSystem.h"
#include "engine/playback/PlaybackPerformer.h"

#include <algorithm>
#include <utility>

namespace NE {
namespace {
constexpr int TempoUnit = 10; // microseconds, in which CTempoContext counts
}

CMidiInputNotificationWnd::CMidiInputNotificationWnd(CMidiSystem& midi,
                                                     const std::vector<CTrack*>& tracks,
                                                     int startTick)
    : m_midi(midi), m_firstTrack(tracks.at(0)), m_tempo(m_firstTrack->GetConductor()),
      m_startTime(CPlaybackPerformer::Now() -
                  std::int64_t{ m_tempo.TicksToTime(startTick) } * TempoUnit),
      m_window(RegisterWindow([this](unsigned, std::intptr_t, std::intptr_t) {
          OnMidiInput();
          return std::intptr_t{ 0 };
      }))
{
    for (CTrack* track : tracks) {
        if (CMidiDeviceConfig* config = midi.GetConfig())
            track->AttachMidiDevice(*config, false); // the device has the drum map
        m_contexts.try_emplace(track, track);
    }
    m_pitchMap.BuildInputPitchMap(tracks);
    m_midi.SetInputPitchMap(m_pitchMap);
    m_midi.SetInput(
        [this](std::uint32_t message) {
            if (m_queue.Push({ CPlaybackPerformer::Now(), message }))
                PostMessage(m_window, 0);
        },
        [this](std::vector<std::uint8_t> message) {
            const bool queued = m_queue.PushLong(CPlaybackPerformer::Now(), std::move(message));
            if (queued)
                PostMessage(m_window, 0);
            return queued;
        });
}

CMidiInputNotificationWnd::~CMidiInputNotificationWnd()
{
    m_midi.SetInput({});
    m_midi.SetInputPitchMap({});
    OnMidiInput();
    UnregisterWindow(m_window);
}

int CMidiInputNotificationWnd::FindTick(std::int64_t time)
{
    const CRecordPlaybackEngine& player = m_midi.GetPlayer();
    return player.IsPlaying() ? player.GetTickAt(time)
                              : m_tempo.TimeToTicks((time - m_startTime) / TempoUnit);
}

void CMidiInputNotificationWnd::OnMidiInput()
{
    constexpr int earliest = -960; // what is played before is no part of the song
    while (auto entry = m_queue.Pop()) {
        if (const int tick = FindTick(entry->time); tick >= earliest)
            Record(std::move(*entry), std::max(tick, 0));
    }
}

void CMidiInputNotificationWnd::Record(CMidiInputQueue::Entry entry, int tick)
{
    if (!entry.longMessage.empty())
        return m_contexts.at(m_firstTrack).AddSysEx(tick, std::move(entry.longMessage));
    const int status = entry.message & 0xFF, data1 = entry.message >> 8 & 0x7F,
              data2 = entry.message >> 16 & 0x7F;
    const bool isNote = (status & 0xE0) == 0x80;
    if (const CTrack* track = isNote ? m_pitchMap.GetTrack(data1) : m_firstTrack)
        m_contexts.at(track).AddShortMessage(tick, status, data1, data2);
}

}
