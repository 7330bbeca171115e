#include "engine/model/events/EventLyric.h"

#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/MidiFile.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackLyrics.h"
#include "platform/core/Archive.h"

namespace NE {

PERSISTENT_CLASS(CEventLyric, CEvent, 513)

CEventLyric::CEventLyric(CUndoManager* undo, CEventStream* stream, int tick, std::string text,
                         InsertHint hint)
    : CEvent(undo, tick), m_text(std::move(text))
{
    Insert(undo, stream, hint);
}

void CEventLyric::Serialize(CArchive& ar)
{
    CEvent::Serialize(ar);
    ar.Text(m_text);
}

CEvent* CEventLyric::CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const
{
    return new CEventLyric(undo, stream, GetTick() + offset, m_text);
}

bool CEventLyric::IsDuplicateOf(const CEvent& other) const
{
    return other.IsLyric() && static_cast<const CEventLyric&>(other).m_text == m_text;
}

void CEventLyric::WriteToMidiFile(CMidiFile& file, int) { file.WriteText(GetTick(), 5, m_text); }

// ---- Between events and the lyrics of the score -------------------------------------------------

// At the end of a text, "-" joins the next syllable, "/" ends a line and "\" a verse. In MIDI files
// a line feed and a carriage return say so.
std::vector<std::string> SplitLyricForMidi(const std::string& text)
{
    auto breakOf = [](char c) { return c == '/' ? '\n' : c == '\\' ? '\r' : '\0'; };
    if (text.empty())
        return {};
    std::string first = text.substr(0, text.size() - 1);
    if (text.back() == '-')
        return { first };
    const char end = breakOf(text.back());
    if (!end)
        return { text + ' ' };
    if (text.size() >= 3 && breakOf(first.back())) {
        first.back() = breakOf(first.back());
        return { std::string(1, end), first };
    }
    return { first + end };
}

void ConvertLyricEventsToLyrics(CTrack& track, CUndoManager* undo)
{
    for (auto* event = track.GetEventStream()->GetFirstOf<CEventLyric>(); event;) {
        auto* const next = event->GetNextOf<CEventLyric>();
        const CLocation location = track.GetConductor()->TicksToLocation(event->GetTick());
        if (CTrackMeasureSlice* slice = track.MakeSlice(undo, location))
            slice->MakeMark<CEngraveLyric>(undo)->SetText(undo, event->GetText());
        event->Delete(undo);
        event = next;
    }
}

}
