#include "scene/matrices.h"

#include "scene/flags.h"
#include "scene/transform.h"

namespace {

constexpr uint16_t kStale = 0x4 | 0x8;  // global matrix and its inverse
constexpr uint16_t kIdentity = 0x10;

}  // namespace

// What lies below a node whose global matrix is stale is stale as well: it was computed through that node. So the walk
// ends there, and moving a branch that nobody has drawn costs nothing.
void MO_update_node_float_matrices(Dag_node* node) {
    if (!node) return;
    const bool isIdentity = node->transform == DagTransform();
    node->extraFlags =
        static_cast<uint16_t>(isIdentity ? node->extraFlags | kIdentity : node->extraFlags & ~kIdentity);
    node->matrices.reset();
    if (node->extraFlags & 0x4) return;
    DAG_for_each_below(node, [](Dag_node* below) { below->extraFlags |= kStale; });
}
