#include "engine/engrave/marks/EngraveBeamGroup.h"

#include "engine/model/Track.h"
#include "engine/model/TrackMeasureSliceVoice.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngraveBeamGroup, CEngrave, 513)

CEngraveBeamGroup::CEngraveBeamGroup(CUndoManager* undo, CTrackMeasureSliceVoice* voice)
    : CEngrave(undo)
{
    m_parent = voice;
    voice->AddEngrave(undo, this);
    InvalidateTrackMeasure(undo);
}

CEngraveBeamGroup::CEngraveBeamGroup(CUndoManager* undo, const CEngraveBeamGroup& source,
                                     CTrackMeasureSliceVoice* voice)
    : CEngraveBeamGroup(undo, voice)
{
    m_kind = source.m_kind;
    m_repeatCount = source.m_repeatCount;
    m_first = source.m_first;
    m_second = source.m_second;
}

void CEngraveBeamGroup::SetKind(CUndoManager* undo, Kind kind)
{
    PrepareToModify(undo);
    m_repeatCount = kind == TakeAway && m_kind == TakeAway ? m_repeatCount + 1 : 1;
    m_kind = kind;
}

void CEngraveBeamGroup::SetChords(CUndoManager* undo, const Chord& first, const Chord& second)
{
    PrepareToModify(undo);
    m_first = first;
    m_second = second;
}

void CEngraveBeamGroup::ScaleMeasurePosition(CUndoManager* undo, int a, int b)
{
    RecordChange(undo);
    for (CSlice* slice : { &m_first.slice, &m_second.slice })
        slice->Set(slice->numerator * b, slice->denominator * a, slice->offset);
}

void CEngraveBeamGroup::Chord::Serialize(CArchive& ar)
{
    ar.Ref(track);
    ar.Int16(measure);
    slice.Serialize(ar);
    ar.UInt16(voice);
}

void CEngraveBeamGroup::Serialize(CArchive& ar)
{
    CEngrave::Serialize(ar);
    m_first.Serialize(ar);
    m_second.Serialize(ar);
    ar.UInt16(m_kind);
    if (ar.From(404))
        ar.UInt16(m_repeatCount);
}
}
