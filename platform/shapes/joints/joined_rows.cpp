/*
 * Carries edits between three states of one shape: `free`, without its joints, `joined`, as the
 * joints have made it, and `now`, as users have left it. takeOverEdits finds edited control points
 * by comparing `joined` with `now` exactly and writes them into `free`, by rules that depend on
 * which joint holds the point and in which row. Rows count from the joint's edge inwards: the edge
 * is row 0, the legs follow up to the joint's order, then calm rows. Points can be compared by
 * index only while the knots agree, so that is tested first, or knots are refined. The other
 * functions restore, measure or scale such rows.
 */
#include "shapes/joints/joined_rows.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/joints/control_points.h"
#include "shapes/joints/edge_rows.h"
#include "shapes/joints/own_knots.h"

using Eigen::Vector3d;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

// Without a tolerance and with the weight: the smallest difference counts as an edit. Both shapes
// need the same number of control points each way.
bool hasMoved(const zq_surface& a, const zq_surface& b, int point) {
    const auto first = a.cvs.begin() + static_cast<ptrdiff_t>(point) * a.stride();
    return !std::equal(first, first + a.stride(), b.cvs.begin() + static_cast<ptrdiff_t>(point) * b.stride());
}

/// With the knots of a finer shape, or none where that lacks some of its own.
ZqOwned<zq_surface> refinedTo(const zq_surface& finer, const zq_surface& shape) {
    ZqOwned<zq_surface> refined(zq_srf_copy(&shape)), same(zq_srf_copy(&finer));
    // This may put knots into either copy. Only if the finer one comes out unchanged did it
    // already have all of the other's knots.
    for (const bool v : {false, true}) nurbs::makeCompatible(*refined, *same, v);
    return haveSameKnots(*same, finer) && haveSameKnots(*refined, finer) ? std::move(refined) : nullptr;
}

/// The joint in whose rows a point lies nearest to the edge. Null where it is free.
const JoinedRows* holderOf(const zq_surface& s, int point, std::span<const JoinedRows> joints) {
    const JoinedRows* holder = nullptr;
    int nearest = 0;
    for (const JoinedRows& joint : joints) {
        const EdgeRows rows(s, joint.edge);
        const int row = rows.rowOf(point), order = static_cast<int>(joint.order);
        // Calm rows stop before the last row, which belongs to the opposite edge. With order 1,
        // two calm rows and 4 rows in all, this is min(3, 2) = 2, so that row 3 stays free.
        const int lastCalm = std::min(order + joint.calmRows, rows.across().cvCount() - 2);
        // In corners the joint with the nearer edge wins. At equal distance the earlier one in the
        // list does.
        if (row > std::max(order, lastCalm) || (holder && row >= nearest)) continue;
        holder = &joint, nearest = row;
    }
    return holder;
}

/// It leans as users have put it, wherever the edge goes, or the rest of the shape.
void takeLeg(zq_surface& free, const zq_surface& now, const JoinedRows& joint, int point) {
    const EdgeRows rows(free, joint.edge);
    const int leader = rows.point(0, rows.columnOf(point));
    Vector3d place = placeOf(now, point);
    // Keeps the leg relative to its point on the edge. If that is at 10 now with the leg at 12,
    // and at 7 in the free shape, the leg goes to 9. The free edge therefore has to be in its
    // final place before.
    if (rows.rowOf(point) <= joint.ledRows) place += placeOf(free, leader) - placeOf(now, leader);
    put(free, point, place);
}
void takeLegs(zq_surface& free, const zq_surface& joined, const zq_surface& now, const JoinedRows& joint) {
    const EdgeRows rows(free, joint.edge);
    const int last = std::min(static_cast<int>(joint.order), rows.across().cvCount() - 1);
    for (int row = 1; row <= last; ++row)
        if (joint.takesAllLegs || hasRowMoved(joined, now, joint.edge, row))
            for (int i = 0; i < rows.along().cvCount(); ++i) takeLeg(free, now, joint, rows.point(row, i));
}

