#include "shapes/networks/along_edges.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "base/os/tasks.h"
#include "shapes/networks/field_ends.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

// ---- How wide the faces are

/// Towards these, what crosses an edge shrinks with the faces, and keeps its way. All faces round them are triangles; so they may be
/// round the crossings of a single ring between two poles.
void findPoles(Graph& graph) {
    const auto isTriangle = [&](int face) {
        return face >= 0 && face < std::ssize(graph.faces) && graph.faces[face].sides.size() == 3 &&
               graph.faces[face].holeIn < 0;
    };
    enum Rank { None, Crossing, Pole };
    std::vector<Rank> ranks;
    for (const Vertex& vertex : graph.vertices) {
        const bool isEnclosed = vertex.ends.size() > 2 && vertex.misfit < kTip &&
                                std::ranges::all_of(vertex.ends, [&](const auto& end) {
                                    return std::ranges::all_of(graph.edges[end.first].faces, isTriangle);
                                });
        ranks.push_back(!isEnclosed ? None : vertex.ends.size() == 4 ? Crossing : Pole);
    }
    for (Edge& edge : graph.edges) {
        const Rank start = ranks[edge.vertices[0]], end = ranks[edge.vertices[1]];
        edge.pole = start == end || edge.neighbour || edge.sheet ? -1 : end > start;
    }
}

/// Of faces with four sides: along each of these the next ones tell how they narrow. Where arcs are paired, their speeds there do.
void findWidths(Graph& graph) {
    const auto lengthOf = [&](const Side& side) {
        double length = 0;
        for (const Part& part : side.parts) length += (part.to - part.from) * graph.edges[part.edge].length;
        return length;
    };
    const auto speedOf = [&](const Side& side, bool atEnd) {
        const Part& part = atEnd ? side.parts.back() : side.parts.front();
        const double way = derivativesAt(*graph.edges[part.edge].curve, part.parameterAt(atEnd))[1].length();
        return (part.to - part.from) * way * (atEnd ? part.pace.last : part.pace.first) /
               (part.end - part.start);
    };
    std::vector<double> widenings(graph.edges.size(), 0);  // logarithms: of two faces the mean counts
    std::vector<int> counts(graph.edges.size(), 0);
    for (const Face& face : graph.faces) {
        if (face.sides.size() != 4 || face.holeIn >= 0) continue;
        double lengths[4];
        std::ranges::transform(face.sides, lengths, lengthOf);
        if (!(std::ranges::min(lengths) > 0)) continue;
        for (int i = 0; i < 4; ++i) {
            const int before = (i + 3) % 4, next = (i + 1) % 4;
            const bool isPaired = !face.paired.empty();
            const double start = isPaired ? speedOf(face.paired[before], true) : lengths[before],
                         end = isPaired ? speedOf(face.paired[next], false) : lengths[next];
            for (const Part& part : face.sides[i].parts) {
                const auto widthAt = [&](double t) { return std::lerp(start, end, part.shareAt(t)); };
                widenings[part.edge] += std::log(widthAt(1) / widthAt(0)), ++counts[part.edge];
            }
        }
    }
    for (size_t i = 0; i < graph.edges.size(); ++i) {
        Edge& edge = graph.edges[i];
        const double ratio = counts[i] ? std::exp(widenings[i] / counts[i]) : 1;
        edge.widths[0] = 2 / (1 + ratio), edge.widths[1] = 2 * ratio / (1 + ratio);
        if (edge.pole >= 0) edge.widths[edge.pole] = 0, edge.widths[!edge.pole] = 2;
    }
}

// ---- What crosses them

/// Which way curves leave an edge at its end, to the side on which its normal turns left. 0 where none do.
Vector crossingWay(const Graph& graph, const Edge& edge, int end) {
    const Vertex& vertex = graph.vertices[edge.vertices[end]];
    Vector along = derivativesAt(*edge.curve, end)[1], sum;
    along.normalize();
    const Vector left = cross((end ? edge.sign : 1) * vertex.normal, along);
    for (const auto& [other, isEnd] : vertex.ends) {
        Vector way = derivativesAt(*graph.edges[other].curve, isEnd)[1];
        way.normalize();
        const double across = dot(way, left);
        constexpr double kAcross = 0.5;
        if (std::abs(across) > kAcross) sum += across < 0 ? -way : way;
    }
    sum.normalize();
    return sum;
}

