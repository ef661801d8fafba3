/*
 * Brings edges of a surface, or ends of a curve, to chains of masters. run() leads: it copies the
 * free shape into the world, finds a Goal for each complete side, gives the goals to joinSurface
 * or joinCurve, and takes the result back to the node. A Goal ties a side to the rows it may use
 * and to a Joint, which answers places and normals on the masters by a share from 0 to 1. Curves
 * travel as sheets, so that both kinds share run(). Rows are numbered by complete sides, which
 * run() and jointsKept must count alike.
 */
#include <algorithm>
#include <cmath>
#include <utility>

#include "base/in_order.h"
#include "base/rounding.h"
#include "commands/editors/align.h"
#include "commands/editors/sheets.h"
#include "construction/contacts/contact_chain.h"
#include "geometry/joint_neighbours.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/evaluate/standstills.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "scene/records.h"
#include "scene/shapes/geometry.h"
#include "shapes/blends/align.h"
#include "shapes/joints/edge_parts.h"
#include "shapes/joints/joint_solver.h"
#include "shapes/rebuild/refit.h"
#include "shapes/regions/project.h"

using qxLinear::Point;
using qxLinear::Vector;

/// What one side is brought to.
template <class Kind>
struct AlignOf<Kind>::Goal {
    // Points into the sides of the command, which therefore mustn't grow or shrink while goals are
    // alive. jointsKept leaves it null, so findGoal and project take the side as a parameter
    // instead of reading it here.
    const AlignSide* side = nullptr;
    JoinedRows rows;
    Joint joint;
    std::vector<MoContact> masters;
    std::vector<std::pair<Dag_node*, UvCurve>> drawn;  ///< what the edge was thrown to
};

// Two or more go through MoMultiContact and come back in its order; a single one needs none.
template <class Kind>
std::vector<MoContact> AlignOf<Kind>::mastersOf(const AlignSide& side) const {
    const std::vector<MoContact> chain(side.masters.begin(), side.masters.end());
    if (chain.size() < 2) return chain;
    const MoMultiContact ordered(chain);
    return {ordered.begin(), ordered.end()};
}

/// 0 where it is to be that of the master's normals.
template <class Kind>
Vector AlignOf<Kind>::directionOf(const AlignSide& side) const {
    // The zero vector is a signal: callers test length2() > 0 before they use the direction.
    // Something picked counts even where the preset is Normal.
    if (side.direction.preset == MO_VectorPlacement::Normal && !side.picked) return {};
    return MO_vector_placement_direction(side.direction, side.picked ? side.picked->value : nullptr);
}

// Expects inWorld in world coordinates and goal.rows already set, since the edge is read from
// there. Fills masters and joint, and with a projection also drawn. Any answer but Done means that
// the goal can't be used.
template <class Kind>
int AlignOf<Kind>::findGoal(const AlignSide& side, const zq_surface& inWorld, Goal& goal) const {
    goal.masters = mastersOf(side);
    // A master on the slave's own node is refused: joining would move the master along with the
    // slave.
    for (const MoContact& master : goal.masters)
        if (!master.hasPlace() || master.node() == (*slave)->node()) return CannotStart;
    if (!side.picked && side.way != AlignSide::Way::Plain &&
        side.direction.preset == MO_VectorPlacement::Picked)
        return CannotStart;  // what was picked is missing
    if (!isCurve() && side.way == AlignSide::Way::Projected && !goal.masters[0].isFreeCurve())
        return project(side, inWorld, goal);
    const Joint whole = chainAsNeighbour(goal.masters);
    if (!whole) return NoMaster;
    // A curve's end needs just one place, which joinEnd looks up by side.place; from and to play
    // no part.
    if (isCurve()) {
        goal.joint = whole;
        return Done;
    }
    // from may be larger than to, which runs the part backwards, but a part without length gives
    // the edge nothing to lie on.
    if (std::abs(side.to - side.from) < 1e-6) return NoStretch;
    const bool isPart = side.from != 0 || side.to != 1;
    goal.joint =
        isPart ? jointBeside(jointPart(whole, side.from, side.to), inWorld, goal.rows.edge, JointFit::Whole)
               : jointBeside(whole, inWorld, goal.rows.edge);
    return goal.joint ? Done : NoMaster;
}

