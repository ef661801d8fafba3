#include "nurbs/faces/trim_curve.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"

namespace nurbs {

double offChord2(const double* p, const double* a, const double* b) {
    double d[3], e[3];
    zq_V_AmB(b, a, d, 3), zq_V_AmB(p, a, e, 3);
    const double length2 = zq_v_dot(d, d, 3);
    const double f = length2 > 0 ? std::clamp(zq_v_dot(d, e, 3) / length2, 0.0, 1.0) : 0;
    double sum = 0;
    for (int c = 0; c < 3; ++c) sum += (e[c] - f * d[c]) * (e[c] - f * d[c]);
    return sum;
}

TrimCurve::TrimCurve(const zq_tedge* edge) {
    if (edge && edge->boundary && edge->boundary->face)
        *this = TrimCurve(edge->pedge, edge->boundary->face->surface);
}

TrimCurve::TrimCurve(const zq_curve* pedge, const zq_surface* surface) {
    if (!pedge || !surface || surface->dim != 3 || surface->u.spans < 1 || surface->v.spans < 1) return;
    m_surface = SurfaceView(*surface);
    zq_for_ring(pedge->first, [&](const zq_spline* piece) {
        if (!(piece->spans > 0 && piece->dim >= 2 && piece->start() < piece->end())) return;
        const double shift = m_pieces.empty() ? 0 : m_pieces.back().end - piece->start();
        // What nearly follows keeps its own parameters.
        const bool follows = std::abs(shift) <= kSameParameter * (piece->end() - piece->start());
        const double by = follows ? 0 : shift;
        m_pieces.push_back({SplineView(*piece), piece->start() + by, piece->end() + by, by});
    });
}

bool TrimCurve::at(double t, double* uv, double* point, double* duv, double* derivative, Side side) const {
    size_t i = 0;
    while (i + 1 < m_pieces.size() && (side == Side::Right ? t >= m_pieces[i].end : t > m_pieces[i].end)) ++i;
    double c[2 * 5], s[3 * 3];
    const int order = duv || derivative, dim = m_pieces[i].curve.dim;
    if (!evaluate(m_pieces[i].curve, t - m_pieces[i].shift, order, c, side)) return false;
    if ((point || derivative) && !evaluate(m_surface, c[0], c[1], derivative ? 1 : 0, s)) return false;
    std::copy_n(c, 2, uv);
    if (point) std::copy_n(s, 3, point);
    if (duv) std::copy_n(c + dim, 2, duv);
    if (derivative)
        for (int k = 0; k < 3; ++k) derivative[k] = c[dim] * s[3 + k] + c[dim + 1] * s[6 + k];
    return true;
}

double TrimCurve::nearest(const double* point, double from, double to, double* distance) const {
    constexpr int kSamples = 32;
    const auto place = [&](int i) { return from + (to - from) * std::clamp(i, 0, kSamples) / kSamples; };
    double uv[2], p[kSamples + 1][3], apart[kSamples + 1], best2 = HUGE_VAL, best = from;
    for (int i = 0; i <= kSamples; ++i)
        apart[i] = at(place(i), uv, p[i]) ? zq_v_dist2(p[i], point, 3) : HUGE_VAL;
    const double least = *std::min_element(apart, apart + kSamples + 1);
    double reached;
    // Every sample that is as near counts: a closed curve passes its ends twice.
    for (int i = 0; i <= kSamples; ++i) {
        if (apart[i] > least * 1.0001 + 1e-300) continue;
        const auto search = [&](int from) {
            const double t = towards(point, place(from), place(i - 1), place(i + 1), &reached);
            if (reached < best2) best2 = reached, best = t;
        };
        search(i);
        // Where the curve stands still, as along a pole, nothing leads away from there: its neighbours do.
        constexpr double kSame = 0.99;
        if (reached > std::max(kSame * apart[i], ZQ_tol_dist2)) search(i - 1), search(i + 1);
    }
    // Of two sides of a slender ring the other one may have the nearest sample, but not the nearest chord.
    int nearest = 0;
    double off2 = HUGE_VAL;
    for (int i = 0; i < kSamples; ++i)
        if (const double its = offChord2(point, p[i], p[i + 1]);
            its < off2 && std::max(apart[i], apart[i + 1]) < HUGE_VAL)
            off2 = its, nearest = i;
    if (off2 < best2 && !(best >= place(nearest) && best <= place(nearest + 1))) {
        const double t = towards(point, std::midpoint(place(nearest), place(nearest + 1)), place(nearest),
                                 place(nearest + 1), &reached);
        if (reached < best2) best2 = reached, best = t;
    }
    if (distance) *distance = std::sqrt(best2);
    return best;
}

double TrimCurve::nearestFrom(const double* point, double guess, double* distance) const {
    double reached;
    const double t = towards(point, guess, start(), end(), &reached);
    *distance = std::sqrt(reached);
    return t;
}

/// Newton to the foot of a point, kept between two bounds.
double TrimCurve::towards(const double* point, double t, double low, double high, double* distance2) const {
    double uv[2], p[3], d[3], best = t;
    *distance2 = HUGE_VAL;
    const double rounding = kRounding * (std::abs(low) + std::abs(high));
    for (int i = 0; i < 40; ++i) {
        if (!at(t, uv, p, nullptr, d)) break;
        if (const double here = zq_v_dist2(p, point, 3); here < *distance2) *distance2 = here, best = t;
        const double slope = zq_v_difdot(p, point, d, 3), speed2 = zq_v_dot(d, d, 3);
        (slope > 0 ? high : low) = t;
        double next = speed2 > 0 ? t - slope / speed2 : t;
        if (!(next >= low && next <= high)) next = 0.5 * (low + high);
        if (std::abs(next - t) <= rounding) break;
        t = next;
    }
    return best;
}

bool TrimCurve::isRing() const {
    double uv[2], start[3], there[3], far = 0;
    if (!at(this->start(), uv, start)) return false;
    for (const double share : {0.25, 0.5})
        if (at(std::lerp(this->start(), end(), share), uv, there))
            far = std::max(far, zq_v_dist(start, there, 3));
    constexpr double kNear = 0.01;
    return at(end(), uv, there) && zq_v_dist(start, there, 3) <= std::max(kNear * far, ZQ_tol_dist10);
}

bool TrimCurve::runsAgainst(const TrimCurve& other) const {
    double uv[2], start[3], from[3], to[3], quarter[3], middle[3];
    if (!isRing() && !other.isRing()) {
        at(this->start(), uv, start);
        other.at(other.start(), uv, from), other.at(other.end(), uv, to);
        return zq_v_dist2(start, to, 3) <= zq_v_dist2(start, from, 3);
    }
    at(std::lerp(this->start(), end(), 0.25), uv, quarter),
        at(std::lerp(this->start(), end(), 0.5), uv, middle);
    return other.nearest(quarter, other.start(), other.end()) >
           other.nearest(middle, other.start(), other.end());
}

std::vector<double> TrimCurve::breaks() const {
    std::vector<double> values;
    for (const auto& [s, start, end, shift] : m_pieces)
        for (int i = 0; i <= s.spans; ++i)
            if (const double t = s.knots[s.degree - 1 + i] + shift; values.empty() || t > values.back())
                values.push_back(t);
    return values;
}

void TrimCurve::addCrossings(const std::vector<double>& lines, int c, std::vector<double>& out) const {
    if (lines.empty()) return;
    const std::vector<double> knots = breaks();
    constexpr int kSteps = 16;
    struct Place {
        double t, value, slope;
    };
    const auto placeAt = [&](double t, Side side) {
        double uv[2], duv[2];
        return at(t, uv, nullptr, duv, nullptr, side) ? Place{t, uv[c], duv[c]} : Place{t, NAN, NAN};
    };
    const auto halve = [&](Place low, Place high, const auto& staysLow) {
        for (int n = 0; n < 60; ++n) {
            const Place middle = placeAt(0.5 * (low.t + high.t), Side::Right);
            if (middle.t <= low.t || middle.t >= high.t) break;
            (staysLow(middle) ? low : high) = middle;
        }
        return low;
    };
    const auto isOn = [](const Place& p, double line) {
        constexpr double kOn = 1e-12;  // ends that were put on a line, but for rounding
        return std::abs(p.value - line) <= kOn * (1 + std::abs(line));
    };
    const auto addWithin = [&](const Place& from, const Place& to) {
        for (const double line : lines)
            if (!isOn(from, line) && !isOn(to, line) && (from.value < line) != (to.value < line))
                out.push_back(halve(from, to, [&](const Place& p) {
                                  return (p.value < line) == (from.value < line);
                              }).t);
    };
    for (size_t i = 1; i < knots.size(); ++i) {
        Place from = placeAt(knots[i - 1], Side::Right);
        for (int k = 1; k <= kSteps; ++k) {
            const Place to = placeAt(knots[i - 1] + (knots[i] - knots[i - 1]) * k / kSteps,
                                     k == kSteps ? Side::Left : Side::Right);
            if (from.slope * to.slope < 0) {  // it turns back on the way, perhaps just beyond a line
                const Place turn =
                    halve(from, to, [&](const Place& p) { return (p.slope < 0) == (from.slope < 0); });
                addWithin(from, turn), addWithin(turn, to);
            } else {
                addWithin(from, to);
            }
            for (const double line : lines)
                if (isOn(to, line) && !isOn(from, line)) out.push_back(to.t);
            from = to;
        }
    }
}

}  // namespace nurbs
