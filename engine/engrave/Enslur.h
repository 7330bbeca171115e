#pragma once
#include "engine/engrave/Enspan.h"

#include <optional>

namespace NE {

// A slur: the two end points are the span's heights and offsets; each end has a control point that
// bends the curve. The heights relative to the notes are kept too, so that the slur follows them.
class CEngraveSlur : public CEngraveSpanningObject
{
    OBJECT_CLASS(CEngraveSlur)

public:
    explicit CEngraveSlur(CUndoManager* undo = nullptr) : CEngraveSpanningObject(undo) {}
    CEngraveSlur(CUndoManager* undo, CTrackMeasure* measure, const CSlice& start, int startOffset);
    CEngraveSlur(CUndoManager* undo, const CEngraveSlur& source, CTrack& track, int tickOffset);

    struct ControlPoint
    {
        std::int16_t offset = 0; // from the end point, to the right
        std::int16_t height = 0;
    };
    ControlPoint GetEndpointAnchor(bool atStart) const
    {
        return atStart ? m_startControl : m_endControl;
    }
    void SetEndpointAnchor(CUndoManager* undo, bool atStart, ControlPoint point);
    // Above the notes.
    bool IsCurveFlipped() const { return m_startControl.height < m_startHeight; }

    // From the heights of the notes at both ends, where they are known. Neither records.
    using Reference = std::optional<int>;
    void UpdateAbsoluteHeights(Reference start, Reference end);
    void UpdateRelativeHeights(Reference start, Reference end);

    // Slurs of old files find their control points when they are first laid out; true when it did.
    bool ConvertOldForm(CSystem& system, CNotateDC& dc);

    void ShiftMeasures(CUndoManager* undo, int delta, int firstMoved) override;

    CEngraveSlur* CloneToTrack(CUndoManager* undo, CTrack& track, int tickOffset) override;
    void Serialize(CArchive& archive) override;

private:
    // The form of old files: control points by place in the music.
    struct OldEnd
    {
        CLocation anchor;
        std::int16_t value = 0;
    };
    struct RelativeHeights
    {
        std::int16_t aboveReference = 0;
        std::int16_t controlRise = 0;
    };
    void SerializeOldEnd(CArchive& archive, OldEnd& end, ControlPoint& point);

    ControlPoint m_startControl, m_endControl;
    RelativeHeights m_startRelative, m_endRelative;
    bool m_oldForm = false;
    OldEnd m_oldStart, m_oldEnd;

    UNDO_STATE(CEngraveSlur, CEngraveSpanningObject, m_startControl, m_endControl, m_startRelative,
               m_endRelative, m_oldStart, m_oldEnd)
};
}
