/*
 * Copies settings between a Project and a ProjectNormal that put the same line onto the same
 * sheet, in both directions, and expects a Revolve to be refused as a source. The first argument
 * of the copy gives and the second takes.
 */
#include "commands/surfaces/projection_settings.h"

#include <gtest/gtest.h>

#include "commands/surfaces/project.h"
#include "commands/surfaces/revolve.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

using ProjectionSettings = WithCommands;

TEST_F(ProjectionSettings, GoFromOneWayToTheOther) {
    Dag_node* const ground = sheet({0, 0, 0}, {10, 0, 0}, {0, 10, 0});
    Dag_node* const above = line({{{2, 2, 3}}, {{8, 5, 3}}});
    auto along = std::make_unique<Project>();
    along->curves = {on(above)}, along->surface = ground;
    along->isInSpace = true, along->degree = 3, along->spans = 4;
    Project& project = install(std::move(along));
    auto down = std::make_unique<ProjectNormal>();
    down->curves = {on(above)}, down->surface = ground;
    ProjectNormal& normal = install(std::move(down));
    EXPECT_EQ(normal.results.size(), 1u);

    // With isInSpace the target's output moves from `results` to `curvesInSpace`, but not before
    // the update has run the command again. The 4 spans show that the fitting numbers came along.
    EXPECT_TRUE(MO_copy_projection_settings(project.command(), normal.command()));
    MSG_send_update();
    EXPECT_TRUE(normal.results.empty());
    ASSERT_EQ(normal.curvesInSpace.size(), 1u);
    EXPECT_EQ(DAG_get_zq_spline(normal.curvesInSpace[0])->spans, 4);
    normal.tolerance = 0.5;
    EXPECT_TRUE(MO_copy_projection_settings(normal.command(), project.command()));
    EXPECT_EQ(project.tolerance, 0.5);

    auto other = std::make_unique<Revolve>();
    other->profiles = {on(line({{{3, 0, 0}}, {{3, 0, 5}}}))};
    EXPECT_FALSE(MO_copy_projection_settings(install(std::move(other)).command(), project.command()));
}

}  // namespace
