#include "shapes/regions/plane_sections.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <memory>

#include "application/tolerances.h"
#include "base/linear/matrix.h"
#include "base/linear/shapes.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/meeting/sections.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/chains/pieces.h"
#include "shapes/regions/uv_clip.h"

using qxLinear::Point;

bool MS_can_meet_plane(const zq_surface& surface, const qxLinear::AffineMatrix& toWorld,
                       const qxLinear::Plane& plane, double tolerance) {
    if (surface.dim != 3) return false;
    // The plane is looked at from where the points are.
    const double origin = plane.eval(Point(0, 0, 0) * toWorld);
    const double rise[] = {plane.eval(Point(1, 0, 0) * toWorld) - origin,
                           plane.eval(Point(0, 1, 0) * toWorld) - origin,
                           plane.eval(Point(0, 0, 1) * toWorld) - origin};
    bool isAbove = false, isBelow = false;
    const int stride = surface.stride();
    for (size_t i = 0; i + stride <= surface.cvs.size() && !(isAbove && isBelow); i += stride) {
        const double* cv = &surface.cvs[i];
        const double weight = surface.weightOf(cv);
        const double height = rise[0] * cv[0] + rise[1] * cv[1] + rise[2] * cv[2] + origin * weight;
        // What is no number is nowhere, and left to those who look closer.
        isAbove |= !(height <= -tolerance * weight);
        isBelow |= !(height >= tolerance * weight);
    }
    return isAbove && isBelow;
}

/// Of a surface that lies in the plane as a whole, that is all its control points do.
static bool liesIn(const qxLinear::Plane& plane, const zq_surface& surface, double tolerance) {
    for (size_t i = 0; i + surface.stride() <= surface.cvs.size(); i += surface.stride()) {
        const double *cv = &surface.cvs[i], weight = surface.weightOf(cv);
        if (!(std::abs(plane.eval(Point(cv[0] / weight, cv[1] / weight, cv[2] / weight))) <= tolerance))
            return false;
    }
    return true;
}

/// What is drawn on a grid often has flat parts in the plane, while others of the same surface cross it. Each side of a knot line in the
/// middle is cut by itself.
static bool cutByHalves(const zq_surface& surface, const zq_face* face, const qxLinear::Plane& plane,
                        double tolerance, std::vector<ZqOwned<zq_spline>>& curves) {
    const bool alongV = surface.v.spans > surface.u.spans;
    const zq_surface::Direction& d = alongV ? surface.v : surface.u;
    if (d.spans < 2 || liesIn(plane, surface, tolerance)) return true;
    zq_surface *before = static_cast<zq_surface*>(zq_copy(&surface)), *behind = nullptr;
    const bool isCut = zq_srf_div(d.knots[d.degree - 1 + d.spans / 2], alongV ? 2 : 1, &before, &behind) == 0;
    const ZqOwned<zq_surface> halves[] = {ZqOwned<zq_surface>(before), ZqOwned<zq_surface>(behind)};
    if (!isCut) return true;
    std::vector<ZqOwned<zq_spline>> found;
    for (const ZqOwned<zq_surface>& half : halves)
        if (!MS_cut_with_plane(half.get(), face, plane, tolerance, found)) return false;
    MS_keep_edges_once(found, tolerance);
    std::ranges::move(found, std::back_inserter(curves));
    return true;
}

bool MS_cut_with_plane(const zq_surface* surface, const zq_face* face, const qxLinear::Plane& plane,
                       double tolerance, std::vector<ZqOwned<zq_spline>>& curves) {
    if (surface && !MS_can_meet_plane(*surface, {}, plane, tolerance)) return true;
    zq_Hsegs found;
    const int status =
        zq_srf_contour_2crv(surface, plane.point().data(), plane.normal().data(), tolerance, &found);
    if (status == ZQ_SECTION_COINCIDENT) return cutByHalves(*surface, face, plane, tolerance, curves);
    if (status != ZQ_SECTION_DONE) return false;
    for (const zq_xseg& branch : found.segments) {
        ZqOwned<zq_spline> whole(MC_merge_to_single_bspline(branch.space));
        if (!whole) return false;
        if (!face || !face->outer) {
            curves.push_back(std::move(whole));
            continue;
        }
        const ZqOwned<zq_spline> onSurface(MC_merge_to_single_bspline(branch.curve1));
        for (const auto& [from, to] : MO_uv_stretches_in_face(onSurface.get(), face))
            if (zq_spline* part = zq_bs_trim(from, to, whole.get())) curves.emplace_back(part);
    }
    return true;
}

void MS_keep_edges_once(std::vector<ZqOwned<zq_spline>>& curves, double tolerance) {
    if (curves.size() < 2) return;
    const double near = 2 * tolerance + get_max_continuity_gap();
    std::vector<std::unique_ptr<const nurbs::CurveSearch>> searches(curves.size());
    const auto liesOn = [&](const double* place, size_t other) {
        const zq_mmbox* box = zq_box(curves[other].get());
        for (int k = 0; k < 3; ++k)
            if (!box || place[k] < box->min[k] - near || place[k] > box->max[k] + near) return false;
        if (!searches[other]) searches[other] = std::make_unique<nurbs::CurveSearch>(curves[other].get());
        nurbs::CurvePoint found;
        return searches[other]->closest(place, found, near);
    };
    const auto isThereTwice = [&](size_t number) {
        const zq_spline& curve = *curves[number];
        constexpr int kPlaces = 16;
        double first[3], reach = 0;
        for (int i = 0; i <= kPlaces; ++i) {
            // The middle comes first, where curves that only touch at their ends lie apart.
            const double share = double((i + kPlaces / 2) % (kPlaces + 1)) / kPlaces;
            double place[3];
            if (zq_eval1_0(curve.start() + share * (curve.end() - curve.start()), &curve, place) != 0)
                return false;
            if (i == 0) std::copy_n(place, 3, first);
            reach = std::max(reach, zq_v_dist(place, first, 3));
            bool isCovered = false;
            for (size_t other = 0; other < curves.size() && !isCovered; ++other)
                isCovered = other != number && curves[other] && liesOn(place, other);
            if (!isCovered) return false;
        }
        return reach > 2 * near;  // shorter ones lie on whatever they join
    };
    for (size_t i = curves.size(); i-- > 0;)
        if (isThereTwice(i)) curves[i].reset();
    std::erase(curves, nullptr);
}
