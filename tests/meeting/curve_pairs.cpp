// Two curves in general and in special positions: circles, lines and what is made of them, with known answers.
#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <map>
#include <sstream>

#include "../nurbs/meeting_fixtures.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/transform.h"
#include "rounds.h"

namespace {

/// What two curves have in common: places, and how long the stretches are on which they keep together.
struct Answer {
    // Counts isolated meetings only; a stretch adds to overlap and never here, so a circle on
    // itself has 0 places.
    int places;
    double overlap = 0;
};

// The answer refers to the curves as make() built them. disguise() may alter both splines
// afterwards because neither lengths nor the number of meetings change by it.
struct Case {
    const char* name;
    Spline a, b;
    Answer answer;
};

// Draws a case and hides it. Whatever is random comes from the one engine, so a seed repeats its
// case; a draw that is added or moved changes what later draws give for every seed.
class Maker {
 public:
    explicit Maker(unsigned seed) : m_engine(seed) {}

    double real(double from, double to) { return std::uniform_real_distribution<double>(from, to)(m_engine); }
    // Yields 0 to count - 1, so that it can serve as an index or as a case label.
    int number(int count) { return std::uniform_int_distribution<int>(0, count - 1)(m_engine); }

    // meet() hands the same value to the intersector, and the cases that nearly touch are measured
    // in it.
    static constexpr double kTolerance = 1e-6;

