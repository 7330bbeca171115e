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
    Offsets GetEndOffsets() const override;
    std::optional<Handle> GetHandle(CNotateDC& dc, int handle) const override;
    int OnHandleMoved(CUndoManager* undo, int handle, const Place& place, CPoint point) override;

private:
    int GetLineY() const;
};
}
