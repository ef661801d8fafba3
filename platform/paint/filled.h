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

/// What lies behind an odd number of lines, whatever their order and direction, with soft edges. The rest is transparent. Threads ask for
/// the colours, of those pixels alone.
PaintPicture PNT_fill(int width, int height, const std::vector<PaintLine>& lines,
                      const std::function<PaintPixel(double x, double y)>& colorAt);
