// Holes through one wall of a tube or a ball stay one hole in that wall, wherever what cuts them goes: over seams and poles, and away.
#include <array>
#include <cmath>
#include <memory>
#include <numbers>
#include <vector>

#include "../surfaces.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoMeasure.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoUniverse.h"

namespace {

using Place = std::array<double, 3>;
constexpr Place kMiddle = {0, 0, 0};

// The tests cut holes into a curved wall with a pin, a ball or a projected ring, then move the
// cutter and look at the wall again. Both objects are placed in the scene first, then intersected
// or projected, and then a point on the wall is picked to choose the piece that goes. The area
// tells how much is missing, and isThere() tells whether it is missing in the right wall.
class HolesInWalls : public surface_tests::Surfaces {
 protected:
    HolesInWalls() { VoUniverse::initialize(); }

    // The place is given in space and the nearest point of the wall is picked, so callers need no
    // knowledge of its parameters. The assertion ends this helper alone, not the test that calls
    // it.
    void cut(const Place& place) {
        double u, v;
        VoMeasure::minDist(&wall, place.data(), &u, &v, nullptr);
        ASSERT_EQ(wall.trim(1, &u, &v, false), kSuccess);
    }
    double area() const {
        double area = 0;
        EXPECT_EQ(wall.area(area, true, 1e-3), kSuccess);
        return area;
    }
    bool isThere(const Place& place) const {
        double u, v;
        VoMeasure::minDist(&wall, place.data(), &u, &v, nullptr);
        return wall.isPointActive(u, v);
    }

