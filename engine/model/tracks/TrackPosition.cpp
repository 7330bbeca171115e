#include "engine/model/tracks/TrackPosition.h"

#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackMeasure.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CTrackPosition, CUndoObj, 513)

void CTrackPosition::Serialize(CArchive& archive) { archive.Ref(m_parent); }

CTrackMeasure* CTrackPosition::GetTrackMeasure() const
{
    CTrackMeasure* measure = FindTrackMeasure();
    ENGINE_ASSERT(measure, "TRACKPOS");
    return measure;
}

CTrack* CTrackPosition::GetTrack() const
{
    const CTrackMeasure* measure = FindTrackMeasure();
    return measure ? measure->GetOwningTrack() : nullptr;
}

CSong* CTrackPosition::GetSong() const
{
    const CTrack* track = GetTrack();
    return track ? track->GetSong() : nullptr;
}

CUndoManager* CTrackPosition::GetUndoManager() const
{
    const CTrack* track = GetTrack();
    return track ? track->GetUndoManager() : nullptr;
}

void CTrackPosition::DeletePosition(CUndoManager* undo, bool detach)
{
    InvalidateMeasure();
    DeleteContents(undo);
    if (detach && m_parent)
        m_parent->RemoveChild(undo, this);
    DeleteUndoable(undo);
}

void CTrackPosition::DetachFromParent(CUndoManager* undo)
{
    if (!m_parent)
        return;
    m_parent->RemoveChild(undo, this);
    RecordChange(undo);
    m_parent = nullptr;
}

void CTrackPosition::AddChild(CUndoManager*, CTrackPosition*) { ENGINE_FAIL("TRACKPOS"); }
void CTrackPosition::RemoveChild(CUndoManager*, CTrackPosition*) { ENGINE_FAIL("TRACKPOS"); }
void CTrackPosition::AddEngrave(CUndoManager*, CEngrave*) { ENGINE_FAIL("TRACKPOS"); }
bool CTrackPosition::RemoveEngrave(CUndoManager*, CEngrave*) { ENGINE_FAIL("TRACKPOS"); }

void CTrackPosition::InvalidateMeasure() const
{
    const CTrackMeasure* measure = FindTrackMeasure();
    if (measure && measure->GetArray())
        measure->GetArray()->NeedEngraving().Set(measure->GetMeasureIndex());
}
}
