// Cubics through points, with continuous curvature: the slopes at the points solve a system in which only neighbours have to
// do with each other ("The NURBS Book", chapter 9). It is dominated by its diagonal, so that no spacing harms it.
#include <Eigen/Sparse>
#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "base/finite.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/binomials.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/span_search.h"
#include "nurbs/numbers/vectors.h"

using namespace nurbs;

namespace {

/// Points at ascending parameters, and the derivatives there that make the cubics between them meet in their second ones.
class CubicThrough {
 public:
    // The points are borrowed, dim numbers for each parameter, and have to outlive this object.
    // The slopes are zero until findSlopes or findPeriodicSlopes has run, and the other methods
    // rely on them.
    CubicThrough(std::vector<double> parameters, const double* points, int dim)
        : m_t(std::move(parameters)), m_points(points), m_dim(dim), m_slopes(m_t.size() * dim) {}
    CubicThrough(std::vector<double> parameters, const double* points, int dim, std::vector<double> slopes)
        : m_t(std::move(parameters)), m_points(points), m_dim(dim), m_slopes(std::move(slopes)) {}

    const std::vector<double>& parameters() const { return m_t; }
    const std::vector<double>& slopes() const { return m_slopes; }
    /// The second derivative at the start or the end.
    double curvature(bool atEnd, int c) const {
        // Just the outermost cubic matters. For t * t between 0 and 1 the chord is 1 and the
        // slopes are 0 and 2: the start gives 2 * (0 - 2 + 3) = 2, the end 2 * (4 + 0 - 3) = 2.
        const int i = atEnd ? static_cast<int>(m_t.size()) - 2 : 0;
        const double toChord = atEnd ? 2 * slope(i + 1)[c] + slope(i)[c] : -2 * slope(i)[c] - slope(i + 1)[c];
        return 2 / step(i) * (toChord + (atEnd ? -3 : 3) * chord(i, c));
    }

    // A null end derivative is estimated from the points. Both end slopes have to be there before
    // the loops, as the first and the last inner equation take them as known. With two points
    // there are no inner ones, and the ends are all there is.
    void findSlopes(const double* atStart, const double* atEnd) {
        const int last = static_cast<int>(m_t.size()) - 1;
        atStart ? zq_V_copy(atStart, slope(0), m_dim) : estimate(0, 1, slope(0));
        atEnd ? zq_V_copy(atEnd, slope(last), m_dim) : estimate(last, -1, slope(last));
        // The inner ones depend on their neighbours by less than half, so that elimination is safe.
        std::vector<double> share(last + 1);
        for (int i = 1; i < last; ++i) {
            const double before = step(i - 1), behind = step(i);
            // Elimination forwards: slope(i) holds an interim value that still lacks share[i]
            // times the next slope, which the loop backwards takes off. share[0] is 0 because the
            // first slope is known. With steps of 1, own is 4 and then 3.75, the shares 0.25 and
            // about 0.267.
            const double own = 2 * (before + behind) - behind * share[i - 1];
            share[i] = before / own;
            for (int c = 0; c < m_dim; ++c) slope(i)[c] = (rightSide(i, c) - behind * slope(i - 1)[c]) / own;
        }
        for (int i = last - 1; i > 0; --i) zq_V_AmbB(slope(i), share[i], slope(i + 1), slope(i), m_dim);
    }

