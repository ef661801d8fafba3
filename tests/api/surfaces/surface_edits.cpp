#include <cmath>
#include <functional>
#include <memory>
#include <vector>

#include "../surfaces.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceCV.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"

namespace {

class SurfaceEdits : public surface_tests::Surfaces {
 protected:
    /// A tube with a bulge, periodic in v.
    SurfaceEdits() {
        constexpr int kAlong = 6, kRound = 8;
        std::vector<std::array<double, 4>> CVs;
        for (int i = 0; i < kAlong; ++i)
            for (int j = 0; j < kRound; ++j) {
                const double angle = j * 2 * M_PI / kRound, radius = 3 + std::sin(i);
                CVs.push_back({radius * std::cos(angle), radius * std::sin(angle), 2.0 * i, 1});
            }
        const double knots[] = {0, 1, 2, 3, 4, 5, 6, 7, 8};
        surface.create(3, 3, kOpen, kPeriodic, 4, 9, knots, knots, kAlong, kRound,
                       reinterpret_cast<const double(*)[4]>(CVs.data()));
        node.create(&surface);
    }

    using Point = std::array<double, 3>;
    static Point at(const VoSurface& s, double u, double v) {
        Point point{};
        EXPECT_EQ(s.eval(u, v, false, point.data(), nullptr, nullptr, nullptr), kSuccess);
        return point;
    }
    static void expectSame(const Point& a, const Point& b) {
        for (int k = 0; k < 3; ++k) EXPECT_NEAR(a[k], b[k], 1e-9);
    }
    /// The half of the tube's length from u = 0 on.
    void trimToHalf() {
        const double corners[][4] = {
            {0, 0, 0, 1}, {1.5, 0, 0, 1}, {1.5, 8, 0, 1}, {0, 8, 0, 1}, {0, 0, 0, 1}};
        const double knots[] = {0, 1, 2, 3, 4};
        VoCurveOnSurface outline;
        outline.create(1, kClosed, 5, knots, 5, corners);
        const VoCurveOnSurface* curves[] = {&outline};
        EXPECT_EQ(VoSurfaceExt::trim3D(&surface, 1, curves, 1e-4), kSuccess);
        outline.deleteObject();
    }
    static double areaOf(const VoSurface& s) {
        double area = 0;
        EXPECT_EQ(s.area(area, false, 1), kSuccess);
        return area;
    }

    VoSurface surface;
    VoSurfaceNode node;
};

TEST_F(SurfaceEdits, WhatIsNoNumberIsTurnedDown) {
    std::vector<std::array<double, 4>> CVs(6 * 8);
    int u[6], v[8];
    auto* const rows = reinterpret_cast<double(*)[4]>(CVs.data());
    ASSERT_EQ(surface.CVsUnaffectedPosition(rows, u, v), kSuccess);
    const double area = areaOf(surface), knots[] = {0, 1}, line[][4] = {{0, 0, 0, 1}, {HUGE_VAL, 1, 0, 1}};
    CVs[9][2] = NAN;
    EXPECT_EQ(surface.setCVsUnaffectedPosition(rows), kInvalidArgument);
    const std::unique_ptr<VoSurfaceCV> vertex(surface.firstCV());
    EXPECT_EQ(vertex->setWorldPosition(NAN, 0, 0, true), kInvalidArgument);
    VoCurveOnSurface curve;
    EXPECT_EQ(curve.create(1, kOpen, 2, knots, 2, line), kInvalidArgument);
    EXPECT_EQ(VoSurfaceExt::convertToUniformNonRational(&surface, 99, 3, 4, 4, 3), kFailure)
        << "there is no such degree";
    EXPECT_EQ(areaOf(surface), area);
}

TEST_F(SurfaceEdits, KeepTheShape) {
    const double apart[] = {0.5, 0.25};
    const struct {
        const char* name;
        std::function<VoStatusCode()> edit;
        bool turnsU = false;
    } cases[] = {
        {"a knot", [&] { return surface.insert(1.3, VoSurface::kU); }},
        {"a knot again", [&] { return surface.insert(2, VoSurface::kU); }},
        {"a knot round the tube", [&] { return surface.insert(4.5, VoSurface::kV); }},
        {"clamping", [&] { return surface.periodicToNonPeriodic(); }},
        {"spreading both ends", [&] { return surface.unpileEndKnots(1 + 4); }},
        {"spreading one end", [&] { return surface.unpileEndKnots(4, apart); }},
        {"turning round", [&] { return surface.reverseDirection(true, false); }, true},
    };
    const Point before = at(surface, 0.4, 3.3), other = at(surface, 2.9, 7.7);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        std::vector<double> knots(surface.realuNumberOfKnots()), now(knots);
        surface.realuKnotVector(knots.data());
        edit([&] { EXPECT_EQ(c.edit(), kSuccess); });
        expectSame(at(surface, c.turnsU ? 3 - 0.4 : 0.4, 3.3), before);
        expectSame(at(surface, c.turnsU ? 3 - 2.9 : 2.9, 7.7), other);
        undo();
        ASSERT_EQ(surface.realuNumberOfKnots(), int(knots.size()));
        surface.realuKnotVector(now.data());
        EXPECT_EQ(now, knots);
        EXPECT_EQ(surface.vForm(), kPeriodic);
    }
    EXPECT_EQ(surface.unpileEndKnots(2), kInvalidArgument) << "v is periodic";
    EXPECT_EQ(surface.insert(3.1, VoSurface::kU), kInvalidArgument);
}

