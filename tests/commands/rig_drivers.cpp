// What may lead a rig, and several of it together.
#include <gtest/gtest.h>

#include <chrono>
#include <cmath>

#include "../slowness.h"
#include "application/change.h"
#include "application/tolerances.h"
#include "commands/deform/deform.h"
#include "commands/surfaces/project.h"
#include "display/entities/space_points.h"
#include "display/entities/surface_points.h"
#include "display/entities/vectors.h"
#include "geometry/meshes/tessellation.h"
#include "geometry/trims/stages.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/flags.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point, qxLinear::Vector;

namespace {

// Fixture for rigs whose drivers, lattices or axes are set up by hand. Each test fills a Deform,
// hands it over to install, and from then on works with the reference it gets back, since the
// unique_ptr is empty by then. Changes go inside edit, so that undo can take each one back as a
// whole.
class RigDrivers : public WithCommands {
 protected:
    using Role = DeformDriver::Role;
    /// 100 by 100.
    static Dag_node* plate() { return sheet({0, 0, 0}, {100, 0, 0}, {0, 100, 0}); }
    // Sets the target and nothing else. The kind of rig, its drivers and its axis keep their
    // defaults until the caller sets them.
    static std::unique_ptr<Deform> rigFor(Dag_node* target) {
        auto made = std::make_unique<Deform>();
        made->targets = {DagNodeInstance(target)};
        return made;
    }
    // Reads the first result in its own space, before its node's transform. On the plate u and v
    // are hundredths of the coordinates: u = 0.3, v = 0.6 is the place (30, 60).
    static double heightAt(const Deform& rig, double u, double v) { return at(rig.results()[0], u, v)[2]; }
    // The frame reaches from z = -50 to 50, so a plate at z = 0 lies halfway up in it. All 64
    // moves are the same, so whatever is inside rises by exactly height and keeps its shape.
    static qxWarp::Lattice box(double height) {
        qxWarp::Lattice lattice;
        lattice.place.setFrame(Point(0, 0, -50), Vector(100, 0, 0), Vector(0, 100, 0), Vector(0, 0, 100));
        lattice.moves.assign(64, Vector(0, 0, height));
        return lattice;
    }
};

}  // namespace

// Three corners of the plate are held and the fourth is pulled up, all by points of the scene
// instead of curves.
TEST_F(RigDrivers, PointsOfTheSceneHoldAndLead) {
    VO_Displayable* corners[4];
    // Integer arithmetic spreads the points over the corners: i = 1 gives (100, 0), i = 2 gives
    // (0, 100) and i = 3 gives (100, 100), the one that will move.
    for (int i = 0; i < 4; ++i)
        corners[i] = DISP_add_to_list(DISP_create_point({i % 2 * 100., i / 2 * 100., 0}));
    auto made = rigFor(plate());
    for (int i = 0; i < 4; ++i)
        ASSERT_TRUE(made->addDriver(corners[i], {.role = i == 3 ? Role::Moved : Role::Held}));
    // A vector is no driver and is turned down. This has to be asked before the move below, which
    // leaves made empty.
    EXPECT_FALSE(made->addDriver(DISP_vector_from_two_positions({0, 0, 0}, {1, 0, 0}), {}));
    Deform& rig = install(std::move(made));
    // The update is sent within the edit, so the rig has run again by the time the heights are
    // read.
    edit([&] { DISP_point_set_position(corners[3], {100, 100, 20}), MSG_send_update(); });
    EXPECT_NEAR(heightAt(rig, 1, 1), 20, 0.01);
    EXPECT_NEAR(heightAt(rig, 0, 0), 0, 0.01);
    // A driver that is deleted drops out of the rig, four entities becoming three, and the rig
    // goes on with the rest instead of failing.
    edit([&] { DISP_delete(corners[0]), MSG_send_update(); });
    EXPECT_EQ(rig.entities.size(), 3u);
    EXPECT_EQ(rig.command()->status, 0);
}

