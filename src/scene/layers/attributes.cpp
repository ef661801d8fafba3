// The attributes of layers, the current layer, and how changes of both are announced.
#include <algorithm>
#include <utility>

#include "application/undo.h"
#include "application/value_commands.h"
#include "base/text.h"
#include "events/events.h"
#include "scene/asks.h"
#include "scene/layers/cache.h"
#include "scene/layers/notices.h"
#include "scene/layers/places.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "scene/undo.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"

using qxHearthBase::runCommand;

namespace {

constexpr int kPickability = 1, kSnappability = 16;  // what layer_state_modified says has changed

void announceState(const LayerTable& table, const MO_Layer& layer, int kind) {
    announceWithContents(table, layer, [kind](int number) { MSG_send_layer_state_modified(number, kind); });
}

void announce(const LayerTable& table, const MO_Layer& layer, LayerFlag flag) {
    if (flag == LY_INVISIBLE) return announceWithContents(table, layer, MSG_send_layer_visibility_modified);
    if (flag == LY_ACTIVE) return announceState(table, layer, kPickability);
    if (flag == LY_SNAPPABLE) return announceState(table, layer, kSnappability);
    if (!table.loading) MSG_send_layer_minor_attribute_modified(layer.number, flag);
}

struct FlagValue {
    LayerFlag flag;
    bool on;
};
void setFlag(const FlagValue& value, LayerTable* table, MO_Layer* layer) {
    layer->put(value.flag, value.on);
    LayerCache_invalidate_subtree(*layer);
    announce(*table, *layer, value.flag);
}
using LayerFlagCommand = qxHearthBase::SetCommand<setFlag>;

/// The default layer keeps its flags as they are.
void change(LayerTable& table, MO_Layer& layer, LayerFlag flag, bool on) {
    if (layer.number != 0 && layer.has(flag) != on)
        runLayerCommand<LayerFlagCommand>(table, &layer, FlagValue{flag, !on}, FlagValue{flag, on});
}

bool someInsideShownByCategories(const MO_Layer& folder) {
    for (LayerWalker walk(folder.firstChild, true); walk.notAtEnd(); walk.next())
        if (!sceneAsks.isHiddenByCategories(walk.currentNumber())) return true;
    return false;
}

template <class Change>
void forEachLayer(const LayerTable& table, Change change) {
    for (LayerWalker walk(table.root, true); walk.notAtEnd(); walk.next()) change(*walk.current());
}

}  // namespace

// ---- Announcing

std::vector<int> layerNumbersFrom(const MO_Layer& layer) {
    std::vector<int> numbers;
    for (LayerWalker walk(const_cast<MO_Layer*>(&layer)); walk.notAtEnd(); walk.next())
        numbers.push_back(walk.currentNumber());
    return numbers;
}

namespace {

void announceSymmetry(const LayerTable& table, const MO_Layer& layer) {
    announceWithContents(table, layer, [](int number) {
        MO_symm_layer_switched(number);
        MSG_send_layer_symmetry_modified(number);
    });
}

}  // namespace

LayerNotices::Look::Look(const MO_Layer& layer) : parent(layer.parent), prev(layer.prev) {
    const LayerCacheData is = LY_layer_states(layer);
    visible = is.effectivelyVisible;
    symmetric = is.effectivelySymmetric;
    pickable = !is.effectivelyUnpickable;
    snappable = is.effectivelySnappable;
    selected = layer.has(LY_SELECTED);
    for (const MO_Layer* folder = layer.parent; folder; folder = folder->parent)
        selected |= folder->has(LY_SELECTED);
    if (const LayerColour* shown = layer_effective_colour(&layer)) colour = *shown;
}

LayerNotices::LayerNotices(const LayerTable& table, MO_Layer& layer) : m_table(table), m_layer(layer) {
    if (!table.loading) m_before.emplace(layer);
}

void LayerNotices::send() {
    LayerCache_invalidate_subtree(m_layer);
    if (!m_before) return;

    const Look& before = *m_before;
    const Look now(m_layer);
    if (now.visible != before.visible)
        announceWithContents(m_table, m_layer, MSG_send_layer_visibility_modified);
    if (now.symmetric != before.symmetric) announceSymmetry(m_table, m_layer);
    if (now.selected != before.selected) MSG_send_layer_selected_modified(m_layer.number);
    if (now.pickable != before.pickable || now.snappable != before.snappable)
        announceState(m_table, m_layer, kPickability | kSnappability);
    if (now.parent != before.parent || now.prev != before.prev)
        MSG_send_layer_parent_modified(&m_layer, m_layer.parent);
    if (now.colour != before.colour)
        announceWithContents(m_table, m_layer, [](int number) {
            MSG_send_layer_minor_attribute_modified(number, LY_HAS_CUSTOM_COLOR);
        });
}

