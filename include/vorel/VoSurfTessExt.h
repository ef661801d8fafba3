// One surface as triangles in plain arrays.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoSurface;

class VOREL_API VoSurfTessExt {
 public:
    VoSurfTessExt() = delete;

    /// The tolerance, in the surface's own space, is at least 1e-6; parameters are halved `maxSubdivisionLevel` times at most.
    /// Vertices and normals are three numbers each, texture coordinates two, which are the surface's parameters; `uvRange`
    /// receives the smallest u and v of the whole surface, then the largest ones. Triangles are three vertices. freeArrays
    /// takes the arrays back, whatever the status. kInvalidWrapper for a surface without a node, kFailure when nothing could be made.
    static VoStatusCode tessellate(const VoSurface* surface, double tolerance, int maxSubdivisionLevel,
                                   int* numVertices, float** vertices, float** normals, float** uvs,
                                   float* uvRange, int* numTriangles, int** triangles);
    static void freeArrays(float* vertices, float* normals, float* uvs, int* triangles);
};