/// A rim that lies in a plane on which its crossings stand upright, as those of a half do: the whole will be smooth there.
bool isInMirror(const Graph& graph, const Edge& edge) {
    constexpr double kStraight = 0.02, kFlat = 1e-3, kUpright = 0.002;
    if (!edge.isRim()) return false;
    constexpr int kSteps = 8;
    Vector ways[kSteps + 1];
    for (int i = 0; i <= kSteps; ++i) {
        ways[i] = derivativesAt(*edge.curve, double(i) / kSteps)[1];
        ways[i].normalize();
    }
    const Vector first = cross(ways[0], ways[kSteps / 2]), last = cross(ways[kSteps / 2], ways[kSteps]);
    Vector across = dot(first, last) < 0 ? first - last : first + last;  // it may turn back
    if (across.length() < kStraight || !across.normalize()) return false;
    const bool isUpright =
        std::ranges::all_of(ways, [&](const Vector& way) { return std::abs(dot(way, across)) < kFlat; }) &&
        std::ranges::all_of(edge.vertices, [&](int v) {
            const Vertex& vertex = graph.vertices[v];
            return std::abs(dot(vertex.normal, across)) < kUpright && !isPassedStraight(graph, vertex);
        });
    if (!isUpright) return false;
    // What crosses it aslant and the same way at both ends is led along it, as a bead up a roof.
    constexpr double kSame = 0.1, kAslant = 0.1;
    const Vector way = crossingWay(graph, edge, 0);
    return (crossingWay(graph, edge, 1) - way).length() > kSame ||
           std::ranges::none_of(ways, [&](const Vector& along) {
               Vector normal = cross(along, way);
               return normal.normalize() && std::abs(dot(normal, across)) > kAslant;
           });
}

/// How curves that cross an edge bend at its end, times their width: along the edge, and along its normal. Nothing where none do.
std::optional<Flat> crossingBend(const Graph& graph, const Edge& edge, int end) {
    const Vertex& vertex = graph.vertices[edge.vertices[end]];
    const auto own = derivativesAt(*edge.curve, end);
    const double speed2 = own[1].length2();
    const Vector along = own[1] / std::sqrt(speed2), normal = (end ? edge.sign : 1) * vertex.normal;
    const double ownBend = dot(own[2], normal) / speed2;
    Flat sum{};
    double weight = 0;
    for (const auto& [other, isEnd] : vertex.ends) {
        const auto d = derivativesAt(*graph.edges[other].curve, isEnd);
        const double its2 = d[1].length2(), cosine = dot(d[1], along) / std::sqrt(its2),
                     across = 1 - cosine * cosine;
        constexpr double kAcross = 0.25;
        if (across < kAcross) continue;
        const Vector bend = (d[2] - dot(d[2], d[1]) / its2 * d[1]) / its2;
        sum[0] += dot(bend, along), sum[1] += dot(bend, normal) - cosine * cosine * ownBend;
        weight += across;
    }
    if (!(weight > 0)) return std::nullopt;
    return Flat{edge.widths[end] * sum[0] / weight, edge.widths[end] * sum[1] / weight};
}

Vector inSpace(const Graph& graph, const Edge& edge, int end, const Flat& bend) {
    Vector along = derivativesAt(*edge.curve, end)[1];
    along.normalize();
    return bend[0] * along + bend[1] * (end ? edge.sign : 1) * graph.vertices[edge.vertices[end]].normal;
}

