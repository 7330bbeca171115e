#pragma once
#include <string>
#include <vector>

class QWidget;

namespace NE {
class CSong;
class CStaffArrangement;
}

// Prints the current part of a song, laid out for its sheets whatever a window shows. The answers
// tell the truth: false when not every page came out.

// Asks for printer, pages and copies first.
void PrintWithDialog(NE::CSong& song, QWidget* parent);
// One after the other; asks once.
void PrintParts(NE::CSong& song, const std::vector<NE::CStaffArrangement*>& parts, QWidget* parent);
// Without asking. No name: the system's own printer. The printer "PDF" writes the file.
bool PrintSong(NE::CSong& song, const std::string& printer, const std::string& file,
               std::string& error);
