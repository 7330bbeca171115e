#include "engine/engrave/marks/EngraveSpelling.h"

#include "engine/engrave/EngravingFilter.h"

namespace NE {
PERSISTENT_CLASS(CEngraveSpelling, CEngraveTextCell, 513)

CEngraveSpelling* CEngraveSpelling::CloneToSlice(CUndoManager* undo, CTrackMeasureSlice* slice)
{
    auto* clone = new CEngraveSpelling(undo, slice);
    clone->CopyTextFrom(*this);
    return clone;
}

bool CEngraveSpelling::IsHidden(const CStaffDescription&, const CEngravingFilter& filter) const
{
    return filter.spellingsHidden;
}
}
