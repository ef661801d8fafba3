#include "commands/places_over.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <optional>
#include <utility>
#include <vector>

#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/lines.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/uv_domain.h"

using qxLinear::AffineMatrix, qxLinear::Point, qxLinear::Vector;

namespace {

/// Seen from the other end they are the same ones.
constexpr double kShares[] = {0.05, 0.15, 0.4, 0.6, 0.85, 0.95};
/// No two of these lie alike from both ends.
constexpr int kSome[] = {0, 2, 4};
constexpr double kNearEnds = 1e-3;  ///< as a share of how far they are apart

}  // namespace

void Turns::add(UvChange change) {
    if (change == UvChange::Swap) std::swap(reverseU, reverseV), swap ^= 1;
    if (change == UvChange::ReverseU || change == UvChange::ReverseBoth) reverseU ^= 1;
    if (change == UvChange::ReverseV || change == UvChange::ReverseBoth) reverseV ^= 1;
}

PlacesOver::PlacesOver(const zq_surface& surface, Which which) {
    const int step = which == Some ? kSome[1] : 1;
    std::vector<double> along;
    for (int j = 0; j < kCount; j += step)
        along.push_back(std::lerp(surface.v.start(), surface.v.end(), kShares[j]));
    nurbs::SurfaceLines lines(surface, true, along);
    for (int i = 0; i < kCount; i += step) {
        double points[kCount][3];
        lines.at(std::lerp(surface.u.start(), surface.u.end(), kShares[i]), false, points[0]);
        for (int j = 0; j < kCount; j += step) m_at[i][j] = Point(points[j / step]);
    }
}
PlacesOver::PlacesOver(const zq_spline& curve, Which which) : m_isCurve(true) {
    for (int i = 0; i < kCount; i += which == Some ? kSome[1] : 1)
        m_at[i].fill(nurbs::pointAt(curve, std::lerp(curve.start(), curve.end(), kShares[i])));
}

void PlacesOver::turn(UvChange change) {
    const bool both = change == UvChange::ReverseBoth;
    if (both || change == UvChange::ReverseU) std::ranges::reverse(m_at);
    if (both || change == UvChange::ReverseV)
        for (auto& alongV : m_at) std::ranges::reverse(alongV);
    for (int i = 0; change == UvChange::Swap && i < kCount; ++i)
        for (int j = 0; j < i; ++j) std::swap(m_at[i][j], m_at[j][i]);
}

double PlacesOver::offTurned(const Turns& turns, const PlacesOver& other, const AffineMatrix* step) const {
    std::array<Vector, std::size(kSome) * std::size(kSome)> gaps;  // between places that belong together
    Vector middle;
    auto gap = gaps.begin();
    for (const int i : kSome)
        for (const int j : kSome) {
            int k = turns.swap ? j : i, l = turns.swap ? i : j;
            if (turns.swap ? turns.reverseV : turns.reverseU) k = kCount - 1 - k;
            if (turns.swap ? turns.reverseU : turns.reverseV) l = kCount - 1 - l;
            *gap = other.m_at[i][j] - (step ? m_at[k][l] * *step : m_at[k][l]);
            if (!step) middle += *gap / double(gaps.size());
            ++gap;
        }
    double off = 0;
    for (const Vector& each : gaps) off = std::max(off, (each - middle).length());
    return off;
}

Turns PlacesOver::turnsTo(const PlacesOver& other, const AffineMatrix* step) const {
    constexpr double kClearly = 0.05;  // a turned fit has its points in slightly other places
    Turns turns;
    double off = kClearly * offTurned({}, other, step);
    for (int way = 1; way < (m_isCurve ? 2 : 8); ++way) {
        const Turns its{way & 1, way >> 1 & 1, way >> 2};
        if (const double itsOff = offTurned(its, other, step); itsOff < off) turns = its, off = itsOff;
    }
    return turns;
}

Point PlacesOver::middle() const {
    Vector sum;
    for (const auto& alongV : m_at)
        for (const Point& place : alongV) sum += Vector(place);
    return Point() + sum * (1. / (kCount * kCount));
}

