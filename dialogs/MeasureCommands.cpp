#include "engine/model/conductor/Conductor.h"
#include "engine/model/values/Error.h"
#include "engine/notation/Score.h"
#include "view/ScoreEdit.h"
#include "view/SongForm.h"

#include <algorithm>

// Commands for whole measures.

namespace {

// -- Taking measures out ----------------------------------------------------------------------

void AskAndRemoveMeasures(CBVView& view)
{
    NE::CSong& song = *view.GetSong();
    NE::CConductor& conductor = *song.GetConductor();
    const std::vector<CStretchesEdit::Stretch> selected = CStretchesEdit::Collect(view);
    int first = selected.empty() ? view.GetCurrentMeasure() : selected.front().from.measure;
    int last = first;
    for (const auto& [track, from, to] : selected) {
        first = std::min(first, from.measure);
        last = std::max(last, to.measure - to.slice.IsZero());
    }
    CSongForm form(song, "Delete Measures");
    form.Measures("Measures", first, last);
    form.Require([&] { return std::abs(last - first) + 1 < conductor.GetMeasureCount(); },
                 "A song needs at least one measure.");
    if (!form.Ask())
        return;
    ShowStatus("Deleting measure . . .");
    view.ShowMeasures(first, last);
    view.Edit("Delete Measures", [&](CUndoManager* undo) {
        conductor.DeleteMeasures(undo, first, last - first + 1);
        view.GetRegion().Clear();
    });
}

const CCommands commands = {
    { .name = "RemoveMeasures",
      .text = "&Remove (delete) measures...",
      .letters = "qrm qdm",
      .status = "Take measures out of the song, with their music",
      .run = AskAndRemoveMeasures },
};

}
