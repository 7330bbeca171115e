#include "engine/model/conductor/TempoContext.h"

#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventTempo.h"
#include "engine/model/values/Error.h"

#include <algorithm>
#include <limits>

namespace NE {
namespace {

constexpr char Source[] = "TMPOCNTX";

// A quarter note of 480 ticks lasts a tenth of its microseconds in units of time.
constexpr std::int64_t TicksTimesUnit = 4800;

int ToInt(std::int64_t value)
{
    return static_cast<int>(std::clamp<std::int64_t>(value, std::numeric_limits<int>::min(),
                                                     std::numeric_limits<int>::max()));
}

}

CTempoContext::CTempoContext(const CConductor* conductor)
{
    ENGINE_ASSERT(conductor && conductor->GetEventStream(), Source);
    m_first = conductor->GetEventStream()->GetFirstOf<CEventTempo>();
    Rewind();
}

CTempoContext::CTempoContext(const CEventStream& tempos) : m_first(tempos.GetFirstOf<CEventTempo>())
{
    Rewind();
}

int CTempoContext::GetFirstTempo() const
{
    return m_first ? m_first->GetTempo() : CEventTempo::DefaultTempo;
}

int CTempoContext::Scaled(int tempo) const
{
    const double scaled = tempo * m_scale;
    ENGINE_ASSERT(scaled >= 1 && scaled <= std::numeric_limits<int>::max(), Source);
    return static_cast<int>(scaled);
}

// Before the first tempo event its tempo holds already; time counts from there.
void CTempoContext::Rewind()
{
    m_startTick = m_first ? m_first->GetTick() : 0;
    m_startTime = 0;
    m_tempo = Scaled(GetFirstTempo());
    SetNext(m_first);
}

std::int64_t CTempoContext::TimeOfTick(std::int64_t tick) const
{
    return m_startTime + (tick - m_startTick) * m_tempo / TicksTimesUnit;
}

void CTempoContext::SetNext(const CEventTempo* event)
{
    m_next = event;
    m_nextTick = event ? event->GetTick() : NoTick;
    m_nextTime = event ? TimeOfTick(m_nextTick) : 0;
}

void CTempoContext::Advance()
{
    m_startTick = m_nextTick;
    m_startTime = m_nextTime;
    m_tempo = Scaled(m_next->GetTempo());
    SetNext(m_next->GetNextOf<CEventTempo>());
}

int CTempoContext::TicksToTime(int tick)
{
    const std::int64_t at = std::int64_t{ tick } + m_tickOffset;
    if (at < m_startTick && MayRewind())
        Rewind();
    while (m_next && at >= m_nextTick && m_nextTick < m_stopTick)
        Advance();
    return ToInt(TimeOfTick(at));
}

int CTempoContext::TimeToTicks(std::int64_t time)
{
    if (time < m_startTime && MayRewind())
        Rewind();
    while (m_next && time >= m_nextTime && m_nextTick < m_stopTick)
        Advance();
    return ToInt(m_startTick + (time - m_startTime) * TicksTimesUnit / m_tempo);
}

void CTempoContext::SetTempoScale(double factor, int tick)
{
    m_startTime = TimeOfTick(tick);
    m_startTick = tick;
    const double tempo = m_tempo * factor / m_scale;
    ENGINE_ASSERT(tempo >= 1 && tempo <= std::numeric_limits<int>::max(), Source);
    m_tempo = static_cast<int>(tempo);
    m_scale = factor;
    if (m_next)
        m_nextTime = TimeOfTick(m_nextTick);
    if (tick != (m_first ? m_first->GetTick() : 0))
        m_keepsPast = true;
}

void CTempoContext::AppendTempoEvent(const CEventTempo& event)
{
    if (!m_first) { // until then the default tempo held
        m_first = &event;
        m_keepsPast = event.GetTick() > m_startTick;
    }
    SetNext(&event);
}

void CTempoContext::RebaseAtJump(const Jump& jump)
{
    const std::int64_t time = TicksToTime(jump.source);
    int tempo = m_tempo;
    m_tickOffset = jump.target - jump.source;
    m_stopTick = jump.limit;

    const CEventTempo* next = m_first;
    for (; next && next->GetTick() < jump.target; next = next->GetNextOf<CEventTempo>())
        tempo = Scaled(next->GetTempo()); // the one in force at the target
    m_startTick = jump.target;
    m_startTime = time;
    m_tempo = tempo;
    SetNext(next);
    m_keepsPast = true;
}

}
