#pragma once
#include "engine/model/values/MusicDefinitions.h"
#include "engine/notation/Notation.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace NE {
class CBeam;
class CCell;
class CChord;
class CChordCell;
class CClef;
class CConductorMeasure;
class CFreeText;
class CKeySig;
class CMeter;
class CRest;
class CStaffDescription;
class CStaffRow;
class CTie;
class CTrackMeasure;
class CTuplet;
class CVerticalMeasure;

// One measure of one staff, with everything written in it: cells (what stands at a position,
// Cell.h), beams, ties, tuplets and free texts. It draws the staff lines.
//
//     for (CCell* cell : measure->GetCells(CCell::StaffBody))      in order of time
//     for (CTie* tie : measure->GetTies())
//
// A measure without notes shows a rest without having an object for it (HasImpliedRest).
// MakeImpliedRest creates the object when it is needed for drawing, finding or selecting.
class CMeasure : public CNotation
{
    OBJECT_CLASS(CMeasure)

public:
    CMeasure(CStaffRow& row, CVerticalMeasure& column);
    ~CMeasure() override;

    CStaffRow& GetRow() const { return m_row; }
    int GetNumber() const;
    CVerticalMeasure& GetVerticalMeasure() const { return m_column; }
    // No command uses GetTrackMeasure.
    CTrackMeasure* GetTrackMeasure() const; // makes the object of a blank one
    CConductorMeasure* GetConductorMeasure() const;
    const CMeterDef& GetMeter() const;
    int GetFirstNumber() const;  // where the collapsed rest begins that is drawn here
    bool IsFirstOnStaff() const; // of its system

    // ---- Cells ----------------------------------------------------------------------------------
    std::span<CCell* const> GetCells() const { return m_cells; } // layer by layer
    std::span<CCell* const> GetCells(int layer) const;           // in order of time
    CCell* FindCell(int layer, const CSlice& slice, const CRuntimeClass* ofClass = nullptr) const;
    template <class T>
    T* FindCell(int layer, const CSlice& slice) const
    {
        return static_cast<T*>(FindCell(layer, slice, &T::Class));
    }
    // For constructors, destructors, and cells that change their layer. Cells of one position keep
    // the order in which they came.
    void AddCell(CCell& cell);
    void RemoveCell(CCell& cell);

    // Gives beams, stems, ties and tuplets their shape. Layout calls it when the slices have their
    // final x, before it stacks staves. Ties need the stems of the next measure too: all beams first.
    void LayOutBeams(CNotateDC& dc);
    void LayOutTies(CNotateDC& dc); // and tuplets
    void ForgetShapes();

    // ---- The rest -------------------------------------------------------------------------------
    CChildList<CBeam>& GetBeams() { return m_beams; }
    CChildList<CTie>& GetTies() { return m_ties; }
    CChildList<CTuplet>& GetTuplets() { return m_tuplets; }
    CChildList<CFreeText>& GetFreeTexts() { return m_freeTexts; }
    const CChildList<CBeam>& GetBeams() const { return m_beams; }
    const CChildList<CTie>& GetTies() const { return m_ties; }
    const CChildList<CTuplet>& GetTuplets() const { return m_tuplets; }
    const CChildList<CFreeText>& GetFreeTexts() const { return m_freeTexts; }
    CNotation* FindFreeText(const CEngrave* engrave) const;

    // ---- Chords ---------------------------------------------------------------------------------
    CChordCell* FindChordCell(const CSlice& slice) const;
    CChordCell& GetChordCell(const CSlice& slice); // made if missing
    // Of that voice there, made if missing; a rest where a chord of notes is wanted is replaced,
    // and an internal error the other way round.
    CChord& GetChord(const CSlice& slice, int voice);
    CRest& GetRest(const CSlice& slice, int voice);
    bool HasNotes() const;
    bool HasLyrics() const;
    bool IsEmpty() const { return !HasNotes() && !HasLyrics(); }
    // Returns whether the measure needs more width than a blank measure's rest, which fits
    // anywhere. The signatures that begin every line count only with `startsSystem`.
    bool TakesRoom(bool startsSystem) const;
    // Returns whether the measure has no notes, nor anything else that a collapsed rest would hide.
    bool IsEmptyForMultiRest() const;

