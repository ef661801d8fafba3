// Where the surface through sections folds, turns over or turns inside out.
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/sweeps/sections.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

/// Sections that move along themselves, but for that much, leave nothing.
constexpr double kEdgewise = 0.05;

/// A place of a section, how its neighbours lie to it, and which side of the surface is up there.
struct Side {
    double u, v;
    Point place;
    Vector along, way, normal;
    double sine;  ///< between both lines; not a number where one of them stands still

    Side(const zq_surface& surface, double atU, double atV) : u(atU), v(atV) {
        double point[4];
        zq_eval2_1(u, v, &surface, point, along.data(), way.data());
        place = Point(point), normal = cross(along, way);
        sine = normal.length() / (along.length() * way.length());
        constexpr double kNone = 1e-9;
        if (!(sine > kNone) || !normal.normalize()) normal = {};
    }
    bool isThere() const { return normal.length2() > 0; }
    bool faces(const Side& other) const { return dot(normal, other.normal) >= 0; }
    /// The section moves along itself here.
    bool isEdgewise() const { return sine <= kEdgewise; }
};

/// Between two places the side changes, though the lines through them go straight on, or straight back. What only bends, or has a corner,
/// shows that from nearer by: but where the section moves along itself, as next to nothing is left of the bend.
bool turnsOver(const zq_surface& surface, Side low, Side high, Vector Side::*line) {
    if (low.faces(high)) return false;
    constexpr int kNearer = 10;
    double edge = 0.5;
    for (int k = 0; k < kNearer && !low.faces(high); ++k) {
        const auto between = [&](double share) {
            return Side(surface, std::lerp(low.u, high.u, share), std::lerp(low.v, high.v, share));
        };
        if (const Side middle = between(0.5); middle.isThere()) {
            (low.faces(middle) ? low : high) = middle;
            continue;
        }
        // It runs edgewise for a while: what counts is how it gets there, and how it goes on.
        edge /= 2;
        const Side sooner = between(edge), later = between(1 - edge);
        if (sooner.isThere() && low.faces(sooner)) low = sooner;
        if (later.isThere() && high.faces(later)) high = later;
    }
    if (low.faces(high)) return low.isEdgewise() || high.isEdgewise();
    constexpr double kStraight = 0.98;  // a cosine
    return std::abs(dot(low.*line, high.*line)) > kStraight * (low.*line).length() * (high.*line).length();
}

/// Four places round a patch. However near one looks, the surface faces all sides there: it turns over about a place between them.
bool turnsAbout(const zq_surface& surface, const std::array<Side, 4>& round, int nearer = 8) {
    Vector mean;
    for (const Side& side : round) mean += side.normal;
    if (std::ranges::all_of(round, [&](const Side& side) { return dot(side.normal, mean) > 0; }))
        return false;
    if (nearer == 0) return true;
    const double u = std::lerp(round[0].u, round[2].u, 0.51), v = std::lerp(round[0].v, round[2].v, 0.51);
    const Side middle(surface, u, v);
    const std::array edges{Side(surface, u, round[0].v), Side(surface, round[2].u, v),
                           Side(surface, u, round[2].v), Side(surface, round[0].u, v)};
    return turnsAbout(surface, {round[0], edges[0], middle, edges[3]}, nearer - 1) ||
           turnsAbout(surface, {edges[0], round[1], edges[1], middle}, nearer - 1) ||
           turnsAbout(surface, {middle, edges[1], round[2], edges[2]}, nearer - 1) ||
           turnsAbout(surface, {edges[3], middle, edges[2], round[3]}, nearer - 1);
}

/// On both sides of a corner. Cut in the plane that halves it, the surface turns there by no more than what leads its edges. Where sections
/// slant it has a ridge that is much sharper.
bool hasRidge(const std::vector<Side>& before, const std::vector<Side>& behind) {
    constexpr double kSharper = 1;  // radians
    const double most = kSharper + std::max(angle(before.front().way, behind.front().way),
                                            angle(before.back().way, behind.back().way));
    for (size_t i = 0; i < before.size(); ++i)
        if (before[i].normal.length() > 0 && behind[i].normal.length() > 0 &&
            angle(before[i].normal, behind[i].normal) > most)
            return true;
    return false;
}

/// Of a section that comes back to its start: how much of its way leads to the side that it faces. Where that becomes less than nothing
/// the surface turns inside out, and where it stays nothing it has no inside. Nothing for other sections.
std::optional<double> advanceOf(const std::vector<Side>& section) {
    constexpr double kClosed = 1e-4, kLeastInside = 0.01;
    const Point& start = section.front().place;
    Vector area;
    double sum = 0, length = 0, all = 0, way = 0;
    for (size_t i = 1; i < section.size(); ++i) {
        const Vector part = cross(section[i - 1].place - start, section[i].place - start),
                     step = section[i - 1].way + section[i].way;
        area += part, all += part.length(), sum += dot(part, step), way = std::max(way, step.length());
        length += distance(section[i - 1].place, section[i].place);
    }
    const bool isRing = distance(start, section.back().place) <= kClosed * length;
    if (!isRing || !(area.length() > kLeastInside * all) || !(way > 0)) return std::nullopt;
    return sum / (area.length() * way);
}

/// A little aside of even places: what is symmetric may have no side there.
constexpr double kAside = 0.01;

