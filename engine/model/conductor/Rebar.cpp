#include "engine/engrave/OrnamentNotes.h"
#include "engine/engrave/marks/EngraveBarline.h"
#include "engine/engrave/marks/EngraveBeamGroup.h"
#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/engrave/marks/EngraveSpanningObject.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/tracks/TrackMidMeasureClef.h"
#include "engine/model/values/Error.h"

#include <algorithm>
#include <array>
#include <map>
#include <memory>
#include <optional>
#include <utility>

// Moves barlines under the music. Nothing is played at another time, so each track's content is
// taken out of the measures with the ticks where it stands, and put back into the new ones.

namespace NE {

namespace {

// How slices were, and where notes ended, before they were moved. Takes much less room than a record of each.
class CMoveStep : public CUndoData
{
public:
    void Lift(CTrackMeasureSlice& slice) { m_slices.emplace_back(&slice, slice.Lift()); }
    void MoveEnd(CEngraveNote& note, const CLocation& end)
    {
        m_ends.emplace_back(&note, CLocation());
        note.SwapEnd(m_ends.back().second);
        note.SetNotatedEndOfPiece(nullptr, end);
    }

    void Apply(CUndoObj&) override
    {
        ForEach(m_slices, &CTrackMeasureSlice::PrefetchState, &CTrackMeasureSlice::SwapState);
        ForEach(m_ends, &CEngraveNote::PrefetchEnd, &CEngraveNote::SwapEnd);
    }

private:
    template <class T, class Prefetch, class Swap>
    static void ForEach(std::vector<T>& list, Prefetch prefetch, Swap swap)
    {
        constexpr std::size_t Ahead = 16;
        for (std::size_t i = 0; i < list.size(); ++i) {
            if (i + Ahead < list.size())
                (list[i + Ahead].first->*prefetch)();
            (list[i].first->*swap)(list[i].second);
        }
    }

    std::vector<std::pair<CTrackMeasureSlice*, CTrackMeasureSlice::State>> m_slices;
    std::vector<std::pair<CEngraveNote*, CLocation>> m_ends;
};

using Bars = std::vector<CConductor::Bar>;

const CTrackMeasureZone* FindCutTuplet(const CTrackMeasure& measure, int measureStart,
                                       const std::vector<int>& barlines)
{
    for (auto* zone = measure.GetFirstZone(); zone; zone = zone->GetNext()) {
        if (!zone->IsTuplet())
            continue;
        const int start = measureStart + zone->GetStart().ToUnits();
        const auto next = std::upper_bound(barlines.begin(), barlines.end(), start);
        if (next != barlines.end() && *next < measureStart + zone->GetEnd().ToUnits())
            return zone;
    }
    return nullptr;
}

void RefuseCutTuplets(const CConductor& conductor, int first, int last,
                      const std::vector<int>& barlines)
{
    for (const CTrack* track : *conductor.GetTrackList())
        for (int i = first; i <= last && !track->IsConductor(); ++i) {
            const CTrackMeasure* measure = track->FindTrackMeasure(i);
            const CTrackMeasureZone* cut =
                measure ? FindCutTuplet(*measure, conductor.LocationToTicks(CLocation(i)), barlines)
                        : nullptr;
            if (cut)
                CTrackMeasure::RefuseCutTuplet(
                    cut->GetTupletKind(),
                    conductor.LocationToMeasureBeatTick(CLocation(i)).measure);
        }
}

// One track's content of the changed measures, between the old barlines and the new.
class CLiftedMusic
{
public:
    CLiftedMusic(CUndoManager* undo, CTrack& track, int first, int last);
    // The measures are the new ones by now.
    void Drop(int newLast);

private:
    // A place in the song that outlives its barlines. The offset orders grace notes.
    struct Place
    {
        int tick, offset;
    };
    template <class T>
    struct At
    {
        T* object;
        Place place;
    };
    struct Span
    {
        CEngraveSpanningObject* span;
        bool moves; // with its start
        Place start, end;
    };
    struct Zone
    {
        int start, end, voice, tuplet;
    };
    struct Clef
    {
        int tick;
        ClefCode clef;
    };

