#include "engine/transcribe/Transcribe.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Conductor.h"
#include "engine/model/EventKeySig.h"
#include "engine/model/EventStream.h"
#include "engine/model/Song.h"
#include "engine/model/Track.h"
#include "engine/model/TrackList.h"
#include "engine/model/TrackMeasureSlice.h"

#include <algorithm>
#include <array>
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

// The major scale that holds most of the music. Drums have no key.
static CKeyDef DetectKey(const CTrackList& tracks, const CTrack* only)
{
    PitchClasses classes{};
    for (const CTrack* track : tracks) {
        if (!track->IsConductor() && !track->IsPercussion() && (!only || track == only))
            CountPitches(*track, classes);
    }
    int best = 0;
    std::int64_t bestScore = -1;
    for (int tonic = 0; tonic < 12; ++tonic) {
        std::int64_t score = 0;
        for (int i = 0; i < 12; ++i) {
            if (InMajorScale[(i - tonic + 12) % 12])
                score += classes[static_cast<std::size_t>(i)];
        }
        if (score > bestScore) {
            best = tonic;
            bestScore = score;
        }
    }
    return CKeyDef::FromFifths(FifthsOfMajorKey[best]);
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

// Each event holds from its measure to the next one's, in all tracks. They have done their work then.
void SetKeySignaturesFromEvents(CSong& song)
{
    CConductor& conductor = *song.GetConductor();
    CUndoManager* undo = song.GetUndoManager();
    struct Change
    {
        int measure;
        CKeyDef key;
    };
    std::vector<Change> changes{ { 0, CKeyDef() } };
    for (auto* event = conductor.GetEventStream()->GetFirstOf<CEventKeySig>(); event;) {
        auto* next = event->GetNextOf<CEventKeySig>();
        const int measure = conductor.TicksToLocation(event->GetTick()).measure;
        if (measure <= changes.back().measure)
            changes.back().key = event->GetKey();
        else
            changes.push_back({ measure, event->GetKey() });
        event->Delete(undo);
        event = next;
    }
    for (CTrack* track : song.GetTracks()) {
        for (std::size_t i = 0; i < changes.size(); ++i) {
            const int end =
                i + 1 < changes.size() ? changes[i + 1].measure : track->GetMeasureCount();
            const int last = std::min(end, track->GetMeasureCount()) - 1;
            if (changes[i].measure <= last)
                track->SetKeySignatureForMeasures(undo, changes[i].measure, last, changes[i].key,
                                                  true, i > 0);
        }
    }
}

}
