// Sections along one rail: told in the rail's frame at their own places, and joined by the cubic through all.
#include <algorithm>
#include <cmath>
#include <memory>

#include "base/linear/matrix.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/transform.h"
#include "shapes/chains/turned_alike.h"
#include "shapes/curves/nearest_pair.h"
#include "shapes/curves/rail_ways.h"
#include "shapes/splines.h"
#include "shapes/sweeps/corner_sections.h"
#include "shapes/sweeps/held_profile.h"
#include "shapes/sweeps/profile_in_corner.h"
#include "shapes/sweeps/profile_target.h"
#include "shapes/sweeps/profile_weights.h"
#include "shapes/sweeps/room_on_side.h"
#include "shapes/sweeps/spine_sides.h"
#include "shapes/sweeps/sweep_steps.h"

using nurbs::Side;

namespace sweeping {
namespace {

/// Upright on the surface that is nearest, as the rail lies on it.
RailCorners::Frames framesOnGround(const zq_spline& rail, const std::vector<const zq_surface*>& ground,
                                   RailWay::Turns turns) {
    // Copies of the returned function share the searches and the way. The rail and the list of
    // surfaces are held by reference and have to outlive it.
    const auto searches = std::make_shared<std::vector<nurbs::SurfaceSearch>>();
    for (const zq_surface* surface : ground) searches->emplace_back(surface);
    return [&rail, &ground, searches, ways = std::make_shared<RailWay>(rail, turns)](double t, Side side) {
        double point[5], way[5];
        // At a corner the side chooses which of the two directions counts: -1 takes the one that
        // arrives, 1 the one that leaves.
        zq_eval1_0tk(t, &rail, side == Side::Left ? -1 : 1, point, way);
        nurbs::SurfacePoint best;
        best.distance = HUGE_VAL;
        size_t on = 0;
        for (size_t i = 0; i < searches->size(); ++i) {
            nurbs::SurfacePoint nearest;
            // The best distance so far goes into each search, and a hit replaces the best without
            // being compared again here.
            if ((*searches)[i].closest(point, nearest, best.distance)) best = nearest, on = i;
        }
        Vector along(way), up;
        // Without a hit the distance is still HUGE_VAL. The comparison is negated so that a
        // distance that is not a number is refused as well.
        if (!(best.distance < HUGE_VAL) || !along.normalize()) refuse(RailsNotAligned);
        zq_eval_srf_n(best.u, best.v, ground[on], up.data());
        // The surface's normal need not be square to the rail, so its part along the rail is taken
        // away. Where the normal points along the rail nothing is left of it, and the sweep is
        // refused.
        up -= along * dot(along, up);
        if (!up.normalize()) refuse(RailsNotAligned);
        return ways->eased({Point(point), along, cross(up, along), up}, t);
    };
}

/// Where a smooth rail runs along the direction, a section that stands upright to that would turn round all at once.
bool runsAlong(const zq_spline& rail, const Vector& up) {
    // Where the rail bends by more than a degree at once, its direction may well flip as seen from
    // above; such places are kept out of the test for a reversal below.
    const std::vector<double> corners = nurbs::kinks(&rail, std::cos(qxLinear::toRadians(1)));
    const int looks = 32 * rail.spans;
    constexpr double kAlong = 1e-3;  // radians
    Vector before;
    double last = rail.start();
    for (int i = 0; i <= looks; ++i) {
        const double t = std::lerp(rail.start(), rail.end(), double(i) / looks);
        double point[5], way[5];
        zq_eval1_0tk(t, &rail, i == looks ? -1 : 1, point, way);
        Vector along(way);
        if (!along.normalize()) continue;
        along -= up * dot(along, up);
        // Along has length 1 before its upright part is taken away, so what is left is the sine of
        // the angle between rail and direction. At 0.05 degrees that is 0.00087 and counts as
        // upright, at 0.1 degrees it is 0.0017 and does not.
        if (along.length() < kAlong) {
            // At an end there is still a way to which it tends.
            if (i > 0 && i < looks) return true;
            continue;
        }
        // The range reaches back to the last look that gave a direction, not just to the one
        // before, so a corner beside skipped looks is found too.
        const bool isCorner = std::ranges::any_of(corners, [&](double c) { return c >= last && c <= t; });
        // An upright place between two looks is hit by neither, but the flat direction points the
        // other way behind it, which makes the product negative.
        if (before.length() > 0 && !isCorner && dot(along, before) < 0) return true;
        before = along, last = t;
    }
    return false;
}

/// `drawnAt`: where the first profile stands.
RailCorners::Frames framesOf(const zq_spline& rail, const SweepCurves& curves, const SweepOptions& options,
                             double drawnAt, RailWay::Turns turns) {
    switch (options.mode) {
        case SweepMode::Direction: {
            Vector up = options.direction;
            up.normalize();
            if (runsAlong(rail, up)) refuse(ViewAlongRail);
            return [&rail, up, ways = std::make_shared<RailWay>(rail, turns)](double t, Side side) {
                double point[5], way[5];
                zq_eval1_0tk(t, &rail, side == Side::Left ? -1 : 1, point, way);
                Vector along(way);
                // The easing is added to a direction of length 1, and the upright part is taken
                // away after that, so that the frame stays square to the given direction whatever
                // the easing adds.
                along.normalize(), along += ways->easingAt(t), along -= up * dot(along, up);
                if (along.length() < 1e-6) {  // upright there
                    // Towards the middle is inward from either end: on a rail from 0 to 1, the
                    // start looks at 0.00005 and the end at 0.99995. The direction there stands
                    // for the one to which the rail tends.
                    const double inside = std::lerp(t, std::midpoint(rail.start(), rail.end()), 1e-4);
                    double beside[5];
                    zq_eval1_0tk(inside, &rail, 1, beside, way);
                    along = Vector(way) - up * dot(Vector(way), up);
                }
                if (!along.normalize()) refuse(ViewAlongRail);
                return RailFrame{Point(point), along, cross(up, along), up};
            };
        }
        case SweepMode::Spine:
            return framesAcrossSpine(rail, *curves.spine, turns);
        case SweepMode::Parallel: {
            // A twist, and other sizes, are seen along the rail there.
            const Vector along = directionAt(rail, drawnAt), x = along.orthogonalVector();
            // The axes are found once, where the first profile stands, and are the same at each t.
            // The origin alone follows the rail, so sections are shifted without being turned, and
            // the side makes no difference.
            return [&rail, along, x](double t, Side) {
                return RailFrame{pointAt(rail, t), along, x, cross(along, x)};
            };
        }
        case SweepMode::Ground:
            return framesOnGround(rail, curves.ground, turns);
        // SweepMode::Rail comes here too. The frames are worked out once for the whole rail and
        // shared by the copies of the function.
        default: {
            const auto frames = std::make_shared<RailFrames>(rail);
            return [frames, ways = std::make_shared<RailWay>(rail, turns)](double t, Side side) {
                return ways->eased(frames->at(t, side), t);
            };
        }
    }
}

/// Profiles as they are seen from their places.
struct SeenProfiles {
    // The lists go together by index: entry k of each belongs to profile k. Touches may be empty
    // instead, and then sections are not shifted to hold a place of theirs on the rail.
    std::vector<double> places;               ///< on the rail
    std::vector<std::vector<Vector>> points;  ///< in its frames there
    std::vector<Vector> moves;                ///< by which the rail comes to them
    std::vector<double> touches = {};         ///< their own parameters there, where these differ
};

/// How a section stands at each place of the rail.
class RailSections {
 public:
    /// `goesRound`: behind the last profile comes the first one.
    RailSections(const RailCorners& corners, const zq_spline& rail, const zq_spline& profile,
                 SeenProfiles seen, const SweepOptions& options, bool goesRound)
        : m_corners(corners),
          m_profile(profile),
          m_ways(rail),
          m_seen(std::move(seen)),
          m_shares(shares()),
          m_weights(weights(options, goesRound)) {
        // Twist and scale change a lone profile. Between several, the profiles themselves tell
        // size and turn, so the twist stays 0 and both sizes stay 1.
        const bool isAlone = m_seen.points.size() == 1;
        m_twist = isAlone ? qxLinear::toRadians(options.twist) : 0;
        // The size changes towards the end that is farther from the profile.
        if (isAlone) m_sizes[m_shares[0] > 0.5 ? 0 : 1] = options.scale;
    }

