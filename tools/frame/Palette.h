#pragma once
#include <vector>

// PaletteMgr.cpp defines how the user gets from one palette to another.
enum class Palette {
    None,
    Main,

    // The main palette leads to these.
    NotesAndRests,
    Texts,
    StaffSymbols,
    Expressions,
    Lines,
    PageLayout,

    NoteValues,

    Beams,
    Ties,
    GraceNotes,
    Accents,
    Ornaments,
    Rests,

    ChordNames,
    Lyrics,
    FreeTexts,
    Symbols,
    PageTexts,
    RehearsalMarks,

    Brackets,
    Clefs,
    Octaves,
    KeySignatures,
    Meters,
    Barlines,

    Slurs,
    Hairpins,
    PedalMarks,
    DynamicMarks,
    DynamicsP,
    DynamicsM,
    DynamicsF,
    DynamicsS,

    Count
};

// What the palette bar shows for one palette: names of commands, "-" between groups.
class CPalette
{
public:
    CPalette(Palette palette, std::vector<const char*> commands);

    static const std::vector<const char*>& GetCommands(Palette palette);
};
