#pragma once
#include "Undo/src/UndoObj.h"
#include "platform/core/Object.h"

#include <cstdint>
#include <optional>

namespace NE {

// What the user set about one note head: spelling, courtesy accidental, fingering, shape. A note
// has one only when something is set; CEngraveNote makes and deletes it.
class CEngraveNoteHead : public CUndoObj
{
    OBJECT_CLASS(CEngraveNoteHead)

public:
    static constexpr int NoShape = 0x3333;

    explicit CEngraveNoteHead(CUndoManager* undo = nullptr) : CUndoObj(undo) {}
    CEngraveNoteHead(CUndoManager* undo, const CEngraveNoteHead& source);

    bool IsEmpty() const { return m_flags == 0 && m_shape == NoShape; }

    struct Spelling
    {
        int choice; // 0 to 6: letters from the key's tonic; not by the user: from the usual name
        bool byUser;
    };
    std::optional<Spelling> GetSpellingChoice() const;
    void SetSpellingChoice(CUndoManager* undo, int choice);
    void ClearSpellingChoice(CUndoManager* undo);

    bool HasCourtesyAccidental() const { return m_flags & CourtesyAccidental; }
    void SetCourtesyAccidental(CUndoManager* undo, bool on)
    {
        SetFlag(undo, CourtesyAccidental, on);
    }

    struct FingerPosition
    {
        std::uint8_t first, second;
    };
    std::optional<FingerPosition> GetFingerPosition() const;
    void SetFingerPosition(CUndoManager* undo, FingerPosition position);

    bool HasTieMark() const { return m_flags & TieMark; }
    void SetTieMark(CUndoManager* undo) { SetFlag(undo, TieMark, true); }
    void ClearTieMark(CUndoManager* undo) { SetFlag(undo, TieMark, false); }

    int GetShape() const { return m_shape; }
    void SetShape(CUndoManager* undo, int shape);

    void Serialize(CArchive& archive) override;

private:
    enum Flag : std::uint16_t {
        StoredSpelling = 1 << 0, // a spelling that is not the user's
        HasFingerPosition = 1 << 2,
        TieMark = 1 << 5,
        UserSpelling = 1 << 6,
        CourtesyAccidental = 1 << 7,
    };
    void SetFlag(CUndoManager* undo, Flag flag, bool on);

    std::uint16_t m_flags = 0; // unnamed bits are kept as a file has them
    std::int16_t m_spelling = 0;
    std::uint8_t m_valueA = 0; // values A, B and C are only kept
    std::uint8_t m_firstFinger = 0;
    std::uint8_t m_secondFinger = 0;
    std::int16_t m_valueB = 0;
    std::int16_t m_valueC = 0;
    std::uint16_t m_shape = NoShape;

    UNDO_STATE(CEngraveNoteHead, CUndoObj, m_flags, m_spelling, m_valueA, m_firstFinger,
               m_secondFinger, m_valueB, m_valueC, m_shape)
};
}
