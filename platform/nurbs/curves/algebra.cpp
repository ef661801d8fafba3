// Splines as functions, piece by piece in Bernstein form: there products are exact, and a function has no more zeros than its
// control points change their sign. Pieces with one change are closed in on, others halved (de Casteljau).
#include "nurbs/curves/algebra.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>

#include "nurbs/build.h"
#include "nurbs/curves/bezier.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/binomials.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/rounding.h"

using namespace nurbs;

namespace {

using Owned = ZqOwned<zq_spline>;

/// One coordinate of one Bezier piece.
using Function = std::vector<double>;

// Coefficient i + j gathers f[i] g[j] times binomial(m, i) binomial(n, j) / binomial(m + n, i +
// j), so the degrees add up. {0, 1} times itself, t squared, gives {0, 0, 1}.
Function operator*(const Function& f, const Function& g) {
    const int m = static_cast<int>(f.size()) - 1, n = static_cast<int>(g.size()) - 1;
    Function product(m + n + 1);
    for (int i = 0; i <= m; ++i)
        for (int j = 0; j <= n; ++j)
            product[i + j] += binomial(m, i) * binomial(n, j) / binomial(m + n, i + j) * f[i] * g[j];
    return product;
}

// Both must have the same degree: the loop takes its count from f and reads g at the same places.
Function sum(const Function& f, double factor, const Function& g) {
    Function result(f);
    for (size_t i = 0; i < f.size(); ++i) result[i] += factor * g[i];
    return result;
}

// Degree times the differences, divided by the length because the Bernstein parameter runs from 0
// to 1 over the whole piece. {0, 1} over a length of 2 gives {0.5}.
Function derivative(const Function& f, double length) {
    Function result(f.size() - 1);
    for (size_t i = 0; i < result.size(); ++i) result[i] = (f[i + 1] - f[i]) * result.size() / length;
    return result;
}

Function oneDegreeMore(const Function& f) {
    // {1, 1} is the constant 1 in degree 1, so the values stay the same: {0, 2} becomes {0, 1, 2}.
    return f * Function{1, 1};
}

/// The functions of one piece: coordinates, then the weight.
struct Piece {
    // Already multiplied by the weight, as the control points store them.
    std::vector<Function> coordinates;
    Function weight;
    double length;
};

/// A spline in Bezier pieces, polynomial ones with the weight 1.
std::vector<Piece> piecesOf(const zq_spline& spline) {
    const Owned split(zq_bs_copy(&spline));
    zq_bs_mek(split.get());
    zq_bs_Bez_spans(split.get());
    const int m = split->degree, dim = split->dim;
    std::vector<Piece> pieces;
    // With each inner knot m-fold, neighbouring pieces share a control point, so they start m
    // apart: 5 points of degree 2 give pieces from 0 and from 2.
    for (int first = 0; first + m < split->cvCount(); first += m) {
        // For degree 2 and knots 0 0 1 1 2 2 the piece from point 2 lies between knots[3] = 1 and
        // knots[4] = 2.
        Piece piece{std::vector<Function>(dim, Function(m + 1)), Function(m + 1, 1.0),
                    split->knots[first + m] - split->knots[first + m - 1]};
        for (int k = 0; k <= m; ++k) {
            const double* cv = split->cv(first + k);
            for (int c = 0; c < dim; ++c) piece.coordinates[c][k] = cv[c];
            if (split->rational) piece.weight[k] = cv[dim];
        }
        pieces.push_back(std::move(piece));
    }
    return pieces;
}

/// The pieces as one spline on the domain of another. Weights that are all 1 aren't kept.
zq_spline* joined(const std::vector<Piece>& pieces, const zq_spline& domain) {
    const bool rational = domain.rational != 0;
    const int dim = static_cast<int>(pieces[0].coordinates.size()),
              m = static_cast<int>(pieces[0].weight.size()) - 1;
    Polygon p{m, 0, dim + rational, std::vector<double>(m, domain.start()), {}};
    for (const Piece& piece : pieces) {
        // The last end is taken from the domain itself, so that adding up lengths can't shift it
        // by rounding.
        const double end = &piece == &pieces.back() ? domain.end() : p.knots.back() + piece.length;
        p.knots.insert(p.knots.end(), m, end);
        // Later pieces leave out their first point, since it is the last one of the piece before.
        // This holds only if the pieces meet there, weights included.
        for (int k = &piece == &pieces.front() ? 0 : 1; k <= m; ++k) {
            for (const Function& f : piece.coordinates) p.cvs.push_back(f[k]);
            if (rational) p.cvs.push_back(piece.weight[k]);
        }
    }
    // Empty spans count too: two quadratic pieces have 5 points and so 3 spans, the middle one
    // empty.
    p.spans = static_cast<int>(p.cvs.size()) / p.size - m;
    zq_spline* result = zq_bld_bs(dim, nullptr, nullptr, 0, m, 0, rational, ZQ_FORM_INVALID);
    if (result) setPolygon(*result, std::move(p));
    return result;
}

/// Copies of two splines on the same domain and knots.
bool makeCompatible(const zq_spline* a, const zq_spline* b, Owned& copyA, Owned& copyB) {
    if (!isSound(a) || !isSound(b) || a->dim != b->dim) return false;
    copyA.reset(zq_bs_copy(a));
    copyB.reset(zq_bs_copy(b));
    return zq_bs_compat(copyB.get(), copyA.get()) == 0;
}

zq_spline* add(const zq_spline* a, double factor, const zq_spline* b) {
    Owned result, added;
    if (!makeCompatible(a, b, result, added)) return nullptr;
    // On the same knots and with the same degree, polynomial splines add point by point.
    if (!result->rational) {
        for (size_t i = 0; i < result->cvs.size(); ++i) result->cvs[i] += factor * added->cvs[i];
        zq_set_form_bs_invalid(result.get());
        return result.release();
    }
    // a / v + b / w is (a w + b v) / (v w), which doubles the degree.
    if (2 * result->degree > kMaxDegree) return nullptr;
    auto pieces = piecesOf(*result);
    const auto others = piecesOf(*added);
    // Both lists have the same spans in the same order, so index i means the same stretch in each.
    for (size_t i = 0; i < pieces.size(); ++i) {
        Piece& p = pieces[i];
        for (int c = 0; c < a->dim; ++c)
            p.coordinates[c] =
                sum(p.coordinates[c] * others[i].weight, factor, others[i].coordinates[c] * p.weight);
        // Last, because the coordinates above still need the old weight.
        p.weight = p.weight * others[i].weight;
    }
    return joined(pieces, *result);
}

/// Roots of a Bezier function on [a, b]. The control points change their sign at least as often as the function does.
class Roots {
 public:
    explicit Roots(double tolerance) : m_tolerance(tolerance) {}