// Two goal curves, 70 and 30 long, together take one source that is 100 long. Source and goal
// differ from the start, so the result is right after install, without an edit.
TEST_F(RigDrivers, ChainsGoToCurvesByTheirLength) {
    // The second curve of the chain runs backwards.
    Dag_node *source = line({{0, 50, 0}, {100, 50, 0}}), *first = line({{0, 50, 9}, {70, 50, 9}}),
             *second = line({{100, 50, 9}, {70, 50, 9}});
    auto made = rigFor(plate());
    ASSERT_TRUE(made->addDriver(on(source), {.role = Role::Source}));
    ASSERT_TRUE(made->addDriver(on(first), {.role = Role::Goal}));
    ASSERT_TRUE(made->addDriver(on(second), {.role = Role::Goal}));
    const Deform& rig = install(std::move(made));
    // 0.7 is the joint of the two goals. 0.9 is x = 90 on the second one, a third of the way from
    // its own start but two thirds of the way along the chain, so ignoring its direction would
    // give x = 80.
    for (const double u : {0., 0.3, 0.7, 0.9}) {
        const std::array<double, 3> place = at(rig.results()[0], u, 0.5);
        EXPECT_NEAR(place[0], 100 * u, 0.05);
        EXPECT_NEAR(place[2], 9, 0.05);
    }
}

// A lattice alone would lift the whole plate by 7; the held curve must win along its edge without
// spoiling the far one.
TEST_F(RigDrivers, LatticesAndCurvesLeadTogether) {
    Dag_node* fixed = line({{0, 0, 0}, {100, 0, 0}});
    auto made = rigFor(plate());
    made->rig = DeformRig::Lattice, made->lattices = {box(7)};
    ASSERT_TRUE(made->addDriver(on(fixed), {.role = Role::Held}));
    const Deform& held = install(std::move(made));
    // v = 0 is the edge under the curve, v = 1 the one farthest from it, where the tolerance is
    // wider because the curve's hold has to fade out on the way.
    for (const double u : {0., 0.4, 1.}) {
        EXPECT_NEAR(heightAt(held, u, 0), 0, 0.02) << "the curve is held";
        EXPECT_NEAR(heightAt(held, u, 1), 7, 0.1) << "the box leads all else";
    }

    auto two = rigFor(plate());
    // Moves of several lattices add up: 7 + 5 = 12 at any place that is inside both.
    two->rig = DeformRig::Lattice, two->lattices = {box(7), box(5)};
    EXPECT_NEAR(heightAt(install(std::move(two)), 0.3, 0.6), 12, 0.01);
}

// A driver that is trimmed to a strip 1.4 wide, on a target 100 wide, still has to be noticed.
TEST_F(RigDrivers, NarrowStripsLead) {
    Dag_node* strip = plate();
    // Both curves run from y = -1 to 101, past the edges of the sheet, so that each cuts it right
    // through.
    for (const double x : {50.3, 51.7}) {
        auto drawn = std::make_unique<Project>();
        drawn->curves = {on(line({{x, -1, 5}, {x, 101, 5}}))}, drawn->surface = strip;
        install(std::move(drawn));
    }
    // u = 0.51 is x = 51, between the cuts at 50.3 and 51.7, so what is kept is the strip and not
    // one of the wide sides.
    const std::pair middle(0.51, 0.5);
    ASSERT_TRUE(mo_trim_node_with_picks(strip, TrimSide::Keep, {&middle, 1}));
    // The target is a second, untrimmed plate in the same place as the strip's sheet.
    auto made = rigFor(plate());
    ASSERT_TRUE(made->addDriver(DagNodeInstance(strip), {}));
    const Deform& rig = install(std::move(made));
    edit([&] { lift(strip, 8); });
    EXPECT_NEAR(heightAt(rig, 0.51, 0.5), 8, 0.05);
}

