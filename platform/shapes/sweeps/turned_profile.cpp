#include "shapes/sweeps/turned_profile.h"

#include <algorithm>
#include <cmath>

#include "nurbs/curves/curves.h"
#include "nurbs/curves/queries.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/curves/segments.h"

namespace sweeping {

TurnedProfile::TurnedProfile(Curve seen, const std::array<double, 2>& ends, const SweepCurves::Profile& use,
                             SweepFit fit, double reach)
    : m_seen(std::move(seen)),
      m_ends(ends),
      m_reach(reach),
      m_isCut(fit == SweepFit::TurnedAndCut),
      m_kept(ends[0]) {
    const auto onProfile = [&](double share) { return std::lerp(m_seen->start(), m_seen->end(), share); };
    m_shown.reset(m_isCut ? MC_bs_segment(ends[0], ends[1], m_seen.get())
                  : use.from > 0 || use.to < 1
                      ? MC_bs_segment(onProfile(use.from), onProfile(use.to), m_seen.get())
                      : zq_bs_copy(m_seen.get()));
    if (!m_shown) refuse(NoProfileBetweenRails);
}

bool TurnedProfile::keepCorners(std::span<const double> widths) {
    const std::vector<double> corners = nurbs::kinks(m_seen.get(), ZQ_tol_parall);
    if (corners.empty()) return true;
    const double from = m_ends[0], way = m_ends[1] > from ? 1 : -1;
    double nearest = std::abs(m_ends[1] - from), farthest = nearest;
    for (const double width : widths) {
        const double ahead = (placeAt(width) - from) * way;
        nearest = std::min(nearest, ahead), farthest = std::max(farthest, ahead);
    }
    bool areAllKept = true;
    double kept = 0;
    for (const double corner : corners) {
        const double ahead = (corner - from) * way;
        if (ahead > 0 && ahead < nearest - ZQ_tol_knot)
            kept = std::max(kept, ahead);
        else if (ahead > 0 && ahead < farthest - ZQ_tol_knot)
            areAllKept = false;
    }
    m_kept = from + kept * way;
    return areAllKept;
}

/// Where it is as far from the first rail as the second one is: next to where it met that.
double TurnedProfile::placeAt(double width) const {
    const double met = m_ends[1];
    // Rounding alone would have it go to and fro where the profile stands across this way.
    if (std::abs(farAt(met) - width) <= ZQ_tol_dist) return met;
    constexpr int kSteps = 200;
    double best = HUGE_VAL;
    for (const double limit : {m_seen->start(), m_seen->end()}) {
        // Neighbouring steps share their limit to the last digit, or what lies there would be in neither.
        const auto limitAt = [&](int i) { return std::lerp(met, limit, double(i) / kSteps); };
        for (int i = 0; i < kSteps && limit != met; ++i) {
            double low = limitAt(i), high = limitAt(i + 1);
            const bool isNearer = farAt(low) < width;
            if (isNearer == (farAt(high) < width) && farAt(low) != width) continue;
            for (int k = 0; k < 60; ++k) {
                const double middle = std::midpoint(low, high);
                ((farAt(middle) < width) == isNearer ? low : high) = middle;
            }
            if (std::abs(low - met) < std::abs(best - met)) best = low;
            break;
        }
    }
    // The place that met it, or an end of the profile, may just reach it. What crosses it elsewhere, beyond a part that stands farther off,
    // is another place.
    const auto isOff = [&](double g) { return std::abs(farAt(g) - width) > m_reach; };
    for (const double place : {met, m_seen->start(), m_seen->end()})
        if (!isOff(place) && std::abs(place - met) < std::abs(best - met) &&
            (best == HUGE_VAL || isOff(std::midpoint(place, best))))
            best = place;
    if (best == HUGE_VAL) refuse(NoHoldWhileTurning);
    return best;
}

/// Another part of the profile, on the knots of the one that is shown.
std::vector<Point> TurnedProfile::cutAt(double end) const {
    const zq_spline& shown = *m_shown;
    nurbs::Polygon made{shown.degree, shown.spans, 3, shown.knots,
                        std::vector<double>(static_cast<size_t>(shown.cvCount()) * 3)};
    nurbs::NormalEquations equations(made, false);
    const double* knot = shown.knots.data() + shown.degree - 1;
    const double kept = (m_kept - m_ends[0]) / (m_ends[1] - m_ends[0]);
    const auto place = [&](double t) {
        const double share = (t - shown.start()) / (shown.end() - shown.start());
        return pointAt(*m_seen, share < kept ? std::lerp(m_ends[0], m_ends[1], share)
                                             : std::lerp(m_kept, end, (share - kept) / (1 - kept)));
    };
    for (int i = 0; i < shown.spans; ++i)
        for (int k = 0; knot[i + 1] > knot[i] && k < shown.degree + 3; ++k) {
            const double t = std::lerp(knot[i], knot[i + 1], (k + 0.5) / (shown.degree + 3));
            equations.add(t, 0, place(t).data(), 1);
        }
    const int last = made.cvCount() - 1;
    std::copy_n(place(shown.start()).data(), 3, made.cv(0)), equations.hold(0);
    std::copy_n(place(shown.end()).data(), 3, made.cv(last)), equations.hold(last);
    equations.solve(made);
    std::vector<Point> points;
    for (int i = 0; i <= last; ++i) points.emplace_back(made.cv(i));
    return points;
}

std::vector<Vector> TurnedProfile::at(double width) const {
    const Point pivot(0, 0, 0);
    const double place = placeAt(width);
    // What reaches the second rail comes onto the way there.
    Vector x = pointAt(*m_seen, place) - pivot, z = cross(x, Vector(0, 1, 0));
    if (!x.normalize() || !z.normalize()) refuse(RailsNotAligned);
    const Vector y = cross(z, x);
    std::vector<Vector> points;
    for (const Point& point : m_isCut ? cutAt(place) : controlPoints(*m_shown)) {
        const Vector v = point - pivot;
        points.emplace_back(dot(v, x), dot(v, y), dot(v, z));
    }
    return points;
}

}  // namespace sweeping
