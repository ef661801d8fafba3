// Bodies with known volumes become triangles, in memory and in STL files.
#include <sys/resource.h>

#include <cmath>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <functional>
#include <locale>
#include <map>
#include <numbers>

#include "../../modelling/cages.h"
#include "../../nurbs/bodies.h"
#include "../surfaces.h"
#include "base/linear/points.h"
#include "base/os/files.h"
#include "base/progress.h"
#include "bodies/subdiv.h"
#include "files/stl/reader.h"
#include "files/stl/records.h"
#include "files/stl/writer.h"
#include "geometry/meshes/meshes.h"
#include "geometry/meshes/tessellation.h"
#include "meshes/places.h"
#include "meshes/polyset.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/edits.h"
#include "scene/look/render_info.h"
#include "scene/places/instance.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "tessellation/tessellation.h"
#include "universe/universe.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoLayer.h"
#include "vorel/VoMeasure.h"
#include "vorel/VoMesh.h"
#include "vorel/VoMeshExt.h"
#include "vorel/VoMeshNode.h"
#include "vorel/VoRender.h"
#include "vorel/VoShader.h"
#include "vorel/VoStatusHandler.h"
#include "vorel/VoStlExt.h"
#include "vorel/VoSurfTessExt.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoSurfaceTessellator.h"
#include "vorel/VoTesselate.h"
#include "vorel/VoTesselateExt.h"
#include "vorel/VoTessellation.h"
#include "vorel/VoTexture.h"
#include "vorel/VoUniverse.h"

namespace {

using qxGeom::CompactMesh;
using std::numbers::pi;

// Sums the tetrahedra between the origin and the triangles, with their signs: a body that is
// inside out counts as negative, and a cavity is taken from the body around it. The mesh must be
// closed, or the result depends on where the origin is.
double volume(const CompactMesh& mesh) {
    double sum = 0;
    for (const qxGeom::Triangle& t : mesh.triangles) {
        const auto &a = mesh.vertices[t[0]], &b = mesh.vertices[t[1]], &c = mesh.vertices[t[2]];
        for (int k = 0; k < 3; ++k) {
            const int l = (k + 1) % 3, m = (k + 2) % 3;
            sum += a[k] * (double(b[l]) * c[m] - double(b[m]) * c[l]);
        }
    }
    return sum / 6;
}

// Half the length of the cross product for each triangle. This has no sign, so unlike volume() it
// says nothing of orientation, and it takes open meshes as well.
double area(const CompactMesh& mesh) {
    double sum = 0;
    for (const qxGeom::Triangle& t : mesh.triangles) {
        const auto corner = [&](int i) {
            const qxGeom::Float3& p = mesh.vertices[t[i]];
            return qxLinear::Point(p[0], p[1], p[2]);
        };
        sum += cross(corner(1) - corner(0), corner(2) - corner(0)).length() / 2;
    }
    return sum;
}

class Tessellation : public surface_tests::Surfaces {
 protected:
    Tessellation() { VoUniverse::initialize(); }
    ~Tessellation() override { std::filesystem::remove(path); }

    static std::unique_ptr<VoSurfaceNode> sphere(double radius) {
        const double centre[] = {0, 0, 0};
        VoSurface surface;
        surface.createSphere(centre, radius);
        auto node = std::make_unique<VoSurfaceNode>();
        EXPECT_EQ(node->create(&surface), kSuccess);
        return node;
    }
    /// 10 by 10 by 2, with three holes.
    static Dag_node* drilledPlate() {
        const auto top = face_tests::makePlane(6),
                   bottom = face_tests::makeSheet(6, 10, [](double, double) { return -2.0; });
        auto shell = face_tests::makeSlab(*top, *bottom, 2, {{2, 2, 1}, {5, 2.5, 0.5}, {8, 7, 1.5}});
        Dag_node* node = DAG_new_shell_node(shell.release(), "plate");
        DAG_insert_beside(VO_getWorld(), node);
        return node;
    }
    // Ten by ten by two is 200, less three cylinders of height 2 with the radii 1, 0.5 and 1.5,
    // whose squares are 1, 0.25 and 2.25. That is 200 - 7π, about 178.01.
    static constexpr double kPlate = 200 - 2 * pi * (1 + 0.25 + 2.25);

    // Text goes through the program's own reader, while binary files are taken apart here record
    // by record, so that their size and normals can be checked on the way.
    CompactMesh readBack(bool text) const {
        CompactMesh mesh;
        if (text) {
            std::ifstream stream(path);
            Dag_node* node = stlReadAscii(stream);
            if (!node) return mesh;
            mesh = DAG_get_mesh(node)->mesh;
            DAG_delete_node(node);
            return mesh;
        }
        std::FILE* file = std::fopen(path.c_str(), "rb");
        STLheader header;
        EXPECT_TRUE(header.readBinary(file));
        // A header of 80 bytes and a count of 4 come first, then 50 bytes for each triangle. Ten
        // triangles make 584 bytes, so a record too few or too many is noticed.
        EXPECT_EQ(std::filesystem::file_size(path), 84 + 50ull * header.numRecords());
        STLrecord record;
        while (record.readBinary(file)) {
            const auto first = static_cast<int32_t>(mesh.vertices.size());
            for (const auto& v : record.vertices) mesh.vertices.push_back({v[0], v[1], v[2]});
            mesh.triangles.push_back({first, first + 1, first + 2});
            const auto normal = meshTriNormal(mesh, mesh.triangles.size() - 1);
            for (int k = 0; k < 3; ++k) EXPECT_NEAR(record.normal[k], normal[k], 1e-3);
        }
        std::fclose(file);
        // Records share no corners, so in a mesh fresh from the file no triangle has a neighbour.
        // Merging the corners joins them; without it the tests for open boundaries would fail on
        // closed bodies.
        meshCompact(mesh);
        return mesh;
    }

