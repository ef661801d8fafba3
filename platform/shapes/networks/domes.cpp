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

using Ends = std::vector<std::pair<int, bool>>;  ///< of edges

/// Where the other half of a drawing goes on.
struct Mirror {
    Point at;
    Vector across;

    Point image(const Point& place) const { return place - 2 * dot(place - at, across) * across; }
    void addImages(std::vector<Point>& places) const {
        for (size_t i = 0, count = places.size(); i < count; ++i) places.push_back(image(places[i]));
    }
};

/// Faces that go on into each other, and what lies round them.
struct Dome {
    std::vector<int> faces;
    std::set<int> edges, crossings;
    std::set<int> ring;              ///< the edges round it
    bool isWhole = false;            ///< or else a part of one, as an eighth of a ball
    std::optional<Mirror> mirror{};  ///< of a whole one of which only a half is drawn

    void take(const Graph& graph, int face) {
        faces.push_back(face);
        for (const Side& side : graph.faces[face].sides)
            for (const Part& part : side.parts) {
                edges.insert(part.edge);
                if (!ring.erase(part.edge)) ring.insert(part.edge);
                for (const int v : graph.edges[part.edge].vertices) crossings.insert(v);
            }
    }
    /// By its crossings
    std::map<int, Ends> endsInRing(const Graph& graph) const {
        std::map<int, Ends> ends;
        for (const int edge : ring)
            for (const bool isEnd : {false, true})
                ends[graph.edges[edge].vertices[isEnd]].emplace_back(edge, isEnd);
        return ends;
    }
};

bool goesStraightOn(const Graph& graph, const Ends& ends) {
    constexpr double kStraight = -0.99;
    return ends.size() == 2 && dot(graph.wayFrom(ends[0]), graph.wayFrom(ends[1])) < kStraight;
}

/// Whether it has a smooth ring and lines from there, but no hole.
bool isWhole(const Graph& graph, const Dome& dome) {
    const std::map<int, Ends> ring = dome.endsInRing(graph);
    if (!std::ranges::all_of(ring, [&](const auto& its) { return goesStraightOn(graph, its.second); }))
        return false;
    return dome.edges.size() > ring.size() &&
           dome.faces.size() + dome.crossings.size() == dome.edges.size() + 1;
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
        if (face.isFloor || face.woven) others.insert(name);
        Dome& dome = all[name];
        dome.take(graph, f);
    }
    std::vector<Dome> domes;
    for (auto& [name, dome] : all) {
        const auto liesOnNeighbour = [&](int edge) { return graph.edges[edge].neighbour != nullptr; };
        if (others.contains(name) || std::ranges::any_of(dome.ring, liesOnNeighbour)) continue;
        dome.isWhole = isWhole(graph, dome);
        if (dome.isWhole || hasClearCorners(graph, dome)) domes.push_back(std::move(dome));
    }
    return domes;
}

/// Its ring may end at a mirror in which the other half goes on: then sides that lead from there to the top are no part of it.
bool takeAsHalf(const Graph& graph, Dome& dome, int top) {
    std::erase_if(dome.ring, [&](int e) {
        return graph.edges[e].isInMirror && std::ranges::count(graph.edges[e].vertices, top) == 1;
    });
    const std::map<int, Ends> ring = dome.endsInRing(graph);
    if (dome.ring.size() != dome.faces.size() || ring.size() != dome.faces.size() + 1) return false;
    std::vector<Point> cuts;
    for (const auto& [crossing, ends] : ring)
        if (ends.size() == 1)
            cuts.push_back(graph.vertices[crossing].at);
        else if (!goesStraightOn(graph, ends))
            return false;
    if (cuts.size() != 2) return false;
    const Point& at = graph.vertices[top].at;
    dome.mirror = {at, unit(cross(cuts[0] - at, cuts[1] - at))};
    return true;
}

