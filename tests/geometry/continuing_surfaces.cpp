/*
 * Cuts surfaces into parts, or builds neighbours that meet in an edge, and has them joined again.
 * How many surfaces come back tells whether a joint was taken for smooth; areas and span counts
 * tell whether shape and knots survived. The parts are moved into the call, so what a test
 * compares with is measured before, kept in the uncut sheet or known from a formula.
 */
#include "shapes/patchworks/continuing_surfaces.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

#include "../nurbs/face_fixtures.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"

namespace {

TEST(ContinuingSurfaces, AreWholeAgainHoweverTheirPartsWereTurned) {
    constexpr int kSide = 6;
    const Surface hill =
        makeSheet(kSide + 3, 10, [](double x, double y) { return std::sin(x) * std::cos(0.7 * y); });
    const double area = zq_area_srf(hill.get(), 1e-6);
    std::mt19937 random(3);
    for (int round = 0; round < 5; ++round) {
        std::vector<ZqOwned<zq_surface>> parts;
        // Six parts, each two wide in u and three in v; the cuts come first, while u and v still
        // mean the same in each copy.
        for (int i = 0; i < kSide; i += 2)
            for (int j = 0; j < kSide; j += 3) {
                ZqOwned<zq_surface> part(zq_srf_copy(hill.get()));
                nurbs::partIn(*part, false, i, i + 2);
                nurbs::partIn(*part, true, j, j + 3);
                if (random() % 2) zq_srf_rev_dir_u(part.get());
                if (random() % 2) zq_srf_rev_dir_v(part.get());
                if (random() % 2) zq_srf_trns(part.get());
                // The part's u range now runs from 0 to a whole number between 1 and 5, so
                // neighbours no longer agree in their parameters and have to be matched by shape.
                zq_srf_chv_lnu(part.get(), 0, 1 + random() % 5);
                parts.push_back(std::move(part));
            }
        std::shuffle(parts.begin(), parts.end(), random);
        const auto whole = MS_join_continuing(std::move(parts), 1e-6);
        ASSERT_EQ(whole.size(), 1u) << round;
        EXPECT_NEAR(zq_area_srf(whole[0].get(), 1e-6), area, 1e-4 * area);
        // The product stays the same if the result has u and v exchanged, which transposed parts
        // allow.
        EXPECT_EQ(whole[0]->u.spans * whole[0]->v.spans, kSide * kSide) << "its own knots";
    }
}

/// Whether they were cut at a knot or between two, and whether their shape needs the knot or not.
TEST(ContinuingSurfaces, HaveTheirOwnSpansAgain) {
    for (const double height : {0., 1.})
        for (const double cut : {2., 2.3}) {
            const Surface sheet =
                makeSheet(7, 5, [=](double x, double y) { return height * std::sin(x) * std::cos(y); });
            std::vector<ZqOwned<zq_surface>> parts;
            // A cut at 2.3 gives ranges 0 to 2.3 and 2.3 to 4, and the joined surface must not
            // keep a knot there. A cut at 2 must leave its knot in place even when the height is 0
            // and the flat sheet could do without it.
            for (const auto& [from, to] : {std::pair(0., cut), {cut, 4.}}) {
                parts.emplace_back(zq_srf_copy(sheet.get()));
                nurbs::partIn(*parts.back(), false, from, to);
            }
            const auto whole = MS_join_continuing(std::move(parts), 1e-6);
            ASSERT_EQ(whole.size(), 1u);
            EXPECT_EQ(whole[0]->u.spans, sheet->u.spans) << height << ' ' << cut;
        }
}

TEST(ContinuingSurfaces, WithAnEdgeBetweenThemKeepIt) {
    std::vector<ZqOwned<zq_surface>> roof;
    // Two slopes meet in a ridge at x = 1, z = 1, and a third stands apart from x = 5 on. The
    // ridge is no smooth joint, so the first call returns three pieces; with edges kept, the two
    // slopes become one of area 2 * sqrt(2) and the third stays alone.
    for (const auto& [x, low, high] : {std::tuple{0., 0., 1.}, {1., 1., 0.}, {5., 1., 0.}}) {
        const double corners[][3] = {{x, 0, low}, {x, 1, low}, {x + 1, 0, high}, {x + 1, 1, high}};
        roof.emplace_back(zq_srf_bilin(corners[0], corners[1], corners[2], corners[3]));
    }
    roof = MS_join_continuing(std::move(roof), 1e-4);
    EXPECT_EQ(roof.size(), 3u);
    roof = MS_join_continuing(std::move(roof), 1e-4, JoinedEdges::AreKept);
    ASSERT_EQ(roof.size(), 2u);
    EXPECT_NEAR(zq_area_srf(roof[0].get(), 1e-9), 2 * std::sqrt(2), 1e-9);
    EXPECT_TRUE(MS_join_continuing({}, 1e-4).empty());
}

/// What goes on straight behind a round piece is one of its own, unless it is so short that nobody can tell.
TEST(ContinuingSurfaces, TakeSliversAlong) {
    const auto isOne = [](double length, bool isBehind) {
        const Surface sheet = makeSheet(7, 5, [](double x, double) { return x * (4 - x); });
        std::vector<ZqOwned<zq_surface>> parts;
        parts.emplace_back(zq_srf_copy(sheet.get()));
        const zq_surface& bow = *parts[0];
        double corners[4][4], along[2][3], across[3];
        for (const int i : {0, 1}) {
            const double u = isBehind ? bow.u.end() : bow.u.start();
            zq_eval2_1(u, i ? bow.v.end() : bow.v.start(), &bow, corners[i], along[i], across);
            // Dividing by the derivative's length makes the step as long as asked, whatever the
            // parameters are; the sign leads away from the bow at its start. The flat piece is
            // therefore tangent to the bow, and only the bend changes between them.
            const double step =
                (isBehind ? length : -length) / std::hypot(along[i][0], along[i][1], along[i][2]);
            for (int c = 0; c < 3; ++c) corners[i + 2][c] = corners[i][c] + step * along[i][c];
        }
        parts.emplace_back(zq_srf_bilin(corners[0], corners[1], corners[2], corners[3]));
        return MS_join_continuing(std::move(parts), 1e-3).size() == 1;
    };
    for (const bool isBehind : {false, true}) {
        EXPECT_TRUE(isOne(0.05, isBehind)) << isBehind;
        EXPECT_FALSE(isOne(2, isBehind)) << isBehind;
    }
}

/// Their weights turn where they meet.
TEST(ContinuingSurfaces, AreWholeRingsAgain) {
    const double centre[] = {0, 0, 0}, axis[] = {0, 0, 1};
    std::vector<ZqOwned<zq_surface>> quarters;
    for (int i = 0; i < 3; ++i) {
        // Quarter i starts at i times 90 degrees, so i = 1 begins at (0, 1, 0). Three of them
        // leave the ring open, with an area of 0.75 * pi * 11, about 25.92.
        const double from[] = {std::cos(i * std::numbers::pi / 2), std::sin(i * std::numbers::pi / 2), 0};
        const auto arc = [&](double radius) {
            return ZqOwned<zq_spline>(zq_bs_carc_ang(centre, axis, radius, from, 0, std::numbers::pi / 2));
        };
        quarters.emplace_back(zq_srf_rule(arc(5).get(), arc(6).get(), 0, 1));
    }
    const auto whole = MS_join_continuing(std::move(quarters), 1e-6);
    ASSERT_EQ(whole.size(), 1u);
    EXPECT_NEAR(zq_area_srf(whole[0].get(), 1e-6), 0.75 * std::numbers::pi * (36 - 25), 1e-4);
}

}  // namespace