    bool swings() const { return m_weights.swings(); }
    // The corner's axes are kept and its origin is shifted, so the points of pointsAt can be laid
    // out from here.
    SectionFrame frameAt(double t) const {
        SectionFrame frame = m_corners.at(t);
        frame.origin += moveAt(t);
        return frame;
    }
    /// From the rail to where it holds the section.
    Vector moveAt(double t) const {
        // The same parts that mix the points mix the moves, so at a profile's own place the
        // section is where that profile was drawn.
        Vector move;
        for (const auto& [k, part] : partsAt(t)) move += m_seen.moves[k] * part;
        return move;
    }
    /// In that frame.
    std::vector<Vector> pointsAt(double t) const {
        // The angle is counted from the profile's own share, where it is 0. With a twist of 90
        // degrees and the profile at share 0, the section at share 0.5 is turned by 45 degrees.
        const double share = m_ways.shareAt(t), angle = m_twist * (share - m_shares[0]);
        // Dividing by the size at the profile leaves the profile itself as drawn. With scale 3 and
        // the profile at share 0.5 the sizes run from 1 to 3 and are 2 there, so sections go from
        // 0.5 of the profile to 1.5 of it.
        const double size = sizeAt(share) / sizeAt(m_shares[0]);
        const double cosine = std::cos(angle) * size, sine = std::sin(angle) * size;
        std::vector<Vector> points(m_seen.points[0].size());
        const std::vector<Part> parts = partsAt(t);
        // Control points are mixed by their index, which holds only because the profiles have been
        // put on common knots before.
        for (const auto& [k, part] : parts)
            for (size_t i = 0; i < points.size(); ++i) points[i] += m_seen.points[k][i] * part;
        // This comes before turning and scaling: both leave the origin in place, so what has been
        // put on the rail stays on it.
        if (!m_seen.touches.empty()) holdOnRail(points, parts);
        for (Vector& v : points)
            v = {v.x() * cosine - v.y() * sine, v.x() * sine + v.y() * cosine, v.z() * size};
        return points;
    }