    /// The last point is the first one again.
    void findPeriodicSlopes() {
        // As many unknowns as spans, as the last slope is the first one. The neighbours of the
        // first point wrap around to the end, which puts entries into the matrix's corners; the
        // elimination of findSlopes has no room for those.
        const int count = static_cast<int>(m_t.size()) - 1;
        std::vector<Eigen::Triplet<double>> entries;
        Eigen::MatrixXd right(count, m_dim);
        for (int i = 0; i < count; ++i) {
            const double before = step((i + count - 1) % count), behind = step(i);
            entries.emplace_back(i, i, 2 * (before + behind));
            entries.emplace_back(i, (i + count - 1) % count, behind);
            entries.emplace_back(i, (i + 1) % count, before);
            for (int c = 0; c < m_dim; ++c)
                right(i, c) = 3 * (behind * chord((i + count - 1) % count, c) + before * chord(i, c));
        }
        Eigen::SparseMatrix<double> matrix(count, count);
        // Entries at the same position are added up. That is needed with two spans, where the
        // neighbours before and behind are the same point: steps of 1 then give 4 on the diagonal
        // and 1 + 1 = 2 beside it.
        matrix.setFromTriplets(entries.begin(), entries.end());
        const Eigen::MatrixXd slopes = Eigen::SparseLU<Eigen::SparseMatrix<double>>(matrix).solve(right);
        for (int i = 0; i <= count; ++i)
            for (int c = 0; c < m_dim; ++c) slope(i)[c] = slopes(i % count, c);
    }

    /// The control point that belongs to three neighbouring knots.
    void controlPoint(const double* knots, double* out) const {
        const int last = static_cast<int>(m_t.size()) - 2;
        // Knots before the first or behind the last parameter fall to the outermost cubics, which
        // are continued there; the last parameter itself belongs to the last span, not to one
        // behind it.
        int i =
            std::clamp<int>(std::upper_bound(m_t.begin(), m_t.end(), knots[1]) - m_t.begin() - 1, 0, last);
        // Either cubic beside the middle knot will do; the longer one has to reach less far.
        if (i > 0 && knots[1] == m_t[i] && step(i - 1) > step(i)) --i;
        const double h = step(i);
        for (int c = 0; c < m_dim; ++c) {
            const double P = point(i)[c], Q = point(i + 1)[c];
            // The cubic as Bézier points, then de Casteljau's scheme with another knot in each
            // round, which yields the spline's control point for these three knots. Three knots at
            // the start of the span give P itself; two there and one at its end give b[1]. It
            // holds at simple knots because the cubics there agree up to their second derivatives.
            double b[4] = {P, P + h / 3 * slope(i)[c], Q - h / 3 * slope(i + 1)[c], Q};
            for (int r = 0; r < 3; ++r) {
                const double s = (knots[r] - m_t[i]) / h;
                for (int k = 0; k < 3 - r; ++k) b[k] = (1 - s) * b[k] + s * b[k + 1];
            }
            out[c] = b[0];
        }
    }

 private:
    const double* point(int i) const { return m_points + static_cast<size_t>(i) * m_dim; }
    double* slope(int i) { return m_slopes.data() + static_cast<size_t>(i) * m_dim; }
    const double* slope(int i) const { return m_slopes.data() + static_cast<size_t>(i) * m_dim; }
    double step(int i) const { return m_t[i + 1] - m_t[i]; }
    double chord(int i, int c) const { return (point(i + 1)[c] - point(i)[c]) / step(i); }
    // Each chord is weighted by the step on the other side, so the shorter span counts more. With
    // steps 1 and 3 it is 3 * (3 * chord before + 1 * chord behind); the weights sum to 12, as do
    // the factors 8 + 3 + 1 of the slopes, so points on a line get the line's own slope.
    double rightSide(int i, int c) const {
        return 3 * (step(i) * chord(i - 1, c) + step(i - 1) * chord(i, c));
    }

