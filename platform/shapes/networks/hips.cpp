// Edges that a drawing leaves out: where lines lead from the middles of a tent's sides to its top, sides meet in a fold from each corner.
#include <algorithm>
#include <array>
#include <cmath>

#include "nurbs/curves/conics.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/networks/graph.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// From the foot of a line to its end, up and aside: by shares of the way.
class Climb {
 public:
    Climb(const Graph& graph, const Side& line, const Vector& up)
        : m_curve(graph.curveOf(line)), m_start(derivativesAt(*m_curve, 0)[0]) {
        const Vector way = derivativesAt(*m_curve, 1)[0] - m_start, aside = way - dot(way, up) * up;
        constexpr double kUpright = 1e-6;
        m_up = up / dot(way, up);
        m_aside = aside.length() > kUpright * way.length() ? aside / aside.length2() : m_up;
    }
    const zq_spline& curve() const { return *m_curve; }
    double riseAt(double t) const { return dot(derivativesAt(*m_curve, t)[0] - m_start, m_up); }
    double asideAt(double t) const { return dot(derivativesAt(*m_curve, t)[0] - m_start, m_aside); }
    /// Where it has risen as far; that is near `t` on a line that climbs like the other one.
    double whereAt(double rise, double t) const {
        constexpr double kSame = 1e-9;
        constexpr int kHalvings = 50;
        if (std::abs(riseAt(t) - rise) < kSame) return t;
        double low = 0, high = 1;
        for (int k = 0; k < kHalvings; ++k) (riseAt((low + high) / 2) < rise ? low : high) = (low + high) / 2;
        return (low + high) / 2;
    }

 private:
    ZqOwned<zq_spline> m_curve;
    Vector m_start, m_up, m_aside;
};

class Hips {
 public:
    Hips(const Graph& graph, double gap) : m_graph(graph), m_gap(gap) {}

    std::vector<ZqOwned<zq_spline>> all() {
        for (const Vertex& vertex : m_graph.vertices)
            if (isTop(vertex)) addBelow(vertex);
        return std::move(m_made);
    }

 private:
    /// Between a side of a face and the next one.
    struct Corner {
        const Face* face;
        size_t after;

        const Side& side(size_t ahead) const { return face->sides[(after + ahead) % face->sides.size()]; }
        /// On the other side of the face.
        Corner opposite() const {
            const size_t count = face->sides.size();
            return {face, (after + count / 2) % count};
        }
    };
    static constexpr size_t kBelowTop = 4,
                            kBelowCorner = 6;  ///< sides of a face that two lines and a corner bound
    static constexpr double kRunsOn = -0.95;

    /// Bent lines may also meet at a slight angle where a panel was meant to be smooth.
    bool isTop(const Vertex& vertex) const {
        constexpr double kClear = 0.1;  // radians
        const bool areLines = std::ranges::all_of(
            vertex.ends, [&](const auto& end) { return isStraight(*m_graph.edges[end.first].curve); });
        return vertex.ends.size() > 2 && vertex.misfit > (areLines ? kTip : kClear) &&
               !isRunThrough(m_graph, vertex);
    }
    const Vertex& vertexAt(const Corner& corner) const {
        const Part& part = corner.side(0).parts[0];
        return m_graph.vertices[m_graph.edges[part.edge].vertices[!part.isReversed]];
    }
    Vector wayIn(const Corner& corner) const { return wayAt(m_graph, corner.side(0).parts[0], true); }
    Vector wayOut(const Corner& corner) const { return wayAt(m_graph, corner.side(1).parts[0], false); }
    bool goesOn(const Vertex& vertex, const Vector& leaving) const {
        return std::ranges::any_of(
            vertex.ends, [&](const auto& end) { return dot(m_graph.wayFrom(end), leaving) < kRunsOn; });
    }
    /// Where an outline turns, and nothing that comes there goes on.
    bool isBare(const Corner& corner) const {
        constexpr double kTurns = 0.3;  // radians
        const Vector in = wayIn(corner), out = wayOut(corner);
        return std::acos(std::clamp(dot(in, out), -1., 1.)) > kTurns && !goesOn(vertexAt(corner), -in) &&
               !goesOn(vertexAt(corner), out);
    }
    /// Whether the lines beside it come from within the sides of the outline.
    bool isBetweenMiddles(const Corner& corner) const {
        const Corner before{corner.face, corner.after + corner.face->sides.size() - 1},
            behind{corner.face, corner.after + 1};
        return goesOn(vertexAt(before), wayOut(before)) && goesOn(vertexAt(behind), -wayIn(behind));
    }

    void addBelow(const Vertex& top) {
        std::vector<Corner> found;
        for (const Face& face : m_graph.faces)
            for (size_t i = 0; i < face.sides.size(); ++i) {
                const Corner its{&face, i}, corner = its.opposite();
                if (&vertexAt(its) != &top || face.sides.size() == 3) continue;
                if (face.sides.size() != kBelowTop || planeOf(m_graph, face).length2() > 0 ||
                    !isBare(corner) || !isBetweenMiddles(corner))
                    return;
                found.push_back(corner);
            }
        for (Corner corner : found)
            while (m_made.size() < m_graph.edges.size() && add(corner)) {
                const std::optional<Corner> next = beyond(corner);
                if (!next) break;
                corner = *next;
            }
    }
    /// The same corner in the wall below.
    std::optional<Corner> beyond(const Corner& corner) const {
        for (const Face& face : m_graph.faces)
            for (size_t i = 0; &face != corner.face && face.sides.size() == kBelowCorner && i < kBelowCorner;
                 ++i)
                if (const Corner its{&face, i}; &vertexAt(its) == &vertexAt(corner) && isBare(its.opposite()))
                    return its.opposite();
        return std::nullopt;
    }
    /// Up from there: as far from each side of the outline as the line that leads up from that.
    bool add(const Corner& corner) {
        const Vector one = wayIn(corner), other = wayOut(corner), up = unit(cross(one, other));
        const Point foot = vertexAt(corner).at, end = vertexAt(corner.opposite()).at;
        const Vector way = end - foot, rise = dot(way, up) * up;
        constexpr double kLevel = 0.01;
        if (!(rise.length() > kLevel * way.length())) return false;
        const Climb left(m_graph, corner.side(corner.face->sides.size() - 1).turned(), up),
            right(m_graph, corner.side(2), up);
        if (isStraight(left.curve()) && isStraight(right.curve())) {
            m_made.emplace_back(zq_bs_line_2pt(foot.data(), end.data()));
            return true;
        }
        const Vector alongOne = dot(cross(way, other), up) / dot(cross(one, other), up) * one,
                     alongOther = way - rise - alongOne;
        nurbs::FittedFunction hip;
        hip.degree = 5;
        hip.value = [&](double t, double* out) {
            const double risen = left.riseAt(t), there = right.whereAt(risen, t);
            std::copy_n(
                (foot + risen * rise + right.asideAt(there) * alongOne + left.asideAt(t) * alongOther).data(),
                3, out);
            return true;
        };
        constexpr int kMostSpans = 100;
        std::optional<nurbs::Polygon> fitted = nurbs::fitFunction(hip, m_gap / 10, kMostSpans);
        if (fitted) m_made.emplace_back(nurbs::asSpline(std::move(*fitted)));
        return fitted.has_value();
    }

    const Graph& m_graph;
    const double m_gap;
    std::vector<ZqOwned<zq_spline>> m_made;
};

}  // namespace

std::vector<ZqOwned<zq_spline>> missingHips(const Graph& graph, double gap) {
    return Hips(graph, gap).all();
}

}  // namespace curvenet
