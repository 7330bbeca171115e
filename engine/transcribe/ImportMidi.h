#pragma once
#include <cstdint>
#include <vector>

namespace NE {

class CMidiDeviceConfig;
class CSong;

// Fills a new song with the tracks, events and measures of a Standard MIDI File; transcribing it
// (Transcribe.h) is the next step. The configuration may be null. Returns false if the file is
// damaged; the last warning says how, and the song must be discarded.
//
// `karaoke` says whether the file's texts are those of a karaoke file. Unless the caller has set
// it, it is detected here.
bool ImportMidiFile(const std::vector<std::uint8_t>& file, CSong& song,
                    CMidiDeviceConfig* configuration, bool& karaoke);

}