/// The slave's own edge lands on the masters' surfaces, all of it.
template <class Kind>
int AlignOf<Kind>::project(const AlignSide& side, const zq_surface& inWorld, Goal& goal) const {
    // Throws the edge onto each master's surface, makes a joint of each piece, sorts the pieces
    // along the edge and demands that together they cover it from 0 to 1. One piece becomes the
    // joint itself, several are put in a row.
    const int edge = side.boundary;
    const ZqOwned<zq_spline> line(zq_bs_srf_e(&inWorld, edge));
    const Vector direction = directionOf(side);
    const double tolerance = tolerances.lines;
    struct Part {
        double from, to;  ///< shares of the edge
        Joint joint;
    };
    std::vector<Part> parts;
    const Joint own = jointOnCurve(*line, line->start(), line->end());
    std::vector<const Dag_node*> seen;
    for (const MoContact& master : goal.masters) {
        const zq_surface* surface = master.surface(true);
        // Two contacts may lie on the same surface. It is taken once, or its pieces would come up
        // twice.
        if (!surface || std::ranges::find(seen, master.node()) != seen.end()) continue;
        seen.push_back(master.node());
        // Shared, because the joints made below outlive this loop and go on asking the surface.
        const std::shared_ptr<const zq_surface> kept(zq_srf_copy(surface), ZqDelete());
        for (UvCurve& curve : direction.length2() > 0 ? MO_project_along(*line, *kept, direction, tolerance)
                                                      : MO_project_normal(*line, *kept, tolerance)) {
            // A copy of its own for the joint, since curve itself is moved into goal.drawn further
            // down.
            const std::shared_ptr<const zq_spline> uv(zq_copy(curve.spline.get()), ZqDelete());
            Joint joint = jointOn(*kept, [uv](double share, double* at) {
                double place[4];
                zq_eval_bs_0(std::lerp(uv->start(), uv->end(), share), uv.get(), place);
                at[0] = place[0], at[1] = place[1];
            });
            // Wrapped so that the function itself holds kept: the surface then lives as long as
            // any copy of the joint.
            joint.at = [kept, at = joint.at](double share, JointOrder order) { return at(share, order); };
            /// Where the edge passes over a place of the part.
            const auto above = [&](double share) {
                // Goes back from a place on the master, along the direction or else the normal
                // there, to the edge. Gives the share of the edge it meets and how far it misses.
                // Without ground the miss is HUGE_VAL, so the piece is dropped.
                const auto ground = joint.at(share, JointOrder::Tangent);
                if (!ground) return std::pair(0., HUGE_VAL);
                Vector way = direction.length2() > 0 ? direction : ground->normal;
                way.normalize();
                double t = 0;
                Point onEdge, onLine;
                MO_cls_pt_bs_along_dir(line.get(), ground->place.data(), way.data(), &t, onEdge.data(),
                                       onLine.data());
                // From parameter to share: on an edge from 2 to 6, t = 3 gives 0.25.
                return std::pair((t - line->start()) / (line->end() - line->start()),
                                 distance(onEdge, onLine));
            };
            const auto [from, offStart] = above(0);
            const auto [to, offEnd] = above(1);
            // Both ends of a piece must lie over the edge. With a tolerance of 0.01, a miss of
            // more than 0.1 at either end rules the piece out.
            if (std::max(offStart, offEnd) > 10 * tolerance) continue;
            parts.push_back({from, to, std::move(joint)});
            goal.drawn.emplace_back(master.node(), std::move(curve));
        }
    }
    // Sorted by the middle, which is the same whichever way a piece runs, so turning them round
    // can wait for the loop below.
    std::ranges::sort(parts, {}, [](const Part& part) { return part.from + part.to; });
    constexpr double kGap = 1e-3;  // a share of the edge that may miss between two surfaces
    double reached = 0;
    std::vector<Joint> joints;
    std::vector<double> ends;
    // reached is how far the edge is covered. After a piece that ends at 0.4, one from 0.4005
    // still follows on, but one from 0.402 leaves a gap and ends it all. A piece that ends within
    // what is covered adds nothing and is left out.
    for (Part& part : parts) {
        if (part.from > part.to) part.joint = reversedJoint(part.joint), std::swap(part.from, part.to);
        if (part.from > reached + kGap) return NoMaster;
        if (part.to <= reached) continue;
        reached = part.to;
        joints.push_back(std::move(part.joint)), ends.push_back(part.to);
    }
    if (joints.empty() || reached < 1 - kGap) return NoMaster;
    // The last piece may stop up to kGap short of the end; the row of joints must still answer up
    // to 1.
    ends.back() = 1;
    goal.joint = joints.size() == 1 ? joints[0] : jointInRow(std::move(joints), std::move(ends));
    return Done;
}