    /// The slope at an end, of the cubic through the four points there. Where they are spaced too unevenly for that, its
    /// last term counts no more than the one before: as a whole, or the way would depend on how the points are turned.
    void estimate(int end, int inwards, double* out) const {
        const int count = std::min<int>(4, m_t.size());
        double t[4] = {};
        for (int k = 0; k < count; ++k) t[k] = m_t[end + k * inwards];
        std::vector<double> third(m_dim);
        double secondSize = 0, thirdSize = 0;
        for (int c = 0; c < m_dim; ++c) {
            double d[4] = {};
            for (int k = 0; k < count; ++k) d[k] = point(end + k * inwards)[c];
            // Divided differences in place: k has to run downwards, as d[k - 1] must still be of
            // the lower order. Points of t * t at 0, 1, 2 and 3 leave d = 0, 1, 1, 0, and the
            // slope at 0 becomes 1 + (0 - 1) * 1 = 0. With fewer than four points the missing
            // terms stay 0, and two points give their chord.
            for (int order = 1; order < count; ++order)
                for (int k = count - 1; k >= order; --k) d[k] = (d[k] - d[k - 1]) / (t[k] - t[k - order]);
            const double second = count > 2 ? (t[0] - t[1]) * d[2] : 0;
            third[c] = count > 3 ? (t[0] - t[1]) * (t[0] - t[2]) * d[3] : 0;
            out[c] = d[1] + second;
            secondSize = std::hypot(secondSize, second), thirdSize = std::hypot(thirdSize, third[c]);
        }
        // A second term of length 1 and a third of length 4 give a share of 0.25. The comparison
        // also keeps a third term of length zero from being divided by.
        const double share = thirdSize > secondSize ? secondSize / thirdSize : 1;
        for (int c = 0; c < m_dim; ++c) out[c] += share * third[c];
    }

    // The order matters: the constructor sizes m_slopes by m_t, which therefore has to be
    // declared, and so initialised, before it.
    const std::vector<double> m_t;
    const double* const m_points;
    const int m_dim;
    std::vector<double> m_slopes;
};

}  // namespace

zq_cpl nurbs::distinctPoints(const zq_cpl* points, double apart) {
    if (!points || !qx::areFinite(points->values)) return {};
    zq_cpl distinct = *points;
    double length = 0;
    for (int i = 1; i < points->count(); ++i)
        length += zq_v_dist(points->point(i), points->point(i - 1), points->dim);
    // The tolerance grows with the length of the whole polygon, so that points which differ by
    // mere rounding count as one even when `apart` is zero. The caller's points stay as they are.
    zq_cpl_rem_dup(&distinct, std::max(apart, kRounding * length));
    return distinct;
}

namespace {

/// The points outside the domain repeat those inside. The one at the seam comes from the longer side, as the others do.
void closeSeam(Polygon& p) {
    // There are n + 3 points, and point n + i repeats point i. With 5 spans, 0 takes over 5 and 7
    // takes over 2, while 1 and 6 are the pair at the seam. Copying makes the pairs equal to the
    // last bit, which computing them separately would not.
    const int n = p.spans;
    const auto repeat = [&](int from, int to) { std::copy_n(p.cv(from), p.size, p.cv(to)); };
    const bool endIsLonger = p.knots[n + 2] - p.knots[n + 1] > p.knots[3] - p.knots[2];
    endIsLonger ? repeat(n + 1, 1) : repeat(1, n + 1);
    repeat(n, 0), repeat(2, n + 2);
}

/// Fills the points of a cubic whose knots are set.
void setControlPoints(const CubicThrough& cubic, Polygon& p, bool periodic) {
    // Point i belongs to the knots i, i + 1 and i + 2. There are two more knots than points, so
    // the last point still finds its three.
    for (int i = 0; i < p.cvCount(); ++i) cubic.controlPoint(&p.knots[i], p.cv(i));
    if (periodic) closeSeam(p);
}

void setControlPoints(const CubicThrough& cubic, zq_spline& spline, bool periodic) {
    // Computed in a plain polygon first, since a rational spline has a weight behind the
    // coordinates of each point. With a weight of 1 the coordinates can be copied as they are.
    Polygon p{3, spline.spans, spline.dim, spline.knots,
              std::vector<double>(static_cast<size_t>(spline.cvCount()) * spline.dim)};
    setControlPoints(cubic, p, periodic);
    for (int i = 0; i < p.cvCount(); ++i) {
        std::copy_n(p.cv(i), p.size, spline.cv(i));
        if (spline.rational) spline.cv(i)[spline.dim] = 1;
    }
    zq_boxdel(&spline);
}

/// The knots that bound a cubic's spans; none when it can't pass points there.
std::vector<double> simpleKnots(const zq_spline* spline, const zq_cpl* points, int expected) {
    if (!isSound(spline) || spline->degree != 3 || !points || points->dim != spline->dim ||
        points->count() != expected || !qx::areFinite(points->values))
        return {};
    // A cubic has two knots beyond its domain at either end: 0 0 0 1 2 2 2 leaves 0 1 2.
    std::vector<double> bounds(spline->knots.begin() + 2, spline->knots.end() - 2);
    // Two equal knots would make a step of zero, by which the chords are divided.
    const bool ascending =
        std::adjacent_find(bounds.begin(), bounds.end(), std::greater_equal<>()) == bounds.end();
    return ascending ? bounds : std::vector<double>{};
}

}  // namespace

