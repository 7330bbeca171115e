#include "platform/ui/WinApp.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

int main(int argc, char** argv)
{
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    QTemporaryDir home; // the user's own settings stay out of it
    qputenv("SOLVIO_HOME", home.path().toUtf8());
    qputenv("SOLVIO_MIDI_CAPTURE", (home.path() + "/midi.txt").toUtf8()); // nobody hears the tests
    // The administrator may run the tests, which show only pages of their own.
    qputenv("QTWEBENGINE_DISABLE_SANDBOX", "1");
    testing::InitGoogleTest(&argc, argv);
    CGuiApplication application(argc, argv);
    return RUN_ALL_TESTS();
}
