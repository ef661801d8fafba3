// Subdivision bodies as programs make them and read them back.
#include "../look.h"
#include "bodies/subdiv.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoLayer.h"
#include "vorel/VoLayerExt.h"
#include "vorel/VoSubdiv.h"
#include "vorel/VoSubdivExt.h"
#include "vorel/VoSubdivNode.h"
#include "vorel/VoUndo.h"

namespace {

/// Faces as arrays of the interface.
template <class Face>
class Faces {
 public:
    explicit Faces(std::vector<std::vector<int>> corners) : m_corners(std::move(corners)) {
        // The entries point into m_corners and own nothing, so they are good for as long as this
        // object lives. A copy would still point into the arrays of the one it was copied from.
        for (auto& each : m_corners) all.push_back({int(each.size()), each.data()});
    }
    std::vector<Face> all;

 private:
    std::vector<std::vector<int>> m_corners;
};

// Corners run counterclockwise seen from outside, so the two faces at an edge run along it in
// opposite directions: the first goes from 0 to 2, the fifth closes from 2 back to 0. Tests rely
// on this order and on the numbers of the faces and sides.
const std::vector<std::vector<int>> kBox = {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4},
                                            {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}};

class SubdivBodies : public Looks {
 protected:
    // Each bit of the number picks the far end of one axis, x first. Vertex 5 has bits 0 and 2, so
    // it lies at (4, 0, 1). The box measures 4 by 2 by 1.
    SubdivBodies() {
        for (int i = 0; i < 8; ++i)
            vertices.insert(vertices.end(), {i & 1 ? 4.0 : 0, i & 2 ? 2.0 : 0, i & 4 ? 1.0 : 0});
    }
    // Reads the fixture's vertices at the time of the call, so a test can change them first. The
    // result is null where the body is turned down, and the face arrays end with the call.
    std::unique_ptr<VoSubdiv> make(const std::vector<std::vector<int>>& corners,
                                   std::vector<VoSubdiv::VoCreasedInfo> creases = {}) const {
        Faces<VoSubdiv::VoFaceInfo> faces(corners);
        return std::unique_ptr<VoSubdiv>(VoSubdiv::create(int(vertices.size() / 3), vertices.data(),
                                                          int(faces.all.size()), faces.all.data(),
                                                          int(creases.size()), creases.data()));
    }
    // The caller provides the room, three numbers for each vertex. Vertex n starts at 3 * n, so
    // [0] is the x and [1] the y of the first one.
    static std::vector<double> verticesOf(VoSubdiv& body) {
        std::vector<double> all(3 * size_t(body.numberOfVertices()));
        EXPECT_EQ(body.vertices(all.data()), kSuccess);
        return all;
    }
    // Each step asks for the next patch while the present one still exists, and reset() then frees
    // that one. The limit of 100 ends a walk that would go round in circles, so the test fails
    // rather than hangs.
    static int patchCount(const VoSubdiv& body) {
        int count = 0;
        std::unique_ptr<VoSurface> patch(VoSubdivExt::firstLimitSurface(&body));
        for (; patch && count < 100; patch.reset(VoSubdivExt::nextLimitSurface(&body, patch.get()))) ++count;
        return count;
    }
    // Counts from 0 and doesn't look for the end, so the number has to be below patchCount().
    static std::unique_ptr<VoSurfaceNode> patchNodeOf(const VoSubdiv& body, int number) {
        std::unique_ptr<VoSurface> patch(VoSubdivExt::firstLimitSurface(&body));
        while (number-- > 0) patch.reset(VoSubdivExt::nextLimitSurface(&body, patch.get()));
        return std::unique_ptr<VoSurfaceNode>(patch->surfaceNode());
    }
    std::vector<double> vertices;
};

