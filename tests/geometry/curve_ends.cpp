/*
 * Tests how loose curve pieces are oriented, ordered and joined by the nearness of their ends, and
 * how a law of sampled values turns into a spline. Input is scrambled in order and direction by
 * seeded engines or a fixed stride, so the expected result can be worked out from how the pieces
 * were made. The large counts run the same calls on tens of thousands of pieces. Curves are held
 * by ZqOwned, while splines appended to them are not released separately here.
 */
#include "shapes/chains/curve_ends.h"

#include <random>

#include "../nurbs/fixtures.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/measure.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "shapes/chains/pieces.h"
#include "shapes/curves/value_law.h"

using qxLinear::Point;

namespace {

/// Lines round a circle, each perhaps turned, in any order.
std::vector<MC_CurveEnds> scrambledRing(int count, std::mt19937& engine, double radius = 100) {
    std::vector<MC_CurveEnds> lines;
    const auto corner = [&](int i) {
        // The modulo lets the last line end in exactly the corner where the first one starts, so
        // the ring closes without rounding.
        const double angle = 2 * 3.14159265358979 * (i % count) / count;
        return Point(radius * std::cos(angle), radius * std::sin(angle), 0);
    };
    for (int i = 0; i < count; ++i) {
        lines.push_back({corner(i), corner(i + 1)});
        if (engine() % 2) std::swap(lines.back()[0], lines.back()[1]);
    }
    std::shuffle(lines.begin(), lines.end(), engine);
    return lines;
}

}  // namespace

TEST(CurveEnds, OrientationFollowsTheFirstCurve) {
    // a -> b <- c, and one far away
    const std::vector<MC_CurveEnds> some{{Point(0, 0, 0), Point(1, 0, 0)},
                                         {Point(1, 0, 0), Point(2, 0, 0)},
                                         {Point(5, 0, 0), Point(2, 0, 0)},
                                         {Point(9, 9, 9), Point(8, 8, 8)}};
    // The result names the ends that meet: 2 is the end of the first with the start of the second,
    // 3 the start with the end, 4 both ends, and 0 means that no pair is within the tolerance.
    EXPECT_EQ(MC_nearest_end_pair(some[0], some[1], 1e-3), 2);
    EXPECT_EQ(MC_nearest_end_pair(some[1], some[0], 1e-3), 3);
    EXPECT_EQ(MC_nearest_end_pair(some[1], some[2], 1e-3), 4);
    EXPECT_EQ(MC_nearest_end_pair(some[0], some[3], 1e-3), 0);
    EXPECT_EQ(MC_orient_by_end_pairs(some, 1e-3),
              (std::vector{RUNS_ALONG, RUNS_ALONG, RUNS_AGAINST, NOT_CONNECTED}));

    std::mt19937 engine(3);
    // With radius 1e5 and 100000 corners each line is about 6.28 long, far more than the tolerance
    // of 1e-3, so neighbouring corners can't be mistaken for one another.
    const auto ring = scrambledRing(100000, engine, 1e5);
    const auto found = MC_orient_by_end_pairs(ring, 1e-3);
    // The cross product is positive if the line is stored anticlockwise. Comparing that with
    // RUNS_ALONG gives the direction after orientation: a clockwise line marked RUNS_AGAINST also
    // counts as anticlockwise. The ring may go round either way, so each line is compared with the
    // first.
    const auto runsLeft = [&](size_t i) {
        return ((ring[i][0].x() * ring[i][1].y() - ring[i][0].y() * ring[i][1].x()) > 0) ==
               (found[i] == RUNS_ALONG);
    };
    for (size_t i = 0; i < ring.size(); ++i) ASSERT_EQ(runsLeft(i), runsLeft(0));
}

TEST(Chains, AreFoundInAnyOrder) {
    std::mt19937 engine(4);
    auto ring = scrambledRing(100000, engine, 1e5);
    // This line at the centre is 1e5 away from the ring and must form a second chain of its own.
    ring.push_back({Point(0, 0, 0), Point(1, 0, 0)});
    const auto chains = MC_find_chains(ring, 1e-3, true);
    ASSERT_EQ(chains.size(), 2u);
    ASSERT_EQ(chains[0].size(), 100000u);
    for (size_t i = 1; i < chains[0].size(); ++i) {
        // A link is left at end 1, or at end 0 if it is reversed, and entered at the opposite one.
        // The indices !a.reversed and b.reversed pick just these two ends.
        const MC_Link &a = chains[0][i - 1], &b = chains[0][i];
        ASSERT_LT(distance(ring[a.piece][!a.reversed], ring[b.piece][b.reversed]), 1e-3);
    }
}

