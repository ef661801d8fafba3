/*
 * Tests the curves in which two surfaces meet, and the contours and horizons of one surface.
 * Builders make planes, tubes, walls and patches; a header carries the surfaces and tolerance and
 * comes back with segments, single touches and a status. Each segment holds points, a curve in
 * space and its curve in the parameters of each surface, and expectTogether samples all three side
 * by side. Expected counts and lengths come from geometry or from a count of cells on a grid, and
 * the status has to be looked at before the segments mean anything.
 */
#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <cmath>
#include <ctime>
#include <functional>
#include <sstream>
#include <vector>

#include "../slowness.h"
#include "meeting_fixtures.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/meeting/sections.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/transform.h"

namespace {

Surface moved(Surface s, double x, double y, double z) {
    const double by[3] = {x, y, z};
    zq_translate(s.get(), by);
    return s;
}
/// About the x axis.
Surface tilted(Surface s, double angle) {
    const double origin[3] = {}, axis[3] = {1, 0, 0};
    zq_rotate(s.get(), origin, axis, angle);
    return s;
}
/// About the z axis.
Surface turned(Surface s, double angle) {
    const double origin[3] = {}, axis[3] = {0, 0, 1};
    zq_rotate(s.get(), origin, axis, angle);
    return s;
}
Surface plane(double size = 20) {
    // Shifted by half its size, so that it is centred on the origin.
    return moved(makePlane(4, size), -size / 2, -size / 2, 0);
}

/// With four sides of this width, along the z axis.
Surface squareTube(double width, double from, double to) {
    const double h = width / 2, up[3] = {0, 0, 1};
    Spline outline(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 4, 0, ZQ_FORM_OPEN, 1));
    // The first corner comes again at the end. The outline closes in space while its form stays
    // open, so the tube has a seam along one edge.
    const double corners[5][3] = {{-h, -h, from}, {h, -h, from}, {h, h, from}, {-h, h, from}, {-h, -h, from}};
    for (int i = 0; i < 5; ++i) std::copy_n(corners[i], 3, outline->cv(i));
    // The outline is only read, and its owner frees it on return; the surface is separate.
    return Surface(zq_srf_extr_bs(outline.get(), up, to - from, 0, 1));
}

/// Over a curve in the plane, along the z axis.
Surface wall(int degree, const std::vector<std::array<double, 2>>& points, double height) {
    const double up[3] = {0, 0, 1};
    // A spline has as many points as its degree and spans together: six points of degree 3 make
    // three spans.
    const int spans = static_cast<int>(points.size()) - degree;
    Spline outline(zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, spans, 0, ZQ_FORM_OPEN, 1));
    // Sets x and y alone, so the wall stands on z = 0 as long as new points start out as zero.
    for (size_t i = 0; i < points.size(); ++i) std::copy_n(points[i].data(), 2, outline->cv(int(i)));
    return Surface(zq_srf_extr_bs(outline.get(), up, height, 0, 1));
}

