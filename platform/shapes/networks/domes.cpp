// Rims with lines that only cross at the top.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numbers>
#include <optional>
#include <set>

#include "base/groups.h"
#include "shapes/networks/graph.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// Faces that go on into each other, and what lies round them.
struct Dome {
    std::vector<int> faces;
    std::set<int> edges, crossings;
    bool isWhole = false;  ///< or else a part of one, as an eighth of a ball
};

/// Whether it consists of a smooth rim and of lines from there that meet in one crossing, or of one line from side to side.
bool isWhole(const Graph& graph, const Dome& dome) {
    std::map<int, std::vector<std::pair<int, bool>>> rim;  // the ends at each of its crossings
    size_t lines = 0;
    for (const int number : dome.edges) {
        const Edge& edge = graph.edges[number];
        lines += !edge.isRim();
        for (const bool end : {false, true})
            if (edge.isRim()) rim[edge.vertices[end]].emplace_back(number, end);
    }
    constexpr double kStraight = -0.99;
    for (const auto& [crossing, ends] : rim)
        if (ends.size() != 2 || dot(graph.wayFrom(ends[0]), graph.wayFrom(ends[1])) > kStraight) return false;
    if (rim.size() != dome.faces.size()) return false;
    const size_t inside = dome.crossings.size() - rim.size();
    return inside == 0 ? lines == 1 : inside == 1 && lines == dome.faces.size();
}

/// Three sides tell on which ellipsoid they lie, if there is one; a ring doesn't. In narrow corners fields know as much.
bool hasClearCorners(const Graph& graph, const Dome& dome) {
    constexpr double kCorner = 0.3, kNarrow = 0.6;  // radians
    return std::ranges::all_of(dome.faces, [&](int f) {
        const std::vector<double>& turns = graph.faces[f].turns;
        return turns.size() == 3 && std::ranges::min(turns) > kCorner &&
               std::ranges::max(turns) < std::numbers::pi - kNarrow;
    });
}

std::vector<Dome> domesIn(const Graph& graph) {
    const int count = static_cast<int>(graph.faces.size());
    qx::Groups<int> groups(count);
    for (const Edge& edge : graph.edges)
        if (edge.faces[0] >= 0 && edge.faces[1] >= 0) groups.join(edge.faces[0], edge.faces[1]);
    std::set<int> others;
    std::map<int, Dome> all;
    for (int f = 0; f < count; ++f) {
        const Face& face = graph.faces[f];
        const int name = groups.of(f);
        if (face.holeIn >= 0) others.insert({name, groups.of(face.holeIn)});
        if (face.isFloor || face.woven || face.sides.size() > 3) others.insert(name);
        Dome& dome = all[name];
        dome.faces.push_back(f);
        for (const Side& side : face.sides)
            for (const Part& part : side.parts) {
                dome.edges.insert(part.edge);
                if (graph.edges[part.edge].neighbour) others.insert(name);
                for (const int v : graph.edges[part.edge].vertices) dome.crossings.insert(v);
            }
    }
    std::vector<Dome> domes;
    for (auto& [name, dome] : all) {
        if (others.contains(name)) continue;
        dome.isWhole = isWhole(graph, dome);
        if (dome.isWhole || hasClearCorners(graph, dome)) domes.push_back(std::move(dome));
    }
    return domes;
}

/// A half that goes on in its mirror image has to stand upright there.
bool meetsMirror(const Graph& graph, const Dome& dome, const Sheet& sheet, const Vector& up) {
    constexpr int kSteps = 8;
    constexpr double kUpright = 0.004;
    return std::ranges::all_of(dome.edges, [&](int number) {
        const Edge& edge = graph.edges[number];
        for (int k = 0; edge.isInMirror && k <= kSteps; ++k) {
            const auto d = derivativesAt(*edge.curve, double(k) / kSteps);
            const Vector normal = sheet.groundAt(Point(d[0]), d[1], JointOrder::Tangent).normal;
            if (std::abs(dot(normal, up)) > kUpright * up.length()) return false;
        }
        return true;
    });
}

