#include "engine/model/conductor/Conductor.h"

#include "Undo/src/UndoManager.h"
#include "engine/engrave/marks/EngraveAdjustmentBarline.h"
#include "engine/engrave/marks/EngraveBarline.h"
#include "engine/model/NestedEdit.h"
#include "engine/model/Song.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventTempo.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/Error.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdio>
#include <cstdlib>

namespace NE {
PERSISTENT_CLASS(CConductor, CTrack, 513)

CConductor::CConductor(CUndoManager* undo, CTrackList* list)
    : CTrack(undo, list, new CConductorMeasureArray(this))
{
    SetMute(nullptr, true);
}

void CConductor::Reset(CUndoManager* undo, bool newEvents, bool newMeasures)
{
    ResetEvents(undo, newEvents, newEvents, newMeasures);
}

CTrackMeasure* CConductor::GetTrackMeasure(int index, CUndoManager* undo, bool create)
{
    return GetConductorMeasure(index, undo, create);
}

void CConductor::CopyFrom(CUndoManager* undo, CConductor& other)
{
    Reset(undo, true, true);
    GetConductorMeasures().CopyFrom(undo, other.GetConductorMeasures());
    CopyTrackFrom(undo, other);
}

// ---- Measures -----------------------------------------------------------------------------------

CConductorMeasureArray& CConductor::GetConductorMeasures() const
{
    return static_cast<CConductorMeasureArray&>(GetMeasures());
}

CConductorMeasure* CConductor::GetConductorMeasure(int index, CUndoManager* undo, bool create)
{
    const CConductorMeasureArray& measures = GetConductorMeasures();
    if (index >= measures.Size() && create) {
        const CMeterDef meter = GetLastMeter();
        const CMeterDef grouping =
            measures.Size() ? measures.Last()->GetBeamGrouping() : meter.GetBeamGroupingMeter();
        AppendMeasuresRaw(undo, meter, grouping, index + 1, false);
    }
    return index >= 0 && index < measures.Size() ? measures.GetConductorMeasure(index) : nullptr;
}

void CConductor::AppendMeasures(CUndoManager* undo, int count, bool fixFinalBarline,
                                const CMeterDef* meter, const CMeterDef* grouping)
{
    const CConductorMeasure* last = GetLastMeasure();
    const CMeterDef newMeter = meter ? *meter : GetLastMeter();
    const CMeterDef newGrouping = grouping         ? *grouping
                                  : !meter && last ? last->GetBeamGrouping()
                                                   : newMeter.GetBeamGroupingMeter();
    AppendMeasuresRaw(undo, newMeter, newGrouping, GetMeasureCount() + count, fixFinalBarline);
}

void CConductor::AppendMeasuresRaw(CUndoManager* undo, const CMeterDef& meter,
                                   const CMeterDef& grouping, int newCount, bool fixFinalBarline)
{
    const int oldCount = GetMeasureCount();
    if (newCount <= oldCount)
        return;
    GetConductorMeasures().AppendMeasures(undo, meter, grouping, newCount);
    if (GetTrackList())
        for (CTrack* track : *GetTrackList())
            track->EnsureMeasureCount(undo, newCount);
    if (fixFinalBarline)
        MoveFinalBarlineToEnd(undo, false, true);
}

int CConductor::LimitIndex(int index) const { return std::clamp(index, 0, GetMeasureCount() - 1); }

const CMeterDef& CConductor::GetMeter(int index) const
{
    return GetMeasureCount()
               ? GetConductorMeasures().GetConductorMeasure(LimitIndex(index))->GetMeter()
               : CommonTime;
}

const CMeterDef& CConductor::GetBeamGrouping(int index) const
{
    return GetMeasureCount()
               ? GetConductorMeasures().GetConductorMeasure(LimitIndex(index))->GetBeamGrouping()
               : CommonTime;
}

bool CConductor::IsSameMeterAsBefore(int index) const
{
    index = LimitIndex(index);
    return index > 0 && GetMeter(index) == GetMeter(index - 1);
}

bool CConductor::IsSameGroupingAsBefore(int index) const
{
    index = LimitIndex(index);
    return index > 0 && GetBeamGrouping(index) == GetBeamGrouping(index - 1);
}

const CMeterDef& CConductor::GetDisplayGrouping(int index) const
{
    const CMeterDef& meter = GetMeter(index);
    return meter.HasSinglePart() && meter.numeratorParts[0] <= 4 ? meter : GetBeamGrouping(index);
}

CMeterDef CConductor::GetLastMeter() const
{
    return GetMeasureCount() ? GetLastMeasure()->GetMeter() : CommonTime;
}

CKeyDef CConductor::GetKeySignature(int index, bool concert) const
{
    const CMeasureStart start = GetMeasureStart(LimitIndex(index));
    return concert ? start.GetConcertKey() : start.GetWrittenKey();
}

int CConductor::GetMeterRunEnd(int index) const
{
    int end = index + 1;
    while (end < GetMeasureCount() && GetMeter(end) == GetMeter(index))
        ++end;
    return std::min(end, GetMeasureCount());
}

CLocation CConductor::GetEndLocation() const
{
    const int last = GetMeasureCount() - 1;
    return last < 0 ? CLocation() : CLocation(last, GetMeter(last).GetMeasureLength());
}

void CConductor::SetMeterDisplayValues(CUndoManager* undo, int first, int last, int value)
{
    for (int i = first; i <= LimitIndex(last); ++i)
        if (CConductorMeasure* measure = GetConductorMeasure(i);
            measure->GetTimeSignatureMode() != value) {
            measure->SetTimeSignatureMode(undo, value);
            MarkMeasuresForEngravingInAllTracks(undo, i, i);
        }
}

void CConductor::SetUpbeatMeasure(CUndoManager* undo, int measure, bool upbeat)
{
    CConductorMeasure* changed = GetConductorMeasure(measure);
    if (changed && changed->IsUpbeat() != upbeat) {
        changed->SetUpbeat(undo, upbeat);
        // An upbeat shows the meter of the next measure, which then need not.
        MarkMeasuresForEngravingInAllTracks(undo, measure, LimitIndex(measure + 1));
    }
}

// ---- Barlines, repeats, endings -----------------------------------------------------------------

void CConductor::MoveFinalBarlineToEnd(CUndoManager* undo, bool onlyWhenMoved, bool search)
{
    if (!GetMeasureCount())
        return;
    bool moved = false;
    for (int i = GetMeasureCount() - 2; search && !moved && i >= 0; --i) {
        CConductorMeasure* measure = GetConductorMeasure(i);
        CEngraveBarline* barline = measure->GetBarline();
        // The barline that ends a repeat looks the same, and stays.
        if (barline && barline->GetBarlineStyle() == CEngraveBarline::End &&
            !measure->IsRepeatEnd()) {
            barline->Delete(undo);
            moved = true;
        }
    }
    if (moved || !onlyWhenMoved)
        GetLastMeasure()
            ->GetEngraveBarline(undo, true)
            ->SetBarlineStyle(undo, CEngraveBarline::End);
}

void CConductor::CreateAdjustmentBarlines(CUndoManager* undo)
{
    for (int i = 0; i < GetMeasureCount(); ++i) {
        CConductorMeasure* measure = GetConductorMeasure(i);
        measure->ClearAdjustmentBarlines(undo);
        new CEngraveAdjustmentBarline(undo, measure, SliceMeasureEnd);
    }
    if (GetMeasureCount())
        new CEngraveAdjustmentBarline(undo, GetConductorMeasure(0), CSlice());
}

void CConductor::SetRepeatStart(int measure, bool on, bool rebuild)
{
    GetConductorMeasure(measure)->SetRepeatStart(GetUndoManager(), on, rebuild);
}

void CConductor::SetRepeatEnd(int measure, bool on, bool rebuild)
{
    GetConductorMeasure(measure)->SetRepeatEnd(GetUndoManager(), on, rebuild);
}

void CConductor::SetEnding(int index, int passes, int measureCount, int option, bool rebuild)
{
    CUndoManager* const undo = GetUndoManager();
    CConductorMeasure* measure = GetConductorMeasure(index);
    measure->SetEndingPasses(undo, passes, rebuild);
    measure->SetEndingMeasureCount(undo, measureCount);
    measure->SetEndingOption(undo, option);
}

void CConductor::RemoveEnding(int measure)
{
    if (const int start = FindEnding(measure); start >= 0)
        SetEnding(start, 0, 0, 0);
}

int CConductor::FindEnding(int index) const
{
    const bool starts = GetConductorMeasures().GetConductorMeasure(index)->GetEndingPasses() != 0;
    return starts ? index : FindEndingStart(index);
}

int CConductor::FindEndingStart(int index) const
{
    for (int i = index - 1; i >= 0; --i) {
        const CConductorMeasure& measure = *GetConductorMeasures().GetConductorMeasure(i);
        if (measure.IsRepeatEnd())
            return -1;
        if (measure.GetEndingPasses() > 0)
            return i + measure.GetEndingMeasureCount() - 1 >= index ? i : -1;
    }
    return -1;
}

std::optional<int> CConductor::FindNextRepeatEnd(int from) const
{
    for (int i = std::max(from, 0); i < GetMeasureCount(); ++i)
        if (GetConductorMeasures().GetConductorMeasure(i)->IsRepeatEnd())
            return i;
    return {};
}

// ---- What is to be done -------------------------------------------------------------------------

void CConductor::MarkMeasuresForRelayout(CUndoManager* undo, int first, int last)
{
    GetConductorMeasures().MarkForRelayout(undo, first, last);
}

void CConductor::MarkAllMeasuresForRelayout(CUndoManager* undo)
{
    MarkMeasuresForRelayout(undo, 0, GetMeasureCount() - 1);
}

void CConductor::ClearLayoutDirtyFlags() { GetConductorMeasures().NeedLayout().ClearAll(); }

void CConductor::MarkMeasuresForEngravingInAllTracks(CUndoManager* undo, int first, int last)
{
    if (!GetTrackList())
        return MarkMeasuresForEngraving(undo, first, last);
    for (CTrack* track : *GetTrackList())
        track->MarkMeasuresForEngraving(undo, first, last);
}

// ---- Ticks and locations ------------------------------------------------------------------------

int CConductor::LocationToTicks(const CLocation& location) const
{
    if (location.slice.IsRealPosition())
        return GetConductorMeasures().LocationToTicks(location);
    return GetConductorMeasures().LocationToTicks(
        CLocation(location.measure + (location.slice.IsAfterAll() ? 1 : 0)));
}

CLocation CConductor::OffsetLocationByTicks(const CLocation& location, int ticks) const
{
    return TicksToLocation(std::max(0, LocationToTicks(location) + ticks));
}

CLocation CConductor::ApplyLocationTickOffset(const CLocation& location, bool stayInMeasure) const
{
    const int displacement = location.slice.GetDisplacement();
    if (displacement == 0) {
        CLocation plain = location;
        plain.slice.offset = 0;
        return plain;
    }
    const CLocation moved = TicksToLocation(std::max(0, LocationToTicks(location) + displacement));
    if (!stayInMeasure || moved.measure == location.measure)
        return moved;
    return moved.measure < location.measure
               ? CLocation(location.measure)
               : CLocation(location.measure, GetMeter(location.measure).GetMeasureLength());
}

CLocation CConductor::MoveMeasureStartToPreviousEnd(const CLocation& location) const
{
    if (location.measure <= 0 || location.slice != CSlice())
        return location;
    return CLocation(location.measure - 1, GetMeter(location.measure - 1).GetMeasureLength());
}

CSlice CConductor::GetSliceDistance(const CLocation& from, const CLocation& to) const
{
    ENGINE_ASSERT(from <= to, "Conductr");
    return from.measure == to.measure ? to.slice - from.slice : CSlice(GetTicksBetween(from, to));
}

CLocation CConductor::SubtractSliceFromLocation(const CLocation& location,
                                                const CSlice& length) const
{
    CLocation result = location;
    CSlice rest = length;
    while (rest > result.slice) {
        rest -= result.slice;
        ENGINE_ASSERT(result.measure > 0, "Conductr");
        --result.measure;
        result.slice = GetMeasureLengthSlice(result.measure);
    }
    result.slice -= rest;
    return result;
}

CLocation CConductor::StepBeat(const CLocation& location, bool backward) const
{
    int measure = location.measure;
    const CMeterDef* meter = &GetMeter(measure);
    auto [beat, remainder] = meter->SplitIntoPulses(location.slice.ToUnits());
    if (!backward) {
        if (++beat == meter->GetPulseCount())
            return CLocation(measure + 1);
    } else if (remainder == 0 && --beat < 0) {
        if (measure == 0)
            return CLocation();
        meter = &GetMeter(--measure);
        beat = meter->GetPulseCount() - 1;
    }
    return CLocation(measure, meter->MeasureBeatTickToUnits(beat, 0));
}

CConductor::Position CConductor::LocationToMeasureBeatTick(const CLocation& location,
                                                           bool asPreviousEnd) const
{
    CLocation shown = location;
    if (asPreviousEnd && location.measure > 0 && location.slice <= CSlice())
        shown = CLocation(location.measure - 1, GetMeter(location.measure - 1).GetMeasureLength());
    const CMeterDef& meter = GetMeter(shown.measure);
    CMeterDef::PulsePosition place{};
    if (shown.slice.IsRealPosition())
        place = meter.SplitIntoPulses(shown.slice.ToUnits());
    else if (!shown.slice.IsBeforeAll())
        place = meter.SplitIntoPulses(meter.GetMeasureLength());
    return { GetFirstMeasureNumber() + shown.measure, place.pulse + 1, place.remainder };
}

int CConductor::GetFirstMeasureNumber() const
{
    const CSong* song = GetSong();
    return song ? song->GetFirstMeasureNumber() : 1;
}

std::optional<CLocation> CConductor::MeasureBeatTickToLocation(const Position& position) const
{
    constexpr int indexLimit = 15999; // targets of repeats above it are codes
    const int index = position.measure - GetFirstMeasureNumber();
    if (index < 0 || index >= indexLimit || position.beat < 1 || position.tick < 0)
        return {};
    const CMeterDef& meter = GetMeter(index);
    const int length = meter.GetMeasureLength();
    if (position.beat > meter.GetPulseCount() || position.tick > length)
        return {};
    const int units = meter.MeasureBeatTickToUnits(position.beat - 1, position.tick);
    // The last tick is how a measure's end is shown.
    return units == length - 1 ? CLocation(index + 1) : CLocation(index, units);
}

std::string CConductor::FormatLocation(const CLocation& location, const char* format) const
{
    const Position position = LocationToMeasureBeatTick(location);
    char text[96];
    std::snprintf(text, sizeof text, format, position.measure, position.beat, position.tick);
    return text;
}

const char* const CConductor::LocationFormatError =
    "Expecting location in format 'measure/beat/tick'.\n\n"
    "Colon ':' or backslash (\\) can be used instead of '/'.\n\n"
    "Spaces are ignored.\n\n"
    "The measure number and beat must be greater than 0.\n\n"
    "The beat is based on the meter of the measure.\n\n"
    "The tick is relative to the beat, starting at tick 0.\n\n"
    "There are 480 ticks per quarter note.";

std::optional<CLocation> CConductor::ParseLocation(std::string_view text) const
{
    constexpr std::size_t longestField = 6;
    std::array<std::string, 3> fields;
    std::size_t field = 0;
    for (char c : text) {
        if (c == ' ')
            continue;
        if (c == '/' || c == ':' || c == '\\') {
            if (++field == fields.size())
                return {};
        } else if (fields[field].size() == longestField)
            return {};
        else
            fields[field] += c;
    }
    if (field + 1 != fields.size())
        return {};
    std::array<int, 3> numbers{};
    for (std::size_t i = 0; i < fields.size(); ++i)
        if (std::from_chars(fields[i].data(), fields[i].data() + fields[i].size(), numbers[i]).ec !=
            std::errc())
            return {};
    return MeasureBeatTickToLocation({ numbers[0], numbers[1], numbers[2] });
}

// ---- Tempo --------------------------------------------------------------------------------------

const std::vector<CEventTempo*>& CConductor::GetTempoEvents() const
{
    const unsigned revision = GetEventStream()->GetRevision();
    if (!m_temposKnown || m_tempoRevision != revision) {
        m_tempos.clear();
        for (auto* tempo = GetEventStream()->GetFirstOf<CEventTempo>(); tempo;
             tempo = tempo->GetNextOf<CEventTempo>())
            m_tempos.push_back(tempo);
        m_tempoRevision = revision;
        m_temposKnown = true;
    }
    return m_tempos;
}

CConductor::TempoAt CConductor::GetTempoAt(int tick, bool skip) const
{
    const auto& tempos = GetTempoEvents();
    auto next =
        std::upper_bound(tempos.begin(), tempos.end(), tick,
                         [](int t, const CEventTempo* tempo) { return t < tempo->GetTick(); });
    if (skip && next != tempos.end())
        ++next;
    TempoAt answer{ DefaultTempo, 0,
                    next == tempos.end() ? GetLengthInTicks() : (*next)->GetTick() };
    if (next != tempos.begin()) {
        const CEventTempo* inForce = *(next - 1);
        answer.tempo = inForce->GetTempo();
        answer.tick = inForce->GetTick();
    }
    return answer;
}

CConductor::AverageTempo CConductor::GetAverageTempo(const CLocation& from,
                                                     const CLocation& to) const
{
    const int start = LocationToTicks(from);
    const int end = LocationToTicks(to);
    if (start >= end)
        return { static_cast<double>(GetTempoAt(start).tempo), false };
    double sum = 0;
    int intervals = 0;
    int tempo = DefaultTempo;
    int tick = start;
    const auto addUntil = [&](int next) {
        if (next <= tick)
            return;
        sum += static_cast<double>(tempo) * (next - tick);
        tick = next;
        ++intervals;
    };
    for (const CEventTempo* event : GetTempoEvents()) {
        if (event->GetTick() >= end)
            break;
        addUntil(event->GetTick());
        tempo = event->GetTempo();
    }
    addUntil(end);
    return { sum / (end - start), intervals > 1 };
}

void CConductor::ChangeTempo(double factor, int startTick, int endTick, int tolerance)
{
    CUndoManager* const undo = GetUndoManager();
    CNestedEdit edit(undo, "Change Tempo");
    const auto scaled = [factor](int tempo) {
        return std::max(1, static_cast<int>(tempo * factor));
    };
    const auto setAt = [&](int tick, int tempo) {
        new CEventTempo(undo, GetEventStream(), tick, tempo);
    };

    int inForce = DefaultTempo;
    bool startCovered = false, endCovered = false;
    for (CEventTempo* event : std::vector<CEventTempo*>(GetTempoEvents())) {
        const int tick = event->GetTick();
        if (tick >= std::int64_t{ endTick } + tolerance)
            break;
        startCovered |= std::abs(tick - startTick) <= tolerance;
        if (std::abs(tick - endTick) <= tolerance) {
            endCovered = true;
            break;
        }
        const int former = event->GetTempo();
        if (tick >= startTick) {
            if (!startCovered)
                setAt(startTick, scaled(inForce));
            startCovered = true;
            event->SetTempo(undo, scaled(former));
        }
        inForce = former;
    }
    if (!startCovered)
        setAt(startTick, scaled(inForce));
    if (!endCovered && endTick != SongEndTick)
        setAt(endTick, inForce);
    edit.Commit();
}

void CConductor::SetTempoInRange(CUndoManager* undo, int tempo, int startTick, int endTick,
                                 int tolerance)
{
    const std::int64_t end = std::int64_t{ endTick } + tolerance;
    const int after = GetTempoAt(static_cast<int>(std::min<std::int64_t>(end, SongEndTick))).tempo;
    for (CEventTempo* event : std::vector<CEventTempo*>(GetTempoEvents()))
        if (event->GetTick() >= startTick - tolerance && event->GetTick() < end)
            event->Delete(undo);
    new CEventTempo(undo, GetEventStream(), startTick, tempo);
    if (endTick < GetEndTick() - tolerance && after > 0)
        new CEventTempo(undo, GetEventStream(), endTick, after);
}

void CConductor::EnsureInitialTempo(CUndoManager* undo)
{
    const auto& tempos = GetTempoEvents();
    if (tempos.empty() || tempos.front()->GetTick() > 0)
        new CEventTempo(undo, GetEventStream(), 0,
                        tempos.empty() ? DefaultTempo : tempos.front()->GetTempo(),
                        SearchFromFirst);
}

void CConductor::ResetEvents(CUndoManager* undo, bool tempo, bool others, bool newMeasures)
{
    if (tempo && others)
        GetEventStream()->DeleteAllEvents(undo);
    else if (tempo || others)
        for (CEvent* event = GetEventStream()->GetFirst(); event;) {
            CEvent* const next = event->GetNext();
            if (event->IsTempo() == tempo)
                event->Delete(undo);
            event = next;
        }
    if (newMeasures)
        GetConductorMeasures().DeleteMeasures(undo, 0, GetMeasureCount());
}
}
