#pragma once
#include <functional>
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
void PrintScore(NE::CSong& song, QWidget* parent);
// One after the other; asks once. The last argument is called when a part has become the current one; what
// it changes holds for the printing only.
void PrintParts(NE::CSong& song, const std::vector<NE::CStaffArrangement*>& parts, QWidget* parent,
                const std::function<void()>& beforeEachPart);
// Without asking. No name: the system's own printer. The printer "PDF" writes the file.
bool PrintSong(NE::CSong& song, const std::string& printer, const std::string& file,
               std::string& error);
