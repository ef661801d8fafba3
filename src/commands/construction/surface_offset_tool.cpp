#include "commands/construction/surface_offset_tool.h"

#include <algorithm>
#include <map>

#include "application/tolerances.h"
#include "application/undo.h"
#include "commands/history.h"
#include "commands/registry.h"
#include "commands/results_of.h"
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

std::vector<Dag_node*> SurfaceOffsetTool::resultsOn(int side) const {
    std::vector<Dag_node*> its;
    for (size_t i = 0; i < results.size(); ++i)
        if (resultsOf[i] % 2 == side) its.push_back(results[i]);
    return its;
}

/// What can't be offset any more keeps its last results.
int SurfaceOffsetTool::run() {
    if (surfaces.empty()) return NoSurfaces;
    for (size_t i = stages.size(); i < surfaces.size(); ++i)
        stages.push_back(DAG_get_trim_face_count(surfaces[i]->node()));

    std::vector<ZqOwned<zq_surface>> shapes;
    std::vector<ZqOwnedFaces> faces;
    std::vector<ShellPart> parts;
    for (size_t i = 0; i < surfaces.size(); ++i) {
        shapes.push_back(MO_copy_world_surface(surfaces[i]->node(), surfaces[i]->path()));
        auto left = facesAt(surfaces[i], stages[i]);
        if (!left) shapes.back() = nullptr;
        faces.push_back(left ? std::move(*left) : nullptr);
        if (faces.back()) TR_setFaceSurface(faces.back().get(), shapes.back().get());
        parts.push_back({shapes.back().get(), faces.back().get()});
    }
    ShellOffset how;
    // The offset of a mirror image is the offset's mirror image, though normals point to the other side there.
    how.distance = surfaces[0]->isMirrored() ? -distance : distance;
    how.tolerance = tolerance, how.spanFactor = spanFactor;
    how.gap = std::max(tolerance, get_max_continuity_gap());
    how.isTwoSided = bothSides, how.hasWalls = makesWalls;
    OffsetShell made = MS_offset_shell(parts, how);

    deviation = 0;
    for (const auto& side : made.sides)
        for (const ShellPiece& piece : side) deviation = std::max(deviation, piece.made.deviation);

    bool areAllMade = showSide(0, made.sides[0]);
    if (bothSides) areAllMade &= showSide(1, made.sides[1]);
    removeOthers();
    if (!makesWalls || (made.walls.empty() && areAllMade))
        keepFirst(0, walls);
    else if (areAllMade)
        showAll(walls, std::move(made.walls), "wall");
    findCurves();
    showCurves();
    std::vector<Dag_node*> between(walls.begin(), walls.end());
    gather(wallGroup, between, "Offset Wall");
    if (wallGroup) between = {wallGroup};
    gatherSides(bothSides, between);
    return areAllMade ? 0 : NotAllMade;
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
        command_fields::showFor(static_cast<int32_t>(2 * i + side), results, resultsOf, [&](auto& outputs) {
            keepFirst(its.size(), outputs);
            outputs.resize(its.size());
            for (size_t k = 0; k < its.size(); ++k)
                show(outputs[k], std::move(its[k]->made.surface), std::move(its[k]->faces), "offset");
            return true;
        });
    }
    return areAllMade;
}

/// A second side that isn't wanted any more.
void SurfaceOffsetTool::removeOthers() {
    if (bothSides) return;
    for (size_t i = 0; i < surfaces.size(); ++i)
        command_fields::showFor(static_cast<int32_t>(2 * i + 1), results, resultsOf, [&](auto& outputs) {
            keepFirst(0, outputs);
            return true;
        });
}

// ---- Curves on the surfaces

void SurfaceOffsetTool::findCurves() {
    curves.clear();
    if (!takesCurves) return;
    for (size_t i = 0; i < surfaces.size(); ++i) {
        const auto isFirst = [&](const auto& other) { return other->node() == surfaces[i]->node(); };
        if (std::ranges::find_if(surfaces, isFirst) - surfaces.begin() != ptrdiff_t(i)) continue;
        for (auto* curve = DAG_get_curves_on_surface(surfaces[i]->node()); curve; curve = curve->next)
            if (int(curve->trimStage) <= stages[i] && !MO_cos_is_hidden(curve) &&
                !MO_cos_is_trim_boundary(curve) && !followsFrom(command(), curve))
                curves.push_back(curve);
    }
}

/// They have the same parameters there.
void SurfaceOffsetTool::showCurves() {
    std::erase_if(onResults, [](const auto& curve) {  // with its surface
        return !curve.value || DAG_get_state_0040(curve->surfaceNode);
    });
    CurvesByNode drawn;
    for (size_t i = 0; i < results.size(); ++i) {
        UvCurves its;
        for (MO_Curve_on_Surface* curve : curves)
            if (curve->surfaceNode == surfaces[resultsOf[i] / 2]->node())
                its.push_back({ZqOwned<zq_spline>(zq_copy(curve->spline)), MO_cos_inside(curve)});
        if (!its.empty()) drawn.emplace_back(results[i], std::move(its));
    }
    showOnEach(onResults, std::move(drawn));
}

// ---- One of several can go

bool SurfaceOffsetTool::onDagDeleted(Dag_node* node) {
    if (VO_undo_is_active()) return true;  // what it has lost comes and goes with the step
    const bool isEdited = MO_cmd_edit(command(), [=](BaseCommand& object) {
        auto& tool = static_cast<SurfaceOffsetTool&>(object);
        const auto drop = [&](size_t i) {
            tool.surfaces.erase(tool.surfaces.begin() + i);
            if (i < tool.stages.size()) tool.stages.erase(tool.stages.begin() + i);
            for (int side : {1, 0})
                command_fields::dropResultsOf(static_cast<int32_t>(2 * i + side), tool.results,
                                              tool.resultsOf);
        };
        bool isDropped = false;
        for (size_t i = tool.surfaces.size(); i-- > 0;) {
            const auto isIts = [&](size_t k) {
                return tool.results[k].value == node && size_t(tool.resultsOf[k] / 2) == i;
            };
            bool goes = tool.surfaces[i]->node() == node;
            for (size_t k = 0; k < tool.results.size() && k < tool.resultsOf.size(); ++k) goes |= isIts(k);
            if (goes) drop(i), isDropped = true;
        }
        return isDropped;
    });
    return isEdited && !surfaces.empty();
}

bool SurfaceOffsetTool::onCosDeleted(MO_Curve_on_Surface* curve) {
    if (VO_undo_is_active()) return true;
    return MO_cmd_edit(command(), [=](BaseCommand& object) {
        auto& tool = static_cast<SurfaceOffsetTool&>(object);
        return std::erase(tool.curves, Input<MO_Curve_on_Surface*>(curve)) +
                   std::erase(tool.onResults, Output<MO_Curve_on_Surface*>{curve}) >
               0;
    });
}
