/*
 * Measures how splines' knots are spaced and repairs them in place. Removals work on a Polygon
 * taken from the spline and note which points go; setPolygon puts the outcome back, and
 * pointsRemoved follows with those points. hasRoom admits splines whose array sizes fit even if
 * their knots or weights are damaged, while isSound guards functions that need a usable one.
 * MC_verify_spline chains the repairs in the order they depend on each other.
 */
#include "shapes/knots/spline_knots.h"

#include <algorithm>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/node_store.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/rebuild/curve_rebuild.h"
#include "shapes/weights.h"

using nurbs::Polygon;

namespace {

/// Finer than this no knots are told apart.
constexpr double kLeastKnotTolerance = 1e-10;

// Looks at the degree, the number of spans and the array sizes alone. Falling knots or bad weights
// pass, so that the repairs can get at them.
bool hasRoom(const zq_spline* s) {
    return s && s->degree >= 1 && s->degree <= nurbs::kMaxDegree && s->spans >= 1 &&
           s->knots.size() == static_cast<size_t>(s->knotCount()) &&
           s->cvs.size() == static_cast<size_t>(s->cvCount()) * s->stride();
}

}  // namespace

int MC_query_knot_uniform(const zq_spline* spline) {
    if (!nurbs::isSound(spline)) return 0;
    const double even = (spline->end() - spline->start()) / spline->spans;
    // From the first to the last knot of the domain; the degree - 1 knots outside at either end
    // don't count.
    const double* knot = spline->knots.data() + spline->degree - 1;
    for (int i = 1; i <= spline->spans; ++i)
        if (std::abs(knot[i] - knot[i - 1] - even) > std::max(ZQ_tol_knot, 1e-9 * even)) return 0;
    return 1;
}

int MS_knot_start_multiplicity(const zq_cnode* node, double tolerance) {
    if (!node || !node->knot) return 0;
    int count = 1;
    for (; node->next && node->next->knot && std::abs(*node->next->knot - *node->knot) < tolerance; ++count)
        node = node->next;
    return count;
}

double MC_snap_to_knot(const zq_spline* spline, double t, double relativeTolerance) {
    if (!nurbs::isSound(spline)) return t;
    return snapToKnot(spline->knots, spline->start(), spline->end(), t, relativeTolerance);
}

// With knots from 0 to 10 and a relative tolerance of 0.001, whatever lies within 0.01 of a knot
// moves onto it. Where both neighbours are near enough, the lower one wins.
double snapToKnot(const std::vector<double>& knots, double start, double end, double t,
                  double relativeTolerance) {
    // Written as a negation so that NaN ends here too and comes back as it is. Past both checks t
    // lies strictly inside the domain, so there is a knot on either side and above[-1] can be
    // read.
    if (!(t > start)) return std::isnan(t) ? t : start;
    if (t >= end) return end;
    const double tolerance = relativeTolerance * std::max(std::abs(knots.front()), std::abs(knots.back()));
    const auto above = std::lower_bound(knots.begin(), knots.end(), t);
    if (*above == t) return t;
    if (t - above[-1] <= tolerance) return above[-1];
    return *above - t <= tolerance ? *above : t;
}

// Repairs

namespace {

/// The polygon's points that lie at one knot, of which all but `degree` copies have to go.
class ExcessRemoval {
 public:
    ExcessRemoval(Polygon& polygon, double tolerance) : m_p(polygon), m_tolerance(tolerance) {}

    /// Answers the points that went, in the order they did.
    std::vector<int> run() {
        // Each pass takes one group of knots, chained by gaps within the tolerance, gives them one
        // value and removes copies until `degree` are left. The last span is never removed, even
        // if copies in excess remain.
        for (size_t i = 0; i < m_p.knots.size();) {
            size_t end = i + 1;
            while (end < m_p.knots.size() && m_p.knots[end] - m_p.knots[end - 1] <= m_tolerance) ++end;
            // The ends of the domain keep their value.
            const bool isEnd = end == m_p.knots.size();
            std::fill(m_p.knots.begin() + i, m_p.knots.begin() + end, m_p.knots[isEnd ? end - 1 : i]);
            while (end - i > static_cast<size_t>(m_p.degree) && m_p.spans > 1) {
                remove(pointToGo(static_cast<int>(i), static_cast<int>(end)), static_cast<int>(i));
                --end;
            }
            i = end;
        }
        return m_gone;
    }

