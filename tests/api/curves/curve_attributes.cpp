// What curves were built as, and edits through that.
#include <cmath>
#include <numbers>

#include "../curve_fixture.h"
#include "curve_measures.h"
#include "vorel/VoArcAttributes.h"
#include "vorel/VoConicAttributes.h"
#include "vorel/VoCurveAttributes.h"
#include "vorel/VoCurveNodeExt.h"
#include "vorel/VoLineAttributes.h"

namespace {

using namespace curve_tests;
using std::numbers::pi;

// Reads the attributes that curves keep from their construction, as arcs, lines, conics or
// free-form pieces, and edits curves through them. The attributes form a chain from firstAttribute
// through nextAttribute, and joining curves lengthens the chain of the first one. Edits are judged
// by the curve's length and its ends, which must agree with what the attribute says. Where an edit
// is to be undone, it sits in a Step whose braces close before the undo.
TEST_F(Curves, AreReshapedThroughTheirAttributes) {
    VoCurve curve;
    ASSERT_EQ(curve.createArc(kO, kZ, kX, 1, 0, pi / 2, 3, true), kSuccess);
    VoCurveNode node;
    show(curve, node);
    // This owns the attribute. The arc pointer taken from it is not deleted separately and is good
    // only while this lives.
    const std::unique_ptr<VoAttributes> attributes(curve.firstAttribute());
    VoArcAttributes* arc = attributes->asArcAttributesPtr();
    ASSERT_NE(arc, nullptr);
    // createArc takes radians, but attributes speak in degrees: pi / 2 comes back as 90.
    EXPECT_NEAR(arc->sweep(), 90, 1e-9);
    double from, to, x[3], y[3], z[3];
    ASSERT_EQ(arc->calculateStartAndEndAngles(from, to, x, y, z), kSuccess);
    EXPECT_NEAR(from, 0, 1e-9);
    EXPECT_NEAR(to, 90, 1e-9);

    // Each edit reshapes the curve, and undo brings arc and curve back together.
    const auto expectQuarter = [&] {
        EXPECT_NEAR(arc->radius(), 1, kExact);
        EXPECT_NEAR(lengthOf(curve), pi / 2, 1e-8);
        expectNear(at(curve, endOf(curve)), {0, 1, 0});
    };
    {
        Step step;
        // The start stays at (1, 0, 0) and the end runs on to (-1, 0, 0), half the unit circle.
        ASSERT_EQ(arc->setSweepFromEndPoint(180), kSuccess);
    }
    EXPECT_NEAR(lengthOf(curve), pi, 1e-8);
    expectNear(at(curve, endOf(curve)), {-1, 0, 0});
    manager()->undo();
    expectQuarter();
    {
        Step step;
        // Now the end stays at (0, 1, 0) and the start runs back to (0, -1, 0).
        ASSERT_EQ(arc->setSweepFromStartPoint(180), kSuccess);
    }
    expectNear(at(curve, startOf(curve)), {0, -1, 0});
    manager()->undo();
    expectQuarter();
    {
        Step step;
        ASSERT_EQ(arc->setRadius(2), kSuccess);
    }
    // The ends are the square root of 2 apart. With radius 2 half the angle between them is
    // asin(0.354), so the length is about 1.446, against 1.571 before.
    EXPECT_NEAR(lengthOf(curve), 2 * 2 * std::asin(kRoot / 2), 1e-8);  // flatter, between the same ends
    expectNear(at(curve, startOf(curve)), {1, 0, 0});
    manager()->undo();
    expectQuarter();
    // No circle of radius 0.5 reaches both ends, which need at least half their distance, about
    // 0.707.
    EXPECT_EQ(arc->setRadius(0.5), kFailure);
    {
        Step step;
        // The ends are now 2 apart, a full diameter of the unit circle, so the arc is a half
        // circle of length pi.
        ASSERT_EQ(arc->setEndPoint(-1, 0, 0), kSuccess);
    }
    EXPECT_NEAR(lengthOf(curve), pi, 1e-8);
    manager()->undo();
    expectQuarter();
    {
        Step step;
        node.deleteObject();
    }
    // The wrapper outlives the attribute, and calls on it must report that instead of touching
    // what was deleted.
    EXPECT_EQ(arc->setRadius(2), kInvalidWrapper) << "it has gone with its curve";
}

TEST_F(Curves, FilletsGrowAsFarAsTheirLinesReach) {
    // Extended, the two lines meet at (2, 0, 0). From there one reaches 14 to the west and the
    // other 10 to the north, and the fillet rounds that corner.
    const double west[] = {-12, 0, 0}, centre[] = {0, 2, 0}, east[] = {2, 2, 0}, north[] = {2, 10, 0};
    VoCurve curve, corner, rest;
    ASSERT_EQ(curve.createLine(west, kO), kSuccess);
    ASSERT_EQ(corner.createArc(centre, kZ, kO, 2, 0, pi / 2, 3, true), kSuccess);
    ASSERT_EQ(rest.createLine(east, north), kSuccess);
    VoCurveNode node, second, third;
    show(curve, node), show(corner, second), show(rest, third);
    // Each join adds to the end of the curve, so the corner must come before the line that starts
    // at its end.
    ASSERT_EQ(node.join(&second), kJoinSuccess);
    ASSERT_EQ(node.join(&third), kJoinSuccess);
    const auto setRadius = [&](double wanted) {
        // The chain is fetched anew on each call: the line comes first and the fillet follows it.
        const std::unique_ptr<VoAttributes> line(curve.firstAttribute()), next(line->nextAttribute());
        VoArcAttributes* fillet = next->asArcAttributesPtr();
        EXPECT_EQ(fillet->setRadius(wanted), kSuccess);
        // setRadius succeeds even when it can't go as far as wanted, so the radius reached is what
        // tells.
        return fillet->radius();
    };
    const double before = lengthOf(curve);
    // In a right angle the fillet uses up as much of each line as its radius, so the shorter line
    // stops it at 10, whether 10 or 1000 is wanted.
    for (const double wanted : {10., 1000.}) {
        EXPECT_NEAR(setRadius(wanted), 10, 1e-6);
        // 14 - 10 = 4 is left of the first line, nothing of the other, and a quarter circle of
        // radius 10 is 5 * pi long.
        EXPECT_NEAR(lengthOf(curve), 4 + 5 * pi, 1e-6);
        EXPECT_NEAR(setRadius(2), 2, 1e-6);
        // The lines must grow back to 12 and 8 when the fillet shrinks, which gives 20 + pi again.
        EXPECT_NEAR(lengthOf(curve), before, 1e-6) << "all comes back";
    }
}

TEST_F(Curves, AreJoinedEndToStart) {
    const double a[] = {0, 0, 0}, b[] = {2, 0, 0}, c[] = {2, 3, 0};
    VoCurve first, second;
    ASSERT_EQ(first.createLine(a, b), kSuccess);
    ASSERT_EQ(second.createLine(a, c), kSuccess);
    VoCurveNode one, two;
    show(first, one);
    show(second, two);
    EXPECT_EQ(one.join(&one), kJoinSameNode);
    EXPECT_EQ(one.join(&two), kJoinFailure);  // they don't meet
    // This brings the second line's start from the origin to the first one's end at (2, 0, 0), and
    // its end to (4, 3, 0).
    two.setTranslation(2, 0, 0);
    {
        Step step;
        ASSERT_EQ(one.join(&two), kJoinSuccess);
    }
    // The move of the second node must be worked into the joined curve; without it the pieces
    // would not meet.
    EXPECT_NEAR(lengthOf(first), 2 + std::hypot(2, 3), 1e-8);
    expectNear(at(first, endOf(first)), {4, 3, 0});

    // Both are lines still, and the joint moves with either.
    std::unique_ptr<VoAttributes> line(first.firstAttribute());
    const std::unique_ptr<VoAttributes> next(line->nextAttribute());
    ASSERT_NE(next, nullptr);
    ASSERT_EQ(line->asLineAttributesPtr()->setEndPoint(4, 0, 0), kSuccess);
    // The first line is now 4 long, and the second goes straight up from (4, 0, 0) to (4, 3, 0),
    // which adds 3.
    EXPECT_NEAR(lengthOf(first), 7, 1e-8);
    double x, y, z;
    EXPECT_EQ(next->asLineAttributesPtr()->startPoint(x, y, z), kSuccess);
    expectNear({x, y, z}, {4, 0, 0});

    VoCurve circle;
    ASSERT_EQ(circle.createArc(kX, kMinusX, kY, true), kSuccess);
    VoCurveNode round;
    show(circle, round);
    // A closed curve has no free end to join, and this has a status of its own, apart from ends
    // that don't meet.
    EXPECT_EQ(one.join(&round), kJoinClosedCurve);
}

TEST_F(Curves, PiecesFollowEachOther) {
    // A line to the east, a half circle to the left, and a free-form piece from there
    const double west[] = {-4, 0, 0}, top[] = {0, 2, 0}, side[] = {1, 1, 0};
    const double cvs[][4] = {{0, 2, 0, 1}, {-2, 2, 0, 1}, {-3, 5, 0, 1}, {-6, 5, 0, 1}}, knots[] = {0, 1};
    VoCurve curve, half, rest;
    ASSERT_EQ(curve.createLine(west, kO), kSuccess);
    // The half circle goes round (0, 1, 0) with radius 1, through (1, 1, 0).
    ASSERT_EQ(half.createArc(kO, top, side, false), kSuccess);
    ASSERT_EQ(rest.create(3, kOpen, 2, knots, 4, cvs), kSuccess);
    VoCurveNode node, second, third;
    show(curve, node), show(half, second), show(rest, third);
    ASSERT_EQ(node.join(&second), kJoinSuccess);
    ASSERT_EQ(node.join(&third), kJoinSuccess);

    const std::unique_ptr<VoAttributes> line(curve.firstAttribute()), arc(line->nextAttribute()),
        piece(arc->nextAttribute());
    ASSERT_NE(piece->asCurveAttributesPtr(), nullptr);
    const double before = lengthOf(curve);
    {
        Step step;
        // The arc keeps its start at the origin and now ends a quarter round, at (1, 1, 0), where
        // it runs straight up.
        ASSERT_EQ(arc->asArcAttributesPtr()->setSweepFromEndPoint(90), kSuccess);
    }
    // The free-form piece leaves the arc's new end upwards, and still ends where it did.
    double ends[4][4];
    int once[4];
    ASSERT_EQ(piece->asCurveAttributesPtr()->CVsUnaffectedPosition(ends, once), kSuccess);
    expectNear({ends[0][0], ends[0][1], 0}, {1, 1, 0});
    // The second control point stands right above the first, so the piece takes over the arc's
    // direction without a kink.
    EXPECT_NEAR(ends[1][0], 1, kExact);
    EXPECT_GT(ends[1][1], 1);
    expectNear(at(curve, endOf(curve)), {-6, 5, 0});
    manager()->undo();
    EXPECT_NEAR(lengthOf(curve), before, kExact);
}

TEST_F(Curves, ConicsTellTheirEquation) {
    // The ellipse lies in the plane y = 0. The arc is a quarter of it, from the tip of the long
    // axis at x = 4 to the tip of the short one at z = 7.
    const double centre[] = {1, 0, 5}, a[] = {3, 0, 0}, b[] = {0, 0, 2}, end[] = {1, 0, 7},
                 start[] = {4, 0, 5};
    VoCurve curve;
    ASSERT_EQ(curve.createEllipse(centre, a, b, start, end), kSuccess);
    const std::unique_ptr<VoAttributes> attributes(curve.firstAttribute());
    VoConicAttributes* conic = attributes->asConicAttributesPtr();
    EXPECT_EQ(conic->form(), kConicEllipse);
    double k[6], m[4][4];
    ASSERT_EQ(conic->coefficients(k[0], k[1], k[2], k[3], k[4], k[5]), kSuccess);
    ASSERT_EQ(conic->transform(m), kSuccess);
    // Every point of the curve, brought into the plane of the equation, fulfils it.
    for (double t = startOf(curve); t <= endOf(curve); t += 0.1) {
        const Point P = at(curve, t);
        // Only the first three entries of a row are used, so the point is turned but not shifted.
        // The ellipse's centre must therefore be accounted for by the coefficients.
        const auto along = [&](int row) { return P[0] * m[row][0] + P[1] * m[row][1] + P[2] * m[row][2]; };
        const double x = along(0), y = along(1);
        EXPECT_NEAR(k[0] * x * x + k[1] * x * y + k[2] * y * y + k[3] * x + k[4] * y + k[5], 0, 1e-8);
        // The third coordinate is the height of the conic's plane, the same for every point of the
        // curve.
        EXPECT_NEAR(along(2), conic->zDisplacement(), kExact);
    }
    EXPECT_EQ(curve.deleteObject(), kSuccess);
    // The wrapper stays usable after the curve is gone and answers with the unknown form.
    EXPECT_EQ(conic->form(), kConicUnknown);
}

TEST_F(Curves, PolylinesBecomeScanData) {
    const double knots[] = {0, 1, 2}, points[3][4] = {{0, 0, 0, 1}, {1, 1, 0, 1}, {2, 0, 0, 1}};
    VoCurve polyline, cubic;
    ASSERT_EQ(polyline.create(1, kOpen, 3, knots, 3, points), kSuccess);
    makeCubic(cubic, 2);
    VoCurveNode scan, smooth;
    show(polyline, scan);
    show(cubic, smooth);
    // The name is set first to show that converting replaces it.
    scan.setName("curve");
    EXPECT_EQ(VoCurveNodeExt::convertToScanData(&scan), kSuccess);
    EXPECT_EQ(VoCurveNodeExt::scanData(&scan), 1);
    EXPECT_STREQ(scan.name(), "sectiondata");
    // Only the curve of degree 1 is taken. The cubic is refused and must not end up marked as scan
    // data.
    EXPECT_EQ(VoCurveNodeExt::convertToScanData(&smooth), kInvalidWrapper);
    EXPECT_EQ(VoCurveNodeExt::scanData(&smooth), 0);
}

}  // namespace
