#pragma once
#include "engine/model/Song.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace NE {

// Song files ("*.qsf"). Loading returns null when there is no song to be had, with the reason in error;
// everything else stays as it was then. A song whose comments were lost comes with an error as well.
//
//     auto song = LoadFromFile(path, host, &undo, error);
//     SaveSongFile(*song, path, error);        the old file stays until the new one is complete
//
// A file holds the song as one graph of objects (platform/core/Archive.h). The records of the objects
// are frozen, since programs elsewhere read them: never add, drop, widen or reorder a field, nor give a
// class another name, nor write an object of a new class among them. What songs gain stands behind the
// graph, each thing by name and length, and readers pass over what they do not know. To keep something
// new, add a row to the table of additions in SongFile.cpp; for a mark at a place of a track, see
// CRuntimeClass::Addition (a new class) and CTrackMeasureSliceEngrave::SerializeAddition (a new field).

// The error that says so, for callers that know where a newer program is to be had.
extern const char MadeByNewerProgram[];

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
