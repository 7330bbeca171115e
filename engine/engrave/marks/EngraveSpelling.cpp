#include "engine/engrave/marks/EngraveSpelling.h"

#include "engine/engrave/marks/EngravingFilter.h"

namespace NE {
PERSISTENT_CLASS(CEngraveSpelling, CEngraveTextCell, 513)

bool CEngraveSpelling::IsHidden(const CStaffDescription&, const CEngravingFilter& filter) const
{
    return filter.spellingsHidden;
}
}
