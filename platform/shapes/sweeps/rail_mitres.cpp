/*
 * Works out which way, and how far, a height of 1 leads in sections between two rails that turn
 * corners together, and how wide such sections count. The constructor gathers sharp and round
 * corners first and then cuts the rest of the rails into stretches between them; without stretches
 * there is nothing to ask. A caller gets a Place for a section from placeAt and hands it to
 * heightAt or widthAt. Inside a round corner heights mix turning and leaning, while in a stretch
 * they stand upright and slide towards the corners at its ends. Both agree where they meet, as
 * slideAt serves either side.
 */
#include "shapes/sweeps/rail_mitres.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/curves/bends.h"

using nurbs::Side;
using qxLinear::Point, qxLinear::Vector;

namespace {

// Share 0 gives the first rail's way and 1 the second's. The mix is shorter than 1 where the ways
// differ, hence the normalizing.
Vector between(const Vector (&ways)[2], double share) {
    Vector way = ways[0] * (1 - share) + ways[1] * share;
    way.normalize();
    return way;
}

}  // namespace

// The order matters: findCorners sorts the corners, the seam comes behind them, and uprightPlaces
// then measures its room from all of these. An early return leaves m_stretches empty, which is
// what areThere reports.
RailMitres::RailMitres(const zq_spline& first, const zq_spline& second, std::span<const RailWay> ways,
                       const RailPairs& partners, const std::vector<double>& profiles,
                       const std::array<double, 2>& heights, Profile keeps)
    : m_first(first),
      m_second(second),
      m_ways(ways),
      m_partners(partners),
      m_heights(heights),
      m_keeps(keeps) {
    if (!findCorners()) return;
    const RailPair start{first.start(), second.start()}, end{first.end(), second.end()};
    const bool areRings = zq_q_bs_clsd(&first) == 1 && zq_q_bs_clsd(&second) == 1;
    const size_t inside = m_corners.size();
    // From the end to the start, the first parameter goes down, so isRound is false and the seam
    // counts as sharp. Its ways are read left of the end and right of the start.
    if (areRings && (inside > 0 || MC_has_corner_at_seam(first))) m_corners.push_back(cornerOf(end, start));
    // Open rails without corners still get one stretch if an end leans.
    if (m_corners.empty() && (areRings || !(endsInMitre(start) || endsInMitre(end)))) return;

    // There is one stretch more than corners inside. With two of them in a ring, the seam has
    // index 2, and the stretches' corners are {2, 0}, {0, 1} and {1, 2}. In open rails the outer
    // ones are -1.
    const int last = static_cast<int>(inside), seam = areRings ? last : -1;
    const std::vector<RailPair> upright = uprightPlaces(profiles);
    for (int i = 0; i <= last; ++i) {
        const RailPair &from = i == 0 ? start : m_corners[static_cast<size_t>(i) - 1].to,
                       &to = i == last ? end : m_corners[static_cast<size_t>(i)].from;
        // Partners are rounded.
        constexpr double kSame = 1e-6;
        const auto next = std::ranges::upper_bound(upright, from.first + kSame, {}, &RailPair::first),
                   before = std::ranges::lower_bound(upright, to.first - kSame, {}, &RailPair::first);
        // With upright places at 3 and 7 in a stretch from 0 to 10, heights slide from 0 to 3 and
        // from 7 to 10. With none strictly inside, each end's slide fades out only at the opposite
        // end.
        const bool standsBetween = next < before;
        m_stretches.push_back({from,
                               to,
                               {i == 0 ? seam : i - 1, i == last ? seam : i},
                               {standsBetween ? *next : to, standsBetween ? before[-1] : from}});
    }
}

// The side decides which way counts at a kink. Easing is added before normalizing, so it bends the
// way without changing its length. m_ways needs an entry for each rail.
Vector RailMitres::wayOn(int rail, double t, Side side) const {
    Vector way = MC_way_beside(rail ? m_second : m_first, t, side) + m_ways[rail].easingAt(t);
    way.normalize();
    return way;
}

