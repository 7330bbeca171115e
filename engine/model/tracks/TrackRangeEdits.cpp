#include "engine/engrave/OrnamentNotes.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveInstrumentSoundChange.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveSpanningObject.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventContinuous.h"
#include "engine/model/events/EventInstrumentSoundChange.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventSysEx.h"
#include "engine/model/tracks/NoteOwners.h"
#include "engine/model/tracks/TieReConnect.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"

#include <algorithm>
#include <climits>
#include <utility>

// Edits over ranges of a track: clearing, copying, inserting and removing measures, keys and clefs.

namespace NE {

void CTrack::Reset(CUndoManager* undo, bool newEvents, bool newMeasures)
{
    if (newEvents)
        m_stream->DeleteAllEvents(undo);
    if (newMeasures) {
        const int count = GetMeasureCount();
        for (int i = 0; i < count; ++i)
            if (CTrackMeasure* measure = FindTrackMeasure(i))
                measure->DeleteContents(undo);
        m_measures->Remove(undo, 0, count);
        EnsureMeasureCount(undo, count);
    }
}

// ---- Cutting notes and joining them -------------------------------------------------------------

void CTrack::SplitNotesAt(CUndoManager* undo, const CLocation& location, NotePairs* pairs,
                          CListTieReConnect* ties)
{
    if (IsConductor() || location.measure >= GetMeasureCount())
        return;
    // Where nothing is written before, nothing sounds on.
    if (!FindTrackMeasure(location.measure) && !FindTrackMeasure(location.measure - 1))
        return;
    CTrackMeasureSlice* slice = MakeSlice(undo, location, SoundingNotes::LeaveAlone);
    slice->ContinueSoundingNotes(undo);
    slice->RestartContinuedNotes(undo, pairs, ties);
}

void CTrack::JoinSplitNotes(CUndoManager* undo, const NotePairs& pairs)
{
    // From the last cut back: a note that was cut twice gets the release that it had before both.
    for (auto pair = pairs.rbegin(); pair != pairs.rend(); ++pair) {
        pair->earlier->SetNotatedEnd(undo, pair->later->GetLocation(), false);
        pair->later->TieToPreviousNote(undo, pair->earlier, false);
        pair->later->SetReleaseTick(undo, pair->releaseTick);
    }
}

// ---- Clearing -----------------------------------------------------------------------------------

namespace {

void DeleteSpansStartingIn(CUndoManager* undo, const CTrack& track, const CLocation& from,
                           const CLocation& to)
{
    for (auto* span : GetSpansStartingIn(track, from.measure, to.measure))
        if (span->GetStartLocation() >= from && span->GetStartLocation() < to)
            span->Delete(undo);
}

// Notes from before the range end with it at the latest.
void EndEarlierNotesAt(CUndoManager* undo, const CEventStream& stream, int tick, int endTick)
{
    std::vector<CEventNoteOn*> notes;
    for (auto* event = stream.FindAt(tick + 1); event && event->GetTick() < endTick;
         event = event->GetNext())
        if (auto* off = As<CEventNoteOff>(event);
            off && off->GetNoteOn() && off->GetNoteOn()->GetTick() < tick)
            notes.push_back(off->GetNoteOn());
    for (CEventNoteOn* note : notes)
        note->SetNoteOffTime(undo, tick);
}

}

void CTrack::ClearRange(CUndoManager* undo, const EventSelection& events, const CLocation& from,
                        const CLocation& to, bool skipNotes)
{
    const CConductor& conductor = *GetConductor();
    const int firstTick = conductor.LocationToTicks(from);
    const int endTick = conductor.LocationToTicks(to);
    if (events.kind == EventSelection::Lane) {
        m_stream->DeleteContinuousEventsInRange(undo, events.laneClass, events.laneNumber,
                                                firstTick, endTick);
        if (events.laneClass)
            return;
    }
    SplitNotesAt(undo, from);
    SplitNotesAt(undo, to);
    DeleteSpansStartingIn(undo, *this, from, to);
    const bool clearsNotes = events.kind == EventSelection::All && !skipNotes;
    const auto notes =
        clearsNotes ? CollectNoteEvents(*this, from, to) : std::vector<CEventNoteOn*>();
    for (int i = from.measure; i <= std::min(to.measure, GetMeasureCount() - 1); ++i)
        if (CTrackMeasure* measure = FindTrackMeasure(i))
            measure->ClearRange(undo, i == from.measure ? from.slice : CSlice(),
                                i == to.measure ? to.slice : measure->GetLength());
    for (CEventNoteOn* note : notes)
        note->Delete(undo);
    if (clearsNotes)
        EndEarlierNotesAt(undo, *m_stream, firstTick, endTick);
    if (events.kind == EventSelection::All)
        m_stream->DeleteEventsInRange(undo, firstTick, endTick, true);
}

// ---- Copying ------------------------------------------------------------------------------------

namespace {

// A stretch that lies in one measure of the source and in one of the destination.
struct MeasurePiece
{
    int sourceMeasure, measure;
    CTrackMeasure::RangeCopy range;
};

std::vector<MeasurePiece> PlanMeasureCopies(const CConductor& sourceConductor,
                                            const CConductor& conductor, const CLocation& from,
                                            const CLocation& to, const CLocation& destination)
{
    std::vector<MeasurePiece> pieces;
    CLocation source = from, here = destination;
    while (source < to) {
        const CSlice sourceEnd = source.measure == to.measure
                                     ? to.slice
                                     : sourceConductor.GetMeasureLengthSlice(source.measure);
        const CSlice hereLength = conductor.GetMeasureLengthSlice(here.measure);
        const CSlice length = std::min(sourceEnd - source.slice, hereLength - here.slice);
        MeasurePiece piece{ source.measure, here.measure, {} };
        piece.range.sourceStart = source.slice;
        piece.range.sourceEnd = source.slice + length;
        piece.range.start = here.slice;
        piece.range.end = here.slice + length;
        if (length > CSlice())
            pieces.push_back(piece);
        source.slice += length;
        if (source.slice >= sourceEnd)
            source = CLocation(source.measure + 1);
        here.slice += length;
        if (here.slice >= hereLength)
            here = CLocation(here.measure + 1);
    }
    return pieces;
}

// Deletes the copied notes that found no place in the notation, where the source had one for them.
// Notes that are only played have been copied again, with their owners.
void DeleteUnwrittenCopies(CUndoManager* undo, const EventCopyMap& copies)
{
    std::vector<CEvent*> unwritten;
    for (const auto& [source, copy] : copies) {
        const auto* written = As<CEventNoteOn>(source);
        const auto* note = As<CEventNoteOn>(copy);
        if (written && note && written->GetWrittenNote() && !note->GetFirstEngrave())
            unwritten.push_back(copy);
    }
    for (CEvent* event : unwritten)
        event->Delete(undo);
}

}

void CTrack::CopyRangeFrom(CUndoManager* undo, CTrack& source, const RangeCopy& range)
{
    ENGINE_ASSERT(range.from < range.to && range.destination.slice.IsSet(), "Track");
    CConductor& conductor = *GetConductor();
    const CConductor& sourceConductor = *source.GetConductor();
    const int firstTick = sourceConductor.LocationToTicks(range.from);
    const int endTick = sourceConductor.LocationToTicks(range.to);
    const int destinationTick = conductor.LocationToTicks(range.destination);
    if (range.events.kind == EventSelection::Lane) {
        m_stream->CopyContinuousRange(
            undo, *range.events.laneClass, range.events.laneNumber, *source.m_stream,
            { .firstTick = firstTick, .lastTick = endTick, .destinationTick = destinationTick });
        return;
    }

    CLocation sourceEnd = range.to;
    CLocation end = conductor.TicksToLocation(destinationTick + endTick - firstTick);
    const int measuresNeeded = end.slice.IsZero() ? end.measure : end.measure + 1;
    if (measuresNeeded > conductor.GetMeasureCount()) {
        if (IsConductor()) {
            end = conductor.GetEndLocation();
            sourceEnd = sourceConductor.TicksToLocation(firstTick + conductor.GetEndTick() -
                                                        destinationTick);
        } else
            conductor.AppendMeasures(undo, measuresNeeded - conductor.GetMeasureCount());
    }

    // The source is the same afterwards. In another song that is for its own undo to remember.
    CUndoManager* const sourceUndo = source.GetSong() == GetSong() ? undo : source.GetUndoManager();
    NotePairs pairs;
    source.SplitNotesAt(sourceUndo, range.from, &pairs);
    source.SplitNotesAt(sourceUndo, sourceEnd, &pairs);

    EventCopyMap copies;
    if (range.events.kind == EventSelection::All)
        m_stream->CopyEventsInRange(undo, *source.m_stream, false, firstTick, endTick + 1,
                                    destinationTick, &copies);
    for (MeasurePiece& piece :
         PlanMeasureCopies(sourceConductor, conductor, range.from, sourceEnd, range.destination)) {
        piece.range.options.tickOffset = destinationTick - firstTick;
        piece.range.options.verse = range.verse;
        piece.range.options.fallbackVerses = range.fallbackVerses;
        if (const CSong* song = source.GetSong())
            piece.range.measureNumber = song->GetFirstMeasureNumber();
        CopyMeasurePiece(undo, source, piece.sourceMeasure, piece.measure,
                         range.copyKeys && (range.copyKeysAnywhere || piece.range.start.IsZero()),
                         piece.range, copies);
    }
    // Notes that were copied may last into measures where nothing else begins.
    for (int i = range.destination.measure + 1; i <= std::min(end.measure, GetMeasureCount() - 1);
         ++i)
        if (const CTrackMeasure* before = FindTrackMeasure(i - 1);
            before && before->GetLatestNotatedEnd() > CLocation(i))
            GetTrackMeasure(i)->ContinueNotesFromBefore(undo);

    DeleteUnwrittenCopies(undo, copies);
    source.JoinSplitNotes(sourceUndo, pairs);
    m_stream->DeleteUnpairedNotes(undo);
    CopyOrnamentsInRange(*this, undo, source, range.from, sourceEnd, range.destination);
    CopySpansInRange(*this, undo, source, range.from, sourceEnd, destinationTick - firstTick);
}

void CTrack::CopyMeasurePiece(CUndoManager* undo, CTrack& source, int from, int to, bool withKeys,
                              const CTrackMeasure::RangeCopy& range, EventCopyMap& copies)
{
    if (withKeys) {
        const CMeasureStart start = source.GetMeasureStart(from);
        SetMeasureStart(undo, to, start);
    }
    if (source.FindTrackMeasure(from) || FindTrackMeasure(to))
        GetTrackMeasure(to, undo, true)
            ->CopyRangeFrom(undo, *source.GetTrackMeasure(from), range, copies);
}

void CTrack::CopyTrackFrom(CUndoManager* undo, CTrack& other)
{
    if (!HasSameMeters(other))
        return;
    CopyInstrumentSettingsFrom(undo, other, false);
    m_name = other.m_name;
    m_shortName = other.m_shortName;
    m_thirdName = other.m_thirdName;
    m_staffKind = other.m_staffKind;
    m_playsHidden = other.m_playsHidden;
    m_transposition = other.m_transposition;
    if (const int end = other.GetConductor()->GetMeasureCount()) {
        RangeCopy range;
        range.events.kind = EventSelection::All;
        range.copyKeys = true;
        range.to = CLocation(end);
        CopyRangeFrom(undo, other, range);
        // Behind the last barline a pedal may be let go.
        const int behind = other.GetConductor()->GetEndTick() + 1;
        m_stream->CopyEventsInRange(undo, *other.m_stream, true, behind, INT_MAX, behind);
    }
}

// ---- Measures that come and go ------------------------------------------------------------------

void CTrack::ShiftMeasureIndices(CUndoManager* undo, int index, int delta)
{
    // Spans from before reach over the place; those that end right at it stay as they are.
    const int place = index - std::max(delta, 0);
    std::vector<CEngraveSpanningObject*> spans;
    CollectSpansCrossing(*this, spans, place - 1, nullptr);
    if (delta > 0)
        std::erase_if(spans,
                      [&](auto* span) { return span->GetEndLocation() == CLocation(place); });
    const auto moved = GetSpansStartingIn(*this, index, GetMeasureCount() - 1);
    spans.insert(spans.end(), moved.begin(), moved.end());
    for (CEngraveSpanningObject* span : spans)
        span->ShiftMeasures(undo, delta, index);
}

void CTrack::InsertMeasures(CUndoManager* undo, int index, int count)
{
    if (index > GetMeasureCount())
        return;
    SplitNotesAt(undo, CLocation(index));
    const CMeasureStart start = index > 0 || !GetMeasureCount()
                                    ? m_measures->GetStartAfter(index - 1)
                                    : m_measures->GetStart(0);
    m_measures->InsertBlank(undo, index, count, start, true);
    ShiftMeasureIndices(undo, index + count, count);
}

namespace {

// Ornaments over a barline lose what is taken out, and go when they began there.
void CutOrnaments(CUndoManager* undo, const CTrack& track, int index, int count)
{
    const int next = index + count;
    for (int i = index - 1, found = 1; i >= 0 && found; --i) {
        found = 0;
        for (CEngraveOrnament* ornament : CollectOrnaments(track, i, i, true))
            if (CLocation end = ornament->GetEndLocation(); end > CLocation(index)) {
                end = end < CLocation(next) ? CLocation(index)
                                            : CLocation(end.measure - count, end.slice);
                ornament->SetSpan(undo, ornament->GetStartLocation(), end);
                ++found;
            }
    }
    for (int i = next, found = 1; i < track.GetMeasureCount() && found; ++i) {
        found = 0;
        for (CEngraveOrnament* ornament : CollectOrnaments(track, i, i, true))
            if (const CLocation start = ornament->GetStartLocation(); start.measure < next) {
                start.measure < index
                    ? ornament->SetSpan(undo, CLocation(start.measure + count, start.slice),
                                        ornament->GetEndLocation()) // their distance from there
                    : ornament->Delete(undo);
                ++found;
            }
    }
}
}

void CTrack::DeleteMeasures(CUndoManager* undo, int index, int count)
{
    count = std::min(count, GetMeasureCount() - index);
    if (count <= 0)
        return;
    CutOrnaments(undo, *this, index, count);
    SplitNotesAt(undo, CLocation(index));
    SplitNotesAt(undo, CLocation(index + count));
    // Spans that end here end with the measure before.
    std::vector<CEngraveSpanningObject*> spans;
    CollectSpansCrossing(*this, spans, index - 1, nullptr);
    for (CEngraveSpanningObject* span : spans)
        if (span->GetEndMeasureNumber() < index + count)
            span->SetEnd(undo, CLocation(index + count));
    for (int i = index; i < index + count; ++i)
        if (CTrackMeasure* measure = FindTrackMeasure(i)) {
            DeleteNotesOf(undo, *measure);
            measure->DeleteContents(undo);
        }
    m_measures->Remove(undo, index, count, true);
    ShiftMeasureIndices(undo, index, -count);
}

namespace {

std::vector<CEvent*> GetStateEvents(const CEventStream& stream, int firstTick, int endTick)
{
    std::vector<CEvent*> events;
    for (CEvent* event = stream.FindAt(firstTick); event && event->GetTick() < endTick;
         event = event->GetNext())
        if (event->IsStateEvent())
            events.push_back(event);
    return events;
}

// Markers and the like belong to their place. Those at the start of the song speak of all of it.
bool HoldsForLaterMusic(const CEvent& event)
{
    return event.GetTick() == 0 || As<CEventContinuous>(&event) || As<CEventSysEx>(&event) ||
           As<CEventInstrumentSoundChange>(&event);
}

// Deletes the events of the range, but for notes. The last value of each setting stays, at the first
// tick, unless the music that follows sets its own at once.
void DeleteEventsButLastSettings(CUndoManager* undo, CEventStream& stream, int firstTick,
                                 int endTick)
{
    const std::vector<CEvent*> following = GetStateEvents(stream, endTick, endTick + 1);
    for (CEvent* event : GetStateEvents(stream, firstTick, endTick))
        if (!HoldsForLaterMusic(*event) ||
            std::any_of(following.begin(), following.end(),
                        [&](const CEvent* later) { return later->Supersedes(*event); }))
            event->Delete(undo);
    stream.DeleteEventsInRange(undo, firstTick, endTick, true);
}

// A change of sound would be deleted with the measure that shows it, so its sign moves on.
void MoveSoundChangeSigns(CUndoManager* undo, CTrack& track, int tick, const CLocation& next)
{
    for (const CEvent* event : GetStateEvents(*track.GetEventStream(), tick, tick + 1)) {
        const auto* change = As<CEventInstrumentSoundChange>(event);
        if (auto* sign = change ? change->GetEngrave() : nullptr;
            sign && sign->GetLocation() < next)
            sign->SetParent(undo, track.MakeSlice(undo, next, SoundingNotes::LeaveAlone));
    }
}

}

// The measures with their events; what follows takes their place, and sounds with the tempo, sound and
// controller values that it had.
void CTrack::DeleteMusicOfMeasures(CUndoManager* undo, int index, int count, int firstTick,
                                   int endTick)
{
    const int next = index + count;
    const bool musicFollows = next < GetMeasureCount();
    SplitNotesAt(undo, CLocation(index));
    SplitNotesAt(undo, CLocation(next));
    for (CEventNoteOn* note : CollectNoteEvents(*this, CLocation(index), CLocation(next)))
        note->Delete(undo);
    if (musicFollows || index == 0)
        DeleteEventsButLastSettings(undo, *m_stream, firstTick, endTick);
    else
        m_stream->DeleteEventsInRange(undo, firstTick, endTick, false);
    if (musicFollows)
        MoveSoundChangeSigns(undo, *this, firstTick, CLocation(next));
    ShiftMusicFrom(undo, next, firstTick - endTick);
    if (!IsConductor())
        DeleteMeasures(undo, index, count);
}

void CTrack::DeleteNotesOf(CUndoManager* undo, const CTrackMeasure& measure)
{
    for (auto* slice = measure.GetFirstSlice(); slice; slice = slice->GetNext())
        for (auto* note = slice->GetFirstNote(); note; note = slice->GetFirstNote()) {
            if (!note->IsAttack())
                break; // cannot be: the notes were cut at the barline
            note->DeleteNote(undo);
        }
}

void CTrack::ShiftNoteEventsInRange(CUndoManager* undo, const CLocation& from, const CLocation& to,
                                    int delta)
{
    std::vector<CEventNoteOn*> notes;
    for (auto* slice = GetSliceAtOrAfter(from); slice && slice->GetLocation() < to;
         slice = GetNextSlice(slice))
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
            if (note->IsAttack())
                notes.push_back(note->GetEventNoteOn());
    for (CEventNoteOn* note : WithUnwrittenNotes(notes)) {
        if (note->GetNoteOff())
            note->GetNoteOff()->MoveTo(undo, note->GetNoteOff()->GetTick() + delta);
        note->MoveTo(undo, note->GetTick() + delta);
    }
}

// Everything from the start of that measure on is played later or earlier. What is written decides
// where a note belongs, not whether it was played a little before or after the barline.
void CTrack::ShiftMusicFrom(CUndoManager* undo, int measure, int delta)
{
    constexpr int window = 4 * CSlice::Whole; // nobody plays further off than that
    const int tick = GetConductor()->LocationToTicks(CLocation(measure));
    struct Exception
    {
        CEventNoteOn* note;
        int attack, release;
    };
    std::vector<Exception> exceptions;
    for (auto* event = m_stream->FindAt(tick - window); event && event->GetTick() < tick + window;
         event = event->GetNext()) {
        auto* note = As<CEventNoteOn>(event);
        if (auto* off = As<CEventNoteOff>(event);
            off && off->GetNoteOn() && off->GetNoteOn()->GetTick() < tick - window)
            note = off->GetNoteOn(); // a long one
        if (!note)
            continue;
        const CEngraveNote* written = note->GetWrittenNote();
        const bool moves =
            written ? written->GetLocation().measure >= measure : note->GetTick() >= tick;
        const int shift = moves ? delta : 0;
        if ((note->GetTick() >= tick) != moves ||
            (note->GetNoteOff() && (note->GetEndTime() >= tick) != moves))
            exceptions.push_back({ note, note->GetTick() + shift, note->GetEndTime() + shift });
    }
    m_stream->ShiftEvents(undo, tick, delta);
    for (const Exception& exception : exceptions) {
        exception.note->SetStartTime(undo, std::max(exception.attack, 0), true);
        if (exception.note->GetNoteOff())
            exception.note->SetNoteOffTime(undo, std::max(exception.release, 1));
    }
}

// ---- Transposition, keys, clefs -----------------------------------------------------------------

void CTrack::Transpose(CUndoManager* undo, int semitones, int firstMeasure, int lastMeasure)
{
    lastMeasure = std::min(lastMeasure, GetMeasureCount() - 1);
    const auto notes =
        CollectNoteEvents(*this, CLocation(firstMeasure), CLocation(lastMeasure + 1));
    for (const CEventNoteOn* note : WithUnwrittenNotes(notes))
        if (const int pitch = note->GetPitch() + semitones; pitch < 0 || pitch > 127)
            ThrowNotationWarning(11060, "Notes would leave the range of MIDI pitches.");
    for (CEventNoteOn* note : notes) {
        if (CEngraveNote* written = note->GetEngraveNote())
            written->SetPitch(undo, note->GetPitch() + semitones);
        else
            note->SetPitch(undo, note->GetPitch() + semitones);
    }
    // A trill that is held beyond them shows its note there, too.
    for (const CEngraveOrnament* ornament : CollectOrnaments(*this, firstMeasure, lastMeasure))
        if (const int end = ornament->GetEndLocation().measure; end > lastMeasure)
            MarkMeasuresForEngraving(undo, lastMeasure + 1, end);

    ChangeKeys(undo, firstMeasure, lastMeasure, [&](CMeasureStart& start) {
        CKeyDef key = start.GetConcertKey();
        key.Transpose(semitones);
        start.SetKey(key, true, m_transposition);
    });
    ShowKeyAt(undo, firstMeasure);
    ShowKeyAt(undo, lastMeasure + 1);
}

// The marks on ornaments follow the key.
template <class Change>
void CTrack::ChangeKeys(CUndoManager* undo, int first, int last, Change change)
{
    last = std::min(last, GetMeasureCount() - 1);
    first = m_measures->ChangeStarts(undo, first, last, change);
    if (first < 0)
        return;
    for (int i = first; i <= last; ++i)
        if (CTrackMeasure* measure = FindTrackMeasure(i))
            measure->MarkOrnamentsForKeyChange(undo);
    MarkMeasuresForEngraving(undo, first, last + 1);
}

void CTrack::ShowKeyAt(CUndoManager* undo, int measure)
{
    if (measure >= 0 && measure < GetMeasureCount() && !GetMeasureStart(measure).showsKey)
        m_measures->ChangeStarts(undo, measure, measure,
                                 [](CMeasureStart& start) { start.showsKey = true; });
}

// The names that the user chose for notes are kept as letters from the tonic on.
static void MoveNamesFromTonic(CUndoManager* undo, const CTrackMeasure& measure, int letters)
{
    constexpr int Letters = 7;
    for (auto* slice = measure.GetFirstSlice(); slice; slice = slice->GetNext())
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
            if (const auto name = note->GetSpellingChoice(); name && name->byUser)
                note->SetSpellingChoice(undo, (name->choice + letters + Letters) % Letters, false);
}

void CTrack::SetKeySignatureForMeasures(CUndoManager* undo, int first, int last, const CKeyDef& key,
                                        bool concert, bool showsKey)
{
    EnsureMeasureCount(undo, GetConductor()->GetMeasureCount());
    last = std::min(last, GetMeasureCount() - 1);
    const auto getTonic = [&](int measure) {
        return GetMeasureStart(measure).GetWrittenKey().GetTonicLetter();
    };
    std::vector<int> tonics;
    for (int i = first; i <= last; ++i)
        tonics.push_back(getTonic(i));
    ChangeKeys(undo, first, last,
               [&](CMeasureStart& start) { start.SetKey(key, concert, m_transposition); });
    for (int i = first; i <= last; ++i) {
        const int letters = tonics[std::size_t(i - first)] - getTonic(i);
        if (const CTrackMeasure* measure = letters ? FindTrackMeasure(i) : nullptr)
            MoveNamesFromTonic(undo, *measure, letters);
    }
    if (first <= last)
        m_measures->ChangeStarts(undo, first, first,
                                 [&](CMeasureStart& start) { start.showsKey = showsKey; });
    if (showsKey)
        ShowKeyAt(undo, last + 1);
}

void CTrack::SetKeySignatureForAllMeasures(CUndoManager* undo, const CKeyDef& key, bool concert,
                                           bool showsKey)
{
    SetKeySignatureForMeasures(undo, 0, GetConductor()->GetMeasureCount() - 1, key, concert,
                               showsKey);
}

void CTrack::ReplaceKeyInRange(CUndoManager* undo, const CKeyDef& oldKey, const CKeyDef& newKey,
                               int first, int last, bool showsKey)
{
    const CSong* song = GetSong();
    const CStaffArrangement* part = song ? song->GetCurrentStaffArrangement() : nullptr;
    const bool concert = !part || !part->ShowsTransposedPitches();
    int lastChanged = -1;
    for (int i = first; i <= std::min(last, GetMeasureCount() - 1); ++i) {
        const CMeasureStart start = GetMeasureStart(i);
        if (!((concert ? start.GetConcertKey() : start.GetWrittenKey()) == oldKey))
            continue;
        ChangeKeys(undo, i, i,
                   [&](CMeasureStart& own) { own.SetKey(newKey, concert, m_transposition); });
        lastChanged = i;
    }
    if (showsKey && lastChanged >= 0)
        ShowKeyAt(undo, lastChanged + 1);
}

void CTrack::CopyKeySignaturesFrom(CUndoManager* undo, const CTrack& other)
{
    EnsureMeasureCount(undo, other.GetMeasureCount());
    const bool writesAlike = (m_transposition - other.m_transposition) % 12 == 0;
    for (int i = 0; i < other.GetMeasureCount(); ++i) {
        const CMeasureStart source = other.GetMeasureStart(i);
        const CMeasureStart present = GetMeasureStart(i);
        CKeyDef written = writesAlike ? source.GetWrittenKey() : source.GetConcertKey();
        if (!writesAlike)
            written.Transpose(-m_transposition);
        const auto copy = [&](CMeasureStart& start) {
            start.SetKeys(source.GetConcertKey(), written);
            start.showsKey = source.showsKey;
        };
        CMeasureStart wanted = present;
        copy(wanted);
        if (!(wanted == present))
            ChangeKeys(undo, i, i, copy);
    }
}

void CTrack::SetClefForMeasures(CUndoManager* undo, int first, int last, ClefCode clef)
{
    last = std::min(last, GetMeasureCount() - 1);
    if (first > last)
        return;
    const int changed = m_measures->ChangeStarts(
        undo, first, last, [clef](CMeasureStart& start) { start.clef = clef; });
    if (CTrackMeasure* measure = FindTrackMeasure(changed))
        measure->SetNeedsEngraving(undo); // and what shares grace notes with it
    for (int i = first; i <= last; ++i)
        if (CTrackMeasure* measure = FindTrackMeasure(i))
            measure->SetClef(undo, clef);
}
}
