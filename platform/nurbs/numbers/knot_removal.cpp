// Tiller's way ("The NURBS Book", chapter 5): a knot's insertion is undone from both sides, and how far the two meet in the
// middle is how far the curve moves (removeKnot in polygon.h). What each span has moved is added up, so that many removals
// together keep the tolerance, too.
#include "nurbs/numbers/knot_removal.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "nurbs/numbers/rounding.h"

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

/// A polygon, and for each point its number in the polygon that it comes from. `moved` tells for each knot how far the curve
/// has moved there.
struct Numbered {
    Polygon p;
    std::vector<int> numbers;
    std::vector<double> moved;

    /// Some of another one's knots, with the points that have the same places in their row.
    void append(const Numbered& from, size_t begin, size_t end) {
        const auto add = [&](auto& to, const auto& part, size_t size) {
            const auto at = [&](size_t i) { return part.begin() + std::min(i * size, part.size()); };
            to.insert(to.end(), at(begin), at(end));
        };
        add(p.knots, from.p.knots, 1), add(moved, from.moved, 1);
        add(p.cvs, from.p.cvs, p.size), add(numbers, from.numbers, 1);
    }
    void dropFirst(size_t count) {
        p.knots.erase(p.knots.begin(), p.knots.begin() + count);
        p.cvs.erase(p.cvs.begin(), p.cvs.begin() + count * p.size);
        moved.erase(moved.begin(), moved.begin() + count);
        numbers.erase(numbers.begin(), numbers.begin() + count);
    }
};

class Reduction {
 public:
    explicit Reduction(Polygon& p) : m_result(p), m_all{std::move(p), {}, {}} {
        m_all.numbers.resize(m_all.p.cvCount());
        std::iota(m_all.numbers.begin(), m_all.numbers.end(), 0);
        m_all.moved.resize(m_all.p.knots.size());
    }
    ~Reduction() { m_result = std::move(m_all.p); }

    /// Tries one knot after the other. `allowed` tells how far the curve may move for the knot at a place; less than 0 where it
    /// has to stay. What lies behind a knot moves up with it, so no more than a part is at hand at a time.
    template <class Allowed>
    void run(Allowed allowed) {
        const int margin = 2 * m_all.p.degree, atATime = 500;
        Numbered done, part;
        done.p.size = part.p.size = m_all.p.size, part.p.degree = m_all.p.degree;
        size_t next = 0;
        const size_t end = m_all.p.knots.size();
        for (int knot = 0;;) {
            if (next < end && knot + margin >= static_cast<int>(part.p.knots.size())) {
                const int passed = std::max(0, knot - margin);
                done.append(part, 0, passed);
                part.dropFirst(passed);
                knot -= passed;
                part.append(m_all, next, std::min(end, next + atATime));
                next = std::min(end, next + atATime);
                part.p.spans = static_cast<int>(part.p.knots.size()) - 2 * part.p.degree + 1;
            } else if (knot >= static_cast<int>(part.p.knots.size())) {
                break;
            } else if (!remove(part, knot, allowed(part.p, knot))) {
                ++knot;
            }
        }
        done.append(part, 0, part.p.knots.size());
        done.p.degree = m_all.p.degree;
        done.p.spans = static_cast<int>(done.p.knots.size()) - 2 * done.p.degree + 1;
        m_all = std::move(done);
    }

    /// In every period.
    bool removeCopyOf(double t, double allowed) {
        int point = 0;
        if (removeCopy(m_all.p, true, t, allowed, &point) < 0) return false;
        m_all.numbers.erase(m_all.numbers.begin() + std::clamp(point, 0, m_all.p.cvCount()));
        m_all.moved.resize(m_all.p.knots.size());
        return true;
    }

    const Polygon& polygon() const { return m_all.p; }

    std::vector<int> gone() const {
        std::vector<int> gone;
        int next = 0;
        const auto skipTo = [&](int number) {
            for (; next < number; ++next) gone.push_back(next);
            ++next;
        };
        for (const int number : m_all.numbers) skipTo(number);
        return gone;
    }

 private:
    static bool remove(Numbered& part, int knot, double allowed) {
        if (allowed < 0) return false;
        const int degree = part.p.degree;
        const auto from = part.moved.begin() + std::max(0, knot - degree);
        const auto to = part.moved.begin() + std::min<int>(knot + degree, part.moved.size());
        const double before = *std::max_element(from, to);
        int point = 0;
        const double moved = removeKnot(part.p, knot, allowed - before, &point);
        if (moved < 0) return false;
        std::fill(from, to, before + moved);
        part.moved.erase(part.moved.begin() + knot);
        part.numbers.erase(part.numbers.begin() + point);
        return true;
    }

    Polygon& m_result;
    Numbered m_all;
};

}  // namespace

double removeCopy(Polygon& p, bool periodic, double t, double allowed, int* point) {
    if (!periodic) return removeKnot(p, lastKnot(p.knots, t), allowed, point);
    const double start = p.start(), end = p.end(), period = end - start;
    Polygon laidOut = unrolled(p);
    double moved = 0;
    for (const int k : {1, 0, -1}) {
        const double copy = snapToKnot(laidOut.knots, t + k * period, kSameParameter * period);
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
    reduction.run([&](const Polygon&, int) { return allowed * 1e-3; });
    reduction.run([&](const Polygon&, int) { return allowed; });
    return reduction.gone();
}

std::vector<int> removeMultiples(Polygon& p, bool periodic, double allowed) {
    Reduction reduction(p);
    double from = -HUGE_VAL, to = HUGE_VAL;
    if (periodic) {
        // Next to the joint every copy of a knot has its say.
        const std::vector<double> knots = innerKnots(reduction.polygon(), 0);
        const size_t near = std::min<size_t>(3 * reduction.polygon().degree, knots.size());
        for (size_t i = 0; i < knots.size(); ++i) {
            if (i == near && i + near < knots.size()) i = knots.size() - near;
            while (multiplicity(reduction.polygon(), knots[i], 0) > 1 &&
                   reduction.removeCopyOf(knots[i], allowed)) {
            }
        }
        if (knots.size() <= 2 * near) return reduction.gone();
        from = knots[near - 1], to = knots[knots.size() - near];
    }
    reduction.run([&](const Polygon& part, int knot) {
        const double t = part.knots[knot];
        const bool isCopy = knot + 1 < static_cast<int>(part.knots.size()) && part.knots[knot + 1] == t;
        return isCopy && t > from && t < to ? allowed : -1;
    });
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