    const std::string path = qxOS::CreateTemporaryFileName();
};

TEST_F(Tessellation, StlFilesHoldClosedBodies) {
    const std::unique_ptr<VoSurfaceNode> ball = sphere(10);
    const std::unique_ptr<VoDagNode> plate(VoFriend::constructDagNode(drilledPlate()));
    ball->setTranslation(100, 0, 0);
    plate->setRotation(20, 30, 40);
    VoDagNode::VoCopyOptions mirror;
    // The instance is mirrored in x and doubled in y, so it counts as two plates, and would be
    // inside out if its triangles kept their order. With the plate itself that is 3 * kPlate, and
    // with the ball about 4722.8.
    mirror.setInstanceCopy(true);
    mirror.setScale(-1, 2, 1);
    mirror.setTranslation(0, 0, 100);
    const std::unique_ptr<VoDagNode> mirrored(plate->copyObject(&mirror));

    const double tolerance = 0.01, ballVolume = 4 / 3.0 * pi * 1000, expected = ballVolume + 3 * kPlate;
    for (const bool text : {false, true}) {
        SCOPED_TRACE(text ? "text" : "binary");
        ASSERT_EQ(VoStlExt::store(path.c_str(), nullptr, tolerance, text), kSuccess);
        const CompactMesh mesh = readBack(text);
        EXPECT_TRUE(meshCheckGoodTriangles(mesh));
        EXPECT_TRUE(meshCheckManifold(mesh));
        EXPECT_TRUE(meshCheckOriented(mesh));
        EXPECT_TRUE(meshBoundaries(mesh).empty());
        // A surface that is off by the tolerance changes the volume by roughly tolerance times
        // area. The ball has 4π * 100, about 1257, and the plates are taken as three times 300,
        // which allows about 21.6.
        EXPECT_NEAR(volume(mesh), expected, tolerance * (4 * pi * 100 + 3 * 300));
    }
}

TEST_F(Tessellation, SubdivisionBodiesAreClosedInStlFiles) {
    // Eight corners with three faces each; the second one stands mirrored beside it.
    const auto cage = cages::box(10, 20, 30);
    VoGroupNode mirror;
    ASSERT_EQ(mirror.create(), kSuccess);
    for (const bool isMirrored : {false, true}) {
        qxDMD::Subdiv* body = qxDMD::createSubdiv(cage);
        ASSERT_TRUE(body);
        DAG_insert_below(isMirrored ? VoFriend::getDagNode(&mirror) : VO_getWorld(), body->dagNode());
    }
    mirror.setScale(-1, 1, 1);
    for (const bool text : {false, true}) {
        ASSERT_EQ(VoStlExt::store(path.c_str(), nullptr, 0.01, text), kSuccess);
        const CompactMesh mesh = readBack(text);
        EXPECT_TRUE(meshBoundaries(mesh).empty() && meshCheckOriented(mesh) && meshCheckManifold(mesh));
        // Both bodies have the same size. Were the mirrored one inside out, its volume would
        // cancel that of the first and the sum would be near zero.
        EXPECT_GT(volume(mesh), 1000) << "the mirror image has its outer side outside, too";
    }
}

TEST_F(Tessellation, OuterSidesStayOutsideInMirroredGroups) {
    const double centre[] = {0, 0, 0}, axis[] = {0, 0, 1}, start[] = {1, 0, 0};
    VoSurface surface;
    ASSERT_EQ(surface.createTorus(centre, axis, 3, 1, start, 0, 2 * pi, 0, 2 * pi), kSuccess);
    VoSurfaceNode ring;
    ASSERT_EQ(ring.create(&surface), kSuccess);
    VoGroupNode mirror, large;
    for (VoGroupNode* group : {&mirror, &large}) ASSERT_EQ(group->create(), kSuccess);
    mirror.setScale(-1, 1, 1);
    large.setScale(2, 2, 2);
    large.setRotation(20, 30, 40);
    ASSERT_EQ(large.addChildNode(&ring), kSuccess);
    ASSERT_EQ(mirror.addChildNode(&large), kSuccess);

    // With the radii 3 and 1 the ring has the volume 6π² and the area 12π². The large group
    // doubles lengths, so the area grows by 4 and the volume by 8; the mirror and the rotation
    // change neither.
    const double tolerance = 0.01, expectedArea = 4 * 12 * pi * pi;
    for (const bool text : {false, true}) {
        ASSERT_EQ(VoStlExt::store(path.c_str(), nullptr, tolerance, text), kSuccess);
        const CompactMesh mesh = readBack(text);
        EXPECT_TRUE(meshBoundaries(mesh).empty() && meshCheckOriented(mesh));
        EXPECT_NEAR(volume(mesh), 8 * 6 * pi * pi, tolerance * expectedArea);
        EXPECT_NEAR(area(mesh), expectedArea, 0.005 * expectedArea);
    }
}

TEST_F(Tessellation, BodiesFaceOutwardsInStlFiles) {
    const std::unique_ptr<VoSurfaceNode> ball = sphere(10), hollow = sphere(5), beside = sphere(5);
    beside->setTranslation(9, 9, 9);  // in the ball's box
    for (const auto& each : {ball.get(), hollow.get(), beside.get()})
        ASSERT_EQ(each->setSurfaceOrientation(true), kSuccess);
    ASSERT_EQ(VoStlExt::store(path.c_str(), nullptr, 0.01), kSuccess);
    // The ball at (9, 9, 9) is about 15.6 away from the middle, more than 10 + 5, so it is a body
    // of its own and adds 125. The one that shares the large ball's centre lies wholly inside and
    // takes 125 away.
    const double expected = 4 / 3.0 * pi * (1000 - 125 + 125);
    EXPECT_NEAR(volume(readBack(false)), expected, 0.01 * expected) << "what lies in a body is a cavity";

    for (const auto& each : {ball.get(), hollow.get(), beside.get()}) each->deleteObject();
    const float corners[] = {0, 0, 0, 6, 0, 0, 0, 6, 0, 0, 0, 6};
    // Seen from outside these run clockwise: 0, 1, 2 has its normal along +z, towards the fourth
    // corner. Stored as they are they would give -36; the positive 6 * 6 * 6 / 6 = 36 shows that
    // they were reversed.
    const int inwards[] = {0, 1, 2, 0, 3, 1, 1, 3, 2, 0, 2, 3};
    std::vector<float> apart;  // each side has corners of its own, as shading needs them
    std::vector<int> inOrder;
    for (const int corner : inwards) {
        apart.insert(apart.end(), corners + 3 * corner, corners + 3 * corner + 3);
        inOrder.push_back(int(inOrder.size()));
    }
    // In the hard form no two triangles share an index, as 12 corners serve four triangles, so the
    // body is closed only by where its corners lie. Both forms must come out the same.
    for (const bool isHard : {false, true}) {
        VoMesh mesh;
        ASSERT_EQ(
            isHard ? mesh.create(12, apart.data(), 4, inOrder.data()) : mesh.create(4, corners, 4, inwards),
            kSuccess);
        ASSERT_EQ(VoStlExt::store(path.c_str()), kSuccess);
        EXPECT_NEAR(volume(readBack(false)), 36, 1e-4) << isHard;
        mesh.deleteObject();
    }
}

/// Nothing but their user tells which side of an open one is the outer one.
TEST_F(Tessellation, OpenMeshesShowTheSideThatUsersSeeInStlFiles) {
    const float corners[] = {0, 0, 0, 1, 0, 0, 0, 1, 0};
    const int32_t triangle[] = {0, 1, 2};
    for (const bool isPolyset : {false, true}) {
        MO_Mesh* const mesh = MO_meshCreateFromArrays(3, corners, 1, triangle);
        Dag_node* const node = isPolyset ? DAG_new_polyset(MO_meshToPolyset(mesh)) : DAG_new_mesh(mesh);
        DAG_insert_beside(VO_getWorld(), node);
        for (const bool isTurned : {false, true})
            for (const double side : {1., -1.}) {
                DAG_set_surface_orientation(node, isTurned);
                DAG_transform_set(node, {.scale = {side, 1, 1}});
                ASSERT_EQ(VoStlExt::store(path.c_str()), kSuccess);
                // The orientation flag alone decides. A scale of -1 in x mirrors the triangle and
                // would turn its normal around if the corners were stored as they come, so their
                // order has to be reversed for the result to stay the same.
                EXPECT_EQ(meshTriNormal(readBack(false), 0)[2], isTurned ? -1 : 1) << isPolyset << side;
            }
        DAG_delete_node(node);
        // A mesh node takes the mesh over, and it goes with the node. The polyset was made from
        // the mesh as something separate, so in that case the mesh is still the test's to free.
        if (isPolyset) MO_meshFree(mesh);
    }
}

/// Opposite walls show the same way, as people draw them.
TEST_F(Tessellation, LooseWallsAreOneBodyInStlFiles) {
    const double size[] = {4, 6, 10};
    std::vector<Dag_node*> walls;
    for (const int axis : {0, 1, 2})
        for (const bool atEnd : {false, true}) {
            double corners[3][3] = {};
            for (double* corner : corners) corner[axis] = atEnd ? size[axis] : 0;
            // The other two corners go along the axes that follow the wall's own in cyclic order.
            // For axis 2 these are x and y, which gives (0, 0), (4, 0) and (0, 6), at z = 0 or z =
            // 10. Both walls of a pair have the same order and so the same normal.
            for (const int k : {1, 2}) corners[k][(axis + k) % 3] = size[(axis + k) % 3];
            walls.push_back(DAG_new_surface_node(zq_srf_pln(corners[0], corners[1], corners[2])));
            DAG_insert_beside(VO_getWorld(), walls.back());
        }
    ASSERT_EQ(VoStlExt::store(path.c_str()), kSuccess);
    const CompactMesh body = readBack(false);
    EXPECT_TRUE(meshBoundaries(body).empty() && meshCheckOriented(body) && meshCheckManifold(body));
    EXPECT_NEAR(volume(body), 240, 1e-3);

    // The wall made last is the one at the end of axis 2, the lid at z = 10 with 4 * 6 = 24. Of
    // the 248 of the whole box 224 remain.
    DAG_delete_node(walls.back());
    ASSERT_EQ(VoStlExt::store(path.c_str()), kSuccess);
    EXPECT_NEAR(area(readBack(false)), 2 * (24 + 40 + 60) - 24, 1e-3) << "an open box is there all the same";

    // The lid in pieces, with a splinter between them as trims and offsets leave it.
    const double ends[] = {0, 3, 3.0004, 4};
    for (const int piece : {0, 1, 2}) {
        const double corners[][3] = {{ends[piece], 0, 10}, {ends[piece + 1], 0, 10}, {ends[piece], 6, 10}};
        DAG_insert_beside(VO_getWorld(),
                          DAG_new_surface_node(zq_srf_pln(corners[0], corners[1], corners[2])));
    }
    ASSERT_EQ(VoStlExt::store(path.c_str()), kSuccess);
    const CompactMesh closed = readBack(false);
    EXPECT_TRUE(meshBoundaries(closed).empty() && meshCheckOriented(closed) && meshCheckManifold(closed));
}

/// Their outlines alone are in the scene.
TEST_F(Tessellation, FlatFacesAreInStlFiles) {
    // The first outline makes the node and later ones are added to it, so one call gives one face
    // together with its holes.
    const auto add = [](const std::vector<std::vector<std::array<double, 3>>>& outlines) {
        Dag_node* node = nullptr;
        for (const auto& corners : outlines) {
            zq_spline* line =
                zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, int(corners.size()), 0, ZQ_FORM_CLOSED, 1);
            // A closed curve can have more control points than corners, as it repeats its first
            // ones at the end; the modulo wraps round to them.
            for (int i = 0; i < line->cvCount(); ++i)
                std::copy_n(corners[i % corners.size()].data(), 3, line->cv(i));
            if (node)
                DAG_add_zq_spline(node, line);
            else
                DAG_insert_beside(VO_getWorld(), node = DAG_new_face_node(line));
        }
        return node;
    };
    // With a window, and an island in it.
    Dag_node* const sheet = add({{{0, 0, 0}, {10, 0, 0}, {10, 8, 0}, {0, 8, 0}},
                                 {{2, 2, 0}, {6, 2, 0}, {6, 6, 0}, {2, 6, 0}},
                                 {{3, 3, 0}, {4, 3, 0}, {4, 4, 0}, {3, 4, 0}}});
    ASSERT_EQ(VoStlExt::store(path.c_str()), kSuccess);
    // The sheet has 80, the window takes 16 away, and the island puts 1 back, so outlines add or
    // subtract by how deep they are nested.
    EXPECT_NEAR(area(readBack(false)), 80 - 16 + 1, 1e-3);
    DAG_delete_node(sheet);

