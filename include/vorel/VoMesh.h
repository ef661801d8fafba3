// A triangle mesh, on a mesh node of the scene. VoObject.h tells how wrappers live.
//
// Arrays hold three numbers for each vertex or normal, two for each pair of texture coordinates, and three vertices, counted
// from 0, for each triangle, counter-clockwise around its outer side. Operations answer kInvalidWrapper, null, -1 or false
// when the mesh is gone. Changes of a mesh can't be undone; making and deleting one can.
#pragma once
#include "vorel/VoObject.h"

struct Dag_node;
struct VoRenderInfo;
class VoTM;

class VOREL_API VoMesh : public VoObject {
 public:
    /// Stands for nothing yet.
    VoMesh();
    ~VoMesh() override;

    VoObjectType type() const override;
    /// Deletes the mesh, with its node.
    VoStatusCode deleteObject() override;
    VoObject* copyWrapper() const override;

    /// Makes a mesh on a new node at the top level; the wrapper stands for it afterwards. Normals and texture coordinates may
    /// be null: missing normals are computed, given ones made 1 long. kInvalidArgument for a triangle with a vertex that
    /// there isn't, kFailure without a scene.
    VoStatusCode create(int numVertices, const float* vertices, int numTriangles, const int* triangles,
                        const float* normals = nullptr, const float* uvs = nullptr);

    /// A new wrapper of the node, for the caller to delete. Null for a mesh without one.
    VoMeshNode* meshNode() const;

    // ---- Reading. The arrays are the mesh's own, and valid until it changes.

    int numberOfVertices() const;
    int numberOfTriangles() const;
    const float* vertices() const;
    const int* triangles() const;
    /// Computes them where there are none.
    const float* normals() const;
    /// Null where there are none.
    const float* uvs() const;

    /// kFailure for a mesh without vertices.
    VoStatusCode boundingBox(double* min, double* max) const;
    /// What of the texture coordinates counts as 0 to 1: the smallest u and v, then the largest ones.
    void uvRange(float* range) const;
    VoStatusCode setUVRange(const float* range);

    /// New arrays, for the caller to delete with delete[]: the vertices, or the normals made 1 long, seen through a matrix.
    float* affectedVertices(const VoTM& tm) const;
    float* affectedNormals(const VoTM& tm) const;

    // ---- Changes

    /// One for each vertex. kInvalidWrapper for null, too.
    VoStatusCode setNormals(const float* normals);
    VoStatusCode setUVs(const float* uvs);
    VoStatusCode transform(double matrix[4][4]);

    /// Joins vertices that are equal in everything, and drops those that no triangle uses.
    VoStatusCode compact();
    /// Joins vertices that are no further apart than this along any axis; 0.1 at most. Normals and texture coordinates go.
    VoStatusCode mergeVertices(float tolerance);
    VoStatusCode removeDuplicateTris();

    // ---- How it is drawn

    int drawFlag() const;             ///< a word of bits
    bool isDrawFlag(int bits) const;  ///< any of them is set
    VoStatusCode setDrawFlag(int word);
    VoStatusCode setDrawFlag(int bits, bool on);
    /// Each triangle in one shade.
    bool isFlatShaded() const;
    VoStatusCode setFlatShaded(bool on);

    // ---- Its looks. None of this can be undone. Layers are walked from the top down; null when there is none.

    /// The only one from now on. kFailure without a node.
    VoStatusCode assignShader(const VoShader* shader);
    /// Its members, the last one on top.
    VoStatusCode assignLayeredShader(const VoLayeredShader* shader);
    /// The shader that it shows.
    VoStatusCode assignSwitchShader(const VoSwitchShader* shader);
    /// On top of those that are there.
    VoStatusCode layerShader(const VoShader* shader);
    VoShader* firstShader() const;
    /// The first one for null.
    VoShader* nextShader(const VoShader* shader) const;
    /// Lets the wrapper stand for the next one. kFailure at the end.
    VoStatusCode nextShaderD(VoShader* shader) const;
    /// Through which its shaders came.
    VoLayeredShader* getLayeredShader() const;
    VoSwitchShader* getSwitchShader() const;
    /// kFailure without a node. Setting answers kInvalidArgument, and changes nothing, for numbers out of their ranges.
    VoStatusCode renderInfo(VoRenderInfo& info) const;
    VoStatusCode setRenderInfo(const VoRenderInfo& info);

 protected:
    friend class VoFriend;
    explicit VoMesh(Dag_node* node);

 private:
    Dag_node* m_parent = nullptr;
};
