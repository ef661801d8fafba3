// Triangle meshes and the nodes that show them.
#include <algorithm>
#include <cmath>
#include <memory>
#include <tuple>
#include <utility>

#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "api/look/worn.h"
#include "api/scene/graph.h"
#include "application/undo.h"
#include "base/finite.h"
#include "base/linear/matrix.h"
#include "events/events.h"
#include "geometry/meshes/meshes.h"
#include "meshes/polyset.h"
#include "scene/edits.h"
#include "scene/places/matrices.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/polysets.h"
#include "universe/universe.h"
#include "vorel/VoMesh.h"
#include "vorel/VoMeshNode.h"
#include "vorel/VoPolysetNode.h"
#include "vorel/VoShader.h"
#include "vorel/VoTM.h"

namespace {

// Gives the rows as one flat run of numbers, or null when there are none, because rows[0] must not
// be touched in an empty vector. The pointer looks into the mesh itself and ends with the next
// change that moves the rows.
template <class Row>
auto* numbersOf(const std::vector<Row>& rows) {
    return rows.empty() ? nullptr : rows[0].data();
}

qxLinear::AffineMatrixFlt singlePrecision(const double (*matrix)[4]) {
    return qxLinear::AffineMatrixFlt(qxLinear::AffineMatrix(matrix));
}

/// Copies what a program has given for every vertex.
template <class Row>
VoStatusCode setRows(const VoMesh* wrapper, const float* numbers,
                     std::vector<Row> qxGeom::CompactMesh::*rows) {
    auto* record = recordOf<MO_Mesh>(wrapper);
    if (!record || !numbers) return kInvalidWrapper;
    // The vertex count decides how much is read: for 4 vertices a program must supply 12 numbers
    // for normals and 8 for uvs. A null pointer gets the same answer as a dead wrapper.
    const size_t count = record->mesh.vertices.size();
    // Checked before the resize, so refused numbers leave the former rows as they were.
    if (!qx::areFinite(numbers, count * std::tuple_size_v<Row>)) return kInvalidArgument;
    std::vector<Row>& target = record->mesh.*rows;
    target.resize(count);
    if (count) std::copy_n(numbers, count * std::tuple_size_v<Row>, target[0].data());
    return kSuccess;
}

// Changes the record and tells nobody. That is enough for uv ranges and draw flags; changes to the
// shape go through reshape().
template <class Edit>
VoStatusCode edit(const VoMesh* wrapper, Edit change) {
    auto* record = recordOf<MO_Mesh>(wrapper);
    if (!record) return kInvalidWrapper;
    change(*record);
    return kSuccess;
}

/// The same for the mesh itself. What was made of it follows, and cuts stay as they are: the next one would bring the former mesh back.
template <class Edit>
VoStatusCode reshape(const VoMesh* wrapper, Edit change) {
    const VoStatusCode status = edit(wrapper, change);
    Dag_node* const node = status == kSuccess ? VoFriend::parentOf(wrapper) : nullptr;
    // A mesh without a node is changed all the same, but there is nobody to notify, so the status
    // of the edit is the answer.
    if (!node) return status;
    MO_signal_node_changed().send(node);
    {
        // Lives only for this block, so that it covers the message and has ended before the update
        // below.
        const qxHearthBase::Unrecorded lasting;
        MSG_send_mesh_modified_topo(node);
    }
    // The update is asked for at once, and the flag is a local that ends with the call, so nothing
    // is carried over to a later one.
    bool isPending = false;
    performLastingUpdate(node, true, isPending);
    return status;
}

// The value in otherwise is what a dead wrapper answers, such as -1 for counts, which keeps it
// apart from an empty mesh with 0.
template <class Answer, class Read>
Answer read(const VoMesh* wrapper, Answer otherwise, Read answer) {
    const auto* record = recordOf<MO_Mesh>(wrapper);
    return record ? answer(*record) : otherwise;
}

}  // namespace

VoMesh::VoMesh() = default;
VoMesh::VoMesh(Dag_node* node) : m_parent(node) {}
VoMesh::~VoMesh() = default;

VoObjectType VoMesh::type() const {
    return kMeshType;
}
VoObject* VoMesh::copyWrapper() const {
    return VoFriend::construct<VoMesh>(key(), m_parent);
}

VoStatusCode VoMesh::deleteObject() {
    auto* record = recordOf<MO_Mesh>(this);
    if (!record) return kInvalidWrapper;
    // The parent is cleared before the node goes, so the wrapper doesn't keep a pointer to a
    // deleted node. The mesh is freed directly only when no node shows it.
    if (Dag_node* node = std::exchange(m_parent, nullptr))
        DAG_delete_node(node);
    else
        MO_meshFree(record);
    performUpdateIfPending();
    return kSuccess;
}

