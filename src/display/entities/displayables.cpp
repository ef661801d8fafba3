#include "display/entities/displayables.h"

#include <algorithm>
#include <array>
#include <set>
#include <utility>

#include "events/deletions.h"
#include "events/events.h"
#include "events/followers.h"
#include "files/scenes/merge.h"
#include "scene/asks.h"
#include "scene/flags.h"
#include "scene/layers/layers.h"
#include "scene/naming.h"
#include "universe/universe.h"

namespace {

/// By what they rest on, in whichever scene that is. Never freed: scenes may live to the end of the process.
Followers<VO_Displayable>& dependents() {
    static auto& all = *new Followers<VO_Displayable>;
    return all;
}

uint64_t nextNumber() {
    static uint64_t last = 0;
    return ++last;
}

void tellOfEnd(VO_Displayable* displayable) {
    api_notify_construction_entity_deleted(displayable);
    MSG_send_displayable_deleted(displayable);
}

// ---- What happens to what they rest on

bool isThere(const Dag_node* node, const MO_Curve_on_Surface* curve) {
    return !DAG_get_state_0040(node) && (!curve || curve->surfaceNode);
}
bool isGroundThere(const VO_Displayable& displayable) {
    return isThere(displayable.node, displayable.curve) &&
           (!displayable.otherNode || isThere(displayable.otherNode, displayable.otherCurve));
}

std::array<const void*, 4> groundsOf(const VO_Displayable& displayable) {
    return {displayable.node, displayable.curve, displayable.otherNode, displayable.otherCurve};
}

void groundDeleted(int, const void* ground) {
    dependents().forEach(ground, [](VO_Displayable* each) {
        if (each->flags & DISP_INVISIBLE_FOR_DELETE_UNDO) return;
        each->flags |= DISP_INVISIBLE_FOR_DELETE_UNDO;
        tellOfEnd(each);
    });
}
void groundUndeleted(int, const void* ground) {
    dependents().forEach(ground, [](VO_Displayable* each) {
        if (!(each->flags & DISP_INVISIBLE_FOR_DELETE_UNDO) || !isGroundThere(*each)) return;
        each->flags &= ~DISP_INVISIBLE_FOR_DELETE_UNDO;
        MSG_send_displayable_added(each);
    });
}
void groundDestroyed(int, const void* ground) {
    dependents().forEach(ground, [](VO_Displayable* each) { DISP_free(&each); });
}

/// Those of what becomes a group, or ceases to be one.
void groundPassed(int, Dag_node* from, Dag_node* to) {
    dependents().forEach(from, [=](VO_Displayable* each) {
        dependents().remove(from, each);
        each->followTo(from, to);
        dependents().add(to, each);
    });
}

void nodeMoved(int, Dag_node* node, bool) {
    dependents().forEach(node, MSG_send_displayable_modified);
}
void geometryChanged(int, const void* ground) {
    dependents().forEach(ground, [](VO_Displayable* each) {
        if (each->followGeometry())
            MSG_send_displayable_modified(each);
        else
            DISP_free(&each);
    });
}
void replacementComes(int, Dag_node* node, int sameRange) {
    dependents().forEach(node, [=](VO_Displayable* each) { each->prepareReplacement(sameRange); });
}

/// Handlers have the type of their event.
template <void (*Handler)(int, const void*), class Ground>
void of(int code, Ground* ground) {
    Handler(code, ground);
}

}  // namespace

void DISP_listen() {
    MSG_connect_dag_deleted(of<groundDeleted>);
    MSG_connect_dag_undeleted(of<groundUndeleted>);
    MSG_connect_dag_destroyed(of<groundDestroyed>);
    MSG_connect_dag_instanced(groundPassed);
    MSG_connect_cos_deleted(of<groundDeleted>);
    MSG_connect_cos_undeleted(of<groundUndeleted>);
    MSG_connect_cos_destroyed(of<groundDestroyed>);
    MSG_connect_dag_modified(nodeMoved);
    MSG_connect_dag_group_modified(nodeMoved);
    MSG_connect_dag_modified_geometry(of<geometryChanged>);
    MSG_connect_dag_replace_geometry_pre(replacementComes);
    MSG_connect_dag_replace_geometry(of<geometryChanged>);
    MSG_connect_cos_modified(of<geometryChanged>);
    MSG_connect_delete_all([](int, int) { DISP_free_all(); });
}

void VO_mergeDisplayables(VO_Merge& merge) {
    if (!merge.source.displayables) return;
    DisplayableList& into = *VO_getDisplayableList();
    std::set<qxOS::Uuid> taken;
    for (const auto& each : into.all) taken.insert(each->uuid);
    for (auto& each : merge.source.displayables->all) {
        if (!each->uuid.valid() || taken.contains(each->uuid)) each->uuid = qxOS::Uuid::generate();
        const std::string name = std::exchange(each->name, {});
        VO_makeUniqueShaderName(name.empty() ? "disp" : name.c_str(), &each->name);
        each->layer = merge.layerOf(each->layer);
        each->list = &into;
        each->number = nextNumber();
    }
    into.all.splice(into.all.end(), merge.source.displayables->all);
    merge.source.displayables.reset();
}

