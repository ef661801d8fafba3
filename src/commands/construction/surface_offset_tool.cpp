#include "commands/construction/surface_offset_tool.h"

#include <algorithm>
#include <set>

#include "base/box_tree.h"
#include "base/groups.h"
#include "base/os/tasks.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "commands/registry.h"
#include "commands/results_of.h"
#include "commands/trim/absent.h"
#include "commands/trim/drawers.h"
#include "geometry/trims/faces_by_stage.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/faces.h"
#include "shapes/fingerprint.h"
#include "shapes/offsets/steady_pieces.h"

namespace {

const CommandRow row(SurfaceOffsetTool::kNumber, kDrawsOnSurfaces | kReadsCurvesOnSurfaces,
                     makeCommand<SurfaceOffsetTool>);

constexpr double kSeenOff = 1.01;  // of the tolerance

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

std::vector<int32_t*> SurfaceOffsetTool::stagesCounted(const Dag_node* surface) {
    std::vector<int32_t*> counted;
    for (SurfaceInShell& its : surfaces)
        if (its.surface->node() == surface && its.stage) counted.push_back(&*its.stage);
    return counted;
}

bool SurfaceOffsetTool::takeWall(Dag_node* wall, std::span<Dag_node* const> beside) {
    return takeInto(surfaces, wall, beside, [](const SurfaceInShell& its) { return its.surface->node(); });
}

/// Surfaces that may hang together, and depend on no others.
struct SurfaceOffsetTool::Together {
    std::vector<size_t> members;  ///< numbers of surfaces
    uint64_t of = 0;              ///< a number for what they are made of
    bool isStill = false;         ///< as the last run left them
    OffsetShell made = {};

