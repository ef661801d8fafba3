#include "shapes/regions/led_by_curve.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>
#include <vector>

#include "nurbs/closest/unrolled.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/fitting/within_edges.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

class Led {
 public:
    Led(const zq_spline& curve, const zq_surface& surface, const Vector* direction, double tolerance)
        : m_curve(curve),
          m_surface(surface),
          m_unrolled(surface),
          m_tolerance(tolerance),
          m_weights(weightsOf(curve)) {
        if (!direction) return;
        m_isAlong = true;
        m_across[0] = direction->orthogonalVector();
        m_across[0].normalize();
        m_across[1] = cross(*direction, m_across[0]);
    }

    ZqOwned<zq_spline> like(const zq_spline& found, const zq_spline* beside) {
        if (!follow(found, beside)) return nullptr;
        correctSteps();
        correctEnds();
        closeRing();
        nurbs::FittedFunction function;
        function.from = m_steps.front().t, function.to = m_steps.back().t;
        function.size = function.dim = m_weights ? 3 : 2;
        function.value = [this](double t, double* out) {
            return at(t, out) && (write(out, weightAt(t)[0], out), true);
        };
        function.joints = joints();
        function.knots = m_curve.knots;
        double slopes[2][3];
        // What closes, closes smoothly, and what comes to an edge at a small angle doesn't leave it before.
        if (!slopeAt(m_steps.front(), slopes[0]) || !slopeAt(m_steps.back(), slopes[1])) return nullptr;
        function.startDerivative = slopes[0], function.endDerivative = slopes[1];
        // How fast parameters run changes along the way, so what they are off is only known afterwards.
        for (const double share : {0.8, 0.4}) {
            auto made = nurbs::fitFunction(function, share * m_tolerance, 2 * found.spans);
            if (!made) return nullptr;
            nurbs::alignCorners(*made, function, [this](double t, bool isBehind, double* slope) {
                const double beside = 1e-9 * (m_steps.back().t - m_steps.front().t);
                Step step{t + (isBehind ? beside : -beside), {}};
                return at(step.t, step.uv) && slopeAt(step, slope);
            });
            nurbs::Polygon bent = *made;
            ZqOwned<zq_spline> spline = read(std::move(*made));
            if (costOf(*spline) > costOf(found)) return nullptr;
            if (bendEnds(bent, slopes))
                if (ZqOwned<zq_spline> its = read(std::move(bent)); isNear(*its)) return its;
            if (isNear(*spline)) return spline;
        }
        return nullptr;
    }

 private:
    struct Step {
        double t, uv[2];
    };

    /// Of a curve that goes on over a seam, each part is fitted by itself. At its ends it bends as the curve does, or flanges along the next
    /// part would have a crease there. False for whole curves, and where it bends so already.
    bool bendEnds(nurbs::Polygon& part, const double (&slopes)[2][3]) const {
        if (m_steps.front().t == m_curve.start() && m_steps.back().t == m_curve.end()) return false;
        // In short spans that moves it least.
        const double *const first = &part.knots[part.degree - 1], *const last = first + part.spans;
        if (!(first[1] > first[0] && last[0] > last[-1])) return false;
        const double knots[] = {std::lerp(first[0], first[1], 0.2), std::lerp(first[0], first[1], 0.4),
                                std::lerp(last[0], last[-1], 0.4), std::lerp(last[0], last[-1], 0.2)};
        nurbs::insertKnots(part, knots);
        const std::vector<double> before = part.cvs;
        for (const bool atEnd : {false, true}) {
            double bend[3];
            if (!bendAt(atEnd, slopes[atEnd], bend)) return false;
            nurbs::leadEnd(part, atEnd, slopes[atEnd], bend);
        }
        constexpr double kNothing = 1e-4;  // of the tolerance: lines need no more spans
        return !std::ranges::equal(part.cvs, before, [this](double now, double then) {
            return std::abs(now - then) <= kNothing * m_tolerance;
        });
    }
    bool bendAt(bool atEnd, const double* slope, double* bend) const {
        constexpr double kStep = 1e-4;
        const double from = (atEnd ? m_steps.back() : m_steps.front()).t,
                     step = (atEnd ? -kStep : kStep) * (m_steps.back().t - m_steps.front().t);
        double beside[2][3];
        for (const int i : {0, 1}) {
            Step place{from + (i + 1) * step, {}};
            if (!at(place.t, place.uv) || !slopeAt(place, beside[i])) return false;
        }
        for (int c = 0; c < (m_weights ? 3 : 2); ++c)
            bend[c] = (4 * beside[0][c] - 3 * slope[c] - beside[1][c]) / (2 * step);
        return true;
    }

