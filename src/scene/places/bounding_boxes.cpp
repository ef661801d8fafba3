/*
 * Computes boxes in each node's own space and keeps them until something changes. A question
 * enters through find, which walks down to what isn't known, computes the leaves first and joins
 * each group from its children's boxes, moved by their matrices. Changes go the other way:
 * noteChange sets versions to 0 from the changed node up through its groups, so the next question
 * computes only those again. Each object answers for one scope, but all of them write the same
 * record on the node.
 */
#include "scene/places/bounding_boxes.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "events/events.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/hanging/node_records.h"
#include "scene/layers/layers.h"
#include "scene/look/display_modes.h"
#include "scene/places/box_manager.h"
#include "scene/places/matrices.h"
#include "scene/places/shown_boxes.h"
#include "scene/places/view_boxes.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/polysets.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lights.h"
#include "system/user_messages.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;

namespace {

MO_Box around(const Point& point) {
    return {{point[0], point[1], point[2]}, {point[0], point[1], point[2]}};
}

/// Around the box where the matrix takes it.
MO_Box moved(const MO_Box& box, const AffineMatrix& matrix) {
    // All eight corners are needed, since a turned box can reach furthest at any of them. The bits
    // of i choose lower or upper: 5 is upper x, lower y, upper z. The result surrounds the moved
    // box, not its contents: a unit square turned by 45 degrees gets sides of about 1.41.
    MO_Box result = MO_Box::empty();
    for (int i = 0; i < 8; ++i)
        result.join(around(Point(box.corner(i & 4)[0], box.corner(i & 2)[1], box.corner(i & 1)[2]) * matrix));
    return result;
}

bool boxOfGeometry(const Dag_node* node, MO_Box& box) {
    const std::optional<MO_Box> found = MO_node_kernel_box(node);
    if (found) box = *found;
    return found.has_value();
}

bool boxOfPolygons(const Dag_node* node, MO_Box& box) {
    const auto [mesh, polyset] = node->down ? *static_cast<MeshPair*>(node->down) : MeshPair();
    if (mesh) return polygonAsks.boxOfMesh(mesh, box.min, box.max);
    if (polyset) return polygonAsks.boxOfPolyset(polyset, box.min, box.max);
    return false;
}

}  // namespace

bool MO_KeptBoxes::isLeftOut(const Dag_node* node) const {
    if (!(m_scope & MO_BOX_HIDDEN) && DU_is_unselectable(node)) return true;
    return (m_scope & MO_BOX_PICKABLE) && (DAG_get_templated(node) || LY_node_layer_unpickable(node));
}

// A joint counts as the single point of its rotate pivot. Such a box has min equal to max and
// isn't empty, as isEmpty asks for min above max.
bool MO_KeptBoxes::boxOfEmptyGroup(const Dag_node* node, MO_Box& box) const {
    if (DAG_get_disp_const_plane(node)) {
        box = {{-2, -2, -2}, {2, 2, 2}};
        return true;
    }
    if (!(m_scope & MO_BOX_JOINTS_AND_TEXTURES) || !DAG_get_joint(node)) return false;
    box = around(MO_get_local_rotate_pivot(node));
    return true;
}

// The children to be joined must have entries in m_kept, as at throws for a missing one. So find
// computes them before their group.
bool MO_KeptBoxes::boxOfGroup(Dag_node* group, MO_Box& box) {
    const auto boxOf = [this](const Dag_node* child) {
        const Kept& kept = m_kept.at(child);
        // kept.box can still hold the box of a child that has none any more. The empty one joins
        // without effect.
        return kept.hasBox ? moved(kept.box, MO_local_affine(child)) : MO_Box::empty();
    };
    box = MO_Box::empty();
    if (Children* children = childrenOf(group)) {
        // The set is emptied as it is read, so the next question starts from what changes after
        // this one. The joined boxes still hold the other children.
        for (const Dag_node* child : std::exchange(children->changed, {}))
            children->boxes.put(child, boxOf(child));
        box = children->boxes.all();
    } else {
        for (const Dag_node* child = DAG_get_first_child(group); child; child = child->next)
            box.join(boxOf(child));
    }
    if (!box.isEmpty())
        if (const std::optional<MO_Box> cage = MO_cage_box(group)) box = *cage;
    // An empty group loses its record, so that nobody reads a box from the time when it held
    // something.
    if (box.isEmpty()) group->hangers = MO_delete_hangers(group->hangers, HL_BOUNDING_BOX, -1);
    return !box.isEmpty();
}

