// Instruments and other programs behind the ALSA sequencer. Each open port is a client of its own, so
// that none waits for another.
#include "platform/midi/MidiDrivers.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <mutex>
#include <set>
#include <thread>

#include <alsa/asoundlib.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace {

constexpr char ClientName[] = "Solvio";

class CSequencer
{
public:
    explicit CSequencer(int direction)
    {
        if (snd_seq_open(&handle, "default", direction, SND_SEQ_NONBLOCK) < 0)
            handle = nullptr;
        else
            snd_seq_set_client_name(handle, ClientName);
    }
    ~CSequencer()
    {
        if (handle)
            snd_seq_close(handle);
    }
    CSequencer(const CSequencer&) = delete;
    CSequencer& operator=(const CSequencer&) = delete;

    snd_seq_t* handle = nullptr; // null where the system has no sequencer
};

// Turns bytes into the sequencer's events and back.
class CCoder
{
public:
    CCoder()
    {
        constexpr std::size_t longestMessage = 65536;
        if (snd_midi_event_new(longestMessage, &coder) < 0)
            coder = nullptr;
        else
            snd_midi_event_no_status(coder, 1);
    }
    ~CCoder() { snd_midi_event_free(coder); }
    CCoder(const CCoder&) = delete;
    CCoder& operator=(const CCoder&) = delete;

    snd_midi_event_t* coder = nullptr;
};

class CSequencerOutput : public CMidiOutput
{
public:
    explicit CSequencerOutput(const snd_seq_addr_t& target) : m_sequencer(SND_SEQ_OPEN_OUTPUT)
    {
        if (!m_sequencer.handle || !m_coder.coder)
            return;
        constexpr std::size_t pool = 2000; // events
        snd_seq_set_client_pool_output(m_sequencer.handle, pool);
        m_port = snd_seq_create_simple_port(
            m_sequencer.handle, "Output", SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_SUBS_READ,
            SND_SEQ_PORT_TYPE_MIDI_GENERIC | SND_SEQ_PORT_TYPE_APPLICATION);
        m_open = m_port >= 0 &&
                 snd_seq_connect_to(m_sequencer.handle, m_port, target.client, target.port) >= 0;
    }
    bool IsOpen() const { return m_open; }

    void Send(std::uint32_t message) override
    {
        const bool twoBytes = (message & 0xE0) == 0xC0; // programs and channel pressure
        const long size = twoBytes ? 2 : 3;
        const std::uint8_t bytes[] = { static_cast<std::uint8_t>(message),
                                       static_cast<std::uint8_t>(message >> 8),
                                       static_cast<std::uint8_t>(message >> 16) };
        const std::lock_guard guard(m_lock);
        snd_seq_event_t event;
        snd_seq_ev_clear(&event);
        if (snd_midi_event_encode(m_coder.coder, bytes, size, &event) > 0 &&
            event.type != SND_SEQ_EVENT_NONE)
            Output(event);
    }
    // Any piece of one is an event by itself.
    void SendSysEx(const std::uint8_t* data, std::size_t size) override
    {
        const std::lock_guard guard(m_lock);
        snd_seq_event_t event;
        snd_seq_ev_clear(&event);
        snd_seq_ev_set_sysex(&event, static_cast<unsigned>(size), const_cast<std::uint8_t*>(data));
        Output(event);
    }
    void Silence() override
    {
        constexpr std::uint32_t allSoundOff = 0x78B0;
        for (std::uint32_t channel = 0; channel < 16; ++channel)
            Send(allSoundOff | channel);
    }

private:
    // What is full for a moment is tried again a few times; a port that is gone takes everything.
    void Output(snd_seq_event_t& event)
    {
        snd_seq_ev_set_source(&event, static_cast<unsigned char>(m_port));
        snd_seq_ev_set_subs(&event);
        snd_seq_ev_set_direct(&event);
        for (int tries = 5;
             snd_seq_event_output_direct(m_sequencer.handle, &event) == -EAGAIN && tries > 0;
             --tries)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }

