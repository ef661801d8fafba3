// Curves of known shape are exact.
#include <cmath>
#include <functional>
#include <numbers>

#include "../curve_fixture.h"
#include "curve_measures.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "vorel/VoAttributes.h"
#include "vorel/VoCurveCV.h"

namespace {

using namespace curve_tests;
using std::numbers::pi;

// Stands for a curve without an attribute. kindOf returns it when firstAttribute() gives null.
constexpr int kNone = -1;

/// A shape with what is known of it.
struct Shape {
    const char* name;
    std::function<VoStatusCode(VoCurve&)> make;
    // The middle is half the parameter range, not half the length. On the parabola that is x = 1,
    // with slope 0.5 and curvature 0.5 / 1.25^1.5.
    double length, curvature;  ///< the latter in the middle
    Point start, end, startTangent, endTangent;
    Point near, closest;  ///< a point beside the curve, and the one on it that is nearest to that
    VoObjectType attributes;
};

// kFar makes a 3-4-5 triangle, so the line is exactly 5 long and runs along (0.6, 0.8).
constexpr double kX2[] = {2, 0, 0}, kY2[] = {0, 2, 0}, kFar[] = {3, 4, 0}, kMinusY2[] = {0, -2, 0};

/// The length of y = x² / 4 from 0 to 2
const double kParabolaLength = std::sqrt(2) + std::asinh(1.0);

/// Of x² - y² = 1 around its vertex, as far as the hyperbolic angle 1 on both sides
constexpr double kHyperbolaLength = 2.6343787642799907;
// The tangent at (cosh 1, sinh 1) is (sinh 1, cosh 1), and kSpeed is its length. These must stay
// above kShapes, which reads them while it is initialised.
const double kCosh = std::cosh(1), kSinh = std::sinh(1), kSpeed = std::hypot(kCosh, kSinh);

// The values are matched to the fields of Shape by position alone, so a new entry must keep their
// order.
const Shape kShapes[] = {
    {"hyperbola x² - y² = 1",
     [](VoCurve& c) {
         // The two ends mirror each other, which puts the vertex (1, 0) in the middle of the
         // range. The curvature there is 1.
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
         // The temporary array lives until the whole return expression has been evaluated, so its
         // pointer holds for the call.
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
    // Measures the curve afresh against the parameter of the test, so it can run again after every
    // undo. A failing ASSERT leaves only this function, not the test that called it.
    void expectShape(const VoCurve& curve) {
        const Shape& shape = GetParam();
        const double from = startOf(curve), to = endOf(curve);
        EXPECT_NEAR(lengthOf(curve), shape.length, 1e-8);
        expectNear(at(curve, from), shape.start);
        expectNear(at(curve, to), shape.end);
        // The derivative's length depends on how the curve is parametrised, so only its direction
        // is compared.
        expectNear(unit(at(curve, from, true)), shape.startTangent);
        expectNear(unit(at(curve, to, true)), shape.endTangent);

        const zq_spline* spline = VoFriend::getSplinePtr(&curve);
        // No shape has a negative curvature, so a call that writes nothing can't pass by chance.
        double curvature = -1, t = -1;
        zq_eval_bs_frenet((from + to) / 2, spline, nullptr, &curvature, nullptr, nullptr, nullptr);
        EXPECT_NEAR(curvature, shape.curvature, 1e-8);
        ASSERT_EQ(zq_cls_pt_bs(spline, shape.near.data(), &t), 1);
        expectNear(at(curve, t), shape.closest, 1e-7);
    }
};

// Test names may hold only letters, digits and underscores, which the names of the shapes break.
// They are numbered instead, and SCOPED_TRACE tells the real name.
INSTANTIATE_TEST_SUITE_P(All, Shapes, testing::ValuesIn(kShapes),
                         [](const auto& row) { return "shape" + std::to_string(row.index); });

// Checks a shape on its own and on a node, then makes each change, undoes it, redoes it and undoes
// it again. Each round thus starts from the original shape, and the parameters taken before the
// loop stay right.
TEST_P(Shapes, AreExactAndComeBackAfterEveryChange) {
    SCOPED_TRACE(GetParam().name);
    VoCurve curve;
    ASSERT_EQ(GetParam().make(curve), kSuccess);
    expectShape(curve);
    VoCurveNode node;
    show(curve, node);
    expectShape(curve);
    const auto kindOf = [&] {
        const std::unique_ptr<VoAttributes> attributes(curve.firstAttribute());
        return attributes ? int(attributes->type()) : kNone;
    };
    EXPECT_EQ(kindOf(), GetParam().attributes);

    const double from = startOf(curve), to = endOf(curve), middle = (from + to) / 2;
    const double elsewhere[] = {9, 9, 9, 1};
    // Reversal must stay first, because the loop recognises it by its position. The 0.01 keeps the
    // new knot off the middle, where a shape may have one already.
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
            Step step;
            ASSERT_EQ(change(), kSuccess);
        }
        // Lines and arcs are still lines and arcs the other way round.
        const int kind = GetParam().attributes;
        // Only the first change can keep the attribute. Conics lose theirs even when they are
        // reversed.
        const bool isSame = &change == changes && (kind == kLineAttributesType || kind == kArcAttributesType);
        EXPECT_EQ(kindOf(), isSame ? kind : kNone);
        const double changed = lengthOf(curve);
        ASSERT_TRUE(manager()->undo());
        expectShape(curve);
        EXPECT_EQ(kindOf(), GetParam().attributes);
        ASSERT_TRUE(manager()->redo());
        // Compared exactly: redo has to bring back the same curve, not one that is merely close.
        EXPECT_EQ(lengthOf(curve), changed);
        ASSERT_TRUE(manager()->undo());
    }
}

}  // namespace
