#pragma once
#include "engine/model/Song.h"

#include <memory>

// A small song that holds one of everything that a song can hold, for tests of files and undo.
std::unique_ptr<NE::CSong> MakeFullSong(CUndoManager* undo = nullptr);
// The same with slurs, hairpins, octave lines, pedal marks and free lines in all their variants.
std::unique_ptr<NE::CSong> MakeSongWithLines(CUndoManager* undo = nullptr);
