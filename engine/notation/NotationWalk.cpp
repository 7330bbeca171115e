#include "engine/notation/NotationWalk.h"

#include "Undo/src/UndoManager.h"
#include "engine/layout/BlockRegion.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/values/Error.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"

namespace NE {

// While one walks through a page, nothing is engraved: that would take its objects away.

// ---- Finding ------------------------------------------------------------------------------------
namespace {
struct FindWalk : CListDescendentInfo
{
    CNotateDC& dc;
    CPoint point;
    CSize tolerance;
    const CRuntimeClass* ofClass;
    CPoint parent; // absolute
    CNotation* found = nullptr;

    static bool Visit(CNotation& object, CListDescendentInfo& info)
    {
        auto& walk = static_cast<FindWalk&>(info);
        if (object.IsHidden())
            return true;
        const CPoint position = walk.parent + object.GetOffset();
        const bool wanted = !walk.ofClass || object.IsExactly(*walk.ofClass);
        if (wanted && object.HitTest(walk.dc, walk.point, walk.tolerance, position)) {
            walk.found = &object;
            return false;
        }
        if (wanted && walk.ofClass)
            return true; // what is of the class holds no others of it
        const CPoint parent = std::exchange(walk.parent, position);
        const bool goOn = object.ForEachChild(Visit, walk);
        walk.parent = parent;
        return goOn;
    }
};
}

CNotation* FindNotationAtAbsPoint(CNotation& root, CNotateDC& dc, CPoint point, CSize tolerance,
                                  const CRuntimeClass* ofClass, bool throughSlices)
{
    const CEngravingGuard guard(*root.GetScore());
    FindWalk walk{ {}, dc, point, tolerance, ofClass, root.GetAbsolutePosition() };
    walk.kind = CListDescendentInfo::FindAtPoint;
    walk.throughSlices = throughSlices;
    if (!root.IsHidden())
        root.ForEachChild(FindWalk::Visit, walk);
    return walk.found;
}

namespace {
struct CollectWalk : CListDescendentInfo
{
    CNotateDC& dc;
    const CRect rect;
    const std::span<const CRuntimeClass* const> classes;
    CPoint parent; // absolute
    std::vector<CNotation*> found = {};

    static bool Visit(CNotation& object, CListDescendentInfo& info)
    {
        auto& walk = static_cast<CollectWalk&>(info);
        if (object.IsHidden())
            return true;
        const CPoint position = walk.parent + object.GetOffset();
        const bool hit = object.IntersectsRect(walk.dc, walk.rect, true, position);
        if (hit && std::ranges::count(walk.classes, &object.GetRuntimeClass()))
            walk.found.push_back(&object);
        const CPoint parent = std::exchange(walk.parent, position);
        const bool overhang = std::exchange(walk.overhangOnly, walk.overhangOnly || !hit);
        object.ForEachChild(Visit, walk);
        walk.overhangOnly = overhang;
        walk.parent = parent;
        return true;
    }
};
}

std::vector<CNotation*> FindNotationsIn(CNotation& root, CNotateDC& dc, const CRect& rect,
                                        std::span<const CRuntimeClass* const> classes)
{
    const CEngravingGuard guard(*root.GetScore());
    CollectWalk walk{ {}, dc, rect, classes, root.GetParentAbsolutePosition() };
    walk.kind = CListDescendentInfo::Select;
    CollectWalk::Visit(root, walk);
    return walk.found;
}

// ---- Colour -------------------------------------------------------------------------------------
namespace {
struct HighlightWalk : CListDescendentInfo
{
    std::uint32_t bits;
    bool on;
    CNotateDC* repaint;

    static bool Visit(CNotation& object, CListDescendentInfo& info)
    {
        auto& walk = static_cast<HighlightWalk&>(info);
        object.ModifyStateFlags(walk.bits, walk.on);
        if (walk.repaint && walk.repaint->InvalidateRect) {
            CNotateDC& dc = *walk.repaint;
            CRect rect = dc.LogicalToDeviceRect(object.GetInvalidateRect(dc));
            rect.Offset(dc.OriginX, dc.OriginY);
            rect.Inflate(1, 1); // the conversion cuts fractions off
            dc.InvalidateRect(rect);
        }
        return object.ForEachChild(Visit, walk);
    }
};
}

void Highlight(CNotation& root, std::uint32_t bits, bool on, bool throughSlices, CNotateDC* repaint)
{
    HighlightWalk walk{ {}, bits, on, repaint };
    walk.kind = CListDescendentInfo::Highlight;
    walk.throughSlices = throughSlices;
    HighlightWalk::Visit(root, walk);
}

// ---- Drawing ------------------------------------------------------------------------------------
namespace {
struct DrawWalk : CListDescendentInfo
{
    CNotateDC& dc;
    const CRect* clip;
    CPoint parent; // absolute

