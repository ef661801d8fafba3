/*
 * Cuts a mesh along lines laid over it and tells which piece each triangle then belongs to. The
 * work runs on a copy in which vertices of one place are joined: touched triangles are divided so
 * that the lines become sides, slivers are closed, and the vertices along the cut are doubled so
 * that the sides come apart. Triangles that still hang together are numbered as pieces, with tiny
 * leftovers added to a neighbour. At the end the normals and texture coordinates are worked out
 * from the original triangles, which is why each small triangle remembers its source. Two helpers
 * select a whole piece and drop triangles from a mesh.
 */
#include "meshes/cut.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <numeric>
#include <optional>
#include <tuple>
#include <unordered_map>
#include <unordered_set>

#include "base/groups.h"
#include "meshes/cut_lines.h"
#include "meshes/slivers.h"
#include "nurbs/numbers/triangulation.h"

namespace qxGeom {

namespace {

using qxLinear::Point;
using qxLinear::Vector;
using Weights = std::array<double, 3>;

/// Closer together, vertices are one place: see MeshPlaces. What a cut adds is rounded to floats besides.
double leastGapOf(const CompactMesh& mesh) {
    // Scaled by the largest coordinate, since floats get coarser away from zero. With coordinates
    // up to 1000 the gap is about 0.0007.
    constexpr double kRoundings = 6;
    double low[3], high[3], largest = 0;
    if (!meshBoundingBox(mesh, low, high)) return 0;
    for (int k = 0; k < 3; ++k) largest = std::max({largest, -low[k], high[k]});
    return kRoundings * std::numeric_limits<float>::epsilon() * largest;
}

CutDistances distancesFor(const CompactMesh& mesh, double tolerance, double leastWidth) {
    // The three distances never decrease: gap, near, width. With a tolerance of 0.1, a least width
    // of 0.05 and coordinates up to 1000 they are 0.025, 0.1 and 0.1.
    const double gap = std::max(tolerance / 4, leastGapOf(mesh)), near = std::max(tolerance, gap);
    return {gap, near, std::max(leastWidth, near)};
}

class Cutter {
 public:
    Cutter(const CompactMesh& mesh, const MeshPlaces& places, const CutDistances& near)
        : m_mesh(mesh),
          m_places(places),
          m_joined(meshJoined(mesh, m_places)),
          m_near(near),
          m_lines(m_joined, near) {
        // At first each triangle is its own source; the parts it falls into take over its number.
        m_sources.resize(mesh.triangles.size());
        std::iota(m_sources.begin(), m_sources.end(), 0);
    }

    // The order matters. Dividing and cutting along sides together collect the cut sides, which
    // closing slivers and parting need complete. Parting records which vertex each copy comes
    // from, and finding pieces and restoring the looks both rely on that.
    MeshCut run(std::span<const MeshLine> lines) {
        for (const MeshLine& line : lines) m_lines.lay(line);
        m_lines.finish();
        for (auto& [triangle, what] : m_lines.touched) divide(triangle, what);
        for (const auto& [from, to] : m_lines.alongSides) cutSide(from, to);
        closeSlivers(m_joined, m_sources, m_cutSides, int32_t(m_mesh.vertices.size()), m_near.gap);
        part();
        MeshCut cut;
        findPieces(cut);
        cut.gaps = m_lines.gaps;
        cut.mesh = withLooks();
        return cut;
    }

 private:
    using Line = CutLines::Piece;

    Point placeOf(int32_t vertex) const { return Point(m_joined.vertices[vertex].data()); }

    // ---- Triangles fall into smaller ones

    int32_t vertexOf(int32_t number) {
        // A vertex is made when a node is first used, and then kept in the node. Triangles on both
        // sides of an edge thus get the same vertex, and no crack opens between them.
        CutNode& node = m_lines.nodes[number];
        if (node.vertex < 0) {
            node.vertex = int32_t(m_joined.vertices.size());
            m_joined.vertices.push_back({float(node.at[0]), float(node.at[1]), float(node.at[2])});
            m_nodeOf[node.vertex] = number;
        }
        return node.vertex;
    }

