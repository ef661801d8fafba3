#include "meshes/polyset.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <tuple>
#include <utility>

#include "meshes/near_points.h"
#include "meshes/polygon.h"
#include "meshes/texture_places.h"

// ---- Records of elements

template <class Element>
Element* PS_Elements<Element>::get(PS_Polyset* polyset, int index) {
    if (m_all.size() <= static_cast<size_t>(index)) m_all.resize(index + 1);
    if (!m_all[index]) m_all[index] = std::make_unique<Element>(polyset, index);
    return m_all[index].get();
}

static void tellOfEnd(PS_Vertex* vertex) {
    polysetAsks.vertexEnds(vertex);
}
static void tellOfEnd(PS_Polygon* polygon) {
    polysetAsks.polygonEnds(polygon);
}

template <class Element>
void PS_Elements<Element>::renumber(std::span<const int32_t> places) {
    std::vector<std::unique_ptr<Element>> before = std::exchange(m_all, {});
    for (size_t i = 0; i < before.size(); ++i) {
        if (!before[i]) continue;
        const int32_t place = places[i];
        if (place < 0) {
            tellOfEnd(before[i].get());
            continue;
        }
        if (m_all.size() <= static_cast<size_t>(place)) m_all.resize(place + 1);
        before[i]->index = place;
        m_all[place] = std::move(before[i]);
    }
}

template <class Element>
void PS_Elements<Element>::clear() {
    for (const std::unique_ptr<Element>& each : std::exchange(m_all, {}))
        if (each) tellOfEnd(each.get());
}

template class PS_Elements<PS_Vertex>;
template class PS_Elements<PS_Polygon>;

PS_Vertex* PS_Polyset::vertexRecord(int vertex) {
    return getVertexPtr(vertex) ? m_vertexRecords.get(this, vertex) : nullptr;
}
PS_Polygon* PS_Polyset::polygonRecord(int polygon) {
    return polygon >= 0 && polygon < numPolygons() ? m_polygonRecords.get(this, polygon) : nullptr;
}

// ---- Making one

static std::vector<qxGeom::Quad> trianglesOf(const qxGeom::CompactMesh& mesh) {
    std::vector<qxGeom::Quad> polygons;
    polygons.reserve(mesh.triangles.size());
    for (const qxGeom::Triangle& t : mesh.triangles) polygons.push_back({t[0], t[1], t[2], -1});
    return polygons;
}

PS_Polyset::PS_Polyset(const qxGeom::CompactMesh& mesh, std::span<const qxGeom::Quad> polygons)
    : clockwise(false), normalsFrozen(!mesh.normals.empty()), hasST(!mesh.uvs.empty()) {
    m_vertices.resize(mesh.vertices.size());
    for (size_t i = 0; i < m_vertices.size(); ++i) {
        std::ranges::copy(mesh.vertices[i], m_vertices[i].position);
        if (normalsFrozen) std::ranges::copy(mesh.normals[i], m_vertices[i].normal);
        if (hasST) std::ranges::copy(qxGeom::meshTexturePlace(mesh, i), m_vertices[i].st);
    }
    m_polygons.reserve(polygons.size());
    m_corners.reserve(4 * polygons.size());
    for (const qxGeom::Quad& quad : polygons) {
        const uint32_t corners = quad[3] < 0 ? 3 : 4;
        m_polygons.push_back({static_cast<uint32_t>(m_corners.size()), corners, corners});
        m_corners.insert(m_corners.end(), quad.begin(), quad.begin() + corners);
    }
}
PS_Polyset::PS_Polyset(const qxGeom::CompactMesh& mesh) : PS_Polyset(mesh, trianglesOf(mesh)) {}

PS_Polyset::Vertex* PS_Polyset::getVertexPtr(int vertex) {
    return vertex >= 0 && vertex < numVertices() ? &m_vertices[vertex] : nullptr;
}
const PS_Polyset::Vertex* PS_Polyset::getVertexPtr(int vertex) const {
    return vertex >= 0 && vertex < numVertices() ? &m_vertices[vertex] : nullptr;
}

