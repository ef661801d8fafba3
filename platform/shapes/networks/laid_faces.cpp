// Which faces lie on sheets.
#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <utility>

#include "base/finite.h"
#include "base/groups.h"
#include "base/os/tasks.h"
#include "shapes/networks/graph.h"
#include "shapes/networks/plans.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// Faces that lie on one sheet.
struct Region {
    std::vector<size_t> faces;  ///< in ascending order
    std::shared_ptr<const Sheet> sheet{};
};

class Laying {
 public:
    Laying(Graph& graph, double gap, const std::set<int>& asked)
        : m_graph(graph), m_gap(gap), m_asked(asked), m_holes(graph.faces.size()) {
        for (const Face& face : graph.faces)
            if (face.holeIn >= 0) m_holes[face.holeIn].push_back(&face);
    }

    /// Bowed tops, and of floors that fall or rise those on which a sheet lies.
    void runOverFloors() {
        std::vector<Region> tops;
        for (size_t f = 0; f < m_graph.faces.size(); ++f)
            if (const Region top{{f}}; isFloor(top) && m_holes[f].empty() && !isFlat(top))
                tops.push_back(top);
        for (Region& top : tops)
            if ((top.sheet = sheetOf(top))) lay(top);
        qx::Groups<int> groups(m_graph.faces.size());
        for (const Edge& edge : m_graph.edges)
            if (edge.faces[1] >= 0 && edge.calmFace < 0) groups.join(edge.faces[0], edge.faces[1]);
        std::map<int, Region> floors;
        for (size_t f = 0; f < m_graph.faces.size(); ++f) floors[groups.of(f)].faces.push_back(f);
        std::erase_if(floors, [&](const auto& its) { return !isBentFloor(its.second); });
        for (auto& [name, floor] : floors) {
            for (const size_t f : floor.faces) m_graph.faces[f].isFloor = true;
            floor.sheet = sheetOf(floor);
            if (floor.sheet)
                lay(floor);
            else
                for (const size_t f : floor.faces) m_graph.faces[f].isFloor = false;
        }
        if (!floors.empty() || !tops.empty()) m_graph.findShapes();
    }

    void run() {
        std::vector<Region> waiting = regions();
        while (!waiting.empty()) {
            std::vector<Region> now, later;
            split(std::move(waiting), now, later);
            qxUtil::parallelFor(now.size(), 1, [&](size_t i) { now[i].sheet = sheetOf(now[i]); });
            // The last one tells how crossings lie that several have, as where a crease fades out in the corner of a lid.
            std::ranges::stable_partition(now, [&](const Region& region) { return !isFlat(region); });
            for (const Region& region : now) {
                if (region.sheet)
                    lay(region);
                else if (region.faces.size() > 1)
                    for (const size_t f : region.faces)
                        if (isAsked(f)) later.push_back({{f}});
            }
            m_graph.findShapes();
            waiting = std::move(later);
        }
    }

 private:
    /// Of a hole, the face around it.
    int faceOf(int face) const {
        return face >= 0 && m_graph.faces[face].holeIn >= 0 ? m_graph.faces[face].holeIn : face;
    }
    bool needsSheet(size_t face) const {
        return !m_holes[face].empty() || m_graph.faces[face].isFloor ||
               m_asked.contains(static_cast<int>(face)) || needsCuts(m_graph, m_graph.faces[face]);
    }
    bool isAsked(size_t face) const { return needsSheet(face) || turnsSharply(m_graph, m_graph.faces[face]); }

    static bool getsMiddle(const Face& face) {
        return face.sides.size() != 4 && !face.woven && face.holeIn < 0;
    }

