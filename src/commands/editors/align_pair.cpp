#include "commands/editors/align_pair.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "commands/commands.h"
#include "commands/history.h"
#include "commands/new_parameters.h"
#include "commands/surfaces/project.h"
#include "display/entities/displayables.h"
#include "geometry/boundary_alignment.h"
#include "geometry/edits/reshape.h"
#include "geometry/joint_neighbours.h"
#include "geometry/world_copies.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/chains/chains.h"
#include "shapes/joints/boundary_rows.h"
#include "shapes/joints/edge_rows.h"
#include "shapes/joints/joined_rows.h"
#include "shapes/patchworks/join_surfaces.h"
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

bool movesWholes(int option) {
    return option >= ALIGN_MOVE_FIRST && option <= ALIGN_MOVE_BOTH;
}

ZqOwned<zq_surface> asSheet(const zq_surface& surface) {
    return copyOf(&surface);
}
/// Curves on surfaces have two coordinates.
ZqOwned<zq_surface> asSheet(const zq_spline& curve) {
    const Spline inSpace = copyOf(&curve);
    if (curve.dim < 3) zq_bs_dim_up(inSpace.get());
    return sheetOf(*inSpace);
}
void putSheet(OwnShape<zq_surface>& shape, const zq_surface& sheet) {
    shape = copyOf(&sheet);
}
void putSheet(OwnShape<zq_spline>& shape, const zq_surface& sheet) {
    Spline curve = curveOf(sheet);
    if (shape->dim < 3) zq_bs_dim_down(curve.get(), shape->dim);
    shape = std::move(curve);
}

/// The legs beside an edge keep their lengths, wherever it has gone.
void takeLegsAlong(MoContact& contact, const zq_surface& before, int rows) {
    const ZqOwned<zq_surface> now = copyOf(DAG_get_zq_surface(contact.node())), unchanged = copyOf(&before);
    const int end = MS_contact_edge_end(contact);
    if (end != 0 && end != 1) return;
    for (const bool v : {false, true}) nurbs::makeCompatible(*now, *unchanged, v);
    const EdgeRows edge(*now, {contact.contact().type == MO_CmdContact::AtV, end == 1});
    const auto at = [&](const zq_surface& shape, int point) {
        return &shape.cvs[size_t(point) * shape.stride()];
    };
    bool hasMoved = false;
    for (int i = 0; i < edge.along().cvCount(); ++i) {
        const double *to = at(*now, edge.point(0, i)), *from = at(*unchanged, edge.point(0, i));
        const qxLinear::Vector way =
            qxLinear::Vector(to) / now->weightOf(to) - qxLinear::Vector(from) / unchanged->weightOf(from);
        if (!(way.length() > ZQ_tol_dist)) continue;
        hasMoved = true;
        for (int row = 1; row <= std::min(rows, edge.across().cvCount() - 2); ++row) {
            double* cv = &now->cvs[size_t(edge.point(row, i)) * now->stride()];
            for (int c = 0; c < 3; ++c) cv[c] += way[c] * now->weightOf(cv);
        }
    }
    if (!hasMoved) return;
    zq_boxdel(now.get());
    MO_reshape_surface(contact.node(), *now);
    contact.clearCurves();
}

/// How far a surface has gone at most.
double movedSince(const zq_surface& before, const zq_surface& after) {
    const ZqOwned<zq_surface> a = copyOf(&before), b = copyOf(&after);
    for (const bool v : {false, true}) nurbs::makeCompatible(*a, *b, v);
    if (a->u.cvCount() != b->u.cvCount() || a->v.cvCount() != b->v.cvCount()) return HUGE_VAL;
    double most = 0;
    for (int j = 0; j < a->v.cvCount(); ++j)
        for (int i = 0; i < a->u.cvCount(); ++i)
            most = std::max(most, (qxLinear::Vector(a->cv(i, j)) / a->weight(i, j) -
                                   qxLinear::Vector(b->cv(i, j)) / b->weight(i, j))
                                      .length());
    return most;
}

