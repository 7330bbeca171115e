#include "engine/engrave/NoteEdits.h"
#include "engine/engrave/Tuplets.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/layout/Page.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"
#include "engine/model/values/MusicDefinitions.h"
#include "tools/NotesTool.h"
#include "view/PlayedNotes.h"

#include <algorithm>

// Notes that are written too early, too late, too short or too long are moved in small steps. When they
// are played stays as it is.

namespace {

using Note = NE::CEngraveNote;
using Notes = std::vector<Note*>;

// Half of the shortest value that is selected: a sixteenth for eighths and longer notes. An ornament in a
// tuplet moves by the tuplet.
int GetTimingStep(const Notes& notes)
{
    constexpr int Longest = 120, Shortest = 15;
    int shortest = 1920;
    std::optional<int> tuplet;
    for (const Note* note : notes) {
        shortest = std::min(shortest, GetWrittenLength(*note));
        if (const auto* ornament =
                FindEngraveOrnamentAt(*note->GetTrack(), GetWrittenSpan(*note).start, true);
            ornament && ornament->OwnsNote(*note)) {
            tuplet =
                FindShortestTupletInRange(*note->GetTrack(), ornament->GetStartLocation(),
                                          ornament->GetEndLocation(), ornament->IsInLowerVoice());
        }
    }
    if (tuplet)
        return *tuplet;
    const int value = NE::DecomposeDuration(shortest).valueClass; // 1: an eighth
    return value <= 1 ? Longest : std::max(480 >> (value + 1), Shortest);
}

template <bool Later>
std::optional<NE::CLocation> Advance(const Note& note, const NE::CLocation& from, int step)
{
    return AdvanceLocToNextOrPrevAttackOrRelease(*note.GetTrack(), from, step, note.GetVoice(),
                                                 Later);
}

// Steps that lead out of the song leave a note where it is.
void Change(CNotesTool& tool, const char* name, NE::NoteOrder order,
            const std::function<Note&(CUndoManager*, Note&, int step)>& change)
{
    const int step = GetTimingStep(tool.GetNotes());
    const bool done = tool.EditInSteps(name, [&](CUndoManager* undo, const Notes& notes) {
        bool any = false;
        ChangeNoteTimes(undo, notes, order, [&](Note& note) -> Note& {
            const NE::CLocation start = note.GetLocation(), end = note.GetNotatedEnd();
            Note& changed = change(undo, note, step);
            any |= changed.GetLocation() != start || changed.GetNotatedEnd() != end;
            return changed;
        });
        if (!any)
            NE::Refuse("There is no room: another note or the end of the song is in the way.");
    });
    if (done)
        CPlayedNotes::ShowNumbers(tool.GetNotes(), CPlayedNotes::Timing);
}

template <bool Later, bool WithEnd>
void MoveStart(CNotesTool& tool)
{
    Change(tool, WithEnd ? "Shift attack and release, as-notated only" : "Move as-notated attack",
           Later ? NE::NoteOrder::FromLast : NE::NoteOrder::FromFirst,
           [](CUndoManager* undo, Note& note, int step) -> Note& {
               const auto to = Advance<Later>(note, note.GetLocation(), step);
               return to ? MoveWrittenStart(undo, note, *to, WithEnd) : note;
           });
}

// A note that now lasts into the next page is followed there.
void EnsureNoteEndVisible(const CNotesTool& tool)
{
    if (tool.GetNotes().empty())
        return;
    CBVView& view = *tool.GetView();
    const NE::CLocation end = tool.GetNotes().front()->GetNotatedEnd();
    const int measure = end.slice.IsZero() ? end.measure - 1 : end.measure;
    if (!view.GetCurrentPage() || view.GetCurrentPage()->GetLastMeasureNumber() < measure)
        view.GoToMeasure(measure);
}

// Small steps stop there; only a new value makes a note last longer.
bool EndsAtNextAttack(const Note& note)
{
    const NE::CTrack& track = *note.GetTrack();
    const NE::CTrackMeasureSlice* slice = track.GetSliceAtLocation(note.GetNotatedEnd());
    return slice && slice->HasNoteInVoice(note.GetVoice(), true);
}

template <bool Later>
void MoveEnd(CNotesTool& tool)
{
    Change(tool, "Change as-notated duration", NE::NoteOrder::FromFirst,
           [](CUndoManager* undo, Note& note, int step) -> Note& {
               const auto to = Advance<Later>(note, note.GetNotatedEnd(), step);
               if (to && !(Later && EndsAtNextAttack(note)))
                   SetWrittenLength(undo, note,
                                    note.GetConductor()->GetTicksBetween(note.GetLocation(), *to));
               return note;
           });
    EnsureNoteEndVisible(tool);
}

const CCommands commands = {
    { .name = "MoveAttackRight",
      .text = "Move attack right, as-notated only",
      .keys = "a+Right",
      .run = MoveStart<true, false> },
    { .name = "MoveAttackLeft",
      .text = "Move attack left, as-notated only",
      .keys = "a+Left",
      .run = MoveStart<false, false> },
    { .name = "LongerNote",
      .text = "Increase duration, as-notated only",
      .keys = "d+Right",
      .run = MoveEnd<true> },
    { .name = "ShorterNote",
      .text = "Decrease duration, as-notated only",
      .keys = "d+Left",
      .run = MoveEnd<false> },
    { .name = "ShiftNoteRight",
      .text = "Shift note right, as-notated only",
      .keys = "Shift+Right",
      .run = MoveStart<true, true> },
    { .name = "ShiftNoteLeft",
      .text = "Shift note left, as-notated only",
      .keys = "Shift+Left",
      .run = MoveStart<false, true> },
};
}
