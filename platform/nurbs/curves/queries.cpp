/*
 * Answers questions about splines, curves, surfaces and faces: whether they are planar, smooth,
 * closed or well formed, and how two of them differ. Planar tests gather control points for
 * findPlane. Smoothness tests first narrow the knots to those where a corner is possible, then
 * compare tangents or normals from both sides. Comparisons stop at the first difference and return
 * its number; those of faces shift the numbers of their parts, and zq_message turns them back into
 * words. Pieces hang together in rings, so a walk ends when it comes back to the first.
 */
#include "nurbs/curves/queries.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "base/finite.h"
#include "base/linear.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/standstills.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/steady_surface.h"

using namespace nurbs;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

// Planes

/// Control points in space, out of their weights.
void addPoints(const zq_spline& s, std::vector<Point>& points) {
    for (int i = 0; i < s.cvCount(); ++i) {
        const double weight = s.weight(i);
        // A control point of weight 0 has no place in space, and dividing by it would spoil the
        // plane with infinities.
        if (weight == 0) continue;
        Point p;
        for (int c = 0; c < std::min(s.dim, 3); ++c) p[c] = s.cv(i)[c] / weight;
        points.push_back(p);
    }
}

/// Whether points go round a normal clockwise, on the whole; of those that do neither, the first turn tells.
bool runsClockwise(const std::vector<Point>& points, const Vector& normal, double size) {
    // The turns are areas, so the slack grows with the square of the size: 1e-7 for points 10
    // apart.
    const double slack = 1e-9 * size * size;
    const auto turn = [&](const Point& a, const Point& b, const Point& c) {
        return dot(cross(b - a, c - b), normal);
    };
    double all = 0;
    // A fan of triangles from the first point adds up to twice the enclosed area, signed by the
    // normal. A unit square that runs anticlockwise gives 1 + 1 = 2.
    for (size_t i = 2; i < points.size(); ++i) all += turn(points[0], points[i - 1], points[i]);
    // In an S the two halves cancel out. The loop then replaces the sum by single turns and stops
    // at the first that is more than rounding.
    for (size_t i = 2; i < points.size() && std::abs(all) <= slack; ++i)
        all = turn(points[i - 2], points[i - 1], points[i]);
    return all < 0;
}

/// A curve lies in a plane exactly when its control points do.
int findPlane(const std::vector<Point>& points, double* normal, double within) {
    // Answers 0 for no plane, 1 for a plane and 2 for a straight line, which lies in many planes.
    // Points all in one place give 0.
    if (points.empty()) return 0;
    const auto farthest = [&](auto distance) {
        return *std::max_element(points.begin(), points.end(),
                                 [&](const Point& a, const Point& b) { return distance(a) < distance(b); });
    };
    const Point origin = points.front();
    // The farthest point, not the last one, gives the direction: on a closed curve the last
    // coincides with the first.
    Vector along = farthest([&](const Point& p) { return distance2(p, origin); }) - origin;
    const double size = along.length();
    if (!(size > ZQ_tol_dist) || !along.normalize()) return 0;
    // `along` has length 1, so the length of this product is the distance of p from the line.
    const auto aside = [&](const Point& p) { return cross(along, p - origin); };
    // The point farthest from the line fixes the normal best, since rounding turns it least.
    Vector n = aside(farthest([&](const Point& p) { return aside(p).length2(); }));
    const bool straight = n.length() <= ZQ_tol_dist;
    // For a line, any direction across will do. The distance test and the turning round below are
    // skipped for it.
    if (straight) n = along.orthogonalVector();
    n.normalize();
    // `within` can only loosen the test, never tighten it below ZQ_tol_dist.
    for (const Point& p : points)
        if (!straight && std::abs(dot(p - origin, n)) > std::max(ZQ_tol_dist, within)) return 0;
    // Makes the points run anticlockwise when seen against the normal, so the answer depends on
    // the curve's direction.
    if (!straight && runsClockwise(points, n, size)) n = -n;
    if (normal) std::copy_n(n.data(), 3, normal);
    return straight ? 2 : 1;
}

int findPlane(const std::vector<Point>& points, int dim, double* normal, double within = 0) {
    const int found = findPlane(points, normal, within);
    // In two dimensions the normal is set to +z whichever way the curve runs, unlike in space.
    if (found && dim == 2 && normal) normal[0] = normal[1] = 0, normal[2] = 1;
    return found;
}

