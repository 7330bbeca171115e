#include "platform/ui/MessageBox.h"

#include "platform/ui/Frame.h"
#include "platform/ui/Resources.h"
#include "platform/ui/WinApp.h"

#include <QApplication>
#include <QMessageBox>
#include <QPushButton>

std::function<int(const std::string& text, int style)> g_messageBoxAnswer;

QWidget* DefaultDialogParent()
{
    if (QWidget* dialog = QApplication::activeModalWidget())
        return dialog;
    return CWinApp::Get() ? CWinApp::Get()->GetMainWnd() : nullptr;
}

static QMessageBox::Icon IconOf(int style)
{
    switch (style & 0xF0) {
    case MB_ICONSTOP: return QMessageBox::Critical;
    case MB_ICONQUESTION: return QMessageBox::Question;
    case MB_ICONINFORMATION: return QMessageBox::Information;
    default: return QMessageBox::Warning;
    }
}

static QMessageBox::StandardButtons ButtonsOf(int style)
{
    switch (style & 0xF) {
    case MB_OKCANCEL: return QMessageBox::Ok | QMessageBox::Cancel;
    case MB_YESNO: return QMessageBox::Yes | QMessageBox::No;
    case MB_YESNOCANCEL: return QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel;
    default: return QMessageBox::Ok;
    }
}

// Desktops order the buttons differently, and the toolkit would take the first one.
static QMessageBox::StandardButton DefaultOf(int style)
{
    const bool asksYesNo = ButtonsOf(style) & QMessageBox::Yes;
    if (style & MB_DEFBUTTON2)
        return asksYesNo ? QMessageBox::No : QMessageBox::Cancel;
    return asksYesNo ? QMessageBox::Yes : QMessageBox::Ok;
}

int AfxMessageBox(const std::string& text, int style)
{
    if (g_messageBoxAnswer)
        return g_messageBoxAnswer(text, style);

    QMessageBox box(IconOf(style), QString::fromStdString(LoadString(128)),
                    QString::fromStdString(text), ButtonsOf(style), DefaultDialogParent());
    box.setTextFormat(Qt::PlainText); // file names may hold anything
    box.setDefaultButton(DefaultOf(style));
    switch (box.exec()) {
    case QMessageBox::Ok: return IDOK;
    case QMessageBox::Yes: return IDYES;
    case QMessageBox::No: return IDNO;
    default: return (style & 0xF) == MB_YESNO ? IDNO : IDCANCEL;
    }
}
