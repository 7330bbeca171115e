// The functions of the sequencer's library that the program calls are here, with instruments that tests plug
// in and out: few test machines have a sequencer.
#include "platform/core/Messages.h"
#include "platform/midi/MidiDrivers.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <deque>
#include <map>
#include <mutex>
#include <thread>

#include <alsa/asoundlib.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace {

// One that the program has opened.
struct Client
{
    int wake = eventfd(0, EFD_NONBLOCK);
    int source = -1, target = -1;
    std::deque<snd_seq_event_t> events;
    snd_seq_event_t current{};
};

std::mutex s_lock; // of all these
std::vector<Client*> s_clients;
std::map<int, std::string> s_instruments; // by number
std::map<int, std::vector<int>> s_heard;  // keys, by instrument

Client& Get(snd_seq_t* handle) { return *reinterpret_cast<Client*>(handle); }

void Send(int source, const snd_seq_event_t& event)
{
    const std::lock_guard guard(s_lock);
    for (Client* client : s_clients) {
        if (client->source == source) {
            client->events.push_back(event);
            eventfd_write(client->wake, 1);
        }
    }
}

void PlugIn(int number, const std::string& name)
{
    {
        const std::lock_guard guard(s_lock);
        s_instruments[number] = name;
    }
    snd_seq_event_t event{};
    event.type = SND_SEQ_EVENT_PORT_START;
    event.data.addr.client = static_cast<unsigned char>(number);
    Send(SND_SEQ_CLIENT_SYSTEM, event);
}

void PlugOut(int number)
{
    const std::lock_guard guard(s_lock);
    s_instruments.erase(number);
}

int Describe(int number, snd_seq_client_info_t* client)
{
    const std::lock_guard guard(s_lock);
    const auto found = s_instruments.find(number);
    if (found == s_instruments.end())
        return -ENOENT;
    snd_seq_client_info_set_client(client, number);
    snd_seq_client_info_set_name(client, found->second.c_str());
    return 0;
}

int Describe(int number, snd_seq_port_info_t* port)
{
    snd_seq_port_info_set_client(port, number);
    snd_seq_port_info_set_port(port, 0);
    snd_seq_port_info_set_name(port, "MIDI 1");
    snd_seq_port_info_set_capability(port,
                                     SND_SEQ_PORT_CAP_SUBS_READ | SND_SEQ_PORT_CAP_SUBS_WRITE);
    snd_seq_port_info_set_type(port, SND_SEQ_PORT_TYPE_HARDWARE);
    return 0;
}

}

extern "C" {
int snd_seq_open(snd_seq_t** handle, const char*, int, int)
{
    auto* client = new Client;
    const std::lock_guard guard(s_lock);
    s_clients.push_back(client);
    *handle = reinterpret_cast<snd_seq_t*>(client);
    return 0;
}
int snd_seq_close(snd_seq_t* handle)
{
    const std::lock_guard guard(s_lock);
    std::erase(s_clients, &Get(handle));
    close(Get(handle).wake);
    delete &Get(handle);
    return 0;
}
int snd_seq_set_client_name(snd_seq_t*, const char*) { return 0; }
int snd_seq_set_client_pool_output(snd_seq_t*, std::size_t) { return 0; }
int snd_seq_create_simple_port(snd_seq_t*, const char*, unsigned, unsigned) { return 0; }
int snd_seq_connect_from(snd_seq_t* handle, int, int client, int)
{
    const std::lock_guard guard(s_lock);
    Get(handle).source = client;
    return client == SND_SEQ_CLIENT_SYSTEM || s_instruments.contains(client) ? 0 : -ENOENT;
}
int snd_seq_connect_to(snd_seq_t* handle, int, int client, int)
{
    const std::lock_guard guard(s_lock);
    Get(handle).target = client;
    return s_instruments.contains(client) ? 0 : -ENOENT;
}
int snd_seq_poll_descriptors_count(snd_seq_t*, short) { return 1; }
int snd_seq_poll_descriptors(snd_seq_t* handle, pollfd* files, unsigned, short events)
{
    *files = { Get(handle).wake, events, 0 };
    return 1;
}
int snd_seq_event_input(snd_seq_t* handle, snd_seq_event_t** event)
{
    const std::lock_guard guard(s_lock);
    Client& client = Get(handle);
    if (client.events.empty()) {
        eventfd_t woken = 0;
        eventfd_read(client.wake, &woken);
        return -EAGAIN;
    }
    client.current = client.events.front();
    client.events.pop_front();
    *event = &client.current;
    return 1;
}
int snd_seq_event_output_direct(snd_seq_t* handle, snd_seq_event_t* event)
{
    const std::lock_guard guard(s_lock);
    if (s_instruments.contains(Get(handle).target))
        s_heard[Get(handle).target].push_back(event->data.note.note);
    return 1;
}
int snd_seq_query_next_client(snd_seq_t*, snd_seq_client_info_t* client)
{
    int next = -1;
    {
        const std::lock_guard guard(s_lock);
        const auto found = s_instruments.upper_bound(snd_seq_client_info_get_client(client));
        if (found != s_instruments.end())
            next = found->first;
    }
    return Describe(next, client);
}
int snd_seq_query_next_port(snd_seq_t*, snd_seq_port_info_t* port)
{
    return snd_seq_port_info_get_port(port) == 0
               ? -ENOENT
               : Describe(snd_seq_port_info_get_client(port), port);
}
int snd_seq_get_any_client_info(snd_seq_t*, int number, snd_seq_client_info_t* client)
{
    return Describe(number, client);
}
int snd_seq_get_any_port_info(snd_seq_t*, int number, int, snd_seq_port_info_t* port)
{
    return Describe(number, port);
}
}

