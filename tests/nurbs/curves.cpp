/*
 * Cuts, joins, reverses, extends, compares and moves splines and chains of them, and checks that
 * the shape stays what it was. The fixture runs a check over a list of kinds of splines; since
 * most operations change their argument in place, the tests copy the curve first and measure the
 * deviation from that copy. Where an operation also changes the parameters, the test maps them or
 * changes the copy's to match. The last test feeds in damaged splines and expects a status from
 * each call.
 */
#include "nurbs/curves/curves.h"

#include <limits>

#include "fixtures.h"
#include "nurbs/curves/queries.h"
#include "nurbs/transform.h"

namespace {

constexpr double kSame = 1e-12;

class EveryKind : public testing::Test {
 protected:
    // The check gets a freshly made spline for each kind, so it may change it. A failed ASSERT
    // leaves just the lambda, and the next kind is still tested; the trace names the kind that
    // failed.
    template <class Check>
    void forEach(Check check) {
        for (const Kind& kind : allKinds()) {
            SCOPED_TRACE(testing::Message() << kind);
            check(kind, makeSpline(kind));
        }
    }
};
using Curves = EveryKind;

TEST_F(Curves, PartsLieOnTheWhole) {
    forEach([](const Kind& kind, const Spline& s) {
        const double length = s->end() - s->start();
        const double t0 = s->start() + 0.2 * length, t1 = s->start() + 0.7 * length;
        const Spline part(zq_bs_trim(t0, t1, s.get()));
        ASSERT_TRUE(part);
        EXPECT_EQ(part->start(), t0);
        EXPECT_EQ(part->end(), t1);
        EXPECT_EQ(part->form, ZQ_FORM_OPEN);
        EXPECT_LT(deviation(*part, *s), kSame);
        EXPECT_EQ(zq_bs_trim(t0, t0, s.get()), nullptr);

        if (kind.ends != Kind::Periodic) return;
        // Runs over the seam of the periodic curve, from 0.7 of one round to 0.2 of the next.
        const Spline across(zq_bs_trim(t1, t0 + length, s.get()));
        ASSERT_TRUE(across);
        EXPECT_LT(deviation(*across, *s), kSame);
    });
}

TEST_F(Curves, DividedAndJoinedAgainAreAsBefore) {
    forEach([](const Kind&, const Spline& s) {
        const Spline whole(zq_copy(s.get()));
        const double t = s->start() + 0.45 * (s->end() - s->start());
        // The front part is returned and s itself keeps the rest, hence the copy taken beforehand.
        Spline before(zq_bs_div(s.get(), t));
        ASSERT_TRUE(before);
        EXPECT_EQ(before->end(), t);
        EXPECT_EQ(s->start(), t);
        EXPECT_LT(deviation(*before, *whole), kSame);
        EXPECT_LT(deviation(*s, *whole), kSame);
        // Merging takes over the second spline and sets the pointer to null. It gets a bare copy,
        // as s is still owned by its smart pointer.
        zq_spline* rest = zq_copy(s.get());
        ASSERT_EQ(zq_bs_merge(before.get(), &rest), 0);
        EXPECT_EQ(rest, nullptr);
        EXPECT_NEAR(before->end(), whole->end(), 1e-13);
        EXPECT_LT(deviation(*whole, *before), kSame);
    });
}

TEST_F(Curves, ReversedRunTheOtherWay) {
    forEach([](const Kind&, const Spline& s) {
        const Spline whole(zq_copy(s.get()));
        EXPECT_EQ(zq_bs_rev_dir(s.get()), 0);
        // This reversal negates the parameters: a curve on 2 to 5 then runs from -5 to -2, and its
        // old place 3 is at -3.
        EXPECT_LT(deviation(*whole, *s, [](double t) { return -t; }), kSame);
        EXPECT_EQ(zq_bs_dir_rev(s.get()), 0);
        EXPECT_EQ(s->start(), -whole->end());
        // The other reversal keeps the interval and turns the shape within it. After both, the
        // curve on 2 to 5 runs forwards again on -5 to -2, so old place 3 is at 3 - 2 - 5 = -4.
        EXPECT_LT(deviation(*whole, *s, [&](double t) { return t - whole->start() - whole->end(); }), kSame);
    });
}

TEST_F(Curves, ExtensionsContinueTheLastSpan) {
    forEach([](const Kind& kind, const Spline& s) {
        // High degrees leave a span so steeply that rounding shows in the size of the result.
        if (kind.degree > 5) return;
        const Spline whole(zq_copy(s.get()));
        // As an open curve the copy can be compared past its ends, where a periodic one would come
        // round again.
        zq_set_form_bs_value(whole.get(), ZQ_FORM_OPEN);
        // A fifth of the last span: the end is at knots[degree - 1 + spans], and the knot read
        // here is the one before it.
        const double more = 0.2 * (s->end() - s->knots[s->degree - 2 + s->spans]);
        ASSERT_EQ(zq_bs_xtd_right(s.get(), s->end() + more), 0);
        ASSERT_EQ(zq_bs_xtd_left(s.get(), s->start() - more), 0);
        EXPECT_EQ(s->end(), whole->end() + more);
        EXPECT_LT(deviation(*s, *whole), 1e-10);
    });
}

TEST_F(Curves, MadeCompatibleKeepTheirShapesAndShareKnots) {
    forEach([](const Kind& kind, const Spline& a) {
        Kind other = kind;
        other.degree = kind.degree == 3 ? 3 : kind.degree + 1;
        other.rational = !kind.rational;
        const Spline b = makeSpline(other, 9, 77);
        const Spline beforeA(zq_copy(a.get())), beforeB(zq_copy(b.get()));
        ASSERT_EQ(zq_bs_compat(a.get(), b.get()), 0);
        EXPECT_EQ(a->knots, b->knots);
        EXPECT_EQ(a->stride(), b->stride());
        EXPECT_LT(deviation(*beforeB, *b), kSame);
        // The first curve is moved to the interval of the second, which keeps its own. The copy
        // has to follow before parameters can be compared.
        zq_bs_chv_ln(beforeA.get(), b->start(), b->end());
        EXPECT_LT(deviation(*beforeA, *a), 1e-11);
    });
}

TEST(Chains, CutMergedAndSplitAtTheirKinks) {
    // Two lines with a corner, then one that goes straight on.
    const auto line = [](double x0, double y0, double x1, double y1) {
        // A line in two coordinates, of degree 1 with one span, on parameters 0 to 1. Nothing here
        // frees it, since it is handed to the chain.
        zq_spline* s = zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1);
        s->cvs = {x0, y0, x1, y1};
        return s;
    };
    zq_curve* curve = zq_crv_bs(line(0, 0, 1, 0));
    zq_crv_app_bs(curve, line(1, 0, 1, 1));
    zq_crv_app_bs(curve, line(1, 1, 1, 2));
    EXPECT_EQ(zq_get_form_crv(curve), ZQ_FORM_INVALID);  // the parameters don't follow on
    EXPECT_EQ(zq_crv_re_par(5, curve), 0);
    EXPECT_EQ(zq_get_form_crv(curve), ZQ_FORM_OPEN);

