#include "engine/engrave/marks/EngraveBeamGroup.h"

#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackMeasureSliceVoice.h"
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

void CEngraveBeamGroup::CopyTo(CUndoManager* undo, CTrackMeasureSliceVoice* voice) const
{
    CTrack* const source = GetTrack();
    CTrack* const destination = voice->GetTrack();
    const CConductor& sourceConductor = *source->GetConductor();
    const CConductor& conductor = *destination->GetConductor();
    const auto* own = static_cast<const CTrackMeasureSliceVoice*>(GetParent());
    const int distance = conductor.LocationToTicks(voice->GetSlice()->GetLocation()) -
                         sourceConductor.LocationToTicks(own->GetSlice()->GetLocation());
    Chord first = GetFirstChord(), second = GetSecondChord();
    for (Chord* chord : { &first, &second }) {
        if (!chord->track)
            continue;
        if (chord->track == source)
            chord->track = destination;
        else if (source != destination)
            return;
        const CLocation there = conductor.TicksToLocation(
            sourceConductor.LocationToTicks(CLocation(chord->measure, chord->slice)) + distance);
        const int offset = chord->slice.offset;
        chord->measure = there.measure;
        chord->slice = there.slice;
        chord->slice.offset = offset;
    }
    auto* copy = new CEngraveBeamGroup(undo, voice);
    copy->m_kind = m_kind;
    copy->m_repeatCount = m_repeatCount;
    copy->NoteChords(first, second);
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
    NoteChords(first, second);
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
    if (ar.IsStoring()) {
        GetFirstChord().Serialize(ar);
        GetSecondChord().Serialize(ar);
    } else { // until FinishLoading
        m_first.Serialize(ar);
        m_second.Serialize(ar);
    }
    ar.UInt16(m_kind);
    if (ar.From(404))
        ar.UInt16(m_repeatCount);
}
}
