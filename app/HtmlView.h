#pragma once

// A page of the program's own: what it is about, and some things to choose from. There is one such window;
// it stands among the songs until the user returns to them.
enum class BuiltInPage {
    TechnicalSupport,
    FindMidiFiles,
    CheckForUpdate,
    ProgramError,
    WhichBrowser
};

void ShowHtmlPage(BuiltInPage page);
