#include "geometry/frames.h"

#include <gtest/gtest.h>

#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/surfaces/primitives.h"

using qxLinear::Vector;

namespace {

void expectRightHanded(const MO_Frame& frame) {
    EXPECT_NEAR(frame.x.length(), 1, 1e-12);
    EXPECT_NEAR(frame.z.length(), 1, 1e-12);
    EXPECT_LT((cross(frame.x, frame.y) - frame.z).length(), 1e-12);
}

}  // namespace

TEST(Frames, StandOnGeometry) {
    const double origin[3] = {}, top[3] = {0, 0, 4}, up[3] = {0, 0, 1};
    const ZqOwned<zq_surface> cylinder(zq_srf_cyl(origin, top, 2));
    MO_Frame frame;
    frame.angles[0] = 30;
    double P[3];
    ASSERT_TRUE(MO_frame_from_surface_point(frame, cylinder.get(), 1, 2, P));
    expectRightHanded(frame);
    EXPECT_NEAR(dot(frame.z, Vector(P[0], P[1], 0)), 2, 1e-9) << "the normal points outwards";
    EXPECT_NEAR(frame.x.z(), 0, 1e-12) << "along u";

    const double from[] = {1, 0}, to[] = {1, 4};
    const ZqOwned<zq_spline> upwards(zq_bs_line_2pt(from, to, 2)), circle(zq_bs_cir_CrN(origin, 3, up));
    ASSERT_TRUE(MO_frame_from_cos_param(frame, cylinder.get(), upwards.get(), 0.5));
    expectRightHanded(frame);
    EXPECT_NEAR(frame.x.z(), 1, 1e-12);
    EXPECT_EQ(frame.uv[1], 1);

    ASSERT_TRUE(MO_frame_from_curve_param(frame, circle.get(), 0.3, P));
    expectRightHanded(frame);
    EXPECT_NEAR(dot(frame.y, Vector(P)), 3, 1e-9);
    EXPECT_EQ(frame.angles[0], 30);
    EXPECT_FALSE(MO_frame_from_curve_param(frame, nullptr, 0));
}

TEST(Frames, PointWhereTheyAreTold) {
    const double centre[3] = {}, normal[3] = {0.6, 0, 0.8};
    const ZqOwned<zq_spline> circle(zq_bs_cir_CrN(centre, 3, normal));
    MO_Frame frame;
    MO_frame_from_curve_param(frame, circle.get(), 0.7);
    for (const Vector& direction : {Vector(1, 2, 3), Vector(-1, 0, 0), Vector(0, 0, -2), Vector(-3, 1, 1)}) {
        MO_frame_set_angles_from_world(frame, direction);
        EXPECT_LT((MO_frame_rotated_x(frame) - direction / direction.length()).length(), 1e-12);
        EXPECT_LT((MO_frame_to_world(frame, MO_frame_to_local(frame, direction)) - direction).length(),
                  1e-12);
    }
    struct Case {
        Vector local;
        double angles[2], tilts[3];
    };
    for (const Case& c :
         {Case{{-1, 0, 0}, {-180, 0}, {0, -180, -180}}, Case{{0, 0, 1}, {0, -90}, {90, -90, 0}},
          Case{{1, 1, 0}, {45, 0}, {0, 0, 45}}, Case{{1, 0, 0}, {0, 0}, {0, 0, 0}}}) {
        MO_frame_set_angles_from_local(frame, c.local);
        for (const int i : {0, 1}) EXPECT_NEAR(frame.angles[i], c.angles[i], 1e-9);
        EXPECT_NEAR(MO_frame_tilt_about_x(frame), c.tilts[0], 1e-9);
        EXPECT_NEAR(MO_frame_tilt_about_y(frame), c.tilts[1], 1e-9);
        EXPECT_NEAR(MO_frame_tilt_about_z(frame), c.tilts[2], 1e-9);
    }
}