/// What lies round a crossing up to the next ring, where a larger body goes on, as at both ends of an egg. Halves may end there.
std::vector<Dome> capsIn(const Graph& graph) {
    std::vector<char> isUsable;
    for (const Face& face : graph.faces)
        isUsable.push_back(face.sides.size() == 3 && !face.isFloor && !face.woven && face.holeIn < 0);
    for (const Face& face : graph.faces)
        if (face.holeIn >= 0) isUsable[face.holeIn] = false;
    std::vector<Dome> caps;
    for (int top = 0; top < static_cast<int>(graph.vertices.size()); ++top) {
        std::set<int> round;
        for (const auto& [edge, isEnd] : graph.vertices[top].ends)
            round.insert(graph.edges[edge].faces, graph.edges[edge].faces + 2);
        const bool isOpen = round.erase(-1) > 0;
        if (round.empty() || !std::ranges::all_of(round, [&](int f) { return isUsable[f]; })) continue;
        Dome cap;
        for (const int f : round) cap.take(graph, f);
        const bool goesOn = std::ranges::any_of(cap.ring, [&](int e) { return !graph.edges[e].isRim(); });
        cap.isWhole = isOpen ? takeAsHalf(graph, cap, top) : goesOn && isWhole(graph, cap);
        // Faces that only follow their crossings would leave an exact ring as far as another one.
        const bool suitsBehind = std::ranges::all_of(cap.ring, [&](int e) {
            const Edge& edge = graph.edges[e];
            return edge.neighbour ||
                   std::ranges::all_of(edge.faces, [&](int f) { return f < 0 || isUsable[f]; });
        });
        if (cap.isWhole && suitsBehind) caps.push_back(std::move(cap));
    }
    return caps;
}

/// A half that goes on in its mirror image has to stand upright there.
bool meetsMirror(const Graph& graph, const Dome& dome, const Sheet& sheet, const Vector& across) {
    constexpr int kSteps = 8;
    constexpr double kUpright = 0.01;
    return std::ranges::all_of(dome.edges, [&](int number) {
        const Edge& edge = graph.edges[number];
        for (int k = 0; edge.isInMirror && k <= kSteps; ++k) {
            const auto d = derivativesAt(*edge.curve, double(k) / kSteps);
            const Vector normal = sheet.groundAt(Point(d[0]), d[1], JointOrder::Tangent).normal;
            if (std::abs(dot(normal, across)) > kUpright) return false;
        }
        return true;
    });
}

/// By how much places lie farther below the ball than those of a line that are as far from the top, or less far: hardly any where the body
/// is turned, or was before it was stretched.
double offTurned(const HalfBall& ball, const std::vector<Point>& line, const std::vector<Point>& places) {
    const auto seenFromTop = [&](const Point& place) {
        const Point spread = ball.spread(place);
        return std::array{std::hypot(spread[0], spread[1]), spread[2]};
    };
    std::vector<std::array<double, 2>> profile;
    for (const Point& place : line) profile.push_back(seenFromTop(place));
    std::ranges::sort(profile);
    double most = 0;
    for (const Point& place : places) {
        const auto [way, height] = seenFromTop(place);
        const auto next = std::upper_bound(profile.begin() + 1, profile.end() - 1, std::array{way, height});
        const auto [from, low] = next[-1];
        const auto [to, high] = *next;
        const double its = std::lerp(low, high, to > from ? (way - from) / (to - from) : 0);
        most = std::max(most, std::abs(its - height));
    }
    return most;
}

/// By less than this a turned body may leave that.
constexpr double kTurned = 0.01;

/// So far behind a dome's ring what lies there tells how steep it is: as the ball is seen spread out, with the ring at 1.
bool isBehindRing(const HalfBall& ball, const Point& place) {
    constexpr double kFar = 1.3;
    const Point seen = ball.spread(place);
    return std::hypot(seen[0], seen[1]) < kFar;
}

/// Whether another half goes on below it.
bool standsOnMirror(const Graph& graph, const Dome& dome) {
    return dome.isWhole && !dome.mirror &&
           std::ranges::all_of(dome.ring, [&](int e) { return graph.edges[e].isInMirror; });
}

/// The ball near a dome's curves.
struct Below {
    HalfBall ball;
    std::vector<Point> places;  ///< along the curves
    Vector up;
    double offTurned;