// An edge picked on the rig's own result can hold it. Taken literally, the rig would read what it
// makes itself; status 0 after the next edit shows that it doesn't trip over this.
TEST_F(RigDrivers, EdgesOfResultsAreThoseOfTheTargets) {
    Dag_node *target = plate(), *other = line({{0, 50, 0}, {100, 50, 0}});
    auto made = rigFor(target);
    ASSERT_TRUE(made->addDriver(on(other), {}));
    Deform& rig = install(std::move(made));
    // The line v = 0 of the result, which is its edge along y = 0.
    const MoContact edge = MoContact(DagNodeInstance(rig.results()[0]), MO_CmdContact::AtV, 0);
    // The rig is installed already, so a driver is added through MO_cmd_edit and not by a bare
    // call as before install. The lambda passes on whether the driver was taken.
    EXPECT_TRUE(
        MO_cmd_edit(rig.command(), [&](BaseCommand&) { return rig.addDriver(edge, {.role = Role::Held}); }));
    // Only the middle is lifted: the edge at v = 0 must stay at 0 while v = 0.5 goes to 6.
    edit([&] { lift(other, 6); });
    EXPECT_EQ(rig.command()->status, 0);
    EXPECT_NEAR(heightAt(rig, 0.5, 0), 0, 0.02);
    EXPECT_NEAR(heightAt(rig, 0.5, 0.5), 6, 0.02);
}

// A strong twist asks for many spans, while the setting allows just ten in each direction.
TEST_F(RigDrivers, KeepToTheSpansThatUsersAllow) {
    // The limit is global to the process, so it is kept here and put back for the tests that
    // follow.
    const int before = get_max_surf_spans();
    set_max_surf_spans(10);
    auto made = rigFor(plate());
    made->rig = DeformRig::Twist, made->axis = {on(line({{0, 50, 0}, {100, 50, 0}}))};
    // The angle grows from 0 at the start of the axis to 6 * pi at its end, which is three full
    // turns.
    made->twist = {{0, 0}, {1, 6 * M_PI}};
    const Deform& rig = install(std::move(made));
    // Put back as soon as the rig has run, ahead of the checks; the surface read below was built
    // under the limit of ten.
    set_max_surf_spans(before);
    const zq_surface* s = DAG_get_zq_surface(rig.results()[0]);
    EXPECT_LE(std::max(s->u.spans, s->v.spans), 10);
    // The lower bound makes sure that the limit didn't simply leave the plate too coarse to follow
    // the turns.
    EXPECT_GE(s->u.spans, 6);
}

// Transforms of targets are handed on to the results instead of being worked into their shape, for
// a single surface and for copies of a group.
TEST_F(RigDrivers, ResultsStandLikeTheirTargets) {
    Dag_node* target = plate();
    auto made = rigFor(target);
    ASSERT_TRUE(made->addDriver(on(line({{0, 50, 0}, {100, 50, 0}})), {}));
    const Deform& rig = install(std::move(made));
    // The lift of 30 turns up in the result's translation, and its own shape stays flat at 0. If
    // both took it, the result would stand at 60.
    edit([&] { lift(target, 30); });
    EXPECT_EQ(DAG_transform_get(rig.results()[0]).translation[2], 30);
    EXPECT_NEAR(heightAt(rig, 0.5, 0.9), 0, 1e-6);

    // A bolt of two parts: its copies are the same shapes elsewhere, each in a group.
    Dag_node* bolt = make("bolt");
    std::vector<Dag_node*> parts;
    for (const double z : {0., 3.}) {
        parts.push_back(sheet({0, 0, z}, {5, 0, 0}, {0, 5, 0}));
        DAG_group_general(bolt, parts.back(), true, true);
    }
    auto placing = std::make_unique<Deform>();
    // The number of copies is left at its default, which gives the three places that are counted
    // below.
    placing->rig = DeformRig::Place, placing->axis = {on(line({{0, 0, 0}, {0, 400, 0}}))};
    placing->targets = {DagNodeInstance(parts[0]), DagNodeInstance(parts[1])};
    const Deform& copies = install(std::move(placing));
    const std::vector<Dag_node*> all = copies.results();
    // An ASSERT, because the loop indexes up to all[5]: three places with two parts each.
    ASSERT_EQ(all.size(), 6u);
    // Results come place by place, and within a place in the order of the targets, so place 1 has
    // all[2] and all[3].
    for (size_t place = 0; place < 3; ++place) {
        // Both parts of a copy share one group named after the bolt, and that group hangs below
        // the rig's own.
        Dag_node* const group = DAG_get_parent(all[2 * place]);
        EXPECT_TRUE(std::string(DAG_get_name(group)).starts_with("bolt"));
        EXPECT_EQ(DAG_get_parent(all[2 * place + 1]), group);
        EXPECT_EQ(DAG_get_parent(group), copies.group.value);
        // Read in their own space, the parts have the same sizes at every place: x = 5 at the end
        // of the first, z = 3 on the second. Only transforms tell the copies apart.
        EXPECT_NEAR(at(all[2 * place], 1, 0)[0], 5, 1e-9);
        EXPECT_NEAR(at(all[2 * place + 1], 1, 0)[2], 3, 1e-9);
    }
    // Going from three copies to two drops the last place. The vector all was copied before, and
    // its first node must still hang where it did, so the copies that stay keep their nodes.
    edit([&] { change(&const_cast<Deform&>(copies), &Deform::copies, 2), MSG_send_update(); });
    EXPECT_EQ(copies.results().size(), 4u);
    EXPECT_EQ(DAG_get_parent(DAG_get_parent(all[0])), copies.group.value);
}

