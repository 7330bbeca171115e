#include "tools/NotesTool.h"

#include "engine/engrave/NoteEdits.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/ConvertSelection.h"
#include "engine/notation/Measure.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/Ornament.h"
#include "platform/ui/Keys.h"
#include "settings/Settings.h"
#include "tools/frame/MouseModeMgr.h"
#include "tools/frame/PaletteMgr.h"
#include "tools/frame/ToolMgr.h"
#include "view/PlayedNotes.h"
#include "view/Program.h"
#include "view/ScoreEdit.h"
#include "view/player/Player.h"

#include <algorithm>

// -- The selected notes -----------------------------------------------------------------------

const std::vector<CNotesTool::Note*>& CNotesTool::GetNotes() const
{
    const NE::CSelectedNotationList* selection = GetView() ? &GetSelection() : nullptr;
    if (!selection)
        m_known = {};
    else if (m_known.selection != selection || m_known.revision != selection->GetRevision())
        m_known = { GetSelectedNotes(*GetView()), selection, selection->GetRevision() };
    return m_known.notes;
}

bool CNotesTool::ApplyToSelectedNotes(const std::string& name, const Work& work,
                                      std::uintptr_t subject) const
{
    const std::vector<Note*> notes =
        GetView() ? GetSelectedNotes(*GetView()) : std::vector<Note*>();
    if (notes.empty()) {
        ShowRefusal("Select notes first.");
        return false;
    }
    const bool done = Edit(
        name, [&](CUndoManager* undo) { work(undo, notes); }, subject);
    if (done)
        CPlayedNotes::ShowNumbers(GetNotes(), CPlayedNotes::GetNumbers());
    return done;
}

bool CNotesTool::EditInSteps(const std::string& name, const Work& work)
{
    if (GetView() && (m_stepName != name || m_stepNotes != GetSelection().GetPtrs()))
        m_steps += 2; // odd, and so never the address of anything
    const bool done = ApplyToSelectedNotes(name, work, m_steps);
    m_stepName = name;
    m_stepNotes = GetSelection().GetPtrs();
    return done;
}

// From the last to the first: a note with grace notes goes before these, which cannot lead to nothing,
// and what closes up behind a deleted grace note is not one that is still to go.
void CNotesTool::DeleteSelection()
{
    std::vector<NE::CNotationPtr> handles = GetSelection().GetPtrs();
    const auto getStart = [](const NE::CNotationPtr& handle) {
        const auto* head = handle.Get<NE::CNoteHead>();
        return head ? head->GetLocation() : NE::CLocation();
    };
    std::stable_sort(handles.begin(), handles.end(),
                     [&](auto& a, auto& b) { return getStart(a) > getStart(b); });
    // Grace notes give their time back to the note before, as long as their main note is there.
    std::stable_partition(handles.begin(), handles.end(), [](const NE::CNotationPtr& handle) {
        const auto* head = handle.Get<NE::CNoteHead>();
        return head && head->GetChord().kind == NE::CChord::TrailingGrace;
    });
    const NE::CTwoVoices before(GetNotes());
    DeleteIn("Delete Note", handles, [&](CUndoManager* undo) { before.JoinWhereOneIsLeft(undo); });
}

// -- Clicks and keys --------------------------------------------------------------------------

bool CNotesTool::Add(const CPlace&)
{
    ExplainThatNothingIsAdded();
    return true;
}

void CNotesTool::ExplainThatNothingIsAdded() const
{
    const bool grace = GetDescription().palette == GetFrame().GetPaletteMgr().GetCurrentPalette() &&
                       GetToolMgr().selectionMode == CToolMgr::GraceNotes;
    GetFrame().GetMouseModeMgr().SetMode(CMouseModeMgr::Select);
    ShowRefusal(grace
                    ? "In Select Mode, select a note before attempting to convert it to grace note"
                    : "Brevanto Solvio supports editing notation of notes, but not adding new "
                      "notes");
}

bool CNotesTool::OnKeyDown(const CKeyMessage& message)
{
    if (message.key == VK_INSERT && IsAddMode()) { // as a click
        ExplainThatNothingIsAdded();
        return true;
    }
    if (!GetView() || GetSelection().IsEmpty())
        return false;
    // While another tool hands its keys on, those of the commands come here too.
    for (const CCommandRow* row : GetCommandRows()) {
        if (*row->keys && row->run.Fits(*this) && IsKey(message, row->keys)) {
            SendCommand(row->id);
            return true;
        }
    }
    if (message.shift || message.control || message.alt)
        return false;
    switch (message.key) {
    case VK_RIGHT:
    case VK_LEFT: SelectNeighbour(message.key == VK_RIGHT); return true;
    case VK_UP:
    case VK_DOWN: SelectInChord(message.key == VK_UP); return true;
    case VK_BACK: return QueryCommand("OrnamentToNotes").enabled && SendCommand("OrnamentToNotes");
    default: return false;
    }
}

