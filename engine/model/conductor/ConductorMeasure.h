#pragma once
#include "engine/model/conductor/PlayOrder.h"
#include "engine/model/tracks/TrackMeasure.h"

#include <climits>
#include <cstdint>

namespace NE {
class CConductor;
class CEngraveAdjustmentBarline;
class CEngraveBarline;
class CEngraveBracketList;

// Room that the user added between two positions of a measure, for all staves. The entries of a
// measure follow each other in time and do not overlap.
class CConductorMeasureHorzSpace : public CUndoObj
{
    OBJECT_CLASS(CConductorMeasureHorzSpace)

public:
    CConductorMeasureHorzSpace() = default;
    CConductorMeasureHorzSpace(CUndoManager* undo, int amount, const CSlice& start,
                               const CSlice& end)
        : CUndoObj(undo), amount(static_cast<std::int16_t>(amount)), start(start), end(end)
    {
    }
    void Serialize(CArchive& archive) override;

    // A plain field: the measure records the change before it sets this.
    CConductorMeasureHorzSpace* next = nullptr;
    std::int16_t amount = 0; // logical units, 64 to a staff space
    CSlice start, end;

private:
    UNDO_STATE(CConductorMeasureHorzSpace, CUndoObj, next, amount, start, end)
};

// A measure of the song, as all tracks share it: meter, beam grouping, repeats and endings,
// barlines, brackets, spacing and breaks. It is the conductor track's own track measure as well.
//
// Its start tick is the sum of the lengths before it: the array keeps them.
class CConductorMeasure : public CTrackMeasure
{
    OBJECT_CLASS(CConductorMeasure)

public:
    CConductorMeasure() = default;
    CConductorMeasure(CTrackMeasureArray* array, int index, const CMeasureStart& start,
                      const CMeterDef& meter, const CMeterDef& grouping);
    void Serialize(CArchive& archive) override;

    CConductor* GetConductor() const;
    int GetStartTick() const;
    int GetMeterLength() const { return m_length; } // ticks
    int GetEndTick() const { return GetStartTick() + m_length; }

    const CMeterDef& GetMeter() const { return m_meter; }
    const CMeterDef& GetBeamGrouping() const { return m_grouping; }
    void SetMeterAndGrouping(CUndoManager* undo, const CMeterDef& meter, const CMeterDef& grouping);
    void SetBeamGroupingMeter(CUndoManager* undo, const CMeterDef& grouping);
    enum MeterDisplay { Automatic, Show, Hide };
    int GetTimeSignatureMode() const { return m_meterDisplay; }
    void SetTimeSignatureMode(CUndoManager* undo, int mode);
    bool IsUpbeat() const { return m_upbeat; }
    void SetUpbeat(CUndoManager* undo, bool upbeat);

    // ---- Repeats and endings --------------------------------------------------------------------
    // With `rebuild`, the setters update the play order at once; otherwise call
    // CConductor::BuildBranchInstructions later.
    bool IsRepeatStart() const { return m_repeatStart; }
    bool IsRepeatEnd() const { return m_repeatEnd; }
    void SetRepeatStart(CUndoManager* undo, bool on, bool rebuild = true);
    void SetRepeatEnd(CUndoManager* undo, bool on, bool rebuild = true);
    // The ending that starts here: bit n - 1 is set when it is played in pass n. 0: none starts.
    int GetEndingPasses() const { return m_endingPasses; }
    int GetEndingMeasureCount() const { return m_endingMeasureCount; }
    int GetEndingOption() const { return m_endingOption; } // how its bracket ends
    void SetEndingPasses(CUndoManager* undo, int mask, bool rebuild = true);
    void SetEndingMeasureCount(CUndoManager* undo, int count);
    void SetEndingOption(CUndoManager* undo, int option);
    int CountEndingPasses() const; // No command uses this.
    // Repeat end and barline style at once; style -1: no barline.
    void SetMeasureEnd(CUndoManager* undo, bool repeatEnd, int barlineStyle);
    // No command uses these two.
    void CopyRepeatsAndEndings(CUndoManager* undo, const CConductorMeasure& other);
    void ClearRepeatsAndEndings(CUndoManager* undo, bool keepRepeatStart);

    // ---- Play order: CConductor has the operations (PlayOrder.cpp) ------------------------------
    // Returns where to go on at the end of the measure in that pass, from 1; null beyond the list.
    const CBranchInstruction* GetBranchInstruction(BranchList which, int pass) const;
    int GetBranchInstructionCount(BranchList which) const;