    // A node on a side gives its share to corner b and the rest to corner a, wherever these are in
    // the triangle. With a = 7, b = 9 and a share of 0.25, the triangle (9, 4, 7) gets weights
    // (0.25, 0, 0.75).
    Weights weightsIn(const Triangle& t, const CutNode& node) const {
        if (node.kind == CutNode::Inside) return node.weights;
        Weights weights = {};
        for (int k = 0; k < 3; ++k) {
            if (t[k] == node.a) weights[k] = 1 - node.share;
            if (t[k] == node.b && node.kind == CutNode::Side) weights[k] = node.share;
        }
        return weights;
    }

    /// A triangle in the plane. A narrow one is drawn wide, so that places next to a sharp corner stay on their sides.
    class Picture {
     public:
        Picture(const Vector& u, const Vector& v) {
            const double longest = std::max({u.length(), v.length(), (v - u).length()}),
                         area = qxLinear::cross(u, v).length();
            // The area here is the whole cross product, twice the triangle's. Two sides of length
            // 10 whose ends are 0.5 apart give about 5, which is below 0.1 * 100, so the
            // right-angled default is drawn. A triangle without an area fails the test as well,
            // and nothing is divided by 0.
            if (area > 0.1 * longest * longest)
                m_drawn = {{{0, 0},
                            {u.length() / longest, 0},
                            {dot(u, v) / u.length() / longest, area / u.length() / longest}}};
        }
        nurbs::Triangulation::Point operator()(const Weights& w) const {
            // The longest side becomes 2 to the 26th units, which leaves room in 32 bits. In the
            // default picture, weights (0.5, 0.5, 0) land on (33554432, 0).
            constexpr double kSize = 1 << 26;
            double at[2] = {};
            for (int k = 0; k < 3; ++k)
                for (int i = 0; i < 2; ++i) at[i] += w[k] * m_drawn[k][i] * kSize;
            return {int32_t(std::lround(at[0])), int32_t(std::lround(at[1]))};
        }

     private:
        std::array<std::array<double, 2>, 3> m_drawn = {{{0, 0}, {1, 0}, {0, 1}}};
    };

    void divide(int32_t triangle, CutLines::Touched& touched) {
        using nurbs::Triangulation;
        const Triangle t = m_joined.triangles[triangle];
        const Picture pictureOf(placeOf(t[1]) - placeOf(t[0]), placeOf(t[2]) - placeOf(t[0]));
        Triangulation net(16);
        // Leads from a point of the net to a mesh vertex. The net's own first points have none and
        // keep -1.
        std::vector<int32_t> vertices(Triangulation::kFirst, -1);
        std::unordered_map<int32_t, int> known;
        const auto addPoint = [&](int32_t vertex, const Weights& weights) {
            if (const auto it = known.find(vertex); it != known.end()) return it->second;
            const int point = net.add(pictureOf(weights));
            if (point >= int(vertices.size())) vertices.resize(point + 1, -1);
            // Two vertices can round to the same point of the net. The one that came first keeps
            // it, and the later one isn't used in this triangle.
            if (vertices[point] < 0) vertices[point] = vertex;
            return known[vertex] = point;
        };
        const auto addNode = [&](int32_t node) {
            const Weights weights = weightsIn(t, m_lines.nodes[node]);
            return addPoint(vertexOf(node), weights);
        };

        // Corners go in before any node, so that they win where a node falls onto the same point.
        for (int k = 0; k < 3; ++k) {
            Weights weights = {};
            weights[k] = 1;
            addPoint(t[k], weights);
        }
        for (int k = 0; k < 3; ++k) {
            const int32_t from = t[k], to = t[(k + 1) % 3];
            int last = known[from];
            const auto goOn = [&](int point) { net.fix(last, point, true), last = point; };
            if (const auto it = m_lines.onSides.find(CutLines::sideKey(from, to));
                it != m_lines.onSides.end()) {
                std::vector<int32_t> nodes = it->second;
                // The nodes of a side are listed from its lower vertex number to the higher. A
                // triangle that runs from 8 to 3 has to take them backwards, or the border would
                // double back on itself.
                if (from > to) std::ranges::reverse(nodes);
                for (const int32_t node : nodes) goOn(addNode(node));
            }
            goOn(known[to]);
        }
        for (const int32_t node : touched.inside) addNode(node);
        // Has to run before the lines are fixed, because it splits them in the list and adds
        // nodes.
        addCrossings(triangle, touched.lines, pictureOf);
        for (const auto& [from, to] : touched.lines) {
            const int a = addNode(from), b = addNode(to);
            // Ends that fell onto one point leave nothing to draw. A line that the net can't hold
            // is counted as a gap instead of stopping the cut.
            if (a != b && !net.fix(a, b, false)) ++m_lines.gaps;
        }
        // Which triangles lie inside can be told when the border and the lines are all in the net.
        net.markInside();
        replace(triangle, net, vertices);
    }

