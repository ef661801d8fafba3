// Both curves become rows of places. A tree of boxes around the spans leaves few pairs of them; in each, a walk down to the least
// distance begins wherever the lines between two places are nearer than those beside them.
#include "shapes/curves/nearest_pair.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/box_tree.h"
#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/surfaces/primitives.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

constexpr int kInSpan = 8;

struct LinePair {
    double s = 0, t = 0;       ///< shares of them
    double apart2 = HUGE_VAL;  ///< the square of their distance
};
/// Where two lines come nearest to each other.
LinePair nearest(const Point& a, const Point& b, const Point& c, const Point& d) {
    const Vector u = b - a, v = d - c, w = a - c;
    const double uu = u.length2(), uv = dot(u, v), vv = v.length2(), uw = dot(u, w), vw = dot(v, w);
    const double determinant = uu * vv - uv * uv;
    double s = determinant > 1e-12 * uu * vv ? std::clamp((uv * vw - vv * uw) / determinant, 0.0, 1.0) : 0;
    const double t = vv > 0 ? std::clamp((uv * s + vw) / vv, 0.0, 1.0) : 0;
    if (uu > 0) s = std::clamp((uv * t - uw) / uu, 0.0, 1.0);
    return {s, t, (w + u * s - v * t).length2()};
}
double apart2(const Point& a, const Point& b, const Point& c, const Point& d) {
    return nearest(a, b, c, d).apart2;
}

struct Row {
    explicit Row(const zq_spline& spline) : view(spline) {
        const double* knot = spline.knots.data() + spline.degree - 1;
        for (int i = 0; i < spline.spans; ++i)
            if (knot[i + 1] > knot[i]) knots.push_back(knot[i]);
        knots.push_back(spline.end());
        for (size_t i = 0; i + 1 < knots.size(); ++i) {
            qx::Box box;
            for (int k = 0; k <= kInSpan; ++k) box.include(points.emplace_back(at(parameter(i, k))));
            // So far does the curve stray from the lines between them: a sixth of a second difference, and something to spare.
            double bend = 0, step2 = 0;
            for (int k = 0; k < kInSpan; ++k)
                step2 = std::max(step2, distance2(place(i, k), place(i, k + 1)));
            steps.push_back(std::sqrt(step2));
            for (int k = 1; k < kInSpan; ++k) {
                const Vector before = place(i, k) - place(i, k - 1), behind = place(i, k + 1) - place(i, k);
                bend = std::max(bend, (behind - before).length());
            }
            strays.push_back(0.3 * bend);
            double bow = 0;
            const Point &from = place(i, 0), &to = place(i, kInSpan);
            for (int k = 1; k < kInSpan; ++k) bow = std::max(bow, apart2(place(i, k), place(i, k), from, to));
            bows.push_back(std::sqrt(bow) + strays[i]);
            const Vector aside(strays[i], strays[i], strays[i]);
            const Point low = box.min() - aside, high = box.max() + aside;
            box.include(low), box.include(high);
            boxes.push_back(box);
        }
    }

    double parameter(size_t span, double k) const {
        return std::lerp(knots[span], knots[span + 1], k / kInSpan);
    }
    const Point& place(size_t span, int k) const { return points[span * (kInSpan + 1) + k]; }
    Point at(double t) const {
        double out[5] = {};
        nurbs::evaluate(view, t, 0, out);
        return Point(out[0], out[1], view.dim > 2 ? out[2] : 0);
    }
    /// With two derivatives, as the span has them.
    void at(size_t span, double t, Vector* out) const {
        double d[3 * 5] = {};
        nurbs::evaluate(view, t, 2, d, t >= knots[span + 1] ? nurbs::Side::Left : nurbs::Side::Right);
        for (int k = 0; k < 3; ++k)
            out[k] = Vector(d[k * view.dim], d[k * view.dim + 1], view.dim > 2 ? d[k * view.dim + 2] : 0);
    }

    const nurbs::SplineView view;
    std::vector<double> knots;
    // Of spans
    std::vector<double> steps;         ///< the longest from place to place
    std::vector<double> strays, bows;  ///< from the lines between these, and from the one from end to end
    std::vector<Point> points;
    std::vector<qx::Box> boxes;
};

/// Downhill by Newton's method, with a share of the steepest way where that doesn't lead down. It stays on two spans: behind a knot there
/// may be a corner.
void walk(const Row& a, size_t i, const Row& b, size_t j, double& s, double& t, double& best2) {
    const double *endsA = &a.knots[i], *endsB = &b.knots[j];
    constexpr int kSteps = 30;
    double damping = 0, x = s, y = t;
    Vector A[3], B[3];
    double here = HUGE_VAL, gradient[2] = {}, hessian[3] = {};
    for (int step = 0; step < kSteps; ++step) {
        a.at(i, x, A), b.at(j, y, B);
        const Vector apart = A[0] - B[0];
        const double there = apart.length2();
        if (there < here) {
            const bool isDone = here - there <= 1e-15 * there;
            best2 = here = there, s = x, t = y, damping *= 0.1;
            if (isDone) break;
            gradient[0] = dot(apart, A[1]), gradient[1] = -dot(apart, B[1]);
            hessian[0] = A[1].length2() + dot(apart, A[2]), hessian[1] = -dot(A[1], B[1]);
            hessian[2] = B[1].length2() - dot(apart, B[2]);
        } else {
            damping = std::max(10 * damping, 1e-3);
        }
        // An end holds what would leave over it.
        const bool holdsS = (s <= endsA[0] && gradient[0] >= 0) || (s >= endsA[1] && gradient[0] <= 0);
        const bool holdsT = (t <= endsB[0] && gradient[1] >= 0) || (t >= endsB[1] && gradient[1] <= 0);
        if (holdsS && holdsT) break;
        double ways[2];
        for (;; damping = std::max(10 * damping, 1e-3)) {
            const double p = hessian[0] + damping * A[1].length2(), q = hessian[2] + damping * B[1].length2();
            const double mixed = holdsS || holdsT ? 0 : hessian[1], determinant = p * q - mixed * mixed;
            ways[0] = holdsS ? 0 : (-gradient[0] * q + gradient[1] * mixed) / determinant;
            ways[1] = holdsT ? 0 : (-gradient[1] * p + gradient[0] * mixed) / determinant;
            if ((holdsS || p > 0) && (holdsT || q > 0) && (holdsS || holdsT || determinant > 0)) break;
            if (!(damping < 1e9)) return;
        }
        x = std::clamp(s + ways[0], endsA[0], endsA[1]);
        y = std::clamp(t + ways[1], endsB[0], endsB[1]);
        if (x == s && y == t) break;
    }
}

}  // namespace

