#pragma once
#include <vector>

// What the palette bar shows when its palette of that number is on: names of commands, "-" between
// groups. Commands that do not exist yet are left out, and so are ways to palettes with nothing in
// them. How one gets from palette to palette stands in PaletteMgr.cpp.
class CPalette
{
public:
    CPalette(unsigned id, std::vector<const char*> commands);

    // Those that work, without empty groups; nothing for a palette that nobody has made.
    static std::vector<const char*> GetCommands(unsigned id);
};
