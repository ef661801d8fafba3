#include "geometry/edits/copied_shapes.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "application/undo.h"
#include "events/events.h"
#include "geometry/asks.h"
#include "geometry/meshes/meshes.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/build.h"
#include "nurbs/rings.h"
#include "scene/node.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/trim_edits.h"
#include "shapes/same.h"

namespace {

// ---- Surfaces, with what lies on them

std::vector<MO_Curve_on_Surface*> curvesOf(const Dag_node* surface) {
    std::vector<MO_Curve_on_Surface*> curves;
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        if (!MO_cos_is_internal(curve)) curves.push_back(curve);
    return curves;
}

/// In the parameters, edge by edge.
std::vector<const zq_spline*> trimsOf(const Dag_node* surface) {
    std::vector<const zq_spline*> pieces;
    zq_for_ring_edges(DAG_get_first_trim_region(surface), [&](const zq_tedge* edge) {
        zq_for_ring(edge->pedge ? edge->pedge->first : nullptr,
                    [&](const zq_spline* piece) { pieces.push_back(piece); });
    });
    return pieces;
}

void followCurves(const Dag_node* original, Dag_node* copy, std::vector<CurveRole>& roles) {
    const std::vector<MO_Curve_on_Surface*> from = curvesOf(original);
    std::vector<MO_Curve_on_Surface*> to = curvesOf(copy);
    for (; to.size() > from.size(); to.pop_back()) {
        std::optional<qxHearthBase::PastHistory> waits;
        if (qxHearthBase::undoNeeds(to.back())) waits.emplace();  // for steps that know it
        DAG_delete_curve_on_surface(to.back());
    }
    for (size_t i = 0; i < from.size(); ++i) {
        if (i == to.size())
            to.push_back(DAG_create_curve_on_surface(copy, zq_copy(from[i]->spline)));
        else if (!MO_is_same_shape(*from[i]->spline, *to[i]->spline))
            DAG_replace_curve_on_surface(to[i], zq_copy(from[i]->spline), MO_cos_inside(from[i]));
        if (to[i]) roles.push_back({to[i], from[i]->flags, from[i]->trimStage});
    }
}

void followSurface(const Dag_node* original, Dag_node* copy) {
    const zq_surface& surface = *DAG_get_zq_surface(original);
    if (!MO_is_same_shape(surface, *DAG_get_zq_surface(copy)))
        DAG_replace_zq_surface(copy, zq_copy(&surface));
    const auto isSame = [](const auto* a, const auto* b) { return MO_is_same_shape(*a, *b); };
    const bool haveSameTrims = std::ranges::equal(trimsOf(original), trimsOf(copy), isSame);
    if (!DAG_get_curves_on_surface(original) && !DAG_get_curves_on_surface(copy) && haveSameTrims) return;
    std::vector<CurveRole> roles;
    followCurves(original, copy, roles);
    const Trim_info* trims = DAG_get_trim_face(original);
    if (!haveSameTrims)
        DAG_replace_trims(copy, trims ? MO_trim_record_copy(trims) : nullptr, std::move(roles));
}

bool followCurve(const Dag_node* original, Dag_node* copy) {
    const int count = DAG_count_splines(original);
    if (DAG_count_splines(copy) != count) return false;
    for (int i = 1; i <= count; ++i) {
        const zq_spline* spline = DAG_get_spline_n(original, i);
        if (!MO_is_same_shape(*spline, *DAG_get_spline_n(copy, i)))
            DAG_replace_zq_spline_n(copy, i, zq_copy(spline));
    }
    return true;
}

bool haveSameFaces(const Dag_node* a, const Dag_node* b) {
    const auto surfacesOf = [](const Dag_node* shell) {
        std::vector<const zq_surface*> surfaces;
        zq_for_ring(DAG_get_shell_first_face(shell),
                    [&](const zq_face* face) { surfaces.push_back(face->surface); });
        return surfaces;
    };
    const auto isSame = [](const auto* one, const auto* other) { return MO_is_same_shape(*one, *other); };
    return std::ranges::equal(surfacesOf(a), surfacesOf(b), isSame) &&
           std::ranges::equal(trimsOf(a), trimsOf(b), isSame);
}

bool followContents(const Dag_node* original, Dag_node* copy) {
    if (DAG_get_zq_surface(original) && DAG_get_zq_surface(copy)) return followSurface(original, copy), true;
    if (DAG_get_type(original) != DAG_get_type(copy)) return false;
    if (const zq_shell* shell = DAG_get_zq_shell(original)) {
        if (!haveSameFaces(original, copy)) DAG_replace_zq_shell(copy, zq_sh_copy(shell));
        return true;
    }
    if (DAG_count_splines(original) > 0) return followCurve(original, copy);
    if (const MO_Mesh* mesh = DAG_get_mesh(original)) {
        const MO_Mesh* const former = DAG_get_mesh(copy);
        if (!former) return false;
        if (!MO_is_same_shape(mesh->mesh, former->mesh))
            DAG_replace_mesh(copy, MO_meshCopy(mesh));
        return true;
    }
    return false;
}

}  // namespace

bool MO_copy_follow(const Dag_node* original, Dag_node* copy) {
    if (DAG_get_type(original) != DAG_GROUP) return followContents(original, copy);
    if (geometryAsks.followBody(original, copy)) return true;
    const Dag_node* from = DAG_get_first_child(original);
    Dag_node* to = DAG_get_first_child(copy);
    for (; from && to; from = DAG_get_next(from), to = DAG_get_next(to)) {
        if (!from->prevInstance != !to->prevInstance) return false;
        if (DAG_transform_get(from) != DAG_transform_get(to)) {
            DAG_copy_transform(from, to);
            MSG_send_dag_modified(to);
        }
        if (!from->prevInstance && !MO_copy_follow(from, to)) return false;
    }
    return !from && !to;
}
