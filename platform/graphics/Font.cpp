#include "platform/graphics/Font.h"

#include "platform/graphics/Canvas.h"
#include "platform/graphics/Typeface.h"

#include <QFontDatabase>
#include <QFontMetricsF>
#include <QGlyphRun>
#include <QGuiApplication>
#include <QPainterPath>
#include <QRawFont>
#include <QTextLayout>
#include <QtEndian>

#include <clocale>
#include <map>
#include <memory>
#include <optional>
#include <tuple>

void EnsureGuiApplication()
{
    static std::once_flag once;
    std::call_once(once, [] {
        if (QCoreApplication::instance())
            return;
        static int count = 3;
        static char name[] = "solvio", option[] = "-platform", platform[] = "offscreen";
        static char* arguments[] = { name, option, platform, nullptr };
        new QGuiApplication(count, arguments); // needed to the very end
        std::setlocale(LC_NUMERIC, "C");
    });
}

namespace {

// ---- Pieces of a text ---------------------------------------------------------------------------

// Characters that look the same whatever stands beside them. All others (marks that combine,
// scripts that join or reorder) are shaped with their whole text.
bool StandsAlone(char32_t c)
{
    static constexpr struct
    {
        char32_t first, last;
    } ranges[] = {
        { 0x20, 0x2FF },      // Latin
        { 0x370, 0x482 },     // Greek, Cyrillic
        { 0x48A, 0x58F },     // Cyrillic, Armenian
        { 0x1E00, 0x200A },   // Latin, Greek, spaces
        { 0x2010, 0x2029 },   // punctuation
        { 0x2030, 0x205F },   //
        { 0x2070, 0x20CF },   // super- and subscripts, currencies
        { 0x2100, 0x2DFF },   // symbols
        { 0x2E80, 0x3029 },   // Chinese, Japanese, Korean
        { 0x3030, 0x3098 },   //
        { 0x309B, 0xA4CF },   //
        { 0xAC00, 0xD7A3 },   //
        { 0xE000, 0xFAFF },   // private use, more Chinese
        { 0xFF00, 0xFFEF },   // full width forms
        { 0x1D000, 0x1D164 }, // musical symbols
        { 0x20000, 0x3FFFF }, // more Chinese
    };
    for (auto& range : ranges)
        if (c <= range.last)
            return c >= range.first;
    return false;
}

// ---- Faces of the system ------------------------------------------------------------------------

void Append(GlyphShape& shape, const QPainterPath& path, double scale)
{
    auto add = [&](const QPainterPath::Element& e) {
        shape.points.push_back(static_cast<float>(e.x * scale));
        shape.points.push_back(static_cast<float>(e.y * scale));
    };
    for (int i = 0; i < path.elementCount(); i++) {
        const QPainterPath::Element& e = path.elementAt(i);
        if (e.type != QPainterPath::CurveToDataElement)
            shape.verbs += e.isMoveTo() ? 'M' : e.isLineTo() ? 'L' : 'C';
        add(e);
    }
}

class CSystemTypeface : public CTypeface
{
public:
    CSystemTypeface(std::string family, bool isBold, bool isItalic) : m_family(std::move(family))
    {
        bold = isBold;
        italic = isItalic;
        QRawFont font = QRawFont::fromFont(ShapingFont(*this));
        ascent = font.ascent() / ShapingSize;
        descent = font.descent() / ShapingSize;
        averageWidth = font.averageCharWidth() / ShapingSize;

        // Line heights and average widths come from the table that other systems take them from.
        QByteArray table = font.fontTable("OS/2");
        auto number = [&](int offset) {
            return qFromBigEndian<qint16>(table.constData() + offset) / font.unitsPerEm();
        };
        if (table.size() >= 78 && font.unitsPerEm() > 0 && number(74) > 0) {
            averageWidth = number(2);
            ascent = number(74);
            descent = number(76);
        }
    }