TEST(Chains, ManyPiecesMayMeetInOnePlace) {
    std::vector<MC_CurveEnds> spokes;
    // The far ends all differ, in z at least, so pieces can meet at the origin only. A chain
    // passes through it once and uses up two spokes, which makes 50000 chains. As the spokes all
    // start there, those after the first run against it.
    for (int i = 0; i < 100000; ++i) spokes.push_back({Point(0, 0, 0), Point(std::cos(i), std::sin(i), i)});
    EXPECT_EQ(MC_find_chains(spokes, 1e-3, true).size(), spokes.size() / 2);
    const auto orientations = MC_orient_by_end_pairs(spokes, 1e-3);
    EXPECT_EQ(std::ranges::count(orientations, RUNS_AGAINST), std::ssize(spokes) - 1);
}

TEST(Chains, CurvesAreJoinedWhereTheirKindsAgree) {
    const double places[][3] = {{0, 0, 0}, {1, 0, 0}, {2, 1, 0}, {3, 1, 0}, {4, 0, 0}};
    ZqOwned<zq_curve> curve(zq_bld_crv(3));
    // Appended out of order, with the last line of the path raised to degree 3. The three linear
    // ones become one spline of 3 spans, and the cubic one stays a piece of its own.
    for (const int i : {2, 0, 3, 1}) {
        zq_spline* line = zq_bs_line_2pt(places[i], places[i + 1]);
        if (i == 3) zq_set_deg_bs(line, 3);
        zq_crv_app_bs(curve.get(), line);
    }
    MC_chain_curve_pieces(curve.get(), 1e-6, 5);
    ASSERT_EQ(curve->pieces, 2);
    EXPECT_EQ(curve->first->spans, 3);
    EXPECT_EQ(curve->first->start(), 5);
    EXPECT_EQ(curve->form, ZQ_FORM_OPEN);
    // The path has two level lines of length 1 and two diagonals of length √2.
    EXPECT_NEAR(zq_len_crv(curve.get(), 1e-9), 2 + 2 * std::sqrt(2), 1e-9);
}

TEST(Chains, TensOfThousandsOfPiecesBecomeOneCurve) {
    constexpr int kCount = 30000;
    ZqOwned<zq_curve> curve(zq_bld_crv(3));
    for (int i = 0; i < kCount; ++i) {
        // 7919 has no factor in common with 30000, so k takes each value from 0 to 29999 once.
        const int k = i * 7919 % kCount;  // in no order
        const double from[] = {k * 1.0, k % 2 * 1.0, 0}, to[] = {k + 1.0, (k + 1) % 2 * 1.0, 0};
        zq_crv_app_bs(curve.get(), zq_bs_line_2pt(from, to));
    }
    MC_chain_curve_pieces(curve.get(), 1e-6);
    ASSERT_EQ(curve->pieces, 1);
    EXPECT_EQ(curve->first->spans, kCount);
}

TEST(Chains, ScatteredPiecesFollowWhateverIsNearest) {
    constexpr int kCount = 50000;
    std::mt19937 random(6);
    std::vector<int> order(kCount - 1);
    std::iota(order.begin(), order.end(), 1);
    std::ranges::shuffle(order, random);
    // Piece 0 stays in front and is never turned, which fixes where the chain starts and which way
    // it runs.
    order.insert(order.begin(), 0);
    ZqOwned<zq_curve> curve(zq_bld_crv(3));
    for (const int i : order) {  // with gaps of a tenth
        const double left[] = {1.0 * i, 0, 0}, right[] = {i + 0.9, 0, 0};
        const bool turned = i > 0 && random() % 2;
        zq_crv_app_bs(curve.get(), turned ? zq_bs_line_2pt(right, left) : zq_bs_line_2pt(left, right));
    }
    DT_chainCurvePieces(curve.get(), false, 0);
    ASSERT_EQ(zq_count(curve.get()), kCount);
    int i = 0, wrong = 0;
    // Piece n must now start at x = n. One left turned would start at n + 0.9 and be counted as
    // wrong.
    zq_for_ring(curve->first, [&](const zq_spline* piece) { wrong += piece->cv(0)[0] != i++; });
    EXPECT_EQ(wrong, 0);
}

