#include "engine/engrave/marks/EngraveOctave.h"

#include "engine/model/tracks/Track.h"
#include "platform/core/Archive.h"

#include <iterator>

namespace NE {
PERSISTENT_CLASS(CEngraveOctave, CEngraveSpanningObject, 513)

CEngraveOctave::CEngraveOctave(CUndoManager* undo, CTrackMeasure* measure, const CSlice& start,
                               int startOffset)
    : CEngraveSpanningObject(undo, measure, start, startOffset)
{
    Join(undo);
}

void CEngraveOctave::SetOctaveKind(CUndoManager* undo, int kind)
{
    if (kind == m_kind)
        return;
    InvalidateSpan(undo);
    m_kind = kind;
}

int CEngraveOctave::GetWrittenPitchShift() const
{
    constexpr int Shifts[] = { -12, 12, -24 };
    return m_kind < std::size(Shifts) ? Shifts[m_kind] : 0;
}

void CEngraveOctave::Serialize(CArchive& ar)
{
    CEngraveSpanningObject::Serialize(ar);
    ar.UInt16(m_kind);
}
}