int PS_Polyset::polygonLook(int polygon) const {
    return polygon >= 0 && polygon < numPolygons() ? m_polygons[polygon].look : 0;
}
void PS_Polyset::setPolygonLook(int polygon, int look) {
    if (polygon >= 0 && polygon < numPolygons()) m_polygons[polygon].look = look;
}
const PS_PolygonExtras& PS_Polyset::extras(int polygon) const {
    static const PS_PolygonExtras kNone;
    return polygon >= 0 && static_cast<size_t>(polygon) < own.polygons.size() ? own.polygons[polygon] : kNone;
}
void PS_Polyset::setExtras(int polygon, const PS_PolygonExtras& extras) {
    if (polygon < 0 || polygon >= numPolygons() || extras == this->extras(polygon)) return;
    own.polygons.resize(m_polygons.size());
    own.polygons[polygon] = extras;
}
const PS_Corner& PS_Polyset::corner(int polygon, int corner) const {
    static const PS_Corner kNone;
    return hasCorner(polygon, corner) && !own.corners.empty()
               ? own.corners[m_polygons[polygon].first + corner]
               : kNone;
}
void PS_Polyset::setCorner(int polygon, int corner, const PS_Corner& its) {
    if (!hasCorner(polygon, corner) || its == this->corner(polygon, corner)) return;
    own.corners.resize(m_corners.size());
    own.corners[m_polygons[polygon].first + corner] = its;
    hasST |= its.st.has_value();
}
std::span<const int32_t> PS_Polyset::polygon(int polygon) const {
    if (polygon < 0 || polygon >= numPolygons()) return {};
    return {m_corners.data() + m_polygons[polygon].first, m_polygons[polygon].count};
}

// ---- Edits

