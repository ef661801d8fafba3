#include "commands/surfaces/curve_network.h"

#include <algorithm>
#include <memory>

#include "application/tolerances.h"
#include "commands/registry.h"
#include "geometry/joint_neighbours.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"
#include "shapes/curves/samples.h"
#include "shapes/curves/segments.h"
#include "shapes/joints/corner_patch.h"
#include "shapes/networks/curve_network.h"
#include "shapes/networks/sculpt.h"
#include "system/user_messages.h"

namespace {

const CommandRow square(Square::kNumber, kMakesSurfaces, makeCommand<Square>);
const CommandRow network(CurveNet::kNumber, kMakesSurfaces, makeCommand<CurveNet>);

using qxLinear::Point;

/// The straight sides, from the last curve round to the first one.
std::vector<ZqOwned<zq_spline>> straightSides(
    const std::vector<const zq_spline*>& curves,
    const std::vector<Input<qx::Reference<qxDMD::Point>>>& corners) {
    const auto nearest = [](const zq_spline& curve, const Point& point) {
        double t;
        Point at = point;
        if (zq_cls_pt_bs(&curve, point.data(), &t) == 1) zq_eval_bs_0(t, &curve, at.data());
        return at;
    };
    std::vector<Point> places;
    for (const auto& corner : corners) places.push_back((*corner)->position());
    if (curves.size() == 1 || curves.size() == 2) {  // they begin and end on these
        places.insert(places.begin(), nearest(*curves.back(), places.front()));
        places.push_back(nearest(*curves.front(), places.back()));
    } else if (curves.empty()) {
        places.push_back(places.front());
    }
    std::vector<ZqOwned<zq_spline>> sides;
    for (size_t i = 1; i < places.size(); ++i)
        sides.emplace_back(zq_bs_line_2pt(places[i - 1].data(), places[i].data()));
    return sides;
}

}  // namespace

// ---- Four sides

int Square::validate() const {
    constexpr size_t kCorners[] = {4, 2, 1, 2, 0};
    return sides.size() > 4 || corners.size() != kCorners[sides.size()] ? SidesDontMeet
                                                                        : CommandOf::validate();
}

int Square::run() {
    std::vector<const zq_spline*> curves;
    for (const MoContact& side : sides) {
        curves.push_back(side.xyzCurve(true));
        if (curves.back()) continue;
        api_prompt_printf("Square: Couldn't calculate curve %zu", curves.size());
        return HasNoCurve;
    }
    const std::vector<ZqOwned<zq_spline>> straight = straightSides(curves, corners);
    for (const auto& line : straight) {
        if (!line) return SidesDontMeet;
        curves.push_back(line.get());
    }
    double from[4], to[4];
    const double near = std::max(get_crv_intersect_tolerance(), get_crv_fit_tolerance());
    for (int i = 0; i < 4; ++i) {
        const int next = (i + 1) % 4;
        const MO_CurveMeeting meeting = MO_intersect_curves_scaled(curves[i], curves[next], near);
        if (meeting.hits.empty()) {
            api_prompt_printf("Square: Curves don't intersect");
            return SidesDontMeet;
        }
        to[i] = meeting.hits.front().t1, from[next] = meeting.hits.front().t2;
    }
    ZqOwned<zq_spline> parts[4];
    PatchTask task;
    for (int i = 0; i < 4; ++i) {
        parts[i].reset(MC_bs_segment(from[i], to[i], curves[i]));
        if (!parts[i]) return SidesDontMeet;
        const auto share = [&](double t) {
            return (t - curves[i]->start()) / (curves[i]->end() - curves[i]->start());
        };
        const bool hasGround = i < static_cast<int>(sides.size()) && sides[i]->isOnSurface();
        const Joint whole = hasGround ? contactAsNeighbour(sides[i])
                                      : jointOnCurve(*curves[i], curves[i]->start(), curves[i]->end());
        task.neighbours[i] = {
            jointPart(whole, share(from[i]), share(to[i])),
            hasGround ? static_cast<JointOrder>(std::clamp(continuity[i], 0, 2)) : JointOrder::Position};
    }
    const ZqOwned<zq_surface> start(
        zq_srf_4bs(parts[0].get(), parts[1].get(), parts[2].get(), parts[3].get()));
    task.tolerances = {get_crv_fit_tolerance(), get_continuity_angle_tolerance(), 0.01, 0};
    task.mostSpans = mostSpans;
    CornerPatch patch = MS_fit_corner_patch(start.get(), task);
    if (!patch.surface) return SidesDontMeet;
    left = {};
    for (const JointDeviation& joint : patch.joints) {
        left.gap = std::max(left.gap, joint.gap), left.angle = std::max(left.angle, joint.angle);
        left.curvature = std::max(left.curvature, joint.curvature);
    }
    const bool isSmooth = patch.closed;
    show(surface, patch.surface.release(), "square");
    return isSmooth ? 0 : IsNotSmooth;
}

// ---- Any number

int CurveNet::validate() const {
    return curves.empty() ? -1 : CommandOf::validate();
}

int CurveNet::run() {
    std::vector<NetworkCurve> all;
    const auto add = [&](const std::vector<Input<MoContact>>& contacts, bool isCrease) {
        for (const MoContact& contact : contacts)
            if (const zq_spline* curve = contact.xyzCurve(true))
                all.push_back({curve,
                               meetsNeighbours && contact.isOnSurface() ? contact.surface(true) : nullptr,
                               isCrease});
    };
    add(curves, false), add(creases, true);
    NetworkOptions options;
    options.gap = tolerance, options.angle = get_continuity_angle_tolerance();
    std::vector<NetworkFace> faces = MS_curve_network(all, options);
    if (faces.empty()) {
        api_prompt_printf("The curves enclose no surface.");
        return 1;
    }
    std::vector<const zq_spline*> pulling;
    for (const MoContact& contact : shapeCurves)
        if (const zq_spline* curve = contact.xyzCurve(true)) pulling.push_back(curve);
    std::vector<zq_surface*> moved;
    for (const NetworkFace& face : faces) moved.push_back(face.surface.get());
    const bool isPulled = pulling.empty() || MS_sculpt_patchwork(moved, pulling, tolerance) >= 0;

    std::vector<ZqOwned<zq_surface>> made;
    for (NetworkFace& face : faces) made.push_back(std::move(face.surface));
    showAll(surfaces, std::move(made), "network");
    gather(group, {surfaces.begin(), surfaces.end()}, "CurveNetwork");
    return isPulled ? 0 : 2;
}