// Smoothness

bool agree(const zq_spline& a, double endA, Side sideA, const zq_spline& b, double startB, double cosine) {
    // Both tangents have length 1, so their product is the cosine of the angle between them: a
    // limit of 0.5 would let bends of up to 60 degrees pass. If either tangent can't be had, they
    // count as disagreeing.
    double place[3], before[3], after[3], product = 0;
    if (!unitTangent(a, endA, sideA, place, before) || !unitTangent(b, startB, Side::Right, place, after))
        return false;
    for (int c = 0; c < a.dim; ++c) product += before[c] * after[c];
    return product >= cosine;
}

/// The knot is as often there as an edge takes, or the surface stands still.
bool mayHaveEdge(const zq_surface& s, bool v, double knot) {
    // With `v` set, `knot` is a value of v, and the edge would run along u.
    const zq_surface::Direction& across = v ? s.v : s.u;
    // Looks for exactly equal values; knots that differ in the last digit don't count together.
    const auto [first, last] = std::ranges::equal_range(across.knots, knot);
    return last - first >= across.degree || standsStill(s, v, knot);
}

bool hasEdgeAt(const zq_surface& s, bool acrossV, double t) {
    const zq_surface::Direction& along = acrossV ? s.u : s.v;
    // More than two samples per span: 4 spans of degree 3 give 11 steps and so 12 places, both
    // ends included.
    const int samples = 2 * along.spans + along.degree;
    for (int k = 0; k <= samples; ++k) {
        const double a = along.start() + (along.end() - along.start()) * k / samples;
        const double u = acrossV ? a : t, v = acrossV ? t : a;
        double before[3], after[3];
        // Where a side has no normal, as at a pole, the place tells nothing and the next one is
        // tried.
        if (zq_eval2_normal(u, v, &s, acrossV ? ZQ_BEFORE_V : ZQ_BEFORE_U, before) != 0) continue;
        if (zq_eval2_normal(u, v, &s, ZQ_AFTER, after) != 0) continue;
        // One place with differing normals is enough for an edge, even if the surface is smooth
        // along the rest of the knot.
        if (before[0] * after[0] + before[1] * after[1] + before[2] * after[2] < ZQ_tol_parall) return true;
    }
    return false;
}

// Comparison

enum Difference {
    // These numbers go out to callers and have to match the table in zq_message. After 3, 5, 9 and
    // 11 the next number is left free for the v direction of a surface.
    kType = 1,
    kDim = 2,
    kDegree = 3,
    kSpans = 5,
    kRational = 7,
    kKnot = 9,
    kMultiplicity = 11,
    kPoint = 13,
    kWeight = 14
};

/// 0, or which difference knots have: other values, or the same ones another number of times.
int compareKnots(const std::vector<double>& a, const std::vector<double>& b, double tolerance) {
    const auto near = [=](double s, double t) { return std::abs(s - t) <= tolerance; };
    if (std::equal(a.begin(), a.end(), b.begin(), b.end(), near)) return 0;
    // With the repeats gone, 0 0 1 2 2 and 0 0 1 1 2 both leave 0 1 2, a difference in
    // multiplicity. Against 0 0 1.5 2 2 the values themselves differ.
    std::vector<double> distinctA, distinctB;
    std::unique_copy(a.begin(), a.end(), std::back_inserter(distinctA), near);
    std::unique_copy(b.begin(), b.end(), std::back_inserter(distinctB), near);
    return std::equal(distinctA.begin(), distinctA.end(), distinctB.begin(), distinctB.end(), near)
               ? kMultiplicity
               : kKnot;
}

// Walks both arrays with the layout of a, so callers have to make sure beforehand that dimension,
// degree, spans and rationality agree.
template <class Record>
int comparePoints(const Record& a, const Record& b, double distanceTolerance, double weightTolerance) {
    // With a negative `rational`, all numbers of a control point, the weight included, are
    // compared as they stand and under the distance tolerance. With a positive one the weight is
    // divided out and compared by itself.
    const int stride = a.stride(), dim = a.rational < 0 ? stride : a.dim;
    for (size_t i = 0; i + stride <= a.cvs.size(); i += stride) {
        const double weightA = a.rational > 0 ? a.cvs[i + dim] : 1,
                     weightB = a.rational > 0 ? b.cvs[i + dim] : 1;
        double distance = 0;
        for (int c = 0; c < dim; ++c)
            distance = std::hypot(distance, a.cvs[i + c] / weightA - b.cvs[i + c] / weightB);
        // Negated, so that a NaN counts as a difference and doesn't slip through.
        if (!(distance <= distanceTolerance)) return kPoint;
        if (!(std::abs(weightA - weightB) <= weightTolerance)) return kWeight;
    }
    return 0;
}

