// Which edges of a curve network enclose faces.
#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <numeric>
#include <set>
#include <utility>

#include "nurbs/evaluate/places.h"
#include "shapes/networks/walked_loops.h"

using qxLinear::Vector;

namespace curvenet {

Vector wayAt(const Graph& graph, const Part& part, bool atEnd) {
    Vector way = derivativesAt(*graph.edges[part.edge].curve, part.isReversed != atEnd)[1];
    way.normalize();
    return part.isReversed ? -way : way;
}

std::set<int> edgesRound(const Face& face) {
    std::set<int> edges;
    for (const Side& side : face.sides)
        for (const Part& part : side.parts) edges.insert(part.edge);
    return edges;
}

constexpr double kInLine = 0.3;  ///< the sine of an angle: below it two ways tell no plane

EndOfSide carriedAlong(const Graph& graph, const Part& before, const Part& part, const Part& next,
                       const Vector& up) {
    constexpr int kSteps = 20;
    constexpr double kAgainst = 0.95;
    const Vector swept = wayAt(graph, before, true), start = wayAt(graph, part, false);
    const double side = dot(up, cross(swept, start)) < 0 ? -1 : 1;
    const auto angleTo = [&](const Vector& way) {
        return side * std::acos(std::clamp(dot(swept, way), -1., 1.));
    };
    bool isSwept =
        dot(swept, wayAt(graph, next, false)) < -kAgainst && cross(swept, start).length() > kInLine;
    CarriedNormal its(up, start);
    double turn = 0;
    for (int step = 1; step <= kSteps; ++step) {
        Vector way = derivativesAt(*graph.edges[part.edge].curve, part.parameterAt(double(step) / kSteps))[1];
        way.normalize();
        if (part.isReversed) way = -way;
        turn += its.turnTo(way);
        isSwept &= cross(swept, way).length() > kInLine;
    }
    if (!isSwept) return {its.normal, turn};
    Vector normal = side * cross(swept, its.way);
    normal.normalize();
    return {normal, angleTo(its.way) - angleTo(start)};
}

namespace {

constexpr double kPi = std::numbers::pi;
constexpr double kRoundTwice = 3 * kPi;

/// How far an edge turns to the left in the surface.
double turningOf(const Graph& graph, const Part& part) {
    constexpr int kSteps = 40;
    const Edge& edge = graph.edges[part.edge];
    CarriedNormal its(graph.vertices[edge.vertices[part.isReversed]].normal, wayAt(graph, part, false));
    double turning = 0;
    for (int k = 1; k <= kSteps; ++k) {
        Vector way = derivativesAt(*edge.curve, part.parameterAt(double(k) / kSteps))[1];
        way.normalize();
        turning += its.turnTo(part.isReversed ? -way : way);
    }
    return turning;
}

/// Where it encloses the most, seen from the side on which the loop goes round to the left.
Vector aboveOf(const std::vector<Vector>& places) {
    Vector up;
    for (size_t i = 0; i < places.size(); ++i)
        up += cross(places[i] - places[0], places[(i + 1) % places.size()] - places[0]);
    up.normalize();
    return up;
}
std::vector<Vector> placesRound(const Graph& graph, const Face& face) {
    constexpr int kSteps = 20;
    std::vector<Vector> places;
    for (const Side& side : face.sides)
        for (const Part& part : side.parts)
            for (int step = 0; step < kSteps; ++step)
                places.emplace_back(
                    nurbs::pointAt(*graph.edges[part.edge].curve,
                                   part.parameterAt(std::lerp(part.start, part.end, double(step) / kSteps))));
    return places;
}

/// Whether the sides that meet in a corner go on behind their other ends, as those of an outline do where lines stand on their middles.
bool isBetweenMiddles(const Graph& graph, const Part& side, const Part& next) {
    constexpr double kRunsOn = 0.95;
    const auto goesOn = [&](const Part& its, bool atEnd) {
        const Vector way = atEnd ? wayAt(graph, its, true) : -wayAt(graph, its, false);
        const Vertex& vertex = graph.vertices[graph.edges[its.edge].vertices[its.isReversed != atEnd]];
        return std::ranges::any_of(vertex.ends,
                                   [&](const auto& end) { return dot(graph.wayFrom(end), way) > kRunsOn; });
    };
    return goesOn(side, false) && goesOn(next, true);
}

/// A loop through corners of folds: there the planes of its own corners tell how it turns, not those of the crossings. Answers how far
/// it turns in all; 0 where it runs over a fold, as the rim of a step does.
double turnInOwnPlane(const Graph& graph, Face& face) {
    constexpr double kSamePlane = 0.15, kWall = 0.3, kSpike = 0.02;
    const size_t count = face.sides.size();
    Vector up, corner;
    double sum = 0;
    // Once round to find a plane, and once to measure.
    for (size_t k = 0; k < 2 * count; ++k) {
        const size_t i = k % count;
        // All corners of a narrow strip are nearly in line.
        if (k == count && !(up.length() > 0)) up = aboveOf(graph, face);
        const Part &part = face.sides[i].parts[0], &next = face.sides[(i + 1) % count].parts[0];
        const Part& before = face.sides[(i + count - 1) % count].parts[0];
        const EndOfSide its = carriedAlong(graph, before, part, next, up);
        if (k >= count) sum += its.turn;
        up = its.normal;
        const Vector in = wayAt(graph, part, true), out = wayAt(graph, next, false);
        Vector normal = cross(in, out);
        if (normal.length() > (dot(in, out) < 0 ? kSpike : kInLine)) {
            normal.normalize();
            const double agreement = dot(normal, up);
            // Where nothing else is drawn, an upright wall leads round the corner. Between two of them a line is still to come, unless others
            // stand beside them already.
            const bool isBare =
                graph.vertices[graph.edges[part.edge].vertices[!part.isReversed]].ends.size() == 2;
            if (isBare && !(up.length() > 0)) continue;
            if (up.length() > 0 && std::abs(agreement) < (isBare ? kWall : kSamePlane)) {
                if (!isBare || (dot(normal, corner) < 0 && !isBetweenMiddles(graph, part, next))) return 0;
                corner = normal;
                CarriedNormal wall(up, in);
                const double turn = wall.turnTo(out);
                up = wall.normal;
                if (k >= count) face.turns[i] = std::acos(std::clamp(dot(in, out), -1., 1.)), sum += turn;
                continue;
            }
            up = agreement < 0 ? -normal : normal;
        }
        if (k < count) continue;
        face.turns[i] = std::atan2(dot(up, cross(in, out)), dot(in, out));
        sum += face.turns[i];
    }
    if (sum < 0)
        for (double& turn : face.turns) turn = -turn;
    return std::abs(sum);
}

/// Whether it passes a line on both sides that leaves the plane of an outline at its end. So it joins outlines of different heights, as
/// while a tray is being drawn, and is no cut through one face.
bool climbsLine(const Graph& graph, const Face& face) {
    constexpr double kClimbs = 0.3;
    const size_t count = face.sides.size();
    std::map<int, size_t> passed;
    const auto climbs = [&](size_t there, size_t back) {
        const Part& line = face.sides[there].parts[0];
        Vector up = cross(wayAt(graph, face.sides[(there + count - 1) % count].parts[0], true),
                          wayAt(graph, face.sides[(back + 1) % count].parts[0], false));
        return up.length() > kInLine && up.normalize() &&
               std::abs(dot(up, wayAt(graph, line, false))) > kClimbs;
    };
    for (size_t i = 0; i < count; ++i) {
        const auto [at, isNew] = passed.insert({face.sides[i].parts[0].edge, i});
        if (!isNew && (climbs(at->second, i) || climbs(i, at->second))) return true;
    }
    return false;
}

double turnFrom(const Vector& up, const Vector& in, const Vector& out) {
    return std::atan2(dot(up, cross(in, out)), dot(in, out) - dot(up, in) * dot(up, out));
}

/// How far a loop turns from above: corners that stand across each other turn further than that.
double turnFromAbove(const Graph& graph, const Face& face) {
    const std::vector<Vector> places = placesRound(graph, face);
    const Vector up = aboveOf(places);
    const size_t count = places.size();
    double turn = 0;
    for (size_t i = 0; i < count; ++i)
        turn += turnFrom(up, places[(i + 1) % count] - places[i],
                         places[(i + 2) % count] - places[(i + 1) % count]);
    return std::abs(turn);
}

/// What a rim goes round between two visits to the same corner, if that has so many edges, and what is left of it.
std::vector<Face> partedAt(const Graph& graph, const Face& rim, size_t leastEdges) {
    std::vector<Face> parts(1);
    std::vector<int> passed;  // corners of what is left
    for (const Side& side : rim.sides) {
        const int corner = graph.edges[side.parts[0].edge].vertices[side.parts[0].isReversed];
        const Vertex& vertex = graph.vertices[corner];
        const auto before = std::ranges::find(passed, corner);
        if (before != passed.end() && vertex.ends.size() >= leastEdges && vertex.misfit > kTip) {
            const auto first = parts[0].sides.begin() + (before - passed.begin());
            Face loop;
            loop.sides.assign(first, parts[0].sides.end());
            parts[0].sides.erase(first, parts[0].sides.end()), passed.erase(before, passed.end());
            parts.push_back(std::move(loop));
        }
        parts[0].sides.push_back(side), passed.push_back(corner);
    }
    return parts;
}

/// Where the order of edges that leave to all sides was mistaken, or their upside, a rim comes by twice. Then it is several loops.
void partRims(Graph& graph) {
    constexpr size_t kLeastSides = 3, kCrossing = 3;
    std::set<std::set<int>> known;
    for (const Face& face : graph.faces) known.insert(edgesRound(face));
    const auto isPlain = [&](const Face& loop) {
        const std::set<int> edges = edgesRound(loop);
        return edges.size() >= kLeastSides && edges.size() == loop.sides.size() && !known.contains(edges);
    };
    std::vector<Face> open = std::exchange(graph.leftOpen, {});
    for (Face& rim : open) {
        std::vector<Face> parts;
        for (const size_t leastEdges : {kAnyOrder, kCrossing}) {
            parts = partedAt(graph, rim, leastEdges);
            if (parts.size() > 1 && std::ranges::all_of(parts, isPlain)) break;
            parts.clear();
        }
        if (parts.empty()) graph.leftOpen.push_back(std::move(rim));
        for (Face& loop : parts) {
            loop.turns.resize(loop.sides.size());
            if (turnInOwnPlane(graph, loop) < kPi)
                graph.leftOpen.push_back(std::move(loop));
            else
                takeFace(graph, std::move(loop));
        }
    }
}

/// No face passes an edge twice the same way. Where a loop does, as round an outline without lines at its corners, it is two walls, one on each
/// side of that.
std::vector<Face> partedAlong(Face loop) {
    std::vector<Face> parts;
    std::map<std::pair<int, bool>, size_t> passed;
    for (size_t i = 0; i < loop.sides.size(); ++i) {
        const Part& side = loop.sides[i].parts[0];
        const auto [at, isNew] = passed.insert({{side.edge, side.isReversed}, i});
        if (isNew) continue;
        const auto cut = [&]<class T>(std::vector<T>& its) {
            const auto from = its.begin() + at->second, to = its.begin() + i;
            std::vector<T> part(from, to);
            its.erase(from, to);
            return part;
        };
        Face part = loop;
        part.sides = cut(loop.sides), part.turns = cut(loop.turns);
        parts.push_back(std::move(part));
        passed.clear(), i = size_t(-1);
    }
    parts.push_back(std::move(loop));
    return parts;
}

/// One whose own outline tells how it turns.
void addSeenFromAbove(Graph& graph, Face face) {
    const Vector up = aboveOf(graph, face);
    const size_t count = face.sides.size();
    for (size_t i = 0; i < count; ++i)
        face.turns[i] = turnFrom(up, wayAt(graph, face.sides[i].parts[0], true),
                                 wayAt(graph, face.sides[(i + 1) % count].parts[0], false));
    takeFace(graph, std::move(face));
}

/// Tells by how far loops turn which of them are faces, and which stay open.
class SortedLoops {
 public:
    explicit SortedLoops(Graph& graph) : m_graph(graph) {}

