/*
 * Lays a fillet between two sides so that it also touches a third, the bridge, and checks the
 * result on small made-up sheets. Each test builds its sheets, gets the fillet through one helper
 * that first settles which sides must be turned, and then looks at the outcome. Where a fillet is
 * expected, its edges at u = 0 and u = 1 are sampled against the first and the second side for
 * distance and tangency. The last test expects no surface at all.
 */
#include "shapes/fillets/bridge.h"

#include <gtest/gtest.h>

#include <cmath>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/fillets/ball_room.h"
#include "shapes/joints/joints.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;
using Surface = ZqOwned<zq_surface>;

/// From a corner along two ways, bulging to its left by so much in the middle of the first one.
Surface sheet(const Point& corner, const Vector& u, const Vector& v, double bulge = 0) {
    Surface s(zq_bld_srf_Bez(3, 3, 3, 0));
    // The order of the two ways decides where a bulge goes: x then z gives -y, x then y gives +z.
    // Normalizing makes the bulge a length, whatever the size of the sheet.
    Vector up = cross(u, v);
    up.normalize();
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j) {
            // Evenly spaced control points keep a sheet without bulge flat. Only the two middle
            // rows along u are moved, so the edges at its ends stay put and the middle moves by
            // 3/4 of the bulge: 2.25 for 3.
            const Point at = corner + u * (i / 3.) + v * (j / 3.) + up * (i % 3 ? bulge : 0);
            std::copy_n(at.data(), 3, s->cv(i, j));
        }
    return s;
}

using Surfaces = std::vector<const zq_surface*>;

FaceSide sideOf(const Surfaces& surfaces, bool isTurned) {
    std::vector<SideFace> faces;
    for (const zq_surface* surface : surfaces) faces.push_back({.surface = surface, .isTurned = isTurned});
    return FaceSide(faces);
}

TouchingFillet filletOn(const Surfaces& first, const Surfaces& second, const Surfaces& bridge) {
    // The sides are built twice: first as drawn, to ask which of them must be turned, then with
    // those answers. Tests can thus draw their sheets with normals facing either way.
    const FaceSide drawn[] = {sideOf(first, false), sideOf(second, false), sideOf(bridge, false)};
    const auto isTurned = MS_turned_to_ball({&drawn[0], &drawn[1], &drawn[2]});
    return MS_bridge_fillet(sideOf(first, isTurned[0]), sideOf(second, isTurned[1]),
                            sideOf(bridge, isTurned[2]), {});
}

/// How far a line of constant u is off a side, and by which angle, in degrees.
void expectOn(const zq_surface& fillet, double u, const std::vector<const zq_surface*>& side) {
    for (int k = 0; k <= 200; ++k) {
        double P[3], N[3], least = HUGE_VAL, turn = 0;
        zq_eval2_0normal(u, std::lerp(fillet.v.start(), fillet.v.end(), k / 200.), &fillet, P, N);
        for (const zq_surface* face : side) {
            double uv[2], Q[3], M[3];
            zq_cls_pt_srf(face, P, uv);
            zq_eval2_0normal(uv[0], uv[1], face, Q, M);
            // Only the nearest face counts, so a side of several pieces passes if each point lies
            // on one of them. For unit normals the cross product's length is the sine of the
            // angle, near enough to the angle itself when this small; opposite normals count as
            // tangent too.
            if (const double away = distance(Point(P), Point(Q)); away < least)
                least = away, turn = cross(Vector(N), Vector(M)).length();
        }
        // An ASSERT leaves only this helper; the calling test goes on.
        ASSERT_LT(least, 2e-3) << k;
        ASSERT_LT(qxLinear::toDegrees(turn), 0.02) << k;
    }
}

TEST(BridgeFillet, IsAHalfTubeOnARib) {
    // 20 wide at its start, 30 at its end, and open below
    const Surface a = sheet({0, 0, -50}, {100, 0, 0}, {0, 0, 50}),
                  b = sheet({0, 20, -50}, {100, 10, 0}, {0, 0, 50}),
                  top = sheet({0, 0, 0}, {100, 0, 0}, {0, 30, 0});
    const TouchingFillet fillet = filletOn({a.get()}, {b.get()}, {top.get()});
    ASSERT_TRUE(fillet.surface);
    // A ball between the walls has about half their distance as its radius: 20 / 2 at the start,
    // 30 / 2 at the end.
    EXPECT_NEAR(fillet.radii[0], 10, 0.6);
    EXPECT_NEAR(fillet.radii[1], 15, 0.6);
    expectOn(*fillet.surface, 0, {a.get()});
    expectOn(*fillet.surface, 1, {b.get()});
    ASSERT_TRUE(fillet.bridge);
    for (const int i : {0, 1}) EXPECT_EQ(fillet.contacts[i].size(), 1u);
    // The bridge curve must lie both on the top, which is the plane z = 0, and on the fillet.
    for (int k = 0; k <= 50; ++k) {
        double P[3];
        zq_eval_bs_0(std::lerp(fillet.bridge->start(), fillet.bridge->end(), k / 50.), fillet.bridge.get(),
                     P);
        EXPECT_NEAR(P[2], 0, 2e-3);
        double uv[2], Q[3];
        zq_cls_pt_srf(fillet.surface.get(), P, uv);
        zq_eval_srf_0(uv[0], uv[1], fillet.surface.get(), Q);
        EXPECT_LT(distance(Point(P), Point(Q)), 2e-3);
    }
}

TEST(BridgeFillet, GoesOnOverSeveralFaces) {
    // A groove with a bent wall, and another one of two pieces
    const Surface a = sheet({0, 0, 0}, {100, 0, 0}, {0, 0, 50}, -3),
                  b = sheet({0, 30, 0}, {40, 0, 0}, {0, -6, 50}),
                  c = sheet({40, 30, 0}, {60, 0, 0}, {0, -6, 50}),
                  floor = sheet({0, -5, 0}, {100, 0, 0}, {0, 40, 0}, 1);
    // The second wall's pieces lie in one plane and meet at x = 40, so the fillet has to cross
    // that seam.
    const TouchingFillet fillet = filletOn({a.get()}, {b.get(), c.get()}, {floor.get()});
    ASSERT_TRUE(fillet.surface);
    EXPECT_EQ(fillet.contacts[1].size(), 2u);
    expectOn(*fillet.surface, 0, {a.get()});
    expectOn(*fillet.surface, 1, {b.get(), c.get()});
    double P[4], Q[4];
    // Both points are on the edge along the bent wall, so their distance in x tells whether the
    // fillet runs the groove's whole length of 100.
    zq_eval_srf_0(0, fillet.surface->v.start(), fillet.surface.get(), P);
    zq_eval_srf_0(0, fillet.surface->v.end(), fillet.surface.get(), Q);
    EXPECT_NEAR(std::abs(P[0] - Q[0]), 100, 3);  // the bent wall ends at a slant
}

// A ball touching both walls has radius 15. Resting on the floor at z = -100, its centre would be
// at -85, far below the walls, which begin at z = 0.
TEST(BridgeFillet, NeedsABallThatTouchesAll) {
    const Surface a = sheet({0, 0, 0}, {100, 0, 0}, {0, 0, 50}),
                  b = sheet({0, 30, 0}, {100, 0, 0}, {0, 0, 50}),
                  floor = sheet({0, 0, -100}, {100, 0, 0}, {0, 30, 0});
    EXPECT_FALSE(filletOn({a.get()}, {b.get()}, {floor.get()}).surface);
}

}  // namespace
