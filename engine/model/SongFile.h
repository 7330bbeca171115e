#pragma once
#include "engine/model/Song.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace NE {

// Song files ("*.qsf"). If loading fails, it returns null with the reason in `error`, and changes
// nothing. If only the song's comments were lost, it returns the song and sets `error` as well.
//
//     auto song = LoadFromFile(path, host, &undo, error);
//     SaveSongFile(*song, path, error);        the old file stays until the new one is complete
//
// A file holds the song as one graph of objects (platform/core/Archive.h). The records of the objects
// are frozen, since programs elsewhere read them: never add, drop, widen or reorder a field, nor give a
// class another name, nor write an object of a new class among them. New data ("additions") follows
// the graph, each item with its name and length, and readers skip what they do not know. To save
// something new, add a row to the table of additions in SongFile.cpp; for a mark at a place of a
// track, see CRuntimeClass::Addition (a new class) and CTrackMeasureSliceEngrave::SerializeAddition
// (a new field).

// The error texts for a file of a newer version, and where there is no memory to read it, so that callers can
// recognise them.
extern const char MadeByNewerProgram[], NotEnoughMemory[];

using SongPtr = std::unique_ptr<CSong>;

SongPtr LoadFromFile(const std::string& path, CSongHost host, CUndoManager* undo,
                     std::string& error);
SongPtr LoadFromMemory(const void* data, std::size_t size, CSongHost host, CUndoManager* undo,
                       std::string& error);

// The bytes of the song's file; an older version only for tests.
std::vector<std::uint8_t> SongToBytes(CSong& song, int version = CSong::FileVersion);
// The bytes are read back first. When they do not load, the old file stays, the bytes go into a file
// beside it, and the error says so.
bool SaveSongFile(CSong& song, const std::string& path, std::string& error);
}
