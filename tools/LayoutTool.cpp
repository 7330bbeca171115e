#include "engine/layout/FillSystem.h"
#include "engine/layout/Page.h"
#include "engine/layout/Staff.h"
#include "engine/layout/System.h"
#include "engine/layout/VerticalMeasureLayoutObject.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/parts/StaffArrangement.h"
#include "engine/notation/Barline.h"
#include "engine/notation/Score.h"
#include "platform/ui/Form.h"
#include "platform/ui/Keys.h"
#include "platform/ui/MessageBox.h"
#include "tools/frame/MouseModeMgr.h"
#include "tools/frame/ToolMgr.h"

// The layout tool. As long as its palette is shown, systems, staves and barlines have handles to move them
// by, and a click in add mode breaks lines and pages, or keeps together what belongs together.

namespace {

using MarkSign = NE::CVerticalMeasureLayoutObject;
using Mark = NE::CConductorMeasure::LayoutMark;

class CLayoutTool : public CTool
{
public:
    CLayoutTool()
        : CTool({ .name = "&Layout",
                  .command = "PageLayout",
                  .palette = Palette::PageLayout,
                  .picks = { &MarkSign::Class, &NE::CBarline::Class },
                  .menu = { "PageBreak", "SystemBreak", "KeepMeasure", "KeepSystem", "-",
                            "DefaultLayout", "-", "LargerFonts", "SmallerFonts", "-", "MuchWider",
                            "MuchNarrower", "Wider", "Narrower", "-", "DeleteSelection" } })
    {
    }

    bool IsPageLayoutTool() const override { return true; }
    std::vector<const CRuntimeClass*> GetSelectableClasses() const override
    {
        if (GetFrame().GetToolMgr().GetCurrentTool().IsPageLayoutTool())
            return GetDescription().picks;
        return {};
    }
    bool FindMyObjectInSelection(const NE::CSelectedNotationList&) const override
    {
        return false;
    } // by its palette
    bool OnChosen(const std::string& command, char key) override;
    void Activate() override { ShowHandles(); }
    void Deactivate() override { ShowHandles(); }
    bool Add(const CPlace& place) override;
    void DeleteSelection() override;
    bool OnKeyDown(const CKeyMessage& message) override;

    void Choose(int kind);
    int GetState(int kind) const;
    void ResetLayout();

private:
    void ShowHandles() const
    {
        if (!GetView())
            return;
        GetSelection().RemoveAll();
        GetView()->InvalidateScore();
    }
    bool ResetSelection();

