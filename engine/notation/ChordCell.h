#pragma once
#include "engine/model/values/MusicDefinitions.h"
#include "engine/notation/Cell.h"

namespace NE {
class CChord;
class CNoteHead;

// The chords and rests at one position of a staff: one of the single voice, or one of the upper and
// one of the lower voice.
class CChordCell : public CCell
{
    OBJECT_CLASS(CChordCell)

public:
    ~CChordCell() override;

    CChord* FindChord(int voice) const;
    CChord* const (&GetChords() const)[3] { return m_chords; } // by voice; null where there is none
    bool IsEmpty() const
    {
        return !m_chords[SingleVoice] && !m_chords[UpperVoice] && !m_chords[LowerVoice];
    }
    // From the top of the upper voice.
    std::vector<CNoteHead*> GetNoteHeads(bool skipTied = false) const;
    CNoteHead* FindNoteHeadAtStep(int step) const; // No command uses this.
    bool HasTieFromOtherSystem() const;
    bool HasNoteInVoices(VoiceSet voices, bool skipTied) const; // No command uses this.

    struct Extent
    {
        int top, bottom;
    };
    Extent GetVoicesVerticalExtent(CNotateDC& dc, bool withStaff) const;

    // Ties need room on both sides: to the next note, and from the clef at the start of a system.
    Sides GetSides(CNotateDC& dc) const override;
    void AccumulateSide(CAccumulateSide&) const override {}
    bool ForEachChild(ChildVisitor visit, CListDescendentInfo& walk) override;

private:
    friend class CChord;
    friend class CMeasure; // makes it: CMeasure::GetChordCell
    CChordCell(CMeasure& measure, const CSlice& position);
    CRect GetHeads(CNotateDC& dc) const;    // the box around all of them
    bool BeginsTremoloBetweenHeads() const; // whose bars need room before the next chord
    template <class Wanted>
    void AddTieRoom(CBlockRegion& side, int length, Wanted wanted) const;

    CChord* m_chords[3] = {}; // owned
};
}
