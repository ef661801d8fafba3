// Where a layer stands: in the tree of its table or, deleted or not yet made, outside. For the layer table's own use.
#pragma once
#include <string_view>

struct LayerTable;
struct MO_Layer;

struct LayerPlace {
    bool inTable = false;
    MO_Layer* folder = nullptr;  ///< null: the top level
    MO_Layer* after = nullptr;   ///< null: first
};

template <class Visit>
void eachRecord(const LayerPlace& place, Visit visit) {
    visit(place.folder);
    visit(place.after);
}

LayerPlace endOfFolder(const LayerTable& table, MO_Layer* folder);

/// Moves a layer, undoably while an undo group is open and the table isn't loading, and announces it. What leaves the
/// table is freed when no undo can bring it back. A layer that leaves has to be empty.
void placeLayer(LayerTable& table, MO_Layer* layer, const LayerPlace& to);

/// Puts a record into the tree and nothing else.
void linkLayer(LayerTable& table, MO_Layer& layer, const LayerPlace& to);
/// Makes the record known by its number and name.
void fileLayer(LayerTable& table, MO_Layer& layer);

/// Gives the layer a name that no other has. An empty one stands for the default name.
void nameLayer(LayerTable& table, MO_Layer& layer, std::string_view name);
/// Its name is free for others. Comes before it goes or gets another one.
void releaseName(LayerTable& table, const MO_Layer& layer);

/// Hands over from the layer that is current, without a record.
void makeCurrent(LayerTable& table, MO_Layer* layer);
