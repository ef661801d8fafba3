/*
 * Cuts a ball with planes and measures the curves that land in the scene group. Planes come either
 * straight from the plane builders or from section settings through xsec_planes_of, and
 * xsec_make_group takes both as named planes. The ball's centre differs on each axis, so a
 * mixed-up axis shows in the results. The last test instead checks how rows follow the
 * construction plane, which outlives the call and must be put back.
 */
#include "construction/section_groups.h"

#include <gmock/gmock.h>

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "construction/points/section_planes.h"
#include "construction/section_cutting.h"
#include "nurbs/curves/measure.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/places/construction_plane.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

using namespace scene_test;
using qxLinear::Normal;
using qxLinear::Point;

namespace {

class SectionGroups : public Scene {
 protected:
    /// A ball around (1, 2, 3).
    static Dag_node* ball(double radius) {
        Surface sphere = face_tests::makeSphere(radius);
        // Control points hold x, y, z already multiplied by the weight that follows them, so the
        // shift is multiplied too: a weight of 0.5 adds 0.5, 1 and 1.5.
        for (size_t i = 0; i < sphere->cvs.size(); i += 4)
            for (int k = 0; k < 3; ++k) sphere->cvs[i + k] += (k + 1) * sphere->cvs[i + 3];
        Dag_node* node = DAG_new_surface_node(sphere.release(), "ball");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    static double lengthBelow(const Dag_node* group) {
        double length = 0;
        for (Dag_node* node = DAG_get_first_child(group); node; node = node->next)
            length += zq_len_bs(DAG_get_zq_spline(node), 1e-6);
        return length;
    }
};

TEST_F(SectionGroups, PlanesInRowsAndFansCutCircles) {
    const DagNodeInstance node(ball(5));
    const auto circle = [](double height) { return 2 * M_PI * std::sqrt(25 - height * height); };
    // Planes at x = -3, 1 and 5 lie 4, 0 and 4 from the centre, and a distance of 4 leaves a
    // circle of radius 3. The row along y has distances 0, 3 and 6, so its third plane misses the
    // ball. A zero step, a negative angle, or a step asking for a billion planes gives none.
    const struct {
        SectionPlanes planes;
        size_t count;
        double length;
    } cases[] = {
        {xsec_planes_across(0, -3, 5, 4), 3, 2 * circle(4) + circle(0)},
        {xsec_planes_across(2, 3, 3, 1), 1, circle(0)},
        {xsec_planes_around(1, {1, 2, 3}, 45), 4, 4 * circle(0)},
        {xsec_planes_in_row({{1, 2, 3}, Normal(0, 1, 0)}, 3, 3), 3, circle(0) + circle(3)},
        {xsec_planes_in_fan({{1, 2, 3}, Normal(0, 1, 0)}, Normal(1, 0, 0), 0.3, 5), 5, 5 * circle(0)},
        {xsec_planes_across(0, 0, 5, 0), 0, 0},
        {xsec_planes_across(0, 0, 1, 1e-9), 0, 0},
        {xsec_planes_around(0, {}, -1), 0, 0},
    };
    for (const auto& [planes, count, length] : cases) {
        EXPECT_EQ(planes.size(), count);
        const NamedPlanes named{"xsec", planes};
        const Dag_node* group = xsec_make_group(node, {&named, 1});
        EXPECT_EQ(group != nullptr, length > 0);
        EXPECT_NEAR(lengthBelow(group), length, 1e-2);
    }
}

TEST_F(SectionGroups, SettingsAskForRowsAboutTheMiddle) {
    const DagNodeInstance node(ball(5));
    XSectionData settings;
    settings.mode = 1;
    settings.axes[0] = {true, 4};
    settings.axes[2] = {true, 2, true};
    settings.arbitraryOn = true;
    settings.arbitrary = {{{1, 2, 3}, Normal(1, 1, 0)}};
    const std::vector<NamedPlanes> planes = xsec_planes_of(settings, node);
    ASSERT_EQ(planes.size(), 3u);
    EXPECT_STREQ(planes[0].name, "xsecX");
    const auto placesOf = [](const NamedPlanes& named) {
        std::vector<double> places;
        for (const qxLinear::Plane& plane : named.planes) places.push_back(plane.constant());
        return places;
    };
    // The x row is laid about the ball's middle at 1. The z row keeps to multiples of 2 instead;
    // about the middle at 3 its places would be odd.
    EXPECT_THAT(placesOf(planes[0]), testing::ElementsAre(-3, 1, 5));
    EXPECT_THAT(placesOf(planes[1]), testing::IsSupersetOf({-2., 0., 2., 4., 6., 8.}));

    Dag_node* group = xsec_make_group(node, planes);
    ASSERT_TRUE(group);
    xsec_curves_to_polylines(group, 0.01);
    for (Dag_node* curve = DAG_get_first_child(group); curve; curve = curve->next) {
        EXPECT_EQ(DAG_get_zq_spline(curve)->degree, 1);
        EXPECT_LT(DAG_get_zq_spline(curve)->spans, 200);
        EXPECT_TRUE(DAG_get_scan_data(curve));
    }
}

TEST_F(SectionGroups, RowsFollowAnActiveConstructionPlane) {
    MO_cplane_place({10, 0, 0}, {0, 0, 90});
    MO_cplane_set_active(true);
    const SectionPlanes planes = xsec_planes_across(0, 2, 2, 1);
    // Switched off before the first ASSERT, which would leave the test early and let the plane
    // affect later tests.
    MO_cplane_set_active(false);
    MO_cplane_reset();
    ASSERT_EQ(planes.size(), 1u);
    EXPECT_NEAR(std::abs(planes[0].normal()[1]), 1, 1e-9) << "its x axis is the scene's y";
    EXPECT_NEAR(distance(Point(10, 2, 0), planes[0]), 0, 1e-9);
}

}  // namespace
