#include "shapes/regions/project.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "nurbs/closest/closest.h"
#include "nurbs/closest/unrolled.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/sweeps/revolve.h"
#include "shapes/sweeps/skin.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;
using Spline = ZqOwned<zq_spline>;

/// Cubic, or a line between two points.
Spline through(const std::vector<Point>& cvs, int degree) {
    zq_spline* spline = zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, static_cast<int>(cvs.size()) - degree, 0,
                                     ZQ_FORM_OPEN, 1);
    for (size_t i = 0; i < cvs.size(); ++i) std::copy_n(cvs[i].data(), 3, spline->cv(static_cast<int>(i)));
    return Spline(spline);
}
Spline circle(const Point& centre, double radius, const Vector& normal) {
    return Spline(zq_bs_cir_CrN(centre.data(), radius, normal.data()));
}
ZqOwned<zq_surface> skin(const std::vector<Spline>& sections, bool isClosed = false, bool isLinear = false) {
    std::vector<const zq_spline*> row;
    for (const Spline& section : sections) row.push_back(section.get());
    return MO_skin_surface(row, {.isLinear = isLinear, .isClosed = isClosed});
}

Spline bow(double x) {
    return through({{x, 0, 0}, {x + 0.3, 1, 0.7}, {x - 0.4, 2, -0.3}, {x, 4, 0.1}}, 3);
}

/// Wherever the nearest place of the surface is the foot of a perpendicular, a part shows it.
void expectWhole(const char* name, const zq_surface& surface, const zq_spline& curve) {
    constexpr double kTolerance = 0.01;
    constexpr int kPlaces = 200;
    const UvCurves parts = MO_project_normal(curve, surface, kTolerance);
    const nurbs::Unrolled unrolled(surface);
    int feet = 0;
    for (int i = 0; i < kPlaces; ++i) {
        const double t = std::lerp(curve.start(), curve.end(), (i + 0.37) / kPlaces);
        double point[4], uv[4], place[4], normal[4];
        zq_eval1_0(t, &curve, point);
        ASSERT_TRUE(zq_cls_pt_srf(&surface, point, uv));
        zq_eval2_0normal(uv[0], uv[1], &surface, place, normal);
        const double nearest = distance(Point(point), Point(place));
        if (std::abs(dot(Point(point) - Point(place), Vector(normal))) < (1 - 1e-7) * nearest) continue;
        ++feet;
        const auto part = std::ranges::find_if(
            parts, [=](const auto& each) { return t >= each.spline->start() && t <= each.spline->end(); });
        ASSERT_NE(part, parts.end()) << name << " at " << t;
        zq_eval1_0(t, part->spline.get(), uv);
        unrolled.at(uv, 0, place);
        EXPECT_LT(distance(Point(point), Point(place)), nearest + kTolerance) << name << " at " << t;
    }
    EXPECT_GT(feet, kPlaces / 10) << name;
}

TEST(ProjectNormal, LeavesNothingOutOnSurfacesThatFold) {
    std::vector<Spline> creased;
    creased.push_back(through({{-2.022, 0.561, 1.628}, {2.149, -1.376, 4.123}}, 1));
    creased.push_back(through({{2.536, 1.611, 5.07}, {4.161, 1.409, 4.519}}, 1));
    creased.push_back(through({{0.262, 0.883, 4.043},
                               {2.045, 1.485, 4.74},
                               {3.47, 2.248, 4.104},
                               {3.508, 1.183, 4.028},
                               {5.294, 2.089, 5.266}},
                              1));
    expectWhole("the foot comes to a crease", *skin(creased, true),
                *circle({-0.763, -3.65, 3.872}, 2.372, {-0.193, 0.204, 1}));

    std::vector<Spline> bent;
    bent.push_back(through({{-2.394, -2.326, 4.009}, {-0.686, -0.871, 1.195}}, 1));
    bent.push_back(through(
        {{1.893, -0.129, 3.862}, {2.771, 0.939, 4.45}, {5.317, 0.376, 4.161}, {7.2, -0.118, 4.003}}, 3));
    bent.push_back(through(
        {{-1.61, 1.888, 3.173}, {-0.888, 1.034, 3.213}, {2.334, 1.406, 4.267}, {3.577, 0.845, 4.087}}, 3));
    expectWhole("the foot runs infinitely fast next to an edge", *skin(bent),
                *through({{3.074, -2.974, 5.966}, {7.075, -4.88, 8.94}}, 1));

    const auto crossed = MO_revolve_surface(*circle({0.08, 1.872, -1.506}, 1.023, {0.116, -0.235, 1}),
                                            {{5.384, 0, 0}, {-0.72, 0, 1}}, {.to = 2.278}, 0.001);
    expectWhole("the foot leaps where the surface runs through itself", *crossed,
                *through({{-0.826, -0.445, -2.969}, {2.232, -2.339, -0.765}}, 1));
}

TEST(ProjectNormal, StaysOnOneOfTwoSheetsInTheSamePlace) {
    std::vector<Spline> thereAndBack;
    for (const double x : {0, 4, 0}) thereAndBack.push_back(bow(x));
    const auto folded = skin(thereAndBack, false, true);
    EXPECT_EQ(MO_project_normal(*through({{1, 1, 3}, {3, 3, 2}}, 1), *folded, 0.01).size(), 1U);
}

}  // namespace
