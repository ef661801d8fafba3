#include <cmath>
#include <memory>

#include "nurbs/build.h"
#include "surfaces.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoUniverse.h"
#include "vorel/VoZQFace.h"

namespace {

class Trimming : public surface_tests::Surfaces {
 protected:
    Trimming() {
        VoUniverse::initialize();
        const double normal[] = {0, 0, 1}, low[] = {0, 0, 0}, high[] = {4, 3, 0};
        surface.reset(VoSurfaceExt::createPlane(low, normal, low, high));
        node.create(surface.get());
    }

    /// A rectangle in the surface's parameters, given as shares of them.
    std::unique_ptr<VoCurveOnSurface> rectangle(double u0, double v0, double u1, double v1,
                                                bool closed = true) {
        double domain[4];
        zq_domain(VoFriend::getSurfacePtr(surface.get()), domain);
        const auto u = [&](double share) { return std::lerp(domain[0], domain[2], share); };
        const auto v = [&](double share) { return std::lerp(domain[1], domain[3], share); };
        const double points[][4] = {{u(u0), v(v0), 0, 1},
                                    {u(u1), v(v0), 0, 1},
                                    {u(u1), v(v1), 0, 1},
                                    {u(u0), v(v1), 0, 1},
                                    {u(u0), v(v0), 0, 1}};
        const double knots[] = {0, 1, 2, 3, 4};
        auto curve = std::make_unique<VoCurveOnSurface>();
        const int count = closed ? 5 : 4;
        EXPECT_EQ(curve->create(1, kOpen, count, knots, count, points), kSuccess);
        return curve;
    }

    double area() const {
        double area = 0;
        EXPECT_EQ(surface->area(area, false, 1e-6), kSuccess);
        return area;
    }

    std::unique_ptr<VoSurface> surface;
    VoSurfaceNode node;
};

TEST_F(Trimming, ClosedCurvesCutOpenings) {
    const auto outer = rectangle(0, 0, 1, 1), hole = rectangle(0.25, 0.25, 0.75, 0.75);
    const VoCurveOnSurface* curves[] = {hole.get(), outer.get()};
    ASSERT_EQ(VoSurfaceExt::trim3D(surface.get(), 2, curves, 1e-4), kSuccess);
    EXPECT_TRUE(surface->trimmed());
    EXPECT_NEAR(area(), 12 - 3, 1e-5);
    EXPECT_EQ(VoSurfaceExt::trim3D(nullptr, 2, curves, 1e-4), kInvalidWrapper);
    EXPECT_EQ(VoSurfaceExt::trim3D(surface.get(), 0, curves, 1e-4), kInvalidArgument);
}

TEST_F(Trimming, CurvesThatBoundNothingAreShown) {
    const auto open = rectangle(0, 0, 1, 1, false);
    const VoCurveOnSurface* curves[] = {open.get()};
    EXPECT_EQ(VoSurfaceExt::trim3D(surface.get(), 1, curves, 1e-4), kFailure);
    EXPECT_FALSE(surface->trimmed());
    const std::unique_ptr<VoDagNode> shown(VoUniverse::firstDagNode());
    ASSERT_NE(shown, nullptr);
    EXPECT_STREQ(shown->name(), "Trim_Curve");
}

}  // namespace
