#include "engine/engrave/marks/EngraveArticulation.h"

#include "engine/model/tracks/TrackMeasureSlice.h"
#include "platform/core/Archive.h"

#include <utility>

namespace NE {
PERSISTENT_CLASS(CEngraveArticulation, CEngrave, 513)

CEngraveArticulation::CEngraveArticulation(CUndoManager* undo, CTrackMeasureSliceVoice* voice)
    : CEngrave(undo), m_placement(voice->GetVoice() == SingleVoice)
{
    m_parent = voice;
    voice->AddEngrave(undo, this);
    InvalidateTrackMeasure(undo);
}

CEngraveArticulation::CEngraveArticulation(CUndoManager* undo, const CEngraveArticulation& source,
                                           CTrackMeasureSliceVoice* voice)
    : CEngraveArticulation(undo, voice)
{
    CopyStateFrom(const_cast<CEngraveArticulation&>(source)); // its fields are only read
    m_parent = voice;
}

void CEngraveArticulation::SetKind(CUndoManager* undo, int kind, int placement)
{
    PrepareToModify(undo);
    m_firstKind = kind;
    m_secondKind = None;
    m_placement = placement;
}

void CEngraveArticulation::AddKind(CUndoManager* undo, int kind, int placement)
{
    if (m_firstKind == None)
        return SetKind(undo, kind, placement);
    if (HasKind(kind) && placement == m_placement)
        return;
    PrepareToModify(undo);
    m_placement = placement;
    if (HasKind(kind))
        return;
    if (m_firstKind < kind) {
        m_secondKind = m_firstKind;
        m_firstKind = kind;
    } else
        m_secondKind = kind;
}

void CEngraveArticulation::RemoveKind(CUndoManager* undo, int kind)
{
    if (!HasKind(kind))
        return;
    PrepareToModify(undo);
    if (kind == m_firstKind)
        m_firstKind = m_secondKind;
    m_secondKind = None;
}

void CEngraveArticulation::SetFirstKind(int kind)
{
    InvalidateTrackMeasure();
    m_firstKind = kind;
}

void CEngraveArticulation::SetSecondKind(int kind)
{
    InvalidateTrackMeasure();
    m_secondKind = kind;
}

void CEngraveArticulation::SetPlacement(CUndoManager* undo, int placement)
{
    PrepareToModify(undo);
    m_placement = placement;
}

void CEngraveArticulation::SetOffsets(CUndoManager* undo, int x, int y)
{
    PrepareToModify(undo);
    m_xOffset = x;
    m_yOffset = y;
}

void CEngraveArticulation::Serialize(CArchive& ar)
{
    CEngrave::Serialize(ar);
    // Until 476 the kinds 9 and 10 had the numbers 8 and 9.
    const int shift = ar.Before(477) ? 1 : 0;
    for (std::uint16_t* kind : { &m_firstKind, &m_secondKind }) {
        std::uint16_t stored = IsFermata(*kind) ? *kind - shift : *kind;
        ar.UInt16(stored);
        *kind = shift && (stored == 8 || stored == 9) ? stored + 1 : stored;
        if (!IsKnown(*kind))
            *kind = None;
    }
    if (m_firstKind == None)
        std::swap(m_firstKind, m_secondKind);
    ar.UInt16(m_placement);
    ar.Int16(m_xOffset);
    ar.Int16(m_yOffset);
}
}
