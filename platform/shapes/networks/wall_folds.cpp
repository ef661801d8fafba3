// Edges that a drawing leaves out: walls fold between the corners of two outlines, wherever lines lead from one to the other.
#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <optional>
#include <ranges>
#include <set>
#include <utility>

#include "base/groups.h"
#include "nurbs/curves/conics.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/curves/even_speed.h"
#include "shapes/networks/graph.h"
#include "shapes/networks/panel.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

using End = std::pair<int, bool>;  ///< an edge, and whether it ends there

/// The cosine between ways of outlines that run along each other, though they bend.
constexpr double kAlike = 0.95;
constexpr double kInLine = 0.1;

/// The same way back.
std::vector<Part> turned(const std::vector<Part>& side) {
    std::vector<Part> back(side.rbegin(), side.rend());
    for (Part& part : back) part.isReversed = !part.isReversed;
    return back;
}

/// Where an outline comes to, and how it leaves that.
struct Stop {
    int vertex;
    Vector in, out;
    End arriving, leaving;

    bool isCorner() const {
        constexpr double kSmooth = 0.99;
        return dot(in, out) < kSmooth;
    }
    Vector up() const { return unit(cross(in, out)); }
    /// In an elbow's mitre outlines lean by half of its angle.
    static bool areMeant(const Vector& one, const Vector& other) { return dot(one, other) > 0.65; }
};

Vector wayBetween(const Vector& one, const Vector& other) {
    return unit(one + other);
}

/// How far places over the plane of a corner lie from one of its sides.
class AwayFrom {
 public:
    /// `way`: how the side runs if it is straight. An arc tells that by itself.
    AwayFrom(const Graph& graph, const End& side, const Vector& way, const Vector& up) {
        constexpr double kStraight = 1e-3;  // radians
        const Edge& edge = graph.edges[side.first];
        const auto d = derivativesAt(*edge.curve, side.second);
        const Vector own = unit(d[1]), bend = (d[2] - dot(d[2], own) * own) / d[1].length2();
        const bool isArc = bend.length() * edge.length > kStraight;
        m_across = unit(cross(up, !isArc ? way : dot(own, way) < 0 ? -own : own));
        m_bend = isArc ? dot(bend, m_across) : 0;
    }
    double at(const Vector& place) const {
        return (2 * dot(place, m_across) - m_bend * place.length2()) / (1 + towardsMiddle(place).length());
    }
    bool isRound() const { return m_bend != 0; }
    Vector slopeAt(const Vector& place) const { return unit(towardsMiddle(place)); }

 private:
    /// Of the arc, as a share of its radius.
    Vector towardsMiddle(const Vector& place) const { return m_across - m_bend * place; }

    Vector m_across;
    double m_bend;
};

/// How a line leads away from a side of its outline, over the plane in which that lies.
class Profile {
 public:
    Profile(const Graph& graph, const End& line, const Vector& side, const Upside& upside)
        : m_curve(graph.curveOf({{{line.first, line.second}}})),
          m_start(derivativesAt(*m_curve, 0)[0]),
          m_panel(upside, derivativesAt(*m_curve, 1)[0] - m_start),
          m_up(axisAlong(m_panel.up())),
          m_across(axisAlong(unit(cross(m_up.way, side)))),
          m_seen(seenAlong(cross(m_up.way, m_across.way))),
          m_passage(*m_seen) {}