TEST(Chains, ManyPiecesMakeOneSpline) {
    constexpr int kCount = 1 << 16;  // there and back: every half of them but the smallest is closed
    const double a[] = {0, 0, 0}, b[] = {1, 0, 0};
    const ZqOwned<zq_curve> curve(zq_bld_crv(3));
    for (int i = 0; i < kCount; ++i)
        zq_crv_app_bs(curve.get(), i % 2 ? zq_bs_line_t2pt(i, i + 1, b, a) : zq_bs_line_t2pt(i, i + 1, a, b));
    const ZqOwned<zq_spline> whole(MC_merge_to_single_bspline(curve.get()));
    ASSERT_TRUE(whole);
    ASSERT_EQ(whole->spans, kCount);
    // Piece i covers the parameters from i to i + 1 and ends at the other point, so the joined
    // spline is at x = 0 for even knots and at x = 1 for odd ones.
    for (const int i : {0, 1, kCount / 2 + 1, kCount}) {
        EXPECT_EQ(whole->knots[i], i);
        EXPECT_EQ(whole->cv(i)[0], i % 2);
    }
}

TEST(Chains, OnSurfacesDontCrossTheSeam) {
    const double from[3] = {}, to[3] = {0, 0, 10};
    const ZqOwned<zq_surface> cylinder(zq_srf_cyl(from, to, 2));
    const double u0 = cylinder->u.start(), u1 = cylinder->u.end(),
                 v = (cylinder->v.start() + cylinder->v.end()) / 2;
    const double middle = (u0 + u1) / 2;
    // Two halves of a ring: they meet opposite to the seam, the second one turned.
    ZqOwned<zq_curve> curve(zq_bld_crv(2));
    const double a[] = {u0, v}, b[] = {middle, v}, c[] = {u1, v};
    zq_crv_app_bs(curve.get(), zq_bs_line_2pt(a, b, 2));
    zq_crv_app_bs(curve.get(), zq_bs_line_2pt(c, b, 2));
    MO_uv_chain_pieces(curve.get(), cylinder.get(), 1e-3);
    ASSERT_EQ(curve->pieces, 1);
    // Joined at the middle, with the second piece turned back, the curve ends at u1. A join across
    // the seam, where u0 and u1 are the same place in space, would have put the middle at its
    // ends.
    EXPECT_EQ(MC_ends_of(curve->first)[1].x(), u1);
}

TEST(ValueLaw, PassesItsSamplesAndNeverSwingsBeyond) {
    MO_ValueLaw law;
    EXPECT_EQ(law.buildSpline(false), nullptr);
    // The samples come out of order, with a steep rise to 9 next to 8.9, where a smooth curve
    // would easily overshoot. The first and last values are equal, so the closed law can pass them
    // too.
    for (const auto& [t, value] : {std::pair{0.0, 1.0}, std::pair{3.0, 1.0}, std::pair{1.0, 9.0},
                                   std::pair{1.2, 8.9}, std::pair{2.0, 0.1}})
        law.add(t, value);
    EXPECT_TRUE(law.isModified);
    EXPECT_EQ(law.maxValue(), 9);
    // The two lookups bracket the tolerance for parameters: 5e-10 away still finds the sample at
    // 1, 2e-9 away doesn't.
    ASSERT_TRUE(law.find(1 + 5e-10));
    EXPECT_FALSE(law.find(1 + 2e-9));
    for (const bool closed : {false, true}) {
        const zq_spline* s = law.buildSpline(closed);
        const auto sorted = law.sorted();
        for (size_t i = 1; i < sorted.size(); ++i)
            for (int k = 0; k <= 50; ++k) {
                double value;
                zq_eval_bs_0(std::lerp(sorted[i - 1].parameter, sorted[i].parameter, k / 50.0), s, &value);
                const auto [low, high] = std::minmax(sorted[i - 1].value, sorted[i].value);
                // Between two samples the law must stay within their values, for example between
                // 8.9 and 9 from 1.0 to 1.2.
                EXPECT_TRUE(value >= low - 1e-9 && value <= high + 1e-9) << i << " " << k << " " << value;
                if (k == 50) {
                    EXPECT_NEAR(value, sorted[i].value, 1e-12);
                }
            }
    }
    const MO_ValueLaw copy = law;
    law.clear();
    EXPECT_EQ(copy.samples.size(), 5u);
    EXPECT_NE(copy.spline(), law.spline());
    // A single sample makes a constant law, so 99 gives the same value as 2.
    law.add(2, 7);
    double value;
    zq_eval_bs_0(99, law.buildSpline(false), &value);
    EXPECT_EQ(value, 7);
}