    /// Faces that meet where curves touch belong together: there crossings tell nothing. So do those that meet along a curve, as where
    /// circles overlap: of a curve that goes round with most of a circle, its ends tell little.
    std::vector<Region> regions() {
        const size_t count = m_graph.faces.size();
        qx::Groups<int> groups(count);
        std::vector<char> isIn(count);
        std::vector<std::vector<int>> around(m_graph.vertices.size());
        for (const Edge& edge : m_graph.edges)
            for (const int v : edge.vertices)
                for (const int f : edge.faces)
                    if (f >= 0) around[v].push_back(faceOf(f));
        std::vector<char> isSharp(count);
        qxUtil::parallelFor(count, 4, [&](size_t f) {
            const Face& face = m_graph.faces[f];
            if (face.holeIn >= 0 || face.sheet || face.woven) return;
            isSharp[f] = turnsSharply(m_graph, face), isIn[f] = isSharp[f] || needsSheet(f);
        });
        // What goes on beside a face that turns sharply does so on the same sheet: else it would leave that at an angle.
        for (const Edge& edge : m_graph.edges)
            for (const int side : {0, 1}) {
                const int from = edge.faces[side], to = edge.faces[!side];
                if (from >= 0 && to >= 0 && isSharp[from] && getsMiddle(m_graph.faces[to])) isIn[to] = true;
            }
        const auto isWhole = [&](int f) { return f >= 0 && m_graph.faces[f].holeIn < 0 && isIn[f]; };
        const auto isFloor = [&](int f) { return m_graph.faces[f].isFloor; };
        for (const Edge& edge : m_graph.edges)
            if (std::ranges::all_of(edge.faces, isWhole) && isFloor(edge.faces[0]) == isFloor(edge.faces[1]))
                groups.join(edge.faces[0], edge.faces[1]);
        for (size_t v = 0; v < around.size(); ++v) {
            if (!isTouch(m_graph.vertices[v])) continue;
            for (const int f : around[v]) isIn[f] = true, groups.join(f, around[v][0]);
        }
        std::map<int, Region> found;
        for (size_t f = 0; f < count; ++f)
            if (isIn[f]) found[groups.of(static_cast<int>(f))].faces.push_back(f);
        std::vector<Region> all;
        for (auto& [name, region] : found) all.push_back(std::move(region));
        return all;
    }
    bool isTouch(const Vertex& vertex) const {
        constexpr double kTouch = 0.02;
        const auto& ends = vertex.ends;
        for (size_t i = 0; i < ends.size(); ++i)
            for (size_t k = 0; k < i; ++k)
                if (!m_graph.areOneCrease(ends[i], ends[k]) &&
                    (m_graph.wayFrom(ends[i]) - m_graph.wayFrom(ends[k])).length() < kTouch)
                    return true;
        return false;
    }

    /// Whether a crease of what lies beside the region ends in a corner of the face: then that crossing knows but the mean of all.
    bool hasFadingCrease(const Region& region, const Face& face) const {
        const auto isBesideCrease = [&](const std::pair<int, bool>& end) {
            const Edge& edge = m_graph.edges[end.first];
            return edge.isRim() &&
                   !std::ranges::binary_search(region.faces, static_cast<size_t>(edge.faces[0]));
        };
        return std::ranges::any_of(face.sides, [&](const Side& side) {
            return std::ranges::any_of(side.parts, [&](const Part& part) {
                return std::ranges::any_of(m_graph.edges[part.edge].vertices, [&](int v) {
                    return std::ranges::any_of(m_graph.vertices[v].ends, isBesideCrease);
                });
            });
        });
    }

    /// What has lines that go on into arcs, wherever it ends. Between four sides crossings know as much of it.
    bool isBentFloor(const Region& region) const {
        bool isBesideBends = false, isGrid = true;
        for (const size_t f : region.faces) {
            const Face& face = m_graph.faces[f];
            if (face.holeIn >= 0 || !m_holes[f].empty() || face.isFloor || face.woven) return false;
            isGrid &= face.sides.size() == 4 && !hasFadingCrease(region, face);
            for (const Side& side : face.sides)
                for (const Part& part : side.parts) {
                    const Edge& edge = m_graph.edges[part.edge];
                    if (edge.neighbour) return false;
                    if (edge.calmFace < 0) continue;
                    if (edge.calmFace != static_cast<int>(f)) return false;
                    isBesideBends = true;
                }
        }
        return isBesideBends && !isGrid;
    }

