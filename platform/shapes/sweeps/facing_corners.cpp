/*
 * Finds which corners of two rails belong together, and adds them as pairs of parameters between
 * pairs that are already known. Each gap between neighbouring pairs is handled alone: corners that
 * match in number and turn are paired in order, otherwise each may look for a partner on the other
 * rail by the plane that halves it. A separate check tells whether two whole rails have like
 * corners, wherever these are.
 */
#include "shapes/sweeps/facing_corners.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <optional>
#include <utility>

#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "shapes/sweeps/rail_way.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

// Directions (1,0,0) in and (0,1,0) out give `along` (1,1,0), the normal of the halving plane, and
// `turn` (-1,1,0), which is longer the sharper the corner is.
struct Corner {
    double t;
    Vector along, turn;  ///< the sum and the difference of its sides' directions
};
using Corners = std::array<std::vector<Corner>, 2>;

std::vector<Corner> cornersOf(const zq_spline& rail) {
    std::vector<Corner> corners;
    for (const double t : nurbs::kinks(&rail, std::cos(qxLinear::toRadians(1)))) {
        const Vector in = MC_way_beside(rail, t, nurbs::Side::Left),
                     out = MC_way_beside(rail, t, nurbs::Side::Right);
        corners.push_back({t, in + out, out - in});
    }
    return corners;
}
// True where the turns are less than 90 degrees apart, whatever their sizes. Right-angled corners
// to the left and to the right, (-1,1,0) and (-1,-1,0), give 0 and so are not alike.
bool turnsAlike(const Corner& a, const Corner& b) {
    return dot(a.turn, b.turn) > 0;
}

/// Where one rail has others, or more of them.
struct UnlikeCorners {
    // `both` has the same order as the rails, so that a rail's number picks its own ways and 1
    // minus it the other's.
    const zq_spline &first, &second;
    const RailWays (&both)[2];

    std::vector<RailPair> pair(const Corners& corners, const RailPair& from, const RailPair& to) const;
    std::optional<double> partnerOf(const Corner& corner, int rail, const std::vector<Corner>& others,
                                    const RailPair& from, const RailPair& to) const;
};

/// Where a corner of one rail is cut off on the other one, or rounded, or lacks there: the sharpest ones choose first.
std::vector<RailPair> UnlikeCorners::pair(const Corners& corners, const RailPair& from,
                                          const RailPair& to) const {
    std::vector<std::pair<const Corner*, int>> all;  // with the rail's number
    for (const int rail : {0, 1})
        for (const Corner& corner : corners[rail]) all.emplace_back(&corner, rail);
    // Equally sharp corners keep their order: the first rail's come before the second's.
    std::ranges::stable_sort(all, std::greater(), [](const auto& its) { return its.first->turn.length2(); });
    // Where two stand close together on one rail, but not on the other one, sections would leap.
    constexpr double kLeast = 0.1;  // of the way across
    // Strict on both rails, so pairs never cross or coincide: 20 apart, they need more than 2 of
    // way between them on either rail.
    const auto isBefore = [&](const RailPair& a, const RailPair& b, double width) {
        return both[0].wayTo(b.first) - both[0].wayTo(a.first) > kLeast * width &&
               both[1].wayTo(b.second) - both[1].wayTo(a.second) > kLeast * width;
    };
    // The given pairs stand at both ends while candidates are checked, so that each has neighbours
    // to keep its distance from; they are left out of the result.
    std::vector<RailPair> found{from, to};
    for (const auto& [corner, rail] : all) {
        const auto partner = partnerOf(*corner, rail, corners[1 - rail], from, to);
        if (!partner) continue;
        const RailPair pair =
            rail ? RailPair{*partner, corner->t, true} : RailPair{corner->t, *partner, true};
        const double width = distance(nurbs::pointAt(first, pair.first), nurbs::pointAt(second, pair.second));
        // `found` stays sorted by the first rail's parameter, which this search needs. Where two
        // corners choose each other, the second one's pair is refused, being no way from the
        // first.
        const auto next = std::ranges::upper_bound(found, pair.first, {}, &RailPair::first);
        if (next != found.begin() && next != found.end() && isBefore(next[-1], pair, width) &&
            isBefore(pair, *next, width))
            found.insert(next, pair);
    }
    return {found.begin() + 1, found.end() - 1};
}

