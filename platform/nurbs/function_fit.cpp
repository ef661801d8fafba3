/*
 * Approximates a function by a cubic spline within a tolerance. The span search calls back into a
 * least squares fit on given knots, which reports an error for each span in units of the
 * tolerance. What the search returns is measured again at other, denser places, and if it fails
 * there the whole search is repeated with a stricter tolerance.
 */
#include "nurbs/function_fit.h"

#include <algorithm>
#include <cmath>

#include "nurbs/normal_equations.h"
#include "nurbs/vectors.h"

namespace nurbs {
namespace {

class FunctionSearch final : public SpanSearch {
 public:
    FunctionSearch(const FittedFunction& f, double tolerance)
        : SpanSearch(f.from, f.to, f.size, f.periodic, f.breaks), m_f(f), m_tolerance(tolerance) {}

    bool failed() const { return m_failed; }

    /// The largest distance, in units of the tolerance, at places between those that were fitted.
    bool holds(const Polygon& cubic) {
        std::vector<double> errors(cubic.spans);
        // 37 places a span share only the span's start with the 12 that guided the search, so
        // errors hidden between those show up.
        return measure(cubic, 3 * kSamples + 1, errors) &&
               std::all_of(errors.begin(), errors.end(), [](double e) { return e <= 1; });
    }

 private:
    static constexpr int kSamples = 12;  ///< in each span

    bool fit(Polygon& cubic, std::vector<double>& errors) override {
        NormalEquations equations(cubic, m_periodic);
        std::vector<double> point(m_size);
        const double* knot = cubic.knots.data() + 2;
        for (int i = 0; i < cubic.spans; ++i) {
            const double length = knot[i + 1] - knot[i];
            for (int k = 0; k < kSamples && length > 0; ++k) {
                // Samples sit in the middle of twelfths, while the errors are measured at their
                // borders. Weights add up to 1 in each span, so short spans count as much as long
                // ones.
                const double t = knot[i] + length * (k + 0.5) / kSamples;
                if (!valueAt(t, point.data())) return false;
                equations.add(t, 0, point.data(), 1.0 / kSamples);
            }
        }
        if (!m_periodic && !holdEnds(cubic, equations)) return false;
        if (!equations.solve(cubic)) return false;
        return measure(cubic, kSamples, errors);
    }

    bool holdEnds(Polygon& p, NormalEquations& equations) {
        const int last = p.cvCount() - 1;
        if (!valueAt(m_from, p.cv(0)) || !valueAt(m_to, p.cv(last))) return false;
        equations.hold(0), equations.hold(last);
        // A cubic leaves its end with derivative 3 * (next - end) / span, so the neighbour is end
        // + span / 3 * derivative: a span of 0.6 and a derivative of 5 put it 1 away.
        const auto holdNext = [&](int end, int next, const double* derivative, double span) {
            if (!derivative) return;
            zq_V_ApbB(p.cv(end), span / 3, derivative, p.cv(next), m_size);
            equations.hold(next);
        };
        holdNext(0, 1, m_f.startDerivative, p.knots[3] - p.knots[2]);
        // The difference is negative on purpose: from the far end the neighbour lies backwards.
        holdNext(last, last - 1, m_f.endDerivative, p.knots[p.spans + 1] - p.knots[p.spans + 2]);
        return true;
    }

    bool measure(const Polygon& cubic, int samples, std::vector<double>& errors) {
        std::vector<double> wanted(m_size), is(m_size);
        const double* knot = cubic.knots.data() + 2;
        for (int i = 0; i < cubic.spans; ++i) {
            const double length = knot[i + 1] - knot[i];
            if (!(length > 0)) continue;
            double worst = 0;
            for (int k = 0; k < samples; ++k) {
                const double t = knot[i] + length * k / samples;
                if (!valueAt(t, wanted.data())) return false;
                evaluatePolygon(cubic, t, is.data());
                // One value may hold several points of dim coordinates; each is measured by itself
                // and the worst counts.
                for (int c = 0; c < m_size; c += m_f.dim)
                    worst = std::max(worst, zq_v_dist2(&wanted[c], &is[c], m_f.dim));
            }
            // Between the places that are looked at the error may be a little larger.
            errors[i] = 1.02 * std::sqrt(worst) / m_tolerance;
        }
        return true;
    }

    bool valueAt(double t, double* out) {
        // Once a value has failed or wasn't finite, the function isn't called again by this
        // search.
        m_failed = m_failed || !m_f.value(t, out) ||
                   !std::all_of(out, out + m_size, [](double x) { return std::isfinite(x); });
        return !m_failed;
    }

    // Only a reference, so the function must outlive the search.
    const FittedFunction& m_f;
    const double m_tolerance;
    bool m_failed = false;
};

}  // namespace

std::optional<Polygon> fitFunction(const FittedFunction& function, double tolerance, int mostSpans) {
    // Asks for 1, 0.6, 0.36, 0.216 and 0.1296 times the tolerance at most, but checks against the
    // full one. A search that finds nothing ends it at once.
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
