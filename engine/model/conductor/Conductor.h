#pragma once
#include "engine/model/conductor/ConductorMeasure.h"
#include "engine/model/tracks/Track.h"

#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace NE {
class CEngraveBracket;
class CEventTempo;

// The first track of every song: its measures with their meters, its tempo, and other events that
// concern all tracks. It converts between ticks and locations, and makes every change of the
// measures in all tracks at once.
//
//     conductor->AppendMeasures(undo, 8)                eight more, in the last meter
//     conductor->LocationToTicks(CLocation(2, 480))     absolute ticks, 480 to the quarter
//     conductor->TicksToLocation(tick)
//     conductor->ChangeMeter(undo, first, last, CMeterDef(3, 4))     the music keeps its time
class CConductor : public CTrack
{
    OBJECT_CLASS(CConductor)

public:
    CConductor() = default;
    CConductor(CUndoManager* undo, CTrackList* list);

    bool IsConductor() const override { return true; }
    void Reset(CUndoManager* undo, bool newEvents, bool newMeasures) override;
    void Transpose(CUndoManager* undo, int semitones, int firstMeasure, int lastMeasure) override;
    CTrackMeasure* GetTrackMeasure(int index, CUndoManager* undo = nullptr,
                                   bool create = false) override;
    void CopyFrom(CUndoManager* undo, CConductor& other); // No command uses this.

    // ---- Measures -------------------------------------------------------------------------------
    CConductorMeasureArray& GetConductorMeasures() const;
    // Returns null past the end, unless `create` appends the missing measures.
    CConductorMeasure* GetConductorMeasure(int index, CUndoManager* undo = nullptr,
                                           bool create = false);
    CConductorMeasure* GetLastMeasure() const { return GetConductorMeasures().Last(); }
    void AppendMeasures(CUndoManager* undo, int count, bool fixFinalBarline = true,
                        const CMeterDef* meter = nullptr, const CMeterDef* grouping = nullptr);
    // Appends measures until there are `newCount`.
    void AppendMeasuresRaw(CUndoManager* undo, const CMeterDef& meter, const CMeterDef& grouping,
                           int newCount, bool fixFinalBarline);
    struct Insertion
    {
        CMeterDef meter, grouping;
        int index, count;
        bool shiftMusic = true;
        bool splitTies = true;
    };
    void InsertMeasures(CUndoManager* undo, const Insertion& what,
                        CListTieReConnect* ties = nullptr);
    // Without `deleteMusic` only the conductor changes, and the caller must update the other
    // tracks.
    void DeleteMeasures(CUndoManager* undo, int index, int count, bool deleteMusic = true);
    // The music keeps its time; only the barlines move. Throws if a new barline would cut a tuplet.
    void ChangeMeter(CUndoManager* undo, int first, int last, const CMeterDef& meter,
                     const CMeterDef* grouping = nullptr);
    // Removes the meter change at each of these measures: the meter before it continues up to the
    // next change.
    void DeleteMeterChanges(CUndoManager* undo, const std::set<int>& measures);
    // For changing the meter in several steps. CheckNewMeter throws what ChangeMeter would throw.
    // FindMeterPart returns where a step can end: the first measure, after at least `atLeast`
    // measures, whose closing barline is also a barline of the new meter; or `last` if there is
    // none.
    void CheckNewMeter(int first, int last, const CMeterDef& meter) const;
    int FindMeterPart(int first, int last, const CMeterDef& meter, int atLeast) const;
    void SplitMeasure(CUndoManager* undo, int measure, const CSlice& position);
    // Merges the measure with the next one. If `meter` is not as long as both together, the sum of
    // their two meters is used instead.
    void MergeMeasures(CUndoManager* undo, int measure, const CMeterDef& meter,
                       int preferredDenominator);
    struct Bar
    {
        CMeterDef meter, grouping;
    };
    // Replaces the measures `first` to `last` by other measures of the same total length
    // (Rebar.cpp).
    void Rebar(CUndoManager* undo, int first, int last, const std::vector<Bar>& bars);

    // Indexes beyond the end stand for the last measure.
    const CMeterDef& GetMeter(int index) const;
    const CMeterDef& GetBeamGrouping(int index) const;
    bool IsSameMeterAsBefore(int index) const;
    // No command uses these two.
    bool IsSameGroupingAsBefore(int index) const;
    const CMeterDef& GetDisplayGrouping(int index) const;
    CMeterDef GetLastMeter() const;
    CKeyDef GetKeySignature(int index, bool concert = true) const;
    int GetMeterRunEnd(int index) const; // the next measure with another meter, or the count
    CSlice GetMeasureLengthSlice(int index) const
    {
        return CSlice(GetMeter(index).GetMeasureLength());
    }
    CLocation GetEndLocation() const;
    int GetEndTick() const { return GetConductorMeasures().GetEndTick(); }
    int GetLengthInTicks() const { return GetEndTick(); }

    void SetMeterDisplayValues(CUndoManager* undo, int first, int last, int value);
    void SetUpbeatMeasure(CUndoManager* undo, int measure, bool upbeat);

