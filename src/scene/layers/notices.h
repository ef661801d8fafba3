// How changes of layers are recorded and announced, for the layer table's own use.
#pragma once
#include <optional>
#include <utility>

#include "application/undo.h"
#include "scene/layers/table.h"

/// A table that is loading belongs to nobody's history yet.
template <class Command, class... Args>
void runLayerCommand(LayerTable& table, Args&&... args) {
    std::optional<qxHearthBase::Unrecorded> unrecorded;
    if (table.loading) unrecorded.emplace();
    qxHearthBase::runCommand<Command>(&table, std::forward<Args>(args)...);
}

/// Of the layer and everything inside it.
std::vector<int> layerNumbersFrom(const MO_Layer& layer);

/// Calls `send(number)` for the layer and everything inside it, unless the table is loading.
template <class Send>
void announceWithContents(const LayerTable& table, const MO_Layer& layer, Send send) {
    if (table.loading) return;
    if (!layer.firstChild) return send(layer.number);
    for (const int number : layerNumbersFrom(layer)) send(number);
}

/// Looks at a layer before a change of its place or of the current layer, and afterwards announces what has become
/// different.
class LayerNotices {
 public:
    LayerNotices(const LayerTable& table, MO_Layer& layer);
    void send();

 private:
    struct Look {
        explicit Look(const MO_Layer& layer);

        bool visible, symmetric, selected, pickable, snappable;
        const MO_Layer* parent;
        const MO_Layer* prev;
        std::optional<LayerColour> colour;
    };

    const LayerTable& m_table;
    MO_Layer& m_layer;
    std::optional<Look> m_before;  // none while the table is loading
};
