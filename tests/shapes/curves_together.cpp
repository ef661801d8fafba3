#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <numbers>
#include <random>

#include "base/linear/points.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/transform.h"
#include "shapes/curves/nearest_pair.h"
#include "shapes/curves/samples.h"
#include "shapes/drawn/two_drawings.h"
#include "shapes/rebuild/common_knots.h"

using qxLinear::Point, qxLinear::Vector;
using Spline = ZqOwned<zq_spline>;

namespace {

Spline curve(const std::function<Point(double)>& at, bool periodic = false) {
    nurbs::FittedFunction f;
    f.value = [&](double t, double* out) {
        std::copy_n(at(t).data(), 3, out);
        return true;
    };
    f.periodic = periodic;
    return Spline(nurbs::asSpline(std::move(*nurbs::fitFunction(f, 1e-7)), periodic));
}
Spline polyline(const std::vector<Point>& points) {
    Spline made(
        zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, static_cast<int>(points.size()) - 1, 0, ZQ_FORM_OPEN, 1));
    for (size_t i = 0; i < points.size(); ++i)
        std::copy_n(points[i].data(), 3, made->cv(static_cast<int>(i)));
    return made;
}
void put(zq_spline& spline, double size, double away) {
    const double factors[] = {size, size, size}, way[] = {away, -away, away};
    zq_tr_bs_scl(&spline, factors), zq_tr_bs_trn(&spline, way);
}
Point at(const zq_spline& spline, double share) {
    double point[4] = {};
    zq_eval_bs_0(std::lerp(spline.start(), spline.end(), share), &spline, point);
    return Point(point);
}

}  // namespace

TEST(CurvesTogether, FewCommonKnotsForMany) {
    std::vector<Spline> curves;
    std::vector<const zq_spline*> all;
    for (int i = 0; i < 12; ++i)
        all.push_back(curves
                          .emplace_back(curve([i](double t) {
                              const double bent = t + 0.02 * i * t * (1 - t);
                              return Point(100 * bent, 10 * i, 8 * std::sin(3 * bent + 0.1 * i));
                          }))
                          .get());
    const CurvesOnKnots made = MC_on_common_knots(all, {.tolerance = 1e-3});
    ASSERT_EQ(made.curves.size(), all.size());
    EXPECT_LE(made.deviation, 1.05e-3);
    EXPECT_LE(made.curves[0]->spans, 10);
    for (size_t i = 0; i < all.size(); ++i) {
        EXPECT_EQ(made.curves[i]->knots, made.curves[0]->knots);
        EXPECT_LE(MC_apart_at_most(made.curves[i].get(), all[i]), 1.05e-3);
        EXPECT_LT(distance(at(*made.curves[i], 0), at(*all[i], 0)), 1e-12);
        EXPECT_LT(distance(at(*made.curves[i], 1), at(*all[i], 1)), 1e-12);
    }
    // So many even spans; and a knot where one is asked for.
    const CurvesOnKnots even = MC_on_common_knots(all, {.degree = 5, .spans = 3});
    ASSERT_FALSE(even.curves.empty());
    EXPECT_EQ(even.curves[0]->spans, 3);
    const CurvesOnKnots held = MC_on_common_knots(all, {.spans = 4, .at = {0.3}});
    ASSERT_FALSE(held.curves.empty());
    EXPECT_EQ(held.curves[0]->spans, 4);
    EXPECT_TRUE(std::ranges::count(held.curves[0]->knots, 0.3));
    EXPECT_TRUE(MC_on_common_knots(all, {.tolerance = 1e-9, .mostSpans = 3}).lacksSpans);
}

/// Drawn with a few control points, they are passed at any speed. The same ones drawn closely come near with as few.
TEST(CurvesTogether, CurvesOfFewSpansStayAsTheyWereDrawn) {
    const double bends[][12] = {{0, 0, 0, 0, 0, 20, 0, 20, 30, 0, 40, 30},
                                {0, 0, 0, 0, 13, 20, 0, 27, 20, 0, 40, 0}},
                 ends[] = {0, 1};
    for (const auto& points : bends) {
        const Spline drawn(zq_bs_data(3, 3, 1, 0, ends, points)),
            closely = curve([&](double t) { return Point(at(*drawn, t)); });
        for (const int degree : {3, 5})
            for (const int spans : {1, 2, 3}) {
                const zq_spline *const one[] = {drawn.get()}, *const other[] = {closely.get()};
                const CommonKnots how{.degree = degree, .spans = spans};
                EXPECT_LT(MC_on_common_knots(one, how).deviation, 1e-9) << degree << " " << spans;
                EXPECT_LT(MC_on_common_knots(other, how).deviation, 0.1) << degree << " " << spans;
            }
    }
}

