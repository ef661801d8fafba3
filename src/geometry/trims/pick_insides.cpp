#include "geometry/trims/pick_insides.h"

#include "geometry/trims/cut.h"
#include "geometry/trims/replay.h"
#include "nurbs/numbers/tolerances.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/uv_regions.h"

TrimStatus trimAgainBeside(Dag_node* surface, int stage, const std::vector<MO_Curve_on_Surface*>& curves,
                           bool areInsidesGone) {
    TrimReplay replay(surface);
    replay.cutTo(stage - 1);
    if (replay.leavesNothing()) return TrimStatus::NothingCutOff;
    const TrimCut cut(surface, replay.faces(), curves);
    std::vector<bool> areInside(cut.regions.size(), false);
    for (size_t i = 0; i < cut.curves.size(); ++i)
        for (const size_t region : cut.regionsInside(i)) areInside[region] = true;
    TrimWish wish{TrimSide::Discard, {}};
    for (size_t i = 0; i < cut.regions.size(); ++i)
        if (double u, v;
            areInside[i] == areInsidesGone && zq_uv_f_act(cut.regions[i].get(), &u, &v, 100 * ZQ_tol_knot))
            wish.points.emplace_back(u, v);
    for (MO_Curve_on_Surface* curve : curves)
        if (!MO_cos_is_trim_boundary(curve) || int(curve->trimStage) + 1 != stage)
            wish.further.push_back(curve);
    const bool isThere = stage <= DAG_get_trim_face_list(surface);
    return replaceTrimStages(surface, stage, isThere ? 1 : 0, {&wish, 1});
}