    const int sides[][4] = {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4},
                            {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}};
    for (const auto& side : sides) {
        std::vector<std::array<double, 3>> corners;
        // The bits of a corner's number choose its place: bit 0 for x, bit 1 for y and bit 2 for
        // z. Corner 5 is 101 in binary and so lies at (10, 0, 6).
        for (const int i : side) corners.push_back({10. * (i & 1), 8. * (i >> 1 & 1), 6. * (i >> 2)});
        add({corners});
    }
    ASSERT_EQ(VoStlExt::store(path.c_str()), kSuccess);
    const CompactMesh box = readBack(false);
    EXPECT_TRUE(meshBoundaries(box).empty() && meshCheckOriented(box) && meshCheckManifold(box));
    EXPECT_NEAR(volume(box), 480, 1e-3);
}

TEST_F(Tessellation, NodesAreInStlFilesWhereverTheyAppear) {
    const std::unique_ptr<VoSurfaceNode> ball = sphere(1);
    ball->setTranslation(0, 5, 0);
    VoGroupNode group;
    ASSERT_EQ(group.create(), kSuccess);
    ASSERT_EQ(group.addChildNode(ball.get()), kSuccess);
    const auto ballsBelow = [&](const VoDagNode& node) {
        EXPECT_EQ(VoStlExt::store(path.c_str(), &node), kSuccess);
        // Balls are counted by volume. Flat triangles lose a little of the round shape, so the
        // ratio is rounded; a copy that was inside out would be subtracted and show up as a lower
        // count.
        return std::lround(volume(readBack(false)) / (4 / 3.0 * pi));
    };
    VoDagNode::VoCopyOptions options;
    options.setInstanceCopy(true);
    options.setTranslation(5, 0, 0);
    const std::unique_ptr<VoDagNode> instance(group.copyObject(&options));
    EXPECT_EQ(ballsBelow(*ball), 2);
    EXPECT_EQ(ballsBelow(group), 1);
    VoLayer layer;
    ASSERT_EQ(layer.create("half"), kSuccess);
    ball->setLayer(&layer);
    // The ball appears in the group and in its instance, while the group by itself holds one. The
    // symmetric layer adds a mirror image to each of them, so 2 becomes 4 and 1 becomes 2.
    layer.setSymmetric(true);
    EXPECT_EQ(ballsBelow(*ball), 4);
    EXPECT_EQ(ballsBelow(group), 2);
    for (VoDagNode* each : {static_cast<VoDagNode*>(&group), instance.get()})
        each->setDisplayMode(kDisplayInvisible, true);
    EXPECT_GE(ballsBelow(*ball), 1) << "it was asked for by name";
}