/// Curves across an edge bend towards the same side all along it, as rings do that are carried along a line. Or they turn with it, as lines
/// do that are carried round a ring: then there is nothing to tell. What they do at both ends shows which.
Vector bowOf(const Graph& graph, const Edge& edge) {
    if (edge.neighbour || edge.sheet) return {};
    if (edge.pole >= 0) {
        const auto its = crossingBend(graph, edge, !edge.pole);
        return its ? inSpace(graph, edge, !edge.pole, *its) : Vector();
    }
    Flat bends[2];
    Vector bows[2];
    for (const int end : {0, 1}) {
        const auto its = crossingBend(graph, edge, end);
        if (!its) return {};
        bends[end] = *its, bows[end] = inSpace(graph, edge, end, *its);
    }
    const double size = bows[0].length2() + bows[1].length2();
    if (!(size > 0)) return {};
    const double turns = std::pow(bends[1][0] - bends[0][0], 2) + std::pow(bends[1][1] - bends[0][1], 2);
    return shareOfStaying((bows[1] - bows[0]).length2() / size, turns / size) / 2 * (bows[0] + bows[1]);
}

// ---- How it is led along them

/// Between an edge's ends, at even steps.
constexpr int kPlacesBetween = 3;
double placeBetween(int k) {
    return (k + 1.) / (kPlacesBetween + 1);
}
/// How far away what lies opposite is there, as a share of what its ends tell. Of two faces the mean counts.
struct Opposite {
    std::array<double, kPlacesBetween> logarithms{};
    int faces = 0;
};

std::vector<Opposite> findOpposites(const Graph& graph) {
    std::vector<Opposite> all(graph.edges.size());
    for (const Face& face : graph.faces) {
        if (face.sides.size() != 4 || face.holeIn >= 0 || face.endsInPoint()) continue;
        const std::vector<Side>& sides = face.sidesBeside();
        for (int i = 0; i < 4; ++i)
            for (const Part& part : face.sides[i].parts) {
                const auto distanceAt = [&](double t) {
                    const double share = 1 - sides[i].shareAt(part.edge, t);
                    const Part& other = sides[(i + 2) % 4].partAt(share);
                    return (derivativesAt(*graph.edges[part.edge].curve, t)[0] -
                            derivativesAt(*graph.edges[other.edge].curve, other.parameterAt(share))[0])
                        .length();
                };
                const double start = distanceAt(0), end = distanceAt(1);
                if (!(start > 0 && end > 0)) continue;
                Opposite& its = all[part.edge];
                ++its.faces;
                for (int k = 0; k < kPlacesBetween; ++k) {
                    const double t = placeBetween(k);
                    its.logarithms[k] +=
                        std::log(distanceAt(t)) - std::lerp(std::log(start), std::log(end), t);
                }
            }
    }
    return all;
}

/// What crosses an edge may tell that the faces beside it get narrower between its ends. So far they do.
double shareOfNarrowing(const Edge& edge, const Opposite& opposite) {
    if (opposite.faces == 0) return 1;
    double products = 0, right = 0;
    for (int k = 0; k < kPlacesBetween; ++k) {
        const double t = placeBetween(k), even = std::lerp(edge.widths[0], edge.widths[1], t),
                     told = edge.widthAt(t, derivativesAt(*edge.curve, t)[0]) - even,
                     its = std::pow(edge.widths[0], 1 - t) * std::pow(edge.widths[1], t) *
                               std::exp(opposite.logarithms[k] / opposite.faces) -
                           even;
        products += told * told, right += told * its;
    }
    constexpr double kNothing = 1e-12;
    return products > kNothing && std::isfinite(right) ? std::clamp(right / products, 0., 1.) : 1;
}

void findBow(const Graph& graph, Edge& edge, const Opposite& opposite) {
    edge.bow = edge.narrowing = bowOf(graph, edge);
    if (edge.pole < 0) {
        edge.narrowing *= shareOfNarrowing(edge, opposite);
        return;
    }
    // All of the faces' width goes on the way to the pole, and none before.
    const int rim = !edge.pole;
    const Vector way = graph.vertices[edge.vertices[edge.pole]].at - graph.vertices[edge.vertices[rim]].at;
    const double along = dot(way, edge.bow);
    constexpr double kLeast = 0.2;
    constexpr int kSteps = 8;
    bool isLed = along > kLeast * edge.widths[rim];
    if (isLed) edge.narrowing *= edge.widths[rim] / along;
    for (int k = 1; k < kSteps; ++k) {
        const double t = double(k) / kSteps, left = std::abs(t - edge.pole);
        isLed &= edge.widthAt(t, derivativesAt(*edge.curve, t)[0]) > kLeast * left * edge.widths[rim];
    }
    if (isLed) return;
    edge.pole = -1, edge.widths[0] = edge.widths[1] = 1;
    edge.bow = edge.narrowing = bowOf(graph, edge);
}

