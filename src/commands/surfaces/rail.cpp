/*
 * Sweeps a surface from profiles along one or two rails, then fits its edges to the surfaces that
 * those curves lie on. run() brings direction and twist up to date, draws copies of the curves as
 * their uses ask, and hands them to MO_sweep. What comes back goes through takeFacingRows and
 * meetNeighbours before it is shown. meetNeighbours turns to leaning() for edges that are to leave
 * a neighbour at an angle, and notes in `left` how the edges came out.
 */
#include "commands/surfaces/rail.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <numbers>

#include "commands/plain_surfaces.h"
#include "commands/registry.h"
#include "commands/surfaces/leaning.h"
#include "geometry/joint_neighbours.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/curves/segments.h"
#include "shapes/sweeps/facing_rows.h"
#include "shapes/sweeps/plain_profiles.h"
#include "system/user_messages.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

const CommandRow row(Rail::kNumber, kPlainCommand, makeCommand<Rail>);

SweptCurve useOf(const std::vector<SweptCurve>& uses, size_t i) {
    return i < uses.size() ? uses[i] : SweptCurve();
}

/// As it is to be swept. Null where it can't be drawn.
ZqOwned<zq_spline> drawn(const MoContact& contact, const SweptCurve& use, bool isCut) {
    const zq_spline* curve = contact.xyzCurve(true);
    if (!curve) return nullptr;
    // Without cuts only the order of the two counts: 0.8 to 0.2 becomes 1 to 0, the whole curve
    // backwards, and 0.2 to 0.8 becomes 0 to 1, a mere copy.
    const double from = isCut ? use.from : use.from > use.to, to = isCut ? use.to : 1 - from;
    if (from == 0 && to == 1) return ZqOwned<zq_spline>(zq_bs_copy(curve));
    return ZqOwned<zq_spline>(
        MC_bs_segment(MC_param_at_share(*curve, from), MC_param_at_share(*curve, to), curve));
}

/// Where it was picked, on what is drawn of it.
double pickedOn(const SweptCurve& use, bool isCut) {
    const double from = isCut ? use.from : use.from > use.to, to = isCut ? use.to : 1 - from;
    // Turns a share of the whole curve into one of the drawn piece, also backwards: with 0.8 to
    // 0.2, a pick at 0.35 gives -0.45 / -0.6 = 0.75. A pick outside the piece counts as none.
    const double share = (use.picked - from) / (to - from);
    return use.picked >= 0 && share >= 0 && share <= 1 ? share : -1;
}

/// How far an edge of the surface is from a curve at most.
double gapBeside(const zq_surface& surface, SurfaceEdge edge, const zq_spline& curve) {
    // Measured from 17 places on the edge to the curve and not the other way, so a curve that runs
    // on beyond the edge can still count as lying along it. A place that can't be found gives
    // HUGE_VAL, which no finite tolerance admits.
    const nurbs::CurveSearch search(&curve);
    const Joint line = jointOnEdge(surface, edge);
    constexpr int kPlaces = 16;
    double most = 0;
    for (int i = 0; i <= kPlaces; ++i) {
        nurbs::CurvePoint nearest;
        const auto at = line.at(static_cast<double>(i) / kPlaces, JointOrder::Position);
        if (!at || !search.closest(at->place.data(), nearest)) return HUGE_VAL;
        most = std::max(most, nearest.distance);
    }
    return most;
}

/// The surface's edge that lies on a curve.
std::optional<SurfaceEdge> edgeAlong(const zq_surface& surface, const zq_spline& curve, double tolerance) {
    // The first that fits wins, so where two edges lie on the same curve this order decides.
    for (const SurfaceEdge edge : {SurfaceEdge{false, false}, {false, true}, {true, false}, {true, true}})
        if (gapBeside(surface, edge, curve) <= tolerance) return edge;
    return std::nullopt;
}

}  // namespace

template class CommandOf<Rail>;

// -2 stands for missing or too many curves, -3 for whatever the base class finds. takeFacingRows
// counts on the limit of two rails, as it gives them rows 2 and 3.
int Rail::validate() const {
    if (profiles.empty() || rails.empty() || rails.size() > 2) return -2;
    if (mode == SweepMode::Spine && !spine) return -2;
    return CommandOf::validate() == 0 ? 0 : -3;
}

