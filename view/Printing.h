#pragma once
#include <string>

class QWidget;

namespace NE {
class CSong;
}

// Prints the current part of a song, laid out for its sheets whatever a window shows. The answers
// tell the truth: false when not every page came out.

// Asks for printer, pages and copies first.
void PrintWithDialog(NE::CSong& song, QWidget* parent);
// Without asking. No name: the system's own printer. The printer "PDF" writes the file.
bool PrintSong(NE::CSong& song, const std::string& printer, const std::string& file,
               std::string& error);