/// Whether all places lie as far below the ball as those of a line do that are as far from the top: then the body is turned, or was before
/// it was stretched.
bool isTurned(const HalfBall& ball, const std::vector<Point>& line, const std::vector<Point>& places) {
    constexpr double kSame = 0.01;
    const auto seenFromTop = [&](const Point& place) {
        const Point spread = ball.spread(place);
        return std::array{std::hypot(spread[0], spread[1]), spread[2]};
    };
    std::vector<std::array<double, 2>> profile;
    for (const Point& place : line) profile.push_back(seenFromTop(place));
    std::ranges::sort(profile);
    return std::ranges::all_of(places, [&](const Point& place) {
        const auto [way, height] = seenFromTop(place);
        const auto next = std::upper_bound(profile.begin() + 1, profile.end() - 1, std::array{way, height});
        const auto [from, low] = next[-1];
        const auto [to, high] = *next;
        return std::abs(std::lerp(low, high, to > from ? (way - from) / (to - from) : 0) - height) < kSame;
    });
}

/// Null where the curves lie over no ball.
std::shared_ptr<const Sheet> sheetOver(const Graph& graph, const Dome& dome, double gap) {
    constexpr int kSteps = 50;
    std::vector<Point> places, line;
    std::vector<std::array<Vector, 2>> rim;  // and how it goes on
    for (const int number : dome.edges) {
        const Edge& edge = graph.edges[number];
        for (int k = 0; k < kSteps; ++k) {
            const auto d = derivativesAt(*edge.curve, (k + 0.5) / kSteps);
            places.emplace_back(d[0]);
            if (edge.isRim()) rim.push_back({d[0], d[1]});
        }
        if (edge.isRim() || !line.empty()) continue;
        for (int k = 0; k <= kSteps; ++k)
            line.emplace_back(derivativesAt(*edge.curve, double(k) / kSteps)[0]);
    }
    Vector sum, up;
    double length = 0;
    for (const auto& [at, way] : rim) sum += way.length() * at, length += way.length();
    Vector middle = sum / length;
    if (!dome.isWhole) {  // from between its corners a part is seen to bulge
        middle = {};
        for (const int v : dome.crossings) middle += Vector(graph.vertices[v].at) / dome.crossings.size();
    }
    for (const auto& [at, way] : rim) {
        const Vector area = cross(at - middle, way) / (2 * kSteps);
        up += dot(up, area) < 0 ? -area : area;
    }
    const double size = std::sqrt(up.length());
    const std::optional<HalfBall> ball = HalfBall::near(places, Point(middle), up);
    // Over a squarish rim, or under lines that run out level, the sheet would have dents.
    constexpr double kNear = 0.05, kOn = 1e-4;
    const auto isNear = [&](const Point& place) {
        return std::abs(ball->onBall(place).length() - 1) < (dome.isWhole ? kNear : kOn);
    };
    if (!ball || !(std::ranges::all_of(places, isNear) || (dome.isWhole && isTurned(*ball, line, places))))
        return nullptr;
    const auto sheet = Sheet::over(*ball, places, exactGap(gap, size) / 10 / size);
    return sheet && (!dome.isWhole || meetsMirror(graph, dome, *sheet, up)) ? sheet : nullptr;
}

}  // namespace

void layDomes(Graph& graph, double gap) {
    bool isAny = false;
    for (const Dome& dome : domesIn(graph)) {
        for (const int f : dome.faces)
            if (dome.isWhole) graph.underDomes.insert(graph.faces[f].loop);
        const std::shared_ptr<const Sheet> sheet = sheetOver(graph, dome, gap);
        if (!sheet) continue;
        isAny = true;
        for (const int f : dome.faces) graph.faces[f].sheet = sheet;
        for (const int e : dome.edges) graph.edges[e].sheet = sheet;
        for (const int v : dome.crossings) {
            Vertex& vertex = graph.vertices[v];
            vertex.lieOn(sheet->groundAt(vertex.at, {}, JointOrder::Change));
        }
    }
    if (isAny) graph.findShapes();
}

}  // namespace curvenet
