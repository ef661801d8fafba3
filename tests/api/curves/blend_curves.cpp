// Blend curves as programs build and measure them.
#include <cmath>
#include <memory>
#include <numbers>

#include "../curve_fixture.h"
#include "vorel/VoBlendCurve.h"
#include "vorel/VoBlendPoint.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoCurvePoint.h"
#include "vorel/VoStatusHandler.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoUndo.h"

namespace {

using std::numbers::pi;
using Triple = std::array<double, 3>;
using BlendPoint = std::unique_ptr<VoBlendPoint>;

// Builds blend curves, attaches their points to curves, surfaces or each other, and checks how the
// finished curve runs. Each measurement goes through at(), which fetches the node and curve anew
// and reads position, tangent and radius at a blend point's parameter. So a check made after an
// edit, undo or redo sees the curve as it is then, and expectNear compares the result coordinate
// by coordinate. The tests lean on order: attach before measuring, and detach before deleting what
// a point lay on.
struct BlendCurves : Curves {
    /// How the curve runs where one of its points lies.
    struct Place {
        Triple position{}, tangent{};
        // Radius of curvature: a blend that goes on from an arc of radius 2 with its curvature
        // reads 2 here.
        double radius = 0;
    };
    // Turns the point's number into a parameter and sets a probe on the curve there. Failures are
    // only recorded, so a caller still gets a place, perhaps a zeroed one, and its own comparisons
    // run too.
    static Place at(const VoBlendCurve& blend, int number) {
        Place place;
        double t = 0;
        VoCurvePoint probe;
        EXPECT_EQ(blend.param(number, t), kSuccess);
        const std::unique_ptr<VoCurveNode> node(blend.curveNode());
        // Without a node the curve is null as well, so the failure shows in the status of
        // probe.create and not as a crash here.
        const std::unique_ptr<VoCurve> curve(node ? node->curve() : nullptr);
        EXPECT_EQ(probe.create(curve.get(), t), kSuccess);
        probe.worldPosition(place.position[0], place.position[1], place.position[2]);
        probe.tangent(place.tangent[0], place.tangent[1], place.tangent[2]);
        probe.radius(place.radius);
        // The values are copied out by now, and deleting the probe keeps repeated measuring from
        // piling up curve points.
        probe.deleteObject();
        return place;
    }
    static void expectNear(const Triple& a, const Triple& b, double sign = 1) {
        for (int k = 0; k < 3; ++k) EXPECT_NEAR(a[k], sign * b[k], 1e-6) << k;
    }
};

TEST_F(BlendCurves, GoOnFromCurvesAndSurfaces) {
    // Half a circle of radius 2 about the origin, from (2, 0, 0) over (0, 2, 0), and a standing cylinder of radius 3 at x = 20
    const double origin[] = {0, 0, 0}, up[] = {0, 0, 1}, right[] = {1, 0, 0};
    const double bottom[] = {20, 0, 0}, top[] = {20, 0, 6};
    VoCurve arc;
    VoCurveNode arcNode;
    ASSERT_EQ(arc.createArc(origin, up, right, 2, 0, pi, 3, false), kSuccess);
    show(arc, arcNode);
    VoSurface cylinder;
    VoSurfaceNode surface;
    ASSERT_EQ(cylinder.createCylinder(bottom, top, 3), kSuccess);
    surface.create(&cylinder);

    // Only the last place is already right: 20 - 3 = 17 puts it on the cylinder, half way up its
    // height of 6. The first one moves to the arc when it is attached.
    const double places[][3] = {{0, 0, 0}, {8, 3, 3}, {17, 0, 3}};
    VoBlendCurve blend;
    // A failed ASSERT leaves only this lambda, not the test. The undo step lives as long as the
    // call, so creation and attachments fall into one step.
    const auto build = [&] {
        const VoUndoStep step("Blend");
        ASSERT_EQ(blend.create(5, VoBlendCurve::kByDistance, 3, places), kSuccess);
        const BlendPoint start(blend.getPoint(0)), end(blend.getPoint(2));
        // The knot vectors are written into the caller's memory, so both must have their full size
        // before they are filled.
        std::vector<double> u(cylinder.uNumberOfKnots()), v(cylinder.vNumberOfKnots());
        cylinder.uKnotVector(u.data());
        cylinder.vKnotVector(v.data());
        ASSERT_EQ(start->attachConstraint(&arc, 0), kSuccess);
        ASSERT_EQ(start->setConstraintContinuityType(VoBlendPoint::kCurvature), kSuccess);
        // Attaching takes surface parameters, here half way along v, which is z = 3. The setPoint
        // that follows fixes the place round the cylinder, whatever angle u.front() stands for.
        ASSERT_EQ(end->attachConstraint(&cylinder, u.front(), (v.front() + v.back()) / 2), kSuccess);
        ASSERT_EQ(end->setPoint(17, 0, 3), kSuccess);
    };
    build();
    // x is how far the arc has been moved. With -3 the start must be at (-1, 0, 0), while the end
    // stays on the cylinder.
    const auto expectJoined = [&](double x) {
        const Place start = at(blend, 0), end = at(blend, 2);
        expectNear(start.position, {x + 2, 0, 0});
        // The arc leaves (2, 0, 0) towards +y, and the blend goes on from it the other way, so it
        // starts towards -y.
        expectNear(start.tangent, {0, -1, 0});
        EXPECT_NEAR(start.radius, 2, 1e-6);
        expectNear(end.position, {17, 0, 3});
        // At (17, 0, 3) the cylinder's normal runs along x, so a tangent without an x part lies in
        // the tangent plane.
        EXPECT_NEAR(end.tangent[0], 0, 1e-6) << "in the tangent plane";
    };
    expectJoined(0);
    {
        // The braces close the step before the checks, so the single undo below takes back the
        // move and leaves the blend standing.
        const VoUndoStep step("Move");
        arcNode.setTranslation(-3, 0, 0);
    }
    expectJoined(-3);
    ASSERT_TRUE(VoUndo::undo());
    expectJoined(0);
    ASSERT_TRUE(VoUndo::redo());
    expectJoined(-3);

    const BlendPoint end(blend.getPoint(2));
    VoObject* object = nullptr;
    double p1, p2;
    // The point reports the surface's node, though the surface itself was passed to
    // attachConstraint. The caller owns the returned wrapper; deleting it leaves the surface in
    // place, which is still needed below.
    ASSERT_EQ(end->attachedTo(object, p1, p2), kSuccess);
    EXPECT_TRUE(VoFriend::areEqual(object, &surface));
    delete object;
    ASSERT_EQ(end->disassociateConstraint(), kSuccess);
    // Nothing is attached after the first call, so a second detaching fails, and so does asking
    // what the point lies on.
    EXPECT_EQ(end->disassociateConstraint(), kFailure);
    EXPECT_EQ(end->attachedTo(object, p1, p2), kFailure);

    surface.deleteObject();
    EXPECT_TRUE(VoIsValid(&blend)) << "nothing lies on it any more";
    // The start still hangs on the arc, so deleting the arc's node takes the whole blend with it,
    // including the end point that was detached before.
    arcNode.deleteObject();
    EXPECT_FALSE(VoIsValid(&blend));
    EXPECT_FALSE(VoIsValid(end.get()));
}

// Three points on the x axis, so the curve runs along (1, 0, 0) until its middle point is given a
// direction.
TEST_F(BlendCurves, TakeDirections) {
    const double places[][3] = {{0, 0, 0}, {5, 0, 0}, {10, 0, 0}};
    VoBlendCurve blend;
    ASSERT_EQ(blend.create(5, VoBlendCurve::kEven, 3, places), kSuccess);
    const BlendPoint middle(blend.getPoint(1));
    // A tangent is taken only once the point has a direction type; until then it is refused with
    // 5009.
    EXPECT_EQ(middle->setTangent(0, 1, 0), kInvalidArgument);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 5009);
    EXPECT_EQ(middle->setInterpolationDirectionType(VoBlendPoint::kGeometry), kInvalidArgument);
    ASSERT_EQ(middle->setInterpolationDirectionType(VoBlendPoint::kWorld), kSuccess);
    // Switching to world directions alone doesn't bend the curve.
    expectNear(at(blend, 1).tangent, {1, 0, 0});
    ASSERT_EQ(middle->setTangent(-3, 4, 0), kSuccess);
    // (-3, 4, 0) has length 5 and becomes (-0.6, 0.8, 0). That points against the curve's run, so
    // the opposite way along the same line is used.
    expectNear(at(blend, 1).tangent, {0.6, -0.8, 0});
    ASSERT_EQ(middle->setDirectionType(VoBlendPoint::kRay), kSuccess);
    // As a ray the direction counts with its sign, so the curve now passes the point the way it
    // was given.
    expectNear(at(blend, 1).tangent, {-0.6, 0.8, 0});
    EXPECT_EQ(middle->setTangent(0, 0, 0), kInvalidArgument);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 5008);
}

