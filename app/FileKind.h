#pragma once
#include <string>
#include <string_view>

// A file's kind is told by its first bytes; its name counts only if they are not recognised.
enum class FileKind { Song, Midi, Unknown };
FileKind GetFileKind(const std::string& path);
FileKind GetFileKindOfStart(std::string_view bytes); // 16 are enough

// What a file of that name is written as: MIDI for .mid, .midi, .kar and .rmi, else a song.
bool IsMidiFileName(const std::string& path);
bool IsRiffFileName(const std::string& path); // .rmi: a MIDI file in a wrapper

bool HasKnownExtension(const std::string& path); // of a MIDI file or a song

// Without an extension that the program knows; other dots belong to the name ("Op.28 No.7").
std::string WithoutKnownExtension(const std::string& path);
// A name as typed into a save dialog, with the extension of the kind chosen there: "qsf", "mid",
// "kar", or none. A MIDI name typed while songs are chosen asks for a MIDI file.
std::string WithExtension(const std::string& name, const std::string& chosen);
