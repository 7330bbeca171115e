#pragma once
#include "engine/model/tracks/TrackMeasure.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace NE {
class CConductor;
class CEventNoteOn;
class CEventStream;
class CLoadedParts;
class CMidiDeviceConfig;
class CMidiDevice;
class CMidiProgram;
class CTrackList;

// Which performed events a range edit includes.
struct EventSelection
{
    enum Kind { None, All, Lane } kind = None; // None: notation only
    const CRuntimeClass* laneClass = nullptr;  // for Lane: the class of its events
    int laneNumber = 0;                        // for Lane: its controller number
};

// The device, channels, bank and program that a track plays with.
struct InstrumentSettings
{
    static constexpr int AutomaticChannel = 16;

    std::string deviceName;
    int channel = AutomaticChannel;
    int secondChannel = AutomaticChannel;
    int thirdChannel = AutomaticChannel;
    int bank = 0;
    int program = 0;

    void UndoFields(CUndoFields& fields)
    {
        fields(deviceName, channel, secondChannel, thirdChannel, bank, program);
    }
};

// Drums, and how they are written.
struct PercussionSettings
{
    bool percussion = false;
    bool keepsPitches = false;      // a one-line staff shows the real pitches
    std::uint8_t displayPitch = 60; // otherwise all notes are shown at this pitch
    std::uint16_t notehead = 220;
    bool noteheadFromDrumMap = true;

    void UndoFields(CUndoFields& fields)
    {
        fields(percussion, keepsPitches, displayPitch, notehead, noteheadFromDrumMap);
    }
};

// One instrument or voice of the song: its names and its sound, what it plays (an event stream) and
// what is written for it (one track measure for each measure of the conductor).
//
//     for (CEvent* event = track->GetEventStream()->GetFirst(); event; event = event->GetNext())
//     for (int i = 0; i < track->GetMeasureCount(); ++i)
//         if (CTrackMeasure* measure = track->FindTrackMeasure(i)) ...   null for a blank measure
//     track->MakeSlice(undo, location)                                   to write there
//
// Ticks and locations are converted by the conductor: track->GetConductor()->LocationToTicks(...).
//
// More operations on a whole track are in TrackLyrics.h, TrackSplits.h (melody, drums, merging),
// TrackAttacks.h (where notes begin), StartControllers.h (volume, pan) and engrave/Tuplets.h. Those
// for ornaments and spans are with their marks, in engrave/marks.
class CTrack : public CUndoObj
{
    OBJECT_CLASS(CTrack)

public:
    CTrack() = default; // for the archive
    // With `setUp`, the track starts with a volume and a pan event.
    CTrack(CUndoManager* undo, CTrackList* list, bool setUp = false);
    void Serialize(CArchive& archive) override;
    bool OwnsRecordedObjects() const override { return true; }

    // Called after the whole song has been read. CheckLoaded throws if the track is inconsistent;
    // FinishLoading then makes the changes that older files need.
    void CheckLoaded(CLoadedParts& parts);
    void FinishLoading(int version);
    // Files before version 457 hid a staff for all parts at once.
    bool WasHiddenInOldFile() const { return m_hiddenInOldFile; }

    virtual bool IsConductor() const { return false; }
    CTrackList* GetTrackList() const { return m_list; }
    CConductor* GetConductor() const; // null if there is none; so are the next two
    CSong* GetSong() const;
    CUndoManager* GetUndoManager() const; // the song's, while undo is enabled
    CEventStream* GetEventStream() const { return m_stream; }
    CTrackMeasureArray& GetMeasures() const { return *m_measures; }

    // ---- Names and settings ---------------------------------------------------------------------
    const std::string& GetName() const { return m_name; }
    const std::string& GetShortName() const { return m_shortName; }
    void SetName(CUndoManager* undo, std::string name);
    void SetShortName(CUndoManager* undo, std::string name);
    void SetThirdName(CUndoManager* undo, std::string name); // No command uses this.