/// Compares two rings element by element; `otherLength` when one is longer.
template <class Element, class Compare>
int compareRings(const Element* a, const Element* b, int otherLength, Compare compare) {
    // Equal lengths are settled first; this is why q needs no end test of its own in the walk.
    if (zq_ring_length(a) != zq_ring_length(b)) return otherLength;
    for (const Element *p = a, *q = b; p; p = p->next == a ? nullptr : p->next, q = q->next)
        if (const int code = compare(p, q)) return code;
    return 0;
}

// What differs between faces has numbers of its own. Those of the surface and of a boundary curve come on top.
enum FaceDifference {
    // These four match the face column in zq_message. Added to 100, a knot difference of 9 in the
    // surface becomes 109.
    kBoundaryType = 1,
    kBoundaries,
    kCurvePieces,
    kTrimEdges,
    kOfSurface = 100,
    kOfCurve = 200
};

// 0 and the errors below it pass unshifted: 5 in a curve becomes 205, but -1 stays -1.
int within(FaceDifference part, int code) {
    return code > 0 ? part + code : code;
}

struct Tolerances {
    double knot, distance, weight;
};

int compareTrimEdges(const zq_tedge* a, const zq_tedge* b, const Tolerances& tolerances) {
    // Two edges without a curve are alike; if just one lacks it, nothing can be compared and the
    // answer is -1.
    if (!a->pedge || !b->pedge) return a->pedge == b->pedge ? 0 : -1;
    // Another number of pieces is a difference of the face, code 3, whereas a difference within a
    // piece is moved up by 200.
    return compareRings(
        a->pedge->first, b->pedge->first, kCurvePieces, [&](const zq_spline* p, const zq_spline* q) {
            return within(kOfCurve,
                          zq_bs_compare(p, q, tolerances.knot, tolerances.distance, tolerances.weight));
        });
}

int compareBoundaries(const zq_boundary* a, const zq_boundary* b, const Tolerances& tolerances) {
    if (a->type != b->type) return kBoundaryType;
    return compareRings(a->first, b->first, kTrimEdges, [&](const zq_tedge* p, const zq_tedge* q) {
        return compareTrimEdges(p, q, tolerances);
    });
}

constexpr int kPowerBasis = 100;  // representation types from here on hold coefficients, not points

}  // namespace

int zq_q_bs_planar(const zq_spline* spline, double* normal, double within) {
    // Below two dimensions there is no plane to speak of.
    if (!spline || spline->dim < 2) return 0;
    std::vector<Point> points;
    addPoints(*spline, points);
    return findPlane(points, spline->dim, normal, within);
}

int zq_q_crv_planar(const zq_curve* curve, double* normal) {
    if (!curve || !curve->first || curve->dim < 2) return 0;
    // The points of all pieces go into one set, so pieces that are each flat but lie in different
    // planes give 0.
    std::vector<Point> points;
    const zq_spline* piece = curve->first;
    do addPoints(*piece, points);
    while ((piece = piece->next) != curve->first);
    return findPlane(points, curve->dim, normal);
}

std::vector<double> nurbs::kinks(const zq_spline* spline, double cosine) {
    std::vector<double> found;
    if (!isSound(spline)) return found;
    // Where fewer knots coincide than a corner takes, only a curve that stands still can have one.
    const auto isSmooth = [&](double t) {
        // Fewer than `degree` equal knots keep the first derivative continuous, and a derivative
        // that isn't 0 then gives one tangent for both sides.
        const auto [first, last] = std::ranges::equal_range(spline->knots, t);
        double place[5], direction[5];
        return last - first < spline->degree && zq_eval_bs_1(t, spline, place, direction) == 0 &&
               zq_v_len(direction, spline->dim) > ZQ_tol_dist;
    };
    // The quick test on knots and speed comes first, so that tangents from both sides are computed
    // only where a kink is possible.
    for (const double t : innerKnots(polygonOf(*spline), ZQ_tol_knot))
        if (!isSmooth(t) && !agree(*spline, t, Side::Left, *spline, t, cosine)) found.push_back(t);
    return found;
}