TEST_F(SubdivBodies, AreReadBackAsTheyWereGiven) {
    // Two of these five creases last. Face 2 has no side 9, and sharpnesses of 0 and -1 make no
    // crease, but none of the three keeps the body from being made. A face that doesn't exist
    // does, as a later test shows.
    const auto body = make(kBox, {{1, 0, 0.3}, {1, 1, 1}, {2, 9, 1}, {2, 1, 0}, {2, 1, -1}});
    ASSERT_TRUE(body);
    EXPECT_EQ(verticesOf(*body), vertices);
    ASSERT_EQ(body->numberOfFaces(), 6);
    std::vector<VoSubdiv::VoFaceInfo> faces(6);
    EXPECT_EQ(body->faces(faces.data()), kSuccess);
    for (size_t f = 0; f < 6; ++f) {
        // faces() allocates the corners of each face and hands them to the caller, who has to free
        // them with delete[].
        const std::unique_ptr<int[]> corners(faces[f].vertices);
        EXPECT_EQ(std::vector(corners.get(), corners.get() + faces[f].numberOfVertices), kBox[f]);
    }
    // An edge counts for both of its faces.
    ASSERT_EQ(body->numberOfCreasedEdges(), 4);
    std::vector<VoSubdiv::VoCreasedInfo> creases(4);
    EXPECT_EQ(body->creasedEdges(creases.data()), kSuccess);
    // The first two entries are the sides of face 1, in the order they were given. The same edges
    // seen from the faces next to it make up the rest of the four.
    EXPECT_EQ(creases[0].face, 1);
    EXPECT_EQ(creases[0].edge, 0);
    EXPECT_NEAR(creases[0].sharpness, 0.3, 1e-7);
    EXPECT_EQ(creases[1].sharpness, 1);
    double min[3], max[3];
    EXPECT_EQ(body->boundingBox(min, max), kSuccess);
    // The box reaches as far in x as the vertices themselves do.
    EXPECT_EQ(max[0], 4);
    EXPECT_EQ(patchCount(*body), 6);
}

TEST_F(SubdivBodies, AnEdgeIsAsSharpAsTheSharperOfItsSides) {
    const auto body = make(kBox, {{1, 0, 0.3}});
    for (const int raised : {0, 1}) {
        // One crease comes back as two entries of 0.3, one for each face at the edge. Each turn
        // raises one of them to 0.7 and leaves the other, so the new body is given two different
        // values for the same edge.
        std::vector<VoSubdiv::VoCreasedInfo> creases(2);
        EXPECT_EQ(body->creasedEdges(creases.data()), kSuccess);
        creases[raised].sharpness = 0.7;
        // make() takes its own copy of the creases, so the same array can receive what the new
        // body answers. Both sides must then say 0.7, whichever was raised.
        make(kBox, creases)->creasedEdges(creases.data());
        for (const auto& side : creases) EXPECT_NEAR(side.sharpness, 0.7, 1e-7) << raised;
    }
}