 private:
    // Point i depends on the knots i to i + degree - 1, so it lies at the knot when all of these
    // do. With degree 2 and knots 0 0 1 1 1 2 2, the group at 1 runs from 2 to 5, and points 2 and
    // 3 lie there.
    int pointToGo(int from, int end) const {
        const int first = from, last = end - m_p.degree;  // all these lie at the knot
        if (from == 0) return first;                      // behind the start the last one counts
        if (end == static_cast<int>(m_p.knots.size())) return last;
        int nearest = first;
        double least = HUGE_VAL;
        for (int i = first; i < last; ++i) {
            const double distance = zq_v_dist2(m_p.cv(i), m_p.cv(i + 1), m_p.size);
            if (distance < least) least = distance, nearest = i;
        }
        return nearest;
    }

    // One point, one knot and one span go together, which keeps the sizes in step. The index noted
    // is the one at this moment: 2 followed by 2 means the points that were first numbered 2 and
    // 3.
    void remove(int point, int knot) {
        const auto at = m_p.cvs.begin() + static_cast<std::ptrdiff_t>(point) * m_p.size;
        m_p.cvs.erase(at, at + m_p.size);
        m_p.knots.erase(m_p.knots.begin() + knot);
        --m_p.spans;
        m_gone.push_back(point);
    }

    Polygon& m_p;
    const double m_tolerance;
    std::vector<int> m_gone;
};

// Knots and multiplicities are read from a polygon taken beforehand, because each insertion
// changes the spline's own list.
void raiseMultipleKnots(zq_spline* spline, double tolerance) {
    if (!nurbs::isSound(spline)) return;
    const Polygon before = nurbs::polygonOf(*spline);
    for (const double t : nurbs::innerKnots(before, tolerance))
        if (nurbs::multiplicity(before, t, tolerance) > 1)
            zq_bs_add_kn_eps(t, spline->degree, spline, tolerance);
}

// The indices in `gone` each count from the state the removal before left, so they are passed on
// singly and in order.
void put(zq_spline& spline, Polygon&& polygon, const std::vector<int>& gone) {
    nurbs::setPolygon(spline, std::move(polygon));
    for (const int point : gone) nurbs::pointsRemoved(spline, point, 1);
}

}  // namespace

int MC_remove_excess_knots(zq_spline* spline, double tolerance) {
    if (!hasRoom(spline) || !std::is_sorted(spline->knots.begin(), spline->knots.end())) return 0;
    Polygon p = nurbs::polygonOf(*spline);
    const std::vector<int> gone = ExcessRemoval(p, tolerance).run();
    // Merging may have pulled the whole domain into one knot. The spline hasn't been touched yet
    // and stays as it is.
    if (!(p.end() > p.start())) return 0;
    // Nothing had to go, but knots within the tolerance still take one value, although the answer
    // is 0.
    if (gone.empty()) {
        std::ranges::copy(p.knots, spline->knots.begin());  // nodes look at them where they are
        zq_bsp_end_kn(spline);
        return 0;
    }
    // Once its ends are clamped the spline has other knots and points, so the first removal no
    // longer fits and is done again on a new polygon.
    if (spline->form == ZQ_FORM_PERIODIC) {
        zq_bs_mek(spline);
        p = nurbs::polygonOf(*spline);
        // std::move only makes a reference here. The removal still works on p, and setPolygon
        // takes it over after both arguments are ready.
        put(*spline, std::move(p), ExcessRemoval(p, tolerance).run());
        return 1;
    }
    put(*spline, std::move(p), gone);
    return 1;
}

int MC_remove_excess_knots_rel(zq_spline* spline) {
    if (!hasRoom(spline)) return 0;
    // Five spans over a domain of length 10 have a mean of 2, which makes the tolerance 2e-6.
    const double mean = (spline->end() - spline->start()) / spline->spans;
    return MC_remove_excess_knots(spline, std::max(kLeastKnotTolerance, 1e-6 * mean));
}

int MC_fix_end_multiplicity(zq_spline* spline, bool collapse) {
    if (!nurbs::isSound(spline) || spline->degree < 2 || spline->form == ZQ_FORM_PERIODIC) return 0;
    const int degree = spline->degree;
    auto& knots = spline->knots;
    // Compared exactly: end knots that differ by rounding count as not yet multiple, and more
    // copies than the degree aren't right either.
    const auto isRight = [&](double end) { return std::count(knots.begin(), knots.end(), end) == degree; };
    if (isRight(spline->start()) && isRight(spline->end())) return 0;
    if (collapse) {
        // The outermost knots win, so the domain can grow: with degree 3 and first knots -2, -1, 0
        // it starts at -2 afterwards.
        std::fill_n(knots.begin(), degree, knots.front());
        std::fill_n(knots.end() - degree, degree, knots.back());
    }
    return zq_bs_mek(spline) == 0;
}

int MC_normalise_knot_multiplicities(zq_spline* spline) {
    // The answer tells of removals alone; knots that were only raised to the degree leave it at 0.
    const int changed = MC_remove_excess_knots(spline, ZQ_tol_knot);
    raiseMultipleKnots(spline, ZQ_tol_knot);
    return changed;
}

