// Making, switching and deleting universes: the operations that also move roles and stages.
#include <algorithm>
#include <memory>
#include <vector>

#include "animation/frame.h"
#include "application/undo.h"
#include "base/initializer.h"
#include "display/views/windows.h"
#include "events/events.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/layers/table.h"
#include "scene/places/construction_plane.h"
#include "system/nesting.h"
#include "universe/environment.h"
#include "universe/managers.h"
#include "universe/stages.h"
#include "universe/universe.h"

namespace {

/// The universe's first contents. Nothing of it can be undone: it is there before the first edit.
VO_Universe* fill(VO_Universe* universe, const VO_Stage* stage) {
    const nesting::Postponed messages;  // programs may fill it at once
    VO_changeUniverse(universe);
    const qxHearthBase::Unrecorded unrecorded;
    universe->world = DAG_new_node("world_node");
    if (MO_cplane_is_active()) MO_cplane_apply_to_worlds();  // the new one gets its placement too
    if (stage && !stage->isVisible()) DAG_set_disp_invisible(universe->world, true);
    universe->layers = std::make_shared<LayerTable>();
    layer_table_init_default(*universe->layers);
    universe->environmentSettings = std::make_shared<EnvironmentSettings>();
    MSG_send_universe_created(universe);
    return universe;
}

}  // namespace

VO_Universe* VO_createUniverse(bool followOption) {
    VO_Universe* universe = VO_insertUniverse();
    VO_setUniverseName(universe, nullptr);
    auto* stage = new VO_Stage(universe->name.c_str(), nullptr, followOption);
    return fill(universe, stage);
}

VO_Universe* VO_createUniverse_nostage() {
    VO_Universe* universe = VO_insertUniverse();
    VO_setUniverseName(universe, nullptr);
    return fill(universe, nullptr);
}

void VO_activateCurrentUniverse() {
    VO_Universe* universe = VO_getUniverse();
    if (!universe) return;
    if (!universe->managers->isActive()) universe->managers->activateAll();
    MSG_send_universe_active(universe);
}

void VO_deactivateCurrentUniverse() {
    VO_Universe* universe = VO_getUniverse();
    if (universe && universe->managers->isActive()) universe->managers->deactivateAll();
}

void VO_changeUniverse(VO_Universe* universe) {
    if (!universe) return;
    const nesting::Postponed messages;  // programs may change or delete it at once
    MSG_send_universe_modified_pre(VO_getUniverse());
    if (!universe->windowLayers) WIN_create_standard_layers(universe);
    if (universe == VO_getUniverse()) return;
    PK_clear_picks();
    VO_deactivateCurrentUniverse();
    VO_setUniverse(universe);
    if (!VO_getWindowUniverse()) VO_assignWindowUniverse(universe);
    VO_activateCurrentUniverse();
}

static std::vector<const VO_Universe*> going;

bool VO_isGoing(const VO_Universe* universe) {
    return std::ranges::count(going, universe);
}

VO_Universe* VO_deleteUniverse(VO_Universe** universe) {
    VO_Universe* deleted = universe ? *universe : nullptr;
    if (!VO_isListed(deleted) || VO_isGoing(deleted)) return VO_getUniverse();

    const nesting::Postponed messages;
    VO_Stage* stage = VO_Stage::find(deleted->name.c_str());
    VO_Universe* previous = VO_getUniverse() == deleted ? nullptr : VO_getUniverse();
    VO_changeUniverse(deleted);
    if (VO_getEnvironmentUniverse() == deleted) VO_setEnvironmentUniverse(nullptr);
    VO_deactivateCurrentUniverse();
    going.push_back(deleted);
    VO_freeUniverse(universe, true);
    going.pop_back();
    if (!VO_isListed(previous)) previous = nullptr;  // a program that heard of the nodes deleted it too

    const bool replaced = stage && !VO_Stage::remove(stage);
    // The active stage has a successor by now, whose universe goes on.
    const VO_Stage* active = VO_Stage::activeStage();
    VO_Universe* current = previous ? previous : active ? active->universe() : nullptr;
    if (!current) current = VO_getFirstUniverse();
    VO_changeUniverse(current);
    VO_getEnvironmentUniverse();  // the current one where the role is free
    return replaced ? nullptr : current;
}

bool VO_initialize() {
    static const bool started = [] {
        qxUtil::Initializer::initializeAll();
        AN_init();
        if (!VO_getFirstUniverse()) VO_createUniverse(false);
        VO_initialUniversePostSync();
        return true;
    }();
    return started;
}

void VO_initialUniversePostSync() {
    if (LayerTable* layers = VO_getLayerData()) layer_table_reset_default_plane(*layers);
}
