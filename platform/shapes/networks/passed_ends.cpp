// Outlines within which the rest of the drawing leads on, as the lower edge of a lid's lip or both rims of a frame: they are no ends.
#include <Eigen/Dense>
#include <algorithm>
#include <array>
#include <cmath>
#include <set>
#include <vector>

#include "base/box_tree.h"
#include "base/groups.h"
#include "nurbs/evaluate/places.h"
#include "shapes/networks/graph.h"
#include "shapes/networks/plans.h"

using qxLinear::Point;

namespace curvenet {
namespace {

using Bend = Eigen::Matrix<double, 6, 1>;
Bend termsAt(const Plan& plan, const Point& place) {
    const auto [x, y] = plan.flat(place);
    const double size = std::sqrt(plan.area()), u = x / size, v = y / size;
    return {1, u, v, u * u, u * v, v * v};
}

/// Equations of what bends evenly through places.
struct BendSums {
    Eigen::Matrix<double, 6, 6> terms = Eigen::Matrix<double, 6, 6>::Zero();
    Bend heights = Bend::Zero();

    void add(const Plan& plan, const std::vector<Point>& places) {
        for (const Point& place : places) {
            const Bend its = termsAt(plan, place);
            terms += its * its.transpose();
            heights += plan.heightOf(place) * its;
        }
    }
};

struct Outline {
    std::vector<Point> places;
    std::set<int> vertices;
    Plan plan;
    double lowest = 0, highest = 0;  ///< above the plan
    BendSums sums;

    Outline(const Graph& graph, const Face& loop) : places(outlineOf(graph, loop)), plan(places) {
        for (const Side& side : loop.sides)
            for (const int vertex : graph.edges[side.parts[0].edge].vertices) vertices.insert(vertex);
        for (const Point& place : places) {
            lowest = std::min(lowest, plan.heightOf(place));
            highest = std::max(highest, plan.heightOf(place));
        }
        sums.add(plan, places);
    }
    /// Soon known, also where this one is the border of thousands of faces.
    bool maySurround(const Outline& other) const {
        return plan.area() > 0 && plan.mayHold(other.places[0]) &&
               std::ranges::none_of(other.vertices, [&](int its) { return vertices.contains(its); }) &&
               plan.surrounds(other.places[0]);
    }
    bool surrounds(const Outline& other) const {
        return maySurround(other) &&
               std::ranges::all_of(other.places, [&](const Point& place) { return plan.surrounds(place); });
    }
};

/// What a frame is laid on: a plane if its outer outline lies in one, else it bends evenly.
class Panel {
 public:
    Panel(const Outline& outer, const Outline& inner) : m_outer(outer), m_inner(inner), m_plan(outer.plan) {
        constexpr double kFlat = 1e-4, kUneven = 0.03;
        const double rise = outer.highest - outer.lowest;
        m_slack = kFlat * std::sqrt(m_plan.area());
        m_isFlat = !(rise > m_slack);
        if (m_isFlat) return;
        BendSums sums = outer.sums;
        sums.add(m_plan, inner.places);
        m_bend = sums.terms.ldlt().solve(sums.heights);
        m_slack += kUneven * rise;
    }

    bool holdsBoth() const {
        return leadsThrough(m_inner.places) &&
               (m_isFlat || (leadsThrough(m_outer.places) && !isSteepAt(m_outer.places)));
    }
    bool leadsThrough(const std::vector<Point>& places) const {
        return std::ranges::all_of(
            places, [&](const Point& place) { return std::abs(heightOver(place)) <= m_slack; });
    }
    /// Something ends there level with it.
    bool isMetLevel(const Vertex& vertex) const {
        constexpr double kLevel = 0.1, kStep = 0.01;
        const double step = kStep * std::sqrt(m_plan.area()), here = heightOver(vertex.at);
        return vertex.ends.size() > 2 && !vertex.isFolded &&
               std::ranges::all_of(std::array{vertex.x, vertex.y}, [&](const auto& way) {
                   return std::abs(heightOver(vertex.at + step * way) - here) < kLevel * step;
               });
    }

