#pragma once
#include "engine/notation/VerticalObject.h"

#include <cstdint>

namespace NE {
class CTrackMeasureSliceEngrave;

// What stands at one position of one staff: a chord cell, a clef, a meter, a lyric. It belongs to
// its measure, which deletes it, and stands in the slice of its position.
//
// Each has a layer. The layers of a staff are stacked around the staff body, so that no object runs
// into another: lower numbers above, higher ones below.
//
// A new mark is shown by a class with a layer and a Draw, and the mark's CreateNotation beside it:
//
//     CBreath::CBreath(CMeasure& measure, const CSlice& position, CEngraveBreath& engrave)
//         : CCell(measure, position, DynamicsAbove)
//     {
//         LinkToEngrave(&engrave);
//     }
//     void CBreath::Draw(CNotateDC& dc) { dc.DrawGlyph(0, 0, Comma, GetStateFlags()); }
//     void CEngraveBreath::CreateNotation(CUndoManager*, CScore* score)
//     {
//         ShowMark<CBreath>(*this, *score);
//     }
class CCell : public CVerticalObject
{
    OBJECT_CLASS(CCell)

public:
    enum Layer {
        FreeDynamics = 0,
        RehearsalMarks = 2,
        Tempos = 3,
        Endings = 4, // not cells
        SoundChanges = 6,
        ChordNames = 7,
        DynamicsAbove = 8,
        OctaveLinesAbove = 9, // not cells, like all signs that span several positions
        StaffBody = 10, // chords, clefs, key signatures, meters, fingerings, dynamics at notes
        OctaveLinesBelow = 11,
        Spellings = 12,
        Lyrics = 13,
        PedalMarks = 14,
        DynamicsBelow = 15,
        DynamicsLowest = 16,
        Layers
    };

    ~CCell() override;

    bool IsCell() const override { return true; }
    int GetLayer() const { return m_layer; }
    CMeasure* GetMeasure() const override { return &m_measure; }
    CTrack* GetTrack() const override;
    // Returns the staff at which the cell is shown: its own, or the highest visible staff for marks
    // that apply to all staves. Null while not laid out.
    virtual CStaff* GetShownStaff() const { return GetStaff(); }
    // Includes the offset of the layer and the top of that staff.
    CPoint GetOffset() const override;
    bool GetKey(CNotationKey& key) const override;

    Sides GetSides(CNotateDC& dc) const override;
    // Vertical stacking: adds its outline, at its x in the system, to the skylines of its layer.
    virtual void StackInLayer(CNotateDC& dc, CBlockRegion& top, CBlockRegion& bottom) const;

protected:
    CCell(CMeasure& measure, const CSlice& position, int layer);
    CStaff* GetHighestStaff() const;
    void SetLayer(int layer);
    // Keeps staves and layers apart in the profile of horizontal spacing.
    int GetSpacingBand() const;

private:
    friend class CMeasure;

    std::uint8_t m_layer;
    CMeasure& m_measure;
};

// Makes the cell that shows a mark in its staff, unless the score shows it already. Marks of the
// conductor belong to the first other staff.
CMeasure* FindMeasureToShow(const CTrackMeasureSliceEngrave& mark, const CScore& score);
template <class Cell, class Mark>
void ShowMark(Mark& mark, const CScore& score)
{
    if (CMeasure* measure = FindMeasureToShow(mark, score))
        new Cell(*measure, mark.GetPosition(), mark);
}
}
