#include "view/ViewUndoState.h"

#include "engine/notation/Score.h"
#include "view/BVView.h"

namespace {

class CSnapshot : public CUndoData
{
public:
    explicit CSnapshot(CBVView& view)
        : m_measure(view.GetCurrentMeasure()), m_region(view.GetRegion().Get()),
          m_selected(view.GetScore()->GetSelection().GetPtrs())
    {
    }

    // The view lays the score out afterwards, and shows what is selected then.
    void Apply(CUndoObj& object) override
    {
        CBVView& view = static_cast<CViewUndoState&>(object).GetView();
        CSnapshot present(view);
        view.SetCurrentMeasure(m_measure);
        view.GetRegion().Set(m_region);
        NE::CSelectedNotationList& selection = view.GetScore()->GetSelection();
        selection.Clear();
        for (const NE::CNotationPtr& handle : m_selected)
            selection.Add(handle);
        present.m_measure = m_measure; // redone, the edit is shown where it was made
        *this = std::move(present);
    }

private:
    int m_measure;
    CRangeSelection::Region m_region;
    std::vector<NE::CNotationPtr> m_selected;
};

}

std::unique_ptr<CUndoData> CViewUndoState::CreateSnapshot()
{
    return std::make_unique<CSnapshot>(m_view);
}
