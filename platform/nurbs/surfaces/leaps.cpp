/*
 * Tells whether a surface's first derivatives across a knot differ from one side to the other, by
 * comparing both at places spread along it.
 */
#include "nurbs/surfaces/leaps.h"

#include <algorithm>
#include <cmath>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"

bool nurbs::slopesLeapAt(const zq_surface& surface, bool inV, double t, double share) {
    const zq_surface::Direction &across = inV ? surface.v : surface.u, &along = inV ? surface.u : surface.v;
    // A knot repeated fewer times than the degree leaves the first derivative continuous, so there
    // is nothing to sample.
    if (std::ranges::count(across.knots, t) < across.degree) return false;
    const SurfaceView view(surface);
    const auto slope = [&](double place, Side side, double* d) {
        return inV ? evaluate(view, place, t, 1, d, Side::Right, side) : evaluate(view, t, place, 1, d, side);
    };
    const int places = 2 * (along.degree + 1) * along.spans;
    for (int i = 0; i <= places; ++i) {
        const double place = std::lerp(along.start(), along.end(), double(i) / places);
        double before[9], behind[9];
        if (!slope(place, Side::Left, before) || !slope(place, Side::Right, behind)) continue;
        const double *a = before + (inV ? 6 : 3), *b = behind + (inV ? 6 : 3);
        // Relative to both lengths together, so the surface's scale doesn't matter.
        if (zq_v_dist(a, b, 3) > share * (zq_v_len(a, 3) + zq_v_len(b, 3))) return true;
    }
    return false;
}
