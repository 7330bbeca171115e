#pragma once
#include "Undo/src/UndoManager.h"
#include "engine/model/events/EventListFilter.h"
#include "engine/model/parts/StaffArrangement.h"
#include "engine/model/values/ChordNameDisplayOptions.h"
#include "engine/model/values/MusicDefinitions.h"
#include "engine/model/values/NoteDurationAdjustmentTable.h"

#include <array>
#include <climits>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace NE {
class CConductor;
class CEngravePageTextList;
class CMidiDevice;
class CMidiDeviceConfig;
class CNamedSysExList;
class CPickupBeatsOptions;
class CScore;
class CSongFontManager;
class CSongHandle;
class CTrackList;

// The callbacks through which the document takes part in each edit of its song.
struct CSongHost
{
    std::function<void(CSong&)> beginEdit; // before the edit
    // Called after the edit, to update the views from that measure on (-1: the whole song). If it
    // returns false, the edit is rolled back.
    std::function<bool(CSong&, int measure)> commit;
};

// What the open edit has touched, for the host's commit.
struct CSongChanges
{
    static constexpr int Nothing = INT_MAX;

    bool trackList = false;
    bool trackSetup = false;
    // Undo and redo set these two, but no view reads them: a view lays out the measures that are
    // marked as changed.
    int relayoutFrom = Nothing;
    unsigned layoutFlags = 0;
};

enum class SongText : std::uint8_t {
    Title,
    Copyright,
    MusicAuthor,
    Arranger,
    Lyricist,
    Copyist,
    OtherInformation,
    Count
};

// A whole piece of music as it is kept in a file: tracks, parts, page texts, fonts and options.
// Every change goes through EditSong (EditSong.h) and uses the undo manager that EditSong passes.
// EditSong is built on the song's own calls:
//
//     BeginTransaction, changes, CommitTransaction       false: refused and rolled back
//     BeginTransaction, changes, AbortTransaction        rolled back
//
// Edits can be nested: the inner edit becomes part of the outer one, or is rolled back alone. The
// outermost commit tells the host to update the views.
class CSong : public CUndoObj
{
    OBJECT_CLASS(CSong)

public:
    static constexpr int FileVersion = 513; // the version that is written
    static constexpr int ToTheEnd = INT_MAX;

    CSong(); // for the archive; a loader gives it its host
    // A new song with an empty conductor track and one part. Without an undo manager nothing can be
    // undone.
    CSong(CSongHost host, CUndoManager* undo, bool defaultFonts = true);
    ~CSong() override;

    // ---- What it holds --------------------------------------------------------------------------
    CTrackList& GetTracks() const { return *m_tracks; }
    CConductor* GetConductor() const;
    CListStaffArrangement& GetStaffArrangements() { return m_arrangements; }
    CStaffArrangement* GetCurrentStaffArrangement() const { return m_arrangement; }
    void SetCurrentStaffArrangement(CUndoManager* undo, CStaffArrangement* arrangement);
    // Gives each part one staff for each track. A commit does this by itself.
    void SyncWithTracks(CUndoManager* undo);
    CNamedSysExList& GetNamedSysExList() const { return *m_sysExList; }
    CEngravePageTextList& GetPageTexts() const { return *m_pageTexts; }
    bool HasPageTexts() const; // No command uses this.
    CSongFontManager& GetFonts() const { return *m_fonts; }

    // ---- Edits ----------------------------------------------------------------------------------
    // Returns the undo manager while undo is enabled, else null.
    CUndoManager* GetUndoManager() const { return m_undoEnabled ? m_undo : nullptr; }
    // Returns the former setting. Turning undo off clears the history.
    bool SetUndoEnabled(bool enabled);
    // The undo manager serves this song alone, and must outlive it.
    void SetHost(CSongHost host, CUndoManager* undo);

