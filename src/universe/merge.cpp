#include "universe/merge.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "application/undo.h"
#include "events/events.h"
#include "files/native/messages.h"
#include "files/native/retrieve.h"
#include "scene/cameras.h"
#include "scene/edits.h"
#include "scene/hangers.h"
#include "scene/layers/table.h"
#include "scene/lights.h"
#include "scene/naming.h"
#include "scene/node.h"
#include "scene/sets.h"
#include "scene/walkers.h"
#include "universe/managers.h"
#include "universe/names.h"
#include "universe/universe.h"

namespace {

/// Which layer of the target each layer of the source becomes: the one of the same name, else a new one like it.
class LayerMap {
 public:
    LayerMap(const LayerTable* from, LayerTable& to) : m_to(to) {
        if (from && from->root) add(from->root->next, nullptr);
    }
    int operator[](int number) const {
        const auto found = m_numbers.find(number);
        return found == m_numbers.end() ? 0 : found->second;
    }

 private:
    void add(const MO_Layer* layer, MO_Layer* folder) {
        for (; layer; layer = layer->next) {
            MO_Layer* match = layer_table_find_by_name(m_to, layer->name);
            if (!match || match->has(LY_FOLDER) != layer->has(LY_FOLDER)) {
                match = layer_table_find(m_to, layer->has(LY_FOLDER) ? layer_table_create_folder(m_to)
                                                                     : layer_table_create_layer(m_to));
                if (!match || !match->number) {
                    postStoreRetrieveMessage(SR_TOO_MANY_LAYERS, SR_WARNING);
                    return;
                }
                layer_set_name(m_to, *match, layer->name);
                layer_copy_attributes(*layer, *match);
                if (folder) layer_table_move_under(m_to, folder, match);
            }
            m_numbers[layer->number] = match->number;
            add(layer->firstChild, match);
        }
    }

    LayerTable& m_to;
    std::unordered_map<int, int> m_numbers;
};

/// Takes a name of the current universe like the one that is there.
void enterName(std::string& name) {
    const std::string wanted = std::exchange(name, {});
    if (!wanted.empty()) VO_makeUniqueShaderName(wanted.c_str(), &name);
}

// ---- What a universe holds beside its graph

/// Blind data of the scene as a whole.
void mergeHangers(VO_Universe& source, VO_Universe& target) {
    while (Hanger* hanger = source.hangers) {
        source.hangers = MO_unlink_hanger(source.hangers, hanger);
        target.hangers = MO_hanger_insert_sorted(target.hangers, hanger);
    }
}

/// Sets stay in the order of their names.
void mergeSets(VO_Universe& source, VO_Universe& target) {
    if (!source.sets) return;
    if (!target.sets) target.sets = std::make_shared<SetList>();
    std::vector<std::unique_ptr<Set>>& sets = target.sets->sets;
    for (std::unique_ptr<Set>& set : source.sets->sets) {
        enterName(set->name);
        sets.push_back(std::move(set));
    }
    source.sets->sets.clear();
    std::ranges::stable_sort(sets, {}, [](const auto& set) -> const std::string& { return set->name; });
}

// ---- The graph

/// Calls the function once for each node below the world, whatever instances share.
template <class Visit>
void forEachNode(const VO_Universe& universe, Visit visit) {
    DagEachNodeOnceWalker walker(DAG_get_next(universe.world), true);
    for (; walker.notAtEnd(); walker.nextSkipInstances()) visit(walker.current());
}

/// No two nodes of a scene have the same identifier; those of the target keep theirs.
void makeIdentifiersUnique(const VO_Universe& source, const VO_Universe& target) {
    using Words = std::array<uint32_t, 4>;  // random ones: two of them are hash enough
    const auto hashOf = [](const Words& words) { return size_t{words[0]} << 32 | words[3]; };
    std::unordered_set<Words, decltype(hashOf)> taken(0, hashOf);
    forEachNode(target, [&](const Dag_node* node) { taken.insert(node->uuid.get()); });
    forEachNode(source, [&](Dag_node* node) {
        if (!node->uuid.valid() || !taken.insert(node->uuid.get()).second)
            DAG_set_uuid(node, qxOS::Uuid::generate());
    });
}

/// The source's nodes come in front of the target's.
void mergeGraph(VO_Universe& source, VO_Universe& target) {
    Dag_node* before = target.world;
    while (Dag_node* chain = DAG_get_next(source.world)) {
        VO_setUniverse(&source);
        DAG_prune_ichain(chain);
        VO_setUniverse(&target);
        DAG_insert_beside_ichain(before, chain);
        for (before = chain; before->nextInstance;) before = before->nextInstance;
    }
}

}  // namespace