    std::mutex m_lock;
    CSequencer m_sequencer;
    CCoder m_coder;
    int m_port = -1;
    bool m_open = false;
};

// Calls back, on a thread of its own, for all that comes from an address.
class CSequencerListener
{
public:
    using Callback = std::function<void(snd_seq_t*, const snd_seq_event_t&)>;

    CSequencerListener(const snd_seq_addr_t& source, Callback callback)
        : m_callback(std::move(callback)), m_sequencer(SND_SEQ_OPEN_INPUT), m_wake(eventfd(0, 0))
    {
        if (!m_sequencer.handle || m_wake < 0)
            return;
        const int port = snd_seq_create_simple_port(
            m_sequencer.handle, "Input", SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_SUBS_WRITE,
            SND_SEQ_PORT_TYPE_MIDI_GENERIC | SND_SEQ_PORT_TYPE_APPLICATION);
        if (port >= 0 &&
            snd_seq_connect_from(m_sequencer.handle, port, source.client, source.port) >= 0)
            m_thread = std::thread([this] { Listen(); });
    }
    ~CSequencerListener()
    {
        if (m_thread.joinable()) {
            eventfd_write(m_wake, 1);
            m_thread.join();
        }
        if (m_wake >= 0)
            close(m_wake);
    }
    CSequencerListener(const CSequencerListener&) = delete;
    CSequencerListener& operator=(const CSequencerListener&) = delete;
    bool IsOpen() const { return m_thread.joinable(); }

private:
    void Listen()
    {
        std::vector<pollfd> files(
            static_cast<std::size_t>(snd_seq_poll_descriptors_count(m_sequencer.handle, POLLIN)));
        snd_seq_poll_descriptors(m_sequencer.handle, files.data(),
                                 static_cast<unsigned>(files.size()), POLLIN);
        files.push_back({ m_wake, POLLIN, 0 });
        while (poll(files.data(), files.size(), -1) >= 0 || errno == EINTR) {
            if (files.back().revents)
                return;
            snd_seq_event_t* event = nullptr;
            while (snd_seq_event_input(m_sequencer.handle, &event) >= 0 && event)
                m_callback(m_sequencer.handle, *event);
        }
    }

    Callback m_callback;
    CSequencer m_sequencer;
    int m_wake;
    std::thread m_thread;
};

class CSequencerInput : public CMidiInput
{
public:
    CSequencerInput(const snd_seq_addr_t& source, MidiInputCallback callback)
        : m_callback(std::move(callback)),
          m_listener(source, [this](snd_seq_t*, const snd_seq_event_t& event) { Take(event); })
    {
    }
    bool IsOpen() const { return m_coder.coder && m_listener.IsOpen(); }

private:
    void Take(const snd_seq_event_t& event)
    {
        unsigned char bytes[3] = {};
        if (m_coder.coder && event.type != SND_SEQ_EVENT_SYSEX &&
            snd_midi_event_decode(m_coder.coder, bytes, sizeof bytes, &event) > 0)
            m_callback(bytes[0] | static_cast<std::uint32_t>(bytes[1]) << 8 |
                       static_cast<std::uint32_t>(bytes[2]) << 16);
    }

    MidiInputCallback m_callback;
    CCoder m_coder;
    CSequencerListener m_listener; // last: its thread uses the others
};

template <class Port, class Base, class... Arguments>
std::unique_ptr<Base> OpenPort(Arguments&&... arguments)
{
    auto port = std::make_unique<Port>(std::forward<Arguments>(arguments)...);
    return port->IsOpen() ? std::move(port) : nullptr;
}

// Two keyboards of one make are told apart by a number, in the order of the system.
std::string UniqueName(std::set<std::string>& taken, const std::string& client,
                       const std::string& port)
{
    const std::string name = port.starts_with(client) ? port : client + " " + port;
    std::string unique = name;
    for (int number = 2; !taken.insert(unique).second; ++number)
        unique = name + " " + std::to_string(number);
    return unique;
}

