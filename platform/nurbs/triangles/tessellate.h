// Surfaces, faces and shells as triangles. Faces that are joined share the points of their common edges, so a closed
// shell becomes a closed mesh.
#pragma once
#include <string>

#include "nurbs/triangles/mesh_face.h"

namespace nurbs {

struct Tessellation {
    /// One mesh for each face, in ring order. `MeshVertex::place` numbers the points of the whole tessellation from 0
    /// on: corners with the same number are one point.
    std::vector<FaceMesh> faces;
    std::vector<MeshStatus> status;  ///< of each face; one that failed has no triangles
    int places = 0;

    bool done() const;
};

/// A surface, a face with those that follow in its ring, or a shell; on all cores. Triangles run counter-clockwise
/// around the normals, which are the faces' own: a face with flipped normal has both turned.
Tessellation tessellate(const zq_ob* object, const MeshLimits& limits);
/// The same for one face alone. Its points on edges are those that its neighbours have too.
Tessellation tessellateFace(const zq_face* face, const MeshLimits& limits);

}  // namespace nurbs

// The same for one face at a time, with settings that are filled in step by step.

struct zq_zuz_setup;
struct zq_zuz_mesh;

/// Points and triangles of a mesh. Triangle t has the corners from `offsets[t]` on: each a point, and the face's
/// parameters there, which at seams and poles differ from triangle to triangle.
struct zq_zuz_vertex {
    double P[3];
};
struct zq_zuz_vertices {
    int pointCount = 0, triangleCount = 0;
    std::vector<zq_zuz_vertex> points;
    std::vector<int> offsets, corners;
    std::vector<double> u, v;
};

zq_zuz_setup* zq_zuz_fetch_setup();
void zq_zuz_return_setup(zq_zuz_setup** setup);
/// 0: triangles. There is no other one.
int zq_zuz_setup_output_type(zq_zuz_setup* setup, int type);
/// How many lines of constant u and v are looked at, at least, before any are left out. The modes differ in how they
/// would place them; here the surface's knots and bending do that.
int zq_zuz_setup_ini_mesh_isoparam(zq_zuz_setup* setup, int modeU, int countU, double toleranceU, int modeV,
                                   int countV, double toleranceV);
int zq_zuz_setup_subd_crit_ftol(zq_zuz_setup* setup, double chord);
int zq_zuz_setup_subd_crit_max_subd_level(zq_zuz_setup* setup, int level);
int zq_zuz_setup_subd_crit_grid_eval_iso(zq_zuz_setup* setup);
int zq_zuz_write_setup(const zq_zuz_setup* setup, const std::string& filename);

/// Why there is no mesh.
enum ZqZuzError {
    ZQ_ZUZ_DONE = 0,
    ZQ_ZUZ_NO_GRID = 1,      ///< the surface can't be used
    ZQ_ZUZ_BAD_POLYGON = 2,  ///< a boundary is open or encloses nothing
    ZQ_ZUZ_CROSSING = 3,     ///< boundaries cross however finely they are drawn
    ZQ_ZUZ_SUBDIVISION = 4,
    ZQ_ZUZ_NO_SIZE = 5  ///< everything lies in one point
};
/// A face alone, or a whole surface. The mesh is given back with `zq_zuz_return_mesh`.
int zq_zuz_face(const zq_ob* object, const zq_zuz_setup* setup, zq_zuz_mesh** mesh);
void zq_zuz_return_mesh(zq_zuz_mesh** mesh);
/// One mesh of several, which are emptied; null ones are skipped. Points that faces share become one.
zq_zuz_mesh* zq_zuz_mesh_union(int count, zq_zuz_mesh** meshes);

zq_zuz_vertices* zq_zuz_vlist(const zq_zuz_mesh* mesh);
void zq_zuz_vlist_dealloc(zq_zuz_vertices** vertices);