    /// Null where the curves lie over no ball.
    static std::optional<Below> of(const Graph& graph, const Dome& dome) {
        constexpr int kSteps = 50;
        std::vector<Point> places, line;
        std::vector<std::array<Vector, 2>> ring;  // and how it goes on
        for (const int number : dome.edges) {
            const zq_spline& curve = *graph.edges[number].curve;
            const bool isRound = dome.ring.contains(number);
            for (int k = 0; k < kSteps; ++k) {
                const auto d = derivativesAt(curve, (k + 0.5) / kSteps);
                places.emplace_back(d[0]);
                if (isRound) ring.push_back({d[0], d[1]});
            }
            if (isRound || !line.empty()) continue;
            for (int k = 0; k <= kSteps; ++k) line.emplace_back(derivativesAt(curve, double(k) / kSteps)[0]);
        }
        if (dome.mirror) {
            dome.mirror->addImages(places);
            for (size_t i = 0, count = ring.size(); i < count; ++i) {
                const auto [at, way] = ring[i];
                ring.push_back({Vector(dome.mirror->image(Point(at))),
                                way - 2 * dot(way, dome.mirror->across) * dome.mirror->across});
            }
        }
        Vector sum, up;
        double length = 0;
        for (const auto& [at, way] : ring) sum += way.length() * at, length += way.length();
        Vector middle = sum / length;
        if (!dome.isWhole) {  // from between its corners a part is seen to bulge
            middle = {};
            for (const int v : dome.crossings) middle += Vector(graph.vertices[v].at) / dome.crossings.size();
        }
        for (const auto& [at, way] : ring) {
            const Vector area = cross(at - middle, way) / (2 * kSteps);
            up += dot(up, area) < 0 ? -area : area;
        }
        const bool isUpright = standsOnMirror(graph, dome);
        const std::optional<HalfBall> ball = HalfBall::near(places, Point(middle), up, isUpright);
        if (!ball) return std::nullopt;
        // Over a squarish rim, or under lines that run out level, the sheet would have dents. Where it stands upright all round it has none.
        constexpr double kOn = 1e-4;
        const double near = isUpright ? 0.2 : 0.1;
        const auto isNear = [&](const Point& place) {
            return std::abs(ball->onBall(place).length() - 1) < (dome.isWhole ? near : kOn);
        };
        const double off = dome.isWhole ? curvenet::offTurned(*ball, line, places) : HUGE_VAL;
        if (!(off < kTurned) && !std::ranges::all_of(places, isNear)) return std::nullopt;
        return Below{*ball, std::move(places), up, off};
    }
};

/// Whether what lies behind its ring bends otherwise, as a wall does below a dome: then that tells nothing of it.
bool endsAtRing(const Graph& graph, const Dome& dome) {
    return std::ranges::any_of(dome.ring, [&](int e) { return graph.edges[e].isTangent; });
}

/// Whether all that goes on behind its ring has its surface already.
bool isKnownBehind(const Graph& graph, const Dome& dome) {
    return std::ranges::all_of(dome.ring,
                               [&](int e) { return graph.edges[e].neighbour || graph.edges[e].isInMirror; });
}

/// How steep it is at the ring is told by lines that go on behind that, and by the surface there.
void addPlacesBehind(const Graph& graph, const Dome& dome, Below& below) {
    constexpr int kSteps = 50;
    constexpr double kBeside = 0.02;  // of the dome
    std::vector<Point> behind;
    for (const int v : dome.crossings)
        for (const auto& [edge, isEnd] : graph.vertices[v].ends)
            for (int k = 0; k < kSteps && !dome.edges.contains(edge); ++k) {
                const double t = (k + 0.5) / kSteps;
                const Point place(derivativesAt(*graph.edges[edge].curve, isEnd ? 1 - t : t)[0]);
                if (!isBehindRing(below.ball, place)) break;
                behind.push_back(place);
            }
    for (const int number : dome.ring) {
        const Edge& edge = graph.edges[number];
        for (int k = 0; k < kSteps && edge.neighbour; ++k) {
            const double t = (k + 0.5) / kSteps;
            const JointGround ground = edge.groundAt(t, JointOrder::Curvature);
            Vector aside = cross(ground.normal, derivativesAt(*edge.curve, t)[1]);
            if (!aside.normalize()) continue;
            const double far = kBeside * std::sqrt(below.up.length());
            for (const double s : {-far, far})
                behind.push_back(ground.place + s * aside +
                                 s * s / 2 * dot(ground.height.second(aside), aside) * ground.normal);
        }
    }
    if (dome.mirror) dome.mirror->addImages(behind);
    below.places.insert(below.places.end(), behind.begin(), behind.end());
}

