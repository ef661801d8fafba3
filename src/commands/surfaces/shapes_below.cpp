/*
 * Collects the surfaces or curves at or below a picked node, with the place of each in the world.
 * pathOf joins the path of the pick with that of the walk, so that copies land where the shapes
 * appear. MO_surfaces_below answers each node once and leaves out trimmed ones that can't return;
 * the other functions go through nodesBelow and keep each appearance.
 */
#include "commands/surfaces/shapes_below.h"

#include <unordered_set>

#include "bodies/patchworks.h"
#include "commands/commands.h"
#include "commands/drawn_curves.h"
#include "commands/trim/absent.h"
#include "commands/trim/drawers.h"
#include "commands/trim/tool_stages.h"
#include "geometry/world_copies.h"
#include "nurbs/rings.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/walks/walkers.h"

/// Where a walk that has begun at the whole has met it.
static Dag_path pathOf(const DagNodeInstance& whole, const DagWalker& walk) {
    // With a pick at A, B and a walk that has come to C, D the result is A, B, C, D.
    Dag_path path = whole.path() ? *whole.path() : Dag_path();
    if (const DagNodeInstance below = walk.currentInstance(); below.path())
        path.nodes.insert(path.nodes.end(), below.path()->nodes.begin(), below.path()->nodes.end());
    return path;
}

std::vector<SurfaceInWorld> MO_surfaces_below(const DagNodeInstance& picked,
                                              const std::vector<Output<MO_Curve_on_Surface*>>& drawn,
                                              bool areCutByOthers, const ToolStages* tools) {
    Dag_node* const whole = picked.node();
    const bool mayComeBack = areCutByOthers || MO_are_trimmed_along(drawn);
    std::vector<SurfaceInWorld> found;
    std::unordered_set<const Dag_node*> known;
    const auto hasLeft = [](const Dag_node* node) {
        const auto* const patch = qxDMD::MultiSurfacePatch::find(node);
        return patch && !patch->owner();
    };
    const auto hasCutBefore = [=](Dag_node* node) {
        return tools && !MO_is_part_of_absent(node) && tools->isLeft(node);
    };
    const auto add = [&](Dag_node* node, const Dag_path* path) {
        // The node is known from here on, before its trims are looked at, so later places of it
        // are passed over whatever becomes of this one.
        if (!DAG_get_zq_surface(node) || hasLeft(node) || !known.insert(node).second) return;
        // The picked node itself is kept even when it is trimmed away; one below it needs a
        // reason.
        if (node != whole && !mayComeBack && DAG_is_trimmed_away(node) &&
            !MO_stages_before_trims_along(MO_cmd_current(), node) && !hasCutBefore(node))
            return;
        if (auto surface = MO_copy_world_surface(node, path))
            found.push_back({node, std::move(surface), DagNodeInstance(node, path).isMirrored()});
    };
    // A pick that is a surface itself stands alone: no walk, no patches.
    if (DAG_get_zq_surface(whole)) {
        add(whole, picked.path());
        return found;
    }
    for (DagWalker below(whole); below.notAtEnd(); below.next()) {
        const Dag_path path = pathOf(picked, below);
        add(below.current(), &path);
    }
    // Patches come after the walk and with the path of the pick alone; those that the walk has met
    // are dropped by `known`.
    qxDMD::MultiSurface::forEachPatchNode(whole, [&](Dag_node* patch) { add(patch, picked.path()); });
    return found;
}

static std::vector<DagNodeInstance> nodesBelow(const DagNodeInstance& whole,
                                               bool (*accepts)(const Dag_node*)) {
    std::vector<DagNodeInstance> found;
    // Nothing is dropped as a duplicate: a node met in two places gives two instances, each with
    // its own path.
    for (DagWalker below(whole.node()); below.notAtEnd(); below.next()) {
        if (!accepts(below.current())) continue;
        const Dag_path path = pathOf(whole, below);
        found.emplace_back(below.current(), &path);
    }
    return found;
}
std::vector<DagNodeInstance> MO_curve_nodes_below(const DagNodeInstance& whole) {
    return nodesBelow(whole, [](const Dag_node* node) { return DAG_get_zq_spline(node) != nullptr; });
}
std::vector<DagNodeInstance> MO_surface_nodes_below(const DagNodeInstance& whole) {
    return nodesBelow(whole, [](const Dag_node* node) { return DAG_get_zq_surface(node) != nullptr; });
}
std::vector<DagNodeInstance> MO_scans_below(const DagNodeInstance& whole) {
    return nodesBelow(whole,
                      [](const Dag_node* node) { return DAG_get_mesh(node) || DAG_get_zq_spline(node); });
}

std::vector<ZqOwned<zq_spline>> MO_curves_below(const DagNodeInstance& whole) {
    std::vector<ZqOwned<zq_spline>> found;
    // One node may hold a ring of curves. Each is copied, as the world copy goes away after its
    // turn.
    for (const DagNodeInstance& each : MO_curve_nodes_below(whole))
        if (const auto curve = MO_copy_world_curve(each.node(), each.path()))
            zq_for_ring(curve->first, [&](const zq_spline* its) { found.emplace_back(zq_copy(its)); });
    return found;
}
