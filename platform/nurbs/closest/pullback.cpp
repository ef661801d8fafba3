#include "nurbs/closest/pullback.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/closest/surface_walk.h"
#include "nurbs/closest/unrolled.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/hermite.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/surface_knots.h"

using namespace nurbs;

namespace {

/// Beside the other parameter's speed: so slow a one stands still, at a pole, and any value of it is right.
constexpr double kStandsStill = 1e-7;
/// Of a determinant's terms: below it their difference is mostly rounding, and a Newton step would leap.
constexpr double kSteps = 1e-9;
/// The same for slopes. They only shape the curve between its points, so that a poor one is better than half of one.
constexpr double kSlopes = 1e-12;
/// The cosine between a surface and the way to a point whose nearest place is no foot: more than rounding leaves of a foot.
constexpr double kLeans = 1e-3;

std::vector<double> distinctKnots(const zq_spline& s, double from, double to) {
    std::vector<double> values = {from};
    for (int i = 0; i <= s.spans; ++i)
        if (const double t = s.knots[s.degree - 1 + i]; t > values.back() && t < to) values.push_back(t);
    values.push_back(to);
    return values;
}

/// Follows the feet of a curve's points over a surface.
class Feet {
 public:
    Feet(const zq_surface& surface, const zq_spline& spline, SearchEffort* effort)
        : m_view(surface),
          m_sizes{surface.u.end() - surface.u.start(), surface.v.end() - surface.v.start()},
          m_surface(surface),
          m_search(&surface),
          m_spline(spline),
          m_effort(effort) {}

    /// Walks along once, so that every later question knows which turn of the surface it is on.
    bool follow(const std::vector<double>& breaks, const double* uv0, const double* uv1) {
        constexpr int kSteps = 16;
        double last[2];
        for (size_t i = 1; i < breaks.size(); ++i)
            for (int k = i == 1 ? 0 : 1; k <= kSteps; ++k) {
                Step step;
                step.t = breaks[i - 1] + (breaks[i] - breaks[i - 1]) * k / kSteps;
                const bool isFirst = m_steps.empty();
                if (!footAt(step.t, isFirst ? uv0 : last, step.uv)) return false;
                std::copy_n(step.uv, 2, last);
                m_steps.push_back(step);
            }
        if (uv1) std::copy_n(uv1, 2, m_steps.back().uv);
        m_isEndGiven = uv1 != nullptr;
        if (uv0) std::copy_n(uv0, 2, m_steps.front().uv);
        return true;
    }

    /// Whether the feet leap somewhere: where the curve is equally far from two places of the surface, no curve on it is
    /// the nearest one all along. Tells up to where it is.
    bool leap(double tolerance, double& reached) {
        constexpr int kMostFalls = 100;
        int falls = 0;
        for (size_t i = 1; i < m_steps.size(); ++i) {
            Step a = m_steps[i - 1], b = m_steps[i];
            if (comeTogether(a, b, tolerance)) continue;
            reached = a.t;
            // On a hill's axis a step may have fallen to another side than those before it, which is as near.
            const bool isKnown = b.t == m_steps[i].t, isGiven = i + 1 == m_steps.size() && m_isEndGiven;
            if ((isKnown && isGiven) || ++falls > kMostFalls || !footAt(b.t, a.uv, b.uv)) return true;
            if (Step same = b; !comeTogether(a, same, tolerance)) return true;
            if (isKnown)
                m_steps[i] = b;
            else
                m_steps.insert(m_steps.begin() + static_cast<std::ptrdiff_t>(i), b);
        }
        return false;
    }

    bool at(double t, HermiteNode& node) {
        double p[6], s[18];
        node.t = t;
        if (!footBetween(t, node.place)) return false;
        note(t, node.place);
        for (const bool behind : {false, true}) {
            if (!evaluate(SplineView(m_spline), t, 1, p, behind ? Side::Right : Side::Left)) return false;
            if (!m_surface.at(node.place, 2, s)) return false;
            const bool held[] = {isHeld(node.place, p, s, 0), isHeld(node.place, p, s, 1)};
            slope(p, s, held, behind ? node.after : node.before);
        }
        return true;
    }

    /// How far the surface's point at uv lies from the foot at t.
    double off(double t, const double* uv) const {
        double foot[2], p[3], q[3];
        if (!footBetween(t, foot) || !m_surface.at(foot, 0, p) || !m_surface.at(uv, 0, q)) return HUGE_VAL;
        return zq_v_dist(p, q, 3);
    }