    bool isStraight() const { return curvenet::isStraight(*m_curve); }
    /// By the way along it, as it is seen along the side.
    double parameterAt(double share) const { return m_passage.parameterAt(share * m_passage.length()); }
    /// On a side whose outlines are that far apart.
    double riseAt(double t, double whole) const { return along(m_up, t, whole); }
    double asideAt(double t, double whole) const { return along(m_across, t, whole); }
    /// How much higher or lower it ends.
    double missedBy(double rise) const { return std::abs(m_up.whole - rise); }
    /// So its height tells where it is. On a bent panel that is known too roughly beside an end that lies level.
    bool keepsClimbing() const {
        constexpr double kLevel = 0.05, kSlight = 1e-6;
        const double least = m_panel.isBent() ? kLevel : -kSlight;
        const auto climbs = [&](double end, const Vector& up) {
            return dot(unit(derivativesAt(*m_curve, end)[1]), up) * std::copysign(1, m_up.whole) > least;
        };
        return climbs(0, m_panel.upside().below) && climbs(1, m_panel.upside().above);
    }
    bool climbsLike(const Profile& other, double whole, double gap) const {
        constexpr int kSteps = 16;
        for (int k = 1; k < kSteps; ++k)
            if (const double t = double(k) / kSteps;
                std::abs(riseAt(t, whole) - other.riseAt(t, whole)) > gap)
                return false;
        return true;
    }
    /// Where it has risen as far as another one there. As long as a brim lies level, it leads as far aside.
    std::optional<double> whereAs(const Profile& other, double there, double whole, double gap) const {
        const double rise = other.riseAt(there, whole), aside = other.asideAt(there, 1),
                     level = hasBrim(whole, gap) ? gap : 0;
        const auto isBefore = [&](double t) {
            const double off = riseAt(t, whole) - rise;
            return std::abs(off) < level ? asideAt(t, 1) < aside : (off < 0) == (whole > 0);
        };
        constexpr int kHalvings = 50;
        double low = 0, high = 1;
        for (int k = 0; k < kHalvings; ++k) (isBefore((low + high) / 2) ? low : high) = (low + high) / 2;
        return std::abs(riseAt(low, whole) - rise) < 2 * gap ? std::optional(low) : std::nullopt;
    }

 private:
    bool hasBrim(double whole, double gap) const {
        constexpr double kBeside = 0.02;
        return std::abs(riseAt(kBeside, whole)) < gap || std::abs(riseAt(1 - kBeside, whole) - whole) < gap;
    }
    /// As it would be over a flat panel.
    Vector wayTo(double t) const { return m_panel.flattened(derivativesAt(*m_curve, t)[0] - m_start); }
    struct Axis {
        Vector way;
        double whole;    ///< how far it leads that way in all
        bool comesBack;  ///< as what bulges does: then no share of that tells how far it is
    };
    Axis axisAlong(const Vector& way) const {
        constexpr int kSteps = 16;
        constexpr double kComesBack = 0.1, kBeyond = 1.5;
        const double whole = dot(wayTo(1), way);
        double farthest = 0;
        for (int k = 1; k < kSteps; ++k)
            farthest = std::max(farthest, std::abs(dot(wayTo(double(k) / kSteps), way)));
        return {way, whole,
                std::abs(whole) <= kComesBack * wayTo(1).length() || farthest > kBeyond * std::abs(whole)};
    }
    /// So lines that lead aslant from their side show the same section as others.
    ZqOwned<zq_spline> seenAlong(const Vector& side) const {
        ZqOwned<zq_spline> seen(zq_bs_copy(m_curve.get()));
        for (int i = 0; i < seen->cvCount(); ++i) {
            const Vector place(seen->cv(i)), its = place - dot(place, side) * side;
            std::copy_n(its.data(), 3, seen->cv(i));
        }
        return seen;
    }
    double along(const Axis& axis, double t, double whole) const {
        const double its = dot(wayTo(t), axis.way);
        return axis.comesBack ? its + t * (whole - axis.whole) : its * whole / axis.whole;
    }

    ZqOwned<zq_spline> m_curve;
    Vector m_start;
    OverPanel m_panel;
    Axis m_up, m_across;
    ZqOwned<zq_spline> m_seen;
    EvenSpeed m_passage;
};