/// One that is round comes between its places, a sharp one before the first and behind the second.
RailMitres::Corner RailMitres::cornerOf(const RailPair& from, const RailPair& to) const {
    const bool isRound = to.first > from.first;
    // Ways of a round corner are read just inside of it, those of a sharp one just outside, where
    // the rails arrive and leave.
    const Side in = isRound ? Side::Right : Side::Left, out = isRound ? Side::Left : Side::Right;
    const auto across = [&](const RailPair& at) {
        return nurbs::pointAt(m_second, at.second) - nurbs::pointAt(m_first, at.first);
    };
    Corner corner{from,
                  to,
                  {across(from), across(to)},
                  {wayOn(0, from.first, in), wayOn(1, from.second, in)},
                  {wayOn(0, to.first, out), wayOn(1, to.second, out)}};
    // A sharp corner keeps a turning of 0 and no axis; leanAt halves it by its ways instead.
    if (!isRound) return corner;
    // Its middle may be a sharp corner on one rail.
    Vector middle;
    const double middles[] = {std::midpoint(from.first, to.first), std::midpoint(from.second, to.second)};
    for (const int rail : {0, 1})
        for (const Side side : {Side::Left, Side::Right}) middle += wayOn(rail, middles[rail], side);
    // Going by the middle keeps an axis even for a half turn. With ways x, y and -x, both products
    // point along z, whereas x and -x alone would give nothing. The cross product of this axis and
    // a way points to the inside of the bend.
    corner.axis = cross(between(corner.before, 0.5), middle) + cross(middle, between(corner.behind, 0.5));
    corner.axis.normalize();
    return corner;
}

/// Leaning takes an inner rail and an outer one. Where one runs ahead of the other instead, what leans would swing out on its way round, or lie
/// down.
bool RailMitres::mayLean(const Corner& round) const {
    constexpr double kSeen = 0.02,
                     kMost = 2;  // radians, and times as high as at the ends: steep frames get lower
    double least = HUGE_VAL, most = 0;
    for (const bool isBehind : {false, true}) {
        const Vector& across = round.across[isBehind];
        const Vector(&ways)[2] = isBehind ? round.behind : round.before;
        // How far the second rail lies to the side, in the plane of the bend. Next to nothing
        // means that it lies above or ahead, and leaningHeight would divide by almost 0.
        const double aside = dot(across, cross(round.axis, between(ways, 0.5)));
        if (!(std::abs(aside) > kSeen * across.length())) return false;
        const double height = upright(across, ways, 0.5).length();
        least = std::min(least, height), most = std::max(most, height);
    }
    return std::ranges::all_of(std::array{0.25, 0.5, 0.75}, [&](double share) {
        const double t = std::lerp(round.from.first, round.to.first, share), second = m_partners.secondAt(t);
        const Vector across = nurbs::pointAt(m_second, second) - nurbs::pointAt(m_first, t),
                     ways[] = {wayOn(0, t, Side::Right), wayOn(1, second, Side::Right)};
        Vector up = upright(across, ways, 0.5);
        up.normalize();
        // Only the upright part counts, so a height that swings along the way or tips over comes
        // out low or negative and fails. If the ends have heights 3 and 4, from 1.5 to 8 is
        // allowed.
        const double height = dot(leaningHeight(round, across, aheadIn(round, {t, second}), 0.5), up);
        return height >= least / kMost && height <= most * kMost;
    });
}

/// Inside of a bend without room for it, what turns would fold: the rest leans.
double RailMitres::turningIn(const Corner& round) const {
    constexpr double kMost = 0.5;  // of the radius
    double radius = HUGE_VAL, inside = 0;
    for (const int rail : {0, 1}) {
        const zq_spline& its = rail ? m_second : m_first;
        const double RailPair::*const place = rail ? &RailPair::second : &RailPair::first;
        const double chord =
            distance(nurbs::pointAt(its, round.from.*place), nurbs::pointAt(its, round.to.*place));
        // On an arc, the chord and the difference of the unit ways both grow with the sine of half
        // the angle, so their quotient is the radius. For a quarter circle, 7.07 / 1.41 gives 5.
        // The tighter rail counts.
        radius = std::min(radius, chord / (round.behind[rail] - round.before[rail]).length());
    }
    for (const bool isBehind : {false, true}) {
        const Vector(&ways)[2] = isBehind ? round.behind : round.before;
        const double in =
            dot(upright(round.across[isBehind], ways, 0.5), cross(round.axis, between(ways, 0.5)));
        // The lowest height may be negative and then reaches inside where a positive one leads
        // outside, so both are tried.
        for (const double height : m_heights) inside = std::max(inside, height * in);
    }
    // With a radius of 5, heights may turn up to 2.5 inwards. If they reach 4, turning is 2.5 / 4
    // = 0.625, and the other 0.375 leans.
    return inside > kMost * radius ? kMost * radius / inside : 1;
}