TEST_F(SubdivBodies, MirroredOnesAreReadWithTheirOutsideOutside) {
    const auto body = make(kBox, {{1, 0, 0.3}});  // between the vertices 4 and 5
    const std::unique_ptr<VoSubdivNode> node(body->subdivNode());
    // Serves both interfaces, whose structs are different types with the same members in the same
    // order. The last two arguments are there for their types and as the values that fill the
    // arrays.
    const auto expectSound = [](auto& read, const std::vector<double>& at, auto face, auto crease) {
        std::vector<decltype(face)> faces(6, face);
        std::vector<decltype(crease)> creases(2, crease);
        EXPECT_EQ(read.faces(faces.data()), kSuccess);
        EXPECT_EQ(read.creasedEdges(creases.data()), kSuccess);
        double volume = 0;
        // Cuts each face into triangles from its first corner and adds up the signed tetrahedra
        // between them and the origin. With corners counterclockwise from outside this gives 4 * 2
        // * 1 = 8. A mirrored box whose faces kept their old order would give -8.
        for (const auto& [count, corners] : faces)
            for (int i = 2; i < count; ++i) {
                const qxLinear::Vector a(&at[3 * corners[0]]), b(&at[3 * corners[i - 1]]),
                    c(&at[3 * corners[i]]);
                volume += dot(a, cross(b, c)) / 6;
            }
        EXPECT_NEAR(volume, 8, 1e-9);
        // Turning the corners of a face round changes the numbers of its sides too, so a crease is
        // looked up by the vertices at its ends. The remainder leads from the last corner back to
        // the first.
        for (const auto& [f, side, sharpness] : creases) {
            const auto& [count, corners] = faces[f];
            EXPECT_EQ(std::minmax({corners[side], corners[(side + 1) % count]}), std::pair(4, 5))
                << "face " << f;
        }
        for (const auto& [count, corners] : faces) delete[] corners;
    };
    // A scale of -1 in x turns the box inside out unless the order of the corners is turned as
    // well. The scale of 1 goes first and shows that the check holds for the plain box.
    for (const double scale : {1., -1.}) {
        ASSERT_EQ(node->setScale(scale, 1, 1), kSuccess);
        expectSound(*body, verticesOf(*body), VoSubdiv::VoFaceInfo{}, VoSubdiv::VoCreasedInfo{});
        const std::unique_ptr<VoSubdivExt> extension(VoSubdivExt::getSubdiv(node.get()));
        expectSound(*extension, verticesOf(*body), VoSubdivExt::VoFaceInfo{}, VoSubdivExt::VoCreasedInfo{});
    }
}

TEST_F(SubdivBodies, WhatIsNoSurfaceLeavesNothingBehind) {
    // In turn: a corner used twice, a face of two corners, two faces that run along an edge in the
    // same direction, three faces at one edge, and numbers above and below the eight vertices.
    EXPECT_FALSE(make({{0, 0, 1}}));
    EXPECT_FALSE(make({{0, 1}}));
    EXPECT_FALSE(make({{0, 1, 2}, {0, 1, 3}}));
    EXPECT_FALSE(make({{0, 1, 2}, {1, 0, 3}, {0, 1, 4}}));
    EXPECT_FALSE(make({{0, 1, 8}}));
    EXPECT_FALSE(make({{0, 1, -1}}));
    EXPECT_FALSE(make({{0, 1, 2}, {4, 5, 6}}));  // in two parts
    EXPECT_FALSE(make({{0, 1, 2}, {2, 5, 6}}));  // that touch in a point
    // The box has the faces 0 to 5, so this crease names none of them.
    EXPECT_FALSE(make(kBox, {{6, 0, 1}}));
    // This is the y of vertex 1. It stays spoilt for the rest of the test, which is why it comes
    // after the cases that need good vertices.
    vertices[4] = NAN;
    EXPECT_FALSE(make(kBox));
    EXPECT_FALSE(VoSubdiv::create(8, nullptr, 6, nullptr));
    // After all these attempts the world's list must still be empty, so none of them may have left
    // a half made body in it.
    EXPECT_FALSE(VO_getWorld()->next);
}

TEST_F(SubdivBodies, VerticesBetweenTwoFacesAreLeftOut) {
    vertices = {0, 0, 0, 2, 0, 0, 2, 2, 0, 0, 2, 0, 1, 1, 0.5, 1, 3, 0};
    // 4 lies on the edge from 0 to 2, with a face to each side.
    const auto body = make({{0, 1, 2, 4}, {0, 4, 2, 5, 3}}, {{0, 2, 0.5}});
    // Without vertex 4 the first face is the triangle 0, 1, 2 and the second has the four corners
    // 0, 2, 5, 3. The crease was given for the side from 2 to 4, which is no longer there as such,
    // and the body is made all the same.
    ASSERT_TRUE(body);
    EXPECT_EQ(body->numberOfVertices(), 5);
    // The triangle gives three patches, the face with four corners one.
    EXPECT_EQ(patchCount(*body), 3 + 1);
}