    void DrawObject(CNotation& object, CPoint position)
    {
        // Objects draw in their own coordinates, in any of the context's modes.
        const CPoint origin = dc.DC->SetViewportOrg(
            { dc.OriginX + dc.ToPixelsX(position.x), dc.OriginY + dc.ToPixelsY(position.y) });
        object.Draw(dc);
        dc.DC->SetViewportOrg(origin);
    }

    // Those that lie wholly above or below the clip. Layout knows their room but for what hardly leaves their
    // lines, as the rests of whole measures.
    void LeaveOutStaves(const CSystem& system, int y)
    {
        constexpr int Around = 8 * 64;
        firstStaff = 0;
        lastStaff = INT_MAX;
        const CUndoManager* undo = system.GetUndoManager();
        if (undo && undo->IsOpen())
            return; // what is dragged may be anywhere
        const auto isSeen = [&](const auto& staff) {
            const int top = y + staff->top;
            return staff->IsShown() && top - staff->topExtent - Around < clip->bottom &&
                   top + staff->bottomExtent + staff->betweenStaffOffset + Around > clip->top;
        };
        const auto& staves = system.GetStaves();
        const auto first = std::find_if(staves.begin(), staves.end(), isSeen);
        const auto last = std::find_if(staves.rbegin(), staves.rend(), isSeen);
        firstStaff = static_cast<int>(first - staves.begin());
        lastStaff = static_cast<int>(staves.rend() - last) - 1;
    }

    static bool Visit(CNotation& object, CListDescendentInfo& info)
    {
        auto& walk = static_cast<DrawWalk&>(info);
        if (object.IsHidden())
            return true;
        const CPoint position = walk.parent + object.GetOffset();
        // Whole systems are left out. What is inside one may reach beyond its own room, as the rest
        // of a whole measure does, and costs more to measure than to draw.
        const bool visible = !walk.clip || !object.IsExactly(CSystem::Class) ||
                             object.IntersectsRect(walk.dc, *walk.clip, false, position);
        if (visible && walk.clip && object.IsExactly(CSystem::Class))
            walk.LeaveOutStaves(static_cast<const CSystem&>(object), position.y);
        const bool last = object.DrawsAfterDescendents();
        if (visible && !last)
            walk.DrawObject(object, position);
        if (visible || !object.ContainsDescendents()) {
            const CPoint parent = std::exchange(walk.parent, position);
            object.ForEachChild(Visit, walk);
            walk.parent = parent;
        }
        if (visible && last)
            walk.DrawObject(object, position);
        return true;
    }
};
}

void DrawObjectAndDescendents(CNotation& root, CNotateDC& dc, const CRect* clip)
{
    const CEngravingGuard guard(*root.GetScore());
    CDrawModeGuard modeGuard(dc);
    DrawWalk walk{ {}, dc, dc.IsPrinting() ? nullptr : clip, root.GetParentAbsolutePosition() };
    walk.kind = CListDescendentInfo::Draw;
    DrawWalk::Visit(root, walk);
}

// ---- Outlines -----------------------------------------------------------------------------------

CRect MeasureDrawing(const CNotation& object, CNotateDC& dc, std::vector<CRect>* pieces)
{
    // Drawing changes nothing in the object.
    return dc.Measure([&](CNotateDC& ink) { const_cast<CNotation&>(object).Draw(ink); }, pieces);
}

// Widens the regions by what lies beyond the origin on their side.
void CAccumulateSide::AddRect(const CRect& rect)
{
    const CRect r = rect + m_origin;
    m_bounds = { std::min(m_bounds.left, r.left), std::min(m_bounds.top, r.top),
                 std::max(m_bounds.right, r.right), std::max(m_bounds.bottom, r.bottom) };
    auto add = [](CBlockRegion* region, int from, int to, int height) {
        if (region && height > 0 && from < to)
            region->MergeMax(CBlock{ from, to, height });
    };
    add(m_regions[0], r.top, r.bottom, -r.left);
    add(m_regions[1], r.top, r.bottom, r.right);
    add(m_regions[2], r.left, r.right, -r.top);
    add(m_regions[3], r.left, r.right, r.bottom);
}

void CAccumulateSide::AddDrawing(const CNotation& object, const CRect& room)
{
    const auto add = [&](const CRect& ink) {
        AddRect({ ink.left - room.left, ink.top - room.top, ink.right + room.right,
                  ink.bottom + room.bottom });
    };
    m_pieces.clear();
    const bool outline = m_regions[0] || m_regions[1] || m_regions[2] || m_regions[3];
    const CRect all = MeasureDrawing(object, dc, outline ? &m_pieces : nullptr);
    if (!outline && !all.IsEmpty())
        add(all);
    for (const CRect& piece : m_pieces)
        add(piece);
}

struct SideWalk
{
    // What a view hides, as a text that is being typed on, keeps its room: the page is the same for all.
    static bool HasNoRoom(const CNotation& object)
    {
        return object.GetStateFlags() & CNotation::HiddenByLayout;
    }

