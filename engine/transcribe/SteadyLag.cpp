#include "engine/transcribe/SteadyLag.h"

#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/Track.h"
#include "engine/transcribe/WrittenPlaces.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <numeric>
#include <span>

namespace NE {

using namespace Places;

namespace {

// Larger distances from the beat are rhythms of their own. Players drag more than they hurry.
constexpr int LongestLag = 75, LongestLead = 50;
constexpr int FewestAttacks = 16;

// An attack counts for a place within this distance: the nearer, the more.
constexpr int Reach = 30;
constexpr int FullWeight = 10;

struct Place
{
    int position, weight;
};
constexpr Place UsualPlaces[] = {
    { 0, FullWeight }, { 240, 9 }, // eighths
    { 320, 8 },        { 160, 6 }, // swing and triplets
    { 360, 7 },        { 120, 7 }, // sixteenths
};
// They weigh little: off-beats that are played late must not be taken for these, played early.
constexpr Place SwungSixteenths[] = { { 0, FullWeight }, { 240, 9 }, { 160, 5 }, { 400, 4 } };

// How many attacks fall on each tick of a quarter note.
using Attacks = std::array<int, Quarter>;

// A chord counts once, at its first note. In meters of eighths every eighth counts as a beat.
Attacks CountAttacks(const CTrack& track)
{
    CConductor& conductor = *track.GetConductor();
    Attacks attacks{};
    int previous = -Quarter;
    for (auto* note = track.GetEventStream()->GetFirstOf<CEventNoteOn>(); note;
         note = note->GetNextOf<CEventNoteOn>()) {
        if (note->GetTick() - previous > Reach) {
            const CLocation location = conductor.TicksToLocation(note->GetTick());
            const bool inEighths = conductor.GetMeter(location.measure).denominator > 4;
            const int position = location.slice.ToUnits();
            ++attacks[static_cast<std::size_t>(position % (inEighths ? Eighth : Quarter))];
        }
        previous = note->GetTick();
    }
    return attacks;
}

// Returns how well the attacks fall on usual places once the lag is taken off.
std::int64_t RateLag(const Attacks& attacks, int lag, std::span<const Place> places)
{
    std::int64_t rate = 0;
    for (const Place& place : places)
        for (int off = -Reach; off <= Reach; ++off) {
            const auto tick = static_cast<std::size_t>(place.position + lag + off + Quarter);
            rate +=
                std::int64_t{ attacks[tick % Quarter] } * place.weight * (Reach - std::abs(off));
        }
    return rate;
}

std::int64_t RateLag(const Attacks& attacks, int lag)
{
    return std::max(RateLag(attacks, lag, UsualPlaces), RateLag(attacks, lag, SwungSixteenths));
}

}

int FindSteadyLag(const CTrack& track)
{
    const Attacks attacks = CountAttacks(track);
    const std::int64_t count = std::accumulate(attacks.begin(), attacks.end(), std::int64_t{ 0 });
    if (count < FewestAttacks)
        return 0;
    const std::int64_t withoutLag = RateLag(attacks, 0);
    std::int64_t best = withoutLag;
    int bestLag = 0;
    for (int lag = -LongestLead; lag <= LongestLag; ++lag)
        if (const std::int64_t rate = RateLag(attacks, lag); rate > best) {
            best = rate;
            bestLag = lag;
        }
    // Attacks at random reach less than a third of the highest possible rate.
    const bool followsBeat = best * 5 >= count * FullWeight * Reach * 2;
    const bool clearlyBetter = best * 2 >= withoutLag * 3;
    return followsBeat && clearlyBetter ? bestLag : 0;
}

}