/// Those at the ends of the master's part that the edge lies on.
template <class Kind>
void AlignOf<Kind>::takeMasterLegs(const AlignSide& side, const JoinedRows& rows, zq_surface& inWorld) const {
    // Works for a single master whose contact is a line of constant u or v on a surface, as just
    // there rows run beside the line. In other cases the slave keeps its own legs.
    const MoContact& master = *side.masters[0];
    const zq_surface* whole = side.masters.size() == 1 ? master.surface(true) : nullptr;
    const auto& place = master.contact();
    if (!side.takesMasterLegs || !whole || !place.isLine()) return;
    const zq_spline& course = *master.uvCurve();
    // The parameter that changes along the line: the bool picks index 0, u, where v is constant,
    // and index 1, v, otherwise.
    const auto placeAt = [&](double share) {
        return nurbs::pointAt(
            course, std::lerp(course.start(), course.end(), share))[place.type != MO_CmdContact::AtV];
    };
    const auto [from, to] = std::minmax({placeAt(side.from), placeAt(side.to)});
    // Cut to the part in use, so that the legs at its ends can be read from the first and last
    // control points. If nothing comes back, the whole surface serves.
    const ZqOwned<zq_surface> part(
        MS_trim_to_edge_range(whole, {.constantV = place.type == MO_CmdContact::AtV}, from, to));
    const zq_surface* const surface = part ? part.get() : whole;
    const bool constantV = place.type == MO_CmdContact::AtV;
    const auto& across = constantV ? surface->v : surface->u;
    const SurfaceEdge edge{constantV,
                           std::abs(place.value - across.end()) < std::abs(place.value - across.start())};
    const Joint theirs = jointOnEdge(*surface, edge);
    const auto start = theirs.at(0, JointOrder::Position), end = theirs.at(1, JointOrder::Position);
    Point own;
    const ZqOwned<zq_spline> line(zq_bs_srf_e(&inWorld, side.boundary));
    zq_eval_bs_0(line->start(), line.get(), own.data());
    // If the slave's edge begins nearer to the end of theirs, the two run against each other, and
    // the legs are compared crosswise: atEnd 0 then reads their end 1.
    const bool isOpposite = start && end && distance(own, end->place) < distance(own, start->place);
    for (int row = 1; row <= static_cast<int>(rows.order); ++row) {
        double factors[2];
        for (const int atEnd : {0, 1}) {
            const double now = legLength(inWorld, rows.edge, row, atEnd),
                         wanted =
                             legLength(*surface, edge, row, atEnd != isOpposite) * side.legFactors[row - 1];
            // With a leg of 2 here, one of 3 there and a leg factor of 0.5, wanted is 1.5 and the
            // factor 0.75. A leg without length can't be scaled, and one of the master without
            // length would flatten ours, so both leave 1.
            factors[atEnd] = now > 0 && wanted > 0 ? wanted / now : 1;
        }
        scaleLegs(inWorld, rows, row, factors[0], factors[1]);
    }
}

/// Where it may have more rows than it has
template <class Kind>
void AlignOf<Kind>::makeRoomBesideOthers(zq_surface& shape, std::span<const JoinedRows> rows) const {
    int degrees[2];
    // The degree goes up by one for each row that is missing. If others hold 2 rows and a tangent
    // joint with 1 calm row needs 3, that makes 5; a direction of degree 3 with 4 points then gets
    // degree 4. Where others hold no rows, nothing is raised.
    for (const bool v : {false, true}) {
        const auto& direction = nurbs::directionOf(shape, v);
        int needed = rowsOfOthers(v);
        if (needed > 0)
            for (const JoinedRows& its : rows)
                if (its.edge.constantV == v) needed += static_cast<int>(its.order) + 1 + its.calmRows;
        degrees[v] = direction.degree + std::max(0, needed - direction.cvCount());
    }
    zq_srf_up_mu_mv(&shape, degrees[0], degrees[1]);
}

