#include "scene/places/bounding_boxes.h"

#include <algorithm>
#include <limits>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "base/memory.h"
#include "nurbs/build.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/hanging/hangers.h"
#include "scene/layers/layers.h"
#include "scene/look/display_modes.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/polysets.h"
#include "system/user_messages.h"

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
    box = kEmpty;
    for (const Spline_surface* each = DAG_get_spline_surface(node); each; each = each->next) {
        const zq_mmbox* part = each->geometry ? zq_box(each->geometry) : nullptr;
        if (!part) continue;
        join(box, Point(part->min));
        join(box, Point(part->max));
    }
    return box.min[0] <= box.max[0];
}

bool boxOfPolygons(const Dag_node* node, MO_Box& box) {
    const auto [mesh, polyset] = node->down ? *static_cast<MeshPair*>(node->down) : MeshPair();
    if (mesh) return polygonAsks.boxOfMesh(mesh, box.min, box.max);
    if (polyset) return polygonAsks.boxOfPolyset(polyset, box.min, box.max);
    return false;
}

/// Goes from the leaves up. What instances share is looked at once.
class BoxFinder {
 public:
    explicit BoxFinder(uint32_t scope) : m_scope(scope) {}

    bool find(Dag_node* top) {
        m_open = {top};
        while (!m_open.empty()) {
            Dag_node* node = m_open.back();
            if (isLeftOut(node)) {
                m_open.pop_back();
            } else if (Dag_node* child = DAG_get_first_child(node); child && m_opened.insert(child).second) {
                for (; child; child = child->next) m_open.push_back(child);
            } else {
                m_open.pop_back();
                MO_Box box;
                if (boxOf(node, box)) keep(node, box);
            }
        }
        return m_boxes.contains(top);
    }

 private:
    bool isLeftOut(const Dag_node* node) const {
        if (!(m_scope & MO_BOX_HIDDEN) && DU_is_unselectable(node)) return true;
        return (m_scope & MO_BOX_PICKABLE) && (DAG_get_templated(node) || LY_node_layer_unpickable(node));
    }

    void keep(Dag_node* node, const MO_Box& box) {
        m_boxes[node] = box;
        *MO_bbox_record(node) = box;
    }

    bool boxOf(Dag_node* node, MO_Box& box) const {
        switch (DAG_get_type(node)) {
            case DAG_GROUP_EMPTY:
                return boxOfEmptyGroup(node, box);
            case DAG_GROUP:
                return boxOfGroup(node, box);
            case DAG_CAMERA_EYE:
            case DAG_CAMERA_VIEW:
            case DAG_CAMERA_UP:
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

    bool boxOfEmptyGroup(const Dag_node* node, MO_Box& box) const {
        if (DAG_get_disp_const_plane(node)) {
            box = {{-2, -2, -2}, {2, 2, 2}};
            return true;
        }
        if (!(m_scope & MO_BOX_JOINTS_AND_TEXTURES) || !DAG_get_joint(node)) return false;
        box = kEmpty;
        join(box, MO_get_world_rotate_pivot(node) * MO_inverse_global_affine(node, true));
        return true;
    }

    bool boxOfGroup(Dag_node* group, MO_Box& box) const {
        box = kEmpty;
        bool found = false;
        for (const Dag_node* child = DAG_get_first_child(group); child; child = child->next) {
            const auto known = m_boxes.find(child);
            if (known == m_boxes.end()) continue;
            join(box, known->second, MO_local_affine(child));
            found = true;
        }
        if (!found) group->hangers = MO_delete_hangers(group->hangers, HL_BOUNDING_BOX, -1);
        return found;
    }

    uint32_t m_scope;
    std::vector<Dag_node*> m_open;
    std::unordered_set<const Dag_node*> m_opened;  // by their first children
    std::unordered_map<const Dag_node*, MO_Box> m_boxes;
};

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
    if (!node) return nullptr;
    if (!DAG_find_hanger(node, HL_BOUNDING_BOX))
        node->hangers = insert_hanger(node->hangers, HL_BOUNDING_BOX, -1, qx::newRecord<MO_Box>());
    return static_cast<MO_Box*>(DAG_find_hanger(node, HL_BOUNDING_BOX)->data);
}

bool MO_bbox_compute(Dag_node* node, uint32_t scope) {
    return node && BoxFinder(scope).find(node);
}

bool MO_bbox_update(Dag_node* node) {
    if (!node) return false;
    if (isCameraOrLight(node)) {
        api_error_printf("Cannot create bounding box for cameras or lights.");
        return false;
    }
    return MO_bbox_compute(node, MO_BOX_JOINTS_AND_TEXTURES | MO_BOX_HIDDEN);
}
