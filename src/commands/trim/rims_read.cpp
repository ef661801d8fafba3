#include "commands/trim/rims_read.h"

#include "commands/trim/stage_read.h"
#include "geometry/trims/left_behind.h"
#include "geometry/trims/replay.h"
#include "nurbs/boxes.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/fingerprint.h"

namespace {

/// So near that it may bound the surface along the curve, or beside it. Over a seam it may lie at either end.
bool isNear(const zq_spline& curve, const zq_ob& other, const zq_surface& ground) {
    constexpr double kShare = 0.01;  // ten times as far as anybody looks aside of a line
    const zq_mmbox *const a = zq_box(&curve), *const b = zq_box(&other);
    const auto are = [&](int c, const zq_surface::Direction& d) {
        const double near = kShare * (d.end() - d.start());
        return d.form != ZQ_FORM_OPEN || (a->min[c] <= b->max[c] + near && a->max[c] >= b->min[c] - near);
    };
    return !a || !b || (are(0, ground.u) && are(1, ground.v));
}

void addWindow(Fingerprint& rims, const zq_boundary& window) {
    zq_for_ring(window.first, [&](const zq_tedge* edge) {
        rims.add(edge->tol2d);
        zq_for_ring(edge->pedge ? edge->pedge->first : nullptr,
                    [&](const zq_spline* piece) { rims.add(piece); });
    });
}

/// Some edge runs along a part of the curve. Where later trims have taken all of the rim, nothing that is shown tells of it.
bool isShownAlong(const zq_spline& curve, const zq_face* faces) {
    constexpr double kShare = 0.01;
    const zq_mmbox* const all = zq_box(&curve);
    bool isAny = false;
    zq_for_ring_edges(faces, [&](const zq_tedge* edge) {
        const zq_mmbox* const its = zq_box(edge);
        const auto isWithin = [&](int c) {
            const double near = kShare * (all->max[c] - all->min[c]);
            return its->min[c] >= all->min[c] - near && its->max[c] <= all->max[c] + near;
        };
        isAny |= all && its && isWithin(0) && isWithin(1);
    });
    return isAny;
}

}  // namespace

uint64_t MO_rims_along(const std::vector<Input<MoContact>>& lines) {
    Fingerprint rims;
    for (const MoContact& line : lines) {
        const MO_Curve_on_Surface* const curve = line.contact().curve;
        const Dag_node* const surface = line.node();
        const zq_surface* const ground = DAG_get_zq_surface(surface);
        const int stages = DAG_get_trim_face_count(surface);
        if (line.contact().type != MO_CmdContact::CurveOnSurface || !curve || !ground ||
            MO_stage_read(surface) != stages)
            return 0;
        const zq_face* const shown = DAG_get_first_trim_region(surface);
        if (line.trimStage() != stages) {
            if (!isShownAlong(*curve->spline, shown)) return 0;
            for (const MO_Curve_on_Surface* cut : MO_trim_boundaries(surface))
                if (isNear(*curve->spline, *cut->spline, *ground)) rims.add(cut->spline);
        }
        rims.add(stages);
        rims.add(static_cast<const void*>(curve));
        for (const bool has :
             {MO_cos_is_trim_boundary(curve), DAG_is_curve_waiting(curve), MO_is_left_behind(curve)})
            rims.add(has);
        zq_for_ring(shown, [&](const zq_face* face) {
            zq_for_ring(face->outer, [&](const zq_boundary* window) {
                if (isNear(*curve->spline, *window, *ground)) addWindow(rims, *window);
            });
        });
    }
    return rims.value();
}