 private:
    struct Step {
        double t, uv[2];
    };

    /// Between two sides of a hill a search may fall to either. The nearer to what is known it begins, the surer it stays on one.
    void note(double t, const double* uv) {
        const auto next = std::ranges::lower_bound(m_steps, t, {}, &Step::t);
        if (next != m_steps.begin() && next != m_steps.end() && next->t > t)
            m_steps.insert(next, {t, {uv[0], uv[1]}});
    }

    /// Feet that run faster than the curve still come together between steps that are short enough. Where they don't, a and b end
    /// before and behind the leap.
    bool comeTogether(Step& a, Step& b, double tolerance) const {
        constexpr int kHalvings = 40;
        for (int i = 0; i < kHalvings; ++i) {
            double p[3], q[3];
            zq_eval_bs_0(a.t, &m_spline, p), zq_eval_bs_0(b.t, &m_spline, q);
            if (m_surface.wayBetween(a.uv, b.uv) <= zq_v_dist(p, q, 3) + tolerance) return true;
            Step middle{0.5 * (a.t + b.t), {}};
            if (!footAt(middle.t, a.uv, middle.uv)) return false;
            const bool isBefore =
                m_surface.wayBetween(a.uv, middle.uv) > m_surface.wayBetween(middle.uv, b.uv);
            (isBefore ? b : a) = middle;
        }
        return false;
    }

    /// The foot between two that are known. Of places that are as near, as on all sides of a hill, it is the one next to them.
    bool footBetween(double t, double* uv) const {
        const auto next = std::upper_bound(m_steps.begin() + 1, m_steps.end() - 1, t,
                                           [](double value, const Step& step) { return value < step.t; });
        const Step &a = *(next - 1), &b = *next;
        const double share = (t - a.t) / (b.t - a.t);
        double near[2];
        for (int i = 0; i < 2; ++i) near[i] = std::lerp(a.uv[i], b.uv[i], share);
        if (!footAt(t, near, uv)) return false;

        constexpr double kRoom = 0.25;
        const double apart =
            std::max(std::abs(b.uv[0] - a.uv[0]) / m_sizes[0], std::abs(b.uv[1] - a.uv[1]) / m_sizes[1]);
        Window around;
        bool isAside = false;
        for (int i = 0; i < 2; ++i) {
            const auto [low, high] = std::minmax(a.uv[i], b.uv[i]);
            const double room = kRoom * apart * m_sizes[i];
            around.from[i] = m_surface.intoDomain(low - room, i);
            around.to[i] = m_surface.intoDomain(high + room, i);
            isAside = isAside || uv[i] < low - room || uv[i] > high + room;
            if (near[i] < around.from[i] || near[i] > around.to[i]) return true;  // over a seam
        }
        if (!isAside) return true;
        double point[3], place[3];
        if (zq_eval_bs_0(t, &m_spline, point) != 0 || !m_surface.at(uv, 0, place)) return false;
        const double distance = zq_v_dist(point, place, 3), same = kSame * (distance + zq_v_len(point, 3));
        const SurfacePoint beside = walkDown(m_view, point, around, near[0], near[1], 0.01 * same);
        if (beside.distance > distance + same) return true;
        uv[0] = beside.u, uv[1] = beside.v;
        polish(point, uv);
        return true;
    }

    bool footAt(double t, const double* near, double* uv) const {
        double point[3];
        SurfacePoint foot;
        if ((m_effort && m_effort->isSpent()) || zq_eval_bs_0(t, &m_spline, point) != 0) return false;
        // Where the surface lies on itself, the search stays on the sheet on which it starts.
        const auto start = near ? std::optional(m_surface.rolledUp(near)) : std::nullopt;
        if (!m_search.closest(point, foot, HUGE_VAL, start ? start->data() : nullptr)) return false;
        if (m_effort) m_effort->add(foot.patches);
        uv[0] = foot.u, uv[1] = foot.v;
        polish(point, uv);
        if (!near) return true;
        m_surface.moveNear(near, uv);
        // At a pole any parameter is right: the one it comes from runs on.
        double s[9];
        if (!m_surface.at(uv, 1, s)) return false;
        const double u = zq_v_len(s + 3, 3), v = zq_v_len(s + 6, 3);
        if (u < kStandsStill * v) uv[0] = near[0];
        if (v < kStandsStill * u) uv[1] = near[1];
        return true;
    }

