// Least distances and largest deviations, beside closed forms and dense samples.
#include "nurbs/distances/distances.h"

#include <gtest/gtest.h>

#include <numbers>

#include "face_fixtures.h"
#include "fixtures.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/distances/comb.h"
#include "nurbs/distances/gaps.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"

namespace {

using nurbs::Extreme;
using nurbs::largestDeviation;
using nurbs::leastDistance;
using nurbs::Measured;

// How near the searches have to come to the closed forms, in units of length.
constexpr double kPrecision = 1e-6;

// The distance between the two places found. Tests compare it with the distance reported, so that
// places and number cannot drift apart.
double apart(const Extreme& e) {
    return zq_v_dist(e.places[0], e.places[1], 3);
}

// ---- Closed forms

ZqOwned<zq_surface> sphere(double x, double r) {
    const double centre[] = {x, 0, 0};
    return ZqOwned<zq_surface>(zq_srf_sph(centre, r));
}
// The centre comes as an array by value so that callers can write it in braces; its data is needed
// for the length of the call alone.
ZqOwned<zq_spline> circle(std::array<double, 3> centre, double r) {
    const double normal[] = {0, 0, 1};
    return ZqOwned<zq_spline>(zq_bs_cir_CrN(centre.data(), r, normal));
}
ZqOwned<zq_spline> line(std::array<double, 3> from, std::array<double, 3> to) {
    return ZqOwned<zq_spline>(zq_bs_line_2pt(from.data(), to.data()));
}

TEST(LeastDistance, OfSpheresApartTouchingCrossingAndInside) {
    const auto still = sphere(0, 2);
    // The radii are 2 and 1. At 10 there remain 10 - 3 = 7, at 3 they touch, at 2 they cross. At
    // 0.4 the small one is inside with 2 - 1 - 0.4 = 0.6 to spare, and with a common centre 1 is
    // left all round.
    const std::pair<double, double> cases[] = {{10, 7}, {3, 0}, {2, 0}, {0.4, 0.6}, {0, 1}};
    for (const auto& [x, distance] : cases) {
        const auto other = sphere(x, 1);
        const auto found = leastDistance(Measured(still.get()), Measured(other.get()));
        ASSERT_TRUE(found);
        EXPECT_NEAR(found->distance, distance, kPrecision) << x;
        EXPECT_NEAR(apart(*found), found->distance, 1e-12);
        // For a least distance the bound is a lower one: the true distance may not be below it.
        EXPECT_LE(found->bound, distance + 1e-12);
    }
}

TEST(LeastDistance, OfLinesAndCircles) {
    struct Case {
        const char* name;
        ZqOwned<zq_spline> a, b;
        double distance;
    };
    // Some have one nearest pair: past the end it is (5, 0) and (8, 4), a 3-4-5 triangle. Parallel
    // lines, concentric circles and the line with itself have endlessly many pairs equally near,
    // and any of them will do, so just the distance is compared.
    Case cases[] = {
        {"skew", line({-5, 0, 0}, {5, 0, 0}), line({1, -5, 3}, {1, 7, 3}), 3},
        {"past the end", line({0, 0, 0}, {5, 0, 0}), line({8, 4, 0}, {20, 4, 0}), 5},
        {"parallel", line({0, 0, 0}, {5, 0, 0}), line({1, 2, 0}, {9, 2, 0}), 2},
        {"the same", line({0, 0, 0}, {5, 0, 0}), line({0, 0, 0}, {5, 0, 0}), 0},
        {"concentric", circle({0, 0, 0}, 1), circle({0, 0, 0}, 3), 2},
        {"above each other", circle({0, 0, 0}, 1), circle({0, 0, 4}, 1), 4},
        {"side by side", circle({0, 0, 0}, 1), circle({5, 0, 0}, 2), 2},
        {"a chord", circle({0, 0, 0}, 1), line({-9, 0.5, 0}, {9, 0.5, 0}), 0},
    };
    for (const Case& c : cases) {
        const auto found = leastDistance(Measured(c.a.get()), Measured(c.b.get()));
        ASSERT_TRUE(found) << c.name;
        EXPECT_NEAR(found->distance, c.distance, kPrecision) << c.name;
    }
}

TEST(LeastDistance, OfPolylinesIsFoundAtTheirCorners) {
    // Degree 1 with 50 spans: 51 controls that are themselves the corners, at heights 0 and 1 in
    // turn.
    ZqOwned<zq_spline> zigzag(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 50, 0, ZQ_FORM_OPEN, 1));
    for (int i = 0; i < zigzag->cvCount(); ++i) {
        const double p[] = {double(i), i % 2 ? 1.0 : 0.0, 0};
        std::copy_n(p, 3, zigzag->cv(i));
    }
    // Corner 31 now stands 0.5 above the other high ones and is the single nearest, 4 - 1.5 = 2.5
    // below the line.
    zigzag->cv(31)[1] = 1.5;
    const auto above = line({0, 4, 0}, {50, 4, 0});
    const auto found = leastDistance(Measured(zigzag.get()), Measured(above.get()));
    ASSERT_TRUE(found);
    EXPECT_NEAR(found->distance, 2.5, 1e-12);
    EXPECT_NEAR(found->places[0][0], 31, 1e-9);
}

