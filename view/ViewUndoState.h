#pragma once
#include "Undo/src/UndoObj.h"

class CBVView;

// What undo brings back beside the song: the page that was shown, what was selected, the region, and
// what stood around the score. The song's history records it whenever an edit begins.
class CViewUndoState : public CUndoObj
{
public:
    explicit CViewUndoState(CBVView& view) : m_view(view) {}
    CBVView& GetView() const { return m_view; }

protected:
    std::unique_ptr<CUndoData> CreateSnapshot() override;
    void DeleteThis() override {} // a member of the view

private:
    CBVView& m_view;
};
