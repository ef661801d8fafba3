/*
 * Copies nodes in three steps: a BranchCopy makes them while nothing is recorded, the finished set
 * is recorded as one new branch, and then DAG_signal_copy_made goes out. Whole branches go through
 * copyBranch, which holds a clone map so that attributes can find the copies of other nodes.
 * Single nodes go through copyAlone, which opens no map but adds to one that is there. The list of
 * tops tells what is being copied together, and its outermost scope completes cameras and lights.
 * DAG_copy_attributes stands apart: it changes a node that exists already.
 */
#include "scene/copies/copies.h"

#include <utility>
#include <vector>

#include "application/lists.h"
#include "base/report.h"
#include "base/signals.h"
#include "scene/asks.h"
#include "scene/contents.h"
#include "scene/copies/clone_map.h"
#include "scene/copies/duplicate.h"
#include "scene/described/curve_attributes.h"
#include "scene/flags.h"
#include "scene/graph.h"
#include "scene/hanging/hangers.h"
#include "scene/hanging/metadata.h"
#include "scene/hanging/program_data.h"
#include "scene/look/colour.h"
#include "scene/look/render_info.h"
#include "scene/places/construction_plane.h"
#include "scene/places/matrices.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "scene/undo.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lights.h"
#include "system/nesting.h"

// ---- What is copied together

namespace {

// Used as a stack: each DAG_CopiedTogether appends its nodes and cuts the list back to its former
// length, so scopes must end in the reverse order of their beginning.
std::vector<Dag_node*> tops;

}  // namespace

/// Children of an instanced group name its first instance, whichever one is copied.
bool DAG_is_being_copied(const Dag_node* node) {
    // Climbs from the node to the top. A group matches by its children too, as instances share
    // them: a child names the first instance as its parent even when the second is the one in the
    // list. Empty groups match by identity alone, or all of them would seem the same.
    for (; node; node = node->parent)
        for (Dag_node* top : tops)
            if (top == node || (node->down && top->down == node->down)) return true;
    return false;
}

DAG_CopiedTogether::DAG_CopiedTogether(std::span<Dag_node* const> nodes) : m_before(tops.size()) {
    tops.insert(tops.end(), nodes.begin(), nodes.end());
}

DAG_CopiedTogether::~DAG_CopiedTogether() {
    // Only the outermost scope does this, when the copies of all its nodes exist. With a camera
    // and its eye picked separately, the inner scope of the first copy would come too early. The
    // list is cut back afterwards, so DAG_is_being_copied still answers for these nodes meanwhile.
    if (m_before == 0) {
        DAG_complete_camera_copies();
        DAG_complete_light_copies();
    }
    tops.resize(m_before);
}

qxRTB::Signal<const Dag_node*, Dag_node*, const MO_DupOptions*>& DAG_signal_node_copied() {
    static qxRTB::Signal<const Dag_node*, Dag_node*, const MO_DupOptions*> signal;
    return signal;
}

qxRTB::Signal<const Dag_node*, Dag_node*, const MO_DupOptions*>& DAG_signal_copy_made() {
    static qxRTB::Signal<const Dag_node*, Dag_node*, const MO_DupOptions*> signal;
    return signal;
}

// ---- Branches

namespace {

/// What a group of a pair reflects, null for other nodes. It is copied without the pair: its copy gets one of its own where
/// its layer asks for it.
const Dag_node* reflectedLeaf(const Dag_node* group) {
    // A group counts only if it holds a single leaf whose symmetry state is Whole. Otherwise it is
    // copied as the ordinary group that it then is.
    const Dag_node* leaf = DAG_get_symmetric(group) ? DAG_get_first_child(group) : nullptr;
    return leaf && !leaf->next && MO_symm_state(leaf) == SymmetryState::Whole ? leaf : nullptr;
}

/// Makes the nodes of a copy. Nothing here is recorded; the finished branch is, as a whole.
class BranchCopy {
 public:
    explicit BranchCopy(const MO_DupOptions* options) : m_options(options) {}

