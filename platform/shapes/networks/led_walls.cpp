// Walls between two outlines, one above the other, where a corner has no line of its own.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numbers>
#include <optional>
#include <vector>

#include "base/groups.h"
#include "nurbs/closest/closest.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/networks/graph.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

constexpr double kSameWay = 1e-3;  ///< radians

/// Sides that follow each other in a plane, passed by the way they run there. They only turn to the left.
class Outline {
 public:
    /// On a side, from 0 to 1.
    struct Place {
        int side;
        double share;
    };
    Outline(const Graph& graph, std::vector<Side> sides, const Vector& up)
        : m_sides(std::move(sides)), m_up(up) {
        for (const Side& side : m_sides) m_curves.push_back(graph.curveOf(side));
        for (int i = 0; i < static_cast<int>(m_curves.size()); ++i) {
            if (!m_curves[i]) return;
            std::vector<double> cuts{0};
            for (const Crossing& its : breaksOf(*m_curves[i])) cuts.push_back(its.share);
            cuts.push_back(1);
            for (size_t k = 0; k + 1 < cuts.size(); ++k)
                if (cuts[k + 1] > cuts[k] && !add(i, cuts[k], cuts[k + 1])) return;
        }
        m_isUsable = true;
    }
    bool isUsable() const { return m_isUsable; }
    const std::vector<Side>& sides() const { return m_sides; }
    Vector startWay() const { return wayAt(m_pieces[0], m_pieces[0].from); }
    void turnBy(double angle) {
        for (Piece& its : m_pieces) its.first += angle, its.last += angle;
    }
    void addAngles(std::vector<double>& angles) const {
        for (const Piece& its : m_pieces) angles.insert(angles.end(), {its.first, its.last});
    }
    Point at(const Place& place) const { return Point(derivativesAt(*m_curves[place.side], place.share)[0]); }
    /// Where it begins to run that way, and up to where it does.
    Place before(double angle) const {
        for (const Piece& its : m_pieces) {
            if (angle <= its.first + kSameWay) return {its.side, its.from};
            if (angle <= its.last + kSameWay) return within(its, angle);
        }
        return {m_pieces.back().side, m_pieces.back().to};
    }
    Place behind(double angle) const {
        for (auto its = m_pieces.rbegin(); its != m_pieces.rend(); ++its) {
            if (angle >= its->last - kSameWay) return {its->side, its->to};
            if (angle >= its->first - kSameWay) return within(*its, angle);
        }
        return {m_pieces[0].side, m_pieces[0].from};
    }

 private:
    struct Piece {
        int side;
        double from, to;
        double first, last;  ///< the angles at which it runs
        bool isStraight() const { return last - first <= kSameWay; }
    };
    Vector wayAt(const Piece& its, double share) const {
        const nurbs::Side side = share < its.to ? nurbs::Side::Right : nurbs::Side::Left;
        return derivativesAt(*m_curves[its.side], share, side)[1];
    }
    double angleBetween(const Vector& one, const Vector& other) const {
        return std::atan2(dot(m_up, cross(one, other)), dot(one, other));
    }
    /// False where it turns to the right.
    bool add(int side, double from, double to) {
        constexpr int kSteps = 8;
        Piece its{side, from, to, 0, 0};
        Vector way = wayAt(its, from);
        if (!m_pieces.empty()) {
            const Piece& before = m_pieces.back();
            its.first = before.last + angleBetween(wayAt(before, before.to), way);
            if (its.first < before.last - kSameWay) return false;
        }
        its.last = its.first;
        for (int k = 1; k <= kSteps; ++k) {
            const Vector next = wayAt(its, std::lerp(from, to, double(k) / kSteps));
            const double turn = angleBetween(way, next);
            if (turn < -kSameWay / kSteps) return false;
            its.last += turn, way = next;
        }
        if (!m_pieces.empty()) {
            Piece& before = m_pieces.back();
            const bool isCorner = its.first - before.last > kSameWay;
            if (before.side == side && !isCorner && before.isStraight() == its.isStraight()) {
                before.to = to, before.last = its.last;
                return true;
            }
        }
        m_pieces.push_back(its);
        return true;
    }
    Place within(const Piece& its, double angle) const {
        if (angle <= its.first + kSameWay) return {its.side, its.from};
        if (angle >= its.last - kSameWay) return {its.side, its.to};
        constexpr int kHalvings = 40;
        const Vector start = wayAt(its, its.from);
        double low = its.from, high = its.to;
        for (int k = 0; k < kHalvings; ++k) {
            const double middle = (low + high) / 2;
            (its.first + angleBetween(start, wayAt(its, middle)) < angle ? low : high) = middle;
        }
        return {its.side, (low + high) / 2};
    }

