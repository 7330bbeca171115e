#include "engine/model/tracks/TrackMarks.h"

#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/engrave/marks/EngraveInstrumentSoundChange.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveShape.h"
#include "engine/engrave/marks/EngraveSlur.h"
#include "engine/engrave/marks/HeadChoices.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/tracks/TrackMeasureSliceVoice.h"

#include <algorithm>
#include <optional>

namespace NE {
namespace {

CEngraveNote* FindSameNote(const CTrackMeasureSlice& slice, const CEngraveNote& note)
{
    for (const int voice : AllVoices)
        if (CEngraveNote* same = slice.FindNote(note.GetPitch(), voice))
            return same;
    return nullptr;
}

// Signs stand on the chord that has the notes now, which may have one already, or on a rest.
void CopyArticulation(CUndoManager* undo, const CTrackMeasureSlice& from, int voice, CTrack& track)
{
    const auto* record = from.GetTrack()->GetSliceVoice(from.GetLocation(), voice);
    const CEngraveArticulation* marks = record ? record->GetArticulation() : nullptr;
    if (!marks)
        return;
    CTrackMeasureSlice* to = track.GetSliceAtLocation(from.GetLocation());
    std::optional<int> newVoice;
    if (!from.HasNoteInVoice(voice, false) && (!to || !to->GetFirstNote()))
        newVoice = SingleVoice;
    for (auto* note = from.GetFirstNote(); to && note; note = note->GetNextInSlice())
        if (const CEngraveNote* same = FindSameNote(*to, *note);
            same && !newVoice && note->GetVoice() == voice)
            newVoice = same->GetVoice();
    if (!newVoice)
        return;
    to = track.MakeSlice(undo, from.GetLocation(), SoundingNotes::LeaveAlone);
    CTrackMeasureSliceVoice* there = to->MakeVoice(undo, *newVoice);
    CEngraveArticulation* present = there->GetArticulation();
    if (!present) {
        new CEngraveArticulation(undo, *marks, there);
        return;
    }
    for (const int kind : { marks->GetFirstKind(), marks->GetSecondKind() })
        if (kind != CEngraveArticulation::None &&
            present->GetSecondKind() == CEngraveArticulation::None)
            present->AddKind(undo, kind, present->GetPlacement());
}

void CopyHeads(CUndoManager* undo, const CTrackMeasureSlice& from, const CTrackMeasureSlice& to)
{
    for (const auto* note = from.GetFirstNote(); note; note = note->GetNextInSlice())
        if (CEngraveNote* same = note->IsAttack() ? FindSameNote(to, *note) : nullptr)
            HeadChoices(*note).GiveTo(undo, *same);
}

void CopyMark(CUndoManager* undo, CTrackMeasureSliceEngrave& mark, CTrackMeasureSlice& slice)
{
    auto* present = slice.FindEngraveOfClass(mark.GetRuntimeClass());
    if (!present)
        mark.CloneToSlice(undo, &slice);
    else if (auto* change = As<CEngraveInstrumentSoundChange>(present)) // it came with the events
        change->SetText(undo, static_cast<CEngraveInstrumentSoundChange&>(mark).GetText());
}

// One of a chord's notes, if the track has it. Of two voices the one above or below counts, as for slurs.
const CEngraveNote* FindNoteOf(const CTrack& track, const CTrack& source, const CLocation& where,
                               std::optional<bool> above = {})
{
    const CTrackMeasureSlice *there = track.GetSliceAtLocation(where),
                             *slice = source.GetSliceAtLocation(where);
    const CEngraveNote* outer = slice && above ? slice->GetFirstNote() : nullptr;
    while (outer && !*above && outer->GetNextInSlice())
        outer = outer->GetNextInSlice();
    for (auto* note = there && slice ? slice->GetFirstNote() : nullptr; note;
         note = note->GetNextInSlice())
        if (const CEngraveNote* same = FindSameNote(*there, *note);
            same && (!outer || note->GetVoice() == outer->GetVoice()))
            return same;
    return nullptr;
}

bool IsThere(const CTrack& track, const CEngraveSpanningObject& span, std::optional<bool> above)
{
    const CTrackMeasure* measure = track.FindTrackMeasure(span.GetStartLocation().measure);
    for (auto* other = measure ? measure->GetFirstSpanningEngrave() : nullptr; other;
         other = other->GetNext())
        if (other->IsExactly(span.GetRuntimeClass()) &&
            other->GetStartLocation() == span.GetStartLocation() &&
            other->GetEndLocation() == span.GetEndLocation() &&
            (!above || static_cast<CEngraveSlur*>(other)->IsAbove() == above))
            return true;
    return false;
}

// Of two voices each has its slurs on its side.
void CopySlur(CUndoManager* undo, const CEngraveSlur& slur, CTrack& track)
{
    if (!HasEndsOf(track, slur))
        return;
    const int voice =
        FindNoteOf(track, *slur.GetTrack(), slur.GetStartLocation(), slur.IsAbove())->GetVoice();
    const bool above = voice != SingleVoice ? voice == UpperVoice : slur.IsAbove();
    if (!IsThere(track, slur, above))
        static_cast<CEngraveSlur*>(slur.CloneToTrack(undo, track, 0))->SetAbove(undo, above);
}

int GetHeightOfClef(const CTrack& track, const CLocation& where)
{
    constexpr int Step = 32;
    const CTrackMeasure* measure = track.FindTrackMeasure(where.measure);
    return Step * DiatonicStepToStaffPosition(0, measure
                                                     ? measure->GetClefAt(where.slice)
                                                     : track.GetMeasureStart(where.measure).clef);
}

// A line that leads from note to note goes along with them in another clef.
void MoveLine(CUndoManager* undo, CEngraveSpanningObject& span, int startHeight, int endHeight)
{
    const auto* line = As<CEngraveShape>(&span);
    if (!line || line->GetVerticalAnchor())
        return;
    span.SetStartHeight(undo, span.GetStartHeight() + startHeight);
    span.SetEndHeight(undo, span.GetEndHeight() + endHeight);
}

void CopySpan(CUndoManager* undo, const CEngraveSpanningObject& span, CTrack& track)
{
    if (const auto* slur = As<CEngraveSlur>(&span))
        return CopySlur(undo, *slur, track);
    if (IsThere(track, span, {}))
        return;
    const auto getRise = [&](const CTrack& source, const CLocation& where) {
        return GetHeightOfClef(track, where) - GetHeightOfClef(source, where);
    };
    MoveLine(undo, *span.CloneToTrack(undo, track, 0),
             getRise(*span.GetTrack(), span.GetStartLocation()),
             getRise(*span.GetEndTrack(), span.GetEndLocation()));
}

void CopyMarksOf(CUndoManager* undo, const CTrack& source, const std::vector<CTrack*>& sources,
                 CTrack& track, const MarkFilter& isCopied)
{
    const auto isWanted = [&](const CEngrave& mark, const CLocation& where) {
        return !isCopied || isCopied(mark, where);
    };
    for (int i = 0; i < source.GetMeasureCount(); ++i) {
        const CTrackMeasure* measure = source.FindTrackMeasure(i);
        if (!measure)
            continue;
        for (auto* text = measure->GetFirstFreeText(); text; text = text->GetNext())
            if (isWanted(*text, CLocation(i, text->GetPosition())))
                new CEngraveFreeText(undo, *text, track.GetTrackMeasure(i, undo, true),
                                     text->GetPosition());
        for (auto* span = measure->GetFirstSpanningEngrave(); span; span = span->GetNext())
            if (std::count(sources.begin(), sources.end(), span->GetEndTrack()) &&
                isWanted(*span, span->GetStartLocation()))
                CopySpan(undo, *span, track);
        for (const auto* slice = measure->GetFirstSlice(); slice; slice = slice->GetNext()) {
            const CLocation where = slice->GetLocation();
            for (const int voice : AllVoices)
                CopyArticulation(undo, *slice, voice, track);
            if (const auto* there = track.GetSliceAtLocation(where))
                CopyHeads(undo, *slice, *there);
            for (auto* mark : slice->GetMarks())
                if (isWanted(*mark, where))
                    CopyMark(undo, *mark, *track.MakeSlice(undo, where, SoundingNotes::LeaveAlone));
        }
    }
}

}

bool HasEndsOf(const CTrack& track, const CEngraveSlur& slur)
{
    return FindNoteOf(track, *slur.GetTrack(), slur.GetStartLocation(), slur.IsAbove()) &&
           FindNoteOf(track, *slur.GetEndTrack(), slur.GetEndLocation(), slur.IsAbove());
}

void CopyMarks(CUndoManager* undo, const std::vector<CTrack*>& sources, CTrack& track,
               const MarkFilter& isCopied)
{
    for (const CTrack* source : sources)
        CopyMarksOf(undo, *source, sources, track, isCopied);
}

void MoveMarks(CUndoManager* undo, const CTrackMeasureSlice& from, CTrackMeasureSlice& to)
{
    std::vector<CTrackMeasureSliceEngrave*> marks;
    for (CTrackMeasureSliceEngrave* mark : from.GetMarks())
        marks.push_back(mark);
    for (CTrackMeasureSliceEngrave* mark : marks)
        if (!to.FindEngraveOfClass(mark->GetRuntimeClass()))
            mark->SetParent(undo, &to);
}

void MoveLinesBetweenStaves(CUndoManager* undo, const std::vector<CTrack*>& old,
                            const std::vector<CTrack*>& now)
{
    const auto isOld = [&](const CTrack* track) {
        return std::count(old.begin(), old.end(), track) > 0;
    };
    const auto findStaff = [&](const CTrack& track, const CLocation& where) -> CTrack& {
        for (CTrack* staff : now)
            if (FindNoteOf(*staff, track, where))
                return *staff;
        return *now.front();
    };
    std::vector<CEngraveSpanningObject*> lines;
    for (const CTrack* track : *old.front()->GetTrackList())
        for (CEngraveSpanningObject* line : CollectSpansToOtherTracks(*track))
            if (isOld(track) != isOld(line->GetEndTrack()))
                lines.push_back(line);
    for (CEngraveSpanningObject* line : lines) {
        const bool atStart = isOld(line->GetTrack());
        const CLocation where = atStart ? line->GetStartLocation() : line->GetEndLocation();
        const CTrack& before = *(atStart ? line->GetTrack() : line->GetEndTrack());
        CTrack& staff = findStaff(before, where);
        const int rise = GetHeightOfClef(staff, where) - GetHeightOfClef(before, where);
        if (atStart)
            line->SetStart(undo, staff, where);
        else
            line->SetEndTrack(undo, &staff);
        MoveLine(undo, *line, atStart ? rise : 0, atStart ? 0 : rise);
    }
}

}
