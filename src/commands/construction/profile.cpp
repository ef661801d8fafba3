/*
 * Sweeps one or more profiles along a rail, if asked with a second rail, a ground or something to
 * touch, and shows the surface in parts between its creases. `run` draws the rail and the
 * profiles, fills in the curves and options of the sweep, makes the surface, cuts it and shows it.
 * Limits act either on the rail before the sweep or on the surface after it; `share` carries what
 * is to be kept of the surface from one step to the next. Nodes of an earlier run are replaced
 * only once the new surface is made and cut.
 */
#include "commands/construction/profile.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "commands/fillets/whole_posts.h"
#include "commands/registry.h"
#include "construction/vector_placement.h"
#include "geometry/joint_neighbours.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "shapes/curves/nearest_pair.h"
#include "shapes/curves/segments.h"
#include "shapes/surfaces.h"
#include "system/user_messages.h"

namespace {

const CommandRow row(Profile::kNumber, kPlainCommand, makeCommand<Profile>);

/// The part of a chain between two of its shares. Null where its curves don't meet.
ZqOwned<zq_spline> partOf(const std::vector<Input<MoContact>>& contacts, bool isLimited,
                          const std::array<double, 2>& limits) {
    ZqOwned<zq_spline> curve = MoMultiContact(contacts).spaceCurve();
    if (!curve || !isLimited || limits == std::array{0., 1.}) return curve;
    // Shares beyond the ends are clamped: limits of -0.2 and 0.5 give what lies between the shares
    // 0 and 0.5.
    return ZqOwned<zq_spline>(MC_bs_segment(MC_param_at_share(*curve, std::clamp(limits[0], 0., 1.)),
                                            MC_param_at_share(*curve, std::clamp(limits[1], 0., 1.)),
                                            curve.get()));
}

/// Between which shares of its u a surface lies within the limits on a rail that it runs along. Where a ring begins between them, the
/// second one is the smaller.
std::array<double, 2> limitsAlong(const zq_spline& way, const std::vector<Input<MoContact>>& rail,
                                  const std::array<double, 2>& limits) {
    const ZqOwned<zq_spline> drawn = partOf(rail, false, {});
    if (!drawn || limits == std::array{0., 1.}) return {0, 1};
    // Goes from a share of the rail to a point on it, then to the nearest place on `way`, given as
    // a fraction of that curve's parameter range. So the two curves need not have the same
    // parameters.
    const auto at = [&](double share) {
        const double t = MC_param_at_share(*drawn, std::clamp(share, 0., 1.));
        double found = way.start();
        zq_cls_pt_bs(&way, nurbs::pointAt(*drawn, t).data(), &found);
        return (found - way.start()) / (way.end() - way.start());
    };
    const double start = at(limits[0]), end = at(limits[1]);
    // An open way may run against the rail, so the smaller share is put first: 0.7 and 0.2 become
    // 0.2 and 0.7.
    if (zq_q_bs_clsd(&way) != 1) return {std::min(start, end), std::max(start, end)};
    // A ring may have been turned round, and begin elsewhere. What lies between the limits tells which way is meant.
    const auto ahead = [](double from, double to) { return to - from - std::floor(to - from); };
    constexpr double kSeam = 1e-9;
    const double inside = at(std::midpoint(limits[0], limits[1]));
    // Start 0.1, middle 0.95 and end 0.8 give 0.85 + 0.85 = 1.7. That is more than one turn, so
    // the way runs against the rail: it begins at 0.8 instead, with a length of 0.3, and the
    // result is 0.8 and 0.1.
    double first = start, length = ahead(start, inside) + ahead(inside, end);
    if (length > 1) first = end, length = 2 - length;
    // A start that is just short of the seam is the seam itself. Left at nearly 1, it would ask
    // for a sliver before the seam and the rest behind it.
    if (first > 1 - kSeam) first = 0;
    return {first, first + length > 1 + kSeam ? first + length - 1 : std::min(first + length, 1.)};
}

/// The part of a surface between two shares of u, from 0 to 1. Null where there is none.
ZqOwned<zq_surface> partAlong(ZqOwned<zq_surface> surface, const std::array<double, 2>& shares) {
    constexpr double kNothing = 1e-9;
    if (shares == std::array{0., 1.}) return surface;
    // Equal shares mean nothing at all, not a whole turn of a ring.
    if (std::abs(shares[1] - shares[0]) < kNothing) return nullptr;
    zq_srf_mek(surface.get(), 0, -2);
    // Cuts a copy, as the surface may be needed for a second part. Shares count within its own
    // range of u: where that goes from 2 to 6, shares 0.25 and 0.5 are 3 and 4.
    const auto part = [&](double from, double to) {
        ZqOwned<zq_surface> cut(zq_srf_copy(surface.get()));
        const double start = cut->u.start(), length = cut->u.end() - start;
        const bool isPart = to - from > kNothing &&
                            nurbs::partIn(*cut, false, start + from * length, start + to * length) == 0;
        return isPart ? std::move(cut) : nullptr;
    };
    ZqOwned<zq_surface> made;
    if (shares[0] < shares[1]) {
        made = part(shares[0], shares[1]);
    } else {
        // The part runs over the seam: 0.8 and 0.1 give a piece from 0.8 to 1 and one from 0 to
        // 0.1, joined in this order.
        made = part(shares[0], 1);
        ZqOwned<zq_surface> behind = part(0, shares[1]);
        if (!made) made = std::move(behind);
        // Where only one piece exists, `made` has it already and `next` is null, so nothing is
        // merged. If merging fails, both pieces are dropped and the result is null.
        if (zq_surface* next = behind.release(); next && zq_srf_mrg_u(made.get(), &next) != 0)
            zq_delete(&next), made.reset();
    }
    if (made) zq_srf_chv_lnu(made.get(), 0, 1);
    return made;
}

std::vector<ZqOwned<zq_surface>> inWorld(const std::vector<Input<DagNodeInstance>>& nodes) {
    std::vector<ZqOwned<zq_surface>> surfaces;
    // Nodes that give no surface are left out, so the list can be shorter than the input or empty.
    // `run` gives up on empty targets if a surface is to be touched.
    for (const DagNodeInstance& node : nodes)
        if (ZqOwned<zq_surface> surface = MO_copy_world_surface(node.node(), node.path()))
            surfaces.push_back(std::move(surface));
    return surfaces;
}

}  // namespace

