#pragma once
#include "platform/graphics/DC.h"

#include <array>

namespace NE {

// The measures that all drawing and layout take from the music font at one size: plain numbers,
// built once for each size, zoom and resolution and then copied. Every drawing context is one, so
// callers read `dc.NoteHeadWidth`.
//
// Names that end in Px are device pixels, the others logical units: 64 to a staff space.
struct CGlyphMetrics
{
    using GlyphTable = std::array<CRect, 256>;

    // Returns the metrics for a music size (tenths of a point) at a zoom (64ths) on such a device.
    // Any thread may call this; the reference stays valid.
    static const CGlyphMetrics& Find(int musicFontSize, int zoom, const CDC& device);

    // Cue size: of grace notes, and of the accidentals of trills, turns and mordents. The ledger lines of
    // such notes have lengths of their own, in CNotateDC::DrawLedgerLine.
    static constexpr int CuePercent = 60;
    CFont MusicFont, CueMusicFont; // heights in pixels

    // One staff space in pixels, and in logical units: the extents of the logical mapping.
    int ViewportExtX, ViewportExtY;
    int WindowExtX = 64, WindowExtY = 64;

    // The ink of every character, logical, from the top of its cell; at least 1 x 1.
    GlyphTable GlyphRects, CueGlyphRects;
    GlyphTable InkPx, CueInkPx; // the same in pixels, from the baseline

    int StaffSpacePx, StaffSpaceXPx;
    int StaffSpace = 64, StaffSpaceX = 64, HalfStaffSpace = 32;
    int StaffLinePx, StaffLine;
    int StaffHeightPx, StaffHeight;
    int MinLine; // a gap that stays visible: at least two pixels

    int NoteHeadWidthPx, NoteHeadHeightPx, NoteHeadWidth;
    int NoteHeadLeftHalfPx, NoteHeadRightHalfPx, NoteHeadRightHalf;
    int NoteHeadThreeQuarters, NoteHeadThird, NoteHeadQuarterPx;
    int NoteHeadTwoThirdsPx, NoteHeadTwoThirds;

    int StemWidthPx, StemWidth; // smaller while the cue font is selected
    int TupletLinePx;
    int ThinLinePx, ThinLine, ThickLinePx, ThickLine;
    int BarlineGapPx, BarlineGap;
    int BeamThicknessPx, BeamThickness; // smaller while the cue font is selected

    int MusicAscentPx, MusicAscent; // from the top of a cell to the baseline
    int CueMusicAscentPx, CueMusicAscent;

    // Where stems meet a black head: x from its left edge, y upwards from its baseline.
    CPoint UpStemPoint, DownStemPoint, CueUpStemPoint, CueDownStemPoint; // pixels
    CPoint CueUpStemShiftPx, CueDownStemShiftPx, CueUpStemShift, CueDownStemShift;
    int CueNoteHeadWidthPx, CueStemWidthPx;
    int CueTieShift;

    int RepeatDotWidthPx, RepeatDotGapPx;
    int AccidentalGap;
    int SliceSpaceBias = 0;
    int BracketWidth, BraceWidth;
    int BracketIndent = 0;
    int BracketOffset, BraceOffset;

    // Of wave lines; see Curves.cpp.
    int MinTrillWave = 104, TrillWaveHeight = -24, ArpeggioWidth = 39;
};

}
