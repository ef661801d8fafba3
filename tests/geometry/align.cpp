/*
 * Checks the functions that make two curves meet at chosen parameters in place, tangent and
 * curvature. Each test makes curves, lets the C0, G1 and G2 calls change them in that order, since
 * each step builds on the one before, and measures both curves anew with look. An option says
 * which curve may give way. The last test goes through the codes for tasks that can't be done.
 */
#include "shapes/blends/align.h"

#include "../nurbs/fixtures.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/transform.h"
#include "shapes/chains/continuity.h"

using enum Kind::Ends;
using qxLinear::Vector;

namespace {

struct At {
    Vector place, tangent, curvature;
};
// The curvature is a vector towards the centre of the bend, (P' x P'') x P' divided by the fourth
// power of the speed. On a circle of radius 2 with P' = (0,2,0) and P'' = (-2,0,0) this gives
// (-8,0,0) / 16, of length 1/2. It depends neither on the speed nor on the direction of travel, so
// two curves can be compared directly.
At look(const Spline& s, double t) {
    Vector P, first, second;
    zq_eval_bs_2(t, s.get(), P.data(), first.data(), second.data());
    const double speed2 = first.length2();
    return {P, first / std::sqrt(speed2), cross(cross(first, second), first) / (speed2 * speed2)};
}

/// Two curves of any kind, the second one with a corner-free inner place.
struct Pair {
    // Exactly one of the two is rational, so each pair mixes both kinds. Both are shifted by the
    // same way along x, which tests how rounding far from the origin tells.
    Pair(bool rational, int degree, unsigned seed, double away = 0)
        : a(makeSpline({degree, 3, rational, Clamped}, 6, seed)),
          b(makeSpline({degree, 3, !rational, Clamped}, 6, seed + 50)) {
        const double way[] = {away, 0, 0};
        for (const Spline* s : {&a, &b}) zq_tr_bs_trn(s->get(), way);
    }
    Spline a, b;
};

}  // namespace

TEST(Align, EndsMeetWithTheSameTangentAndCurvature) {
    for (const double away : {0.0, 1e7})
        for (const int option : {ALIGN_FIRST, ALIGN_SECOND, ALIGN_BOTH, ALIGN_NEIGHBOURS, ALIGN_JOINT})
            for (const int ends : {0, 1, 2, 3})
                for (const bool rational : {false, true})
                    for (const int degree : {2, 3, 5}) {
                        // A fresh pair for each combination, because the calls below change the
                        // curves. Bit 0 of ends takes the end of a instead of its start, bit 1
                        // does so for b.
                        const Pair p(rational, degree, option + ends, away);
                        const double ta = ends & 1 ? p.a->end() : p.a->start();
                        const double tb = ends & 2 ? p.b->end() : p.b->start();
                        // Tangents have no half way of their own.
                        const int c0 = std::min<int>(option, ALIGN_BOTH),
                                  g1 = option == ALIGN_BOTH ? ALIGN_NEIGHBOURS : option;
                        ASSERT_EQ(MO_align_crv_C0(p.a.get(), ta, p.b.get(), tb, c0), ALIGN_DONE);
                        ASSERT_EQ(MO_align_crv_G1(p.a.get(), ta, p.b.get(), tb, g1, 1.2, 0.8), ALIGN_DONE);
                        ASSERT_EQ(MO_align_crv_G2(p.a.get(), ta, p.b.get(), tb, option, 0.3, -0.2),
                                  ALIGN_DONE);
                        const At a = look(p.a, ta), b = look(p.b, tb);
                        // Two starts or two ends that meet have opposite tangents, hence -1. With
                        // ends = 1 the end of a meets the start of b, and the tangents agree.
                        const double runsOn = (ends & 1) == (ends >> 1) ? -1 : 1;
                        // Near 1e7 neighbouring doubles are about 2e-9 apart, so the bounds grow
                        // with the shift, and more so for higher derivatives.
                        EXPECT_LT((a.place - b.place).length(), 1e-10 + 1e-15 * away);
                        EXPECT_LT((a.tangent - runsOn * b.tangent).length(), 1e-9 + 1e-14 * away)
                            << option << " " << ends;
                        EXPECT_LT((a.curvature - b.curvature).length(),
                                  (1e-9 + 1e-13 * away) * (1 + a.curvature.length()))
                            << option << " " << ends << " " << degree;
                    }
}

