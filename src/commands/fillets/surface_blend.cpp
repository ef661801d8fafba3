#include "commands/fillets/surface_blend.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "commands/drawn_curves.h"
#include "commands/fillets/chain_lines.h"
#include "commands/fillets/chain_on_faces.h"
#include "commands/fillets/chain_ways.h"
#include "commands/fillets/ends_at_fillets.h"
#include "commands/new_parameters.h"
#include "commands/registry.h"
#include "commands/trim/idle_ends.h"
#include "geometry/joint_neighbours.h"
#include "nurbs/evaluate/places.h"
#include "scene/shapes/geometry.h"
#include "shapes/curves/smooth_joints.h"
#include "shapes/fillets/ring_pairs.h"
#include "shapes/sweeps/sweep.h"

namespace {

const CommandRow freeform(FreeformBlend::kNumber, kDrawsOnSurfaces, makeCommand<FreeformBlend>);
const CommandRow profiled(ProfileBlend::kNumber, kDrawsOnSurfaces, makeCommand<ProfileBlend>);

/// A curve in space has no ground to run on into.
JointOrder orderOf(int continuity, const MoMultiContact& chain) {
    return chain.anyFreeCurve() ? JointOrder::Position : static_cast<JointOrder>(continuity);
}

/// Two rings run the same way round from then on, and go by their lengths. Straight sections know nothing of what the rings lie on.
RingPair matchRings(const MoMultiContact& first, MoMultiContact& second, bool areStraight) {
    const ChainWays ways[] = {ChainWays(first), ChainWays(second)};
    const auto joint = [&](int i) {
        const MoMultiContact& chain = i ? second : first;
        Joint its = ways[i].byLength(chainAsNeighbour({chain.begin(), chain.end()}));
        if (areStraight)
            its.at = [at = std::move(its.at)](double share, JointOrder order) {
                auto ground = at(share, order);
                if (ground) ground->beyond = ground->normal = {};
                return ground;
            };
        return its;
    };
    RingPair pair = MS_pair_rings(joint(0), joint(1));
    // Nobody sees so little of a turn, but between the start of a ring and that of the blend the contact line would have a crumb.
    constexpr double kAtStart = 3e-4;
    for (double* const place : {&pair.first, &pair.second})
        if (std::abs(*place - std::round(*place)) < kAtStart) *place = 0;
    if (!pair.isOpposite) return pair;
    second.reverse();
    pair.second = pair.second > 0 ? 1 - pair.second : 0, pair.isOpposite = false;
    return pair;
}

/// Users have neither chosen parts of the lines nor let edges beside them lead sections.
bool goesFromEndToEnd(const FilletSettings& settings) {
    return !settings.isClipped && !settings.isClippedB &&
           std::ranges::none_of(std::array{settings.startFlow, settings.interiorFlow, settings.endFlow},
                                FilletSettings::isAlongEdges);
}

}  // namespace

bool MO_make_blend_plain(zq_surface& blend, CommandSurfaces kind, const Joint (&joints)[2],
                         const BlendOptions& options) {
    if (kind == CommandSurfaces::AsBuilt) return true;
    MO_make_plain(&blend, kind, {options.tolerances.gap, options.tolerances.angle});
    std::vector<JointTask> tasks;
    for (const bool atEnd : {false, true})
        if (const SurfaceEdge edge{false, atEnd}; options.orders[atEnd] > JointOrder::Position)
            tasks.push_back({edge, jointBeside(joints[atEnd], blend, edge, JointFit::Part),
                             std::min(options.orders[atEnd], JointOrder::Curvature)});
    return tasks.empty() || MO_join_sweep(blend, tasks, options.tolerances, options.mostSpans).reached;
}

template class CommandOf<FreeformBlend>;
template class CommandOf<ProfileBlend>;

template <class Kind>
int BlendOf<Kind>::validate() const {
    if (first.empty()) return -5;
    return second.empty() ? -6 : CommandOf<Kind>::validate();
}

