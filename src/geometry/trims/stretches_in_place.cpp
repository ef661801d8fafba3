#include "geometry/trims/stretches_in_place.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <unordered_map>
#include <utility>

#include "base/groups.h"
#include "base/linear/points.h"
#include "commands/trim/drawers.h"
#include "geometry/trims/edge_ranges.h"
#include "geometry/trims/loose_ends.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using namespace edge_ranges;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr int kSamples = 64;

double shareOf(int sample) {
    return (sample + 0.5) / kSamples;
}

/// A curve as places at even shares, in space: there the surface goes on over its seams, and parameters run nowhere faster.
class Chain {
 public:
    Chain(const std::vector<std::array<double, 2>>& places, const Dag_node* surface, CosInside inside)
        : m_inside(inside) {
        for (const auto& [u, v] : places) {
            double at[4] = {};
            zq_eval2_0(u, v, DAG_get_zq_surface(surface), at);
            m_places.emplace_back(at);
        }
    }
    Point at(double share) const {
        const double steps = share * double(m_places.size() - 1);
        const size_t i = std::min(static_cast<size_t>(steps), m_places.size() - 2);
        return m_places[i] + (steps - double(i)) * (m_places[i + 1] - m_places[i]);
    }

    double length() const {
        double sum = 0;
        for (size_t i = 0; i + 1 < m_places.size(); ++i) sum += (m_places[i + 1] - m_places[i]).length();
        return sum;
    }

    /// Nothing where one of them encloses nothing.
    std::optional<bool> runsSameWayRound(const Chain& other) const {
        const bool areRound = m_inside != CosInside::Unknown && other.m_inside != CosInside::Unknown;
        return areRound ? std::optional(m_inside == other.m_inside) : std::nullopt;
    }

    struct Nearest {
        double share = 0, distance = HUGE_VAL;
        Vector way;  ///< in which the curve leads there
    };
    /// Where the curve leads that way, and where it leads back: the nearest place of a narrow ring may be on its other side.
    std::array<Nearest, 2> nearestAlong(const Point& place, const Vector& way) const {
        std::array<Nearest, 2> found;
        for (size_t i = 0; i + 1 < m_places.size(); ++i) {
            const Vector its = m_places[i + 1] - m_places[i], off = place - m_places[i];
            const double length2 = dot(its, its),
                         share = length2 > 0 ? std::clamp(dot(off, its) / length2, 0., 1.) : 0,
                         distance = (off - share * its).length();
            Nearest& nearest = found[dot(its, way) < 0];
            if (distance < nearest.distance)
                nearest = {(double(i) + share) / double(m_places.size() - 1), distance, its};
        }
        return found;
    }
    Nearest nearestTo(const Point& place) const { return nearestAlong(place, {})[0]; }

 private:
    CosInside m_inside;
    std::vector<Point> m_places;
};

/// Where a curve is now, seen from where it, or another one, was.
struct Step {
    std::array<double, kSamples> shares{};  ///< of the former one, next to those of this
    double distance = 0;
    bool isSameWay = true;

    Step(const Chain& before, const Chain& now) {
        const double least = before.length() / kSamples;  // nearer than that all are alike
        const auto signOf = [=](const Chain::Nearest& nearest, const Vector& way) {
            const double lengths = nearest.way.length() * way.length();
            return lengths > 0 ? dot(nearest.way, way) / lengths / (nearest.distance + least) : 0;
        };
        std::array<std::array<Chain::Nearest, 2>, kSamples> found;
        double along = 0;
        for (int i = 0; i < kSamples; ++i) {
            const Vector way = now.at((i + 1.) / kSamples) - now.at(double(i) / kSamples);
            found[i] = before.nearestAlong(now.at(shareOf(i)), way);
            along += signOf(found[i][0], way) + signOf(found[i][1], way);
        }
        // Where a ring has gone far, its other side may lie next to where it was.
        isSameWay = now.runsSameWayRound(before).value_or(along >= 0);
        for (int i = 0; i < kSamples; ++i) {
            size_t side = isSameWay ? 0 : 1;
            if (found[i][side].distance == HUGE_VAL) side = 1 - side;  // it never led that way
            shares[i] = found[i][side].share;
            distance += found[i][side].distance / kSamples;
        }
    }
};

/// How far the same shares lie apart, but for what all of the curve was moved.
double changeOfShares(const Chain& before, const Chain& now, bool isTurned) {
    std::array<Vector, kSamples> steps;
    Vector mean;
    for (int i = 0; i < kSamples; ++i) {
        steps[i] = now.at(shareOf(i)) - before.at(isTurned ? 1 - shareOf(i) : shareOf(i));
        mean += steps[i] / kSamples;
    }
    double change = 0;
    for (const Vector& step : steps) change += (step - mean).length() / kSamples;
    return change;
}