TEST(LeastDistance, OfFacesHeedsTheirTrims) {
    // A hole over the hill: the rim is nearest.
    const Surface ground = makePlane(), hill = makeSheet(9, 10, [](double, double) { return 3.0; });
    // The sheet of 9 controls has parameters from 0 to 6. The first loop follows its whole border
    // and the circle cuts a hole around the middle.
    const Face holed =
        makeFace(hill.get(), {makeLoop({{0, 0}, {6, 0}, {6, 6}, {0, 6}}), makeCircle(3, 3, 1.2)});
    ASSERT_TRUE(holed);
    const auto ball = sphere(0, 1);
    // The ball sits in the hole and would cut the untrimmed sheet, giving a distance of 0. With
    // the trim the rim is 2 from the centre, which leaves 2 - 1 = 1.
    const double centre[] = {5, 5, 3};
    ZqOwned<zq_surface> inHole(zq_srf_sph(centre, 1));
    const auto found = leastDistance(Measured(holed.get()), Measured(inHole.get()));
    ASSERT_TRUE(found);
    EXPECT_NEAR(found->distance, 1.2 * 10 / 6 - 1, kPrecision);  // 6 spans are 10 wide
    EXPECT_NEAR(found->places[0][2], 3, 1e-9);
    // In parameters the place found has to lie on the circle of the trim, to within 1e-5.
    EXPECT_NEAR(std::hypot(found->at[0][0] - 3, found->at[0][1] - 3), 1.2, 1e-5);

    // Two parallel surfaces 3 apart: every place of the holed one is equally near.
    const auto below = leastDistance(Measured(holed.get()), Measured(ground.get()));
    ASSERT_TRUE(below);
    EXPECT_NEAR(below->distance, 3, kPrecision);
}

TEST(LeastDistance, OfWallsEndsSoon) {
    // Everywhere the walls are 0.01 apart, so no region can be dropped for being farther than
    // another. The search has to finish by raising its lower bound to within 2e-5 of the distance.
    const auto inner = sphere(0, 1), outer = sphere(0, 1.01);
    const auto found = leastDistance(Measured(inner.get()), Measured(outer.get()));
    ASSERT_TRUE(found);
    EXPECT_NEAR(found->distance, 0.01, kPrecision);
    EXPECT_GT(found->bound, 0.01 - 2e-5);
}

TEST(LeastDistance, OfNothingIsNone) {
    const auto ball = sphere(0, 1);
    // The cast picks the kind of shape, since Measured can be made from pointers of several types
    // and a bare nullptr fits more than one.
    EXPECT_FALSE(leastDistance(Measured(ball.get()), Measured(static_cast<zq_spline*>(nullptr))));
    const auto broken = sphere(3, 1);
    // One control that is not a number has to void the whole result, on whichever side the shape
    // stands.
    broken->cvs[5] = NAN;
    EXPECT_FALSE(leastDistance(Measured(ball.get()), Measured(broken.get())));
    EXPECT_FALSE(largestDeviation(Measured(broken.get()), Measured(ball.get())));
}

TEST(LargestDeviation, OfRoundThings) {
    // The deviation goes from the first shape to the second. The place (1, 0) of the small circle
    // is 0.7 from the centre of the large one, so 2 - 0.7 = 1.3 is the most.
    const auto inner = circle({0, 0, 0}, 1), aside = circle({0.3, 0, 0}, 2);
    const auto rings = largestDeviation(Measured(inner.get()), Measured(aside.get()));
    ASSERT_TRUE(rings);
    EXPECT_NEAR(rings->distance, 1.3, kPrecision);

    // Here the place nearest the common middle, 0.25 - 1 = -0.75 on x, is farthest from the large
    // sphere: 3 - 0.75 = 2.25.
    const auto small = sphere(0.25, 1), large = sphere(0, 3);
    const auto balls = largestDeviation(Measured(small.get()), Measured(large.get()));
    ASSERT_TRUE(balls);
    EXPECT_NEAR(balls->distance, 2.25, kPrecision);
    EXPECT_NEAR(balls->places[0][0], -0.75, 1e-3);
}

