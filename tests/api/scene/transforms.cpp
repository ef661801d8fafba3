// Where nodes stand, through their wrappers.
#include <cmath>

#include "../wrappers.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoTM.h"
#include "vorel/VoUniverse.h"

namespace {

// Three numbers for a point, a pivot or angles in degrees. The zeros let {} stand for the origin.
struct Place {
    double x = 0, y = 0, z = 0;
};
// Failures are reported at these lines and not at the caller's, so what helps to tell the checks
// apart.
void expectNear(const Place& a, const Place& b, const char* what = "") {
    EXPECT_NEAR(a.x, b.x, 1e-9) << what;
    EXPECT_NEAR(a.y, b.y, 1e-9) << what;
    EXPECT_NEAR(a.z, b.z, 1e-9) << what;
}

using Reader = VoStatusCode (VoDagNode::*)(double&, double&, double&) const;
using Matrix = VoStatusCode (VoDagNode::*)(VoTM&) const;

/// A node in a group that is turned, scaled and moved.
class Transforms : public Wrappers {
 protected:
    // The node is moved by (1, 2, 3) and turned by 90 degrees about z within a group that doubles
    // sizes, turns by another 90 and moves by (10, 20, 30). The numbers expected in the tests
    // follow from these.
    Transforms() {
        VoUniverse::initialize();
        VO_setUniverse(universe);
        group.create();
        node.create();
        group.addChildNode(&node);
        group.setTranslation(10, 20, 30);
        group.setRotation(0, 0, 90);
        group.setScale(2, 2, 2);
        node.setTranslation(1, 2, 3);
        node.setRotation(0, 0, 90);
    }
    // Works for whichever getter has three outputs: the pointer to member picks translation,
    // rotation or a pivot.
    Place read(Reader reader) const {
        Place place;
        EXPECT_EQ((node.*reader)(place.x, place.y, place.z), kSuccess);
        return place;
    }
    /// Where the node's matrix brings a point.
    Place carried(Matrix matrix, Place point) const {
        // The point came by value, and transPoint writes the result over that copy, so the
        // caller's point stays as it was.
        VoTM tm;
        EXPECT_EQ((node.*matrix)(tm), kSuccess);
        tm.transPoint(point.x, point.y, point.z);
        return point;
    }
    static constexpr Matrix local = &VoDagNode::localTransformationMatrix;
    static constexpr Matrix global = &VoDagNode::globalTransformationMatrix;
    static constexpr Matrix inverse = &VoDagNode::inverseGlobalTransformationMatrix;