std::vector<double> nurbs::creases(const zq_surface& surface, bool v) {
    return creasesWhere(surface, v, hasEdgeAt);
}

std::vector<double> nurbs::creasesWhere(
    const zq_surface& surface, bool v,
    const std::function<bool(const zq_surface&, bool v, double knot)>& hasEdge) {
    std::vector<double> found;
    // The search runs on the surface that `steady` provides, so parameters found there go back
    // through givenAt to those of the surface that was passed in.
    const SteadySurface steady(surface, ZQ_tol_dist);
    const zq_surface& s = steady.surface();
    const zq_surface::Direction& across = v ? s.v : s.u;
    // From the first knot behind the start to the last before the end: index degree - 1 is the
    // start itself and degree - 1 + spans the end.
    for (int i = across.degree; i < across.degree - 1 + across.spans; ++i) {
        const double t = across.knots[i];
        // Of several equal knots only the last differs from its successor, so each value is looked
        // at once; a knot equal to the end drops out the same way. The costly `hasEdge` comes
        // last.
        if (t != across.knots[i + 1] && mayHaveEdge(s, v, t) && hasEdge(s, v, t))
            found.push_back(steady.givenAt(v, t).t);
    }
    return found;
}

// Looks at a single place, halfway along the other direction, and takes a derivative across the
// knot of at most ZQ_tol_dist for standing still. A failed evaluation answers false.
bool nurbs::standsStill(const zq_surface& s, bool v, double t) {
    const zq_surface::Direction& along = v ? s.u : s.v;
    const double middle = std::midpoint(along.start(), along.end());
    double P[3], Pu[3], Pv[3];
    return zq_eval2_1(v ? middle : t, v ? t : middle, &s, P, Pu, Pv) == 0 &&
           zq_v_len(v ? Pv : Pu, 3) <= ZQ_tol_dist;
}

bool nurbs::isPoint(const zq_spline& spline) {
    const zq_mmbox* box = zq_box(&spline);
    // The diagonal of the box is at least as long as any distance on the curve, so a short one
    // settles it.
    return box && distance(Point(box->min), Point(box->max)) < ZQ_tol_dist;
}

int zq_q_G1_at_t(double t, const zq_spline* spline, double cosine) {
    if (!isSound(spline)) return 0;
    // An open spline has nothing to join at its ends, so they pass as smooth.
    if (spline->form != ZQ_FORM_PERIODIC && zq_q_bs_endknot(t, spline)) return 1;
    // On a periodic spline, the start and the end are one joint: the tangent that arrives at the
    // end has to agree with the one that leaves at the start.
    if (t >= spline->end() || t <= spline->start())
        return agree(*spline, spline->end(), Side::Left, *spline, spline->start(), cosine);
    return agree(*spline, t, Side::Left, *spline, t, cosine);
}

int zq_q_node_G1(const zq_cnode* node, double cosine) {
    return node && node->knot && node->spline && zq_q_G1_at_t(*node->knot, node->spline, cosine);
}

int zq_q_G1(const zq_ob* object) {
    if (!object) return 0;
    switch (object->kind) {
        case ZqKind::Spline: {
            // Tests the closing joint and the inner knots apart, since kinks leaves out the ends.
            const auto* s = static_cast<const zq_spline*>(object);
            return isSound(s) && zq_q_G1_at_t(s->start(), s, ZQ_tol_parall) &&
                   nurbs::kinks(s, ZQ_tol_parall).empty();
        }
        case ZqKind::Curve: {
            const zq_spline* first = static_cast<const zq_curve*>(object)->first;
            for (const zq_spline* p = first; p; p = p->next == first ? nullptr : p->next) {
                if (!zq_q_G1(p)) return 0;
                // Covers the joints between neighbouring pieces. The one from the last piece back
                // to the first is left out, so a closed curve with a corner at its start still
                // answers 1.
                if (p->next != first &&
                    !agree(*p, p->end(), Side::Left, *p->next, p->next->start(), ZQ_tol_parall))
                    return 0;
            }
            return first != nullptr;
        }
        case ZqKind::Surface: {
            const auto& s = *static_cast<const zq_surface*>(object);
            return zq_check(&s) == 0 && nurbs::creases(s, false).empty() && nurbs::creases(s, true).empty();
        }
        case ZqKind::Face:
            // Judges the whole surface; the boundaries that trim the face have no influence.
            return zq_q_G1(static_cast<const zq_face*>(object)->surface);
        case ZqKind::CurveList:
        case ZqKind::TrimEdge:
        case ZqKind::Boundary:
        case ZqKind::Shell:
            break;
    }
    return 0;
}