    std::vector<Side> m_sides;
    Vector m_up;
    std::vector<ZqOwned<zq_spline>> m_curves;
    std::vector<Piece> m_pieces;
    bool m_isUsable = false;
};

/// How a line goes from one outline to the other: at each of its control points it has come so far aside, and so far up.
class Profile {
 public:
    Profile(const zq_spline& line, const Vector& up) : m_line(zq_bs_copy(&line)), m_up(up) {
        const Vector start(line.cv(0)), way = Vector(line.cv(line.cvCount() - 1)) - start,
                                        aside = way - dot(way, up) * up;
        constexpr double kUpright = 1e-6;
        const bool isUpright = aside.length() <= kUpright * way.length();
        for (int k = 0; k < line.cvCount(); ++k) {
            const Vector gone = Vector(line.cv(k)) - start;
            const double risen = dot(gone, up) / dot(way, up);
            m_shares.push_back({isUpright ? risen : dot(gone, aside) / aside.length2(), risen});
        }
    }
    int count() const { return static_cast<int>(m_shares.size()); }
    const zq_spline& line() const { return *m_line; }
    Vector between(const Vector& low, const Vector& high, int k) const {
        const Vector way = high - low, rise = dot(way, m_up) * m_up;
        return low + m_shares[k][0] * (way - rise) + m_shares[k][1] * rise;
    }
    ZqOwned<zq_spline> lineBetween(const Vector& low, const Vector& high) const {
        ZqOwned<zq_spline> made(zq_bs_copy(m_line.get()));
        for (int k = 0; k < count(); ++k) std::copy_n(between(low, high, k).data(), 3, made->cv(k));
        return made;
    }
    /// Whether another line goes the same way between its own ends.
    bool leads(const zq_spline& line, double tolerance) const {
        constexpr int kSteps = 16;
        const ZqOwned<zq_spline> led = lineBetween(derivativesAt(line, 0)[0], derivativesAt(line, 1)[0]);
        for (int k = 1; k < kSteps; ++k) {
            const Vector place = derivativesAt(line, double(k) / kSteps)[0];
            double at = double(k) / kSteps;
            zq_cls_pt_bs(led.get(), place.data(), &at);
            if (!((derivativesAt(*led, at)[0] - place).length() <= tolerance)) return false;
        }
        return true;
    }

 private:
    ZqOwned<zq_spline> m_line;
    Vector m_up;
    std::vector<std::array<double, 2>> m_shares;
};

/// A stretch of an outline, or a place of it.
struct Stretch {
    Outline::Place from, to;
    bool isPlace;
};

struct Wall {
    std::vector<Face> parts;
    std::vector<Edge> lines;     ///< between these
    std::map<int, Vector> ways;  ///< by the edges at its ends: how it runs there
};

/// Makes what lies between two lines. Places where both outlines run the same way lie beside each other: so it is smooth wherever one of them is,
/// and round a corner it is a cone.
class WallMaker {
 public:
    /// `firstLine`: the number that the first line between its parts will have among the graph's edges.
    WallMaker(const Graph& graph, const Face& face, const std::array<int, 2>& lines, const Vector& up,
              double gap, size_t firstLine)
        : m_face(face),
          m_left(face.sides[lines[0]].turned()),
          m_right(face.sides[lines[1]]),
          m_low(graph, sidesBelow(face, lines), up),
          m_high(graph, sidesAbove(face, lines), up),
          m_up(up),
          m_gap(gap),
          m_firstLine(firstLine) {}
    /// Nothing where an outline turns to the right, or lines don't rise alike.
    std::optional<Wall> made(const Graph& graph) {
        if (!m_low.isUsable() || !m_high.isUsable() || !findProfile(graph)) return std::nullopt;
        const Vector start = m_low.startWay(), other = m_high.startWay();
        m_high.turnBy(std::atan2(dot(m_up, cross(start, other)), dot(start, other)));
        return build() ? std::optional(std::move(m_wall)) : std::nullopt;
    }

