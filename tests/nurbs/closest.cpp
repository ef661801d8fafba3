/*
 * Tests the searches for the nearest place on surfaces, curves, faces and shells, and the checks
 * whether a point lies on a curve or surface. The usual path is to build a shape, ask for the
 * nearest parameters, evaluate the shape there again and compare that distance with a known value
 * or with the least one a dense sampling finds. Sampling can overestimate the least distance but
 * not fall below it, beyond rounding, so those comparisons are one-sided. Single calls such as
 * zq_cls_pt_srf and search objects kept for many queries are both covered and have to agree.
 * Random points come from fixed seeds, so that a failure can be repeated.
 */
#include "nurbs/closest/closest.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "meeting_fixtures.h"
#include "nurbs/build.h"
#include "nurbs/closest/face_search.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"

namespace {

/// The smallest distance a dense grid finds, each promising place improved by small steps.
double bruteForce(const zq_surface& s, const double* point, int samples) {
    const double u0 = s.u.start(), u1 = s.u.end(), v0 = s.v.start(), v1 = s.v.end();
    const auto distance = [&](double u, double v) {
        double p[3];
        // Clamping lets the steps below run over an edge of the domain and still measure a place
        // on the surface. Where evaluation fails the distance is infinite, so such a place can't
        // become the least.
        return zq_eval2_0(std::clamp(u, u0, u1), std::clamp(v, v0, v1), &s, p) == 0 ? zq_v_dist(p, point, 3)
                                                                                    : HUGE_VAL;
    };
    double least = HUGE_VAL, u = 0, v = 0;
    for (int i = 0; i <= samples; ++i)
        for (int j = 0; j <= samples; ++j) {
            const double a = u0 + (u1 - u0) * i / samples, b = v0 + (v1 - v0) * j / samples;
            if (const double d = distance(a, b); d < least) least = d, u = a, v = b;
        }
    // The step is a fraction of the whole domain, starting at the spacing of the grid. It is
    // halved only when none of the neighbours is nearer: from 1/60 it takes 38 halvings to get
    // below 1e-13. Each improvement makes the least distance strictly smaller, so the loop ends.
    for (double step = 1.0 / samples; step > 1e-13;) {
        bool better = false;
        for (int i = -1; i <= 1; ++i)
            for (int j = -1; j <= 1; ++j) {
                const double a = u + i * step * (u1 - u0), b = v + j * step * (v1 - v0);
                // The centre moves at once, so the remaining neighbours of this round are taken
                // around the new place.
                if (const double d = distance(a, b); d < least) least = d, u = a, v = b, better = true;
            }
        if (!better) step /= 2;
    }
    return least;
}

// Measures from the parameters alone, so a test doesn't depend on a distance that the search
// reports about itself.
double distanceAt(const zq_surface& s, const double* uv, const double* point) {
    double p[3];
    EXPECT_EQ(zq_eval2_0(uv[0], uv[1], &s, p), 0);
    return zq_v_dist(p, point, 3);
}

// A descent from a bad start would stop at a local minimum; the grid of bruteForce spans the whole
// domain and would show a nearer place.
TEST(ClosestOnSurface, IsNeverALocalOne) {
    std::mt19937 engine(11);
    std::uniform_real_distribution<double> place(-9, 9);
    for (const WildKind& kind : wildKinds()) {
        const Surface s = makeWild(kind);
        const nurbs::SurfaceSearch search(s.get());
        for (int i = 0; i < 12; ++i) {
            double point[3] = {place(engine), place(engine), place(engine)}, uv[2] = {-1, -1};
            // Every third point is moved onto the surface, for i = 3 to the parameters (0.9, 2.1),
            // where the distance to be found is zero.
            if (i % 3 == 0) zq_eval2_0(0.3 * i, 0.7 * i, s.get(), point);  // on the surface itself
            ASSERT_EQ(zq_cls_pt_srf(s.get(), point, uv), 1) << kind;
            const double found = distanceAt(*s, uv, point);
            // The search may beat the samples, hence no lower bound here.
            EXPECT_LE(found, bruteForce(*s, point, 60) + 1e-9) << kind << " point " << i;
            nurbs::SurfacePoint again;
            ASSERT_TRUE(search.closest(point, again));
            EXPECT_NEAR(again.distance, found, 1e-11);
        }
    }
}

// From the centre the whole sphere is 2 away, and from a point on the axis a pole is nearest,
// where many parameters can give one place. Only the distance is therefore checked: 3 for the
// point at height 5, 1.5 for the one at 0.5.
TEST(ClosestOnSurface, WhereEveryPlaceIsEquallyNear) {
    const Surface sphere = makeSphere(2);
    const double centre[3] = {0, 0, 0}, pole[3] = {0, 0, 5}, nearCentre[3] = {0, 1e-9, 0},
                 onAxis[3] = {0, 0, 0.5};
    for (const double* point : {centre, pole, nearCentre, onAxis}) {
        double uv[2];
        ASSERT_EQ(zq_cls_pt_srf(sphere.get(), point, uv), 1);
        EXPECT_NEAR(distanceAt(*sphere, uv, point), std::abs(2 - zq_v_len(point, 3)), 1e-10);
    }
}

// A whole line of parameters leads to the nearest place, askew to the patches.
TEST(ClosestOnSurface, FlattenedIntoALineItIsSoonDone) {
    const Surface flat(zq_bld_srf(3, 3, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    flat->u.knots = {0, 0, 0, 1, 1, 1}, flat->v.knots = {0, 1};
    const double along[] = {0, 0, 1, 4}, point[3] = {2.5, 7, 3};  // off the line along (0, 1, -1)
    // Every control point is a multiple of (0.5, 1, 1), by 0 to 8, so the surface has no area. The
    // multiple nearest to the point is 11.25 / 2.25 = 5, the place (2.5, 5, 5), which is off by
    // (0, 2, -2), or sqrt(8). In parameters that is the curve 3u² + u³ + 4v = 5, with u = 1, v =
    // 0.25 as one end.
    for (int i = 0; i < 4; ++i)
        for (const int j : {0, 1})
            for (int c = 0; c < 3; ++c) flat->cv(i, j)[c] = (along[i] + 4 * j) * (c == 0 ? 0.5 : 1);
    const nurbs::SurfaceSearch search(flat.get());
    nurbs::SurfacePoint found;
    ASSERT_TRUE(search.closest(point, found));
    EXPECT_NEAR(found.distance, std::sqrt(8), 1e-12);
    // Patches along that curve all hold an equally near place, so distance alone can't rule them
    // out; the bound keeps the search from splitting them on and on.
    EXPECT_LT(found.patches, 100);
}

TEST(ClosestOnSurface, EndsWithAPlaceThatIsNearEnough) {
    const Surface sphere = makeSphere(2);
    const nurbs::SurfaceSearch search(sphere.get());
    const double point[3] = {0.1, 0.2, 0.3};
    nurbs::SurfacePoint found;
    const double start[] = {sphere->u.start(), sphere->v.start()};
    // The last argument is the distance that is near enough. The point is 0.37 from the centre, so
    // no place on the sphere is farther than 2.38, and the start itself already satisfies the 3.
    // Hence no patch is looked at.
    ASSERT_TRUE(search.closest(point, found, HUGE_VAL, start, nullptr, 3));
    EXPECT_EQ(found.patches, 0);
    EXPECT_LE(found.distance, 3);
}

// Patches go as soon as the distance only grows or falls all over them, however far off the search still looks.
TEST(ClosestOnSurface, WhereAllIsTurnedDownItIsSoonDone) {
    const double origin[] = {0, 0, 0}, up[] = {0, 0, 1}, point[] = {0.3, 0.5, -0.4};
    const Surface round[] = {makeSphere(2), Surface(zq_srf_tor(origin, up, 4, 2))};
    for (const Surface& each : round) {
        int asked = 0;
        // Counts the places offered and turns each down, since the count is at least 1 when
        // compared with 0.
        const nurbs::SurfaceSearch::Accept isNowhere = [&](double, double) { return ++asked == 0; };
        nurbs::SurfacePoint found;
        // The limit of 10 excludes nothing: the point is 0.71 from the origin and the torus
        // reaches out to 6, so no place is farther than 6.71. With no accepted place to shrink
        // that limit, patches can't be dropped for being too far.
        EXPECT_FALSE(nurbs::SurfaceSearch(each.get()).closest(point, found, 10, nullptr, &isNowhere));
        EXPECT_LT(asked, 2000);
    }
}

// The width of the middle span, .9 - .3, is rounded: added to its start it leads beyond its end, onto the next side.
TEST(ClosestOnSurface, OnTheSidesOfABox) {
    const Surface box(zq_bld_srf(3, 1, 1, 1, 3, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    box->u.knots = {0, 1}, box->v.knots = {0, .3, .9, 1.2};
    const double section[4][2] = {{4, 0}, {4, 3}, {-4, 3}, {-4, 0}};
    for (int j = 0; j < 4; ++j) {
        const auto& [y, z] = section[j];
        // The ends lie at x = 73 where y is 4 and at x = 81 where y is -4, so the top side is a
        // trapezoid and its parameters aren't evenly spread.
        const double start[3] = {0, y, z}, end[3] = {77 - y, y, z};  // cut as in a mitre
        std::copy_n(start, 3, box->cv(0, j)), std::copy_n(end, 3, box->cv(1, j));
    }
    const nurbs::SurfaceSearch search(box.get());
    for (int i = 0; i <= 40; ++i)
        for (int j = 0; j <= 40; ++j) {
            double place[3];
            // The grid meets the joints between the sides: up to rounding, j = 10 gives the knot
            // .3 and j = 30 the knot .9.
            ASSERT_EQ(zq_eval2_0(i / 40., j / 40. * 1.2, box.get(), place), 0);
            nurbs::SurfacePoint found;
            ASSERT_TRUE(search.closest(place, found));
            EXPECT_NEAR(found.distance, 0, 1e-9) << i << ' ' << j;
        }
}

// No direction leads from there to the middle of the control points.
TEST(ClosestOnSurface, MiddleOfAPatch) {
    // The middle is the mean of the four corners, for x (0 + 4 + 5 + 3) / 4 = 3. On a bilinear
    // patch that is the place halfway along both parameters, so the distance must be zero.
    const double corners[4][3] = {{0, 0, 0}, {4, 1, 1}, {5, 0, 0}, {3, 5, 3}}, middle[3] = {3, 1.5, 1};
    const Surface patch(zq_srf_bilin(corners[0], corners[1], corners[2], corners[3]));
    double uv[2];
    ASSERT_EQ(zq_cls_pt_srf(patch.get(), middle, uv), 1);
    EXPECT_NEAR(distanceAt(*patch, uv, middle), 0, 1e-12);
}

TEST(ClosestOnSurface, BesideTheAxisOfARing) {
    const double centre[3] = {0, 0, 0}, axis[3] = {0, 0, 1};
    const Surface ring(zq_srf_tor(centre, axis, 7, 2));
    // So close to the axis the distance hardly changes around the ring: with 1e-4 aside, the far
    // side is only about 2e-4 farther than the near one. That is still far above the tolerance, so
    // stopping at a wrong angle fails.
    for (const double aside : {1e-4, 1e-2, 0.05}) {
        const double point[3] = {aside * std::cos(2), aside * std::sin(2), 1};
        double uv[2];
        ASSERT_EQ(zq_cls_pt_srf(ring.get(), point, uv), 1);
        // The distance to the circle in the middle of the tube, less the tube's radius: for 0.05
        // aside, hypot(6.95, 1) - 2 = 5.0216.
        EXPECT_NEAR(distanceAt(*ring, uv, point), std::hypot(7 - aside, 1) - 2, 1e-9) << aside;
    }
}

// Both feet of the bump are equally far from its top.
TEST(ClosestOnSurface, OnTopOfATurnedBump) {
    const Spline bump(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
    const double profile[4][3] = {{10, 0, 0}, {11.25, 0, 1}, {13.75, 0, 1}, {15, 0, 0}};
    for (int i = 0; i < 4; ++i) std::copy_n(profile[i], 3, bump->cv(i));
    const double centre[3] = {0, 0, 0}, axis[3] = {0, 0, 1};
    const Surface turned(zq_srf_rev_seg_fit(bump.get(), centre, axis, 0, M_PI / 2));
    for (int i = 0; i <= 16; ++i) {
        double top[3], uv[2];
        // Halfway along the profile x is 12.5 and z is 0.75, with the feet at x = 10 and x = 15.
        // The queried places lie on the surface, from one end of the quarter turn to the other.
        ASSERT_EQ(zq_eval2_0(0.5, i / 16. * M_PI / 2, turned.get(), top), 0);
        ASSERT_EQ(zq_cls_pt_srf(turned.get(), top, uv), 1);
        EXPECT_NEAR(distanceAt(*turned, uv, top), 0, 1e-9) << i;
    }
}

// Searches that start at the pole find no way down from there.
TEST(ClosestOnSurface, OnASliceOfABall) {
    const double centre[3] = {5, 20, 0}, across[3] = {0, 1, 0}, pole[3] = {5, 20, 5};
    const double origin[3] = {0, 0, 0}, axis[3] = {0, 0, 1};
    const Spline half(zq_bs_carc_ang(centre, across, 5, pole, 0, M_PI));
    const Surface slice(zq_srf_rev_seg_fit(half.get(), origin, axis, 0, M_PI / 6));
    // Both parameters are angles here. The grid includes the ends of the half circle and both
    // edges of the slice, so places on the border are searched for too.
    for (int i = 0; i <= 20; ++i)
        for (int j = 0; j <= 20; ++j) {
            double place[3], uv[2];
            ASSERT_EQ(zq_eval2_0(i / 20. * M_PI, j / 20. * M_PI / 6, slice.get(), place), 0);
            ASSERT_EQ(zq_cls_pt_srf(slice.get(), place, uv), 1);
            EXPECT_NEAR(distanceAt(*slice, uv, place), 0, 1e-9) << i << ' ' << j;
        }
}

TEST(ClosestOnCurve, IsNeverALocalOne) {
    std::mt19937 engine(11);
    std::uniform_real_distribution<double> place(-9, 9);
    for (const Kind& kind : allKinds()) {
        const Spline s = makeSpline(kind);
        for (int i = 0; i < 8; ++i) {
            // Room for five coordinates; only the first kind.dim of them count in the distances.
            double point[5], p[5], t = 0;
            for (double& x : point) x = place(engine);
            if (i == 0) zq_eval_bs_0(1.234, s.get(), point);
            ASSERT_EQ(zq_cls_pt_bs(s.get(), point, &t), 1) << kind;
            ASSERT_EQ(zq_eval_bs_0(t, s.get(), p), 0);
            const double found = zq_v_dist(p, point, kind.dim);
            double least = HUGE_VAL;
            for (int k = 0; k <= 5000; ++k) {
                zq_eval_bs_0(s->start() + (s->end() - s->start()) * k / 5000, s.get(), p);
                least = std::min(least, zq_v_dist(p, point, kind.dim));
            }
            // The samples aren't refined as in bruteForce, so they only show that the search
            // missed no clearly nearer stretch.
            EXPECT_LE(found, least + 1e-10) << kind;
        }
    }
}

TEST(ClosestOnCurve, CentreOfACircle) {
    const Spline circle = makeCircle(3);
    const double centre[3] = {0, 0, 1};
    double t, p[3];
    ASSERT_EQ(zq_cls_pt_bs(circle.get(), centre, &t), 1);
    ASSERT_EQ(zq_eval_bs_0(t, circle.get(), p), 0);
    // The point lies 1 above the plane of a circle of radius 3, so every parameter is right and
    // gives sqrt(9 + 1).
    EXPECT_NEAR(zq_v_dist(p, centre, 3), std::sqrt(10), 1e-12);
}

/// A square sheet with a hump, trimmed to a ring around it: the surface comes nearest where the face isn't.
TEST(ClosestOnFace, KeepsToTheMaterial) {
    const Surface sheet = makeSheet(
        12, 10, [](double x, double y) { return 3 * std::exp(-(x - 5) * (x - 5) - (y - 5) * (y - 5)); });
    // Turns lengths on the sheet, 0 to 10, into parameters. Trimming loops live in parameters, so
    // centres and radii are both scaled.
    const double scale = sheet->u.end() / 10;
    // The outer loop comes first, then the hole. The hump, 3 high in the middle, falls to about
    // 0.05 at the hole's radius of 2, so nearly all of it is cut away.
    const Face ring = makeFace(sheet.get(), {makeCircle(5 * scale, 5 * scale, 4 * scale),
                                             makeCircle(5 * scale, 5 * scale, 2 * scale)});
    ASSERT_TRUE(ring);
    std::mt19937 engine(2);
    std::uniform_real_distribution<double> along(0, 10), up(-2, 5);
    for (int round = 0; round < 60; ++round) {
        const double point[3] = {along(engine), along(engine), up(engine)};
        double uv[2], p[3], least = HUGE_VAL;
        ASSERT_EQ(zq_cls_pt_face(ring.get(), point, uv), 1);
        // The place must belong to the face and not just to the surface below it; without this
        // check a place on the hump would pass, being nearer than the samples.
        EXPECT_EQ(zq_q_f_uv_act(ring.get(), uv[0], uv[1]), 1);
        for (int i = 0; i <= 400; ++i)
            for (int j = 0; j <= 60; ++j) {
                // The samples cover the material only, radii 2 to 4 with both edges included, as
                // the nearest place is often on an edge.
                const double angle = 2 * M_PI * i / 400, r = 2 + 2 * j / 60.0;
                zq_eval2_0((5 + r * std::cos(angle)) * scale, (5 + r * std::sin(angle)) * scale, sheet.get(),
                           p);
                least = std::min(least, zq_v_dist(p, point, 3));
            }
        EXPECT_LE(distanceAt(*sheet, uv, point), least + 1e-7) << "round " << round;
    }
}

/// A plate with many holes: what is kept for further queries leaves out no edge that may be the next one.
TEST(ClosestOnFace, IsTheSameInASearchForMany) {
    const Surface sheet = makePlane();
    const double scale = sheet->u.end() / 10;
    std::vector<zq_curve*> loops{makeCircle(5 * scale, 5 * scale, 4.9 * scale)};
    // Holes in five rows of five, 1.3 apart and 0.5 in radius, which leaves strips 0.3 wide. For i
    // = 7 the centre is (5, 3.7). The outermost holes reach 4.18 from the middle and stay inside
    // the rim at 4.9.
    for (int i = 0; i < 25; ++i)
        loops.push_back(
            makeCircle((2.4 + 1.3 * (i % 5)) * scale, (2.4 + 1.3 * (i / 5)) * scale, 0.5 * scale));
    const Face plate = makeFace(sheet.get(), loops);
    ASSERT_TRUE(plate);
    // One object serves all the rounds, so anything it keeps from one query is put to the test by
    // the next, against a single call that is given only the face.
    const nurbs::FaceSearch search(*plate);
    std::mt19937 engine(3);
    std::uniform_real_distribution<double> along(-2, 12), up(-2, 2);
    for (int round = 0; round < 200; ++round) {
        const double point[3] = {along(engine), along(engine), up(engine)};
        double uv[2];
        ASSERT_EQ(zq_cls_pt_face(plate.get(), point, uv), 1);
        nurbs::SurfacePoint found;
        ASSERT_TRUE(search.closest(point, found));
        EXPECT_NEAR(found.distance, distanceAt(*sheet, uv, point), 1e-9) << "round " << round;
        // A limit slightly below the true distance must leave nothing to find.
        EXPECT_FALSE(search.closest(point, found, 0.99 * found.distance));
    }
}

TEST(ClosestOnShell, TellsTheFace) {
    const Surface low = makePlane(4, 10), high = makePlane(4, 10);
    // Lifts the second sheet to height 4 by setting the third coordinate of its 16 control points.
    for (int i = 0; i < 16; ++i) high->cvs[3 * i + 2] = 4;
    zq_face* first = zq_face_srf(low.get());
    const Shell shell(zq_sh_face(first));
    zq_face* second = zq_bld_face(nullptr, nullptr, shell.get(), high.get(), 0, 0);
    const double point[3] = {3, 12, 3};
    double uv[2], distance;
    EXPECT_EQ(zq_cls_pt_sh(shell.get(), point, uv, &distance), second);
    // The point is 2 beyond the edge in y and 1 below the upper sheet: sqrt(4 + 1). The lower one
    // is sqrt(4 + 9) away.
    EXPECT_NEAR(distance, std::sqrt(5), 1e-9);
    EXPECT_EQ(zq_cls_pt_sh(nullptr, point, uv), nullptr);
}

TEST(PointOnCurve, AllPassages) {
    const Spline circle = makeCircle(1), line = makeLine({0, 0, 0}, {1, 0, 0});
    const double joint[3] = {1, 0, 0}, side[3] = {0, 1, 0}, off[3] = {0, 1.5, 0};
    double t[2] = {-1, -1};
    // The circle starts and ends at the joint, so both ends count as passages and t needs room for
    // two. They are 4 apart, one unit for each quarter, which is why the point at the side has t =
    // 1.
    ASSERT_EQ(zq_pt_on_bs_eps(joint, circle.get(), 1e-6, t), 2);
    EXPECT_NEAR(std::abs(t[1] - t[0]), 4, 1e-9);
    EXPECT_EQ(zq_pt_on_bs_eps(side, circle.get(), 1e-6, t), 1);
    EXPECT_NEAR(t[0], 1, 1e-9);
    EXPECT_EQ(zq_pt_on_bs_eps(off, circle.get(), 1e-6, t), 0);
    const double middle[3] = {0.5, 0, 0};
    EXPECT_EQ(zq_pt_on_bs_eps(middle, line.get(), 1e-14, t), 1);
    EXPECT_NEAR(t[0], 0.5, 1e-9);
    // The place is told even where the point lies off.
    EXPECT_EQ(zq_pt_on_bs(off, circle.get(), 1e-6, t), 0);
    EXPECT_NEAR(t[0], 1, 1e-9);
    // At the end of the line the parameter must be exactly the end of the domain, without
    // rounding.
    EXPECT_EQ(zq_pt_on_bs(joint, line.get(), 1e-6, t), 1);
    EXPECT_EQ(t[0], 1);
}

TEST(PointOnSurface, SideAndDistance) {
    const Surface sheet = makePlane(5, 10);
    const struct {
        double point[3], distance;
        // The distance is signed where the foot lies inside the sheet, negative below it. The last
        // point is beside the sheet, 3 over the edge and 4 down, and gets a plain 5 although it is
        // below.
        int on;
    } cases[] = {
        {{2, 3, 0.5}, 0.5, 0}, {{2, 3, -0.5}, -0.5, 0}, {{2, 3, 1e-7}, 1e-7, 1}, {{-3, 3, -4}, 5, 0}};
    for (const auto& c : cases) {
        double uv[2], distance;
        int on;
        // Success is 0 here, whereas zq_cls_pt_srf returns 1 for a place found.
        ASSERT_EQ(zq_pt_on_srf_eps(sheet.get(), c.point, uv, &distance, 1e-6, &on), 0);
        EXPECT_NEAR(distance, c.distance, 1e-12);
        EXPECT_EQ(on, c.on);
    }
}

TEST(Closest, NothingToFindIsAnError) {
    Surface sheet = makePlane(5, 10), empty(zq_srf_copy(sheet.get())), holed(zq_srf_copy(sheet.get()));
    // The copies are spoilt, one without spans and one with a control point that isn't a number,
    // while the sheet itself stays whole for the calls below.
    empty->u.spans = 0;
    holed->cvs[7] = NAN;
    const double point[3] = {1, 2, 3}, none[3] = {1, NAN, 3};
    const Spline line = makeLine({0, 0, 0}, {1, 0, 0});
    double at[2] = {7, 7};
    int error = 0;
    const zq_surface* surfaces[] = {nullptr, empty.get(), holed.get()};
    for (const zq_surface* s : surfaces) {
        EXPECT_EQ(zq_cls_pt_srf(s, point, at, &error), 0);
        EXPECT_EQ(error, -1);
        EXPECT_EQ(qxZQ::closestPoint(s, point, at), -1);
    }
    EXPECT_EQ(zq_cls_pt_srf(sheet.get(), none, at, &error), 0);
    EXPECT_EQ(zq_cls_pt_bs(nullptr, point, at, &error), 0);
    EXPECT_EQ(zq_cls_pt_bs(line.get(), none, at, &error), 0);
    EXPECT_EQ(zq_cls_pt_face(nullptr, point, at, &error), 0);
    EXPECT_EQ(error, -1);
    // The failed calls have left the caller's parameters as they were.
    EXPECT_EQ(at[0], 7);

    // A curve that is one point only, and a surface that is.
    const Spline dot = makeLine({1, 1, 1}, {1, 1, 1});
    std::fill(sheet->cvs.begin(), sheet->cvs.end(), 2.0);
    // Derivatives vanish everywhere on such shapes, so no step can be computed from them, yet a
    // nearest place exists and must be reported.
    EXPECT_EQ(zq_cls_pt_bs(dot.get(), point, at), 1);
    EXPECT_EQ(zq_cls_pt_srf(sheet.get(), point, at), 1);
}

}  // namespace

TEST(ClosestPoint, ManyQueriesFindWhatSingleOnesDo) {
    std::mt19937 engine(3);
    std::uniform_real_distribution<double> unit(-8, 8);
    for (const Kind& kind : allKinds()) {
        // The points here have three coordinates, so kinds with more are left out; for those with
        // fewer, the distance takes only the first kind.dim.
        if (kind.dim > 3) continue;
        const Spline s = makeSpline(kind, 100);
        const nurbs::CurveSearch search(s.get());
        for (int i = 0; i < 50; ++i) {
            const double point[3] = {unit(engine), unit(engine), unit(engine)};
            nurbs::CurvePoint found;
            double t, P[3];
            ASSERT_TRUE(search.closest(point, found));
            ASSERT_EQ(zq_cls_pt_bs(s.get(), point, &t), 1);
            zq_eval_bs_0(t, s.get(), P);
            EXPECT_NEAR(found.distance, zq_v_dist(P, point, kind.dim), 1e-11) << kind;
        }
    }
    nurbs::CurvePoint none;
    // A search may be built on no curve at all; its queries then answer false.
    EXPECT_FALSE(nurbs::CurveSearch(static_cast<zq_spline*>(nullptr)).closest(nullptr, none));
}
