/*
 * Forwards calls about layers to the layer table of the current universe, where the layers'
 * records are kept. The table is fetched on each call and nothing about it is stored here, so a
 * switch of universe takes effect at once. A number is first turned into a record by LY_get_layer,
 * which gives null when there is none, and the functions for records then test for that null.
 * Questions about a node start from the layer number packed into its layer id. The display of
 * mirrored copies has its own state, kept in the layers cache and mirrored in an option.
 */
#include "scene/layers/layers.h"

#include <algorithm>
#include <cmath>

#include "application/redraw.h"
#include "options/global.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "scene/asks.h"
#include "scene/layers/cache.h"
#include "scene/walks/walkers.h"
#include "universe/names.h"
#include "universe/universe.h"

namespace {

constexpr double kMillimetresPerInch = 25.4;
constexpr double kUsualLength = 0.2;

int countPicked() {
    int picked = 0;
    for (LayerWalker walk(LY_first_layer(), true); walk.notAtEnd(); walk.next())
        picked += walk.current()->has(LY_SELECTED);
    return picked;
}

// Asks the folders around the layer from the inside out and stops at the first that fails. The
// layer itself isn't tested, and at the top level the answer is true because there is no folder to
// fail.
template <class Test>
bool everyFolder(const MO_Layer* layer, Test test) {
    for (const MO_Layer* folder = layer->parent; folder; folder = folder->parent)
        if (!test(folder)) return false;
    return true;
}

/// The current layer is always drawn; the layer lists show whether it would be.
bool isCurrentShown(const MO_Layer& layer) {
    // The layer's own flag and its folder's state are asked separately, because asking for the
    // effective visibility of the current layer itself would give what is drawn.
    return !layer.has(LY_INVISIBLE) && (!layer.parent || LY_layer_effectively_visible(layer.parent));
}

// The default layer, number 0, gives null here just as a missing layer does. Callers therefore
// treat null as a layer that hides and restricts nothing.
const MO_Layer* layerOf(const Dag_node* node) {
    const int number = LY_node_layer_number(node);
    return number ? LY_get_layer(number) : nullptr;
}

}  // namespace

// ---- Finding

MO_Layer* LY_get_layer(int number) {
    const LayerTable* table = VO_getLayerData();
    return table ? layer_table_find(*table, number) : nullptr;
}

bool LY_layers_exist() {
    return VO_getLayerData() != nullptr;
}

// Without a table the answer is 0, which is also the number of the default layer. LY_layers_exist
// tells the two cases apart.
int LY_current_layer_number() {
    LayerTable* table = VO_getLayerData();
    return table ? layer_table_creation_layer(*table) : 0;
}

int LY_start_number() {
    const LayerTable* table = VO_getLayerData();
    return table ? layer_table_start_number(*table) : 0;
}

void LY_set_start_number(int number) {
    if (LayerTable* table = VO_getLayerData()) layer_table_set_next_number(*table, number);
}

int LY_layer_count() {
    const LayerTable* table = VO_getLayerData();
    return table ? static_cast<int>(table->count) : 0;
}

MO_Layer* LY_first_layer() {
    const LayerTable* table = VO_getLayerData();
    return table ? layer_table_root(*table) : nullptr;
}

bool LY_current_inside_folder(int folder) {
    return layer_is_below(LY_get_layer(LY_current_layer_number()), LY_get_layer(folder));
}

// ---- Questions and settings

#define STATE(recordForm, numberForm, answer)              \
    bool recordForm(const MO_Layer* layer) {               \
        if (!layer) return false;                          \
        const LayerCacheData is = LY_layer_states(*layer); \
        return answer;                                     \
    }
// The answer is evaluated after the null test, so the expression may read through `layer` freely.
// The form for numbers is already defined inline in the header, which is why numberForm goes
// unused here.
#define FLAG(recordForm, numberForm, answer) \
    bool recordForm(const MO_Layer* layer) { \
        return layer && (answer);            \
    }
// True means that there was a layer to apply the call to, not that the call changed anything. The
// call can use `layer` and `table` by name; not every call needs the table, hence maybe_unused.
#define COMMAND(recordForm, numberForm, call)                    \
    bool recordForm(MO_Layer* layer) {                           \
        if (!layer || !LY_layers_exist()) return false;          \
        [[maybe_unused]] LayerTable& table = *VO_getLayerData(); \
        call;                                                    \
        return true;                                             \
    }