bool MO_KeptBoxes::goesByOthers(const Dag_node* node) const {
    if (!(m_scope & MO_BOX_JOINTS_AND_TEXTURES)) return false;
    return DAG_get_type(node) == DAG_CLUSTER ||
           (DAG_get_type(node) == DAG_LIGHT && DAG_get_light_handles(node).view);
}

bool MO_KeptBoxes::compute(Dag_node* node, MO_Box& box) {
    if (isLeftOut(node)) return false;
    switch (DAG_get_type(node)) {
        case DAG_GROUP_EMPTY:
            return boxOfEmptyGroup(node, box);
        case DAG_GROUP:
            return boxOfGroup(node, box);
        case DAG_CAMERA_EYE:
        case DAG_CAMERA_VIEW:
        case DAG_CAMERA_UP:
            box = {};
            return m_scope & MO_BOX_CAMERAS;
        case DAG_TEXTURE:
            box = {{0, 0, 0}, {1, 1, 1}};
            return (m_scope & MO_BOX_JOINTS_AND_TEXTURES) && !(m_scope & MO_BOX_NO_TEXTURES);
        case DAG_LIGHT:
            box = MO_light_box(node);
            return m_scope & MO_BOX_JOINTS_AND_TEXTURES;
        case DAG_CLUSTER: {
            const bool counts = m_scope & MO_BOX_JOINTS_AND_TEXTURES;
            const std::optional<MO_Box> found = counts ? MO_cluster_box(node) : std::nullopt;
            if (found) box = *found;
            return found.has_value();
        }
        case DAG_POLYSET:
            return boxOfPolygons(node, box);
        default:
            return boxOfGeometry(node, box);
    }
}

MO_KeptBoxes::Children* MO_KeptBoxes::childrenOf(const Dag_node* group) {
    const auto found = m_largeGroups.find(group);
    return found == m_largeGroups.end() ? nullptr : &found->second;
}

/// Those to look at, of a group whose box isn't known.
std::vector<const Dag_node*> MO_KeptBoxes::changedChildren(Dag_node* group) {
    // With up to 100 children a group is joined anew each time; from 101 on it gets an entry in
    // m_largeGroups. At first all its children count as changed, because its joined boxes are
    // still empty.
    constexpr size_t kMany = 100;
    if (const Children* known = childrenOf(group)) return {known->changed.begin(), known->changed.end()};
    std::vector<const Dag_node*> all;
    for (const Dag_node* child = DAG_get_first_child(group); child; child = child->next) all.push_back(child);
    if (all.size() > kMany) m_largeGroups[group].changed.insert(all.begin(), all.end());
    return all;
}

/// The box of a cluster goes by what it moves, and that of a light by what it looks at, wherever these are.
void MO_KeptBoxes::lookAtOthersAgain() {
    if (m_changes == m_othersAsOf) return;
    // A copy, since noteChange can clear m_byOthers during the loop. Nodes that are no longer kept
    // by then, or are to be computed anyway, are passed over.
    const std::vector<const Dag_node*> all(m_byOthers.begin(), m_byOthers.end());
    for (const Dag_node* node : all) {
        const auto kept = m_kept.find(node);
        if (kept == m_kept.end() || !kept->second.version) continue;
        MO_Box box;
        const bool hasBox = compute(const_cast<Dag_node*>(node), box);
        // Only a different box is announced, so a change elsewhere doesn't make the groups above
        // each light and cluster unknown.
        if (hasBox != kept->second.hasBox || (hasBox && box != kept->second.box)) noteChange(node);
    }
    // Taken after the loop, so that the changes announced in it don't call for another round.
    m_othersAsOf = m_changes;
}

