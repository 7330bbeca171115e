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

// Which performed events a range edit takes along.
struct EventSelection
{
    enum Kind { None, All, Lane } kind = None; // None: notation only
    const CRuntimeClass* laneClass = nullptr;  // of a lane
    int laneNumber = 0;                        // its controller number
};

// How bank, program and channels of a track are given to a device.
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
    bool keepsPitches = false;      // a staff of one line shows them as they are
    std::uint8_t displayPitch = 60; // else all at this one
    std::uint16_t notehead = 220;
    bool noteheadFromDrumMap = true;

    void UndoFields(CUndoFields& fields)
    {
        fields(percussion, keepsPitches, displayPitch, notehead, noteheadFromDrumMap);
    }
};

// One part of the song: its names and its sound, what it plays (an event stream) and what is
// written for it (one track measure for each measure of the conductor).
//
//     for (CEvent* event = track->GetEventStream()->GetFirst(); event; event = event->GetNext())
//     ... for (int i = 0; i < track->GetMeasureCount(); ++i)
//         if (CTrackMeasure* measure = track->FindTrackMeasure(i)) ...      where something is
//         written
//     track->MakeSlice(undo, location)                                      to write there
//
// Ticks and locations are converted by the conductor: track->GetConductor()->LocationToTicks(...).
//
// What is done to a whole track stands beside it: TrackLyrics.h, TrackSplits.h (melody, drums,
// merging), TrackAttacks.h (where notes begin), StartControllers.h (volume, pan), engrave/Tuplets.h; ornaments and spans with their
// marks (engrave/marks).
class CTrack : public CUndoObj
{
    OBJECT_CLASS(CTrack)

public:
    CTrack() = default; // for the archive
    // Set up, it starts with a volume and a pan event.
    CTrack(CUndoManager* undo, CTrackList* list, bool setUp = false);
    void Serialize(CArchive& archive) override;
    bool OwnsRecordedObjects() const override { return true; }

    // After the whole song was read: first a check of every track, which throws when one does not
    // hang together, then what older files need.
    void CheckLoaded(CLoadedParts& parts);
    void FinishLoading(int version);
    // Of a file before 457: its staves were hidden for all parts alike.
    bool WasHiddenInOldFile() const { return m_hiddenInOldFile; }

    virtual bool IsConductor() const { return false; }
    CTrackList* GetTrackList() const { return m_list; }
    CConductor* GetConductor() const; // null without one, as the next two
    CSong* GetSong() const;
    CUndoManager* GetUndoManager() const; // the song's, while it records
    CEventStream* GetEventStream() const { return m_stream; }
    CTrackMeasureArray& GetMeasures() const { return *m_measures; }

    // ---- Names and settings ---------------------------------------------------------------------
    const std::string& GetName() const { return m_name; }
    const std::string& GetShortName() const { return m_shortName; }
    void SetName(CUndoManager* undo, std::string name);
    void SetShortName(CUndoManager* undo, std::string name);
    void SetThirdName(CUndoManager* undo, std::string name); // No command uses this.

    enum StaffKind { OneLineStaff = 1, NormalStaff = 5, MostStaffLines = 16 }; // the lines it has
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
    bool IsMuted() const { return m_mute; } // the part derives it from its staves
    void SetMute(CUndoManager* undo, bool mute);
    // While it plays; 50 leaves the volume as written. Not saved, nor undone.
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
    // A one-line staff shows all sounds at one pitch, unless they are kept.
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
    // With the flag, sound changes at the track's start that say the same are deleted.
    void SetMidiProgram(CUndoManager* undo, const CMidiDevice* device, int bank, int program,
                        bool deleteSameAtStart);
    void CopyInstrumentSettingsFrom(CUndoManager* undo, const CTrack& track, bool resetChannels);
    void CopyTrackSettingsFrom(CUndoManager* undo, const CTrack& track, bool resetChannels);

    // ---- Measures -------------------------------------------------------------------------------
    int GetMeasureCount() const { return m_measures->Size(); }
    void EnsureMeasureCount(CUndoManager* undo, int count);
    // The measure if anything was ever written there; null for blank ones and beyond the end.
    CTrackMeasure* FindTrackMeasure(int index) const { return m_measures->Find(index); }
    // Any measure up to the end; beyond it, with create, the missing ones are made.
    virtual CTrackMeasure* GetTrackMeasure(int index, CUndoManager* undo = nullptr,
                                           bool create = false);
    CMeasureStart GetMeasureStart(int index) const { return m_measures->GetStart(index); }
    void SetMeasureStart(CUndoManager* undo, int index, const CMeasureStart& start);
    CLocation GetEndLocation() const;
    CLocation GetLatestNotatedEnd() const; // No command uses this.
    int GetLastEventTick() const;
    bool HasSameMeters(const CTrack& other) const;