// Works like COMMAND, with `on` as a further name that the call can use.
#define SWITCH(recordForm, numberForm, call)                     \
    bool recordForm(MO_Layer* layer, bool on) {                  \
        if (!layer || !LY_layers_exist()) return false;          \
        [[maybe_unused]] LayerTable& table = *VO_getLayerData(); \
        call;                                                    \
        return true;                                             \
    }
#include "scene/layers/forms.def"

// For a number without a layer the question answers false, so the call goes to
// LY_make_pickable_of, which finds no layer either and changes nothing.
void LY_toggle_pickable(int number) {
    LY_layer_active_of(number) ? LY_make_unpickable_of(number) : LY_make_pickable_of(number);
}

void LY_set_all_snappable(bool on) {
    if (LayerTable* table = VO_getLayerData()) layer_set_snappable_all(*table, on);
}

void LY_set_all_picked(bool on) {
    if (LayerTable* table = VO_getLayerData()) layer_select_all(*table, on);
}

// ---- Names

const char* LY_layer_name(const MO_Layer* layer) {
    return layer_name(layer);
}

const char* LY_layer_name_of(int number) {
    return layer_name(LY_get_layer(number));
}

int LY_find_by_name(const char* name) {
    const LayerTable* table = VO_getLayerData();
    return table && name ? LY_layer_number(layer_table_find_by_name(*table, name)) : LY_NONE;
}

bool LY_set_name_layer(MO_Layer* layer, const char* name) {
    LayerTable* table = VO_getLayerData();
    if (!table || !layer) return false;
    layer_set_name(*table, *layer, name ? name : "");
    return true;
}

bool LY_set_name(int number, const char* name) {
    return LY_set_name_layer(LY_get_layer(number), name);
}

// The result starts as the name itself, so that is what comes back when there is no table to check
// it against. No name is reserved: the caller gets a suggestion.
std::string LY_register_name(const char* name) {
    std::string free = name ? name : "";
    if (const LayerTable* table = VO_getLayerData()) Ar_Suggest_Name(table->names.get(), name, &free);
    return free;
}

std::string LY_format_label(int number) {
    return number ? "#" + std::to_string(number) : "DefaultLayer";
}

// ---- Colour, length, symmetry plane, identifier

const LayerColour* LY_own_custom_color(const MO_Layer* layer) {
    return layer_colour(layer);
}

const LayerColour* LY_custom_color_layer(const MO_Layer* layer) {
    return layer_effective_colour(layer);
}

const LayerColour* LY_custom_color(int number) {
    return layer_effective_colour(LY_get_layer(number));
}

bool LY_set_custom_color(MO_Layer* layer, const LayerColour* colour) {
    LayerTable* table = VO_getLayerData();
    if (!table || !layer) return false;
    layer_set_colour(*table, *layer, colour);
    return true;
}

bool LY_set_custom_color_of(int number, const LayerColour* colour) {
    return LY_set_custom_color(LY_get_layer(number), colour);
}

// A missing layer answers with the usual length of 0.2 rather than an error, so callers can't tell
// it from a layer that has this length.
double LY_real_value(int number) {
    const MO_Layer* layer = LY_get_layer(number);
    return layer ? layer->length : kUsualLength;
}

// Lengths are kept in millimetres and converted on the way out: 0.2 becomes about 0.00787 in
// inches.
float LY_real_value_float(int number, bool inInches) {
    return static_cast<float>(LY_real_value(number) / (inInches ? kMillimetresPerInch : 1));
}

// The value must be in millimetres, since it is stored as it comes and only reading offers inches.
bool LY_set_real_value(float value, int number) {
    MO_Layer* layer = LY_get_layer(number);
    if (layer) layer->length = value;
    return layer != nullptr;
}

// Both output arrays are left untouched when the answer is false.
bool LY_get_symmetry_plane(int number, double origin[3], double normal[3]) {
    const MO_Layer* layer = LY_get_layer(number);
    if (!layer) return false;
    std::copy_n(layer->symmetryPlane.origin, 3, origin);

    const double* stored = layer->symmetryPlane.normal;
    const double length = std::hypot(stored[0], stored[1], stored[2]);
    const LayerPlane usual;
    // The stored normal may have any length: (0, 0, 2) comes out as (0, 0, 1). One of length zero
    // has no direction and can't be divided by its length, so the normal of a fresh LayerPlane
    // takes its place.
    for (int i = 0; i < 3; ++i) normal[i] = length > 0 ? stored[i] / length : usual.normal[i];
    return true;
}