/// Where it has no other rows, the opposite edge goes along.
template <class Kind>
bool AlignOf<Kind>::takesAllRows(const JoinedRows& rows) const {
    return structure.isFixed && static_cast<int>(rows.order) + 1 == rowsAcross(rows.edge.constantV);
}

// Tells which joints this command holds on a node; none if the node isn't its slave or the slave
// is a curve. Nothing is moved here.
template <class Kind>
std::vector<JointTask> AlignOf<Kind>::jointsKept(const Dag_node* node, const zq_surface& inWorld) const {
    std::vector<JointTask> joints;
    if (!slave || (*slave)->node() != node || isCurve()) return joints;
    const std::vector<JoinedRows> rows = joinedRows();
    for (size_t number = 0; const AlignSide& side : sides) {
        if (!side.isComplete()) continue;
        Goal goal;
        // Counted on before findGoal may fail: a side without a goal still has its place in rows,
        // and the sides after it would otherwise get the wrong one.
        goal.rows = rows[number++];
        if (findGoal(side, inWorld, goal) != Done) continue;
        joints.push_back({goal.rows.edge, goal.joint, goal.rows.order});
        joints.back().manner.takesAllRows = takesAllRows(goal.rows);
    }
    return joints;
}

/// Answers which rows it has left to elder commands.
template <class Kind>
int AlignOf<Kind>::joinSurface(zq_surface& inWorld, const std::vector<Goal>& goals,
                               std::vector<JoinedRows>& elders) {
    std::vector<JointTask> tasks;
    std::vector<Vector> directions;
    // Needed, not just faster: task.manner.direction points into this vector, and growing would
    // move the numbers away from under it.
    directions.reserve(goals.size());
    for (const Goal& goal : goals) {
        // Before the joining, which starts from these legs, and before the copy that a second
        // attempt begins with.
        takeMasterLegs(*goal.side, goal.rows, inWorld);
        JointTask& task = tasks.emplace_back(goal.rows.edge, goal.joint, goal.rows.order);
        task.manner.calmRows = goal.rows.calmRows;
        task.manner.takesAllRows = takesAllRows(goal.rows);
        const Vector& direction = directions.emplace_back(directionOf(*goal.side));
        const bool isLed = goal.side->way == AlignSide::Way::Along && goal.rows.order > JointOrder::Position;
        const bool isGiven = direction.length2() > 0;
        if (isLed && isGiven) task.manner.direction = direction.data();
        task.manner.followsNormals = isLed && !isGiven;
    }
    // A fixed structure allows no spans beyond its own, hence 0.
    const int mostSpans = structure.isFixed ? 0 : tolerances.mostSpans;
    // A patch without a vertex of its own closes as a whole, and more calmly.
    const bool isPatch = goals.size() == 4 && std::max(freeRows(false), freeRows(true)) <= 0;
    const auto join = [&](zq_surface& shape) {
        return isPatch ? closeJoints(shape, tasks, tolerances.joint(), mostSpans)
                       : alignEdges(shape, tasks, tolerances.joint(), mostSpans);
    };
    const ZqOwned<zq_surface> before(zq_srf_copy(&inWorld));
    JointAlignment result = join(inWorld);
    // An edge that no way along the direction leads to its master goes there first, and the rows behind it follow.
    std::vector<JointTask> beside;
    // Negated so that a gap of NaN counts as too far, too. These tasks ask for position alone and
    // carry no direction, so the edge is free to take another way.
    for (size_t i = 0; i < tasks.size(); ++i)
        if (tasks[i].manner.direction && !(result.each[i].gap <= tolerances.apart))
            beside.emplace_back(tasks[i].edge, tasks[i].joint, JointOrder::Position);
    if (!beside.empty()) {
        // The second attempt starts from the shape before the first, not from its result, and then
        // takes its place in inWorld.
        zq_surface* again = zq_srf_copy(before.get());
        alignEdges(*again, beside, tolerances.joint(), mostSpans);
        result = join(*again);
        zq_surface* to = &inWorld;
        zq_srf_transfer(&again, to);
    }
    // Joining may have pulled the shape off joints that other commands hold on the same node. Then
    // their rows are given back from the node's present shape, and since this can disturb our own
    // edges, every joint is measured anew and must still be met.
    const ElderJoints elder((*slave)->node(), command(), inWorld);
    if (std::isfinite(result.left.gap) && !elder.areMet(inWorld)) {
        const ZqOwned<zq_surface> now = MO_copy_world_surface((*slave)->node(), (*slave)->path());
        elders = elder.rows();
        result.reached = giveBackRows(inWorld, *now, elders);
        for (size_t i = 0; i < tasks.size(); ++i) {
            result.each[i] = measureJoint(inWorld, tasks[i].edge, tasks[i].joint);
            result.reached &= MO_is_joint_met(inWorld, tasks[i], tolerances.joint());
        }
    }
    // A side may have been joined with a lower order than it asks for. It is now measured by the
    // order asked, so the answer is Done if the shape happens to meet that as well, and StaysOff
    // if not.
    for (size_t i = 0; i < tasks.size(); ++i) {
        const JointOrder asked = orderAsked(*goals[i].side);
        if (tasks[i].order >= asked) continue;  // else there are too few rows: it may be smooth all the same
        tasks[i].order = asked;
        result.each[i] = measureJoint(inWorld, tasks[i].edge, tasks[i].joint);
        result.reached &= MO_is_joint_met(inWorld, tasks[i], tolerances.joint());
    }
    // Four numbers for each goal, in the order of the goals.
    left.clear();
    for (const JointDeviation& d : result.each)
        left.insert(left.end(), {d.gap, d.angle, d.curvature, d.change});
    if (!std::isfinite(result.left.gap)) return Missed;
    return result.reached ? Done : StaysOff;
}

