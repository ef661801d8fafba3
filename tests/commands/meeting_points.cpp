/*
 * Checks that MeetingPoints puts knots into a curve where it meets another curve or itself,
 * without changing its shape. The cases read the inner knots after each move, so a knot left over
 * from an earlier run shows at once. Every rerun has to take out its old knots before it adds new
 * ones, also when the curve was reversed in between. Undoing the command or losing the crossing
 * leaves the curve as it was drawn.
 */
#include "commands/surfaces/meeting_points.h"

#include <gmock/gmock.h>

#include "application/change.h"
#include "commands/history.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/knots.h"
#include "scene/described/attribute_edits.h"
#include "with_commands.h"

using namespace scene_test;
using testing::DoubleNear, testing::ElementsAre;

namespace {

class MeetingPointsOfCurves : public WithCommands {
 protected:
    /// From (0, 0) to (10, 0), with a parameter that is x.
    static Dag_node* straight() {
        zq_spline* curve = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1);
        for (int i = 0; i < 4; ++i) curve->cv(i)[0] = 10 * i / 3.;
        // Evenly spaced points, 0, 10/3, 20/3 and 10, make the cubic run evenly, so that over the
        // range 0 to 10 its parameter is x.
        zq_bs_chv_ln(curve, 0, 10);
        return add(curve);
    }
    // Leaves out the first and last knots, as many as the degree on each side, which belong to the
    // ends.
    static std::vector<double> inner(const Dag_node* node) {
        const zq_spline& curve = *DAG_get_zq_spline(node);
        return {curve.knots.begin() + curve.degree, curve.knots.end() - curve.degree};
    }
    static void move(Dag_node* node, double x) {
        edit([=] {
            DagTransform transform = DAG_transform_get(node);
            transform.translation[0] = x;
            DAG_transform_set(node, transform);
            MSG_send_dag_modified(node);
        });
        MSG_send_update();
    }
};

TEST_F(MeetingPointsOfCurves, MoveAlongAndDontPileUp) {
    Dag_node *const curve = straight(), *const other = line({{{4, -1, 0}}, {{4, 1, 0}}});
    const auto before = DAG_get_zq_spline(curve)->cvs;
    auto made = std::make_unique<MeetingPoints>();
    made->curve = curve;
    made->other.emplace(other);
    MeetingPoints& points = install(std::move(made));
    EXPECT_TRUE(MO_cmd_modifies_in_place(points.command()));
    EXPECT_THAT(inner(curve), ElementsAre(DoubleNear(4, 1e-6)));
    move(other, 2);
    EXPECT_THAT(inner(curve), ElementsAre(DoubleNear(6, 1e-6)));
    // Knots count along the curve itself: the crossing stays at x = 6, and the curve now starts at
    // 1, so 5.
    move(curve, 1);
    EXPECT_THAT(inner(curve), ElementsAre(DoubleNear(5, 1e-6)));
    undo();
    MSG_send_update();
    EXPECT_THAT(inner(curve), ElementsAre(DoubleNear(6, 1e-6)));
    EXPECT_TRUE(inner(other).empty());
    change(&points, &MeetingPoints::onBoth, true);
    MSG_send_update();
    // The line runs from y = -1 to 1 and is met at 0, halfway.
    EXPECT_THAT(inner(other), ElementsAre(DoubleNear(0.5, 1e-6)));
    // Then it stands at x = 24, past the curve's end.
    move(other, 20);
    EXPECT_NE(points.command()->status, 0);
    EXPECT_TRUE(inner(curve).empty());
    EXPECT_TRUE(inner(other).empty());
    for (size_t i = 0; i < before.size(); ++i)
        EXPECT_NEAR(DAG_get_zq_spline(curve)->cvs[i], before[i], 1e-12);
    move(other, 0);
    EXPECT_EQ(inner(curve).size(), 1u);
    MO_cmd_undo(points.command());
    EXPECT_TRUE(inner(curve).empty()) << "the curve stays, without the point";
}

TEST_F(MeetingPointsOfCurves, AreFoundAgainOnACurveThatWasTurnedRound) {
    Dag_node *const curve = straight(), *const other = line({{{4, -1, 0}}, {{4, 1, 0}}});
    auto made = std::make_unique<MeetingPoints>();
    made->curve = curve;
    made->other.emplace(other);
    install(std::move(made));
    edit([=] { EXPECT_TRUE(MO_reverse_curve(DAG_get_spline_surface(curve))); });
    move(other, 3);
    // Now x = 7, but the parameter runs from the other end: 10 - 7 = 3.
    EXPECT_THAT(inner(curve), ElementsAre(DoubleNear(3, 1e-6)));
}

TEST_F(MeetingPointsOfCurves, DontPileUpOnLargeCurvesThatAreTurnedRound) {
    for (const double x : {400., 1111., 1700., 2900.}) {
        const double centre[] = {2000, 0, 0}, normal[] = {0, 0, 1};
        Dag_node *const curve = add(zq_bs_cir_CrN(centre, 2000, normal)), *const other = line(
                                                                              {{{x, 0, 0}}, {{x, 3000, 0}}});
        const size_t before = inner(curve).size();
        auto made = std::make_unique<MeetingPoints>();
        made->curve = curve;
        made->other.emplace(other);
        MeetingPoints& points = install(std::move(made));
        edit([=] { EXPECT_TRUE(MO_reverse_curve(DAG_get_spline_surface(curve))); });
        move(other, 100);
        EXPECT_EQ(inner(curve).size(), before + 1) << x;
        MO_cmd_undo(points.command());
        EXPECT_EQ(inner(curve).size(), before) << x;
    }
}

TEST_F(MeetingPointsOfCurves, OfACurveWithItself) {
    Dag_node* const loop = line({{{0, 0, 0}}, {{4, 4, 0}}, {{4, 0, 0}}, {{0, 4, 0}}});
    auto made = std::make_unique<MeetingPoints>();
    made->curve = loop;
    install(std::move(made));
    // The first and third sides cross at (2, 2), halfway along both. 1 and 2 are the corners' own
    // knots.
    EXPECT_THAT(inner(loop), ElementsAre(DoubleNear(0.5, 1e-6), 1, 2, DoubleNear(2.5, 1e-6)));
}

}  // namespace
