#pragma once
#include "engine/transcribe/MidiTracks.h"

#include <string>

namespace NE {

class CRecordingContext;

// Makes syllables and verses of the text events that hold the words of a MIDI file.
void ImportLyrics(CRecordingContext& context, const MidiTrack& words, bool inUtf8File);

// Returns a text of a MIDI file without the blanks and line breaks at its end.
std::string TrimmedRight(const std::string& text);

}
