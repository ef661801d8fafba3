// Rigs that move with all they read stay as they are, and drivers lead space calmly however many there are.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <numeric>

#include "commands/commands.h"
#include "commands/deform/deform.h"
#include "events/events.h"
#include "geometry/edits/node_transforms.h"
#include "geometry/world_copies.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/described/attribute_edits.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::AffineMatrix, qxLinear::Normal, qxLinear::Point, qxLinear::Vector;

namespace {

// Fixture that puts everything a rig reads below one group and samples the results in world space.
// A test takes the places before a move, applies that move to them, and compares them with what
// the rig makes afterwards.
class RigsMoved : public WithCommands {
 protected:
    /// 200 by 40.
    static Dag_node* plate(Dag_node* group) {
        // A single cubic span each way with its points at even thirds, so that x is exactly 200 *
        // u and y is 40 * v. Tests rely on this when they turn a y into a v.
        zq_surface* s = zq_bld_srf(3, 3, 3, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
        s->u.knots = s->v.knots = {0, 0, 0, 1, 1, 1};
        for (int j = 0; j < 4; ++j)
            for (int i = 0; i < 4; ++i) s->cv(i, j)[0] = 200 * i / 3.0, s->cv(i, j)[1] = 40 * j / 3.0;
        return into(group, DAG_new_surface_node(s, "plate"));
    }
    static Dag_node* into(Dag_node* group, Dag_node* node) {
        DAG_insert_below(group, node);
        return node;
    }
    static Dag_node* curve(Dag_node* group, zq_spline* spline) {
        return into(group, DAG_new_spline_node(spline, "curve"));
    }
    // Runs from x = 0 to 200 at the given y. With a lift it bulges upwards in the middle, while
    // its ends stay at 0 and leave level.
    static zq_spline* straight(double y, double lift = 0) {
        constexpr int kSpans = 8;
        zq_spline* spline = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, kSpans, 0, ZQ_FORM_OPEN, 1);
        for (int i = 0; i < spline->cvCount(); ++i) {
            // The mean of three neighbouring knots, divided by the number of spans, is the share
            // of the length that belongs to a point. Placing the points there keeps the parameter
            // even along x.
            const double share =
                (spline->knots[i] + spline->knots[i + 1] + spline->knots[i + 2]) / 3 / kSpans;
            // The squared sine makes the bulge: with a lift of 2, a point at share 0.25 is at
            // height 1, and one at 0.5 is at 2.
            const double at[] = {200 * share, y, lift * std::pow(std::sin(M_PI * share), 2)};
            std::copy_n(at, 3, spline->cv(i));
        }
        return spline;
    }
    static zq_spline* arc() {
        const double centre[] = {300, 100, 0}, normal[] = {0, 0, 1}, start[] = {301, 100, 0};
        // Radius 100 over 2 radians makes an arc 200 long, as long as the plate.
        return zq_bs_carc_ang(centre, normal, 100, start, 0, 2);
    }
    /// 400 by 400, about the origin.
    static Dag_node* newFloor() {
        const double corners[][3] = {{-200, -200, 0}, {200, -200, 0}, {-200, 200, 0}};
        return DAG_new_surface_node(zq_srf_pln(corners[0], corners[1], corners[2]), "floor");
    }
    // Sets the node's own matrix and doesn't add to the former one. The caller has to send the
    // update, so several nodes can be placed before the rigs run.
    static void place(Dag_node* node, const AffineMatrix& at) {
        MO_set_transform_from_affine(at, node);
        MSG_send_dag_modified(node);
    }
    // Nine places for each result, in a fixed order, so that two lists of the same rig can be
    // compared entry by entry.
    static std::vector<Point> placesOf(const Deform& rig) {
        std::vector<Point> places;
        for (Dag_node* result : rig.results())
            for (const double u : {0., 0.4, 1.})
                for (const double v : {0., 0.7, 1.}) {
                    const std::array<double, 3> local = WithCommands::at(result, u, v);
                    places.push_back(Point(local.data()) * DagNodeInstance(result).worldMatrix());
                }
        return places;
    }
    static double farthest(const std::vector<Point>& from, const AffineMatrix& move,
                           const std::vector<Point>& to) {
        // Lists of different lengths count as infinitely far apart, so a result that got lost or
        // was added fails the comparison instead of being skipped.
        double most = from.size() == to.size() ? 0 : HUGE_VAL;
        for (size_t i = 0; i < from.size() && i < to.size(); ++i)
            most = std::max(most, distance(from[i] * move, to[i]));
        return most;
    }
    // Gives a driver a new shape with the same y and an absolute height. It suits curves made by
    // straight, as the x values are built anew. The update is sent here, so each call makes the
    // rig run.
    static void lift(Deform& rig, size_t driver, double height) {
        Dag_node* node = rig.curves[driver].shape->node();
        const double y = DAG_get_zq_spline(node)->cv(0)[1];
        DAG_replace_zq_spline(node, straight(y, height));
        MSG_send_dag_modified_geometry(node);
        MSG_send_update();
    }
};

using Make = std::function<void(Deform&, Dag_node* group)>;

}  // namespace

