#pragma once
#include "engine/engrave/marks/Engrave.h"

#include <cstdint>

namespace NE {
class CConductorMeasure;
class CEngraveBracketList;

// A bracket or brace that joins staves at the left of each system. It names the tracks shown on its
// first and last staff, and lies in the bracket list of a conductor measure.
class CEngraveBracket : public CEngrave
{
    OBJECT_CLASS(CEngraveBracket)

public:
    enum Kind : std::uint16_t { Brace, Square };

    explicit CEngraveBracket(CUndoManager* undo = nullptr) : CEngrave(undo) {}
    // New brackets come first in the list.
    CEngraveBracket(CUndoManager* undo, CTrack* top, CTrack* bottom, int kind,
                    CEngraveBracketList* list);

    CEngraveBracketList* GetList() const { return m_list; }
    CEngraveBracket* GetNext() const { return m_next; }
    int GetKind() const { return m_kind; }
    void SetKind(CUndoManager* undo, int kind);
    CTrack* GetTopTrack() const { return m_topTrack; }
    CTrack* GetBottomTrack() const { return m_bottomTrack; }
    void SetTracks(CUndoManager* undo, CTrack* top, CTrack* bottom);
    // How far the ends are drawn beyond the staves.
    int GetTopExtension() const { return m_topExtension; }
    int GetBottomExtension() const { return m_bottomExtension; }
    void SetExtensions(CUndoManager* undo, int top, int bottom);

    void Delete(CUndoManager* undo, bool removeFromOwner = true) override;
    void Serialize(CArchive& archive) override;

private:
    friend CEngraveBracketList;

    CEngraveBracketList* m_list = nullptr;
    CEngraveBracket* m_next = nullptr;
    std::uint16_t m_kind = Square;
    CTrack* m_topTrack = nullptr;
    CTrack* m_bottomTrack = nullptr;
    std::int16_t m_furtherValue = 0; // Song files have it; nothing reads it.
    std::int16_t m_topExtension = 0;
    std::int16_t m_bottomExtension = 0;

    UNDO_STATE(CEngraveBracket, CEngrave, m_list, m_next, m_kind, m_topTrack, m_bottomTrack,
               m_furtherValue, m_topExtension, m_bottomExtension)
};

// The brackets that hold from a measure on. A system takes the last list at or before its start.
class CEngraveBracketList : public CEngrave
{
    OBJECT_CLASS(CEngraveBracketList)

public:
    explicit CEngraveBracketList(CUndoManager* undo = nullptr) : CEngrave(undo) {}
    CEngraveBracketList(CUndoManager* undo, CConductorMeasure* measure);

    CEngraveBracket* GetFirst() const { return m_first; }
    int GetCount() const; // No command uses this.
    void AddBracket(CUndoManager* undo, CEngraveBracket* bracket, bool atHead);
    void RemoveBracket(CUndoManager* undo, CEngraveBracket* bracket);
    CEngraveBracket* CreateBracket(CUndoManager* undo, CTrack* top, CTrack* bottom, int kind);

    void Serialize(CArchive& archive) override;
    void OnUndoableDelete(CUndoManager* undo) override;

private:
    friend CEngraveBracket;
    void MarkLayout(CUndoManager* undo);

    CEngraveBracket* m_first = nullptr;

    UNDO_STATE(CEngraveBracketList, CEngrave, m_first)
};
}