 private:
    struct Part {
        size_t profile;
        double part;
    };
    std::vector<Part> partsAt(double t) const {
        // A lone profile counts fully everywhere, without asking the weights. Among several, those
        // that weigh nothing are left out, which spares the loops over their points.
        const size_t count = m_seen.places.size();
        if (count == 1) return {{0, 1}};
        std::vector<double> weights(count);
        m_weights.at(m_ways.shareAt(t), weights.data());
        std::vector<Part> parts;
        for (size_t k = 0; k < count; ++k)
            if (weights[k] != 0) parts.push_back({k, weights[k]});
        return parts;
    }
    /// Profiles that touch the rail in different places of theirs do so in others between them.
    void holdOnRail(std::vector<Vector>& points, const std::vector<Part>& parts) const {
        const double from = m_profile.start(), to = m_profile.end();
        double touch = 0;
        for (const auto& [k, part] : parts) touch += m_seen.touches[k] * part;
        // Touches of rings are unwound and may lie beyond the seam, so the mixed one is brought
        // back into the ring's range. From 0 to 1, halfway between 0.9 and 1.2 is 1.05, which
        // becomes 0.05.
        if (isRound(m_profile)) touch -= std::floor((touch - from) / (to - from)) * (to - from);
        // The place is looked up on the mixed points, not on one profile. Where it lies is how far
        // the section is off the rail, and all points go back by that. The clamp keeps an open
        // profile within its ends.
        const Vector off = PlaceOnSection(m_profile, std::clamp(touch, from, to))(points);
        for (Vector& point : points) point -= off;
    }
    double sizeAt(double share) const { return std::lerp(m_sizes[0], m_sizes[1], share); }
    // Called while the members are being set up: it may use m_ways and m_seen, but nothing that is
    // declared behind m_shares.
    std::vector<double> shares() const {
        std::vector<double> shares;
        for (const double place : m_seen.places) shares.push_back(m_ways.shareAt(place));
        return shares;
    }
    ProfileWeights weights(const SweepOptions& options, bool goesRound) const {
        // The rail goes on before the first profile or behind the last one if their shares are
        // more than 1e-6 away from its ends. A single profile is not treated as a closed row, as
        // there is no other one to run on into.
        ProfileWeights weights(m_shares, {.closed = goesRound && m_shares.size() > 1,
                                          .goesBefore = m_shares.front() > 1e-6,
                                          .goesBehind = m_shares.back() < 1 - 1e-6,
                                          .middle = options.middle,
                                          .staysCubic = options.isExplicit});
        weights.calm(m_seen.points);
        return weights;
    }