/// Also while another mode needs no direction: users may come back to it. A mirror image twists the other way.
void Rail::followGroups() {
    std::vector<Input<MoContact>> inputs = profiles;
    inputs.insert(inputs.end(), rails.begin(), rails.end());
    const auto move = groupMoves.leadByAll(direction, inputs);
    if (move && move->det3x3() < 0) twist = -twist;
}

int Rail::run() {
    // Has to come first, as it may change direction and twist, which go into the sweep's options
    // further down.
    followGroups();
    // Owns the drawn curves while `sweep` holds bare pointers to them, so it has to outlive the
    // call of MO_sweep.
    std::vector<ZqOwned<zq_spline>> curves;
    const auto isSmooth = [](const SweptCurve& use) { return use.order > JointOrder::Position; };
    // What changes beside a neighbour goes by the surface's degree, and that one shouldn't have been raised for nothing.
    const bool isLowered = !isExplicit && (std::ranges::any_of(profileUses, isSmooth) ||
                                           std::ranges::any_of(railUses, isSmooth));
    const auto draw = [&](const MoContact& contact, const SweptCurve& use, bool cuts) {
        zq_spline* curve = curves.emplace_back(drawn(contact, use, cuts)).get();
        if (curve && isLowered && use.shape != SweptCurve::Kept) sweeping::lowerDegree(*curve);
        return curve;
    };
    SweepCurves sweep{.tolerance = tolerances.gap, .reach = std::max(tolerances.gap, tolerances.crossing)};
    for (size_t i = 0; i < profiles.size(); ++i) {
        const SweptCurve use = useOf(profileUses, i);
        // A lone one meets two rails as a whole.
        const bool staysWhole = profiles.size() == 1 && rails.size() == 2, cuts = isCut && !staysWhole;
        SweepCurves::Profile& profile = sweep.profiles.emplace_back(draw(*profiles[i], use, cuts));
        profile.isRebuilt = use.shape != SweptCurve::Kept,
        profile.isThinned = use.shape == SweptCurve::Rebuilt;
        profile.picked = pickedOn(use, cuts);
        profile.isHeldByMiddle = use.isHeldByMiddle;
        if (!isCut || !staysWhole) continue;
        // This profile was drawn whole but already turned round, so its shares count from the
        // other end: 0.8 to 0.2 becomes 0.2 to 0.8.
        const bool isTurned = use.from > use.to;
        profile.from = isTurned ? 1 - use.from : use.from, profile.to = isTurned ? 1 - use.to : use.to;
    }
    for (size_t i = 0; i < rails.size(); ++i) {
        const SweptCurve use = useOf(railUses, i);
        sweep.rails.push_back(draw(*rails[i], use, isCut));
        sweep.pickedRail[i] = pickedOn(use, isCut);
        sweep.rebuildsRail[i] = use.shape == SweptCurve::Rebuilt && !isExplicit;
    }
    // The spine gets a plain use: it goes in whole and forwards, with its degree lowered where
    // isLowered holds.
    if (mode == SweepMode::Spine && spine) sweep.spine = draw(**spine, {}, false);
    if (mode == SweepMode::Direction && direction.length() == 0) {
        api_prompt_printf("Rail: View vector is zero.  Cannot construct surface.");
        return -1;
    }

    // A copy, so that a maxSpans of 0, which stands for the tolerances' own limit, stays 0 in the
    // command.
    SweepOptions options = *this;
    if (options.maxSpans == 0) options.maxSpans = tolerances.mostSpans;
    Swept made = MO_sweep(sweep, options);
    // Kept and printed whether or not there is a surface; a message alone doesn't fail the run.
    message = static_cast<int32_t>(made.message.number);
    if (message) api_prompt_printf("%s", MO_construction_text(made.message.number));
    if (!made.surface) return -1;
    // Facing rows come before the neighbours, so that `left` is measured on the surface as it is
    // shown.
    takeFacingRows(*made.surface);
    meetNeighbours(*made.surface);
    return show(surface, made.surface.release(), "rail_surf") ? 0 : -1;
}

void Rail::takeFacingRows(zq_surface& made) const {
    FacingRows how{.middle = profiles.size() > 1 ? middle : 0.5, .hasOneProfile = profiles.size() == 1};
    how.rows[0] = useOf(profileUses, 0).facingRows;
    // Rows 0 and 1 belong to the first and the last profile. Of three profiles, the one between
    // them isn't asked.
    if (profiles.size() > 1) how.rows[1] = useOf(profileUses, profiles.size() - 1).facingRows;
    for (size_t i = 0; i < rails.size(); ++i) how.rows[2 + i] = useOf(railUses, i).facingRows;
    if (std::ranges::any_of(how.rows, [](int rows) { return rows > 0; })) MO_take_facing_rows(made, how);
}