    // ---- Barlines and brackets ------------------------------------------------------------------
    CEngraveBarline* GetBarline() const { return m_barline; }
    CEngraveBarline* GetEngraveBarline(CUndoManager* undo, bool create);
    CEngraveAdjustmentBarline* GetFirstAdjustmentBarline() const { return m_adjustmentBarlines; }
    void ClearAdjustmentBarlines(CUndoManager* undo);
    CEngraveBracketList* GetBracketList() const { return m_brackets; }
    CEngraveBracketList* GetEngraveBracketList(CUndoManager* undo, bool create);
    void MoveBracketListTo(CUndoManager* undo, CConductorMeasure& target);

    // ---- Layout ---------------------------------------------------------------------------------
    void SetLayoutDirty(CUndoManager* undo);
    void MarkForEngravingInAllTracks(CUndoManager* undo);

    // What the user decided for one part (staff arrangement); without an item, the defaults.
    const CLayout<CConductorMeasureLayoutItem>& GetConductorLayout() const
    {
        return m_conductorLayout;
    }
    CConductorMeasureLayoutItem* FindLayoutItem(CStaffArrangement* part, bool create = false,
                                                CUndoManager* undo = nullptr);
    void DeleteLayoutItem(CUndoManager* undo, CStaffArrangement* part);
    int GetStretchPercent(CStaffArrangement* part) const;
    int GetStaffSpan(CStaffArrangement* part) const;
    int GetSystemOffset(CStaffArrangement* part) const;
    void SetStretchPercent(CUndoManager* undo, CStaffArrangement* part, int percent);
    void SetStaffSpan(CUndoManager* undo, CStaffArrangement* part, int span);
    void SetSystemOffset(CUndoManager* undo, CStaffArrangement* part, int offset);
    using LayoutMark = CConductorMeasureLayoutItem::Mark;
    bool HasLayoutMark(CStaffArrangement* part, LayoutMark mark) const;
    void SetLayoutMark(CUndoManager* undo, CStaffArrangement* part, LayoutMark mark, bool on);
    bool GetPageBreak(CStaffArrangement* part) const
    {
        return HasLayoutMark(part, CConductorMeasureLayoutItem::PageBreak);
    }
    bool GetSystemBreak(CStaffArrangement* part) const
    {
        return HasLayoutMark(part, CConductorMeasureLayoutItem::SystemBreak);
    }
    bool GetKeepWithPrevious(CStaffArrangement* part) const
    {
        return HasLayoutMark(part, CConductorMeasureLayoutItem::KeepMeasureWithPrevious);
    }
    bool GetKeepSystemWithPrevious(CStaffArrangement* part) const
    {
        return HasLayoutMark(part, CConductorMeasureLayoutItem::KeepSystemWithPrevious);
    }
    // For the song's current part.
    bool HasPageBreak() const { return GetPageBreak(GetCurrentPart()); }
    bool HasSystemBreak() const { return GetSystemBreak(GetCurrentPart()); }
    bool HasKeepWithPrevious() const { return GetKeepWithPrevious(GetCurrentPart()); }
    bool HasKeepSystemWithPrevious() const { return GetKeepSystemWithPrevious(GetCurrentPart()); }

    // ---- Room added by the user -----------------------------------------------------------------
    using HorzSpace = CConductorMeasureHorzSpace;
    const HorzSpace* GetFirstHorizontalSpace() const { return m_horizontalSpace; }
    // No command uses these two.
    void AddHorizontalSpace(CUndoManager* undo, int amount, const CSlice& from, const CSlice& to);
    void RemoveHorizontalSpace(CUndoManager* undo, const CSlice& from, const CSlice& to);
    void ClearHorizontalSpace(CUndoManager* undo);
    // Start the cursor at GetFirstHorizontalSpace(). If the ranges are asked for in order, each
    // entry is visited only once.
    static int GetHorizontalSpaceBetween(const CSlice& from, const CSlice& to,
                                         const HorzSpace*& cursor);

    void AddEngrave(CUndoManager* undo, CEngrave* engrave) override;
    bool RemoveEngrave(CUndoManager* undo, CEngrave* engrave) override;
    void DeleteContents(CUndoManager* undo) override;
    void ScaleMeasurePositions(CUndoManager* undo, int a, int b) override;
    void OnUndoStateChange(UndoneTo state) override;

private:
    friend class CConductor;
    friend class CConductorMeasureArray;
    CStaffArrangement* GetCurrentPart() const;
    void CheckLoaded(CLoadedParts& parts) const override;
    void MakeSpaceBoundaries(CUndoManager* undo, const CSlice& from, const CSlice& to);

