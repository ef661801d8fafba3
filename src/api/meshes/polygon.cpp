#include "vorel/VoPolygon.h"

#include <algorithm>
#include <functional>
#include <span>
#include <vector>

#include "api/core/blind_data.h"
#include "api/core/updates.h"
#include "api/scene/walks.h"
#include "meshes/polyset.h"
#include "scene/hanging/hangers.h"
#include "scene/item_kinds.h"
#include "scene/places/world_matrices.h"
#include "shapes/matrices.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoPolysetVertex.h"
#include "vorel/VoTM.h"

namespace {

/// None for a polygon that is gone.
std::span<const int32_t> cornersOf(const VoPolygon* wrapper) {
    const auto* polygon = recordOf<PS_Polygon>(wrapper);
    return polygon ? polygon->polyset->polygon(polygon->index) : std::span<const int32_t>();
}

bool has(std::span<const int32_t> corners, int corner) {
    return corner >= 0 && static_cast<size_t>(corner) < corners.size();
}

}  // namespace

VoPolygon::VoPolygon() = default;
VoPolygon::VoPolygon(Dag_node* node) : m_parent(node) {}
VoPolygon::~VoPolygon() = default;

VoObjectType VoPolygon::type() const {
    return kPolygonType;
}
VoObject* VoPolygon::copyWrapper() const {
    return VoFriend::construct<VoPolygon>(key(), m_parent);
}

VoPolyset* VoPolygon::polyset() const {
    const auto* polygon = recordOf<PS_Polygon>(this);
    return polygon ? VoFriend::constructPolyset(polygon->polyset, m_parent) : nullptr;
}
int VoPolygon::index() const {
    const auto* polygon = recordOf<PS_Polygon>(this);
    return polygon ? polygon->index : -1;
}

// ---- Corners

int VoPolygon::numberOfVertices() const {
    return isValid() ? static_cast<int>(cornersOf(this).size()) : -1;
}
int VoPolygon::vertexPolysetIndex(int corner) const {
    const std::span<const int32_t> corners = cornersOf(this);
    return has(corners, corner) ? corners[corner] : -1;
}

VoPolysetVertex* VoPolygon::vertex(int corner) const {
    const int vertex = vertexPolysetIndex(corner);
    if (vertex < 0) return nullptr;
    return VoFriend::constructPolysetVertex(recordOf<PS_Polygon>(this)->polyset->vertexRecord(vertex),
                                            m_parent);
}

VoStatusCode VoPolygon::vertexD(int corner, VoPolysetVertex& wrapper) const {
    if (!isValid()) return kInvalidWrapper;
    const int vertex = vertexPolysetIndex(corner);
    if (vertex < 0) return kFailure;
    VoFriend::setDataOf(&wrapper, recordOf<PS_Polygon>(this)->polyset->vertexRecord(vertex));
    wrapper.m_parent = m_parent;
    return kSuccess;
}

int VoPolygon::findVertexIndex(const VoPolysetVertex* vertex) const {
    const auto* polygon = recordOf<PS_Polygon>(this);
    const auto* sought = recordOf<PS_Vertex>(vertex);
    if (!polygon || !sought || sought->polyset != polygon->polyset) return -1;
    const std::span<const int32_t> corners = cornersOf(this);
    const auto found = std::ranges::find(corners, sought->index);
    return found == corners.end() ? -1 : static_cast<int>(found - corners.begin());
}

VoStatusCode VoPolygon::applyIteratorToVertices(VoIterator* iterator, int& result) const {
    if (!isValid()) return kInvalidWrapper;
    if (!iterator) return kInvalidArgument;
    result = 0;
    int corner = 0;
    return api::walk(vertex(0), iterator, result, [&](const VoPolysetVertex& last) {
        return last.index() < 0 ? nullptr : vertex(++corner);
    });
}

