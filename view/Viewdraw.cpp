#include "view/BVView.h"

#include "engine/layout/Page.h"
#include "engine/layout/Papersiz.h"
#include "engine/layout/notatedc.h"
#include "engine/model/Error.h"
#include "engine/notation/Notwalk.h"
#include "platform/graphics/QtDC.h"

#include <QPainter>
#include <QScrollBar>

static constexpr QRgb Surroundings = qRgb(192, 192, 192);

QSize CBVView::GetViewportSize() const
{
    return (QSizeF(viewport()->size()) * devicePixelRatioF()).toSize();
}

std::unique_ptr<NE::CNotateDC> CBVView::CreateNotateDC(QPainter* painter) const
{
    const int dpi = qRound(logicalDpiY() * devicePixelRatioF());
    auto dc = painter ? PaintingDC(*painter, dpi)
                      : CDC::Measuring(dpi, { GetViewportSize().width(), GetViewportSize().height() });
    const CPoint origin = painter ? CPoint(-horizontalScrollBar()->value(), -verticalScrollBar()->value())
                                  : CPoint();
    return std::make_unique<NE::CNotateDC>(std::move(dc), m_score->GetMusicFontSize(),
                                           std::max(m_zoomPercent * 64 / 100, 1), origin);
}

// The sheet in page view, else the room that the page's systems take.
CSize CBVView::GetPageSize() const
{
    const auto dc = CreateNotateDC(nullptr);
    if (m_pageView) {
        const CSize sheet = GetSheetSize(*GetStaffArrangement()); // tenths of a millimetre
        return { dc->LengthToLogical(sheet.cx * 1000 / 254, true),
                 dc->LengthToLogical(sheet.cy * 1000 / 254, false) };
    }
    const NE::CPage* page = GetCurrentPage();
    return page ? CSize(page->frame.right, page->frame.bottom + page->extraHeight) : CSize();
}

QSize CBVView::GetPagePixels() const
{
    const auto dc = CreateNotateDC(nullptr);
    const CSize size = GetPageSize();
    return { dc->ToPixelsX(size.cx), dc->ToPixelsY(size.cy) };
}

void CBVView::PaintPicture()
{
    const QSize size = GetViewportSize();
    if (m_picture.size() != size)
        m_picture = QImage(size, QImage::Format_RGB32);
    m_picture.fill(Qt::white);
    m_pictureValid = true;
    NE::CPage* page = GetCurrentPage();
    if (!page)
        return;

    QPainter painter(&m_picture);
    if (m_pageView) {
        const QSize sheet = GetPagePixels() - QSize(horizontalScrollBar()->value(), verticalScrollBar()->value());
        painter.fillRect(sheet.width(), 0, size.width(), size.height(), QColor(Surroundings));
        painter.fillRect(0, sheet.height(), size.width(), size.height(), QColor(Surroundings));
    }
    try {
        const auto dc = CreateNotateDC(&painter);
        const int x = horizontalScrollBar()->value();
        const int y = verticalScrollBar()->value();
        const CRect visible(dc->ToLogicalX(x), dc->ToLogicalY(y), dc->ToLogicalX(x + size.width()) + 1,
                            dc->ToLogicalY(y + size.height()) + 1);
        DrawObjectAndDescendents(*page, *dc, &visible);
    } catch (const NE::CNotationException&) {
        // Shows what could be drawn; the next layout makes the page anew.
    }
}

void CBVView::paintEvent(QPaintEvent*)
{
    QPainter painter(viewport());
    if (!m_score) {
        painter.fillRect(viewport()->rect(), Qt::white);
        return;
    }
    if (!m_pictureValid || m_picture.size() != GetViewportSize())
        PaintPicture();
    painter.drawImage(QRectF(viewport()->rect()), m_picture, QRectF(m_picture.rect()));
}