/// Where users have only put knots into a shape that meets its neighbour half way, its edges go on from where they were without the joint.
/// Else each knot would bring the joint nearer to the neighbour.
ZqOwned<zq_surface> freeEdgesOf(const zq_surface& free, const zq_surface& joined, const zq_surface& now,
                                std::span<const JoinedRows> joints) {
    const bool isHalfWay =
        std::ranges::any_of(joints, [](const JoinedRows& joint) { return joint.edgeFollows > 1; });
    const ZqOwned<zq_surface> unchanged = isHalfWay ? refinedTo(now, joined) : nullptr;
    if (!unchanged) return nullptr;
    for (const JoinedRows& joint : joints) {
        const EdgeRows rows(now, joint.edge);
        for (int i = 0; i < rows.along().cvCount(); ++i) {
            const int point = rows.point(0, i);
            // Written as a negated comparison so that a distance that is not a number also counts
            // as a move.
            if (!((placeOf(now, point) - placeOf(*unchanged, point)).norm() <= ZQ_tol_dist)) return nullptr;
        }
    }
    return refinedTo(now, free);
}

/// A shape with other knots takes the place of the free one, but for the edges of joints half way.
TakenEdits takeOverShape(zq_surface& free, const zq_surface& joined, const zq_surface& now,
                         std::span<const JoinedRows> joints) {
    // Has to be found before the next lines replace the free shape, from which it is made.
    const ZqOwned<zq_surface> edges = freeEdgesOf(free, joined, now, joints);
    zq_surface* shape = zq_srf_copy(&now);
    zq_srf_transfer(&shape, &free);
    if (!edges) return TakenEdits::Shape;
    for (const JoinedRows& joint : joints) {
        const EdgeRows rows(now, joint.edge);
        // First the edge, then the legs, which are placed relative to it.
        for (int i = 0; i < rows.along().cvCount(); ++i) copyPoint(free, *edges, rows.point(0, i));
        takeLegs(free, joined, now, joint);
    }
    return TakenEdits::Legs;
}

/// Knots that the joints have added go again, or each edit would leave some, and waves between them that ask for the next ones. They stay
/// only where a free vertex needs them.
void leaveKnotsOfJoints(ZqOwned<zq_surface> own, zq_surface& free, const zq_surface& joined,
                        const zq_surface& now, std::span<const JoinedRows> joints) {
    const auto counts = [&](int point) {
        const JoinedRows* const holder = holderOf(now, point, joints);
        // Points that a joint places anew anyway don't count, so they can't hold on to a knot.
        // Those that users have moved do.
        return !holder || holder->takesAllLegs || hasMoved(joined, now, point);
    };
    if (haveSameKnots(*own, free) || !followFinerShape(*own, free, counts)) return;
    zq_surface* shape = own.release();
    zq_srf_transfer(&shape, &free);
}

/// An edge that goes farther than users pull it comes back to the joint, and the legs with it. Those that nobody has pulled stay where they
/// are seen.
void keepLegs(zq_surface& free, const zq_surface& before, const JoinedRows& joint, auto isPulled) {
    // The free shape may have been given other knots, so the earlier one is brought to the same
    // ones before points are compared. Where that fails, the legs stay as they are.
    const ZqOwned<zq_surface> own = joint.edgeFollows > 1 ? refinedTo(free, before) : nullptr;
    if (!own) return;
    const EdgeRows rows(free, joint.edge);
    for (int i = 0; i < rows.along().cvCount(); ++i) {
        const Vector3d way = placeOf(free, rows.point(0, i)) - placeOf(*own, rows.point(0, i));
        for (int row = 1; row <= joint.ledRows; ++row)
            if (const int leg = rows.point(row, i); !isPulled(row))
                put(free, leg, placeOf(free, leg) + (1 - 1 / joint.edgeFollows) * way);
    }
    zq_boxdel(&free);
}

/// From the edge inwards.
ZqOwned<zq_spline> lineAcross(const zq_surface& surface, SurfaceEdge edge, double t) {
    ZqOwned<zq_spline> line(edge.constantV ? zq_bs_srf_u(t, &surface) : zq_bs_srf_v(t, &surface));
    // The line comes in the direction of the surface's parameter, which at an end edge runs
    // towards the edge.
    if (edge.atEnd) zq_bs_dir_rev(line.get());
    return line;
}

