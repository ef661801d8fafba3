// Curves as programs make and change them.
#include <cmath>
#include <filesystem>

#include "../curve_fixture.h"
#include "base/os/files.h"
#include "curve_measures.h"
#include "events/events.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/records.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoCurveExt.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoIterator.h"
#include "vorel/VoTM.h"

namespace {

using namespace curve_tests;

// ---- Control vertices

TEST_F(Curves, CountWhatAPeriodicCurveRepeatsOnce) {
    // Five periodic spans have five distinct vertices. Degree 3 repeats the first three at the
    // end, which makes eight rows.
    VoCurve curve;
    makeCubic(curve, 5, kPeriodic);
    EXPECT_EQ(curve.form(), kPeriodic);
    VoCurveNode node;
    show(curve, node);
    EXPECT_EQ(curve.numberOfCVs(), 5);
    EXPECT_EQ(curve.numberOfCVsInclMultiples(), 8);
    // Indices run from 0 to 4, so 5 is already past the end although there are eight rows.
    EXPECT_EQ(std::unique_ptr<VoCurveCV>(curve.getCV(5)), nullptr);

    double rows[8][4];
    int multiplicity[5];
    node.setTranslation(10, 0, 0);
    ASSERT_EQ(curve.CVsWorldPositionInclMultiples(rows), kSuccess);
    EXPECT_DOUBLE_EQ(rows[0][0], 15);
    // Row 5 + i is the repeat of row i.
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 4; ++j) EXPECT_EQ(rows[i][j], rows[5 + i][j]);

    // A vertex that the curve repeats moves in both places, and it stays smooth.
    const std::unique_ptr<VoCurveCV> vertex(curve.getCV(1));
    // World 0 is -10 in the curve's own space, since the node stands at x = 10. Vertex 1 fills
    // rows 1 and 6, and both have to show it.
    ASSERT_EQ(vertex->setWorldPosition(0, 0, 7, true), kSuccess);
    ASSERT_EQ(curve.CVsUnaffectedPositionInclMultiples(rows), kSuccess);
    for (const int i : {1, 6}) EXPECT_THAT(rows[i], testing::ElementsAre(-10, 0, 7, 1));
    EXPECT_EQ(curve.form(), kPeriodic);
    ASSERT_EQ(curve.CVsUnaffectedPosition(rows, multiplicity), kSuccess);
    // Without multiples only the first five rows are filled. Changing row 1 and writing them back
    // has to reach the vertex wrapper that was fetched before.
    rows[1][2] = 1;
    ASSERT_EQ(curve.setCVsUnaffectedPosition(rows), kSuccess);
    double x, y, z, w;
    ASSERT_EQ(vertex->unaffectedPosition(x, y, z, w), kSuccess);
    EXPECT_EQ(z, 1);

    int steps = 0;
    // next() hands out a new wrapper, and reset() frees the old one only after that call has
    // returned. Null after the last vertex ends the loop.
    for (std::unique_ptr<VoCurveCV> cv(curve.firstCV()); cv; cv.reset(cv->next()))
        EXPECT_EQ(cv->index(), steps++);
    EXPECT_EQ(steps, 5);
}