namespace {

// From the end point to the one beside it, in true coordinates; the curve needs at least two
// points.
Vector legOf(const zq_spline& curve, int end) {
    const int last = curve.cvCount() - 1;
    const double *at = curve.cv(end ? last : 0), *beside = curve.cv(end ? last - 1 : 1);
    return Vector(beside) / curve.weightOf(beside) - Vector(at) / curve.weightOf(at);
}
// The reverse of legOf: sets the second point from the end, whose own place and weight stay, and
// keeps the weight of the second.
void putLeg(zq_spline& curve, int end, const Vector& leg) {
    const int last = curve.cvCount() - 1;
    const double* at = curve.cv(end ? last : 0);
    double* beside = curve.cv(end ? last - 1 : 1);
    for (int c = 0; c < 3; ++c) beside[c] = (at[c] / curve.weightOf(at) + leg[c]) * curve.weightOf(beside);
    zq_boxdel(&curve);
}

/// Along a curve. Off its end a slave runs on, whichever way it was drawn; elsewhere it keeps to its side.
Vector wayAlong(const zq_spline& master, const Point& place, bool isAtEnd, const Vector& leg) {
    double t = 0;
    if (!zq_cls_pt_bs(&master, place.data(), &t)) return {};
    const Vector way = nurbs::directionAt(master, t);
    // The direction of a curve points into it at its start and off it at its end, so at the start
    // it is turned round to lead off.
    const bool isNearStart = t - master.start() < master.end() - t;
    return (isAtEnd ? isNearStart : dot(way, leg) < 0) ? -way : way;
}

}  // namespace