/// Between two lines, round corners where nothing is drawn.
struct Wall {
    std::vector<std::vector<Part>> below, above;  ///< both outlines, from corner to corner
    std::vector<Part>
        lines;  ///< up from one to the other: a fold at each corner, and what is drawn at both ends

    /// Whether a loop leads along both outlines, as the wall does.
    bool isIn(const Face& loop) const {
        const auto isPassed = [&](const Part& part) {
            return std::ranges::any_of(loop.sides,
                                       [&](const Side& side) { return side.parts[0].edge == part.edge; });
        };
        return std::ranges::any_of(below | std::views::join, isPassed) &&
               std::ranges::any_of(above | std::views::join, isPassed);
    }
};

class WallFolds {
 public:
    WallFolds(Graph& graph, double gap) : m_graph(graph), m_gap(gap) {}

    void add() {
        for (int line = 0; line < std::ssize(m_graph.edges); ++line)
            for (const End& foot : m_graph.vertices[vertexAt({line, false})].ends)
                for (const End& top : m_graph.vertices[vertexAt({line, true})].ends)
                    if (foot.first != line && top.first != line &&
                        dot(m_graph.wayFrom(foot), m_graph.wayFrom(top)) > kAlike)
                        addBehind({line, false}, foot, top);
        for (const auto* loops : {&m_graph.leftOpen, &m_graph.faces})
            for (const Face& loop : *loops)
                if (!isWall(loop)) addRound(loop);
        if (m_walls.empty()) return;
        std::ranges::move(m_folds, std::back_inserter(m_graph.edges));
        std::vector<Face> faces;
        for (const Wall& wall : m_walls)
            for (size_t i = 0; i < wall.below.size(); ++i) faces.push_back(faceOf(wall, i));
        replaceLoops(
            m_graph, [&](const Face& loop) { return isWall(loop); }, std::move(faces));
        findHoles(m_graph, {});
        m_graph.findPlanes();
        findLost(m_graph);
    }

 private:
    /// Between two of its lines.
    Face faceOf(const Wall& wall, size_t number) const {
        std::vector<Part> round = wall.below[number];
        round.push_back(wall.lines[number + 1]);
        const auto addTurned = [&](Part part) { part.isReversed = !part.isReversed, round.push_back(part); };
        std::ranges::for_each(wall.above[number] | std::views::reverse, addTurned);
        addTurned(wall.lines[number]);
        Face face;
        for (size_t i = 0; i < round.size(); ++i) {
            const Vector in = wayAt(m_graph, round[i], true),
                         out = wayAt(m_graph, round[(i + 1) % round.size()], false);
            face.sides.push_back({{round[i]}});
            face.turns.push_back(std::acos(std::clamp(dot(in, out), -1., 1.)));
        }
        return face;
    }

    bool isWall(const Face& loop) const {
        return std::ranges::any_of(m_walls, [&](const Wall& wall) { return wall.isIn(loop); });
    }

    int vertexAt(const End& end) const { return m_graph.edges[end.first].vertices[end.second]; }

