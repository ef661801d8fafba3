// Corners of folds have no plane in which their edges lie. Seen from the wrong side, edges of different faces change places.
#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <tuple>

#include "shapes/networks/graph.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

using End = std::pair<int, bool>;  ///< an edge, and whether it ends there

constexpr double kInLine = 0.1;

/// Leaves one edge on its left, and always turns left as far as the plane of the face allows. Where that comes back along the other, tells
/// how far it turns on the way. Where a rim turns down steeply, its face and the wall below it both lie nearly in that plane: the one that
/// lies in it best goes on.
std::optional<double> turnRound(const Graph& graph, const End& first, const End& last, Vector normal) {
    // From a square corner up to a round outline a wall turns by 45 degrees.
    constexpr double kSamePlane = 0.7, kSameSheet = 0.02;
    constexpr double kTouch = 0.02;  // edges that lean together have a plane, unlike those that run on
    struct Way {
        End end;
        double turn, lean;
        Vector plane;
        double turnBefore;  ///< of the edge that leads there
    };
    /// Above 0 where an edge leaves the plane on the side on which the last one does.
    const auto sideOfLast = [&](const End& end) {
        constexpr double kLevel = 0.02;
        const double its = dot(graph.wayFrom(last), normal);
        return std::abs(its) > kLevel ? its * dot(graph.wayFrom(end), normal) : 0;
    };
    const auto isAbove = [&](const End& end, const End& other) {
        const Vector way = graph.wayFrom(end), its = graph.wayFrom(other);
        return dot(way, its) > 0 && std::abs(dot(normal, cross(way, its))) < kSameSheet;
    };
    constexpr int kMostSides = 100;
    const Vector corner = normal;
    End leaving = first;
    Part before{last.first, !last.second};
    double turn = 0;
    for (int side = 0; side < kMostSides; ++side) {
        const End arriving{leaving.first, !leaving.second};
        const Edge& edge = graph.edges[leaving.first];
        const Part part{leaving.first, leaving.second};
        const auto carriedTo = [&](const End& next) {
            return carriedAlong(graph, before, part, {next.first, next.second}, normal);
        };
        if (arriving == last) {
            const EndOfSide its = carriedTo(first);
            return dot(its.normal, corner) > kSamePlane ? std::optional(turn + its.turn) : std::nullopt;
        }
        const Vector in = -graph.wayFrom(arriving);
        std::vector<Way> ways;
        double least[] = {HUGE_VAL, HUGE_VAL};  // of those that turn right, and left
        Vector sheets[2];                       // their planes
        for (const End& end : graph.vertices[edge.vertices[arriving.second]].ends) {
            if (end == arriving) continue;
            const Vector out = graph.wayFrom(end);
            const auto [up, turnBefore] = carriedTo(end);
            Vector across = cross(in, out);
            const double turn = std::atan2(dot(up, across), dot(in, out));
            if (!(across.length() > (dot(in, out) < 0 ? kTouch : kInLine))) {
                ways.push_back({end, turn, 0, up, turnBefore});
                continue;
            }
            across.normalize();
            const double agreement = dot(across, up), lean = cross(across, up).length();
            if (std::abs(agreement) < kSamePlane) continue;
            ways.push_back({end, turn, lean, agreement < 0 ? -across : across, turnBefore});
            if (lean < least[turn > 0]) least[turn > 0] = lean, sheets[turn > 0] = ways.back().plane;
        }
        // How the plane comes there depends on what goes on, so edges in one plane may lean unlike.
        const auto others = std::ranges::stable_partition(ways, [&](const Way& way) {
            return way.lean <= least[way.turn > 0] + kSameSheet ||
                   cross(way.plane, sheets[way.turn > 0]).length() <= kSameSheet;
        });
        auto next = std::ranges::max_element(ways.begin(), others.begin(), {}, &Way::turn);
        if (next == others.begin()) return std::nullopt;
        // Corners of a flat rim tell its plane, but not whether the face rises from it or falls: its last edge does.
        if (sideOfLast(next->end) < 0) {
            const auto above = std::ranges::find_if(
                ways, [&](const Way& way) { return sideOfLast(way.end) > 0 && isAbove(way.end, next->end); });
            if (above != ways.end()) next = above;
        }
        if (next->end == first) return std::nullopt;
        turn += next->turnBefore + next->turn;
        before = part, leaving = next->end, normal = next->plane;
    }
    return std::nullopt;
}

/// The plane in which a face leaves one edge on its left and comes back along the other. 0 where there is none. Of edges in line with each
/// other only the next corner tells it. A loop that turns right goes round a face that has a corner outwards there: that is seen from behind.
Vector planeBetween(const Graph& graph, const End& first, const End& last) {
    std::vector<Vector> planes{cross(graph.wayFrom(first), graph.wayFrom(last))};
    if (planes[0].length() < kInLine) {
        planes.clear();
        const Edge& edge = graph.edges[first.first];
        const End arriving{first.first, !first.second};
        for (const End& end : graph.vertices[edge.vertices[arriving.second]].ends)
            if (const Vector plane = cross(-graph.wayFrom(arriving), graph.wayFrom(end));
                plane.length() >= kInLine)
                planes.push_back(carried(*edge.curve, plane, arriving.second));
    }
    for (Vector& plane : planes) {
        if (!plane.normalize()) continue;
        if (const std::optional<double> turn = turnRound(graph, first, last, plane))
            return *turn < -std::numbers::pi ? -plane : plane;
    }
    return {};
}

