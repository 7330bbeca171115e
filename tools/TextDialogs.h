#pragma once
#include <optional>
#include <string>

class CBVView;

namespace NE {
class CFontDescription;
}

// Lets the user pick a sign of the music font. Returns its code, or nothing on Cancel.
std::optional<int> AskForSymbol(int present);

// A text with music symbols in it: "\079" stands for the sign of that code. `font` is the text's.
std::optional<std::string> AskForMixedText(const CBVView& view, const std::string& text,
                                           const NE::CFontDescription& font);
// A chord name as it is typed, "Bbmaj7"; the dialog shows how it looks in the score.
std::optional<std::string> AskForChordName(const CBVView& view, const std::string& text,
                                           const NE::CFontDescription& font);
