#include "engine/model/conductor/PickupBeatsOptions.h"

#include "engine/model/conductor/Conductor.h"
#include "platform/core/Archive.h"

namespace NE {

PERSISTENT_CLASS(CPickupBeatsOptions, CUndoObj, 513)

void CPickupBeatsOptions::SetOptions(CUndoManager* undo, const Values& values)
{
    RecordChange(undo);
    m_values = values;
}

int CPickupBeatsOptions::CountInTicks(CConductor& conductor, const CLocation& start,
                                      bool practice) const
{
    const int measures = practice ? m_values.practiceCountInMeasures : m_values.countInMeasures;
    if (measures <= 0)
        return 0;
    const int first = start.measure - measures;
    const int missing = first < 0 ? -first : 0; // measures before the song are like its first
    return missing * conductor.GetMeter(0).GetMeasureLength() + conductor.LocationToTicks(start) -
           conductor.LocationToTicks(CLocation(first + missing));
}

int CPickupBeatsOptions::HangoverTicks(CConductor& conductor, const CLocation& end) const
{
    if (m_values.hangoverMeasures == 0)
        return 0;
    const int last = end.measure + m_values.hangoverMeasures + (end.slice.IsZero() ? 0 : 1);
    return conductor.LocationToTicks(CLocation(last)) - conductor.LocationToTicks(end);
}

void CPickupBeatsOptions::Serialize(CArchive& ar)
{
    Values& v = m_values;
    ar.UInt8(v.additionalPickupBeats);
    ar.UInt8(v.countHangoverBeats);
    ar.UInt16(v.countInMeasures);
    ar.UInt16(v.fullMeasures);
    ar.UInt16(v.hangoverMeasures);
    if (ar.From(438))
        ar.UInt8(v.evenWithoutMetronome);
    if (ar.From(439))
        ar.UInt8(v.forPlaybackToo);
    if (ar.From(496))
        ar.Int16(v.practiceCountInMeasures);
    else if (ar.IsLoading())
        v.practiceCountInMeasures = static_cast<std::int16_t>(v.countInMeasures);
}

}
