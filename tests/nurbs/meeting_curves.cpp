/*
 * Runs the searches for where two curves meet, and where one meets itself, on curves whose answer
 * is known from a formula or a brute-force count. Small builders make splines, curveOf wraps them
 * as curves, and a header takes the curves and a tolerance. The search fills the header's hits,
 * each a single place or an overlap with a range. The header only borrows its curves, so they have
 * to outlive it. expectOnBoth evaluates the hits again on both curves, so a right count with wrong
 * parameters still fails.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>
#include <sstream>

#include "meeting_fixtures.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/transform.h"

namespace {

// The curve takes the spline over and frees it from then on, which is why s comes in by value and
// is released here.
Curve curveOf(Spline s) {
    return Curve(zq_crv_bs(s.release()));
}

/// One Bezier piece through these points, in the plane.
Spline makeBezier(std::vector<std::array<double, 2>> points) {
    // One less than the number of points, so that a single span uses them all: four points give a
    // cubic.
    const int degree = static_cast<int>(points.size()) - 1;
    Spline s(zq_bld_bs_kn(2, nullptr, nullptr, 0, degree, 1, 0, ZQ_FORM_OPEN, 1));
    for (int i = 0; i <= degree; ++i) std::copy_n(points[i].data(), 2, s->cv(i));
    return s;
}

/// A line that runs from x = 0 to 1 while its parameter, far from zero, hardly moves.
Spline makeLeap() {
    Spline s(zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 3, 0, ZQ_FORM_OPEN, 1));
    // Near 400 doubles lie about 5.7e-14 apart, so the middle span of 1e-9 holds only some 17,600
    // of them. From one to the next x moves by about 5.7e-5, more than the tolerance of 1e-5 this
    // line is searched with.
    s->knots = {400, 400.5, 400.5 + 1e-9, 401};
    // With degree 1 point i sits at knot i: x is 0 at 400.5 and already 1 at 400.5 + 1e-9.
    for (int i = 0; i < 4; ++i) s->cv(i)[0] = i - 1, s->cv(i)[1] = 0;
    return s;
}

Spline moved(Spline s, double x, double y, double z = 0) {
    const double by[3] = {x, y, z};
    zq_translate(s.get(), by);
    return s;
}

/// What a failed count shows.
std::string listed(const zq_ccxh& header) {
    std::ostringstream out;
    for (const zq_ccxd& h : header.hits)
        out << "\n  " << h.t1 << " | " << h.t2 << (h.overlap ? " overlap to " : " place ") << h.end1 << " | "
            << h.end2 << " at " << h.point[0] << " " << h.point[1] << " off " << h.distance;
    return out.str();
}

// Tests each hit at its start and at its end, so the end fields must be filled for a single place
// too, not just for an overlap.
void expectOnBoth(const zq_ccxh& header) {
    for (const zq_ccxd& hit : header.hits)
        for (const bool end : {false, true}) {
            // Zeroed, because a curve in the plane sets two coordinates and the third must still
            // compare equal.
            double p[3] = {}, q[3] = {};
            zq_eval1_0(end ? hit.end1 : hit.t1, header.curve1, p);
            zq_eval1_0(end ? hit.end2 : hit.t2, header.curve2, q);
            // The larger bound counts. At a distance of 3e4 from the origin the relative one
            // allows 3e-6, where the tolerance may be 1e-7.
            EXPECT_LE(zq_v_dist(p, q, 3), std::max(header.tolerance * 1.000001, 1e-10 * zq_v_len(p, 3)));
            EXPECT_LE(zq_v_dist(end ? hit.endPoint : hit.point, p, 3),
                      std::max(header.tolerance, 1e-10 * zq_v_len(p, 3)));
        }
}

struct Pair {
    const char* name;
    // Builders instead of finished splines, because curveOf uses its spline up and each pair is
    // searched in both orders.
    std::function<Spline()> a, b;
    int places, overlaps;
    double tolerance = 1e-7;
};

TEST(CurvesMeet, EveryPlaceOnce) {
    // Moved by (1.2, 1.6), a distance of 2, this circle touches the unmoved one in one point;
    // moved by (0.7, 0.1) it crosses it twice.
    const auto circle = [] { return makeCircle(1, 2); };
    const auto axis = [] { return makeLine({-2, 0}, {2, 0}, 2); };
    const Pair pairs[] = {
        {"crossing lines", axis,
         [] {
             return makeLine({0.3, -1}, {0.5, 1}, 2);
         },
         1, 0},
        {"lines that end on each other", axis,
         [] {
             return makeLine({2, 0}, {3, 5}, 2);
         },
         1, 0},
        {"a line through where a curve all but stops",
         [] {
             // At t = 0.5 the speed along y is 0 and along x only 3 (0.2515 - 0.506 + 0.2515) =
             // -0.009: the curve creeps backwards through (0.5, 0.75).
             return makeBezier({{0, 0}, {1.006, 1}, {-0.006, 1}, {1, 0}});
         },
         [] {
             // At y = 0.75 this line has x = 0.50015, so it passes right by the slow part, where
             // it must still find three separate places.
             return makeLine({0.482, 0.5}, {0.5183, 1}, 2);
         },
         3, 0, 1e-4},
        {"parallel lines", axis,
         [] {
             return makeLine({-2, 1e-5}, {2, 1e-5}, 2);
         },
         0, 0},
        {"lines on each other", axis,
         [] {
             // Shares x from 1 to 2 with the axis and runs the other way, which must still give
             // one overlap.
             return makeLine({5, 0}, {1, 0}, 2);
         },
         0, 1},
        {"lines end to end", axis,
         [] {
             // Only the point (2, 0) is shared, so this is a place and not an overlap without
             // length.
             return makeLine({2, 0}, {5, 0}, 2);
         },
         1, 0},
        {"nearly parallel lines", axis,
         [] {
             // The gap is 5e-5 x, which stays within 1e-7 for |x| up to 0.002. That whole stretch
             // still counts as one place.
             return makeLine({-2, -1e-4}, {2, 1e-4}, 2);
         },
         1, 0},
        {"line through a circle, at its joint", axis, circle, 2, 0},
        {"line along a circle's side",
         [] {
             return makeLine({-2, 1}, {2, 1}, 2);
         },
         circle, 1, 0},
        {"line along the joint of a circle of 30 m",
         [] {
             // Touches at (3e4, 0), where the circle both starts and ends. Parameters 0 and 4 name
             // the same point and must not give two places.
             return makeLine({3e4, -9e4}, {3e4, 1e5}, 2);
         },
         [] { return makeCircle(3e4, 2); }, 1, 0},
        {"line past a circle",
         [] {
             return makeLine({-2, 1.00001}, {2, 1.00001}, 2);
         },
         circle, 0, 0},
        {"circles that cross", circle, [&] { return moved(circle(), 0.7, 0.1); }, 2, 0},
        {"circles that touch", circle, [&] { return moved(circle(), 1.2, 1.6); }, 1, 0},
        {"a circle on itself", circle, circle, 0, 1},
        {"cubics with nine crossings",
         [] {
             // The x of the points are evenly spread, so x = 2t - 1 and y = 4x^3 - 3x.
             return makeBezier({{-1, -1}, {-1. / 3, 5}, {1. / 3, -5}, {1, 1}});
         },
         [] {
             // The same cubic with x and y exchanged. Of the nine crossings two are the shared
             // ends, (-1, -1) and (1, 1).
             return makeBezier({{-1, -1}, {5, -1. / 3}, {-5, 1. / 3}, {1, 1}});
         },
         9, 0},
        {"touch of third order",
         [] {
             // This is y = x^3, which stays within 1e-6 of the axis for |x| up to 0.01 and yet
             // meets it in one place.
             return makeBezier({{-1, -1}, {-1. / 3, 1}, {1. / 3, -1}, {1, 1}});
         },
         axis, 1, 0, 1e-6},
        {"arc that leaves its line smoothly",
         [] {
             // Here x = 4t and y = t^4, so the curve is within 1e-7 of the axis up to about x =
             // 0.07. That is still a place and not an overlap.
             return makeBezier({{0, 0}, {1, 0}, {2, 0}, {3, 0}, {4, 1}});
         },
         axis, 1, 0},
    };
    for (const Pair& pair : pairs) {
        for (const bool swapped : {false, true}) {
            const Curve a = curveOf(swapped ? pair.b() : pair.a()),
                        b = curveOf(swapped ? pair.a() : pair.b());
            const auto header = zq_bld_ccxh_eps(a.get(), b.get(), pair.tolerance);
            ASSERT_EQ(zq_x_crv_crv_eps(header.get()), 0) << pair.name;
            int overlaps = 0;
            for (const zq_ccxd& hit : header->hits) overlaps += hit.overlap;
            // Hits hold both sorts together, so the single places are what remains after the
            // overlaps.
            EXPECT_EQ(header->hits.size() - overlaps, pair.places) << pair.name << listed(*header);
            EXPECT_EQ(overlaps, pair.overlaps) << pair.name << listed(*header);
            expectOnBoth(*header);
        }
    }
}

TEST(CurvesMeet, WhereParametersCantBeHalvedDownToTheTolerance) {
    // The parabola is y = (x - 0.5)^2 and touches the line inside its jump, at x = 0.5.
    const Curve leap = curveOf(makeLeap()),
                touching = curveOf(makeBezier({{0, 0.25}, {0.5, -0.25}, {1, 0.25}}));
    for (const bool swapped : {false, true}) {
        const auto header =
            zq_bld_ccxh_eps((swapped ? touching : leap).get(), (swapped ? leap : touching).get(), 1e-5);
        ASSERT_EQ(zq_x_crv_crv(header.get()), 0);
        // The number of places is left open, since the line's parameter can't be set finely
        // enough; there must be one at least, and it must hold.
        EXPECT_FALSE(header->hits.empty());
        expectOnBoth(*header);
    }
}

TEST(CurvesMeet, OverlapsTellTheirRange) {
    // They share x from 3 to 10. On a that is 0.3 to 1; b runs backwards from 13, so its range
    // goes from 1 down to 0.3.
    const Curve a = curveOf(makeLine({0, 0, 0}, {10, 0, 0})), b = curveOf(makeLine({13, 0, 0}, {3, 0, 0}));
    const auto header = zq_bld_ccxh(a.get(), b.get());
    ASSERT_EQ(zq_x_crv_crv(header.get()), 0);
    ASSERT_EQ(header->hits.size(), 1);
    const zq_ccxd& hit = header->hits[0];
    EXPECT_NEAR(hit.t1, 0.3, 1e-7);
    EXPECT_NEAR(hit.end1, 1, 1e-7);
    EXPECT_NEAR(hit.t2, 1, 1e-7);
    EXPECT_NEAR(hit.end2, 0.3, 1e-7);
}

TEST(CurvesMeet, InSpaceWithinTheTolerance) {
    const Curve a = curveOf(makeLine({0, 0, 0}, {10, 0, 0})),
                b = curveOf(makeLine({4, -5, 0.005}, {4, 5, 0.005}, 3));
    auto header = zq_bld_ccxh_eps(a.get(), b.get(), 0.01);
    ASSERT_EQ(zq_x_crv_crv_eps(header.get()), 0);
    ASSERT_EQ(header->hits.size(), 1);
    EXPECT_NEAR(header->hits[0].t1, 0.4, 1e-9);
    EXPECT_NEAR(header->hits[0].distance, 0.005, 1e-12);
    // The reported point lies half way between the two curves.
    EXPECT_NEAR(header->hits[0].point[2], 0.0025, 1e-12);
    header = zq_bld_ccxh_eps(a.get(), b.get(), 0.001);
    EXPECT_EQ(zq_x_crv_crv_eps(header.get()), 0);
    EXPECT_TRUE(header->hits.empty());
}

/// Both counted by looking: sign changes of one curve's distance from a polygon would miss what this search must not.
TEST(CurvesMeet, RandomSplinesAgainstShortChords) {
    for (const Kind& kind : allKinds()) {
        if (kind.dim != 2) continue;
        const Spline first = makeSpline(kind), second = makeSpline(kind, 6, 77);
        constexpr int kChords = 1500;
        std::vector<std::array<double, 2>> p(kChords + 1), q(kChords + 1);
        for (int i = 0; i <= kChords; ++i) {
            zq_eval_bs_0(first->start() + (first->end() - first->start()) * i / kChords, first.get(),
                         p[i].data());
            zq_eval_bs_0(second->start() + (second->end() - second->start()) * i / kChords, second.get(),
                         q[i].data());
        }
        // Tells on which side of the line from a to b the point c lies. Zero always falls to the
        // same side, so a vertex that two chords share is judged alike for both.
        const auto side = [](const auto& a, const auto& b, const auto& c) {
            return (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]) > 0;
        };
        // Two chords cross if each has its ends on different sides of the other.
        size_t crossings = 0;
        for (int i = 0; i < kChords; ++i)
            for (int j = 0; j < kChords; ++j)
                crossings += side(p[i], p[i + 1], q[j]) != side(p[i], p[i + 1], q[j + 1]) &&
                             side(q[j], q[j + 1], p[i]) != side(q[j], q[j + 1], p[i + 1]);
        // The splines are const and keep their own data, so the curves get copies.
        const Curve a(zq_crv_bs(zq_bs_copy(first.get()))), b(zq_crv_bs(zq_bs_copy(second.get())));
        const auto header = zq_bld_ccxh(a.get(), b.get());
        ASSERT_EQ(zq_x_crv_crv(header.get()), 0);
        EXPECT_EQ(header->hits.size(), crossings) << kind;
        expectOnBoth(*header);
    }
}

// Only crossings between different parameters count: neither the point where a closed curve ends
// at its start nor the corner between two spans is a place.
TEST(CurvesMeet, Themselves) {
    const struct {
        const char* name;
        std::function<Spline()> curve;
        int places;
    } cases[] = {
        {"a loop in one span",
         [] {
             // Here x - 0.5 = 2s^3 - 1.5s with s = 2t - 1, which vanishes at s = ±0.866. The loop
             // closes at (0.5, 0.375), for t near 0.067 and 0.933.
             return makeBezier({{0, 0}, {3, 2}, {-2, 2}, {1, 0}});
         },
         1},
        {"an arch",
         [] {
             return makeBezier({{0, 0}, {0, 2}, {1, 2}, {1, 0}});
         },
         0},
        {"a closed circle", [] { return makeCircle(1, 2); }, 0},
        {"a figure of eight",
         [] {
             Spline s = makeSpline({3, 2, false, Kind::Periodic}, 8);
             for (int i = 0; i < s->knotCount(); ++i) s->knots[i] = i - 2;
             for (int i = 0; i < s->cvCount(); ++i) {
                 // Points from the ninth on repeat the first ones, as the angle has gone round
                 // once, which a periodic spline needs. With the 0.3 no control point falls on the
                 // crossing at the origin.
                 const double angle = 2 * M_PI * (i + 0.3) / 8;
                 s->cv(i)[0] = std::sin(angle), s->cv(i)[1] = std::sin(2 * angle);
             }
             return s;
         },
         1},
        {"a sharp corner",
         [] {
             Spline s(zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 2, 0, ZQ_FORM_OPEN, 1));
             const double points[6] = {0, 0, 1, 0, 0, 0.2};
             std::copy_n(points, 6, s->cvs.data());
             return s;
         },
         0},
    };
    for (const auto& c : cases) {
        const Curve curve = curveOf(c.curve());
        const auto header = zq_bld_ccxh(curve.get(), curve.get());
        ASSERT_EQ(zq_x_crv_self(header.get()), 0) << c.name;
        ASSERT_EQ(header->hits.size(), c.places) << c.name << listed(*header);
        // Each place is told once, with the earlier parameter first.
        for (const zq_ccxd& hit : header->hits) EXPECT_LT(hit.t1, hit.t2);
        expectOnBoth(*header);
    }
}

TEST(CurvesMeet, BadInputIsAnError) {
    const Curve line = curveOf(makeLine({0, 0}, {1, 0}, 2)),
                inSpace = curveOf(makeLine({0, 0, 0}, {1, 0, 0}, 3));
    Curve broken = curveOf(makeLine({0, 0}, {1, 0}, 2));
    broken->first->cvs[1] = NAN;
    Curve empty(zq_bld_crv(2)), endless = curveOf(makeLine({0, 0}, {1, 0}, 2));
    // Finite, but its square overflows, so a check for NAN and infinity in the points alone
    // wouldn't catch it.
    endless->first->cvs[1] = 1e300;
    const zq_curve* unusable[] = {nullptr, inSpace.get(), broken.get(), empty.get(), endless.get()};
    // The temporary header lives until the whole expression is done, so its pointer stays valid
    // during the search.
    for (const zq_curve* other : unusable) EXPECT_EQ(zq_x_crv_crv(zq_bld_ccxh(line.get(), other).get()), -1);
    EXPECT_EQ(zq_x_crv_crv(zq_bld_ccxh_eps(line.get(), line.get(), NAN).get()), -1);
    EXPECT_EQ(zq_x_crv_crv(nullptr), -1);
    EXPECT_EQ(zq_x_crv_self(zq_bld_ccxh(broken.get(), nullptr).get()), -1);
    EXPECT_EQ(zq_x_crv_self(zq_bld_ccxh(endless.get(), nullptr).get()), -1);
}

}  // namespace