    static bool Visit(CNotation& object, CListDescendentInfo& info)
    {
        auto& sides = static_cast<CAccumulateSide&>(info);
        if (HasNoRoom(object))
            return true;
        const CPoint parent = sides.m_origin;
        sides.m_origin += object.GetOffset();
        object.AccumulateSide(sides);
        object.ForEachChild(Visit, sides);
        sides.m_origin = parent;
        return true;
    }

    static CRect Run(const CNotation& root, CAccumulateSide& sides, CPoint moved,
                     std::initializer_list<CBlockRegion*> regions)
    {
        std::copy(regions.begin(), regions.end(), sides.m_regions);
        sides.m_origin = moved;
        if (!HasNoRoom(root)) {
            root.AccumulateSide(sides);
            // A walk that measures changes nothing.
            const_cast<CNotation&>(root).ForEachChild(Visit, sides);
        }
        return sides.m_bounds.left == INT_MAX ? CRect{} : sides.m_bounds;
    }

    static CAccumulateSide Make(CNotateDC& dc, int sides) { return CAccumulateSide(dc, sides); }
};

int AccumulateLeftSide(const CNotation& root, CNotateDC& dc, CBlockRegion* region, CPoint moved)
{
    CAccumulateSide sides = SideWalk::Make(dc, CAccumulateSide::Left);
    return std::max(0,
                    -SideWalk::Run(root, sides, moved, { region, nullptr, nullptr, nullptr }).left);
}

int AccumulateRightSide(const CNotation& root, CNotateDC& dc, CBlockRegion* region, CPoint moved)
{
    CAccumulateSide sides = SideWalk::Make(dc, CAccumulateSide::Right);
    return std::max(0,
                    SideWalk::Run(root, sides, moved, { nullptr, region, nullptr, nullptr }).right);
}

CRect AccumulateHorizontalSides(const CNotation& root, CNotateDC& dc, CBlockRegion* left,
                                CBlockRegion* right, CPoint moved)
{
    CAccumulateSide sides = SideWalk::Make(dc, CAccumulateSide::Horizontal);
    return SideWalk::Run(root, sides, moved, { left, right, nullptr, nullptr });
}

void AccumulateVerticalSides(const CNotation& root, CNotateDC& dc, CBlockRegion* top,
                             CBlockRegion* bottom, CPoint moved)
{
    CAccumulateSide sides = SideWalk::Make(dc, CAccumulateSide::Vertical);
    SideWalk::Run(root, sides, moved, { nullptr, nullptr, top, bottom });
}

CRect GetSubtreeBounds(const CNotation& root, CNotateDC& dc, bool skipArticulations)
{
    CAccumulateSide sides = SideWalk::Make(dc, CAccumulateSide::All);
    sides.skipArticulations = skipArticulations;
    return SideWalk::Run(root, sides, {}, { nullptr, nullptr, nullptr, nullptr });
}
}