 private:
    /// An evenly bent surface leads through any two rings that lie in each other, also through those beside the round foot of a basin. But a
    /// panel isn't much steeper than an outline on it climbs.
    bool isSteepAt(const std::vector<Point>& places) const {
        constexpr double kSteepest = 0.5;
        double steepest = 0, climb = 0;
        for (size_t i = 0; i < places.size(); ++i) {
            const Point &place = places[i], &next = places[(i + 1) % places.size()];
            const auto [x, y] = m_plan.flat(place);
            const auto [nextX, nextY] = m_plan.flat(next);
            const double size = std::sqrt(m_plan.area()), u = x / size, v = y / size;
            steepest = std::max(steepest, std::hypot(m_bend[1] + 2 * m_bend[3] * u + m_bend[4] * v,
                                                     m_bend[2] + m_bend[4] * u + 2 * m_bend[5] * v) /
                                              size);
            if (const double way = std::hypot(nextX - x, nextY - y); way > 0)
                climb = std::max(climb, std::abs(m_plan.heightOf(next) - m_plan.heightOf(place)) / way);
        }
        return steepest > kSteepest + climb;
    }
    double heightOver(const Point& place) const {
        return m_plan.heightOf(place) - termsAt(m_plan, place).dot(m_bend);
    }

    const Outline &m_outer, &m_inner;
    const Plan& m_plan;
    Bend m_bend = Bend::Zero();
    double m_slack = 0;
    bool m_isFlat = false;
};

class PassedEnds {
 public:
    explicit PassedEnds(const Graph& graph) : m_graph(graph), m_parts(graph.vertices.size()) {
        for (const Edge& edge : graph.edges) m_parts.join(edge.vertices[0], edge.vertices[1]);
        for (const auto* loops : {&graph.faces, &graph.leftOpen})
            for (const Face& loop : *loops)
                m_outlines.emplace_back(graph, loop), m_partOf.push_back(partOf(loop));
        m_rooms = qx::BoxTree(m_outlines.size(), [&](int32_t i) { return m_outlines[i].plan.room(); });
        m_starts = qx::BoxTree(m_outlines.size(), [&](int32_t i) {
            return qx::Box(m_outlines[i].places[0], m_outlines[i].places[0]);
        });
    }

    bool holds(const Face& end) const {
        const Outline outline(m_graph, end);
        const auto isFramed = [&](const Outline& inner) {
            return outline.maySurround(inner) && Panel(outline, inner).holdsBoth() &&
                   outline.surrounds(inner);
        };
        return isAnyWithin(outline, partOf(end), isFramed) || isOpening(outline, end) ||
               (isMouth(m_graph, end) && isLedThrough(outline, end));
    }
    bool isFlatOpening(const Face& end) const {
        return isMouth(m_graph, end) && isOpening(Outline(m_graph, end), end);
    }
    /// Walls lead to it from an outline around it, as to the floor of a tray in a bowed panel, and nothing is drawn within.
    bool isBentFloor(const Face& end) const {
        if (planeOf(m_graph, end).length() > 0 || holds(end)) return false;
        const Outline outline(m_graph, end);
        if (isAnyWithin(outline, partOf(end), [&](const Outline& its) { return outline.surrounds(its); }))
            return false;
        bool isWithin = false;
        const auto isLevelWith = [&](const Outline& rim) {
            if (!rim.surrounds(outline)) return false;
            isWithin = true;
            const Panel panel(rim, outline);
            return !std::ranges::all_of(end.sides, [&](const Side& side) {
                const Edge& edge = m_graph.edges[side.parts[0].edge];
                return !edge.neighbour && isLeft(panel, edge);
            });
        };
        return !isAnyAround(outline, partOf(end), isLevelWith) && isWithin;
    }

 private:
    int partOf(const Face& face) const {
        return m_parts.of(m_graph.edges[face.sides[0].parts[0].edge].vertices[0]);
    }

    /// Whether that holds for any outline that may lie within this one, of the same part of the drawing.
    bool isAnyWithin(const Outline& outline, int part, const auto& holdsFor) const {
        const qx::Box room = outline.plan.room();
        return m_starts.find([&](const qx::Box& box) { return room.overlaps(box); },
                             [&](int32_t i) { return m_partOf[i] == part && holdsFor(m_outlines[i]); });
    }
    /// The same for those around it.
    bool isAnyAround(const Outline& outline, int part, const auto& holdsFor) const {
        return m_rooms.find([&](const qx::Box& box) { return box.contains(outline.places[0]); },
                            [&](int32_t i) { return m_partOf[i] == part && holdsFor(m_outlines[i]); });
    }

