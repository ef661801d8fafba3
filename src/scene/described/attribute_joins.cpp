// Joining described curves end to start, and cutting them at their key points.
#include <algorithm>
#include <optional>

#include "base/linear.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/transforms.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "scene/copies/copies.h"
#include "scene/described/arc_shapes.h"
#include "scene/described/attribute_edits.h"
#include "scene/described/described_curves.h"
#include "scene/described/ellipse_edits.h"
#include "scene/edits.h"
#include "scene/places/pivots.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"
#include "shapes/regions/overlap.h"

using qxLinear::Point;
using qxLinear::Vector;

// ---- Joining

namespace {

/// A copy of what is known of a curve, for a spline that it is part of: free-form pieces keep their own.
Attributes* attributesForPart(zq_spline* spline) {
    const Attributes* known = MO_spline_first_attribute(spline);
    const bool tellsMore = known && (known->next || known->kind != ATTRIBUTE_CURVE);
    return tellsMore ? MO_copy_attribute_list(known) : MO_curve_attribute_from_spline(spline, true);
}

}  // namespace

bool MO_curve_nodes_meet(const Dag_node* first, const Dag_node* second) {
    constexpr double kMeet = 1e-4;
    double end[3], start[3];
    if (zq_set_pt_soe_bs(DAG_get_zq_spline(first), 1, end) != 0 ||
        zq_set_pt_soe_bs(DAG_get_zq_spline(second), 0, start) != 0)
        return false;
    const auto matrix = MO_global_affine(second, true) * MO_inverse_global_affine(first, true);
    return distance(Point(end), Point(start) * matrix) <= kMeet;
}

bool MO_join_node_attributes(Dag_node* first, Dag_node* second) {
    zq_spline *spline = DAG_get_zq_spline(first), *other = DAG_get_zq_spline(second);
    if (!spline || !other || !MO_curve_nodes_meet(first, second)) return false;
    const auto matrix = MO_global_affine(second, true) * MO_inverse_global_affine(first, true);
    double m[4][4];
    matrix.get(m);

    zq_spline* added = zq_bs_copy(other);
    Attributes* built = MO_copy_attribute_list(MO_spline_first_attribute(other));
    if (!MO_convert_attribute_list(&built, m) || !MO_attach_attribute(added, built))
        MO_free_attribute_list(built);
    MO_transform_zq_spline(m, added);
    Attributes *const list = attributesForPart(spline), *last = list;
    for (Attributes* record : VO_ll_items(attributesForPart(added))) last = VO_ll_append(last, record);
    const bool done = DAG_edit_zq_spline(
        DAG_get_spline_surface(first), Vertices::Keep,
        [&](zq_spline* whole) { return zq_bs_merge(whole, &added) == 0; }, list);
    zq_delete(&added);
    return done;
}

// ---- Cutting