// Six kinds of rigs under three moves. What they make must go along rigidly, whether the group
// moves, its nodes do, or their geometry does.
TEST_F(RigsMoved, StayAsTheyAre) {
    // Each entry builds what its rig reads inside the group it is given, so that moving the group
    // leaves nothing behind.
    const std::pair<const char*, Make> kinds[] = {
        {"bend",
         [](Deform& rig, Dag_node* group) {
             rig.rig = DeformRig::Bend, rig.placement = {.across = 4, .up = 3, .turn = 0.4};
             rig.axis = {on(curve(group, arc()))};
         }},
        {"twist",
         [](Deform& rig, Dag_node* group) {
             rig.rig = DeformRig::Twist, rig.twist = {{0, 0}, {1, M_PI / 2}};
             rig.axis = {on(curve(group, straight(20)))};
         }},
        {"conform",
         [](Deform& rig, Dag_node* group) {
             rig.rig = DeformRig::Conform, rig.placement = {.across = 4, .up = 3, .turn = 0.4};
             const double from[] = {300, 0, 0}, to[] = {300, 0, 400};
             rig.onto = {
                 DagNodeInstance(into(group, DAG_new_surface_node(zq_srf_cyl(from, to, 100), "pipe")))};
         }},
        {"place",
         [](Deform& rig, Dag_node* group) {
             rig.rig = DeformRig::Place, rig.placement.turn = 0.4;
             rig.axis = {on(curve(group, arc()))};
         }},
        {"lattice",
         [](Deform& rig, Dag_node*) {
             // No node but the target is read here: the box is mere numbers in the rig, and these
             // have to go along when the target moves.
             rig.rig = DeformRig::Lattice;
             rig.lattices.resize(1);
             rig.lattices[0].place.setFrame({0, 0, -10}, {200, 0, 0}, {0, 40, 0}, {0, 0, 20});
             // The moves differ from point to point, i = 37 giving (0, 1, 2), so a box that is
             // turned or mirrored wrongly would show in the result.
             for (int i = 0; i < 64; ++i) rig.lattices[0].moves.emplace_back(0, i % 4, i / 16);
         }},
        {"drivers",
         [](Deform& rig, Dag_node* group) {
             rig.addDriver(on(curve(group, straight(20))), {});
             rig.addDriver(on(curve(group, straight(0))), {DeformDriver::Role::Held});
         }},
    };
    AffineMatrix moved, mirrored, mirroredInItsPlane;
    // The shift of 1e5 makes rounding errors visible, which is why the places may be off by 2e-3
    // later on.
    moved.translate(70, -30, 1e5), moved.rotate(Normal(1, 2, 3), 2.1);
    // The first mirror turns y round. The second turns z round, and the plate lies at z = 0, so
    // its own points don't move although space is mirrored.
    mirrored.scale(1, -1, 1), mirroredInItsPlane.scale(1, 1, -1);
    for (const auto& [name, make] : kinds)
        for (const AffineMatrix& move : {moved, mirrored, mirroredInItsPlane}) {
            SCOPED_TRACE(name);
            Dag_node* group = RigsMoved::make("all");
            auto made = std::make_unique<Deform>();
            made->targets = {DagNodeInstance(plate(group))};
            make(*made, group);
            Deform& rig = install(std::move(made));
            // Drivers that haven't moved leave the plate flat, and the test would show little. The
            // lift gives the result a shape of its own before it is measured.
            if (rig.rig == DeformRig::Drivers) edit([&] { lift(rig, 0, 5); });
            const std::vector<Point> before = placesOf(rig);
            constexpr double kRounding = 2e-3;
            // Each step is an edit of its own, so a single undo takes it back, and each must leave
            // the rig without an error.
            const auto step = [&](const std::function<void()>& change) {
                edit([&] { change(), MSG_send_update(); });
                EXPECT_EQ(rig.command()->status, 0);
            };
            step([&] { place(group, move); });
            EXPECT_LT(farthest(before, move, placesOf(rig)), kRounding);
            // After the undo the places are compared without a move, and far more strictly than
            // after one.
            undo();
            EXPECT_LT(farthest(before, {}, placesOf(rig)), 1e-9);

            // All that was picked, one after another; then the geometry takes the places over.
            std::vector<Dag_node*> picked;
            // The results may be children of the group as well. They are left out, because the rig
            // has to carry them along; moving them here, too, would count the move twice.
            for (Dag_node* node = DAG_get_first_child(group); node; node = DAG_get_next(node))
                if (const std::vector<Dag_node*> made = rig.results();
                    std::ranges::find(made, node) == made.end())
                    picked.push_back(node);
            step([&] {
                for (Dag_node* node : picked) place(node, move);
            });
            EXPECT_LT(farthest(before, move, placesOf(rig)), kRounding);
            // The matrices go into the geometry and the nodes stand at the origin again. Nothing
            // moves in the world, so a rig that looked at matrices alone would lose its place.
            step([&] {
                for (Dag_node* node : picked) MO_zero_node_transforms(node);
            });
            EXPECT_LT(farthest(before, move, placesOf(rig)), kRounding);
            // The geometry already holds the move once, and the group now adds it again, hence
            // move * move.
            step([&] { place(group, move); });
            EXPECT_LT(farthest(before, move * move, placesOf(rig)), kRounding);
        }
}

