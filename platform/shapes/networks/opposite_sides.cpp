#include "shapes/networks/opposite_sides.h"

#include <Eigen/Dense>
#include <algorithm>
#include <map>
#include <numbers>
#include <utility>
#include <vector>

#include "base/os/tasks.h"
#include "shapes/networks/field_ends.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

/// A value with its derivatives by the numbers of the crossings. A face has few of these.
struct Told {
    double value = 0;
    double overbent = 0;  ///< a bend that changes evenly would turn by so much more than a face does
    std::vector<std::pair<int, Shape>> factors{};

    Shape& factorsOf(int vertex) {
        const auto its = std::ranges::find(factors, vertex, &std::pair<int, Shape>::first);
        return its != factors.end() ? its->second : factors.emplace_back(vertex, Shape{}).second;
    }
    void add(const Told& other, double times) {
        value += times * other.value;
        for (const auto& [vertex, its] : other.factors) {
            Shape& sum = factorsOf(vertex);
            for (int k = 0; k < kNumbers; ++k) sum[k] += times * its[k];
        }
    }
};

/// How the face lies at a place of a side. Curves cross it there at an angle to the side's direction. Without `units` nobody asks for
/// factors.
class Place {
 public:
    Place(const Graph& graph, const Side& side, double share, const double* units)
        : m_graph(graph),
          m_part(side.partAt(share)),
          m_edge(graph.edges[m_part.edge]),
          m_t(m_part.parameterAt(share)),
          m_units(units) {
        const auto d =
            derivativesAt(*m_edge.curve, m_t, m_t >= m_part.to ? nurbs::Side::Left : nurbs::Side::Right);
        const JointGround ground = graph.groundAt(side, share, JointOrder::Curvature);
        at = d[0], m_second = d[2], m_speed = d[1].length();
        m_along = (m_part.isReversed ? -1 : 1) / m_speed * d[1];
        m_normal = ground.normal, m_aside = cross(m_along, m_normal);
        const Vector along = ground.height.second(m_along), aside = ground.height.second(m_aside);
        m_bends = {dot(along, m_along), dot(along, m_aside), dot(aside, m_aside)};
        if (m_isFree) findFields();
    }

    double angleOf(const Vector& way) const { return std::atan2(dot(way, m_aside), dot(way, m_along)); }
    /// All places of a face show the side on which what crosses them turns left.
    void crossAt(double angle) {
        m_cosine = std::cos(angle), m_sine = std::abs(std::sin(angle));
        if (!(std::sin(angle) > 0)) turnOver();
    }
    void turnOver() {
        m_upside = -m_upside, m_normal = -m_normal, m_aside = -m_aside;
        m_bends[0] = -m_bends[0], m_bends[2] = -m_bends[2];
    }

    double angle() const { return std::atan2(m_sine, m_cosine); }
    double bend() const {
        return m_cosine * m_cosine * m_bends[0] + 2 * m_cosine * m_sine * m_bends[1] +
               m_sine * m_sine * m_bends[2];
    }
    void turnCrossing(double angle) { crossAt(this->angle() + angle); }
    const Vector& along() const { return m_along; }
    double riseOf(const Vector& way) const { return dot(way, m_normal); }
    /// Along the side, across it, and upwards.
    Vector fromWorld(const Vector& v) const { return {dot(v, m_along), dot(v, m_aside), dot(v, m_normal)}; }
    Vector toWorld(const Vector& v) const { return v[0] * m_along + v[1] * m_aside + v[2] * m_normal; }

    /// How far a way leads up from the tangent plane.
    void addRise(Told& told, const Vector& way, double times) const {
        told.value += times * dot(m_normal, way);
        addField(told, times * dot(tilting(), way), 0, 0);
    }
    /// How the face bends along what crosses.
    void addBend(Told& told, double times) const {
        const double xx = m_cosine * m_cosine, xy = m_cosine * m_sine, yy = m_sine * m_sine;
        told.value += times * bend();
        addField(told, times * xx * dot(tilting(), m_second) / (m_speed * m_speed), -times * 2 * xy / m_speed,
                 times * m_upside * yy);
    }

