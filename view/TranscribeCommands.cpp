#include "engine/model/Error.h"
#include "engine/model/Song.h"
#include "engine/model/Track.h"
#include "engine/model/TrackSplits.h"
#include "engine/transcribe/RhythmStyle.h"
#include "view/Program.h"
#include "view/ScoreEdit.h"

#include <set>

// Commands that hear more in the music than a file tells: the hands that play it.

static void SplitHandsOfStaves(CStretchesEdit& edit)
{
    std::set<NE::CTrack*> tracks;
    for (const auto& stretch : edit.stretches)
        if (!stretch.track->IsPercussion())
            tracks.insert(stretch.track);
    for (NE::CTrack* track : tracks)
        if (!NE::SplitHands(*track, edit.undo, GetProgram()->GetTranscriptionOptions()))
            NE::ThrowNotationException();
}

static const CCommands commands = {
    { .name = "SplitHands",
      .id = 32787,
      .text = "Split &hands",
      .status = "Write piano music of one staff on two new ones, one for each hand",
      .edit = "Split Hands",
      .run = SplitHandsOfStaves },
};
