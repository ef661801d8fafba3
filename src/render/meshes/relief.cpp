/*
 * Displaces rendered geometry by height maps and by lights that warp it. Building a relief gathers
 * and prepares the maps of the object and its parts and the warping lights; shaping then applies
 * them to a tessellation or to polygons. Both kinds of geometry take the same path: a height is
 * read for each corner, points are raised along their normals, then pushed by the lights, and
 * written back last. Polygons are first regrouped into one face for each look, so that the number
 * of a face is also the number of its map. Heights and warps are reckoned in the world, while the
 * points are stored in the node's space.
 */
#include "render/meshes/relief.h"

#include <algorithm>
#include <cmath>

#include "base/os/tasks.h"
#include "meshes/places.h"
#include "meshes/texture_places.h"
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
        // The first active map decides: if it is an environment, there are no heights, and the
        // slots after it aren't asked.
        if (map && map->active) return map->kind().form == AR_TextureForm::Environment ? nullptr : map;
    }
    return nullptr;
}

bool warps(const AR_LightLink& link) {
    const AR_LightLook* look = link.light->look;
    // More than 0 steps is also what the warping itself needs, as it divides by them.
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

std::shared_ptr<const AR_PreparedTexture> prepareFor(const Dag_node* node, AR_TextureInfo& map,
                                                     AR_SharedMaps& shared) {
    // A map that differs by object is prepared under the node's name and kept out of the shared
    // ones, or the next node would get this one's image.
    if (goesByObject(map)) return AR_prepare(map, node->name);
    // One lookup both finds the entry and makes an empty one, which is then filled. The table
    // isn't locked here, so reliefs that share it have to be built one after the other.
    const auto [place, isNew] = shared.try_emplace(&map);
    if (isNew) place->second = AR_prepare(map);
    return place->second;
}

/// Of each mesh in a tessellation.
std::vector<const zq_surface*> surfacesOf(const zq_ob* geometry) {
    // The order has to be that of the faces in the tessellation, since heights are later looked up
    // by the same index in both lists. Other kinds of geometry give an empty list.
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
            // The cross product of two edges is twice the triangle's area.
            sum += cross(corner(1) - corner(0), corner(2) - corner(0)).length() / 2;
        }
    return sum;
}

}  // namespace

bool AR_Relief::isOn(Dag_node* node) {
    const AR_ObjectInfo* object = DAG_get_render_info(node, false);
    if (!object || object->isMoved) return false;
    // Serves the object itself as well as its parts. Nothing is prepared here, so asking costs
    // little.
    const auto hasMap = [](const auto& part) { return mapOf(*part) != nullptr; };
    return hasMap(object) || std::ranges::any_of(object->parts, hasMap) ||
           std::ranges::any_of(object->lights, warps);
}

AR_Relief::Map AR_Relief::prepareMap(const AR_ObjectInfo& object, const Dag_node* node,
                                     AR_SharedMaps& shared) {
    AR_TextureInfo* map = mapOf(object);
    if (!map) return {};
    return {prepareFor(node, *map, shared), map->isInSpace(), AR_goes_by_length(*map)};
}

AR_Relief::AR_Relief(Dag_node* node, const AffineMatrix& toWorld, AR_SharedMaps& maps) : m_toWorld(toWorld) {
    const AR_ObjectInfo* object = DAG_get_render_info(node, false);
    const std::optional<AffineMatrix> inverse = m_toWorld.inverse();
    // Without an inverse there is no way back into the node's space; the relief then stays empty
    // and counts as off.
    if (!object || object->isMoved || !inverse) return;
    m_toNode = *inverse;
    m_isTurned = DAG_get_surface_orientation(node);
    // The object's own map comes first and its parts' follow, so that a look's number is its index
    // here. Looks without a map keep an empty entry for that reason; the list is cleared only if
    // none has heights.
    m_maps.push_back(prepareMap(*object, node, maps));
    for (const auto& part : object->parts) m_maps.push_back(prepareMap(*part, node, maps));
    if (std::ranges::none_of(m_maps, [](const Map& map) { return map.heights != nullptr; })) m_maps.clear();
    for (const AR_LightLink& link : object->lights) {
        if (!warps(link)) continue;
        const AR_LightLook& look = *link.light->look;
        // Lights for which nothing could be prepared are left out, so each stored warp has a lamp
        // to ask.
        if (auto lamp = AR_prepare_force(*link.light, VO_getEnvironment()))
            m_warps.push_back({std::move(lamp), look.warpIntensity, look.warpSteps});
    }
}