TEST(CurvesTogether, RingsOfFewSpansHaveNoCornerAtTheirSeam) {
    const double centre[] = {0, 0, 0}, a[] = {30, 0, 0}, b[] = {0, 18, 0};
    const Spline ellipse(zq_bs_ell(centre, a, b, 0, 2 * M_PI)),
        oval = curve([](double t) {
            const double turn = 2 * M_PI * t;
            return Point(30 * std::cos(turn) + 2 * std::cos(2 * turn), 24 * std::sin(turn), 0);
        });
    const std::pair<const zq_spline*, double> rings[] = {{ellipse.get(), 1e-3}, {oval.get(), 0.2}};
    for (const auto& [ring, most] : rings) {
        const zq_spline* const one[] = {ring};
        const CurvesOnKnots made = MC_on_common_knots(one, {.degree = 5, .spans = 8});
        ASSERT_FALSE(made.curves.empty());
        EXPECT_LT(made.deviation, most);
        double P[3], leaving[3], arriving[3];
        zq_eval_bs_1(0, made.curves[0].get(), P, leaving), zq_evalb1_1(1, made.curves[0].get(), P, arriving);
        EXPECT_LT(distance(Point(leaving), Point(arriving)), 1e-6 * distance(Point(leaving), Point()));
    }
}

TEST(CurvesTogether, ACurveThatIsKeptGivesItsKnots) {
    const Spline kept = curve([](double t) { return Point(100 * t * t + 20 * t, 0, 9 * std::sin(4 * t)); }),
                 other = curve([](double t) { return Point(110 * t, 40, 12 * std::cos(3 * t)); });
    const CurvesOnKnots made = MC_make_alike(*kept, true, *other, false, {.tolerance = 1e-3});
    ASSERT_EQ(made.curves.size(), 2U);
    EXPECT_EQ(made.curves[0]->knots, made.curves[1]->knots);
    EXPECT_LT(MC_apart_at_most(made.curves[0].get(), kept.get()), 1e-9);
    EXPECT_LE(MC_apart_at_most(made.curves[1].get(), other.get()), 1.05e-3);
    // The other way round, and both.
    const CurvesOnKnots turned = MC_make_alike(*other, false, *kept, true, {.tolerance = 1e-3});
    ASSERT_EQ(turned.curves.size(), 2U);
    EXPECT_LT(MC_apart_at_most(turned.curves[1].get(), kept.get()), 1e-9);
    const CurvesOnKnots both = MC_make_alike(*other, true, *kept, true, {});
    ASSERT_EQ(both.curves.size(), 2U);
    EXPECT_EQ(both.curves[0]->knots, both.curves[1]->knots);
    EXPECT_LT(MC_apart_at_most(both.curves[0].get(), other.get()), 1e-9);

    const Spline point = polyline({{1, 1, 1}, {1, 1, 1}});
    EXPECT_TRUE(MC_make_alike(*kept, true, *point, false, {}).curves.empty());
}

TEST(CurvesTogether, TheNearestPairIsNoFartherThanAnyOther) {
    for (const auto& [size, away] : {std::pair{1.0, 0.0}, {1e-3, 0.0}, {1000.0, 0.0}, {10.0, 1e7}})
        for (int seed = 0; seed < 12; ++seed) {
            const Spline a = curve(
                [&](double t) { return Point(10 * t, std::sin(9 * t + seed), std::cos(5 * t * seed)); });
            const Spline b = curve([&](double t) {
                return Point(10 * t * t, 2.5 + std::cos(7 * t + seed), std::sin(4 * t - seed));
            });
            put(*a, size, away), put(*b, size, away);
            const NearestPair pair = MC_nearest_pair(*a, *b);
            double dense = HUGE_VAL;
            const nurbs::CurveSearch search(b.get());
            for (int i = 0; i <= 2000; ++i) {
                nurbs::CurvePoint nearest;
                if (search.closest(at(*a, i / 2000.).data(), nearest))
                    dense = std::min(dense, nearest.distance);
            }
            EXPECT_LE(pair.distance, dense + 1e-12 * size + 1e-15 * away * 10) << seed;
            EXPECT_GE(pair.distance, dense - 1e-3 * size) << seed;
            EXPECT_NEAR(distance(Point(pair.places[0]), Point(pair.places[1])), pair.distance, 1e-12 * size);
        }
    // Parallel all along, and a point.
    const Spline line = polyline({{0, 0, 0}, {10, 0, 0}}), beside = polyline({{2, 3, 0}, {12, 3, 0}}),
                 point = polyline({{5, 0, 4}, {5, 0, 4}});
    EXPECT_NEAR(MC_nearest_pair(*line, *beside).distance, 3, 1e-12);
    EXPECT_NEAR(MC_nearest_pair(*line, *point).distance, 4, 1e-12);
}