TEST_F(BlendCurves, HangOnEachOther) {
    // The second curve starts at (5, 3, 0), exactly where the first has its middle point, so the
    // attachment below joins them without a jump.
    const double first[][3] = {{0, 0, 0}, {5, 3, 0}, {10, 0, 0}},
                 second[][3] = {{5, 3, 0}, {5, 9, 4}, {0, 12, 0}};
    VoBlendCurve ground, blend;
    ASSERT_EQ(ground.create(5, VoBlendCurve::kByDistance, 3, first), kSuccess);
    ASSERT_EQ(blend.create(5, VoBlendCurve::kByDistance, 3, second), kSuccess);
    const BlendPoint master(ground.getPoint(1)), slave(blend.getPoint(0));
    const std::unique_ptr<VoCurveNode> node(ground.curveNode());
    const std::unique_ptr<VoCurve> curve(node->curve());
    double t;
    ASSERT_EQ(master->param(t), kSuccess);
    // The point would hang on the curve it shapes itself, which is refused with 5035.
    EXPECT_EQ(master->attachConstraint(curve.get(), t), kFailure);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 5035);
    ASSERT_EQ(slave->attachConstraint(curve.get(), t), kSuccess);
    EXPECT_TRUE(slave->isSlave());
    // The point isn't a slave, so there is no bond to turn round.
    EXPECT_EQ(master->makeMaster(), kFailure);
    ASSERT_EQ(master->setPoint(5, 4, 1), kSuccess);
    expectNear(at(blend, 0).position, {5, 4, 1});

    // The bond is turned round: from here the blend's start leads and the middle of ground follows
    // it.
    ASSERT_EQ(slave->makeMaster(), kSuccess);
    EXPECT_FALSE(slave->isSlave());
    EXPECT_TRUE(master->isSlave());
    ASSERT_EQ(slave->setPoint(6, 2, 0), kSuccess);
    expectNear(at(ground, 1).position, {6, 2, 0});
}

