// Polygons and the nodes that show them.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "api/core/messages/updates.h"
#include "api/core/records/blind_data.h"
#include "api/scene/graph.h"
#include "api/scene/walks.h"
#include "base/finite.h"
#include "base/linear/matrix.h"
#include "base/signals.h"
#include "geometry/meshes/meshes.h"
#include "meshes/polyset.h"
#include "scene/edits.h"
#include "scene/places/matrices.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/polysets.h"
#include "shading/render_info.h"
#include "universe/universe.h"
#include "vorel/VoMesh.h"
#include "vorel/VoMeshNode.h"
#include "vorel/VoPolygon.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoPolysetExt.h"
#include "vorel/VoPolysetNode.h"
#include "vorel/VoPolysetVertex.h"
#include "vorel/VoTM.h"

namespace {

/// On a new node at the top level. Null without a scene, or when a handler deleted the node: the polyset is gone then.
Dag_node* show(std::unique_ptr<PS_Polyset> polyset) {
    // The scene is tested before release(), so without one the unique_ptr still owns the polyset
    // and frees it on return. After release() the polyset belongs to the new node.
    return VO_getWorld() ? api::showNew(DAG_new_polyset(polyset.release())) : nullptr;
}

}  // namespace

VoPolyset::VoPolyset() = default;
VoPolyset::VoPolyset(Dag_node* node) : m_parent(node) {}
VoPolyset::~VoPolyset() = default;

VoObjectType VoPolyset::type() const {
    return kPolysetType;
}
VoObject* VoPolyset::copyWrapper() const {
    return VoFriend::construct<VoPolyset>(key(), m_parent);
}

// With a parent node, the node is deleted; a polyset without one is freed directly. m_parent is
// cleared before the deletion, so the wrapper never holds a pointer to a node that is going away.
VoStatusCode VoPolyset::deleteObject() {
    auto* record = recordOf<PS_Polyset>(this);
    if (!record) return kInvalidWrapper;
    if (Dag_node* node = std::exchange(m_parent, nullptr))
        DAG_delete_node(node);
    else
        polygonAsks.freePolyset(record, nullptr);
    performUpdateIfPending();
    return kSuccess;
}

VoStatusCode VoPolyset::create() {
    return create(0, 0);
}

// Makes the polyset together with its node. The vertices all start at the origin and the polygons
// have no corners: create(4, 1) gives four vertices at (0, 0, 0) and one empty polygon, to be
// filled afterwards. The wrapper is only changed once the node exists, so an earlier failure
// leaves it as it was.
VoStatusCode VoPolyset::create(int numberOfVertices, int numberOfPolygons) {
    auto polyset = std::make_unique<PS_Polyset>();
    if (!polyset->reserve(numberOfVertices, numberOfPolygons)) return fail(41000);
    for (int i = 0; i < numberOfPolygons; ++i) polyset->newPolygon();
    for (int i = 0; i < numberOfVertices; ++i) polyset->newVertex(0, 0, 0);
    Dag_node* node = show(std::move(polyset));
    // Error 41000 is reported only if some geometry was asked for; create(0, 0) fails with plain
    // kFailure.
    if (!node) return numberOfVertices || numberOfPolygons ? fail(41000) : kFailure;
    if (!setData(DAG_get_polyset(node))) return kNotCreated;
    m_parent = node;
    return kSuccess;
}

VoPolysetNode* VoPolyset::polysetNode() const {
    // An invalid wrapper passes on null instead of m_parent, which may no longer be a live node.
    return VoFriend::constructPolysetNode(isValid() ? m_parent : nullptr);
}

int VoPolyset::numberOfVertices() const {
    const auto* record = recordOf<PS_Polyset>(this);
    // -1 means an invalid wrapper, so that it can be told from an empty polyset, which gives 0.
    return record ? record->numVertices() : -1;
}
int VoPolyset::numberOfPolygons() const {
    const auto* record = recordOf<PS_Polyset>(this);
    return record ? record->numPolygons() : -1;
}

// ---- Single vertices and polygons