/// How a line comes from the rows that a joint has moved to those behind them.
struct Turn {
    bool runsBack = false;  ///< against where it leaves the edge, and where it goes on, or on its own way
    int side = 0;           ///< of the edge's tangent plane, on which it turns round: 1 above, -1 below
};
// Samples the line where the first `moved` rows shape it, and compares its direction with the
// first leg and with the first one behind those rows.
Turn turnOf(const zq_spline& line, int moved, JointOrder order, const Vector& normal) {
    constexpr int kPlaces = 16;
    constexpr double kBack = -0.5, kFlat = 1e-3;  // a bend of 120 degrees, and one of 180
    const auto legOf = [&](int row) {
        const double *from = line.cv(row), *to = line.cv(row + 1);
        // Rational points are divided by their weights, or the difference would not be a direction
        // in space.
        return Vector(to) / line.weightOf(to) - Vector(from) / line.weightOf(from);
    };
    const Vector leaves = legOf(0), goesOn = legOf(moved);
    const auto runsAgainst = [](const Vector& way, const Vector& other) {
        // Compares with the lengths multiplied in, not divided out: a leg of length zero gives
        // false and no division by zero.
        return dot(way, other) < kBack * way.length() * other.length();
    };
    Turn turn;
    // Control point moved - 1 has no influence beyond this knot. For degree 3 and two moved rows
    // it has index 2 + 2 = 4.
    const double end = line.knots[line.degree - 1 + std::min(moved, line.spans)];
    for (int i = 0; i <= kPlaces; ++i) {
        Point place;
        Vector way;
        zq_eval_bs_1(std::lerp(line.start(), end, double(i) / kPlaces), &line, place.data(), way.data());
        // Only the first clear turn decides the side. Once it is known, this block is skipped for
        // the rest of the line.
        if (turn.side == 0 && dot(way, leaves) < 0) {
            const double up = dot(way, normal), flat = kFlat * way.length();
            // The length of the normal is part of the bound, so a vanishing normal leaves the side
            // undecided.
            if (std::abs(up) > flat * normal.length()) turn.side = up < 0 ? -1 : 1;
            // Turned against its start with hardly any sideways part: the line goes back over
            // itself, without a loop.
            turn.runsBack |= cross(way, leaves).length() < flat * leaves.length();
        }
        // A mere position doesn't tell how to leave it.
        turn.runsBack |=
            runsAgainst(way, goesOn) && (order == JointOrder::Position || runsAgainst(way, leaves));
    }
    return turn;
}

}  // namespace

// Points without a joint are copied, edges move by the joint's edgeFollows, and legs are gathered
// and taken last. Edits in calm rows are dropped unless the joint keeps edits. The result tells
// what was taken; legs in corners alone count as vertices.
TakenEdits takeOverEdits(zq_surface& free, const zq_surface& joined, const zq_surface& now,
                         std::span<const JoinedRows> joints, std::span<const JoinedRows> elders) {
    if (!haveSameKnots(joined, now)) return takeOverShape(free, joined, now, joints);
    if (joined.cvs == now.cvs) return TakenEdits::None;
    // Taken before the free shape gets the knots of the joined one, so that leaveKnotsOfJoints can
    // go back to its own.
    ZqOwned<zq_surface> own(zq_srf_copy(&free));
    const ZqOwned<zq_surface> knots(zq_srf_copy(&joined));  // joints may have added some
    for (const bool v : {false, true}) nurbs::makeCompatible(*knots, free, v);
    // The free shape has knots that the joined one lacks, so points can't be matched. Without
    // joints in the call, the shape now simply replaces it.
    if (!haveSameKnots(free, now)) return takeOverShape(free, joined, now, {});

    std::vector<const JoinedRows*> pulled;
    std::vector<std::pair<const JoinedRows*, int>> inCorners;
    const int count = now.u.cvCount() * now.v.cvCount();
    for (int point = 0; point < count; ++point) {
        if (!hasMoved(joined, now, point)) continue;
        const JoinedRows* holder = holderOf(now, point, joints);
        const Vector3d way = placeOf(now, point) - placeOf(joined, point);
        const auto moveAlong = [&](double times) {
            // Has to be read before the copy, which overwrites the point. Adding the way and not
            // the place itself keeps what the joint did to the point out of the free shape.
            const Vector3d place = placeOf(free, point) + times * way;
            copyPoint(free, now, point);  // with its weight
            put(free, point, place);
        };
        if (!holder && hasMoved(free, joined, point)) {  // the whole shape has gone to the joint
            moveAlong(1);
            continue;
        }
        if (!holder || holder->keepsEdits) {
            copyPoint(free, now, point);
            continue;
        }
        const int row = EdgeRows(now, holder->edge).rowOf(point);
        // With edgeFollows = 2 a pull of 3 moves the free edge by 6; with 0 the pull is lost.
        if (row == 0 && holder->edgeFollows > 0) moveAlong(holder->edgeFollows);
        const bool isLeg = row > 0 && row <= static_cast<int>(holder->order);
        // Where an elder joint holds the point too, only this single leg is taken, since the rest
        // of the row wasn't pulled.
        if (isLeg && isJoined(now, point, elders))
            inCorners.emplace_back(holder, point);
        else if (isLeg && std::ranges::find(pulled, holder) == pulled.end())
            pulled.push_back(holder);
    }
    // Only now have all edge points moved, from which the legs are placed.
    for (const auto& [joint, point] : inCorners) takeLeg(free, now, *joint, point);
    for (const JoinedRows* joint : pulled) takeLegs(free, joined, now, *joint);
    zq_boxdel(&free);
    // The next call takes `own` away, while keepLegs still needs the edges as they were.
    const ZqOwned<zq_surface> before(zq_srf_copy(own.get()));
    leaveKnotsOfJoints(std::move(own), free, joined, now, joints);
    for (const JoinedRows& joint : joints)
        keepLegs(free, *before, joint, [&](int row) {
            // Comparing addresses works because `pulled` points into the same list of joints.
            return std::ranges::count(pulled, &joint) &&
                   (joint.takesAllLegs || hasRowMoved(joined, now, joint.edge, row));
        });
    return pulled.empty() ? TakenEdits::Vertices : TakenEdits::Legs;
}

