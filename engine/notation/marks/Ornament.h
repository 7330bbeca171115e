#pragma once
#include "engine/model/values/MusicDefinitions.h"
#include "engine/notation/Notation.h"

namespace NE {
class CChord;
class CEngraveOrnament;

// The sign of an ornament. A trill, turn or mordent stands above its chord, or below it in a lower
// voice; an arpeggio stands left of the chord. The notes that it plays are in the song, but get no
// note heads.
class COrnament : public CNotationLinkedToEngrave
{
    OBJECT_CLASS(COrnament)

public:
    // The chord owns it, and deletes the one that it had.
    COrnament(CChord& chord, CEngraveOrnament& engrave);
    ~COrnament() override;

    CChord& GetChord() const { return m_chord; }
    CEngraveOrnament* GetEngraveOrnament() const;
    bool IsContinuation() const; // of a trill, behind a barline

    // What engraving found the sign to need, or the user chose.
    AccidentalCode upperAccidental = AccidentalNone, lowerAccidental = AccidentalNone;
    // The accidentals are kept as they sound. Those of a transposed part, of the note above (1) or below
    // (-1) the main note:
    int ToShownAccidental(int sounding, int direction) const;
    int ToSoundingAccidental(int shown, int direction) const;

    std::string GetTypeName() const override;
    CNotation* GetParent() const override;
    void Draw(CNotateDC& dc) override;
    // The line of a trill goes as far as the notes let it, and takes no room of its own.
    void AccumulateSide(CAccumulateSide& sides) const override;
    void DeleteModelObject() override; // leaves the plain note
    bool GetKey(CNotationKey& key) const override;

private:
    int MoveAccidental(int accidental, int direction, bool toShown) const;
    void DrawSign(CNotateDC& dc, int length) const;
    void DrawArpeggio(CNotateDC& dc) const;
    // The sign of a trill, turn or mordent stands on y.
    void DrawOver(CNotateDC& dc, int y, int length) const;
    void DrawTrill(CNotateDC& dc, int y, int length, AccidentalCode accidental) const;
    bool IsShown() const;
    int GetEdge(CNotateDC& dc) const; // of what it must stand beyond
    int GetEdgeUnderLine(CNotateDC& dc) const;
    int GetLength(CNotateDC& dc) const; // from the chord to the ornament's end in this system

    CChord& m_chord;
};
}
