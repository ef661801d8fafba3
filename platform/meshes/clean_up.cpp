// Vertices are joined, surplus and faulty triangles go, and what bounds a mesh is found.
#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>
#include <span>
#include <unordered_map>

#include "meshes/compact_mesh.h"
#include "meshes/near_points.h"

namespace qxGeom {

namespace {

// Builds the new array from the old places listed in `kept`, in that order. Arrays that run in
// step have to be given the same list, or normals and uvs would end up at other vertices.
template <class T>
void keepPlaces(std::vector<T>& values, std::span<const int32_t> kept) {
    // Optional arrays such as normals are empty when the mesh has none, and have to stay so.
    if (values.empty()) return;
    std::vector<T> result(kept.size());
    for (size_t i = 0; i < kept.size(); ++i) result[i] = values[kept[i]];
    values = std::move(result);
}

/// Every vertex becomes the one that stands for it. Triangles that lose a corner go, and vertices without triangles.
void joinVertices(CompactMesh& mesh, std::span<const int32_t> standsFor) {
    mesh.cacheMark.changed(MeshChange::Rebuilt);
    // For each old vertex its new number, or -1 as long as no kept triangle has used it.
    std::vector<int32_t> places(mesh.vertices.size(), -1), kept;
    std::vector<int32_t> keptTriangles;
    size_t count = 0;
    for (size_t i = 0; i < mesh.triangles.size(); ++i) {
        Triangle t = mesh.triangles[i];
        for (int32_t& corner : t) corner = standsFor[corner];
        // This comes before any corner gets a new number, so a vertex used only by dropped
        // triangles is not kept.
        if (t[0] == t[1] || t[1] == t[2] || t[2] == t[0]) continue;
        for (int32_t& corner : t) {
            // Vertices are numbered in the order of their first use. If each stands for itself,
            // {5, 2, 7} and {2, 5, 9} become {0, 1, 2} and {1, 0, 3}, and `kept` is 5, 2, 7, 9.
            if (places[corner] < 0) {
                places[corner] = static_cast<int32_t>(kept.size());
                kept.push_back(corner);
            }
            corner = places[corner];
        }
        // Written in place: `count` never overtakes `i`, so no triangle is overwritten before it
        // has been read.
        mesh.triangles[count++] = t;
        keptTriangles.push_back(static_cast<int32_t>(i));
    }
    mesh.triangles.resize(count);
    keepPlaces(mesh.triangleNormals, keptTriangles);
    keepPlaces(mesh.vertices, kept);
    keepPlaces(mesh.normals, kept);
    keepPlaces(mesh.uvs, kept);
}

size_t mix(size_t hash, uint64_t value) {
    return (hash ^ value) * 0x9E3779B97F4A7C15u;
}

/// 0 and -0 are equal.
uint32_t bitsOf(float value) {
    return value == 0 ? 0 : std::bit_cast<uint32_t>(value);
}

// ---- Edges

struct Edge {
    int32_t low, high;
    int32_t triangle;
    bool rising;  ///< the triangle runs from the lower vertex to the higher one
};

/// Side by side where they are the same edge. Filed by their lower vertices, which have a few each, they are as good as sorted.
std::vector<Edge> edgesOf(const CompactMesh& mesh) {
    const auto forEachSide = [&mesh](auto function) {
        for (size_t i = 0; i < mesh.triangles.size(); ++i)
            for (int k = 0; k < 3; ++k) {
                const int32_t a = mesh.triangles[i][k], b = mesh.triangles[i][(k + 1) % 3];
                function(Edge{std::min(a, b), std::max(a, b), static_cast<int32_t>(i), a < b});
            }
    };
    // At least one file exists, even for a mesh without vertices.
    const int32_t last = std::max(static_cast<int32_t>(mesh.vertices.size()), 1) - 1;
    // A vertex that it names may not be there.
    const auto fileOf = [=](const Edge& edge) { return std::clamp(edge.low, 0, last); };
    std::vector<uint32_t> ends(last + 2);  // where the files start, until they are full
    forEachSide([&](const Edge& edge) { ++ends[fileOf(edge) + 1]; });
    // Now each entry is the start of its file, and filing an edge moves it on, so at last it is
    // the file's end. Files of 2, 0 and 3 edges give 0, 2, 2, 5 here and 2, 2, 5, 5 after filing,
    // where each file starts at the end of the one before.
    std::partial_sum(ends.begin(), ends.end(), ends.begin());
    std::vector<Edge> edges(3 * mesh.triangles.size());
    forEachSide([&](const Edge& edge) { edges[ends[fileOf(edge)]++] = edge; });
    for (int32_t file = 0; file <= last; ++file) {
        const uint32_t start = file > 0 ? ends[file - 1] : 0;
        // The lower vertex belongs to the key as well, since clamping can put edges with different
        // ones into the first or last file.
        std::ranges::sort(edges.begin() + start, edges.begin() + ends[file], {},
                          [](const Edge& e) { return std::pair(e.low, e.high); });
    }
    return edges;
}

/// Calls the function with the triangles along each edge.
template <class Function>
void forEachEdge(std::span<const Edge> edges, Function function) {
    // Relies on equal edges being side by side, as edgesOf leaves them. Their order within a group
    // is not fixed.
    for (size_t from = 0, to; from < edges.size(); from = to) {
        to = from + 1;
        while (to < edges.size() && edges[to].low == edges[from].low && edges[to].high == edges[from].high)
            ++to;
        function(edges.subspan(from, to - from));
    }
}

}  // namespace

// Joins vertices only if position, normal and uv are all exactly equal, so seams with two normals
// or uvs in one place survive. The map holds vertex numbers but hashes and compares what they
// refer to, and so yields the first equal vertex.
void meshCompact(CompactMesh& mesh) {
    const auto hashOf = [&mesh](int32_t i) {
        // The position alone is enough for the hash: equal vertices have equal positions, and
        // areEqual tells the rest apart.
        size_t hash = 0;
        for (const float value : mesh.vertices[i]) hash = mix(hash, bitsOf(value));
        return hash;
    };
    const auto areEqual = [&mesh](int32_t i, int32_t j) {
        return mesh.vertices[i] == mesh.vertices[j] &&
               (mesh.normals.empty() || mesh.normals[i] == mesh.normals[j]) &&
               (mesh.uvs.empty() || mesh.uvs[i] == mesh.uvs[j]);
    };
    std::unordered_map<int32_t, int32_t, decltype(hashOf), decltype(areEqual)> found(mesh.vertices.size(),
                                                                                     hashOf, areEqual);
    std::vector<int32_t> standsFor(mesh.vertices.size());
    for (int32_t i = 0; i < static_cast<int32_t>(standsFor.size()); ++i)
        standsFor[i] = found.try_emplace(i, i).first->second;
    joinVertices(mesh, standsFor);
}

void meshCompact(CompactMesh& mesh, float tolerance) {
    // Vertices that are joined by distance may differ in normal and uv, so neither is kept, even
    // when the tolerance turns out to be 0.
    mesh.normals.clear();
    mesh.uvs.clear();
    // Written so that NaN also leads to the exact comparison.
    if (!(tolerance > 0)) return meshCompact(mesh);

    NearPoints places({tolerance, tolerance, tolerance}, mesh.vertices.size());
    std::vector<int32_t> firstAt, standsFor;
    for (const Float3& vertex : mesh.vertices) {
        const size_t place = places.findOrAdd({vertex[0], vertex[1], vertex[2]});
        // Places are numbered as they are added, so a number equal to the size means a new one.
        // The size of standsFor is the number of the current vertex, which from now on stands for
        // this place.
        if (place == firstAt.size()) firstAt.push_back(static_cast<int32_t>(standsFor.size()));
        standsFor.push_back(firstAt[place]);
    }
    joinVertices(mesh, standsFor);
}

// Triangles count as equal if they have the same three corners, in whatever order or direction.
// The first of them stays, and the answer is how many went.
size_t meshRemoveDuplicateTris(CompactMesh& mesh) {
    std::vector<int32_t> order(mesh.triangles.size());
    std::iota(order.begin(), order.end(), 0);
    std::vector<Triangle> sorted = mesh.triangles;
    for (Triangle& t : sorted) std::ranges::sort(t);
    // Equal triangles come side by side, the lowest number first, which is why the first one is
    // kept. Of {0, 1, 2}, {3, 4, 5}, {2, 1, 0} the order is 0, 2, 1, and triangle 2 goes.
    std::ranges::sort(order, {}, [&](int32_t i) { return std::pair(sorted[i], i); });

    std::vector<bool> goes(order.size());
    for (size_t i = 1; i < order.size(); ++i) goes[order[i]] = sorted[order[i]] == sorted[order[i - 1]];
    std::vector<int32_t> kept;
    for (size_t i = 0; i < goes.size(); ++i)
        if (!goes[i]) kept.push_back(static_cast<int32_t>(i));
    const size_t gone = goes.size() - kept.size();
    if (gone == 0) return 0;
    mesh.cacheMark.changed(MeshChange::Rebuilt);
    keepPlaces(mesh.triangles, kept);
    keepPlaces(mesh.triangleNormals, kept);
    return gone;
}

// ---- Checks

bool meshCheckGoodTriangles(const CompactMesh& mesh) {
    // Normals are asked for only once the mesh has passed as sound.
    if (!meshIsSound(mesh)) return false;
    for (size_t i = 0; i < mesh.triangles.size(); ++i)
        if (meshTriNormal(mesh, i) == Float3{}) return false;
    return true;
}

namespace {

struct EdgeCheck {
    bool isManifold = true, isOriented = true;
};
// An edge may have one triangle or two, and more make the mesh not manifold. Two triangles that
// agree run along their common edge in opposite directions; edges with another number of triangles
// say nothing about orientation.
EdgeCheck checkEdges(const CompactMesh& mesh) {
    EdgeCheck check;
    forEachEdge(edgesOf(mesh), [&](std::span<const Edge> edge) {
        if (edge.size() > 2) check.isManifold = false;
        if (edge.size() == 2 && edge[0].rising == edge[1].rising) check.isOriented = false;
    });
    return check;
}

}  // namespace

bool meshCheckManifold(const CompactMesh& mesh) {
    return checkEdges(mesh).isManifold;
}

bool meshCheckOriented(const CompactMesh& mesh) {
    return checkEdges(mesh).isOriented;
}

MeshCharacteristics::MeshCharacteristics(const CompactMesh& mesh)
    : m_goodTriangles(meshCheckGoodTriangles(mesh)) {
    // One pass over the edges answers both questions, where the two separate checks would sort
    // them twice.
    const EdgeCheck check = checkEdges(mesh);
    m_manifold = check.isManifold, m_oriented = check.isOriented;
}

/// Triangles whose corners lie on a line hand their longest edge on: the neighbour behind it gets the corner between its ends. On a border
/// they go. Answers whether there were any.
static bool dissolveFlatTriangles(CompactMesh& mesh) {
    const auto isFlat = [&mesh](size_t triangle) { return meshTriNormal(mesh, triangle) == Float3{}; };
    std::vector<size_t> flat;
    for (size_t i = 0; i < mesh.triangles.size(); ++i)
        if (isFlat(i)) flat.push_back(i);
    if (flat.empty()) return false;
    // Found once, before anything changes. Each triangle is therefore changed at most once per
    // call, which isDone sees to; what is passed over waits for the next call.
    const MeshAdjTris neighbours = meshAdjTris(mesh);
    std::vector<bool> isDone(mesh.triangles.size()), goes(mesh.triangles.size());
    bool hasChanged = false;
    for (const size_t i : flat) {
        const Triangle t = mesh.triangles[i];
        const auto length2 = [&](int side) {
            const Float3 &a = mesh.vertices[t[side]], &b = mesh.vertices[t[(side + 1) % 3]];
            double sum = 0;
            for (int c = 0; c < 3; ++c) sum += (double(b[c]) - a[c]) * (double(b[c]) - a[c]);
            return sum;
        };
        const int longest = std::ranges::max({0, 1, 2}, {}, length2);
        const int32_t from = t[longest], to = t[(longest + 1) % 3], between = t[(longest + 2) % 3];
        const int32_t behind = neighbours[i][longest];
        if (isDone[i] || (behind >= 0 && isDone[behind])) continue;
        isDone[i] = hasChanged = true;
        // There is also no neighbour where more than two triangles share the edge, so a flat
        // triangle goes there too.
        if (behind < 0) {
            goes[i] = true;
            continue;
        }
        isDone[behind] = true;
        int32_t beyond = -1;
        for (const int32_t corner : mesh.triangles[behind])
            if (corner != from && corner != to) beyond = corner;
        // Both triangles are cut anew from the middle corner. A flat {0, 1, 2} with 2 between 0
        // and 1, and {1, 0, 3} behind it, become {0, 3, 2} and {3, 1, 2}: the outer sides keep
        // their direction.
        mesh.triangles[i] = {from, beyond, between};
        mesh.triangles[behind] = {beyond, to, between};
    }
    std::vector<int32_t> kept;
    for (size_t i = 0; i < goes.size(); ++i)
        if (!goes[i]) kept.push_back(static_cast<int32_t>(i));
    keepPlaces(mesh.triangles, kept);
    // This only keeps the number of normals in step with the triangles. Their values are computed
    // at the end of meshRepair.
    keepPlaces(mesh.triangleNormals, kept);
    return hasChanged;
}

// Drops what is surplus, gives connected triangles one direction and then dissolves flat ones.
// Positions are not compared, so vertices in one place stay apart unless meshCompact has joined
// them before.
void meshRepair(CompactMesh& mesh) {
    std::vector<int32_t> itself(mesh.vertices.size());
    std::iota(itself.begin(), itself.end(), 0);
    joinVertices(mesh, itself);
    // Has to come before the neighbours are found: a duplicate would put a third triangle on an
    // edge, which then has no neighbours at all.
    meshRemoveDuplicateTris(mesh);

    const MeshAdjTris neighbours = meshAdjTris(mesh);
    const auto runsAlong = [&mesh](int32_t triangle, int32_t from, int32_t to) {
        const Triangle& t = mesh.triangles[triangle];
        return (t[0] == from && t[1] == to) || (t[1] == from && t[2] == to) || (t[2] == from && t[0] == to);
    };
    enum : uint8_t { Unseen, Stays, Turns };
    std::vector<uint8_t> states(mesh.triangles.size(), Unseen);
    std::vector<int32_t> open;
    // Each connected part takes its direction from its first triangle, which stays as it is.
    // Whether that one faces outwards is not looked at.
    for (size_t start = 0; start < states.size(); ++start) {
        if (states[start] != Unseen) continue;
        states[start] = Stays;
        open.push_back(static_cast<int32_t>(start));
        while (!open.empty()) {
            const int32_t triangle = open.back();
            open.pop_back();
            for (int k = 0; k < 3; ++k) {
                const int32_t next = neighbours[triangle][k];
                if (next < 0 || states[next] != Unseen) continue;
                const Triangle& t = mesh.triangles[triangle];
                // Neighbours agree if they run along the common side in opposite directions.
                // Nothing is turned yet, so this compares the directions as they were, and the
                // state of the current triangle is reckoned in below.
                const bool agrees = !runsAlong(next, t[k], t[(k + 1) % 3]);
                // Stays + Turns is 3, so the subtraction swaps the two: 3 - 1 = 2 and 3 - 2 = 1.
                states[next] = agrees ? states[triangle] : Stays + Turns - states[triangle];
                open.push_back(next);
            }
        }
    }
    // Turned only after the walk, because swapping corners also changes which side has which
    // number, and `neighbours` would no longer fit.
    for (size_t i = 0; i < states.size(); ++i)
        if (states[i] == Turns) std::swap(mesh.triangles[i][0], mesh.triangles[i][2]);
    constexpr int kMostInARow = 16;  // flat triangles behind each other
    // Ends early once no triangle is flat or none could be changed.
    for (int round = 0; round < kMostInARow && dissolveFlatTriangles(mesh); ++round) {
    }
    if (!mesh.triangleNormals.empty()) meshComputeTriangleNormals(mesh);
}

// ---- How triangles hang together

MeshAdjTris meshAdjTris(const CompactMesh& mesh) {
    // Entry k belongs to the side from corner k to the next one. It stays -1 on a border and where
    // more than two triangles meet.
    MeshAdjTris neighbours(mesh.triangles.size(), {-1, -1, -1});
    const auto sideOf = [&mesh](const Edge& edge) {
        const Triangle& t = mesh.triangles[edge.triangle];
        const int32_t from = edge.rising ? edge.low : edge.high, to = edge.rising ? edge.high : edge.low;
        return t[0] == from && t[1] == to ? 0 : t[1] == from && t[2] == to ? 1 : 2;
    };
    forEachEdge(edgesOf(mesh), [&](std::span<const Edge> edge) {
        if (edge.size() != 2) return;
        neighbours[edge[0].triangle][sideOf(edge[0])] = edge[1].triangle;
        neighbours[edge[1].triangle][sideOf(edge[1])] = edge[0].triangle;
    });
    return neighbours;
}

MeshAdjVertices::MeshAdjVertices(const CompactMesh& mesh)
    : m_first(mesh.vertices.size() + 2), m_triangles(3 * mesh.triangles.size()) {
    // Counted two places further on, the numbers have moved to where they belong once every triangle is filed.
    for (const Triangle& t : mesh.triangles)
        for (const int32_t corner : t) ++m_first[corner + 2];
    // Afterwards the triangles around vertex v lie from m_first[v] up to m_first[v + 1], in rising
    // order. One triangle {0, 1, 2} gives 0, 0, 1, 2, 3 here and 0, 1, 2, 3, 3 once filed.
    std::partial_sum(m_first.begin(), m_first.end(), m_first.begin());
    for (size_t i = 0; i < mesh.triangles.size(); ++i)
        for (const int32_t corner : mesh.triangles[i])
            m_triangles[m_first[corner + 1]++] = static_cast<int32_t>(i);
}

MeshBoundaries meshBoundaries(const CompactMesh& mesh) {
    // Border edges, from start to end as their triangle runs. Several can start at one vertex
    // where borders touch, hence the multimap.
    std::unordered_multimap<int32_t, int32_t> next;
    forEachEdge(edgesOf(mesh), [&](std::span<const Edge> edge) {
        if (edge.size() == 1)
            next.emplace(edge[0].rising ? edge[0].low : edge[0].high,
                         edge[0].rising ? edge[0].high : edge[0].low);
    });
    MeshBoundaries rings;
    while (!next.empty()) {
        std::vector<int32_t>& ring = rings.emplace_back();
        int32_t at = next.begin()->first;
        // Each step uses up its edge, so the walk ends, at a vertex without an edge left. The
        // first vertex is not repeated: a single triangle gives a ring of three.
        for (auto step = next.find(at); step != next.end(); step = next.find(at)) {
            ring.push_back(at);
            at = step->second;
            next.erase(step);
        }
    }
    return rings;
}

}  // namespace qxGeom
