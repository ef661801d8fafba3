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
    bool holds(const Polygon& spline, double tolerance) const {
        std::vector<double> value(m_size);
        const double *knot = spline.knots.data() + m_degree - 1,
                     most = tolerance * tolerance / (kUnseen * kUnseen);
        const int steps = 2 * samplesFor(spline) + 1;
        for (int i = 0; i < spline.spans; ++i)
            for (int k = 0; k < steps && knot[i + 1] > knot[i]; ++k) {
                const double t = knot[i] + (knot[i + 1] - knot[i]) * k / steps;
                double basis[kMaxDegree + 1];
                basisValues(spline.knots.data(), m_degree, i, t, basis);
                if (!valueAt(t, value.data()) || !(error2(spline, i, basis, value.data()) <= most))
                    return false;
            }
        return true;
    }

 private:
    bool fit(Polygon& spline, std::vector<double>& errors) override {
        if (!sample(spline, samplesFor(spline))) return false;
        NormalEquations equations(spline, m_periodic);
        for (size_t i = 0; i < m_spans.size(); ++i) equations.add(m_spans[i], basisOf(i), valueOf(i), 1);
        if (!m_periodic && !holdEnds(spline, equations)) return false;
        if (!equations.solve(spline)) return false;
        measure(spline, errors);
        return true;
    }

    /// Steps in each span. Few spans have to be looked at closely, for many their neighbours tell.
    int samplesFor(const Polygon& spline) const {
        constexpr int kMany = 12;
        return spline.spans < kMany ? std::max(10, 2 * m_degree + 2) : m_degree + 3;
    }

    /// The function at even steps in each span, and at the end.
    bool sample(const Polygon& spline, int steps) {
        const size_t most = static_cast<size_t>(spline.spans) * steps + 1;
        m_spans.clear(), m_spans.reserve(most);
        m_basis.resize(most * (m_degree + 1));
        m_values.resize(most * m_size);
        const double* knot = spline.knots.data() + m_degree - 1;
        const auto add = [&](int span, double t) {
            m_spans.push_back(span);
            basisValues(spline.knots.data(), m_degree, span, t, basisOf(m_spans.size() - 1));
            return valueAt(t, valueOf(m_spans.size() - 1));
        };
        int last = 0;
        for (int i = 0; i < spline.spans; ++i) {
            if (!(knot[i + 1] > knot[i])) continue;
            last = i;
            for (int k = 0; k < steps; ++k)
                if (!add(i, knot[i] + (knot[i + 1] - knot[i]) * k / steps)) return false;
        }
        return add(last, m_to);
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
        for (size_t i = 0; i < m_spans.size(); ++i) {
            double& error = errors[m_spans[i]];
            error = std::max(error, error2(spline, m_spans[i], basisOf(i), valueOf(i)));
        }
        for (double& error : errors) error = kUnseen * std::sqrt(error) / m_tolerance;
    }

    /// The square of the largest distance of a point from where it should be. `value` is used up.
    double error2(const Polygon& spline, int span, const double* basis, double* value) const {
        for (int k = 0; k <= m_degree; ++k) {
            const double* cv = spline.cv(span + k);
            for (int c = 0; c < m_size; ++c) value[c] -= basis[k] * cv[c];
        }
        double worst = 0;
        for (int c = 0; c < m_size; c += m_f.dim)
            worst = std::max(worst, zq_v_dot(&value[c], &value[c], m_f.dim));
        return worst;
    }
    /// Between the places that are looked at the error may be a little larger.
    static constexpr double kUnseen = 1.08;

    double* basisOf(size_t i) { return m_basis.data() + i * (m_degree + 1); }
    double* valueOf(size_t i) { return m_values.data() + i * m_size; }
    bool valueAt(double t, double* out) const {
        return m_f.value(t, out) && std::all_of(out, out + m_size, [](double x) { return std::isfinite(x); });
    }

    const FittedFunction& m_f;
    const double m_tolerance;
    std::vector<int> m_spans;  ///< of each place that is looked at
    std::vector<double> m_basis, m_values;
};

}  // namespace

std::optional<Polygon> fitFunction(const FittedFunction& function, double tolerance, int mostSpans) {
    if (!(function.to > function.from) || !(tolerance > 0)) return std::nullopt;
    // What slips through between the samples is caught afterwards, by looking closer and asking for more.
    for (double asked = tolerance; asked > tolerance / 10; asked *= 0.6) {
        FunctionSearch search(function, asked);
        std::optional<Polygon> spline = search.run(mostSpans);
        if (!spline || search.holds(*spline, tolerance)) return spline;
    }
    return std::nullopt;
}

}  // namespace nurbs
