#pragma once
#include <array>
#include <atomic>
#include <cstdint>
#include <optional>
#include <vector>

namespace NE {

// A lock-free queue that carries MIDI input to the user-interface thread, for one writer and one
// reader at a time.
// No command uses this.
class CMidiInputQueue
{
public:
    struct Entry
    {
        std::int64_t time = 0;                      // microseconds of the monotonic clock
        std::uint32_t message = 0;                  // status | data 1 << 8 | data 2 << 16
        std::vector<std::uint8_t> longMessage = {}; // from F0 to F7, in place of the other
    };

    // Returns false for messages that are not music, such as clock ticks, and when the queue is
    // full.
    bool Push(Entry entry);
    bool PushLong(std::int64_t time, std::vector<std::uint8_t> message);
    std::optional<Entry> Pop();
    bool HasOverflowed() const { return m_overflowed; }

private:
    static constexpr unsigned Size = 200;

    std::array<Entry, Size> m_entries;
    unsigned m_write = 0, m_read = 0; // each belongs to one of the threads
    std::atomic<unsigned> m_count = 0;
    std::atomic<bool> m_overflowed = false;
};

}
