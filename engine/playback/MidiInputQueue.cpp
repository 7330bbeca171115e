#include "engine/playback/MidiInputQueue.h"

namespace NE {

bool CMidiInputQueue::Push(const Entry& entry)
{
    constexpr std::uint32_t firstRealTime = 0xF8;
    if ((entry.message & 0xFF) >= firstRealTime)
        return false;
    if (m_count == Size) {
        m_overflowed = true;
        return false;
    }
    m_entries[m_write] = entry;
    m_write = (m_write + 1) % Size;
    ++m_count; // only now the other thread sees it
    return true;
}

std::optional<CMidiInputQueue::Entry> CMidiInputQueue::Pop()
{
    if (m_count == 0)
        return {};
    const Entry entry = m_entries[m_read];
    m_read = (m_read + 1) % Size;
    --m_count;
    return entry;
}

}
