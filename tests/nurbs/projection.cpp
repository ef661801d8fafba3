#include "nurbs/closest/projection.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "meeting_fixtures.h"
#include "nurbs/closest/curve_on_surface.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"

namespace {

constexpr double kPi = std::numbers::pi;
const double kOrigin[3] = {};

Surface ball() {
    return Surface(zq_srf_sph(kOrigin, 2));
}
/// On a sphere of this radius, at the angles about the axis and above the equator.
std::array<double, 3> at(double radius, double u, double v) {
    return {radius * std::cos(u) * std::cos(v), radius * std::sin(u) * std::cos(v), radius * std::sin(v)};
}
double off(const SurfaceFoot& foot, const std::array<double, 3>& place) {
    return std::hypot(foot.place[0] - place[0], foot.place[1] - place[1], foot.place[2] - place[2]);
}

}  // namespace

TEST(Projection, StaysNextToItsStart) {
    const Surface s = ball();
    // Over the seam and on, in either direction.
    for (const double around : {0.1, -0.2, 2.0}) {
        SurfaceFoot foot{around < 1 ? (around > 0 ? 2 * kPi - 0.1 : 0.1) : 1.5, 0.3};
        const double start = foot.u;
        ASSERT_TRUE(MS_project_point_in_domain(s.get(), at(3, around, 0.5).data(), true, 1e-9, foot));
        EXPECT_LT(off(foot, at(2, around, 0.5)), 1e-8);
        EXPECT_LT(std::abs(foot.u - start), 1) << "it doesn't leap by a period";
    }
    SurfaceFoot foot{1, 2};
    EXPECT_FALSE(MS_project_point_in_domain(s.get(), at(3, 1, 1).data(), true, 1e-9, foot))
        << "a start outside";
    EXPECT_EQ(foot.v, 2);

    const Surface plane = makePlane(5, 10);  // its parameters run from 0 to 2
    const double beyond[3] = {17, 5, 1};
    foot = {1.9, 1};
    ASSERT_TRUE(MS_project_point_in_domain(plane.get(), beyond, false, 1e-9, foot));
    EXPECT_LT(off(foot, {17, 5, 0}), 1e-6) << "the plane goes on";
    foot = {1.9, 1};
    ASSERT_TRUE(MS_project_point_in_domain(plane.get(), beyond, true, 1e-9, foot));
    EXPECT_LT(off(foot, {10, 5, 0}), 1e-6);
}

/// A walk that ends on its way is no answer: the closest point of all is looked for then.
TEST(Projection, FindsItsFootBesideAPole) {
    const Surface s = ball();
    for (int i = 0; i < 400; ++i) {
        const double around = i * 0.1, beside = 0.01 + i % 7 * 0.07;
        const std::array<double, 3> place = at(2, around, kPi / 2 - beside);
        SurfaceFoot foot{i * 0.7 - 2 * kPi * std::floor(i * 0.7 / (2 * kPi)), kPi / 2 - 0.4 * (i % 11) / 11};
        ASSERT_TRUE(MS_project_point_local(s.get(), place.data(), 2 * kPi, 1e-9, foot));
        EXPECT_LT(off(foot, place), 1e-6) << i;
    }
}

TEST(Projection, TellsWhoseNormalAPointLiesOn) {
    const Surface s = ball(), plane = makePlane(5, 10);
    double normal[3];
    SurfaceFoot foot{1, 0.5};
    EXPECT_TRUE(MS_project_point_on_normal(s.get(), at(3, 1.1, 0.6).data(), 0.5, 1e-6, 1e-6, foot, normal));
    EXPECT_NEAR(normal[2], std::sin(0.6), 1e-6);
    foot = {4, -1};
    EXPECT_TRUE(MS_project_point_on_normal(s.get(), at(3, 1.1, 0.6).data(), 0, 1e-6, 1e-6, foot, normal))
        << "the closest point of all";
    for (const auto& [x, height, isOn] :
         {std::tuple{5.0, 3.0, true}, {12.0, 3.0, false}, {10.0001, 0.0, true}}) {
        foot = {1, 1};
        const double point[3] = {x, 5, height};
        EXPECT_EQ(MS_project_point_on_normal(plane.get(), point, 5, 1e-3, 1e-3, foot, normal), isOn) << x;
    }
}

TEST(CurveOnSurface, IsMeasuredAcrossSeamsAndPoles) {
    const Surface s = ball();
    const auto line = [](double u0, double v0, double u1, double v1) {
        const double from[2] = {u0, v0}, to[2] = {u1, v1};
        return Spline(zq_bs_line_2pt(from, to, 2));
    };
    struct Case {
        const char* name;
        double from[2], to[2];  ///< the curve's ends
        double u, v;            ///< the point
        double share;           ///< of the way along the curve
    };
    for (const Case& c : {Case{"plain", {1, 0}, {3, 0}, 1.5, 0.2, 0.25},
                          {"the curve runs on beyond the seam", {5, 0}, {8, 0}, 1, 0, (1 + 2 * kPi - 5) / 3},
                          {"it starts on the seam's other side", {2 * kPi, -1}, {2 * kPi, 1}, 0, 0.5, 0.75},
                          {"it ends in the pole", {3, 0}, {3, kPi / 2}, 0.5, kPi / 2, 1}}) {
        SCOPED_TRACE(c.name);
        const Spline curve = line(c.from[0], c.from[1], c.to[0], c.to[1]);
        const auto t = MS_closest_point_measure(s.get(), curve.get(), at(3, c.u, c.v).data());
        ASSERT_TRUE(t);
        EXPECT_NEAR((*t - curve->start()) / (curve->end() - curve->start()), c.share, 0.01)
            << "a sphere's parameters are nearly angles";
    }
    EXPECT_FALSE(MS_closest_point_measure(nullptr, line(0, 0, 1, 1).get(), kOrigin));
    EXPECT_FALSE(MS_closest_point_measure(s.get(), nullptr, kOrigin));
}
