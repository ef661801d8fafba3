/*
 * Evaluates and searches a curve that lies in the parameter plane of a surface. The constructors
 * gather a view of the surface and the usable pieces of the parameter curve. `at` maps a parameter
 * through the piece to u and v and then through the surface to space, and `nearest` is built on
 * it. An input that was refused leaves no pieces, and `at` needs at least one.
 */
#include "nurbs/trim_curve.h"

#include <algorithm>
#include <cmath>

#include "nurbs/records.h"
#include "nurbs/rings.h"
#include "nurbs/vectors.h"

namespace nurbs {

TrimCurve::TrimCurve(const zq_tedge* edge) {
    if (edge && edge->boundary && edge->boundary->face)
        *this = TrimCurve(edge->pedge, edge->boundary->face->surface);
}

TrimCurve::TrimCurve(const zq_curve* pedge, const zq_surface* surface) {
    if (!pedge || !surface || surface->dim != 3 || surface->u.spans < 1 || surface->v.spans < 1) return;
    m_surface = SurfaceView(*surface);
    zq_for_ring(pedge->first, [&](const zq_spline* piece) {
        // Empty parameter ranges are left out, and a piece needs two coordinates to give u and v.
        if (piece->spans > 0 && piece->dim >= 2 && piece->start() < piece->end())
            m_pieces.emplace_back(*piece);
    });
}

bool TrimCurve::at(double t, double* uv, double* point, double* duv, double* derivative) const {
    // A parameter on a joint belongs to the later piece; the last piece takes whatever lies
    // beyond.
    size_t i = 0;
    while (i + 1 < m_pieces.size() && t >= endOf(m_pieces[i])) ++i;
    double c[2 * 5], s[3 * 3];
    const int order = duv || derivative, dim = m_pieces[i].dim;
    if (!evaluate(m_pieces[i], t, order, c) || !evaluate(m_surface, c[0], c[1], derivative ? 1 : 0, s))
        return false;
    std::copy_n(c, 2, uv);
    if (point) std::copy_n(s, 3, point);
    if (duv) std::copy_n(c + dim, 2, duv);
    // The chain rule: the piece's du/dt and dv/dt weigh the surface's derivatives along u and v.
    if (derivative)
        for (int k = 0; k < 3; ++k) derivative[k] = c[dim] * s[3 + k] + c[dim + 1] * s[6 + k];
    return true;
}

double TrimCurve::nearest(const double* point, double from, double to, double* distance) const {
    constexpr int kSamples = 32;
    double uv[2], p[3], d[3];
    // A place that can't be evaluated counts as infinitely far, so it never becomes the best
    // sample.
    const auto distance2 = [&](double t) { return at(t, uv, p) ? zq_v_dist2(p, point, 3) : HUGE_VAL; };
    int best = 0;
    double best2 = HUGE_VAL;
    for (int i = 0; i <= kSamples; ++i)
        if (const double here = distance2(from + (to - from) * i / kSamples); here < best2)
            best = i, best2 = here;
    double t = from + (to - from) * best / kSamples;
    // From 0 to 1 with sample 8 best, the search starts at 0.25 between 0.21875 and 0.28125. At
    // either end the bracket is one-sided.
    double low = from + (to - from) * std::max(0, best - 1) / kSamples;
    double high = from + (to - from) * std::min(kSamples, best + 1) / kSamples;
    // Newton towards the foot, kept between the neighbouring samples.
    for (int i = 0; i < 40; ++i) {
        if (!at(t, uv, p, nullptr, d)) break;
        // The step leaves out second derivatives. A positive slope means the distance grows with
        // t, so t becomes the upper bound. Steps that leave the bracket halve it instead.
        const double slope = zq_v_difdot(p, point, d, 3), speed2 = zq_v_dot(d, d, 3);
        (slope > 0 ? high : low) = t;
        double next = speed2 > 0 ? t - slope / speed2 : t;
        if (!(next >= low && next <= high)) next = 0.5 * (low + high);
        if (std::abs(next - t) <= 1e-14 * (std::abs(from) + std::abs(to))) break;
        t = next;
    }
    const double here2 = distance2(t);
    // Where the iteration ended farther away than the best sample, that sample is the answer.
    if (here2 > best2) t = from + (to - from) * best / kSamples;
    if (distance) *distance = std::sqrt(std::min(here2, best2));
    return t;
}

// Strict growth drops multiple knots and shared ends: degree 3 with knots 0 0 0 1 2 2 2 gives 0,
// 1, 2.
std::vector<double> TrimCurve::breaks() const {
    std::vector<double> values;
    for (const SplineView& s : m_pieces)
        for (int i = 0; i <= s.spans; ++i)
            if (const double t = s.knots[s.degree - 1 + i]; values.empty() || t > values.back())
                values.push_back(t);
    return values;
}

}  // namespace nurbs
