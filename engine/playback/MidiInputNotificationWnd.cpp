#include "engine/playback/MidiInputNotificationWnd.h"

#include "engine/model/tracks/Track.h"
#include "engine/playback/MidiSystem.h"
#include "engine/playback/PlaybackPerformer.h"

#include <algorithm>

namespace NE {
namespace {
constexpr int TempoUnit = 10; // microseconds, in which CTempoContext counts
}

CMidiInputNotificationWnd::CMidiInputNotificationWnd(CMidiSystem& midi, CTrack& track,
                                                     int startTick)
    : m_midi(midi), m_context(&track), m_tempo(track.GetConductor()),
      m_startTime(CPlaybackPerformer::Now() -
                  std::int64_t{ m_tempo.TicksToTime(startTick) } * TempoUnit),
      m_window(RegisterWindow([this](unsigned, std::intptr_t, std::intptr_t) {
          OnMidiInput();
          return std::intptr_t{ 0 };
      }))
{
    m_midi.SetInput([this](std::uint32_t message) {
        if (m_queue.Push({ CPlaybackPerformer::Now(), message }))
            PostMessage(m_window, 0);
    });
}

CMidiInputNotificationWnd::~CMidiInputNotificationWnd()
{
    m_midi.SetInput({});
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
    while (const auto entry = m_queue.Pop()) {
        const int tick = FindTick(entry->time);
        const std::uint32_t message = entry->message;
        if (tick >= earliest)
            m_context.AddShortMessage(std::max(tick, 0), message & 0xFF, message >> 8 & 0x7F,
                                      message >> 16 & 0x7F);
    }
}

}