// 0 1 2 1.5 1.5 3 becomes 0 1 2 2.5 2.5 3. Later knots are compared with the ones already moved,
// so the list never falls afterwards.
void mirrorFallenKnots(std::vector<double>& knots) {
    for (size_t i = 1; i < knots.size(); ++i) {
        const double fallen = knots[i], mirrored = 2 * knots[i - 1] - fallen;
        if (!(fallen < knots[i - 1])) continue;
        for (size_t j = i; j < knots.size() && knots[j] == fallen; ++j) knots[j] = mirrored;
    }
}

// The order matters: removing excess knots refuses an unsorted list and a domain without length,
// so both are put right before it. Even spans get the length 1, from the old start on.
void MC_verify_spline(zq_spline* spline) {
    if (!hasRoom(spline)) return;
    mirrorFallenKnots(spline->knots);
    if (!(spline->end() > spline->start()))
        zq_set_bs_unif_kn(spline->start(), spline->start() + spline->spans, spline);
    MC_fix_weights(spline, false, kLeastWeight);
    MC_remove_excess_knots(spline, kLeastKnotTolerance);
    zq_boxdel(spline);
}

namespace {

/// What is left of a spline without its copies of knots, and the points that went with them.
struct Reduced {
    Polygon polygon;
    std::vector<int> gone;

    /// Where a weight falls to 0, the curve runs to infinity.
    bool isFinite(const zq_spline& from) const {
        for (int i = 0; from.rational && i < polygon.cvCount(); ++i)
            if (!(polygon.cv(i)[from.dim] > 0)) return false;
        return true;
    }
    void moveTo(zq_spline& spline) {
        nurbs::setPolygon(spline, std::move(polygon));
        nurbs::pointsRemoved(spline, gone);
    }
};
// The spline is only read. The removal happens in a polygon of its own, so the caller can still
// turn the outcome down.
Reduced withoutMultiples(const zq_spline& spline, double tolerance) {
    const nurbs::RemovalBound bound(spline.cvs, {spline.dim, spline.stride(), spline.rational > 0},
                                    tolerance);
    Reduced result{nurbs::polygonOf(spline), {}};
    bound.enter(result.polygon);
    result.gone = nurbs::removeMultiples(result.polygon, spline.form == ZQ_FORM_PERIODIC, bound.allowed());
    bound.leave(result.polygon);
    return result;
}

/// How far two splines over the same parameters are apart at most, looked at in the first one's spans.
double farthestApart(const zq_spline& a, const zq_spline& b) {
    // Samples sit in the middle of equal parts of a span, never on a knot: for degree 3 at 1/12,
    // 3/12 and so on to 11/12. Empty spans are left out.
    const int inSpan = 2 * a.degree;
    double most = 0, P[5], Q[5];
    for (int i = a.degree; i < a.degree + a.spans; ++i)
        for (int k = 0; k < inSpan && a.knots[i] > a.knots[i - 1]; ++k) {
            const double t = std::lerp(a.knots[i - 1], a.knots[i], (k + 0.5) / inSpan);
            zq_eval_bs_0(t, &a, P), zq_eval_bs_0(t, &b, Q);
            most = std::max(most, zq_v_dist(P, Q, a.dim));
        }
    return most;
}

}  // namespace

void MC_remove_redundant_knots(zq_spline* spline, double tolerance) {
    if (!nurbs::isSound(spline)) return;
    const zq_mmbox* box = zq_box(spline);
    const double size = zq_v_dist(box->min, box->max, std::min(spline->dim, 4));
    // A spline of size 0.01 with a tolerance of 0.001 is held to 0.00001, but never to less than
    // 1e-10.
    Reduced reduced = withoutMultiples(*spline, std::max(1e-10, size < 1 ? tolerance * size : tolerance));
    if (!reduced.gone.empty() && reduced.isFinite(*spline)) reduced.moveTo(*spline);
}