// The spot on the pipe is given as a share of a curve that lies on it.
TEST_F(RigDrivers, TargetsLieDownAtACurve) {
    const double from[] = {0, 0, -300}, to[] = {0, 0, 300};
    // Radius 100 about the z axis, so the line at x = 100 lies on its surface.
    Dag_node* pipe = DAG_new_surface_node(zq_srf_cyl(from, to, 100), "pipe");
    DAG_insert_beside(VO_getWorld(), pipe);
    auto made = rigFor(sheet({0, 0, 0}, {10, 0, 0}, {0, 10, 0}));
    made->rig = DeformRig::Conform, made->onto = {DagNodeInstance(pipe)};
    made->spotCurve = on(line({{100, 0, 40}, {100, 0, 140}}));
    Deform& rig = install(std::move(made));
    // Half of the way from z = 40 to 140 is 90, where the middle of the small sheet must come to
    // lie.
    EXPECT_NEAR(at(rig.results()[0], 0.5, 0.5)[2], 90, 0.05);
    // 40 + 0.8 * 100 = 120. The x of 100 checked below shows that the sheet slid along the pipe
    // without leaving it.
    edit([&] { change(&rig, &Deform::spotShare, 0.8), MSG_send_update(); });
    EXPECT_NEAR(at(rig.results()[0], 0.5, 0.5)[2], 120, 0.05);
    EXPECT_NEAR(at(rig.results()[0], 0.5, 0.5)[0], 100, 0.05);
}

// The same task for few and many drivers: a row of held sheets along one edge, and a curve that
// lifts the opposite one.
TEST_F(RigDrivers, AnyNumberOfSurfacesLeads) {
    for (const int count : {4, 5, 12, 60}) {
        SCOPED_TRACE(count);
        auto made = rigFor(plate());
        // The sheets share the width of the plate without gaps: 25 each for 4 of them, about 1.67
        // each for 60. They reach from y = -20 to 0 and so touch the plate just at its edge v = 0.
        const double width = 100. / count;
        for (int i = 0; i < count; ++i)
            ASSERT_TRUE(
                made->addDriver(DagNodeInstance(sheet({i * width, -20, 0}, {width, 0, 0}, {0, 20, 0})),
                                {.role = Role::Held}));
        Dag_node* const lead = line({{0, 100, 0}, {100, 100, 0}});
        ASSERT_TRUE(made->addDriver(on(lead), {}));
        Deform& rig = install(std::move(made));
        edit([&] { lift(lead, 10), MSG_send_update(); });
        EXPECT_EQ(rig.command()->status, 0);
        // u = 0.5 is a joint between two sheets for 4, 12 and 60, but the middle of the third
        // sheet for 5. So both joints and insides are tried.
        for (const double u : {0., 0.13, 0.5, 0.77, 1.}) {
            EXPECT_NEAR(heightAt(rig, u, 0), 0, 0.01) << u;
            EXPECT_NEAR(heightAt(rig, u, 1), 10, 0.01) << u;
        }
        // A very coarse and a fine density must both still run with this many drivers; the lifted
        // edge may be off by five times as much as before.
        for (const double density : {0.05, 2.}) {
            edit([&] { change(&rig, &Deform::density, density), MSG_send_update(); });
            EXPECT_EQ(rig.command()->status, 0) << density;
            EXPECT_NEAR(heightAt(rig, 0.5, 1), 10, 0.05) << density;
        }
    }
}

