#include "engine/engrave/marks/EngraveSlur.h"

#include "engine/model/conductor/Conductor.h"
#include "platform/core/Archive.h"

#include <algorithm>

namespace NE {
PERSISTENT_CLASS(CEngraveSlur, CEngraveSpanningObject, 513)

CEngraveSlur::CEngraveSlur(CUndoManager* undo, CTrackMeasure* measure, const CSlice& start,
                           int startOffset)
    : CEngraveSpanningObject(undo, measure, start, startOffset)
{
    Join(undo);
}

void CEngraveSlur::SetEndpointAnchor(CUndoManager* undo, bool atStart, ControlPoint point)
{
    ControlPoint& control = atStart ? m_startControl : m_endControl;
    if (point == control)
        return;
    InvalidateSpan(undo);
    control = point;
}

void CEngraveSlur::SetAbove(CUndoManager* undo, bool above)
{
    if (above == IsAbove())
        return;
    InvalidateSpan(undo);
    m_startControl.height = 2 * m_startHeight - m_startControl.height;
    m_endControl.height = 2 * m_endHeight - m_endControl.height;
    for (RelativeHeights* relative : { &m_startRelative, &m_endRelative })
        *relative = { static_cast<std::int16_t>(-relative->aboveReference),
                      static_cast<std::int16_t>(-relative->controlRise) };
}

CEngraveSlur::Heights CEngraveSlur::GetHeights(Reference start, Reference end) const
{
    Heights heights{ m_startHeight, m_startControl.height, m_endHeight, m_endControl.height };
    if (start) {
        heights.start = *start + m_startRelative.aboveReference;
        heights.startControl = heights.start + m_startRelative.controlRise;
    }
    if (end) {
        heights.end = *end + m_endRelative.aboveReference;
        heights.endControl = heights.end + m_endRelative.controlRise;
    }
    return heights;
}

void CEngraveSlur::UpdateAbsoluteHeights(Reference start, Reference end)
{
    const Heights heights = GetHeights(start, end);
    m_startHeight = heights.start;
    m_startControl.height = heights.startControl;
    m_endHeight = heights.end;
    m_endControl.height = heights.endControl;
}

void CEngraveSlur::UpdateRelativeHeights(CUndoManager* undo, Reference start, Reference end)
{
    const auto update = [&](RelativeHeights& relative, int height, Reference reference,
                            const ControlPoint& control) {
        if (!reference)
            return;
        const RelativeHeights now{ static_cast<std::int16_t>(height - *reference),
                                   static_cast<std::int16_t>(control.height - height) };
        if (now == relative)
            return;
        InvalidateSpan(undo);
        relative = now;
    };
    update(m_startRelative, m_startHeight, start, m_startControl);
    update(m_endRelative, m_endHeight, end, m_endControl);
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
    SerializeOldForm(ar);
}

void CEngraveSlur::SerializeOldForm(CArchive& ar)
{
    OldForm old;
    if (!ar.IsLoading()) {
        const auto offset = [](int fromEnd, int ofEnd) {
            return static_cast<std::int16_t>(fromEnd + ofEnd);
        };
        old.start = { GetStartLocation(), offset(m_startControl.offset, m_startOffset) };
        old.end = { GetEndLocation(), offset(m_endControl.offset, m_endOffset) };
    }
    old.start.anchor.Serialize(ar);
    ar.Int16(old.start.offset);
    ar.Int16(m_startControl.height);
    old.end.anchor.Serialize(ar);
    ar.Int16(old.end.offset);
    ar.Int16(m_endControl.height);
    if (ar.IsLoading()) {
        m_startRelative = { 0, static_cast<std::int16_t>(m_startControl.height - m_startHeight) };
        m_endRelative = { 0, static_cast<std::int16_t>(m_endControl.height - m_endHeight) };
        m_old = std::make_unique<OldForm>(old);
    }
}

void CEngraveSlur::ConvertOldForm()
{
    if (!m_old)
        return;
    const CConductor& conductor = *GetConductor();
    const auto fromEnd = [&](const OldControl& control, const CLocation& end, int endOffset) {
        constexpr std::int64_t QuarterTicks = 480, QuarterWidth = 200;
        const std::int64_t ticks =
            conductor.LocationToTicks(control.anchor) - conductor.LocationToTicks(end);
        const std::int64_t offset =
            ticks * QuarterWidth / QuarterTicks + control.offset - endOffset;
        return static_cast<std::int16_t>(std::clamp<std::int64_t>(offset, INT16_MIN, INT16_MAX));
    };
    m_startControl.offset = fromEnd(m_old->start, GetStartLocation(), m_startOffset);
    m_endControl.offset = fromEnd(m_old->end, GetEndLocation(), m_endOffset);
    m_old.reset();
}
}
