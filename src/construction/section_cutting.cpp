/*
 * Cuts what a node or a referenced object shows with planes and gives one section for each plane,
 * in their order. Surfaces and shells are split into parts, those near a plane are copied into
 * world space, and each pair of plane and part is cut as its own task before the results are
 * joined by plane. For meshes an octree finds the triangles near a plane, whose crossings are then
 * chained into polylines. Cancelling leaves the sections it interrupts marked as not whole.
 */
#include "construction/section_cutting.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <iterator>
#include <unordered_map>
#include <utility>

#include "base/groups.h"
#include "base/os/tasks.h"
#include "base/progress.h"
#include "geometry/meshes/meshes.h"
#include "geometry/transforms.h"
#include "geometry/trims/stages.h"
#include "geometry/trims/trim_records.h"
#include "meshes/mesh_cache.h"
#include "nurbs/boxes.h"
#include "nurbs/curves/points.h"
#include "nurbs/rings.h"
#include "references/data.h"
#include "references/placements.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using qxLinear::Plane;
using qxLinear::Point;

namespace {

/// False where the whole box lies on one side, further off than the tolerance.
bool reaches(const Plane& plane, const qx::Box& box, double tolerance) {
    // The box's half extent along the normal is the sum of its half sides, each weighted by that
    // component of the normal. With half sides (1, 2, 3), normal z and tolerance 0.1 the reach is
    // 3.1: a centre 3 above the plane passes, one 4 above doesn't.
    const qxLinear::Vector half = (box.max() - box.min()) / 2;
    double reach = tolerance;
    for (int k = 0; k < 3; ++k) reach += std::abs(plane.normal()[k]) * half[k];
    return std::abs(plane.eval(box.mid())) <= reach;
}

// ---- Surfaces

struct Part {
    const zq_surface* surface;
    const zq_face* face;
    ZqOwned<zq_surface> inWorld = nullptr;  ///< where a plane comes near
};
struct Cut {
    size_t plane, part;
    NodeSection section;
};

// A surface without faces is one untrimmed part; with faces, each is a part of that same surface.
// Without a surface, each face brings its own, and one that has none is left out.
std::vector<Part> partsOf(const zq_surface* whole, const zq_face* faces) {
    std::vector<Part> parts;
    if (whole && !faces) parts.push_back({whole, nullptr});
    zq_for_ring(faces, [&](const zq_face* face) {
        if (whole || face->surface) parts.push_back({whole ? whole : face->surface, face});
    });
    return parts;
}

void cutSurfaces(std::vector<Part> parts, const qxLinear::AffineMatrix& toWorld,
                 std::span<const Plane> planes, double tolerance, qxUtil::Progress& progress,
                 std::vector<NodeSection>& sections) {
    double matrix[4][4];
    toWorld.get(matrix);
    std::vector<Cut> cuts;
    for (size_t i = 0; i < parts.size(); ++i) {
        const zq_mmbox* its = zq_box(parts[i].surface);
        if (!its) continue;
        const qx::Box box = qx::Box(Point(its->min), Point(its->max)) * toWorld;
        for (size_t plane = 0; plane < planes.size(); ++plane)
            if (reaches(planes[plane], box, tolerance)) cuts.push_back({plane, i, {}});
        // Cuts are added part by part, so the last one belongs to this part only if a plane
        // reached it. Other parts are spared the copy, which is needed because the transform
        // changes the surface it is given.
        if (cuts.empty() || cuts.back().part != i) continue;
        parts[i].inWorld.reset(zq_copy(parts[i].surface));
        MO_transform_zq_surface(matrix, parts[i].inWorld.get());
    }
    // Each task writes to its own cut, though several may read the same part. Joining them
    // afterwards keeps the curves in the order of the parts, however the tasks were scheduled.
    qxUtil::parallelFor(cuts.size(), 1, [&](size_t i) {
        NodeSection& section = cuts[i].section;
        const Part& part = parts[cuts[i].part];
        section.isWhole =
            !progress.cancelled() && MS_cut_with_plane(part.inWorld.get(), part.face, planes[cuts[i].plane],
                                                       tolerance, section.curves);
        progress.advance(1.0 / double(cuts.size()));
    });
    for (Cut& cut : cuts) {
        NodeSection& section = sections[cut.plane];
        section.isWhole &= cut.section.isWhole;
        std::ranges::move(cut.section.curves, std::back_inserter(section.curves));
    }
    if (parts.size() < 2) return;
    qxUtil::parallelFor(sections.size(), 1,
                        [&](size_t i) { MS_keep_edges_once(sections[i].curves, tolerance); });
}

// ---- Meshes

/// Vertices of triangles that meet don't have to be the same ones: those in one place count as one.
class Corners {
 public:
    Corners(const qxGeom::CompactMesh& mesh, const qxLinear::AffineMatrix& toWorld, const Plane& plane)
        : m_mesh(mesh), m_toWorld(toWorld), m_plane(plane) {}

