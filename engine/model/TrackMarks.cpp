#include "engine/model/TrackMarks.h"

#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveInstrumentSoundChange.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveShape.h"
#include "engine/engrave/marks/EngraveSlur.h"
#include "engine/engrave/marks/EngraveSpelling.h"
#include "engine/engrave/marks/EngraveTie.h"
#include "engine/model/Track.h"
#include "engine/model/TrackList.h"
#include "engine/model/TrackMeasureSliceVoice.h"

#include <algorithm>
#include <optional>

namespace NE {
namespace {

// On the chord that has its notes now.
void CopyArticulation(CUndoManager* undo, const CTrackMeasureSlice& from, int voice,
                      CTrackMeasureSlice& to)
{
    const auto* record = from.GetTrack()->GetSliceVoice(from.GetLocation(), voice);
    const CEngraveArticulation* marks = record ? record->GetArticulation() : nullptr;
    if (!marks)
        return;
    for (const auto* note = from.GetFirstNote(); note; note = note->GetNextInSlice())
        for (const int newVoice : { 0, 1, 2 }) {
            if (note->GetVoice() != voice || !to.FindNote(note->GetPitch(), newVoice))
                continue;
            CTrackMeasureSliceVoice* there = to.GetVoice(newVoice, undo, true);
            if (!there->GetArticulation())
                new CEngraveArticulation(undo, *marks, there);
            return;
        }
}

const CEngraveNote* FindNoteOf(const CTrack& track, const CTrack& source, const CLocation& where)
{
    const CTrackMeasureSlice *there = track.FindSlice(where), *slice = source.FindSlice(where);
    for (auto* note = there && slice ? slice->GetFirstNote() : nullptr; note;
         note = note->GetNextInSlice())
        for (const int voice : { 0, 1, 2 })
            if (const CEngraveNote* same = there->FindNote(note->GetPitch(), voice))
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

// Of two voices each has its slurs on its side. Grace notes are found anew, with their slurs.
void CopySlur(CUndoManager* undo, const CEngraveSlur& slur, CTrack& track)
{
    const CTrack& source = *slur.GetTrack();
    const CLocation start = slur.GetStartLocation();
    const CTrackMeasureSlice* slice = source.FindSlice(start);
    const CEngraveNote* first = FindNoteOf(track, source, start);
    if (!first || !FindNoteOf(track, *slur.GetEndTrack(), slur.GetEndLocation()) ||
        CGraceNoteGroups(*slice->GetTrackMeasure()).IsGraceNote(*slice->GetFirstNote()))
        return;
    const bool above = first->GetVoice() ? first->GetVoice() == 1 : slur.IsAbove();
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

bool DependsOnNotes(const CTrackMeasureSliceEngrave& mark)
{
    return As<CEngraveLyric>(&mark) || As<CEngraveInstrumentSoundChange>(&mark) ||
           As<CEngraveTie>(&mark) || As<CEngraveSpelling>(&mark);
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
            if (auto* there = track.FindSlice(where))
                for (const int voice : { 0, 1, 2 })
                    CopyArticulation(undo, *slice, voice, *there);
            for (auto* mark : slice->GetMarks()) {
                if (DependsOnNotes(*mark) || !isWanted(*mark, where))
                    continue;
                auto* there = track.GetSliceAtLocation(where, undo, true, false);
                if (!there->FindEngraveOfClass(mark->GetRuntimeClass()))
                    mark->CloneToSlice(undo, there);
            }
        }
    }
}

}

void CopyMarks(CUndoManager* undo, const std::vector<CTrack*>& sources, CTrack& track,
               const MarkFilter& isCopied)
{
    for (const CTrack* source : sources)
        CopyMarksOf(undo, *source, sources, track, isCopied);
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