TEST_F(Tessellation, SurfacesThatMeetLeaveNoSlitsInStlFiles) {
    using Place = std::function<qxLinear::Point(double, double)>;
    const auto add = [](const Place& at) {
        auto sheet = face_tests::makePlane(6, 1);
        for (int j = 0; j < 6; ++j)
            for (int i = 0; i < 6; ++i)
                std::copy_n(at(sheet->cv(i, j)[0], sheet->cv(i, j)[1]).data(), 3, sheet->cv(i, j));
        DAG_insert_beside(VO_getWorld(), DAG_new_surface_node(sheet.release()));
    };
    const auto bend = [](double x) { return 4 * x * (1 - x); };
    add([&](double x, double y) { return qxLinear::Point(10 * x, 10 * y, bend(x)); });
    // This one bends more, and shows the other side.
    add([&](double x, double y) { return qxLinear::Point(10 * x, -10 * y, bend(x) - 9 * y * y * x); });
    ASSERT_EQ(VoStlExt::store(path.c_str()), kSuccess);
    const CompactMesh panels = readBack(false);
    EXPECT_EQ(meshBoundaries(panels).size(), 1u);
    EXPECT_TRUE(meshCheckOriented(panels) && meshCheckManifold(panels));

    // A band that was turned once has no side to show: its parts are there, each for itself.
    const double before = area(panels);
    for (const int third : {0, 1, 2})
        add([&](double x, double y) {
            // round goes once through the circle over the three parts, while the direction across
            // the band turns by only half of it. At the end that is half a turn: the edge at y = 0
            // meets the one at y = 1, and no side can be followed all the way round.
            const double round = 2 * pi * (third + x) / 3, out = 30 + 4 * (y - 0.5) * std::cos(round / 2);
            return qxLinear::Point(out * std::cos(round), out * std::sin(round),
                                   4 * (y - 0.5) * std::sin(round / 2));
        });
    ASSERT_EQ(VoStlExt::store(path.c_str()), kSuccess);
    EXPECT_GT(area(readBack(false)), before + 4 * 120);
}

