// Curves as programs make, measure and change them.
#include <cmath>
#include <filesystem>
#include <functional>
#include <numbers>

#include "base/files.h"
#include "curve_fixture.h"
#include "events/events.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "vorel/VoArcAttributes.h"
#include "vorel/VoConicAttributes.h"
#include "vorel/VoCurveAttributes.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoCurveNodeExt.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoIterator.h"
#include "vorel/VoLineAttributes.h"
#include "vorel/VoTM.h"

namespace {

using std::numbers::pi;
using Point = std::array<double, 3>;

// Checks curves made through the public interface against values known from geometry. kShapes
// pairs ways of making a curve with length, curvature, ends and tangents; the Shapes test measures
// each curve alone, on a node, and after undoing each of several changes. The other tests mostly
// make a curve, give it to a node with show() and wrap edits in a Step, so that one undo() takes
// them back. The measuring helpers check the status of their own calls, so a failed call shows
// even where the number happens to fit.
constexpr double kExact = 1e-9;
// What kindOf() returns for a curve without attributes, next to the attribute types cast to int.
constexpr int kNone = -1;

void expectNear(const Point& a, const Point& b, double tolerance = kExact) {
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(a[i], b[i], tolerance) << "coordinate " << i;
}

// eval() fills both results whichever is wanted. The derivative keeps its length, which depends on
// the parameters, so compare it through unit().
Point at(const VoCurve& curve, double t, bool derivative = false) {
    Point P, D;
    EXPECT_EQ(curve.eval(t, false, P.data(), D.data()), kSuccess);
    return derivative ? D : P;
}
double startOf(const VoCurve& curve) {
    // knotVector() gets only a pointer, so the buffer must be sized beforehand.
    std::vector<double> knots(curve.numberOfKnots());
    EXPECT_EQ(curve.knotVector(knots.data()), kSuccess);
    return knots.front();
}
// Read from the knots each time, because trimming, extending and new knots move the range.
double endOf(const VoCurve& curve) {
    std::vector<double> knots(curve.numberOfKnots());
    EXPECT_EQ(curve.knotVector(knots.data()), kSuccess);
    return knots.back();
}
double lengthOf(const VoCurve& curve, bool inWorld = false) {
    double length = 0;
    EXPECT_EQ(curve.length(length, inWorld, 1e-9), kSuccess);
    return length;
}
// Divides by the length, so the vector must not be zero.
Point unit(Point v) {
    const double length = std::hypot(v[0], v[1], v[2]);
    for (double& x : v) x /= length;
    return v;
}

/// A shape with what is known of it.
struct Shape {
    const char* name;
    std::function<VoStatusCode(VoCurve&)> make;
    double length, curvature;  ///< the latter in the middle
    // Tangents have unit length, since only their direction is compared.
    Point start, end, startTangent, endTangent;
    Point near, closest;  ///< a point beside the curve, and the one on it that is nearest to that
    // The type of the first attribute object, which tells what the curve was built as.
    VoObjectType attributes;
};

constexpr double kO[] = {0, 0, 0}, kX[] = {1, 0, 0}, kY[] = {0, 1, 0}, kZ[] = {0, 0, 1},
                 kMinusX[] = {-1, 0, 0};
constexpr double kX2[] = {2, 0, 0}, kY2[] = {0, 2, 0}, kFar[] = {3, 4, 0}, kMinusY2[] = {0, -2, 0};
// Sine and cosine of 45 degrees, about 0.7071.
const double kRoot = std::sqrt(0.5);

/// The length of y = x² / 4 from 0 to 2
const double kParabolaLength = std::sqrt(2) + std::asinh(1.0);

/// Of x² - y² = 1 around its vertex, as far as the hyperbolic angle 1 on both sides
constexpr double kHyperbolaLength = 2.6343787642799907;
// At the hyperbolic angle 1 the point is (cosh 1, sinh 1) and the derivative (sinh 1, cosh 1).
// Dividing by its length, kSpeed, gives the unit tangent.
const double kCosh = std::cosh(1), kSinh = std::sinh(1), kSpeed = std::hypot(kCosh, kSinh);

// Rows follow the order of the members of Shape. The table reads kRoot, kCosh and others that are
// computed at start-up, in order of definition, so it has to stay below them.
const Shape kShapes[] = {
    {"hyperbola x² - y² = 1",
     [](VoCurve& c) {
         // Both ends lie equally far from the vertex, so the middle of the range falls on the
         // vertex, where the curvature is 1.
         const double from[] = {kCosh, -kSinh, 0}, to[] = {kCosh, kSinh, 0};
         return c.createHyperbola(kO, kX, kY, from, to);
     },
     kHyperbolaLength,
     1,
     {kCosh, -kSinh, 0},
     {kCosh, kSinh, 0},
     {-kSinh / kSpeed, kCosh / kSpeed, 0},
     {kSinh / kSpeed, kCosh / kSpeed, 0},
     {0, 0, 0},
     {1, 0, 0},
     kConicAttributesType},
    {"line",
     [](VoCurve& c) { return c.createLine(kO, kFar); },
     5,
     0,
     {0, 0, 0},
     {3, 4, 0},
     {0.6, 0.8, 0},
     {0.6, 0.8, 0},
     {-4, 3, 0},
     {0, 0, 0},
     kLineAttributesType},
    {"arc by angles",
     [](VoCurve& c) { return c.createArc(kO, kZ, kX, 2, 0, pi / 2, 3, true); },
     pi,
     0.5,
     {2, 0, 0},
     {0, 2, 0},
     {0, 1, 0},
     {-1, 0, 0},
     {5, 5, 1},
     {2 * kRoot, 2 * kRoot, 0},
     kArcAttributesType},
    {"arc upright",
     [](VoCurve& c) { return c.createArc(kO, kY, kZ, 2, 0, pi, 3, false); },
     2 * pi,
     0.5,
     {0, 0, 2},
     {0, 0, -2},
     {1, 0, 0},
     {-1, 0, 0},
     {1, 7, 0},
     {2, 0, 0},
     kArcAttributesType},
    {"arc through points",
     [](VoCurve& c) { return c.createArc(kX, kMinusX, kY, false); },
     pi,
     1,
     {1, 0, 0},
     {-1, 0, 0},
     {0, 1, 0},
     {0, -1, 0},
     {0, 0.5, 0},
     {0, 1, 0},
     kArcAttributesType},
    {"circle",
     [](VoCurve& c) { return c.createArc(kX, kMinusX, kY, true); },
     2 * pi,
     1,
     {1, 0, 0},
     {1, 0, 0},
     {0, 1, 0},
     {0, 1, 0},
     {0, -9, 0},
     {0, -1, 0},
     kArcAttributesType},
    {"ellipse that is a half circle",
     [](VoCurve& c) { return c.createEllipse(kO, kX2, kY2, kX2, kMinusX); },
     2 * pi,
     0.5,
     {2, 0, 0},
     {-2, 0, 0},
     {0, 1, 0},
     {0, -1, 0},
     {0, 3, 0},
     {0, 2, 0},
     kConicAttributesType},
    {"conic: a quarter of x² + y² = 4",
     [](VoCurve& c) { return c.createConic(1, 0, 1, 0, 0, -4, kX2, kY2); },
     pi,
     0.5,
     {2, 0, 0},
     {0, 2, 0},
     {0, 1, 0},
     {-1, 0, 0},
     {1, 1, 0},
     {2 * kRoot, 2 * kRoot, 0},
     kConicAttributesType},
    {"parabola y = x² / 4",
     [](VoCurve& c) {
         // The temporary array lives until the call has returned, so data() stays good. The
         // curvature below belongs to x = 1, where y' and y'' are both 0.5: 0.5 / (1 + 0.25)^1.5.
         return c.createParabola(kO, kY, kO, std::array{2.0, 1.0, 0.0}.data());
     },
     kParabolaLength,
     0.5 / std::pow(1.25, 1.5),
     {0, 0, 0},
     {2, 1, 0},
     {1, 0, 0},
     {kRoot, kRoot, 0},
     {0, -1, 0},
     {0, 0, 0},
     kConicAttributesType},
};

class Shapes : public Curves, public testing::WithParamInterface<Shape> {
 protected:
    // Compares geometry only. The range is read from the curve, so the check holds whatever
    // parameters it has at that moment.
    void expectShape(const VoCurve& curve) {
        const Shape& shape = GetParam();
        const double from = startOf(curve), to = endOf(curve);
        EXPECT_NEAR(lengthOf(curve), shape.length, 1e-8);
        expectNear(at(curve, from), shape.start);
        expectNear(at(curve, to), shape.end);
        expectNear(unit(at(curve, from, true)), shape.startTangent);
        expectNear(unit(at(curve, to, true)), shape.endTangent);

        const zq_spline* spline = VoFriend::getSplinePtr(&curve);
        // No shape has a curvature of -1, so an evaluation that writes nothing is noticed.
        double curvature = -1, t = -1;
        // The middle is meant in parameters, not in length. It matters for the hyperbola and the
        // parabola; the other shapes curve the same everywhere.
        zq_eval_bs_frenet((from + to) / 2, spline, nullptr, &curvature, nullptr, nullptr, nullptr);
        EXPECT_NEAR(curvature, shape.curvature, 1e-8);
        ASSERT_EQ(zq_cls_pt_bs(spline, shape.near.data(), &t), 1);
        expectNear(at(curve, t), shape.closest, 1e-7);
    }
};

// Test names can't hold the spaces and signs of the shapes' names, so the index is used here and
// the name is given by SCOPED_TRACE.
INSTANTIATE_TEST_SUITE_P(All, Shapes, testing::ValuesIn(kShapes),
                         [](const auto& row) { return "shape" + std::to_string(row.index); });

TEST_P(Shapes, AreExactAndComeBackAfterEveryChange) {
    SCOPED_TRACE(GetParam().name);
    VoCurve curve;
    ASSERT_EQ(GetParam().make(curve), kSuccess);
    expectShape(curve);
    VoCurveNode node;
    // Measured alone and then again on a node, since being shown must not alter the curve.
    show(curve, node);
    expectShape(curve);
    const auto kindOf = [&] {
        // The caller owns the attribute object that it gets, and null means that there is none.
        const std::unique_ptr<VoAttributes> attributes(curve.firstAttribute());
        return attributes ? int(attributes->type()) : kNone;
    };
    EXPECT_EQ(kindOf(), GetParam().attributes);

    // Taken once and good for every change, because each one is undone before the next begins.
    const double from = startOf(curve), to = endOf(curve), middle = (from + to) / 2;
    const double elsewhere[] = {9, 9, 9, 1};
    // The lambdas only run inside the Step below. reverseCurve() has to stay first, as isSame
    // recognizes it by its address at the start of the array.
    const std::function<VoStatusCode()> changes[] = {
        [&] { return curve.reverseCurve(); },
        [&] { return curve.trimCurve(from, middle); },
        [&] { return curve.incrementDegree(); },
        [&] { return curve.insert(middle + 0.01); },
        [&] { return curve.append(elsewhere, kCV); },
        [&] { return curve.append(elsewhere, kEditPoint); },
        [&] { return curve.adjustEndSpan(0.3); },
        [&] { return std::unique_ptr<VoCurveCV>(curve.getCV(1))->setWorldPosition(3, 3, 3, true); },
    };
    for (const auto& change : changes) {
        SCOPED_TRACE(&change - changes);
        {
            // The group closes with the block, so undo() finds the change as one finished step.
            Step step;
            ASSERT_EQ(change(), kSuccess);
        }
        // Lines and arcs are still lines and arcs the other way round.
        const int kind = GetParam().attributes;
        // Every other change, and reversing a conic too, leaves a plain spline without attributes.
        const bool isSame = &change == changes && (kind == kLineAttributesType || kind == kArcAttributesType);
        EXPECT_EQ(kindOf(), isSame ? kind : kNone);
        const double changed = lengthOf(curve);
        ASSERT_TRUE(manager()->undo());
        expectShape(curve);
        EXPECT_EQ(kindOf(), GetParam().attributes);
        ASSERT_TRUE(manager()->redo());
        // Compared exactly: redo has to bring back the very same curve, not one that is merely
        // close.
        EXPECT_EQ(lengthOf(curve), changed);
        ASSERT_TRUE(manager()->undo());
    }
}

// ---- Control vertices

TEST_F(Curves, CountWhatAPeriodicCurveRepeatsOnce) {
    VoCurve curve;
    // 5 spans have 5 vertices of their own; the first 3 come again at the end, which makes 8.
    makeCubic(curve, 5, kPeriodic);
    EXPECT_EQ(curve.form(), kPeriodic);
    VoCurveNode node;
    show(curve, node);
    EXPECT_EQ(curve.numberOfCVs(), 5);
    EXPECT_EQ(curve.numberOfCVsInclMultiples(), 8);
    // Vertices are numbered without the repeats, so 4 is the last index and 5 gives null.
    EXPECT_EQ(std::unique_ptr<VoCurveCV>(curve.getCV(5)), nullptr);

    double rows[8][4];
    int multiplicity[5];
    node.setTranslation(10, 0, 0);
    ASSERT_EQ(curve.CVsWorldPositionInclMultiples(rows), kSuccess);
    // The first vertex lies at (5, 0, 0), and the node moves it by 10.
    EXPECT_DOUBLE_EQ(rows[0][0], 15);
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 4; ++j) EXPECT_EQ(rows[i][j], rows[5 + i][j]);

