// The layers of a universe: a tree of layers and folders, each with a number by which nodes refer to it, and the
// current layer, where new objects go. This is the table itself; scene/layers/layers.h asks and changes that of the
// current universe. Changes are announced unless the table is loading, and can be undone, except which layers are selected.
#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/uuid.h"

struct NameSpace;

/// No layer. Layers are numbered from 1 up to the number before; 0 is the default layer.
inline constexpr int LY_NONE = 65535;

enum LayerFlag : uint32_t {
    LY_ACTIVE = 0x1,        ///< can be picked
    LY_CONSTRUCTION = 0x2,  ///< the current layer
    LY_INVISIBLE = 0x4,
    LY_SYMMETRY_OFF_MARK = 0x8,  ///< its mirrored copies are being removed
    LY_SNAPPABLE = 0x10,         ///< not picked but snapped to: with LY_ACTIVE clear, a reference layer
    LY_SELECTED = 0x80,
    LY_ANIMATABLE = 0x100,
    LY_SHOW_IN_LAYERS_BAR = 0x200,
    LY_SYMMETRIC = 0x1000,
    LY_HAS_CUSTOM_COLOR = 0x2000,
    LY_FOLDER = 0x4000,
    LY_SYMMETRY_ON_MARK = 0x8000,  ///< its mirrored copies are being made
};

using LayerColour = std::array<uint8_t, 4>;

struct LayerPlane {
    double origin[3] = {0, 0, 0};
    double normal[3] = {0, 1, 0};  ///< of any length
};

struct MO_Layer {
    std::string name;  ///< empty for the default layer
    uint32_t flags = 0;
    int32_t number = LY_NONE;
    LayerPlane symmetryPlane;
    double length = 0;  ///< millimetres
    LayerColour colour{};
    qxOS::Uuid uuid;  ///< none for the default layer

    MO_Layer* next = nullptr;
    MO_Layer* prev = nullptr;
    MO_Layer* parent = nullptr;  ///< the folder; null at the top level
    MO_Layer* firstChild = nullptr;
    /// Of the layer that was last in this folder when one came in, and close to the end still. The default layer keeps that
    /// of the top level.
    int32_t lately = 0;
    bool hasStrays = false;  ///< nodes were put on it outside of any undo step

    bool has(uint32_t flag) const { return flags & flag; }
    void put(uint32_t flag, bool on) { flags = on ? flags | flag : flags & ~flag; }
};

/// Owns the tree below `root`.
struct LayerTable {
    LayerTable();
    ~LayerTable();
    LayerTable(const LayerTable&) = delete;
    LayerTable& operator=(const LayerTable&) = delete;

    MO_Layer* root = nullptr;  ///< the default layer, always first at the top level
    uint32_t count = 0;        ///< layers and folders, without the default layer
    int32_t creationLayer = 0;
    int32_t nextNumber = 0;  ///< of the next new layer; LY_NONE when none is free
    bool loading = false;    ///< being read or rebuilt: nothing is announced or cached
    bool initialized = false;
    std::unique_ptr<NameSpace> names;

    std::vector<MO_Layer*> byNumber;  ///< ends with the highest number in use
    std::unordered_map<std::string, MO_Layer*> byName;
};

// ---- Making tables

/// Gives a new table its default layer, which becomes the current one.
void layer_table_init_default(LayerTable& table);
/// A table around a tree of records, which it owns from then on.
std::unique_ptr<LayerTable> layer_table_alloc(MO_Layer* root);

/// The symmetry plane of new layers, for the whole process.
void layer_set_default_plane(const double origin[3], const double normal[3]);
/// Gives the default layer that plane again.
void layer_table_reset_default_plane(LayerTable& table);

/// Set once the reader of scene files has prepared itself; asked when objects are pasted.
void layer_set_reader_flag(int flag);
int layer_reader_flag();

// ---- Finding

/// True for the numbers that layers other than the default layer can have.
constexpr bool layer_table_valid_number(int number) {
    return number >= 1 && number < LY_NONE;
}
inline MO_Layer* layer_table_root(const LayerTable& table) {
    return table.root;
}
inline MO_Layer* layer_table_find(const LayerTable& table, int number) {
    return static_cast<size_t>(number) < table.byNumber.size() ? table.byNumber[number] : nullptr;
}
/// The layer with exactly this name.
MO_Layer* layer_table_find_by_name(const LayerTable& table, std::string_view name);
/// As the user reads it: the default layer is called "DefaultLayer". Null for null and for a record without a name.
const char* layer_name(const MO_Layer* layer);

