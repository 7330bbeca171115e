#pragma once
#include <functional>
#include <string>
#include <vector>

class QWidget;

namespace NE {
class CSong;
class CStaffArrangement;
}

// Prints the current part of a song, laid out for its sheets whatever a window shows. Functions
// that return a bool return false unless every page was printed.

// Asks for printer, pages and copies first.
void PrintScore(NE::CSong& song, QWidget* parent);
// Prints the parts one after the other, with one dialog. The last argument is called when a part
// has become the current one; what it changes holds for the printing only.
void PrintParts(NE::CSong& song, const std::vector<NE::CStaffArrangement*>& parts, QWidget* parent,
                const std::function<void()>& beforeEachPart);
// Without asking. No name: the system's own printer. The printer "PDF" writes the file.
bool PrintSong(NE::CSong& song, const std::string& printer, const std::string& file,
               std::string& error);