bool LY_set_symmetry_plane(int number, const double origin[3], const double normal[3]) {
    MO_Layer* layer = LY_get_layer(number);
    if (layer) layer_set_symmetry_plane(*layer, origin, normal);
    return layer != nullptr;
}

// The pointer leads into the layer's record, so it mustn't be kept beyond the life of the layer.
const qxOS::Uuid* LY_layer_uuid(int number) {
    const MO_Layer* layer = LY_get_layer(number);
    return layer ? &layer->uuid : nullptr;
}

// ---- Making, moving, deleting

int LY_create(bool makeCurrent) {
    LayerTable* table = VO_getLayerData();
    const int number = table ? layer_table_create_layer(*table) : 0;
    // The test for 0 matters: without it a failed creation would make the default layer current.
    if (number && makeCurrent) layer_table_set_creation_layer(*table, number);
    return number;
}

int LY_create_folder() {
    LayerTable* table = VO_getLayerData();
    return table ? layer_table_create_folder(*table) : 0;
}

bool LY_ensure_layer(int number) {
    LayerTable* table = VO_getLayerData();
    return table && layer_table_get_or_create(*table, number);
}

int LY_delete_layer(MO_Layer* layer) {
    return LY_delete_layer_tree(layer, false);
}

int LY_delete_layer_of(int number) {
    return LY_delete_layer(LY_get_layer(number));
}

int LY_delete_layer_tree(MO_Layer* layer, bool withSubtree) {
    LayerTable* table = VO_getLayerData();
    return table ? layer_table_delete_folder(*table, layer, withSubtree) : 0;
}

void LY_delete_all(bool quiet) {
    if (LayerTable* table = VO_getLayerData()) layer_table_reset(*table, quiet);
}

void LY_set_parent(int folder, int layer) {
    LY_set_parent_layer(LY_get_layer(folder), LY_get_layer(layer));
}
void LY_set_parent_layer(MO_Layer* folder, MO_Layer* layer) {
    if (LayerTable* table = VO_getLayerData()) layer_table_move_under(*table, folder, layer);
}

void LY_place_left_of(int layer, int other) {
    LY_place_left_of_layer(LY_get_layer(layer), LY_get_layer(other));
}
void LY_place_left_of_layer(MO_Layer* layer, MO_Layer* other) {
    if (LayerTable* table = VO_getLayerData()) layer_table_move_before(*table, layer, other);
}

void LY_place_after(int layer, int other) {
    LY_place_after_layer(LY_get_layer(layer), LY_get_layer(other));
}
void LY_place_after_layer(MO_Layer* layer, MO_Layer* other) {
    if (LayerTable* table = VO_getLayerData()) layer_table_move_layer(*table, layer, other);
}

void LY_copy_attributes(const MO_Layer* from, MO_Layer* to) {
    if (from && to) layer_copy_attributes(*from, *to);
}
void LY_copy_attributes_of(int from, int to) {
    LY_copy_attributes(LY_get_layer(from), LY_get_layer(to));
}

// ---- Nodes

int LY_node_layer_number(const Dag_node* node) {
    // The id holds two 16-bit halves. An id of 0x00030007 means layer 7, with 3 in the high word.
    return DAG_get_layer_id(node) & 0xFFFF;
}

int LY_node_layer_high_word(const Dag_node* node) {
    // The shift is done unsigned so that the sign isn't carried along: 0xFFFF0001 gives 65535 and
    // not -1.
    return static_cast<int>(static_cast<uint32_t>(DAG_get_layer_id(node)) >> 16);
}

const char* LY_node_layer_name(const Dag_node* node) {
    return layer_name(layerOf(node));
}

bool LY_node_hidden_by_layer(const Dag_node* node) {
    const MO_Layer* layer = layerOf(node);
    return layer && !LY_layer_effectively_visible(layer);
}

bool LY_node_layer_unpickable(const Dag_node* node) {
    return LY_layer_unpickable(layerOf(node));
}

bool LY_node_layer_reference(const Dag_node* node) {
    return LY_layer_effectively_reference(layerOf(node));
}

// This goes by the number and not through layerOf, so number 0 is looked up like any other.
bool LY_node_layer_playback(const Dag_node* node) {
    return LY_playback_of(LY_node_layer_number(node));
}

bool LY_node_unpickable_unpicked(const Dag_node* node) {
    return LY_node_layer_unpickable(node) && !DAG_is_picked_any(node);
}
// This isn't the opposite of the function above, as both demand that the node isn't picked. Null
// needs its own test because "not unpickable" would otherwise count in its favour.
bool LY_node_pickable_unpicked(const Dag_node* node) {
    return node && !LY_node_layer_unpickable(node) && !DAG_is_picked_any(node);
}

