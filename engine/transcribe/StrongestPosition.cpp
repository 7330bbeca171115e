#include "engine/model/values/MusicDefinitions.h"

#include <algorithm>

namespace NE {

namespace {

constexpr int Grid = 15; // a 128th note

// Numbers the places of the grid so that the stronger a place is, the more zero bits its number ends
// with. In eighths a group of three takes the room of four, or its start would not stand out.
struct StrengthIndex
{
    bool compound;

    int FromPosition(int p) const
    {
        return compound ? (p / 720 * 4 + p % 720 / 240) * 16 + p % 240 / Grid : p / Grid;
    }
    int ToPosition(int i) const
    {
        return compound ? i / 64 * 720 + i % 16 * Grid + i % 64 / 16 * 240 : i * Grid;
    }
};

// The number from a to b with the most zero bits at its end.
int StrongestIndexBetween(int a, int b)
{
    int strongest = b;
    // Clearing the lowest bit makes the number smaller and rounder, as long as it stays in reach.
    while (strongest != 0 && (strongest & (strongest - 1)) >= a)
        strongest &= strongest - 1;
    return strongest;
}

}

int CMeterDef::GetStrongestPositionBetween(int from, int to) const
{
    to = std::min(to, GetMeasureLength() - 1);
    if (from >= to)
        return from;
    const StrengthIndex index{ denominator == 8 };
    const int a = index.FromPosition(from) + 1;
    const int b = index.FromPosition(to);
    return index.ToPosition(a >= b ? a : StrongestIndexBetween(a, b));
}

}