    /// What lies within a hole follows when that lies on its sheet.
    void split(std::vector<Region> waiting, std::vector<Region>& now, std::vector<Region>& later) {
        qx::Groups<int> groups(m_graph.vertices.size());
        for (const Edge& edge : m_graph.edges) groups.join(edge.vertices[0], edge.vertices[1]);
        const auto groupOf = [&](const Face& face) {
            return groups.of(m_graph.edges[face.sides[0].parts[0].edge].vertices[0]);
        };
        constexpr size_t kNone = -1;
        std::vector<size_t> around(m_graph.vertices.size(),
                                   kNone);  // of each group, the region in which it is a hole
        for (size_t r = 0; r < waiting.size(); ++r)
            for (const size_t f : waiting[r].faces)
                for (const Face* hole : m_holes[f]) around[groupOf(*hole)] = r;
        for (size_t r = 0; r < waiting.size(); ++r) {
            const bool waits = std::ranges::any_of(waiting[r].faces, [&](size_t f) {
                const size_t outer = around[groupOf(m_graph.faces[f])];
                return outer != kNone && outer != r;
            });
            (waits ? later : now).push_back(std::move(waiting[r]));
        }
        if (now.empty()) now.swap(later);
    }

    bool isWithin(const Region& region, const Edge& edge) const {
        return std::ranges::all_of(edge.faces, [&](int face) {
            return face < 0 || std::ranges::binary_search(region.faces, static_cast<size_t>(faceOf(face)));
        });
    }
    bool isFloor(const Region& region) const {
        return std::ranges::all_of(region.faces, [&](size_t f) { return m_graph.faces[f].isFloor; });
    }
    /// What rises over a level outline, as over a ring on a ball, isn't.
    bool isFlat(const Region& region) const {
        return std::ranges::all_of(region.faces, [&](size_t f) {
            const Vector up = planeOf(m_graph, m_graph.faces[f]);
            const auto liesInPlane = [&](int v) {
                return cross(m_graph.vertices[v].normal, up).length() <= kNearSheet;
            };
            return up.length2() > 0 && std::ranges::all_of(m_graph.faces[f].sides, [&](const Side& side) {
                       return std::ranges::all_of(side.parts, [&](const Part& part) {
                           return std::ranges::all_of(m_graph.edges[part.edge].vertices, liesInPlane);
                       });
                   });
        });
    }
    /// Only what a curve has on both sides tells how a surface leaves it.
    bool isFree(const Region& region, const Edge& edge) const {
        return !edge.neighbour && (isFloor(region) || (!edge.isInMirror && isWithin(region, edge)));
    }

    template <class Do>
    void forEdges(const Region& region, Do what) const {
        for (const size_t f : region.faces) {
            const auto go = [&](const Face& outline, bool isHole) {
                for (const Side& side : outline.sides)
                    for (const Part& part : side.parts)
                        what(part, isHole || isFree(region, m_graph.edges[part.edge]));
            };
            go(m_graph.faces[f], false);
            for (const Face* hole : m_holes[f]) go(*hole, true);
        }
    }

    /// As large as the region, seen from where that shows most. Faces side by side pass the edge between them in opposite ways, however
    /// steeply they lean apart; where they only touch, they lean less.
    Vector areaOfAll(const Region& region) const {
        // Of each edge, the faces beside it, and whether they pass it backwards
        std::map<int, std::vector<std::pair<size_t, bool>>> passing;
        std::set<size_t> left(region.faces.begin(), region.faces.end());
        for (const size_t f : region.faces)
            for (const Side& side : m_graph.faces[f].sides)
                for (const Part& part : side.parts) passing[part.edge].emplace_back(f, part.isReversed);
        Vector all;
        while (!left.empty()) {
            // Its faces, and whether they show their backs
            std::vector<std::pair<size_t, bool>> sheet{{*left.begin(), false}};
            left.erase(left.begin());
            Vector sum;
            for (size_t i = 0; i < sheet.size(); ++i) {
                const auto [f, isTurned] = sheet[i];
                const Vector area = areaOf(outlineOf(m_graph, m_graph.faces[f]));
                sum += isTurned ? -area : area;
                for (const Side& side : m_graph.faces[f].sides)
                    for (const Part& part : side.parts)
                        for (const auto& [next, isBack] : passing[part.edge])
                            if (left.erase(next))
                                sheet.emplace_back(next, isTurned != (isBack == part.isReversed));
            }
            all += dot(all, sum) < 0 ? -sum : sum;
        }
        return all;
    }

