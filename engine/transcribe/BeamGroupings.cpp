#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/transcribe/Transcribe.h"

#include <algorithm>
#include <vector>

namespace NE {

namespace {

using Parts = std::vector<int>;
constexpr std::size_t MostParts = 4; // of a meter

// All ways to make the sum of twos and threes.
void AddDivisions(int beats, Parts& parts, std::vector<Parts>& found)
{
    if (beats == 0)
        found.push_back(parts);
    if (beats < 2 || parts.size() == MostParts)
        return;
    for (const int part : { 3, 2 }) {
        if (part > beats)
            continue;
        parts.push_back(part);
        AddDivisions(beats - part, parts, found);
        parts.pop_back();
    }
}

// For each beat of a measure, what speaks for a group that begins there: notes begin, and none
// sounds on from before.
class CBeatWeights
{
public:
    explicit CBeatWeights(const CMeterDef& meter)
        : m_beat(meter.GetBeatUnitLength()), m_weights(meter.numeratorParts[0])
    {
    }
    void Add(const CTrackMeasure& measure)
    {
        const int index = measure.GetMeasureIndex();
        for (auto* slice = measure.GetFirstSlice(); slice; slice = slice->GetNext()) {
            for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice()) {
                if (!note->IsAttack())
                    continue;
                const int start = slice->GetPosition().ToUnits();
                const CLocation end = note->GetNotatedEnd();
                Add(start,
                    end.measure == index ? end.slice.ToUnits() : measure.GetLength().ToUnits());
            }
        }
    }
    std::int64_t GetFit(const Parts& parts) const
    {
        std::int64_t fit = 0;
        std::size_t beat = 0;
        for (const int part : parts) {
            fit += m_weights[beat];
            beat += static_cast<std::size_t>(part);
        }
        return fit;
    }

private:
    void Add(int start, int end)
    {
        for (std::size_t i = 0; i < m_weights.size(); ++i) {
            const int beat = static_cast<int>(i) * m_beat;
            if (start == beat) // a long note is a stronger beginning
                m_weights[i] += std::min((end - start) / m_beat, 3) + 1;
            else if (start < beat && beat < end)
                m_weights[i] -= 2;
        }
    }

    int m_beat;
    std::vector<std::int64_t> m_weights;
};

bool IsIrregular(const CMeterDef& meter)
{
    const int beats = meter.numeratorParts[0];
    return meter.HasSinglePart() && meter.denominator >= 8 && beats >= 5 && beats <= 11 &&
           beats % 3 != 0 && beats != 8;
}

}

void GroupBeatsByAttacks(CSong& song)
{
    CConductor& conductor = *song.GetConductor();
    const int count = conductor.GetMeasureCount();
    for (int first = 0, end = 0; first < count; first = end) {
        const CMeterDef meter = conductor.GetMeter(first);
        for (end = first + 1; end < count && conductor.GetMeter(end) == meter;)
            ++end;
        if (!IsIrregular(meter))
            continue;
        CBeatWeights weights(meter);
        for (const CTrack* track : song.GetTracks())
            for (int i = first; !track->IsConductor() && i < end; ++i)
                if (const CTrackMeasure* measure = track->FindTrackMeasure(i))
                    weights.Add(*measure);

        // The usual grouping comes first, and stays when no other fits better.
        const CMeterDef usual = meter.GetBeamGroupingMeter();
        Parts best(usual.numeratorParts.begin(),
                   usual.numeratorParts.begin() + usual.GetNumeratorPartCount());
        std::vector<Parts> divisions;
        Parts parts;
        AddDivisions(meter.numeratorParts[0], parts, divisions);
        for (const Parts& division : divisions)
            if (weights.GetFit(division) > weights.GetFit(best))
                best = division;

        CMeterDef grouping = usual;
        for (std::size_t i = 0; i < MostParts; ++i)
            grouping.numeratorParts[i] = static_cast<std::uint8_t>(i < best.size() ? best[i] : 0);
        for (int i = first; i < end; ++i)
            conductor.GetConductorMeasure(i)->SetBeamGroupingMeter(song.GetUndoManager(), grouping);
    }
}

}
