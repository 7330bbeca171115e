#include "platform/graphics/Picture.h"

#include "platform/graphics/Canvas.h"
#include "platform/graphics/QtDC.h"

#include <QImage>
#include <QPageLayout>
#include <QPainter>
#include <QPdfWriter>
#include <QSaveFile>

// ---- Picture ------------------------------------------------------------------------------------

struct CPicture::Image
{
    QImage pixels;
    QPainter painter;
};

CPicture::CPicture(int width, int height, int dpi) : m_image(std::make_unique<Image>())
{
    EnsureGuiApplication();
    m_image->pixels = QImage(width, height, QImage::Format_RGB32);
    m_image->pixels.fill(Qt::white);
    m_image->painter.begin(&m_image->pixels);
    m_dc = PaintingDC(m_image->painter, dpi);
}

CPicture::~CPicture() = default;

int CPicture::Width() const { return m_image->pixels.width(); }
int CPicture::Height() const { return m_image->pixels.height(); }
COLORREF CPicture::Pixel(int x, int y) const { return FromQt(m_image->pixels.pixelColor(x, y)); }

bool CPicture::operator==(const CPicture& other) const
{
    return m_image->pixels == other.m_image->pixels;
}

bool CPicture::Save(const std::string& path) const
{
    return m_image->pixels.save(QString::fromStdString(path));
}

// ---- PDF ----------------------------------------------------------------------------------------

struct CPdf::Writer
{
    explicit Writer(const std::string& path) : file(QString::fromStdString(path)), writer(&file) {}

    QSaveFile file; // keeps the old file until the new one is whole
    QPdfWriter writer;
    QPainter painter;
};

CPdf::CPdf(const std::string& path, CSize paper, const std::string& title, int dpi)
{
    EnsureGuiApplication();
    m_writer = std::make_unique<Writer>(path);
    (void)m_writer->file.open(QIODevice::WriteOnly); // Close() tells whether it was written
    QPdfWriter& writer = m_writer->writer;
    writer.setTitle(QString::fromStdString(title));
    writer.setResolution(dpi);
    writer.setPageLayout(QPageLayout(QPageSize(QSizeF(paper.cx / 10.0, paper.cy / 10.0),
                                               QPageSize::Millimeter, {}, QPageSize::ExactMatch),
                                     QPageLayout::Portrait, {}));
    m_writer->painter.begin(&writer);
    m_dc = PaintingDC(m_writer->painter, dpi, true);
}

CPdf::~CPdf() { Close(); }

void CPdf::NewPage() { m_writer->writer.newPage(); }

bool CPdf::Close()
{
    if (!m_writer->painter.isActive())
        return false;
    return m_writer->painter.end() && m_writer->file.commit();
}
