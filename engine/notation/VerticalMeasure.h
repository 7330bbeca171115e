#pragma once
#include "engine/model/values/Location.h"
#include "engine/model/values/MusicDefinitions.h"
#include "engine/notation/Notation.h"

#include <cstdint>
#include <memory>
#include <optional>

namespace NE {
class CAdjustmentBarline;
class CBarline;
class CConductorMeasure;
class CSpaceObject;
class CVerticalMeasureLayoutObject;
class CVerticalSlice;

// A run of measures without notes that is drawn as one rest with a number.
struct CMultiMeasureRest
{
    int first = 0;
    int count = 0; // 0: the measure is not part of such a rest

    explicit operator bool() const { return count != 0; }
    int Last() const { return first + count - 1; }
};

// One measure over all staves: a column of the score. It holds the positions of the measure in
// order of time, each with everything that stands there in any staff, so that all staves line up.
//
//     for (CVerticalSlice* slice : column->GetSlices())
//     CVerticalSlice& beat = column->GetSlice(CSlice(480));       made if missing
class CVerticalMeasure : public CNotation
{
    OBJECT_CLASS(CVerticalMeasure)

public:
    CVerticalMeasure(CScore& score, int number);
    ~CVerticalMeasure() override;

    int GetNumber() const { return m_number; }
    CConductorMeasure* GetConductorMeasure() const;
    // In the order of the score, also on other pages; null at the ends.
    CVerticalMeasure* GetNextVerticalMeasure() const;
    CVerticalMeasure* GetPreviousVerticalMeasure() const;

    // ---- Slices ---------------------------------------------------------------------------------
    const CChildList<CVerticalSlice>& GetSlices() const { return m_slices; }
    CVerticalSlice* FindSlice(const CSlice& position) const;
    CVerticalSlice& GetSlice(const CSlice& position); // made if missing
    // Returns the last slice at or before the position and the first at or after it; each may be
    // null.
    struct Neighbours
    {
        CVerticalSlice *before, *after;
    };
    Neighbours FindNeighbourSlices(const CSlice& position) const;
    // Strictly before or after the position. `real` skips the slices of barlines and signatures;
    // `across` continues the search in other measures.
    CVerticalSlice* FindSliceBefore(const CSlice& position, bool real, bool across) const;
    CVerticalSlice* FindSliceAfter(const CSlice& position, bool real, bool across) const;
    void DeleteEmptySlices();

    template <class T>
    T* FindObject(const CSlice& position) const
    {
        return static_cast<T*>(FindObject(position, T::Class));
    }
    CNotation* FindObject(const CSlice& position, const CRuntimeClass& ofClass) const;
    CBarline* FindBarline(const CSlice& position) const;
    // No command uses this.
    CBarline* GetBarlineBefore() const; // in front of the measure
    // Adds the space objects before and after the signatures.
    void AddMeasureStartSpacers();
    CSpaceObject* GetLeadingSpacer() const;
    CSpaceObject* GetTrailingSpacer() const;

    // ---- Set by engraving -----------------------------------------------------------------------
    CMeterDef meter;
    CSlice length;         // of the meter
    bool hasNotes = false; // on any staff
    // The collapsed rest that this measure is part of. It holds for all staves.
    CMultiMeasureRest multiRest;
    bool IsInMultiRest() const { return multiRest.count != 0; }
    // Of the measures in a collapsed rest only the last one is drawn; it stands for all of them.
    bool IsDrawn() const { return !IsInMultiRest() || m_number == multiRest.Last(); }

    // ---- Set by layout --------------------------------------------------------------------------
    CSystem* system = nullptr; // null while not laid out
    int left = 0, right = 0;   // in the system
    int durationSpace = 0;     // sum over its slices
    int naturalWidth = 0;
    // `spacing` says for which place in a system the slices' natural widths were computed; a change
    // resets it. `widthInSystem` caches the width for a place inside a system, so that layout can
    // see whether the measure fits without spacing it again.
    enum Spacing : std::uint8_t { NotSpaced, SpacedInSystem, SpacedAtSystemStart };
    Spacing spacing = NotSpaced;
    int widthInSystem = -1; // -1: not known
    // Which staves were shown when `spacing` and `widthInSystem` were computed.
    std::uint64_t spacedFor = 0, widthFor = 0;
    // The measure's content or number has changed since its page was made.
    bool edited = true;
    // The measure was edited, or spaced for another place, since its page was made.
    bool changed = true;

    // ---- Positions, absolute --------------------------------------------------------------------
    int GetLeftX() const { return GetSystemX() + left; }
    int GetRightX() const { return GetSystemX() + right; }
    // Interpolates between the objects before and after the position.
    int PositionToX(const CSlice& position) const;
    struct TickX
    {
        int x;
        bool before, after; // the tick lies outside the measure
    };
    TickX TickToX(int tick) const;
    int GetSliceLeft(const CSlice& position) const; // for range selections
    // No command uses GetChordX.
    int GetChordX(const CSlice& position) const; // for the playback cursor
    int GetTickAt(const CSlice& position) const;

    // ---- Adjustment barlines, by position -------------------------------------------------------
    const CChildList<CAdjustmentBarline>& GetAdjustmentBarlines() const { return m_adjustments; }
    void InsertAdjustmentBarline(CAdjustmentBarline& barline); // No command uses this.
    void RemoveAdjustmentBarline(CAdjustmentBarline& barline);
    CAdjustmentBarline* FindAdjustmentBarline(const CSlice& position) const;

    // ---- Signs of the breaks that the user set --------------------------------------------------
    // `which` is 0 for a page break, a system break or "keep measure", and 1 for "keep system".
    CVerticalMeasureLayoutObject* GetLayoutMark(int which) const { return m_marks[which].get(); }
    void SetLayoutMark(int which, int kind); // kind 0 removes the sign

    // ---- As every notation object ---------------------------------------------------------------
    CNotation* GetParent() const override; // the system
    CScore* GetScore() const override { return &m_score; }
    int GetMeasureNumber() const override { return m_number; }
    CPoint GetOffset() const override { return { left, 0 }; }
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    void AccumulateSide(CAccumulateSide&) const override {}
    bool ForEachChild(ChildVisitor visit, CListDescendentInfo& walk) override;
    bool GetKey(CNotationKey& key) const override;

private:
    friend class CScore;
    friend class CVerticalSlice;
    int GetSystemX() const;
    int FindFirstSliceIndex(const CSlice& position) const; // the first at or after the position

    int m_number;
    CScore& m_score;
    CChildList<CVerticalSlice> m_slices;
    CChildList<CAdjustmentBarline> m_adjustments;
    std::unique_ptr<CVerticalMeasureLayoutObject> m_marks[2];
};
}