    /// The outline goes on there: as the curve that it belongs to, or by the only other edge.
    std::optional<Stop> next(const End& leaving) const {
        const End arriving{leaving.first, !leaving.second};
        const int vertex = vertexAt(arriving), source = m_graph.edges[arriving.first].source;
        const std::vector<End>& ends = m_graph.vertices[vertex].ends;
        for (const End& end : ends)
            if (end != arriving && (ends.size() == 2 || m_graph.edges[end.first].source == source))
                return Stop{vertex, -m_graph.wayFrom(arriving), m_graph.wayFrom(end), arriving, end};
        return std::nullopt;
    }
    /// Where an outline ends upright on a mirror, as that of half a tray: all that is drawn lies on this side, and no face in its plane.
    bool isAtMirror(const End& outline) const {
        constexpr double kNear = 0.002;  // of the way from there
        constexpr int kWithBrim = 4;     // lines: with fewer it may be a part of a box
        const int vertex = vertexAt(outline);
        const Vector across = m_graph.wayFrom(outline);
        const auto leavesPlane = [&](const End& its) {
            return its != outline && std::abs(dot(m_graph.wayFrom(its), across)) > kNear;
        };
        if (std::ranges::any_of(m_graph.vertices[vertex].ends, leavesPlane)) return false;
        const auto isAbove = [&](const Point& place, double sign) {
            const Vector way = place - m_graph.vertices[vertex].at;
            return sign * dot(way, across) > std::max(m_gap, kNear * way.length());
        };
        if (std::ranges::any_of(m_graph.vertices, [&](const Vertex& its) { return isAbove(its.at, -1); }))
            return false;
        qx::Groups<int> joined(m_graph.vertices.size());
        int count = 0;
        for (const Edge& edge : m_graph.edges) {
            const auto isAway = [&](double t) { return isAbove(Point(derivativesAt(*edge.curve, t)[0]), 1); };
            if (std::ranges::any_of(std::array{0., 0.5, 1.}, isAway)) continue;
            const auto [from, to] = edge.vertices;
            if (joined.of(from) == joined.of(to)) return false;
            joined.join(from, to), ++count;
        }
        return count >= kWithBrim;
    }
    /// Up to where it comes back, or ends.
    std::vector<Stop> outlineFrom(End leaving) const {
        std::vector<Stop> stops;
        const int start = vertexAt(leaving);
        while (stops.size() < m_graph.edges.size()) {
            const std::optional<Stop> its = next(leaving);
            if (!its) {
                const End arriving{leaving.first, !leaving.second};
                const Vector in = -m_graph.wayFrom(arriving);
                if (isAtMirror(arriving)) stops.push_back({vertexAt(arriving), in, in, arriving, arriving});
                break;
            }
            stops.push_back(*its);
            if (its->vertex == start) break;
            leaving = its->leaving;
        }
        return stops;
    }

    bool areJoined(int one, int other) const {
        return std::ranges::any_of(m_graph.vertices[one].ends, [&](const End& end) {
            return vertexAt({end.first, !end.second}) == other;
        });
    }

