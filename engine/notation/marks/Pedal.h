#pragma once
#include "engine/notation/marks/SpanningObject.h"

namespace NE {
class CEngravePedal;

// A pedal mark under the staff: a line with hooks, or the signs for down and up.
class CPedal : public CSpanningObject
{
    OBJECT_CLASS(CPedal)

public:
    CPedal(CSystem& system, CEngravePedal& engrave);

    CEngravePedal* GetEngravePedal() const;
    // Plays what is written: the pedal goes down and up in the track.
    void ConvertToSustainEvents(CUndoManager* undo) const; // No command uses this.
    // The other way round: pedal marks for what the track plays in the range. Short taps get none.
    // No command uses this.
    static void CreateFromSustainEvents(CTrack& track, CUndoManager* undo, const CLocation& from,
                                        const CLocation& to);

    std::string GetTypeName() const override { return "Pedal"; }
    int GetLayer() const override;
    void Draw(CNotateDC& dc) override;

protected:
    std::optional<Handle> GetHandle(CNotateDC& dc, int handle) const override;
};
}
