// Triangles as a camera sees them: in its own space, without what faces away or lies beyond its clipping planes.
#pragma once
#include <memory>
#include <vector>

#include "base/linear/matrix.h"
#include "meshes/compact_mesh.h"

struct AR_Body;
struct AR_camera_info;

/// Its eye is the origin, x runs to the right in the picture, y upwards, and what it looks at has negative z.
struct AR_View {
    qxLinear::AffineMatrix fromWorld = {};
    bool isPerspective = true;
    double nearClip = 0.1, farClip = 10000;  ///< distances
    /// How far the picture reaches to the right and upwards, for each unit of distance; as the camera has it, at least as far as any
    /// way in which its film fits a picture of that aspect. 0 for no end: without perspective, lenses say nothing.
    double reach[2] = {0, 0};
};
/// The aspect is the picture's width over its height.
AR_View AR_view_of(const AR_camera_info* camera, double aspect);

/// On which side of each triangle the eye is, without a look at its points.
class AR_Sides {
 public:
    explicit AR_Sides(const qxGeom::CompactMesh& mesh);
    /// Adds the triangles whose outer side the eye sees, from wherever the mesh's space is led to the camera's.
    void appendFacing(const qxLinear::AffineMatrix& toCamera, bool isPerspective,
                      const std::vector<qxGeom::Triangle>& from, std::vector<qxGeom::Triangle>& to) const;

 private:
    using Four = float __attribute__((vector_size(16)));
    /// Four of them: a x + b y + c z = d, from the middle of the mesh.
    struct Planes {
        Four a, b, c, d;
    };
    /// Between which a, b, c and d the planes of some neighbours lie. Mostly that tells enough, and neither planes nor triangles are read.
    struct Patch {
        Four middle, reach;
    };
    qxLinear::Point m_middle;
    std::vector<Planes> m_planes;
    std::vector<Patch> m_patches;
};

class AR_Seen {
 public:
    std::vector<qxGeom::Float3> points;
    std::vector<qxGeom::Float3> laterPoints;  ///< when the picture's time ends; empty for what doesn't move
    std::vector<qxGeom::Triangle> triangles;  ///< counter-clockwise around their outer side

    struct Corner {
        qxGeom::Float3 normal;  ///< to the side that is seen; 0 where the mesh has none
        qxGeom::Float2 uv;      ///< on the texture, from 0 to 1
    };
    /// Worked out when it is asked for: much of what a camera sees is hidden by something else.
    Corner corner(size_t triangle, size_t corner) const;
    /// Its outer side looks away from the eye.
    bool facesAway(const qxGeom::Triangle& triangle) const;

 private:
    friend class AR_Sight;
    /// A point where an edge meets a clipping plane.
    struct Cut {
        int32_t from, to;
        float part;
    };
    Corner at(int32_t point) const;

    std::shared_ptr<const qxGeom::CompactMesh>
        m_mesh;  ///< its vertices are the first points, and cuts the others
    std::vector<Cut> m_cuts;
    qxLinear::AffineMatrixFlt m_normals;  ///< from the mesh to the camera
    bool m_isPerspective = true, m_showsBothSides = true;
};

/// Nothing for a view that sees nothing: its planes have to lie before the eye, the far one behind the near one. What triangles consist
/// of is finite. Pass the same record for one body after the other: it keeps its memory.
void AR_see(const AR_Body& body, const AR_View& view, AR_Seen& seen);
