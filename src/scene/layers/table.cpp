/*
 * Makes, finds, numbers, deletes and moves the layers of a table. The public functions check what
 * is asked and turn it into a place; `make`, `moveLayer` and `removeAll` then hand it to
 * `placeLayer`, which changes the tree and its indexes. Only the default layer and what readers
 * build themselves are linked directly. Numbers are given out from `nextNumber`, which moves on
 * after each new layer and wraps around at the end. Work that concerns the nodes on the layers is
 * done only for the table of the current universe.
 */
#include "scene/layers/table.h"

#include <algorithm>
#include <utility>

#include "application/lists.h"
#include "application/undo.h"
#include "base/report.h"
#include "base/text.h"
#include "events/events.h"
#include "scene/asks.h"
#include "scene/layers/assignment.h"
#include "scene/layers/cache.h"
#include "scene/layers/categories.h"
#include "scene/layers/layers.h"
#include "scene/layers/places.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "scene/undo.h"
#include "scene/walks/walkers.h"
#include "universe/names.h"
#include "universe/universe.h"

namespace {

constexpr double kNewLength = 0.2;
// Numbers run from 1 to 65534, so this many layers use them all up.
constexpr uint32_t kMostLayers = LY_NONE - 1;
constexpr uint32_t kNewFlags = LY_ACTIVE | LY_ANIMATABLE | LY_SHOW_IN_LAYERS_BAR;

// Copied into each record when it is made, so a later change leaves standing layers as they are.
constinit LayerPlane defaultPlane;
constinit int readerFlag = 0;

// Collected before anything is done with them, so that callers can change or delete layers without
// disturbing the walk.
std::vector<MO_Layer*> layersFrom(MO_Layer* top, bool withSiblings) {
    std::vector<MO_Layer*> layers;
    for (LayerWalker walk(top, withSiblings); walk.notAtEnd(); walk.next()) layers.push_back(walk.current());
    return layers;
}

/// From the outermost folder down to the layer itself.
std::vector<const MO_Layer*> wayTo(const MO_Layer* layer) {
    std::vector<const MO_Layer*> way;
    for (; layer; layer = layer->parent) way.push_back(layer);
    std::ranges::reverse(way);
    return way;
}

// ---- Making and deleting

std::unique_ptr<MO_Layer> makeRecord(int number, bool folder) {
    auto layer = std::make_unique<MO_Layer>();
    layer->number = number;
    layer->put(LY_FOLDER, folder);
    layer->symmetryPlane = defaultPlane;
    layer->length = kNewLength;
    // The default layer is the one with number 0 and gets no identifier.
    if (number) layer->uuid = qxOS::Uuid::generate();
    return layer;
}

// The number has to be free, or `placeLayer` would give the layer another one. The record is
// released here because from then on the table, or the command that placed it, owns it.
MO_Layer* make(LayerTable& table, int number, bool folder) {
    MO_Layer* layer = makeRecord(number, folder).release();
    layer->put(kNewFlags, true);
    layer->put(LY_SYMMETRIC, folder);  // so that a folder never keeps its layers from being symmetric
    // Numbers are used again, so what the categories still hold under this one would otherwise
    // pass to the new layer.
    if (&table == VO_getLayerData()) MO_categories_forget_layer(number);
    placeLayer(table, layer, endOfFolder(table, nullptr));
    return layer;
}

// Answers 0 when the table is full or has no valid next number, as before
// `layer_table_init_default`. With 5 as the next number but taken meanwhile by
// `layer_table_get_or_create`, the new layer becomes 6 and the next number moves on to 7, if both
// are free.
int create(LayerTable& table, bool folder) {
    if (table.count >= kMostLayers || !layer_table_valid_number(table.nextNumber)) return 0;
    if (layer_table_find(table, table.nextNumber)) layer_table_next_number(table);
    const int number = table.nextNumber;
    if (number == LY_NONE) return 0;

    make(table, number, folder);
    layer_table_next_number(table);
    return number;
}

/// What lies on it is reflected, or not any more, as its new folders have it.
void moveLayer(LayerTable& table, MO_Layer* layer, const LayerPlace& to) {
    // Has to be asked before the move, since the answer depends on the folders above the layer.
    const bool foldersWere = LY_folders_symmetric(layer);
    placeLayer(table, layer, to);
    if (LY_folders_symmetric(layer) == foldersWere || table.loading || &table != VO_getLayerData()) return;
    dag_undo_rearranging();
    MO_symm_follow_layer(layer);
}

/// What is on the layers goes first: when the deletion is undone, the layers are back before it.
int removeAll(LayerTable& table, std::vector<MO_Layer*> layers) {
    // The default layer can't be deleted. Dropping it here lets callers pass whole trees.
    std::erase_if(layers, [](const MO_Layer* layer) { return layer->number == 0; });
    // Kept apart from the records, which may be freed as soon as they leave the table.
    std::vector<int> numbers;
    for (const MO_Layer* layer : layers) numbers.push_back(layer->number);
    if (numbers.empty()) return 0;

    if (&table == VO_getLayerData()) {
        layer_move_nodes_to_default(numbers);
        for (const int number : numbers) sceneAsks.layerGone(number);
    }
    for (MO_Layer* layer : layers) {
        if (layer->has(LY_CONSTRUCTION)) layer_table_set_creation_layer(table, 0);
        // What is left in a folder moves up, behind all that follows the folder.
        MO_Layer* after = layer->firstChild ? endOfFolder(table, layer->parent).after : nullptr;
        // Each child goes behind the one before it, which keeps their order: with a and b in a
        // folder that is followed by g, the result is g, a, b. `moveLayer` also lets what is on
        // them follow the symmetry of the new folders.
        for (; MO_Layer* child = layer->firstChild; after = child)
            moveLayer(table, child, {true, layer->parent, after});
        placeLayer(table, layer, LayerPlace());
    }
    return static_cast<int>(numbers.size());
}

// A layer can't stand beside something that lies inside itself. The default layer may be the other
// one, but is never the one that moves.
bool canStandBeside(const MO_Layer* layer, const MO_Layer* other) {
    return layer && other && layer != other && layer->number != 0 && !layer_is_below(other, layer);
}

}  // namespace