    /// The distance tells a foot to half of all digits only. Where it stands upright tells the rest: Newton steps inside the
    /// domain, as long as they shrink. On a border or a crease, where the way to the point leans, that parameter stays, and the
    /// other one goes on along it. So it does on a seam: what runs along it must not change sides.
    void polish(const double* point, double* uv) const {
        double at[2] = {uv[0], uv[1]}, nearest = HUGE_VAL, last = HUGE_VAL;
        bool held[2] = {};
        for (int step = 0; step < 8; ++step) {
            double s[18], r[3];
            if (!m_surface.at(at, 2, s)) return;
            zq_V_ApbB(s, -1, point, r, 3);
            const double distance = zq_v_len(r, 3);
            if (distance > nearest + kRounding * (distance + zq_v_len(point, 3))) return;
            std::copy_n(at, 2, uv), nearest = std::min(nearest, distance);
            const double *u = s + 3, *v = s + 6;
            const double lengths[] = {zq_v_len(u, 3), zq_v_len(v, 3)};
            const double a = zq_v_dot(u, u, 3) + zq_v_dot(r, s + 9, 3),
                         b = zq_v_dot(u, v, 3) + zq_v_dot(r, s + 12, 3),
                         c = zq_v_dot(v, v, 3) + zq_v_dot(r, s + 15, 3), det = a * c - b * b;
            const double gu = zq_v_dot(r, u, 3), gv = zq_v_dot(r, v, 3);
            if (step == 0) {
                held[0] = std::abs(gu) > kLeans * distance * lengths[0];
                held[1] = std::abs(gv) > kLeans * distance * lengths[1];
            }
            if (!(a > 0 && c > 0 && det > kSteps * a * c) || (held[0] && held[1])) return;
            double du = held[0] ? 0 : (b * gv - c * gu) / det, dv = held[1] ? 0 : (b * gu - a * gv) / det;
            if (const double most = m_surface.insideDomain(at[0], du, 0); held[0] || most != du)
                du = most, dv = m_surface.insideDomain(at[1], -(gv + b * du) / c, 1);
            else if (const double mostV = m_surface.insideDomain(at[1], dv, 1); held[1] || mostV != dv)
                dv = mostV, du = m_surface.insideDomain(at[0], -(gu + b * dv) / a, 0);
            const double size = std::hypot(du * lengths[0], dv * lengths[1]);
            if (!(size < 0.5 * last)) return;
            at[0] += du, at[1] += dv, last = size;
        }
    }

    /// The surface would come nearer to the point if it didn't end or bend sharply there.
    bool isHeld(const double* uv, const double* point, const double* s, int direction) const {
        constexpr double kUpright = 1e-6, kNoise = 1e4 * kRounding;
        const double* way = s + 3 * (1 + direction);
        double r[3];
        zq_V_ApbB(s, -1, point, r, 3);
        const double length = zq_v_len(r, 3), off = std::abs(zq_v_dot(r, way, 3));
        if (m_surface.isOnBorder(uv, direction)) return off > kUpright * length * zq_v_len(way, 3);
        return off > std::max(kLeans * length, kNoise * zq_v_len(point, 3)) * zq_v_len(way, 3);
    }

    /// How the foot moves with the curve's point p, whose derivative follows it. At a border it slides along that.
    static void slope(const double* p, const double* s, const bool* isHeld, double* out) {
        double a = 0, b = 0, c = 0, gu = 0, gv = 0, uu = 0, vv = 0;
        for (int k = 0; k < 3; ++k) {
            const double r = s[k] - p[k], su = s[3 + k], sv = s[6 + k];
            uu += su * su, vv += sv * sv;
            a += su * su + r * s[9 + k], b += su * sv + r * s[12 + k], c += sv * sv + r * s[15 + k];
            gu += su * p[3 + k], gv += sv * p[3 + k];
        }
        const double det = a * c - b * b, still = kStandsStill * kStandsStill;
        if (uu < still * vv || vv < still * uu) {  // at a pole
            out[0] = uu > vv ? gu / uu : 0, out[1] = vv > uu ? gv / vv : 0;
        } else if (isHeld[0] || isHeld[1]) {
            out[0] = isHeld[0] ? 0 : gu / a, out[1] = isHeld[1] ? 0 : gv / c;
        } else if (std::abs(det) > kSlopes * uu * vv) {
            out[0] = (c * gu - b * gv) / det, out[1] = (a * gv - b * gu) / det;
        } else {
            out[0] = uu > vv ? gu / uu : 0, out[1] = vv > uu ? gv / vv : 0;
        }
    }

