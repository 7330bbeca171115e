#include "engine/engrave/marks/EngraveTextCell.h"

#include "engine/model/values/Utility.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngraveTextCell, CTrackMeasureSliceEngrave, 513)

CEngraveTextCell::CEngraveTextCell(CUndoManager* undo, CTrackMeasureSlice* slice)
    : CTrackMeasureSliceEngrave(undo)
{
    JoinSlice(undo, slice);
}

void CEngraveTextCell::TranslateFontsOf(const CTrackMeasureSliceEngrave& source)
{
    m_fontIndex = TranslateFontIndex(source, m_fontIndex);
}

void CEngraveTextCell::SetText(CUndoManager* undo, const std::string& text)
{
    PrepareToModify(undo);
    m_text = text;
}

void CEngraveTextCell::SetFontIndex(CUndoManager* undo, int index)
{
    PrepareToModify(undo);
    m_fontIndex = index;
}

bool CEngraveTextCell::IsBlank() const { return IsBlankText(m_text); }

bool CEngraveTextCell::DeleteIfBlank(CUndoManager* undo)
{
    if (!IsBlank())
        return false;
    Delete(undo);
    return true;
}

namespace {

void AddMissingCarriageReturns(std::string& text)
{
    for (std::size_t i = 0; (i = text.find('\n', i)) != std::string::npos; i += 1)
        if (i == 0 || text[i - 1] != '\r')
            text.insert(i++, 1, '\r');
}
}

void CEngraveTextCell::Serialize(CArchive& ar)
{
    CTrackMeasureSliceEngrave::Serialize(ar);
    ar.Text(m_text);
    ar.Int16(m_fontIndex);
    if (ar.IsLoading() && ar.Before(478))
        AddMissingCarriageReturns(m_text);
}
}