/// One patch over [0, 2] x [0, 2]: so many heights along y, for each of two or more places along x.
Surface patch(int degreeY, const std::vector<double>& heights) {
    // The heights are rows of degreeY + 1 numbers, one row for each place along x. Four heights
    // with degreeY 1 are two rows, so degreeX is 1. Fewer than two rows would divide by zero
    // below.
    const int degreeX = static_cast<int>(heights.size()) / (degreeY + 1) - 1;
    Surface s(zq_bld_srf(3, degreeX, degreeY, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    for (auto* d : {&s->u, &s->v})
        for (int i = 0; i < d->knotCount(); ++i) d->knots[i] = i >= d->degree;
    for (int i = 0; i <= degreeX; ++i)
        for (int j = 0; j <= degreeY; ++j) {
            double* cv = s->cv(i, j);
            // Evenly spread points keep x = 2u and y = 2v exactly, whatever the heights do.
            cv[0] = 2.0 * i / degreeX, cv[1] = 2.0 * j / degreeY, cv[2] = heights[i * (degreeY + 1) + j];
        }
    return s;
}

std::string listed(const zq_Hsegs& header) {
    std::ostringstream out;
    for (const zq_xseg& s : header.segments) {
        const auto &a = s.points.front(), &b = s.points.back();
        out << "\n  " << s.points.size() << " points from " << a.place[0] << " " << a.place[1] << " "
            << a.place[2] << " to " << b.place[0] << " " << b.place[1] << " " << b.place[2]
            << (s.closed ? " closed" : "");
    }
    for (const zq_xtouch& t : header.touches)
        out << "\n  touch at " << t.point[0] << " " << t.point[1] << " " << t.point[2];
    return out.str();
}

/// All three curves of every branch agree within the tolerance at each parameter. Answers their whole length.
double expectTogether(const zq_Hsegs& header, const char* name) {
    // The worst distance is gathered over all branches and tested once at the end, so a bad branch
    // gives one message instead of a thousand.
    double length = 0, worst = 0;
    for (const zq_xseg& s : header.segments) {
        double domain[2], last[3];
        EXPECT_EQ(zq_domain(s.space, domain), 0);
        for (int i = 0; i <= 999; ++i) {
            // The three curves of a branch share one parameter, so the same t must lead to the
            // same point by way of space, of the first surface and of the second.
            const double t = domain[0] + (domain[1] - domain[0]) * i / 999;
            double p[3], q[3], r[3], uv[2];
            EXPECT_EQ(zq_eval1_0(t, s.space, p), 0);
            zq_eval1_0(t, s.curve1, uv);
            zq_eval2_0(uv[0], uv[1], header.surface1, q);
            zq_eval1_0(t, s.curve2, uv);
            zq_eval2_0(uv[0], uv[1], header.surface2, r);
            worst = std::max({worst, zq_v_dist(p, q, 3), zq_v_dist(p, r, 3)});
            // A sum of chords, always a little short of the curve. On a full circle 999 chords
            // lose less than two parts in a million.
            if (i > 0) length += zq_v_dist(p, last, 3);
            std::copy_n(p, 3, last);
        }
    }
    EXPECT_LE(worst, header.tolerance) << name;
    return length;
}

// Each case gives the number of branches and touches and their total length, so that a branch
// found twice, cut short or broken in two shows up in one of them.
TEST(SurfacesMeet, EveryBranchWholeAndOnce) {
    const double pi = M_PI;
    // Some cases come in pairs around a limit. A plane at z = 1 touches the ring along one circle,
    // 6 pi long; lowered by 1e-5 it cuts two circles of radius 3 ± 0.0045, together 12 pi, which a
    // tolerance of 1e-6 must tell apart.
    const struct {
        const char* name;
        Surface a, b;
        size_t branches, touches;
        // For the square tube of width 1 in the round one of radius 2, each of the two branches
        // has two straight sides of 1 and two arcs of 4 asin(0.25). Half a saddle has z = (1 -
        // x/2)(1 - y), which is zero along y = 1 and along its edge x = 2, each 2 long.
        double length;  ///< of all branches together
        double tolerance = 1e-4;
    } cases[] = {
        {"planes", plane(), tilted(plane(), 0.5), 1, 0, 20},
        {"half a saddle, whose edge lies in the plane", plane(), patch(1, {1, -1, 0, 0}), 2, 0, 4},
        {"an edge that touches, and a crossing that leaves it", plane(), patch(2, {0, 0, 1, 0, 0, -1}), 2, 0,
         4},
        {"planes at a small angle", plane(), tilted(plane(), 1e-3), 1, 0, 20},
        {"parallel planes", plane(), moved(plane(), 0, 0, 0.01), 0, 0, 0},
        {"a plane through a sphere's middle", plane(), makeSphere(2), 1, 0, 4 * pi},
        {"a plane that cuts a tiny cap off", plane(), moved(makeSphere(2), 0, 0, 1.9999), 1, 0,
         2 * pi * std::sqrt(4 - 1.9999 * 1.9999), 1e-6},
        {"a plane beside a sphere", plane(), moved(makeSphere(2), 0, 0, 2.01), 0, 0, 0},
        {"a plane on a sphere", plane(), moved(makeSphere(2), 0.3, 0.2, 2), 0, 1, 0},
        {"a plane through both sides of a tube", plane(), tilted(makeTube(1, -4, 4), pi / 2), 2, 0, 16},
        {"a plane along a tube", plane(), moved(tilted(makeTube(1, -4, 4), pi / 2), 0, 0, 1), 1, 0, 8},
        {"a plane through a ring", tilted(plane(), pi / 2), makeTorus(3, 1), 2, 0, 4 * pi},
        {"a plane on a ring", moved(plane(), 0, 0, 1), makeTorus(3, 1), 1, 0, 6 * pi},
        {"a plane on a ring, closely", moved(plane(), 0, 0, 1), makeTorus(3, 1), 1, 0, 6 * pi, 1e-6},
        {"a plane just into a ring", moved(plane(), 0, 0, 1 - 1e-5), makeTorus(3, 1), 2, 0, 12 * pi, 1e-6},
        {"a ball in its tube", makeSphere(1), makeTube(1, -4, 4), 1, 0, 2 * pi},
        {"a ball in its tube, closely", makeSphere(1), makeTube(1, -4, 4), 1, 0, 2 * pi, 1e-6},
        {"a ring in its tube", makeTorus(3, 1), makeTube(4, -2, 2), 1, 0, 8 * pi, 1e-5},
        {"a ring in its turned tube", makeTorus(3, 1), turned(makeTube(4, -2, 2), 1), 2, 0, 8 * pi, 1e-5},
        {"a ball in a ring's hole", makeTorus(3, 1), makeSphere(2), 1, 0, 4 * pi, 1e-5},
        {"a circle that just misses a pole", tilted(plane(), pi / 2 - 0.02), makeSphere(2), 1, 0, 4 * pi},
        {"tubes that cross", makeTube(1, -4, 4), tilted(makeTube(0.5, -4, 4), pi / 2), 2, 0, 6.3944},
        {"a folded sheet's halves", makePlane(4, 10), tilted(makePlane(4, 10), 1.9), 1, 0, 10},
        {"neighbours in one plane", makePlane(4, 10), moved(makePlane(4, 10), 0, 10, 0), 1, 0, 10},
        {"an edge that stops just above", makePlane(4, 10),
         moved(tilted(makePlane(4, 10), pi / 2), 0, 5, 5e-5), 1, 0, 10},
        {"corner to corner", makePlane(4, 10), moved(makePlane(4, 10), 10, 10, 0), 0, 1, 0},
        {"a plane across a square tube", plane(), squareTube(2, -4, 4), 1, 0, 8},
        {"a plane along its edges", turned(tilted(plane(), pi / 2), pi / 4), squareTube(2, -4, 4), 2, 0, 16},
        {"tubes of one radius", makeTube(1, -4, 4), tilted(makeTube(1, -4, 4), pi / 2), 4, 0, 15.2808},
        {"a tube that touches the ball around it, over its seam and both poles", makeSphere(2),
         moved(makeTube(1, -4, 4), 0, 1, 0), 6, 0, 15.2808},
        {"a square tube through a round one", squareTube(1, -4, 4), tilted(makeTube(2, -4, 4), pi / 2), 2, 0,
         2 * (2 + 4 * std::asin(0.25) * 2)},
        {"square tubes that cross", squareTube(1, -4, 4), tilted(squareTube(2, -4, 4), pi / 2), 2, 0, 8},
        {"a wave and its tangent where it turns round",
         wall(3, {{-10, 0}, {-6, 6}, {-2, -6}, {2, 6}, {6, -6}, {10, 0}}, 8), wall(1, {{-6, -6}, {6, 6}}, 8),
         1, 0, 8},
        {"a wall whose last points lie together", wall(3, {{-4, 0}, {-1, 2}, {2, 1}, {5, 2}, {5, 2}}, 8),
         moved(plane(), 0, 0, 2), 1, 0, 9.393},
        {"one that begins and ends like that",
         wall(3, {{-4, 0}, {-4, 0}, {-1, 2}, {2, 1}, {5, 2}, {5, 2}}, 8), moved(plane(), 0, 0, 2), 1, 0,
         9.400},
        {"spheres, across a seam", makeSphere(2), moved(makeSphere(2), 2, 0, 0), 2, 0, 2 * pi * std::sqrt(3)},
    };
    for (const auto& c : cases) {
        const auto before = std::chrono::steady_clock::now();
        const auto header = zq_bld_ssxh(c.a.get(), c.b.get(), c.tolerance);
        const int status = zq_x_srf_srf_eps(header.get());
        const double ms =
            std::chrono::duration<double>(std::chrono::steady_clock::now() - before).count() * 1e3;
        // Setting TIMES in the environment prints how long each case took and what it found;
        // nothing is asserted about time.
        if (getenv("TIMES")) std::printf("%8.2f ms  %s%s\n", ms, c.name, listed(*header).c_str());
        EXPECT_EQ(status, 0) << c.name;
        EXPECT_EQ(header->segments.size(), c.branches) << c.name << listed(*header);
        EXPECT_EQ(header->touches.size(), c.touches) << c.name << listed(*header);
        // After a failed search the segments may be incomplete, so their curves aren't measured.
        if (status != 0) continue;
        // One part in a hundred is allowed, and the 1e-9 leaves room where the expected length is
        // zero.
        EXPECT_NEAR(expectTogether(*header, c.name), c.length, 0.01 * c.length + 1e-9) << c.name;
    }
}

/// How often it runs back.
int turnsAlongU(const zq_curve& curve) {
    constexpr int kSteps = 10;
    int turns = 0;
    // NAN marks that there is no sample yet, and a way of 0 that there is no direction yet.
    double last = NAN, way = 0;
    zq_for_ring(curve.first, [&](const zq_spline* piece) {
        for (size_t knot = 1; knot < piece->knots.size(); ++knot)
            for (int i = 0; i < kSteps; ++i) {
                double uv[4];
                zq_eval_bs_0(std::lerp(piece->knots[knot - 1], piece->knots[knot], double(i) / kSteps), piece,
                             uv);
                const double step = uv[0] - std::exchange(last, uv[0]);
                // Written with a negation so that the NAN of the very first step is skipped along
                // with steps too small to have a direction.
                if (!(std::abs(step) > 1e-9)) continue;
                // Only a change of sign against the last real step counts, so a pause between two
                // steps forward isn't a turn.
                turns += step * way < 0;
                way = step;
            }
    });
    return turns;
}

TEST(SurfacesMeet, OverFoldsOfRows) {
    // A wall round a corner, where as many rows of control points lie together as the degree, or more, or nearly so.
    const double cosine = std::cos(0.3);
    const struct {
        const char* name;
        Surface other;
        double length;
        int turns;
    } others[] = {{"a plane", moved(tilted(plane(), 0.3), 0, 0, 2), 6 + 6 / cosine, 0},
                  {"a ball", moved(makeSphere(1.5), 1, 1, 2),
                   4 * std::acos(-1 / std::sqrt(1.25)) * std::sqrt(1.25), 2}};
    for (const int degree : {2, 3, 5})
        for (const int more : {0, 1, 3})
            for (const double apart : {0., 1e-9, 1e-6}) {
                std::vector<std::array<double, 2>> points;
                for (int i = 3; i > 0; --i) points.push_back({2. * i, 0});
                // One point just before the corner, degree + more - 2 on it and one just after
                // make degree + more rows within apart. For degree 2 with more = 0 none lies
                // between the two.
                points.push_back({apart, 0});
                points.insert(points.end(), degree + more - 2, {0, 0});
                points.push_back({0, apart});
                for (int i = 1; i <= 3; ++i) points.push_back({0, 2. * i});
                const Surface corner = wall(degree, points, 4);
                for (const auto& [name, other, length, turns] : others) {
                    SCOPED_TRACE(testing::Message() << name << ", degree " << degree << ", " << degree + more
                                                    << " rows within " << apart);
                    const auto header = zq_bld_ssxh(corner.get(), other.get(), 1e-4);
                    ASSERT_EQ(zq_x_srf_srf_eps(header.get()), ZQ_SECTION_DONE);
                    // The fold must not cut the branch in two, even where all these rows fall on
                    // one line.
                    EXPECT_EQ(header->segments.size(), 1u) << listed(*header);
                    EXPECT_NEAR(expectTogether(*header, name), length, 0.01);  // chords cut the corner
                    EXPECT_EQ(turnsAlongU(*header->segments[0].curve1), turns);
                }
            }
}

/// A tube's seam crosses the branch right beside that of the ball. What lies between them is short.
TEST(SurfacesMeet, BetweenTwoSeams) {
    for (const double seam : {-0.03, -0.01, -1e-3, 1e-3, 0.01, 0.03}) {
        // The tube runs along x through the ball's centre and cuts it in two circles of radius
        // 0.5, each pi long. Turning its seam by an angle moves it by half that angle: 0.015 at
        // most, and 5e-4 at least, which is just five times the tolerance.
        const Surface ball = makeSphere(2),
                      tube =
                          turned(tilted(turned(makeTube(0.5, -4, 4), M_PI / 2 + seam), M_PI / 2), M_PI / 2);
        const auto header = zq_bld_ssxh(ball.get(), tube.get(), 1e-4);
        ASSERT_EQ(zq_x_srf_srf_eps(header.get()), 0);
        // A piece between the seams that was lost or followed twice would change the length by at
        // least about 5e-4, which is more than the bound of 1e-4.
        EXPECT_NEAR(expectTogether(*header, "ball and tube"), 2 * M_PI, 1e-4) << seam << listed(*header);
    }
}

/// Wherever the seams are, and whether or not these lead through a crossing.
TEST(SurfacesMeet, BranchesEndTogetherWhereTheyCross) {
    for (const double seam : {0., M_PI / 2, 1., 2.})
        for (const double other : {0., M_PI / 2, 0.5}) {
            SCOPED_TRACE(testing::Message() << "seams at " << seam << " and " << other);
            // Two tubes of radius 1 whose axes cross at an angle of 1. Their branches cross each
            // other at (1, 0, 0) and (-1, 0, 0), where the surfaces touch.
            const Surface first = turned(makeTube(1, -4, 4), seam),
                          second = tilted(turned(makeTube(1, -4, 4), other), 1);
            const auto header = zq_bld_ssxh(first.get(), second.get(), 1e-3);
            ASSERT_EQ(zq_x_srf_srf_eps(header.get()), 0);
            int ends = 0;
            for (const zq_xseg& s : header->segments) {
                double uv[3][4], places[3][3], normals[2][3], ahead[3];
                // Start, middle and end of the branch. The middle is needed for the direction,
                // since the normals are parallel at the crossings.
                for (const int i : {0, 1, 2}) {
                    zq_eval_bs_0(std::lerp(s.curve1->first->start(), s.curve1->first->end(), i / 2.),
                                 s.curve1->first, uv[i]);
                    zq_eval_srf_0(uv[i][0], uv[i][1], first.get(), places[i]);
                    if (std::abs(places[i][0]) < 0.99) continue;  // both touch at (1, 0, 0) and (-1, 0, 0)
                    ++ends;
                    // Much sharper than the tolerance of 1e-3: ends have to lie on the crossing
                    // itself, so that branches which end there share the point.
                    EXPECT_NEAR(std::hypot(places[i][1], places[i][2]), 0, 1e-10);
                }
                // By the product of the normals, which lead away from both axes.
                const double axis[] = {0, -std::sin(1), std::cos(1)}, *const middle = places[1];
                // On the first tube the normal is the point without its z. On the second it is the
                // point less its part along that tube's axis.
                zq_V_set3(middle[0], middle[1], 0, normals[0]);
                zq_V_ApbB(middle, -zq_v_dot(middle, axis, 3), axis, normals[1], 3);
                zq_V_AxB(normals[0], normals[1], ahead);
                double way[3];
                zq_V_AmB(places[2], places[0], way, 3);
                // Each branch runs the way of the first surface's normal times the second's, and
                // not the way it happened to be followed.
                EXPECT_GT(zq_v_dot(way, ahead, 3), 0);
            }
            // Four branches with two ends each. One that ran on through a crossing would have too
            // few.
            EXPECT_EQ(ends, 8);
        }
}

/// However many steps it took to follow them.
TEST(SurfacesMeet, BranchesTakeFewSpans) {
    const struct {
        const char* name;
        Surface a, b;
        // An upper bound on the spans that have any length.
        int spans;  ///< of each curve
    } cases[] = {
        {"planes", plane(), tilted(plane(), 0.5), 1},
        {"a plane across a square tube", plane(), squareTube(2, -4, 4), 4},
        {"a plane through a tube, along it", plane(), tilted(makeTube(1, -4, 4), M_PI / 2), 1},
        {"a plane across a tube", plane(), makeTube(1, -4, 4), 16},
        {"tubes that cross", makeTube(1, -4, 4), tilted(makeTube(0.5, -4, 4), M_PI / 2), 20},
    };
    for (const auto& [name, a, b, spans] : cases) {
        SCOPED_TRACE(name);
        const auto header = zq_bld_ssxh(a.get(), b.get(), 1e-3);
        ASSERT_EQ(zq_x_srf_srf_eps(header.get()), 0);
        ASSERT_FALSE(header->segments.empty());
        expectTogether(*header, name);
        for (const zq_xseg& s : header->segments)
            for (const zq_curve* curve : {s.curve1, s.curve2, s.space}) {
                int count = 0;
                zq_for_ring(curve->first, [&](const zq_spline* piece) {
                    // Repeated knots span nothing and don't count.
                    for (size_t i = 1; i < piece->knots.size(); ++i)
                        count += piece->knots[i] > piece->knots[i - 1];
                });
                EXPECT_LE(count, spans);
            }
    }
}

/// Wherever those that follow a branch take their steps, and be it next to where a line goes on into an arc.
TEST(SurfacesMeet, BranchesHaveNoSpansWithoutLength) {
    // The outline is a straight piece of 2 and then a quarter circle, walled from z = -5 to 5, so
    // the ground at z = 0 cuts it half way up.
    constexpr double kTolerance = 0.01, kHeight = 10, kUp[] = {0, 0, 1}, kFrom[] = {0, 0, -5},
                     kTo[] = {2, 0, -5};
    const Surface ground = plane(200);
    // Each radius puts the steps along the branch elsewhere against the joint of line and arc, and
    // 111 of them make it likely that some land close to it.
    for (double radius = 5; radius <= 60; radius += 0.5) {
        // Straight beside the end of the line, so that the arc goes on from it without a corner.
        const double centre[] = {kTo[0], radius, kTo[2]};
        const Spline outline(zq_bs_line_2pt(kFrom, kTo));
        zq_spline* arc = zq_bs_carc_ang(centre, kUp, radius, kTo, 0, M_PI / 2);
        zq_bs_chv_ln01(outline.get()), zq_bs_chv_ln01(arc);
        ASSERT_EQ(zq_bs_merge(outline.get(), &arc), 0);
        const Surface bent(zq_srf_extr_bs(outline.get(), kUp, kHeight, 0, 1));
        const auto header = zq_bld_ssxh(ground.get(), bent.get(), kTolerance);
        ASSERT_EQ(zq_x_srf_srf_eps(header.get()), 0);
        ASSERT_EQ(header->segments.size(), 1U);
        double shortest = HUGE_VAL;
        const std::vector<double>& knots = header->segments[0].space->first->knots;
        // Spans of no length between repeated knots are meant to be there and are passed over.
        for (size_t i = 1; i < knots.size(); ++i)
            if (knots[i] > knots[i - 1]) shortest = std::min(shortest, knots[i] - knots[i - 1]);
        // The branch's parameter measures its length, so a knot step can be held against the
        // tolerance: none may be shorter than 0.1.
        EXPECT_GT(shortest, 10 * kTolerance) << radius;
    }
}

/// Cells of a fine grid whose corners lie on both sides, joined where they touch: as many groups as there are branches.
int countBranches(const std::function<double(double, double)>& height, double size) {
    // A size of 10 gives cells of about 0.017. Two branches that come closer than that flow
    // together into one group, so the count holds only for sheets that keep them apart.
    constexpr int kCells = 600;
    std::vector<char> isAbove((kCells + 1) * (kCells + 1));
    for (int i = 0; i <= kCells; ++i)
        for (int j = 0; j <= kCells; ++j)
            isAbove[i * (kCells + 1) + j] = height(size * i / kCells, size * j / kCells) > 0;
    // The four corners of a cell: all above gives 4 and all below 0, and between these the height
    // changes its sign within the cell.
    const auto isCut = [&](int i, int j) {
        const char* c = &isAbove[i * (kCells + 1) + j];
        const int sum = c[0] + c[1] + c[kCells + 1] + c[kCells + 2];
        return sum > 0 && sum < 4;
    };
    std::vector<char> seen(kCells * kCells);
    int groups = 0;
    for (int start = 0; start < kCells * kCells; ++start) {
        if (seen[start] || !isCut(start / kCells, start % kCells)) continue;
        ++groups;
        std::vector<int> open = {start};
        // Marked when put on the stack and not when taken off, so no cell is put there twice.
        seen[start] = 1;
        while (!open.empty()) {
            const int cell = open.back();
            open.pop_back();
            // The nine values of k are the cell itself, which is already seen, and its eight
            // neighbours. Diagonals belong to them because a branch may leave through a corner.
            for (int k = 0; k < 9; ++k) {
                const int i = cell / kCells + k / 3 - 1, j = cell % kCells + k % 3 - 1;
                if (i < 0 || j < 0 || i >= kCells || j >= kCells || seen[i * kCells + j] || !isCut(i, j))
                    continue;
                seen[i * kCells + j] = 1;
                open.push_back(i * kCells + j);
            }
        }
    }
    return groups;
}

TEST(SurfacesMeet, WavySheets) {
    std::mt19937 engine(4);
    std::uniform_real_distribution<double> unit(-1, 1);
    for (int round = 0; round < 12; ++round) {
        // The engine lives outside the loop with a fixed seed: every round has new sheets, and
        // every run the same ones. Another draw added before them would change all the sheets
        // after it.
        const auto random = [&](double, double) { return unit(engine); };
        const Surface a = makeSheet(9, 10, random), b = makeSheet(round % 3 ? 6 : 4, 10, random);
        // Both are graphs over the same square, x = 10 u / spans.
        const auto height = [&](double x, double y) {
            double p[3], q[3];
            // The two sheets have different domains, so x and y are scaled to each one's own end
            // before their heights are compared.
            zq_eval2_0(x / 10 * a->u.end(), y / 10 * a->v.end(), a.get(), p);
            zq_eval2_0(x / 10 * b->u.end(), y / 10 * b->v.end(), b.get(), q);
            return p[2] - q[2];
        };
        const auto header = zq_bld_ssxh(a.get(), b.get(), 1e-5);
        ASSERT_EQ(zq_x_srf_srf_eps(header.get()), 0);
        EXPECT_EQ(header->segments.size(), countBranches(height, 10)) << "round " << round << listed(*header);
        expectTogether(*header, "sheets");
    }
}

/// One branch leads over hundreds of spans, with a bend in each.
TEST(SurfacesMeet, AlongALongWave) {
    std::vector<std::array<double, 2>> wave;
    // Points go up and down by 10 at every step of 1 in x. 600 of them make a cubic of 597 spans.
    for (int i = 0; i < 600; ++i) wave.push_back({i - 300., i % 2 ? 5. : -5.});
    // The fence is 2 high and lowered by 1, so the sheet cuts it along the middle, away from its
    // edges.
    const Surface sheet = plane(700), fence = moved(wall(3, wave, 2), 0, 0, -1);
    const auto header = zq_bld_ssxh(fence.get(), sheet.get(), 1e-3);
    ASSERT_EQ(zq_x_srf_srf_eps(header.get()), 0);
    ASSERT_EQ(header->segments.size(), 1);
    EXPECT_NEAR(zq_len_bs(header->segments[0].space->first, 1e-3), 2121.8, 0.1);
}

/// A sheet that is folded over within its plane: no branch leads over the fold.
TEST(SurfacesMeet, AFoldIsSaidAtOnce) {
    const Surface folded = patch(3, std::vector<double>(16));
    // Drags one inner point far out within z = 0. The patch stays flat, but it now runs outwards
    // and back over itself beyond its own edges at 2.
    folded->cv(1, 1)[0] += 30, folded->cv(1, 1)[1] += 20;
    const std::clock_t start = std::clock();
    // Each of these lines lies beyond y = 2, where only the part that was dragged out reaches.
    for (const double y : {2.5, 3., 3.5, 4.}) {
        const double origin[] = {0, y, 0}, across[] = {0, 1, 0};
        zq_Hsegs header;
        // Where a branch would have to cross the fold the search answers that it didn't finish,
        // and it must find that out quickly.
        EXPECT_EQ(zq_srf_contour_2crv(folded.get(), origin, across, 1e-3, &header), ZQ_SECTION_UNFINISHED);
    }
    // Processor time of this program, half a second for all four lines, stretched by kSlowness for
    // slow builds.
    EXPECT_LT(std::clock() - start, kSlowness * CLOCKS_PER_SEC / 2);
}

TEST(SurfacesMeet, OverAnAreaIsSaid) {
    const Surface a = plane(), others[] = {moved(makePlane(5, 7), -1, 2, 0),
                                           tilted(plane(), 7e-6)};  // nowhere apart by the tolerance
    for (const Surface& b : others) {
        const auto header = zq_bld_ssxh(a.get(), b.get(), 1e-4);
        EXPECT_EQ(zq_x_srf_srf_eps(header.get()), ZQ_SECTION_COINCIDENT);
        EXPECT_TRUE(header->segments.empty());
    }
}

TEST(SurfacesMeet, BesideAFlatPartThatLiesOnTheOther) {
    // A step: floor, riser and upper floor, along y.
    const Surface step(zq_bld_srf(3, 1, 1, 3, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    step->u.knots = {0, 1, 2, 3}, step->v.knots = {0, 1};
    // The floor from x = 0 to 2 at height 0, the riser at x = 2, and the upper floor from 2 to 5
    // at height 1.
    const double profile[4][2] = {{0, 0}, {2, 0}, {2, 1}, {5, 1}};
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 2; ++j) zq_V_set3(profile[i][0], 4 * j, profile[i][1], step->cv(i, j));
    // At either height the level lies on one whole floor and also meets the riser in a line. The
    // shared floor must not hide that line.
    for (const double height : {0.0, 1.0}) {
        const double corners[][3] = {{-9, -9, height}, {9, -9, height}, {-9, 9, height}};
        const Surface level(zq_srf_pln(corners[0], corners[1], corners[2]));
        // A search that looks for flat parts in just one of its surfaces would pass in one order
        // and fail in the other.
        for (const bool stepFirst : {true, false}) {
            const auto header = stepFirst ? zq_bld_ssxh(step.get(), level.get(), 1e-4)
                                          : zq_bld_ssxh(level.get(), step.get(), 1e-4);
            ASSERT_EQ(zq_x_srf_srf_eps(header.get()), 0) << "at " << height;
            ASSERT_FALSE(header->segments.empty());
            for (const zq_xseg& line : header->segments)
                EXPECT_NEAR(line.points.front().place[2], height, 1e-4);
        }
    }
    // Lies wholly inside the upper floor, so there is no line beside the shared area and the
    // answer is that they coincide.
    const double patch[][3] = {{3, 1, 1}, {4, 1, 1}, {3, 2, 1}};
    const Surface within(zq_srf_pln(patch[0], patch[1], patch[2]));
    // The step against itself shares all of its area, riser included.
    for (const Surface* other : {&step, &within}) {
        const auto header = zq_bld_ssxh(step.get(), other->get(), 1e-4);
        EXPECT_EQ(zq_x_srf_srf_eps(header.get()), ZQ_SECTION_COINCIDENT);
        EXPECT_TRUE(header->segments.empty());
    }
}

TEST(Contours, HeightsAndHorizonsOfASphere) {
    const Surface sphere = makeSphere(2);
    zq_Hsegs record;
    // A record for a single surface is filled in by hand and used again for each search below,
    // which replaces its segments.
    record.surface1 = sphere.get(), record.tolerance = 1e-4;
    // Both directions have length 3. For a contour that length goes into the value; for a horizon
    // the value is a cosine and the length must not matter.
    const double up[3] = {0, 0, 3}, aside[3] = {1, 2, 2};
    const auto lengthOf = [&] {
        double length = 0;
        for (const zq_xseg& s : record.segments) {
            length += zq_len_crv(s.space, 1e-6);
            // There is no second surface, so there is no curve in its parameters.
            EXPECT_EQ(s.curve2, nullptr);
            double uv[2], p[3], q[3];
            for (const zq_xseg::Point& point : s.points) {
                // A point's length is also the parameter of the branch's curves, which lets each
                // stored point be looked up on both of them.
                zq_eval1_0(point.length, s.curve1, uv);
                zq_eval2_0(uv[0], uv[1], sphere.get(), p);
                zq_eval1_0(point.length, s.space, q);
                EXPECT_LE(zq_v_dist(p, q, 3), 1e-4);
            }
        }
        return length;
    };
    record.value = 3;  // z = 1
    ASSERT_EQ(zq_contour_2crv(up, &record), 0);
    EXPECT_NEAR(lengthOf(), 2 * M_PI * std::sqrt(3), 1e-3);

    for (const double cosine : {0.0, 0.5, -0.9}) {
        record.value = cosine;
        for (const double* direction : {up, aside}) {
            ASSERT_EQ(zq_horizon_2crv(direction, &record), 0) << cosine;
            // The normal of a sphere makes a fixed angle with the direction along a circle of
            // radius 2 sqrt(1 - cosine^2). For 0.5 that is a length of 10.88 and for -0.9 one of
            // 5.48.
            EXPECT_NEAR(lengthOf(), 4 * M_PI * std::sqrt(1 - cosine * cosine), 1e-2) << cosine;
        }
    }
    // Well above the sphere: finding nothing is a success, and what the record held before must be
    // gone.
    const double origin[3] = {0, 0, 5};
    EXPECT_EQ(zq_srf_contour_2crv(sphere.get(), origin, up, 1e-4, &record), 0);
    EXPECT_TRUE(record.segments.empty());
    EXPECT_EQ(zq_srf_contour_2crv(sphere.get(), origin, nullptr, 1e-4, &record), ZQ_SECTION_BAD_INPUT);
}

/// Each of its places would do, and rounding tells some of them from others.
TEST(Contours, WallsSeenEdgeOnHaveNoHorizon) {
    for (int turn = 0; turn < 40; ++turn) {
        const qxLinear::Vector up(std::sin(1.3 * turn), std::cos(0.7 * turn), 0.1 + std::sin(0.3 * turn));
        // Both are at right angles to up, so the foot of the wall lies in a plane square to it.
        const qxLinear::Vector along = up.orthogonalVector(), aside = cross(up, along);
        const ZqOwned<zq_spline> foot(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
        const double bends[][2] = {{0, 0}, {8, 0}, {12, 10}, {20, 10}};
        for (int i = 0; i < 4; ++i)
            std::copy_n((along * bends[i][0] + aside * bends[i][1]).data(), 3, foot->cv(i));
        // Pulled along up, the wall has each of its normals at a right angle to up. The condition
        // for a horizon is then met all over and not along any line.
        const ZqOwned<zq_surface> wall(zq_srf_extr_bs(foot.get(), up.data(), 10, 0, 1));
        zq_Hsegs record;
        record.surface1 = wall.get(), record.tolerance = 1e-3;
        // Rounding puts some normals a little to one side and some to the other. The search has to
        // see this as no horizon at all, and not as scattered pieces or a failure.
        EXPECT_EQ(zq_horizon_2crv(up.data(), &record), ZQ_SECTION_DONE) << turn;
        EXPECT_TRUE(record.segments.empty()) << turn;
    }
}

/// Whoever ends a curve with a double click has walls over it that come to rest there.
TEST(Contours, CrossWallsThatComeToRest) {
    const double up[3] = {0, 0, 1};
    // Every outline has its first point, its last or both twice, so the curve's speed drops to
    // zero there and so does one side of the wall's parameter grid.
    for (const std::vector<std::array<double, 2>>& points :
         {std::vector<std::array<double, 2>>{{0, 0}, {30, 20}, {60, 10}, {90, 20}, {90, 20}},
          {{5, 25}, {5, 25}, {15, 20}, {35, 20}, {55, -30}},
          {{-5, 5}, {-5, 5}, {20, 25}, {35, 0}, {55, -15}, {75, -15}, {95, -10}},
          {{5, -5}, {5, -5}, {20, -25}, {40, -5}, {60, 10}, {80, 15}, {95, 0}, {125, 0}, {125, 0}}})
        for (const double height : {5., 10.}) {
            const Surface standing = wall(3, points, 40);
            const double origin[3] = {0, 0, height};
            zq_Hsegs record;
            EXPECT_EQ(zq_srf_contour_2crv(standing.get(), origin, up, 1e-3, &record), ZQ_SECTION_DONE);
            ASSERT_EQ(record.segments.size(), 1u) << listed(record);
            const auto &from = record.segments[0].points.front(), &to = record.segments[0].points.back();
            // The branch must reach the very ends, where the wall comes to rest: the first outline
            // asks for 90 - 0 = 90. The absolute value leaves open which way it runs.
            EXPECT_NEAR(std::abs(from.place[0] - to.place[0]), points.back()[0] - points.front()[0], 1e-3);
        }
}

}  // namespace
