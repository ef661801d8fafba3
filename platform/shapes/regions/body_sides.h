// Sections through bodies whose faces are sheets of their own.
#pragma once
#include "shapes/regions/uv_curve.h"

/// What lies behind a face, seen from its normals or, turned, against them: also where it closes, as the wall of a bore, behind which the
/// body is. Of single sheets, see `MO_side_behind`.
CosInside MO_side_behind_face(const zq_surface& face, bool isTurned, const zq_surface& surface,
                              const zq_spline& section);
