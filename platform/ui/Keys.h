#pragma once
#include "platform/ui/Wnd.h"

class QKeyEvent;

// The toolkit's key event as our two messages. The second is missing for keys without a character.
CKeyMessage KeyDownOf(const QKeyEvent& event);
std::optional<CKeyMessage> CharOf(const QKeyEvent& event);

// Keeps what IsKeyDown answers.
void NoteKeyState(const QKeyEvent& event);
void ForgetKeyState();

// "Ctrl+Shift+S" as it stands in the resources.
bool IsKey(const CKeyMessage& key, const std::string& name);