    Case make() {
        const double r = real(0.5, 3), s = real(0.5, 3), angle = real(-M_PI, M_PI);
        // The circle is turned while its centre is still at the origin and moved afterwards; the
        // other way round, the turn would swing its centre away from where the answer needs it.
        const auto circleAt = [&](double radius, double distance, double towards) {
            // The joint lies anywhere, often where the curves touch.
            const double joint = number(3) ? real(-M_PI, M_PI) : towards + M_PI * number(2);
            Spline circle = turned(makeCircle(radius), joint);
            return moved(std::move(circle), distance * std::cos(towards), distance * std::sin(towards));
        };
        const double e = kTolerance;
        switch (number(16)) {
            // Circles cross twice when their centres are farther apart than |r - s| and nearer
            // than r + s. For radii 2 and 1 the distance runs from 1.1 to 2.9, clear of touching
            // at either end.
            case 0: {
                const double d = std::abs(r - s) + real(0.05, 0.95) * (r + s - std::abs(r - s));
                return {"circles that cross", circleAt(r, 0, angle), circleAt(s, d, angle), {2}};
            }
            case 1:
                return {"circles that touch", circleAt(r, 0, angle), circleAt(s, r + s, angle), {1}};
            // The far side of the small circle just reaches the large one: with r = 2 and inner =
            // 0.5 the centre lies at 1.5, and 1.5 + 0.5 = 2.
            case 2: {
                const double inner = r * real(0.1, 0.9);
                return {"a circle inside that touches",
                        circleAt(r, 0, angle),
                        circleAt(inner, r - inner, angle),
                        {1}};
            }
            case 3: {
                // Counted in tolerances. Up to 1 the answer is one place, beyond it none. At -0.9
                // two unit circles really cross twice, some 0.002 apart, and still have to be told
                // as a single place.
                const double gap = std::array{-0.9, -0.5, 0.5, 0.9, 1.0001, 2.0}[number(6)];
                return {"circles that nearly touch",
                        circleAt(r, 0, angle),
                        circleAt(s, r + s + gap * e, angle),
                        {gap <= 1}};
            }
            case 4:
                // The joints are turned independently, so the common stretch usually begins at a
                // different point of each circle, yet its length is the whole circumference.
                return {"a circle on itself",
                        circleAt(r, 0, angle),
                        circleAt(r, 0, real(-3, 3)),
                        {0, 2 * M_PI * r}};
            case 5:
                // The line is a tangent at (r, 0) and reaches at least 0.1 to both sides, so the
                // touch never falls on its end. Both are turned by the same angle, which can bring
                // the circle's joint to that very point.
                return {"a line along a circle",
                        circleAt(r, 0, angle),
                        turned(makeLine({r, real(-3, -0.1), 0}, {r, real(0.1, 3), 0}), angle),
                        {1}};
            case 6: {
                // Staying within 0.9 r keeps clear of a tangent, and ends at 5 lie outside even
                // the largest radius of 3, hence two crossings.
                const double x = real(-0.9, 0.9) * r;
                return {"a line through a circle",
                        circleAt(r, 0, angle),
                        turned(makeLine({x, -5, 0}, {x, 5, 0}), angle),
                        {2}};
            }
            case 7: {
                // The second line starts within the first, which ends at 1. From -0.5 they share
                // 1.5.
                const double from = real(-2, 1);
                return {"lines that overlap in part",
                        turned(makeLine({-2, 0, 0}, {1, 0, 0}), angle),
                        turned(makeLine({from, 0, 0}, {4, 0, 0}), angle),
                        {0, 1 - from}};
            }
            case 8:
                // They lie on one straight line but share just the point (1, 0), which is a place
                // and no overlap of length zero.
                return {"lines end to end",
                        turned(makeLine({-2, 0, 0}, {1, 0, 0}), angle),
                        turned(makeLine({1, 0, 0}, {4, 0, 0}), angle),
                        {1}};
            case 9: {
                // Both lines pass through the origin. At the smallest slope, 0.0001, they stay
                // within the tolerance for about 0.01 to either side, and the answer is still one
                // place.
                const double slope = std::pow(10, real(-4, 0));
                return {"lines that cross",
                        turned(makeLine({-2, 0, 0}, {3, 0, 0}), angle),
                        turned(makeLine({-1, -slope, 0}, {2, 2 * slope, 0}), angle),
                        {1}};
            }
            // The arc leaves the line by about x² / 2r, so for r = 2 it stays within the tolerance
            // for another 0.002. The test's one percent of 2 leaves room for that.
            case 10: {
                // A straight end that goes on as an arc, on the line that it left.
                return {"a line that leaves a line smoothly",
                        turned(makeLine({-3, 0, 0}, {6, 0, 0}), angle),
                        turned(makeFillet(r), angle),
                        {0, 2}};
            }
            case 11: {
                // Arcs of one circle.
                const double start = real(0.2, 1.3);
                // The second arc starts later by the angle start, which is at most 1.3 and so less
                // than the quarter turn of about 1.57; some stretch is always left.
                return {"arcs that overlap",
                        turned(makeArc(r), angle),
                        turned(makeArc(r), angle + start),
                        {0, r * (M_PI / 2 - start)}};
            }
            case 12: {
                // The joint lies within the arc.
                const double from = real(0.1, 1.4);
                // An overlap told in two pieces, cut at the circle's joint, passes as well, since
                // meet() adds up the lengths.
                return {"a circle and its arc",
                        turned(makeCircle(r), angle + from),
                        turned(makeArc(r), angle),
                        {0, r * M_PI / 2}};
            }
            case 13: {
                // With end = 1 and next = 1.5 the polygon follows the line from -2 to 1, climbs to
                // 0.2 and comes down through the line at 1.5: an overlap of 3 and one place.
                const double end = real(0.1, 4), next = end + real(0.01, 1);
                return {"a line that is left and crossed soon after",
                        turned(makeLine({-3, 0, 0}, {6, 0, 0}), angle),
                        turned(makePolygon({{-2, 0}, {end, 0}, {next, 0.2}, {next, -0.2}}), angle),
                        {1, end + 2}};
            }
            case 14: {
                // The last edge comes down at x = back, between -1.9 and 3.9, and so crosses the
                // line in the midst of the stretch already shared. That place has to be told
                // beside the overlap of 6.
                const double back = real(-1.9, 3.9);
                return {"a line that is followed, then crossed",
                        turned(makeLine({-2, 0, 0}, {4, 0, 0}), angle),
                        turned(makePolygon({{-2, 0}, {4, 0}, {4, 3}, {back, 3}, {back, -2}}), angle),
                        {1, 6}};
            }
            default: {
                // Seen from above the circles are one, but at least 0.1 lies between them, far
                // more than the tolerance.
                const double high = real(0.1, 2);
                return {
                    "circles side by side", circleAt(r, 0, angle), lifted(circleAt(r, 0, angle), high), {0}};
            }
        }
    }

