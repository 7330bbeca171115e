#include "engine/model/tracks/DrumPlaces.h"

#include "engine/model/tracks/Track.h"

#include <algorithm>
#include <iterator>

namespace NE {

namespace {

constexpr int Plain = 4, Cross = 220, Triangle = 224, Diamond = 228;

// The first of several at one step is the one that a click means.
constexpr struct
{
    int key;
    CDrumPlace place;
} Kit[] = {
    { 36, { 7, Plain, true } },                             // bass drums
    { 35, { 7, Plain, true } }, { 44, { 9, Cross, true } }, // hi-hat by foot
    { 38, { 3, Plain } },                                   // snare drums, their rim and claps
    { 40, { 3, Plain } },       { 37, { 3, Cross } },
    { 39, { 3, Cross } },       { 42, { -1, Cross } }, // hi-hat
    { 46, { -1, Diamond } },    { 51, { 0, Cross } },  // ride cymbals
    { 59, { 0, Cross } },       { 53, { 0, Diamond } },
    { 49, { -2, Cross } }, // crash cymbals
    { 57, { -2, Cross } },      { 52, { -2, Diamond } },
    { 55, { -2, Diamond } },    { 50, { 1, Plain } }, // toms, from the highest
    { 48, { 1, Plain } },       { 47, { 2, Plain } },
    { 45, { 4, Plain } },       { 43, { 5, Plain } },
    { 41, { 6, Plain } },       { 56, { 1, Triangle } }, // cowbell, tambourine
    { 54, { 2, Cross } },
};
}

CDrumPlace GetDrumPlace(int key)
{
    const auto* found = std::find_if(std::begin(Kit), std::end(Kit),
                                     [&](const auto& drum) { return drum.key == key; });
    return found != std::end(Kit) ? found->place : CDrumPlace{ 3, Triangle };
}

std::optional<int> FindDrumAtStep(int step)
{
    const auto* found = std::find_if(std::begin(Kit), std::end(Kit),
                                     [&](const auto& drum) { return drum.place.step == step; });
    return found != std::end(Kit) ? std::optional(found->key) : std::nullopt;
}

bool HasDrumPlaces(const CTrack& track)
{
    return track.IsPercussion() && track.GetStaffKind() != CTrack::OneLineStaff;
}
}
