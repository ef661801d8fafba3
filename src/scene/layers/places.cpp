/*
 * Brings layers into the tree of a table, takes them out and moves them about, through one command
 * that knows the place before and the place after. `placeLayer` runs it, and `put` compares the
 * table with the wanted place to choose between entering, leaving and moving. Tree links, number
 * index, name index and count describe the same layers, so entering and leaving change them
 * together. Linking, filing and naming can also be had one by one, without a record or an
 * announcement.
 */
#include "scene/layers/places.h"

#include "application/lists.h"
#include "application/undo.h"
#include "events/deletions.h"
#include "events/events.h"
#include "scene/layers/assignment.h"
#include "scene/layers/cache.h"
#include "scene/layers/notices.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "universe/names.h"
#include "universe/universe.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::Touched;
using qxHearthBase::TouchedAll;

namespace {

// The number alone doesn't tell: while a layer is outside, another may have taken its number, so
// the records themselves are compared.
bool isFiled(const LayerTable& table, const MO_Layer& layer) {
    return layer_table_find(table, layer.number) == &layer;
}

LayerPlace placeOf(const LayerTable& table, const MO_Layer& layer) {
    return {isFiled(table, layer), layer.parent, layer.prev};
}

void linkAfter(MO_Layer& layer, MO_Layer& after) {
    layer.parent = after.parent;
    layer.prev = &after;
    layer.next = after.next;
    if (layer.next) layer.next->prev = &layer;
    after.next = &layer;
}

/// The nearest place that is there: layers may have been moved without a record since the command was made.
LayerPlace nearest(const LayerTable& table, const MO_Layer& layer, LayerPlace to) {
    const MO_Layer* folder = to.folder;
    // A folder that has left the table can't take the layer in, and one that is the layer or lies
    // inside it would close the tree into a ring.
    if (folder && (!isFiled(table, *folder) || folder == &layer || layer_is_below(folder, &layer)))
        return endOfFolder(table, nullptr);
    // Being first is possible in a folder, but at the top level only while there is no root: the
    // default layer stays first there.
    const bool isThere = to.after
                             ? to.after != &layer && to.after->parent == folder && isFiled(table, *to.after)
                             : folder || !table.root;
    return isThere ? to : endOfFolder(table, to.folder);
}

void enter(LayerTable& table, MO_Layer& layer, const LayerPlace& to) {
    // The number is settled before anything else, since the index and a default name are made from
    // it.
    if (layer_table_find(table, layer.number)) layer.number = layer_table_next_number(table);
    linkLayer(table, layer, nearest(table, layer, to));
    fileLayer(table, layer);
    nameLayer(table, layer, std::string(layer.name));
    ++table.count;
    LayerCache_invalidate_subtree(layer);
    if (!table.loading) MSG_send_layer_added(layer.number);
}

void leave(LayerTable& table, MO_Layer& layer) {
    api_notify_layer_deleted(layer.number);
    if (layer.has(LY_CONSTRUCTION)) makeCurrent(table, table.root);
    while (MO_Layer* child = layer.firstChild) {  // it came in without a record
        layer_unlink(child);
        linkAfter(*child, layer);
        LayerCache_invalidate_subtree(*child);
    }
    layer_unlink(&layer);
    if (!table.loading) MSG_send_layer_remove(&layer);
    LayerCache_invalidate_subtree(layer);
    releaseName(table, layer);

    // The index ends with the highest number in use: if 9 goes and 8 is empty already, both slots
    // go and 7 is the last.
    table.byNumber[layer.number] = nullptr;
    while (!table.byNumber.empty() && !table.byNumber.back()) table.byNumber.pop_back();
    --table.count;
    // A full table has no next number. The count has to be lowered before this, or the search
    // would give up at once.
    if (table.nextNumber == LY_NONE) {
        table.nextNumber = 0;
        layer_table_next_number(table);
    }
    if (!table.loading) MSG_send_layer_deleted(layer.number);
}

void put(LayerTable& table, MO_Layer& layer, const LayerPlace& to) {
    if (!isFiled(table, layer)) return enter(table, layer, to);
    if (!to.inTable) return leave(table, layer);
    // The notices look at the layer before it is unlinked. The place is sought afterwards, so that
    // the layer isn't taken for the end of its own new folder.
    LayerNotices notices(table, layer);
    layer_unlink(&layer);
    linkLayer(table, layer, nearest(table, layer, to));
    notices.send();
}

// While the layer is outside the table, no tree owns it and the command has to free it.
class LayerPlaceCommand final : public ModelCommand<LayerPlaceCommand> {
 public:
    LayerPlaceCommand(qxUndo::Group* group, LayerTable* table, MO_Layer* layer, const LayerPlace& to)
        : ModelCommand(group),
          m_table(this, table),
          m_layer(this, layer),
          m_from(this, placeOf(*table, *layer)),
          m_to(this, to) {}
    ~LayerPlaceCommand() override {
        // After an undo the layer stands at `m_from`, otherwise at `m_to`. Outside are a layer
        // whose making was undone and one whose deletion stands.
        const LayerPlace& last = lastWasUndoIt() ? *m_from : *m_to;
        if (last.inTable) return;
        qxHearthBase::undoForget(m_layer);
        delete m_layer;
    }
    bool apply() override {
        put(*m_table, *m_layer, *m_to);
        // Comes after `put`, because entering may have given the layer another number.
        for (Dag_node* node : std::exchange(m_strays, {})) putStray(node, m_layer->number);
        return true;
    }
    bool undo() override {
        // Undoing the making of a layer takes it away, so its strays go to the default layer
        // first, while its number still finds them.
        if (!m_from->inTable && m_layer->hasStrays && m_table == VO_getLayerData()) shelterStrays();
        put(*m_table, *m_layer, *m_from);
        return true;
    }
    size_t getNumBytesUsed() const override { return sizeof(*this) + (m_to->inTable ? 0 : sizeof(MO_Layer)); }