    // A vertex that the curve repeats moves in both places, and it stays smooth.
    const std::unique_ptr<VoCurveCV> vertex(curve.getCV(1));
    ASSERT_EQ(vertex->setWorldPosition(0, 0, 7, true), kSuccess);
    ASSERT_EQ(curve.CVsUnaffectedPositionInclMultiples(rows), kSuccess);
    // (0, 0, 7) in the world is (-10, 0, 7) in the curve's own space. Vertex 1 appears again in
    // row 1 + 5 = 6.
    for (const int i : {1, 6}) EXPECT_THAT(rows[i], testing::ElementsAre(-10, 0, 7, 1));
    EXPECT_EQ(curve.form(), kPeriodic);
    // This pair of calls works on the 5 vertices without repeats, so only the first rows are used.
    // Everything is read first, so that writing back changes just one coordinate.
    ASSERT_EQ(curve.CVsUnaffectedPosition(rows, multiplicity), kSuccess);
    rows[1][2] = 1;
    ASSERT_EQ(curve.setCVsUnaffectedPosition(rows), kSuccess);
    double x, y, z, w;
    // The wrapper was made before the change and still has to see it.
    ASSERT_EQ(vertex->unaffectedPosition(x, y, z, w), kSuccess);
    EXPECT_EQ(z, 1);

