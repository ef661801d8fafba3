/*
 * Checks edits that drag a spline by an end, by a place on it, or by several places at once. Each
 * test keeps a copy, applies the edit and compares places and derivatives of both at the same
 * parameters, so the edits must leave the parameter range alone. Rational, loose and periodic
 * splines take part because there a control point is not simply a place on the curve: weights,
 * ends between control points and the seam all have to be accounted for.
 */
#include "shapes/rebuild/shape_edit.h"

#include "../nurbs/fixtures.h"
#include "nurbs/curves/curves.h"
#include "nurbs/numbers/vectors.h"

using enum Kind::Ends;
using qxLinear::Vector;

namespace {

// A place on a curve with its first and second derivatives by the parameter.
struct At {
    Vector place, first, second;
};
At look(const Spline& s, double t) {
    At at;
    zq_eval_bs_2(t, s.get(), at.place.data(), at.first.data(), at.second.data());
    return at;
}

}  // namespace

TEST(ShapeEdit, AnEndMovesAndTheRestFollowsEvenly) {
    const Vector way(1, 2, 3);
    for (const int degree : {1, 2, 3})
        for (const bool atEnd : {false, true}) {
            const Spline s = makeSpline({3, 3, false, Clamped}), before(zq_bs_copy(s.get()));
            MC_ShapeEdit edit(s.get(), degree, atEnd);
            ASSERT_TRUE(edit.moveEnd(Vector(50, 0, 0)));
            // Moves do not add up: had the first one stayed, the end would be off by 50 in x.
            ASSERT_TRUE(edit.moveEnd(way));  // it starts from where the curve was
            for (const double share : {0.0, 0.3, 0.8, 1.0}) {
                const double t = std::lerp(s->start(), s->end(), share);
                // The moved end takes the whole way and the other end none of it. For degree 2 at
                // the far end, a share of 0.3 follows by 0.3 * 0.3 = 0.09 of the way.
                const double follows = std::pow(atEnd ? share : 1 - share, degree);
                EXPECT_LT((look(s, t).place - look(before, t).place - way * follows).length(), 1e-12);
            }
            const double end = atEnd ? s->end() : s->start();
            ASSERT_TRUE(edit.moveEnd(way, true));
            EXPECT_LT((look(s, end).place - look(before, end).place - way).length(), 1e-12);
            // With degree 1 the shift grows in a straight line, so its slope at the end cannot be
            // zero and the tangent has to change.
            if (degree > 1) {
                EXPECT_LT((look(s, end).first - look(before, end).first).length(), 1e-11);
            }
        }
    // Weights, and ends between control points: one span, too
    for (const int spans : {1, 7})
        for (const int degree : {1, 2, 3})
            for (const bool atEnd : {false, true})
                for (const bool keepTangent : {false, true}) {
                    const Spline s = makeSpline({3, 3, true, Loose}, spans), before(zq_bs_copy(s.get()));
                    const double moved = atEnd ? s->end() : s->start(), still = atEnd ? s->start() : s->end();
                    ASSERT_TRUE(MC_ShapeEdit(s.get(), degree, atEnd).moveEnd(way, keepTangent));
                    const At there = look(s, moved), was = look(before, moved);
                    EXPECT_LT((there.place - was.place - way).length(), 1e-11);
                    // The shift must vanish at the far end, even where loose knots let several
                    // control points act on it.
                    EXPECT_LT((look(s, still).place - look(before, still).place).length(), 1e-11);
                    if (keepTangent && degree > 1) {
                        EXPECT_LT((there.first - was.first).length(), 1e-10);
                    }
                }
    const Spline ring = makeSpline({3, 3, true, Periodic});
    EXPECT_TRUE(MC_ShapeEdit(ring.get(), 1, true).moveEnd(way));
    // Dragging the seam has to carry along the control points that repeat on both sides, or the
    // ring would open.
    EXPECT_EQ(zq_q_bsp(ring.get(), 1e-9, 1e-9), ZQ_FORM_PERIODIC);
    EXPECT_FALSE(MC_ShapeEdit(ring.get(), 4, true).moveEnd(way));
}