std::vector<double> AR_Relief::heightsOf(const std::vector<Face>& faces,
                                         const nurbs::Tessellation& mesh) const {
    // What a white map raises. Of maps on surfaces that goes by one length for the whole body: by the surfaces' own lengths,
    // neighbours would part, and balls stay low at their poles.
    const double size = std::sqrt(areaOf(mesh, m_toWorld));
    const AffineMatrix normals = m_toWorld.normalMatrix();
    std::vector<double> heights;
    for (size_t i = 0; i < mesh.faces.size(); ++i) {
        const std::vector<nurbs::MeshVertex>& vertices = mesh.faces[i].vertices;
        const size_t first = heights.size();
        // New entries are 0, so faces that are skipped below still fill their share, and later
        // corners keep their numbers. The list has its full length for this face before threads
        // write into it.
        heights.resize(first + vertices.size());
        const auto [map, surface] = faces[i];
        if (vertices.empty() || !map || !map->heights) continue;
        const double most = map->isSolid ? 0.2 : size / 10;
        const std::array<double, 4>& domain = mesh.faces[i].domain;
        // Polygons come with their outer side outside, so only surfaces are turned. The texture is
        // then asked with the outward normal, and the height is negated, because raising goes
        // along the mesh's own normal.
        const bool isTurned = m_isTurned && surface;
        // Built once for each face and only read by the threads, since measuring a surface takes
        // many evaluations.
        const std::optional<AR_EvenParameters> even =
            map->goesByLength && surface
                ? std::optional<AR_EvenParameters>(std::in_place, *surface, m_toWorld)
                : std::nullopt;
        constexpr size_t kAtOnce = 1024;
        qxUtil::parallelFor((vertices.size() + kAtOnce - 1) / kAtOnce, 1, [&](size_t chunk) {
            const size_t end = std::min(vertices.size(), (chunk + 1) * kAtOnce);
            for (size_t k = chunk * kAtOnce; k < end; ++k) {
                const nurbs::MeshVertex& vertex = vertices[k];
                constexpr float kWidth = 0.001F;  // sharp, but for what the texture is blurred by
                Vector normal = Vector(vertex.normal) * normals;
                normal.normalize();
                AR_Spot spot{.point = Point(vertex.point) * m_toWorld,
                             .normal = isTurned ? -normal : normal,
                             .direction = normal,
                             .size = kWidth * size};
                // From the face's own domain to 0 to 1: with a domain from 2 to 6 in u, a place at
                // 3 becomes 0.25. Polygons have a domain from 0 to 1, which leaves theirs as they
                // are.
                const double u = (vertex.uv[0] - domain[0]) / (domain[2] - domain[0]),
                             v = (vertex.uv[1] - domain[1]) / (domain[3] - domain[1]);
                if (even) spot.toEven = even->from(float(u), float(v));
                const double height = most * map->heights->at(float(u), float(v), kWidth, kWidth, spot)[3];
                heights[first + k] = isTurned ? -height : height;
            }
        });
    }
    return heights;
}

/// Light pushes the point away, or draws it near. In several steps it follows the light's beams.
void AR_Relief::warp(Point& point) const {
    for (const Warp& warp : m_warps) {
        // The last step may be a part of one. With 2.5 steps the weights are 1, 1 and 0.5, which
        // divided by 2.5 add up to 1, so the intensity isn't changed by the number of steps. The
        // light is asked anew at each step from where the point is by then, and the next lamp goes
        // on from there.
        for (double rest = warp.steps; rest > 0; --rest) {
            const AR_Shine shine = warp.lamp->shine({.point = point});
            const double force = AR_luminance({shine.color[0], shine.color[1], shine.color[2], 0});
            if (!shine || force == 0) break;
            point -= shine.way * (force * warp.intensity / warp.steps * std::min(rest, 1.0));
        }
    }
}

