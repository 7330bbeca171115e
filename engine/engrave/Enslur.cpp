#include "engine/engrave/Enslur.h"

#include "engine/model/Conductr.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngraveSlur, CEngraveSpanningObject, 513)

CEngraveSlur::CEngraveSlur(CUndoManager* undo, CTrackMeasure* measure, const CSlice& start,
                           int startOffset)
    : CEngraveSpanningObject(undo, measure, start, startOffset)
{
    Join(undo);
}

CEngraveSlur::CEngraveSlur(CUndoManager* undo, const CEngraveSlur& source, CTrack& track,
                           int tickOffset)
    : CEngraveSpanningObject(undo, source, track, tickOffset),
      m_startControl(source.m_startControl), m_endControl(source.m_endControl),
      m_startRelative(source.m_startRelative), m_endRelative(source.m_endRelative),
      m_oldForm(source.m_oldForm), m_oldStart(source.m_oldStart), m_oldEnd(source.m_oldEnd)
{
    if (m_oldForm)
        for (OldEnd* end : { &m_oldStart, &m_oldEnd })
            end->anchor = track.GetConductor()->OffsetLocationByTicks(end->anchor, tickOffset);
    Join(undo);
}

CEngraveSlur* CEngraveSlur::CloneToTrack(CUndoManager* undo, CTrack& track, int tickOffset)
{
    return new CEngraveSlur(undo, *this, track, tickOffset);
}

CEngraveSlur* CTrackMeasure::AddEngraveSlur(CUndoManager* undo, const CSlice& position,
                                            int startHeight)
{
    auto* span = new CEngraveSlur(undo, this, position, 0);
    span->SetStartHeight(undo, startHeight);
    return span;
}

CEngraveSlur* CTrack::AddEngraveSlur(CUndoManager* undo, int index, const CSlice& position,
                                     int startHeight)
{
    CTrackMeasure* measure = GetTrackMeasure(index);
    return measure ? measure->AddEngraveSlur(undo, position, startHeight) : nullptr;
}

void CEngraveSlur::SetEndpointAnchor(CUndoManager* undo, bool atStart, ControlPoint point)
{
    RecordChange(undo);
    (atStart ? m_startControl : m_endControl) = point;
}

void CEngraveSlur::UpdateAbsoluteHeights(Reference start, Reference end)
{
    if (start) {
        m_startHeight = *start + m_startRelative.aboveReference;
        m_startControl.height = m_startHeight + m_startRelative.controlRise;
    }
    if (end) {
        m_endHeight = *end + m_endRelative.aboveReference;
        m_endControl.height = m_endHeight + m_endRelative.controlRise;
    }
}

void CEngraveSlur::UpdateRelativeHeights(Reference start, Reference end)
{
    const auto relative = [](int height, int reference, const ControlPoint& control) {
        return RelativeHeights{ static_cast<std::int16_t>(height - reference),
                                static_cast<std::int16_t>(control.height - height) };
    };
    if (start)
        m_startRelative = relative(m_startHeight, *start, m_startControl);
    if (end)
        m_endRelative = relative(m_endHeight, *end, m_endControl);
}

void CEngraveSlur::ShiftMeasures(CUndoManager* undo, int delta, int firstMoved)
{
    CEngraveSpanningObject::ShiftMeasures(undo, delta, firstMoved);
    m_oldEnd.anchor.measure += delta;
    if (m_oldStart.anchor.measure >= firstMoved)
        m_oldStart.anchor.measure += delta;
}

void CEngraveSlur::Serialize(CArchive& ar)
{
    CEngraveSpanningObject::Serialize(ar);
    if (ar.From(483)) {
        for (ControlPoint* point : { &m_startControl, &m_endControl }) {
            ar.Int16(point->offset);
            ar.Int16(point->height);
        }
        ar.Int16(m_startRelative.aboveReference);
        ar.Int16(m_endRelative.aboveReference);
        ar.Int16(m_startRelative.controlRise);
        ar.Int16(m_endRelative.controlRise);
        return;
    }
    SerializeOldEnd(ar, m_oldStart, m_startControl);
    SerializeOldEnd(ar, m_oldEnd, m_endControl);
    if (ar.IsLoading()) {
        m_oldForm = true;
        m_startRelative = { 0, static_cast<std::int16_t>(m_startControl.height - m_startHeight) };
        m_endRelative = { 0, static_cast<std::int16_t>(m_endControl.height - m_endHeight) };
    }
}

void CEngraveSlur::SerializeOldEnd(CArchive& ar, OldEnd& end, ControlPoint& point)
{
    end.anchor.Serialize(ar);
    ar.Int16(end.value);
    ar.Int16(point.height);
}
}
