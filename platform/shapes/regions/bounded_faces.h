// Faces within closed curves in the parameters of their surface.
#pragma once
#include <cmath>
#include <optional>
#include <vector>

#include "nurbs/faces/faces.h"

/// The regions that closed curves in a surface's parameters bound, as a ring. It takes the curves over. Seams of closed surfaces
/// cut them, edges run from corner to corner, and holes may overlap. Null where they bound none: `boundaries` is then what there is to look
/// at, and the caller's.
zq_face* facesWithin(const zq_surface* surface, std::vector<zq_curve*>& boundaries, double tolerance);

/// What a face's first boundary bounds and its holes don't, also where these have come over it, or into each other: then new faces take its
/// place. Null where nothing is left.
ZqOwnedFaces besideHoles(ZqOwnedFaces face, double gap);

struct UvRectangle {
    double low[2] = {HUGE_VAL, HUGE_VAL};
    double high[2] = {-HUGE_VAL, -HUGE_VAL};
    double size(int axis) const { return high[axis] - low[axis]; }
};
/// The sides of a boundary that is a rectangle in the parameters.
std::optional<UvRectangle> rectangleOf(const zq_curve* boundary, double tolerance);
/// Its one boundary runs along the sides of the surface's parameters.
bool isWholeSurface(const zq_face* face, double tolerance);
