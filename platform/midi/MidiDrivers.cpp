#include "platform/midi/MidiDrivers.h"

#include <chrono>
#include <cinttypes>
#include <cstdio>
#include <cstdlib>
#include <mutex>

namespace {

class CCaptureOutput : public CMidiOutput
{
public:
    explicit CCaptureOutput(const char* path) : m_file(std::fopen(path, "a")) {}
    ~CCaptureOutput() override
    {
        if (m_file)
            std::fclose(m_file);
    }
    void Send(std::uint32_t message) override
    {
        const std::uint8_t bytes[] = { static_cast<std::uint8_t>(message),
                                       static_cast<std::uint8_t>(message >> 8),
                                       static_cast<std::uint8_t>(message >> 16) };
        SendSysEx(bytes, sizeof bytes);
    }
    void SendSysEx(const std::uint8_t* data, std::size_t size) override
    {
        using namespace std::chrono;
        const std::int64_t time =
            duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
        const std::lock_guard guard(m_lock);
        if (!m_file)
            return;
        std::fprintf(m_file, "%" PRId64, time);
        for (std::size_t i = 0; i < size; ++i)
            std::fprintf(m_file, " %02X", data[i]);
        std::fputc('\n', m_file);
        std::fflush(m_file);
    }
    void Silence() override {}

private:
    std::mutex m_lock;
    std::FILE* m_file;
};

}

void FindMidiPorts(const SynthesizerSettings& settings)
{
    for (const MidiPortInfo& port : ListMidiOutputs())
        RemoveMidiPort(port.name);
    for (const MidiPortInfo& port : ListMidiInputs())
        RemoveMidiPort(port.name);
    if (const char* capture = std::getenv("SOLVIO_MIDI_CAPTURE")) {
        AddMidiOutput({ "Capture", true },
                      [capture] { return std::make_unique<CCaptureOutput>(capture); });
        return;
    }
    // First: it is what plays unless the user chooses something else.
    AddMidiOutput({ SynthesizerPort, true }, [settings] { return OpenSynthesizer(settings); });
    AddSequencerPorts();
}
