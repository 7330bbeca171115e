#pragma once

namespace NE {
class CMidiSystem;
}

// Commands from the keys of an instrument: while the highest key is held down, other black and white
// keys start and stop the music, change its tempo, or choose what to practise. Which key that is, and
// whether it works at all, stands in the settings.
void ApplyPitchCommands(NE::CMidiSystem& midi);
