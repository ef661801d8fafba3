// Surfaces and shells as triangles, handed to programs as arrays.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "api/core/guards.h"
#include "base/in_order.h"
#include "geometry/meshes/tessellation.h"
#include "nurbs/records.h"
#include "nurbs/triangles/bending.h"
#include "scene/node.h"
#include "tessellation/tessellation.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoSurfTessExt.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceTessellator.h"
#include "vorel/VoTessellation.h"

// ---- Parameters

VoTessParams::VoTessParams() : m_params(std::make_unique<VODTessParams>()) {}
VoTessParams::VoTessParams(const VoTessParams& other)
    : m_params(std::make_unique<VODTessParams>(*other.m_params)) {}
// Writes into the record that is there, so a reference from params() stays good after an
// assignment.
VoTessParams& VoTessParams::operator=(const VoTessParams& other) {
    *m_params = *other.m_params;
    return *this;
}
VoTessParams::~VoTessParams() = default;

VoTessParams::TessType VoTessParams::getType() const {
    return static_cast<TessType>(m_params->type);
}
void VoTessParams::setType(TessType type) {
    m_params->type = type;
}
double VoTessParams::getTolerance() const {
    return m_params->tolerance;
}
void VoTessParams::setTolerance(double tolerance) {
    m_params->tolerance = tolerance;
}
double VoTessParams::getMaxEdgeLength() const {
    return m_params->maxEdgeLength;
}
void VoTessParams::setMaxEdgeLength(double length) {
    m_params->maxEdgeLength = length;
}
bool VoTessParams::getTessellateShells() const {
    return m_params->tessellateShells;
}
void VoTessParams::setTessellateShells(bool on) {
    m_params->tessellateShells = on;
}
// A const object still gives a record that can be changed, as const doesn't reach through the
// pointer.
VODTessParams& VoTessParams::params() const {
    return *m_params;
}

// ---- A result

namespace {

// Shows the mesh's own rows under a public type, without a copy. Only the sizes are checked, so
// both types must also have their numbers in the same order. The pointer lasts as long as the
// vector is neither changed nor destroyed.
template <class Element, class Row>
const Element* elementsOf(const std::vector<Row>& rows) {
    static_assert(sizeof(Element) == sizeof(Row));
    return rows.empty() ? nullptr : reinterpret_cast<const Element*>(rows.data());
}

}  // namespace

VoTessellation::VoTessellation(qxGeom::CompactMesh* mesh) : m_mesh(mesh) {}
VoTessellation::~VoTessellation() = default;

int VoTessellation::getNumVertices() const {
    return static_cast<int>(m_mesh->vertices.size());
}
const VoTessellation::Vertex* VoTessellation::getVertices() const {
    return elementsOf<Vertex>(m_mesh->vertices);
}
const VoTessellation::Normal* VoTessellation::getNormals() const {
    return elementsOf<Normal>(m_mesh->normals);
}
const VoTessellation::UV* VoTessellation::getUVs() const {
    return elementsOf<UV>(m_mesh->uvs);
}
int VoTessellation::getNumTriangles() const {
    return static_cast<int>(m_mesh->triangles.size());
}
const VoTessellation::Triangle* VoTessellation::getTriangles() const {
    return elementsOf<Triangle>(m_mesh->triangles);
}
// Goes with the null of getLines(): a loop over 0 lines never reads the pointer.
int VoTessellation::getNumLines() const {
    return 0;
}
const VoTessellation::Line* VoTessellation::getLines() const {
    return nullptr;
}
// Answers 0 when there is a range and 1 when there is none; then min and max keep what the caller
// had in them.
int VoTessellation::getUVRange(UV& min, UV& max) const {
    if (!m_mesh->hasUVRange()) return 1;
    min = {float(m_mesh->uvMin[0]), float(m_mesh->uvMin[1])};
    max = {float(m_mesh->uvMax[0]), float(m_mesh->uvMax[1])};
    return 0;
}

// ---- Many at once

struct VoSurfaceTessellator::Items {
    // The node is looked up once, in add(). The result is null until tessellate() has made one.
    struct Item {
        Dag_node* node;
        std::unique_ptr<VoTessellation> result;
    };
    // The key is the wrapper's address, not its node, so two wrappers of one node make two items.
    MapInOrder<const VoObject*, Item> items;
};

VoSurfaceTessellator::VoSurfaceTessellator() : m_items(std::make_unique<Items>()) {}
VoSurfaceTessellator::VoSurfaceTessellator(const VoTessParams& params)
    : m_params(params), m_items(std::make_unique<Items>()) {}
VoSurfaceTessellator::~VoSurfaceTessellator() = default;

// An object that is there already counts as a success and keeps its item, with any result that it
// has.
VoStatusCode VoSurfaceTessellator::add(const VoObject* object) {
    if (!VoFriend::isValid(object)) return kInvalidWrapper;
    if (m_items->items.contains(object)) return kSuccess;
    Dag_node* node = nullptr;
    switch (object->type()) {
        case kSurfaceNodeType:
        case kShellNodeType:
            node = recordOf<Dag_node>(object);
            break;
        case kSurfaceType:
        case kShellType:
            // A bare surface or shell is taken through the node that holds it, since the servers
            // are given nodes.
            node = DAG_ss_get_dag_node(recordOf<Spline_surface>(object));
            break;
        default:
            break;
    }
    if (!MO_shown_geometry(node)) return kInvalidWrapper;
    m_items->items.try_emplace(object, Items::Item{node, nullptr});
    return kSuccess;
}

