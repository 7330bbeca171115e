#pragma once
#include "engine/model/events/Event.h"

#include <array>

namespace NE {

// Six free texts in a row of the event list. The event's own record in a song file has no room for
// them: the song stores them behind the song object, see SerializeCommentTexts.
class CEventComment : public CEvent
{
    OBJECT_CLASS(CEventComment)
    UNDO_STATE(CEventComment, CEvent, m_texts)

public:
    struct Texts : std::array<std::string, 6>
    {
        void UndoFields(CUndoFields& fields)
        {
            for (std::string& text : *this)
                fields(text);
        }
    };

    CEventComment() = default;
    CEventComment(CUndoManager* undo, CEventStream* stream, int tick,
                  InsertHint hint = SearchFromLast);

    const Texts& GetTexts() const { return m_texts; }
    void SetTexts(CUndoManager* undo, Texts texts);

    CEvent* CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const override;
    void WriteToMidiFile(CMidiFile&, int) override {}
    bool PassesFilter(const CEventListFilter&) const override { return true; }
    std::optional<std::string> GetListCellText(int column, NumberMode mode) const override;
    bool EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                      const std::string& text, std::string& error) override;

private:
    Texts m_texts;
};

// The texts of all comments of a stream, in their order: the song calls this for each track, after
// the song object, when it stores and, as long as bytes are left, when it loads.
void SerializeCommentTexts(CArchive& archive, CEventStream& stream);
}
