#pragma once
#include <cstdint>

namespace NE {

// How a notation object is to be seen: a word of these flags, which notation objects keep and
// drawing turns into a colour (CNotateDC::GetStateColor). Both classes have the names.
struct StateFlags
{
    enum Flag : std::uint32_t {
        Selected = 0x01,
        MarkedRed = 0x02,
        HiddenByLayout = 0x04, // a staff that its system leaves out
        HiddenByView = 0x08,   // while it is dragged or edited in place
        Hidden = HiddenByLayout | HiddenByView,
        HiddenRest = 0x10, // drawn grey
        PlayedNote = 0x40,
        PlayedLyric = 0x80,
        MarkedGreen = 0x100,
        Greyed = 0x200,       // its page is about to be laid out again
        Knockout = 0x400,     // white
        CurrentColor = 0x800, // the text colour of the device context
        WrittenOutOrnament = 0x1000,
    };
};

}