/// Where only a part of an edge has moved, the surface needn't be creased at its ends, unless it was. The rest of it gives way.
void settleKnots(const MoContact& contact, const zq_surface& before, const AlignPartner& partner) {
    const MO_CmdContact& line = contact.contact();
    ZqOwned<zq_surface> shape = copyOf(DAG_get_zq_surface(contact.node()));
    const bool atV = line.type == MO_CmdContact::AtV;
    bool hasChanged = false;
    const auto isCreased = [&](const zq_surface& surface, double t) {
        return std::ranges::count_if((atV ? surface.u : surface.v).knots,
                                     [=](double knot) { return std::abs(knot - t) <= ZQ_tol_knot; }) > 1;
    };
    const auto [from, to] = std::minmax({line.min, line.max});
    for (const double end : {from, to}) {
        if (isCreased(before, end) || !isCreased(*shape, end)) continue;
        const double moved = movedSince(before, *shape) * (1 + 1e-9) + ZQ_tol_dist;
        if (auto smooth = MS_smooth_multiple_knot(shape.get(), end, !atV, end == from, moved))
            shape = std::move(smooth), hasChanged = true;
    }
    const auto& across = atV ? shape->v : shape->u;
    if (partner.knots > 0 && line.value > across.start() && line.value < across.end())
        hasChanged |= zq_srf_add_kn(line.value, partner.knots, atV, shape.get(), ZQ_tol_knot) > 0;
    if (hasChanged) MO_reshape_surface(contact.node(), *shape);
}

/// The change of an edge ends little by little, over the rows behind it.
void fadeOut(const MoContact& contact, const zq_surface& before, const JoinedRows& joint, double fade) {
    const ZqOwned<zq_surface> now = copyOf(DAG_get_zq_surface(contact.node())), unchanged = copyOf(&before);
    for (const bool v : {false, true}) nurbs::makeCompatible(*now, *unchanged, v);
    BoundaryReach reach[4] = {{0}, {0}, {0}, {0}};
    reach[(joint.edge.constantV ? 0 : 2) + joint.edge.atEnd] = {static_cast<int>(joint.order) + 1,
                                                                joint.calmRows, fade};
    if (MS_blend_boundary_displacement(*now, *unchanged, reach)) MO_reshape_surface(contact.node(), *now);
}

}  // namespace

template class CommandOf<AlignPair>;

bool AlignPair::moves(int partner) const {
    const auto isMeant = [=](int option) {
        if (option >= ALIGN_NEIGHBOURS) return true;
        return ((option > ALIGN_BOTH ? option - ALIGN_BOTH : option) &
                (partner ? ALIGN_SECOND : ALIGN_FIRST)) != 0;
    };
    const AlignPartner& how = partners[partner];
    return isMeant(position) || isMeant(tangent) || isMeant(curvature) ||
           how.tangents != std::array{1., 1.} || how.bulges != std::array{0., 0.};
}

/// It may also get knots alone.
bool AlignPair::changes(int partner) const {
    return moves(partner) || partners[partner].knots > 0;
}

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
    return isOneShape() && movesWholes(position) ? position - ALIGN_BOTH : position;
}

JointOrder AlignPair::orderAsked() const {
    return curvature != ALIGN_NONE ? JointOrder::Curvature
           : tangent != ALIGN_NONE ? JointOrder::Tangent
                                   : JointOrder::Position;
}

