#pragma once
#include "app/BVDoc.h"

// A MIDI file (.mid, .kar, .rmi) read and transcribed into a song. Afterwards it is a song document
// whose path is a song file beside the MIDI file, which stays as it is.
class CMidiDoc : public CBVDoc
{
public:
    CMidiDoc() { isMidiDocument = true; }

    bool OnOpenDocument(const std::string& path) override;
    // The MIDI file stands in the list of recent files, the song file is where Save writes to.
    void SetPathName(const std::string& path, bool addToRecentFiles = true) override;
    bool IsOpenAs(const std::string& path) const override;

    // Set while a file from the web is opened: a failure is then told as that of the download.
    static inline bool s_isDownloaded = false;

private:
    void AddPageTexts();
    void ReportOpenError(const std::string& path, bool transcribing, bool isWebPage = false) const;

    std::string m_midiPath; // empty once the song has been saved
};