    int m_kind = 0;
};

const CToolEntry entry([] { return std::make_unique<CLayoutTool>(); });

const CCommands commands = {
    ToolChoice<CLayoutTool>(
        MarkSign::PageBreak, "PageBreak", "&Page break", "pb",
        "-9,3,25,3 -25,3,25,26 -25,26,9,26 -9,26,9,3 -3,15,7,15 -11,15,15,15 -19,15,23,15 "
        "-27,15,31,15",
        "Page break (pb)"),
    ToolChoice<CLayoutTool>(
        MarkSign::SystemBreak, "SystemBreak", "&System break", "sb",
        "-5,6,29,6 -5,10,29,10 -5,20,18,20 -5,24,18,24 -29,13,24,22 -24,22,24,18 -24,22,28,22",
        "System break (sb)"),
    ToolChoice<CLayoutTool>(MarkSign::KeepMeasureWithPrevious, "KeepMeasure",
                            "Keep &measure with previous", "km", "#202",
                            "Keep measure with previous (km)"),
    ToolChoice<CLayoutTool>(MarkSign::KeepSystemWithPrevious, "KeepSystem",
                            "&Keep system with previous", "ks", "#201",
                            "Keep system with previous (ks)"),
    { .name = "DefaultLayout",
      .text = "&Default layout",
      .letters = "d",
      .picture = "@edit-undo",
      .tip = "Default layout (d)",
      .run = &CLayoutTool::ResetLayout },
};

const CPalette palette(Palette::PageLayout,
                       { "SelectMode", "PageSetup", "-", "SystemBreak", "KeepMeasure", "PageBreak",
                         "KeepSystem", "DefaultLayout", "-", "LargerFonts", "SmallerFonts",
                         "MuchWider", "MuchNarrower", "Wider", "Narrower" });

// ---------------------------------------------------------------------------------------------

bool CLayoutTool::OnChosen(const std::string&, char)
{
    if (!GetView() || !NotWhilePlaying())
        return false;
    GetView()->SetPageView(true);
    return true;
}

void CLayoutTool::Choose(int kind)
{
    static constexpr const char* Hints[] = {
        "", "Click the measure that is to begin the page, or the barline before it.",
        "Click the measure that is to begin the line, or the barline before it.",
        "Click the measure that is to stay in one line with the measure before.",
        "Click the line that is to stay on one page with the line before."
    };
    m_kind = kind;
    if (!IsAddMode())
        GetFrame().GetMouseModeMgr().SetMode(CMouseModeMgr::Add);
    ShowStatus(Hints[kind]);
}

int CLayoutTool::GetState(int kind) const
{
    if (IsAddMode())
        return m_kind == kind;
    const auto* mark = As<MarkSign>(GetSelection().GetFirstSelected());
    return mark && mark->kind == kind;
}

bool CLayoutTool::Add(const CPlace& place)
{
    static constexpr const char* Names[] = { "", "Add Page Break", "Add System Break",
                                             "Keep Measure With Previous",
                                             "Keep System With Previous" };
    if (!m_kind) {
        AfxMessageBox(
            "Choose from the palette or menu the type of pagination object you wish to add.");
        return false;
    }
    const NE::CScore& score = *place.view.GetScore();
    int measure = place.location.measure;
    // Beside a barline, the measure that it begins is meant.
    constexpr int Beside = 64;
    const int right = score.GetVerticalMeasure(measure)->GetRightX();
    if (right - place.point.x < Beside && m_kind != MarkSign::KeepSystemWithPrevious)
        measure = FindDrawnMeasure(score, measure) + 1;
    if (measure == score.GetFirstMeasureNumber() || measure > score.GetLastMeasureNumber()) {
        ShowStatus(measure > score.GetFirstMeasureNumber()
                       ? "Nothing stands after the last measure."
                       : "Nothing stands before the first measure.");
        return false;
    }
    NE::CConductorMeasure& broken = *score.GetConductor()->GetConductorMeasure(measure);
    NE::CStaffArrangement* part = place.view.GetStaffArrangement();
    return Edit(Names[m_kind], [&](CUndoManager* undo) {
        broken.SetLayoutMark(undo, part, static_cast<Mark>(m_kind), true);
    });
}

void CLayoutTool::DeleteSelection()
{
    static constexpr const char* Names[] = { "", "Delete Page Break", "Delete System Break",
                                             "Do Not Keep Measure With Previous",
                                             "Do Not Keep System With Previous" };
    const auto marks = GetSelection().Collect<MarkSign>();
    if (marks.empty())
        return ShowStatus(
            "Only breaks, and the signs that keep measures together, are deleted here.");
    const bool done = Edit(Names[marks.front()->kind], [&](CUndoManager*) {
        for (MarkSign* mark : marks)
            mark->DeleteModelObject();
    });
    if (done)
        Select({});
}

// Sideways arrows change the fonts too; up and down do so everywhere.
bool CLayoutTool::OnKeyDown(const CKeyMessage& message)
{
    const bool larger = IsKey(message, "f+Right");
    if (!larger && !IsKey(message, "f+Left"))
        return false;
    return GetFrame().SendCommand(larger ? "LargerFonts" : "SmallerFonts");
}

// -- Back to how it would be by itself --------------------------------------------------------

bool CLayoutTool::ResetSelection()
{
    std::vector<std::function<void(CUndoManager*)>> resets;
    for (NE::CNotation* object : GetSelection().Collect<NE::CNotation>()) {
        if (auto* mark = As<MarkSign>(object))
            resets.push_back([=](CUndoManager*) { mark->DeleteModelObject(); });
        else if (auto* system = As<NE::CSystem>(object); system && !system->HasDefaultLayout())
            resets.push_back([=](CUndoManager* undo) { system->ResetStoredLayout(undo); });
        else if (auto* staff = As<NE::CStaff>(object); staff && !staff->HasDefaultOffset())
            resets.push_back([=](CUndoManager* undo) { staff->ResetStoredOffset(undo); });
        else if (auto* barline = As<NE::CBarline>(object); barline && !barline->IsStretchDefault())
            resets.push_back([=](CUndoManager* undo) { barline->ResetStretch(undo); });
    }
    if (resets.empty())
        return false;
    Edit("Set Layout Objects to Default", [&](CUndoManager* undo) {
        for (const auto& reset : resets)
            reset(undo);
    });
    return true;
}

void ResetMeasures(CUndoManager* undo, NE::CScore& score, int first, int last)
{
    NE::CConductor& conductor = *score.GetConductor();
    NE::CStaffArrangement* part = score.GetStaffArrangement();
    for (int n = first; n <= last; ++n) {
        conductor.GetConductorMeasure(n)->DeleteLayoutItem(undo, part);
        for (const auto& row : score.GetRows())
            if (NE::CTrackMeasure* measure = row->GetTrack().FindTrackMeasure(n))
                measure->RemoveLayoutItem(undo, part);
    }
}

void CLayoutTool::ResetLayout()
{
    if (!IsAddMode() && ResetSelection())
        return;
    bool all = false;
    CForm form("Default Layout");
    form.Choice("", all,
                { "Set current page layout to default",
                  "Set layout of all pages (entire score part) to default" });
    if (!form.Ask())
        return;
    NE::CScore& score = *GetView()->GetScore();
    const NE::CPage* page = GetView()->GetCurrentPage();
    int first = score.GetFirstMeasureNumber(), last = score.GetLastMeasureNumber();
    if (!all && page) {
        first = page->GetSystems().front()->GetFirstMeasureNumber();
        last = page->GetSystems().back()->GetLastMeasureNumber();
    }
    Edit(all ? "Set Layout Default for Score" : "Set Layout Default for Page",
         [&](CUndoManager* undo) { ResetMeasures(undo, score, first, last); });
}

}