// A wrapper stands for a vertex, not for an index: its index shifts with each edit and comes back
// with undo, and blind data goes along with it.
TEST_F(Curves, KeepTheirVerticesThroughEdits) {
    VoCurve curve;
    makeCubic(curve, 4);
    VoCurveNode node;
    show(curve, node);
    // Four cubic spans have seven vertices, 0 to 6. The first is wrapped twice, because nextD()
    // moves the wrapper itself and would otherwise carry `first` away.
    const std::unique_ptr<VoCurveCV> first(curve.firstCV()), last(curve.getCV(6)), moving(curve.firstCV());
    long size;
    const char* data;
    // Four bytes hold the letters without the terminating zero.
    ASSERT_EQ(last->setBlindData(7, 4, "mine"), kSuccess);

    {
        Step step;
        ASSERT_EQ(curve.insert(1.5), kSuccess);
    }
    // The knot at 1.5 adds a vertex before the last one, so 6 becomes 7.
    EXPECT_EQ(last->index(), 7);
    {
        Step step;
        ASSERT_EQ(curve.reverseCurve(), kSuccess);
    }
    // Reversal turns index i of the eight into 7 - i.
    EXPECT_EQ(last->index(), 0);
    EXPECT_EQ(first->index(), 7);
    EXPECT_EQ(last->blindData(7, size, data), kSuccess);
    EXPECT_EQ(first->blindData(7, size, data), kFailure);
    // Nothing is read from this one. It is merely held while the undos take back the edits it was
    // fetched after.
    const std::unique_ptr<VoCurveCV> added(curve.getCV(3));
    // Two steps were made, so it takes two undos: first the reversal, then the insertion.
    manager()->undo();
    manager()->undo();
    EXPECT_EQ(last->index(), 6);
    EXPECT_EQ(first->index(), 0);
    EXPECT_EQ(last->blindData(7, size, data), kSuccess);
    EXPECT_EQ(size, 4);
    EXPECT_EQ(last->removeBlindData(7), kSuccess);

    // Six moves lead from 0 to 6. The seventh fails, sets the error number and leaves the wrapper
    // on the last vertex.
    for (int i = 0; i < 6; ++i) EXPECT_EQ(moving->nextD(), kSuccess);
    EXPECT_EQ(moving->nextD(), kFailure);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 16001);
    EXPECT_EQ(moving->index(), 6);
    EXPECT_EQ(moving->prevD(), kSuccess);
    EXPECT_EQ(moving->index(), 5);
}

TEST_F(Curves, PlaceVerticesInTheSpaceAsked) {
    VoCurve curve;
    makeCubic(curve, 1);
    VoCurveNode node;
    show(curve, node);
    // From here on world = 2 * own + (1, 2, 3).
    node.setTranslation(1, 2, 3);
    node.setScale(2, 2, 2);
    const std::unique_ptr<VoCurveCV> vertex(curve.getCV(2));
    double x, y, z, w;
    // The comma makes the call fill x, y and z before the point is built from them.
    const auto own = [&] { return vertex->unaffectedPosition(x, y, z, w), Point{x, y, z}; };
    // With false the numbers are taken as the curve's own, whatever the node does.
    ASSERT_EQ(vertex->setWorldPosition(5, 5, 5, false), kSuccess);
    expectNear(own(), {5, 5, 5});
    // Taken back through the node: (5 - 1) / 2 = 2, (4 - 2) / 2 = 1 and (3 - 3) / 2 = 0.
    ASSERT_EQ(vertex->setWorldPosition(5, 4, 3, true), kSuccess);
    expectNear(own(), {2, 1, 0});
    ASSERT_EQ(vertex->worldPosition(x, y, z, w), kSuccess);
    expectNear({x, y, z}, {5, 4, 3});
    // A matrix takes the place of the node's transformation. Its inverse is applied, so x becomes
    // 5 - 5 = 0 and the scale plays no part.
    ASSERT_EQ(vertex->setWorldPosition(5, 4, 3, VoTM::translate(5, 0, 0)), kSuccess);
    expectNear(own(), {0, 4, 3});
    // A matrix of zeros has no inverse, so no own position can be found.
    EXPECT_EQ(vertex->setWorldPosition(5, 4, 3, VoTM::zero()), kFailure);
}

TEST_F(Curves, VerticesNeedAWeightAndACurve) {
    VoCurve curve;
    makeCubic(curve, 1);
    VoCurveNode node;
    show(curve, node);
    const std::unique_ptr<VoCurveCV> vertex(curve.getCV(2));
    double x, y, z, w;
    // A weight has to be positive and finite.
    for (const double weight : {0., -1., HUGE_VAL})
        EXPECT_EQ(vertex->setWorldPosition(5, 5, 5, weight, true), kInvalidArgument);
    EXPECT_EQ(vertex->setUnaffectedPosition(5, 5, 5, 0), kInvalidArgument);
    EXPECT_EQ(VoCurveExt::curvatureRebuild(&curve, 100, 0, 1e-3, 0, 0), kFailure)
        << "no curve has that degree";
    // The curve goes with its node. The wrapper outlives both and must report that instead of
    // reading the vertex.
    node.deleteObject();
    EXPECT_EQ(vertex->unaffectedPosition(x, y, z, w), kInvalidWrapper);
}

