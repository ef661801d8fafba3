// Nodes of the scene graph: where they stand, and whether they are shown.
#include "animation/channels.h"
#include "animation/kinds/kinds.h"
#include "commands/history.h"
#include "events/events.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/layers/layers.h"
#include "scene/look/display_modes.h"
#include "scene/places/transform.h"
#include "scene/symmetry/symmetry_view.h"

namespace {

// Fields 0 to 8 are split into triples by their numbers, so the visibility has to stay outside of
// them.
constexpr int32_t kVisibility = 9;
constexpr AI_Field kFields[] = {
    {0, "X Translate", "Translate XYZ", AI_Type::Double, 3, true},
    {1, "Y Translate", "", AI_Type::Double, 4, true},
    {2, "Z Translate", "", AI_Type::Double, 5, true},
    {3, "X Rotate", "Rotate XYZ", AI_Type::Double, 3, true},
    {4, "Y Rotate", "", AI_Type::Double, 4, true},
    {5, "Z Rotate", "", AI_Type::Double, 5, true},
    {6, "X Scale", "Scale XYZ", AI_Type::Double, 3, true},
    {7, "Y Scale", "", AI_Type::Double, 4, true},
    {8, "Z Scale", "", AI_Type::Double, 5, true},
    {kVisibility, "Visibility", "", AI_Type::Double},
};

Dag_node* nodeOf(const AI_Item& item) {
    return static_cast<Dag_node*>(item.record);
}

// In the order of the table, three fields each: field 5 gives 5 / 3 = 1 and 5 % 3 = 2, the z of
// the rotation.
constexpr double (DagTransform::*kTriples[])[3] = {&DagTransform::translation, &DagTransform::rotation,
                                                   &DagTransform::scale};

bool read(const AI_Item& item, int32_t field, double& value) {
    const Dag_node* node = nodeOf(item);
    value = field == kVisibility ? !DAG_get_disp_invisible(node)
                                 : (DAG_transform_ptr(node)->*kTriples[field / 3])[field % 3];
    return true;
}

void write(const AI_Item& item, std::span<AI_Value> values) {
    Dag_node* node = nodeOf(item);
    // All values go into one copy that is set once at the end: what isn't among them stays as it
    // was, and one message covers the whole move.
    DagTransform transform = DAG_transform_get(node);
    bool isMoved = false;
    for (const AI_Value& each : values) {
        // This takes effect at once, and 0.5 already shows the node.
        if (each.field == kVisibility)
            each.value < 0.5 ? DU_hide_node(node) : DU_show_node(node);
        else
            isMoved = true, (transform.*kTriples[each.field / 3])[each.field % 3] = each.value;
    }
    // With visibility alone, the transform isn't set and no message goes out from here.
    if (!isMoved) return;
    DAG_transform_set(node, transform);
    MSG_send_dag_modified(node);
}

std::string nameOf(const AI_Item& item) {
    return nodeOf(item)->name;
}

bool setName(const AI_Item& item, const char* name) {
    DAG_set_name(nodeOf(item), name);
    return true;
}

bool hasAnimatedVisibility(Dag_node* node) {
    const Aa_Channel* channel = AI_find_channel_for_field({ITEM_NODE, node}, kVisibility);
    // A resting channel counts as none, and the present state decides.
    return channel && !Aa_channel_is_resting(channel);
}

/// A group is shown by any of its instances.
AI_Shown shown(const AI_Item& item) {
    const auto isHidden = [](const Dag_node* node) {
        return DAG_get_disp_invisible(node) || !LY_layer_shown_of(node->layer);
    };
    Dag_node* node = nodeOf(item);
    // The node is asked for itself alone, and from its parent on each level is asked for its
    // instances. The lowest level that settles it gives the answer: a hidden node is No even in a
    // group whose visibility is animated.
    if (hasAnimatedVisibility(node)) return AI_Shown::Animated;
    if (isHidden(node)) return AI_Shown::No;
    while ((node = MO_symm_parent(node))) {
        bool isSeen = false;
        for (Dag_node* instance = node; instance; instance = DAG_get_next_instance(instance)) {
            if (hasAnimatedVisibility(instance)) return AI_Shown::Animated;
            // The loop goes on after a visible instance, because a later one may be animated, and
            // that counts more.
            isSeen = isSeen || !isHidden(instance);
        }
        if (!isSeen) return AI_Shown::No;
    }
    return AI_Shown::Yes;
}

/// A curve network puts its surface back where its curves are.
bool canBeAnimated(const AI_Item& item) {
    constexpr int kCurveNetwork = 51;
    // Where there is no curve network at all, the search from the node on is spared.
    return !MO_cmd_find_by_type(kCurveNetwork) ||
           !MO_cmd_user_below(nodeOf(item), NodeUse::Made,
                              [](const MO_Command& command) { return command.row.number == kCurveNetwork; });
}

AI_Item walk(const AI_Item& item, AI_Way way) {
    Dag_node* node = nodeOf(item);
    // Stays null where there is no neighbour, and that becomes an empty item at the end. Up is the
    // same step by which shown() climbs, so both see the same parents.
    Dag_node* found = nullptr;
    switch (way) {
        case AI_Way::Up:
            found = MO_symm_parent(node);
            break;
        case AI_Way::Down:
            found = MO_symm_first_child(node);
            break;
        case AI_Way::Previous:
            found = MO_symm_prev_sibling(node);
            break;
        case AI_Way::Next:
            found = MO_symm_next_sibling(node);
            break;
        case AI_Way::PreviousInstance:
            found = DAG_get_prev_instance(node);
            break;
        case AI_Way::NextInstance:
            found = DAG_get_next_instance(node);
            break;
    }
    return found ? AI_Item{ITEM_NODE, found} : AI_Item();
}

}  // namespace

// Here nodeOf is the record of the item itself. Walks up from a camera or an image plane arrive in
// this row.
constinit const AI_Kind AI_nodes = {
    .kind = ITEM_NODE,
    .name = "Dag Node",
    .fields = kFields,
    .read = read,
    .write = write,
    .nodeOf = nodeOf,
    .nameOf = nameOf,
    .setName = setName,
    .canBeAnimated = canBeAnimated,
    .shown = shown,
    .walk = walk,
};
