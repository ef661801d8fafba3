// Where a curve network folds.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numbers>
#include <optional>
#include <set>
#include <utility>

#include "base/groups.h"
#include "shapes/networks/field_ends.h"
#include "shapes/networks/plans.h"

using qxLinear::Vector;

namespace curvenet {

namespace {

class Creases {
 public:
    Creases(Graph& graph, double angle, double stiffAngle)
        : m_graph(graph), m_angle(angle), m_stiffAngle(stiffAngle), m_uses(graph.edges.size()) {
        for (const Edge& edge : graph.edges) m_isLine.push_back(isStraight(*edge.curve));
        for (int f = 0; f < static_cast<int>(graph.faces.size()); ++f) {
            const std::vector<Side>& sides = graph.faces[f].sides;
            m_planes.push_back(planeOf(graph, graph.faces[f]));
            m_first.push_back(static_cast<int>(m_normals.size()));
            for (size_t i = 0; i < sides.size(); ++i) {
                const Part &its = sides[i].parts[0], &next = sides[(i + 1) % sides.size()].parts[0];
                m_uses[its.edge].push_back({f, static_cast<int>(i)});
                m_normals.push_back(cross(wayAt(graph, its, true), wayAt(graph, next, false)));
            }
        }
    }

    void cut() {
        findEnds();
        // Lines without faces, as in drawings that aren't finished, tell nothing about the planes of those at their ends.
        const bool isAnyLoose = std::ranges::any_of(m_uses, [](const auto& uses) { return uses.empty(); });
        if (!isAnyLoose && std::ranges::none_of(m_ends, isCrease)) return;
        followLines();
        open();
    }

 private:
    struct Use {
        int face, side;
    };
    /// How a face leaves an edge at a corner of it.
    struct CornerPlane {
        Vector normal;
        bool
            isStiff;  ///< a straight line leads there, or the whole outline lies in it: it has no room to turn
    };
    /// How both faces beside an edge stand to each other at its end.
    struct End {
        int corners[2];
        double angle, most;  ///< between them, and up to which they are smooth
        bool isKnown;        ///< not where a face has no corner, as no line ends there on its side
        bool isApart() const { return angle > most; }
    };
    struct Ends {
        bool isAsked = false;
        bool foldsBetween = false;  ///< whether or not it does so at its ends
        std::vector<End> both{};    ///< none where there is but one face
    };
    static bool isCrease(const Ends& ends) {
        return !ends.both.empty() &&
               (ends.isAsked || ends.foldsBetween || std::ranges::any_of(ends.both, &End::isApart));
    }
    static constexpr double kFitted = 0.04;  ///< radians between smooth faces whose curves were only fitted
    static constexpr double kNoPlane = 0.1;  ///< both sides run on into each other there

    const std::vector<Side>& sidesOf(const Use& use) const { return m_graph.faces[use.face].sides; }
    /// Whether the side ends there.
    bool isLast(const Use& use, bool edgeEnd) const {
        return sidesOf(use)[use.side].parts[0].isReversed != edgeEnd;
    }
    int cornerAt(const Use& use, bool edgeEnd) const {
        const int count = static_cast<int>(sidesOf(use).size());
        return m_first[use.face] + (isLast(use, edgeEnd) ? use.side : (use.side + count - 1) % count);
    }
    int nextEdge(const Use& use, bool edgeEnd) const {
        const size_t count = sidesOf(use).size();
        return sidesOf(use)[(use.side + (isLast(use, edgeEnd) ? 1 : count - 1)) % count].parts[0].edge;
    }
    CornerPlane planeAt(const Use& use, bool edgeEnd) const {
        const Vector &own = m_normals[cornerAt(use, edgeEnd)], &whole = m_planes[use.face];
        if (own.length() <= kNoPlane) return {whole, whole.length() > 0};
        return {own, m_isLine[nextEdge(use, edgeEnd)] != 0};
    }
    static double angleBetween(const Vector& a, const Vector& b) {
        if (!(a.length() > kNoPlane && b.length() > kNoPlane)) return 0;
        return std::asin(std::min(1., cross(a, b).length() / (a.length() * b.length())));
    }
    /// Faces above and below a sharp tail lie in nearly the same plane. But they pass their edge the same way round.
    bool turnsBack(const std::vector<Use>& uses, const int (&corners)[2]) const {
        const auto upside = [&](int k) {
            const Face& face = m_graph.faces[uses[k].face];
            const bool isOutwards = face.turns[corners[k] - m_first[uses[k].face]] < 0;
            return (face.sides[uses[k].side].parts[0].isReversed != isOutwards ? -1 : 1) *
                   m_normals[corners[k]];
        };
        return dot(upside(0), upside(1)) > 0;
    }

