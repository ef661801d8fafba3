#include "commands/surfaces/rail.h"

#include <gtest/gtest.h>

#include <cmath>

#include "commands/surfaces/skin.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/shapes/geometry.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

using RailCommand = WithCommands;

TEST_F(RailCommand, SweepsAlongItsRailsAndFollowsThem) {
    Dag_node* const profile = line({{{0, 0, 0}}, {{0, 5, 4}}, {{0, 10, 0}}});
    Dag_node* const left = line({{{0, 0, 0}}, {{40, 0, 0}}});
    Dag_node* const right = line({{{0, 10, 0}}, {{40, 10, 0}}});
    auto made = std::make_unique<Rail>();
    made->profiles = {on(profile)};
    made->rails = {on(left), on(right)};
    made->mode = SweepMode::Lengths;
    Rail& rail = install(std::move(made));
    ASSERT_TRUE(rail.surface);
    EXPECT_NEAR(at(rail.surface, 1, 1)[0], 40, 1e-9);
    EXPECT_NEAR(at(rail.surface, 1, 1)[1], 10, 1e-9);

    lift(right, 3);
    EXPECT_NE(rail.command()->status, 0) << "the profile misses it";
    EXPECT_EQ(rail.message, 5);
    EXPECT_NEAR(at(rail.surface, 1, 1)[2], 0, 1e-9) << "the last surface stays";
    lift(right, 0);
    EXPECT_EQ(rail.command()->status, 0);

    // One rail, half of it, with the profile growing.
    auto alone = std::make_unique<Rail>();
    alone->profiles = {on(profile)};
    alone->rails = {on(left)};
    alone->isCut = true;
    alone->railUses = {{.from = 0, .to = 0.5}};
    alone->scale = 2;
    Rail& half = install(std::move(alone));
    EXPECT_NEAR(at(half.surface, 1, 1)[0], 20, 1e-6);
    EXPECT_NEAR(at(half.surface, 1, 1)[1], 20, 1e-3);
    EXPECT_FALSE(half.copySettings(rail)) << "another number of rails";
}

TEST_F(RailCommand, RunsOnIntoTheSurfaceBesideIt) {
    // A sloping sheet; a wall that starts on its edge bends into it.
    auto sheet = std::make_unique<Skin>();
    sheet->sections = {on(line({{{0, -20, -10}}, {{40, -20, -10}}})), on(line({{{0, 0, 0}}, {{40, 0, 0}}}))};
    sheet->isLinear = true;
    Dag_node* const ground = install(std::move(sheet)).surface;
    const zq_surface& flat = *DAG_get_zq_surface(ground);

    auto made = std::make_unique<Rail>();
    made->profiles = {on(line({{{0, 0, 0}}, {{0, 10, 4}}, {{0, 20, 0}}}))};
    made->rails = {MoContact(DagNodeInstance(ground), MO_CmdContact::AtV, flat.v.end())};
    made->mode = SweepMode::Parallel;
    made->railUses = {{.order = JointOrder::Curvature}};
    Rail& rail = install(std::move(made));
    ASSERT_TRUE(rail.surface);
    ASSERT_EQ(rail.left.size(), 2U);
    EXPECT_TRUE(rail.left[1].isReached);
    const zq_surface& wall = *DAG_get_zq_surface(rail.surface);
    for (const double u : {0.1, 0.5, 0.9}) {
        double normal[3];
        zq_eval_srf_n(u, wall.v.start(), &wall, normal);
        EXPECT_NEAR(std::abs(normal[1] * 20 + normal[2] * 10) / std::hypot(20, 10), 0, 2e-3);
    }
    // What was asked stays asked.
    EXPECT_EQ(rail.railUses[0].order, JointOrder::Curvature);
}

}  // namespace
