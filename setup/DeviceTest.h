#pragma once

namespace NE {
class CMidiDevice;
class CMidiProgram;
}

// Songs that the program writes itself, about one instrument.

// Plays a few measures on one instrument, in a window that closes by itself.
void TestMidiDevice(NE::CMidiDevice& device);

// The drums of a kit as a score, each with its name: at the pitches that play them, or at those that the
// instrument sends when they are struck.
void CreateDrumMapSong(NE::CMidiDevice& device, const NE::CMidiProgram& kit, bool playbackPitches);
