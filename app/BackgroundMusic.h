#pragma once
class QPainter;
class QPalette;
class QPointF;

// A line of music, hardly darker than the ground, from one edge to the other: behind the start page and
// the program's name. The origin is the left end of the top staff line.
void DrawBackgroundMusic(QPainter& painter, const QPalette& colours, const QPointF& origin,
                         double staffSpace, double width);
