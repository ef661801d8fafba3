/*
 * Finds the chains of points where a mesh meets another mesh or a surface, drops the tiny ones,
 * fits curves to the rest and shows them below groups. Listeners hear of each group after it is
 * shown. For a surface the curves are also projected onto it, and a stored count of its trims
 * keeps later trims from changing what is met. A stopped run returns before it touches the shown
 * nodes or curves.
 */
#include "commands/meshes/intersect_mesh.h"

#include <algorithm>

#include "commands/meshes/mesh_input.h"
#include "commands/progress.h"
#include "commands/registry.h"
#include "commands/trim/stage_read.h"
#include "commands/trim/trim_surface.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "meshes/surface_meeting.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/project.h"

namespace {

const CommandRow withMesh(IntersectMeshes::kNumber, kPlainCommand, makeCommand<IntersectMeshes>);
const CommandRow withSurface(IntersectMeshSurface::kNumber, kDrawsOnSurfaces,
                             makeCommand<IntersectMeshSurface>);

constexpr char kGroupName[] = "isect", kCurveName[] = "meshCrv";

/// Where shapes touch, rounding leaves chains that nobody could see, nor a curve follow.
bool isCrumb(const std::vector<qxLinear::Point>& chain, double tolerance) {
    constexpr double kLargest = 4;
    // Measured from the first point only: at a tolerance of 0.01 a chain goes if all of it lies
    // within 0.04 of its start. An empty chain counts as a crumb too.
    return std::ranges::all_of(chain, [&](const qxLinear::Point& point) {
        return distance(point, chain[0]) < kLargest * tolerance;
    });
}

}  // namespace

template class CommandOf<IntersectMeshes>;
template class CommandOf<IntersectMeshSurface>;

int IntersectMeshes::run() {
    const ReadMesh a = meshes[0].read(), b = meshes[1].read();
    if (!a || !b) return 1;
    constexpr double kTolerance = 1e-4;  // lying on each other, in the world
    const double tolerance = MO_matrix_scale_length(a.toMesh(), kTolerance, false);
    // All of this happens in the space of the first mesh: the matrix takes the second one's points
    // to the world and from there into the first, and the tolerance is scaled to match.
    const std::vector<qxGeom::MeshChain> chains = qxGeom::meetMeshesEitherWay(
        a.sorted(), b.sorted(), b.toWorld() * a.toMesh(), tolerance, MO_cmd_progress());
    if (MO_cmd_is_stopped()) return kStopped;
    std::vector<qxGeom::MeshLine> lines;
    for (const qxGeom::MeshChain& chain : chains) {
        std::vector<qxLinear::Point> points;
        for (const auto& point : chain.points)
            points.push_back(qxLinear::Point(point.first.point) * a.toWorld());
        if (isCrumb(points, tolerances.gap)) continue;
        qxGeom::MeshLine& line = lines.emplace_back();
        for (const auto& point : chain.points) line.push_back(point.first);
    }
    // Both groups get curves along the same lines, fitted anew for each, because showIn takes them
    // over. This also runs when no line is left.
    for (Output<Dag_node*>& group : groups) {
        const Dag_node* const before = group;
        showIn(group, kGroupName, results, a.curvesAlong(lines, tolerances.gap), kCurveName);
        MO_tell_of_mesh_curves(before, group);
    }
    return lines.empty() ? 1 : 0;
}

/// Null for all of the surface.
std::shared_ptr<const zq_face> IntersectMeshSurface::facesToMeet() const {
    using Faces = std::shared_ptr<const zq_face>;
    // In older files: what the surface showed before it was trimmed along the curves.
    if (!stage) return MO_faces_read(surface);
    // With a stage of 2 and two trims, the surface's present region is the right one, and the
    // pointer to it owns nothing. With three trims, the state after two is read instead, and the
    // pointer to its ring keeps that state alive.
    if (DAG_get_trim_face_count(surface) <= *stage) return Faces(Faces(), DAG_get_first_trim_region(surface));
    const auto left = trimFacesAt(surface, *stage);
    return left ? Faces(left, left->ring.get()) : nullptr;
}

bool IntersectMeshSurface::replace(const CommandThing& input, const CommandThing& replacement) {
    const Dag_node* const before = surface;
    if (!CommandOf::replace(input, replacement)) return false;
    if (surface.value != before) stage.reset();
    return true;
}

int IntersectMeshSurface::run() {
    const ReadMesh input = mesh.read();
    const ZqOwned<zq_surface> inWorld = MO_copy_world_surface(surface);
    if (!input || !inWorld) return 1;
    // Counted before the first group exists, and not again while there is one: a group without a
    // count sends facesToMeet the way of older files.
    if (!stage && !group) stage = DAG_get_trim_face_count(surface);
    // The pointer that facesToMeet returns lives until this statement ends, so the faces have to
    // be copied within it.
    const ZqOwnedFaces trimmed =
        MO_copy_world_face_list(const_cast<zq_face*>(facesToMeet().get()), surface, true, surface.path());
    const zq_ob& shape = trimmed ? static_cast<const zq_ob&>(*trimmed) : *inWorld;
    const double tolerance = tolerances.gap;
    // Half of the tolerance goes to the meeting and half to the curve fitted below: 0.005 each for
    // 0.01.
    const std::vector<qxGeom::SurfaceChain> chains =
        qxGeom::meetSurface(input.sorted(), input.toWorld(), shape, tolerance / 2, MO_cmd_progress());
    if (MO_cmd_is_stopped()) return kStopped;
    std::vector<ZqOwned<zq_spline>> curves;
    UvCurves drawn;
    for (const qxGeom::SurfaceChain& chain : chains) {
        std::vector<qxLinear::Point> points;
        for (const auto& point : chain.points)
            points.push_back(qxLinear::Point(point.onMesh.point) * input.toWorld());
        if (isCrumb(points, tolerance)) continue;
        ZqOwned<zq_spline> curve = MO_curve_near_points(points, tolerance / 2);
        if (!curve) continue;
        for (UvCurve& part : MO_project_normal(*curve, *inWorld, tolerance / 2))
            drawn.push_back(std::move(part));
        curves.push_back(std::move(curve));
    }
    // Asked here because the vector is moved away below.
    const bool isAny = !curves.empty();
    const Dag_node* const before = group;
    showIn(group, kGroupName, results, std::move(curves), kCurveName);
    MO_tell_of_mesh_curves(before, group);
    // showOn comes first in the condition, so it is called even when no curve was found.
    if (!showOn(surface, onSurface, std::move(drawn)) && !isAny) return 1;
    return isAny ? 0 : 1;
}
