// A polygon of a polyset: its corners in order, each of them a vertex of the polyset. It stays the same one when others are
// deleted.
//
// Corners go by their places in the polygon, from 0 on. Operations answer kInvalidWrapper, null, -1 or false when the polygon
// is gone. Changes can't be undone. VoPolyset::deletePolygon deletes one; deleteObject only lets go of it.
#pragma once
#include "vorel/VoObject.h"

struct Dag_node;
class VoIterator;
class VoTM;

class VOREL_API VoPolygon : public VoObject {
 public:
    /// Stands for nothing yet; VoPolyset::polygonD changes that.
    VoPolygon();
    ~VoPolygon() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// A new wrapper, for the caller to delete.
    VoPolyset* polyset() const;
    /// Its number in the polyset.
    int index() const;

    // ---- Corners

    int numberOfVertices() const;
    /// A new wrapper, for the caller to delete. Null where there is no such corner.
    VoPolysetVertex* vertex(int corner) const;
    /// Lets the given wrapper stand for it. kFailure, and no change, where there is no such corner.
    VoStatusCode vertexD(int corner, VoPolysetVertex& wrapper) const;
    /// The number in the polyset of the vertex at a corner.
    int vertexPolysetIndex(int corner) const;
    /// The first corner with the vertex. -1 when there is none.
    int findVertexIndex(const VoPolysetVertex* vertex) const;
    /// In order, until the iterator answers something else than 0; `result` is its last answer.
    VoStatusCode applyIteratorToVertices(VoIterator* iterator, int& result) const;

    /// Adds corners behind the last one, by the numbers of their vertices in the polyset. kInvalidArgument for one that there
    /// isn't, kFailure when it is among several; nothing is added then.
    VoStatusCode addVertex(int vertex);
    VoStatusCode addVertices(int count, const int* vertices);
    /// The vertices stay in the polyset. kFailure where there is no such corner, and nothing is removed.
    VoStatusCode removeVertex(int corner);
    VoStatusCode removeVertices(int count, const int* corners);

    // ---- Shape

    /// Of length 1, to the outer side. kFailure for a polygon without an area.
    VoStatusCode normal(double& x, double& y, double& z) const;

    /// Stays as it is given, until it is calculated.
    VoStatusCode setNormal(double x, double y, double z);
    /// From then on the normal follows the corners.
    VoStatusCode calcNormal();

    // What a corner has in place of its vertex's. Without its own it answers that. kInvalidArgument where there is no such
    // corner, and kFailure where neither has any.

    VoStatusCode normal(int corner, double& x, double& y, double& z) const;
    VoStatusCode setNormal(int corner, double x, double y, double z);
    /// Texture coordinates.
    VoStatusCode st(int corner, double& s, double& t) const;
    VoStatusCode setSt(int corner, double s, double t);

    // How a texture lies on this polygon alone, as renderers of the program's read it. Nothing here goes by these numbers.

    bool queryPerPolyTextures() const;
    VoStatusCode setPerPolyTextures(bool on);
    VoStatusCode queryPerPolyTextureIndex(unsigned short& index) const;
    VoStatusCode setPerPolyTextureIndex(unsigned short index);
    VoStatusCode queryPerPolyTextureOther1(unsigned short& number) const;
    VoStatusCode setPerPolyTextureOther1(unsigned short number);
    VoStatusCode queryPerPolyTextureOther2(unsigned short& number) const;
    VoStatusCode setPerPolyTextureOther2(unsigned short number);
    VoStatusCode queryPerPolyTextureRotation(int& rotation) const;
    VoStatusCode setPerPolyTextureRotation(int rotation);
    VoStatusCode queryPerPolyTextureFlip(int& flip) const;
    VoStatusCode setPerPolyTextureFlip(int flip);

    /// The polyset's list of shaders that it wears: see VoPolyset::assignShader. kInvalidArgument for a list that there isn't.
    int shaderIndex() const;
    VoStatusCode setShaderIndex(int list);

    // Three numbers for each corner.
    VoStatusCode verticesWorldPosition(double* xyz) const;
    /// In the node's own space.
    VoStatusCode verticesUnaffectedPosition(double* xyz) const;
    /// Seen through a matrix.
    VoStatusCode verticesAffectedPosition(const VoTM& tm, double* xyz) const;

    // ---- A program's own data on the polygon, under a number of its choice. The bytes stay the program's: the polygon keeps
    // their address and size.

    /// kFailure, with 0 and null, when there are none.
    VoStatusCode blindData(int id, long& size, const char*& data) const;
    /// A size below 1 removes them.
    VoStatusCode setBlindData(int id, long size, const char* data);
    /// kFailure when there are none.
    VoStatusCode removeBlindData(int id);

    /// Off: what depends on the polyset waits until this wrapper's updates are on again.
    VoStatusCode doUpdates(bool on);

 protected:
    friend class VoFriend;
    friend class VoPolyset;
    explicit VoPolygon(Dag_node* node);

 private:
    VoStatusCode append(int count, const int* vertices, int lostNode, VoStatusCode (*missing)());
    VoStatusCode positions(const double (*matrix)[4], double* xyz) const;

    Dag_node* m_parent = nullptr;
    bool m_immediate = true;
    bool m_pending = false;
};