    // The order of these members matters. m_shares is worked out from m_ways and m_seen, and
    // m_weights from m_shares and m_seen. The corners and the profile are held by reference and
    // have to outlive the sections.
    const RailCorners& m_corners;
    const zq_spline& m_profile;  ///< all have its knots
    const RailWays m_ways;
    const SeenProfiles m_seen;
    const std::vector<double> m_shares;
    const ProfileWeights m_weights;
    double m_twist = 0, m_sizes[2] = {1, 1};  ///< at both ends of the rail; the profile's own is at least 1/2
};

/// The same profile in other sizes, measured from its start to its end.
void takeStations(SeenProfiles& seen, const std::vector<SweepStation>& stations, const zq_spline& rail) {
    if (stations.empty() || seen.points.size() != 1) return;
    // Copied, as seen is emptied below before the stations are filled in from these points. The
    // profile needs at least two of them.
    const std::vector<Vector> own = seen.points[0];
    const Vector move = seen.moves[0];
    const Vector way = own.back() - own.front(), first = own[1] - own.front();
    // The ends of a closed profile give no direction to measure its width in, so its first leg
    // does. If even that has no length in the plane, the x axis is taken.
    const bool isClosed = std::hypot(way.x(), way.y()) <= 1e-6 * first.length();
    const double x = isClosed ? first.x() : way.x(), y = isClosed ? first.y() : way.y(),
                 length = std::hypot(x, y);
    const double u = length > 0 ? x / length : 1, v = length > 0 ? y / length : 0;
    std::vector<SweepStation> sorted = stations;
    std::ranges::sort(sorted, {}, &SweepStation::at);
    // The touches go as well, and so does the place where the profile was drawn: from here on the
    // stations tell where sections stand.
    seen = {};
    for (const SweepStation& station : sorted) {
        const SectionChange turn = SectionChange::turn(qxLinear::toRadians(station.turn));
        std::vector<Vector>& points = seen.points.emplace_back();
        for (const Vector& point : own) {
            // The point is split into a part along the profile's width and one square to it; each
            // is scaled, and both are put together again before the turn. For a profile along y, u
            // is 0 and v is 1: with width 2 and height 1 the point (1, 3) has across 6 and up -1,
            // and becomes (1, 6).
            const double across = (point.x() * u + point.y() * v) * station.width;
            const double up = (point.y() * u - point.x() * v) * station.height;
            points.push_back(turn({across * u - up * v, across * v + up * u, point.z()}));
        }
        // Stations count in shares of the rail's parameter range, not of its length; those outside
        // of 0 to 1 go to the nearer end.
        seen.places.push_back(std::lerp(rail.start(), rail.end(), std::clamp(station.at, 0.0, 1.0)));
        seen.moves.push_back(move);
    }
}

// Takes the profiles through all steps of one sweep. The lists of profiles, places and contacts in
// run go together by index, so whatever drops an entry has to drop it from all three.
class AlongOne final : SweepSteps {
 public:
    AlongOne(const SweepCurves& curves, const SweepOptions& options) : SweepSteps(curves, options) {}

