#include "scene/node.h"

#include "application/undo.h"
#include "base/os/memory.h"
#include "base/signals.h"
#include "events/asks.h"
#include "events/events.h"
#include "scene/flags.h"
#include "scene/places/matrices.h"
#include "universe/universe.h"

Dag_node::Dag_node() = default;
Dag_node::~Dag_node() = default;

namespace {

template <class Node>
Node* lastAlong(Node* node, Dag_node* Dag_node::*link) {
    if (node)
        while (node->*link) node = node->*link;
    return node;
}

/// The instances of a node can be many. Whoever asks for an end of their row again begins where it was found: nobody else has
/// what they share.
template <Dag_node* Dag_node::*link>
Dag_node* endOfInstances(Dag_node* node) {
    thread_local struct {
        Dag_node* end = nullptr;
        uint64_t freed = 0;
    } lately;
    if (!node || !(node->*link)) return node;
    const uint64_t freed = DAG_get_freed_count();
    const bool isKnown = lately.end && lately.freed == freed && node->down && lately.end->down == node->down;
    lately = {lastAlong(isKnown ? lately.end : node, link), freed};
    return lately.end;
}

/// Where a group's children can be added without a walk. Raw writes of links make it unknown.
void forgetLastChild(Dag_node* group) {
    if (group) group->lastChild = nullptr;
}

}  // namespace

// ---- Links

Dag_node* DAG_get_first_instance(Dag_node* node) {
    return endOfInstances<&Dag_node::prevInstance>(node);
}
Dag_node* DAG_get_last_instance(Dag_node* node) {
    return endOfInstances<&Dag_node::nextInstance>(node);
}
Dag_node* DAG_get_first_sibling(Dag_node* node) {
    Dag_node* first = DAG_get_first_child(DAG_get_parent(node));
    return first ? first : lastAlong(node, &Dag_node::prev);
}
Dag_node* DAG_get_last_sibling(Dag_node* node) {
    Dag_node* last = DAG_get_last_child(DAG_get_parent(node));
    return last ? last : lastAlong(node, &Dag_node::next);
}
Dag_node* DAG_get_root(Dag_node* node) {
    return lastAlong(node, &Dag_node::parent);
}

Dag_node* DAG_get_last_child(const Dag_node* node) {
    Dag_node* child = DAG_get_first_child(node);
    if (!child) return nullptr;
    Dag_node* keeper = child->parent;  // the first instance, whichever was asked
    if (!keeper) return lastAlong(child, &Dag_node::next);
    if (!keeper->lastChild) keeper->lastChild = lastAlong(child, &Dag_node::next);
    return keeper->lastChild;
}

Dag_node* DAG_get_next_skip_instances(const Dag_node* node) {
    Dag_node* next = DAG_get_next(node);
    while (next && next->prevInstance) next = next->next;
    return next;
}

uint32_t DAG_get_sibling_index(const Dag_node* node) {
    if (!node) return DAG_NOWHERE;
    uint32_t index = 0;
    while ((node = node->prev)) ++index;
    return index;
}

uint32_t DAG_get_depth(const Dag_node* node) {
    if (!node) return DAG_NOWHERE;
    uint32_t depth = 0;
    while ((node = node->parent)) ++depth;
    return depth;
}

uint32_t DAG_count_children(const Dag_node* group) {
    uint32_t count = 0;
    for (const Dag_node* child = DAG_get_first_child(group); child; child = child->next) ++count;
    return count;
}

bool DAG_is_hidden_by_ancestor(const Dag_node* node) {
    if (DAG_get_disp_invisible(node)) return true;
    for (const Dag_node* group = DAG_get_parent(node); group; group = group->parent) {
        const Dag_node* shown = group;
        while (shown && DAG_get_disp_invisible(shown)) shown = shown->nextInstance;
        if (!shown) return true;
    }
    return false;
}

// ---- Identifiers

Dag_node* DAG_find_node(const qxOS::Uuid& uuid) {
    Dag_node* found = nullptr;
    const auto look = [&](Dag_node* node) {
        if (node->uuid == uuid) found = node;
    };
    for (Dag_node* top = uuid.valid() ? VO_getWorld() : nullptr; top && !found; top = top->next)
        DAG_for_each_below(top, look);
    return found;
}

// ---- Geometry records

Spline_surface* DAG_new_spline_surface() {
    return qx::newRecord<Spline_surface>();
}

void DAG_relink_spline_surfaces(Dag_node* node) {
    for (Spline_surface* ss = DAG_get_spline_surface(node); ss; ss = ss->next) {
        ss->node = node;
        for (MO_Curve_on_Surface* cos = ss->curvesOnSurface; cos; cos = cos->next) cos->surfaceNode = node;
    }
}

// ---- Raw making and writing

Dag_node* DAG_alloc() {
    Dag_node* node = qx::newRecord<Dag_node>();
    node->uuid = qxOS::Uuid::generate();
    return node;
}

namespace {
uint64_t freedCount = 0;
}

uint64_t DAG_get_freed_count() {
    return freedCount;
}

void DAG_free(Dag_node* node) {
    if (!node) return;
    ++freedCount;
    qxHearthBase::undoForgetUse(node->lastUndoUse);
    qxHearthBase::undoForget(node);  // commands of other rooms may know it by its address
    qx::freeRecord(node);
}

void DAG_free_name(Dag_node* node) {
    if (node) node->name = std::string();
}

void DAG_set_name_copy(Dag_node* node, const char* name) {
    if (node) node->name = name ? name : "";
}

void DAG_set_uuid(Dag_node* node, const qxOS::Uuid& uuid) {
    if (node) node->uuid = uuid;
}

void DAG_set_down(Dag_node* node, void* contents) {
    if (!node) return;
    VO_undo_call_unsupported("DAG_set_down", node->down != nullptr);
    DAG_set_down_raw(node, contents);
}

void DAG_set_next(Dag_node* node, Dag_node* sibling) {
    forgetLastChild(node->parent);
    node->next = sibling;
}
void DAG_set_prev(Dag_node* node, Dag_node* sibling) {
    node->prev = sibling;
}
void DAG_set_parent(Dag_node* node, Dag_node* parent) {
    forgetLastChild(node->parent);
    forgetLastChild(parent);
    node->parent = parent;
}
void DAG_set_down_raw(Dag_node* node, void* contents) {
    forgetLastChild(node);
    node->down = contents;
}

// ---- Versions

void DAG_mark_modified(Dag_node* node) {
    if (node) node->modified = true;
}

void DAG_set_version(Dag_node* node) {
    if (!DAG_get_modified(node)) return;
    VO_undo_call_unsupported("DAG_set_version", false);
    ++node->version;
    node->modified = false;
}

namespace {

void markNode(int, Dag_node* node) {
    DAG_mark_modified(node);
}
void markTrimmedNode(int, Dag_node* node, int) {
    DAG_mark_modified(node);
}

}  // namespace

void DAG_version_install_handlers() {
    MSG_connect_dag_modified([](int, Dag_node* node, bool outermost) {
        if (outermost) DAG_mark_modified(node);
    });
    MSG_connect_dag_modified_geometry(markNode);
    MSG_connect_dag_replace_geometry(markNode);
    MSG_connect_dag_trim_surface(markTrimmedNode);
    MSG_connect_dag_untrim_surface(markTrimmedNode);
    MSG_connect_cos_modified(
        [](int, MO_Curve_on_Surface* curve) { DAG_mark_modified(curve ? curve->surfaceNode : nullptr); });
}