namespace {

/// Takes a list apart in front of a record.
Attributes* detach(Attributes* record) {
    if (!record) return nullptr;
    if (record->prev) record->prev->next = nullptr;
    record->prev = nullptr;
    return record;
}

void cutArc(ArcAttributes& first, ArcAttributes& second, double part) {
    const Point place = MO_arc_at(first, part).place;
    std::copy_n(place.data(), 3, first.end);
    std::copy_n(place.data(), 3, second.start);
    first.sweep *= part;
    second.sweep *= 1 - part;
    for (ArcAttributes* arc : {&first, &second}) {
        MO_arc_drop_planar_form(*arc);
        MO_arc_update_key_points(arc);
    }
}

/// The second part's axes begin where it does.
bool cutEllipse(ConicAttributes& first, ConicAttributes& second, int quarters) {
    const Point centre(first.centre), start(first.start), end(first.end);
    const Vector a = Point(first.majorEnd) - centre, b = Point(first.minorEnd) - centre;
    const Vector axes[] = {a, b, -a, -b};
    const Vector &turnedA = axes[quarters], &turnedB = axes[(quarters + 1) % 4];
    const Point place = centre + turnedA;
    return MO_ellipse_reshape(first, centre, a, b, start, place) &&
           MO_ellipse_reshape(second, centre, turnedA, turnedB, place, end);
}

/// Both are copies of the record. False where its key point is no place to cut.
bool cut(Attributes& first, Attributes& second, int32_t keyPoint) {
    if (auto* arc = dynamic_cast<ArcAttributes*>(&first)) {
        const double part = keyPoint == KEY_QUARTER ? 0.25 : keyPoint == KEY_THREE_QUARTERS ? 0.75 : 0.5;
        if (keyPoint == KEY_CENTRE) return false;
        cutArc(*arc, static_cast<ArcAttributes&>(second), part);
        return true;
    }
    if (const LineFields* line = dynamic_cast<const LineAttributes*>(&first)) {
        const Point from(line->first), to(line->second), middle = from + 0.5 * (to - from);
        MO_take_attribute_values(&first, MO_line_attribute_from_points(from.data(), middle.data()));
        MO_take_attribute_values(&second, MO_line_attribute_from_points(middle.data(), to.data()));
        return true;
    }
    auto* ellipse = dynamic_cast<ConicAttributes*>(&first);
    return ellipse && ellipse->form == 1 && keyPoint >= KEY_QUARTER &&
           cutEllipse(*ellipse, static_cast<ConicAttributes&>(second), keyPoint - KEY_END);
}

/// Keeps what describes the curve up to a key point of a record, and answers the rest. Null when one of both would be empty.
Attributes* cutList(Attributes* record, int32_t keyPoint) {
    if (keyPoint == KEY_START) return record->prev ? detach(record) : nullptr;
    Attributes* rest = detach(record->next);
    if (keyPoint == KEY_END) return rest;
    Attributes* second = MO_copy_attribute_list(record);
    second->next = rest;
    if (rest) rest->prev = second;
    if (cut(*record, *second, keyPoint)) return second;
    MO_free_attribute_list(second);
    return nullptr;
}

/// Where the pivots of a curve of its own lie.
Point pivotOf(const Attributes& record) {
    const Keypoint* centre = MO_find_key_point(&record, KEY_CENTRE);
    return Point((centre ? centre : MO_find_key_point(&record, KEY_START))->position);
}

bool become(Dag_node* node, zq_spline* part, Attributes* description) {
    const bool done = DAG_edit_zq_spline(
        DAG_get_spline_surface(node), Vertices::Follow,
        [&](zq_spline* spline) { return zq_bs_transfer(&part, spline) == 0; }, description);
    zq_delete(&part);
    return done;
}

}  // namespace

Dag_node* MO_split_attributes_at_key_point(Dag_node* node, const Keypoint* keyPoint) {
    const Attributes* record = MO_find_attribute_of_key_point(node, keyPoint);
    const zq_spline* spline = DAG_get_zq_spline(node);
    const std::optional<double> t = record ? MO_attribute_point_param(keyPoint, node) : std::nullopt;
    if (!t) return nullptr;
    Attributes* before = MO_copy_attribute_list(MO_get_curve_attributes(node));
    const int place = VO_ll_find_item_number(MO_get_curve_attributes(node), record);
    Attributes* after = cutList(VO_ll_nth(before, place), keyPoint->id);
    zq_spline *first = after ? zq_bs_trim(spline->start(), *t, spline) : nullptr,
              *second = after ? zq_bs_trim(*t, spline->end(), spline) : nullptr;
    Dag_node* rest = first && second ? DAG_copy_node(node) : nullptr;
    if (!rest) {
        for (Attributes* list : {before, after}) MO_free_attribute_list(list);
        for (zq_spline* part : {first, second}) zq_delete(&part);
        return nullptr;
    }
    const Point pivot = pivotOf(*after);
    DAG_insert_beside(node, rest);
    become(node, first, before);
    become(rest, second, after);
    for (const Pivot each : {Pivot::Rotate, Pivot::Scale})
        pivot_set_position(rest, each, pivot * MO_global_affine(rest, true));
    return rest;
}
