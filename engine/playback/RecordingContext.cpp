#include "engine/playback/RecordingContext.h"

#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventChordName.h"
#include "engine/model/events/EventLyric.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventPitchBend.h"
#include "engine/model/events/EventPressure.h"
#include "engine/model/events/EventProgramChange.h"
#include "engine/model/events/EventRPNorNRPN.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventSysEx.h"
#include "engine/model/events/EventTempo.h"
#include "engine/model/tracks/Track.h"
#include "platform/core/Encoding.h"

#include <algorithm>

namespace NE {

namespace {

constexpr int RetriggerReleaseVelocity = 96;
// What is longer is no word that anybody sings on one note.
constexpr std::size_t LongestLyric = 1000;

// The controller whose low half this one is, or -1.
int HighPartOf(int controller)
{
    using C = CEventControlChange;
    if (controller == C::RpnLow)
        return C::Rpn;
    if (controller == C::NrpnLow)
        return C::Nrpn;
    const int high = controller - 32;
    return high >= 0 && high < 32 && C::HasLowPart(high) ? high : -1;
}

}

CRecordingContext::CRecordingContext(CTrack* track) : m_track(track) {}

CEventStream& CRecordingContext::Stream() const { return *m_track->GetEventStream(); }

CEventStream& CRecordingContext::ConductorStream() const
{
    return *m_track->GetConductor()->GetEventStream();
}

void CRecordingContext::AddShortMessage(int tick, int status, int data1, int data2)
{
    switch (status >> 4) {
    case 0x8: NoteOff(tick, data1, data2); break;
    case 0x9: NoteOn(tick, data1, data2); break;
    case 0xB: ControlChange(tick, data1, data2); break;
    case 0xA: AddPressure(tick, CEventPressure::KeyPressure, data1, data2); break;
    case 0xC: ProgramChange(tick, data1); break;
    case 0xD: AddPressure(tick, CEventPressure::ChannelPressure, 0, data1); break;
    case 0xE: PitchBend(tick, data1, data2); break;
    }
}

void CRecordingContext::NoteOn(int tick, int pitch, int velocity)
{
    if (velocity == 0) {
        NoteOff(tick, pitch, CEventNoteOn::DefaultReleaseVelocity);
        return;
    }
    if (pitch < 0 || pitch > 127)
        return;

    // Struck again while it sounds: the earlier note ends just before. One that had no time to sound
    // becomes one with the new note, as loud as the louder of them.
    OpenNote& open = m_open[static_cast<std::size_t>(pitch)];
    ++open.pending;
    CEventNoteOn* twin = nullptr;
    if (open.note && open.note->GetStartTime() < tick - 1) {
        EndNote(*open.note, tick - 1, RetriggerReleaseVelocity);
    } else if (open.note) {
        twin = open.note;
        --open.pending;
    } else if (open.ended && open.ended->GetStartTime() == tick) {
        twin = open.ended;
    }
    if (twin) {
        velocity = std::max(velocity, twin->GetVelocity());
        twin->Delete(nullptr);
    }
    open.ended = nullptr;
    open.note = new CEventNoteOn(nullptr, &Stream(), nullptr, m_track, pitch, tick, velocity);
}

void CRecordingContext::NoteOff(int tick, int pitch, int releaseVelocity)
{
    if (pitch < 0 || pitch > 127)
        return;
    OpenNote& open = m_open[static_cast<std::size_t>(pitch)];
    // While more attacks than releases have come, the release belongs to a note that the next attack
    // has ended already. Some files never send the other release, so the open note ends here for now.
    if (open.pending == 0)
        return;
    --open.pending;
    if (!open.note)
        return;
    if (open.pending > 0)
        return EndNote(*open.note, std::max(tick, open.note->GetStartTime() + 1), releaseVelocity);
    if (tick < open.note->GetStartTime()) {
        open.note->Delete(nullptr);
    } else {
        EndNote(*open.note, std::max(tick, open.note->GetStartTime() + 1), releaseVelocity);
        open.ended = open.note;
    }
    open.note = nullptr;
}

void CRecordingContext::EndNote(CEventNoteOn& note, int tick, int releaseVelocity)
{
    if (note.GetNoteOff())
        note.GetNoteOff()->Delete(nullptr);
    new CEventNoteOff(nullptr, &note, &Stream(), tick, SearchFromLast, releaseVelocity);
}

void CRecordingContext::ControlChange(int tick, int controller, int value)
{
    using C = CEventControlChange;
    if (controller == C::DataEntry || controller == C::DataEntryLow) {
        // What a registered parameter is set to comes behind the parameter's own number.
        if (auto* parameter = As<CEventRPNorNRPN>(Stream().GetLast())) {
            const int data = parameter->GetData();
            parameter->SetData(nullptr, controller == C::DataEntry ? value << 7 | (data & 0x7F)
                                                                   : (data & ~0x7F) | value);
            return;
        }
    }
    if (const int high = HighPartOf(controller); high >= 0) {
        C* partner = m_controllers[static_cast<std::size_t>(high)];
        if (partner && partner->GetTick() == tick) {
            partner->SetControllerValue(nullptr, (partner->GetControllerValue() & ~0x7F) | value);
            return;
        }
    }
    C*& latest = m_controllers[static_cast<std::size_t>(controller & 127)];
    if (controller == C::Rpn || controller == C::Nrpn)
        latest = new CEventRPNorNRPN(nullptr, &Stream(), tick, controller, value << 7, 0);
    else
        latest = new C(nullptr, &Stream(), tick, controller,
                       C::HasLowPart(controller) ? value << 7 : value);
}

void CRecordingContext::ProgramChange(int tick, int program)
{
    new CEventProgramChange(nullptr, &Stream(), tick, program);
}

void CRecordingContext::PitchBend(int tick, int low, int high)
{
    new CEventPitchBend(nullptr, &Stream(), tick, low, high);
}

void CRecordingContext::AddPressure(int tick, int kind, int pitch, int pressure)
{
    new CEventPressure(nullptr, &Stream(), tick, kind, pitch, pressure);
}

void CRecordingContext::AddSysEx(int tick, std::vector<std::uint8_t> message)
{
    (new CEventSysEx(nullptr, &Stream(), tick))->SetData(nullptr, std::move(message));
}

void CRecordingContext::AddTempo(int tick, int microsecondsPerQuarter)
{
    new CEventTempo(nullptr, &ConductorStream(), tick, microsecondsPerQuarter);
}

void CRecordingContext::AddChordName(int tick, std::string text)
{
    new CEventChordName(nullptr, &ConductorStream(), tick, std::move(text));
}

void CRecordingContext::AddLyric(int tick, std::string text, int verse)
{
    if (text.empty())
        return;
    const bool endsWord = text.back() == ' ';
    switch (text.back()) {
    case '\n': text.back() = '/'; break;
    case '\r': text.back() = '\\'; break;
    case ' ': text.pop_back(); break;
    default: text += '-'; break;
    }
    std::string before;
    if (m_lyric && m_lyric->GetTick() == tick) {
        before = m_lyric->GetText();
        if (before.size() > LongestLyric)
            return;
        m_lyric->Delete(nullptr);
    }
    if (const auto lines = verse - std::count(before.begin(), before.end(), '\n'); lines > 0)
        before.append(static_cast<std::size_t>(lines), '\n');
    else if (!before.empty() && m_lyricEndsWord)
        before += ' ';
    text = before + text;
    m_lyricEndsWord = endsWord;
    m_lyric =
        new CEventLyric(nullptr, &Stream(), tick, std::string(FirstCharacters(text, LongestLyric)));
}

}
