/*
 * Builds surfaces by multiplying the control points of curves with the coefficients of functions
 * of one parameter and summing up, which is exact, without sampling. Sets of curves, basis
 * functions and rows of points share one order: value at the start, value at the end, then the
 * same pair for each derivative. That order is what pairs entry k of one with entry k of another,
 * so it has to change everywhere at once. MS_surface_from_curves_and_basis does the final sum for
 * the tensor and ruled surfaces too, while the bilinear one fills its net directly.
 */
#include "shapes/joints/hermite_surfaces.h"

#include <algorithm>
#include <cmath>

#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/curves/picked_places.h"

using nurbs::directionOf;
using nurbs::isSound;

namespace {
using Spline = ZqOwned<zq_spline>;

// Compares the layout only, not the values of the knots. That these agree is up to whoever puts
// the splines together.
bool isAlike(const zq_spline* a, const zq_spline* b) {
    return isSound(a) && isSound(b) && a->degree == b->degree && a->stride() == b->stride() &&
           a->cvs.size() == b->cvs.size();
}

/// x a + y b
zq_spline* combine(double x, const zq_spline* a, double y, const zq_spline* b) {
    if (!isAlike(a, b)) return nullptr;
    zq_spline* sum = zq_bs_copy(a);
    // Runs over the raw numbers, weights included. The sum keeps the knots of `a`.
    for (size_t i = 0; i < sum->cvs.size(); ++i) sum->cvs[i] = x * a->cvs[i] + y * b->cvs[i];
    return sum;
}

// Starts from raw rows of control points in the order start, end, next start, next end, and
// replaces those behind the edges by derivatives in place.
SplineSet boundaryCurves(const zq_surface* surface, bool v, int derivatives) {
    SplineSet rows = MS_boundary_control_rows(surface, v, derivatives + 1);
    if (rows.empty()) return rows;
    const auto& across = directionOf(*surface, v);
    const int p = across.degree;
    for (const int end : {0, 1}) {
        const auto knot = [&](int i) {
            const auto& k = across.knots;
            // Counts knots from the edge inwards. With knots 0 0 0 1 1 1 and degree 3, the start
            // gives 0 and then 1, the end 1 and then 0. The negative width at the end gives the
            // derivative there its right sign, in the direction of the growing parameter.
            return k[std::clamp<int>(end ? k.size() - p - i : p - 1 + i, 0, k.size() - 1)];
        };
        zq_spline *row0 = rows[end].get(), *row1 = rows[2 + end].get();
        // Held back until the second derivative is done, which still needs the raw row that this
        // one replaces.
        Spline first(MS_row_end_derivative(row0, row1, p, knot(0), knot(1)));
        if (derivatives > 1)
            rows[4 + end].reset(
                MS_row_end_second_derivative(row0, row1, rows[4 + end].get(), p, knot(0), knot(1), knot(2)));
        rows[2 + end] = std::move(first);
    }
    // One derivative that couldn't be formed spoils the whole set, as a gap would shift the
    // pairing with the basis.
    if (std::any_of(rows.begin(), rows.end(), [](const Spline& s) { return !s; })) return {};
    return rows;
}

SplineSet hermiteBasis(int derivatives) {
    constexpr double ends[] = {0, 1};
    SplineSet basis;
    for (int k = 0; k < 2 * (derivatives + 1); ++k) {
        std::vector<double> values(2 * (derivatives + 1));
        // The interpolation wants all values of one end together, while the set alternates between
        // the ends. With two derivatives, k = 3 is the first derivative at the end: 1 * 3 + 1 = 4.
        values[k % 2 * (derivatives + 1) + k / 2] = 1;
        basis.emplace_back(zq_bs_hrm_intp(1, derivatives, 2, ends, values.data()));
    }
    return basis;
}

std::vector<double> hermiteRow(const zq_spline* spline, int derivatives) {
    if (!isSound(spline)) return {};
    const Spline plain(zq_bs_copy(spline));
    // In homogeneous coordinates, so that the derivatives are those of the weighted coordinates,
    // as in the sets of boundary curves. Each entry then has stride() numbers.
    zq_bs_to_hom(plain.get());
    const int size = plain->stride();
    std::vector<double> row(2 * (derivatives + 1) * size), unused(size);
    for (const int end : {0, 1})
        zq_eval_bs_2(end ? plain->end() : plain->start(), plain.get(), &row[end * size],
                     &row[(2 + end) * size], derivatives > 1 ? &row[(4 + end) * size] : unused.data());
    return row;
}

zq_surface* netOver(const zq_spline& u, const zq_spline& v, int dim, int rational) {
    zq_surface* s = zq_bld_srf(dim, u.degree, v.degree, u.spans, v.spans, rational, u.form, v.form);
    if (s) s->u.knots = u.knots, s->v.knots = v.knots;
    return s;
}

// One plain number per control point, so that a coefficient can be used directly as a factor.
bool isFunction(const zq_spline* s) {
    return isSound(s) && s->dim == 1 && !s->rational;
}
}  // namespace

