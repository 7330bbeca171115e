#pragma once
#include <cstdint>
#include <string>

class CUndoManager;

namespace NE {
class CSong;
class CStaffArrangement;
enum class SongText : std::uint8_t;

// How a song looks that was made from a MIDI file, until somebody changes it.

// Scores of many staves are engraved smaller, so that two systems fit on the sheet, or at least one. Call
// this before JoinStaves and AddDefaultPageTexts.
void ChooseStaffSize(CSong& song);
// That is for paper. On the screen music of such a song is read as large as one system on a sheet would be.
int GetSizeOnScreen(const CSong& song, int size, int usualSize);
// A part with fewer staves than the score that it comes from has the usual size again, if that fits.
void EnlargeStaves(CUndoManager* undo, CStaffArrangement& part, int usualSize);
// Joins the staves for the hands of a keyboard player with a brace, and those of neighbours in the
// orchestra or the choir with a bracket.
void JoinStaves(CSong& song);
// Title, author, copyright and page numbers. The first page gets a top margin that has room for the title,
// unless the margins are to be kept.
void AddDefaultPageTexts(CSong& song, bool keepsMargins = false);
// The same as the template has them, with its margins: the places and fonts are the template's, the
// author and the copyright are the song's own.
void AddPageTextsLike(CSong& song, const CSong& source);
// After the user has changed a name or the copyright: puts the new text into the page text that showed the
// old one, or adds a page text if there is none.
void ShowChangedSongText(CSong& song, SongText which, const std::string& before);
}