/// From the leaves up. What instances share is looked at once.
const MO_KeptBoxes::Kept& MO_KeptBoxes::find(Dag_node* top) {
    // One entry of a stack that replaces recursion. A group whose box isn't known is met twice:
    // first to push its children, then, with childrenAreKnown set, to be computed from them.
    struct Open {
        Dag_node* node;
        const Dag_node* parent;
        bool childrenAreKnown;
    };
    lookAtOthersAgain();
    // A leaf is quickly looked at again. Somebody may ask while it changes, before others are told.
    if (const auto kept = m_kept.find(top); kept != m_kept.end() && !DAG_get_first_child(top)) {
        MO_Box box;
        const bool hasBox = compute(top, box);
        if (hasBox != kept->second.hasBox || (hasBox && box != kept->second.box)) noteChange(top);
    }
    std::vector<Open> open = {{top, top->parent, false}};
    while (!open.empty()) {
        // A copy, as the pushes below can move the contents of the vector. References into m_kept
        // stay valid while that map grows.
        const auto [node, parent, childrenAreKnown] = open.back();
        Kept& kept = m_kept[node];
        if (kept.version) {
            // It was asked for by itself, or below another instance of its group. This one knows its box from now on.
            if (open.size() > 1) kept.parent = parent;
            open.pop_back();
            continue;
        }
        if (!childrenAreKnown && !isLeftOut(node) && DAG_get_first_child(node)) {
            open.back().childrenAreKnown = true;
            for (const Dag_node* child : changedChildren(node))
                open.push_back({const_cast<Dag_node*>(child), node, false});
            continue;
        }
        open.pop_back();
        MO_Box box;
        kept.hasBox = compute(node, box);
        if (goesByOthers(node)) m_byOthers.insert(node);
        // All nodes draw from one count that starts at 1. So 0 always means unknown, and whoever
        // remembers a version can tell that the box was computed again.
        kept.version = ++m_version;
        kept.parent = parent;
        kept.holdsNodes = childrenAreKnown;
        // The record is the same one for all scopes, so it holds whichever box was computed last.
        if (kept.hasBox) *MO_bbox_record(node) = kept.box = box;
    }
    return m_kept.at(top);
}

/// Where a group's box is known, so are those of all that it holds. So the way up ends where none is.
void MO_KeptBoxes::noteChange(const Dag_node* node, bool isGone) {
    if (!node) return;
    // Counted before the look at m_kept, so that whoever compares changes() hears of it even when
    // nothing is kept.
    ++m_changes;
    if (m_kept.empty()) return;

    // An instance that leaves the others leaves what they hold, which may be known as its own.
    const auto own = m_kept.find(node);
    const bool holdsNodes = own != m_kept.end() && own->second.holdsNodes;
    if (holdsNodes && (isGone ? node->prevInstance || node->nextInstance : !DAG_get_first_child(node)))
        return clear();
    std::vector<const Dag_node*> changed = {node};
    // Instances of a group hold the same nodes, whose parent is the first one.
    const auto firstOf = [](const Dag_node* group) {
        while (group && group->prevInstance) group = group->prevInstance;
        return group;
    };
    // Answers one that will be known when the child leaves.
    const auto changeGroup = [&](const Dag_node* any, const Dag_node* child, bool holdsChild) {
        // All instances are visited, since a change in what they share shows in each of them.
        const Dag_node* known = any;
        for (const Dag_node* group = firstOf(any); group; group = group->nextInstance) {
            const auto found = m_kept.find(group);
            if (found == m_kept.end()) continue;
            if (found->second.holdsNodes) known = group;
            if (found->second.version) changed.push_back(group);
            Children* const children = childrenOf(group);
            if (children && holdsChild) {
                children->changed.insert(child);
                m_kept.try_emplace(child);  // so that the group hears when it leaves
            } else if (children) {
                children->changed.erase(child);
                children->boxes.put(child, MO_Box::empty());
            }
        }
        return known;
    };
    // Each round makes one node unknown and queues the groups above it that are still known. For a
    // leaf in B in A, all known, the versions of the leaf, B and A become 0 in turn. If B was
    // unknown already, the way ends after the leaf.
    while (!changed.empty()) {
        const Dag_node* each = changed.back();
        changed.pop_back();
        const Dag_node* const parent = changeGroup(each->parent, each, each != node || !isGone);
        // Looked up only now, as changeGroup can add entries to m_kept and so make an older
        // iterator invalid.
        const auto kept = m_kept.find(each);
        if (kept == m_kept.end()) continue;
        kept->second.version = 0;
        const Dag_node* formerParent = std::exchange(kept->second.parent, parent);
        // It may have left its group since. One that isn't kept any more may be gone.
        if (formerParent != parent && m_kept.contains(formerParent) &&
            firstOf(formerParent) != firstOf(each->parent))
            changeGroup(formerParent, each, false);
    }
}

// m_version goes on counting. Were it set back, a version remembered elsewhere, as in the box
// manager, could come up again for another box.
void MO_KeptBoxes::clear() {
    m_kept.clear();
    m_largeGroups.clear();
    m_byOthers.clear();
    ++m_changes;
}

