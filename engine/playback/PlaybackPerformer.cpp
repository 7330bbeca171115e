#include "engine/playback/PlaybackPerformer.h"

#include "engine/model/events/EventControlChange.h"
#include "engine/model/events/PlaybackSchedule.h"
#include "engine/model/values/Utility.h"
#include "engine/playback/devices/MidiDevice.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

namespace NE {
namespace {

enum Controller { ResetAllControllers = 121, AllNotesOff = 123 };
constexpr int TicksPerQuarter = 480;
constexpr int Centre = 64, UsualVolume = 96;
constexpr CPlaybackPerformer::Time FullMillisecond = 1000;
constexpr CPlaybackPerformer::Time LongestWait = 100 * FullMillisecond;
constexpr CPlaybackPerformer::Time TempoMemory = 10'000 * FullMillisecond; // for who asks late

std::chrono::steady_clock::time_point ClockTime(CPlaybackPerformer::Time time)
{
    return std::chrono::steady_clock::time_point(std::chrono::microseconds(time));
}

int StatusOf(std::uint32_t message) { return message & 0xF0; }
int Data1(std::uint32_t message) { return message >> 8 & 0x7F; }
int Data2(std::uint32_t message) { return message >> 16 & 0x7F; }

bool SetsVolume(std::uint32_t message)
{
    return StatusOf(message) == ControlChange && Data1(message) == CEventControlChange::Volume;
}

std::uint32_t WithData2(std::uint32_t message, int value)
{
    return (message & 0xFFFF) | static_cast<std::uint32_t>(value) << 16;
}

}

CPlaybackPerformer::Time CPlaybackPerformer::Now()
{
    return std::chrono::duration_cast<std::chrono::microseconds>(
               std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

bool CPlaybackPerformer::Later::operator()(const CPlaybackObject& a, const CPlaybackObject& b) const
{
    const bool aFirst = a.kind <= CPlaybackObject::SysEx, bFirst = b.kind <= CPlaybackObject::SysEx;
    if (a.tick != b.tick)
        return a.tick > b.tick;
    if (aFirst != bFirst)
        return bFirst;
    if (aFirst && a.kind != b.kind)
        return a.kind > b.kind;
    return a.order > b.order;
}

CPlaybackPerformer::CPlaybackPerformer(std::vector<PlaybackTrack> tracks, Notify notify)
    : m_notify(std::move(notify)), m_tracks(std::move(tracks)), m_volumes(m_tracks.size())
{
}

CPlaybackPerformer::~CPlaybackPerformer() { Stop(); }

// ---- What is to be played -----------------------------------------------------------------------
void CPlaybackPerformer::Add(std::vector<CPlaybackObject> objects, const std::vector<Tempo>& tempos,
                             int preparedTo)
{
    {
        const std::lock_guard guard(m_lock);
        for (Tempo tempo : tempos) {
            tempo.time = m_tempos.empty() ? 0 : TimeOfTick(tempo.tick);
            m_tempos.push_back(tempo);
        }
        m_preparedTo = preparedTo;
    }
    // In portions: what is due meanwhile is not held up.
    constexpr std::size_t portion = 200;
    for (std::size_t from = 0; from < objects.size(); from += portion) {
        const std::lock_guard guard(m_lock);
        for (std::size_t i = from; i < std::min(from + portion, objects.size()); ++i) {
            objects[i].order = m_order++;
            m_queues[objects[i].anticipation].push(std::move(objects[i]));
        }
    }
    m_changed.notify_one();
}

void CPlaybackPerformer::SetEnd(int tick)
{
    const std::lock_guard guard(m_lock);
    m_end = tick;
    m_endKnown = true;
    m_changed.notify_one();
}

const CPlaybackPerformer::Tempo* CPlaybackPerformer::FindTempo(int tick) const
{
    const auto next = std::upper_bound(m_tempos.begin(), m_tempos.end(), tick,
                                       [](int t, const Tempo& tempo) { return t < tempo.tick; });
    return next == m_tempos.begin() ? &m_tempos.front() : &*(next - 1);
}

CPlaybackPerformer::Time CPlaybackPerformer::TimeOfTick(int tick) const
{
    const Tempo& tempo = *FindTempo(tick);
    return tempo.time + Time{ tick - tempo.tick } * tempo.microsecondsPerQuarter / TicksPerQuarter;
}

CPlaybackPerformer::Time CPlaybackPerformer::DueTime(const CPlaybackObject& object) const
{
    const auto distance = static_cast<double>(TimeOfTick(object.tick) - m_position);
    return m_clock + std::llround(distance / m_speed) - object.anticipation * FullMillisecond;
}

// ---- Playing ------------------------------------------------------------------------------------
void CPlaybackPerformer::Start()
{
    m_thread = std::thread([this] { Run(); });
}

void CPlaybackPerformer::Run()
{
    AskForPriority();
    std::unique_lock<std::mutex> lock(m_lock);
    while (!m_stopping && !m_ended) {
        const Time now = Now();
        const Time next = PlayDue(now);
        if (!m_ended)
            m_changed.wait_until(lock, ClockTime(std::min(next, now + LongestWait)));
    }
}

// Devices that get their messages early need the time before the first.
void CPlaybackPerformer::Begin(Time now)
{
    m_begun = true;
    m_clock = now + (m_queues.empty() ? 0 : m_queues.rbegin()->first) * FullMillisecond;
    m_position = m_tempos.front().time;
}

CPlaybackPerformer::Time CPlaybackPerformer::Play(Time now)
{
    const std::lock_guard guard(m_lock);
    return PlayDue(now);
}

CPlaybackPerformer::Time CPlaybackPerformer::PositionAt(Time now) const
{
    return m_position + std::llround(static_cast<double>(now - m_clock) * m_speed);
}

void CPlaybackPerformer::GoOnFrom(Time position, Time now)
{
    m_position = position;
    m_clock = now;
}

CPlaybackPerformer::Time CPlaybackPerformer::PlayDue(Time now)
{
    if (m_stopping || m_ended || m_tempos.empty())
        return LongAfter;
    if (!m_begun)
        Begin(now);
    Time next = LongAfter;
    for (bool played = true; played;) {
        played = false;
        next = LongAfter;
        for (auto& [anticipation, queue] : m_queues) {
            // What is not wholly prepared waits: something before it may still come.
            while (!queue.empty() && (m_endKnown || queue.top().tick < m_preparedTo)) {
                const Time due = DueTime(queue.top());
                if (due > now) {
                    next = std::min(next, due);
                    break;
                }
                const CPlaybackObject object = queue.top();
                queue.pop();
                Perform(object);
                played = true;
            }
        }
    }
    while (m_tempos.size() > 1 && m_tempos[1].time < PositionAt(now) - TempoMemory)
        m_tempos.pop_front();
    if (!m_endKnown) {
        // The music waits for who prepares it, rather than to run after the clock.
        const Time prepared = TimeOfTick(m_preparedTo);
        if (PositionAt(now) > prepared)
            GoOnFrom(prepared, now);
        return next;
    }
    CPlaybackObject end;
    end.tick = m_end;
    const Time due = DueTime(end);
    if (due > now || next != LongAfter)
        return due > now ? std::min(next, due) : next;
    m_ended = true;
    Silence();
    m_notify(Ended);
    return LongAfter;
}

void CPlaybackPerformer::Stop()
{
    {
        const std::lock_guard guard(m_lock);
        if (!std::exchange(m_stopping, true) && !m_ended)
            Silence();
        m_changed.notify_one();
    }
    if (m_thread.joinable())
        m_thread.join();
}

void CPlaybackPerformer::Perform(const CPlaybackObject& object)
{
    if (!object.device && object.kind != CPlaybackObject::Notice)
        return;
    switch (object.kind) {
    case CPlaybackObject::KeySwitch:
        SendMidiMessage(object.device->GetOutput(), object.message);
        SendMidiMessage(object.device->GetOutput(), (object.message & ~0xF0U) | NoteOff);
        break;
    case CPlaybackObject::SysEx: SendMidiSysEx(object.device->GetOutput(), object.sysEx); break;
    case CPlaybackObject::Notice: m_notify(object.notice); break;
    case CPlaybackObject::Click:
        if (m_metronome || StatusOf(object.message) == NoteOff)
            SendNote(object);
        break;
    case CPlaybackObject::Release:
    case CPlaybackObject::Message:
        if (StatusOf(object.message) == NoteOn || StatusOf(object.message) == NoteOff) {
            SendNote(object);
            break;
        }
        NoteUse(object);
        if (object.track >= 0 && SetsVolume(object.message)) {
            m_volumes[object.track] = { object.device->GetOutput(), object.message };
            SendVolume(object.track);
        } else {
            SendMidiMessage(object.device->GetOutput(), object.message);
        }
    }
}

void CPlaybackPerformer::NoteUse(const CPlaybackObject& object)
{
    const auto channel = static_cast<std::uint16_t>(1 << (object.message & 15));
    Used& used = m_used[object.device];
    used.channels |= channel;
    if (SetsVolume(object.message))
        used.volumes |= channel;
    else if (StatusOf(object.message) == ControlChange &&
             Data1(object.message) == CEventControlChange::Pan)
        used.pans |= channel;
}

void CPlaybackPerformer::SendVolume(int track)
{
    const auto& [output, message] = m_volumes[track];
    if (message)
        SendMidiMessage(output, WithData2(message, ScaleVelocity(Data2(message),
                                                                 m_tracks[track].volumePercent)));
}

// A release goes out only for a note that sounds: muting may have ended it.
void CPlaybackPerformer::SendNote(const CPlaybackObject& object)
{
    const auto record = [&](bool on) {
        return object.device->NoteSounding(Data1(object.message), object.message & 15, on,
                                           object.track);
    };
    if (StatusOf(object.message) == NoteOff) {
        if (record(false))
            SendMidiMessage(object.device->GetOutput(), object.message);
        return;
    }
    std::uint32_t message = object.message;
    if (object.track >= 0) {
        const PlaybackTrack& track = m_tracks[object.track];
        if (track.muted)
            return;
        message =
            WithData2(message, std::max(ScaleVelocity(Data2(message), track.volumePercent), 1));
    }
    NoteUse(object);
    SendMidiMessage(object.device->GetOutput(), message);
    record(true); // only now: another thread may end all recorded notes at any time
}

// Instruments are left as another program would like to find them.
void CPlaybackPerformer::Silence()
{
    for (const auto& [device, used] : m_used) {
        device->SendNoteOffs();
        for (int channel = 0; channel < 16; ++channel) {
            const auto send = [&, to = device->GetOutput()](int status, int data1, int data2 = 0) {
                SendMidiMessage(to, ShortMessage(status | channel, data1, data2));
            };
            if (!(used.channels >> channel & 1))
                continue;
            send(ControlChange, CEventControlChange::Sustain);
            send(PitchBend, 0, Centre);
            send(ControlChange, ResetAllControllers); // but for these two
            if (used.volumes >> channel & 1)
                send(ControlChange, CEventControlChange::Volume, UsualVolume);
            if (used.pans >> channel & 1)
                send(ControlChange, CEventControlChange::Pan, Centre);
            send(ControlChange, AllNotesOff);
        }
    }
    m_used.clear();
    m_queues.clear();
}

// ---- Changes while it plays ---------------------------------------------------------------------
void CPlaybackPerformer::SetSpeed(double speed)
{
    const std::lock_guard guard(m_lock);
    if (m_begun) {
        const Time now = Now();
        GoOnFrom(PositionAt(now), now);
    }
    m_speed = speed;
    m_changed.notify_one();
}

void CPlaybackPerformer::SetTracks(std::vector<PlaybackTrack> tracks)
{
    const std::lock_guard guard(m_lock);
    if (tracks.size() != m_tracks.size() || m_stopping || m_ended)
        return;
    tracks.swap(m_tracks);
    for (std::size_t i = 0; i < tracks.size(); ++i) {
        if (m_tracks[i].muted) {
            for (const auto& [device, used] : m_used)
                device->SendNoteOffs(static_cast<int>(i));
        }
        if (tracks[i].volumePercent != m_tracks[i].volumePercent)
            SendVolume(static_cast<int>(i));
    }
}

void CPlaybackPerformer::SetMetronome(bool sounds)
{
    const std::lock_guard guard(m_lock);
    m_metronome = sounds;
}

double CPlaybackPerformer::TickAt(Time now) const
{
    if (!m_begun)
        return m_tempos.empty() ? 0 : m_tempos.front().tick;
    const Time time = PositionAt(now);
    auto next = std::upper_bound(m_tempos.begin(), m_tempos.end(), time,
                                 [](Time t, const Tempo& tempo) { return t < tempo.time; });
    const Tempo& tempo = next == m_tempos.begin() ? *next : *(next - 1);
    return tempo.tick + static_cast<double>(std::max<Time>(time - tempo.time, 0)) *
                            TicksPerQuarter / tempo.microsecondsPerQuarter;
}

CPlaybackPerformer::Time CPlaybackPerformer::GetTimeUntil(int tick)
{
    const std::lock_guard guard(m_lock);
    if (m_tempos.empty())
        return 0;
    return TimeOfTick(tick) - (m_begun ? PositionAt(Now()) : m_tempos.front().time);
}

int CPlaybackPerformer::GetRunTick(Time time)
{
    const std::lock_guard guard(m_lock);
    return static_cast<int>(TickAt(time));
}

int CPlaybackPerformer::GetSongTick(Time time)
{
    const std::lock_guard guard(m_lock);
    const int tick = static_cast<int>(TickAt(time));
    if (m_tempos.empty())
        return tick;
    const Tempo& tempo = *FindTempo(tick);
    return tempo.songTick + tick - tempo.tick;
}

}
