#pragma once
#include "engine/model/values/Location.h"
#include "engine/model/values/MusicDefinitions.h"
#include "engine/notation/Notation.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace NE {
class CArticulation;
class CBeam;
class CBeamNode;
class CChordCell;
class CEngraveGraceNoteGroup;
class CNoteHead;
class COrnament;
class CTrackMeasureSlice;
class CTuplet;
class CVerticalMeasure;

// The notes of one voice at one position, with their stem, flags and ledger lines.
//
//     for (CNoteHead* head : CChain(chord->GetFirstNoteHead()))       from the highest
//
// Engraving sets the fields, in the order of its stages.
class CChord : public CNotation
{
    OBJECT_CLASS(CChord)

public:
    CChord(CChordCell& cell, int voice);
    ~CChord() override;

    CChordCell& GetCell() const { return m_cell; }
    int GetVoice() const { return m_voice; } // 0 single, 1 upper, 2 lower
    virtual bool IsRest() const { return false; }
    CNoteHead* GetFirstNoteHead() const { return m_firstHead; } // the highest
    CNoteHead* GetLastNoteHead() const;
    int GetNoteHeadCount() const; // No command uses this.
    CNoteHead* FindNoteHeadByPitch(int pitch) const;

    // ---- Set by engraving -----------------------------------------------------------------------
    enum StemDirection : std::uint8_t { Unset, Up, Down }; // unset counts as down
    enum Kind : std::uint8_t { Rest, Notes, GracePrincipal, TrailingGrace, LeadingGrace };
    static constexpr int NoDuration = -1;

    StemDirection stem = Unset;
    Kind kind = Rest;
    std::int8_t durationClass = 0; // -2 whole, -1 half, 0 quarter, 1 eighth ...
    std::uint8_t dots = 0;
    std::uint8_t headKind = 4;     // of heads that have none of their own
    std::uint8_t ornamentType = 1; // as CEngraveOrnament::Type; below 2: none
    std::uint8_t tremoloStrokes = 0;
    bool isTremoloPartner = false;      // the second of two chords
    std::int16_t xOffset = 0;           // of heads and stem, from the slice
    std::int16_t leadIn = 0;            // of grace notes before it: negative units
    std::int16_t trailingGrace = 0;     // length of grace notes after it
    ClefCode clef = ClefTreble;         // in force here
    std::int32_t duration = NoDuration; // units
    std::int32_t stemEnd = 0;           // y from the staff's top; a beam has its own
    CEngraveGraceNoteGroup* graceGroup = nullptr;

    bool IsGrace() const { return kind == TrailingGrace || kind == LeadingGrace; }
    bool IsStemUp() const { return stem == Up; }
    bool HasStem() const { return m_firstHead && durationClass >= -1; }
    int GetExtendedDuration() const { return duration + trailingGrace - leadIn; }
    void SetExtendedDuration(int units) { duration = leadIn + units - trailingGrace; }
    int GetBeamCount(bool ofBeam = false) const; // No command uses this.
    int GetStemEnd() const;                      // the beam's where it has one

    // ---- What belongs to it ---------------------------------------------------------------------
    CBeamNode* GetBeamNode() const { return m_beamNode; }
    CBeam* GetBeam() const;
    CTuplet* GetTuplet() const { return m_tuplet; }
    CArticulation* GetArticulation() const { return m_articulation; }
    COrnament* GetOrnament() const { return m_ornament; }

    // ---- Where and when -------------------------------------------------------------------------
    const CSlice& GetSlice() const;
    CLocation GetLocation() const; // in the track
    CLocation GetEndLocation() const;
    CVerticalMeasure& GetVerticalMeasure() const;
    CTrackMeasureSlice* GetTrackSlice() const;
    bool HasUntiedNote() const;
    CChord* GetFollowingRest() const;

    // ---- Geometry -------------------------------------------------------------------------------
    virtual int GetStemX(CNotateDC& dc) const; // in the measure
    // The same in pixels, exactly where the stem is drawn: positions are rounded on the page.
    virtual int GetStemDrawX(CNotateDC& dc) const;
    struct VerticalExtent
    {
        int top, bottom;            // from the staff's top line
        int extraAbove, extraBelow; // by marks and fingerings
    };
    struct ExtentOptions
    {
        bool staff = false, articulation = false, fingering = false;
        bool slanted = true; // the stem reaches its beam, as the layout of the line has placed it
    };
    virtual VerticalExtent GetVerticalExtent(CNotateDC& dc, ExtentOptions with) const;

    std::string GetTypeName() const override { return "Chord"; }
    CNotation* GetParent() const override;
    CPoint GetOffset() const override { return {}; }
    CRect GetInvalidateRect(CNotateDC& dc) const override;
    bool ForEachChild(ChildVisitor visit, CListDescendentInfo& walk) override;
    void Draw(CNotateDC& dc) override;
    void DeleteModelObject() override; // its notes
    bool GetKey(CNotationKey& key) const override;
    static CNotationKey MakeKey(CTrack* track, int measure, const CSlice& slice, int voice);

protected:
    VerticalExtent AddMarks(CNotateDC& dc, VerticalExtent extent, ExtentOptions with) const;
    int GetDrawX(CNotateDC& dc) const; // of its slice: pixels, in the measure

private:
    friend class CArticulation;
    friend class CBeamNode;
    friend class CChordCell;
    friend class CNoteHead;
    friend class COrnament;
    friend class CTuplet;

    int GetFlagCount() const { return m_beamNode ? 0 : durationClass; }
    // Calls function(step, otherSide) for each ledger line; the other side is that of displaced
    // heads.
    template <class Function>
    void ForEachLedgerLine(Function function) const;

    const std::uint8_t m_voice;
    CChordCell& m_cell;
    CNoteHead* m_firstHead = nullptr; // owned, as beam node and articulation
    CBeamNode* m_beamNode = nullptr;
    CTuplet* m_tuplet = nullptr;
    CArticulation* m_articulation = nullptr;
    COrnament* m_ornament = nullptr;
};

// A rest. Over a whole measure it stands in the middle.
class CRest : public CChord
{
    OBJECT_CLASS(CRest)

public:
    CRest(CChordCell& cell, int voice); // its step: by voice, for the lines of the staff
    ~CRest() override;

    std::int16_t step;
    bool wholeMeasure = false; // or the last measure of a collapsed run: a bar with a number

    bool IsRest() const override { return true; }
    int GetMiddleX(CNotateDC& dc) const; // of what is drawn, from the slice
    int GetStemX(CNotateDC& dc) const override;
    int GetStemDrawX(CNotateDC& dc) const override;
    VerticalExtent GetVerticalExtent(CNotateDC& dc, ExtentOptions with) const override;

    std::string GetTypeName() const override { return "Rest"; }
    // Deleting a rest lengthens the notes before it to the rest's end. If another rest comes before
    // it, nothing changes.
    void DeleteModelObject() override;
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    void AccumulateSide(CAccumulateSide& sides) const override;
    void Draw(CNotateDC& dc) override;

private:
    CRect GetGlyphRect(CNotateDC& dc) const;
    CChord* GetChordBefore() const; // of its voice
    // Of the measure, without signatures and barline.
    struct Span
    {
        int left, right;
    };
    Span GetFreeSpan(CNotateDC& dc) const;
    int GetWholeMeasureX(CNotateDC& dc) const; // of its middle, from the slice
    void DrawMultiRest(CNotateDC& dc) const;
};
}
