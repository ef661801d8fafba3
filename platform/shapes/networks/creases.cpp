// Where a curve network folds.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numbers>
#include <optional>
#include <utility>

#include "base/groups.h"
#include "shapes/networks/field_ends.h"

using qxLinear::Vector;

namespace curvenet {

bool isStraight(const zq_spline& curve) {
    constexpr int kSteps = 8;
    constexpr double kNothing = 1e-3;
    const Vector chord = derivativesAt(curve, 1)[0] - derivativesAt(curve, 0)[0];
    for (int k = 0; k <= kSteps; ++k) {
        const Vector way = derivativesAt(curve, double(k) / kSteps)[1];
        if (!(cross(chord, way).length() <= kNothing * chord.length() * way.length())) return false;
    }
    return true;
}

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

    End endOf(int edge, bool end) const {
        const std::vector<Use>& uses = m_uses[edge];
        End its{{cornerAt(uses[0], end), cornerAt(uses[1], end)}, 0, m_angle, false};
        const Vector &one = m_normals[its.corners[0]], &other = m_normals[its.corners[1]];
        const bool haveCorners = std::min(one.length(), other.length()) > kNoPlane;
        const bool isFolded = m_graph.vertices[m_graph.edges[edge].vertices[end]].isFolded;
        const CornerPlane a = planeAt(uses[0], end), b = planeAt(uses[1], end);
        its.angle = haveCorners && isFolded && turnsBack(uses, its.corners)
                        ? std::numbers::pi
                        : angleBetween(a.normal, b.normal);
        if (!its.isApart() && a.isStiff && b.isStiff && its.angle > m_stiffAngle) its.most = m_stiffAngle;
        // Round the top of a cone, faces have no planes: whether they fold shows where they are wide.
        its.isKnown = std::min(a.normal.length(), b.normal.length()) > kNoPlane &&
                      !isTip(m_graph, m_graph.vertices[m_graph.edges[edge].vertices[end]]);
        return its;
    }
    /// How a face leaves an edge at both ends, if it does so the same way.
    std::optional<std::array<Vector, 2>> sweptAlong(const Use& use) const {
        constexpr double kSame = 0.95;
        std::array<Vector, 2> ways;
        for (const bool end : {false, true}) {
            const size_t count = sidesOf(use).size();
            const bool isLast = this->isLast(use, end);
            const Part& next = sidesOf(use)[(use.side + (isLast ? 1 : count - 1)) % count].parts[0];
            ways[end] = isLast ? wayAt(m_graph, next, false) : -wayAt(m_graph, next, true);
        }
        if (dot(ways[0], ways[1]) < kSame) return std::nullopt;
        return ways;
    }
    /// A mitre may begin and end level, where all lies in one plane. In between its faces lie as their sides lead them.
    bool foldsBetween(int edge) const {
        constexpr int kSteps = 8;
        const std::vector<Use>& uses = m_uses[edge];
        const auto one = sweptAlong(uses[0]), other = sweptAlong(uses[1]);
        if (!one || !other) return false;
        const auto isBetweenLines = [&](const Use& use) {
            return m_isLine[nextEdge(use, false)] && m_isLine[nextEdge(use, true)];
        };
        const double most =
            std::ranges::all_of(uses, isBetweenLines) ? std::min(m_angle, m_stiffAngle) : m_angle;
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
        foldRoundCorners();
    }
    /// At a corner where nothing else is drawn both faces have the same two sides, and so the same plane, however they stand to each other. A
    /// fold that comes to it goes on behind it.
    void foldRoundCorners() {
        std::vector<int> folds;
        for (int e = 0; e < static_cast<int>(m_ends.size()); ++e)
            if (isCrease(m_ends[e])) folds.push_back(e);
        for (size_t i = 0; i < folds.size(); ++i)
            for (const int v : m_graph.edges[folds[i]].vertices) {
                if (!isBare(v)) continue;
                for (const auto& [next, isEnd] : m_graph.vertices[v].ends) {
                    if (isCrease(m_ends[next]) || m_ends[next].both.empty() ||
                        !std::ranges::all_of(m_graph.edges[next].vertices,
                                             [&](int its) { return isBare(its); }))
                        continue;
                    m_ends[next].isAsked = true, folds.push_back(next);
                }
            }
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
bool bendsOtherwiseBeside(const Graph& graph, const std::pair<int, bool>& end) {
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

}  // namespace

void freeBesideLines(Graph& graph) {
    constexpr double kOn = 0.999;   // cosine: a curve that goes straight on behind the crossing
    constexpr double kBends = 0.1;  // radians over its length
    constexpr double kHardly = 0.02;
    constexpr double kAcross = 0.2;  // a curve that only touches the edge tells nothing of what is across it
    const auto bendAt = [&](const std::pair<int, bool>& end, double way = 0) {
        const auto d = derivativesAt(*graph.edges[end.first].curve, end.second ? 1 - way : way);
        return cross(cross(d[1], d[2]), d[1]) / (d[1].length2() * d[1].length2());
    };
    const auto crossBend = [&](const std::pair<int, bool>& end, const Vector& way) -> CrossBend {
        const Vector bend = bendAt(end);
        return {way, -bend / bend.length(), cross(graph.wayFrom(end), way).length2() / bend.length()};
    };
    // A line that crosses the edge there and goes on into a bend, and that bend. It may do so again at its other end.
    using End = std::pair<int, bool>;
    const auto leapAt = [&](int edge, bool isEnd) -> std::optional<std::array<End, 2>> {
        const auto& ends = graph.vertices[graph.edges[edge].vertices[isEnd]].ends;
        const Vector along = graph.wayFrom({edge, isEnd});
        for (const End& line : ends)
            for (const End& bend : ends) {
                if (line.first == edge || bend.first == edge) continue;
                if (dot(graph.wayFrom(line), graph.wayFrom(bend)) > -kOn ||
                    cross(graph.wayFrom(line), along).length() < kAcross)
                    continue;
                constexpr double kFurther = 0.05;
                const double bends = bendAt(bend).length();
                if (bends * graph.edges[bend.first].length > kBends &&
                    std::max(bendAt(line).length(), bendAt(line, kFurther).length()) < kHardly * bends)
                    return {{line, bend}};
            }
        return std::nullopt;
    };
    std::vector<std::array<std::optional<std::array<End, 2>>, 2>> leaps(graph.edges.size());
    for (int e = 0; e < std::ssize(graph.edges); ++e)
        if (!graph.edges[e].isRim() && !graph.edges[e].neighbour)
            leaps[e] = {leapAt(e, false), leapAt(e, true)};
    // What leaps at one end of an edge does so at the other one, though no line crosses it there.
    for (int e = 0; e < std::ssize(graph.edges); ++e)
        for (const bool end : {false, true})
            if (Vertex& vertex = graph.vertices[graph.edges[e].vertices[end]];
                !leaps[e][end] && leaps[e][!end] && bendsOtherwiseBeside(graph, {e, end}))
                vertex.isParted = true;
    for (size_t e = 0; e < graph.edges.size(); ++e) {
        Edge& edge = graph.edges[e];
        const auto& both = leaps[e];
        const auto isParted = [&](int end) { return graph.vertices[edge.vertices[end]].isParted; };
        const Vector ways[] = {graph.wayFrom({static_cast<int>(e), false}),
                               graph.wayFrom({static_cast<int>(e), true})};
        for (const int at : {0, 1})
            if (isParted(at))
                edge.leaps[at] = {cross(graph.vertices[edge.vertices[at]].normal, ways[at]),
                                  bendAt({static_cast<int>(e), at == 1})};
        const bool leapsAllAlong = (both[0] || isParted(0)) && (both[1] || isParted(1));
        if (edge.isRim() || edge.neighbour || !(edge.isTangent || leapsAllAlong)) continue;
        edge.isTangent = true;
        std::optional<BendsAcross> bends;
        if (both[0] && both[1])
            bends.emplace(graph, edge,
                          std::array{crossBend((*both[0])[1], ways[0]), crossBend((*both[1])[1], -ways[1])});
        for (const int at : {0, 1}) {
            if (isParted(at) || !both[at]) continue;
            const auto& [line, bend] = *both[at];
            const Vector more = (bendAt(bend) - bendAt(line)) / 2;
            graph.edges[line.first].leaps[line.second] = {ways[at], -more};
            graph.edges[bend.first].leaps[bend.second] = {ways[at], more,
                                                          bends ? bends->changeAt(at) : Vector()};
        }
    }
}

namespace {

enum class Floor { None, Level, BesideBends };
Floor floorOf(const Graph& graph, const Face& face) {
    constexpr double kBends = 0.1;  // radians
    const Vector up = face.holeIn < 0 ? planeOf(graph, face) : Vector();
    if (!(up.length2() > 0)) return Floor::None;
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
                if (cross(graph.vertices[v].normal, up).length() > kNearSheet) return Floor::None;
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