TEST_F(RigDrivers, TooManyAreRefusedAtOnce) {
    auto made = rigFor(plate());
    for (int i = 0; i < 1000; ++i)
        ASSERT_TRUE(made->addDriver(on(line({{0, 0.1 * i, 0}, {100, 0.1 * i, 0}})), {}));
    // The clock starts once the drivers are there, so building a thousand lines doesn't count. It
    // is a steady one, which changes of the system time can't disturb.
    const auto start = std::chrono::steady_clock::now();
    install(std::move(made), 1);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5 * kSlowness));
}

// A node is hidden for as long as it is a target. The test follows this through a replacement, a
// removal and the undo of both.
TEST_F(RigDrivers, TargetsAreSeenAgainOnceTheyAreNone) {
    Dag_node *first = plate(), *second = plate(), *other = plate();
    auto made = rigFor(first);
    made->targets.emplace_back(DagNodeInstance(second));
    ASSERT_TRUE(made->addDriver(on(line({{0, 50, 0}, {100, 50, 0}})), {}));
    Deform& rig = install(std::move(made));
    EXPECT_TRUE(DAG_get_disp_invisible(first));
    edit([&] {
        // Here first stops being a target and other becomes one, so the two must trade their
        // visibility within the same edit.
        EXPECT_TRUE(MO_cmd_replace(rig.command(), first, other));
        MSG_send_update();
    });
    EXPECT_FALSE(DAG_get_disp_invisible(first) || DAG_get_templated(first));
    EXPECT_TRUE(DAG_get_disp_invisible(other));
    edit([&] {
        // second leaves without a successor, so showing it again can't depend on a replacement.
        MO_cmd_edit(rig.command(), [&](BaseCommand& object) { return object.takeOut(second); });
        MSG_send_update();
    });
    EXPECT_FALSE(DAG_get_disp_invisible(second));
    // One undo for each of the two edits, the removal first. Then first and second are targets
    // again, and other is free and visible.
    undo(), undo();
    EXPECT_TRUE(DAG_get_disp_invisible(first) && DAG_get_disp_invisible(second));
    EXPECT_FALSE(DAG_get_disp_invisible(other));
}

// Deleting a group takes several targets away at once, and undo has to bring back the very same
// result nodes, not merely equal ones.
TEST_F(RigDrivers, ManyTargetsGoInOneStepAndComeBack) {
    Dag_node *group = make("gone"), *driver = line({{0, 50, 0}, {100, 50, 0}});
    auto made = std::make_unique<Deform>();
    for (int i = 0; i < 6; ++i) {
        Dag_node* target = plate();
        // Targets 0, 2 and 4 go into the group that is deleted later; 1, 3 and 5 stay outside, so
        // the ones that go are scattered over the list.
        if (i % 2 == 0) DAG_group_general(group, target, true, true);
        made->targets.emplace_back(DagNodeInstance(target));
    }
    ASSERT_TRUE(made->addDriver(on(driver), {}));
    Deform& rig = install(std::move(made));
    const std::vector<Dag_node*> results = rig.results();
    // The second round starts from a state that undo has restored, so anything left over from the
    // first one would show.
    for (int round = 0; round < 2; ++round) {
        edit([&] {
            DAG_delete_node(group);
            MSG_send_update();
        });
        EXPECT_EQ(rig.targets.size(), 3u);
        // lift sets a height and doesn't add to it: 4 and then 5 gives 5, not 9. Both count as one
        // step for undo.
        edit([&] { lift(driver, 4), lift(driver, 5 + round); });
        EXPECT_NEAR(heightAt(rig, 0.5, 0.5), 5 + round, 0.02);
        // The first undo takes back the lift, the second the deletion. Only then are all six
        // results there again.
        undo();
        undo();
        EXPECT_EQ(rig.results(), results);
        // Redo repeats the deletion alone, which leaves three targets, and the undo after it must
        // restore the nodes once more.
        redo();
        EXPECT_EQ(rig.targets.size(), 3u);
        undo();
        EXPECT_EQ(rig.results(), results);
        EXPECT_EQ(rig.command()->status, 0);
    }
    // All six results still have to follow the driver, including the three that were gone.
    edit([&] { lift(driver, 9); });
    for (Dag_node* result : results) EXPECT_NEAR(at(result, 0.5, 0.5)[2], 9, 0.02);
}

