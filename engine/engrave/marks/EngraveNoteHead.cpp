#include "engine/engrave/marks/EngraveNoteHead.h"

#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngraveNoteHead, CUndoObj, 513)

CEngraveNoteHead::CEngraveNoteHead(CUndoManager* undo, const CEngraveNoteHead& source)
    : CUndoObj(undo)
{
    CopyStateFrom(const_cast<CEngraveNoteHead&>(source)); // its fields are only read
}

std::optional<CEngraveNoteHead::Spelling> CEngraveNoteHead::GetSpellingChoice() const
{
    if (!(m_flags & (StoredSpelling | UserSpelling)))
        return {};
    return Spelling{ m_spelling, (m_flags & UserSpelling) != 0 };
}

void CEngraveNoteHead::SetFlag(CUndoManager* undo, Flag flag, bool on)
{
    RecordChange(undo);
    m_flags = on ? m_flags | flag : m_flags & ~flag;
}

void CEngraveNoteHead::SetSpellingChoice(CUndoManager* undo, int choice)
{
    SetFlag(undo, UserSpelling, true);
    m_spelling = choice;
}

void CEngraveNoteHead::ClearSpellingChoice(CUndoManager* undo)
{
    SetFlag(undo, StoredSpelling, false);
    SetFlag(undo, UserSpelling, false);
}

std::optional<CEngraveNoteHead::FingerPosition> CEngraveNoteHead::GetFingerPosition() const
{
    if (!(m_flags & HasFingerPosition))
        return {};
    return FingerPosition{ m_firstFinger, m_secondFinger };
}

void CEngraveNoteHead::SetFingerPosition(CUndoManager* undo, FingerPosition position)
{
    SetFlag(undo, HasFingerPosition, true);
    m_firstFinger = position.first;
    m_secondFinger = position.second;
}

void CEngraveNoteHead::SetShape(CUndoManager* undo, int shape)
{
    RecordChange(undo);
    m_shape = shape;
}

void CEngraveNoteHead::Serialize(CArchive& ar)
{
    ar.UInt16(m_flags);
    ar.Int16(m_spelling);
    if (ar.Before(481) && ar.Version() != 445)
        ar.Skip(2);
    ar.UInt8(m_valueA);
    ar.UInt8(m_firstFinger);
    ar.UInt8(m_secondFinger);
    ar.Int16(m_valueB);
    ar.Int16(m_valueC);
    if (ar.From(456))
        ar.UInt16(m_shape);
}
}
