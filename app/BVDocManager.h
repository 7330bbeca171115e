#pragma once
#include "platform/ui/DocTemplate.h"

#include <utility>

class QFileDialog;

// How a song is changed on its way into a file. The document itself stays as it is.
struct CSaveOptions
{
    bool quantize = false;     // notes are performed as they are written
    bool writeRepeats = false; // in MIDI files: repeats and verses one after the other
};

// The file dialogs for songs and MIDI files.
class CBVDocManager : public CDocManager
{
public:
    void OnFileNew() override;
    bool DoPromptFileName(std::string& name, const std::string& title, bool open,
                          CDocTemplate* kind) override;
    // Where to put a file from the web. It is written as it comes, so there is less to choose.
    bool AskWhereToSaveDownload(std::string& name) { return AskForFile(name, "Save As", Download); }
    // Asks where an archive of that name goes, and returns the folder; empty when cancelled. Only the
    // files in the archive stay there.
    std::string AskWhereToUnpack(std::string name);
    // What was ticked in the last save dialog, for the one save that follows it.
    CSaveOptions TakeSaveOptions() { return std::exchange(m_saveOptions, {}); }
    void SetSaveOptions(const CSaveOptions& options) { m_saveOptions = options; }
    // Where the next dialog opens.
    std::string GetFolder() const;
    void SetNextFolder(const std::string& folder) { m_folder = folder; }
    // The document that a window shows from that file, or null.
    CDocument* FindOpen(const std::string& path) const;

private:
    enum Purpose { Open, Save, Download, Unpack };
    std::string AskForPath(QFileDialog& dialog, Purpose purpose,
                           const std::string& extension) const;
    bool AskForFile(std::string& name, const std::string& title, Purpose purpose);

    CSaveOptions m_saveOptions;
    std::string m_folder; // empty: the songs folder
    bool m_isFirstNew = true;
};