bool AR_Relief::move(const std::vector<Face>& faces, nurbs::Tessellation& mesh) const {
    AR_RaisedPoints points(mesh);
    // Raising comes first, so that lights act on the raised points. If either fails, the function
    // returns before writing, and the mesh keeps its points.
    if (!m_maps.empty() && !points.raise(heightsOf(faces, mesh), m_toWorld, m_toNode)) return false;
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

bool AR_Relief::shape(const zq_ob* geometry, nurbs::Tessellation& mesh) const {
    std::vector<Face> faces;
    // All surfaces of a node wear its own look, the first map; those of the parts matter to
    // polygons only.
    for (const zq_surface* surface : surfacesOf(geometry))
        faces.push_back({m_maps.empty() ? nullptr : &m_maps.front(), surface});
    return move(faces, mesh);
}

namespace {

/// Polygons as the faces of a tessellation: one for each look, with the vertices that it uses.
class PolygonFaces {
 public:
    PolygonFaces(const qxGeom::CompactMesh& polygons, std::span<const int> looks, size_t count)
        : m_vertices(count) {
        std::vector<std::vector<qxGeom::Triangle>> triangles(count);
        for (size_t i = 0; i < polygons.triangles.size(); ++i) {
            // Triangles without a look number, or with one out of range, go to the first look. A
            // negative number becomes huge as a size_t and ends there, too.
            const auto look = i < looks.size() ? size_t(looks[i]) : 0;
            triangles[look < count ? look : 0].push_back(polygons.triangles[i]);
        }
        const qxGeom::MeshPlaces places(polygons);
        // A place is named by the number of a vertex, so there are as many as there are vertices.
        // Some may have no corner.
        mesh.places = int(polygons.vertices.size());
        mesh.faces.resize(count);
        // Tells which look numbered a vertex last, with `count` for none, so that nothing has to
        // be reset between looks. A vertex that looks 0 and 1 both use becomes a corner in each
        // face, but with the same place, so the two move as one.
        std::vector<size_t> lookOf(polygons.vertices.size(), count);
        std::vector<int> numberOf(polygons.vertices.size());
        for (size_t look = 0; look < count; ++look) {
            nurbs::FaceMesh& face = mesh.faces[look];
            face.domain = {0, 0, 1, 1};
            for (qxGeom::Triangle& triangle : triangles[look]) {
                for (int32_t& vertex : triangle) {
                    const auto at = size_t(vertex);
                    if (lookOf[at] != look) {
                        lookOf[at] = look, numberOf[at] = int(face.vertices.size());
                        m_vertices[look].push_back(at);
                        face.vertices.push_back(cornerOf(polygons, at, places.first[at]));
                    }
                    vertex = numberOf[at];
                }
                face.triangles.push_back(triangle);
            }
        }
    }

    void write(qxGeom::CompactMesh& polygons) const {
        for (size_t look = 0; look < m_vertices.size(); ++look)
            for (size_t i = 0; i < m_vertices[look].size(); ++i) {
                const nurbs::MeshVertex& moved = mesh.faces[look].vertices[i];
                for (size_t k = 0; k < 3; ++k) {
                    // A vertex used by several looks is written once for each. Its corners share a
                    // place and started with the same normal, so they bring the same values.
                    polygons.vertices[m_vertices[look][i]][k] = float(moved.point[k]);
                    polygons.normals[m_vertices[look][i]][k] = float(moved.normal[k]);
                }
            }
        // These belonged to the triangles as they lay before, and caches made from the mesh have
        // to learn of the move.
        polygons.triangleNormals.clear();
        polygons.cacheMark.changed(qxGeom::MeshChange::Moved);
    }

    nurbs::Tessellation mesh;

 private:
    static nurbs::MeshVertex cornerOf(const qxGeom::CompactMesh& polygons, size_t vertex, int place) {
        nurbs::MeshVertex corner{};
        corner.place = place;
        std::ranges::copy(polygons.vertices[vertex], corner.point);
        std::ranges::copy(polygons.normals[vertex], corner.normal);
        if (!polygons.uvs.empty()) std::ranges::copy(meshTexturePlace(polygons, vertex), corner.uv);
        return corner;
    }

    std::vector<std::vector<size_t>> m_vertices;  ///< of the polygons, for each face
};

}  // namespace

bool AR_Relief::shape(qxGeom::CompactMesh& polygons, std::span<const int> looks) const {
    // Corners copy the normals by vertex and are raised along them, so they have to exist first.
    if (polygons.normals.empty()) meshComputeNormals(polygons);
    std::vector<Face> faces;
    for (const Map& map : m_maps) faces.push_back({&map, nullptr});
    // Where only lights warp the body there are no maps, but the triangles still need one face.
    // The added entry has null for both its map and its surface.
    faces.resize(std::max<size_t>(faces.size(), 1));
    PolygonFaces all(polygons, looks, faces.size());
    if (!move(faces, all.mesh)) return false;
    all.write(polygons);
    return true;
}
