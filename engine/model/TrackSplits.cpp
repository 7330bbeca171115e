#include "engine/engrave/TrackMeasureZone.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Conductor.h"
#include "engine/model/Error.h"
#include "engine/model/EventLyric.h"
#include "engine/model/EventStream.h"
#include "engine/model/NestedEdit.h"
#include "engine/model/Song.h"
#include "engine/model/Track.h"
#include "engine/model/TrackList.h"
#include "engine/transcribe/Transcribe.h"

#include <map>
#include <string>

// One track made of several, and several of one.

namespace NE {
namespace {

// A track right behind another, with its sound and all its music.
CTrack* AddCopyAfter(CUndoManager* undo, CTrack& source, CTrack* neighbour, const char* name,
                     const char* shortName)
{
    CSong& song = *source.GetSong();
    CTrack* track = song.GetTracks().AddTrack(undo, true, neighbour, false);
    if (!track)
        ThrowNotationException();
    track->CopyTrackFrom(undo, source);
    track->CopyInstrumentSettingsFrom(undo, source, false);
    const int channel =
        song.FindFreeMidiChannel(&source.GetMidiDeviceName(), source.IsPercussion());
    if (channel >= 0)
        track->SetMidiChannel(undo, channel);
    track->SetName(undo, name);
    track->SetShortName(undo, shortName);
    return track;
}

// The melody is the top note, where it begins. The lower voice never has it.
CEngraveNote* FindMelodyNote(const CTrackMeasureSlice& slice)
{
    CEngraveNote* top = slice.GetFirstNote();
    return top && top->IsAttack() && top->GetVoice() != CTrackMeasureZone::LowerVoice ? top
                                                                                      : nullptr;
}

// Deletes either the melody or all other notes. Answers whether there were any.
bool DeleteNotes(CUndoManager* undo, CTrack& track, bool melody)
{
    std::vector<CEngraveNote*> deleted;
    for (const auto* slice = track.GetFirstSlice(); slice; slice = track.GetNextSlice(slice)) {
        const CEngraveNote* top = FindMelodyNote(*slice);
        for (CEngraveNote* note = slice->GetFirstNote(); note; note = note->GetNextInSlice()) {
            if (note->IsAttack() && (note == top) == melody)
                deleted.push_back(note);
        }
    }
    for (CEngraveNote* note : deleted)
        note->DeleteNote(undo);
    return !deleted.empty();
}

void DeleteLyrics(CUndoManager* undo, CTrack& track)
{
    std::vector<CEngraveLyric*> lyrics;
    for (const auto* slice = track.GetFirstSlice(); slice; slice = track.GetNextSlice(slice)) {
        if (auto* lyric = slice->FindMark<CEngraveLyric>())
            lyrics.push_back(lyric);
    }
    for (CEngraveLyric* lyric : lyrics)
        lyric->Delete(undo);
}

// A measure whose voices cannot be combined stays as it is.
void CombineVoices(CUndoManager* undo, CTrack& track)
{
    for (int i = 0; i < track.GetMeasureCount(); ++i) {
        CTrackMeasure* measure = track.FindTrackMeasure(i);
        if (!measure)
            continue;
        try {
            CNestedEdit edit(undo, "nested SplitMelodyAndNonMelody");
            measure->CombineVoicesInRange(undo, CSlice(), measure->GetLength(), true, true);
            edit.Commit();
        } catch (const CNotationException&) {
        }
    }
}

}

CTrack::TrackPair CTrack::SplitMelodyAndNonMelody(CUndoManager* undo, bool dropEmpty)
{
    CTrack* melody = AddCopyAfter(undo, *this, this, "Melody", "Melody");
    CTrack* accompaniment = AddCopyAfter(undo, *this, melody, "Accompaniment", "Accomp.");
    const bool more = DeleteNotes(undo, *melody, false);
    DeleteNotes(undo, *accompaniment, true);
    DeleteLyrics(undo, *accompaniment);
    CombineVoices(undo, *melody);
    CombineVoices(undo, *accompaniment);
    if (dropEmpty && !more) {
        m_list->DeleteTrack(undo, accompaniment);
        accompaniment = nullptr;
    }
    return { melody, accompaniment };
}

// What is sung at the same time in several tracks stands once if it is the same, else as verses.
static std::map<int, std::string> CollectLyrics(const std::vector<CTrack*>& tracks)
{
    std::map<int, std::string> lyrics; // by tick
    for (const CTrack* track : tracks) {
        for (const auto* slice = track->GetFirstSlice(); slice;
             slice = track->GetNextSlice(slice)) {
            const auto* lyric = slice->FindMark<CEngraveLyric>();
            if (!lyric || lyric->GetText().empty())
                continue;
            std::string& text =
                lyrics[track->GetConductor()->LocationToTicks(slice->GetLocation())];
            if (text.empty())
                text = lyric->GetText();
            else if (text != lyric->GetText())
                text += '\n' + lyric->GetText();
        }
    }
    return lyrics;
}

void CTrack::MergeTracks(CUndoManager* undo, const CRhythmStyleOptions& options,
                         const std::vector<CTrack*>& tracks)
{
    std::vector<CEventStream*> streams;
    for (CTrack* track : tracks)
        streams.push_back(track->GetEventStream());
    m_stream->MergeFrom(undo, streams);
    m_stream->PartOverlappingNotes(undo);
    // Transcription makes lyrics of them again, as they are.
    for (const auto& [tick, text] : CollectLyrics(tracks))
        new CEventLyric(undo, m_stream, tick, text);
    TranscribeTrack(undo, options, *this);

    if (!tracks.empty())
        CopyKeySignaturesFrom(undo, *tracks.front());
    MarkAllMeasuresForEngraving(undo);
}

}
