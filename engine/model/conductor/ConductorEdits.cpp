#include "engine/engrave/marks/EngraveBarline.h"
#include "engine/engrave/marks/EngraveBracket.h"
#include "engine/engrave/marks/EngraveChordName.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/model/NestedEdit.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventPassThrough.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/TieReConnect.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/ChordSymbol.h"
#include "engine/model/values/Error.h"

#include <algorithm>

// Measures that come and go in all tracks at once, and transposition of what the conductor holds.

namespace NE {

// ---- Inserting and deleting ---------------------------------------------------------------------

namespace {

// Grace notes that lead to a measure are played in the one before. While measures come and go between
// the two they are on the beat, so that they stay with their main note.
class CLeadingGraceNotes
{
public:
    CLeadingGraceNotes(CUndoManager* undo, const CTrackList& tracks, int measure) : m_undo(undo)
    {
        for (const CTrack* track : tracks) {
            const CTrackMeasure* next = track->FindTrackMeasure(measure);
            const CTrackMeasureSlice* downbeat = next ? next->FindDownbeatSlice() : nullptr;
            CEngraveGraceNoteGroup* group = downbeat ? downbeat->FindGraceNoteGroup() : nullptr;
            if (!group || group->IsOnBeat())
                continue;
            const Leading leading{ group, group->IsInLowerVoice() };
            if (Convert(leading, true))
                m_groups.push_back(leading);
        }
    }
    void PutBack()
    {
        for (const Leading& leading : m_groups)
            if (leading.group->GetStartLocation().measure > 0)
                Convert(leading, false);
    }

private:
    struct Leading
    {
        CEngraveGraceNoteGroup* group;
        bool isInLowerVoice; // on the beat, a short note of the other voice may stand beside it
    };
    bool Convert(const Leading& leading, bool onBeat)
    try {
        CNestedEdit edit(m_undo, "Grace notes");
        leading.group->ConvertTypeInVoice(m_undo, onBeat, leading.isInLowerVoice);
        edit.Commit();
        return true;
    } catch (const CNotationException&) {
        return false;
    }

