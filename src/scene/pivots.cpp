#include "scene/pivots.h"

#include <cmath>

#include "base/linear/matrix.h"
#include "events/events.h"
#include "scene/construction_plane.h"
#include "scene/transform.h"
#include "scene/world_matrices.h"
#include "system/user_messages.h"

namespace {

/// A node that is pressed flat has no place for a pivot.
constexpr double kSmallestScale = 1e-6;

void keepScaleInvertible(DagTransform& transform) {
    for (double& factor : transform.scale)
        if (std::abs(factor) < kSmallestScale) factor = std::copysign(kSmallestScale, factor);
}

/// Nodes can be scaled along other axes than their own.
bool setScalePivot(const Dag_node* node, DagTransform& transform, const qxLinear::Point& place) {
    const auto toOwn = MO_local_affine(node, transform).inverse();
    if (!toOwn) return false;
    const qxLinear::Point own = place * *toOwn;
    for (int i = 0; i < 3; ++i) transform.negScalePivot[i] = -own[i];
    const qxLinear::Vector drift = place - own * MO_local_affine(node, transform);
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
    DagTransform transform = DAG_transform_get(node);
    keepScaleInvertible(transform);
    const qxLinear::Point inGroup = place * MO_inverse_global_affine(node, false);
    const bool moved = pivot == Pivot::Rotate ? DAG_transform_set_rotate_pivot(transform, inGroup)
                                              : setScalePivot(node, transform, inGroup);
    if (!moved) return false;
    DAG_transform_set(node, transform);
    MSG_send_dag_pivot_modified(node);
    return true;
}
