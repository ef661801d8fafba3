/*
 * Gathers the shown appearances below a node and makes one body for each appearance and look.
 * `AR_bodies` first builds the parts once for each key: polygons are meshed on the spot, while
 * other surfaces are collected and tessellated together. It then drops empty parts and hands the
 * rest out to the appearances, which share the meshes but have their own matrices.
 * `AR_note_motion` compares these matrices with the current ones, so it has to follow `AR_bodies`.
 */
#include "render/meshes/bodies.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "geometry/meshes/branch_polygons.h"
#include "geometry/meshes/mesh_nodes.h"
#include "geometry/meshes/meshes.h"
#include "geometry/meshes/tessellation.h"
#include "meshes/polygon.h"
#include "meshes/polyset.h"
#include "picking/pick_lists.h"
#include "render/meshes/relief.h"
#include "render/meshes/seen.h"
#include "scene/look/render_info.h"
#include "scene/node.h"
#include "shading/render_info.h"
#include "shading/render_options.h"

using qxGeom::CompactMesh;

namespace {

struct Part {
    int number = 0;
    std::shared_ptr<const CompactMesh> mesh;
    MO_Box box = {};
    std::shared_ptr<const AR_Sides> sides = {};  ///< once they were asked for

    // Made on the first call and kept, so the appearances that share this part share its sides
    // too. `mesh` has to be set by then.
    std::shared_ptr<const AR_Sides> itsSides() {
        if (!sides) sides = std::make_shared<AR_Sides>(*mesh);
        return sides;
    }
};

bool hasPolygons(const Dag_node* node) {
    return DAG_get_polyset(node) || DAG_get_mesh(node);
}
bool isRendered(const Dag_node* node) {
    return hasPolygons(node) || MO_shown_geometry(node) || DAG_get_type(node) == DAG_FACE;
}

/// For each triangle of the polyset's mesh, the look that its polygon has.
std::vector<int> looksOf(const PS_Polyset& polyset) {
    std::vector<int> looks;
    std::vector<std::array<double, 3>> corners;
    std::vector<qxGeom::Triangle> triangles;
    for (int i = 0; i < polyset.numPolygons(); ++i) {
        corners.clear();
        for (const int32_t corner : polyset.polygon(i))
            corners.push_back(std::to_array(polyset.getVertexPtr(corner)->position));
        qxGeom::appendTriangles(corners, triangles);
        // `appendTriangles` adds to the list, so only the new entries get this polygon's look: a
        // square that makes two triangles adds it twice. `partsOf` uses these entries as indices
        // into the mesh's triangles, so both must list the triangles in the same order.
        looks.resize(triangles.size(), polyset.polygonLook(i));
    }
    return looks;
}

/// A mesh for each look, with the normals of the whole.
std::vector<Part> partsOf(CompactMesh whole, const std::vector<int>& looks) {
    std::vector<int> numbers = looks;
    std::ranges::sort(numbers);
    numbers.erase(std::ranges::unique(numbers).begin(), numbers.end());
    std::vector<Part> parts;
    // With one look, or none, the mesh is moved on whole instead of being copied and split.
    if (numbers.size() < 2) {
        parts.push_back({numbers.empty() ? 0 : numbers[0], std::make_shared<CompactMesh>(std::move(whole))});
        return parts;
    }
    for (const int number : numbers) {
        CompactMesh mesh = whole;
        mesh.triangles.clear();
        for (size_t i = 0; i < looks.size(); ++i)
            if (looks[i] == number) mesh.triangles.push_back(whole.triangles[i]);
        meshCompact(mesh);
        parts.push_back({number, std::make_shared<CompactMesh>(std::move(mesh))});
    }
    return parts;
}

/// Works on copies: how something is looked at doesn't change it. None where heights or lights have no end.
std::vector<Part> partsOf(const DagNodeInstance& polygons, AR_SharedMaps& maps) {
    Dag_node* const node = polygons.node();
    const PS_Polyset* polyset = DAG_get_polyset(node);
    CompactMesh mesh = qxDMA::trianglesSeen(node);
    const std::vector<int> looks = polyset ? looksOf(*polyset) : std::vector<int>();
    // Has to come before the split by looks: normals made for each part alone would leave visible
    // seams where looks meet.
    if (mesh.normals.empty()) meshComputeNormals(mesh);
    if (Render_opt.textures)
        if (const AR_Relief relief(node, polygons.worldMatrix(), maps); relief && !relief.shape(mesh, looks))
            return {};
    return partsOf(std::move(mesh), looks);
}

// Part numbers count from 1, so part 2 reads `parts[1]`. For 0, or a number beyond the list, the
// node's own information decides; without any, both sides show.
bool showsBothSides(Dag_node* node, int part) {
    const AR_ObjectInfo* info = DAG_get_render_info(node, false);
    if (info && part > 0 && size_t(part) <= info->parts.size()) info = info->parts[size_t(part) - 1].get();
    return !info || info->facesEye;
}

/// Leaves those of picked nodes, and of what lies in picked groups.
void keepPicked(std::vector<DagNodeInstance>& appearances) {
    const std::vector<Dag_node*> nodes = PK_active_whole_nodes();
    const std::unordered_set<const Dag_node*> picked(nodes.begin(), nodes.end());
    std::erase_if(appearances, [&](const DagNodeInstance& each) {
        // Climbs from the appearance to the top. Nodes are compared and not instances, so every
        // appearance of a picked node stays.
        DagNodeInstance at = each;
        while (at.isValid() && !picked.contains(at.node())) at = at.parent();
        return !at.isValid();
    });
}

}  // namespace