// Both answers come from a single look at the layer's states. Nodes without a layer record get the
// defaults of LayerDrawState, visible and shaded.
LayerDrawState LY_node_draw_state(const Dag_node* node) {
    const MO_Layer* layer = layerOf(node);
    if (!layer) return {};
    const LayerCacheData is = LY_layer_states(*layer);
    return {is.effectivelyVisible, is.drawnShaded()};
}

namespace {

// Types that say nothing about a layer's content give Nothing, which the caller skips.
LayerContent contentKind(const Dag_node* node) {
    switch (DAG_get_type(node)) {
        case DAG_CURVE:
            return LayerContent::Curves;
        case DAG_SURFACE:
        case DAG_SURFACE_WITH_CURVES:
        case DAG_SURFACE_TRIMMED:
            return LayerContent::Surfaces;
        case DAG_POLYSET:
            return LayerContent::Meshes;
        case DAG_SHELL:
            return LayerContent::Shells;
        default:
            return LayerContent::Nothing;
    }
}

}  // namespace

LayerContent LY_layer_content_kind(int number) {
    LayerContent found = LayerContent::Nothing;
    // A first kind is taken as it is and a different one turns the result into Mixed, which then
    // stays. Curve, curve, surface goes Curves, Curves, Mixed.
    const auto add = [&found](LayerContent kind) {
        if (kind == LayerContent::Nothing || kind == found) return;
        found = found == LayerContent::Nothing ? kind : LayerContent::Mixed;
    };

    // Mixed can't change any more, so the walk ends there. Further instances of a node are skipped
    // because they would add no new kind.
    for (DagWalker walk(VO_getWorld(), true); walk.skipNonFirstInstances() && found != LayerContent::Mixed;
         walk.next())
        if (LY_node_layer_number(walk.current()) == number) add(contentKind(walk.current()));
    const auto displayables = sceneAsks.displayablesOn(number, VO_getUniverse());
    if (displayables.constructionEntities) add(LayerContent::ConstructionEntities);
    if (displayables.others) add(LayerContent::Locators);
    return found;
}

// ---- Mirrored copies on the display

namespace {

void markSymmetricLayers(LayerFlag mark, bool on) {
    for (LayerWalker walk(LY_first_layer(), true); walk.notAtEnd(); walk.next())
        if (LY_layer_effectively_symmetric(walk.current()))
            layer_set_symmetry_mark(*walk.current(), mark, on);
}

constexpr char kSuspendedOption[] = "mo_symmetry_display_suspended";

}  // namespace

bool LY_symmetry_display_suspended() {
    const WrapLayersCache* cache = LY_cache();
    return cache && cache->symmetryDisplaySuspended;
}

void LY_symmetry_display_toggle() {
    WrapLayersCache* cache = LY_cache();
    if (!cache) return;
    // The state is flipped first, and the rest goes by the new value. `mark` is fixed once, so
    // that the same flag is set now and cleared at the end.
    const bool suspended = cache->symmetryDisplaySuspended = !cache->symmetryDisplaySuspended;

    const LayerFlag mark = suspended ? LY_SYMMETRY_OFF_MARK : LY_SYMMETRY_ON_MARK;
    // The marks must be in place before the copies come or go and stay until the redraw is done;
    // they hold for this one change and not for the state that follows.
    markSymmetricLayers(mark, true);
    PK_clear_picks();
    suspended ? sceneAsks.removeMirroredCopies() : sceneAsks.makeMirroredCopies();
    redraw_all();
    markSymmetricLayers(mark, false);
    // The option is brought into line with the cache. If it kept its old value, the next
    // LY_symmetry_display_check would find a difference and toggle everything back.
    tuiSetIntegerOption(kSuspendedOption, suspended);
}

// Any value but 0 asks for suspension. Since toggling is the only step, it may run just when the
// wish and the state differ.
bool LY_symmetry_display_check() {
    const bool wished = tuiGetIntegerValue(kSuspendedOption) != 0;
    if (!LY_cache() || wished == LY_symmetry_display_suspended()) return false;
    LY_symmetry_display_toggle();
    return true;
}

void LY_dump_table() {
    if (const LayerTable* table = VO_getLayerData()) layer_table_dump(*table);
}

// Prints the table of the universe given, which needn't be the current one.
void LY_dump_universe(const VO_Universe* universe) {
    if (universe && universe->layers) layer_table_dump(*universe->layers);
}