// Replaces running on into the neighbour by leaving it at an angle. It finds on which side of the
// edge the surface lies, sets one angle for each end of the edge, given or measured, and builds a
// new joint from these and the old one.
Joint Rail::leaning(Joint joint, const MoContact& contact, const SweptCurve& use, const zq_surface& made,
                    SurfaceEdge edge) const {
    const GroundSide side{turnedGrounds.has(contact.node()), contact.instance().isMirrored()};
    // What the surface does at a place of its edge: where it is, the edge's way, and the way off it.
    struct Leaving {
        Point place;
        Vector along, off;
    };
    // Shared, since the lambdas hold it by value and the one handed to MO_leaning_joint may be
    // called after this method has ended.
    const std::shared_ptr<const zq_surface> swept(zq_copy(&made),
                                                  ZqDelete());  // it changes while it is brought there
    const auto leavingAt = [swept, edge](double share) {
        const auto& u = swept->u;
        const auto& v = swept->v;
        Leaving there;
        double P[4], su[4], sv[4];
        const double across = edge.atEnd ? 1 : 0;
        // With constantV the share runs along u and v stays at one end: for u from 0 to 4 and v
        // from 0 to 2, a share of 0.25 at the end edge is u = 1, v = 2.
        zq_eval2_1(std::lerp(u.start(), u.end(), edge.constantV ? share : across),
                   std::lerp(v.start(), v.end(), edge.constantV ? across : share), swept.get(), P, su, sv);
        there.place = Point(P);
        there.along = Vector(edge.constantV ? su : sv), there.off = Vector(edge.constantV ? sv : su);
        // At the end of a parameter its derivative points out of the surface; turned round, `off`
        // leads into it at either edge.
        if (edge.atEnd) there.off = -there.off;
        there.along.normalize();
        return there;
    };
    // To the right of the edge, seen along this way, lies the surface.
    const auto ground = joint.at(0.5, JointOrder::Tangent);
    if (!ground) return joint;
    const Leaving middle = leavingAt(0.5);
    // One look at the middle decides for the whole edge; where it is true, the edge's way is
    // reversed below.
    const bool isLeft = dot(side.outwards(middle.along, side.normal(ground->normal)), middle.off) < 0;

    // Users count angles towards the normals as positive, the joint as negative: 30 goes in as
    // -30.
    EdgeAngles angles{-use.startAngle, -use.endAngle};
    const zq_spline* curve = contact.xyzCurve(true);
    double start[4], end[4];
    zq_eval_bs_0(curve->start(), curve, start), zq_eval_bs_0(curve->end(), curve, end);
    const Point first = leavingAt(0).place;
    // The angles belong to the curve's start and end, but the edge may run the other way: 10 and
    // 40 are then used as -40 and -10.
    if (distance(first, Point(end)) < distance(first, Point(start))) std::swap(angles[0], angles[1]);
    for (const int i : {0, 1}) {
        const auto there =
            use.angles == SweptCurve::Measured ? joint.at(i, JointOrder::Tangent) : std::nullopt;
        if (!there) continue;
        const Leaving leaving = leavingAt(i);
        const Vector normal = side.normal(there->normal),
                     out = side.outwards(isLeft ? -leaving.along : leaving.along, normal);
        // The same sign as above: a surface that leaves halfway between `out` and the normal gets
        // -45. The length of `off` cancels out.
        angles[i] = qxLinear::toDegrees(std::atan2(-dot(leaving.off, normal), dot(leaving.off, out)));
    }
    const auto along = [leavingAt, isLeft](double share) {
        return std::optional(leavingAt(share).along * (isLeft ? -1 : 1));
    };
    return MO_leaning_joint(std::move(joint), along, side, angles);
}

