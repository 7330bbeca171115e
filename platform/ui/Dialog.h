#pragma once
#include "platform/ui/Wnd.h"

#include <QDialog>

#include <string>

struct CResourceLine;
class QBoxLayout;

// The dialog that is open, else the main window.
QWidget* DefaultDialogParent();

// A dialog laid out by the resource "[dialog NUMBER]", whose lines are controls by kind:
//
//     [dialog 2035]
//     title  "Auto-Save Frequency"
//     row
//         label  "Save every"
//         spin  1537  1  30
//         label  "minutes"
//     check  1185  "Save automatically"
//     buttons  ok  cancel  help
//
// Kinds: row, column, group "title", label [id] "text", edit id, text id (many lines), check id
// "text", radio id "text" (those of one container exclude each other), button id "text", combo id,
// list id, multilist id, spin id from to, slider id from to, line, space, buttons.
//
// Take the controls by Item<QLineEdit>(1185); check what was typed in OnOK, which closes the dialog
// unless it is overridden and returns early.
class CDialog : public QDialog, public CWnd
{
public:
    explicit CDialog(unsigned resource, QWidget* parent = nullptr);

    unsigned GetResource() const { return m_resource; }
    // Null when the dialog has no such control or one of another kind.
    template <class T>
    T* Item(unsigned id) const
    {
        return dynamic_cast<T*>(FindItem(id));
    }
    std::string GetText(unsigned id) const;
    void SetText(unsigned id, const std::string& text);
    bool IsChecked(unsigned id) const;
    void SetChecked(unsigned id, bool on = true);
    int GetNumber(unsigned id) const; // of a spin box or slider, or the place chosen in a list
    void SetNumber(unsigned id, int value);

    // Shows the dialog until it is answered; IDOK or IDCANCEL, see MessageBox.h.
    int DoModal();
    virtual void OnInitDialog() {} // before it shows
    virtual void OnOK();
    virtual void OnCancel();
    virtual void OnHelp() {} // F1 and the Help button, 1786
    // Another push button, or a changed control.
    virtual void OnItem(unsigned id) {}

    static constexpr unsigned HelpButton = 1786;

protected:
    void reject() override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    QWidget* FindItem(unsigned id) const;
    void Build(const CResourceLine& container, QBoxLayout& layout);

    const unsigned m_resource;
};
