#pragma once
#include <QFile>
#include <QTimer>

#include <chrono>
#include <future>
#include <map>
#include <memory>
#include <string>

class CBVDoc;

// Keeps a copy of each song with unsaved changes in the Recover folder, renewed every few minutes.
// A song is written to memory between two edits, and from there to the disk by a thread of its own;
// the copy before it stays until the new one is complete, and also when the new one would not open.
//
// A marker file lies beside each copy whose changes are in no other file. The marker is deleted
// when the song is saved or closed, and locked as long as the program runs, so the markers without a
// lock that the program finds at its start belong to lost songs. A lost song that the user does not open
// gets another marker, which keeps later copies from taking its name.
class CAutoSave : public QObject
{
public:
    // Where nobody tells that the session ends, as under Wayland and in simple X sessions, copies follow
    // the changes: each change has one a moment later, also when auto-save is off. A large song, whose copy
    // holds the window, waits until the user leaves the window or pauses for long.
    CAutoSave(std::string folder, bool followsChanges);
    ~CAutoSave() override; // waits for what is being written

    // Call when the settings have changed.
    void Restart();
    // Each song that has changed since its last copy is due. It is copied at the next pause: while
    // nobody types, plays or answers a dialog.
    void AddToAutoSaveList();
    // Call after each change of a song.
    void OnSongChanged();
    // Copies one song that is due. False when there is none, or now is no good moment.
    bool DoPendingAutoSave();
    void WaitUntilWritten();
    // Copies every song with changes, also when auto-save is off, and returns when the copies are on
    // the disk. A song in the middle of an edit keeps its last copy.
    void WriteAllCopiesNow();

    // Call when the song's changes have been saved or discarded.
    void Forget(CBVDoc& song);
    bool IsCopy(const std::string& path) const;
    static std::string TitleOf(const std::string& copy);
    // The song was opened from that copy, which now stands for it.
    void Adopt(CBVDoc& song, const std::string& path);
    // At the start: opens the songs that the program lost the last time, if the user wants them.
    void OfferLostSongs();

private:
    struct CCopy
    {
        std::string path;
        QFile mark;                       // open and locked while the copy is needed
        std::future<std::string> writing; // gives the error text; empty on success
        bool isDue = false;
    };
    bool eventFilter(QObject* object, QEvent* event) override;
    bool AddChangedSongs(bool alsoLarge); // true: all that have changed are due
    void CopyChanges();
    bool IsAway() const;
    bool IsPause() const;
    std::string ChoosePath(const CBVDoc& song) const;
    static void MarkAsUnsaved(CCopy& copy);
    static void TellFailure(CBVDoc& song, const std::string& reason);
    void StartWriting(CBVDoc& song, CCopy& copy, std::launch when);
    static void TakeResult(CBVDoc& song, CCopy& copy);

    // Released when the last copies are written, which may be when the memory has run out. It is never touched.
    std::unique_ptr<char[]> m_reserve{ new (std::nothrow) char[std::size_t(96) << 20] };
    const std::string m_folder;
    const bool m_followsChanges;
    std::map<CBVDoc*, CCopy> m_copies;
    QTimer m_interval, m_pause, m_change;
    std::chrono::steady_clock::time_point m_lastInput;
};
