#pragma once
#include "platform/midi/Synthesizer.h"

// Brings the list of ports (MidiPorts.h) in line with what is there now: the built-in synthesizer, and
// instruments and programs that the system's sequencer knows. Ports that are open stay so.
//
// With SOLVIO_MIDI_CAPTURE=FILE in the environment there is one port alone, "Capture", which writes what
// it gets into the file: microseconds of the monotonic clock and the message's bytes, a line each.
void FindMidiPorts(const SynthesizerSettings& settings);

inline constexpr char SynthesizerPort[] = "Synthesizer";

// Those of the sequencer alone; none where the system has no sequencer.
void AddSequencerPorts();
// The window is told when an instrument is connected. 0: nobody is told any more.
void WatchForInstruments(WindowHandle window);