bool MC_remove_multiple_knots(zq_spline* spline) {
    if (!nurbs::isSound(spline)) return false;
    // A boundless tolerance lets every copy go. What the shape loses by it is judged below.
    Reduced reduced = withoutMultiples(*spline, HUGE_VAL);
    if (reduced.gone.empty()) return true;

    // Copies that the shape doesn't need leave it exact, weights and all. Where it has to change, one removal after the other
    // throws curves of a high degree far off; the nearest curve on the knots that stay doesn't go anywhere.
    const ZqOwned<zq_spline> asRemoved(zq_bs_copy(spline)), nearest(MC_remove_multiknots(spline, true));
    // Gives the nearest curve a weight for each point as well, so that its array can match the
    // reduced one in size.
    if (spline->rational && nearest) MC_make_rational(nearest.get());
    const bool fits = nearest && nearest->cvs.size() == reduced.polygon.cvs.size();
    const bool isFinite = reduced.isFinite(*spline);
    if (!isFinite && !fits) return false;
    nurbs::setPolygon(*asRemoved, Polygon(reduced.polygon));
    // The nearest curve has to be strictly closer, so an exact removal is kept. Where removal led
    // to a weight of 0 or less, the nearest curve is taken without comparing.
    if (fits && (!isFinite || farthestApart(*spline, *nearest) < farthestApart(*spline, *asRemoved)))
        reduced.polygon = nurbs::polygonOf(*nearest);
    // `gone` holds for either polygon, since both have the same number of points.
    reduced.moveTo(*spline);
    return true;
}

void MC_fill_multiple_knots(zq_spline* spline) {
    raiseMultipleKnots(spline, 0);
}

int MC_split_spans_in_half(zq_spline* spline) {
    if (!nurbs::isSound(spline)) return 0;
    constexpr double kShortSpan = 1e-4;  // half of one isn't worth a knot
    // A copy of the domain's knots, because each insertion changes the spline's list while the
    // loop runs.
    const std::vector<double> knots(spline->knots.begin() + spline->degree - 1,
                                    spline->knots.end() - spline->degree + 1);
    int added = 0;
    for (size_t i = 1; i < knots.size(); ++i) {
        const double half = (knots[i] - knots[i - 1]) / 2;
        if (half > kShortSpan && zq_bs_add_kn(knots[i - 1] + half, 1, spline) == 0) ++added;
    }
    return added;
}

// `before` is the neighbour's old value and `moved` the sum of all shifts so far, so gaps are
// judged as they were. With degree 2, knots 0 0 0.001 1 1 and a share of 0.01, the result is 0 0
// 0.011 1.01 1.01.
void MC_spread_knots(zq_spline* spline, double share, bool multiple) {
    if (!hasRoom(spline)) return;
    auto& knots = spline->knots;
    const double least = std::max(kLeastKnotTolerance, share * (knots.back() - knots.front()));
    const int firstInside = spline->degree, end = firstInside + spline->spans;
    double before = knots[0], moved = 0;
    for (int i = 1; i < spline->knotCount(); ++i) {
        const double knot = knots[i];
        // Equal knots stay together unless `multiple` is set. Even then the copies outside the
        // domain stay on its ends.
        const bool isOwn = knot != before || (multiple && i >= firstInside && i < end);
        if (isOwn && std::abs(knot - before) < least) moved += least;
        knots[i] = knot + moved;
        before = knot;
    }
    if (spline->form == ZQ_FORM_PERIODIC) zq_bsp_end_kn(spline);
    zq_boxdel(spline);
}

void MC_reparam_and_spread_knots(zq_spline* spline, double share, bool always) {
    if (!hasRoom(spline)) return;
    // Stretches the domain to run from 0 to the number of spans. This comes first, as the share is
    // taken of the new range.
    if (always || spline->end() - spline->start() < spline->spans) zq_bs_chv_ln(spline, 0, spline->spans);
    MC_spread_knots(spline, share);
}

void MC_snap_uv_cvs_to_surface_knots(zq_spline* uvSpline, const zq_surface* surface) {
    if (!nurbs::isSound(uvSpline) || uvSpline->dim < 2 || !surface) return;
    constexpr double kNext = 1e-4;
    for (int i = 0; i < uvSpline->cvCount(); ++i) {
        double* cv = uvSpline->cv(i);
        // Control points are stored multiplied by their weight: 1 with weight 2 stands for the
        // parameter 0.5, which is what has to be compared with the knots.
        const double weight = uvSpline->weightOf(cv);
        cv[0] = weight * nurbs::snapToKnot(surface->u.knots, cv[0] / weight, kNext);
        cv[1] = weight * nurbs::snapToKnot(surface->v.knots, cv[1] / weight, kNext);
    }
    zq_boxdel(uvSpline);
}

// Degrees

int MC_raise_degree_to(int degree, zq_spline* spline) {
    if (!nurbs::isSound(spline) || degree > nurbs::kMaxDegree) return 0;
    // A spline of a higher degree counts as done and is never lowered.
    return spline->degree >= degree || zq_set_deg_bs(spline, degree) == 0;
}

int MC_raise_to_common_degree(zq_spline* a, zq_spline* b) {
    if (!a || !b) return 0;
    const int degree = std::max(a->degree, b->degree);
    // Both calls are made before the answers are joined, so a failure for a doesn't keep b from
    // being raised.
    const int first = MC_raise_degree_to(degree, a), second = MC_raise_degree_to(degree, b);
    return first && second;
}
