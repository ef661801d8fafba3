// Painted areas and strokes: what lies between lines, and along them.
#pragma once
#include <functional>
#include <vector>

#include "base/linear/points.h"
#include "paint/picture.h"

/// In pixels of a picture.
struct PaintLine {
    qxLinear::Point2 from, to;
};

/// The colour of a pixel, by its middle.
using PaintColors = std::function<PaintPixel(double x, double y)>;

// Both paint over a picture, with soft edges. Threads ask for the colours, of those pixels alone.

/// What lies behind an odd number of lines, whatever their order and direction.
void PNT_fill(PaintPicture& picture, const std::vector<PaintLine>& lines, const PaintColors& colorAt);
/// What lies within half the width of a line, with round ends. Where lines cross, it is painted once.
void PNT_stroke(PaintPicture& picture, const std::vector<PaintLine>& lines, double width,
                const PaintColors& colorAt);
