// How far meshes lie from each other, and where a ball touches them.
#include <gtest/gtest.h>

#include <cmath>

#include "base/progress.h"
#include "bodies.h"
#include "meshes/contact.h"
#include "meshes/deviation.h"

using qxGeom::CompactMesh;

namespace {

// The 40 is the number of squares along each edge of the cube that becomes the ball, fine enough
// that its flat facets stay well within the tolerance of 0.02 below.
CompactMesh ball(double radius, double x = 0) {
    return ballMesh(40, radius, {x, 0, 0});
}
/// 40 by 40 around the origin, in squares of one unit.
template <class Height>
CompactMesh ground(const Height& height) {
    return sheetMesh(40, 40, [&](double u, double v) {
        // Rounding removes what dividing by 40 and multiplying again may add, so vertices lie on
        // whole numbers that valueAt can compare exactly: u = 0.75 gives x = 10.
        const double x = std::round(40 * u) - 20, y = std::round(40 * v) - 20;
        return qxLinear::Point(x, y, height(x, y));
    });
}

// Takes the first vertex with exactly this x and y and ignores its height, so in appended meshes
// the earlier one wins.
float valueAt(const CompactMesh& mesh, const std::vector<float>& values, float x, float y) {
    for (size_t i = 0; i < values.size(); ++i)
        if (mesh.vertices[i][0] == x && mesh.vertices[i][1] == y) return values[i];
    // NAN is neither equal nor near to anything, so a missing vertex or an empty result fails the
    // expectation.
    return NAN;
}

}  // namespace

TEST(Deviation, OfBallsIsThatOfTheirRadii) {
    const CompactMesh small = ball(10), large = ball(12);
    // Outside of the reference counts as positive, inside as negative: 12 - 10 = 2 here, 10 - 12 =
    // -2 below.
    for (const float value : meshDeviation(large, {&small, 1})) ASSERT_NEAR(value, 2, 0.02);
    for (const float value : meshDeviation(small, {&large, 1})) ASSERT_NEAR(value, -2, 0.02);
}

TEST(Deviation, CountsFromTheNearestReference) {
    const CompactMesh references[] = {ball(1, -10), ball(3, 10), {}};
    const CompactMesh flat = ground([](double, double) { return 0.0; });
    const std::vector<float> values = meshDeviation(flat, references);
    // The middle of the first ball is 10 away and its radius is 1, which leaves 9.
    EXPECT_NEAR(valueAt(flat, values, -20, 0), 9, 0.02);
    EXPECT_NEAR(valueAt(flat, values, 10, 0), -3, 0.02);
    // Both balls are 10 away by their middles, so 10 - 1 = 9 competes with 10 - 3 = 7 and the
    // smaller wins. The empty third reference must not disturb this.
    EXPECT_NEAR(valueAt(flat, values, 0, 0), 7, 0.02);
    // With nothing but an empty mesh to measure from there are no values, rather than infinite
    // ones.
    EXPECT_TRUE(meshDeviation(flat, {references + 2, 1}).empty());
    qxUtil::Progress progress;
    progress.cancel();
    EXPECT_TRUE(meshDeviation(flat, references, &progress).empty());
}

TEST(Contact, ABallTouchesAGrooveThatIsWiderThanItself) {
    // Round, with a radius of 8 at its bottom
    const CompactMesh groove = ground([](double x, double) { return x * x / 16; });
    // A ball of 6 fits into the bottom, one of 12 rests on the slopes and leaves the bottom
    // untouched.
    for (const auto& [radius, expected] :
         {std::pair(6.0, qxGeom::kTouchesSmooth), {12.0, qxGeom::kCannotTouch}}) {
        const auto values = meshContact(groove, {.ballRadius = radius, .accuracy = 0.05});
        EXPECT_EQ(valueAt(groove, values, 0, 0), expected) << radius;
        // Far up the slope the parabola is nearly straight, so both balls reach it.
        EXPECT_EQ(valueAt(groove, values, 18, 0), qxGeom::kTouchesSmooth) << radius;
    }
}

TEST(Contact, RidgesAreEdgesWhereTheyAreSharp) {
    for (const auto& [radius, expected] :
         {std::pair(2.0, qxGeom::kTouchesEdge), {10.0, qxGeom::kTouchesSmooth}}) {
        const double r = radius;  // of the ridge
        const CompactMesh ridge =
            ground([=](double x, double) { return std::sqrt(r * r + x * x / 4) * -1; });  // bends by 1 / 4r
        // The crest has a radius of 4r: 8 is below the edge radius of 12 and counts as an edge, 40
        // is above it and counts as smooth.
        const auto values = meshContact(ridge, {.ballRadius = 20, .edgeRadius = 12});
        EXPECT_EQ(valueAt(ridge, values, 0, 0), expected) << radius;
        EXPECT_EQ(valueAt(ridge, values, 18, 0), qxGeom::kTouchesSmooth);
    }
}

TEST(Contact, PanelsThatNearlyMeetAreOneWhereTheyAgree) {
    for (const double slope : {0.0, 1.0}) {
        CompactMesh panels = ground([](double, double) { return 0.0; });
        CompactMesh other = ground([=](double x, double) { return -slope * (x + 20); });
        // Moves the second panel from -20..20 to 20.05..60.05, which leaves a gap of 0.05. Its
        // near border has height 0 for either slope, so only the direction differs there.
        for (auto& v : other.vertices) v[0] += 40.05F;
        meshAppend(panels, other);
        const auto values = meshContact(panels, {.ballRadius = 20});
        EXPECT_EQ(valueAt(panels, values, 20, 0), slope > 0 ? qxGeom::kTouchesEdge : qxGeom::kTouchesSmooth);
        EXPECT_EQ(valueAt(panels, values, 10, 0), qxGeom::kTouchesSmooth);
    }
}
