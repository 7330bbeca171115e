#pragma once
#include <map>

namespace NE {
class CScore;

// The lines of a piece are filled one after the other, so its last one may hold a single measure, alone
// on a page. PlanLastLines looks at a score that is laid out to the end and says how its last lines share
// the music better: a little closer, with one line less, or else wider, with lines of like length.
//
// Gives the last measure of each line that is to be made anew, by its first; nothing when all is well.
using CLinePlan = std::map<int, int>;
CLinePlan PlanLastLines(const CScore& score);
}
