#pragma once
#include "platform/midi/MidiPorts.h"

#include <memory>
#include <string>

// The instrument that is always there: it plays all General MIDI sounds by itself. Without a sound card
// it is silent, and takes messages all the same.

struct SynthesizerSettings
{
    std::string soundFont;   // a file; empty: the one that is installed
    std::string audioDriver; // as the system calls it, or "file"; empty: the usual one
    std::string audioFile;   // WAV, that "file" writes as time goes by
};
// Returns at once, also while the sounds are still being read.
std::unique_ptr<CMidiOutput> OpenSynthesizer(const SynthesizerSettings& settings);

// Returns why the synthesizer cannot sound, as a sentence that tells the user what to do. Returns
// null if nothing is missing, or while the sounds are still being read.
const char* FindSynthesizerProblem();
bool IsSynthesizerSilent(); // only a sound card is missing

// Plays into a WAV file, as fast as the computer can:
//
//     CWaveRecorder recorder("out.wav");            the port "Wave file" is there
//     ... messages to the port ...   recorder.Record(20000);   what sounds in 20 ms
//
// Throws std::runtime_error when there is no sound font or the file cannot be written.
class CWaveRecorder
{
public:
    static constexpr char PortName[] = "Wave file";

    explicit CWaveRecorder(const std::string& path, const std::string& soundFont = {});
    ~CWaveRecorder();
    void Record(std::int64_t microseconds);
    void Close(); // throws when not all was written

    struct Synthesizer;

private:
    std::shared_ptr<Synthesizer> m_synthesizer;
};
