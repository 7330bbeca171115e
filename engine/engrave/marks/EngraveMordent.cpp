#include "engine/engrave/marks/EngraveMordent.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/conductor/Conductor.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngraveMordent, CEngraveOrnament, 513)

CEngraveMordent::CEngraveMordent(CUndoManager* undo, CTrackMeasureSlice* slice,
                                 const CLocation& start, const CLocation& end, int type)
    : CEngraveOrnament(undo, start, end), m_type(type)
{
    JoinSlice(undo, slice);
}

void CEngraveMordent::SetOrnamentType(CUndoManager* undo, int type)
{
    RecordChange(undo);
    m_type = type;
}

int CEngraveMordent::GetPrincipalPitch() const
{
    const CEngraveNote* note = FindSpanNote(false);
    return note ? note->GetPitch() : 60;
}

std::optional<CEngraveOrnament::AccidentalOptions> CEngraveMordent::GetAccidentalOptions() const
{
    return AccidentalOptions{ m_type != MordentDown, m_type != MordentUp, m_accidental,
                              m_accidental };
}

void CEngraveMordent::SetAccidentals(CUndoManager* undo, int upper, int lower, bool apply)
{
    RecordChange(undo);
    m_accidental = m_type == MordentUp ? upper : lower;
    if (apply)
        ApplyAccidentals(undo);
}

void CEngraveMordent::Serialize(CArchive& ar)
{
    CEngraveOrnament::Serialize(ar);
    ar.UInt16(m_accidental);
    ar.UInt16(m_type);
    if (m_type != MordentUp && m_type != MordentDown)
        m_type = MordentUp;
}
}