    void replace(int32_t triangle, const nurbs::Triangulation& net, const std::vector<int32_t>& vertices) {
        bool isFirst = true;
        for (const nurbs::Triangulation::Triangle& each : net.triangles()) {
            if (!each.inside) continue;
            const Triangle smaller = {vertices[each.corner[0]], vertices[each.corner[1]],
                                      vertices[each.corner[2]]};
            // Bit k stands for the side across from corner k, hence the two corners after it.
            // Sides on the border of the old triangle are left out: they were fixed to hold its
            // outline, and aren't a cut by themselves.
            for (int k = 0; k < 3; ++k)
                if ((each.fixed >> k & 1) && !(each.border >> k & 1))
                    m_cutSides.insert(CutLines::sideKey(smaller[(k + 1) % 3], smaller[(k + 2) % 3]));
            // The first part takes the old triangle's place, so the numbers of other triangles
            // stay valid; the rest go to the end together with their source.
            if (std::exchange(isFirst, false)) {
                m_joined.triangles[triangle] = smaller;
            } else {
                m_joined.triangles.push_back(smaller);
                m_sources.push_back(triangle);
            }
        }
    }

    /// Lines that cross each other in a triangle get a node there.
    void addCrossings(int32_t triangle, std::vector<Line>& lines, const Picture& pictureOf) {
        const Triangle t = m_joined.triangles[triangle];
        const auto at = [&](int32_t node) { return pictureOf(weightsIn(t, m_lines.nodes[node])); };
        // Positive when b lies to the left of the way from o to a. The products are taken in
        // double, as they would overflow 32 bits at this picture size.
        const auto side = [](auto o, auto a, auto b) {
            return double(a.x - o.x) * (b.y - o.y) - double(a.y - o.y) * (b.x - o.x);
        };
        for (size_t i = 0; i < lines.size(); ++i)
            for (size_t j = 0; j < i; ++j) {
                // Copies, not references: both lines may be rewritten below, and adding to the
                // list can move it.
                const auto [a, b] = lines[i];
                const auto [c, d] = lines[j];
                if (a == c || a == d || b == c || b == d) continue;
                const auto pa = at(a), pb = at(b), pc = at(c), pd = at(d);
                const double fromA = side(pc, pd, pa), fromB = side(pc, pd, pb);
                // Each line must have the other's ends strictly on different sides. Lines that
                // just touch don't count as crossing.
                if (!(fromA * fromB < 0 && side(pa, pb, pc) * side(pa, pb, pd) < 0)) continue;
                // The distances from the other line tell where the crossing is: with 3 and -1 it
                // is 3 / 4 of the way from a to b.
                const double share = fromA / (fromA - fromB);
                const Weights wa = weightsIn(t, m_lines.nodes[a]), wb = weightsIn(t, m_lines.nodes[b]);
                // For a node inside, the first number is the triangle it lies in, which the search
                // for weights later checks.
                CutNode node{CutNode::Inside, triangle, -1, 0, {}, {}};
                for (int k = 0; k < 3; ++k) node.weights[k] = wa[k] + share * (wb[k] - wa[k]);
                node.at = m_lines.nodes[a].at + (m_lines.nodes[b].at - m_lines.nodes[a].at) * share;
                // Next to an end it is that: else both would lie in one place.
                int32_t number = -1;
                for (const int32_t end : {a, b, c, d})
                    if (distance(m_lines.nodes[end].at, node.at) <= m_near.gap) number = end;
                if (number < 0) {
                    number = int32_t(m_lines.nodes.size());
                    m_lines.nodes.push_back(node);
                }
                for (const auto& [line, from, to] : {std::tuple(i, a, b), std::tuple(j, c, d)}) {
                    // Where the crossing fell onto an end of this line, splitting would leave a
                    // part without length. The other line is still split there.
                    if (number == from || number == to) continue;
                    lines[line] = {from, number};
                    lines.emplace_back(number, to);
                }
            }
    }