int zq_q_Bez(const zq_spline* spline) {
    return spline && spline->spans == 1 && zq_q_bs_mek(spline);
}

int zq_q_bs_endknot(double t, const zq_spline* spline) {
    if (!spline || spline->knots.empty()) return 0;
    return std::abs(t - spline->start()) <= ZQ_tol_knot || std::abs(t - spline->end()) <= ZQ_tol_knot;
}

int zq_q_crv_clsd(const zq_curve* curve) {
    // Holds the start first and the end afterwards. The end must answer 1, which means the curve's
    // start: 2 would say that it meets only itself.
    double start[4];
    return curve && zq_set_pt_soe_crv(curve, 0, start) == 0 &&
           zq_q_pt_on_crv_soe(start, curve, ZQ_tol_dist) &&
           (zq_set_pt_soe_crv(curve, 1, start) == 0 && zq_q_pt_on_crv_soe(start, curve, ZQ_tol_dist) == 1);
}

int zq_q_pt_on_crv_soe(const double* point, const zq_curve* curve, double tolerance) {
    if (!point) return 0;
    // The start is tried first, so on a closed curve the shared point answers 1 and never 2.
    for (const int end : {0, 1}) {
        double p[4], distance = 0;
        if (zq_set_pt_soe_crv(curve, end, p) != 0) return 0;
        for (int c = 0; c < curve->dim; ++c) distance = std::hypot(distance, p[c] - point[c]);
        if (distance <= tolerance) return end + 1;
    }
    return 0;
}

zq_cnode* zq_find_cnode(double t, zq_spline* spline) {
    // Written so that a NaN parameter is turned away too.
    if (!isSound(spline) || !(t >= spline->start() && t <= spline->end())) return nullptr;
    return zq_cv_node(spline, findSpan(spline->knots.data(), spline->degree, spline->spans, t));
}

int zq_set_flags_bs(zq_spline* spline) {
    if (!spline) return -1;
    // Becomes 1 for a single span whose control points lie on a line, and 0 otherwise. Power basis
    // types are left alone, as their numbers aren't points that could be tested.
    if (spline->type < kPowerBasis) spline->type = spline->spans == 1 && zq_q_bs_planar(spline, nullptr) == 2;
    return zq_set_form_bs(spline);
}

// Answers 0 for a usable object and -1 for any other. Containers vary in depth: curves and curve
// lists check all their members, while a boundary or a shell merely needs a first one.
int zq_check(const zq_ob* object) {
    if (!object) return -1;
    switch (object->kind) {
        case ZqKind::Spline:
            return isSound(static_cast<const zq_spline*>(object)) ? 0 : -1;
        case ZqKind::Curve: {
            const zq_spline* first = static_cast<const zq_curve*>(object)->first;
            for (const zq_spline* p = first; p; p = p->next == first ? nullptr : p->next)
                if (!isSound(p)) return -1;
            return first ? 0 : -1;
        }
        case ZqKind::CurveList: {
            const auto& curves = static_cast<const zq_crvl*>(object)->curves;
            // True less 1 is 0 and false less 1 is -1. An empty list passes.
            return std::all_of(curves.begin(), curves.end(),
                               [](const zq_curve* c) { return zq_check(c) == 0; }) -
                   1;
        }
        case ZqKind::Surface: {
            const auto& s = *static_cast<const zq_surface*>(object);
            // The number of knots is settled before any test reads them, and a direction whose
            // start isn't below its end is refused.
            for (const auto* d : {&s.u, &s.v})
                if (d->degree < 1 || d->degree > kMaxDegree || d->spans < 1 ||
                    d->knots.size() != static_cast<size_t>(d->knotCount()) ||
                    !std::is_sorted(d->knots.begin(), d->knots.end()) || !(d->start() < d->end()))
                    return -1;
            const bool finite = qx::areFinite(s.cvs);
            // The cast comes first, so the whole product is computed in size_t and can't overflow
            // an int.
            return finite && s.cvs.size() == static_cast<size_t>(s.u.cvCount()) * s.v.cvCount() * s.stride()
                       ? 0
                       : -1;
        }
        case ZqKind::TrimEdge:
            return zq_check(static_cast<const zq_tedge*>(object)->pedge);
        case ZqKind::Boundary:
            return static_cast<const zq_boundary*>(object)->first ? 0 : -1;
        case ZqKind::Face:
            return zq_check(static_cast<const zq_face*>(object)->surface);
        case ZqKind::Shell:
            return static_cast<const zq_shell*>(object)->first ? 0 : -1;
    }
    return -1;
}

