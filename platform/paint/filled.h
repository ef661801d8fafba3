// Painted areas: what lies between lines.
#pragma once
#include <functional>
#include <vector>

#include "base/linear/points.h"
#include "paint/picture.h"

/// In pixels of a picture.
struct PaintLine {
    qxLinear::Point2 from, to;
};

/// Paints what lies behind an odd number of lines, whatever their order and direction, over a picture. Edges are soft. Threads ask for the
/// colours, of those pixels alone.
void PNT_fill(PaintPicture& picture, const std::vector<PaintLine>& lines,
              const std::function<PaintPixel(double x, double y)>& colorAt);