// ---- The current layer

int layer_table_creation_layer(LayerTable& table) {
    if (table.creationLayer > layer_table_highest_number(table)) table.creationLayer = 0;
    return table.creationLayer;
}

void makeCurrent(LayerTable& table, MO_Layer* layer) {
    MO_Layer* previous = layer_table_find(table, layer_table_creation_layer(table));
    std::optional<LayerNotices> ofPrevious;
    if (previous) ofPrevious.emplace(table, *previous);
    LayerNotices ofLayer(table, *layer);

    if (previous) previous->put(LY_CONSTRUCTION, false);
    layer->put(LY_CONSTRUCTION, true);
    table.creationLayer = layer->number;

    ofLayer.send();
    if (ofPrevious) ofPrevious->send();
    if (!table.loading) MSG_send_constr_layer_changed(previous, layer);
}

namespace {

void setCurrent(MO_Layer* const& layer, LayerTable* table) {
    makeCurrent(*table, layer);
}
using CurrentLayerCommand = qxHearthBase::SetCommand<setCurrent>;

}  // namespace

void layer_table_set_creation_layer(LayerTable& table, int number) {
    MO_Layer* previous = layer_table_find(table, layer_table_creation_layer(table));
    MO_Layer* layer = number == 0 ? table.root : layer_table_get_or_create(table, number);
    if (layer && layer != previous && !layer->has(LY_FOLDER))
        runLayerCommand<CurrentLayerCommand>(table, previous ? previous : table.root, layer);
}

// ---- Visibility

bool layer_is_invisible(const MO_Layer* layer) {
    if (!layer || layer->number == 0 || layer->has(LY_CONSTRUCTION)) return false;
    const bool shown = !sceneAsks.isHiddenByCategories(layer->number) || someInsideShownByCategories(*layer);
    return !shown || layer->has(LY_INVISIBLE);
}

namespace {

/// The current layer hands over to the default layer before it, or a folder around it, is closed.
void endCurrentIn(LayerTable& table, const MO_Layer& layer) {
    const MO_Layer* current = layer_table_find(table, layer_table_creation_layer(table));
    if (&layer == current || layer_is_below(current, &layer)) layer_table_set_creation_layer(table, 0);
}

}  // namespace

void layer_set_invisible(LayerTable& table, MO_Layer& layer) {
    endCurrentIn(table, layer);
    if (!layer_is_invisible(&layer)) change(table, layer, LY_INVISIBLE, true);
}

void layer_set_visible(LayerTable& table, MO_Layer& layer) {
    change(table, layer, LY_INVISIBLE, false);
}

void layer_make_visible_with_parents(LayerTable& table, MO_Layer& layer) {
    for (MO_Layer* shown = &layer; shown; shown = shown->parent) layer_set_visible(table, *shown);
}

// ---- Picking and snapping

void layer_set_pickable(LayerTable& table, MO_Layer& layer, bool on) {
    if (!on) endCurrentIn(table, layer);
    change(table, layer, LY_ACTIVE, on);
}

void layer_set_snappable(LayerTable& table, MO_Layer& layer, bool on) {
    change(table, layer, LY_SNAPPABLE, on);
}

void layer_set_snappable_all(LayerTable& table, bool on) {
    forEachLayer(table, [&](MO_Layer& layer) {
        if (!on && !layer.has(LY_SNAPPABLE)) return;
        layer_set_snappable(table, layer, on);
        layer_set_pickable(table, layer, !on);
    });
}

void layer_set_selected(LayerTable& table, MO_Layer& layer, bool on) {
    if (layer.has(LY_SELECTED) == on) return;
    layer.put(LY_SELECTED, on);
    if (!table.loading) MSG_send_layer_selected_modified(layer.number);
}

void layer_select_all(LayerTable& table, bool on) {
    forEachLayer(table, [&](MO_Layer& layer) { layer_set_selected(table, layer, on); });
}

// ---- Symmetry

namespace {

void switchSymmetry(const LayerTable& table, MO_Layer& layer, bool on) {
    layer.put(LY_SYMMETRIC, on);
    LayerCache_invalidate_subtree(layer);
    if (table.loading) return;

    layer_set_symmetry_mark(layer, on ? LY_SYMMETRY_OFF_MARK : LY_SYMMETRY_ON_MARK, false);
    layer_set_symmetry_mark(layer, on ? LY_SYMMETRY_ON_MARK : LY_SYMMETRY_OFF_MARK, true);
    announceSymmetry(table, layer);
}

struct Symmetry {
    bool on;
    LayerPlane plane;
};
/// The reflections that come and go with a layer's symmetry are recorded, so this is too.
void exchangeSymmetry(Symmetry& other, LayerTable* table, MO_Layer* layer) {
    std::swap(layer->symmetryPlane, other.plane);
    const bool on = std::exchange(other.on, layer->has(LY_SYMMETRIC));
    if (on != other.on)
        switchSymmetry(*table, *layer, on);
    else
        MSG_send_layer_symmetry_modified(layer->number);
}
using LayerSymmetryCommand = qxHearthBase::ExchangeCommand<exchangeSymmetry>;

}  // namespace

