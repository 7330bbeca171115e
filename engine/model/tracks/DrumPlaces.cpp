#include "engine/model/tracks/DrumPlaces.h"

#include "engine/model/tracks/Track.h"

#include <algorithm>
#include <iterator>

namespace NE {

namespace {

constexpr int Plain = 4, Cross = 220, Plus = 222, Triangle = 224, Square = 226, Diamond = 228;

// The first of several at one step is the one that a click means. The space of the snare drum is kept
// free of the other percussion, and of a pair the higher instrument stands higher.
constexpr struct
{
    int key;
    CDrumPlace place;
} Kit[] = {
    // clang-format off
    { 36, { 7, Plain, true } },  { 35, { 7, Plain, true } },  // bass drums
    { 44, { 9, Cross, true } },                               // hi-hat by foot
    { 38, { 3, Plain } },        { 40, { 3, Plain } },        // snare drums
    { 37, { 3, Cross } },        { 39, { 3, Plus } },         // side stick, clap
    { 42, { -1, Cross } },       { 46, { -1, Diamond } },     // hi-hat, closed and open
    { 51, { 0, Cross } },        { 59, { 0, Cross } },        // ride cymbals
    { 53, { 0, Diamond } },                                   // ride bell
    { 49, { -2, Cross } },       { 57, { -2, Cross } },       // crash cymbals
    { 52, { -2, Diamond } },     { 55, { -2, Diamond } },     // Chinese and splash cymbals
    { 50, { 1, Plain } },        { 48, { 1, Plain } },        // toms, from the highest
    { 47, { 2, Plain } },        { 45, { 4, Plain } },
    { 43, { 5, Plain } },        { 41, { 6, Plain } },
    { 56, { 1, Triangle } },     { 54, { 2, Cross } },        // cowbell, tambourine
    { 58, { 6, Diamond } },                                   // vibraslap
    { 60, { 1, Square } },       { 61, { 2, Square } },       // bongos
    { 62, { 5, Plus } },         { 63, { 5, Square } },       // high conga, muted and open
    { 64, { 6, Square } },                                    // low conga
    { 65, { 4, Diamond } },      { 66, { 5, Diamond } },      // timbales
    { 67, { 0, Triangle } },     { 68, { 2, Triangle } },     // agogos
    { 69, { 0, Plus } },         { 70, { 1, Cross } },        // cabasa, maracas
    { 81, { -3, Triangle } },    { 80, { -3, Plus } },        // triangle, open and muted
    { 71, { -3, Square } },      { 72, { -2, Square } },      // whistle, short and long
    { 73, { 4, Plus } },         { 74, { 6, Plus } },         // guiro, short and long
    { 75, { 5, Cross } },                                     // claves
    { 76, { 4, Triangle } },     { 77, { 5, Triangle } },     // wood blocks
    { 78, { 4, Cross } },        { 79, { 6, Cross } },        // cuica, muted and open
    { 82, { 1, Plus } },                                      // shaker
    // clang-format on
};
constexpr CDrumPlace OtherSounds{ 6, Triangle };
}

CDrumPlace GetDrumPlace(int key)
{
    const auto* found = std::find_if(std::begin(Kit), std::end(Kit),
                                     [&](const auto& drum) { return drum.key == key; });
    return found != std::end(Kit) ? found->place : OtherSounds;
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
