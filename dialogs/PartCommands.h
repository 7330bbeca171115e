#pragma once

class CBVView;

// Lets the user choose the staves of the view's current part, if staves were added to the song since that
// part was last viewed.
void AskAboutNewStaves(CBVView& view);