    void add(WalkedLoop walked) {
        const auto startOf = [&](const Side& side) -> const Vertex& {
            const Part& part = side.parts[0];
            return m_graph.vertices[m_graph.edges[part.edge].vertices[part.isReversed]];
        };
        const std::vector<Side>& sides = walked.loop.sides;
        const bool isAlone =
            std::ranges::all_of(sides, [&](const Side& its) { return startOf(its).ends.size() == 2; });
        if (std::ranges::any_of(sides, [&](const Side& its) { return startOf(its).isFolded; }))
            addFolded(std::move(walked), isAlone);
        else
            addPlain(std::move(walked), isAlone);
    }

    std::vector<Face> rims;  ///< the surface lies all round them
    std::vector<Face> lone;  ///< nothing else meets them, and they seem to be no faces

 private:
    static constexpr double kCorner = 0.1;           // most rims have none, however round they are,
    static constexpr double kWholeTurn = 1.9 * kPi;  // but what lies flat inside a ring is a face

    /// An outline that nothing else meets needs no corner.
    static bool isSmooth(const WalkedLoop& walked, bool isAlone) {
        return walked.corners < kCorner && !isAlone;
    }
    /// What bulges between its corners turns less, and is a face all the same.
    static bool isBetweenCorners(const Face& loop) {
        return std::accumulate(loop.turns.begin(), loop.turns.end(), 0.) > 1.5 * kPi &&
               std::ranges::min(loop.turns) > -kCorner;
    }

