// Polylines are held to what they were made for: sampled densely, their shapes stay within the tolerance of them.
#include "tessellation/lines.h"

#include <map>

#include "../nurbs/face_fixtures.h"
#include "../nurbs/surface_fixtures.h"
#include "nurbs/faces/trim_curve.h"

using qxLinear::Point;
using qxTess::LineKind;
using qxTess::Lines;

namespace {

// Measures to the nearest place on any chord, not just to the corners. A line with fewer than two
// points has no chords and yields HUGE_VAL, which fails whatever tolerance it is held to.
double distanceTo(std::span<const Point> line, const Point& p) {
    double least = HUGE_VAL;
    for (size_t i = 1; i < line.size(); ++i) {
        const qxLinear::Vector chord = line[i] - line[i - 1];
        const double length2 = chord.length2();
        // The clamp keeps the foot of the perpendicular within the chord, and a chord without
        // length counts as its first point, which avoids dividing by zero.
        const double share = length2 > 0 ? std::clamp(dot(p - line[i - 1], chord) / length2, 0.0, 1.0) : 0;
        least = std::min(least, distance(p, line[i - 1] + chord * share));
    }
    return least;
}

/// How far the shape leaves the polyline, and how far the polyline's corners lie from the shape's ends.
template <class At>
double deviation(std::span<const Point> line, double from, double to, const At& at) {
    constexpr int kSteps = 1000;
    // Also keeps front() and back() from being called on an empty line.
    if (line.size() < 2) return HUGE_VAL;
    // The ends are compared point to point, since the samples below wouldn't notice a polyline
    // that runs on past the end of the shape.
    double worst = std::max(distance(line.front(), at(from)), distance(line.back(), at(to)));
    for (int i = 0; i <= kSteps; ++i)
        worst = std::max(worst, distanceTo(line, at(std::lerp(from, to, double(i) / kSteps))));
    return worst;
}

// A stretch holds the fixed parameter and the range of the other one; the kind tells which of u
// and v is fixed.
double deviationOnSurface(const Lines& lines, size_t i, const zq_surface* surface) {
    const bool constantV = lines.kind(i) == LineKind::KnotV || lines.kind(i) == LineKind::BetweenV;
    const auto [constant, from, to] = lines.stretches[i];
    return deviation(lines[i], from, to, [&, at = constant](double t) {
        Point p;
        zq_eval_srf_0(constantV ? t : at, constantV ? at : t, surface, p.data());
        return p;
    });
}

bool isEdge(const Lines& lines, size_t i) {
    return lines.kind(i) == LineKind::Edge;
}

}  // namespace

TEST(Lines, CurvesOfEveryKindStayWithinTheTolerance) {
    for (const Kind& kind : allKinds())
        for (const double tolerance : {1.0, 0.01, 1e-5}) {
            if (kind.dim < 2) continue;
            const Spline spline = makeSpline(kind);
            const Lines lines = qxTess::drawLines(spline.get(), {tolerance});
            ASSERT_EQ(lines.size(), 1U) << kind;
            const auto at = [&](double t) {
                double p[5] = {};
                zq_eval_bs_0(t, spline.get(), p);
                return Point(p[0], p[1], kind.dim > 2 ? p[2] : 0);
            };
            EXPECT_LE(deviation(lines[0], spline->start(), spline->end(), at), tolerance)
                << kind << " " << tolerance;
            // The deviation of a chord falls with the square of its length, so the number of
            // points may grow only with one over the root of the tolerance. Four spans at 0.01
            // allow fewer than 1000.
            EXPECT_LT(lines.points.size(), 20 * (spline->spans + 1) / std::sqrt(tolerance)) << kind;
            EXPECT_TRUE(linesAreSound(lines));
        }
}

TEST(Lines, OnSurfacesOfEveryKindTheyStayWithinTheTolerance) {
    for (const auto& [u, v] : surfaceKinds()) {
        const surface_tests::Surface surface = surface_tests::makeSurface(u, v);
        const Lines lines = qxTess::drawLines(surface.get(), {0.01, 2, 1});
        ASSERT_EQ(lines.faceEnds, std::vector<uint32_t>{uint32_t(lines.size())});
        // The first four lines are the sides of the surface, so those inside it start at 4. The
        // bound leaves a little room for rounding.
        for (size_t i = 4; i < lines.size(); ++i)
            ASSERT_LE(deviationOnSurface(lines, i, surface.get()), 0.01001) << u << " | " << v << ": " << i;
        for (size_t i = 0; i < 4; ++i) ASSERT_TRUE(isEdge(lines, i));
    }
}