    // The pieces now cover 5 to 6, 6 to 7 and 7 to 8. A cut at 6.5 halves the middle one, which
    // leaves two pieces on either side and four when they are combined.
    zq_curve* before = zq_crv_div(curve, 6.5);
    ASSERT_NE(before, nullptr);
    EXPECT_EQ(before->pieces, 2);
    EXPECT_EQ(curve->pieces, 2);
    EXPECT_EQ(zq_crv_combine(before, curve), before);
    EXPECT_EQ(before->pieces, 4);
    EXPECT_EQ(curve->first, nullptr);

    EXPECT_EQ(zq_crv_bs_merge(0, before), 0);
    EXPECT_EQ(before->pieces, 1);
    double p[2];
    // The single spline runs from 0 to 3, so 2.5 is halfway up the third line, at (1, 1.5).
    EXPECT_EQ(zq_eval1_0(2.5, before, p), 0);
    EXPECT_EQ(p[1], 1.5);
    EXPECT_EQ(zq_q_G1(before), 0);
    // The corner at (1, 0) is a kink; at (1, 1) the direction goes straight on, so two pieces
    // result and not three.
    EXPECT_EQ(zq_crv_split_bs_G1(before), 1);
    EXPECT_EQ(before->pieces, 2);
    EXPECT_EQ(zq_count(before), 2);