    int steps = 0;
    // next() makes a new wrapper while the old one is still alive; only then does reset() free the
    // old one. Null ends the walk after 5 vertices, without the repeats.
    for (std::unique_ptr<VoCurveCV> cv(curve.firstCV()); cv; cv.reset(cv->next()))
        EXPECT_EQ(cv->index(), steps++);
    EXPECT_EQ(steps, 5);
}

TEST_F(Curves, KeepTheirVerticesThroughEdits) {
    VoCurve curve;
    makeCubic(curve, 4);
    VoCurveNode node;
    show(curve, node);
    // 4 spans give 7 vertices, 0 to 6. first and moving wrap the same vertex separately, because
    // nextD() shifts the wrapper it is called on.
    const std::unique_ptr<VoCurveCV> first(curve.firstCV()), last(curve.getCV(6)), moving(curve.firstCV());
    long size;
    const char* data;
    // Stores 4 bytes, without the terminating zero, and 4 is the size that comes back below.
    ASSERT_EQ(last->setBlindData(7, 4, "mine"), kSuccess);

    {
        Step step;
        ASSERT_EQ(curve.insert(1.5), kSuccess);
    }
    // The new knot adds a vertex before this one. The wrapper stays with its vertex, not with its
    // index.
    EXPECT_EQ(last->index(), 7);
    {
        Step step;
        ASSERT_EQ(curve.reverseCurve(), kSuccess);
    }
    // Reversing 8 vertices takes index i to 7 - i.
    EXPECT_EQ(last->index(), 0);
    EXPECT_EQ(first->index(), 7);
    EXPECT_EQ(last->blindData(7, size, data), kSuccess);
    // Blind data belongs to the vertex: the one that now has the old last index hasn't received
    // it.
    EXPECT_EQ(first->blindData(7, size, data), kFailure);
    // Made while there are 8 vertices and still alive when undo goes back to 7.
    const std::unique_ptr<VoCurveCV> added(curve.getCV(3));
    // Takes back the reversal first and then the inserted knot.
    manager()->undo();
    manager()->undo();
    EXPECT_EQ(last->index(), 6);
    EXPECT_EQ(first->index(), 0);
    EXPECT_EQ(last->blindData(7, size, data), kSuccess);
    EXPECT_EQ(size, 4);
    EXPECT_EQ(last->removeBlindData(7), kSuccess);

    // Six steps lead from 0 to the last vertex. One more fails with an error and leaves the
    // wrapper where it was.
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
    node.setTranslation(1, 2, 3);
    node.setScale(2, 2, 2);
    const std::unique_ptr<VoCurveCV> vertex(curve.getCV(2));
    double x, y, z, w;
    // The comma fills x, y and z before the point is built from them.
    const auto own = [&] { return vertex->unaffectedPosition(x, y, z, w), Point{x, y, z}; };
    // With false the node doesn't count, and the coordinates go in as they are.
    ASSERT_EQ(vertex->setWorldPosition(5, 5, 5, false), kSuccess);
    expectNear(own(), {5, 5, 5});
    // With true the node is taken out again: ((5, 4, 3) - (1, 2, 3)) / 2 = (2, 1, 0).
    ASSERT_EQ(vertex->setWorldPosition(5, 4, 3, true), kSuccess);
    expectNear(own(), {2, 1, 0});
    ASSERT_EQ(vertex->worldPosition(x, y, z, w), kSuccess);
    expectNear({x, y, z}, {5, 4, 3});
    // A matrix given here takes the place of the node's own: x is 5 - 5 = 0, and the scale of 2
    // doesn't enter.
    ASSERT_EQ(vertex->setWorldPosition(5, 4, 3, VoTM::translate(5, 0, 0)), kSuccess);
    expectNear(own(), {0, 4, 3});
    // The position has to go through the inverse, which a zero matrix doesn't have.
    EXPECT_EQ(vertex->setWorldPosition(5, 4, 3, VoTM::zero()), kFailure);
}

