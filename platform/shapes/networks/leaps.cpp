// Where faces bend otherwise on both sides of an edge, as beside the round edge of a box: crossings know only the mean of both.
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "shapes/networks/field_ends.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

using End = std::pair<int, bool>;

/// At an end of an edge that runs that way there, and as it is at right angles to that.
struct CrossBend {
    Vector way, outwards;
    double radius;
};

/// Along the edge its normal may turn, and the radius grows: evenly, but for how the edge itself leads away from the middle of the bend.
class BendsAcross {
 public:
    BendsAcross(const Graph& graph, const Edge& edge, const std::array<CrossBend, 2>& ends)
        : m_ends(ends), m_length(edge.length) {
        const Vertex* vertices[] = {&graph.vertices[edge.vertices[0]], &graph.vertices[edge.vertices[1]]};
        const Vector next = carried(*edge.curve, vertices[0]->normal, false);
        m_normals = {vertices[0]->normal,
                     dot(next, vertices[1]->normal) < 0 ? -vertices[1]->normal : vertices[1]->normal};
        m_turn = std::asin(std::clamp(dot(cross(next, m_normals[1]), ends[1].way), -1., 1.));

        const Vector chord = vertices[1]->at - vertices[0]->at;
        const double staying = dot(chord, ends[0].outwards + ends[1].outwards) / 2,
                     turning = m_length * (awayAt(0) + awayAt(1)) / 2,
                     stays = shareOfStaying((ends[1].outwards - ends[0].outwards).length2(),
                                            (seenAt(1) - seenAt(0)).length2());
        m_growth = ends[1].radius - ends[0].radius - std::lerp(turning, staying, stays);
    }

    /// How the curvature across the edge changes as that leaves its end, towards the normal there. What the edge itself bends comes on top.
    Vector changeAt(int end) const {
        const auto& [way, outwards, radius] = m_ends[end];
        const Vector& normal = m_normals[end];
        const double growth = m_growth / m_length + awayAt(end),
                     change = (growth / radius * dot(normal, outwards) -
                               m_turn / m_length * dot(cross(way, normal), outwards)) /
                              radius;
        return (end ? -change : change) * normal;
    }

 private:
    double awayAt(int end) const { return dot(m_ends[end].way, m_ends[end].outwards); }
    /// Its way outwards, on axes that turn with the edge.
    Vector seenAt(int end) const {
        const auto& [way, outwards, radius] = m_ends[end];
        return {dot(way, outwards), dot(m_normals[end], outwards), dot(cross(way, m_normals[end]), outwards)};
    }

    const std::array<CrossBend, 2> m_ends;
    const double m_length;
    std::array<Vector, 2> m_normals;  ///< on the same side
    double m_turn = 0;                ///< of the normal about the edge, in radians
    double m_growth = 0;              ///< of the radius, apart from what the edge tells
};

/// Whether the faces beside an edge bend otherwise across it at its end, as the next edges on both sides tell.
bool bendsOtherwiseBeside(const Graph& graph, const End& end) {
    constexpr double kAcross = 0.2, kOther = 0.3;
    constexpr size_t kAllRound = 4;
    const Vertex& vertex = graph.vertices[graph.edges[end.first].vertices[end.second]];
    if (vertex.ends.size() < kAllRound || vertex.isFixed) return false;
    const Vector way = graph.wayFrom(end), left = cross(vertex.normal, way);
    const auto bendOf = [&](const std::pair<int, bool>& its) {
        const auto d = derivativesAt(*graph.edges[its.first].curve, its.second);
        return dot(d[2], vertex.normal) / d[1].length2();
    };
    struct Beside {
        double angle, across;
    };
    std::vector<Beside> all;
    for (const auto& its : vertex.ends) {
        if (graph.edges[its.first].isRim() || graph.edges[its.first].neighbour) return false;
        if (its == end) continue;
        const Vector other = graph.wayFrom(its);
        const double x = dot(other, way), y = dot(other, left);
        if (std::abs(y) < kAcross) return false;
        all.push_back({std::atan2(y, x), (bendOf(its) - x * x * bendOf(end)) / (y * y)});
    }
    const auto isLeft = [](const Beside& its) { return its.angle > 0; };
    const auto nearest = [&](bool isOnLeft) -> const Beside* {
        const Beside* best = nullptr;
        for (const Beside& its : all)
            if (isLeft(its) == isOnLeft && (!best || std::abs(its.angle) < std::abs(best->angle)))
                best = &its;
        return best;
    };
    const Beside *one = nearest(true), *other = nearest(false);
    return one && other &&
           std::abs(one->across - other->across) >
               kOther * std::max({std::abs(one->across), std::abs(other->across), std::abs(bendOf(end))});
}

