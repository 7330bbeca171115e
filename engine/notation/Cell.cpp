#include "engine/notation/Cell.h"

#include "engine/engrave/marks/Engrave.h"
#include "engine/layout/BlockRegion.h"
#include "engine/layout/System.h"
#include "engine/layout/VerticalSlice.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/notation/Measure.h"
#include "engine/notation/NotationPtr.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"
#include "engine/notation/StaffRow.h"
#include "engine/notation/VerticalMeasure.h"

namespace NE {

TRANSIENT_CLASS(CCell, CVerticalObject)

CCell::CCell(CMeasure& measure, const CSlice& position, int layer)
    : CVerticalObject(measure.GetVerticalMeasure().GetSlice(position)),
      m_layer(static_cast<std::uint8_t>(layer)), m_measure(measure)
{
    measure.AddCell(*this);
}

CCell::~CCell() { m_measure.RemoveCell(*this); }

void CCell::SetLayer(int layer)
{
    m_measure.RemoveCell(*this);
    m_layer = static_cast<std::uint8_t>(layer);
    m_measure.AddCell(*this);
}

CTrack* CCell::GetTrack() const { return m_measure.GetTrack(); }

CStaff* CCell::GetHighestStaff() const
{
    const CSystem* system = GetVerticalMeasure().system;
    CStaff* highest = system ? system->GetFirstVisibleStaff() : nullptr;
    return highest ? highest : GetStaff();
}

CPoint CCell::GetOffset() const
{
    const CStaff* staff = GetShownStaff();
    return { 0, staff ? staff->GetTop() + staff->layerOffset[m_layer] : 0 };
}

bool CCell::GetKey(CNotationKey& key) const
{
    key.notationClass = &GetRuntimeClass();
    key.track = GetTrack();
    key.measure = GetMeasureNumber();
    key.slice = GetSlicePosition();
    key.value = GetLayer();
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        CMeasure* measure = score.FindMeasure(k.track, k.measure);
        return measure ? measure->FindCell(k.value, k.slice, k.notationClass) : nullptr;
    };
    return true;
}

// ---- Horizontal spacing -------------------------------------------------------------------------

int CCell::GetSpacingBand() const
{
    constexpr int BandHeight = 20000; // 300 staff spaces: no layer is higher
    return (m_measure.GetRow().GetIndex() * Layers + m_layer) * BandHeight;
}

CCell::Sides CCell::GetSides(CNotateDC& dc) const
{
    Sides sides;
    AccumulateHorizontalSides(*this, dc, &sides.left, &sides.right, { 0, GetSpacingBand() });
    return sides;
}

// ---- Vertical stacking --------------------------------------------------------------------------

void CCell::StackInLayer(CNotateDC& dc, CBlockRegion& top, CBlockRegion& bottom) const
{
    AccumulateVerticalSides(*this, dc, &top, &bottom, { GetXInSystem(), 0 });
}

CMeasure* FindMeasureToShow(const CTrackMeasureSliceEngrave& mark, const CScore& score)
{
    if (FindNotationOf(mark, score))
        return nullptr;
    const CTrackMeasureSlice* slice = mark.GetSlice();
    CStaffRow* row = score.FindRow(slice->GetTrack());
    if (slice->GetTrack()->IsConductor())
        for (auto& other : score.GetRows())
            if (!row || row->IsConductor())
                row = other.get();
    return row ? row->GetMeasure(slice->GetLocation().measure) : nullptr;
}
}