// Points that elder joints hold are left out, as their moves needn't come from an edit of this
// row. Other knots count as a move; a row that doesn't exist doesn't.
bool hasRowMoved(const zq_surface& joined, const zq_surface& now, SurfaceEdge edge, int row,
                 std::span<const JoinedRows> elders) {
    if (!haveSameKnots(joined, now)) return true;
    const EdgeRows rows(now, edge);
    if (row >= rows.across().cvCount()) return false;
    for (int i = 0; i < rows.along().cvCount(); ++i)
        if (hasMoved(joined, now, rows.point(row, i)) && !isJoined(now, rows.point(row, i), elders))
            return true;
    return false;
}

bool hasWholeMoved(const zq_surface& joined, const zq_surface& now) {
    if (!haveSameKnots(joined, now)) return true;
    const int count = now.u.cvCount() * now.v.cvCount();
    for (int point = 0; point < count; ++point)
        if (!hasMoved(joined, now, point)) return false;
    return true;
}

// Sets points of joints back to the joined shape if they are still exactly as in `left` and at
// most `most` away from it. They then no longer look edited. Points changed since stay.
void forgetEditsOfOther(zq_surface& now, const zq_surface& left, double most, const zq_surface& joined,
                        const zq_surface& free, std::span<const JoinedRows> joints) {
    if (!haveSameKnots(now, left) || !haveSameKnots(now, joined)) return;
    // Without equal knots the indices of the two shapes mean different points, so this second test
    // has to be left out.
    const bool isComparable = haveSameKnots(free, joined);
    const int count = now.u.cvCount() * now.v.cvCount();
    for (int point = 0; point < count; ++point) {
        // A joint of higher order may have had more rows.
        const bool isOfJoint =
            isJoined(now, point, joints) || (isComparable && hasMoved(free, joined, point));
        if (!isOfJoint || hasMoved(now, left, point)) continue;
        if ((placeOf(now, point) - placeOf(joined, point)).norm() <= most) copyPoint(now, joined, point);
    }
}

// Copies bit by bit, so that a later exact comparison finds the points no joint holds equal in
// both shapes.
void keepFreeRows(zq_surface& joined, const zq_surface& free, std::span<const JoinedRows> joints) {
    if (!haveSameKnots(joined, free)) return;
    const int count = free.u.cvCount() * free.v.cvCount();
    for (int point = 0; point < count; ++point)
        if (!holderOf(free, point, joints)) copyPoint(joined, free, point);
}

bool isJoined(const zq_surface& surface, int point, std::span<const JoinedRows> joints) {
    return holderOf(surface, point, joints) != nullptr;
}

bool giveBackRows(zq_surface& surface, const zq_surface& before, std::span<const JoinedRows> joints) {
    // False leaves the surface untouched: it lacks knots that the earlier shape has.
    const ZqOwned<zq_surface> own = refinedTo(surface, before);
    if (!own) return false;
    const int count = surface.u.cvCount() * surface.v.cvCount();
    for (int point = 0; point < count; ++point)
        if (isJoined(surface, point, joints)) copyPoint(surface, *own, point);
    zq_boxdel(&surface);
    return true;
}

