/*
 * Moves a curve along a path and makes a surface of it. The flat form adds both curves up; the
 * others write the curve's control points once in the frame at the path's start, let the
 * corner-aware sections place them along the rail, and fit a surface through these. Either way the
 * result also carries the transform to the last section.
 */
#include "shapes/sweeps/extrude.h"

#include <algorithm>
#include <vector>

#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/curves/segments.h"
#include "shapes/surfaces.h"
#include "shapes/sweeps/corner_sections.h"
#include "shapes/sweeps/sections.h"
#include "shapes/sweeps/skin.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

Extruded flat(const zq_spline& profile, const zq_spline& path) {
    const Point start = nurbs::controlPoint(path, 0);
    // The sum of both curves would lie off by the path's start; taking that away puts the first
    // section on the curve itself. A path from (5,0,0) to (5,0,8) gives a shift of -5 in x and an
    // end move of 8 in z.
    const double back[3] = {-start.x(), -start.y(), -start.z()};
    Extruded made;
    made.surface.reset(zq_srf_aff(&profile, &path, zq_fn_srf_sum, back));
    made.end.translate(nurbs::controlPoint(path, path.cvCount() - 1) - start);
    return made;
}

}  // namespace

Extruded MO_extrude_surface(const zq_spline& shape, const zq_spline& way, ExtrudeForm form,
                            const Point& centre, double tolerance) {
    if (shape.spans < 1 || way.spans < 1 || shape.dim != 3 || way.dim != 3) return {};
    if (MO_is_point(shape) || MO_is_point(way)) return {};
    const ZqOwned<zq_spline> moving[] = {ZqOwned<zq_spline>(MC_without_rests(shape)),
                                         ZqOwned<zq_spline>(MC_without_rests(way))};
    const zq_spline &profile = *moving[0], &path = *moving[1];
    if (form == ExtrudeForm::Flat) {
        Extruded made = flat(profile, path);
        if (made.surface && !MS_has_area(*made.surface)) made.surface.reset();
        made.folds = made.surface && foldsAlong(*made.surface, path);
        return made;
    }

    const RailFrames frames(path);
    const RailFrame first = frames.at(path.start());
    const auto inFrame = [&](const Vector& v) {
        return Vector(dot(v, first.x), dot(v, first.y), dot(v, first.along));
    };
    std::vector<Vector> points;
    for (int i = 0; i < profile.cvCount(); ++i)
        points.push_back(inFrame(nurbs::controlPoint(profile, i) - centre));
    double reach = 0;
    for (const Vector& point : points) reach = std::max(reach, point.length());
    const RailCorners corners(path, [&](double t, nurbs::Side side) { return frames.at(t, side); }, {reach});
    // The points are the same for every t, since the curve keeps its coordinates in the moving
    // frame.
    const CornerSections along(
        corners, profile, [&](double) { return points; }, tolerance);
    const auto section = [&](double t, double* out) {
        along.at(t, out);
        return true;
    };
    Extruded made;
    made.surface =
        fitSmoothly(
            {.section = along.section(), .at = section, .closed = corners.isEndless(), .rail = &along.rail()},
            tolerance)
            .surface;
    if (made.surface && !MS_has_area(*made.surface)) made.surface.reset();
    made.folds = made.surface && foldsAlong(*made.surface, path);
    made.isOff = along.isOff(tolerance);
    const SectionFrame last = corners.at(path.end());
    // Taking the origin away leaves the linear part, as directions need it. The origin set below
    // is where the world's origin goes, so that `centre` itself lands on the last frame's origin.
    const auto moved = [&](const Vector& v) { return last(inFrame(v)) - last.origin; };
    made.end.setFrame(last.origin + moved(Point() - centre), moved({1, 0, 0}), moved({0, 1, 0}),
                      moved({0, 0, 1}));
    return made;
}
