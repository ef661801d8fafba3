// VoUniverse: walking and emptying the scene, and its layers.
#include "universe/universe.h"
#include "api/core/classes.h"
#include "api/core/guards.h"
#include "api/scene/graph.h"
#include "api/scene/walks.h"
#include "scene/layers/layers.h"
#include "scene/sets/sets.h"
#include "scene/symmetry/symmetry_view.h"
#include "scene/walks/walkers.h"
#include "vorel/VoSet.h"
#include "vorel/VoUniverse.h"

// ---- Nodes

VoDagNode* VoUniverse::firstDagNode() {
    return isInitialized() ? api::seenFrom(MO_symm_next_sibling(VO_getWorld())) : nullptr;
}

VoStatusCode VoUniverse::applyIteratorToDagNodes(VoIterator* iterator, int& result) {
    return isInitialized() ? api::walkNodes(firstDagNode(), iterator, result) : api::noScene();
}

VoStatusCode VoUniverse::deleteAll() {
    if (!isInitialized()) return api::noScene();
    MO_delete_all();
    return kSuccess;
}

// ---- Sets

VoSet* VoUniverse::firstSet() {
    return isInitialized() ? VoFriend::constructSet(ST_firstSet()) : nullptr;
}

VoStatusCode VoUniverse::applyIteratorToSets(VoIterator* iterator, int& result) {
    if (!isInitialized()) return api::noScene();
    return api::walk(firstSet(), iterator, result, [](const VoSet& set) { return set.nextSet(); });
}

// ---- Layers

namespace {

/// In the order of the folders, each before what lies in it.
/// What lies in a folder follows it.
const MO_Layer* layerAfter(const MO_Layer* layer) {
    if (layer && layer->firstChild) return layer->firstChild;
    while (layer && !layer->next) layer = layer->parent;
    return layer ? layer->next : nullptr;
}

int nextLayerNumber(int number) {
    const MO_Layer* layer = layerAfter(LY_get_layer(number));
    while (layer && layer->has(LY_FOLDER)) layer = layerAfter(layer);
    return layer ? layer->number : LY_NONE;
}

}  // namespace

VoLayer* VoUniverse::firstLayer() {
    return isInitialized() ? VoFriend::constructLayer(0) : nullptr;
}

VoLayer* VoUniverse::nextLayer(const VoLayer* layer) {
    if (!isInitialized() || !VoFriend::isValid(layer)) return nullptr;
    const int next = nextLayerNumber(layer->number());
    return next == LY_NONE ? nullptr : VoFriend::constructLayer(next);
}

VoStatusCode VoUniverse::nextLayerD(VoLayer* layer) {
    if (!isInitialized()) return fail(54013);
    if (!VoFriend::isValid(layer)) return kInvalidArgument;
    const int next = nextLayerNumber(layer->number());
    if (next == LY_NONE) return fail(54014);
    VoFriend::setDataOf(layer, nullptr, VoFriend::createLayerIDForSetData(next));
    return kSuccess;
}

VoStatusCode VoUniverse::applyIteratorToLayers(VoIterator* iterator, int& result) {
    if (!isInitialized()) return api::noScene();
    if (!iterator) return kInvalidArgument;
    std::vector<int> numbers;  // the iterator may delete layers
    for (LayerWalker walk(LY_first_layer(), true); walk.notAtEnd(); walk.next())
        numbers.push_back(walk.currentNumber());
    for (const int number : numbers) {
        if (!LY_exists(number)) continue;
        const auto layer = api::lend(VoFriend::constructLayer(number));
        result = iterator->func(layer.get());
        if (result) break;
    }
    return kSuccess;
}

VoLayer* VoUniverse::creationLayer() {
    return isInitialized() ? VoFriend::constructLayer(LY_current_layer_number()) : nullptr;
}

VoStatusCode VoUniverse::setCreationLayer(const VoLayer* layer) {
    if (!isInitialized()) return fail(54015);
    if (!VoFriend::isValid(layer)) return kInvalidArgument;
    const int number = layer->number();
    return LY_set_current(number) && LY_current_layer_number() == number ? kSuccess : fail(54016);
}

VoLayer* VoUniverse::layerByName(const char* name) {
    const int number = name ? LY_find_by_name(name) : LY_NONE;
    return number == LY_NONE ? nullptr : VoFriend::constructLayer(number);
}

VoLayer* VoUniverse::layerByNumber(int number) {
    return LY_exists(number) ? VoFriend::constructLayer(number) : nullptr;
}

bool VoUniverse::layersEnabled() {
    return true;
}
VoStatusCode VoUniverse::setLayersEnabled(bool on) {
    return on ? kSuccess : kFailure;
}