/// Of a plate that is cut in two, one half is the floor of a box.
TEST_F(Tessellation, RegionsBesideABodyStayInStlFiles) {
    const double low[] = {0, 0, 0}, high[] = {10, 10, 0}, up[] = {0, 0, 1};
    const std::unique_ptr<VoSurface> plate(VoSurfaceExt::createPlane(low, up, low, high));
    VoSurfaceNode node;
    ASSERT_EQ(node.create(plate.get()), kSuccess);
    for (const double x : {4., 6.}) {
        const double from[] = {x, -1, 0}, to[] = {x, 11, 0};
        VoCurve line;
        VoCurveNode drawn;
        ASSERT_EQ(line.createLine(from, to), kSuccess);
        ASSERT_EQ(drawn.create(&line), kSuccess);
        ASSERT_EQ(plate->project(&drawn, up), kSuccess);
    }
    const double middle[] = {5, 5, 0};
    double u, v;
    VoMeasure::minDist(plate.get(), middle, &u, &v, nullptr);
    // The point (5, 5) picks the strip between the two lines, which is trimmed away. One surface
    // is left with two regions, x from 0 to 4 and from 6 to 10.
    ASSERT_EQ(plate->trim(1, &u, &v, false), kSuccess);

    const double walls[][3][3] = {{{0, 0, 3}, {4, 0, 3}, {0, 10, 3}},
                                  {{0, 0, 0}, {4, 0, 0}, {0, 0, 3}},
                                  {{0, 10, 0}, {4, 10, 0}, {0, 10, 3}},
                                  {{0, 0, 0}, {0, 10, 0}, {0, 0, 3}},
                                  {{4, 0, 0}, {4, 10, 0}, {4, 0, 3}}};
    for (const auto& corners : walls)
        DAG_insert_beside(VO_getWorld(),
                          DAG_new_surface_node(zq_srf_pln(corners[0], corners[1], corners[2])));
    ASSERT_EQ(VoStlExt::store(path.c_str()), kSuccess);
    const CompactMesh all = readBack(false);
    EXPECT_NEAR(volume(all), 120, 1e-3);
    // The box is 4 by 10 by 3: 40 for floor and lid each, 12 for each end and 30 for each side,
    // 164 together. The loose half adds its own 40, which makes 204.
    EXPECT_NEAR(area(all), 2 * (40 + 12 + 30) + 40, 1e-3) << "the other half is there, too";
}

/// A sheet folded to a right angle along its middle, which is flat again at the lower end.
TEST_F(Tessellation, EdgesInsideASurfaceAreShadedAsEdges) {
    const double knots[] = {0, 1, 2}, across[] = {0, 1};
    // At y = 0 the three points lie in one line. The other end goes through (0, 4, 0), (4, 4, 0)
    // and (4, 4, 4) and turns by 90 degrees in the middle, so the fold runs along x = 4, z = 0.
    const double points[][4] = {{0, 0, 0, 1}, {0, 4, 0, 1}, {4, 0, 0, 1},
                                {4, 4, 0, 1}, {8, 0, 0, 1}, {4, 4, 4, 1}};
    VoSurface sheet;
    ASSERT_EQ(sheet.create(1, 1, kOpen, kOpen, 3, 2, knots, across, 3, 2, points), kSuccess);
    const qxTess::Mesh made =
        qxTess::tessellate(VoFriend::getSurfacePtr(&sheet), VODTessParams{.tolerance = 0.01});
    const qxGeom::CompactMesh& mesh = made.mesh;
    ASSERT_FALSE(mesh.triangles.empty());
    for (size_t i = 0; i < mesh.triangles.size(); ++i)
        for (const int32_t corner : mesh.triangles[i]) {
            double cosine = 0;
            for (int k = 0; k < 3; ++k) cosine += mesh.normals[corner][k] * meshTriNormal(mesh, i)[k];
            // A normal averaged over the right angle would be 45 degrees off, a cosine of 0.707,
            // and fail. The 0.9 allows about 25 degrees.
            EXPECT_GT(cosine, 0.9) << "of corner " << corner;
        }
    std::map<qxGeom::Float3, int> copies;
    for (const qxGeom::Float3& vertex : mesh.vertices) ++copies[vertex];
    // The right angle needs one vertex for either side of the fold, as each has its own normal.
    // The map compares places exactly, so these two points must come out without a rounding error.
    EXPECT_EQ((copies[{4, 4, 0}]), 2);
    EXPECT_EQ((copies[{4, 0, 0}]), 1) << "it is smooth there";
    // The two sides of the fold may use different vertices in the same place, so indices alone
    // would not show that their triangles meet. across[i][k] is for the edge from corner k to the
    // next one, and negative where no neighbour is found.
    const qxGeom::MeshPlaces places(mesh);
    const auto isOnFold = [&](int32_t corner) {
        return mesh.vertices[corner][0] == 4 && mesh.vertices[corner][2] == 0;
    };
    for (size_t i = 0; i < mesh.triangles.size(); ++i)
        for (int k = 0; k < 3; ++k)
            if (isOnFold(mesh.triangles[i][k]) && isOnFold(mesh.triangles[i][(k + 1) % 3])) {
                EXPECT_GE(places.across[i][k], 0) << "neighbours are found over the edge";
            }
    sheet.deleteObject();
}

TEST_F(Tessellation, OpenEdgesOfABodyAreFound) {
    const auto sheet = face_tests::makePlane(6);
    const double side = sheet->u.end();
    auto face =
        face_tests::makeFace(sheet.get(), {face_tests::makeLoop({{0, 0}, {side, 0}, {side, side}, {0, side}}),
                                           face_tests::makeCircle(side / 2, side / 2, side / 5)});
    Dag_node* node = DAG_new_shell_node(zq_sh_face(face.release()), "sheet");
    DAG_insert_beside(VO_getWorld(), node);
    const std::unique_ptr<VoDagNode> wrapper(VoFriend::constructDagNode(node));
    wrapper->setTranslation(0, 0, 7);
    qxDMA::StlShellExport open{DagNodeInstance(node)}, closed{DagNodeInstance(drilledPlate())};
    ASSERT_TRUE(open.prepare(0.01));
    // The outline and the round hole are the two open edges, with one point for either. Points
    // come in world coordinates, hence the 7 of the translation.
    ASSERT_EQ(open.boundaryPoints().size(), 2u);
    for (const qxGeom::Float3& point : open.boundaryPoints()) EXPECT_EQ(point[2], 7);
    ASSERT_TRUE(closed.prepare(0.01));
    EXPECT_TRUE(closed.boundaryPoints().empty());
}

TEST_F(Tessellation, OneBadFaceMaySpoilAShell) {
    Dag_node* node = drilledPlate();
    const std::unique_ptr<VoDagNode> plate(VoFriend::constructDagNode(node));
    // One control point that is not a number spoils the first face and leaves the others as they
    // were. By default the rest of the shell is still returned; with the strict setting the call
    // fails and the pointer stays null.
    static_cast<zq_shell*>(DAG_get_spline_surface(node)->geometry)->first->surface->cv(2, 2)[2] = NAN;
    for (const bool strict : {false, true}) {
        VoTesselateExt::setVODTessParamsDefaultTessFailOnAny(strict);
        VoDagNode* made = nullptr;
        EXPECT_EQ(VoTesselate::chordHeightDeviation(made, plate.get(), 0.01), strict ? kFailure : kSuccess);
        EXPECT_EQ(made == nullptr, strict);
        delete made;
    }
    // The setting holds beyond this test, so it goes back to the lenient value. The store below
    // fails even so.
    VoTesselateExt::setVODTessParamsDefaultTessFailOnAny(false);
    EXPECT_EQ(VoStlExt::store(path.c_str(), plate.get()), kFailure) << "a body with a hole is no body";
}