TEST_F(SubdivBodies, AMatrixCountsOnce) {
    const auto body = make(kBox);
    const std::unique_ptr<VoSubdivNode> node(body->subdivNode());
    // The shift stands in the last column here. Its 10 moves the box along x.
    double shift[4][4] = {
        {1, 0, 0, 10}, {0, 1, 0, 0}, {0, 0, 1, 0}, {7, 7, NAN, 1}};  // the last row isn't read
    EXPECT_EQ(body->transform(shift), kSuccess);
    EXPECT_EQ(verticesOf(*body)[0], 10);
    // A second call goes on top of the first, so the x of vertex 0 goes from 0 to 10 to 20.
    // Counting the matrix in the node and again in the vertices would give more.
    EXPECT_EQ(body->transform(shift), kSuccess);
    EXPECT_EQ(verticesOf(*body)[0], 20);
    // Its surfaces come along.
    const std::unique_ptr<VoSurface> patch(VoSubdivExt::firstLimitSurface(body.get()));
    EXPECT_GT(VoFriend::getSurfacePtr(patch.get())->cvs[0], 19);

    // Takes (x, y) to (-y, x), so vertex 0 moves from (20, 0) to (0, 20).
    double turn[4][4] = {{0, -1, 0, 0}, {1, 0, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
    EXPECT_EQ(body->transform(turn), kSuccess);
    EXPECT_NEAR(verticesOf(*body)[1], 20, 1e-12) << "from x to y";
    // Exchanging the two entries gives the opposite turn. It brings vertex 0 back to a y of 0, on
    // which the numbers below depend.
    std::swap(turn[0][1], turn[1][0]);
    EXPECT_EQ(body->transform(turn), kSuccess);

    // A group around the node moves what VoSubdiv tells, and not what VoSubdivExt does.
    VoGroupNode group;
    EXPECT_EQ(group.create(), kSuccess);
    EXPECT_EQ(group.setTranslation(0, 5, 0), kSuccess);
    EXPECT_EQ(group.addChildNode(node.get()), kSuccess);
    EXPECT_EQ(verticesOf(*body)[1], 5);
    // The node of a body passes for a group node, and getSubdiv() finds the body from such a
    // wrapper too.
    const std::unique_ptr<VoGroupNode> same(group.childNode()->asGroupNodePtr());
    const std::unique_ptr<VoSubdivExt> extension(VoSubdivExt::getSubdiv(same.get()));
    ASSERT_TRUE(extension);
    std::vector<double> own(24);
    EXPECT_EQ(extension->vertices(own.data()), kSuccess);
    EXPECT_EQ(own[1], 0);
    // This entry is in a row that is read, unlike the NAN in the last row above, so the matrix is
    // turned down.
    shift[0][0] = INFINITY;
    EXPECT_EQ(body->transform(shift), kInvalidArgument);
}

TEST_F(SubdivBodies, TheirSurfacesWearShaders) {
    const auto body = make(kBox), other = make(kBox);
    const auto red = made("red");
    EXPECT_EQ(body->assignShader(red.get()), kSuccess);
    // No wrapper and a wrapper without a shader are different errors. Neither may take off the red
    // that the body already wears, which is looked at afterwards.
    EXPECT_EQ(body->assignShader(nullptr), kInvalidWrapper);
    VoShader gone;
    EXPECT_EQ(body->assignShader(&gone), kInvalidArgument);
    // Asks the first patch and lets it stand for the whole body.
    const auto worn = [](const VoSubdiv& of) {
        const std::unique_ptr<VoSurface> patch(VoSubdivExt::firstLimitSurface(&of));
        return nameOf(patch->firstShader());
    };
    EXPECT_EQ(worn(*body), "red");
    EXPECT_NE(worn(*other), "red");
}

TEST_F(SubdivBodies, PatchesAreWalkedOneByOne) {
    const auto body = make({{0, 2, 3, 1}, {0, 1, 5}, {1, 3, 7, 5}}), other = make(kBox);
    EXPECT_EQ(patchCount(*body), 1 + 3 + 1);
    const std::unique_ptr<VoSurface> patch(VoSubdivExt::firstLimitSurface(body.get()));
    // A patch is refused together with a body that it isn't part of. It must also stay where it
    // is, since the walk below goes on from it and still has to count five.
    EXPECT_EQ(VoSubdivExt::nextLimitSurfaceD(other.get(), patch.get()), kInvalidArgument);
    // Starts at 1 for the patch that firstLimitSurface() gave. nextLimitSurfaceD() moves the
    // wrapper itself on and makes no new one.
    int count = 1;
    while (VoSubdivExt::nextLimitSurfaceD(body.get(), patch.get()) == kSuccess) ++count;
    EXPECT_EQ(count, 5);
    EXPECT_EQ(VoSubdivExt::nextLimitSurfaceD(body.get(), patch.get()), kFailure);

    // Instances show the same patches again.
    VoDagNode::VoCopyOptions instance;
    instance.setInstanceCopy(true);
    // Number 1 is the first of the triangle's three patches. The loop makes instances of the node
    // above it and then of the next one up, and the body must still count 5 patches each time, not
    // 10.
    std::unique_ptr<VoDagNode> above(patchNodeOf(*body, 1)->parentNode());
    for (int level = 0; level < 2; ++level) {
        const std::unique_ptr<VoDagNode> copy(above->copyObject(&instance));
        ASSERT_TRUE(copy);
        EXPECT_EQ(patchCount(*body), 5);
        const std::unique_ptr<VoSubdiv> its(copy->asSubdivPtr());
        EXPECT_TRUE(!its || patchCount(*its) == 0) << "the original has them";
        above.reset(above->parentNode());
    }
}

TEST_F(SubdivBodies, EachPartIsABody) {
    const auto perComponent = [&](const std::vector<std::vector<int>>& corners) {
        Faces<VoSubdivExt::VoFaceInfo> faces(corners);
        // Starts at a number that no case expects, so the call has to write it, also when it makes
        // nothing and returns null.
        size_t count = 7;
        const std::unique_ptr<VoSubdiv*[]> bodies(
            VoSubdivExt::createSubdivPerComponent(vertices.size() / 3, vertices.data(), faces.all.size(),
                                                  faces.all.data(), 0, nullptr, 0, nullptr, count));
        EXPECT_EQ(bodies != nullptr, count > 0);
        std::vector<int> faceCounts;
        for (size_t i = 0; i < count; ++i) {
            // The array and the bodies in it belong to the caller separately, so each body gets an
            // owner of its own here.
            const std::unique_ptr<VoSubdiv> body(bodies[i]);
            faceCounts.push_back(body->numberOfFaces());
            // All eight vertices are passed each time, but a body keeps those its faces use: 4 for
            // a single face, 6 for two that share an edge.
            EXPECT_EQ(body->numberOfVertices(), faceCounts.back() == 1 ? 4 : 6);
        }
        return faceCounts;
    };
    using testing::ElementsAre;
    EXPECT_THAT(perComponent({{0, 2, 3, 1}, {4, 5, 7, 6}}), ElementsAre(1, 1));
    EXPECT_THAT(perComponent({{0, 2, 3, 1}, {0, 1, 5, 4}}), ElementsAre(2));
    // Two that run along the edge from 0 to 1 in the same direction come apart.
    EXPECT_THAT(perComponent({{0, 1, 3, 2}, {0, 1, 5, 4}}), ElementsAre(1, 1));
    EXPECT_THAT(perComponent({{0, 1, 9, 2}}), testing::IsEmpty());
    // Only the second creases are read.
    Faces<VoSubdivExt::VoFaceInfo> box(kBox);
    VoSubdivExt::VoCreasedInfo crease[] = {{0, 0, 1}};
    // Hands the same crease over in the first list, then in the second. Given in the second it
    // comes back as the two sides of its edge.
    for (const bool second : {false, true}) {
        const std::unique_ptr<VoSubdivExt> body(
            VoSubdivExt::createSubdiv(8, vertices.data(), 6, box.all.data(), !second,
                                      second ? nullptr : crease, second, second ? crease : nullptr));
        EXPECT_EQ(body->numberOfCreasedEdges(), second ? 2 : 0);
    }
}

TEST_F(SubdivBodies, WrappersEndWithTheirBody) {
    std::unique_ptr<VoSubdiv> body;
    {
        // The step ends with its block. Making and deleting are therefore two steps, which the two
        // undos at the end take back one by one.
        const VoUndoStep step("Make");
        body = make(kBox);
    }
    const std::unique_ptr<VoSubdivNode> node(body->subdivNode());
    EXPECT_EQ(node->type(), kGroupNodeType);
    const std::unique_ptr<VoSubdiv> again(node->subdiv());
    EXPECT_TRUE(VoIsValid(again.get()));
    {
        const VoUndoStep step("Delete");
        EXPECT_EQ(node->deleteObject(), kSuccess);
    }
    // The body was deleted through its node, and the wrapper made before that has to notice. It
    // can still be asked, but no longer answers with the box's 6 faces.
    EXPECT_FALSE(VoIsValid(body.get()));
    EXPECT_EQ(body->numberOfFaces(), 1);
    // The first undo puts the deleted body back into the world, the second takes back its making.
    EXPECT_TRUE(VoUndo::undo());
    EXPECT_TRUE(VO_getWorld()->next);
    EXPECT_TRUE(VoUndo::undo());
    EXPECT_FALSE(VO_getWorld()->next);
}

TEST_F(SubdivBodies, HaveAnotherOneAsTheirReflection) {
    const auto body = make(kBox);
    const std::unique_ptr<VoSubdivNode> node(body->subdivNode());
    node->setName("hood");
    node->setTranslation(0, 3, 0);
    VoLayer layer;
    layer.create("mirrored");
    ASSERT_EQ(node->setLayer(&layer), kSuccess);
    layer.setSymmetricNormal(0, 1, 0);
    ASSERT_EQ(layer.setSymmetric(true), kSuccess);
    // The call below takes no arguments, so the layer has to be picked for it, after its plane and
    // symmetry are set.
    layer.pick();
    EXPECT_EQ(VoLayerExt::createLayerSymmetryGeometry(), 1);
    int bodies = 0;
    for (std::unique_ptr<VoDagNode> each(VoUniverse::firstDagNode()); each; each.reset(each->nextNode())) {
        if (!qxDMD::Subdiv::isSubdiv(VoFriend::getDagNode(each.get()))) continue;
        ++bodies;
        // The original has been counted by now. What follows measures its reflection alone.
        if (std::string(each->name()) != "hood_symmetric") continue;
        double box[6], place[4][4];
        VoDagNodeExt::getBoundingBox(each.get(), box);
        each->globalTransformationMatrix(place);
        // The box is in the node's own coordinates, so the matrix is applied, with its shift in
        // the last row. The original lies between y = 3 and y = 5, and its reflection at y = 0
        // between -5 and -3.
        EXPECT_NEAR(box[1] * place[1][1] + place[3][1], -5, 1e-6);
        EXPECT_NEAR(box[4] * place[1][1] + place[3][1], -3, 1e-6);
        EXPECT_EQ(qxDMD::Subdiv::get(VoFriend::getDagNode(each.get()))->getControlCage().faceCount(), 6);
    }
    EXPECT_EQ(bodies, 2);
    EXPECT_EQ(patchCount(*body), 6);
}

}  // namespace