// A cylinder 40 high is put on a floor, once as it is and once turned over, and must stand on it
// both times.
TEST_F(RigDrivers, CopiesOfABoltStandUpright) {
    const double foot[] = {0, 0, 0}, head[] = {0, 0, 40};
    Dag_node* bolt = DAG_new_surface_node(zq_srf_cyl(foot, head, 4), "bolt");
    DAG_insert_beside(VO_getWorld(), bolt);
    for (const double degrees : {0., 180.}) {
        DagTransform turned;
        // Half a turn about x puts the head below the foot, while the axis stays vertical.
        turned.rotation[0] = degrees;
        DAG_transform_set(bolt, turned);
        auto made = std::make_unique<Deform>();
        made->targets = {DagNodeInstance(bolt)}, made->rig = DeformRig::Place;
        Dag_node* floor = plate();
        made->spots = {DISP_add_to_list(DISP_create_surface_point(floor, 0.3, 0.6))};
        const Deform& rig = install(std::move(made));
        // Placed copies differ by their transforms, so the local point has to go through the world
        // matrix before its height means anything.
        const auto endOf = [&](double v) {
            return Point(at(rig.results()[0], 0, v).data()) * DagNodeInstance(rig.results()[0]).worldMatrix();
        };
        const zq_surface* s = DAG_get_zq_surface(rig.results()[0]);
        const double first = endOf(s->v.start()).z(), last = endOf(s->v.end()).z();
        // The ends are 40 apart in z only if the bolt is upright; tipped by 60 degrees they would
        // be 20 apart. The absolute value leaves open which end is up.
        EXPECT_NEAR(std::abs(last - first), 40, 1e-6) << degrees;
    }
}

// The driver is 30 long on a target of 3000, a hundredth of it. A grid sized by the target alone
// could step over it, so the reading is taken right at its middle.
TEST_F(RigDrivers, ShortOnesLeadLargeTargets) {
    auto made = rigFor(sheet({-1500, -1500, 0}, {3000, 0, 0}, {0, 3000, 0}));
    Dag_node* const driver = line({{-15, 0, 0}, {15, 0, 0}});
    ASSERT_TRUE(made->addDriver(on(driver), {}));
    const Deform& rig = install(std::move(made));
    edit([&] { lift(driver, 3); });
    EXPECT_NEAR(heightAt(rig, 0.5, 0.5), 3, 0.05);
}