/// If each move cost what the whole curve does, this would take minutes.
TEST_F(Curves, MoveVertexByVertexHoweverManyThereAre) {
    constexpr int kVertices = 60000;
    VoCurve curve;
    // An open cubic has 3 more vertices than spans.
    makeCubic(curve, kVertices - 3);
    VoCurveNode node;
    show(curve, node);
    std::vector<std::array<double, 4>> before(kVertices), now(kVertices);
    const auto read = [&](auto& rows) {
        // The cast relies on the arrays lying back to back in the vector, just like rows of
        // double[4].
        ASSERT_EQ(curve.CVsUnaffectedPositionInclMultiples(reinterpret_cast<double(*)[4]>(rows.data())),
                  kSuccess);
    };
    read(before);
    {
        Step step;
        // One wrapper walks along the curve, and one Step holds all 60000 moves, so a single undo
        // has to restore every vertex.
        const std::unique_ptr<VoCurveCV> vertex(curve.firstCV());
        int i = 0;
        // Sets first and moves on afterwards, so vertex i gets x = i and the counter ends at the
        // number of vertices.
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
    // The first two of 21 points on a circle of radius 3, each 0.3 radians after the last.
    const double from[] = {3, 0, 0}, to[] = {3 * std::cos(0.3), 3 * std::sin(0.3), 0};
    ASSERT_EQ(curve.createLine(from, to), kSuccess);
    VoCurveNode node;
    show(curve, node);
    node.setTranslation(1, 1, 1);
    for (int i = 2; i <= 20; ++i) {
        // append() takes points in the world, and the node is moved by 1 along each axis. Hence
        // the 1 that is added here and missing below, where at() answers in the curve's own space.
        const double point[] = {1 + 3 * std::cos(0.3 * i), 1 + 3 * std::sin(0.3 * i), 1, 1};
        ASSERT_EQ(curve.append(point, kEditPoint), kSuccess);
        // The line is the first span, and each point adds one more.
        ASSERT_EQ(curve.numberOfSpans(), i);
    }
    // It passes all of them and doesn't swing between: a circle of radius 3 is never far.
    std::vector<double> knots(curve.numberOfKnots());
    curve.knotVector(knots.data());
    // Each point ended the curve when it was added, so it has to lie at the knot with its number.
    for (int i = 0; i <= 20; ++i)
        expectNear(at(curve, knots[i]), {3 * std::cos(0.3 * i), 3 * std::sin(0.3 * i), 0}, 1e-8);
    // Leaves out the spans near both ends. 97 steps over 15 spans don't keep falling on knots, so
    // places in between are checked too.
    for (double t = knots[3]; t < knots[18]; t += (knots[18] - knots[3]) / 97)
        EXPECT_NEAR(std::hypot(at(curve, t)[0], at(curve, t)[1]), 3, 2e-3);

    // 6.0 is 0.3 * 20, the point where the curve already ends. Repeating it succeeds without
    // adding an empty span.
    const double again[] = {1 + 3 * std::cos(6.0), 1 + 3 * std::sin(6.0), 1, 1};
    EXPECT_EQ(curve.append(again, kEditPoint), kSuccess);
    EXPECT_EQ(curve.numberOfSpans(), 20);
}

TEST_F(Curves, GrowOnlyAsFarAsTheirWeightsLast) {
    // The weights fall evenly by 0.2 from vertex to vertex, so along the curve the weight is 1 -
    // 0.6 * t.
    const double knots[] = {0, 1}, cvs[][4] = {{0, 0, 0, 1}, {1, 0, 0, 0.8}, {2, 0, 0, 0.6}, {3, 0, 0, 0.4}};
    VoCurve curve;  // its weight would be 0 at 5/3
    VoCurveNode node;
    ASSERT_EQ(curve.create(3, kOpen, 2, knots, 4, cvs), kSuccess);
    show(curve, node);
    double last[4];
    // The number is an amount added to the range: 1 + 1 = 2 lies beyond 5/3, whereas 1.5 below
    // still has the weight 0.1.
    EXPECT_EQ(curve.extendCurve(1, last), kFailure);
    // A failed extension leaves the range as it was.
    EXPECT_EQ(endOf(curve), 1);
    EXPECT_EQ(curve.extendCurve(0.5, last), kSuccess);
}

TEST_F(Curves, KeepTheirShapeWhereTheyShould) {
    VoCurve curve;
    makeCubic(curve, 4);
    VoCurveNode node;
    show(curve, node);
    // Read before the edits, for comparison after each of them.
    const Point before = at(curve, 1.5), end = at(curve, 4);
    ASSERT_EQ(curve.insert(1.5), kSuccess);
    EXPECT_EQ(curve.numberOfSpans(), 5);
    ASSERT_EQ(curve.insert(1.5), kSuccess);  // a knot that is there becomes a break
    // The knot grows from one copy to three, and each added copy counts as a span, even though it
    // is empty: 5 + 2.
    EXPECT_EQ(curve.numberOfSpans(), 7);
    ASSERT_EQ(curve.incrementDegree(), kSuccess);
    EXPECT_EQ(curve.degree(), 4);
    expectNear(at(curve, 1.5), before);

    double last[4];
    // Lengthens the range from 4 to 4.5 and writes the new end point to last; what was there
    // before keeps its place.
    ASSERT_EQ(curve.extendCurve(0.5, last), kSuccess);
    expectNear(at(curve, 4), end);
    expectNear(at(curve, 4.5), {last[0], last[1], last[2]});
    ASSERT_EQ(curve.trimCurve(1.5, 4), kSuccess);
    expectNear(at(curve, startOf(curve)), before);
    expectNear(at(curve, endOf(curve)), end);

    // Knots run on through every copy.
    std::vector<double> real(curve.realNumberOfKnots()), read(real.size());
    ASSERT_EQ(curve.realKnotVector(real.data()), kSuccess);
    // Stretching and shifting keeps the knots in order, so the shape stays and only the parameters
    // move: 1.5 becomes 2 * 1.5 - 1 = 2.
    for (double& knot : real) knot = 2 * knot - 1;
    ASSERT_EQ(curve.setRealKnotVector(real.data()), kSuccess);
    ASSERT_EQ(curve.realKnotVector(read.data()), kSuccess);
    EXPECT_EQ(real, read);
    expectNear(at(curve, 2), before);
    // Now the knots no longer ascend, so they are refused.
    std::swap(real.front(), real.back());
    EXPECT_EQ(curve.setRealKnotVector(real.data()), kInvalidArgument);
}

TEST_F(Curves, ClampTheKnotsThatTheyAreMadeWith) {
    const double knots[] = {0, 1}, points[4][4] = {{0, 0, 0, 1}, {1, 1, 0, 1}, {2, 1, 0, 1}, {3, 0, 0, 1}};
    VoCurve curve, other;
    ASSERT_EQ(curve.create(3, kOpen, 2, knots, 4, points), kSuccess);
    double real[6];
    ASSERT_EQ(curve.realKnotVector(real), kSuccess);
    // Two knots went in. The curve holds three copies of each end, 6 in all for 4 vertices of
    // degree 3.
    EXPECT_THAT(real, testing::ElementsAre(0, 0, 0, 1, 1, 1));
    // Without a count, create() takes the full 4 + 3 + 1 = 8 knots. The outermost must repeat
    // their neighbours, which -5 and 7 don't.
    const double all[] = {-5, 0, 0, 0, 1, 1, 1, 7};
    EXPECT_EQ(other.create(3, kOpen, all, 4, points), kInvalidArgument);
    const double clamped[] = {0, 0, 0, 0, 1, 1, 1, 1};
    ASSERT_EQ(other.create(3, kOpen, clamped, 4, points), kSuccess);
    ASSERT_EQ(other.realKnotVector(real), kSuccess);
    // The outermost pair is dropped, so both ways of giving knots end in the same 6.
    EXPECT_THAT(real, testing::ElementsAre(0, 0, 0, 1, 1, 1));
    EXPECT_EQ(curve.deleteObject(), kSuccess);
    // A wrapper survives the curve that it stood for and says so.
    EXPECT_FALSE(VoIsValid(&curve));
    EXPECT_EQ(other.deleteObject(), kSuccess);
}

TEST_F(Curves, AreReplacedOnTheirNodeAlone) {
    const double knots[] = {0, 1}, points[2][4] = {{0, 0, 0, 1}, {7, 0, 0, 1}};
    VoCurve curve;
    makeCubic(curve, 4);
    // Without a node the call reports success yet changes nothing, so the degree is still 3.
    EXPECT_EQ(curve.replace(1, kOpen, 2, knots, 2, points), kSuccess);
    EXPECT_EQ(curve.degree(), 3);
    VoCurveNode node;
    show(curve, node);
    const double length = lengthOf(curve);
    {
        Step step;
        EXPECT_EQ(curve.replace(1, kOpen, 2, knots, 2, points), kSuccess);
    }
    // The new curve is the straight line from 0 to 7, so the length alone shows that it was
    // replaced.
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
        Step step;
        show(curve, node);
    }
    // A curve has one node at most, and the second is turned away.
    EXPECT_EQ(second.create(&curve), kAlreadyCreated);
    const std::unique_ptr<VoCurve> same(node.curve());
    // node.curve() makes another wrapper, so the two are compared by what they wrap and not by
    // their own addresses.
    EXPECT_TRUE(VoAreEqual(same.get(), &curve));
    EXPECT_EQ(same->asCurvePtr(), same.get());

    manager()->undo();
    EXPECT_TRUE(VoIsValid(&curve)) << "it was there before";
    EXPECT_FALSE(VoIsValid(&node));
    manager()->redo();
    // Undo has invalidated the old wrapper of the node, so the restored one is looked up afresh.
    const std::unique_ptr<VoDagNode> found(VoUniverse::firstDagNode());
    ASSERT_NE(found, nullptr);
    const std::unique_ptr<VoCurve> again(found->asCurveNodePtr()->curve());
    EXPECT_EQ(again->numberOfSpans(), 2);
    EXPECT_EQ(again->deleteObject(), kSuccess);
    // Deleting the curve takes its node along.
    EXPECT_FALSE(VoIsValid(found.get()));
}

