#include "tools/frame/Tool.h"

#include "engine/layout/FindLocationAtPoint.h"
#include "engine/layout/Page.h"
#include "engine/layout/Staff.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/Measure.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "tools/frame/MouseModeMgr.h"
#include "tools/frame/ToolMgr.h"
#include "view/Program.h"

#include <QGuiApplication>

#include <algorithm>

// -- Commands of all tools --------------------------------------------------------------------

static bool HasSelection(CTool& tool) { return !tool.GetSelection().IsEmpty(); }

static const CCommands commands = {
    { .name = "DeleteSelection",
      .text = "&Delete",
      .keys = "Del",
      .picture = "@edit-delete",
      .status = "Delete selected object(s) (Del)",
      .run =
          [](CTool& tool) {
              tool.GetView()->ShowSelection(); // also in add mode
              tool.DeleteSelection();
          },
      .enabled = HasSelection,
      .label = [](CTool& tool) { return std::string(tool.GetDescription().deleteText); } },
    { .name = "EditSelection",
      .text = "&Edit object",
      .keys = "Shift+Enter",
      .status = "Click an object to select it and then edit it",
      .run = &CTool::EditSelection },
};

// -- The tool's surroundings ------------------------------------------------------------------

std::string CTool::GetName() const
{
    std::string name = m_description.name;
    std::erase(name, '&');
    return name;
}

CMainWindow& CTool::GetFrame() const { return *GetProgram()->GetMainWindow(); }

CToolMgr& CTool::GetToolMgr() const { return GetFrame().GetToolMgr(); }

CBVView* CTool::GetView() const
{
    CBVView* view = GetProgram()->GetActiveScoreView();
    return view && view->GetScore() ? view : nullptr;
}

NE::CSelectedNotationList& CTool::GetSelection() const
{
    return GetView()->GetScore()->GetSelection();
}

bool CTool::IsAddMode() const { return GetFrame().GetMouseModeMgr().IsAddMode(); }

bool CTool::Edit(const std::string& name, const std::function<void(CUndoManager*)>& work,
                 std::uintptr_t subject) const
{
    // The user sees what changes, but the page never moves away under a pressed mouse button.
    if (!IsAddMode() && !QGuiApplication::mouseButtons())
        GetView()->ShowSelection();
    return GetView()->EditWhileTyping(name, work, subject);
}

void CTool::Select(const std::vector<NE::CNotation*>& objects) const
{
    GetSelection().RemoveAll();
    for (NE::CNotation* object : objects)
        GetSelection().AddNotation(*object);
    GetView()->OnSelectionChanged();
}

bool CTool::OfferKeyToNotes(const CKeyMessage& message) const
{
    CTool& notes = GetToolMgr().FindToolByCommand("NoteValues");
    if (!GetView() || GetToolMgr().IsStandBy(notes) || &notes == this)
        return false;
    NE::CSelectedNotationList& selection = GetSelection();
    for (const NE::CNotation* object : selection.Collect<NE::CNotation>()) {
        if (!object->IsKindOf(NE::CNoteHead::Class) && !object->IsKindOf(NE::CChord::Class))
            return false;
    }
    const std::vector<NE::CNotationPtr> selected = selection.GetPtrs();
    const auto chosenHeads = selection.chosenHeads;
    GetToolMgr().ConvertSelection(CToolMgr::Notes);
    if (!selection.IsEmpty() && notes.OnKeyDown(message)) {
        GetToolMgr().ConvertSelection(GetToolMgr().selectionMode);
        return true;
    }
    selection.Replace(selected);
    selection.chosenHeads = chosenHeads;
    return false;
}

// -- What tools do unless they do better ------------------------------------------------------

std::vector<const CRuntimeClass*> CTool::GetSelectableClasses() const
{
    return m_description.picks;
}

bool CTool::FindMyObjectInSelection(const NE::CSelectedNotationList& selection) const
{
    const auto& picks = m_description.picks;
    return std::any_of(selection.GetPtrs().begin(), selection.GetPtrs().end(),
                       [&](const NE::CNotationPtr& object) {
                           return std::find(picks.begin(), picks.end(),
                                            object.GetNotationClass()) != picks.end();
                       });
}

bool CTool::AddAtPoint(CBVView& view, CPoint point)
{
    const auto place = CPlace::At(view, point);
    return place && Add(*place);
}

void CTool::DeleteSelection() { Delete(std::vector(GetSelection().GetPtrs())); }

