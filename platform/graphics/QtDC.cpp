#include "platform/graphics/QtDC.h"

#include "platform/graphics/Canvas.h"

#include <QPainter>

std::unique_ptr<CDC> PaintingDC(QPainter& painter, int dpi, bool printing)
{
    const QPaintDevice* device = painter.device();
    CCanvas canvas{ .dpi = dpi,
                    .size = { device->width(), device->height() },
                    .printing = printing,
                    .painter = &painter };
    if (painter.hasClipping())
        canvas.clip = painter.clipRegion();
    return std::make_unique<CDC>(std::make_unique<CCanvas>(std::move(canvas)));
}