    // What is fitted are places times the curve's weights, from the middle of the way, and the weights themselves: all as long as they
    // are in space.

    void write(const double* uv, double weight, double* out) const {
        for (int c = 0; c < 2; ++c) out[c] = weight * m_speeds[c] * (uv[c] - m_middle[c]);
        if (m_weights) out[2] = weight * m_extent;
    }
    ZqOwned<zq_spline> read(nurbs::Polygon&& polygon) const {
        for (int i = 0; i < polygon.cvCount(); ++i) {
            double* cv = polygon.cv(i);
            if (m_weights) cv[2] /= m_extent;
            const double weight = m_weights ? cv[2] : 1;
            // What runs along an edge or a seam keeps to it to the last digit.
            for (int c = 0; c < 2; ++c)
                cv[c] = weight * m_middle[c] + (m_isConstant[c] ? 0 : cv[c] / m_speeds[c]);
        }
        ZqOwned<zq_spline> spline(nurbs::asSpline(std::move(polygon)));
        if (m_weights) spline->dim = 2, spline->rational = 1;
        for (const int c : {0, 1}) {
            // Along normals a way may go round a closed surface, and on.
            const zq_surface::Direction& direction = c ? m_surface.v : m_surface.u;
            const double period = direction.end() - direction.start(), near = m_tolerance / m_speeds[c];
            const double from =
                direction.start() + period * std::floor((m_middle[c] - direction.start()) / period);
            if (std::ranges::all_of(m_steps, [&](const Step& step) {
                    return step.uv[c] >= from - near && step.uv[c] <= from + period + near;
                }))
                nurbs::keepWithin(*spline, c, from, from + period, near);
        }
        zq_boxdel(spline.get());
        zq_set_form_bs(spline.get());
        return spline;
    }
    /// With its derivative.
    std::array<double, 2> weightAt(double t) const {
        std::array<double, 2> weight = {1, 0};
        if (m_weights) zq_eval_bs_1(t, m_weights.get(), &weight[0], &weight[1]);
        return weight;
    }
    static ZqOwned<zq_spline> weightsOf(const zq_spline& curve) {
        if (curve.rational <= 0) return nullptr;
        ZqOwned<zq_spline> weights(zq_bs_copy(&curve));
        weights->dim = 1, weights->rational = 0;
        weights->cvs.clear();
        for (int i = 0; i < curve.cvCount(); ++i) weights->cvs.push_back(curve.weight(i));
        return weights;
    }

    /// Spans take time, and points room.
    static int costOf(const zq_spline& spline) {
        int cost = spline.cvCount();
        for (int i = 0; i < spline.spans; ++i)
            cost += spline.knots[spline.degree + i] > spline.knots[spline.degree - 1 + i];
        return cost;
    }

    /// Notes where the way leads, and by how much a place moves with each parameter at most.
    bool follow(const zq_spline& found, const zq_spline* beside) {
        constexpr int kInSpan = 4;
        constexpr double kSteep = 0.05;  // so much of the way has to lead on below the curve
        m_steps.clear();
        Point last;
        for (int span = 0; span < found.spans; ++span) {
            const double* knot = &found.knots[found.degree - 1 + span];
            if (!(knot[1] > knot[0])) continue;
            for (int k = m_steps.empty() ? 0 : 1; k <= kInSpan; ++k) {
                const double s = std::lerp(knot[0], knot[1], static_cast<double>(k) / kInSpan);
                double t[4] = {s}, S[9];
                Step step;
                if (beside) zq_eval_bs_0(s, beside, t);
                zq_eval_bs_0(s, &found, step.uv);
                step.t = std::clamp(t[0], m_curve.start(), m_curve.end());
                if (!m_unrolled.at(step.uv, 1, S)) return false;
                for (int c = 0; c < 2; ++c)
                    m_speeds[c] = std::max(m_speeds[c], Vector(S + 3 + 3 * c).length());
                if (!m_steps.empty()) {
                    const Vector way = Point(S) - last;
                    if (!(step.t > m_steps.back().t)) return false;
                    if (m_isAlong &&
                        std::hypot(dot(way, m_across[0]), dot(way, m_across[1])) < kSteep * way.length())
                        return false;
                }
                last = Point(S);
                m_steps.push_back(step);
            }
        }
        if (m_steps.size() < 2 || !(m_speeds[0] > 0 && m_speeds[1] > 0)) return false;
        m_extent = 0;
        for (int c = 0; c < 2; ++c) {
            const auto [least, most] =
                std::ranges::minmax(m_steps, {}, [c](const Step& step) { return step.uv[c]; });
            m_isConstant[c] = m_speeds[c] * (most.uv[c] - least.uv[c]) <= 1e-3 * m_tolerance;
            m_middle[c] = m_isConstant[c] ? m_steps[0].uv[c] : std::midpoint(least.uv[c], most.uv[c]);
            m_extent = std::max(m_extent, 0.5 * m_speeds[c] * (most.uv[c] - least.uv[c]));
        }
        return true;
    }

