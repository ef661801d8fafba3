#include "geometry/trims/stretches_in_place.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>

#include "commands/trim/drawers.h"
#include "geometry/trims/edge_ranges.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/uv_domain.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using namespace edge_ranges;

namespace {

using Place = std::array<double, 2>;
constexpr int kSamples = 64;

Place between(const Place& a, const Place& b, double share) {
    return {std::lerp(a[0], b[0], share), std::lerp(a[1], b[1], share)};
}
Place minus(const Place& a, const Place& b) {
    return {a[0] - b[0], a[1] - b[1]};
}
double dot(const Place& a, const Place& b) {
    return a[0] * b[0] + a[1] * b[1];
}
double lengthOf(const Place& way) {
    return std::sqrt(dot(way, way));
}
double shareOf(int sample) {
    return (sample + 0.5) / kSamples;
}

/// A curve as places at even shares, on a surface that is 1 wide and 1 high.
class Chain {
 public:
    Chain(std::vector<Place> places, const Dag_node* surface) : m_places(std::move(places)) {
        const zq_surface& ground = *DAG_get_zq_surface(surface);
        const double width = ground.u.end() - ground.u.start(), height = ground.v.end() - ground.v.start();
        for (Place& each : m_places) each = {each[0] / width, each[1] / height};
    }
    Place at(double share) const {
        const double steps = share * double(m_places.size() - 1);
        const size_t i = std::min(static_cast<size_t>(steps), m_places.size() - 2);
        return between(m_places[i], m_places[i + 1], steps - double(i));
    }

    struct Nearest {
        double share = 0, distance = HUGE_VAL;
        Place way{};  ///< in which the curve leads there
    };
    Nearest nearestTo(const Place& place) const {
        Nearest found;
        for (size_t i = 0; i + 1 < m_places.size(); ++i) {
            const Place way = minus(m_places[i + 1], m_places[i]), off = minus(place, m_places[i]);
            const double length2 = dot(way, way),
                         share = length2 > 0 ? std::clamp(dot(off, way) / length2, 0., 1.) : 0,
                         distance = lengthOf(minus(place, between(m_places[i], m_places[i + 1], share)));
            if (distance < found.distance)
                found = {(double(i) + share) / double(m_places.size() - 1), distance, way};
        }
        return found;
    }

 private:
    std::vector<Place> m_places;
};

/// Where a curve is now, seen from where it, or another one, was.
struct Step {
    std::array<double, kSamples> shares{};  ///< of the former one, next to those of this
    double distance = 0;
    bool isSameWay = true;

    Step(const Chain& before, const Chain& now) {
        double along = 0;
        for (int i = 0; i < kSamples; ++i) {
            const Chain::Nearest nearest = before.nearestTo(now.at(shareOf(i)));
            shares[i] = nearest.share;
            distance += nearest.distance / kSamples;
            along += dot(nearest.way, minus(now.at((i + 1.) / kSamples), now.at(double(i) / kSamples)));
        }
        isSameWay = along >= 0;
    }
};

/// How far the same shares lie apart, but for what all of the curve was moved.
double changeOfShares(const Chain& before, const Chain& now, bool isTurned) {
    std::array<Place, kSamples> steps;
    Place mean{};
    for (int i = 0; i < kSamples; ++i) {
        steps[i] = minus(now.at(shareOf(i)), before.at(isTurned ? 1 - shareOf(i) : shareOf(i)));
        mean = {mean[0] + steps[i][0] / kSamples, mean[1] + steps[i][1] / kSamples};
    }
    double change = 0;
    for (const Place& step : steps) change += lengthOf(minus(step, mean)) / kSamples;
    return change;
}

bool haveSharesMoved(const Chain& before, const Chain& now, const Step& step) {
    constexpr double kClearly = 2, kSame = 1e-6;
    const double change = std::min(changeOfShares(before, now, false), changeOfShares(before, now, true));
    return change > kSame && change > kClearly * step.distance;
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
    return {MO_places_along(*curve->spline), curve->surfaceNode};
}

struct Parted {
    CurveDrawing drawing;
    Chain chain;
    Ranges ranges;
};

void keepInPlace(trim_selector& pick, const std::vector<MO_Curve_on_Surface*>& curves,
                 CurveDrawings& drawings) {
    std::vector<Parted> parted;
    for (trim_selector::Edge& edge : pick.edges) {
        if (!edge.course.places || !edge.curve->surfaceNode) continue;
        // Behind a seam the nearest places are elsewhere in the parameters.
        if (nurbs::UvDomain(*DAG_get_zq_surface(edge.curve->surfaceNode)).closesAnywhere()) return;
        if (MO_places_along(*edge.curve->spline) == *edge.course.places) continue;
        const Chain before(*edge.course.places, edge.curve->surfaceNode), now = chainOf(edge.curve);
        const Step step(before, now);
        if (!haveSharesMoved(before, now, step)) continue;
        parted.push_back({drawings.of(edge.curve), before, edge.ranges});
        edge = edgeAlong(edge.curve, rangesInPlace(edge.ranges, step));
    }
    if (parted.empty()) return;
    for (MO_Curve_on_Surface* curve : curves) {
        if (std::ranges::find(pick.edges, curve, &trim_selector::Edge::curve) != pick.edges.end()) continue;
        std::optional<Step> nearest;
        const Ranges* ranges = nullptr;
        for (const Parted& its : parted) {
            if (!its.drawing.drawer || its.drawing != drawings.of(curve)) continue;
            const Step step(its.chain, chainOf(curve));
            if (!nearest || step.distance < nearest->distance) nearest = step, ranges = &its.ranges;
        }
        if (nearest) pick.edges.push_back(edgeAlong(curve, rangesInPlace(*ranges, *nearest)));
    }
}

}  // namespace

void MO_trim_keep_stretches_in_place(std::span<trim_selector> picks,
                                     const std::vector<MO_Curve_on_Surface*>& curves) {
    CurveDrawings drawings;
    for (trim_selector& pick : picks) keepInPlace(pick, curves, drawings);
}