    /// Where nothing else is drawn, only one of two faces that go on from each other turns inwards.
    bool lieOverEachOther(const std::vector<Use>& uses, const int (&corners)[2]) const {
        constexpr double kCorner = 0.1;
        const auto turnAt = [&](int k) {
            return m_graph.faces[uses[k].face].turns[corners[k] - m_first[uses[k].face]];
        };
        return std::min(turnAt(0), turnAt(1)) > kCorner;
    }

    End endOf(int edge, bool end) const {
        const std::vector<Use>& uses = m_uses[edge];
        End its{{cornerAt(uses[0], end), cornerAt(uses[1], end)}, 0, m_angle, false};
        const Vector &one = m_normals[its.corners[0]], &other = m_normals[its.corners[1]];
        const bool haveCorners = std::min(one.length(), other.length()) > kNoPlane;
        const int vertex = m_graph.edges[edge].vertices[end];
        const bool isFolded =
            m_graph.vertices[vertex].isFolded || (isBare(vertex) && lieOverEachOther(uses, its.corners));
        const CornerPlane a = planeAt(uses[0], end), b = planeAt(uses[1], end);
        its.angle = haveCorners && isFolded && turnsBack(uses, its.corners)
                        ? std::numbers::pi
                        : angleBetween(a.normal, b.normal);
        const bool isStiff = (a.isStiff && b.isStiff) || isMitre(edge);
        if (!its.isApart() && isStiff && its.angle > m_stiffAngle) its.most = m_stiffAngle;
        // Round the top of a cone, faces have no planes: whether they fold shows where they are wide.
        its.isKnown = std::min(a.normal.length(), b.normal.length()) > kNoPlane &&
                      !isTip(m_graph, m_graph.vertices[m_graph.edges[edge].vertices[end]]);
        return its;
    }
    /// Between the corners of two outlines that lie in each other. A smooth surface would leave the section that is drawn there beside it, and
    /// where a straight one stands on a bent panel, none holds all three.
    bool isMitre(int edge) const {
        constexpr double kAslant = 0.1;
        const auto isWithinCorner = [&](bool end, double sign) {
            const int vertex = m_graph.edges[edge].vertices[end];
            return std::ranges::all_of(m_uses[edge], [&](const Use& use) {
                return sign * dot(wayFrom(edge, vertex), wayFrom(nextEdge(use, end), vertex)) > kAslant;
            });
        };
        return (isWithinCorner(false, 1) && isWithinCorner(true, -1)) ||
               (isWithinCorner(false, -1) && isWithinCorner(true, 1));
    }
    /// How a face leaves an edge at both ends, if it does so the same way where its next sides lie beside each other: round ones run otherwise
    /// farther out on a mitre. The other sides of a triangle meet.
    std::optional<std::array<Vector, 2>> sweptAlong(const Use& use) const {
        constexpr double kSame = 0.95;
        if (sidesOf(use).size() == 3) return std::nullopt;
        const int edge = sidesOf(use)[use.side].parts[0].edge;
        const Vector across =
            derivativesAt(*m_graph.edges[edge].curve, 1)[0] - derivativesAt(*m_graph.edges[edge].curve, 0)[0];
        std::array<Vector, 2> ways, beside;
        for (const bool end : {false, true}) {
            const int next = nextEdge(use, end), vertex = m_graph.edges[edge].vertices[end];
            ways[end] = wayFrom(next, vertex);
            const double on = wayPast(end ? -across : across, ways[end], bendFrom(next, vertex));
            beside[end] = wayAlong(next, vertex, std::clamp(on / m_graph.edges[next].length, 0., 1.));
        }
        if (dot(beside[0], beside[1]) < kSame) return std::nullopt;
        return ways;
    }
    /// A mitre may begin and end level, where all lies in one plane. In between its faces lie as their sides lead them.
    bool foldsBetween(int edge) const {
        constexpr int kSteps = 8;
        const std::vector<Use>& uses = m_uses[edge];
        const auto one = sweptAlong(uses[0]), other = sweptAlong(uses[1]);
        if (!one || !other) return false;
        const bool isStiff =
            isMitre(edge) || std::ranges::all_of(uses, [&](const Use& use) { return isBetweenLines(use); });
        const double most = isStiff ? std::min(m_angle, m_stiffAngle) : m_angle;
        for (int k = 1; k < kSteps; ++k) {
            const double t = double(k) / kSteps;
            Vector way = derivativesAt(*m_graph.edges[edge].curve, t)[1];
            way.normalize();
            const auto planeOf = [&](const std::array<Vector, 2>& ways) {
                return cross(way, ways[0] + t * (ways[1] - ways[0]));
            };
            if (angleBetween(planeOf(*one), planeOf(*other)) > most) return true;
        }
        return false;
    }
    void findEnds() {
        for (int e = 0; e < static_cast<int>(m_uses.size()); ++e) {
            m_ends.push_back({m_graph.edges[e].isCrease});
            if (m_uses[e].size() != 2) continue;
            m_ends.back().foldsBetween = foldsBetween(e);
            m_ends.back().both = {endOf(e, false), endOf(e, true)};
        }
        foldWhereAllKink();
        foldAtCorners();
        foldOn();
    }
    /// Where every line that crosses an outline kinks there, it was drawn as a fold, as the rim of a shallow dish. Curves that were only fitted
    /// to meet smoothly kink less.
    void foldWhereAllKink() {
        qx::Groups<int> outlines(m_ends.size());
        for (int v = 0; v < std::ssize(m_graph.vertices); ++v)
            for (const auto& [edge, isEnd] : m_graph.vertices[v].ends)
                for (const auto& [next, isNextEnd] : m_graph.vertices[v].ends)
                    if (edge < next && runsOn(edge, next, v)) outlines.join(edge, next);
        std::map<int, std::vector<End*>> crossed;
        for (int e = 0; e < std::ssize(m_ends); ++e)
            for (const bool end : {false, true})
                if (isCrossed(e, end)) crossed[outlines.of(e)].push_back(&m_ends[e].both[end]);
        for (const auto& [name, ends] : crossed)
            if (std::ranges::all_of(ends, [](const End* its) { return its->angle > kFitted; }))
                for (End* its : ends) its->most = std::min(its->most, m_stiffAngle);
    }
    /// Whether lines leave it there to both sides.
    bool isCrossed(int edge, bool end) const {
        constexpr size_t kCrossing = 4;
        if (m_ends[edge].both.empty() ||
            m_graph.vertices[m_graph.edges[edge].vertices[end]].ends.size() < kCrossing)
            return false;
        const auto& corners = m_ends[edge].both[end].corners;
        return std::min(m_normals[corners[0]].length(), m_normals[corners[1]].length()) > kNoPlane;
    }
    /// Where three lines leave a corner that lie in no plane, or one of them is a fold up to there, no face is smooth beside both others. So
    /// each that kinks by more than fitted curves do is a fold: a frame on a bent panel has the edges that it has on a flat one. Folds that
    /// weren't drawn aren't as exact.
    void foldAtCorners() {
        constexpr size_t kCorner = 3;
        for (const Vertex& vertex : m_graph.vertices) {
            std::vector<End*> ends;
            for (const auto& [edge, isEnd] : vertex.ends)
                if (!m_ends[edge].both.empty() && m_graph.edges[edge].source >= 0)
                    ends.push_back(&m_ends[edge].both[isEnd]);
            const auto kinks = [](const End* its) { return its->isKnown && its->angle > kFitted; };
            if (vertex.ends.size() != kCorner || ends.size() != kCorner ||
                !(std::ranges::any_of(ends, &End::isApart) || std::ranges::all_of(ends, kinks)))
                continue;
            for (End* its : ends)
                if (kinks(its)) its->most = std::min(its->most, m_stiffAngle);
        }
    }
    /// At a corner where nothing else is drawn both faces have the same two sides, and so the same plane, however they stand to each other. A
    /// fold that comes to it goes on behind it. So it does where straight lines run through a round outline, as on the upright side of a duct
    /// between collars: it is level there, but not between two of them.
    void foldOn() {
        std::vector<int> folds;
        for (int e = 0; e < static_cast<int>(m_ends.size()); ++e)
            if (isCrease(m_ends[e])) folds.push_back(e);
        for (size_t i = 0; i < folds.size(); ++i)
            for (const int v : m_graph.edges[folds[i]].vertices)
                for (const auto& [next, isEnd] : m_graph.vertices[v].ends) {
                    if (isCrease(m_ends[next]) || m_ends[next].both.empty()) continue;
                    const bool isRoundCorner =
                        isBare(v) && std::ranges::all_of(m_graph.edges[next].vertices,
                                                         [&](int its) { return isBare(its); });
                    if (!isRoundCorner && !(isBetweenLines(next) && runsOn(folds[i], next, v))) continue;
                    m_ends[next].isAsked = true, folds.push_back(next);
                }
    }
    /// A curve with straight lines at both ends, on either side.
    bool isBetweenLines(int edge) const {
        return !m_isLine[edge] &&
               std::ranges::all_of(m_uses[edge], [&](const Use& use) { return isBetweenLines(use); });
    }
    bool isBetweenLines(const Use& use) const {
        return m_isLine[edgeBehind(use, false)] && m_isLine[edgeBehind(use, true)];
    }
    /// The next one round a corner of the face: a side runs on where lines only leave it on its other side.
    int edgeBehind(Use use, bool edgeEnd) const {
        const int count = static_cast<int>(sidesOf(use).size()), step = isLast(use, edgeEnd) ? 1 : count - 1;
        const auto cornerBehind = [&] {
            return m_first[use.face] + (step == 1 ? use.side : (use.side + step) % count);
        };
        for (int k = 2; k < count && m_normals[cornerBehind()].length() <= kNoPlane; ++k)
            use.side = (use.side + step) % count;
        return sidesOf(use)[(use.side + step) % count].parts[0].edge;
    }
    Vector wayFrom(int edge, int vertex) const {
        return m_graph.wayFrom({edge, m_graph.edges[edge].vertices[1] == vertex});
    }
    Vector bendFrom(int edge, int vertex) const {
        return bendOf(derivativesAt(*m_graph.edges[edge].curve, m_graph.edges[edge].vertices[1] == vertex));
    }
    /// After a share of the edge.
    Vector wayAlong(int edge, int vertex, double share) const {
        const bool isFromEnd = m_graph.edges[edge].vertices[1] == vertex;
        const Vector way = derivativesAt(*m_graph.edges[edge].curve, isFromEnd ? 1 - share : share)[1];
        return unit(isFromEnd ? -way : way);
    }
    bool runsOn(int edge, int next, int vertex) const {
        constexpr double kSmooth = 0.99;
        return dot(wayFrom(edge, vertex), wayFrom(next, vertex)) < -kSmooth;
    }
    bool isBare(int vertex) const { return m_graph.vertices[vertex].ends.size() == 2; }

