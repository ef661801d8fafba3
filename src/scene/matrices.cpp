#include "scene/matrices.h"

#include "scene/flags.h"
#include "scene/transform.h"

namespace {

constexpr uint16_t kGlobalStale = 0x4;
constexpr uint16_t kInverseStale = 0x8;
constexpr uint16_t kIdentity = 0x10;

}  // namespace

void MO_update_node_float_matrices(Dag_node* node) {
    if (!node) return;
    const bool isIdentity = node->transform == DagTransform();
    node->extraFlags =
        static_cast<uint16_t>(isIdentity ? node->extraFlags | kIdentity : node->extraFlags & ~kIdentity);
    node->matrices.reset();
    MO_mark_float_matrices_stale(node);
}

// What lies below a node whose global matrix is stale is stale as well: it was computed through that node. So the walk
// ends there, and moving a branch that nobody has drawn costs nothing.
void MO_mark_float_matrices_stale(Dag_node* node) {
    if (!node || (node->extraFlags & kGlobalStale)) return;
    DAG_for_each_below(node, [](Dag_node* below) { below->extraFlags |= kGlobalStale | kInverseStale; });
}
