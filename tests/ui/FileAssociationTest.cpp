#include "platform/core/IniFile.h"
#include "tests/ui/Answers.h"
#include "tests/ui/Shell.h"

#include <QCheckBox>

#include <fstream>

namespace {

TEST_F(Shell, FileTypesAreTakenOverAndGivenBack)
{
    const QByteArray config = qgetenv("XDG_CONFIG_HOME"), data = qgetenv("XDG_DATA_HOME");
    qputenv("XDG_CONFIG_HOME", folder.path().toUtf8());
    qputenv("XDG_DATA_HOME", (folder.path() + "/data").toUtf8());
    const std::string choices = Write("mimeapps.list", "[Default Applications]\n"
                                                       "audio/midi=player.desktop;\n"
                                                       "text/plain=editor.desktop\n");
    std::filesystem::create_directories(Path("data/applications"));
    const std::string entry = Write("data/applications/solvio.desktop", "Exec=\"/moved/solvio\"");
    const auto owner = [&](const char* type) {
        return CIniFile(choices).GetText("Default Applications", type, "none");
    };
    const auto choose = [&](bool on) {
        WhenAsked([on](QDialog& dialog) {
            for (QCheckBox* box : dialog.findChildren<QCheckBox*>()) {
                EXPECT_NE(box->isChecked(), on);
                box->setChecked(on);
            }
            dialog.accept();
        });
        app->GetMainFrame()->SendCommand("AssociateMidiFiles");
    };
    choose(true);
    EXPECT_EQ(owner("audio/midi"), "solvio.desktop");
    EXPECT_EQ(owner("application/x-solvio-song"), "solvio.desktop");
    std::ifstream known(entry);
    const std::string text(std::istreambuf_iterator<char>(known), {});
    EXPECT_NE(text.find(QCoreApplication::applicationFilePath().toStdString()), std::string::npos);
    choose(false);
    EXPECT_EQ(owner("audio/midi"), "player.desktop;");
    EXPECT_EQ(owner("application/x-solvio-song"), "none");
    EXPECT_EQ(owner("text/plain"), "editor.desktop");
    qputenv("XDG_CONFIG_HOME", config);
    qputenv("XDG_DATA_HOME", data);
}

}
