#pragma once
#include "app/BVApp.h"
#include "app/BVDoc.h"
#include "app/MainFrame.h"
#include "platform/core/File.h"
#include "platform/core/Folders.h"
#include "platform/ui/MessageBox.h"
#include "view/BVView.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

#include <filesystem>

// The whole program without its event loop.
class Shell : public testing::Test
{
protected:
    Shell()
    {
        g_messageBoxAnswer = [this](const std::string& text, int) {
            messages += text + '\n';
            return answer;
        };
        StartProgram();
    }
    ~Shell() override
    {
        EndProgram();
        g_messageBoxAnswer = nullptr;
    }
    void StartProgram()
    {
        app = std::make_unique<CBVApp>();
        EXPECT_TRUE(app->InitInstance());
    }
    void EndProgram()
    {
        const std::string newSongs = app->GetTemplatesFolder() + "/MidiFileDefault.qsf";
        app->ExitInstance();
        app.reset();
        for (const std::string& file : { newSongs, ConfigFolder() + "/settings.ini" })
            std::filesystem::remove(file); // the next one has its own
    }

    std::string Path(const char* name) const { return folder.filePath(name).toStdString(); }
    std::string Write(const char* name, const std::string& content) const
    {
        WriteFile(Path(name), content.data(), content.size());
        return Path(name);
    }
    // One quarter note, C.
    std::string WriteMidi(const char* name) const
    {
        using namespace std::string_literals;
        return Write(
            name,
            "MThd\0\0\0\6\0\1\0\1\1\xE0MTrk\0\0\0\xD\0\x90\x3C\x40\x83\x60\x80\x3C\x40\0\xFF\x2F\0"s);
    }
    CBVDoc* Open(const std::string& path)
    {
        return static_cast<CBVDoc*>(app->OpenDocumentFile(path));
    }
    std::string Status() const { return app->GetMainFrame()->GetStatusBar()->GetWindowText(); }

    QTemporaryDir folder;
    std::unique_ptr<CBVApp> app;
    std::string messages;
    int answer = IDYES;
};
