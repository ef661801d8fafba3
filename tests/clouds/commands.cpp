// Curves and surfaces made of clouds follow them.
#include "../commands/with_commands.h"
#include "clouds/clouds.h"
#include "commands/meshes/cloud_commands.h"
#include "nurbs/evaluate/places.h"

using qxLinear::Point;

namespace {

class CloudCommands : public scene_test::WithCommands {
 protected:
    /// The upper half of a ball around the origin, with another one below.
    static CD_Cloud& ball(double radius) {
        std::vector<qxGeom::Float3> points;
        for (int i = 0; i < 20'000; ++i) {  // evenly, along a spiral
            const double z = 1 - (i + 0.5) / 10'000, r = std::sqrt(1 - z * z), turn = 2.399963 * i;
            points.push_back(
                {float(radius * r * std::cos(turn)), float(radius * r * std::sin(turn)), float(radius * z)});
        }
        CD_Cloud& cloud = *CD_new_cloud();
        CD_set_points(cloud, std::move(points));
        return cloud;
    }
    static double farthest(Dag_node* curve, const Point& centre, double radius, double* height = nullptr) {
        const zq_spline& spline = *DAG_get_zq_spline(curve);
        double worst = 0;
        for (int i = 0; i <= 100; ++i) {
            const Point at = nurbs::pointAt(spline, std::lerp(spline.start(), spline.end(), i / 100.));
            worst = std::max(worst, std::abs(distance(at, centre) - radius));
            if (height) *height = at[2];
        }
        return worst;
    }
};

TEST_F(CloudCommands, CurvesLieOnTheSideThatTheyComeFrom) {
    CD_Cloud& cloud = ball(10);
    for (const bool isFromBehind : {false, true}) {
        auto made = std::make_unique<CloudCurve>();
        made->cloud = &cloud;
        made->curve = on(line({{-5, 0, 3}, {5, 1, 3}}));
        made->isFromBehind = isFromBehind;
        CloudCurve& command = install(std::move(made));
        double height = 0;
        EXPECT_LT(farthest(command.result, {0, 0, 0}, 10, &height), 0.03);
        EXPECT_EQ(height > 0, isFromBehind);

        CD_move_to(cloud, {1, 0, 50});
        MSG_send_update();
        EXPECT_LT(farthest(command.result, {1, 0, 50}, 10), 0.03);
        CD_move_to(cloud, {0, 0, 0});
        MSG_send_update();
    }
    CD_delete_cloud(&cloud);
    MSG_send_update();
}

TEST_F(CloudCommands, AnotherCloudTakesThePlaceOfTheFirst) {
    CD_Cloud &first = ball(10), &other = ball(15);
    auto made = std::make_unique<CloudCurve>();
    made->cloud = &first, made->curve = on(line({{-5, 0, 3}, {5, 1, 3}}));
    CloudCurve& command = install(std::move(made));
    scene_test::edit([&] {
        EXPECT_TRUE(MO_cmd_replace(command.command(), &first, &other));
        MSG_send_update();
    });
    EXPECT_LT(farthest(command.result, {0, 0, 0}, 15), 0.03);
    CD_move_to(first, {1, 0, 50});
    MSG_send_update();
    EXPECT_LT(farthest(command.result, {0, 0, 0}, 15), 0.03);
    scene_test::undo();
    MSG_send_update();
    EXPECT_LT(farthest(command.result, {1, 0, 50}, 10), 0.03);
    CD_delete_all_clouds();
}

TEST_F(CloudCommands, CurvesReachTheCloudWithBothEnds) {
    for (const bool mayEndEarly : {false, true}) {
        auto made = std::make_unique<CloudCurve>();
        made->cloud = &ball(10);
        made->curve = on(line({{-5, 0, 20}, {15, 0, 20}}));
        made->direction = {0, 0, -1};
        made->mayEndEarly = mayEndEarly;
        const CloudCurve& command = install(std::move(made), mayEndEarly ? 0 : -2);
        EXPECT_EQ(command.result.value != nullptr, mayEndEarly);
    }
}

TEST_F(CloudCommands, SurfacesSpanFourCurves) {
    CD_Cloud& cloud = ball(10);
    // Squares on the ball, from arcs that are pushed onto it
    const double half = 4, up = std::sqrt(100 - 2 * half * half);
    const std::array<double, 3> corners[] = {
        {-half, -half, up}, {half, -half, up}, {half, half, up}, {-half, half, up}};
    auto made = std::make_unique<CloudSurface>();
    made->cloud = &cloud;
    for (int i = 0; i < 4; ++i) {
        const Point a(corners[i].data()), b(corners[(i + 1) % 4].data());
        const qxLinear::Normal axis(cross(a - Point(), b - Point()));
        const double centre[3] = {0, 0, 0};
        const double angle = qxLinear::angle(a - Point(), b - Point());
        made->sides.push_back(on(add(zq_bs_carc_ang(centre, axis.data(), 10, a.data(), 0, angle))));
    }
    made->tolerance = 0.05;
    CloudSurface& command = install(std::move(made));
    ASSERT_TRUE(command.surface.value);
    for (const double u : {0., 0.3, 0.5, 1.})
        for (const double v : {0., 0.5, 0.8, 1.}) {
            const auto place = at(command.surface, u, v);
            EXPECT_NEAR(std::hypot(place[0], place[1], place[2]), 10, 0.06);
        }
    command.sides.pop_back();
    EXPECT_LT(command.validate(), 0);
}

}  // namespace
