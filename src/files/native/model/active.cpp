#include "files/native/model/active.h"

#include "display/entities/displayables.h"
#include "display/views/windows.h"
#include "files/native/interfaces.h"
#include "files/native/motion/active.h"
#include "picking/pick_lists.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"
#include "scene/layers/table.h"
#include "scene/node.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lights.h"
#include "universe/universe.h"

namespace {

class Closure {
 public:
    Closure(hpfWriteInterface& out, const LayerTable* layers)
        : m_stored(out.activeObjects),
          m_layers(layers),
          m_motionNeeds(out.with<hpfMotionNeeds>()),
          m_wholes(out.with<hpfActiveBranches>().tops) {}

    /// With all that its nodes need, and what that needs in turn.
    void addBranch(Dag_node* top) {
        m_tops.push_back(top);
        while (!m_tops.empty() || !m_fresh.empty()) {
            std::vector<Dag_node*>& open = m_fresh.empty() ? m_tops : m_fresh;
            Dag_node* const next = open.back();
            open.pop_back();
            if (&open == &m_fresh)
                addNeedsOf(next);
            else if (m_wholes.insert(next).second)
                addWhole(next);
        }
    }

    /// The groups in which a node is shown, without what else lies there.
    void addPlacesOf(const Dag_node* node) {
        std::vector<Dag_node*> open = {node->parent};
        std::unordered_set<const Dag_node*> seen;
        while (!open.empty()) {
            Dag_node* const group = open.back();
            open.pop_back();
            if (!group || !seen.insert(group).second) continue;
            add(group);
            open.push_back(group->parent);
            for (Dag_node* each = DAG_get_first_instance(group); each; each = each->nextInstance)
                open.push_back(each);
        }
    }

    void addLayer(int number) {
        const MO_Layer* layer = m_layers ? layer_table_find(*m_layers, number) : nullptr;
        while (layer && m_stored.insert(layer).second) layer = layer->parent;
    }

    /// With those of all that it rests on.
    void addLayersOf(const VO_Displayable* displayable) {
        std::vector<const VO_Displayable*> open = {displayable};
        while (!open.empty()) {
            const VO_Displayable* const next = open.back();
            open.pop_back();
            if (!next || !m_displayables.insert(next).second) continue;
            addLayer(next->layer);
            for (const DISP_Support& support : next->supports) open.push_back(support.on);
        }
    }

 private:
    void addWhole(Dag_node* top) {
        addWithGroups(top);
        DAG_for_each_below(top, [this](Dag_node* node) { add(node); });
    }
    /// With the groups around it, in one place at least. A leaf that shares what the instances before it hold brings these: the file
    /// has that with the first. Groups do without them.
    void addWithGroups(Dag_node* node) {
        if (!DAG_is_group_type(node))
            for (Dag_node* each = node->prevInstance; each; each = each->prevInstance) add(each);
        while (node && add(node)) node = placeOf(node);
    }
    Dag_node* placeOf(const Dag_node* node) const {
        for (Dag_node* each = node->parent; each; each = each->nextInstance)
            if (m_stored.contains(each)) return each;
        return node->parent;
    }

    /// False when the node is there already.
    bool add(Dag_node* node) {
        if (!m_stored.insert(node).second) return false;
        addLayer(node->layer);
        for (const VO_Displayable* each : DISP_resting_on(node)) addLayersOf(each);
        m_fresh.push_back(node);
        return true;
    }

    void addNeedsOf(Dag_node* node) {
        for (Dag_node* other : partnersOf(node))
            if (other) addWithGroups(other);
        for (Dag_node* other : m_motionNeeds.of(node))
            if (other) m_tops.push_back(other);
    }

    /// The other nodes of a camera or a light, and the reflection.
    static std::array<Dag_node*, 3> partnersOf(const Dag_node* node) {
        if (DAG_get_left_symmetric(node)) return {node->nextInstance};
        if (const AR_camera_info* camera = DAG_get_camera(node))
            return {camera->eyeNode, camera->viewNode, camera->upNode};
        const DAG_LightNodes light = DAG_get_light_handles(node);
        return {light.light, light.view, light.up};
    }

    std::unordered_set<const void*>& m_stored;
    const LayerTable* const m_layers;
    hpfMotionNeeds& m_motionNeeds;
    std::unordered_set<const Dag_node*>& m_wholes;             ///< tops of branches that are there
    std::vector<Dag_node*> m_tops;                             ///< of branches to come
    std::vector<Dag_node*> m_fresh;                            ///< their needs are still to be found
    std::unordered_set<const VO_Displayable*> m_displayables;  ///< whose layers are there
};

void addWindows(std::unordered_set<const void*>& stored, const VO_Universe& universe) {
    const Winlayer* const main = WIN_find_layer(&universe, WIN_MAIN_LAYER);
    if (!main) return;
    for (const auto& window : main->windows) {
        const AR_camera_info* camera = window->camera;
        if (camera && stored.contains(camera->eyeNode) && stored.contains(camera->viewNode) &&
            stored.contains(camera->upNode))
            stored.insert(window.get());
    }
}

/// With all that they rest on: a measure stands for the first of its nodes, and can't be without the others.
void addPickedEntities(hpfWriteInterface& out, const VO_Universe& universe) {
    if (!universe.displayables) return;
    Closure closure(out, universe.layers.get());
    for (const auto& each : universe.displayables->all) {
        if (!PK_is_picked(ITEM_DISPLAYABLE, each.get(), DISP_ground_node(each.get()))) continue;
        closure.addLayersOf(each.get());
        for (Dag_node* node : DISP_ground_nodes(each.get())) {
            closure.addPlacesOf(node);
            closure.addBranch(node);
        }
    }
}

}  // namespace

void takeBranchAlong(hpfWriteInterface& out, const VO_Universe& universe, Dag_node* top) {
    Closure(out, universe.layers.get()).addBranch(top);
}

void hpfStoreActiveObjects(hpfWriteInterface& out, VO_Universe& universe) {
    out.activeObjects.insert(universe.world);
    if (out.options.entry || out.options.looksOnly) return;
    for (Dag_node* node : PK_active_nodes()) {
        Closure closure(out, universe.layers.get());
        closure.addPlacesOf(node);
        closure.addBranch(node);
    }
    // Users who have picked nothing store what the current window shows over time.
    if (!PK_active_list())
        for (Dag_node* node : hpfCamerasOverTime(getVorelCurrentWindow()))
            takeBranchAlong(out, universe, node);
    addPickedEntities(out, universe);
    addWindows(out.activeObjects, universe);
}