Polygon nurbs::cubicThrough(std::vector<double> parameters, const zq_cpl& points, bool periodic,
                            const double* startDerivative, const double* endDerivative) {
    // Expects strictly ascending parameters, one for each point; a periodic curve has its first
    // point again as the last one. Spans and knots are taken from the parameters before these are
    // moved into the cubic, and the knots have to be final before the control points are computed
    // from them.
    Polygon p;
    p.degree = 3, p.spans = static_cast<int>(parameters.size()) - 1, p.size = points.dim;
    p.knots.assign(2, parameters.front());
    p.knots.insert(p.knots.end(), parameters.begin(), parameters.end());
    p.knots.insert(p.knots.end(), 2, parameters.back());
    if (periodic) repeatKnots(p.knots, 3, p.spans);
    p.cvs.resize(static_cast<size_t>(p.cvCount()) * p.size);
    CubicThrough cubic(std::move(parameters), points.values.data(), points.dim);
    periodic ? cubic.findPeriodicSlopes() : cubic.findSlopes(startDerivative, endDerivative);
    setControlPoints(cubic, p, periodic);
    return p;
}

namespace {

/// Cubics one after the other, known by their points and slopes at their knots.
struct Parts {
    // For each entry of `t` the other two have dim numbers, so all three have to grow together.
    std::vector<double> t, points, slopes;

    void append(const CubicThrough& part, const double* itsPoints, int dim) {
        t.insert(t.end(), part.parameters().begin(), part.parameters().end());
        points.insert(points.end(), itsPoints, itsPoints + part.parameters().size() * dim);
        slopes.insert(slopes.end(), part.slopes().begin(), part.slopes().end());
    }

    /// Three spans that go on from the last one and meet the next part, all with the same curvature where they touch.
    void round(const CubicThrough& before, const CubicThrough& next, const double* end, int dim) {
        const double from = t.back(), h = next.parameters().front() - from;
        // These point into the vectors that grow below. The new values are therefore collected
        // apart and inserted only after the last use of P and S.
        const double *P = &points[points.size() - dim], *S = &slopes[slopes.size() - dim];
        std::vector<double> places, directions;
        for (const double u : {1 / 3.0, 2 / 3.0}) {
            for (int c = 0; c < dim; ++c) {
                // What the parabola that leaves the last part lacks at the end, and the cubes that make up for it
                const double K = before.curvature(true, c) * h * h, slope = S[c] * h;
                // All is measured over u from 0 to 1, hence slopes times h and second derivatives
                // times h * h.
                const double value = end[c] - P[c] - slope - K / 2;
                const double first = (next.slopes()[c] * h - slope - K) / 3;
                const double second = (next.curvature(false, c) * h * h - K) / 6;
                // Cubes that start at 0, 1/3 and 2/3 are three unknowns for three conditions at
                // the end: value, slope and curvature. The third one is still zero at both places
                // asked for, so its factor isn't needed. Between ends at rest that are 1 apart,
                // value is 1, b = -13.5 and a = 4.5, which gives 1/6 at the first place and 5/6 at
                // the second.
                const double b = 13.5 * (first - value) - 4.5 * (second - first);
                const double a = second - b / 3 - 1.5 * (second - first);
                const double v = std::max(0.0, u - 1 / 3.0);
                places.push_back(P[c] + slope * u + K / 2 * u * u + a * u * u * u + b * v * v * v);
                directions.push_back((slope + K * u + 3 * a * u * u + 3 * b * v * v) / h);
            }
            t.push_back(from + u * h);
        }
        points.insert(points.end(), places.begin(), places.end());
        slopes.insert(slopes.end(), directions.begin(), directions.end());
    }
};

}  // namespace