/// Another half goes on below it: so it stands upright all along its ring.
void addOtherHalf(const Graph& graph, const Dome& dome, Below& below) {
    constexpr int kSteps = 50;
    constexpr double kBeside = 0.02;  // radians
    std::vector<Point> ring, behind;
    for (const int e : dome.ring)
        for (int k = 0; k < kSteps; ++k)
            ring.emplace_back(derivativesAt(*graph.edges[e].curve, (k + 0.5) / kSteps)[0]);
    const Mirror mirror{ring[0], unit(below.up)};
    for (const Point& place : below.places)
        if (const Point image = mirror.image(place); isBehindRing(below.ball, image)) behind.push_back(image);
    for (const Point& place : ring)
        for (const double angle : {-kBeside, kBeside}) behind.push_back(below.ball.beside(place, angle));
    below.places.insert(below.places.end(), behind.begin(), behind.end());
}

/// Those that are turned, those that end at their ring, and those behind which the body is known. Four lines and a ring could as well be two
/// rings and two lines: the way in which the body is turned comes first.
std::vector<std::pair<Dome, Below>> roundCapsIn(const Graph& graph) {
    std::vector<std::pair<Dome, Below>> caps;
    for (Dome& cap : capsIn(graph)) {
        std::optional<Below> below = Below::of(graph, cap);
        const bool isAlone = endsAtRing(graph, cap);
        if (!below || !(isAlone || isKnownBehind(graph, cap) || below->offTurned < kTurned)) continue;
        if (!isAlone) addPlacesBehind(graph, cap, *below);
        caps.emplace_back(std::move(cap), std::move(*below));
    }
    std::ranges::stable_sort(caps, {}, [](const auto& its) { return its.second.offTurned; });
    return caps;
}

void lay(Graph& graph, const Dome& dome, const std::shared_ptr<const Sheet>& sheet) {
    for (const int f : dome.faces) graph.faces[f].sheet = sheet;
    for (const int e : dome.edges)
        if (Edge& edge = graph.edges[e]; !edge.sheet && !edge.neighbour) edge.sheet = sheet;
    for (const int v : dome.crossings) {
        Vertex& vertex = graph.vertices[v];
        if (vertex.isFixed) continue;
        const JointGround ground = sheet->groundAt(vertex.at, {}, JointOrder::Change);
        vertex.lieOn({&ground, 1});
    }
}

}  // namespace

void layDomes(Graph& graph, double gap) {
    std::set<int> taken;
    const auto isTaken = [&](const Dome& dome) {
        return std::ranges::any_of(dome.faces, [&](int f) { return taken.contains(f); });
    };
    const auto layOver = [&](const Dome& dome, Below below) {
        const double size = std::sqrt(below.up.length());
        const Vector across = dome.mirror ? dome.mirror->across : unit(below.up);
        const auto sheetOver = [&] {
            auto sheet = Sheet::over(below.ball, below.places, exactGap(gap, size) / 10 / size);
            return sheet && dome.isWhole && !meetsMirror(graph, dome, *sheet, across) ? nullptr : sheet;
        };
        std::shared_ptr<const Sheet> sheet = sheetOver();
        if (!sheet && standsOnMirror(graph, dome)) addOtherHalf(graph, dome, below), sheet = sheetOver();
        if (!sheet) return;
        taken.insert(dome.faces.begin(), dome.faces.end());
        lay(graph, dome, sheet);
    };
    const std::vector<Dome> domes = domesIn(graph);
    for (const auto& [cap, below] : roundCapsIn(graph))
        if (!isTaken(cap)) layOver(cap, below);
    for (const Dome& dome : domes) {
        if (isTaken(dome)) continue;
        for (const int f : dome.faces)
            if (dome.isWhole) graph.underDomes.insert(graph.faces[f].loop);
        if (const auto below = Below::of(graph, dome)) layOver(dome, *below);
    }
    if (!taken.empty()) graph.findShapes();
}

}  // namespace curvenet
