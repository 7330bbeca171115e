#pragma once
#include "tools/frame/Tool.h"

#include <memory>
#include <string>
#include <vector>

// All tools, made once and in their order, and which of them is current. In select mode that is the
// first one that edits what is selected; in add mode the one that was chosen last. When nobody edits
// the selection, a stand-by tool is current, so there is always one.
class CToolMgr
{
public:
    explicit CToolMgr(CMainWindow& frame);
    ~CToolMgr();

    CMainWindow& GetFrame() const { return m_frame; }
    CTool& GetCurrentTool() const { return *m_current; }
    bool IsStandBy(const CTool& tool) const { return &tool == m_standBy.get(); }

    // After each change of selection or mode: finds the current tool anew.
    void ActivateCurrentTool();
    // The tool that add mode uses.
    CTool& GetAddingTool() const { return *m_chosen; }
    void ChooseTool(CTool& tool);
    void ChooseNoTool() { m_chosen = m_standBy.get(); }

    CTool& FindToolForSelection() const;
    CTool& FindToolByCommand(const std::string& command) const; // of the palette table
    const std::vector<std::unique_ptr<CTool>>& GetTools() const { return m_tools; }

    // ---- What a click selects -------------------------------------------------------------------
    // What a click on a note selects: the note, its beam, its accents and so on. Set by the palette
    // that the user chose.
    enum SelectionMode { Anything, Notes, Voices, Beams, Accents, Ties, Ornaments, GraceNotes };
    SelectionMode selectionMode = Notes;
    std::vector<const CRuntimeClass*> BroadcastSelectableClasses() const;
    // After a click: the chord, the accent or the tie in place of the note.
    void ConvertSelectionToMode();
    // Turns what is selected into what the mode means. False when nothing changed.
    bool ConvertSelection(SelectionMode mode);

private:
    CTool& ChooseToolForSelection() const;
    CTool* FindPageLayoutTool() const; // the page layout tool if it is active, else null

    CMainWindow& m_frame;
    std::vector<std::unique_ptr<CTool>> m_tools;
    std::unique_ptr<CTool> m_standBy;
    CTool* m_current; // the one that was activated last
    CTool* m_chosen;  // for add mode
};