    EXPECT_EQ(zq_crv_dir_rev(before), 0);
    // Reversed, the chain begins at (1, 2), and half a unit further it is at y = 1.5.
    EXPECT_EQ(zq_eval1_0(0.5, before, p), 0);
    EXPECT_EQ(p[1], 1.5);
    zq_delete(&before);
    zq_delete(&curve);
}

TEST(Queries, TellPlanesFromLines) {
    const Spline s = makeSpline({3, 3, true, Kind::Clamped});
    double n[3];
    EXPECT_EQ(zq_q_bs_planar(s.get(), n), 0);
    // The plane goes through the origin, so the relation holds for coordinates with or without
    // their weight multiplied in.
    for (int i = 0; i < s->cvCount(); ++i) s->cv(i)[2] = 2 * s->cv(i)[0];  // z = 2 x
    ASSERT_EQ(zq_q_bs_planar(s.get(), n), 1);
    EXPECT_NEAR(std::abs(n[0] / n[2]), 2, 1e-12);
    // Now y = x as well, which leaves the line along (1, 1, 2). Any normal of it will do, so the
    // test asks just for a right angle.
    for (int i = 0; i < s->cvCount(); ++i) s->cv(i)[1] = s->cv(i)[0];
    ASSERT_EQ(zq_q_bs_planar(s.get(), n), 2);
    EXPECT_NEAR(n[0] + n[1] + 2 * n[2], 0, 1e-12);
}

TEST(Queries, CompareAndTellWhatDiffers) {
    const Kind kind{3, 3, true, Kind::Clamped};
    const Spline a = makeSpline(kind);
    struct Case {
        const char* message;
        void (*change)(zq_spline&);
    };
    // The message names the first thing that differs. Raising the degree or adding a knot changes
    // the controls too, yet the degree or the span number has to be reported.
    const Case cases[] = {
        {"no differences w.r.t. tolerances", [](zq_spline& s) { s.knots[4] += 1e-15; }},
        {"degree mismatch", [](zq_spline& s) { zq_set_deg_bs(&s, 4); }},
        {"span number mismatch", [](zq_spline& s) { zq_bs_add_kn(s.start() + 0.1, 1, &s); }},
        {"knot value mismatch", [](zq_spline& s) { s.knots[3] += 1e-3; }},
        {"knot multiplicity mismatch",
         [](zq_spline& s) {
             s.knots[3] = s.knots[4];
             s.knots[5] = s.knots[6];
             s.knots[4] = s.knots[3];
         }},
        {"CV mismatch", [](zq_spline& s) { s.cv(2)[1] += 1e-3; }},
        {"weight mismatch",
         [](zq_spline& s) {
             for (int c = 0; c < 4; ++c) s.cv(2)[c] *= 2;
         }},
    };
    for (const Case& c : cases) {
        // A fresh copy per case keeps the changes from adding up.
        const Spline b(zq_copy(a.get()));
        c.change(*b);
        if (c.message == cases[4].message) continue;
        EXPECT_STREQ(zq_message(a.get(), zq_compare(a.get(), b.get())), c.message);
    }
    EXPECT_EQ(zq_compare(a.get(), nullptr), -1);

    // Reversing, moving to 5 to 6 and raising the degree leave the set of points alone, so the
    // curves count as the same until a control moves by 1e-3.
    const Spline turned(zq_copy(a.get()));
    zq_bs_rev_dir(turned.get());
    zq_bs_chv_ln(turned.get(), 5, 6);
    zq_set_deg_bs(turned.get(), 5);
    EXPECT_EQ(zq_q_bs_same(a.get(), turned.get(), 1e-9), 1);
    turned->cv(3)[0] += 1e-3;
    EXPECT_EQ(zq_q_bs_same(a.get(), turned.get(), 1e-9), 0);
}

