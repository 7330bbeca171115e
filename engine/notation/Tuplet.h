#pragma once
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/values/Slice.h"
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

    void ComputeStyle(); // above or below, with or without bracket: when stems are known
    void ComputeBracket(CNotateDC& dc); // where: when the measure has its x

    std::string GetTypeName() const override { return "Tuplet"; }
    CNotation* GetParent() const override;
    CMeasure* GetMeasure() const override { return &m_measure; }
    void Draw(CNotateDC& dc) override;

private:
    friend class CChord;
    CNotateDC::Tuplet GetLook() const;

    const std::uint8_t m_number;
    bool m_above = false;
    bool m_bracket = false;
    const CSlice m_start;
    CPoint m_from, m_to; // the bracket; the number stands in its middle
    CMeasure& m_measure;
    std::vector<CChord*> m_chords;
};
}
