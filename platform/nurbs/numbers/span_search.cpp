#include "nurbs/numbers/span_search.h"

#include <algorithm>
#include <cmath>

#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/vectors.h"

namespace nurbs {

void evaluatePolygon(const Polygon& p, double t, double* out) {
    double values[kMaxDegree + 1];
    const int span = findSpan(p.knots.data(), p.degree, p.spans, t);
    basisValues(p.knots.data(), p.degree, span, t, values);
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

/// `knots` bound the spans, with the copies that breaks take.
Polygon SpanSearch::layout(const std::vector<double>& knots) const {
    Polygon p;
    p.degree = m_degree;
    p.spans = static_cast<int>(knots.size()) - 1;
    p.size = m_size;
    // Knots go on outside as the form says.
    const auto outside = [&, n = p.spans](int i) {
        if (!m_periodic) return i < 0 ? m_from : m_to;
        const int periods = i < 0 ? -1 - (-1 - i) / n : i / n;
        return knots[i - periods * n] + periods * (m_to - m_from);
    };
    for (int i = 1 - m_degree; i < 0; ++i) p.knots.push_back(outside(i));
    p.knots.insert(p.knots.end(), knots.begin(), knots.end());
    for (int i = 1; i < m_degree; ++i) p.knots.push_back(outside(p.spans + i));
    p.cvs.resize(static_cast<size_t>(p.cvCount()) * m_size);
    return p;
}

bool SpanSearch::attempt(const std::vector<double>& knots, Polygon& spline) {
    spline = layout(knots);
    m_errors.assign(spline.spans, 0.0);
    return fit(spline, m_errors) &&
           std::all_of(m_errors.begin(), m_errors.end(), [](double error) { return error <= 1; });
}

std::vector<double> SpanSearch::cuts(double from, double to, int parts) const {
    std::vector<double> inside;
    if (to - from > 1e-9 * (m_to - m_from))
        for (int k = 1; k < parts; ++k) inside.push_back(from + (to - from) * k / parts);
    return inside;
}

bool SpanSearch::divideFailing(const Polygon& spline, std::vector<double>& knots) const {
    const auto length = [&](int i) { return knots[i + 1] - knots[i]; };
    // A short span that fails beside a long one suffers from that: the long one has to give way.
    const auto spoils = [&](int i, int step) {
        int beside = i + step;
        while (beside >= 0 && beside < spline.spans && !(length(beside) > 0)) beside += step;
        return beside >= 0 && beside < spline.spans && m_errors[beside] > 1 &&
               length(i) > 1.5 * length(beside);
    };
    std::vector<double> finer{knots.front()};
    for (int i = 0; i < spline.spans; ++i) {
        int parts = spoils(i, -1) || spoils(i, 1) ? 2 : 1;
        // The error of a cubic falls with the fourth power of the length.
        if (m_errors[i] > 1)
            parts =
                std::clamp(static_cast<int>(std::ceil(std::pow(m_errors[i], 1.0 / (m_degree + 1)))), 2, 6);
        if (parts > 1)
            for (const double t : cuts(knots[i], knots[i + 1], parts)) finer.push_back(t);
        finer.push_back(knots[i + 1]);
    }
    const bool divided = finer.size() > knots.size();
    knots.swap(finer);
    return divided;
}

double SpanSearch::spansWanted() const {
    double sum = 0;
    for (const double error : m_errors) sum += std::pow(error, 1.0 / (m_degree + 1));
    return sum;
}

std::vector<double> SpanSearch::spread(const Polygon& p, int spans) const {
    // The last derivative, of a cubic the third, is constant in each span; how it jumps between them tells the next one.
    const double* knot = p.knots.data() + p.degree - 1;
    std::vector<double> last(static_cast<size_t>(p.spans) * p.size), bounds{knot[0]};
    std::vector<int> full;
    const int n = p.degree;
    std::vector<double> table((n + 1) * (n + 1));
    for (int i = 0; i < p.spans; ++i) {
        if (!(knot[i + 1] > knot[i])) continue;
        basisDerivatives(p.knots.data(), n, i, (knot[i] + knot[i + 1]) / 2, n, table.data());
        double* out = last.data() + full.size() * p.size;
        for (int k = 0; k <= n; ++k)
            for (int c = 0; c < p.size; ++c) out[c] += table[n * (n + 1) + k] * p.cv(i + k)[c];
        full.push_back(i);
        bounds.push_back(knot[i + 1]);
    }
    const int count = static_cast<int>(full.size());
    std::vector<double> jumps(count + 1), density(count), sums{0.0};
    for (int i = 1; i < count; ++i)
        jumps[i] = 2 *
                   zq_v_dist(&last[static_cast<size_t>(i) * p.size],
                             &last[static_cast<size_t>(i - 1) * p.size], p.size) /
                   (bounds[i + 1] - bounds[i - 1]);
    jumps.front() = count > 1 ? jumps[1] : 1, jumps.back() = count > 1 ? jumps[count - 1] : 1;
    for (int i = 0; i < count; ++i) density[i] = std::pow((jumps[i] + jumps[i + 1]) / 2, 1.0 / (n + 1));
    const double least = std::max(0.05 * *std::max_element(density.begin(), density.end()), 1e-100);
    for (int i = 0; i < count; ++i)
        sums.push_back(sums.back() + std::max(density[i], least) * (bounds[i + 1] - bounds[i]));

    const auto sumAt = [&](double t) {
        const int i = std::clamp<int>(std::upper_bound(bounds.begin(), bounds.end(), t) - bounds.begin() - 1,
                                      0, count - 1);
        return sums[i] + (sums[i + 1] - sums[i]) * (t - bounds[i]) / (bounds[i + 1] - bounds[i]);
    };
    const auto placeOf = [&](double sum) {
        const int i =
            std::clamp<int>(std::upper_bound(sums.begin(), sums.end(), sum) - sums.begin() - 1, 0, count - 1);
        return bounds[i] + (bounds[i + 1] - bounds[i]) * (sum - sums[i]) / (sums[i + 1] - sums[i]);
    };

    std::vector<double> knots{m_from};
    const auto fill = [&](double to) {
        const double from = knots.back(), start = sumAt(from), end = sumAt(to);
        // Between breaks each part has to do by itself.
        const int parts = std::max(1, static_cast<int>(std::ceil(spans * (end - start) / sums.back() - 0.1)));
        for (int k = 1; k < parts; ++k) knots.push_back(placeOf(start + (end - start) * k / parts));
    };
    for (const Break& b : m_breaks) {
        fill(b.t);
        knots.insert(knots.end(), knotsAt(b), b.t);
    }
    fill(m_to);
    knots.push_back(m_to);
    return knots;
}

std::optional<Polygon> SpanSearch::run(int mostSpans) {
    std::vector<double> knots{m_from};
    for (const Break& b : m_breaks) knots.insert(knots.end(), knotsAt(b), b.t);
    // With fewer a periodic spline meets its own end within a span.
    if (m_periodic)
        for (int i = 1; i <= m_degree; ++i) knots.push_back(m_from + i * (m_to - m_from) / (m_degree + 1));
    knots.push_back(m_to);
    const int fewest = static_cast<int>(knots.size()) - 1;

    // Failing spans are divided until the spline is somewhat near. Its errors then tell how many spans would do if they were
    // spread by them, and each such attempt tells it better.
    constexpr double kNear = 100, kSpare = 0.02;
    constexpr int kSpreads = 4;
    Polygon best;
    int spreads = 0;
    while (!attempt(knots, best)) {
        if (static_cast<int>(knots.size()) > mostSpans) return std::nullopt;
        const double worst = *std::max_element(m_errors.begin(), m_errors.end());
        const int wanted = static_cast<int>(spansWanted() * (1 + kSpare * (spreads + 1))) + 1;
        if (worst < kNear && spansWanted() > 1.5 * mostSpans) return std::nullopt;
        const bool isFree = static_cast<int>(m_breaks.size()) < best.spans / 8;  // to move knots
        if (isFree && worst > 0 && worst < kNear && spreads < kSpreads) {
            knots = spread(best, wanted);
            ++spreads;
        } else if (!divideFailing(best, knots)) {
            return std::nullopt;
        }
    }

    // Then a few trials with less.
    constexpr int kTrials = 5;
    int tooFew = fewest - 1, next = static_cast<int>(spansWanted() * (1 + kSpare)) + 1;
    for (int trial = 0; trial < kTrials && best.spans - tooFew > 1 + kSpare * best.spans; ++trial) {
        if (next <= tooFew || next >= best.spans) next = (tooFew + best.spans) / 2;
        const std::vector<double> fewer = spread(best, next);
        Polygon made;
        if (static_cast<int>(fewer.size()) - 1 < best.spans && attempt(fewer, made))
            best = std::move(made);
        else
            tooFew = next;
        next = static_cast<int>(spansWanted() * (1 + kSpare)) + 1;
    }
    return best;
}

}  // namespace nurbs
