#include "geometry/edits/stitch.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <numeric>
#include <string>
#include <unordered_map>

#include "application/tolerances.h"
#include "application/undo.h"
#include "base/in_order.h"
#include "geometry/places_to_take.h"
#include "geometry/world_copies.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/faces/region.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/write.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/look/render_info.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/face_split.h"
#include "universe/universe.h"

namespace {

zq_face* facesOf(const DagNodeInstance& its) {
    if (DAG_get_first_trim_region(its.node()))
        return MO_copy_world_node_geometry(its.node(), true, true, its.path()).release();
    const ZqOwned<zq_surface> surface = MO_copy_world_surface(its.node(), its.path());
    return surface ? zq_face_srf(surface.get()) : nullptr;
}

/// Sides of the surface that never leave one place by more than the tolerance are poles from now on.
void closeNearPoles(zq_surface& surface, double tolerance) {
    const int countU = surface.u.cvCount(), countV = surface.v.cvCount();
    bool isAny = false;
    for (const bool alongU : {false, true})
        for (const bool isLast : {false, true}) {
            const int count = alongU ? countU : countV, side = isLast ? (alongU ? countV : countU) - 1 : 0;
            const auto cv = [&](int i) { return alongU ? surface.cv(i, side) : surface.cv(side, i); };
            zq_mmbox box;
            zq_set_box_init(&box, 3);
            const auto place = [&](int i) {
                const double weight = surface.weightOf(cv(i));
                return qxLinear::Point(cv(i)[0] / weight, cv(i)[1] / weight, cv(i)[2] / weight);
            };
            for (int i = 0; i < count; ++i)
                for (const int axis : {0, 1, 2}) {
                    box.min[axis] = std::min(box.min[axis], place(i)[axis]);
                    box.max[axis] = std::max(box.max[axis], place(i)[axis]);
                }
            const double wide = zq_v_dist(box.min, box.max, 3);
            if (wide == 0 || wide > tolerance) continue;
            for (int i = 0; i < count; ++i)
                for (const int axis : {0, 1, 2})
                    cv(i)[axis] = std::midpoint(box.min[axis], box.max[axis]) * surface.weightOf(cv(i));
            isAny = true;
        }
    if (!isAny) return;
    zq_boxdel(&surface);
    zq_set_poleuv(&surface);
}

/// For bug reports.
template <class Objects>
void write(const char* state, const Objects& objects) {
    const char* const name = std::getenv("VOREL_STITCH_DEBUG_FILE");
    if (!name) return;
    const std::string path = std::string(name) + state;
    const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(path.c_str(), "wb"), std::fclose);
    if (!file) {
        std::printf("Unable to open file: %s\n", path.c_str());
        return;
    }
    for (const auto& object : objects) zq_write(&*object, file.get());
}

/// The same surface, whichever way it runs.
bool isSameAs(const zq_surface& a, const zq_surface& b) {
    constexpr double kSame = 1e-6;
    const auto middleOf = [](const zq_surface& its) {
        return nurbs::pointAt(its, std::midpoint(its.u.start(), its.u.end()),
                              std::midpoint(its.v.start(), its.v.end()));
    };
    const zq_mmbox &one = *zq_box(&a), &other = *zq_box(&b);
    return zq_v_dist(one.min, other.min, 3) < kSame && zq_v_dist(one.max, other.max, 3) < kSame &&
           distance(middleOf(a), middleOf(b)) < kSame;
}

/// Surfaces that were divided have one shape, and parts of it each.
bool isCovered(const zq_face& its, const zq_face& other) {
    if (!isSameAs(*its.surface, *other.surface)) return false;
    double u, v, uv[4];
    if (!other.outer || !zq_uv_f_act(&its, &u, &v, ZQ_tol_knot)) return true;
    return zq_cls_pt_srf(other.surface, nurbs::pointAt(*its.surface, u, v).data(), uv) > 0 &&
           nurbs::Region(&other).contains(uv[0], uv[1], 0);
}

}  // namespace

std::vector<Dag_node*> qxDMA::stitchSurfaces(std::span<Dag_node* const> nodes, const StitchOptions& options) {
    const qxHearthBase::RecordsStay stay;  // whoever hears of a shell may delete it, or the surfaces
    std::vector<zq_face*> faces;
    std::unordered_map<const zq_face*, bool> isSeenFlipped;  // as `flipNormal` would have it
    const auto take = [&](const DagNodeInstance& its, zq_face* ring) {
        const bool isFlipped = its.isFlipped();
        zq_empty_ring(ring, [&](zq_face* face) {
            faces.push_back(face);
            isSeenFlipped[face] = (face->flipNormal != 0) != isFlipped;
        });
    };
    SetInOrder<Dag_node*> taken;
    std::vector<DagNodeInstance> others;
    for (Dag_node* node : nodes) {
        if (!DAG_get_zq_surface(node) || !taken.insert(node)) continue;
        const std::vector<DagNodeInstance> shown = MO_places_to_take(node);
        take(shown[0], facesOf(shown[0]));
        others.insert(others.end(), shown.begin() + 1, shown.end());
    }
    // Users may have made a reflection into a surface of its own, which now lies where the layer shows the other one.
    for (const DagNodeInstance& its : others) {
        ZqOwnedFaces ring(facesOf(its));
        const auto isThere = [&](const zq_face* face) { return isCovered(*ring, *face); };
        if (ring && std::ranges::none_of(faces, isThere)) take(its, ring.release());
    }
    if (faces.empty()) return {};
    const double tolerance = options.useConstructionGap ? get_max_continuity_gap() : options.tolerance;
    if (std::getenv("VOREL_STITCH_FIX_POLES"))
        for (zq_face* face : faces) {
            closeNearPoles(*face->surface, 2 * tolerance);
            ZQI_update3dBoundaries(face);
        }
    for (size_t i = 0, count = faces.size(); i < count; ++i) {
        if (options.detachSingleCurveBoundaries) MO_face_split_single_boundaries(faces[i]);
        if (!options.detachPeriodic || MO_face_detach_periodic(faces[i]) < 2) continue;
        const bool isFlipped = isSeenFlipped[faces[i]];
        for (zq_face* part = faces[i]->next; part != faces[i]; part = part->next) {
            faces.push_back(part);
            isSeenFlipped[part] = isFlipped;
        }
    }
    write("-initial", faces);

    std::vector<Dag_node*> made;
    std::vector<ZqOwned<zq_shell>> shells = nurbs::stitched(faces, tolerance);
    write("-final", shells);
    for (ZqOwned<zq_shell>& shell : shells) {
        // Its faces show one side by now: the one that users saw of most.
        int count = 0, marked = 0;
        zq_for_ring(shell->first, [&](const zq_face* face) {
            ++count, marked += (face->flipNormal != 0) != isSeenFlipped[face];
        });
        ZQI_updateNull3dBoundaries(shell->first);
        Dag_node* node = DAG_new_shell_node(shell.release(), "shell");
        if (2 * marked > count) DAG_set_surface_orientation(node, true);
        DAG_insert_beside(VO_getWorld(), node);
        made.push_back(node);
    }
    if (!options.keepInputs)
        for (Dag_node* node : taken)
            if (!DAG_is_deleted(node)) DAG_delete_node(node);
    std::erase_if(made, DAG_is_deleted);
    return made;
}
