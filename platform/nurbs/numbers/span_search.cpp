#include "nurbs/numbers/span_search.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/finite.h"
#include "nurbs/numbers/quick_basis.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/span_needs.h"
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

SpanSearch::SpanSearch(double from, double to, int size, bool periodic, int degree, std::vector<double> fixed)
    : m_from(from),
      m_to(to),
      m_size(size),
      m_degree(degree),
      m_periodic(periodic),
      m_fixed(std::move(fixed)) {}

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
                parts = qx::wholeWithin(std::ceil(std::pow(m_errors[i], 1.0 / (m_degree + 1))), 2, 6);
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

std::vector<double> SpanSearch::spread(const SpanNeeds& needs, int spans) const {
    std::vector<double> knots{m_from};
    const auto fill = [&](double to) {
        const double from = knots.back(), start = needs.upTo(from), end = needs.upTo(to);
        // Each part has to do by itself.
        const int parts =
            std::max(1, static_cast<int>(std::ceil(spans * (end - start) / needs.whole() - 0.1)));
        for (int k = 1; k < parts; ++k) knots.push_back(needs.placeOf(start + (end - start) * k / parts));
    };
    for (const double t : m_fixed) fill(t), knots.push_back(t);
    fill(m_to);
    knots.push_back(m_to);
    return knots;
}

std::optional<Polygon> SpanSearch::runLike(const SpanNeeds& needs, double tolerance, int mostSpans) {
    if (needs.isNoise()) return run(mostSpans);
    // So far the nearest spline with even knots is from a polynomial of the next degree.
    const int order = m_degree + 1;
    const double error = 2 * std::pow(2 * std::numbers::pi, -order);
    // A few more cost less than an attempt in vain.
    const double spans = 1.05 * needs.whole() * std::pow(error / tolerance, 1.0 / order);
    if (!(spans < mostSpans)) return std::nullopt;

    // Spread alike, their errors fall with that power of their number.
    constexpr int kAttempts = 3;
    int tooFew = fewestSpans() - 1, next = std::max(tooFew, static_cast<int>(spans)) + 1;
    for (int k = 0; k < kAttempts; ++k) {
        Polygon spline;
        const bool passes = attempt(spread(needs, next), spline);
        const double worst = *std::max_element(m_errors.begin(), m_errors.end());
        const double enough = next * std::pow(worst, 1.0 / order);
        if (passes) return thinnedOut(std::move(spline), std::max(tooFew, static_cast<int>(enough)));
        tooFew = next;
        next =
            static_cast<int>(std::min<double>(mostSpans, 1 + (1 + kSpare) * std::max<double>(enough, next)));
        if (next <= tooFew) return std::nullopt;
    }
    return run(mostSpans, spread(needs, next));
}

std::optional<Polygon> SpanSearch::run(int mostSpans, std::vector<double> start, int fewest) {
    std::vector<double> knots{m_from};
    knots.insert(knots.end(), m_fixed.begin(), m_fixed.end());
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
        const bool isFree = spline.spans - static_cast<int>(m_fixed.size()) >= 8;  // to move knots
        if (isFree && worst > 0 && worst < kNear && spreads < kSpreads) {
            knots = spread(SpanNeeds(spline, m_fixed), std::max(fewest, fewerSpans(++spreads)));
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
        const std::vector<double> fewer = spread(SpanNeeds(best, m_fixed), next);
        Polygon made;
        if (static_cast<int>(fewer.size()) - 1 < best.spans && attempt(fewer, made))
            best = std::move(made);
        else
            tooFew = next;
    }
    return best;
}

}  // namespace nurbs
