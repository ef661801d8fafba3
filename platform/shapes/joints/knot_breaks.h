// Where a surface isn't smooth inside. Only knots can make it so, so the two sides of each are compared.
#pragma once
#include <optional>

#include "nurbs/fwd.h"
#include "shapes/joints/boundary_rows.h"

/// What counts as a break. Nothing is asked without a number; angles are in radians.
struct MS_BreakLimits {
    std::optional<double> gap;
    std::optional<double> normals;    ///< the angle between them
    std::optional<double> tangents;   ///< the angle between the parameter lines that cross the knot
    std::optional<double> curvature;  ///< see `MO_G2_deviation_across`
    std::optional<double> speed;  ///< how many times faster a parameter may run on one side than on the other
    /// How many times larger than elsewhere along the knot that factor may be.
    std::optional<double> evenness;

    // Where to look
    int inSpan = 5;   ///< places within each span along the knot, besides its ends; -1 for its middle alone
    double step = 0;  ///< or places at this distance from each other, when it is more than 0
};

/// Lines of constant u, and of constant v, each once. The seam of a periodic direction is one of
/// them, those of closed ones aren't. With faces, what lies outside of them doesn't count.
MultiKnots MS_knot_breaks(const zq_surface& surface, const MS_BreakLimits& limits,
                          const zq_face* faces = nullptr);
