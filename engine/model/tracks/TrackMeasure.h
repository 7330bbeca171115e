#pragma once
#include "engine/model/parts/LayoutItem.h"
#include "engine/model/tracks/TrackMeasureArray.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/model/tracks/TrackPosition.h"
#include "engine/model/values/Location.h"

#include <optional>

namespace NE {
class CConductorMeasure;
class CEngraveFreeText;
class CEngraveSpanningObject;
class CLoadedParts;
class CTrackMidMeasureClef;
struct CZonesAt;

// How the notes of two voices are parted: those above the pitch are the upper voice's.
struct VoiceSplit
{
    int pitch;
    bool upperGetsPitch = false; // notes of exactly that pitch go to the upper voice too
};

// What is done to the written lengths of notes.
struct LengthAdjustment
{
    bool closeGaps = false;   // up to the next attack of the voice
    bool cutOverlaps = false; // at the next attack of the voice
    int maximumGap = 0;       // units; longer ones are rests
};

// What one track has written in one measure: slices in order of time, zones, changes of clef, the
// spans and free texts that start here, and the clef and key at its start. The conductor's measure
// of the same index has the meter.
//
//     CTrackMeasure* measure = track->GetTrackMeasure(index);
//     for (CTrackMeasureSlice* slice = measure->GetFirstSlice(); slice; slice = slice->GetNext())
//     ... measure->MakeSlice(undo, CSlice(480))              the second beat, made if missing
//     measure->RefreshRange(undo, from, to)              after notes or zones were changed there
class CTrackMeasure : public CTrackPosition
{
    OBJECT_CLASS(CTrackMeasure)

public:
    CTrackMeasure() = default;
    // Arrays make measures: use CTrack::GetTrackMeasure.
    CTrackMeasure(CTrackMeasureArray* array, int index, const CMeasureStart& start);
    void Serialize(CArchive& archive) override;

    CTrackMeasureArray* GetArray() const { return m_array; }
    int GetMeasureIndex() const { return m_index; }
    virtual CTrack* GetOwningTrack() const;
    CTrackMeasure* GetNextMeasure() const;     // null when there is none, or it is blank
    CTrackMeasure* GetPreviousMeasure() const; // likewise
    CConductorMeasure* GetConductorMeasure() const;
    const CMeterDef& GetMeter() const;
    const CMeterDef& GetBeamGrouping() const;
    CSlice GetLength() const { return GetMeter().GetMeasureLengthSlice(); }
    CLocation GetLocation(const CSlice& position = {}) const
    {
        return CLocation(m_index, position);
    }
    bool IsBeingFilled() const { return m_array && m_array->IsBeingFilled(m_index); }
    // Nothing is written here, and nothing was set but clef and keys.
    bool IsBlank() const;

    // ---- Slices ---------------------------------------------------------------------------------
    CTrackMeasureSlice* GetFirstSlice() const { return m_firstSlice; }
    CTrackMeasureSlice* GetLastSlice() const { return m_lastSlice; }
    // Returns the slice exactly there, or null.
    CTrackMeasureSlice* GetSliceAt(const CSlice& position) const;
    // The same, made when it is missing.
    CTrackMeasureSlice* MakeSlice(CUndoManager* undo, const CSlice& position,
                                  SoundingNotes sounding = SoundingNotes::Continue);
    CTrackMeasureSlice* FindLastSliceAtOrBefore(const CSlice& position) const;
    CTrackMeasureSlice* FindFirstSliceAtOrAfter(const CSlice& position) const;
    // Returns the slice on the downbeat, or null. It need not be the first slice: a lyric under
    // grace notes may come before it.
    CTrackMeasureSlice* FindDownbeatSlice() const;
    bool StartsWithContinuedNote() const; // No command uses this.
    // A note that begins there, or, without attacksOnly, one that sounds.
    bool HasNoteOfVoiceAt(const CSlice& position, int voice, bool attacksOnly) const;
    CLocation GetLatestNotatedEnd() const;
    int GetMaxLyricVerseCount() const; // No command uses this.

    // ---- Clefs and keys -------------------------------------------------------------------------
    const CMeasureStart& GetStart() const { return m_start; }
    ClefCode GetClef() const { return m_start.clef; }
    void SetClef(CUndoManager* undo, ClefCode clef);
    ClefCode GetClefAt(const CSlice& position, bool orBefore = true) const;
    ClefCode GetClefAtEnd() const;
    CTrackMidMeasureClef* GetFirstClef() const { return m_firstClef; }
    CTrackMidMeasureClef* FindMidMeasureClef(const CSlice& position, bool orBefore = false) const;
    void SetMidMeasureClef(CUndoManager* undo, const CSlice& position, ClefCode clef);
    bool HasOtherMidMeasureClef(ClefCode clef) const; // No command uses this.