// -- From note to note ------------------------------------------------------------------------
namespace {

// A chord that only goes on from before is passed by, and so is a rest that nobody sees.
bool CanBeSelected(const NE::CChord& chord)
{
    return chord.IsRest() ? !chord.IsHidden() : chord.HasUntiedNote();
}

// Of the voice at that place; the single voice goes on in the upper one.
const NE::CChord* FindInVoice(const NE::CChordCell& cell, int voice)
{
    const auto& chords = cell.GetChords();
    const NE::CChord* chord =
        chords[NE::SingleVoice] ? chords[NE::SingleVoice]
                                : chords[voice == NE::LowerVoice ? NE::LowerVoice : NE::UpperVoice];
    return chord && CanBeSelected(*chord) ? chord : nullptr;
}

const NE::CChord* FindNeighbour(const NE::CScore& score, const NE::CChord& from, bool forward)
{
    const int step = forward ? 1 : -1;
    for (int n = from.GetMeasureNumber();
         n >= score.GetFirstMeasureNumber() && n <= score.GetLastMeasureNumber(); n += step) {
        const NE::CMeasure* measure = score.FindMeasure(from.GetTrack(), n);
        const auto cells =
            measure ? measure->GetCells(NE::CCell::StaffBody) : std::span<NE::CCell* const>();
        for (std::size_t i = 0; i < cells.size(); ++i) {
            const auto* cell = As<NE::CChordCell>(cells[forward ? i : cells.size() - 1 - i]);
            const bool passed = n != from.GetMeasureNumber() ||
                                (cell && (forward ? from.GetSlice() < cell->GetSlicePosition()
                                                  : cell->GetSlicePosition() < from.GetSlice()));
            const NE::CChord* found =
                cell && passed ? FindInVoice(*cell, from.GetVoice()) : nullptr;
            if (found)
                return found;
        }
    }
    return nullptr;
}

}

// Those that the arrow keys lead on from. An ornament stands at its chord.
static std::vector<NE::CChord*> GetChordsToLeave(const NE::CSelectedNotationList& selection)
{
    std::vector<NE::CChord*> chords = NE::GetSelectedChords(selection, true);
    if (chords.empty()) {
        for (const NE::COrnament* ornament : selection.Collect<NE::COrnament>())
            chords.push_back(&ornament->GetChord());
    }
    return chords;
}

// Whoever adds notes is likely to add the next one there.
static void MovePointerTo(const NE::CNotation& object, CBVView& view)
{
    QCursor::setPos(view.viewport()->mapToGlobal(view.GetRectInWindow(object).center()));
}

// All notes of the next or previous chord in the voice, or the rest there.
void CNotesTool::SelectNeighbour(bool forward)
{
    RestoreStatusPrompt();
    const std::vector<NE::CChord*> chords = GetChordsToLeave(GetSelection());
    if (chords.empty())
        return;
    const NE::CChord& from = forward ? *chords.back() : *chords.front();
    const NE::CChord* chord = FindNeighbour(*GetView()->GetScore(), from, forward);
    if (!chord)
        return ShowStatus(forward ? "This is the last note." : "This is the first note.");
    std::vector<NE::CNotation*> objects;
    for (NE::CNoteHead* head : NE::CChain(chord->GetFirstNoteHead())) {
        if (!head->GetIncomingTie())
            objects.push_back(head);
    }
    if (chord->IsRest())
        objects = { const_cast<NE::CChord*>(chord) };
    Select(objects);
    const NE::CNotation* shown = GetView()->BringIntoView(*objects.front());
    if (shown && GetFrame().GetMouseModeMgr().GetMode() == CMouseModeMgr::AddNotes)
        MovePointerTo(*shown, *GetView());
}

// Through the notes of both voices at that place.
void CNotesTool::SelectInChord(bool up)
{
    RestoreStatusPrompt();
    const auto selected = GetSelection().Collect<NE::CNoteHead>();
    if (selected.empty()) {
        const auto chords = GetChordsToLeave(GetSelection());
        if (!chords.empty() && chords.front()->GetFirstNoteHead())
            Select({ chords.front()->GetFirstNoteHead() });
        return;
    }
    const auto heads = selected.front()->GetChord().GetCell().GetNoteHeads(true);
    const auto now = std::find(heads.begin(), heads.end(), selected.front());
    if (now == heads.end())
        return;
    const bool atEnd = up ? now == heads.begin() : now + 1 == heads.end();
    if (atEnd)
        ShowStatus(up ? "There is no note above." : "There is no note below.");
    Select({ atEnd ? *now : up ? now[-1] : now[1] });
}

// -- Sound ------------------------------------------------------------------------------------

void CNotesTool::OnSelectionChanged()
{
    CPlayedNotes::ShowNumbers(GetNotes(), CPlayedNotes::GetNumbers());
    if (Setting::PlaySelectedNotes && !GetNotes().empty())
        GetProgram()->GetPlayer().PlaySelectedNotes(*GetView());
}
