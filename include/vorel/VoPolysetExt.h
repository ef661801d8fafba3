// Polysets made from arrays in one go.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoPolyset;

class VOREL_API VoPolysetExt {
 public:
    VoPolysetExt() = delete;

    enum VoPolysetWinding : int { kClockwise = 0, kCounterClockwise = 1 };

    /// A polyset on a new node at the top level. Vertices and normals are three numbers each, texture coordinates two; the
    /// last two arrays may be null. With `triangles`, each polygon is three vertices of `corners`; otherwise each begins with
    /// the number of its corners. `polyset` is a new wrapper, for the caller to delete. kInvalidArgument, and nothing new,
    /// for a corner that there isn't; kFailure without a scene.
    /// While the environment has VOREL_LARGE_MESH, triangles without texture coordinates become a mesh, which takes far less
    /// memory: `polyset` is null then.
    static VoStatusCode create(VoPolyset*& polyset, bool triangles, int numVertices, const float* vertices,
                               const float* normals, const float* sts, int numPolygons, const int* corners,
                               VoPolysetWinding winding);

    // Whether wrappers may be held on to while others of the polyset's polygons or vertices go. They always may: neither has
    // an effect.
    static VoStatusCode setIsGlobalPolygonRef(const VoPolyset* polyset, bool on);
    static VoStatusCode setIsGlobalVertexRef(const VoPolyset* polyset, bool on);
};