    /// The node with everything but what it holds.
    Dag_node* copyNode(const Dag_node* from) {
        Dag_node* to = DAG_new_node(DAG_get_name(from));
        MO_clear_created_in_cplane(to);  // it belongs to its original's plane
        DAG_transform_put(to, *DAG_transform_ptr(from));
        MO_update_node_float_matrices(to);
        DAG_copy_display(from, to);
        DAG_copy_colour(from, to);
        if (from->hangers) to->hangers = MO_copy_hangers(from->hangers, to->hangers);
        DAG_set_created_in_constplane(to, DAG_get_created_in_constplane(from));
        if (from->object && !from->object->attributes().empty())
            from->object->copyAttributesTo(*DAG_get_DagNode(to));
        // Noted for the one record of the whole branch. copyWithContents relies on the newest node
        // being the last in this list.
        m_nodes.push_back(to);
        return to;
    }

    Dag_node* copyWithContents(const Dag_node* from) {
        const uint32_t type = DAG_get_type(from);
        if (type == DAG_CLUSTER || type == DAG_TEXTURE || type == DAG_IK_HANDLE) return copyOfNone(from);
        const auto copyContents = DAG_contents(type).copy;
        // Groups need no copy function, as their children are copied separately. Another type
        // without one can't be copied.
        if (!copyContents && !DAG_is_group_type(from)) {
            rptError("Unknown type %d in copy_dag_branch.\n", static_cast<int>(type));
            return nullptr;
        }
        Dag_node* to = copyNode(from);
        // The half-made node goes at once and leaves the list, so that it is never recorded as
        // part of the branch.
        if (copyContents && !copyContents(from, to)) {
            m_nodes.pop_back();
            DAG_delete_node(to);
            return nullptr;
        }
        finish(from, to);
        return to;
    }

    Dag_node* copyBranch(const Dag_node* top) {
        Dag_node* copy = copyWithContents(top);
        // Groups wait on a list instead of being entered by recursion, so the depth of a branch
        // doesn't use up the call stack.
        if (copy && DAG_get_first_child(top)) m_groups.push_back({top, copy});
        while (!m_groups.empty()) {
            const auto [from, to] = m_groups.back();
            m_groups.pop_back();
            copyChildren(from, to);
        }
        return copy;
    }

    void finish(const Dag_node* from, Dag_node* to) {
        DAG_set_scan_data(to, DAG_get_scan_data(from));
        if (AR_ObjectInfo* info = DAG_get_render_info(to, false)) sceneAsks.renderInfoBelongsTo(info, to);
        if (m_options && m_options->copyBlindData) MO_copy_blind_data(from, to);
        // Before the signal, so that those who answer it find this copy in the map already.
        if (auto* map = qxDMD::getAttributeCloneMap()) map->add(from, to);
        DAG_signal_node_copied().send(from, to, m_options);
    }

    std::vector<Dag_node*> takeNodes() { return std::exchange(m_nodes, {}); }

 private:
    Dag_node* copyOfNone(const Dag_node* from) {
        Dag_node* to = m_nodes.emplace_back(DAG_new_node(nullptr));
        MO_clear_created_in_cplane(to);
        finish(from, to);
        return to;
    }

    void copyChildren(const Dag_node* from, Dag_node* to) {
        const TalgorithmDag graph(false);
        Dag_node* copy = nullptr;
        for (Dag_node* next = DAG_get_first_child(from); next; next = next->next) {
            const Dag_node* leaf = reflectedLeaf(next);
            // The second group of a pair shows the same leaf again. The first has already led to
            // it, so this one is passed over.
            if (leaf && next->prevInstance) continue;
            const Dag_node* child = leaf ? leaf : next;
            // Instances stand behind one another among the children. For A, an instance of A, then
            // B, the first is copied with its contents, the second gets a bare node that joins the
            // copy of A, and B starts afresh. If A can't be copied, its instance is left out too,
            // since copy is null then.
            if (!child->prevInstance) {
                copy = copyWithContents(child);
                if (!copy) continue;
                graph.insert({copy, copy}, DagPlace::lastBelow(to));
                // Queued for the first instance only; the others share its children, which would
                // otherwise be copied twice.
                if (DAG_get_first_child(child)) m_groups.push_back({child, copy});
            } else if (copy) {  // an instance of the one before it
                Dag_node* instance = copyNode(child);
                graph.insert({instance, instance}, DagPlace::instanceOf(copy));
                finish(child, instance);
                copy = instance;
            }
        }
    }