    /// The line runs along a side, from node to node.
    void cutSide(int32_t from, int32_t to) {
        const CutNode &a = m_lines.nodes[from], &b = m_lines.nodes[to];
        // If one of the nodes lies on the side itself, it names both of the side's ends. Otherwise
        // both nodes are corners, and these are the ends.
        const CutNode& onSide = b.kind == CutNode::Side ? b : a;
        const int32_t low = onSide.kind == CutNode::Side ? onSide.a : std::min(a.a, b.a),
                      high = onSide.kind == CutNode::Side ? onSide.b : std::max(a.a, b.a);
        const auto shareOf = [low](const CutNode& node) {
            return node.kind == CutNode::Side ? node.share : node.a == low ? 0.0 : 1.0;
        };
        double first = shareOf(a), last = shareOf(b);
        int32_t vertex = vertexOf(from), end = vertexOf(to);
        // The walk below goes by rising share, so it has to start at the lower one.
        if (first > last) std::swap(first, last), std::swap(vertex, end);
        // Nodes between the two ends split the way into several sides. From 0.2 to 0.9 with a node
        // at 0.5, two are marked: 0.2 to 0.5 and 0.5 to 0.9. One long side would match no side of
        // the divided triangles.
        if (const auto it = m_lines.onSides.find(CutLines::sideKey(low, high)); it != m_lines.onSides.end())
            for (const int32_t node : it->second)
                if (m_lines.nodes[node].share > first && m_lines.nodes[node].share < last)
                    m_cutSides.insert(CutLines::sideKey(vertex, vertexOf(node))), vertex = vertexOf(node);
        m_cutSides.insert(CutLines::sideKey(vertex, end));
    }

    // ---- Both sides of the cut part

    /// Around each vertex of the cut, triangles that hang together without crossing it keep one copy of the vertex.
    void part() {
        std::vector<char> isCut(m_joined.vertices.size());
        // A side's key holds one vertex in the upper 32 bits and the other in the lower.
        for (const uint64_t side : m_cutSides) isCut[side >> 32] = isCut[uint32_t(side)] = 1;
        struct Corner {
            int32_t vertex, triangle;
        };
        std::vector<Corner> corners;
        for (int32_t i = 0; i < int32_t(m_joined.triangles.size()); ++i)
            for (const int32_t vertex : m_joined.triangles[i])
                if (isCut[vertex]) corners.push_back({vertex, i});
        // Brings the corners of each vertex together, and keeps the triangles of a vertex in their
        // order.
        std::ranges::stable_sort(corners, {}, &Corner::vertex);

        m_origins.resize(m_joined.vertices.size());
        std::iota(m_origins.begin(), m_origins.end(), 0);
        // Changes go to a second list. The sides of the cut are known by the old vertex numbers,
        // so neighbours have to be looked up in triangles that still have them.
        std::vector<Triangle> parted = m_joined.triangles;
        for (size_t first = 0, last; first < corners.size(); first = last) {
            const int32_t vertex = corners[first].vertex;
            for (last = first; last < corners.size() && corners[last].vertex == vertex;) ++last;
            // Groups the triangles around this vertex. Of six around a vertex that the cut runs
            // through, three on each side form two groups, and one copy is made. Where the cut
            // ends there, the six still hang together round the other way, and the vertex stays
            // single.
            qx::Groups groups(last - first);
            std::unordered_map<int32_t, int32_t> across;  // of a side, by its other end
            for (size_t i = first; i < last; ++i)
                for (const int32_t other : m_joined.triangles[corners[i].triangle]) {
                    // Triangles that share a side of the cut aren't joined over it.
                    if (other == vertex || m_cutSides.contains(CutLines::sideKey(vertex, other))) continue;
                    const auto [known, isNew] = across.try_emplace(other, int32_t(i - first));
                    if (!isNew) groups.join(known->second, int32_t(i - first));
                }
            std::unordered_map<int32_t, int32_t> copies;
            for (size_t i = first; i < last; ++i) {
                const int32_t group = groups.of(int32_t(i - first));
                // This group keeps the vertex itself; each other group gets one copy.
                if (group == 0) continue;
                const auto [copy, isNew] = copies.try_emplace(group, int32_t(m_joined.vertices.size()));
                if (isNew) {
                    m_joined.vertices.push_back(Float3(m_joined.vertices[vertex]));
                    m_origins.push_back(vertex);
                }
                std::ranges::replace(parted[corners[i].triangle], vertex, copy->second);
            }
        }
        m_joined.triangles = std::move(parted);
    }

