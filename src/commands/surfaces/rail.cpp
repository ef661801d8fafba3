#include "commands/surfaces/rail.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "commands/registry.h"
#include "geometry/joint_neighbours.h"
#include "nurbs/closest/closest.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/curves/segments.h"
#include "system/user_messages.h"

using qxLinear::Point;

namespace {

const CommandRow row(Rail::kNumber, kMakesSurfaces, makeCommand<Rail>);

SweptCurve useOf(const std::vector<SweptCurve>& uses, size_t i) {
    return i < uses.size() ? uses[i] : SweptCurve();
}

/// As it is to be swept. Null where it can't be drawn.
ZqOwned<zq_spline> drawn(const MoContact& contact, const SweptCurve& use, bool isCut) {
    const zq_spline* curve = contact.xyzCurve(true);
    if (!curve) return nullptr;
    const double from = isCut ? use.from : use.from > use.to, to = isCut ? use.to : 1 - from;
    if (from == 0 && to == 1) return ZqOwned<zq_spline>(zq_bs_copy(curve));
    return ZqOwned<zq_spline>(
        MC_bs_segment(MC_param_at_share(*curve, from), MC_param_at_share(*curve, to), curve));
}

/// The surface's edge that lies on a curve.
std::optional<SurfaceEdge> edgeAlong(const zq_surface& surface, const zq_spline& curve, double tolerance) {
    const nurbs::CurveSearch search(&curve);
    for (const SurfaceEdge edge : {SurfaceEdge{false, false}, {false, true}, {true, false}, {true, true}}) {
        const Joint line = jointOnEdge(surface, edge);
        constexpr int kPlaces = 8;
        const auto isNear = [&](int i) {
            nurbs::CurvePoint nearest;
            const auto at = line.at(static_cast<double>(i) / kPlaces, JointOrder::Position);
            return at && search.closest(at->place.data(), nearest) && nearest.distance <= tolerance;
        };
        int near = 0;
        while (near <= kPlaces && isNear(near)) ++near;
        if (near > kPlaces) return edge;
    }
    return std::nullopt;
}

}  // namespace

template class CommandOf<Rail>;

int Rail::validate() const {
    if (profiles.empty() || rails.empty() || rails.size() > 2) return -2;
    if (mode == SweepMode::Spine && !spine) return -2;
    return CommandOf::validate() == 0 ? 0 : -3;
}

int Rail::run() {
    std::vector<ZqOwned<zq_spline>> curves;
    const auto draw = [&](const MoContact& contact, const SweptCurve& use) {
        return curves.emplace_back(drawn(contact, use, isCut)).get();
    };
    SweepCurves sweep{.tolerance = tolerances.gap, .reach = std::max(tolerances.gap, get_crv_intersect_tolerance())};
    for (size_t i = 0; i < profiles.size(); ++i) {
        const SweptCurve use = useOf(profileUses, i);
        sweep.profiles.push_back({draw(*profiles[i], use), use.shape != SweptCurve::Kept});
    }
    for (size_t i = 0; i < rails.size(); ++i) {
        const SweptCurve use = useOf(railUses, i);
        sweep.rails.push_back(draw(*rails[i], use));
        sweep.rebuildsRail[i] = use.shape == SweptCurve::Rebuilt && !isExplicit;
    }
    if (mode == SweepMode::Spine && spine) sweep.spine = draw(**spine, {});
    if (mode == SweepMode::Direction && direction.length() == 0) {
        api_prompt_printf("Rail: View vector is zero.  Cannot construct surface.");
        return -1;
    }

    Swept made = MO_sweep(sweep, *this);
    message = static_cast<int32_t>(made.message.number);
    if (message) api_prompt_printf("%s", MO_construction_text(made.message.number));
    if (!made.surface) return -1;
    meetNeighbours(*made.surface);
    return show(surface, made.surface.release(), "rail_surf") ? 0 : -1;
}

void Rail::meetNeighbours(zq_surface& made) {
    std::vector<JointTask> tasks;
    std::vector<size_t> asked;
    left.clear();
    const auto add = [&](const MoContact& contact, const SweptCurve& use) {
        left.emplace_back();
        if (use.order == JointOrder::Position || !contact.isOnSurface()) return;
        left.back().isReached = false;
        const zq_spline* curve = contact.xyzCurve(true);
        const auto edge = curve ? edgeAlong(made, *curve, 10 * tolerances.gap) : std::nullopt;
        const Joint beside = edge ? jointBeside(contactAsNeighbour(contact), made, *edge) : Joint();
        if (!beside) return;
        tasks.push_back({*edge, beside, use.order});
        asked.push_back(left.size() - 1);
    };
    for (size_t i = 0; i < profiles.size(); ++i) add(*profiles[i], useOf(profileUses, i));
    for (size_t i = 0; i < rails.size(); ++i) add(*rails[i], useOf(railUses, i));
    if (tasks.empty()) return;

    JointDeviation wanted = tolerances.joint();
    wanted.gap = std::min(get_max_continuity_gap(), wanted.gap);
    const int mostSpans = std::max({tolerances.mostSpans, made.u.spans, made.v.spans});
    const JointAlignment joined = MO_join_sweep(made, tasks, wanted, mostSpans);
    for (size_t i = 0; i < asked.size() && i < joined.each.size(); ++i) {
        const JointDeviation& off = joined.each[i];
        const bool isReached =
            off.gap <= wanted.gap && off.angle <= wanted.angle &&
            (tasks[i].order < JointOrder::Curvature || off.curvature <= wanted.curvature);
        left[asked[i]] = {off.gap, off.angle, off.curvature, isReached};
    }
    constexpr uint32_t kNotReached = 227, kNotWithSpans = 49;
    if (!joined.reached)
        api_prompt_printf("%s", MO_construction_text(joined.lacksSpans ? kNotWithSpans : kNotReached));
}

bool Rail::copySettings(const BaseCommand& from) {
    const Rail& other = static_cast<const Rail&>(from);
    const auto kind = [](const Rail& rail) { return std::min<size_t>(rail.profiles.size(), 3); };
    if (other.rails.size() != rails.size() || kind(other) != kind(*this) || !other.spine != !spine)
        return false;
    return CommandOf::copySettings(from);
}