TEST_F(BlendCurves, FollowACurveOnSurfaceAtOnce) {
    const double bottom[] = {0, 0, 0}, top[] = {0, 0, 6}, knots[] = {0, 1};
    // The line keeps u at 1 while v goes from 1 to 5. Moving its first point to u = 2 slides the
    // blend's start round the cylinder at the same height.
    const double line[][4] = {{1, 1, 0, 1}, {1, 5, 0, 1}}, moved[] = {2, 1, 0, 1};
    VoSurface cylinder;
    VoSurfaceNode surface;
    ASSERT_EQ(cylinder.createCylinder(bottom, top, 3), kSuccess);
    ASSERT_EQ(surface.create(&cylinder), kSuccess);
    VoCurveOnSurface drawn;
    ASSERT_EQ(drawn.create(1, kOpen, 2, knots, 2, line), kSuccess);
    ASSERT_EQ(cylinder.addCurveOnSurface(&drawn), kSuccess);

    const double places[][3] = {{9, 0, 0}, {9, 9, 3}};
    VoBlendCurve blend;
    ASSERT_EQ(blend.create(3, VoBlendCurve::kByDistance, 2, places), kSuccess);
    const BlendPoint start(blend.getPoint(0));
    ASSERT_EQ(start->attachConstraint(&drawn, 0), kSuccess);
    const Triple before = at(blend, 0).position;
    ASSERT_EQ(drawn.setControlPoint(0, moved), kSuccess);
    Triple now{};
    // The point is asked before the curve is measured, so it must have followed the edit by
    // itself; the curve then has to agree with it.
    start->point(now[0], now[1], now[2]);
    // Only u has changed, so the movement shows in x and y and not in z.
    EXPECT_GT(std::hypot(now[0] - before[0], now[1] - before[1]), 0.1);
    expectNear(at(blend, 0).position, now);
}

