#include "engine/engrave/marks/EngraveFreeText.h"

#include "engine/model/tracks/TrackMeasure.h"
#include "engine/model/values/Utility.h"
#include "platform/core/Archive.h"

#include <cstdio>

namespace NE {
PERSISTENT_CLASS(CEngraveFreeText, CEngrave, 513)

CEngraveFreeText::CEngraveFreeText(CUndoManager* undo, CTrackMeasure* measure,
                                   const CSlice& position)
    : CEngrave(undo), m_position(position)
{
    m_parent = measure;
    measure->AddEngrave(undo, this);
    InvalidateTrackMeasure(undo);
}

CEngraveFreeText::CEngraveFreeText(CUndoManager* undo, const CEngraveFreeText& source,
                                   CTrackMeasure* measure, const CSlice& position)
    : CEngraveFreeText(undo, measure, position)
{
    m_text = source.m_text;
    m_symbol = source.m_symbol;
    m_xOffset = source.m_xOffset;
    m_yOffset = source.m_yOffset;
    m_frameMargin = source.m_frameMargin;
    m_fontIndex = TranslateFontIndex(source, source.m_fontIndex);
}

void CEngraveFreeText::SetPosition(CUndoManager* undo, const CSlice& position)
{
    PrepareToModify(undo);
    m_position = position;
}

void CEngraveFreeText::SetText(CUndoManager* undo, const std::string& text)
{
    PrepareToModify(undo);
    m_text = text;
}

void CEngraveFreeText::SetSymbol(CUndoManager* undo, int code)
{
    PrepareToModify(undo);
    char text[16];
    std::snprintf(text, sizeof text, "\\%03i", code);
    m_text = text;
    m_symbol = true;
}

bool CEngraveFreeText::IsBlank() const { return IsBlankText(m_text); }

void CEngraveFreeText::SetFontIndex(CUndoManager* undo, int index)
{
    PrepareToModify(undo);
    m_fontIndex = index;
}

void CEngraveFreeText::SetOffsets(CUndoManager* undo, int x, int y)
{
    PrepareToModify(undo);
    m_xOffset = x;
    m_yOffset = y;
}

void CEngraveFreeText::SetFrameMargin(CUndoManager* undo, int margin)
{
    PrepareToModify(undo);
    m_frameMargin = margin;
}

void CEngraveFreeText::ScaleMeasurePosition(CUndoManager* undo, int a, int b)
{
    RecordChange(undo);
    m_position.Set(m_position.numerator * b, m_position.denominator * a, m_position.offset);
}

void CEngraveFreeText::Serialize(CArchive& ar)
{
    CEngrave::Serialize(ar);
    m_position.Serialize(ar);
    ar.Text(m_text);
    ar.Int16(m_fontIndex);
    ar.Int32(m_xOffset);
    ar.Int32(m_yOffset);
    ar.Int16(m_frameMargin);
    if (ar.From(466))
        ar.UInt8(m_symbol);
    m_xOffset = LimitToPaper(m_xOffset);
    m_yOffset = LimitToPaper(m_yOffset);
}
}
