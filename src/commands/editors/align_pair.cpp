/*
 * Aligns two partners, curves or surface edges, and runs again from the shapes they had before
 * they were joined, not from the joined ones. run() gives back what no longer gives way, lets
 * takeOver() carry users' edits from the joined shape back to the one before it, puts these starts
 * in place, and then calls join(). What was joined is kept as `after`, so that the next run can
 * tell an edit from its own work. rowsOf() describes a partner's edge to both the edit code and to
 * others that ask through rowsKept() and jointsKept(). The applied and former leg lengths have to
 * stay in step with the `before` shapes, which is why run(), undo(), replace() and beginAgain()
 * all touch them.
 */
#include "commands/editors/align_pair.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "commands/commands.h"
#include "commands/editors/shared_start.h"
#include "commands/history.h"
#include "commands/new_parameters.h"
#include "commands/surfaces/project.h"
#include "display/entities/displayables.h"
#include "geometry/boundary_alignment.h"
#include "geometry/edits/reshape.h"
#include "geometry/joint_neighbours.h"
#include "geometry/world_copies.h"
#include "nurbs/curves/forms.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/chains/chains.h"
#include "shapes/joints/joined_rows.h"
#include "shapes/rebuild/surface_rebuild.h"

namespace {

const CommandRow row(AlignPair::kNumber, kPlainCommand, makeCommand<AlignPair>);

using Spline = ZqOwned<zq_spline>;

// What a command may have changed, as it is now
const zq_spline* shapeOf(const Reshaped<zq_spline>& its) {
    return DAG_get_zq_spline(its.whose);
}
const zq_surface* shapeOf(const Reshaped<zq_surface>& its) {
    return DAG_get_zq_surface(its.whose);
}
const zq_spline* shapeOf(const Reshaped<zq_spline, MO_Curve_on_Surface*>& its) {
    return DAG_cos_get_spline(its.whose);
}
template <class Shape>
ZqOwned<Shape> copyOf(const Shape* shape) {
    return ZqOwned<Shape>(shape ? zq_copy(shape) : nullptr);
}

ZqOwned<zq_surface> asSheet(const zq_surface& surface) {
    return copyOf(&surface);
}
/// Curves on surfaces have two coordinates.
ZqOwned<zq_surface> asSheet(const zq_spline& curve) {
    // The coordinates are added in place, so this works on a copy and the caller's curve keeps its
    // two.
    const Spline inSpace = copyOf(&curve);
    if (curve.dim < 3) zq_bs_dim_up(inSpace.get());
    return sheetOf(*inSpace);
}
void putSheet(OwnShape<zq_surface>& shape, const zq_surface& sheet) {
    shape = copyOf(&sheet);
}
void putSheet(OwnShape<zq_spline>& shape, const zq_surface& sheet) {
    Spline curve = curveOf(sheet);
    // The old shape tells how many coordinates the new one needs, so it is read before it is
    // replaced and mustn't be null.
    if (shape->dim < 3) zq_bs_dim_down(curve.get(), shape->dim);
    shape = std::move(curve);
}

}  // namespace

// The header declares this instantiation extern, so one source file has to hold it, or linking
// fails.
template class CommandOf<AlignPair>;

// Options up to ALIGN_BOTH work as bits, one for each partner. Those that move a whole shape lie
// ALIGN_BOTH higher: ALIGN_MOVE_SECOND less ALIGN_BOTH is ALIGN_SECOND, which matches partner 1
// and not partner 0. From ALIGN_NEIGHBOURS on, both are meant.
bool AlignPair::moves(int partner) const {
    const auto isMeant = [=](int option) {
        if (option >= ALIGN_NEIGHBOURS) return true;
        return ((option > ALIGN_BOTH ? option - ALIGN_BOTH : option) &
                (partner ? ALIGN_SECOND : ALIGN_FIRST)) != 0;
    };
    const AlignPartner& how = partners[partner];
    // Legs of another length than 1 or a bulge other than 0 change a partner even where each
    // option names the other one.
    return isMeant(position) || isMeant(tangent) || isMeant(curvature) ||
           how.tangents != std::array{1., 1.} || how.bulges != std::array{0., 0.};
}

