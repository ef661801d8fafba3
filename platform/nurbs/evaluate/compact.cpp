/*
 * Holds splines and surfaces as plain values with their own knots and control points, and converts
 * them from and to records. The constructors copy a record's arrays, `toZQ` builds a new record
 * from them, and `view` lends them to code that only reads. Control points with weights are stored
 * multiplied by them, so knots can be inserted as for plain points, while boxes need a division.
 * The free functions count spans and evaluate records directly.
 */
#include "nurbs/evaluate/compact.h"

#include <algorithm>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/tolerances.h"

namespace qxZQ {
namespace {

// Span i runs from knots[degree - 1 + i] to knots[degree + i]. For degree 3 and knots 0 0 0 1 1 2
// 2 2, the three spans are 1, 0 and 1 long, so 2 count.
int countSpans(const std::vector<double>& knots, int degree, int spans) {
    int count = 0;
    for (int i = 0; i < spans; ++i) count += knots[degree + i] - knots[degree + i - 1] > ZQ_tol_knot;
    return count;
}

/// The weight counts as a plain coordinate where the record says so.
int plainDim(int dim, int rational) {
    // A record of dimension 3 with a negative `rational` becomes a plain one of dimension 4, and
    // `toZQ` builds it as such: the sign isn't kept.
    return rational < 0 ? dim + 1 : dim;
}

}  // namespace

zqCompactSpline::zqCompactSpline(const zq_spline* s) {
    if (!s) return;
    deg = s->degree, span = s->spans, dim = plainDim(s->dim, s->rational), form = s->form,
    rat = s->rational > 0;
    knots = s->knots;
    cvs = s->cvs;
}

void zqCompactSpline::initialize(int degree, int spans, int dimension, int newForm, bool rational) {
    deg = degree, span = spans, dim = dimension, form = newForm, rat = rational;
    // The knots are all 0 until the caller fills them. Negative sizes give empty arrays.
    knots.assign(std::max(0, span + 2 * deg - 1), 0.0);
    cvs.assign(static_cast<size_t>(std::max(0, getNumCVs())) * dimh(), 0.0);
}

zq_spline* zqCompactSpline::toZQ() const {
    zq_spline* s = zq_bld_bs(dim, nullptr, nullptr, 0, deg, span, rat, form);
    // The builder makes the record without knots or points; they are copied in here. If it gives
    // null, so does this.
    if (s) s->knots = knots, s->cvs = cvs;
    return s;
}

void zqCompactSpline::getDomain(double& start, double& end) const {
    start = knots.empty() ? 0 : spanKnot(0);
    end = knots.empty() ? 0 : spanKnot(span);
}

bool zqCompactSpline::getBoundingBox(double* min, double* max) const {
    if (cvs.empty() || !min || !max) return false;
    for (int i = 0; i < getNumCVs(); ++i)
        for (int c = 0; c < dim; ++c) {
            // The box is around the control points, so it may be larger than the curve. `min` and
            // `max` need room for `dim` doubles.
            const double x = rat ? CV(i)[c] / CV(i)[dim] : CV(i)[c];
            min[c] = i ? std::min(min[c], x) : x;
            max[c] = i ? std::max(max[c], x) : x;
        }
    return true;
}

void zqCompactSpline::insertKnots(const std::vector<double>& values) {
    nurbs::Polygon p{deg, span, dimh(), knots, cvs};
    std::vector<double> inside;
    // Values on or outside the ends are dropped, and so are those that would bring a knot above
    // multiplicity `deg`, counting the ones accepted in this call. With degree 3 and a knot at 1
    // already there once, three more values of 1 add two.
    for (const double t : values)
        if (t > p.start() && t < p.end() &&
            std::count(knots.begin(), knots.end(), t) + std::count(inside.begin(), inside.end(), t) < deg)
            inside.push_back(t);
    if (form == ZQ_FORM_PERIODIC)
        nurbs::insertKnotsPeriodic(p, inside);
    else
        nurbs::insertKnots(p, inside);
    span = p.spans;
    knots.swap(p.knots);
    cvs.swap(p.cvs);
}

// True if the weights are needed and stay. False if there were none, or if they all agreed with
// the first one within the tolerance and have been divided out.
bool zqCompactSpline::setReallyRational(double tolerance) {
    if (!rat) return false;
    const double weight = cvs.empty() ? 1 : CV(0)[dim];
    // Written this way round, a weight that isn't a number counts as different.
    for (int i = 0; i < getNumCVs(); ++i)
        if (!(std::abs(CV(i)[dim] - weight) <= tolerance)) return true;
    if (weight == 0) return true;
    std::vector<double> plain;
    // Each point is divided by its own weight, so (4, 6, 2) with weight 2 becomes (2, 3, 1). `rat`
    // has to change along with the array, for it tells readers whether a weight follows the
    // coordinates.
    for (int i = 0; i < getNumCVs(); ++i)
        for (int c = 0; c < dim; ++c) plain.push_back(CV(i)[c] / CV(i)[dim]);
    cvs.swap(plain);
    return rat = false;
}

nurbs::SplineView zqCompactSpline::view() const {
    nurbs::SplineView v;
    // The view points into the vectors, so it must not be used after the spline is gone or its
    // arrays have been replaced, as `insertKnots` does.
    v.knots = knots.data(), v.cvs = cvs.data();
    v.degree = deg, v.spans = span, v.dim = dim, v.stride = dimh();
    v.periodic = form == ZQ_FORM_PERIODIC;
    return v;
}

zqCompactSurface::zqCompactSurface(const zq_surface* s) {
    if (!s) return;
    degu = s->u.degree, degv = s->v.degree, spanu = s->u.spans, spanv = s->v.spans;
    dim = plainDim(s->dim, s->rational), formu = s->u.form, formv = s->v.form, rat = s->rational > 0;
    knotsu = s->u.knots, knotsv = s->v.knots;
    cvs = s->cvs;
}

void zqCompactSurface::initialize(int degreeU, int degreeV, int spansU, int spansV, int dimension,
                                  int newFormU, int newFormV, bool rational) {
    degu = degreeU, degv = degreeV, spanu = spansU, spanv = spansV;
    dim = dimension, formu = newFormU, formv = newFormV, rat = rational;
    knotsu.assign(std::max(0, spanu + 2 * degu - 1), 0.0);
    knotsv.assign(std::max(0, spanv + 2 * degv - 1), 0.0);
    cvs.assign(static_cast<size_t>(std::max(0, getNumUCVs())) * std::max(0, getNumVCVs()) * dimh(), 0.0);
}

zq_surface* zqCompactSurface::toZQ() const {
    zq_surface* s = zq_bld_srf(dim, degu, degv, spanu, spanv, rat, formu, formv);
    if (s) s->u.knots = knotsu, s->v.knots = knotsv, s->cvs = cvs;
    return s;
}

void zqCompactSurface::getUDomain(double& start, double& end) const {
    // The first degu - 1 knots lie before the domain: for degree 3 and 2 spans it runs from
    // knotsu[2] to knotsu[4].
    start = knotsu.empty() ? 0 : knotsu[degu - 1];
    end = knotsu.empty() ? 0 : knotsu[degu - 1 + spanu];
}

void zqCompactSurface::getVDomain(double& start, double& end) const {
    start = knotsv.empty() ? 0 : knotsv[degv - 1];
    end = knotsv.empty() ? 0 : knotsv[degv - 1 + spanv];
}

nurbs::SurfaceView zqCompactSurface::view() const {
    nurbs::SurfaceView v;
    v.knotsU = knotsu.data(), v.knotsV = knotsv.data(), v.cvs = cvs.data();
    v.degreeU = degu, v.degreeV = degv, v.spansU = spanu, v.spansV = spanv, v.dim = dim, v.stride = dimh();
    v.periodicU = formu == ZQ_FORM_PERIODIC, v.periodicV = formv == ZQ_FORM_PERIODIC;
    return v;
}

int numNonTrivialSpans(const zqCompactSpline& s) {
    return countSpans(s.knots, s.deg, s.span);
}
int numNonTrivialUSpans(const zqCompactSurface& s) {
    return countSpans(s.knotsu, s.degu, s.spanu);
}
int numNonTrivialVSpans(const zqCompactSurface& s) {
    return countSpans(s.knotsv, s.degv, s.spanv);
}

bool evaluate(const zq_spline* spline, double t, double* point, double* derivative) {
    return zq_eval_bs_1(t, spline, point, derivative) == 0;
}

bool evaluate(const zq_spline* uvSpline, double t, const zq_surface* surface, double* point,
              double* derivative) {
    double uv[5], duv[5], pu[5], pv[5];
    // The curve has to give at least u and v. Where it fails, the surface isn't evaluated and
    // `point` stays as it was.
    if (!surface || zq_eval_bs_1(t, uvSpline, uv, duv) != 0 || uvSpline->dim < 2) return false;
    if (zq_eval2_1(uv[0], uv[1], surface, point, pu, pv) != 0) return false;
    // The chain rule: if the curve moves by (2, 0) in u and v, the result is twice the derivative
    // in u.
    if (derivative)
        for (int c = 0; c < surface->dim; ++c) derivative[c] = duv[0] * pu[c] + duv[1] * pv[c];
    return true;
}

}  // namespace qxZQ
