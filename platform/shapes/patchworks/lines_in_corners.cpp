/*
 * Joins two lines on one surface at their crossing, working on their curves in the surface's
 * parameters. `MS_meet_in_corner` looks for the crossing of the lines as they are, then of
 * lengthened copies, and `keepPart` cuts both there. Since a cut moves the middle of a line, the
 * place behind it is set anew as well.
 */
#include "shapes/patchworks/lines_in_corners.h"

#include <optional>
#include <utility>

#include "base/linear/points.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/evaluate/standstills.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_measure.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

ZqOwned<zq_spline> longer(const zq_surface& ground, const zq_spline& line, bool atEnd, double by) {
    ZqOwned<zq_spline> made(zq_bs_copy(&line));
    const double end = atEnd ? line.end() : line.start();
    const Point uv = nurbs::pointAt(line, end);
    const Vector way = nurbs::wayAt(line, end);
    Point place;
    Vector along;
    zq_srf_duv_map_dV(uv.x(), uv.y(), &ground, way.data(), place.data(), along.data());
    const double speed = along.length();
    // `by` is a length in space, so it is divided by the speed at the end: 2 at a speed of 5 adds
    // 0.4 to the parameter. With no speed the copy stays as long as it was.
    if (speed > 0) (atEnd ? zq_bs_xtd_right : zq_bs_xtd_left)(made.get(), end + (atEnd ? by : -by) / speed);
    return made;
}

/// The last one along the first line.
std::optional<std::pair<double, double>> crossingOf(const zq_spline& line, const zq_spline& other) {
    const ZqOwned<zq_curve> a(zq_crv_bs(zq_bs_copy(&line))), b(zq_crv_bs(zq_bs_copy(&other)));
    const auto found = zq_bld_ccxh_eps(a.get(), b.get(), ZQ_tol_knot);
    if (zq_x_crv_crv_eps(found.get()) != 0 || found->hits.empty()) return std::nullopt;
    return std::pair(found->hits.back().t1, found->hits.back().t2);
}

Point placeOn(const zq_surface& ground, const Point& uv) {
    return nurbs::pointAt(ground, uv.x(), uv.y());
}

/// The place behind it lies as far from it as before, off the middle of what is left.
bool keepPart(const zq_surface& ground, BesideLine& line, const zq_spline& whole, double from, double to) {
    const auto middleOf = [](const zq_spline& its) {
        return nurbs::pointAt(its, (its.start() + its.end()) / 2);
    };
    // Has to be measured before the line is replaced, as `behind` belongs to the old middle.
    const double off = distance(placeOn(ground, middleOf(*line.line)),
                                placeOn(ground, Point(line.behind[0], line.behind[1], 0)));
    if (!(from < to)) return false;
    ZqOwned<zq_spline> part(zq_bs_trim(from, to, &whole));
    if (!part) return false;
    line.line = std::move(part);
    // With no face left behind the line, there is no place to move.
    if (line.endsFace) return true;
    const Point uv = middleOf(*line.line);
    const Vector along = nurbs::directionOn(ground, *line.line, (line.line->start() + line.line->end()) / 2);
    Vector away = cross(nurbs::normalAt(ground, uv.x(), uv.y()), along);
    if (!away.normalize()) return false;
    // `away` points to the left of the line. What lies behind is on the side opposite to the
    // start, so it is turned round if the start is to the left.
    away *= line.startsToLeft ? -off : off;
    double step[2];
    if (zq_srf_dV_map_duv(uv.x(), uv.y(), &ground, away.data(), step) != 0) return false;
    for (const int c : {0, 1}) line.behind[c] = uv[c] + step[c];
    return true;
}

}  // namespace

bool MS_meet_in_corner(const zq_surface& ground, BesideLine& before, BesideLine& behind, double reach) {
    ZqOwned<zq_spline> first(zq_bs_copy(before.line.get())), second(zq_bs_copy(behind.line.get()));
    auto crossing = crossingOf(*first, *second);
    if (!crossing) {
        // The first is lengthened at its end and the second at its start, so their far ends keep
        // their parameters for the cuts below.
        first = longer(ground, *first, true, reach), second = longer(ground, *second, false, reach);
        crossing = crossingOf(*first, *second);
    }
    // The first keeps what comes before the crossing, the second what comes after. `before` is cut
    // first, so it may have changed even if the result is false.
    return crossing && keepPart(ground, before, *first, first->start(), crossing->first) &&
           keepPart(ground, behind, *second, crossing->second, second->end());
}