    /// The same shapes elsewhere, with other parameters.
    void disguise(Case& c) {
        // Drawn once, before the loop, so that both curves make the same motion and keep their
        // position to each other.
        const double axis[3] = {real(-1, 1), real(-1, 1), real(-1, 1)}, origin[3] = {};
        const double angle = real(-3, 3), by[3] = {real(-5, 5), real(-5, 5), real(-5, 5)};
        for (Spline* s : {&c.a, &c.b}) {
            zq_rotate(s->get(), origin, axis, angle);
            zq_translate(s->get(), by);
            // Each curve decides for itself, so often only one of the two has more knots. Their
            // shapes stay as they are.
            if (number(2)) insertKnots(*s);
        }
    }

 private:
    static Spline moved(Spline s, double x, double y) {
        const double by[3] = {x, y, 0};
        zq_translate(s.get(), by);
        return s;
    }
    static Spline lifted(Spline s, double z) {
        const double by[3] = {0, 0, z};
        zq_translate(s.get(), by);
        return s;
    }
    // Turns about the z axis through the origin, not about the shape's own centre.
    static Spline turned(Spline s, double angle) {
        const double origin[3] = {}, axis[3] = {0, 0, 1};
        zq_rotate(s.get(), origin, axis, angle);
        return s;
    }
    static Spline makePolygon(const std::vector<std::array<double, 2>>& corners) {
        const int spans = static_cast<int>(corners.size()) - 1;
        Spline s(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, spans, 0, ZQ_FORM_OPEN, 1));
        // A polygon of n corners has n - 1 spans, so the loop includes i = spans to reach the last
        // corner.
        for (int i = 0; i <= spans; ++i) std::copy_n(corners[i].data(), 2, s->cv(i));
        return s;
    }
    /// A quarter of a circle about the origin.
    static Spline makeArc(double r) {
        Spline s(zq_bld_bs_kn(3, nullptr, nullptr, 0, 2, 1, 1, ZQ_FORM_OPEN, 1));
        // The points are stored multiplied by their weights: the middle one is the corner (r, r)
        // with weight cos 45°, which makes the quadratic curve an exact quarter circle.
        const double w = std::sqrt(0.5), points[3][4] = {{r, 0, 0, 1}, {w * r, w * r, 0, w}, {0, r, 0, 1}};
        for (int i = 0; i < 3; ++i) std::copy_n(points[i], 4, s->cv(i));
        return s;
    }
    /// From (-2, 0) to the origin, then a quarter of a circle.
    static Spline makeFillet(double r) {
        Spline s(zq_bld_bs(3, nullptr, nullptr, 0, 2, 3, 1, ZQ_FORM_OPEN));
        // The double knot at 1 makes the curve pass through its third point, the origin, where the
        // line ends and the arc begins.
        s->knots = {0, 0, 1, 1, 2, 2};
        const double w = std::sqrt(0.5);
        // The arc's weighted corner is (r, 0), on the line's continuation, so the direction
        // doesn't jump at the origin. The arc's centre is (0, r).
        const double points[5][4] = {
            {-2, 0, 0, 1}, {-1, 0, 0, 1}, {0, 0, 0, 1}, {w * r, 0, 0, w}, {r, r, 0, 1}};
        for (int i = 0; i < 5; ++i) std::copy_n(points[i], 4, s->cv(i));
        return s;
    }
    void insertKnots(Spline& s) {
        for (int i = 0; i < 3; ++i) zq_bs_ins_kn(real(s->start(), s->end()), 1, s.get());
    }

