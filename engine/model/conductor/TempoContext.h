#pragma once
#include <cstdint>

namespace NE {
class CConductor;
class CEventStream;
class CEventTempo;

// Converts between the song's ticks and elapsed time along the tempo events of the conductor. Times
// are in units of 10 microseconds. Going forward costs a few multiplications; an earlier point
// rewinds. Each user has a context of his own.
class CTempoContext
{
public:
    static constexpr int NoTick = 0x3FFFFFFF;

    explicit CTempoContext(const CConductor* conductor);
    explicit CTempoContext(const CEventStream& tempos);

    void Rewind();
    int TicksToTime(int tick);
    int TimeToTicks(std::int64_t time);
    int TicksToMilliseconds(int tick) { return TicksToTime(tick) / 100; }
    int MillisecondsToTicks(int milliseconds)
    {
        return TimeToTicks(std::int64_t{ milliseconds } * 100);
    }

    // From the tick on, everything takes that many times as long.
    void SetTempoScale(double factor, int tick); // No command uses this.
    // A tempo that comes in while recording.
    void AppendTempoEvent(const CEventTempo& event); // No command uses this.
    void SetNextTempoEvent(const CEventTempo* event) { m_next = event; }
    // Playback jumps from source to target, and the caller counts on from the source. Tempo events
    // from the limit on are not reached any more.
    struct Jump
    {
        int source, target, limit;
    };
    void RebaseAtJump(const Jump& jump); // No command uses this.

    int GetTempo() const { return m_tempo; } // microseconds per quarter note, scaled
    int GetFirstTempo() const;

private:
    int Scaled(int tempo) const;
    std::int64_t TimeOfTick(std::int64_t tick) const;
    void SetNext(const CEventTempo* event);
    void Advance();
    bool MayRewind() const { return m_first && !m_keepsPast; }

    const CEventTempo* m_first = nullptr;
    const CEventTempo* m_next = nullptr; // starts the next segment
    int m_startTick = 0;                 // of the present segment
    int m_nextTick = NoTick;
    std::int64_t m_startTime = 0;
    std::int64_t m_nextTime = 0;
    int m_tempo = 500000;
    int m_tickOffset = 0;
    int m_stopTick = NoTick; // tempo events from here on do not apply
    double m_scale = 1.0;
    bool m_keepsPast = false; // the elapsed time can no longer be recomputed from the events
};
}