    // `name` is shown after "Undo" in the menu. BeginOrReopenTransaction joins consecutive edits
    // with the same non-zero `userValue` into one undo step.
    void BeginTransaction(const std::string& name, std::uint64_t userValue = 0);
    void BeginOrReopenTransaction(const std::string& name, std::uint64_t userValue);
    void ReopenTransaction(bool isRemainder = false);
    bool CommitTransaction(int measure = -1, bool setModified = true);
    void AbortTransaction(int measure = -1);
    // A long edit can show its beginning first and leave a remainder. ContinueEdit calls the
    // remainder until it returns false; each call joins the same undo step. The host finishes the
    // remainder before any user action except Undo. After Undo the remainder waits for Redo, and
    // ContinueEdit then also redoes the steps that had already run. If a later step is refused, the
    // whole edit is undone and ContinueEdit throws.
    using Remainder = std::function<bool(CUndoManager*)>;
    void LeaveRemainder(Remainder remainder);
    bool ContinueEdit(); // returns true while there is more to do
    void FinishEdit()
    {
        while (ContinueEdit()) {
        }
    }
    // Shows what the open edit has changed so far. Returns false if that cannot be shown.
    bool ShowOpenEdit() { return NotifyHost(-1); }

    const CSongChanges& GetChanges() const { return m_changes; }
    void NoteTrackListChanged() { m_changes.trackList = true; }
    void NoteTrackSetupChanged() { m_changes.trackSetup = true; }
    // The flag stays set until the page texts have been rebuilt.
    bool ArePageTextsChanged() const { return m_pageTextsChanged; }
    void SetPageTextsChanged(bool changed) { m_pageTextsChanged = changed; }
    // Undo and redo of the open edit will report these values in GetChanges().
    void SetRelayoutStartMeasure(CUndoManager* undo, int measure);
    void SetUpdateRecordFlag(CUndoManager* undo, unsigned flag); // No command uses this.

    // Two modified flags: one for the title bar, one for the automatic save.
    bool IsModified() const { return m_modified; }
    void SetModified(bool modified) { m_modified = modified; }
    bool IsModifiedSinceAutoSave() const { return m_modifiedSinceAutoSave; }
    void SetModifiedSinceAutoSave(bool modified) { m_modifiedSinceAutoSave = modified; }

    // Establishes what engraving relies on: each part has a staff for each track, measures have
    // zones, there is a slice wherever a note ends (with tied pieces of the notes that cross it),
    // and no slice is empty. A song that was just read or transcribed is put in order when it is
    // first engraved or edited. Edits keep it in order.
    void PutInOrder();

    // ---- What must be engraved or laid out again ------------------------------------------------
    bool AnyMeasureNeedsEngraving() const;
    bool AnyConductorMeasureNeedsLayout() const;
    // The two MarkAll functions are recorded: undo and redo mark the measures again.
    void MarkAllMeasuresForEngraving(CUndoManager* undo, int firstMeasure = 0);
    void ClearEngravingMarks();
    void MarkAllMeasuresForRelayout(CUndoManager* undo);

    // ---- Texts ----------------------------------------------------------------------------------
    const std::string& GetText(SongText which) const { return m_texts[static_cast<int>(which)]; }
    void SetText(CUndoManager* undo, SongText which, std::string text);
    const std::string& GetTitle() const { return GetText(SongText::Title); }
    void SetTitle(CUndoManager* undo, std::string t)
    {
        SetText(undo, SongText::Title, std::move(t));
    }
    // Returns the header text of an imported file, else the title, else the file name.
    std::string GetDisplayTitle() const;
    const std::string& GetPathName() const { return m_pathName; }
    void SetPathName(std::string path, bool stripExtension);
    std::string GetFileName() const; // the last part of the path

    // Header texts of an imported karaoke file, the key that the file names, and whether it has texts in
    // UTF-8. Not saved.
    enum { HeaderText1, HeaderText2, LyricsHeaderText1, LyricsHeaderText2, HeaderTexts };
    std::array<std::string, HeaderTexts> importedTexts;
    struct FileKey
    {
        int accidentals = 0, kind = 0, major = 1;
    };
    FileKey importedKey;
    bool importedUtf8 = false;

