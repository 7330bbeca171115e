#pragma once
#include <string>

// Shows a page of the web as the user chose: in a window of the program, or in the system's browser. False
// when neither can; the user knows why. Only http and https leave the program.
//
// An address that nobody has set yet, an empty one, leads to the page of the guide that says so.
//
//     BrowseUrl(Setting::HomePage);
bool BrowseUrl(const std::string& address);
