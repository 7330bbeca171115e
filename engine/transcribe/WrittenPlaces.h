#pragma once
#include "engine/model/values/Slice.h"

// The places at which notes are written, in ticks from a barline, for the steps of transcription.

namespace NE::Places {

constexpr int Quarter = TicksPerQuarterNote;
constexpr int Eighth = 240;
constexpr int Sixteenth = 120;
constexpr int ThirtySecond = 60;
constexpr int FinestGrid = 15;

// The rounding error, in ticks, of files whose resolution is not 480.
constexpr int Rounding = 1;

// Attacks that stand closer together are one chord.
constexpr int ClosestAttacks = 20;

constexpr bool IsOn(int tick, int grid, int tolerance = Rounding)
{
    return (tick + tolerance) % grid <= 2 * tolerance;
}

constexpr int RoundTo(int tick, int grid) { return (tick + grid / 2) / grid * grid; }
constexpr int RoundUpTo(int tick, int grid) { return (tick + grid - 1) / grid * grid; }

// Returns whether a 32nd note can begin there, be it a plain one or one of a triplet or quintuplet.
constexpr bool IsOnWrittenPlace(int tick)
{
    return IsOn(tick, ThirtySecond) || IsOn(tick, Quarter / 12) || IsOn(tick, Quarter / 10);
}

}