 private:
    static std::vector<Side> sidesBelow(const Face& face, const std::array<int, 2>& lines) {
        return {face.sides.begin() + lines[0] + 1, face.sides.begin() + lines[1]};
    }
    static std::vector<Side> sidesAbove(const Face& face, const std::array<int, 2>& lines) {
        std::vector<Side> sides;
        const int count = static_cast<int>(face.sides.size());
        for (int i = lines[0] + count - 1; i > lines[1]; --i) sides.push_back(face.sides[i % count].turned());
        return sides;
    }
    /// The line that leads further aside tells more.
    bool findProfile(const Graph& graph) {
        const ZqOwned<zq_spline> left = graph.curveOf(m_left), right = graph.curveOf(m_right);
        const auto aside = [&](const zq_spline& line) {
            return cross(derivativesAt(line, 1)[0] - derivativesAt(line, 0)[0], m_up).length();
        };
        m_profile.emplace(aside(*right) > aside(*left) ? *right : *left, m_up);
        return m_profile->leads(*left, m_gap) && m_profile->leads(*right, m_gap);
    }
    Stretch stretchOf(const Outline& outline, const Outline::Place& from, const Outline::Place& to) const {
        return {from, to, distance(outline.at(from), outline.at(to)) <= m_gap};
    }
    bool build() {
        std::vector<double> angles;
        m_low.addAngles(angles), m_high.addAngles(angles);
        std::ranges::sort(angles);
        const auto isSame = [](double a, double b) { return b - a <= kSameWay; };
        angles.erase(std::unique(angles.begin(), angles.end(), isSame), angles.end());
        if (angles.back() - angles[0] > std::numbers::pi) return false;
        for (size_t k = 0; k < angles.size(); ++k) {
            const double angle = angles[k];
            const auto along = [&](const Outline& its) {
                return stretchOf(its, its.before(angle), its.behind(angle));
            };
            if (!add(along(m_low), along(m_high), angle, angle)) return false;
            if (k + 1 == angles.size()) break;
            const double next = angles[k + 1];
            const auto round = [&](const Outline& its) {
                return stretchOf(its, its.behind(angle), its.before(next));
            };
            if (!add(round(m_low), round(m_high), angle, next)) return false;
        }
        if (m_wall.parts.empty()) return false;
        for (const Part& its : m_right.parts) m_wall.ways[its.edge] = wayAt(m_lastAngle);
        return true;
    }
    Vector wayAt(double angle) const {
        Vector way = m_low.startWay();
        way.normalize();
        return std::cos(angle) * way + std::sin(angle) * cross(m_up, way);
    }
    /// Between angles at which it begins and ends.
    bool add(const Stretch& low, const Stretch& high, double from, double to) {
        if (low.isPlace && high.isPlace) return true;
        for (const Stretch* its : {&low, &high})
            if (!its->isPlace && its->from.side != its->to.side) return false;
        std::shared_ptr<const zq_surface> surface = surfaceBetween(low, high, from, to);
        if (!surface) return false;
        Face part;
        part.loop = m_face.loop, part.sidesBefore = static_cast<int>(m_face.sides.size());
        part.turns.assign(4, std::numbers::pi / 2);
        part.woven = std::move(surface);
        part.sides = {sideOf(m_low, low), m_right, sideOf(m_high, high).turned(), m_left.turned()};
        if (m_wall.parts.empty())
            for (const Part& its : m_left.parts) m_wall.ways[its.edge] = wayAt(from);
        else
            part.sides[3] = addLine(m_low.at(low.from), m_high.at(high.from), from - m_lastAngle > kSameWay);
        m_wall.parts.push_back(std::move(part));
        m_lastAngle = to;
        return true;
    }
    static Side sideOf(const Outline& outline, const Stretch& its) {
        return its.isPlace ? Side() : outline.sides()[its.from.side].between(its.from.share, its.to.share);
    }
    /// The last part ends there. Answers what the next one begins with.
    Side addLine(const Point& low, const Point& high, bool isFold) {
        Edge line;
        line.curve = {m_profile->lineBetween(Vector(low), Vector(high)).release(), ZqDelete()};
        const int number = static_cast<int>(m_firstLine + m_wall.lines.size());
        m_wall.lines.push_back(line);
        if (isFold) m_wall.lines.push_back(line);  // as along any crease, each part has its own
        m_wall.parts.back().sides[1] = {{{number, false}}};
        return {{{number + isFold, true}}};
    }
    std::shared_ptr<const zq_surface> surfaceBetween(const Stretch& low, const Stretch& high, double from,
                                                     double to) const {
        const bool areBothRound = !low.isPlace && !high.isPlace && to > from;
        const auto placeOn = [&](const Outline& outline, const Stretch& its, double t) {
            if (areBothRound) return outline.at(outline.before(std::lerp(from, to, t)));
            if (its.isPlace) return outline.at(its.from);
            return outline.at({its.from.side, std::lerp(its.from.share, its.to.share, t)});
        };
        nurbs::FittedFunction both;
        both.size = 6, both.degree = 5;
        both.value = [&](double t, double* out) {
            std::copy_n(placeOn(m_low, low, t).data(), 3, out);
            std::copy_n(placeOn(m_high, high, t).data(), 3, out + 3);
            return true;
        };
        constexpr int kMostSpans = 100;
        const std::optional<nurbs::Polygon> fitted = nurbs::fitFunction(both, m_gap / 10, kMostSpans);
        if (!fitted) return nullptr;
        const zq_spline& line = m_profile->line();
        ZqOwned<zq_surface> surface(zq_bld_srf(3, fitted->degree, line.degree, fitted->spans, line.spans, 0,
                                               ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        surface->u.knots = fitted->knots, surface->v.knots = line.knots;
        for (int a = 0; a < fitted->cvCount(); ++a) {
            const Vector ends[] = {Vector(fitted->cv(a)), Vector(fitted->cv(a) + 3)};
            for (int b = 0; b < line.cvCount(); ++b)
                std::copy_n(m_profile->between(ends[0], ends[1], b).data(), 3, surface->cv(a, b));
        }
        return {surface.release(), ZqDelete()};
    }

    const Face& m_face;
    Side m_left, m_right;  ///< upwards
    Outline m_low, m_high;
    Vector m_up;
    double m_gap;
    size_t m_firstLine;
    std::optional<Profile> m_profile;
    double m_lastAngle = 0;
    Wall m_wall;
};

/// Which sides lead from one outline to the other: the rest lies level. Nothing but for two that have some of that between them.
std::optional<std::array<int, 2>> linesOf(const Graph& graph, const Face& face, const Vector& up,
                                          double gap) {
    constexpr int kSteps = 8;
    std::vector<int> lines;
    const int count = static_cast<int>(face.sides.size());
    for (int i = 0; i < count; ++i) {
        const ZqOwned<zq_spline> curve = graph.curveOf(face.sides[i]);
        if (!curve) return std::nullopt;
        double low = HUGE_VAL, high = -HUGE_VAL;
        for (int k = 0; k <= kSteps; ++k) {
            const double height = dot(up, derivativesAt(*curve, double(k) / kSteps)[0]);
            low = std::min(low, height), high = std::max(high, height);
        }
        if (high - low > gap) lines.push_back(i);
    }
    if (lines.size() != 2 || lines[1] - lines[0] < 2 || lines[0] + count - lines[1] < 2) return std::nullopt;
    return std::array{lines[0], lines[1]};
}

/// Across the planes of its outlines, if it is a wall with a corner between its lines.
Vector upOf(const Graph& graph, const Face& face, double gap) {
    constexpr size_t kPlain = 4;
    constexpr double kInLine = 0.1;
    const size_t count = face.sides.size();
    for (size_t i = 0; count > kPlain && i < count; ++i) {
        Vector up = cross(wayAt(graph, face.sides[i].parts.back(), true),
                          wayAt(graph, face.sides[(i + 1) % count].parts.front(), false));
        if (up.length() > kInLine && up.normalize() && linesOf(graph, face, up, gap)) return up;
    }
    return {};
}

/// Of all faces of a sheet, or none.
std::vector<Wall> wallsOf(const Graph& graph, const std::vector<int>& faces, double gap, double angle) {
    Vector up;
    for (const int f : faces)
        if (!(up.length2() > 0)) up = upOf(graph, graph.faces[f], gap);
    if (!(up.length2() > 0)) return {};
    std::vector<Wall> walls;
    std::map<int, Vector> ways;
    size_t line = graph.edges.size();
    for (const int f : faces) {
        const Face& face = graph.faces[f];
        const auto lines = linesOf(graph, face, up, gap);
        if (!lines) return {};
        std::optional<Wall> wall = WallMaker(graph, face, *lines, up, gap, line).made(graph);
        if (!wall) wall = WallMaker(graph, face, *lines, -up, gap, line).made(graph);
        if (!wall) return {};
        for (const auto& [edge, way] : wall->ways)
            if (const auto [at, isNew] = ways.insert({edge, way});
                !isNew && cross(at->second, way).length() > angle)
                return {};
        line += wall->lines.size();
        walls.push_back(std::move(*wall));
    }
    return walls;
}

}  // namespace

void leadWalls(Graph& graph, double gap, double angle) {
    qx::Groups<int> groups(graph.faces.size());
    std::map<const zq_surface*, int> woven;
    for (int f = 0; f < static_cast<int>(graph.faces.size()); ++f) {
        if (graph.faces[f].woven) woven[graph.faces[f].woven.get()] = f;
        if (graph.faces[f].holeIn >= 0) groups.join(f, graph.faces[f].holeIn);
    }
    std::vector<char> isHeld(graph.faces.size());
    for (const Edge& edge : graph.edges) {
        if (edge.faces[0] >= 0 && edge.faces[1] >= 0) groups.join(edge.faces[0], edge.faces[1]);
        for (const int f : edge.faces)
            if (f >= 0) isHeld[f] |= edge.neighbour && !woven.contains(edge.neighbour);
    }
    // Along a crease each face has an edge of its own, but the curve is the same.
    std::map<const zq_spline*, int> uses;
    for (const Edge& edge : graph.edges) uses[edge.curve.get()] += edge.faces[1] < 0 ? 1 : 2;
    const auto isAlone = [&](const Face& face) {
        return std::ranges::all_of(face.sides, [&](const Side& side) {
            return std::ranges::all_of(
                side.parts, [&](const Part& its) { return uses[graph.edges[its.edge].curve.get()] == 1; });
        });
    };
    std::map<int, std::vector<int>> sheets;
    for (int f = 0; f < static_cast<int>(graph.faces.size()); ++f) sheets[groups.of(f)].push_back(f);
    for (const auto& [name, faces] : sheets) {
        if (std::ranges::any_of(faces, [&](int f) { return isHeld[f] || graph.faces[f].holeIn >= 0; }))
            continue;
        if (faces.size() == 1 && isAlone(graph.faces[faces[0]]))
            continue;  // its outline is all that is drawn
        std::vector<Wall> walls = wallsOf(graph, faces, gap, angle);
        for (size_t i = 0; i < walls.size(); ++i) {
            for (Edge& edge : graph.edges)
                if (edge.neighbour && edge.neighbour == graph.faces[faces[i]].woven.get())
                    edge.neighbour = nullptr;
            std::ranges::move(walls[i].lines, std::back_inserter(graph.edges));
            graph.faces[faces[i]] = std::move(walls[i].parts[0]);
            std::move(walls[i].parts.begin() + 1, walls[i].parts.end(), std::back_inserter(graph.faces));
        }
    }
}

}  // namespace curvenet