    void addFolded(WalkedLoop walked, bool isAlone) {
        constexpr double kTurns = 0.5;
        Face& loop = walked.loop;
        const auto sharpCorners =
            std::ranges::count_if(loop.turns, [](double turn) { return std::abs(turn) > kTurns; });
        // The end of a wing has one corner, at its tail, and stays as open as that of a tube.
        const bool isWingEnd = !isAlone && sharpCorners == 1;
        // Beside corners in which nothing else is drawn, the ends of a cushion are seen from below: these only seem to turn back.
        const bool turnsBack = walked.corners > -kCorner && sharpCorners > 0;
        const double turning = isSmooth(walked, isAlone) && !turnsBack ? 0 : turnInOwnPlane(m_graph, loop);
        const double least = isBetweenCorners(loop) ? kPi / 2 : kPi;
        if (turning < least || isWingEnd || climbsLine(m_graph, loop))
            m_graph.leftOpen.push_back(std::move(loop));
        else
            addFace(std::move(loop));
    }

    void addPlain(WalkedLoop walked, bool isAlone) {
        Face& loop = walked.loop;
        double turning = walked.turning;
        for (size_t i = 0; i < loop.sides.size(); ++i)
            turning += (walked.isAbove[i] ? -1 : 1) * turningOf(m_graph, loop.sides[i].parts[0]);
        if (turning < -kWholeTurn) rims.push_back(loop);
        const double least = isSmooth(walked, isAlone) ? kWholeTurn
                             : isBetweenCorners(loop)  ? -kPi / 2
                                                       : kPi / 2;
        if (turning < least)
            (isAlone ? lone : m_graph.leftOpen).push_back(std::move(loop));
        else if (turning > kRoundTwice && turnFromAbove(m_graph, loop) > kRoundTwice)
            m_graph.tangles.push_back(
                std::move(loop));  // it runs across itself, where curves should have met
        else
            addFace(std::move(loop));
    }

