#include "scene/layers/cache.h"

#include <algorithm>

#include "events/events.h"
#include "options/global.h"
#include "scene/layers/notices.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"

namespace {

constinit bool shadeInactive = false;
constinit bool shadeReference = false;

constexpr int kPickingAndSnapping = 17;

bool isInactive(const MO_Layer& layer) {
    return !layer.has(LY_ACTIVE | LY_CONSTRUCTION);
}

}  // namespace

LayerFolders LY_folder_state(const MO_Layer* layer) {
    auto state = LayerFolders::Plain;
    for (const MO_Layer* folder = layer ? layer->parent : nullptr; folder; folder = folder->parent)
        if (isInactive(*folder))
            state = folder->has(LY_SNAPPABLE) ? LayerFolders::Reference : LayerFolders::Inactive;
    return state;
}

void LayerCacheData::compute(const MO_Layer& of) {
    *this = LayerCacheData();
    layer = &of;

    symmetric = effectivelySymmetric = of.has(LY_SYMMETRIC);
    for (const MO_Layer* folder = of.parent; folder; folder = folder->parent)
        effectivelySymmetric &= folder->has(LY_SYMMETRIC);

    if (of.has(LY_CONSTRUCTION)) {  // what is worked on can be seen and picked, whatever its folders say
        visible = effectivelyVisible = snappable = effectivelySnappable = true;
        return;
    }

    visible = effectivelyVisible = !layer_is_invisible(&of);
    for (const MO_Layer* folder = of.parent; folder && effectivelyVisible; folder = folder->parent)
        effectivelyVisible = !layer_is_invisible(folder);

    inactive = isInactive(of);
    snappable = of.has(LY_SNAPPABLE | LY_ACTIVE);
    reference = inactive && snappable;

    const LayerFolders folders = LY_folder_state(&of);
    const bool plain = folders == LayerFolders::Plain, inReference = folders == LayerFolders::Reference;
    effectivelyUnpickable = inactive || !plain;
    effectivelyReference = plain ? reference : inReference;
    effectivelySnappable = plain ? snappable : inReference;
}

bool LayerCacheData::drawnShaded() const {
    return visible && (!effectivelyUnpickable || (effectivelyReference ? shadeReference : shadeInactive));
}

LayerCacheData WrapLayersCache::states(const MO_Layer& layer) {
    const auto place = static_cast<size_t>(layer.number);
    if (place < m_byNumber.size() && m_byNumber[place].layer == &layer) return m_byNumber[place];

    LayerCacheData computed;
    computed.compute(layer);
    if (place >= m_byNumber.size()) m_byNumber.resize(place + 1);
    return m_byNumber[place] = computed;
}

void WrapLayersCache::erase(int number) {
    if (holds(number)) m_byNumber[number].layer = nullptr;
}

bool WrapLayersCache::holds(int number) const {
    return static_cast<size_t>(number) < m_byNumber.size() && m_byNumber[number].layer;
}

bool WrapLayersCache::mergeFrom(PerUniverseManager*) {
    clear();
    return true;  // the switch below survives
}

WrapLayersCache* LY_cache() {
    return static_cast<WrapLayersCache*>(getPerUniverseManager(
        PerUniverseSlot::LayerCache,
        []() -> std::unique_ptr<qxDMD::PerUniverseManager> { return std::make_unique<WrapLayersCache>(); }));
}

LayerCacheData LY_layer_states(const MO_Layer& layer) {
    const LayerTable* table = VO_getLayerData();
    if (table && !table->loading && layer_table_find(*table, layer.number) == &layer)
        return LY_cache()->states(layer);

    LayerCacheData states;
    states.compute(layer);
    return states;
}

// In every universe: what is undone may lie in another one than the current.
void LayerCache_invalidate_subtree(const MO_Layer& layer) {
    const std::vector<int> inside = layer.firstChild ? layerNumbersFrom(layer) : std::vector<int>();
    for (const VO_Universe* universe = VO_getFirstUniverse(); universe; universe = universe->next) {
        auto* cache = static_cast<WrapLayersCache*>(universe->managers->get(PerUniverseSlot::LayerCache));
        if (!cache) continue;
        cache->erase(layer.number);
        for (const int number : inside) cache->erase(number);
    }
}

void LY_shade_options_changed(bool redraw) {
    const bool inactive = tuiIntegerOption("Zol_shade_inactive_layers") != 0;
    const bool reference = tuiIntegerOption("Zol_shade_reference_layers") != 0;
    if (inactive == shadeInactive && reference == shadeReference) return;
    shadeInactive = inactive;
    shadeReference = reference;

    const LayerTable* table = VO_getLayerData();
    if (!redraw || !table) return;
    for (LayerWalker walk(table->root, true); walk.notAtEnd(); walk.next())
        if (LY_layer_states(*walk.current()).effectivelyUnpickable)
            MSG_send_layer_state_modified(walk.currentNumber(), kPickingAndSnapping);
}

bool LY_shade_inactive_layers() {
    return shadeInactive;
}
bool LY_shade_reference_layers() {
    return shadeReference;
}
