#include "platform/midi/Limiter.h"

#include <algorithm>
#include <cmath>

CLimiter::Block CLimiter::Process(const Block& next)
{
    constexpr float Loudest = 0.98F, BlocksToRecover = 2000; // some three seconds
    float peak = 0;
    for (const float sample : next)
        peak = std::max(peak, std::abs(sample));
    const float limit = std::min(1.0F, Loudest / std::max(peak, Loudest));

    // At both ends of the block the volume suits it, and so it does between them.
    const float end = std::min({ m_heldLimit, limit, m_volume + 1 / BlocksToRecover });
    Block out = m_held;
    for (int i = 0; i < BlockSize; ++i) {
        const float volume = m_volume + (end - m_volume) * static_cast<float>(i) / BlockSize;
        out[2 * i] *= volume;
        out[2 * i + 1] *= volume;
    }
    m_held = next;
    m_heldLimit = limit;
    m_volume = end;
    return out;
}
