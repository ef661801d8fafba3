// Where a pair joins boundaries of surfaces, or a curve with one of them.
#include <algorithm>
#include <cmath>
#include <utility>

#include "commands/editors/align_pair.h"
#include "geometry/edits/reshape.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/shapes/geometry.h"
#include "shapes/chains/chains.h"
#include "shapes/joints/boundary_rows.h"
#include "shapes/joints/edge_rows.h"
#include "shapes/patchworks/join_surfaces.h"

using Surface = ZqOwned<zq_surface>;

namespace {

/// The legs beside an edge keep their lengths, wherever it has gone.
void takeLegsAlong(MoContact& contact, const zq_surface& before, int rows) {
    // Both are copies because makeCompatible changes both of its surfaces. The loops below read
    // the same point number from each, which needs matching points in both directions.
    const Surface now(zq_srf_copy(DAG_get_zq_surface(contact.node()))), unchanged(zq_srf_copy(&before));
    // Rows can be counted just from the start (0) or the end (1) of the surface; other answers
    // give no first row beside the edge.
    const int end = MS_contact_edge_end(contact);
    if (end != 0 && end != 1) return;
    for (const bool v : {false, true}) nurbs::makeCompatible(*now, *unchanged, v);
    const EdgeRows edge(*now, {contact.contact().type == MO_CmdContact::AtV, end == 1});
    const auto at = [](auto& shape, int point) { return &shape.cvs[size_t(point) * shape.stride()]; };
    bool hasMoved = false;
    for (int i = 0; i < edge.along().cvCount(); ++i) {
        const double *to = at(*now, edge.point(0, i)), *from = at(*unchanged, edge.point(0, i));
        const qxLinear::Vector way =
            qxLinear::Vector(to) / now->weightOf(to) - qxLinear::Vector(from) / unchanged->weightOf(from);
        // The opposite edge stays put, however many rows are asked for: with 4 rows across and
        // rows = 5, rows 1 and 2 may move and row 3 doesn't.
        for (int row = 1; row <= std::min(rows, edge.across().cvCount() - 2); ++row) {
            double* const leg = at(*now, edge.point(row, i));
            const double* const first = at(*unchanged, edge.point(row, i));
            // What is still missing, not the whole way: if the edge went from 0 to 2 and its leg
            // from 1 to 1.5, off is 1 + 2 - 1.5 = 1.5, and the leg ends at 3, as far from the edge
            // as before.
            const qxLinear::Vector off = qxLinear::Vector(first) / unchanged->weightOf(first) + way -
                                         qxLinear::Vector(leg) / now->weightOf(leg);
            // Put as a negation so that a NaN leaves the point alone, too.
            if (!(off.length() > ZQ_tol_dist)) continue;
            hasMoved = true;
            for (int c = 0; c < 3; ++c) leg[c] += off[c] * now->weightOf(leg);
        }
    }
    // Without a move the node keeps its own knots, rather than those makeCompatible may have
    // added.
    if (!hasMoved) return;
    zq_boxdel(now.get());
    MO_reshape_surface(contact.node(), *now);
    contact.clearCurves();
}

/// How far a surface has gone at most.
double movedSince(const zq_surface& before, const zq_surface& after) {
    // Compares control points, divided by their weights, once both copies have been made
    // compatible. With equal weights no point of the surface can have gone farther than the
    // farthest of these.
    const Surface a(zq_srf_copy(&before)), b(zq_srf_copy(&after));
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
    Surface shape(zq_srf_copy(DAG_get_zq_surface(contact.node())));
    const bool atV = line.type == MO_CmdContact::AtV;
    bool hasChanged = false;
    // Looks in the knots of the direction the line runs in, which is u where v is constant. Two
    // knots within ZQ_tol_knot make a crease. Clamped knots at a border do so as well, but they
    // were there before and are passed over below.
    const auto isCreased = [&](const zq_surface& surface, double t) {
        return std::ranges::count_if((atV ? surface.u : surface.v).knots,
                                     [=](double knot) { return std::abs(knot - t) <= ZQ_tol_knot; }) > 1;
    };
    const auto [from, to] = std::minmax({line.min, line.max});
    for (const double end : {from, to}) {
        if (isCreased(before, end) || !isCreased(*shape, end)) continue;
        // Smoothing may shift the shape by as much as the join has moved it already, with a little
        // for rounding: after a move of 2 that is 2.000000002 plus ZQ_tol_dist. The second end
        // measures again, as the first may have changed the shape.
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
    const Surface now(zq_srf_copy(DAG_get_zq_surface(contact.node()))), unchanged(zq_srf_copy(&before));
    for (const bool v : {false, true}) nurbs::makeCompatible(*now, *unchanged, v);
    // The slots are the edges of constant v at start and end, then those of constant u: constant u
    // at its end is 2 + 1 = 3. The first number counts the rows that belong to the joint, so a
    // tangent has 2, the edge and one behind it.
    BoundaryReach reach[4] = {{0}, {0}, {0}, {0}};
    reach[(joint.edge.constantV ? 0 : 2) + joint.edge.atEnd] = {static_cast<int>(joint.order) + 1,
                                                                joint.calmRows, fade};
    if (MS_blend_boundary_displacement(*now, *unchanged, reach)) MO_reshape_surface(contact.node(), *now);
}

}  // namespace

/// Makes tangents as long, or bulges as large, as is asked. Where that isn't the same at both ends, those in between lean afterwards.
bool AlignPair::stretch(MoContact (&contacts)[2], JointOrder order) {
    bool lean = false;
    for (const int i : {0, 1}) {
        if (!contacts[i].isOnSurface() || MS_contact_edge_end(contacts[i]) < 0) continue;
        const bool isTangent = order == JointOrder::Tangent;
        double* const applied = &(isTangent ? appliedTangents : appliedBulges)[2 * i];
        const auto& asked = isTangent ? partners[i].tangents : partners[i].bulges;
        // Tangents are factors and bulges are summands, both counted from what has been applied
        // already: 1.5 asked after 1.2 gives a factor of 1.25, a bulge of 0.3 after 0.1 adds 0.2.
        // So the same wishes, asked again, change nothing.
        const auto change = [&](int end) {
            return isTangent ? asked[end] / applied[end] : asked[end] - applied[end];
        };
        const double none = isTangent ? 1 : 0;
        if (change(0) != none || change(1) != none)
            MS_align_boundary_weighted(contacts[i], order, change(0), change(1));
        // Must come before the copy: afterwards applied equals asked, and both ends would seem
        // unchanged.
        lean |= change(0) != change(1);
        std::ranges::copy(asked, applied);
    }
    return lean;
}

/// Who follows the other one's pulled legs begins where both had met half way: so he is back when these are. Who was pulled himself begins
/// as he was pulled.
BoundaryAlignment AlignPair::bend(MoContact (&contacts)[2], const JointManner& manner,
                                  const BoundaryLimits& limits) {
    const int asked = curvatureAsked();
    const bool isLed = curvature == ALIGN_BOTH && asked != ALIGN_BOTH;
    const int follower = asked == ALIGN_SECOND ? 1 : 0;
    const auto bentOf = [&](int i) -> OwnShape<zq_surface>& { return surfaces.of(contacts[i].node()).bent; };
    if (isLed) {
        // The pulled one's half-way shape is dropped, so that his pull isn't taken back should he
        // follow later. The follower's stays stored, and the next pull begins from it again.
        bentOf(1 - follower) = {};
        if (const auto bent = bentOf(follower))
            takeLegsAlong(contacts[follower], *bent, static_cast<int>(JointOrder::Curvature));
    }
    BoundaryAlignment result = MS_align_boundary_G2(contacts[0], contacts[1], asked, manner, limits);
    if (asked == ALIGN_BOTH && result.status == ALIGN_DONE)
        for (const int i : {0, 1}) bentOf(i) = Surface(zq_srf_copy(DAG_get_zq_surface(contacts[i].node())));
    return result;
}

// Goes from position to tangents to curvature, each step on the nodes as the one before left them,
// and joins no further after a status other than ALIGN_DONE. Knots, fading and the test for folds
// come last and compare with the shapes copied at the start.
int AlignPair::joinBoundaries() {
    MoContact contacts[] = {*first, *second};
    // Null for a side that isn't on a surface; the tests of before further down rely on that.
    const Surface before[] = {
        Surface(first->isOnSurface() ? zq_srf_copy(DAG_get_zq_surface(first->node())) : nullptr),
        Surface(second->isOnSurface() ? zq_srf_copy(DAG_get_zq_surface(second->node())) : nullptr)};
    if (MC_curves_run_opposite(contacts[0].xyzCurve(true), contacts[1].xyzCurve(true))) contacts[1].reverse();
    const BoundaryLimits limits({tolerances.gap, tolerances.angle, tolerances.curvature}, tolerances.apart,
                                tolerances.mostSpans);
    BoundaryMove move;
    move.blend = blend;
    JointManner manner;
    if (keepsDirection && direction.length2() > 0) move.direction = manner.direction = direction.data();

    // Who has asked for spans gets no others: then the edge lies down wherever it comes nearest.
    BoundaryAlignment result =
        rebuildsFirst && tangent == ALIGN_NONE && curvature == ALIGN_NONE
            ? MS_align_boundary_closest(contacts[0], contacts[1], positionAsked(), tolerances.lines,
                                        move.direction, limits)
            : MS_align_boundary_C0(contacts[0], contacts[1], positionAsked(), move, limits);
    const bool areSurfaces = before[0] && before[1];
    if (result.status == ALIGN_DONE && rowsLed() > 0)
        for (const int i : {0, 1})
            if (moves(i)) takeLegsAlong(contacts[i], *before[i], rowsLed());
    if (result.status == ALIGN_DONE && areSurfaces && tangent != ALIGN_NONE)
        result = MS_align_boundary_G1(contacts[0], contacts[1], tangentAsked(), manner, limits);
    // The curvature is that of the tangents as they shall be. Without one, these go back into their planes by themselves.
    const bool lean =
        result.status == ALIGN_DONE && tangent != ALIGN_NONE && stretch(contacts, JointOrder::Tangent);
    if (lean && areSurfaces && curvature == ALIGN_NONE)
        result = MS_align_boundary_G1(contacts[0], contacts[1], tangentAsked(), manner, limits);
    if (result.status == ALIGN_DONE && areSurfaces && curvature != ALIGN_NONE)
        result = bend(contacts, manner, limits);
    if (result.status != ALIGN_DONE) return result.status;
    if (curvature != ALIGN_NONE) stretch(contacts, JointOrder::Curvature);
    const bool isPositionAlone = !areSurfaces || (tangent == ALIGN_NONE && curvature == ALIGN_NONE);
    bool isSmooth = isPositionAlone || result.joint.reached;

    for (const int i : {0, 1}) {
        const int end = MS_contact_edge_end(contacts[i]);
        if (!before[i] || end < 0) continue;
        const AlignPartner& partner = partners[i];
        // This serves lines inside the surface too. Fading and folds need an edge at a border,
        // hence the way out for ends above 1.
        if (changes(i)) settleKnots(contacts[i], *before[i], partner);
        if (end > 1) continue;
        const JoinedRows rows{
            {contacts[i].contact().type == MO_CmdContact::AtV, end == 1}, orderAsked(), partner.reach};
        if (partner.reach > 0) fadeOut(contacts[i], *before[i], rows, partner.fade);
        if (!moves(i)) continue;
        const zq_surface& now = *DAG_get_zq_surface(contacts[i].node());
        // A fold counts if the surface had none there before. The shape stays joined either way;
        // just the answer becomes NotSmooth.
        isSmooth &= !runsBack(now, rows) || runsBack(*before[i], rows);
    }
    return isSmooth ? int(ALIGN_DONE) : NotSmooth;
}
