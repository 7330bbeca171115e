#pragma once
#include "platform/graphics/Font.h"
#include "platform/graphics/Geometry.h"

#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

// A device context: what is drawn goes through it to a picture, to paper, or nowhere when it only
// measures. It keeps the state (mapping, pen, brush, font, colours, clip), and maps positions to
// whole device pixels by itself, so that all devices place everything alike.
//
//     std::unique_ptr<CDC> dc = CDC::Measuring(600, { 4960, 7016 });     // never paints
//     CPicture picture(800, 600);  picture.DC().FillRect(...);           // Picture.h
//     CSavedDC saved(dc);          dc.SelectObject(CPen{ PS_SOLID, 1, RGB(0, 0, 255) });
//
// One thread at a time uses a context; different threads may use different ones.

enum MapMode { MM_TEXT = 1, MM_ANISOTROPIC = 7 };
enum BkMode { TRANSPARENT = 1, OPAQUE = 2 };
enum TextAlign { TA_LEFT = 0, TA_RIGHT = 2, TA_CENTER = 6, TA_TOP = 0, TA_BASELINE = 24 };
enum PenStyle { PS_SOLID = 0, PS_DASH = 1, PS_DOT = 2, PS_NULL = 5 };
enum DeviceCap {
    HORZRES = 8, // size of the page or picture in pixels
    VERTRES = 10,
    ASPECTX = 40, // width and height of a pixel, as a ratio
    ASPECTY = 42,
    LOGPIXELSX = 88, // pixels per inch
    LOGPIXELSY = 90,
};

// Width 0 and 1 is one device pixel, on every device and in every mapping; wider pens grow with
// the mapping. `dash` is the length of a dash; dots stand at a third of it. 0 means six widths.
struct CPen
{
    int style = PS_SOLID;
    int width = 0;
    COLORREF color = RGB(0, 0, 0);
    int dash = 0;

    bool operator==(const CPen&) const = default;
};

struct CBrush
{
    COLORREF color = RGB(0, 0, 0);
    bool hollow = false;

    bool operator==(const CBrush&) const = default;
};

inline constexpr CBrush HOLLOW_BRUSH = { 0, true };

class CCanvas; // what is painted on; see QtDC.h

// Where drawing would leave ink, in device pixels. While a context has one, it paints nothing and
// adds to it, so the box of a sign comes from the code that draws it:
//
//     CInk ink;
//     CInkScope scope(dc, ink);
//     dc.FillRect(...);                 ink.bounds
struct CInk
{
    CRect bounds = {};
    // Also every stroke, glyph and text for itself, when somebody wants them; what is slanted or
    // curved in strips that follow it.
    std::vector<CRect>* pieces = nullptr;

    void Add(const CRect& piece)
    {
        if (piece.IsEmpty())
            return;
        bounds = bounds.Union(piece);
        if (pieces)
            pieces->push_back(piece);
    }
};

class CDC
{
public:
    // A context that only measures: resolution and page size in pixels.
    static std::unique_ptr<CDC> Measuring(int dpi, CSize page);
    // The page that a layout is made for when the system has no printer: 600 dots per inch.
    // Only tests use this.
    static std::unique_ptr<CDC> VirtualPrinter(CSize tenthsOfMillimetre = { 2100, 2970 });

    explicit CDC(std::unique_ptr<CCanvas> canvas);
    ~CDC();
    CDC(const CDC&) = delete;
    CDC& operator=(const CDC&) = delete;

    int GetDeviceCaps(DeviceCap cap) const;
    bool IsPrinting() const; // paper or a file for it
    CInk* GetInk() const { return m_ink; }

    // The state, nested. SaveDC gives the level to return to; -1 means the last one.
    int SaveDC();
    void RestoreDC(int level = -1);

    // Mapping: device = (logical - window origin) x viewport extent / window extent + viewport
    // origin. The extents count in MM_ANISOTROPIC only; no mode change touches the origins.
    int GetMapMode() const { return m_state.mapMode; }
    int SetMapMode(int mode); // returns the old mode, as all these setters do
    CSize SetWindowExt(CSize extent);
    CSize SetViewportExt(CSize extent);
    CPoint SetViewportOrg(CPoint origin);
    CPoint GetViewportOrg() const { return m_state.viewportOrg; }

    // Rounded to the nearest.
    CPoint LPtoDP(CPoint logical) const;
    CRect LPtoDP(const CRect& logical) const;