TEST(LargestDeviation, CountsOnlyWhatHasSomethingBesideIt) {
    // Rises to the right, far beyond the short one.
    const auto slope = line({0, 0, 0}, {10, 10, 0}), below = line({0, 0, 0}, {6, 0, 0});
    // Feet of perpendiculars reach the short line up to x = 6, where the slope is 6 high. What
    // lies beyond that end is left out.
    const auto beside = largestDeviation(Measured(slope.get()), Measured(below.get()));
    ASSERT_TRUE(beside);
    EXPECT_NEAR(beside->distance, 6, 0.2);
    // With the part beyond included, the end (10, 10) counts and is measured to (6, 0), about
    // 10.77 away.
    const auto all = largestDeviation(Measured(slope.get()), Measured(below.get()), {.withBeyond = true});
    ASSERT_TRUE(all);
    EXPECT_NEAR(all->distance, std::hypot(4, 10), kPrecision);

    // Lies wholly past the end, so nothing of it has a counterpart and there is no result, rather
    // than a distance of 0.
    const auto away = line({20, 1, 0}, {30, 1, 0});
    EXPECT_FALSE(largestDeviation(Measured(away.get()), Measured(below.get())));
}

TEST(LargestDeviation, OfPlatesThatOverlapIsTheirDistance) {
    // Nothing is farther along all of the border.
    const double size = 4;
    // The second plate is shifted by x and raised by z. At a shift of 4 the plates share no more
    // than the line above one edge, and the last pair lies in one plane, where the deviation is 0.
    for (const auto& [x, z] : {std::pair(0.0, 1.0), {2.0, 1.0}, {4.0, 1.0}, {1.0, 0.0}}) {
        const double a[][3] = {{0, 0, 0}, {size, 0, 0}, {0, size, 0}, {size, size, 0}};
        const double b[][3] = {{x, 0, z}, {x + size, 0, z}, {x, size, z}, {x + size, size, z}};
        const ZqOwned<zq_surface> below(zq_srf_bilin(a[0], a[1], a[2], a[3])),
            above(zq_srf_bilin(b[0], b[1], b[2], b[3]));
        const auto found = largestDeviation(Measured(below.get()), Measured(above.get()));
        ASSERT_TRUE(found) << x;
        EXPECT_NEAR(found->distance, z, kPrecision) << x;
        // For a largest deviation the bound is an upper one. It has to come down to z, although
        // the parts beyond the overlap are farther away.
        EXPECT_NEAR(found->bound, z, 1e-5) << x << ", as far as anybody has looked";
    }
}

TEST(LargestDeviation, OfAHairpinIsThatOfItsNearLeg) {
    ZqOwned<zq_spline> hairpin(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 3, 0, ZQ_FORM_OPEN, 1));
    // The near leg rises from 1 to 1.5, an upright joins it at x = 10, and the far leg runs back
    // at height 8.
    const double corners[][3] = {{0, 1, 0}, {10, 1.5, 0}, {10, 8, 0}, {0, 8, 0}};
    for (int i = 0; i < 4; ++i) std::copy_n(corners[i], 3, hairpin->cv(i));
    const auto below = line({0, 0, 0}, {10, 0, 0});
    const Measured from(hairpin.get()), to(below.get());
    EXPECT_NEAR(largestDeviation(from, to)->distance, 8, kPrecision);
    // Mutual pairs leave out the far leg, since the line below has the near leg closer. How much
    // of the upright counts is left open: anything from 1.5 up to 4 will pass.
    const auto near = largestDeviation(from, to, {.onlyMutual = true});
    ASSERT_TRUE(near);
    EXPECT_LT(near->distance, 4);
    EXPECT_GT(near->distance, 1.5 - kPrecision);
}

