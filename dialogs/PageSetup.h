#pragma once

namespace NE {
class CSong;
}

// Asks for the sheets of the current part, or of all: paper, orientation, margins. The song changes when
// they are confirmed, and new songs begin with them. False: cancelled.
bool AskForPageSetup(NE::CSong& song);
// Only paper and orientation.
bool AskForPaper(NE::CSong& song);
