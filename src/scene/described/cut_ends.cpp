/*
 * Cuts one end off a node's curve at a parameter, and has its description cut to match. Both the
 * remaining part and its description are made from the whole curve before the edit begins. Records
 * are changed in a copy of the list: those past the cut are dropped, and the one it runs through
 * is shortened as its kind allows.
 */
#include "scene/described/cut_ends.h"

#include "application/undo.h"
#include "base/linear.h"
#include "base/rounding.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "scene/described/arc_shapes.h"
#include "scene/described/described_curves.h"
#include "scene/described/ellipse_edits.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"

using qxLinear::Point;

namespace {

/// Null for a part that is none.
ZqOwned<zq_spline> partOf(const zq_spline& curve, double t, MO_PieceEnd gone) {
    // With a domain from 0 to 4 and t = 1, losing the start leaves 1 to 4, losing the end leaves 0
    // to 1.
    return ZqOwned<zq_spline>(gone == MO_PIECE_START ? zq_bs_trim(t, curve.end(), &curve)
                                                     : zq_bs_trim(curve.start(), t, &curve));
}

Point keyOf(const Attributes& record, KeypointId id) {
    return Point(MO_find_key_point(&record, id)->position);
}

/// Lets a piece of the curve begin, or end, in a place on it. False where its kind can't.
bool shorten(Attributes& record, const zq_spline& curve, const Point& place, MO_PieceEnd gone) {
    const Point start = gone == MO_PIECE_START ? place : keyOf(record, KEY_START),
                end = gone == MO_PIECE_START ? keyOf(record, KEY_END) : place;
    if (auto* arc = dynamic_cast<ArcAttributes*>(&record)) {
        // The arc stays on its circle: centre and normal are its own, and only one end is new. Key
        // points are updated last, once the fields are set.
        if (!MO_arc_set(*arc, Point(arc->centre), qxLinear::Vector(arc->normal), start, end)) return false;
        MO_arc_drop_planar_form(*arc);
        MO_arc_update_key_points(arc);
        return true;
    }
    if (auto* ellipse = dynamic_cast<ConicAttributes*>(&record)) {
        const Point centre(ellipse->centre);
        // Only ellipses (form 1) can be shortened; other conics answer false.
        return ellipse->form == 1 && MO_ellipse_reshape(*ellipse, centre, Point(ellipse->majorEnd) - centre,
                                                        Point(ellipse->minorEnd) - centre, start, end);
    }
    Attributes* made = nullptr;
    if (record.kind == ATTRIBUTE_LINE) made = MO_line_attribute_from_points(start.data(), end.data());
    if (const CurveFields* piece = dynamic_cast<const CurveAttributes*>(&record)) {
        const zq_spline& its = piece->spline ? *piece->spline : curve;
        double t = 0;
        // The parameter on the node's curve needn't fit a piece's own spline, so the place is
        // looked up there.
        if (zq_cls_pt_bs(&its, place.data(), &t))
            made = MO_curve_attribute_from_spline(partOf(its, t, gone).get(), piece->spline);
    }
    if (made) MO_take_attribute_values(&record, made);
    return made;
}

/// What the node's curve was built as, without that end. Null where nothing tells.
Attributes* descriptionWithout(const Dag_node* node, double t, MO_PieceEnd gone) {
    const Attributes* const known = MO_get_curve_attributes(node);
    const Attributes* cut = MO_attribute_at_parameter(node, t);
    if (!cut) return nullptr;
    const zq_spline& curve = *DAG_get_zq_spline(node);
    const Point place = nurbs::pointAt(curve, t);
    const auto isAt = [&](KeypointId end) {
        constexpr double kNear = 1e-6;  // nothing that short has a description
        const Keypoint* const key = MO_find_key_point(cut, end);
        return key && distance(place, Point(key->position)) <= kNear;
    };
    // At a joint the piece that stays is meant. Where an arc meets a line behind it, that is the
    // arc when the end goes and the line when the start goes. isAt reads `cut` anew, so isWhole
    // then finds that the piece needs no shortening.
    if (gone == MO_PIECE_END && cut->prev && isAt(KEY_START)) cut = cut->prev;
    if (gone == MO_PIECE_START && cut->next && isAt(KEY_END)) cut = cut->next;
    const bool isWhole = isAt(gone == MO_PIECE_START ? KEY_START : KEY_END);

    Attributes* list = MO_copy_attribute_list(known);
    // The copy has the same order, so a record's number in the node's list finds its twin.
    Attributes* const its = VO_ll_nth(list, VO_ll_find_item_number(known, cut));
    const auto drop = [&](Attributes* record) { VO_ll_remove(list, record), MO_free_attribute(record); };
    while (gone == MO_PIECE_START && its->prev) drop(its->prev);
    while (gone == MO_PIECE_END && its->next) drop(its->next);
    if (isWhole || shorten(*its, curve, place, gone)) return list;
    MO_free_attribute_list(list);
    return nullptr;
}

}  // namespace

bool MO_cut_curve_end(Dag_node* node, double t, MO_PieceEnd gone) {
    const zq_spline* const curve = DAG_get_zq_spline(node);
    // The part that goes is tried first: where there is none, nothing would be cut off, and the
    // node is left alone.
    if (!nurbs::isSound(curve) || !partOf(*curve, t, MO_opposite(gone))) return false;
    zq_spline* part = partOf(*curve, t, gone).release();
    if (!part) return false;
    const LineFields* const line = dynamic_cast<const LineAttributes*>(MO_get_curve_attributes(node));
    const auto isOnStart = [&](const Point& pivot) {
        return line && distance(pivot, Point(line->first)) <= qx::kNothing;
    };
    // Asked before the edit, while the line still has its former start. Both pivots must lie there
    // to move along.
    const bool takesPivots = gone == MO_PIECE_START && isOnStart(MO_get_local_rotate_pivot(node)) &&
                             isOnStart(MO_get_local_scale_pivot(node));

    const qxHearthBase::RecordsStay stay;
    // The description is an argument, so it is made before the edit starts, while t still belongs
    // to the whole curve.
    const bool isDone = DAG_edit_zq_spline(
        DAG_get_spline_surface(node), Vertices::Follow,
        [&](zq_spline* its) { return zq_bs_transfer(&part, its) == 0; }, descriptionWithout(node, t, gone));
    zq_delete(&part);
    // The node's spline holds the remaining part by now, so its start is the place of the cut.
    if (isDone && takesPivots) MO_set_local_pivots(node, nurbs::pointAt(*curve, curve->start()));
    return isDone;
}