void layer_set_symmetric(LayerTable& table, MO_Layer& layer, bool on) {
    if (layer.has(LY_SYMMETRIC) == on) return;
    if (table.loading) return switchSymmetry(table, layer, on);
    dag_undo_rearranging();  // nodes that steps bring back to the layer are reflected or not, as it was then
    runCommand<LayerSymmetryCommand>(&table, &layer, Symmetry{on, layer.symmetryPlane});
}

void layer_set_symmetry_mark(MO_Layer& layer, LayerFlag mark, bool on) {
    layer.put(mark, on);
    for (LayerWalker walk(layer.firstChild, true); walk.notAtEnd(); walk.next()) {
        MO_Layer& inside = *walk.current();
        if (inside.has(LY_SYMMETRIC) && !inside.has(LY_FOLDER)) inside.put(mark, on);
    }
}

void layer_set_symmetry_plane(MO_Layer& layer, const double origin[3], const double normal[3]) {
    LayerPlane plane;
    std::copy_n(origin, 3, plane.origin);
    std::copy_n(normal, 3, plane.normal);
    LayerTable* const table = VO_getLayerData();
    if (table && layer_table_find(*table, layer.number) == &layer) {
        runCommand<LayerSymmetryCommand>(table, &layer, Symmetry{layer.has(LY_SYMMETRIC), plane});
    } else {
        layer.symmetryPlane = plane;
        MSG_send_layer_symmetry_modified(layer.number);
    }
}

// ---- Colour, name and the rest

const LayerColour* layer_colour(const MO_Layer* layer) {
    return layer && layer->has(LY_HAS_CUSTOM_COLOR) ? &layer->colour : nullptr;
}

const LayerColour* layer_effective_colour(const MO_Layer* layer) {
    const LayerColour* outermost = nullptr;
    for (; layer; layer = layer->parent)
        if (const LayerColour* own = layer_colour(layer)) outermost = own;
    return outermost;
}

namespace {

struct CustomColour {
    bool on;
    LayerColour colour;
};
void exchangeColour(CustomColour& other, LayerTable* table, MO_Layer* layer) {
    const bool on = std::exchange(other.on, layer->has(LY_HAS_CUSTOM_COLOR));
    layer->put(LY_HAS_CUSTOM_COLOR, on);
    std::swap(layer->colour, other.colour);
    announceWithContents(*table, *layer, [](int number) {
        MSG_send_layer_minor_attribute_modified(number, LY_HAS_CUSTOM_COLOR);
    });
}
using LayerColourCommand = qxHearthBase::ExchangeCommand<exchangeColour>;

void setName(const std::string& name, LayerTable* table, MO_Layer* layer) {
    releaseName(*table, *layer);
    nameLayer(*table, *layer, name);
    if (!table->loading) MSG_send_layer_minor_attribute_modified(layer->number, 0);
}
using LayerNameCommand = qxHearthBase::SetCommand<setName>;

}  // namespace

void layer_set_colour(LayerTable& table, MO_Layer& layer, const LayerColour* colour) {
    if (layer.number == 0) return;
    const LayerColour* own = layer_colour(&layer);
    if (own == colour || (own && colour && *own == *colour)) return;
    runLayerCommand<LayerColourCommand>(table, &layer,
                                        CustomColour{colour != nullptr, colour ? *colour : LayerColour{}});
}

void layer_set_name(LayerTable& table, MO_Layer& layer, std::string_view name) {
    if (layer.number == 0) return;
    runLayerCommand<LayerNameCommand>(table, &layer, layer.name,
                                      qxString::CString(std::string(name)).stripSpaces());
}

void layer_set_animatable(LayerTable& table, MO_Layer& layer, bool on) {
    change(table, layer, LY_ANIMATABLE, on);
}

void layer_set_visible_in_layer_bar(LayerTable& table, MO_Layer& layer, bool on) {
    change(table, layer, LY_SHOW_IN_LAYERS_BAR, on);
}

void layer_copy_attributes(const MO_Layer& from, MO_Layer& to) {
    constexpr uint32_t kOwn =
        LY_CONSTRUCTION | LY_FOLDER;  // a folder that isn't one any more would lose its layers
    to.flags = (from.flags & ~kOwn) | (to.flags & kOwn);
    to.symmetryPlane = from.symmetryPlane;
    to.length = from.length;
    to.colour = from.colour;
    LayerCache_invalidate_subtree(to);
}
