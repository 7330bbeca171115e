#pragma once
#include <QBrush>

#include <optional>

// The patterns and the colours that a user is offered for the interior of a cell. No command uses this.
constexpr int GridPatternCount = 41, GridPaletteSize = 20;

// Returns a brush that fills nothing for an index beyond the patterns.
QBrush MakePatternBrush(int index, const QColor& foreground, const QColor& background);
QColor GetPaletteColor(int index);
std::optional<int> FindPaletteColor(const QColor& color); // No command uses this.
