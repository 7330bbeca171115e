#include "view/ViewUndoState.h"

#include "engine/notation/Score.h"
#include "tools/frame/MouseModeMgr.h"
#include "tools/frame/PaletteMgr.h"
#include "tools/frame/ToolMgr.h"
#include "view/BVView.h"
#include "view/PlayedNotes.h"
#include "view/Program.h"

namespace {

class CBVViewUndoSnapshot : public CUndoData
{
public:
    explicit CBVViewUndoSnapshot(CBVView& view)
        : m_measure(view.GetCurrentMeasure()), m_region(view.GetRegion().Get()),
          m_selected(view.GetScore()->GetSelection().GetPtrs()),
          m_pianoRoll(CPlayedNotes::IsPianoRollShown()), m_staffControls(view.ShowsStaffControls()),
          m_addMode(Frame().GetMouseModeMgr().IsAddMode()),
          m_addingTool(Frame().GetToolMgr().GetAddingTool()),
          m_palette(Frame().GetPaletteMgr().GetCurrentPalette()),
          m_selectionMode(Frame().GetToolMgr().selectionMode)
    {
    }

    // Undo and redo both lead to the page where the edit was made. The view lays the score out afterwards.
    void Apply(CUndoObj& object) override
    {
        CBVView& view = static_cast<CViewUndoState&>(object).GetView();
        view.StayWhereScrolled();
        if (!view.IsOnPage(m_measure, m_measure))
            view.SetCurrentMeasure(m_measure);
        view.GetRegion().Set(m_region);
        NE::CSelectedNotationList& selection = view.GetScore()->GetSelection();
        selection.RemoveAll();
        for (const NE::CNotationPtr& handle : m_selected)
            selection.AddPtr(handle);
        CPlayedNotes::ShowPianoRoll(m_pianoRoll);
        view.ShowStaffControls(m_staffControls);
        // Who has stopped adding does not begin again with undo.
        if (m_addMode)
            Frame().GetToolMgr().ChooseTool(m_addingTool);
        else
            Frame().GetMouseModeMgr().BringBackSelectMode();
        const bool hasItsPages = m_palette != Palette::PageLayout || view.IsPageView();
        if (m_addMode == Frame().GetMouseModeMgr().IsAddMode() && hasItsPages) {
            Frame().GetPaletteMgr().BringBack(m_palette);
            Frame().GetToolMgr().selectionMode = m_selectionMode;
        }
    }

private:
    static CMainWindow& Frame() { return *GetProgram()->GetMainWindow(); }

    const int m_measure;
    const CRangeSelection::Region m_region;
    const std::vector<NE::CNotationPtr> m_selected;
    const bool m_pianoRoll, m_staffControls, m_addMode;
    CTool& m_addingTool;
    const Palette m_palette;
    const CToolMgr::SelectionMode m_selectionMode;
};

}

std::unique_ptr<CUndoData> CViewUndoState::CreateSnapshot()
{
    m_view.StayWhereScrolled();
    return std::make_unique<CBVViewUndoSnapshot>(m_view);
}
