#pragma once
#include <string>
#include <string_view>
#include <vector>

// Texts and menus that the program carries, written in the files of res/ui and compiled into it. Each
// stands under a heading with its kind and number, "[menu 129]".
//
// A line is a text, two or more blanks, and a number or more words; what is indented below a line
// belongs to it. \n and \t stand for a line end and a tab, a line of # is a comment.
struct CResourceLine
{
    std::string text;
    std::vector<std::string> words; // behind the text
    std::vector<CResourceLine> lines;

    // No command uses this.
    unsigned Number() const; // the first word as a number, else 0
};

// Null when there is none. What it gives lives as long as the program.
const CResourceLine* FindResource(std::string_view kind, unsigned number);

// A text of the section "[texts]"; empty when there is none.
std::string LoadString(unsigned id);

// A file of the folder res as it is, "help/index.html"; empty when there is none.
std::string LoadTextResource(const std::string& name);

// Adds the text of a resource file to what is found: tests bring their own.
void AddResources(std::string_view text); // Only tests use this.
