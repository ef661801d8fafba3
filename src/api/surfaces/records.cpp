#include "api/surfaces/records.h"

#include <cmath>

#include "api/core/friend.h"
#include "application/undo.h"
#include "base/finite.h"
#include "base/linear/points.h"
#include "commands/directions.h"
#include "commands/moved_results.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/contents_swap.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "shapes/faces.h"
#include "vorel/VoSurface.h"

namespace api {

Spline_surface* newSurfaceRecord(zq_surface* surface) {
    if (!surface) return nullptr;
    if (!qx::arePlaces(surface->cvs)) {
        zq_delete(&surface);
        return nullptr;
    }
    DAG_prepare_zq_surface(surface);
    return DAG_new_free_record(surface);
}

VoSurface* newSurface(zq_surface* surface) {
    Spline_surface* record = newSurfaceRecord(surface);
    VoSurface* wrapper = VoFriend::constructSurface(record);
    if (!record || VoFriend::getSplineSurfacePtr(wrapper)) return wrapper;
    delete wrapper;
    DAG_free_spline_surface(nullptr, record);
    return nullptr;
}

VoSurface* newTrimmedSurface(zq_face* faces) {
    VoSurface* made = faces && faces->surface ? newSurface(TR_own_surface(faces)) : nullptr;
    if (!made) return nullptr;
    Spline_surface* record = VoFriend::getSplineSurfacePtr(made);
    record->trimInfo = std::make_unique<Trim_info>();
    MO_face_ring_set_first(record->trimInfo.get(), faces);
    return made;
}

void replaceSurface(Spline_surface* record, zq_surface* surface, OnSurface things) {
    if (Dag_node* node = DAG_ss_get_dag_node(record)) {
        const qxHearthBase::RecordsStay stay;
        DAG_prepare_zq_surface(surface);
        const auto drawnBefore = MO_cmd_take_along_as_drawn(node, *surface);
        if (!drawnBefore) MO_cmd_turn_ground_like(node, *surface);
        if (things == OnSurface::StayAsFar) MO_take_range_of(*surface, node);
        if (DAG_is_deleted(node)) return zq_delete(&surface);  // by a program that has heard of that
        DAG_replace_zq_surface(node, surface);
        if (drawnBefore) MO_cmd_let_change_again(node, *drawnBefore);
        return;
    }
    DAG_prepare_zq_surface(surface);
    zq_ob* before = DAG_ss_get_geometry_raw(record);
    DAG_ss_set_geometry_raw(record, surface);
    MO_trim_record_reshape(DAG_ss_get_zq_face(record), surface);
    zq_delete(&before);
}

bool keepsTo(const double* point, const double* direction, const zq_spline* curve) {
    if (!point || !direction || !curve || curve->dim != 3) return false;
    const qxLinear::Vector way(direction);
    for (int i = 0; i < curve->cvCount(); ++i) {
        const double* cv = curve->cv(i);
        const qxLinear::Vector off = qxLinear::Vector(cv) / curve->weightOf(cv) - qxLinear::Vector(point);
        if (cross(off, way).length() > ZQ_tol_dist * way.length()) return false;
    }
    return true;
}

zq_surface* newExtrusion(const double* direction, double distance, const zq_spline* curve) {
    double start[3] = {};
    if (!curve || zq_eval_bs_0(curve->start(), curve, start) != 0) return nullptr;
    if (keepsTo(start, direction, curve)) return nullptr;
    return zq_srf_extr_bs(curve, direction, distance, 0, std::abs(distance));
}

zq_surface* newRevolution(const double* axisStart, const double* axisEnd, const zq_spline* curve) {
    if (!axisStart || !axisEnd) return nullptr;
    const qxLinear::Vector axis = qxLinear::Vector(axisEnd) - qxLinear::Vector(axisStart);
    return keepsTo(axisStart, axis.data(), curve) ? nullptr : zq_srf_rev_fit(curve, axisStart, axisEnd);
}

}  // namespace api
