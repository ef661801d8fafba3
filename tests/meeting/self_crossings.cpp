// Crossings of random curves with themselves, against a count by short chords.
#include <gtest/gtest.h>

#include <array>
#include <sstream>

#include "../nurbs/meeting_fixtures.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/numbers/vectors.h"
#include "rounds.h"

namespace {

using Points = std::vector<std::array<double, 2>>;

/// Chords of a curve that cross, neighbours left out. Doubled chords that count otherwise mean that it can't be told.
int countByChords(const zq_spline& s, int chords) {
    // A curve cut into n chords has n + 1 points, so p[i] and p[i + 1] are the ends of chord i for
    // every i below chords.
    Points p(chords + 1);
    for (int i = 0; i <= chords; ++i)
        zq_eval_bs_0(s.start() + (s.end() - s.start()) * i / chords, &s, p[i].data());
    // The sign of the cross product tells on which side of the line from a to b the point c lies.
    // A point exactly on the line counts as the false side, so for a = (0, 0), b = (2, 0) the
    // point (1, 1) gives true, while (1, 0) and (1, -1) give false.
    const auto side = [](const auto& a, const auto& b, const auto& c) {
        return (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]) > 0;
    };
    // On a closed curve the first and the last chord share a point as neighbours do. The flag
    // shortens the inner loop by one for i = 0, or the joint could be counted as a crossing.
    const bool isClosed = std::hypot(p[0][0] - p[chords][0], p[0][1] - p[chords][1]) < 1e-9;
    // Chords of one straight stretch lie on one line, and rounding alone decides about their sides.
    const auto areNear = [&](int i, int j) {
        // Two chords can only meet if their boxes overlap in x and in y. The comparison is strict,
        // so boxes that just touch still go on to the side test.
        for (int c = 0; c < 2; ++c)
            if (std::max(p[i][c], p[i + 1][c]) < std::min(p[j][c], p[j + 1][c]) ||
                std::max(p[j][c], p[j + 1][c]) < std::min(p[i][c], p[i + 1][c]))
                return false;
        return true;
    };
    int crossings = 0;
    // Chord i + 1 shares a point with chord i, hence the start at i + 2. The work grows with the
    // square of the count: 7001 chords make about 24.5 million pairs.
    for (int i = 0; i < chords; ++i)
        for (int j = i + 2; j < chords - (isClosed && i == 0); ++j)
            crossings += areNear(i, j) && side(p[i], p[i + 1], p[j]) != side(p[i], p[i + 1], p[j + 1]) &&
                         side(p[j], p[j + 1], p[i]) != side(p[j], p[j + 1], p[i + 1]);
    return crossings;
}

std::string listed(const zq_ccxh& header) {
    std::ostringstream out;
    for (const zq_ccxd& h : header.hits)
        out << "\n  " << h.t1 << " | " << h.t2 << (h.overlap ? " overlap" : "") << " at " << h.point[0] << " "
            << h.point[1];
    return out.str();
}

TEST(SelfCrossings, AsManyAsChordsCount) {
    int wrong = 0, all = 0;
    std::string first;
    // Everything about a curve follows from round and degree, so a failure can be repeated from
    // the text that it prints.
    for (int round = 0; round < rounds(1000); ++round)
        for (const int degree : {1, 2, 3, 5}) {
            // The ends change with a period of three and the flag below with a period of two, so
            // six rounds in a row go through all their combinations, each with four degrees. The
            // count 3 + round % 9 runs from 3 to 11.
            const auto ends = std::array{Kind::Clamped, Kind::Loose, Kind::Periodic}[round % 3];
            const Kind kind{degree, 2, round % 2 == 1, ends};
            Spline s = makeSpline(kind, 3 + round % 9, round);
            // The spline is given up to the curve here, and s is empty afterwards. Later code has
            // to read it through curve->first.
            const Curve curve(zq_crv_bs(s.release()));
            const zq_spline& spline = *curve->first;
            const auto header = zq_bld_ccxh(curve.get(), curve.get());
            const int status = zq_x_crv_self(header.get());
            ++all;
            const auto isCount = [&](int chords) {
                return header->hits.size() == static_cast<size_t>(countByChords(spline, chords));
            };
            // Short chords take long, and even they miss two crossings side by side.
            const auto areTwins = [](const zq_ccxd& a, const zq_ccxd& b) {
                return zq_v_dist(a.point, b.point, 2) < 0.01;
            };
            auto& hits = header->hits;
            // The counts are tried from coarse to fine, and the first that fits ends the round, so
            // the slow ones run only for curves on which 311 chords disagree.
            if (status == 0 && (isCount(311) || isCount(5011) || isCount(7001))) continue;
            // Only hits that follow each other in the list are compared, so twins are recognised
            // by their order there as well as by their distance.
            if (std::adjacent_find(hits.begin(), hits.end(), areTwins) != hits.end()) continue;
            std::ostringstream out;
            out << kind << ", round " << round << ", status " << status << ": " << header->hits.size()
                << " for " << countByChords(spline, 5011) << listed(*header);
            // Each failure is counted, but only the first twelve are written out, which keeps the
            // message readable in long runs.
            if (wrong++ < 12) first += out.str() + "\n";
        }
    EXPECT_EQ(wrong, 0) << "of " << all << "\n" << first;
}

TEST(SelfCrossings, OfPolygons) {
    const struct {
        Points corners;
        size_t places;
    } cases[] = {
        {{{0, 0}, {2, 0}, {2, 1}, {1, 1}, {1, -1}, {30, -1}, {34, -1}, {34, 3}, {32, 3}, {32, -3}}, 2},
        {{{0, 0}, {4, 0}, {4, 3}, {1, 3}, {1, -2}, {3, -2}, {3, 5}}, 3},
        {{{0, 0}, {4, 0}, {4, 1}, {2, 0}, {2, -1}}, 1},         // a corner on an edge
        {{{0, 0}, {2, 2}, {2, 0}, {0, 2}, {0, 0}}, 1},          // closed
        {{{1, 1}, {2, 2}, {2, 0}, {0, 2}, {0, 0}, {1, 1}}, 1},  // its joint is the crossing
    };
    for (const auto& c : cases) {
        // With degree 1 the curve runs straight from control point to control point. Ten corners
        // give nine spans, and the loop below fills points 0 to 9.
        const int spans = static_cast<int>(c.corners.size()) - 1;
        zq_spline* s = zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, spans, 0, ZQ_FORM_OPEN, 1);
        for (int i = 0; i <= spans; ++i) std::copy_n(c.corners[i].data(), 2, s->cv(i));
        const Curve curve(zq_crv_bs(s));
        const auto header = zq_bld_ccxh(curve.get(), curve.get());
        ASSERT_EQ(zq_x_crv_self(header.get()), 0);
        EXPECT_EQ(header->hits.size(), c.places) << listed(*header);
    }
}

}  // namespace
