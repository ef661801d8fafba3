/*
 * Repairs a mesh after new vertices were added, by taking out triangles whose height is no more
 * than a given gap. The work runs off a stack: narrow triangles with a new corner go in first, and
 * a step puts back those whose corners it changed. A step either merges the ends of a short side
 * or moves the longest side over to the opposite corner. Lists of the triangles around vertices
 * are built before the first step, and both kinds of step keep them current, along with sources
 * and cut sides. Removed triangles are only marked until the end, so triangle numbers hold
 * meanwhile.
 */
#include "meshes/slivers.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "meshes/cut_lines.h"

namespace qxGeom {

namespace {

using qxLinear::Point;
using qxLinear::Vector;

class SliverCloser {
 public:
    SliverCloser(CompactMesh& mesh, std::vector<int32_t>& sources, std::unordered_set<uint64_t>& cutSides,
                 int32_t firstNew, double gap)
        : m_triangles(mesh.triangles),
          m_vertices(mesh.vertices),
          m_sources(sources),
          m_cutSides(cutSides),
          m_firstNew(firstNew),
          m_gap(gap) {}

    void run() {
        for (int32_t i = 0; i < int32_t(m_triangles.size()); ++i)
            if (std::ranges::max(m_triangles[i]) >= m_firstNew && isSliver(i)) m_open.push_back(i);
        if (m_open.empty()) return;
        readSurroundings();
        // Each step takes a triangle away, or turns two into better ones.
        while (!m_open.empty()) {
            const int32_t sliver = m_open.back();
            m_open.pop_back();
            // The stack may hold a triangle twice, or one that has gone or become wide enough
            // since it was put there.
            if (isGone(sliver) || !isSliver(sliver)) continue;
            const int k = shortestSide(sliver);
            // Turning is also the second choice where the side is short enough but its ends may
            // not meet. A sliver that neither step can mend stays in the mesh, unless a later step
            // nearby puts it back on the stack.
            if (lengthOf(sliver, k) > m_gap || !collapse(sliver, k)) turn(sliver);
        }
        // Triangles and sources close up together and keep their order. Vertices stay, even those
        // that no triangle uses any more, so vertex numbers do not change.
        size_t count = 0;
        for (size_t i = 0; i < m_triangles.size(); ++i)
            if (!isGone(int32_t(i))) m_triangles[count] = m_triangles[i], m_sources[count++] = m_sources[i];
        m_triangles.resize(count), m_sources.resize(count);
    }

 private:
    Point placeOf(int32_t vertex) const { return Point(m_vertices[vertex].data()); }
    bool isGone(int32_t triangle) const { return m_triangles[triangle][0] < 0; }
    // Side k runs from corner k to corner (k + 1) % 3; the corner opposite is (k + 2) % 3.
    double lengthOf(int32_t triangle, int side) const {
        const Triangle& t = m_triangles[triangle];
        return distance(placeOf(t[side]), placeOf(t[(side + 1) % 3]));
    }
    int shortestSide(int32_t triangle) const {
        int best = 0;
        for (const int k : {1, 2})
            if (lengthOf(triangle, k) < lengthOf(triangle, best)) best = k;
        return best;
    }
    int longestSide(int32_t triangle) const {
        int best = 0;
        for (const int k : {1, 2})
            if (lengthOf(triangle, k) > lengthOf(triangle, best)) best = k;
        return best;
    }
    // Twice the area divided by the longest side, which is the smallest of the three heights.
    // Corners (0,0,0), (4,0,0) and (2,0.01,0) give 0.04 / 4 = 0.01. Three corners in one place
    // give 0 instead of a division by zero.
    double heightOf(const Triangle& t) const {
        const Vector u = placeOf(t[1]) - placeOf(t[0]), v = placeOf(t[2]) - placeOf(t[0]);
        const double longest = std::max({u.length(), v.length(), (v - u).length()});
        return longest > 0 ? cross(u, v).length() / longest : 0;
    }
    /// Two corners lie next to each other, or one next to the side between the others.
    bool isSliver(int32_t triangle) const { return heightOf(m_triangles[triangle]) <= m_gap; }

    /// The triangles around all vertices that come into question: those of the slivers, their neighbours and theirs.
    void readSurroundings() {
        std::vector<char> isNear(m_vertices.size());
        for (const int32_t sliver : m_open)
            for (const int32_t corner : m_triangles[sliver]) isNear[corner] = 1;
        for (int ring = 0; ring < 2; ++ring) {
            // The copy keeps a pass to one ring: marks set during the pass would otherwise spread
            // further, depending on the order of the triangles.
            const std::vector<char> before = isNear;
            for (const Triangle& t : m_triangles)
                if (before[t[0]] || before[t[1]] || before[t[2]])
                    isNear[t[0]] = isNear[t[1]] = isNear[t[2]] = 1;
        }
        for (int32_t i = 0; i < int32_t(m_triangles.size()); ++i)
            for (const int32_t corner : m_triangles[i])
                if (isNear[corner]) m_around[corner].push_back(i);
    }

    // Sorted, and with repeats: a neighbour appears once for each triangle that has both vertices.
    // Inside a surface that is twice, on a border once, which is what `isOnBorder` looks for.
    std::vector<int32_t> neighboursOf(int32_t vertex) const {
        std::vector<int32_t> all;
        for (const int32_t triangle : m_around.at(vertex))
            for (const int32_t corner : m_triangles[triangle])
                if (corner != vertex) all.push_back(corner);
        std::ranges::sort(all);
        return all;
    }
    /// One triangle along some side there, where others have two.
    static bool isOnBorder(const std::vector<int32_t>& neighbours) {
        for (size_t i = 0; i < neighbours.size(); ++i) {
            const bool isLikeLast = i > 0 && neighbours[i - 1] == neighbours[i],
                       isLikeNext = i + 1 < neighbours.size() && neighbours[i + 1] == neighbours[i];
            if (!isLikeLast && !isLikeNext) return true;
        }
        return false;
    }