/// False where one rail turns alone: heights would leap there.
bool RailMitres::findCorners() {
    const auto corners = m_partners.sharedCorners();
    if (!corners) return false;
    for (const RailPair& at : *corners) m_corners.push_back(cornerOf(at, at));
    // What passes bends evenly stands upright in them.
    if (m_partners.goByBends())
        for (const FacingRounds& round : m_partners.rounds()) {
            Corner corner = cornerOf(round.from, round.to);
            // An uneven corner that may lean keeps a turning of 0 and leans altogether; an even
            // one that may not lean turns altogether. One that does neither is dropped, and its
            // part of the rails falls to a stretch.
            const bool leans = mayLean(corner),
                       isEven = round.uneven < 0 && (leans || m_keeps != Profile::Size);
            if (isEven) corner.turning = leans ? turningIn(corner) : 1;
            if (leans || isEven) m_corners.push_back(corner);
        }
    // The stretches and the search in placeAt rely on this order.
    std::ranges::sort(m_corners, {}, [](const Corner& its) { return its.from.first; });
    return true;
}

/// Rails that run side by side begin or end in a section that leans, as one side of a frame does.
bool RailMitres::endsInMitre(const RailPair& end) const {
    constexpr double kSeen = 0.02;  // radians
    const Corner here = cornerOf(end, end);
    // Nothing lies before the start, so the ways behind it count there, and those before it at the
    // end.
    const Vector(&ways)[2] = end.first > m_first.start() ? here.before : here.behind;
    Vector across = here.across[0];
    // The across vector is normalized in passing, so the dot product in the last condition is the
    // sine of the lean. A section at 45 degrees gives 0.71.
    return across.length() > ZQ_tol_dist && across.normalize() && (ways[1] - ways[0]).length() < kSeen &&
           std::abs(dot(across, between(ways, 0.5))) > kSeen;
}

/// Without room for it, what was drawn close to a corner slides as well.
std::vector<RailPair> RailMitres::uprightPlaces(const std::vector<double>& profiles) const {
    std::vector<RailPair> places;
    for (const CurveBend& bend : MC_bends_along(m_first))
        places.push_back({bend.t, m_partners.secondAt(bend.t)});
    for (const CurveBend& bend : MC_bends_along(m_second))
        if (const auto first = m_partners.firstAt(bend.t)) places.push_back({*first, bend.t});
    const auto apart = [this](const RailPair& a, const RailPair& b) {
        return std::min(distance(nurbs::pointAt(m_first, a.first), nurbs::pointAt(m_first, b.first)),
                        distance(nurbs::pointAt(m_second, a.second), nurbs::pointAt(m_second, b.second)));
    };
    for (const double first : profiles) {
        const RailPair place{first, m_partners.secondAt(first)};
        const auto hasRoom = [&](const Corner& its) {
            // The nearer rail decides. Where the rails are 2 apart at a corner, a profile only 1.5
            // away from it doesn't hold heights upright.
            return std::min(apart(place, its.from), apart(place, its.to)) > its.across[0].length();
        };
        if (std::ranges::all_of(m_corners, hasRoom)) places.push_back(place);
    }
    // The constructor searches these by halves.
    std::ranges::sort(places, {}, &RailPair::first);
    return places;
}

RailMitres::Place RailMitres::placeAt(double t, double second, const Vector& x, double width) const {
    // There has to be a stretch, otherwise this wraps around. The count also leaves out a seam
    // corner, which stands last though it begins at the end.
    const size_t inside = m_stretches.size() - 1;
    const auto next =
        std::partition_point(m_corners.begin(), m_corners.begin() + static_cast<ptrdiff_t>(inside),
                             [t](const Corner& its) { return its.from.first <= t; });
    // Where a round corner ends, the next stretch takes over, except at the end of the rail, which
    // stays in the corner. A sharp one ends where it begins and isn't chosen for places behind it.
    const Corner* const round =
        next != m_corners.begin() && (t < next[-1].to.first || next[-1].to.first == m_first.end()) ? &next[-1]
                                                                                                   : nullptr;
    const Stretch& here = m_stretches[static_cast<size_t>(next - m_corners.begin())];
    // Partners are rounded: beside a corner, one may lie behind it already.
    const RailPair &from = round ? round->from : here.from, &to = round ? round->to : here.to;
    const auto wayBetween = [this](int rail, double place, double low, double high) {
        return wayOn(rail, std::clamp(place, low, high), place >= high ? Side::Left : Side::Right);
    };
    // To a sharp corner sections slide little by little: behind an arc they would have a crease.
    const RailPair at{t, second};
    const auto shareOf = [&](int corner, const RailPair& end, const RailPair& upright) {
        const double share = m_partners.shareBetween(upright, end, at);
        // Squared, the share leaves the upright place without a leap in slope: halfway to a sharp
        // corner it is 0.25.
        return corner >= 0 && m_corners[static_cast<size_t>(corner)].isRound() ? share : share * share;
    };
    Place place{round,
                &here,
                {},
                x * width,
                m_keeps == Profile::Shape ? x * width : x,
                {wayBetween(0, t, from.first, to.first), wayBetween(1, second, from.second, to.second)}};
    if (round) {
        place.shares[0] = aheadIn(*round, at);
    } else {
        place.shares[0] = shareOf(here.corners[0], here.from, here.upright[0]);
        place.shares[1] = shareOf(here.corners[1], here.to, here.upright[1]);
    }
    return place;
}

