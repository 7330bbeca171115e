#include "engine/transcribe/MendMeasures.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"
#include "engine/transcribe/WrittenPlaces.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <vector>

namespace NE {
namespace {

// Putting a measure in order may take a tuplet away in which a note still ends, so it comes first.
bool IsValidOnceInOrder(CUndoManager* undo, CTrackMeasure& measure)
try {
    measure.PutInOrder(undo);
    measure.ValidateNotes();
    return true;
} catch (const CNotationException&) {
    return false;
}

struct PlainNote
{
    CEventNoteOn* event;
    int end; // units from the start of the measure
};
using PlainChords = std::map<int, std::vector<PlainNote>>; // by their starts

// Leaves the notes that begin in the measure unwritten, and returns them at the nearest 32nd notes.
// Notes from earlier measures end at the barline.
PlainChords TakeNotes(CUndoManager* undo, CTrackMeasure& measure)
{
    constexpr int Grid = Places::ThirtySecond;
    const int index = measure.GetMeasureIndex(), length = measure.GetLength().ToUnits();
    const auto round = [](const CLocation& at) {
        return Places::RoundTo(at.slice.ToUnits(), Grid);
    };
    PlainChords chords;
    for (CEngraveNote* note :
         CollectNotesInRange(*measure.GetTrack(), CLocation(index), CLocation(index + 1))) {
        if (!note->IsAttack()) {
            note->GetPreviousPiece()->SetNotatedEnd(undo, CLocation(index), false);
            continue;
        }
        const int start = std::min(round(note->GetLocation()), (length - 1) / Grid * Grid);
        const CLocation end = note->GetNotatedEnd();
        chords[start].push_back(
            { note->GetEventNoteOn(),
              end.measure > index ? length : std::max(round(end), start + Grid) });
        note->GetEventNoteOn()->DeleteEngraves(undo);
    }
    return chords;
}

void DeleteVoicesAndTuplets(CUndoManager* undo, CTrackMeasure& measure)
{
    while (CTrackMeasureZone* zone = measure.GetFirstZone())
        zone->DeletePosition(undo);
    for (auto* slice = measure.GetFirstSlice(); slice; slice = slice->GetNext())
        for (const int voice : AllVoices)
            if (auto* record = slice->GetVoice(voice))
                record->DeletePosition(undo);
    measure.EnsureZones(undo);
}

// One voice of chords that follow each other, without tuplets, ornaments and ties, breaks no rule.
void WritePlainly(CUndoManager* undo, CTrackMeasure& measure)
{
    const int index = measure.GetMeasureIndex(), length = measure.GetLength().ToUnits();
    RemoveEngraveOrnamentsInRange(*measure.GetTrack(), undo, CLocation(index), CLocation(index + 1),
                                  false, false, false);
    const PlainChords chords = TakeNotes(undo, measure);
    DeleteVoicesAndTuplets(undo, measure);
    for (auto chord = chords.begin(); chord != chords.end(); ++chord) {
        const int limit = std::next(chord) == chords.end() ? length : std::next(chord)->first;
        CTrackMeasureSlice* slice =
            measure.MakeSlice(undo, CSlice(chord->first), SoundingNotes::LeaveAlone);
        for (const auto& [event, end] : chord->second) {
            if (const CEngraveNote* twin = slice->FindNote(event->GetPitch(), AnyVoice))
                event->SetOwner(undo, twin->GetEventNoteOn());
            else
                new CEngraveNote(undo, slice,
                                 CLocation(index, CSlice(std::min(end, limit)), measure.GetMeter()),
                                 event, 0);
        }
    }
    measure.PutInOrder(undo);
}

}

void MendMeasures(CUndoManager* undo, CTrack& track)
{
    for (int i = 0; i < track.GetMeasureCount(); ++i) {
        CTrackMeasure* measure = track.FindTrackMeasure(i);
        if (!measure || IsValidOnceInOrder(undo, *measure))
            continue;
        measure->FitAllNotesToTuplets(undo);
        if (!IsValidOnceInOrder(undo, *measure))
            WritePlainly(undo, *measure);
    }
}

}