    // Each step rests on the ones before: places on the rail come first, then frames at these
    // places, then the profiles seen in those frames, then the sections between them, to which the
    // surface is fitted. The result is moved out at the end, so an object serves for one run.
    Swept run() {
        if (m_options.scale < 0) refuse(NoSurface);
        // An empty ground would be refused later as well, but as RailsNotAligned, since no surface
        // would be found near the rail.
        if (m_options.mode == SweepMode::Ground && m_curves.ground.empty()) refuse(NothingGiven);
        if (m_options.mode == SweepMode::Spine) checkSpine();
        zq_spline& rail = *m_rails[0];
        std::vector<Curve> profiles;
        std::vector<double> places;
        std::vector<Point> contacts;
        double reach = 0;
        bool areHeld = true;
        const bool staysApart = m_options.fit == SweepFit::Turned || m_options.fit == SweepFit::TurnedAndCut;
        for (const SweepCurves::Profile& profile : m_curves.profiles) {
            profiles.emplace_back(zq_bs_copy(profile.curve));
            const bool byMiddle = profile.isHeldByMiddle && !staysApart;
            const NearestPair nearest = byMiddle ? heldByMiddle(*profile.curve, rail)
                                                 : heldPlace(*profile.curve, rail, m_curves.reach);
            // A free profile stays where it was drawn in relation to the rail. A held one brings
            // the rail to it.
            const bool isFree =
                staysApart || (!byMiddle && surrounds(*profile.curve, nearest, m_curves.reach));
            const NearestPair pair = isFree || byMiddle ? nearest : picked(profile, rail, nearest);
            places.push_back(pair.t2);
            // One profile that is free, held by its middle or farther off than the reach is enough
            // to give up following the touches for all of them.
            areHeld &= !isFree && !byMiddle && pair.distance <= m_curves.reach;
            // For a free profile the contact is the place on the rail, for others the place on the
            // profile or its middle. The contact becomes the origin of the section, and its
            // distance from the rail becomes the move.
            contacts.emplace_back(pair.places[isFree ? 1 : 0]);
            // Control points stand in for the curve here, so the reach is the largest distance of
            // one of them from its contact, over all profiles.
            for (const Point& point : controlPoints(*profile.curve))
                reach = std::max(reach, distance(point, contacts.back()));
        }
        if (places.size() > 1) beginAt(rail, places);
        // All round a ring the last profile runs on into the first one, unless another one closes it.
        bool isClosed = false;
        if (places.size() > 1 && isRound(rail)) {
            const bool comesAgain = isEnd(places.back());
            // A last profile at the end of a ring stands where the first one does. If it is the
            // first one picked again, the ring closes; if it is another one, the ring stays open,
            // with a section of its own at each end.
            isClosed = !comesAgain || isPickedAgain(*profiles.front(), *profiles.back());
            // The repeated one would stand at the same place twice. As it is the last entry, the
            // indices of those before it still fit m_curves.profiles, on which hasLostProfile
            // relies.
            if (comesAgain && isClosed) profiles.pop_back(), places.pop_back(), contacts.pop_back();
            if (!isClosed && rail.form == ZQ_FORM_PERIODIC) zq_bs_mek(&rail, 0);
        }
        orient(rail, places);
        if (!ascends(places)) refuse(OutOfOrder);
        RailWay::Turns turns = RailWay::AsDrawn;
        RailCorners::Frames frames = framesOf(rail, m_curves, m_options, places[0], turns);
        // These corners serve to look at the profiles as they were drawn. Whether the rail may
        // turn evenly depends on what is seen there, so the final corners can't be made yet.
        const RailCorners drawn(rail, frames, {reach}, places);
        // This has to come before the common knots, as turning a profile round or moving its seam
        // changes its knots. The contacts stay valid, being points in space and not parameters.
        bringTogether(profiles, places, drawn, reach);
        putOnCommonKnots(profiles);
        const SeenProfiles before = see(profiles, places, contacts, drawn);
        if (!staysAcross(before, frames)) {
            turns = RailWay::Evenly;
            frames = framesOf(rail, m_curves, m_options, places[0], turns);
            // Frames across a spine or parallel to each other don't follow the turns of the rail,
            // so for these no bends are noted.
            const bool turnsWithRail =
                m_options.mode != SweepMode::Spine && m_options.mode != SweepMode::Parallel;
            if (turnsWithRail) m_bends = RailWay(rail, RailWay::Evenly).easingEnds();
        }
        const RailCorners corners(rail, frames, {reach, outlineOf(before)}, places, turns);

        // A section that has to be where something else is can't follow a bend beside a corner.
        bool isHeld = m_curves.target.isGiven();
        for (size_t i = 0; i < profiles.size(); ++i)
            isHeld |=
                corners.standBetween(places[i], pointsFrom(*profiles[i], contacts[i]), m_curves.tolerance);
        // Seen anew, as frames and corners may differ from those in which the profiles were first
        // looked at.
        SeenProfiles seen = see(profiles, places, contacts, corners);
        if (areHeld) seen.touches = touches(profiles, contacts);
        takeStations(seen, m_curves.stations, rail);
        // Stations may have replaced the places, so their order is checked again.
        if (!ascends(seen.places)) refuse(OutOfOrder);
        const RailSections sections(corners, rail, *profiles[0], std::move(seen), m_options,
                                    isClosed || corners.isEndless());
        if (sections.swings()) warn(HasFewSpans);
        // The target keeps references to the sections, and is declared behind them so that it goes
        // first.
        const std::unique_ptr<const ProfileTarget> target = targetFor(*profiles[0], sections, places[0]);

        const auto pointsAt = [&](double t) {
            std::vector<Vector> points = sections.pointsAt(t);
            // The target's change is worked out once for t and then applied to all points of the
            // section, after twist, size and mixing.
            if (target) std::ranges::transform(points, points.begin(), target->at(t));
            return points;
        };
        const CornerSections along(corners, *profiles[0], pointsAt,
                                   m_options.isExplicit ? 0 : m_curves.tolerance, isHeld);
        if (along.isOff(m_curves.tolerance)) warn(LeavesMode);
        const Section section = [&](double t, double* out) {
            along.at(t, out, sections.moveAt(t));
            return true;
        };
        // Corners may be endless while sections still differ at both ends, as after a twist; the
        // surface is closed only if they really meet.
        fit(along.section(), section, along.rail(),
            corners.isEndless() && comesBack(section, along.section(), rail));
        finish();
        // Checked last, because the profiles are compared with the finished surface.
        if (!areAlike(before) && hasLostProfile(places, corners.crowded(), reach)) warn(LeavesMode);
        return std::move(m_made);
    }

