/*
 * Rolls a ball between two flat sheets that meet at a right angle and checks where it touches
 * them. The sheets are wrapped as sides, searched for paths, and each stop's feet are compared
 * with the radius. Balls that are too large and sides that face away must give no path.
 */
#include "shapes/fillets/ball_contacts.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "nurbs/build.h"
#include "nurbs/surfaces/primitives.h"
#include "shapes/fillets/sections.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;
using Surface = ZqOwned<zq_surface>;

/// A flat sheet from a corner along two ways.
Surface sheet(const Point& corner, const Vector& u, const Vector& v, int spans = 1) {
    Surface s(zq_bld_srf(3, 1, 1, spans, spans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    for (int i = 0; i <= spans; ++i) s->u.knots[i] = s->v.knots[i] = i;
    for (int i = 0; i <= spans; ++i)
        for (int j = 0; j <= spans; ++j)
            for (int c = 0; c < 3; ++c)
                s->cv(i, j)[c] = corner[c] + u[c] * i / spans + v[c] * j / spans;
    return s;
}

// Measured in the paths' parameter; 0 if there are none.
double longest(const std::vector<BallPath>& paths) {
    double most = 0;
    for (const BallPath& path : paths) most = std::max(most, path.to() - path.from());
    return most;
}

TEST(BallContacts, AreFoundBetweenSheetsAlongTheAxes) {
    const Surface floor = sheet({0, 0, 0}, {100, 0, 0}, {0, 50, 0}), wall = sheet({0, 0, 0}, {0, 0, 40}, {100, 0, 0});
    // The wall's u x v is y.
    const SideFace a{floor.get()}, b{wall.get()};
    const FaceSide first({&a, 1}), second({&b, 1});
    const auto paths = MS_ball_paths({first, second, 10});
    ASSERT_EQ(paths.size(), 1u);
    EXPECT_NEAR(longest(paths), 100, 1e-5);
    // A ball of radius 10 has its centre at y = z = 10, so it touches the floor at y = 10 and the
    // wall at z = 10.
    for (const auto& stop : paths[0].stops) {
        EXPECT_NEAR(stop.contact.feet[0].at[1], 10, 1e-7);
        EXPECT_NEAR(stop.contact.feet[1].at[2], 10, 1e-7);
    }
    EXPECT_TRUE(MS_ball_paths({first, second, 60}).empty());  // larger than the floor
    EXPECT_EQ(MS_ball_paths_from({first, second, 10}, {50, 0, 0}).size(), 1u);
    const SideFace under{floor.get(), nullptr, true};
    EXPECT_TRUE(MS_ball_paths({FaceSide({&under, 1}), second, 10}).empty());
}

}  // namespace