    /// What was found may be off by the tolerance, and cross a line of the surface elsewhere.
    void correctSteps() {
        for (size_t i = 1; i + 1 < m_steps.size(); ++i) {
            double uv[2];
            if (at(m_steps[i].t, uv)) std::copy_n(uv, 2, m_steps[i].uv);
        }
    }
    /// Where the curve ends, another one may begin, and both ways come to one place. What lies on a border stays there.
    void correctEnds() {
        for (Step* end : {&m_steps.front(), &m_steps.back()}) {
            if (end->t != m_curve.start() && end->t != m_curve.end()) continue;
            double uv[] = {end->uv[0], end->uv[1]};
            if (!settle(nurbs::pointAt(m_curve, end->t), uv)) continue;
            const double off =
                std::hypot(m_speeds[0] * (uv[0] - end->uv[0]), m_speeds[1] * (uv[1] - end->uv[1]));
            if (off > m_tolerance) continue;
            for (const int c : {0, 1}) {
                const zq_surface::Direction& direction = c ? m_surface.v : m_surface.u;
                if (end->uv[c] != direction.start() && end->uv[c] != direction.end()) end->uv[c] = uv[c];
            }
        }
    }
    /// A ring that comes by a border may have been found to begin on that, and to end beside it.
    void closeRing() {
        Step &first = m_steps.front(), &last = m_steps.back();
        const Point start = nurbs::pointAt(m_curve, first.t), end = nurbs::pointAt(m_curve, last.t);
        double uv[] = {first.uv[0], first.uv[1]};
        const double off = std::hypot(m_speeds[0] * (last.uv[0] - uv[0]), m_speeds[1] * (last.uv[1] - uv[1]));
        if (off == 0 || off > m_tolerance || distance(start, end) > 1e-3 * m_tolerance || !settle(start, uv))
            return;
        for (Step* step : {&first, &last}) std::copy_n(uv, 2, step->uv);
    }

    /// By how much a place misses the way that leads to the curve's, how that changes with both parameters, and as the curve's place moves.
    struct Miss {
        double off[2], slopes[2][2], behindCurve[2];
        double turn() const { return slopes[0][0] * slopes[1][1] - slopes[0][1] * slopes[1][0]; }
    };
    bool miss(const Point& place, const Vector& along, const double* uv, Miss& miss) const {
        double S[18];
        if (!m_unrolled.at(uv, m_isAlong ? 1 : 2, S)) return false;
        const Vector way = Point(S) - place, moves[] = {Vector(S + 3), Vector(S + 6)};
        for (int c = 0; c < 2; ++c) {
            const Vector& across = m_isAlong ? m_across[c] : moves[c];
            miss.off[c] = dot(way, across), miss.behindCurve[c] = dot(along, across);
            for (int i = 0; i < 2; ++i)
                miss.slopes[i][c] =
                    dot(moves[i], across) + (m_isAlong ? 0 : dot(way, Vector(S + 9 + 3 * (i + c))));
        }
        return true;
    }
    /// The change of parameters that makes up for so much.
    static bool solve(const Miss& miss, const double* by, double* change) {
        const double turn = miss.turn();
        change[0] = (by[0] * miss.slopes[1][1] - by[1] * miss.slopes[1][0]) / turn;
        change[1] = (by[1] * miss.slopes[0][0] - by[0] * miss.slopes[0][1]) / turn;
        return std::isfinite(change[0]) && std::isfinite(change[1]);
    }

    bool at(double t, double* uv) const {
        // Both ends lie where the way ends: with the curve, on a border, or where it closes.
        for (const Step* end : {&m_steps.front(), &m_steps.back()})
            if (t == end->t) return std::copy_n(end->uv, 2, uv), true;
        const auto next = std::ranges::upper_bound(m_steps.begin() + 1, m_steps.end() - 1, t, {}, &Step::t);
        const Step &a = *(next - 1), &b = *next;
        for (int c = 0; c < 2; ++c) uv[c] = std::lerp(a.uv[c], b.uv[c], (t - a.t) / (b.t - a.t));
        return settle(nurbs::pointAt(m_curve, t), uv);
    }
    /// From parameters nearby to those that a place of the curve has.
    bool settle(const Point& place, double* uv) const {
        constexpr double kRounding = 1e-4;
        double last = HUGE_VAL;
        for (int step = 0; step < 20; ++step) {
            Miss here;
            double change[2];
            if (!miss(place, {}, uv, here) || !solve(here, here.off, change)) return false;
            const double size = std::hypot(change[0] * m_speeds[0], change[1] * m_speeds[1]);
            if (size >= 0.5 * last) return size <= kRounding * m_tolerance;
            uv[0] -= change[0], uv[1] -= change[1];
            last = size;
        }
        return false;
    }

