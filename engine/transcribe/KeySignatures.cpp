#include "engine/transcribe/Transcribe.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventKeySig.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/tracks/TrackMeasureSlice.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <vector>

namespace NE {

namespace {

using PitchClasses = std::array<std::int64_t, 12>;

constexpr bool InMajorScale[12] = { 1, 0, 1, 0, 1, 1, 0, 1, 0, 1, 0, 1 };

// The key signature of the major key on each pitch class, as steps of the circle of fifths.
constexpr int FifthsOfMajorKey[12] = { 0, -5, 2, -3, 4, -1, -6, 1, -4, 3, -2, 5 };

void CountPitches(const CTrack& track, PitchClasses& classes)
{
    for (int i = 0; i < track.GetMeasureCount(); ++i) {
        const CTrackMeasure* measure = track.FindTrackMeasure(i);
        for (auto* slice = measure ? measure->GetFirstSlice() : nullptr; slice;
             slice = slice->GetNext()) {
            for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
                classes[static_cast<std::size_t>(note->GetPitch() % 12)] +=
                    note->GetNotatedDurationTicks(false);
        }
    }
}

}

// How much of the music each major key holds. Drums have no key.
static PitchClasses RateKeys(const CTrackList& tracks, const CTrack* only)
{
    PitchClasses classes{};
    for (const CTrack* track : tracks) {
        if (!track->IsConductor() && !track->IsPercussion() && (!only || track == only))
            CountPitches(*track, classes);
    }
    PitchClasses rates{};
    for (std::size_t tonic = 0; tonic < 12; ++tonic)
        for (std::size_t i = 0; i < 12; ++i)
            if (InMajorScale[(i + 12 - tonic) % 12])
                rates[tonic] += classes[i];
    return rates;
}

static CKeyDef DetectKey(const CTrackList& tracks, const CTrack* only)
{
    const PitchClasses rates = RateKeys(tracks, only);
    return CKeyDef::FromFifths(
        FifthsOfMajorKey[std::max_element(rates.begin(), rates.end()) - rates.begin()]);
}

// Many programs know nothing of keys and write C major, whatever the music is in. Music in C major or A
// minor has foreign notes too, so C major is believed unless another key fits clearly better. The more
// of the music is foreign to C, as in a blues or a song that modulates, the less that takes.
static bool IsCMajorPlausible(const CTrackList& tracks)
{
    const PitchClasses rates = RateKeys(tracks, nullptr);
    // Each note is in 7 of the 12 keys.
    const std::int64_t all = std::accumulate(rates.begin(), rates.end(), std::int64_t{ 0 }) / 7;
    const std::int64_t foreign = all - rates[0];
    const std::int64_t foreignToBest = all - *std::max_element(rates.begin(), rates.end());
    const bool farBetter = foreign * 20 >= all && foreignToBest * 4 <= foreign;
    const bool better = foreign * 6 >= all && foreignToBest * 10 <= foreign * 9;
    return !farBetter && !better;
}

void DetectKeySignatures(CUndoManager* undo, const CTrackList& tracks, const CTrack* only,
                         bool showsKey)
{
    const CKeyDef key = DetectKey(tracks, only);
    for (CTrack* track : tracks) {
        if (!only || track == only)
            track->SetKeySignatureForAllMeasures(undo, key, true, showsKey);
    }
}

namespace {

struct KeyChange
{
    int measure;
    CKeyDef key;
};

// What the key events of a track say; they have done their work then.
std::vector<KeyChange> TakeKeyEvents(CUndoManager* undo, const CTrack& track)
{
    std::vector<KeyChange> changes;
    for (auto* event = track.GetEventStream()->GetFirstOf<CEventKeySig>(); event;) {
        auto* next = event->GetNextOf<CEventKeySig>();
        const int measure = track.GetConductor()->TicksToLocation(event->GetTick()).measure;
        if (changes.empty() || measure > changes.back().measure)
            changes.push_back({ measure, {} });
        changes.back().key = event->GetKey();
        event->Delete(undo);
        event = next;
    }
    return changes;
}

// Some programs give a transposing instrument the key that its player reads, over the notes that sound: these
// are in the common key then.
bool IsKeyAsRead(const std::vector<KeyChange>& own, const std::vector<KeyChange>& common,
                 const CTrack& track)
{
    const auto getMeasure = [](const KeyChange& change) { return change.measure; };
    if (!std::ranges::equal(own, common, {}, getMeasure, getMeasure))
        return false;
    const PitchClasses rates = RateKeys(*track.GetTrackList(), &track);
    const auto rate = [&](const KeyChange& change) {
        return rates[static_cast<std::size_t>((change.key.GetFifths() + 12) * 7 % 12)];
    };
    return rate(common.front()) > rate(own.front());
}

// Each key holds from its measure to the next one's.
void SetKeys(CUndoManager* undo, CTrack& track, std::vector<KeyChange> changes)
{
    if (changes.empty() || changes.front().measure > 0)
        changes.insert(changes.begin(), { 0, CKeyDef() });
    for (std::size_t i = 0; i < changes.size(); ++i) {
        const int end = i + 1 < changes.size() ? changes[i + 1].measure : track.GetMeasureCount();
        const int last = std::min(end, track.GetMeasureCount()) - 1;
        if (changes[i].measure <= last)
            track.SetKeySignatureForMeasures(undo, changes[i].measure, last, changes[i].key, true,
                                             i > 0);
    }
}

}

void SetKeySignaturesFromEvents(CSong& song, const CTranscriptionMode& mode)
{
    CUndoManager* undo = song.GetUndoManager();
    std::vector<std::vector<KeyChange>> own;
    for (CTrack* track : song.GetTracks())
        own.push_back(TakeKeyEvents(undo, *track));
    // The conductor's hold for all that have none of their own, else the first that there are.
    const auto common = std::find_if(own.begin(), own.end(), [](auto& c) { return !c.empty(); });
    if (common == own.end()) {
        const CKeyDef key = mode.key ? *mode.key : DetectKey(song.GetTracks(), nullptr);
        for (CTrack* track : song.GetTracks())
            track->SetKeySignatureForAllMeasures(undo, key, true, mode.showsKey);
        return;
    }
    const bool onlyCMajor = std::all_of(own.begin(), own.end(), [](const auto& changes) {
        return std::all_of(changes.begin(), changes.end(),
                           [](const KeyChange& change) { return change.key == CKeyDef(); });
    });
    if (onlyCMajor && !IsCMajorPlausible(song.GetTracks())) {
        DetectKeySignatures(undo, song.GetTracks(), nullptr, mode.showsKey);
        return;
    }
    auto keys = own.begin();
    for (CTrack* track : song.GetTracks()) {
        SetKeys(undo, *track,
                keys->empty() || IsKeyAsRead(*keys, *common, *track) ? *common : *keys);
        ++keys;
    }
}

}
