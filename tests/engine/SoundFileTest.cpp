// What is really heard: songs are played into a WAV file, and their pitches found in the sound again.
#include "engine/playback/PlaybackContext.h"
#include "engine/playback/devices/MidiDeviceConfigManager.h"
#include "platform/core/File.h"
#include "platform/midi/Limiter.h"
#include "platform/midi/Synthesizer.h"
#include "tests/TemporaryPath.h"
#include "tests/engine/Music.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <numbers>

using namespace NE;

namespace {

constexpr double SampleRate = 44100;
const std::string File = TemporaryPath("SoundFileTest.wav");

std::vector<double> PlayIntoFile(CSong& song, double speed)
{
    CWaveRecorder recorder(File);
    const auto midi = CMidiDeviceConfigManager::Create();
    CMidiDeviceConfig& config = *midi->CreateConfig("Sound", false, true);
    config.OpenPorts();
    bool ended = false;
    CPlaybackContext run(song, config, { .speed = speed },
                         [&](const auto& notice) { ended |= notice == CPlaybackPerformer::Ended; });
    run.PrepareAll();
    for (CPlaybackPerformer::Time now = 0; !ended;) {
        const CPlaybackPerformer::Time next = run.GetPerformer().Play(now);
        if (!ended)
            recorder.Record(next - now);
        now = next;
    }
    recorder.Close();

    constexpr std::size_t header = 44, frame = 4;
    const std::vector<std::uint8_t> bytes = ReadFile(File);
    std::vector<double> sound;
    for (std::size_t i = header; i + frame <= bytes.size(); i += frame) // the left side will do
        sound.push_back(static_cast<std::int16_t>(bytes[i] | bytes[i + 1] << 8));
    std::filesystem::remove(File);
    return sound;
}

double Strength(const std::vector<double>& sound, double from, double to, int pitch)
{
    const double step = 2 * std::numbers::pi * 440 * std::exp2((pitch - 69) / 12.0) / SampleRate;
    double real = 0, imaginary = 0;
    const auto end = std::min(static_cast<std::size_t>(to * SampleRate), sound.size());
    for (auto i = static_cast<std::size_t>(from * SampleRate); i < end; ++i) {
        real += sound[i] * std::cos(step * static_cast<double>(i));
        imaginary += sound[i] * std::sin(step * static_cast<double>(i));
    }
    return std::hypot(real, imaginary);
}

// One letter for each measure of so many seconds.
std::string Melody(const std::vector<double>& sound, double measure)
{
    const std::vector<std::pair<char, int>> scale = { { 'c', 60 }, { 'd', 62 }, { 'e', 64 },
                                                      { 'f', 65 }, { 'g', 67 }, { 'a', 69 },
                                                      { 'b', 71 } };
    std::string melody;
    const double length = static_cast<double>(sound.size()) / SampleRate;
    for (double start = 0; start + measure / 2 < length; start += measure) {
        char loudest = '-';
        double most = 0;
        for (const auto& [letter, pitch] : scale) {
            const double strength =
                Strength(sound, start + 0.2 * measure, start + 0.9 * measure, pitch);
            if (strength > most) {
                most = strength;
                loudest = letter;
            }
        }
        melody += loudest;
    }
    return melody;
}

}

// A loud second is turned down before it is distorted; soft music stays as it is, before and long after.
TEST(Limiter, TurnsOnlyLoudMusicDown)
{
    CLimiter limiter;
    float peaks[3] = {}; // of what comes out
    for (const int part : { 0, 1, 2 }) {
        for (int i = 0; i < 3000; ++i) {
            CLimiter::Block block;
            for (std::size_t at = 0; at < block.size(); ++at)
                block[at] = (part == 1 ? 3.0F : 0.25F) * std::sin(0.03F * static_cast<float>(at));
            for (const float sample : limiter.Process(block))
                peaks[part] = i > 1 && (part < 2 || i > 2900)
                                  ? std::max(peaks[part], std::abs(sample))
                                  : peaks[part];
        }
    }
    EXPECT_NEAR(peaks[0], 0.25F, 0.001F);
    EXPECT_NEAR(peaks[1], 0.98F, 0.01F);
    EXPECT_NEAR(peaks[2], 0.25F, 0.001F);
}

TEST(SoundFile, HasRepeatsAndEndingsInTheirOrder)
{
    Music music("1c | 1d | 1e | 1f | 1g | 1a | 1b", CommonTime, 0, 7);
    CConductor& conductor = *music.song.GetConductor();
    conductor.SetRepeatStart(1, true);
    conductor.SetEnding(2, 1, 1, 0);
    conductor.SetRepeatEnd(2, true);
    conductor.SetEnding(3, 2, 1, 0);
    const auto goOn = [&](int measure, int pass, int target) {
        conductor.SetBranchInstruction(nullptr, BranchList::InEffect, measure, pass, target, {});
    };
    goOn(6, 1, 0); // da capo
    goOn(1, 3, 3); // without the repeat
    goOn(4, 2, CBranchInstruction::EndOfSong);
    EXPECT_EQ(Melody(PlayIntoFile(music.song, 4), 0.5), "cdedfgabcdfg");
}