template class CommandOf<Profile>;

int Profile::validate() const {
    return profiles.empty() || rail.empty() ? -2 : CommandOf::validate();
}

/// What lies on the rail can't touch anything else: a profile that was drawn towards it counts from its other end.
double Profile::touchingPlace(const zq_spline& profile, const zq_spline& along, double reach) const {
    const double place = mode == ProfileMode::ToCurve ? 1 : touchPlace;
    const qxLinear::Point at = nurbs::pointAt(profile, std::lerp(profile.start(), profile.end(), place));
    double foot = 0;
    const bool isOnRail =
        zq_cls_pt_bs(&along, at.data(), &foot) == 1 && distance(at, nurbs::pointAt(along, foot)) <= reach;
    // Turns the place round within the profile: 1 becomes 0, and 0.25 becomes 0.75. The result is
    // both what the sweep brings to its target and where the touch curve is taken from.
    return isOnRail ? 1 - place : place;
}

SweepTarget Profile::target(double place) const {
    using enum ProfileMode;
    // Sets only the place and the way of reaching it. `run` adds the curve or surfaces to touch
    // afterwards.
    SweepTarget target{.place = place};
    const bool isStretched = mode == StretchedToCurve || mode == GroundStretchedToCurve;
    const bool isGrown = mode == GrownToSurface || mode == GroundGrownToSurface;
    if (isStretched) target.way = SweepTarget::GrowAcross;
    if (isGrown) target.way = SweepTarget::Grow;
    return target;
}

SweepOptions Profile::options() const {
    SweepOptions how{
        .mode = SweepMode::Rail, .fit = SweepFit::Turned, .direction = direction, .maxSpans = maxSpans};
    // A picked vector goes before the stored `direction`, but only in these options; the field
    // keeps its value.
    if (directionPicked) how.direction = MO_vector_placement_direction({}, *directionPicked);
    if (isOnGround()) how.mode = SweepMode::Ground;
    if (mode == ProfileMode::Parallel) how.mode = SweepMode::Parallel;
    if (mode == ProfileMode::Upright) how.mode = SweepMode::Direction;
    if (mode == ProfileMode::TwoRails) how.mode = SweepMode::Lengths, how.fit = SweepFit::Scaled;
    return how;
}

std::vector<ZqOwned<zq_spline>> Profile::drawnProfiles(const zq_spline& along) const {
    std::vector<ZqOwned<zq_spline>> drawn;
    for (const MoMultiContact& chain : chainsOf(profiles)) {
        drawn.push_back(chain.spaceCurve());
        // One chain without a curve empties the whole list, so that no surface is made from only
        // some of the profiles. `run` therefore tests for an empty list before it reads the first.
        if (!drawn.back()) return {};
    }
    if (startsOnRail) {
        const qxLinear::Vector way =
            nurbs::pointAt(along, along.start()) - nurbs::pointAt(*drawn[0], drawn[0]->start());
        // All are moved by the way of the first one, so they keep their places relative to each
        // other.
        for (const ZqOwned<zq_spline>& profile : drawn) zq_tr_bs_trn(profile.get(), way.data());
    }
    return drawn;
}