/// As long as the rails are apart, seen along their way, or 1.
Vector RailMitres::upright(const Vector& across, const Vector (&ways)[2], double share) const {
    Vector up = cross(across, between(ways, share));
    up.normalize();
    // The length is taken at the middle way for any share, so one section has one scale. For rails
    // (3, 4, 0) apart with ways along y, that is 3 and not 5.
    return m_keeps == Profile::Shape ? up * cross(across, between(ways, 0.5)).length() : up;
}

/// At an end of a round corner, heights stand in the plane in which the section leans.
double RailMitres::slideAt(const Corner& round, bool isBehind, double across) const {
    const Vector(&ways)[2] = isBehind ? round.behind : round.before;
    const Vector plane = cross(round.across[isBehind], round.axis);
    const double ahead = dot(between(ways, across), plane);
    // Solves for the step along the way that brings the upright height into the plane of section
    // and axis. A way that lies in this plane can't do so, and gets no slide.
    return std::abs(ahead) > ZQ_tol_dist ? -dot(upright(round.across[isBehind], ways, across), plane) / ahead
                                         : 0;
}

RailMitres::Lean RailMitres::leanAt(int corner, bool isBehind, double across) const {
    if (corner < 0) return {};
    const Corner& its = m_corners[static_cast<size_t>(corner)];
    // Only the leaning part slides, as in heightAt inside the corner, so both sides of its end
    // agree.
    if (its.isRound()) return {slideAt(its, isBehind, across) * (1 - its.turning), {}};
    const Vector ups[] = {upright(its.across[0], its.before, across),
                          upright(its.across[1], its.behind, across)},
                 ways[] = {between(its.before, across), between(its.behind, across)},
                 through = ways[0] + ways[1];
    // The plane that halves the corner stands upright to the sum of both ways. With ways x and y
    // and heights y and -x, the slides are -1 and 1, and both sides meet in (-1, 1, 0). Rails that
    // turn straight back have no such plane and don't slide.
    double along[2];
    Vector met[2];
    for (const int k : {0, 1}) {
        const double ahead = dot(ways[k], through);
        along[k] = ahead > ZQ_tol_dist ? -dot(ups[k], through) / ahead : 0;
        met[k] = ups[k] + ways[k] * along[k];
    }
    // Each side takes half of what still parts them, so both reach the mean at the corner.
    return {along[isBehind], (met[!isBehind] - met[isBehind]) / 2};
}

double RailMitres::aheadIn(const Corner& round, const RailPair& at) const {
    const double share = m_partners.shareBetween(round.from, round.to, at);
    // A share of 0.25 becomes 0.156, and 0.5 stays.
    return share * share * (3 - 2 * share);
}

/// It stays in the plane of the section and the axis, as one that leads straight up from a rail does all round.
Vector RailMitres::leaningHeight(const Corner& round, const Vector& here, double ahead, double across) const {
    const double shares[] = {1 - ahead, ahead};
    Vector height;
    for (const bool k : {false, true}) {
        const Vector &span = round.across[k], way = between(k ? round.behind : round.before, across),
                     side = cross(round.axis, way),
                     end = upright(span, k ? round.behind : round.before, across) +
                           way * slideAt(round, k, across);
        // Splits an end's height into a part along the section and one along the axis. An end (1,
        // 0, 3) over a span (2, 0, 0), with the axis z, is half the span and 3 up; over (0, 4, 0)
        // it becomes (0, 2, 3).
        const double along = dot(end, side) / dot(span, side);
        height += (round.axis * dot(end - span * along, round.axis) + here * along) * shares[k];
    }
    return height;
}

