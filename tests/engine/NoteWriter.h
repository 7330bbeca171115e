#pragma once
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/values/Error.h"

#include <cctype>
#include <cstring>
#include <stdexcept>
#include <string>

// Writes notes into a track, from the start of a measure:
//
//     CNoteWriter(track).Write("8c 8d 4e | 2c+e+g' 4.f#~ 8f#");
//
//     4 8. 2       value and dots
//     c f# bb      the octave from middle C on; ' one octave up, , one down; c+e+g a chord
//     r            a rest
//     3(8c 4d)     a triplet; 5(...) a quintuplet
//     ~            tied to the next note, as one long note
//     |            may stand between measures; it changes nothing
//     4c 4d // 2e  two voices, both from the start
class CNoteWriter
{
public:
    explicit CNoteWriter(NE::CTrack& track) : m_track(track) {}

    void Write(const std::string& notes, int measure = 0)
    {
        m_start = m_track.GetConductor()->LocationToTicks(NE::CLocation(measure));
        const std::size_t second = notes.find("//");
        WriteVoice(notes.substr(0, second), second == notes.npos ? 0 : 1);
        if (second != notes.npos)
            WriteVoice(notes.substr(second + 2), 2);
    }

    // Refusals of the engine as tests can show them.
    template <class Function>
    static void Explained(Function function)
    {
        try {
            function();
        } catch (const NE::CNotationException&) {
            throw std::runtime_error(NE::GetLastWarning().text);
        }
    }

private:
    struct Tuplet
    {
        int kind = 0;
        int span = 0; // of all its notes
        int Scale(int length) const { return kind ? length * (kind == 3 ? 2 : 4) / kind : length; }
    };

    void WriteVoice(const std::string& text, int voice)
    {
        NE::CTrack::NewNote note{ .start = {}, .duration = 0, .pitch = 0, .voice = voice };
        const char* notes = nullptr; // of a tied note that goes on
        int tick = m_start, held = 0;
        Tuplet tuplet;
        for (const char* p = text.c_str(); *p;) {
            if (*p == ')')
                tuplet = {};
            if (!std::isdigit(*p)) {
                ++p;
                continue;
            }
            if (p[1] == '(') {
                tuplet.kind = *p - '0';
                p += 2;
                for (const char* q = p; *q != ')';)
                    if (std::isdigit(*q))
                        tuplet.span += tuplet.Scale(ReadLength(q));
                    else
                        ++q;
                if (voice == NE::SingleVoice) // it may begin with a rest
                    MakeTuplet(m_track.GetConductor()->TicksToLocation(tick), tuplet);
                continue;
            }
            const int length = tuplet.Scale(ReadLength(p));
            if (!held)
                notes = p;
            held += length;
            tick += length;
            p += std::strcspn(p, " |)~");
            if (*p == '~')
                continue;
            note.start = m_track.GetConductor()->TicksToLocation(tick - held);
            note.duration = held;
            note.tupletKind = tuplet.kind;
            note.tupletSpan = tuplet.span;
            AddChord(notes, note);
            held = 0;
        }
    }

    void MakeTuplet(const NE::CLocation& start, const Tuplet& tuplet)
    {
        m_track.GetTrackMeasure(start.measure)
            ->SetZoneTuplet(nullptr, 0, tuplet.kind, start.slice, start.slice.AddUnits(tuplet.span),
                            false, false);
    }

    void AddChord(const char* p, NE::CTrack::NewNote note)
    {
        while (*p >= 'a' && *p <= 'g') {
            note.pitch = ReadPitch(p);
            Explained([&] {
                if (!m_track.AddNote(nullptr, note))
                    throw NE::CNotationException();
            });
            if (*p == '+')
                ++p;
        }
    }

    static int ReadLength(const char*& p)
    {
        const int value = ReadNumber(p);
        int length = 1920 / value;
        for (int dot = length / 2; *p == '.'; ++p, dot /= 2)
            length += dot;
        return length;
    }

    static int ReadNumber(const char*& p)
    {
        int number = 0;
        while (std::isdigit(*p))
            number = 10 * number + *p++ - '0';
        if (!number)
            throw std::runtime_error(std::string("a value is missing before ") + p);
        return number;
    }

    static int ReadPitch(const char*& p)
    {
        static constexpr int Pitches[] = { 9, 11, 0, 2, 4, 5, 7 };
        int pitch = 60 + Pitches[*p++ - 'a'];
        for (;; ++p)
            switch (*p) {
            case '#': ++pitch; break;
            case 'b': --pitch; break;
            case '\'': pitch += 12; break;
            case ',': pitch -= 12; break;
            default: return pitch;
            }
    }

    NE::CTrack& m_track;
    int m_start = 0;
};