/// If each move cost what the whole curve does, this would take minutes.
TEST_F(Curves, AreMeasuredWhereTheyStand) {
    VoCurve curve;
    VoCurveNode node;
    makeCubic(curve, 6);
    show(curve, node);
    // Moving and turning leave the length alone, and only the scale below changes it. Where the
    // scale is uneven, the speed changes along the curve, so no single factor turns own length
    // into world length.
    node.setTranslation(10, 20, 30);
    node.setRotation(10, 20, 30);
    for (const double inX : {1, 2, 5}) {  // longer everywhere, and then distorted
        node.setScale(inX, 2, 2);
        const double length = lengthOf(curve, true);
        Point before{}, place{}, expected{};
        double t = 0, way = 0;
        constexpr int kSteps = 2000;
        // `before = place` also runs after the `continue`, so the first point becomes the start of
        // the first step.
        for (int i = 0; i <= kSteps; ++i, before = place) {
            // Finds the point at a given length along the curve, together with its parameter t.
            // Evaluating at that t has to give the same point.
            ASSERT_EQ(curve.eval(length * i / kSteps, place.data(), t, true, 1e-9), kSuccess);
            ASSERT_EQ(curve.eval(t, true, expected.data(), nullptr), kSuccess);
            expectNear(place, expected);
            if (i == 0) continue;
            const double step = std::hypot(place[0] - before[0], place[1] - before[1], place[2] - before[2]);
            // A chord is shorter than its arc by about the square of the turn over 24. A turn of
            // 0.003 in one step makes that less than 1e-6 of the length, well within the bound.
            ASSERT_NEAR(step, length / kSteps, 1e-5 * length / kSteps) << "step " << i;
            way += step;
        }
        EXPECT_NEAR(way, length, 1e-5 * length);
    }
}

TEST_F(Curves, MoveVertexByVertexHoweverManyThereAre) {
    constexpr int kVertices = 60000;
    VoCurve curve;
    // A cubic has three more vertices than spans.
    makeCubic(curve, kVertices - 3);
    VoCurveNode node;
    show(curve, node);
    // The rows lie one after another, as the call expects of a double(*)[4]. At 32 bytes each they
    // take almost 2 MB, so they are kept on the heap.
    std::vector<std::array<double, 4>> before(kVertices), now(kVertices);
    const auto read = [&](auto& rows) {
        ASSERT_EQ(curve.CVsUnaffectedPositionInclMultiples(reinterpret_cast<double(*)[4]>(rows.data())),
                  kSuccess);
    };
    read(before);
    {
        // All moves belong to one step, so a single undo has to take back the 60000 of them.
        Step step;
        const std::unique_ptr<VoCurveCV> vertex(curve.firstCV());
        int i = 0;
        // Each vertex gets its own index as x, so a skipped or repeated one would show. The loop
        // ends when nextD() finds no further vertex.
        do ASSERT_EQ(vertex->setUnaffectedPosition(i++, 0, 5, 1), kSuccess);
        while (vertex->nextD() == kSuccess);
        EXPECT_EQ(i, kVertices);
    }
    manager()->undo();
    read(now);
    EXPECT_EQ(now, before);
    manager()->redo();
    read(now);
    EXPECT_THAT(now.back(), testing::ElementsAre(kVertices - 1, 0, 5, 1));
}

// ---- Growing and knots

