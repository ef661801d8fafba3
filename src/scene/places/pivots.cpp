/*
 * Moves the pivots of a node to a point of the world, or to a place on its curve, while the node
 * stays put. pivot_set_position edits a copy of the transform, writes it back with
 * DAG_transform_set and then sends the message about pivots. MO_pivot_to_curve_point finds the
 * point in the node's own space and either hands it on as local pivots or takes it to the world
 * and calls pivot_set_position for both pivots. It also remembers the identifier of the last node
 * given, for later calls with null.
 */
#include "scene/places/pivots.h"

#include <cmath>

#include "base/linear/matrix.h"
#include "events/events.h"
#include "nurbs/curves/measure.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/records.h"
#include "scene/places/bounding_boxes.h"
#include "scene/places/construction_plane.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "system/user_messages.h"

namespace {

/// A node that is pressed flat has no place for a pivot.
constexpr double kSmallestScale = 1e-6;

// Both ways to set a pivot need the inverse of a matrix, and a factor of 0 would leave the scale
// pivot without one. The sign is kept: -1e-9 becomes -1e-6. The raised factors are written to the
// node along with the pivot.
void keepScaleInvertible(DagTransform& transform) {
    for (double& factor : transform.scale)
        if (std::abs(factor) < kSmallestScale) factor = std::copysign(kSmallestScale, factor);
}

/// Nodes can be scaled along other axes than their own.
bool setScalePivot(const Dag_node* node, DagTransform& transform, const qxLinear::Point& place) {
    // The matrix is made from the edited transform, not from the one that the node still holds, so
    // the raised scale counts here.
    const auto toOwn = MO_local_affine(node, transform).inverse();
    if (!toOwn) return false;
    const qxLinear::Point own = place * *toOwn;
    for (int i = 0; i < 3; ++i) transform.negScalePivot[i] = -own[i];
    // The new negScalePivot alone would shift the node, and drift is that shift. With scale 2 and
    // no turn, a place at x = 4 is 2 in own space. After negScalePivot becomes -2 that point lands
    // at 0, so drift is 4. Adding 4 to scalePivotPlusTranslation brings it back, and x = 3 still
    // lands at (3 - 2) * 2 + 4 = 6.
    const qxLinear::Vector drift = place - own * MO_local_affine(node, transform);
    // scalePivotPlusTranslation acts before the rotation, so the shift has to be turned back
    // before it is added.
    const qxLinear::Vector back =
        drift * *DAG_rotation_to_matrix(qxLinear::Vector(transform.rotation)).inverse();
    for (int i = 0; i < 3; ++i) transform.scalePivotPlusTranslation[i] += back[i];
    return true;
}

}  // namespace

bool pivot_set_position(Dag_node* node, Pivot pivot, const qxLinear::Point& place) {
    if (!node) return false;
    if (MO_node_is_cplane(node)) {
        api_prompt_printf("The pivot of the construction plane cannot be moved");
        return false;
    }
    // All work is done on a copy, so a failure below leaves the node as it was.
    DagTransform transform = DAG_transform_get(node);
    keepScaleInvertible(transform);
    // The pivots of a transform are told in the parent's space, hence the inverse without the
    // node's own transform.
    const qxLinear::Point inGroup = place * MO_inverse_global_affine(node, false);
    const bool moved = pivot == Pivot::Rotate ? DAG_transform_set_rotate_pivot(transform, inGroup)
                                              : setScalePivot(node, transform, inGroup);
    if (!moved || !DAG_transform_set(node, transform)) return false;
    // The transform command sends no messages when it is first done, so this has to be sent here.
    // Undo and redo send their own.
    MSG_send_dag_pivot_modified(node);
    return true;
}

namespace {

qxLinear::Point vertex(const zq_spline& curve, int i) {
    // The coordinates of a rational vertex are stored multiplied by its weight: (2, 4, 6) with
    // weight 2 is the point (1, 2, 3).
    const qxLinear::Vector cv(curve.cv(i));
    return qxLinear::Point(curve.rational ? cv / curve.cv(i)[3] : cv);
}

qxLinear::Point pointOf(Dag_node* node, const zq_spline& curve, CurvePlace place) {
    double middle[3];
    switch (place) {
        case CurvePlace::Middle:
            // A curve shorter than twice the tolerance has no middle worth looking for. It falls
            // back on its first vertex, as does one where the evaluation fails.
            if (zq_len_bs(&curve, ZQ_tol_dist) >= 2 * ZQ_tol_dist &&
                zq_crvp_fract_bs(&curve, 0.5, ZQ_tol_dist, middle, nullptr) == 0)
                return qxLinear::Point(middle);
            return vertex(curve, 0);
        case CurvePlace::Start:
            return vertex(curve, 0);
        // The ends are the outermost control vertices; the curve isn't evaluated. The index needs
        // at least one vertex, which MO_pivot_to_curve_point has checked.
        case CurvePlace::End:
            return vertex(curve, curve.cvCount() - 1);
        case CurvePlace::BoxCentre: {
            // The box has to be computed before its record is read.
            MO_bbox_compute(node, MO_BOX_HIDDEN);
            const MO_Box& box = *MO_bbox_record(node);
            return qxLinear::Point(box.min) + 0.5 * (qxLinear::Point(box.max) - qxLinear::Point(box.min));
        }
        default:
            return {};
    }
}

}  // namespace

/// The node given last, by its identifier: it may have gone since.
static qxOS::Uuid remembered;

void MO_forget_pivot_node() {
    remembered = {};
}

bool MO_pivot_to_curve_point(Dag_node* node, CurvePlace place, bool local) {
    // Remembered before the curve is looked for, so a node that is refused below still becomes the
    // one that a null stands for.
    if (node)
        remembered = node->uuid;
    else
        node = DAG_find_node(remembered);
    const zq_spline* curve = DAG_get_type(node) == DAG_CURVE ? DAG_get_zq_spline(node) : nullptr;
    if (!curve || curve->cvCount() == 0) return false;
    const qxLinear::Point point = pointOf(node, *curve, place);
    // The point is in the node's own space already and needs no matrix.
    if (local) {
        MO_set_local_pivots(node, point);
        return true;
    }
    // Worked out once, before either pivot moves. The first call leaves the node in place, so the
    // point holds for the second too. If the rotate pivot can't be set, the scale pivot isn't
    // tried.
    const qxLinear::Point there = point * MO_global_affine(node, true);
    return pivot_set_position(node, Pivot::Rotate, there) && pivot_set_position(node, Pivot::Scale, there);
}
