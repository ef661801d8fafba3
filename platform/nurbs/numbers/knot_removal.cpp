#include "nurbs/numbers/knot_removal.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace nurbs {

RemovalBound::RemovalBound(const std::vector<double>& cvs, PointLayout layout, double tolerance)
    : m_layout(layout), m_allowed(tolerance) {
    if (!layout.weighted || cvs.empty()) return;
    double low[4], high[4], lightest = std::numeric_limits<double>::max();
    std::fill_n(low, 4, std::numeric_limits<double>::max());
    std::fill_n(high, 4, std::numeric_limits<double>::lowest());
    for (size_t i = 0; i < cvs.size(); i += layout.stride) {
        const double weight = cvs[i + layout.dim];
        lightest = std::min(lightest, std::abs(weight));
        for (int c = 0; c < layout.dim && weight != 0; ++c) {
            low[c] = std::min(low[c], cvs[i + c] / weight);
            high[c] = std::max(high[c], cvs[i + c] / weight);
        }
    }
    double radius = 0;
    for (int c = 0; c < layout.dim && low[c] <= high[c]; ++c) {
        m_centre[c] = (low[c] + high[c]) / 2;
        radius = std::hypot(radius, (high[c] - low[c]) / 2);
    }
    m_allowed = tolerance * lightest / (1 + radius);
}

void RemovalBound::shift(Polygon& p, double sign) const {
    if (!m_layout.weighted) return;
    for (size_t i = 0; i < p.cvs.size(); i += m_layout.stride)
        for (int c = 0; c < m_layout.dim; ++c) p.cvs[i + c] += sign * m_centre[c] * p.cvs[i + m_layout.dim];
}

namespace {

int lastKnot(const std::vector<double>& knots, double t) {
    return static_cast<int>(std::upper_bound(knots.begin(), knots.end(), t) - knots.begin()) - 1;
}

class Reduction {
 public:
    explicit Reduction(Polygon& p) : m_p(p), m_moved(p.knots.size(), 0.0) {}

    void run(double allowed) {
        for (int knot = m_p.degree; knot < m_p.degree - 1 + m_p.spans;)
            if (!remove(knot, allowed)) ++knot;
    }

    const std::vector<int>& gone() const { return m_gone; }

 private:
    bool remove(int knot, double allowed) {
        const auto from = m_moved.begin() + std::max(0, knot - m_p.degree);
        const auto to = m_moved.begin() + std::min<int>(knot + m_p.degree, m_moved.size());
        const double before = *std::max_element(from, to);
        int point = 0;
        const double moved = removeKnot(m_p, knot, allowed - before, &point);
        if (moved < 0) return false;
        std::fill(from, to, before + moved);
        m_moved.erase(m_moved.begin() + knot);
        m_gone.push_back(point);
        return true;
    }

    Polygon& m_p;
    std::vector<double> m_moved;
    std::vector<int> m_gone;
};

}  // namespace

double removeCopy(Polygon& p, bool periodic, double t, double allowed, int* point) {
    if (!periodic) return removeKnot(p, lastKnot(p.knots, t), allowed, point);
    const double start = p.start(), end = p.end(), period = end - start;
    Polygon laidOut = unrolled(p);
    double moved = 0;
    for (const int k : {1, 0, -1}) {
        const double copy = snapToKnot(laidOut.knots, t + k * period, 1e-9 * period);
        int gone = 0;
        const double m = removeKnot(laidOut, lastKnot(laidOut.knots, copy), allowed, &gone);
        if (m < 0) return -1;
        moved = std::max(moved, m);
        if (k == 0) *point = gone - p.spans;
    }
    p = rolledUp(laidOut, start, end);
    return moved;
}

std::vector<int> removeRedundant(Polygon& p, double allowed) {
    Reduction reduction(p);
    // Knots that mean nothing go first, so that they don't use up what others need.
    reduction.run(allowed * 1e-3);
    reduction.run(allowed);
    return reduction.gone();
}

std::vector<int> removeExcess(Polygon& p) {
    std::vector<int> gone;
    const int m = p.degree;
    for (int knot = m; knot < m - 1 + p.spans;) {
        if (p.knots[knot] != p.knots[knot - m]) {
            ++knot;
            continue;
        }
        const int point = knot - m + 1;
        const auto at = p.cvs.begin() + static_cast<std::ptrdiff_t>(point) * p.size;
        p.cvs.erase(at, at + p.size);
        p.knots.erase(p.knots.begin() + knot);
        --p.spans;
        gone.push_back(point);
    }
    return gone;
}

std::vector<double> innerKnots(const Polygon& p, double tolerance) {
    std::vector<double> values;
    for (int i = p.degree; i < p.degree - 1 + p.spans; ++i) {
        const double t = p.knots[i];
        if (t - p.start() <= tolerance || p.end() - t <= tolerance) continue;
        if (values.empty() || t - values.back() > tolerance) values.push_back(t);
    }
    return values;
}

void repeatKnots(std::vector<double>& knots, int m, int n) {
    const double period = knots[m - 1 + n] - knots[m - 1];
    for (int i = m - 2; i >= 0; --i) knots[i] = knots[i + n] - period;
    for (int i = m + n; i < n + 2 * m - 1; ++i) knots[i] = knots[i - n] + period;
}

}  // namespace nurbs
