/*
 * Moves the knot of one edit point in two stages. The constructor plans the move against the
 * spline's knots and keeps an error number and the final parameter, which is snapped to a
 * neighbour where the two join. make() only writes that parameter, so it needs an error of 0 and a
 * spline with the same layout of knots.
 */
#include "api/curves/knot_moves.h"

#include <algorithm>
#include <cmath>

#include "nurbs/numbers/tolerances.h"

namespace api {

namespace {

int multiplicity(const std::vector<double>& knots, double t) {
    return static_cast<int>(
        std::ranges::count_if(knots, [t](double k) { return std::abs(k - t) <= ZQ_tol_knot; }));
}

}  // namespace

// plan() reads m_place and m_t and may change m_t, so m_error has to stay the last of the three
// members.
KnotMove::KnotMove(const zq_spline& spline, int editPoint, double t)
    : m_place(spline.degree - 1 + editPoint), m_t(t), m_error(plan(spline, editPoint)) {}

int KnotMove::plan(const zq_spline& spline, int editPoint) {
    const std::vector<double>& knots = spline.knots;
    const int last = spline.spans;
    const double knot = knots[m_place];
    // A line's ends have no neighbour outside.
    const bool hasPrevious = m_place > 0, hasNext = m_place + 1 < static_cast<int>(knots.size());
    const double previous = hasPrevious ? knots[m_place - 1] : -HUGE_VAL;
    const double next = hasNext ? knots[m_place + 1] : HUGE_VAL;
    const bool reachesPrevious = m_t - previous < ZQ_tol_knot, reachesNext = next - m_t < ZQ_tol_knot;

    if (spline.degree == 1) {
        if (editPoint > 0 && reachesPrevious) return 18016;
        return editPoint < last && reachesNext ? 18017 : 0;
    }
    if (m_t < previous || m_t > next) return 18018;
    // The first and the last span may not become empty, from whichever of their two edit points
    // the move comes.
    if ((editPoint == 0 || editPoint == last - 1) && reachesNext) return 18019;
    if ((editPoint == 1 || editPoint == last) && reachesPrevious) return 18019;

    const bool withPrevious = knot - previous <= ZQ_tol_knot, withNext = next - knot <= ZQ_tol_knot;
    if (withPrevious && withNext) return 18020;
    if (withPrevious && reachesPrevious) return 18021;
    if (withNext && reachesNext) return 18023;
    if (reachesNext) {
        m_t = next;
        // The count is taken before the move, and the moved knot adds one: in a cubic, two knots
        // at next may become three, but three already there refuse another.
        return multiplicity(knots, next) < spline.degree ? 0 : withPrevious ? 18022 : 18025;
    }
    if (reachesPrevious) {
        m_t = previous;
        return multiplicity(knots, previous) < spline.degree ? 0 : withNext ? 18024 : 18026;
    }
    return 0;
}

void KnotMove::make(zq_spline& spline) const {
    std::vector<double>& knots = spline.knots;
    if (spline.form != ZQ_FORM_PERIODIC) {
        knots[m_place] = m_t;
        return;
    }
    // The knot of every period
    const double period = spline.end() - spline.start();
    // In a periodic cubic with 5 spans, edit point 5 has place 7, so knot 2 gets m_t - period and
    // knot 7 gets m_t.
    const int first = m_place % spline.spans;
    for (int i = first; i < static_cast<int>(knots.size()); i += spline.spans)
        knots[i] = m_t + (i - m_place) / spline.spans * period;
}

}  // namespace api
