// Areas of trimmed faces: parts have to make up the whole, on surfaces that bend.
#include <cmath>
#include <ctime>
#include <numbers>

#include <gtest/gtest.h>

#include "../slowness.h"
#include "face_fixtures.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/points.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"

namespace {

using namespace face_tests;
using std::numbers::pi;

constexpr double kOrigin[] = {0, 0, 0}, kZ[] = {0, 0, 1}, kTop[] = {0, 0, 3};

zq_curve* polygon(std::initializer_list<std::array<double, 2>> corners) {
    zq_cpl points{2, {}};
    for (const auto& corner : corners) zq_cpl_app_pt(&points, corner.data());
    zq_cpl_app_pt(&points, corners.begin()->data());
    return zq_crv_bs(zq_bs_linear(&points));
}

double areaWithin(const zq_surface* surface, std::vector<zq_curve*> curves) {
    int error = 0;
    const Face face(
        zq_face_crv_uv_arr_t(surface, static_cast<int>(curves.size()), curves.data(), 1e-9, nullptr));
    const double area = zq_mp_area_fac(face.get(), 1e-3, &error);
    EXPECT_EQ(error, 0);
    return area;
}

TEST(FaceArea, APointHasNone) {
    // All of it is rounding, and far from the origin there is a lot of that.
    const Surface point = makeSheet(12, 0, [](double, double) { return 1 / 3.; });
    for (size_t i = 0; i < point->cvs.size(); ++i) point->cvs[i] += 1e6 / 7;
    int error = 0;
    EXPECT_NEAR(zq_area_srf(point.get(), 1e-3, &error), 0, 1e-12);
    EXPECT_EQ(error, 0);
}

TEST(FaceArea, PartsMakeUpTheWhole) {
    struct Known {
        Surface surface;
        double area;
    };
    const Known all[] = {{Surface(zq_srf_sph(kOrigin, 2)), 16 * pi},
                         {Surface(zq_srf_cyl(kOrigin, kTop, 2)), 12 * pi},
                         {Surface(zq_srf_tor(kOrigin, kZ, 3, 1)), 12 * pi * pi}};
    for (const auto& [surface, area] : all) {
        double d[4];
        ASSERT_EQ(zq_domain(surface.get(), d), 0);
        const std::array<double, 2> a{d[0], d[1]}, b{d[2], d[1]}, c{d[2], d[3]}, e{d[0], d[3]};
        EXPECT_NEAR(areaWithin(surface.get(), {polygon({a, b, c, e})}), area, 1e-5 * area);

        const double middle[] = {(d[0] + d[2]) / 2, (d[1] + d[3]) / 2, 0};
        const double beside[] = {d[2], middle[1], 0};
        const auto circle = [&] {
            zq_curve* curve = zq_crv_bs(zq_bs_carc_ang(middle, kZ, (d[3] - d[1]) / 5, beside, 0, 2 * pi));
            zq_crv_dim_down(curve, 2);
            return curve;
        };
        const double lower = areaWithin(surface.get(), {polygon({a, b, c})});
        const double upper = areaWithin(surface.get(), {polygon({a, c, e})});
        EXPECT_NEAR(lower + upper, area, 1e-5 * area);
        EXPECT_NEAR(areaWithin(surface.get(), {polygon({a, b, c, e}), circle()}) +
                        areaWithin(surface.get(), {circle()}),
                    area, 1e-5 * area);
    }
    int error = 0;
    EXPECT_EQ(zq_mp_area_fac(nullptr, 1, &error), 0);
    EXPECT_EQ(error, -1);
}

TEST(FaceArea, HolesMayReachBeyondTheRimByAHair) {
    const Surface plane = makePlane();  // on a domain of 2
    for (const double by : {0., 1e-6, 1e-5}) {
        const double area = areaWithin(plane.get(), {polygon({{0, 0}, {2, 0}, {2, 2}, {0, 2}}),
                                                     polygon({{1, -by}, {1.5, 0.5}, {1, 1}, {0.5, 0.5}})});
        EXPECT_NEAR(area, 25 * (4 - 0.5), 1e-3) << by;
    }
}

/// One span that bends more often than a few places tell.
TEST(FaceArea, HighDegreesAreMeasuredAsWell) {
    constexpr int kDegree = 14;
    const Surface wave(zq_bld_srf_Bez(3, kDegree, 1, 0));
    for (int i = 0; i <= kDegree; ++i)
        for (const int j : {0, 1}) {
            const double point[] = {1.0 * i, 5.0 * j, i % 2 ? 40.0 : -40.0};
            std::copy_n(point, 3, wave->cv(i, j));
        }
    zq_curve* whole[] = {polygon({{0, 0}, {1, 0}, {1, 1}, {0, 1}})};
    const Face face(zq_face_crv_uv_arr_t(wave.get(), 1, whole, 1e-9, nullptr));
    const double area = zq_area_srf(wave.get(), 1e-9);
    EXPECT_NEAR(zq_mp_area_fac(face.get(), 1e-7), area, 1e-7 * area);
}

/// Their own last digits are nothing but rounding.
TEST(FaceArea, HolesAndRegionsNextToNothingTakeNoTime) {
    const Surface cylinder(zq_srf_cyl(kOrigin, kTop, 2));
    double d[4];
    ASSERT_EQ(zq_domain(cylinder.get(), d), 0);
    const double u = (d[0] + d[2]) / 2, v = (d[1] + d[3]) / 2;
    // Two halves, each of which goes aside and comes back again.
    const auto sliver = [&](double wide, double thick) {
        const double knots[] = {0, 1};
        zq_curve* curve = zq_bld_crv(2);
        for (const int way : {1, -1}) {
            const double a = u - way * wide, b = u + way * wide, aside = v - way * thick;
            const double points[] = {a, v, a, aside, b, aside, b, v};
            zq_crv_app_bs(curve, zq_bs_data(2, 3, 1, 0, knots, points));
        }
        return curve;
    };
    const std::clock_t start = std::clock();
    EXPECT_NEAR(areaWithin(cylinder.get(), {polygon({{d[0], d[1]}, {d[2], d[1]}, {d[2], d[3]}, {d[0], d[3]}}),
                                            sliver(1e-7, 1e-9)}),
                12 * pi, 1e-4);
    const Face alone = makeFace(cylinder.get(), {sliver(0.3, 4e-15)});
    EXPECT_NEAR(zq_mp_area_fac(alone.get(), 1e-3), 0, 1e-10);
    EXPECT_LT(std::clock() - start, kSlowness * CLOCKS_PER_SEC / 5);
}

}  // namespace