 private:
    /// Nodes that came to the layer outside of any step: nobody else takes them away before the layer goes.
    void shelterStrays() {
        for (Dag_node* node : layer_nodes_on(m_layer->number)) {
            m_strays.emplace_back(this, node);
            putStray(node, 0);
        }
    }
    static void putStray(Dag_node* node, int layer) {
        DAG_set_layer_id(node, layer);
        MO_symm_stray_moved(node);
    }

    Touched<LayerTable> m_table;
    Touched<MO_Layer> m_layer;
    TouchedAll<LayerPlace> m_from;
    TouchedAll<LayerPlace> m_to;
    std::vector<Touched<Dag_node>> m_strays;
};

// `layer.prev` has to be null already, as it is in a new or an unlinked record.
void linkFirst(MO_Layer& layer, MO_Layer*& first) {
    layer.next = first;
    if (first) first->prev = &layer;
    first = &layer;
}

}  // namespace

// Many layers are made one behind another: none of them looks for the end from the start.
LayerPlace endOfFolder(const LayerTable& table, MO_Layer* folder) {
    MO_Layer* const first = folder ? folder->firstChild : table.root;
    MO_Layer* const keeper = folder ? folder : table.root;
    if (!first) return {true, folder, nullptr};
    MO_Layer* const known = layer_table_find(table, keeper->lately);
    // A layer on the move is unlinked but still filed, and its null parent looks like the top
    // level; the missing `prev` rules it out. A hint that fails only costs the walk from the first
    // layer.
    const bool isInside = known && known->prev && known->parent == folder;
    MO_Layer* const last = VO_ll_last(isInside ? known : first);
    keeper->lately = last->number;
    return {true, folder, last};
}

void placeLayer(LayerTable& table, MO_Layer* layer, const LayerPlace& to) {
    runLayerCommand<LayerPlaceCommand>(table, layer, to);
}

void linkLayer(LayerTable& table, MO_Layer& layer, const LayerPlace& to) {
    // `after` decides alone: the folder is then taken from it, not from `to`.
    if (to.after) return linkAfter(layer, *to.after);
    layer.parent = to.folder;
    linkFirst(layer, to.folder ? to.folder->firstChild : table.root);
}

// Numbers outside the range are passed over silently. A taken number goes to the new record, but a
// taken name stays with the layer that had it.
void fileLayer(LayerTable& table, MO_Layer& layer) {
    if (layer.number != 0 && !layer_table_valid_number(layer.number)) return;
    const auto place = static_cast<size_t>(layer.number);
    if (place >= table.byNumber.size()) table.byNumber.resize(place + 1);
    table.byNumber[place] = &layer;
    if (!layer.name.empty()) table.byName.emplace(layer.name, &layer);
}

void nameLayer(LayerTable& table, MO_Layer& layer, std::string_view name) {
    // A copy, since `name` may be a view of `layer.name`, which is overwritten below.
    std::string wanted(name);
    if (wanted.empty()) wanted = (layer.has(LY_FOLDER) ? "F" : "L") + std::to_string(layer.number);
    layer.name = wanted;
    Ar_New_Name_Unique(table.names.get(), wanted.c_str(), &layer.name);
    table.byName[layer.name] = &layer;
}

void releaseName(LayerTable& table, const MO_Layer& layer) {
    Ar_Release_Name(table.names.get(), layer.name.c_str());
    // The entry may belong to another layer of the same name and then has to stay.
    const auto known = table.byName.find(layer.name);
    if (known != table.byName.end() && known->second == &layer) table.byName.erase(known);
}