    /// Pieces are numbered by their first triangle. Where a cut has one on both sides, it closes again.
    void findPieces(MeshCut& cut) {
        std::vector<Triangle>& triangles = m_joined.triangles;
        // After parting, triangles across the cut share no vertex along it, so joining the corners
        // of each triangle yields the pieces.
        qx::Groups groups(m_joined.vertices.size());
        for (const Triangle& t : triangles) groups.join(t[0], t[1]), groups.join(t[0], t[2]);
        // Before the numbering, so that crumbs don't get numbers of their own.
        joinCrumbs(groups);
        std::vector<char> hasCopies(m_origins.size());
        for (size_t i = 0; i < m_origins.size(); ++i) hasCopies[m_origins[i]] |= m_origins[i] != int32_t(i);
        std::unordered_map<int32_t, int32_t> numbers;
        std::unordered_map<uint64_t, int32_t> ofPiece;  // one vertex in each place
        cut.pieces.reserve(triangles.size());
        for (Triangle& t : triangles) {
            const int32_t piece = numbers.try_emplace(groups.of(t[0]), int32_t(numbers.size())).first->second;
            cut.pieces.push_back(piece);
            // The first vertex met for a place and a piece serves all its triangles. If a slit has
            // vertex 12 and its copy 40 on its two sides but both belong to piece 0, they become
            // one again. Between two pieces they stay apart.
            for (int32_t& corner : t)
                if (const int32_t origin = m_origins[corner]; hasCopies[origin])
                    corner = ofPiece.try_emplace(uint64_t(uint32_t(origin)) << 32 | uint32_t(piece), corner)
                                 .first->second;
        }
        cut.pieceCount = int32_t(numbers.size());
    }

    /// What lies between lines that should be one, or between a line and the border, isn't a piece that anybody wants.
    void joinCrumbs(qx::Groups<>& groups) const {
        struct Size {
            double area = 0, cut = 0;  ///< how long its sides along the cut are
        };
        std::unordered_map<int32_t, Size> sizes;
        std::vector<char> isCut(m_joined.vertices.size());
        for (const uint64_t side : m_cutSides) isCut[side >> 32] = isCut[uint32_t(side)] = 1;
        for (const Triangle& t : m_joined.triangles)
            for (int k = 0; k < 3; ++k) {
                // The cut sides are kept in the numbers from before the parting, so copies are
                // traced back to their origin.
                const int32_t from = m_origins[t[k]], to = m_origins[t[(k + 1) % 3]];
                if (isCut[from] && isCut[to] && m_cutSides.contains(CutLines::sideKey(from, to)))
                    sizes[groups.of(t[0])].cut += distance(placeOf(from), placeOf(to));
            }
        for (const Triangle& t : m_joined.triangles)
            if (const auto size = sizes.find(groups.of(t[0])); size != sizes.end())
                size->second.area +=
                    qxLinear::cross(placeOf(t[1]) - placeOf(t[0]), placeOf(t[2]) - placeOf(t[0])).length() /
                    2;
        std::unordered_set<int32_t> crumbs;
        for (const auto& [group, size] : sizes)
            if (size.area <= m_near.width * size.cut) crumbs.insert(group);
        if (crumbs.empty()) return;
        for (size_t i = 0; i < m_origins.size(); ++i) {
            const int32_t here = groups.of(int32_t(i)), there = groups.of(m_origins[i]);
            // A copy and its origin lie across the cut from each other. They are joined if exactly
            // one is a crumb, so two real pieces aren't tied together here.
            if (here != there && (crumbs.contains(here) != crumbs.contains(there))) {
                groups.join(here, there);
                // Either number may stand for the joined group, so both go; what was a crumb now
                // counts as part of a real piece, and further crumbs can join it.
                crumbs.erase(here), crumbs.erase(there);
            }
        }
    }

    // ---- Normals and texture coordinates as the mesh had them

