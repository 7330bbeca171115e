#include "engine/engrave/marks/Engrave.h"

#include "engine/model/Song.h"
#include "engine/model/events/Event.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackMeasure.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngrave, CUndoObj, 513)
PERSISTENT_CLASS(CEngraveManyToOneEvent, CEngrave, 513)
PERSISTENT_CLASS(CTrackMeasureSliceEngrave, CEngrave, 513)

// ---- CEngrave -----------------------------------------------------------------------------------

CTrackMeasure* CEngrave::GetTrackMeasure() const
{
    ENGINE_ASSERT(m_parent, "engrave");
    return m_parent->FindTrackMeasure();
}

CTrack* CEngrave::GetTrack() const
{
    CTrackMeasure* measure = GetTrackMeasure();
    return measure ? measure->GetTrack() : nullptr;
}

CSong* CEngrave::GetSong() const
{
    CTrack* track = GetTrack();
    return track ? track->GetSong() : nullptr;
}

CConductor* CEngrave::GetConductor() const
{
    CTrack* track = GetTrack();
    return track ? track->GetConductor() : nullptr;
}

int CEngrave::GetMeasureIndex() const
{
    const CTrackMeasure* measure = m_parent ? m_parent->FindTrackMeasure() : nullptr;
    return measure ? measure->GetMeasureIndex() : 0;
}

void CEngrave::SetParent(CUndoManager* undo, CTrackPosition* parent)
{
    RecordChange(undo);
    InvalidateTrackMeasure(undo);
    if (m_parent)
        m_parent->RemoveEngrave(undo, this);
    m_parent = nullptr;
    if (parent)
        parent->AddEngrave(undo, this);
    m_parent = parent;
    InvalidateTrackMeasure(undo);
}

void CEngrave::SetParentPointer(CUndoManager* undo, CTrackPosition* parent)
{
    RecordChange(undo);
    m_parent = parent;
}

void CEngrave::InvalidateTrackMeasure(CUndoManager* undo)
{
    if (CTrackMeasure* measure = m_parent ? m_parent->FindTrackMeasure() : nullptr)
        measure->SetNeedsEngraving(undo);
}

void CEngrave::PrepareToModify(CUndoManager* undo)
{
    InvalidateTrackMeasure(undo);
    RecordChange(undo);
}

void CEngrave::Delete(CUndoManager* undo, bool removeFromOwner)
{
    InvalidateTrackMeasure(undo);
    UnlinkNotation();
    if (removeFromOwner && m_parent)
        m_parent->RemoveEngrave(undo, this);
    DeleteUndoable(undo);
}

void CEngrave::OnUndoStateChange(UndoneTo)
{
    if (m_parent)
        m_parent->InvalidateMeasure();
}

void CEngrave::DeleteThis()
{
    UnlinkNotation();
    delete this;
}

void CEngrave::UnlinkNotation()
{
    if (m_notation)
        UnlinkFromEngrave(*m_notation);
    m_notation = nullptr;
}

int CEngrave::TranslateFontIndex(const CEngrave& source, int index) const
{
    CSong* to = GetSong();
    CSong* from = source.GetSong();
    if (index == 0 || to == from || !to || !from)
        return index;
    return to->GetFonts().CopyFontIndexFrom(index, from->GetFonts());
}

void CEngrave::Serialize(CArchive& ar) { ar.Ref(m_parent); }

// ---- CEngraveManyToOneEvent ---------------------------------------------------------------------

CEngraveManyToOneEvent::CEngraveManyToOneEvent(CUndoManager* undo, CEventOneToManyEngrave* event)
    : CEngrave(undo)
{
    if (event)
        CEngraveManyToOneEvent::AttachToEvent(undo, event);
}

void CEngraveManyToOneEvent::AttachToEvent(CUndoManager* undo, CEventOneToManyEngrave* event)
{
    LinkBetween(undo, event, nullptr, event->GetFirstEngrave());
}

void CEngraveManyToOneEvent::LinkBetween(CUndoManager* undo, CEventOneToManyEngrave* event,
                                         CEngraveManyToOneEvent* previous,
                                         CEngraveManyToOneEvent* next)
{
    ENGINE_ASSERT(!m_nextPiece && !m_previousPiece, "engrave");
    RecordChange(undo);
    m_event = event;
    m_previousPiece = previous;
    m_nextPiece = next;
    if (previous) {
        previous->RecordChange(undo);
        previous->m_nextPiece = this;
    } else {
        event->RecordChange(undo);
        event->SetFirstEngrave(this);
    }
    if (next) {
        next->RecordChange(undo);
        next->m_previousPiece = this;
    }
}

void CEngraveManyToOneEvent::DetachFromEvent(CUndoManager* undo, bool deleteEmptyEvent)
{
    if (!m_event)
        return;
    RecordChange(undo);
    CEventOneToManyEngrave* event = m_event;
    if (m_previousPiece) {
        m_previousPiece->RecordChange(undo);
        m_previousPiece->m_nextPiece = m_nextPiece;
    } else {
        ENGINE_ASSERT(event->GetFirstEngrave() == this, "engrave");
        event->RecordChange(undo);
        event->SetFirstEngrave(m_nextPiece);
    }
    if (m_nextPiece) {
        m_nextPiece->RecordChange(undo);
        m_nextPiece->m_previousPiece = m_previousPiece;
    }
    m_event = nullptr;
    m_nextPiece = m_previousPiece = nullptr;

    // Last: the event, which would delete its pieces in turn, does not know this one any more.
    if (deleteEmptyEvent && !event->GetFirstEngrave())
        event->Delete(undo);
}

void CEngraveManyToOneEvent::Delete(CUndoManager* undo, bool removeFromOwner)
{
    DetachFromEvent(undo, true);
    CEngrave::Delete(undo, removeFromOwner);
}

void CEngraveManyToOneEvent::Serialize(CArchive& ar)
{
    CEngrave::Serialize(ar);
    ar.Ref(m_event);
    ar.Ref(m_nextPiece);
    ar.Ref(m_previousPiece);
}

// ---- CTrackMeasureSliceEngrave ------------------------------------------------------------------

CTrackMeasureSlice* CTrackMeasureSliceEngrave::GetSlice() const
{
    return As<CTrackMeasureSlice>(m_parent);
}

const CSlice& CTrackMeasureSliceEngrave::GetPosition() const { return GetSlice()->GetPosition(); }

CTrackMeasureSliceEngrave* CTrackMeasureSliceEngrave::CloneToSlice(CUndoManager* undo,
                                                                   CTrackMeasureSlice* slice)
{
    auto* clone = static_cast<CTrackMeasureSliceEngrave*>(MakeCopy(undo));
    clone->JoinSlice(undo, slice);
    clone->TranslateFontsOf(*this);
    return clone;
}

void CTrackMeasureSliceEngrave::CreateNotation(CUndoManager*, CScore*) { ENGINE_FAIL("engrave"); }

void CTrackMeasureSliceEngrave::JoinSlice(CUndoManager* undo, CTrackMeasureSlice* slice)
{
    m_parent = slice;
    slice->AddEngrave(undo, this);
    InvalidateTrackMeasure(undo);
}
}
