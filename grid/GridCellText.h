#pragma once
#include "grid/GridStyle.h"

// What is kept in a cell, what it shows and what the user edits can be three texts: "45000.5", "15-Mar-23"
// and "2023-03-15 12:00".
std::string GetControlText(const CGridStyle& cell);
std::string GetEditedText(const CGridStyle& cell);
std::string GetKeptText(const CGridStyle& cell, const std::string& edited);

std::vector<std::string> GetChoices(const CGridStyle& cell);
// Returns the choice with this text, in upper or lower case, else the first that begins with it.
std::optional<std::string> FindChoiceListItem(const CGridStyle& cell, const std::string& text);
