#include "engine/model/Conductor.h"
#include "engine/model/Error.h"
#include "engine/model/Song.h"
#include "engine/model/TrackSplits.h"
#include "engine/notation/ChordStyle.h"
#include "engine/notation/Score.h"
#include "engine/transcribe/RecognizeChordNames.h"
#include "engine/transcribe/RhythmStyle.h"
#include "platform/core/Folders.h"
#include "view/Program.h"
#include "view/RangeSelection.h"
#include "view/ScoreEdit.h"

#include <set>

// Commands that hear more in the music than a file tells: its chords, and the hands that play it.

// The measures of the region; without one, all.
static NE::ChordRecognition GetRange(const CScoreEdit& edit)
{
    NE::ChordRecognition range{ .lastMeasure = edit.song.GetConductor()->GetMeasureCount() - 1 };
    if (const CRangeSelection::Region region = edit.view.GetRegion().Get()) {
        range.firstMeasure = region.from.measure;
        const bool endsAtBarline = region.to.slice.IsZero();
        range.lastMeasure =
            std::min(range.lastMeasure, region.to.measure - (endsAtBarline ? 1 : 0));
    }
    return range;
}

static NE::CChordStyle GetStyle()
{
    CIniFile file(ConfigFolder() + "/settings.ini");
    const std::string name = NE::CChordStyle::GetMostRecentStyleName(file);
    NE::CChordStyle style;
    style.LoadStyle(file, name == "Default" ? NE::CChordStyle::Normal : name);
    return style;
}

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
    { .name = "TranscribeChordNames",
      .id = 35045,
      .text = "Transcribe &chord names",
      .letters = "qtc",
      .status = "Write the names of the chords above the music, in the region or everywhere",
      .edit = "Transcribe Chord Names",
      .run =
          [](CScoreEdit& edit) {
              RecognizeChordNames(*edit.view.GetScore(), GetStyle(), GetRange(edit));
          } },
    { .name = "RemoveChordNames",
      .id = 35046,
      .text = "Re&move chord names",
      .letters = "qrc",
      .status = "Remove the names of chords, in the region or everywhere",
      .edit = "Remove Chord Names",
      .run =
          [](CScoreEdit& edit) {
              const NE::ChordRecognition range = GetRange(edit);
              DeleteChordNames(*edit.song.GetConductor(), edit.undo, range.firstMeasure,
                               range.lastMeasure);
          } },
    { .name = "SplitHands",
      .id = 32787,
      .text = "Split &hands",
      .status = "Write piano music of one staff on two new ones, one for each hand",
      .edit = "Split Hands",
      .run = SplitHandsOfStaves },
};
