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
    for (const int side : {0, 1}) {
        slopes[side].resize(f.size), bends[side].resize(f.size);
        for (int k = 0; k < 4; ++k) {
            if (!f.value(t + (side ? k : -k) * step, point.data())) return {};
            zq_V_ApbB(slopes[side].data(), side ? first[k] : -first[k], point.data(), slopes[side].data(),
                      f.size);
            zq_V_ApbB(bends[side].data(), second[k], point.data(), bends[side].data(), f.size);
        }
    }
    const auto jump = [&](const std::vector<double>* sides) {
        const double length = zq_v_len(sides[0].data(), f.size) + zq_v_len(sides[1].data(), f.size);
        return length > 0 ? zq_v_dist(sides[0].data(), sides[1].data(), f.size) / length : 0;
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
            breaks.push_back({t, 3});
        else if (jumps.second > 1e-2)
            breaks.push_back({t, 2});
    }
    return breaks;
}

class FunctionSearch final : public SpanSearch {
 public:
    FunctionSearch(const FittedFunction& f, double tolerance)
        : SpanSearch(f.from, f.to, f.size, f.periodic, breaksOf(f)), m_f(f), m_tolerance(tolerance) {}

    /// Looks at other places than those that were fitted, and at more of them.
    bool holds(const Polygon& cubic) {
        std::vector<double> errors(cubic.spans);
        if (!sample(cubic, 3 * kSamples)) return false;
        measure(cubic, errors);
        return std::all_of(errors.begin(), errors.end(), [](double e) { return e <= 1; });
    }

 private:
    static constexpr int kSamples = 10;  ///< in each span

    bool fit(Polygon& cubic, std::vector<double>& errors) override {
        if (!sample(cubic, kSamples)) return false;
        NormalEquations equations(cubic, m_periodic);
        for (size_t i = 0; i < m_places.size(); ++i) equations.add(m_places[i], 0, valueOf(i), 1);
        if (!m_periodic && !holdEnds(cubic, equations)) return false;
        if (!equations.solve(cubic)) return false;
        measure(cubic, errors);
        return true;
    }

    /// The function at so many places in each span, both of its ends among them: there errors are largest.
    bool sample(const Polygon& cubic, int count) {
        constexpr double kInside = 1e-9;  // the ends belong to the neighbours too
        m_places.clear();
        const double* knot = cubic.knots.data() + 2;
        for (int i = 0; i < cubic.spans; ++i)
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
            zq_V_ApbB(p.cv(end), span / 3, derivative, p.cv(next), m_size);
            equations.hold(next);
        };
        holdNext(0, 1, m_f.startDerivative, p.knots[3] - p.knots[2]);
        holdNext(last, last - 1, m_f.endDerivative, p.knots[p.spans + 1] - p.knots[p.spans + 2]);
        return true;
    }

    void measure(const Polygon& cubic, std::vector<double>& errors) {
        std::vector<double> is(m_size);
        for (size_t i = 0; i < m_places.size(); ++i) {
            evaluatePolygon(cubic, m_places[i], is.data());
            double worst = 0;
            for (int c = 0; c < m_size; c += m_f.dim)
                worst = std::max(worst, zq_v_dist2(valueOf(i) + c, &is[c], m_f.dim));
            // Between the places that are looked at the error may be a little larger.
            double& error = errors[findSpan(cubic.knots.data(), 3, cubic.spans, m_places[i])];
            error = std::max(error, 1.03 * std::sqrt(worst) / m_tolerance);
        }
    }

    double* valueOf(size_t i) { return m_values.data() + i * m_size; }
    bool valueAt(double t, double* out) const {
        return m_f.value(t, out) && std::all_of(out, out + m_size, [](double x) { return std::isfinite(x); });
    }

    const FittedFunction& m_f;
    const double m_tolerance;
    std::vector<double> m_places, m_values;
};

}  // namespace

std::optional<Polygon> fitFunction(const FittedFunction& function, double tolerance, int mostSpans) {
    if (!(function.to > function.from) || !(tolerance > 0)) return std::nullopt;
    // What slips through between the samples is caught afterwards, by looking closer and asking for more.
    for (double asked = tolerance; asked > tolerance / 10; asked *= 0.6) {
        FunctionSearch search(function, asked);
        std::optional<Polygon> cubic = search.run(mostSpans);
        if (!cubic || FunctionSearch(function, tolerance).holds(*cubic)) return cubic;
    }
    return std::nullopt;
}

}  // namespace nurbs
