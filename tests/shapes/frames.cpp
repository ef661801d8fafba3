// Mouldings between two rails that go round a frame.
#include <gtest/gtest.h>

#include <utility>

#include "drawn_curves.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "shapes/offsets/offset_surface.h"
#include "shapes/sweeps/sweep.h"

using qxLinear::Point;
using Spline = ZqOwned<zq_spline>;

namespace {

Spline square(double half, double radius, double z) {
    return Spline(radius > 0 ? shapes_test::roundSquare(half, radius, z)
                             : shapes_test::polyline({{0, -half, z},
                                                      {half, -half, z},
                                                      {half, half, z},
                                                      {-half, half, z},
                                                      {-half, -half, z},
                                                      {0, -half, z}}));
}

}  // namespace

/// Whatever radii it has, wherever its profile was drawn on a side, and whichever rail was picked first: its crest goes round at one height,
/// and only sharp corners crease it.
TEST(Frames, KeepTheirMouldingAllRound) {
    constexpr double kHalf = 50, kWide = 15, kCrest = 4, kSeen = 0.005;
    const struct {
        double inner, outer;
        size_t corners;
    } cases[] = {{5, 5, 0}, {20, 5, 0}, {5, 20, 0}, {5, 0, 4}, {0, 0, 4}};
    for (const auto& [inner, outer, corners] : cases)
        for (const double rise : {0., 10.})
            for (const double place : {0., kHalf - inner})
                for (const bool isSwapped : {false, true}) {
                    SCOPED_TRACE(testing::Message()
                                 << "radii " << inner << " and " << outer << ", rises by " << rise
                                 << ", drawn at " << place << (isSwapped ? ", swapped" : ""));
                    const Spline rails[] = {square(kHalf, inner, 0), square(kHalf + kWide, outer, rise)},
                                 profile(shapes_test::arc({place, -kHalf, 0},
                                                          {place, -kHalf - kWide / 2, rise / 2 + kCrest},
                                                          {place, -kHalf - kWide, rise}));
                    SweepCurves curves{.profiles = {{profile.get()}},
                                       .rails = {rails[0].get(), rails[1].get()}};
                    if (isSwapped) std::swap(curves.rails[0], curves.rails[1]);
                    const Swept made = MO_sweep(curves, {.mode = SweepMode::Lengths});
                    ASSERT_TRUE(made.surface);
                    EXPECT_EQ(made.message.number, 0U);
                    EXPECT_EQ(MS_creases(*made.surface, false, kSeen).size(), corners);
                    const nurbs::SurfaceSearch search(made.surface.get());
                    nurbs::SurfacePoint nearest;
                    for (const double share : {0.2, 0.5, 0.8}) {
                        const Point drawn =
                            nurbs::pointAt(*profile, std::lerp(profile->start(), profile->end(), share));
                        EXPECT_TRUE(search.closest(drawn.data(), nearest, 2e-3)) << share;
                    }
                    const double height = nurbs::pointAt(*made.surface, 0., 0.5).z();
                    for (int i = 0; i <= 80; ++i)
                        EXPECT_NEAR(nurbs::pointAt(*made.surface, i / 80., 0.5).z(), height, 2e-3) << i;
                }
}