int zq_bs_compare(const zq_spline* a, const zq_spline* b, double knotTolerance, double distanceTolerance,
                  double weightTolerance) {
    if (!a || !b) return -1;
    // Types below the power basis are mere hints on the shape, as zq_set_flags_bs sets them, and
    // don't count as a difference.
    if ((a->type >= kPowerBasis || b->type >= kPowerBasis) && a->type != b->type) return kType;
    // The tests up to the knots make sure that both splines hold equally many numbers, on which
    // comparePoints relies.
    if (a->dim != b->dim) return kDim;
    if (a->degree != b->degree) return kDegree;
    if (a->spans != b->spans) return kSpans;
    if (a->rational != b->rational) return kRational;
    if (const int code = compareKnots(a->knots, b->knots, knotTolerance)) return code;
    return comparePoints(*a, *b, distanceTolerance, weightTolerance);
}

int zq_srf_compare(const zq_surface* a, const zq_surface* b, double knotTolerance, double distanceTolerance,
                   double weightTolerance) {
    if (!a || !b) return -1;
    if (a->dim != b->dim) return kDim;
    // The codes of v follow those of u.
    if (a->u.degree != b->u.degree) return kDegree;
    if (a->v.degree != b->v.degree) return kDegree + 1;
    if (a->u.spans != b->u.spans) return kSpans;
    if (a->v.spans != b->v.spans) return kSpans + 1;
    if (a->rational != b->rational) return kRational;
    if (const int code = compareKnots(a->u.knots, b->u.knots, knotTolerance)) return code;
    // One more than for u: 9 becomes 10 for a value, 11 becomes 12 for a multiplicity.
    if (const int code = compareKnots(a->v.knots, b->v.knots, knotTolerance)) return code + 1;
    return comparePoints(*a, *b, distanceTolerance, weightTolerance);
}

int zq_face_compare(const zq_face* a, const zq_face* b, double knotTolerance, double distanceTolerance,
                    double weightTolerance) {
    if (!a || !b) return -1;
    // The surface comes before the boundaries, so a face that differs in both reports a code from
    // 101 on. Null surfaces give -1 unshifted.
    if (const int code =
            zq_srf_compare(a->surface, b->surface, knotTolerance, distanceTolerance, weightTolerance))
        return within(kOfSurface, code);
    const Tolerances tolerances{knotTolerance, distanceTolerance, weightTolerance};
    return compareRings(a->outer, b->outer, kBoundaries, [&](const zq_boundary* p, const zq_boundary* q) {
        return compareBoundaries(p, q, tolerances);
    });
}

int zq_compare(const zq_ob* a, const zq_ob* b) {
    // An object equals itself without a look inside, even if it is unusable. Two nulls are an
    // error, not equal.
    if (a == b) return a ? 0 : -1;
    if (!a || !b) return -1;
    if (a->kind != b->kind) return kType;
    // One tolerance serves knots, distances and weights here; callers who want to set them apart
    // use the functions for splines, surfaces and faces.
    const double tolerance = ZQ_tol_mach;
    switch (a->kind) {
        case ZqKind::Spline:
            return zq_bs_compare(static_cast<const zq_spline*>(a), static_cast<const zq_spline*>(b),
                                 tolerance, tolerance, tolerance);
        case ZqKind::Curve:
            // Another number of pieces shares the code 5 with another number of spans; curve lists
            // and shells do likewise.
            return compareRings(static_cast<const zq_curve*>(a)->first,
                                static_cast<const zq_curve*>(b)->first, kSpans,
                                [](const zq_spline* p, const zq_spline* q) { return zq_compare(p, q); });
        case ZqKind::CurveList: {
            const auto &p = static_cast<const zq_crvl*>(a)->curves,
                       &q = static_cast<const zq_crvl*>(b)->curves;
            if (p.size() != q.size()) return kSpans;
            for (size_t i = 0; i < p.size(); ++i)
                if (const int code = zq_compare(p[i], q[i])) return code;
            return 0;
        }
        case ZqKind::Surface:
            return zq_srf_compare(static_cast<const zq_surface*>(a), static_cast<const zq_surface*>(b),
                                  tolerance, tolerance, tolerance);
        case ZqKind::TrimEdge:
            return compareTrimEdges(static_cast<const zq_tedge*>(a), static_cast<const zq_tedge*>(b),
                                    {tolerance, tolerance, tolerance});
        case ZqKind::Boundary:
            return compareBoundaries(static_cast<const zq_boundary*>(a), static_cast<const zq_boundary*>(b),
                                     {tolerance, tolerance, tolerance});
        case ZqKind::Face:
            return zq_face_compare(static_cast<const zq_face*>(a), static_cast<const zq_face*>(b), tolerance,
                                   tolerance, tolerance);
        case ZqKind::Shell:
            return compareRings(static_cast<const zq_shell*>(a)->first,
                                static_cast<const zq_shell*>(b)->first, kSpans,
                                [](const zq_face* p, const zq_face* q) { return zq_compare(p, q); });
    }
    return -1;
}

