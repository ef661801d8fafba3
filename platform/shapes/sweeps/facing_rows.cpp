/*
 * Rewrites the rows of control points beside a surface's edges, so that each row's offset from its
 * edge blends the two curves at the ends of that edge. MO_take_facing_rows makes two passes over
 * one copy, first beside the edges at the start and end of v, then beside those of u, building on
 * the first result. In each pass a ruled surface between the two curves supplies the offsets.
 */
#include "shapes/sweeps/facing_rows.h"

#include <algorithm>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/joints/boolean_sum.h"
#include "shapes/joints/hermite_surfaces.h"
#include "shapes/sweeps/profile_weights.h"
#include "shapes/weights.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

// A cubic from 0 to 1 that leaves with the slope and arrives with its inverse: a slope of 2 gives
// 0, 2/3, 5/6, 1.
ZqOwned<zq_spline> blendFor(double middle) {
    ZqOwned<zq_spline> blend(zq_bld_bs(1, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN));
    const double slope = MO_ratio_slope(middle);
    blend->knots = {0, 0, 0, 1, 1, 1};
    blend->cvs = {0, slope / 3, 1 - 1 / (3 * slope), 1};
    return blend;
}

/// So many control points beside one end lie in the same direction as those of another curve, as far away as they did.
void leaveLike(const zq_spline& other, zq_spline& curve, bool atEnd, int count) {
    const auto cv = [atEnd](auto& spline, int i) { return spline.cv(atEnd ? spline.cvCount() - 1 - i : i); };
    // Where the other curve's point coincides with its end there is no direction to take, and this
    // one's stays.
    for (int i = 1; i <= count && i < curve.cvCount() && i < other.cvCount(); ++i) {
        Vector way = Point(cv(other, i)) - Point(cv(other, 0));
        const Point from(cv(curve, 0));
        if (!way.normalize()) continue;
        const Point to = from + way * distance(Point(cv(curve, i)), from);
        std::copy_n(to.data(), 3, cv(curve, i));
    }
}

}  // namespace

bool MO_take_facing_rows(zq_surface& surface, const FacingRows& how) {
    if (!nurbs::isSound(&surface) || surface.dim != 3) return false;
    // Weights that are all 1 come with every curve of a scene.
    if (surface.rational && MS_query_rational(&surface, ZQ_tol_knot)) return false;
    const ZqOwned<zq_surface> made(zq_srf_copy(&surface));
    // Along u from one end to the other, and the same along v.
    for (const bool fromRails : {false, true}) {
        const int* const rows = &how.rows[fromRails ? 0 : 2];
        if (rows[0] == 0 && rows[1] == 0) continue;
        ZqOwned<zq_spline> edges[2];
        for (const int end : {0, 1})
            edges[end].reset(zq_bs_srf_e(&surface, fromRails ? 2 * end : end ? 1 : 3));
        if (!edges[0] || !edges[1]) return false;
        if (!fromRails && how.hasOneProfile)
            for (const int end : {0, 1}) leaveLike(*edges[0], *edges[1], end == 1, rows[end]);
        // The middle is a share of u, so it has no say where the blend runs along v.
        const ZqOwned<zq_surface> between(MS_blended_ruled_surface(
            edges[0].get(), edges[1].get(), blendFor(fromRails ? 0.5 : how.middle).get(), fromRails));
        // Rows are combined by index below, so both need the same knots. This may add rows to the
        // copy, hence counts are read afterwards.
        if (!between || MS_make_compatible_U(between.get(), made.get()) != 0 ||
            MS_make_compatible_V(between.get(), made.get()) != 0)
            return false;
        const zq_surface::Direction &across = fromRails ? made->u : made->v,
                                    &along = fromRails ? made->v : made->u;
        const auto cv = [&](zq_surface& s, int row, int i) {
            return fromRails ? s.cv(row, i) : s.cv(i, row);
        };
        // Keeps each end to its own half: with 4 control points across, only k = 1 passes and sets
        // rows 1 and 2.
        for (const int end : {0, 1})
            for (int k = 1; k <= rows[end] && 2 * k < across.cvCount(); ++k) {
                const int edge = end ? across.cvCount() - 1 : 0, row = end ? edge - k : k;
                for (int i = 0; i < along.cvCount(); ++i)
                    for (int c = 0; c < 3; ++c)
                        cv(*made, row, i)[c] =
                            cv(*made, edge, i)[c] + cv(*between, row, i)[c] - cv(*between, edge, i)[c];
            }
    }
    zq_surface* copy = zq_srf_copy(made.get());
    zq_srf_transfer(&copy, &surface);
    zq_boxdel(&surface);
    return true;
}
