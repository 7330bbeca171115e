#pragma once
#include "engine/layout/drawing/GlyphMetrics.h"
#include "engine/layout/drawing/StateFlags.h"
#include "engine/model/values/MusicDefinitions.h"

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace NE {

class CFontDescription;

// The drawing context through which every object of a score draws, measures and is hit: a device
// context with the music font, a zoom and a logical unit of 1/64 staff space.
//
//     CNotateDC dc(picture.DC(), 90, 64);          9 point, 100 %
//     dc.DrawStaffLines(0, 2000, 5);
//     dc.DrawClef(ClefTreble, 5, false);
//     CRect covered = dc.GetClefRect(ClefTreble, 5, false);
//
// The extent of a sign is taken from its drawing: Measure runs any drawing code and returns its
// bounding box in logical units. The Get...Rect functions do that for a single sign.
//
// Staff steps count half spaces downwards from the top line, which is step 0 and lies at y 0.
// Glyphs stand on a baseline half a space below their step: at (step + 1) x 32.
//
// `state` is the state-flag word of the object that is drawn: it decides the colour, and an object
// with a Hidden bit is not drawn at all (but still measured).
class CNotateDC : public CGlyphMetrics
{
public:
    // The destructor restores the state of `dc`. The zoom is in 64ths.
    CNotateDC(CDC& dc, int musicFontSize, int zoom, CPoint origin = {});
    CNotateDC(std::unique_ptr<CDC> dc, int musicFontSize, int zoom, CPoint origin = {});
    // Another size or zoom on the same device, for symbols inside a text.
    CNotateDC(CNotateDC& other, int musicFontSize, int zoom);
    ~CNotateDC();
    CNotateDC(const CNotateDC&) = delete;
    CNotateDC& operator=(const CNotateDC&) = delete;

    CDC* DC;                 // for drawing that this class has no function for
    const int MusicFontSize; // tenths of a point
    const int Zoom;
    int OriginX, OriginY; // the viewport origin that the page starts from, in pixels

    bool IsPrinting() const { return DC->IsPrinting(); }

    // ---- What the host sets for its drawing -----------------------------------------------------
    // How the performed time of notes is shown: 0 not at all, 1 to 4 as a box.
    int AttackDisplayMode = 0;
    bool ShowVelocity = false;
    // Asks the view to paint a rectangle again (device pixels). Empty without a view.
    std::function<void(const CRect&)> InvalidateRect;

    // ---- Modes ----------------------------------------------------------------------------------
    enum Mode {
        NoMode = 0,
        PixelsWithMusicFont = 1,
        LogicalWithMusicFont = 2,
        Pixels = 3,
        Logical = 4,
        LogicalWithTextFont = 5,
    };
    int SetDrawMode(int mode); // returns the previous mode
    // Enters LogicalWithTextFont with a font of the global font array. Returns the previous mode.
    int SelectTextFont(int globalFontIndex);
    // That font in logical units.
    CFont GetTextFont(int globalFontIndex) const;

    // Cue size: for glyphs, and for the widths of stems and beams.
    void BeginSmallFont();
    void EndSmallFont();
    bool IsSmallFontActive() const { return m_smallFont; }

    // ---- Units ----------------------------------------------------------------------------------
    // The engine's own conversions: truncated, without the origin.
    int ToPixelsX(int x) const { return x * ViewportExtX / WindowExtX; }
    int ToPixelsY(int y) const { return y * ViewportExtY / WindowExtY; }
    int ToLogicalX(int x) const { return x * WindowExtX / ViewportExtX; }
    int ToLogicalY(int y) const { return y * WindowExtY / ViewportExtY; }
    CRect DeviceToLogicalRect(const CRect& pixels) const; // at least 1 x 1
    CRect LogicalToDeviceRect(const CRect& logical) const;
    int StepToLogicalY(int step) const { return (step + 1) * 32; } // the baseline of its glyphs
    int StepToDeviceY(int step) const;
    // Thousandths of an inch to logical units.
    int LengthToLogical(int thousandths, bool horizontal) const;

    // ---- Colours --------------------------------------------------------------------------------
    using enum StateFlags::Flag;
    COLORREF GetStateColor(int state) const;
    COLORREF GetFlagColor(int flag) const;
    // Sets the colour of selected, played or marked objects, for the whole process.
    static void SetStateColor(int flag, COLORREF color);
    // False when printing or measuring: the selection must not affect the layout.
    bool MarksSelection() const { return !IsPrinting() && !DC->GetInk(); }
    // Is an object with that state to be left out?
    bool IsHidden(int state) const { return state & Hidden && !DC->GetInk(); }

    // ---- Measuring ------------------------------------------------------------------------------
    // Returns the area that draw(dc) would cover. Nothing is painted, and hidden objects are
    // measured too. `pieces` receives one rectangle for each stroke and glyph, for outlines.
    template <class Draw>
    CRect Measure(Draw draw, std::vector<CRect>* pieces = nullptr) const;

    // ---- Distances that the notation asks for ---------------------------------------------------
    static constexpr int BeamSpacing = 48;             // from beam to beam
    static constexpr int MaxBeamStub = 72;             // longest partial beam
    static constexpr int OneLineBarlineReach = 96;     // of a barline above and below a single line
    static constexpr int HyphenWidth = 32;             // room of one hyphen between syllables
    static constexpr int HyphenLength = 32;            // line drawn for one hyphen
    static constexpr int OrnamentLimit = -32;          // ornaments never stand lower above a staff
    static constexpr int StaffLineClearance = 32;      // of articulations around the staff
    int GetArticulationGap() const { return MinLine; } // between two marks on one note
    // No command uses this.
    int GetHeadRightX(bool up, bool cue, bool leftOfStem, int x) const; // logical; ties start here

    // ---- Glyphs ---------------------------------------------------------------------------------
    // Logical, the baseline at y.
    void DrawGlyph(int x, int y, int code, int state = 0);
    CRect GetGlyphRect(int x, int y, int code) const;
    // On a staff step, moved down by dyPx.
    void DrawGlyphOnStep(int xPx, int step, int code, int state = 0, int dyPx = 0);
    CRect GetGlyphRectOnStaff(int code, bool cue, int x, int step) const; // No command uses this.
    // A string of music-font characters ("mf", "12"), the baseline at a pixel y or on a step.
    void DrawMusicText(int xPx, int baselinePx, std::string_view text, int state = 0);
    CSize GetMusicTextExtent(std::string_view text) const; // logical
    // A short text centred on x and on a staff step: the count of a multi-measure rest.
    void DrawTextAtStep(int x, int step, std::string_view text, int state = 0);
    CRect GetTextAtStepRect(int x, int step, std::string_view text) const;

    // ---- Notes ----------------------------------------------------------------------------------
    // x is the chord's; its heads stand centred on it. `up`: stem direction; `cue`: cue size;
    // `leftOfStem`: the side of the head, which is the normal one for a stem that goes up.
    int GetNoteStemX(bool up, bool cue, int xPx) const; // pixels
    int GetNoteStemLogicalX(bool up, bool cue, int x) const;
    int GetNoteHeadX(bool up, bool cue, bool leftOfStem, int xPx) const; // pixels
    // No command uses this.
    int GetNoteHeadLogicalX(bool up, bool cue, bool leftOfStem, int x) const;

    // A letter A to G is written inside the large heads 229 and 230.
    void DrawNoteHead(int code, bool cue, int step, int xPx, bool up, bool leftOfStem,
                      char letter = 0, int state = 0);
    CRect GetNoteHeadRect(int code, bool cue, int step, int x, bool up, bool leftOfStem) const;
    // From the head on `step` to endY (logical). `beams` places the slash of grace notes.
    void DrawStem(bool up, bool cue, bool slash, int beams, int xPx, int step, int endY,
                  int state = 0);
    // y: the stem's far end, logical.
    void DrawFlags(int count, bool up, bool cue, int xPx, int y, int state = 0);
    // `otherSide`: for a head on the unusual side of its stem.
    void DrawLedgerLine(int step, bool cue, int xPx, bool up, bool otherSide, int state = 0);
    void DrawDots(int count, int step, int x, int dy, int state = 0);
    CRect GetDotRect(int step, int x, int dy) const; // of one dot

    // Duration classes: -3 breve, -2 whole, -1 half, 0 quarter, 1 eighth ...
    void DrawRest(int durationClass, int step, int dots, int xPx = 0, int state = 0);
    CRect GetRestRect(int durationClass, int step, int dots) const;
    // No command uses this.
    int GetRestExtent(int step, bool up, int durationClass, int margin) const;

    // `small`: the caller has selected the cue font.
    void DrawAccidental(AccidentalCode code, bool small, int step, bool up, int x, int state = 0);
    CRect GetAccidentalRect(AccidentalCode code, bool small, int step, int x) const;

    // ---- Marks on notes -------------------------------------------------------------------------
    static constexpr int NoArticulation = 99;
    static int GetArticulationGlyph(int kind, bool above); // 0 for none
    // One or two marks centred on x, from y downwards.
    void DrawArticulation(int kind1, int kind2, bool above, int x, int y, int state = 0);
    CRect GetArticulationRect(int kind1, int kind2, bool above, int x, int y) const;
    // Moves a y from a staff line into the middle of a space.
    int SnapToSpaceMiddle(int y, bool up) const;
    // Turns and mordents, kinds 4 to 7.
    void DrawOrnamentSign(int x, int y, int kind, AccidentalCode above, AccidentalCode below,
                          int state = 0);

    // ---- Signatures -----------------------------------------------------------------------------
    void DrawClef(ClefCode clef, int lines, bool cue, int state = 0);
    CRect GetClefRect(ClefCode clef, int lines, bool cue) const;
    // Naturals for what the old key had and the new one lacks, then the new accidentals.
    void DrawKeySignature(const CKeyDef& key, const CKeyDef& old, ClefCode clef, int state = 0);
    CRect GetKeySignatureRect(const CKeyDef& key, const CKeyDef& old, ClefCode clef) const;
    void DrawMeter(const CMeterDef& meter, int lines, int state = 0);

    // ---- Lines ----------------------------------------------------------------------------------
    enum BarlineType {
        ThinBarline = 0,
        DoubleBarline = 1,
        ThinThickBarline = 2,
        ThickThinBarline = 3,
        ThinThickThinBarline = 4,
        DottedBarline = 5,
        DashedBarline = 6,
        NoBarline = 7,
        AdjustmentBarline = 8, // shown only while the host shows adjustment barlines
    };
    struct Barline
    {
        int type = ThinBarline;
        int x = 0;               // pixels
        int top = 0, bottom = 0; // pixels
        bool leftDots = false, rightDots = false;
        std::vector<int> dotYs = {}; // middle line of every staff, logical
        bool toLeft = false;         // the barline ends at x instead of starting there
    };
    void DrawBarline(const Barline& barline, int state = 0);
    CRect GetBarlineRect(const Barline& barline) const; // starts at x 0 or ends there

    // From x1 to x2, logical; the ends moved by dx1 and dx2 pixels.
    void DrawStaffLines(int x1, int x2, int count, int dx1 = 0, int dx2 = 0, int state = 0);

    // One piece of a beam, in pixels: it covers xa to xb on the line from `from` to `to`.
    struct Beam
    {
        bool up = true;
        bool cue = false;
        int level = 1;        // 1 is the outermost
        bool half = false;    // half the distance between levels
        bool shorten = false; // a partial beam, free on both sides
        CPoint from, to;
        int xa = 0, xb = 0;
    };
    void DrawBeam(const Beam& beam, int state = 0);
    void DrawTremoloStrokes(int count, bool up, bool cue, int x, int centreY, int state = 0);

    // The line of a tuplet, in logical units, with its number in the middle.
    struct Tuplet
    {
        CPoint from, to;
        int number = 3;
        bool bracket = true;
        int hook = 32;
        bool hookDown = true;
    };
    void DrawTupletNumber(const Tuplet& tuplet, int state = 0);
    CRect GetMusicNumberRect(int number) const; // (0, 0, width, height)

    // A single note as a sign, for tempo marks and previews; its head at (0, 0).
    // No command uses this.
    void DrawNoteValueSymbol(int durationClass, int dots, int tuplet, int state = 0);

    // ---- Curves and waves (Curves.cpp) ----------------------------------------------------------
    // Thickness, then six fractions n / d: three of the far edge, three of the near one.
    using TieProfile = std::array<int, 13>;
    static const TieProfile DefaultTieProfile;
    void DrawTie(int x1, int x2, int step, int height, int dy, int state = 0,
                 const TieProfile& profile = DefaultTieProfile);

    void DrawSlur(CPoint start, CPoint control1, CPoint control2, CPoint end, int state = 0);

    // A line as thin as those of the staff: of hairpins, pedal marks, octave lines.
    enum LineStyle { SolidLine, DottedLine, DashedLine };
    void DrawThinLine(CPoint from, CPoint to, int state = 0, LineStyle style = SolidLine);

    void DrawTrill(int x, int y, AccidentalCode accidental, int length, bool withLine,
                   bool withoutSign, int state = 0);
    void DrawWavyLine(int x1, int y1, int x2, int y2, int state = 0);
    void DrawArpeggio(int x, int y, int length, bool arrow, int state = 0);

    void DrawBrace(int top, int bottom, int state = 0);
    void DrawBracket(int top, int bottom, int state = 0);
    // `mask`: the passes that the ending is played in, bit 0 for the first.
    void DrawEnding(int globalFontIndex, int top, int left, int right, int mask, bool open,
                    int state = 0);

    // ---- Texts (Texts.cpp) ----------------------------------------------------------------------
    // Mixed text: a backslash and three digits stand for the music symbol of that code. All in
    // logical units, so that a text is equally wide at every zoom.
    //
    // `musicSize` is the size that symbols have beside music, in tenths of a point: that of the
    // text. They are written at 3/4 of it.
    static constexpr int TextSymbolZoom = 48;
    void DrawMixedText(std::string_view text, int x, int baseline, int globalFontIndex,
                       int musicSize, int symbolZoom = TextSymbolZoom, int state = 0);
    CRect GetMixedTextRect(std::string_view text, int globalFontIndex, int musicSize,
                           int symbolZoom = TextSymbolZoom) const; // baseline from (0, 0)
    // Lines of mixed text. The rectangle is that of a text whose first baseline starts at (x, y);
    // it is drawn from the top left corner of that rectangle.
    CRect GetMultiLineTextRect(int x, int y, std::string_view text, int globalFontIndex,
                               int musicSize) const;
    void DrawMultiLineText(int left, int top, std::string_view text, int globalFontIndex,
                           int musicSize, int state = 0);

    // Types 1 to 15 are letters from pppp to fp, 16 to 19 words.
    static std::string GetDynamicMarkText(int type);
    void DrawDynamicMark(int type, int globalFontIndex, bool above, bool extraSpace, CPoint anchor,
                         int state = 0);
    CRect GetDynamicMarkRect(int type, int globalFontIndex, bool above, bool extraSpace,
                             CPoint anchor) const;
    // Returns the height of the line on which dynamics stand, relative to the anchor.
    int GetDynamicsMiddle(bool above) const;
    CRect GetMusicStringRect(std::string_view text) const; // from the baseline, logical

    // Up to five digits, each with a digit that replaces it on the key, or 0.
    struct Fingering
    {
        std::array<std::uint8_t, 5> fingers{}, substitutes{};
    };
    void DrawFingering(int globalFontIndex, const Fingering& fingering, bool above, int y,
                       int state = 0);
    CRect GetFingeringRect(int globalFontIndex, const Fingering& fingering, bool above,
                           int y) const;

    // Along the middle of the line, above it.
    void DrawAngledText(int x1, int y1, int x2, int y2, std::string_view text,
                        const CFontDescription& font, int flag = 0, bool transparent = true);
    void DrawSoundChangeSign(CPoint anchor, int state = 0);
    CRect GetSoundChangeSignRect(CPoint anchor) const;

private:
    friend class CDrawModeGuard;
    CFont GetSymbolFont(int musicSize, int symbolZoom) const;

    CRect MovedGlyph(int code, bool cue, int x, int baseline) const;
    int StemNearY(bool up, bool cue, int step) const; // pixels
    int GetClefGlyphStepOnStaff(ClefCode clef, int lines) const;
    void PutGlyph(int xPx, int baselinePx, int code) const;
    void Stroke(CPoint from, CPoint to, int width, COLORREF color) const;

    std::unique_ptr<CDC> m_ownedDC;
    int m_savedState;
    int m_drawMode = NoMode;
    int m_textFontIndex = -1;
    CFont m_textFont;
    bool m_smallFont = false;
};

// Puts the draw mode and the state of the device context back at the end of the scope.
class CDrawModeGuard
{
public:
    explicit CDrawModeGuard(CNotateDC& dc) : m_dc(dc), m_mode(dc.m_drawMode), m_saved(*dc.DC) {}
    ~CDrawModeGuard() { m_dc.m_drawMode = m_mode; }
    CDrawModeGuard(const CDrawModeGuard&) = delete;
    CDrawModeGuard& operator=(const CDrawModeGuard&) = delete;

private:
    CNotateDC& m_dc;
    int m_mode;
    CSavedDC m_saved;
};

template <class Draw>
CRect CNotateDC::Measure(Draw draw, std::vector<CRect>* pieces) const
{
    // The context is restored afterwards, so casting const away is safe.
    CNotateDC& dc = const_cast<CNotateDC&>(*this);
    CInk ink{ .pieces = pieces };
    {
        CDrawModeGuard guard(dc);
        DC->SetViewportOrg({});
        CInkScope scope(*DC, ink);
        draw(dc);
    }
    if (pieces)
        for (CRect& piece : *pieces)
            piece = DeviceToLogicalRect(piece);
    return ink.bounds.IsEmpty() ? CRect{} : DeviceToLogicalRect(ink.bounds);
}

// Previews in dialogs: a clef or other glyph, or a signature, on a staff that fills the box.
// No command uses DrawGlyphOnStaffInRect.
void DrawGlyphOnStaffInRect(CDC& dc, int code, int fontSize, const CRect& rect);
void DrawClefInRect(CDC& dc, ClefCode clef, int fontSize, const CRect& rect);
void DrawMeterInRect(CDC& dc, const CMeterDef& meter, int fontSize, const CRect& rect);
void DrawKeySignatureInRect(CDC& dc, const CKeyDef& key, ClefCode clef, int fontSize,
                            const CRect& rect);

}
