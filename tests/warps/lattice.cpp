/*
 * Checks a warp driven by a grid of displacements: a uniform affine change is reproduced inside
 * the box, moves fade out beyond it, and malformed grids are refused. The tests alter a fresh copy
 * of one turned box and push single points through the resulting warp.
 */
#include "warps/lattice.h"

#include <gtest/gtest.h>

using qxLinear::Point, qxLinear::Vector, qxWarp::Lattice;

namespace {

Lattice box() {
    Lattice lattice;
    // Lattice x runs along world y and lattice y along negative world x, so mixed-up axes show;
    // the box spans x -200 to 100.
    lattice.place.setFrame(Point(100, 0, 0), Vector(0, 400, 0), Vector(-300, 0, 0), Vector(0, 0, 200));
    lattice.counts = {6, 5, 2};
    lattice.moves.resize(6 * 5 * 2);
    return lattice;
}

const qxLinear::Range3d kInside(Point(0, 0, 0), Point(1, 1, 1));

Point moved(const nurbs::Warp& warp, Point point) {
    EXPECT_TRUE(warp({&point, 1}));
    return point;
}

}  // namespace

TEST(Lattice, MovedAsAWholeItTakesAllAlongAlike) {
    Lattice lattice = box();
    qxLinear::AffineMatrix change;
    change.translate(Vector(5, 6, 7)), change.rotateZ(0.3), change.scale(1, 2, 1.5);
    for (int z = 0; z < 2; ++z)
        for (int y = 0; y < 5; ++y)
            for (int x = 0; x < 6; ++x) {
                const Point rest = lattice.rest(x, y, z);
                // Moves are offsets from rest, x running fastest: (2, 3, 1) lands at (5 + 3) * 6 +
                // 2 = 50.
                lattice.moves[(z * 5 + y) * 6 + x] = rest * change - rest;
            }
    const nurbs::Warp warp = latticeWarp(lattice, kInside);
    for (const Point& p : {Point(100, 0, 0), Point(-200, 400, 200), Point(-37, 123, 45)})
        EXPECT_LT(distance(moved(warp, p), p * change), 1e-9);
    // Lattice y is (100 - 200) / -300 negated, about -0.33, outside the box, so the point must
    // stay exactly put.
    EXPECT_EQ(moved(warp, Point(200, 0, 0)), Point(200, 0, 0));
}

TEST(Lattice, MovesFadeOutWhereATargetReachesBeyond) {
    Lattice lattice = box();
    for (Vector& move : lattice.moves) move.set(0, 0, 50);
    // Up to y = 2000, beyond the side at 400, which is where x ends in the box.
    const nurbs::Warp warp = latticeWarp(lattice, {Point(0, 0, 0), Point(5, 1, 1)});
    EXPECT_NEAR(moved(warp, Point(0, 0, 0)).z(), 50, 1e-9);
    EXPECT_EQ(moved(warp, Point(0, 1500, 0)).z(), 0);
    double before = 50, slope = 0;
    for (int i = 0; i <= 2000; ++i) {
        const double up = moved(warp, Point(0, i, 0)).z(), next = up - before;
        EXPECT_LE(next, 1e-9) << i;
        // Bounds the change of slope, so the fade has no kink: a straight drop of 50 over 400
        // would jump by 0.125.
        EXPECT_LT(std::abs(next - slope), 0.01) << i;
        before = up, slope = next;
    }
}

TEST(Lattice, SaysWhatIsNone) {
    Lattice lattice = box();
    Point p;
    // Leaves 59 moves for 60 grid points.
    lattice.moves.pop_back();
    EXPECT_FALSE(latticeWarp(lattice, kInside)({&p, 1}));
    lattice = box();
    lattice.place = qxLinear::AffineMatrix(0.);
    EXPECT_FALSE(lattice.isValid());
    lattice = box();
    lattice.moves[3][0] = NAN;
    EXPECT_FALSE(lattice.isValid());
}
