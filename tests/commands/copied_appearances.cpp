// Instances and reflections that become shapes of their own.
#include "commands/fillets/surface_blend.h"
#include "commands/surfaces/project.h"
#include "geometry/edits/real_reflections.h"
#include "nurbs/evaluate/places.h"
#include "scene/copies/instances.h"
#include "scene/layers/layers.h"
#include "scene/shapes/surface_curves.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point;

namespace {

class CopiedAppearances : public WithCommands {
 protected:
    static Dag_node* group(Dag_node* member) {
        Dag_node* const made = DAG_new_node("group");
        DAG_insert_below(VO_getWorld(), made);
        DAG_insert_below(made, member);
        return made;
    }
    static void push(Dag_node* node, double x, double z = 0) {
        DagTransform place = DAG_transform_get(node);
        place.translation[0] += x, place.translation[2] += z;
        DAG_transform_set(node, place);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    static Dag_node* instance(Dag_node* of, double x) {
        Dag_node* const made = DAG_instance_node(of, true);
        push(made, x);
        return made;
    }
    static void expand(Dag_node* instances) {
        Dag_node* const whole = DAG_new_node("whole");
        DAG_insert_below(VO_getWorld(), whole);
        DAG_group_ichain_below(whole, instances, true);
        edit([=] {
            MO_expand_instances(whole);
            MSG_send_update();
        });
    }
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
    Dag_node* const copy = DAG_get_first_child(second);
    ASSERT_NE(copy, ring);
    edit([=] { push(copy, 3); });
    expectAt(a, b + 3, "the copy is moved");
    undo(), undo();
    edit([=] { push(ring, 1); });
    expectAt(a + 1, b + 1, "one ring again");
}

/// What was drawn on all instances by way of the second one.
TEST_F(CopiedAppearances, LeaveWhatWasDrawnOnThemWhereItIs) {
    Dag_node *const door = sheet({-10, -10, 0}, {60, 0, 0}, {0, 20, 0}), *const first = group(door);
    auto made = std::make_unique<Project>();
    made->curves = {on(circle(2, 5))};
    made->surface = Input<Dag_node*>(DagNodeInstance(std::array{instance(first, 5), door}));
    install(std::move(made));
    const double before = startOf(DAG_get_curves_on_surface(door));
    expand(first);
    EXPECT_NEAR(startOf(DAG_get_curves_on_surface(door)), before, 1e-6);
    push(first, 1);
    EXPECT_NEAR(startOf(DAG_get_curves_on_surface(door)), before + 1, 1e-6);
}

/// Half a car is bridged to its reflection. Once that is real, either half may be edited alone.
TEST_F(CopiedAppearances, AreJoinedAsTheReflectionsThatTheyWere) {
    const int layer = LY_create(true);
    LY_set_symmetric_of(layer, true);
    const double origin[3] = {0, 0, 0}, across[3] = {0, 1, 0};
    LY_set_symmetry_plane(layer, origin, across);
    Dag_node* const half = sheet({0, 10, 0}, {100, 0, 0}, {0, 40, -8});
    DAG_insert_beside(VO_getWorld(), half);
    LY_set_current(0);
    auto made = std::make_unique<FreeformBlend>();
    made->first = {MoContact(DagNodeInstance(half), MO_CmdContact::AtV, 0)};
    made->second = {
        MoContact(DagNodeInstance(std::array{half->parent->nextInstance, half}), MO_CmdContact::AtV, 0)};
    const FreeformBlend& bridge = install(std::move(made));
    const auto heightAt = [&](double y) {
        const zq_surface& surface = *DAG_get_zq_surface(bridge.surfaces.at(0));
        for (const double u : {surface.u.start(), surface.u.end()})
            for (const double v : {surface.v.start(), surface.v.end()})
                if (const Point corner = nurbs::pointAt(surface, u, v); std::abs(corner[1] - y) < 1e-3)
                    return corner[2];
        return HUGE_VAL;
    };
    ASSERT_NEAR(heightAt(-10), 0, 1e-3);

    LY_set_picked(layer, true);
    ASSERT_EQ(MO_symm_make_real_all(), 1);
    MSG_send_update();
    Dag_node* other = DAG_get_next(VO_getWorld());
    while (other && other->name.find("_symmetric") == std::string::npos) other = DAG_get_next(other);
    ASSERT_TRUE(other);
    push(other, 0, 5);
    EXPECT_NEAR(heightAt(-10), 5, 1e-3);
    EXPECT_NEAR(heightAt(10), 0, 1e-3);
    push(half, 0, 2);
    EXPECT_NEAR(heightAt(-10), 5, 1e-3);
    EXPECT_NEAR(heightAt(10), 2, 1e-3);
}

}  // namespace
