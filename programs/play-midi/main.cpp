// play-midi FILE.mid OUT.wav: a MIDI file as the program plays it, written as sound. For developers, and
// to measure what is heard.
#include "engine/model/Song.h"
#include "engine/model/values/Error.h"
#include "engine/playback/PlaybackContext.h"
#include "engine/playback/devices/MidiDeviceConfigManager.h"
#include "engine/transcribe/FinishImport.h"
#include "engine/transcribe/ImportMidi.h"
#include "engine/transcribe/Transcribe.h"
#include "platform/core/File.h"
#include "platform/midi/Synthesizer.h"

#include <algorithm>
#include <cstdio>
#include <stdexcept>

using namespace NE;

namespace {

void Play(CSong& song, CWaveRecorder& recorder)
{
    const auto midi = CMidiDeviceConfigManager::Create();
    midi->DetectPorts(false);
    CMidiDeviceConfig& config = *midi->CreateConfig("Wave file", false, true);
    config.OpenPorts();

    bool ended = false;
    CPlaybackContext run(song, config, {}, [&ended](const auto& notice) {
        ended |= notice == CPlaybackPerformer::Ended;
    });
    run.PrepareAll();
    for (CPlaybackPerformer::Time now = 0; !ended;) {
        const CPlaybackPerformer::Time next = run.GetPerformer().Play(now);
        if (next < CPlaybackPerformer::LongAfter)
            recorder.Record(next - now);
        now = next;
    }
    constexpr int lastEcho = 2'000'000;
    recorder.Record(lastEcho);
}

}

int main(int argc, char** argv)
{
    if (argc != 3) {
        std::fprintf(stderr, "play-midi FILE.mid OUT.wav\n");
        return 2;
    }
    try {
        CSong song({}, nullptr);
        bool karaoke = false;
        CRhythmStyleOptions options("Standard");
        options.splitVoices = true;
        if (!ImportMidiFile(ReadFile(argv[1]), song, nullptr, karaoke) ||
            !TranscribeSong(song, options))
            throw std::runtime_error("The file was not read");
        FinishImport(song);
        CWaveRecorder recorder(argv[2]);
        Play(song, recorder);
        recorder.Close();
        return 0;
    } catch (const CNotationException& refusal) {
        std::fprintf(stderr, "%s\n", refusal.what());
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
    }
    return 1;
}
