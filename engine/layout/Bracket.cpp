#include "engine/layout/Bracket.h"

#include "engine/engrave/marks/EngraveBracket.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/notation/NotationDrag.h"
#include "engine/notation/Score.h"

#include <algorithm>
#include <climits>

namespace NE {

TRANSIENT_CLASS(CBracket, CNotationLinkedToEngrave)

CBracket::CBracket(CSystem& system, CEngraveBracket& engrave) : m_system(system)
{
    LinkToEngrave(&engrave);
    system.GetBrackets().Add(this);
}

CBracket::~CBracket() { m_system.GetBrackets().Remove(this); }

CEngraveBracket* CBracket::GetEngraveBracket() const
{
    return static_cast<CEngraveBracket*>(GetEngrave());
}

CBracket::Staves CBracket::GetStaves() const
{
    const CEngraveBracket* engrave = GetEngraveBracket();
    const CStaff* first = engrave ? m_system.FindStaff(engrave->GetTopTrack()) : nullptr;
    const CStaff* last = engrave ? m_system.FindStaff(engrave->GetBottomTrack()) : nullptr;
    Staves staves{};
    if (!first || !last)
        return staves;
    for (int i = first->GetRow().GetIndex(); i <= last->GetRow().GetIndex(); ++i) {
        CStaff* staff = m_system.GetStaff(i);
        if (!staff->IsShown() || staff->IsConductor())
            continue;
        if (!staves.top)
            staves.top = staff;
        staves.bottom = staff;
    }
    return staves;
}

CNotation* CBracket::GetParent() const { return &m_system; }

// The hooks of a square bracket reach a little beyond the staves.
CBracket::Ends CBracket::GetEnds(CNotateDC& dc, const Staves& staves) const
{
    const CEngraveBracket& engrave = *GetEngraveBracket();
    const int beyond = engrave.GetKind() == CEngraveBracket::Square ? 21 : 0;
    return { staves.top->GetTop() + engrave.GetTopExtension() - beyond,
             staves.bottom->GetBarlineBottom(dc) + engrave.GetBottomExtension() + beyond };
}

void CBracket::Draw(CNotateDC& dc)
{
    const Staves staves = GetStaves();
    if (!staves.top)
        return;
    const Ends ends = GetEnds(dc, staves);
    if (GetEngraveBracket()->GetKind() == CEngraveBracket::Square)
        dc.DrawBracket(ends.top, ends.bottom, GetStateFlags());
    else
        dc.DrawBrace(ends.top, ends.bottom, GetStateFlags());
}

bool CBracket::GetKey(CNotationKey& key) const
{
    key.notationClass = &Class;
    key.measure = m_system.GetFirstMeasureNumber();
    key.engrave = GetEngrave();
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        CSystem* system = score.FindSystemOfMeasure(k.measure);
        if (system)
            for (CBracket* bracket : system->GetBrackets())
                if (bracket->GetEngrave() == k.engrave)
                    return bracket;
        return nullptr;
    };
    return GetEngrave() != nullptr;
}

// ---- Dragging -----------------------------------------------------------------------------------

CPoint CBracket::GetHandlePosition(CNotateDC& dc, int handle) const
{
    const CSize size = GetHandleSize(dc);
    const Staves staves = GetStaves();
    if (!staves.top)
        return {};
    const Ends ends = GetEnds(dc, staves);
    return { -size.cx, handle == 0 ? ends.top - size.cy : ends.bottom };
}

void CBracket::MoveBy(CUndoManager* undo, CNotateDC&, CSize distance, int handle)
{
    CEngraveBracket& engrave = *GetEngraveBracket();
    engrave.SetExtensions(undo, engrave.GetTopExtension() + (handle == 0 ? distance.cy : 0),
                          engrave.GetBottomExtension() + (handle == 0 ? 0 : distance.cy));
}

// The end goes to the nearest staff. Drawn past the other end, the bracket joins what lies between.
void CBracket::OnEndMove(CUndoManager* undo, CNotateDC& dc, int handle)
{
    CEngraveBracket& engrave = *GetEngraveBracket();
    const Staves staves = GetStaves();
    if (!staves.top)
        return;
    const Ends ends = GetEnds(dc, staves);
    const int y = handle == 0 ? ends.top : ends.bottom;
    CTrack* nearest = nullptr;
    int least = INT_MAX;
    for (const auto& staff : m_system.GetStaves()) {
        if (!staff->IsShown() || staff->IsConductor())
            continue;
        const int distance = std::max({ staff->GetTop() - y, y - staff->GetBarlineBottom(dc), 0 });
        if (distance < least) {
            least = distance;
            nearest = staff->GetTrack();
        }
    }
    CTrack *top = engrave.GetTopTrack(), *bottom = engrave.GetBottomTrack();
    const CStaffArrangement& part = *GetStaffArrangement();
    if (handle == 0 && part.IsTrackAbove(bottom, nearest)) {
        top = part.GetNeighbourTrack(bottom, true, true, false);
        bottom = nearest;
    } else if (handle != 0 && part.IsTrackAbove(nearest, top)) {
        bottom = part.GetNeighbourTrack(top, false, true, false);
        top = nearest;
    } else
        (handle == 0 ? top : bottom) = nearest;
    engrave.SetTracks(undo, top, bottom);
    engrave.SetExtensions(undo, 0, 0);
}

// ---- All brackets of a system -------------------------------------------------------------------

int BuildBrackets(CSystem& system, const CEngraveBracketList* list, CNotateDC& dc)
{
    system.GetBrackets().DeleteAll();
    const CStaffArrangement& part = *system.GetStaffArrangement();
    const auto step = [&](const CBracket& bracket) {
        const bool square = bracket.GetEngraveBracket()->GetKind() == CEngraveBracket::Square;
        return (square ? dc.BracketOffset : dc.BraceOffset) - dc.BracketIndent;
    };
    int x = 0, leftmost = 0;
    std::vector<CBracket*> open; // those around the next one
    for (auto* engrave = list ? list->GetFirst() : nullptr; engrave; engrave = engrave->GetNext()) {
        auto* bracket = new CBracket(system, *engrave);
        std::erase_if(open, [&](const CBracket* other) {
            const CEngraveBracket& e = *other->GetEngraveBracket();
            const bool apart = part.IsTrackAbove(e.GetBottomTrack(), engrave->GetTopTrack()) ||
                               part.IsTrackAbove(engrave->GetBottomTrack(), e.GetTopTrack());
            if (apart)
                x -= step(*other);
            return apart;
        });
        open.push_back(bracket);
        bracket->x = x += step(*bracket);
        leftmost = std::min(leftmost, x);
    }
    return -leftmost;
}
}