TEST(LargestDeviation, IsOnlyComparedWithALimit) {
    const auto inner = sphere(0, 1), outer = sphere(0, 1.5);
    const Measured from(inner.get()), to(outer.get());
    // The deviation is 0.5. When it exceeds the limit, the answer need not be the largest; it is
    // enough that it proves the limit broken.
    EXPECT_GT(largestDeviation(from, to, {.limit = 0.499})->distance, 0.499);
    const auto within = largestDeviation(from, to, {.limit = 0.501});
    ASSERT_TRUE(within);
    EXPECT_LE(within->distance, 0.501);
    // Within the limit, the upper bound has to show that nothing exceeds it, up to 1e-4.
    EXPECT_LE(within->bound, 0.5011);
}

TEST(Combs, StandEvenlyAndKnowWhatHangsOver) {
    const auto slope = line({0, 0, 1}, {10, 0, 1}), below = line({0, 0, 0}, {6, 0, 0});
    const Measured from(slope.get()), to(below.get());
    // A spacing of 0, or one as tiny as 1e-9, gives 5 teeth. For 1e-5 the length of 10 would ask
    // for a million, and the count stops at 10000.
    EXPECT_EQ(nurbs::combBetween(from, to, 0).count, 5);
    EXPECT_EQ(nurbs::combBetween(from, to, 1e-9).count, 5);
    EXPECT_EQ(nurbs::combBetween(from, to, 1e-5).count, 10000);
    const nurbs::Comb comb = nurbs::combBetween(from, to, 1);
    ASSERT_EQ(comb.teeth.size(), 11u);
    // The mean takes in the teeth that count and no others. The one at x = 10 would be about 4.1
    // from the end of the short line and would raise it.
    EXPECT_DOUBLE_EQ(comb.mean, 1);
    for (int i = 0; i <= 10; ++i) {
        EXPECT_NEAR(comb.teeth[i].place[0], i, 1e-6);
        // Teeth at 0 to 6 stand above the line and point 1 down. Those at 7 to 10 hang over: they
        // stay in the list, do not count and have no way.
        EXPECT_EQ(comb.teeth[i].counts, i <= 6);
        EXPECT_NEAR(comb.teeth[i].way[2], i <= 6 ? -1 : 0, 1e-9);
    }

    const Surface ground = makePlane();
    const Face part = makeFace(ground.get(), {makeCircle(1, 1, 0.7)});
    const double centre[] = {0, 0, 20};
    const ZqOwned<zq_surface> ball(zq_srf_sph(centre, 1));
    const nurbs::Comb over = nurbs::combBetween(Measured(part.get()), Measured(ball.get()), 0.25);
    EXPECT_EQ(over.count, 41);
    // A spacing of 0.25 over 10 units makes 41 places each way. The circle covers pi * 0.49 of the
    // 2 by 2 parameters, so about 647 of the 1681 remain; one row of 41 is allowed for the rim.
    EXPECT_NEAR(static_cast<double>(over.teeth.size()), 41 * 41 * std::numbers::pi * 0.49 / 4, 41);
}

TEST(Gaps, AreTakenAcrossTheChain) {
    // Two sheets that leave a slit between them which widens, and the far wall of a door.
    const Surface left = makeSheet(6, 10, [](double, double) { return 0.0; }), right(zq_copy(left.get())),
                  far(zq_copy(left.get()));
    for (int j = 0; j < right->v.cvCount(); ++j)
        for (int i = 0; i < right->u.cvCount(); ++i) {
            // The left sheet ends at x = 10 and the right one begins at 10.5 + 0.1 * y, so the
            // slit widens from 0.5. The far wall begins 0.1 past the edge but 5 lower.
            right->cv(i, j)[0] += 10.5 + 0.1 * right->cv(i, j)[1];
            far->cv(i, j)[0] += 10.1, far->cv(i, j)[2] -= 5;
        }
    const auto chain = line({10, 0, 0}, {10, 12, 0});
    // On a chain of length 12 these are y = 0, 3, 6, 9 and 12, while the sheets end at 10.
    const std::vector<double> places = {0, 0.25, 0.5, 0.75, 1};
    const Measured one(left.get()), other(right.get()), wall(far.get());
    const auto gaps = nurbs::gapsAlong(one, other, *chain, places, {.reach = 3});
    for (int i = 0; i < 4; ++i) {
        ASSERT_TRUE(gaps[i]) << i;
        // Measured straight across the chain, the gap at y = 9 is 1.4. The shortest way to the
        // slanting edge would be about 1.393, which the tolerance of 1e-4 tells apart.
        EXPECT_NEAR(gaps[i]->distance, 0.5 + 0.3 * i, 1e-4) << i;
        EXPECT_NEAR(gaps[i]->places[0][1], 3 * i, 1e-3);
    }
    EXPECT_FALSE(gaps[4]) << "the chain goes on past the sheets";
    // The wall is about 5 away, more than the reach of 3; without a reach given it is found.
    EXPECT_FALSE(nurbs::gapsAlong(one, wall, *chain, places, {.reach = 3})[1]);
    EXPECT_TRUE(nurbs::gapsAlong(one, wall, *chain, places)[1]);
}

