/*
 * Edits the arcs, lines and free-form pieces that describe a curve, and keeps the neighbours in
 * the chain and the node's pivots in step. Most edits go through reshape: it notes whether the
 * pivots sit on a given point of the record, runs the edit on the chain, lets the other pieces
 * follow, and moves the pivots after that point. Free-form pieces edit the list directly and leave
 * pivots alone. Reversal works on the spline itself and passes a reversed copy of the description
 * along with it.
 */
#include "scene/described/attribute_edits.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "application/undo.h"
#include "base/linear.h"
#include "base/rounding.h"
#include "commands/directions.h"
#include "geometry/transforms.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/numbers/vectors.h"
#include "scene/asks.h"
#include "scene/described/chain.h"
#include "scene/described/described_curves.h"
#include "scene/flags.h"
#include "scene/places/pivots.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"

using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

using qx::kNothing;

bool isPlace(const double* point) {
    // One infinite or NaN coordinate makes the whole sum not finite, so a single test covers all
    // three.
    return point && std::isfinite(point[0] + point[1] + point[2]);
}
bool isArc(const Attributes* record) {
    return record && record->kind == ATTRIBUTE_ARC;
}

// ---- Pivots

bool pivotsAreAt(const Dag_node* node, const double* place) {
    // True only if both pivots lie on the place, which is given in the node's space and compared
    // in world space. Pivots that were put elsewhere are thus left there.
    const Point inWorld = Point(place) * MO_global_affine(node, true);
    return distance(MO_get_world_rotate_pivot(node), inWorld) <= kNothing &&
           distance(MO_get_world_scale_pivot(node), inWorld) <= kNothing;
}
void movePivots(Dag_node* node, const double* place) {
    if (DAG_is_deleted(node)) return;  // a handler that heard of the new shape deleted it
    const Point inWorld = Point(place) * MO_global_affine(node, true);
    for (const Pivot pivot : {Pivot::Rotate, Pivot::Scale}) pivot_set_position(node, pivot, inWorld);
}

/// Gives a record another shape, and lets the rest follow. `pivots` is the point of the record that they go with.
bool reshape(Spline_surface* ss, Attributes* record, const double* pivots,
             const std::function<bool(MO_Chain&)>& edit) {
    // `pivots` points into the record, so it gives the old place here and the new one after the
    // edit. The question must be asked before the shape changes.
    const bool takesPivots = ss->node && pivots && pivotsAreAt(ss->node, pivots);
    const auto editList = [&](Attributes* list) {
        MO_Chain chain(list);
        // If the edit refuses, or the rest of the chain can't follow, the callback answers false;
        // reshape then does too, and the pivots aren't moved.
        return edit(chain) && chain.follow(*record);
    };
    const qxHearthBase::RecordsStay stay;
    if (!DAG_edit_attributes(ss, editList)) return false;
    if (takesPivots) movePivots(ss->node, pivots);
    return true;
}

void setPoint(double* place, const Point& point) {
    std::copy_n(point.data(), 3, place);
}

// Measures how long a unit vector along the start's spoke becomes in the world, and divides by
// that. Under a scale of 2, a world radius of 10 becomes 5. An arc without a radius is measured
// along x, and a scale of nothing leaves the length as it is.
double inNodeSpace(const Spline_surface* ss, const ArcFields& arc, double worldLength) {
    Vector spoke = Point(arc.start) - Point(arc.centre);
    if (!spoke.normalize()) spoke = Vector::xAxis;
    const double inWorld = (spoke * MO_true_global_affine(ss->node, true)).length();
    return inWorld > kNothing ? worldLength / inWorld : worldLength;
}

/// The line that the arc goes on into, or did before one of them lost its length.
const LineAttributes* lineBeside(const MO_Chain& chain, const ArcAttributes& arc, MO_PieceEnd end) {
    const auto* line = dynamic_cast<const LineAttributes*>(chain.neighbour(arc, end));
    if (!line) return nullptr;
    // Tangency is asked for only if both pieces are valid. If either has collapsed, the line
    // counts as a neighbour without that test, so a corner of radius 0 can be opened into an arc
    // again.
    const bool areWhole = MO_attribute_is_valid(&arc) && MO_attribute_is_valid(line);
    return !areWhole || chain.tangency(arc, end) == 1 ? line : nullptr;
}

}  // namespace

