#pragma once

class CBVView;
class QPainter;

// The tempo as a line over each system of the page, while the user wants to see it.
void PaintTempoGraph(const CBVView& view, QPainter& painter);