// Moves the end to its place first, then turns its leg, then aligns tangent, curvature and change
// as far as asked. The curve is altered even when the answer is Missed, so callers pass one they
// can throw away.
template <class Kind>
int AlignOf<Kind>::joinEnd(zq_spline& curve, const Goal& goal, JointOrder asked) const {
    const int end = goal.side->boundary, order = static_cast<int>(asked);
    const auto ground = goal.joint.at(goal.side->place, JointOrder::Change);
    if (!ground) return NoMaster;
    Point now;
    zq_eval_bs_0(end ? curve.end() : curve.start(), &curve, now.data());
    const Vector way = ground->place - now;
    // The end and as many points behind it as the order counts are shifted by the same vector, so
    // the legs between them keep their shape. The curve must have order + 1 points at least.
    for (int row = 0; row <= order; ++row) {  // its legs go along
        double* cv = curve.cv(end ? curve.cvCount() - 1 - row : row);
        for (int c = 0; c < 3; ++c) cv[c] += way[c] * curve.weightOf(cv);
    }
    zq_boxdel(&curve);
    if (order == 0) return Done;

    // The contact under the place: a chain goes on at the same speed everywhere.
    const MoContact* master = &goal.masters[0];
    // Looks for the contact nearest to the place; at a corner that two share, the first wins. One
    // that gives no place counts as infinitely far.
    double least = HUGE_VAL;
    for (const MoContact& each : goal.masters) {
        const Joint joint = contactAsNeighbour(each);
        const auto there = joint.at(shareNearest(joint, ground->place), JointOrder::Position);
        const double far = there ? distance(there->place, ground->place) : HUGE_VAL;
        if (far < least) least = far, master = &each;
    }
    const int both = order == 1 ? 1 : 3;  // a tangent, or with it the curvature
    const Vector leg = legOf(curve, end);
    // Changes where the leg points but not how long it is. A zero vector can't be normalized and
    // leaves the leg as it was.
    const auto turn = [&](Vector to) {
        if (to.normalize()) putLeg(curve, end, to * leg.length());
    };
    int status;
    if (master->isFreeCurve()) {
        // A closed chain has no end to run off from, so place 0 or 1 counts as an end just where
        // first and last place lie apart.
        const auto first = goal.joint.at(0, JointOrder::Position),
                   last = goal.joint.at(1, JointOrder::Position);
        const bool isOpen = first && last && distance(first->place, last->place) > get_point_coincident_tol();
        const double place = goal.side->place;
        turn(wayAlong(*master->xyzCurve(true), ground->place, isOpen && std::min(place, 1 - place) < 1e-9,
                      leg));
        status = MO_align_crv_to_contact(&curve, end, master->xyzCurve(true), both);
        if (status == ALIGN_DONE && order == 3)
            status = MO_align_crv_change(&curve, end, master->xyzCurve(true));
        return status == ALIGN_DONE ? Done : Missed;
    }
    MO_SurfaceContact contact{master->surface(true), master->uvCurve()};
    if (master->contact().isLine()) contact.leave = MO_SurfaceContact::ACROSS_IN_PARAMETERS;
    if (goal.side->way == AlignSide::Way::Plain) {
        // Which of the two ways across it takes: off an edge, and not back over the surface
        if (ground->beyond.length2() > 0) turn(ground->beyond);
        // It turns first, and keeps its length.
        if (MO_align_crv_to_contact(&curve, end, contact, 1) == ALIGN_DONE) turn(legOf(curve, end));
    } else {
        contact.leave = MO_SurfaceContact::AS_IT_DOES;
        Vector direction = directionOf(*goal.side);
        double* beside = curve.cv(end ? curve.cvCount() - 2 : 1);
        // How steeply the direction meets the tangent plane. Near 0 it runs along the plane and
        // would reach it very far away or not at all, so the leg then stays; without a direction
        // it is 0, too.
        const double slope = direction.normalize() ? dot(direction, ground->normal) : 0;
        if (std::abs(slope) > 1e-3) {  // along the direction into the tangent plane
            const Vector leg = Vector(beside) / curve.weightOf(beside) - Vector(ground->place);
            // Takes the height of the leg over the plane away: at a height of 2 and a slope of 0.5
            // the point goes -4 along the direction, which lowers it by 2.
            const Vector move = direction * (-dot(leg, ground->normal) / slope);
            for (int c = 0; c < 3; ++c) beside[c] += move[c] * curve.weightOf(beside);
        }
    }
    status = MO_align_crv_to_contact(&curve, end, contact, both);
    if (status == ALIGN_DONE && order == 3) status = MO_align_crv_change(&curve, end, *ground);
    return status == ALIGN_DONE ? Done : Missed;
}