    const std::string* SystemFamily() const override { return &m_family; }

protected:
    GlyphShape Make(const std::u32string& piece) const override
    {
        const double scale = 1.0 / ShapingSize;
        const QString text = QString::fromStdU32String(piece);
        const QFont font = ShapingFont(*this);
        GlyphShape shape;
        shape.advance = QFontMetricsF(font).horizontalAdvance(text) * scale;

        QTextLayout layout(text, font);
        layout.beginLayout();
        QTextLine line = layout.createLine();
        layout.endLayout();
        if (!line.isValid())
            return shape;
        QPainterPath ink;
        for (const QGlyphRun& run : layout.glyphRuns()) {
            const QRawFont rawFont = run.rawFont();
            const QList<quint32> glyphs = run.glyphIndexes();
            const QList<QPointF> positions = run.positions();
            for (int i = 0; i < glyphs.size(); i++)
                ink.addPath(rawFont.pathForGlyph(glyphs[i]).translated(positions[i] -
                                                                       QPointF(0, line.ascent())));
        }
        Append(shape, ink, scale);
        const QRectF box = ink.boundingRect();
        shape.left = box.left() * scale;
        shape.top = box.top() * scale;
        shape.right = box.right() * scale;
        shape.bottom = box.bottom() * scale;
        return shape;
    }

private:
    std::string m_family;
};

// ---- Faces made of finished outlines ------------------------------------------------------------

class COutlineTypeface : public CTypeface
{
public:
    COutlineTypeface(std::function<GlyphShape(char32_t)> glyph, std::span<const unsigned char> file)
        : m_glyph(std::move(glyph)), m_file(file)
    {
    }

    const std::string* FileFamily() const override
    {
        std::call_once(m_added, [this] {
            if (m_file.empty())
                return;
            EnsureGuiApplication();
            const int id = QFontDatabase::addApplicationFontFromData(
                QByteArray(reinterpret_cast<const char*>(m_file.data()),
                           static_cast<qsizetype>(m_file.size())));
            const QStringList families = QFontDatabase::applicationFontFamilies(id);
            if (!families.isEmpty())
                m_family = families[0].toStdString();
        });
        return m_family ? &*m_family : nullptr;
    }

protected:
    GlyphShape Make(const std::u32string& piece) const override
    {
        GlyphShape all;
        for (char32_t code : piece) {
            GlyphShape one = m_glyph(code);
            if (piece.size() == 1)
                return one;
            all.verbs += one.verbs;
            for (std::size_t i = 0; i < one.points.size(); i++)
                all.points.push_back(one.points[i] + (i % 2 ? 0 : static_cast<float>(all.advance)));
            all.advance += one.advance;
        }
        return all;
    }

private:
    std::function<GlyphShape(char32_t)> m_glyph;
    std::span<const unsigned char> m_file;
    mutable std::once_flag m_added;
    mutable std::optional<std::string> m_family;
};

// ---- All faces ----------------------------------------------------------------------------------

struct Faces
{
    std::mutex lock;
    std::map<std::tuple<std::string, bool, bool>, std::unique_ptr<CTypeface>> system;
    std::map<std::string, std::unique_ptr<CTypeface>> outlines;
};

Faces& AllFaces()
{
    static Faces* faces = new Faces; // fonts are drawn with until the process ends
    return *faces;
}

// The free face with the same widths, also where the named one is installed: a page then breaks
// alike on every machine.
const char* StandIn(const std::string& face)
{
    static constexpr struct
    {
        const char *named, *used;
    } standIns[] = {
        { "Times New Roman", "Liberation Serif" },
        { "Times", "Liberation Serif" },
        { "Arial", "Liberation Sans" },
        { "Helvetica", "Liberation Sans" },
        { "Arial Narrow", "Liberation Sans Narrow" },
        { "Courier New", "Liberation Mono" },
        { "Courier", "Liberation Mono" },
    };
    for (auto& s : standIns)
        if (face == s.named)
            return s.used;
    return nullptr;
}

std::string FamilyOf(const LOGFONT& description)
{
    if (const char* used = StandIn(description.face))
        return used;
    if (!description.face.empty() &&
        QFontDatabase::hasFamily(QString::fromStdString(description.face)))
        return description.face;
    if (description.pitchAndFamily % 4 == FIXED_PITCH ||
        (description.pitchAndFamily & 0xF0) == FF_MODERN)
        return "Liberation Mono";
    return (description.pitchAndFamily & 0xF0) == FF_SWISS ? "Liberation Sans" : "Liberation Serif";
}

}

