#include "picking/selected.h"

#include <algorithm>
#include <vector>

#include "nurbs/records.h"
#include "options/global.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"
#include "scene/layers/layers.h"
#include "scene/look/display_modes.h"
#include "scene/shapes/surface_curves.h"
#include "scene/viewing/cameras.h"
#include "scene/walks/cv_walker.h"

namespace {

const Dag_node* nodeOf(int32_t kind, const void* object, const Dag_node* parent) {
    return kind == ITEM_NODE ? static_cast<const Dag_node*>(object) : parent;
}

/// The curve on surface that a vertex belongs to.
const MO_Curve_on_Surface* curveOf(const void* vertex, const Dag_node* parent) {
    return DAG_find_curve_on_surface(parent, static_cast<const zq_cnode*>(vertex));
}

const Dag_node* firstInstance(const Dag_node* node) {
    return DAG_get_first_instance(const_cast<Dag_node*>(node));  // it only looks
}

bool isPickedByGroups(int32_t kind, const void* object, const Dag_node* parent) {
    if (kind == ITEM_CURVE_ON_SURFACE_CV) {
        const MO_Curve_on_Surface* curve = curveOf(object, parent);
        if (curve && PK_is_picked(ITEM_CURVE_ON_SURFACE, curve, parent)) return true;
    }
    for (const Dag_node* node = parent; node; node = DAG_get_parent(node))
        for (const Dag_node* each = firstInstance(node); each; each = each->nextInstance)
            if (PK_is_picked(ITEM_NODE, each, DAG_get_parent(each))) return true;
    return false;
}

bool liesIn(const Dag_node* node, const Dag_node* whole) {
    while (node && firstInstance(node) != firstInstance(whole)) node = DAG_get_parent(node);
    return node;
}

bool isPickedByParts(int32_t kind, const void* object, const Dag_node* parent) {
    if (kind != ITEM_NODE && kind != ITEM_CURVE_ON_SURFACE) return false;
    const bool isActive = PK_get_pick_state().mode == PickListMode::Active;
    for (const Pick_item* item = isActive ? PK_active_list() : PK_current_list(); item; item = item->next) {
        if (item->object() == object) continue;
        if (kind == ITEM_NODE ? liesIn(item->dagNode(), static_cast<const Dag_node*>(object))
                              : item->kind() == ITEM_CURVE_ON_SURFACE_CV && item->dagNode() == parent &&
                                    curveOf(item->object(), parent) == object)
            return true;
    }
    return false;
}

/// Whoever draws it shows it itself: neither a group around it is a box, nor is it a mere template.
bool isShownItself(const Dag_node* node, bool isWhole) {
    if (!isWhole && DAG_get_disp_bounding_box(node)) return false;
    for (const Dag_node* each = DAG_get_parent(node); each; each = DAG_get_parent(each))
        if (DAG_get_disp_bounding_box(each) || (!isWhole && DAG_get_templated(each))) return false;
    return isWhole || !DAG_get_templated(node);
}

/// No layer keeps back what is picked already.
bool isInReach(const Dag_node* node, bool isPicked) {
    if (!isPicked) return DU_is_selectable(node) && !LY_node_layer_unpickable(node);
    for (const Dag_node* each = node; each; each = DAG_get_parent(each))
        if (DAG_get_disp_invisible(each)) return false;
    return true;
}

bool isPickedAlready(int32_t kind, const void* object, const Dag_node* parent) {
    const Dag_node* const node = nodeOf(kind, object, parent);
    return PK_is_picked(ITEM_NODE, node, DAG_get_parent(node)) || PK_is_picked(kind, object, parent);
}

constexpr int kUsualTolerance = 4;
int tolerance = kUsualTolerance;

}  // namespace

bool PK_is_selected(int32_t kind, const void* object, const Dag_node* parent, int reach) {
    if (!object) return false;
    if (kind == ITEM_NODE) parent = DAG_get_parent(static_cast<const Dag_node*>(object));
    return PK_is_picked(kind, object, parent) ||
           ((reach & PICKED_BY_GROUPS) && isPickedByGroups(kind, object, parent)) ||
           ((reach & PICKED_BY_PARTS) && isPickedByParts(kind, object, parent));
}

bool PK_item_is_pickable(int32_t kind, const void* object, const Dag_node* parent) {
    if (!object) return false;
    const bool isPicked = isPickedAlready(kind, object, parent);
    const auto isPickable = [=](const Dag_node* node) {
        return isInReach(node, isPicked) && isShownItself(node, kind == ITEM_NODE);
    };
    if (kind == ITEM_CAMERA) {
        const auto* camera = static_cast<const AR_camera_info*>(object);
        return std::ranges::all_of(std::array{camera->eyeNode, camera->viewNode, camera->upNode},
                                   [&](const Dag_node* node) { return !node || isPickable(node); });
    }
    return isPickable(nodeOf(kind, object, parent));
}

int PK_pick_node_components(Dag_node* node, bool clusters) {
    if (!node) return 0;
    struct Part {
        int32_t kind;
        void* vertex;
        Dag_node* node;
    };
    std::vector<Part> parts;  // whoever hears of a pick may change the scene
    for (DagCVWalker at(node, false, !clusters); at.notAtEnd(); at.next()) {
        if (zq_cnode* cv = at.currentZqSplineCV()) parts.push_back({ITEM_CURVE_CV, cv, at.currentNode()});
        if (zq_snode* cv = at.currentZqSurfaceCV()) parts.push_back({ITEM_SURFACE_CV, cv, at.currentNode()});
    }
    return static_cast<int>(std::ranges::count_if(
        parts, [](const Part& part) { return PK_pick_item(part.kind, part.vertex, part.node); }));
}

int PK_pick_tolerance() {
    if (tolerance >= 0) return tolerance;
    int pixels = kUsualTolerance;
    tuiGetInteger(nullptr, "pa_brush_snap_tolerance", &pixels);
    return std::max(pixels, 0);
}
void PK_set_pick_tolerance(int pixels) {
    tolerance = pixels;
}