// A sheet of 1000 by 1000 is trimmed to a small disc, and just this disc has to find room on the
// axis or surface.
TEST_F(RigDrivers, WhatWasCutOffNeedsNoPlace) {
    Dag_node* const disc = sheet({-500, -500, 0}, {1000, 0, 0}, {0, 1000, 0});
    auto drawn = std::make_unique<Project>();
    drawn->curves = {on(circle(15, 5))}, drawn->surface = disc;
    install(std::move(drawn));
    // The centre of the sheet is inside the circle, so the disc is kept and the large rest goes.
    const std::pair middle(0.5, 0.5);
    ASSERT_TRUE(mo_trim_node_with_picks(disc, TrimSide::Keep, {&middle, 1}));
    auto made = rigFor(disc);
    // The circle of the axis is about 251 long, room enough for a disc 30 across but not for the
    // sheet of 1000 behind it.
    made->rig = DeformRig::Bend, made->axis = {on(circle(40, 0))};
    const Deform& rig = install(std::move(made));
    ASSERT_EQ(rig.results().size(), 1u);
    // The result must still be trimmed to one face, not grown back to the full sheet.
    EXPECT_EQ(DAG_get_trim_face_count(rig.results()[0]), 1);

    // On a ball it is as large as it was, though all of its sheet couldn't lie flat there.
    const double centre[] = {0, 0, 0};
    Dag_node* const ball = DAG_new_surface_node(zq_srf_sph(centre, 100));
    DAG_insert_below(VO_getWorld(), ball);
    auto lying = rigFor(disc);
    lying->rig = DeformRig::Conform, lying->onto = {DagNodeInstance(ball)};
    Dag_node* const result = install(std::move(lying)).results()[0];
    // The mesh covers only what the trim keeps, while points of the surface would include what was
    // cut off.
    const auto mesh = std::move(MO_tessellate_nodes({&result, 1}, {})[0]);
    ASSERT_TRUE(mesh);
    qxLinear::Range3d box;
    for (const qxGeom::Float3& vertex : mesh->vertices) box.include(Point(vertex.data()));
    const Vector size = box.max() - box.min();
    // 30 is the width of the disc. Laid on a radius of 100 its ends are 200 * sin(0.15), about
    // 29.89, apart in a straight line, which the tolerance of 0.3 allows for.
    EXPECT_NEAR(std::max({size.x(), size.y(), size.z()}), 30, 0.3);
}

TEST_F(RigDrivers, BadgesStayWhenTheirGroundIsCut) {
    // Its u runs along y.
    Dag_node *const ground = sheet({-50, -50, 0}, {0, 100, 0}, {100, 0, 0}), *const badge =
                                                                                 sheet({-9, -2, 0},
                                                                                       {18, 0, 0}, {0, 7, 0});
    auto made = rigFor(badge);
    made->rig = DeformRig::Conform, made->onto = {DagNodeInstance(ground)};
    const Deform& rig = install(std::move(made));
    Dag_node* const result = rig.results()[0];
    // Taken before any cut; each later state is compared with these two places, so a slow drift
    // over both cuts would show as well.
    const std::array<double, 3> corner = at(result, 0, 0), middle = at(result, 0.5, 0.5);
    auto drawn = std::make_unique<Project>();
    // The lines at y = 20 and 30 are u = 0.7 and 0.8 of the ground. The badge ends at y = 5 and is
    // touched by neither.
    for (const double y : {20., 30.}) drawn->curves.emplace_back(on(line({{-60, y, 9}, {60, y, 9}})));
    drawn->surface = ground;
    install(std::move(drawn));
    // u = 0.75 is y = 25, the strip between the lines; taking it out leaves two separate parts. u
    // = 0.9 is y = 40, the far part, which goes next.
    for (const double u : {0.75, 0.9}) {  // in two parts at first
        edit([&] {
            const std::pair beyond(u, 0.5);
            ASSERT_TRUE(mo_trim_node_with_picks(ground, TrimSide::Discard, {&beyond, 1}));
            MSG_send_update();
        });
        EXPECT_EQ(rig.command()->status, 0) << u;
        EXPECT_LT(distance(Point(at(result, 0, 0).data()), Point(corner.data())), 1e-3) << u;
        EXPECT_LT(distance(Point(at(result, 0.5, 0.5).data()), Point(middle.data())), 1e-3) << u;
    }
}