void MO_KeptBoxes::listen() {
    const auto note = [this](int, Dag_node* node) {
        m_largeGroups.erase(node);  // it may hold others now, not just be elsewhere
        noteChange(node);
    };
    // noteChange goes first, as it needs the node's entry to find the group that it was in.
    const auto forget = [this](int, Dag_node* node) {
        noteChange(node, true);
        m_kept.erase(node);
        m_byOthers.erase(node);
        m_largeGroups.erase(node);
    };
    MO_signal_node_changed().connect(&m_client, [this](const Dag_node* node) { noteChange(node); });
    MSG_signal_dag_modified().connect(&m_client, [this](int, Dag_node* node, bool outermost) {
        if (outermost) noteChange(node);
    });
    MSG_signal_dag_modified_geometry().connect(&m_client, note);
    MSG_signal_dag_replace_geometry().connect(&m_client, note);
    MSG_signal_dag_tessellated().connect(&m_client, note);
    MSG_signal_dag_type_changed().connect(&m_client, note);
    MSG_signal_dag_undeleted().connect(&m_client, note);
    MSG_signal_dag_instanced().connect(&m_client, [=](int type, Dag_node* node, Dag_node* other) {
        note(type, node);
        note(type, other);
    });
    MSG_signal_cl_member_modified().connect(&m_client, note);
    MSG_signal_joint_modified().connect(&m_client, note);
    MSG_signal_dag_disp_modified().connect(&m_client,
                                           [this](int, Dag_node* node, int, bool) { noteChange(node); });
    MSG_signal_light_modified().connect(
        &m_client, [this](int, const AR_LightInfo* light) { noteChange(light ? light->node : nullptr); });
    MSG_signal_camera_modified().connect(&m_client, [this](int, const AR_camera_info* camera) {
        if (!camera) return;
        for (Dag_node* node : {camera->eyeNode, camera->viewNode, camera->upNode}) noteChange(node);
    });
    MSG_signal_dag_deleted().connect(&m_client, forget);
    MSG_signal_dag_destroyed().connect(&m_client, forget);
    MSG_signal_delete_all().connect(&m_client, [this](int, int) { clear(); });
}

namespace {

/// A camera, a light, or a group that holds nothing else.
bool isCameraOrLight(const Dag_node* top) {
    // Siblings are followed only below the top, so what lies beside it doesn't count. A plain
    // group without children gives true as well.
    std::vector<const Dag_node*> open = {top};
    while (!open.empty()) {
        const Dag_node* node = open.back();
        open.pop_back();
        if (DAG_get_joint(node) || DAG_get_disp_const_plane(node)) return false;
        const uint32_t type = DAG_get_type(node);
        if (!DAG_is_group_type(node) && type != DAG_LIGHT && type != DAG_HANDLE && !DAG_type_is_camera(type))
            return false;
        if (node != top && node->next) open.push_back(node->next);
        if (const Dag_node* child = DAG_get_first_child(node)) open.push_back(child);
    }
    return true;
}

}  // namespace

MO_Box* MO_bbox_record(Dag_node* node) {
    return node ? &DAG_obtain_record_on<MO_Box>(node, HL_BOUNDING_BOX) : nullptr;
}

bool MO_bbox_compute(Dag_node* node, uint32_t scope) {
    // The object lasts for one question and hears no signals, so all below the node is computed
    // each time. What remains are the records on the nodes.
    return node && MO_KeptBoxes(scope).find(node).hasBox;
}

bool MO_bbox_update(Dag_node* node) {
    if (!node) return false;
    if (isCameraOrLight(node)) {
        api_error_printf("Cannot create bounding box for cameras or lights.");
        return false;
    }
    // Has to equal the scope of the manager's m_withoutCameras, or the answer would depend on
    // whether there is a manager.
    constexpr uint32_t kScope = MO_BOX_JOINTS_AND_TEXTURES | MO_BOX_HIDDEN;
    qxDMD::BBmgr* manager = qxDMD::BBmgr::instance();
    if (!manager) return MO_bbox_compute(node, kScope);
    const MO_KeptBoxes::Kept& kept = manager->withoutCameras(node);
    // find writes the record only when it computes. For a box already known, a question that
    // counts cameras may have put another one there since.
    if (kept.hasBox) *MO_bbox_record(node) = kept.box;
    return kept.hasBox;
}
