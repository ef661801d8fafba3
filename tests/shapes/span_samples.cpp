// Samples of spans: where they lie, and that a new knot changes none but those beside it.
#include "shapes/reading/span_samples.h"

#include <gtest/gtest.h>

#include <numeric>

#include "drawn_curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"

using namespace shapes_test;
using qxLinear::Point, qxLinear::Vector;

namespace {

/// A rim with two round corners: its knots are simple ones, and full ones between its pieces.
ZqOwned<zq_spline> rim() {
    ZqOwned<zq_spline> rim(rounded({{0, 0, 5}, {40, 0, 5}, {40, 30, 5}, {0, 30, 5}}, 8));
    zq_set_deg_bs(rim.get(), 3);
    // The degree is raised first because knots[degree] is the first knot past the start's copies
    // only for the final degree. The new simple knot goes halfway between it and the start, so the
    // first side gets a knot inside.
    zq_bs_add_kn(std::midpoint(rim->start(), rim->knots[rim->degree]), 1, rim.get());
    return rim;
}

std::vector<double> parametersOf(const std::vector<MO_meas_crv_sample>& samples) {
    std::vector<double> parameters;
    for (const auto& sample : samples) parameters.push_back(sample.station.t);
    return parameters;
}

// Compares exactly, without a tolerance. On a wrong size ASSERT_EQ merely returns from this
// helper, so the calling test goes on.
void expectSame(const std::vector<MO_meas_station>& a, const std::vector<MO_meas_station>& b) {
    ASSERT_EQ(a.size(), b.size());
    for (size_t i = 0; i < a.size(); ++i) {
        EXPECT_EQ(a[i].t, b[i].t) << i;
        EXPECT_EQ(a[i].isAtEnd, b[i].isAtEnd) << i;
    }
}

}  // namespace

TEST(SpanSamples, KeepOffCorners) {
    const ZqOwned<zq_spline> curve(bezier({{0, 0, 0}, {1, 2, 0}, {3, 2, 0}, {4, 0, 0}}));
    zq_bs_add_kn(0.5, 1, curve.get());
    // The knot at 0.5 makes two spans of length 0.5, each sampled in steps of 0.125. At the
    // curve's ends the sample moves inwards by a hundredth of a span, 0.01 * 0.5 = 0.005, so 0
    // becomes 0.005 and 1 becomes 0.995. The simple knot at 0.5 is sampled where it lies.
    const std::vector<double> expected{0.005, 0.125, 0.25, 0.375, 0.5, 0.625, 0.75, 0.875, 0.995};
    const auto samples = mo_meas_crv_build(*curve, {});
    ASSERT_EQ(samples.size(), expected.size());
    for (size_t i = 0; i < expected.size(); ++i) {
        EXPECT_NEAR(samples[i].station.t, expected[i], 1e-15);
        EXPECT_EQ(samples[i].station.isAtEnd, i + 1 == expected.size());
    }
    // Uniform samples lie at 1/5 to 4/5 of a span, hence on no knot. The integer division i / 4
    // yields the span: i = 5 is in span 1 at share 2/5, which gives (1 + 0.4) / 2 = 0.7.
    const auto even = parametersOf(mo_meas_crv_build(*curve, {.isUniform = true}));
    ASSERT_EQ(even.size(), 8);
    for (int i = 0; i < 8; ++i) EXPECT_NEAR(even[i], (i / 4 + (i % 4 + 1) / 5.0) / 2, 1e-15);
}

// With a direction given, inPlane is that direction crossed with the tangent. Without one, the
// normal comes from the curve's own bend and is zero where the curve is straight.
TEST(SpanSamples, HaveFramesThatGoAlong) {
    const ZqOwned<zq_spline> curve = rim();
    const Vector up(0, 0, 1);
    for (const auto& sample : mo_meas_crv_build(*curve, {.areUnit = true}, up)) {
        EXPECT_EQ(sample.point, nurbs::pointAt(*curve, sample.station.t));
        EXPECT_NEAR(sample.tangent.length(), 1, 1e-12);
        EXPECT_LT((cross(up, sample.tangent) - sample.inPlane).length(), 1e-12);
    }
    const auto own = mo_meas_crv_build(*curve, {.areUnit = true});
    EXPECT_EQ(own.front().normal, Vector()) << "it begins straight";
    // Straight sides have a zero normal, so the longest one surely belongs to an arc. The rim runs
    // counter-clockwise seen from above, hence +z.
    const auto bent =
        std::ranges::max_element(own, {}, [](const auto& each) { return each.normal.length(); });
    EXPECT_LT((bent->normal - up).length(), 1e-9) << "it turns to the left";
}

