#include "shapes/regions/parameter_places.h"

#include <numbers>

#include "../nurbs/surface_fixtures.h"
#include "nurbs/curves/conics.h"
#include "nurbs/surfaces/primitives.h"

TEST(ParameterPlaces, SeamsAndPolesAreOnePlace) {
    const double centre[] = {0, 0, 0};
    const Surface sphere(zq_srf_sph(centre, 5));
    const auto &u = sphere->u, &v = sphere->v;
    // A meridian close to the seam's end, and one in the middle
    const auto meridian = [&](double share) {
        const double at = std::lerp(u.start(), u.end(), share), from[] = {at, v.start()},
                     to[] = {at, v.end()};
        return Spline(zq_bs_line_2pt(from, to, 2));
    };
    const double middle = (v.start() + v.end()) / 2;
    double onSeam[] = {u.start(), middle}, onPole[] = {u.start() + 0.1, v.end()},
           inside[] = {u.start() + 0.1, middle};
    const Spline last = meridian(1), half = meridian(0.5);
    EXPECT_NEAR(*MS_uv_closest_param(*sphere, last.get(), onSeam), (last->start() + last->end()) / 2, 1e-9);
    EXPECT_EQ(onSeam[0], u.end());
    EXPECT_NEAR(*MS_uv_closest_param(*sphere, half.get(), onPole), half->end(), 1e-9);
    EXPECT_NEAR(onPole[0], (u.start() + u.end()) / 2, 1e-9);
    EXPECT_TRUE(MS_uv_closest_param(*sphere, last.get(), inside));
    EXPECT_EQ(inside[0], u.start() + 0.1) << "no twin";
    EXPECT_FALSE(MS_uv_closest_param(*sphere, static_cast<const zq_spline*>(nullptr), inside));
}

TEST(ParameterPlaces, DerivativesAlongTwoDirections) {
    const Surface s = makeSurface({3, 3, false, Kind::Clamped}, {4, 3, false, Kind::Clamped});
    const double at[] = {(s->u.start() + s->u.end()) / 2 + 0.1, (s->v.start() + s->v.end()) / 2 + 0.1};
    double p[3], u[3], v[3], uu[3], uv[3], vv[3], second[3];
    zq_eval2_2(at[0], at[1], s.get(), p, u, v, uu, uv, vv);
    // Along the parabola at + t d + t^2 bend / 2
    const double d[] = {0.6, -0.8}, bend[] = {0.3, 0.5}, h = 1e-4;
    MS_surface_mixed_deriv2(second, d, d, bend, {u, v, uu, uv, vv});
    double sides[2][3];
    for (const int side : {0, 1}) {
        const double t = side ? h : -h;
        zq_eval_srf_0(at[0] + t * d[0] + t * t * bend[0] / 2, at[1] + t * d[1] + t * t * bend[1] / 2, s.get(),
                      sides[side]);
    }
    for (int c = 0; c < 3; ++c)
        EXPECT_NEAR(second[c], (sides[0][c] + sides[1][c] - 2 * p[c]) / (h * h), 1e-2);
}
