#include "engine/notation/marks/Fingering.h"

#include "engine/engrave/marks/EngraveFingering.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/TextCell.h"

#include <algorithm>

namespace NE {

TRANSIENT_CLASS(CFingering, CCell)

CFingering::CFingering(CMeasure& measure, const CSlice& position, CEngraveFingering& engrave)
    : CCell(measure, position, StaffBody)
{
    LinkToEngrave(&engrave);
}

CFingering::~CFingering() = default;

CEngraveFingering* CFingering::GetEngraveFingering() const
{
    return static_cast<CEngraveFingering*>(GetEngrave());
}

bool CFingering::IsAbove() const
{
    return GetEngrave() && GetEngraveFingering()->GetPlacement() == 0;
}

std::optional<CFingering::Look> CFingering::GetLook(CNotateDC& dc) const
{
    const CChordCell* chords = GetMeasure()->FindChordCell(GetSlicePosition());
    const CStaffArrangement* part = GetStaffArrangement();
    if (!GetEngrave() || !chords || !part)
        return {};
    Look look{};
    std::size_t count = 0;
    for (const CNoteHead* head : chords->GetNoteHeads()) {
        const CEngraveNote* note = head->GetEngraveNote();
        const auto finger = note ? note->GetFingerPosition() : std::nullopt;
        if (!finger || count == look.fingers.fingers.size())
            continue;
        look.fingers.fingers[count] = finger->first;
        look.fingers.substitutes[count++] = finger->second;
    }
    if (!count)
        return {};

    // At its own voice, or the only one.
    const bool above = IsAbove();
    const auto& voices = chords->GetChords();
    const CChord* chord = voices[SingleVoice];
    for (int voice : { above ? LowerVoice : UpperVoice, above ? UpperVoice : LowerVoice })
        if (!voices[SingleVoice] && voices[voice])
            chord = voices[voice];
    const auto extent = chord->GetVerticalExtent(dc, {});
    constexpr int Gap = 12;
    look.y = above ? std::min<int>(extent.top, 0) - Gap
                   : std::max<int>(extent.bottom, dc.StaffHeight) + Gap;
    look.font = GetFontManager()->GetRoleGlobalFontIndex(*part, FontDefault);
    return look;
}

void CFingering::Draw(CNotateDC& dc)
{
    if (const std::optional<Look> look = GetLook(dc))
        dc.DrawFingering(look->font, look->fingers, IsAbove(), look->y, GetStateFlags());
}

void CEngraveFingering::CreateNotation(CUndoManager*, CScore* score)
{
    ShowMark<CFingering>(*this, *score);
}
}