TEST_F(Curves, FreeWhatTheirWrapperOwns) {
    VoCurve maker;
    makeCubic(maker, 2);
    auto* record = VoFriend::recordOf<Spline_surface>(&maker);
    // With true the wrapper owns the record, which maker wraps as well. Destroying owner therefore
    // frees it and makes maker invalid.
    std::unique_ptr<VoCurve> owner(VoFriend::constructCurve(record, true));
    EXPECT_EQ(owner->incrementDegree(), kSuccess);  // which needs an owner
    // Both wrappers show the same record, so a change made through one is seen through the other.
    EXPECT_EQ(maker.degree(), 4);
    owner.reset();
    EXPECT_FALSE(VoIsValid(&maker));
}

int updates;
TEST_F(Curves, HoldBackUpdatesUntilAskedTo) {
    VoCurve curve;
    makeCubic(curve, 4);
    VoCurveNode node;
    show(curve, node);
    // Has no captures and counts in a global. It is kept in a variable so that the very same
    // function can be disconnected at the end; otherwise it would go on counting in later tests.
    const auto count = [](int, int) { ++updates; };
    MSG_connect_update(count);
    // Reset after the curve has been made and shown, so only the edits below count.
    updates = 0;
    curve.doUpdates(false);
    EXPECT_EQ(curve.incrementDegree(), kSuccess);
    EXPECT_EQ(curve.reverseCurve(), kSuccess);
    EXPECT_EQ(updates, 0);
    curve.doUpdates(true);
    // Two changes that were held back come out as a single update.
    EXPECT_EQ(updates, 1);
    EXPECT_EQ(curve.reverseCurve(), kSuccess);
    EXPECT_EQ(updates, 2);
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
    // Only the effect of storing on the node matters, so the file is removed straight away.
    ASSERT_EQ(VoUniverse::store(path.c_str()), kSuccess);
    std::filesystem::remove(path);
    VoDagNodeExt::getVersionNumber(&node, version, modified);
    EXPECT_FALSE(modified);
    const unsigned stored = version;
    EXPECT_EQ(curve.reverseCurve(), kSuccess);
    VoDagNodeExt::getVersionNumber(&node, version, modified);
    EXPECT_TRUE(modified);
    // An edit raises the flag alone; the number is still that of the last store.
    EXPECT_EQ(version, stored);
}

