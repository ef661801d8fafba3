// The geometry of nodes as it stands in the scene, copied for the caller to work on. What a node doesn't hold gives null.
//
// "World" is the node's placement in the scene. "Global" has an active construction plane as its last step, which is how users
// read and type places. With a path, the way up leads through the instances that it names.
#pragma once
#include <memory>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/faces/faces.h"

struct Dag_node;
struct Dag_path;
class DagNodeInstance;
struct MO_Curve_on_Surface;

namespace qxGeom {
struct CompactMesh;
}

ZqOwned<zq_spline> MO_copy_world_spline(const Dag_node* node, const Dag_path* path = nullptr);
ZqOwned<zq_spline> MO_copy_global_spline(const Dag_node* node, const Dag_path* path = nullptr);
/// All splines of a curve or a face node as the pieces of one curve, whether or not they meet.
ZqOwned<zq_curve> MO_copy_world_curve(const Dag_node* node, const Dag_path* path = nullptr);

/// Where the curve lies in the surface's domain, within the tolerance for curves.
ZqOwned<zq_curve> MO_copy_world_curve_on_surface(const MO_Curve_on_Surface* curve,
                                                 const Dag_path* path = nullptr);
/// The line of a surface along which v is constant, or u.
ZqOwned<zq_spline> MO_copy_world_parameter_line(const Dag_node* node, bool constantV, double value,
                                                const Dag_path* path = nullptr);

/// Surfaces are rational afterwards.
ZqOwned<zq_surface> MO_copy_world_surface(const Dag_node* node, const Dag_path* path = nullptr);
ZqOwned<zq_surface> MO_copy_global_surface(const Dag_node* node, const Dag_path* path = nullptr);
ZqOwned<zq_shell> MO_copy_world_shell(const Dag_node* node, const Dag_path* path = nullptr);

/// The faces of a trimmed surface, on a copy of it or on none; or those of a shell, which always keep theirs.
ZqOwnedFaces MO_copy_world_node_geometry(const Dag_node* node, bool withSurface = true, bool inWorld = true,
                                         const Dag_path* path = nullptr);
/// The same for other faces of the node's surface, as those after an earlier trim.
ZqOwnedFaces MO_copy_world_face_list(zq_face* faces, const Dag_node* node, bool withSurface = true,
                                     const Dag_path* path = nullptr);
/// The n-th face of either, counted from 0, on a surface of its own.
ZqOwnedFaces MO_copy_world_face(const Dag_node* node, int n, const Dag_path* path = nullptr);

/// All of a surface, a shell or a face node, for who joins or reads them as a whole; each on a surface of its own, and showing the side
/// that users see. The caller owns them.
void MO_copy_world_faces(const DagNodeInstance& instance, std::vector<zq_face*>& faces);

std::unique_ptr<qxGeom::CompactMesh> MO_copy_world_mesh(const Dag_node* node, const Dag_path* path = nullptr);
