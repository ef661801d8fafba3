/*
 * Remembers what was said of a node and hands it on to the node that takes its place. The
 * constructor fills a detached record with the name, identifier, looks and hung data, and notes
 * layer and neighbours by identifier and sets by name, so that it holds no pointers to nodes that
 * may go. DAG_continue_as gives names to all heirs first, then places in the order given, with
 * groups ahead of their contents. Looks, data, layers and sets follow in reverse order, so that a
 * group comes after what lies in it.
 */
#include "scene/copies/former_node.h"

#include <algorithm>
#include <ranges>
#include <unordered_map>
#include <unordered_set>

#include "application/undo.h"
#include "events/events.h"
#include "scene/asks.h"
#include "scene/contents.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/graph.h"
#include "scene/hanging/hangers.h"
#include "scene/hanging/metadata.h"
#include "scene/hanging/program_data.h"
#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"
#include "scene/look/colour.h"
#include "scene/look/render_info.h"
#include "scene/sets/sets.h"
#include "scene/shapes/geometry.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "scene/symmetry/symmetry_view.h"
#include "system/nesting.h"
#include "universe/universe.h"

using qxOS::Uuid;

void FormerNode::FreeRecord::operator()(Dag_node* node) const {
    // The message goes out while the node is still whole. The node's own memory goes last, because
    // the surface and the hangers are reached through it.
    MSG_send_dag_destroyed(node);
    DAG_free_spline_surface(nullptr, DAG_get_spline_surface(node));
    DAG_free_DagNode(node);
    free_hanger_list(std::exchange(node->hangers, nullptr));
    DAG_free(node);
}

std::unique_ptr<Dag_node, FormerNode::FreeRecord> FormerNode::newRecord(uint32_t type) {
    std::unique_ptr<Dag_node, FreeRecord> made(DAG_alloc());
    made->state |= DAG_STATE_DELETED;  // so whoever counts what wears a shader passes it by
    if (!DAG_type_has_splines(type)) return made;
    Spline_surface* const shape = DAG_new_spline_surface();
    shape->node = made.get();
    made->down = shape;
    made->typeWord = type;
    return made;
}

namespace {

/// Meshes are another kind of thing for those that copy looks.
void copyLooks(const Dag_node* from, Dag_node* to) {
    DAG_copy_display(from, to);
    DAG_copy_colour(from, to);
    // Render info is copied only if at least one of the two is a mesh; for other pairs the display
    // and colour calls above are all that happens.
    if (DAG_get_type(from) != DAG_POLYSET && DAG_get_type(to) != DAG_POLYSET) return;
    if (const AR_ObjectInfo* looks = DAG_get_render_info(const_cast<Dag_node*>(from), false))
        DAG_set_render_info(to, sceneAsks.copyRenderInfo(looks));
}

Uuid nameOf(const Dag_node* node) {
    return node ? node->uuid : Uuid();
}

}  // namespace

// A mesh is recorded as a DAG_SURFACE, so its record can have a spline surface. Parent and
// siblings come from the same MO_symm calls that givePlace compares with later, and a missing one
// becomes an invalid identifier.
FormerNode::FormerNode(const Dag_node* node)
    : record(newRecord(DAG_get_type(node) == DAG_POLYSET ? DAG_SURFACE : DAG_get_type(node))),
      group(nameOf(MO_symm_parent(node))),
      before(nameOf(MO_symm_prev_sibling(node))),
      behind(nameOf(MO_symm_next_sibling(node))) {
    // Both guards last to the end of the constructor, so they cover all the copying into the
    // record.
    const qxHearthBase::Unrecorded unrecorded;
    const nesting::Silence silence;
    record->name = node->name;
    record->uuid = node->uuid;
    copyLooks(node, record.get());
    qxDMD::DagNodeMetadata::copyTo(node, record.get());
    MO_copy_blind_data(node, record.get());
    if (const MO_Layer* its = LY_get_layer(node->layer)) layer = its->uuid;
    for (const Set* set : ST_setsContainingItem(ST_NODE, const_cast<Dag_node*>(node), nullptr))
        sets.push_back(set->name);
}

