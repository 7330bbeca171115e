#pragma once
#include "engine/model/parts/FontDescription.h"

#include <functional>
#include <optional>
#include <string>

class CForm;

// Adds fields for a font: face, size, bold and italic, and a sample. The function `font` is called
// on each access, so it may return another font while the dialog is open; the user's changes are
// written to it.
void AddFontFields(CForm& form, std::function<NE::CFontDescription&()> font,
                   std::function<bool()> enabled = {}, std::function<bool()> sizeEnabled = {});

// The font of single texts.
struct FontChoice
{
    NE::CFontDescription font;
    bool isUsual; // the font that all such texts have
};
// Returns nothing if the user cancelled.
std::optional<FontChoice> AskForObjectFont(const std::string& title,
                                           const NE::CFontDescription& font,
                                           const NE::CFontDescription& usual);
