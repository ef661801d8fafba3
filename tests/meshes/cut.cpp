/*
 * Cuts meshes along lines and checks that the pieces are right in number, area and soundness. The
 * lines mostly come from meeting the mesh with a large flat sheet, and some are written by hand to
 * be short, broken or close to a corner. A cut gives a new mesh with a piece number for each
 * triangle, from which single pieces are taken out and measured or cut again. Lines refer to
 * triangles of the mesh that they were found on, so they have to be found anew after each cut.
 */
#include "meshes/cut.h"

#include <gtest/gtest.h>

#include <random>

#include "bodies.h"
#include "meshes/meeting.h"

namespace {

using qxGeom::CompactMesh;
using qxGeom::MeshCut;
using qxGeom::MeshLine;
using qxLinear::AffineMatrix;
using qxLinear::Point;

// Keeps only the first half of each point pair, the place on `mesh`, since the cut needs triangles
// and weights of the mesh that it divides. Meshes that don't meet give no lines.
std::vector<MeshLine> linesOn(const CompactMesh& mesh, const CompactMesh& other,
                              const AffineMatrix& place = {}) {
    const qx::BoxTree first = meshOctree(mesh), second = meshOctree(other);
    std::vector<MeshLine> lines;
    for (const qxGeom::MeshChain& chain : qxGeom::meetMeshes({mesh, first}, {other, second}, place, 0)) {
        MeshLine& line = lines.emplace_back();
        for (const auto& point : chain.points) line.push_back(point.first);
    }
    return lines;
}
// Takes out each piece by removing the triangles of the others. The areas are sorted, so that
// tests don't depend on how pieces are numbered.
std::vector<double> areasOf(const MeshCut& cut) {
    std::vector<double> areas;
    for (int32_t piece = 0; piece < cut.pieceCount; ++piece) {
        std::vector<char> isRemoved;
        for (const int32_t each : cut.pieces) isRemoved.push_back(each != piece);
        areas.push_back(areaOf(meshWithout(cut.mesh, isRemoved)));
    }
    std::ranges::sort(areas);
    return areas;
}

TEST(MeshCuts, RandomBodiesFallIntoTheirPieces) {
    std::mt19937 random(5);
    std::uniform_real_distribution<double> any(-1, 1);
    const CompactMesh plane =
        sheetMesh(1, 1, [](double x, double y) { return Point(60 * x - 30, 60 * y - 30, 0); });
    for (int round = 0; round < 200; ++round) {
        // Planes through a ball and through a box on a lattice, also along its sides.
        const bool isLattice = round % 2 == 0;
        const CompactMesh mesh =
            isLattice ? boxMesh(1 + round % 7, {-4, -4, -4}, {4, 4, 4}) : ballMesh(12, 5);
        AffineMatrix place;
        if (isLattice) {
            // Shifts of -2 to 2 and turns of 0, 45 or 90 degrees let the plane run exactly along
            // edges and through vertices of the box. With 4 squares a side the lattice lines lie
            // at -4, -2, 0, 2 and 4, so a shift of 2 without a turn hits one.
            place.translate(0, 0, round % 5 - 2.0);
            place.rotateX(std::numbers::pi / 4 * (round % 3));
        } else {
            // The plane stays within the root of 3 from the middle of a ball with radius 5, so it
            // always cuts, and two pieces can be expected in every round.
            place.translate(any(random), any(random), any(random));
            place.rotateX(3 * any(random)), place.rotateY(3 * any(random));
        }
        const std::vector<MeshLine> lines = linesOn(mesh, plane, place);
        const MeshCut cut = meshCut(mesh, qxGeom::MeshPlaces(mesh), lines, 1e-4);
        SCOPED_TRACE(round);
        EXPECT_EQ(cut.pieceCount, 2);
        EXPECT_EQ(cut.gaps, 0);
        EXPECT_NEAR(areaOf(cut.mesh), areaOf(mesh), 1e-4 * areaOf(mesh));
        // No open side but those of the cut.
        EXPECT_EQ(meshBoundaries(cut.mesh).size(), 2u);
        EXPECT_TRUE(meshCheckManifold(cut.mesh) && meshCheckOriented(cut.mesh));
    }
}

TEST(MeshCuts, OneAfterTheOtherLeaveSoundMeshes) {
    // Far from the origin floats are coarse, and lines pass the narrow triangles of those before.
    std::mt19937 random(3);
    std::uniform_real_distribution<double> any(-1, 1);
    const auto anyWay = [&] { return qxLinear::Vector(any(random), any(random), any(random)); };
    for (int round = 0; round < 200; ++round) {
        // Sizes of 20, 200 and 2000. Floats near 1e5 are 1/128 apart, much coarser than the 1e-4
        // that is passed to the cut.
        const double far = std::array{1e3, 1e4, 1e5}[round % 3], size = far / 50;
        const Point middle(far, far * any(random), far * any(random));
        CompactMesh mesh = round % 2
                               ? ballMesh(7 + round % 11, size / 2, middle)
                               : boxMesh(3 + round % 7, middle + qxLinear::Vector(-size, -size, -size) / 2,
                                         middle + qxLinear::Vector(size, size, size) / 2);
        for (int cuts = 0; cuts < 4; ++cuts) {
            const qxLinear::Normal across(anyWay());
            const Point through = middle + anyWay() * (size / 5);
            // Two directions at right angles to `across` and to each other, which span the plane.
            const qxLinear::Vector u = cross(across, qxLinear::Vector(0.6, 0.8, 0)), v = cross(across, u);
            const CompactMesh plane = sheetMesh(1, 1, [&](double x, double y) {
                // Much wider than the body, so that the border of the sheet doesn't normally end a
                // line inside it.
                return through + (u * (x - 0.5) + v * (y - 0.5)) * (20 * size);
            });
            const MeshCut cut = meshCut(mesh, qxGeom::MeshPlaces(mesh), linesOn(mesh, plane), 1e-4, 0.02);
            SCOPED_TRACE(testing::Message() << round << ", " << cuts);
            EXPECT_TRUE(meshCheckGoodTriangles(cut.mesh));
            const CompactMesh joined = meshJoined(cut.mesh, qxGeom::MeshPlaces(cut.mesh));
            // Stops the test at once, since the next cut would build on a broken mesh.
            ASSERT_TRUE(meshCheckManifold(cut.mesh) && meshCheckManifold(joined));
            // The number of pieces isn't checked here: after the first cut only a part of the body
            // is left, and a later plane may miss it.
            EXPECT_NEAR(areaOf(cut.mesh) / areaOf(mesh), 1, 1e-3);
            std::vector<char> isRemoved;
            // Goes on with the piece of the first triangle, which is never empty. Its narrow
            // triangles along the cut are what the next line has to pass.
            for (const int32_t piece : cut.pieces) isRemoved.push_back(piece != cut.pieces[0]);
            mesh = meshWithout(cut.mesh, isRemoved);
        }
    }
}

TEST(MeshCuts, LinesThatCrossMakeFourPieces) {
    const CompactMesh ball = ballMesh(30, 5);
    const CompactMesh plane =
        sheetMesh(1, 1, [](double x, double y) { return Point(60 * x - 30, 60 * y - 30, 0); });
    std::vector<MeshLine> lines = linesOn(ball, plane);
    // Both planes contain the x axis, so their lines cross at two opposite points of the ball.
    for (const double turn : {0.6, std::numbers::pi / 2}) {
        AffineMatrix place;
        place.rotateX(turn);
        std::vector<MeshLine> all = lines;
        for (MeshLine& line : linesOn(ball, plane, place)) all.push_back(std::move(line));
        const MeshCut cut = meshCut(ball, qxGeom::MeshPlaces(ball), all, 1e-4);
        const std::vector<double> areas = areasOf(cut);
        ASSERT_EQ(areas.size(), 4u);
        // Between two planes at an angle t lies an area of 2 * r * r * t, which is 50 * t for a
        // radius of 5. A turn of 0.6 gives two pieces near 30 and two near 127; together they make
        // up the ball's 314.
        EXPECT_NEAR(areas[0], 50 * turn, 0.5);
        EXPECT_NEAR(areas[3], 50 * (std::numbers::pi - turn), 0.5);
    }
}

TEST(MeshCuts, VerticesStoredTwiceKeepTheirLooks) {
    // A strip whose halves have texture coordinates of their own, cut lengthwise.
    CompactMesh mesh = sheetMesh(4, 2, [](double x, double y) { return Point(4 * x, 2 * y, 0); });
    for (const qxGeom::Float3& each : mesh.vertices) mesh.uvs.push_back({each[0] / 4, each[1] / 2});
    for (qxGeom::Triangle& t : mesh.triangles) {
        // The x of the triangle's middle tells the half it belongs to, as corners on the seam at x
        // = 2 belong to both.
        double middle = 0;
        for (const int32_t corner : t) middle += mesh.vertices[corner][0] / 3;
        if (middle < 2) continue;
        for (int32_t& corner : t) {
            if (mesh.vertices[corner][0] != 2) continue;
            mesh.vertices.push_back(qxGeom::Float3(mesh.vertices[corner]));
            // The copy gets 0.75 where the left half has 2 / 4 = 0.5. The old number is still
            // needed for the second coordinate, so `corner` changes last.
            mesh.uvs.push_back({0.75F, mesh.uvs[corner][1]});
            corner = int32_t(mesh.vertices.size()) - 1;
        }
    }
    const CompactMesh wall =
        sheetMesh(1, 1, [](double x, double y) { return Point(20 * x - 10, 1.3, 20 * y - 10); });
    const MeshCut cut = meshCut(mesh, qxGeom::MeshPlaces(mesh), linesOn(mesh, wall), 1e-4);
    ASSERT_TRUE(meshIsSound(cut.mesh));
    EXPECT_EQ(cut.pieceCount, 2);
    int atSeam[2] = {};
    for (size_t i = 0; i < cut.mesh.vertices.size(); ++i) {
        const auto [x, y, z] = cut.mesh.vertices[i];
        if (std::abs(y - 1.3) > 1e-5) continue;
        // The cut runs at y = 1.3 on a strip 2 wide, so the coordinate between the rows must be
        // 1.3 / 2 = 0.65.
        EXPECT_NEAR(cut.mesh.uvs[i][1], 0.65, 1e-6);
        // Tells the looks apart at the seam, 0.5 on the left and 0.75 on the right. Each is needed
        // once on either side of the cut, hence two of both.
        if (x == 2) ++atSeam[cut.mesh.uvs[i][0] > 0.6];
    }
    EXPECT_EQ(atSeam[0], 2);
    EXPECT_EQ(atSeam[1], 2);
}

TEST(MeshCuts, PiecesAreSelectedAndLetGo) {
    CompactMesh two = boxMesh(2, {0, 0, 0}, {1, 1, 1});
    const size_t first = two.triangles.size();
    meshAppend(two, boxMesh(3, {5, 0, 0}, {6, 1, 1}));
    const qxGeom::MeshPlaces places(two);
    std::vector<char> isSelected;
    // Triangle 3 lies in the first box, which has 6 * 4 * 2 = 48 triangles. The selection starts
    // out empty and has to be filled by the call.
    meshTogglePiece(two, places, 3, isSelected);
    EXPECT_EQ(std::ranges::count(isSelected, 1), ptrdiff_t(first));
    meshTogglePiece(two, places, int32_t(first) + 5, isSelected);
    EXPECT_EQ(std::ranges::count(isSelected, 1), ptrdiff_t(two.triangles.size()));
    // Any triangle of a piece toggles all of it, so 0 lets go what 3 selected.
    meshTogglePiece(two, places, 0, isSelected);
    // -1 is no triangle and changes nothing, which leaves the 6 * 9 * 2 = 108 of the second box.
    meshTogglePiece(two, places, -1, isSelected);
    EXPECT_EQ(std::ranges::count(isSelected, 1), ptrdiff_t(two.triangles.size() - first));
}

TEST(MeshCuts, CloseWhereTheyPartNothing) {
    const CompactMesh ball = ballMesh(20, 5);
    const CompactMesh plane =
        sheetMesh(1, 1, [](double x, double y) { return Point(60 * x - 30, 60 * y - 30, 0); });
    std::vector<MeshLine> lines = linesOn(ball, plane);
    // Half of a line round the ball ends inside the surface and parts nothing, so the slit must
    // not stay open.
    MeshLine half(lines[0].begin(), lines[0].begin() + lines[0].size() / 2);
    const MeshCut slit = meshCut(ball, qxGeom::MeshPlaces(ball), {&half, 1}, 1e-4);
    EXPECT_EQ(slit.pieceCount, 1);
    EXPECT_TRUE(meshBoundaries(slit.mesh).empty());
    // Twice nearly the same
    AffineMatrix beside;
    // The second line lies 0.005 from the first, less than the 0.01 passed to the cut. The strip
    // between them must not become a third piece or leave rings of its own.
    beside.translate(0, 0, 0.005);
    for (MeshLine& line : linesOn(ball, plane, beside)) lines.push_back(std::move(line));
    const MeshCut cut = meshCut(ball, qxGeom::MeshPlaces(ball), lines, 1e-4, 0.01);
    EXPECT_EQ(cut.pieceCount, 2);
    EXPECT_EQ(meshBoundaries(cut.mesh).size(), 2u);
}

/// As thin pipes are made of.
TEST(MeshCuts, BeginNextToNeedles) {
    for (const float width : {0.005F, 0.01F, 0.02F})
        for (const float lean : {0.01F, 0.0255F, 0.1F, 0.3F})
            for (const double beside : {0.0002, 0.0004, 0.0008, 0.002}) {
                CompactMesh mesh;
                // The first triangle is a needle, 40 long and only `width` high. It shares its
                // long side with the large triangle below, where the line begins.
                mesh.vertices = {{lean * width, width, 0}, {0, 0, 0}, {40, 0, 0}, {20, -30, 0}};
                mesh.triangles = {{0, 1, 2}, {2, 1, 3}};
                const auto placeAt = [](double x, double y) {
                    qxGeom::MeshCoordinate place;
                    place.triangle = 1;
                    // The weights follow the corners of triangle 1 in their order (40, 0), (0, 0),
                    // (20, -30). For (20, -15) `low` is 0.5 and `right` is (20 - 10) / 40 = 0.25,
                    // which leaves 0.25 for the origin.
                    const double low = -y / 30, right = (x - 20 * low) / 40;
                    place.weights[0] = right, place.weights[1] = 1 - right - low, place.weights[2] = low;
                    place.point[0] = x, place.point[1] = y, place.point[2] = 0;
                    return place;
                };
                // Starts on the side shared with the needle, close to the corner at 40 but farther
                // from it than the 1e-4 passed to the cut, and ends on the outer side through (10,
                // -15).
                const MeshLine line = {placeAt(40 - beside, 0), placeAt(20, -15), placeAt(10, -15)};
                const MeshCut cut = meshCut(mesh, qxGeom::MeshPlaces(mesh), {&line, 1}, 1e-4);
                ASSERT_TRUE(meshIsSound(cut.mesh)) << width << ' ' << lean << ' ' << beside;
                // 40 * 30 / 2 = 600 for the large triangle and 40 * width / 2 for the needle.
                EXPECT_NEAR(areaOf(cut.mesh), 600 + 20 * width, 1e-3)
                    << width << ' ' << lean << ' ' << beside;
            }
}

TEST(MeshCuts, TakesBadLines) {
    const CompactMesh ball = ballMesh(6, 5);
    EXPECT_EQ(meshCut(ball, qxGeom::MeshPlaces(ball), {}, 1e-4).pieceCount, 1);
    qxGeom::MeshCoordinate far, here;
    // The ball has 6 * 36 * 2 = 432 triangles, so this number is out of range while 3 and 200
    // exist.
    far.triangle = 100'000;
    here.triangle = 3;
    for (int k = 0; k < 3; ++k)
        here.weights[k] = 1 / 3., here.point[k] = ball.vertices[ball.triangles[3][0]][k];
    qxGeom::MeshCoordinate there = here;
    there.triangle = 200;
    for (int k = 0; k < 3; ++k) there.point[k] = ball.vertices[ball.triangles[200][0]][k];
    // No point, a single point, and places out of range between good ones. Without those, the
    // third line leaps from triangle 3 to triangle 200, which don't touch; the leap is counted as
    // a gap and cuts nothing.
    const std::vector<MeshLine> lines = {{}, {here}, {far, here, far, there}};
    const MeshCut cut = meshCut(ball, qxGeom::MeshPlaces(ball), lines, 1e-4);
    EXPECT_EQ(cut.gaps, 1);
    EXPECT_EQ(cut.pieceCount, 1);
}

}  // namespace