TEST_F(Curves, GrowThroughPoints) {
    VoCurve curve;
    // The line is the chord between the angles 0 and 0.3 on a circle of radius 3. Point i lies at
    // the angle 0.3 * i.
    const double from[] = {3, 0, 0}, to[] = {3 * std::cos(0.3), 3 * std::sin(0.3), 0};
    ASSERT_EQ(curve.createLine(from, to), kSuccess);
    VoCurveNode node;
    show(curve, node);
    node.setTranslation(1, 1, 1);
    for (int i = 2; i <= 20; ++i) {
        // append() takes world positions, hence the 1 added for the node's translation. The checks
        // below read the curve's own space, without it.
        const double point[] = {1 + 3 * std::cos(0.3 * i), 1 + 3 * std::sin(0.3 * i), 1, 1};
        ASSERT_EQ(curve.append(point, kEditPoint), kSuccess);
        ASSERT_EQ(curve.numberOfSpans(), i);
    }
    // It passes all of them and doesn't swing between: a circle of radius 3 is never far.
    std::vector<double> knots(curve.numberOfKnots());
    curve.knotVector(knots.data());
    for (int i = 0; i <= 20; ++i)
        expectNear(at(curve, knots[i]), {3 * std::cos(0.3 * i), 3 * std::sin(0.3 * i), 0}, 1e-8);
    // The first three spans and the last two are left out, since the curve is less bound near its
    // ends.
    for (double t = knots[3]; t < knots[18]; t += (knots[18] - knots[3]) / 97)
        EXPECT_NEAR(std::hypot(at(curve, t)[0], at(curve, t)[1]), 3, 2e-3);

    // This is the last point again, as 0.3 * 20 = 6. It is accepted but adds no span.
    const double again[] = {1 + 3 * std::cos(6.0), 1 + 3 * std::sin(6.0), 1, 1};
    EXPECT_EQ(curve.append(again, kEditPoint), kSuccess);
    EXPECT_EQ(curve.numberOfSpans(), 20);
}

TEST_F(Curves, OfAnyDegreeGrowSmoothly) {
    for (const int degree : {2, 4, 5, 6, 7}) {
        SCOPED_TRACE(degree);
        // A straight curve of one span: degree + 1 vertices, evenly spaced on the chord from angle
        // 0 to 0.3.
        std::vector<std::array<double, 4>> points(degree + 1);
        for (int i = 0; i <= degree; ++i)
            points[i] = {std::lerp(3., 3 * std::cos(0.3), double(i) / degree), 3 * std::sin(0.3) * i / degree,
                         0, 1};
        const double ends[] = {0, 1};
        VoCurve curve;
        ASSERT_EQ(
            curve.create(degree, kOpen, 2, ends, degree + 1, reinterpret_cast<double(*)[4]>(points.data())),
            kSuccess);
        VoCurveNode node;
        show(curve, node);
        for (int i = 2; i <= 20; ++i) {
            const double point[] = {3 * std::cos(0.3 * i), 3 * std::sin(0.3 * i), 0, 1};
            ASSERT_EQ(curve.append(point, kEditPoint), kSuccess);
            ASSERT_EQ(curve.numberOfSpans(), i);
        }
        EXPECT_EQ(curve.degree(), degree);
        // The first span runs from 0 to 1 and each new one is as long, so point i lies at the
        // parameter i.
        for (int i = 0; i <= 20; ++i)
            expectNear(at(curve, i), {3 * std::cos(0.3 * i), 3 * std::sin(0.3 * i), 0}, 1e-8);
        for (double t = 3; t < 18; t += 0.17)
            EXPECT_NEAR(std::hypot(at(curve, t)[0], at(curve, t)[1]), 3, degree == 2 ? 0.02 : 2e-3) << t;
    }
}

