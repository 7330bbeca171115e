#pragma once
#include "engine/notation/Notation.h"

namespace NE {
class CChord;
class CEngraveOrnament;

// The sign of a trill, turn or mordent above its chord. What it plays is written out in the song and
// has no note heads.
class COrnament : public CNotationLinkedToEngrave
{
    OBJECT_CLASS(COrnament)

public:
    // The chord owns it, and deletes the one that it had.
    COrnament(CChord& chord, CEngraveOrnament& engrave);
    ~COrnament() override;

    CChord& GetChord() const { return m_chord; }
    CEngraveOrnament* GetEngraveOrnament() const;

    std::string GetTypeName() const override { return "Ornament"; }
    CNotation* GetParent() const override;
    void Draw(CNotateDC& dc) override;
    void DeleteModelObject() override; // leaves the plain note
    bool GetKey(CNotationKey& key) const override;

private:
    int GetBaseline(CNotateDC& dc) const;

    CChord& m_chord;
};
}