    /// Of distances: where several feet become one, they hardly differ long before.
    static constexpr double kSame = 1e-10;

    const SurfaceView m_view;
    const double m_sizes[2];  ///< of the domain
    const Unrolled m_surface;
    const SurfaceSearch m_search;
    const zq_spline& m_spline;
    SearchEffort* const m_effort;
    std::vector<Step> m_steps;
    bool m_isEndGiven = false;
};

/// Turns a derivative into a given direction; its length stays.
void turn(double* derivative, const double* direction) {
    const double length = zq_v_len(direction, 2), speed = zq_v_len(derivative, 2);
    if (length > 0) zq_V_aA(speed / length, direction, derivative, 2);
}

bool areNumbers(const double* uv) {
    return !uv || (std::isfinite(uv[0]) && std::isfinite(uv[1]));
}

}  // namespace

int rma_pullback(const zq_surface* surface, const zq_spline* spline, double t0, const double* uv0,
                 const double* direction0, double t1, const double* uv1, const double* direction1,
                 double tolerance, int spans, zq_spline** result, double* reached, SearchEffort* effort) {
    if (reached) *reached = t0;
    if (!result || !isSound(surface) || surface->dim != 3 || !isSound(spline) || spline->dim != 3) return -1;
    if (surface->rational < 0 || spline->rational < 0 || !(tolerance > 0)) return -1;
    if (!(t0 >= spline->start() && t0 < t1 && t1 <= spline->end())) return -1;
    for (const double* pair : {uv0, direction0, uv1, direction1})
        if (!areNumbers(pair)) return -1;

    Feet feet(*surface, *spline, effort);
    HermiteTask task;
    task.dim = 2;
    task.breaks = distinctKnots(*spline, t0, t1);
    task.tolerance = tolerance;
    task.spans = spans;
    if (!feet.follow(task.breaks, uv0, uv1)) return -1;
    double last = t0;
    if (feet.leap(tolerance, last)) {
        if (reached) *reached = last;
        return -1;
    }
    task.off = [&](double t, const double* uv) { return feet.off(t, uv); };
    task.at = [&](double t, const double*, HermiteNode& node) {
        if (!feet.at(t, node)) return false;
        if (t == t0) {
            if (uv0) std::copy_n(uv0, 2, node.place);
            if (direction0) turn(node.after, direction0);
        } else if (t == t1) {
            if (uv1) std::copy_n(uv1, 2, node.place);
            if (direction1) turn(node.before, direction1);
        }
        return true;
    };
    zq_spline* made = hermiteFit(task, reached);
    if (made) *result = made;
    return made ? 0 : -1;
}

int rma_pushforward(const zq_surface* surface, const zq_spline* uvSpline, double tolerance,
                    zq_spline** result) {
    if (!result || !isSound(surface) || surface->dim != 3 || !isSound(uvSpline) || uvSpline->dim < 2)
        return -1;
    if (surface->rational < 0 || uvSpline->rational < 0 || !(tolerance > 0)) return -1;
    const Unrolled unrolled(*surface);
    const SplineView curve(*uvSpline);
    // Knots that the curve doesn't need are taken out afterwards, for a share of the tolerance.
    constexpr double kForSpans = 0.7, kForKnots = 0.2;
    HermiteTask task;
    task.breaks = distinctKnots(*uvSpline, uvSpline->start(), uvSpline->end());
    task.tolerance = kForSpans * tolerance;
    task.at = [&](double t, const double*, HermiteNode& node) {
        node.t = t;
        for (const bool behind : {false, true}) {
            double uv[2 * 5], s[9];
            if (!evaluate(curve, t, 1, uv, behind ? Side::Right : Side::Left) || !unrolled.at(uv, 1, s))
                return false;
            std::copy_n(s, 3, node.place);
            const double* speed = uv + curve.dim;
            zq_V_aApbB(speed[0], s + 3, speed[1], s + 6, behind ? node.after : node.before, 3);
        }
        return true;
    };
    task.off = [&](double t, const double* place) {
        double uv[5], s[3];
        if (!evaluate(curve, t, 0, uv) || !unrolled.at(uv, 0, s)) return HUGE_VAL;
        return zq_v_dist(s, place, 3);
    };
    zq_spline* made = hermiteFit(task);
    if (!made) return -1;
    zq_bs_rem_kn_red(made, kForKnots * tolerance);
    zq_set_form_bs(made);
    *result = made;
    return 0;
}
