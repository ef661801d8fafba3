#include "render/meshes/relief.h"

#include <algorithm>
#include <cmath>

#include "base/os/tasks.h"
#include "nurbs/build.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"
#include "nurbs/triangles/tessellate.h"
#include "render/meshes/lengths.h"
#include "render/meshes/raised_points.h"
#include "scene/look/render_info.h"
#include "shading/deep_walk.h"
#include "shading/lights.h"
#include "shading/render_info.h"
#include "shading/shaders.h"
#include "shading/textures/textures.h"
#include "universe/universe.h"

using qxLinear::AffineMatrix, qxLinear::Point, qxLinear::Vector;

namespace {

/// The map of the topmost shader that has one. What lies around the scene has no heights.
AR_TextureInfo* mapOf(const AR_ObjectInfo& object) {
    for (const AR_ShaderSlot& slot : object.shaders) {
        const AR_ShaderInfo* shader = slot.shader();
        AR_TextureInfo* map = shader ? shader->displacement.texture.get() : nullptr;
        if (map && map->active) return map->kind().form == AR_TextureForm::Environment ? nullptr : map;
    }
    return nullptr;
}

bool warps(const AR_LightLink& link) {
    const AR_LightLook* look = link.light->look;
    return look && look->warp && look->warpIntensity != 0 && look->warpSteps > 0;
}

/// File textures can have an image for each object.
bool goesByObject(AR_TextureInfo& map) {
    bool goes = false;
    auto visit = [&](AR_ObjectImage&) { goes = true; };
    AR_DeepWalk<decltype(visit)> walk(visit);
    qx::walkFields(walk, map);
    return goes;
}

std::shared_ptr<const AR_PreparedTexture> prepareMap(AR_TextureInfo& map, const Dag_node* node,
                                                     AR_SharedMaps& shared) {
    if (goesByObject(map)) return AR_prepare(map, node->name);
    const auto [place, isNew] = shared.try_emplace(&map);
    if (isNew) place->second = AR_prepare(map);
    return place->second;
}

/// Of each mesh in a tessellation.
std::vector<const zq_surface*> surfacesOf(const zq_ob* geometry) {
    std::vector<const zq_surface*> surfaces;
    const auto add = [&](const zq_face* face) { surfaces.push_back(face->surface); };
    if (geometry->kind == ZqKind::Surface) surfaces.push_back(static_cast<const zq_surface*>(geometry));
    if (geometry->kind == ZqKind::Face) zq_for_ring(static_cast<const zq_face*>(geometry), add);
    if (geometry->kind == ZqKind::Shell) zq_for_ring(static_cast<const zq_shell*>(geometry)->first, add);
    return surfaces;
}

double areaOf(const nurbs::Tessellation& mesh, const AffineMatrix& toWorld) {
    double sum = 0;
    for (const nurbs::FaceMesh& face : mesh.faces)
        for (const auto& t : face.triangles) {
            const auto corner = [&](int i) {
                return Point(face.vertices[size_t(t[size_t(i)])].point) * toWorld;
            };
            sum += cross(corner(1) - corner(0), corner(2) - corner(0)).length() / 2;
        }
    return sum;
}

}  // namespace

bool AR_Relief::isOn(Dag_node* node) {
    const AR_ObjectInfo* object = DAG_get_render_info(node, false);
    return object && (mapOf(*object) || std::ranges::any_of(object->lights, warps));
}

AR_Relief::AR_Relief(Dag_node* node, const AffineMatrix& toWorld, AR_SharedMaps& maps) : m_toWorld(toWorld) {
    const AR_ObjectInfo* object = DAG_get_render_info(node, false);
    const std::optional<AffineMatrix> inverse = m_toWorld.inverse();
    if (!object || !inverse) return;
    m_toNode = *inverse;
    m_isTurned = DAG_get_surface_orientation(node);
    if (AR_TextureInfo* map = mapOf(*object)) {
        m_heights = prepareMap(*map, node, maps);
        m_isSolid = map->isInSpace();
        m_goesByLength = map->chordLength;
    }
    for (const AR_LightLink& link : object->lights) {
        if (!warps(link)) continue;
        const AR_LightLook& look = *link.light->look;
        if (auto lamp = AR_prepare_force(*link.light, VO_getEnvironment()))
            m_warps.push_back({std::move(lamp), look.warpIntensity, look.warpSteps});
    }
}

