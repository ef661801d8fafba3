// What the user's options leave out of a scene that was read. It goes before the scene joins another one.
#include <ranges>
#include <set>
#include <vector>

#include "display/entities/displayables.h"
#include "display/views/camera_list.h"
#include "display/views/windows.h"
#include "events/events.h"
#include "files/native/interfaces.h"
#include "files/native/retrieve.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"
#include "scene/layers/table.h"
#include "scene/node.h"
#include "scene/symmetry/symmetry.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lights.h"
#include "universe/asks.h"
#include "universe/universe.h"

namespace {

/// An empty node, with the groups around it that hold nothing else.
void deleteWithEmptiedGroups(Dag_node* node) {
    const auto isAlone = [](Dag_node* each) {
        return !DAG_get_first_instance(each)->prev && !DAG_get_last_instance(each)->next;
    };
    while (node->parent && isAlone(node)) node = node->parent;
    DAG_delete_ichain(node);
}

/// `empty` takes away what a node shows, and may do so with other nodes at once.
template <class Goes>
bool deleteNodes(const VO_Universe& universe, Goes goes, void (*empty)(Dag_node* node)) {
    std::vector<Dag_node*> nodes;
    DAG_for_each_behind(universe.world, [&](Dag_node* node) {
        if (!node->prevInstance && goes(node)) nodes.push_back(node);  // instances go with their first one
    });
    for (Dag_node* node : nodes)
        if (goes(node)) empty(node);
    for (Dag_node* node : nodes) deleteWithEmptiedGroups(node);
    return true;
}

void emptyCamera(Dag_node* node) {
    DAG_delete_camera(DAG_get_camera(node));
}

/// Animation that is wanted needs the things that it moves.
bool isHeld(const SR_WireFileAttributes& file, ItemKind kind, const void* item) {
    return item && file.options.animation && universeAsks.isAnimated(kind, item);
}

}  // namespace

/// A view in perspective is worth keeping without its window, and so is a camera of the scene's list. The others' are part of theirs.
bool SR_pruneWindows(SR_WireFileAttributes& file) {
    if (!file.read->windowLayers) return true;
    WinlayerList& list = *file.read->windowLayers;
    std::erase_if(list.layers, [](const auto& layer) { return layer->number != WIN_MAIN_LAYER; });
    std::set<const AR_camera_info*> cameras;
    for (const auto& layer : list.layers) {
        const auto goes = [&](const auto& window) { return !isHeld(file, ITEM_WINDOW, window.get()); };
        for (const auto& window : layer->windows | std::views::filter(goes)) {
            MSG_send_window_deleted(window.get());
            if (window->camera && !(window->flags & WIN_PERSPECTIVE) && !CAM_find_id(window->camera))
                cameras.insert(window->camera);
        }
        std::erase_if(layer->windows, goes);
    }
    WIN_forget_strangers(list);
    return deleteNodes(
        *file.read, [&](const Dag_node* node) { return cameras.contains(DAG_get_camera(node)); },
        emptyCamera);
}

bool SR_pruneCameras(SR_WireFileAttributes& file) {
    const auto goes = [&](const Dag_node* node) {
        return DAG_type_is_camera(DAG_get_type(node)) && !isHeld(file, ITEM_CAMERA, DAG_get_camera(node));
    };
    return deleteNodes(*file.read, goes, emptyCamera);
}

bool SR_pruneLights(SR_WireFileAttributes& file) {
    const auto goes = [](const Dag_node* node) {
        return DAG_get_type(node) == DAG_LIGHT || DAG_get_type(node) == DAG_HANDLE;
    };
    return deleteNodes(*file.read, goes, [](Dag_node* node) {
        DAG_get_type(node) == DAG_LIGHT ? DAG_delete_light(node) : DAG_delete_handle(node);
    });
}

/// Everything goes to the current layer of the target, as new objects do. Reflections were their layers' doing.
bool SR_pruneLayers(SR_WireFileAttributes& file) {
    file.read->layers.reset();
    const int current = file.target->layers ? layer_table_creation_layer(*file.target->layers) : 0;
    std::vector<Dag_node*> reflected;
    DAG_for_each_behind(file.read->world, [&](Dag_node* node) {
        node->layer = current;
        if (DAG_is_not_group(node) && DAG_get_symmetric(node->parent)) reflected.push_back(node);
    });
    if (file.read->displayables)
        for (const auto& each : file.read->displayables->all) each->layer = current;
    for (Dag_node* leaf : reflected) DAG_instance_node_symmetry(leaf, false);
    return true;
}
