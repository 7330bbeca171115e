#pragma once
#include "platform/ui/Wnd.h"

#include <QKeyEvent>
#include <QPointer>
#include <QTimer>

#include <memory>

// The toolkit's key event as our two messages. The second is missing for keys without a character.
CKeyMessage KeyDownOf(const QKeyEvent& event);
std::optional<CKeyMessage> CharOf(const QKeyEvent& event);

// X11 repeats a held key as a release and a press of the same moment. On a busy computer the toolkit sees the
// release before the press has arrived, and takes both for real ones. So a release waits for what follows.
class CKeyRepeats
{
public:
    CKeyRepeats();

    // Call for each event first. Returns true if the event is not to be delivered now.
    bool Takes(QObject& receiver, const QEvent& event);

private:
    void Release();
    void Deliver(QKeyEvent& event);

    std::unique_ptr<QKeyEvent> m_release;
    QPointer<QObject> m_window; // that gets it
    const QEvent* m_delivered = nullptr;
    QTimer m_wait;
};

// Returns whether the focus is in a text field, where letters are text and not commands.
bool IsTypingText();
// Combinations with Ctrl that mean something there: undo, the clipboard, a new line.
bool IsKeyOfTextFields(const CKeyMessage& key);

// Updates the state that IsKeyDown returns.
void NoteKeyState(const QKeyEvent& event);
void ForgetKeyState();

// "Ctrl+Shift+S" as commands have it. "z+Up", "F3+Enter": the second, while the first is held down.
bool IsKey(const CKeyMessage& key, const std::string& name);
