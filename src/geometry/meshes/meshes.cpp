/*
 * Creates, copies, converts and frees the records behind mesh nodes and polysets. A record owns
 * its render info, so copies get their own and freeing goes through sceneAsks. Whoever may still
 * refer to an item is notified before anything of it is released.
 */
#include "geometry/meshes/meshes.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/linear/matrix.h"
#include "events/deletions.h"
#include "events/events.h"
#include "meshes/mesh_cache.h"
#include "meshes/polyset.h"
#include "scene/asks.h"
#include "scene/hanging/hangers.h"
#include "scene/item_kinds.h"
#include "scene/shapes/evaluated_polygons.h"
#include "scene/shapes/polysets.h"

namespace {

// The count is in rows, not in single numbers. A negative count gives no rows, and a null pointer
// gives value-initialized ones. Rows are filled byte by byte, so Row must be trivially copyable
// and laid out like the input.
template <class Row>
std::vector<Row> rowsOf(const void* values, int count) {
    std::vector<Row> rows(std::max(count, 0));
    if (values && !rows.empty()) std::memcpy(rows.data(), values, rows.size() * sizeof(Row));
    return rows;
}

}  // namespace

MO_Mesh* MO_meshCreate(qxGeom::CompactMesh mesh) {
    return new MO_Mesh{.mesh = std::move(mesh)};
}

MO_Mesh* MO_meshCreateFromArrays(int vertexCount, const float* vertices, int triangleCount,
                                 const int32_t* triangles, const float* normals) {
    qxGeom::CompactMesh mesh;
    mesh.vertices = rowsOf<qxGeom::Float3>(vertices, vertexCount);
    mesh.triangles = rowsOf<qxGeom::Triangle>(triangles, triangleCount);
    // Without an array the normals stay empty instead of becoming zeros, so MO_meshEnsureNormals()
    // can still tell that they are missing.
    if (normals) mesh.normals = rowsOf<qxGeom::Float3>(normals, vertexCount);
    return MO_meshCreate(std::move(mesh));
}

MO_Mesh* MO_meshCopy(const MO_Mesh* other) {
    return new MO_Mesh{.mesh = other->mesh,
                       .renderInfo = sceneAsks.copyRenderInfo(other->renderInfo),
                       .flatShaded = other->flatShaded};
}

// Listeners hear of it while the mesh is still whole. Setting null render info frees the old one,
// and only then does the record go.
void MO_meshFree(MO_Mesh* mesh) {
    if (!mesh) return;
    MSG_send_mesh_deleted(mesh);
    MO_meshSetRenderInfo(mesh, nullptr);
    delete mesh;
}

MO_Mesh* MO_meshFromPolyset(const PS_Polyset* polyset) {
    MO_Mesh* mesh = MO_meshCreate(polyset->toMesh());
    MO_meshEnsureNormals(mesh);
    return mesh;
}

PS_Polyset* MO_meshToPolyset(const MO_Mesh* mesh) {
    return new PS_Polyset(mesh->mesh);
}

// Existing normals are kept, even if they no longer fit the triangles. Those per triangle are
// needed only for flat shading.
void MO_meshEnsureNormals(MO_Mesh* mesh) {
    if (mesh->mesh.normals.empty()) meshComputeNormals(mesh->mesh);
    if (mesh->flatShaded && mesh->mesh.triangleNormals.empty()) meshComputeTriangleNormals(mesh->mesh);
}

void MO_meshTransform(MO_Mesh* mesh, const double matrix[4][4]) {
    meshTransform(mesh->mesh, qxLinear::AffineMatrixFlt(qxLinear::AffineMatrix(matrix)));
}

// The order is least u, least v, greatest u, greatest v. A mesh without a range reports 0, 0, 1,
// 1.
void MO_meshGetUVRange(const MO_Mesh* mesh, float range[4]) {
    const qxGeom::CompactMesh& m = mesh->mesh;
    const bool isThere = m.hasUVRange();
    for (const int k : {0, 1}) {
        range[k] = isThere ? float(m.uvMin[k]) : 0;
        range[k + 2] = isThere ? float(m.uvMax[k]) : 1;
    }
}

void MO_meshSetUVRange(MO_Mesh* mesh, const float range[4]) {
    std::copy_n(range, 2, mesh->mesh.uvMin);
    std::copy_n(range + 2, 2, mesh->mesh.uvMax);
}

// The mesh takes over the info and frees the one it had, so the caller must not pass the one that
// is already there.
void MO_meshSetRenderInfo(MO_Mesh* mesh, AR_ObjectInfo* info) {
    if (AR_ObjectInfo* before = std::exchange(mesh->renderInfo, info)) sceneAsks.freeRenderInfo(before);
}

std::shared_ptr<const qxGeom::MeshCharacteristics> MO_meshCharacteristics(const MO_Mesh* mesh) {
    return qxGeom::MeshCache::instance().getCharacteristics(mesh->mesh);
}

// ---- Polysets of nodes

void MO_polysetFree(PS_Polyset* polyset) {
    // Listeners come first, while hangers and render info can still be read.
    api_notify_polyset_deleted(polyset);
    free_hanger_list(polyset->hangers);
    if (polyset->renderInfo) sceneAsks.freeRenderInfo(polyset->renderInfo);
    delete polyset;
}

// The copy constructor takes over the pointers as they are. Render info is therefore copied and
// the hangers are dropped, or both polysets would free the same ones.
PS_Polyset* MO_polysetCopy(const PS_Polyset* polyset) {
    auto* copy = new PS_Polyset(*polyset);
    copy->renderInfo = sceneAsks.copyRenderInfo(polyset->renderInfo);
    copy->hangers = nullptr;
    // Evaluated polygons are asked for separately by polyset, so they have to be handed on to the
    // copy explicitly.
    if (const EvaluatedPolygons* kept = MO_evaluated_polygons(polyset))
        MO_keep_evaluated_polygons(copy, *kept);
    return copy;
}

// Releases what hangs on the vertex but not the vertex itself, which is left to the caller.
void MO_polysetVertexEnds(PS_Vertex* vertex) {
    api_notify_polyset_vertex_deleted(vertex);
    sceneAsks.itemDeleted(ITEM_MESH_VERTEX, vertex, nullptr);
    free_hanger_list(vertex->hangers);
}
void MO_polygonEnds(PS_Polygon* polygon) {
    api_notify_polygon_deleted(polygon);
    free_hanger_list(polygon->hangers);
}
