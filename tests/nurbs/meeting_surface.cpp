/*
 * Tests where curves and rays meet a surface, against counts known from the shapes or taken by
 * sampling. A header carries the tolerance and receives the hits; it takes the curve and surface
 * too, or the search gets them directly as splines and surfaces. Hits are single places or
 * overlaps, and their ends are evaluated again on both sides. Rays skip the header and fill a
 * plain vector, which is emptied on each call.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "meeting_fixtures.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/transform.h"

namespace {

std::string listed(const zq_csxh& header) {
    std::ostringstream out;
    for (const zq_csxd& h : header.hits)
        out << "\n  " << h.t << (h.overlap ? " overlap to " : " place ") << h.end << " uv " << h.uv[0] << " "
            << h.uv[1] << " off " << h.distance;
    return out.str();
}

TEST(CurveMeetsSurface, EveryPlaceOnce) {
    // The tube ends at z = -3 and 3, so the line along it from -5 to 5 must give an overlap that
    // stops with the surface and not with the curve.
    const Surface sphere = makeSphere(2), cylinder = makeTube(1, -3, 3);
    const struct {
        const char* name;
        const zq_surface* surface;
        Spline curve;
        int places, overlaps;
    } cases[] = {
        {"through a sphere", sphere.get(), makeLine({-3, 0.1, 0.2}, {3, 0.3, 0.1}), 2, 0},
        {"through its poles", sphere.get(), makeLine({0, 0, -3}, {0, 0, 3}), 2, 0},
        {"along its side", sphere.get(), makeLine({-3, 0, 2}, {3, 0, 2}), 1, 0},
        {"past it", sphere.get(), makeLine({-3, 0, 2.00001}, {3, 0, 2.00001}), 0, 0},
        {"its equator", sphere.get(), makeCircle(2), 0, 1},
        {"a ring inside", sphere.get(), makeCircle(1.9), 0, 0},
        {"a line on a cylinder that ends first", cylinder.get(), makeLine({1, 0, -5}, {1, 0, 5}), 0, 1},
        {"a line that ends on a cylinder", cylinder.get(), makeLine({0, 0, 0}, {0, 1, 0}), 1, 0},
    };
    // 10 km off there are as many.
    for (const double off : {0., 1e6})
        for (const auto& c : cases) {
            // Translation changes its object in place, and the cases are used again for the next
            // offset, so copies are moved.
            const Curve curve(zq_crv_bs(zq_bs_copy(c.curve.get())));
            const Surface surface(zq_srf_copy(c.surface));
            const double away[] = {off, 0.7 * off, -0.3 * off};
            zq_translate(curve.get(), away);
            zq_translate(surface.get(), away);
            const auto header = zq_bld_csxh_eps(curve.get(), surface.get(), 1e-7);
            ASSERT_EQ(zq_x_crv_srf_eps(header.get()), 0) << c.name;
            int overlaps = 0;
            for (const zq_csxd& hit : header->hits) {
                overlaps += hit.overlap;
                double p[3], q[3];
                // The end parameters are evaluated for single places as well, so the search has to
                // fill them for every hit.
                EXPECT_EQ(zq_eval1_0(hit.end, curve.get(), p), 0);
                EXPECT_EQ(zq_eval2_0(hit.endUv[0], hit.endUv[1], surface.get(), q), 0);
                // Coordinates near 1e6 are about 1e-10 apart, so the bound grows with the offset,
                // by 1e-9 there.
                EXPECT_LE(zq_v_dist(p, q, 3), 1e-7 + 1e-15 * off) << c.name;
                EXPECT_LE(hit.distance, 1e-7) << c.name;
            }
            EXPECT_EQ(header->hits.size() - overlaps, c.places) << c.name << listed(*header);
            EXPECT_EQ(overlaps, c.overlaps) << c.name << listed(*header);
        }
}

/// The curve's side of a graph z = f(x, y) changes once for every crossing.
TEST(CurveMeetsSurface, RandomCurvesThroughAWavySheet) {
    for (const int degree : {1, 2, 3, 5, 11}) {
        Surface sheet(zq_bld_srf(3, degree, 3, 8, 8, 0, 0, 0));
        for (auto* d : {&sheet->u, &sheet->v})
            for (int i = 0; i < d->knotCount(); ++i) d->knots[i] = std::clamp(i - d->degree + 1, 0, 8);
        // The mean of as many successive knots as the degree. A spline with these means as its
        // coefficients gives back its own parameter, which keeps x and y linear in u and v. For
        // degree 3 and i = 1 the mean is (0 + 0 + 1) / 3, so x = -7.33.
        const auto greville = [](const zq_surface::Direction& d, int i) {
            double sum = 0;
            for (int k = 0; k < d.degree; ++k) sum += d.knots[i + k];
            return sum / d.degree;
        };
        // x = 2u - 8 and y = 2v - 8 exactly.
        for (int j = 0; j < sheet->v.cvCount(); ++j)
            for (int i = 0; i < sheet->u.cvCount(); ++i) {
                const double x = 2 * greville(sheet->u, i) - 8, y = 2 * greville(sheet->v, j) - 8;
                const double point[3] = {x, y, 2 * std::sin(1.7 * x) * std::cos(1.3 * y)};
                std::copy_n(point, 3, sheet->cv(i, j));
            }
        for (unsigned seed = 0; seed < 8; ++seed) {
            const Spline s = makeSpline({3, 3, seed % 2 == 1, Kind::Clamped}, 7, seed);
            // Undoes x = 2u - 8 and y = 2v - 8 to find the sheet's point straight above or below
            // the curve's, so comparing the two z is enough.
            const auto side = [&](double t) {
                double p[3], q[3];
                zq_eval_bs_0(t, s.get(), p);
                zq_eval2_0((p[0] + 8) / 2, (p[1] + 8) / 2, sheet.get(), q);
                return p[2] > q[2];
            };
            size_t changes = 0;
            // Two crossings within one step would cancel out and go uncounted, so the steps have
            // to be much finer than the waves.
            constexpr int kSteps = 20000;
            bool last = side(s->start());
            for (int i = 1; i <= kSteps; ++i) {
                const bool now = side(s->start() + (s->end() - s->start()) * i / kSteps);
                changes += now != last;
                last = now;
            }
            // No curve or surface is set, because the call below is given both; the header brings
            // the tolerance and collects the hits.
            const auto header = zq_bld_csxh_eps(nullptr, nullptr, 1e-7);
            ASSERT_EQ(zq_x_bs_srf_spec_eps(s.get(), sheet.get(), header.get()), 0);
            EXPECT_EQ(header->hits.size(), changes)
                << "degree " << degree << " seed " << seed << listed(*header);
        }
    }
}

/// All along a diagonal of its parameters the sheet is where the line crosses it.
TEST(CurveMeetsSurface, ASheetFlattenedIntoALineIsGivenUpBeforeMemoryRunsOut) {
    const Surface flat(zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    flat->u.knots = flat->v.knots = {0, 1};
    // All points have x = 10 and z = 0, and y = 15 + 8 (u + v). The line at y = 23 therefore meets
    // the sheet for every u + v = 1, an endless row of parameters for one point.
    flat->cvs = {10, 15, 0, 10, 23, 0, 10, 23, 0, 10, 31, 0};
    const Spline line = makeLine({10, 23, 16}, {10, 23, -16});
    const auto header = zq_bld_csxh_eps(nullptr, flat.get(), 1e-4);
    EXPECT_EQ(zq_x_bs_srf_spec_eps(line.get(), flat.get(), header.get()), -1);
}

TEST(RayMeetsSurface, AheadOrOnTheWholeLine) {
    const Surface sphere = makeSphere(2);
    // The direction isn't of unit length, and t counts in multiples of it: from z = 1 to the top
    // at 2 takes t = 2, and to the bottom at -2 it takes t = -6.
    const double inside[3] = {0, 0, 1}, up[3] = {0, 0, 0.5}, none[3] = {0, 0, 0};
    std::vector<ZqRayHit> hits;
    ASSERT_EQ(zq_x_ray_srf_eps(inside, up, sphere.get(), 1, 1e-6, &hits), 0);
    ASSERT_EQ(hits.size(), 1);
    EXPECT_NEAR(hits[0].t, 2, 1e-9);
    EXPECT_NEAR(hits[0].point[2], 2, 1e-9);
    // With 0 instead of 1 the line behind the origin counts too, and hits come in rising order of
    // t.
    ASSERT_EQ(zq_x_ray_srf_eps(inside, up, sphere.get(), 0, 1e-6, &hits), 0);
    ASSERT_EQ(hits.size(), 2);
    EXPECT_NEAR(hits[0].t, -6, 1e-9);
    // Without a direction there is no ray. The hits of the call before must not survive the error.
    EXPECT_EQ(zq_x_ray_srf_eps(inside, none, sphere.get(), 0, 1e-6, &hits), -1);
    EXPECT_TRUE(hits.empty());
    const double outside[3] = {0, 0, 5};
    EXPECT_EQ(zq_x_ray_srf_eps(outside, up, sphere.get(), 1, 1e-6, &hits), 0);
    EXPECT_TRUE(hits.empty());
}

TEST(RayMeetsSurface, AtARightAngle) {
    // At 1e7 doubles are about 1.9e-9 apart, which still leaves some fifty steps within the
    // tolerance.
    for (const double away : {0.0, 1e3, 1e7}) {
        const Surface plane = makeSheet(5, 10, [&](double, double) { return away; });
        const double origin[3] = {3, 4, away - 1}, up[3] = {0, 0, 1}, along[3] = {1, 0, 0},
                     in[3] = {-5, 4, away};
        std::vector<ZqRayHit> hits;
        ASSERT_EQ(zq_x_ray_srf_eps(origin, up, plane.get(), 1, 1e-7, &hits), 0);
        ASSERT_EQ(hits.size(), 1) << away;
        EXPECT_NEAR(hits[0].t, 1, 1e-6) << away;
        EXPECT_FALSE(hits[0].overlap);
        // Runs within the sheet, entering at x = 0 after 5 and leaving at x = 10 after 15, so the
        // one hit is an overlap with both ends.
        ASSERT_EQ(zq_x_ray_srf_eps(in, along, plane.get(), 1, 1e-7, &hits), 0);
        ASSERT_EQ(hits.size(), 1) << away;
        EXPECT_TRUE(hits[0].overlap);
        EXPECT_NEAR(hits[0].t, 5, 1e-4) << away;
        EXPECT_NEAR(hits[0].end, 15, 1e-4) << away;
    }
}

}  // namespace
