#pragma once

namespace NE {
class CSong;
}

// Asks for the sheets of the current part, or of all: paper, orientation, margins. The song changes when
// they are confirmed, and new songs begin with them. False: cancelled.
bool RunPageSetup(NE::CSong& song);
// Asks for the printer, and for paper and orientation of the current part.
void RunPaperSetup(NE::CSong& song);
// Asks for the printer alone, while no song is in front.
void AskForPrinter();