/// Knots that were put in without a change of shape, and weights, are no reason for a leap of the curvature.
TEST_F(Curves, GrowSmoothlyWhateverTheyAreMadeOf) {
    struct Case {
        const char* name;
        std::vector<double> inserted;
        bool isArc;
    };
    // The second 3 in "knots" meets a knot that is already there, which raises its multiplicity
    // instead of splitting a span.
    for (const Case& each : {Case{"plain", {}, false},
                             {"knot", {2}, false},
                             {"knots", {1, 3, 3}, false},
                             {"last", {5}, false},
                             {"arc", {}, true}}) {
        SCOPED_TRACE(each.name);
        const double from[] = {3, 0, 0}, to[] = {3 * std::cos(0.3), 3 * std::sin(0.3), 0};
        VoCurve curve;
        VoCurveNode node;
        const auto append = [&](int i) {
            const double point[] = {3 * std::cos(0.3 * i), 3 * std::sin(0.3 * i), 0, 1};
            ASSERT_EQ(curve.append(point, kEditPoint), kSuccess);
        };
        if (each.isArc) {
            const double centre[] = {0, 0, 0}, up[] = {0, 0, 1}, x[] = {1, 0, 0};
            // The arc ends at 1.8 = 6 * 0.3, where the other cases have their last point too. All
            // of them go on with points 7 to 10.
            ASSERT_EQ(curve.createArc(centre, up, x, 3, 0, 1.8, 3, true), kSuccess);
            show(curve, node);
        } else {
            ASSERT_EQ(curve.createLine(from, to), kSuccess);
            show(curve, node);
            for (int i = 2; i <= 6; ++i) append(i);
        }
        for (const double t : each.inserted) ASSERT_EQ(curve.insert(t), kSuccess);
        // Counted after the insertions, which add spans of their own.
        const int spans = curve.numberOfSpans();
        const double arcEnd = each.isArc ? endOf(curve) : 0;  // up to there it stays one
        for (int i = 7; i <= 10; ++i) append(i);
        // Four points make four spans, and growing an arc adds two more.
        EXPECT_EQ(curve.numberOfSpans(), spans + (each.isArc ? 6 : 4));

        // Fetched after the last append, so that it shows the grown curve.
        const zq_spline& now = *VoCurveExt::getSplinePtr(&curve);
        // The signed curvature in the plane, (x'y" - y'x") / speed³. It is 1/3 on this circle, and
        // a bend to the other side would turn it negative.
        const auto bend = [&](double t) {
            double P[4], d[4], e[4];
            zq_eval_bs_2(t, &now, P, d, e);
            return (d[0] * e[1] - d[1] * e[0]) / std::pow(std::hypot(d[0], d[1]), 3);
        };
        // The knots hold each end `degree` times, so these are the inner ones. Two cubic spans
        // have 0, 0, 0, 1, 2, 2, 2, and only index 3 is visited.
        for (int i = now.degree; i < now.degree + now.spans - 1; ++i)
            EXPECT_NEAR(bend(now.knots[i] - 1e-6), bend(now.knots[i] + 1e-6),
                        now.knots[i] == arcEnd ? 0.1 : 1e-3)
                << now.knots[i];
        // Before arcEnd the curve has to remain the exact circle. Beyond it, growth only has to
        // stay near.
        for (int i = 0; i <= 100; ++i) {
            double P[4];
            const double t = std::lerp(now.start(), now.end(), i / 100.);
            zq_eval_bs_0(t, &now, P);
            EXPECT_NEAR(std::hypot(P[0], P[1]), 3, t < arcEnd ? 1e-9 : 0.02) << t;
        }
    }
}

/// Points on its other side make no corner of an arc's end.
TEST_F(Curves, ThatWereArcsGrowWithoutACorner) {
    const double centre[] = {0, 0, 0}, up[] = {0, 0, 1}, x[] = {1, 0, 0};
    for (const bool isCubic : {false, true}) {
        VoCurve curve;
        VoCurveNode node;
        ASSERT_EQ(curve.createArc(centre, up, x, 3, 0, 1.8, 3, isCubic), kSuccess);
        show(curve, node);
        const double end = endOf(curve);
        for (int i = 1; i <= 4; ++i) {
            // The arc ends near (-0.68, 2.92), heading left and slightly down. These points climb
            // instead, from (-2.7, 3.6) to (-8.7, 12.6), so the curve has to bend the other way.
            const double point[] = {-0.7 - 2 * i, 3 + 0.6 * i * i, 0, 1};
            ASSERT_EQ(curve.append(point, kEditPoint), kSuccess);
        }
        double before[4], behind[4], P[4];
        zq_eval_bs_1(end - 1e-6, VoCurveExt::getSplinePtr(&curve), P, before);
        zq_eval_bs_1(end + 1e-6, VoCurveExt::getSplinePtr(&curve), P, behind);
        // Compares the directions just before and just after the join. They are near -2.91, clear
        // of the jump that atan2 makes at pi.
        EXPECT_NEAR(std::atan2(before[1], before[0]), std::atan2(behind[1], behind[0]), 1e-4) << isCubic;
    }
}