    /// How fast a way gets steeper as the field tilts.
    double steepening(const Vector& way) const { return dot(tilting(), way) / way.length(); }
    int edge() const { return m_part.edge; }
    double parameter() const { return m_t; }

    Vector at;

 private:
    /// How the normal moves as the field tilts.
    Vector tilting() const { return m_part.isReversed ? -m_aside : m_aside; }

    /// What the numbers of both ends make of the tilt, of its derivative and of the curvature across.
    struct Field {
        double tilt, turn, across;
    };
    void findFields() {
        const Quintic quintic(m_t);
        const Cubic cubic(m_t);
        m_width = m_edge.widthAt(m_t, at);
        for (const int end : {0, 1}) {
            const Vertex& vertex = m_graph.vertices[m_edge.vertices[end]];
            const auto d = derivativesAt(*m_edge.curve, end);
            const Passage passage(vertex, d[1], d[2]);
            const double widening = m_edge.wideningAt(d[1]), width = m_edge.widths[end],
                         bowByTilt = bowEndOf(m_edge, vertex, d, end).byTilt;
            for (int k = 0; k < kNumbers; ++k) {
                Shape only{};
                only[k] = m_units[k];
                const FieldEnd its = fieldEndOf(only, passage, end ? m_edge.sign : 1);
                const double bend = m_edge.leaps[end] ? 0 : its.bend,
                             change = width * its.change + widening * its.across - bowByTilt * its.turn;
                m_fields[end][k] = {
                    quintic.value[3 * end + 1] * its.turn + quintic.value[3 * end + 2] * bend,
                    quintic.slope[3 * end + 1] * its.turn + quintic.slope[3 * end + 2] * bend,
                    (cubic.value[2 * end] * width * its.across + cubic.value[2 * end + 1] * change) /
                        m_width};
            }
        }
    }
    void addField(Told& told, double byTilt, double byTurn, double byAcross) const {
        if (!m_isFree) return;
        byTilt += byAcross * m_upside * dot(tilting(), m_edge.bow) / m_width;
        for (const int end : {0, 1}) {
            Shape& sum = told.factorsOf(m_edge.vertices[end]);
            for (int k = 0; k < kNumbers; ++k) {
                const Field& its = m_fields[end][k];
                sum[k] += byTilt * its.tilt + byTurn * its.turn + byAcross * its.across;
            }
        }
    }

    const Graph& m_graph;
    const Part& m_part;
    const Edge& m_edge;
    const double m_t;
    const double* const m_units;
    Vector m_second, m_along, m_normal, m_aside;
    double m_speed, m_cosine = 0, m_sine = 1, m_upside = 1;
    std::array<double, 3> m_bends;
    const bool m_isFree = m_units && !m_edge.neighbour && !m_edge.sheet;
    double m_width = 1;
    Field m_fields[2][kNumbers];
};

/// How steeply the opposite place rises above this one, apart from what a bend that changes evenly on the way there explains.
Told riseBetween(const Place& here, const Place& there) {
    const Vector way = there.at - here.at;
    const double width = way.length();
    Told told;
    here.addRise(told, way, 1 / width);
    here.addBend(told, -width / 3), there.addBend(told, -width / 6);
    constexpr double kMost = 1;
    told.overbent = std::max(0., width * std::abs(here.bend() / 3 + there.bend() / 6) - kMost);
    return told;
}

bool isRim(const Graph& graph, const Side& side) {
    return std::ranges::all_of(side.parts, [&](const Part& part) { return graph.edges[part.edge].isRim(); });
}

/// Two opposite sides, from what crosses them at their start to what does so at their end.
struct Pair {
    Side sides[2], across[2];
};