VoStatusCode VoPolygon::addVertex(int vertex) {
    return addVertices(1, &vertex);
}
VoStatusCode VoPolygon::addVertices(int count, const int* vertices) {
    const auto* polygon = recordOf<PS_Polygon>(this);
    if (!polygon) return kInvalidWrapper;
    if (count < 1 || !vertices) return kInvalidArgument;
    PS_Polyset& polyset = *polygon->polyset;
    const std::span<const int> added(vertices, count);
    if (!std::ranges::all_of(added, [&](int vertex) { return polyset.getVertexPtr(vertex); }))
        return kInvalidArgument;
    for (const int vertex : added) polyset.appendVertex(polygon->index, vertex);
    performGeometryUpdate(m_parent, m_immediate, m_pending);
    return kSuccess;
}

VoStatusCode VoPolygon::removeVertex(int corner) {
    return removeVertices(1, &corner);
}
VoStatusCode VoPolygon::removeVertices(int count, const int* corners) {
    const auto* polygon = recordOf<PS_Polygon>(this);
    if (!polygon) return kInvalidWrapper;
    if (count < 0 || (count && !corners)) return kFailure;
    std::vector<int> removed(corners, corners + count);
    if (!std::ranges::all_of(removed, [&](int corner) { return has(cornersOf(this), corner); }))
        return kFailure;
    std::ranges::sort(removed, std::greater());  // so that the places of the others stay good
    removed.erase(std::ranges::unique(removed).begin(), removed.end());
    for (const int corner : removed) polygon->polyset->removeCorner(polygon->index, corner);
    performGeometryUpdate(m_parent, m_immediate, m_pending);
    return kSuccess;
}

// ---- Shape

VoStatusCode VoPolygon::normal(double& x, double& y, double& z) const {
    const auto* polygon = recordOf<PS_Polygon>(this);
    if (!polygon) return kInvalidWrapper;
    const std::array<double, 3> normal = polygon->polyset->polygonNormal(polygon->index);
    if (normal == std::array<double, 3>{}) return kFailure;
    x = normal[0], y = normal[1], z = normal[2];
    return kSuccess;
}

VoStatusCode VoPolygon::calcNormal() {
    return isValid() ? kSuccess : kInvalidWrapper;
}

VoStatusCode VoPolygon::positions(const double (*matrix)[4], double* xyz) const {
    const auto* polygon = recordOf<PS_Polygon>(this);
    if (!polygon) return kInvalidWrapper;
    if (!xyz) return kInvalidArgument;
    for (const int32_t corner : cornersOf(this)) {
        std::copy_n(polygon->polyset->getVertexPtr(corner)->position, 3, xyz);
        if (matrix) GM_trans_Pw3(matrix, xyz);
        xyz += 3;
    }
    return kSuccess;
}

VoStatusCode VoPolygon::verticesWorldPosition(double* xyz) const {
    if (!isValid()) return kInvalidWrapper;
    double matrix[4][4];
    MO_get_global_matrix(m_parent, matrix, true);
    return positions(matrix, xyz);
}
VoStatusCode VoPolygon::verticesUnaffectedPosition(double* xyz) const {
    return positions(nullptr, xyz);
}
VoStatusCode VoPolygon::verticesAffectedPosition(const VoTM& tm, double* xyz) const {
    return positions(VoFriend::getMatrix(tm), xyz);
}

// ---- A program's data

VoStatusCode VoPolygon::blindData(int id, long& size, const char*& data) const {
    auto* polygon = recordOf<PS_Polygon>(this);
    if (!polygon) return kInvalidWrapper;
    getHangerData(ITEM_POLYGON, polygon, HL_BLIND_DATA, id, size, data);
    return size || data ? kSuccess : kFailure;
}
VoStatusCode VoPolygon::setBlindData(int id, long size, const char* data) {
    auto* polygon = recordOf<PS_Polygon>(this);
    return polygon ? setHangerData(ITEM_POLYGON, polygon, HL_BLIND_DATA, id, size, data) : kInvalidWrapper;
}
VoStatusCode VoPolygon::removeBlindData(int id) {
    auto* polygon = recordOf<PS_Polygon>(this);
    return polygon ? removeHangerData(ITEM_POLYGON, polygon, HL_BLIND_DATA, id) : kInvalidWrapper;
}

VoStatusCode VoPolygon::doUpdates(bool on) {
    if (!isValid()) return kInvalidWrapper;
    setGeometryDoUpdates(m_immediate, m_pending, on);
    return kSuccess;
}
