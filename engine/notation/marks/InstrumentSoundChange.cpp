#include "engine/notation/marks/InstrumentSoundChange.h"

#include "engine/engrave/marks/EngraveInstrumentSoundChange.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/Song.h"
#include "engine/model/events/EventInstrumentSoundChange.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/model/values/Utility.h"

namespace NE {

TRANSIENT_CLASS(CInstrumentSoundChange, CTextCell)

CInstrumentSoundChange::CInstrumentSoundChange(CMeasure& measure, const CSlice& position,
                                               CEngraveInstrumentSoundChange& engrave)
    : CTextCell(measure, position, SoundChanges, FontSoundChanges, engrave)
{
}

CInstrumentSoundChange::~CInstrumentSoundChange() = default;

CEngraveInstrumentSoundChange* CInstrumentSoundChange::GetEngraveSoundChange() const
{
    return static_cast<CEngraveInstrumentSoundChange*>(GetEngrave());
}

CEvent* CInstrumentSoundChange::GetEvent() const
{
    const CEngraveInstrumentSoundChange* change = GetEngraveSoundChange();
    return change ? change->GetEvent() : nullptr;
}

std::string CInstrumentSoundChange::GetLabel() const
{
    const CEngraveInstrumentSoundChange& change = *GetEngraveSoundChange();
    switch (change.GetChangeKind()) {
    case CEngraveInstrumentSoundChange::KeySwitch:
        return "ks " + FormatPitchName(change.GetKeySwitchKey(), true);
    case CEngraveInstrumentSoundChange::ChannelSwitch:
        return "ch " + std::to_string(change.GetBankOrChannel() + 1);
    default: return {};
    }
}

CRect CInstrumentSoundChange::GetLabelRect(CNotateDC& dc) const
{
    if (!GetEngrave() || GetSong()->AreInstrumentSoundChangesHidden())
        return {};
    const std::string label = GetLabel();
    CRect rect;
    if (label.empty()) {
        rect = dc.GetSoundChangeSignRect({});
    } else {
        const CMIText::Font font = CMIText(*this).GetFont();
        rect = dc.GetMixedTextRect(label, font.index, font.size);
    }
    rect.Inflate(16, 16);
    return rect - CPoint{ rect.left + dc.NoteHeadWidth / 2, rect.top };
}

CRect CInstrumentSoundChange::GetRect(CNotateDC& dc, bool) const
{
    const CRect label = GetLabelRect(dc);
    if (!GetEngrave() || CMIText(*this).GetText().empty())
        return label;
    return label.Union(LayoutText(dc) + CPoint{ 0, label.bottom });
}

void CInstrumentSoundChange::Draw(CNotateDC& dc)
{
    const CRect at = GetLabelRect(dc);
    if (!at.IsEmpty()) {
        const std::string label = GetLabel();
        if (label.empty()) {
            const CRect sign = dc.GetSoundChangeSignRect({});
            dc.DrawSoundChangeSign({ at.left + 16 - sign.left, at.top + 16 - sign.top },
                                   GetStateFlags());
        } else {
            const CMIText::Font font = CMIText(*this).GetFont();
            const CRect text = dc.GetMixedTextRect(label, font.index, font.size);
            dc.DrawMixedText(label, at.left + 16 - text.left, at.top + 16 - text.top, font.index,
                             font.size, CNotateDC::TextSymbolZoom, GetStateFlags());
        }
    }
    if (GetEngrave() && !CMIText(*this).GetText().empty())
        DrawText(dc, at.bottom);
}

void CEngraveInstrumentSoundChange::CreateNotation(CUndoManager*, CScore* score)
{
    ShowMark<CInstrumentSoundChange>(*this, *score);
}
}