/// The surfaces of a door and its frame go on behind their edges, one through the other.
TEST(Gaps, AreThoseBetweenWhatTrimsLeave) {
    const Surface plane = makePlane(), bent = makeSheet(6, 10, [](double x, double) { return 0.02 * x * x; });
    for (const zq_surface* surface : {plane.get(), bent.get()}) {
        // Converts lengths into parameters, as both surfaces are 10 wide but their parameters end
        // at different values.
        const double unit = surface->u.end() / 10;
        const auto square = [&](double from, double to) {
            return makeLoop({{from * unit, from * unit},
                             {to * unit, from * unit},
                             {to * unit, to * unit},
                             {from * unit, to * unit}});
        };
        // Frame and door are cut from one surface, so untrimmed they would be 0 apart. The opening
        // begins at 2.5 and the door at 3, which leaves 0.5.
        const Face frame = makeFace(surface, {square(0, 10), square(2.5, 7.5)}),
                   door = makeFace(surface, {square(3, 7)});
        ASSERT_TRUE(frame && door);
        // The chain runs along x in the middle of the lower slit. The bend rises along x too, so
        // straight across the slit the height stays the same and the gap is 0.5 on both surfaces.
        const auto chain = line({3, 2.75, 0}, {7, 2.75, 0});
        const std::vector<double> places = {0.1, 0.5, 0.8};
        for (const auto& gap :
             nurbs::gapsAlong(Measured(frame.get()), Measured(door.get()), *chain, places)) {
            ASSERT_TRUE(gap);
            EXPECT_NEAR(gap->distance, 0.5, 1e-3);
        }
    }
}

// ---- Free shapes beside dense samples

double brute(const zq_surface& from, const zq_surface& to, bool largest) {
    // Built once and asked for all 61 by 61 samples. The result is the extreme over places of the
    // first surface, each measured to its closest place on the second.
    const nurbs::SurfaceSearch search(&to);
    double extreme = largest ? 0 : 1e300;
    for (int i = 0; i <= 60; ++i)
        for (int j = 0; j <= 60; ++j) {
            const double u = std::lerp(from.u.start(), from.u.end(), i / 60.);
            const double v = std::lerp(from.v.start(), from.v.end(), j / 60.);
            double p[3];
            zq_eval_srf_0(u, v, &from, p);
            nurbs::SurfacePoint found;
            search.closest(p, found);
            extreme = largest ? std::max(extreme, found.distance) : std::min(extreme, found.distance);
        }
    return extreme;
}

TEST(Extremes, OfFreeSurfacesAreNeverBeatenBySamples) {
    // A fixed seed, so a failing run can be repeated by its number.
    std::mt19937 engine(3);
    std::uniform_real_distribution<double> unit(0, 1);
    for (int run = 0; run < 12; ++run) {
        const auto waves = [&](double level) {
            const double a = unit(engine) * 6, b = unit(engine) * 6;
            return makeSheet(4 + run % 5, 10, [=](double x, double y) {
                return level + std::sin(0.7 * x + a) * std::cos(0.9 * y + b);
            });
        };
        // The height function stays within 1 of its level. At 0 and 4 the sheets keep well apart;
        // every third run has 0 and 0.5, where they may cross and the least distance may be 0.
        const Surface a = waves(0), b = waves(run % 3 ? 4 : 0.5);
        const Measured from(a.get()), to(b.get());
        const auto least = leastDistance(from, to);
        ASSERT_TRUE(least);
        // A sample is a real pair of places, so it can be no nearer than the least distance. The
        // search may therefore come out below the samples but not above them; for the largest it
        // is the other way round.
        EXPECT_LE(least->distance, brute(*a, *b, false) + kPrecision) << run;
        EXPECT_NEAR(apart(*least), least->distance, 1e-12);

        const auto most = largestDeviation(from, to, {.withBeyond = true});
        ASSERT_TRUE(most);
        EXPECT_GE(most->distance, brute(*a, *b, true) - kPrecision) << run;
        EXPECT_LE(most->bound - most->distance, 2e-6) << run;
        // It is a distance: nothing is nearer to that place.
        double uv[2], q[3];
        zq_cls_pt_srf(b.get(), most->places[0], uv);
        zq_eval_srf_0(uv[0], uv[1], b.get(), q);
        EXPECT_NEAR(zq_v_dist(most->places[0], q, 3), most->distance, 1e-9) << run;
    }
}

