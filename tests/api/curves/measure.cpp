// How near curves, surfaces and places come to each other, as programs ask.
#include "vorel/VoMeasure.h"

#include <cmath>
#include <memory>
#include <numbers>

#include "../surfaces.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoUniverse.h"

namespace {

class Measures : public surface_tests::Surfaces {
 protected:
    Measures() {
        VoUniverse::initialize();
        const double centre[] = {0, 0, 0}, z[] = {0, 0, 1}, x[] = {1, 0, 0}, from[] = {0, -9, 4},
                     to[] = {0, 9, 4};
        circle.createArc(centre, z, x, 2, 0, 2 * std::numbers::pi, 3, false);
        line.createLine(from, to);
        EXPECT_EQ(circleNode.create(&circle), kSuccess);
        EXPECT_EQ(lineNode.create(&line), kSuccess);
        circleNode.setTranslation(10, 0, 0);
    }

    VoCurve circle, line;
    VoCurveNode circleNode, lineNode;
};

TEST_F(Measures, AreTakenInTheWorld) {
    double t[2], p[2][3];
    // From the circle's left to the line above the origin
    EXPECT_NEAR(VoMeasure::minDist(&circle, &line, &t[0], p[0], &t[1], p[1], 0), std::hypot(8, 4), 1e-9);
    EXPECT_NEAR(p[0][0], 8, 1e-6);
    EXPECT_NEAR(p[1][2], 4, 1e-6);
    double own[3], tangent[3];
    circle.eval(t[0], false, own, tangent);
    EXPECT_NEAR(own[0], -2, 1e-6);  // its parameters are its own

    const double place[] = {10, 5, 0};
    EXPECT_NEAR(VoMeasure::minDist(&circle, place, t, p[0]), 3, 1e-9);
    EXPECT_NEAR(p[0][1], 2, 1e-9);
    EXPECT_NEAR(VoMeasure::minDist(&circle, p[0], nullptr, nullptr), 0, 1e-9);
    EXPECT_NEAR(VoMeasure::minDist(&circle, &circle, nullptr, nullptr, nullptr, nullptr, -5), 0, 1e-9);
}

TEST_F(Measures, TakeASinglePointAsOne) {
    const double place[] = {10, 0, 9}, origin[] = {0, 0, 0};
    VoCurve point;
    ASSERT_EQ(point.createPoint(place), kSuccess);
    EXPECT_NEAR(VoMeasure::minDist(&point, &circle, nullptr, nullptr, nullptr, nullptr, 0), std::hypot(2, 9),
                1e-9);
    EXPECT_NEAR(VoMeasure::minDist(&point, origin, nullptr, nullptr), std::hypot(10, 9), 1e-9);
    point.deleteObject();
}

TEST_F(Measures, OfSurfacesAreTakenInTheWorld) {
    const double centre[] = {0, 0, 0};
    const std::unique_ptr<VoSurface> ball(VoSurfaceExt::createSphere(centre, 2)),
        other(VoSurfaceExt::createSphere(centre, 1));
    VoSurfaceNode ballNode, otherNode;
    ASSERT_EQ(ballNode.create(ball.get()), kSuccess);
    ASSERT_EQ(otherNode.create(other.get()), kSuccess);
    otherNode.setTranslation(0, 0, 9);
    double uv[2][2], p[2][3];
    EXPECT_NEAR(VoMeasure::minDist(ball.get(), other.get(), &uv[0][0], &uv[0][1], p[0], &uv[1][0], &uv[1][1],
                                   p[1], 9, 9),
                6, 1e-6);
    EXPECT_NEAR(p[0][2], 2, 1e-6);
    EXPECT_NEAR(p[1][2], 8, 1e-6);

    double t;
    EXPECT_NEAR(VoMeasure::minDist(ball.get(), &line, &uv[0][0], &uv[0][1], p[0], &t, p[1], 41), 2, 1e-6);
    EXPECT_NEAR(p[1][1], 0, 1e-3);
    const double place[] = {0, 5, 9};
    EXPECT_NEAR(VoMeasure::minDist(other.get(), place, nullptr, nullptr, p[0]), 4, 1e-9);
    EXPECT_NEAR(p[0][1], 1, 1e-9);
}

TEST_F(Measures, OfWhatIsGoneAreNone) {
    VoCurve none;
    VoSurface noSurface;
    double t = 7, p[3] = {7, 7, 7};
    EXPECT_EQ(VoMeasure::minDist(&none, &line, &t, p, &t, p, 41), -1);
    EXPECT_EQ(VoMeasure::minDist(&line, &none, &t, p, &t, p, 41), -1);
    EXPECT_EQ(VoMeasure::minDist(&none, p, &t, p), -1);
    EXPECT_EQ(VoMeasure::minDist(&noSurface, &line, &t, &t, p, &t, p, 41), -1);
    EXPECT_EQ(VoMeasure::minDist(&noSurface, p, &t, &t, p), -1);
    EXPECT_EQ(VoMeasure::minDist(&line, static_cast<double*>(nullptr), &t, p), -1);
    const double nowhere[] = {NAN, 0, 0};
    EXPECT_EQ(VoMeasure::minDist(&line, nowhere, &t, p), -1);
    EXPECT_EQ(t, 7);
    EXPECT_EQ(p[0], 7);
}

}  // namespace