    const MO_DupOptions* m_options;
    std::vector<Dag_node*> m_nodes;
    std::vector<std::pair<const Dag_node*, Dag_node*>> m_groups;  ///< whose children are still to be copied
};

Dag_node* copyBranch(Dag_node* node, const MO_DupOptions* options) {
    if (!node) return nullptr;
    // Lives to the end of the function, so where it is the outermost scope, cameras and lights are
    // completed after the branch is recorded and the signal sent.
    const DAG_CopiedTogether together({&node, 1});
    BranchCopy branch(options);
    Dag_node* copy = nullptr;
    {
        const qxHearthBase::Unrecorded unrecorded;
        const nesting::Silence silence;
        dag_copy_registry_acquire();
        copy = branch.copyBranch(node);
        // Ends inside the unrecorded block. If this is the outermost end, the deferred actions run
        // before the branch is recorded; if the caller holds the map, they wait for the caller's
        // end.
        qxDMD::endAttributeCloneMap();
    }
    if (!copy) return nullptr;
    const qxHearthBase::RecordsStay stay;
    // Only now, with recording on again: the nodes enter the history finished, not edit by edit.
    DAG_record_new_branch(branch.takeNodes());
    DAG_signal_copy_made().send(node, copy, options);
    return copy;
}

Dag_node* copyAlone(Dag_node* node, const MO_DupOptions* options, uint32_t type) {
    if (!node) return nullptr;
    BranchCopy branch(options);
    Dag_node* copy = nullptr;
    {
        const qxHearthBase::Unrecorded unrecorded;
        const nesting::Silence silence;
        copy = branch.copyNode(node);
        if (type > DAG_GROUP) TalgorithmDag::setTypeCode(copy, type);
        branch.finish(node, copy);
    }
    const qxHearthBase::RecordsStay stay;
    DAG_record_new_branch(branch.takeNodes());
    DAG_signal_copy_made().send(node, copy, options);
    return copy;
}

}  // namespace

Dag_node* DAG_copy_node(Dag_node* node) {
    return copyBranch(node, nullptr);
}
Dag_node* DAG_copy_node_wAnim(Dag_node* node, const MO_DupOptions* options) {
    return copyBranch(node, options);
}
Dag_node* Dag_copy_node_only(Dag_node* node) {
    return copyAlone(node, nullptr, DAG_get_type(node));
}
Dag_node* DAG_copy_node_wAnim_only(Dag_node* node, const MO_DupOptions* options) {
    return copyAlone(node, options, DAG_get_type(node));
}
Dag_node* DAG_copy_empty_node(Dag_node* node, const MO_DupOptions* options) {
    return copyAlone(node, options, DAG_GROUP_EMPTY);
}

namespace {

/// Behind the descriptions that the target has.
void copyDescriptions(const Dag_node* from, Dag_node* to) {
    // In an undo group, a node with a curve gets a new list through DAG_edit_zq_spline instead of
    // having its own extended. With a and b on the target and c on the source, copies of all three
    // are chained as a, b, c. The old list stays untouched for the undo.
    Spline_surface* ss = DAG_get_spline_surface(to);
    if (!qxHearthBase::undoGetGroup() || !DAG_ss_get_zq_spline(ss))
        return void(MO_copy_node_attributes(from, to));
    Attributes* added = MO_copy_attribute_list(MO_get_curve_attributes(from));
    if (!added) return;
    Attributes* list = MO_copy_attribute_list(MO_get_curve_attributes(to));
    if (Attributes* last = VO_ll_last(list)) {
        last->next = added;
        added->prev = last;
    }
    DAG_edit_zq_spline(
        ss, Vertices::Keep, [](zq_spline*) { return true; }, list ? list : added);
}

}  // namespace

void DAG_copy_attributes(const Dag_node* from, Dag_node* to) {
    if (!from || !to || from == to) return;
    DAG_copy_transform(from, to);
    DAG_copy_display(from, to);
    DAG_copy_colour(from, to);
    copyDescriptions(from, to);
    qxDMD::DagNodeMetadata::copyTo(from, to);
}
