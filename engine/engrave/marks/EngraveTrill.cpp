#include "engine/engrave/marks/EngraveTrill.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/conductor/Conductor.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngraveTrill, CEngraveOrnament, 513)

CEngraveTrill::CEngraveTrill(CUndoManager* undo, CTrackMeasureSlice* slice, const CLocation& start,
                             const CLocation& end, bool wavyLine)
    : CEngraveOrnament(undo, start, end), m_wavyLine(wavyLine)
{
    JoinSlice(undo, slice);
}

void CEngraveTrill::SetWavyLine(CUndoManager* undo, bool on)
{
    RecordChange(undo);
    m_wavyLine = on;
    MarkSpanForEngraving(undo);
}

bool CEngraveTrill::SplitAt(CUndoManager* undo, const CLocation& location)
{
    CTrack* track = GetTrack();
    const CLocation edges[] = { GetStartLocation(), location, GetEndLocation() };
    for (int part = 0; part < 2; ++part) {
        CTrackMeasureSlice* slice = track->MakeSlice(undo, edges[part]);
        auto* trill = new CEngraveTrill(undo, slice, edges[part], edges[part + 1], m_wavyLine);
        trill->m_accidental = m_accidental;
        trill->SetInLowerVoice(undo, IsInLowerVoice());
    }
    Delete(undo);
    return true;
}

int CEngraveTrill::GetPrincipalPitch() const
{
    const CEngraveNote* note = FindSpanNote(false);
    return note ? note->GetPitch() : 60;
}

std::optional<CEngraveOrnament::AccidentalOptions> CEngraveTrill::GetAccidentalOptions() const
{
    return AccidentalOptions{ true, false, m_accidental, 16 };
}

void CEngraveTrill::SetAccidentals(CUndoManager* undo, int upper, int, bool apply)
{
    RecordChange(undo);
    m_accidental = upper;
    if (apply)
        ApplyAccidentals(undo);
}

void CEngraveTrill::Serialize(CArchive& ar)
{
    CEngraveOrnament::Serialize(ar);
    ar.UInt16(m_accidental);
    ar.UInt8(m_wavyLine);
}
}