/// An axis, as long as the angle about it that leads from one way to the other.
Vector turnBetween(const Vector& from, const Vector& to) {
    Vector axis = cross(from, to);
    const double angle = std::atan2(axis.length(), dot(from, to));
    return axis.normalize() ? angle * axis : Vector();
}
Vector turned(const Vector& way, const Vector& turn) {
    const double angle = turn.length();
    return angle > 0 ? rotate(way, qxLinear::Normal(turn / angle), angle) : way;
}

/// How much what crosses a side leads straight to the place that lies opposite: from 1, beside a straight side, to 0, where it turns within
/// the face.
double straightnessOf(const std::vector<Place>& side) {
    constexpr double kTurn = 0.3;
    const auto turnBetween = [](const Place& here, const Place& there) {
        const Vector its = here.fromWorld(there.along());
        return std::abs(std::atan2(its[1], its[0]));
    };
    double sum = 0;  // the tangent planes of both places count, or it would matter where the side begins
    for (size_t k = 1; k < side.size(); ++k)
        sum += (turnBetween(side[k - 1], side[k]) + turnBetween(side[k], side[k - 1])) / 2;
    return 1 / (1 + std::pow(sum / kTurn, 8));
}

/// Has what crosses a straight side lead from place to place: in the mitred parts of a frame that is no even turn. It bends as the curves
/// at both ends do, be it that the plane of that bend stays, or that it turns with the side. What follows the face at each place tells.
void leadAcross(std::vector<Place>& side, const std::vector<Vector>& ways, const std::array<Vector, 2>& ends,
                double straight) {
    Vector staying[2], turning[2];
    for (const int end : {0, 1}) {
        const size_t k = end ? side.size() - 1 : 0;
        staying[end] = turnBetween(ways[k], ends[end]), turning[end] = side[k].fromWorld(staying[end]);
    }
    for (size_t k = 0; k < side.size(); ++k) {
        Place& its = side[k];
        const double t = static_cast<double>(k) / (side.size() - 1);
        const Vector one = turned(ways[k], staying[0] + t * (staying[1] - staying[0])),
                     other = turned(ways[k], its.toWorld(turning[0] + t * (turning[1] - turning[0])));
        const double share = shareOfStaying(its.riseOf(one), its.riseOf(other));
        its.turnCrossing(straight * std::remainder(its.angleOf(other + share * (one - other)) - its.angle(),
                                                   2 * std::numbers::pi));
    }
}

/// At even steps. Normals of edges that meet may lie on different sides: here all lie on that of the first one.
std::vector<Place> placesOn(const Graph& graph, const Side& side, int steps, const double* units) {
    std::vector<char> isTurned{false};
    for (size_t i = 1; i < side.parts.size(); ++i) {
        const Part &before = side.parts[i - 1], &part = side.parts[i];
        const auto normalOf = [&](const Part& its, double share) {
            return graph.groundAt(its, its.parameterAt(share), JointOrder::Tangent).normal;
        };
        const bool isOther = dot(normalOf(before, before.end), normalOf(part, part.start)) < 0;
        isTurned.push_back(isTurned.back() != isOther);
    }
    std::vector<Place> places;
    for (int k = 0; k <= steps; ++k) {
        const double share = double(k) / steps;
        places.emplace_back(graph, side, share, units);
        if (isTurned[&side.partAt(share) - side.parts.data()]) places.back().turnOver();
    }
    return places;
}

