/*
 * Sums control points times basis functions to get points and derivatives of splines and surfaces,
 * and divides the weights out where there are any. The `zq_` functions pick a spline, a piece or a
 * surface and hand it to `evalSpline` or `evalSurface`. These check the degrees, view the record's
 * arrays without copying them and call `nurbs::evaluate`, which finds the span, the basis and the
 * sums in that order. Their results pass through a local buffer, so the caller's pointers are
 * written only after success.
 */
#include "nurbs/evaluate/evaluate.h"

#include <algorithm>

#include "nurbs/evaluate/bicubic.h"
#include "nurbs/numbers/quick_basis.h"
#include "nurbs/records.h"

namespace nurbs {

// Solves the product rule for the curve: a weighted derivative is the sum of binomial times weight
// derivative times curve derivative. Each result needs the lower ones, so the order must ascend,
// to 3 at most because of the table. With weight 2, its derivative 1 and weighted values 4 and 5,
// the point is 4 / 2 = 2 and the derivative (5 - 1 * 2) / 2 = 1.5.
void divideByWeight(const double* h, int order, int dim, double* out) {
    const int stride = dim + 1;
    const double w = 1 / h[dim];
    static constexpr double binomial[4][4] = {{1, 0, 0, 0}, {1, 1, 0, 0}, {1, 2, 1, 0}, {1, 3, 3, 1}};
    for (int k = 0; k <= order; ++k)
        for (int c = 0; c < dim; ++c) {
            double value = h[k * stride + c];
            for (int i = 1; i <= k; ++i)
                value -= binomial[k][i] * h[i * stride + dim] * out[(k - i) * dim + c];
            out[k * dim + c] = value * w;
        }
}

namespace {

// Both ends stay as they are, so the end is not turned into the start. In the domain 2 to 5, t = 9
// gives 9 - 3 * 2 = 3, and t = 1 gives 1 + 3 = 4, since floor also rounds down below the start.
// The period must be positive.
double intoPeriod(double t, double start, double end) {
    const double period = end - start;
    if (t >= start && t <= end) return t;
    return t - period * std::floor((t - start) / period);
}

// The product rule in two parameters, solved in the order point, first, second derivatives, as
// each step uses the results before it. Both arrays hold point, u, v, uu, uv, vv; only `h` has a
// weight behind each.
void divideSurfaceByWeight(const double* h, int order, int dim, double* out) {
    const int s = dim + 1;
    const double w = 1 / h[dim];
    const double wu = h[s + dim], wv = h[2 * s + dim];
    for (int c = 0; c < dim; ++c) {
        const double p = h[c] * w;
        out[c] = p;
        if (order < 1) continue;
        const double pu = (h[s + c] - wu * p) * w, pv = (h[2 * s + c] - wv * p) * w;
        out[dim + c] = pu;
        out[2 * dim + c] = pv;
        if (order < 2) continue;
        const double wuu = h[3 * s + dim], wuv = h[4 * s + dim], wvv = h[5 * s + dim];
        out[3 * dim + c] = (h[3 * s + c] - 2 * wu * pu - wuu * p) * w;
        // The mixed derivative loses one term for each way to share u and v between weight and
        // surface, where the pure ones have the same term twice.
        out[4 * dim + c] = (h[4 * s + c] - wu * pv - wv * pu - wuv * p) * w;
        out[5 * dim + c] = (h[5 * s + c] - 2 * wv * pv - wvv * p) * w;
    }
}

/// Sums the control points of one span. Sizes known at compile time let the inner loops run in registers.
template <int Stride, int Count = 0>
void sumSpan(const SplineView& s, const double* cv, const double* basis, int order, double* sums) {
    // A template argument of 0 stands for a size known only at run time.
    const int stride = Stride ? Stride : s.stride, n = Count ? Count : s.degree + 1;
    for (int d = 0; d <= order; ++d) {
        // A local sum cannot overlap the control points, so the compiler may keep it in registers.
        // Its room of 5 is the limit for a stride given at run time.
        double sum[Stride ? Stride : 5] = {};
#pragma GCC unroll 4
        for (int i = 0; i < n; ++i)
#pragma GCC unroll 4
            for (int c = 0; c < stride; ++c) sum[c] += basis[d * n + i] * cv[i * stride + c];
        std::copy_n(sum, stride, sums + d * stride);
    }
}

// Cubics get their count of four control points at compile time; other degrees loop over degree +
// 1.
template <int Stride>
void sumAnySpan(const SplineView& s, const double* cv, const double* basis, int order, double* sums) {
    if (s.degree == 3)
        sumSpan<Stride, 4>(s, cv, basis, order, sums);
    else
        sumSpan<Stride>(s, cv, basis, order, sums);
}

/// Sums the control points of one patch. Sizes known at compile time let the inner loops run in registers.
template <int Stride, int Order>
void sumPatch(const SurfaceView& s, const double* first, const double* nu, const double* nv, double* sums) {
    const int stride = Stride ? Stride : s.stride;
    const int n = s.degreeU + 1, m = s.degreeV + 1;
    // One row holds spans + degree control points in u. The product is formed in `size_t` so that
    // large surfaces do not overflow an int.
    const size_t rowLength = static_cast<size_t>(s.spansU + s.degreeU) * stride;
    // Orders 0, 1 and 2 give 1, 3 and 6 results.
    constexpr int kCount = (Order + 1) * (Order + 2) / 2, kRoom = Stride ? Stride : 5;
    double sum[kCount][kRoom] = {};
    // Each row is summed in u once, for all u derivatives, and these few sums are then weighted in
    // v. This avoids going over the whole patch again for each result.
    for (int j = 0; j < m; ++j) {
        double row[Order + 1][kRoom] = {};
        const double* cv = first + j * rowLength;
        for (int i = 0; i < n; ++i, cv += stride)
#pragma GCC unroll 4
            for (int d = 0; d <= Order; ++d)
#pragma GCC unroll 4
                for (int c = 0; c < stride; ++c) row[d][c] += nu[d * n + i] * cv[c];
#pragma GCC unroll 4
        for (int c = 0; c < stride; ++c) {
            sum[0][c] += nv[j] * row[0][c];
            // `row` has only Order + 1 entries, so the higher ones may not even be compiled for a
            // lower order.
            if constexpr (Order >= 1) {
                sum[1][c] += nv[j] * row[1][c];
                sum[2][c] += nv[m + j] * row[0][c];
            }
            if constexpr (Order >= 2) {
                sum[3][c] += nv[j] * row[2][c];
                // Puv: the first u derivative of the row with the first v derivative of the basis,
                // which begins at `nv[m]`.
                sum[4][c] += nv[m + j] * row[1][c];
                sum[5][c] += nv[2 * m + j] * row[0][c];
            }
        }
    }
#pragma GCC unroll 6
    for (int k = 0; k < kCount; ++k)
#pragma GCC unroll 4
        for (int c = 0; c < stride; ++c) sums[k * stride + c] = sum[k][c];
}

// Turns the order into a template argument; whatever is neither 0 nor 1 is summed as order 2.
template <int Stride>
void sumPatch(const SurfaceView& s, const double* first, const double* nu, const double* nv, int order,
              double* sums) {
    if (order == 0)
        sumPatch<Stride, 0>(s, first, nu, nv, sums);
    else if (order == 1)
        sumPatch<Stride, 1>(s, first, nu, nv, sums);
    else
        sumPatch<Stride, 2>(s, first, nu, nv, sums);
}

}  // namespace

// Borrows the record's arrays, so the view must not outlive them or a change of their size. With
// three coordinates, positive `rational` gives dim 3 and stride 4, and the weight is divided out.
// Negative gives 4 and 4: the weight comes out as a fourth coordinate, undivided.
SplineView::SplineView(const zq_spline& s)
    : knots(s.knots.data()),
      cvs(s.cvs.data()),
      degree(s.degree),
      spans(s.spans),
      dim(s.rational < 0 ? s.dim + 1 : s.dim),
      stride(s.rational ? s.dim + 1 : s.dim),
      periodic(s.form == ZQ_FORM_PERIODIC) {}

// Unlike a spline, a surface also repeats in a direction that is merely closed.
SurfaceView::SurfaceView(const zq_surface& s)
    : knotsU(s.u.knots.data()),
      knotsV(s.v.knots.data()),
      cvs(s.cvs.data()),
      degreeU(s.u.degree),
      degreeV(s.v.degree),
      spansU(s.u.spans),
      spansV(s.v.spans),
      dim(s.rational < 0 ? s.dim + 1 : s.dim),
      stride(s.rational ? s.dim + 1 : s.dim),
      periodicU(s.u.form == ZQ_FORM_PERIODIC || s.u.form == ZQ_FORM_CLOSED),
      periodicV(s.v.form == ZQ_FORM_PERIODIC || s.v.form == ZQ_FORM_CLOSED) {}

// The degree must lie between 1 and kMaxDegree and the order must not exceed kMaxOrder, as the
// local arrays are sized by them. `out` is untouched when the answer is false.
bool evaluate(const SplineView& s, double t, int order, double* out, Side side) {
    if (s.spans < 1 || !std::isfinite(t)) return false;
    // The domain begins at knot degree - 1: for degree 3 and two spans it runs from `knots[2]` to
    // `knots[4]`.
    const double start = s.knots[s.degree - 1], end = s.knots[s.degree - 1 + s.spans];
    // Written as a negation so that knots that are not numbers fail too. It must come before the
    // wrapping, which divides by the length.
    if (!(start < end)) return false;
    if (s.periodic) t = intoPeriod(t, start, end);

    const int span = findSpan(s.knots, s.degree, s.spans, t, side);
    double basis[(kMaxOrder + 1) * (kMaxDegree + 1)];
    quickBasisDerivatives(s.knots, s.degree, span, t, order, basis);

    double sums[(kMaxOrder + 1) * 5];
    // Without a weight to divide out, the sums are already the result and go straight to the
    // caller.
    double* target = s.stride > s.dim ? sums : out;
    // Span i uses the control points i to i + degree.
    const double* cv = s.cvs + static_cast<size_t>(span) * s.stride;
    if (s.stride == 4)
        sumAnySpan<4>(s, cv, basis, order, target);
    else if (s.stride == 3)
        sumAnySpan<3>(s, cv, basis, order, target);
    else if (s.stride == 2)
        sumAnySpan<2>(s, cv, basis, order, target);
    else
        sumSpan<0>(s, cv, basis, order, target);
    if (s.stride > s.dim) divideByWeight(sums, order, s.dim, out);
    return true;
}

bool evaluate(const SurfaceView& s, double u, double v, int order, double* out, Side sideU, Side sideV) {
    if (s.spansU < 1 || s.spansV < 1 || !std::isfinite(u) || !std::isfinite(v)) return false;
    const double startU = s.knotsU[s.degreeU - 1], endU = s.knotsU[s.degreeU - 1 + s.spansU];
    const double startV = s.knotsV[s.degreeV - 1], endV = s.knotsV[s.degreeV - 1 + s.spansV];
    if (!(startU < endU) || !(startV < endV)) return false;
    if (s.periodicU) u = intoPeriod(u, startU, endU);
    if (s.periodicV) v = intoPeriod(v, startV, endV);

    const int spanU = findSpan(s.knotsU, s.degreeU, s.spansU, u, sideU);
    const int spanV = findSpan(s.knotsV, s.degreeV, s.spansV, v, sideV);
    // Three rows, for the value and two derivatives, so the order may be 2 at most.
    double nu[3 * (kMaxDegree + 1)], nv[3 * (kMaxDegree + 1)];
    quickBasisDerivatives(s.knotsU, s.degreeU, spanU, u, order, nu);
    quickBasisDerivatives(s.knotsV, s.degreeV, spanV, v, order, nv);

    // Skips `spanV` whole rows, then `spanU` points. With four cubic spans in u a row has 7
    // points, so spans 1 in u and 2 in v begin at point 2 * 7 + 1 = 15.
    const double* first = s.cvs + (static_cast<size_t>(spanV) * (s.spansU + s.degreeU) + spanU) * s.stride;
    double sums[6 * 5];
    double* target = s.stride > s.dim ? sums : out;
    if (s.stride == 4)
        sumPatch<4>(s, first, nu, nv, order, target);
    else if (s.stride == 3)
        sumPatch<3>(s, first, nu, nv, order, target);
    else
        sumPatch<0>(s, first, nu, nv, order, target);
    if (s.stride > s.dim) divideSurfaceByWeight(sums, order, s.dim, out);
    return true;
}

}  // namespace nurbs

