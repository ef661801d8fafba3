/*
 * Joins two curves by building what fills the gap and merging everything into a copy of the first
 * one. The filling is an arc where one is asked for and can be had, else a polyline through no,
 * one or two corners, found from where the tangents at both ends cross. The original is replaced
 * after all merges have worked.
 */
#include "shapes/chains/connect.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/drawn/builders.h"
#include "shapes/splines.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

struct Gap {
    Point from, to;
    Vector arriving, leaving;  ///< unit tangents of what lies before and behind
};

/// The corners between both ends.
std::vector<Point> corners(const Gap& gap, double reach) {
    const Vector way = gap.to - gap.from;
    Point onFirst, onSecond;
    const bool isCrossing = zq_dist_ray_ray(gap.from.data(), gap.arriving.data(), gap.to.data(),
                                            gap.leaving.data(), onFirst.data(), onSecond.data(), 3) == 0;
    if (!isCrossing) {
        // Next to each other, one running on into the other or turning back
        if (dot(gap.arriving, gap.leaving) > 0) return {};
    } else {
        // How far the first curve has to run on to the crossing, and how far before the second
        // one's start that lies. Negative amounts mean that the crossing lies behind an end.
        const double ahead = dot(onFirst - gap.from, gap.arriving),
                     before = dot(gap.to - onSecond, gap.leaving);
        // What crosses already only needs to be closed.
        if (ahead < 0 || before < 0) return {};
        // In space the two lines may pass each other, so their nearest points also have to
        // coincide. From (0, 0) going along x to (3, 2) going along y, the crossing is (3, 0),
        // with 3 ahead and 2 before: a reach of 3 gives that corner, a reach of 1 the cut from (1,
        // 0) to (3, 1).
        if (std::max(ahead, before) <= reach && distance(onFirst, onSecond) <= 1e-6 * way.length())
            return {onFirst};
    }
    return {gap.from + gap.arriving * reach, gap.to - gap.leaving * reach};
}

}  // namespace

zq_spline* MO_connect_piece(MO_Connection how, const zq_spline* first, const zq_spline* second,
                            double reach) {
    // A direct connection needs no piece. The caller takes null for that and merges the curves as
    // they are.
    if (how == CONNECT_DIRECTLY || !nurbs::isSound(first) || !nurbs::isSound(second) || first->dim > 3 ||
        first->dim != second->dim)
        return nullptr;
    Gap gap;
    if (!MC_unit_tangent_at(first, first->end(), 0, gap.from.data(), gap.arriving.data()) ||
        !MC_unit_tangent_at(second, second->start(), 1, gap.to.data(), gap.leaving.data()) ||
        distance(gap.from, gap.to) <= ZQ_tol_dist)
        return nullptr;

    if (how == CONNECT_ROUND) {
        zq_spline* arc = zq_bs_cnc_rr_bl(gap.from.data(), gap.arriving.data(), gap.to.data(),
                                         gap.leaving.data(), first->dim);
        // Round half a turn and more there is no such corner to cut.
        if (!arc && first->dim == 3 && dot(gap.arriving, gap.leaving) < 0 &&
            dot(gap.to - gap.from, gap.arriving) >= -1e-9 * distance(gap.from, gap.to))
            arc = MO_arc_tangent_to_crv(first, first->end(), 1, gap.to.data(), false);
        if (arc) return arc;
    }
    std::vector<Point> points = corners(gap, how == CONNECT_ROUND ? 0 : std::abs(reach));
    points.insert(points.begin(), gap.from);
    points.push_back(gap.to);
    zq_cpl list{first->dim, {}};
    for (const Point& point : points) zq_cpl_app_pt(&list, point.data());
    return zq_bs_linear(&list);
}

bool MO_connect_curves(MO_Connection how, zq_spline* first, zq_spline** second, double reach) {
    if (!second || !*second || !first || first == *second) return false;
    zq_spline* piece = MO_connect_piece(how, first, *second, reach);
    zq_spline* joined = zq_bs_copy(first);
    // The order matters: the second curve is merged last, so a piece that doesn't fit leaves it
    // untouched. The first one is safe through the copy.
    const bool isJoined = (!piece || zq_bs_merge(joined, &piece) == 0) && zq_bs_merge(joined, second) == 0;
    if (isJoined) zq_bs_transfer(&joined, first);
    zq_delete(&joined);
    zq_delete(&piece);
    return isJoined;
}
