#pragma once
#include <QIcon>
#include <QPainterPath>

#include <string>

// The picture of a command, as its row has it. It is drawn with the colour of texts, at any size:
//
//     @go-up              an icon of the theme
//     #163                a sign of the music font, in the middle
//     #213,12,22          ... with its foot at that place; the picture is 34 wide and 29 high
//     'mf'                words, in the middle; 'A',17,20 with their foot there
//     -4,10,30,10         a line from there to there; with a fifth number, so thick
//     ~4,20,30,20,-8      a bow over the same, so high; negative: upwards
//     o14,12,8            a circle around that place, so wide from its middle; and so thick
//
// Several of them, with blanks between, are drawn together: "#213,12,22 -2,24,30,4" is a note
// struck out.
QIcon MakeCommandPicture(const std::string& drawing);

// A sign of the music font by its character code, for a staff space of one.
QPainterPath MusicSign(int code);