    // The value is the number of staff lines.
    enum StaffKind { OneLineStaff = 1, NormalStaff = 5, MostStaffLines = 16 };
    int GetStaffKind() const { return m_staffKind; }
    void SetStaffKind(CUndoManager* undo, int kind);
    int GetTransposition() const { return m_transposition; } // semitones from written to sounding
    void SetTransposition(CUndoManager* undo, int semitones);
    // The clef that transcription gives to all measures; ClefNone lets the notes choose. Not saved,
    // nor undone. No command sets this.
    ClefCode GetClefChoice() const { return m_clefChoice; }
    void SetClefChoice(ClefCode clef) { m_clefChoice = clef; }
    bool GetPlaysHidden() const { return m_playsHidden; }
    void SetPlaysHidden(CUndoManager* undo, bool plays);
    bool IsMuted() const { return m_mute; } // follows the staff of the current part
    void SetMute(CUndoManager* undo, bool mute);
    // The volume for playback; 50 leaves it as written. Not saved, nor undone.
    int GetVolumePercent() const { return m_volumePercent; }
    void SetVolumePercent(int percent) { m_volumePercent = percent; }
    void SetDefaultSettingsFlag(CUndoManager* undo, bool defaults); // No command uses this.

    bool IsPercussion() const { return m_drums.percussion; }
    bool KeepsPercussionPitches() const { return m_drums.keepsPitches; }
    static constexpr int NoDisplayPitch = 128;
    int GetPercussionDisplayPitch() const { return m_drums.displayPitch; }
    static constexpr int DefaultPercussionNotehead = 220;
    int GetPercussionNotehead() const { return m_drums.notehead; }
    void SetPercussionNotehead(CUndoManager* undo, int notehead);
    bool IsNoteheadFromDrumMap() const { return m_drums.noteheadFromDrumMap; }
    void SetNoteheadFromDrumMap(CUndoManager* undo, bool fromMap);
    void UpdatePercussionNotehead(CUndoManager* undo);
    void InitPercussionFromChannel(CUndoManager* undo);
    // A one-line staff shows all drums at `displayPitch`, unless `keepPitches` is set.
    void SetPercussionStaff(CUndoManager* undo, bool percussion, int staffKind, bool keepPitches,
                            int displayPitch);

    // ---- Instrument -----------------------------------------------------------------------------
    const InstrumentSettings& GetInstrument() const { return m_instrument; }
    const std::string& GetMidiDeviceName() const { return m_instrument.deviceName; }
    int GetMidiChannel() const { return m_instrument.channel; }
    int GetBank() const { return m_instrument.bank; }
    int GetProgram() const { return m_instrument.program; }
    void SetMidiDeviceName(CUndoManager* undo, std::string name);
    void SetMidiChannel(CUndoManager* undo, int channel);
    void SetMidiChannels(CUndoManager* undo, int channel, int second, int third);
    // `deleteSameAtStart` deletes sound changes at the start of the track that choose the same
    // sound.
    void SetMidiProgram(CUndoManager* undo, const CMidiDevice* device, int bank, int program,
                        bool deleteSameAtStart);
    void CopyInstrumentSettingsFrom(CUndoManager* undo, const CTrack& track, bool resetChannels);
    void CopyTrackSettingsFrom(CUndoManager* undo, const CTrack& track, bool resetChannels);

    // ---- Measures -------------------------------------------------------------------------------
    int GetMeasureCount() const { return m_measures->Size(); }
    void EnsureMeasureCount(CUndoManager* undo, int count);
    // Returns the measure if anything was ever written there; null if it is blank or past the end.
    CTrackMeasure* FindTrackMeasure(int index) const { return m_measures->Find(index); }
    // Returns the measure, and makes an object of a blank one. Past the end it returns null, unless
    // `create` appends the missing measures.
    virtual CTrackMeasure* GetTrackMeasure(int index, CUndoManager* undo = nullptr,
                                           bool create = false);
    CMeasureStart GetMeasureStart(int index) const { return m_measures->GetStart(index); }
    void SetMeasureStart(CUndoManager* undo, int index, const CMeasureStart& start);
    CLocation GetEndLocation() const;
    CLocation GetLatestNotatedEnd() const; // No command uses this.
    int GetLastEventTick() const;
    bool HasSameMeters(const CTrack& other) const;