TEST_F(Curves, WalkTheirVertices) {
    struct Counter : VoIterator {
        int func(VoObject* object) override {
            EXPECT_EQ(object->asCurveCVPtr()->index(), seen);
            // 0 lets the walk go on, and any other value ends it and becomes the result. seen is
            // at least 1 here, so a stopAt of 0 never stops it.
            return ++seen == stopAt ? 9 : 0;
        }
        int seen = 0, stopAt = 0;
    } all, some;
    VoCurve curve;
    makeCubic(curve, 2);
    VoCurveNode node;
    show(curve, node);
    // Starts at -1, so the 0 expected below must have been written by the walk.
    int result = -1;
    EXPECT_EQ(curve.applyIteratorToCVs(&all, result), kSuccess);
    EXPECT_EQ(all.seen, 5);
    EXPECT_EQ(result, 0);
    some.stopAt = 2;
    EXPECT_EQ(curve.applyIteratorToCVs(&some, result), kSuccess);
    EXPECT_EQ(some.seen, 2);
    EXPECT_EQ(result, 9);
}

// ---- What they were built as

TEST_F(Curves, AreReshapedThroughTheirAttributes) {
    VoCurve curve;
    ASSERT_EQ(curve.createArc(kO, kZ, kX, 1, 0, pi / 2, 3, true), kSuccess);
    VoCurveNode node;
    show(curve, node);
    const std::unique_ptr<VoAttributes> attributes(curve.firstAttribute());
    // The same object as the one that attributes owns, seen as an arc, so it must not be deleted
    // separately.
    VoArcAttributes* arc = attributes->asArcAttributesPtr();
    ASSERT_NE(arc, nullptr);
    // Attributes speak in degrees, whereas createArc() took pi / 2 radians.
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
        // The start stays at (1, 0, 0), and the end moves on from 90 to 180 degrees.
        ASSERT_EQ(arc->setSweepFromEndPoint(180), kSuccess);
    }
    EXPECT_NEAR(lengthOf(curve), pi, 1e-8);
    expectNear(at(curve, endOf(curve)), {-1, 0, 0});
    manager()->undo();
    expectQuarter();
    {
        Step step;
        // Here the end stays and the start moves back, from 0 to -90 degrees.
        ASSERT_EQ(arc->setSweepFromStartPoint(180), kSuccess);
    }
    expectNear(at(curve, startOf(curve)), {0, -1, 0});
    manager()->undo();
    expectQuarter();
    {
        Step step;
        ASSERT_EQ(arc->setRadius(2), kSuccess);
    }
    // The ends are sqrt(2) apart. Half of that over the radius 2 is the sine of half the sweep, so
    // the length is about 1.445, against 1.571 before.
    EXPECT_NEAR(lengthOf(curve), 2 * 2 * std::asin(kRoot / 2), 1e-8);  // flatter, between the same ends
    expectNear(at(curve, startOf(curve)), {1, 0, 0});
    manager()->undo();
    expectQuarter();
    // Half the distance between the ends is 0.7071, so no circle of radius 0.5 passes through
    // both.
    EXPECT_EQ(arc->setRadius(0.5), kFailure);
    {
        Step step;
        // Keeps the start and the radius of 1, so the far end makes it a half circle.
        ASSERT_EQ(arc->setEndPoint(-1, 0, 0), kSuccess);
    }
    EXPECT_NEAR(lengthOf(curve), pi, 1e-8);
    manager()->undo();
    expectQuarter();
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
    // Puts the start of the second line at (2, 0, 0) in the world, where the first one ends;
    // joining goes by world positions.
    two.setTranslation(2, 0, 0);
    {
        Step step;
        ASSERT_EQ(one.join(&two), kJoinSuccess);
    }
    EXPECT_NEAR(lengthOf(first), 2 + std::hypot(2, 3), 1e-8);
    // The second line ended at (2, 3, 0) in its own space, so its translation is now part of the
    // points.
    expectNear(at(first, endOf(first)), {4, 3, 0});

    // Both are lines still, and the joint moves with either.
    std::unique_ptr<VoAttributes> line(first.firstAttribute());
    const std::unique_ptr<VoAttributes> next(line->nextAttribute());
    ASSERT_NE(next, nullptr);
    // Moves the end of the first line from 2 to 4. The second then runs from (4, 0, 0) to (4, 3,
    // 0), and 4 + 3 = 7.
    ASSERT_EQ(line->asLineAttributesPtr()->setEndPoint(4, 0, 0), kSuccess);
    EXPECT_NEAR(lengthOf(first), 7, 1e-8);
    double x, y, z;
    EXPECT_EQ(next->asLineAttributesPtr()->startPoint(x, y, z), kSuccess);
    expectNear({x, y, z}, {4, 0, 0});

    VoCurve circle;
    ASSERT_EQ(circle.createArc(kX, kMinusX, kY, true), kSuccess);
    VoCurveNode round;
    show(circle, round);
    // A full circle has no free end to join to.
    EXPECT_EQ(one.join(&round), kJoinClosedCurve);
}

