#include "commands/fillets/ball_corner.h"

#include "application/tolerances.h"
#include "commands/construction/corner_blend.h"
#include "commands/registry.h"
#include "geometry/world_copies.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/least_squares.h"
#include "nurbs/surfaces/surfaces.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

const CommandRow row(BallCorner::kNumber, kMakesSurfaces | kDrawsOnSurfaces, makeCommand<BallCorner>);

/// Moves its centre; the joints stay as they are.
bool pushCentre(zq_surface& surface, double distance, int continuity) {
    const double u = (surface.u.start() + surface.u.end()) / 2, v = (surface.v.start() + surface.v.end()) / 2;
    Point centre;
    Vector normal;
    if (zq_eval2_0normal(u, v, &surface, centre.data(), normal.data()) != 0) return false;
    const auto model = zq_mvls_ob(&surface);
    const int rows = continuity + 1;
    if (!model || zq_mvls_con_srf_bnd_1(model.get(), 0, rows, rows, rows, rows) != 0) return false;
    const Point to = centre + distance * normal;
    return zq_mvls_at_pt_h(model.get(), {0, u, v}, to.data()) == 0 &&
           zq_mvls_haze_same(model.get(), 0, 1) == 0 && zq_mvls_solve(model.get()) == 0;
}

}  // namespace

int BallCorner::run() {
    Dag_node* const nodes[] = {first, middle, second, base};
    ZqOwned<zq_surface> shapes[4];
    for (int i = 0; i < 4; ++i)
        if (!(shapes[i] = MO_copy_world_surface(nodes[i]))) return HasNoCorner;
    const zq_surface* const blends[] = {shapes[0].get(), shapes[1].get(), shapes[2].get()};
    CornerOptions options;
    options.order = static_cast<JointOrder>(continuity);
    options.ballShares[0] = firstSetback, options.ballShares[1] = secondSetback;
    options.mostSpans = mostSpans;
    options.tolerances = {get_crv_fit_tolerance(), get_continuity_angle_tolerance(),
                          get_curvature_tolerance()};
    ClosedCorner closed = MS_close_corner(blends, shapes[3].get(), options);
    if (!closed.surface) return closed.fault == CornerFault::NoPatch ? HasNoPatch : HasNoCorner;
    if (pushesCentre && push != 0 && !pushCentre(*closed.surface, push, continuity)) return HasNoPatch;

    std::vector<ZqOwned<zq_spline>> border;
    if (keepsCurves)
        for (int edge = 0; edge < 4; ++edge) border.emplace_back(zq_bs_srf_e(closed.surface.get(), edge));
    show(corner, closed.surface.release(), "ball_corner");
    if (border.empty())
        keepFirst(0, curves);
    else
        showAll(curves, std::move(border));

    SurfaceEnds ends;
    for (int i = 0; i < 4; ++i) endAt(ends[nodes[i]], std::move(closed.cuts[i]));
    showEnds(cuts, std::move(ends), trim);
    return closed.left.gap <= options.tolerances.gap && closed.left.angle <= options.tolerances.angle
               ? 0
               : IsNotSmooth;
}
