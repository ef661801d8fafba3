#include "shapes/curves/cutting.h"

#include <gtest/gtest.h>

#include "../nurbs/face_fixtures.h"
#include "nurbs/curves/conics.h"

namespace {

using Spline = ZqOwned<zq_spline>;
using qxLinear::Vector;

constexpr double kTolerance = 1e-4;

Spline makeLine(std::array<double, 3> from, std::array<double, 3> to) {
    return Spline(zq_bs_line_2pt(from.data(), to.data()));
}

/// How far along the x axis a curve from 0 to 10 is cut.
std::vector<double> cutsOf(const CurveCuts& cuts) {
    std::vector<double> ends;
    for (const CurvePiece& piece : cuts.pieces()) ends.push_back(10 * cuts.find(piece)->to);
    ends.pop_back();
    return ends;
}

TEST(Cutting, AllKindsOfShapesCutCurves) {
    const Spline line = makeLine({0, 0, 0}, {10, 0, 0}), crossing = makeLine({2, -1, 0}, {2, 1, 0}),
                 above = makeLine({7, -1, 5}, {7, 1, 5}), along = makeLine({4, 0, 0}, {6, 0, 0});
    const Surface sphere = makeSphere(3);
    const Face hole = makeFace(sphere.get(), {makeLoop({{0, 0}, {2, 0}, {2, 2}, {0, 2}})});  // y > 0
    const Vector up(0, 0, 1);
    const struct {
        const char* name;
        CurveCutter cutter;
        const Vector* view;
        std::vector<double> expected;
    } cases[] = {
        {"a curve", {.curve = crossing.get()}, nullptr, {2}},
        {"one that passes", {.curve = above.get()}, nullptr, {}},
        {"the same from above", {.curve = above.get()}, &up, {7}},
        {"one that runs along", {.curve = along.get()}, nullptr, {4, 6}},
        {"a surface", {.surface = sphere.get()}, nullptr, {3}},
        {"a plane", {.plane = qxLinear::Plane({5, 3, 3}, {1, 0, 0})}, nullptr, {5}},
        {"a plane beside", {.plane = qxLinear::Plane({5, 3, 3}, {0, 1, 0})}, nullptr, {}},
        {"nothing", {}, nullptr, {}},
    };
    for (const auto& [name, cutter, view, expected] : cases) {
        const std::vector<double> cuts = cutsOf(CurveCuts(*line, {&cutter, 1}, view, kTolerance));
        ASSERT_EQ(cuts.size(), expected.size()) << name;
        for (size_t i = 0; i < cuts.size(); ++i) EXPECT_NEAR(cuts[i], expected[i], 1e-3) << name;
    }
    const Spline through = makeLine({0, 1, 1}, {-10, 1, 1}), past = makeLine({0, -1, 1}, {-10, -1, 1});
    const CurveCutter trimmed{.surface = sphere.get(), .faces = hole.get()};
    EXPECT_EQ(CurveCuts(*through, {&trimmed, 1}, nullptr, kTolerance).pieces().size(), 2u);
    EXPECT_EQ(CurveCuts(*past, {&trimmed, 1}, nullptr, kTolerance).pieces().size(), 1u);
}

TEST(Cutting, PiecesAreFoundAgainBetweenTheirCuts) {
    const Spline line = makeLine({0, 0, 0}, {10, 0, 0});
    Spline a = makeLine({2, -1, 0}, {2, 1, 0}), b = makeLine({6, -1, 0}, {6, 1, 0});
    const auto cuts = [&] {
        const CurveCutter cutters[] = {{.curve = b.get()}, {.curve = a.get()}};
        return CurveCuts(*line, cutters, nullptr, kTolerance);
    };
    const CurvePiece middle = cuts().pieceAt(0.4), last = cuts().pieceAt(0.99);
    EXPECT_EQ(middle, (CurvePiece{{1, 0}, {0, 0}}));
    b = makeLine({9, -1, 0}, {9, 1, 0});
    EXPECT_NEAR(cuts().find(middle)->to, 0.9, 1e-6);
    EXPECT_NEAR(cuts().find(last)->from, 0.9, 1e-6);
    a = makeLine({9.5, -1, 0}, {9.5, 1, 0});
    EXPECT_FALSE(cuts().find(middle)) << "its cuts have changed places";
    a = makeLine({2, 5, 0}, {2, 6, 0});
    EXPECT_FALSE(cuts().find(middle));
    EXPECT_TRUE(cuts().find(last));
}

/// For a while the cutters are too short to cross the ring as often, or cross it elsewhere.
TEST(Cutting, PiecesOfRingsComeBackWithTheirCuts) {
    using Corners = std::vector<std::array<double, 3>>;
    const auto makeRow = [](const Corners& corners) {
        const int spans = int(corners.size()) - 1;
        Spline row(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, spans, 0, ZQ_FORM_OPEN, 1));
        for (int i = 0; i <= spans; ++i) std::copy_n(corners[i].data(), 3, row->cv(i));
        return row;
    };
    const Spline ring = makeRow({{0, 0, 0}, {9, 0, 0}, {9, 9, 0}, {0, 9, 0}, {0, 0, 0}});
    const struct {
        const char* name;
        Corners cutter;
        std::vector<Corners> meanwhile;
        size_t pieces;
    } cases[] = {
        {"a line that ends inside", {{5, -1, 0}, {5, 10, 0}}, {{{5, -1, 0}, {5, 5, 0}}}, 2},
        {"one that also moves",
         {{5, -1, 0}, {5, 10, 0}},
         {{{5, 4, 0}, {5, 10, 0}}, {{5, 4, 0}, {5, 5, 0}}},
         2},
        {"a slot that ends inside",
         {{-1, 6, 0}, {10, 6, 0}, {10, 4, 0}, {-1, 4, 0}},
         {{{-1, 6, 0}, {5, 6, 0}, {5, 4, 0}, {-1, 4, 0}}},
         4},
        {"a line over the first corner that crosses another one",
         {{3, -1, 0}, {-1, 3, 0}},
         {{{6, -1, 0}, {10, 3, 0}}},
         2},
    };
    for (const auto& [name, cutter, meanwhile, pieces] : cases) {
        const auto cuts = [&](const Corners& corners) {
            const Spline line = makeRow(corners);
            const CurveCutter its{.curve = line.get()};
            return CurveCuts(*ring, {&its, 1}, nullptr, kTolerance);
        };
        const CurveCuts whole = cuts(cutter);
        EXPECT_EQ(whole.pieces().size(), pieces) << name;
        for (const CurvePiece& piece : whole.pieces()) {
            CurvePiece now = piece;
            for (const Corners& other : meanwhile) now = cuts(other).now(now);
            EXPECT_EQ(whole.now(now), piece) << name;
        }
    }
}

TEST(Cutting, WhatTwoPicksShareIsLeftOut) {
    using Stretches = std::vector<std::optional<CurveStretch>>;
    const Stretches kept = MC_without_overlaps({CurveStretch{0, 0.5}, CurveStretch{0, 0.5}, std::nullopt,
                                                CurveStretch{0.3, 0.8}, CurveStretch{0.9, 1}});
    ASSERT_TRUE(kept[0] && kept[3] && kept[4]);
    EXPECT_FALSE(kept[1] || kept[2]);
    EXPECT_EQ(kept[0]->to, 0.3);
    EXPECT_EQ(kept[3]->from, 0.5);
}

}  // namespace