TEST_F(Curves, PiecesFollowEachOther) {
    // A line to the east, a half circle to the left, and a free-form piece from there
    const double west[] = {-4, 0, 0}, top[] = {0, 2, 0}, side[] = {1, 1, 0};
    // The first two vertices run west from (0, 2), the direction in which the half circle arrives
    // there, so the pieces meet smoothly.
    const double cvs[][4] = {{0, 2, 0, 1}, {-2, 2, 0, 1}, {-3, 5, 0, 1}, {-6, 5, 0, 1}}, knots[] = {0, 1};
    VoCurve curve, half, rest;
    ASSERT_EQ(curve.createLine(west, kO), kSuccess);
    ASSERT_EQ(half.createArc(kO, top, side, false), kSuccess);
    ASSERT_EQ(rest.create(3, kOpen, 2, knots, 4, cvs), kSuccess);
    VoCurveNode node, second, third;
    show(curve, node), show(half, second), show(rest, third);
    // Joined in this order because each piece has to start where the curve so far ends.
    ASSERT_EQ(node.join(&second), kJoinSuccess);
    ASSERT_EQ(node.join(&third), kJoinSuccess);

    // Each declaration uses the one before it; attributes come in the order of the pieces.
    const std::unique_ptr<VoAttributes> line(curve.firstAttribute()), arc(line->nextAttribute()),
        piece(arc->nextAttribute());
    ASSERT_NE(piece->asCurveAttributesPtr(), nullptr);
    const double before = lengthOf(curve);
    {
        Step step;
        // The circle has its centre at (0, 1), so after 90 degrees the arc stops at (1, 1),
        // heading up.
        ASSERT_EQ(arc->asArcAttributesPtr()->setSweepFromEndPoint(90), kSuccess);
    }
    // The free-form piece leaves the arc's new end upwards, and still ends where it did.
    double ends[4][4];
    int once[4];
    ASSERT_EQ(piece->asCurveAttributesPtr()->CVsUnaffectedPosition(ends, once), kSuccess);
    expectNear({ends[0][0], ends[0][1], 0}, {1, 1, 0});
    // The second vertex sets the direction at the start: right above the first one means straight
    // up.
    EXPECT_NEAR(ends[1][0], 1, kExact);
    EXPECT_GT(ends[1][1], 1);
    expectNear(at(curve, endOf(curve)), {-6, 5, 0});
    manager()->undo();
    EXPECT_NEAR(lengthOf(curve), before, kExact);
}