TEST(Extremes, OfFreeCurvesAreNeverBeatenBySamples) {
    for (int run = 0; run < 60; ++run) {
        // Over the runs the degree goes from 1 to 5, and every other curve is rational.
        const Kind kind{1 + run % 5, 3, run % 2 == 1, Kind::Clamped};
        const Spline a = makeSpline(kind, 3 + run % 7, 100 + run), b = makeSpline(kind, 8, 900 + run);
        double least = 1e300, most = 0;
        const nurbs::CurveSearch search(b.get());
        for (int i = 0; i <= 3000; ++i) {
            double p[3];
            zq_eval_bs_0(std::lerp(a->start(), a->end(), i / 3000.), a.get(), p);
            nurbs::CurvePoint found;
            search.closest(p, found);
            least = std::min(least, found.distance), most = std::max(most, found.distance);
        }
        const Measured from(a.get()), to(b.get());
        const auto near = leastDistance(from, to);
        const auto far = largestDeviation(from, to, {.withBeyond = true});
        ASSERT_TRUE(near && far);
        EXPECT_LE(near->distance, least + kPrecision) << run;
        EXPECT_GE(far->distance, most - kPrecision) << run;
        // The samples may miss the farthest place by a little, so the search may exceed them, but
        // by no more than 0.05.
        EXPECT_LE(far->distance, most + 0.05) << run;
    }
}

TEST(Extremes, OfTrimmedFacesAreNeverBeatenBySamples) {
    const Surface ground = makeSheet(8, 10, [](double x, double y) { return 0.3 * std::sin(x) + 0.1 * y; });
    const Surface roof = makeSheet(6, 10, [](double x, double y) { return 2 + 0.5 * std::cos(x + 0.4 * y); });
    const Face part = makeFace(ground.get(), {makeCircle(2.5, 2.5, 1.7)});
    const Face cover = makeFace(
        roof.get(), {makeLoop({{0.2, 0.3}, {2.8, 0.1}, {2.9, 2.7}, {0.1, 2.9}}), makeCircle(1.6, 1.5, 0.6)});
    ASSERT_TRUE(part && cover);
    double least = 1e300, most = 0;
    for (int i = 0; i <= 80; ++i)
        for (int j = 0; j <= 80; ++j) {
            const double u = 5 * i / 80., v = 5 * j / 80.;
            // The circle is the outer border of the part, so samples outside it belong to the
            // surface but not to the face.
            if (std::hypot(u - 2.5, v - 2.5) > 1.7) continue;
            double p[3], q[3], uv[2];
            zq_eval_srf_0(u, v, ground.get(), p);
            // The closest place is sought on the trimmed cover, so a sample under its hole is
            // measured to what remains around it.
            ASSERT_EQ(zq_cls_pt_face(cover.get(), p, uv), 1);
            zq_eval_srf_0(uv[0], uv[1], roof.get(), q);
            least = std::min(least, zq_v_dist(p, q, 3)), most = std::max(most, zq_v_dist(p, q, 3));
        }
    const Measured from(part.get()), to(cover.get());
    const auto near = leastDistance(from, to);
    const auto far = largestDeviation(from, to, {.withBeyond = true});
    ASSERT_TRUE(near && far);
    EXPECT_LE(near->distance, least + kPrecision);
    // The samples lie about 0.125 apart, so they may miss the nearest place; this limits how far
    // below them the answer may fall.
    EXPECT_GE(near->distance, least - 0.02);
    EXPECT_GE(far->distance, most - kPrecision);
    double uv[2], q[3];
    ASSERT_EQ(zq_cls_pt_face(cover.get(), far->places[0], uv), 1);
    zq_eval_srf_0(uv[0], uv[1], roof.get(), q);
    EXPECT_NEAR(zq_v_dist(far->places[0], q, 3), far->distance, kPrecision);
    // The place found has to lie on the face itself, inside its circle or on the rim.
    EXPECT_LE(std::hypot(far->at[0][0] - 2.5, far->at[0][1] - 2.5), 1.7 + 1e-6);
}

}  // namespace