/// A lone profile may have been drawn beside another part of the rail than the one that is asked for. Then all between leads it there, and
/// `share` is what is asked for of the surface.
ZqOwned<zq_spline> Profile::railTo(const zq_spline& profile, ZqOwned<zq_spline> part,
                                   std::array<double, 2>& share) const {
    const ZqOwned<zq_spline> whole = partOf(rail, false, {});
    // On a ring, or if the part is empty or reversed, the part stays as it is and `share` keeps
    // what the caller put in.
    if (!whole || zq_get_form_bs(whole.get()) != ZQ_FORM_OPEN || !(part->start() < part->end())) return part;
    // The parameters of `part` and `whole` are compared directly, so a segment must keep the
    // parameters of the curve that it was cut from.
    const double place = MC_nearest_pair(profile, *whole).t2, from = std::min(place, part->start()),
                 to = std::max(place, part->end()), length = to - from;
    constexpr double kBeside = 1e-9;
    if (part->start() - from + to - part->end() <= kBeside * length) return part;
    // For a part from 4 to 6 and a profile beside 2, the sweep goes from 2 to 6 and the share is
    // 0.5 to 1: the half that only led there is cut off later.
    share = {(part->start() - from) / length, (part->end() - from) / length};
    return ZqOwned<zq_spline>(MC_bs_segment(from, to, whole.get()));
}

void Profile::showConstruction(const zq_surface& made) {
    ZqOwned<zq_spline> whole = showsConstruction ? partOf(rail, false, {}) : nullptr;
    if (!whole) {
        // Whatever an earlier run has shown is taken out of the outputs and handed over with none
        // to keep.
        std::vector<Output<Dag_node*>> leaving = std::exchange(profilesShown, {});
        for (Output<Dag_node*>* its : {&profileGroup, &railShown})
            if (its->value) leaving.insert(leaving.begin(), std::exchange(*its, {}));
        return keepFirst(0, leaving);
    }
    std::vector<ZqOwned<zq_spline>> profiles;
    for (const SweepStation& station : stations) {
        // Stations count along the whole rail, even where limits have cut the surface.
        const qxLinear::Point place =
            nurbs::pointAt(*whole, std::lerp(whole->start(), whole->end(), station.at));
        double uv[2] = {made.u.start(), made.v.start()};
        // The curve shown is the surface's own at the nearest u, not the profile that was drawn. A
        // station without a nearest place gets none.
        if (zq_cls_pt_srf(&made, place.data(), uv)) profiles.emplace_back(zq_bs_srf_u(uv[0], &made));
    }
    show(railShown, whole.release(), "railSpline");
    showIn(profileGroup, "profile", profilesShown, std::move(profiles), "spline");
}

/// Also while another mode needs no direction: users may come back to it. A mirror image turns the other way.
void Profile::followGroups() {
    std::vector<Input<MoContact>> inputs;
    for (const CurveChain& chain : profiles)
        inputs.insert(inputs.end(), chain.curves.begin(), chain.curves.end());
    inputs.insert(inputs.end(), rail.begin(), rail.end());
    const auto move = groupMoves.lead(direction, inputs);
    // Only a move with a negative determinant changes the turns: 30 becomes -30. Without a move,
    // or after a plain rotation, they stay.
    if (!move || !(move->det3x3() < 0)) return;
    for (SweepStation& station : stations) station.turn = -station.turn;
}

/// What was picked, or else what the rail was picked on.
std::vector<const zq_surface*> Profile::groundFor(const std::vector<ZqOwned<zq_surface>>& picked) const {
    std::vector<const zq_surface*> all;
    for (const ZqOwned<zq_surface>& surface : picked) all.push_back(surface.get());
    // Once ground was picked, the rail's surfaces are not used instead, even if no picked one
    // could be copied. The pointers only borrow, so `picked` must outlive the sweep.
    if (!ground.empty()) return all;
    for (const MoContact& edge : rail)
        if (edge.isOnSurface()) all.push_back(edge.surface(true));
    std::erase(all, nullptr);
    return all;
}

