#pragma once

namespace NE {
class CMidiDevice;
}

// Asks for the banks of an instrument, and which sounds and drums they have. False: nothing has changed.
bool AskForBanks(NE::CMidiDevice& device);
