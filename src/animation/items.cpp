/*
 * Reaches the fields and relations of an item through the row that describes its kind. Apart from
 * the conversion to whole numbers, the functions look up that row and pass the call on to one of
 * its routines. Where a kind has no row, or leaves an optional routine null, they give a neutral
 * answer, so callers needn't check the kind first.
 */
#include "animation/items.h"

#include <algorithm>
#include <limits>

#include "animation/channels.h"
#include "scene/flags.h"
#include "scene/node.h"

int32_t AI_whole_number(double value) {
    // Converting a double beyond the range of the integer is undefined in C++, so such values and
    // NaN give 0, as do the two limits themselves. Fractions are cut off towards zero: 2.9 gives 2
    // and -2.9 gives -2.
    constexpr std::numeric_limits<int32_t> limits;
    return value > limits.min() && value < limits.max() ? static_cast<int32_t>(value) : 0;
}

const AI_Field* AI_get_field(int32_t kind, int32_t field) {
    const AI_Kind* row = AI_kind(kind);
    if (!row) return nullptr;
    const auto found = std::ranges::find(row->fields, field, &AI_Field::id);
    return found == row->fields.end() ? nullptr : &*found;
}

bool AI_read(const AI_Item& item, int32_t field, double& value) {
    // Unknown fields fail here, so a row's routine is only asked for fields that it lists.
    return item && AI_get_field(item.kind, field) && AI_kind(item.kind)->read(item, field, value);
}

void AI_write(const AI_Item& item, std::span<AI_Value> values) {
    if (const AI_Kind* row = AI_kind(item.kind); row && item && !values.empty()) row->write(item, values);
}

const void* AI_whole_of(const AI_Item& item) {
    const AI_Kind* row = AI_kind(item.kind);
    return row && row->wholeOf ? row->wholeOf(item) : item.record;
}

std::string AI_get_name(const AI_Item& item) {
    const AI_Kind* row = AI_kind(item.kind);
    if (!row) return {};
    std::string name = item ? row->nameOf(item) : std::string();
    return name.empty() ? row->name : name;
}

Dag_node* AI_node_of(const AI_Item& item) {
    const AI_Kind* row = AI_kind(item.kind);
    return row && row->nodeOf && item ? row->nodeOf(item) : nullptr;
}

AI_Shown AI_get_display_state(const AI_Item& item) {
    const AI_Kind* row = AI_kind(item.kind);
    if (!row) return AI_Shown::No;
    if (row->shown) return row->shown(item);
    Dag_node* node = AI_node_of(item);
    // Kinds without `shown` take the state of their node, and count as shown if they have none.
    return node ? AI_get_display_state({ITEM_NODE, node}) : AI_Shown::Yes;
}

bool AI_item_can_be_animated(const AI_Item& item) {
    const AI_Kind* row = AI_kind(item.kind);
    return row && item && (!row->canBeAnimated || row->canBeAnimated(item));
}

bool AI_is_resting(const AI_Item& item) {
    const AI_Kind* row = AI_kind(item.kind);
    // Kinds without `nodeOf` never rest, whereas a null node from that routine means that the item
    // does.
    if (!row || !row->nodeOf) return false;
    const Dag_node* node = row->nodeOf(item);
    return !node || (node->state & DAG_STATE_DELETED);
}

AI_Item AI_walk(const AI_Item& item, AI_Way way) {
    const AI_Kind* row = AI_kind(item.kind);
    return row && row->walk && item ? row->walk(item, way) : AI_Item();
}