 private:
    /// Nothing but profiles tells how large sections are, and how they are turned.
    bool keepsProfiles() const {
        return m_options.scale == 1 && m_options.twist == 0 && m_curves.stations.empty() &&
               !m_curves.target.isGiven();
    }
    /// What sections reach over, where that is known.
    std::vector<Vector> outlineOf(const SeenProfiles& seen) const {
        // Left empty where twist, scale, stations or a target change the sections, as the profiles
        // then don't tell how far these reach.
        std::vector<Vector> outline;
        if (keepsProfiles())
            for (const std::vector<Vector>& points : seen.points)
                std::ranges::copy(points, std::back_inserter(outline));
        return outline;
    }
    bool areAlike(const SeenProfiles& seen) const {
        // Compared point by point with the first profile, which means something only on common
        // knots. Differences up to the tolerance count as none.
        return std::ranges::all_of(seen.points, [&](const std::vector<Vector>& points) {
            return std::ranges::equal(points, seen.points[0], [&](const Vector& a, const Vector& b) {
                return (a - b).length() <= m_curves.tolerance;
            });
        });
    }
    /// One of them reaches beyond what a corner leaves of its side. Where all are alike, that part is cut off as a bar's is.
    bool hasLostProfile(const std::vector<double>& places, const std::vector<double>& crowded,
                        double reach) const {
        constexpr double kSeen = 0.01;  // of its size
        // Whichever is larger decides: with a tolerance of 0.01 and a reach of 50, a profile may
        // be off by 0.5 before it counts as lost.
        const double most = std::max(2 * m_curves.tolerance, kSeen * reach);
        // Places are looked up among the crowded ones by exact equality, so they must be the very
        // numbers that the corners were given.
        for (size_t i = 0; i < places.size(); ++i)
            if (std::ranges::count(crowded, places[i]) > 0 &&
                !liesOn(*m_curves.profiles[i].curve, *m_made.surface, most))
                return true;
        return false;
    }
    /// All along, the same section stands across the rail. Others would have a crease where they turn at another speed all at once, and so
    /// would those to which the rail comes from one side and from another one.
    bool staysAcross(const SeenProfiles& seen, const RailCorners::Frames& frames) const {
        const auto isSameMove = [&](const Vector& move) {
            // Each profile may miss the rail by up to the reach, to opposite sides: with a reach
            // of 0.01, moves of 0.01 and -0.01 are 0.02 apart and still count as the same.
            return (move - seen.moves[0]).length() <= 2 * m_curves.reach;
        };
        if (!keepsProfiles() || !std::ranges::all_of(seen.moves, isSameMove)) return false;
        const auto isFlat = [&](const Vector& point) { return std::abs(point.z()) <= m_curves.tolerance; };
        if (!areAlike(seen) || !std::ranges::all_of(seen.points[0], isFlat)) return false;
        const auto isAcross = [&](double t) {
            constexpr double kAcross = 1e-3;  // radians
            // Parallel sections pass this on a straight rail, and fail it where a curved one turns
            // away from their fixed direction.
            return angle(frames(t, Side::Right).along, directionAt(*m_rails[0], t)) <= kAcross;
        };
        constexpr int kInSpan = 4;
        const int looks = kInSpan * m_rails[0]->spans;
        for (int i = 0; i < looks; ++i)
            if (!isAcross((i + 0.5) / looks)) return false;
        return true;
    }
    /// A profile that doesn't touch the rail is joined to it where it was picked.
    NearestPair picked(const SweepCurves::Profile& profile, const zq_spline& rail, NearestPair pair) const {
        // A negative value means that no place was picked. Profiles that touch keep the nearest
        // pair, and so do those of SweepMode::Rail.
        if (profile.picked < 0 || pair.distance <= m_curves.reach || m_options.mode == SweepMode::Rail)
            return pair;
        pair.t1 = std::lerp(profile.curve->start(), profile.curve->end(), profile.picked);
        const Point from = pointAt(*profile.curve, pair.t1);
        if (zq_cls_pt_bs(&rail, from.data(), &pair.t2) != 1) return pair;
        const Point to = pointAt(rail, pair.t2);
        std::copy_n(from.data(), 3, pair.places[0]), std::copy_n(to.data(), 3, pair.places[1]);
        pair.distance = distance(from, to);
        return pair;
    }
    /// Those that stay parallel later on were drawn across the rail, too, and face the way that it runs.
    void bringTogether(const std::vector<Curve>& profiles, const std::vector<double>& places,
                       const RailCorners& drawn, double reach) const {
        if (m_options.mode != SweepMode::Parallel || profiles.size() == 1)
            return runAlike(profiles, places, drawn, reach);
        const zq_spline& rail = *m_rails[0];
        // Parallel axes would show a profile that was drawn farther round a bend edge-on or from
        // behind, and its direction could be misjudged. Frames that turn with the rail show each
        // one from the front.
        const auto turning = framesOf(rail, m_curves, {.mode = SweepMode::Rail}, places[0], RailWay::AsDrawn);
        runAlike(profiles, places, RailCorners(rail, turning, {reach}, places), reach);
    }
    /// As the first one does, seen from the rail: else the surface would cross itself.
    static void runAlike(const std::vector<Curve>& profiles, const std::vector<double>& places,
                         const RailCorners& corners, double reach) {
        const auto seenFrom = [&](size_t i, double t) {
            const SectionFrame frame = corners.at(places[i]);
            const Vector v = pointAt(*profiles[i], t) - frame.origin;
            return Point(dot(v, frame.x), dot(v, frame.y), dot(v, frame.along));
        };
        // If at least one profile is open, all are compared from end to end instead.
        if (std::ranges::all_of(profiles, [](const Curve& profile) { return isRound(*profile); }))
            return beginAlike(profiles, places, corners, reach);
        constexpr int kPlaces = 4;
        for (size_t i = 1; i < profiles.size(); ++i) {
            double same = 0, opposite = 0;
            const auto at = [&](size_t k, int place) {
                return seenFrom(k,
                                std::lerp(profiles[k]->start(), profiles[k]->end(), double(place) / kPlaces));
            };
            for (int k = 0; k <= kPlaces; ++k) {
                // Five places are compared, in the same order and in the opposite one. For a line
                // from 0 to 4 and another from 4 to 0, same is 4 + 2 + 0 + 2 + 4 = 12 and opposite
                // is 0, so the second is reversed. If both are equal it stays as it is.
                same += distance(at(0, k), at(i, k));
                opposite += distance(at(0, k), at(i, kPlaces - k));
            }
            if (same > opposite) zq_bs_dir_rev(profiles[i].get());
        }
    }

