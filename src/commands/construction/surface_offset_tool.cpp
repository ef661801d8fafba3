#include "commands/construction/surface_offset_tool.h"

#include <algorithm>
#include <map>

#include "commands/history.h"
#include "commands/registry.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/rings.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/faces.h"

namespace {

const CommandRow row(SurfaceOffsetTool::kNumber, kMakesSurfaces | kDrawsOnSurfaces,
                     makeCommand<SurfaceOffsetTool>);

/// What a stage of its trims has left. Null for all of the surface; nothing where that is nothing.
std::optional<ZqOwnedFaces> facesAt(const DagNodeInstance& surface, int stage) {
    Dag_node* const node = surface.node();
    if (DAG_get_trim_face_count(node) == stage) {
        if (DAG_is_trimmed_away(node)) return {};
        return MO_copy_world_node_geometry(node, false, true, surface.path());
    }
    const auto left = trimFacesAt(node, stage);
    if (!left) return ZqOwnedFaces();
    if (!left->ring) return {};
    return MO_copy_world_face_list(left->ring.get(), node, false, surface.path());
}

/// Drawn by something that the command leads to: it can't follow that.
bool followsFrom(MO_Command* command, const MO_Curve_on_Surface* curve) {
    return std::ranges::any_of(MO_cmd_users(curve, NodeUse::Made), [=](const MO_Command* maker) {
        for (const MO_CmdReference* input = maker->constructors; input; input = input->next)
            if (MO_cmd_leads_to(command, input->node, NodeUse::Made)) return true;
        return maker == command;
    });
}

}  // namespace

template class CommandOf<SurfaceOffsetTool>;

std::vector<Dag_node*> SurfaceOffsetTool::resultsOn(int side) const {
    std::vector<Dag_node*> all;
    for (const SurfaceInShell& its : surfaces) {
        const auto& nodes = (side ? its.second : its.first).nodes;
        all.insert(all.end(), nodes.begin(), nodes.end());
    }
    return all;
}

/// What can't be offset any more keeps its last results.
int SurfaceOffsetTool::run() {
    std::vector<ZqOwned<zq_surface>> shapes;
    std::vector<ZqOwnedFaces> faces;
    std::vector<ShellPart> parts;
    for (SurfaceInShell& its : surfaces) {
        if (!its.stage) its.stage = DAG_get_trim_face_count(its.surface->node());
        shapes.push_back(MO_copy_world_surface(its.surface->node(), its.surface->path()));
        auto left = facesAt(its.surface, *its.stage);
        if (!left) shapes.back() = nullptr;
        faces.push_back(left ? std::move(*left) : nullptr);
        if (faces.back()) TR_setFaceSurface(faces.back().get(), shapes.back().get());
        // The offset of a mirror image is the offset's mirror image, though normals point to the other side there.
        parts.push_back({shapes.back().get(), faces.back().get(), its.surface->isMirrored() != its.isTurned});
    }
    OffsetShell made;
    if (!surfaces.empty()) {
        ShellOffset how;
        how.distance = distance;
        how.tolerance = tolerance, how.spanFactor = spanFactor;
        how.gap = std::max(tolerance, tolerances.apart);
        how.isTwoSided = bothSides, how.hasWalls = makesWalls;
        made = MS_offset_shell(parts, how);
    }

    deviation = 0;
    for (const auto& side : made.sides)
        for (const ShellPiece& piece : side) deviation = std::max(deviation, piece.made.deviation);

    bool areAllMade = showSide(0, made.sides[0]);
    if (bothSides) areAllMade &= showSide(1, made.sides[1]);
    for (SurfaceInShell& its : surfaces) {
        if (!bothSides) keepFirst(0, its.second.curves), keepFirst(0, its.second.nodes);
        showCurves(its);
    }
    if (!makesWalls || (made.walls.empty() && areAllMade))
        keepFirst(0, walls);
    else if (areAllMade)
        showAll(walls, std::move(made.walls), "wall");
    std::vector<Dag_node*> between(walls.begin(), walls.end());
    gather(wallGroup, between, "Offset Wall");
    if (wallGroup) between = {wallGroup};
    gatherSides(bothSides, between);
    return surfaces.empty() ? NoSurfaces : areAllMade ? 0 : NotAllMade;
}

bool SurfaceOffsetTool::showSide(int side, std::vector<ShellPiece>& pieces) {
    std::map<size_t, std::vector<ShellPiece*>> piecesOf;
    for (ShellPiece& piece : pieces) piecesOf[piece.part].push_back(&piece);
    bool areAllMade = true;
    for (size_t i = 0; i < surfaces.size(); ++i) {
        std::vector<ShellPiece*>& its = piecesOf[i];
        if (its.empty() || std::ranges::any_of(its, [](const ShellPiece* p) { return !p->made.surface; })) {
            areAllMade = false;
            continue;
        }
        std::vector<Output<Dag_node*>>& nodes = (side ? surfaces[i].second : surfaces[i].first).nodes;
        keepFirst(its.size(), nodes);
        nodes.resize(its.size());
        for (size_t k = 0; k < its.size(); ++k)
            show(nodes[k], std::move(its[k]->made.surface), std::move(its[k]->faces), "offset");
    }
    return areAllMade;
}

/// Those on the surface, which have the same parameters on its results.
void SurfaceOffsetTool::showCurves(SurfaceInShell& its) {
    its.curves.clear();
    auto* curve = takesCurves ? DAG_get_curves_on_surface(its.surface->node()) : nullptr;
    for (; curve; curve = curve->next)
        if (int(curve->trimStage) <= its.stage && !MO_cos_is_hidden(curve) &&
            !MO_cos_is_trim_boundary(curve) && !followsFrom(command(), curve))
            its.curves.push_back(curve);
    for (SurfaceInShell::Results* side : {&its.first, &its.second}) {
        std::erase_if(side->curves, [](const auto& drawn) {  // with its surface
            return !drawn.value || DAG_is_deleted(drawn->surfaceNode);
        });
        CurvesByNode drawn;
        for (Dag_node* node : side->nodes) {
            UvCurves copies;
            for (MO_Curve_on_Surface* each : its.curves)
                copies.push_back({ZqOwned<zq_spline>(zq_copy(each->spline)), MO_cos_inside(each)});
            if (node && !copies.empty()) drawn.emplace_back(node, std::move(copies));
        }
        showOnEach(side->curves, std::move(drawn));
    }
}
