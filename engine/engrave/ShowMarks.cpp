#include "engine/engrave/Stages.h"
#include "engine/engrave/marks/Engrave.h"
#include "engine/engrave/marks/EngravingFilter.h"
#include "engine/model/parts/StaffDescription.h"
#include "engine/model/tracks/TrackMeasure.h"
#include "engine/notation/Score.h"

namespace NE {

void ShowMarks(CScore& score, const CStaffDescription& staff, CTrackMeasure& source,
               const CEngravingFilter& filter)
{
    for (auto* slice = source.GetFirstSlice(); slice; slice = slice->GetNext()) {
        for (CTrackMeasureSliceEngrave* mark : slice->GetMarks())
            if (!mark->IsHidden(staff, filter))
                mark->CreateNotation(nullptr, &score);
        for (const int voice : AllVoices)
            if (auto* record = slice->GetVoice(voice); record && record->GetArticulation())
                record->BuildArticulationNotation(&score, staff.GetTrack(),
                                                  source.GetMeasureIndex(), slice->GetPosition());
    }
    if (source.GetFirstFreeText())
        source.CreateFreeTextNotation(&score);
}
}
