// Sections that a drawing leaves out: where one outline has a sharp corner and the next one is round, as the floor of a tray whose edges
// are all rounded alike, lines at the middles of the sides don't tell where the corner's ball begins.
#include <algorithm>
#include <cmath>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "shapes/curves/even_speed.h"
#include "shapes/networks/graph.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

using End = std::pair<int, bool>;

class CornerSections {
 public:
    CornerSections(const Graph& graph, double gap) : m_graph(graph), m_gap(gap) {}

    std::vector<ZqOwned<zq_spline>> all() {
        for (const Face& face : m_graph.faces) {
            if (planeOf(m_graph, face).length2() > 0) continue;
            for (size_t i = 0, count = face.sides.size(); i < count && count > 3; ++i) {
                const Part &before = face.sides[(i + count - 1) % count].parts[0],
                           &section = face.sides[i].parts[0], &after = face.sides[(i + 1) % count].parts[0];
                const End start{before.edge, !before.isReversed}, end{after.edge, after.isReversed};
                addMoved({section.edge, section.isReversed}, start, end);
                addMoved({section.edge, !section.isReversed}, end, start);
            }
        }
        return std::move(m_made);
    }

 private:
    const zq_spline& curveOf(const End& end) const { return *m_graph.edges[end.first].curve; }
    Point at(const End& end) const { return Point(derivativesAt(curveOf(end), end.second)[0]); }
    static End otherEnd(const End& end) { return {end.first, !end.second}; }

    Vector wayAcross(const End& end) const { return at(otherEnd(end)) - at(end); }
    bool isLine(const End& end) const { return runsAlong(end, wayAcross(end)); }
    /// Whether it begins with a line as long as that.
    bool runsAlong(const End& end, const Vector& way) const {
        constexpr int kSteps = 8;
        constexpr double kAstray = 0.05;  // radians: most leave that way at once
        if (cross(m_graph.wayFrom(end), way).length() > kAstray * way.length()) return false;
        const nurbs::CurveSearch search(&curveOf(end));
        for (int k = 1; k <= kSteps; ++k) {
            const Point place = at(end) + double(k) / kSteps * way;
            nurbs::CurvePoint found;
            if (!search.closest(place.data(), found, m_gap)) return false;
        }
        return true;
    }
    /// Whether it goes on behind that way by more than a sliver beside the section.
    bool goesOnBehind(const End& end, const Vector& way, double sectionLength) const {
        constexpr double kSliver = 0.05;
        return distance(at(end) + way, at(otherEnd(end))) > kSliver * sectionLength;
    }
    /// Whether it does so into a bend, and the section ends level above that: only there a ball can lie. Else the corner is a cone's top.
    bool bendsBehind(const End& end, const Vector& way, const End& section) const {
        constexpr double kBehind = 0.05, kBends = 0.01;  // of the way left, radians
        constexpr double kLevel = 0.1;
        const Point place = at(end) + way;
        double t = 0;
        qxZQ::closestPoint(&curveOf(end), place.data(), &t);
        const auto d = derivativesAt(curveOf(end), std::lerp(t, end.second ? 0. : 1., kBehind));
        const Vector up = cross(d[1], way);
        return up.length() > kBends * d[1].length() * way.length() &&
               std::abs(dot(m_graph.wayFrom(section), up)) < kLevel * up.length();
    }

    /// The section, seen from the side's end where a line leads from it to a corner, and how both sides beside it leave it.
    void addMoved(const End& section, const End& toCorner, const End& opposite) {
        const Vector way = wayAcross(toCorner);
        if (isStraight(curveOf(section)) ||
            !goesOnBehind(opposite, way, m_graph.edges[section.first].length) || !runsAlong(toCorner, way) ||
            isLine(section) || !runsAlong(opposite, way) || !bendsBehind(opposite, way, section))
            return;
        // Beyond the opposite side the profile may go on, as up a wall, until that has a corner there, too. Only the whole of it tells how
        // all faces beside it go on.
        std::vector<End> profile{section};
        for (End beside = opposite; distance(at(beside) + way, at(otherEnd(beside))) > m_gap;) {
            const End last = otherEnd(profile.back());
            const End* const next = leaving(last, -m_graph.wayFrom(last));
            if (!next) break;
            const End* const along = leaving(otherEnd(*next), way);
            if (!along || !runsAlong(*along, way) || profile.size() > m_graph.edges.size()) return;
            profile.push_back(*next), beside = *along;
        }
        for (const End& its : profile) add(its, way);
    }
    /// What else leaves the crossing at that end, in this direction.
    const End* leaving(const End& end, const Vector& way) const {
        constexpr double kOn = 0.999;
        for (const End& its : m_graph.vertices[m_graph.edges[end.first].vertices[end.second]].ends)
            if (its != end && dot(m_graph.wayFrom(its), way) > kOn * way.length()) return &its;
        return nullptr;
    }
    void add(const End& section, const Vector& way) {
        ZqOwned<zq_spline> moved(zq_bs_copy(&curveOf(section)));
        for (int i = 0; i < moved->cvCount(); ++i)
            for (int c = 0; c < 3; ++c) moved->cv(i)[c] += way[c];
        const Vector middle = derivativesAt(*moved, 0.5)[0];
        const auto isThere = [&](const ZqOwned<zq_spline>& its) {
            return (derivativesAt(*its, 0.5)[0] - middle).length() < m_gap;
        };
        if (std::ranges::none_of(m_made, isThere)) m_made.push_back(std::move(moved));
    }

    const Graph& m_graph;
    const double m_gap;
    std::vector<ZqOwned<zq_spline>> m_made;
};

}  // namespace

std::vector<ZqOwned<zq_spline>> cornerSections(const Graph& graph, double gap) {
    return CornerSections(graph, gap).all();
}

}  // namespace curvenet