VoStatusCode VoMesh::create(int numVertices, const float* vertices, int numTriangles, const int* triangles,
                            const float* normals, const float* uvs) {
    // Null arrays are allowed where their count is 0, so an empty mesh can be asked for.
    if (numVertices < 0 || numTriangles < 0 || (numVertices && !vertices) || (numTriangles && !triangles))
        return kInvalidArgument;
    // Widened before it is multiplied: 3 * 800000000 would not fit into an int.
    const size_t count = numVertices;
    for (const float* rows : {vertices, normals})
        if (rows && !qx::areFinite(rows, 3 * count)) return kInvalidArgument;
    if (uvs && !qx::areFinite(uvs, 2 * count)) return kInvalidArgument;
    // Holds the mesh with its own freeing function, so the two early returns below don't leak it.
    std::unique_ptr<MO_Mesh, void (*)(MO_Mesh*)> made(
        MO_meshCreateFromArrays(numVertices, vertices, numTriangles, triangles, normals), MO_meshFree);
    if (!meshIsSound(made->mesh)) return kInvalidArgument;
    if (!VO_getWorld()) return api::noScene();
    meshNormalize(made->mesh);
    MO_meshEnsureNormals(made.get());

    // Given up here because the new node takes the mesh over; freeing it from both sides would be
    // an error.
    MO_Mesh* mesh = made.release();
    Dag_node* node = api::showNew(DAG_new_mesh(mesh, "mesh"));
    if (!node || !setData(mesh)) return kNotCreated;
    m_parent = node;
    // Comes last because setUVs() finds the mesh through the record that setData() has just
    // attached.
    return uvs ? setUVs(uvs) : kSuccess;
}

VoMeshNode* VoMesh::meshNode() const {
    return VoFriend::constructMeshNode(isValid() ? m_parent : nullptr);
}

// ---- Reading

int VoMesh::numberOfVertices() const {
    return read(this, -1, [](const MO_Mesh& m) { return static_cast<int>(m.mesh.vertices.size()); });
}
int VoMesh::numberOfTriangles() const {
    return read(this, -1, [](const MO_Mesh& m) { return static_cast<int>(m.mesh.triangles.size()); });
}
const float* VoMesh::vertices() const {
    // The answer type is spelled out because a bare nullptr would be deduced as a type of its own
    // and clash with the pointer that is returned.
    return read<const float*>(this, nullptr, [](const MO_Mesh& m) { return numbersOf(m.mesh.vertices); });
}
const int* VoMesh::triangles() const {
    return read<const int*>(this, nullptr, [](const MO_Mesh& m) { return numbersOf(m.mesh.triangles); });
}
const float* VoMesh::uvs() const {
    return read<const float*>(this, nullptr, [](const MO_Mesh& m) { return numbersOf(m.mesh.uvs); });
}
const float* VoMesh::normals() const {
    auto* record = recordOf<MO_Mesh>(this);
    if (!record) return nullptr;
    // Missing normals are made on demand, so this call can change the record although the method
    // is const. That is why it doesn't go through read(), which hands out a const record.
    MO_meshEnsureNormals(record);
    return numbersOf(record->mesh.normals);
}

VoStatusCode VoMesh::boundingBox(double* min, double* max) const {
    const auto* record = recordOf<MO_Mesh>(this);
    if (!record) return kInvalidWrapper;
    if (!min || !max) return kInvalidArgument;
    return meshBoundingBox(record->mesh, min, max) ? kSuccess : kFailure;
}

void VoMesh::uvRange(float* range) const {
    // A dead wrapper or a null pointer leaves the caller's numbers untouched, without any sign of
    // it.
    if (const auto* record = recordOf<MO_Mesh>(this); record && range) MO_meshGetUVRange(record, range);
}
VoStatusCode VoMesh::setUVRange(const float* range) {
    if (!range) return kInvalidWrapper;
    // A dead wrapper is reported ahead of bad numbers, as in the other setters that check their
    // input first.
    if (!qx::areFinite(range, 4)) return isValid() ? kInvalidArgument : kInvalidWrapper;
    return edit(this, [range](MO_Mesh& m) { MO_meshSetUVRange(&m, range); });
}

namespace {

/// The rows of a copy that has gone through the matrix.
float* affectedRows(const VoMesh* wrapper, const VoTM& tm,
                    std::vector<qxGeom::Float3> qxGeom::CompactMesh::*rows) {
    auto* record = recordOf<MO_Mesh>(wrapper);
    if (!record) return nullptr;
    // Needed before the copying, or the copy could lack the normals that affectedNormals()
    // returns.
    MO_meshEnsureNormals(record);
    qxGeom::CompactMesh copy;
    // Only vertices and normals are copied, as the triangles have no part in the answer. The mesh
    // itself stays where it is.
    copy.vertices = record->mesh.vertices;
    copy.normals = record->mesh.normals;
    meshTransform(copy, singlePrecision(VoFriend::getMatrix(tm)));
    const std::vector<qxGeom::Float3>& moved = copy.*rows;
    // The caller owns the array and must release it with delete[]. An empty mesh gives an array of
    // length zero, not null, so null means a dead wrapper.
    auto* numbers = new float[3 * moved.size()];
    if (!moved.empty()) std::copy_n(moved[0].data(), 3 * moved.size(), numbers);
    return numbers;
}

}  // namespace