Polygon nurbs::cubicAroundCorners(const std::vector<double>& parameters, const zq_cpl& points,
                                  const std::vector<int>& corners, const double* startDerivative,
                                  const double* endDerivative, std::vector<double>& roundings) {
    const int dim = points.dim, last = points.count() - 1;
    Parts parts;
    std::optional<CubicThrough> before;
    for (size_t i = 0, first = 0; i <= corners.size(); ++i) {
        const int end = i < corners.size() ? corners[i] : last;
        // A part runs from `first` up to and including `end`. The next one starts a point later,
        // and the span left between them is what gets rounded. Each part needs two points at
        // least, as its end slopes come from a chord.
        CubicThrough part({&parameters[first], &parameters[end] + 1}, points.point(first), dim);
        part.findSlopes(i == 0 ? startDerivative : nullptr, end == last ? endDerivative : nullptr);
        if (before) {
            parts.round(*before, part, points.point(first), dim);
            // Four parameters for each corner: the end of the part before, the two inner knots and
            // the start of this part, such as 2, 3, 4, 5 for a gap from 2 to 5. They have to be
            // read before the part is appended, while the gap is still at the end of `t`.
            roundings.insert(roundings.end(), parts.t.end() - 3, parts.t.end());
            roundings.push_back(parameters[first]);
        }
        parts.append(part, points.point(first), dim);
        // Comes after appending, because the move takes the slopes out of `part`. The points are
        // borrowed and stay valid.
        before.emplace(std::move(part));
        first = end + 1;
    }
    const CubicThrough whole(parts.t, parts.points.data(), dim, parts.slopes);
    Polygon p = polygonOver(parts.t, 3, dim, false);
    setControlPoints(whole, p, false);
    return p;
}

// Keeps the spline's knots and replaces its control points. It takes one point for each knot that
// bounds a span, thus one more than there are spans; -1 leaves the spline untouched.
int zq_bs_cub_intp_kn(const zq_cpl* points, zq_spline* spline, const double* startDerivative,
                      const double* endDerivative) {
    const std::vector<double> bounds = simpleKnots(spline, points, spline ? spline->spans + 1 : 0);
    if (bounds.empty()) return -1;
    CubicThrough cubic(bounds, points->values.data(), spline->dim);
    cubic.findSlopes(startDerivative, endDerivative);
    setControlPoints(cubic, *spline, false);
    return 0;
}

int zq_bsp_cub_coef(const zq_cpl* points, zq_spline* spline) {
    const std::vector<double> bounds = simpleKnots(spline, points, spline ? spline->spans : 0);
    // Three spans at least. The size is looked at first: only when there are bounds has
    // simpleKnots found the spline fit to be read.
    if (bounds.size() < 4 || spline->form != ZQ_FORM_PERIODIC) return -1;
    // One point for each span is given; the solver wants the first one again at the end.
    std::vector<double> closed = points->values;
    closed.insert(closed.end(), points->point(0), points->point(0) + points->dim);
    CubicThrough cubic(bounds, closed.data(), spline->dim);
    cubic.findPeriodicSlopes();
    setControlPoints(cubic, *spline, true);
    return 0;
}

