#pragma once
#include "platform/core/Messages.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

// The MIDI ports of this computer, by name. Drivers add theirs when they start; whoever plays opens
// one and sends to the handle he gets. A handle whose port was closed meanwhile swallows all that is
// sent to it. Any thread may call these.
//
//     MidiHandle out = OpenMidiOutput("Synthesizer");        NoMidiHandle: it does not open
//     SendMidiMessage(out, 0x90 | 60 << 8 | 80 << 16);

using MidiHandle = int;
inline constexpr MidiHandle NoMidiHandle = 0;

struct MidiPortInfo
{
    std::string name;
    bool synthesizer = false; // makes the sound itself; otherwise an instrument is connected
};

// An open output, as its driver makes it. Closing it silences it.
class CMidiOutput
{
public:
    virtual ~CMidiOutput() = default;
    virtual void Send(std::uint32_t message) = 0; // status | data 1 << 8 | data 2 << 16
    virtual void SendSysEx(const std::uint8_t* data, std::size_t size) = 0; // or a piece of one
    virtual void Silence() = 0;
};
// Calls back for each message that comes in, on a thread of its own, until it is destroyed.
class CMidiInput
{
public:
    virtual ~CMidiInput() = default;
};
using MidiInputCallback = std::function<void(std::uint32_t message)>;

// For drivers. The functions return null when the port does not open.
void AddMidiOutput(MidiPortInfo info, std::function<std::unique_ptr<CMidiOutput>()> open);
void AddMidiInput(MidiPortInfo info,
                  std::function<std::unique_ptr<CMidiInput>(MidiInputCallback)> open);
void RemoveMidiPort(const std::string& name);

std::vector<MidiPortInfo> ListMidiOutputs();
std::vector<MidiPortInfo> ListMidiInputs();

MidiHandle OpenMidiOutput(const std::string& name);
void SendMidiMessage(MidiHandle output, std::uint32_t message);
// A system-exclusive message. A long one goes out in pieces, since instruments and their cables are slow;
// what is sent to the port meanwhile comes after it. Nobody waits.
struct MidiSysEx
{
    std::vector<std::uint8_t> bytes; // from F0 to F7
    std::size_t pieceSize = SIZE_MAX;
    int pause = 0; // milliseconds between pieces, beyond the time that the cable takes
};
void SendMidiSysEx(MidiHandle output, std::shared_ptr<const MidiSysEx> message);
void SilenceMidiOutput(MidiHandle output);
MidiHandle OpenMidiInput(const std::string& name, MidiInputCallback callback);
void CloseMidiPort(MidiHandle port);

// The window gets a message for each note that begins or ends, going out or coming in: the message
// number is the port, its parameter the note. For activity lamps; 0 turns this off.
void WatchMidiNotes(WindowHandle window);