/// However many points there are already, a new one costs the same and leaves them where they are.
TEST_F(Curves, OfHighDegreeGrowLong) {
    const double ends[] = {0, 1}, cvs[][4] = {{0, 0, 0, 1},   {0.2, 0, 0, 1}, {0.4, 0, 0, 1},
                                              {0.6, 0, 0, 1}, {0.8, 0, 0, 1}, {1, 0, 0, 1}};
    VoCurve curve;
    ASSERT_EQ(curve.create(5, kOpen, 2, ends, 6, cvs), kSuccess);
    VoCurveNode node;
    show(curve, node);
    // Uneven heights from 0 to 1 that are the same on every run: 0.8 for i = 2, then 0.1 for i =
    // 3. The first two are 0, as the curve starts out on the x axis.
    const auto height = [](int i) { return i < 2 ? 0 : (i * 37 % 11) * 0.1; };
    for (int i = 2; i <= 200; ++i) {
        const double point[] = {double(i), height(i), 0, 1};
        ASSERT_EQ(curve.append(point, kEditPoint), kSuccess);
        ASSERT_EQ(curve.numberOfSpans(), i);
    }
    for (int i = 0; i <= 200; ++i) expectNear(at(curve, i), {double(i), height(i), 0}, 1e-7);
    // No point is higher than 1, so a swing that built up from span to span would soon pass 3.
    for (double t = 0; t < 200; t += 0.37) EXPECT_LT(std::abs(at(curve, t)[1]), 3) << t;
}

TEST_F(Curves, GrowOnlyAsFarAsTheirWeightsLast) {
    const double knots[] = {0, 1}, cvs[][4] = {{0, 0, 0, 1}, {1, 0, 0, 0.8}, {2, 0, 0, 0.6}, {3, 0, 0, 0.4}};
    VoCurve curve;  // its weight would be 0 at 5/3
    VoCurveNode node;
    ASSERT_EQ(curve.create(3, kOpen, 2, knots, 4, cvs), kSuccess);
    show(curve, node);
    double last[4];
    // The weight is 1 - 0.6t. Growing by 1 would lead to t = 2, beyond its zero, and must leave
    // the curve as it was. Growing by 0.5 ends at 1.5, where 0.1 is left.
    EXPECT_EQ(curve.extendCurve(1, last), kFailure);
    EXPECT_EQ(endOf(curve), 1);
    EXPECT_EQ(curve.extendCurve(0.5, last), kSuccess);
}

/// Beyond an end that was drawn twice they would run back over themselves.
TEST_F(Curves, DontGrowWhereTheyRest) {
    // The last two vertices coincide, so the derivative at the end is zero and gives no direction
    // to go on in.
    const double knots[] = {0, 1, 2},
                 cvs[][4] = {{0, 0, 0, 1}, {1, 2, 0, 1}, {2, 0, 0, 1}, {3, 1, 0, 1}, {3, 1, 0, 1}};
    VoCurve curve;
    VoCurveNode node;
    ASSERT_EQ(curve.create(3, kOpen, 3, knots, 5, cvs), kSuccess);
    show(curve, node);
    double last[4];
    EXPECT_EQ(curve.extendCurve(0.5, last), kFailure);
    EXPECT_EQ(endOf(curve), 2);
}

TEST_F(Curves, KeepTheirShapeWhereTheyShould) {
    VoCurve curve;
    makeCubic(curve, 4);
    VoCurveNode node;
    show(curve, node);
    const Point before = at(curve, 1.5), end = at(curve, 4);
    ASSERT_EQ(curve.insert(1.5), kSuccess);
    EXPECT_EQ(curve.numberOfSpans(), 5);
    ASSERT_EQ(curve.insert(1.5), kSuccess);  // a knot that is there becomes a break
    // The knot goes from one copy to three, the degree. Each copy counts as a span, although an
    // empty one.
    EXPECT_EQ(curve.numberOfSpans(), 7);
    ASSERT_EQ(curve.incrementDegree(), kSuccess);
    EXPECT_EQ(curve.degree(), 4);
    expectNear(at(curve, 1.5), before);

    double last[4];
    ASSERT_EQ(curve.extendCurve(0.5, last), kSuccess);
    expectNear(at(curve, 4), end);
    expectNear(at(curve, 4.5), {last[0], last[1], last[2]});
    // Takes off the extension again, along with everything before the break at 1.5.
    ASSERT_EQ(curve.trimCurve(1.5, 4), kSuccess);
    expectNear(at(curve, startOf(curve)), before);
    expectNear(at(curve, endOf(curve)), end);

    // Knots run on through every copy.
    std::vector<double> real(curve.realNumberOfKnots()), read(real.size());
    ASSERT_EQ(curve.realKnotVector(real.data()), kSuccess);
    // Doubling and shifting keeps the order and the repeats of the knots. The start at 1.5 moves
    // to 2 * 1.5 - 1 = 2, where the old point is looked up below.
    for (double& knot : real) knot = 2 * knot - 1;
    ASSERT_EQ(curve.setRealKnotVector(real.data()), kSuccess);
    ASSERT_EQ(curve.realKnotVector(read.data()), kSuccess);
    EXPECT_EQ(real, read);
    expectNear(at(curve, 2), before);
    // With its ends exchanged the vector no longer ascends, so it has to be refused.
    std::swap(real.front(), real.back());
    EXPECT_EQ(curve.setRealKnotVector(real.data()), kInvalidArgument);
}

