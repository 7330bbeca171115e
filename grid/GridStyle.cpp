#include "grid/GridStyle.h"

#include <algorithm>
#include <tuple>

// Returns the attributes that are replaced as a whole. The others are merged.
template <class Style>
static auto Attributes(Style& style)
{
    return std::tie(style.value, style.control, style.choiceList, style.keptChoice, style.toolTip,
                    style.label, style.picture, style.textColor, style.negativeColor,
                    style.interior, style.frame, style.wrapText, style.ellipsis, style.format,
                    style.places, style.floatCell, style.floatOver, style.readOnly, style.enabled,
                    style.triState, style.allowEnter, style.autoSize, style.maxLength,
                    style.validMin, style.validMax, style.validWarning, style.baseStyle,
                    style.rightToLeft, style.scrollBar);
}

template <class T>
static void ChangeAttribute(std::optional<T>& mine, const std::optional<T>& source,
                            CGridStyle::Mode mode)
{
    if (!source)
        return;
    if (mode == CGridStyle::Exclude)
        mine.reset();
    else if (mode == CGridStyle::Override || !mine)
        mine = source;
}

// Across and upright are two attributes.
static void ChangeAlignment(std::optional<Qt::Alignment>& mine,
                            const std::optional<Qt::Alignment>& source, CGridStyle::Mode mode)
{
    Qt::Alignment both;
    for (const Qt::Alignment part : { Qt::AlignHorizontal_Mask, Qt::AlignVertical_Mask }) {
        const auto get = [part](const std::optional<Qt::Alignment>& alignment) {
            const Qt::Alignment found = alignment.value_or(Qt::Alignment()) & part;
            return found ? std::optional(found) : std::nullopt;
        };
        std::optional<Qt::Alignment> changed = get(mine);
        ChangeAttribute(changed, get(source), mode);
        both |= changed.value_or(Qt::Alignment());
    }
    mine = both ? std::optional(both) : std::nullopt;
}

static void ChangeFont(std::optional<QFont>& mine, const std::optional<QFont>& source,
                       CGridStyle::Mode mode)
{
    if (!mine || !source) {
        ChangeAttribute(mine, source, mode);
    } else if (mode == CGridStyle::Exclude) {
        mine->setResolveMask(mine->resolveMask() & ~source->resolveMask());
    } else {
        const uint named = mine->resolveMask() | source->resolveMask();
        mine = mode == CGridStyle::Override ? source->resolve(*mine) : mine->resolve(*source);
        mine->setResolveMask(named);
    }
}

static void ChangeBorders(std::optional<CGridBorders>& mine,
                          const std::optional<CGridBorders>& source, CGridStyle::Mode mode)
{
    if (!mine || !source) {
        if (mode != CGridStyle::Exclude)
            ChangeAttribute(mine, source, mode);
        return;
    }
    for (const auto side :
         { &CGridBorders::left, &CGridBorders::right, &CGridBorders::top, &CGridBorders::bottom })
        ChangeAttribute((*mine).*side, (*source).*side, mode);
    if (*mine == CGridBorders())
        mine.reset();
}

static void ChangeUserAttributes(CGridUserAttributeMap& mine, const CGridUserAttributeMap& source,
                                 CGridStyle::Mode mode)
{
    for (const auto& [id, attribute] : source) {
        if (mode == CGridStyle::Exclude)
            mine.erase(id);
        else if (mode == CGridStyle::Override)
            mine[id] = attribute;
        else
            mine.emplace(id, attribute);
    }
}

void CGridStyle::ChangeStyle(const CGridStyle& source, Mode mode)
{
    if (mode == Copy) {
        *this = source;
        return;
    }
    const auto sources = Attributes(source);
    std::apply(
        [&](auto&... mine) {
            std::apply([&](auto&... theirs) { (ChangeAttribute(mine, theirs, mode), ...); },
                       sources);
        },
        Attributes(*this));
    ChangeAlignment(alignment, source.alignment, mode);
    ChangeFont(font, source.font, mode);
    ChangeBorders(borders, source.borders, mode);
    ChangeUserAttributes(userAttributes, source.userAttributes, mode);
}

bool CGridStyle::IsEmpty() const
{
    return !alignment && !font && !borders && userAttributes.empty() &&
           std::apply([](auto&... mine) { return !(mine || ...); }, Attributes(*this));
}

QMargins CGridStyle::GetBorderWidths() const
{
    const auto get = [this](std::optional<QPen> CGridBorders::*side) {
        const QPen pen = borders ? ((*borders).*side).value_or(Qt::NoPen) : Qt::NoPen;
        return pen.style() == Qt::NoPen ? 0 : std::max(pen.width(), 1);
    };
    return { get(&CGridBorders::left), get(&CGridBorders::top), get(&CGridBorders::right),
             get(&CGridBorders::bottom) };
}

// A plain colour becomes white, a pattern black on white.
static QBrush MakeBlackOnWhite(const QBrush& brush)
{
    if (brush.style() == Qt::SolidPattern || brush.gradient())
        return Qt::white;
    if (brush.style() != Qt::TexturePattern)
        return { Qt::black, brush.style() };
    QImage image = brush.textureImage();
    if (image.format() == QImage::Format_Mono) // see MakePatternBrush
        image.setColorTable({ qRgb(0, 0, 0), qRgb(255, 255, 255) });
    return image.convertToFormat(QImage::Format_Mono);
}

void CGridStyle::MakeBlackAndWhite()
{
    textColor.reset();
    negativeColor.reset();
    frame.reset();
    if (interior)
        interior = MakeBlackOnWhite(*interior);
    if (!borders)
        return;
    for (const auto side :
         { &CGridBorders::left, &CGridBorders::right, &CGridBorders::top, &CGridBorders::bottom }) {
        if (auto& pen = (*borders).*side)
            pen->setColor(Qt::black);
    }
}