    VoGroupNode group, node;
};

TEST_F(Transforms, BringPointsToTheGroupAndToTheWorld) {
    // The turn brings (1, 0, 0) to (0, 1, 0), and the move adds (1, 2, 3).
    expectNear(carried(local, {1, 0, 0}), {1, 3, 3});
    // From (1, 3, 3) the group's scale makes (2, 6, 6), its turn (-6, 2, 6), and its move is added
    // last: (4, 22, 36). The inverse below goes the same way back.
    expectNear(carried(global, {1, 0, 0}), {10 - 6, 20 + 2, 36});
    expectNear(carried(inverse, {4, 22, 36}), {1, 0, 0});

    VoTM way = VoTM::identity();
    // childNode adds the group's own matrix to way. With the node's matrix put on top by
    // affectedTransformationMatrix, the result must equal the global matrix.
    const std::unique_ptr<VoDagNode> child(group.childNode(way));
    VoTM world;
    EXPECT_EQ(node.affectedTransformationMatrix(way, world), kSuccess);
    Place point{1, 0, 0};
    world.transPoint(point.x, point.y, point.z);
    expectNear(point, {4, 22, 36});

    VoTM own;
    node.localTransformationMatrix(own);
    double columns[4][4];
    // setTransformation wants the matrix the other way round than VoTM keeps it, hence the
    // transpose. The bottom row is then the one for perspective, and a number in columns[3][0]
    // makes it refuse the matrix.
    own.transpose().getTM(columns);
    VoGroupNode copy;
    copy.create();
    EXPECT_EQ(VoDagNodeExt::setTransformation(&copy, columns), kSuccess);
    Place angles;
    copy.rotation(angles.x, angles.y, angles.z);
    expectNear(angles, {0, 0, 90});
    columns[3][0] = 0.1;
    EXPECT_EQ(VoDagNodeExt::setTransformation(&copy, columns), kFailure) << "a perspective";
}

TEST_F(Transforms, StayWhilePivotsMove) {
    // Uneven scales, together with the turns, make a pivot count: without a matching change
    // elsewhere in the transform, moving it would move the point.
    node.setScale(3, 1, 0);
    const Place before = carried(global, {1, 1, 0});
    node.setRotatePivot(4, 5, 6);
    node.setScalePivot(7, 8, 9);
    expectNear(carried(global, {1, 1, 0}), before);
    expectNear(read(&VoDagNode::rotatePivot), {4, 5, 6});

    // Moves the node until its rotate pivot lies at this point of the world, so the pivot reads
    // back as exactly what was asked for.
    node.setWorldTranslation(-1, -2, -3);
    expectNear(read(&VoDagNode::rotatePivot), {-1, -2, -3}, "through a group that is turned and scaled");
}

TEST_F(Transforms, TurnDownWhatIsNoPlace) {
    using Set = VoStatusCode (VoDagNode::*)(double, double, double);
    const Set setters[] = {
        &VoDagNode::setTranslation, &VoDagNode::setRotation,      &VoDagNode::setScale,
        &VoDagNode::setRotatePivot, &VoDagNode::setScalePivot,    &VoDagNode::setWorldTranslation,
        &VoDagNode::localRotateBy,  &VoDagNode::localTranslateBy, &VoDagNode::setLocalRotationAngles};
    const Place before = carried(global, {1, 1, 0});
    // Not a number and infinity, each as the middle value alone. The other two are sound, so a
    // setter that took them over before it refused would show in the matrix checked afterwards.
    for (const double bad : {std::nan(""), HUGE_VAL})
        for (const Set set : setters) EXPECT_NE((node.*set)(1, bad, 1), kSuccess);
    expectNear(carried(global, {1, 1, 0}), before);
}

TEST_F(Transforms, ConstructionPlanesKeepTheirPivots) {
    const std::unique_ptr<VoDagNode> plane(VoDagNodeExt::createConstructionPlane(VoTM::translate(1, 2, 3)));
    ASSERT_NE(plane, nullptr);
    EXPECT_TRUE(plane->isAConstructionPlane());
    // Reports success but leaves the pivot at the plane's origin, so a caller can't tell from the
    // status that nothing has moved.
    EXPECT_EQ(plane->setRotatePivot(5, 5, 5), kSuccess);
    Place pivot;
    plane->rotatePivot(pivot.x, pivot.y, pivot.z);
    expectNear(pivot, {1, 2, 3});
}

TEST_F(Transforms, TurnAndMoveAlongLocalAxes) {
    // The node's y axis points along -y of the world: both it and its group are turned by a quarter.
    const auto axis = [&](int i) {
        double axes[3][3];
        EXPECT_EQ(node.localRotationAxes(axes[0], axes[1], axes[2]), kSuccess);
        return Place{axes[i][0], axes[i][1], axes[i][2]};
    };
    expectNear(axis(0), {-1, 0, 0});
    expectNear(axis(1), {0, -1, 0});

    const Place before = carried(global, {});
    EXPECT_EQ(node.localTranslateBy(0, 5, 0), kSuccess);
    // The node's y axis is -y of the world, so y falls by 5. The group's scale of 2 doesn't make
    // it 10.
    expectNear(carried(global, {}), {before.x, before.y - 5, before.z}, "five units of the world");

    EXPECT_EQ(node.localRotateBy(90, 0, 0), kSuccess);
    expectNear(axis(0), {-1, 0, 0}, "the axis it is turned about");
    // A quarter turn about -x takes -y to +z.
    expectNear(axis(1), {0, 0, 1});
    EXPECT_EQ(node.localRotateBy(0, 0, 0), kSuccess);

    node.setRotation(0, 0, 350);
    EXPECT_EQ(node.localRotateBy(0, 0, 20), kSuccess);
    // 350 + 20 stays 370 and isn't brought back to 10, which would lose a full turn.
    expectNear(read(&VoDagNode::rotation), {0, 0, 370}, "turns add up");
}

TEST_F(Transforms, LocalAxesCanBeChosen) {
    // Neither of unit length nor at right angles. x becomes (0, 0, 1); y loses its part along x,
    // which leaves (1, 0, 0); z isn't used, and the third axis is the cross product of the two,
    // (0, 1, 0).
    const double x[3] = {0, 0, 3}, y[3] = {1, 0, 1}, z[3] = {0, 0, 0};
    ASSERT_EQ(node.setLocalRotationAxes(x, y, z), kSuccess);
    double axes[3][3];
    node.localRotationAxes(axes[0], axes[1], axes[2]);
    expectNear({axes[0][0], axes[0][1], axes[0][2]}, {0, 0, 1});
    expectNear({axes[1][0], axes[1][1], axes[1][2]}, {1, 0, 0});
    expectNear({axes[2][0], axes[2][1], axes[2][2]}, {0, 1, 0});
    expectNear(read(&VoDagNode::rotation), {0, 0, 90}, "the transform stays");
    // With y along x nothing is left of y to make an axis from.
    EXPECT_EQ(node.setLocalRotationAxes(x, x, z), kInvalidArgument);

    const Place before = carried(global, {1, 2, 3});
    EXPECT_EQ(node.localRotateBy(180, 0, 0), kSuccess);
    const Place centre = read(&VoDagNode::rotatePivot), after = carried(global, {1, 2, 3});
    // The chosen x axis is the world's z, so half a turn negates the x and y offsets from the
    // pivot and keeps the height.
    expectNear({after.x - centre.x, after.y - centre.y, after.z},
               {centre.x - before.x, centre.y - before.y, before.z}, "half a turn about the world's z axis");
}

TEST_F(Transforms, LocalAxesCountAsSeenInMirroredGroups) {
    group.setScale(-2, 2, 2);
    node.setRotation(0, 0, 0);
    double axes[3][3];
    node.localRotationAxes(axes[0], axes[1], axes[2]);
    // The scale keeps the sign of y, and the group's quarter turn takes it to -x. The mirroring in
    // x mustn't turn it round.
    expectNear({axes[1][0], axes[1][1], axes[1][2]}, {-1, 0, 0}, "where the node's own y axis points");
    EXPECT_EQ(node.localTranslateBy(0, 4, 0), kSuccess);
    // Four units of the world are two within the group, whose scale is 2, so y goes from 2 to 4.
    expectNear(read(&VoDagNode::translation), {1, 4, 3});

    const double x[3] = {0, 0, 1}, y[3] = {1, 0, 0};
    ASSERT_EQ(node.setLocalRotationAxes(x, y, y), kSuccess);
    node.localRotationAxes(axes[0], axes[1], axes[2]);
    expectNear({axes[0][0], axes[0][1], axes[0][2]}, {0, 0, 1});
    expectNear({axes[1][0], axes[1][1], axes[1][2]}, {1, 0, 0});
}

}  // namespace