/// It may also get knots alone.
bool AlignPair::changes(int partner) const {
    // Knots change the shape too, so it must be kept and given back like one that moves, though it
    // has no joint to report.
    return moves(partner) || partners[partner].knots > 0;
}

// Position has to be asked as well: without it, two curves on the same surface count as one shape
// in isOneShape().
bool AlignPair::areOnOneSurface() const {
    const MO_CmdContact &a = first->contact(), &b = second->contact();
    return a.curve && b.curve && a.type == MO_CmdContact::CurveOnSurface && position != ALIGN_NONE &&
           first->node() == second->node();
}

/// Two of its ends or edges meet.
bool AlignPair::isOneShape() const {
    return first->node() == second->node() && !areOnOneSurface();
}

/// It can't go to itself as a whole: its edges do.
int AlignPair::positionAsked() const {
    // For one shape ALIGN_MOVE_SECOND thus becomes ALIGN_SECOND, and goesAsWhole() is false.
    return isOneShape() && position >= ALIGN_MOVE_FIRST ? position - ALIGN_BOTH : position;
}

/// Where users have pulled one of two that would both give way, the other one does.
int AlignPair::unlessLed(int option, int both, JointOrder order) const {
    // `leading` has no place for position: Tangent is at 0 and Curvature at 1, so Position mustn't
    // be passed. Since ALIGN_FIRST and ALIGN_SECOND add up to ALIGN_BOTH, the subtraction names
    // the other one: if the first leads, the second gives way. Both need an edge or end there,
    // else the option stays as it is.
    const int leads = leading[static_cast<int>(order) - 1];
    return option == both && leads != ALIGN_NONE && rowsOf(0) && rowsOf(1) ? ALIGN_BOTH - leads : option;
}

/// The other one leads in all that is asked.
bool AlignPair::givesWayAlone(int partner) const {
    // Position isn't looked at, since this is about legs. Curvature may be left out, but may not
    // be led by anyone else.
    const int own = partner ? ALIGN_SECOND : ALIGN_FIRST;
    return tangent == own && (curvature == own || curvature == ALIGN_NONE);
}

JointOrder AlignPair::orderAsked() const {
    return curvature != ALIGN_NONE ? JointOrder::Curvature
           : tangent != ALIGN_NONE ? JointOrder::Tangent
                                   : JointOrder::Position;
}

/// Calls it once with each shape that gives way or gets knots, and with whether it belongs to the first partner, and to the second.
template <class Visit>
void AlignPair::eachMoving(Visit visit) {
    // When both ends of one shape change, it is visited once with both flags set. Two visits would
    // take over its edits twice and put its start back twice. If just one end changes, the visit
    // has that one's flag alone.
    const bool isOne = isOneShape() && changes(0) && changes(1);
    for (const int i : {0, 1}) {
        const MoContact& contact = i ? *second : *first;
        if (!changes(i) || !contact.isValid() || (i && isOne)) continue;
        const std::array<bool, 2> isIts = {i == 0, i == 1 || isOne};
        // This comes first because these curves are kept by curve: both have the same node, which
        // couldn't tell them apart.
        if (areOnOneSurface())
            visit(onSurfaces.of(contact.contact().curve), isIts);
        else if (contact.isOnSurface())
            visit(surfaces.of(contact.node()), isIts);
        else if (contact.isFreeCurve() && contact.contact().curveNumber == 1)
            visit(curves.of(contact.node()), isIts);
    }
}

