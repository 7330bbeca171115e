#pragma once
#include "platform/ui/CmdTarget.h"

#include <QCursor>

class CMainWindow;

// Whether a click in the score selects or adds.
class CMouseModeMgr : public CCmdTarget
{
public:
    explicit CMouseModeMgr(CMainWindow& frame) : m_frame(frame) {}

    enum Mode { Select, Add, AddNotes }; // AddNotes: with the note values in the palette
    Mode GetMode() const { return m_mode; }
    bool IsAddMode() const { return m_mode != Select; }
    void SetMode(Mode mode);
    void ToggleMode() { SetMode(IsAddMode() ? Select : Add); }
    // For undo: sets select mode without changing the tool, which follows when the view is updated.
    void BringBackSelectMode();
    QCursor GetCursor() const;

private:
    void UpdateCursor() const;

    CMainWindow& m_frame;
    Mode m_mode = Select;
};
