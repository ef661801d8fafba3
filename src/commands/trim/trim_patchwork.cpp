#include "commands/trim/trim_patchwork.h"

#include <algorithm>
#include <bit>
#include <unordered_set>

#include "bodies/patchwork_search.h"
#include "bodies/patchworks.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "events/events.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/records.h"
#include "scene/shapes/surface_curves.h"

using qxDMD::MultiSurface;

namespace {

const CommandRow row(TrimPatchwork::kNumber, kIsNoHistory, makeCommand<TrimPatchwork>);

}  // namespace

int TrimPatchwork::validate() const {
    const bool isSide = side == TrimSide::Keep || side == TrimSide::Discard;
    return isSide && !picks.empty() && MultiSurface::isMultiSurface(whole) ? 0 : -1;
}

/// Where the patches have moved away from a point, it follows them.
void TrimPatchwork::movePicksOntoPatches() {
    const DagNodeInstance instance(whole);
    const qxLinear::AffineMatrix toWorld = instance.worldMatrix(), fromWorld = instance.inverseWorldMatrix();
    MsfClosestPoint search(instance, MsfClosestPoint::Trims::AreIgnored);
    for (qxLinear::Point& pick : picks)
        if (const auto place = search.find(pick * toWorld)) pick = place->point * fromWorld;
}

/// What was drawn together with one of the curves, on other patches by now, cuts as well. Those that lie elsewhere for a while may come back.
void TrimPatchwork::findCurves() {
    std::unordered_set<const void*> known(curves.begin(), curves.end());
    const auto add = [&](MO_Curve_on_Surface* curve) {
        if (known.insert(curve).second) curves.emplace_back(curve);
    };
    std::ranges::for_each(MO_msf_stage_curves(whole, stage), add);
    std::unordered_set<const MO_Command*> drawers;
    for (const MO_Curve_on_Surface* curve : curves)
        for (const MO_Command* drawer : MO_cmd_users(curve, NodeUse::Made)) drawers.insert(drawer);
    const auto& topology = MultiSurface::find(whole)->getTopology();
    for (const MO_Command* drawer : drawers)
        for (const MO_CmdReference* made = drawer->targets; made; made = made->next)
            if (made->curve && topology.hasPatchNode(made->curve->surfaceNode) &&
                !MO_cos_is_trim_boundary(made->curve))
                add(made->curve);
}

/// Changes with the courses of the curves, and with the patches that there are.
uint64_t TrimPatchwork::surroundings() const {
    uint64_t all = 1;
    const auto mix = [&](uint64_t next) {
        all = (all ^ next) * 0x9E3779B97F4A7C15ull;
        all ^= all >> 29;
    };
    for (const MO_Curve_on_Surface* curve : curves)
        if (curve && curve->spline)
            for (const double number : curve->spline->cvs) mix(std::bit_cast<uint64_t>(number));
    for (const Dag_node* patch : MultiSurface::find(whole)->getPatchNodes())
        mix(reinterpret_cast<uintptr_t>(patch));
    return all;
}

int TrimPatchwork::run() {
    const auto& stages = MultiSurface::find(whole)->getTrimInfo().stages;
    if (stage < 1) {
        movePicksOntoPatches();
        if (!MO_msf_trim(whole, side, picks)) return 1;
        stage = static_cast<int32_t>(stages.size());
        findCurves();
        m_madeIn = surroundings();
        return 0;
    }
    if (stage > static_cast<int>(stages.size())) return 1;
    const qxDMD::MsfTrimStage& before = stages[stage - 1];
    const bool isPickedAnew = before.side != static_cast<int32_t>(side) || before.pickPoints != picks;
    findCurves();
    if (!isPickedAnew && surroundings() == m_madeIn) return command()->status;
    movePicksOntoPatches();
    std::vector<MO_Curve_on_Surface*> cutting(curves.begin(), curves.end());
    if (!MO_msf_trim_again(whole, stage, side, picks, cutting, PickedAnew(isPickedAnew))) return 1;
    findCurves();
    m_madeIn = surroundings();
    for (MO_Command* later = command(); (later = MO_cmd_find(whole, NodeUse::Read, kNumber, later));)
        if (static_cast<const TrimPatchwork&>(*later->object).stage > stage) later->touch();
    return 0;
}

bool TrimPatchwork::onCosDeleted(MO_Curve_on_Surface*) {
    command()->touch();  // the run goes on with those that are left
    return true;
}

void TrimPatchwork::forget(const void* record) {
    CommandOf::forget(record);
    std::erase(curves, Input<MO_Curve_on_Surface*>());
}

// ---- From outside

MO_Command* MO_msf_trim_command_create(Dag_node* whole, TrimSide side, PatchworkPicks picks) {
    auto made = std::make_unique<TrimPatchwork>();
    made->whole = whole;
    made->side = side;
    made->picks = std::move(picks);
    MO_Command* command = MO_cmd_add(TrimPatchwork::kNumber, std::move(made));
    if (!MO_cmd_install(command)) {
        MO_cmd_free(&command);
        return nullptr;
    }
    command->runNow();
    if (command->status == 0) return command;
    MO_cmd_uninstall(command);
    MO_cmd_free(&command);
    return nullptr;
}

void MO_msf_trim_cmd_end(const Dag_node* whole, int stage) {
    const CommandsInUse inUse;
    for (MO_Command* command : MO_cmd_users(whole, NodeUse::Read)) {
        const auto* its = dynamic_cast<const TrimPatchwork*>(command->object.get());
        if (its && its->stage >= stage) MO_cmd_delete(command);
    }
}
