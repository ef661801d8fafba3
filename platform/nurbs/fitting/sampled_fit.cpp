/*
 * Turns samples at chosen or given parameters into a spline's control points, by weighted least
 * squares in which some control points are fixed beforehand. A constructor splits the knots into
 * breaks, settles places, weights and basis values, and writes each fixed control point as a sum
 * of samples. The caller then takes samples at `places()` and hands them to `fit`, which works out
 * those sums, holds the results and solves for the rest. The sums don't depend on the samples'
 * values, so one object serves many sets of samples.
 */
#include "nurbs/fitting/sampled_fit.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "base/finite.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/quick_basis.h"

namespace nurbs {

namespace {

// Adds onto `out` without clearing it, so callers hand in zeroed memory. A span hangs on the
// control points from `span` to `span + degree`, with one basis value for each.
void addPoint(const Polygon& polygon, int span, const double* basis, double* out) {
    for (int k = 0; k <= polygon.degree; ++k) {
        const double* cv = polygon.cv(span + k);
        for (int c = 0; c < polygon.size; ++c) out[c] += basis[k] * cv[c];
    }
}

/// Where Chebyshev's polynomial of this degree is 0, from -1 to 1.
std::vector<double> chebyshevZeros(int count) {
    std::vector<double> zeros(count);
    // The minus makes the zeros ascend, as places must: a count of 3 gives about -0.866, 0 and
    // 0.866. None is -1 or 1, so places made from them stay inside their part and don't meet a
    // break.
    for (int i = 0; i < count; ++i) zeros[i] = -std::cos(std::numbers::pi * (i + 0.5) / count);
    return zeros;
}

}  // namespace

std::vector<double> pointsAt(const Polygon& polygon, const std::vector<double>& places) {
    std::vector<double> result(places.size() * polygon.size), basis(polygon.degree + 1);
    for (size_t i = 0; i < places.size(); ++i) {
        const int span = findSpan(polygon.knots.data(), polygon.degree, polygon.spans, places[i]);
        quickBasisValues(polygon.knots.data(), polygon.degree, span, places[i], basis.data());
        addPoint(polygon, span, basis.data(), &result[i * polygon.size]);
    }
    return result;
}

// Goes by the spans and basis values stored for the places, so the polygon needs the degree and
// knots of the layout; its `size` is free. `pointsAt` finds both anew.
std::vector<double> SampledFit::at(const Polygon& polygon) const {
    std::vector<double> result(m_places.size() * polygon.size);
    for (size_t i = 0; i < m_places.size(); ++i)
        addPoint(polygon, m_spanOf[i], &m_basis[i * (m_degree + 1)], &result[i * polygon.size]);
    return result;
}

// Widens the run of shares until it covers both sums. Samples 4 to 5 plus samples 2 to 4 become 2
// to 5: two zeros go in front, then the size is set to 4.
void SampledFit::Sum::add(const Sum& other, double factor) {
    // An empty sum has no real start; without this, its 0 would stretch the run back to the very
    // first sample.
    if (shares.empty()) first = other.first;
    const int from = std::min(first, other.first),
              to = std::max(first + static_cast<int>(shares.size()),
                            other.first + static_cast<int>(other.shares.size()));
    // Needs the old start, so it comes before `first` changes.
    shares.insert(shares.begin(), first - from, 0.0);
    shares.resize(to - from);
    first = from;
    for (size_t i = 0; i < other.shares.size(); ++i)
        shares[other.first - first + i] += factor * other.shares[i];
}

void SampledFit::Sum::write(const std::vector<double>& samples, int size, double* out) const {
    std::fill_n(out, size, 0.0);
    for (size_t i = 0; i < shares.size(); ++i) {
        const double* sample = &samples[(first + i) * size];
        for (int c = 0; c < size; ++c) out[c] += shares[i] * sample[c];
    }
}

void SampledFit::findBreaks() {
    const int first = m_degree - 1, last = first + m_spans;
    for (int i = first; i <= last; ++i) {
        if (m_breaks.empty() || m_knots[i] > m_breaks.back())
            m_breaks.push_back(m_knots[i]), m_firstKnot.push_back(i), m_copies.push_back(0);
        ++m_copies.back();
    }
    if (m_periodic) return;
    // The walk meets just one knot of each clamped end. For a cubic with knots 0 0 0 1 2 2 2 it
    // begins at index 2; here the start gets index 0 and both ends 3 copies, so that `keep` can
    // treat them like full inner breaks.
    m_firstKnot.front() = 0;
    m_copies.front() = m_copies.back() = m_degree;
}

// Appends to `m_spanOf`, so it runs once, after the places are settled.
void SampledFit::findBasis() {
    m_basis.resize(m_places.size() * (m_degree + 1));
    for (size_t i = 0; i < m_places.size(); ++i) {
        m_spanOf.push_back(findSpan(m_knots.data(), m_degree, m_spans, m_places[i]));
        quickBasisValues(m_knots.data(), m_degree, m_spanOf[i], m_places[i], &m_basis[i * (m_degree + 1)]);
    }
}

SampledFit::SampledFit(const Polygon& layout, bool periodic, std::vector<double> places, bool holdsStart,
                       bool holdsEnd)
    : m_degree(layout.degree),
      m_spans(layout.spans),
      m_periodic(periodic),
      m_knots(layout.knots),
      m_places(std::move(places)) {
    findBreaks(), findBasis();
    const size_t count = m_places.size();
    for (size_t i = 0; i < count; ++i) {
        // A place weighs as much as the stretch between its neighbours, so crowded samples don't
        // outvote sparse ones. Places 0, 0.25 and 1 on a domain from 0 to 1 get 0.25, 1 and 0.75.
        // One that coincides with both neighbours gets 0, and `fit` leaves it out.
        const double before = i > 0 ? m_places[i - 1] : m_breaks.front(),
                     behind = i + 1 < count ? m_places[i + 1] : m_breaks.back();
        m_weights.push_back((behind - before) / (m_breaks.back() - m_breaks.front()));
        // The search skips the first and last break, so a place on an inner break goes to the part
        // behind it and the domain's end to the last part: with breaks 0, 0.5 and 1, both 0.5 and
        // 1 lie in part 1.
        m_partOf.push_back(
            static_cast<int>(std::upper_bound(m_breaks.begin() + 1, m_breaks.end() - 1, m_places[i]) -
                             m_breaks.begin()) -
            1);
    }
    if (periodic) return;
    // A clamped spline starts and ends in its outermost control points, so these are simply the
    // first and last sample. `m_firstPlace` stays empty here; the slopes at the ends need it and
    // so belong to the other constructor.
    if (holdsStart) m_kept.push_back({0, {0, {1}}}), m_keptAtStart = 1;
    if (holdsEnd)
        m_kept.push_back({layout.cvCount() - 1, {static_cast<int>(count) - 1, {1}}}), m_keptAtEnd = 1;
}

SampledFit::SampledFit(const Polygon& layout, bool periodic, int derivatives, int inPart)
    : m_degree(layout.degree), m_spans(layout.spans), m_periodic(periodic), m_knots(layout.knots) {
    findBreaks();
    const int parts = static_cast<int>(m_breaks.size()) - 1;
    // Second derivatives of quadratics leap at each knot.
    const int leaps = derivatives > 0 && m_degree > 2 ? m_degree - 1 : m_degree;
    // Both ends of an open spline pass this test, as `findBreaks` gave them `degree` copies, so
    // there are at least two kept breaks.
    const auto isKept = [&](int at) { return !periodic && m_copies[at] >= leaps; };

    // Places as zeros of Chebyshev's polynomials tell the polynomial through them best.
    const std::vector<double> few = chebyshevZeros(inPart > 0 ? inPart : m_degree + 2),
                              more = chebyshevZeros(inPart > 0 ? inPart : m_degree + 3);
    for (int i = 0; i <= parts; ++i) {
        if (isKept(i)) {
            const int part = std::min(i, parts - 1);
            // Weight 0 keeps the break's own sample out of the equations. It reaches the result
            // through `keep`, which finds it just before this break's `m_firstPlace`.
            m_places.push_back(m_breaks[i]), m_weights.push_back(0), m_partOf.push_back(part);
        }
        m_firstPlace.push_back(static_cast<int>(m_places.size()));
        if (i == parts) break;
        const double length = m_breaks[i + 1] - m_breaks[i];
        const std::vector<double>& zeros = isKept(i) || isKept(i + 1) ? more : few;
        for (const double zero : zeros) {
            m_places.push_back(m_breaks[i] + length * (1 + zero) / 2);
            // A part shares out its length among its places, so the weights add up to 1 however
            // many places each part has.
            m_weights.push_back(length / static_cast<double>(zeros.size()) / (m_breaks[parts] - m_breaks[0]));
            m_partOf.push_back(i);
        }
    }
    findBasis();
    if (periodic) return;

    // Between two kept places as much of both is kept as leaves something free.
    std::vector<int> kept;
    for (int i = 0; i <= parts; ++i)
        if (isKept(i)) kept.push_back(i);
    std::vector<int> left(kept.size()), right(kept.size());
    for (size_t i = 0; i + 1 < kept.size(); ++i) {
        const int a = kept[i], b = kept[i + 1];
        // Counts the control points strictly between those at the two breaks. A cubic with clamped
        // ends and simple inner knots has one more than it has spans: 6 for 5 spans.
        const int between = m_firstKnot[b] + std::min(m_copies[b], m_degree) - m_degree - m_firstKnot[a] - 1 -
                            std::max(0, m_copies[a] - m_degree);
        // Where the slope can't leap it is kept anyway.
        const int given = (m_copies[a] < m_degree) + (m_copies[b] < m_degree);
        // Two derivatives on either side take four points, so 6 leave two free. From 2 to 5 each
        // side keeps at most one, below that none. A single cubic span has 2, so with slopes asked
        // for all four of its control points are held.
        const int possible = between + given >= 6 ? 2 : between + given >= 2 ? 1 : 0;
        right[i] = left[i + 1] = std::min(derivatives, possible);
    }
    for (size_t i = 0; i < kept.size(); ++i) keep(kept[i], left[i], right[i]);
    m_keptAtStart = right.front() + 1, m_keptAtEnd = left.back() + 1;
}

/// What the polynomial through the places inside a part says at one of its ends.
SampledFit::Sum SampledFit::derivative(int part, bool atEnd, int order) const {
    // It is a sum of Chebyshev's, whose values and derivatives at both ends are known.
    const int first = m_firstPlace[part],
              behind = m_firstPlace[part + 1] - (m_places[m_firstPlace[part + 1] - 1] >= m_breaks[part + 1]),
              count = behind - first, known = std::min(count, m_degree + 3);
    // The place of a kept break behind the part is no Chebyshev zero, so `count` leaves it out.
    // Places beyond degree + 3 add no further terms, they only smooth.
    Sum sum{first, std::vector<double>(count)};
    // The part is `length` long, the polynomials' range 2, so each derivative brings a factor of 2
    // / length.
    const double length = m_breaks[part + 1] - m_breaks[part],
                 scale = 2.0 / count * std::pow(2 / length, order);
    for (int j = 0; j < count; ++j) {
        const double x = 2 * (m_places[first + j] - m_breaks[part]) / length - 1;
        double before = 1, value = x;
        // Starts at 1, as the constant term has no derivative.
        for (int k = 1; k < known; ++k) {
            // The k-th polynomial has the slope k² at 1 and the second derivative k²(k² - 1) / 3:
            // for k = 3 these are 9 and 24. Other orders than 1 and 2 aren't covered.
            const double square = static_cast<double>(k) * k,
                         atOne = order == 1 ? square : square * (square - 1) / 3;
            // At -1 the sign turns where k and the order differ by an odd number, as these
            // polynomials are even and odd by turns. `value` is the k-th one at this sample's
            // place.
            sum.shares[j] += scale * (atEnd || (k - order) % 2 == 0 ? atOne : -atOne) * value;
            before = std::exchange(value, 2 * x * value - before);
        }
    }
    return sum;
}

/// Control points beside a break, from its place and so many derivatives on either side.
void SampledFit::keep(size_t at, int left, int right) {
    const int knot = m_firstKnot[at], copies = m_copies[at];
    const Sum sample{m_firstPlace[at] - 1, {1}};
    const double t = m_breaks[at];
    const auto derivativeAt = [&](bool before, int order) {
        return derivative(static_cast<int>(at) - before, before, order);
    };
    // Basis functions as the spans beside the break have them: from the break outwards.
    const auto basisBeside = [&](bool before) {
        const int span = before ? knot - m_degree : knot + copies - m_degree, count = m_degree + 1;
        std::vector<double> table(3 * static_cast<size_t>(count));
        basisDerivatives(m_knots.data(), m_degree, span, t, 2, table.data());
        // The rows are values, first and second derivatives. Reversing those before the break
        // makes index i the i-th point outwards on either side, so one loop below serves both.
        for (int r = 0; before && r < 3; ++r)
            std::reverse(table.begin() + r * count, table.begin() + (r + 1) * count);
        return table;
    };
    std::vector<Kept> centre;
    if (copies >= m_degree) {
        // With more copies than the degree, each side has a control point of its own here. They
        // all get the one sample, so the sides still meet.
        for (int i = knot; i <= knot + copies - m_degree; ++i) centre.push_back({i, sample});
    } else {
        // The place lies between two control points, which the slope tells apart.
        Sum slope = derivativeAt(true, 1);
        // Each side tells a slope from its own samples, but the knot allows just one, so the mean
        // is kept.
        for (double& share : slope.shares) share /= 2;
        slope.add(derivativeAt(false, 1), 0.5);
        const std::vector<double> b = basisBeside(false);
        const int row = m_degree + 1;
        // At such a break only two basis functions have a value or a slope. Place and slope thus
        // give two equations for the points `knot - 1` and `knot`, solved by Cramer's rule.
        const double determinant = b[0] * b[row + 1] - b[1] * b[row];
        Sum one, other;
        one.add(sample, b[row + 1] / determinant), one.add(slope, -b[1] / determinant);
        other.add(sample, -b[row] / determinant), other.add(slope, b[0] / determinant);
        centre = {{knot - 1, one}, {knot, other}};
    }
    for (const bool before : {true, false}) {
        const int orders = before ? left : right;
        if (orders == 0 || (before ? at == 0 : at + 1 == m_breaks.size())) continue;
        const std::vector<double> basis = basisBeside(before);
        std::vector<Kept> points = centre;
        if (before) std::ranges::reverse(points);
        // At a full break just one point belongs to this side, the last in this order. The copy is
        // needed because `assign` mustn't be given an element of the vector it refills.
        if (copies >= m_degree) points.assign(1, Kept(points.back()));
        const size_t known = points.size();
        for (int r = static_cast<int>(known); r <= orders; ++r) {
            // The r-th derivative at the break hangs on points 0 to r alone, so the new point
            // follows from those before it. On a clamped cubic whose first span is 1 long, the
            // slope row begins -3, 3: the second point is the first plus a third of the slope.
            Sum next = derivativeAt(before, r);
            const double* b = &basis[static_cast<size_t>(r) * (m_degree + 1)];
            for (int i = 0; i < r; ++i) next.add(points[i].sum, -b[i]);
            for (double& share : next.shares) share /= b[r];
            points.push_back({points.back().point + (before ? -1 : 1), next});
        }
        // Only the new points go in here; the centre is shared by both sides and is added once, at
        // the end.
        m_kept.insert(m_kept.end(), points.begin() + static_cast<std::ptrdiff_t>(known), points.end());
    }
    m_kept.insert(m_kept.end(), centre.begin(), centre.end());
}

std::vector<double> SampledFit::slopeAtStart(const std::vector<double>& samples, int size) const {
    std::vector<double> slope(size);
    derivative(0, false, 1).write(samples, size, slope.data());
    return slope;
}
// Like the slope at the start it follows rising parameters, so here it points out of the spline.
std::vector<double> SampledFit::slopeAtEnd(const std::vector<double>& samples, int size) const {
    std::vector<double> slope(size);
    derivative(static_cast<int>(m_breaks.size()) - 2, true, 1).write(samples, size, slope.data());
    return slope;
}

bool SampledFit::fit(const std::vector<double>& samples, int size, Polygon& polygon) const {
    // Checked before anything is written, so such samples leave the polygon as it was. When
    // `solve` fails, the polygon already has the new layout.
    if (!qx::areFinite(samples)) return false;
    polygon.degree = m_degree, polygon.spans = m_spans, polygon.size = size;
    polygon.knots = m_knots;
    polygon.cvs.assign(static_cast<size_t>(polygon.cvCount()) * size, 0.0);
    NormalEquations equations(polygon, m_periodic);
    // Held points get their values before `solve` runs, so that the free ones are fitted around
    // them. Periodic layouts hold none.
    for (const Kept& kept : m_kept) {
        kept.sum.write(samples, size, polygon.cv(kept.point));
        equations.hold(kept.point);
    }
    for (size_t i = 0; i < m_places.size(); ++i)
        if (m_weights[i] > 0)
            equations.add(m_spanOf[i], &m_basis[i * (m_degree + 1)], &samples[i * size], m_weights[i]);
    return equations.solve(polygon);
}

}  // namespace nurbs