double PlacesOver::reachFrom(const Point& middle) const {
    double squares = 0;
    for (const auto& alongV : m_at)
        for (const Point& place : alongV) squares += (place - middle).length2();
    return std::sqrt(squares / (kCount * kCount));
}

std::optional<Turns> PlacesOver::turnsToSameForm(const PlacesOver& other) const {
    constexpr double kNear = 0.3, kClearly = 0.5;  // it may have been changed as well
    const Point from = middle(), to = other.middle();
    const double reach = reachFrom(from), size = other.reachFrom(to);
    if (reach <= 0 || size <= 0) return {};
    AffineMatrix step;
    step.translate(to - Point()), step.scale(size / reach), step.translate(Point() - from);
    std::vector<std::pair<double, Turns>> ways;
    for (int way = 0; way < (m_isCurve ? 2 : 8); ++way) {
        const Turns turns{way & 1, way >> 1 & 1, way >> 2};
        ways.emplace_back(offTurned(turns, other, &step), turns);
    }
    std::ranges::sort(ways, {}, &std::pair<double, Turns>::first);
    const auto& [off, turns] = ways[0];
    const bool isClear = off < kNear * size && off < kClearly * ways[1].first;
    return isClear ? std::optional(turns) : std::nullopt;
}

double PlacesOver::agreement(const AffineMatrix& step, const PlacesOver& now) const {
    double least = 1;
    for (const bool alongV : {false, true}) {
        double same = 0, all = 0;
        const auto way = [=](const PlacesOver& its, int from, int to, int beside) {
            return alongV ? its.m_at[beside][to] - its.m_at[beside][from]
                          : its.m_at[to][beside] - its.m_at[from][beside];
        };
        for (const int beside : kSome)
            for (size_t i = 1; i < std::size(kSome); ++i) {
                const Vector before = way(*this, kSome[i - 1], kSome[i], beside) * step,
                             after = way(now, kSome[i - 1], kSome[i], beside);
                same += dot(before, after), all += before.length() * after.length();
            }
        if (all > 0) least = std::min(least, same / all);
    }
    return least;
}

// ---- What was drawn anew. One may be a part of the other: commands cut off ends. So each place is compared with the next one, wherever
// that is.

namespace {

using Ways = std::array<Vector, 2>;  ///< along u and v

/// How two shapes run beside each other.
class SideBySide {
 public:
    explicit SideBySide(const zq_mmbox& box) : m_size(distance(Point(box.min), Point(box.max))) {}

    void add(double gap, const Ways& before, const Ways& now) {
        ++m_count, m_gaps += gap;
        for (const int i : {0, 1})
            for (const int j : {0, 1})
                if (const double lengths = before[i].length() * now[j].length(); lengths > 0)
                    m_agreement[i][j] += dot(before[i], now[j]) / lengths;
    }
    bool areNear() const { return m_gaps < 0.1 * m_size * m_count; }  // it may have been changed as well
    bool runAlike() const {
        return areNear() && std::min(m_agreement[0][0], m_agreement[1][1]) > 0.9 * m_count;
    }
    std::optional<Turns> turns() const {
        constexpr double kClearly = -0.5;
        const auto& a = m_agreement;
        if (!areNear()) return {};
        const bool isSwapped = std::abs(a[0][1]) + std::abs(a[1][0]) > std::abs(a[0][0]) + std::abs(a[1][1]);
        return Turns{a[isSwapped][0] < kClearly * m_count, a[!isSwapped][1] < kClearly * m_count, isSwapped};
    }

