// Nodes of the scene become triangles.
#pragma once
#include <memory>
#include <span>
#include <vector>

#include "base/linear/matrix.h"
#include "meshes/compact_mesh.h"
#include "nurbs/fwd.h"
#include "tessellation/params.h"

class DagNodeInstance;
struct Dag_node;
struct Spline_surface;
namespace qxUtil {
class Progress;
}

/// What of a surface or shell is shown: its faces, or the whole surface. Null for other geometry.
const zq_ob* MO_shown_geometry(const Spline_surface* record);
const zq_ob* MO_shown_geometry(const Dag_node* node);

/// Wherever the nodes appear that the function accepts, below a node or in the current scene for null. What is invisible,
/// by itself, by its group or by its layer, is left out.
std::vector<DagNodeInstance> MO_shown_appearances(Dag_node* top, bool (*accepts)(const Dag_node* node));

/// The parameters, whose lengths are the world's, in the node's own space: with a stretched node the direction counts that grows most.
VODTessParams MO_tess_params_in(const Dag_node* node, const VODTessParams& worldParams);
/// The same for the space that a matrix leads from.
VODTessParams MO_tess_params_in(const qxLinear::AffineMatrix& toWorld, const VODTessParams& worldParams);

/// How a node's space leads to the world through a node above it, or itself. Below instanced groups there are several ways.
struct MO_Ways {
    qxLinear::AffineMatrix first;
    qxLinear::AffineMatrix widest;  ///< in which lengths grow most
};
MO_Ways MO_ways_through(const Dag_node* top, const Dag_node* node);

/// A mesh for each node, in the node's own space, its outer side where the node's normals point; null for nodes without a
/// surface or shell, and where it fails. All cores work on it. A stop by the user leaves null behind.
std::vector<std::unique_ptr<qxGeom::CompactMesh>> MO_tessellate_nodes(std::span<Dag_node* const> nodes,
                                                                      const VODTessParams& worldParams,
                                                                      qxUtil::Progress* progress = nullptr);
/// The same where each node's space leads to the world by the matrix beside it.
std::vector<std::unique_ptr<qxGeom::CompactMesh>> MO_tessellate_nodes(
    std::span<Dag_node* const> nodes, std::span<const qxLinear::AffineMatrix> toWorld,
    const VODTessParams& worldParams, qxUtil::Progress* progress = nullptr);
/// The same by servers, where the program has some (geometry/meshes/servers.h).
std::vector<std::unique_ptr<qxGeom::CompactMesh>> MO_tessellate_nodes_by_servers(
    std::span<Dag_node* const> nodes, const VODTessParams& worldParams);