    /// Closed ones may begin anywhere. They are compared as if they stood far apart on a straight rail: however they lean, it shows there
    /// which way round they run.
    static void beginAlike(const std::vector<Curve>& rings, const std::vector<double>& places,
                           const RailCorners& corners, double reach) {
        constexpr double kApart = 10;
        std::vector<qxLinear::AffineMatrix> frames(rings.size());
        std::vector<zq_spline*> seen;
        const auto move = [](zq_spline* ring, const qxLinear::AffineMatrix& by) {
            double matrix[4][4];
            by.get(matrix), zq_transform(ring, matrix);
        };
        for (size_t i = 0; i < rings.size(); ++i) {
            const SectionFrame frame = corners.at(places[i]);
            const Vector along = cross(frame.x, frame.y);  // in a corner nothing lies ahead of a section
            // Taking the ring back through this frame puts it at 10 times the reach times its
            // index: with a reach of 5, rings stand at 0, 50 and 100, too far apart to get in each
            // other's way.
            frames[i].setFrame(frame.origin - along * (kApart * reach * static_cast<double>(i)), frame.x,
                               frame.y, along);
            const auto back = frames[i].inverse();
            if (!back) refuse(RailsNotAligned);
            // The rings themselves are moved, not copies, so what is done to them in the row
            // lasts. They have to be moved back at the end.
            move(seen.emplace_back(rings[i].get()), *back);
        }
        MC_turn_alike(seen);
        std::vector<Curve> tried;
        // Whether the rings can share knots is tried on copies, so the trial leaves no trace in
        // the rings. If they can, their seams stay where they are.
        for (const zq_spline* ring : seen) zq_bs_chv_ln01(tried.emplace_back(zq_bs_copy(ring)).get());
        if (!shareKnots(tried)) MC_begin_alike(seen, RingPairs::ByLength);  // as a surface joins them then
        // The same frame that took a ring into the row brings it back to its place in space.
        for (size_t i = 0; i < rings.size(); ++i) move(seen[i], frames[i]);
    }

    static std::vector<Vector> pointsFrom(const zq_spline& profile, const Point& contact) {
        std::vector<Vector> points;
        for (const Point& point : controlPoints(profile)) points.push_back(point - contact);
        return points;
    }