VoPolysetVertex* VoPolyset::vertex(int vertex) const {
    auto* record = recordOf<PS_Polyset>(this);
    return record ? VoFriend::constructPolysetVertex(record->vertexRecord(vertex), m_parent) : nullptr;
}
VoPolygon* VoPolyset::polygon(int polygon) const {
    auto* record = recordOf<PS_Polyset>(this);
    return record ? VoFriend::constructPolygon(record->polygonRecord(polygon), m_parent) : nullptr;
}
// Points an existing wrapper at the vertex instead of building a new one. The parent has to be
// handed over too, because the vertex wrapper needs it for world positions and updates. On failure
// the wrapper keeps what it had.
VoStatusCode VoPolyset::vertexD(int vertex, VoPolysetVertex& wrapper) const {
    auto* record = recordOf<PS_Polyset>(this);
    if (!record) return kInvalidWrapper;
    PS_Vertex* found = record->vertexRecord(vertex);
    if (!found) return kInvalidArgument;
    VoFriend::setDataOf(&wrapper, found);
    wrapper.m_parent = m_parent;
    return kSuccess;
}
VoStatusCode VoPolyset::polygonD(int polygon, VoPolygon& wrapper) const {
    auto* record = recordOf<PS_Polyset>(this);
    if (!record) return kInvalidWrapper;
    PS_Polygon* found = record->polygonRecord(polygon);
    if (!found) return kInvalidArgument;
    VoFriend::setDataOf(&wrapper, found);
    wrapper.m_parent = m_parent;
    return kSuccess;
}

VoStatusCode VoPolyset::applyIteratorToVertices(VoIterator* iterator, int& result) const {
    if (!isValid()) return kInvalidWrapper;
    if (!iterator) return kInvalidArgument;
    result = 0;
    return api::walk(vertex(0), iterator, result, [this](const VoPolysetVertex& last) {
        // The next vertex is found from the index of the last one, read after the iterator has
        // seen it. A vertex deleted meanwhile has index -1, and without this test -1 + 1 would
        // start the walk again at vertex 0.
        return last.index() < 0 ? nullptr : vertex(last.index() + 1);
    });
}
VoStatusCode VoPolyset::applyIteratorToPolygons(VoIterator* iterator, int& result) const {
    if (!isValid()) return kInvalidWrapper;
    if (!iterator) return kInvalidArgument;
    // A polyset without polygons is an error here, not an empty walk as in
    // applyIteratorToVertices(), and result is not written then.
    if (!numberOfPolygons()) return fail(41022);
    return api::walk(polygon(0), iterator, result, [this](const VoPolygon& last) {
        return last.index() < 0 ? nullptr : polygon(last.index() + 1);
    });
}

// ---- Changes

VoStatusCode VoPolyset::changed() {
    // The common last step of the edits that announce themselves. m_immediate and m_pending are
    // the flags that doUpdates() sets, so a caller can hold updates back during a series of edits.
    performLastingUpdate(m_parent, m_immediate, m_pending);
    return kSuccess;
}
VoStatusCode VoPolyset::doUpdates(bool on) {
    if (!isValid()) return kInvalidWrapper;
    // A change still waiting is sent when updates are switched on. This comes before
    // setGeometryDoUpdates(), which is handed the same m_pending flag. Without a parent there is
    // no node to update.
    if (on && m_pending && m_parent) performLastingUpdate(m_parent, true, m_pending);
    setGeometryDoUpdates(m_immediate, m_pending, on);
    return kSuccess;
}

// Returns the index of the new vertex, or -1 if refused. Unlike newVertices() it does not call
// changed(); a caller who adds many points calls that once after the last.
int VoPolyset::newVertex(double x, double y, double z) {
    auto* record = recordOf<PS_Polyset>(this);
    // One test covers all three numbers: a NaN or an infinity makes the sum non-finite, and
    // opposite infinities add up to NaN.
    if (!record || !std::isfinite(x + y + z)) return -1;
    // Programs don't hear of it, but may ask for the bounding box.
    if (m_parent) MO_signal_node_changed().send(m_parent);
    return record->newVertex(x, y, z);
}
int VoPolyset::newPolygon() {
    auto* record = recordOf<PS_Polyset>(this);
    return record ? record->newPolygon() : -1;
}
VoStatusCode VoPolyset::newPolygons(int count) {
    auto* record = recordOf<PS_Polyset>(this);
    if (!record) return kInvalidWrapper;
    if (count < 1) return kInvalidArgument;
    // Room is reserved for all of them first, so a failure here leaves the polyset without any of
    // the new polygons.
    if (!record->reserve(0, count)) return kFailure;
    for (int i = 0; i < count; ++i) record->newPolygon();
    return kSuccess;
}