    /// Both ends of a side become one. False where that would make others meet that are apart.
    bool collapse(int32_t triangle, int side) {
        int32_t goes = m_triangles[triangle][side], stays = m_triangles[triangle][(side + 1) % 3];
        // The end that goes has to be a new vertex, so old ones keep their place. Of two new ones,
        // the first goes.
        if (goes < m_firstNew) std::swap(goes, stays);
        if (goes < m_firstNew) return false;
        const std::vector<int32_t> there = neighboursOf(stays), here = neighboursOf(goes);
        std::vector<int32_t> shared, along;
        std::ranges::set_intersection(here, there, std::back_inserter(shared));
        shared.erase(std::ranges::unique(shared).begin(), shared.end());
        for (const int32_t each : m_around.at(goes))
            if (std::ranges::count(m_triangles[each], stays)) along.push_back(each);
        // Each triangle along the side accounts for one shared neighbour. One more means a ring of
        // three sides without a triangle, which the merge would press flat. An inner side between
        // two border vertices is refused too, since merging its ends would pinch the surface
        // together at one point.
        if (shared.size() != along.size() || (along.size() > 1 && isOnBorder(here) && isOnBorder(there)))
            return false;

        // Cut sides are stored by their ends, so they have to be renamed as well. The merged side
        // itself drops out; a neighbour listed twice finds nothing to erase the second time.
        for (const int32_t neighbour : here)
            if (m_cutSides.erase(CutLines::sideKey(goes, neighbour)) && neighbour != stays)
                m_cutSides.insert(CutLines::sideKey(stays, neighbour));
        // These have both ends as corners and would be left with the same corner twice, so they go
        // before the renaming.
        for (const int32_t each : along) remove(each);
        // The triangles that remain take over the other end and have a new shape, so they are
        // looked at again.
        for (const int32_t each : std::exchange(m_around[goes], {})) {
            std::ranges::replace(m_triangles[each], goes, stays);
            m_around[stays].push_back(each);
            m_open.push_back(each);
        }
        return true;
    }

    /// Its longest side goes over to the opposite corner, which lies on it. False where that gives others as narrow.
    bool turn(int32_t triangle) {
        const int side = longestSide(triangle);
        const Triangle t = m_triangles[triangle];
        const int32_t a = t[side], b = t[(side + 1) % 3], corner = t[(side + 2) % 3];
        // All three corners can be old once a merge has put an old vertex in the place of the new
        // one. Such a triangle is not turned.
        if (corner < m_firstNew && a < m_firstNew && b < m_firstNew) return false;
        int32_t other = -1;
        for (const int32_t each : m_around.at(a))
            if (each != triangle && std::ranges::count(m_triangles[each], b)) other = each;
        if (other >= 0) {
            const Triangle o = m_triangles[other];
            const int k = int(std::ranges::find(o, b) - o.begin());
            const int32_t far = o[(k + 2) % 3];
            const Triangle first = {a, far, corner}, second = {far, b, corner};
            // The neighbour has to run along the side the opposite way, from b to a, or the new
            // triangles would not fit the winding around them. A side from corner to far must not
            // exist yet. Both new heights have to exceed the sliver's, so the same pair cannot be
            // turned back again.
            if (o[(k + 1) % 3] != a || std::ranges::count(neighboursOf(corner), far) ||
                std::min(heightOf(first), heightOf(second)) <= heightOf(t))
                return false;
            // Both new triangles count as parts of the neighbour, because the sliver adds next to
            // nothing to its area.
            m_sources[triangle] = m_sources[other];
            remove(triangle), remove(other);
            put(triangle, first), put(other, second);
        } else {
            // On a border there is nobody to take the side over, so the sliver just goes and its
            // two other sides become the border.
            remove(triangle);
        }
        // The side from a to b exists no longer; a cut along it now takes the way through the
        // corner.
        if (m_cutSides.erase(CutLines::sideKey(a, b)))
            m_cutSides.insert({CutLines::sideKey(a, corner), CutLines::sideKey(corner, b)});
        return true;
    }

    // Has to run while the corners are still stored, since they tell which lists to clean. The
    // negative corners it leaves are what `isGone` tests.
    void remove(int32_t triangle) {
        for (const int32_t corner : m_triangles[triangle])
            if (const auto it = m_around.find(corner); it != m_around.end()) std::erase(it->second, triangle);
        m_triangles[triangle] = {-1, -1, -1};
    }
    void put(int32_t triangle, const Triangle& corners) {
        m_triangles[triangle] = corners;
        for (const int32_t corner : corners) m_around[corner].push_back(triangle);
        m_open.push_back(triangle);
    }

    std::vector<Triangle>& m_triangles;
    const std::vector<Float3>& m_vertices;
    std::vector<int32_t>& m_sources;
    std::unordered_set<uint64_t>& m_cutSides;
    const int32_t m_firstNew;
    const double m_gap;
    std::vector<int32_t> m_open;
    std::unordered_map<int32_t, std::vector<int32_t>> m_around;
};

}  // namespace

void closeSlivers(CompactMesh& mesh, std::vector<int32_t>& sources, std::unordered_set<uint64_t>& cutSides,
                  int32_t firstNew, double gap) {
    SliverCloser(mesh, sources, cutSides, firstNew, gap).run();
}

}  // namespace qxGeom
