#pragma once
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// A CFont is a face at a size: a small value, copied and compared freely, on any thread. Its
// measures come from the face's own design, never from pixels, so a text is equally wide at
// every zoom, on every device and on every machine: "Times New Roman", "Arial" and "Courier New"
// are always the free faces with the same widths.
//
//     CFont font({ .height = -120, .face = "Arial", .weight = 700 });
//     dc.SelectObject(font);
//     dc.TextOut(0, 0, "Allegro");

enum FontPitch {
    FIXED_PITCH = 1,
    VARIABLE_PITCH = 2,
    FF_ROMAN = 16,
    FF_SWISS = 32,
    FF_MODERN = 48
};

struct LOGFONT
{
    double height = 0; // negative: em size; positive: ascent + descent. In the units of use
    std::string face;  // without it, or when it is missing, the pitch and family decide
    int weight = 400;  // 600 and more is bold
    bool italic = false;
    int escapement = 0; // direction of the line, tenths of a degree counter-clockwise
    int pitchAndFamily = 0;

    bool operator==(const LOGFONT&) const = default;
};

struct TEXTMETRIC
{
    int tmHeight, tmAscent, tmDescent, tmInternalLeading, tmExternalLeading, tmAveCharWidth;
};

// One glyph as measures and outline. Units are those of the whole: ems in a face, or the units of
// a font's height. x grows from the pen position, y downwards from the baseline.
struct GlyphShape
{
    // Points follow each other: 'M' and 'L' take one, 'C' takes three. Every part is closed.
    std::string verbs;
    std::vector<float> points; // x, y, x, y, ...
    double advance = 0;
    double left = 0, top = 0, right = 0, bottom = 0; // of the ink; all 0 when there is none
};

// Makes a face known whose glyphs are finished outlines: `glyph` gives the shape of a code in
// ems and is called at most once for each. `ascent` and `descent` are in ems too. A face that is
// known already stays as it is. Call it before the first CFont of that face is made. With the font's
// `file`, printers get real text: smaller files, written faster. The data stays the caller's.
void AddFace(const std::string& face, double ascent, double descent,
             std::function<GlyphShape(char32_t code)> glyph,
             std::span<const unsigned char> file = {});

class CTypeface;

class CFont
{
public:
    CFont() : CFont(LOGFONT{}) {}
    explicit CFont(const LOGFONT& description);

    // Two fonts are equal when they look the same.
    bool operator==(const CFont&) const = default;

    // All in the unit of the height, not rounded.
    double EmSize() const { return m_em; }
    double Ascent() const;
    double Descent() const;
    double AverageCharWidth() const;
    double TextWidth(std::string_view utf8) const;
    // Advance and ink box of one code; the outline is left out.
    GlyphShape Glyph(char32_t code) const;

    int Escapement() const { return m_escapement; }
    const CTypeface& Typeface() const { return *m_typeface; }

private:
    const CTypeface* m_typeface; // lives as long as the process
    double m_em;
    int m_escapement;
};
