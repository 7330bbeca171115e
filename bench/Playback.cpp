// bench_Playback: how soon the big song sounds, from its start and from its middle, and how exactly notes
// are sent while all processors are busy. It listens at a port of its own, against the monotonic clock.
#include "bench/SyntheticSong.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/playback/MidiSystem.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <mutex>
#include <thread>

using namespace NE;

namespace {

using Clock = std::chrono::steady_clock;

double Milliseconds(Clock::duration duration)
{
    return std::chrono::duration<double, std::milli>(duration).count();
}

// When notes came.
class CEar
{
public:
    CEar()
    {
        AddMidiOutput({ "Bench ear", true }, [this] { return std::make_unique<Output>(*this); });
    }

    std::vector<Clock::time_point> TakeNotes()
    {
        const std::lock_guard guard(m_lock);
        return std::exchange(m_notes, {});
    }

private:
    struct Output : CMidiOutput
    {
        explicit Output(CEar& ear) : ear(ear) {}
        void Send(std::uint32_t message) override
        {
            if ((message & 0xF0) != 0x90)
                return;
            const std::lock_guard guard(ear.m_lock);
            ear.m_notes.push_back(Clock::now());
        }
        void SendSysEx(const std::uint8_t*, std::size_t) override {}
        void Silence() override {}
        CEar& ear;
    };
    std::mutex m_lock;
    std::vector<Clock::time_point> m_notes;
};

void PlayFor(std::chrono::milliseconds duration)
{
    for (const auto end = Clock::now() + duration; Clock::now() < end;) {
        if (!DispatchPostedMessage())
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

void MeasureStart(CSong& song, CMidiSystem& midi, CEar& ear, const char* what, int measure)
{
    constexpr int measureLength = 1920;
    const auto start = Clock::now();
    midi.GetPlayer().StartPlayback(song, *midi.GetConfig(),
                                   { .startTick = measure * measureLength });
    const double prepared = Milliseconds(Clock::now() - start);
    PlayFor(std::chrono::milliseconds(500));
    const auto notes = ear.TakeNotes();
    std::printf("%-44s %7.1f ms, first note after %.1f ms\n", what, prepared,
                notes.empty() ? NAN : Milliseconds(notes.front() - start));
    midi.GetPlayer().StopPlayback();
}

// Metronome clicks come at known times: each half second.
void MeasureTimes(CSong& song, CMidiSystem& midi, CEar& ear, const char* what)
{
    for (CTrack* track : song.GetTracks())
        track->SetMute(nullptr, true);
    midi.GetPlayer().StartPlayback(song, *midi.GetConfig(), { .speed = 20, .metronome = true });
    PlayFor(std::chrono::seconds(10));
    midi.GetPlayer().StopPlayback();
    for (CTrack* track : song.GetTracks())
        track->SetMute(nullptr, false);
    const auto notes = ear.TakeNotes();
    constexpr double beat = 500.0 / 20;
    std::vector<double> late;
    double earliest = 0;
    for (std::size_t i = 0; i < notes.size(); ++i) {
        late.push_back(Milliseconds(notes[i] - notes[0]) - static_cast<double>(i) * beat);
        earliest = std::min(earliest, late.back());
    }
    std::sort(late.begin(), late.end());
    const auto at = [&](double part) {
        return late[static_cast<std::size_t>(part * static_cast<double>(late.size() - 1))] -
               earliest;
    };
    std::printf("%-44s %zu clicks: median %.2f ms, 99 %% within %.2f ms, all within %.2f ms\n",
                what, late.size(), at(0.5), at(0.99), at(1));
}

}

int main()
{
    const std::string file = std::filesystem::temp_directory_path() / "bench_Playback.cfg";
    CEar ear;
    CUndoManager undo;
    const auto song = CBigSong::Open(CBigSong::Write(), &undo);
    {
        CMidiSystem midi(file);
        MeasureStart(*song, midi, ear, "start", 0);
        MeasureStart(*song, midi, ear, "start in the middle", CBigSong::Measures / 2);
        MeasureStart(*song, midi, ear, "again", CBigSong::Measures / 2);
        MeasureTimes(*song, midi, ear, "times");

        std::atomic<bool> busy = true;
        std::vector<std::thread> load;
        for (unsigned i = 0; i < std::thread::hardware_concurrency(); ++i)
            load.emplace_back([&busy] {
                while (busy)
                    ;
            });
        MeasureTimes(*song, midi, ear, "times while all processors are busy");
        busy = false;
        for (std::thread& thread : load)
            thread.join();
    }
    std::filesystem::remove(file);
}