    // ---- Slices ---------------------------------------------------------------------------------
    // Returns the slice exactly there, or null.
    CTrackMeasureSlice* GetSliceAtLocation(const CLocation& location) const;
    // The same, made when it is missing. Returns null where the track can have no measure.
    CTrackMeasureSlice* MakeSlice(CUndoManager* undo, const CLocation& location,
                                  SoundingNotes sounding = SoundingNotes::Continue);
    CTrackMeasureSlice* GetFirstSlice() const { return GetSliceAtOrAfter(CLocation()); }
    CTrackMeasureSlice* GetNextSlice(const CTrackMeasureSlice* slice) const; // across measures
    CTrackMeasureSlice* GetPrevSlice(const CTrackMeasureSlice* slice) const;
    CTrackMeasureSlice* GetSliceAtOrBefore(const CLocation& location) const;
    CTrackMeasureSlice* GetSliceAtOrAfter(const CLocation& location) const;
    CTrackMeasureSliceVoice* GetSliceVoice(const CLocation& location, int voice) const;
    CTrackMeasureSliceVoice* MakeSliceVoice(CUndoManager* undo, const CLocation& location,
                                            int voice);
    CEngraveNote* FindNoteAt(const CLocation& location, int pitch, int voice) const;
    // No command uses these two.
    CEngraveNote* FindNoteEndingAt(const CLocation& location, int pitch, int voice) const;
    bool HasNoteInRange(const CLocation& from, const CLocation& to, int voice) const;
    struct Range
    {
        CLocation start, end;
    };
    // Returns the range of the notes and ornaments that sound across the location.
    Range GetSoundingRangeAt(const CLocation& location) const;

    // ---- Events ---------------------------------------------------------------------------------
    bool ContainsNotes() const;
    struct Pitches
    {
        bool several;
        int first; // 200 without notes
    };
    Pitches HasSeveralPitches() const; // No command uses this.
    // Adds a note-on and its note-off. Their places are searched from the end of the stream.
    CEventNoteOn* AddNoteEvents(CUndoManager* undo, int pitch, int attackTick, int velocity,
                                int releaseTick, int releaseVelocity);
    // The value in force at a location, and the event that set it (null: the default).
    struct ContinuousValue
    {
        CEvent* event;
        int value;
    };
    // No command uses this.
    ContinuousValue FindContinuousValueAt(const CRuntimeClass& eventClass, int number,
                                          const CLocation& location) const;

    // ---- Dirty flags ----------------------------------------------------------------------------
    void MarkMeasuresForEngraving(CUndoManager* undo, int first, int last);
    void MarkAllMeasuresForEngraving(CUndoManager* undo);
    void MarkMeasuresChanged(int first, int last);
    bool HasChangedMeasures() const { return m_measures->Changed().Any(); }
    bool AnyMeasureNeedsEngraving() const { return m_measures->NeedEngraving().Any(); }
    // For the commit: removes the ties and rests that the changed measures no longer need, so that
    // they are as they would be in a freshly opened song.
    void PutChangesInOrder(CUndoManager* undo);
    // For the commit: throws if a changed measure is invalid. The measures stay marked as changed,
    // so that an enclosing edit checks them too.
    void ValidateChangedMeasures();
    void ClearChangedFlags() { m_measures->Changed().ClearAll(); }
    // No command uses this.
    int ReleaseEngravingInRange(CUndoManager* undo, int scope, const CLocation& from,
                                const CLocation& to);