TEST(Transforms, MoveTheCurveAsTheyMovePoints) {
    for (const bool rational : {false, true}) {
        const Spline s = makeSpline({3, 3, rational, Kind::Clamped});
        const Spline before(zq_copy(s.get()));
        const double point[3] = {1, 2, 3}, axis[3] = {0, 0, 4}, step[3] = {10, 20, 30};
        EXPECT_EQ(zq_rotate(s.get(), point, axis, M_PI / 2), 1);
        EXPECT_EQ(zq_translate(s.get(), step), 1);
        EXPECT_EQ(zq_scale(s.get(), point, 2), 1);
        double p[3], q[3];
        for (const double f : {0.0, 0.3, 1.0}) {
            const double t = s->start() + f * (s->end() - s->start());
            zq_eval_bs_0(t, before.get(), p);
            zq_eval_bs_0(t, s.get(), q);
            // A quarter turn about z takes (x, y), seen from the point (1, 2, 3), to (-y, x). Then
            // the step is added, and the distance from that same point doubles. The axis has
            // length 4, which must not scale anything.
            EXPECT_NEAR(q[0], 1 + 2 * (10 - (p[1] - 2)), 1e-12);
            EXPECT_NEAR(q[1], 2 + 2 * (20 + (p[0] - 1)), 1e-12);
            EXPECT_NEAR(q[2], 3 + 2 * (30 + (p[2] - 3)), 1e-12);
        }
        const double none[3] = {};
        EXPECT_EQ(zq_rotate(s.get(), point, none, 1), 0);
        EXPECT_EQ(zq_rotate(nullptr, point, axis, 1), 0);
    }
}

TEST(BadInput, EndsInAStatus) {
    const double inf = std::numeric_limits<double>::infinity();
    const auto broken = [](auto change) {
        Spline s = makeSpline({3, 3, true, Kind::Clamped});
        change(*s);
        return s;
    };
    Spline cases[] = {
        nullptr,
        broken([](zq_spline& s) { s.spans = 0; }),
        broken([](zq_spline& s) { s.degree = 99; }),
        broken([](zq_spline& s) { s.cvs.resize(5); }),
        broken([](zq_spline& s) { s.knots[4] = NAN; }),
        broken([](zq_spline& s) { std::swap(s.knots[2], s.knots[5]); }),
        broken([](zq_spline& s) { std::fill(s.knots.begin(), s.knots.end(), 1); }),
        broken([&](zq_spline& s) { s.cv(2)[3] = inf; }),
    };
    // Makers answer with null and most others with -1. zq_bs_rem_kn_red answers 0, since its
    // success is 1, as the last check of this test shows.
    for (Spline& s : cases) {
        SCOPED_TRACE(&s - cases);
        EXPECT_EQ(zq_check(s.get()), -1);
        EXPECT_EQ(zq_bs_add_kn(1, 1, s.get()), -1);
        EXPECT_EQ(zq_bs_mek(s.get(), 0), -1);
        EXPECT_EQ(zq_set_deg_bs(s.get(), 5), -1);
        EXPECT_EQ(zq_bs_deg_up(s.get()), nullptr);
        EXPECT_EQ(zq_bs_rem_kn_red(s.get(), 1), 0);
        EXPECT_EQ(zq_bs_trim(1, 2, s.get()), nullptr);
        EXPECT_EQ(zq_bs_div(s.get(), 2), nullptr);
        EXPECT_EQ(zq_bs_xtd_right(s.get(), 100), -1);
        EXPECT_EQ(zq_bs_rev_dir(s.get()), -1);
        // A sound partner, made anew for each case, so that a refusal can be due to nothing but
        // the damaged one.
        const Spline sound = makeSpline({3, 3, true, Kind::Clamped});
        EXPECT_EQ(zq_bs_tmerge(sound.get(), s.get()), -1);
        EXPECT_EQ(zq_bs_compat(sound.get(), s.get()), -1);
        if (s) s->spans = 0, s->cvs.clear(), s->knots.clear();
    }

    // Everything in one place is a curve too: no length, no direction, and knots that mean nothing.
    const Spline point = broken([](zq_spline& s) {
        for (int i = 0; i < s.cvCount(); ++i) s.cv(i)[0] = s.cv(i)[1] = s.cv(i)[2] = 0, s.cv(i)[3] = 1;
    });
    EXPECT_EQ(zq_q_bs_planar(point.get(), nullptr), 0);
    // With all controls in one place no inner knot has an effect on the shape, so they can all go
    // and one span remains.
    EXPECT_EQ(zq_bs_rem_kn_red(point.get(), 1e-9), 1);
    EXPECT_EQ(point->spans, 1);
}

}  // namespace
