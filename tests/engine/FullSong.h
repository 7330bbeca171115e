#pragma once
#include "engine/model/Song.h"

#include <memory>

// A small song that holds one of everything that a song can hold, for tests of files and undo.
std::unique_ptr<NE::CSong> MakeFullSong(CUndoManager* undo = nullptr);
