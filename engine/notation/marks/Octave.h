#pragma once
#include "engine/notation/marks/SpanningObject.h"

namespace NE {
class CEngraveOctave;

// An octave line, over or under its notes.
class COctave : public CSpanningObject
{
    OBJECT_CLASS(COctave)

public:
    COctave(CSystem& system, CEngraveOctave& engrave);

    CEngraveOctave* GetEngraveOctave() const;

    std::string GetTypeName() const override { return "8va"; }
    int GetLayer() const override;
    void Draw(CNotateDC& dc) override;

protected:
    std::optional<Handle> GetHandle(CNotateDC& dc, int handle) const override;

private:
    int GetLineY() const;
};
}