/// How an edge bends out of the surface so far from its end, as a share of it. Within that a mitre between a straight side and a round one
/// bends as well.
Vector bendAt(const Graph& graph, const End& end, double way = 0) {
    const Edge& edge = graph.edges[end.first];
    const Vector& normal = graph.vertices[edge.vertices[end.second]].normal;
    return dot(bendOf(derivativesAt(*edge.curve, end.second ? 1 - way : way)), normal) * normal;
}

CrossBend crossBend(const Graph& graph, const End& end, const Vector& way) {
    const Vector bend = bendAt(graph, end);
    return {way, -bend / bend.length(), cross(graph.wayFrom(end), way).length2() / bend.length()};
}

/// Both as they leave the crossing. The line may go on into a bend at its other end as well.
struct LineIntoBend {
    End line, bend;
};
bool haveOneFace(const Edge& edge, const Edge& other) {
    return std::ranges::any_of(edge.faces, [&](int face) {
        return face >= 0 && (face == other.faces[0] || face == other.faces[1]);
    });
}
/// What crosses an edge at its end that way. Of several, as where a crease fades out and has two sides, what lies beside the edge.
std::optional<LineIntoBend> lineAcross(const Graph& graph, const End& end) {
    constexpr double kOn = 0.999;   // cosine: a curve that goes straight on behind the crossing
    constexpr double kBends = 0.1;  // radians over its length
    constexpr double kHardly = 0.02, kFurther = 0.05;
    constexpr double kAcross = 0.2;  // a curve that only touches the edge tells nothing of what is across it
    const auto& ends = graph.vertices[graph.edges[end.first].vertices[end.second]].ends;
    const Vector along = graph.wayFrom(end);
    const auto isBeside = [&](const End& its) {
        return haveOneFace(graph.edges[end.first], graph.edges[its.first]);
    };
    std::optional<LineIntoBend> found;
    int most = -1;
    for (const End& line : ends)
        for (const End& bend : ends) {
            if (line.first == end.first || bend.first == end.first) continue;
            if (dot(graph.wayFrom(line), graph.wayFrom(bend)) > -kOn ||
                cross(graph.wayFrom(line), along).length() < kAcross)
                continue;
            const double bends = bendAt(graph, bend).length();
            if (bends * graph.edges[bend.first].length > kBends &&
                std::max(bendAt(graph, line).length(), bendAt(graph, line, kFurther).length()) <
                    kHardly * bends &&
                isBeside(line) + isBeside(bend) > most)
                found = {line, bend}, most = isBeside(line) + isBeside(bend);
        }
    return found;
}

/// What the edges on both sides of a crossing tell of a curve that leaves it between them.
class ToldLeaps {
 public:
    explicit ToldLeaps(Graph& graph) : m_graph(graph), m_all(graph.edges.size()) {}

    /// Of the curve that leaves there, and of the other side of its crease. How its bend changes isn't always known.
    void add(const End& end, const Vector& along, const std::optional<Vector>& change = {}) {
        for (const End& its : m_graph.vertices[m_graph.edges[end.first].vertices[end.second]].ends) {
            if (its != end && !m_graph.areOneCrease(its, end)) continue;
            Told& told = m_all[its.first][its.second];
            const double sign = dot(told.along, along) < 0 ? -1 : 1;
            told.along += sign * along;
            if (change) told.change += sign * *change, ++told.changes;
        }
    }
    void set() {
        for (size_t e = 0; e < m_all.size(); ++e)
            for (const int end : {0, 1})
                if (const Told& its = m_all[e][end]; its.along.length2() > 0)
                    m_graph.edges[e].leaps[end] = {unit(its.along), its.change / std::max(1, its.changes)};
    }

 private:
    struct Told {
        Vector along, change;
        int changes = 0;
    };
    Graph& m_graph;
    std::vector<std::array<Told, 2>> m_all;
};

/// The face between two lines that end at an edge.
int faceBetween(const Graph& graph, const Edge& edge, const End& line, const End& other) {
    const auto has = [&](int face, int number) {
        return std::ranges::any_of(graph.faces[face].sides,
                                   [=](const Side& side) { return side.parts[0].edge == number; });
    };
    const auto* its = std::ranges::find_if(
        edge.faces, [&](int face) { return has(face, line.first) && has(face, other.first); });
    return its == std::end(edge.faces) ? -1 : *its;
}

}  // namespace