// ---- Making tables

LayerTable::LayerTable() : names(Ar_New_Name_Space("Layers")) {
    Ar_Seed_Name_Space(names.get(), "DefaultLayer");
}

LayerTable::~LayerTable() {
    qxHearthBase::undoForget(this);
    // What lies in a folder goes first. Nothing here may need memory: a lack of it can be the reason for all this.
    for (MO_Layer* layer = root; layer;) {
        if (layer->firstChild) {
            layer = layer->firstChild;
            continue;
        }
        MO_Layer* const then = layer->next ? layer->next : layer->parent;
        if (layer->parent) layer->parent->firstChild = layer->next;
        delete layer;
        layer = then;
    }
}

void layer_table_init_default(LayerTable& table) {
    table.nextNumber = 1;
    table.count = 0;
    table.creationLayer = 0;
    // A root that is there already is kept, and only its flags are set anew. A new one is linked
    // directly, so that no undo can take it away.
    if (!table.root) {
        linkLayer(table, *makeRecord(0, false).release(), LayerPlace());
        fileLayer(table, *table.root);
    }
    table.root->flags = kNewFlags | LY_CONSTRUCTION | LY_SNAPPABLE;
    LY_shade_options_changed(false);
    if (!table.loading && &table == VO_getLayerData()) MSG_send_layer_added(0);
    table.initialized = true;
}

// Files numbers and names only. The count and the next number still stand at 0 afterwards, and
// with a next number of 0 `create` makes nothing.
std::unique_ptr<LayerTable> layer_table_alloc(MO_Layer* root) {
    auto table = std::make_unique<LayerTable>();
    table->root = root;
    for (MO_Layer* layer : layersFrom(root, true)) fileLayer(*table, *layer);
    return table;
}

void layer_set_default_plane(const double origin[3], const double normal[3]) {
    std::copy_n(origin, 3, defaultPlane.origin);
    std::copy_n(normal, 3, defaultPlane.normal);
}

void layer_table_reset_default_plane(LayerTable& table) {
    if (table.root) table.root->symmetryPlane = defaultPlane;
}

void layer_set_reader_flag(int flag) {
    readerFlag = flag;
}
int layer_reader_flag() {
    return readerFlag;
}

// ---- Finding

