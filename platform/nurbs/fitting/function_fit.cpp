#include "nurbs/fitting/function_fit.h"

#include <algorithm>
#include <cmath>

#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/vectors.h"

namespace nurbs {
namespace {

/// How much the first two derivatives at t differ between its sides, in shares of their length. They are taken from four
/// points a step apart.
struct Jumps {
    double first = 0, second = 0;
};
Jumps jumpsAt(const FittedFunction& f, double t, double step) {
    constexpr double first[] = {-11 / 6.0, 3, -1.5, 1 / 3.0}, second[] = {2, -5, 4, -1};
    std::vector<double> point(f.size), slopes[2], bends[2];
    double size = 0;
    for (const int side : {0, 1}) {
        slopes[side].resize(f.size), bends[side].resize(f.size);
        for (int k = 0; k < 4; ++k) {
            if (!f.value(t + (side ? k : -k) * step, point.data())) return {};
            size = std::max(size, zq_v_len(point.data(), f.size));
            zq_V_ApbB(slopes[side].data(), side ? first[k] : -first[k], point.data(), slopes[side].data(),
                      f.size);
            zq_V_ApbB(bends[side].data(), second[k], point.data(), bends[side].data(), f.size);
        }
    }
    const auto jump = [&](const std::vector<double>* sides) {
        constexpr double kRounding = 1e-14;  // of what the differences are taken from
        const double length = zq_v_len(sides[0].data(), f.size) + zq_v_len(sides[1].data(), f.size);
        const double jump = zq_v_dist(sides[0].data(), sides[1].data(), f.size);
        return jump > kRounding * size ? jump / length : 0;
    };
    return {jump(slopes), jump(bends)};
}

std::vector<Break> breaksOf(const FittedFunction& f) {
    std::vector<double> places = f.joints;
    std::sort(places.begin(), places.end());
    const double apart = 1e-7 * (f.to - f.from);
    std::vector<Break> breaks;
    for (size_t i = 0; i < places.size(); ++i) {
        const double t = places[i], before = i ? places[i - 1] : f.from,
                     behind = i + 1 < places.size() ? places[i + 1] : f.to;
        if (t - f.from <= apart || f.to - t <= apart || (i && t - before <= apart)) continue;
        const double room = std::min(t - before, behind - t);
        const Jumps jumps = jumpsAt(f, t, 1e-3 * (room > apart ? room : std::min(t - f.from, f.to - t)));
        if (jumps.first > 1e-6)
            breaks.push_back({t, 1});
        else if (jumps.second > 1e-2)
            breaks.push_back({t, 2});
    }
    return breaks;
}

class FunctionSearch final : public SpanSearch {
 public:
    FunctionSearch(const FittedFunction& f, double tolerance)
        : SpanSearch(f.from, f.to, f.size, f.periodic, breaksOf(f), f.degree),
          m_f(f),
          m_tolerance(tolerance) {}

    /// Looks at other places than those that were fitted, and at more of them.
    bool holds(const Polygon& spline) {
        std::vector<double> errors(spline.spans);
        if (!sample(spline, 3 * m_samples)) return false;
        measure(spline, errors);
        return std::all_of(errors.begin(), errors.end(), [](double e) { return e <= 1; });
    }

 private:
    bool fit(Polygon& spline, std::vector<double>& errors) override {
        if (!sample(spline, m_samples)) return false;
        NormalEquations equations(spline, m_periodic);
        for (size_t i = 0; i < m_places.size(); ++i) equations.add(m_places[i], 0, valueOf(i), 1);
        if (!m_periodic && !holdEnds(spline, equations)) return false;
        if (!equations.solve(spline)) return false;
        measure(spline, errors);
        return true;
    }

    /// The function at so many places in each span, both of its ends among them: there errors are largest.
    bool sample(const Polygon& spline, int count) {
        constexpr double kInside = 1e-9;  // the ends belong to the neighbours too
        m_places.clear();
        const double* knot = spline.knots.data() + m_degree - 1;
        for (int i = 0; i < spline.spans; ++i)
            for (int k = 0; k < count && knot[i + 1] > knot[i]; ++k)
                m_places.push_back(
                    knot[i] + (knot[i + 1] - knot[i]) *
                                  std::clamp(static_cast<double>(k) / (count - 1), kInside, 1 - kInside));
        m_values.resize(m_places.size() * m_size);
        for (size_t i = 0; i < m_places.size(); ++i)
            if (!valueAt(m_places[i], valueOf(i))) return false;
        return true;
    }

    bool holdEnds(Polygon& p, NormalEquations& equations) {
        const int last = p.cvCount() - 1;
        if (!valueAt(m_from, p.cv(0)) || !valueAt(m_to, p.cv(last))) return false;
        equations.hold(0), equations.hold(last);
        const auto holdNext = [&](int end, int next, const double* derivative, double span) {
            if (!derivative) return;
            zq_V_ApbB(p.cv(end), span / m_degree, derivative, p.cv(next), m_size);
            equations.hold(next);
        };
        holdNext(0, 1, m_f.startDerivative, p.knots[m_degree] - p.knots[m_degree - 1]);
        holdNext(last, last - 1, m_f.endDerivative,
                 p.knots[p.spans + m_degree - 2] - p.knots[p.spans + m_degree - 1]);
        return true;
    }

    void measure(const Polygon& spline, std::vector<double>& errors) {
        std::vector<double> is(m_size);
        for (size_t i = 0; i < m_places.size(); ++i) {
            evaluatePolygon(spline, m_places[i], is.data());
            double worst = 0;
            for (int c = 0; c < m_size; c += m_f.dim)
                worst = std::max(worst, zq_v_dist2(valueOf(i) + c, &is[c], m_f.dim));
            // Between the places that are looked at the error may be a little larger.
            double& error = errors[findSpan(spline.knots.data(), m_degree, spline.spans, m_places[i])];
            error = std::max(error, 1.03 * std::sqrt(worst) / m_tolerance);
        }
    }

    double* valueOf(size_t i) { return m_values.data() + i * m_size; }
    bool valueAt(double t, double* out) const {
        return m_f.value(t, out) && std::all_of(out, out + m_size, [](double x) { return std::isfinite(x); });
    }

    const FittedFunction& m_f;
    const double m_tolerance;
    const int m_samples = std::max(10, 2 * m_degree + 2);  ///< in each span
    std::vector<double> m_places, m_values;
};

}  // namespace

std::optional<Polygon> fitFunction(const FittedFunction& function, double tolerance, int mostSpans) {
    if (!(function.to > function.from) || !(tolerance > 0)) return std::nullopt;
    // What slips through between the samples is caught afterwards, by looking closer and asking for more.
    for (double asked = tolerance; asked > tolerance / 10; asked *= 0.6) {
        FunctionSearch search(function, asked);
        std::optional<Polygon> spline = search.run(mostSpans);
        if (!spline || FunctionSearch(function, tolerance).holds(*spline)) return spline;
    }
    return std::nullopt;
}

}  // namespace nurbs
