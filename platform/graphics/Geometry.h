#pragma once
#include <algorithm>
#include <cstdint>

// Points, sizes and rectangles in whole units. y grows downwards. A rectangle holds its left and
// top edge, not its right and bottom one, so its width is right - left.

struct CPoint
{
    int x = 0, y = 0;

    bool operator==(const CPoint&) const = default;
    CPoint operator+(CPoint p) const { return { x + p.x, y + p.y }; }
    CPoint operator-(CPoint p) const { return { x - p.x, y - p.y }; }
    CPoint& operator+=(CPoint p) { return *this = *this + p; }
    CPoint& operator-=(CPoint p) { return *this = *this - p; }
};

struct CSize
{
    int cx = 0, cy = 0;

    bool operator==(const CSize&) const = default;
};

struct CRect
{
    int left = 0, top = 0, right = 0, bottom = 0;

    bool operator==(const CRect&) const = default;

    int Width() const { return right - left; }
    int Height() const { return bottom - top; }
    CPoint TopLeft() const { return { left, top }; }
    CPoint Center() const { return { left + Width() / 2, top + Height() / 2 }; }
    bool IsEmpty() const { return right <= left || bottom <= top; }
    bool Contains(CPoint p) const
    {
        return p.x >= left && p.x < right && p.y >= top && p.y < bottom;
    }
    bool Intersects(const CRect& r) const { return !Intersection(r).IsEmpty(); }

    void Offset(int dx, int dy) { left += dx, right += dx, top += dy, bottom += dy; }
    void Inflate(int dx, int dy) { left -= dx, right += dx, top -= dy, bottom += dy; }
    // Swaps edges that stand the wrong way round.
    void Normalize()
    {
        if (right < left)
            std::swap(left, right);
        if (bottom < top)
            std::swap(top, bottom);
    }

    CRect operator+(CPoint p) const { return { left + p.x, top + p.y, right + p.x, bottom + p.y }; }
    CRect operator-(CPoint p) const { return *this + CPoint{ -p.x, -p.y }; }

    // What both cover; all zero when they do not meet.
    CRect Intersection(const CRect& r) const
    {
        CRect both = { std::max(left, r.left), std::max(top, r.top), std::min(right, r.right),
                       std::min(bottom, r.bottom) };
        return both.IsEmpty() ? CRect{} : both;
    }
    // The smallest rectangle that covers both. An empty one adds nothing.
    CRect Union(const CRect& r) const
    {
        if (r.IsEmpty())
            return IsEmpty() ? CRect{} : *this;
        if (IsEmpty())
            return r;
        return { std::min(left, r.left), std::min(top, r.top), std::max(right, r.right),
                 std::max(bottom, r.bottom) };
    }
};

// A colour as 0x00BBGGRR.
using COLORREF = std::uint32_t;

constexpr COLORREF RGB(int red, int green, int blue)
{
    return static_cast<COLORREF>(red | green << 8 | blue << 16);
}

// a x b / c, rounded to the nearest whole number, halves away from zero; -1 when c is 0.
constexpr int MulDiv(int a, int b, int c)
{
    if (c == 0)
        return -1;
    std::int64_t product = std::int64_t{ a } * b;
    std::int64_t half = (c < 0 ? -std::int64_t{ c } : std::int64_t{ c }) / 2;
    return static_cast<int>((product < 0 ? product - half : product + half) / c);
}