// ---- The list

VO_Displayable::~VO_Displayable() {
    if (!list) return;
    for (const void* ground : groundsOf(*this)) dependents().remove(ground, this);
}

void DISP_add_stored(std::unique_ptr<VO_Displayable> displayable) {
    VO_Displayable* added = displayable.get();
    added->number = nextNumber();
    added->list = VO_getDisplayableList();
    added->place = added->list->all.insert(added->list->all.end(), std::move(displayable));
    for (const void* ground : groundsOf(*added))
        if (ground) dependents().add(ground, added);
}

VO_Displayable* DISP_add_to_list(std::unique_ptr<VO_Displayable> displayable) {
    if (!displayable || !VO_getUniverse()) return nullptr;
    displayable->uuid = qxOS::Uuid::generate();
    displayable->layer = LY_current_layer_number();
    VO_makeUniqueShaderName(displayable->kindName(), &displayable->name);
    VO_Displayable* added = displayable.get();
    DISP_add_stored(std::move(displayable));
    MSG_send_displayable_added(added);
    return added;
}

void DISP_free(VO_Displayable** displayable) {
    VO_Displayable* const freed = displayable ? std::exchange(*displayable, nullptr) : nullptr;
    if (!freed) return;
    if (!(freed->flags & DISP_INVISIBLE_FOR_DELETE_UNDO)) tellOfEnd(freed);
    VO_removeShaderName(freed->name.c_str());
    freed->list->all.erase(freed->place);
}

void DISP_free_all() {
    while (VO_getDisplayableList() && !VO_getDisplayableList()->all.empty()) {
        VO_Displayable* last = VO_getDisplayableList()->all.back().get();
        DISP_free(&last);
    }
}

std::vector<VO_Displayable*> DISP_resting_on(const Dag_node* node) {
    std::vector<VO_Displayable*> found;
    dependents().forEach(node, [&](VO_Displayable* each) {
        if (!(each->flags & DISP_INVISIBLE_FOR_DELETE_UNDO)) found.push_back(each);
    });
    std::ranges::sort(found, {}, &VO_Displayable::number);
    return found;
}

// ---- How they are called and shown

DAG_DisplayablesOnLayer DISP_kinds_on_layer(int layer, const VO_Universe* universe) {
    const DisplayableList* list = universe ? universe->displayables.get() : nullptr;
    return {.constructionEntities = list && std::ranges::any_of(list->all, [=](const auto& each) {
                                        return each->layer == layer;
                                    })};
}
void DISP_leave_layer(int layer) {
    if (const DisplayableList* list = VO_getDisplayableList())
        for (const auto& each : list->all)
            if (each->layer == layer) each->layer = 0;
}

bool DISP_set_name(VO_Displayable* displayable, const char* name) {
    if (!displayable || !name || displayable->name == name) return false;
    const std::string usable = DAG_usable_name(name);
    VO_removeShaderName(displayable->name.c_str());
    VO_makeUniqueShaderName(usable.c_str(), &displayable->name);
    return true;
}

bool DISP_set_layer(VO_Displayable* displayable, int layer) {
    if (!displayable || !LY_exists(layer)) return false;
    displayable->layer = layer;
    MSG_send_layer_assign_disp(displayable, layer);
    return true;
}

void DISP_hide(VO_Displayable* displayable) {
    if (!displayable || (displayable->flags & DISP_INVISIBLE)) return;
    displayable->flags |= DISP_INVISIBLE;
    MSG_send_displayable_flag_modified(displayable, DISP_INVISIBLE);
}
void DISP_show(VO_Displayable* displayable) {
    if (!displayable || !(displayable->flags & DISP_INVISIBLE)) return;
    displayable->flags &= ~DISP_INVISIBLE;
    MSG_send_displayable_flag_modified(displayable, DISP_INVISIBLE);
}
bool DISP_is_hidden(const VO_Displayable* displayable) {
    if (!displayable) return false;
    return (displayable->flags & (DISP_INVISIBLE | DISP_INVISIBLE_FOR_DELETE_UNDO)) ||
           LY_layer_invisible_of(displayable->layer);
}

// ---- Walking them

static VO_Displayable* shownFrom(DisplayableList& list, decltype(DisplayableList::all)::iterator place) {
    for (; place != list.all.end(); ++place)
        if (!((*place)->flags & DISP_INVISIBLE_FOR_DELETE_UNDO) && (*place)->kind() != DISP_CONTINUITY_CHECK)
            return place->get();
    return nullptr;
}

VO_Displayable* DISP_first_shown() {
    DisplayableList* list = VO_getDisplayableList();
    return list ? shownFrom(*list, list->all.begin()) : nullptr;
}
VO_Displayable* DISP_next_shown(const VO_Displayable* displayable) {
    return shownFrom(*displayable->list, std::next(displayable->place));
}
