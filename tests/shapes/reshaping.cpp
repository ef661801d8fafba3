/*
 * Checks edits of splines at their knots: edit points that move, spans that get a new length, and
 * walks from knot to knot, besides a slope taken from the latest values in a ring buffer. The
 * spline tests start from simpleSpline, whose single, uneven knots make the spans easy to tell
 * apart. The edits work in place, so those tests keep a copy of the curve or of its knots to
 * compare with.
 */
#include "shapes/drawn/reshaping.h"

#include "../nurbs/fixtures.h"
#include "base/recent_slope.h"
#include "shapes/knots/steps.h"

using enum Kind::Ends;

namespace {

/// Each knot once.
Spline simpleSpline(int degree, Kind::Ends ends) {
    Spline s = makeSpline({degree, 3, false, ends});
    // The knots become 0, 1.1, 2.2, 3, 4.1 and so on. They have to be written before the outer
    // ones, which are derived from the start and the end set here.
    for (int i = 0; i <= s->spans; ++i) s->knots[s->degree - 1 + i] = i + 0.1 * (i % 3);
    if (ends == Periodic) {
        zq_bsp_end_kn(s.get());
    } else {
        std::fill_n(s->knots.begin(), degree, s->start());
        std::fill_n(s->knots.end() - degree, degree, s->end());
    }
    return s;
}

}  // namespace

TEST(Reshaping, EditPointsMoveAndTheOthersStay) {
    for (const int degree : {1, 3})
        for (const auto ends : {Clamped, Periodic}) {
            const Spline original = simpleSpline(degree, ends), s(zq_bs_copy(original.get()));
            const double to[] = {20, 0, 0, 20, 5, 1};
            ASSERT_TRUE(MC_move_edit_points(s.get(), 2, to)) << degree << ends;
            for (int i = 0; i < s->spans; ++i) {
                const double t = s->knots[degree - 1 + i];
                double now[3], before[3];
                zq_eval_bs_0(t, s.get(), now);
                zq_eval_bs_0(t, original.get(), before);
                // The two points passed go to the edit points 2 and 3; the others have to stay
                // where the original has them.
                const double* const wanted = i == 2 ? to : i == 3 ? to + 3 : before;
                for (int c = 0; c < 3; ++c) EXPECT_NEAR(now[c], wanted[c], 1e-12) << degree << ends << i;
            }
            EXPECT_FALSE(MC_move_edit_points(s.get(), s->spans, to)) << "two points, and one is left";
        }
    const Spline parabola = simpleSpline(2, Clamped);
    const double to[] = {0, 0, NAN};
    EXPECT_FALSE(MC_move_edit_points(parabola.get(), 0, to));
    EXPECT_FALSE(MC_move_edit_points(nullptr, 0, to));
}

TEST(Reshaping, SpansTakeALengthAndOthersKeepTheirs) {
    for (const auto ends : {Clamped, Periodic}) {
        const Spline s = simpleSpline(3, ends);
        const std::vector<double> before = s->knots;
        ASSERT_TRUE(MC_set_span_length(s.get(), 1, 5));
        EXPECT_TRUE(nurbs::isSound(s.get()));
        for (int i = 0; i < s->spans; ++i)
            EXPECT_NEAR(s->knots[i + 3] - s->knots[i + 2], i == 1 ? 5 : before[i + 3] - before[i + 2], 1e-12);
        if (ends == Periodic) {
            // The outer knots repeat the spans from the start. The last knot lies beyond the end
            // by the spans 0 and 1, which is 1.1 + 5 = 6.1.
            EXPECT_NEAR(s->knots.back() - s->end(), 5 + s->knots[3] - s->knots[2], 1e-12);
        }
        EXPECT_FALSE(MC_set_span_length(s.get(), 1, 0));
        EXPECT_FALSE(MC_set_span_length(s.get(), 7, 1));
    }
}

TEST(KnotSteps, LeadToTheSideThatIsAskedFor) {
    const Spline s = simpleSpline(3, Clamped);  // 0, 1.1, 2.2, 3 ...
    // The step is a share of the neighbouring span, by default a half: halfway from 1.1 to 2.2 is
    // 1.65, and a tenth of the way back to 0 gives 0.99.
    EXPECT_NEAR(*MC_step_off_knot(s.get(), 1.1, KnotSide::Behind), 1.65, 1e-12);
    EXPECT_NEAR(*MC_step_off_knot(s.get(), 1.1, KnotSide::Before, 0.1), 0.99, 1e-12);
    EXPECT_LT(*MC_step_off_knot(s.get(), s->end(), KnotSide::Behind), s->end())
        << "there is nothing behind it";
    EXPECT_FALSE(MC_step_off_knot(s.get(), NAN, KnotSide::Behind));
}

TEST(KnotSteps, PassCopiesAndGoRoundWhatIsClosed) {
    const Spline open = simpleSpline(3, Clamped);
    // A cubic may have a corner at a knot of multiplicity 3, so 3 counts as a break, while the
    // search for breaks passes over the simple knot 2.2.
    zq_bs_add_kn(3, 3, open.get());
    zq_cnode* const start = startt_node(open.get());
    zq_cnode* const second = MC_next_knot_node(start);
    ASSERT_TRUE(second);
    EXPECT_EQ(*second->knot, 1.1);
    EXPECT_EQ(*MC_prev_knot_node(second)->knot, 0);
    EXPECT_EQ(*MC_next_break_node(second, false)->knot, 3);
    EXPECT_EQ(*MC_prev_break_node(second, false)->knot, 0);
    EXPECT_FALSE(MC_next_knot_node(endt_node(open.get())));

    const Spline closed = simpleSpline(3, Periodic);
    EXPECT_TRUE(MC_next_knot_node(endt_node(closed.get())));
    EXPECT_FALSE(MC_next_break_node(startt_node(closed.get()), true));
}

TEST(RecentSlope, IsThatOfTheLastTen) {
    std::array<double, 10> ring{};
    for (int j = 1; j <= 23; ++j) {
        // The last 99 is written for 13 into slot 3, which 23 overwrites. The ring then holds the
        // values of 14 to 23, on a line of slope 3, and an older one left among them would spoil
        // the result.
        ring[j % 10] = j < 14 ? 99 : 3.0 * j;
        EXPECT_EQ(qxUtil::recentSlope(ring, j).has_value(), j >= 10);
    }
    EXPECT_DOUBLE_EQ(*qxUtil::recentSlope(ring, 23), 3);
}
