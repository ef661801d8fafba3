// A curve that is moved along another one.
#pragma once
#include "base/linear/matrix.h"
#include "nurbs/build.h"

enum class ExtrudeForm : int32_t {
    Tube = 1,       ///< turns with the path, and is widened where that has a corner
    TubeAbout = 2,  ///< the same, but the path is moved to begin in the curve's pivot
    Flat = 3,       ///< stays parallel to itself
};

struct Extruded {
    ZqOwned<zq_surface> surface;  ///< u along the curve, v along the path; null where there is none
    qxLinear::AffineMatrix end;   ///< takes the curve to the last section
    bool folds = false;           ///< runs back or turns over somewhere, as `foldsAlong` tells
    bool isOff = false;  ///< sides of a corner pass each other, and the surface leaves their shape there
};

/// `centre` of the curve is led along the path. Tubes stay within the tolerance; others are exact. Nothing where the curve or the path is
/// a mere point, or where the curve would only be moved along itself.
Extruded MO_extrude_surface(const zq_spline& profile, const zq_spline& path, ExtrudeForm form,
                            const qxLinear::Point& centre, double tolerance);
