#pragma once
#include <array>

// Turns loud music down before it is distorted: the volume falls just before a peak, and comes back
// slowly. Softer music passes as it is.
class CLimiter
{
public:
    static constexpr int BlockSize = 64;
    using Block = std::array<float, 2 * BlockSize>; // left and right in turn; 1 is the loudest

    // Takes the next block, and returns the one before it.
    Block Process(const Block& next);

private:
    Block m_held{};
    float m_heldLimit = 1; // the highest volume at which m_held is not distorted
    float m_volume = 1;
};