    void addFace(Face loop) {
        for (Face& part : partedAlong(std::move(loop))) takeFace(m_graph, std::move(part));
    }

    Graph& m_graph;
};

/// Corners of a wavy outline may lie in such planes that it seems to turn outwards from both sides.
void closeLone(Graph& graph, std::vector<Face> lone) {
    for (Face& face : lone) {
        const bool isTaken = std::ranges::any_of(
            face.sides, [&](const Side& its) { return graph.edges[its.parts[0].edge].faces[0] >= 0; });
        const double turn = turnFromAbove(graph, face);
        if (!isTaken && !(turn < kPi || turn > kRoundTwice)) addSeenFromAbove(graph, std::move(face));
    }
}

}  // namespace

void takeFace(Graph& graph, Face face) {
    const int number = face.holeIn < 0 ? static_cast<int>(graph.faces.size()) : face.holeIn;
    for (const Side& its : face.sides) graph.edges[its.parts[0].edge].takeFace(number);
    graph.faces.push_back(std::move(face));
}

void replaceLoops(Graph& graph, const std::function<bool(const Face&)>& isReplaced, std::vector<Face> faces) {
    for (std::vector<Face>* loops : {&graph.leftOpen, &graph.tangles}) std::erase_if(*loops, isReplaced);
    std::vector<int> numbers;  // of those that stay, with their holes
    int left = 0;
    for (const Face& face : graph.faces) {
        const bool isGone = isReplaced(face) || (face.holeIn >= 0 && isReplaced(graph.faces[face.holeIn]));
        numbers.push_back(isGone ? -1 : left++);
    }
    std::vector<Face> before = std::exchange(graph.faces, {});
    for (Edge& edge : graph.edges) std::ranges::fill(edge.faces, -1);
    for (size_t i = 0; i < before.size(); ++i) {
        if (numbers[i] < 0) continue;
        if (before[i].holeIn >= 0) before[i].holeIn = numbers[before[i].holeIn];
        takeFace(graph, std::move(before[i]));
    }
    for (Face& face : faces) takeFace(graph, std::move(face));
}

void closeEnds(Graph& graph, const std::function<bool(const Face&)>& isFace) {
    std::vector<char> areFaces;
    for (const Face& end : graph.leftOpen) areFaces.push_back(isFace(end));
    std::vector<Face> ends = std::exchange(graph.leftOpen, {});
    for (size_t i = 0; i < ends.size(); ++i)
        if (areFaces[i])
            addSeenFromAbove(graph, std::move(ends[i]));
        else
            graph.leftOpen.push_back(std::move(ends[i]));
}

Vector aboveOf(const Graph& graph, const Face& face) {
    return aboveOf(placesRound(graph, face));
}

Vector planeOf(const Graph& graph, const Face& face) {
    constexpr double kNothing = 1e-4;
    const std::vector<Vector> places = placesRound(graph, face);
    const Vector up = aboveOf(places);
    double size = 0, off = 0;
    for (const Vector& place : places) {
        size = std::max(size, (place - places[0]).length());
        off = std::max(off, std::abs(dot(up, place - places[0])));
    }
    return off <= kNothing * size ? up : Vector();
}

void findFaces(Graph& graph) {
    graph.findPlanes();
    SortedLoops loops(graph);
    for (WalkedLoop& walked : walkedLoops(graph)) loops.add(std::move(walked));
    partRims(graph);
    mendSolids(graph, loops.rims, loops.lone);
    closeLone(graph, std::move(loops.lone));
    closeWalls(graph);
    openPassedEnds(graph);
    findHoles(graph, std::move(loops.rims));
    findLost(graph);
}

bool isMouth(const Graph& graph, const Face& loop) {
    constexpr double kOff = 0.01;
    const Vector up = planeOf(graph, loop);
    if (!(up.length() > 0)) return false;
    const Vector at = placesRound(graph, loop)[0];
    return std::ranges::all_of(loop.sides, [&](const Side& side) {
        const Edge& edge = graph.edges[side.parts[0].edge];
        const auto leavesPlane = [&](int face) {
            return face >= 0 &&
                   std::ranges::any_of(placesRound(graph, graph.faces[face]), [&](const Vector& place) {
                       return std::abs(dot(up, place - at)) > kOff * edge.length;
                   });
        };
        return !edge.neighbour && std::ranges::any_of(edge.faces, leavesPlane);
    });
}
int countOpenEnds(const Graph& graph) {
    return graph.openings + static_cast<int>(std::ranges::count_if(
                                graph.leftOpen, [&](const Face& loop) { return isMouth(graph, loop); }));
}

}  // namespace curvenet
