#include "shapes/drawn/polylines.h"

#include "../nurbs/fixtures.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "shapes/curves/samples.h"

TEST(Polylines, HaveFewCornersNearTheCurve) {
    const double from[] = {10, 0, 0}, through[] = {7.0710678118654755, 7.0710678118654755, 0},
                 to[] = {0, 10, 0};
    const Spline arc(zq_bs_carc_3pt(from, through, to)), line(zq_bs_line_2pt(from, to));
    const Spline polyline(MC_polyline_approx(arc.get()));
    EXPECT_TRUE(polyline->spans >= 8 && polyline->spans <= 11) << polyline->spans;
    EXPECT_LT(MO_crv_deviation(arc.get(), polyline.get(), 99), 0.1415);
    EXPECT_EQ(polyline->end(), arc->end());
    EXPECT_EQ(MC_polyline_approx(line.get()), nullptr);
    zq_set_deg_bs(line.get(), 3);
    EXPECT_EQ(Spline(MC_polyline_approx(line.get()))->spans, 1);

    // A hundred thousand corners on a line, and a turn back at its end
    const Spline long1(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 100000, 0, ZQ_FORM_OPEN, 1));
    for (int i = 0; i < long1->cvCount(); ++i) long1->cv(i)[0] = std::min(i, 199000 - i);
    MC_simplify_polyline(long1.get(), {.distance = 1e-3});
    EXPECT_EQ(long1->spans, 2);
    EXPECT_EQ(long1->cv(1)[0], 99500);
}

TEST(Polylines, FollowAnSAllAlong) {
    const double knots[] = {0, 1}, points[] = {0, 0, 0, 300, 500, 0, 600, -500, 0, 900, 0, 0};
    const Spline curve(zq_bs_data(3, 3, 1, 0, knots, points));
    constexpr double kTolerance = 0.01;
    const Spline polyline(MC_polyline_within(curve.get(), kTolerance));
    EXPECT_LE(MO_crv_deviation(curve.get(), polyline.get(), 5000), kTolerance);
}

TEST(Polylines, OnSurfacesKeepWhatEitherSideNeeds) {
    const double from[3] = {}, to[3] = {0, 0, 10};
    const ZqOwned<zq_surface> cylinder(zq_srf_cyl(from, to, 2));
    const Spline uv(zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 1000, 0, ZQ_FORM_OPEN, 1));
    for (int i = 0; i <= 1000; ++i)
        uv->cv(i)[0] = std::lerp(cylinder->u.start(), cylinder->u.end(), i / 1000.0),
        uv->cv(i)[1] = cylinder->v.start();
    MC_simplify_uv_polyline_to_3d(uv.get(), cylinder.get(), {10, 0.01}, {20, 0.02});
    EXPECT_TRUE(uv->spans > 17 && uv->spans < 30) << uv->spans;  // straight in the plane, round in space
    for (int i = 0; i < uv->cvCount(); ++i) EXPECT_NEAR(std::hypot(uv->cv(i)[0], uv->cv(i)[1]), 2, 1e-9);
}

TEST(Polylines, CubicsFollowTheirCorners) {
    const Spline s = makeSpline({1, 3, false, Kind::Clamped}, 9);
    std::copy_n(s->cv(3), 3, s->cv(4));
    const Spline cubic(MC_cubic_through_polyline(s.get(), 1e-3));
    const zq_cpl corners = MC_cpl_sample_bs(s.get(), 0);
    for (int i = 0; i < corners.count(); ++i) {
        double t, P[3];
        zq_cls_pt_bs(cubic.get(), corners.point(i), &t);
        zq_eval_bs_0(t, cubic.get(), P);
        EXPECT_LT(zq_v_dist(P, corners.point(i), 3), 1e-3 + 1e-9);
    }
}

TEST(CircularArcs, AreKnownByTheirCurvature) {
    const double from[] = {10, 0, 0}, through[] = {0, 10, 0}, to[] = {-10, 0, 0};
    const Spline arc(zq_bs_carc_3pt(from, through, to)), helix(zq_bs_helix(5, 0, 6, 1e-3));
    double radius, centre[3];
    EXPECT_TRUE(MC_is_circular_arc(arc.get(), &radius, centre, 1e-9));
    EXPECT_NEAR(radius, 10, 1e-10);
    EXPECT_FALSE(MC_is_circular_arc(helix.get(), &radius, centre, 1e-2));
}

TEST(PowerBasis, ChangesItsRangeAndBack) {
    const Spline s(zq_bld_bs(1, nullptr, nullptr, 101, 3, 1, 0, ZQ_FORM_OPEN));
    const std::vector<double> coefficients{1, -2, 0.5, 3};
    s->cvs = coefficients;
    MC_power_basis_to_unit(s.get(), 2, 5);  // p(2 + 3 s)
    const auto value = [&](const std::vector<double>& c, double t) {
        return ((c[3] * t + c[2]) * t + c[1]) * t + c[0];
    };
    for (const double share : {0.0, 0.4, 1.0})
        EXPECT_NEAR(value(s->cvs, share), value(coefficients, 2 + 3 * share), 1e-9);
    MC_power_basis_to_range(s.get(), 2, 5);
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(s->cvs[i], coefficients[i], 1e-9);
}
