#pragma once
#include "engine/engrave/marks/Engrave.h"
#include "engine/model/values/MusicDefinitions.h"

namespace NE {
class CConductorMeasure;

// A barline that is drawn inside a measure, and the meters that the part after it shows. A meter
// without a denominator means: the one before goes on.
// A song file may have one; no command makes or changes one.
class CEngraveAdjustmentBarline : public CEngrave
{
    OBJECT_CLASS(CEngraveAdjustmentBarline)

public:
    explicit CEngraveAdjustmentBarline(CUndoManager* undo = nullptr) : CEngrave(undo) {}
    CEngraveAdjustmentBarline(CUndoManager* undo, CConductorMeasure* measure,
                              const CSlice& position);
    CEngraveAdjustmentBarline(CUndoManager* undo, const CEngraveAdjustmentBarline& source,
                              CConductorMeasure* measure);

    const CSlice& GetPosition() const { return m_position; }
    void SetPosition(CUndoManager* undo, const CSlice& position);
    const CMeterDef& GetMeter() const { return m_meter; }
    void SetMeters(CUndoManager* undo, const CMeterDef& meter, const CMeterDef& displayedMeter);

    // The measure's chain, by position; kept by the measure.
    CEngraveAdjustmentBarline* GetNext() const { return m_next; }
    void SetNext(CEngraveAdjustmentBarline* next) { m_next = next; }

    void Serialize(CArchive& archive) override;

private:
    CSlice m_position = CSlice::Unset();
    CEngraveAdjustmentBarline* m_next = nullptr;
    CMeterDef m_meter, m_displayedMeter;

    UNDO_STATE(CEngraveAdjustmentBarline, CEngrave, m_position, m_next, m_meter, m_displayedMeter)
};
}
