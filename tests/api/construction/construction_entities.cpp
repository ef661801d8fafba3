// Construction points, vectors and planes as programs use them.
#include <gtest/gtest.h>

#include <cmath>
#include <memory>

#include "../nodes.h"
#include "vorel/VoConstructionPlane.h"
#include "vorel/VoConstructionVector.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveExt.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoCurveOnSurfacePoint.h"
#include "vorel/VoCurvePoint.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoSpacePoint.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoSurfacePoint.h"
#include "vorel/VoUndo.h"

namespace {

// Checks that construction points, vectors and planes follow what they were built on, through
// moves, reversals, trims, deletion and undo, and that they refuse input that defines nothing.
// Each test makes its points first, free in space or on a curve or surface, builds vectors and
// planes from them, changes what lies underneath and reads the world position or direction again.
// Changes that are to be undone are wrapped in a VoUndoStep, whose scope has to end before undo is
// called.
struct ConstructionEntities : Nodes {
    // A failed create is reported as a test failure, but the object is returned all the same, so
    // callers never get null.
    static std::unique_ptr<VoSpacePoint> point(double x, double y, double z) {
        auto made = std::make_unique<VoSpacePoint>();
        EXPECT_EQ(made->create(x, y, z), kSuccess);
        return made;
    }
};

TEST_F(ConstructionEntities, FollowEachOtherAndGoTogether) {
    const auto a = point(0, 0, 0), b = point(2, 0, 0), c = point(0, 2, 0);
    VoConstructionVector arrow, led;
    VoConstructionPlane plane;
    ASSERT_EQ(arrow.create(a.get(), b.get()), kSuccess);
    ASSERT_EQ(led.create(a.get(), 0, 0, 3), kSuccess);
    ASSERT_EQ(plane.create(a.get(), b.get(), c.get()), kSuccess);
    double x = 0, y = 0, z = 0, d = 0;
    // A vector between two points has no direction of its own to hand out, while one made from a
    // point and a direction has. The latter has no end point instead.
    EXPECT_EQ(arrow.vector(x, y, z), kFailure);
    EXPECT_EQ(led.vector(x, y, z), kSuccess);
    // The direction was given as (0, 0, 3) and comes back with length 1.
    EXPECT_EQ(z, 1);
    EXPECT_EQ(std::unique_ptr<VoPoint>(led.end()), nullptr);

    EXPECT_EQ(a->setWorldPosition(0, 0, 5), kSuccess);
    EXPECT_EQ(plane.origin(x, y, z), kSuccess);
    EXPECT_EQ(z, 5);
    EXPECT_EQ(plane.equation(x, y, z, d), kSuccess);
    for (const auto& each : {a.get(), b.get(), c.get()}) {
        double px, py, pz;
        each->worldPosition(px, py, pz);
        // A point lies in the plane when its product with the normal plus d is 0. All three must
        // still fit after the first one was moved.
        EXPECT_NEAR(x * px + y * py + z * pz + d, 0, 1e-12);
    }
    // Both vectors start at this point and go with it. The plane outlives it and can then be given
    // an origin directly.
    EXPECT_EQ(a->deleteObject(), kSuccess);
    EXPECT_FALSE(VoIsValid(&arrow) || VoIsValid(&led));
    EXPECT_TRUE(VoIsValid(&plane));
    EXPECT_EQ(plane.setOrigin(1, 1, 1), kSuccess);
    EXPECT_EQ(plane.origin(x, y, z), kSuccess);
    EXPECT_EQ(y, 1);
}

TEST_F(ConstructionEntities, StayWhereTheyAreWhenTheirSurfaceIsTurnedRound) {
    // The second index runs along v, so x equals u and y is 4v. The curve across at v = 0.5 then
    // has x equal to its parameter, and the point at 0.25 starts at x = 0.25.
    const double corners[][4] = {{0, 0, 0, 1}, {0, 4, 0, 1}, {1, 0, 0, 1}, {1, 4, 0, 1}}, knots[] = {0, 1};
    const double across[][4] = {{0, 0.5, 0, 1}, {1, 0.5, 0, 1}};
    VoSurface plate;
    VoSurfaceNode node;
    VoCurveOnSurface middle;
    VoCurveOnSurfacePoint on;
    ASSERT_EQ(plate.create(1, 1, kOpen, kOpen, 2, 2, knots, knots, 2, 2, corners), kSuccess);
    ASSERT_EQ(node.create(&plate), kSuccess);
    ASSERT_EQ(middle.create(1, kOpen, 2, knots, 2, across), kSuccess);
    ASSERT_EQ(plate.addCurveOnSurface(&middle), kSuccess);
    ASSERT_EQ(on.create(&middle, 0.25), kSuccess);
    const auto x = [&] {
        // Starts as NAN, so a position that isn't filled in fails the comparison.
        double x = NAN, y, z;
        on.worldPosition(x, y, z);
        return x;
    };
    {
        const VoUndoStep step("Turn round");
        ASSERT_EQ(plate.reverseDirection(true, false), kSuccess);
    }
    // After u is reversed, x = 0.25 belongs to u = 0.75, so the point can't simply keep its old
    // parameter. The same goes for reversing the curve itself.
    EXPECT_NEAR(x(), 0.25, 1e-9);
    EXPECT_EQ(middle.reverse(), kSuccess);
    EXPECT_NEAR(x(), 0.25, 1e-9);
}

/// Their direction was told in the world. Later it turns with the sheet below, however the parameters of that run.
TEST_F(ConstructionEntities, TurnWithWhatTheyStartOn) {
    const double knots[] = {0, 1}, up[] = {0, 0, 1};
    const double corners[][4] = {{0, 0, 0, 1}, {0, 9, 0, 1}, {9, 0, 0, 1}, {9, 9, 0, 1}};
    VoSurface shape;
    VoSurfaceNode sheet;
    ASSERT_EQ(shape.create(1, 1, kOpen, kOpen, 2, 2, knots, knots, 2, 2, corners), kSuccess);
    ASSERT_EQ(sheet.create(&shape), kSuccess);
    VoSurfacePoint a, b;
    ASSERT_EQ(a.create(&shape, 0, 0), kSuccess);
    // Lies at (9, 2.7, 0), so the way from a to b runs at a slant to the sheet's edges and its
    // direction differs from both parameter directions.
    ASSERT_EQ(b.create(&shape, 1, 0.3), kSuccess);
    VoConstructionVector arrow;
    VoConstructionPlane plane;
    ASSERT_EQ(arrow.create(&a, 0, 0, 3), kSuccess);
    ASSERT_EQ(plane.create(&a, &b, up), kSuccess);
    const auto expectUp = [&](double y, double z, const char* when) {
        double v[3], n[3];
        EXPECT_EQ(arrow.vector(v[0], v[1], v[2]), kSuccess);
        EXPECT_EQ(plane.normal(n[0], n[1], n[2]), kSuccess);
        for (const double* way : {v, n}) {
            EXPECT_NEAR(way[1], y, 1e-9) << when;
            EXPECT_NEAR(way[2], z, 1e-9) << when;
        }
    };
    expectUp(0, 1, "made");
    // Reversing one parameter direction flips the normal that follows from the parameters, yet
    // neither direction may change.
    EXPECT_EQ(shape.reverseDirection(true, false), kSuccess);
    expectUp(0, 1, "turned round");
    {
        const VoUndoStep step("turn");
        ASSERT_EQ(sheet.setRotation(60, 0, 0), kSuccess);
    }
    // The sine of 60 degrees. Turning (0, 0, 1) by 60 degrees about x gives (0, -sine, 0.5).
    const double sine = std::sqrt(0.75);
    expectUp(-sine, 0.5, "turned");
    EXPECT_TRUE(VoUndo::undo());
    expectUp(0, 1, "undone");
    EXPECT_TRUE(VoUndo::redo());
    VoDagNode* nodes[] = {&sheet};
    // The node's rotation is back at zero while the sheet stays tilted, so the direction must not
    // fall back to (0, 0, 1).
    ASSERT_EQ(VoDagNodeExt::zeroTransformDagNode(1, nodes), kSuccess);
    expectUp(-sine, 0.5, "zeroed");
    // Given anew in the world after the zeroing. A turn about z then leaves it at z = 1, which
    // would fail if the earlier tilt were still applied.
    EXPECT_EQ(arrow.setVector(0, 0, 1), kSuccess);
    ASSERT_EQ(sheet.setRotation(0, 0, 90), kSuccess);
    double x, y, z;
    EXPECT_EQ(arrow.vector(x, y, z), kSuccess);
    EXPECT_NEAR(z, 1, 1e-9);
}

TEST_F(ConstructionEntities, AreBackWhereTheyWereWhenAnEditIsUndone) {
    const double from[] = {0, 0, 0}, to[] = {10, 0, 0};
    VoCurve line;
    VoCurveNode node;
    VoCurvePoint last, inside;
    ASSERT_EQ(line.createLine(from, to), kSuccess);
    ASSERT_EQ(node.create(&line), kSuccess);
    double range[2];
    ASSERT_EQ(VoCurveExt::domain(&line, range), kSuccess);
    // Shares refer to the range before any trim, so the second pass cuts at 4 and not at 40
    // percent of what the first one left.
    const auto at = [&](double share) { return std::lerp(range[0], range[1], share); };
    ASSERT_EQ(last.create(&line, at(1)), kSuccess);
    ASSERT_EQ(inside.create(&line, at(0.25)), kSuccess);
    const auto x = [](const VoPoint& point) {
        double x = NAN, y, z;
        point.worldPosition(x, y, z);
        return x;
    };
    for (const double share : {0.5, 0.4}) {
        // One step for each pass: the first undo takes the end from 4 back to 5, the second from 5
        // to 10.
        const VoUndoStep step("Shorten");
        ASSERT_EQ(line.trimCurve(range[0], at(share)), kSuccess);
        EXPECT_NEAR(x(last), 10 * share, 1e-6) << "it stays on the curve";
        // The trims stop at 4, so a point at 2.5 is never cut off and has to keep its place.
        EXPECT_NEAR(x(inside), 2.5, 1e-6);
    }
    VoUndo::undo();
    EXPECT_NEAR(x(last), 5, 1e-6);
    VoUndo::undo();
    EXPECT_NEAR(x(last), 10, 1e-6);
}

TEST_F(ConstructionEntities, AreNeverNameless) {
    const auto a = point(0, 0, 0), b = point(2, 0, 0);
    const std::string first = a->name();
    EXPECT_EQ(a->setName("corner"), kSuccess);
    // An empty name is answered with the name the point was first given, and the status tells that
    // the name isn't the one asked for.
    EXPECT_EQ(a->setName(""), kNameMadeUnique);
    EXPECT_EQ(a->name(), first);
}

TEST_F(ConstructionEntities, RefuseWhatMakesNone) {
    // same is a different point at a's position, and behind is on the line through a and b.
    // Neither spans a plane with those two.
    const auto a = point(0, 0, 0), b = point(2, 0, 0), same = point(0, 0, 0), behind = point(5, 0, 0);
    const double from[] = {0, 0, 0}, to[] = {4, 0, 0}, up[] = {0, 1, 1}, none[] = {0, 0, 0};
    VoConstructionPlane plane;
    VoConstructionVector arrow;
    EXPECT_EQ(plane.create(a.get(), b.get(), a.get()), kInvalidArgument);
    EXPECT_EQ(plane.create(a.get(), b.get(), same.get()), kInvalidArgument);
    EXPECT_EQ(plane.create(a.get(), b.get(), behind.get()), kInvalidArgument) << "all in a line";
    EXPECT_EQ(plane.create(a.get(), b.get(), to), kInvalidArgument) << "along the way between them";
    EXPECT_EQ(plane.create(from, from, up), kInvalidArgument);
    EXPECT_EQ(plane.create(from, to, none), kInvalidArgument);
    EXPECT_EQ(arrow.create(a.get(), same.get()), kInvalidArgument);
    EXPECT_EQ(arrow.create(a.get(), NAN, 0, 1), kInvalidArgument);
    VoSpacePoint nowhere;
    EXPECT_EQ(nowhere.create(0, INFINITY, 0), kInvalidArgument);

    // The refusals above left the plane uncreated, so this first valid create succeeds and the one
    // after it finds it taken.
    ASSERT_EQ(plane.create(from, to, up), kSuccess);
    EXPECT_EQ(plane.create(from, to, up), kAlreadyCreated);
    double axes[3][3], matrix[4][4], u, v;
    EXPECT_EQ(plane.axes(axes[0], axes[1], axes[2]), kSuccess);
    EXPECT_EQ(axes[0][0], 1);
    // The first axis runs from from to to. up is already at right angles to it, so the third axis
    // is (0, 1, 1) scaled to length 1, with sqrt(0.5) in y and z.
    EXPECT_NEAR(axes[2][2], std::sqrt(0.5), 1e-12);
    EXPECT_EQ(plane.transformationMatrix(matrix), kSuccess);
    EXPECT_EQ(matrix[3][3], 1);
    EXPECT_EQ(plane.scale(u, v), kSuccess);
    EXPECT_EQ(u, 2);
}

TEST_F(ConstructionEntities, FitCurves) {
    // Eight knots are 4 points + degree 3 + 1. The creates above use two fewer by their count,
    // with 2 knots for 2 points of degree 1.
    const double knots[] = {0, 0, 0, 0, 1, 1, 1, 1},
                 points[][4] = {{0, 0, 1, 1}, {1, 2, 1, 1}, {2, 2, 1, 1}, {3, 0, 1, 1}};
    const std::unique_ptr<VoCurve> curve(VoCurveExt::forceCreate(3, kOpen, knots, 4, points));
    ASSERT_TRUE(curve);
    VoCurve* curves[] = {curve.get()};
    for (const bool skipEnds : {false, true}) {
        // The planes come as an array that the caller has to free, hence the array form of
        // unique_ptr.
        const std::unique_ptr<VoConstructionPlane[]> planes(
            VoCurveExt::createBestFitPlane(curves, 1, 4, skipEnds));
        ASSERT_TRUE(planes);
        double a, b, c, d;
        ASSERT_EQ(planes[0].equation(a, b, c, d), kSuccess);
        // All the control points have z = 1, so the curve is flat and the fitted plane must
        // contain them exactly, with or without the ends.
        for (const auto& point : points) EXPECT_NEAR(a * point[0] + b * point[1] + c * point[2] + d, 0, 1e-9);
    }
    // The curve was never put under a node, so the test deletes it itself.
    curve->deleteObject();
}

}  // namespace