namespace {

constexpr std::uint32_t MiddleC = 0x503C90;

std::vector<std::string> Names(const std::vector<MidiPortInfo>& ports)
{
    std::vector<std::string> names;
    for (const MidiPortInfo& port : ports)
        names.push_back(port.name);
    return names;
}

template <class Condition>
bool WaitFor(Condition isTrue)
{
    for (int i = 0; i < 5000; ++i) {
        if (isTrue())
            return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return false;
}

}

TEST(SequencerPorts, InstrumentsPlayAndAreHeard)
{
    PlugIn(20, "Stage piano");
    PlugIn(24, "Keys");
    PlugIn(28, "Keys");
    FindMidiPorts({});
    const std::vector<std::string> instruments{ "Stage piano MIDI 1", "Keys MIDI 1",
                                                "Keys MIDI 1 2" };
    EXPECT_EQ(Names(ListMidiInputs()), instruments);

    const MidiHandle output = OpenMidiOutput("Keys MIDI 1 2");
    SendMidiMessage(output, MiddleC);
    EXPECT_EQ(s_heard[28], std::vector{ 60 });

    std::atomic<std::uint32_t> played = 0;
    const MidiHandle input =
        OpenMidiInput("Stage piano MIDI 1", [&](std::uint32_t message) { played = message; });
    snd_seq_event_t key{};
    snd_seq_ev_set_noteon(&key, 0, 60, 80);
    Send(20, key);
    EXPECT_TRUE(WaitFor([&] { return played == MiddleC; })) << std::hex << played;
    CloseMidiPort(input);
    CloseMidiPort(output);
}

// It comes back under another number.
TEST(SequencerPorts, TellWhenAnInstrumentIsBack)
{
    int told = 0;
    const WindowHandle window = RegisterWindow([&](unsigned, std::intptr_t, std::intptr_t) {
        ++told;
        return std::intptr_t{ 0 };
    });
    WatchForInstruments(window);
    PlugIn(20, "Stage piano");
    EXPECT_TRUE(WaitFor([&] { return DispatchPostedMessage(); }));
    FindMidiPorts({});
    const MidiHandle before = OpenMidiOutput("Stage piano MIDI 1");
    PlugOut(20);
    SendMidiMessage(before, MiddleC); // nobody is there

    PlugIn(32, "Stage piano");
    EXPECT_TRUE(WaitFor([&] { return DispatchPostedMessage(); }));
    EXPECT_EQ(told, 2);
    FindMidiPorts({});
    const MidiHandle after = OpenMidiOutput("Stage piano MIDI 1");
    SendMidiMessage(after, MiddleC);
    EXPECT_EQ(s_heard[32], std::vector{ 60 });
    WatchForInstruments(0);
    UnregisterWindow(window);
    CloseMidiPort(before);
    CloseMidiPort(after);
}
