#include "engine/engrave/marks/EngraveTurn.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/conductor/Conductor.h"
#include "platform/core/Archive.h"

#include <cstdlib>

namespace NE {
PERSISTENT_CLASS(CEngraveTurn, CEngraveOrnament, 513)

CEngraveTurn::CEngraveTurn(CUndoManager* undo, CTrackMeasureSlice* slice, const CLocation& start,
                           const CLocation& end, int type)
    : CEngraveOrnament(undo, start, end), m_type(type)
{
    JoinSlice(undo, slice);
}

void CEngraveTurn::SetOrnamentType(CUndoManager* undo, int type)
{
    RecordChange(undo);
    m_type = type;
}

int CEngraveTurn::GetPrincipalPitch() const
{
    const CEngraveNote* note = GetPrincipalNote();
    return note ? note->GetPitch() : 60;
}

// A turn at the note may begin under a higher note of its chord, which is no part of the turn.
bool CEngraveTurn::AcceptsPitch(int pitch) const
{
    return m_type != TurnAtNote || std::abs(pitch - GetPrincipalPitch()) <= 2;
}

// A turn at the note opens with the upper neighbour: that one goes too.
bool CEngraveTurn::DeletePerformanceNote(CUndoManager* undo, CEngraveNote& note,
                                         const CEngraveNote* principal)
{
    if (m_type == TurnAtNote && principal && note.IsAttack() && IsInVoiceOf(note) &&
        note.GetLocation() == GetStartLocation()) {
        const int interval = note.GetPitch() - principal->GetPitch();
        if (interval == 1 || interval == 2) {
            note.DeleteNote(undo);
            return true;
        }
    }
    return CEngraveOrnament::DeletePerformanceNote(undo, note, principal);
}

std::optional<CEngraveOrnament::AccidentalOptions> CEngraveTurn::GetAccidentalOptions() const
{
    return AccidentalOptions{ true, true, m_upperAccidental, m_lowerAccidental };
}

void CEngraveTurn::SetAccidentals(CUndoManager* undo, int upper, int lower, bool apply)
{
    RecordChange(undo);
    m_upperAccidental = upper;
    m_lowerAccidental = lower;
    if (apply)
        ApplyAccidentals(undo);
}

void CEngraveTurn::Serialize(CArchive& ar)
{
    CEngraveOrnament::Serialize(ar);
    ar.UInt16(m_upperAccidental);
    ar.UInt16(m_lowerAccidental);
    ar.UInt16(m_type);
    if (m_type != TurnAtNote && m_type != TurnAfterNote)
        m_type = TurnAtNote;
}
}
