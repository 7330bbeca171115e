#include "platform/midi/Synthesizer.h"

#include "platform/core/PriorityMutex.h"
#include "platform/midi/Limiter.h"
#include "platform/midi/SoundCard.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <deque>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <thread>

#include <dlfcn.h>
#include <fluidsynth.h>

namespace {

constexpr int SampleRate = 44100;
constexpr double Gain = 1; // so that a piano alone can be heard well; loud bands are limited

std::string FindSoundFont(const std::string& chosen)
{
    for (const std::string& path : { chosen, std::string("/usr/share/sounds/sf2/default-GM.sf2"),
                                     std::string("/usr/share/sounds/sf3/default-GM.sf3"),
                                     std::string("/usr/share/sounds/sf2/TimGM6mb.sf2"),
                                     std::string("/usr/share/sounds/sf2/FluidR3_GM.sf2"),
                                     std::string("/usr/share/soundfonts/default.sf2") }) {
        std::error_code error;
        if (!path.empty() && std::filesystem::exists(path, error))
            return path;
    }
    return {};
}

#define LIBRARY_FUNCTIONS                                                                          \
    FUNCTION(fluid_set_log_function)                                                               \
    FUNCTION(new_fluid_settings)                                                                   \
    FUNCTION(fluid_settings_setnum)                                                                \
    FUNCTION(fluid_settings_setstr)                                                                \
    FUNCTION(new_fluid_synth)                                                                      \
    FUNCTION(fluid_synth_sfload)                                                                   \
    FUNCTION(delete_fluid_synth)                                                                   \
    FUNCTION(delete_fluid_settings)                                                                \
    FUNCTION(fluid_synth_noteoff)                                                                  \
    FUNCTION(fluid_synth_noteon)                                                                   \
    FUNCTION(fluid_synth_key_pressure)                                                             \
    FUNCTION(fluid_synth_cc)                                                                       \
    FUNCTION(fluid_synth_program_change)                                                           \
    FUNCTION(fluid_synth_channel_pressure)                                                         \
    FUNCTION(fluid_synth_pitch_bend)                                                               \
    FUNCTION(fluid_synth_sysex)                                                                    \
    FUNCTION(fluid_synth_all_sounds_off)                                                           \
    FUNCTION(delete_fluid_audio_driver)                                                            \
    FUNCTION(new_fluid_audio_driver)                                                               \
    FUNCTION(new_fluid_audio_driver2)                                                              \
    FUNCTION(fluid_synth_write_float)

// FluidSynth brings some forty other libraries with it. It is loaded when first an instrument opens, so
// that a program which plays nothing starts without them.
struct Library
{
    Library()
    {
        void* const file = dlopen("libfluidsynth.so.3", RTLD_NOW | RTLD_LOCAL);
        isThere = file;
#define FUNCTION(name)                                                                             \
    name = file ? reinterpret_cast<decltype(name)>(dlsym(file, #name)) : nullptr;                  \
    isThere = isThere && name;
        LIBRARY_FUNCTIONS
#undef FUNCTION
    }

    bool isThere;
#define FUNCTION(name) decltype(&::name) name;
    LIBRARY_FUNCTIONS
#undef FUNCTION
};

const Library& TheLibrary()
{
    static const Library library; // stays loaded: its threads may outlive an instrument
    return library;
}

// The library's synthesizer with its settings; silent without the library.
class CFluid
{
public:
    explicit CFluid(const std::string& soundFont, int sampleRate = SampleRate)
    {
        if (!library.isThere)
            return;
        for (const int level : { FLUID_PANIC, FLUID_ERR, FLUID_WARN, FLUID_INFO, FLUID_DBG })
            library.fluid_set_log_function(level, nullptr, nullptr);
        settings = library.new_fluid_settings();
        library.fluid_settings_setnum(settings, "synth.sample-rate", sampleRate);
        library.fluid_settings_setnum(settings, "synth.gain", Gain);
        // Channel 10 stays with the drums, whatever bank is chosen.
        library.fluid_settings_setstr(settings, "synth.midi-bank-select", "gs");
        synth = library.new_fluid_synth(settings);
        const std::string file = FindSoundFont(soundFont);
        hasSounds =
            synth && !file.empty() && library.fluid_synth_sfload(synth, file.c_str(), 1) >= 0;
    }
    ~CFluid()
    {
        if (!library.isThere)
            return;
        library.delete_fluid_synth(synth);
        library.delete_fluid_settings(settings);
    }
    CFluid(const CFluid&) = delete;
    CFluid& operator=(const CFluid&) = delete;

    void Send(std::uint32_t message) const
    {
        if (!synth)
            return;
        const int channel = message & 15;
        const int data1 = message >> 8 & 0x7F, data2 = message >> 16 & 0x7F;
        switch (message & 0xF0) {
        case 0x80: library.fluid_synth_noteoff(synth, channel, data1); break;
        case 0x90:
            if (data2)
                library.fluid_synth_noteon(synth, channel, data1, data2);
            else
                library.fluid_synth_noteoff(synth, channel, data1);
            break;
        case 0xA0: library.fluid_synth_key_pressure(synth, channel, data1, data2); break;
        case 0xB0: library.fluid_synth_cc(synth, channel, data1, data2); break;
        case 0xC0: library.fluid_synth_program_change(synth, channel, data1); break;
        case 0xD0: library.fluid_synth_channel_pressure(synth, channel, data1); break;
        case 0xE0: library.fluid_synth_pitch_bend(synth, channel, data1 | data2 << 7); break;
        default: break;
        }
    }
    // The library takes them without the first and the last byte.
    void SendSysEx(const std::uint8_t* data, std::size_t size) const
    {
        if (synth && size > 2 && data[0] == 0xF0 && data[size - 1] == 0xF7)
            library.fluid_synth_sysex(synth, reinterpret_cast<const char*>(data + 1),
                                      static_cast<int>(size - 2), nullptr, nullptr, nullptr, 0);
    }
    void Silence() const
    {
        if (synth)
            library.fluid_synth_all_sounds_off(synth, -1);
    }
    // Makes the sound that follows.
    CLimiter::Block RenderBlock()
    {
        CLimiter::Block next{};
        if (synth)
            library.fluid_synth_write_float(synth, CLimiter::BlockSize, next.data(), 0, 2,
                                            next.data(), 1, 2);
        return m_limiter.Process(next);
    }
    // The same in any number of frames, one channel in each array.
    void Render(float* left, float* right, int count)
    {
        for (int i = 0; i < count; ++i, ++m_rendered) {
            if (m_rendered == CLimiter::BlockSize) {
                m_block = RenderBlock();
                m_rendered = 0;
            }
            left[i] = m_block[2 * m_rendered];
            right[i] = m_block[2 * m_rendered + 1];
        }
    }

    const Library& library = TheLibrary();
    fluid_settings_t* settings = nullptr;
    fluid_synth_t* synth = nullptr;
    bool hasSounds = false;

private:
    CLimiter m_limiter;
    CLimiter::Block m_block{};
    int m_rendered = CLimiter::BlockSize; // frames of m_block
};

std::atomic<const char*> s_problem = nullptr;
std::atomic<bool> s_isSilent = false;

const char* FindProblem(const CFluid& fluid)
{
    if (!fluid.library.isThere)
        return "Nothing can be heard, because the library that makes the sound is missing. Install "
               "the package libfluidsynth3 and start the program again.";
    if (!fluid.hasSounds)
        return "Nothing can be heard, because there is no sound font. Install the package "
               "timgm6mb-soundfont and start the program again.";
    return nullptr;
}

// Reads its sounds and then plays. Each message is heard equally long after it was sent, however unevenly the
// sound server asks for sound.
class CSynthesizerPlayer
{
public:
    using Message = std::function<void(const CFluid&)>;

    void Add(Message message)
    {
        {
            const std::lock_guard guard(m_lock);
            m_messages.emplace_back(Clock::now(), std::move(message));
        }
        m_changed.notify_one();
    }
    void Close()
    {
        {
            const std::lock_guard guard(m_lock);
            m_closing = true;
        }
        m_changed.notify_one();
    }
    void Run(const std::string& soundFont)
    {
        CFluid fluid(soundFont, CSoundCard::SampleRate);
        s_problem = FindProblem(fluid);
        AskForPriority();
        CSoundCard card;
        s_isSilent = !card.Open();
        int silence = LongSilence; // frames since something could be heard
        std::vector<float> samples;
        while (!m_closing || silence < CSoundCard::BufferSize) {
            if (silence >= LongSilence) {
                card.Rest();
                const auto isWanted = [this] { return m_closing || !m_messages.empty(); };
                std::unique_lock<std::mutex> lock(m_lock);
                if (!m_changed.wait_for(lock, TimeOf(25 * Second), isWanted)) {
                    lock.unlock(); // the server may let us wait
                    card.Sleep();
                    lock.lock();
                    m_changed.wait(lock, isWanted);
                }
                silence = m_closing ? LongSilence : 0;
                continue;
            }
            const int room = WaitForRoom(card);
            Clock::time_point time = Clock::now() - TimeOf(room);
            samples.clear();
            for (int left = room; left >= CLimiter::BlockSize; left -= CLimiter::BlockSize) {
                while (const Message message = TakeMessage(time))
                    message(fluid);
                const CLimiter::Block block = Fade(fluid.RenderBlock());
                samples.insert(samples.end(), block.begin(), block.end());
                time += TimeOf(CLimiter::BlockSize);
                silence = IsSilent(block) ? silence + CLimiter::BlockSize : 0;
            }
            card.Play(samples);
        }
    }

private:
    using Clock = std::chrono::steady_clock;
    static constexpr int Second = CSoundCard::SampleRate; // in frames
    static constexpr int LongSilence = 5 * Second;

    static Clock::duration TimeOf(int frames)
    {
        return std::chrono::nanoseconds(std::int64_t{ 1'000'000'000 } * frames / Second);
    }

    // Returns null when none is left that was sent before.
    Message TakeMessage(Clock::time_point sentBefore)
    {
        const std::lock_guard guard(m_lock);
        if (m_messages.empty() || m_messages.front().first > sentBefore)
            return nullptr;
        Message message = std::move(m_messages.front().second);
        m_messages.pop_front();
        return message;
    }

    // Returns how many frames are wanted now.
    int WaitForRoom(CSoundCard& card)
    {
        int room = card.WaitForRoom();
        if (room == CSoundCard::Gone && card.Open())
            room = card.WaitForRoom();
        s_isSilent = room == CSoundCard::Gone;
        if (!s_isSilent)
            return room;
        // The music goes on unheard. Perhaps a sound server comes.
        std::unique_lock<std::mutex> lock(m_lock);
        m_changed.wait_for(lock, TimeOf(Second), [this] { return m_closing.load(); });
        return Second;
    }

    // The last sound would crack if it were cut off.
    CLimiter::Block Fade(CLimiter::Block block)
    {
        constexpr float step = 1.0F / 1024; // over some 20 ms
        for (std::size_t i = 0; m_closing && i < block.size(); ++i) {
            block[i] *= m_volume;
            m_volume = std::max(m_volume - step / 2, 0.0F);
        }
        return block;
    }
    static bool IsSilent(const CLimiter::Block& block)
    {
        constexpr float inaudible = 1e-4F;
        return std::all_of(block.begin(), block.end(),
                           [](float sample) { return std::abs(sample) < inaudible; });
    }

    CPriorityMutex m_lock;
    std::condition_variable m_changed;
    std::deque<std::pair<Clock::time_point, Message>> m_messages;
    std::atomic<bool> m_closing = false;
    float m_volume = 1;
};

// Plays on a thread of its own. A sound server that hangs may hold that thread for ever, but not the program.
class CSynthesizerOutput : public CMidiOutput
{
public:
    explicit CSynthesizerOutput(const std::string& soundFont)
    {
        std::packaged_task<void()> play([player = m_player, soundFont] { player->Run(soundFont); });
        m_end = play.get_future();
        m_thread = std::thread(std::move(play));
    }
    ~CSynthesizerOutput() override
    {
        m_player->Close();
        if (m_end.wait_for(std::chrono::seconds(2)) == std::future_status::ready)
            m_thread.join();
        else
            m_thread.detach();
    }

    void Send(std::uint32_t message) override
    {
        m_player->Add([message](const CFluid& fluid) { fluid.Send(message); });
    }
    void SendSysEx(const std::uint8_t* data, std::size_t size) override
    {
        m_player->Add([bytes = std::vector(data, data + size)](const CFluid& fluid) {
            fluid.SendSysEx(bytes.data(), bytes.size());
        });
    }
    void Silence() override
    {
        m_player->Add([](const CFluid& fluid) { fluid.Silence(); });
    }

private:
    const std::shared_ptr<CSynthesizerPlayer> m_player = std::make_shared<CSynthesizerPlayer>();
    std::future<void> m_end;
    std::thread m_thread;
};

// The same through a driver of the library that the user has named.
class CDriverOutput : public CMidiOutput
{
public:
    explicit CDriverOutput(const SynthesizerSettings& settings)
        : m_loader([this, settings] { Load(settings); })
    {
    }
    ~CDriverOutput() override
    {
        m_loader.join();
        if (m_driver)
            TheLibrary().delete_fluid_audio_driver(m_driver);
    }

    void Send(std::uint32_t message) override
    {
        const std::lock_guard guard(m_lock);
        if (m_fluid)
            m_fluid->Send(message);
        else
            m_waiting.push_back(message);
    }
    void SendSysEx(const std::uint8_t* data, std::size_t size) override
    {
        const std::lock_guard guard(m_lock);
        if (m_fluid)
            m_fluid->SendSysEx(data, size);
    }
    void Silence() override
    {
        const std::lock_guard guard(m_lock);
        if (m_fluid)
            m_fluid->Silence();
    }

private:
    void Load(const SynthesizerSettings& chosen)
    {
        auto fluid = std::make_unique<CFluid>(chosen.soundFont);
        if (fluid->synth)
            fluid->library.fluid_settings_setstr(fluid->settings, "audio.driver",
                                                 chosen.audioDriver.c_str());
        if (fluid->synth) // none without a sound card
            m_driver = fluid->library.new_fluid_audio_driver2(fluid->settings, Render, fluid.get());
        if (fluid->synth && !m_driver) // some drivers ask nobody but the library
            m_driver = fluid->library.new_fluid_audio_driver(fluid->settings, fluid->synth);
        s_problem = FindProblem(*fluid);
        s_isSilent = !m_driver;
        const std::lock_guard guard(m_lock);
        for (const std::uint32_t message : m_waiting)
            fluid->Send(message);
        m_waiting.clear();
        m_fluid = std::move(fluid);
    }

    // Called by the sound card's driver.
    static int Render(void* fluid, int count, int, float**, int, float** out)
    {
        static_cast<CFluid*>(fluid)->Render(out[0], out[1], count);
        return FLUID_OK;
    }

    std::mutex m_lock;
    std::unique_ptr<CFluid> m_fluid; // null while it loads
    std::vector<std::uint32_t> m_waiting;
    fluid_audio_driver_t* m_driver = nullptr;
    std::thread m_loader;
};

}

// ---- Into a file --------------------------------------------------------------------------------
struct CWaveRecorder::Synthesizer
{
    Synthesizer(const std::string& path, const std::string& soundFont)
        : fluid(soundFont), file(path, std::ios::binary | std::ios::trunc)
    {
        WriteHeader();
    }

    // The port's view of it.
    struct Output : CMidiOutput
    {
        explicit Output(std::shared_ptr<Synthesizer> all) : all(std::move(all)) {}
        void Send(std::uint32_t message) override { all->fluid.Send(message); }
        void SendSysEx(const std::uint8_t* data, std::size_t size) override
        {
            all->fluid.SendSysEx(data, size);
        }
        void Silence() override { all->fluid.Silence(); }

        std::shared_ptr<Synthesizer> all;
    };

    // With the sizes as they are now.
    void WriteHeader()
    {
        constexpr std::uint32_t frameSize = 4, format = 16;
        const std::uint32_t bytes = static_cast<std::uint32_t>(frames) * frameSize;
        auto number = [this](std::uint32_t value, int size) {
            for (int i = 0; i < size; ++i)
                file.put(static_cast<char>(value >> 8 * i));
        };
        file.seekp(0);
        file << "RIFF";
        number(bytes + 36, 4);
        file << "WAVEfmt ";
        number(format, 4);
        number(1, 2); // plain samples
        number(2, 2); // channels
        number(SampleRate, 4);
        number(SampleRate * frameSize, 4);
        number(frameSize, 2);
        number(16, 2);
        file << "data";
        number(bytes, 4);
        file.seekp(0, std::ios::end);
    }

    void Record(std::int64_t microseconds)
    {
        time += std::max<std::int64_t>(microseconds, 0);
        constexpr float Loudest = 32767;
        std::array<float, 1024> left, right;
        std::array<std::int16_t, 2 * 1024> samples{};
        for (const std::int64_t end = time * SampleRate / 1'000'000; frames < end;) {
            const int count = static_cast<int>(std::min<std::int64_t>(end - frames, 1024));
            fluid.Render(left.data(), right.data(), count);
            for (std::size_t i = 0; i < static_cast<std::size_t>(count); ++i) {
                samples[2 * i] = static_cast<std::int16_t>(std::lround(left[i] * Loudest));
                samples[2 * i + 1] = static_cast<std::int16_t>(std::lround(right[i] * Loudest));
            }
            file.write(reinterpret_cast<const char*>(samples.data()), count * 4);
            frames += count;
        }
    }

    CFluid fluid;
    std::ofstream file;
    std::int64_t frames = 0;
    std::int64_t time = 0; // microseconds
};

namespace {

// Writes as time goes by, so that the file has each message where it came.
class CWaveOutput : public CMidiOutput
{
public:
    explicit CWaveOutput(const SynthesizerSettings& settings)
        : m_recorder(settings.audioFile, settings.soundFont), m_start(Clock::now()),
          m_thread([this] { KeepUp(); })
    {
    }
    ~CWaveOutput() override
    {
        {
            const std::lock_guard guard(m_lock);
            m_closing = true;
        }
        m_closed.notify_one();
        m_thread.join();
        m_recorder.WriteHeader();
    }

    void Send(std::uint32_t message) override
    {
        const std::lock_guard guard(m_lock);
        RecordToNow();
        m_recorder.fluid.Send(message);
    }
    void SendSysEx(const std::uint8_t* data, std::size_t size) override
    {
        const std::lock_guard guard(m_lock);
        m_recorder.fluid.SendSysEx(data, size);
    }
    void Silence() override
    {
        const std::lock_guard guard(m_lock);
        m_recorder.fluid.Silence();
    }

private:
    using Clock = std::chrono::steady_clock;

    void RecordToNow()
    {
        using namespace std::chrono;
        m_recorder.Record(duration_cast<microseconds>(Clock::now() - m_start).count() -
                          m_recorder.time);
    }
    void KeepUp()
    {
        std::unique_lock lock(m_lock);
        while (!m_closing) {
            m_closed.wait_for(lock, std::chrono::milliseconds(10));
            RecordToNow();
        }
    }

    std::mutex m_lock;
    std::condition_variable m_closed;
    bool m_closing = false;
    CWaveRecorder::Synthesizer m_recorder;
    Clock::time_point m_start;
    std::thread m_thread;
};

}

CWaveRecorder::CWaveRecorder(const std::string& path, const std::string& soundFont)
    : m_synthesizer(std::make_shared<Synthesizer>(path, soundFont))
{
    if (!m_synthesizer->fluid.library.isThere)
        throw std::runtime_error(
            "The library libfluidsynth, which makes the sound, is not installed");
    if (!m_synthesizer->fluid.hasSounds)
        throw std::runtime_error("There is no sound font to play with");
    if (!m_synthesizer->file)
        throw std::runtime_error(path + " cannot be written");
    AddMidiOutput({ PortName, true }, [synthesizer = m_synthesizer] {
        return std::make_unique<Synthesizer::Output>(synthesizer);
    });
}

CWaveRecorder::~CWaveRecorder() { RemoveMidiPort(PortName); }

void CWaveRecorder::Record(std::int64_t microseconds) { m_synthesizer->Record(microseconds); }

void CWaveRecorder::Close()
{
    m_synthesizer->WriteHeader();
    m_synthesizer->file.close();
    if (!m_synthesizer->file)
        throw std::runtime_error("The sound file was not written completely");
}

const char* FindSynthesizerProblem() { return s_problem; }

bool IsSynthesizerSilent() { return !s_problem && s_isSilent; }

// ---- Opening ------------------------------------------------------------------------------------
std::unique_ptr<CMidiOutput> OpenSynthesizer(const SynthesizerSettings& settings)
{
    if (settings.audioDriver == "file")
        return std::make_unique<CWaveOutput>(settings);
    if (!settings.audioDriver.empty())
        return std::make_unique<CDriverOutput>(settings);
    return std::make_unique<CSynthesizerOutput>(settings.soundFont);
}
