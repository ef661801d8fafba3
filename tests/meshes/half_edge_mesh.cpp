/*
 * Edits a mesh of linked half-edges and compares it with one built from scratch or with counts
 * known beforehand. Vertices carry their first number as data, so faces can be described by the
 * data of their corners even after numbers have changed. That description also walks each side to
 * its twin and back, so comparing two meshes tests the links as well. Copies are taken before
 * edits to see that they stay as they were.
 */
#include "meshes/half_edge_mesh.h"

#include <gmock/gmock.h>

#include <map>
#include <random>
#include <set>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Mesh = qxGeom::HalfEdgeMesh<int, int, int>;
using qxGeom::kNone;

using FaceList = std::vector<std::vector<int32_t>>;

/// Squares in rows, n to each side.
FaceList grid(int32_t n) {
    FaceList faces;
    for (int32_t y = 0; y < n; ++y)
        for (int32_t x = 0; x < n; ++x) {
            const int32_t a = y * (n + 1) + x;
            // Counter-clockwise, so that neighbours run along their common edge in opposite
            // directions, as joining needs. For n = 2 the last square has a = 4 and the corners 4,
            // 5, 8, 7.
            faces.push_back({a, a + 1, a + n + 2, a + n + 1});
        }
    return faces;
}

Mesh meshOf(int32_t vertices, const FaceList& faces) {
    Mesh mesh;
    // The data equals the number at the start; `neighbours` relies on this to recognise vertices
    // after they are renumbered.
    for (int32_t v = 0; v < vertices; ++v) mesh.addVertex(v);
    for (const auto& face : faces) EXPECT_NE(mesh.addFace(face), kNone);
    return mesh;
}

/// The faces with their neighbours, in words that don't depend on numbers of half-edges or faces.
std::map<std::vector<int>, std::vector<std::vector<int>>> neighbours(const Mesh& mesh) {
    // Names a face by the data of its corners, beginning where the mesh begins. Faces compare
    // equal only if they were given with the same first corner.
    const auto name = [&](int32_t f) {
        std::vector<int> data;
        for (const int32_t v : mesh.corners(f)) data.push_back(mesh.vertex(v));
        return data;
    };
    std::map<std::vector<int>, std::vector<std::vector<int>>> all;
    mesh.eachFace([&](int32_t f) {
        auto& list = all[name(f)];
        mesh.eachSide(f, [&](int32_t e) {
            const int32_t twin = mesh.twin(e);
            // Twins must point at each other. A side at the border has none and is compared with
            // itself, which always holds.
            EXPECT_EQ(twin == kNone ? e : mesh.twin(twin), e);
            // An empty name stands for the border.
            list.push_back(twin == kNone ? std::vector<int>() : name(mesh.faceOf(twin)));
        });
    });
    return all;
}

TEST(HalfEdgeMesh, FacesThatCantJoinChangeNothing) {
    Mesh mesh = meshOf(5, {{0, 1, 2}, {0, 2, 3}});
    const auto before = neighbours(mesh);
    // Repeated corners, too few of them and numbers outside 0..4 are refused, besides the cases
    // named at their lines.
    for (const std::vector<int32_t>& bad : FaceList{{0, 0, 1},
                                                    {0, 1},
                                                    {},
                                                    {0, 1, 5},
                                                    {-1, 1, 2},
                                                    {0, 1, 4},  // runs along an edge the way another does
                                                    {2, 0, 4},  // would be the third at its edge
                                                    {4, 1, 3, 1}})
        EXPECT_EQ(mesh.addFace(bad), kNone);
    EXPECT_EQ(neighbours(mesh), before);
    EXPECT_EQ(mesh.faceCount(), 2);
    // Counts each face's sides separately: two triangles have 6, though they share one edge.
    EXPECT_EQ(mesh.edgeCount(), 6);
}

TEST(HalfEdgeMesh, RandomEditsEqualAMeshBuiltAfresh) {
    std::mt19937 random(4);
    const int32_t n = 7, vertices = (n + 1) * (n + 1);
    const FaceList all = grid(n);
    Mesh mesh = meshOf(vertices, all);
    // Index of a square in `all` with the number of its face in the mesh, for those present. The
    // numbers start out equal because faces are added in this order.
    std::map<size_t, int32_t> there;
    for (size_t i = 0; i < all.size(); ++i) there[i] = int32_t(i);
    for (int step = 0; step < 400; ++step) {
        const size_t i = random() % all.size();
        // The copy and its description are taken before the edit; comparing them afterwards shows
        // whether changes leak into copies.
        const Mesh before = mesh;
        const auto known = neighbours(before);
        if (there.contains(i)) {
            mesh.removeFace(there[i]);
            there.erase(i);
        } else {
            there[i] = mesh.addFace(all[i]);
            ASSERT_NE(there[i], kNone);
        }
        // Compacts at steps 49, 99 and so on, and goes on editing with the new numbers. Numbers
        // from before are useless then, so `there` is translated at once.
        if (step % 50 == 49) {
            const Mesh::Numbers to = mesh.compact();
            for (auto& [place, face] : there) face = to.faces[face];
        }
        EXPECT_EQ(neighbours(before), known);
        FaceList left;
        for (const auto& [place, face] : there) left.push_back(all[place]);
        ASSERT_EQ(neighbours(mesh), neighbours(meshOf(vertices, left)));
        EXPECT_EQ(mesh.faceCount(), int32_t(left.size()));
    }
}

