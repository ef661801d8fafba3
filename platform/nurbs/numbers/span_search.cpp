#include "nurbs/numbers/span_search.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "nurbs/numbers/quick_basis.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/vectors.h"

namespace nurbs {

void evaluatePolygon(const Polygon& p, double t, double* out) {
    double values[kMaxDegree + 1];
    const int span = findSpan(p.knots.data(), p.degree, p.spans, t);
    quickBasisValues(p.knots.data(), p.degree, span, t, values);
    std::fill_n(out, p.size, 0.0);
    for (int i = 0; i <= p.degree; ++i) {
        const double* cv = p.cv(span + i);
        for (int c = 0; c < p.size; ++c) out[c] += values[i] * cv[c];
    }
}

SpanSearch::SpanSearch(double from, double to, int size, bool periodic, std::vector<Break> breaks, int degree)
    : m_from(from),
      m_to(to),
      m_size(size),
      m_degree(degree),
      m_periodic(periodic),
      m_breaks(std::move(breaks)) {
    std::sort(m_breaks.begin(), m_breaks.end(), [](const Break& a, const Break& b) { return a.t < b.t; });
}

Polygon polygonOver(const std::vector<double>& knots, int degree, int size, bool periodic) {
    Polygon p;
    p.degree = degree;
    p.spans = static_cast<int>(knots.size()) - 1;
    p.size = size;
    // Knots go on outside as the form says.
    const auto outside = [&, n = p.spans](int i) {
        if (!periodic) return i < 0 ? knots.front() : knots.back();
        const int periods = i < 0 ? -1 - (-1 - i) / n : i / n;
        return knots[i - periods * n] + periods * (knots.back() - knots.front());
    };
    for (int i = 1 - degree; i < 0; ++i) p.knots.push_back(outside(i));
    p.knots.insert(p.knots.end(), knots.begin(), knots.end());
    for (int i = 1; i < degree; ++i) p.knots.push_back(outside(p.spans + i));
    p.cvs.resize(static_cast<size_t>(p.cvCount()) * size);
    return p;
}

bool SpanSearch::attempt(const std::vector<double>& knots, Polygon& spline) {
    spline = polygonOver(knots, m_degree, m_size, m_periodic);
    m_errors.assign(spline.spans, 0.0);
    return fit(spline, m_errors) &&
           std::all_of(m_errors.begin(), m_errors.end(), [](double error) { return error <= 1; });
}

std::vector<double> SpanSearch::cuts(double from, double to, int parts) const {
    std::vector<double> inside;
    if (to - from > kSameParameter * (m_to - m_from))
        for (int k = 1; k < parts; ++k) inside.push_back(from + (to - from) * k / parts);
    return inside;
}

bool SpanSearch::divideFailing(const Polygon& spline, std::vector<double>& knots) const {
    const auto length = [&](int i) { return knots[i + 1] - knots[i]; };
    const auto failsBeside = [&](int i, int step, double ifLongerThan) {
        int beside = i + step;
        while (beside >= 0 && beside < spline.spans && !(length(beside) > 0)) beside += step;
        return beside >= 0 && beside < spline.spans && m_errors[beside] > 1 &&
               length(i) > ifLongerThan * length(beside);
    };
    const auto divided = [&](double ifLongerThan) {
        std::vector<double> finer{knots.front()};
        for (int i = 0; i < spline.spans; ++i) {
            int parts = failsBeside(i, -1, ifLongerThan) || failsBeside(i, 1, ifLongerThan) ? 2 : 1;
            // The error of a cubic falls with the fourth power of the length.
            if (m_errors[i] > 1)
                parts = std::clamp(static_cast<int>(std::ceil(std::pow(m_errors[i], 1.0 / (m_degree + 1)))),
                                   2, 6);
            if (parts > 1)
                for (const double t : cuts(knots[i], knots[i + 1], parts)) finer.push_back(t);
            finer.push_back(knots[i + 1]);
        }
        return finer;
    };
    // A short span that fails beside a long one suffers from that: the long one has to give way. So has any where the failing
    // ones can't be divided.
    std::vector<double> finer = divided(1.5);
    if (finer.size() == knots.size()) finer = divided(0);
    const bool isFiner = finer.size() > knots.size();
    knots.swap(finer);
    return isFiner;
}

/// Spans to spare, as a share of all.
constexpr double kSpare = 0.02;

double SpanSearch::spansWanted() const {
    double sum = 0;
    for (const double error : m_errors) sum += std::pow(error, 1.0 / (m_degree + 1));
    return sum;
}

/// How many spans the parts of a spline take, up to a factor. The last derivative, of a cubic the third, is constant in each
/// span; how it jumps between them tells the next one, which the error goes by.
class Bending {
 public:
    explicit Bending(const Polygon& p) {
        const double* knot = p.knots.data() + p.degree - 1;
        const int n = p.degree;
        std::vector<double> last =
            p.cvs;  // each derivative's points are differences of those of the one before
        for (int order = 0; order < n; ++order)
            for (int i = 0; i < p.cvCount() - order - 1; ++i) {
                const double apart = p.knots[i + n] - p.knots[i + order];
                double* here = &last[static_cast<size_t>(i) * p.size];
                zq_V_AmB(here + p.size, here, here, p.size);
                zq_V_aA(apart > 0 ? (n - order) / apart : 0, here, here, p.size);
            }
        m_bounds.push_back(knot[0]);
        for (int i = 0; i < p.spans; ++i) {
            if (!(knot[i + 1] > knot[i])) continue;
            std::copy_n(&last[static_cast<size_t>(i) * p.size], p.size,
                        &last[(m_bounds.size() - 1) * p.size]);
            m_bounds.push_back(knot[i + 1]);
        }
        const int count = static_cast<int>(m_bounds.size()) - 1;
        std::vector<double> jumps(count + 1), density(count), jump(p.size), before(p.size);
        for (int i = 1; i < count; ++i, jump.swap(before)) {
            const double* here = &last[static_cast<size_t>(i) * p.size];
            zq_V_AmB(here, here - p.size, jump.data(), p.size);
            jumps[i] = 2 * zq_v_len(jump.data(), p.size) / (m_bounds[i + 1] - m_bounds[i - 1]);
            if (zq_v_dot(jump.data(), before.data(), p.size) < 0) ++m_turns;
        }
        jumps.front() = count > 1 ? jumps[1] : 1, jumps.back() = count > 1 ? jumps[count - 1] : 1;
        for (int i = 0; i < count; ++i) density[i] = std::pow((jumps[i] + jumps[i + 1]) / 2, 1.0 / (n + 1));
        // Where it hardly bends some spans are needed all the same, but never many beside the others.
        double whole = 0;
        for (int i = 0; i < count; ++i) whole += density[i] * (m_bounds[i + 1] - m_bounds[i]);
        const double least = std::max(0.1 * whole / (m_bounds.back() - m_bounds.front()), 1e-100);
        for (int i = 0; i < count; ++i)
            m_sums.push_back(m_sums.back() + std::max(density[i], least) * (m_bounds[i + 1] - m_bounds[i]));
    }