zq_spline* MS_row_end_derivative(const zq_spline* row0, const zq_spline* row1, int degree, double t0,
                                 double t1) {
    // Knots this close together leave no span to divide by.
    if (std::abs(t1 - t0) < 1e-9) return nullptr;
    // For degree 3 and a first span of 0.5, this is 6 times the step from row0 to row1.
    return combine(-degree / (t1 - t0), row0, degree / (t1 - t0), row1);
}

zq_spline* MS_row_end_second_derivative(const zq_spline* row0, const zq_spline* row1, const zq_spline* row2,
                                        int degree, double t0, double t1, double t2) {
    // The derivative of a spline is a spline of one degree less, with these two as its first
    // control points. The second one reaches over two spans, hence t2 - t0. With degree 3 and
    // knots 0, 1, 2 they are 3 (row1 - row0) and 1.5 (row2 - row1), and the result is twice their
    // difference.
    const Spline first(MS_row_end_derivative(row0, row1, degree, t0, t1)),
        next(MS_row_end_derivative(row1, row2, degree, t0, t2));
    return MS_row_end_derivative(first.get(), next.get(), degree - 1, t0, t1);
}

zq_spline* MS_row_from_end_derivative(const zq_spline* row0, const zq_spline* derivative, int degree,
                                      double t0, double t1) {
    // Solves MS_row_end_derivative for row1. With degree 3, a span of 0.5 and a derivative of 6,
    // the row lies 6 * 0.5 / 3 = 1 from the edge.
    return combine(1, row0, (t1 - t0) / degree, derivative);
}

SplineSet MS_boundary_control_rows(const zq_surface* surface, bool v, int count) {
    SplineSet rows;
    // Fewer than `count` rows give an empty set. Between `count` and twice that, the rows from
    // both edges overlap, and some come twice.
    if (!isSound(surface) || directionOf(*surface, v).cvCount() < count) return rows;
    const auto& along = directionOf(*surface, !v);
    const int last = directionOf(*surface, v).cvCount() - 1;
    for (int i = 0; i < count; ++i)
        for (const int row : {i, last - i})
            rows.emplace_back(MC_srf_row_spline(surface, !v, row, along.start(), along.end()));
    return rows;
}

SplineSet MS_boundary_hermite_curves_cubic(const zq_surface* surface, bool v) {
    return boundaryCurves(surface, v, 1);
}
SplineSet MS_boundary_hermite_curves_quintic(const zq_surface* surface, bool v) {
    return boundaryCurves(surface, v, 2);
}

SplineSet MS_hermite_basis_cubic() {
    return hermiteBasis(1);
}
SplineSet MS_hermite_basis_quintic() {
    return hermiteBasis(2);
}

std::vector<double> MS_hermite_row_cubic(const zq_spline* spline) {
    return hermiteRow(spline, 1);
}
std::vector<double> MS_hermite_row_quintic(const zq_spline* spline) {
    return hermiteRow(spline, 2);
}