TEST(HalfEdgeMesh, FansOfAVertexPart) {
    // Two squares that meet in a corner, beside a closed one round 4.
    Mesh mesh = meshOf(9, grid(2));
    EXPECT_EQ(mesh.fans(4).size(), 1u);
    mesh.removeFace(1);
    // Squares 0 and 3 are left and touch only in vertex 4, so no shared edge links the faces round
    // it.
    mesh.removeFace(2);
    const auto fans = mesh.fans(4);
    ASSERT_EQ(fans.size(), 2u);
    // The fan gets a new vertex that carries the same data, and the other fan stays with 4.
    const int32_t v = mesh.splitFan(fans[1]);
    EXPECT_EQ(mesh.vertex(v), 4);
    EXPECT_EQ(mesh.fans(4).size(), 1u);
    EXPECT_EQ(mesh.fans(v).size(), 1u);
    EXPECT_EQ(mesh.fans(0).size(), 1u);
    // Vertex 2 belonged to square 1 alone and has no faces since that was removed.
    EXPECT_THAT(mesh.fans(2), IsEmpty());
    mesh.removeVertex(2);
    // 9 at the start, one more by the split and one less by the removal.
    EXPECT_EQ(mesh.vertexCount(), 9);
    // Maps old numbers to new ones: 3 moves down to 2, where the removed vertex was.
    EXPECT_EQ(mesh.compact().vertices[3], 2);
}

TEST(HalfEdgeMesh, VerticesBetweenTwoFacesDissolve) {
    // Two pentagons with the edges 1-2 and 2-3 in common.
    Mesh mesh = meshOf(8, {{0, 1, 2, 3, 4}, {3, 2, 1, 5, 6}});
    // Vertex 1 has a third edge, to 0 or 5 besides 2, and vertex 0 lies in one face only. Only 2
    // has just two edges between two faces.
    EXPECT_FALSE(mesh.dissolveVertex(1));
    EXPECT_FALSE(mesh.dissolveVertex(0));
    EXPECT_TRUE(mesh.dissolveVertex(2));
    EXPECT_EQ(neighbours(mesh), neighbours(meshOf(8, {{0, 1, 3, 4}, {3, 1, 5, 6}})));
    // Two faces with four sides each.
    EXPECT_EQ(mesh.edgeCount(), 8);
    Mesh triangles = meshOf(4, {{0, 1, 2}, {2, 1, 3}, {0, 2, 3}});
    // Three faces meet here, so taking the vertex out would not leave a single edge between two.
    EXPECT_FALSE(triangles.dissolveVertex(2));
}

TEST(HalfEdgeMesh, CopiesShareWhatTheyDontChange) {
    const int32_t n = 100;
    const Mesh before = meshOf((n + 1) * (n + 1), grid(n));
    Mesh after = before;
    EXPECT_EQ(after.bytesBeside(before), 0u);
    after.editVertex(5000) = -1;
    after.editEdge(77) = 3;
    // Far less than the 10201 vertices and 10000 faces would take, so edits copy only what lies
    // near them.
    EXPECT_LT(after.bytesBeside(before), 5000u);
    EXPECT_EQ(before.vertex(5000), 5000);
    const int32_t added = after.addVertex(9);
    std::vector<int32_t> vertices, edges, faces;
    // Makes a callback that notes numbers in the list, which is held by reference and has to
    // outlive it.
    const auto into = [](std::vector<int32_t>& list) { return [&](int32_t i) { list.push_back(i); }; };
    before.eachDifference(after, into(vertices), into(edges), into(faces));
    // A vertex that only the later mesh has counts as a difference, just like one whose data was
    // changed.
    EXPECT_THAT(vertices, ElementsAre(5000, added));
    EXPECT_THAT(edges, ElementsAre(77));
    EXPECT_THAT(faces, IsEmpty());
}

}  // namespace
