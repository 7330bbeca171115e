#pragma once
#include <functional>
#include <string>

class QWidget;

// Questions and messages to the user, over the main window or the dialog that is open.
//
//     if (AfxMessageBox("Close all?", MB_YESNO | MB_DEFBUTTON2) == IDYES)
enum MessageBoxStyle {
    MB_OK = 0,
    MB_OKCANCEL = 1,
    MB_YESNOCANCEL = 3,
    MB_YESNO = 4,
    MB_ICONSTOP = 0x10,
    MB_ICONQUESTION = 0x20,
    MB_ICONEXCLAMATION = 0x30,
    MB_ICONINFORMATION = 0x40,
    MB_DEFBUTTON2 = 0x100
};
enum MessageBoxAnswer { IDOK = 1, IDCANCEL = 2, IDYES = 6, IDNO = 7 };

// The title is the text of number 128, the program's name.
int AfxMessageBox(const std::string& text, int style = MB_OK);

// While set, answers in the user's place: for tests, and for runs without a window.
extern std::function<int(const std::string& text, int style)> g_messageBoxAnswer;

// What dialogs and messages stand over: the dialog that is open, else the main window.
QWidget* DefaultDialogParent();
