#pragma once
#include "Undo/src/UndoObj.h"

class CBVView;

// The state of the view that undo restores along with the song: the page that was shown, the
// selection, the region, and the state of the window around the score. The undo manager records it
// whenever an edit begins.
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