/// Of two panels it lies on the first, or nowhere: not in the air between them, nor on what the first one would be there.
TEST_F(RigDrivers, BadgesDontLeaveThePartThatTheyLieOn) {
    auto made = rigFor(sheet({-2, -2, 0}, {4, 0, 0}, {0, 4, 0}));
    made->rig = DeformRig::Conform;
    // The panels reach from x = -50 to 50 and from 60 to 160, which leaves a gap of 10.
    for (const double x : {-50., 60.})
        made->onto.emplace_back(DagNodeInstance(sheet({x, -50, -9}, {100, 0, 0}, {0, 100, 0})));
    Deform& rig = install(std::move(made));
    EXPECT_EQ(rig.command()->status, 0);
    // The badge is 4 wide. At 40 it covers 38 to 42 on the first panel; at 58 it would cover 56 to
    // 60, all of it in the gap, so the rig must fail. Back at 0 it must work again, so a failure
    // doesn't stick.
    for (const auto& [along, isThere] : {std::pair(40., true), {58., false}, {0., true}}) {
        change(&rig, &Deform::placement, {.along = along});
        MSG_send_update();
        EXPECT_EQ(rig.command()->status == 0, isThere) << along;
    }
}

TEST_F(RigDrivers, WhatHasABottomLiesOnIt) {
    // Whichever face was picked first, and wherever its normal points.
    const double y = 10, z = 44;
    for (const bool isTopFirst : {false, true})
        for (const DeformRig kind : {DeformRig::Conform, DeformRig::Place, DeformRig::Bend}) {
            // Bottom at z = 40, top at 44, and a wall. The top has u along y and the bottom along
            // x, so their normals point opposite ways. Both are centred on (15, 5), so their
            // middles end up right above each other.
            std::vector<Dag_node*> badge{sheet({0, 0, 40}, {30, 0, 0}, {0, y, 0}),
                                         sheet({2, 2, z}, {0, 6, 0}, {26, 0, 0}),
                                         sheet({0, 0, 20}, {30, 0, 0}, {0, 0, 24})};
            // The wall went on below the bottom, before it was cut off there.
            auto foot = std::make_unique<Project>();
            foot->curves = {on(line({{-1, -3, 40}, {31, -3, 40}}))}, foot->surface = badge[2];
            // The wall stands parallel to z, so the line is thrown along y to reach it.
            foot->direction[1] = 1, foot->direction[2] = 0;
            install(std::move(foot));
            // v = 0.95 is z = 20 + 0.95 * 24 = 42.8, above the cut at 40, so the upper piece is
            // kept.
            const std::pair above(0.5, 0.95);
            ASSERT_TRUE(mo_trim_node_with_picks(badge[2], TrimSide::Keep, {&above, 1}));
            // Only the order of the picks changes. From here on the bottom has the index
            // isTopFirst, 0 or 1, and the top has the other one.
            if (isTopFirst) std::swap(badge[0], badge[1]);
            auto made = std::make_unique<Deform>();
            for (Dag_node* face : badge) made->targets.emplace_back(DagNodeInstance(face));
            Dag_node* const floor = plate();
            made->rig = kind;
            made->followsSurfaces = kind == DeformRig::Bend;
            if (kind == DeformRig::Conform)
                made->onto = {DagNodeInstance(floor)};
            else if (kind == DeformRig::Bend)
                made->axis = {MoContact(DagNodeInstance(floor), MO_CmdContact::AtV, 0.5)};
            else
                made->spots = {DISP_add_to_list(DISP_create_surface_point(floor, 0.5, 0.5))};
            const Deform& rig = install(std::move(made));
            // The world matrix is applied for every kind, as a rig may move a result by its node
            // or by its shape.
            const auto placeOf = [&](size_t face) {
                Dag_node* const result = rig.results()[face];
                return Point(at(result, 0.5, 0.5).data()) * DagNodeInstance(result).worldMatrix();
            };
            const double x = kind == DeformRig::Bend ? 15 : 50;  // from the start of its axis on
            // The bottom touches the floor at 0, and the top stays 44 - 40 = 4 above it.
            EXPECT_LT(distance(placeOf(isTopFirst), Point(x, 50, 0)), 1e-6);
            EXPECT_LT(distance(placeOf(!isTopFirst), Point(x, 50, 4)), 1e-6);
        }
}
