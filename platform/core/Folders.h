#pragma once
#include <string>

// Where the program keeps what it writes for itself: the user's own folders, never beside the
// program. The environment variable SOLVIO_HOME moves all of it, for tests and for a portable copy.
// Paths have no separator at the end; the folders are made when they are first asked for.

std::string ConfigFolder(); // settings
std::string SettingsFile(); // in it
std::string DataFolder();   // devices, bookmarks

// Work that may be in no other file, as "NAME-Recover.qsf". As long as an empty file with one more end lies
// beside it, the program offers to open it at its start.
std::string RecoverFolder();
inline constexpr char RecoverEnd[] = "-Recover.qsf", UnsavedEnd[] = ".unsaved";

// Where the running program lies; only to be read.
std::string ProgramFolder();
