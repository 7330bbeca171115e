#pragma once
#include "engine/model/events/EventControlChange.h"
#include "engine/model/events/EventInstrumentSoundChange.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventProgramChange.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventTempo.h"

#include <map>
#include <sstream>
#include <string>

// Events as text, for tests: "0:c7=80 0:+60 480:-60" is a volume, and a note from 0 to 480. Also
// "p5" a program, "t500000" a tempo; a sound change reads "s(bank)/(program)".
inline void AddEvents(NE::CEventStream& stream, const std::string& text,
                      CUndoManager* undo = nullptr)
{
    using namespace NE;
    std::map<int, CEventNoteOn*> sounding;
    std::istringstream in(text);
    for (std::string word; in >> word;) {
        const int tick = std::stoi(word);
        const std::string what = word.substr(word.find(':') + 1);
        const int number = std::stoi(what.substr(1));
        switch (what[0]) {
        case '+':
            sounding[number] =
                new CEventNoteOn(undo, &stream, nullptr, stream.GetTrack(), number, tick, 80);
            break;
        case '-': new CEventNoteOff(undo, sounding[number], &stream, tick); break;
        case 'c':
            new CEventControlChange(undo, &stream, tick, number,
                                    std::stoi(what.substr(what.find('=') + 1)));
            break;
        case 'p': new CEventProgramChange(undo, &stream, tick, number); break;
        case 't': new CEventTempo(undo, &stream, tick, number); break;
        }
    }
}

inline std::string TextOf(const NE::CEvent& event)
{
    using namespace NE;
    std::string text = std::to_string(event.GetTick()) + ':';
    if (const auto* on = As<CEventNoteOn>(&event))
        return text + '+' + std::to_string(on->GetPitch());
    if (const auto* off = As<CEventNoteOff>(&event))
        return text + '-' + (off->GetNoteOn() ? std::to_string(off->GetNoteOn()->GetPitch()) : "?");
    if (const auto* change = As<CEventControlChange>(&event))
        return text + 'c' + std::to_string(change->GetController()) + '=' +
               std::to_string(change->GetValue());
    if (const auto* program = As<CEventProgramChange>(&event))
        return text + 'p' + std::to_string(program->GetProgram());
    if (const auto* tempo = As<CEventTempo>(&event))
        return text + 't' + std::to_string(tempo->GetTempo());
    if (const auto* sound = As<CEventInstrumentSoundChange>(&event))
        return text + 's' + std::to_string(sound->GetBank()) + '/' +
               std::to_string(sound->GetProgram());
    return text + std::string(event.GetRuntimeClass().name);
}

// In order; walks the list both ways to see that it holds together.
inline std::string TextOf(const NE::CEventStream& stream)
{
    std::string forward, backward;
    for (const NE::CEvent* event = stream.GetFirst(); event; event = event->GetNext())
        forward += (forward.empty() ? "" : " ") + TextOf(*event);
    for (const NE::CEvent* event = stream.GetLast(); event; event = event->GetPrevious())
        backward = TextOf(*event) + (backward.empty() ? "" : " ") + backward;
    return forward == backward ? forward : "broken: " + forward + " | " + backward;
}

// A stream without a track, which deletes its events.
class CTestStream : public NE::CEventStream
{
public:
    explicit CTestStream(const std::string& events = {}) { AddEvents(*this, events); }
    ~CTestStream() override { DeleteAllEvents(nullptr); }
};
