#pragma once

namespace NE {
class CSong;

// How a song looks that was made from a MIDI file, until somebody changes it.

// Joins the staves for the hands of a keyboard player with a brace.
void JoinKeyboardStaves(CSong& song);
// Title, author, copyright and page numbers.
void AddDefaultPageTexts(CSong& song);
}
