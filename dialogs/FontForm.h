#pragma once
#include "engine/model/parts/FontDescription.h"

#include <functional>
#include <optional>
#include <string>

class CForm;

// Fields for a font: face, size, bold and italic, and a sample of it. The font is asked for at each
// look, so it may change while the dialog is open; what the user sets is written there.
void AddFontFields(CForm& form, std::function<NE::CFontDescription&()> font,
                   std::function<bool()> enabled = {}, std::function<bool()> sizeEnabled = {});

// The font of single texts.
struct FontChoice
{
    NE::CFontDescription font;
    bool isUsual; // the font that all such texts have
};
// Nothing when the user gave up.
std::optional<FontChoice> AskForObjectFont(const std::string& title,
                                           const NE::CFontDescription& font,
                                           const NE::CFontDescription& usual);