int Profile::run() {
    // Has to come first, as the sweep below reads the stations whose turns this may flip.
    followGroups();
    ZqOwned<zq_spline> along = partOf(rail, false, {});
    if (!along) return NotMade;
    const std::vector<ZqOwned<zq_spline>> drawn = drawnProfiles(*along);
    std::array<double, 2> share = {0, 1};
    // What several profiles, or stations, make of a place depends on the whole rail.
    const bool needsPart = drawn.size() == 1 && stations.empty() && mode != ProfileMode::TwoRails &&
                           zq_q_bs_clsd(along.get()) != 1;
    // Limits are applied to the rail or to the surface, not to both. A closed rail is swept whole
    // and cut afterwards.
    const bool isCutLater = isLimited && !needsPart;
    if (isLimited && needsPart) {
        along = partOf(rail, true, limits);
        if (!along) return NotMade;
        along = railTo(*drawn[0], std::move(along), share);
    }
    // With two rails the second stays whole here, as its limits are compared with those of the
    // first after the sweep.
    const bool isOtherCut = isLimited && mode != ProfileMode::TwoRails;
    const ZqOwned<zq_spline> other = second.empty() ? nullptr : partOf(second, isOtherCut, secondLimits);
    const std::vector<ZqOwned<zq_surface>> below = inWorld(ground), aims = inWorld(targets);

    const double reach = std::max(tolerances.gap, tolerances.crossing);
    SweepCurves sweep{.stations = stations, .tolerance = tolerances.gap};
    sweep.reach = reach;
    if (!drawn.empty()) sweep.target = target(touchingPlace(*drawn[0], *along, reach));
    // The sweep holds bare pointers to curves and surfaces owned by the locals above, which have
    // to live until it is done.
    for (const ZqOwned<zq_spline>& profile : drawn) sweep.profiles.push_back({profile.get()});
    sweep.rails.push_back(along.get());
    if (mode == ProfileMode::TwoRails && other) sweep.rails.push_back(other.get());
    if (isOnGround()) sweep.ground = groundFor(below);
    using enum ProfileMode;
    const bool touchesCurve = mode == ToCurve || mode == GrownToCurve || mode == StretchedToCurve ||
                              mode == GroundToCurve || mode == GroundStretchedToCurve;
    const bool touchesSurface = mode == TurnedToSurface || mode == GrownToSurface ||
                                mode == GroundToSurface || mode == GroundGrownToSurface;
    if (touchesCurve) sweep.target.curve = other.get();
    if (touchesSurface)
        for (const ZqOwned<zq_surface>& surface : aims) sweep.target.surfaces.push_back(surface.get());
    // What it is to touch, or to lie beside, is missing.
    if ((touchesCurve || mode == TwoRails) && !other) return NotMade;
    if (touchesSurface && aims.empty()) return NotMade;

    Swept made = MO_sweep(sweep, options());
    message = static_cast<int32_t>(made.message.number);
    // A message can come with a surface, too; whether there is one is tested separately below.
    if (message) api_prompt_printf("%s", MO_construction_text(made.message.number));
    if (made.surface && isCutLater) share = limitsAlong(*made.way, rail, limits);
    if (made.surface && isCutLater && mode == ProfileMode::TwoRails && secondLimits != std::array{0., 1.}) {
        // It ends where the first of both parts does.
        const ZqOwned<zq_spline> edge(zq_bs_srf_v(made.surface->v.end(), made.surface.get()));
        const std::array<double, 2> beside = limitsAlong(*edge, second, secondLimits);
        // A part that runs over the seam is given up here, because the larger start and smaller
        // end give the common part only where both run upwards.
        if (share[0] > share[1] || beside[0] > beside[1]) return NotMade;
        // Shares of 0.2 to 0.8 and 0.3 to 0.9 leave 0.3 to 0.8.
        share = {std::max(share[0], beside[0]), std::min(share[1], beside[1])};
        if (share[0] >= share[1]) return NotMade;
    }
    if (made.surface) made.surface = partAlong(std::move(made.surface), share);
    if (!made.surface) return NotMade;
    deviation = made.deviation;

    std::vector<ZqOwned<zq_spline>> touched;
    // Taken from the surface after it was cut, so the curve ends where the surface does.
    if (makesTouchCurves && (touchesCurve || touchesSurface))
        touched.emplace_back(zq_bs_srf_v(sweep.target.place, made.surface.get()));
    if (touched.empty())
        keepFirst(0, touchCurves);
    else
        showAll(touchCurves, std::move(touched), "touch");
    // Must come before the surface is moved into its parts below, as the station curves are read
    // from it.
    showConstruction(*made.surface);
    // Made from the surfaces of the last run before `showAll` replaces them, and used again once
    // the new ones are there.
    const WholePosts posts(surfaces);
    showAll(surfaces, MS_parts_between_creases(std::move(made.surface), tolerances.angle), "profile");
    posts.goOn(surfaces);
    std::vector<Dag_node*> all(surfaces.begin(), surfaces.end());
    all.insert(all.end(), touchCurves.begin(), touchCurves.end());
    gather(group, all, "profiles", 1);
    return 0;
}
