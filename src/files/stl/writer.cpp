#include "files/stl/writer.h"

#include <unistd.h>

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "base/os/tasks.h"
#include "files/native/packet_file.h"
#include "files/native/safe_save.h"
#include "geometry/meshes/mesh_nodes.h"
#include "geometry/meshes/meshes.h"
#include "geometry/meshes/tessellation.h"
#include "nurbs/records.h"
#include "scene/edits.h"
#include "scene/look/render_info.h"
#include "scene/places/instance.h"
#include "scene/shapes/polysets.h"
#include "tessellation/tessellation.h"
#include "universe/universe.h"

namespace qxDMA {

StlWriter::StlWriter(bool text) : m_isText(text) {}
StlWriter::~StlWriter() {
    m_isGood = false;
    close();
}

bool StlWriter::open(const std::string& path) {
    close();
    m_name = path;
    const std::string target = findSaveTarget(path);
    if (target.empty()) return false;
    m_unfinished = std::make_unique<SaveTempFile>(target);
    m_file = m_unfinished->status() == hpfGood ? std::fopen(m_unfinished->path().c_str(), "wb") : nullptr;
    m_isGood = m_file;
    return m_isGood;
}

bool StlWriter::writeHeader(uint32_t triangleCount, const float* colour) {
    if (!m_file) return false;
    const bool done =
        m_isText ? std::fprintf(m_file, "solid %s\n", m_name.c_str()) > 0
                 : STLheader("SLA-1 Triangle File, Quandrel Inc.", triangleCount, colour).writeBinary(m_file);
    return m_isGood = m_isGood && done;
}

bool StlWriter::writeFacets(const qxGeom::CompactMesh& mesh, double scale, const float* colour,
                            STLrecord::ColorFormat format) {
    if (!m_file) return false;
    STLrecord record;
    if (colour) record.setColor(colour, format);
    for (size_t i = 0; i < mesh.triangles.size() && m_isGood; ++i) {
        std::ranges::copy(meshTriNormal(mesh, i), record.normal);
        for (int corner = 0; corner < 3; ++corner)
            for (int k = 0; k < 3; ++k)
                record.vertices[corner][k] = float(mesh.vertices[mesh.triangles[i][corner]][k] * scale);
        m_isGood = m_isText ? record.writeAscii(m_file) : record.writeBinary(m_file);
    }
    return m_isGood;
}

bool StlWriter::writeFooter() {
    if (!m_file) return false;
    if (m_isText) m_isGood = std::fprintf(m_file, "endsolid %s\n", m_name.c_str()) > 0 && m_isGood;
    return m_isGood;
}

bool StlWriter::close() {
    if (!m_file) return false;
    const bool isOnDisk = m_isGood && std::fflush(m_file) == 0 && fsync(fileno(m_file)) == 0;
    const bool isClosed = std::fclose(std::exchange(m_file, nullptr)) == 0;
    const std::unique_ptr<SaveTempFile> written = std::move(m_unfinished);
    return isOnDisk && isClosed && written->swap() == hpfGood;
}

bool writeStl(std::span<const qxGeom::CompactMesh> meshes, const std::string& path, double scale, bool text) {
    size_t total = 0;
    for (const qxGeom::CompactMesh& mesh : meshes) total += mesh.triangles.size();
    StlWriter writer(text);
    if (!std::in_range<uint32_t>(total) || !writer.open(path) ||
        !writer.writeHeader(static_cast<uint32_t>(total)))
        return false;
    for (const qxGeom::CompactMesh& mesh : meshes)
        if (!writer.writeFacets(mesh, scale)) return false;
    return writer.writeFooter() && writer.close();
}

bool writeStlInstances(std::span<const DagNodeInstance> instances, const std::string& path, double scale,
                       bool text) {
    std::vector<qxGeom::CompactMesh> meshes;
    for (const DagNodeInstance& instance : instances) {
        if (!instance.hasMesh()) continue;
        meshes.push_back(trianglesSeen(instance.node()));
        meshTransform(meshes.back(), instance.worldMatrixFlt());
    }
    return writeStl(meshes, path, scale, text);
}

// ---- Surfaces and shells

namespace {

VODTessParams paramsFor(double tolerance) {
    VODTessParams params;
    params.tolerance = tolerance;
    params.isStrict = true;
    return params;
}

bool fitsTogether(const qxGeom::CompactMesh& mesh) {
    const qxGeom::MeshCharacteristics its(mesh);
    return its.checkGoodTriangles() && its.checkManifold() && its.checkOriented();
}

/// Bodies may touch themselves, as where two bores meet in a line: as many triangles run along each edge one way as the other, but
/// for a border's one.
bool fitsWhereItTouches(const qxGeom::CompactMesh& mesh) {
    struct Sides {
        int count = 0, balance = 0;
    };
    std::map<std::pair<int32_t, int32_t>, Sides> edges;
    for (const qxGeom::Triangle& t : mesh.triangles)
        for (int k = 0; k < 3; ++k) {
            const int32_t from = t[k], to = t[(k + 1) % 3];
            Sides& edge = edges[std::minmax(from, to)];
            ++edge.count;
            edge.balance += from < to ? 1 : -1;
        }
    return meshCheckGoodTriangles(mesh) && std::ranges::all_of(edges, [](const auto& edge) {
               return edge.second.count == 1 || edge.second.balance == 0;
           });
}

/// False for what can't be repaired either.
bool letFit(qxTess::Mesh& made) {
    if (made.failedFaces || made.mesh.triangles.empty()) return false;
    if (fitsTogether(made.mesh)) return true;
    qxGeom::CompactMesh repaired = made.mesh;
    meshRepair(repaired);
    if (!fitsTogether(repaired)) return fitsWhereItTouches(made.mesh);
    made.mesh = std::move(repaired);
    return true;
}

}  // namespace

StlBody::StlBody(const DagNodeInstance& instance, double worldTolerance)
    : geometry(MO_shown_geometry(instance.node())),
      toWorld(instance.worldMatrix()),
      params(MO_tess_params_in(toWorld, paramsFor(worldTolerance))),
      isTurned(DAG_get_surface_orientation(instance.node())) {}

StlBody::StlBody(std::shared_ptr<const zq_shell> shell, double worldTolerance)
    : geometry(shell.get()), params(paramsFor(worldTolerance)), own(std::move(shell)) {}

bool StlBody::isSheet() const {
    return own && !own->closed;
}

bool StlBody::tessellate(qxGeom::CompactMesh& mesh) const {
    if (!geometry) return false;
    std::vector<qxTess::Mesh> parts;
    if (isSheet())
        parts = qxTess::tessellateFaces(geometry, params);
    else
        parts.push_back(qxTess::tessellateJoined(geometry, params));
    std::vector<char> areGood(parts.size());
    qxUtil::parallelFor(parts.size(), 1, [&](size_t i) { areGood[i] = letFit(parts[i]); });
    if (parts.empty() || std::ranges::count(areGood, 0)) return false;
    mesh = std::move(parts[0].mesh);
    for (size_t i = 1; i < parts.size(); ++i) meshAppend(mesh, parts[i].mesh);
    if (isTurned) meshReverse(mesh);
    meshTransform(mesh, qxLinear::AffineMatrixFlt(toWorld));
    return true;
}

StlShellExport::StlShellExport(const DagNodeInstance& instance)
    : m_instance(std::make_unique<DagNodeInstance>(instance)) {}
StlShellExport::~StlShellExport() = default;

bool StlShellExport::prepare(double tolerance) {
    m_mesh = {};
    m_boundaryPoints.clear();
    if (!StlBody(*m_instance, tolerance).tessellate(m_mesh)) return false;
    for (const std::vector<int32_t>& ring : meshBoundaries(m_mesh))
        m_boundaryPoints.push_back(m_mesh.vertices[ring.front()]);
    return true;
}

bool StlShellExport::write(const std::string& path, double scale, bool text) const {
    return writeStl({&m_mesh, 1}, path, scale, text);
}

void StlShellExport::makePreviewNode() const {
    if (Dag_node* world = VO_getWorld()) DAG_insert_beside(world, DAG_new_mesh(MO_meshCreate(m_mesh), "stl"));
}

}  // namespace qxDMA
