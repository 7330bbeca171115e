#pragma once
#include <string>

// The user's guide, in a window of its own. Its pages are res/help/*.html; what they say about
// commands is put in here, so that it is always right: "{Open}" becomes the command's place in the menus
// and its keys, and "{menus}", "{tools}" and "{keys}" list all of them.
//
// Whoever asks for help about a command gets the place of the guide that names it first, else its line in
// those lists. A dialog's help is that of the command that opened it. So a new command has help without
// anybody writing any, and a sentence on a page makes it better. CBVApp::ShowHelpTopic shows the guide.

// The Help buttons of dialogs, and F1 wherever it is pressed: about the item of an open menu, the button
// under the mouse, or the current tool.
void InstallHelp();

// A page as it is shown, for tests.
std::string GetHelpPage(const std::string& page);