    int number(int32_t vertex) {
        // Vertices with the same coordinates share one number, counted from 0 as they are first
        // met; it indexes places, heights and vertices alike.
        const auto [known, isNew] = m_numbers.try_emplace(m_mesh.vertices[vertex], int(places.size()));
        if (isNew) {
            const qxGeom::Float3& v = m_mesh.vertices[vertex];
            places.push_back(Point(v[0], v[1], v[2]) * m_toWorld);
            const double height = m_plane.eval(places.back());
            constexpr double kRounding = 1e-13;  // of a turned mesh
            // Later steps compare heights with exactly 0, so rounding is removed here in
            // proportion to the distance from the origin: 999 away, heights up to 1e-10 become 0.
            const bool isInPlane =
                std::abs(height) <= kRounding * (1 + qxLinear::Vector(places.back()).length());
            heights.push_back(isInPlane ? 0 : height);
            vertices.push_back(vertex);
        }
        // The lowest vertex number wins whatever order the triangles come in, since the order of
        // the curves is built on it.
        vertices[known->second] = std::min(vertices[known->second], vertex);
        return known->second;
    }

    std::vector<Point> places;
    std::vector<double> heights;    ///< above the plane
    std::vector<int32_t> vertices;  ///< the first one that lies there

 private:
    struct Hash {
        size_t operator()(const qxGeom::Float3& place) const {
            uint64_t hash = 0;
            for (const float value : place) {
                uint32_t bits;
                // Both zeros are equal as keys, so they have to hash alike.
                const float positive = value + 0.0F;  // -0 is 0
                std::memcpy(&bits, &positive, sizeof bits);
                hash = (hash ^ bits) * 0x9E3779B97F4A7C15u;
                hash ^= hash >> 29;
            }
            return hash;
        }
    };