    /// Where vertices lie in one place and differ in how they look, they are several again.
    CompactMesh withLooks() const {
        CompactMesh result;
        // All the old vertices go in first and keep their numbers, so corners that the cut didn't
        // touch can be taken over unchanged.
        result.vertices = m_mesh.vertices;
        result.normals = m_mesh.normals;
        result.uvs = m_mesh.uvs;
        std::ranges::copy(m_mesh.uvMin, result.uvMin);
        std::ranges::copy(m_mesh.uvMax, result.uvMax);
        std::map<std::array<int32_t, 3>, int32_t> made;  // by place, and the vertices between which it lies
        std::vector<std::pair<size_t, int>> strays;  // corners that slivers have left beside their triangle
        for (size_t i = 0; i < m_joined.triangles.size(); ++i) {
            const Triangle& source = m_mesh.triangles[m_sources[i]];
            Triangle& triangle = result.triangles.emplace_back();
            for (int k = 0; k < 3; ++k) {
                const int32_t vertex = m_joined.triangles[i][k];
                const std::optional<Weights> weights = weightsIn(m_sources[i], m_origins[vertex]);
                if (!weights) {
                    strays.emplace_back(i, k);
                    continue;
                }
                // The vertex comes first, then up to two corners of the source that have a weight.
                // Node 30 between 5 and 9 gets (30, 5, 9); across a crease, where the corners are
                // 6 and 10, it gets (30, 6, 10) and so a vertex with another normal.
                std::array<int32_t, 3> key = {vertex, -1, -1};
                for (int c = 0, found = 1; c < 3 && found < 3; ++c)
                    if ((*weights)[c] != 0) key[found++] = source[c];
                if (vertex < int32_t(m_mesh.vertices.size())) {
                    // An old place: the source triangle's own corner is taken, which has the right
                    // normal and texture coordinates.
                    triangle[k] = key[1];
                    continue;
                }
                // Neighbours run along their common side in opposite directions. Sorted, both get
                // the same key and share the vertex.
                if (key[1] > key[2]) std::swap(key[1], key[2]);
                const auto [known, isNew] = made.try_emplace(key, int32_t(result.vertices.size()));
                if (isNew) addVertex(result, m_joined.vertices[vertex], source, *weights);
                triangle[k] = known->second;
            }
        }
        // They look as they do in any triangle that knows.
        for (const auto& [i, k] : strays) {
            const int32_t vertex = m_joined.triangles[i][k];
            // Keys are sorted by vertex first and -1 is the lowest entry, so this finds the first
            // key of the vertex if there is one.
            const auto known = made.lower_bound({vertex, -1, -1});
            int32_t& corner = result.triangles[i][k] = vertex;
            if (known != made.end() && known->first[0] == vertex) {
                corner = known->second;
            } else if (vertex >= int32_t(m_mesh.vertices.size())) {
                // Entered in the map too, so the next stray corner at this vertex finds it.
                corner = made[{vertex, -1, -1}] = int32_t(result.vertices.size());
                const Triangle& source = m_mesh.triangles[m_sources[i]];
                addVertex(result, m_joined.vertices[vertex], source, weightsBeside(source, vertex));
            }
        }
        return result;
    }
    // The vertex may lie off the triangle, so the nearest place on it decides, which keeps the mix
    // between the corners.
    Weights weightsBeside(const Triangle& t, int32_t vertex) const {
        const auto from = [&](const Float3& at) {
            return Point(at.data()) - Point(m_mesh.vertices[t[0]].data());
        };
        const Vector second = from(m_mesh.vertices[t[1]]), third = from(m_mesh.vertices[t[2]]),
                     away = from(m_joined.vertices[vertex]);
        const TrianglePlace nearest = nearestOnTriangle(second.data(), third.data(), away.data());
        return {nearest.weights[0], nearest.weights[1], nearest.weights[2]};
    }
    /// Of a triangle's corners, in a vertex that lies on it. Nothing for others.
    std::optional<Weights> weightsIn(int32_t triangle, int32_t vertex) const {
        // Compared by places, as the vertex is a number of the joined mesh and the triangle's own
        // corners may be others in the same place.
        const Triangle t = m_places.corners(m_mesh.triangles[triangle]);
        if (const auto corner = std::ranges::find(t, vertex); corner != t.end()) {
            Weights weights = {};
            weights[corner - t.begin()] = 1;
            return weights;
        }
        const auto found = m_nodeOf.find(vertex);
        if (found == m_nodeOf.end()) return {};
        const CutNode& node = m_lines.nodes[found->second];
        // A node inside belongs to one triangle. One on a side lies on those triangles that have
        // both of its ends.
        const bool isOn = node.kind == CutNode::Inside
                              ? node.a == triangle
                              : std::ranges::count(t, node.a) && std::ranges::count(t, node.b);
        return isOn ? std::optional(weightsIn(t, node)) : std::nullopt;
    }
    void addVertex(CompactMesh& result, const Float3& at, const Triangle& source,
                   const Weights& weights) const {
        const auto mean = [&](const auto& values) {
            // Taken for its type and size; the loop overwrites each value.
            auto sum = values[source[0]];
            for (size_t i = 0; i < sum.size(); ++i)
                sum[i] = float(weights[0] * values[source[0]][i] + weights[1] * values[source[1]][i] +
                               weights[2] * values[source[2]][i]);
            return sum;
        };
        result.vertices.push_back(at);
        if (!m_mesh.uvs.empty()) result.uvs.push_back(mean(m_mesh.uvs));
        if (m_mesh.normals.empty()) return;
        Vector normal(mean(m_mesh.normals).data());
        // A mean of unit normals is shorter than 1: halfway between (1,0,0) and (0,1,0) it is
        // about 0.71 long.
        normal.normalize();
        result.normals.push_back({float(normal[0]), float(normal[1]), float(normal[2])});
    }