TEST_F(SurfaceEdits, TakeTrimsAlong) {
    trimToHalf();
    const double area = areaOf(surface);
    ASSERT_EQ(surface.reverseDirection(true, false), kSuccess);
    EXPECT_NEAR(areaOf(surface), area, 1e-6);
    EXPECT_TRUE(surface.isPointActive(2.5, 4));
    EXPECT_FALSE(surface.isPointActive(0.5, 4));
    edit([&] { ASSERT_EQ(surface.reverseDirection(true, true), kSuccess); });
    EXPECT_NEAR(areaOf(surface), area, 1e-6);
    EXPECT_TRUE(surface.isPointActive(0.5, 4));
    undo();
    EXPECT_FALSE(surface.isPointActive(0.5, 4));
    redo();

    for (const bool keeps : {true, false}) {
        VoSurfaceNode* made = nullptr;
        ASSERT_EQ(surface.uniformRebuild(made, 12, 24, true, true, keeps), kSuccess);
        const std::unique_ptr<VoSurfaceNode> owner(made);
        const std::unique_ptr<VoSurface> rebuilt(made->surface());
        EXPECT_EQ(rebuilt->uNumberOfSpans(), 12);
        EXPECT_TRUE(rebuilt->trimmed());
        EXPECT_NEAR(areaOf(*rebuilt), area, 1e-2 * area);
    }
    VoSurfaceNode* none = nullptr;
    EXPECT_EQ(surface.uniformRebuild(none, 12, 24, false, false, true), kInvalidArgument);
    EXPECT_EQ(none, nullptr);
}

TEST_F(SurfaceEdits, PointsAndKnotsAreSetTogether) {
    const int count = surface.uNumberOfCVs() * surface.vNumberOfCVs();
    std::vector<std::array<double, 4>> CVs(count);
    std::vector<int> u(count), v(count);
    const auto rows = reinterpret_cast<double(*)[4]>(CVs.data());
    surface.CVsUnaffectedPosition(rows, u.data(), v.data());
    const Point before = at(surface, 1.2, 7.9);
    for (auto& cv : CVs) cv[2] += 5;
    edit([&] { EXPECT_EQ(surface.setCVsUnaffectedPosition(rows), kSuccess); });
    expectSame(at(surface, 1.2, 7.9), {before[0], before[1], before[2] + 5});
    undo();
    expectSame(at(surface, 1.2, 7.9), before);

    const double wider[] = {0, 2, 4, 6}, empty[] = {0, 0, 4, 6}, falling[] = {0, 3, 2, 6};
    EXPECT_EQ(surface.setuKnotVector(wider), kSuccess);
    expectSame(at(surface, 2.4, 7.9), before);
    EXPECT_EQ(surface.setuKnotVector(empty), kInvalidArgument);
    EXPECT_EQ(surface.setuKnotVector(falling), kInvalidArgument);

    std::vector<double> all(surface.realuNumberOfKnots()), backwards;
    surface.realuKnotVector(all.data());
    backwards.assign(all.rbegin(), all.rend());
    EXPECT_EQ(surface.setRealuKnotVector(backwards.data()), kSuccess);
    double point[3], area;
    surface.eval(1, 1, false, point, nullptr, nullptr, nullptr);
    surface.area(area, true, 1);
    EXPECT_EQ(surface.untrimmedToTrimmedSurface(), nullptr) << "it has no edges";
    EXPECT_EQ(surface.setRealuKnotVector(all.data()), kSuccess);
    expectSame(at(surface, 2.4, 7.9), before);
    trimToHalf();
    EXPECT_EQ(surface.setuKnotVector(wider), kFailure) << "the trims would lie elsewhere";
    EXPECT_EQ(surface.setRealuKnotVector(all.data()), kFailure);
}

}  // namespace