void IgnoreError(const char*, int, const char*, int, const char*, ...) {}

// Only what is there to stay: a set-up should not change because some program came and went.
bool IsWanted(const snd_seq_client_info_t* client, const snd_seq_port_info_t* port)
{
    constexpr unsigned lasting = SND_SEQ_PORT_TYPE_HARDWARE | SND_SEQ_PORT_TYPE_SYNTHESIZER;
    const std::string name =
        snd_seq_client_info_get_name(const_cast<snd_seq_client_info_t*>(client));
    return snd_seq_client_info_get_client(client) != SND_SEQ_CLIENT_SYSTEM && name != ClientName &&
           name != "Midi Through" &&
           !(snd_seq_port_info_get_capability(port) & SND_SEQ_PORT_CAP_NO_EXPORT) &&
           (snd_seq_port_info_get_type(port) & lasting);
}

}

void AddSequencerPorts()
{
    // The library would tell the terminal that there is no sequencer or no sound card.
    snd_lib_error_set_handler(IgnoreError);
    const CSequencer sequencer(SND_SEQ_OPEN_DUPLEX);
    if (!sequencer.handle)
        return;
    snd_seq_client_info_t* client = nullptr;
    snd_seq_port_info_t* port = nullptr;
    snd_seq_client_info_alloca(&client);
    snd_seq_port_info_alloca(&port);
    std::set<std::string> outputs, inputs;
    snd_seq_client_info_set_client(client, -1);
    while (snd_seq_query_next_client(sequencer.handle, client) >= 0) {
        snd_seq_port_info_set_client(port, snd_seq_client_info_get_client(client));
        snd_seq_port_info_set_port(port, -1);
        while (snd_seq_query_next_port(sequencer.handle, port) >= 0) {
            if (!IsWanted(client, port))
                continue;
            const snd_seq_addr_t address = *snd_seq_port_info_get_addr(port);
            const std::string clientName = snd_seq_client_info_get_name(client);
            const std::string portName = snd_seq_port_info_get_name(port);
            const unsigned capability = snd_seq_port_info_get_capability(port);
            const bool synthesizer =
                snd_seq_port_info_get_type(port) & SND_SEQ_PORT_TYPE_SYNTHESIZER;
            if (capability & SND_SEQ_PORT_CAP_SUBS_WRITE)
                AddMidiOutput(
                    { UniqueName(outputs, clientName, portName), synthesizer },
                    [address] { return OpenPort<CSequencerOutput, CMidiOutput>(address); });
            if (capability & SND_SEQ_PORT_CAP_SUBS_READ)
                AddMidiInput({ UniqueName(inputs, clientName, portName) },
                             [address](MidiInputCallback callback) {
                                 return OpenPort<CSequencerInput, CMidiInput>(address,
                                                                              std::move(callback));
                             });
        }
    }
}

void WatchForInstruments(WindowHandle window)
{
    static std::unique_ptr<CSequencerListener> listener;
    listener.reset();
    if (!window)
        return;
    snd_lib_error_set_handler(IgnoreError);
    const snd_seq_addr_t announcements{ SND_SEQ_CLIENT_SYSTEM, SND_SEQ_PORT_SYSTEM_ANNOUNCE };
    listener = std::make_unique<CSequencerListener>(
        announcements, [window](snd_seq_t* sequencer, const snd_seq_event_t& event) {
            snd_seq_client_info_t* client = nullptr;
            snd_seq_port_info_t* port = nullptr;
            snd_seq_client_info_alloca(&client);
            snd_seq_port_info_alloca(&port);
            const snd_seq_addr_t& address = event.data.addr;
            if (event.type == SND_SEQ_EVENT_PORT_START &&
                snd_seq_get_any_client_info(sequencer, address.client, client) >= 0 &&
                snd_seq_get_any_port_info(sequencer, address.client, address.port, port) >= 0 &&
                IsWanted(client, port))
                PostMessage(window, 0);
        });
}
