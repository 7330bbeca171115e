#pragma once
#include "engine/notation/Notation.h"

#include <string>

namespace NE {
class CFontDescription;

// The text of a notation object, its font, and how to change them in the song:
//
//     if (CMIText::HasText(*object))
//         CMIText(*object).SetText(undo, "Allegro");
//
// A text may have a font of its own; else it has that of its role in the part. "\079" in a text
// stands for the music symbol of that code.
class CMIText
{
public:
    static bool HasText(const CNotation& object)
    {
        return object.GetFontRole() != CNotation::NoText && object.GetEngrave();
    }
    explicit CMIText(const CNotation& owner) : m_owner(owner) {}

    std::string GetText() const; // as it is read: chord names are transposed with the notes
    void SetText(CUndoManager* undo, const std::string& text);
    int GetLineCount() const;

    int GetFontIndex() const; // in the song's table
    CFontDescription GetFontDescription() const;
    void SetFont(CUndoManager* undo, CFontDescription font);
    void SetFontOfRole(CUndoManager* undo); // as all texts of its kind, now and later
    struct Font
    {
        int index; // global, as CNotateDC takes it
        int size;  // tenths of a point
    };
    Font GetFont() const;

private:
    const CNotation& m_owner;
};
}