    /// The next end that is known along the line, and how far away it is.
    struct Known {
        const End& end;
        double way;
    };
    std::optional<Known> knownFrom(int edge, bool end) const {
        double way = 0;
        for (size_t steps = 0; steps < m_ends.size() && !m_ends[edge].both.empty(); ++steps) {
            if (const End& its = m_ends[edge].both[end]; its.isKnown) return Known{its, way};
            const auto runsOn = [&](const Use& use) {
                const int corner = cornerAt(use, end);
                constexpr double kSpike = 1;
                return m_normals[corner].length() <= kNoPlane &&
                       std::abs(m_graph.faces[use.face].turns[corner - m_first[use.face]]) < kSpike;
            };
            const auto use = std::ranges::find_if(m_uses[edge], runsOn);
            if (use == m_uses[edge].end()) break;
            const int vertex = m_graph.edges[edge].vertices[end];
            edge = nextEdge(*use, end), end = m_graph.edges[edge].vertices[0] == vertex;
            way += m_graph.edges[edge].length;
        }
        return std::nullopt;
    }
    /// Where lines end on a crease, its faces have corners on one side only. Between ends that are known it opens and closes evenly.
    void followLines() {
        for (int e = 0; e < static_cast<int>(m_ends.size()); ++e)
            for (size_t k = 0; k < m_ends[e].both.size(); ++k) {
                End& its = m_ends[e].both[k];
                if (its.isKnown) continue;
                const auto one = knownFrom(e, k == 1), other = knownFrom(e, k == 0);
                if (!one && !other) continue;
                const End &a = one ? one->end : other->end, &b = other ? other->end : one->end;
                const double toOne = one ? one->way : 0,
                             toOther = other ? other->way + m_graph.edges[e].length : 1;
                its.angle = std::lerp(a.angle, b.angle, toOne / (toOne + toOther));
                its.most = std::max(a.most, b.most);
            }
    }