    CKeyDef GetConcertKey() const { return m_start.GetConcertKey(); }
    CKeyDef GetWrittenKey() const { return m_start.GetWrittenKey(); }
    // A new concert key brings the written one with it; a written key changes nothing else.
    void SetKeySignature(CUndoManager* undo, const CKeyDef& key, bool concert);
    void SetStartsKeySignature(CUndoManager* undo, bool shows);
    CKeyDef GetKeyBefore(bool concert) const; // No command uses this.
    void MarkOrnamentsForKeyChange(CUndoManager* undo);
    void NoteOrnaments(); // call after its slices have been given ornaments
    void NoteSpans();     // call after the measure has been given spans

    // ---- What is to be done ---------------------------------------------------------------------
    // Marks the measure, and neighbours that share grace notes with it.
    void SetNeedsEngraving(CUndoManager* undo);
    // No command uses NeedsEngraving.
    bool NeedsEngraving() const; // or its conductor measure does
    void SetChangedFlags();      // the commit will validate the measure
    // Throws when notes overlap, tied pieces are missing, tuplets or grace notes do not fit.
    void ValidateNotes(bool checkZones = true, bool checkChain = true);

    // ---- Edits ----------------------------------------------------------------------------------
    // The range is emptied; the notes' events stay.
    void ClearRange(CUndoManager* undo, const CSlice& from, const CSlice& to);
    // Brings slices, tied pieces, zones and occupied voices in order. Runs the five steps below.
    void RefreshRange(CUndoManager* undo, const CSlice& from, const CSlice& to);
    // The same for the whole measure; what is empty in it goes.
    void PutInOrder(CUndoManager* undo);
    // Tells the next PutInOrder to look for notes that were grace notes. Neither recorded nor saved.
    bool lostGraceNoteGroup = false;
    void ContinueNotesFromBefore(CUndoManager* undo);
    void DeleteEmptySlices(CUndoManager* undo);
    void RefreshZoneBoundarySlices(CUndoManager* undo, bool tupletsOnly, const CSlice& from,
                                   const CSlice& to);
    void SetUpSlicesInRange(CUndoManager* undo, bool skipStart, const CSlice& from,
                            const CSlice& to);
    void MarkVoiceOccupancy(CUndoManager* undo, const CSlice& from, const CSlice& to);
    void PruneVoiceEngravesInRange(CUndoManager* undo, const CSlice& from, const CSlice& to);
    void EnsureZoneSlices(CUndoManager* undo, const CTrackMeasureZone& zone);

    // Copies a piece of another measure to a place here. Throws when a barline would cut a tuplet.
    struct RangeCopy
    {
        CSlice sourceStart, sourceEnd;
        CSlice start, end;     // in this measure
        int measureNumber = 1; // shown for the song's first measure: for the refusal
        CTrackMeasureSlice::CopyOptions options;
    };
    // "The triplet at measure 3 would be divided by a barline."
    [[noreturn]] static void RefuseCutTuplet(int tupletKind, int measureNumber);
    void CopyRangeFrom(CUndoManager* undo, const CTrackMeasure& source, const RangeCopy& range,
                       EventCopyMap& copies);
    void AdjustNotatedLengths(CUndoManager* undo, const CSlice& from, const CSlice& to, int voice,
                              const LengthAdjustment& how);
    // No command uses these two.
    void SetVoiceOccupiedInRange(CUndoManager* undo, const CSlice& from, const CSlice& to,
                                 int voice);
    void MoveEndsAtMeasureEndToNext(CUndoManager* undo);
    void DeleteRedundantTiePieces(CUndoManager* undo);
    void ScaleMeasurePositions(CUndoManager* undo, int a, int b) override;

    // ---- Zones (engine/model/tracks/TrackMeasureZone.cpp, but for EnsureZones) -----------------------
    CTrackMeasureZone* GetFirstZone() const { return m_firstZone; }
    // Tuplets that nothing uses become plain, and there is at least one zone. Returns the first.
    CTrackMeasureZone* EnsureZones(CUndoManager* undo);
    // Moves the ends of a range out of tuplets that they cut.
    void FindZoneBoundsForTuplets(CSlice& from, CSlice& to) const;
    void InsertZone(CUndoManager* undo, CTrackMeasureZone* zone);
    void UnlinkZone(CUndoManager* undo, CTrackMeasureZone* zone);
    CTrackMeasureZone* FindZone(int voiceKind, const CSlice& position) const; // kind 3: any
    CZonesAt FindZonesAt(const CSlice& position) const;
    bool IsVoiceSplitAt(const CSlice& position) const;
    // From where the voices split to where they come together; empty where they do not.
    std::pair<CSlice, CSlice> GetVoiceSplitAt(const CSlice& position) const;
    // No command uses ChooseVoiceZoneForPitch.
    CTrackMeasureZone* ChooseVoiceZoneForPitch(int pitch, const CSlice& position,
                                               bool forward) const;
    void RemoveRedundantZones(CUndoManager* undo);
    void CombineVoicesInRange(CUndoManager* undo, const CSlice& start, const CSlice& end,
                              bool resetVoices, bool passOn = false);
    // Notes that have no voice yet get one by their pitch, if a split is given.
    void SplitVoicesInRange(CUndoManager* undo, const CSlice& start, const CSlice& end,
                            std::optional<VoiceSplit> split = {});
    bool CheckAllZones(bool checkEnd, bool checkChain);
    CTrackMeasureZone* SetZoneTuplet(CUndoManager* undo, int voiceKind, int tupletKind,
                                     const CSlice& start, const CSlice& end, bool tidy,
                                     bool refitAll);
    void FitAllNotesToTuplets(CUndoManager* undo);
    void FitNotesToTupletZones(CUndoManager* undo, const CSlice& first, const CSlice& last,
                               int voiceKind);
    void CombineTuplets(CUndoManager* undo, CTrackMeasureZone* first, CTrackMeasureZone* second);

