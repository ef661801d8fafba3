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

}  // namespace

bool pivot_set_position(Dag_node* node, Pivot pivot, const qxLinear::Point& place) {
    if (!node) return false;
    if (MO_node_is_cplane(node)) {
        api_prompt_printf("The pivot of the construction plane cannot be moved");
        return false;
    }
    DagTransform transform = DAG_transform_get(node);
    keepScaleInvertible(transform);
    const auto setPivot =
        pivot == Pivot::Rotate ? DAG_transform_set_rotate_pivot : DAG_transform_set_scale_pivot;
    if (!setPivot(transform, place * MO_inverse_global_affine(node, false))) return false;
    DAG_transform_set(node, transform);
    MSG_send_dag_pivot_modified(node);
    return true;
}