// Meshes are matched to items by position alone, so both loops must go through the same unchanged
// map. If the second of three meshes is null, the second item gets a null result and the answer is
// still kSuccess; callers have to ask for each object. A second call replaces the results, and
// pointers from getTessellation() to the earlier ones end there.
VoStatusCode VoSurfaceTessellator::tessellate() {
    std::vector<Dag_node*> nodes;
    for (const auto& [wrapper, item] : m_items->items) nodes.push_back(item.node);
    auto meshes = MO_tessellate_nodes_by_servers(nodes, m_params.params());
    size_t i = 0;
    for (auto& [wrapper, item] : m_items->items) {
        auto& mesh = meshes[i++];
        item.result.reset(mesh ? VoFriend::constructTessellation(mesh.release()) : nullptr);
    }
    return kSuccess;
}

// Null may mean that the object was never added, that tessellate() hasn't run since, or that it
// made no mesh.
const VoTessellation* VoSurfaceTessellator::getTessellation(const VoObject* object) const {
    const auto found = m_items->items.find(object);
    return found == m_items->items.end() ? nullptr : found->second.result.get();
}
VoTessParams& VoSurfaceTessellator::params() {
    return m_params;
}
// Results go with their items, so pointers to them end here. The parameters stay.
VoStatusCode VoSurfaceTessellator::reset() {
    m_items->items = {};
    return kSuccess;
}

// ---- One surface

namespace {

// Copies rows as plain bytes into memory from malloc, which freeArrays() gives back with free.
// Three rows of 12 bytes take 36. No rows still take one byte, as malloc(0) may answer null and
// that would look like a lack of memory.
template <class Number, class Row>
Number* newArray(const std::vector<Row>& rows) {
    const size_t size = rows.size() * sizeof(Row);
    auto* numbers = static_cast<Number*>(std::malloc(std::max<size_t>(size, 1)));
    if (numbers && size) std::memcpy(numbers, rows.data(), size);
    return numbers;
}

}  // namespace

VoStatusCode VoSurfTessExt::tessellate(const VoSurface* surface, double tolerance, int maxSubdivisionLevel,
                                       int* numVertices, float** vertices, float** normals, float** uvs,
                                       float* uvRange, int* numTriangles, int** triangles) {
    if (!numVertices || !vertices || !normals || !uvs || !uvRange || !numTriangles || !triangles)
        return kInvalidArgument;
    *numVertices = *numTriangles = 0;
    *vertices = *normals = *uvs = nullptr;
    *triangles = nullptr;
    // The order is least u, least v, greatest u, greatest v. This range stands when the call fails
    // further down.
    const float whole[] = {0, 0, 1, 1};
    std::copy_n(whole, 4, uvRange);

    const auto* record = recordOf<Spline_surface>(surface);
    const zq_ob* geometry = DAG_ss_get_dag_node(record) ? MO_shown_geometry(record) : nullptr;
    if (!geometry) return kInvalidWrapper;
    constexpr double kFinest = 1e-6;
    nurbs::MeshLimits limits;
    // A tolerance of 0 or less becomes 1e-6, in place of asking for endless refinement.
    limits.chord = std::max(tolerance, kFinest);
    // The default of maxHalvings is the upper bound here, read before it is overwritten. A
    // negative level becomes 0.
    limits.maxHalvings = std::clamp(maxSubdivisionLevel, 0, limits.maxHalvings);
    const qxTess::Mesh made = qxTess::tessellate(geometry, limits);
    // One failed face fails the whole call, so a caller never gets a mesh with some faces left
    // out.
    if (made.failedFaces || made.mesh.triangles.empty()) return kFailure;

    *vertices = newArray<float>(made.mesh.vertices);
    *normals = newArray<float>(made.mesh.normals);
    *uvs = newArray<float>(made.mesh.uvs);
    *triangles = newArray<int>(made.mesh.triangles);
    // The counts are still 0 here. Arrays that were made are with the caller already, who can pass
    // all four to freeArrays().
    if (!*vertices || !*normals || !*uvs || !*triangles) return kNotCreated;
    *numVertices = static_cast<int>(made.mesh.vertices.size());
    *numTriangles = static_cast<int>(made.mesh.triangles.size());
    std::copy_n(made.mesh.uvMin, 2, uvRange);
    std::copy_n(made.mesh.uvMax, 2, uvRange + 2);
    return kSuccess;
}

// Nulls may be among them, since free ignores null.
void VoSurfTessExt::freeArrays(float* vertices, float* normals, float* uvs, int* triangles) {
    for (void* array : {static_cast<void*>(vertices), static_cast<void*>(normals), static_cast<void*>(uvs),
                        static_cast<void*>(triangles)})
        std::free(array);
}
