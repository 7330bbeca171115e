#pragma once
#include <QImage>

// Pictures of buttons in other states, made from the usual one. What is transparent stays so.

// How light each colour looks, without the colour itself.
QImage MakeGrey(const QImage& picture);
// The step is a share of all lightness, from -1 to 1; below 0 makes the picture darker.
QImage MakeLighter(const QImage& picture, float step);
