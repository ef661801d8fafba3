// Flat outlines within which the rest of the drawing leads on, as the lower edge of a lid's lip: they are no ends.
#include <algorithm>
#include <cmath>

#include "base/groups.h"
#include "nurbs/evaluate/places.h"
#include "shapes/networks/graph.h"
#include "shapes/networks/plans.h"

using qxLinear::Point;

namespace curvenet {
namespace {

class PassedEnds {
 public:
    explicit PassedEnds(const Graph& graph) : m_graph(graph), m_parts(graph.vertices.size()) {
        for (const Edge& edge : graph.edges) m_parts.join(edge.vertices[0], edge.vertices[1]);
    }

    bool holds(const Face& end) const {
        if (!isMouth(m_graph, end)) return false;
        const Plan plan(outlineOf(m_graph, end));
        return isLedThrough(plan, end) || holdsFloor(plan, end);
    }

 private:
    int startOf(const Face& face) const {
        const Part& part = face.sides[0].parts[0];
        return m_graph.edges[part.edge].vertices[part.isReversed];
    }

    /// Curves come to its plane from both sides, within the outline.
    bool isLedThrough(const Plan& plan, const Face& end) const {
        constexpr int kSteps = 16;
        constexpr double kOff = 1e-4;
        const double off = kOff * std::sqrt(plan.area());
        const auto isOnOutline = [&](int vertex) {
            return std::ranges::any_of(end.sides, [&](const Side& side) {
                const auto& ends = m_graph.edges[side.parts[0].edge].vertices;
                return ends[0] == vertex || ends[1] == vertex;
            });
        };
        bool fromAbove = false, fromBelow = false;
        for (const Edge& edge : m_graph.edges) {
            if (m_parts.of(edge.vertices[0]) != m_parts.of(startOf(end))) continue;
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

    /// The drawing ends level in a smaller face there, as a basin does that is as deep as its lip.
    bool holdsFloor(const Plan& plan, const Face& end) const {
        constexpr double kLevel = 0.01;
        const auto isLevelAt = [&](int v) {
            const Vertex& vertex = m_graph.vertices[v];
            return !vertex.isFolded && cross(vertex.normal, plan.up()).length() < kLevel;
        };
        return std::ranges::any_of(m_graph.faces, [&](const Face& face) {
            return &face != &end && m_parts.of(startOf(face)) == m_parts.of(startOf(end)) &&
                   plan.holdsFlat(outlineOf(m_graph, face)) &&
                   std::ranges::any_of(face.sides, [&](const Side& side) {
                       return std::ranges::any_of(m_graph.edges[side.parts[0].edge].vertices, isLevelAt);
                   });
        });
    }

    const Graph& m_graph;
    mutable qx::Groups<int> m_parts;
};

}  // namespace

void openPassedEnds(Graph& graph) {
    const PassedEnds passed(graph);
    replaceLoops(graph, [&](const Face& loop) { return passed.holds(loop); }, {});
}

}  // namespace curvenet
