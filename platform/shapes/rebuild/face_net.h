// Faces that hang together, as one net of triangles whose corners know their places on them.
#pragma once
#include <array>
#include <vector>

#include "meshes/compact_mesh.h"
#include "nurbs/triangles/mesh_face.h"
#include "shapes/rebuild/face_ground.h"

/// Corners that faces have in common are one point.
struct FaceNet {
    std::vector<qxLinear::Point> points;
    std::vector<qxGeom::Triangle> triangles;  ///< none where a face can't be meshed
    std::vector<std::array<GroundPlace, 3>> corners;

    FaceNet(const zq_face* faces, const nurbs::MeshLimits& limits);

    /// The ways along edges that have one triangle. Each ends where it begins.
    std::vector<std::vector<int32_t>> borders() const;
    /// The one of them next to a point. Both ends of a tube are as long as each other.
    std::vector<int32_t> border(const qxLinear::Point& beside) const;
};