/// Upright on what lies between the rails, and as high as at the ends. Where that leans as much behind the corner as before it, as round a level
/// frame, so do heights all the way.
Vector RailMitres::turnedHeight(const Corner& round, const Place& place, double across) const {
    const auto leanOf = [&](const Vector& height, const Vector(&ways)[2]) {
        return std::atan2(dot(height, cross(round.axis, between(ways, across))), dot(height, round.axis));
    };
    const Vector ends[] = {upright(round.across[0], round.before, across),
                           upright(round.across[1], round.behind, across)};
    Vector up = upright(place.span, place.ways, across);
    up.normalize();
    // Leans are angles from the axis towards the inside of the bend. The remainder takes the
    // shorter way round. If both ends lean alike, level is 1 and the lean is held; at a change of
    // 45 degrees it is 0, and heights just stand upright.
    const double ahead = place.shares[0], from = leanOf(ends[0], round.before),
                 change = std::remainder(leanOf(ends[1], round.behind) - from, 2 * M_PI),
                 level = std::max(0., std::cos(2 * change)),
                 turn = std::remainder(from + change * ahead - leanOf(up, place.ways), 2 * M_PI) * level;
    return (up * std::cos(turn) + cross(up, between(place.ways, across)) * std::sin(turn)) *
           std::lerp(ends[0].length(), ends[1].length(), ahead);
}

Vector RailMitres::heightAt(const Place& place, double across) const {
    if (place.round) {
        const double turning = place.round->turning;
        Vector height;
        if (turning > 0) height += turnedHeight(*place.round, place, across) * turning;
        if (turning < 1)
            height += leaningHeight(*place.round, place.span, place.shares[0], across) * (1 - turning);
        return height;
    }
    // The stretch lies behind its first corner and before its second one, hence true and false.
    const Lean start = leanAt(place.stretch->corners[0], true, across),
               end = leanAt(place.stretch->corners[1], false, across);
    const Vector way = between(place.ways, across);
    const auto& [atStart, atEnd] = place.shares;
    // Without slides only the step along the way is left out; what both sides of a corner differ
    // by is still evened out.
    const double slide = place.slides ? start.along * atStart + end.along * atEnd : 0;
    return upright(place.across, place.ways, across) + way * slide + start.rest * atStart + end.rest * atEnd;
}

bool RailMitres::leaveCreases() const {
    constexpr double kSeen = 0.002, kBeside = 1e-4;  // radians, and a share of the corner
    const double most = std::max(m_heights[1], -m_heights[0]);
    const auto heightOn = [&](double t) {
        const double second = m_partners.secondAt(t);
        Vector x = nurbs::pointAt(m_second, second) - nurbs::pointAt(m_first, t);
        const double width = x.length();
        return heightAt(placeAt(t, second, x / width, width), 0.5);
    };
    const auto turnsAtOnce = [&](double end, double other, const Vector& way) {
        // Both places lie within the corner, as its far end already belongs to the next stretch.
        const double from = std::lerp(end, other, kBeside), to = std::lerp(end, other, 2 * kBeside);
        const Vector change = (heightOn(to) - heightOn(from)) * most;
        // A change along the way only slides within the surface, so it is taken off before
        // comparing.
        return (change - way * dot(change, way)).length() >
               kSeen * distance(nurbs::pointAt(m_first, from), nurbs::pointAt(m_first, to));
    };
    // Without room for it, heights have to lean.
    const auto hasNoRoom = [](const Corner& its) { return its.turning > 0 && its.turning < 1; };
    if (std::ranges::any_of(m_corners, hasNoRoom)) return false;
    return std::ranges::any_of(m_corners, [&](const Corner& its) {
        return its.turning > 0 && (turnsAtOnce(its.from.first, its.to.first, between(its.before, 0.5)) ||
                                   turnsAtOnce(its.to.first, its.from.first, between(its.behind, 0.5)));
    });
}

double RailMitres::widthAt(const Place& place) const {
    const auto seen = [](const Vector& across, const Vector(&ways)[2]) {
        return cross(across, between(ways, 0.5)).length();
    };
    double width = seen(place.span, place.ways);
    if (place.round) return width;
    for (const int k : {0, 1}) {
        const int corner = place.stretch->corners[k];
        if (corner < 0) continue;
        const Corner& its = m_corners[static_cast<size_t>(corner)];
        const double change = seen(its.across[1], its.behind) - seen(its.across[0], its.before);
        // With widths of 2 before a sharp corner and 3 behind it, the stretch before gains 0.5 and
        // the one behind loses 0.5, so both come to 2.5 there.
        if (!its.isRound()) width += (k ? change : -change) / 2 * place.shares[k];
    }
    return width;
}
