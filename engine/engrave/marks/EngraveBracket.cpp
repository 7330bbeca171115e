#include "engine/engrave/marks/EngraveBracket.h"

#include "engine/model/conductor/Conductor.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

#include <vector>

namespace NE {
PERSISTENT_CLASS(CEngraveBracket, CEngrave, 513)
PERSISTENT_CLASS(CEngraveBracketList, CEngrave, 513)

// ---- Brackets -----------------------------------------------------------------------------------

CEngraveBracket::CEngraveBracket(CUndoManager* undo, CTrack* top, CTrack* bottom, int kind,
                                 CEngraveBracketList* list)
    : CEngrave(undo), m_kind(kind), m_topTrack(top), m_bottomTrack(bottom)
{
    m_parent = list->GetParent();
    list->AddBracket(undo, this, true);
}

void CEngraveBracket::SetKind(CUndoManager* undo, int kind)
{
    RecordChange(undo);
    m_kind = kind;
    if (m_list)
        m_list->MarkLayout(undo);
}

void CEngraveBracket::SetTracks(CUndoManager* undo, CTrack* top, CTrack* bottom)
{
    RecordChange(undo);
    m_topTrack = top;
    m_bottomTrack = bottom;
    if (m_list)
        m_list->MarkLayout(undo);
}

void CEngraveBracket::SetExtensions(CUndoManager* undo, int top, int bottom)
{
    PrepareToModify(undo);
    m_topExtension = top;
    m_bottomExtension = bottom;
}

void CEngraveBracket::Delete(CUndoManager* undo, bool)
{
    if (m_list)
        m_list->RemoveBracket(undo, this);
    CEngrave::Delete(undo, false);
}

void CEngraveBracket::Serialize(CArchive& ar)
{
    CEngrave::Serialize(ar);
    ar.Ref(m_list);
    ar.UInt16(m_kind);
    ar.Ref(m_topTrack);
    ar.Ref(m_bottomTrack);
    ar.Int16(m_furtherValue);
    ar.Int16(m_topExtension);
    ar.Int16(m_bottomExtension);
}

// ---- Their list ---------------------------------------------------------------------------------

CEngraveBracketList::CEngraveBracketList(CUndoManager* undo, CConductorMeasure* measure)
    : CEngrave(undo)
{
    m_parent = measure;
    measure->AddEngrave(undo, this);
}

int CEngraveBracketList::GetCount() const
{
    int count = 0;
    for (const CEngraveBracket* bracket = m_first; bracket; bracket = bracket->m_next)
        ++count;
    return count;
}

// They indent all systems alike, and join what has one name.
void CEngraveBracketList::MarkLayout(CUndoManager* undo)
{
    if (CConductor* conductor = GetConductor())
        conductor->MarkAllMeasuresForRelayout(undo);
}

void CEngraveBracketList::AddBracket(CUndoManager* undo, CEngraveBracket* bracket, bool atHead)
{
    CEngraveBracket* last = nullptr;
    if (!atHead)
        for (CEngraveBracket* b = m_first; b; b = b->m_next)
            last = b;
    bracket->RecordChange(undo);
    bracket->m_list = this;
    bracket->m_next = last ? nullptr : m_first;
    if (last) {
        last->RecordChange(undo);
        last->m_next = bracket;
    } else {
        RecordChange(undo);
        m_first = bracket;
    }
    MarkLayout(undo);
}

void CEngraveBracketList::RemoveBracket(CUndoManager* undo, CEngraveBracket* bracket)
{
    CEngraveBracket* previous = nullptr;
    CEngraveBracket* found = m_first;
    while (found && found != bracket) {
        previous = found;
        found = found->m_next;
    }
    if (!found)
        return;
    if (previous) {
        previous->RecordChange(undo);
        previous->m_next = bracket->m_next;
    } else {
        RecordChange(undo);
        m_first = bracket->m_next;
    }
    bracket->RecordChange(undo);
    bracket->m_list = nullptr;
    bracket->m_next = nullptr;
    MarkLayout(undo);
}

CEngraveBracket* CEngraveBracketList::CreateBracket(CUndoManager* undo, CTrack* top, CTrack* bottom,
                                                    int kind)
{
    return new CEngraveBracket(undo, top, bottom, kind, this);
}

void CEngraveBracketList::OnUndoableDelete(CUndoManager* undo)
{
    while (m_first)
        m_first->Delete(undo);
}

void CEngraveBracketList::Serialize(CArchive& ar)
{
    CEngrave::Serialize(ar);
    std::vector<CEngraveBracket*> brackets;
    for (CEngraveBracket* bracket = m_first; bracket; bracket = bracket->m_next)
        brackets.push_back(bracket);
    if (ar.From(449)) {
        std::uint16_t count = brackets.size();
        ar.UInt16(count);
        brackets.resize(count);
    } else
        brackets.resize(ar.Count(brackets.size()));
    for (CEngraveBracket*& bracket : brackets)
        ar.Ref(bracket);
    if (ar.IsStoring())
        return;

    // A bracket that the file names twice would close the chain to a ring.
    CEngraveBracket** end = &m_first;
    for (CEngraveBracket* bracket : brackets) {
        if (!bracket || bracket->m_next || end == &bracket->m_next)
            throw CArchiveException(CArchiveException::BadData,
                                    "A bracket stands twice in its list");
        *end = bracket;
        end = &bracket->m_next;
    }
}

// ---- In the conductor ---------------------------------------------------------------------------

CEngraveBracketList* CConductorMeasure::GetEngraveBracketList(CUndoManager* undo, bool create)
{
    if (!m_brackets && create)
        new CEngraveBracketList(undo, this);
    ENGINE_ASSERT(m_brackets || !create, "Enbrackt");
    return m_brackets;
}

void CConductorMeasure::MoveBracketListTo(CUndoManager* undo, CConductorMeasure& target)
{
    if (!m_brackets || &target == this)
        return;
    if (target.m_brackets)
        target.m_brackets->Delete(undo);
    CEngraveBracketList* const list = m_brackets;
    list->SetParent(undo, &target);
    for (CEngraveBracket* bracket = list->GetFirst(); bracket; bracket = bracket->GetNext())
        bracket->SetParentPointer(undo, &target);
}

CEngraveBracketList* CConductor::GetEngraveBracketList(int index, CUndoManager* undo, bool create)
{
    auto* measure = static_cast<CConductorMeasure*>(GetTrackMeasure(index, undo, create));
    return measure ? measure->GetEngraveBracketList(undo, create) : nullptr;
}

CEngraveBracketList* CConductor::FindLastBracketList(int firstMeasure, int lastMeasure)
{
    for (int index = lastMeasure; index >= firstMeasure; --index)
        if (CEngraveBracketList* list = GetEngraveBracketList(index, nullptr, false))
            return list;
    return nullptr;
}

CEngraveBracket* CConductor::AddEngraveBracket(CUndoManager* undo, CTrack* top, CTrack* bottom,
                                               int kind)
{
    return GetEngraveBracketList(0, undo, true)->CreateBracket(undo, top, bottom, kind);
}
}
