#include "commands/surfaces/combine_surfaces.h"

#include "application/change.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_measure.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

class CombinedSurfaces : public WithCommands {
 protected:
    /// A strip at z = 0 of width 1 and length 2.
    static Dag_node* strip(double x) {
        const double corners[][3] = {{x, 0, 0}, {x, 2, 0}, {x + 1, 0, 0}, {x + 1, 2, 0}};
        Dag_node* node = DAG_new_surface_node(zq_srf_bilin(corners[0], corners[1], corners[2], corners[3]));
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
};

TEST_F(CombinedSurfaces, AreOneAndFollow) {
    auto made = std::make_unique<CombineSurfaces>();
    Dag_node* const last = strip(2);
    for (Dag_node* node : {strip(0), strip(1), last}) made->surfaces.emplace_back(node);
    CombineSurfaces& combine = install(std::move(made));
    const auto area = [&] { return zq_area_srf(DAG_get_zq_surface(combine.result), 1e-6); };
    EXPECT_NEAR(area(), 6, 1e-3);
    EXPECT_LE(combine.deviation, combine.tolerance);

    Dag_node* const whole = combine.result;
    lift(last, 5);
    EXPECT_EQ(combine.command()->status, CombineSurfaces::DontMeet);
    EXPECT_STRNE(CombineSurfaces::message(combine.command()->status), "");
    EXPECT_NEAR(area(), 6, 1e-3) << "the former one stays";
    lift(last, 0);
    EXPECT_EQ(combine.command()->status, 0);
    EXPECT_EQ(combine.result.value, whole);

    change(&combine, &CombineSurfaces::corners, {{3, 0, 0}, {3, 2, 0}, {0, 2, 0}, {0, 0, 0}});
    MSG_send_update();
    const auto start = at(combine.result, 0, 0), along = at(combine.result, 1, 0);
    EXPECT_NEAR(start[0], 3, 1e-3);
    EXPECT_NEAR(along[1], 2, 1e-3);
}

}  // namespace