    // Chords and rests go, a rest for the whole measure is shown.
    bool HasImpliedRest() const { return m_restImplied; }
    void MakeImpliedRest();

    // ---- Clef and key ---------------------------------------------------------------------------
    ClefCode GetStartClef() const;
    ClefCode GetClefAt(const CSlice& slice) const;
    ClefCode GetClefAtEnd() const;
    CKeyDef GetShownKey() const; // written or concert, as the part shows
    CKeyDef GetPreviousShownKey() const;
    // The key, and the one whose accidentals get naturals; is there a change to be seen?
    struct Keys
    {
        CKeyDef key, cancelled;
        bool change;
    };
    Keys GetKeys() const;
    static Keys GetKeysAt(const CStaffRow& row, int number); // also where nothing is written
    CClef* FindStartClefCell() const;
    CClef* FindEndClefCell() const; // what the next measure changes to, before the barline
    CKeySig* FindKeySigCell() const;
    CMeter* FindMeterCell() const;
    // Layout: the start shows a clef where a system begins, and a key there and where it changes; the
    // end shows the clef that comes next. True when cells came, went or changed.
    bool UpdateClefCell(bool startsSystem);
    bool UpdateEndClefCell();
    bool UpdateKeySigCell(bool startsSystem);
    bool RemoveSignatures(); // where the staff is not shown
    // One for each change inside the measure.
    void RebuildMidMeasureClefCells();

    // ---- Positions and pitches ------------------------------------------------------------------
    int PositionToX(const CSlice& position) const; // absolute
    // No command uses TickToX.
    int TickToX(int tick) const; // absolute; beyond it: its edge
    int XToTick(int x) const;    // x from the measure's left edge
    // The pitch that a click on a staff step means: clef, key, octave lines, and accidentals before
    // it in the measure. No command uses these two.
    int GetPitchAtStaffPosition(const CSlice& slice, int step, bool searchOtherOctaves) const;
    int GetOctaveShiftAt(const CSlice& slice) const; // semitones

    // ---- As every notation object ---------------------------------------------------------------
    std::string GetTypeName() const override { return "Measure"; }
    CNotation* GetParent() const override; // the staff; null while not laid out
    CScore* GetScore() const override;
    CTrack* GetTrack() const override;
    CMeasure* GetMeasure() const override { return const_cast<CMeasure*>(this); }
    int GetMeasureNumber() const override { return GetNumber(); }
    CPoint GetOffset() const override;
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    bool ContainsDescendents() const override { return false; }
    void AccumulateSide(CAccumulateSide&) const override {}
    bool ForEachChild(ChildVisitor visit, CListDescendentInfo& walk) override;
    void Draw(CNotateDC& dc) override;
    bool GetKey(CNotationKey& key) const override;

private:
    void DrawBeatRuler(CNotateDC& dc) const;
    void CountCell(const CCell& cell, int change);

    bool m_restImplied = true;
    CStaffRow& m_row;
    CVerticalMeasure& m_column;
    std::vector<CCell*> m_cells; // by layer, then by time; owned
    int m_above = 0;             // how many cells are in layers above the staff body
    int m_inBody = 0;
    CChildList<CBeam> m_beams;
    CChildList<CTie> m_ties;
    CChildList<CTuplet> m_tuplets;
    CChildList<CFreeText> m_freeTexts;
};

// The pitch of a staff step, counted down from the top line, and the key's accidental on it.
struct CStaffPitch
{
    int pitch;
    AccidentalCode accidental;
};
// No command uses this.
CStaffPitch StaffPositionToPitch(ClefCode clef, const CKeyDef& key, int step);
}
