#include "engine/model/events/EventComment.h"

#include "engine/model/EditSong.h"
#include "engine/model/Song.h"
#include "engine/model/events/EventStream.h"
#include "platform/core/Archive.h"

#include <algorithm>

namespace NE {

PERSISTENT_CLASS(CEventComment, CEvent, 513)

namespace {
constexpr int FirstColumn = 5; // of the texts
}

CEventComment::CEventComment(CUndoManager* undo, CEventStream* stream, int tick, InsertHint hint)
    : CEvent(undo, tick)
{
    Insert(undo, stream, hint);
}

void CEventComment::SetTexts(CUndoManager* undo, Texts texts)
{
    RecordChange(undo);
    m_texts = std::move(texts);
}

CEvent* CEventComment::CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const
{
    auto* copy = new CEventComment(undo, stream, GetTick() + offset);
    copy->m_texts = m_texts;
    return copy;
}

std::optional<std::string> CEventComment::GetListCellText(int column, NumberMode mode) const
{
    if (column == 4)
        return "Comment";
    if (column >= FirstColumn && column < FirstColumn + static_cast<int>(m_texts.size()))
        return m_texts[column - FirstColumn];
    return CEvent::GetListCellText(column, mode);
}

// Edits of one comment that follow each other are one step to undo.
bool CEventComment::EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                                 const std::string& text, std::string& error)
{
    if (column < FirstColumn || column >= FirstColumn + static_cast<int>(m_texts.size()))
        return CEvent::EditListCell(song, undo, column, mode, text, error);
    const auto refusal = NE::EditSong(
        song, "Edit Event Comment",
        [&](CUndoManager* open) {
            RecordChange(open);
            m_texts[column - FirstColumn] = text;
        },
        reinterpret_cast<std::uintptr_t>(this));
    if (refusal)
        error = *refusal;
    return !refusal;
}

void SerializeCommentTexts(CArchive& ar, CEventStream& stream)
{
    std::vector<CEventComment*> comments;
    for (auto* comment = stream.GetFirstOf<CEventComment>(); comment;
         comment = comment->GetNextOf<CEventComment>())
        comments.push_back(comment);

    const std::size_t count = ar.Count(comments.size());
    if (count != comments.size())
        throw CArchiveException(CArchiveException::BadData, "comment texts");
    for (CEventComment* comment : comments) {
        CEventComment::Texts texts = comment->GetTexts();
        for (std::string& text : texts)
            ar.Text(text);
        comment->SetTexts(nullptr, std::move(texts));
    }
}

}