/// Where it has too few vertices for that, it may have it all the same, as lines that go on in each other do: then nothing moves.
template <class Kind>
bool AlignOf<Kind>::hasOrderAsked(const zq_spline& curve, const Goal& goal) const {
    const JointOrder asked = orderAsked(*goal.side);
    if (goal.rows.order >= asked) return true;
    const ZqOwned<zq_spline> finer(zq_bs_copy(&curve));
    // Raising the degree adds points without changing the shape: a line asked for curvature goes
    // from degree 1 to 3 and has 4 points. This copy is joined on trial, and if no point moves
    // farther than the gap allowed, the curve already had what was asked.
    zq_set_deg_bs(finer.get(), curve.degree + static_cast<int>(asked));
    const ZqOwned<zq_spline> joined(zq_bs_copy(finer.get()));
    if (joinEnd(*joined, goal, asked) != Done) return false;
    for (int i = 0; i < finer->cvCount(); ++i)
        if (distance(nurbs::controlPoint(*finer, i), nurbs::controlPoint(*joined, i)) > tolerances.gap)
            return false;
    return true;
}

// Unwraps the curve from its sheet, joins its ends one after the other and wraps it again. If an
// end fails, the sheet is left as it came.
template <class Kind>
int AlignOf<Kind>::joinCurve(ZqOwned<zq_surface>& sheet, const std::vector<Goal>& goals) {
    const ZqOwned<zq_spline> curve = curveOf(*sheet);
    left.clear();
    for (const Goal& goal : goals)
        if (const int status = joinEnd(*curve, goal, goal.rows.order)) return status;
    // Asked when both ends are in place, since joining the second may still move points near the
    // first.
    const bool isReached =
        std::ranges::all_of(goals, [&](const Goal& goal) { return hasOrderAsked(*curve, goal); });
    sheet = sheetOf(*curve);
    for (const Goal& goal : goals)
        calmRows(*sheet, goal.rows.edge, static_cast<int>(goal.rows.order) + 1, goal.rows.calmRows);
    return isReached ? Done : StaysOff;
}

/// What an edge was thrown to stays on the surfaces, unless nobody wants to see it.
template <class Kind>
void AlignOf<Kind>::drawProjected(std::vector<Goal>& goals) {
    // Sides without curves to show go to showOnEach as well, with an empty map. Curves on the same
    // node are gathered in one entry, and are moved out of the goals, which are of no use for
    // drawing afterwards.
    for (AlignSide& side : sides) {
        MapInOrder<Dag_node*, UvCurves> wanted;
        for (Goal& goal : goals)
            if (goal.side == &side && side.drawsCurves)
                for (auto& [node, curve] : goal.drawn) wanted[node].push_back(std::move(curve));
        this->showOnEach(side.drawn,
                         {std::make_move_iterator(wanted.begin()), std::make_move_iterator(wanted.end())});
    }
}

namespace {

/// On the way to the world and back numbers are rounded.
bool isUnchanged(const zq_surface& now, const zq_surface& before) {
    // Knots are compared exactly, as moving a shape leaves them alone; just the points are
    // rounded.
    if (now.u.knots != before.u.knots || now.v.knots != before.v.knots || now.cvs.size() != before.cvs.size())
        return false;
    double size = 0, moved = 0;
    for (size_t i = 0; i < now.cvs.size(); ++i) {
        size = std::max(size, std::abs(now.cvs[i]));
        moved = std::max(moved, std::abs(now.cvs[i] - before.cvs[i]));
    }
    // Measured against the largest number in the shape, since rounding grows with it.
    return moved <= qx::kNoise * size;
}

}  // namespace

