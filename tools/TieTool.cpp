#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveTie.h"
#include "engine/layout/Page.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/model/tracks/TrackMeasureSliceVoice.h"
#include "engine/model/values/Error.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/ConvertSelection.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/Tie.h"
#include "platform/ui/Keys.h"
#include "tools/frame/Tool.h"
#include "tools/frame/ToolMgr.h"

#include <algorithm>
#include <optional>
#include <set>

// The tie tool: makes one sounding note of two neighbours of the same pitch, by a click or for the
// selected notes, and bows ties up or down.

namespace {

using Direction = NE::CEngraveTie::Direction;

class CTieTool : public CTool
{
public:
    CTieTool()
        : CTool({ .name = "&Tie",
                  .command = "Ties",
                  .palette = Palette::Ties,
                  .picks = { &NE::CTie::Class },
                  .menu = { "TieToNextNote", "CollapseTie", "-", "TieArcUp", "TieArcDown",
                            "TieArcDefault", "-", "DeleteSelection" },
                  .deleteText = "&Delete tie" })
    {
    }

    bool FindMyObjectInSelection(const NE::CSelectedNotationList& selection) const override;
    bool Add(const CPlace& place) override;
    bool HasFeedback() const override { return !m_collapses; }
    void DrawFeedback(NE::CNotateDC& dc, const CPlace& place) override;
    void Deactivate() override;
    void DeleteSelection() override;
    bool OnKeyDown(const CKeyMessage& message) override;

    // A click ties, or makes one value of two that are tied.
    void ChooseClick(bool collapses) { m_collapses = collapses; }
    bool Collapses() const { return m_collapses; }
    void CollapseSelected();
    int GetStateOfCollapse() const;
    void TieSelectedNotes();
    std::vector<NE::CTie*> GetTies() const; // selected, or behind a selected note
    void SetArc(std::optional<Direction> direction);

private:
    bool Collapse(const CPlace& place);
    void SelectTiesTo(const std::vector<NE::CNotationPtr>& notes);
    std::vector<NE::CChord*> GetSelectedChords() const;

