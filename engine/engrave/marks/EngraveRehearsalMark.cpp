#include "engine/engrave/marks/EngraveRehearsalMark.h"

#include "engine/engrave/marks/EngravingFilter.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngraveRehearsalMark, CTrackMeasureSliceEngrave, 513)

CEngraveRehearsalMark::CEngraveRehearsalMark(CUndoManager* undo, CTrackMeasureSlice* slice)
    : CTrackMeasureSliceEngrave(undo)
{
    JoinSlice(undo, slice);
}

void CEngraveRehearsalMark::SetText(CUndoManager* undo, const std::string& text)
{
    PrepareToModify(undo);
    m_text = text;
}

void CEngraveRehearsalMark::SetFontIndex(CUndoManager* undo, int index)
{
    PrepareToModify(undo);
    m_fontIndex = index;
}

void CEngraveRehearsalMark::TranslateFontsOf(const CTrackMeasureSliceEngrave& source)
{
    m_fontIndex = TranslateFontIndex(source, m_fontIndex);
}

bool CEngraveRehearsalMark::IsHidden(const CStaffDescription&, const CEngravingFilter& filter) const
{
    return filter.rehearsalMarksHidden;
}

void CEngraveRehearsalMark::Serialize(CArchive& ar)
{
    CTrackMeasureSliceEngrave::Serialize(ar);
    ar.Text(m_text);
    ar.Int16(m_fontIndex);
}
}