    // ---- Barlines, repeats, endings -------------------------------------------------------------
    // Gives the last measure the final barline. With `search`, the nearest earlier final barline is
    // removed; with `onlyWhenMoved`, nothing happens unless there was one.
    void MoveFinalBarlineToEnd(CUndoManager* undo, bool onlyWhenMoved, bool search);
    void CreateAdjustmentBarlines(CUndoManager* undo); // No command uses this.
    void SetRepeatStart(int measure, bool on, bool rebuild = true);
    void SetRepeatEnd(int measure, bool on, bool rebuild = true);
    void SetEnding(int measure, int passes, int measureCount, int option, bool rebuild = true);
    void RemoveEnding(int measure); // takes any measure of the ending
    // Return the first measure of the ending that covers the measure, or -1. FindEndingStart
    // ignores an ending that begins in this very measure.
    int FindEnding(int measure) const;
    int FindEndingStart(int measure) const;
    // No command uses these two.
    std::optional<int> FindNextRepeatEnd(int from) const;
    CEngraveBarline* GetEngraveBarline(int measure, CUndoManager* undo, bool create);
    CEngraveBracketList* GetEngraveBracketList(int measure, CUndoManager* undo, bool create);
    CEngraveBracketList* FindLastBracketList(int firstMeasure, int lastMeasure);
    CEngraveBracket* AddEngraveBracket(CUndoManager* undo, CTrack* top, CTrack* bottom, int kind);

    // ---- Play order (PlayOrder.cpp) -------------------------------------------------------------
    void BuildBranchInstructions(CUndoManager* undo);
    void SetBranchInstruction(CUndoManager* undo, BranchList which, int measure, int pass,
                              int target, std::string text);
    void AppendBranchInstruction(CUndoManager* undo, BranchList which, int measure, int target,
                                 std::string text);
    void ClearBranchInstructions(CUndoManager* undo, BranchList which);
    void ResetBranchInstructions(CUndoManager* undo, bool skipEdited, int measure = -1);
    CPlayOrder ListPlayOrder(BranchList which);
    void RenumberBranchTargets(CUndoManager* undo, bool inserted, int first, int last);

    // ---- Dirty flags ----------------------------------------------------------------------------
    void MarkMeasuresForRelayout(CUndoManager* undo, int first, int last);
    void MarkAllMeasuresForRelayout(CUndoManager* undo);
    void ClearLayoutDirtyFlags();
    bool AnyMeasureNeedsLayout() const { return GetConductorMeasures().NeedLayout().Any(); }
    void MarkMeasuresForEngravingInAllTracks(CUndoManager* undo, int first, int last);

    // ---- Ticks and locations --------------------------------------------------------------------
    // The special positions before and after all notes of a measure count as the start of that
    // measure and of the next one.
    int LocationToTicks(const CLocation& location) const;
    CLocation TicksToLocation(int tick) const
    {
        return GetConductorMeasures().TicksToLocation(tick);
    }
    int GetTicksBetween(const CLocation& from, const CLocation& to) const
    {
        return LocationToTicks(to) - LocationToTicks(from);
    }
    CLocation OffsetLocationByTicks(const CLocation& location, int ticks) const;
    // Resolves the offset of a slice: where a grace note would sound.
    CLocation ApplyLocationTickOffset(const CLocation& location, bool stayInMeasure) const;
    // Expresses the start of a measure as the end of the measure before.
    CLocation MoveMeasureStartToPreviousEnd(const CLocation& location) const;
    CSlice GetSliceDistance(const CLocation& from, const CLocation& to) const;
    CSlice GetDuration(const CLocation& from, const CLocation& to) const
    {
        return GetSliceDistance(from, to);
    }
    // No command uses SubtractSliceFromLocation.
    CLocation SubtractSliceFromLocation(const CLocation& location, const CSlice& length) const;
    CLocation StepBeat(const CLocation& location, bool backward) const;

    // As the user reads it: measure number, beat from 1, tick in the beat.
    struct Position
    {
        int measure, beat, tick;
    };
    Position LocationToMeasureBeatTick(const CLocation& location, bool asPreviousEnd = false) const;
    // Returns nothing if there is no such measure number or beat.
    std::optional<CLocation> MeasureBeatTickToLocation(const Position& position) const;
    // The format has three places for numbers: "%i / %i / %i".
    std::string FormatLocation(const CLocation& location, const char* format) const;
    // The message for the user when ParseLocation returns nothing.
    static const char* const LocationFormatError;
    std::optional<CLocation> ParseLocation(std::string_view text) const;

    // ---- Tempo, in microseconds per quarter note ------------------------------------------------
    static constexpr int DefaultTempo = 500000;
    static constexpr int SongEndTick = 1073741823;
    struct TempoAt
    {
        int tempo;
        int tick;     // where it was set
        int nextTick; // of the next change, or the song's end
    };
    // With `skip`, the first tempo change after the tick counts as in force already.
    TempoAt GetTempoAt(int tick, bool skip = false) const;
    struct AverageTempo
    {
        double tempo;
        bool changes;
    };
    AverageTempo GetAverageTempo(const CLocation& from, const CLocation& to) const;
    // No command uses these two.
    void ChangeTempo(double factor, int startTick, int endTick, int tolerance);
    void SetTempoInRange(CUndoManager* undo, int tempo, int startTick, int endTick, int tolerance);
    void ScaleTempo(CUndoManager* undo, double factor);
    void EnsureInitialTempo(CUndoManager* undo);
    void ResetEvents(CUndoManager* undo, bool tempo, bool others, bool newMeasures);

private:
    int LimitIndex(int index) const;
    int GetFirstMeasureNumber() const;
    void UpdateConductorMeasures(CUndoManager* undo, int first, int last,
                                 const std::vector<Bar>& bars);
    const std::vector<CEventTempo*>& GetTempoEvents() const;

    mutable std::vector<CEventTempo*> m_tempos; // in order of time
    mutable unsigned m_tempoRevision = 0;       // the stream's revision when m_tempos was filled
    mutable bool m_temposKnown = false;
};
}