/// Along both sides, at even steps. None where these meet. What crosses a side that turns keeps its angle to that.
std::array<std::vector<Place>, 2> placesAlong(const Graph& graph, const Pair& pair, int steps,
                                              const double* units) {
    std::array<std::vector<Place>, 2> places;
    std::array<Vector, 2> ends[2];
    for (const int i : {0, 1}) {
        places[i] = placesOn(graph, pair.sides[i], steps, units);
        double angles[2];
        for (const int end : {0, 1}) {
            const Part& part = pair.across[end].partAt(i);
            const Vector way = derivativesAt(*graph.edges[part.edge].curve, part.parameterAt(i))[1];
            ends[i][end] = part.isReversed ? -way : way;
            angles[end] = places[i][steps * end].angleOf(ends[i][end]);
        }
        const double turn = std::remainder(angles[1] - angles[0], 2 * std::numbers::pi);
        for (int k = 0; k <= steps; ++k) places[i][k].crossAt(angles[0] + turn * k / steps);
    }
    std::vector<Vector> ways;
    for (int k = 0; k <= steps; ++k) {
        Vector way = places[1][k].at - places[0][k].at;
        if (!way.normalize()) return {};
        ways.push_back(way);
    }
    const double straight = std::min(straightnessOf(places[0]), straightnessOf(places[1]));
    for (const int i : {0, 1}) leadAcross(places[i], ways, ends[i], straight);
    return places;
}

/// The more both ends differ, the less they tell of what lies between. Where curves bend sharply beside a side, as over the edge of a lid,
/// they tell nothing.
double doubtBetween(const Told& start, const Told& end) {
    constexpr double kLeast = 0.01, kShare = 0.3, kOver = 10;
    return std::hypot(kLeast, kShare * (end.value - start.value),
                      kOver * std::max(start.overbent, end.overbent));
}

/// Along curves that are drawn the rise is known at both ends of a pair. Halfway it is the mean: so cones, and whatever is turned or
/// swept, come out as they are.
void addConditions(const Graph& graph, const Pair& pair, const double* units, std::vector<Told>& all) {
    const auto places = placesAlong(graph, pair, 2, units);
    if (places[0].empty()) return;
    for (const int i : {0, 1}) {
        const Told start = riseBetween(places[i][0], places[!i][0]),
                   end = riseBetween(places[i][2], places[!i][2]);
        Told middle = riseBetween(places[i][1], places[!i][1]);
        middle.add(start, -0.5), middle.add(end, -0.5);
        all.emplace_back().add(middle, 1 / doubtBetween(start, end));
    }
}

/// At a place of an edge the face rises otherwise than between its ends.
struct Miss {
    int edge;
    double t, off, byTilt, weight;
};
void addMisses(const Graph& graph, const Pair& pair, std::vector<Miss>& all) {
    constexpr int kSteps = 8;
    // At rims crossings know too little themselves, and between two of them nothing tells tilts from bends.
    const auto isOuter = [&](const Side& side) { return isRim(graph, side); };
    if (std::ranges::any_of(pair.across, isOuter) || std::ranges::all_of(pair.sides, isOuter)) return;
    const auto places = placesAlong(graph, pair, kSteps, nullptr);
    if (places[0].empty()) return;
    for (const int i : {0, 1}) {
        const std::vector<Place>&here = places[i], &there = places[!i];
        const Told start = riseBetween(here[0], there[0]), end = riseBetween(here[kSteps], there[kSteps]);
        double length = 0;
        for (int k = 0; k < kSteps; ++k) length += (here[k + 1].at - here[k].at).length();
        for (int k = 1; k < kSteps; ++k) {
            const Vector way = there[k].at - here[k].at;
            const double even = std::lerp(start.value, end.value, double(k) / kSteps),
                         near = std::clamp(length / way.length() - 1, 0., 1.);
            all.push_back({here[k].edge(), here[k].parameter(), riseBetween(here[k], there[k]).value - even,
                           here[k].steepening(way), near * near / doubtBetween(start, end)});
        }
    }
}