TEST_F(Curves, ConicsTellTheirEquation) {
    // The ellipse lies in the plane y = 0, with half axes of 3 along x and 2 along z. It runs from
    // centre + a = (4, 0, 5) to centre + b = (1, 0, 7).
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
        // The rows of the matrix serve as axes, so each coordinate in the plane is the product of
        // a row with the point.
        const auto along = [&](int row) { return P[0] * m[row][0] + P[1] * m[row][1] + P[2] * m[row][2]; };
        const double x = along(0), y = along(1);
        // The coefficients belong to x², xy, y², x, y and 1, in this order.
        EXPECT_NEAR(k[0] * x * x + k[1] * x * y + k[2] * y * y + k[3] * x + k[4] * y + k[5], 0, 1e-8);
        // Across the plane all points share one coordinate, which the equation itself leaves out.
        EXPECT_NEAR(along(2), conic->zDisplacement(), kExact);
    }
    EXPECT_EQ(curve.deleteObject(), kSuccess);
    // The attributes outlive their curve and then answer that the form is unknown.
    EXPECT_EQ(conic->form(), kConicUnknown);
}

TEST_F(Curves, PolylinesBecomeScanData) {
    // Degree 1, so the curve runs straight from vertex to vertex; the cubic beside it is the
    // counterexample.
    const double knots[] = {0, 1, 2}, points[3][4] = {{0, 0, 0, 1}, {1, 1, 0, 1}, {2, 0, 0, 1}};
    VoCurve polyline, cubic;
    ASSERT_EQ(polyline.create(1, kOpen, 3, knots, 3, points), kSuccess);
    makeCubic(cubic, 2);
    VoCurveNode scan, smooth;
    show(polyline, scan);
    show(cubic, smooth);
    scan.setName("curve");
    EXPECT_EQ(VoCurveNodeExt::convertToScanData(&scan), kSuccess);
    EXPECT_EQ(VoCurveNodeExt::scanData(&scan), 1);
    // Converting also replaces the name that was set before.
    EXPECT_STREQ(scan.name(), "sectiondata");
    // A curve that isn't a polyline is refused and doesn't count as scan data afterwards.
    EXPECT_EQ(VoCurveNodeExt::convertToScanData(&smooth), kInvalidWrapper);
    EXPECT_EQ(VoCurveNodeExt::scanData(&smooth), 0);
}

}  // namespace