/// Calls it once with each shape that gives way or gets knots, and with whether it belongs to the first partner, and to the second.
template <class Visit>
void AlignPair::eachMoving(Visit visit) {
    const bool isOne = isOneShape() && changes(0) && changes(1);
    for (const int i : {0, 1}) {
        const MoContact& contact = i ? *second : *first;
        if (!changes(i) || !contact.isValid() || (i && isOne)) continue;
        const std::array<bool, 2> isIts = {i == 0, i == 1 || isOne};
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
    const int end = isCurve ? static_cast<int>(its.at) : MS_contact_edge_end(contact);
    if (end != 0 && end != 1) return std::nullopt;
    const bool constantV = contact.contact().type == MO_CmdContact::AtV;
    JoinedRows rows{{constantV, end == 1}, orderAsked(), its.reach, false, 1};
    if (movesWholes(positionAsked())) return rows;
    const double share = isCurve ? 0.5 : partner ? 1 - blend : blend;
    constexpr double kLeast = 0.1;  // else the edge would go far for a joint that hardly follows it
    if (position == ALIGN_BOTH && share > kLeast) rows.edgeFollows = 1 / share;
    const zq_surface* const surface = isCurve ? nullptr : DAG_get_zq_surface(contact.node());
    rows.ledRows = surface ? rowsLed(*surface, constantV) : 0;
    return rows;
}

/// The legs beside a surface's edge keep their lengths, but for the opposite edge.
int AlignPair::rowsLed(const zq_surface& surface, bool constantV) const {
    if (tangent == ALIGN_NONE || !first->isOnSurface() || !second->isOnSurface()) return 0;
    return std::min(curvature != ALIGN_NONE ? 2 : 1, nurbs::directionOf(surface, constantV).cvCount() - 2);
}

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
        const auto& along = nurbs::directionOf(inWorld, !rows->edge.constantV);
        const auto [from, to] = std::minmax({contact.contact().min, contact.contact().max});
        if (from > along.start() + ZQ_tol_knot || to < along.end() - ZQ_tol_knot) continue;
        MoContact other = i ? *first : *second;
        other.clearCurves();
        if (!other.xyzCurve(true)) continue;
        joints.push_back({rows->edge, jointBeside(contactAsNeighbour(other), inWorld, rows->edge),
                          other.isOnSurface() ? rows->order : JointOrder::Position});
    }
    return joints;
}

/// What users have done since the last run comes to the shape from before it. Else a joint half way would go on with each edit.
template <class Its>
TakenEdits AlignPair::takeOver(Its& its, std::array<bool, 2> isIts) {
    const auto before = its.before, after = its.after;
    if (!its.takeOver() || its.before.get() == before.get()) return TakenEdits::None;
    std::vector<JoinedRows> rows;
    for (const int i : {0, 1})
        if (isIts[i] && moves(i))
            if (const auto own = rowsOf(i)) rows.push_back(*own);
    if (!before || !after || rows.empty()) return TakenEdits::Shape;
    const auto free = asSheet(*before), joined = asSheet(*after), now = asSheet(*its.before);
    if constexpr (std::same_as<decltype(its.whose), Dag_node*>)
        MO_forget_symmetry(DagNodeInstance(its.whose), *now, *joined, *free, rows);
    // Two edges of one shape lie on each other: users pull either of them, or both.
    const auto isPulled = [&](const JoinedRows& joint) { return hasEdgeMoved(*joined, *now, joint.edge); };
    if (rows.size() > 1 && std::ranges::all_of(rows, isPulled))
        for (JoinedRows& joint : rows) joint.edgeFollows = std::min(joint.edgeFollows, 1.);
    const TakenEdits edits = takeOverEdits(*free, *joined, *now, rows);
    if (edits != TakenEdits::Shape) putSheet(its.before, *free);
    return edits;
}

