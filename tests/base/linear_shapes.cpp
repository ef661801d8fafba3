/*
 * Checks vectors, lines, planes, cylinders and ranges, above all in their degenerate cases.
 * Meetings return an optional that is empty where there is no definite answer, as for parallel
 * lines or a direction of zero length. Parameters count in multiples of a line's or plane's own
 * vectors, so they depend on how long those are.
 */
#include "base/linear.h"

#include <gtest/gtest.h>

using namespace qxLinear;

namespace {

TEST(LinearVectors, DirectionsOfDegenerateVectors) {
    // The square of 1e-100 is 1e-200, which a double can hold; the square of 1e-200 underflows to
    // 0, so no length is left to divide by.
    Vector zero, tiny(1e-100, 0, 0), lost(1e-200, 0, 0),
        endless(std::numeric_limits<double>::infinity(), 0, 0);
    EXPECT_FALSE(zero.normalize());
    EXPECT_FALSE(lost.normalize());
    EXPECT_FALSE(endless.normalize());
    EXPECT_TRUE(tiny.normalize());
    EXPECT_EQ(tiny, Vector(1, 0, 0));

    // A normal made from a zero vector stays zero, is parallel to nothing and causes no NaN.
    const Normal none{Vector()};
    EXPECT_EQ(none, Vector());
    EXPECT_FALSE(isParallel(none, Normal::xAxis));
    EXPECT_EQ(angle(zero, tiny), 0.0);
}

TEST(LinearVectors, StoredNormalsKeepTheirBits) {
    const Normal written(1, 2, 3);
    Normal read;
    // Normalising again could change the last bits, so components that already form a unit vector
    // must be taken as they are.
    EXPECT_TRUE(read.set(written.data()));
    EXPECT_EQ(read, written);
}

TEST(LinearVectors, OrthogonalVectorIsAUnitAtRightAngles) {
    EXPECT_EQ(Vector(0, 0, 5).orthogonalVector(), Vector(1, 0, 0));
    // The zero vector is among them: it too must yield a unit vector. The wide tolerance for the
    // dot product allows for the length of 1e5.
    for (const Vector& v : {Vector(1, 1, 1), Vector(1e-9, 1, 0), Vector(-3, 1e5, 2), Vector(0, 0, 0)}) {
        const Vector u = v.orthogonalVector();
        EXPECT_NEAR(u.length(), 1.0, 1e-15);
        EXPECT_NEAR(dot(u, v), 0.0, 1e-10);
    }
    // Noise in x must not tip the choice between x and y, or nearly equal directions would give
    // results a quarter turn apart.
    for (const double rounded : {-1e-15, 0., 1e-15})
        EXPECT_NEAR(Vector(rounded, 0, 1).orthogonalVector()[0], 1, 1e-12) << "x and y stand across z alike";
}

TEST(LinearVectors, AnglesAreExactWhereACosineIsNot) {
    // The cosine of 1e-9 differs from 1 by 5e-19, which rounds away, so an arc cosine would give
    // 0.
    EXPECT_NEAR(angle(Vector(1, 0, 0), Vector(5, 5e-9, 0)), 1e-9, 1e-20);
    EXPECT_NEAR(angle(Vector(1, 0, 0), Vector(-1, 0, 0)), std::numbers::pi, 1e-15);
    EXPECT_TRUE(isParallel(Normal(1, 0, 0), Normal(-1, 1e-5, 0)));
    EXPECT_FALSE(isParallel(Normal(1, 0, 0), Normal(1, 1e-3, 0)));
}

TEST(LinearVectors, ADifferenceOfTheToleranceIsTooMuch) {
    const double nan = std::numeric_limits<double>::quiet_NaN();
    // The comparison is strict, and a NaN fails it, even against another NaN.
    EXPECT_FALSE(equivalent(1.0, 1.5, 0.5));
    EXPECT_TRUE(equivalent(1.5, 1.0, 0.50001));
    EXPECT_FALSE(equivalent(Point(0, 0, nan), Point(0, 0, nan), 1.0));
    EXPECT_FALSE(equivalent(Point2(0, 0), Point2(0, 1), 1.0));
}

TEST(LinearMeetings, LineAndPlane) {
    const Plane floor(Point(9, 9, 2), Normal::zAxis);
    const std::optional<Point> hit = intersect(ParamLine(Point(0, 0, 0), Vector(3, 0, 1)), floor);
    ASSERT_TRUE(hit);
    EXPECT_TRUE(equivalent(*hit, Point(6, 0, 2), 1e-12));
    // A line within the plane meets it everywhere, so no single point is returned.
    EXPECT_FALSE(intersect(ParamLine(Point(0, 0, 2), Vector(1, 1, 0)), floor));
    EXPECT_FALSE(intersect(ParamLine(Point(0, 0, 0), Vector(0, 0, 0)), floor));
    // The tolerance is about the angle: how long the vector is doesn't matter.
    for (const double length : {1e-8, 1.0, 1e8}) {
        EXPECT_TRUE(intersect(ParamLine(Point(), Vector(1, 0, 0.02) * length), floor, 0.01));
        EXPECT_FALSE(intersect(ParamLine(Point(), Vector(1, 0, 0.005) * length), floor, 0.01));
    }
}

TEST(LinearMeetings, LineAndLine) {
    const ParamLine x(Point(-4, 0, 0), Vector(0.5, 0, 0));
    // The crossing is at parameter 12 of the first line and -1 of the second: lines reach beyond
    // their start and end.
    const std::optional<Point> crossing = intersect(x, ParamLine(Point(3, 5, 0), Vector(1, 5, 0)));
    ASSERT_TRUE(crossing);
    EXPECT_TRUE(equivalent(*crossing, Point(2, 0, 0), 1e-12));
    // The lines pass at heights 0 and 2 without touching; the answer is the middle of the shortest
    // link between them.
    const std::optional<Point> passing = intersect(x, ParamLine(Point(1, 5, 2), Vector(0, -3, 0)));
    ASSERT_TRUE(passing);
    EXPECT_TRUE(equivalent(*passing, Point(1, 0, 1), 1e-12));
    EXPECT_FALSE(intersect(x, ParamLine(Point(0, 1, 0), Vector(-7, 0, 0))));
    EXPECT_FALSE(intersect(x, ParamLine(Point(0, 1, 0), Vector())));
}

TEST(LinearMeetings, LineAndCylinder) {
    const Line axis(Point(0, 0, 100), Normal(0, 0, -1));
    // A slanted segment from inside the cylinder out of it: only its far crossing lies on it.
    const ParamLine out(Point(0, 0, 0), Point(4, 0, 3));
    // With x = 4t, the radius of 2 is met at t = -0.5 and 0.5, and z plays no part. Both crossings
    // are returned, also the one outside the segment from 0 to 1.
    const std::optional<Range1d> crossings = intersectCylinder(out, axis, 2.0);
    ASSERT_TRUE(crossings);
    EXPECT_NEAR(crossings->min(), -0.5, 1e-12);
    EXPECT_NEAR(crossings->max(), 0.5, 1e-12);
    EXPECT_FALSE(intersectCylinder(ParamLine(Point(0, 3, 0), Vector(1, 0, 0)), axis, 2.0));
    EXPECT_FALSE(intersectCylinder(ParamLine(Point(1, 0, 0), Vector(0, 0, 1)), axis, 2.0));
    EXPECT_FALSE(intersectCylinder(ParamLine(Point(1, 0, 0), Vector()), axis, 2.0));
}

TEST(LinearMeetings, ParametersOfTheNearestPoint) {
    const ParamPlane slanted(Point(1, 1, 1), Vector(2, 0, 0), Vector(1, 3, 0));
    // The two directions are not at right angles, so projecting on each alone would fail: the
    // first would give -3 / 4 instead of 0.25. The lift by 8 is along the normal and must not
    // count.
    const Point2 uv = projectParam(slanted.eval(0.25, -2) + Vector(0, 0, 8), slanted);
    EXPECT_TRUE(equivalent(uv, Point2(0.25, -2), 1e-12));
    // Parallel directions span no plane, and the parameters fall back to 0.
    EXPECT_EQ(projectParam(Point(5, 5, 5), ParamPlane(Point(), Vector(1, 0, 0), Vector(2, 0, 0))), Point2());
    EXPECT_EQ(projectParam(Point(3, 7, 0), ParamLine(Point(1, 0, 0), Point(5, 0, 0))), 0.5);
}

TEST(LinearRanges, StartEmptyAndGrow) {
    Range3d range;
    EXPECT_TRUE(range.isEmpty());
    // Negating an empty range must not make it contain anything.
    EXPECT_TRUE((range * AffineMatrix(-1.0)).isEmpty());
    range.include(Range3d());
    EXPECT_TRUE(range.isEmpty());
    range.include(Point(1, 2, 3));
    range.include(Point(-1, 5, 3));
    EXPECT_EQ(range, Range3d(Point(-1, 2, 3), Point(1, 5, 3)));
    EXPECT_EQ(range.mid(), Point(0, 3.5, 3));

    AffineMatrix turn;
    turn.translate(10, 0, 0);
    turn.rotateZ(std::numbers::pi / 2);
    // The turn takes (x, y) to (-y, x), so y from 2 to 5 becomes x from -5 to -2, and the move
    // makes that 5 to 8.
    const Range3d turned = range * turn;
    EXPECT_TRUE(equivalent(turned.min(), Point(5, -1, 3), 1e-12));
    EXPECT_TRUE(equivalent(turned.max(), Point(8, 1, 3), 1e-12));
}

}  // namespace
