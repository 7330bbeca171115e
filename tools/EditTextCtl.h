#pragma once
#include "platform/graphics/Font.h"
#include "platform/graphics/Geometry.h"
#include "platform/ui/Wnd.h"

#include <QTextEdit>

#include <functional>
#include <optional>
#include <string>

class CBVView;

// A text that is typed right on the page: in its own font and size, where it will stand, at any zoom.
// It is a text field like any other, with input methods, dead keys, the clipboard and an undo of its
// own. The song is not touched before the end.
//
//     editor = new CEditTextCtl(view, { .text = "dolce", .look = ..., .finish = ... });
//
// It stays while the page scrolls or is laid out anew, and ends when the user clicks elsewhere in the
// score. Lines are parted by "\n".
class CEditTextCtl : public QTextEdit, public CWnd
{
public:
    static constexpr double Middle = 0.5;
    struct Look
    {
        CPoint baseline; // of the first line, on the page
        CFont font;      // in logical units
        // Which point of the text stands at `baseline`: 0 its left end, 0.5 its middle, 1 its right
        // end.
        double anchor = 0;
    };
    struct Typing
    {
        std::string text;
        int line = 0; // the caret stands at its end; missing lines are added
        bool severalLines = false;
        int frame = 0; // width around it, in logical units
        // Called after each change of the page. Returns nothing if the text is no longer on the
        // page.
        std::function<std::optional<Look>()> look;
        // Gets each key before it becomes text.
        std::function<bool(const CKeyMessage&)> key;
        std::function<void()> finish; // the user has ended it
    };

    CEditTextCtl(CBVView& view, Typing typing);

    CBVView& GetView() const { return m_view; }
    std::string GetText() const;
    void SetText(const std::string& text);
    void InsertText(const std::string& text); // in place of what is selected
    int GetCaretLine() const;
    // What stands before the caret in its line, and behind it.
    std::string GetLineToCaret() const;
    std::string TakeLineFromCaret();

    void EndEditing(); // hides the field, which then deletes itself
    // Brings font and place in line with the page.
    void FitToText();

protected:
    bool OnKeyDown(const CKeyMessage& message) override;
    bool eventFilter(QObject* object, QEvent* event) override;
    void insertFromMimeData(const QMimeData* source) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    QRect GetPlace(const Look& look) const;

    CBVView& m_view;
    const Typing m_typing;
    bool m_fitting = false, m_ended = false;
};