    /// One of the faces beside the edge leaves the panel.
    bool isLeft(const Panel& panel, const Edge& edge) const {
        return std::ranges::any_of(
            edge.faces, [&](int face) { return face >= 0 && !panel.leadsThrough(m_outlines[face].places); });
    }

    /// All that ends there leaves a panel around it. What comes to it level has a floor there, as a basin that is as deep as its lip.
    bool isOpening(const Outline& outline, const Face& end) const {
        return isAnyAround(outline, partOf(end), [&](const Outline& rim) {
            if (!rim.maySurround(outline)) return false;
            const Panel panel(rim, outline);
            const auto isMetLevel = [&](int vertex) { return panel.isMetLevel(m_graph.vertices[vertex]); };
            const auto endsAt = [&](const Side& side) {
                const Edge& edge = m_graph.edges[side.parts[0].edge];
                return isLeft(panel, edge) && std::ranges::none_of(edge.vertices, isMetLevel);
            };
            return std::ranges::all_of(end.sides, endsAt) && panel.holdsBoth() && rim.surrounds(outline);
        });
    }

    /// Curves come to its plane from both sides, within the outline.
    bool isLedThrough(const Outline& outline, const Face& end) const {
        constexpr int kSteps = 16;
        constexpr double kOff = 1e-4;
        const Plan& plan = outline.plan;
        double off = kOff * std::sqrt(plan.area());
        for (const Point& place : outline.places) off = std::max(off, std::abs(plan.heightOf(place)));
        const auto isOnOutline = [&](int vertex) {
            return std::ranges::any_of(end.sides, [&](const Side& side) {
                const auto& ends = m_graph.edges[side.parts[0].edge].vertices;
                return ends[0] == vertex || ends[1] == vertex;
            });
        };
        bool fromAbove = false, fromBelow = false;
        for (const Edge& edge : m_graph.edges) {
            if (m_parts.of(edge.vertices[0]) != partOf(end)) continue;
            Point before;
            double heightBefore = 0;
            for (int k = 0; k <= kSteps; ++k) {
                const Point at = nurbs::pointAt(*edge.curve, double(k) / kSteps);
                const double height = plan.heightOf(at);
                const bool isThere = std::abs(height) <= off, wasThere = std::abs(heightBefore) <= off;
                const bool meets = k > 0 && (isThere ? !wasThere : wasThere || height * heightBefore < 0);
                const int vertex = wasThere && k == 1       ? edge.vertices[0]
                                   : isThere && k == kSteps ? edge.vertices[1]
                                                            : -1;
                if (meets && !(vertex >= 0 && isOnOutline(vertex)) &&
                    plan.surrounds(wasThere ? before : at)) {
                    fromAbove |= std::max(height, heightBefore) > off;
                    fromBelow |= std::min(height, heightBefore) < -off;
                }
                before = at, heightBefore = height;
            }
        }
        return fromAbove && fromBelow;
    }

    const Graph& m_graph;
    mutable qx::Groups<int> m_parts;
    std::vector<Outline> m_outlines;  ///< of all faces, then of the loops that were left open
    std::vector<int> m_partOf;        ///< the drawing, for each of them
    qx::BoxTree m_rooms;              ///< in which others may lie within them
    qx::BoxTree m_starts;             ///< of their first places
};

}  // namespace

void openPassedEnds(Graph& graph) {
    const PassedEnds passed(graph);
    for (const auto* loops : {&graph.faces, &graph.leftOpen})
        graph.openings += static_cast<int>(
            std::ranges::count_if(*loops, [&](const Face& loop) { return passed.isFlatOpening(loop); }));
    graph.openings += static_cast<int>(
        std::ranges::count_if(graph.leftOpen, [&](const Face& loop) { return passed.isBentFloor(loop); }));
    replaceLoops(graph, [&](const Face& loop) { return passed.holds(loop); }, {});
}

}  // namespace curvenet
