/*
 * Checks the numbers of a spline and builds a kernel spline from them, given either the knots of
 * its edit points or a whole knot vector. check() gives the first error and has to come before
 * make(), which indexes points and knots without testing them. Both ways of making a spline end in
 * finish(), which merges close knots, drops excess ones and finds the form. The kernel's knots
 * leave out the first and the last of the whole vector, so there are spans + 2 * degree - 1 of
 * them.
 */
#include "api/curves/numbers.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "base/finite.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/knots/spline_knots.h"
#include "vorel/VoCurve.h"

namespace api {

namespace {

/// Knots this close to the one before are the same knot.
void shareKnots(std::vector<double>& knots) {
    // Each knot is compared with the one before as it is after merging, so a run can't drift: with
    // a tolerance of 1, the knots 0, 0.6, 1.2 become 0, 0, 1.2.
    for (size_t i = 1; i < knots.size(); ++i)
        if (knots[i] - knots[i - 1] <= ZQ_tol_knot) knots[i] = knots[i - 1];
}

zq_spline* finish(zq_spline* spline, std::vector<double> knots) {
    shareKnots(knots);
    spline->knots = std::move(knots);
    MC_remove_excess_knots_rel(spline);
    // The form is found only when the final knots are in place, and the box goes last so that none
    // is kept from before.
    zq_set_form_bs(spline);
    zq_boxdel(spline);
    return spline;
}

}  // namespace

ZqForm kernelForm(curveFormType form) {
    return form == kPeriodic ? ZQ_FORM_PERIODIC : form == kClosed ? ZQ_FORM_CLOSED : ZQ_FORM_OPEN;
}

bool equivalentPoint4(const double* a, const double* b) {
    // The weight counts as a fourth coordinate, so one place with two clearly different weights
    // isn't the same point. Squares are compared to spare the root.
    return zq_v_dist2(a, b, 4) < ZQ_tol_dist * ZQ_tol_dist;
}

bool areAscending(const double* knots, int count) {
    // The test is negated so that a knot that is no number fails too. Knots in ascending order lie
    // between the two ends, so only these have to be tested for being finite.
    for (int i = 1; i < count; ++i)
        if (!(knots[i] >= knots[i - 1])) return false;
    return std::isfinite(knots[0]) && std::isfinite(knots[count - 1]);
}

bool isSound(const double point[4]) {
    return point[3] > ZQ_tol_dist && qx::arePlaces(std::span(point, 4));
}
bool areSound(std::span<const double[4]> points) {
    return std::ranges::all_of(points, isSound);
}

bool haveOpenEnds(const double* knots, int count) {
    return knots[1] - knots[0] > ZQ_tol_knot && knots[count - 1] - knots[count - 2] > ZQ_tol_knot;
}

std::vector<double> allKnots(const double* editKnots, int degree, int spans, bool periodic) {
    const double period = editKnots[spans] - editKnots[0];
    std::vector<double> knots;
    // For degree 3 and edit knots 0, 1, 2, 3, i runs from -2 to 5. Clamped, that gives 0, 0, 0, 1,
    // 2, 3, 3, 3; periodic, with a period of 3, it gives -2, -1, 0, 1, 2, 3, 4, 5.
    for (int i = 1 - degree; i < spans + degree; ++i) {
        const int inside = std::clamp(i, 0, spans);
        if (inside == i || !periodic)
            knots.push_back(editKnots[inside]);
        else
            knots.push_back(i < 0 ? editKnots[i + spans] - period : editKnots[i - spans] + period);
    }
    shareKnots(knots);
    return knots;
}

// ---- By edit points

int SplineNumbers::check(const Errors& errors) const {
    if (!knots || !points) return errors.missing;
    // This leaves at least one span, and the next test ties the number of knots to it, so the
    // later tests can read both ends of both arrays.
    if (degree < 0 || pointCount <= (form == kPeriodic ? 0 : degree)) return errors.spans;
    const int n = spans();
    if (knotCount != n + 1) return errors.knotCount;
    if (!areAscending(knots, knotCount)) return errors.descending;
    const std::span<const double[4]> rows(points, pointCount);
    const auto isFlat = [](const double* P) { return std::abs(P[2]) <= ZQ_tol_dist; };
    if (errors.outOfPlane && !std::ranges::all_of(rows, isFlat)) return errors.outOfPlane;
    if (!haveOpenEnds(knots, knotCount)) return errors.emptyEnds;
    switch (form) {
        case kOpen:
            break;
        case kClosed:
            if (!equivalentPoint4(points[0], points[pointCount - 1])) return errors.open;
            break;
        case kPeriodic:
            if (n < 3) return errors.fewSpans;
            // allKnots() reaches degree - 1 knots past each end and wraps around once, so a higher
            // degree would index outside the edit knots.
            if (degree > n) return errors.highDegree;
            break;
        default:
            return errors.form;
    }
    return areSound(rows) ? 0 : errors.weight;
}

zq_spline* SplineNumbers::make() const {
    // Each vertex has four numbers, the weight last. A periodic cubic of 5 points has 5 spans and
    // 8 vertices, which take points 0 to 4 and then 0 to 2.
    zq_spline* spline = zq_bld_bs(3, nullptr, nullptr, 0, degree, spans(), 1, kernelForm(form));
    if (!spline) return nullptr;
    // A periodic spline begins once more at its end.
    for (int i = 0; i < spline->cvCount(); ++i) std::copy_n(points[i % pointCount], 4, spline->cv(i));
    return finish(spline, allKnots(knots, degree, spans(), form == kPeriodic));
}

// ---- By all knots

int FullSplineNumbers::check() const {
    if (!knots || !points) return 14016;
    if (degree < 0 || pointCount <= degree) return 14017;
    const int n = pointCount - degree, last = pointCount + degree;
    if (!areAscending(knots, last + 1)) return 14018;

    const auto step = [this](int i) { return knots[i + 1] - knots[i]; };
    switch (form) {
        case kClosed:
        case kOpen:
            // Clamped ends have degree + 1 equal knots. A cubic of 4 points has 8 knots, of which
            // steps 0 to 2 and 4 to 6 have to be empty.
            for (int i = 0; i < degree; ++i)
                if (step(i) > ZQ_tol_knot || step(last - 1 - i) > ZQ_tol_knot) return 14019;
            if (form == kClosed && !equivalentPoint4(points[0], points[pointCount - 1])) return 14022;
            break;
        case kPeriodic:
            // The steps have to repeat after n of them. The last one compared is n + 2 * degree -
            // 1, which is the last step of the vector.
            for (int i = 0; i < 2 * degree; ++i)
                if (std::abs(step(n + i) - step(i)) > ZQ_tol_knot) return 14020;
            if (n < 3) return 14023;
            if (degree > n) return 14024;
            // The last points of a periodic spline are its first ones again, as many as the
            // degree.
            for (int i = 0; i < degree; ++i)
                if (!equivalentPoint4(points[i], points[n + i])) return 14025;
            break;
        default:
            return 14021;
    }
    return areSound({points, static_cast<size_t>(pointCount)}) ? 0 : 14027;
}

zq_spline* FullSplineNumbers::make() const {
    const int n = pointCount - degree;
    zq_spline* spline = zq_bld_bs(3, nullptr, nullptr, 0, degree, n, 1, kernelForm(form));
    if (!spline) return nullptr;
    std::copy_n(points[0], 4 * pointCount, spline->cvs.data());
    // The range starts at the second knot and stops before the last, which gives the n + 2 *
    // degree - 1 knots that the kernel keeps.
    return finish(spline, std::vector<double>(knots + 1, knots + pointCount + degree));
}

}  // namespace api

void vo_RealKnotVector(curveFormType form, int degree, int, int numKnots, double* knots) {
    if (!knots || numKnots < 3) return;
    const int spans = numKnots - 2 * degree - 1, last = numKnots - 1;
    // A periodic vector takes its outer steps from one period further in. With degree 3 and 12
    // knots there are 5 spans, so both the first step and the last copy the step from knot 5 to
    // knot 6. Otherwise the outer knots just repeat their neighbours.
    const bool repeats = form == kPeriodic && degree > 0 && spans > 0;
    knots[0] = knots[1] - (repeats ? knots[spans + 1] - knots[spans] : 0);
    knots[last] = knots[last - 1] + (repeats ? knots[2 * degree] - knots[2 * degree - 1] : 0);
}