    /// Behind a line, up to the next one.
    void addBehind(const End& line, const End& foot, const End& top) {
        // In grids that is all there is.
        if (areJoined(vertexAt({foot.first, !foot.second}), vertexAt({top.first, !top.second}))) return;
        const std::vector<Stop> below = outlineFrom(foot), above = outlineFrom(top);
        // Who draws a body edge by edge begins with a line between corners, and hasn't drawn the others yet.
        const auto runsOn = [&](const End& end) {
            return dot(m_graph.wayFrom(end), m_graph.wayFrom(foot)) < -kAlike;
        };
        if (std::ranges::none_of(m_graph.vertices[vertexAt(line)].ends, runsOn) && !isAtMirror(foot)) return;
        for (auto stop = below.begin(); stop != below.end(); ++stop)
            for (const End& end : m_graph.vertices[stop->vertex].ends) {
                const int other = vertexAt({end.first, !end.second});
                const auto there = std::ranges::find(above, other, &Stop::vertex);
                if (there == above.end()) continue;
                if (!stop->isCorner() || (stop->leaving == end && isAtMirror(stop->arriving)))
                    addBetween(line, end, {foot, {below.begin(), stop}, stop->in},
                               {top, {above.begin(), there}, there->in});
                return;
            }
    }
    /// What lies open among faces may be a wall whose own lines stand at corners, as where one of a duct's was taken out.
    void addRound(const Face& loop) {
        constexpr size_t kLeastSides = 6;
        const size_t count = loop.sides.size();
        if (count < kLeastSides || planeOf(m_graph, loop).length() > 0) return;
        const auto faceBeyond = [&](int edge) {
            for (const int face : m_graph.edges[edge].faces)
                if (face >= 0 && &m_graph.faces[face] != &loop) return face;
            return -1;
        };
        // It stands across what comes before it and behind it, never turns back, and has a wall on its other side.
        const auto isLine = [&](size_t i) {
            const Part &its = loop.sides[i].parts[0], &before = loop.sides[(i + count - 1) % count].parts[0],
                       &next = loop.sides[(i + 1) % count].parts[0];
            return faceBeyond(its.edge) >= 0 &&
                   dot(wayAt(m_graph, its, false), wayAt(m_graph, its, true)) > -kInLine &&
                   dot(wayAt(m_graph, before, true), wayAt(m_graph, its, false)) < kAlike &&
                   dot(wayAt(m_graph, its, true), wayAt(m_graph, next, false)) < kAlike;
        };
        // From behind one side up to the next one, as seen along the loop or against it
        const auto outlineOf = [&](size_t from, size_t to, bool isBackwards) {
            std::vector<Part> parts;
            for (size_t i = (from + 1) % count; i != to; i = (i + 1) % count)
                parts.push_back(loop.sides[i].parts[0]);
            if (isBackwards) parts = turned(parts);
            Outline its{{parts[0].edge, parts[0].isReversed}, {}, wayAt(m_graph, parts.back(), true)};
            for (size_t i = 1; i < parts.size(); ++i) {
                const End arriving{parts[i - 1].edge, !parts[i - 1].isReversed},
                    leaving{parts[i].edge, parts[i].isReversed};
                its.stops.push_back({vertexAt(leaving), wayAt(m_graph, parts[i - 1], true),
                                     m_graph.wayFrom(leaving), arriving, leaving});
            }
            return its;
        };
        std::vector<size_t> lines;
        for (size_t i = 0; i < count; ++i)
            if (isLine(i)) lines.push_back(i);
        for (const size_t i : lines)
            for (const size_t k : lines) {
                if (k < i + 2 || k + 2 > i + count) continue;
                const Part &first = loop.sides[i].parts[0], &last = loop.sides[k].parts[0];
                const Outline below = outlineOf(i, k, false), above = outlineOf(k, i, true);
                if (!Stop::areMeant(m_graph.wayFrom(below.first), m_graph.wayFrom(above.first)) ||
                    !Stop::areMeant(below.lastWay, above.lastWay))
                    continue;
                if (isMissing(below, above, faceBeyond))
                    return addBetween({first.edge, !first.isReversed}, {last.edge, last.isReversed}, below,
                                      above);
            }
    }

    /// From one line to the next.
    struct Outline {
        End first;
        std::vector<Stop> stops;
        Vector lastWay;