namespace {

/// They may have changed places: who comes first would take the name that the next one has got as a new node.
void giveNames(std::span<const FormerWithHeir> all) {
    // Example: A and B have swapped names. Both names are wanted, so both heirs are first called
    // "returning", and only then does each get its own. Renaming directly would ask for "A" while
    // the other heir still has it.
    std::unordered_set<std::string> wanted;
    for (const auto& [former, heir] : all)
        if (heir->name != former->record->name) wanted.insert(former->record->name);
    for (const auto& [former, heir] : all)
        if (heir->name != former->record->name && wanted.contains(heir->name))
            DAG_set_name(heir, "returning");
    for (const auto& [former, heir] : all) DAG_set_name(heir, former->record->name.c_str());
}

// Turns the lasting identifier into the number that the layer has now. An invalid identifier, no
// table, or a layer that has gone all give 0, the default layer.
int numberOf(const Uuid& layer) {
    const LayerTable* const table = layer.valid() ? VO_getLayerData() : nullptr;
    if (!table) return 0;
    const auto its = std::ranges::find_if(table->byNumber,
                                          [&](const MO_Layer* each) { return each && each->uuid == layer; });
    return its == table->byNumber.end() ? 0 : (*its)->number;
}

void giveLayer(Dag_node* heir, const Uuid& layer) {
    // A group ignores the remembered layer and takes its own from its children, so these must have
    // theirs by now.
    if (DAG_is_group_type(heir)) return layer_group_from_children(heir);
    const int number = numberOf(layer);
    if (LY_node_layer_number(heir) == number) return;
    layer_assign_node(heir, number);
    MO_symm_assign_layer(heir);
}

void giveSets(Dag_node* heir, const std::vector<std::string>& names) {
    for (const std::string& name : names)
        if (Set* set = ST_findSet(name.c_str()); ST_canHold(set, ST_NODE, heir, nullptr) == ST_ADDED)
            ST_addMembersUndoable(set, {{nullptr, heir, ST_NODE}});
}

/// Those of the scene that stood around them.
std::unordered_map<Uuid, Dag_node*> findNeighbours(std::span<const FormerWithHeir> all) {
    // Collects the identifiers wanted by all formers first, so that one walk of the scene finds
    // them all. Those not met keep a null entry, which givePlace reads as gone.
    std::unordered_map<Uuid, Dag_node*> found;
    for (const auto& [former, heir] : all)
        for (const Uuid& its : {former->group, former->before, former->behind})
            if (its.valid()) found.emplace(its, nullptr);
    const auto look = [&](Dag_node* node) {
        if (const auto its = found.find(node->uuid); its != found.end()) its->second = node;
    };
    DAG_for_each_below(VO_getWorld(), look);
    DAG_for_each_behind(VO_getWorld(), look);
    return found;
}

void givePlace(const FormerNode& former, Dag_node* heir, std::unordered_map<Uuid, Dag_node*>& nodes,
               const std::unordered_set<const Dag_node*>& made) {
    // Looking up an invalid or unknown identifier here adds a null entry, so "top level" and
    // "gone" both give null; the next line tells them apart by valid().
    Dag_node *const group = nodes[former.group], *const now = MO_symm_parent(heir);
    if (!group && (former.group.valid() || now)) return;  // it has gone, or there is one now
    if (group != now && made.contains(group) && made.contains(now)) return;
    const auto isBeside = [&](const Dag_node* node) { return node && MO_symm_parent(node) == group; };
    Dag_node *const before = nodes[former.before], *const behind = nodes[former.behind];
    // The neighbour in front is preferred, and the one behind is the second choice. Either counts
    // only if it still lies in the remembered group; otherwise the heir just goes into that group,
    // if it isn't there already.
    if (isBeside(before)) {
        if (MO_symm_prev_sibling(heir) != before) DAG_group_node_beside(before, heir, true);
    } else if (isBeside(behind)) {
        if (MO_symm_next_sibling(heir) == behind) return;
        // Nodes are put after another one, so to stand before `behind` the heir goes after whoever
        // precedes it. If nobody does, it is grouped directly.
        if (Dag_node* const previous = DAG_get_prev(MO_symm_place(behind)))
            DAG_group_node_beside(previous, heir, true);
        else
            DAG_group_general(group, heir, true, false);
    } else if (group && now != group) {
        DAG_group_general(group, heir, true, true);
    }
}

}  // namespace

void DAG_continue_as(std::span<const FormerWithHeir> all, const std::unordered_set<const Dag_node*>& made) {
    if (all.empty()) return;
    giveNames(all);
    auto nodes = findNeighbours(all);
    for (const auto& [former, heir] : all) {
        givePlace(*former, heir, nodes, made);
        // Example: A and B stood side by side and both are replaced. Once A's heir is placed, A's
        // identifier leads to that heir, and B's heir is put beside it.
        nodes[former->record->uuid] = heir;  // the next one may have stood beside it
    }
    // Groups go by the layers of what lies in them.
    for (const auto& [former, heir] : all | std::views::reverse) {
        former->record->layer = heir->layer;  // by its number there may be another one by now
        copyLooks(former->record.get(), heir);
        qxDMD::DagNodeMetadata::copyTo(former->record.get(), heir);
        MO_copy_blind_data(former->record.get(), heir);
        giveLayer(heir, former->layer);
        giveSets(heir, former->sets);
    }
}