/// Polylines and curves that bend sharply: what is nearest may lie in a corner.
TEST(CurvesTogether, TheNearestPairMayLieInCorners) {
    std::mt19937 random(2);
    const auto below = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
    const auto drawn = [&] {
        const int degree = std::array{1, 1, 2, 3, 5}[below(5)], spans = 1 + below(4);
        Spline made(zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, spans, 0, ZQ_FORM_OPEN, 1));
        for (int i = 0; i < made->cvCount(); ++i)
            for (int c = 0; c < 3; ++c) made->cv(i)[c] = 5 * below(9) + (c == 0 ? i : 0);
        return made;
    };
    for (int trial = 0; trial < 300; ++trial) {
        const Spline a = drawn(), b = drawn();
        const nurbs::CurveSearch search(b.get());
        double dense = HUGE_VAL;
        for (int i = 0; i <= 300; ++i) {
            nurbs::CurvePoint nearest;
            const double t = std::lerp(a->start(), a->end(), i / 300.);
            if (search.closest(nurbs::pointAt(*a, t).data(), nearest))
                dense = std::min(dense, nearest.distance);
        }
        EXPECT_LE(MC_nearest_pair(*a, *b).distance, dense + 1e-9) << trial;
    }
}

TEST(CurvesTogether, APlaneIsCrossedNextToItsPoint) {
    const double centre[] = {0, 0, 0}, up[] = {0, 0, 1}, x[] = {1, 0, 0}, point[] = {0, 9, 0};
    const Spline ring(zq_bs_cir_CrN(centre, 10, up)), beside = polyline({{3, 0, 0}, {8, 1, 0}});
    const auto crossing = MC_nearest_crossing(*ring, point, x, 1e-6);
    ASSERT_TRUE(crossing);
    EXPECT_FALSE(crossing->isOnly);
    EXPECT_LT(distance(Point(crossing->place), Point(0, 10, 0)), 1e-6);
    EXPECT_FALSE(MC_nearest_crossing(*beside, point, x, 1e-6));
}

TEST(CurvesTogether, ACombinedCurveLooksLikeBothDrawings) {
    const auto arc = [](double t) { return Point(50 * t, 12 * std::sin(2 * t), 0); };
    const auto ring = [](double t) {
        const double angle = 2 * std::numbers::pi * t;
        return Point(25 + 20 * std::cos(angle), 20 * std::sin(angle), 0);
    };
    const auto rise = [](double t) { return Point(50 * t, 0, 8 * std::sin(2 * std::numbers::pi * t)); };
    struct Case {
        const char* name;
        Spline top, front;
        size_t curves;
    };
    std::vector<Case> cases;
    cases.push_back({"two arcs", curve(arc), curve(rise), 1});
    cases.push_back({"a ring", curve(ring, true), curve(rise), 1});
    cases.push_back({"lines", polyline({{0, 0, 0}, {10, 5, 0}}), polyline({{0, 0, 1}, {10, 0, 7}}), 1});
    cases.push_back({"steps", polyline({{0, 0, 0}, {20, -3, 0}, {20, 6, 0}, {50, 0, 0}}),
                     polyline({{0, 0, 0}, {20, 0, 0}, {20, 0, 9}, {50, 0, 9}}), 1});
    cases.push_back({"apart", curve(arc), polyline({{70, 0, 0}, {90, 0, 5}}), 0});
    for (const auto& [size, away] : {std::pair{1.0, 0.0}, {1e-3, 0.0}, {1000.0, 0.0}, {10.0, 1e7}})
        for (const Case& c : cases) {
            const Spline top(zq_bs_copy(c.top.get())), front(zq_bs_copy(c.front.get()));
            put(*top, size, away), put(*front, size, away);
            const double tolerance = 1e-3 * size;
            const std::vector<Spline> made = MC_combine_drawings(*top, 2, *front, 1, tolerance);
            ASSERT_EQ(made.size(), c.curves) << c.name << " " << size;
            const nurbs::CurveSearch drawings[] = {nurbs::CurveSearch(top.get()),
                                                   nurbs::CurveSearch(front.get())};
            for (const Spline& branch : made)
                for (int i = 0; i <= 100; ++i)
                    for (const int k : {0, 1}) {
                        Point seen = at(*branch, i / 100.);
                        seen[2 - k] = k ? -away : away;
                        nurbs::CurvePoint nearest;
                        drawings[k].closest(seen.data(), nearest);
                        EXPECT_LT(nearest.distance, 1.1 * tolerance) << c.name << " " << size << " " << k;
                    }
        }
}
