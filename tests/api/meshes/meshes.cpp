/*
 * Checks polysets and meshes as programs reach them through wrappers, mostly on a unit cube that
 * is built from two constant tables. Conversions, deletions and edits are made through one wrapper
 * and often read back through another, or from the records beneath, so that the data and the
 * validity of wrappers are tested together. Where undo is tested, the steps stand in named groups
 * on one shared undo manager, which the fixture clears after a test. Other tests hand over indices
 * out of range and numbers that are not finite, and expect them to be refused.
 */
#include <climits>
#include <cmath>
#include <memory>
#include <vector>

#include "../wrappers.h"
#include "api/core/friend.h"
#include "base/undo.h"
#include "commands/meshes/cut_mesh.h"
#include "geometry/meshes/meshes.h"
#include "meshes/polyset.h"
#include "scene/node.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoIterator.h"
#include "vorel/VoMesh.h"
#include "vorel/VoMeshNode.h"
#include "vorel/VoPolygon.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoPolysetExt.h"
#include "vorel/VoPolysetNode.h"
#include "vorel/VoPolysetVertex.h"
#include "vorel/VoTM.h"
#include "vorel/VoVertexDataList.h"

namespace {

class Meshes : public Wrappers {
 protected:
    // The destructor of a derived class runs before that of its base, so the undo steps, which can
    // bring deleted objects back, are gone before Wrappers is destroyed.
    ~Meshes() override { qxUndo::getInstalledManager()->clear(); }
};

// Corners 0 to 3 go round the bottom at z = 0, and 4 to 7 go round the top in the same order, so
// corner k + 4 stands over corner k.
constexpr float kCorners[] = {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0, 0, 0, 1, 1, 0, 1, 1, 1, 1, 0, 1, 1};
/// Each begins with the number of its corners.
constexpr int kSides[] = {4, 0, 3, 2, 1, 4, 4, 5, 6, 7, 4, 0, 1, 5, 4,
                          4, 1, 2, 6, 5, 4, 2, 3, 7, 6, 4, 3, 0, 4, 7};

std::unique_ptr<VoPolyset> cube() {
    VoPolyset* made = nullptr;
    EXPECT_EQ(VoPolysetExt::create(made, false, 8, kCorners, nullptr, nullptr, 6, kSides,
                                   VoPolysetExt::kCounterClockwise),
              kSuccess);
    return std::unique_ptr<VoPolyset>(made);
}

// Adds up the signed volumes of the tetrahedra between the origin and the triangles, each a triple
// product divided by six. The sum is a volume only for a closed mesh, and positive where triangles
// run counterclockwise seen from outside. Factors are widened to double before they are
// multiplied, which keeps digits that float would lose.
double volume(const VoMesh& mesh) {
    double sum = 0;
    for (int i = 0; i < mesh.numberOfTriangles(); ++i) {
        const float* p[3];
        for (int k = 0; k < 3; ++k) p[k] = mesh.vertices() + 3 * mesh.triangles()[3 * i + k];
        for (int k = 0; k < 3; ++k) {
            const int l = (k + 1) % 3, m = (k + 2) % 3;
            sum += p[0][k] * (double(p[1][l]) * p[2][m] - double(p[1][m]) * p[2][l]);
        }
    }
    return sum / 6;
}

TEST_F(Meshes, PolygonsBecomeAMeshAndBack) {
    const std::unique_ptr<VoPolyset> polyset = cube();
    const std::unique_ptr<VoPolysetNode> node(polyset->polysetNode());
    node->setTranslation(10, 0, 0);
    const std::unique_ptr<VoPolysetVertex> vertex(polyset->vertex(1));
    double world[24];
    polyset->verticesWorldPosition(world);
    EXPECT_EQ(world[3], 11);

    qxUndo::getInstalledManager()->openGroup("convert");
    const std::unique_ptr<VoMeshNode> meshNode(node->convertToMesh());
    qxUndo::getInstalledManager()->closeGroup();
    ASSERT_NE(meshNode, nullptr);
    // The conversion ends the polyset and its vertex as objects; the wrappers remain and can only
    // tell that they are no longer valid. Six sides of four corners make the 12 triangles below.
    EXPECT_FALSE(VoIsValid(polyset.get()) || VoIsValid(vertex.get()));
    const std::unique_ptr<VoMesh> mesh(meshNode->mesh());
    EXPECT_EQ(mesh->numberOfTriangles(), 12);
    EXPECT_NEAR(volume(*mesh), 1, 1e-6);
    // Three sides meet in corner 0, facing along -x, -y and -z. Their mean, brought to length 1,
    // has -1/√3, about -0.577, in each direction.
    EXPECT_NEAR(mesh->normals()[0], -1 / std::sqrt(3.0), 1e-6);

    const std::unique_ptr<VoPolysetNode> copy(meshNode->copyAsPolyset());
    const std::unique_ptr<VoPolyset> copied(copy->polyset());
    // Unaffected positions leave the node's transform out, so an 11 here shows that the
    // translation was written into the copied points themselves.
    copied->verticesUnaffectedPosition(world);
    EXPECT_EQ(world[3], 11) << "where the mesh is in the world";
    EXPECT_EQ(copied->numberOfPolygons(), 12);

    ASSERT_TRUE(qxUndo::getInstalledManager()->undo());
    const std::unique_ptr<VoPolyset> again(node->polyset());
    ASSERT_NE(again, nullptr);
    EXPECT_EQ(again->numberOfPolygons(), 6);
}

TEST_F(Meshes, BoxesFollowTheirShape) {
    const std::unique_ptr<VoPolysetNode> made(cube()->polysetNode());
    const std::unique_ptr<VoMeshNode> node(made->convertToMesh());
    const std::unique_ptr<VoMesh> mesh(node->mesh());
    // box has the low corner in 0 to 2 and the high one in 3 to 5. The mesh is doubled after each
    // look, so the widths found are 1, 2 and 4.
    double box[6], twice[4][4] = {{2, 0, 0, 0}, {0, 2, 0, 0}, {0, 0, 2, 0}, {0, 0, 0, 1}};
    for (const double size : {1, 2, 4}) {
        EXPECT_EQ(VoDagNodeExt::getBoundingBox(node.get(), box), kSuccess);
        EXPECT_EQ(box[3] - box[0], size);
        mesh->transform(twice);
    }
}

TEST_F(Meshes, MakingAndDeletingCanBeUndone) {
    qxUndo::Manager& undo = *qxUndo::getInstalledManager();
    // What happens between openGroup and closeGroup is taken back by one undo(). The first undo
    // below brings the polyset back with the colour of its vertex, the second takes back its
    // making.
    undo.openGroup("make");
    const std::unique_ptr<VoPolyset> polyset = cube();
    const std::unique_ptr<VoPolysetNode> node(polyset->polysetNode());
    const std::unique_ptr<VoPolysetVertex> vertex(polyset->vertex(5));
    EXPECT_EQ(vertex->setColor(1, 0.5, 0, 1), kSuccess);
    undo.closeGroup();
    undo.openGroup("delete");
    polyset->deleteObject();
    undo.closeGroup();
    EXPECT_FALSE(VoIsValid(vertex.get()) || VoIsValid(node.get()));

    ASSERT_TRUE(undo.undo());
    const std::unique_ptr<VoDagNode> back(VoFriend::constructDagNode(VO_getWorld()->next));
    ASSERT_TRUE(back && back->asPolysetNodePtr());
    const std::unique_ptr<VoPolyset> again(back->asPolysetNodePtr()->polyset());
    EXPECT_EQ(again->numberOfPolygons(), 6);
    double r, g, b, a;
    EXPECT_EQ(std::unique_ptr<VoPolysetVertex>(again->vertex(5))->color(r, g, b, a), kSuccess);
    EXPECT_EQ(g, 0.5);
    ASSERT_TRUE(undo.undo());
    EXPECT_FALSE(VoIsValid(again.get()));
    EXPECT_EQ(VO_getWorld()->next, nullptr);
}

TEST_F(Meshes, LargeOnesCanStayTriangles) {
    VoPolyset* polyset = nullptr;
    const int triangle[] = {0, 1, 2};
    const auto make = [&](const float* sts) {
        return VoPolysetExt::create(polyset, true, 8, kCorners, nullptr, sts, 1, triangle,
                                    VoPolysetExt::kClockwise);
    };
    setenv("VOREL_LARGE_MESH", "", 1);
    EXPECT_EQ(make(nullptr), kSuccess);
    // Success with a null wrapper: the triangle was left a mesh, so there is no polyset to return.
    // The mesh is found in the node after the world instead.
    EXPECT_EQ(polyset, nullptr);
    const MO_Mesh* mesh = DAG_get_mesh(VO_getWorld()->next);
    ASSERT_NE(mesh, nullptr);
    EXPECT_EQ(mesh->mesh.normals[0][2], -1) << "clockwise seen from above";
    EXPECT_EQ(make(kCorners), kSuccess) << "texture coordinates need a polyset";
    EXPECT_NE(polyset, nullptr);
    delete polyset;
    unsetenv("VOREL_LARGE_MESH");
}

/// The middle of the cube is at 0.5, 0.5, 0.5.
struct FacesOutward : VoIterator {
    int func(VoObject* object) override {
        const VoPolygon& polygon = *object->asPolygonPtr();
        double xyz[12], n[3];
        EXPECT_EQ(polygon.normal(n[0], n[1], n[2]), kSuccess);
        EXPECT_EQ(polygon.verticesUnaffectedPosition(xyz), kSuccess);
        double distance = 0;
        // One corner will do, as the side lies in one plane. For the bottom it is (0, 0, 0), and
        // (0 - 0.5) * -1 = 0.5. A normal that faced inwards would give -0.5.
        for (int k = 0; k < 3; ++k) distance += (xyz[k] - 0.5) * n[k];
        EXPECT_NEAR(distance, 0.5, 1e-12) << "side " << polygon.index();
        ++count;
        return 0;
    }
    int count = 0;
};

TEST_F(Meshes, SidesOfACubeFaceOutward) {
    const std::unique_ptr<VoPolyset> polyset = cube();
    FacesOutward sides;
    int result = -1;
    EXPECT_EQ(polyset->applyIteratorToPolygons(&sides, result), kSuccess);
    EXPECT_EQ(sides.count, 6);
    EXPECT_EQ(result, 0);
}

TEST_F(Meshes, ElementsStayTheSameWhileOthersGo) {
    const std::unique_ptr<VoPolyset> polyset = cube();
    const std::unique_ptr<VoPolysetVertex> first(polyset->vertex(0)), last(polyset->vertex(7));
    const std::unique_ptr<VoPolygon> side(polyset->polygon(4));
    const char bytes[] = "mine";
    EXPECT_EQ(last->setBlindData(3, sizeof bytes, bytes), kSuccess);
    // Polygon 4 has the corners 2, 3, 7, 6, so vertex 7 is at position 2. It doesn't use vertex 0
    // and stays whole when that is deleted; only indices move down, 7 to 6 for the vertex and 4 to
    // 3 for the polygon.
    EXPECT_EQ(side->findVertexIndex(last.get()), 2);

    polyset->deletePolygon(1);
    polyset->deleteVertex(0);
    EXPECT_FALSE(VoIsValid(first.get()));
    EXPECT_EQ(last->index(), 6);
    EXPECT_EQ(side->index(), 3);
    EXPECT_EQ(side->findVertexIndex(last.get()), 2);
    const std::unique_ptr<VoPolysetVertex> again(side->vertex(2));
    EXPECT_TRUE(VoAreEqual(again.get(), last.get()));
    long size = 0;
    const char* data = nullptr;
    EXPECT_EQ(again->blindData(3, size, data), kSuccess);
    // Pointers are compared here, not text: the vertex keeps the address it was given, so the
    // array must live as long as the data is used.
    EXPECT_EQ(data, bytes);

    // Both positions count in the polygon as it is before the call. Of the former corners 2, 3, 7,
    // 6 those at 0 and 2 go, which leaves 3 and 6 and takes vertex 7 out.
    const int corners[] = {0, 2};
    EXPECT_EQ(side->removeVertices(2, corners), kSuccess);
    EXPECT_EQ(side->numberOfVertices(), 2);
    EXPECT_EQ(side->findVertexIndex(last.get()), -1);
    EXPECT_EQ(side->addVertex(6), kSuccess);
    EXPECT_EQ(side->findVertexIndex(last.get()), 2);

    polyset->deleteObject();
    EXPECT_FALSE(VoIsValid(last.get()) || VoIsValid(side.get()));
}

TEST_F(Meshes, VerticesMoveInTheWorld) {
    const std::unique_ptr<VoPolyset> polyset = cube();
    const std::unique_ptr<VoPolysetNode> node(polyset->polysetNode());
    node->setTranslation(10, 0, 0);
    node->setScale(2, 2, 2);
    const std::unique_ptr<VoPolysetVertex> vertex(polyset->vertex(6));
    double x, y, z;
    EXPECT_EQ(vertex->worldPosition(x, y, z), kSuccess);
    EXPECT_EQ(x, 12);
    // Back in the node's own space this is (14 - 10) / 2 = 2 for x and 2 / 2 = 1 for y.
    EXPECT_EQ(vertex->setWorldPosition(14, 2, 2, true), kSuccess);
    EXPECT_EQ(vertex->unaffectedPosition(x, y, z), kSuccess);
    EXPECT_NEAR(x, 2, 1e-12);
    EXPECT_NEAR(y, 1, 1e-12);
}

TEST_F(Meshes, BytesHangOnPolysets) {
    const std::unique_ptr<VoPolyset> polyset = cube();
    const char bytes[] = "mine";
    long size = 0;
    const char* data = nullptr;
    EXPECT_EQ(polyset->blindData(5, size, data), kFailure);
    EXPECT_EQ(polyset->setBlindData(5, sizeof bytes, bytes), kSuccess);
    EXPECT_EQ(polyset->blindData(5, size, data), kSuccess);
    EXPECT_EQ(data, bytes);
    EXPECT_EQ(polyset->removeBlindData(5), kSuccess);
}

TEST_F(Meshes, OnlySoundArraysAreTaken) {
    VoMesh mesh;
    const int beyond[] = {0, 1, 8}, below[] = {0, 1, -1};
    EXPECT_EQ(mesh.create(8, kCorners, 1, beyond), kInvalidArgument);
    EXPECT_EQ(mesh.create(8, kCorners, 1, below), kInvalidArgument);
    VoPolyset* polyset = nullptr;
    EXPECT_EQ(VoPolysetExt::create(polyset, true, 8, kCorners, nullptr, nullptr, 1, beyond,
                                   VoPolysetExt::kClockwise),
              kInvalidArgument);
    EXPECT_EQ(polyset, nullptr);
}

TEST_F(Meshes, OnlyNumbersAreTaken) {
    // The NAN is the fifth number, and so lies within the nine of three normals as well as within
    // the six of three UV pairs.
    const float bad[] = {0, 0, 0, 1, NAN, 0, 1, 1, 0};
    const int corners[] = {0, 1, 2};
    VoMesh mesh, sound;
    EXPECT_EQ(mesh.create(3, bad, 1, corners), kInvalidArgument);
    ASSERT_EQ(sound.create(3, kCorners, 1, corners), kSuccess);
    EXPECT_EQ(sound.setNormals(bad), kInvalidArgument);
    EXPECT_EQ(sound.setUVs(bad), kInvalidArgument);

    const std::unique_ptr<VoPolyset> polyset = cube();
    const std::unique_ptr<VoPolysetVertex> vertex(polyset->vertex(1));
    EXPECT_EQ(vertex->setUnaffectedPosition(0, NAN, 0), kInvalidArgument);
    EXPECT_EQ(vertex->setNormal(0, 0, 1e300), kInvalidArgument) << "it has fewer digits there";
    EXPECT_EQ(vertex->setSt(HUGE_VAL, 0), kInvalidArgument);
    EXPECT_EQ(polyset->newVertex(0, 0, NAN), -1);
    const std::unique_ptr<VoPolygon> polygon(polyset->polygon(0));
    EXPECT_EQ(polygon->setNormal(0, NAN, 1), kInvalidArgument);
    EXPECT_EQ(polygon->setNormal(0, NAN, 0, 1), kInvalidArgument);
    EXPECT_EQ(polygon->setSt(0, 0, HUGE_VAL), kInvalidArgument);
    std::vector<double> places(3 * polyset->numberOfVertices());
    // Only the very last number is bad, so a check that stopped early would let it through.
    places.back() = NAN;
    EXPECT_EQ(polyset->setVerticesUnaffectedPosition(places.data()), kInvalidArgument);
    const float range[] = {0, NAN, 1, 1};
    EXPECT_EQ(sound.setUVRange(range), kInvalidArgument);
#ifndef __SANITIZE_ADDRESS__  // it ends a program that asks for too much
    VoPolyset endless;
    EXPECT_EQ(endless.create(INT_MAX, 0), kFailure) << "there is no memory for that";
#endif
}

TEST_F(Meshes, NormalsAndTextureCoordinatesAreListedOnce) {
    const std::unique_ptr<VoPolyset> polyset = cube();
    // After the split no two sides share a vertex, so calcNormals gives a vertex the normal of its
    // one side. The 24 corners then have just six different normals between them.
    polyset->splitVertices();
    polyset->calcNormals();
    const VoVertexDataList list(polyset.get());
    EXPECT_EQ(list.normalListSize(), 6);
    EXPECT_EQ(list.vertexNormalIndex(1, 0), list.vertexNormalIndex(1, 3));
    float x, y, z;
    ASSERT_TRUE(list.normalByIndex(list.vertexNormalIndex(1, 2), x, y, z));
    EXPECT_EQ(z, 1);
    EXPECT_EQ(list.vertexNormalIndex(1, 4), -1);
    EXPECT_EQ(VoVertexDataList(nullptr).STListSize(), -1);
}

TEST_F(Meshes, CornersAndPolygonsHaveTheirOwn) {
    const std::unique_ptr<VoPolyset> polyset = cube();
    polyset->calcNormals();
    const std::unique_ptr<VoPolygon> top(polyset->polygon(1)), side(polyset->polygon(2));
    double x, y, z, s, t;
    EXPECT_EQ(top->normal(1, x, y, z), kSuccess);
    EXPECT_NEAR(z, std::sqrt(1 / 3.), 1e-6) << "that of the vertex";
    EXPECT_EQ(top->st(1, s, t), kFailure);
    EXPECT_EQ(top->setSt(4, 0, 0), kInvalidArgument);
    EXPECT_EQ(top->normal(4, x, y, z), kInvalidArgument);
    EXPECT_EQ(top->setNormal(1, 0, 0, 1), kSuccess);
    EXPECT_EQ(top->setSt(1, 0.25, 0.5), kSuccess);
    EXPECT_EQ(top->setNormal(0, 1, 0), kSuccess);
    EXPECT_EQ(top->setPerPolyTextureIndex(65535), kSuccess);
    EXPECT_EQ(top->setPerPolyTextureFlip(-3), kSuccess);
    EXPECT_FALSE(top->queryPerPolyTextures());
    EXPECT_EQ(top->setPerPolyTextures(true), kSuccess);

    // The vertex has two looks now, and others keep theirs.
    const std::unique_ptr<VoPolysetNode> node(polyset->polysetNode());
    const qxGeom::CompactMesh mesh = VoFriend::getPolyset(polyset.get())->toMesh();
    // Corner 1 of the top, which is vertex 5, has a normal and texture coordinates of its own,
    // while a mesh has one of either per vertex. So the vertex is doubled, 8 + 1 = 9, and its
    // second form stands last.
    EXPECT_EQ(mesh.vertices.size(), 9u);
    EXPECT_EQ(mesh.uvs.back(), (qxGeom::Float2{0.25, 0.5}));
    EXPECT_EQ(mesh.normals.back(), (qxGeom::Float3{0, 0, 1}));
    const VoVertexDataList list(polyset.get());
    EXPECT_NE(list.vertexSTIndex(1, 1), list.vertexSTIndex(1, 0));

    // All of it stays with its corner and polygon.
    polyset->deletePolygon(0);
    const int more[] = {0, 1, 2, 3, 4, 5};
    EXPECT_EQ(side->addVertices(6, more), kSuccess);
    EXPECT_EQ(top->addVertices(6, more), kSuccess);
    // Corner 1 moves to position 0 and takes its coordinates and normal along. The corner now at 1
    // was given none and answers with zeros, whereas the same question failed before the first
    // setSt.
    EXPECT_EQ(top->removeVertex(0), kSuccess);
    EXPECT_EQ(top->st(0, s, t), kSuccess);
    EXPECT_EQ(t, 0.5);
    EXPECT_EQ(top->st(1, s, t), kSuccess);
    EXPECT_EQ(t, 0);
    EXPECT_EQ(top->normal(0, x, y, z), kSuccess);
    EXPECT_EQ(z, 1);
    EXPECT_EQ(top->normal(x, y, z), kSuccess);
    EXPECT_EQ(y, 1);
    EXPECT_EQ(top->calcNormal(), kSuccess);
    EXPECT_EQ(top->normal(x, y, z), kSuccess);
    EXPECT_NEAR(y, 0, 1e-9);
    unsigned short index = 0;
    int flip = 0;
    EXPECT_EQ(top->queryPerPolyTextureIndex(index), kSuccess);
    EXPECT_EQ(top->queryPerPolyTextureFlip(flip), kSuccess);
    EXPECT_TRUE(top->queryPerPolyTextures() && index == 65535 && flip == -3);
    EXPECT_FALSE(side->queryPerPolyTextures());
}

/// Where a program moves a mesh, its cuts go on. What it does to the triangles itself stays, and ends them.
TEST_F(Meshes, CutsGoOnWhereAMeshIsMoved) {
    constexpr float kSquare[] = {0, 0, 0, 10, 0, 0, 10, 10, 0, 0, 10, 0};
    constexpr int kHalves[] = {0, 1, 2, 0, 2, 3};
    constexpr double kFrom[] = {6, -1, 0}, kTo[] = {6, 11, 0};
    VoMesh mesh;
    ASSERT_EQ(mesh.create(4, kSquare, 2, kHalves), kSuccess);
    const std::unique_ptr<VoMeshNode> node(mesh.meshNode());
    VoCurve line;
    VoCurveNode lineNode;
    ASSERT_EQ(line.createLine(kFrom, kTo), kSuccess);
    ASSERT_EQ(lineNode.create(&line), kSuccess);
    // The cut along x = 6 keeps the part around the picked point (2, 5, 0). The mesh so ends at 6,
    // and at 8 once the line has been moved by 2.
    ASSERT_TRUE(MO_cut_mesh(VoFriend::recordOf<Dag_node>(node.get()),
                            {{VoFriend::recordOf<Dag_node>(&lineNode)}}, {{qxLinear::Point(2, 5, 0)}}, true));

    double low[3], high[3];
    node->setTranslation(0, 1, 0);
    lineNode.setTranslation(2, 0, 0);
    EXPECT_EQ(mesh.boundingBox(low, high), kSuccess);
    EXPECT_NEAR(high[0], 8, 1e-5);

    double lifted[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 5, 1}};
    // The last row of the matrix is the shift, here 5 in z. After this the mesh no longer follows
    // the line: a cut made anew from the old triangles would put it back at z = 0.
    EXPECT_EQ(mesh.transform(lifted), kSuccess);
    lineNode.setTranslation(0, 0, 0);
    EXPECT_EQ(mesh.boundingBox(low, high), kSuccess);
    EXPECT_NEAR(low[2], 5, 1e-5);
}

}  // namespace
