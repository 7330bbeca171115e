#include "engine/playback/MidiInputQueue.h"

#include <utility>

namespace NE {

bool CMidiInputQueue::Push(Entry entry)
{
    constexpr std::uint32_t firstRealTime = 0xF8;
    if ((entry.message & 0xFF) >= firstRealTime)
        return false;
    if (m_count == Size) {
        m_overflowed = true;
        return false;
    }
    m_entries[m_write] = std::move(entry);
    m_write = (m_write + 1) % Size;
    ++m_count; // only now the other thread sees it
    return true;
}

bool CMidiInputQueue::PushLong(std::int64_t time, std::vector<std::uint8_t> message)
{
    return !message.empty() && Push({ time, 0, std::move(message) });
}

std::optional<CMidiInputQueue::Entry> CMidiInputQueue::Pop()
{
    if (m_count == 0)
        return {};
    Entry entry = std::move(m_entries[m_read]);
    m_read = (m_read + 1) % Size;
    --m_count;
    return entry;
}

}
