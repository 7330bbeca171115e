#pragma once
#include "platform/core/PriorityMutex.h"
#include "platform/midi/MidiPorts.h"

#include <array>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <queue>
#include <thread>
#include <vector>

namespace NE {
class CMidiDevice;

// One thing to do at a tick of the run. Plain data, without pointers into the song.
struct CPlaybackObject
{
    // In the order in which they happen at one tick.
    enum Kind : std::uint8_t { KeySwitch, Release, SysEx, Message, Click, Notice };

    int tick = 0;
    Kind kind = Message;
    std::int16_t track = -1;       // in PlaybackTrack's list; -1: of no track
    CMidiDevice* device = nullptr; // null: nothing is sent
    int anticipation = 0;          // milliseconds by which it is sent early
    std::uint32_t message = 0;     // status | data 1 << 8 | data 2 << 16
    std::shared_ptr<const MidiSysEx> sysEx;
    std::array<std::int64_t, 3> notice{}; // for the host
    std::uint32_t order = 0;              // given by the performer
};

struct PlaybackTrack
{
    bool muted = false;
    int volumePercent = 50; // leaves the volume as it is

    bool operator==(const PlaybackTrack&) const = default;
};

// Sends what a playback run has prepared, each message at its time, from a thread of its own. The
// caller adds objects and tempos some way ahead of the sound:
//
//     CPlaybackPerformer performer(tracks, notify);
//     performer.Add(objects, tempos, 7680);               everything before that tick is there now
//     performer.Start();   ...   performer.Stop();        no note goes on sounding
//
// Without Start, Play(time) does what is due up to a time that the caller makes up.
class CPlaybackPerformer
{
public:
    using Time = std::int64_t; // microseconds of a clock that never runs back
    // From the tick on, until the next one.
    struct Tempo
    {
        int tick;
        int microsecondsPerQuarter;
        int songTick;  // the same moment in the song; the run's ticks keep growing across repeats
        Time time = 0; // since the run's start, at the song's own tempo
    };
    // Called for notices, on the performer's thread. May not call the performer.
    using Notify = std::function<void(const std::array<std::int64_t, 3>&)>;
    static constexpr std::array<std::int64_t, 3> Ended = { -1, 0, 0 };

    CPlaybackPerformer(std::vector<PlaybackTrack> tracks, Notify notify);
    ~CPlaybackPerformer(); // stops

    void Add(std::vector<CPlaybackObject> objects, const std::vector<Tempo>& tempos,
             int preparedTo);
    void SetEnd(int tick); // nothing more comes
    void Start();
    void Stop();

    // A factor on the song's own tempo: 2 is twice as fast.
    void SetSpeed(double speed);
    // Sounding notes of muted tracks are ended; a new volume applies at once.
    void SetTracks(std::vector<PlaybackTrack> tracks);
    void SetMetronome(bool sounds);
    static Time Now();
    int GetSongTick(Time time);
    int GetRunTick(Time time);
    // Returns how much music lies between what sounds and the tick, at the song's own tempo.
    Time GetTimeUntil(int tick);

    // Returns the time at which the next thing is due; LongAfter when there is none.
    Time Play(Time now);
    static constexpr Time LongAfter = Time{ 1 } << 60;

private:
    struct Later
    {
        bool operator()(const CPlaybackObject& a, const CPlaybackObject& b) const;
    };
    // There is one queue for each anticipation, so that a device that is served early never waits
    // for the others.
    using Queue = std::priority_queue<CPlaybackObject, std::vector<CPlaybackObject>, Later>;

    void Run();
    Time PlayDue(Time now);
    Time PositionAt(Time now) const;
    void GoOnFrom(Time position, Time now);
    Time TimeOfTick(int tick) const;
    double TickAt(Time now) const;
    const Tempo* FindTempo(int tick) const;
    Time DueTime(const CPlaybackObject& object) const;
    void Begin(Time now);
    void Perform(const CPlaybackObject& object);
    void SendNote(const CPlaybackObject& object);
    void SendVolume(int track);
    void NoteUse(const CPlaybackObject& object);
    void Silence();

    CPriorityMutex m_lock;
    std::condition_variable m_changed;
    std::thread m_thread;
    Notify m_notify;
    std::map<int, Queue> m_queues;
    std::deque<Tempo> m_tempos;
    std::uint32_t m_order = 0;
    int m_preparedTo = 0;
    int m_end = 0;
    bool m_endKnown = false;
    bool m_begun = false, m_ended = false, m_stopping = false;
    bool m_metronome = true;
    // At the clock time m_clock, playback was at the song time m_position.
    Time m_clock = 0, m_position = 0;
    double m_speed = 1;

    std::vector<PlaybackTrack> m_tracks;
    struct Volume
    {
        MidiHandle output = NoMidiHandle;
        std::uint32_t message = 0; // the last one that the song has set
    };
    std::vector<Volume> m_volumes;
    // Channels that were sent to, and those whose volume and pan the song has set: a bit for each.
    struct Used
    {
        std::uint16_t channels = 0, volumes = 0, pans = 0;
    };
    std::map<CMidiDevice*, Used> m_used;
};
}
