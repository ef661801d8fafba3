// Where a chain is copied from its root to its end, the copy gets a handle like that of the original.
#include <algorithm>
#include <iterator>
#include <unordered_map>

#include "animation/copies.h"
#include "animation/skeletons/solving.h"
#include "base/signals.h"
#include "scene/copies/copies.h"
#include "scene/copies/duplicate.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/places/transform.h"

namespace {

/// By their originals
using Copies = std::unordered_map<const Dag_node*, Dag_node*>;

/// Joints and curves of the copy that is being made, each behind its original.
AN_Copied copied;

void copyHandle(const IK_handle& from, const Copies& copies, const MO_DupOptions* options) {
    const auto copyOf = [&](const Dag_node* node) {
        const auto found = copies.find(node);
        return found == copies.end() || DAG_is_deleted(found->second) ? nullptr : found->second;
    };
    Dag_node *const root = copyOf(from.root), *const end = copyOf(from.end_effector);
    if (!root || !end) return;
    Dag_node* const curve = copyOf(from.curve);
    IK_handle* handle = IK_handle_new(root, end, from.kind, curve ? curve : from.curve);
    if (!handle) return;
    qx::copyFields(from, *handle);
    DAG_set_name(handle->node, from.node->name.c_str());
    DAG_copy_transform(from.node, handle->node);
    if (options && options->copyAnimation)
        AN_copy_item_animation({ITEM_NODE, from.node}, {ITEM_NODE, handle->node}, *options, false);
    handle->isTouched = false;  // it goes to the end of its chain, once that is in the scene
}

void onNodeCopied(const Dag_node* from, Dag_node* to, const MO_DupOptions*) {
    if (DAG_get_joint(from) || DAG_get_type(from) == DAG_CURVE) copied.emplace_back(from, to);
}

void onCopyMade(const Dag_node*, Dag_node*, const MO_DupOptions* options) {
    IK_copy_handles(std::exchange(copied, {}), options);
}

}  // namespace

void IK_copy_handles(const AN_Copied& all, const MO_DupOptions* options) {
    std::vector<const IK_handle*> handles;
    for (const auto& [from, to] : all)
        std::ranges::copy(IK_handles_at(from, IK_HITEM_EE), std::back_inserter(handles));
    if (handles.empty()) return;
    const Copies copies(all.begin(), all.end());
    for (const IK_handle* handle : handles) copyHandle(*handle, copies, options);
}

void IK_listen_for_copies() {
    DAG_signal_node_copied().connect(onNodeCopied);
    DAG_signal_copy_made().connect(onCopyMade);
}