// Control point (i, j) is the sum over k of factor, coefficient j of function k and control point
// i of curve k. The result has the knots of the first curve one way and of the first function the
// other way.
zq_surface* MS_surface_from_curves_and_basis(const SplineSet& curves, const SplineSet& basis, bool alongU,
                                             const double* factors) {
    if (curves.empty() || curves.size() != basis.size()) return nullptr;
    for (size_t k = 0; k < curves.size(); ++k)
        if (!isAlike(curves[0].get(), curves[k].get()) || !isAlike(basis[0].get(), basis[k].get()) ||
            !isFunction(basis[k].get()))
            return nullptr;
    const zq_spline &c = *curves[0], &b = *basis[0];
    zq_surface* s = netOver(alongU ? c : b, alongU ? b : c, c.dim, c.rational);
    for (int j = 0; s && j < b.cvCount(); ++j)
        for (int i = 0; i < c.cvCount(); ++i)
            for (size_t k = 0; k < curves.size(); ++k) {
                const double share = (factors ? factors[k] : 1) * basis[k]->cvs[j];
                double* cv = alongU ? s->cv(i, j) : s->cv(j, i);
                // Adds up in the new net, so its numbers have to start at zero.
                for (int x = 0; x < c.stride(); ++x) cv[x] += share * curves[k]->cv(i)[x];
            }
    return s;
}

// Takes one row for each function in u, and in it one point for each function in v. Each row first
// becomes a curve along v; these are then summed with the functions in u.
zq_surface* MS_hermite_tensor_surface(const std::vector<std::vector<double>>& rows, const SplineSet& basisU,
                                      const SplineSet& basisV, int dim, bool rational) {
    SplineSet curves;
    const int size = dim + rational;
    for (const std::vector<double>& row : rows) {
        // A point has `dim` numbers, and one more with a weight: a rational row in space for the
        // cubic basis has 4 * 4 = 16.
        if (row.size() != basisV.size() * size || !isFunction(basisV[0].get())) return nullptr;
        const zq_spline& v = *basisV[0];
        Spline curve(zq_bld_bs(dim, nullptr, nullptr, 0, v.degree, v.spans, rational, v.form));
        curve->knots = v.knots;
        for (int i = 0; i < v.cvCount(); ++i)
            for (size_t k = 0; k < basisV.size(); ++k)
                for (int x = 0; x < size; ++x) curve->cv(i)[x] += basisV[k]->cvs[i] * row[k * size + x];
        curves.push_back(std::move(curve));
    }
    return MS_surface_from_curves_and_basis(curves, basisU, false);
}

zq_surface* MS_blended_ruled_surface(const zq_spline* a, const zq_spline* b, const zq_spline* blend,
                                     bool alongU) {
    if (!isSound(a) || !isSound(b) || a->dim != b->dim || !isFunction(blend)) return nullptr;
    SplineSet curves, shares;
    // Copies, because making the curves compatible changes both, and because the blend function is
    // needed twice.
    for (const zq_spline* s : {a, b})
        curves.emplace_back(zq_bs_copy(s)), shares.emplace_back(zq_bs_copy(blend));
    if (zq_bs_compat(curves[1].get(), curves[0].get())) return nullptr;
    // The basis functions of a spline add up to 1 everywhere, so taking each coefficient from 1
    // gives exactly the function 1 - blend.
    for (double& x : shares[0]->cvs) x = 1 - x;
    return MS_surface_from_curves_and_basis(curves, shares, alongU);
}

zq_surface* MS_bilinear_corner_surface(const double* P00, const double* P01, const double* P10,
                                       const double* P11, const zq_spline* blendU, const zq_spline* blendV,
                                       int dim, bool rational) {
    if (!isFunction(blendU) || !isFunction(blendV)) return nullptr;
    zq_surface* s = netOver(*blendU, *blendV, dim, rational);
    for (int j = 0; s && j < s->v.cvCount(); ++j)
        for (int i = 0; i < s->u.cvCount(); ++i)
            for (int x = 0; x < s->stride(); ++x)
                s->cv(i, j)[x] = std::lerp(std::lerp(P00[x], P10[x], blendU->cvs[i]),
                                           std::lerp(P01[x], P11[x], blendU->cvs[i]), blendV->cvs[j]);
    return s;
}
