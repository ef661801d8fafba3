/*
 * Projects curves onto surfaces, either along one direction or along the surface's normals, and
 * gives the results as curves in the surface's parameters. The first way extrudes the curve into a
 * sheet and intersects that with the surface through MO_intersect_surfaces. The second samples the
 * curve, finds the stretches whose nearest places are feet of perpendiculars, and pulls each
 * stretch back by itself. MO_uv_curve_in_space goes the other way, from parameters to a curve in
 * space.
 */
#include "geometry/engines/project.h"

#include <algorithm>
#include <cmath>

#include "geometry/curves/pieces.h"
#include "geometry/curves/refit.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/closest/pullback.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/meeting/sections.h"
#include "nurbs/surfaces/primitives.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// No longer than what joins the two at their farthest.
double reach(const zq_spline& curve, const zq_surface& surface) {
    // The diagonal of the box round both boxes. Extents 0 to 1 and 3 to 5 on one axis make a side
    // of 5, gap included.
    const zq_mmbox* a = zq_box(&curve);
    const zq_mmbox* b = zq_box(&surface);
    double length = 0;
    for (int i = 0; i < 3; ++i) {
        const double side = std::max(a->max[i], b->max[i]) - std::min(a->min[i], b->min[i]);
        length += side * side;
    }
    return std::sqrt(length);
}

// ---- Along normals

class Normals {
 public:
    Normals(const zq_spline& curve, const zq_surface& surface) : m_curve(curve), m_surface(surface) {}

    /// The nearest place of the surface is the foot of a perpendicular, and not its edge.
    bool hit(double t) const {
        double point[4], uv[2], foot[4], normal[4];
        zq_eval1_0(t, &m_curve, point);
        if (!zq_cls_pt_srf(&m_surface, point, uv)) return false;
        zq_eval2_0normal(uv[0], uv[1], &m_surface, foot, normal);
        const Vector way = Point(point) - Point(foot);
        const double length = way.length();
        constexpr double kNear = 1e-4;
        const double kAligned = std::cos(qxLinear::toRadians(0.1));
        // Very near the surface the direction of way means nothing, so the distance alone decides.
        // Elsewhere way may lean 0.1 degrees from the normal, on either side of the surface;
        // multiplying by length avoids a division.
        return length <= kNear || std::abs(dot(way, Vector(normal))) >= kAligned * length;
    }
    /// Where one side hits and the other doesn't, the last place that does.
    double edge(double hitting, double missing) const {
        // Halves the interval 50 times. The result is a parameter that was itself tested as a hit,
        // provided that the first argument was one; it may lie on either side of the other.
        for (int i = 0; i < 50; ++i) {
            const double middle = (hitting + missing) / 2;
            (hit(middle) ? hitting : missing) = middle;
        }
        return hitting;
    }

 private:
    const zq_spline& m_curve;
    const zq_surface& m_surface;
};

}  // namespace

UvCurves MO_project_along(const zq_spline& curve, const zq_surface& surface, const Vector& direction,
                          double tolerance) {
    Vector way = direction;
    if (curve.spans < 1 || curve.dim != 3 || !way.normalize()) return {};
    const double length = reach(curve, surface);
    const ZqOwned<zq_spline> start(zq_bs_copy(&curve));
    // The sheet starts one length behind the curve and is two long, so it reaches equally far both
    // ways. Rational control points hold coordinates times weight: with weight 2, a shift of 5
    // takes 10 off the stored number.
    for (int i = 0; i < start->cvCount(); ++i)
        for (int axis = 0; axis < 3; ++axis)
            start->cv(i)[axis] -= way[axis] * length * (start->rational ? start->cv(i)[3] : 1);
    const ZqOwned<zq_surface> sheet(zq_srf_extr_bs(start.get(), way.data(), 2 * length, 0, 1));
    UvCurves found, onSheet;
    if (!sheet || !MO_intersect_surfaces(surface, *sheet, tolerance, found, onSheet)) return {};
    for (size_t i = 0; i < found.size(); ++i) {
        const zq_spline& along = *onSheet[i];
        // Turns the result so that the sheet's first parameter rises along it: one that goes from
        // 0.8 to 0.2 is reversed.
        if (along.cv(0)[0] > along.cv(along.cvCount() - 1)[0]) zq_bs_rev_dir(found[i].get());
    }
    return found;
}

UvCurves MO_project_normal(const zq_spline& curve, const zq_surface& surface, double tolerance) {
    UvCurves found;
    if (curve.spans < 1 || curve.dim != 3) return found;
    const Normals normals(curve, surface);
    // 16 samples a span, within limits: 1 span gets 64, 10 spans get 160 and 300 spans get 4096.
    const int samples = std::clamp(16 * curve.spans, 64, 4096);
    const auto at = [&](int i) {
        return std::lerp(curve.start(), curve.end(), static_cast<double>(i) / samples);
    };
    double from = 0;
    bool isHitting = false;
    const auto close = [&](double to) {
        zq_spline* uv = nullptr;
        // A stretch that is a single parameter is dropped, and one whose pullback fails is left
        // out without losing the others.
        if (to > from && rma_pullback(&surface, &curve, from, nullptr, nullptr, to, nullptr, nullptr,
                                      tolerance, 0, &uv) == 0)
            found.emplace_back(uv);
    };
    for (int i = 0; i <= samples; ++i) {
        const bool hits = normals.hit(at(i));
        // If samples 10 to 20 hit, the stretch starts between 9 and 10 and ends between 20 and 21.
        // At sample 0 there is nothing before to search, so it starts with the curve.
        if (hits && !isHitting) from = i == 0 ? at(0) : normals.edge(at(i), at(i - 1));
        if (!hits && isHitting) close(normals.edge(at(i - 1), at(i)));
        isHitting = hits;
    }
    if (isHitting) close(curve.end());
    return found;
}

ZqOwned<zq_spline> MO_uv_curve_in_space(const zq_spline& uvCurve, const zq_surface& surface, double tolerance,
                                        nurbs::EvenSpans wanted) {
    const ZqOwned<zq_curve> fitted(zq_crv_fit_bs_uv(&uvCurve, &surface, tolerance));
    if (!fitted) return nullptr;
    ZqOwned<zq_spline> curve(zq_bs_copy(fitted->first));
    if (wanted.spans <= 0) return curve;
    ZqOwned<zq_spline> even(
        zq_bld_bs_kn(3, nullptr, nullptr, 0, wanted.degree, wanted.spans, 0, ZQ_FORM_OPEN, 1));
    // When even spans are wanted but can't be fitted, the answer is null and not the uneven curve.
    return even && MC_bs_mvls_fit_crv(curve.get(), even.get(), 3) >= 0 ? std::move(even) : nullptr;
}

bool MO_intersect_surfaces(const zq_surface& a, const zq_surface& b, double tolerance, UvCurves& onA,
                           UvCurves& onB) {
    const auto meeting = zq_bld_ssxh(&a, &b, tolerance);
    if (!meeting || zq_x_srf_srf_eps(meeting.get()) != ZQ_SECTION_DONE) return false;
    // Both lists grow together, so a segment's two curves stand equally far from their ends.
    // Nothing is cleared first, and a finished intersection without segments still answers true.
    for (const zq_xseg& segment : meeting->segments) {
        onA.emplace_back(MC_merge_to_single_bspline(segment.curve1));
        onB.emplace_back(MC_merge_to_single_bspline(segment.curve2));
    }
    return true;
}