/// The slave has been made with another shape. It is joined again to what each checkpoint had joined it to, one after the other.
template <class Kind>
static void joinCheckpointsAgain(AlignOf<Kind>& align) {
    // Compares pointers, not shapes: one checkpoint with a joined shape of its own is enough to
    // show that there is nothing to do again.
    const auto isJoined = [](const AlignCheckpoint& each) {
        return each.shapes.free.get() != each.shapes.joined.get();
    };
    if (std::ranges::any_of(align.checkpoints, isJoined)) return;
    // Emptied for the time being: run() below calls this function whenever there are checkpoints,
    // and would otherwise never come to an end.
    std::vector<AlignCheckpoint> all = std::exchange(align.checkpoints, {});
    const std::vector<AlignSide> sides = align.sides;
    const AlignStructure structure = align.structure;
    for (AlignCheckpoint& each : all) {
        align.sides = each.sides, align.structure = each.structure;
        for (size_t i = 0; i < each.drawn.size() && i < align.sides.size(); ++i)
            for (const auto& curve : each.drawn[i].curves) align.sides[i].drawn.emplace_back(curve.value);
        align.run();
        AlignShapes& shapes = align.changed.of(*align.slave);
        each.shapes = shapes;
        // What the slave looks like now becomes the free shape for the next checkpoint, so each
        // builds on the one before, and the run that called this builds on the last.
        shapes = {};
        shapes.original = shapes.free = shapes.joined = OwnShape<zq_surface>(MO_sheet_of(*align.slave));
    }
    align.sides = sides, align.structure = structure, align.checkpoints = std::move(all);
}

template <class Kind>
int AlignOf<Kind>::run() {
    if (!MO_sheet_of(*slave)) return CannotStart;
    if (!checkpoints.empty()) joinCheckpointsAgain(*this);
    for (AlignSide& side : sides) leadDirection(side);
    // First the shapes, then the rebuilding, then the rows: the free shape must have its final
    // structure before its rows are shared out.
    Aligned& shapes = takeOver();
    rebuild(shapes);
    const std::vector<JoinedRows> rows = joinedRows();
    // Nobody may add rows to a fixed structure or a curve, so a shortage ends it here, before
    // anything is moved. Other surfaces can get more in makeRoomBesideOthers.
    if ((structure.isFixed || isCurve()) && std::min(freeRows(false), freeRows(true)) < 0)
        return rows.size() > 1 ? TooFewRowsForTwo : TooFewRows;

    // A copy of the free shape, not of what the last run made, so that repeated runs don't add up.
    ZqOwned<zq_surface> shape(zq_srf_copy(shapes.free.get()));
    double toWorld[4][4], back[4][4];
    (*slave)->worldMatrixArray(toWorld);
    (*slave)->inverseWorldMatrixArray(back);
    zq_transform(shape.get(), toWorld);
    if (!structure.isFixed && !isCurve()) makeRoomBesideOthers(*shape, rows);
    std::vector<Goal> goals;
    for (const AlignSide& side : sides) {
        if (!side.isComplete()) continue;
        // This reference holds until the next emplace_back. The size less one is the number of
        // this complete side among the rows.
        Goal& goal = goals.emplace_back();
        goal.side = &side, goal.rows = rows[goals.size() - 1];
        if (const int status = findGoal(side, *shape, goal)) return status;
    }
    std::vector<JoinedRows> elders;
    const int status = isCurve() ? joinCurve(shape, goals) : joinSurface(*shape, goals, elders);
    // StaysOff goes on, and the slave is shown as near as it came; the others leave the node's
    // shape as it is.
    if (status != Done && status != StaysOff) return status;

    zq_transform(shape.get(), back);
    // After the way back, because the free shape and the node's sheet are both in the node's own
    // coordinates.
    keepFreeRows(*shape, *shapes.free, rows);
    if (!elders.empty()) giveBackRows(*shape, *MO_sheet_of(*slave), elders);
    if (!isUnchanged(*shape, *MO_sheet_of(*slave))) MO_show_sheet(*slave, *shape);
    shapes.joined = OwnShape<zq_surface>(MO_sheet_of(*slave));
    shapes.pulls.keepLeft(shapes.free);
    drawProjected(goals);
    // A fold that the free shape already had isn't blamed on the joint. It is asked after a status
    // of Done alone, so StaysOff is passed on unchanged.
    const auto foldsBack = [&](const JoinedRows& joint) {
        return runsBack(*shape, joint) && !runsBack(*shapes.free, joint);
    };
    return status == Done && std::ranges::any_of(rows, foldsBack) ? FoldsBack : status;
}

// Of each kind what this file has
template struct AlignOf<Align>;
// The bodies stand in this source file, so other files can't make them for a kind of their own: a
// further kind needs such a line here.
template struct AlignOf<SurfaceAlign>;