const char* zq_message(const zq_ob* object, int code) {
    struct Text {
        int code;
        const char *curve, *surface, *face;
    };
    // One row per code and one column per family of objects, since the same number means different
    // things: 3 is a degree for a curve and a number of splines for a face.
    static constexpr Text texts[] = {
        {-1, "invalid input", "invalid input", "invalid input"},
        {0, "no differences w.r.t. tolerances", "no differences w.r.t. tolerances",
         "no differences w.r.t. tolerances"},
        {1, "bsline type mismatch", "surface type mismatch", "any boundary type mismatch"},
        {2, "dimension mismatch", "dimension mismatch", "boundary number mismatch"},
        {3, "degree mismatch", "u degree mismatch", "any pedge's bspline number mismatch"},
        {4, "", "v degree mismatch", "tedge number mismatch"},
        {5, "span number mismatch", "u span number mismatch", ""},
        {6, "", "v span number mismatch", ""},
        {7, "rational type mismatch", "u rational type mismatch", ""},
        {8, "", "v rational type mismatch", ""},
        {9, "knot value mismatch", "u knot value mismatch", ""},
        {10, "", "v knot value mismatch", ""},
        {11, "knot multiplicity mismatch", "u knot multiplicity mismatch", ""},
        {12, "", "v knot multiplicity mismatch", ""},
        {13, "CV mismatch", "CV mismatch", ""},
        {14, "weight mismatch", "weight mismatch", ""},
    };
    // Without an object the texts for surfaces apply.
    const char* Text::*column = &Text::surface;
    // Relies on the order of ZqKind: kinds before Surface read the curve column, those behind it
    // the face column or that of a part.
    if (object && object->kind < ZqKind::Surface) column = &Text::curve;
    if (object && object->kind > ZqKind::Surface) {
        // The column has to be chosen before the code is reduced. 213 picks the curve column and
        // becomes 13, "CV mismatch"; 109 picks the surface column and becomes 9, "u knot value
        // mismatch".
        column = code >= kOfCurve ? &Text::curve : code >= kOfSurface ? &Text::surface : &Text::face;
        if (code >= kOfSurface) code %= kOfSurface;
    }
    for (const Text& text : texts)
        if (text.code == code) return text.*column;
    // A code without a row gives an empty text, not null.
    return "";
}

int zq_q_bs_same(const zq_spline* a, const zq_spline* b, double tolerance) {
    if (!isSound(a) || !isSound(b) || a->dim != b->dim) return 0;
    // The first round takes b as it runs, the second turned round, so curves drawn in opposite
    // directions count as the same.
    for (const bool reversed : {false, true}) {
        // Fresh copies in each round, because matching the two splines changes them; a and b stay
        // as they are.
        zq_spline *copyA = zq_bs_copy(a), *copyB = zq_bs_copy(b);
        if (reversed) zq_bs_dir_rev(copyB);
        // Weights that only differ by a factor draw the same curve.
        const bool same =
            zq_bs_compat(copyA, copyB) == 0 && comparePoints(*copyA, *copyB, tolerance, HUGE_VAL) == 0;
        // Both copies go before the answer, whichever way the round ended.
        zq_delete(&copyA);
        zq_delete(&copyB);
        if (same) return 1;
    }
    return 0;
}