/// A picked vector or plane leads the way, or the projection that has drawn one of the two onto the other's surface.
void AlignPair::findDirection() {
    const DagNodeInstance both[] = {MO_cmd_leader(first->instance()), MO_cmd_leader(second->instance())};
    groupMoves.leadThrow(direction, both);
    if (picked) (*picked)->direction(direction);
    if (!followsProjection || picked) return;
    for (const auto& [drawn, other] : {std::pair(&*first, &*second), {&*second, &*first}}) {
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
    const auto asked = [](const zq_surface::Direction& d, int degree, int spans) {
        return d.degree == degree && d.spans == spans ? nurbs::EvenSpans() : nurbs::EvenSpans{degree, spans};
    };
    const auto u = asked(own->u, structure.degreeU, structure.spansU),
               v = asked(own->v, structure.degreeV, structure.spansV);
    if (u.spans + v.spans == 0) return;
    if (const auto rebuilt = MS_rebuild_srf_uniform(own, u, v, tolerances.lines))
        MO_reshape_surface(first->node(), *rebuilt);
    first.value.clearCurves();
}

/// Where this joint has opened elder ones, these have their control points back. False where they and this one can't be had together.
bool AlignPair::leaveElderJoints(Dag_node* node, const zq_surface& before) {
    const DagNodeInstance& instance = (first->node() == node ? *first : *second).instance();
    ZqOwned<zq_surface> inWorld = MO_copy_world_surface(node, instance.path());
    const ElderJoints elder(node, command(), *inWorld);
    if (elder.areMet(*inWorld)) return true;
    const ZqOwned<zq_surface> shape = copyOf(DAG_get_zq_surface(node));
    if (!giveBackRows(*shape, before, elder.rows())) return false;
    MO_reshape_surface(node, *shape);
    inWorld = MO_copy_world_surface(node, instance.path());
    return std::ranges::all_of(jointsKept(node, *inWorld), [&](const JointTask& own) {
        return MO_is_joint_met(*inWorld, own, tolerances.joint());
    });
}

int AlignPair::run() {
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
    curves.giveBackUnless(hasChanged), surfaces.giveBackUnless(hasChanged),
        onSurfaces.giveBackUnless(hasChanged);

    arePulled = {};
    std::vector<std::function<bool(bool)>> endings;
    eachMoving([&](auto& its, std::array<bool, 2> isIts) {
        using Own = std::remove_reference_t<decltype(its.before)>;
        const Own shown = copyOf(shapeOf(its));
        if (!shown) return;
        const TakenEdits edits = takeOver(its, isIts);
        if (edits != TakenEdits::Shape) its.put(copyOf(its.before.get()));
        for (const int i : {0, 1}) arePulled[i] |= isIts[i] && edits == TakenEdits::Legs;
        for (const int end : {0, 1, 2, 3})
            if (edits >= TakenEdits::Legs && isIts[end / 2])
                formerTangents[end] = appliedTangents[end], formerBulges[end] = appliedBulges[end];
        endings.emplace_back([this, &its, shown](bool isDone) {
            bool areAllMet = true;
            if constexpr (std::same_as<Own, OwnShape<zq_surface>>)
                areAllMet = !isDone || leaveElderJoints(its.whose, *shown);
            if (isDone)
                its.after = copyOf(shapeOf(its));
            else  // nobody wants half of it
                its.put(copyOf(shown.get()));
            return areAllMet;
        });
    });
    const auto lastTangents = std::exchange(appliedTangents, formerTangents),
               lastBulges = std::exchange(appliedBulges, formerBulges);
    first.value.clearCurves(), second.value.clearCurves();
    int status = join();
    const bool isDone = status == ALIGN_DONE || status == NotSmooth;
    if (!isDone) appliedTangents = lastTangents, appliedBulges = lastBulges;
    for (const auto& end : endings)
        if (!end(isDone)) status = NotSmooth;
    return status;
}

int AlignPair::undo() {
    appliedTangents = formerTangents, appliedBulges = formerBulges;
    return CommandOf::undo();
}

int AlignPair::join() {
    findDirection();
    rebuildFirst();
    if (areOnOneSurface()) return joinOnSurface();
    return first->isFreeCurve() ? joinCurves() : joinBoundaries();
}

/// Makes tangents as long, or bulges as large, as is asked.
void AlignPair::stretch(MoContact (&contacts)[2], JointOrder order) {
    for (const int i : {0, 1}) {
        if (!contacts[i].isOnSurface() || MS_contact_edge_end(contacts[i]) < 0) continue;
        const bool isTangent = order == JointOrder::Tangent;
        double* const applied = &(isTangent ? appliedTangents : appliedBulges)[2 * i];
        const auto& asked = isTangent ? partners[i].tangents : partners[i].bulges;
        const auto change = [&](int end) {
            return isTangent ? asked[end] / applied[end] : asked[end] - applied[end];
        };
        const double none = isTangent ? 1 : 0;
        if (change(0) != none || change(1) != none)
            MS_align_boundary_weighted(contacts[i], order, change(0), change(1));
        std::ranges::copy(asked, applied);
    }
}

int AlignPair::joinBoundaries() {
    MoContact contacts[] = {*first, *second};
    const int position = positionAsked();
    const ZqOwned<zq_surface> before[] = {
        ZqOwned<zq_surface>(first->isOnSurface() ? zq_srf_copy(DAG_get_zq_surface(first->node())) : nullptr),
        ZqOwned<zq_surface>(second->isOnSurface() ? zq_srf_copy(DAG_get_zq_surface(second->node()))
                                                  : nullptr)};
    if (MC_curves_run_opposite(contacts[0].xyzCurve(true), contacts[1].xyzCurve(true))) contacts[1].reverse();
    const BoundaryLimits limits({tolerances.gap, tolerances.angle, tolerances.curvature}, tolerances.apart,
                                tolerances.mostSpans);
    BoundaryMove move;
    move.blend = blend;
    JointManner manner;
    if (keepsDirection && direction.length2() > 0) move.direction = manner.direction = direction.data();

    // Who has asked for spans gets no others: then the edge lies down wherever it comes nearest.
    BoundaryAlignment result = rebuildsFirst && tangent == ALIGN_NONE && curvature == ALIGN_NONE
                                   ? MS_align_boundary_closest(contacts[0], contacts[1], position,
                                                               tolerances.lines, move.direction, limits)
                                   : MS_align_boundary_C0(contacts[0], contacts[1], position, move, limits);
    const bool areSurfaces = before[0] && before[1];
    if (result.status == ALIGN_DONE && areSurfaces && tangent != ALIGN_NONE && !movesWholes(position))
        for (const int i : {0, 1})
            if (moves(i)) takeLegsAlong(contacts[i], *before[i], curvature != ALIGN_NONE ? 2 : 1);
    if (result.status == ALIGN_DONE && areSurfaces && tangent != ALIGN_NONE)
        result = MS_align_boundary_G1(contacts[0], contacts[1], tangent, manner, limits);
    // The curvature is that of the tangents as they shall be.
    if (result.status == ALIGN_DONE && tangent != ALIGN_NONE) stretch(contacts, JointOrder::Tangent);
    if (result.status == ALIGN_DONE && areSurfaces && curvature != ALIGN_NONE)
        result = MS_align_boundary_G2(contacts[0], contacts[1], curvature, manner, limits);
    if (result.status != ALIGN_DONE) return result.status;
    if (curvature != ALIGN_NONE) stretch(contacts, JointOrder::Curvature);
    const bool isPositionAlone = !areSurfaces || (tangent == ALIGN_NONE && curvature == ALIGN_NONE);
    bool isSmooth = isPositionAlone || result.joint.reached;

    for (const int i : {0, 1}) {
        const int end = MS_contact_edge_end(contacts[i]);
        if (!before[i] || end < 0) continue;
        const AlignPartner& partner = partners[i];
        if (changes(i)) settleKnots(contacts[i], *before[i], partner);
        if (end > 1) continue;
        const JoinedRows rows{
            {contacts[i].contact().type == MO_CmdContact::AtV, end == 1}, orderAsked(), partner.reach};
        if (partner.reach > 0) fadeOut(contacts[i], *before[i], rows, partner.fade);
        if (!moves(i)) continue;
        const zq_surface& now = *DAG_get_zq_surface(contacts[i].node());
        isSmooth &= !runsBack(now, rows) || runsBack(*before[i], rows);
    }
    return isSmooth ? int(ALIGN_DONE) : NotSmooth;
}

bool AlignPair::copySettings(const BaseCommand& from) {
    const std::vector<AlignPartner> own = partners;
    if (!CommandOf::copySettings(from)) return false;
    for (const int i : {0, 1}) partners[i].at = own[i].at, partners[i].share = own[i].share;
    picked.reset();
    return true;
}

/// What another one has had isn't its own.
bool AlignPair::replace(const CommandThing& input, const CommandThing& replacement) {
    const bool areIt[] = {CommandThing(*first) == input, CommandThing(*second) == input};
    if (!CommandOf::replace(input, replacement)) return false;
    for (const int i : {0, 1, 2, 3})
        if (areIt[i / 2]) appliedTangents[i] = 1, appliedBulges[i] = 0;
    if (!replacement.isSameInput) groupMoves = {};
    return true;
}

/// Its legs are as they were made, and nobody has edited it.
bool AlignPair::beginAgain(const Dag_node* result) {
    const auto forgetBefore = [](auto& changed, Dag_node* node) {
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
        if (partner.at != At::Inside) partner.at = partner.at == At::Start ? At::End : At::Start;
        partner.share = 1 - partner.share;
    }
    return true;
}
