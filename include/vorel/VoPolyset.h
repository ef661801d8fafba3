// Polygons with any number of corners, on a polyset node of the scene. VoObject.h tells how wrappers live.
//
// Vertices and polygons go by their numbers, from 0 on; when some are deleted the others move up. Operations answer
// kInvalidWrapper, null, -1 or false when the polyset is gone. Changes of its geometry can't be undone; making and deleting
// a polyset can. Where nothing else is said, what depends on the polyset follows each change.
#pragma once
#include "vorel/VoDisplayModeType.h"
#include "vorel/VoObject.h"

struct Dag_node;
class VoIterator;
struct VoRenderInfo;
class VoTM;

class VOREL_API VoPolyset : public VoObject {
 public:
    /// Stands for nothing yet.
    VoPolyset();
    ~VoPolyset() override;

    VoObjectType type() const override;
    /// Deletes the polyset, with its node.
    VoStatusCode deleteObject() override;
    VoObject* copyWrapper() const override;

    // ---- Making one, on a new node at the top level. The wrapper stands for it afterwards. kFailure without a scene.

    VoStatusCode create();
    /// With so many vertices at the origin and polygons without corners.
    VoStatusCode create(int numberOfVertices, int numberOfPolygons);

    /// A new wrapper of the node, for the caller to delete.
    VoPolysetNode* polysetNode() const;

    int numberOfVertices() const;
    int numberOfPolygons() const;

    // ---- Single ones. They stay the same ones when the numbers change. New wrappers are the caller's.

    /// Null where there is none.
    VoPolysetVertex* vertex(int vertex) const;
    VoPolygon* polygon(int polygon) const;
    /// Lets the given wrapper stand for it. kInvalidArgument, and no change, where there is none.
    VoStatusCode vertexD(int vertex, VoPolysetVertex& wrapper) const;
    VoStatusCode polygonD(int polygon, VoPolygon& wrapper) const;
    /// In order, until the iterator answers something else than 0; `result` is its last answer.
    VoStatusCode applyIteratorToVertices(VoIterator* iterator, int& result) const;
    /// kFailure without polygons.
    VoStatusCode applyIteratorToPolygons(VoIterator* iterator, int& result) const;

    // ---- Changes

    /// The number of the new one. What depends on the polyset waits for the next change, here and below.
    int newVertex(double x, double y, double z);
    int newPolygon();
    VoStatusCode newPolygons(int count);
    /// `xyz` holds three numbers for each. With `polygons`, each new vertex becomes the last corner of the polygon of that
    /// number; kFailure where there is no such polygon, and what has been added so far stays.
    VoStatusCode newVertices(int count, const double* xyz, const int* polygons = nullptr);

    // Those behind get new numbers, which takes as long for one as for thousands: delete many in one call.

    /// Polygons lose the corner. Numbers that there aren't are passed over.
    VoStatusCode deleteVertex(int vertex);
    VoStatusCode deleteVertices(int count, const int* vertices);
    /// The vertices stay.
    VoStatusCode deletePolygon(int polygon);
    VoStatusCode deletePolygons(int count, const int* polygons);
    /// Deletes all of them.
    VoStatusCode deleteGeometry();

    /// Joins vertices that are no further apart than this along the axes. The first argument has no effect.
    VoStatusCode mergeVertices(int mode, double x, double y, double z);
    /// Each polygon gets vertices of its own.
    VoStatusCode splitVertices();

    /// From the polygons around each vertex, unless the normals are frozen.
    VoStatusCode calcNormals(bool on = true);
    /// Texture coordinates aren't computed: this answers kFailure.
    VoStatusCode calcSTs();
    VoStatusCode freezeNormals();
    VoStatusCode unFreezeNormals();
    bool isFrozenNormals() const;
    /// How polygons run around their outer side.
    bool isClockwiseWinding() const;

    // ---- All positions at once: three numbers for each vertex

    VoStatusCode verticesWorldPosition(double* xyz) const;
    /// In the node's own space.
    VoStatusCode verticesUnaffectedPosition(double* xyz) const;
    /// Seen through a matrix.
    VoStatusCode verticesAffectedPosition(const VoTM& tm, double* xyz) const;
    VoStatusCode setVerticesUnaffectedPosition(const double* xyz);

    // ---- A program's own data on the polyset, under a number of its choice. The bytes stay the program's: the polyset
    // keeps their address and size.

    /// kFailure, with 0 and null, when there are none.
    VoStatusCode blindData(int id, long& size, const char*& data) const;
    /// A size below 1 removes them.
    VoStatusCode setBlindData(int id, long size, const char* data);
    /// kFailure when there are none.
    VoStatusCode removeBlindData(int id);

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

    // Polygons can have shaders of their own: VoPolygon::setShaderIndex gives one the shaders of a list. List 0 is what the
    // polyset wears itself; there can be 64. Files have no others: out of them a polyset comes as one mesh, which wears list 0.

    int numberOfShaderLists() const;
    /// The list's only one from now on. The number behind the last one makes a new list; kFailure for those beyond it.
    VoStatusCode assignShader(int list, const VoShader* shader);
    VoShader* firstShader(int list) const;
    VoShader* nextShader(int list, const VoShader* shader) const;
    VoStatusCode nextShaderD(int list, VoShader* shader) const;

    /// Polysets know kDisplayCVs, which shows their vertices. The other modes of geometry are taken and have no effect;
    /// kInvalidArgument for those of nodes.
    VoStatusCode setDisplayMode(VoDisplayModeType mode, bool on);
    bool isDisplayModeSet(VoDisplayModeType mode) const;

    /// Off: what depends on the polyset waits until this wrapper's updates are on again.
    VoStatusCode doUpdates(bool on);

 protected:
    friend class VoFriend;
    explicit VoPolyset(Dag_node* node);

 private:
    VoStatusCode changed();

    Dag_node* m_parent = nullptr;
    bool m_immediate = true;
    bool m_pending = false;
};