MO_Layer* layer_table_find_by_name(const LayerTable& table, std::string_view name) {
    // The default layer has no name in its record and so isn't in `byName`; it is compared under
    // the name that the user reads.
    if (table.root && name == layer_name(table.root)) return table.root;
    const auto found = table.byName.find(std::string(name));
    return found == table.byName.end() ? nullptr : found->second;
}

const char* layer_name(const MO_Layer* layer) {
    if (!layer) return nullptr;
    if (layer->number == 0) return "DefaultLayer";
    return layer->name.empty() ? nullptr : layer->name.c_str();
}

// A layer isn't below itself.
bool layer_is_below(const MO_Layer* layer, const MO_Layer* folder) {
    if (!layer || !folder) return false;
    for (const MO_Layer* above = layer->parent; above; above = above->parent)
        if (above == folder) return true;
    return false;
}

// Compares the ways down from the top level. Where they part, two neighbours in the same folder
// are left, and their order decides: for F/a and G/b it is that of F and G. If one way ends first,
// one layer contains the other and neither comes before.
bool layer_comes_before(const MO_Layer* a, const MO_Layer* b) {
    if (!a || !b || a == b) return false;
    const auto wayA = wayTo(a), wayB = wayTo(b);
    const auto [x, y] = std::ranges::mismatch(wayA, wayB);
    if (x == wayA.end() || y == wayB.end()) return false;
    for (const MO_Layer* before = (*y)->prev; before; before = before->prev)
        if (before == *x) return true;
    return false;
}

bool layer_comes_after(const MO_Layer* a, const MO_Layer* b) {
    // The plain opposite of the above, which is why a folder and its contents come after each
    // other both ways.
    return a && b && a != b && !layer_comes_before(a, b);
}

// ---- Numbers

int layer_table_next_number(LayerTable& table) {
    const bool full = table.count >= kMostLayers || table.nextNumber == LY_NONE;
    for (int tried = 0; !full && tried < LY_NONE; ++tried) {
        table.nextNumber = table.nextNumber + 1 < LY_NONE ? table.nextNumber + 1 : 1;
        if (!layer_table_find(table, table.nextNumber)) return table.nextNumber;
    }
    return table.nextNumber = LY_NONE;
}

int layer_table_set_next_number(LayerTable& table, int number) {
    // Whether the new number itself is taken isn't asked here; `create` skips it in that case.
    if (!layer_table_valid_number(number) || layer_table_find(table, table.nextNumber)) return 0;
    return table.nextNumber = number;
}

// ---- Making and deleting layers

int layer_table_create_layer(LayerTable& table) {
    return create(table, false);
}
int layer_table_create_folder(LayerTable& table) {
    return create(table, true);
}

MO_Layer* layer_table_get_or_create(LayerTable& table, int number) {
    if (!layer_table_valid_number(number)) return nullptr;
    MO_Layer* standing = layer_table_find(table, number);
    // The next number isn't moved on, even if it is the one used here: `create` checks for that.
    return standing ? standing : make(table, number, false);
}

int layer_table_delete_layer(LayerTable& table, int number) {
    MO_Layer* layer = layer_table_find(table, number);
    // For the default layer `removeAll` deletes nothing, so the answer is LY_NONE as for a missing
    // layer.
    return layer && removeAll(table, {layer}) ? number : LY_NONE;
}

int layer_table_delete_folder(LayerTable& table, MO_Layer* folder, bool withContents) {
    if (!folder) return 0;
    auto layers = withContents ? layersFrom(folder, false) : std::vector{folder};
    std::ranges::reverse(layers);  // what lies in a folder goes before it: nothing has to move up
    return removeAll(table, std::move(layers));
}

void layer_table_reset(LayerTable& table, bool quiet) {
    // A quiet reset counts as loading: nothing is announced and nothing recorded. The earlier
    // state is put back at the end, so a table that was loading before still is.
    const bool loading = std::exchange(table.loading, table.loading || quiet);
    auto layers = layersFrom(table.root, true);
    // Folders come before their contents in the walk, so the reverse empties each folder before
    // its turn.
    std::ranges::reverse(layers);
    removeAll(table, std::move(layers));
    table.loading = loading;
}

// ---- Moving

