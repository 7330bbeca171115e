#pragma once
#include <vector>

namespace NE {
class CScore;

// Collapses runs of measures in which nobody plays, when the song asks for it: see
// CVerticalMeasure::multiRest. Returns the measures whose run has changed.
std::vector<int> GroupMultiMeasureRests(CScore& score);
}