// Adds count vertices from 3 * count numbers. If polygons is given, it holds one polygon index per
// vertex, and each vertex becomes the next corner of that polygon: {0, 0, 0, 1} gives polygon 0
// three corners and polygon 1 one.
VoStatusCode VoPolyset::newVertices(int count, const double* xyz, const int* polygons) {
    auto* record = recordOf<PS_Polyset>(this);
    if (!record) return kInvalidWrapper;
    // count is tested first, because a negative one would turn into a huge size in the cast.
    if (count < 1 || !qx::areFinite(xyz, 3 * size_t(count))) return kInvalidArgument;
    for (int i = 0; i < count; ++i) {
        const int vertex = record->newVertex(xyz[3 * i], xyz[3 * i + 1], xyz[3 * i + 2]);
        if (polygons && !record->appendVertex(polygons[i], vertex)) return fail(41004);
    }
    return changed();
}

VoStatusCode VoPolyset::deleteVertex(int vertex) {
    return deleteVertices(1, &vertex);
}
VoStatusCode VoPolyset::deleteVertices(int count, const int* vertices) {
    auto* record = recordOf<PS_Polyset>(this);
    if (!record) return kInvalidWrapper;
    if (!vertices) return kInvalidArgument;
    // A negative count becomes an empty span; cast directly, it would be an enormous length. The
    // call then deletes nothing and still succeeds.
    record->deleteVertices({vertices, static_cast<size_t>(std::max(count, 0))});
    return changed();
}
VoStatusCode VoPolyset::deletePolygon(int polygon) {
    return deletePolygons(1, &polygon);
}
VoStatusCode VoPolyset::deletePolygons(int count, const int* polygons) {
    auto* record = recordOf<PS_Polyset>(this);
    if (!record) return kInvalidWrapper;
    if (!polygons) return kInvalidArgument;
    record->deletePolygons({polygons, static_cast<size_t>(std::max(count, 0))});
    return changed();
}
VoStatusCode VoPolyset::deleteGeometry() {
    auto* record = recordOf<PS_Polyset>(this);
    if (!record) return kInvalidWrapper;
    // Only the contents go. The record and its node stay, unlike in deleteObject(), so the wrapper
    // can be filled again.
    record->clear();
    return changed();
}

// The integer is ignored: the merge depends on the three numbers alone.
VoStatusCode VoPolyset::mergeVertices(int, double x, double y, double z) {
    auto* record = recordOf<PS_Polyset>(this);
    if (!record) return kInvalidWrapper;
    if (!std::isfinite(x + y + z)) return kInvalidArgument;
    record->mergeVertices(x, y, z);
    return changed();
}
VoStatusCode VoPolyset::splitVertices() {
    auto* record = recordOf<PS_Polyset>(this);
    if (!record) return kInvalidWrapper;
    record->splitVertices();
    return changed();
}

// ---- Normals

VoStatusCode VoPolyset::calcNormals(bool on) {
    auto* record = recordOf<PS_Polyset>(this);
    if (!record) return kInvalidWrapper;
    // With false the call only checks the wrapper; it does not undo normals computed before.
    if (on) record->calcNormals();
    return kSuccess;
}
VoStatusCode VoPolyset::calcSTs() {
    return kFailure;
}
VoStatusCode VoPolyset::freezeNormals() {
    auto* record = recordOf<PS_Polyset>(this);
    if (!record) return fail(41018, kInvalidWrapper);
    // Sets the flag alone: the stored normals keep their values, and no update is requested.
    record->normalsFrozen = true;
    return kSuccess;
}
VoStatusCode VoPolyset::unFreezeNormals() {
    auto* record = recordOf<PS_Polyset>(this);
    if (!record) return fail(41020, kInvalidWrapper);
    record->normalsFrozen = false;
    return kSuccess;
}
bool VoPolyset::isFrozenNormals() const {
    const auto* record = recordOf<PS_Polyset>(this);
    // False also stands for an invalid wrapper, so it does not prove that the normals are
    // unfrozen.
    return record && record->normalsFrozen;
}
bool VoPolyset::isClockwiseWinding() const {
    const auto* record = recordOf<PS_Polyset>(this);
    return record && record->clockwise;
}

// ---- Positions

