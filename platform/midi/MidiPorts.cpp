#include "platform/midi/MidiPorts.h"

#include "platform/core/PriorityMutex.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <thread>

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

// An open port, with what has to wait behind a long message.
class CSpacedOutput
{
public:
    explicit CSpacedOutput(std::unique_ptr<CMidiOutput> port) : m_port(std::move(port)) {}
    ~CSpacedOutput()
    {
        {
            const std::lock_guard guard(m_lock);
            m_closing = true;
        }
        m_closed.notify_one();
        if (m_thread.joinable())
            m_thread.join();
    }

    void Send(std::uint32_t message)
    {
        if (m_busy) {
            const std::lock_guard guard(m_lock);
            if (m_busy)
                return m_waiting.push_back({ message, nullptr });
        }
        m_port->Send(message);
    }
    void SendSysEx(std::shared_ptr<const MidiSysEx> message)
    {
        const std::lock_guard guard(m_lock);
        if (m_busy)
            return m_waiting.push_back({ 0, std::move(message) });
        if (message->bytes.size() <= message->pieceSize)
            return m_port->SendSysEx(message->bytes.data(), message->bytes.size());
        if (m_thread.joinable())
            m_thread.join(); // it has nothing left to do
        m_busy = true;
        m_thread = std::thread([this, first = std::move(message)] { SendAll(first); });
    }
    void Silence() { m_port->Silence(); }

private:
    struct Waiting
    {
        std::uint32_t message;
        std::shared_ptr<const MidiSysEx> sysEx; // null: the short message
    };

    void SendAll(std::shared_ptr<const MidiSysEx> message)
    {
        std::unique_lock<std::mutex> lock(m_lock);
        while (true) {
            if (message)
                SendPieces(*message, lock);
            if (m_waiting.empty())
                break;
            const Waiting next = std::move(m_waiting.front());
            m_waiting.pop_front();
            message = next.sysEx;
            if (!message)
                m_port->Send(next.message);
        }
        m_busy = false;
    }

    // A port that closes gets the end of the message at once: the note-offs behind it must arrive.
    void SendPieces(const MidiSysEx& message, std::unique_lock<std::mutex>& lock)
    {
        constexpr std::chrono::microseconds byteOnCable(320);
        constexpr std::uint8_t end = 0xF7;
        const std::size_t size = message.bytes.size();
        const std::size_t most = std::max<std::size_t>(message.pieceSize, 1);
        for (std::size_t from = 0; from < size; from += most) {
            if (m_closing) {
                if (from > 0)
                    m_port->SendSysEx(&end, 1);
                return;
            }
            const std::size_t piece = std::min(most, size - from);
            m_port->SendSysEx(message.bytes.data() + from, piece);
            if (from + piece < size)
                m_closed.wait_for(lock,
                                  piece * byteOnCable + std::chrono::milliseconds(message.pause),
                                  [this] { return m_closing; });
        }
    }

    std::unique_ptr<CMidiOutput> m_port;
    std::atomic<bool> m_busy = false; // with a long message
    CPriorityMutex m_lock;            // of the rest
    bool m_closing = false;
    std::deque<Waiting> m_waiting;
    std::condition_variable m_closed;
    std::thread m_thread;
};

struct Ports
{
    CPriorityMutex lock;
    std::vector<Output> outputs;
    std::vector<Input> inputs;
    // Shared, so that who is sending keeps an output that another thread closes.
    std::map<MidiHandle, std::shared_ptr<CSpacedOutput>> openOutputs;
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

std::shared_ptr<CSpacedOutput> FindOutput(MidiHandle output)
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
    auto port = open ? open() : nullptr;
    return port ? Keep(ThePorts().openOutputs, NewHandle(),
                       std::make_unique<CSpacedOutput>(std::move(port)))
                : NoMidiHandle;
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

void SendMidiSysEx(MidiHandle output, std::shared_ptr<const MidiSysEx> message)
{
    if (const auto port = FindOutput(output))
        port->SendSysEx(std::move(message));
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
    std::shared_ptr<CSpacedOutput> output;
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