    /// Corners that hang together over edges that are no creases share a crossing afterwards.
    void open() {
        qx::Groups<int> groups(static_cast<int>(m_normals.size()));
        for (const Ends& ends : m_ends)
            for (const End& end : ends.both)
                // A crease may fade out, but not only because on one side nothing is drawn at its end.
                if (!ends.isAsked && !end.isApart() && (end.isKnown || !isCrease(ends)))
                    groups.join(end.corners[0], end.corners[1]);

        std::map<int, int> names;
        std::vector<Vertex> vertices;
        std::vector<Edge> edges;
        const auto vertexOf = [&](int corner, int old) {
            const auto [name, isNew] = names.insert({groups.of(corner), static_cast<int>(vertices.size())});
            if (isNew) {
                Vertex& vertex = vertices.emplace_back();
                vertex.at = m_graph.vertices[old].at, vertex.around = m_graph.vertices[old].around;
            }
            return name->second;
        };
        std::vector<std::pair<Part*, int>> moved;
        for (size_t e = 0; e < m_uses.size(); ++e)
            for (size_t k = 0; k < m_uses[e].size(); ++k) {
                const Use& use = m_uses[e][k];
                if (k == 0 || isCrease(m_ends[e])) {
                    Edge edge = m_graph.edges[e];
                    for (const int end : {0, 1})
                        edge.vertices[end] = vertexOf(cornerAt(use, end), m_graph.edges[e].vertices[end]);
                    edge.faces[0] = use.face, edge.faces[1] = -1;
                    edges.push_back(std::move(edge));
                } else {
                    edges.back().faces[1] = use.face;
                }
                moved.push_back(
                    {&m_graph.faces[use.face].sides[use.side].parts[0], static_cast<int>(edges.size()) - 1});
            }
        for (const auto& [part, edge] : moved) part->edge = edge;
        m_graph.edges = std::move(edges), m_graph.vertices = std::move(vertices);
        m_graph.findPlanes();
    }