    VoSurface wall, pin;
    VoSurfaceNode wallNode, pinNode;
};

/// A pin through both walls of a tube.
TEST_F(HolesInWalls, StayThereWhileTheirPinIsTurnedOrLeaves) {
    struct Step {
        double angle, height;
    };
    // Each way starts with the placement at which the hole is cut. Some lead past a full turn,
    // others lift the pin off the tube and bring it back before it turns on.
    const std::vector<std::vector<Step>> ways = {
        {{90, 0}, {180, 0}, {225, 0}},
        {{180, 0}, {225, 0}, {270, 0}, {315, 0}, {360, 0}, {405, 0}},
        {{90, 0}, {90, 40}, {90, 0}, {120, 0}},
        {{0, 0}, {0, 40}, {0, 0}, {30, 0}},
    };
    for (const std::vector<Step>& way : ways) {
        const double from[] = {0, 0, -15}, to[] = {0, 0, 15}, tip[] = {-15, 0, 0}, head[] = {15, 0, 0};
        ASSERT_EQ(wall.createCylinder(from, to, 10), kSuccess);
        ASSERT_EQ(pin.createCylinder(tip, head, 3), kSuccess);
        wallNode.create(&wall), pinNode.create(&pin);
        const double whole = area();
        double hole = 0;
        for (const Step& step : way) {
            SCOPED_TRACE(testing::Message()
                         << "from " << way[0].angle << ": " << step.angle << ", " << step.height);
            pinNode.setRotation(0, 0, step.angle), pinNode.setTranslation(0, 0, step.height);
            const double angle = step.angle * std::numbers::pi / 180;
            // The point where the end of the pin that began at positive x passes through the wall.
            // The pin cuts the opposite wall as well, so its two ends must not be confused when it
            // turns.
            const Place place = {10 * std::cos(angle), 10 * std::sin(angle), 0};
            // No hole has been measured yet, so this is the first step of the way. The piece is
            // cut once and its size serves for all later steps.
            if (hole == 0) {
                ASSERT_EQ(wall.intersect(&pin, true), kSuccess);
                cut(place);
                hole = whole - area();
            }
            // Lifted by 40, the pin spans 37 to 43 in height while the tube ends at 15. The wall
            // is whole until the pin returns.
            const bool isAway = step.height > 20;
            EXPECT_NEAR(whole - area(), isAway ? 0 : hole, 0.01);
            // A hole in the opposite wall would have the same area, so the point is checked too.
            EXPECT_EQ(isThere(place), isAway);
        }
        wallNode.deleteObject(), pinNode.deleteObject();
    }
}

/// The ball's far wall lies beyond the open end of the pin.
TEST_F(HolesInWalls, AreCutByPinsThatBeginInABall) {
    const double head[] = {0, 0, 15};
    ASSERT_EQ(wall.createSphere(kMiddle.data(), 10), kSuccess);
    ASSERT_EQ(pin.createCylinder(kMiddle.data(), head, 4), kSuccess);
    wallNode.create(&wall), pinNode.create(&pin);
    const double whole = area();
    ASSERT_EQ(wall.intersect(&pin, true), kSuccess);
    cut({0, 0, 10});
    // The pin of radius 4 meets the ball of radius 10 at a height of sqrt(100 - 16), and the cap
    // above that is 2 * pi * r * h, about 52.5.
    const double cap = 2 * std::numbers::pi * 10 * (10 - std::sqrt(84.));
    for (const double angle : {0., 30., 40., 90., 130., 180., 270., 45.}) {
        pinNode.setRotation(0, angle, 0);
        EXPECT_NEAR(whole - area(), cap, 0.01 * cap) << angle;
    }
}

/// As that of half a car that was mirrored by its vertices.
TEST_F(HolesInWalls, StayThereWhicheverWayTheirCutterFaces) {
    const double from[] = {0, 0, -15}, to[] = {0, 0, 15}, centre[] = {10, 0, 0};
    for (const bool isKnobTurned : {false, true})
        for (const bool isWallTurned : {false, true}) {
            SCOPED_TRACE(testing::Message() << isKnobTurned << isWallTurned);
            ASSERT_EQ(wall.createCylinder(from, to, 10), kSuccess);
            ASSERT_EQ(pin.createSphere(centre, 3), kSuccess);
            wallNode.create(&wall), pinNode.create(&pin);
            // Both are turned before they are intersected, so the cut is made with each of the
            // four pairings of directions.
            ASSERT_EQ(pin.reverseDirection(isKnobTurned, false), kSuccess);
            ASSERT_EQ(wall.reverseDirection(isWallTurned, false), kSuccess);
            ASSERT_EQ(wall.intersect(&pin, true), kSuccess);
            cut({10, 0, 0});
            const double left = area();
            // The tube is the same all along its axis, so the hole keeps its size. It reached from
            // -3 to 3 and now reaches from 2 to 8, which puts the point at 5 inside it.
            pinNode.setTranslation(0, 0, 5);
            EXPECT_NEAR(area(), left, 0.01);
            EXPECT_FALSE(isThere({10, 0, 5}));
            wallNode.deleteObject(), pinNode.deleteObject();
        }
}

/// Both walls are cut, and become one hole over the tube's outline.
TEST_F(HolesInWalls, MayMeetOverTheOutline) {
    const double from[] = {0, 0, -15}, to[] = {0, 0, 15}, centre[] = {0, -20, 0}, beside[] = {2.5, -20, 0},
                 way[] = {0, -1, 0};
    VoCurve ring;
    VoCurveNode ringNode;
    ASSERT_EQ(wall.createCylinder(from, to, 10), kSuccess);
    ASSERT_EQ(ring.createArc(centre, way, beside, 2.5, 0, 2 * std::numbers::pi, 3, true), kSuccess);
    wallNode.create(&wall), ringNode.create(&ring);
    const double whole = area();
    ASSERT_EQ(wall.project(&ringNode, way, true), kSuccess);
    double u[2], v[2];
    // The ring lies outside the tube, and its projection along y is expected to cut the walls at
    // -10 and 10. Both picks go into one trim.
    const Place places[] = {{0, -10, 0}, {0, 10, 0}};
    for (const int i : {0, 1}) VoMeasure::minDist(&wall, places[i].data(), &u[i], &v[i], nullptr);
    ASSERT_EQ(wall.trim(2, u, v, false), kSuccess);
    const double holes = whole - area();
    // At 9 the ring reaches from 6.5 to 11.5, past the outline at 10, so the two holes join. Going
    // back to 0 must part them again.
    for (const double x : {3., -3., 6., 9., 0.}) {
        ringNode.setTranslation(x, 0, 0);
        // The points are where the ring's middle meets the walls: for x = 6 they are at y = -8 and
        // 8.
        EXPECT_FALSE(isThere({x, -std::sqrt(100 - x * x), 0})) << x;
        EXPECT_FALSE(isThere({x, std::sqrt(100 - x * x), 0})) << x;
    }
    // The size is compared at the end alone, with the ring back at 0, since the holes grow as they
    // near the outline.
    EXPECT_NEAR(whole - area(), holes, 0.01);
}

}  // namespace
