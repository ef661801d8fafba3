/*
 * Works out how a section has to turn, grow or lean at each parameter of a rail so that one place
 * of the profile stays on a target, which is either a curve or a set of surfaces. The constructor
 * solves this where the profile was drawn and follows the solution both ways along the rail. For a
 * curve it can instead pair rail and target by length. The result for a parameter is then built
 * from the followed value or from the pairs, where pairs take precedence.
 */
#include "shapes/sweeps/profile_target.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/chains/chains.h"
#include "shapes/curves/seams.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

bool isOpen(const zq_spline& curve) {
    return distance(nurbs::pointAt(curve, curve.start()), nurbs::pointAt(curve, curve.end())) > ZQ_tol_dist;
}

/// Round a closed curve as often as need be; of an open one the nearer end.
double onCurve(const zq_spline& curve, double t) {
    const double start = curve.start(), range = curve.end() - start;
    // On a range from 0 to 10, a parameter of 12 becomes 2 on a closed curve and 10 on an open
    // one.
    return isOpen(curve) ? std::clamp(t, start, curve.end()) : t - range * std::floor((t - start) / range);
}

}  // namespace

SectionChange SectionChange::turn(double angle) {
    const double c = std::cos(angle), s = std::sin(angle);
    return {c, -s, s, c, 1};
}

ProfileTarget::ProfileTarget(const SweepTarget& target, const zq_spline& rail, double start, FrameAt frameAt,
                             PlaceAt placeAt)
    : m_target(target), m_frameAt(std::move(frameAt)), m_placeAt(std::move(placeAt)) {
    // The order has to stay that of the target's surfaces, because the index of the nearest one is
    // used for both lists.
    for (const zq_surface* surface : target.surfaces) m_surfaces.emplace_back(surface);
    // A profile that wasn't drawn across its rail leans, and planes across that would leave the target before its end.
    const Vector drawn = m_placeAt(start);
    if (drawn.length() <= ZQ_tol_dist) return;  // it stays on the rail, however the section turns or grows
    constexpr double kLeans = 1e-3;
    // Pairing by length needs both curves open or both closed. It is the first choice for a
    // leaning profile, and otherwise the way out when the followed solution doesn't cover the
    // whole rail.
    const bool goTogether = target.curve && isOpen(rail) == isOpen(*target.curve);
    if (goTogether && std::abs(drawn.z()) > kLeans * drawn.length()) {
        goByLength(rail, start);
        return;
    }
    const std::optional<double> first = target.curve ? firstCrossing(start) : firstHeight(start);
    if (!first) return;
    constexpr int kInSpan = 16;
    const auto solve = [this](double t, double guess) {
        return m_target.curve ? solveCrossing(t, guess) : solveHeight(t, guess);
    };
    m_root = FollowedRoot(solve, start, *first, rail.start(), rail.end(), kInSpan * rail.spans);
    m_isReached = m_root.from() <= rail.start() && m_root.to() >= rail.end();
    if (goTogether && !m_isReached) goByLength(rail, start);
}

/// From the rail's start to its end the target is passed from end to end, and at the profile where that was drawn.
void ProfileTarget::goByLength(const zq_spline& rail, double start) {
    // A copy, since it may be reversed or get another seam.
    m_alongRail.reset(zq_bs_copy(m_target.curve));
    double nearest = 0;
    const Point place = m_frameAt(start)(m_placeAt(start));
    if (!zq_cls_pt_bs(m_alongRail.get(), place.data(), &nearest)) return;
    if (isOpen(rail)) {
        if (MC_curves_run_opposite(&rail, m_alongRail.get())) {
            zq_bs_dir_rev(m_alongRail.get());
            // Reversing changes the parameters, so the nearest one has to be found again.
            if (!zq_cls_pt_bs(m_alongRail.get(), place.data(), &nearest)) return;
        }
    } else {
        nearest = beginWith(rail, start, nearest);
    }
    m_pairs = std::make_unique<const RailPairs>(rail, *m_alongRail, std::vector<RailPair>{{start, nearest}},
                                                SweepOptions{.mode = SweepMode::Lengths}, nullptr);
    m_isReached = m_pairs->stretch().has_value();
}