    std::mt19937 m_engine;
};

struct Found {
    int places = 0;
    double overlap = 0, off = 0;
    std::string text;
    std::vector<std::array<double, 3>> points;
};

// Works on copies, so a and b are still there for the second call with the curves swapped. It
// boils the hits down to what an Answer can be compared with.
Found meet(const Spline& a, const Spline& b) {
    const Curve first(zq_crv_bs(zq_bs_copy(a.get()))), second(zq_crv_bs(zq_bs_copy(b.get())));
    const auto header = zq_bld_ccxh_eps(first.get(), second.get(), Maker::kTolerance);
    Found found;
    if (zq_x_crv_crv_eps(header.get()) != 0) found.text = " unfinished", found.places = -1;
    std::ostringstream out;
    for (const zq_ccxd& hit : header->hits) {
        // The flag counts as 0 or 1: an overlap is checked at nine parameters from end to end, a
        // place just once, at t1.
        for (int i = 0; i <= 8 * hit.overlap; ++i) {
            double p[3], t;
            zq_eval1_0(hit.t1 + (hit.end1 - hit.t1) * i / 8, first.get(), p);
            // Along an overlap the two parameters needn't advance at the same pace, so the partner
            // of p is looked up as a point on the second curve.
            zq_pt_on_bs(p, second->first, Maker::kTolerance, &t);
            double q[3];
            zq_eval1_0(hit.overlap ? t : hit.t2, second.get(), q);
            found.off = std::max(found.off, zq_v_dist(p, q, 3));
        }
        // Lengths are taken on the first curve, so the swapped call measures the other one.
        if (hit.overlap)
            found.overlap += zq_len_seg_Rom(first->first, hit.t1, hit.end1, 1e-9);
        else
            ++found.places, found.points.push_back({hit.point[0], hit.point[1], hit.point[2]});
        out << "\n    " << hit.t1 << " | " << hit.t2 << (hit.overlap ? " overlap to " : " place ") << hit.end1
            << " | " << hit.end2 << " off " << hit.distance;
    }
    found.text += out.str();
    return found;
}

// The round is the seed, so a round named in a failure is enough to build that case again.
TEST(CurvePairs, AsTheirShapesSay) {
    std::map<std::string, std::array<int, 2>> counts;
    std::ostringstream failures;
    int shown = 0, wrong = 0;
    for (int round = 0; round < rounds(3000); ++round) {
        Maker maker(round);
        Case c = maker.make();
        maker.disguise(c);
        for (const bool isSwapped : {false, true}) {
            // The number of places must match exactly. The margin for the overlap is relative:
            // 0.06 for a length of 6, but nothing when the answer is 0, so there even a short
            // overlap is wrong.
            const Found found = isSwapped ? meet(c.b, c.a) : meet(c.a, c.b);
            // An overlap that ends smoothly ends where the curves have parted by the tolerance.
            const bool isRight = found.places == c.answer.places && found.off <= 1.001 * Maker::kTolerance &&
                                 std::abs(found.overlap - c.answer.overlap) <= 0.01 * c.answer.overlap;
            auto& [all, bad] = counts[c.name];
            ++all, bad += !isRight, wrong += !isRight;
            // The counter only moves for wrong answers, so the first fifteen of them are described
            // while the table counts them all.
            if (!isRight && shown++ < 15)
                failures << "\n  " << c.name << (isSwapped ? ", swapped" : "") << ", round " << round
                         << ": off " << found.off << ", overlap " << found.overlap << " for "
                         << c.answer.overlap << found.text;
        }
    }
    std::ostringstream table;
    for (const auto& [name, count] : counts)
        table << "\n  " << count[1] << " of " << count[0] << "  " << name;
    EXPECT_EQ(wrong, 0) << table.str() << failures.str();
}

}  // namespace
