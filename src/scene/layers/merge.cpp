#include "scene/layers/merge.h"

#include <set>
#include <string_view>
#include <unordered_map>

#include "application/lists.h"
#include "options/global.h"
#include "scene/layers/places.h"
#include "scene/layers/table.h"
#include "scene/walkers.h"

namespace {

constexpr size_t kMostLayers = LY_NONE - 1;

/// The user may have layers found by their numbers.
bool areMatchedByNumber() {
    int byName = 1;
    return tuiGetInteger(nullptr, "ly_name_or_number", &byName) && byName != 1;
}

/// The number that the next new layer gets. A table that was full before may have room again.
int freeNumber(LayerTable& table) {
    if (table.nextNumber == LY_NONE) table.nextNumber = 0;
    if (layer_table_find(table, table.nextNumber)) layer_table_next_number(table);
    return table.nextNumber;
}

}  // namespace

LayerMerge::LayerMerge(const LayerTable& from, LayerTable& into)
    : m_from(from), m_into(into), m_images(from.byNumber.size()) {
    std::unordered_map<std::string_view, MO_Layer*> named;
    for (LayerWalker walk(into.root, true); walk.notAtEnd(); walk.next())
        named.emplace(walk.current()->name, walk.current());

    const bool byNumber = areMatchedByNumber();
    for (LayerWalker walk(from.root, true); walk.notAtEnd(); walk.next()) {
        const MO_Layer& layer = *walk.current();
        if (layer.number == 0) {
            imageOf(layer).layer = into.root;
            continue;
        }
        const auto found = named.find(layer.name);
        MO_Layer* match = byNumber               ? layer_table_find(into, layer.number)
                          : found == named.end() ? nullptr
                                                 : found->second;
        const MO_Layer* folder = layer.parent ? imageOf(*layer.parent).layer : nullptr;
        const bool isThere = byNumber || (match && match->parent == folder && !layer.parent == !folder);
        if (match && isThere && match->has(LY_FOLDER) == layer.has(LY_FOLDER))
            imageOf(layer).layer = match;
        else if (!layer.firstChild)  // folders are made for what lies in them
            noteMissing(&layer);
    }
}

LayerMerge::Image& LayerMerge::imageOf(const MO_Layer& layer) {
    return m_images[static_cast<size_t>(layer.number)];
}

void LayerMerge::noteMissing(const MO_Layer* layer) {
    for (; layer && !imageOf(*layer).layer && !imageOf(*layer).isMissing; layer = layer->parent) {
        imageOf(*layer).isMissing = true;
        ++m_missing;
    }
}

bool LayerMerge::hasRoom() const {
    return m_into.count + m_missing <= kMostLayers;
}

void LayerMerge::run() {
    if (m_into.count == 0) layer_copy_attributes(*m_from.root, *m_into.root);
    std::set<qxOS::Uuid> taken;
    for (LayerWalker walk(m_into.root, true); walk.notAtEnd(); walk.next())
        taken.insert(walk.current()->uuid);

    std::unordered_map<const MO_Layer*, MO_Layer*> last;  // in each folder
    for (LayerWalker walk(m_from.root, true); walk.notAtEnd(); walk.next()) {
        const MO_Layer& layer = *walk.current();
        if (!imageOf(layer).isMissing) continue;
        MO_Layer* folder = layer.parent ? imageOf(*layer.parent).layer : nullptr;
        MO_Layer*& after = last[folder];
        if (!after) after = endOfFolder(m_into, folder).after;
        after = imageOf(layer).layer = make(layer, folder, after);
        if (!taken.insert(after->uuid).second) after->uuid = qxOS::Uuid::generate();
    }
    freeNumber(m_into);
    layer_table_set_creation_layer(m_into, (*this)[m_from.creationLayer]);
}

/// It keeps its number where that is free.
MO_Layer* LayerMerge::make(const MO_Layer& like, MO_Layer* folder, MO_Layer* after) {
    auto* layer = new MO_Layer(like);
    layer->next = layer->prev = layer->parent = layer->firstChild = nullptr;
    layer->put(LY_CONSTRUCTION, false);
    if (layer_table_find(m_into, layer->number)) layer->number = freeNumber(m_into);
    placeLayer("LayerMerge::run", m_into, layer, {true, folder, after});
    return layer;
}

int LayerMerge::operator[](int number) const {
    const auto place = static_cast<size_t>(number);
    const MO_Layer* layer = place < m_images.size() ? m_images[place].layer : nullptr;
    return layer ? layer->number : 0;
}
