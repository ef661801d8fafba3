// What programs read of the checks between surfaces.
#include <cmath>
#include <memory>

#include "../surfaces.h"
#include "application/tolerances.h"
#include "construction/contacts/contact.h"
#include "display/entities/shown.h"
#include "display/measures/curve_continuity.h"
#include "display/measures/surface_continuity.h"
#include "nurbs/build.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "shapes/chains/continuity.h"
#include "vorel/VoContinuityChecker.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoEvaluate.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoUniverse.h"

namespace {

using Point = VoContinuityCheckerPoint;
using Node = std::unique_ptr<VoSurfaceNode>;

// Unit plates lie side by side along x and are joined by checks, which the tests then read through
// the public calls. join() takes u = 1 of its first plate and u = 0 of its second, so the two have
// to be neighbours in that order.
class ContinuityCheckers : public surface_tests::Surfaces {
 protected:
    ContinuityCheckers() { VoUniverse::initialize(); }
    // The way of comparing curvatures is one setting for the whole program. Without this the next
    // test would measure by whatever the last one chose.
    ~ContinuityCheckers() override { MO_set_G2_deviation_mode(G2_MEAN); }

    /// Over [x, x + 1] x [0, 1]; u runs along x. It begins at a height and bends by a curvature.
    static Node plate(double x, double height = 0, double slope = 0, double bend = 0) {
        zq_surface* s = zq_bld_srf(3, 2, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
        // Knots number points + degree - 1: 3 + 2 - 1 = 4 along u and 2 + 1 - 1 = 2 along v.
        s->u.knots = {0, 0, 1, 1}, s->v.knots = {0, 1};
        for (const int j : {0, 1})
            for (const int i : {0, 1, 2}) {
                // The middle point sits halfway along x, so x grows evenly with u. The height
                // starts with the given slope, and its second derivative is 2 * (bend / 2) = bend.
                // For a bend of 0.2 and no slope the heights are 0, 0 and 0.1, and the curvature
                // at u = 0 is 0.2.
                const double at[] = {x + i / 2., 1. * j, height + slope * i / 2 + (i == 2 ? bend / 2 : 0)};
                std::copy_n(at, 3, s->cv(i, j));
            }
        Dag_node* node = DAG_new_surface_node(s, "plate");
        DAG_insert_beside(VO_getWorld(), node);
        return Node(VoFriend::constructSurfaceNode(node));
    }
    static MoContact side(const Node& plate, double u) {
        return MoContact(DagNodeInstance(VoFriend::getDagNode(plate.get())), MO_CmdContact::AtU, u);
    }
    /// Between two neighbours.
    static DISP_ContinuityCheck* join(const Node& left, const Node& right, MS_CheckSettings settings = {}) {
        // The list takes the check over, so the pointer returned is borrowed.
        auto check = DISP_create_continuity_check(side(left, 1), side(right, 0), settings);
        return static_cast<DISP_ContinuityCheck*>(DISP_add_to_list(std::move(check)));
    }
};

// Lengths are in centimetres and angles in radians: 0.2 degrees is about 0.00349. Used as a slope,
// that differs from the angle by some 1e-8, far below the 1e-6 allowed.
constexpr double kFiveMicrometres = 5e-4, kFifthDegree = 0.2 * 3.14159265358979 / 180;

// The middle plate has a step on its left and a bend on its right. In the check with the left
// plate it comes second, so that boundary has to be turned round for the first node and point1 to
// belong to the surface asked about.
TEST_F(ContinuityCheckers, ShowEachBoundaryFromTheSurfaceThatIsAskedAbout) {
    const Node left = plate(-1), middle = plate(0, kFiveMicrometres),
               right = plate(1, kFiveMicrometres, kFifthDegree);
    join(left, middle);
    join(middle, right, {.curvatures = false});
    const VoContinuityCheckerSurface checker(middle.get());
    ASSERT_EQ(checker.getNumBoundaries(), 2);
    EXPECT_EQ(checker.getBoundary(-1), nullptr);
    EXPECT_EQ(checker.getBoundary(2), nullptr);

    const VoContinuityCheckerBoundary &step = *checker.getBoundary(0), &edge = *checker.getBoundary(1);
    EXPECT_TRUE(VoFriend::areEqual(step.getFirstSurfaceNode(), middle.get()));
    EXPECT_TRUE(VoFriend::areEqual(step.getSecondSurfaceNode(), left.get()));
    ASSERT_GT(step.getNumPoints(), 2);
    EXPECT_EQ(step.getPoint(step.getNumPoints()), nullptr);
    const Point& gap = *step.getMaxG0Point();
    EXPECT_NEAR(gap.g0, kFiveMicrometres, 1e-9);
    EXPECT_NEAR(gap.point1[2], kFiveMicrometres, 1e-9) << "the middle one lies higher";
    EXPECT_NEAR(gap.point2[2], 0, 1e-9);
    EXPECT_NEAR(step.getMaxG1Point()->g1, 0, 1e-9);
    EXPECT_NEAR(edge.getMaxG0Point()->g0, 0, 1e-9);
    EXPECT_NEAR(edge.getMaxG1Point()->g1, kFifthDegree, 1e-6);
    EXPECT_EQ(edge.getMaxG2Point()->g2, -1) << "nobody asks for it";

    double g0 = 7, g1 = 7, g2 = 7;
    EXPECT_EQ(VoContinuity_findMaxDeviation(middle.get(), &g0, &g1, &g2), 0);
    EXPECT_NEAR(g0, kFiveMicrometres, 1e-9);
    EXPECT_NEAR(g1, kFifthDegree, 1e-6);
    Point worst, known;
    // A gap already known to be 1 exceeds 5e-4 and has to stay. The bend does get its point, at x
    // = 1, where the middle plate meets the right one.
    known.g0 = 1;
    EXPECT_EQ(VoContinuity_findMaxBndy(middle.get(), &known, &worst, nullptr), 0);
    EXPECT_EQ(known.g0, 1) << "nothing is as bad";
    EXPECT_NEAR(worst.g1, kFifthDegree, 1e-6);
    EXPECT_NEAR(worst.point1[0], 1, 1e-9);
}

TEST_F(ContinuityCheckers, AreLeftByTheModelCheck) {
    const Node left = plate(-1), middle = plate(0, kFiveMicrometres), right = plate(1, kFiveMicrometres);
    VoEvaluate model;
    // The tolerance is in millimetres: the step of 5e-4 cm is 0.005 mm and exceeds 0.001.
    model.wantG0Check(true, 0.001);
    // The checks made by the run have to outlast it, for the calls below read them.
    model.wantLocatorCleanUp(false);
    ASSERT_EQ(model.runEvaluation(), 0);
    double gap = 0;
    EXPECT_EQ(VoContinuity_findMaxDeviation(middle.get(), &gap, nullptr, nullptr), 0);
    EXPECT_NEAR(gap, kFiveMicrometres, 1e-9);
    EXPECT_EQ(VoContinuity_findMaxDeviation(right.get(), &gap, nullptr, nullptr), 1) << "it is joined well";
    edit([] { EXPECT_EQ(VoUniverse::deleteAllLocators(), kSuccess); });
    EXPECT_EQ(VoContinuityCheckerSurface(middle.get()).getNumBoundaries(), 0);
    undo();
    EXPECT_EQ(VoContinuityCheckerSurface(middle.get()).getNumBoundaries(), 1);
}

TEST_F(ContinuityCheckers, FollowTheirSurfaces) {
    const Node left = plate(0), right = plate(1);
    DISP_ContinuityCheck* check = join(left, right);
    // The two sides may be named in either order, but both have to match: u = 1 of the right plate
    // is its far edge.
    EXPECT_EQ(DISP_find_continuity_check(side(right, 0), side(left, 1)), check);
    EXPECT_EQ(DISP_find_continuity_check(side(right, 1), side(left, 1)), nullptr);
    EXPECT_EQ(DISP_create_continuity_check(side(right, 1), MoContact()), nullptr);
    EXPECT_FALSE(DISP_first_shown()) << "no user can pick it";

    VoContinuityCheckerSurface checker(right.get());
    // The reference is kept through the calculate() calls below, even after a surface is gone: the
    // boundary is filled anew in place.
    const VoContinuityCheckerBoundary& joint = *checker.getBoundary(0);
    right->setTranslation(0, 0, 0.5);
    // The joined edge of the left plate goes from u = 1 to u = 9 without moving in space, and the
    // check has to follow it.
    VoSurfaceExt::reparameterizeUKnotVector(std::unique_ptr<VoSurface>(left->surface()).get(), 2, 9);
    EXPECT_NEAR(joint.getMaxG0Point()->g0, 0, 1e-9) << "it keeps what it had read";
    EXPECT_EQ(checker.calculate(), 0);
    ASSERT_TRUE(joint.getMaxG0Point());
    EXPECT_NEAR(joint.getMaxG0Point()->g0, 0.5, 1e-9);

    const std::unique_ptr<VoSurface> surface(left->surface());
    // Reversed within 2 to 9, the edge at 9 comes to 2 + 9 - 9 = 2.
    edit([&] { EXPECT_EQ(surface->reverseDirection(true, false), kSuccess); });
    checker.calculate();
    EXPECT_EQ(check->contacts()[0].contact().value, 2) << "the same edge has the other parameter";
    EXPECT_NEAR(joint.getMaxG0Point()->g0, 0.5, 1e-9);
    undo();
    checker.calculate();
    EXPECT_EQ(check->contacts()[0].contact().value, 9);
    EXPECT_NEAR(joint.getMaxG0Point()->g0, 0.5, 1e-9);

    edit([&] { left->deleteObject(); });
    EXPECT_EQ(VoContinuityCheckerSurface(right.get()).getNumBoundaries(), 0);
    EXPECT_EQ(checker.calculate(), 0);
    EXPECT_EQ(joint.getNumPoints(), 0);
    EXPECT_EQ(joint.getMaxG0Point(), nullptr);
    undo();
    checker.calculate();
    EXPECT_GT(joint.getNumPoints(), 0);
    // With the history emptied, no undo can bring the plate back.
    qxUndo::getInstalledManager()->clear();
    right->deleteObject();  // for good, and the check with it
    checker.calculate();
    EXPECT_EQ(joint.getNumPoints(), 0);

    double g0 = 7, g2 = 7;
    // A plate without its neighbour, a deleted one and none at all have to give the same answer: 1
    // for nothing found, and zeros in place of the sevens.
    for (const VoSurfaceNode* node : {left.get(), right.get(), static_cast<VoSurfaceNode*>(nullptr)}) {
        EXPECT_EQ(VoContinuityCheckerSurface(node).getNumBoundaries(), 0);
        EXPECT_EQ(VoContinuity_findMaxDeviation(node, &g0, nullptr, &g2), 1);
        EXPECT_EQ(g0 + g2, 0);
        EXPECT_EQ(VoContinuity_findMaxBndy(node, nullptr, nullptr, nullptr), 1);
    }
}

TEST_F(ContinuityCheckers, MeasureCurvaturesInThreeWays) {
    const Node flat = plate(0), up = plate(1, 0, 0, 0.2), down = plate(-1);
    const DISP_ContinuityCheck* check = join(flat, up);
    const double bend = std::abs(check->results()[0].curvatures[1]);
    EXPECT_NEAR(bend, 0.2, 1e-6);
    // One side is flat and the other bends by 0.2, so the plain difference is 0.2, while the other
    // two ways give 1 and 2.
    for (const auto& [method, deviation] : {std::pair(0, bend), {1, 1.}, {2, 2.}}) {
        const double before = check->results()[0].curvature;
        // With both flags off, results already there must stay; with them on they are measured
        // anew.
        VoContinuity_G2DeviationSetMethod(method, 0, 0);
        EXPECT_EQ(check->results()[0].curvature, before);
        VoContinuity_G2DeviationSetMethod(method, 1, 1);
        EXPECT_NEAR(check->results()[0].curvature, deviation, 1e-6);
    }
}

TEST_F(ContinuityCheckers, OfCurvesLookAgainAsWell) {
    // The arc has its centre at (5, 2) and radius 2, so it leaves the line at (5, 0) without a
    // corner, with curvature 1 / 2 against 0.
    const double start[] = {0, 0, 0}, joint[] = {5, 0, 0}, top[] = {7, 2, 0}, end[] = {5, 4, 0};
    VoCurve line, arc;
    VoCurveNode nodes[2];
    ASSERT_EQ(line.createLine(start, joint) + arc.createArc(joint, end, top, false), 0);
    ASSERT_EQ(nodes[0].create(&line) + nodes[1].create(&arc), 0);
    const auto on = [&](int i) { return MoContact(DagNodeInstance(VoFriend::getDagNode(&nodes[i])), 1); };
    const auto* check =
        static_cast<DISP_CurveContinuity*>(DISP_add_to_list(DISP_create_curve_continuity(on(0), on(1))));
    for (const auto& [method, deviation] : {std::pair(0, 0.5), {1, 1.}}) {
        VoContinuity_G2DeviationSetMethod(method, 1, 0);
        EXPECT_NEAR(check->joint().curvature, deviation, 1e-6);
    }
}

// The answer is the highest order that agrees: -1 for not even the position, 0 for position, 1 for
// direction, 2 for curvature. A count of 2 leaves out the second derivatives, so even equal input
// gets no further than 1.
TEST(Continuity, CountsDerivativesThatAgree) {
    // The same circle at another pace from the second derivative on, a tighter one, a corner, and a gap.
    const double here[][3] = {{0, 0, 0}, {2, 0, 0}, {0, 4, 0}};
    // Curvature is |first x second| / |first|^3. For here that is 2 * 4 / 8 = 1, and for pace too,
    // since the extra 3 lies along the curve; tighter gives 2 * 5 / 8 = 1.25.
    const double pace[][3] = {{0, 0, 0}, {2, 0, 0}, {3, 4, 0}},
                 tighter[][3] = {{0, 0, 0}, {2, 0, 0}, {0, 5, 0}};
    const double corner[][3] = {{0, 0, 0}, {0, 2, 0}, {0, 4, 0}},
                 gap[][3] = {{2e-5, 0, 0}, {2, 0, 0}, {0, 4, 0}};
    const struct {
        const double (*other)[3];
        int count, answer;
    } cases[] = {{here, 3, 2},    {here, 2, 1},   {here, 0, -1}, {pace, 3, 2},
                 {tighter, 3, 1}, {corner, 3, 0}, {gap, 3, -1},  {nullptr, 3, -1}};
    for (const auto& [other, count, answer] : cases) EXPECT_EQ(continuity(here, other, count), answer);
}

}  // namespace
