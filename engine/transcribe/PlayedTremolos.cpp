#include "engine/engrave/OrnamentNotes.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/Track.h"
#include "engine/transcribe/NoteCluster.h"
#include "engine/transcribe/WrittenPlaces.h"

#include <algorithm>
#include <cstdlib>

// Tremolos, and trills in even notes, are runs in which one chord is repeated or two chords
// alternate. Ordinary music has such runs too, so a run counts only if it is in 32nd notes or too
// fast to count.

namespace NE {

using namespace Places;

namespace {

constexpr std::size_t FewestStrokes = 8;
constexpr double SlowestStroke = 84000; // microseconds

// What a voice strikes at one place.
struct Stroke
{
    CLocation location, end;
    int tick = 0, playedTick = 0;
    std::vector<int> pitches = {}; // none where something sounds on: no run goes over it
};
using Strokes = std::vector<Stroke>;

Strokes CollectStrokes(const CTrackMeasure& measure, bool lowerVoice)
{
    Strokes strokes;
    for (auto* slice = measure.GetFirstSlice(); slice; slice = slice->GetNext()) {
        const CLocation location = slice->GetLocation();
        Stroke stroke{ location, location,
                       measure.GetTrack()->GetConductor()->LocationToTicks(location) };
        bool breaks = slice->GetFirstOrnament() != nullptr;
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice()) {
            if (!GetLowerOrTopVoices(lowerVoice).Contains(note->GetVoice()))
                continue;
            breaks = breaks || !note->IsAttack();
            stroke.playedTick = note->GetAttackTick();
            stroke.end = std::max(stroke.end, note->GetNotatedEnd());
            stroke.pitches.push_back(note->GetPitch());
        }
        if (breaks)
            stroke.pitches.clear();
        if (breaks || !stroke.pitches.empty())
            strokes.push_back(stroke);
    }
    return strokes;
}

int ChooseType(const Stroke& first, const Stroke& second)
{
    if (first.pitches == second.pitches)
        return CEngraveOrnament::SingleTremolo;
    const bool single = first.pitches.size() == 1 && second.pitches.size() == 1;
    return single && std::abs(first.pitches[0] - second.pitches[0]) <= 2
               ? CEngraveOrnament::TrillWithWavyLine
               : CEngraveOrnament::TremoloBetweenChords;
}

// One note value, dotted or not.
bool IsNoteValue(int units)
{
    while (units > 0 && units % 2 == 0)
        units /= 2;
    return units == 15 || units == 45;
}

class CRunFinder
{
public:
    CRunFinder(CUndoManager* undo, CTrack& track, const CRhythmStyleOptions& options)
        : m_undo(undo), m_track(track), m_conductor(*track.GetConductor()), m_options(options)
    {
    }

    void FindIn(const Strokes& strokes, bool lowerVoice)
    {
        for (std::size_t first = 0; first + FewestStrokes <= strokes.size();) {
            std::size_t count = CountRun(strokes, first);
            const bool found = count >= FewestStrokes && IsFast(strokes, first, count) &&
                               Mark(strokes, first, count, lowerVoice);
            first += found ? count : 1;
        }
    }

private:
    // The strokes of a run are even as they are written, or as they are played. A hand trills less evenly
    // than that.
    static bool KeepsPace(const Strokes& strokes, std::size_t first, std::size_t next)
    {
        const auto getGap = [&](std::size_t to, int Stroke::*time) {
            return strokes[to].*time - strokes[to - 1].*time;
        };
        const auto isEven = [&](int Stroke::*time) {
            const int step = getGap(first + 1, time);
            return std::abs(getGap(next, time) - step) <= std::max(step / 4, StrokeTolerance);
        };
        const bool trill =
            ChooseType(strokes[first], strokes[first + 1]) == CEngraveOrnament::TrillWithWavyLine;
        return isEven(&Stroke::tick) || isEven(&Stroke::playedTick) ||
               (trill && getGap(next, &Stroke::playedTick) < Sixteenth * 3 / 4);
    }