std::vector<double> AR_Relief::heightsOf(const zq_ob* geometry, const nurbs::Tessellation& mesh) const {
    // What a white map raises. Of maps on surfaces that goes by one length for the whole body: by the surfaces' own lengths,
    // neighbours would part, and balls stay low at their poles.
    const double size = std::sqrt(areaOf(mesh, m_toWorld));
    const double most = m_isSolid ? 0.2 : size / 10;
    const AffineMatrix normals = m_toWorld.normalMatrix();
    const std::vector<const zq_surface*> surfaces = surfacesOf(geometry);
    std::vector<double> heights;
    for (size_t i = 0; i < mesh.faces.size(); ++i) {
        const std::vector<nurbs::MeshVertex>& vertices = mesh.faces[i].vertices;
        const size_t first = heights.size();
        heights.resize(first + vertices.size());
        double domain[4];
        if (vertices.empty() || zq_domain(surfaces[i], domain) != 0) continue;
        const double lengthU = domain[2] - domain[0], lengthV = domain[3] - domain[1];
        const std::optional<AR_EvenParameters> even =
            m_goesByLength ? std::optional<AR_EvenParameters>(std::in_place, *surfaces[i], m_toWorld)
                           : std::nullopt;
        constexpr size_t kAtOnce = 1024;
        qxUtil::parallelFor((vertices.size() + kAtOnce - 1) / kAtOnce, 1, [&](size_t chunk) {
            const size_t end = std::min(vertices.size(), (chunk + 1) * kAtOnce);
            for (size_t k = chunk * kAtOnce; k < end; ++k) {
                const nurbs::MeshVertex& vertex = vertices[k];
                constexpr float kWidth = 0.001F;  // sharp, but for what the texture is blurred by
                Vector normal = Vector(vertex.normal) * normals;
                normal.normalize();
                const AR_Spot spot{.point = Point(vertex.point) * m_toWorld,
                                   .normal = m_isTurned ? -normal : normal,
                                   .direction = normal,
                                   .size = kWidth * size};
                std::array<double, 2> uv{(vertex.uv[0] - domain[0]) / lengthU,
                                         (vertex.uv[1] - domain[1]) / lengthV};
                if (even) uv = even->at(uv[0], uv[1]);
                const double height =
                    most * m_heights->at(float(uv[0]), float(uv[1]), kWidth, kWidth, spot)[3];
                heights[first + k] = m_isTurned ? -height : height;
            }
        });
    }
    return heights;
}

/// Light pushes the point away, or draws it near. In several steps it follows the light's beams.
void AR_Relief::warp(Point& point) const {
    for (const Warp& warp : m_warps) {
        for (double rest = warp.steps; rest > 0; --rest) {
            const AR_Shine shine = warp.lamp->shine({.point = point});
            const double force = AR_luminance({shine.color[0], shine.color[1], shine.color[2], 0});
            if (!shine || force == 0) break;
            point -= shine.way * (force * warp.intensity / warp.steps * std::min(rest, 1.0));
        }
    }
}

bool AR_Relief::shape(const zq_ob* geometry, nurbs::Tessellation& mesh) const {
    AR_RaisedPoints points(mesh);
    if (m_heights && !points.raise(heightsOf(geometry, mesh), m_toWorld, m_toNode)) return false;
    if (!m_warps.empty()) {
        const bool areNear = points.move([&](Point& point) {
            Point inWorld = point * m_toWorld;
            warp(inWorld);
            point = inWorld * m_toNode;
        });
        if (!areNear) return false;
    }
    points.write(mesh);
    return true;
}
