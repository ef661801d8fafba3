/*
 * MC_join_arcs cuts a rational curve of degree 2 at its double knots, measures which pieces are
 * circular arcs, and draws runs on one circle anew. The pieces keep their order, but a ring whose
 * seam lies inside an arc is rotated first, so that this arc is one run, too. The curve is written
 * only at the very end, so a result of false leaves it as it was. MC_begin_at_joint works apart
 * from this and moves the seam of a smooth ring to its next knot.
 */
#include "shapes/chains/whole_arcs.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/chains/paired_corners.h"
#include "shapes/chains/turned_alike.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

/// Between two joints.
struct Piece {
    ZqOwned<zq_spline> curve;
    Point centre;
    Vector axis;
    double radius = 0;  ///< 0 for what is no arc
    double angle = 0;

    explicit Piece(zq_spline* part) : curve(part) {
        if (zq_pro_cir(part, centre.data(), &radius, axis.data()) != 1) {
            radius = 0;
            return;
        }
        const Vector from = nurbs::pointAt(*part, part->start()) - centre,
                     to = nurbs::pointAt(*part, part->end()) - centre;
        // The turn about the axis, from -pi to pi. Where it is negative the axis is turned round
        // with it: -90 degrees about z become 90 about -z, so pieces that run on alike have equal
        // axes.
        angle = std::atan2(dot(cross(from, to), axis), dot(from, to));
        if (angle < 0) angle = -angle, axis *= -1;
    }
    bool goesOnAs(const Piece& next) const {
        constexpr double kSame = 1e-6;
        // Distances are shares of the radius. The two arcs of an S have opposite axes and a line
        // has radius 0, so neither goes on.
        return radius > 0 && next.radius > 0 && std::abs(radius - next.radius) < kSame * radius &&
               distance(centre, next.centre) < kSame * radius && dot(axis, next.axis) > 1 - kSame;
    }
    double length() const { return curve->end() - curve->start(); }
};

std::vector<Piece> piecesOf(const zq_spline& ring) {
    std::vector<double> joints{ring.start()};
    // The knots before index degree are the start. Of 0 0 1 1 2 2 3 3 the joints are 0, 1, 2 and
    // 3, which makes three pieces. A single knot is no joint and stays inside its piece.
    for (size_t i = ring.degree; i + ring.degree < ring.knots.size(); ++i)
        if (ring.knots[i] == ring.knots[i + 1] && ring.knots[i] > joints.back())
            joints.push_back(ring.knots[i]);
    joints.push_back(ring.end());
    std::vector<Piece> pieces;
    for (size_t i = 1; i < joints.size(); ++i)
        if (zq_spline* part = zq_bs_trim(joints[i - 1], joints[i], &ring)) pieces.emplace_back(part);
    return pieces;
}

/// As few even pieces as arcs are drawn in. Null where it is that already.
ZqOwned<zq_spline> joined(const Piece* first, const Piece* end) {
    double angle = 0, length = 0;
    for (const Piece* its = first; its != end; ++its) angle += its->angle, length += its->length();
    const auto count = static_cast<double>(end - first);
    const auto isEven = [&](const Piece& its) { return std::abs(its.angle - angle / count) < 1e-6; };
    // One piece for each 90 degrees begun. Without the 1e-6 an angle measured a hair above 90
    // would take two.
    const double least = std::ceil(angle / (M_PI / 2) - 1e-6);
    if (count == least && std::all_of(first, end, isEven)) return nullptr;
    const Point start = nurbs::pointAt(*first->curve, first->curve->start());
    ZqOwned<zq_spline> arc(
        zq_bs_carc_ang(first->centre.data(), first->axis.data(), first->radius, start.data(), 0, angle));
    // New pieces get the mean parameter length of the old ones. Four of 45 degrees and length 1
    // have angle pi and least 2: the factor 4 / 4 * 2 / pi takes a knot at pi to 2.
    if (arc)
        for (double& knot : arc->knots) knot *= length / count * least / angle;
    return arc;
}

}  // namespace

bool MC_join_arcs(zq_spline& curve) {
    if (curve.degree != 2 || curve.rational <= 0) return false;
    std::vector<Piece> pieces = piecesOf(curve);
    const auto goesOn = [](const Piece& a, const Piece& b) { return a.goesOnAs(b); };
    const bool isRing = zq_q_bs_clsd(&curve) != 0,
               goesOnAtSeam = isRing && pieces.back().goesOnAs(pieces.front());
    if (pieces.size() < (isRing ? 3 : 2) ||
        (!goesOnAtSeam && std::ranges::adjacent_find(pieces, goesOn) == pieces.end()))
        return false;
    if (goesOnAtSeam) {
        const auto notOn = [](const Piece& a, const Piece& b) { return !a.goesOnAs(b); };
        const auto last = std::ranges::adjacent_find(pieces, notOn);
        if (last == pieces.end()) return false;  // a circle
        // Pieces A1, L, A2, where A2 goes on as A1, become L, A2, A1: the arc across the seam is
        // now one run, and the ring begins with L.
        std::ranges::rotate(pieces, last + 1);
    }
    bool changes = false;
    ZqOwned<zq_spline> whole;
    const auto add = [&](const zq_spline& part) {
        if (!whole)
            whole.reset(zq_bs_copy(&part));
        else
            zq_bs_tmerge(whole.get(), &part);
    };
    for (auto first = pieces.begin(); first != pieces.end();) {
        auto end = first + 1;
        while (end != pieces.end() && end[-1].goesOnAs(*end)) ++end;
        // The end is counted from first, as end may be pieces.end() and must not be dereferenced.
        const auto arc = end - first > 1 ? joined(&*first, &*first + (end - first)) : nullptr;
        changes = changes || arc;
        if (arc) add(*arc);
        for (; first != end; ++first)
            if (!arc) add(*first->curve);
    }
    if (!changes) return false;
    // Arcs drawn anew end where measured angles have them, and what follows has to stay joined.
    const int last = whole->cvCount() - 1;
    // A ring has to close on its new beginning, which the rotation may have moved.
    const Point end = isRing ? nurbs::controlPoint(*whole, 0) : nurbs::pointAt(curve, curve.end());
    for (int c = 0; c < whole->dim; ++c) whole->cv(last)[c] = end[c] * whole->weight(last);
    zq_spline* made = whole.release();
    zq_bs_transfer(&made, &curve);
    return true;
}

void MC_begin_at_joint(zq_spline& ring) {
    if (ring.degree < 2 || MC_begins_at_corner(ring)) return;
    const auto first = ring.knots.begin() + ring.degree;
    // The search starts behind the start knots and finds the next greater one; with no inner knot
    // that is the end, and nothing is done. The old end is kept because the former seam is looked
    // for at that parameter once the ring begins elsewhere.
    const double joint = *std::upper_bound(first, ring.knots.end(), ring.start()), before = ring.end();
    if (!(joint < before)) return;
    MC_begin_at(ring, joint);
    zq_bs_rem_kn(before, ring.degree, &ring, ZQ_tol_dist);
}