zq_spline* zq_bs_cub_intp_cpl(const zq_cpl* points, const double* startDirection, const double* endDirection,
                              bool uniform) {
    const zq_cpl distinct = distinctPoints(points);
    const int spans = distinct.count() - 1, dim = distinct.dim;
    if (spans < 1) return nullptr;

    zq_spline* spline = zq_bld_bs(dim, nullptr, nullptr, 0, 3, spans, 0, ZQ_FORM_OPEN);
    if (!spline) return nullptr;
    zq_set_bs_kn(spline, &distinct, !uniform);

    // Directions get the speed of the nearest chord.
    std::vector<double> derivatives(2 * static_cast<size_t>(dim));
    // Null stands for a slope to be estimated, also when the direction has no length. A chord of
    // length 6 over a span of 2 gives a speed of 3. The two knots before the domain shift the
    // index, so span `from` starts at knot from + 2.
    const auto derivative = [&](const double* direction, int from, double* out) -> const double* {
        if (!direction) return nullptr;
        zq_V_copy(direction, out, dim);
        if (zq_V_unit_eps(out, dim, 0) != 0) return nullptr;
        const double speed = zq_v_dist(distinct.point(from), distinct.point(from + 1), dim) /
                             (spline->knots[from + 3] - spline->knots[from + 2]);
        zq_V_aA(speed, out, out, dim);
        return out;
    };
    const double* atStart = derivative(startDirection, 0, derivatives.data());
    const double* atEnd = derivative(endDirection, spans - 1, derivatives.data() + dim);
    if (zq_bs_cub_intp_kn(&distinct, spline, atStart, atEnd) != 0) zq_delete(&spline);
    zq_set_form_bs(spline);
    return spline;
}

// For each parameter `values` holds the place and then its derivatives, k + 1 vectors of dim
// numbers. Two ends with k + 1 conditions each determine a polynomial of degree 2 * k + 1: lines
// for k = 0, cubics for k = 1. Parameters have to ascend strictly.
zq_spline* zq_bs_hrm_intp(int dim, int derivatives, int count, const double* parameters,
                          const double* values) {
    constexpr int kMostDerivatives = 7;
    if (dim < 1 || derivatives < 0 || derivatives > kMostDerivatives || count < 2 || !parameters || !values)
        return nullptr;
    const int k = derivatives, degree = 2 * k + 1;
    const size_t row = static_cast<size_t>(k + 1) * dim;
    if (!qx::areFinite(parameters, count) || !qx::areFinite(values, row * count)) return nullptr;

    Polygon whole;
    for (int i = 0; i + 1 < count; ++i) {
        const double from = parameters[i], to = parameters[i + 1];
        if (!(to > from)) return nullptr;
        // Each interval starts as a single Bézier piece, its control points zero so that the sums
        // below can gather in them.
        Polygon piece{degree, 1, dim, {}, std::vector<double>(static_cast<size_t>(degree + 1) * dim)};
        piece.knots.assign(degree, from);
        piece.knots.insert(piece.knots.end(), degree, to);
        // Differences of the control points at an end are derivatives, but for a factor.
        for (const bool atEnd : {false, true}) {
            const double* given = values + (i + atEnd) * row;
            for (int j = 0; j <= k; ++j) {
                double* cv = piece.cv(atEnd ? degree - j : j);
                // Becomes the span's length to the power d, divided by degree * (degree - 1) and
                // so on, d factors in all. From the end the length counts negative. A cubic over a
                // length of 3 gets P + D beside its start and Q - D beside its end.
                double factor = 1;
                for (int d = 0; d <= j; ++d) {
                    zq_V_ApbB(cv, binomial(j, d) * factor, given + d * dim, cv, dim);
                    factor *= (atEnd ? from - to : to - from) / (degree - d);
                }
            }
        }
        if (i == 0) {
            whole = std::move(piece);
            continue;
        }
        // Both pieces agree at the joint in the place and k derivatives, so k of the knot's copies
        // aren't needed. The index is that of the last copy before the `degree` knots at the end,
        // and is taken anew each time as the knots get fewer. A cubic's joint goes from three
        // copies to two.
        append(whole, piece);
        for (int copy = 0; copy < k; ++copy)
            removeKnot(whole, static_cast<int>(whole.knots.size()) - degree - 1, HUGE_VAL);
    }
    zq_spline* spline = zq_bld_bs(dim, nullptr, nullptr, 0, degree, whole.spans, 0, ZQ_FORM_OPEN);
    if (spline) setPolygon(*spline, std::move(whole));
    return spline;
}