    SeenProfiles see(const std::vector<Curve>& profiles, const std::vector<double>& places,
                     const std::vector<Point>& contacts, const RailCorners& corners) const {
        SeenProfiles seen{places, {}, {}};
        for (size_t i = 0; i < profiles.size(); ++i) {
            const bool railMoves = m_options.fit != SweepFit::ScaledAcross;
            // The move leads from the frame's origin to the contact. With ScaledAcross it is zero,
            // and sections stay on the rail's own origin.
            seen.moves.push_back(railMoves ? contacts[i] - corners.at(places[i]).origin : Vector());
            const auto seenThere = [&](std::vector<Vector> points) {
                return corners.seenFrom(places[i], std::move(points));
            };
            std::vector<Vector> points = pointsFrom(*profiles[i], contacts[i]);
            // In a corner a section doesn't lie flat across one direction, so the profile's points
            // are worked out by a way of their own, which is given the view from that place.
            seen.points.push_back(corners.isCorner(places[i])
                                      ? pointsInCorner(*profiles[i], std::move(points), seenThere)
                                      : seenThere(std::move(points)));
        }
        return seen;
    }

    /// Rings may touch the rail on either side of their seam. None where all do so in the same place, or where a corner lies between: the
    /// surface would have a crease where that comes by.
    static std::vector<double> touches(const std::vector<Curve>& profiles,
                                       const std::vector<Point>& contacts) {
        constexpr double kSame = 1e-9;
        const double whole = profiles[0]->end() - profiles[0]->start(), same = kSame * whole;
        std::vector<double> touches;
        for (size_t i = 0; i < profiles.size(); ++i) {
            const zq_spline& profile = *profiles[i];
            double& touch = touches.emplace_back();
            if (zq_cls_pt_bs(&profile, contacts[i].data(), &touch) != 1) return {};
            // Whole rounds are added until the touch is within half a round of the one before. In
            // a range from 0 to 1, 0.05 behind 0.95 becomes 1.05, so that the way between them
            // leads over the seam and not back round the ring.
            if (i > 0 && isRound(profile)) touch += std::round((touches[i - 1] - touch) / whole) * whole;
        }
        const auto [low, high] = std::ranges::minmax(touches);
        // A single profile ends here too, as its lowest and highest touch are the same.
        if (high - low <= same) return {};
        const auto comesBy = [&](double corner) {
            // Finds the first return of the corner above the lowest touch and asks whether it is
            // still below the highest one. With touches from 0.95 to 1.05 in a range of 1, a
            // corner at 0 returns at 1 and lies between. Corners right at either end don't count.
            return corner + std::ceil((low + same - corner) / whole) * whole < high - same;
        };
        for (const Curve& profile : profiles) {
            std::vector<double> corners = nurbs::kinks(profile.get(), std::cos(qxLinear::toRadians(1)));
            // The seam of a ring is where its ends meet, so a crease there is added to the corners
            // by hand.
            if (isRound(*profile) && !closesSmoothly(*profile)) corners.push_back(profile->start());
            if (std::ranges::any_of(corners, comesBy)) return {};
        }
        return touches;
    }

    /// Null where nothing is to be touched.
    std::unique_ptr<const ProfileTarget> targetFor(const zq_spline& profile, const RailSections& sections,
                                                   double start) const {
        const SweepTarget& target = m_curves.target;
        if (!target.isGiven()) return nullptr;
        const double u = std::lerp(profile.start(), profile.end(), std::clamp(target.place, 0.0, 1.0));
        // Both functions refer to the sections and ask them anew for each t, so the target must
        // not outlive them. The place on the profile is looked up once and copied in.
        const auto placeAt = [&sections, place = PlaceOnSection(profile, u)](double t) {
            return place(sections.pointsAt(t));
        };
        auto made = std::make_unique<const ProfileTarget>(
            target, *m_rails[0], start, [&sections](double t) { return sections.frameAt(t); }, placeAt);
        if (!made->isReached()) refuse(NoHoldWhileTurning);
        return made;
    }

    static bool comesBack(const Section& section, const zq_spline& profile, const zq_spline& rail) {
        std::vector<double> first(3 * profile.cvCount()), last(first.size());
        section(rail.start(), first.data()), section(rail.end(), last.data());
        double off = 0, size = 0;
        // Size is the largest distance of a coordinate from that of the first control point, with
        // i % 3 choosing x, y or z. The sections may differ by 1e-7 of it, and by the general
        // tolerance on top, so that a section shrunk to a point can meet itself too.
        for (size_t i = 0; i < first.size(); ++i)
            off = std::max(off, std::abs(first[i] - last[i])),
            size = std::max(size, std::abs(first[i] - first[i % 3]));
        return off <= 1e-7 * size + ZQ_tol_dist;
    }
};

}  // namespace

Swept alongOneRail(const SweepCurves& curves, const SweepOptions& options) {
    return AlongOne(curves, options).run();
}

}  // namespace sweeping
