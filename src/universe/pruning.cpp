// What the user's options leave out of a scene that was read. It goes before the scene joins another one.
#include <vector>

#include "display/windows.h"
#include "events/events.h"
#include "files/native/retrieve.h"
#include "scene/cameras.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/layers/table.h"
#include "scene/lights.h"
#include "scene/node.h"
#include "scene/symmetry.h"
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
bool deleteNodes(const VO_Universe& universe, bool (*goes)(uint32_t type), void (*empty)(Dag_node* node)) {
    std::vector<Dag_node*> nodes;
    DAG_for_each_behind(universe.world, [&](Dag_node* node) {
        if (goes(DAG_get_type(node))) nodes.push_back(node);
    });
    for (Dag_node* node : nodes)
        if (goes(DAG_get_type(node))) empty(node);
    for (Dag_node* node : nodes) deleteWithEmptiedGroups(node);
    return true;
}

/// A view in perspective is worth keeping without its window. The others' cameras are part of theirs.
const hpfRetrieveStepRow windows(hpfRetrieveStep::PruneWindows, [](SR_WireFileAttributes& file) {
    const Winlayer* const main = WIN_find_layer(file.read, WIN_MAIN_LAYER);
    std::vector<Dag_node*> nodes;
    for (size_t i = 0; main && i < main->windows.size(); ++i) {
        VO_Window& window = *main->windows[i];
        MSG_send_window_deleted(&window);
        if (!window.camera || (window.flags & WIN_PERSPECTIVE)) continue;
        AR_camera_info* const camera = window.camera;
        for (Dag_node* node : {camera->eyeNode, camera->viewNode, camera->upNode})
            if (node) nodes.push_back(node);
        DAG_delete_camera(camera);
    }
    for (Dag_node* node : nodes) deleteWithEmptiedGroups(node);
    file.read->windowLayers.reset();
    return true;
});

const hpfRetrieveStepRow cameras(hpfRetrieveStep::PruneCameras, [](SR_WireFileAttributes& file) {
    return deleteNodes(*file.read, DAG_type_is_camera,
                       [](Dag_node* node) { DAG_delete_camera(DAG_get_camera(node)); });
});

const hpfRetrieveStepRow lights(hpfRetrieveStep::PruneLights, [](SR_WireFileAttributes& file) {
    return deleteNodes(
        *file.read, [](uint32_t type) { return type == DAG_LIGHT || type == DAG_HANDLE; },
        [](Dag_node* node) {
            DAG_get_type(node) == DAG_LIGHT ? DAG_delete_light(node) : DAG_delete_handle(node);
        });
});

/// Everything goes to the current layer of the target, as new objects do. Reflections were their layers' doing.
const hpfRetrieveStepRow layers(hpfRetrieveStep::PruneLayers, [](SR_WireFileAttributes& file) {
    file.read->layers.reset();
    const int current = file.target->layers ? layer_table_creation_layer(*file.target->layers) : 0;
    std::vector<Dag_node*> reflected;
    DAG_for_each_behind(file.read->world, [&](Dag_node* node) {
        node->layer = current;
        if (DAG_is_not_group(node) && DAG_get_symmetric(node->parent)) reflected.push_back(node);
    });
    for (Dag_node* leaf : reflected) DAG_instance_node_symmetry(leaf, false);
    return true;
});

}  // namespace