    // ---- Options --------------------------------------------------------------------------------
    struct MeasureNumbering
    {
        std::uint8_t mode = 0;
        std::int16_t interval = 0;
        bool operator==(const MeasureNumbering&) const = default;
    };
    MeasureNumbering GetMeasureNumbering() const { return m_options.numbering; }
    void SetMeasureNumbering(CUndoManager* undo, int mode, int interval);
    int GetFirstMeasureNumber() const { return m_options.firstMeasureNumber; }
    void SetFirstMeasureNumber(CUndoManager* undo, int number);
    struct Range
    {
        int first, last;
    };
    Range GetMeasureNumberRange() const; // the numbers as the user sees them
    bool CollapsesMultiMeasureRests() const { return m_options.collapsesRests; }
    void SetCollapseMultiMeasureRests(CUndoManager* undo, bool collapse);
    bool HidesEmptyStaves() const { return m_options.hidesEmptyStaves; }
    void SetHideEmptyStaves(CUndoManager* undo, bool hide);
    bool HidesAdjustmentBarlines() const { return m_options.hidesAdjustmentBarlines; }
    void SetHideAdjustmentBarlines(CUndoManager* undo, bool hide);
    int GetPageTurnAnticipation() const { return m_options.pageTurnAnticipation; }
    void SetPageTurnAnticipation(CUndoManager* undo, int value);
    // The measures that are shown; not saved.
    Range GetViewRange() const { return { m_options.viewStart, m_options.viewEnd }; }
    void SetViewRangeStart(CUndoManager* undo, int measure);
    void SetViewRangeEnd(CUndoManager* undo, int measure);
    Range GetTempoGraphRange() const { return { m_options.tempoLow, m_options.tempoHigh }; }
    void SetTempoGraphRange(CUndoManager* undo, int low, int high);
    const CChordNameDisplayOptions& GetChordNameDisplayOptions() const
    {
        return m_options.chordNames;
    }
    void SetChordNameDisplayOptions(CUndoManager* undo, const CChordNameDisplayOptions& options);
    bool AreInstrumentSoundChangesHidden() const; // in the current part
    CPickupBeatsOptions& GetPickupBeatsOptions() const { return *m_pickupBeats; }
    const CNoteDurationAdjustmentTable& GetNoteDurationAdjustmentTable() const
    {
        return m_durations;
    }
    // For a new song: the table is not part of what undo restores.
    void SetNoteDurationAdjustmentTable(const CNoteDurationAdjustmentTable& table)
    {
        m_durations = table;
    }
    CEventListFilter eventListFilter;

    // ---- The whole song -------------------------------------------------------------------------
    // With a null configuration, the tracks are detached from their devices.
    void AttachMidiDevices(CMidiDeviceConfig* configuration, bool open);
    // Gives each track whose device is not in the configuration a device that is. The second
    // function does so only for drum tracks that name no device yet.
    // No command uses these three.
    void ApplyDeviceNames(CUndoManager* undo, CMidiDeviceConfig& configuration);
    void ApplyDeviceNamesIfUnset(CUndoManager* undo, CMidiDeviceConfig& configuration);
    void SetDeviceNameInAllTracks(CUndoManager* undo, const std::string& name);
    void ApplyStartVolumes(CUndoManager* undo);
    // Returns the lowest channel that no track uses on that device, or -1 if all are taken. The
    // drum channel is only given to drums.
    int FindFreeMidiChannel(const std::string* deviceName, bool forDrums = false) const;
    void HideStavesOfEmptyTracks(CUndoManager* undo);
    // No command uses this.
    void SetKeySignatureInAllTracks(CUndoManager* undo, const CKeyDef& key, int first, int last,
                                    bool showsKey);
    // Like SetKeySignatureInAllTracks, but skips the conductor and staves of a single drum.
    // No command uses this.
    void ApplyKeySignature(CUndoManager* undo, const CKeyDef& key, int first, int last,
                           bool showsKey);
    void SetShowConcertPitchInAllArrangements(CUndoManager* undo, bool concert);
    // Each part has its own sizes; this sets those of all parts. No command uses this.
    void SetSongStaffSizes(CUndoManager* undo, CStaffArrangement::StaffSizes sizes);
    // Drums stay as they are. No command uses this.
    void TransposeAllTracks(CUndoManager* undo, int semitones, int firstMeasure, int lastMeasure);
    // Replaces the conductor's measures `first` to `last` with measures of another song.
    void CopyConductorMeasuresFrom(int first, int last, CSong& source); // No command uses this.

