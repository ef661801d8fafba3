#include "tessellation/tessellation.h"

#include <algorithm>

#include "base/os/tasks.h"
#include "base/progress.h"
#include "nurbs/triangles/tessellate.h"

namespace qxTess {

namespace {

qxGeom::Float3 singlePrecision(const double* v) {
    return {float(v[0]), float(v[1]), float(v[2])};
}

nurbs::MeshLimits limitsOf(const VODTessParams& params) {
    constexpr double kFinest = 1e-6;
    nurbs::MeshLimits limits;
    limits.isStrict = params.isStrict;
    limits.chord = params.isStrict ? params.tolerance : std::max(params.tolerance, kFinest);
    limits.turn = params.normalTolerance;
    limits.maxEdge = std::max(params.maxEdgeLength, 0.0);
    return limits;
}

int failedFacesOf(const nurbs::Tessellation& made) {
    return static_cast<int>(std::ranges::count_if(
        made.status, [](nurbs::MeshStatus status) { return status != nurbs::MeshStatus::Done; }));
}

/// Faces of one surface keep its parameters. Those of several, which would mean something else on each, become shares of the way
/// across it.
void setTexturePlaces(qxGeom::CompactMesh& mesh, const nurbs::Tessellation& made) {
    std::vector<const nurbs::FaceMesh*> faces;
    for (const nurbs::FaceMesh& face : made.faces)
        if (!face.vertices.empty()) faces.push_back(&face);
    if (faces.empty()) return;
    const auto& first = faces[0]->domain;
    const bool areAlike =
        std::ranges::all_of(faces, [&](const nurbs::FaceMesh* face) { return face->domain == first; });
    for (const size_t k : {0, 1}) {
        mesh.uvMin[k] = areAlike ? first[k] : 0;
        mesh.uvMax[k] = areAlike ? first[k + 2] : 1;
    }
    for (const nurbs::FaceMesh* face : faces)
        for (const nurbs::MeshVertex& vertex : face->vertices) {
            const auto along = [&](size_t k) {
                const double low = face->domain[k], high = face->domain[k + 2];
                return float(areAlike ? vertex.uv[k] : (vertex.uv[k] - low) / (high - low));
            };
            mesh.uvs.push_back({along(0), along(1)});
        }
}

}  // namespace

Mesh tessellate(const zq_ob* geometry, const nurbs::MeshLimits& wanted) {
    nurbs::MeshLimits limits = wanted;
    limits.withSides = true;
    return meshOf(nurbs::tessellate(geometry, limits));
}

Mesh meshOf(const nurbs::Tessellation& made) {
    Mesh result;
    result.failedFaces = failedFacesOf(made);
    if (std::ranges::count(made.status, nurbs::MeshStatus::TooFine)) return result;
    qxGeom::CompactMesh& mesh = result.mesh;
    size_t vertices = 0, triangles = 0;
    for (const nurbs::FaceMesh& face : made.faces)
        vertices += face.vertices.size(), triangles += face.triangles.size();
    mesh.vertices.reserve(vertices), mesh.normals.reserve(vertices), mesh.uvs.reserve(vertices);
    mesh.triangles.reserve(triangles);
    for (const nurbs::FaceMesh& face : made.faces) {
        const auto first = static_cast<int32_t>(mesh.vertices.size());
        for (const nurbs::MeshVertex& vertex : face.vertices) {
            mesh.vertices.push_back(singlePrecision(vertex.point));
            mesh.normals.push_back(singlePrecision(vertex.normal));
        }
        for (const auto& t : face.triangles)
            mesh.triangles.push_back({t[0] + first, t[1] + first, t[2] + first});
    }
    setTexturePlaces(mesh, made);
    return result;
}

Mesh tessellate(const zq_ob* geometry, const VODTessParams& params) {
    return qxTess::tessellate(geometry, limitsOf(params));
}

Mesh tessellateJoined(const zq_ob* geometry, const VODTessParams& params) {
    const nurbs::Tessellation made = nurbs::tessellate(geometry, limitsOf(params));
    Mesh result;
    result.failedFaces = failedFacesOf(made);
    result.mesh.vertices.resize(made.places);
    for (const nurbs::FaceMesh& face : made.faces) {
        for (const nurbs::MeshVertex& vertex : face.vertices)
            result.mesh.vertices[vertex.place] = singlePrecision(vertex.point);
        for (const auto& t : face.triangles) {
            const auto place = [&](int corner) { return face.vertices[t[corner]].place; };
            result.mesh.triangles.push_back({place(0), place(1), place(2)});
        }
    }
    // Points that single precision can't tell apart become one; so do the sides of a sliver between them.
    meshCompact(result.mesh);
    return result;
}

std::vector<Mesh> tessellateFaces(const zq_ob* geometry, const VODTessParams& params) {
    const nurbs::Tessellation made = nurbs::tessellate(geometry, limitsOf(params));
    std::vector<Mesh> results(made.faces.size());
    qxUtil::parallelFor(results.size(), 1, [&](size_t i) {
        Mesh& result = results[i];
        result.failedFaces = made.status[i] != nurbs::MeshStatus::Done;
        for (const nurbs::MeshVertex& vertex : made.faces[i].vertices)
            result.mesh.vertices.push_back(singlePrecision(vertex.point));
        for (const auto& t : made.faces[i].triangles) result.mesh.triangles.push_back({t[0], t[1], t[2]});
        meshCompact(result.mesh);
    });
    return results;
}

std::vector<std::unique_ptr<qxGeom::CompactMesh>> tessellate(std::span<const Request> requests,
                                                             qxUtil::Progress* progress) {
    std::vector<std::unique_ptr<qxGeom::CompactMesh>> meshes(requests.size());
    qxUtil::parallelFor(requests.size(), 1, [&](size_t i) {
        if (progress && progress->cancelled()) return;
        Mesh made = qxTess::tessellate(requests[i].geometry, requests[i].params);
        const bool isGood =
            !made.mesh.triangles.empty() && !(requests[i].params.failOnAny && made.failedFaces);
        if (isGood) meshes[i] = std::make_unique<qxGeom::CompactMesh>(std::move(made.mesh));
        if (progress) progress->advance(1.0 / static_cast<double>(requests.size()));
    });
    return meshes;
}

}  // namespace qxTess