TEST_F(Curves, ClampTheKnotsThatTheyAreMadeWith) {
    const double knots[] = {0, 1}, points[4][4] = {{0, 0, 0, 1}, {1, 1, 0, 1}, {2, 1, 0, 1}, {3, 0, 0, 1}};
    VoCurve curve, other;
    ASSERT_EQ(curve.create(3, kOpen, 2, knots, 4, points), kSuccess);
    // Four vertices of degree 3 have 4 + 3 - 1 = 6 knots, each end three times.
    double real[6];
    ASSERT_EQ(curve.realKnotVector(real), kSuccess);
    EXPECT_THAT(real, testing::ElementsAre(0, 0, 0, 1, 1, 1));
    // This form has one more knot at either end, eight in all. The outer ones must equal their
    // neighbours, which -5 and 7 don't. Below they do, and they are dropped.
    const double all[] = {-5, 0, 0, 0, 1, 1, 1, 7};
    EXPECT_EQ(other.create(3, kOpen, all, 4, points), kInvalidArgument);
    const double clamped[] = {0, 0, 0, 0, 1, 1, 1, 1};
    ASSERT_EQ(other.create(3, kOpen, clamped, 4, points), kSuccess);
    ASSERT_EQ(other.realKnotVector(real), kSuccess);
    EXPECT_THAT(real, testing::ElementsAre(0, 0, 0, 1, 1, 1));
    EXPECT_EQ(curve.deleteObject(), kSuccess);
    EXPECT_FALSE(VoIsValid(&curve));
    EXPECT_EQ(other.deleteObject(), kSuccess);
}

TEST_F(Curves, AreReplacedOnTheirNodeAlone) {
    const double knots[] = {0, 1}, points[2][4] = {{0, 0, 0, 1}, {7, 0, 0, 1}};
    VoCurve curve;
    makeCubic(curve, 4);
    // Without a node the call reports success but leaves the cubic as it is.
    EXPECT_EQ(curve.replace(1, kOpen, 2, knots, 2, points), kSuccess);
    EXPECT_EQ(curve.degree(), 3);
    VoCurveNode node;
    show(curve, node);
    const double length = lengthOf(curve);
    {
        Step step;
        EXPECT_EQ(curve.replace(1, kOpen, 2, knots, 2, points), kSuccess);
    }
    EXPECT_DOUBLE_EQ(lengthOf(curve), 7);
    manager()->undo();
    EXPECT_EQ(lengthOf(curve), length);
}

// ---- Life

TEST_F(Curves, BelongToTheirNode) {
    VoCurve curve;
    makeCubic(curve, 2);
    VoCurveNode node, second;
    {
        // The curve was made before the step, so undo takes away only the node.
        Step step;
        show(curve, node);
    }
    EXPECT_EQ(second.create(&curve), kAlreadyCreated);
    // The node hands out another wrapper of the same curve. They compare equal though they are two
    // objects.
    const std::unique_ptr<VoCurve> same(node.curve());
    EXPECT_TRUE(VoAreEqual(same.get(), &curve));
    EXPECT_EQ(same->asCurvePtr(), same.get());

    manager()->undo();
    EXPECT_TRUE(VoIsValid(&curve)) << "it was there before";
    EXPECT_FALSE(VoIsValid(&node));
    manager()->redo();
    // The node is looked up afresh after redo instead of going through its old wrapper.
    const std::unique_ptr<VoDagNode> found(VoUniverse::firstDagNode());
    ASSERT_NE(found, nullptr);
    const std::unique_ptr<VoCurve> again(found->asCurveNodePtr()->curve());
    EXPECT_EQ(again->numberOfSpans(), 2);
    // This works both ways: deleting the curve takes its node along.
    EXPECT_EQ(again->deleteObject(), kSuccess);
    EXPECT_FALSE(VoIsValid(found.get()));
}