TEST_F(Tessellation, AFailedStoreKeepsTheFileBefore) {
    // The temporary stream is closed at the end of this statement, so the six bytes are written
    // before the first store begins.
    std::ofstream(path) << "before";
    const std::unique_ptr<VoSurfaceNode> ball = sphere(1);
    EXPECT_EQ(VoStlExt::store(path.c_str(), nullptr, 0.01, false, 1, [](int) { return 1; }), kFailure);
    EXPECT_EQ(VoStlExt::store("/no/such/folder/file"), kFailure);
    EXPECT_EQ(VoStlExt::store(path.c_str(), nullptr, 0), kInvalidArgument);
    ball->setDisplayMode(kDisplayInvisible, true);
    EXPECT_EQ(VoStlExt::store(path.c_str()), kFailure) << "nothing to be seen";
    EXPECT_EQ(std::filesystem::file_size(path), 6u);
}

TEST_F(Tessellation, AFullDiskKeepsTheFileBefore) {
    namespace fs = std::filesystem;
    const fs::path folder = path + "-folder";
    fs::create_directory(folder);
    std::ofstream(folder / "ball.stl") << "before";
    const std::unique_ptr<VoSurfaceNode> ball = sphere(1);
    rlimit limit;
    ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &limit), 0);
    // Only the soft limit is lowered, since a process without privileges could not raise the hard
    // one again. In 1000 bytes there is room for 84 + 18 * 50 = 984, so a binary ball of more than
    // 18 triangles does not fit.
    const rlimit little{1000, limit.rlim_max};
    // By default this signal ends the process when a write goes beyond the limit. Ignored, it lets
    // the write fail with an error that the store can report. Both signal and limit hold for the
    // whole process and are put back afterwards.
    const auto before = std::signal(SIGXFSZ, SIG_IGN);
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &little), 0);
    for (const bool text : {false, true})
        EXPECT_EQ(VoStlExt::store((folder / "ball.stl").c_str(), nullptr, 0.01, text), kFailure);
    setrlimit(RLIMIT_FSIZE, &limit);
    std::signal(SIGXFSZ, before);
    EXPECT_EQ(fs::file_size(folder / "ball.stl"), 6u);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 1) << "nothing is left behind";
    fs::remove_all(folder);
}

TEST_F(Tessellation, AStoreGoesWhereALinkLeads) {
    namespace fs = std::filesystem;
    const std::unique_ptr<VoSurfaceNode> ball = sphere(1);
    const std::string link = path + "-link";
    fs::create_symlink(path, link);
    // Under the common umask of 022 a newly made file has no group write, so this bit tells
    // whether the rights of the file were kept.
    fs::permissions(path, fs::perms::owner_read | fs::perms::owner_write | fs::perms::group_write);
    EXPECT_EQ(VoStlExt::store(link.c_str()), kSuccess);
    EXPECT_TRUE(fs::is_symlink(link));
    EXPECT_GT(fs::file_size(path), 84u);
    EXPECT_NE(fs::status(path).permissions() & fs::perms::group_write, fs::perms::none) << "stays as it was";
    fs::remove(link);
}

TEST_F(Tessellation, TolerancesAreThoseOfTheWorld) {
    const std::unique_ptr<VoSurfaceNode> ball = sphere(10);
    ball->setScale(0.1, 0.1, 0.1);
    const std::unique_ptr<VoSurface> surface(ball->surface());
    VoSurfaceTessellator tessellator;
    tessellator.params().setTolerance(0.01);
    EXPECT_EQ(tessellator.add(surface.get()), kSuccess);
    EXPECT_EQ(tessellator.add(surface.get()), kSuccess);
    EXPECT_EQ(tessellator.add(nullptr), kInvalidWrapper);
    EXPECT_EQ(tessellator.getTessellation(surface.get()), nullptr);
    tessellator.tessellate();
    const VoTessellation* coarse = tessellator.getTessellation(surface.get());
    ASSERT_NE(coarse, nullptr);
    const int count = coarse->getNumTriangles();
    for (int i = 0; i < coarse->getNumVertices(); ++i) {
        const auto& p = coarse->getVertices()[i];
        const auto& n = coarse->getNormals()[i];
        // Vertices come in the surface's own coordinates, where the radius is 10 whatever the
        // scale of the node. With a normal of length 1 the product is 10 if it points outwards and
        // -10 if inwards.
        EXPECT_NEAR(p.x * n.x + p.y * n.y + p.z * n.z, 10, 1e-4) << "outward";
    }
    ball->setScale(1, 1, 1);
    tessellator.tessellate();
    // The ball is now ten times larger in the world, at the same tolerance. For a given chord
    // height the number of triangles on a ball grows about as its radius does, so some ten times
    // as many are to be expected, and five leaves room.
    EXPECT_GT(tessellator.getTessellation(surface.get())->getNumTriangles(), 5 * count);
}

TEST_F(Tessellation, ASurfaceWithoutAreaHasNoTriangles) {
    const double knots[] = {0, 1}, points[4][4] = {{0, 0, 0, 1}, {0, 0, 0, 1}, {0, 0, 0, 1}, {0, 0, 0, 1}};
    VoSurface surface;
    ASSERT_EQ(surface.create(1, 1, kOpen, kOpen, 2, 2, knots, knots, 2, 2, points), kSuccess);
    VoSurfaceNode node;
    node.create(&surface);
    VoSurfaceTessellator tessellator;
    ASSERT_EQ(tessellator.add(&surface), kSuccess);
    tessellator.tessellate();
    EXPECT_EQ(tessellator.getTessellation(&surface), nullptr);
}