// The curve lives through all rounds while the samples are built anew in each, so the pass with 3
// copies meets the simple knots that the first pass put in.
TEST(SpanSamples, ComeAnewBesideANewKnotAlone) {
    const ZqOwned<zq_spline> curve = rim();
    const MO_meas_options how{.inSpan = 3};
    for (const int copies : {1, 3})  // an edit point, and then a corner there
        for (const double share : {0.03, 0.5, 0.97}) {
            const double knot = std::lerp(curve->start(), curve->end(), share);
            auto samples = mo_meas_crv_build(*curve, how);
            EXPECT_FALSE(mo_meas_crv_refresh_span(*curve, how, knot + 1e-3, samples)) << "no knot lies there";
            // The rim lies at z = 5, so 99 marks a sample as untouched; one that is computed anew
            // loses the mark.
            for (auto& sample : samples) sample.point[2] = 99;
            // The neighbouring knots have to be read before the insertion. The 1e-9 steps over the
            // knot itself, which is already there in the second pass. The sample at before is
            // renewed, but the one at after belongs to the next span and keeps its mark.
            const double before = *std::prev(std::ranges::lower_bound(curve->knots, knot - 1e-9)),
                         after = *std::ranges::upper_bound(curve->knots, knot + 1e-9);
            ASSERT_GE(zq_bs_add_kn(knot, copies, curve.get()), 0);
            ASSERT_TRUE(mo_meas_crv_refresh_span(*curve, how, knot, samples));
            EXPECT_EQ(parametersOf(samples), parametersOf(mo_meas_crv_build(*curve, how)));
            for (const auto& [station, point, tangent, second, normal, inPlane] : samples)
                EXPECT_EQ(point[2] == 99, station.t < before || station.t >= after) << station.t;
        }
}

TEST(SpanSamples, OfSurfacesComeAnewInWholeRows) {
    const ZqOwned<zq_spline> curve = rim();
    const double up[] = {0, 0, 1};
    for (const bool isInU : {false, true}) {
        const ZqOwned<zq_surface> wall(zq_srf_extr_bs(curve.get(), up, 20, 0, 1));
        ASSERT_TRUE(wall);
        // The insertion below caps the copies at the direction's degree, since a knot can't
        // usefully be fuller than that.
        for (const int copies : {1, 3}) {
            MO_meas_srf_grid grid = mo_meas_srf_build(*wall, {});
            // This is a reference into the wall, so its knots and degree are the current ones
            // after each insertion.
            const zq_surface::Direction& way = isInU ? wall->u : wall->v;
            const double knot = std::lerp(way.start(), way.end(), 0.4);
            EXPECT_FALSE(mo_meas_srf_refresh_span(*wall, {}, isInU, way.end(), grid))
                << "nothing lies behind";
            (isInU ? zq_srf_add_knu : zq_srf_add_knv)(knot, std::min(copies, way.degree), wall.get(), 1e-9);
            ASSERT_TRUE(mo_meas_srf_refresh_span(*wall, {}, isInU, knot, grid));
            const MO_meas_srf_grid anew = mo_meas_srf_build(*wall, {});
            expectSame(grid.u, anew.u), expectSame(grid.v, anew.v);
            ASSERT_EQ(grid.samples.size(), anew.samples.size());
            for (size_t i = 0; i < grid.u.size(); ++i)
                for (size_t j = 0; j < grid.v.size(); ++j) {
                    // Points are held against the surface itself, so that kept samples are checked
                    // as well as renewed ones; normals are held against a full build.
                    const Point there = nurbs::pointAt(*wall, grid.u[i].t, grid.v[j].t);
                    EXPECT_LT(distance(grid.at(i, j).point, there), 1e-12) << i << ' ' << j;
                    EXPECT_LT((grid.at(i, j).normal - anew.at(i, j).normal).length(), 1e-9);
                }
        }
    }
}
