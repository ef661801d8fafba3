#include "commands/surfaces/combine_curves.h"

#include "application/change.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

class CombinedCurves : public WithCommands {};

void expectMiddle(const CombineCurves& combine, double x, double y, double z) {
    const zq_spline& curve = *DAG_get_zq_spline(combine.results[0]);
    double point[4];
    zq_eval1_0(std::midpoint(curve.start(), curve.end()), &curve, point);
    EXPECT_NEAR(point[0], x, 0.02);
    EXPECT_NEAR(point[1], y, 0.02);
    EXPECT_NEAR(point[2], z, 0.02);
}

TEST_F(CombinedCurves, FollowTheirDrawings) {
    Dag_node* const side = line({{{0, 0, 0}}, {{0, 2, 10}}});
    auto made = std::make_unique<CombineCurves>();
    made->first = on(side);
    made->second = on(line({{{0, 0, 0}}, {{5, 0, 10}}}));
    CombineCurves& combine = install(std::move(made));
    ASSERT_EQ(combine.results.size(), 1u);
    const auto middleAt = [&](double x, double y, double z) { expectMiddle(combine, x, y, z); };
    middleAt(2.5, 1, 5);
    Dag_node* const curve = combine.results[0];
    lift(side, 4);  // both show heights from 4 to 10 now
    middleAt(3.5, 0.6, 7);
    EXPECT_EQ(combine.results[0].value, curve);
    lift(side, 20);
    EXPECT_NE(combine.command()->status, 0) << "nothing in common";
    middleAt(3.5, 0.6, 7);
}

/// Until their user names others: these are the world's.
TEST_F(CombinedCurves, AreSeenAlongTheSameAxesWhereBothDrawingsAreTurned) {
    Dag_node *const side = line({{{0, 0, 0}}, {{0, 2, 10}}}), *const front =
                                                                  line({{{0, 0, 0}}, {{5, 0, 10}}});
    auto made = std::make_unique<CombineCurves>();
    made->first = on(side), made->second = on(front);
    CombineCurves& combine = install(std::move(made));
    DagTransform turned;
    turned.rotation[2] = 90;
    for (Dag_node* drawing : {side, front})
        DAG_transform_set(drawing, turned), MSG_send_dag_modified(drawing);
    MSG_send_update();
    expectMiddle(combine, -1, 2.5, 5);
    change(&combine, &CombineCurves::firstAxis, 1), change(&combine, &CombineCurves::secondAxis, 0);
    MSG_send_update();
    EXPECT_EQ(combine.command()->status, 0);
    expectMiddle(combine, -1, 2.5, 5);
}

}  // namespace
