// Instances and reflections that become shapes of their own.
#include "commands/fillets/surface_blend.h"
#include "commands/surfaces/project.h"
#include "construction/blends/blend_curves.h"
#include "construction/points/points_on_nodes.h"
#include "display/entities/surface_points.h"
#include "display/entities/vectors.h"
#include "display/measures/surface_continuity.h"
#include "geometry/edits/real_reflections.h"
#include "nurbs/evaluate/places.h"
#include "scene/copies/instances.h"
#include "scene/layers/layers.h"
#include "scene/shapes/surface_curves.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point;

namespace {

// The tests show one node in two places, through an instance or a reflected layer, and name a
// place by the path of nodes that leads to it. Then the second appearance becomes a node of its
// own, and either one is moved. What was built on an appearance has to follow the node that now
// stands there, and undoing has to lead it back to the shared node, where one move shows in both
// places.
class CopiedAppearances : public WithCommands {
 protected:
    static Dag_node* group(Dag_node* member) {
        Dag_node* const made = DAG_new_node("group");
        DAG_insert_below(VO_getWorld(), made);
        DAG_insert_below(made, member);
        return made;
    }
    // Adds to the translation that the node already has, so pushes add up. The update is sent
    // last, so that it finds the node marked as modified.
    static void push(Dag_node* node, double x, double z = 0) {
        DagTransform place = DAG_transform_get(node);
        place.translation[0] += x, place.translation[2] += z;
        DAG_transform_set(node, place);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    // Both nodes share what is below them. A child then has two paths, and only the step above it
    // tells which appearance is meant.
    static Dag_node* instance(Dag_node* of, double x) {
        Dag_node* const made = DAG_instance_node(of, true);
        push(made, x);
        return made;
    }
    static Dag_node* groupOfAll(Dag_node* instances) {
        Dag_node* const whole = DAG_new_node("whole");
        DAG_insert_below(VO_getWorld(), whole);
        DAG_group_ichain_below(whole, instances, true);
        return whole;
    }
    static void expand(Dag_node* instances) {
        // The capture is evaluated before edit() is entered, so the group is made outside of the
        // step: one undo takes back the expansion and leaves the group.
        edit([whole = groupOfAll(instances)] {
            MO_expand_instances(whole);
            MSG_send_update();
        });
    }
    // Returns x alone, the axis along which the tests that use it push things. The contact names
    // the surface node without a path through an instance.
    static double startOf(MO_Curve_on_Surface* curve) {
        const MoContact drawn(DagNodeInstance(curve->surfaceNode), curve);
        const zq_spline& line = *drawn.xyzCurve(true);
        return nurbs::pointAt(line, line.start())[0];
    }
};

/// One command reads the same ring in two places.
TEST_F(CopiedAppearances, LeadOnWhatWasBuiltOnThem) {
    Dag_node *const ground = sheet({-10, -10, 0}, {60, 0, 0}, {0, 20, 0}), *const ring = circle(2, 5);
    Dag_node *const first = group(ring), *const second = instance(first, 20);
    auto made = std::make_unique<Project>();
    // Both contacts end at the same ring and differ only in the group above it. Result 0 belongs
    // to the ring below first, result 1 to the one 20 further on.
    for (Dag_node* wheel : {first, second})
        made->curves.emplace_back(MoContact(DagNodeInstance(std::array{wheel, ring})));
    made->surface = ground;
    const Project& project = install(std::move(made));
    const auto places = [&] {
        return std::pair(startOf(project.results.at(0)), startOf(project.results.at(1)));
    };
    const auto [a, b] = places();
    ASSERT_NEAR(b, a + 20, 1e-3);

    const auto expectAt = [&](double x, double y, const char* when) {
        EXPECT_NEAR(places().first, x, 1e-3) << when;
        EXPECT_NEAR(places().second, y, 1e-3) << when;
    };
    expand(first);
    expectAt(a, b, "expanded");
    // The first group keeps the ring itself, so the copy has to be fetched from below the second.
    Dag_node* const copy = DAG_get_first_child(second);
    ASSERT_NE(copy, ring);
    edit([=] { push(copy, 3); });
    expectAt(a, b + 3, "the copy is moved");
    // The first undo takes back the push of the copy, the second one the expansion. With one
    // shared ring again, a push by 1 has to move both results.
    undo(), undo();
    edit([=] { push(ring, 1); });
    expectAt(a + 1, b + 1, "one ring again");
}

/// What was drawn on all instances by way of the second one.
TEST_F(CopiedAppearances, LeaveWhatWasDrawnOnThemWhereItIs) {
    Dag_node *const door = sheet({-10, -10, 0}, {60, 0, 0}, {0, 20, 0}), *const first = group(door);
    auto made = std::make_unique<Project>();
    made->curves = {on(circle(2, 5))};
    // The door is picked through the instance that stands 5 further on, yet the curve is drawn on
    // the door node that both groups share.
    made->surface = Input<Dag_node*>(DagNodeInstance(std::array{instance(first, 5), door}));
    install(std::move(made));
    const double before = startOf(DAG_get_curves_on_surface(door));
    expand(first);
    EXPECT_NEAR(startOf(DAG_get_curves_on_surface(door)), before, 1e-6);
    // The circle stays where it is, so a curve projected anew would keep its place in the world.
    // This one has to go along with the door by 1.
    push(first, 1);
    EXPECT_NEAR(startOf(DAG_get_curves_on_surface(door)), before + 1, 1e-6);
}

/// Half a car is bridged to its reflection. Once that is real, either half may be edited alone.
TEST_F(CopiedAppearances, AreJoinedAsTheReflectionsThatTheyWere) {
    const int layer = LY_create(true);
    LY_set_symmetric_of(layer, true);
    const double origin[3] = {0, 0, 0}, across[3] = {0, 1, 0};
    LY_set_symmetry_plane(layer, origin, across);
    // The near edge lies at y = 10 and height 0. Its reflection in the plane y = 0 lies at y =
    // -10, and the bridge spans the 20 between them.
    Dag_node* const half = sheet({0, 10, 0}, {100, 0, 0}, {0, 40, -8});
    DAG_insert_beside(VO_getWorld(), half);
    LY_set_current(0);
    auto made = std::make_unique<FreeformBlend>();
    made->first = {MoContact(DagNodeInstance(half), MO_CmdContact::AtV, 0)};
    // The reflection is the next instance of the parent, so a path through that names the
    // reflected edge of the same sheet.
    made->second = {
        MoContact(DagNodeInstance(std::array{half->parent->nextInstance, half}), MO_CmdContact::AtV, 0)};
    const FreeformBlend& bridge = install(std::move(made));
    const auto heightAt = [&](double y) {
        const zq_surface& surface = *DAG_get_zq_surface(bridge.surfaces.at(0));
        for (const double u : {surface.u.start(), surface.u.end()})
            for (const double v : {surface.v.start(), surface.v.end()})
                if (const Point corner = nurbs::pointAt(surface, u, v); std::abs(corner[1] - y) < 1e-3)
                    return corner[2];
        // No corner has this y. Infinity makes the comparisons fail, where 0 could pass for a
        // height.
        return HUGE_VAL;
    };
    ASSERT_NEAR(heightAt(-10), 0, 1e-3);

    LY_set_picked(layer, true);
    ASSERT_EQ(MO_symm_make_real_all(), 1);
    MSG_send_update();
    Dag_node* other = DAG_get_next(VO_getWorld());
    while (other && other->name.find("_symmetric") == std::string::npos) other = DAG_get_next(other);
    ASSERT_TRUE(other);
    // A reflection in y = 0 would have kept both edges at one height. Now the edge at -10 alone
    // goes to 5, and later the one at 10 alone goes to 2.
    push(other, 0, 5);
    EXPECT_NEAR(heightAt(-10), 5, 1e-3);
    EXPECT_NEAR(heightAt(10), 0, 1e-3);
    push(half, 0, 2);
    EXPECT_NEAR(heightAt(-10), 5, 1e-3);
    EXPECT_NEAR(heightAt(10), 2, 1e-3);
}

/// Points that users have put there, what is built on these, and blend curves. Either shape may be edited alone from then on.
TEST_F(CopiedAppearances, HaveThePointsThatLayOnThem) {
    for (const bool isReflected : {false, true}) {
        SCOPED_TRACE(isReflected ? "reflection" : "instance");
        // Both rounds start from an empty scene. The framework has called SetUp before and calls
        // TearDown afterwards, so in this order the calls still pair up.
        TearDown(), SetUp();
        const int layer = LY_create(true);
        if (isReflected) {
            const double origin[3] = {0, 0, 0}, across[3] = {1, 0, 0};
            LY_set_symmetric_of(layer, true), LY_set_symmetry_plane(layer, origin, across);
        }
        Dag_node* const panel = sheet({2, 0, 0}, {10, 0, 1}, {0, 10, 2});
        std::vector<Dag_node*> way{nullptr, panel};
        Dag_node* first = nullptr;
        if (isReflected) {
            DAG_insert_beside(VO_getWorld(), panel);
            way[0] = panel->parent->nextInstance;
        } else {
            first = group(panel), way[0] = instance(first, 20);
        }
        LY_set_current(0);
        const DagNodeInstance there(way);
        VO_Displayable* const start =
            DISP_add_to_list(DISP_create_surface_point(panel, 0.2, 0.3, 1, there.path()));
        // This direction and the tangent below have a part along x, the axis that the reflection
        // turns round, so a sign that is lost when it becomes real would show.
        VO_Displayable* const vector = DISP_add_to_list(DISP_create_vector_from_direction(start, {1, 0, 1}));
        static_cast<DISP_Vector*>(vector)->toldWhere.note(start);
        MO_Blend_Curve* const curve = MO_blend_curve_create();
        MO_Blend_Curve_Pt* const end = MO_blend_curve_append(curve, {0, 0, 9});
        MO_blend_curve_append(curve, {0, 9, 9});
        ASSERT_TRUE(MO_blend_point_attach(end, new qxDMD::SurfacePoint(there, 0.7, 0.3)));
        ASSERT_TRUE(MO_blend_point_set_kind(end, MO_Blend_Curve_Pt::OnGround));
        ASSERT_TRUE(MO_blend_point_set_tangent(end, {0.3, 1, 0.2}));
        MSG_send_update();

        struct Places {
            Point point, curve;
            qxLinear::Vector way, tangent;
        };
        const auto placesNow = [&] {
            Places now;
            EXPECT_TRUE(start->position(now.point.data()) && vector->direction(now.way));
            const zq_spline& shape = *DAG_get_zq_spline(curve->node);
            now.curve = nurbs::pointAt(shape, shape.start());
            now.tangent = *MO_blend_point_tangent(end);
            return now;
        };
        const Places before = placesNow();
        // The height is counted from the very first places, not from the last check. Directions
        // must stay as they were, since pushes only translate.
        const auto expectRaised = [&](double by, const char* when) {
            const Places now = placesNow();
            const qxLinear::Vector up(0, 0, by);
            EXPECT_LT(distance(now.point, before.point + up), 1e-6) << when;
            EXPECT_LT(distance(now.curve, before.curve + up), 1e-6) << when;
            EXPECT_LT((now.way - before.way).length(), 1e-6) << when;
            EXPECT_LT((now.tangent - before.tangent).length(), 1e-6) << when;
        };
        if (isReflected) {
            LY_set_picked(layer, true);
            edit([] { MO_symm_make_real_all(), MSG_send_update(); });
        } else {
            expand(first);
        }
        expectRaised(0, "real");
        Dag_node* const copy = DISP_ground_node(start);
        ASSERT_NE(copy, panel);
        edit([&] { push(copy, 0, 5); }), expectRaised(5, "the copy is moved");
        edit([&] { push(panel, 0, 2); }), expectRaised(5, "the original is moved");
        // Two undos take back the pushes and leave two panels. The third one, below, takes back
        // the copy itself, and from then on a push of the panel by 2 raises what lies on the
        // second appearance too.
        undo(), undo(), MSG_send_update(), expectRaised(0, "undone");
        undo(), MSG_send_update(), expectRaised(0, "one panel again");
        edit([&] { push(panel, 0, 2); }), expectRaised(2, "which is moved");
        // Steps are run back and forth without updates between them, so links to the panel have to
        // be restored by the steps themselves.
        undo(), redo(), undo(), redo(), undo(), MSG_send_update();
        redo(), MSG_send_update(), expectRaised(2, "in the end");
    }
}

/// Copies lack what commands have drawn for themselves alone, and what was deleted. What lay on that is there again with it.
TEST_F(CopiedAppearances, HaveThePointsOfTheirCurves) {
    for (const bool isDeleted : {false, true}) {
        SCOPED_TRACE(isDeleted ? "the curve is deleted before" : "the curve is there");
        Dag_node* const panel = sheet({0, 0, 0}, {10, 0, 0}, {0, 10, 0});
        const double from[] = {0.2, 0.2, 0}, to[] = {0.8, 0.8, 0}, aside[] = {0.2, 0.9, 0};
        // The copy lacks this curve, so the line's place among the curves of the panel needn't be
        // its place among those of the copy.
        DAG_create_curve_on_surface(panel, zq_bs_line_2pt(from, aside))->flags |= COS_INTERNAL;
        MO_Curve_on_Surface* const line = DAG_create_curve_on_surface(panel, zq_bs_line_2pt(from, to));
        DAG_create_curve_on_surface(panel, zq_bs_line_2pt(aside, to));
        Dag_node *const first = group(panel), *const second = instance(first, 20);
        const qx::Reference<qxDMD::Point> point(new qxDMD::Point(
            new qxDMD::CurveOnSurfacePoint(DagNodeInstance(std::array{second, panel}), line, 0.5)));
        const Point before = point->position();
        const auto expectRaised = [&](double by, const char* when) {
            EXPECT_LT(distance(point->position(), before + qxLinear::Vector(0, 0, by)), 1e-6) << when;
        };
        Dag_node* const whole = groupOfAll(first);
        if (isDeleted) edit([&] { DAG_delete_curve_on_surface(line), MSG_send_update(); });
        edit([=] { MO_expand_instances(whole), MSG_send_update(); });
        // Here the whole second group is pushed, so the point has to rise by 5 even if its line
        // was deleted before the expansion and the copy has none.
        edit([&] { push(second, 0, 5); }), expectRaised(5, "the copy is moved");
        undo(), undo(), MSG_send_update(), expectRaised(0, "one panel again");
        // The two undos above took back the push and the expansion. The deletion is one step
        // further back, and only this undo brings the line back.
        if (isDeleted) undo(), MSG_send_update();
        edit([&] { push(panel, 0, 2); }), expectRaised(2, "which is moved");
    }
}

/// Else the joint in the middle of a car would be well for ever.
TEST_F(CopiedAppearances, AreMeasuredAsTheReflectionsThatTheyWere) {
    const int layer = LY_create(true);
    const double origin[3] = {0, 0, 0}, across[3] = {0, 1, 0};
    LY_set_symmetric_of(layer, true), LY_set_symmetry_plane(layer, origin, across);
    Dag_node* const half = sheet({0, 0, 0}, {100, 0, 0}, {0, 40, -8});
    DAG_insert_beside(VO_getWorld(), half);
    LY_set_current(0);
    const DagNodeInstance reflection(std::array{half->parent->nextInstance, half});
    DISP_ContinuityCheck& check = static_cast<DISP_ContinuityCheck&>(*DISP_add_to_list(
        DISP_create_continuity_check(MoContact(DagNodeInstance(half), MO_CmdContact::AtV, 0),
                                     MoContact(reflection, MO_CmdContact::AtV, 0))));
    // Measures anew at each call. Without results it returns infinity, so that a check that found
    // nothing doesn't pass for a closed joint.
    const auto gap = [&] {
        check.evaluate();
        return check.results().empty() ? HUGE_VAL : check.results()[0].gap;
    };
    EXPECT_NEAR(gap(), 0, 1e-6);
    LY_set_picked(layer, true);
    edit([] { MO_symm_make_real_all(), MSG_send_update(); });
    EXPECT_NEAR(gap(), 0, 1e-6);
    edit([&] { push(half, 0, 2); });
    EXPECT_NEAR(gap(), 2, 1e-6);
    // Takes back the push and the real half. The same push by 2 then lifts the reflection as well,
    // so the gap stays 0 where it was 2 before.
    undo(), undo(), MSG_send_update();
    edit([&] { push(half, 0, 2); });
    EXPECT_NEAR(gap(), 0, 1e-6);
}

}  // namespace
