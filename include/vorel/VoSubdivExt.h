// More about subdivision bodies: making several at once, and their surfaces. What VoSubdiv has too is described there.
#pragma once
#include <cstddef>

#include "vorel/VoObject.h"

class VoSubdiv;
class VoSurface;

class VOREL_API VoSubdivExt : public VoObject {
 public:
    struct VoFaceInfo {
        int numberOfVertices;
        int* vertices;
    };
    struct VoCreasedInfo {
        int face;
        int edge;
        double sharpness;
    };

    /// Stands for nothing yet.
    VoSubdivExt();
    ~VoSubdivExt() override;

    VoObjectType type() const override;
    VoStatusCode deleteObject() override;
    VoObject* copyWrapper() const override;

    /// Null for nodes that carry none. These two answer new wrappers, for the caller to delete.
    static VoSubdivExt* getSubdiv(const VoGroupNode* node);
    VoGroupNode* groupNode();

    /// The creases are the second ones. Those of vertices aren't supported, and never read.
    static VoSubdivExt* createSubdiv(int numberOfVertices, const double* vertices, int numberOfFaces,
                                     VoFaceInfo* faces, int numberOfCreasedVertices,
                                     VoCreasedInfo* creasedVertices, int numberOfCreasedEdges,
                                     VoCreasedInfo* creasedEdges);
    /// The same for faces that needn't hang together: each part that does becomes a body. Where more than two meet along an edge, or two
    /// run along it in the same direction, they are taken apart. A new array of new wrappers, for the caller to delete; null and 0 for
    /// what makes no surfaces.
    static VoSubdiv** createSubdivPerComponent(size_t numberOfVertices, const double* vertices,
                                               size_t numberOfFaces, VoFaceInfo* faces,
                                               size_t numberOfCreasedVertices,
                                               const VoCreasedInfo* creasedVertices,
                                               size_t numberOfCreasedEdges, const VoCreasedInfo* creasedEdges,
                                               size_t& numberOfBodies);

    // ---- The cage

    int numberOfVertices() const;
    int numberOfFaces() const;
    int numberOfCreasedEdges() const;
    /// Where the node's own transform puts them, without the groups that it lies in.
    VoStatusCode vertices(double* vertices);
    VoStatusCode faces(VoFaceInfo* faces);
    VoStatusCode creasedEdges(VoCreasedInfo* edges);
    /// Always 0 and kFailure: vertices can't be creased.
    int numberOfCreasedVertices() const;
    VoStatusCode creasedVertices(VoCreasedInfo* vertices);

    // ---- The surfaces that are drawn, as new wrappers for the caller to delete. Null behind the last one, and for a surface of
    // another body. An instance has none: they are its original's.

    static VoSurface* firstLimitSurface(const VoSubdiv* body);
    static VoSurface* nextLimitSurface(const VoSubdiv* body, const VoSurface* surface);
    /// Lets the wrapper stand for the next one. kFailure at the end, kInvalidArgument for a surface of another body.
    static VoStatusCode nextLimitSurfaceD(const VoSubdiv* body, VoSurface* surface);
};