// ---- Arcs

bool MO_arc_set_radius(Spline_surface* ss, ArcAttributes* arc, double radius) {
    if (!ss || !isArc(arc) || !(radius >= 0) || !std::isfinite(radius)) return false;
    // An answer here, true or false, settles the matter; only without one is the arc itself
    // edited.
    if (const auto isSet = sceneAsks.setFilletRadius(DAG_ss_get_dag_node(ss), radius)) return *isSet;
    const double wanted = inNodeSpace(ss, *arc, radius);
    return reshape(ss, arc, arc->centre, [&](const MO_Chain& chain) {
        const LineAttributes *before = lineBeside(chain, *arc, MO_PIECE_START),
                             *after = lineBeside(chain, *arc, MO_PIECE_END);
        // Between two such lines the arc may shrink to a corner, so radius 0 is allowed. Otherwise
        // the wanted radius must be above nothing and the arc valid.
        const bool canBeCorner = before && after;
        if (!canBeCorner && !(wanted > kNothing && MO_attribute_is_valid(arc))) return false;
        if (!MO_arc_is_whole(*arc)) return MO_arc_set_radius_between(*arc, before, after, wanted);
        // A whole circle has no ends to fit between lines, so it is scaled about its centre.
        MO_arc_scale(*arc, Point(arc->centre), wanted / arc->radius);
        return true;
    });
}

bool MO_arc_set_radius_keep_point(Spline_surface* ss, ArcAttributes* arc, double radius, KeypointId stays) {
    if (!ss || !isArc(arc) || !MO_attribute_is_valid(arc) || !std::isfinite(radius)) return false;
    const Keypoint* fixed = MO_find_key_point(arc, stays);
    const double wanted = inNodeSpace(ss, *arc, radius);
    if (!fixed || !(wanted > kNothing)) return false;
    // Copied before the edit, which scales about this point. From radius 2 to 4 the factor is 2,
    // so every other point of the arc gets twice as far from it.
    const Point place(fixed->position);
    return reshape(ss, arc, arc->centre, [&](const MO_Chain&) {
        MO_arc_scale(*arc, place, wanted / arc->radius);
        return true;
    });
}

bool MO_arc_set_sweep(Spline_surface* ss, ArcAttributes* arc, double degrees, MO_PieceEnd moved) {
    if (!ss || !isArc(arc) || !MO_attribute_is_valid(arc)) return false;
    if (!(degrees > kNothing) || degrees > 360 + kNothing) return false;
    return reshape(ss, arc, arc->centre, [&](const MO_Chain&) {
        // Example: from 90 to 135 degrees, part is 1.5. The end moves to fraction 1.5, or the
        // start to -0.5, which is 45 degrees before the old start. MO_arc_at reads the old start
        // and sweep, so the sweep is set last.
        const double part = degrees / arc->sweep;
        if (moved == MO_PIECE_END)
            setPoint(arc->end, MO_arc_at(*arc, part).place);
        else
            setPoint(arc->start, MO_arc_at(*arc, 1 - part).place);
        arc->sweep = degrees;
        return true;
    });
}

bool MO_arc_move_end_point(Spline_surface* ss, ArcAttributes* arc, const double* point, MO_PieceEnd moved,
                           const double* through) {
    if (!ss || !isArc(arc) || !MO_attribute_is_valid(arc) || !isPlace(point)) return false;
    const Point target(point), start(arc->start), end(arc->end);
    // The end is there already, which counts as done and leaves no edit behind.
    if (distance(target, moved == MO_PIECE_END ? end : start) <= kNothing) return true;
    return reshape(ss, arc, arc->centre, [&](MO_Chain& chain) {
        // An arc on its own stays on three points: the fixed end, the target, and `through` or
        // else the middle of the old arc.
        if (!arc->next && !arc->prev) {
            const Point middle = through ? Point(through) : MO_arc_at(*arc, 0.5).place;
            return moved == MO_PIECE_END ? MO_arc_set_through(*arc, start, middle, target)
                                         : MO_arc_set_through(*arc, target, middle, end);
        }
        // A line that it goes on into turns about its other end.
        if (const LineAttributes* line = lineBeside(chain, *arc, moved); MO_attribute_is_valid(line)) {
            // Gives the direction in which the curve passes the target. At the arc's end the line
            // runs on from there to its far end; at the start it arrives from its far end, hence
            // the minus.
            const Vector way = MO_piece_end(*line, moved).place - target;
            const Normal direction(moved == MO_PIECE_END ? way : -way);
            if (chain.fit(*arc, moved, {target, direction})) return true;
        }
        // With no such line, or if the arc can't meet that direction, only the place is asked for.
        return chain.fit(*arc, moved, {target});
    });
}