std::array<double, Edge::kHumps> humpsFor(const std::vector<Miss>& misses) {
    using Row = Eigen::Vector<double, Edge::kHumps>;
    constexpr double kCalm = 3;  // as a place in so much doubt, in radians, would keep it
    Eigen::Matrix<double, Edge::kHumps, Edge::kHumps> products;
    products.setIdentity();
    products *= kCalm * kCalm * static_cast<double>(misses.size());
    Row right = Row::Zero();
    for (const Miss& miss : misses) {
        const Row row = miss.weight * miss.byTilt * Row(Humps(miss.t).value.data());
        products += row * row.transpose(), right -= miss.weight * miss.off * row;
    }
    std::array<double, Edge::kHumps> humps;
    Row::Map(humps.data()) = products.ldlt().solve(right);
    return humps;
}

/// Below and above, and on the left and on the right. None where nothing is known between them.
std::vector<Pair> pairsOf(const Graph& graph, const Face& face) {
    const auto isUnknown = [&](const Side& side) {
        return side.parts.empty() || std::ranges::any_of(side.parts, [&](const Part& part) {
                   const Edge& edge = graph.edges[part.edge];
                   return edge.leaps[0] || edge.leaps[1];  // there crossings know only a mean
               });
    };
    // Alone between its rims it may be swept as well as turned, and nothing tells which.
    if (face.sides.size() != 4 || face.holeIn >= 0 || std::ranges::any_of(face.sides, isUnknown) ||
        std::ranges::all_of(face.sides, [&](const Side& side) { return isRim(graph, side); }))
        return {};
    const std::vector<Side>& sides = face.sidesBeside();
    const Side &below = sides[0], &right = sides[1], above = sides[2].turned(), left = sides[3].turned();
    return {{{below, above}, {left, right}}, {{left, right}, {below, above}}};
}

}  // namespace

void followOppositeSides(Graph& graph) {
    std::vector<std::vector<Miss>> found(graph.faces.size()), misses(graph.edges.size());
    qxUtil::parallelFor(found.size(), 2, [&](size_t i) {
        for (const Pair& pair : pairsOf(graph, graph.faces[i])) addMisses(graph, pair, found[i]);
    });
    for (const std::vector<Miss>& its : found)
        for (const Miss& miss : its)
            if (miss.weight > 0) misses[miss.edge].push_back(miss);
    for (size_t i = 0; i < misses.size(); ++i) {
        Edge& edge = graph.edges[i];
        if (!misses[i].empty() && !edge.neighbour && !edge.sheet && !edge.isInMirror)
            edge.humps = humpsFor(misses[i]);
    }
}

FaceBlock blockOfOppositeSides(const Graph& graph, const Face& face, const double* units) {
    std::vector<Told> all;
    for (const Pair& pair : pairsOf(graph, face)) addConditions(graph, pair, units, all);

    std::map<int, int> columns;  // where those of each crossing begin
    for (const Told& told : all)
        for (const auto& [vertex, its] : told.factors) columns.emplace(vertex, 0);
    FaceBlock block;
    for (const Told& told : all) block.off = std::max(block.off, std::abs(told.value));
    for (auto& [vertex, column] : columns) {
        column = static_cast<int>(block.numbers.size());
        for (int k = 0; k < kNumbers; ++k) block.numbers.push_back(kNumbers * vertex + k);
    }
    const auto rows = static_cast<Eigen::Index>(all.size()), count = std::ssize(block.numbers);
    Eigen::MatrixXd factors = Eigen::MatrixXd::Zero(rows, count);
    Eigen::VectorXd values(rows), now(count);
    for (Eigen::Index i = 0; i < rows; ++i) {
        values[i] = all[i].value;
        for (const auto& [vertex, its] : all[i].factors)
            for (int k = 0; k < kNumbers; ++k) factors(i, columns[vertex] + k) = its[k];
    }
    for (Eigen::Index i = 0; i < count; ++i) {
        const int number = block.numbers[i];
        now[i] = graph.vertices[number / kNumbers].shape[number % kNumbers] / units[number % kNumbers];
    }
    block.products = factors.transpose() * factors;
    block.right = factors.transpose() * (factors * now - values);
    return block;
}

}  // namespace curvenet