    // The left half is searched before the right one, so roots arrive in ascending order, which
    // add() relies on. `size` is the largest control value of the whole function, not of this
    // piece.
    void find(const Function& f, double a, double b, double size) {
        int changes = 0;
        double sign = 0, largest = 0;
        for (const double x : f) {
            if (x * sign < 0) ++changes;
            // Zeros are passed over: 1, 0, -1 is one change and 1, 0, 1 is none.
            if (x != 0) sign = x;
            largest = std::max(largest, std::abs(x));
        }
        constexpr double kNothing = 1e-15;  // of the whole function: the piece lies on zero, but for rounding
        if (largest <= kNothing * size) return add(a), add(b);
        if (f.front() == 0) add(a);
        // One change and ends of opposite sign leave exactly one root. With a zero at an end the
        // product is 0, and halving separates that root from the one inside.
        if (changes == 1 && f.front() * f.back() < 0) return add(crossing(f, a, b));
        if (changes > 0) {
            const double middle = (a + b) / 2;
            // A root where the function only touches zero can keep two changes however often the
            // piece is halved, so the width ends the search. The second test stops it when no
            // number is left between a and b.
            if (b - a <= m_tolerance || !(a < middle && middle < b)) return add(middle);
            const auto [left, right] = halves(f);
            find(left, a, middle, size);
            find(right, middle, b, size);
        }
        if (f.back() == 0) add(b);
    }

