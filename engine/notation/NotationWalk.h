#pragma once
#include "engine/notation/Notation.h"

#include <climits>
#include <span>
#include <type_traits>
#include <vector>

namespace NE {
class CBlockRegion;

// Operations on a whole tree of notation objects: finding, drawing, colouring and measuring. They
// skip hidden objects and their children; only ForEachDescendent and Highlight visit those.

// ---- Going through a tree -----------------------------------------------------------------------
namespace Detail {
template <class T, class F>
struct DescendentWalk : CListDescendentInfo
{
    F& function;

    static bool Visit(CNotation& object, CListDescendentInfo& info)
    {
        auto& walk = static_cast<DescendentWalk&>(info);
        if (!object.IsKindOf(T::Class))
            return object.ForEachChild(Visit, info);
        T& found = static_cast<T&>(object);
        if constexpr (std::is_same_v<decltype(walk.function(found)), bool>)
            return walk.function(found);
        else
            return walk.function(found), true;
    }
};
}

// Calls the function for every T below the root, in drawing order; not for what is in a T. It may
// return false to end the walk. It must not delete objects: collect them first.
template <class T, class F>
void ForEachDescendent(CNotation& root, F function, bool throughSlices = true)
{
    Detail::DescendentWalk<T, F> walk{ {}, function };
    walk.throughSlices = throughSlices;
    walk.wanted = &T::Class;
    root.ForEachChild(&Detail::DescendentWalk<T, F>::Visit, walk);
}

template <class T>
std::vector<T*> CollectDescendents(CNotation& root, bool throughSlices = true)
{
    std::vector<T*> found;
    ForEachDescendent<T>(
        root, [&](T& object) { found.push_back(&object); }, throughSlices);
    return found;
}

template <class T>
T* FindFirstDescendent(CNotation& root, bool throughSlices = true)
{
    T* first = nullptr;
    ForEachDescendent<T>(
        root,
        [&](T& object) {
            first = &object;
            return false;
        },
        throughSlices);
    return first;
}

template <class T>
void DeleteDescendents(CNotation& root, bool throughSlices = true)
{
    for (T* object : CollectDescendents<T>(root, throughSlices))
        delete object;
}

// ---- Under the pointer --------------------------------------------------------------------------
// The first object in drawing order that the point hits, parents before their children; never the
// root. With a class, only objects of exactly that class.
CNotation* FindNotationAtAbsPoint(CNotation& root, CNotateDC& dc, CPoint point,
                                  CSize tolerance = {}, const CRuntimeClass* ofClass = nullptr,
                                  bool throughSlices = true);

// The objects of exactly these classes that the rectangle touches, parents before their children.
std::vector<CNotation*> FindNotationsIn(CNotation& root, CNotateDC& dc, const CRect& rect,
                                        std::span<const CRuntimeClass* const> classes);

// ---- Colour -------------------------------------------------------------------------------------
// Changes state flags in the whole tree. With a context, what changes is painted again.
void Highlight(CNotation& root, std::uint32_t bits, bool on, bool throughSlices = true,
               CNotateDC* repaint = nullptr);
inline void HideObjectAndDescendents(CNotation& root, bool hide = true)
{
    Highlight(root, CNotation::HiddenByView, hide, false);
}

// ---- Drawing ------------------------------------------------------------------------------------
// Systems wholly outside the clip, absolute logical units, are left out; null draws all.
void DrawObjectAndDescendents(CNotation& root, CNotateDC& dc, const CRect* clip = nullptr);

// ---- Outlines -----------------------------------------------------------------------------------
// What an object draws itself, without its children, in own coordinates; `pieces` as in
// CNotateDC::Measure.
CRect MeasureDrawing(const CNotation& object, CNotateDC& dc, std::vector<CRect>* pieces = nullptr);

// The profile of a tree, seen from one or more sides: how far it reaches left, right, up and down
// of the root's origin. Objects add themselves in AccumulateSide.
class CAccumulateSide : public CListDescendentInfo
{
public:
    enum Side { Left = 1, Right = 2, Top = 4, Bottom = 8, Horizontal = 3, Vertical = 12, All = 15 };

    CNotateDC& dc;
    const int sides;

    // Relative to the object that adds it.
    void AddRect(const CRect& rect);
    // Every piece of ink that the object's Draw leaves, with room around it.
    void AddDrawing(const CNotation& object, const CRect& room = {});

private:
    friend struct SideWalk;
    CAccumulateSide(CNotateDC& dc, int sides) : dc(dc), sides(sides) { kind = MeasureSides; }

    CPoint m_origin;                 // of the object that is asked, and what the caller adds
    CBlockRegion* m_regions[4] = {}; // Left, Right, Top, Bottom
    CRect m_bounds{ INT_MAX, INT_MAX, INT_MIN, INT_MIN };
    std::vector<CRect> m_pieces; // of one drawing
};

// Distances from the root's origin, at least 0. The region is widened by the outline; `moved`
// shifts it.
int AccumulateLeftSide(const CNotation& root, CNotateDC& dc, CBlockRegion* region,
                       CPoint moved = {});
int AccumulateRightSide(const CNotation& root, CNotateDC& dc, CBlockRegion* region,
                        CPoint moved = {});
// Both at once, which is half the work. Returns the box around all of it.
CRect AccumulateHorizontalSides(const CNotation& root, CNotateDC& dc, CBlockRegion* left,
                                CBlockRegion* right, CPoint moved = {});
void AccumulateVerticalSides(const CNotation& root, CNotateDC& dc, CBlockRegion* top,
                             CBlockRegion* bottom, CPoint moved = {});
inline int GetLeftExtent(const CNotation& root, CNotateDC& dc)
{
    return AccumulateLeftSide(root, dc, nullptr);
}
inline int GetRightExtent(const CNotation& root, CNotateDC& dc)
{
    return AccumulateRightSide(root, dc, nullptr);
}
// What the tree covers, relative to the root's origin; empty when it draws nothing.
CRect GetSubtreeBounds(const CNotation& root, CNotateDC& dc, bool skipArticulations = false);
}