// A curve whose direction is reversed after install must not make the rig take the next move for a
// different one.
TEST_F(RigsMoved, StayAsTheyAreWithATargetThatWasTurnedRound) {
    Dag_node *const group = RigsMoved::make("all"), *const ring = curve(group, arc());
    auto made = std::make_unique<Deform>();
    made->rig = DeformRig::Conform, made->targets = {DagNodeInstance(ring)};
    made->onto = {DagNodeInstance(into(group, newFloor()))};
    const Deform& rig = install(std::move(made));
    // The middle of the parameter range is the same point whichever way the curve runs, so it can
    // be compared across the reversal.
    const auto middle = [&] {
        const auto result = MO_copy_world_spline(rig.results().at(0));
        return nurbs::pointAt(*result, std::midpoint(result->start(), result->end()));
    };
    const Point before = middle();
    edit([&] { MO_reverse_curve(DAG_get_spline_surface(ring)), MSG_send_update(); });
    AffineMatrix move;
    move.translate(900, -30, 50);
    // The place to compare with was taken before the reversal, so this covers the reversal and the
    // move together.
    edit([&] { place(group, move), MSG_send_update(); });
    EXPECT_EQ(rig.command()->status, 0);
    EXPECT_LT(distance(middle(), before * move), 1e-3);
}

TEST_F(RigsMoved, StayAsTheyAreBehindOtherCommands) {
    // What another rig makes moves by its shape, and its node stays where it is.
    Dag_node *target = plate(VO_getWorld()), *about = curve(VO_getWorld(), straight(20)),
             *along = curve(VO_getWorld(), arc());
    const auto rigOf = [](DeformRig kind, Dag_node* node, Dag_node* axis) -> Deform& {
        auto made = std::make_unique<Deform>();
        made->targets = {DagNodeInstance(node)}, made->rig = kind, made->axis = {on(axis)};
        made->twist = {{0, 0}, {1, 1}};
        return install(std::move(made));
    };
    Deform& twisted = rigOf(DeformRig::Twist, target, about);
    // The target of the bend is the result of the twist, so the two rigs have to run in this
    // order.
    Deform& bent = rigOf(DeformRig::Bend, twisted.results()[0], along);
    const std::vector<Point> before = placesOf(bent);
    AffineMatrix move;
    move.translate(70, -30, 500), move.rotate(Normal(1, 2, 3), 2.1);
    // Only the three nodes at the start of the chain are placed, under one update. The twisted
    // surface is left alone and must reach the second rig by its new shape.
    edit([&] {
        for (Dag_node* node : {target, about, along}) place(node, move);
        MSG_send_update();
    });
    // Two rigs in a row, so ten times the tolerance of a single one is allowed.
    EXPECT_LT(farthest(before, move, placesOf(bent)), 0.02);
}