TEST(Lines, EndAtTrims) {
    const face_tests::Surface sheet =
        makeSheet(8, 10, [](double x, double y) { return std::sin(x) + y * y / 20; });
    // 5 by 5 units of the parameters, with a hole
    const Face face = makeFace(
        sheet.get(), {makeLoop({{0.4, 0.4}, {4.6, 0.4}, {4.6, 4.6}, {0.4, 4.6}}), makeCircle(2.2, 2.5, 1)});
    const Lines lines = qxTess::drawLines(face.get(), {0.01, 2, 1});
    // Runs on through both loops: the edges come first, in the order in which the face visits
    // them, and the lines inside follow.
    size_t i = 0;
    zq_for_face_edges(face.get(), [&](const zq_tedge* edge) {
        const nurbs::TrimCurve curve(edge);
        ASSERT_TRUE(isEdge(lines, i));
        EXPECT_LE(deviation(lines[i], curve.start(), curve.end(),
                            [&](double t) {
                                double uv[2];
                                Point p;
                                curve.at(t, uv, p.data());
                                return p;
                            }),
                  0.01);
        ++i;
    });
    int ends = 0;
    std::map<LineKind, int> counts;
    for (; i < lines.size(); ++i) {
        EXPECT_LE(deviationOnSurface(lines, i, sheet.get()), 0.01);
        ++counts[lines.kind(i)];
        const auto [constant, from, to] = lines.stretches[i];
        const bool constantV = lines.kind(i) == LineKind::KnotV;
        for (const double t : {from, to}) {
            const double u = constantV ? t : constant, v = constantV ? constant : t;
            // Each end has to lie on the circle around 2.2, 2.5 or on a side of the square at 0.4
            // or 4.6.
            const bool onHole = std::abs(std::hypot(u - 2.2, v - 2.5) - 1) < 1e-6;
            EXPECT_TRUE(onHole || std::abs(t - 0.4) < 1e-9 || std::abs(t - 4.6) < 1e-9) << u << " " << v;
            ends += onHole;
        }
    }
    // At the knots 1 to 4, of which 2 and 3 meet the hole; in between at 0.5 to 4.5, of which 1.5 and 2.5 do
    EXPECT_EQ(counts[LineKind::KnotU], 6);
    EXPECT_EQ(counts[LineKind::KnotV], 6);
    EXPECT_EQ(counts[LineKind::BetweenU], 7);
    // Six lines cross the hole, and each of them ends on it twice.
    EXPECT_EQ(ends, 12);
}

TEST(Lines, SpansThatBendHaveAsManyPartsAsTheUserAsksFor) {
    const face_tests::Surface sheet = makeSheet(5, 10, [](double x, double) { return x * x / 100; });
    const Lines few = qxTess::drawLines(sheet.get(), {.tolerance = 1}),
                many = qxTess::drawLines(sheet.get(), {.tolerance = 1, .leastParts = 7});
    ASSERT_EQ(few.size(), many.size());
    for (size_t i = 0; i < many.size(); ++i) {
        // The sheet bends only along x, so a line is bent just when its ends differ in x.
        const bool isBent = many[i].front()[0] != many[i].back()[0];
        EXPECT_EQ(few[i].size(), 3U) << "two spans";
        // Two spans of seven parts have 15 points. The tolerance of 1 is too coarse to ask for
        // more, so the count comes from leastParts alone.
        EXPECT_EQ(many[i].size(), isBent ? 15U : 3U) << i;
        if (isEdge(many, i)) continue;
        EXPECT_LE(deviationOnSurface(many, i, sheet.get()), 0.01) << i;
    }
}

TEST(Lines, SidesThatAreOnePlaceAreDrawnOnce) {
    // Around u closed, with a pole at either end of v
    const Lines lines = qxTess::drawLines(makeSphere(10).get(), {0.01, 0, 0});
    ASSERT_EQ(lines.size(), 4U);
    int drawn = 0;
    // Sides that aren't drawn stay in the list as empty lines, so the first four places still
    // stand for the four sides.
    for (size_t i = 0; i < 4; ++i) drawn += !lines[i].empty();
    EXPECT_EQ(drawn, 1);  // the seam
}

TEST(Lines, BadInputTakesNeitherTimeNorPlace) {
    EXPECT_EQ(qxTess::drawLines(nullptr, {}).size(), 0U);
    const Spline empty(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
    EXPECT_TRUE(qxTess::drawLines(empty.get(), {})[0].empty());  // it never leaves its first point
    // Neighbouring control points take the two weights in turn, which brings in tiny, zero,
    // negative and extremely uneven weights.
    const double weights[][2] = {{1e-6, 1}, {1, 1e-6}, {1, 0}, {0, 1}, {1, -1}, {1e-300, 1e300}};
    for (const auto& w : weights)
        for (const double tolerance : {0.0, -1.0, 1e-300, double(NAN), 0.01}) {
            const Spline spline(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 4, 1, ZQ_FORM_OPEN, 1));
            for (int i = 0; i < spline->cvCount(); ++i) {
                const double weight = w[i % 2], at[] = {double(i), double(i * i % 5), double(i % 3), 1};
                for (int c = 0; c < 4; ++c) spline->cv(i)[c] = weight * at[c];
            }
            const Lines lines = qxTess::drawLines(spline.get(), {tolerance});
            // Even a tolerance of zero, below zero or NaN must not make the subdivision run on
            // without a limit.
            EXPECT_LT(lines.points.size(), 100000U) << w[0] << " " << w[1] << " " << tolerance;
            EXPECT_TRUE(linesAreSound(lines));
        }
}
