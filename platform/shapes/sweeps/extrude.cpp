#include "shapes/sweeps/extrude.h"

#include <algorithm>

#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/sweeps/tube.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

Point pointOf(const zq_spline& spline, int i) {
    const double* cv = spline.cv(i);
    const double weight = spline.weightOf(cv);
    return Point(cv[0] / weight, cv[1] / weight, cv[2] / weight);
}

double farthestFrom(const Point& centre, const zq_spline& spline) {
    double most = 0;
    for (int i = 0; i < spline.cvCount(); ++i) most = std::max(most, distance(centre, pointOf(spline, i)));
    return most;
}
bool isPoint(const zq_spline& spline) {
    return farthestFrom(pointOf(spline, 0), spline) <= ZQ_tol_dist;
}

Extruded flat(const zq_spline& profile, const zq_spline& path) {
    const Point start = pointOf(path, 0);
    const double back[3] = {-start.x(), -start.y(), -start.z()};
    Extruded made;
    made.surface.reset(zq_srf_aff(&profile, &path, zq_fn_srf_sum, back));
    made.end.translate(pointOf(path, path.cvCount() - 1) - start);
    return made;
}

}  // namespace

Extruded MO_extrude_surface(const zq_spline& profile, const zq_spline& path, ExtrudeForm form,
                            const Point& centre, double tolerance) {
    if (profile.spans < 1 || path.spans < 1 || profile.dim != 3 || path.dim != 3) return {};
    if (isPoint(profile) || isPoint(path)) return {};
    if (form == ExtrudeForm::Flat) return flat(profile, path);

    const auto [along, sections] = MO_tube_sections(path, farthestFrom(centre, profile), tolerance);
    Extruded made;
    made.surface.reset(zq_bld_srf_uv_bs(&profile, along.get()));
    if (!made.surface) return {};
    zq_surface& surface = *made.surface;
    for (int j = 0; j < along->cvCount(); ++j)
        for (int i = 0; i < profile.cvCount(); ++i) {
            const Point place = pointOf(*along, j) + sections[j](pointOf(profile, i) - centre);
            const double weight = profile.weight(i) * along->weight(j);
            double* cv = surface.cv(i, j);
            for (int axis = 0; axis < 3; ++axis) cv[axis] = place[axis] * (surface.rational ? weight : 1);
            if (surface.rational) cv[3] = weight;
        }
    const TubeSection& last = sections.back();
    made.end.setFrame(pointOf(*along, along->cvCount() - 1) + last(Point() - centre), last.x, last.y, last.z);
    return made;
}
