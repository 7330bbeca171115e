#pragma once
#include <string>

// The user's guide, in a window of its own. Its pages are res/help/*.html. Facts about commands are
// filled in when a page is shown, so that they are always right: "{Open}" becomes the command's
// place in the menus and its keys, and "{menus}", "{tools}" and "{keys}" become lists of all
// commands.
//
// Help for a command opens the first place outside the tutorial that names it, or else its line in
// those lists. A dialog's help is that of the command that opened it. So a new command has help
// without anybody writing any, and a sentence on a page makes it better. CBVApp::ShowHelpTopic
// shows the guide.

// Connects the Help buttons of dialogs and the F1 key. F1 gives help on the item of an open menu or
// the button under the mouse, and otherwise opens the guide's first page.
void InstallHelp();

// A page as it is shown, for tests.
std::string GetHelpPage(const std::string& page);
