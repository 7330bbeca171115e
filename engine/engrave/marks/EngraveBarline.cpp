#include "engine/engrave/marks/EngraveBarline.h"

#include "engine/model/conductor/Conductor.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngraveBarline, CEngrave, 513)

CEngraveBarline::CEngraveBarline(CUndoManager* undo, CConductorMeasure* measure) : CEngrave(undo)
{
    m_parent = measure;
    measure->AddEngrave(undo, this);
}

CEngraveBarline::CEngraveBarline(CUndoManager* undo, const CEngraveBarline& source,
                                 CConductorMeasure* measure)
    : CEngraveBarline(undo, measure)
{
    m_style = source.m_style;
    m_systemBreak = source.m_systemBreak;
    m_secondFlag = source.m_secondFlag;
}

void CEngraveBarline::SetBarlineStyle(CUndoManager* undo, int style)
{
    PrepareToModify(undo);
    m_style = style;
}

void CEngraveBarline::SetSystemBreakFlag(CUndoManager* undo, bool on)
{
    PrepareToModify(undo);
    m_systemBreak = on;
}

void CEngraveBarline::SetSecondFlag(CUndoManager* undo, int value)
{
    PrepareToModify(undo);
    m_secondFlag = value;
}

void CEngraveBarline::Serialize(CArchive& ar)
{
    CEngrave::Serialize(ar);
    ar.UInt16(m_style);
    if (m_style > Invisible) // of a newer program
        m_style = Single;
    if (ar.From(421)) {
        ar.UInt8(m_systemBreak);
        ar.UInt8(m_secondFlag);
    }
}

CEngraveBarline* CConductorMeasure::GetEngraveBarline(CUndoManager* undo, bool create)
{
    if (!m_barline && create)
        new CEngraveBarline(undo, this);
    ENGINE_ASSERT(m_barline || !create, "Enbarlne");
    return m_barline;
}

CEngraveBarline* CConductor::GetEngraveBarline(int index, CUndoManager* undo, bool create)
{
    auto* measure = static_cast<CConductorMeasure*>(GetTrackMeasure(index, undo, create));
    return measure ? measure->GetEngraveBarline(undo, create) : nullptr;
}
}
