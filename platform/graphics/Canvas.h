#pragma once
#include "platform/graphics/Geometry.h"

#include <QFont>
#include <QRawFont>
#include <QRegion>

#include <array>
#include <optional>
#include <vector>

class CTypeface;
class QPainter;

// What a device context draws on. Without a painter it only measures.
class CCanvas
{
public:
    int dpi = 96;
    CSize size; // pixels
    bool printing = false;
    QPainter* painter = nullptr;
    std::optional<QRegion> clip = {}; // what the painter was limited to when the context began

    // A font from its file, for printers, with the glyphs of its codes.
    struct FileFont
    {
        const CTypeface* typeface;
        double em;
        QRawFont font;
        std::array<quint32, 256> glyphs;
    };
    std::vector<FileFont> fileFonts = {};
};

// Texts are shaped at this many pixels and then scaled, so that no size has widths of its own.
inline constexpr int ShapingSize = 2048;
QFont ShapingFont(const CTypeface& typeface);

// Fonts need Qt's application object. A program without one, such as a test of the engine, gets
// one that opens no display.
void EnsureGuiApplication();