std::vector<Side> placesAt(const zq_surface& surface, double v, int inSpan) {
    constexpr double kInside = 1e-6;  // profiles may have corners at their knots
    const double* const knot = surface.u.knots.data() + surface.u.degree - 1;
    std::vector<Side> places;
    for (int i = 0; i < surface.u.spans; ++i)
        for (int k = 0; k <= inSpan && knot[i + 1] > knot[i]; ++k) {
            const double aside = k > 0 && k < inSpan ? kAside : 0;
            const double share = std::clamp((k + aside) / inSpan, kInside, 1 - kInside);
            places.emplace_back(surface, std::lerp(knot[i], knot[i + 1], share), v);
        }
    return places;
}

struct Look {
    double v;
    bool isBehindCorner = false;
};
/// Folds begin in the corners, and may end there: those of the surface, and those of what leads it. Where both sides leave one point, they
/// do so to all sides.
std::vector<Look> looksAlong(const zq_surface& surface, int inSpan) {
    const zq_surface::Direction& along = surface.v;
    const auto isWide = [&](double v) {
        double ends[2][4];
        zq_eval_srf_0(surface.u.start(), v, &surface, ends[0]);
        zq_eval_srf_0(surface.u.end(), v, &surface, ends[1]);
        return !zq_q_dist(ends[0], ends[1], ZQ_tol_dist, 3);
    };
    const int steps = inSpan * along.spans;
    const double step = (along.end() - along.start()) / steps, aside = kAside * step;
    std::vector<Look> looks;
    for (int i = 0; i < steps; ++i) looks.push_back({along.start() + (i + 0.5 + kAside) * step});
    if (isWide(along.start())) looks.push_back({along.start() + aside});
    if (isWide(along.end())) looks.push_back({along.end() - aside});
    constexpr double kCorner = 0.02;  // radians
    const auto hasCorner = [&](double u, double v) {
        return angle(Side(surface, u, v - aside).way, Side(surface, u, v + aside).way) > kCorner;
    };
    for (int i = along.degree; i < along.spans; ++i)
        if (const double v = along.knots[i];
            v == along.knots[i + along.degree - 1] &&
            (hasCorner(surface.u.start(), v) || hasCorner(surface.u.end(), v)))
            looks.insert(looks.end(), {{v - aside}, {v + aside, true}});
    std::ranges::sort(looks, {}, &Look::v);
    return looks;
}

/// Whether the section turns over between two of its places, runs backwards there, or goes on edgewise for a while.
bool turnsWithin(const zq_surface& surface, const std::vector<Side>& section, int inSpan) {
    constexpr int kWhiles = 8;  // in a span of the way
    const double aWhile = (surface.v.end() - surface.v.start()) / (kWhiles * surface.v.spans);
    const auto staysEdgewise = [&](const Side& side) {
        const double later = std::min(side.v + aWhile, surface.v.end());
        return side.isEdgewise() && Side(surface, side.u, later).isEdgewise();
    };
    for (size_t i = 1; i < section.size(); ++i) {
        const Side &one = section[i - 1], &next = section[i];
        // The first place of a span lies beside the last one before it: a corner there may be as sharp as it was drawn.
        const int place = static_cast<int>(i) % (inSpan + 1);
        // A place that moves along the section itself doesn't tell which side is up.
        const Side& last = place > 1 && one.isEdgewise() ? section[i - 2] : one;
        if (dot(one.way, next.way) < 0 || (place > 0 && turnsOver(surface, last, next, &Side::along)))
            return true;
        if (staysEdgewise(one) && staysEdgewise(next)) return true;
    }
    return false;
}

/// Whether the surface does so on its way from one section to the next.
bool turnsBetween(const zq_surface& surface, const std::vector<Side>& before,
                  const std::vector<Side>& section, int inSpan, bool isBehindCorner) {
    for (size_t i = 1; i < section.size(); ++i) {
        const int place = static_cast<int>(i) % (inSpan + 1);
        if (place == 0) continue;
        const std::array round{before[i - 1], before[i], section[i], section[i - 1]};
        if (!isBehindCorner && std::ranges::all_of(round, &Side::isThere) && turnsAbout(surface, round))
            return true;
        // At knots, sections of symmetric profiles may turn into the way for a moment, and lean over.
        if (place < inSpan && turnsOver(surface, before[i], section[i], &Side::way)) return true;
    }
    return isBehindCorner && hasRidge(before, section);
}

/// Whether a ring turns inside out from one section to the next, or has no inside in either.
bool losesInside(std::optional<double> before, std::optional<double> next) {
    return before && next &&
           (*before * *next < 0 || std::max(std::abs(*before), std::abs(*next)) <= kEdgewise);
}

}  // namespace

bool foldsAlong(const zq_surface& surface, const zq_spline& rail, int across) {
    constexpr int kInSpan = 2;
    const auto followsRail = [&](const Side& side) {
        double point[5], way[5];
        zq_eval1_1(side.v, &rail, point, way);
        return dot(side.way, Vector(way)) >= 0;
    };
    const int inSpan = std::max(kInSpan, (across + surface.u.spans - 1) / surface.u.spans);
    std::vector<Side> before;
    std::optional<double> advance;
    for (const auto& [v, isBehindCorner] : looksAlong(surface, kInSpan)) {
        std::vector<Side> section = placesAt(surface, v, inSpan);
        if (turnsWithin(surface, section, inSpan)) return true;
        const std::optional<double> next = advanceOf(section);
        if (!before.empty() &&
            (turnsBetween(surface, before, section, inSpan, isBehindCorner) || losesInside(advance, next) ||
             followsRail(before[0]) != followsRail(section[0])))
            return true;
        advance = next;
        for (size_t i = 0; i < before.size(); ++i)
            if (!section[i].isThere()) section[i] = before[i];
        before = std::move(section);
    }
    return false;
}