    CUndoManager* const m_undo;
    std::vector<Leading> m_groups;
};

}

void CConductor::InsertMeasures(CUndoManager* undo, const Insertion& what, CListTieReConnect* ties)
{
    const int index = what.index;
    const int oldCount = GetMeasureCount();
    ENGINE_ASSERT(index >= 0 && index <= oldCount && what.meter.GetMeasureLength() > 0, "Conductr");
    if (what.count <= 0)
        return;
    CLeadingGraceNotes graceNotes(undo, *GetTrackList(), what.shiftMusic ? index : oldCount);
    RenumberBranchTargets(undo, true, index, index + what.count - 1);
    const int endingAround = FindEndingStart(index);

    const int length = what.count * what.meter.GetMeasureLength();
    if (what.shiftMusic)
        for (CTrack* track : *GetTrackList()) {
            if (what.splitTies)
                track->SplitNotesAt(undo, CLocation(index), nullptr, ties);
            track->ShiftMusicFrom(undo, index, length);
        }
    GetConductorMeasures().InsertMeasures(undo, what.meter, what.grouping, index, what.count,
                                          what.shiftMusic);
    if (!what.shiftMusic) {
        for (CTrack* track : *GetTrackList())
            track->EnsureMeasureCount(undo, GetMeasureCount());
        return;
    }
    for (CTrack* track : *GetTrackList()) {
        if (track == this)
            ShiftMeasureIndices(undo, index + what.count, what.count);
        else
            track->InsertMeasures(undo, index, what.count);
        // What is set at the start of the song stays there.
        if (index == 0)
            track->GetEventStream()->MoveStateEventsToStart(undo, length);
    }
    graceNotes.PutBack();

    if (endingAround >= 0) {
        CConductorMeasure& ending = *GetConductorMeasure(endingAround);
        ending.SetEndingMeasureCount(undo, ending.GetEndingMeasureCount() + what.count);
    }
    if (index >= oldCount)
        MoveFinalBarlineToEnd(undo, false, true);
    else
        GetConductorMeasure(index + what.count)
            ->MoveBracketListTo(undo, *GetConductorMeasure(index));
    if (CSong* song = GetSong()) {
        const auto [first, last] = song->GetViewRange();
        if (index < first)
            song->SetViewRangeStart(undo, index);
        if (last != CSong::ToTheEnd)
            song->SetViewRangeEnd(undo, std::max(last, index - 1) + what.count);
    }
    BuildBranchInstructions(undo);
}

// When none of the measures that were shown is left, the whole song is shown.
static void FitViewRangeToDeletion(CUndoManager* undo, CSong& song, int index, int count,
                                   int oldCount)
{
    const auto [first, last] = song.GetViewRange();
    if (index <= first && std::min(last, oldCount - 1) < index + count) {
        song.SetViewRangeStart(undo, 0);
        song.SetViewRangeEnd(undo, CSong::ToTheEnd);
        return;
    }
    if (index < first)
        song.SetViewRangeStart(undo, index);
    if (last != CSong::ToTheEnd && last >= index)
        song.SetViewRangeEnd(undo, std::max(last - count, std::max(index - 1, 0)));
}

void CConductor::DeleteMeasures(CUndoManager* undo, int index, int count, bool deleteMusic)
{
    const int oldCount = GetMeasureCount();
    count = std::min(count, oldCount - index);
    if (index < 0 || count <= 0)
        return;
    if (!deleteMusic) {
        GetConductorMeasures().DeleteMeasures(undo, index, count);
        return;
    }

    CLeadingGraceNotes graceNotes(undo, *GetTrackList(), index + count);
    if (index + count < oldCount && !GetConductorMeasure(index + count)->GetBracketList())
        GetConductorMeasure(index)->MoveBracketListTo(undo, *GetConductorMeasure(index + count));
    RenumberBranchTargets(undo, false, index, index + count - 1);
    if (const int start = FindEndingStart(index); start >= 0) {
        CConductorMeasure& ending = *GetConductorMeasure(start);
        const int end = start + ending.GetEndingMeasureCount();
        ending.SetEndingMeasureCount(undo, end - start - (std::min(end, index + count) - index));
    }
    const CEngraveBarline* lastBarline = GetConductorMeasure(index + count - 1)->GetBarline();
    const bool hadFinalBarline = index + count == oldCount && lastBarline &&
                                 lastBarline->GetBarlineStyle() == CEngraveBarline::End;

    const int firstTick = LocationToTicks(CLocation(index));
    const int endTick = LocationToTicks(CLocation(index + count));
    for (CTrack* track : *GetTrackList())
        track->DeleteMusicOfMeasures(undo, index, count, firstTick, endTick);
    GetConductorMeasures().DeleteMeasures(undo, index, count, true);
    ShiftMeasureIndices(undo, index, -count);
    graceNotes.PutBack();

    if (hadFinalBarline)
        MoveFinalBarlineToEnd(undo, false, false);
    if (CSong* song = GetSong())
        FitViewRangeToDeletion(undo, *song, index, count, oldCount);
    BuildBranchInstructions(undo);
}

// ---- Meters: see Rebar --------------------------------------------------------------------------

namespace {

// The meter of what an old barline leaves over at the end of a changed range.
CConductor::Bar GetRest(const CConductor& conductor, int from, int to)
{
    CConductor::Bar rest;
    for (int tick = from; tick < to;) {
        const CLocation place = conductor.TicksToLocation(tick);
        const CMeterDef& whole = conductor.GetMeter(place.measure);
        CConductor::Bar part{ whole, conductor.GetBeamGrouping(place.measure) };
        if (!place.slice.IsZero()) {
            const auto halves = whole.SplitAt(place.slice.ToUnits());
            part = { halves.secondMeter, halves.secondGrouping };
        }
        if (!rest.meter.HasNumerator())
            rest = part;
        else {
            rest.meter = CMeterDef::Combine(rest.meter, part.meter, whole.denominator);
            rest.grouping = rest.meter.GetBeamGroupingMeter();
        }
        tick += part.meter.GetMeasureLength();
    }
    return rest;
}

}

void CConductor::ChangeMeter(CUndoManager* undo, int first, int last, const CMeterDef& meter,
                             const CMeterDef* grouping)
{
    last = std::min(last, GetMeasureCount() - 1);
    const int length = meter.GetMeasureLength();
    if (first < 0 || first > last || length <= 0)
        return;
    const int start = LocationToTicks(CLocation(first));
    const int end = LocationToTicks(CLocation(last + 1));
    if (end - start < length)
        Refuse(
            "One measure of the new meter is longer than the chosen measures together. Choose more "
            "of them.");
    std::vector<Bar> bars((end - start) / length,
                          Bar{ meter, grouping ? *grouping : meter.GetBeamGroupingMeter() });
    if (const int rest = (end - start) % length)
        bars.push_back(GetRest(*this, end - rest, end));
    Rebar(undo, first, last, bars);
}

// From the last to the first, so that the others keep their numbers. Neighbours are changed as one: each by
// itself may be too short for a measure of the meter before.
void CConductor::DeleteMeterChanges(CUndoManager* undo, const std::set<int>& measures)
{
    int end = 0;
    for (auto at = measures.rbegin(); at != measures.rend() && *at > 0; ++at) {
        const int first = *at;
        end = std::max(end, GetMeterRunEnd(first));
        const auto before = std::next(at);
        if (before != measures.rend() && *before > 0 && GetMeterRunEnd(*before) >= first)
            continue;
        const CMeterDef meter = GetMeter(first - 1), grouping = GetBeamGrouping(first - 1);
        ChangeMeter(undo, first, end - 1, meter, &grouping);
        end = 0;
    }
}

int CConductor::FindMeterPart(int first, int last, const CMeterDef& meter, int atLeast) const
{
    const int length = meter.GetMeasureLength();
    const int start = LocationToTicks(CLocation(first));
    const int end = LocationToTicks(CLocation(last + 1));
    for (int i = first + std::max(atLeast, 1); i <= last; ++i) {
        const int tick = LocationToTicks(CLocation(i));
        if (end - tick < length)
            break;
        if ((tick - start) % length == 0)
            return i - 1;
    }
    return last;
}

void CConductor::SplitMeasure(CUndoManager* undo, int measure, const CSlice& position)
{
    if (!position.IsOn128thNoteGrid())
        ThrowNotationWarning(10821, "Cannot split measure in the middle of a triplet or tuplet");
    const int units = position.ToUnits();
    const CMeterDef& meter = GetMeter(measure);
    if (units <= 0 || units >= meter.GetMeasureLength())
        return;
    const auto halves = meter.SplitAt(units);
    Rebar(undo, measure, measure,
          { { halves.firstMeter, halves.firstGrouping },
            { halves.secondMeter, halves.secondGrouping } });
}

void CConductor::MergeMeasures(CUndoManager* undo, int measure, const CMeterDef& meter,
                               int preferredDenominator)
{
    if (measure < 0 || measure + 1 >= GetMeasureCount())
        return;
    const CMeterDef &first = GetMeter(measure), &second = GetMeter(measure + 1);
    CMeterDef joined = meter;
    if (meter.GetMeasureLength() != first.GetMeasureLength() + second.GetMeasureLength())
        joined = CMeterDef::Combine(first, second, preferredDenominator);
    Rebar(undo, measure, measure + 1, { { joined, joined.GetBeamGroupingMeter() } });
}

// ---- Transposition ------------------------------------------------------------------------------

namespace {

// Moves the note name at the place and returns where the text goes on behind it.
std::size_t TransposeNoteName(std::string& text, std::size_t at, int semitones, const CKeyDef& key)
{
    static constexpr int pitchClasses[] = { 9, 11, 0, 2, 4, 5, 7 }; // A to G
    if (at >= text.size() || text[at] < 'A' || text[at] > 'G')
        return at;
    int pitchClass = pitchClasses[text[at] - 'A'] + semitones;
    std::size_t length = 1;
    if (at + 1 < text.size() && (text[at + 1] == '#' || text[at + 1] == 'b')) {
        pitchClass += text[at + 1] == '#' ? 1 : -1;
        length = 2;
    }
    const auto [letter, accidental, diatonic] = key.SpellChordRoot(((pitchClass % 12) + 12) % 12);
    std::string name(1, letter);
    if (accidental == AccidentalSharp || accidental == AccidentalFlat)
        name += accidental == AccidentalSharp ? '#' : 'b';
    text.replace(at, length, name);
    return at + name.size();
}

// The bass stands before the quality, as in "C/Em7", or at the end.
std::string TransposeChordName(std::string_view name, int semitones, const CKeyDef& key)
{
    std::string text(name);
    if (text[0] >= 'a' && text[0] <= 'g')
        text[0] = static_cast<char>(text[0] - 'a' + 'A');
    std::size_t behindNote = TransposeNoteName(text, 0, semitones, key);
    while ((behindNote = text.find('/', behindNote)) != text.npos)
        behindNote = TransposeNoteName(text, behindNote + 1, semitones, key);
    return text;
}

}

void CConductor::Transpose(CUndoManager* undo, int semitones, int firstMeasure, int lastMeasure)
{
    CTrack::Transpose(undo, semitones, firstMeasure, lastMeasure);
    lastMeasure = std::min(lastMeasure, GetMeasureCount() - 1);
    const int end = LocationToTicks(CLocation(lastMeasure + 1));
    for (CEvent* event = GetEventStream()->FindAt(LocationToTicks(CLocation(firstMeasure)));
         event && event->GetTick() < end; event = event->GetNext())
        if (auto* chord = As<CEventPassThrough>(event); chord && chord->IsXFChord())
            chord->TransposeXFChordRoot(undo, semitones,
                                        GetKeySignature(TicksToLocation(event->GetTick()).measure));

    for (int i = firstMeasure; i <= lastMeasure; ++i)
        for (auto* slice = GetConductorMeasure(i)->GetFirstSlice(); slice; slice = slice->GetNext())
            if (auto* chord = slice->FindMark<CEngraveChordName>())
                chord->SetText(undo, ChangeChordNames(chord->GetText(), [&](std::string_view name) {
                                   return TransposeChordName(name, semitones, GetKeySignature(i));
                               }));
    MarkMeasuresForEngravingInAllTracks(undo, firstMeasure, lastMeasure);
}
}