// ---- Lines and free-form pieces

bool MO_line_move_end_in_chain(Spline_surface* ss, LineAttributes* line, const double* point,
                               MO_PieceEnd moved) {
    if (!ss || !line || line->kind != ATTRIBUTE_LINE || !isPlace(point)) return false;
    // The pivots go with the first point, so there is nothing to take along if the other end
    // moves.
    const double* start = moved == MO_PIECE_START ? static_cast<LineFields*>(line)->first : nullptr;
    return reshape(ss, line, start, [&](MO_Chain& chain) { return chain.fit(*line, moved, {Point(point)}); });
}

bool MO_line_set_length(Spline_surface* ss, LineAttributes* line, double length, MO_PieceEnd moved) {
    if (!line || !(length > kNothing) || !std::isfinite(length)) return false;
    const LineFields& fields = *line;
    const Point first(fields.first), second(fields.second);
    const Vector along = second - first;
    if (!(along.length() > kNothing)) return false;
    // Example: a line of length 2 set to 4 doubles `along`, and the end that isn't moved stays in
    // place.
    const Vector whole = along * (length / along.length());
    const Point end = moved == MO_PIECE_END ? first + whole : second - whole;
    return MO_line_move_end_in_chain(ss, line, end.data(), moved);
}

bool MO_curve_piece_move_end_in_chain(Spline_surface* ss, CurveAttributes* piece, const double* point,
                                      MO_PieceEnd moved) {
    if (!ss || !piece || piece->kind != ATTRIBUTE_CURVE || !isPlace(point)) return false;
    return DAG_edit_attributes(ss, [&](Attributes* list) {
        // A piece that is alone and has no spline of its own gets a copy of the surface's spline,
        // so that there is something to bend.
        if (!piece->spline && !list->next) piece->spline = zq_bs_copy(DAG_ss_get_zq_spline(ss));
        MO_Chain chain(list);
        // The neighbour goes first, and the piece bends to meet it: it is the softer of both.
        Attributes* neighbour = chain.neighbour(*piece, moved);
        // The neighbour meets the piece with its opposite end: if the piece's end moves, that is
        // the neighbour's start.
        const MO_PieceEnd end = neighbour ? MO_opposite(moved) : moved;
        Attributes& first = neighbour ? *neighbour : *piece;
        return chain.fit(first, end, {Point(point)}) && chain.follow(first);
    });
}

// ---- Turning a curve round

bool MO_reverse_curve(Spline_surface* ss) {
    const qxHearthBase::RecordsStay stay;
    zq_spline* spline = DAG_ss_get_zq_spline(ss);
    Attributes* description = MO_copy_attribute_list(MO_spline_first_attribute(spline));
    // If the description can't be reversed, it is dropped and the curve is turned without one.
    if (!MO_reverse_attribute_list(&description)) MO_free_attribute_list(std::exchange(description, nullptr));
    if (!DAG_edit_zq_spline(
            ss, Vertices::Reverse, [](zq_spline* spline) { return zq_bs_dir_rev(spline) == 0; }, description))
        return false;
    if (ss->node) MO_cmd_record_node_direction(ss->node, UvChange::ReverseU);
    // The pivots of a line stay on its start.
    const LineFields* line = dynamic_cast<const LineAttributes*>(description);
    // After the turn the old start is the line's second point. Pivots found there move to the new
    // first point; without a description the cast gives null and this is passed over.
    if (ss->node && line && !description->next && pivotsAreAt(ss->node, line->second))
        movePivots(ss->node, line->first);
    return true;
}
