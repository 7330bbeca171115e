#include "tools/frame/ToolMgr.h"

#include "engine/notation/ConvertSelection.h"
#include "engine/notation/marks/Fingering.h"
#include "engine/notation/marks/InstrumentSoundChange.h"
#include "platform/ui/MessageBox.h"
#include "tools/frame/MouseModeMgr.h"
#include "tools/frame/PaletteMgr.h"
#include "view/Program.h"

#include <algorithm>

static std::vector<std::function<std::unique_ptr<CTool>()>>& Entries()
{
    static std::vector<std::function<std::unique_ptr<CTool>()>> entries;
    return entries;
}

CToolEntry::CToolEntry(std::function<std::unique_ptr<CTool>()> make)
{
    Entries().push_back(std::move(make));
}

namespace {

// The tools, by the commands that choose them. They are asked in this order which of them edits what
// is selected, and the first that does becomes the current one.
constexpr std::string_view Order[] = { "NoteValues",    "Rests",     "Beams",          "Ties",
                                       "KeySignatures", "Clefs",     "PageLayout",     "Accents",
                                       "GraceNotes",    "Ornaments", "Barlines",       "Brackets",
                                       "ChordNames",    "Hairpins",  "PedalMarks",     "Octaves",
                                       "Lines",         "Slurs",     "DynamicMarks",   "Lyrics",
                                       "Meters",        "PageTexts", "RehearsalMarks", "FreeTexts",
                                       "Symbols" };

std::ptrdiff_t PlaceOf(const CTool& tool)
{
    const auto found = std::ranges::find(Order, tool.GetDescription().command);
    if (found == std::end(Order))
        throw std::logic_error(tool.GetName() + " has no place in the order of tools.");
    return found - std::begin(Order);
}

// Current while nothing is selected that another tool edits. What has no tool of its own can be
// selected and deleted all the same.
class CNoObjectSelectedTool : public CTool
{
public:
    CNoObjectSelectedTool()
        : CTool(
              { .name = "&Object",
                .command = "",
                .palette = Palette::Main,
                .picks = { &NE::CTempo::Class, &NE::CFingering::Class, &NE::CSpelling::Class,
                           &NE::CInstrumentSoundChange::Class },
                .menu = { "SelectMode", "AddMode", "-", "EditSelection", "-", "DeleteSelection" } })
    {
    }
    bool AddAtPoint(CBVView&, CPoint) override
    {
        ShowRefusal("Choose in the palette what a click adds. Esc leads back to selecting.");
        return false;
    }
    void EditSelection() override
    {
        AfxMessageBox(!GetView() || GetSelection().IsEmpty()
                          ? "First select an object with the mouse before using this button to "
                            "update the object properties."
                          : "This object has no properties to update. The Delete key deletes it.");
    }
};

}

CToolMgr::CToolMgr(CMainWindow& frame)
    : m_frame(frame), m_standBy(std::make_unique<CNoObjectSelectedTool>())
{
    for (const auto& make : Entries())
        m_tools.push_back(make());
    std::sort(m_tools.begin(), m_tools.end(),
              [](const auto& a, const auto& b) { return PlaceOf(*a) < PlaceOf(*b); });
    m_current = m_standBy.get();
    m_chosen = m_standBy.get();
}

CToolMgr::~CToolMgr() = default;

// -- The current tool -------------------------------------------------------------------------

// Systems and staves are moved on sheets only.
static bool HasItsPages(const CTool& tool)
{
    const CBVView* view = tool.GetView();
    return !tool.IsPageLayoutTool() || (view && view->IsPageView());
}

CTool* CToolMgr::FindPageLayoutTool() const
{
    const Palette shown = m_frame.GetPaletteMgr().GetCurrentPalette();
    for (const auto& tool : m_tools) {
        if (tool->IsPageLayoutTool() && tool->GetPaletteId() == shown && HasItsPages(*tool))
            return tool.get();
    }
    return nullptr;
}

CTool& CToolMgr::FindToolForSelection() const
{
    if (CTool* layout = FindPageLayoutTool())
        return *layout;
    CBVView* view = m_standBy->GetView();
    if (view && !m_standBy->GetSelection().IsEmpty()) {
        for (const auto& tool : m_tools) {
            if (tool->FindMyObjectInSelection(m_standBy->GetSelection()))
                return *tool;
        }
    } else if (view && m_chosen->WantsActivationWithoutSelection()) {
        return *m_chosen;
    }
    return *m_standBy;
}

CTool& CToolMgr::FindToolByCommand(const std::string& command) const
{
    for (const auto& tool : m_tools) {
        if (command == tool->GetDescription().command)
            return *tool;
    }
    return *m_standBy;
}

CTool& CToolMgr::ChooseToolForSelection() const
{
    if (m_current->IsTyping())
        return *m_current;
    if (CTool* layout = FindPageLayoutTool())
        return *layout;
    const CMouseModeMgr& mouse = m_frame.GetMouseModeMgr();
    if (mouse.GetMode() == CMouseModeMgr::AddNotes) {
        CTool& notes = FindToolByCommand("NoteValues");
        if (m_frame.GetPaletteMgr().GetCurrentPalette() == notes.GetPaletteId())
            return notes;
    }
    if (mouse.IsAddMode())
        return HasItsPages(*m_chosen) ? *m_chosen : *m_standBy;
    return FindToolForSelection();
}

void CToolMgr::ActivateCurrentTool()
{
    CTool& tool = ChooseToolForSelection();
    if (&tool == m_current)
        return;
    RestoreStatusPrompt(); // what it said is of no use to the next one
    m_current->Deactivate();
    m_current = &tool;
    m_current->Activate();
    ChooseTool(tool); // what the user edits is also what he adds next
}

void CToolMgr::ChooseTool(CTool& tool)
{
    if (!IsStandBy(tool))
        m_chosen = &tool;
}

// -- What a click selects ---------------------------------------------------------------------

std::vector<const CRuntimeClass*> CToolMgr::BroadcastSelectableClasses() const
{
    if (const CTool* layout = FindPageLayoutTool())
        return layout->GetSelectableClasses();
    std::vector<const CRuntimeClass*> classes;
    for (const auto& tool : m_tools) {
        for (const CRuntimeClass* picked : tool->GetSelectableClasses())
            classes.push_back(picked);
    }
    for (const CRuntimeClass* picked : m_standBy->GetSelectableClasses())
        classes.push_back(picked);
    return classes;
}

void CToolMgr::ConvertSelectionToMode()
{
    if (selectionMode == Beams || selectionMode == Accents || selectionMode == Ties)
        ConvertSelection(selectionMode);
}

bool CToolMgr::ConvertSelection(SelectionMode mode)
{
    if (!m_standBy->GetView())
        return false;
    NE::CSelectedNotationList& selection = m_standBy->GetSelection();
    switch (mode) {
    case Anything: return false;
    case Beams: return NE::ConvertSelection(selection, NE::SelectionOf::Chords);
    case Accents: return NE::ConvertSelection(selection, NE::SelectionOf::Articulations);
    case Ties: return NE::ConvertSelection(selection, NE::SelectionOf::Ties);
    default: return NE::ConvertSelection(selection, NE::SelectionOf::NoteHeads);
    }
}
