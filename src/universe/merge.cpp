#include "universe/merge.h"

#include <unordered_map>
#include <vector>

#include "application/undo.h"
#include "events/events.h"
#include "files/native/messages.h"
#include "files/native/retrieve.h"
#include "scene/edits.h"
#include "scene/layers/table.h"
#include "scene/naming.h"
#include "scene/node.h"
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

/// Out of the source, each with all of its instances.
std::vector<Dag_node*> takeTopLevel(VO_Universe* source) {
    VO_setUniverse(source);
    std::vector<Dag_node*> chains;
    while (Dag_node* node = DAG_get_next(source->world)) {
        DAG_prune_ichain(node);
        chains.push_back(node);
    }
    return chains;
}

}  // namespace

bool mergeUniverseInto(VO_Universe* source, VO_Universe* target) {
    if (!source || !target || source == target || !source->world || !target->world || !target->layers)
        return false;
    MSG_send_universe_pre_merge(source, target);
    VO_undo_call_unsupported("mergeUniverseInto");
    {
        const qxHearthBase::Unrecorded unrecorded;
        const std::vector<Dag_node*> chains = takeTopLevel(source);
        VO_setUniverse(target);
        const LayerMap layers(source->layers.get(), *target->layers);
        for (Dag_node* chain : chains) {
            for (Dag_node* instance = chain; instance; instance = instance->nextInstance)
                DAG_for_each_below(instance, [&](Dag_node* node) {
                    const std::string name = std::exchange(node->name, {});
                    if (!name.empty()) DAG_enter_name(node, name);
                    node->layer = layers[node->layer];
                });
            DAG_insert_beside_ichain(DAG_get_last_sibling(target->world), chain);
        }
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

const hpfRetrieveStepRow report(hpfRetrieveStep::Report, [](SR_WireFileAttributes& file) {
    reportStoreRetrieveMessages(file.succeeded ? SR_NOTE | SR_WARNING : SR_ERROR);
    clearStoreRetrieveMessages();
    return true;
});

}  // namespace