bool PS_Polyset::reserve(int vertices, int polygons) {
    const auto grow = [](auto& rows, int more) {
        const size_t all = rows.size() + std::max(more, 0);
        if (all > rows.capacity()) rows.reserve(std::max(all, 2 * rows.capacity()));
    };
    try {
        grow(m_vertices, vertices);
        grow(m_polygons, polygons);
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

int PS_Polyset::newVertex(double x, double y, double z) {
    m_vertices.push_back({.position = {x, y, z}});
    return numVertices() - 1;
}

int PS_Polyset::newPolygon() {
    m_polygons.emplace_back();
    if (!own.polygons.empty()) own.polygons.emplace_back();
    return numPolygons() - 1;
}

bool PS_Polyset::appendVertex(int polygon, int vertex) {
    if (polygon < 0 || polygon >= numPolygons() || !getVertexPtr(vertex)) return false;
    Polygon& p = m_polygons[polygon];
    if (p.count == p.room && p.first + p.room != m_corners.size()) {
        const uint32_t first = static_cast<uint32_t>(m_corners.size());
        m_corners.resize(first + 2 * std::max(p.count, 2u));
        std::copy_n(m_corners.begin() + p.first, p.count, m_corners.begin() + first);
        if (!own.corners.empty()) {
            own.corners.resize(m_corners.size());
            std::copy_n(own.corners.begin() + p.first, p.count, own.corners.begin() + first);
        }
        p.first = first;
        p.room = 2 * std::max(p.count, 2u);
    } else if (p.count == p.room) {
        m_corners.emplace_back();  // the last one grows where it is
        if (!own.corners.empty()) own.corners.emplace_back();
        ++p.room;
    }
    if (!own.corners.empty()) own.corners[p.first + p.count] = {};
    m_corners[p.first + p.count++] = vertex;
    return true;
}

bool PS_Polyset::removeCorner(int polygon, int corner) {
    if (!hasCorner(polygon, corner)) return false;
    Polygon& p = m_polygons[polygon];
    const auto first = m_corners.begin() + p.first;
    std::copy(first + corner + 1, first + p.count, first + corner);
    if (!own.corners.empty()) {
        const auto start = own.corners.begin() + p.first;
        std::copy(start + corner + 1, start + p.count, start + corner);
    }
    --p.count;
    return true;
}

void PS_Polyset::renumber(std::span<const int32_t> places) {
    std::vector<int32_t> corners;
    std::vector<PS_Corner> owned;
    corners.reserve(m_corners.size());
    for (Polygon& p : m_polygons) {
        const auto first = static_cast<uint32_t>(corners.size());
        for (uint32_t i = 0; i < p.count; ++i) {
            const int32_t place = places[m_corners[p.first + i]];
            if (place < 0) continue;
            corners.push_back(place);
            if (!own.corners.empty()) owned.push_back(own.corners[p.first + i]);
        }
        const uint32_t count = static_cast<uint32_t>(corners.size()) - first;
        p.first = first;
        p.count = p.room = count;
    }
    m_corners = std::move(corners);
    own.corners = std::move(owned);
}

void PS_Polyset::deleteVertices(std::span<const int> vertices) {
    std::vector<int32_t> places(m_vertices.size(), 0);
    for (const int vertex : vertices)
        if (getVertexPtr(vertex)) places[vertex] = -1;
    int32_t kept = 0;
    for (size_t i = 0; i < places.size(); ++i) {
        if (places[i] < 0) continue;
        m_vertices[kept] = m_vertices[i];
        places[i] = kept++;
    }
    m_vertices.resize(kept);
    m_vertexRecords.renumber(places);
    renumber(places);
}

void PS_Polyset::deletePolygons(std::span<const int> polygons) {
    std::vector<int32_t> places(m_polygons.size(), 0);
    for (const int polygon : polygons)
        if (polygon >= 0 && polygon < numPolygons()) places[polygon] = -1;
    int32_t kept = 0;
    for (size_t i = 0; i < places.size(); ++i) {
        if (places[i] < 0) continue;
        m_polygons[kept] = m_polygons[i];
        if (!own.polygons.empty()) own.polygons[kept] = own.polygons[i];
        places[i] = kept++;
    }
    m_polygons.resize(kept);
    if (!own.polygons.empty()) own.polygons.resize(kept);
    m_polygonRecords.renumber(places);
    std::vector<int32_t> itself(m_vertices.size());
    std::iota(itself.begin(), itself.end(), 0);
    renumber(itself);
}

void PS_Polyset::clear() {
    m_vertexRecords.clear();
    m_polygonRecords.clear();
    m_vertices.clear();
    m_polygons.clear();
    m_corners.clear();
    own.corners.clear();
    own.polygons.clear();
}

void PS_Polyset::mergeVertices(double x, double y, double z) {
    qxGeom::NearPoints places({x, y, z}, m_vertices.size());
    std::vector<int32_t> firstAt, standsFor;
    std::vector<int> gone;
    for (int32_t i = 0; i < numVertices(); ++i) {
        const size_t place = places.findOrAdd(std::to_array(m_vertices[i].position));
        place == firstAt.size() ? firstAt.push_back(i) : gone.push_back(i);
        standsFor.push_back(firstAt[place]);
    }
    renumber(standsFor);
    deleteVertices(gone);
}

void PS_Polyset::splitVertices() {
    std::vector<int32_t> uses(m_vertices.size());
    for (int i = 0; i < numPolygons(); ++i)
        for (uint32_t k = 0; k < m_polygons[i].count; ++k) {
            int32_t& corner = m_corners[m_polygons[i].first + k];
            if (uses[corner]++ == 0) continue;
            m_vertices.push_back(m_vertices[corner]);
            corner = numVertices() - 1;
        }
}

// ---- Shape

std::vector<std::array<double, 3>> PS_Polyset::cornersOf(int polygon) const {
    const std::span<const int32_t> vertices = this->polygon(polygon);
    std::vector<std::array<double, 3>> corners;
    corners.reserve(vertices.size());
    for (const int32_t corner : vertices) corners.push_back(std::to_array(m_vertices[corner].position));
    return corners;
}

void PS_Polyset::calcNormals() {
    if (normalsFrozen) return;
    std::vector<std::array<double, 3>> sums(m_vertices.size());
    for (int i = 0; i < numPolygons(); ++i) {
        const std::array<double, 3> area = qxGeom::areaVector(cornersOf(i));
        for (const int32_t corner : polygon(i))
            for (int k = 0; k < 3; ++k) sums[corner][k] += clockwise ? -area[k] : area[k];
    }
    for (size_t i = 0; i < sums.size(); ++i) {
        if (m_vertices[i].normalFrozen) continue;
        const double size = std::hypot(sums[i][0], sums[i][1], sums[i][2]);
        for (int k = 0; k < 3; ++k) m_vertices[i].normal[k] = size > 0 ? float(sums[i][k] / size) : 0;
    }
}

std::array<double, 3> PS_Polyset::polygonNormal(int polygon) const {
    if (const auto& set = extras(polygon).normal) return *set;
    std::array<double, 3> normal = qxGeom::areaVector(cornersOf(polygon));
    const double size = std::hypot(normal[0], normal[1], normal[2]);
    for (double& each : normal) each = size > 0 ? (clockwise ? -each : each) / size : 0;
    return normal;
}

qxGeom::CompactMesh PS_Polyset::toMesh() const {
    qxGeom::CompactMesh mesh;
    for (const Vertex& vertex : m_vertices) {
        const double* p = vertex.position;
        mesh.vertices.push_back({float(p[0]), float(p[1]), float(p[2])});
        if (hasST) mesh.uvs.push_back({vertex.st[0], vertex.st[1]});
        if (normalsFrozen) mesh.normals.push_back({vertex.normal[0], vertex.normal[1], vertex.normal[2]});
    }
    std::vector<uint32_t> places;  // of the triangles' corners, where some have their own
    for (int i = 0; i < numPolygons(); ++i) {
        const std::span<const int32_t> corners = polygon(i);
        const size_t first = mesh.triangles.size();
        qxGeom::appendTriangles(cornersOf(i), mesh.triangles);
        for (qxGeom::Triangle& t : std::span(mesh.triangles).subspan(first)) {
            if (clockwise) std::swap(t[1], t[2]);
            if (!own.corners.empty())
                for (const int32_t corner : t) places.push_back(m_polygons[i].first + corner);
            t = {corners[t[0]], corners[t[1]], corners[t[2]]};
        }
    }
    if (!normalsFrozen) {
        meshComputeNormals(mesh);
        for (size_t i = 0; i < m_vertices.size(); ++i)
            if (m_vertices[i].normalFrozen) std::copy_n(m_vertices[i].normal, 3, mesh.normals[i].begin());
    }
    if (!own.corners.empty()) splitCorners(mesh, places);
    return mesh;
}

void PS_Polyset::splitCorners(qxGeom::CompactMesh& mesh, std::span<const uint32_t> places) const {
    std::map<std::tuple<int32_t, decltype(PS_Corner::normal), decltype(PS_Corner::st)>, int32_t> made;
    for (size_t i = 0; i < places.size(); ++i) {
        const PS_Corner& its = own.corners[places[i]];
        if (!its) continue;
        int32_t& vertex = mesh.triangles[i / 3][i % 3];
        const auto next = static_cast<int32_t>(mesh.vertices.size());
        const auto [found, isNew] = made.try_emplace({vertex, its.normal, its.st}, next);
        if (isNew) {
            mesh.vertices.push_back(qxGeom::Float3(mesh.vertices[vertex]));
            mesh.normals.push_back(its.normal.value_or(mesh.normals[vertex]));
            if (hasST) mesh.uvs.push_back(its.st.value_or(mesh.uvs[vertex]));
        }
        vertex = found->second;
    }
}

bool PS_Polyset::boundingBox(double* min, double* max) const {
    if (m_vertices.empty()) return false;
    std::copy_n(m_vertices[0].position, 3, min);
    std::copy_n(m_vertices[0].position, 3, max);
    for (const Vertex& vertex : m_vertices)
        for (int k = 0; k < 3; ++k) {
            min[k] = std::min(min[k], vertex.position[k]);
            max[k] = std::max(max[k], vertex.position[k]);
        }
    return true;
}

size_t PS_Polyset::sizeInBytes() const {
    return sizeof *this + m_vertices.size() * sizeof(Vertex) + m_polygons.size() * sizeof(Polygon) +
           m_corners.size() * sizeof(int32_t) + own.corners.size() * sizeof(PS_Corner) +
           own.polygons.size() * sizeof(PS_PolygonExtras);
}
