#pragma once
#include "engine/model/values/MusicDefinitions.h"
#include "engine/notation/Notation.h"

#include <optional>

namespace NE {

// Behind the last barline of a line: the key or time signature that the next one begins with, so that
// nobody is surprised by it. It is corrected there.
class CAnnouncement : public CNotation
{
    OBJECT_CLASS(CAnnouncement)

public:
    // Its room, from that barline on.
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

// Says on all staves of the system what is new in the next one, and answers the room that it takes.
int AnnounceNextLine(CSystem& system, CNotateDC& dc);
}
