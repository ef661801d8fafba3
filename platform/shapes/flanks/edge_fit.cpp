/*
 * Fits a spline to a BorderLine, with knots where the line needs them. EdgeFitter starts from even
 * spans, divides the bad ones until all are near enough, and then drops knots or makes them less
 * multiple as long as the tolerance holds. Each try goes through fitOn(), which samples the smooth
 * curve of the line and lets MS_move_edge() fit the edge to that. Places are shares of the line's
 * length, from 0 to 1.
 */
#include "shapes/flanks/edge_fit.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr int kInSpan = 12;  ///< samples

/// Where one span ends and the next begins.
struct Stop {
    double at;
    int times;  ///< equal knots: the more, the less the spans have in common. `degree - 1` leave the direction
};

// Without an edge the fit has failed, and `off` and `worst` tell nothing.
struct Fit {
    ZqOwned<zq_spline> edge;
    std::vector<double> off;  ///< for each span
    double worst = HUGE_VAL;
};

Fit fitOn(const BorderLine& line, int degree, const std::vector<Stop>& stops) {
    // Each end has its knot `degree` times. Degree 5 and one inner stop of 4 make 14 knots and 14
    // - 10 + 1 = 5 spans, three of them empty, between equal knots.
    std::vector<double> knots(size_t(degree), 0.);
    for (size_t i = 1; i + 1 < stops.size(); ++i)
        knots.insert(knots.end(), size_t(stops[i].times), stops[i].at);
    knots.insert(knots.end(), size_t(degree), 1.);
    Fit fit;
    fit.edge.reset(
        zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, int(knots.size()) - 2 * degree + 1, 0, ZQ_FORM_OPEN, 1));
    if (!fit.edge) return fit;
    fit.edge->knots = std::move(knots);
    const std::vector<double> samples = MS_edge_samples(*fit.edge);
    std::vector<Point> points;
    // The end is the last point itself, without the rounding of a computed way.
    for (const double share : samples)
        points.push_back(share < 1 ? line.smoothAt(share * line.length()) : line.points().back());
    if (!MS_move_edge(*fit.edge, samples, points, line.isRing())) return {};
    fit.off.resize(stops.size() - 1);
    for (size_t i = 0; i < samples.size(); ++i) {
        Point on;
        zq_eval_bs_0(samples[i], fit.edge.get(), on.data());
        // Relies on kInSpan samples for each span. Two spans have 25: number 24 would fall into a
        // third one and counts for the second.
        double& off = fit.off[std::min(i / kInSpan, fit.off.size() - 1)];
        off = std::max(off, distance(on, points[i]));
    }
    fit.worst = std::ranges::max(fit.off);
    return fit;
}

/// How far a single span is off a part of the line.
double restOf(const BorderLine& line, int degree, double from, double to) {
    constexpr int kSamples = 24;
    std::vector<double> samples;
    std::vector<Point> points;
    for (int i = 0; i <= kSamples; ++i) {
        samples.push_back(double(i) / kSamples);
        points.push_back(line.smoothAt(std::lerp(from, to, samples.back()) * line.length()));
    }
    const ZqOwned<zq_spline> span(zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, 1, 0, ZQ_FORM_OPEN, 1));
    // A failure counts as endlessly far off, so bestStop() doesn't pick such a place.
    if (!span || !MS_move_edge(*span, samples, points, false)) return HUGE_VAL;
    double rest = 0;
    for (int i = 0; i <= kSamples; ++i) {
        Point on;
        zq_eval_bs_0(samples[i], span.get(), on.data());
        rest = std::max(rest, distance(on, points[i]));
    }
    return rest;
}

/// Where a span falls into two that do best by themselves: that is where the line begins to bend otherwise.
double bestStop(const BorderLine& line, int degree, double from, double to) {
    constexpr int kPlaces = 24, kCloser = 3;
    // The middle stays the answer if no place can be fitted.
    double best = (from + to) / 2, least = HUGE_VAL;
    const auto look = [&](double at) {
        const double rest = std::max(restOf(line, degree, from, at), restOf(line, degree, at, to));
        if (rest < least) least = rest, best = at;
    };
    // Places 2 to 22 of 24: at first, each part keeps at least a twelfth of the range.
    for (int i = 2; i + 1 < kPlaces; ++i) look(std::lerp(from, to, double(i) / kPlaces));
    double step = (to - from) / kPlaces;
    // Looks to both sides of the best place so far, at 1/48, 1/96 and 1/192 of the range. `middle`
    // holds still while the first look may move `best`.
    for (int i = 0; i < kCloser; ++i) {
        const double middle = best;
        step /= 2;
        look(middle - step), look(middle + step);
    }
    return best;
}

// m_fit belongs to m_stops: its `off` has one entry for each two neighbouring stops, and divide()
// reads both by the same number. So take() changes them together or not at all. The line is held
// by reference and has to outlive the fitter.
class EdgeFitter {
 public:
    EdgeFitter(const BorderLine& line, const EdgeFit& task)
        : m_line(line), m_task(task), m_degree(std::clamp(task.degree, 1, 9)) {
        const int spans = std::max(task.spans, 1);
        for (int i = 0; i <= spans; ++i) m_stops.push_back({double(i) / spans, 1});
        m_fit = fitOn(m_line, m_degree, m_stops);
    }
    // When divide() gives up, the last fit is the answer, though it is off by more than the
    // tolerance. Null means that the very first fit failed.
    ZqOwned<zq_spline> run() {
        while (m_fit.edge && m_fit.worst > m_task.tolerance)
            if (!divide()) return std::move(m_fit.edge);
        if (m_fit.edge) simplify();
        return std::move(m_fit.edge);
    }