/// The seam of a surface is a place like any other.
TEST_F(BlendCurves, StartOnWhatHasRunOverASeam) {
    const double bottom[] = {0, 0, 0}, top[] = {0, 0, 6}, knots[] = {0, 1};
    VoSurface cylinder;
    VoSurfaceNode surface;
    ASSERT_EQ(cylinder.createCylinder(bottom, top, 3), kSuccess);
    ASSERT_EQ(surface.create(&cylinder), kSuccess);
    double d[4];
    VoSurfaceExt::domain(&cylinder, d);
    // The line starts a tenth of the way round before the seam and ends a tenth beyond it, outside
    // the surface's own range of u.
    const double round = d[2] - d[0],
                 line[][4] = {{d[2] - 0.1 * round, d[1], 0, 1}, {d[2] + 0.1 * round, d[1], 0, 1}};
    VoCurveOnSurface drawn;
    ASSERT_EQ(drawn.create(1, kOpen, 2, knots, 2, line), kSuccess);
    ASSERT_EQ(cylinder.addCurveOnSurface(&drawn), kSuccess);

    const double places[][3] = {{9, 0, 0}, {9, 9, 3}};
    VoBlendCurve blend;
    ASSERT_EQ(blend.create(3, VoBlendCurve::kByDistance, 2, places), kSuccess);
    const BlendPoint start(blend.getPoint(0));
    ASSERT_EQ(start->attachConstraint(&drawn, 0.8), kSuccess);
    ASSERT_EQ(start->setConstraintContinuityType(VoBlendPoint::kTangent), kSuccess);
    Triple there{}, along{}, aside{};
    // At 0.8 the line is at -0.1 + 0.8 * 0.2 = 0.06 of a round past the seam, which is the same
    // place as 0.06 from the start of the range.
    ASSERT_EQ(
        cylinder.eval(d[0] + 0.06 * round, d[1], true, there.data(), along.data(), aside.data(), nullptr),
        kSuccess);
    const Place found = at(blend, 0);
    expectNear(found.position, there);
    // A cross product of zero means parallel; either sense along u will do.
    EXPECT_NEAR(std::abs(found.tangent[0] * along[1] - found.tangent[1] * along[0]), 0, 1e-6);
}

TEST_F(BlendCurves, RefuseWhatMakesNoSense) {
    // The near points are about 0.0087 apart, too close for a curve between them.
    const double near[][3] = {{0, 0, 0}, {0.005, 0.005, 0.005}}, apart[][3] = {{0, 0, 0}, {1, 0, 0}};
    const auto odd = static_cast<VoBlendCurve::VoKnotSpacingType>(2);
    VoBlendCurve blend;
    EXPECT_EQ(blend.create(4, VoBlendCurve::kByDistance), kInvalidArgument);
    EXPECT_EQ(blend.create(3, odd), kFailure);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 4004);
    EXPECT_EQ(blend.create(3, VoBlendCurve::kByDistance, 2, near), kInvalidArgument);
    // None of the refused calls may leave a curve behind.
    EXPECT_EQ(VoUniverse::numberOfBlendCurves(), 0);
    ASSERT_EQ(blend.create(3, VoBlendCurve::kByDistance, 2, apart), kSuccess);
    // The wrapper already holds a curve. The call fails with 4002 and must not replace it.
    EXPECT_EQ(blend.create(3, VoBlendCurve::kByDistance), kFailure);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 4002);
    // There is no next blend curve, and the wrapper must stay on the one it has.
    EXPECT_EQ(blend.nextD(), kFailure);
    EXPECT_TRUE(VoIsValid(&blend));
    double places[9];
    // Three points are asked of a curve that has two. The call fails but has filled in those that
    // exist: places[3] is the second point's x, which is 1.
    EXPECT_EQ(blend.points(3, places), kFailure);
    EXPECT_EQ(places[3], 1);
}

}  // namespace
