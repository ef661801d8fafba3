// Categories: named groups of layers that are shown and hidden together. A folder that is in one stands for all that lies in it.
//
// Three of them lead the list and find their layers themselves: "Uncategorized Layers", those that are in none of the user's;
// "Reference Layers"; and "Selected Layers".
//
// Where no category is named, those of the current universe are meant. None of this can be undone.
#pragma once
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "scene/layers/table.h"

struct CategoryList;

struct MO_Category {
    CategoryList& home;
    std::string name = {};
    std::string description = {};
    bool on = true;  ///< its layers are shown
    bool picked = true;
    qxOS::Uuid uuid = {};  ///< none unless somebody set it
    std::optional<LayerColour> colour = {};
    std::set<int32_t> added = {};  ///< by number, as they came. Ask MO_category_members.

    std::list<MO_Category>::iterator place = {};
};

/// What a universe keeps.
struct CategoryList {
    CategoryList();
    ~CategoryList();
    /// An empty category without a name.
    MO_Category& insert(std::list<MO_Category>::iterator before);

    std::list<MO_Category> all;
    std::unique_ptr<NameSpace> names;
    std::unordered_multimap<int32_t, MO_Category*> holders;  ///< the user's that a layer was added to
    std::optional<std::map<int32_t, bool>>
        deferred;  ///< what is to be shown and hidden, while that has to wait
};

// ---- The list

MO_Category* MO_first_category();
MO_Category* MO_next_category(const MO_Category* category);
MO_Category* MO_category_find_by_name(std::string_view name);
/// One of the three that find their layers themselves.
bool MO_category_is_builtin(const MO_Category* category);
bool MO_category_name_is_builtin(std::string_view name);
/// Makes those of the three that are missing.
void MO_categories_ensure_builtins();

/// Null when the name is refused.
MO_Category* MO_category_new(const char* name, bool prepend = false);
/// With the same layers, under a name of its own.
MO_Category* MO_category_duplicate(const MO_Category* category);
void MO_category_delete(MO_Category* category);
void MO_delete_own_categories();  ///< all that users have made

/// Up to 256 characters; null stands for "Category". A name that is taken gets a number.
bool MO_category_set_name(MO_Category* category, const char* name);
/// Up to 80 characters.
bool MO_category_set_description(MO_Category* category, const char* text);

// ---- Layers, by their numbers

/// Without what lies in a folder that is one of them.
std::vector<int> MO_category_members(const MO_Category* category);
std::vector<int> MO_category_expanded_members(const MO_Category* category);
/// Whether the category holds the layer, alone or with a folder.
bool MO_category_has_member(const MO_Category* category, int layer);
/// The user's categories that hold the layer.
std::vector<MO_Category*> MO_categories_of_layer(int layer);

/// False for the three, for the default layer and for a layer that is there already.
bool MO_category_add_member(MO_Category* category, int layer);
/// False also for a layer that the category holds only with a folder around it.
bool MO_category_remove_member(MO_Category* category, int layer);
void MO_category_set_members(MO_Category* category, const std::vector<int>& layers);
/// The number is about to be given to another layer.
void MO_categories_forget_layer(int layer);

// ---- Showing and picking

/// Shows or hides its layers. One that another category of the user's still shows stays.
void MO_category_set_on(MO_Category* category, bool on);
/// Null switches all off.
void MO_categories_show(MO_Category* category);
/// Those of the user's categories that hold the layer decide: one that is on is enough. Without any, the uncategorized layers do.
bool MO_layer_visible_by_categories(int layer);

/// From here on layers are neither shown nor hidden, but all at once by the second call.
void MO_categories_defer_visibility();
void MO_categories_apply_deferred_visibility();

void MO_category_set_picked(MO_Category* category, bool on);  ///< null: all
MO_Category* MO_first_picked_category();
void MO_category_pick_layers(const MO_Category* category, bool on);

/// The user wants pasted scenes to bring their categories along.
bool MO_paste_in_categories();