/// Nothing for what has no edge there.
std::optional<JoinedRows> AlignPair::rowsOf(int partner) const {
    const MoContact& contact = partner ? *second : *first;
    const AlignPartner& its = partners[partner];
    const bool isCurve = contact.isFreeCurve() || areOnOneSurface();
    // A curve's `at` serves as the number of its end: Start is 0, End is 1, and Inside is 2, which
    // has no end row and so gives nothing.
    const int end = isCurve ? static_cast<int>(its.at) : MS_contact_edge_end(contact);
    if (end != 0 && end != 1) return std::nullopt;
    const bool constantV = contact.contact().type == MO_CmdContact::AtV;
    JoinedRows rows{{constantV, end == 1}, orderAsked(), its.reach, false, 1};
    // One changed leg of either partner is enough, so both partners' rows have the same flag.
    rows.takesAllLegs =
        appliedTangents != std::array{1., 1., 1., 1.} || appliedBulges != std::array{0., 0., 0., 0.};
    const bool liesBetweenLegs = tangent == ALIGN_JOINT;  // the joint, wherever these are
    if (liesBetweenLegs) rows.edgeFollows = 0;
    // The first surface's share is `blend`, the second's is the rest; curves meet in the middle.
    const double share = isCurve ? 0.5 : partner ? 1 - blend : blend;
    constexpr double kLeast = 0.1;  // else the edge would go far for a joint that hardly follows it
    const int asked = positionAsked(), own = partner ? ALIGN_SECOND : ALIGN_FIRST,
              ownAsWhole = partner ? ALIGN_MOVE_SECOND : ALIGN_MOVE_FIRST;
    const bool meetHalfWay = asked == ALIGN_BOTH || asked == ALIGN_MOVE_BOTH;
    // The joint moves by just a share of what an edge does, so the edge has to go further to bring
    // it along. With a blend of 0.25 the first follows by 4 and the second by 1 / 0.75, about
    // 1.33. With 0.05 the first stays at 1.
    if (meetHalfWay && !liesBetweenLegs && share > kLeast) rows.edgeFollows = 1 / share;
    const zq_surface* const surface = isCurve ? nullptr : DAG_get_zq_surface(contact.node());
    // An edge that gives way alone lies where the other one is, so pulling it can't shift the
    // joint.
    if ((surface && asked == own) || asked == ownAsWhole) rows.edgeFollows = 0;
    // Two rows of control points are left out of the count: a surface with three across the edge
    // has one led row at most, even when curvature asks for two.
    rows.ledRows = surface ? std::min(rowsLed(), nurbs::directionOf(*surface, constantV).cvCount() - 2)
                   : goesAsWhole() ? static_cast<int>(rows.order)
                                   : 0;
    return rows;
}

/// The legs beside a surface's edge keep their lengths, unless the joint shall lie between them.
int AlignPair::rowsLed() const {
    // One row is led for tangents and a second one for curvature. Beside a curve there is none.
    if (tangent == ALIGN_NONE || tangent == ALIGN_JOINT || !first->isOnSurface() || !second->isOnSurface())
        return 0;
    return curvature != ALIGN_NONE ? 2 : 1;
}

// One shape can give two rows here, one for each of its edges that meet.
std::vector<JoinedRows> AlignPair::rowsKept(const Dag_node* node) const {
    std::vector<JoinedRows> rows;
    if (areOnOneSurface()) return rows;
    for (const int i : {0, 1})
        if ((i ? *second : *first).node() == node && moves(i))
            if (const auto own = rowsOf(i)) rows.push_back(*own);
    return rows;
}

/// Those of whole edges: parts of them share no corners.
std::vector<JointTask> AlignPair::jointsKept(const Dag_node* node, const zq_surface& inWorld) const {
    std::vector<JointTask> joints;
    if (areOnOneSurface() || isOneShape()) return joints;
    for (const int i : {0, 1}) {
        const MoContact& contact = i ? *second : *first;
        const std::optional<JoinedRows> rows = contact.node() == node && moves(i) ? rowsOf(i) : std::nullopt;
        if (!rows || !contact.isOnSurface()) continue;
        // The domain along the edge is the one to compare with, hence the negation. On a domain
        // from 0 to 1, a contact from 0.2 to 1 is skipped, while one that runs from 1 to 0 counts
        // as whole, since its limits are sorted first.
        const auto& along = nurbs::directionOf(inWorld, !rows->edge.constantV);
        const auto [from, to] = std::minmax({contact.contact().min, contact.contact().max});
        if (from > along.start() + ZQ_tol_knot || to < along.end() - ZQ_tol_knot) continue;
        // This method is const and may be called between runs, so the curves are cleared in a copy
        // and read afresh there.
        MoContact other = i ? *first : *second;
        other.clearCurves();
        if (!other.xyzCurve(true)) continue;
        // Beside a curve there is no surface to take tangents or curvature from, so position is
        // all that is kept.
        joints.push_back({rows->edge, jointBeside(contactAsNeighbour(other), inWorld, rows->edge),
                          other.isOnSurface() ? rows->order : JointOrder::Position});
    }
    return joints;
}

