#include "grid/GridPatterns.h"

#include <QImage>

#include <algorithm>
#include <cstdint>

// Each pattern is eight rows of eight pixels, from the top left. A set bit is background.
static constexpr std::uint64_t Patterns[GridPatternCount] = {
    0x4411441144114411, 0x55aa55aa55aa55aa, 0xbbeebbeebbeebbee, 0xeeffbbffeeffbbff,
    0xffffeeffffffbbff, 0xfbffbffffaffafff, 0xffff0000ffff0000, 0xcccccccccccccccc,
    0x55cc994455cc9944, 0x4499cc554499cc55, 0x5555999955559999, 0x5500990055009900,
    0xff00ffffff00ffff, 0xdddddddddddddddd, 0xeeddbb77eeddbb77, 0x77bbddee77bbddee,
    0xee00eeeeee00eeee, 0xee55bb55eebb55ee, 0x88ffffffffffffff, 0xfefffefffefffeff,
    0xfefffbffefffbfff, 0xf7fffdff7fffdfff, 0x88fffefffefffeff, 0x00ffffffffffffff,
    0xfefefefefefefefe, 0xfefdfbf7efdfbf7f, 0xf7fbfdfe7fbfdfef, 0x00fefefefefefefe,
    0x0000ffffffffffff, 0xf3f3f3f3f3f3f3f3, 0xf3f9fc7e3f9fcfe7, 0xe7cf9f3f7efcf9f3,
    0x0000f3f3f3f3f3f3, 0x1111111111111111, 0x5555555555555555, 0xb1b1b1b1b1b1b1b1,
    0x5151515151515151, 0x000000ff000000ff, 0x00ff00ff00ff00ff, 0x000000ffff00ffff,
    0x000000ff00ff00ff,
};

static constexpr QRgb Palette[GridPaletteSize] = {
    0x000001, 0x0000ff, 0x00ff00, 0x00ffff, 0xff0000, 0xff00ff, 0xffff00,
    0xffffff, 0x000080, 0x008000, 0x008080, 0x800000, 0x800080, 0x808000,
    0x808080, 0xc0c0c0, 0xc0dcc0, 0xa6caf0, 0xfffbf0, 0xa0a0a4,
};

QBrush MakePatternBrush(int index, const QColor& foreground, const QColor& background)
{
    constexpr int Side = 8;
    if (index < 0 || index >= GridPatternCount)
        return Qt::NoBrush;
    QImage image(Side, Side, QImage::Format_Mono);
    image.setColorTable({ foreground.rgba(), background.rgba() });
    for (int i = 0; i < Side * Side; ++i)
        image.setPixel(i % Side, i / Side, Patterns[index] >> (Side * Side - 1 - i) & 1);
    return image;
}

QColor GetPaletteColor(int index)
{
    return index >= 0 && index < GridPaletteSize ? QColor(Palette[index]) : QColor();
}

std::optional<int> FindPaletteColor(const QColor& color)
{
    const auto found = std::find(std::begin(Palette), std::end(Palette), color.rgb() & RGB_MASK);
    return found == std::end(Palette) ? std::nullopt : std::optional(int(found - Palette));
}
