#include "nurbs/fitting/function_fit.h"

#include <algorithm>
#include <cmath>

#include "base/finite.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/quick_basis.h"
#include "nurbs/numbers/rounding.h"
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
        const double length = zq_v_len(sides[0].data(), f.size) + zq_v_len(sides[1].data(), f.size);
        const double jump = zq_v_dist(sides[0].data(), sides[1].data(), f.size);
        return jump > kRounding * size ? jump / length : 0;
    };
    return {jump(slopes), jump(bends)};
}

std::vector<Break> breaksOf(const FittedFunction& f) {
    std::vector<double> places = f.joints;
    std::sort(places.begin(), places.end());
    // Shares of the derivatives' length, above what differences of smooth functions come to: second ones lose more digits.
    constexpr double kCorner = 1e-6, kBend = 1e-2;
    const double apart = 1e-7 * (f.to - f.from);  // room for steps on both sides
    std::vector<Break> breaks;
    for (size_t i = 0; i < places.size(); ++i) {
        const double t = places[i], before = i ? places[i - 1] : f.from,
                     behind = i + 1 < places.size() ? places[i + 1] : f.to;
        if (t - f.from <= apart || f.to - t <= apart || (i && t - before <= apart)) continue;
        const double room = std::min(t - before, behind - t);
        const Jumps jumps = jumpsAt(f, t, 1e-3 * (room > apart ? room : std::min(t - f.from, f.to - t)));
        if (jumps.first > kCorner)
            breaks.push_back({t, 1});
        else if (jumps.second > kBend)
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

    /// Of the spline that was found, how far it is off at most.
    double deviation() const { return m_deviation; }

 private:
    bool fit(Polygon& spline, std::vector<double>& errors) override {
        // The values serve twice; what else belongs to a place is made again sooner than it is fetched.
        const int steps = samplesFor(spline);
        m_values.resize((static_cast<size_t>(spline.spans) * steps + 1) * m_size);
        NormalEquations equations(spline, m_periodic);
        double* value = m_values.data();
        const bool hasValues = forPlaces(spline, steps, 0, [&](int span, double t, const double* basis) {
            if (!valueAt(t, value)) return false;
            equations.add(span, basis, value, 1);
            value += m_size;
            return true;
        });
        if (!hasValues || (!m_periodic && !holdEnds(spline, equations)) || !equations.solve(spline))
            return false;

        value = m_values.data();
        forPlaces(spline, steps, 0, [&](int span, double, const double* basis) {
            errors[span] = std::max(errors[span], error2(spline, span, basis, value));
            value += m_size;
            return true;
        });
        const auto largest = [&] { return std::sqrt(*std::max_element(errors.begin(), errors.end())); };
        // What slips through between these places is caught at others.
        if (kUnseen * largest() <= m_tolerance) {
            std::vector<double> there(m_size);
            const auto look = [&](int span, double t, const double* basis) {
                if (!valueAt(t, there.data())) return false;
                errors[span] = std::max(errors[span], error2(spline, span, basis, there.data()));
                return true;
            };
            if (!forPlaces(spline, steps + 3, 0.5, look)) return false;
            if (kUnseen * largest() <= m_tolerance) m_deviation = kUnseen * largest();
        }
        for (double& error : errors) error = kUnseen * std::sqrt(error) / m_tolerance;
        return true;
    }

    /// Steps in each span. Few spans have to be looked at closely, for many their neighbours tell.
    int samplesFor(const Polygon& spline) const {
        constexpr int kMany = 12;
        return spline.spans < kMany ? std::max(10, 2 * m_degree + 2) : m_degree + 3;
    }

    /// Calls `visit` for places at even steps in each span, that far into the step, until it answers false. Those at the
    /// starts of spans end with one at the end.
    template <class Visit>
    bool forPlaces(const Polygon& spline, int steps, double into, Visit visit) const {
        const double* knot = spline.knots.data() + m_degree - 1;
        double basis[kMaxDegree + 1];
        const auto at = [&](int span, double t) {
            quickBasisValues(spline.knots.data(), m_degree, span, t, basis);
            return visit(span, t, basis);
        };
        int last = 0;
        for (int i = 0; i < spline.spans; ++i) {
            if (!(knot[i + 1] > knot[i])) continue;
            last = i;
            for (int k = 0; k < steps; ++k)
                if (!at(i, knot[i] + (knot[i + 1] - knot[i]) * (k + into) / steps)) return false;
        }
        return into > 0 || at(last, m_to);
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
    static constexpr double kUnseen = 1.12;

    bool valueAt(double t, double* out) const { return m_f.value(t, out) && qx::areFinite(out, m_size); }

    const FittedFunction& m_f;
    const double m_tolerance;
    double m_deviation = 0;
    std::vector<double> m_values;
};

}  // namespace

std::optional<Polygon> fitFunction(const FittedFunction& function, double tolerance, int mostSpans,
                                   double* deviation) {
    if (!(function.to > function.from) || !(tolerance > 0)) return std::nullopt;
    FunctionSearch search(function, tolerance);
    std::optional<Polygon> spline = search.run(mostSpans);
    if (deviation) *deviation = search.deviation();
    return spline;
}

}  // namespace nurbs
