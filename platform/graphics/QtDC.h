#pragma once
#include "platform/graphics/DC.h"

#include <QColor>
#include <QRect>

class QPainter;
class QPagedPaintDevice;

// The bridge to Qt, for platform/ui and the folders above it. The engine never includes it.
//
//     QImage page(...);  QPainter painter(&page);  auto dc = PaintingDC(painter, 96);
//
// While the context lives it owns the painter's state: drawing past it, between two of its calls,
// needs painter.save() and restore().

std::unique_ptr<CDC> PaintingDC(QPainter& painter, int dpi, bool printing = false);

inline QColor ToQt(COLORREF c) { return QColor(c & 255, c >> 8 & 255, c >> 16 & 255); }
inline COLORREF FromQt(const QColor& c) { return RGB(c.red(), c.green(), c.blue()); }
inline QRect ToQt(const CRect& r) { return QRect(r.left, r.top, r.Width(), r.Height()); }
inline CRect FromQt(const QRect& r)
{
    return { r.x(), r.y(), r.x() + r.width(), r.y() + r.height() };
}
