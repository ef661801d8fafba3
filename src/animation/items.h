// What can be animated: items of some kinds, each with numbered fields that hold one number. A kind is described once, by
// its row, and channels, expressions, programs and files reach its fields through that alone.
#pragma once
#include <cstdint>
#include <span>
#include <string>

#include "scene/item_kinds.h"

struct Dag_node;

struct AI_Item {
    int32_t kind = ITEM_NONE;
    void* record = nullptr;
    bool operator==(const AI_Item&) const = default;
    explicit operator bool() const { return record != nullptr; }
};

enum class AI_Type : uint8_t { Float, Double, Int };

struct AI_Field {
    int32_t id;
    const char* name;   ///< as expressions write it too, with '_' for blanks
    const char* label;  ///< of the group that it begins, or empty
    AI_Type type;
    uint8_t place = 0;         ///< 0 alone, 1 and 2 in a pair, 3 to 5 in a triple
    bool isOnAtFirst = false;  ///< in parameter controls
};

/// What a field holds, or is to hold.
struct AI_Value {
    AI_Item item;
    int32_t field;
    double value;
};

enum class AI_Shown : uint8_t { Yes, No, Animated };

enum class AI_Way : uint8_t { Up, Down, Previous, Next, PreviousInstance, NextInstance };

/// One kind of item. Null routines: the kind has nothing of the sort.
struct AI_Kind {
    int32_t kind;
    const char* name;
    std::span<const AI_Field> fields;

    bool (*read)(const AI_Item& item, int32_t field, double& value);
    /// Several fields at once cost as much as one, and so do those of all parts of one whole: each value names its item. They
    /// answer what the items made of them.
    void (*write)(const AI_Item& item, std::span<AI_Value> values);
    /// What its parts are written with, such as a curve for its vertices. Null: each item by itself.
    const void* (*wholeOf)(const AI_Item& item) = nullptr;
    /// The node that it belongs to. An item rests while it has none, or one that is out of the scene.
    Dag_node* (*nodeOf)(const AI_Item& item);
    std::string (*nameOf)(const AI_Item& item);  ///< empty without one
    bool (*setName)(const AI_Item& item, const char* name) = nullptr;
    bool (*canBeAnimated)(const AI_Item& item) = nullptr;
    AI_Shown (*shown)(const AI_Item& item) = nullptr;  ///< null: as its node
    AI_Item (*walk)(const AI_Item& item, AI_Way way) = nullptr;
};

/// Null for kinds that can't be animated.
const AI_Kind* AI_kind(int32_t kind);

/// Values of whole numbers and switches, whatever a curve made of them.
int32_t AI_whole_number(double value);

const AI_Field* AI_get_field(int32_t kind, int32_t field);
bool AI_read(const AI_Item& item, int32_t field, double& value);
/// All of the item, or of the whole that it is a part of.
void AI_write(const AI_Item& item, std::span<AI_Value> values);
/// The item itself, unless it is written with others.
const void* AI_whole_of(const AI_Item& item);
/// The name of the item, or of its kind.
std::string AI_get_name(const AI_Item& item);
Dag_node* AI_node_of(const AI_Item& item);
AI_Shown AI_get_display_state(const AI_Item& item);
bool AI_item_can_be_animated(const AI_Item& item);
/// It was deleted, and undo can bring it back. Its animation waits for it.
bool AI_is_resting(const AI_Item& item);
AI_Item AI_walk(const AI_Item& item, AI_Way way);