/// What users have done since the last run comes to the shape from before it. Else a joint half way would go on with each edit.
template <class Its>
TakenEdits AlignPair::takeOver(Its& its, std::array<bool, 2> isIts, std::array<int, 2>& pulled) {
    // Both are held here because its.takeOver() may replace them. If `before` is still the same
    // object afterwards, nothing has been edited.
    const auto before = its.before, after = its.after;
    if (!its.takeOver() || its.before.get() == before.get()) return TakenEdits::None;
    std::vector<JoinedRows> rows;
    for (const int i : {0, 1})
        if (isIts[i] && moves(i))
            if (const auto own = rowsOf(i)) rows.push_back(*own);
    if (tangent == ALIGN_JOINT && goesAsWhole())  // then legs go along as all the rest does
        for (JoinedRows& joint : rows) joint.order = JointOrder::Position;
    // Without both shapes of the last run, or without a joint, there is nothing to compare with:
    // the shape as it is now becomes the start.
    if (!before || !after || rows.empty()) return TakenEdits::Shape;
    // `free` is the start of the last run, `joined` is what that run left, and `now` is what users
    // have made of it. Edits are the difference between the last two and are brought into the
    // first.
    const auto free = asSheet(*before), joined = asSheet(*after), now = asSheet(*its.before);
    if constexpr (std::same_as<decltype(its.whose), Dag_node*>)
        MO_forget_later_commands(command(), DagNodeInstance(its.whose), *now, *joined, *free, rows);
    if constexpr (std::same_as<Its, PairedSurface>)
        for (const int i : {0, 1})
            if (isIts[i] && !isOneShape() && givesWayAlone(i))
                MO_follow_pulled_legs(*this, command(), (i ? *second : *first).instance(), *now, *joined,
                                      *free, its.pulls);
    // A move of the whole counts as it is: a factor of 2 from a blend of 0.5 would carry the edge
    // twice as far, and one of 0 would leave it behind.
    if (goesAsWhole() && hasWholeMoved(*joined, *now))
        for (JoinedRows& joint : rows) joint.edgeFollows = 1;
    // Two edges of one shape lie on each other: users pull either of them, or both.
    const auto isPulled = [&](const JoinedRows& joint) { return hasRowMoved(*joined, *now, joint.edge, 0); };
    // With both edges pulled, the joint itself has gone along, so a factor of 2 falls to 1, while
    // 0 stays 0.
    if (rows.size() > 1 && std::ranges::all_of(rows, isPulled))
        for (JoinedRows& joint : rows) joint.edgeFollows = std::min(joint.edgeFollows, 1.);
    std::vector<JoinedRows> elders;
    // One look at rows[0] is enough, since the flag is the same for all rows at this point.
    if constexpr (std::same_as<decltype(its.before), OwnShape<zq_surface>>)
        if (!rows[0].takesAllLegs) elders = MO_rows_of_elders(its.whose, command());
    // Who leads in curvature does in tangents, and as he is seen: without the joint he may be bent in quite another way.
    for (JoinedRows& joint : rows)
        for (const int row : {1, 2})
            joint.takesAllLegs |=
                curvature == ALIGN_BOTH && hasRowMoved(*joined, *now, joint.edge, row, elders);
    // This writes the edits into `free`. When it answers Shape, its.before keeps the current shape
    // instead.
    const TakenEdits edits = takeOverEdits(*free, *joined, *now, rows, elders);
    if (edits == TakenEdits::Shape) return edits;
    putSheet(its.before, *free);
    for (const int i : {0, 1}) {
        // The rows are asked for anew because those above may have had their order lowered to
        // Position, which would hide pulled legs here.
        const std::optional<JoinedRows> own = isIts[i] ? rowsOf(i) : std::nullopt;
        if (!own) continue;
        const auto isPulled = [&](int row) {
            // Row 1 holds the legs for tangents and row 2 those for curvature. With a joint in
            // tangents alone, a change in row 2 says nothing about who leads.
            return row <= static_cast<int>(own->order) && hasRowMoved(*joined, *now, own->edge, row, elders);
        };
        const bool hasTurned = isPulled(1) || (curvature == ALIGN_BOTH && isPulled(2));
        // The bits add up: when both partners' legs were pulled this becomes ALIGN_BOTH, which
        // run() reads as nobody leading.
        if (hasTurned) pulled[0] |= i ? ALIGN_SECOND : ALIGN_FIRST;
        if (hasTurned || isPulled(2)) pulled[1] |= i ? ALIGN_SECOND : ALIGN_FIRST;
    }
    return edits;
}

