// Kernel objects become triangle meshes, many at once on all cores.
#pragma once
#include <memory>
#include <span>
#include <vector>

#include "meshes/compact_mesh.h"
#include "nurbs/fwd.h"
#include "tessellation/params.h"

namespace nurbs {
struct MeshLimits;
struct Tessellation;
}  // namespace nurbs
namespace qxUtil {
class Progress;
}

namespace qxTess {

/// Faces keep vertices of their own, with exact normals; along joints they lie on the same points. Texture coordinates are the
/// surface's parameters, whose range is that of the whole surface, whatever trims leave of it. Of several surfaces they are
/// shares of the way across each, from 0 to 1.
struct Mesh {
    qxGeom::CompactMesh mesh;
    int failedFaces = 0;
};
/// A surface, a face with those behind it in its ring, or a shell. Without triangles when nothing could be made.
Mesh tessellate(const zq_ob* geometry, const nurbs::MeshLimits& limits);
Mesh tessellate(const zq_ob* geometry, const VODTessParams& params);
/// The same of triangles that are there already.
Mesh meshOf(const nurbs::Tessellation& made);

/// Faces share the vertices along their joints: a closed body becomes a closed mesh. It has neither normals nor texture
/// coordinates.
Mesh tessellateJoined(const zq_ob* geometry, const VODTessParams& params);
/// The same with a mesh for each face. Where these meet, they have the same points.
std::vector<Mesh> tessellateFaces(const zq_ob* geometry, const VODTessParams& params);

/// A batch. Objects that yield no mesh have none; with their `failOnAny`, that is so when one face fails. After a stop by the
/// user, which `progress` tells, those that weren't reached have none either.
struct Request {
    const zq_ob* geometry;
    VODTessParams params;
};
std::vector<std::unique_ptr<qxGeom::CompactMesh>> tessellate(std::span<const Request> requests,
                                                             qxUtil::Progress* progress = nullptr);

}  // namespace qxTess
