#include "engine/engrave/marks/EngravePageText.h"

#include "engine/model/Song.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/values/Utility.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngravePageText, CEngrave, 513)
PERSISTENT_CLASS(CEngravePageTextList, CUndoableObList, 513)

CEngravePageText::CEngravePageText(CUndoManager* undo, CSong* song) : CEngrave(undo), m_song(song)
{
    song->GetPageTexts().Add(undo, this);
    song->SetPageTextsChanged(true);
}

CEngravePageText::CEngravePageText(CUndoManager* undo, CSong* song, const CEngravePageText& source)
    : CEngravePageText(undo, song)
{
    CopyStateFrom(const_cast<CEngravePageText&>(source)); // its fields are only read
    m_fontIndex = song->GetFonts().CopyFontIndexFrom(source.m_fontIndex, source.m_song->GetFonts());
}

// Before a change: the pages show the text anew, also when the change is undone.
void CEngravePageText::PrepareLayoutChange(CUndoManager* undo)
{
    RecordChange(undo);
    if (m_song)
        m_song->SetPageTextsChanged(true);
}

void CEngravePageText::OnUndoStateChange(UndoneTo)
{
    if (m_song)
        m_song->SetPageTextsChanged(true);
}

void CEngravePageText::SetText(CUndoManager* undo, const std::string& text)
{
    PrepareLayoutChange(undo);
    m_text = text;
}

void CEngravePageText::SetFontIndex(CUndoManager* undo, int index)
{
    PrepareLayoutChange(undo);
    m_fontIndex = index;
}

void CEngravePageText::SetPlacement(CUndoManager* undo, bool fromTop, bool fromLeft, int x, int y)
{
    PrepareLayoutChange(undo);
    m_fromTop = fromTop;
    m_fromLeft = fromLeft;
    m_xOffset = x;
    m_yOffset = y;
}

void CEngravePageText::SetJustification(CUndoManager* undo, int justification)
{
    PrepareLayoutChange(undo);
    m_justification = justification;
}

void CEngravePageText::SetPageSelection(CUndoManager* undo, bool first, bool left, bool right)
{
    PrepareLayoutChange(undo);
    m_onFirstPage = first;
    m_onLeftPages = left;
    m_onRightPages = right;
}

void CEngravePageText::SetOptions(CUndoManager* undo, int first, int second)
{
    PrepareLayoutChange(undo);
    m_firstOption = first;
    m_secondOption = second;
}

void CEngravePageText::SetThirdOption(CUndoManager* undo, int value)
{
    PrepareLayoutChange(undo);
    m_thirdOption = value;
}

void CEngravePageText::Delete(CUndoManager* undo, bool)
{
    PrepareLayoutChange(undo);
    if (m_song)
        m_song->GetPageTexts().Remove(undo, this);
    CEngrave::Delete(undo, false);
}

void CEngravePageText::Serialize(CArchive& ar)
{
    CEngrave::Serialize(ar);
    ar.Ref(m_song);
    ar.Text(m_text);
    ar.Int16(m_fontIndex);
    ar.Int32(m_xOffset);
    ar.Int32(m_yOffset);
    for (std::uint8_t* flag :
         { &m_fromTop, &m_fromLeft, &m_onFirstPage, &m_onLeftPages, &m_onRightPages })
        ar.UInt8(*flag);
    if (ar.From(420)) {
        if (ar.Before(442))
            ar.Skip(1);
        ar.UInt8(m_firstOption);
        ar.UInt8(m_secondOption);
        ar.UInt8(m_thirdOption);
    } else if (ar.IsLoading())
        m_secondOption = 0;
    ar.UInt16(m_justification);
    if (ar.IsLoading() && ar.Before(442))
        m_yOffset = m_onFirstPage ? -750 : -250;
    m_xOffset = LimitToPaper(m_xOffset);
    m_yOffset = LimitToPaper(m_yOffset);
}

void CEngravePageTextList::Serialize(CArchive& ar)
{
    CUndoableObList::Serialize(ar);
    ar.Ref(m_song);
}

void CEngravePageTextList::OnUndoableDelete(CUndoManager* undo)
{
    const std::vector<CObject*> texts = GetElements();
    RemoveAll(undo);
    for (CObject* text : texts)
        static_cast<CEngravePageText*>(text)->DeleteUndoable(undo);
}
}