/// Round a ring, the target begins beside the rail's start, and runs as that does. Answers where it has the place then.
double ProfileTarget::beginWith(const zq_spline& rail, double start, double place) {
    const ZqOwned<zq_spline> from(zq_bs_copy(&rail));
    // With both seams at the matching places, the two directions can be compared from a common
    // beginning.
    MO_bs_move_seam(from.get(), start), MO_bs_move_seam(m_alongRail.get(), place);
    if (MC_curves_run_opposite(from.get(), m_alongRail.get())) zq_bs_dir_rev(m_alongRail.get());
    const double share = RailWays(rail).shareAt(start);
    const RailWays ways(*m_alongRail);
    // The target now begins at the matching place. If that is a quarter of the way round the rail,
    // the seam goes on by three quarters of the target's length, and the place then lies a quarter
    // behind it.
    MO_bs_move_seam(m_alongRail.get(), ways.parameterAt((1 - share) * ways.length()));
    const RailWays moved(*m_alongRail);
    return moved.parameterAt(share * moved.length());
}

/// The height above the nearest surface. Nothing where that is nearest at an edge.
std::optional<double> ProfileTarget::above(const Point& place) const {
    nurbs::SurfacePoint best;
    best.distance = HUGE_VAL;
    size_t on = 0;
    for (size_t i = 0; i < m_surfaces.size(); ++i) {
        nurbs::SurfacePoint nearest;
        // The best distance so far goes into each further search, so a surface only takes over if
        // it is nearer.
        if (m_surfaces[i].closest(place.data(), nearest, best.distance)) best = nearest, on = i;
    }
    if (!(best.distance < HUGE_VAL)) return std::nullopt;
    Point foot;
    Vector normal;
    zq_eval_srf_0_n(best.u, best.v, m_target.surfaces[on], foot.data(), normal.data());
    const Vector way = place - foot;
    const double height = dot(way, normal);
    const double aside = (way - normal * height).length();
    constexpr double kUpright = 1e-3;
    // Above the inside of a surface the way from the foot runs along the normal. A place 3 up and
    // 0.1 aside is beyond an edge and has no height. The absolute limit keeps rounding from ruling
    // out places that almost touch the surface.
    if (aside > kUpright * way.length() && aside > 1e-9) return std::nullopt;
    return height;
}

std::optional<double> ProfileTarget::heightAt(double t, double value) const {
    return above(m_frameAt(t)(changeBy(value)(m_placeAt(t))));
}

/// By secants. They need no derivatives of the nearest place.
std::optional<double> ProfileTarget::solveHeight(double t, double guess) const {
    double x = guess, step = 1e-4;
    std::optional<double> here = heightAt(t, x);
    constexpr int kSteps = 30;
    for (int i = 0; i < kSteps && here; ++i) {
        const std::optional<double> beside = heightAt(t, x + step);
        // Without a slope there is no next step, so this is a solution only if the height is
        // exactly 0.
        if (!beside || *beside == *here) return *here == 0 ? std::optional(x) : std::nullopt;
        // A height of 0.2 that grows to 0.2001 over a step of 0.0001 has a slope of 1 and gives a
        // move of -0.2. The limit keeps nearly flat stretches from throwing the value far off.
        const double move = std::clamp(-*here * step / (*beside - *here), -0.5, 0.5);
        x += move;
        if (std::abs(move) < 1e-13) return x;
        step = std::clamp(std::abs(move), 1e-7, 1e-4);
        const std::optional<double> next = heightAt(t, x);
        // What rounding leaves can't get smaller.
        if (next && std::abs(move) < 1e-10 && std::abs(*next) >= std::abs(*here)) return x;
        here = next;
    }
    return std::nullopt;
}

/// The one next to how the profile was drawn.
std::optional<double> ProfileTarget::firstHeight(double start) const {
    const bool turns = m_target.way == SweepTarget::Turn;
    const double none = turns ? 0 : 1;
    constexpr int kLooks = 90;
    std::optional<double> best;
    for (const int side : {1, -1}) {
        double last = none;
        std::optional<double> height = heightAt(start, last);
        if (height && std::abs(*height) < 1e-12) return none;
        for (int i = 1; i <= kLooks; ++i) {
            const double value =
                turns ? side * i * std::numbers::pi / kLooks : std::pow(20, side * i / double(kLooks));
            const std::optional<double> next = heightAt(start, value);
            // A change of sign counts only between neighbours that both have a height. Heights of
            // 0.3 and -0.1 put the guess at three quarters of the step. The search on this side
            // ends there, and the other side wins only if its guess is nearer to no change.
            if (height && next && *height * *next <= 0) {
                const double guess = std::lerp(last, value, *height / (*height - *next));
                if (!best || std::abs(guess - none) < std::abs(*best - none))
                    best = solveHeight(start, guess);
                break;
            }
            last = value, height = next;
        }
    }
    return best;
}

