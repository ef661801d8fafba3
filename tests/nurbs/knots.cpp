/*
 * Changes the knots, degree or rationality of splines of all the fixtures' kinds and checks that
 * the curve stays where it was. Each edit runs on a copy, and the untouched original is what the
 * result is measured against. Further tests insert a knot into a clamped curve marked as periodic,
 * and give two splines common knots, which either succeeds for both or leaves them as they were.
 */
#include "nurbs/curves/knots.h"

#include <limits>

#include "fixtures.h"

namespace {

constexpr double kSame = 1e-12;

TEST(Knots, EditsLeaveTheShapeWhereItWas) {
    struct Edit {
        const char* name;
        // 0 means success. An edit that checks more than a call's status turns its own finding
        // into 0 or -1.
        int (*run)(zq_spline*);
    };
    const Edit edits[] = {
        {"insert one",
         [](zq_spline* s) { return zq_bs_add_kn(s->start() + 0.37 * (s->end() - s->start()), 1, s); }},
        {"insert to full multiplicity",
         [](zq_spline* s) {
             return zq_bs_add_kn(s->start() + 0.61 * (s->end() - s->start()), s->degree, s);
         }},
        {"insert near the seam",
         [](zq_spline* s) { return zq_bs_add_kn(s->start() + 0.01 * (s->end() - s->start()), 1, s); }},
        {"insert at the start",
         [](zq_spline* s) { return std::min(0, zq_bs_add_kn(s->start(), s->degree, s)); }},
        {"clamp", [](zq_spline* s) { return zq_bs_mek(s, 0); }},
        {"clamp the start", [](zq_spline* s) { return zq_bs_mek(s, -1); }},
        {"clamp the end", [](zq_spline* s) { return zq_bs_mek(s, 1); }},
        {"raise the degree", [](zq_spline* s) { return zq_set_deg_bs(s, s->degree + 1); }},
        {"raise it by three", [](zq_spline* s) { return zq_set_deg_bs(s, s->degree + 3); }},
        {"make rational", [](zq_spline* s) { return zq_bs_make_rat(s); }},
        {"insert and remove",
         [](zq_spline* s) {
             const double t = s->start() + 0.43 * (s->end() - s->start());
             const int spans = s->spans;
             if (zq_bs_add_kn(t, 2, s) != 0) return -1;
             zq_cnode* node = startt_node(s);
             while (node && std::abs(*node->knot - t) > 1e-9) node = node->next;
             // What this returns isn't looked at: the span count has to be back to what it was
             // before the insertion.
             zq_bs_rem_knot(s, node, 2, 1e-10);
             return s->spans == spans ? 0 : -1;
         }},
        {"insert many and reduce",
         [](zq_spline* s) {
             for (const double f : {0.1, 0.2, 0.33, 0.5, 0.77, 0.9})
                 if (zq_bs_add_kn(s->start() + f * (s->end() - s->start()), 1, s) != 0) return -1;
             // Counted after the six insertions, so at least those six have to go again.
             const int spans = s->spans;
             return zq_bs_rem_kn_red(s, 1e-10) == 1 && s->spans <= spans - 6 ? 0 : -1;
         }},
    };
    // The 12 edits run on 168 kinds: 7 degrees, 4 dimensions, rational or not, 3 sorts of ends.
    for (const Kind& kind : allKinds())
        for (const Edit& edit : edits) {
            SCOPED_TRACE(testing::Message() << edit.name << ", " << kind);
            const Spline before = makeSpline(kind);
            Spline s(zq_copy(before.get()));
            ASSERT_EQ(edit.run(s.get()), 0);
            EXPECT_TRUE(nurbs::isSound(s.get()));
            EXPECT_LT(deviation(*before, *s), kSame);
            // Working out the form anew may change it, but not between periodic and the rest: an
            // edit mustn't leave a wrong mark.
            const int form = s->form;
            zq_set_form_bs(s.get());
            EXPECT_EQ(s->form == ZQ_FORM_PERIODIC, form == ZQ_FORM_PERIODIC);
        }
}

TEST(Knots, AreInsertedWhereAClampedCurveClaimsToBePeriodic) {
    for (const int degree : {2, 3, 5})
        for (const int spans : {1, 2, 7}) {
            SCOPED_TRACE(testing::Message() << degree << ", " << spans);
            const Spline s(zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, spans, 0, ZQ_FORM_OPEN, true));
            // The mark alone is changed; the knots stay clamped, and inserting has to go by these.
            s->form = ZQ_FORM_PERIODIC;
            const double t = s->start() + 0.43 * (s->end() - s->start());
            ASSERT_EQ(zq_bs_add_kn(t, 1, s.get()), 0);
            EXPECT_EQ(s->spans, spans + 1);
            EXPECT_TRUE(nurbs::isSound(s.get()));
            ASSERT_EQ(zq_bs_rem_kn(t, 1, s.get(), 1e-9), 1);
            EXPECT_EQ(s->spans, spans);
            EXPECT_TRUE(nurbs::isSound(s.get()));
        }
}

/// One knot lies near two of the other spline's, which aren't near each other.
TEST(Compatible, WithKnotsInARow) {
    const Spline pair(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 3, 0, ZQ_FORM_OPEN, true)),
        single(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 2, 0, ZQ_FORM_OPEN, true));
    // The single knot is 8e-9 from one of the pair and 9e-9 from the other, which are 17e-9 apart.
    pair->knots = {0, 0, 0, 0.5, 0.5 + 17e-9, 1, 1, 1};
    single->knots = {0, 0, 0, 0.5 + 8e-9, 1, 1, 1};
    // The outcome mustn't hang on which spline comes first.
    for (const bool isPairFirst : {true, false}) {
        const Spline a(zq_bs_copy(isPairFirst ? pair.get() : single.get())),
            b(zq_bs_copy(isPairFirst ? single.get() : pair.get()));
        ASSERT_EQ(zq_bs_compat(a.get(), b.get()), 0) << isPairFirst;
        EXPECT_EQ(a->knots, b->knots);
        EXPECT_TRUE(nurbs::isSound(a.get()) && nurbs::isSound(b.get()));
    }
}

TEST(Compatible, OrUnchanged) {
    // One with a gap in it can't be raised to the other one's degree.
    const Spline a = makeSpline({3, 3, false, Kind::Loose}), b = makeSpline({2, 3, true, Kind::Clamped});
    // Four equal knots are two more than degree 2 can take without a break.
    b->knots[4] = b->knots[5] = b->knots[6] = b->knots[3];
    const Spline before(zq_bs_copy(a.get()));
    ASSERT_EQ(zq_bs_compat(a.get(), b.get()), -1);
    // a isn't rational and b is, so a must show no trace of any step taken before b failed.
    EXPECT_EQ(a->knots, before->knots);
    EXPECT_EQ(a->cvs, before->cvs);
    EXPECT_EQ(b->degree, 2);
}

}  // namespace