    /// Along all curves, and closely beside those that the region has in common with others.
    std::shared_ptr<const Sheet> sheetOf(const Region& region) const {
        // Round a circle only what lies beside it tells how high its middle is: neighbours are known well enough to look farther.
        constexpr double kNear = 0.02, kBeside = 0.01, kOnNeighbour = 0.02;
        const Vector up = areaOfAll(region);
        const double size = std::sqrt(up.length());
        std::vector<Point> places;
        forEdges(region, [&](const Part& part, bool isFree) {
            const Edge& edge = m_graph.edges[part.edge];
            const int steps = qx::wholeWithin(edge.length / (kNear * size), 6, 100);
            for (int k = 0; k < steps; ++k) {
                const double t = (k + 0.5) / steps;
                const auto d = derivativesAt(*edge.curve, t);
                places.emplace_back(d[0]);
                if (isFree) continue;
                const JointGround ground = m_graph.groundAt(part, t, JointOrder::Curvature);
                Vector aside = cross(ground.normal, d[1]);
                if (!aside.normalize()) continue;
                const double far = (edge.neighbour ? kOnNeighbour : kBeside) * size;
                for (const double s : {-far, far})
                    places.push_back(ground.place + s * aside +
                                     s * s / 2 * dot(ground.height.second(aside), aside) * ground.normal);
            }
        });
        // In a bowed floor where nothing is drawn, the lines that end there tell how it rises. Folds of their own only come near that.
        if (isFloor(region) && region.faces.size() == 1 && !isFlat(region))
            forEdges(region, [&](const Part& part, bool) {
                for (const int v : m_graph.edges[part.edge].vertices)
                    for (const auto& end : m_graph.vertices[v].ends)
                        for (const double s : {-kBeside * size, kBeside * size})
                            if (m_graph.edges[end.first].source >= 0)
                                places.push_back(m_graph.vertices[v].at + s * m_graph.wayFrom(end));
            });
        // Curves say less of how a sheet lies where it is steep: there crossings know better, if they know anything.
        constexpr double kUpright = 0.7, kSlightly = 0.25;
        const bool isAsked = std::ranges::any_of(
            region.faces, [&](size_t f) { return m_asked.contains(static_cast<int>(f)); });
        // A sheet is flatter than its curves by some of that. Nothing but these holds a floor.
        const double exactness = isFloor(region) ? 300 : 100;
        return Sheet::through(places, up, exactGap(m_gap, size) / exactness, isAsked ? kSlightly : kUpright);
    }

    void lay(const Region& region) {
        for (const size_t f : region.faces) m_graph.faces[f].sheet = region.sheet;
        std::vector<int> ends;
        forEdges(region, [&](const Part& part, bool isFree) {
            if (!isFree) return;
            Edge& edge = m_graph.edges[part.edge];
            edge.sheet = region.sheet;
            ends.insert(ends.end(), edge.vertices, edge.vertices + 2);
        });
        for (const int v : ends) {
            Vertex& vertex = m_graph.vertices[v];
            const bool isHeld = std::ranges::any_of(vertex.ends, [&](const auto& end) {
                const Edge& edge = m_graph.edges[end.first];
                if (isFloor(region) && !isWithin(region, edge)) return true;  // walls bend there
                return !edge.sheet && std::ranges::any_of(edge.faces, [&](int face) {
                    return face >= 0 && m_graph.faces[faceOf(face)].sheet == region.sheet;
                });
            });
            if (isHeld) continue;
            const JointGround ground = region.sheet->groundAt(vertex.at, {}, JointOrder::Change);
            vertex.lieOn({&ground, 1});
        }
    }

    Graph& m_graph;
    const double m_gap;
    const std::set<int>& m_asked;
    std::vector<std::vector<const Face*>> m_holes;
};

}  // namespace

void layBentFloors(Graph& graph, double gap) {
    Laying(graph, gap, {}).runOverFloors();
}

void laySheets(Graph& graph, double gap, const std::set<int>& asked) {
    findOwnBends(graph);
    Laying(graph, gap, asked).run();
}

}  // namespace curvenet