NearestPair MC_nearest_pair(const zq_spline& first, const zq_spline& second) {
    if (!nurbs::isSound(&first) || !nurbs::isSound(&second) || first.dim != second.dim) return {};
    if (first.dim < 2 || first.dim > 3) return {};
    const Row a(first), b(second);
    const qx::BoxTree tree(a.boxes), others(b.boxes);
    double best2 = HUGE_VAL;
    NearestPair best;
    const auto look = [&](int32_t i, int32_t j) {
        const double apart = apart2(a.place(i, 0), a.place(i, kInSpan), b.place(j, 0), b.place(j, kInSpan));
        if (std::sqrt(apart) - a.bows[i] - b.bows[j] > std::sqrt(best2)) return;
        const double strays = a.strays[i] + b.strays[j];
        // Lines that are too far apart needn't be looked at.
        const double reach = std::sqrt(best2) + strays + a.steps[i] + b.steps[j];
        LinePair lines[kInSpan][kInSpan];
        for (int k = 0; k < kInSpan; ++k)
            for (int l = 0; l < kInSpan; ++l)
                if (distance2(a.place(i, k), b.place(j, l)) <= reach * reach)
                    lines[k][l] = nearest(a.place(i, k), a.place(i, k + 1), b.place(j, l), b.place(j, l + 1));
        for (int k = 0; k < kInSpan; ++k)
            for (int l = 0; l < kInSpan; ++l) {
                const LinePair& here = lines[k][l];
                if (std::sqrt(here.apart2) - strays > std::sqrt(best2)) continue;
                // By as much as the curves stray from the lines, one beside it may only seem nearer.
                const double least = std::max(0., (1 - 1e-12) * std::sqrt(here.apart2) - strays);
                bool isLeast = true;
                for (int m = std::max(k - 1, 0); m < std::min(k + 2, kInSpan); ++m)
                    for (int n = std::max(l - 1, 0); n < std::min(l + 2, kInSpan); ++n)
                        isLeast = isLeast && least * least <= lines[m][n].apart2;
                if (!isLeast) continue;
                double s = a.parameter(i, k + here.s), t = b.parameter(j, l + here.t), found = HUGE_VAL;
                walk(a, i, b, j, s, t, found);
                if (found < best2) best2 = found, best.t1 = s, best.t2 = t;
            }
    };
    // What is near already leaves fewer pairs: a few spans of one curve, each with what is nearest to it.
    constexpr size_t kFirst = 16;
    for (size_t i = 0; i < a.boxes.size(); i += 1 + a.boxes.size() / kFirst) {
        double most2 = HUGE_VAL;
        const Point& from = a.place(i, 0);
        const int32_t near =
            others.nearest(from, most2, [&](int32_t j) { return distance2(b.place(j, 0), from); });
        if (near >= 0) look(static_cast<int32_t>(i), near);
    }
    tree.forPairs(
        others, [&](const qx::Box& x, const qx::Box& y) { return distance2(x, y) < best2; }, look);
    if (!(best2 < HUGE_VAL)) return {};
    const Point at[2] = {a.at(best.t1), b.at(best.t2)};
    for (const int k : {0, 1}) std::copy_n(at[k].data(), 3, best.places[k]);
    best.distance = std::sqrt(best2);
    return best;
}

std::optional<PlaneCrossing> MC_nearest_crossing(const zq_spline& curve, const double* point,
                                                 const double* normal, double tolerance) {
    zq_mmbox box;
    if (!nurbs::isSound(&curve) || curve.dim != 3 || zq_box_get(&curve, &box) != 0) return std::nullopt;
    for (int k = 0; k < 3; ++k)
        box.min[k] = std::min(box.min[k], point[k]), box.max[k] = std::max(box.max[k], point[k]);
    const ZqOwned<zq_surface> plane(zq_srf_ipl(point, normal, &box));
    const ZqOwned<zq_curve> whole(plane ? zq_crv_bs(zq_bs_copy(&curve)) : nullptr);
    if (!whole) return std::nullopt;
    const auto header = zq_bld_csxh_eps(whole.get(), plane.get(), tolerance);
    if (zq_x_crv_srf_eps(header.get()) != 0 || header->hits.empty()) return std::nullopt;
    const auto away = [&](const zq_csxd& hit) { return distance2(Point(hit.curvePoint), Point(point)); };
    const zq_csxd& nearest = *std::ranges::min_element(header->hits, {}, away);
    PlaneCrossing crossing{nearest.t, {}, header->hits.size() == 1 && !nearest.overlap};
    std::copy_n(nearest.curvePoint, 3, crossing.place);
    return crossing;
}