    // ---- Slices ---------------------------------------------------------------------------------
    // These three return the slice exactly there, or null.
    CTrackMeasureSlice* GetSlice(int measure, const CSlice& position) const;
    CTrackMeasureSlice* GetSliceAtLocation(const CLocation& location) const
    {
        return FindSlice(location);
    }
    CTrackMeasureSlice* FindSlice(const CLocation& location) const;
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
    // What sounds across a location, widened to whole notes and ornaments.
    Range GetSoundingRangeAt(const CLocation& location) const;

    // ---- Events ---------------------------------------------------------------------------------
    bool ContainsNotes() const;
    struct Pitches
    {
        bool several;
        int first; // 200 without notes
    };
    Pitches HasSeveralPitches() const; // No command uses this.
    // The note-on with its note-off, searched from the end of the stream.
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

    // ---- What is to be done ---------------------------------------------------------------------
    void MarkMeasuresForEngraving(CUndoManager* undo, int first, int last);
    void MarkAllMeasuresForEngraving(CUndoManager* undo);
    void MarkMeasuresChanged(int first, int last);
    bool HasChangedMeasures() const { return m_measures->Changed().Any(); }
    bool AnyMeasureNeedsEngraving() const { return m_measures->NeedEngraving().Any(); }
    // For the commit: without the ties and rests that nothing asks for any more, as in an opened song.
    void PutChangesInOrder(CUndoManager* undo);
    // For the commit: it may throw. They stay marked, for the edit around this one.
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
        bool copyKeys = false;         // clef and keys, where a measure's start is copied to one
        bool copyKeysAnywhere = false; // or to any place in a measure
        int verse = -1;                // of lyrics; -1: all
        int fallbackVerses = 0;
        CLocation from, to;
        CLocation destination;
    };
    void CopyRangeFrom(CUndoManager* undo, CTrack& source, const RangeCopy& range);
    void CopyTrackFrom(CUndoManager* undo, CTrack& other);
    // Notes that sound across the location become two notes each; the pairs join them again.
    void SplitNotesAt(CUndoManager* undo, const CLocation& location, NotePairs* pairs = nullptr,
                      CListTieReConnect* ties = nullptr);
    void JoinSplitNotes(CUndoManager* undo, const NotePairs& pairs);

    // For the conductor, which sees to the events.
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
        int tupletSpan = 0;                         // units; 0: what suits the note
        std::optional<CMeterDef::Span> tuplet = {}; // where it begins and ends, when that is known
        // When they are played; without them, as written.
        std::optional<int> attackTick = {};
        std::optional<int> releaseTick = {};
    };
    // Adds a note with its events and tied pieces, and gives its place the voices and the tuplet
    // that it needs. Null when that would break something: the last warning says what.
    CEngraveNote* AddNote(CUndoManager* undo, const NewNote& note);
    // Cuts the wanted end back to where one written value can end.
    CLocation RoundToNotatableEnd(const CLocation& start, const CLocation& end,
                                  bool singleVoice = true, bool rest = false) const;

    // ---- Marks at a place -----------------------------------------------------------------------
    // As those of the slice: null when there is none, or made when it is missing.
    template <class T>
    T* FindMark(const CLocation& location) const
    {
        const CTrackMeasureSlice* slice = FindSlice(location);
        return slice ? slice->FindMark<T>() : nullptr;
    }
    template <class T>
    T* MakeMark(CUndoManager* undo, const CLocation& location)
    {
        return MakeSlice(undo, location, SoundingNotes::LeaveAlone)->template MakeMark<T>(undo);
    }
    // A slur, a hairpin, a line: from there to the end of the measure, level. Null beyond the last
    // measure. ShowSpan (SpanningObject.h) puts it on the page at once.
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
    // Working values of a run: the tick at which the last note of each pitch ends. Not saved.
    std::array<int, 128>& GetNoteEndTable();
    void ClearNoteEndTable() { m_noteEnds.reset(); }
    // Null until a configuration was attached. Whoever deletes a device attaches anew.
    CMidiDevice* GetAttachedDevice() const { return m_attachedDevice; }
    // How the attached device wants its banks chosen (CMidiFile::BankSelect); none without a device.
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
