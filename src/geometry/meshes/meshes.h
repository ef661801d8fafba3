// The mesh of a mesh node, with what the scene keeps beside it. None of these functions accepts null unless it says so.
#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "meshes/compact_mesh.h"

struct AR_ObjectInfo;
struct PS_Polygon;
struct PS_Polyset;
struct PS_Vertex;

struct MO_Mesh {
    qxGeom::CompactMesh mesh;
    AR_ObjectInfo* renderInfo = nullptr;  ///< owned
    uint32_t drawFlags = 0;               ///< those of geometry records
    std::vector<float> values = {};       ///< of an analysis, for each vertex; see geometry/meshes/shown.h
    bool flatShaded = false;              ///< drawn with normals of triangles, too
};

/// From arrays: three numbers for each vertex and normal, three vertices for each triangle. Without triangles they are left
/// to be filled in; without normals the mesh has none.
MO_Mesh* MO_meshCreateFromArrays(int vertexCount, const float* vertices, int triangleCount,
                                 const int32_t* triangles, const float* normals = nullptr);
MO_Mesh* MO_meshCreate(qxGeom::CompactMesh mesh);
/// The geometry and the kind of shading; nothing else of what belongs to the other one.
MO_Mesh* MO_meshCopy(const MO_Mesh* other);
/// Says that the mesh goes before anything of it has gone. Null does nothing.
void MO_meshFree(MO_Mesh* mesh);

MO_Mesh* MO_meshFromPolyset(const PS_Polyset* polyset);
PS_Polyset* MO_meshToPolyset(const MO_Mesh* mesh);

/// Computes the normals that are missing: of vertices always, of triangles for flat shading.
void MO_meshEnsureNormals(MO_Mesh* mesh);
void MO_meshTransform(MO_Mesh* mesh, const double matrix[4][4]);
/// Smallest u and v, then the largest ones; 0 to 1 where the mesh has no range.
void MO_meshGetUVRange(const MO_Mesh* mesh, float range[4]);
void MO_meshSetUVRange(MO_Mesh* mesh, const float range[4]);
/// Frees the one that is there.
void MO_meshSetRenderInfo(MO_Mesh* mesh, AR_ObjectInfo* info);

/// Whether the triangles make a body. Found out once, until the mesh changes.
std::shared_ptr<const qxGeom::MeshCharacteristics> MO_meshCharacteristics(const MO_Mesh* mesh);

// ---- Polysets of nodes, with what hangs on them

void MO_polysetFree(PS_Polyset* polyset);
/// Without render information and hangers, which belong to the other one.
PS_Polyset* MO_polysetCopy(const PS_Polyset* polyset);
/// Selection sets and wrappers let go of an element that is about to end.
void MO_polysetVertexEnds(PS_Vertex* vertex);
void MO_polygonEnds(PS_Polygon* polygon);
