#include "platform/ui/Command.h"
#include "settings/Settings.h"
#include "tests/ui/SongInWindow.h"

#include <QDialog>
#include <QTimer>

namespace {

// People know these by heart. Each is typed in the window of a song; whatever it opens is closed again.
TEST_F(SongInWindow, TypedCommandsRun)
{
    // clang-format off
    static const struct
    {
        const char* letters;
        unsigned command;
    } typed[] = {
        { "qbi", 33897 }, { "qps", 57606 }, { "qselr", 42791 }, { "qpl", 42794 }, { "qcpl", 42973 },
        { "qcrl", 42805 }, { "qcrr", 43902 }, { "qrr", 42361 }, { "qro", 42362 }, { "qmet", 32830 },
        { "qpra", 35357 }, { "qpgs", 57605 }, { "qfs", 35365 }, { "qin", 42022 },
        { "qsin", 42021 }, { "qsis", 42745 }, { "qsl", 32816 }, { "qsk", 43001 }, { "qscn", 35047 },
        { "qsor", 42874 }, { "qsbr", 43049 }, { "qmn", 42395 }, { "qsob", 42793 }, { "qcmr", 35319 },
        { "qhes", 35000 }, { "qrm", 35253 }, { "qdm", 35253 }, { "qrin", 42844 }, { "qkte", 42992 },
        { "qktm", 42992 }, { "qclp", 43022 }, { "qxp", 43045 }, { "qssu", 32785 }, { "qselp", 33895 },
        { "qdp", 42829 }, { "qsels", 43030 }, { "qsas", 33896 }, { "qsplh", 32787 }, { "qspld", 42756 },
        { "qsplm", 43026 }, { "qms", 41001 }, { "qcls", 42830 }, { "qds", 42013 }, { "qrt", 32796 },
        { "qtp", 42034 }, { "qti", 42035 }, { "qscp", 42836 }, { "qsip", 42837 }, { "qtc", 35045 },
        { "qrc", 35046 }, { "qpv", 32773 }, { "qwv", 32774 }, { "qgp", 35246 }, { "qgm", 35255 },
        { "qgr", 38004 }, { "qvm", 35364 }, { "qz%", 32780 }, { "qzp", 32780 }, { "qstb", 32775 },
        { "qspal", 36065 }, { "qssc", 32777 }, { "qspp", 43051 }, { "qssb", 42277 }, { "qpnr", 35360 },
        { "qppr", 35359 }, { "qsm", 42958 }, { "qspr", 32953 }, { "qsv", 41010 }, { "qsg", 42710 },
        { "qsar", 41009 }, { "qqds", 33885 }, { "qdc", 33004 }, { "qto", 42968 }, { "qpc", 42700 },
        { "qstr", 42841 },
    };
    // clang-format on
    answer = IDCANCEL;
    Setting::UseInternalBrowser.Set(false); // its window would come before the song
    QTimer closing;
    unsigned closed = 0;
    QObject::connect(&closing, &QTimer::timeout, [&] {
        if (auto* dialog = dynamic_cast<QDialog*>(QApplication::activeModalWidget())) {
            dialog->reject();
            ++closed;
        }
    });
    closing.start(0);
    for (const auto& command : typed) {
        const CCommandRow* row = FindCommand(command.command);
        ASSERT_TRUE(row) << command.letters;
        const auto letters = row->GetLetters();
        EXPECT_TRUE(std::count(letters.begin(), letters.end(), command.letters)) << command.letters;
        Type(command.letters);
        EXPECT_EQ(frame().GetStatusBar()->GetPaneText(CCustomStatusBar::TypedLetters), "")
            << command.letters;
    }
    EXPECT_GE(closed, 20u);
}

}
