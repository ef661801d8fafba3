// Knots and degrees change by polar forms (blossoms): the control points of a span are the values of one symmetric function at
// its knots, so that other knots or another degree mean other arguments.
#include "nurbs/numbers/polygon.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/binomials.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/rounding.h"

namespace nurbs {
namespace {

/// out = a + (b - a) * t, exact where t is 0 or 1.
void mix(const double* a, const double* b, double t, int size, double* out) {
    for (int c = 0; c < size; ++c) out[c] = (1 - t) * a[c] + t * b[c];
}

double distance(const double* a, const double* b, int size) {
    double sum = 0;
    for (int c = 0; c < size; ++c) sum += (a[c] - b[c]) * (a[c] - b[c]);
    return std::sqrt(sum);
}

// As many knots go as points and spans, which keeps the counts in step: spans + degree points,
// spans + 2 degree - 1 knots.
void cutFront(Polygon& p, int count) {
    p.knots.erase(p.knots.begin(), p.knots.begin() + count);
    p.cvs.erase(p.cvs.begin(), p.cvs.begin() + static_cast<size_t>(count) * p.size);
    p.spans -= count;
}

void cutBack(Polygon& p, int count) {
    p.knots.resize(p.knots.size() - count);
    p.cvs.resize(p.cvs.size() - static_cast<size_t>(count) * p.size);
    p.spans -= count;
}

/// The polynomial of one span as a symmetric function of `degree` parameters: control point i is its value at the
/// knots i ... i + degree - 1.
void blossom(const Polygon& p, int span, const double* parameters, double* out) {
    // Round r puts in one parameter, and the last point ends up as the value. The span must not be
    // empty: its ends k[m - 1] and k[m] lie within each difference divided by, so that none is
    // zero.
    const int m = p.degree;
    std::vector<double> points(p.cv(span), p.cv(span) + static_cast<size_t>(m + 1) * p.size);
    const double* k = &p.knots[span];
    for (int r = 1; r <= m; ++r)
        for (int i = m; i >= r; --i) {
            const double t = (parameters[r - 1] - k[i - 1]) / (k[i + m - r] - k[i - 1]);
            double* point = &points[static_cast<size_t>(i) * p.size];
            // As i goes down, the point before it still holds the last round's value.
            mix(point - p.size, point, t, p.size, point);
        }
    std::copy_n(&points[static_cast<size_t>(m) * p.size], p.size, out);
}

}  // namespace

// Needs sorted knots. With tolerance 0 just the exact copies of t count.
int multiplicity(const Polygon& p, double t, double tolerance) {
    const auto first = std::ranges::partition_point(p.knots, [&](double k) { return t - k > tolerance; });
    const auto end = std::partition_point(first, p.knots.end(), [&](double k) { return k - t <= tolerance; });
    return static_cast<int>(end - first);
}

double snapToKnot(const std::vector<double>& knots, double t, double tolerance) {
    const auto after = std::lower_bound(knots.begin(), knots.end(), t);
    double nearest = t, distance = tolerance;
    if (after != knots.end() && *after - t <= distance) nearest = *after, distance = *after - t;
    if (after != knots.begin() && t - after[-1] <= distance) nearest = after[-1];
    return nearest;
}

// The values must ascend: the first and the last of them tell which points are touched, and the
// loop walks both lists from the back.
void insertKnots(Polygon& p, std::span<const double> values) {
    if (values.empty()) return;
    const int m = p.degree, size = p.size;
    const int count = static_cast<int>(values.size());
    const int firstSpan = findSpan(p.knots.data(), m, p.spans, values.front());
    const int lastSpan = findSpan(p.knots.data(), m, p.spans, values.back());

    // From the back: points and knots behind the last new knot move, those before the first stay, and between them
    // each new knot averages the `degree` points under it. Knot i is the one between points i - degree and i.
    std::vector<double> knots(p.knots.size() + count), cvs(p.cvs.size() + static_cast<size_t>(count) * size);
    auto point = [&](int i) { return cvs.data() + static_cast<size_t>(i) * size; };
    const int behind = lastSpan + m;  // the last point of that span
    std::copy(p.cv(0), p.cv(firstSpan + 1), point(0));
    std::copy(p.cv(behind), p.cv(p.cvCount()), point(behind + count));
    std::copy(p.knots.begin(), p.knots.begin() + firstSpan + m, knots.begin());
    const int lastMoved = std::min<int>(lastSpan + 2 * m, p.knots.size());
    std::copy(p.knots.begin() + lastMoved, p.knots.end(), knots.begin() + lastMoved + count);

    // `from` is the last old knot not yet placed, `to` the slot to fill next. They are as far
    // apart as new knots are left.
    int from = lastMoved - 1, to = lastMoved + count - 1;
    const int stay = firstSpan + m - 1;
    for (int j = count - 1; j >= 0; --j) {
        const double t = values[j];
        for (; from > stay && t <= p.knots[from]; --from, --to) {
            std::copy_n(p.cv(from - m), size, point(to - m));
            knots[to] = p.knots[from];
        }
        // The doubled point makes room, and the loop blends the m points behind it. Degree 1 on
        // knots 0 and 1 with 0.25 put in: `ahead` is 0.75, so the new point is 0.75 of the left
        // one and 0.25 of the right.
        std::copy_n(point(to - m + 1), size, point(to - m));
        for (int l = 1; l <= m; ++l) {
            const int i = to - m + l;
            const double right = to + l < static_cast<int>(knots.size()) ? knots[to + l] : knots.back();
            const double ahead = right - t;
            if (ahead == 0)
                std::copy_n(point(i + 1), size, point(i));
            else
                mix(point(i + 1), point(i), ahead / (right - p.knots[from - m + l]), size, point(i));
        }
        knots[to] = t;
        --to;
    }
    p.knots.swap(knots);
    p.cvs.swap(cvs);
    p.spans += count;
}

void insertKnotsPeriodic(Polygon& p, std::span<const double> values) {
    const double start = p.start(), end = p.end();
    Polygon laidOut = unrolled(p);
    std::vector<double> copies;
    // Neighbouring periods need the knot as well, or the points repeated across the seam would no
    // longer agree. On a domain from 0 to 1, 0.3 gives -0.7, 0.3 and 1.3, while 2.3 lies outside.
    for (const int period : {-1, 0, 1, 2})
        for (const double t : values) {
            // start + (end - start) may round to something next to the end, which would make a
            // separate knot there.
            const double copy = period == 1 && t == start ? end : t + period * (end - start);
            if (copy > laidOut.start() && copy < laidOut.end()) copies.push_back(copy);
        }
    insertKnots(laidOut, copies);
    p = rolledUp(laidOut, start, end);
}

// Leaves `degree` copies of the start in front without changing the curve. Cubic knots -2, -1, 0,
// 1 ... get two more zeros; the last zero is then knot 4, so 4 - 2 = 2 knots go and 0, 0, 0, 1 ...
// remains.
void clampStart(Polygon& p) {
    const double start = p.start();
    const int missing = p.degree - static_cast<int>(std::count(p.knots.begin(), p.knots.end(), start));
    if (missing > 0) insertKnots(p, std::vector<double>(missing, start));
    const auto last = std::upper_bound(p.knots.begin(), p.knots.end(), start) - 1;
    cutFront(p, static_cast<int>(last - p.knots.begin()) - (p.degree - 1));
}

void clampEnd(Polygon& p) {
    const double end = p.end();
    const int missing = p.degree - static_cast<int>(std::count(p.knots.begin(), p.knots.end(), end));
    if (missing > 0) insertKnots(p, std::vector<double>(missing, end));
    const auto first = std::lower_bound(p.knots.begin(), p.knots.end(), end);
    cutBack(p, static_cast<int>(p.knots.end() - first) - p.degree);
}

// Brings both ends to `degree` copies, then cuts off what lies outside. Degree 2 on 0, 0, 1, 2, 2
// from 0.5 to 1.5 leaves 0.5, 0.5, 1, 1.5, 1.5. `from` has to lie before `to`, as insertKnots()
// takes ascending values.
Polygon part(const Polygon& polygon, double from, double to) {
    Polygon p = polygon;
    const int m = p.degree;
    std::vector<double> values;
    for (const double t : {from, to})
        values.resize(
            values.size() + std::max(0, m - static_cast<int>(std::count(p.knots.begin(), p.knots.end(), t))),
            t);
    insertKnots(p, values);
    const auto last = std::upper_bound(p.knots.begin(), p.knots.end(), from) - 1;
    const auto first = std::lower_bound(p.knots.begin(), p.knots.end(), to);
    const int front = static_cast<int>(last - p.knots.begin()) - (m - 1);
    const int back = static_cast<int>(p.knots.end() - first) - m;
    cutBack(p, back);
    cutFront(p, front);
    return p;
}

// Returns false with the polygon untouched if no more than the tolerance would be left, or if a
// range across the seam exceeds the period.
bool cutDown(Polygon& p, bool periodic, double from, double to, double tolerance) {
    const double start = p.start(), end = p.end(), period = end - start;
    const bool acrossSeam = periodic && (from < start || to > end);
    if (acrossSeam) {
        if (to - from > period + tolerance) return false;
        // Brings `from` into the domain: with one from 0 to 1, -0.2 to 0.3 turns into 0.8 to 1.3,
        // which the unrolled polygon covers.
        const double shift = period * std::floor((from - start) / period);
        from -= shift, to -= shift;
    }
    Polygon laidOut = acrossSeam ? unrolled(p) : Polygon{};
    const Polygon& whole = acrossSeam ? laidOut : p;
    // An end next to a knot takes its place, so that part() leaves no sliver of a span there.
    from = std::clamp(snapToKnot(whole.knots, from, tolerance), whole.start(), whole.end());
    to = std::clamp(snapToKnot(whole.knots, to, tolerance), whole.start(), whole.end());
    if (!(to - from > tolerance)) return false;
    // `whole` may be p itself; part() works on a copy, so p is overwritten only when the result is
    // done.
    p = part(whole, from, to);
    return true;
}

// Needs equal degrees and point sizes, and `degree` equal knots where the two meet. p's last point
// stands for the first added one, and degree - 1 empty spans lie at the joint: cubics of 2 and 3
// spans give 7 spans and 5 + 6 - 1 = 10 points.
void append(Polygon& p, const Polygon& added) {
    const double shift = p.end() - added.start();
    for (size_t i = p.degree; i < added.knots.size(); ++i) p.knots.push_back(added.knots[i] + shift);
    p.cvs.insert(p.cvs.end(), added.cvs.begin() + p.size, added.cvs.end());
    p.spans += added.spans + p.degree - 1;
}

// The product is the mean of degree + 1 copies of the old spline, each with other knots inserted: copy i has the new
// knots without every (degree + 1)-th, beginning with knot i. The factor's value at the knot left out goes with it.
Polygon timesLinear(const Polygon& p, double atStart, double atEnd) {
    const int m = p.degree, group = m + 1;
    Polygon result;
    result.degree = group;
    result.size = p.size;
    // One more copy of each distinct knot keeps the smoothness while the degree rises. Ends
    // clamped with m copies get the m + 1 that the new degree needs.
    for (size_t i = 0; i < p.knots.size(); ++i) {
        result.knots.push_back(p.knots[i]);
        if (i + 1 == p.knots.size() || p.knots[i + 1] != p.knots[i]) result.knots.push_back(p.knots[i]);
    }
    const int knotCount = static_cast<int>(result.knots.size());
    result.spans = knotCount - 2 * group + 1;
    result.cvs.assign(static_cast<size_t>(result.cvCount()) * p.size, 0);
    const double slope = (atEnd - atStart) / (p.end() - p.start());

    for (int i = 0; i < group; ++i) {
        std::vector<double> knots, added;
        for (int k = 0; k < knotCount; ++k)
            if (k % group != i) knots.push_back(result.knots[k]);
        // If p has no knot more than m times, leaving out every (m + 1)-th takes at most one copy
        // of each. All knots of p are still there, then, and inserting the others is enough.
        std::set_difference(knots.begin(), knots.end(), p.knots.begin(), p.knots.end(),
                            std::back_inserter(added));
        Polygon copy = p;
        insertKnots(copy, added);
        // Of the m + 1 knots of point j, copy i lacks one. Degree 1 on 0, 1 becomes 0, 0, 1, 1:
        // for j = 1, copy 0 gives the first point times the factor at 1, copy 1 the second times
        // the factor at 0.
        for (int j = 0; j < result.cvCount(); ++j) {
            const int first = j % group == i ? j + 1 : j;  // the first of its knots that the copy has
            const double* cv =
                copy.cv(first - (first + group - 1 - i) / group);  // less those left out before it
            const double leftOut = result.knots[j + (i - j % group + group) % group];
            const double factor = atStart + slope * (leftOut - p.start());
            for (int c = 0; c < p.size; ++c) result.cv(j)[c] += factor * cv[c];
        }
    }
    for (double& x : result.cvs) x /= group;
    return result;
}

Polygon raised(const Polygon& p) {
    return timesLinear(p, 1, 1);
}

// Splits the curve into single polynomials by making each inner knot m-fold, and lowers each on
// its own. The result keeps `lower` copies of each inner knot, even where the curve is smoother.
std::optional<Polygon> lowered(const Polygon& p, double allowed) {
    const int m = p.degree, lower = m - 1;
    if (lower < 1) return std::nullopt;
    Polygon pieces = p;
    clampStart(pieces), clampEnd(pieces), removeExcess(pieces);
    std::vector<double> missing;
    const std::vector<double> inner = innerKnots(pieces, 0);
    for (const double t : inner) missing.resize(missing.size() + m - multiplicity(pieces, t, 0), t);
    insertKnots(pieces, missing);

    Polygon result{lower, 0, p.size, std::vector<double>(lower, p.start()), {}};
    for (const double t : inner) result.knots.resize(result.knots.size() + lower, t);
    result.knots.resize(result.knots.size() + lower, p.end());
    result.spans = static_cast<int>(result.knots.size()) - 2 * lower + 1;
    result.cvs.resize(static_cast<size_t>(result.cvCount()) * p.size);
    for (int span = 0; span <= static_cast<int>(inner.size()); ++span) {
        const double* from = pieces.cv(span * m);
        double* to = result.cv(span * lower);
        double highest = 0;
        for (int c = 0; c < p.size; ++c) {
            const auto old = [&](int i) { return from[i * p.size + c]; };
            const auto now = [&](int i) -> double& { return to[i * p.size + c]; };
            // The coefficient of t^m over the piece's own 0 ... 1, but for its sign. Where it is
            // zero the piece already has the lower degree.
            double power = 0;
            for (int i = 0; i <= m; ++i) power += (i % 2 ? -1 : 1) * binomial(m, i) * old(i);
            highest += power * power;
            now(0) = old(0), now(lower) = old(m);
            // Raising gives m old(i) = i now(i - 1) + (m - i) now(i); this is solved from both
            // ends towards the middle. For the cubic 0, 2/3, 2/3, 0, now(1) = (3 * 2/3 - 0) / 2 =
            // 1, which makes the quadratic 0, 1, 0.
            for (int i = 1; i <= lower / 2; ++i) now(i) = (m * old(i) - i * now(i - 1)) / (m - i);
            for (int i = lower - 1; i > lower / 2; --i)
                now(i) = (m * old(i + 1) - (m - i - 1) * now(i + 1)) / (i + 1);
        }
        if (!(std::sqrt(highest) <= allowed)) return std::nullopt;
    }
    return result;
}

// Each new point is the old polynomial's blossom at the point's new knots. `degree` must not be
// below the polygon's, and the new knots must be able to carry the curve, since each point is
// taken from one span alone.
Polygon onKnots(const Polygon& polygon, int degree, const std::vector<double>& knots) {
    Polygon p = polygon;
    if (p.degree < degree) clampStart(p), clampEnd(p);
    while (p.degree < degree) p = raised(p);
    Polygon result{degree, static_cast<int>(knots.size()) - 2 * degree + 1, p.size, knots, {}};
    result.cvs.resize(static_cast<size_t>(result.cvCount()) * p.size);
    for (int i = 0; i < result.cvCount(); ++i) {
        // Each span that the point reaches gives the same, but for empty ones. The middle ones are surest.
        const int middle = std::clamp(i - degree / 2, 0, result.spans - 1);
        const auto isFull = [&](int span) {
            return span >= std::max(0, i - degree) && span <= std::min(i, result.spans - 1) &&
                   knots[degree - 1 + span] < knots[degree + span];
        };
        int span = middle;
        for (int away = 0; away <= degree && !isFull(span); ++away)
            span = isFull(middle - away) ? middle - away : middle + away;
        // More knots may lie together than the point reaches over. It lies where they are, then.
        if (!isFull(span)) span = middle;
        const double inside = std::midpoint(knots[degree - 1 + span], knots[degree + span]);
        blossom(p, findSpan(p.knots.data(), degree, p.spans, inside), &knots[i], result.cv(i));
    }
    return result;
}

// Carries the last span's polynomial on to t. The first of its points has no end knot among its
// own and stays; the others are evaluated anew, before p's knots change. Degree 1 with points A, B
// on 0 ... 1 and t = 2: the last becomes 2 B - A.
void extendEnd(Polygon& p, double t) {
    clampEnd(p);
    const int m = p.degree, span = p.spans - 1;
    std::vector<double> knots = p.knots, cvs(p.cvs.end() - static_cast<size_t>(m + 1) * p.size, p.cvs.end());
    std::fill(knots.end() - m, knots.end(), t);
    for (int i = 1; i <= m; ++i) blossom(p, span, &knots[span + i], &cvs[static_cast<size_t>(i) * p.size]);
    std::copy(cvs.begin(), cvs.end(), p.cvs.end() - static_cast<std::ptrdiff_t>(cvs.size()));
    p.knots.swap(knots);
}

void extendStart(Polygon& p, double t) {
    reverse(p);
    extendEnd(p, -t);
    reverse(p);
}

// The knots are negated so that they ascend again: 0, 0, 1, 3, 3 becomes -3, -3, -1, 0, 0. The
// domain changes with them, which is why extendStart() passes -t.
void reverse(Polygon& p) {
    std::reverse(p.knots.begin(), p.knots.end());
    for (double& k : p.knots) k = -k;
    for (int i = 0, j = p.cvCount() - 1; i < j; ++i, --j)
        std::swap_ranges(p.cv(i), p.cv(i) + p.size, p.cv(j));
}

// Takes out one copy of an inner knot and returns how far the curve moves. At -1 the polygon is
// untouched, since points are written back only after the test.
double removeKnot(Polygon& p, int knot, double allowed, int* gonePoint) {
    const int m = p.degree, size = p.size;
    const double t = p.knots[knot];
    while (knot + 1 < static_cast<int>(p.knots.size()) && p.knots[knot + 1] == t) ++knot;
    // `knot` must be the last copy and all must be counted: only then do the shares below lie
    // strictly between 0 and 1, so that neither a nor 1 - b is zero as a divisor.
    int copies = 1;
    while (copies <= knot && p.knots[knot - copies] == t) ++copies;
    if (knot < m || knot >= m - 1 + p.spans || copies > m) return -1;

    // Points first ... last were averaged when the knot was inserted. That is undone from both sides; how far the
    // two meet in the middle is how far the curve would move.
    const int first = knot - m + 1, last = knot - copies + 1;
    std::vector<double> undone(p.cv(first - 1), p.cv(last + 2));
    auto point = [&](int i) { return &undone[static_cast<size_t>(i - first + 1) * size]; };
    auto share = [&](int i) { return (t - p.knots[i - 1]) / (p.knots[i + m] - p.knots[i - 1]); };
    int i = first, j = last;
    for (; i < j; ++i, --j) {
        const double a = share(i), b = share(j);
        for (int c = 0; c < size; ++c) {
            point(i)[c] = (p.cv(i)[c] - (1 - a) * point(i - 1)[c]) / a;
            point(j)[c] = (p.cv(j)[c] - b * point(j + 1)[c]) / (1 - b);
        }
    }
    double moved;
    // With an even number of points both sides have worked out the same one, and the mean is kept.
    // With an odd number the middle one is compared to what its undone neighbours would give.
    if (i > j) {
        moved = distance(point(i - 1), point(j + 1), size);
        mix(point(i - 1), point(j + 1), 0.5, size, point(j + 1));
    } else {
        std::vector<double> middle(size);
        mix(point(i - 1), point(i + 1), share(i), size, middle.data());
        moved = distance(p.cv(i), middle.data(), size);
    }
    if (!(moved <= allowed)) return -1;

    for (i = first, j = last; i < j; ++i, --j) {
        std::copy_n(point(i), size, p.cv(i));
        std::copy_n(point(j), size, p.cv(j));
    }
    // Of points 2 and 3 it is 2, as the mean was put into 3; of 2, 3 and 4 it is 3, the middle
    // one.
    const int gone = (first + last) / 2;
    if (gonePoint) *gonePoint = gone;
    p.cvs.erase(p.cvs.begin() + static_cast<size_t>(gone) * size,
                p.cvs.begin() + static_cast<size_t>(gone + 1) * size);
    p.knots.erase(p.knots.begin() + knot);
    --p.spans;
    return moved;
}

// Lays three periods side by side, so that work at the seam finds its neighbours as it would
// anywhere else.
Polygon unrolled(const Polygon& p) {
    Polygon result;
    result.degree = p.degree, result.size = p.size, result.spans = 3 * p.spans;
    const double period = p.end() - p.start();
    const int n = p.spans;
    // A polygon may only claim to be periodic, with clamped ends.
    std::vector<double> knots = p.knots;
    repeatKnots(knots, p.degree, n);
    const bool isSame = std::ranges::equal(
        knots, p.knots, [&](double a, double b) { return std::abs(a - b) <= kSameParameter * period; });
    if (isSame) knots = p.knots;
    for (int i = 0; i < result.cvCount(); ++i)
        result.cvs.insert(result.cvs.end(), p.cv(i % n), p.cv(i % n) + p.size);
    for (int i = 0; i < result.spans + 2 * p.degree - 1; ++i) {
        // The middle takes its knots without arithmetic, so that rolledUp() can find start and end
        // exactly.
        const bool middle = i >= n && i < n + static_cast<int>(p.knots.size());
        result.knots.push_back(middle ? knots[i - n] : knots[i % n] + period * (i / n - 1));
    }
    return result;
}

Polygon rolledUp(const Polygon& u, double start, double end) {
    // The seam is the last copy of its knot, at both ends.
    const auto at = [&](double t) {
        return static_cast<int>(std::upper_bound(u.knots.begin(), u.knots.end(), t) - u.knots.begin()) - 1;
    };
    Polygon p;
    p.degree = u.degree, p.size = u.size, p.spans = at(end) - at(start);
    const int first = at(start) - (u.degree - 1);
    p.knots.assign(u.knots.begin() + first, u.knots.begin() + first + p.spans + 2 * p.degree - 1);
    p.cvs.assign(u.cv(first), u.cv(first + p.spans));
    // The first points come once more at the end. The remainder serves polygons with fewer spans
    // than the degree, whose points repeat more than once.
    for (int i = 0; i < p.degree; ++i) {
        const double* repeated = u.cv(first + i % p.spans);
        p.cvs.insert(p.cvs.end(), repeated, repeated + p.size);
    }
    return p;
}

// Point i of row j moves from j * columns + i to i * rows + j: with 2 columns and 3 rows, 0 1 2 3
// 4 5 becomes 0 2 4 1 3 5. A second call with columns and rows swapped undoes it.
std::vector<double> transposed(const std::vector<double>& cvs, int columns, int rows, int stride) {
    std::vector<double> result(cvs.size());
    double* to = result.data();
    for (int i = 0; i < columns; ++i)
        for (int j = 0; j < rows; ++j, to += stride)
            std::copy_n(&cvs[(static_cast<size_t>(j) * columns + i) * stride], stride, to);
    return result;
}

}  // namespace nurbs