    // Fills this new song with the source's music, repeats written out. The source stays as it is.
    bool CopyContentsFrom(CSong& source);
    void CopyPageTextsFrom(CUndoManager* undo, const CSong& source);
    // Page texts count their distances in units of the music that is shown. Call this when it has another
    // size than before: they stay where they are on the paper.
    void KeepPageTextsInPlace(CUndoManager* undo, int sizeBefore);
    // Keeps the first 16 measures and one empty track.
    void ConvertToTemplate(CUndoManager* undo);

    // No command uses these three.
    std::vector<CMidiDevice*> CollectOutputDevices() const;
    void SilenceOutputDevices();
    void ResetOutputDevices(bool shortReset);

    // ---- Files ----------------------------------------------------------------------------------
    // The version of the file that the song was read from.
    int GetFileVersion() const { return m_fileVersion; }
    // Serialize only reads or writes; use SongFile.h to load a song. After reading, CheckLoaded
    // throws if the song is inconsistent, and FinishLoading makes the changes that older files
    // need.
    void Serialize(CArchive& archive) override;
    void CheckLoaded();
    void FinishLoading();
    void OnUndoableDelete(CUndoManager* undo) override;
    // Drops the pointers to owned objects without deleting them. For a file that could not be read
    // to its end, whose objects are deleted one by one.
    void ForgetOwned();
    void UndoFields(CUndoFields& fields) override;

private:
    friend class CSongHandle;

    // The options that undo saves and restores as one block.
    struct Options
    {
        MeasureNumbering numbering;
        std::uint16_t firstMeasureNumber = 1;
        std::int16_t pageTurnAnticipation = 0;
        bool collapsesRests = false;
        bool hidesEmptyStaves = true;
        bool hidesAdjustmentBarlines = true;
        std::uint16_t tempoLow = 20;
        std::uint16_t tempoHigh = 240;
        std::int32_t viewStart = 0;
        std::int32_t viewEnd = ToTheEnd;
        CChordNameDisplayOptions chordNames;
    };
    // Song-wide settings of older files, held until they have been moved into the parts.
    struct OldSettings;

    friend class CClipboard;
    friend class CRelayoutStep;
    friend class CBorrowedUndo;
    template <class T>
    bool SetOption(CUndoManager* undo, T& member, T value);
    bool NotifyHost(int measure);
    void ValidateChanges();
    void ForgetFormerChanges();
    // Helpers for a new song that is filled with the music of another song.
    void PrepareForCopies();
    void AppendMeasureLike(const CConductor& source, int index);
    CTrack* AddTrackLike(const CTrack& source);
    void SerializeOldPage(CArchive& archive);
    void Upgrade(const OldSettings& old);

    CTrackList* m_tracks = nullptr;
    CNamedSysExList* m_sysExList = nullptr;
    CListStaffArrangement m_arrangements;
    CStaffArrangement* m_arrangement = nullptr;
    CSongFontManager* m_fonts = nullptr;
    CEngravePageTextList* m_pageTexts = nullptr;
    std::unique_ptr<CPickupBeatsOptions> m_pickupBeats;
    CNoteDurationAdjustmentTable m_durations;

    CSongHost m_host;
    CUndoManager* m_undo = nullptr;
    bool m_undoEnabled = false;
    CSongChanges m_changes;
    Remainder m_remainder;
    const CUndoTransaction* m_remainderOf = nullptr;
    bool m_pageTextsChanged = false;
    bool m_modified = false;
    bool m_modifiedSinceAutoSave = false;
    bool m_inOrder = false;
    CSongHandle* m_firstHandle = nullptr;

    std::array<std::string, static_cast<int>(SongText::Count)> m_texts;
    std::string m_pathName;
    Options m_options;
    CInstrumentNames m_oldInstrumentNames; // the parts have their own; kept for older readers
    std::uint8_t m_auditionVelocity = 64;
    std::uint8_t m_keptByte = 0;
    int m_fileVersion = FileVersion;
    std::unique_ptr<OldSettings> m_old; // until loading is finished
};
}
