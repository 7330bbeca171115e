#include "engine/engrave/marks/EngraveChordName.h"

#include "engine/engrave/EngravingFilter.h"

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

CEngraveChordName* CEngraveChordName::CloneToSlice(CUndoManager* undo, CTrackMeasureSlice* slice)
{
    auto* clone = new CEngraveChordName(undo, slice);
    clone->CopyTextFrom(*this);
    clone->m_adjusted = m_adjusted;
    return clone;
}

bool CEngraveChordName::IsHidden(const CStaffDescription&, const CEngravingFilter& filter) const
{
    return filter.chordNamesHidden;
}
}
