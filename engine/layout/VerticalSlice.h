#pragma once
#include "engine/model/values/Location.h"
#include "engine/model/values/MusicDefinitions.h"
#include "engine/notation/Notation.h"

#include <optional>
#include <vector>

namespace NE {
class CChordCell;
class CVerticalMeasure;
class CVerticalObject;

// One position of a measure, with everything that stands there in any staff. Horizontal spacing
// gives it its x, so that all staves line up. It owns barlines and spacers; cells belong to their
// measures.
class CVerticalSlice : public CNotation
{
    OBJECT_CLASS(CVerticalSlice)

public:
    ~CVerticalSlice() override;

    const CSlice& GetPosition() const { return m_position; }
    bool IsRealPosition() const { return m_position.IsRealPosition(); }
    CLocation GetLocation() const;
    CVerticalMeasure& GetVerticalMeasure() const { return m_measure; }

    const std::vector<CVerticalObject*>& GetObjects() const { return m_objects; }
    // Notes in one of the voices; without tied ones, only where some begin.
    bool HasSoundingChord(VoiceSet voices, bool skipTied) const; // No command uses this.

    // ---- Set by layout --------------------------------------------------------------------------
    int x = 0; // in the measure
    int durationSpace = 0, width = 0;
    // How far its cells reach from there. Measured when somebody asks, until layout places it anew.
    struct Extents
    {
        int left = 0, right = 0;
    };
    const Extents& GetExtents() const;
    mutable std::optional<Extents> extents;

    CNotation* GetParent() const override;
    CScore* GetScore() const override;
    CPoint GetOffset() const override { return { x, 0 }; }
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    // Up to half way to its neighbours.
    bool HitTest(CNotateDC& dc, CPoint point, CSize tolerance, CPoint position) const override;
    void AccumulateSide(CAccumulateSide&) const override {}
    bool ForEachChild(ChildVisitor visit, CListDescendentInfo& walk) override;

private:
    friend class CVerticalMeasure;
    friend class CVerticalObject;
    CVerticalSlice(CVerticalMeasure& measure, const CSlice& position);

    CSlice m_position;
    CVerticalMeasure& m_measure;
    std::vector<CVerticalObject*> m_objects;
};
}
