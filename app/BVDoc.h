#pragma once
#include "engine/model/SongFile.h"
#include "platform/core/File.h"
#include "view/SongDocument.h"

struct CSaveOptions;
class CBVView;
class CMainFrame;

// Goes with HintEngrave and names the measure of the edit. No view reads it: a view lays out the
// measures that are marked as changed.
class CUpdateHintDoEngraving : public CObject
{
    OBJECT_CLASS(CUpdateHintDoEngraving)
public:
    static constexpr int Everything = 10000;
    explicit CUpdateHintDoEngraving(int measure) : measure(measure) {}
    const int measure;
};

// A song with its undo history. It reads and writes song files (.qsf), writes MIDI files, and tells
// its views what each edit has changed.
class CBVDoc : public CSongDocument
{
public:
    CBVDoc();
    ~CBVDoc() override;

    NE::CSong* GetSong() const override { return m_song.get(); }
    CUndoManager& GetUndoManager() override { return m_undo; }
    CBVView* GetFirstScoreView() const; // No command uses this.

    bool OnNewDocument() override;
    bool OnOpenDocument(const std::string& path) override;
    bool OnSaveDocument(const std::string& path) override;
    void ReportSaveLoadException(const std::string& path, const std::exception& exception,
                                 bool saving, unsigned defaultText) override;
    void SetTitle(const std::string& title) override;
    void SetPathName(const std::string& path, bool addToRecentFiles = true) override;
    // The flag is kept by the song.
    bool IsModified() const override;
    void SetModifiedFlag(bool modified = true) override;
    bool IsExport(const std::string& path) const override;
    bool DoFileSave() override;
    bool SaveModified() override;

    void RequestFullEngraving();

    void OnUndo(unsigned steps = 1);
    void OnRedo(unsigned steps = 1);
    void OnClearUndoHistory(); // asks first
    void OnSaveAsTemplate();   // for all MIDI files that are opened later

    bool isMidiDocument = false; // Opened by one of the MIDI templates. No command uses this.
    bool isImportedFromMidi = false;
    bool isRedoing = false;

protected:
    NE::CSongHost GetSongHost();
    // A new song without recorded edits, with the user's fonts, spacing, counting in and page
    // turns.
    void MakeSong();
    void ApplySongDefaults();
    static void ShowOpening(const std::string& status);
    // The stamp of the file as the document last read or wrote it; empty if it never did. If the
    // file has changed since, the user is asked before it is replaced.
    std::optional<CFileStamp> m_knownFile;
    // Call when a file has been opened, before its path is set: a copy of a lost song then stands for it.
    void AdoptIfCopy(const std::string& path);
    bool m_isRecovered = false; // from such a copy, and not saved since

private:
    bool OnSongCommit(NE::CSong& song, int measure);
    bool SaveAsMidiFile(const std::string& path, const CSaveOptions& options, std::string& error);

    CUndoManager m_undo;
    NE::SongPtr m_song; // must be destroyed before the undo history
};