    // ---- Spans, free texts, ornaments (engine/engrave, but for the lists) -----------------------
    CEngraveSpanningObject* GetFirstSpanningEngrave() const { return m_firstSpan; } // the newest
    CEngraveFreeText* GetFirstFreeText() const { return m_firstFreeText; }          // the newest
    // No command uses FindSpanningEngraveOfClass.
    CEngraveSpanningObject* FindSpanningEngraveOfClass(const CRuntimeClass& spanClass) const;
    CEngraveSpanningObject* FindNearestSpanningEngraveAt(const CRuntimeClass& spanClass,
                                                         const CSlice& position, int height) const;
    CEngraveOrnament* FindOrnamentAt(const CSlice& position, bool exactStart,
                                     const CRuntimeClass* ornamentClass = nullptr,
                                     int voice = AnyVoice) const;
    void CreateFreeTextNotation(CScore* score);

    // ---- Layout ---------------------------------------------------------------------------------
    int GetSpacingAdjustment() const { return m_spacingAdjustment; }
    void SetSpacingAdjustment(CUndoManager* undo, int value); // No command uses this.
    // One item for each part (staff arrangement) in which the user moved the staff.
    const CLayout<CTrackMeasureLayoutItem>& GetLayout() const { return m_layout; }
    CTrackMeasureLayoutItem* FindLayoutItem(CStaffArrangement* part, bool create = false,
                                            CUndoManager* undo = nullptr);
    int GetLayoutValue(CStaffArrangement* part) const;
    void SetLayoutValue(CUndoManager* undo, CStaffArrangement* part, int value);
    void RemoveLayoutItem(CUndoManager* undo, CStaffArrangement* part);

    CTrackMeasure* FindTrackMeasure() const override { return const_cast<CTrackMeasure*>(this); }
    void AddChild(CUndoManager* undo, CTrackPosition* child) override;
    void RemoveChild(CUndoManager* undo, CTrackPosition* child) override;
    void AddEngrave(CUndoManager* undo, CEngrave* engrave) override;
    bool RemoveEngrave(CUndoManager* undo, CEngrave* engrave) override;
    void DeleteContents(CUndoManager* undo) override;

protected:
    friend class CTrackMeasureArray;
    friend class CReplaceStep;
    // Throws if what was read is inconsistent.
    virtual void CheckLoaded(CLoadedParts& parts) const;
    void InsertSlice(CUndoManager* undo, CTrackMeasureSlice* slice);
    void RecordChangeOf(CUndoManager* undo, const CTrackPosition& child);
    void InsertClef(CUndoManager* undo, CTrackMidMeasureClef* clef);
    void DeleteSlicesInRange(CUndoManager* undo, const CSlice& from, const CSlice& to);
    void DeleteClefsAndTextsInRange(CUndoManager* undo, const CSlice& from, const CSlice& to);
    void SetUpSliceForZone(CUndoManager* undo, const CSlice& position, int voiceKind);
    void EndContinuedNotes(CUndoManager* undo, const CTrackMeasureSlice& slice, int voice);
    void CloseGapAfter(CUndoManager* undo, CEngraveNote& note, const CSlice& rangeEnd,
                       int maximumGap);
    void CopyZonesFrom(CUndoManager* undo, const CTrackMeasure& source, const RangeCopy& range);
    void FitVoicesToZones(CUndoManager* undo, const CSlice& from, const CSlice& to);

    CTrackMeasureArray* m_array = nullptr; // the array sets this and the index
    std::int32_t m_index = 0;
    CMeasureStart m_start;
    bool m_mayHaveOrnaments = false; // set with the first ornament
    bool m_mayHaveSpans = false;     // set with the first span
    std::int16_t m_spacingAdjustment = 0;
    CTrackMeasureZone* m_firstZone = nullptr;
    CTrackMeasureSlice* m_firstSlice = nullptr;
    CTrackMeasureSlice* m_lastSlice = nullptr;
    CTrackMidMeasureClef* m_firstClef = nullptr;
    CEngraveSpanningObject* m_firstSpan = nullptr;
    CEngraveFreeText* m_firstFreeText = nullptr;
    CLayout<CTrackMeasureLayoutItem> m_layout;

    UNDO_STATE(CTrackMeasure, CTrackPosition, m_start, m_spacingAdjustment, m_firstZone,
               m_firstSlice, m_lastSlice, m_firstClef, m_firstSpan, m_firstFreeText, m_layout)
};
}
