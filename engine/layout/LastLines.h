#pragma once
#include <map>

namespace NE {
class CScore;

// The lines of a piece are filled one after the other, so the last line may hold a single measure,
// alone on a page. PlanLastLines looks at a score that is laid out to the end and rebalances its
// last lines: a little tighter, with one line less, or else looser, with lines of similar length.
//
// The plan maps the first measure of each line that must be rebuilt to its last measure. It is
// empty if nothing needs to change.
using CLinePlan = std::map<int, int>;
CLinePlan PlanLastLines(const CScore& score);
}
