#include "engine/engrave/marks/EngraveUpbeat.h"

#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngraveUpbeat, CEngrave, 513)

void CEngraveUpbeat::Serialize(CArchive& ar)
{
    CEngrave::Serialize(ar);
    ar.UInt16(m_firstValue);
    m_firstPosition.Serialize(ar);
    ar.UInt16(m_secondValue);
    m_secondPosition.Serialize(ar);
}
}
