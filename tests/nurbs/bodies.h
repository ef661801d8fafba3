// Closed shells of trimmed faces.
#pragma once
#include <gtest/gtest.h>

#include "face_fixtures.h"
#include "nurbs/transform.h"

namespace face_tests {

/// A wall between the same side of two sheets, seen from outside. Sides run counter-clockwise.
inline zq_face* makeWall(const zq_surface& top, const zq_surface& bottom, int side) {
    const int n = top.u.cvCount();
    const Surface wall(zq_bld_srf(3, 3, 1, top.u.spans, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    wall->u.knots = top.u.knots, wall->v.knots = {0, 1};
    for (int i = 0; i < n; ++i) {
        const int along[4][2] = {{i, 0}, {n - 1, i}, {n - 1 - i, n - 1}, {0, n - 1 - i}};
        std::copy_n(bottom.cv(along[side][0], along[side][1]), 3, wall->cv(i, 0));
        std::copy_n(top.cv(along[side][0], along[side][1]), 3, wall->cv(i, 1));
    }
    return zq_face_srf(wall.get());
}

/// The inside of a hole: a tube whose normals point to its axis.
inline zq_face* makeTube(double x, double y, double r, double bottom, double top) {
    const Surface tube = revolve({{{r, top, 1}, {r, 0.5 * (bottom + top), 1}, {r, bottom, 1}}, ZQ_FORM_OPEN});
    const double move[3] = {x, y, 0};
    zq_translate(tube.get(), move);
    return zq_face_srf(tube.get());
}

/// Two sheets one above the other, with the same round holes, and everything that closes the space between them.
inline Shell makeSlab(const zq_surface& top, const zq_surface& bottom, double thickness,
                      const std::vector<std::array<double, 3>>& holes) {
    const double side = top.u.end(), size = top.cv(top.u.cvCount() - 1, 0)[0];
    Shell shell;
    const auto join = [&](zq_face* face) {
        if (!shell)
            shell.reset(zq_sh_face(face));
        else
            EXPECT_GT(zq_sh_join_face_e(shell.get(), face, 1e-6), 0);
    };
    const auto sheet = [&](const zq_surface& surface) {
        std::vector<zq_curve*> loops{makeLoop({{0, 0}, {side, 0}, {side, side}, {0, side}})};
        for (const auto& h : holes)
            loops.push_back(makeCircle(h[0] * side / size, h[1] * side / size, h[2] * side / size));
        return makeFace(&surface, loops).release();
    };
    join(sheet(top));
    for (int i = 0; i < 4; ++i) join(makeWall(top, bottom, i));
    for (const auto& h : holes) join(makeTube(h[0], h[1], h[2], -thickness, 0));
    join(sheet(bottom));
    return shell;
}

}  // namespace face_tests