/// A picked vector or plane leads the way, or the projection that has drawn one of the two onto the other's surface.
void AlignPair::findDirection() {
    // Later sources win: the group's moves first, then what is picked, and the projection only
    // where nothing is picked.
    const DagNodeInstance both[] = {MO_cmd_leader(first->instance()), MO_cmd_leader(second->instance())};
    groupMoves.leadThrow(direction, both);
    if (picked) (*picked)->direction(direction);
    if (!followsProjection || picked) return;
    for (const auto& [drawn, other] : {std::pair(&*first, &*second), {&*second, &*first}}) {
        // Just one of the two may have a curve, as that is the one that was drawn onto the other.
        if (!drawn->contact().curve || other->contact().curve) continue;
        for (const MO_Command* maker : MO_cmd_users(drawn->contact().curve, NodeUse::Made))
            if (const auto* projection = dynamic_cast<const Project*>(maker->object.get()))
                direction = qxLinear::Vector(projection->direction);
    }
}

void AlignPair::rebuildFirst() {
    const zq_surface* own =
        rebuildsFirst && first->isOnSurface() ? DAG_get_zq_surface(first->node()) : nullptr;
    if (!own) return;
    // A direction that already has the degree and spans asked for is left empty, so the rebuild is
    // skipped when this holds for both u and v.
    const auto asked = [](const zq_surface::Direction& d, int degree, int spans) {
        return d.degree == degree && d.spans == spans ? nurbs::EvenSpans() : nurbs::EvenSpans{degree, spans};
    };
    const auto u = asked(own->u, structure.degreeU, structure.spansU),
               v = asked(own->v, structure.degreeV, structure.spansV);
    if (u.spans + v.spans == 0) return;
    if (const auto rebuilt = MS_rebuild_srf_uniform(own, u, v, tolerances.lines))
        MO_reshape_surface(first->node(), *rebuilt);
    // Curves read from the old surface would no longer lie on its edge.
    first.value.clearCurves();
}

/// Where this joint has opened elder ones, these have their control points back. False where they and this one can't be had together.
bool AlignPair::leaveElderJoints(Dag_node* node, const zq_surface& before) {
    const DagNodeInstance& instance = (first->node() == node ? *first : *second).instance();
    ZqOwned<zq_surface> inWorld = MO_copy_world_surface(node, instance.path());
    const ElderJoints elder(node, command(), *inWorld);
    // Elder joints that still hold need no rows back, and the surface stays as this joint has made
    // it.
    if (elder.areMet(*inWorld)) return true;
    const ZqOwned<zq_surface> shape = copyOf(DAG_get_zq_surface(node));
    if (!giveBackRows(*shape, before, elder.rows())) return false;
    MO_reshape_surface(node, *shape);
    // The world copy is of the surface before the rows went back, so it is made again. This joint
    // is then measured on it, because rows that close an elder joint may open this one.
    inWorld = MO_copy_world_surface(node, instance.path());
    return std::ranges::all_of(jointsKept(node, *inWorld), [&](const JointTask& own) {
        return MO_is_joint_met(*inWorld, own, tolerances.joint());
    });
}

