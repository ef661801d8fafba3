#include "commands/trim/absent.h"

#include <algorithm>
#include <utility>

#include "commands/former_results.h"
#include "commands/history.h"
#include "commands/moved_results.h"
#include "commands/reactions.h"
#include "commands/trim/trim_surface.h"
#include "geometry/trims/stages.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

// The last stage of a surface's trims takes all then, and belongs to nobody. A curve's node is empty.

static bool isEmptied(const Dag_node* curve) {
    if (!curve || DAG_get_type(curve) != DAG_GROUP_EMPTY) return false;
    const auto isSection = [&](const MO_Command* maker) {
        return !MO_cmd_is_history_type(maker) && !MO_cmd_is_constructor(maker, curve);
    };
    return MO_cmd_maker(curve) || std::ranges::any_of(MO_cmd_users(curve, NodeUse::Made), isSection);
}

bool MO_is_absent(const Dag_node* result) {
    if (isEmptied(result)) return true;
    const TrimStage* last = MO_trim_record_stage(DAG_get_trim_face(result), DAG_get_trim_face_list(result));
    return last && last->side == TrimSide::Keep && last->picks.empty() && last->owner == 0 &&
           DAG_is_trimmed_away(result);
}
bool MO_is_part_of_absent(const Dag_node* node) {
    while (node && !MO_is_absent(node)) node = DAG_get_parent(node);
    return node;
}

void MO_set_absent(Dag_node* result, bool isAbsent) {
    if (MO_is_absent(result) == isAbsent) return;
    if (!DAG_get_zq_surface(result)) return isAbsent ? DU_delete_node_geometry(result) : void();
    const int last = DAG_get_trim_face_list(result);
    if (isAbsent) {
        const TrimWish wish{.side = TrimSide::Keep, .points = {}, .mayTakeAll = true};
        replaceTrimStages(result, last + 1, 0, {&wish, 1});
    } else {
        replaceTrimStages(result, last, 1, {});
    }
    // Places on a surface are there whatever trims leave of it, but for this.
    reactions::eachCommand("Waits, or is back", result, reactions::Reads, [=](MO_Command& command) {
        if (command.contactCount > 0) reactions::runAgain(command, result);
    });
}

bool MO_is_built_on(const Dag_node* result) {
    return DAG_is_instanced(DAG_get_parent(result)) || MO_trim_cmd_find(result) ||
           !MO_cmd_users(result, NodeUse::Read).empty();
}

namespace {

bool mayWait(Dag_node* node) {
    return command_fields::isInScene(node) &&
           (DAG_get_zq_surface(node) || DAG_get_zq_spline(node) || MO_is_absent(node)) &&
           MO_is_built_on(node);
}

}  // namespace

void MO_put_away(Output<Dag_node*>& result) {
    if (mayWait(result)) return ResultsOfRun::waits(result.value), MO_set_absent(result, true);
    command_fields::remove(std::exchange(result.value, nullptr));
}

size_t MO_let_wait(const std::vector<Output<Dag_node*>>& results, size_t made) {
    size_t staying = results.size();
    while (staying > made && !mayWait(results[staying - 1])) --staying;
    if (staying > made)
        MO_wait_together({results.begin() + ptrdiff_t(made), results.begin() + ptrdiff_t(staying)});
    for (size_t i = made; i < staying; ++i) ResultsOfRun::waits(results[i].value);
    return staying;
}

void MO_wait_together(const std::vector<Output<Dag_node*>>& results) {
    for (Dag_node* result : results)
        if (command_fields::isInScene(result)) MO_set_absent(result, true);
}

/// New names take what nobody waits for.
void MO_sort_by_names(std::vector<Output<Dag_node*>>& results, std::vector<ResultName>& names,
                      const std::vector<ResultName>& now) {
    names.resize(results.size());
    std::vector<Output<Dag_node*>> sorted(now.size());
    std::vector<char> isTaken(results.size()), isGiven(now.size());
    const auto give = [&](auto fits) {
        for (size_t i = 0; i < now.size(); ++i)
            for (size_t k = 0; k < results.size() && !isGiven[i]; ++k)
                if (!isTaken[k] && fits(k, now[i])) sorted[i] = results[k], isTaken[k] = isGiven[i] = true;
    };
    give([&](size_t k, const ResultName& name) { return names[k] == name; });
    give([&](size_t k, const ResultName&) { return names[k].empty() || !mayWait(results[k]); });
    std::vector<ResultName> itsNames = now;
    for (size_t k = 0; k < results.size(); ++k)
        if (!isTaken[k]) sorted.push_back(results[k]), itsNames.push_back(names[k]);
    results = std::move(sorted), names = std::move(itsNames);
}