/// `layer` lies inside the folder, at any depth.
bool layer_is_below(const MO_Layer* layer, const MO_Layer* folder);
/// The order of the layer lists. A folder and what lies in it come neither before nor after each other here ...
bool layer_comes_before(const MO_Layer* a, const MO_Layer* b);
/// ... but both after each other here.
bool layer_comes_after(const MO_Layer* a, const MO_Layer* b);

// ---- Numbers

inline int layer_table_start_number(const LayerTable& table) {
    return table.nextNumber;
}
/// Moves on to the next free number and answers it.
int layer_table_next_number(LayerTable& table);
/// Refused (0) while the number that stands is taken.
int layer_table_set_next_number(LayerTable& table, int number);
inline int layer_table_highest_number(const LayerTable& table) {
    return static_cast<int>(table.byNumber.size()) - 1;
}

// ---- Making and deleting layers

/// The new number; 0 when there is none left.
int layer_table_create_layer(LayerTable& table);
int layer_table_create_folder(LayerTable& table);
MO_Layer* layer_table_get_or_create(LayerTable& table, int number);

/// What is on the layer moves to the default layer, and what lies in a deleted folder moves up. Answers the number
/// that has become free, LY_NONE when there was no such layer.
int layer_table_delete_layer(LayerTable& table, int number);
/// Answers how many layers were deleted.
int layer_table_delete_folder(LayerTable& table, MO_Layer* folder, bool withContents);
/// Leaves the default layer only.
void layer_table_reset(LayerTable& table, bool quiet);

// ---- Moving. What isn't possible changes nothing: moves of the default layer, into a layer that is no folder, or
// into the moved layer itself.

/// To the end of the folder. Null and the default layer stand for the top level.
void layer_table_move_under(LayerTable& table, MO_Layer* folder, MO_Layer* layer);
void layer_table_move_layer(LayerTable& table, MO_Layer* layer, MO_Layer* after);
void layer_table_move_before(LayerTable& table, MO_Layer* layer, MO_Layer* before);
/// For readers that build the tree themselves: out of the tree, and in again at the end of the top level.
void layer_unlink(MO_Layer* layer);
void layer_table_insert_top(LayerTable& table, MO_Layer* layer);

// ---- The current layer

int layer_table_creation_layer(LayerTable& table);
/// Makes a missing layer. Folders are refused.
void layer_table_set_creation_layer(LayerTable& table, int number);

// ---- Attributes. Those that the user sets leave the default layer alone, except its symmetry.

/// Hidden by itself, its folders aside. The current layer and the default layer never are.
bool layer_is_invisible(const MO_Layer* layer);
/// The colour of the outermost folder that has one, else the layer's own; null when none has.
const LayerColour* layer_effective_colour(const MO_Layer* layer);
const LayerColour* layer_colour(const MO_Layer* layer);

void layer_set_pickable(LayerTable& table, MO_Layer& layer, bool on);
void layer_set_snappable(LayerTable& table, MO_Layer& layer, bool on);
/// On: everything can be snapped to and nothing picked. Off: the other way round.
void layer_set_snappable_all(LayerTable& table, bool on);
/// A current layer that is hidden hands over to the default layer.
void layer_set_invisible(LayerTable& table, MO_Layer& layer);
void layer_set_visible(LayerTable& table, MO_Layer& layer);
void layer_make_visible_with_parents(LayerTable& table, MO_Layer& layer);
void layer_set_symmetric(LayerTable& table, MO_Layer& layer, bool on);
/// Changes a mark on the layer and, in a folder, on every symmetric layer inside.
void layer_set_symmetry_mark(MO_Layer& layer, LayerFlag mark, bool on);
void layer_set_symmetry_plane(MO_Layer& layer, const double origin[3], const double normal[3]);
void layer_set_selected(LayerTable& table, MO_Layer& layer, bool on);
void layer_select_all(LayerTable& table, bool on);
void layer_set_animatable(LayerTable& table, MO_Layer& layer, bool on);
void layer_set_visible_in_layer_bar(LayerTable& table, MO_Layer& layer, bool on);
/// Null takes the colour away.
void layer_set_colour(LayerTable& table, MO_Layer& layer, const LayerColour* colour);
/// Spaces around the name go, an empty one becomes the default name, and a taken one is made unique.
void layer_set_name(LayerTable& table, MO_Layer& layer, std::string_view name);
/// Everything but name, number, identifier and place. The target stays current if it was.
void layer_copy_attributes(const MO_Layer& from, MO_Layer& to);

/// Reports every layer, for debugging.
void layer_table_dump(const LayerTable& table);
void layer_table_dump_flags(const LayerTable& table);
