#pragma once
#include "platform/graphics/Font.h"

#include <array>
#include <atomic>
#include <mutex>
#include <unordered_map>

// One face in one style, as finished outlines and measures in ems. It is made once and lives as
// long as the process; any thread may ask it. Texts are cut into pieces that each stand for
// themselves: single characters, or the whole text where a script joins its characters.
class CTypeface
{
public:
    virtual ~CTypeface() = default;

    double ascent = 0.8, descent = 0.2, averageWidth = 0.5;

    // Calls use(shape, pen position) for every piece and gives the width of the text.
    template <class Use>
    double ForEachPiece(std::string_view utf8, Use use) const
    {
        double x = 0;
        for (const std::u32string& piece : Split(utf8)) {
            const GlyphShape& shape = Shape(piece);
            use(shape, x);
            x += shape.advance;
        }
        return x;
    }
    const GlyphShape& Shape(const std::u32string& piece) const;

    // The face of that description, or the one that stands for it.
    static const CTypeface& Find(const LOGFONT& description);

    // A face of the system has a name and style for devices that take real text; else null.
    virtual const std::string* SystemFamily() const { return nullptr; }
    bool bold = false, italic = false;
    // A face of outlines may have a font file for them.
    virtual const std::string* FileFamily() const { return nullptr; }

protected:
    virtual GlyphShape Make(const std::u32string& piece) const = 0;

private:
    static std::vector<std::u32string> Split(std::string_view utf8);

    mutable std::array<std::atomic<const GlyphShape*>, 256> m_common{}; // single characters
    mutable std::unordered_map<std::u32string, GlyphShape> m_shapes;
    mutable std::mutex m_lock;
};
