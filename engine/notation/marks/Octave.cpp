#include "engine/notation/marks/Octave.h"

#include "engine/engrave/marks/EngraveOctave.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/Song.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/notation/Cell.h"
#include "engine/notation/Score.h"

#include <algorithm>
#include <iterator>

namespace NE {

TRANSIENT_CLASS(COctave, CSpanningObject)

COctave::COctave(CSystem& system, CEngraveOctave& engrave) : CSpanningObject(system, engrave) {}

void CEngraveOctave::CreateNotation(CSystem& system) { new COctave(system, *this); }

CEngraveOctave* COctave::GetEngraveOctave() const
{
    return static_cast<CEngraveOctave*>(GetEngrave());
}

int COctave::GetLayer() const
{
    const bool below = GetEngrave() && GetEngraveOctave()->GetOctaveKind() == CEngraveOctave::Down8;
    return below ? CCell::OctaveLinesBelow : CCell::OctaveLinesAbove;
}

// The line is away from the notes, its hook points to them.
int COctave::GetLineY() const { return GetLayer() == CCell::OctaveLinesBelow ? 64 : -64; }

// From the middle of a note head to a little beyond its edge.
constexpr int BesideHead = 48;

// The notes at both ends are shifted too, so the line encloses them.
CSpanningObject::Offsets COctave::GetEndOffsets() const
{
    const Offsets stored = CSpanningObject::GetEndOffsets();
    return { std::min(stored.start, -BesideHead), std::max(stored.end, BesideHead) };
}

// An end that is let go in front of a note, as on the barline, leaves that note out.
int COctave::OnHandleMoved(CUndoManager* undo, int handle, const Place& place, CPoint point)
{
    const CLocation start = GetSpan()->GetStartLocation();
    Place last = place;
    if (handle == 1 && place.offset < -BesideHead && place.location > start) {
        last.location = FindPrevAttackInVoice(*GetTrack(), place.location, false, start, AnyVoice);
        last.offset = std::max(BesideHead, GetSpan()->GetStartOffset());
    }
    return CSpanningObject::OnHandleMoved(undo, handle, last, point);
}

void COctave::Draw(CNotateDC& dc)
{
    if (!GetEngrave() || !GetStaffArrangement())
        return;
    static constexpr struct
    {
        const char *full, *brief;
    } Texts[] = { { "8va", "8" }, { "8va bassa", "8" }, { "15ma", "15" } };
    constexpr int Gap = 32, Corner = 96;
    const Ends ends = GetSegmentEnds();
    const int state = static_cast<int>(GetStateFlags()), y = GetLineY();
    const int left = ends.start.x, right = ends.end.x;
    int line = left;
    if (ends.starts && !dc.IsHidden(state)) {
        CDrawModeGuard guard(dc);
        dc.SelectTextFont(
            GetFontManager()->GetRoleGlobalFontIndex(*GetStaffArrangement(), FontOctaveLines));
        dc.DC->SetBkMode(TRANSPARENT);
        dc.DC->SetTextColor(dc.GetStateColor(state));
        const int kind = GetEngraveOctave()->GetOctaveKind();
        const auto& texts = Texts[kind < static_cast<int>(std::size(Texts)) ? kind : 0];
        CSize size = dc.DC->GetTextExtent(texts.full);
        const bool fits = size.cx <= right - (Corner + (ends.ends ? Gap : 0)) - left;
        if (!fits)
            size = dc.DC->GetTextExtent(texts.brief);
        dc.DC->TextOut(left, y - size.cy / 2, fits ? texts.full : texts.brief);
        line += size.cx + Gap;
    }
    const int corner = ends.ends ? right - Corner : right;
    if (line < corner)
        dc.DrawThinLine({ line, y }, { corner, y }, state, CNotateDC::DottedLine);
    if (ends.ends && line < right) {
        dc.DrawThinLine({ std::max(line, corner), y }, { right, y }, state);
        dc.DrawThinLine({ right, y }, { right, 0 }, state);
    }
}

std::optional<CSpanningObject::Handle> COctave::GetHandle(CNotateDC& dc, int index) const
{
    std::optional<Handle> handle = CSpanningObject::GetHandle(dc, index);
    if (handle) {
        const bool below = GetLineY() > 0;
        handle->point.y = GetLineY() - 32;
        handle->left = index == 0 ? 0 : 2;
        handle->above = below ? -2 : 2;
    }
    return handle;
}
}
