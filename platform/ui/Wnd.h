#pragma once
#include "platform/ui/CmdTarget.h"

#include <cstdint>
#include <memory>

class QEvent;
class QKeyEvent;
class QWidget;

// Keys as the handlers of the program know them. Letters and digits are their upper-case character.
// clang-format off
enum VirtualKey {
    VK_BACK = 0x08, VK_TAB = 0x09, VK_RETURN = 0x0D, VK_SHIFT = 0x10, VK_CONTROL = 0x11,
    VK_MENU = 0x12, VK_ESCAPE = 0x1B, VK_SPACE = 0x20, VK_PRIOR = 0x21, VK_NEXT = 0x22,
    VK_END = 0x23, VK_HOME = 0x24, VK_LEFT = 0x25, VK_UP = 0x26, VK_RIGHT = 0x27, VK_DOWN = 0x28,
    VK_INSERT = 0x2D, VK_DELETE = 0x2E, VK_NUMPAD0 = 0x60, VK_MULTIPLY = 0x6A, VK_ADD = 0x6B,
    VK_SUBTRACT = 0x6D, VK_DECIMAL = 0x6E, VK_DIVIDE = 0x6F, VK_F1 = 0x70, VK_F12 = 0x7B,
    VK_OEM_1 = 0xBA, VK_OEM_PLUS = 0xBB, VK_OEM_COMMA = 0xBC, VK_OEM_MINUS = 0xBD,
    VK_OEM_PERIOD = 0xBE, VK_OEM_2 = 0xBF, VK_OEM_3 = 0xC0, VK_OEM_4 = 0xDB, VK_OEM_5 = 0xDC,
    VK_OEM_6 = 0xDD, VK_OEM_7 = 0xDE
};
// clang-format on

// Whether the key is held down at this moment. A lost focus counts as all keys released.
bool IsKeyDown(int virtualKey);

// One press of a key comes as two messages: the key, then its character, also when the key was
// handled. Keys without a character (arrows, F1) give the first only.
struct CKeyMessage
{
    bool isChar = false;
    int key = 0; // virtual key; 0 when the keyboard has one that the program does not know
    char32_t character = 0; // with isChar
    int repeat = 1;
    bool shift = false, control = false, alt = false;
};

// What our windows have beside their Qt widget: commands, messages, timers by number and keys in
// two steps. It is mixed into any widget class:
//
//     class CBookmarksView : public QTreeWidget, public CView { CBookmarksView() : CView(this) ...
//     };
class CWnd : public CCmdTarget
{
public:
    explicit CWnd(QWidget* widget);
    ~CWnd() override;
    CWnd(const CWnd&) = delete;
    CWnd& operator=(const CWnd&) = delete;

    QWidget* GetWidget() const { return m_widget; }
    static CWnd* FromWidget(const QWidget* widget); // null when the widget is a plain Qt one
    // The window itself or the nearest one around it that is a T.
    template <class T>
    static T* FindAround(QWidget* widget);

    // The number by which other threads and later moments reach this window. Posting to a window
    // that is gone does nothing: see platform/core/Messages.h.
    std::uint32_t GetHandle() const { return m_handle; }
    void PostMessage(unsigned message, std::intptr_t wParam = 0, std::intptr_t lParam = 0);
    // No command uses SendMessage.
    std::intptr_t SendMessage(unsigned message, std::intptr_t wParam = 0, std::intptr_t lParam = 0);
    virtual std::intptr_t OnMessage(unsigned message, std::intptr_t wParam, std::intptr_t lParam);

    // Runs the command after the present handler has ended, if it is enabled then.
    void PostCommand(CCommandId id);

    // Setting a running timer starts it anew. No tick arrives after KillTimer.
    // No command uses these two.
    void SetTimer(int id, int milliseconds);
    void KillTimer(int id);
    virtual void OnTimer(int id);

    // Keys pass here first, from the focus window outwards to the main frame. Returning true
    // consumes the key, which then produces no character.
    virtual bool PreTranslateMessage(const CKeyMessage& message);
    // Then they reach the focus window. What neither of the two handles goes on to the Qt widget.
    virtual bool OnKeyDown(const CKeyMessage& message);
    virtual bool OnChar(const CKeyMessage& message);

private:
    struct Timers;

    QWidget* const m_widget;
    std::uint32_t m_handle;
    std::unique_ptr<Timers> m_timers;
};

// Shows the wait cursor while it lives. They may nest.
class CWaitCursor
{
public:
    CWaitCursor();
    ~CWaitCursor();
    CWaitCursor(const CWaitCursor&) = delete;
    CWaitCursor& operator=(const CWaitCursor&) = delete;
};

QWidget* ParentOf(QWidget* widget); // across MDI children up to the main window

template <class T>
T* CWnd::FindAround(QWidget* widget)
{
    for (; widget; widget = ParentOf(widget)) {
        if (T* found = dynamic_cast<T*>(widget))
            return found;
    }
    return nullptr;
}