float* VoMesh::affectedVertices(const VoTM& tm) const {
    return affectedRows(this, tm, &qxGeom::CompactMesh::vertices);
}
float* VoMesh::affectedNormals(const VoTM& tm) const {
    return affectedRows(this, tm, &qxGeom::CompactMesh::normals);
}

// ---- Changes

VoStatusCode VoMesh::setNormals(const float* normals) {
    return setRows(this, normals, &qxGeom::CompactMesh::normals);
}
VoStatusCode VoMesh::setUVs(const float* uvs) {
    return setRows(this, uvs, &qxGeom::CompactMesh::uvs);
}
VoStatusCode VoMesh::transform(double matrix[4][4]) {
    // The four rows lie one after another, so all 16 numbers can be checked from the first row on.
    if (!matrix || !qx::areFinite(matrix[0], 16)) return isValid() ? kInvalidArgument : kInvalidWrapper;
    return reshape(this, [matrix](MO_Mesh& m) { MO_meshTransform(&m, matrix); });
}
VoStatusCode VoMesh::compact() {
    return reshape(this, [](MO_Mesh& m) { meshCompact(m.mesh); });
}
VoStatusCode VoMesh::mergeVertices(float tolerance) {
    constexpr float kLargest = 0.1f;
    // NaN has to be turned away here, because std::min(NaN, 0.1f) returns its first argument and
    // the limit would not hold.
    if (std::isnan(tolerance)) return isValid() ? kInvalidArgument : kInvalidWrapper;
    // Larger tolerances are cut down: 0.5 becomes 0.1, while 0.02 stays.
    return reshape(this, [&](MO_Mesh& m) { meshCompact(m.mesh, std::min(tolerance, kLargest)); });
}
VoStatusCode VoMesh::removeDuplicateTris() {
    return reshape(this, [](MO_Mesh& m) { meshRemoveDuplicateTris(m.mesh); });
}

// ---- How it is drawn

int VoMesh::drawFlag() const {
    return read(this, 0, [](const MO_Mesh& m) { return static_cast<int>(m.drawFlags); });
}
bool VoMesh::isDrawFlag(int bits) const {
    // True when at least one of the bits is set: with flags 5, asking for 6 gives 4 and so true,
    // while asking for 2 gives false.
    return drawFlag() & bits;
}
VoStatusCode VoMesh::setDrawFlag(int word) {
    // Replaces the whole word, whereas the overload below touches only the given bits.
    return edit(this, [word](MO_Mesh& m) { m.drawFlags = word; });
}
VoStatusCode VoMesh::setDrawFlag(int bits, bool on) {
    // With flags 5, switching bit 4 off leaves 1 and switching bit 2 on gives 7.
    return edit(this, [=](MO_Mesh& m) { m.drawFlags = on ? m.drawFlags | bits : m.drawFlags & ~bits; });
}
bool VoMesh::isFlatShaded() const {
    return read(this, false, [](const MO_Mesh& m) { return m.flatShaded; });
}
VoStatusCode VoMesh::setFlatShaded(bool on) {
    return edit(this, [on](MO_Mesh& m) { m.flatShaded = on; });
}

// ---- Nodes

VoMeshNode::VoMeshNode() = default;
VoMeshNode::~VoMeshNode() = default;

VoObjectType VoMeshNode::type() const {
    return kMeshNodeType;
}
VoObject* VoMeshNode::copyWrapper() const {
    return VoFriend::construct<VoMeshNode>(key());
}

VoMesh* VoMeshNode::mesh() const {
    Dag_node* const node = api::holderOf(dagNode());
    // The wrapper gets the same node that the mesh was taken from, so reshape() later notifies
    // that one.
    return VoFriend::constructMesh(DAG_get_mesh(node), node);
}

VoPolysetNode* VoMeshNode::copyAsPolyset() const {
    const MO_Mesh* mesh = DAG_get_mesh(dagNode());
    if (!mesh || !VO_getWorld()) return nullptr;
    const qxHearthBase::RecordsStay stay;
    // A full copy, since the transformation below must not move the mesh that the node still
    // shows.
    qxGeom::CompactMesh copy = mesh->mesh;
    double matrix[4][4];
    globalTransformationMatrix(matrix);
    // The node's global matrix goes into the points themselves, so the polyset's coordinates
    // already include the placement.
    meshTransform(copy, singlePrecision(matrix));
    // Asked for first: whoever hears of the new node may delete this one.
    const std::unique_ptr<VoShader> worn(std::unique_ptr<VoMesh>(this->mesh())->firstShader());
    Dag_node* node = api::showNew(DAG_new_polyset(new PS_Polyset(copy), "copiedMesh"));
    if (node && VoIsValid(worn.get())) {
        // The new node gets a copy of the shader instead of the one the mesh wears. The wrapper
        // around it is only needed until the assignment is done.
        const std::unique_ptr<VoShader> own(worn->copyObject());
        api::assignShader(node, own.get());
    }
    return VoFriend::constructPolysetNode(node);
}
