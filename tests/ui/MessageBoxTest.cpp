#include "platform/ui/MessageBox.h"
#include "tests/ui/Answers.h"

#include <QTest>

namespace {

TEST(MessageBox, EnterGivesTheSameAnswerOnEveryDesktop)
{
    static const struct
    {
        int style, answer;
    } cases[] = {
        { MB_OKCANCEL, IDOK },
        { MB_YESNO, IDYES },
        { MB_YESNOCANCEL, IDYES },
        { MB_OKCANCEL | MB_DEFBUTTON2, IDCANCEL },
        { MB_YESNO | MB_DEFBUTTON2, IDNO },
        { MB_YESNOCANCEL | MB_DEFBUTTON2, IDNO },
    };
    for (const char* layout : { "0", "2", "3" }) { // Windows, KDE, GNOME
        qApp->setStyleSheet(QString("QDialogButtonBox { button-layout: %1 }").arg(layout));
        for (const auto& question : cases) {
            WhenAsked([](QDialog& box) { QTest::keyClick(&box, Qt::Key_Return); });
            EXPECT_EQ(AfxMessageBox("Well?", question.style), question.answer)
                << layout << ' ' << question.style;
        }
    }
    qApp->setStyleSheet({});
}

}
