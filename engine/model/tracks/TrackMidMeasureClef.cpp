#include "engine/model/tracks/TrackMidMeasureClef.h"

#include "engine/model/tracks/TrackMeasure.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CTrackMidMeasureClef, CTrackPosition, 513)

CTrackMidMeasureClef::CTrackMidMeasureClef(CUndoManager* undo, const CSlice& position,
                                           ClefCode clef, CTrackMeasure* measure)
    : CTrackPosition(undo, measure), m_position(position), m_clef(clef)
{
    m_position.offset = CSlice::MidMeasureClefOffset;
    measure->AddChild(undo, this);
}

ClefCode MendLoadedClef(ClefCode clef)
{
    switch (clef) {
    case ClefNone:
    case ClefPercussion:
    case ClefBass:
    case ClefTenor:
    case ClefAlto:
    case ClefTreble:
    case ClefTreble8Up:
    case ClefTreble8Down: return clef;
    }
    return ClefTreble;
}

void CTrackMidMeasureClef::Serialize(CArchive& archive)
{
    CTrackPosition::Serialize(archive);
    m_position.Serialize(archive);
    archive.UInt16(m_clef);
    m_clef = MendLoadedClef(m_clef);
    archive.Ref(m_next);
    archive.Ref(m_previous);
}

void CTrackMidMeasureClef::SetClef(CUndoManager* undo, ClefCode clef)
{
    RecordChange(undo);
    m_clef = clef;
    GetTrackMeasure()->SetNeedsEngraving(undo);
}

void CTrackMidMeasureClef::ScaleMeasurePositions(CUndoManager* undo, int a, int b)
{
    RecordChange(undo);
    m_position.Set(m_position.numerator * b, m_position.denominator * a, m_position.offset);
}
}
