#pragma once
#include "platform/ui/Wnd.h"

class QKeyEvent;

// The toolkit's key event as our two messages. The second is missing for keys without a character.
CKeyMessage KeyDownOf(const QKeyEvent& event);
std::optional<CKeyMessage> CharOf(const QKeyEvent& event);

// Returns whether the focus is in a text field, where letters are text and not commands.
bool IsTypingText();
// Combinations with Ctrl that mean something there: undo, the clipboard, a new line.
bool IsKeyOfTextFields(const CKeyMessage& key);

// Updates the state that IsKeyDown returns.
void NoteKeyState(const QKeyEvent& event);
void ForgetKeyState();

// "Ctrl+Shift+S" as commands have it. "z+Up", "F3+Enter": the second, while the first is held down.
bool IsKey(const CKeyMessage& key, const std::string& name);
