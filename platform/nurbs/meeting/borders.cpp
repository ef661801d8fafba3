#include "nurbs/meeting/borders.h"

#include <algorithm>

#include "nurbs/fitting/function_fit.h"

namespace nurbs {
namespace {

/// A parameter this close to the border, for its size, lies on it.
constexpr double kNear = 1e-9;

Vector3 derivativeAt(const SurfaceView& surface, const double* uv, const double* to, int i) {
    Vector3 d[3] = {};
    evaluate(surface, uv[0], uv[1], 1, d[0].data(), uv[0] >= to[0] ? Side::Left : Side::Right,
             uv[1] >= to[1] ? Side::Left : Side::Right);
    return d[1 + i];
}

}  // namespace

Borders::Borders(const SurfaceView& s, double tolerance) : m_surface(s) {
    const double *u = s.knotsU + s.degreeU - 1, *v = s.knotsV + s.degreeV - 1;
    m_from[0] = u[0], m_to[0] = u[s.spansU], m_from[1] = v[0], m_to[1] = v[s.spansV];
    m_softKnots[0] = softKnots({u, static_cast<size_t>(s.spansU) + 1}, s.degreeU, m_from[0], m_to[0]);
    m_softKnots[1] = softKnots({v, static_cast<size_t>(s.spansV) + 1}, s.degreeV, m_from[1], m_to[1]);
    for (int i = 0; i < 2; ++i) {
        constexpr int kSteps = 8;
        const int j = 1 - i;
        double apart = 0, sizes[2] = {};
        Vector3 first[2];
        for (int k = 0; k <= kSteps; ++k) {
            Vector3 places[2];
            for (const int side : {0, 1}) {
                double uv[2];
                uv[i] = side ? m_to[i] : m_from[i];
                uv[j] = m_from[j] + (m_to[j] - m_from[j]) * k / kSteps;
                evaluate(s, uv[0], uv[1], 0, places[side].data());
                if (k == 0) first[side] = places[side];
                sizes[side] = std::max(sizes[side], length(places[side] - first[side]));
            }
            apart = std::max(apart, length(places[1] - places[0]));
        }
        // A ring without a hole comes back to the same pole, and goes on over none.
        m_isClosed[i] = apart <= tolerance && sizes[0] > tolerance;
        for (const int side : {0, 1}) {
            m_isPole[i][side] = !m_isClosed[i] && sizes[side] <= tolerance;
            m_poles[i][side] = first[side];
        }
    }
}

bool Borders::isPole(int i, const double* uv) const {
    const double near = kNear * (m_to[i] - m_from[i]);
    return (m_isPole[i][0] && uv[i] <= m_from[i] + near) || (m_isPole[i][1] && uv[i] >= m_to[i] - near);
}

void Borders::toPole(double* uv, double near) const {
    for (int i = 0; i < 2; ++i)
        for (const int side : {0, 1})
            if (const double pole = side ? m_to[i] : m_from[i];
                m_isPole[i][side] && std::abs(uv[i] - pole) * speed(i, uv) <= near)
                uv[i] = pole;
}

bool Borders::isEnd(const double* uv) const {
    for (int i = 0; i < 2; ++i) {
        const double near = kNear * (m_to[i] - m_from[i]);
        if (!m_isClosed[i] &&
            ((uv[i] <= m_from[i] + near && !m_isPole[i][0]) || (uv[i] >= m_to[i] - near && !m_isPole[i][1])))
            return true;
    }
    return false;
}

double Borders::speed(int i, const double* uv) const {
    return length(derivativeAt(m_surface, uv, m_to, i));
}

std::optional<double> Borders::softKnotBetween(int i, double from, double to) const {
    const double near = kNear * (m_to[i] - m_from[i]), low = std::min(from, to) + near,
                 high = std::max(from, to) - near;
    const std::vector<double>& knots = m_softKnots[i];
    const auto first = std::ranges::upper_bound(knots, low), behind = std::ranges::lower_bound(knots, high);
    if (first >= behind) return std::nullopt;
    return from < to ? *first : *(behind - 1);
}

bool Borders::pass(int i, double* uv, const Vector3& direction) const {
    const bool isLast = uv[i] > 0.5 * (m_from[i] + m_to[i]);
    if (m_isClosed[i])
        uv[i] = isLast ? m_from[i] : m_to[i];
    else
        return m_isPole[i][isLast] && crossPole(i, uv, direction);
    return true;
}

void Borders::enter(double* uv, const Vector3& direction) const {
    // What runs along a border stays on its side. Near poles directions are no better than this.
    constexpr double kParallel = 1e-3;
    for (int i = 0; i < 2; ++i) {
        const double near = kNear * (m_to[i] - m_from[i]);
        const bool isFirst = uv[i] <= m_from[i] + near, isLast = uv[i] >= m_to[i] - near;
        // On a pole the other parameter moves nothing, and its seam can't be crossed.
        if ((!isFirst && !isLast) || isPole(1 - i, uv)) continue;
        if (m_isPole[i][isLast]) {
            crossPole(i, uv, direction);
            continue;
        }
        // Where the other parameter has no say, its share of the direction is left out.
        const Vector3 d = derivativeAt(m_surface, uv, m_to, i), e = derivativeAt(m_surface, uv, m_to, 1 - i);
        const double ee = dot(e, e),
                     rise = dot(d, direction) - (ee > 0 ? dot(d, e) * dot(e, direction) / ee : 0);
        if ((isFirst ? -rise : rise) > kParallel * length(d)) pass(i, uv, direction);
    }
}

/// The other parameter turns round the pole: to where the surface leaves it in the given direction. On the tip of a cone
/// it doesn't.
bool Borders::crossPole(int i, double* uv, const Vector3& direction) const {
    const int j = 1 - i;
    const double inwards = uv[i] < 0.5 * (m_from[i] + m_to[i]) ? 1 : -1;
    const auto match = [&](double t) {
        double place[2];
        place[i] = uv[i], place[j] = t;
        return dot(unit(derivativeAt(m_surface, place, m_to, i)), direction) * inwards;
    };
    constexpr int kSteps = 64;
    const double step = (m_to[j] - m_from[j]) / kSteps;
    double best = uv[j];
    for (int k = 0; k <= kSteps; ++k)
        if (const double t = k == kSteps ? m_to[j] : m_from[j] + k * step; match(t) > match(best) + 1e-12)
            best = t;
    double low = std::max(m_from[j], best - step), high = std::min(m_to[j], best + step);
    constexpr double kGolden = 0.381966011250105;
    for (int k = 0; k < 50; ++k) {
        const double a = low + kGolden * (high - low), b = high - kGolden * (high - low);
        (match(a) > match(b) ? high : low) = match(a) > match(b) ? b : a;
    }
    const double middle = 0.5 * (low + high);
    // What rounding alone makes better would leave a seam that the way follows.
    constexpr double kRounding = 1e-14;
    if (match(middle) > match(best) + kRounding) best = middle;
    constexpr double kSmooth = 0.97;
    if (!(match(best) > kSmooth)) return false;
    uv[j] = best;
    return true;
}

}  // namespace nurbs