void findLeaps(Graph& graph) {
    std::vector<std::array<std::optional<LineIntoBend>, 2>> lines(graph.edges.size());
    for (int e = 0; e < std::ssize(graph.edges); ++e)
        if (!graph.edges[e].isRim() && !graph.edges[e].neighbour)
            lines[e] = {lineAcross(graph, {e, false}), lineAcross(graph, {e, true})};
    // What leaps at one end of an edge does so at the other one, though no line crosses it there.
    for (int e = 0; e < std::ssize(graph.edges); ++e)
        for (const bool end : {false, true})
            if (Vertex& vertex = graph.vertices[graph.edges[e].vertices[end]];
                !lines[e][end] && lines[e][!end] && bendsOtherwiseBeside(graph, {e, end}))
                vertex.isParted = true;
    ToldLeaps told(graph);
    for (size_t e = 0; e < graph.edges.size(); ++e) {
        Edge& edge = graph.edges[e];
        const auto& both = lines[e];
        const auto isParted = [&](int end) { return graph.vertices[edge.vertices[end]].isParted; };
        const Vector ways[] = {graph.wayFrom({static_cast<int>(e), false}),
                               graph.wayFrom({static_cast<int>(e), true})};
        for (const int at : {0, 1})
            if (isParted(at)) edge.leaps[at] = {cross(graph.vertices[edge.vertices[at]].normal, ways[at])};
        const bool leapsAllAlong = (both[0] || isParted(0)) && (both[1] || isParted(1));
        if (edge.isRim() || edge.neighbour || !(edge.isTangent || leapsAllAlong)) continue;
        edge.isTangent = true;
        std::optional<BendsAcross> bends;
        if (both[0] && both[1]) {
            edge.calmFace = faceBetween(graph, edge, both[0]->line, both[1]->line);
            bends.emplace(graph, edge,
                          std::array{crossBend(graph, both[0]->bend, ways[0]),
                                     crossBend(graph, both[1]->bend, -ways[1])});
        }
        for (const int at : {0, 1}) {
            if (isParted(at) || !both[at]) continue;
            const auto& [line, bend] = *both[at];
            told.add(line, ways[at]);
            told.add(bend, ways[at], bends ? std::optional(bends->changeAt(at)) : std::nullopt);
        }
    }
    told.set();
}

namespace {

std::array<Vector, 4> curveAt(const Graph& graph, const Side& side, double share) {
    const Part& part = side.partAt(share);
    const double t = part.parameterAt(share);
    return derivativesAt(*graph.edges[part.edge].curve, t,
                         t >= part.to ? nurbs::Side::Left : nurbs::Side::Right);
}

/// How the face bends across a side at its end, towards the normal there, as the next side tells. Nothing where that hardly leaves it.
std::optional<double> toldByNext(const Graph& graph, const Side& side, double share, const Side& next,
                                 double nextShare) {
    constexpr double kAcross = 0.2;
    if (next.parts.empty()) return std::nullopt;
    const JointGround ground = graph.groundAt(side, share, JointOrder::Curvature);
    Vector x = curveAt(graph, side, share)[1];
    x.normalize();
    const Vector y = cross(ground.normal, x), xx = ground.height.second(x);
    const auto its = curveAt(graph, next, nextShare);
    const double along = dot(its[1], x), across = dot(its[1], y);
    if (std::abs(across) < kAcross * its[1].length()) return std::nullopt;
    return (dot(ground.normal, its[2]) - along * along * dot(xx, x) - 2 * along * across * dot(xx, y)) /
           (across * across);
}

/// The normals of edges that go on into each other may lie on different sides.
bool isTurnedOver(const Graph& graph, const Part& part, const Part& next) {
    const auto normalAt = [&](const Part& its, bool atEnd) {
        return graph.edges[its.edge]
            .groundAt(its.parameterAt(atEnd ? its.end : its.start), JointOrder::Tangent)
            .normal;
    };
    return dot(normalAt(part, true), normalAt(next, false)) < 0;
}

}  // namespace

void findOwnBends(Graph& graph) {
    for (Face& face : graph.faces)
        for (size_t i = 0, count = face.sides.size(); i < count; ++i) {
            Side& side = face.sides[i];
            for (Part& part : side.parts) part.across.reset();
            const auto leaps = [&](const Part& part) {
                const Edge& edge = graph.edges[part.edge];
                return edge.isTangent && !edge.isRim() && !edge.sheet;
            };
            if (std::ranges::none_of(side.parts, leaps)) continue;
            const auto start = toldByNext(graph, side, 0, face.sides[(i + count - 1) % count], 1),
                       end = toldByNext(graph, side, 1, face.sides[(i + 1) % count], 0);
            if (!start || !end) continue;
            std::vector<double> signs{1};  // of the parts' normals
            for (size_t k = 1; k < side.parts.size(); ++k)
                signs.push_back(isTurnedOver(graph, side.parts[k - 1], side.parts[k]) ? -signs.back()
                                                                                      : signs.back());
            for (size_t k = 0; k < side.parts.size(); ++k) {
                Part& part = side.parts[k];
                if (!leaps(part)) continue;
                const auto acrossAt = [&](double share) {
                    return signs[k] * std::lerp(*start, signs.back() * *end, share);
                };
                part.across = {acrossAt(part.isReversed ? part.end : part.start),
                               acrossAt(part.isReversed ? part.start : part.end)};
            }
        }
}

}  // namespace curvenet