template <class Kind>
int BlendOf<Kind>::build(const std::vector<const zq_spline*>& profiles) {
    if (settings.trim != EndTrim::None) this->leaveTrimEdges();  // profiles as well
    if (surfaces.empty()) MO_run_one_way(first);
    const MoMultiContact a(first);
    MoMultiContact b(second);
    if (!a.isComplete() || !b.isComplete()) return HasNoSurface;
    BlendOptions options;
    options.orders[0] = orderOf(settings.continuityA, a),
    options.orders[1] = orderOf(settings.continuityB, b);
    const bool isClosed = a.isClosedSmooth() && b.isClosedSmooth(),
               isStraight =
                   options.orders[0] == JointOrder::Position && options.orders[1] == JointOrder::Position;
    RingPair starts{.mayLeaveStraight = {false, false}};
    const bool areMatched = a.isClosed() && b.isClosed() && !settings.isClipped && !settings.isClippedB &&
                            ChainWays(a) && ChainWays(b);
    if (areMatched)
        starts = matchRings(a, b, isStraight);
    else
        turnLike(a, b);
    const ChainOnFaces sides[] = {ChainOnFaces(a), ChainOnFaces(b)};
    Joint joints[] = {sides[0].joint(), sides[1].joint()};
    // Where a line goes on into an arc, parameters leap, and so would the surface.
    const bool mayHaveBends = !a.isClosed() && !b.isClosed() && goesFromEndToEnd(settings) &&
                              std::ranges::any_of(joints, MS_has_bends);
    std::vector<ChainWays> ways;  // of both, where lengths count
    if (areMatched || mayHaveBends) ways.emplace_back(a), ways.emplace_back(b);
    double begins[] = {0, 0};
    std::function<double(double)> onMade[2];  // from a chain's own shares
    std::optional<JointLead> lead;
    if (areMatched || (mayHaveBends && ways[0] && ways[1])) {
        Joint even[] = {ways[0].byLength(joints[0]), ways[1].byLength(joints[1])};
        if (areMatched) {
            lead = MS_bring_together(even, starts);
        } else if (std::ranges::all_of(joints, MS_has_bends)) {
            lead = MS_bring_bends_together(even);
            if (lead) starts.mayLeaveStraight = {true, true};
        }
        std::ranges::move(even, joints);
        for (const int i : {0, 1}) {
            const double from = i ? starts.second : starts.first;
            begins[i] = ways[i].fractionAt(from);
            onMade[i] = [=, &way = ways[i], begin = begins[i]](double share) {
                const double own = share + begin, turn = own > 1 ? 1 : 0,
                             its = way.shareAt(own - turn) + turn - from;
                return lead ? lead->wayTo(its, i == 1) : its;
            };
        }
    }

    options.leavesStraight = starts.mayLeaveStraight, options.staysInWedge = staysInWedge;
    options.shapes[0] = settings.shapeA, options.shapes[1] = settings.shapeB;
    if (settings.blendsByForm && options.orders[0] == options.orders[1]) options.form = settings.formFactor;
    options.crown = settings.crownOf();
    if (isTurned) options.crown.share *= -1, options.crown.height *= -1;
    if (settings.isClipped)
        options.from[0] = std::max(0., settings.clipStart), options.to[0] = std::min(1., settings.clipEnd);
    if (settings.isClippedB) options.from[1] = settings.clipStartB, options.to[1] = settings.clipEndB;
    const auto isLed = [&](int flow) {
        return !isClosed && !areMatched && FilletSettings::isAlongEdges(flow);
    };
    for (const int i : {0, 1})
        options.leads[i] = sides[i].leads(options.from[i], options.to[i], isLed(settings.startFlow),
                                          isLed(settings.interiorFlow), isLed(settings.endFlow));
    options.tolerances = settings.tolerances.joint();
    options.mostSpans = settings.spanLimit(), options.isShownRough = true;
    options.evenSpans = settings.hasExplicitControl ? settings.evenSpans : 0;
    SurfaceBlend blend = MS_blend_joints(joints[0], joints[1], options, profiles, isClosed);
    if (!blend.surface) return HasNoSurface;
    int status = blend.isWithin(options.tolerances) && !blend.isPinched ? 0 : IsNotSmooth;

    FilletEnds ends[] = {FilletEnds(settings.tolerances), FilletEnds(settings.tolerances)};
    for (const int i : {0, 1}) {
        const auto [startsInLine, endsInLine] = MO_ends_in_line(i ? b : a);
        sides[i].addEnds(ends[i], *blend.surface, i, options.from[i], options.to[i], settings.trim,
                         {startsInLine || options.from[i] > 0, endsInLine || options.to[i] < 1}, begins[i],
                         onMade[i]);
    }
    std::vector<ZqOwned<zq_surface>> made;
    made.push_back(std::move(blend.surface));
    FilletSettings::Finished done = settings.finished(std::move(made));
    if (blend.isRough || !done.areAsAsked) status = HasTooManySpans;
    for (const auto& surface : done.surfaces)
        if (!MO_make_blend_plain(*surface, this->command()->surfaces, joints, options) && status == 0)
            status = IsNotSmooth;
    if (blend.offProfiles > options.tolerances.gap && status == 0) status = MissesProfile;
    const std::string name = done.surfaces.size() > 1 ? "_piece" : "_srf";
    this->showAll(surfaces, std::move(done.surfaces), (Kind::kName + name).c_str());
    this->gather(group, {surfaces.begin(), surfaces.end()}, Kind::kName);
    SurfaceEnds taken = ends[0].take();
    SurfaceEnds others = MO_without_doubles(taken, ends[1].take(), settings.tolerances.together);
    this->showEnds(onFirst, std::move(taken), settings.trim);
    this->showEnds(onSecond, std::move(others), settings.trim);
    const bool areCut = ends[0].cutAll() && ends[1].cutAll() &&
                        !MO_leave_uncut(onFirst, settings.tolerances) &&
                        !MO_leave_uncut(onSecond, settings.tolerances);
    return status == 0 && settings.trim == EndTrim::Surfaces && !areCut ? IsNotTrimmed : status;
}