TEST(PointDrag, MovesThePlaceAndKeepsWhatItWasAskedTo) {
    const Vector way(0.5, -1, 2);
    for (const auto ends : {Clamped, Periodic})
        for (const bool rational : {false, true})
            for (const int continuity : {0, 1, 2})
                for (const int extra : {0, 2, 9})
                    for (const double share : {0.0, 0.41, 1.0}) {
                        const Spline s = makeSpline({3, 3, rational, ends}), before(zq_bs_copy(s.get()));
                        const double t = std::lerp(s->start(), s->end(), share);
                        // Continuity is the number of derivatives at the place that have to stay
                        // as they were: 0 fixes none, 2 the first and the second.
                        MC_PointDrag drag(s.get(), t, continuity, extra);
                        // These moves do add up, unlike those of an end: a quarter and three
                        // quarters make the whole way.
                        ASSERT_TRUE(drag.translate(way * 0.25) && drag.translate(way * 0.75));
                        const At now = look(s, t), was = look(before, t);
                        EXPECT_LT((now.place - was.place - way).length(), 1e-10);
                        if (continuity > 0) {
                            EXPECT_LT((now.first - was.first).length(), 1e-9);
                        }
                        if (continuity > 1) {
                            EXPECT_LT((now.second - was.second).length(), 1e-8);
                        }
                        if (ends == Periodic) {
                            EXPECT_EQ(zq_q_bsp(s.get(), 1e-9, 1e-9), ZQ_FORM_PERIODIC);
                        }
                    }
    const Spline s = makeSpline({3, 3, false, Clamped});
    // A parameter just past the end is refused, not pulled back onto the curve.
    EXPECT_FALSE(MC_PointDrag(s.get(), s->end() + 1e-9, 0, 0).isUsable());
    EXPECT_FALSE(MC_PointDrag(nullptr, 0, 0, 0).translate(way));
}

TEST(WarpSplineByPoints, PlacesGoWhereTheyAreTold) {
    // Also with weights, and more places than the degree allows at first.
    for (const Kind& kind : {Kind{3, 3, false, Clamped}, Kind{3, 3, true, Clamped}, Kind{2, 3, true, Loose}})
        for (const int count : {2, 3, 6}) {
            const Spline s = makeSpline(kind);
            std::vector<double> parameters;
            std::vector<qxLinear::Point> from, to;
            for (int i = 0; i < count; ++i) {
                // Keeps the parameters distinct and inside the curve: for two places they lie at
                // 0.225 and 0.675 of the range.
                parameters.push_back(std::lerp(s->start(), s->end(), 0.9 * (i + 0.5) / count));
                double P[3];
                zq_eval_bs_0(parameters[i], s.get(), P);
                // The first push must come first, as the second reads from[i]. The offsets differ
                // from place to place, so moving the whole curve would not meet them.
                from.emplace_back(P), to.push_back(from[i] + Vector(i % 2, 0.3 * i, -1));
            }
            ASSERT_EQ(MO_warp_spline_by_points(s.get(), count, from.data(), to.data(), parameters.data(),
                                               false, false),
                      1);
            for (int i = 0; i < count; ++i) {
                double P[3];
                zq_eval_bs_0(parameters[i], s.get(), P);
                EXPECT_LT(distance(qxLinear::Point(P), to[i]), 1e-9) << kind;
            }
            // All parameters are the same now while the targets differ, which no curve can
            // satisfy. The call has to fail before it touches a control point.
            const std::vector<double> before = s->cvs, twice(count, 1.0);
            EXPECT_EQ(
                MO_warp_spline_by_points(s.get(), count, from.data(), to.data(), twice.data(), false, false),
                0);
            EXPECT_EQ(s->cvs, before);
        }
}

TEST(WarpSplineByPoints, TwoPlacesTurnAndScaleAboutTheOneThatRests) {
    // The second place lies 2 to the right of the first and goes to 4 above it: a quarter turn and
    // a scale of 2 about (1, 1, 0).
    const qxLinear::Point from[] = {{1, 1, 0}, {3, 1, 0}}, to[] = {{1, 1, 0}, {1, 5, 0}};
    for (const bool keepScale : {false, true}) {
        const Spline s = makeSpline({3, 3, true, Clamped}), before(zq_bs_copy(s.get()));
        ASSERT_EQ(MO_warp_spline_by_points(s.get(), 2, from, to, nullptr, true, keepScale), 1);
        // With the scale kept, the second place only reaches the right direction and ends at (1,
        // 3, 0), not at its target.
        const double scale = keepScale ? 1 : 2;
        for (const double share : {0.0, 0.4, 1.0}) {
            double P[3], Q[3];
            const double t = std::lerp(s->start(), s->end(), share);
            zq_eval_bs_0(t, before.get(), P), zq_eval_bs_0(t, s.get(), Q);
            // The same turn written out: (3, 1, 0) becomes (1, 1 + 2 * 2, 0). z is scaled too, so
            // the curve keeps its proportions.
            EXPECT_LT(distance(qxLinear::Point(1 - scale * (P[1] - 1), 1 + scale * (P[0] - 1), scale * P[2]),
                               qxLinear::Point(Q)),
                      1e-12);
        }
    }
}
