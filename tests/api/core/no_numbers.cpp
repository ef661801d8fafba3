// What is no number, or has no end, never gets into the scene.
#include <cmath>
#include <functional>

#include "../nodes.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoKeyframe.h"
#include "vorel/VoParamAction.h"
#include "vorel/VoPerspectiveCamera.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceNode.h"

namespace {

// Hands NaN, infinity and numbers too large to compute with to nodes, cameras, surfaces, curves
// and keys, and expects an error from each call. The first test sets up valid objects and then
// runs a table of edits on them, once for NaN and once for infinity. The second uses a finite but
// huge number, first to create shapes and then to evaluate shapes of ordinary size.
TEST_F(Nodes, TakeNumbersOnly) {
    const Group node = make("node");
    VoPerspectiveCamera camera;
    camera.create();
    const double centre[] = {0, 0, 0}, ones[] = {1, 1, 1};
    VoSurface sphere;
    VoSurfaceNode shown;
    sphere.createSphere(centre, 1);
    shown.create(&sphere);
    const double knots[] = {0, 1}, ends[][4] = {{0.2, 0.2, 0, 1}, {0.4, 0.4, 0, 1}};
    VoCurveOnSurface line;
    line.create(1, kOpen, 2, knots, 2, ends);
    // A failure here ends the test, since line would otherwise be edited without lying on a
    // surface.
    ASSERT_EQ(sphere.addCurveOnSurface(&line), kSuccess);
    VoParamAction action;
    VoKeyframe key;
    ASSERT_EQ(action.addKeyframe(1, 2, key), kSuccess);

    for (const double none : {double(NAN), HUGE_VAL}) {
        const double three[] = {0, none, 0}, four[] = {0.3, none, 0, 1};
        // The knot setter takes a bare pointer and no length, so the array must hold at least as
        // many values as the sphere has u knots.
        const std::vector<double> many(100, none);
        // The edits capture by reference and read three, four and many, so they have to run within
        // this turn of the loop.
        const std::function<VoStatusCode()> edits[] = {
            [&] { return node->setTranslation(none, 0, 0); },
            [&] { return VoDagNodeExt::setLocalRotatePivotIn(node.get(), 0, none, 0); },
            [&] { return VoDagNodeExt::setLocalScalePivotOut(node.get(), none, 0, 0); },
            [&] { return VoDagNodeExt::setTransformation(node.get(), centre, three, ones); },
            [&] { return camera.setStereoView(true, none); },
            [&] { return camera.setFilmBack(none, 1); },
            [&] { return camera.setFocalLength(none); },
            [&] { return camera.setDepthOfField(true, none, 1); },
            [&] { return camera.setFarClippingPlane(none); },
            [&] { return sphere.setRealuKnotVector(many.data()); },
            [&] { return line.setControlPoint(1, four); },
            [&] { return VoCurve().createLine(centre, three); },
            [&] { return key.setLocation(none); },
        };
        // The distance from the start of the table names the edit that failed, such as 4 for
        // setStereoView.
        for (const auto& edit : edits)
            EXPECT_EQ(edit(), kInvalidArgument) << &edit - edits << " with " << none;
    }
}

TEST_F(Nodes, TakeNoShapesWithoutLengths) {
    // Finite, but its square would be 1e400, beyond the largest double of about 1.8e308, so a
    // length computed from squares overflows.
    constexpr double kFar = 1e200;
    const double o[] = {0, 0, 0}, x[] = {1, 0, 0}, y[] = {0, 1, 0}, far[] = {kFar, 0, 0};
    const double knots[] = {0, 1}, ends[][4] = {{0, 0, 0, 1}, {kFar, 0, 0, 1}};
    VoCurve arc;
    VoSurface sphere;
    EXPECT_EQ(arc.createPoint(far), kInvalidArgument);
    EXPECT_EQ(arc.create(1, kOpen, 2, knots, 2, ends), kInvalidArgument);
    EXPECT_EQ(sphere.createSphere(o, kFar), kFailure);

    // From here on the shapes are of unit size, and only the parameter handed to eval is out of
    // reach.
    ASSERT_EQ(arc.createArc(x, o, y, false), kSuccess);
    ASSERT_EQ(sphere.createSphere(o, 1), kSuccess);
    double P[3];
    EXPECT_EQ(arc.eval(kFar, false, P, nullptr), kFailure) << "it has no point so far beyond its ends";
    EXPECT_EQ(sphere.eval(0, kFar, false, P, nullptr, nullptr, nullptr), kFailure);
    arc.deleteObject();
    sphere.deleteObject();
}

}  // namespace