bool runsBack(const zq_surface& surface, const JoinedRows& joint) {
    const EdgeRows edge(surface, joint.edge);
    const zq_surface::Direction& along = edge.along();
    // The rows that the joint shapes: the edge, its legs and the calm ones. One leg behind them is
    // needed to tell where the surface goes on.
    const int moved = static_cast<int>(joint.order) + 1 + joint.calmRows;
    if (moved + 1 >= edge.across().cvCount()) return false;
    int side = 0;  // on which lines turn round
    for (int i = 0; i < along.cvCount(); ++i) {
        const auto legOf = [&](int row) -> Vector3d {
            return placeOf(surface, edge.point(row + 1, i)) - placeOf(surface, edge.point(row, i));
        };
        const Vector3d behind = legOf(moved);
        bool mayRunBack = false;
        // A cheap test on control points first. Where no leg points against the one behind, the
        // line isn't sampled.
        for (int row = 0; row < moved; ++row) mayRunBack |= legOf(row).dot(behind) < 0;
        if (!mayRunBack) continue;
        const auto knots = along.knots.begin() + i;
        // The parameter at which control point i has most to say: the mean of `degree` knots. For
        // degree 3 and knots 0 0 0 1, point 1 gets (0 + 0 + 1) / 3 = 1/3.
        const double t = std::accumulate(knots, knots + along.degree, 0.) / along.degree;
        // The last column has none after it and uses the piece of edge before it: with 4 columns,
        // i = 3 takes points 2 and 3.
        const int next = std::min(i + 1, along.cvCount() - 1);
        const Vector3d normal =
            (placeOf(surface, edge.point(0, next)) - placeOf(surface, edge.point(0, next - 1)))
                .cross(legOf(0));
        const Turn turn =
            turnOf(*lineAcross(surface, joint.edge, t), moved, joint.order, Vector(normal.data()));
        // Lines that turn round on opposite sides of the edge's tangent plane mean that the
        // surface twists through between them.
        if (turn.runsBack || turn.side * side < 0) return true;
        if (turn.side != 0) side = turn.side;
    }
    return false;
}

double legLength(const zq_surface& surface, SurfaceEdge edge, int row, bool atEnd) {
    const EdgeRows rows(surface, edge);
    const int i = atEnd ? rows.along().cvCount() - 1 : 0;
    return row < 1 || row >= rows.across().cvCount()
               ? 0
               : (placeOf(surface, rows.point(row, i)) - placeOf(surface, rows.point(row - 1, i))).norm();
}

void scaleLegs(zq_surface& surface, const JoinedRows& joint, int row, double atStart, double atEnd) {
    const EdgeRows rows(surface, joint.edge);
    const int columns = rows.along().cvCount(), last = static_cast<int>(joint.order);
    if (row < 1 || row > last || last >= rows.across().cvCount()) return;
    for (int i = 0; i < columns; ++i) {
        // The factor changes evenly from column to column. The lower bound of 1 avoids dividing by
        // zero with a single column.
        const double factor = std::lerp(atStart, atEnd, i / std::max(1., columns - 1.));
        const Vector3d leg = placeOf(surface, rows.point(row, i)) - placeOf(surface, rows.point(row - 1, i));
        // Moving the further legs' points by as much keeps those legs as they are. A leg of 4 with
        // factor 1.5 moves its end and all points up to the last leg by 2. The leg is measured
        // before, since its end moves first.
        for (int k = row; k <= last; ++k)
            put(surface, rows.point(k, i), placeOf(surface, rows.point(k, i)) + (factor - 1) * leg);
    }
    zq_boxdel(&surface);
}

// Lets functions that take surfaces work on a curve, as the lower edge of a sheet one unit high.
// curveOf reads an edge of such a sheet back.
ZqOwned<zq_surface> sheetOf(const zq_spline& curve) {
    const double up[] = {0, 0, 1};
    return ZqOwned<zq_surface>(zq_srf_extr_bs(&curve, up, 1, 0, 1));
}
ZqOwned<zq_spline> curveOf(const zq_surface& sheet) {
    return ZqOwned<zq_spline>(zq_bs_srf_e(&sheet, 0));
}
