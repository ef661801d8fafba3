#include "scene/places/bounding_boxes.h"

#include <algorithm>
#include <limits>
#include <utility>
#include <vector>

#include "events/events.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/hanging/node_records.h"
#include "scene/layers/layers.h"
#include "scene/look/display_modes.h"
#include "scene/places/matrices.h"
#include "scene/places/view_boxes.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/polysets.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lights.h"
#include "system/user_messages.h"
#include "universe/box_manager.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;

namespace {

constexpr double kFar = std::numeric_limits<double>::max();
constexpr MO_Box kEmpty = {{kFar, kFar, kFar}, {-kFar, -kFar, -kFar}};

void join(MO_Box& box, const Point& point) {
    for (int i = 0; i < 3; ++i) {
        box.min[i] = std::min(box.min[i], point[i]);
        box.max[i] = std::max(box.max[i], point[i]);
    }
}

void join(MO_Box& box, const MO_Box& part, const AffineMatrix& toBox) {
    for (int i = 0; i < 8; ++i)
        join(box, Point(part.corner(i & 4)[0], part.corner(i & 2)[1], part.corner(i & 1)[2]) * toBox);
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

bool MO_KeptBoxes::boxOfEmptyGroup(const Dag_node* node, MO_Box& box) const {
    if (DAG_get_disp_const_plane(node)) {
        box = {{-2, -2, -2}, {2, 2, 2}};
        return true;
    }
    if (!(m_scope & MO_BOX_JOINTS_AND_TEXTURES) || !DAG_get_joint(node)) return false;
    box = kEmpty;
    join(box, MO_get_local_rotate_pivot(node));
    return true;
}

bool MO_KeptBoxes::boxOfGroup(Dag_node* group, MO_Box& box) const {
    box = kEmpty;
    bool found = false;
    for (const Dag_node* child = DAG_get_first_child(group); child; child = child->next) {
        const Kept& part = m_kept.at(child);
        if (!part.hasBox) continue;
        join(box, part.box, MO_local_affine(child));
        found = true;
    }
    if (!found) group->hangers = MO_delete_hangers(group->hangers, HL_BOUNDING_BOX, -1);
    return found;
}

bool MO_KeptBoxes::compute(Dag_node* node, MO_Box& box) const {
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
        case DAG_POLYSET:
            return boxOfPolygons(node, box);
        default:
            return boxOfGeometry(node, box);
    }
}

/// From the leaves up. What instances share is looked at once.
const MO_KeptBoxes::Kept& MO_KeptBoxes::find(Dag_node* top) {
    struct Open {
        Dag_node* node;
        const Dag_node* parent;
        bool childrenAreKnown;
    };
    // A leaf is quickly looked at again. Somebody may ask while it changes, before others are told.
    if (const auto kept = m_kept.find(top); kept != m_kept.end() && !DAG_get_first_child(top)) {
        MO_Box box;
        const bool hasBox = compute(top, box);
        if (hasBox != kept->second.hasBox || (hasBox && box != kept->second.box)) noteChange(top);
    }
    std::vector<Open> open = {{top, top->parent, false}};
    while (!open.empty()) {
        const auto [node, parent, childrenAreKnown] = open.back();
        Kept& kept = m_kept[node];
        if (kept.version) {
            // It was asked for by itself, or below another instance of its group. This one knows its box from now on.
            if (open.size() > 1) kept.parent = parent;
            open.pop_back();
            continue;
        }
        Dag_node* child = childrenAreKnown || isLeftOut(node) ? nullptr : DAG_get_first_child(node);
        if (child) {
            open.back().childrenAreKnown = true;
            for (; child; child = child->next) open.push_back({child, node, false});
            continue;
        }
        open.pop_back();
        MO_Box box;
        kept.hasBox = compute(node, box);
        kept.version = ++m_version;
        kept.parent = parent;
        kept.holdsNodes = childrenAreKnown;
        if (kept.hasBox) *MO_bbox_record(node) = kept.box = box;
    }
    return m_kept.at(top);
}

/// Where a group's box is known, so are those of all that it holds. So the way up ends where none is.
void MO_KeptBoxes::noteChange(const Dag_node* node, bool isGone) {
    if (!node) return;
    ++m_changes;
    if (m_kept.empty()) return;

    // An instance that leaves the others leaves what they hold, which may be known as its own.
    const auto own = m_kept.find(node);
    const bool holdsNodes = own != m_kept.end() && own->second.holdsNodes;
    if (holdsNodes && (isGone ? node->prevInstance || node->nextInstance : !DAG_get_first_child(node)))
        return clear();
    std::vector<const Dag_node*> changed = {node};
    // Instances of a group hold the same nodes, whose parent is the first one.
    const auto changeGroup = [&](const Dag_node* group) {
        while (group && group->prevInstance) group = group->prevInstance;
        for (; group; group = group->nextInstance)
            if (const auto kept = m_kept.find(group); kept != m_kept.end() && kept->second.version)
                changed.push_back(group);
    };
    while (!changed.empty()) {
        const Dag_node* each = changed.back();
        changed.pop_back();
        changeGroup(each->parent);
        const auto kept = m_kept.find(each);
        if (kept == m_kept.end()) continue;
        kept->second.version = 0;
        const Dag_node* formerParent = std::exchange(kept->second.parent, nullptr);
        // It may have left its group since. One that isn't kept any more may be gone.
        if (formerParent != each->parent && m_kept.contains(formerParent)) changeGroup(formerParent);
    }
}

void MO_KeptBoxes::clear() {
    m_kept.clear();
    ++m_changes;
}

void MO_KeptBoxes::listen() {
    const auto note = [this](int, Dag_node* node) { noteChange(node); };
    const auto forget = [this](int, Dag_node* node) {
        noteChange(node, true);
        m_kept.erase(node);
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
    MSG_signal_dag_instanced().connect(&m_client, [this](int, Dag_node* node, Dag_node* other) {
        noteChange(node);
        noteChange(other);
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

bool isCameraOrLight(Dag_node* node) {
    bool holdsMore = false;
    DAG_for_each_below(node, [&](const Dag_node* each) {
        const uint32_t type = DAG_get_type(each);
        holdsMore |= !DAG_is_group_type(each) && type != DAG_LIGHT && !DAG_type_is_camera(type);
        holdsMore |= DAG_get_joint(each) || DAG_get_disp_const_plane(each);
    });
    return !holdsMore;
}

}  // namespace

MO_Box* MO_bbox_record(Dag_node* node) {
    return node ? &DAG_obtain_record_on<MO_Box>(node, HL_BOUNDING_BOX) : nullptr;
}

bool MO_bbox_compute(Dag_node* node, uint32_t scope) {
    return node && MO_KeptBoxes(scope).find(node).hasBox;
}

bool MO_bbox_update(Dag_node* node) {
    if (!node) return false;
    constexpr uint32_t kScope = MO_BOX_JOINTS_AND_TEXTURES | MO_BOX_HIDDEN;
    qxDMD::BBmgr* manager = qxDMD::BBmgr::instance();
    if (!manager) return MO_bbox_compute(node, kScope);
    const MO_KeptBoxes::Kept& kept = manager->withoutCameras(node);
    if (kept.hasBox) {
        *MO_bbox_record(node) = kept.box;
        return true;
    }
    if (isCameraOrLight(node)) api_error_printf("Cannot create bounding box for cameras or lights.");
    return false;
}