    void offset(std::span<const ShellPart> parts, const ShellOffset& how) {
        std::vector<ShellPart> own;
        for (const size_t i : members) own.push_back(parts[i]);
        made = MS_offset_shell(own, how);
    }
    /// Each surface knows its side by itself from now on: the first one, which has told it, may go. Where they don't go together, as a copy
    /// that comes to lie on its original, that says nothing about the sides of those that were there before.
    void keepSides(std::span<ShellPart> parts, std::span<SurfaceInShell> surfaces, double tolerance) const {
        const bool goTogether = std::ranges::all_of(made.sides[0], [=](const ShellPiece& piece) {
            return piece.made.status == OffsetSurface::Made && piece.made.deviation <= tolerance;
        });
        for (size_t i = 0; i < members.size(); ++i) {
            SurfaceInShell& its = surfaces[members[i]];
            if (!goTogether && !its.first.nodes.empty()) continue;
            parts[members[i]].isTurned = made.areTurned[i];
            its.isTurned = its.surface->isMirrored() != parts[members[i]].isTurned;
        }
    }
};

namespace {

/// By their boxes.
std::vector<std::vector<size_t>> neighbours(std::span<const ShellPart> parts, double gap) {
    std::vector<qx::Box> boxes(parts.size());
    for (size_t i = 0; i < parts.size(); ++i)
        if (const zq_mmbox* const box = parts[i].surface ? zq_box(parts[i].surface) : nullptr)
            for (const double* corner : {box->min, box->max}) boxes[i].include(qxLinear::Point(corner));
    const auto areNear = [=](const qx::Box& a, const qx::Box& b) { return distance2(a, b) <= gap * gap; };
    qx::Groups<> groups(parts.size());
    qx::BoxTree(boxes).forPairs(areNear, [&](int32_t a, int32_t b) {
        if (areNear(boxes[a], boxes[b])) groups.join(a, b);
    });
    std::vector<std::vector<size_t>> all(parts.size());
    for (size_t i = 0; i < parts.size(); ++i) all[groups.of(int32_t(i))].push_back(i);
    std::erase_if(all, [](const auto& members) { return members.empty(); });
    return all;
}

}  // namespace

bool SurfaceOffsetTool::isStill(const Together& its) const {
    return wallsBefore.knows(its.of) && std::ranges::all_of(its.members, [&](size_t i) {
               const SurfaceInShell& surface = surfaces[i];
               return surface.first.made.isStill(its.of, surface.first.nodes) &&
                      (!bothSides || surface.second.made.isStill(its.of, surface.second.nodes));
           });
}

/// What can't be offset any more keeps its last results. What is as it was isn't offset again.
int SurfaceOffsetTool::run() {
    std::vector<ZqOwned<zq_surface>> shapes;
    std::vector<ZqOwnedFaces> faces;
    std::vector<ShellPart> parts;
    for (SurfaceInShell& its : surfaces) {
        if (MO_is_absent(its.surface->node())) {
            for (SurfaceInShell::Results* side : {&its.first, &its.second})
                MO_wait_together(side->nodes), side->made = {};
            shapes.emplace_back(), faces.emplace_back(), parts.push_back({nullptr});
            continue;
        }
        if (!its.stage) its.stage = DAG_get_trim_face_count(its.surface->node());
        shapes.push_back(MO_copy_world_surface(its.surface->node(), its.surface->path()));
        auto left = MO_copy_faces_by_stage(its.surface, *its.stage);
        if (!left) shapes.back() = nullptr;
        faces.push_back(left ? std::move(*left) : nullptr);
        if (faces.back()) TR_setFaceSurface(faces.back().get(), shapes.back().get());
        // The offset of a mirror image is the offset's mirror image, though normals point to the other side there.
        parts.push_back({shapes.back().get(), faces.back().get(), its.surface->isMirrored() != its.isTurned});
    }
    ShellOffset how;
    how.distance = distance;
    how.tolerance = tolerance, how.spanFactor = spanFactor;
    how.gap = std::max(tolerance, tolerances.apart);
    how.isTwoSided = bothSides, how.hasWalls = makesWalls && distance != 0;  // else they had no height
    const uint64_t settings =
        Fingerprint::of(distance, tolerance, spanFactor, how.gap, bothSides, makesWalls, command()->surfaces);

    const auto fingerprintOf = [&](const std::vector<size_t>& members) {
        Fingerprint of;
        of.add(settings);
        for (const size_t i : members)
            of.add(parts[i].surface), of.add(parts[i].faces), of.add(parts[i].isTurned);
        return of.value();
    };
    std::vector<Together> all;
    for (std::vector<size_t>& members : neighbours(parts, how.gap)) {
        if (MO_is_absent(surfaces[members[0]].surface->node())) continue;
        const uint64_t of = fingerprintOf(members);
        all.push_back({std::move(members), of});
    }
    std::vector<Together*> few, many;  // the many have all cores to themselves, one after the other
    constexpr size_t kMany = 16;
    for (Together& its : all)
        if (!(its.isStill = isStill(its))) (its.members.size() < kMany ? few : many).push_back(&its);
    qxUtil::parallelFor(few.size(), 1, [&](size_t i) { few[i]->offset(parts, how); });
    for (Together* its : many) its->offset(parts, how);
    for (Together& its : all)
        if (!its.isStill)
            its.keepSides(parts, surfaces, kSeenOff * tolerance), its.of = fingerprintOf(its.members);

    bool areAllMade = true;
    for (Together& its : all) areAllMade &= its.isStill || showTogether(its);
    std::vector<ZqOwned<zq_surface>> made;
    std::vector<CurvesBelow> below;
    bool staysOpen = false, overlaps = false, areOfBody = true;
    for (Together& its : all) {
        const auto between = wallsBefore.get(its.of, [&] {
            return WallsMade{std::move(its.made.walls), its.made.isOpen, its.made.overlaps,
                             its.made.isOfBody};
        });
        for (const ShellWall& wall : between->walls) {
            made.emplace_back(zq_srf_copy(wall.surface.get()));
            below.push_back(edgesBelow(wall, its.members, shapes));
        }
        staysOpen |= between->areOpen, overlaps |= between->doOverlap, areOfBody &= between->areOfBody;
    }
    wallsBefore.endRun();
    const auto count = int32_t(surfaces.size());
    if (!areOfBody)
        staysOpen |= countOfBody == count;
    else if (!all.empty())
        countOfBody = count;
    deviation = 0;
    for (size_t i = 0; i < surfaces.size(); ++i) {
        SurfaceInShell& its = surfaces[i];
        if (!bothSides) keepMade(0, its.second.nodes);
        showCurves(its, shapes[i].get(), faces[i] != nullptr);
        deviation = std::max(deviation, its.first.made.deviation);
        if (bothSides) deviation = std::max(deviation, its.second.made.deviation);
    }
    if (!how.hasWalls || (made.empty() && areAllMade)) {
        keepMade(0, walls);
    } else if (areAllMade) {
        showWalls(std::move(made), below);
    }
    std::vector<Dag_node*> between(walls.begin(), walls.end());
    gather(wallGroup, between, "Offset Wall", 1);
    if (wallGroup) between = {wallGroup};
    gatherSides(bothSides, between);
    return surfaces.empty()                   ? NoSurfaces
           : !areAllMade                      ? NotAllMade
           : deviation > kSeenOff * tolerance ? StaysOff
           : staysOpen                        ? StaysOpen
           : overlaps                         ? Overlaps
                                              : 0;
}

CurvesBelow SurfaceOffsetTool::edgesBelow(const ShellWall& wall, std::span<const size_t> members,
                                          std::span<const ZqOwned<zq_surface>> shapes) {
    CurvesBelow all;
    for (const ShellWall::Foot& foot : wall.feet) {
        const size_t number = members[foot.part];
        const zq_surface& shape = *shapes[number];
        const auto isIt = [&](const EdgeBelowWall& known) {
            const qxLinear::Vector away = nurbs::pointAt(shape, known.uv[0], known.uv[1]) - foot.place;
            return away.length() <= std::max(tolerance, tolerances.apart);
        };
        std::vector<EdgeBelowWall>& edges = surfaces[number].edges;
        if (const auto known = std::ranges::find_if(edges, isIt); known != edges.end()) {
            all.push_back(known->number);
            continue;
        }
        EdgeBelowWall edge{++lastEdge};
        if (zq_cls_pt_srf(&shape, foot.place.data(), edge.uv.data()) == 1)
            edges.push_back(edge), all.push_back(edge.number);
    }
    std::ranges::sort(all);
    return all;
}

void SurfaceOffsetTool::showWalls(std::vector<ZqOwned<zq_surface>> made,
                                  const std::vector<CurvesBelow>& below) {
    std::vector<const zq_surface*> shapes;
    for (const ZqOwned<zq_surface>& wall : made) shapes.push_back(wall.get());
    if (wallsOver.below != below || walls.size() != below.size())
        wallsOver.follow(*command(), shapes, below, walls);
    keepMade(made.size(), walls);
    wallsOver.below.resize(walls.size());
    for (size_t i = 0; i < made.size(); ++i) show(walls[i], made[i].release(), "wall");
    std::set<uint64_t> known;
    for (const CurvesBelow& its : wallsOver.below) known.insert(its.begin(), its.end());
    for (SurfaceInShell& its : surfaces)
        std::erase_if(its.edges, [&](const EdgeBelowWall& edge) { return !known.contains(edge.number); });
}

bool SurfaceOffsetTool::showTogether(Together& its) {
    bool areAllMade = true;
    for (const int side : {0, 1}) {
        if (side && !bothSides) break;
        std::vector<std::vector<ShellPiece*>> piecesOf(its.members.size());
        for (ShellPiece& piece : its.made.sides[side]) piecesOf[piece.part].push_back(&piece);
        for (size_t i = 0; i < its.members.size(); ++i) {
            std::vector<ShellPiece*>& pieces = piecesOf[i];
            SurfaceInShell& surface = surfaces[its.members[i]];
            SurfaceInShell::Results& results = side ? surface.second : surface.first;
            results.made.deviation = 0;
            for (const ShellPiece* piece : pieces)
                results.made.deviation = std::max(results.made.deviation, piece->made.deviation);
            if (pieces.empty() || std::ranges::any_of(pieces, [](const ShellPiece* p) {
                    return p->made.status != OffsetSurface::Made;
                })) {
                areAllMade = false;
                continue;
            }
            std::erase_if(pieces, [](const ShellPiece* p) { return !p->made.surface; });
            const auto surfaceOf = [](const ShellPiece* piece) { return piece->made.surface.get(); };
            command_fields::keepPlaces(*command(), pieces, surfaceOf, results.nodes,
                                       ShapeOrder::AlongSurfaces);
            keepMade(pieces.size(), results.nodes);
            for (size_t k = 0; k < pieces.size(); ++k)
                show(results.nodes[k], std::move(pieces[k]->made.surface), std::move(pieces[k]->faces),
                     "offset");
            results.made.note(its.of, results.nodes);
        }
    }
    return areAllMade;
}

/// What others have drawn lines with on a result. Nothing while something goes along copies, for these have to stay.
static std::set<const Dag_node*> thingsDrawnOn(const Dag_node* result, const MO_Command* maker,
                                               CurveDrawings& drawings) {
    std::set<const Dag_node*> things;
    for (const auto* curve = DAG_get_curves_on_surface(result); curve; curve = curve->next) {
        const MO_Command* const drawer = MO_cos_drawer(curve);
        if (drawer == maker &&
            (MO_cos_is_trim_boundary(curve) || !MO_cmd_users(curve, NodeUse::Read).empty()))
            return {};
        if (drawer && drawer != maker) things.insert(drawings.sourceOf(curve));
    }
    things.erase(nullptr);
    return things;
}

/// Those on the surface, in the parameters of its results. Where the same thing meets a result, it has a line of its own there.
void SurfaceOffsetTool::showCurves(SurfaceInShell& its, const zq_surface* shape, bool isTrimmed) {
    its.curves.clear();
    auto* curve = takesCurves ? DAG_get_curves_on_surface(its.surface->node()) : nullptr;
    for (; curve; curve = curve->next)
        if (int(curve->trimStage) <= its.stage && !MO_cos_is_hidden(curve) &&
            !MO_cos_is_trim_boundary(curve) && !DAG_is_curve_waiting(curve) && !followsFrom(command(), curve))
            its.curves.push_back(curve);
    std::vector<const zq_spline*> lines;
    for (const MO_Curve_on_Surface* each : its.curves) lines.push_back(each->spline);
    const std::vector<ZqOwned<zq_spline>> onResults =
        MS_lines_on_steady_pieces(shape, isTrimmed, lines, tolerance);
    CurveDrawings drawings;
    for (SurfaceInShell::Results* side : {&its.first, &its.second}) {
        std::erase_if(side->curves, [](const auto& drawn) {  // with its surface
            return !drawn.value || DAG_is_deleted(drawn->surfaceNode);
        });
        CurvesByNode drawn;
        for (Dag_node* node : side->nodes) {
            const std::set<const Dag_node*> drawnThere = thingsDrawnOn(node, command(), drawings);
            const ZqOwned<zq_surface> made = lines.empty() ? nullptr : MO_copy_world_surface(node);
            const bool isOnPlane = made && shape && MS_is_on_plane(*shape, *made);
            UvCurves copies;
            for (size_t i = 0; i < its.curves.size(); ++i) {
                if (drawnThere.contains(drawings.sourceOf(its.curves[i]))) continue;
                ZqOwned<zq_spline> line =
                    isOnPlane ? MS_line_on_plane(*shape, *lines[i], *made, distance, tolerance)
                              : ZqOwned<zq_spline>(onResults[i] ? zq_copy(onResults[i].get()) : nullptr);
                if (line) copies.push_back({std::move(line), MO_cos_sides(its.curves[i])});
            }
            if (node && !copies.empty()) drawn.emplace_back(node, std::move(copies));
        }
        showOnEach(side->curves, std::move(drawn));
    }
}