void CTool::DeleteFromFirstToLast() const
{
    std::vector<NE::CNotationPtr> selected = GetSelection().GetPtrs();
    std::stable_sort(selected.begin(), selected.end(), [](const auto& a, const auto& b) {
        const NE::CNotationKey &first = a.GetKey(), &second = b.GetKey();
        return first.measure != second.measure ? first.measure < second.measure
                                               : first.slice < second.slice;
    });
    Delete(selected);
}

void CTool::Delete(const std::vector<NE::CNotationPtr>& objects) const
{
    DeleteIn("Delete " + GetName(), objects, [](CUndoManager*) {});
}

void CTool::DeleteIn(const std::string& name, const std::vector<NE::CNotationPtr>& objects,
                     const std::function<void(CUndoManager*)>& tidyUp) const
{
    const std::vector<NE::CNotationPtr> selected = GetSelection().GetPtrs();
    const bool done = Edit(name, [&](CUndoManager* undo) {
        GetSelection().RemoveAll(); // at once, or each object would be searched for in it
        // One by one: with the first, others may have gone.
        for (const NE::CNotationPtr& handle : objects) {
            if (NE::CNotation* object = handle.GetNotation())
                object->DeleteModelObject();
        }
        tidyUp(undo);
    });
    GetSelection().Replace(done ? std::vector<NE::CNotationPtr>() : selected);
    GetView()->OnSelectionChanged();
}

void CTool::EditSelection()
{
    NE::CNotation* object = GetSelection().GetFirstSelected();
    if (object)
        object = GetView()->BringIntoView(*object);
    if (!object)
        return ShowRefusal("First select what you want to edit.");
    const QRect rect = GetView()->GetRectInWindow(*object);
    const QPoint beside(rect.right(), rect.center().y());
    GetFrame().PopUpToolMenu(GetView()->viewport()->mapToGlobal(beside));
}

// -- Places -----------------------------------------------------------------------------------

std::optional<CPlace> CPlace::At(CBVView& view, CPoint point)
{
    NE::CPage* page = view.GetCurrentPage();
    if (!page)
        return {};
    NE::CFindLocationAtPoint under(*page, point, view.GetScore()->GetMeasuringDC());
    if (!under.Find())
        return {};
    return CPlace{ view,           point,      *under.track,  *under.staff,
                   under.location, under.step, under.noteHead };
}

NE::CChord* CPlace::FindChord() const
{
    if (noteHead)
        return &noteHead->GetChord();
    NE::CNotateDC& dc = view.GetScore()->GetMeasuringDC();
    // Up or down to the heads: stems reach to other voices and staves.
    const auto distance = [&](const NE::CChord* chord) {
        const CRect all = chord->GetCell().GetAbsoluteRect(dc);
        CRect own = chord->GetAbsoluteRect(dc);
        if (const NE::CNoteHead* highest = chord->GetFirstNoteHead()) {
            own.top = highest->GetAbsoluteRect(dc).top;
            own.bottom = chord->GetLastNoteHead()->GetAbsoluteRect(dc).bottom;
        }
        return std::pair(std::max({ all.left - point.x, point.x - all.right, 0 }),
                         std::max({ own.top - point.y, point.y - own.bottom, 0 }));
    };
    const auto findIn = [&](const NE::CStaff& where) -> NE::CChord* {
        const auto chords =
            NE::CollectDescendents<NE::CChord>(*where.GetMeasure(location.measure), false);
        const auto nearest = std::ranges::min_element(chords, {}, distance);
        return nearest != chords.end() ? *nearest : nullptr;
    };
    NE::CChord* found = findIn(staff);
    for (const auto& other : staff.GetSystem()->GetStaves()) {
        NE::CChord* chord = found && other->IsShown() ? findIn(*other) : nullptr;
        if (!chord)
            continue;
        const auto [x, y] = distance(chord);
        const auto [foundX, foundY] = distance(found);
        if (x <= foundX && y < foundY) // on ledger lines near this staff
            found = chord;
    }
    return found;
}

int CPlace::GetHeight() const { return point.y - staff.GetAbsolutePosition().y; }

int CPlace::GetOffset() const
{
    const NE::CSystem& system = *staff.GetSystem();
    NE::CNotateDC& dc = view.GetScore()->GetMeasuringDC();
    return point.x - system.GetAbsolutePosition().x - system.LocationToX(dc, location);
}
