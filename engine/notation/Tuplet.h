#pragma once
#include "engine/model/Slice.h"
#include "engine/notation/Notation.h"

#include <cstdint>
#include <vector>

namespace NE {
class CChord;

// The number, and where needed the bracket, over the chords of a tuplet.
class CTuplet : public CNotation
{
    OBJECT_CLASS(CTuplet)

public:
    CTuplet(CMeasure& measure, const CSlice& start, int number);
    ~CTuplet() override;

    const CSlice& GetStart() const { return m_start; }
    int GetNumber() const { return m_number; }
    const std::vector<CChord*>& GetChords() const { return m_chords; } // in order of time
    void AddChord(CChord& chord);

    bool above = false;
    bool bracket = false;
    bool numberShown = true;
    void ComputeStyle(); // above or below, with or without bracket

    std::string GetTypeName() const override { return "Tuplet"; }
    CNotation* GetParent() const override;
    CMeasure* GetMeasure() const override { return &m_measure; }
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    void Draw(CNotateDC& dc) override;

private:
    friend class CChord;
    struct Line
    {
        CPoint from, to;
    };
    Line ComputeBracket(CNotateDC& dc) const;

    const std::uint8_t m_number;
    const CSlice m_start;
    CMeasure& m_measure;
    std::vector<CChord*> m_chords;
};
}