        std::vector<Stop> corners() const {
            std::vector<Stop> all;
            std::ranges::copy_if(stops, std::back_inserter(all), &Stop::isCorner);
            return all;
        }
        std::vector<std::vector<Part>> sides() const {
            std::vector<std::vector<Part>> all{{{first.first, first.second}}};
            for (const Stop& stop : stops) {
                if (stop.isCorner()) all.emplace_back();
                all.back().push_back({stop.leaving.first, stop.leaving.second});
            }
            return all;
        }
    };
    /// How an outline runs where it comes by another corner: on a round side these move along when it is offset.
    Vector wayBeside(const End& side, const Vector& way, int corner) const {
        const Edge& edge = m_graph.edges[side.first];
        const auto at = [&](double share) {
            return derivativesAt(*edge.curve, side.second ? 1 - share : share);
        };
        const Vector along = m_graph.wayFrom(side),
                     off = m_graph.vertices[corner].at - m_graph.vertices[vertexAt(side)].at;
        const double share = std::clamp(wayPast(off, along, bendOf(at(0))) / edge.length, 0., 1.);
        const Vector there = unit(side.second ? -at(share)[1] : at(share)[1]);
        return dot(along, way) < 0 ? -there : there;
    }
    bool runAlike(const std::vector<Stop>& feet, const std::vector<Stop>& tops) const {
        return std::ranges::equal(feet, tops, [&](const Stop& foot, const Stop& top) {
            return Stop::areMeant(wayBeside(foot.arriving, foot.in, top.vertex),
                                  wayBeside(top.arriving, top.in, foot.vertex)) &&
                   Stop::areMeant(wayBeside(foot.leaving, foot.out, top.vertex),
                                  wayBeside(top.leaving, top.out, foot.vertex));
        });
    }
    /// How a face leaves the end of a side.
    Vector leaving(const Face& face, const End& side) const {
        const size_t count = face.sides.size();
        size_t at = 0;
        while (face.sides[at].parts[0].edge != side.first) ++at;
        const bool isLast = face.sides[at].parts[0].isReversed != side.second;
        return isLast ? wayAt(m_graph, face.sides[(at + 1) % count].parts[0], false)
                      : -wayAt(m_graph, face.sides[(at + count - 1) % count].parts[0], true);
    }
    bool passes(const Face& face, int vertex) const {
        return std::ranges::any_of(face.sides, [&](const Side& side) {
            return vertexAt({side.parts[0].edge, side.parts[0].isReversed}) == vertex;
        });
    }
    /// Whether a wall is missing between their corners: none lies there, nor does the outline. A single corner needs no more. Between several
    /// of them a sheet may end, as a gutter does, unless a body leads on behind one of the outlines.
    bool isMissing(const Outline& below, const Outline& above, const auto& faceBeyond) const {
        constexpr double kClimbs = 0.3;
        const std::vector<Stop> feet = below.corners(), tops = above.corners();
        if (feet.empty() || !runAlike(feet, tops)) return false;
        const auto isBare = [&](const Stop& corner, const Stop& other) {
            const Vector way = m_graph.vertices[other.vertex].at - m_graph.vertices[corner.vertex].at;
            const auto isCovered = [&](const End& side) {
                const Vector along = m_graph.wayFrom(side);
                const auto across = [&](const Vector& its) { return unit(its - dot(its, along) * along); };
                const int face = faceBeyond(side.first);
                return face >= 0 && (passes(m_graph.faces[face], other.vertex) ||
                                     dot(across(leaving(m_graph.faces[face], side)), across(way)) > kAlike);
            };
            return std::abs(dot(corner.up(), unit(way))) > kClimbs && !isCovered(corner.arriving) &&
                   !isCovered(corner.leaving);
        };
        const auto leadsOn = [&](const Stop& corner) {
            // What only closes the outline goes on along that.
            const auto isBeside = [&](const End& side, const End& other) {
                const int face = faceBeyond(side.first);
                return face >= 0 && dot(m_graph.wayFrom(other), leaving(m_graph.faces[face], side)) < kAlike;
            };
            return isBeside(corner.arriving, corner.leaving) && isBeside(corner.leaving, corner.arriving);
        };
        return std::ranges::equal(feet, tops, isBare) && std::ranges::equal(tops, feet, isBare) &&
               (feet.size() == 1 || std::ranges::all_of(feet, leadsOn) || std::ranges::all_of(tops, leadsOn));
    }
    void addBetween(const End& first, const End& last, const Outline& below, const Outline& above) {
        std::vector<Stop> feet = below.corners();
        const std::vector<Stop> tops = above.corners();
        if (feet.empty() || !runAlike(feet, tops) ||
            !m_known.insert(std::minmax(feet[0].vertex, tops[0].vertex)).second)
            return;
        Wall wall{below.sides(), above.sides(), {{first.first, first.second}}};
        const Vector up = unit(cross(feet.front().in, feet.front().out));
        std::vector<Upside> upsides;
        for (size_t i = 0; i < feet.size(); ++i) {
            upsides.push_back({upAt(feet[i], up), upAt(tops[i], up)});
            // Where outlines lean to each other, walls lie the same way whichever of them is the lower one.
            feet[i].in = wayBetween(feet[i].in, tops[i].in);
            feet[i].out = wayBetween(feet[i].out, tops[i].out);
        }
        const Profile before(m_graph, first,
                             wayBetween(m_graph.wayFrom(below.first), m_graph.wayFrom(above.first)),
                             {upAfter(turned(wall.below.front()), upsides.front().below),
                              upAfter(turned(wall.above.front()), upsides.front().above)}),
            behind(m_graph, last, wayBetween(below.lastWay, above.lastWay),
                   {upAfter(wall.below.back(), upsides.back().below),
                    upAfter(wall.above.back(), upsides.back().above)});
        std::vector<Edge> folds;
        for (size_t i = 0; i < feet.size(); ++i) {
            m_known.insert(std::minmax(feet[i].vertex, tops[i].vertex));
            wall.lines.push_back({static_cast<int>(m_graph.edges.size() + m_folds.size() + i), false});
            Edge& fold = folds.emplace_back();
            fold.vertices[0] = feet[i].vertex, fold.vertices[1] = tops[i].vertex, fold.isCrease = true;
            fold.curve = {foldAt(feet[i], tops[i], upsides[i], before, behind, double(i) / feet.size(),
                                 double(i + 1) / feet.size())
                              .release(),
                          ZqDelete()};
            if (!fold.curve) return;
        }
        wall.lines.push_back({last.first, last.second});
        std::ranges::move(folds, std::back_inserter(m_folds));
        m_walls.push_back(std::move(wall));
    }
    /// Over both sides, also where the outline turns the other way.
    static Vector upAt(const Stop& corner, const Vector& upside) {
        const Vector up = unit(cross(corner.in, corner.out));
        return dot(up, upside) < 0 ? -up : up;
    }
    Vector carriedAlong(const std::vector<Part>& side, Vector up) const {
        for (const Part& part : side) up = carried(*m_graph.edges[part.edge].curve, up, part.isReversed);
        return up;
    }
    /// Where a line stands on a side that comes from a corner. That one, the next one and the side between them tell how the panel bends there.
    Vector upAfter(const std::vector<Part>& side, const Vector& upside) const {
        const Vector up = carriedAlong(side, upside);
        const End arriving{side.back().edge, !side.back().isReversed};
        const std::vector<End>& ends = m_graph.vertices[vertexAt(arriving)].ends;
        const auto leaving = std::ranges::find_if(ends, [&](const End& end) {
            return dot(m_graph.wayFrom(end), m_graph.wayFrom(arriving)) < -kAlike;
        });
        if (leaving == ends.end()) {
            const Vector across = m_graph.wayFrom(arriving);
            return isAtMirror(arriving) ? unit(up - dot(up, across) * across) : up;
        }
        const std::vector<Stop> stops = outlineFrom(*leaving);
        const auto corner = std::ranges::find_if(stops, &Stop::isCorner);
        if (corner == stops.end()) return up;
        std::vector<Part> rest;
        for (auto stop = stops.begin(); stop <= corner; ++stop)
            rest.push_back({stop->arriving.first, !stop->arriving.second});
        std::vector<Point> places = placesAlong(side);
        std::ranges::move(placesAlong(rest), std::back_inserter(places));
        const Panel panel(places, {Panel::Corner{places.front(), upside},
                                   {places.back(), upAt(*corner, carriedAlong(rest, up))}});
        return panel.upAt(m_graph.vertices[vertexAt(arriving)].at);
    }
    std::vector<Point> placesAlong(const std::vector<Part>& side) const {
        constexpr int kSteps = 8;
        std::vector<Point> places;
        for (const Part& part : side)
            for (int k = 0; k <= kSteps; ++k)
                places.emplace_back(
                    derivativesAt(*m_graph.edges[part.edge].curve, part.parameterAt(double(k) / kSteps))[0]);
        return places;
    }
    /// As far from both sides as these lie at each height. Sides without a line lie like those beside them: `shares` tell how much like the last.
    ZqOwned<zq_spline> foldAt(const Stop& foot, const Stop& top, const Upside& upside, const Profile& before,
                              const Profile& behind, double shareIn, double shareOut) const {
        const Point start = m_graph.vertices[foot.vertex].at, end = m_graph.vertices[top.vertex].at;
        const OverPanel panel(upside, end - start);
        const AwayFrom in(m_graph, foot.arriving, foot.in, panel.up()),
            out(m_graph, foot.leaving, foot.out, panel.up());
        if (before.isStraight() && behind.isStraight() && !in.isRound() && !out.isRound())
            return ZqOwned<zq_spline>(zq_bs_line_2pt(start.data(), end.data()));
        const double height = panel.height();
        // On a bent panel sides rise unlike: who ends as high as the fold knows more of it.
        const double slight = m_gap / 100, offBefore = before.missedBy(height) + slight,
                     offBehind = behind.missedBy(height) + slight,
                     shareBehind = offBefore / (offBefore + offBehind);
        const auto placeAt = [&](double t, double there) {
            const auto asideOf = [&](const AwayFrom& side, double share) {
                const double whole = side.at(panel.level());
                return std::lerp(before.asideAt(t, whole), behind.asideAt(there, whole), share);
            };
            // It lies that far from both sides. Where these are straight, the first round finds it.
            constexpr int kRounds = 8;
            const double one = asideOf(in, shareIn), other = asideOf(out, shareOut);
            Vector place;
            for (int round = 0; round < kRounds; ++round) {
                const Vector a = in.slopeAt(place), b = out.slopeAt(place);
                const double offOne = one - in.at(place), offOther = other - out.at(place),
                             cosine = dot(a, b);
                place += ((offOne - offOther * cosine) * a + (offOther - offOne * cosine) * b) /
                         (1 - cosine * cosine);
            }
            const double rise =
                std::lerp(before.riseAt(t, height), behind.riseAt(there, height), shareBehind);
            return start + panel.placeOver(place, rise);
        };
        /// By the parameters of both lines.
        const auto fitted = [&](const auto& parameters) {
            nurbs::FittedFunction fold;
            fold.degree = 5;
            fold.value = [&](double t, double* place) {
                const std::optional<std::array<double, 2>> its = parameters(t);
                if (its) std::copy_n(placeAt((*its)[0], (*its)[1]).data(), 3, place);
                return its.has_value();
            };
            constexpr int kMostSpans = 100;
            std::optional<nurbs::Polygon> made = nurbs::fitFunction(fold, m_gap / 100, kMostSpans);
            return ZqOwned<zq_spline>(made ? nurbs::asSpline(std::move(*made)) : nullptr);
        };
        using Both = std::optional<std::array<double, 2>>;
        if (before.climbsLike(behind, height, m_gap)) return fitted([](double t) { return Both({t, t}); });
        constexpr double kLevel = 0.1;
        if (std::abs(height) > kLevel * (end - start).length() && before.keepsClimbing() &&
            behind.keepsClimbing())
            if (ZqOwned<zq_spline> fold = fitted([&](double t) {
                    const auto there = behind.whereAs(before, t, height, m_gap / 100);
                    return there ? Both({t, *there}) : std::nullopt;
                }))
                return fold;
        // Lines of one section have other parameters where some of them went on into others before they were cut.
        return fitted([&](double share) {
            return Both({before.parameterAt(share), behind.parameterAt(share)});
        });
    }

    Graph& m_graph;
    const double m_gap;
    std::vector<Wall> m_walls;
    std::vector<Edge> m_folds;
    std::set<std::pair<int, int>> m_known;  ///< corners above each other
};

}  // namespace

void foldWalls(Graph& graph, double gap) {
    WallFolds(graph, gap).add();
}

}  // namespace curvenet
