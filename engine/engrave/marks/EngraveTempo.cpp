#include "engine/engrave/marks/EngraveTempo.h"

namespace NE {
PERSISTENT_CLASS(CEngraveTempo, CEngraveTextCell, 513)

CEngraveTempo* CEngraveTempo::CloneToSlice(CUndoManager* undo, CTrackMeasureSlice* slice)
{
    auto* clone = new CEngraveTempo(undo, slice);
    clone->CopyTextFrom(*this);
    return clone;
}
}