bool mergeUniverseInto(VO_Universe* source, VO_Universe* target) {
    if (!source || !target || source == target || !source->world || !target->world || !target->layers)
        return false;
    MSG_send_universe_pre_merge(source, target);
    VO_undo_call_unsupported("mergeUniverseInto");
    {
        const qxHearthBase::Unrecorded unrecorded;
        VO_setUniverse(target);
        mergeHangers(*source, *target);
        mergeSets(*source, *target);
        makeIdentifiersUnique(*source, *target);
        const LayerMap layers(source->layers.get(), *target->layers);
        forEachNode(*source, [&](Dag_node* node) {
            const std::string name = std::exchange(node->name, {});
            DAG_enter_name(node, name.empty() ? "node" : name);
            node->layer = layers[node->layer];
            if (AR_camera_info* camera = DAG_get_camera(node); camera && camera->eyeNode == node)
                enterName(camera->name);
        });
        if (source->managers && target->managers) target->managers->mergeWith(source->managers.get());
        mergeGraph(*source, *target);
    }
    MSG_send_universe_merged(source, target);
    return true;
}

// ---- The steps of a retrieve

namespace {

const hpfRetrieveStepRow merge(hpfRetrieveStep::Merge, [](SR_WireFileAttributes& file) {
    const bool merged = mergeUniverseInto(file.read, file.target);
    VO_setUniverse(file.target);
    if (!merged) postStoreRetrieveMessage(SR_MERGE_FAILED, SR_ERROR);
    return merged;
});

/// What the user's options leave out goes before the scene joins the target. `empty` takes away what a node shows, and
/// may do so with other nodes at once.
bool deleteNodes(const VO_Universe& universe, bool (*goes)(uint32_t type), void (*empty)(Dag_node* node)) {
    std::vector<Dag_node*> nodes;
    forEachNode(universe, [&](Dag_node* node) {
        if (goes(DAG_get_type(node))) nodes.push_back(node);
    });
    const qxHearthBase::Unrecorded unrecorded;
    for (Dag_node* node : nodes) {  // names that were read haven't been taken: there is nothing to give back
        node->name.clear();
        if (AR_camera_info* camera = DAG_get_camera(node)) camera->name.clear();
    }
    for (Dag_node* node : nodes)
        if (goes(DAG_get_type(node))) empty(node);
    for (Dag_node* node : nodes) DAG_delete_node(node);
    return true;
}
const hpfRetrieveStepRow withoutCameras(hpfRetrieveStep::PruneCameras, [](SR_WireFileAttributes& file) {
    return deleteNodes(*file.read, DAG_type_is_camera,
                       [](Dag_node* node) { DAG_delete_camera(DAG_get_camera(node)); });
});
const hpfRetrieveStepRow withoutLights(hpfRetrieveStep::PruneLights, [](SR_WireFileAttributes& file) {
    return deleteNodes(
        *file.read, [](uint32_t type) { return type == DAG_LIGHT || type == DAG_HANDLE; },
        [](Dag_node* node) {
            DAG_get_type(node) == DAG_LIGHT ? DAG_delete_light(node) : DAG_delete_handle(node);
        });
});

const hpfRetrieveStepRow report(hpfRetrieveStep::Report, [](SR_WireFileAttributes& file) {
    reportStoreRetrieveMessages(file.succeeded ? SR_NOTE | SR_WARNING : SR_ERROR);
    clearStoreRetrieveMessages();
    return true;
});

}  // namespace
