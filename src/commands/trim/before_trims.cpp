#include "commands/trim/before_trims.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "commands/commands.h"
#include "commands/history.h"
#include "commands/trim/drawers.h"
#include "commands/trim/made_stages.h"
#include "commands/trim/trim_surface.h"
#include "geometry/trims/kept_places.h"
#include "geometry/trims/replay.h"
#include "scene/shapes/surface_curves.h"

namespace {

using Dependents = std::unordered_set<Dependent*>;

/// Those that lead to the command without the surface, but for others that change it in place.
Dependents sourcesOf(const MO_Command& command, const Dag_node* surface) {
    Dependents all;
    std::unordered_set<const void*> seen{surface};
    std::vector<const MO_Command*> next{&command};
    while (!next.empty()) {
        const MO_Command* const reader = next.back();
        next.pop_back();
        for (const MO_CmdReference* input = reader->constructors; input; input = input->next) {
            const void* const thing = input->curve ? static_cast<const void*>(input->curve) : input->node;
            if (!thing || !seen.insert(thing).second) continue;
            for (Dependent* maker : command.graph().linkedWith(thing, DependenceLink::Makes)) {
                if (Dependence::areLinked(*maker, surface, DependenceLink::Makes)) continue;
                const auto* const its = dynamic_cast<const MO_Command*>(maker);
                if (all.insert(maker).second && its) next.push_back(its);
            }
        }
    }
    return all;
}

/// Those that lead from the command to the trim, but for the ones before it, come last, in the order that they have.
void comeBehind(const Dependents& before, MO_Command& command, MO_Command& trim, const Dependents& drawers) {
    std::vector<Dependent*> behind;
    for (Dependent* follower : command.graph().inOrder({&command}))
        if (drawers.contains(follower) && !before.contains(follower)) behind.push_back(follower);
    const auto isElder = [&](const Dependent* its) { return its->age() <= command.age(); };
    if (std::ranges::none_of(behind, isElder)) return;
    std::ranges::sort(behind, {}, &Dependent::age);
    for (Dependent* drawer : behind) drawer->comeLast();
    trim.comeLast();
}

void comeBeforeTrimsOf(MO_Command& command, const Dag_node* surface) {
    MO_Command* const trim = MO_trim_cmd_find(surface);
    if (!trim || trim == &command) return;
    Dependents drawers = sourcesOf(*trim, surface);
    const auto isElder = [&](const Dependent* its) { return its->age() < command.age(); };
    if (std::ranges::none_of(drawers, isElder)) return;

    comeBehind(sourcesOf(command, surface), command, *trim, drawers);
}

}  // namespace

void MO_come_before_trims(MO_Command& command) {
    std::vector<const Dag_node*> changed;
    for (const MO_CmdReference* target = command.targets; target; target = target->next)
        if (!target->curve && MO_cmd_is_constructor(&command, target->node)) changed.push_back(target->node);
    for (const Dag_node* surface : changed) comeBeforeTrimsOf(command, surface);
}

void MO_come_behind_earlier_trims(MO_Command& command, const Dag_node* surface, int stage) {
    MO_Command* const trim = MO_trim_cmd_find(surface);
    if (!trim) return;
    Dependents earlier;
    for (const MO_Curve_on_Surface* curve : MO_trim_boundaries(surface))
        if (static_cast<int>(curve->trimStage) + 1 < stage)
            for (MO_Command* drawer : MO_cmd_users(curve, NodeUse::Made))
                if (drawer->age() > command.age() && earlier.insert(drawer).second)
                    earlier.merge(sourcesOf(*drawer, surface));
    if (!earlier.empty() && !earlier.contains(&command))
        comeBehind(earlier, command, *trim, sourcesOf(*trim, surface));
}

/// In this stage the surface ends at the results of a command that was made later. What users cut along these is their own.
static bool isEndOfYounger(const Dag_node* surface, int stage, const MO_Command& command) {
    return std::ranges::any_of(MO_trim_boundaries(surface, stage), [&](const MO_Curve_on_Surface* curve) {
        const MO_Command* const drawer = MO_cos_drawer(curve);
        return !(curve->flags & COS_USERS_TRIM) && drawer && drawer->serial > command.serial;
    });
}

bool MO_come_before_younger_ends(const MO_Command& command, Dag_node* surface, uint64_t owner) {
    const int last = DAG_get_trim_face_list(surface);
    if (last != DAG_get_trim_face_count(surface)) return false;  // users have gone back
    int stage = last + 1;
    while (stage > 1 && isEndOfYounger(surface, stage - 1, command)) --stage;
    if (stage > last) return false;
    MO_keep_trim_place(surface, stage, owner);
    MO_stage_has_come_between(surface, stage, command);
    return true;
}
