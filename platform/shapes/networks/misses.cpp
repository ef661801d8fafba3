// Which curves were meant to meet, and don't.
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "base/box_tree.h"
#include "base/groups.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "shapes/networks/graph.h"
#include "shapes/sweeps/skin.h"

using qxLinear::Point;

namespace curvenet {
namespace {

/// Sides of a loop run across each other where they come nearest.
double missIn(const Graph& graph, const Face& loop) {
    constexpr int kPlaces = 50;
    double least = HUGE_VAL;
    for (size_t i = 0; i < loop.sides.size(); ++i) {
        const Edge& one = graph.edges[loop.sides[i].parts[0].edge];
        const nurbs::CurveSearch search(one.curve.get());
        for (size_t j = 0; j < i; ++j) {
            const Edge& other = graph.edges[loop.sides[j].parts[0].edge];
            const auto touches = [&](int vertex) {
                return vertex == one.vertices[0] || vertex == one.vertices[1];
            };
            if (touches(other.vertices[0]) || touches(other.vertices[1])) continue;
            double t = 0.5, step = 1. / kPlaces;
            nurbs::CurvePoint found{0, HUGE_VAL};
            const auto lookAt = [&](double at) {
                nurbs::CurvePoint its;
                const Point P = nurbs::pointAt(*other.curve, std::clamp(at, 0., 1.));
                if (search.closest(P.data(), its, found.distance)) found = its, t = at;
            };
            for (int k = 0; k <= kPlaces; ++k) lookAt(k * step);
            for (; step > 1e-5; step /= 2)
                for (const double at : {t - step / 2, t + step / 2}) lookAt(at);
            least = std::min(least, found.distance);
        }
    }
    return least < HUGE_VAL ? least : 0;
}

}  // namespace

double largestMiss(const std::vector<Source>& curves, const Graph& graph, double gap) {
    double most = 0;
    for (const Face& loop : graph.tangles) most = std::max(most, missIn(graph, loop));

    // An end that stops short of another curve, or of its own beginning
    const auto boxOf = [](const zq_spline& curve) {
        zq_mmbox box;
        zq_box_get(&curve, &box);
        return qx::Box(Point(box.min), Point(box.max));
    };
    const qx::BoxTree tree(curves.size(), [&](int32_t i) { return boxOf(*curves[i].curve); });
    const qx::BoxTree crossings(graph.vertices.size(), [&](int32_t i) {
        return qx::Box(graph.vertices[i].at, graph.vertices[i].at);
    });
    std::vector<std::optional<nurbs::CurveSearch>> searches(curves.size());
    struct End {
        int curve;
        Point at;
        qxLinear::Normal way;
        double length2;  ///< from one end of its curve to the other
        double size;
    };
    std::vector<End> ends;
    for (int i = 0; i < static_cast<int>(curves.size()); ++i) {
        const zq_spline& curve = *curves[i].curve;
        if (curve.form == ZQ_FORM_PERIODIC) continue;
        const qx::Box box = boxOf(curve);
        const double size = distance(box.min(), box.max()),
                     length2 =
                         distance2(nurbs::pointAt(curve, curve.start()), nurbs::pointAt(curve, curve.end()));
        if (length2 <= gap * gap) continue;  // a ring has none
        for (const double t : {curve.start(), curve.end()})
            ends.push_back(
                {i, nurbs::pointAt(curve, t), qxLinear::Normal(nurbs::wayAt(curve, t)), length2, size});
    }
    // One that has met a curve goes on a little.
    const auto isLoose = [&](const End& end, double off2) {
        constexpr double kFarther = 3;
        double beside2 = std::max(kFarther * kFarther * off2, 4 * gap * gap);
        return crossings.nearest(end.at, beside2, [&](int32_t v) {
            const bool meets = std::ranges::count(graph.vertices[v].sources, end.curve) > 0;
            return meets ? distance2(graph.vertices[v].at, end.at) : HUGE_VAL;
        }) < 0;
    };
    constexpr double kAskew = 0.3;
    for (const End& end : ends) {
        constexpr double kBeside = 0.01, kBefore = 0.03;  // what it runs along, and what it leads to
        constexpr double kJoined = 0.01;  // of the gap: there it goes on into the next piece of its curve
        double off2 = kBefore * kBefore * end.size * end.size;
        const int32_t nearest = tree.nearest(end.at, off2, [&](int32_t other) {
            if (other == end.curve) return end.length2;
            if (!searches[other]) searches[other].emplace(curves[other].curve);
            nurbs::CurvePoint found;
            if (!searches[other]->closest(end.at.data(), found)) return HUGE_VAL;
            const qxLinear::Normal way(nurbs::wayAt(*curves[other].curve, found.t));
            const bool isFar = found.distance > kBeside * end.size;
            return isFar && cross(way, end.way).length() < kAskew ? HUGE_VAL
                                                                  : found.distance * found.distance;
        });
        if (nearest >= 0 && off2 > kJoined * kJoined * gap * gap && isLoose(end, off2))
            most = std::max(most, std::sqrt(off2));
    }

    // Two loose ends that make a corner may be farther apart. Side by side they are only as long as each other.
    const qx::BoxTree corners(ends.size(), [&](int32_t i) { return qx::Box(ends[i].at, ends[i].at); });
    for (const End& end : ends) {
        constexpr double kNear = 0.03;
        double off2 = kNear * kNear * end.size * end.size;
        const int32_t nearest = corners.nearest(end.at, off2, [&](int32_t i) {
            const End& other = ends[i];
            const double its2 = distance2(other.at, end.at);
            const bool isCorner = other.curve != end.curve &&
                                  its2 < kNear * kNear * other.size * other.size &&
                                  cross(other.way, end.way).length() > kAskew;
            return isCorner ? its2 : HUGE_VAL;
        });
        if (nearest >= 0 && isLoose(end, off2) && isLoose(ends[nearest], off2))
            most = std::max(most, std::sqrt(off2));
    }
    return most;
}

int countIdle(const std::vector<Source>& curves, const Graph& graph) {
    constexpr size_t kCrossing = 3;
    qx::Groups<int> groups(graph.vertices.size());
    for (const Edge& edge : graph.edges) groups.join(edge.vertices[0], edge.vertices[1]);
    std::vector<Point> crossings;
    std::set<int> crossed;
    for (int v = 0; v < std::ssize(graph.vertices); ++v)
        if (graph.vertices[v].ends.size() >= kCrossing)
            crossings.push_back(graph.vertices[v].at), crossed.insert(groups.of(v));
    // A flat outline by itself is a plate among others. Where these lead out of its plane, it is a lid on nothing, as each bowed ring is.
    const auto isLoneLid = [&](const Face& face) {
        constexpr double kOff = 0.01, kCorner = 0.3;
        const Edge& edge = graph.edges[face.sides[0].parts[0].edge];
        if (face.holeIn >= 0 || crossed.contains(groups.of(edge.vertices[0]))) return false;
        const qxLinear::Vector up = planeOf(graph, face);
        if (!(up.length() > 0))
            return !crossings.empty() &&
                   std::ranges::all_of(face.turns, [](double turn) { return std::abs(turn) < kCorner; });
        const Point& at = graph.vertices[edge.vertices[0]].at;
        return std::ranges::any_of(crossings, [&](const Point& crossing) {
            return std::abs(dot(up, crossing - at)) > kOff * edge.length;
        });
    };
    std::set<int> bounding, used, unused;
    for (const Face& face : graph.faces)
        if (!isLoneLid(face))
            for (const Side& side : face.sides) bounding.insert(side.parts[0].edge);
    // What sticks out behind its last crossing was drawn too long, and what leaves one beside another curve runs along that.
    const auto isSpare = [&](int e) {
        constexpr double kAlike = 0.99;
        return std::ranges::any_of(std::array{false, true}, [&](bool isEnd) {
            const std::vector<std::pair<int, bool>>& ends =
                graph.vertices[graph.edges[e].vertices[isEnd]].ends;
            const qxLinear::Vector way = graph.wayFrom({e, isEnd});
            return ends.size() < kCrossing || std::ranges::any_of(ends, [&](const auto& other) {
                       return other.first != e && dot(graph.wayFrom(other), way) > kAlike;
                   });
        });
    };
    for (int e = 0; e < std::ssize(graph.edges); ++e) {
        const Edge& edge = graph.edges[e];
        if (bounding.contains(e))
            used.insert(edge.curves.begin(), edge.curves.end());
        else if (!isSpare(e))
            unused.insert(edge.curves.begin(), edge.curves.end());
    }
    const auto isTip = [&](int i) {  // drawn as a point, it bounds nothing by itself
        return MO_is_point(*curves[i].curve) &&
               std::ranges::any_of(graph.vertices, [&](const Vertex& vertex) {
                   return !vertex.ends.empty() && std::ranges::count(vertex.sources, i) > 0;
               });
    };
    int idle = 0;
    for (int i = 0; i < std::ssize(curves); ++i)
        idle += (!used.contains(i) && !isTip(i)) || unused.contains(i);
    return idle;
}

}  // namespace curvenet
