#include "engine/model/TrackMarks.h"

#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveInstrumentSoundChange.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveSlur.h"
#include "engine/engrave/marks/EngraveSpelling.h"
#include "engine/engrave/marks/EngraveTie.h"
#include "engine/model/Track.h"
#include "engine/model/TrackMeasureSliceVoice.h"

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

bool HasNotesOf(const CTrack& track, const CTrack& source, const CLocation& where)
{
    const CTrackMeasureSlice *there = track.FindSlice(where), *slice = source.FindSlice(where);
    for (auto* note = there && slice ? slice->GetFirstNote() : nullptr; note;
         note = note->GetNextInSlice())
        for (const int voice : { 0, 1, 2 })
            if (there->FindNote(note->GetPitch(), voice))
                return true;
    return false;
}

// Its ends stand at heights of the staff. Grace notes are found anew, with their slurs.
bool FitsSlur(const CTrack& track, const CTrack& source, const CEngraveSlur& slur)
{
    const CLocation start = slur.GetStartLocation(), end = slur.GetEndLocation();
    const CTrackMeasureSlice* slice = source.FindSlice(start);
    return slice && slice->GetFirstNote() &&
           !CGraceNoteGroups(*slice->GetTrackMeasure()).IsGraceNote(*slice->GetFirstNote()) &&
           HasNotesOf(track, source, start) && HasNotesOf(track, source, end) &&
           track.GetMeasureStart(start.measure).clef == source.GetMeasureStart(start.measure).clef;
}

bool IsThere(const CTrack& track, const CEngraveSpanningObject& span)
{
    const CTrackMeasure* measure = track.FindTrackMeasure(span.GetStartLocation().measure);
    for (auto* other = measure ? measure->GetFirstSpanningEngrave() : nullptr; other;
         other = other->GetNext())
        if (other->IsExactly(span.GetRuntimeClass()) &&
            other->GetStartLocation() == span.GetStartLocation() &&
            other->GetEndLocation() == span.GetEndLocation())
            return true;
    return false;
}

bool DependsOnNotes(const CTrackMeasureSliceEngrave& mark)
{
    return As<CEngraveLyric>(&mark) || As<CEngraveInstrumentSoundChange>(&mark) ||
           As<CEngraveTie>(&mark) || As<CEngraveSpelling>(&mark);
}

}

void CopyMarksFrom(CTrack& track, CUndoManager* undo, const CTrack& source,
                   const MarkFilter& isCopied)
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
        for (auto* span = measure->GetFirstSpanningEngrave(); span; span = span->GetNext()) {
            const auto* slur = As<CEngraveSlur>(span);
            if (span->GetEndTrack() == &source && isWanted(*span, span->GetStartLocation()) &&
                (slur ? FitsSlur(track, source, *slur) : !IsThere(track, *span)))
                span->CloneToTrack(undo, track, 0);
        }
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
