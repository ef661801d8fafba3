#include "shapes/regions/plane_sections.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <memory>
#include <numeric>
#include <tuple>

#include "application/tolerances.h"
#include "base/linear/matrix.h"
#include "base/linear/shapes.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/region.h"
#include "nurbs/meeting/sections.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/surfaces/uv_domain.h"
#include "shapes/chains/pieces.h"
#include "shapes/regions/uv_clip.h"
#include "shapes/regions/uv_step.h"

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
                        double tolerance, std::vector<PlaneSection>& sections) {
    const bool alongV = surface.v.spans > surface.u.spans;
    const zq_surface::Direction& d = alongV ? surface.v : surface.u;
    if (d.spans < 2 || liesIn(plane, surface, tolerance)) return true;
    zq_surface *before = static_cast<zq_surface*>(zq_copy(&surface)), *behind = nullptr;
    const bool isCut = zq_srf_div(d.knots[d.degree - 1 + d.spans / 2], alongV ? 2 : 1, &before, &behind) == 0;
    const ZqOwned<zq_surface> halves[] = {ZqOwned<zq_surface>(before), ZqOwned<zq_surface>(behind)};
    if (!isCut) return true;
    std::vector<PlaneSection> found;
    for (const ZqOwned<zq_surface>& half : halves)
        if (!MS_cut_with_plane(half.get(), face, plane, tolerance, found)) return false;
    MS_keep_edges_once(found, tolerance);
    std::ranges::move(found, std::back_inserter(sections));
    return true;
}

/// Edges lie as near when faces are stitched.
static double nearOf(double tolerance) {
    return 2 * tolerance + get_max_continuity_gap();
}

/// Beside the middle of this stretch there is nothing of the surface, or of the face, on one side.
static bool endsAlong(const zq_surface& surface, const zq_face* face, const zq_spline& uvCurve,
                      const CurveStretch& part, double near) {
    double uv[4], way[4];
    if (zq_eval_bs_1(std::midpoint(part.from, part.to), &uvCurve, uv, way) != 0) return false;
    const auto isThere = [&](double aside) {
        const auto step = MO_uv_step_aside(surface, uv, way, aside);
        if (!step) return true;
        const double at[] = {uv[0] + (*step)[0], uv[1] + (*step)[1]};
        const auto isOn = [](const zq_surface::Direction& d, double t) {
            return t >= d.start() && t <= d.end();
        };
        const bool isBeyond[] = {!isOn(surface.u, at[0]), !isOn(surface.v, at[1])};
        if (isBeyond[0] || isBeyond[1]) {
            const nurbs::UvDomain domain(surface);
            for (const int c : {0, 1})
                if (isBeyond[c] && !domain.closes(c)) return false;
        }
        if (!face || !face->outer) return true;
        zq_mmbox around;
        for (const int c : {0, 1}) std::tie(around.min[c], around.max[c]) = std::minmax(uv[c], at[c]);
        return nurbs::Region(face, around).contains(at[0], at[1], 0);
    };
    return !isThere(near) || !isThere(-near);
}

bool MS_cut_with_plane(const zq_surface* surface, const zq_face* face, const qxLinear::Plane& plane,
                       double tolerance, std::vector<PlaneSection>& sections) {
    if (surface && !MS_can_meet_plane(*surface, {}, plane, tolerance)) return true;
    zq_Hsegs found;
    const int status =
        zq_srf_contour_2crv(surface, plane.point().data(), plane.normal().data(), tolerance, &found);
    if (status == ZQ_SECTION_COINCIDENT) return cutByHalves(*surface, face, plane, tolerance, sections);
    if (status != ZQ_SECTION_DONE) return false;
    for (const zq_xseg& branch : found.segments) {
        ZqOwned<zq_spline> whole(MC_merge_to_single_bspline(branch.space));
        const ZqOwned<zq_spline> onSurface(MC_merge_to_single_bspline(branch.curve1));
        if (!whole || !onSurface) return false;
        const auto isEdge = [&](const CurveStretch& part) {
            return endsAlong(*surface, face, *onSurface, part, nearOf(tolerance));
        };
        if (!face || !face->outer) {
            const bool isAtEnd = isEdge({whole->start(), whole->end()});
            sections.push_back({std::move(whole), isAtEnd});
            continue;
        }
        for (const CurveStretch& part : MO_uv_stretches_in_face(onSurface.get(), face))
            if (zq_spline* curve = zq_bs_trim(part.from, part.to, whole.get()))
                sections.push_back({ZqOwned<zq_spline>(curve), isEdge(part)});
    }
    return true;
}

std::vector<bool> MS_spare_edges(std::span<const PlaneSection* const> sections, double tolerance) {
    std::vector<bool> isSpare(sections.size());
    const double near = nearOf(tolerance);
    std::vector<std::unique_ptr<const nurbs::CurveSearch>> searches(sections.size());
    const auto liesOn = [&](const double* place, size_t other) {
        const zq_mmbox* box = zq_box(sections[other]->curve.get());
        for (int k = 0; k < 3; ++k)
            if (!box || place[k] < box->min[k] - near || place[k] > box->max[k] + near) return false;
        if (!searches[other])
            searches[other] = std::make_unique<nurbs::CurveSearch>(sections[other]->curve.get());
        nurbs::CurvePoint found;
        return searches[other]->closest(place, found, near);
    };
    const auto isThereTwice = [&](size_t number) {
        const zq_spline& curve = *sections[number]->curve;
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
            for (size_t other = 0; other < sections.size() && !isCovered; ++other)
                isCovered = other != number && !isSpare[other] && liesOn(place, other);
            if (!isCovered) return false;
        }
        return reach > 2 * near;  // shorter ones lie on whatever they join
    };
    for (size_t i = sections.size(); i-- > 0;) isSpare[i] = sections[i]->isEdge && isThereTwice(i);
    return isSpare;
}

void MS_keep_edges_once(std::vector<PlaneSection>& sections, double tolerance) {
    std::vector<const PlaneSection*> all;
    for (const PlaneSection& section : sections) all.push_back(&section);
    const std::vector<bool> isSpare = MS_spare_edges(all, tolerance);
    for (size_t i = 0; i < sections.size(); ++i)
        if (isSpare[i]) sections[i].curve.reset();
    std::erase_if(sections, [](const PlaneSection& section) { return !section.curve; });
}
