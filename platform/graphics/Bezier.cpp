#include "platform/graphics/DC.h"

#include <cmath>
#include <limits>

namespace {

struct Point
{
    double x, y;
};

std::vector<Point> Flatten(std::span<const CPoint> points, int stepsPerCurve)
{
    std::vector<Point> line;
    if (!points.empty())
        line.push_back({ double(points[0].x), double(points[0].y) });
    for (std::size_t i = 3; i < points.size(); i += 3)
        for (int step = 1; step <= stepsPerCurve; step++) {
            const double t = double(step) / stepsPerCurve, s = 1 - t;
            const double a = s * s * s, b = 3 * s * s * t, c = 3 * s * t * t, d = t * t * t;
            const CPoint* p = &points[i - 3];
            line.push_back({ a * p[0].x + b * p[1].x + c * p[2].x + d * p[3].x,
                             a * p[0].y + b * p[1].y + c * p[2].y + d * p[3].y });
        }
    return line;
}

// Cuts the area into upright strips of equal width, or into lying ones when it is higher than
// wide, and takes from each what the outline covers there.
std::vector<CRect> OutlineRects(std::vector<Point> outline, int most)
{
    if (outline.empty())
        return {};
    auto box = [&](double Point::*axis) {
        auto [low, high] = std::minmax_element(outline.begin(), outline.end(),
                                               [&](auto& a, auto& b) { return a.*axis < b.*axis; });
        return std::pair{ std::floor((*low).*axis), std::ceil((*high).*axis) };
    };
    const auto [left, right] = box(&Point::x);
    const auto [top, bottom] = box(&Point::y);
    const bool upright = bottom - top > right - left;
    if (upright)
        for (Point& p : outline)
            std::swap(p.x, p.y);
    const int start = static_cast<int>(upright ? top : left);
    const int length = std::max(1, static_cast<int>(upright ? bottom - top : right - left));

    struct Strip
    {
        double low = std::numeric_limits<double>::max(),
               high = std::numeric_limits<double>::lowest();
    };
    const int count = std::min(most, length);
    std::vector<Strip> strips(count);
    std::vector<int> edges;
    for (int i = 0; i <= count; i++)
        edges.push_back(start + static_cast<int>(std::int64_t{ length } * i / count));
    auto stripAt = [&](double x) {
        return std::clamp(static_cast<int>((x - start) * count / length), 0, count - 1);
    };
    Point a = outline.back();
    int from = stripAt(a.x);
    for (const Point& b : outline) {
        // Short pieces: what lies between their ends is covered by taking both into every strip.
        const int to = stripAt(b.x);
        for (int k = std::min(from, to); k <= std::max(from, to); k++)
            for (const Point& p : { a, b }) {
                // Where the piece leaves the strip.
                const double x = std::clamp(p.x, double(edges[k]), double(edges[k + 1]));
                const double y =
                    x == p.x || a.x == b.x ? p.y : a.y + (b.y - a.y) * (x - a.x) / (b.x - a.x);
                strips[k].low = std::min(strips[k].low, y);
                strips[k].high = std::max(strips[k].high, y);
            }
        a = b;
        from = to;
    }
    std::vector<CRect> rects;
    for (int k = 0; k < count; k++) {
        if (strips[k].low > strips[k].high)
            continue;
        const int low = static_cast<int>(std::floor(strips[k].low));
        const int high = std::max(low + 1, static_cast<int>(std::ceil(strips[k].high)));
        rects.push_back(upright ? CRect{ low, edges[k], high, edges[k + 1] }
                                : CRect{ edges[k], low, edges[k + 1], high });
    }
    return rects;
}

}

std::vector<CRect> BezierRects(std::span<const CPoint> points, int most)
{
    return OutlineRects(Flatten(points, 4 * most), most);
}

std::vector<CRect> PolygonRects(std::span<const CPoint> corners, int most)
{
    std::vector<Point> outline;
    for (CPoint p : corners)
        outline.push_back({ double(p.x), double(p.y) });
    return OutlineRects(std::move(outline), most);
}