 private:
    double bestStopIn(double from, double to) const { return bestStop(m_line, m_degree, from, to); }

    /// The worst spans: beside them others follow by themselves.
    bool divide() {
        constexpr size_t kMost = 200;
        // Spans that are off by 0.9, 0.2 and 0.4, with a tolerance of 0.1, give a limit of 0.3:
        // the first and the third are divided. The worst one is above the limit in each round, so
        // stops are added until the fit is near enough or kMost ends it.
        const double most = std::max(m_task.tolerance, m_fit.worst / 3);
        std::vector<Stop> stops{m_stops[0]};
        for (size_t i = 0; i < m_fit.off.size(); ++i) {
            if (m_fit.off[i] > most)
                stops.push_back({bestStopIn(m_stops[i].at, m_stops[i + 1].at), std::max(m_degree - 1, 1)});
            stops.push_back(m_stops[i + 1]);
        }
        if (stops.size() > kMost) return false;
        // The old ones were best without the new ones.
        for (size_t i = 1; i + 1 < stops.size(); ++i)
            if (stops[i].times > 1) stops[i].at = bestStopIn(stops[i - 1].at, stops[i + 1].at);
        // Takes a worse fit, too, as the next round divides further from there.
        return take(std::move(stops), HUGE_VAL);
    }
    /// Spans that turn out needless join their neighbours, and others get as much in common as they can have.
    void simplify() {
        // Counts stops, which are one more than the spans asked for.
        const size_t least = size_t(std::max(m_task.spans, 1)) + 1;
        for (size_t i = 1; i + 1 < m_stops.size();) {
            std::vector<Stop> fewer = m_stops;
            fewer.erase(fewer.begin() + ptrdiff_t(i));
            // After a removal the next stop has moved to i, so i stays as it is.
            if (fewer.size() >= least && take(std::move(fewer), m_task.tolerance)) continue;
            // Fewer equal knots make a smoother join, so the first number that keeps the tolerance
            // is the best.
            for (int times = 1; times < m_stops[i].times; ++times) {
                fewer = m_stops;
                fewer[i].times = times;
                if (take(std::move(fewer), m_task.tolerance)) break;
            }
            ++i;
        }
    }
    bool take(std::vector<Stop> stops, double tolerance) {
        Fit fit = fitOn(m_line, m_degree, stops);
        if (!fit.edge || fit.worst > tolerance) return false;
        m_fit = std::move(fit), m_stops = std::move(stops);
        return true;
    }

    const BorderLine& m_line;
    const EdgeFit m_task;
    const int m_degree;
    std::vector<Stop> m_stops;
    Fit m_fit;
};

}  // namespace

std::vector<double> MS_edge_samples(const zq_spline& edge, size_t least) {
    std::vector<double> stops{edge.start()};
    // Of equal knots only the first counts, so empty spans get no samples.
    for (const double knot : edge.knots)
        if (knot > stops.back() && knot <= edge.end()) stops.push_back(knot);
    // Two spans and a `least` of 30 get 15 samples each, which makes 31 with the end.
    const size_t inSpan = std::max<size_t>(kInSpan, least / (stops.size() - 1));
    std::vector<double> samples;
    for (size_t i = 1; i < stops.size(); ++i)
        for (size_t k = 0; k < inSpan; ++k)
            samples.push_back(std::lerp(stops[i - 1], stops[i], double(k) / double(inSpan)));
    samples.push_back(edge.end());
    return samples;
}

bool MS_move_edge(zq_spline& edge, std::span<const double> samples, std::span<const Point> points,
                  bool isRing) {
    std::vector<const double*> values;
    for (const Point& point : points) values.push_back(point.data());
    // Holds the ends at the first and last point. The null derivatives leave the directions there
    // free.
    ZqHeldEnds ends{points.front().data(), nullptr, points.back().data(), nullptr};
    const auto fit = [&] {
        return zq_bs_lsq_fit_1(&edge, int(points.size()), values.data(), samples.data(), ends, 1e-12) == 0;
    };
    if (!fit()) return false;
    if (!isRing) return true;
    // A ring's ends meet, but the first fit may leave them with different derivatives. Their mean
    // is held at both ends in a second fit, which sees it because the lambda refers to `ends`.
    Point at;
    Vector start, end;
    zq_eval_bs_1(edge.start(), &edge, at.data(), start.data());
    zq_eval_bs_1(edge.end(), &edge, at.data(), end.data());
    const Vector way = (start + end) / 2;
    ends.startDerivative = ends.endDerivative = way.data();
    return fit();
}

ZqOwned<zq_spline> MS_fit_edge(const BorderLine& line, const EdgeFit& task) {
    return EdgeFitter(line, task).run();
}