/// Evenly over a half of the ball: from the other half everything is seen in the mirror.
std::vector<Vector> directions() {
    constexpr int kCount = 200;
    std::vector<Vector> all;
    for (int i = 0; i < kCount; ++i) {
        const double z = (i + 0.5) / kCount, r = std::sqrt(1 - z * z),
                     angle = i * std::numbers::phi * 2 * std::numbers::pi;
        all.emplace_back(r * std::cos(angle), r * std::sin(angle), z);
    }
    return all;
}

/// Edges in the order in which they are seen, counterclockwise.
std::vector<int> seenFrom(const std::vector<Vector>& ways, const Vector& up) {
    const Vector x = up.orthogonalVector(), y = cross(up, x);
    std::vector<std::pair<double, int>> round;
    for (int i = 0; i < static_cast<int>(ways.size()); ++i)
        round.emplace_back(std::atan2(dot(ways[i], y), dot(ways[i], x)), i);
    std::ranges::sort(round);
    std::vector<int> order;
    for (const auto& [angle, i] : round) order.push_back(i);
    return order;
}

}  // namespace

bool haveOneOrder(const Graph& graph, const Vertex& vertex, double leastRise) {
    std::vector<Vector> ways;
    for (const End& end : vertex.ends) ways.push_back(graph.wayFrom(end));
    constexpr double kNothing = 1e-6;
    const auto rises = [&](const Vector& way) { return dot(way, vertex.normal) >= leastRise - kNothing; };
    if (!std::ranges::all_of(ways, rises)) return false;
    const std::vector<int> order = seenFrom(ways, vertex.normal);
    for (size_t k = 0; k < order.size(); ++k) {
        const Vector side = cross(ways[order[k]], ways[order[(k + 1) % order.size()]]);
        if (std::ranges::any_of(ways, [&](const Vector& way) { return dot(side, way) < -kNothing; }))
            return false;
    }
    return true;
}

std::optional<Vector> clearerView(const Graph& graph, const Vertex& vertex) {
    const int count = static_cast<int>(vertex.ends.size());
    constexpr double kPointed = 0.01;
    if (vertex.ends.size() < kAnyOrder || haveOneOrder(graph, vertex, kPointed)) return std::nullopt;
    std::vector<Vector> ways;
    for (const End& end : vertex.ends) ways.push_back(graph.wayFrom(end));
    std::map<std::pair<int, int>, Vector> known;
    const auto planeOf = [&](int i, int k) {
        const auto [a, b] = std::minmax(i, k);
        const auto [found, isNew] = known.insert({{a, b}, {}});
        // What only seems to close, over a fold, does so one way round.
        if (isNew && planeBetween(graph, vertex.ends[b], vertex.ends[a]).length() > 0)
            found->second = planeBetween(graph, vertex.ends[a], vertex.ends[b]);
        return i < k ? found->second : -found->second;
    };
    /// How many faces there are, whether the only gap between them is a border that runs straight on, as where a lip ends beside a flat wall,
    /// and how far the view is from seeing a face from the side.
    struct View {
        int faces;
        bool isBorder;
        double least;
        auto operator<=>(const View&) const = default;
    };
    constexpr double kFromTheSide = 0.01;  // rounding would tell the order of its edges
    constexpr double kRunsOn = 0.9999;
    const auto viewFrom = [&](const Vector& up) {
        View view{0, false, 1};
        const std::vector<int> order = seenFrom(ways, up);
        for (int k = 0; k < count; ++k) {
            const int i = order[k], next = order[(k + 1) % count];
            const double facing = dot(planeOf(i, next), up);
            if (facing < kFromTheSide) {
                view.isBorder |= dot(ways[i], ways[next]) < -kRunsOn;
                continue;
            }
            ++view.faces, view.least = std::min(view.least, facing);
        }
        view.isBorder &= view.faces == count - 1;
        return view;
    };
    View most = viewFrom(vertex.normal);
    // Where edges run on into each other, that order leaves one thing open: which side of them is the border.
    if (most.faces == count || (most.faces < count - 1 && haveOneOrder(graph, vertex, 0)))
        return std::nullopt;
    const View before = most;
    Vector best;
    static const std::vector<Vector> all = directions();
    const auto tryView = [&](const Vector& up) {
        if (const View view = viewFrom(up); view > most) most = view, best = up;
    };
    std::ranges::for_each(all, tryView);
    // Where a steep rim and a wall lean together, only a view from between their edges may tell these apart.
    for (int i = 0; i < count; ++i)
        for (int k = 0; k < i; ++k)
            if (Vector between = ways[i] + ways[k]; between.length() > kFromTheSide)
                between.normalize(), tryView(between);
    const bool isClearer = std::tie(most.faces, most.isBorder) > std::tie(before.faces, before.isBorder);
    return isClearer ? std::optional(best) : std::nullopt;
}

}  // namespace curvenet