int AlignPair::run() {
    // The field itself is changed, and tangentAsked() relies on it: it compares with
    // ALIGN_NEIGHBOURS and wouldn't see ALIGN_BOTH.
    if (tangent == ALIGN_BOTH) tangent = ALIGN_NEIGHBOURS;  // what that means to tangents
    const auto hasChanged = [&](const CommandThing& thing) {
        for (const int i : {0, 1}) {
            const MoContact& contact = i ? *second : *first;
            if (changes(i) &&
                (thing.curve ? thing.curve == contact.contact().curve : thing.node == contact.node()))
                return true;
        }
        return false;
    };
    // This comes before the edits are taken over, so a partner that has stopped giving way is back
    // in its own shape when the other one is aligned to it.
    curves.giveBackUnless(hasChanged), surfaces.giveBackUnless(hasChanged),
        onSurfaces.giveBackUnless(hasChanged);

    std::array<int, 2> pulled = {};
    std::vector<std::function<void()>>
        starts;  // when all edits are known: they lie by what the last run has joined
    std::vector<std::function<bool(bool)>> endings;
    std::vector<WholePartner> wholes;
    eachMoving([&](auto& its, std::array<bool, 2> isIts) {
        using Own = std::remove_reference_t<decltype(its.before)>;
        // This is the shape as users see it now, edits included. A failed run puts it back.
        const Own shown = copyOf(shapeOf(its));
        if (!shown) return;
        const auto former = its.before;
        const TakenEdits edits = takeOver(its, isIts, pulled);
        if constexpr (std::same_as<Own, OwnShape<zq_surface>>) {
            const int i = isIts[0] ? 0 : 1;
            const MoContact& contact = i ? *second : *first;
            const auto rows = rowsOf(i);
            if (rows && positionAsked() == ALIGN_MOVE_BOTH && contact.isFullIsoparam()) {
                // The second edge may run against the first. Its own reversal and this one cancel
                // out when both hold.
                const bool isTurned =
                    i && MC_curves_run_opposite(first->xyzCurve(true), second->xyzCurve(true));
                wholes.push_back({its.before, former, *rows, contact.isReversed() != isTurned,
                                  contact.instance().worldMatrix()});
            }
        }
        // `its` is captured by reference here and in the endings, so its entry must stay where it
        // is until the run ends. With Shape, the current shape is already the start.
        starts.emplace_back([&its, edits] {
            if (edits != TakenEdits::Shape) its.put(copyOf(its.before.get()));
        });
        // Ends 0 and 1 belong to the first partner, 2 and 3 to the second. Once legs are taken
        // over, the start has them at the lengths the last run gave, so these become the former
        // ones and aren't applied a second time.
        for (const int end : {0, 1, 2, 3})
            if (edits >= TakenEdits::Legs && isIts[end / 2])
                formerTangents[end] = appliedTangents[end], formerBulges[end] = appliedBulges[end];
        endings.emplace_back([this, &its, shown](bool isDone) {
            bool areAllMet = true;
            // Elder joints get their rows back before `after` is copied. Otherwise the next run
            // would take these rows for an edit by users.
            if constexpr (std::same_as<Own, OwnShape<zq_surface>>)
                areAllMet = !isDone || leaveElderJoints(its.whose, *shown);
            if (isDone)
                its.after = copyOf(shapeOf(its));
            else  // nobody wants half of it
                its.put(copyOf(shown.get()));
            if constexpr (std::same_as<Own, OwnShape<zq_surface>>) its.pulls.keepLeft(its.before);
            return areAllMet;
        });
    });
    // Both partners must have been visited, and the starts not yet put, since a start puts what
    // `before` holds by then.
    if (wholes.size() == 2) MO_share_pulled_start(wholes[0], wholes[1]);
    for (const auto& start : starts) start();
    // A pull in this run replaces who led; without one, the last leader stays.
    for (const int row : {0, 1})
        if (pulled[row]) leading[row] = pulled[row] == ALIGN_BOTH ? int(ALIGN_NONE) : pulled[row];
    // join() starts from shapes that have the former lengths, so the applied ones go back to
    // these. The last values are held for a run that fails, as its shapes return to what was
    // shown.
    const auto lastTangents = std::exchange(appliedTangents, formerTangents),
               lastBulges = std::exchange(appliedBulges, formerBulges);
    // The starts have just changed the shapes, so curves read from them earlier are out of date.
    first.value.clearCurves(), second.value.clearCurves();
    int status = join();
    const bool isDone = status == ALIGN_DONE || status == NotSmooth;
    if (!isDone) appliedTangents = lastTangents, appliedBulges = lastBulges;
    // Each ending has to run, even after one has answered false, because it also keeps or restores
    // its shape. After a failed join they answer true, so the error status isn't overwritten.
    for (const auto& end : endings)
        if (!end(isDone)) status = NotSmooth;
    return status;
}