    static std::size_t CountRun(const Strokes& strokes, std::size_t first)
    {
        std::size_t end = first;
        const auto fits = [&](const Stroke& stroke) {
            return !stroke.pitches.empty() &&
                   (end < first + 2 || stroke.pitches == strokes[end - 2].pitches) &&
                   (end == first || KeepsPace(strokes, first, end));
        };
        while (end < strokes.size() && fits(strokes[end]))
            ++end;
        return end - first;
    }

    bool IsFast(const Strokes& strokes, std::size_t first, std::size_t count) const
    {
        const Stroke &start = strokes[first], &last = strokes[first + count - 1];
        const int ticks = last.tick - start.tick;
        const int step = ticks / static_cast<int>(count - 1);
        const CMeterDef& meter = m_conductor.GetMeter(start.location.measure);
        // One chord in fast sixteenths is how drums and guitars accompany.
        const bool repeated = m_track.IsPercussion() || start.pitches == strokes[first + 1].pitches;
        if (meter.GetMetricUnitAt(start.location.slice.ToUnits(), true) <
            4 * (step - StrokeTolerance))
            return false;
        return step < ThirtySecond + StrokeTolerance ||
               (!repeated && step < Eighth && IsUncountable(strokes, first, count));
    }

    bool IsUncountable(const Strokes& strokes, std::size_t first, std::size_t count) const
    {
        const Stroke &start = strokes[first], &last = strokes[first + count - 1];
        const double tempo = m_conductor.GetAverageTempo(start.location, last.location).tempo;
        return tempo * (last.tick - start.tick) / 480 <=
               SlowestStroke * static_cast<double>(count - 1);
    }

    // Shortens the run to what the sign can stand for.
    bool Mark(const Strokes& strokes, std::size_t first, std::size_t& count, bool lowerVoice)
    {
        const int type = ChooseType(strokes[first], strokes[first + 1]);
        const CLocation start = strokes[first].location;
        if (type == CEngraveOrnament::TrillWithWavyLine
                ? !m_options.trills || m_track.IsPercussion()
                : !m_options.tremolos)
            return false;
        const CEngraveOrnament* before = FindEngraveOrnamentAt(
            m_track, start, false, nullptr, lowerVoice ? LowerVoice : UpperVoice);
        if (before && before->GetEndLocation() > start)
            return false; // it goes on
        for (; count >= FewestStrokes; --count) {
            const Stroke& last = strokes[first + count - 1];
            const Stroke& before = strokes[first + count - 2];
            const int step = last.tick - before.tick;
            int length = last.tick + step - strokes[first].tick;
            // The note after the run is written, and so is the next measure.
            const int limit = first + count < strokes.size()
                                  ? strokes[first + count].tick
                                  : m_conductor.LocationToTicks(CLocation(start.measure + 1));
            length = std::min(length, limit - strokes[first].tick);
            const CLocation end = m_conductor.OffsetLocationByTicks(start, length);
            const bool two = type == CEngraveOrnament::TremoloBetweenChords;
            if (m_conductor.GetTicksBetween(last.location, last.end) > step * 3 / 2 ||
                EndsBetweenPlaces(m_track, end) || (two && (count % 2 || !IsNoteValue(length / 2))))
                continue;
            // A figure that can be counted is shortened only by whole quarters.
            if (two && length % Quarter && !IsUncountable(strokes, first, count))
                continue;
            return AddOrnamentPerformance(m_undo, m_track, start, end,
                                          { .type = type, .lowerVoice = lowerVoice });
        }
        return false;
    }

    CUndoManager* const m_undo;
    CTrack& m_track;
    const CConductor& m_conductor;
    const CRhythmStyleOptions& m_options;
};

}

void TranscribeOrnaments(CUndoManager* undo, CTrack& track, const CRhythmStyleOptions& options)
{
    CRunFinder finder(undo, track, options);
    for (int i = 0; i < track.GetMeasureCount(); ++i)
        if (const CTrackMeasure* measure = track.FindTrackMeasure(i))
            for (const bool lowerVoice : { false, true })
                finder.FindIn(CollectStrokes(*measure, lowerVoice), lowerVoice);
}

}