    Graph& m_graph;
    const double m_angle, m_stiffAngle;
    std::vector<std::vector<Use>> m_uses;  ///< of each edge
    std::vector<char> m_isLine;
    std::vector<int> m_first;                 ///< of each face, the number of its first corner
    std::vector<Vector> m_normals, m_planes;  ///< of all corners, and of flat faces
    std::vector<Ends> m_ends;                 ///< of each edge
};

}  // namespace

void cutCreases(Graph& graph, double angle, double stiffAngle) {
    Creases(graph, angle, stiffAngle).cut();
}

namespace {

/// A side in the plane in which another half will go on: those beside it leave that upright, and so the face does.
bool isInMirror(const Graph& graph, const Face& face, const Side& side) {
    constexpr double kUpright = 0.01;
    const size_t count = face.sides.size(), at = &side - face.sides.data();
    const Part &before = face.sides[(at + count - 1) % count].parts.back(),
               &after = face.sides[(at + 1) % count].parts.front();
    const Vector across = wayAt(graph, after, false);
    if ((across + wayAt(graph, before, true)).length() > kUpright) return false;
    return std::ranges::all_of(side.parts, [&](const Part& part) {
        const Edge& edge = graph.edges[part.edge];
        return edge.isRim() && std::ranges::all_of(std::array{false, true}, [&](bool end) {
                   return std::abs(dot(wayAt(graph, part, end), across)) < kUpright &&
                          std::abs(dot(graph.vertices[edge.vertices[end]].normal, across)) < kUpright;
               });
    });
}

/// Whether its sides run on behind its corners: there crossings know how it lies.
bool isInGrid(const Graph& graph, const Face& face, const std::set<int>& own) {
    constexpr double kRunsOn = 0.95;
    return std::ranges::any_of(face.sides, [&](const Side& side) {
        if (isInMirror(graph, face, side)) return false;
        const Part& last = side.parts.back();
        const Vector way = wayAt(graph, last, true);
        return std::ranges::any_of(
            graph.vertices[graph.edges[last.edge].vertices[!last.isReversed]].ends, [&](const auto& end) {
                return !own.contains(end.first) && dot(graph.wayFrom(end), way) > kRunsOn;
            });
    });
}

double lengthOf(const Graph& graph, const std::set<int>& edges) {
    double length = 0;
    for (const int edge : edges) length += graph.edges[edge].length;
    return length;
}

/// A bowed top in which nothing is drawn. All lines beside it bend so sharply that they can't go on like that: they would be far past the
/// highest place long before the middle.
bool isTopBesideBends(const Graph& graph, const Face& face) {
    constexpr double kPast = 0.5, kLevel = 0.5;  // radians, and a slope
    const std::set<int> own = edgesRound(face);
    if (isInGrid(graph, face, own)) return false;
    const std::vector<qxLinear::Point> outline = outlineOf(graph, face);
    Vector up = areaOf(outline), middle;
    // The middle of an L may lie beside its inner corner. What bows outwards all round is nowhere nearer to it than that.
    const double least = up.length() / lengthOf(graph, own);
    if (!up.normalize()) return false;
    for (const auto& place : outline) middle += Vector(place.data()) / static_cast<double>(outline.size());
    const auto bendsAway = [&](const std::pair<int, bool>& end) {
        if (own.contains(end.first)) return false;
        const auto d = derivativesAt(*graph.edges[end.first].curve, end.second);
        const Vector bend = bendOf(d);
        const double bends = dot(bend, up), leans = dot(graph.wayFrom(end), up);
        return std::abs(bends) * std::max(least, (d[0] - middle).length()) - std::copysign(1, bends) * leans >
                   kPast &&
               std::abs(leans) < kLevel;
    };
    const auto liesBesideBends = [&](const Part& part) {
        const Edge& edge = graph.edges[part.edge];
        return !edge.neighbour && !edge.isRim() && std::ranges::all_of(edge.vertices, [&](int v) {
            return std::ranges::any_of(graph.vertices[v].ends, bendsAway);
        });
    };
    bool isBesideBends = false;
    for (const Side& side : face.sides) {
        if (isInMirror(graph, face, side)) continue;
        if (!std::ranges::all_of(side.parts, liesBesideBends)) return false;
        isBesideBends = true;
    }
    return isBesideBends;
}

enum class Floor { None, Level, BesideBends };
Floor floorOf(const Graph& graph, const Face& face) {
    constexpr double kBends = 0.1;  // radians
    if (face.holeIn >= 0) return Floor::None;
    const Vector up = planeOf(graph, face);
    const auto bowed = [&] { return isTopBesideBends(graph, face) ? Floor::BesideBends : Floor::None; };
    if (!(up.length2() > 0)) return bowed();
    // Where a crease fades out in a corner, the wall below has the same crossing.
    const auto leavesBehind = [&](int line) {
        const Edge& edge = graph.edges[line];
        const Face& other = graph.faces[edge.faces[0]];
        return edge.isRim() && &other != &face && !(planeOf(graph, other).length2() > 0);
    };
    Floor its = Floor::Level;
    for (const Side& side : face.sides)
        for (const Part& part : side.parts) {
            const Edge& edge = graph.edges[part.edge];
            if (edge.neighbour) return Floor::None;
            for (const int v : edge.vertices) {
                if (cross(graph.vertices[v].normal, up).length() > kNearSheet) return bowed();
                for (const auto& [line, isEnd] : graph.vertices[v].ends) {
                    if (leavesBehind(line)) its = Floor::BesideBends;
                    const auto d = derivativesAt(*graph.edges[line].curve, isEnd);
                    if (std::abs(dot(d[2], up)) <= kBends * d[1].length()) continue;
                    its = Floor::BesideBends;
                }
            }
        }
    return its;
}

}  // namespace

void findFloors(Graph& graph) {
    std::vector<Floor> floors;
    std::vector<int> found;
    for (int f = 0; f < std::ssize(graph.faces); ++f) {
        floors.push_back(floorOf(graph, graph.faces[f]));
        if (floors[f] == Floor::BesideBends) found.push_back(f);
    }
    // What lies level beside a floor goes on as one, as a window within a flat strip does.
    for (size_t i = 0; i < found.size(); ++i) {
        graph.faces[found[i]].isFloor = true;
        for (const Side& side : graph.faces[found[i]].sides)
            for (const Part& part : side.parts)
                for (const int next : graph.edges[part.edge].faces)
                    if (next >= 0 && std::exchange(floors[next], Floor::None) == Floor::Level)
                        found.push_back(next);
    }
    freeBesideFloors(graph);
}

void freeBesideFloors(Graph& graph) {
    for (Edge& edge : graph.edges)
        if (edge.faces[1] >= 0)
            edge.isTangent |= graph.faces[edge.faces[0]].isFloor != graph.faces[edge.faces[1]].isFloor;
}

}  // namespace curvenet