TEST_F(Tessellation, NodesBecomePolygonsWhereTheyStand) {
    const std::unique_ptr<VoSurfaceNode> ball = sphere(10);
    ball->setTranslation(50, 0, 0);
    // The pointer goes to the call by reference, to be filled there. x starts at 0, so a null
    // result fails the comparison with 50, too. The new node must have the ball's translation as
    // its own.
    const auto make = [&](auto call) {
        VoDagNode* made = nullptr;
        EXPECT_EQ(call(made), kSuccess);
        double x = 0, y, z;
        if (made) made->translation(x, y, z);
        EXPECT_EQ(x, 50);
        return std::unique_ptr<VoDagNode>(made);
    };
    const auto trianglesOf = [](const std::unique_ptr<VoDagNode>& node) {
        const Dag_node* record = VoFriend::recordOf<Dag_node>(node.get());
        return DAG_get_polyset(record) ? DAG_get_polyset(record)->numPolygons()
                                       : static_cast<int>(DAG_get_mesh(record)->mesh.triangles.size());
    };
    const auto uniform =
        make([&](VoDagNode*& out) { return VoTesselate::uniform(out, ball.get(), kTriangles, 8, 8); });
    const auto finer =
        make([&](VoDagNode*& out) { return VoTesselate::uniform(out, ball.get(), kTriangles, 16, 16); });
    EXPECT_GT(trianglesOf(finer), trianglesOf(uniform));
    const auto few =
        make([&](VoDagNode*& out) { return VoTesselate::number(out, ball.get(), kTriangles, 500, 0, 0); });
    EXPECT_LE(trianglesOf(few), 500);
    EXPECT_GT(trianglesOf(few), 100);
    make([&](VoDagNode*& out) { return VoTesselate::adaptive(out, ball.get(), kTriangles, 4, 32, 0.9); });
    const auto exact =
        make([&](VoDagNode*& out) { return VoTesselate::chordHeightDeviationFast(out, ball.get(), 0.01); });
    EXPECT_NEAR(volume(DAG_get_mesh(VoFriend::recordOf<Dag_node>(exact.get()))->mesh), 4 / 3.0 * pi * 1000,
                13);

    VoDagNode* none = nullptr;
    // The calls run while the table is filled, and the error numbers are only shown when a status
    // is wrong, not compared. The 100000 by 100000 steps would make 10 to the power of 10 quads,
    // more than an int can count, and 1.0000001 is just above 1.
    const struct {
        VoStatusCode status;
        int error;
    } refused[] = {{VoTesselate::uniform(none, nullptr, kTriangles, 8, 8), 50000},
                   {VoTesselate::uniform(none, ball.get(), kTriangles, 0, 8), 50001},
                   {VoTesselate::uniform(none, ball.get(), kTriangles, 100000, 100000), 50001},
                   {VoTesselate::chordHeightDeviation(none, ball.get(), 0), 3},
                   {VoTesselate::adaptive(none, ball.get(), kTriangles, 4, 32, 1.0000001), 50003},
                   {VoTesselate::number(none, ball.get(), kTriangles, 500, -1, 0), 50005}};
    for (const auto& [status, error] : refused) EXPECT_EQ(status, kInvalidArgument) << error;
    EXPECT_EQ(VoTesselate::chordHeightDeviation(none, ball.get(), 1e-9), kFailure)
        << "rather none than a coarser one";
}

TEST_F(Tessellation, OfRenderersHasTheHeightsOfShaders) {
    const std::unique_ptr<VoSurfaceNode> ball = sphere(1);
    VoShader shader;
    ASSERT_EQ(shader.create(), kSuccess);
    VoTexture* made = nullptr;
    ASSERT_EQ(shader.addTexture("displacement", "sFractal", &made), kSuccess);
    const std::unique_ptr<VoTexture> map(made);
    const std::unique_ptr<VoSurface> surface(ball->surface());
    ASSERT_EQ(surface->assignShader(&shader), kSuccess);
    const auto highest = [&] {
        VoDagNode* polygons = nullptr;
        EXPECT_EQ(VoTesselate::rendererSettings(polygons, ball.get(), kQuads), kSuccess);
        const std::unique_ptr<VoDagNode> owned(polygons);
        const CompactMesh mesh = DAG_get_polyset(VoFriend::recordOf<Dag_node>(polygons))->toMesh();
        double most = 0;
        // Finds how far the highest vertex rises above the radius 1. As the search starts at 0,
        // dents below the ball do not count.
        for (const auto& v : mesh.vertices) most = std::max(most, std::hypot(v[0], v[1], v[2]) - 1.0);
        return most;
    };
    EXPECT_GT(highest(), 0.05);
    // With textures off the same call gives a smooth ball, so the heights before came from the
    // displacement map. The setting is global and is turned on again for what follows.
    VoRender::Misc::setTextures(false);
    EXPECT_LT(highest(), 1e-6);
    VoRender::Misc::setTextures(true);
}

TEST_F(Tessellation, EachDirectionHasItsOwnSteps) {
    const double low[] = {0, 0, 0}, up[] = {0, 0, 1}, high[] = {1, 1, 0};
    const std::unique_ptr<VoSurface> plane(VoSurfaceExt::createPlane(low, up, low, high));
    VoSurfaceNode node;
    ASSERT_EQ(node.create(plane.get()), kSuccess);
    VoDagNode* made = nullptr;
    ASSERT_EQ(VoTesselate::uniform(made, &node, kTriangles, 3, 5), kSuccess);
    const std::unique_ptr<VoDagNode> polygons(made);
    // Steps of 3 and 5 make 15 quads, and two triangles of each make 30.
    EXPECT_EQ(DAG_get_polyset(VoFriend::recordOf<Dag_node>(made))->numPolygons(), 2 * 3 * 5);
}

