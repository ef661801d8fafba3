// A subdivision body: a cage of faces, and the smooth surface that it stands for. VoObject.h tells how wrappers live.
//
// The body lies on a group node (VoSubdivNode), and its surfaces below that, one for each face with four corners and as many as it has
// corners for others. They follow every change of the cage. Edges of the cage can be creased: the sharpness goes from 0 for a smooth edge
// to 1 for one that stays as sharp as in the cage.
//
// What a program changes here can be undone, but for what the surfaces wear.
#pragma once
#include "vorel/VoObject.h"

class VoLayeredShader;
class VoShader;
class VoSubdivNode;
class VoSwitchShader;

class VOREL_API VoSubdiv : public VoObject {
 public:
    /// Corners run counter-clockwise, seen from outside, and count from 0.
    struct VoFaceInfo {
        int numberOfVertices;
        int* vertices;
    };
    /// Side 0 of a face runs from its first corner to the second.
    struct VoCreasedInfo {
        int face;
        int edge;
        double sharpness;
    };

    /// Stands for nothing yet.
    VoSubdiv();
    ~VoSubdiv() override;

    /// -1: there is no type for bodies.
    VoObjectType type() const override;
    /// Deletes the body, with its node and all that lies there.
    VoStatusCode deleteObject() override;
    VoObject* copyWrapper() const override;

    /// A new body on a new node at the top level, with three numbers for each vertex. Faces that share an edge run along it in opposite
    /// directions, and all hang together. Vertices inside that only two faces have in common are left out. Null, with nothing made, for
    /// faces that make no such surface, places that are no numbers, and creases of faces that there aren't; creases with a sharpness of 0
    /// or a side that the face doesn't have are passed over. Where both sides of an edge are listed, the sharper one counts.
    static VoSubdiv* create(int numberOfVertices, const double* vertices, int numberOfFaces,
                            VoFaceInfo* faces, int numberOfCreasedEdges = 0,
                            VoCreasedInfo* creasedEdges = nullptr);

    /// A new wrapper, for the caller to delete.
    VoSubdivNode* subdivNode();

    // ---- The cage. Arrays are the caller's, with as many entries as these answer; 1 when the body is gone.

    int numberOfVertices() const;
    int numberOfFaces() const;
    /// Sides of faces. An edge between two faces counts for both, and one at a border not at all.
    int numberOfCreasedEdges() const;
    /// In the world. These three answer kFailure when the body is gone, and for null.
    VoStatusCode vertices(double* vertices);
    /// The vertices of each face are a new array, for the caller to delete with delete[]. They run the other way round
    /// than in the body's own space where it is mirrored, so that its outside is outside in the world.
    VoStatusCode faces(VoFaceInfo* faces);
    VoStatusCode creasedEdges(VoCreasedInfo* edges);
    /// Around the cage, in the body's own space.
    VoStatusCode boundingBox(double* min, double* max) const;

    /// Moves the cage in the body's own space. Points are columns, as for VoDagNodeExt::setTransformation: the last column moves them, and
    /// the last row isn't read. The node's own transform becomes the identity, so that a body that had one leaves its place.
    VoStatusCode transform(double matrix[4][4]) const;

    // ---- What all its surfaces wear. kInvalidWrapper for null or when the body is gone, kInvalidArgument for a shader that is.

    VoStatusCode assignShader(VoShader* shader);
    /// On top of those that they wear.
    VoStatusCode layerShader(VoShader* shader);
    VoStatusCode assignLayeredShader(VoLayeredShader* shader);
    VoStatusCode assignSwitchShader(VoSwitchShader* shader);

 private:
    friend class VoObject;
    static VoSubdiv* getSubdiv(const VoGroupNode* node);
};