    // ---- Range edits ----------------------------------------------------------------------------
    // Empties the stream, the measures, or both.
    virtual void Reset(CUndoManager* undo, bool newEvents, bool newMeasures);
    void ClearRange(CUndoManager* undo, const EventSelection& events, const CLocation& from,
                    const CLocation& to, bool skipNotes = false);
    struct RangeCopy
    {
        EventSelection events;
        // Copies clef and keys when the start of a measure is copied to the start of a measure.
        bool copyKeys = false;
        bool copyKeysAnywhere = false; // also when it is copied to another place in a measure
        int verse = -1;                // of lyrics; -1: all
        int fallbackVerses = 0;
        CLocation from, to;
        CLocation destination;
    };
    void CopyRangeFrom(CUndoManager* undo, CTrack& source, const RangeCopy& range);
    void CopyTrackFrom(CUndoManager* undo, CTrack& other);
    // Splits each note that sounds across the location in two. JoinSplitNotes takes the `pairs` to
    // join them again.
    void SplitNotesAt(CUndoManager* undo, const CLocation& location, NotePairs* pairs = nullptr,
                      CListTieReConnect* ties = nullptr);
    void JoinSplitNotes(CUndoManager* undo, const NotePairs& pairs);

    // Called by the conductor, which takes care of the events.
    void InsertMeasures(CUndoManager* undo, int index, int count);
    void DeleteMeasures(CUndoManager* undo, int index, int count);
    void ShiftMeasureIndices(CUndoManager* undo, int index, int delta);
    void DeleteMusicOfMeasures(CUndoManager* undo, int index, int count, int firstTick,
                               int endTick);
    void ShiftMusicFrom(CUndoManager* undo, int measure, int delta);
    // No command uses this.
    void ShiftNoteEventsInRange(CUndoManager* undo, const CLocation& from, const CLocation& to,
                                int delta);

    virtual void Transpose(CUndoManager* undo, int semitones, int firstMeasure, int lastMeasure);
    void SetKeySignatureForMeasures(CUndoManager* undo, int first, int last, const CKeyDef& key,
                                    bool concert, bool showsKey);
    void SetKeySignatureForAllMeasures(CUndoManager* undo, const CKeyDef& key, bool concert,
                                       bool showsKey);
    // No command uses ReplaceKeyInRange.
    void ReplaceKeyInRange(CUndoManager* undo, const CKeyDef& oldKey, const CKeyDef& newKey,
                           int first, int last, bool showsKey);
    void CopyKeySignaturesFrom(CUndoManager* undo, const CTrack& other);
    void SetClefForMeasures(CUndoManager* undo, int first, int last, ClefCode clef);

    // ---- Notes ----------------------------------------------------------------------------------
    struct NewNote
    {
        CLocation start;
        int duration; // units
        int pitch;
        int velocity = 64;
        int releaseVelocity = 64;
        int voice = SingleVoice;
        int tupletKind = 0;                         // 0, 3 or 5
        int tupletSpan = 0;                         // units; 0: a span that suits the note
        std::optional<CMeterDef::Span> tuplet = {}; // the tuplet's start and end, if known
        // When the note is played; without these it is played as written.
        std::optional<int> attackTick = {};
        std::optional<int> releaseTick = {};
    };
    // Adds a note with its events and tied pieces, and creates the voices and the tuplet that it
    // needs. Returns null if the note cannot be added; the last warning says why.
    CEngraveNote* AddNote(CUndoManager* undo, const NewNote& note);
    // Returns the latest end, not after `end`, that a single note value can reach from `start`.
    CLocation RoundToNotatableEnd(const CLocation& start, const CLocation& end,
                                  bool singleVoice = true, bool rest = false) const;