 private:
    const double m_size;
    int m_count = 0;
    double m_gaps = 0, m_agreement[2][2] = {};
};

/// Between the same ends it stands in the same place, however far it bulges by now.
std::optional<Turns> turnsBetweenEnds(const zq_spline& before, const zq_spline& now) {
    const Point start = nurbs::pointAt(before, before.start()), end = nurbs::pointAt(before, before.end()),
                first = nurbs::pointAt(now, now.start()), last = nurbs::pointAt(now, now.end());
    const double near = kNearEnds * distance(start, end);
    if (std::max(distance(start, first), distance(end, last)) < near) return Turns();
    if (std::max(distance(start, last), distance(end, first)) < near) return Turns{.reverseU = 1};
    return {};
}

using Corners = std::array<std::array<Point, 2>, 2>;  ///< along u, then along v

Corners cornersOf(const zq_surface& surface) {
    const std::array us = {surface.u.start(), surface.u.end()}, vs = {surface.v.start(), surface.v.end()};
    Corners corners;
    for (const int i : {0, 1})
        for (const int j : {0, 1}) corners[i][j] = nurbs::pointAt(surface, us[i], vs[j]);
    return corners;
}

/// How far each corner is from where it stood, if the surface has been turned so.
std::array<double, 4> gapsAtCorners(const Corners& before, const Corners& now, const Turns& turns) {
    std::array<double, 4> gaps;
    for (const int i : {0, 1})
        for (const int j : {0, 1}) {
            const int u = i ^ turns.reverseU, v = j ^ turns.reverseV;
            gaps[2 * i + j] = distance(now[i][j], turns.swap ? before[v][u] : before[u][v]);
        }
    return gaps;
}
double nearCorners(const Corners& its) {
    return kNearEnds * (distance(its[0][0], its[1][1]) + distance(its[0][1], its[1][0]));
}

/// The same of surfaces between the same corners. Nothing where several ways lead there, as on what closes.
std::optional<Turns> turnsBetweenCorners(const Corners& before, const Corners& now) {
    std::optional<Turns> found;
    for (int way = 0; way < 8; ++way) {
        const Turns turns{way & 1, way >> 1 & 1, way >> 2};
        if (std::ranges::max(gapsAtCorners(before, now, turns)) > nearCorners(before)) continue;
        if (found) return {};
        found = turns;
    }
    return found;
}

}  // namespace

std::optional<Turns> MO_turns_in_place(const zq_spline& before, const zq_spline& now) {
    if (!nurbs::isSound(&before) || !nurbs::isSound(&now)) return {};
    SideBySide both(*zq_box(&before));
    for (const double share : kShares) {
        const double t = std::lerp(before.start(), before.end(), share);
        const Point place = nurbs::pointAt(before, t);
        double next;
        if (!zq_cls_pt_bs(&now, place.data(), &next)) return {};
        both.add(distance(place, nurbs::pointAt(now, next)), {nurbs::wayAt(before, t)},
                 {nurbs::wayAt(now, next)});
    }
    const auto turns = both.turns();
    return turns ? turns : turnsBetweenEnds(before, now);
}

std::optional<Turns> MO_turns_in_place(const zq_surface& before, const zq_surface& now) {
    if (!nurbs::isSound(&before) || !nurbs::isSound(&now)) return {};
    // Mostly a place is where it was, and needn't be looked for.
    SideBySide atShares(*zq_box(&before)), nearest(*zq_box(&before));
    std::optional<nurbs::SurfaceSearch> search;
    for (SideBySide* const both : {&atShares, &nearest}) {
        if (both == &nearest) search.emplace(&now);
        for (const int i : kSome)
            for (const int j : kSome) {
                double u = std::lerp(now.u.start(), now.u.end(), kShares[i]),
                       v = std::lerp(now.v.start(), now.v.end(), kShares[j]);
                Point place, next;
                Ways ways, nextWays;
                if (zq_eval_srf_1(std::lerp(before.u.start(), before.u.end(), kShares[i]),
                                  std::lerp(before.v.start(), before.v.end(), kShares[j]), &before,
                                  place.data(), ways[0].data(), ways[1].data()) != 0)
                    return {};
                nurbs::SurfacePoint found;
                if (search && !search->closest(place.data(), found)) return {};
                if (search) u = found.u, v = found.v;
                if (zq_eval_srf_1(u, v, &now, next.data(), nextWays[0].data(), nextWays[1].data()) != 0)
                    return {};
                both->add(distance(place, next), ways, nextWays);
            }
        if (both->runAlike()) return Turns();
    }
    const auto turns = nearest.turns();
    return turns ? turns : turnsBetweenCorners(cornersOf(before), cornersOf(now));
}

