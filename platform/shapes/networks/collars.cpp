// Collars: a duct may go straight on behind an outline, and end there.
#include <algorithm>
#include <cmath>
#include <optional>
#include <set>
#include <vector>

#include "nurbs/closest/closest.h"
#include "nurbs/transform.h"
#include "shapes/networks/graph.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

/// What goes straight on from an outline lies behind it, seen along its way.
class Shadow {
 public:
    Shadow(const Graph& graph, const std::set<int>& outline, const Vector& way) : m_way(way) {
        double along[4][4] = {{1}, {0, 1}, {0, 0, 1}, {0, 0, 0, 1}};
        for (int i = 0; i < 3; ++i)
            for (int k = 0; k < 3; ++k) along[i][k] -= way[i] * way[k];
        for (const int edge : outline) {
            const zq_spline* drawn = graph.edges[edge].curve.get();
            ZqOwned<zq_spline> seen(zq_bs_copy(drawn));
            zq_transform_4x4(seen.get(), along);
            nurbs::CurveSearch search(seen.get());
            m_pieces.push_back({drawn, std::move(seen), std::move(search)});
        }
    }
    /// But for such an angle, or a gap.
    bool holds(const zq_spline& curve, double angle, double gap) const {
        constexpr int kSteps = 8;
        for (int k = 0; k <= kSteps; ++k) {
            const Vector place = derivativesAt(curve, double(k) / kSteps)[0],
                         seen = place - dot(m_way, place) * m_way;
            const auto isBehind = [&](const Piece& its) {
                nurbs::CurvePoint found;
                if (!its.search.closest(seen.data(), found)) return false;
                const double far = std::abs(dot(m_way, place - derivativesAt(*its.drawn, found.t)[0]));
                return found.distance <= std::max(gap, far * angle);
            };
            if (std::ranges::none_of(m_pieces, isBehind)) return false;
        }
        return true;
    }

 private:
    struct Piece {
        const zq_spline* drawn;
        ZqOwned<zq_spline> seen;
        nurbs::CurveSearch search;
    };
    Vector m_way;
    std::vector<Piece> m_pieces;
};

struct Collar {
    std::set<int> outline, lines;  ///< edges: where the duct goes on, and those that lead away from there
    std::set<int> faces;
    Vector way;
};

class CollarFolds {
 public:
    CollarFolds(Graph& graph, double gap, double angle) : m_graph(graph), m_gap(gap), m_angle(angle) {}

    void fold() {
        std::vector<Collar> collars;
        std::set<int> passed;
        for (int f = 0; f < std::ssize(m_graph.faces); ++f) {
            if (m_graph.faces[f].sides.size() != 4) continue;
            for (size_t foot = 0; foot < 4; ++foot) {
                if (passed.contains(edgeOf(f, foot))) continue;
                std::optional<Collar> its = collarFrom({f, foot, foot + 1});
                if (!its) continue;
                passed.insert(its->outline.begin(), its->outline.end());
                m_lines.insert(its->lines.begin(), its->lines.end());
                collars.push_back(std::move(*its));
            }
        }
        for (const Collar& its : collars)
            if (leansAside(its))
                for (const int foot : its.outline) m_graph.edges[foot].isCrease = true;
    }

 private:
    /// A face with four sides, on the way round.
    struct Step {
        int face;
        size_t foot, line;  ///< its sides on the outline, and towards the next face
    };

    int edgeOf(int face, size_t side) const {
        const std::vector<Side>& sides = m_graph.faces[face].sides;
        return sides[side % sides.size()].parts[0].edge;
    }
    bool isAt(int edge, int vertex) const {
        const auto& ends = m_graph.edges[edge].vertices;
        return ends[0] == vertex || ends[1] == vertex;
    }
    int endOf(int edge, int start) const {
        const auto& ends = m_graph.edges[edge].vertices;
        return ends[ends[0] == start];
    }
    /// Where they meet.
    int startOf(int line, int foot) const {
        const auto& ends = m_graph.edges[line].vertices;
        return ends[!isAt(foot, ends[0])];
    }
    Vector wayFrom(int edge, int vertex) const {
        return m_graph.wayFrom({edge, m_graph.edges[edge].vertices[1] == vertex});
    }
    /// What a line runs on into there, or -1.
    int lineBehind(int line, int vertex) const {
        constexpr double kSmooth = 0.99;
        for (const auto& end : m_graph.vertices[vertex].ends)
            if (dot(m_graph.wayFrom(end), wayFrom(line, vertex)) < -kSmooth) return end.first;
        return -1;
    }

