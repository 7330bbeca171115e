#include "engine/engrave/marks/AddedMarks.h"

#include "engine/engrave/marks/Engrave.h"
#include "engine/model/Song.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackList.h"
#include "platform/core/Archive.h"

#include <memory>

namespace NE {
namespace {

// Where a mark stands, and its own record.
struct AddedMark
{
    int track = 0, measure = 0, slice = 0; // counted from 0
    std::string className;
    std::vector<std::uint8_t> record;

    void Serialize(CArchive& ar)
    {
        ar.UInt32(track);
        ar.UInt32(measure);
        ar.UInt32(slice);
        ar.Text(className);
        std::size_t size = record.size();
        ar.UInt32(size);
        ar.Bytes(record, size);
    }
};

// A record holds plain values; the owner is known by its place.
void StoreMark(CArchive& ar, CTrackMeasureSliceEngrave& mark, AddedMark place)
{
    CArchive own;
    own.RefuseObjects();
    if (mark.GetRuntimeClass().IsAddition()) {
        CTrackPosition* const slice = mark.GetParent();
        mark.SetParentPointer(nullptr, nullptr);
        mark.Serialize(own);
        mark.SetParentPointer(nullptr, slice);
    } else
        mark.SerializeAddition(own);
    place.className = mark.GetRuntimeClass().name;
    place.record = own.Take();
    if (!place.record.empty())
        place.Serialize(ar);
}

CTrackMeasureSlice* FindSlice(const CSong& song, const AddedMark& place)
{
    const CTrackList& tracks = song.GetTracks();
    const CTrackMeasure* measure = static_cast<std::size_t>(place.track) < tracks.Size()
                                       ? tracks[place.track]->FindTrackMeasure(place.measure)
                                       : nullptr;
    CTrackMeasureSlice* slice = measure ? measure->GetFirstSlice() : nullptr;
    for (int i = 0; slice && i < place.slice; ++i)
        slice = slice->GetNext();
    return slice;
}

// One that a newer program has written, or that is damaged, is left out alone.
void LoadMark(CSong& song, const AddedMark& place)
try {
    const CRuntimeClass* markClass = CRuntimeClass::Find(place.className);
    CTrackMeasureSlice* slice = FindSlice(song, place);
    if (!slice || !markClass || !markClass->IsDerivedFrom(CTrackMeasureSliceEngrave::Class))
        return;
    CArchive own(place.record.data(), place.record.size());
    own.RefuseObjects();
    if (!markClass->IsAddition()) {
        if (auto* known = slice->FindEngraveOfClass(*markClass))
            known->SerializeAddition(own);
        return;
    }
    std::unique_ptr<CTrackMeasureSliceEngrave> mark(
        static_cast<CTrackMeasureSliceEngrave*>(markClass->factory()));
    mark->Serialize(own);
    slice->LinkEngrave(nullptr, mark.release(), false);
} catch (const CArchiveException&) {
}
}

void SerializeAddedMarks(CArchive& ar, CSong& song)
{
    while (ar.IsLoading() && ar.BytesLeft()) {
        AddedMark mark;
        mark.Serialize(ar);
        LoadMark(song, mark);
    }
    if (ar.IsLoading())
        return;
    const CTrackList& tracks = song.GetTracks();
    for (std::size_t track = 0; track < tracks.Size(); ++track)
        for (int i = 0; i < tracks[track]->GetMeasureCount(); ++i) {
            const CTrackMeasure* measure = tracks[track]->FindTrackMeasure(i);
            int number = 0;
            for (auto* slice = measure ? measure->GetFirstSlice() : nullptr; slice;
                 slice = slice->GetNext(), ++number)
                for (CTrackMeasureSliceEngrave* mark : slice->GetMarks())
                    StoreMark(ar, *mark, { static_cast<int>(track), i, number, {}, {} });
        }
}
}