    CMeterDef m_meter = CommonTime;
    CMeterDef m_grouping = CommonTime;
    std::int32_t m_length = CSlice::Whole; // of the meter
    std::uint16_t m_endingPasses = 0;
    std::uint16_t m_endingMeasureCount = 0;
    std::uint16_t m_meterDisplay = Automatic;
    std::int16_t m_storedIndex = 0; // kept for files, nothing reads it
    std::uint8_t m_endingOption = 0;
    bool m_upbeat = false;
    bool m_repeatStart = false;
    bool m_repeatEnd = false;
    bool m_branchesEdited = false; // the list in effect is the user's
    CEngraveBarline* m_barline = nullptr;
    CEngraveAdjustmentBarline* m_adjustmentBarlines = nullptr;
    CEngraveBracketList* m_brackets = nullptr;
    CBranchInstruction* m_branches[2] = {}; // by BranchList
    HorzSpace* m_horizontalSpace = nullptr;
    CLayout<CConductorMeasureLayoutItem> m_conductorLayout;

    UNDO_STATE(CConductorMeasure, CTrackMeasure, m_meter, m_grouping, m_length, m_endingPasses,
               m_endingMeasureCount, m_meterDisplay, m_storedIndex, m_endingOption, m_upbeat,
               m_repeatStart, m_repeatEnd, m_branchesEdited, m_barline, m_adjustmentBarlines,
               m_brackets, m_branches, m_horizontalSpace, m_conductorLayout)
};

// The song's measures. All of them are objects, and the array knows where each begins, so that
// ticks and locations are converted by a short search.
class CConductorMeasureArray : public CTrackMeasureArray
{
    OBJECT_CLASS(CConductorMeasureArray)

public:
    using CTrackMeasureArray::CTrackMeasureArray;

    // More than any piece of music has. An edit that needs more is refused.
    static constexpr int MostMeasures = 32000;

    CConductorMeasure* GetConductorMeasure(int index) const; // an internal error outside
    CConductorMeasure* Last() const { return Size() ? GetConductorMeasure(Size() - 1) : nullptr; }

    void AppendMeasures(CUndoManager* undo, const CMeterDef& meter, const CMeterDef& grouping,
                        int newCount);
    void InsertMeasures(CUndoManager* undo, const CMeterDef& meter, const CMeterDef& grouping,
                        int index, int count, bool keepsMusic = false);
    void DeleteMeasures(CUndoManager* undo, int index, int count, bool keepsMusic = false);
    // One measure for ReplaceMeasures: an existing measure that stays, or null for a new one.
    struct Bar
    {
        CConductorMeasure* measure;
        CMeterDef meter, grouping; // of a new one
    };
    void ReplaceMeasures(CUndoManager* undo, int index, int count, const std::vector<Bar>& bars);
    // No command uses this.
    void CopyFrom(CUndoManager* undo, const CConductorMeasureArray& other); // meters only

    int GetStartTick(int index) const;
    int GetEndTick() const;
    // Beyond the end the last measure's meter goes on.
    int LocationToTicks(const CLocation& location) const;
    CLocation TicksToLocation(int tick) const;

    CMeasureMarks& NeedLayout() { return m_needLayout; }
    const CMeasureMarks& NeedLayout() const { return m_needLayout; }
    void MarkForRelayout(CUndoManager* undo, int first, int last); // undo and redo mark them again
    void ClearEngravingMarks() override;
    // Returns the first tick that has shifted since the flags were cleared. From there on, the
    // music has moved by as much as the song's length has changed.
    int GetFirstShiftedTick() const { return m_firstShiftedTick; }
    // Call when the lengths of measures have changed, from measure `from` on.
    void OnLengthChanged(int from);

protected:
    const CRuntimeClass& GetElementClass() const override { return CConductorMeasure::Class; }
    bool CanBeBlank() const override { return false; }
    void OnMeasuresMoved(const CMeasureMove& move, int firstChanged, int lastChanged) override;

private:
    const std::vector<std::int32_t>& GetStarts() const;
    void CheckRoom(int added) const; // throws when the song would become too long

    CMeasureMarks m_needLayout;
    int m_firstShiftedTick = INT_MAX;
    // The start ticks, and the last measure's end. Entries after the valid ones are computed on
    // demand.
    mutable std::vector<std::int32_t> m_starts;
    mutable int m_validStarts = 0;
};
}