int AlignPair::undo() {
    // The shapes go back to the start of the last run, and that start has the former lengths.
    appliedTangents = formerTangents, appliedBulges = formerBulges;
    return CommandOf::undo();
}

int AlignPair::join() {
    findDirection();
    rebuildFirst();
    if (areOnOneSurface()) return joinOnSurface();
    return first->isFreeCurve() ? joinCurves() : joinBoundaries();
}

bool AlignPair::copySettings(const BaseCommand& from) {
    // The base class overwrites all partners, so where each of them meets the other is saved first
    // and put back after.
    const std::vector<AlignPartner> own = partners;
    if (!CommandOf::copySettings(from)) return false;
    for (const int i : {0, 1}) partners[i].at = own[i].at, partners[i].share = own[i].share;
    picked.reset();
    return true;
}

/// What another one has had isn't its own.
bool AlignPair::replace(const CommandThing& input, const CommandThing& replacement) {
    // This has to be asked before the base class puts the replacement in, when the inputs can
    // still be recognised.
    const bool areIt[] = {CommandThing(*first) == input, CommandThing(*second) == input};
    if (!CommandOf::replace(input, replacement)) return false;
    for (const int i : {0, 1, 2, 3})
        if (areIt[i / 2]) appliedTangents[i] = 1, appliedBulges[i] = 0;
    // Moves gathered with the former input would throw the new one in a direction it never took.
    if (!replacement.isSameInput) groupMoves = {};
    return true;
}

/// Its legs are as they were made, and nobody has edited it.
bool AlignPair::beginAgain(const Dag_node* result) {
    const auto forgetBefore = [](auto& changed, Dag_node* node) {
        // The entry is looked up first, so that a shape without one is passed over. With `before`
        // empty, takeOver() has no earlier shape to bring edits back to.
        if (changed.find(node)) changed.of(node).before = {};
    };
    bool isAny = false;
    for (const int i : {0, 1, 2, 3}) {
        Dag_node* const node = (i < 2 ? *first : *second).node();
        if (node != result) continue;
        appliedTangents[i] = 1, appliedBulges[i] = 0, isAny = true;
        forgetBefore(curves, node), forgetBefore(surfaces, node);
    }
    return isAny;
}

/// A curve that is turned round meets the other one where it did.
bool AlignPair::onNewParameters(Dag_node* node, const NewParameters& parameters) {
    if (!parameters.isReversed(false)) return false;
    using At = AlignPartner::At;
    for (const int i : {0, 1}) {
        const MoContact& contact = i ? *second : *first;
        AlignPartner& partner = partners[i];
        if (!contact.isFreeCurve() || contact.node() != node) continue;
        // A start becomes an end and the other way round, while Inside stays and has its share
        // mirrored: 0.3 of the parameters becomes 0.7. If both partners are ends of this curve,
        // both are turned.
        if (partner.at != At::Inside) partner.at = partner.at == At::Start ? At::End : At::Start;
        partner.share = 1 - partner.share;
    }
    return true;
}
