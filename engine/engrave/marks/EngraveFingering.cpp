#include "engine/engrave/marks/EngraveFingering.h"

#include "engine/engrave/marks/EngravingFilter.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngraveFingering, CTrackMeasureSliceEngrave, 513)

CEngraveFingering::CEngraveFingering(CUndoManager* undo, CTrackMeasureSlice* slice)
    : CTrackMeasureSliceEngrave(undo)
{
    JoinSlice(undo, slice);
}

void CEngraveFingering::SetPlacement(CUndoManager* undo, int placement)
{
    PrepareToModify(undo);
    m_placement = placement;
}

bool CEngraveFingering::IsHidden(const CStaffDescription&, const CEngravingFilter& filter) const
{
    return filter.fingeringsHidden;
}

void CEngraveFingering::Serialize(CArchive& ar)
{
    CTrackMeasureSliceEngrave::Serialize(ar);
    ar.UInt8(m_placement);
}
}