TEST_F(Curves, FreeWhatTheirWrapperOwns) {
    VoCurve maker;
    makeCubic(maker, 2);
    auto* record = VoFriend::recordOf<Spline_surface>(&maker);
    // With true the new wrapper owns the curve that `maker` refers to as well. A change through
    // one shows in the other, and freeing the owner leaves `maker` invalid.
    std::unique_ptr<VoCurve> owner(VoFriend::constructCurve(record, true));
    EXPECT_EQ(owner->incrementDegree(), kSuccess);  // which needs an owner
    EXPECT_EQ(maker.degree(), 4);
    owner.reset();
    EXPECT_FALSE(VoIsValid(&maker));
}

// Outside the test because the callback captures nothing, so it has no other way to reach a
// counter.
int updates;
TEST_F(Curves, HoldBackUpdatesUntilAskedTo) {
    VoCurve curve;
    makeCubic(curve, 4);
    VoCurveNode node;
    show(curve, node);
    const auto count = [](int, int) { ++updates; };
    MSG_connect_update(count);
    updates = 0;
    // Two changes while updates are off send nothing. Switching them on sends one for both, and
    // after that a change sends its own at once.
    curve.doUpdates(false);
    EXPECT_EQ(curve.incrementDegree(), kSuccess);
    EXPECT_EQ(curve.reverseCurve(), kSuccess);
    EXPECT_EQ(updates, 0);
    curve.doUpdates(true);
    EXPECT_EQ(updates, 1);
    EXPECT_EQ(curve.reverseCurve(), kSuccess);
    EXPECT_EQ(updates, 2);
    // Otherwise the callback would go on counting in later tests.
    MSG_disconnect_update(count);
}

TEST_F(Curves, TellWhetherTheyHaveChangedSinceTheLastStore) {
    VoCurve curve;
    VoCurveNode node;
    makeCubic(curve, 2);
    show(curve, node);
    unsigned version = 0;
    bool modified = false;
    const std::string path = qxOS::CreateTemporaryFileName();
    ASSERT_EQ(VoUniverse::store(path.c_str()), kSuccess);
    // Only the act of storing matters here, so the file can go at once.
    std::filesystem::remove(path);
    VoDagNodeExt::getVersionNumber(&node, version, modified);
    EXPECT_FALSE(modified);
    const unsigned stored = version;
    EXPECT_EQ(curve.reverseCurve(), kSuccess);
    VoDagNodeExt::getVersionNumber(&node, version, modified);
    EXPECT_TRUE(modified);
    // A change sets the flag but leaves the number as it was at the store.
    EXPECT_EQ(version, stored);
}

TEST_F(Curves, WalkTheirVertices) {
    // Any result but 0 ends the walk and is handed to the caller. `seen` is at least 1 when
    // compared, so a stopAt of 0 never stops it.
    struct Counter : VoIterator {
        int func(VoObject* object) override {
            EXPECT_EQ(object->asCurveCVPtr()->index(), seen);
            return ++seen == stopAt ? 9 : 0;
        }
        int seen = 0, stopAt = 0;
    } all, some;
    VoCurve curve;
    makeCubic(curve, 2);
    VoCurveNode node;
    show(curve, node);
    // Starts at -1 so that the 0 below must have come from the walk.
    int result = -1;
    EXPECT_EQ(curve.applyIteratorToCVs(&all, result), kSuccess);
    EXPECT_EQ(all.seen, 5);
    EXPECT_EQ(result, 0);
    some.stopAt = 2;
    EXPECT_EQ(curve.applyIteratorToCVs(&some, result), kSuccess);
    EXPECT_EQ(some.seen, 2);
    EXPECT_EQ(result, 9);
}

}  // namespace