QFont ShapingFont(const CTypeface& typeface)
{
    QFont font(QString::fromStdString(*typeface.SystemFamily()));
    font.setPixelSize(ShapingSize);
    font.setBold(typeface.bold);
    font.setItalic(typeface.italic);
    font.setHintingPreference(QFont::PreferNoHinting);
    font.setKerning(false);
    font.setLetterSpacing(QFont::AbsoluteSpacing, 1 / 64.0); // keeps letters from joining
    return font;
}

std::vector<std::u32string> CTypeface::Split(std::string_view utf8)
{
    std::u32string text =
        QString::fromUtf8(utf8.data(), static_cast<qsizetype>(utf8.size())).toStdU32String();
    std::erase_if(text, [](char32_t c) { return c < 0x20 || c == 0x7F; });
    if (!std::all_of(text.begin(), text.end(), StandsAlone))
        return { text };
    std::vector<std::u32string> pieces;
    pieces.reserve(text.size());
    for (char32_t c : text)
        pieces.emplace_back(1, c);
    return pieces;
}

const GlyphShape& CTypeface::Shape(const std::u32string& piece) const
{
    std::atomic<const GlyphShape*>* common =
        piece.size() == 1 && piece[0] < m_common.size() ? &m_common[piece[0]] : nullptr;
    if (common)
        if (const GlyphShape* shape = common->load(std::memory_order_acquire))
            return *shape;
    std::lock_guard guard(m_lock);
    auto found = m_shapes.find(piece);
    if (found == m_shapes.end())
        found = m_shapes.emplace(piece, Make(piece)).first;
    if (common)
        common->store(&found->second, std::memory_order_release);
    return found->second;
}

const CTypeface& CTypeface::Find(const LOGFONT& description)
{
    Faces& faces = AllFaces();
    std::lock_guard guard(faces.lock);
    if (auto found = faces.outlines.find(description.face); found != faces.outlines.end())
        return *found->second;
    EnsureGuiApplication();
    const bool bold = description.weight >= 600;
    std::string family = FamilyOf(description);
    std::unique_ptr<CTypeface>& face = faces.system[{ family, bold, description.italic }];
    if (!face)
        face = std::make_unique<CSystemTypeface>(family, bold, description.italic);
    return *face;
}

void AddFace(const std::string& face, double ascent, double descent,
             std::function<GlyphShape(char32_t code)> glyph, std::span<const unsigned char> file)
{
    Faces& faces = AllFaces();
    std::lock_guard guard(faces.lock);
    std::unique_ptr<CTypeface>& place = faces.outlines[face];
    if (place)
        return;
    place = std::make_unique<COutlineTypeface>(std::move(glyph), file);
    place->ascent = ascent;
    place->descent = descent;
    place->averageWidth = 0.5;
}

CFont::CFont(const LOGFONT& description)
    : m_typeface(&CTypeface::Find(description)), m_em(-description.height),
      m_escapement(description.escapement)
{
    if (m_em < 0)
        m_em = description.height / (m_typeface->ascent + m_typeface->descent);
    if (m_em == 0)
        m_em = 12;
}

double CFont::Ascent() const { return m_em * m_typeface->ascent; }
double CFont::Descent() const { return m_em * m_typeface->descent; }
double CFont::AverageCharWidth() const { return m_em * m_typeface->averageWidth; }

double CFont::TextWidth(std::string_view utf8) const
{
    return m_em * m_typeface->ForEachPiece(utf8, [](const GlyphShape&, double) {});
}

GlyphShape CFont::Glyph(char32_t code) const
{
    const GlyphShape& shape = m_typeface->Shape(std::u32string(1, code));
    GlyphShape measures;
    measures.advance = shape.advance * m_em;
    measures.left = shape.left * m_em;
    measures.top = shape.top * m_em;
    measures.right = shape.right * m_em;
    measures.bottom = shape.bottom * m_em;
    return measures;
}