void findLeans(const Graph& graph, Edge& edge) {
    edge.keepsWay = 0, edge.isLedAslant = false;
    for (auto& lean : edge.leans) std::ranges::fill(lean, 0);
    if (edge.neighbour || edge.sheet || edge.isInMirror || hardlyTurns(*edge.curve)) return;
    Vector turned[2];
    for (const int end : {0, 1}) {
        edge.ways[end] = crossingWay(graph, edge, edge.pole == end ? !end : end);
        if (!(edge.ways[end].length2() > 0)) return;
        const RailFrame frame = edge.frames->at(end);
        turned[end] = {dot(edge.ways[end], frame.along), dot(edge.ways[end], frame.x),
                       dot(edge.ways[end], frame.y)};
    }
    edge.keepsWay = 1;
    const auto leanAt = [&](double t) {
        return edge.leanAt(t, derivativesAt(*edge.curve, t), edge.frames->at(t));
    };
    constexpr int kSteps = 8;
    for (int k = 0; k <= kSteps; ++k) {  // no way may run along the edge
        const double t = double(k) / kSteps;
        Vector along = derivativesAt(*edge.curve, t)[1],
               way = edge.ways[0] + t * (edge.ways[1] - edge.ways[0]);
        along.normalize(), way.normalize();
        constexpr double kAcross = 0.4, kFar = 1.5;
        const double even = std::lerp(edge.tilts[0][0], edge.tilts[1][0], t);
        if (cross(along, way).length() < kAcross || std::abs(leanAt(t)[0] - even) > kFar) {
            edge.keepsWay = 0;
            return;
        }
    }
    edge.keepsWay =
        shareOfStaying((edge.ways[1] - edge.ways[0]).length2(), (turned[1] - turned[0]).length2());
    constexpr double kKept = 0.9, kAslant = 0.3;
    edge.isLedAslant =
        edge.keepsWay > kKept && std::max(std::abs(turned[0][0]), std::abs(turned[1][0])) > kAslant;
    for (const int end : {0, 1}) {
        constexpr double kStep = 1e-3;
        const double step = end ? -kStep : kStep;
        const auto here = leanAt(end);
        edge.leans[end][0] = here[0], edge.leans[end][1] = here[1];
        edge.leans[end][2] =
            (4 * leanAt(end + step)[1] - leanAt(end + 2 * step)[1] - 3 * here[1]) / (2 * step);
    }
}

}  // namespace

bool isPassedStraight(const Graph& graph, const Vertex& vertex) {
    constexpr double kStraight = 0.99;
    if (vertex.ends.size() != 2) return false;
    const auto& [one, isOnesEnd] = vertex.ends[0];
    const auto& [other, isOthersEnd] = vertex.ends[1];
    const Vector a = derivativesAt(*graph.edges[one].curve, isOnesEnd)[1],
                 b = derivativesAt(*graph.edges[other].curve, isOthersEnd)[1];
    return std::abs(dot(a, b)) > kStraight * a.length() * b.length();
}

void findWaysAlong(Graph& graph) {
    findPoles(graph), findWidths(graph);
    const std::vector<Opposite> opposites = findOpposites(graph);
    qxUtil::parallelFor(graph.edges.size(), 8, [&](size_t i) {
        Edge& edge = graph.edges[i];
        edge.findTilts(graph.vertices);
        edge.isInMirror = isInMirror(graph, edge);
        findBow(graph, edge, opposites[i]);
        findLeans(graph, edge);
    });
}

}  // namespace curvenet
