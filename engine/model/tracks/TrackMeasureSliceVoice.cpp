#include "engine/model/tracks/TrackMeasureSliceVoice.h"

#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/engrave/marks/EngraveBeamGroup.h"
#include "engine/model/tracks/TrackMeasure.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

#include <utility>

namespace NE {
PERSISTENT_CLASS(CTrackMeasureSliceVoice, CTrackPosition, 513)

CTrackMeasureSliceVoice::CTrackMeasureSliceVoice(CUndoManager* undo, int voice,
                                                 CTrackMeasureSlice* slice)
    : CTrackPosition(undo, slice), m_voice(static_cast<std::uint8_t>(voice))
{
    slice->AddChild(undo, this);
}

CTrackMeasureSliceVoice::CTrackMeasureSliceVoice(CUndoManager* undo,
                                                 const CTrackMeasureSliceVoice& source,
                                                 CTrackMeasureSlice* slice)
    : CTrackPosition(undo, slice), m_collapsedTieLength(source.m_collapsedTieLength),
      m_voice(source.m_voice), m_occupied(source.m_occupied),
      m_restPlacement(source.m_restPlacement)
{
    slice->AddChild(undo, this);
    // Both put themselves into this record.
    if (source.m_beamGroup)
        source.m_beamGroup->CopyTo(undo, this);
    if (source.m_articulation)
        new CEngraveArticulation(undo, *source.m_articulation, this);
}

void CTrackMeasureSliceVoice::Serialize(CArchive& ar)
{
    CTrackPosition::Serialize(ar);
    ar.UInt16(m_voice);
    ar.Ref(m_beamGroup);
    ar.Ref(m_articulation);
    if (ar.From(412)) {
        ar.UInt8(m_occupied);
        ar.UInt8(m_restPlacement);
    }
    if (ar.From(469))
        ar.UInt16(m_collapsedTieLength);
}

CTrackMeasureSlice* CTrackMeasureSliceVoice::GetSlice() const
{
    auto* slice = As<CTrackMeasureSlice>(m_parent);
    ENGINE_ASSERT(slice, "Trmsslvc");
    return slice;
}

void CTrackMeasureSliceVoice::SetVoice(CUndoManager* undo, int voice)
{
    if (m_voice == voice)
        return;
    InvalidateMeasure();
    RecordChange(undo);
    m_voice = static_cast<std::uint8_t>(voice);
}

void CTrackMeasureSliceVoice::SetOccupied(CUndoManager* undo, int occupied)
{
    if (m_occupied == occupied)
        return;
    InvalidateMeasure();
    RecordChange(undo);
    m_occupied = static_cast<std::uint8_t>(occupied);
}

void CTrackMeasureSliceVoice::SetRestPlacement(CUndoManager* undo, int placement)
{
    InvalidateMeasure();
    RecordChange(undo);
    m_restPlacement = static_cast<std::uint8_t>(placement);
}

void CTrackMeasureSliceVoice::SetCollapsedTieLength(CUndoManager* undo, int units)
{
    InvalidateMeasure();
    RecordChange(undo);
    m_collapsedTieLength = static_cast<std::uint16_t>(units);
}

CEngraveBeamGroup* CTrackMeasureSliceVoice::MakeBeamGroup(CUndoManager* undo)
{
    return m_beamGroup ? m_beamGroup : new CEngraveBeamGroup(undo, this);
}

CEngraveArticulation* CTrackMeasureSliceVoice::MakeArticulation(CUndoManager* undo)
{
    return m_articulation ? m_articulation : new CEngraveArticulation(undo, this);
}

void CTrackMeasureSliceVoice::AddEngrave(CUndoManager* undo, CEngrave* engrave)
{
    RecordChange(undo);
    if (auto* beams = As<CEngraveBeamGroup>(engrave)) {
        ENGINE_ASSERT(!m_beamGroup, "Trmsslvc");
        m_beamGroup = beams;
    } else {
        auto* articulation = As<CEngraveArticulation>(engrave);
        ENGINE_ASSERT(articulation && !m_articulation, "Trmsslvc");
        m_articulation = articulation;
    }
}

bool CTrackMeasureSliceVoice::RemoveEngrave(CUndoManager* undo, CEngrave* engrave)
{
    RecordChange(undo);
    if (engrave && engrave == m_beamGroup)
        m_beamGroup = nullptr;
    else if (engrave && engrave == m_articulation)
        m_articulation = nullptr;
    else
        ENGINE_FAIL("Trmsslvc");
    return true;
}

void CTrackMeasureSliceVoice::DeleteContents(CUndoManager* undo)
{
    RecordChange(undo);
    if (auto* beams = std::exchange(m_beamGroup, nullptr))
        beams->Delete(undo, false);
    if (auto* articulation = std::exchange(m_articulation, nullptr))
        articulation->Delete(undo, false);
}

void CTrackMeasureSliceVoice::ReleaseEngraving(CUndoManager* undo, int scope)
{
    if (!m_beamGroup || scope > 1)
        return;
    RecordChange(undo);
    std::exchange(m_beamGroup, nullptr)->Delete(undo, false);
}

void CTrackMeasureSliceVoice::ScaleMeasurePositions(CUndoManager* undo, int a, int b)
{
    if (m_beamGroup)
        m_beamGroup->ScaleMeasurePosition(undo, a, b);
}
}