int MO_corners_left(const zq_surface& before, const zq_surface& now, const Turns& turns) {
    const Corners former = cornersOf(before);
    const double near = nearCorners(former);
    return static_cast<int>(std::ranges::count_if(gapsAtCorners(former, cornersOf(now), turns),
                                                  [=](double gap) { return gap <= near; }));
}

std::optional<Turns> MO_turns_drawn_anew(const zq_spline& before, const zq_spline& now) {
    const auto turns = MO_turns_in_place(before, now);
    if (turns || !nurbs::isSound(&before) || !nurbs::isSound(&now)) return turns;
    return PlacesOver(before).turnsToSameForm(PlacesOver(now));
}
std::optional<Turns> MO_turns_drawn_anew(const zq_surface& before, const zq_surface& now) {
    const auto turns = MO_turns_in_place(before, now);
    if (turns || !nurbs::isSound(&before) || !nurbs::isSound(&now)) return turns;
    return PlacesOver(before).turnsToSameForm(PlacesOver(now));
}

namespace {

/// How something runs round: its area, with the direction from which that is to its left, and its middle.
struct RunRound {
    Vector area, middle;

    explicit RunRound(const std::function<Point(double share)>& at) {
        constexpr int kPlaces = 48;
        const Vector from(at(0));
        Vector last;
        double length = 0;
        for (int i = 1; i <= kPlaces; ++i) {
            const Vector next = Vector(at(double(i) / kPlaces)) - from;
            area += cross(last, next), middle += (from + next) / kPlaces;
            length += (next - last).length();
            last = next;
        }
        constexpr double kLeast = 0.005;  // an eight runs round both ways
        if (area.length() < kLeast * length * length) area = {};
    }
};

/// Nothing where they stand nearly across each other.
std::optional<bool> areOpposed(const Vector& a, const Vector& b) {
    constexpr double kClearly = 0.3;
    const double lengths = a.length() * b.length(), along = dot(a, b);
    return std::abs(along) > kClearly * lengths ? std::optional(along < 0) : std::nullopt;
}

/// The direction in which a wall comes back to its start; -1 for those that don't, or do so in both.
int directionRound(const zq_surface& surface) {
    const nurbs::UvDomain domain(surface);
    return domain.closes(0) == domain.closes(1) ? -1 : domain.closes(1);
}

RunRound runRound(const zq_surface& wall, int direction, double height) {
    return RunRound([&](double share) {
        const double shares[] = {direction ? height : share, direction ? share : height};
        return nurbs::pointAt(wall, std::lerp(wall.u.start(), wall.u.end(), shares[0]),
                              std::lerp(wall.v.start(), wall.v.end(), shares[1]));
    });
}

}  // namespace

std::optional<Turns> MO_turns_of_rings(const zq_spline& before, const zq_spline& now) {
    if (!nurbs::isSound(&before) || !nurbs::isSound(&now) || !zq_q_bs_clsd(&before) || !zq_q_bs_clsd(&now))
        return {};
    const auto areaOf = [](const zq_spline& ring) {
        return RunRound([&](double share) {
                   return nurbs::pointAt(ring, std::lerp(ring.start(), ring.end(), share));
               })
            .area;
    };
    const auto isBack = areOpposed(areaOf(before), areaOf(now));
    return isBack ? std::optional(Turns{.reverseU = *isBack}) : std::nullopt;
}

std::optional<Turns> MO_turns_of_rings(const zq_surface& before, const zq_surface& now) {
    if (!nurbs::isSound(&before) || !nurbs::isSound(&now)) return {};
    const int former = directionRound(before), next = directionRound(now);
    if (former < 0 || next < 0) return {};
    const auto upOf = [](const zq_surface& wall, int direction) {
        return runRound(wall, direction, 1).middle - runRound(wall, direction, 0).middle;
    };
    const auto isBack = areOpposed(runRound(before, former, 0.5).area, runRound(now, next, 0.5).area),
               isDown = areOpposed(upOf(before, former), upOf(now, next));
    if (!isBack || !isDown) return {};
    return Turns{next ? *isDown : *isBack, next ? *isBack : *isDown, former != next};
}