void layer_table_move_under(LayerTable& table, MO_Layer* folder, MO_Layer* layer) {
    if (folder && folder->number == 0) folder = nullptr;
    if (!layer || layer->number == 0 || layer == folder) return;
    if (folder && (!folder->has(LY_FOLDER) || layer_is_below(folder, layer))) return;
    const LayerPlace end = endOfFolder(table, folder);
    // If the layer is the last one there already, the end is the layer itself and nothing has to
    // move.
    if (end.after != layer) moveLayer(table, layer, end);
}

void layer_table_move_layer(LayerTable& table, MO_Layer* layer, MO_Layer* after) {
    if (!canStandBeside(layer, after) || layer->prev == after) return;
    moveLayer(table, layer, {true, after->parent, after});
}

void layer_table_move_before(LayerTable& table, MO_Layer* layer, MO_Layer* before) {
    // Nothing may come before the default layer, so it is refused here, although a layer may be
    // moved behind it.
    if (!canStandBeside(layer, before) || before->number == 0 || before->prev == layer) return;
    // For the first layer in a folder `prev` is null, which makes the moved layer the first.
    moveLayer(table, layer, {true, before->parent, before->prev});
}

// Children stay attached and move along. The layer is still known by number and name, and
// `table.root` isn't adjusted, so the default layer must not be passed.
void layer_unlink(MO_Layer* layer) {
    if (!layer) return;
    if (layer->prev) layer->prev->next = layer->next;
    if (layer->next) layer->next->prev = layer->prev;
    if (layer->parent && layer->parent->firstChild == layer) layer->parent->firstChild = layer->next;
    layer->next = layer->prev = layer->parent = nullptr;
}

// Links the layer with all its contents and files each of them, but records and announces nothing
// and leaves `count` as it is.
void layer_table_insert_top(LayerTable& table, MO_Layer* layer) {
    if (!layer || layer == table.root) return;
    layer_unlink(layer);
    linkLayer(table, *layer, endOfFolder(table, nullptr));
    for (MO_Layer* filed : layersFrom(layer, false)) fileLayer(table, *filed);
    LayerCache_invalidate_subtree(*layer);
}

// ---- Debugging

void layer_table_dump(const LayerTable& table) {
    rptError("------------------------------------\n");
    rptError("Universe Layer:\n");
    rptError("\t\tnum_of_layers %u\n", table.count);
    rptError("\t\tcurrent_start_layer %d\n", table.nextNumber);
    rptError("\t\tconstruction_layer_ID %d\n", table.creationLayer);

    for (LayerWalker walk(table.root, true); walk.notAtEnd(); walk.next()) {
        const MO_Layer& layer = *walk.current();
        std::string line = qxString::CString::format("\nLayer %d :\t", layer.number);
        if (!layer.name.empty())
            line += qxString::CString::format("%s %zx", layer.name.c_str(),
                                              reinterpret_cast<uintptr_t>(layer.name.c_str()));
        line += qxString::CString::format("\t\tINITIALIZED\n\tflag: %x", layer.flags);

        const std::pair<bool, const char*> words[] = {
            {layer.has(LY_ACTIVE | LY_CONSTRUCTION), " ACTIVE "},
            {layer.has(LY_CONSTRUCTION), " CONSTRUCTION "},
            {layer_is_invisible(&layer), " INVISIBLE "},
            {layer.has(LY_HAS_CUSTOM_COLOR), " HAS_CUSTOM_COLOR"},
            {layer.has(LY_SNAPPABLE), " SNAPPABLE"},
            {layer.has(LY_SELECTED), " SELECTED"},
            {layer.has(LY_ANIMATABLE), " ANIMATABLE"},
            {layer.has(LY_SHOW_IN_LAYERS_BAR), " SHOW_IN_LAYERS_BAR"},
            {layer.has(LY_SYMMETRIC), " LY_SYMMETRIC"},
        };
        for (const auto& [applies, word] : words)
            if (applies) line += word;
        rptError("%s\n", line.c_str());
    }
}

void layer_table_dump_flags(const LayerTable& table) {
    for (LayerWalker walk(table.root, true); walk.notAtEnd(); walk.next())
        rptError("\tlayer %d flags=0x%08x\n", walk.currentNumber(), walk.current()->flags);
}