    Place PlaceOf(const CLocation& location) const
    {
        return { m_conductor.LocationToTicks(location),
                 location.slice.IsRealPosition() ? location.slice.offset : 0 };
    }
    CLocation LocationOf(Place place) const
    {
        CLocation location = m_conductor.TicksToLocation(place.tick);
        location.slice.offset = place.offset;
        return location;
    }
    void LiftMeasure(CTrackMeasure& measure);
    void RememberNoteEnds(const CTrackMeasureSlice& slice);
    void RememberOrnamentsAndBeams(CTrackMeasureSlice& slice);
    void RememberNeighbours();
    void RememberStarts();
    void ReplaceMeasures(int newLast);
    std::vector<CMeasureStart> FindStarts(int newLast) const;
    void DropZones();
    void RetieOrnaments(int newLast);

    CUndoManager* const m_undo;
    CTrack& m_track;
    const CConductor& m_conductor;
    const int m_first, m_last;
    bool m_written = false; // the track has anything in the range

    std::vector<At<CTrackMeasureSlice>> m_slices;
    std::vector<At<CEngraveFreeText>> m_texts;
    std::vector<At<CEngraveNote>> m_noteEnds;
    std::vector<Span> m_spans;
    struct Ornament
    {
        CEngraveOrnament* ornament;
        Place start, end;
    };
    std::vector<Ornament> m_ornaments;
    struct Beams
    {
        CEngraveBeamGroup* group;
        Place first, second;
    };
    std::vector<Beams> m_beams;
    std::vector<Zone> m_zones;
    std::vector<Clef> m_clefs; // in force from there on
    std::vector<std::pair<int, CMeasureStart>> m_starts;
};

CLiftedMusic::CLiftedMusic(CUndoManager* undo, CTrack& track, int first, int last)
    : m_undo(undo), m_track(track), m_conductor(*track.GetConductor()), m_first(first), m_last(last)
{
    RememberStarts();
    std::vector<CEngraveSpanningObject*> crossing;
    CollectSpansCrossing(track, crossing, first - 1, nullptr);
    for (auto* span : crossing)
        m_spans.push_back({ span, false, {}, PlaceOf(span->GetEndLocation()) });
    for (int i = first; i <= last; ++i)
        if (CTrackMeasure* measure = track.FindTrackMeasure(i); measure && !measure->IsBlank()) {
            m_written = true;
            LiftMeasure(*measure);
        } else // ends what reaches up to it
            m_zones.push_back({ m_conductor.LocationToTicks(CLocation(i)),
                                m_conductor.LocationToTicks(CLocation(i + 1)), 0, 0 });
    RememberNeighbours();
    if (track.IsConductor()) {
        for (const auto& [slice, place] : m_slices)
            slice->MoveToMeasure(undo, nullptr, slice->GetPosition());
    } else {
        auto moved = std::make_unique<CMoveStep>();
        for (const auto& [slice, place] : m_slices)
            moved->Lift(*slice);
        track.GetMeasures().RecordStep(undo, std::move(moved));
    }
    for (const auto& [text, place] : m_texts)
        text->SetParent(undo, nullptr);
    for (const Span& span : m_spans)
        if (span.moves)
            span.span->SetParent(undo, nullptr);
}

void CLiftedMusic::RememberStarts()
{
    ClefCode inForce = ClefNone;
    for (int i = m_first; i <= m_last; ++i) {
        const CMeasureStart start = m_track.GetMeasureStart(i);
        const int tick = m_conductor.LocationToTicks(CLocation(i));
        m_starts.emplace_back(tick, start);
        if (i == m_first || start.clef != inForce)
            m_clefs.push_back({ tick, start.clef });
        inForce = start.clef;
        const CTrackMeasure* measure = m_track.FindTrackMeasure(i);
        for (auto* clef = measure ? measure->GetFirstClef() : nullptr; clef;
             clef = clef->GetNext()) {
            m_clefs.push_back({ tick + clef->GetPosition().ToUnits(), clef->GetClef() });
            inForce = clef->GetClef();
        }
    }
}

void CLiftedMusic::LiftMeasure(CTrackMeasure& measure)
{
    const int start = m_conductor.LocationToTicks(measure.GetLocation());
    for (auto* zone = measure.GetFirstZone(); zone; zone = zone->GetNext())
        m_zones.push_back({ start + zone->GetStart().ToUnits(), start + zone->GetEnd().ToUnits(),
                            zone->GetVoiceKind(), zone->GetTupletKind() });
    for (auto* text = measure.GetFirstFreeText(); text; text = text->GetNext())
        m_texts.push_back({ text, PlaceOf(measure.GetLocation(text->GetPosition())) });
    for (auto* span = measure.GetFirstSpanningEngrave(); span; span = span->GetNext())
        m_spans.push_back(
            { span, true, PlaceOf(span->GetStartLocation()), PlaceOf(span->GetEndLocation()) });
    for (auto* slice = measure.GetFirstSlice(); slice; slice = slice->GetNext()) {
        m_slices.push_back({ slice, PlaceOf(slice->GetLocation()) });
        RememberNoteEnds(*slice);
        RememberOrnamentsAndBeams(*slice);
    }
}

void CLiftedMusic::RememberOrnamentsAndBeams(CTrackMeasureSlice& slice)
{
    for (auto* ornament = slice.GetFirstOrnament(); ornament; ornament = ornament->GetNext())
        m_ornaments.push_back({ ornament, PlaceOf(ornament->GetStartLocation()),
                                PlaceOf(ornament->GetEndLocation()) });
    for (const int voice : AllVoices) {
        const auto* record = slice.GetVoice(voice);
        if (auto* group = record ? record->GetBeamGroup() : nullptr) {
            const auto place = [&](const CEngraveBeamGroup::Chord& chord) {
                CLocation location(chord.measure);
                location.slice = chord.slice;
                return PlaceOf(location);
            };
            m_beams.push_back(
                { group, place(group->GetFirstChord()), place(group->GetSecondChord()) });
        }
    }
}

// Grace notes stand before the barline of their chord, and trills and beams may go on behind one.
void CLiftedMusic::RememberNeighbours()
{
    const auto remember = [this](int index) {
        const CTrackMeasure* measure = m_track.FindTrackMeasure(index);
        const std::size_t before = m_ornaments.size();
        for (auto* slice = measure ? measure->GetFirstSlice() : nullptr; slice;
             slice = slice->GetNext())
            RememberOrnamentsAndBeams(*slice);
        return std::any_of(m_ornaments.begin() + static_cast<std::ptrdiff_t>(before),
                           m_ornaments.end(), [this](const Ornament& each) {
                               return each.ornament->GetStartLocation().measure <= m_last &&
                                      each.ornament->GetEndLocation().measure >= m_first;
                           });
    };
    for (int i = m_first - 1; i >= 0 && remember(i); --i) {
    }
    for (int i = m_last + 1; i < m_track.GetMeasureCount() && remember(i); ++i) {
    }
}

// All pieces of a note name its end, also those outside the range.
void CLiftedMusic::RememberNoteEnds(const CTrackMeasureSlice& slice)
{
    for (auto* note = slice.GetFirstNote(); note; note = note->GetNextInSlice()) {
        const CEngraveNote* before = note->GetPreviousPiece();
        if (!note->HasNotatedEnd() || (before && before->GetLocation().measure >= m_first))
            continue;
        const Place end = PlaceOf(note->GetNotatedEnd());
        for (auto* piece = note->GetFirstPieceOfEvent(); piece; piece = piece->GetNextPiece())
            m_noteEnds.push_back({ piece, end });
    }
}

void CLiftedMusic::ReplaceMeasures(int newLast)
{
    const std::vector<CMeasureStart> starts = FindStarts(newLast);
    if (m_track.IsConductor()) {
        for (int i = m_first; i <= newLast; ++i)
            if (!(m_track.GetMeasureStart(i) == starts[i - m_first]))
                m_track.SetMeasureStart(m_undo, i, starts[i - m_first]);
    } else {
        m_track.GetMeasures().ReplaceByBlank(m_undo, m_first, m_last - m_first + 1, starts);
    }
    if (newLast != m_last)
        m_track.ShiftMeasureIndices(m_undo, newLast + 1, newLast - m_last);
}

// What the new measures begin with. A key begins with the first measure after the place where it
// began; clefs need no barline.
std::vector<CMeasureStart> CLiftedMusic::FindStarts(int newLast) const
{
    std::vector<CMeasureStart> starts;
    std::size_t key = 0, clef = 0;
    for (int i = m_first; i <= newLast; ++i) {
        const int tick = m_conductor.LocationToTicks(CLocation(i));
        while (key + 1 < m_starts.size() && m_starts[key + 1].first <= tick)
            ++key;
        while (clef + 1 < m_clefs.size() && m_clefs[clef + 1].tick <= tick)
            ++clef;
        starts.push_back(m_starts[key].second);
        starts.back().clef = m_clefs[clef].clef;
    }
    return starts;
}

void CLiftedMusic::DropZones()
{
    const auto forEachPart = [&](const Zone& zone, auto function) {
        for (int tick = zone.start; tick < zone.end;) {
            const CLocation place = m_conductor.TicksToLocation(tick);
            function(place);
            tick = m_conductor.LocationToTicks(CLocation(place.measure + 1));
        }
    };
    // Measures with nothing but plain zones need none.
    std::map<int, std::vector<std::pair<CSlice, Zone>>> byMeasure;
    for (const Zone& zone : m_zones)
        if (zone.voice || zone.tuplet)
            forEachPart(zone, [&](const CLocation& place) { byMeasure[place.measure]; });
    if (byMeasure.empty())
        return;
    for (const Zone& zone : m_zones)
        forEachPart(zone, [&](const CLocation& place) {
            if (const auto found = byMeasure.find(place.measure); found != byMeasure.end())
                found->second.emplace_back(place.slice, zone);
        });
    for (const auto& [index, zones] : byMeasure) {
        CTrackMeasure& measure = *m_track.GetTrackMeasure(index);
        while (CTrackMeasureZone* zone = measure.GetFirstZone())
            zone->DeletePosition(m_undo);
        for (const auto& [position, zone] : zones)
            new CTrackMeasureZone(m_undo, &measure, position, zone.voice, zone.tuplet);
        measure.RemoveRedundantZones(m_undo);
    }
}

// An ornament that began before the range may go on over the new barlines.
void CLiftedMusic::RetieOrnaments(int newLast)
{
    if (m_ornaments.empty())
        return;
    int first = m_first;
    for (const Ornament& each : m_ornaments)
        first = std::min(first, LocationOf(each.start).measure);
    RetieOrnamentsInMeasures(m_track, m_undo, first, newLast + 1);
}

void CLiftedMusic::Drop(int newLast)
{
    ReplaceMeasures(newLast);
    std::optional<CTrackMeasureArray::CFilling> filling;
    if (!m_track.IsConductor())
        filling.emplace(m_track.GetMeasures(), m_first, newLast);
    for (std::size_t i = 0; i < m_clefs.size(); ++i) {
        const CLocation place = m_conductor.TicksToLocation(m_clefs[i].tick);
        if (i > 0 && !place.slice.IsZero())
            new CTrackMidMeasureClef(m_undo, place.slice, m_clefs[i].clef,
                                     m_track.GetTrackMeasure(place.measure));
    }
    if (m_written && !m_track.IsConductor())
        DropZones();

    for (const auto& [slice, place] : m_slices) {
        const CLocation location = LocationOf(place);
        // The measures of the other tracks are new, and what hangs in them goes with them.
        slice->MoveToMeasure(m_track.IsConductor() ? m_undo : nullptr,
                             m_track.GetTrackMeasure(location.measure), location.slice);
    }
    for (const auto& [text, place] : m_texts) {
        const CLocation location = LocationOf(place);
        text->SetParent(m_undo, m_track.GetTrackMeasure(location.measure));
        text->SetPosition(m_undo, location.slice);
    }
    auto moved = std::make_unique<CMoveStep>();
    for (const auto& [note, end] : m_noteEnds) {
        const int measure = note->GetLocation().measure;
        // Notes that this edit made go at once when it deletes them. Measures outside are only engraved anew
        // for what is recorded.
        if (note->IsMadeInHistory() || measure < m_first || measure > newLast)
            note->SetNotatedEndOfPiece(m_undo, LocationOf(end));
        else
            moved->MoveEnd(*note, LocationOf(end));
    }
    m_track.GetMeasures().RecordStep(m_undo, std::move(moved));
    for (const Ornament& each : m_ornaments)
        each.ornament->SetSpan(m_undo, LocationOf(each.start), LocationOf(each.end));
    for (const Span& each : m_spans) {
        if (each.moves) {
            const CLocation start = LocationOf(each.start);
            each.span->SetParent(m_undo, m_track.GetTrackMeasure(start.measure));
            each.span->SetStart(m_undo, m_track, start);
        }
        each.span->SetEnd(m_undo, LocationOf(each.end));
    }
    for (const Beams& each : m_beams) {
        const auto moved = [&](CEngraveBeamGroup::Chord chord, Place place) {
            const CLocation location = LocationOf(place);
            chord.measure = location.measure;
            chord.slice = location.slice;
            return chord;
        };
        each.group->SetChords(m_undo, moved(each.group->GetFirstChord(), each.first),
                              moved(each.group->GetSecondChord(), each.second));
    }

    RetieOrnaments(newLast);

    // Tied pieces belong at the new barlines, and no longer at the old ones. All these measures are marked anyway.
    const CUndoManager::CSilence silence(m_undo);
    for (int i = m_first; m_written && !m_track.IsConductor() && i <= newLast; ++i) {
        const CTrackMeasure* before = m_track.FindTrackMeasure(i - 1);
        if (m_track.FindTrackMeasure(i) || (before && before->GetLatestNotatedEnd() > CLocation(i)))
            if (CTrackMeasure* measure = m_track.GetTrackMeasure(i)) {
                measure->EnsureZones(m_undo);
                measure->RefreshRange(m_undo, CSlice(), measure->GetLength());
                measure->DeleteEmptySlices(m_undo);
            }
    }
    m_track.MarkMeasuresChanged(m_first, newLast + 1);
}

// What hangs on the end of a measure goes with its tick.
struct MeasureEnd
{
    bool repeat = false;
    int barlineStyle = -1;
};

}

void CConductor::UpdateConductorMeasures(CUndoManager* undo, int first, int last,
                                         const std::vector<Bar>& bars)
{
    std::map<int, MeasureEnd> ends;
    std::map<int, CConductorMeasure*> oldMeasures; // by start tick
    for (int i = first; i <= last; ++i) {
        CConductorMeasure& measure = *GetConductorMeasure(i);
        const CEngraveBarline* barline = measure.GetBarline();
        ends[measure.GetEndTick()] = { measure.IsRepeatEnd(),
                                       barline ? barline->GetBarlineStyle() : -1 };
        oldMeasures[measure.GetStartTick()] = &measure;
    }
    std::vector<int> starts{ GetConductorMeasure(first)->GetStartTick() };
    for (const Bar& bar : bars)
        starts.push_back(starts.back() + bar.meter.GetMeasureLength());

    // Measures whose start is none any more go, and new ones come in between those that stay.
    std::vector<CConductorMeasureArray::Bar> replaced;
    for (std::size_t i = 0; i < bars.size(); ++i) {
        const auto old = oldMeasures.find(starts[i]);
        replaced.push_back(
            { old == oldMeasures.end() ? nullptr : old->second, bars[i].meter, bars[i].grouping });
    }
    GetConductorMeasures().ReplaceMeasures(undo, first, last - first + 1, replaced);
    for (std::size_t i = 0; i < bars.size(); ++i) {
        CConductorMeasure& measure = *GetConductorMeasure(first + static_cast<int>(i));
        if (measure.GetMeterLength() != bars[i].meter.GetMeasureLength()) {
            if (measure.GetFirstHorizontalSpace())
                measure.ClearHorizontalSpace(undo);
            measure.ClearAdjustmentBarlines(undo);
        }
        measure.SetMeterAndGrouping(undo, bars[i].meter, bars[i].grouping);
        measure.SetMeasureEnd(undo, ends.count(starts[i + 1]) && ends[starts[i + 1]].repeat,
                              ends.count(starts[i + 1]) ? ends[starts[i + 1]].barlineStyle : -1);
    }
}

void CConductor::CheckNewMeter(int first, int last, const CMeterDef& meter) const
{
    const int end = LocationToTicks(CLocation(last + 1));
    std::vector<int> barlines;
    for (int tick = LocationToTicks(CLocation(first)); tick < end; tick += meter.GetMeasureLength())
        barlines.push_back(tick);
    barlines.push_back(end);
    RefuseCutTuplets(*this, first, last, barlines);
}

void CConductor::Rebar(CUndoManager* undo, int first, int last, const std::vector<Bar>& bars)
{
    std::vector<int> barlines{ LocationToTicks(CLocation(first)) };
    for (const Bar& bar : bars)
        barlines.push_back(barlines.back() + bar.meter.GetMeasureLength());
    ENGINE_ASSERT(barlines.back() == LocationToTicks(CLocation(last + 1)), "Conductr");
    RefuseCutTuplets(*this, first, last, barlines);

    const int newLast = first + static_cast<int>(bars.size()) - 1;
    bool sameBarlines = newLast == last;
    for (int i = first; sameBarlines && i <= last; ++i)
        sameBarlines = LocationToTicks(CLocation(i)) == barlines[i - first];
    bool sameMeters = sameBarlines;
    for (int i = first; sameMeters && i <= last; ++i) {
        const Bar& bar = bars[i - first];
        sameMeters = GetMeter(i) == bar.meter && GetMeter(i).style == bar.meter.style &&
                     GetBeamGrouping(i) == bar.grouping;
    }
    if (sameMeters)
        return;
    if (sameBarlines) {
        for (int i = first; i <= last; ++i)
            GetConductorMeasure(i)->SetMeterAndGrouping(undo, bars[i - first].meter,
                                                        bars[i - first].grouping);
    } else {
        // Whatever names a measure by its number is kept by its tick meanwhile.
        // Lists of jumps are computed anew, but for those that the user has edited.
        std::vector<std::pair<int, std::vector<int>>> jumps; // start of the owner, targets
        std::vector<std::pair<int, int>> endings;            // start and end
        for (int i = 0; i < GetMeasureCount(); ++i) {
            CConductorMeasure& measure = *GetConductorMeasure(i);
            if (measure.m_branchesEdited) {
                std::vector<int> targets;
                for (auto* jump = measure.m_branches[0]; jump; jump = jump->next)
                    targets.push_back(jump->target < GetMeasureCount()
                                          ? LocationToTicks(CLocation(jump->target))
                                          : -1);
                jumps.emplace_back(measure.GetStartTick(), std::move(targets));
            }
            if (measure.GetEndingPasses())
                endings.emplace_back(
                    measure.GetStartTick(),
                    LocationToTicks(CLocation(i + measure.GetEndingMeasureCount())));
        }
        CSong* const song = GetSong();
        const auto view = song ? song->GetViewRange() : CSong::Range{ 0, CSong::ToTheEnd };
        const int viewStart = LocationToTicks(CLocation(view.first));
        const int viewEnd =
            view.last == CSong::ToTheEnd ? 0 : LocationToTicks(CLocation(view.last));

        std::vector<std::unique_ptr<CLiftedMusic>> music;
        for (CTrack* track : *GetTrackList())
            music.push_back(std::make_unique<CLiftedMusic>(undo, *track, first, last));
        UpdateConductorMeasures(undo, first, last, bars);
        for (const auto& lifted : music)
            lifted->Drop(newLast);

        for (const auto& [start, targets] : jumps) {
            const CLocation owner = TicksToLocation(start);
            auto* jump =
                owner.slice.IsZero() ? GetConductorMeasure(owner.measure)->m_branches[0] : nullptr;
            for (std::size_t i = 0; jump && i < targets.size(); ++i, jump = jump->next)
                if (targets[i] >= 0) {
                    jump->RecordChange(undo);
                    jump->target = TicksToLocation(targets[i]).measure;
                }
        }
        for (const auto& [start, end] : endings) {
            CConductorMeasure& measure = *GetConductorMeasure(TicksToLocation(start).measure);
            const int count = TicksToLocation(end).measure - measure.GetMeasureIndex();
            if (measure.GetEndingPasses() && measure.GetEndingMeasureCount() != count)
                measure.SetEndingMeasureCount(undo, std::max(count, 1));
        }
        if (song && viewStart > 0)
            song->SetViewRangeStart(undo, TicksToLocation(viewStart).measure);
        if (song && viewEnd > 0)
            song->SetViewRangeEnd(undo, TicksToLocation(viewEnd).measure);
        BuildBranchInstructions(undo);
    }
    MarkMeasuresForEngravingInAllTracks(undo, std::max(first - 1, 0), GetMeasureCount() - 1);
    MarkMeasuresForRelayout(undo, first, GetMeasureCount() - 1);
}
}
