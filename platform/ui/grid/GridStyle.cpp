#include "platform/ui/grid/GridStyle.h"

#include <tuple>

// All but the font, which is put together from several.
template <class Style>
static auto Attributes(Style& style)
{
    return std::tie(style.value, style.control, style.choiceList, style.toolTip, style.alignment,
                    style.textColor, style.interior, style.wrapText, style.readOnly, style.enabled,
                    style.maxLength, style.validMin, style.validMax, style.validWarning);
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
    if (font && source.font && mode != Exclude)
        font = mode == Override ? source.font->resolve(*font) : font->resolve(*source.font);
    else
        ChangeAttribute(font, source.font, mode);
}

bool CGridStyle::IsEmpty() const
{
    return !font && std::apply([](auto&... mine) { return !(mine || ...); }, Attributes(*this));
}
