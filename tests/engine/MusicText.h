#pragma once
#include "Undo/src/UndoManager.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/tracks/TrackMeasureZone.h"

#include <cstdio>
#include <sstream>
#include <string>

// What is written in a track, as text. Positions and lengths are in 1920ths of a whole note, and so
// are ticks.
class MusicReader
{
public:
    explicit MusicReader(NE::CTrack* track) : track(track) {}

    // Every note once, as it would be written, in order of time and falling pitch: "60@1:480+240/1"
    // is a C in the second measure on the second beat, for an eighth, in the upper voice.
    std::string Notes() const
    {
        std::ostringstream text;
        ForEachPiece([&](const NE::CEngraveNote& note) {
            if (!note.IsAttack())
                return;
            text << (text.tellp() ? " " : "") << note.GetPitch() << '@'
                 << Position(note.GetLocation()) << '+' << note.GetNotatedDurationTicks(false);
            if (note.GetVoice())
                text << '/' << note.GetVoice();
        });
        return text.str();
    }

    // Every piece where it stands; ~ marks the tied ones.
    std::string Pieces() const
    {
        std::ostringstream text;
        ForEachPiece([&](const NE::CEngraveNote& note) {
            text << (text.tellp() ? " " : "") << note.GetPitch() << '@'
                 << Position(note.GetLocation()) << (note.GetTieFlag() ? "~" : "");
        });
        return text.str();
    }

    // "0 480/1x3 480/2": where zones start, their voice, and their tuplet.
    std::string Zones(int measure = 0) const
    {
        std::ostringstream text;
        for (auto* zone = Measure(measure).GetFirstZone(); zone; zone = zone->GetNext()) {
            text << (text.tellp() ? " " : "") << zone->GetStart().ToUnits();
            if (zone->GetVoiceKind())
                text << '/' << zone->GetVoiceKind();
            if (zone->IsTuplet())
                text << 'x' << zone->GetTupletKind();
        }
        return text.str();
    }

    NE::CEngraveNote* Find(int pitch, int measure, int position) const
    {
        return track->FindNoteAt(NE::CLocation(measure, position), pitch, NE::AnyVoice);
    }
    NE::CTrackMeasure& Measure(int index = 0) const { return *track->GetTrackMeasure(index); }

    NE::CTrack* const track;

private:
    static std::string Position(const NE::CLocation& location)
    {
        const std::string units = std::to_string(location.slice.ToUnits());
        return location.measure ? std::to_string(location.measure) + ':' + units : units;
    }

    template <class Function>
    void ForEachPiece(Function function) const
    {
        for (auto* slice = track->GetFirstSlice(); slice; slice = track->GetNextSlice(slice))
            for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
                function(*note);
    }
};

struct SongOfText
{
    CUndoManager undo;
    NE::CSong song{ {}, &undo };
};

// A song of one track and eight measures, written in the same form:
//
//     MusicText music("60@0+480 64@1:480+240/1");
//     ...
//     EXPECT_EQ(music.Notes(), "60@0+960");
class MusicText : private SongOfText, public MusicReader
{
public:
    explicit MusicText(const char* notes = "", NE::CMeterDef meter = NE::CommonTime)
        : MusicReader(SongOfText::song.GetTracks().AddTrack(nullptr))
    {
        song.GetConductor()->AppendMeasures(nullptr, 8, true, &meter);
        Write(notes);
    }

    // Notes with their tied pieces, in the zones that are there.
    void Write(const char* notes)
    {
        for (const Note& n : Parse(notes))
            Add(n)->SplitAtSlices(Undo());
    }
    NE::CEngraveNote* Add(const char* note) { return Add(Parse(note).front()); }
    CUndoManager* Undo() { return undo.IsOpen() ? &undo : nullptr; }

    using SongOfText::song;
    using SongOfText::undo;

private:
    struct Note
    {
        int pitch, measure, position, length, voice;
    };

    static std::vector<Note> Parse(const char* text)
    {
        std::vector<Note> notes;
        std::istringstream words(text);
        for (std::string word; words >> word;) {
            Note n{};
            if (std::sscanf(word.c_str(), "%d@%d:%d+%d/%d", &n.pitch, &n.measure, &n.position,
                            &n.length, &n.voice) < 4) {
                n.measure = 0;
                std::sscanf(word.c_str(), "%d@%d+%d/%d", &n.pitch, &n.position, &n.length,
                            &n.voice);
            }
            notes.push_back(n);
        }
        return notes;
    }

    NE::CEngraveNote* Add(const Note& n)
    {
        const NE::CLocation start(n.measure, n.position);
        const int tick = song.GetConductor()->LocationToTicks(start);
        const NE::CLocation end = song.GetConductor()->TicksToLocation(tick + n.length);
        auto* slice = track->MakeSlice(Undo(), start);
        return slice->AddNewNote(Undo(), end, n.voice, n.pitch, tick, 80, tick + n.length, 64);
    }
};