int FreeformBlend::run() {
    const auto move = [](std::vector<Input<MoContact>>& side, double share) {
        if (side.size() != 1 || !side[0]->contact().isLine()) return;
        const MO_CmdContact& line = side[0]->contact();
        const zq_surface* surface = DAG_get_zq_surface(side[0]->node());
        if (!surface) return;
        const zq_surface::Direction& across = line.type == MO_CmdContact::AtU ? surface->u : surface->v;
        side[0] = MoContact(side[0]->instance(), line.type, std::lerp(across.start(), across.end(), share));
    };
    if (movesLines) move(first, firstLine), move(second, secondLine);
    return build({});
}

/// Moved lines stay where they are.
bool FreeformBlend::onNewParameters(Dag_node* node, const NewParameters& parameters) {
    const auto follow = [&](const std::vector<Input<MoContact>>& side, double& share) {
        const bool isOnIt = side.size() == 1 && side[0]->node() == node && side[0]->contact().isLine();
        if (!isOnIt || !parameters.isReversed(side[0]->contact().type == MO_CmdContact::AtV)) return false;
        share = 1 - share;
        return true;
    };
    const bool hasFirst = follow(first, firstLine), hasSecond = follow(second, secondLine);
    return hasFirst || hasSecond;
}

int ProfileBlend::validate() const {
    return profiles.empty() ? -4 : BlendOf::validate();
}
int ProfileBlend::run() {
    std::vector<ZqOwned<zq_spline>> drawn;
    std::vector<const zq_spline*> curves;
    for (const MoContact& profile : profiles)
        if (const zq_spline* curve = profile.xyzCurve(true)) {
            curves.push_back(drawn.emplace_back(zq_bs_copy(curve)).get());
            MC_join_pieces(*drawn.back());  // sections go by its parameters
        }
    return curves.empty() ? HasNoSurface : build(curves);
}

template struct BlendOf<FreeformBlend>;
template struct BlendOf<ProfileBlend>;
