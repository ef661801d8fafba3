// Curves on a surface at a distance from others there, measured along the surface. All are curves in its parameters.
#pragma once
#include <vector>

#include "base/linear/matrix.h"
#include "shapes/offsets/offset.h"

struct MO_Curve_on_Surface;

struct MO_CosOffset {
    enum Way : int {
        InParameters = 0,     ///< as if the parameters were a plane, the distance too
        AlongParameters = 1,  ///< on the line that leaves the curve at a right angle in the parameters
        Straight = 2,         ///< at a right angle to the curve, and then straight on over the surface
    };
    Way way = Straight;
    double distance = 0;  ///< to the left, seen from where the normal points to
    double tolerance = 1e-3;
    double spanFactor = 5;  ///< as in `MC_Offset`, and so are the others
    MO_Connection connection = CONNECT_STRAIGHT;
    bool cutLoops = true;
};

/// `deviation` (may be null) tells how far the curve is off at most in space, corners aside. Null where the way leads over a pole,
/// or the curve stands still. Polylines stay polylines where that is near enough: their corners are offset.
ZqOwned<zq_curve> MO_cos_offset_spline(const zq_spline* uvCurve, const zq_surface& surface,
                                       const MO_CosOffset& offset, double* deviation = nullptr);

/// New curves on the same surface, undoable. The distance is that on the surface taken through the matrix. None, which the user is
/// told, where there is no offset.
std::vector<MO_Curve_on_Surface*> MO_cos_offset(const MO_Curve_on_Surface* curve, const MO_CosOffset& offset,
                                                const qxLinear::AffineMatrix& matrix = {});
