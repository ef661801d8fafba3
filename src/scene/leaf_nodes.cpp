/*
 * Wraps a record in an unlinked scene node and gets it back out by type. A node is first made
 * empty, then given its type and record in one swap. The getters compare the type before they
 * cast, so asking for the wrong kind gives null and not a misread record.
 */
#include "scene/leaf_nodes.h"
#include "scene/look/display_modes.h"

#include "scene/asks.h"
#include "scene/contents_swap.h"
#include "scene/edits.h"
#include "system/nesting.h"

namespace {

template <class Record>
Record* recordOf(const Dag_node* node, uint32_t type) {
    return DAG_get_type(node) == type ? static_cast<Record*>(node->down) : nullptr;
}

}  // namespace

Dag_node* DAG_new_leaf_node(void* record, uint32_t type, const char* name) {
    const DAG_NodeKind kind = sceneAsks.kindOf(static_cast<DagType>(type));
    if (!record || !kind.name) return nullptr;
    const nesting::Silence silence;  // programs hear of the node when it comes into the scene
    Dag_node* node = DAG_new_node(name ? name : kind.name);
    DAG_swap_contents(node, type, record);
    // After the swap, since the toggles are chosen by the type and contents that it has just put
    // in.
    if (kind.hasDisplayToggles) pk_reset_display_toggles(node);
    return node;
}

Cl_Cluster* DAG_get_cluster(const Dag_node* node) {
    return recordOf<Cl_Cluster>(node, DAG_CLUSTER);
}
IK_handle* DAG_get_ik_handle(const Dag_node* node) {
    return recordOf<IK_handle>(node, DAG_IK_HANDLE);
}
AR_TextureInfo* DAG_get_texture(const Dag_node* node) {
    return recordOf<AR_TextureInfo>(node, DAG_TEXTURE);
}
