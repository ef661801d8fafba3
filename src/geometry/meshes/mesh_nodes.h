// Mesh nodes made from others.
#pragma once
#include <span>
#include <vector>

#include "meshes/compact_mesh.h"
#include "tessellation/params.h"

struct Dag_node;

namespace qxDMA {

struct MeshFromNurbs {
    VODTessParams params;
    bool isBare = false;  ///< without normals of the surfaces and texture coordinates
};
/// New nodes at the top level, called "fromNurbs", that look like the surfaces and shells they were made from and lie where
/// those are in the world, below instanced groups at each place: one for each. Null for what can't be tessellated, and for shells
/// unless the parameters allow them.
std::vector<Dag_node*> makeMeshNodes(std::span<Dag_node* const> nodes, const MeshFromNurbs& how);

/// Triangles made from a surface are as it is shown: they wear a copy of its looks, with their outer sides outside.
void wearLooksOf(const Dag_node* surface, Dag_node* triangles);

/// Of a mesh or a polyset, in its own space, with the side out that users see. None for others.
qxGeom::CompactMesh trianglesSeen(const Dag_node* node);

/// Adds other meshes to a node's, wherever they are in the world, with their outer sides outside. Undoably. They stay
/// themselves. False without meshes.
bool mergeMeshes(Dag_node* target, std::span<Dag_node* const> sources);

/// The node's mesh gets other triangles, undoably. Whoever holds the mesh goes on doing so.
void replaceTriangles(Dag_node* node, qxGeom::CompactMesh triangles);

}  // namespace qxDMA