    std::vector<double> take() { return std::move(m_roots); }

 private:
    void add(double t) {
        // A root at a joint can be found from both sides. Comparing with the last one is enough
        // because they come in ascending order.
        if (m_roots.empty() || t - m_roots.back() > m_tolerance) m_roots.push_back(t);
    }

    // The first value of each round forms the left half, and what remains in f is the right one:
    // {0, 2, 0} gives {0, 1, 1} and {1, 1, 0}.
    static std::pair<Function, Function> halves(Function f) {
        Function left{f.front()};
        for (size_t n = f.size() - 1; n > 0; --n) {
            for (size_t i = 0; i < n; ++i) f[i] = (f[i] + f[i + 1]) / 2;
            left.push_back(f[0]);
        }
        return {left, f};
    }

    // De Casteljau at s, from 0 to 1 within the piece; f comes by value because it is overwritten.
    static double valueAt(Function f, double s) {
        for (size_t n = f.size() - 1; n > 0; --n)
            for (size_t i = 0; i < n; ++i) f[i] += s * (f[i + 1] - f[i]);
        return f[0];
    }

    /// The only root between ends of different signs: secants, and halves where these are slow.
    double crossing(const Function& f, double a, double b) const {
        // atLow and atHigh keep opposite signs throughout, so the secant's divisor isn't 0.
        double low = 0, high = 1, atLow = f.front(), atHigh = f.back();
        for (int i = 0; i < 200 && (high - low) * (b - a) > m_tolerance / 4; ++i) {
            const double secant = low - atLow * (high - low) / (atHigh - atLow);
            // Every third step halves, so the bracket shrinks to half at least once in three steps
            // even if the secants creep up from one side.
            const double s = i % 3 < 2 && secant > low && secant < high ? secant : (low + high) / 2;
            const double value = valueAt(f, s);
            if (value == 0) return a + (b - a) * s;
            if (value * atLow < 0)
                high = s, atHigh = value;
            else
                low = s, atLow = value;
        }
        return a + (b - a) * (low + high) / 2;
    }

    // In units of the parameter: how closely a root is located, and how far apart two must lie to
    // count as two.
    double m_tolerance;
    std::vector<double> m_roots;
};

}  // namespace

zq_spline* zq_bs_der(const zq_spline* spline) {
    if (!isSound(spline)) return nullptr;
    const int m = spline->degree;
    if (spline->rational) {
        if (2 * m > kMaxDegree) return nullptr;
        // m equal inner knots in a row are looked for. For degree 2 and knots 0 0 1 1 2 2,
        // knots[3] equals knots[2], so there is none.
        for (int i = m; i < m - 1 + spline->spans; ++i)
            if (spline->knots[i] == spline->knots[i - m + 1])
                return nullptr;  // a corner: the derivative jumps
        auto pieces = piecesOf(*spline);
        for (Piece& p : pieces) {
            const Function slope = derivative(p.weight, p.length);
            // (f / w)' is (f' w - f w') / w^2. The numerator has degree 2m - 1 and is raised by
            // one to match the weight, which is squared only after all coordinates have used it.
            for (Function& f : p.coordinates)
                f = oneDegreeMore(sum(derivative(f, p.length) * p.weight, -1, f * slope));
            p.weight = p.weight * p.weight;
        }
        return joined(pieces, *spline);
    }
    if (m == 1 && spline->spans > 1) return nullptr;

    Polygon p{std::max(m - 1, 1), spline->spans, spline->dim, {}, {}};
    // Each new point is m times a difference over the knots it spans: a line from 0 to 6 on [0, 2]
    // gives 3. Where the knots coincide, 0 avoids a division by zero.
    for (int i = 0; i + 1 < spline->cvCount(); ++i) {
        const double length = spline->knots[i + m] - spline->knots[i];
        for (int c = 0; c < spline->dim; ++c)
            p.cvs.push_back(length > 0 ? m * (spline->cv(i + 1)[c] - spline->cv(i)[c]) / length : 0);
    }
    // One degree less needs one knot less at each end; a line keeps its knots because its result
    // stays at degree 1.
    p.knots.assign(spline->knots.begin() + (m > 1), spline->knots.end() - (m > 1));
    if (m == 1)
        p.cvs.insert(p.cvs.end(), p.cvs.begin(), p.cvs.begin() + spline->dim);  // a line's is constant
    zq_spline* result = zq_bs_copy(spline);
    setPolygon(*result, std::move(p));
    if (spline->form != ZQ_FORM_PERIODIC || m <= 2) zq_set_form_bs_invalid(result);
    return result;
}

