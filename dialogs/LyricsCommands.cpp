#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackLyrics.h"
#include "engine/model/values/Error.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/MIText.h"
#include "view/RangeSelection.h"
#include "view/ScoreEdit.h"
#include "view/SongForm.h"

#include <QApplication>
#include <QClipboard>

#include <algorithm>

// The words of whole staves: copied as plain text and pasted under other notes, copied from staff to
// staff, or left out of the part.

// -- The clipboard ----------------------------------------------------------------------------

static constexpr char ClipboardHint[] =
    "To use the Edit Copy command, first select a region using the Select Range command.  Or, "
    "select a region with Ctrl-drag, that is  by dragging the mouse while holding down the Ctrl "
    "key.\n\nTo use the Paste command, first use Edit Copy, and then select the region in which "
    "you "
    "wish to paste the clipboard contents.";

static void CopyLyrics(CBVView& view)
{
    std::string text;
    const CRangeSelection::Region& region = view.GetRegion().Get();
    const auto tracks = view.GetRegion().GetTracks();
    if (!tracks.empty()) {
        text = ExportLyricsText(*tracks.front(), region.from, region.to);
    } else {
        for (const NE::CNotation* object : view.GetScore()->GetSelection().Collect<NE::CNotation>())
            if (NE::CMIText::HasText(*object))
                text += (text.empty() ? "" : " ") + NE::CMIText(*object).GetText();
        if (text.empty())
            return ShowHint(ClipboardHint);
    }
    QApplication::clipboard()->setText(QString::fromStdString(text));
    if (!text.empty())
        ShowStatus("The words have been copied.");
}

static void PasteLyrics(CBVView& view)
{
    const CRangeSelection::Region region = view.GetRegion().Get();
    const auto tracks = view.GetRegion().GetTracks();
    const std::string text = QApplication::clipboard()->text().toStdString();
    if (tracks.empty() || text.empty())
        return ShowHint(ClipboardHint);
    view.Edit("Paste Lyrics", [&](CUndoManager* undo) {
        ImportLyricsText(*tracks.front(), undo, text, region.from, region.to);
    });
}

// -- From staff to staff ----------------------------------------------------------------------

static bool Sings(const NE::CTrack& track) { return HasLyrics(track); }

static void CopyLyricsBetweenStaves(CBVView& view)
{
    NE::CSong& song = *view.GetSong();
    const CRangeSelection::Region region = view.GetRegion().Get();
    const auto chosen = view.GetRegion().GetTracks();
    NE::CTrack* source = !chosen.empty() && Sings(*chosen.front()) ? chosen.front() : nullptr;
    NE::CTrack* destination = nullptr;
    for (const auto& row : view.GetScore()->GetRows()) {
        if (row->IsConductor() || &row->GetTrack() == source)
            continue;
        NE::CTrack*& track = !source && Sings(row->GetTrack()) ? source : destination;
        track = track ? track : &row->GetTrack();
    }
    if (!source || !destination)
        return ShowHint("This needs a staff with lyrics, and another one.");
    CSongStretch stretch(song, region.from,
                         region ? region.to : song.GetConductor()->GetEndLocation());
    CSongForm form(song, "Copy Lyrics Between Tracks");
    form.Staff("From staff", source, Sings);
    form.Staff("To staff", destination);
    form.Gap();
    form.Stretch(stretch);
    form.Require([&] { return source != destination; }, "Please select two different staves.");
    if (!form.Ask())
        return;
    view.Edit("Copy Lyrics Between Staves", [&](CUndoManager* undo) {
        if (!CopyLyricsFromTrack(*destination, undo, *source, stretch.from.measure, stretch.from,
                                 stretch.GetEnd()))
            NE::Refuse("There are no lyrics in this stretch.");
    });
}

// -- What the part shows ----------------------------------------------------------------------

static void HideLyricsInStaves(CBVView& view)
{
    NE::CStaffArrangement& part = *view.GetStaffArrangement();
    std::vector<NE::CStaffDescription*> staves, hidden;
    CForm::Texts names;
    for (auto* staff = part.GetFirstStaff(true); staff; staff = part.GetNextStaff(staff, true)) {
        const NE::CTrack* track = staff->GetTrack();
        if (!track || track->IsConductor() || !HasLyrics(*track))
            continue;
        staves.push_back(staff);
        names.push_back(track->GetName());
        if (staff->AreLyricsHidden())
            hidden.push_back(staff);
    }
    if (staves.empty())
        return ShowHint("No staff has lyrics.");
    CSongForm form(*view.GetSong(), "Hide Lyrics in Selected Staves");
    form.Several("Hide the lyrics of", ChosenFrom(staves, hidden), names);
    form.EditLive([&](CUndoManager* undo) {
        for (NE::CStaffDescription* staff : staves)
            staff->SetLyricsHidden(undo, std::count(hidden.begin(), hidden.end(), staff));
    });
}

// ---------------------------------------------------------------------------------------------

static const CCommands commands = {
    { .name = "CopyLyrics",
      .text = "Copy &lyrics",
      .letters = "qcpl",
      .status = "Copy the words of the region as text, to paste them elsewhere",
      .run = CopyLyrics },
    { .name = "PasteLyrics",
      .text = "Paste l&yrics",
      .letters = "qpl",
      .status = "Write text from the clipboard under the notes of the region, as one more verse",
      .run = PasteLyrics },
    { .name = "CopyLyricsBetweenStaves",
      .text = "Copy lyrics &between staves...",
      .status = "Write the words of one staff under the notes of another one too",
      .run = CopyLyricsBetweenStaves },
    { .name = "HideLyricsInStaves",
      .text = "&Hide or show lyrics in selected staves...",
      .status = "Choose the staves that show their words in this part",
      .run = HideLyricsInStaves },
};