// The counterpart of the tests above: the target moves and the axis doesn't, so the result must
// slide along the axis.
TEST_F(RigsMoved, TargetsAloneGoElsewhereOnTheAxis) {
    Dag_node* target = plate(VO_getWorld());
    auto made = std::make_unique<Deform>();
    made->targets = {DagNodeInstance(target)}, made->rig = DeformRig::Bend;
    // 300 long, so the plate of 200 still fits on it after it has moved on by 10.
    made->axis = {on(line({{0, 100, 0}, {0, 200, 0}, {0, 300, 0}, {0, 400, 0}}))};
    Deform& rig = install(std::move(made));
    const std::vector<Point> before = placesOf(rig);
    edit([&] {
        AffineMatrix aside;
        aside.translate(10, 0, 3);
        place(target, aside), MSG_send_update();
    });
    // The axis runs along y, so 10 in the target's x becomes 10 in y, while the height of 3 above
    // the axis stays as it is.
    AffineMatrix along;
    along.translate(0, 10, 3);
    EXPECT_LT(farthest(before, along, placesOf(rig)), 1e-3);
}

TEST_F(RigsMoved, ManyDriversLeadSpaceCalmly) {
    // Heights of a parabola: what lies between the curves follows it, too.
    const auto rigOf = [](const std::vector<std::pair<double, DeformDriver::Role>>& lines) -> Deform& {
        auto made = std::make_unique<Deform>();
        made->targets = {DagNodeInstance(plate(VO_getWorld()))};
        for (const auto& [y, role] : lines) made->addDriver(on(curve(VO_getWorld(), straight(y))), {role});
        return install(std::move(made));
    };
    using enum DeformDriver::Role;
    Deform& lifted = rigOf({{0, Moved}, {10, Moved}, {20, Moved}, {30, Moved}, {40, Moved}});
    const auto heightAt = [](const Deform& rig, double y) {
        // u = 0.5 is the middle of the curves, where their bulge is highest. The plate is 40 wide,
        // so y / 40 is v.
        return WithCommands::at(rig.results()[0], 0.5, y / 40)[2];
    };
    edit([&] {
        // Heights of 0, 0.5, 2, 4.5 and 8. Each lift sends its own update, so the rig also runs
        // with just some of the curves raised.
        for (size_t i = 0; i < 5; ++i) lift(lifted, i, 0.5 * i * i);
    });
    // The curve stays a little below its highest control point, so the top is somewhat less than
    // 8. It is measured and the parabola scaled to it: at y = 20 a quarter of top is expected.
    const double top = heightAt(lifted, 40);
    EXPECT_GT(top, 7);
    for (double y = 0; y <= 40; y += 2.5) EXPECT_NEAR(heightAt(lifted, y), top * y * y / 1600, 0.1) << y;

    // What is held between two places stays there, whatever one of them does.
    Deform& held = rigOf({{0, Held}, {10, Held}, {20, Moved}, {30, Held}, {40, Held}});
    edit([&] { lift(held, 2, 2); });
    EXPECT_GT(heightAt(held, 20), 1.8);
    // These places lie between two held curves, 0 and 10 or 30 and 40, not on them. A field that
    // swings over next to the lifted curve would show here.
    for (const double y : {3., 6., 8., 32., 34., 37.}) EXPECT_NEAR(heightAt(held, y), 0, 0.2) << y;

    // Former moves leave no trace.
    const std::vector<Point> once = placesOf(held);
    // Down to -1 and up to 2 again ends with the same drivers as before, so the result must be the
    // same and not depend on the way there.
    edit([&] { lift(held, 2, -1), lift(held, 2, 2); });
    EXPECT_LT(farthest(once, {}, placesOf(held)), 1e-6);
}