TEST(Align, AnInnerPlaceIsFollowedAndNeverMoves) {
    const Pair p(false, 3, 3);
    const std::vector<double> before = p.b->cvs;
    const double start = p.a->start(), inside = std::lerp(p.b->start(), p.b->end(), 0.4);
    for (const int option : {ALIGN_FIRST, ALIGN_NEIGHBOURS}) {
        ASSERT_EQ(MO_align_crv_C0(p.a.get(), start, p.b.get(), inside, ALIGN_FIRST), ALIGN_DONE);
        ASSERT_EQ(MO_align_crv_G1(p.a.get(), start, p.b.get(), inside, option, 1, 1), ALIGN_DONE);
        ASSERT_EQ(MO_align_crv_G2(p.a.get(), start, p.b.get(), inside, option, 0, 0), ALIGN_DONE);
        const At a = look(p.a, start), b = look(p.b, inside);
        // The cross product vanishes for opposite tangents too: at an inner place the other curve
        // goes on both ways, so either direction will do.
        EXPECT_LT((a.place - b.place).length() + cross(a.tangent, b.tangent).length(), 1e-10);
        EXPECT_LT((a.curvature - b.curvature).length(), 1e-9);
        // Compared exactly, number by number: the curve that is met inside must not be touched at
        // all.
        EXPECT_EQ(p.b->cvs, before);
    }
    // These options would have to move the second curve at a place that is not its end. They are
    // refused, and the curve stays as it was.
    EXPECT_EQ(MO_align_crv_C0(p.a.get(), start, p.b.get(), inside, ALIGN_SECOND), ALIGN_NOT_AT_END);
    EXPECT_EQ(MO_align_crv_G1(p.a.get(), start, p.b.get(), inside, ALIGN_SECOND, 1, 1), ALIGN_NOT_AT_END);
    EXPECT_EQ(MO_align_crv_G2(p.a.get(), start, p.b.get(), inside, ALIGN_BOTH, 0, 0), ALIGN_NOT_AT_END);
    EXPECT_EQ(p.b->cvs, before);

    // As a whole it may go anywhere.
    ASSERT_EQ(MO_align_crv_C0(p.a.get(), start + 1, p.b.get(), inside, ALIGN_MOVE_BOTH), ALIGN_DONE);
    EXPECT_LT((look(p.a, start + 1).place - look(p.b, inside).place).length(), 1e-12);
}

TEST(Align, SaysWhatCannotBe) {
    const Pair p(false, 3, 1);
    const Spline line = makeSpline({1, 3, false, Clamped}, 1), flat = makeSpline({3, 2, false, Clamped});
    // When nothing is asked for, missing curves are no error. With ALIGN_FIRST one missing curve
    // is.
    EXPECT_EQ(MO_align_crv_C0(nullptr, 0, nullptr, 0, ALIGN_NONE), ALIGN_DONE);
    EXPECT_EQ(MO_align_crv_C0(p.a.get(), 0, nullptr, 0, ALIGN_FIRST), ALIGN_NO_CURVE);
    EXPECT_EQ(MO_align_crv_G1(p.a.get(), 0, flat.get(), 0, ALIGN_FIRST, 1, 1), ALIGN_DIMENSIONS_DIFFER);
    // A line of one span has two control points, and curvature at an end needs a third.
    EXPECT_EQ(MO_align_crv_G2(line.get(), 0, p.a.get(), 0, ALIGN_FIRST, 0, 0), ALIGN_TOO_FEW_POINTS);
    // With the first two control points in one place the first derivative at the start is zero, so
    // there is no tangent to follow. This spoils p.a and therefore comes last.
    std::copy_n(p.a->cv(0), 3, p.a->cv(1));
    EXPECT_EQ(MO_align_crv_G1(p.a.get(), 0, p.b.get(), 0, ALIGN_FIRST, 1, 1), ALIGN_NO_DIRECTION);
}
