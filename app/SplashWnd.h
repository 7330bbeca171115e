#pragma once

// Shows the program's name and version, for so long or, with 0, until a key or a mouse button is pressed
// anywhere in the program.
void ShowSplash(int milliseconds);
