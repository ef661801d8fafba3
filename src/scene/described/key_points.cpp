// Which key points there are, and which of them are shown.
#include <algorithm>

#include "nurbs/closest/closest.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/records.h"
#include "scene/described/curve_attributes.h"
#include "scene/shapes/geometry.h"

namespace {

// A bit of Keypoint::display. It is tested as a bit, but hiding and showing assign the whole field
// and so clear the other bits.
constexpr uint16_t kHidden = 0x100;

// Compares addresses, not ids, so an equal key point of a copied record doesn't count.
bool holds(const Attributes* record, const Keypoint* keyPoint) {
    const Keypoint* each = record->keyPoints;
    while (each && each != keyPoint) each = each->next;
    return each;
}

}  // namespace

// Starts behind the given key point, so repeated calls walk through all that share an id.
Keypoint* MO_next_key_point_with_id(const Keypoint* keyPoint, int32_t id) {
    Keypoint* each = keyPoint ? keyPoint->next : nullptr;
    while (each && each->id != id) each = each->next;
    return each;
}

Keypoint* MO_first_visible_key_point(const Attributes* record) {
    Keypoint* each = record ? record->keyPoints : nullptr;
    while (each && (each->display & kHidden)) each = each->next;
    return each;
}

Attributes* MO_find_attribute_of_key_point(const Dag_node* node, const Keypoint* keyPoint) {
    Attributes* record = keyPoint ? MO_get_curve_attributes(node) : nullptr;
    while (record && !holds(record, keyPoint)) record = record->next;
    return record;
}

// Steps through both lists together, so the copy must have its records in the same order: a key
// point of the third record is sought by its id in the copy's third. Null if either list ends
// first.
Keypoint* MO_corresponding_key_point(const Attributes* list, const Keypoint* keyPoint,
                                     const Attributes* copy) {
    if (!keyPoint) return nullptr;
    while (list && copy && !holds(list, keyPoint)) {
        list = list->next;
        copy = copy->next;
    }
    return list && copy ? MO_find_key_point(copy, keyPoint->id) : nullptr;
}

Attributes* MO_attribute_at_parameter(const Dag_node* node, double t) {
    const zq_spline* spline = DAG_get_zq_spline(node);
    if (!spline) return nullptr;
    /// False where the key point is missing or lies elsewhere. A closed curve begins and ends in one point.
    const auto parameterOf = [&](const Attributes* record, int32_t id, double& parameter) {
        const Keypoint* keyPoint = MO_find_key_point(record, id);
        double places[2];
        const int count = keyPoint ? zq_pt_on_bs_eps(keyPoint->position, spline, ZQ_tol_dist10, places) : 0;
        if (count == 0) return false;
        parameter = places[0];
        // Where the point is met twice, the start takes the lower parameter and the end the
        // higher, so that a closed curve spans its whole range.
        if (count == 2)
            parameter = id == KEY_END ? std::max(places[0], places[1]) : std::min(places[0], places[1]);
        return true;
    };
    for (Attributes* record = MO_get_curve_attributes(node); record; record = record->next) {
        double from = 0, to = 0;
        // One record without a start or end on the curve ends the search, even if a later one
        // would fit.
        if (!parameterOf(record, KEY_START, from) || !parameterOf(record, KEY_END, to)) return nullptr;
        // Spans are open at their end, except the last. With records over 0 to 1 and 1 to 2, t = 1
        // belongs to the second, and so does t = 2.
        if (t >= from && (t < to || (!record->next && t <= to))) return record;
    }
    return nullptr;
}

// Matches by id, so the key point may come from another record. The one spared keeps its display
// as it was, hidden or not; null hides all.
void MO_hide_key_points_except(Attributes* record, const Keypoint* keyPoint) {
    for (Keypoint* each = record ? record->keyPoints : nullptr; each; each = each->next)
        if (!keyPoint || each->id != keyPoint->id) each->display = kHidden;
}

void MO_show_key_points(Attributes* record) {
    // A quarter point marks a closed curve, whose end falls on its start; the end's display is
    // then left alone.
    const bool isClosed = MO_find_key_point(record, KEY_QUARTER);
    for (Keypoint* each = record ? record->keyPoints : nullptr; each; each = each->next)
        if (each->id != KEY_END || !isClosed) each->display = 0;
}