namespace {

// Writes three numbers per vertex, so xyz needs room for 3 * numVertices() doubles. Points are row
// vectors and row 3 of the matrix is the translation: with unit axes and row 3 = (10, 0, 0), the
// point (1, 2, 3) comes out as (11, 2, 3).
VoStatusCode positions(const VoPolyset* wrapper, const double (*matrix)[4], double* xyz) {
    const auto* record = recordOf<PS_Polyset>(wrapper);
    if (!record) return kInvalidWrapper;
    if (!xyz) return kInvalidArgument;
    const qxLinear::AffineMatrix affine = matrix ? qxLinear::AffineMatrix(matrix) : qxLinear::AffineMatrix();
    for (int i = 0; i < record->numVertices(); ++i, xyz += 3) {
        const double* p = record->getVertexPtr(i)->position;
        for (int k = 0; k < 3; ++k)
            xyz[k] = p[0] * affine[0][k] + p[1] * affine[1][k] + p[2] * affine[2][k] + affine[3][k];
    }
    return kSuccess;
}

}  // namespace

VoStatusCode VoPolyset::verticesWorldPosition(double* xyz) const {
    // A polyset without a node has no placement, so its own coordinates are returned. An invalid
    // wrapper takes this way too: positions() reports it, and m_parent is not used.
    if (!isValid() || !m_parent) return positions(this, nullptr, xyz);
    double matrix[4][4];
    MO_get_global_matrix(m_parent, matrix, true);
    return positions(this, matrix, xyz);
}
VoStatusCode VoPolyset::verticesUnaffectedPosition(double* xyz) const {
    return positions(this, nullptr, xyz);
}
VoStatusCode VoPolyset::verticesAffectedPosition(const VoTM& tm, double* xyz) const {
    return positions(this, VoFriend::getMatrix(tm), xyz);
}
VoStatusCode VoPolyset::setVerticesUnaffectedPosition(const double* xyz) {
    auto* record = recordOf<PS_Polyset>(this);
    if (!record) return kInvalidWrapper;
    // All numbers are tested before the first is written, so refused input leaves every vertex in
    // place. The array must match the current vertex count: 4 vertices take 12 numbers.
    if (!qx::areFinite(xyz, 3 * size_t(record->numVertices()))) return kInvalidArgument;
    for (int i = 0; i < record->numVertices(); ++i)
        std::copy_n(xyz + 3 * i, 3, record->getVertexPtr(i)->position);
    return changed();
}

// ---- A program's data

VoStatusCode VoPolyset::blindData(int id, long& size, const char*& data) const {
    return blindDataOn(DAG_POLYSET, recordOf<PS_Polyset>(this), id, size, data);
}
VoStatusCode VoPolyset::setBlindData(int id, long size, const char* data) {
    return setBlindDataOn(DAG_POLYSET, recordOf<PS_Polyset>(this), id, size, data);
}
VoStatusCode VoPolyset::removeBlindData(int id) {
    return removeBlindDataOn(DAG_POLYSET, recordOf<PS_Polyset>(this), id);
}

// ---- From arrays

