#include "platform/midi/MidiPorts.h"

#include "platform/core/PriorityMutex.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>

namespace {

struct Output
{
    MidiPortInfo info;
    std::function<std::unique_ptr<CMidiOutput>()> open;
};
struct Input
{
    MidiPortInfo info;
    std::function<std::unique_ptr<CMidiInput>(MidiInputCallback)> open;
};

struct Ports
{
    CPriorityMutex lock;
    std::vector<Output> outputs;
    std::vector<Input> inputs;
    // Shared, so that who is sending keeps an output that another thread closes.
    std::map<MidiHandle, std::shared_ptr<CMidiOutput>> openOutputs;
    std::map<MidiHandle, std::shared_ptr<CMidiInput>> openInputs;
    MidiHandle lastHandle = NoMidiHandle;
    std::atomic<WindowHandle> watcher = 0;
};

Ports& ThePorts()
{
    static Ports ports;
    return ports;
}

template <class Port>
auto FindOpener(const std::vector<Port>& ports, const std::string& name)
{
    const std::lock_guard guard(ThePorts().lock);
    const auto found = std::find_if(ports.begin(), ports.end(),
                                    [&name](const Port& port) { return port.info.name == name; });
    return found == ports.end() ? decltype(found->open)() : found->open;
}

template <class Port>
std::vector<MidiPortInfo> ListOf(const std::vector<Port>& ports)
{
    const std::lock_guard guard(ThePorts().lock);
    std::vector<MidiPortInfo> list;
    for (const Port& port : ports)
        list.push_back(port.info);
    return list;
}

MidiHandle NewHandle()
{
    const std::lock_guard guard(ThePorts().lock);
    return ++ThePorts().lastHandle;
}

template <class Open>
MidiHandle Keep(std::map<MidiHandle, std::shared_ptr<Open>>& opened, MidiHandle handle,
                std::unique_ptr<Open> port)
{
    if (!port)
        return NoMidiHandle;
    const std::lock_guard guard(ThePorts().lock);
    opened[handle] = std::move(port);
    return handle;
}

void TellWatcher(MidiHandle port, std::uint32_t message)
{
    const WindowHandle watcher = ThePorts().watcher;
    const bool isNote = (message & 0xE0) == 0x80;
    if (watcher && isNote)
        PostMessage(watcher, static_cast<unsigned>(port), static_cast<std::intptr_t>(message));
}

std::shared_ptr<CMidiOutput> FindOutput(MidiHandle output)
{
    Ports& ports = ThePorts();
    const std::lock_guard guard(ports.lock);
    const auto found = ports.openOutputs.find(output);
    return found == ports.openOutputs.end() ? nullptr : found->second;
}

}

void AddMidiOutput(MidiPortInfo info, std::function<std::unique_ptr<CMidiOutput>()> open)
{
    const std::lock_guard guard(ThePorts().lock);
    ThePorts().outputs.push_back({ std::move(info), std::move(open) });
}

void AddMidiInput(MidiPortInfo info,
                  std::function<std::unique_ptr<CMidiInput>(MidiInputCallback)> open)
{
    const std::lock_guard guard(ThePorts().lock);
    ThePorts().inputs.push_back({ std::move(info), std::move(open) });
}

void RemoveMidiPort(const std::string& name)
{
    const std::lock_guard guard(ThePorts().lock);
    auto hasName = [&name](const auto& port) { return port.info.name == name; };
    std::erase_if(ThePorts().outputs, hasName);
    std::erase_if(ThePorts().inputs, hasName);
}

std::vector<MidiPortInfo> ListMidiOutputs() { return ListOf(ThePorts().outputs); }
std::vector<MidiPortInfo> ListMidiInputs() { return ListOf(ThePorts().inputs); }

MidiHandle OpenMidiOutput(const std::string& name)
{
    const auto open = FindOpener(ThePorts().outputs, name);
    return open ? Keep(ThePorts().openOutputs, NewHandle(), open()) : NoMidiHandle;
}

MidiHandle OpenMidiInput(const std::string& name, MidiInputCallback callback)
{
    const auto open = FindOpener(ThePorts().inputs, name);
    if (!open)
        return NoMidiHandle;
    const MidiHandle handle = NewHandle();
    return Keep(ThePorts().openInputs, handle,
                open([handle, callback = std::move(callback)](std::uint32_t message) {
                    callback(message);
                    TellWatcher(handle, message);
                }));
}

void SendMidiMessage(MidiHandle output, std::uint32_t message)
{
    if (const auto port = FindOutput(output))
        port->Send(message);
    TellWatcher(output, message);
}

void SendMidiSysEx(MidiHandle output, const std::uint8_t* data, std::size_t size)
{
    if (const auto port = FindOutput(output))
        port->SendSysEx(data, size);
}

void SilenceMidiOutput(MidiHandle output)
{
    if (const auto port = FindOutput(output))
        port->Silence();
}

void WatchMidiNotes(WindowHandle window) { ThePorts().watcher = window; }

// The port itself is closed outside the lock: a driver may wait for its thread.
void CloseMidiPort(MidiHandle port)
{
    std::shared_ptr<CMidiOutput> output;
    std::shared_ptr<CMidiInput> input;
    Ports& ports = ThePorts();
    const std::lock_guard guard(ports.lock); // gone before the two above are
    if (const auto found = ports.openOutputs.find(port); found != ports.openOutputs.end()) {
        output = std::move(found->second);
        ports.openOutputs.erase(found);
    }
    if (const auto found = ports.openInputs.find(port); found != ports.openInputs.end()) {
        input = std::move(found->second);
        ports.openInputs.erase(found);
    }
}
