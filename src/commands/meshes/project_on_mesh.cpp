/*
 * Lays curves onto a mesh, either along a direction or by the mesh's normals. Both commands share
 * one run, which reads the mesh, turns each curve into points, has the matching overload of `laid`
 * find the lines, and shows the resulting curves in that input's group. The directed command
 * settles its direction first, since `laid` reads it from the command.
 */
#include "commands/meshes/project_on_mesh.h"

#include "commands/meshes/mesh_input.h"
#include "commands/registry.h"
#include "display/entities/displayables.h"
#include "scene/places/world_matrices.h"

namespace {

const CommandRow along(ProjectOnMesh::kNumber, kPlainCommand, makeCommand<ProjectOnMesh>);
const CommandRow normal(ProjectOnMeshNormal::kNumber, kPlainCommand, makeCommand<ProjectOnMeshNormal>);

using Points = std::vector<qxLinear::Point>;

double asideOn(const ReadMesh& mesh, const Tolerances& tolerances) {
    // A tenth of the line tolerance, brought to the mesh's own scale: 0.01 becomes 0.001 before
    // scaling.
    return MO_matrix_scale_length(mesh.toMesh(), tolerances.lines / 10, false);
}
std::vector<qxGeom::MeshLine> laid(ProjectOnMesh& command, const ReadMesh& mesh, const Points& points) {
    // The direction is kept in world space, while the search runs in that of the mesh.
    return meshLinesAlong(mesh.sorted(), points, command.direction * mesh.toMesh(),
                          asideOn(mesh, command.tolerances));
}
std::vector<qxGeom::MeshLine> laid(ProjectOnMeshNormal& command, const ReadMesh& mesh, const Points& points) {
    return meshLinesByNormals(mesh.sorted(), mesh.places(), points, asideOn(mesh, command.tolerances));
}

}  // namespace

template class CommandOf<ProjectOnMesh>;
template class CommandOf<ProjectOnMeshNormal>;

/// A curve that no longer meets the mesh leaves an empty group.
template <class Kind>
int MeshProjectionOf<Kind>::run() {
    const ReadMesh input = mesh.read();
    // Leaves before any curve is touched, so earlier groups and results stay as they are.
    if (!input) return 1;
    bool isAny = false;
    for (CurveOntoMesh& its : curves) {
        std::vector<ZqOwned<zq_spline>> parts;
        if (const zq_spline* curve = its.curve->xyzCurve(true))
            parts = input.curvesAlong(laid(this->self(), input, input.pointsOf(*curve, tolerances.lines)),
                                      tolerances.gap);
        isAny |= !parts.empty();
        // Taken before `showIn`, which is handed the group's output and may set it.
        const Dag_node* const before = its.group;
        this->showIn(its.group, Kind::kGroupName, its.results, std::move(parts), "meshCrv");
        MO_tell_of_mesh_curves(before, its.group);
    }
    // One curve that meets the mesh is enough for success.
    return isAny ? 0 : 1;
}

int ProjectOnMesh::validate() const {
    return vector || direction.length2() > 0 ? MeshProjectionOf::validate() : -3;
}

int ProjectOnMesh::run() {
    std::vector<DagNodeInstance> all = {mesh.node.place()};
    for (const CurveOntoMesh& its : curves) all.push_back(its.curve->instance());
    qxLinear::Vector way = direction;
    groupMoves.leadThrow(way, all);
    // A vector that yields a direction wins over the one led by the groups. Where it yields none,
    // `way` replaces whatever it may have left in `direction`.
    if (!vector || !(*vector)->direction(direction)) direction = way;
    return MeshProjectionOf::run();
}

template struct MeshProjectionOf<ProjectOnMesh>;
template struct MeshProjectionOf<ProjectOnMeshNormal>;
