#include "commands/surfaces/shapes_below.h"

#include <algorithm>
#include <map>
#include <unordered_set>

#include "bodies/patchworks.h"
#include "commands/commands.h"
#include "commands/drawn_curves.h"
#include "commands/inputs.h"
#include "commands/trim/drawers.h"
#include "geometry/world_copies.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "scene/walks/walkers.h"

/// Where a walk that has begun at the whole has met it.
static Dag_path pathOf(const DagNodeInstance& whole, const DagWalker& walk) {
    Dag_path path = whole.path() ? *whole.path() : Dag_path();
    if (const DagNodeInstance below = walk.currentInstance(); below.path())
        path.nodes.insert(path.nodes.end(), below.path()->nodes.begin(), below.path()->nodes.end());
    return path;
}

std::vector<SurfaceInWorld> MO_surfaces_below(const DagNodeInstance& picked,
                                              const std::vector<Output<MO_Curve_on_Surface*>>& drawn) {
    Dag_node* const whole = picked.node();
    const bool mayComeBack = std::ranges::any_of(
        drawn, [](const auto& curve) { return curve.value && MO_cos_is_trim_boundary(curve); });
    std::vector<SurfaceInWorld> found;
    std::unordered_set<const Dag_node*> known;
    const auto add = [&](Dag_node* node, const Dag_path* path) {
        if (!DAG_get_zq_surface(node) || !known.insert(node).second) return;
        if (node != whole && !mayComeBack && DAG_is_trimmed_away(node) &&
            !MO_stages_before_trims_along(MO_cmd_current(), node))
            return;
        if (auto surface = MO_copy_world_surface(node, path)) found.push_back({node, std::move(surface)});
    };
    if (DAG_get_zq_surface(whole)) {
        add(whole, picked.path());
        return found;
    }
    for (DagWalker below(whole); below.notAtEnd(); below.next()) {
        const Dag_path path = pathOf(picked, below);
        add(below.current(), &path);
    }
    qxDMD::MultiSurface::forEachPatchNode(whole, [&](Dag_node* patch) { add(patch, picked.path()); });
    return found;
}

std::vector<DagNodeInstance> MO_curve_nodes_below(const DagNodeInstance& whole) {
    std::vector<DagNodeInstance> found;
    for (DagWalker below(whole.node()); below.notAtEnd(); below.next()) {
        if (!DAG_get_zq_spline(below.current())) continue;
        const Dag_path path = pathOf(whole, below);
        found.emplace_back(below.current(), &path);
    }
    return found;
}

std::vector<ZqOwned<zq_spline>> MO_curves_below(const DagNodeInstance& whole) {
    std::vector<ZqOwned<zq_spline>> found;
    for (const DagNodeInstance& each : MO_curve_nodes_below(whole))
        if (auto curve = MO_copy_world_spline(each.node(), each.path())) found.push_back(std::move(curve));
    return found;
}

bool MO_draw_on_each(std::vector<Output<MO_Curve_on_Surface*>>& outputs, CurvesByNode curves,
                     const DrawingOfCommand& drawing) {
    std::map<Dag_node*, DrawingOfCommand::Outputs> standing;
    for (const auto& output : outputs)
        if (output.value) standing[output->surfaceNode].push_back(output);
    DrawingOfCommand::Outputs shown;
    for (auto& [surface, its] : curves) {
        DrawingOfCommand::Outputs own = standing[surface];
        if (!drawing.showOn(surface, own, std::move(its))) continue;
        standing.erase(surface);
        shown.insert(shown.end(), own.begin(), own.end());
    }
    if (shown.empty()) return false;
    outputs = std::move(shown);
    for (auto& [surface, its] : standing) {
        const auto loose =
            std::ranges::stable_partition(its, [](const auto& output) { return MO_are_built_on({output}); });
        const auto waiting = static_cast<size_t>(loose.begin() - its.begin());
        for (size_t i = 0; i < waiting; ++i) {
            DAG_let_curve_wait(its[i], true);
            outputs.push_back(its[i]);
        }
        drawing.keepFirst(waiting, its);
    }
    return true;
}