    const qxGeom::CompactMesh& m_mesh;
    const qxLinear::AffineMatrix& m_toWorld;
    const Plane& m_plane;
    std::unordered_map<qxGeom::Float3, int, Hash> m_numbers;
};

/// A corner in the plane counts as above it, so each triangle is crossed at two edges or none. In a flat side from which nothing leads down
/// it counts as below: that has its outline drawn as a highest one has.
std::vector<char> cornersBelow(const std::vector<double>& heights,
                               const std::vector<std::array<int, 3>>& triangles) {
    const auto isLevel = [&](int corner) { return heights[corner] == 0; };
    // Level corners linked by triangle edges form a side that is judged as one, so the two ends of
    // a level edge never differ and it isn't crossed.
    qx::Groups<int> sides(heights.size());
    for (const auto& its : triangles)
        for (int i = 0; i < 3; ++i)
            if (const int a = its[i], b = its[(i + 1) % 3]; isLevel(a) && isLevel(b)) sides.join(a, b);
    std::vector<char> isFlat(heights.size()), leadsDown(heights.size());
    for (const auto& its : triangles) {
        const bool isWithin = std::ranges::all_of(its, isLevel),
                   isDown = std::ranges::any_of(its, [&](int corner) { return heights[corner] < 0; });
        for (const int corner : its)
            isFlat[sides.of(corner)] |= isWithin, leadsDown[sides.of(corner)] |= isDown;
    }
    std::vector<char> isBelow(heights.size());
    // Take a cube from z = 0 to 1. At the plane z = 1 its walls lead down from the top, so the top
    // counts as above and the walls draw the outline. At z = 0 nothing leads down, so the bottom
    // counts as below and the walls are crossed there; counted as above, it would leave no line.
    for (int i = 0; i < std::ssize(heights); ++i)
        isBelow[i] = heights[i] < 0 || (isLevel(i) && isFlat[sides.of(i)] && !leadsDown[sides.of(i)]);
    return isBelow;
}

/// Where a plane crosses an edge between two corners, which stand for it whichever triangle asks.
using Crossing = std::pair<int, int>;
struct CrossingHash {
    size_t operator()(const Crossing& c) const {
        const uint64_t hash = (uint64_t(uint32_t(c.first)) << 32 | uint32_t(c.second)) * 0x9E3779B97F4A7C15u;
        return hash ^ hash >> 32;
    }
};

void cutMesh(const qxGeom::CompactMesh& mesh, const qx::BoxTree& octree,
             const qxLinear::AffineMatrix& toWorld, const Plane& plane, double tolerance,
             std::vector<PlaneSection>& curves) {
    Corners corners(mesh, toWorld, plane);
    std::vector<std::array<int, 3>> triangles;
    octree.find([&](const qx::Box& box) { return reaches(plane, box * toWorld, tolerance); },
                [&](int32_t number) {
                    auto& its = triangles.emplace_back();
                    for (int i = 0; i < 3; ++i) its[i] = corners.number(mesh.triangles[number][i]);
                    return false;
                });
    // A line runs on into the triangle on the other side of the edge.
    const std::vector<char> isBelow = cornersBelow(corners.heights, triangles);
    std::vector<std::pair<Crossing, Crossing>> steps;
    for (const auto& its : triangles) {
        // Going round a triangle that is cut, one edge leads up and another down. Sorting the ends
        // gives both neighbours the same key for an edge; if they are wound alike, it leads up in
        // one and down in the other, which lets the steps join.
        Crossing down, up;
        bool isCut = false;
        for (int i = 0; i < 3; ++i) {
            const int a = its[i], b = its[(i + 1) % 3];
            if (isBelow[a] == isBelow[b]) continue;
            (isBelow[a] ? up : down) = std::minmax({a, b});
            isCut = true;
        }
        // A triangle with two corners in one place can meet the same edge twice, which would give
        // a step from a crossing to itself.
        if (isCut && down != up) steps.emplace_back(down, up);
    }

    std::unordered_map<Crossing, Crossing, CrossingHash> next, prev;
    std::erase_if(steps, [&](const auto& step) {
        const auto& [from, to] = step;
        // A crossing keeps only the first step that leaves it; further ones, as where several
        // triangles share an edge, are dropped.
        if (!next.try_emplace(from, to).second) return true;
        prev.try_emplace(to, from);
        return false;
    });
    // Contacts know their curve by its number: it depends on the mesh's numbers, not on where the plane is.
    std::ranges::sort(steps, {}, [&](const auto& step) {
        // The key is the edge through which a step enters. It settles which line is traced first
        // and where a closed one begins, whatever order the octree gave.
        return std::pair<int32_t, int32_t>(
            std::minmax({corners.vertices[step.first.first], corners.vertices[step.first.second]}));
    });
    for (const auto& [start, _] : steps) {
        if (!next.contains(start)) continue;
        Crossing at = start;
        // An open line has to be traced from its first step, so this goes back as far as unused
        // steps lead. A closed one comes round to its start and stops; as a crossing has one step
        // onward, going back can't circle anywhere else.
        for (auto before = prev.find(at); before != prev.end() && next.contains(before->second);
             before = prev.find(at))
            if ((at = before->second) == start) break;
        zq_cpl line;
        const auto add = [&](const Crossing& edge) {
            const auto& [a, b] = edge;
            // Heights of -1 and 3 give -1 / (-1 - 3) = 0.25. The divisor isn't 0, because two
            // level ends would count as the same side; one level end gives 0 or 1, the corner
            // itself.
            const double share = corners.heights[a] / (corners.heights[a] - corners.heights[b]);
            const Point p = corners.places[a] + share * (corners.places[b] - corners.places[a]);
            zq_cpl_app_pt(&line, p.data());
        };
        add(at);
        for (auto step = next.find(at); step != next.end(); step = next.find(at)) {
            // Read before the erase, which invalidates the iterator. As used steps are removed, a
            // closed line through A, B and C ends on returning to A, which is added again to close
            // it.
            at = step->second;
            next.erase(step);
            add(at);
        }
        zq_cpl_rem_red(&line, tolerance);
        if (zq_spline* curve = zq_bs_linear(&line)) curves.push_back({ZqOwned<zq_spline>(curve)});
    }
}

void cutMesh(const qxGeom::CompactMesh& mesh, const qxLinear::AffineMatrix& toWorld,
             std::span<const Plane> planes, double tolerance, qxUtil::Progress& progress,
             std::vector<NodeSection>& sections) {
    const auto octree = qxGeom::MeshCache::instance().getOctree(mesh);
    qxUtil::parallelFor(planes.size(), 1, [&](size_t i) {
        // Cancelling is noticed between planes: those not yet begun stay empty and aren't whole.
        sections[i].isWhole = !progress.cancelled();
        if (sections[i].isWhole) cutMesh(mesh, *octree, toWorld, planes[i], tolerance, sections[i].curves);
        progress.advance(1.0 / double(planes.size()));
    });
}

}  // namespace

