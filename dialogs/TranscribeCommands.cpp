#include "dialogs/StaffCommands.h"
#include "dialogs/TranscriptionForm.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/Error.h"
#include "engine/transcribe/TrackSplits.h"
#include "engine/transcribe/Transcribe.h"
#include "view/ScoreEdit.h"
#include "view/player/Player.h"

// Commands that write down anew what was played: on staves of its own for each hand, for each drum, for
// melody and accompaniment, or in another style.

// -- Staves split in several ------------------------------------------------------------------

static bool IsPitched(const NE::CTrack& track) { return !track.IsPercussion(); }

static CStaffQuestion WithOptions(CSongForm::Which fits, const char* noneFits)
{
    return { std::move(fits), noneFits, [](CSongForm& form) {
                form.Button("Transcription Options...", AskForTranscriptionOptions);
            } };
}

static void SplitHandsOfStaff(CBVView& view)
{
    NE::CTrack* track =
        ChooseStaff(view, "Split Hands",
                    WithOptions(IsPitched, "The part shows only drums, which have no hands."));
    if (!track)
        return;
    ShowStatus("Splitting hands may take a while . . .");
    view.Edit("Split Hands", [&](CUndoManager* undo) {
        const auto hands = NE::SplitHands(*track, undo, CTranscriptionChoice().GetOptions());
        if (!hands)
            NE::ThrowNotationException();
        NE::ReplaceTracks(undo, { track }, { hands->first, hands->last });
        JoinHands(undo, *hands);
    });
}

static void SplitDrums(CBVView& view)
{
    NE::CTrack* track =
        ChooseStaff(view, "Split Drums",
                    WithOptions([](const NE::CTrack& staff) { return staff.IsPercussion(); },
                                "The part shows no drums."));
    if (!track)
        return;
    NE::CRhythmStyleOptions options = CTranscriptionChoice().GetOptions();
    options.splitVoices = false;
    view.Edit("Split Drums", [&](CUndoManager* undo) {
        const auto drums = SplitDrumTrack(
            *track, undo, GetProgram()->GetPlayer().GetMidi().GetConfig(), options, nullptr);
        if (!drums)
            NE::Refuse("No instrument is set up that plays these drums.");
        if (drums->first == drums->last)
            NE::Refuse("This staff has only one drum.");
        std::vector<NE::CTrack*> staves;
        const NE::CTrackList& tracks = view.GetSong()->GetTracks();
        for (NE::CTrack* each = drums->first; each != drums->last; each = tracks.GetNextTrack(each))
            staves.push_back(each);
        staves.push_back(drums->last);
        NE::ReplaceTracks(undo, { track }, staves);
    });
}

static void SplitMelody(CBVView& view)
{
    NE::CTrack* track =
        ChooseStaff(view, "Split Melody and Accompaniment",
                    WithOptions(IsPitched, "The part shows only drums, which have no melody."));
    if (!track)
        return;
    view.Edit("Split Melody and Accompaniment", [&](CUndoManager* undo) {
        const NE::TrackPair pair = SplitMelodyAndNonMelody(*track, undo, true);
        if (!pair.last)
            NE::Refuse("This staff has only a melody, without accompaniment.");
        TranscribeClefs(undo, *pair.first); // alone, either may lie higher or lower
        TranscribeClefs(undo, *pair.last);
        NE::ReplaceTracks(undo, { track }, { pair.first, pair.last });
    });
}

// -- In another style -------------------------------------------------------------------------

static void ReTranscribe(CBVView& view)
{
    NE::CSong& song = *view.GetSong();
    std::vector<NE::CTrack*> staves = view.GetRegion().GetTracks();
    CTranscriptionChoice choice;
    CSongForm form(song, "Re-Transcribe");
    form.Staves("Staves to write anew", staves);
    form.Gap();
    AddTranscriptionFields(form, choice);
    if (!form.Ask())
        return;
    ShowStatus("Re-transcription in progress...");
    view.Edit("Re-Transcribe Rhythms", [&](CUndoManager* undo) {
        const NE::CLocation end(song.GetConductor()->GetMeasureCount());
        for (NE::CTrack* track : staves)
            RetranscribeRange(undo, choice.GetOptions(), *track, NE::CLocation(), end);
    });
}

// ---------------------------------------------------------------------------------------------

static const CCommands commands = {
    { .name = "SplitHands",
      .text = "Split h&ands...",
      .letters = "qsplh",
      .status = "Write piano music of one staff on two, one for each hand",
      .run = SplitHandsOfStaff },
    { .name = "SplitDrums",
      .text = "Split d&rums...",
      .letters = "qspld",
      .status = "Write each drum on a line of its own",
      .run = SplitDrums },
    { .name = "SplitMelodyAndAccompaniment",
      .text = "Split melod&y and accompaniment...",
      .letters = "qsplm",
      .status = "Write the highest notes on a staff of their own",
      .run = SplitMelody },
    { .name = "ReTranscribe",
      .text = "&Re-transcribe...",
      .letters = "qrt",
      .status = "Write staves anew from how they are played, in another rhythm style",
      .run = ReTranscribe },
};