/// Where the plane that halves a corner meets the other rail, if that turns alike around there, or the corner with which it does. Nothing
/// where it runs straight on: what one rail does alone is no reason for a slanting section.
std::optional<double> UnlikeCorners::partnerOf(const Corner& corner, int rail,
                                               const std::vector<Corner>& others, const RailPair& from,
                                               const RailPair& to) const {
    const zq_spline &own = rail ? second : first, &other = rail ? first : second;
    const RailWays &ownWays = both[rail], &ways = both[1 - rail];
    const auto ends = [](const RailWays& its, double a, double b) {
        return std::array{its.wayTo(a), its.wayTo(b)};
    };
    const auto [ownLow, ownHigh] =
        rail ? ends(ownWays, from.second, to.second) : ends(ownWays, from.first, to.first);
    const auto [low, high] = rail ? ends(ways, from.first, to.first) : ends(ways, from.second, to.second);
    const Point at = nurbs::pointAt(own, corner.t);
    Vector along = corner.along;
    // A rail that turns straight back has directions that sum to zero, which leaves no plane to
    // look along.
    if (!along.normalize()) return std::nullopt;

    // It can't meet the plane sooner than after as much way as it is away from it.
    double way = std::lerp(low, high, (ownWays.wayTo(corner.t) - ownLow) / (ownHigh - ownLow)), t = 0;
    constexpr int kSteps = 60;
    // Steps back by the signed distance from the plane. A straight rail at right angles to the
    // plane gets there in one step; one that runs at 60 degrees to the normal halves the distance
    // each time, 8 to 4 to 2. Leaving the range between the given pairs, or too many steps, means
    // no partner.
    for (int i = 0;; ++i) {
        t = ways.parameterAt(way);
        const double ahead = dot(nurbs::pointAt(other, t) - at, along);
        if (std::abs(ahead) <= 1e-9 * ways.length()) break;
        way -= ahead;
        if (i == kSteps || !(way > low && way < high)) return std::nullopt;
    }

    // What is cut off may be longer than the rails are apart, and may come near.
    const auto apart = [&](const RailPair& pair) {
        return distance(nurbs::pointAt(first, pair.first), nurbs::pointAt(second, pair.second));
    };
    const double width = std::max({distance(at, nurbs::pointAt(other, t)), apart(from), apart(to)});
    for (const double reach : {width / 2, width, 2 * width}) {
        // Narrow windows come first, so the nearest sufficient bend counts. The sides taken at
        // both ends face inwards, which keeps corners standing right there out of the sum.
        const double start = ways.parameterAt(std::max(way - reach, low)),
                     end = ways.parameterAt(std::min(way + reach, high));
        const Vector turned =
            MC_way_beside(other, end, nurbs::Side::Left) - MC_way_beside(other, start, nurbs::Side::Right);
        constexpr double kShare = 0.5, kAlike = 0.3;
        // A right-angled corner has a squared turn of 2 and so needs a product of at least 1. A
        // bend of 30 degrees in the same sense yields about 0.63, and the next wider window is
        // tried.
        if (dot(turned, corner.turn) < kShare * corner.turn.length2()) continue;
        const Corner* nearest = nullptr;
        // Only a corner of nearly the same turn replaces the place in the plane: for a right
        // angle, of length 1.41, the turns may differ by less than 0.42.
        for (const Corner& its : others)
            if (its.t > start && its.t < end &&
                (its.turn - corner.turn).length() < kAlike * corner.turn.length() &&
                (!nearest || std::abs(its.t - t) < std::abs(nearest->t - t)))
                nearest = &its;
        return nearest ? nearest->t : t;
    }
    return std::nullopt;
}

}  // namespace

void addFacingCorners(const zq_spline& first, const zq_spline& second, const RailWays (&ways)[2],
                      std::vector<RailPair>& pairs, bool takesUnlike) {
    const std::vector<Corner> all[] = {cornersOf(first), cornersOf(second)};
    const UnlikeCorners unlike{first, second, ways};
    // Corners at either end are left out, as the given pairs already stand there. The corners have
    // to be sorted, and `from` must come before `to`.
    const auto between = [](const std::vector<Corner>& corners, double from, double to) {
        return std::vector<Corner>(std::ranges::upper_bound(corners, from, {}, &Corner::t),
                                   std::ranges::lower_bound(corners, to, {}, &Corner::t));
    };
    // Going backwards keeps the indices of the gaps still to come valid while pairs are inserted.
    // There has to be at least one pair, since the size less 1 would wrap round.
    for (size_t i = pairs.size() - 1; i > 0; --i) {
        const Corners corners{between(all[0], pairs[i - 1].first, pairs[i].first),
                              between(all[1], pairs[i - 1].second, pairs[i].second)};
        std::vector<RailPair> found;
        // Different numbers of corners are never equal; none on both sides are, and add nothing.
        if (std::ranges::equal(corners[0], corners[1], turnsAlike)) {
            for (size_t k = 0; k < corners[0].size(); ++k)
                found.push_back({corners[0][k].t, corners[1][k].t, true});
        } else if (takesUnlike) {
            found = unlike.pair(corners, pairs[i - 1], pairs[i]);
        }
        pairs.insert(pairs.begin() + static_cast<ptrdiff_t>(i), found.begin(), found.end());
    }
}

// Order and place don't matter, only that the numbers agree and each corner of the first rail has
// one on the second that turns alike. Rails without corners give false.
bool haveSameCorners(const zq_spline& first, const zq_spline& second) {
    const auto allOf = [](const zq_spline& rail) {
        std::vector<Corner> corners = cornersOf(rail);
        const bool beginsInCorner = zq_q_bs_clsd(&rail) == 1 && MC_has_corner_at_seam(rail);
        // `along` can stay empty, because only the turns are compared here.
        if (beginsInCorner) corners.push_back({rail.start(), {}, MC_turn_at_seam(rail)});
        return corners;
    };
    const std::vector<Corner> corners = allOf(first), others = allOf(second);
    const auto isOnBoth = [&](const Corner& corner) {
        return std::ranges::any_of(others, [&](const Corner& its) { return turnsAlike(corner, its); });
    };
    return !corners.empty() && corners.size() == others.size() && std::ranges::all_of(corners, isOnBoth);
}
