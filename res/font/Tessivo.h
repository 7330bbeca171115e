#pragma once
// The music font "Tessivo" as plain constant data, built into the programs by res/font/build.py:
// metrics and outline of every sign by its character code, and the font file itself for whoever
// wants to select the face by name. Any thread may read it at any time.
//
// Lengths are font units, `tessivoShape.space` to a staff space, from the sign's origin on the
// baseline; y grows upwards. Overlapping parts of an outline add up (non-zero winding).

struct TessivoStep
{
    char op;         // 'M' begins a closed contour at a point, 'L' is a line to a point,
    short points[6]; // 'C' a curve: two control points and its end
};

struct TessivoGlyph
{
    const char* name;               // "treble clef"; null for a code without a sign
    const char* group;              // "Clefs"
    short left, bottom, right, top; // the ink
    short advance;
    const TessivoStep* steps;
    int stepCount;
};

struct TessivoShape
{
    int space, em, ascent, descent;
    int upStemX, upStemY;     // where the left edge of an up stem and its end meet a note head
    int downStemX, downStemY; // the same for a down stem
};

extern const TessivoGlyph tessivoGlyphs[256];
extern const TessivoShape tessivoShape;
extern const unsigned char tessivoFile[];
extern const unsigned tessivoFileSize;
