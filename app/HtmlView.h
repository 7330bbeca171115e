#pragma once

// An announcement: a page of the program's own that says something and offers what to do about it. There is
// one such window; it stands among the songs until the user returns to them.
//
// Announcements are the files res/help/*.txt. The first line is the title, then comes the text. Each "~"
// begins a button: the rest of its line is what stands on it, and what follows explains it. Which command
// a button runs is said in HtmlView.cpp; one that is unknown there opens the user's guide.
//
//     GetApp()->ShowHtmlPage("support");
void AddPageWindow(); // registers this kind of window