    // The mesh and its places are referred to, not copied, and must outlive the cutter.
    const CompactMesh& m_mesh;
    const MeshPlaces& m_places;
    CompactMesh m_joined;  ///< at first the mesh with one vertex for each place, then what it is cut into
    const CutDistances m_near;
    CutLines m_lines;
    // Kept in the vertex numbers from before part() makes copies.
    std::unordered_set<uint64_t> m_cutSides;
    std::unordered_map<int32_t, int32_t> m_nodeOf;  ///< by vertex
    std::vector<int32_t> m_sources;                 ///< for each triangle of which one it was a part
    std::vector<int32_t> m_origins;                 ///< for each vertex of which one it is a copy, or itself
};

}  // namespace

MeshCut meshCut(const CompactMesh& mesh, const MeshPlaces& places, std::span<const MeshLine> lines,
                double tolerance, double leastWidth) {
    // A negative tolerance counts as 0; the gap that follows from the rounding of floats still
    // applies.
    return Cutter(mesh, places, distancesFor(mesh, std::max(tolerance, 0.0), leastWidth)).run(lines);
}

void meshTogglePiece(const CompactMesh& mesh, const MeshPlaces& places, int32_t triangle,
                     std::vector<char>& isSelected) {
    // Done before the number is checked, so the list fits the mesh even when no triangle was hit.
    // New entries are not selected.
    isSelected.resize(mesh.triangles.size());
    if (triangle < 0 || size_t(triangle) >= mesh.triangles.size()) return;
    qx::Groups groups(mesh.vertices.size());
    for (const Triangle& each : mesh.triangles) {
        const Triangle t = places.corners(each);
        groups.join(t[0], t[1]), groups.join(t[0], t[2]);
    }
    const int32_t piece = groups.of(places.first[mesh.triangles[triangle][0]]);
    // Each triangle of the piece is flipped by itself, so a partly selected piece ends up with the
    // opposite part selected.
    for (size_t i = 0; i < isSelected.size(); ++i)
        if (groups.of(places.first[mesh.triangles[i][0]]) == piece) isSelected[i] = !isSelected[i];
}

// The list needs an entry for each triangle. Vertices are taken over at their first use, so those
// that just removed triangles had are dropped. If the first triangle kept is (7, 3, 9), it becomes
// (0, 1, 2).
CompactMesh meshWithout(const CompactMesh& mesh, const std::vector<char>& isRemoved) {
    CompactMesh rest;
    std::ranges::copy(mesh.uvMin, rest.uvMin);
    std::ranges::copy(mesh.uvMax, rest.uvMax);
    std::vector<int32_t> numbers(mesh.vertices.size(), -1);
    for (size_t i = 0; i < mesh.triangles.size(); ++i) {
        if (isRemoved[i]) continue;
        Triangle& triangle = rest.triangles.emplace_back(mesh.triangles[i]);
        for (int32_t& corner : triangle) {
            int32_t& number = numbers[corner];
            if (number < 0) {
                number = int32_t(rest.vertices.size());
                rest.vertices.push_back(mesh.vertices[corner]);
                // Normals and texture coordinates are added together with the vertex, so the
                // arrays stay equally long.
                if (!mesh.normals.empty()) rest.normals.push_back(mesh.normals[corner]);
                if (!mesh.uvs.empty()) rest.uvs.push_back(mesh.uvs[corner]);
            }
            corner = number;
        }
        if (!mesh.triangleNormals.empty()) rest.triangleNormals.push_back(mesh.triangleNormals[i]);
    }
    return rest;
}

}  // namespace qxGeom