    /// What passes through points that are somewhat off bends to and fro.
    bool isNoise() const { return 3 * m_turns > static_cast<int>(m_bounds.size()); }
    double whole() const { return m_sums.back(); }
    double upTo(double t) const { return between(m_bounds, m_sums, t); }
    double placeOf(double sum) const { return between(m_sums, m_bounds, sum); }

 private:
    static double between(const std::vector<double>& from, const std::vector<double>& to, double x) {
        const auto next = std::upper_bound(from.begin() + 1, from.end() - 1, x);
        const auto i = next - from.begin();
        return to[i - 1] + (to[i] - to[i - 1]) * (x - from[i - 1]) / (from[i] - from[i - 1]);
    }

    std::vector<double> m_bounds, m_sums{0.0};
    int m_turns = 0;
};

std::vector<double> SpanSearch::spread(const Bending& bending, int spans) const {
    std::vector<double> knots{m_from};
    const auto fill = [&](double to) {
        const double from = knots.back(), start = bending.upTo(from), end = bending.upTo(to);
        // Between breaks each part has to do by itself.
        const int parts =
            std::max(1, static_cast<int>(std::ceil(spans * (end - start) / bending.whole() - 0.1)));
        for (int k = 1; k < parts; ++k) knots.push_back(bending.placeOf(start + (end - start) * k / parts));
    };
    for (const Break& b : m_breaks) {
        fill(b.t);
        knots.insert(knots.end(), b.copies(m_degree), b.t);
    }
    fill(m_to);
    knots.push_back(m_to);
    return knots;
}

std::optional<Polygon> SpanSearch::runLike(const Polygon& shape, double tolerance, int mostSpans) {
    const Bending bending(shape);
    if (bending.isNoise()) return run(mostSpans);
    // So far the nearest spline with even knots is from a polynomial of the next degree.
    const int order = m_degree + 1;
    const double error = 2 * std::pow(2 * std::numbers::pi, -order);
    // A few more cost less than an attempt in vain.
    const double spans = 1.05 * bending.whole() * std::pow(error / tolerance, 1.0 / order);
    if (!(spans < mostSpans)) return std::nullopt;

    // Spread alike, their errors fall with that power of their number.
    constexpr int kAttempts = 3;
    int tooFew = fewestSpans() - 1, next = std::max(tooFew, static_cast<int>(spans)) + 1;
    for (int k = 0; k < kAttempts; ++k) {
        Polygon spline;
        const bool passes = attempt(spread(bending, next), spline);
        const double worst = *std::max_element(m_errors.begin(), m_errors.end());
        const double enough = next * std::pow(worst, 1.0 / order);
        if (passes) return thinnedOut(std::move(spline), std::max(tooFew, static_cast<int>(enough)));
        tooFew = next;
        next =
            static_cast<int>(std::min<double>(mostSpans, 1 + (1 + kSpare) * std::max<double>(enough, next)));
        if (next <= tooFew) return std::nullopt;
    }
    return run(mostSpans, spread(bending, next));
}

std::optional<Polygon> SpanSearch::run(int mostSpans, std::vector<double> start, int fewest) {
    std::vector<double> knots{m_from};
    for (const Break& b : m_breaks) knots.insert(knots.end(), b.copies(m_degree), b.t);
    for (int i = 1; i < fewestSpans(); ++i)
        knots.push_back(std::lerp(m_from, m_to, static_cast<double>(i) / fewestSpans()));
    knots.push_back(m_to);
    fewest = std::max(fewest, static_cast<int>(knots.size()) - 1);
    if (!start.empty()) knots = std::move(start);

    // Failing spans are divided until the spline is somewhat near. Its errors then tell how many spans would do if they were
    // spread by them, and each such attempt tells it better.
    constexpr double kNear = 100;
    constexpr int kSpreads = 4;
    Polygon spline;
    int spreads = 0;
    while (!attempt(knots, spline)) {
        if (static_cast<int>(knots.size()) > mostSpans) return std::nullopt;
        const double worst = *std::max_element(m_errors.begin(), m_errors.end());
        if (worst < kNear && spansWanted() > 1.2 * mostSpans) return std::nullopt;
        const bool isFree = static_cast<int>(m_breaks.size()) < spline.spans / 8;  // to move knots
        if (isFree && worst > 0 && worst < kNear && spreads < kSpreads) {
            knots = spread(Bending(spline), std::max(fewest, fewerSpans(++spreads)));
        } else if (!divideFailing(spline, knots)) {
            return std::nullopt;
        }
    }
    spline = thinnedOut(std::move(spline), fewest - 1);
    if (spline.spans > mostSpans) return std::nullopt;
    return spline;
}

/// The errors tell how many spans would do, with a few to spare.
int SpanSearch::fewerSpans(int spares) const {
    return 1 + static_cast<int>((1 + kSpare * spares) * spansWanted());
}

/// A few trials with less, as long as the errors leave hope.
Polygon SpanSearch::thinnedOut(Polygon best, int tooFew) {
    constexpr int kTrials = 5;
    for (int trial = 0; trial < kTrials && best.spans - tooFew > 1 + kSpare * best.spans; ++trial) {
        int next = fewerSpans(1);
        if (next >= best.spans) break;
        if (next <= tooFew) next = (tooFew + best.spans) / 2;
        const std::vector<double> fewer = spread(Bending(best), next);
        Polygon made;
        if (static_cast<int>(fewer.size()) - 1 < best.spans && attempt(fewer, made))
            best = std::move(made);
        else
            tooFew = next;
    }
    return best;
}

}  // namespace nurbs
