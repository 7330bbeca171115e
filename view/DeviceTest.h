#pragma once

namespace NE {
class CMidiDevice;
}

// Plays a few measures on one instrument, in a window that closes by itself.
void TestMidiDevice(NE::CMidiDevice& device);
