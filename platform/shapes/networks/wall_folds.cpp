// Edges that a drawing leaves out: walls fold between the corners of two outlines, wherever lines lead from one to the other.
#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <utility>

#include "nurbs/curves/conics.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/networks/graph.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

using End = std::pair<int, bool>;  ///< an edge, and whether it ends there

/// The cosine between ways of outlines that run along each other, though they bend.
constexpr double kAlike = 0.95;

/// Where an outline comes to, and how it leaves that.
struct Stop {
    int vertex;
    Vector in, out;
    End leaving;

    bool isCorner() const {
        constexpr double kSmooth = 0.99;
        return dot(in, out) < kSmooth;
    }
    bool runsLike(const Stop& other) const {
        return dot(in, other.in) > kAlike && dot(out, other.out) > kAlike;
    }
};

/// How a line leads away from a side of its outline, over the plane in which that lies.
class Profile {
 public:
    Profile(const Graph& graph, const End& line, const Vector& side, const Vector& up)
        : m_curve(graph.curveOf({{{line.first, line.second}}})),
          m_start(derivativesAt(*m_curve, 0)[0]),
          m_up(up),
          m_across(unit(cross(up, side))) {}

    bool isStraight() const { return curvenet::isStraight(*m_curve); }
    /// On a side whose outlines are that far apart.
    double riseAt(double t, double whole) const { return along(m_up, t, whole); }
    double asideAt(double t, double whole) const { return along(m_across, t, whole); }
    /// Where it has risen as far; that is `t` on a line that climbs like the other one.
    std::optional<double> whereAt(double rise, double t, double whole, double gap) const {
        constexpr int kHalvings = 50;
        if (std::abs(riseAt(t, whole) - rise) < gap) return t;
        double low = 0, high = 1;
        for (int k = 0; k < kHalvings; ++k)
            ((riseAt((low + high) / 2, whole) < rise) == (whole > 0) ? low : high) = (low + high) / 2;
        return std::abs(riseAt(low, whole) - rise) < gap ? std::optional(low) : std::nullopt;
    }

 private:
    Vector wayTo(double t) const { return derivativesAt(*m_curve, t)[0] - m_start; }
    /// A line that bulges and comes back has no share of its way that would tell.
    double along(const Vector& axis, double t, double whole) const {
        constexpr double kComesBack = 0.1;
        const double own = dot(wayTo(1), axis), its = dot(wayTo(t), axis);
        return std::abs(own) > kComesBack * wayTo(1).length() ? its * whole / own : its + t * (whole - own);
    }

    ZqOwned<zq_spline> m_curve;
    Vector m_start, m_up, m_across;
};

class WallFolds {
 public:
    WallFolds(const Graph& graph, double gap) : m_graph(graph), m_gap(gap) {}

    std::vector<ZqOwned<zq_spline>> all() {
        for (int line = 0; line < std::ssize(m_graph.edges); ++line)
            for (const End& foot : m_graph.vertices[vertexAt({line, false})].ends)
                for (const End& top : m_graph.vertices[vertexAt({line, true})].ends)
                    if (foot.first != line && top.first != line &&
                        dot(m_graph.wayFrom(foot), m_graph.wayFrom(top)) > kAlike)
                        addBehind({line, false}, foot, top);
        spread();
        std::vector<ZqOwned<zq_spline>> made;
        for (auto& [ends, fold] : m_made)
            if (fold.isNeeded) made.push_back(std::move(fold.curve));
        return made;
    }

 private:
    struct Fold {
        ZqOwned<zq_spline> curve;
        bool isNeeded = false;  ///< without it the wall has no face
    };

    /// Where one wall's fold comes to a corner, that of the next one has to go on.
    void spread() {
        const auto meet = [](const std::pair<int, int>& one, const std::pair<int, int>& other) {
            return one.first == other.first || one.first == other.second || one.second == other.first ||
                   one.second == other.second;
        };
        for (bool isAnyNew = true; std::exchange(isAnyNew, false);)
            for (auto& [ends, fold] : m_made)
                if (!fold.isNeeded && std::ranges::any_of(m_made, [&, &its = ends](const auto& other) {
                        return other.second.isNeeded && meet(its, other.first);
                    }))
                    fold.isNeeded = isAnyNew = true;
    }

    int vertexAt(const End& end) const { return m_graph.edges[end.first].vertices[end.second]; }

