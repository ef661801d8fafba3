// Curves that are thrown onto a surface and only touch its outline, as it is seen along their way.
#pragma once
#include "base/linear/points.h"
#include "shapes/regions/uv_curve.h"

/// Where such a curve touches the outline, what it leaves on both walls meets, and who traces that may come from one wall to the other.
/// Each goes on along its own wall instead, and along the outline where the curve does. `onSheet` has them on the sheet that the curve
/// leaves behind, in whose first parameter they run and follow each other. Curves that go beyond the outline stay as they are.
void MO_keep_to_walls(const zq_surface& surface, const zq_surface& sheet, const qxLinear::Vector& way,
                      double tolerance, UvCurves& found, UvCurves& onSheet);