    double ScaleX() const; // device pixels of a logical unit
    double ScaleY() const;

    // Select what is drawn with. Each returns what was selected before.
    CPen SelectObject(const CPen& pen);
    CBrush SelectObject(const CBrush& brush);
    CFont SelectObject(const CFont& font);
    const CPen& GetPen() const { return m_state.pen; }
    const CFont& GetFont() const { return m_state.font; }

    COLORREF SetTextColor(COLORREF color);
    int SetBkMode(int mode); // OPAQUE fills the cells of a text with the background colour
    int SetTextAlign(int align);
    COLORREF GetTextColor() const { return m_state.textColor; }

    // The clip is kept in device pixels: the mapping does not move it.
    void SetClipRect(const CRect& device); // Only tests use this.

    // Lines leave out their end point: a vertical one from y1 to y2 is y2 - y1 pixels long.
    void Line(CPoint from, CPoint to);
    // Outline by the pen, inside by the brush.
    void Rectangle(const CRect& rect);
    // Without a pen.
    void FillRect(const CRect& rect, COLORREF color);
    void FillPolygon(std::span<const CPoint> points, COLORREF color);
    // Curves of 3n + 1 points, which may lie between pixels: stroked with the pen, or closed, filled and stroked.
    void PolyBezier(std::span<const CPoint> points);
    void FillBezier(std::span<const CPoint> points);

    // Text in UTF-8. (x, y) is the top left corner of the text's cell, or what SetTextAlign says.
    void TextOut(int x, int y, std::string_view text);
    CSize GetTextExtent(std::string_view text) const;
    TEXTMETRIC GetTextMetrics() const;
    // One glyph of the selected font, its baseline starting at (x, y).
    void DrawGlyph(int x, int y, char32_t code);

    CCanvas& Canvas() { return *m_canvas; }

private:
    friend class CInkScope;

    struct State
    {
        int mapMode = MM_TEXT;
        CSize windowExt = { 1, 1 }, viewportExt = { 1, 1 };
        CPoint windowOrg, viewportOrg;
        CPen pen;
        CBrush brush = { RGB(255, 255, 255) };
        CFont font;
        COLORREF textColor = RGB(0, 0, 0), bkColor = RGB(255, 255, 255);
        int bkMode = OPAQUE, textAlign = TA_LEFT;
        std::optional<CRect> clip;
    };

    int PenWidth() const; // device pixels
    void ApplyClip();
    void AddOutline(std::span<const CPoint> device); // to the ink

    std::unique_ptr<CCanvas> m_canvas;
    State m_state;
    std::vector<State> m_saved;
    CInk* m_ink = nullptr;
};

// Saves the state and restores it at the end of the scope.
class CSavedDC
{
public:
    explicit CSavedDC(CDC& dc) : m_dc(dc), m_level(dc.SaveDC()) {}
    ~CSavedDC() { m_dc.RestoreDC(m_level); }
    CSavedDC(const CSavedDC&) = delete;
    CSavedDC& operator=(const CSavedDC&) = delete;

private:
    CDC& m_dc;
    int m_level;
};

// While this object exists, the context adds to the ink what it would paint.
class CInkScope
{
public:
    CInkScope(CDC& dc, CInk& ink) : m_dc(dc), m_previous(std::exchange(dc.m_ink, &ink)) {}
    ~CInkScope() { m_dc.m_ink = m_previous; }
    CInkScope(const CInkScope&) = delete;
    CInkScope& operator=(const CInkScope&) = delete;

private:
    CDC& m_dc;
    CInk* m_previous;
};

// Selects a pen, brush or font and puts the previous one back at the end of the scope.
template <class T>
class CSelected
{
public:
    CSelected(CDC& dc, const T& object) : m_dc(dc), m_previous(dc.SelectObject(object)) {}
    ~CSelected() { m_dc.SelectObject(m_previous); }
    CSelected(const CSelected&) = delete;
    CSelected& operator=(const CSelected&) = delete;

private:
    CDC& m_dc;
    T m_previous;
};

// The area inside a closed curve of 3n + 1 points as at most `most` rectangles, which together
// cover it. For skylines and hit tests; needs no device.
std::vector<CRect> BezierRects(std::span<const CPoint> points, int most = 32);
// The same for an area with straight sides.
std::vector<CRect> PolygonRects(std::span<const CPoint> corners, int most);