    /// Nothing where that is no collar: all of its lines are parallel and end at its border, and it goes all round.
    std::optional<Collar> collarFrom(const Step& first) const {
        constexpr double kParallel = 1e-3;
        Collar its;
        std::set<int> rim;
        Step step = first;
        while (its.faces.insert(step.face).second) {
            const int foot = edgeOf(step.face, step.foot), line = edgeOf(step.face, step.line),
                      start = startOf(line, foot);
            if (!isStraight(*m_graph.edges[line].curve) || lineBehind(line, endOf(line, start)) >= 0)
                return std::nullopt;
            const Vector way = wayFrom(line, start);
            if (its.lines.empty()) its.way = way;
            if (!((way - its.way).length() < kParallel)) return std::nullopt;
            its.outline.insert(foot), its.lines.insert(line), rim.insert(edgeOf(step.face, step.foot + 2));
            const std::optional<Step> next = behind(step);
            if (!next) return std::nullopt;
            step = *next;
        }
        if (step.face != first.face || step.foot != first.foot) return std::nullopt;
        const Shadow shadow(m_graph, its.outline, its.way);
        const auto isBehind = [&](int edge) {
            return shadow.holds(*m_graph.edges[edge].curve, m_angle, m_gap);
        };
        return std::ranges::all_of(rim, isBehind) ? std::optional(its) : std::nullopt;
    }
    std::optional<Step> behind(const Step& its) const {
        const int line = edgeOf(its.face, its.line), start = startOf(line, edgeOf(its.face, its.foot));
        const auto& faces = m_graph.edges[line].faces;
        const int next = faces[faces[0] == its.face];
        if (next < 0 || m_graph.faces[next].sides.size() != 4) return std::nullopt;
        size_t side = 0;
        while (side < 4 && edgeOf(next, side) != line) ++side;
        if (side == 4) return std::nullopt;
        return Step{next, (side + (isAt(edgeOf(next, side + 1), start) ? 1 : 3)) % 4, (side + 2) % 4};
    }

    /// Whether straight lines lead on to the next outline, where the duct ends or has another collar, and the wall leaves the collar's way there.
    /// Two lines alone may as well be those of a wall that swings aside between them.
    bool leansAside(const Collar& collar) const {
        constexpr size_t kLeadsAny = 2;
        std::set<int> walls, ends;
        for (const int foot : collar.outline) {
            const auto& faces = m_graph.edges[foot].faces;
            walls.insert(faces[collar.faces.contains(faces[0])]);
            ends.insert(m_graph.edges[foot].vertices, m_graph.edges[foot].vertices + 2);
        }
        if (walls.contains(-1) || walls.size() <= kLeadsAny) return false;
        const Shadow shadow(m_graph, collar.outline, collar.way);
        bool leans = false;
        for (const int wall : walls)
            for (const Side& side : m_graph.faces[wall].sides) {
                const int edge = side.parts[0].edge;
                const auto& [from, to] = m_graph.edges[edge].vertices;
                const zq_spline& curve = *m_graph.edges[edge].curve;
                if (ends.contains(from) != ends.contains(to)) {
                    const int next = lineBehind(edge, ends.contains(from) ? to : from);
                    if (!isStraight(curve) || (next >= 0 && !m_lines.contains(next))) return false;
                } else if (!ends.contains(from)) {
                    leans = leans || !shadow.holds(curve, m_angle, m_gap);
                }
            }
        return leans;
    }

    Graph& m_graph;
    const double m_gap, m_angle;
    std::set<int> m_lines;  ///< of all collars
};

}  // namespace

void foldAtCollars(Graph& graph, double gap, double angle) {
    CollarFolds(graph, gap, angle).fold();
}

}  // namespace curvenet
