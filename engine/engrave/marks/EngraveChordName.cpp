#include "engine/engrave/marks/EngraveChordName.h"

#include "engine/engrave/marks/EngravingFilter.h"

namespace NE {
PERSISTENT_CLASS(CEngraveChordName, CEngraveTextCell, 513)

CEngraveChordName::CEngraveChordName(CUndoManager* undo, CTrackMeasureSlice* slice)
    : CEngraveTextCell(undo, slice), m_adjusted(false)
{
}

void CEngraveChordName::SetAdjusted(CUndoManager* undo, bool adjusted)
{
    RecordChange(undo);
    m_adjusted = adjusted;
}

bool CEngraveChordName::IsHidden(const CStaffDescription&, const CEngravingFilter& filter) const
{
    return filter.chordNamesHidden;
}
}
