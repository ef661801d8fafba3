// The layers of the current universe, for everyone outside this folder. Most operations come in two forms, for a
// layer's record and for its number; forms.def lists them. Without a universe, for null and for numbers without a
// layer they answer false, null or LY_NONE and change nothing.
#pragma once
#include <string>

#include "scene/layers/table.h"

struct Dag_node;
struct VO_Universe;

// ---- Finding

MO_Layer* LY_get_layer(int number);
bool LY_layers_exist();
inline bool LY_exists(int number) {
    return LY_get_layer(number) != nullptr;
}
constexpr bool LY_is_valid_number(int number) {
    return layer_table_valid_number(number);
}
inline int LY_layer_number(const MO_Layer* layer) {
    return layer ? layer->number : LY_NONE;
}
inline bool LY_is_default_layer(const MO_Layer* layer) {
    return layer && layer->number == 0;
}

/// New objects go to this layer; 0 is the default layer.
int LY_current_layer_number();
/// The number that the next new layer gets.
int LY_start_number();
void LY_set_start_number(int number);
int LY_layer_count();

// ---- The tree

MO_Layer* LY_first_layer();
inline MO_Layer* LY_next_sibling(const MO_Layer* layer) {
    return layer ? layer->next : nullptr;
}
inline MO_Layer* LY_prev_sibling(const MO_Layer* layer) {
    return layer ? layer->prev : nullptr;
}
inline MO_Layer* LY_parent_folder(const MO_Layer* layer) {
    return layer ? layer->parent : nullptr;
}
inline MO_Layer* LY_first_child(const MO_Layer* layer) {
    return layer ? layer->firstChild : nullptr;
}
inline MO_Layer* LY_parent_folder_of(int number) {
    return LY_parent_folder(LY_get_layer(number));
}
inline MO_Layer* LY_first_child_of(int number) {
    return LY_first_child(LY_get_layer(number));
}
inline int LY_next_layer_number(int number) {
    return LY_layer_number(LY_next_sibling(LY_get_layer(number)));
}
inline int LY_prev_layer_number(int number) {
    return LY_layer_number(LY_prev_sibling(LY_get_layer(number)));
}
/// The layer lies inside the folder, at any depth.
inline bool LY_is_below(const MO_Layer* layer, const MO_Layer* folder) {
    return layer_is_below(layer, folder);
}
inline bool LY_is_below_of(int layer, int folder) {
    return layer_is_below(LY_get_layer(layer), LY_get_layer(folder));
}
bool LY_current_inside_folder(int folder);

// ---- Questions and settings

#define STATE(recordForm, numberForm, answer) FLAG(recordForm, numberForm, answer)
#define FLAG(recordForm, numberForm, answer)     \
    bool recordForm(const MO_Layer* layer);      \
    inline bool numberForm(int number) {         \
        return recordForm(LY_get_layer(number)); \
    }
#define COMMAND(recordForm, numberForm, call)    \
    bool recordForm(MO_Layer* layer);            \
    inline bool numberForm(int number) {         \
        return recordForm(LY_get_layer(number)); \
    }
#define SWITCH(recordForm, numberForm, call)         \
    bool recordForm(MO_Layer* layer, bool on);       \
    inline bool numberForm(int number, bool on) {    \
        return recordForm(LY_get_layer(number), on); \
    }
#include "scene/layers/forms.def"

void LY_toggle_pickable(int number);
void LY_set_all_snappable(bool on);
void LY_set_all_picked(bool on);

// ---- Names

const char* LY_layer_name(const MO_Layer* layer);
const char* LY_layer_name_of(int number);
/// 65535 when no layer has exactly this name.
int LY_find_by_name(const char* name);
bool LY_set_name_layer(MO_Layer* layer, const char* name);
bool LY_set_name(int number, const char* name);
/// What the name would become if a layer took it now.
std::string LY_register_name(const char* name);
/// "#7", for lists that have no room for names.
std::string LY_format_label(int number);

// ---- Colour, length, symmetry plane, identifier

const LayerColour* LY_own_custom_color(const MO_Layer* layer);
/// The colour shown: that of the outermost folder with one, else the layer's own.
const LayerColour* LY_custom_color_layer(const MO_Layer* layer);
const LayerColour* LY_custom_color(int number);
/// Null takes the colour away.
bool LY_set_custom_color(MO_Layer* layer, const LayerColour* colour);
bool LY_set_custom_color_of(int number, const LayerColour* colour);

double LY_real_value(int number);
float LY_real_value_float(int number, bool inInches);
bool LY_set_real_value(float value, int number);

/// The normal comes at unit length.
bool LY_get_symmetry_plane(int number, double origin[3], double normal[3]);
bool LY_set_symmetry_plane(int number, const double origin[3], const double normal[3]);
const qxOS::Uuid* LY_layer_uuid(int number);

// ---- Making, moving, deleting

/// The new number, 0 when there is none left.
int LY_create(bool makeCurrent);
int LY_create_folder();
/// Makes the layer when it is missing; false for numbers that no layer can have.
bool LY_ensure_layer(int number);
/// These answer how many layers were deleted. The layers in a folder deleted alone move up.
int LY_delete_layer(MO_Layer* layer);
int LY_delete_layer_of(int number);
int LY_delete_layer_tree(MO_Layer* layer, bool withSubtree);
/// `quiet` announces nothing.
void LY_delete_all(bool quiet);

/// To the end of the folder; with 0 or null, of the top level.
void LY_set_parent(int folder, int layer);
void LY_set_parent_layer(MO_Layer* folder, MO_Layer* layer);
void LY_place_left_of(int layer, int other);
void LY_place_left_of_layer(MO_Layer* layer, MO_Layer* other);
void LY_place_after(int layer, int other);
void LY_place_after_layer(MO_Layer* layer, MO_Layer* other);
void LY_copy_attributes(const MO_Layer* from, MO_Layer* to);
void LY_copy_attributes_of(int from, int to);

// ---- What their layers do to nodes. A node whose layer is gone counts as on the default layer.

int LY_node_layer_number(const Dag_node* node);
int LY_node_layer_high_word(const Dag_node* node);
/// Null on the default layer.
const char* LY_node_layer_name(const Dag_node* node);
bool LY_node_hidden_by_layer(const Dag_node* node);
bool LY_node_layer_unpickable(const Dag_node* node);
bool LY_node_layer_reference(const Dag_node* node);
// Of what isn't picked yet
bool LY_node_unpickable_unpicked(const Dag_node* node);
bool LY_node_pickable_unpicked(const Dag_node* node);
bool LY_node_layer_playback(const Dag_node* node);

struct LayerDrawState {
    bool visible = true;
    bool shaded = true;
};
LayerDrawState LY_node_draw_state(const Dag_node* node);

enum class LayerContent {
    Curves = 0,
    Surfaces = 1,
    Meshes = 2,
    ConstructionEntities = 3,
    Locators = 4,
    Mixed = 6,
    Nothing = 7,
    Shells = 8
};
LayerContent LY_layer_content_kind(int number);

// ---- Mirrored copies of everything on symmetric layers can be taken off the display for a while.

bool LY_symmetry_display_suspended();
void LY_symmetry_display_toggle();
/// Follows the option; true when that changed something.
bool LY_symmetry_display_check();

void LY_dump_table();
void LY_dump_universe(const VO_Universe* universe);
