// The triangles of a face while they come, with corners on its surface.
#pragma once
#include "nurbs/triangles/mesh_face.h"

namespace nurbs {

/// The side of a corner on which a triangle lies, as its normal is asked for.
inline ZqQuadrant quadrant(bool isBeforeU, bool isBeforeV) {
    if (isBeforeU) return isBeforeV ? ZQ_BEFORE_BOTH : ZQ_BEFORE_U;
    return isBeforeV ? ZQ_BEFORE_V : ZQ_AFTER;
}

class GrowingMesh {
 public:
    GrowingMesh(const zq_surface& surface, const Rectangle& rectangle, FaceMesh& mesh)
        : view(surface),
          rectangle(rectangle),
          vertices(mesh.vertices),
          triangles(mesh.triangles),
          onePlace(mesh.onePlace),
          passed(mesh.passed),
          covered(mesh.covered),
          m_surface(surface) {}

    // Normals are 0 where the surface has none, as in a span whose rows of control points all lie together.

    MeshVertex vertexAt(double u, double v) const;
    /// That of one side, where the surface has an edge.
    void normalAt(double u, double v, ZqQuadrant side, double* normal) const;
    /// Normals that point away from all triangles beside them, as next to a pole that isn't quite one point, become theirs. Those that
    /// are narrower than the chord don't count.
    void mendNormals(double chord);
    /// Those of the triangles beside them.
    void giveMissingNormals();

    int addVertex(const MeshVertex& vertex) {
        const int i = static_cast<int>(vertices.size());
        vertices.push_back(vertex);
        vertices.back().place = -1 - i;
        return i;
    }
    int addVertex(double u, double v) { return addVertex(vertexAt(u, v)); }
    /// Not those that a pole makes a line of.
    void addTriangle(int a, int b, int c) {
        const int atA = vertices[a].place, atB = vertices[b].place, atC = vertices[c].place;
        if (atA != atB && atB != atC && atC != atA) triangles.push_back({a, b, c});
    }

    const SurfaceView view;
    const Rectangle rectangle;
    std::vector<MeshVertex>& vertices;
    std::vector<std::array<int, 3>>& triangles;
    std::vector<std::pair<int, int>>& onePlace;
    std::vector<PassedPoint>& passed;
    double& covered;

 private:
    const zq_surface& m_surface;
};

}  // namespace nurbs
