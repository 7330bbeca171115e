#pragma once
#include "engine/notation/SpanningObject.h"

namespace NE {
class CEngravePedal;

// A pedal mark under the staff: a line with hooks, or the signs for down and up.
class CPedal : public CSpanningObject
{
    OBJECT_CLASS(CPedal)

public:
    CPedal(CSystem& system, CEngravePedal& engrave);

    CEngravePedal* GetEngravePedal() const;

    std::string GetTypeName() const override { return "Pedal"; }
    int GetLayer() const override;
    void Draw(CNotateDC& dc) override;

protected:
    std::optional<Handle> GetHandle(CNotateDC& dc, int handle) const override;
};
}
