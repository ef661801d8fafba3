// The step by step way to a face's triangles.
#include <algorithm>
#include <cmath>
#include <fstream>
#include <locale>
#include <memory>
#include <numeric>

#include "nurbs/build.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/triangles/tessellate.h"

using nurbs::FaceMesh;
using nurbs::MeshStatus;
using nurbs::MeshVertex;

struct zq_zuz_setup {
    nurbs::MeshLimits limits;
};

// Each `MeshVertex::place` in the faces must lie below `places`, since union and list size their
// tables by it.
struct zq_zuz_mesh {
    std::vector<FaceMesh> faces;
    int places = 0;
};

zq_zuz_setup* zq_zuz_fetch_setup() {
    return new zq_zuz_setup;
}

void zq_zuz_return_setup(zq_zuz_setup** setup) {
    if (!setup) return;
    // Deleting null does nothing and the caller's pointer is cleared afterwards, so a second call
    // has no effect.
    delete *setup;
    *setup = nullptr;
}

int zq_zuz_setup_output_type(zq_zuz_setup* setup, int type) {
    return setup && type == 0 ? 0 : -1;
}

// Modes and tolerances are ignored, and the larger count serves both directions: 4 and 9 give 9,
// while 5000 is cut to 1000.
int zq_zuz_setup_ini_mesh_isoparam(zq_zuz_setup* setup, int, int countU, double, int, int countV, double) {
    if (!setup || countU < 1 || countV < 1) return -1;
    constexpr int kMost = 1000;
    setup->limits.minSamples = std::min(std::max(countU, countV), kMost);
    return 0;
}

int zq_zuz_setup_subd_crit_ftol(zq_zuz_setup* setup, double chord) {
    // The negated comparison refuses NaN as well as zero and negative values.
    if (!setup || !(chord > 0) || !std::isfinite(chord)) return -1;
    setup->limits.chord = chord;
    return 0;
}

int zq_zuz_setup_subd_crit_max_subd_level(zq_zuz_setup* setup, int level) {
    if (!setup || level < 0) return -1;
    // The default is the ceiling: a higher level is lowered to it and still reported as success.
    setup->limits.maxHalvings = std::min(level, nurbs::MeshLimits().maxHalvings);
    return 0;
}

/// Samples are always taken on lines of constant u and v.
int zq_zuz_setup_subd_crit_grid_eval_iso(zq_zuz_setup* setup) {
    return setup ? 0 : -1;
}

int zq_zuz_write_setup(const zq_zuz_setup* setup, const std::string& filename) {
    if (!setup) return -1;
    std::ofstream file(filename, std::ios::binary);
    const nurbs::MeshLimits& l = setup->limits;
    // The classic locale keeps the decimal point whatever the global locale is, and 17 digits let
    // a double be read back exactly.
    file.imbue(std::locale::classic());
    file.precision(17);
    file << "chord " << l.chord << "\nturn " << l.turn << "\nmaximum edge " << l.maxEdge << "\nmaximum level "
         << l.maxHalvings << "\nminimum samples " << l.minSamples << '\n';
    // A file that didn't open leaves the stream failed, so this one test covers opening, writing
    // and flushing.
    return file.flush() ? 0 : -1;
}

int zq_zuz_face(const zq_ob* object, const zq_zuz_setup* setup, zq_zuz_mesh** mesh) {
    // Cleared before any check, so that the caller holds null after every error.
    if (mesh) *mesh = nullptr;
    if (!object || !setup || !mesh) return ZQ_ZUZ_NO_GRID;
    zq_mmbox box;
    if (zq_box_get(object, &box) != 0) return ZQ_ZUZ_NO_SIZE;
    if (zq_v_dist(box.min, box.max, 3) <= ZQ_tol_mach) return ZQ_ZUZ_NO_SIZE;

    // A face is taken alone here, because `tessellate` would add those that follow in its ring.
    nurbs::Tessellation made = object->kind == ZqKind::Face
                                   ? nurbs::tessellateFace(static_cast<const zq_face*>(object), setup->limits)
                                   : nurbs::tessellate(object, setup->limits);
    if (!made.done()) {
        // Indexed by the value of `MeshStatus`, so the order here must follow that enum.
        static constexpr ZqZuzError codes[] = {ZQ_ZUZ_DONE, ZQ_ZUZ_NO_GRID, ZQ_ZUZ_BAD_POLYGON,
                                               ZQ_ZUZ_CROSSING, ZQ_ZUZ_NO_SIZE};
        // The first face that failed decides the code, and the triangles of the others are
        // dropped.
        for (const MeshStatus status : made.status)
            if (status != MeshStatus::Done) return codes[static_cast<int>(status)];
        return ZQ_ZUZ_NO_GRID;
    }
    *mesh = new zq_zuz_mesh{std::move(made.faces), made.places};
    return ZQ_ZUZ_DONE;
}

