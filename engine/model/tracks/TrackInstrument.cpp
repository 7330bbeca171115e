#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventInstrumentSoundChange.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/Error.h"
#include "engine/playback/devices/MidiDeviceConfig.h"

#include <array>

// A track and the instrument that plays it; drums.

namespace NE {

// ---- The device ---------------------------------------------------------------------------------
std::optional<int> CTrack::GetBankSelectMethod() const
{
    return m_attachedDevice ? std::optional(m_attachedDevice->GetBankSelectMethod()) : std::nullopt;
}

const CMidiProgram* CTrack::FindMidiProgram(const CMidiDeviceConfig& config) const
{
    const CMidiDevice* device = config.FindDevice(m_instrument.deviceName);
    return device ? device->FindProgram(m_instrument.bank, m_instrument.program) : nullptr;
}

void CTrack::AssignDefaultMidiDevice(CMidiDeviceConfig* config, bool resetChannels)
{
    CMidiDevice* device = config ? config->GetDefaultOutputDevice() : nullptr;
    if (!config || resetChannels)
        SetMidiChannels(nullptr, InstrumentSettings::AutomaticChannel,
                        InstrumentSettings::AutomaticChannel, InstrumentSettings::AutomaticChannel);
    m_instrument.deviceName = device ? device->GetName() : std::string();
    m_instrument.bank = m_instrument.program = 0;
    const CMidiBank* bank = device ? device->GetDefaultBank() : nullptr;
    const CMidiProgram* program = bank ? bank->GetPrograms().First() : nullptr;
    if (!program)
        return;
    m_instrument.bank = bank->GetValue();
    m_instrument.program = program->GetNumber();
    if (m_name.empty())
        m_name = program->GetName();
}

// With the flag it is ready to play: its port is open, and its own channels are taken.
bool CTrack::AttachMidiDevice(CMidiDeviceConfig& config, bool open)
{
    m_attachedDevice = config.FindDevice(m_instrument.deviceName);
    if (!m_attachedDevice)
        m_attachedDevice = config.GetDefaultOutputDevice();
    if (!m_attachedDevice || !open)
        return m_attachedDevice;
    // An instrument that is switched off today is played by what is there.
    if (!config.GetDeviceOutputHandle(m_attachedDevice)) {
        if (CMidiDevice* other = config.ChooseOutputDevice())
            m_attachedDevice = other;
    }
    for (int channel :
         { m_instrument.channel, m_instrument.secondChannel, m_instrument.thirdChannel }) {
        if (channel >= 0 && channel < CMidiDevice::Channels)
            m_attachedDevice->SetChannelOwner(this, channel, CMidiDevice::LentChannel);
    }
    return config.GetDeviceOutputHandle(m_attachedDevice) != NoMidiHandle;
}

bool CTrack::PrepareForPlayback(CMidiDeviceConfig& config)
{
    ClearNoteEndTable();
    return AttachMidiDevice(config, true);
}

void CTrack::RepairMidiSettings(CUndoManager* undo, CMidiDeviceConfig& config)
{
    if (!AttachMidiDevice(config, false)) // anew: the name may have changed since
        return;
    const CMidiDevice& device = *m_attachedDevice;
    if (device.GetName() != m_instrument.deviceName)
        SetMidiDeviceName(undo, device.GetName());
    if (!device.FindBank(m_instrument.bank))
        SetMidiProgram(undo, &device, device.GetFirstBankValue(), m_instrument.program, true);
    const int channel = m_instrument.channel;
    if (channel != InstrumentSettings::AutomaticChannel &&
        device.GetValidChannel(channel) != channel)
        SetMidiChannel(undo, device.GetValidChannel(channel));
}

namespace {

// The changes before the second sound of the track: those say what the track's settings say.
std::vector<CEvent*> FindSameAtStart(const CEventStream& stream, int bank, int program)
{
    std::vector<CEvent*> same;
    bool noteSeen = !stream.GetFirstOf<CEventNoteOn>(); // the notes may be in another track
    for (CEvent* event = stream.GetFirst(); event; event = event->GetNext()) {
        noteSeen |= event->IsNoteOn();
        const auto* change = As<CEventInstrumentSoundChange>(event);
        if (!change || change->GetKind() != CEventInstrumentSoundChange::BankProgram)
            continue;
        if (change->GetBank() == bank && change->GetProgram() == program)
            same.push_back(event);
        else if (noteSeen)
            break;
    }
    return same;
}

}

void CTrack::SetMidiProgram(CUndoManager* undo, const CMidiDevice* device, int bank, int program,
                            bool deleteSameAtStart)
{
    RecordChange(undo);
    m_instrument.bank = bank;
    m_instrument.program = program;
    const bool bankCannotBeSent = device && device->GetBankSelectMethod() == 4 && bank > 127;
    if (!deleteSameAtStart || bankCannotBeSent)
        return;
    for (CEvent* event : FindSameAtStart(*m_stream, bank, program))
        event->Delete(undo);
}

// ---- Drums --------------------------------------------------------------------------------------
void CTrack::UpdatePercussionNotehead(CUndoManager* undo)
{
    if (!m_drums.percussion || !m_drums.noteheadFromDrumMap)
        return;
    const CMidiProgram* program =
        m_attachedDevice ? m_attachedDevice->FindProgram(m_instrument.bank, m_instrument.program)
                         : nullptr;
    const CDrumNote* note = program ? program->FindDrumNote(m_drums.displayPitch) : nullptr;
    SetPercussionNotehead(undo, note ? note->notehead : DefaultPercussionNotehead);
}

namespace {

// All notes get one pitch. Of several that begin together one is left, and none reaches into the
// next.
void UnifyPitches(CUndoManager* undo, CTrack& track, int pitch)
{
    std::vector<CEngraveNote*> surplus;
    for (const auto* slice = track.GetFirstSlice(); slice; slice = track.GetNextSlice(slice)) {
        bool first = true;
        for (CEngraveNote* note = slice->GetFirstNote(); note; note = note->GetNextInSlice()) {
            if (!note->IsAttack())
                continue;
            if (!first)
                surplus.push_back(note);
            first = false;
        }
    }
    for (CEngraveNote* note : surplus)
        note->DeleteNote(undo);

    for (auto* on = track.GetEventStream()->GetFirstOf<CEventNoteOn>(); on;
         on = on->GetNextOf<CEventNoteOn>())
        on->SetPitch(undo, pitch);
    track.GetEventStream()->PartOverlappingNotes(undo);
    AdjustNotatedLengthsInRange(track, undo, CLocation(), track.GetEndLocation(), AnyVoice,
                                { .cutOverlaps = true });
}

}

void CTrack::SetPercussionStaff(CUndoManager* undo, bool percussion, int staffKind,
                                bool keepPitches, int displayPitch)
{
    const bool looksDifferent = displayPitch != m_drums.displayPitch || staffKind != m_staffKind;
    const bool headsChange = looksDifferent || percussion != m_drums.percussion;
    RecordChange(undo);
    m_drums.percussion = percussion;
    m_drums.keepsPitches = keepPitches;
    m_drums.displayPitch = static_cast<std::uint8_t>(displayPitch);
    m_staffKind = static_cast<std::int16_t>(staffKind);
    if (looksDifferent) {
        UpdatePercussionNotehead(undo);
        SetClefForMeasures(undo, 0, GetMeasureCount() - 1,
                           staffKind == OneLineStaff ? ClefPercussion : ClefBass);
    }
    if (headsChange)
        MarkAllMeasuresForEngraving(undo);
    if (staffKind == OneLineStaff && !keepPitches && displayPitch != NoDisplayPitch)
        UnifyPitches(undo, *this, displayPitch);
}

}
