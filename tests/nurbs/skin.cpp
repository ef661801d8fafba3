#include "nurbs/fitting/skin.h"

#include "nurbs/curves/conics.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/transform.h"
#include "surface_fixtures.h"

namespace {

/// Rings that get wider, or narrow again.
std::vector<Spline> sections(int count, bool rational, double (*widthAt)(double)) {
    std::vector<Spline> result;
    const Spline pattern = makeSpline({3, 3, rational, Kind::Clamped});
    for (int i = 0; i < count; ++i) {
        const double t = i / (count - 1.0);
        Spline s(zq_bs_copy(pattern.get()));
        for (int k = 0; k < s->cvCount(); ++k) {
            double* cv = s->cv(k);
            const double weight = rational ? cv[3] : 1;
            for (int c : {0, 1}) cv[c] *= widthAt(t);
            cv[2] = weight * 20 * t;
        }
        result.push_back(std::move(s));
    }
    return result;
}

std::vector<const zq_spline*> pointers(const std::vector<Spline>& splines) {
    std::vector<const zq_spline*> result;
    for (const Spline& s : splines) result.push_back(s.get());
    return result;
}

/// How far a section lies from the surface's line at v.
double offAt(const zq_surface& surface, double v, const zq_spline& section) {
    const Spline line(zq_bs_srf_v(v, &surface));
    return deviation(section, *line);
}

}  // namespace

TEST(Skin, PassesEverySection) {
    for (const bool rational : {false, true}) {
        const auto splines = sections(6, rational, [](double t) { return 1 + std::sin(5 * t); });
        const auto given = pointers(splines);
        const Surface linear(zq_srf_lin_cmp_bs(given)), cubic(zq_srf_cub_cmp_bs(given)),
            even(zq_srf_cub_cmp_bs(given, false, true)), closed(zq_srf_cub_cmp_bs(given, true));
        for (const zq_surface* s : {linear.get(), cubic.get(), even.get(), closed.get()}) {
            ASSERT_TRUE(s);
            EXPECT_EQ(s->v.end(), 1);
            for (size_t i = 0; i < splines.size(); ++i)
                EXPECT_LT(offAt(*s, s->v.knots[s->v.degree - 1 + i], *splines[i]), 1e-11) << i;
        }
        EXPECT_EQ(closed->v.form, ZQ_FORM_PERIODIC);
        EXPECT_TRUE(zq_q_srf_v_per(closed.get()));
    }
}

TEST(Skin, TurnsWithItsSections) {
    const double widths[] = {5, 25, 17, 21, 17}, up[] = {0, 0, 1}, centre[] = {0, 0, 0}, axis[] = {1, 2, 0.5};
    std::vector<Spline> upright, turned;
    for (int i = 0; i < 5; ++i) {
        const double middle[] = {0, 0, 15. * i};
        upright.emplace_back(zq_bs_cir_CrN(middle, widths[i], up));
        zq_rotate(turned.emplace_back(zq_bs_copy(upright.back().get())).get(), centre, axis, 1);
    }
    const Surface first(zq_srf_cub_cmp_bs(pointers(upright))), second(zq_srf_cub_cmp_bs(pointers(turned)));
    ASSERT_TRUE(first && second);
    zq_rotate(first.get(), centre, axis, 1);
    for (size_t i = 0; i < first->cvs.size(); ++i) ASSERT_NEAR(first->cvs[i], second->cvs[i], 1e-10) << i;
}

TEST(Skin, LeastSquaresTakeFewerSpans) {
    const auto splines = sections(40, true, [](double t) { return 1 + std::sin(5 * t); });
    const auto given = pointers(splines);
    const Surface s(zq_srf_cub_cmp_bs_lsq(given, 0.01));
    ASSERT_TRUE(s);
    EXPECT_LE(s->v.spans, 10);
    EXPECT_LT(offAt(*s, 0, *splines.front()) + offAt(*s, 1, *splines.back()), 1e-11);
}

TEST(Skin, SectionsHaveToFit) {
    const auto splines = sections(3, false, [](double) { return 1.0; });
    auto given = pointers(splines);
    EXPECT_EQ(zq_srf_cub_cmp_bs({given.data(), 1}), nullptr);
    given[2] = given[1];
    EXPECT_EQ(zq_srf_cub_cmp_bs(given), nullptr);
    const Spline again(zq_bs_copy(given[0]));
    again->cvs[0] += 1e-14;  // the same place, but for rounding
    given[2] = again.get();
    EXPECT_EQ(zq_srf_cub_cmp_bs(given, true), nullptr);
    const Spline other = makeSpline({2, 3, false, Kind::Clamped});
    given[2] = other.get();
    EXPECT_EQ(zq_srf_cub_cmp_bs(given), nullptr);
    given[2] = nullptr;
    EXPECT_EQ(zq_srf_lin_cmp_bs(given), nullptr);
}