using namespace nurbs;

namespace {

constexpr int kMaxDim = 5;

// The source moves on for a null output as well, so the outputs behind it still get their own
// derivative.
void copyOut(const double* from, int dim, std::initializer_list<double*> outputs) {
    for (double* output : outputs) {
        if (output)
            for (int c = 0; c < dim; ++c) output[c] = from[c];
        from += dim;
    }
}

int evalSpline(double t, const zq_spline* spline, int order, std::initializer_list<double*> outputs,
               Side side = Side::Right) {
    // The degree is tested before the view is built, because `evaluate` relies on it for its
    // arrays.
    if (!spline || spline->degree < 1 || spline->degree > kMaxDegree) return -1;
    const SplineView view(*spline);
    double values[(kMaxOrder + 1) * kMaxDim];
    if (!evaluate(view, t, order, values, side)) return -1;
    copyOut(values, view.dim, outputs);
    return 0;
}

/// The piece of a curve that holds t: the first that ends behind it, or at it when the side before t counts.
const zq_spline* pieceAt(const zq_ob* object, double t, Side side = Side::Right) {
    if (!object) return nullptr;
    if (object->kind == ZqKind::Spline) return static_cast<const zq_spline*>(object);
    if (object->kind != ZqKind::Curve) return nullptr;
    const zq_spline* first = static_cast<const zq_curve*>(object)->first;
    // The pieces form a ring, so the walk ends at the one whose next is the first. That last piece
    // is returned even if it does not hold t, which lets a curve continue beyond its end.
    const zq_spline* piece = first;
    // Pieces without spans are passed over. With pieces over 0 to 1 and 1 to 2, t = 1 belongs to
    // the second, or to the first when the left side counts.
    const auto holds = [&](const zq_spline& p) {
        return p.spans > 0 && (t < p.end() || (side == Side::Left && t == p.end()));
    };
    while (piece && piece->next != first && !holds(*piece)) piece = piece->next;
    return piece;
}

const zq_surface* surfaceOf(const zq_ob* object) {
    if (!object) return nullptr;
    if (object->kind == ZqKind::Surface) return static_cast<const zq_surface*>(object);
    // A face answers for its whole surface; its boundary plays no part. A null surface is caught
    // by `isEvaluable`.
    if (object->kind == ZqKind::Face) return static_cast<const zq_face*>(object)->surface;
    return nullptr;
}

bool isEvaluable(const zq_surface* surface) {
    return surface && surface->u.degree >= 1 && surface->v.degree >= 1 && surface->u.degree <= kMaxDegree &&
           surface->v.degree <= kMaxDegree;
}

int evalSurface(double u, double v, const zq_surface* surface, int order,
                std::initializer_list<double*> outputs) {
    if (!isEvaluable(surface)) return -1;
    const SurfaceView view(*surface);
    double values[6 * kMaxDim];
    if (!evaluate(view, u, v, order, values)) return -1;
    copyOut(values, view.dim, outputs);
    return 0;
}

}  // namespace

