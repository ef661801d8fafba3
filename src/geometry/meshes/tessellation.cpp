#include "geometry/meshes/tessellation.h"

#include <algorithm>
#include <cmath>

#include "base/linear/matrix.h"
#include "nurbs/records.h"
#include "scene/flags.h"
#include "scene/layers/layers.h"
#include "scene/look/render_info.h"
#include "scene/node.h"
#include "scene/places/instance.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/surface_curves.h"
#include "scene/walks/walkers.h"
#include "tessellation/tessellation.h"
#include "universe/universe.h"

const zq_ob* MO_shown_geometry(const Spline_surface* record) {
    const zq_ob* geometry = record ? record->geometry : nullptr;
    if (!geometry || (geometry->kind != ZqKind::Surface && geometry->kind != ZqKind::Shell)) return nullptr;
    if (DAG_ss_is_trimmed_away(record)) return nullptr;
    const zq_face* trims = DAG_ss_get_first_trim_region(record);
    return trims ? static_cast<const zq_ob*>(trims) : geometry;
}

const zq_ob* MO_shown_geometry(const Dag_node* node) {
    return node ? MO_shown_geometry(DAG_get_spline_surface(node)) : nullptr;
}

std::vector<DagNodeInstance> MO_shown_appearances(Dag_node* top, bool (*accepts)(const Dag_node* node)) {
    std::vector<DagNodeInstance> found;
    Dag_node* const world = VO_getWorld();
    if (!top && !world) return found;
    for (DagWalker walk(top ? top : DAG_get_next(world), !top); walk.notAtEnd(); walk.next()) {
        const Dag_node* node = walk.current();
        if (DAG_get_disp_invisible(node) || DAG_is_trimmed_away(node))
            walk.prune();
        else if (accepts(node) && LY_layer_effectively_visible_of(DAG_get_layer_id(node)))
            found.emplace_back(walk.path());
    }
    return found;
}

VODTessParams MO_tess_params_in(const Dag_node* node, const VODTessParams& worldParams) {
    return MO_tess_params_in(MO_global_affine(node, true), worldParams);
}

VODTessParams MO_tess_params_in(const qxLinear::AffineMatrix& toWorld, const VODTessParams& worldParams) {
    const std::optional<qxLinear::AffineMatrix> inverse = toWorld.inverse();
    if (!inverse) return worldParams;
    double factor = HUGE_VAL;
    for (int i = 0; i < 3; ++i) factor = std::min(factor, inverse->axis(i).length());
    return worldParams.scaledBy(factor);
}

std::vector<std::unique_ptr<qxGeom::CompactMesh>> MO_tessellate_nodes(std::span<Dag_node* const> nodes,
                                                                      const VODTessParams& worldParams,
                                                                      qxUtil::Progress* progress) {
    std::vector<qxTess::Request> requests;
    std::vector<size_t> places;
    for (size_t i = 0; i < nodes.size(); ++i)
        if (const zq_ob* geometry = MO_shown_geometry(nodes[i])) {
            requests.push_back({geometry, MO_tess_params_in(nodes[i], worldParams)});
            places.push_back(i);
        }
    std::vector<std::unique_ptr<qxGeom::CompactMesh>> made = qxTess::tessellate(requests, progress);
    std::vector<std::unique_ptr<qxGeom::CompactMesh>> meshes(nodes.size());
    for (size_t k = 0; k < places.size(); ++k) {
        if (made[k] && DAG_get_surface_orientation(nodes[places[k]])) meshReverse(*made[k]);
        meshes[places[k]] = std::move(made[k]);
    }
    return meshes;
}