void zq_zuz_return_mesh(zq_zuz_mesh** mesh) {
    if (!mesh) return;
    delete *mesh;
    *mesh = nullptr;
}

zq_zuz_mesh* zq_zuz_mesh_union(int count, zq_zuz_mesh** meshes) {
    auto all = std::make_unique<zq_zuz_mesh>();
    for (int i = 0; meshes && i < count; ++i) {
        if (!meshes[i]) continue;
        for (FaceMesh& face : meshes[i]->faces) {
            // Shifting keeps the numbers of different meshes apart: after a mesh with 10 places,
            // place 3 of the next one becomes 13.
            for (MeshVertex& vertex : face.vertices) vertex.place += all->places;
            all->faces.push_back(std::move(face));
        }
        // Added only after all faces of this mesh are shifted. The emptied mesh object still
        // belongs to the caller, who has to return it.
        all->places += meshes[i]->places;
        *meshes[i] = {};
    }
    // Points of faces made apart agree to within the tolerance only. They are looked up along x.
    std::vector<const MeshVertex*> points(all->places);
    // These pointers lead into the vertices of `all`, so no face or vertex may be added until the
    // lookup is over. Places without a vertex stay null and are not sorted.
    for (const FaceMesh& face : all->faces)
        for (const MeshVertex& vertex : face.vertices) points[vertex.place] = &vertex;
    std::vector<int> order, same(all->places);
    for (int i = 0; i < all->places; ++i)
        if (points[i]) order.push_back(i);
    std::sort(order.begin(), order.end(),
              [&](int a, int b) { return points[a]->point[0] < points[b]->point[0]; });
    std::iota(same.begin(), same.end(), 0);
    // Each point looks back through those with smaller or equal x and stops once x alone differs
    // by more than the tolerance. Earlier points already have their final number, so copying
    // `same` of the match is enough and no chain has to be followed later.
    for (size_t i = 0; i < order.size(); ++i)
        for (size_t k = i; k-- > 0;) {
            const double *p = points[order[i]]->point, *q = points[order[k]]->point;
            if (p[0] - q[0] > ZQ_tol_dist) break;
            if (!zq_q_dist(p, q, ZQ_tol_dist, 3)) continue;
            same[order[i]] = same[order[k]];
            break;
        }
    // Merged numbers leave gaps and `places` stays as it was, an upper bound; `zq_zuz_vlist`
    // closes the gaps.
    for (FaceMesh& face : all->faces)
        for (MeshVertex& vertex : face.vertices) vertex.place = same[vertex.place];
    return all->faces.empty() ? nullptr : all.release();
}

zq_zuz_vertices* zq_zuz_vlist(const zq_zuz_mesh* mesh) {
    if (!mesh) return nullptr;
    auto list = std::make_unique<zq_zuz_vertices>();
    // Maps a place to its index in the list, with -1 until a corner uses it. Points are thus
    // numbered by first use, and unused places get none.
    std::vector<int> number(mesh->places, -1);
    for (const FaceMesh& face : mesh->faces)
        for (const auto& triangle : face.triangles) {
            list->offsets.push_back(static_cast<int>(list->corners.size()));
            for (const int corner : triangle) {
                const MeshVertex& vertex = face.vertices[corner];
                int& point = number[vertex.place];
                if (point < 0) {
                    point = static_cast<int>(list->points.size());
                    list->points.push_back({{vertex.point[0], vertex.point[1], vertex.point[2]}});
                }
                list->corners.push_back(point);
                // Parameters are stored per corner, parallel to `corners`, because one point can
                // have different ones in different triangles.
                list->u.push_back(vertex.uv[0]), list->v.push_back(vertex.uv[1]);
            }
        }
    list->pointCount = static_cast<int>(list->points.size());
    list->triangleCount = static_cast<int>(list->offsets.size());
    return list.release();
}

void zq_zuz_vlist_dealloc(zq_zuz_vertices** vertices) {
    if (!vertices) return;
    delete *vertices;
    *vertices = nullptr;
}