bool haveSharesMoved(const Chain& before, const Chain& now, const Step& step) {
    constexpr double kClearly = 2, kSame = 1e-6;
    const double change = std::min(changeOfShares(before, now, false), changeOfShares(before, now, true));
    return change > kSame * before.length() && change > kClearly * step.distance;
}

/// Where none is left, one without length tells the side.
Ranges rangesInPlace(const Ranges& before, const Step& step) {
    Ranges found;
    for (const TrimEdgeRange& range : before) {
        const bool increasing = range.increasing == step.isSameWay;
        bool isOpen = false;
        for (int i = 0; i < kSamples; ++i) {
            const bool isThere = step.shares[i] >= range.low && step.shares[i] <= range.high;
            if (isThere && !isOpen) found.push_back({double(i) / kSamples, 0, increasing});
            if (isThere) found.back().high = (i + 1.) / kSamples;
            isOpen = isThere;
        }
    }
    if (found.empty()) found.push_back({0, 0, before[0].increasing == step.isSameWay});
    return found;
}

trim_selector::Edge edgeAlong(MO_Curve_on_Surface* curve, Ranges ranges) {
    trim_selector::Edge edge{KnownCurve(curve), std::move(ranges), MO_trim_course(*curve)};
    MO_note_places(edge);
    return edge;
}
Chain chainOf(const MO_Curve_on_Surface* curve) {
    return {MO_places_along(*curve->spline), curve->surfaceNode, MO_cos_inside(curve)};
}

/// What was drawn together, on one wall of a tube where the drawer knows walls.
struct Drawn {
    CurveDrawing drawing;
    CosWall wall;
    bool operator==(const Drawn&) const = default;
};
Drawn drawnAs(const MO_Curve_on_Surface* curve, CurveDrawings& drawings) {
    return {drawings.of(curve), MO_cos_sides(curve).wall};
}

struct Parted {
    Drawn drawn;
    Chain before, now;
    Ranges ranges;
    /// What of the drawing lies nearest to its places by now.
    std::array<const MO_Curve_on_Surface*, kSamples> heirs{};
};

void findHeirs(Parted& its, const std::vector<MO_Curve_on_Surface*>& curves, CurveDrawings& drawings) {
    std::array<double, kSamples> distances;
    distances.fill(HUGE_VAL);
    for (const MO_Curve_on_Surface* curve : curves) {
        if (its.drawn != drawnAs(curve, drawings)) continue;
        const Chain now = chainOf(curve);
        for (int i = 0; i < kSamples; ++i)
            if (const double distance = now.nearestTo(its.before.at(shareOf(i))).distance;
                distance < distances[i])
                distances[i] = distance, its.heirs[i] = curve;
    }
}

/// Most of the other curve lies where this one did, and no longer does.
bool hasLeftPart(const Parted& its, const MO_Curve_on_Surface* other, const Step& toOther) {
    const auto isBeyond = [](double share) { return share <= 0 || share >= 1; };
    const auto isLeft = [&](double share) {
        return !isBeyond(share) && its.heirs[static_cast<size_t>(share * kSamples)] == other &&
               isBeyond(its.now.nearestTo(its.before.at(share)).share);
    };
    return std::ranges::count_if(toOther.shares, isLeft) > kSamples / 2;
}

void keepInPlace(trim_selector& pick, const std::vector<MO_Curve_on_Surface*>& curves,
                 CurveDrawings& drawings) {
    std::vector<Parted> parted;
    for (trim_selector::Edge& edge : pick.edges) {
        if (!edge.course.places || edge.ranges.empty() || !edge.curve->surfaceNode) continue;
        if (MO_places_along(*edge.curve->spline) == *edge.course.places) continue;
        const Chain before(*edge.course.places, edge.curve->surfaceNode, edge.course.inside),
            now = chainOf(edge.curve);
        const Step step(before, now);
        if (!haveSharesMoved(before, now, step)) continue;
        parted.push_back({drawnAs(edge.curve, drawings), before, now, edge.ranges});
        edge = edgeAlong(edge.curve, rangesInPlace(edge.ranges, step));
    }
    // Of a drawing that encloses others, too, a part may be theirs.
    const auto hasOthers = [&](const Parted& its) {
        return std::ranges::any_of(pick.edges, [&](const trim_selector::Edge& edge) {
            return edge.ranges.empty() && drawnAs(edge.curve, drawings) == its.drawn;
        });
    };
    std::erase_if(parted, [&](const Parted& its) { return !its.drawn.drawing.drawer || hasOthers(its); });
    if (parted.empty()) return;
    for (Parted& its : parted) findHeirs(its, curves, drawings);
    for (MO_Curve_on_Surface* curve : curves) {
        if (std::ranges::find(pick.edges, curve, &trim_selector::Edge::curve) != pick.edges.end()) continue;
        std::optional<Step> nearest;
        const Ranges* ranges = nullptr;
        for (const Parted& its : parted) {
            if (its.drawn != drawnAs(curve, drawings)) continue;
            const Step step(its.before, chainOf(curve));
            if (!hasLeftPart(its, curve, step)) continue;
            if (!nearest || step.distance < nearest->distance) nearest = step, ranges = &its.ranges;
        }
        if (nearest) pick.edges.push_back(edgeAlong(curve, rangesInPlace(*ranges, *nearest)));
    }
}

