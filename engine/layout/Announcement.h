#pragma once
#include "engine/model/values/MusicDefinitions.h"
#include "engine/notation/Notation.h"

#include <optional>

namespace NE {

// A courtesy signature: the key or time signature that the next line begins with, shown after the
// last barline of a line. It is edited in the next line, not here.
class CAnnouncement : public CNotation
{
    OBJECT_CLASS(CAnnouncement)

public:
    // `left` and `right` are measured from that barline.
    CAnnouncement(CStaff& staff, int left, int right);
    ~CAnnouncement() override;

    struct Key
    {
        CKeyDef key, cancelled;
        ClefCode clef;
    };
    std::optional<Key> key; // or
    std::optional<CMeterDef> meter;

    static constexpr int Gap = 43; // before a sign

    CNotation* GetParent() const override;
    CPoint GetOffset() const override;
    void AccumulateSide(CAccumulateSide&) const override {}
    void Draw(CNotateDC& dc) override;

private:
    CStaff& m_staff;
    const int m_left, m_right;
};

// Adds the courtesy signatures to all staves of the system, and returns the width that they take.
int AnnounceNextLine(CSystem& system, CNotateDC& dc);
}