// Matches the curves to edges of the surface, joins those edges that are asked to run on, and
// measures the outcome afterwards. `places` tells for each entry of `edges` which entry of `left`
// it belongs to, so both must be filled in step.
void Rail::meetNeighbours(zq_surface& made) {
    std::vector<JointTask> edges;  // all that lie on surfaces, those first that are to run on into them
    std::vector<size_t> places;
    size_t asked = 0;
    struct FreeEdge {
        size_t place;
        SurfaceEdge edge;
        const zq_spline* curve;
    };
    std::vector<FreeEdge> freeEdges;  // those beside them may bend these away from their curves
    left.clear();
    const auto add = [&](const MoContact& contact, const SweptCurve& use) {
        left.emplace_back();
        const zq_spline* curve = contact.xyzCurve(true);
        // Ten times the gap, so that an edge which came only roughly onto its curve is still
        // found: 0.1 for a gap of 0.01.
        const auto edge = curve ? edgeAlong(made, *curve, 10 * tolerances.gap) : std::nullopt;
        if (!contact.isOnSurface()) {
            if (edge) freeEdges.push_back({left.size() - 1, *edge, curve});
            return;
        }
        const bool isAsked = use.order > JointOrder::Position;
        // An edge that was asked for counts as missed until it is measured, and stays so where no
        // edge or neighbour is found.
        left.back().isReached = !isAsked;
        Joint beside = edge ? jointBeside(contactAsNeighbour(contact), made, *edge) : Joint();
        if (!beside) return;
        JointOrder order = use.order;
        if (isAsked && use.angles != SweptCurve::Smooth) {
            beside = leaning(std::move(beside), contact, use, made, *edge);
            order = JointOrder::Tangent;  // no curvature goes on round an edge
        }
        // Asked ones go behind the earlier asked ones, the rest to the end: a plain profile
        // followed by two asked rails gives rail, rail, profile. The join below relies on that, as
        // it takes the first `asked` entries.
        const auto at = isAsked ? static_cast<ptrdiff_t>(asked++) : std::ssize(edges);
        edges.insert(edges.begin() + at, {*edge, std::move(beside), order});
        places.insert(places.begin() + at, left.size() - 1);
    };
    for (size_t i = 0; i < profiles.size(); ++i) add(*profiles[i], useOf(profileUses, i));
    for (size_t i = 0; i < rails.size(); ++i) add(*rails[i], useOf(railUses, i));

    JointDeviation wanted = tolerances.joint();
    wanted.gap = std::min(tolerances.apart, wanted.gap);
    // At least as many as the surface already has, or the limit would be broken before the join
    // begins.
    const int mostSpans = std::max({tolerances.mostSpans, made.u.spans, made.v.spans});
    JointAlignment joined;
    joined.reached = true;
    if (asked > 0) joined = MO_join_sweep(made, std::span(edges).first(asked), wanted, mostSpans);
    const bool isPlain = command()->surfaces != CommandSurfaces::AsBuilt;
    MO_make_plain(&made, command()->surfaces,
                  {tolerances.gap, asked > 0 ? tolerances.angle : std::numbers::pi});
    for (size_t i = 0; i < edges.size(); ++i) {
        const JointOrder order = edges[i].order;
        // The join's own figures hold only while the surface stays as it was built; after a
        // conversion, and for edges that weren't joined, it is measured anew.
        const JointDeviation off = i < joined.each.size() && !isPlain
                                       ? joined.each[i]
                                       : measureJoint(made, edges[i].edge, edges[i].joint);
        const bool isReached = off.gap <= wanted.gap &&
                               (order < JointOrder::Tangent || off.angle <= wanted.angle) &&
                               (order < JointOrder::Curvature || off.curvature <= wanted.curvature);
        left[places[i]] = {off.gap, off.angle, off.curvature, isReached};
    }
    // Only now, since joining the other edges may have moved these.
    for (const auto& [place, edge, curve] : freeEdges) left[place].gap = gapBeside(made, edge, *curve);
    constexpr uint32_t kNotReached = 227, kNotWithSpans = 49;
    if (!joined.reached)
        api_prompt_printf("%s", MO_construction_text(joined.lacksSpans ? kNotWithSpans : kNotReached));
}

bool Rail::copySettings(const BaseCommand& from) {
    const Rail& other = static_cast<const Rail&>(from);
    // Four profiles and seven are of one kind, two and three are not.
    const auto kind = [](const Rail& rail) { return std::min<size_t>(rail.profiles.size(), 3); };
    if (other.rails.size() != rails.size() || kind(other) != kind(*this) || !other.spine != !spine)
        return false;
    return CommandOf::copySettings(from);
}