    bool m_collapses = false;
};

const CToolEntry entry([] { return std::make_unique<CTieTool>(); });

const CCommands commands = {
    { .name = "TieToNextNote",
      .text = "&Tie to next note",
      .letters = "t -",
      .picture = "#213,4,12 #213,20,12 ~7,23,23,23,5",
      .tip = "Tie to next note (t)",
      .run = &CTieTool::TieSelectedNotes,
      .checked = [](CTieTool& tool) { return tool.IsAddMode() && !tool.Collapses(); } },
    { .name = "CollapseTie",
      .text = "&Collapse (or uncollapse) tie",
      .letters = "ct",
      .picture =
          "#213,3,13 #213,12,13 ~5,20,14,20,4 -17,12,21,12 -21,12,19,10 -21,12,19,14 #211,26,13",
      .tip = "Collapse (or uncollapse) tie (ct)",
      .run = &CTieTool::CollapseSelected,
      .checked = &CTieTool::GetStateOfCollapse },
    { .name = "TieArcUp",
      .text = "Set tie arc &up",
      .letters = "u",
      .picture = "~4,18,30,18,-7",
      .tip = "Set tie arc up (u)",
      .run = [](CTieTool& tool) { tool.SetArc(Direction::Up); },
      .checked =
          [](CTieTool& tool) {
              return CheckStateOf(tool.GetTies(), [](auto* tie) { return !tie->IsBelow(); });
          } },
    { .name = "TieArcDown",
      .text = "Set tie arc &down",
      .letters = "d",
      .picture = "~4,11,30,11,7",
      .tip = "Set tie arc down (d)",
      .run = [](CTieTool& tool) { tool.SetArc(Direction::Down); },
      .checked =
          [](CTieTool& tool) {
              return CheckStateOf(tool.GetTies(), [](auto* tie) { return tie->IsBelow(); });
          } },
    { .name = "TieArcDefault",
      .text = "Set &automatic (default) arc direction",
      .letters = "a",
      .picture = "~4,13,30,13,-7 ~4,16,30,16,7",
      .tip = "Set automatic (default) arc direction (a)",
      .run = [](CTieTool& tool) { tool.SetArc({}); } },
};

const CPalette palette(Palette::Ties,
                       { "NoteValues", "-", "TieToNextNote", "DeleteSelection", "CollapseTie", "-",
                         "TieArcUp", "TieArcDown", "TieArcDefault" });

// -- Who can be tied to whom ------------------------------------------------------------------

struct CPair
{
    NE::CNoteHead *first, *second;
};

// With the note of the same pitch that ends where this one begins, else with the one that follows.
std::optional<CPair> FindTiePartners(NE::CNoteHead& note)
{
    const NE::CScore& score = *note.GetScore();
    const NE::CTrack* track = note.GetTrack();
    NE::CNoteHead& first = *note.GetFirstTiedNoteHead();
    for (int voice : { first.GetVoice(), int(NE::AnyVoice) }) {
        if (auto* before =
                score.FindNoteHeadEndingAt(track, first.GetLocation(), first.GetPitch(), voice))
            return CPair{ before, &first };
    }
    NE::CNoteHead& last = *note.GetLastTiedNoteHead();
    const NE::CLocation end = last.GetChord().GetEndLocation();
    NE::CNoteHead* after =
        score.FindNoteHead(track, end.measure, end.slice, last.GetPitch(), NE::AnyVoice);
    return after ? std::optional(CPair{ &last, after }) : std::nullopt;
}

// Of a note that is tied on already, a click cannot mean what follows far behind.
std::optional<CPair> FindPairToClick(NE::CNoteHead& note)
{
    const auto pair = FindTiePartners(note);
    return pair && note.GetOutgoingTie() && pair->first == note.GetLastTiedNoteHead() ? std::nullopt
                                                                                      : pair;
}

void Tie(CUndoManager* undo, const CPair& pair)
{
    pair.second->GetEngraveNote()->TieToPreviousNote(undo, pair.first->GetEngraveNote(), true);
}

// -- One value instead of two -----------------------------------------------------------------

// Returns the chord of the same measure that notes of this one are tied to, or null.
const NE::CChord* FindContinuation(const NE::CChord& chord)
{
    for (const NE::CNoteHead* head : NE::CChain(chord.GetFirstNoteHead()))
        if (const NE::CNoteHead* next = head->GetNextTiedNoteHead();
            next && next->GetMeasureNumber() == chord.GetMeasureNumber())
            return &next->GetChord();
    return nullptr;
}

// Returns the length of the chord together with its continuation, or 0 when one value cannot show both:
// the sum is irregular, or other notes begin with the continuation.
int ComputeCollapsedTieDuration(const NE::CChord& chord)
{
    const NE::CChord* next = FindContinuation(chord);
    if (!next || next->GetTuplet() != chord.GetTuplet())
        return 0;
    for (const NE::CNoteHead* head : NE::CChain(next->GetFirstNoteHead()))
        if (const NE::CNoteHead* from = head->GetPreviousTiedNoteHead();
            !from || &from->GetChord() != &chord)
            return 0;
    const int length = chord.duration - chord.leadIn + next->duration;
    const NE::NoteValue value = NE::DecomposeDuration(length);
    return value.plain && value.dots <= 2 && (!value.tuplet || chord.GetTuplet()) ? length : 0;
}

constexpr char Irregular[] = "Collapsing the tie would result in irregular note duration.";

bool IsCollapsed(const NE::CChord& chord)
{
    NE::CTrackMeasureSlice* slice = chord.GetTrackSlice();
    const NE::CTrackMeasureSliceVoice* voice = slice ? slice->GetVoice(chord.GetVoice()) : nullptr;
    return voice && voice->GetCollapsedTieLength();
}

void SetCollapsedLength(CUndoManager* undo, const NE::CChord& chord, int length)
{
    chord.GetTrack()
        ->MakeSlice(undo, chord.GetLocation())
        ->MakeVoice(undo, chord.GetVoice())
        ->SetCollapsedTieLength(undo, length);
}

// The tied pieces go, and notes of the chord that were not tied get the new value with the others.
void CollapseTie(CUndoManager* undo, const NE::CChord& chord)
{
    const int length = ComputeCollapsedTieDuration(chord);
    if (!length)
        NE::ThrowNotationWarning(18227, Irregular);
    const NE::CChord& next = *FindContinuation(chord);
    for (const NE::CNoteHead* head : NE::CChain(chord.GetFirstNoteHead())) {
        const NE::CNoteHead* tied = head->GetNextTiedNoteHead();
        NE::CEngraveNote* piece = (tied ? tied : head)->GetEngraveNote();
        if (piece && !tied)
            piece->GetFirstPieceOfEvent()->SetNotatedEnd(undo, next.GetEndLocation(), false);
        else if (piece && piece != head->GetEngraveNote())
            piece->Delete(undo);
    }
    SetCollapsedLength(undo, chord, length);
}

std::vector<NE::CChord*> CTieTool::GetSelectedChords() const
{
    auto chords = NE::GetSelectedChords(GetSelection());
    for (const NE::CTie* tie : GetSelection().Collect<NE::CTie>())
        if (NE::CChord* from = &tie->GetFrom().GetChord();
            std::find(chords.begin(), chords.end(), from) == chords.end())
            chords.push_back(from);
    return chords;
}

void CTieTool::CollapseSelected()
{
    if (IsAddMode())
        return ChooseClick(!m_collapses);
    auto chords = GetSelectedChords();
    std::ranges::stable_sort(chords, std::less(), &NE::CChord::GetLocation);
    const auto any = [&](auto isSo) {
        return std::ranges::any_of(chords,
                                   [&](const NE::CChord* chord) { return bool(isSo(*chord)); });
    };
    const bool collapses = any(ComputeCollapsedTieDuration);
    if (!collapses && !any(IsCollapsed))
        return ShowRefusal(
            any(FindContinuation) ? Irregular : "Select a tied note that one note value can show.");
    const bool done = Edit(collapses ? "Collapse Tie" : "Uncollapse Tie", [&](CUndoManager* undo) {
        std::set<const NE::CChord*> absorbed;
        for (const NE::CChord* chord : chords) {
            if (!collapses && IsCollapsed(*chord)) {
                SetCollapsedLength(undo, *chord, 0);
            } else if (collapses && !absorbed.contains(chord) &&
                       ComputeCollapsedTieDuration(*chord)) {
                absorbed.insert(FindContinuation(*chord));
                CollapseTie(undo, *chord);
            }
        }
    });
    const auto shown = GetSelectedChords();
    if (done && !collapses && std::none_of(shown.begin(), shown.end(), [](const auto* chord) {
            return chord->GetFirstNoteHead() && chord->GetFirstNoteHead()->GetOutgoingTie();
        }))
        ShowStatus("The rhythm needs no tie here. Undo brings back a tie that you made.");
}

int CTieTool::GetStateOfCollapse() const
{
    if (IsAddMode())
        return m_collapses;
    return CheckStateOf(GetSelectedChords(), [](const auto* chord) { return IsCollapsed(*chord); });
}

// -- Ties -------------------------------------------------------------------------------------

bool CTieTool::FindMyObjectInSelection(const NE::CSelectedNotationList& selection) const
{
    return CTool::FindMyObjectInSelection(selection) ||
           (GetToolMgr().selectionMode == CToolMgr::Ties &&
            !selection.Collect<NE::CNoteHead>().empty());
}

// The side arrows lead on from the note that the tie leaves.
bool CTieTool::OnKeyDown(const CKeyMessage& message)
{
    const auto ties = GetSelection().Collect<NE::CTie>();
    const bool leadsOn = message.key == VK_LEFT || message.key == VK_RIGHT;
    if (!ties.empty() && leadsOn && !message.shift && !message.control && !message.alt)
        Select({ ties.front()->GetFrom().GetFirstTiedNoteHead() });
    return OfferKeyToNotes(message);
}

// A click on the tie itself, or on the note that it leaves.
bool CTieTool::Collapse(const CPlace& place)
{
    const auto* tie = As<NE::CTie>(NE::FindNotationAtAbsPoint(
        *place.view.GetCurrentPage(), place.view.GetScore()->GetMeasuringDC(), place.point, {},
        &NE::CTie::Class));
    NE::CNoteHead* note = tie ? &tie->GetFrom() : place.noteHead;
    if (!note || !FindContinuation(note->GetChord())) {
        ShowStatus("Click a tied note that can be replaced as a Collapsed untied note.");
        return false;
    }
    const NE::CNotationPtr handle(*note);
    const bool done = Edit("Replace Tie with Collapsed Note",
                           [&](CUndoManager* undo) { CollapseTie(undo, note->GetChord()); });
    if (NE::CNotation* collapsed = done ? handle.GetNotation() : nullptr)
        Select({ collapsed });
    return done;
}

bool CTieTool::Add(const CPlace& place)
{
    if (m_collapses)
        return Collapse(place);
    NE::CNoteHead* note = place.noteHead;
    const auto pair = note ? FindPairToClick(*note) : std::nullopt;
    if (!pair) {
        ShowStatus(note ? "There is not an adjacent note of same pitch for tie."
                        : "Click a note that can be tied to an adjacent note with the same pitch.");
        return false;
    }
    const NE::CNotationPtr second(*pair->second);
    const bool added = Edit("Add Tie", [&](CUndoManager* undo) { Tie(undo, *pair); });
    if (added)
        SelectTiesTo({ second });
    return true;
}

void CTieTool::DrawFeedback(NE::CNotateDC& dc, const CPlace& place)
{
    NE::CNoteHead* note = place.noteHead;
    const auto pair = note ? FindPairToClick(*note) : std::nullopt;
    if (!pair)
        return;
    const CRect first = pair->first->GetAbsoluteRect(dc),
                second = pair->second->GetAbsoluteRect(dc);
    if (second.left < first.right)
        return; // in the next system
    const CPoint start{ first.right, first.bottom + 16 }, end{ second.left, second.bottom + 16 };
    const CPoint third{ (end.x - start.x) / 3, 48 };
    dc.DrawSlur(start, start + third, { end.x - third.x, end.y + third.y }, end,
                NE::CNotation::Selected);
}

void CTieTool::TieSelectedNotes()
{
    if (IsAddMode())
        return ChooseClick(false);
    std::vector<NE::CNotationPtr> notes, seconds;
    for (NE::CNoteHead* note : GetSelection().Collect<NE::CNoteHead>())
        notes.emplace_back(*note);
    for (const NE::CTie* tie : GetSelection().Collect<NE::CTie>()) // goes on with the next note
        notes.emplace_back(tie->GetFrom());
    if (notes.empty())
        return ShowRefusal("Select notes first.");
    const bool done = Edit("Add Tie", [&](CUndoManager* undo) {
        for (const NE::CNotationPtr& handle : notes) {
            auto* note = handle.Get<NE::CNoteHead>();
            const auto pair =
                note && note->GetEngraveNote() ? FindTiePartners(*note) : std::nullopt;
            if (!pair)
                continue;
            seconds.emplace_back(*pair->second);
            Tie(undo, *pair);
        }
    });
    if (seconds.empty())
        return ShowStatus("There is not an adjacent note of same pitch for tie.");
    if (done)
        SelectTiesTo(seconds);
}

// So that one can bow them or take them away at once.
void CTieTool::SelectTiesTo(const std::vector<NE::CNotationPtr>& notes)
{
    std::vector<NE::CNotation*> ties;
    for (const NE::CNotationPtr& handle : notes) {
        const auto* note = handle.Get<NE::CNoteHead>();
        if (note && note->GetIncomingTie())
            ties.push_back(note->GetIncomingTie()->GetMain());
    }
    if (!ties.empty())
        Select(ties);
}

std::vector<NE::CTie*> CTieTool::GetTies() const
{
    std::vector<NE::CTie*> ties = GetSelection().Collect<NE::CTie>();
    for (const NE::CNoteHead* note : GetSelection().Collect<NE::CNoteHead>()) {
        if (note->GetOutgoingTie())
            ties.push_back(note->GetOutgoingTie()->GetMain());
    }
    return ties;
}

void CTieTool::SetArc(std::optional<Direction> direction)
{
    const char* name = !direction                   ? "Set Default Tie Arc Up or Down"
                       : direction == Direction::Up ? "Set Tie Arc Up"
                                                    : "Set Tie Arc Down";
    Edit(name, [&](CUndoManager* undo) {
        for (const NE::CTie* tie : GetTies()) {
            // The choice is kept with the note that the tie leaves.
            const NE::CNoteHead& from = tie->GetFrom();
            NE::CTrackMeasureSlice& slice = *from.GetTrack()->MakeSlice(undo, from.GetLocation());
            const int pitch = from.GetPitch();
            if (direction)
                slice.MakeMark<NE::CEngraveTie>(undo)->SetTieDirection(undo, pitch, *direction);
            else if (auto* mark = slice.FindMark<NE::CEngraveTie>())
                mark->ClearTieDirection(undo, pitch, true);
        }
    });
}

// Clicks mean notes again.
void CTieTool::Deactivate()
{
    if (GetToolMgr().selectionMode == CToolMgr::Ties)
        GetToolMgr().selectionMode = CToolMgr::Notes;
}

// Of selected notes, their ties.
void CTieTool::DeleteSelection()
{
    GetToolMgr().ConvertSelection(CToolMgr::Ties);
    if (!GetSelection().Collect<NE::CTie>().empty())
        CTool::DeleteSelection();
}

}