zq_spline* zq_bs_plus_bs(const zq_spline* a, const zq_spline* b) {
    return add(a, 1, b);
}
zq_spline* zq_bs_minus_bs(const zq_spline* a, const zq_spline* b) {
    return add(a, -1, b);
}

zq_spline* zq_bs_dot_bs(const zq_spline* a, const zq_spline* b) {
    Owned copyA, copyB;
    if (!makeCompatible(a, b, copyA, copyB) || 2 * copyA->degree > kMaxDegree) return nullptr;
    auto pieces = piecesOf(*copyA);
    const auto others = piecesOf(*copyB);
    for (size_t i = 0; i < pieces.size(); ++i) {
        Piece& p = pieces[i];
        Function product = p.coordinates[0] * others[i].coordinates[0];
        for (int c = 1; c < a->dim; ++c)
            product = sum(product, 1, p.coordinates[c] * others[i].coordinates[c]);
        // Replaced once all coordinates are used; joined() reads the new dimension 1 from this
        // list.
        p.coordinates = {std::move(product)};
        p.weight = p.weight * others[i].weight;
    }
    return joined(pieces, *copyA);
}

std::vector<double> zq_zeros_bs_tol(const zq_spline* spline, double tolerance) {
    if (!isSound(spline) || !(tolerance >= 0)) return {};
    double size = 0;
    // The measure against which a piece counts as zero throughout.
    for (int i = 0; i < spline->cvCount(); ++i) size = std::max(size, std::abs(spline->cv(i)[0]));
    // Never finer than the rounding of the parameters themselves, so a tolerance of 0 works too.
    Roots roots(std::max(tolerance, kLastDigit * (std::abs(spline->start()) + std::abs(spline->end()))));
    double start = spline->start();
    for (const Piece& piece : piecesOf(*spline)) {
        // Weighted values serve as well, since a weight other than 0 doesn't move a zero.
        roots.find(piece.coordinates[0], start, start + piece.length, size);
        start += piece.length;
    }
    return roots.take();
}

int zq_bs_times_c(zq_spline* spline, double factor) {
    if (!spline) return -1;
    // Weights stay as they are, so scaling the weighted coordinates scales the points themselves.
    for (int i = 0; i < spline->cvCount(); ++i)
        for (int c = 0; c < spline->dim; ++c) spline->cv(i)[c] *= factor;
    zq_boxdel(spline);
    return 0;
}

int zq_bs_minus_C(zq_spline* spline, const double* point) {
    if (!spline || !point) return -1;
    // Stored coordinates are weight times place, so the constant needs the weight too: 1 with
    // weight 0.5 is place 2, and less 3 it becomes -0.5, place -1.
    for (int i = 0; i < spline->cvCount(); ++i)
        for (int c = 0; c < spline->dim; ++c) spline->cv(i)[c] -= point[c] * spline->weight(i);
    zq_boxdel(spline);
    return 0;
}