std::vector<NodeSection> MO_cut_with_planes(const DagNodeInstance& instance, std::span<const Plane> planes,
                                            double tolerance, qxUtil::Progress* progress,
                                            std::optional<int> stage) {
    std::vector<NodeSection> sections(planes.size());
    qxUtil::Progress unseen;
    qxUtil::Progress& seen = progress ? *progress : unseen;
    const Dag_node* const node = instance.node();
    const bool isAsShown = !stage || *stage == DAG_get_trim_face_count(node);
    const std::shared_ptr<const TrimFaces> left = isAsShown ? nullptr : trimFacesAt(node, *stage);
    // Where trimming has left nothing, each plane still gets a section, without curves. If left is
    // null for an earlier stage, the code goes on without faces, so a surface is cut untrimmed.
    if (isAsShown ? DAG_is_trimmed_away(node) : left && !left->ring) return sections;
    if (instance.isSurface() || instance.type() == DAG_SHELL) {
        const zq_face* const faces = isAsShown ? DAG_get_first_trim_region(node)
                                     : left    ? left->ring.get()
                                               : nullptr;
        cutSurfaces(partsOf(DAG_get_zq_surface(node), faces), instance.worldMatrix(), planes, tolerance, seen,
                    sections);
    } else if (const MO_Mesh* mesh = DAG_get_mesh(node)) {
        cutMesh(mesh->mesh, instance.worldMatrix(), planes, tolerance, seen, sections);
    }
    return sections;
}

std::vector<NodeSection> MO_cut_with_planes(const qxDMD::RefObject& object, std::span<const Plane> planes,
                                            double tolerance, qxUtil::Progress* progress) {
    std::vector<NodeSection> sections(planes.size());
    qxUtil::Progress unseen;
    qxUtil::Progress& seen = progress ? *progress : unseen;
    if (object.kind() == qxDMD::RefKind::Mesh) {
        const auto picture = object.picture();
        if (picture) cutMesh(picture->mesh, object.worldMatrix(), planes, tolerance, seen, sections);
        for (NodeSection& section : sections) section.isWhole &= picture != nullptr;
        return sections;
    }
    if (object.kind() != qxDMD::RefKind::Surface && object.kind() != qxDMD::RefKind::Shell) return sections;
    const auto shape = object.file->contents() ? object.file->source->data->shape(object.index) : nullptr;
    const zq_ob* const geometry = shape ? shape->geometry.get() : nullptr;
    // cutSurfaces only clears this flag, so it has to be set first; it stays false when there is
    // no geometry to cut.
    for (NodeSection& section : sections) section.isWhole = geometry;
    if (!geometry) return sections;
    const bool isWhole = geometry->kind == ZqKind::Surface;
    const zq_face* const faces = geometry->kind == ZqKind::Shell
                                     ? static_cast<const zq_shell*>(geometry)->first
                                 : isWhole ? nullptr
                                           : static_cast<const zq_face*>(geometry);
    cutSurfaces(partsOf(isWhole ? static_cast<const zq_surface*>(geometry) : nullptr, faces),
                object.worldMatrix(), planes, tolerance, seen, sections);
    return sections;
}