int zq_eval_bs_0(double t, const zq_spline* s, double* P) {
    return evalSpline(t, s, 0, {P});
}
int zq_eval_bs_1(double t, const zq_spline* s, double* P, double* P1) {
    return evalSpline(t, s, 1, {P, P1});
}
int zq_eval_bs_2(double t, const zq_spline* s, double* P, double* P1, double* P2) {
    return evalSpline(t, s, 2, {P, P1, P2});
}

int zq_eval1_0(double t, const zq_ob* o, double* P) {
    return evalSpline(t, pieceAt(o, t), 0, {P});
}
int zq_eval1_1(double t, const zq_ob* o, double* P, double* P1) {
    return evalSpline(t, pieceAt(o, t), 1, {P, P1});
}
int zq_eval1_2(double t, const zq_ob* o, double* P, double* P1, double* P2) {
    return evalSpline(t, pieceAt(o, t), 2, {P, P1, P2});
}
int zq_eval1_3(double t, const zq_ob* o, double* P, double* P1, double* P2, double* P3) {
    return evalSpline(t, pieceAt(o, t), 3, {P, P1, P2, P3});
}

// The side is needed twice: to choose the piece that ends at t, and to choose the span before a
// knot within it.
int zq_evalb1_0(double t, const zq_ob* o, double* P) {
    return evalSpline(t, pieceAt(o, t, Side::Left), 0, {P}, Side::Left);
}
int zq_evalb1_1(double t, const zq_ob* o, double* P, double* P1) {
    return evalSpline(t, pieceAt(o, t, Side::Left), 1, {P, P1}, Side::Left);
}
// A side of 0 counts as after.
int zq_eval1_0tk(double t, const zq_ob* o, int side, double* P, double* P1) {
    return side < 0 ? zq_evalb1_1(t, o, P, P1) : zq_eval1_1(t, o, P, P1);
}

int zq_eval_srf_0(double u, double v, const zq_surface* s, double* P) {
    return evalSurface(u, v, s, 0, {P});
}
int zq_eval2_0(double u, double v, const zq_ob* o, double* P) {
    return evalSurface(u, v, surfaceOf(o), 0, {P});
}
int zq_eval2_1(double u, double v, const zq_ob* o, double* P, double* Pu, double* Pv) {
    const zq_surface* surface = surfaceOf(o);
    // The bicubic evaluation goes first; where it declines, the general one decides, also about
    // the -1 for a null surface.
    if (surface && evaluateBicubic(*surface, u, v, P, Pu, Pv)) return 0;
    return evalSurface(u, v, surface, 1, {P, Pu, Pv});
}
int zq_eval2_2(double u, double v, const zq_ob* o, double* P, double* Pu, double* Pv, double* Puu,
               double* Puv, double* Pvv) {
    return evalSurface(u, v, surfaceOf(o), 2, {P, Pu, Pv, Puu, Puv, Pvv});
}