/// The parts that rings were drawn in, as the picks know them.
class FormerRings {
 public:
    explicit FormerRings(std::span<const trim_selector> picks) {
        for (const trim_selector& pick : picks)
            for (const trim_selector::Edge& edge : pick.edges)
                if (!edge.course.isClosed() && m_numbers.emplace(edge.curve, m_ends.size()).second)
                    m_ends.push_back({edge.course.start, edge.course.end});
    }
    bool isPart(const MO_Curve_on_Surface* curve) const { return m_numbers.contains(curve); }
    /// One of these parts closed a ring without the other. Where borders had cut both, nothing tells.
    bool wereApart(const MO_Curve_on_Surface* a, const MO_Curve_on_Surface* b, const zq_surface& ground) {
        if (m_rings.empty()) find(EndsOnSurface(ground));
        const size_t first = m_rings[m_numbers.at(a)], second = m_rings[m_numbers.at(b)];
        return first != second && (m_areClosed[first] || m_areClosed[second]);
    }

 private:
    /// Few ask, and there may be thousands of parts.
    void find(const EndsOnSurface& ground) {
        qx::Groups<size_t> rings(m_ends.size());
        for (size_t i = 0; i < m_ends.size(); ++i)
            for (size_t k = 0; k < i; ++k)
                if (ground.doMeet(m_ends[i], m_ends[k])) rings.join(i, k);
        m_areClosed.assign(m_ends.size(), true);
        for (size_t i = 0; i < m_ends.size(); ++i) {
            m_rings.push_back(rings.of(i));
            for (const size_t end : {0, 1})
                if (ground.isOnBorder(m_ends[i][end]) || ground.isLoose(m_ends, i, end))
                    m_areClosed[m_rings[i]] = false;
        }
    }

    std::unordered_map<const MO_Curve_on_Surface*, size_t> m_numbers;
    std::vector<UvEnds> m_ends;
    std::vector<size_t> m_rings;    ///< of each part
    std::vector<bool> m_areClosed;  ///< the rings
};

/// A ring that was drawn in parts is one by now, and goes on as one of them. Who lay beside another one lies beside the ring.
void goOnAlongRings(trim_selector& pick, const std::vector<MO_Curve_on_Surface*>& parts, FormerRings& rings) {
    const auto isPart = [](const trim_selector::Edge& edge) {
        return edge.curve && !edge.curve->surfaceNode && edge.curve->spline && edge.curve->ownerKey &&
               !edge.ranges.empty() && !edge.course.isClosed();
    };
    if (std::ranges::none_of(pick.edges, isPart)) return;
    for (MO_Curve_on_Surface* curve : parts) {
        if (std::ranges::find(pick.edges, curve, &trim_selector::Edge::curve) != pick.edges.end()) continue;
        const zq_surface& ground = *DAG_get_zq_surface(curve->surfaceNode);
        const auto its = std::ranges::find_if(
            pick.edges, [&, drawer = MO_cos_drawer(curve)](const trim_selector::Edge& edge) {
                return isPart(edge) && edge.curve->ownerKey == drawer && MO_trim_course(*curve).isClosed() &&
                       !rings.wereApart(edge.curve, curve, ground);
            });
        if (its == pick.edges.end()) continue;
        const Chain last(MO_places_along(*its->curve->spline), curve->surfaceNode, its->course.inside);
        const Step step(last, chainOf(curve));
        pick.edges.push_back(edgeAlong(curve, rangesInPlace(its->ranges, step)));
    }
}

}  // namespace

void MO_trim_keep_stretches_in_place(std::span<trim_selector> picks,
                                     const std::vector<MO_Curve_on_Surface*>& curves) {
    FormerRings rings(picks);
    std::vector<MO_Curve_on_Surface*> parts;
    std::ranges::copy_if(curves, std::back_inserter(parts),
                         [&](const MO_Curve_on_Surface* curve) { return rings.isPart(curve); });
    CurveDrawings drawings;
    for (trim_selector& pick : picks) {
        keepInPlace(pick, curves, drawings);
        goOnAlongRings(pick, parts, rings);
    }
}