TEST_F(Tessellation, ManySurfacesBecomeOneMesh) {
    const std::unique_ptr<VoSurfaceNode> a = sphere(10), b = sphere(10);
    b->setTranslation(50, 0, 0);
    const VoSurfaceNode* nodes[] = {a.get(), b.get()};
    VoMeshNode* made = nullptr;
    int failed = -1;
    ASSERT_EQ(VoTesselateExt::createMeshFromExistingTessellation(made, failed, 2, nodes), kSuccess);
    const std::unique_ptr<VoMeshNode> mesh(made);
    EXPECT_EQ(failed, 0);
    EXPECT_NEAR(volume(DAG_get_mesh(VoFriend::recordOf<Dag_node>(made))->mesh), 8 / 3.0 * pi * 1000, 30);
}

TEST_F(Tessellation, ArraysOfOneSurface) {
    const std::unique_ptr<VoSurfaceNode> ball = sphere(10);
    const std::unique_ptr<VoSurface> surface(ball->surface());
    int vertexCount, triangleCount, *triangles;
    float *vertices, *normals, *uvs, range[4];
    ASSERT_EQ(VoSurfTessExt::tessellate(surface.get(), 0.1, 8, &vertexCount, &vertices, &normals, &uvs, range,
                                        &triangleCount, &triangles),
              kSuccess);
    EXPECT_GT(triangleCount, 100);
    EXPECT_NEAR(std::hypot(vertices[0], vertices[1], vertices[2]), 10, 1e-5);
    EXPECT_LT(range[0], range[2]);
    // The call above makes the four arrays and leaves them to its caller, who gives them back
    // together.
    VoSurfTessExt::freeArrays(vertices, normals, uvs, triangles);
}

TEST_F(Tessellation, TheUserCanStopIt) {
    const auto plane = face_tests::makePlane(6);
    const std::vector<qxTess::Request> requests(200, {plane.get(), {}});
    qxUtil::Progress progress;
    EXPECT_NE(qxTess::tessellate(requests, &progress).back(), nullptr);
    EXPECT_NEAR(progress.fraction(), 1, 1e-9);
    // A progress that was cancelled stays so: a new run with it gives null for the requests
    // instead of meshes.
    progress.cancel();
    for (const auto& mesh : qxTess::tessellate(requests, &progress)) EXPECT_EQ(mesh, nullptr);
}

TEST_F(Tessellation, TextThatIsNoSolidIsRefused) {
    // These are no text at all, solids without a facet, a facet that breaks off in the middle, and
    // a coordinate that is not a number.
    for (const char* text :
         {"", "SOLID x\nendsolid\n", "solid x\nendsolid\n", "solid x\n facet normal 0 0 1 outer",
          "solid x\nfacet normal 0 0 1 outer loop vertex 0 0 z"}) {
        std::istringstream stream(text);
        EXPECT_EQ(stlReadAscii(stream), nullptr) << text;
    }
    std::istringstream stream(
        "solid C:\\parts\\door\nfacet normal 0 0 1\nouter loop\nvertex 0 0 0\nvertex 1.5 0 0\nvertex 0 1 0\n"
        "endloop\nendfacet\nendsolid\n");
    // With a comma as the decimal sign, reading 1.5 through the stream's own locale would stop at
    // the point and give 1. The locale owns the facet made with new below and deletes it.
    struct Comma : std::numpunct<char> {
        char do_decimal_point() const override { return ','; }
    };
    stream.imbue(std::locale(std::locale::classic(), new Comma));  // as programs may have it everywhere
    Dag_node* node = stlReadAscii(stream, StlUnits::Inch);
    ASSERT_NE(node, nullptr);
    // Of a name that is a path only the part behind the last backslash is kept. An inch has 2.54
    // centimetres, so the 1.5 in the text becomes 3.81.
    EXPECT_EQ(node->name, "door");
    EXPECT_FLOAT_EQ(DAG_get_mesh(node)->mesh.vertices[1][0], 1.5f * 2.54f);
    DAG_delete_node(node);
}

TEST(StlRecords, ColoursAreStoredBothWays) {
    const float orange[] = {1, 0.5f, 0, 1};
    STLrecord record;
    record.setColor(orange, STLrecord::ColorFormat::RedFirst);
    // Each colour has five bits: red is 31, green 0.5 * 31 cut down to 15, and blue 0. With red in
    // the lowest bits that is 31 + 15 * 32 = 0x01FF. The other way red begins at bit 10 and bit 15
    // is set: 32768 + 31 * 1024 + 15 * 32 = 0xFDE0.
    EXPECT_EQ(record.attribute, 0x01FF);
    record.setColor(orange, STLrecord::ColorFormat::BlueFirst);
    EXPECT_EQ(record.attribute, 0xFDE0);
    const std::string longName(75, 'x');
    const STLheader header(longName.c_str(), 12, orange);
    // The name of 75 letters is cut to 70, as the last ten of the 80 bytes are needed: COLOR=
    // stands in 70 to 75 and the four parts of the colour in 76 to 79, beginning with red as 255.
    EXPECT_EQ(std::string(header.text() + 68, 8), "xxCOLOR=");
    EXPECT_EQ(static_cast<unsigned char>(header.text()[76]), 255);
}

TEST(StlRecords, TextKeepsEveryDigit) {
    STLrecord record;
    // Numbers that lose something when too few digits are written: 123456792 needs all nine of its
    // own, and 1/3 has no end. The smallest normal float and the largest one test the ends of the
    // range.
    const float numbers[] = {10000.123f,       -0.1f, 1e-7f,         123456792, 1 / 3.0f,
                             -1.17549435e-38f, 0,     3.4028235e38f, 16.5f};
    // The copy starts at the first vertex and runs on through the other two, as the three rows of
    // three floats lie one after the other.
    std::copy_n(numbers, 9, record.vertices[0]);
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::tmpfile(), std::fclose);
    ASSERT_TRUE(record.writeAscii(file.get()));
    std::rewind(file.get());
    float x, y, z;
    ASSERT_EQ(std::fscanf(file.get(), " facet normal %f %f %f outer loop", &x, &y, &z), 3);
    for (const auto& vertex : record.vertices) {
        ASSERT_EQ(std::fscanf(file.get(), " vertex %f %f %f", &x, &y, &z), 3);
        EXPECT_EQ(vertex[0], x);
        EXPECT_EQ(vertex[1], y);
        EXPECT_EQ(vertex[2], z);
    }
}

}  // namespace