    /// The outline goes on there: as the curve that it belongs to, or by the only other edge.
    std::optional<Stop> next(const End& leaving) const {
        const End arriving{leaving.first, !leaving.second};
        const int vertex = vertexAt(arriving), source = m_graph.edges[arriving.first].source;
        const std::vector<End>& ends = m_graph.vertices[vertex].ends;
        for (const End& end : ends)
            if (end != arriving && (ends.size() == 2 || m_graph.edges[end.first].source == source))
                return Stop{vertex, -m_graph.wayFrom(arriving), m_graph.wayFrom(end), end};
        return std::nullopt;
    }
    /// Up to where it comes back, or ends.
    std::vector<Stop> outlineFrom(End leaving) const {
        std::vector<Stop> stops;
        const int start = vertexAt(leaving);
        while (stops.size() < m_graph.edges.size()) {
            const std::optional<Stop> its = next(leaving);
            if (!its) break;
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
        if (std::ranges::none_of(m_graph.vertices[vertexAt(line)].ends, runsOn)) return;
        std::vector<Stop> feet, tops;
        for (const Stop& stop : below) {
            for (const End& end : m_graph.vertices[stop.vertex].ends) {
                const int other = vertexAt({end.first, !end.second});
                const auto there = std::ranges::find(above, other, &Stop::vertex);
                if (there == above.end()) continue;
                if (stop.isCorner()) return;
                for (auto its = above.begin(); its != there; ++its)
                    if (its->isCorner()) tops.push_back(*its);
                return addBetween(line, m_graph.wayFrom(foot), end, stop.in, feet, tops);
            }
            if (stop.isCorner()) feet.push_back(stop);
        }
    }
    /// The wall was found without its folds.
    bool isFace(int line, int below, int above) const {
        return std::ranges::any_of(m_graph.edges[line].faces, [&](int face) {
            return face >= 0 && std::ranges::count(m_graph.edges[below].faces, face) > 0 &&
                   std::ranges::count(m_graph.edges[above].faces, face) > 0;
        });
    }
    void addBetween(const End& first, const Vector& firstSide, const End& last, const Vector& lastSide,
                    const std::vector<Stop>& feet, const std::vector<Stop>& tops) {
        if (feet.empty() || !std::ranges::equal(feet, tops, &Stop::runsLike)) return;
        const Vector up = unit(cross(feet[0].in, feet[0].out));
        const Profile before(m_graph, first, firstSide, up), behind(m_graph, last, lastSide, up);
        const bool isNeeded = !isFace(first.first, feet[0].leaving.first, tops[0].leaving.first);
        for (size_t i = 0; i < feet.size(); ++i) {
            Fold& fold = m_made[std::minmax(feet[i].vertex, tops[i].vertex)];
            if (!fold.curve)
                fold.curve = foldAt(feet[i], tops[i], before, behind, double(i) / feet.size(),
                                    double(i + 1) / feet.size());
            fold.isNeeded |= isNeeded;
        }
        std::erase_if(m_made, [](const auto& its) { return !its.second.curve; });
    }
    /// As far from both sides as these lie at each height. Sides without a line lie like those beside them: `shares` tell how much like the last.
    ZqOwned<zq_spline> foldAt(const Stop& foot, const Stop& top, const Profile& before, const Profile& behind,
                              double shareIn, double shareOut) const {
        const Point start = m_graph.vertices[foot.vertex].at, end = m_graph.vertices[top.vertex].at;
        const Vector way = end - start;
        if (before.isStraight() && behind.isStraight())
            return ZqOwned<zq_spline>(zq_bs_line_2pt(start.data(), end.data()));
        const Vector up = unit(cross(foot.in, foot.out)), in = cross(up, foot.in), out = cross(up, foot.out);
        nurbs::FittedFunction fold;
        fold.degree = 5;
        fold.value = [&](double t, double* place) {
            const double height = dot(way, up), rise = before.riseAt(t, height);
            const std::optional<double> there = behind.whereAt(rise, t, height, m_gap / 100);
            if (!there) return false;
            const auto asideOf = [&](const Vector& across, double share) {
                const double whole = dot(way, across);
                return std::lerp(before.asideAt(t, whole), behind.asideAt(*there, whole), share);
            };
            // It lies that far across both sides.
            const double one = asideOf(in, shareIn), other = asideOf(out, shareOut), cosine = dot(in, out),
                         sine2 = 1 - cosine * cosine;
            const Vector aside = ((one - other * cosine) * in + (other - one * cosine) * out) / sine2;
            std::copy_n((start + rise * up + aside).data(), 3, place);
            return true;
        };
        constexpr int kMostSpans = 100;
        std::optional<nurbs::Polygon> fitted = nurbs::fitFunction(fold, m_gap / 10, kMostSpans);
        return ZqOwned<zq_spline>(fitted ? nurbs::asSpline(std::move(*fitted)) : nullptr);
    }

    const Graph& m_graph;
    const double m_gap;
    std::map<std::pair<int, int>, Fold> m_made;  ///< by their ends
};

}  // namespace

std::vector<ZqOwned<zq_spline>> missingWallFolds(const Graph& graph, double gap) {
    return WallFolds(graph, gap).all();
}

}  // namespace curvenet
