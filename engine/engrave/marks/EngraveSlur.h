#pragma once
#include "engine/engrave/marks/EngraveSpanningObject.h"

#include <memory>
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

    struct ControlPoint
    {
        std::int16_t offset = 0; // from the end point, to the right
        std::int16_t height = 0;

        bool operator==(const ControlPoint&) const = default;
    };
    ControlPoint GetEndpointAnchor(bool atStart) const
    {
        return atStart ? m_startControl : m_endControl;
    }
    void SetEndpointAnchor(CUndoManager* undo, bool atStart, ControlPoint point);
    bool IsAbove() const { return m_startControl.height < m_startHeight; }
    void SetAbove(CUndoManager* undo, bool above); // keeps the same distance from the notes

    // From the heights of the notes at both ends, where they are known.
    using Reference = std::optional<int>;
    struct Heights
    {
        int start, startControl, end, endControl;
    };
    Heights GetHeights(Reference start, Reference end) const;
    // No command uses UpdateAbsoluteHeights.
    void UpdateAbsoluteHeights(Reference start, Reference end); // records nothing
    void UpdateRelativeHeights(CUndoManager* undo, Reference start, Reference end);

    // Files before 483 hang the control points on places in the music. Once the whole song has been
    // read, this finds how far they are from the end points, as far apart as notes usually stand.
    void ConvertOldForm();

    bool LeadsToItsEnd() const override { return true; }
    void CreateNotation(CSystem& system) override;
    void Serialize(CArchive& archive) override;

private:
    struct OldControl
    {
        CLocation anchor;
        std::int16_t offset = 0;
    };
    struct OldForm
    {
        OldControl start, end;
    };
    struct RelativeHeights
    {
        std::int16_t aboveReference = 0;
        std::int16_t controlRise = 0;

        bool operator==(const RelativeHeights&) const = default;
    };
    void SerializeOldForm(CArchive& archive);

    ControlPoint m_startControl, m_endControl;
    RelativeHeights m_startRelative, m_endRelative;
    std::unique_ptr<OldForm> m_old; // while an old file is read

    UNDO_STATE(CEngraveSlur, CEngraveSpanningObject, m_startControl, m_endControl, m_startRelative,
               m_endRelative)
};
}
