#include "universe/universe.h"

#include "application/undo.h"
#include "events/events.h"
#include "scene/edits.h"
#include "scene/layers/table.h"
#include "scene/node.h"
#include "universe/names.h"

VO_Universe::VO_Universe() = default;
VO_Universe::~VO_Universe() = default;

// ---- The list, and the current universe

namespace {

struct {
    VO_Universe* first = nullptr;
    VO_Universe* last = nullptr;
    VO_Universe* current = nullptr;
} universes;

void unlink(VO_Universe* universe) {
    (universe->prev ? universe->prev->next : universes.first) = universe->next;
    (universe->next ? universe->next->prev : universes.last) = universe->prev;
    if (universes.current == universe) universes.current = nullptr;
}

}  // namespace

VO_Universe* VO_insertUniverse() {
    auto* universe = new VO_Universe;
    universe->prev = universes.last;
    (universes.last ? universes.last->next : universes.first) = universe;
    universes.last = universe;
    if (universes.first == universe) {
        VO_setUniverse(universe);
        MSG_send_universe_active(universe);
    }
    return universe;
}

VO_Universe* VO_createUniverse_nostage() {
    VO_Universe* universe = VO_insertUniverse();
    VO_setUniverseName(universe, nullptr);
    if (VO_getUniverse() != universe) {
        MSG_send_universe_modified_pre(VO_getUniverse());
        VO_setUniverse(universe);
        MSG_send_universe_active(universe);
    }
    const qxHearthBase::Unrecorded unrecorded;
    universe->world = DAG_new_node("world_node");
    universe->layers = std::make_shared<LayerTable>();
    layer_table_init_default(*universe->layers);
    MSG_send_universe_created(universe);
    return universe;
}

// While the scene goes its universe is current: the names of its nodes are released there.
void VO_freeUniverse(VO_Universe** universe, bool sendEvents) {
    if (!universe || !*universe) return;
    VO_Universe* freed = *universe;
    VO_Universe* before = VO_getUniverse();
    if (sendEvents) MSG_send_universe_pre_delete(freed);
    VO_setUniverse(freed);
    if (freed->world) {
        VO_undo_call_unsupported("VO_freeUniverse");
        const qxHearthBase::Unrecorded unrecorded;
        DAG_delete_list(DAG_get_next(freed->world));
        DAG_delete_node(std::exchange(freed->world, nullptr));
    }
    Ar_Release_Name(VO_getUniverseNameSpace(), freed->name.c_str());
    VO_setUniverse(before);
    unlink(freed);
    if (sendEvents) MSG_send_universe_deleted(freed);
    delete freed;
    *universe = nullptr;
}

VO_Universe* VO_getFirstUniverse() {
    return universes.first;
}
VO_Universe* VO_getNextUniverse(const VO_Universe* universe) {
    return universe ? universe->next : nullptr;
}
VO_Universe* VO_findUniverse(const char* name) {
    if (!name) return nullptr;
    VO_Universe* universe = universes.first;
    while (universe && universe->name != name) universe = universe->next;
    return universe;
}

VO_Universe* VO_getUniverse() {
    return universes.current;
}
void VO_setUniverse(VO_Universe* universe) {
    universes.current = universe;
}

Dag_node* VO_getWorld() {
    return universes.current ? universes.current->world : nullptr;
}
void VO_setWorld(Dag_node* world) {
    if (universes.current) universes.current->world = world;
}
LayerTable* VO_getLayerData() {
    return universes.current ? universes.current->layers.get() : nullptr;
}

// ---- Names

NameSpace* VO_getUniverseNameSpace() {
    static const auto space = Ar_New_Name_Space("UniverseNames");
    return space.get();
}

void VO_setUniverseName(VO_Universe* universe, const char* name) {
    if (!universe) return;
    if (!universe->name.empty()) Ar_Release_Name(VO_getUniverseNameSpace(), universe->name.c_str());
    Ar_New_Name_Unique(VO_getUniverseNameSpace(), name && *name ? name : "Stage", &universe->name);
}

NameSpace* VO_getShaderNameSpace() {
    static const auto outside = Ar_New_Name_Space("Shader");
    if (!universes.current) return outside.get();
    auto& names = universes.current->shaderNames;
    if (!names) names = Ar_New_Name_Space("Shader");
    return names.get();
}

bool VO_makeUniqueShaderName(const char* name, std::string* unique) {
    return name && Ar_New_Name_Unique(VO_getShaderNameSpace(), name, unique);
}
bool VO_removeShaderName(const char* name) {
    return Ar_Release_Name(VO_getShaderNameSpace(), name);
}
bool VO_lookupShaderName(const char* name) {
    return Ar_Name_In_Use(VO_getShaderNameSpace(), name);
}