/// Where the target crosses the section.
std::optional<double> ProfileTarget::solveCrossing(double t, double guess) const {
    const SectionFrame frame = m_frameAt(t);
    const zq_spline& curve = *m_target.curve;
    // Its length doesn't matter, as it cancels when the distance is divided by the slope.
    const Vector across = cross(frame.x, frame.y);
    const double range = curve.end() - curve.start();
    const bool isClosed = !isOpen(curve);
    double s = guess;
    constexpr int kSteps = 30;
    for (int i = 0; i < kSteps; ++i) {
        double point[4], way[4];
        const double on = onCurve(curve, s);
        zq_eval1_0tk(on, &curve, on >= curve.end() ? -1 : 1, point, way);
        // An open curve goes on straight beyond its ends, so a step too far can still come back.
        // At 10.3 on a range up to 10 the point at 10 is used, moved on by 0.3 times the slope.
        // Only a solution on the curve itself, but for rounding, is accepted in the end.
        const double slope = dot(Vector(way), across), beyond = isClosed ? 0 : s - on;
        const double off = dot(Point(point) - frame.origin, across) + slope * beyond;
        if (!(std::abs(slope) > 0)) return std::nullopt;
        const double step = std::clamp(-off / slope, -0.1 * range, 0.1 * range);
        s += step;
        if (std::abs(step) > 1e-14 * range) continue;
        const double room = 1e-9 * range;
        // On a closed curve the parameter isn't brought back into the range here, so it doesn't
        // jump at the seam while it is followed.
        return isClosed || (s >= curve.start() - room && s <= curve.end() + room) ? std::optional(s)
                                                                                  : std::nullopt;
    }
    return std::nullopt;
}

/// The one next to what is to touch it.
std::optional<double> ProfileTarget::firstCrossing(double start) const {
    const Point place = m_frameAt(start)(m_placeAt(start));
    double nearest = 0;
    if (!zq_cls_pt_bs(m_target.curve, place.data(), &nearest)) return std::nullopt;
    return solveCrossing(start, nearest);
}

SectionChange ProfileTarget::at(double t) const {
    // With surfaces this is the angle or size itself, with a curve the parameter on it.
    const double value = m_pairs ? m_pairs->secondAt(t) : m_root.at(t);
    if (!m_target.curve) return changeBy(value);
    const zq_spline& curve = m_pairs ? *m_alongRail : *m_target.curve;
    const Point point = nurbs::pointAt(curve, onCurve(curve, value));
    const SectionFrame frame = m_frameAt(t);
    const Vector to = point - frame.origin, from = m_placeAt(t);
    // The frame's axes may lean over at corners: coordinates in its plane, not products with them.
    const double xx = frame.x.length2(), xy = dot(frame.x, frame.y), yy = frame.y.length2();
    const double a = dot(to, frame.x), b = dot(to, frame.y), area = xx * yy - xy * xy;
    const double x = (a * yy - b * xy) / area, y = (b * xx - a * xy) / area;
    const double reach = std::hypot(from.x(), from.y()), size = std::hypot(x, y) / reach;
    // From (2, 0) to (0, 3) the size is 1.5 and the turn a quarter, which takes the place exactly
    // to the target.
    const SectionChange turn = SectionChange::turn(std::atan2(y, x) - std::atan2(from.y(), from.x()));
    SectionChange change{turn.xx * size, turn.xy * size, turn.yx * size, turn.yy * size, size};
    if (m_target.way == SweepTarget::GrowAcross) {
        // Turned, and then longer along the way to the target.
        const double u = x / std::hypot(x, y), v = y / std::hypot(x, y), more = size - 1;
        // In the same example the turn leads to (0, 2), and the stretch by 1.5 along the second
        // axis to (0, 3). What lies across that way keeps its size.
        const double gxx = 1 + more * u * u, gxy = more * u * v, gyy = 1 + more * v * v;
        change = {gxx * turn.xx + gxy * turn.yx, gxx * turn.xy + gxy * turn.yy, gxy * turn.xx + gyy * turn.yx,
                  gxy * turn.xy + gyy * turn.yy, 1};
    }
    if (m_pairs) {
        // Paired by length, the target's point needn't lie in the section's plane. The section is
        // tilted by an amount that grows towards the target, so that at (x, y) it makes up exactly
        // what is missing along the rail, while the rail's own place stays where it is.
        const double lean =
            (dot(to, frame.along) / frame.along.length2() - change.z * from.z()) / (x * x + y * y);
        change.zx = lean * (x * change.xx + y * change.yx),
        change.zy = lean * (x * change.xy + y * change.yy);
    }
    return change;
}