AR_Bodies AR_bodies(Dag_node* top, bool byTolerance) {
    AR_Bodies bodies;
    std::vector<DagNodeInstance> appearances = MO_shown_appearances(top, isRendered);
    if (Render_opt.source) keepPicked(appearances);
    // Instances share what they show, unless it goes by their places in the world.
    const auto keyOf = [](const DagNodeInstance& each) -> const void* {
        const bool isOwn = Render_opt.textures && AR_Relief::isOn(each.node());
        // The address of the list's element serves as a key, so `appearances` must not change from
        // here on, and loops must go over it by reference.
        return isOwn ? &each : each.node()->down;
    };
    std::unordered_map<const void*, std::vector<Part>> parts;
    std::vector<DagNodeInstance> surfaces;
    // These point into the map's values, which stay where they are when an `unordered_map` grows.
    std::vector<std::vector<Part>*> partsOfSurfaces;
    AR_SharedMaps maps;
    for (const DagNodeInstance& each : appearances) {
        const auto [place, isNew] = parts.try_emplace(keyOf(each));
        // Later appearances with the same key reuse the parts, so a failure is noted once, with
        // the first one's node.
        if (!isNew) continue;
        if (hasPolygons(each.node())) {
            place->second = partsOf(each, maps);
            if (place->second.empty()) bodies.failed.push_back(each.node());
        } else {
            surfaces.push_back(each);
            partsOfSurfaces.push_back(&place->second);
        }
    }
    // The results stand in the order of `surfaces`; a null one marks a surface that failed.
    std::vector<std::unique_ptr<CompactMesh>> made = MO_tessellate_as_rendered(surfaces, byTolerance);
    for (size_t i = 0; i < surfaces.size(); ++i) {
        if (made[i])
            partsOfSurfaces[i]->push_back({0, std::move(made[i])});
        else
            bodies.failed.push_back(surfaces[i].node());
    }
    for (auto& [shared, its] : parts) {
        // This also fills in each part's box, which the bodies copy below, so it has to run once
        // all the meshes are there.
        std::erase_if(its, [](Part& part) {
            return part.mesh->triangles.empty() || !meshBoundingBox(*part.mesh, part.box.min, part.box.max);
        });
    }
    for (const DagNodeInstance& each : appearances)
        for (Part& part : parts[keyOf(each)])
            bodies.all.push_back(
                {.where = each,
                 .part = part.number,
                 .mesh = part.mesh,
                 .box = part.box,
                 .sides = showsBothSides(each.node(), part.number) ? nullptr : part.itsSides(),
                 .toWorld = each.worldMatrix()});
    return bodies;
}

void AR_note_motion(std::span<AR_Body> bodies) {
    for (AR_Body& body : bodies) {
        const qxLinear::AffineMatrix now = body.where.worldMatrix();
        // Bodies that stand still get no second matrix. A further call replaces what an earlier
        // one noted.
        body.toWorldLater = now == body.toWorld ? std::nullopt : std::optional(now);
    }
}
