#include "commands/fillets/ball_corner.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "commands/commands.h"
#include "commands/construction/corner_blend.h"
#include "commands/registry.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/fitting/least_squares.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/fillets/sheet_form.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

const CommandRow row(BallCorner::kNumber, kDrawsOnSurfaces, makeCommand<BallCorner>);

/// Moves its centre; the joints stay as they are. The way that it takes, null where it can't.
ZqOwned<zq_spline> pushCentre(zq_surface& surface, double distance, int continuity) {
    const double u = (surface.u.start() + surface.u.end()) / 2, v = (surface.v.start() + surface.v.end()) / 2;
    Point centre;
    Vector normal;
    if (zq_eval2_0normal(u, v, &surface, centre.data(), normal.data()) != 0) return nullptr;
    const auto model = zq_mvls_ob(&surface);
    const int rows = continuity + 1;
    if (!model || zq_mvls_con_srf_bnd_1(model.get(), 0, rows, rows, rows, rows) != 0) return nullptr;
    const Point to = centre + distance * normal;
    if (zq_mvls_at_pt_h(model.get(), {0, u, v}, to.data()) != 0 ||
        zq_mvls_haze_same(model.get(), 0, 1) != 0 || zq_mvls_solve(model.get()) != 0)
        return nullptr;
    return ZqOwned<zq_spline>(zq_bs_line_2pt(centre.data(), to.data()));
}

/// The corner's edge that lies along the cut.
ZqOwned<zq_spline> edgeAt(const zq_surface& corner, const zq_surface& beside, const CornerCut& cut) {
    double uv[3], P[4];
    zq_eval_bs_0(std::midpoint(cut.line->start(), cut.line->end()), cut.line.get(), uv);
    zq_eval_srf_0(uv[0], uv[1], &beside, P);
    ZqOwned<zq_spline> edges[4];
    double away[4];
    for (int i = 0; i < 4; ++i) {
        edges[i].reset(zq_bs_srf_e(&corner, i));
        nurbs::CurvePoint nearest;
        away[i] = nurbs::CurveSearch(edges[i].get()).closest(P, nearest) ? nearest.distance : HUGE_VAL;
    }
    return std::move(edges[std::ranges::min_element(away) - away]);
}

}  // namespace

template class CommandOf<BallCorner>;

int BallCorner::undo() {
    bool hasGrown = false;
    grown.eachChanged([&](const Dag_node*) { hasGrown = true; });
    const int status = CommandOf::undo();
    if (hasGrown) MO_cmd_delete(command());
    return status;
}

int BallCorner::run() {
    const Input<Dag_node*> nodes[] = {first, middle, second, base};
    ZqOwned<zq_surface> shapes[4];
    for (int i = 0; i < 4; ++i) {
        if (i < 3) grown.of(nodes[i]).takeOver();
        shapes[i] = i < 3 ? grown.of(nodes[i]).inWorld(nodes[i].place()) : MO_copy_world_surface(nodes[i]);
        if (!shapes[i]) return HasNoCorner;
    }
    const zq_surface* const blends[] = {shapes[0].get(), shapes[1].get(), shapes[2].get()};
    CornerOptions options;
    constexpr int kAsMiddle = 3;
    options.order = continuity == kAsMiddle ? JointOrder::Tangent : static_cast<JointOrder>(continuity);
    options.ballShares[0] = firstSetback, options.ballShares[1] = secondSetback;
    options.mostSpans = mostSpans;
    options.tolerances = {tolerances.gap, tolerances.angle, tolerances.curvature};
    CornerOfBlends closed = MO_close_corner(blends, shapes[3].get(), options);
    const auto isSmoothAcross = [&](const CornerCut& middleCut) {
        return (middleCut.runsInV ? shapes[1]->u : shapes[1]->v).degree >= 5;
    };
    if (closed.surface && continuity == kAsMiddle && isSmoothAcross(closed.cuts[1])) {
        options.order = JointOrder::Curvature;
        closed = MO_close_corner(blends, shapes[3].get(), options);
    }
    if (!closed.surface) return closed.fault == CornerFault::NoPatch ? HasNoPatch : HasNoCorner;
    std::vector<std::pair<ZqOwned<zq_spline>, const char*>> drawn;
    if (keepsCurves) {
        constexpr const char* kNames[] = {"BallCornerSideHelper0", "BallCornerMiddleCurve",
                                          "BallCornerSideHelper1", "BallCornerPivotCurve"};
        for (int i = 0; i < 4; ++i)
            drawn.emplace_back(edgeAt(*closed.surface, *shapes[i], closed.cuts[i]), kNames[i]);
    }
    if (pushesCentre && push != 0) {
        const bool isMirrored = first.place().isMirrored() != areSidesAsSeen();
        auto way = pushCentre(*closed.surface, isMirrored ? -push : push, static_cast<int>(options.order));
        if (!way) return HasNoPatch;
        if (keepsCurves) drawn.emplace_back(std::move(way), "BallCornerCenterAdjust");
    }
    constexpr double kCloser = 0.05;  // what is off by a little beside its edges turns the joints
    SheetInForm made = MS_sheet_in_form(std::move(closed.surface), {degreeU, degreeV},
                                        {kCloser * options.tolerances.gap, 0, 0, 0}, mostSpans);
    show(corner, made.surface.release(), "ball_corner");
    keepFirst(drawn.size(), curves);
    curves.resize(drawn.size());
    for (size_t i = 0; i < drawn.size(); ++i) show(curves[i], drawn[i].first.release(), drawn[i].second);

    SurfaceEnds ends;
    TakenPlaces gone;
    for (int i = 0; i < 4; ++i) {
        if (i < 3 && closed.grows[i] &&
            grown.of(nodes[i]).shorten(closed.cuts[i], options.tolerances, kCornerGrowth))
            continue;
        if (i < 3 && closed.grows[i]) closed.left.gap = HUGE_VAL;
        if (i < 3) grown.of(nodes[i]).restore();
        gone.add(nodes[i], *shapes[i], closed.cuts[i]);
        endAt(ends[nodes[i]], std::move(closed.cuts[i]));
    }
    showEnds(cuts, std::move(ends), trim);
    if (trim == EndTrim::Surfaces && gone.areLeft(cuts)) return IsNotTrimmed;
    if (!made.isAsAsked) return HasTooManySpans;
    const bool isSmooth = closed.left.gap <= tolerances.gap && closed.left.angle <= tolerances.angle &&
                          closed.left.curvature <= tolerances.curvature;
    return isSmooth ? 0 : IsNotSmooth;
}