VoStatusCode VoPolysetExt::create(VoPolyset*& polyset, bool triangles, int numVertices, const float* vertices,
                                  const float* normals, const float* sts, int numPolygons, const int* corners,
                                  VoPolysetWinding winding) {
    // Cleared first, so that the caller finds null after every failure below.
    polyset = nullptr;
    if (numVertices < 0 || numPolygons < 0 || (numVertices && !vertices) || (numPolygons && !corners))
        return kInvalidArgument;
    // A missing array passes, since normals and sts are optional. The size is the count of numbers
    // per vertex: for 100 vertices, 300 normals' numbers and 200 for sts are tested.
    const auto areNumbers = [=](const float* values, int size) {
        return !values || qx::areFinite(values, static_cast<size_t>(size) * numVertices);
    };
    if (!areNumbers(vertices, 3) || !areNumbers(normals, 3) || !areNumbers(sts, 2)) return kInvalidArgument;
    // With this environment variable set, plain triangles become a mesh instead of a polyset.
    // polyset then stays null even on success, so callers must test the pointer as well as the
    // status. Input with sts keeps to the polyset way, as the mesh call here takes none.
    if (triangles && !sts && std::getenv("VOREL_LARGE_MESH")) {
        std::vector<int> outward(corners, corners + 3 * static_cast<size_t>(numPolygons));
        // The mesh call is not told the winding, so clockwise triangles are turned round by
        // swapping their last two corners: 0, 1, 2 becomes 0, 2, 1. For other windings the loop
        // does not run.
        for (size_t i = 0; winding == kClockwise && i < outward.size(); i += 3)
            std::swap(outward[i + 1], outward[i + 2]);
        return VoMesh().create(numVertices, vertices, numPolygons, outward.data(), normals);
    }
    auto made = std::make_unique<PS_Polyset>();
    made->clockwise = winding == kClockwise;
    // Given normals count as frozen. The flag is set before calcNormals() runs at the end, so that
    // it is in force by then.
    made->normalsFrozen = normals;
    made->hasST = sts;
    for (int i = 0; i < numVertices; ++i) {
        // The polyset started empty, so this vertex gets index i, on which the two copies below
        // rely.
        made->newVertex(vertices[3 * i], vertices[3 * i + 1], vertices[3 * i + 2]);
        if (normals) std::copy_n(normals + 3 * i, 3, made->getVertexPtr(i)->normal);
        if (sts) std::copy_n(sts + 2 * i, 2, made->getVertexPtr(i)->st);
    }
    for (int i = 0; i < numPolygons; ++i) {
        const int polygon = made->newPolygon();
        // Triangles are listed as bare index triples. Otherwise each polygon starts with its
        // corner count: 4, 0, 1, 2, 3, 3, 0, 3, 4 is a quad followed by a triangle. A refused
        // index ends the call, and the unfinished polyset is freed with made.
        for (int count = triangles ? 3 : *corners++; count > 0; --count)
            if (!made->appendVertex(polygon, *corners++)) return kInvalidArgument;
    }
    made->calcNormals();
    Dag_node* node = show(std::move(made));
    if (!node) return kFailure;
    // made is empty after the move, so the polyset is fetched back from its node.
    polyset = VoFriend::constructPolyset(DAG_get_polyset(node), node);
    return polyset ? kSuccess : kNotCreated;
}

VoStatusCode VoPolysetExt::setIsGlobalPolygonRef(const VoPolyset* polyset, bool) {
    return polyset ? kSuccess : kInvalidWrapper;
}
VoStatusCode VoPolysetExt::setIsGlobalVertexRef(const VoPolyset* polyset, bool) {
    return polyset ? kSuccess : kInvalidWrapper;
}

// ---- Nodes

VoPolysetNode::VoPolysetNode() = default;
VoPolysetNode::~VoPolysetNode() = default;

VoObjectType VoPolysetNode::type() const {
    return kPolysetNodeType;
}
VoObject* VoPolysetNode::copyWrapper() const {
    return VoFriend::construct<VoPolysetNode>(key());
}

VoPolyset* VoPolysetNode::polyset() const {
    // The node that holderOf() gives also becomes the parent of the wrapper, so later updates or a
    // deletion through the wrapper act on that node.
    Dag_node* const node = api::holderOf(dagNode());
    return VoFriend::constructPolyset(DAG_get_polyset(node), node);
}
VoPolyset* VoPolysetNode::polyset(VoTM& tm) const {
    VoPolyset* found = polyset();
    // tm is both input and output: the caller's matrix is replaced by the result. Without a
    // polyset it stays untouched.
    if (found) affectedTransformationMatrix(tm, tm);
    return found;
}

// Replaces the polyset of this node by a mesh, keeping the node. Everything needed from the
// polyset, its shape and its render info, is taken before DAG_replace_mesh(); the local pointer
// must not be used after that.
VoMeshNode* VoPolysetNode::convertToMesh() const {
    const PS_Polyset* polyset = DAG_get_polyset(dagNode());
    if (!polyset) return nullptr;
    MO_Mesh* mesh = MO_meshFromPolyset(polyset);
    if (AR_ObjectInfo* looks = IR_copyRenderInfo(polyset->renderInfo)) {
        // The copied render info is given this node as its owner before the mesh receives it. A
        // polyset without render info gives a mesh without any set here.
        IR_set_render_owner(looks, dagNode());
        MO_meshSetRenderInfo(mesh, looks);
    }
    DAG_replace_mesh(dagNode(), mesh);
    return VoFriend::constructMeshNode(dagNode());
}