    // ---- Marks at a place -----------------------------------------------------------------------
    // Like the functions of the slice: FindMark returns null if there is no such mark, MakeMark
    // creates it.
    template <class T>
    T* FindMark(const CLocation& location) const
    {
        const CTrackMeasureSlice* slice = GetSliceAtLocation(location);
        return slice ? slice->FindMark<T>() : nullptr;
    }
    template <class T>
    T* MakeMark(CUndoManager* undo, const CLocation& location)
    {
        return MakeSlice(undo, location, SoundingNotes::LeaveAlone)->template MakeMark<T>(undo);
    }
    // Adds a slur, hairpin or line that runs level from `start` to the end of the measure. Returns
    // null past the last measure. ShowSpan (SpanningObject.h) puts it on the page at once.
    template <class T>
    T* AddSpan(CUndoManager* undo, const CLocation& start, int height = 0)
    {
        CTrackMeasure* measure = GetTrackMeasure(start.measure);
        T* span = measure ? new T(undo, measure, start.slice, 0) : nullptr;
        if (span) {
            span->SetStartHeight(undo, height);
            span->SetEndHeight(undo, height);
        }
        return span;
    }

    // ---- Playback -------------------------------------------------------------------------------
    // Scratch data of playback: the tick at which the last note of each pitch ends. Not saved.
    std::array<int, 128>& GetNoteEndTable();
    void ClearNoteEndTable() { m_noteEnds.reset(); }
    // Null until a configuration has been attached. After deleting a device, attach the tracks
    // again.
    CMidiDevice* GetAttachedDevice() const { return m_attachedDevice; }
    // Returns how the attached device selects banks (CMidiFile::BankSelect); nothing without a
    // device.
    std::optional<int> GetBankSelectMethod() const;
    // No command uses FindMidiProgram.
    const CMidiProgram* FindMidiProgram(const CMidiDeviceConfig& config) const;
    void AssignDefaultMidiDevice(CMidiDeviceConfig* config, bool resetChannels);
    bool AttachMidiDevice(CMidiDeviceConfig& config, bool open);
    void DetachMidiDevice() { m_attachedDevice = nullptr; }
    void RepairMidiSettings(CUndoManager* undo, CMidiDeviceConfig& config);
    bool PrepareForPlayback(CMidiDeviceConfig& config);

protected:
    void DeleteThis() override;
    // The conductor brings its own kind of array.
    CTrack(CUndoManager* undo, CTrackList* list, CTrackMeasureArray* measures);

private:
    void DeriveWrittenKeys(CUndoManager* undo);
    template <class Change>
    void ChangeKeys(CUndoManager* undo, int first, int last, Change change);
    void ShowKeyAt(CUndoManager* undo, int measure);
    void CopyMeasurePiece(CUndoManager* undo, CTrack& source, int from, int to, bool withKeys,
                          const CTrackMeasure::RangeCopy& range, EventCopyMap& copies);
    static void DeleteNotesOf(CUndoManager* undo, const CTrackMeasure& measure);

    std::string m_name, m_shortName, m_thirdName;
    InstrumentSettings m_instrument;
    PercussionSettings m_drums;
    // Both live as long as the track, and are emptied rather than replaced.
    CEventStream* m_stream = nullptr;
    CTrackMeasureArray* m_measures = nullptr;
    CTrackList* m_list = nullptr;
    int m_transposition = 0;
    std::int16_t m_staffKind = NormalStaff;
    bool m_playsHidden = false;
    bool m_mute = false;
    int m_volumePercent = 50;
    ClefCode m_clefChoice = ClefNone;
    bool m_hiddenInOldFile = false;
    bool m_defaultSettings = true;
    CMidiDevice* m_attachedDevice = nullptr;
    std::unique_ptr<std::array<int, 128>> m_noteEnds;

    UNDO_STATE(CTrack, CUndoObj, m_name, m_shortName, m_thirdName, m_instrument, m_drums, m_list,
               m_transposition, m_staffKind, m_mute, m_playsHidden, m_defaultSettings)
};
}
