// Lines in the parameters of a surface along which a function of them changes its sign, whatever the function is.
//
// A net of cells tells on which side places lie (`sign_net.h`). Neighbours share the crossings on their edges, so every line
// ends at a border of the parameters, at a seam or a pole too, or comes back to its start. Where lines cross or touch each
// other they pass without doing so. Where the function leaps over zero, as curvatures do across knots, lines end. There is none
// where it comes to zero and turns back, but for edges of the surface.
#pragma once
#include <functional>

#include "nurbs/build.h"

namespace qxUtil {
class Progress;
}

namespace nurbs {

struct ZeroLineTask {
    const zq_surface* surface = nullptr;
    /// It is asked inside the domain only, on one thread. No number counts as zero.
    std::function<double(double u, double v)> value;
    double nothing = 1e-9;    ///< what rounding leaves of zero
    double tolerance = 0.01;  ///< how far lines may be off, in space
    int density = 1;          ///< of the cells to begin with
    int depth = 5;            ///< how finely small lines are looked for: one more halves the cells
};

}  // namespace nurbs

/// A curve of dimension 2 with a piece for each line, whose parameter runs with its length in space; the function is positive
/// to its left. Null without lines or a usable task. Once cancelled, it holds the lines that were ready.
ZqOwned<zq_curve> MS_trace_contour(const nurbs::ZeroLineTask& task, qxUtil::Progress* progress = nullptr);