    bool slopeAt(const Step& end, double* slope) const {
        double at[4], along[4];
        zq_eval_bs_1(end.t, &m_curve, at, along);
        Miss here;
        if (!miss(Point(at), Vector(along), end.uv, here) || !solve(here, here.behindCurve, slope))
            return false;
        // Beside a centre of curvature rounding alone says where the way leads.
        constexpr double kSure = 1e-4;
        const double all = m_speeds[0] * m_speeds[1];
        if (!(std::abs(here.turn()) > kSure * (m_isAlong ? all : all * all))) return false;
        const auto [weight, change] = weightAt(end.t);
        for (int c = 0; c < 2; ++c)
            slope[c] = m_speeds[c] * (weight * slope[c] + change * (end.uv[c] - m_middle[c]));
        if (m_weights) slope[2] = change * m_extent;
        return true;
    }

    /// Where the way crosses a line of the surface between two steps, after as many turns as it has gone round.
    std::optional<double> crossing(const Step& a, const Step& b, int c, double knot) const {
        const zq_surface::Direction& direction = c ? m_surface.v : m_surface.u;
        const double period = direction.end() - direction.start();
        const double line = knot + period * std::floor((std::max(a.uv[c], b.uv[c]) - knot) / period);
        if ((a.uv[c] < line) == (b.uv[c] < line)) return std::nullopt;
        double before = a.t, behind = b.t, uv[2];
        for (int k = 0; k < 60 && behind - before > 1e-15 * (m_steps.back().t - m_steps.front().t); ++k) {
            const double middle = std::midpoint(before, behind);
            if (!at(middle, uv)) break;
            ((uv[c] < line) == (a.uv[c] < line) ? before : behind) = middle;
        }
        return std::midpoint(before, behind);
    }

    /// Where the curve, or the surface below it, may have a corner or let its bend leap.
    std::vector<double> joints() const {
        const double from = m_steps.front().t, to = m_steps.back().t;
        std::vector<double> found = nurbs::softKnots(m_curve.knots, m_curve.degree, from, to);
        for (const int c : {0, 1}) {
            const zq_surface::Direction& direction = c ? m_surface.v : m_surface.u;
            std::vector<double> knots =
                nurbs::softKnots(direction.knots, direction.degree, direction.start(), direction.end());
            knots.push_back(direction.start());
            for (size_t i = 1; i < m_steps.size(); ++i)
                for (const double knot : knots)
                    if (const auto t = crossing(m_steps[i - 1], m_steps[i], c, knot)) found.push_back(*t);
        }
        return found;
    }

    bool isNear(const zq_spline& spline) const {
        const double* knot = spline.knots.data() + spline.degree - 1;
        for (int span = 0; span < spline.spans; ++span)
            for (const double share : {0.12, 0.37, 0.63, 0.88}) {
                if (!(knot[span + 1] > knot[span])) continue;
                const double t = std::lerp(knot[span], knot[span + 1], share);
                double uv[2], exact[2], S[3], E[3];
                if (zq_eval_bs_0(t, &spline, uv) != 0 || !at(t, exact) || !m_unrolled.at(uv, 0, S) ||
                    !m_unrolled.at(exact, 0, E) || distance(Point(S), Point(E)) > m_tolerance)
                    return false;
            }
        return true;
    }

    const zq_spline& m_curve;
    const zq_surface& m_surface;
    const nurbs::Unrolled m_unrolled;
    bool m_isAlong = false;
    Vector m_across[2];  ///< across the direction
    const double m_tolerance;
    const ZqOwned<zq_spline> m_weights;  ///< of the curve; null where it has none
    double m_speeds[2] = {}, m_middle[2] = {}, m_extent = 0;
    bool m_isConstant[2] = {};
    std::vector<Step> m_steps;
};

}  // namespace

ZqOwned<zq_spline> MO_led_by_curve(const zq_spline& found, const zq_spline* beside, const zq_spline& curve,
                                   const zq_surface& surface, const Vector* direction, double tolerance) {
    return Led(curve, surface, direction, tolerance).like(found, beside);
}
