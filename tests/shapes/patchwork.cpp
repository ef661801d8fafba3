/*
 * Checks how faces laid side by side are judged: which of them are turned, and whether they part
 * by an angle or a gap. Two tests cut a bowl into square tiles, some with u and v exchanged and
 * the last row tilted or pushed away if wanted. check() hands the faces as plain pointers to
 * MS_patchwork with fixed limits, and the results are compared with how the tiles were made. The
 * last test trims two halves from one plane instead.
 */
#include "shapes/patchworks/patchwork.h"

#include <gtest/gtest.h>

#include <cmath>

#include "../nurbs/face_fixtures.h"
#include "nurbs/build.h"
#include "nurbs/faces/faces.h"

namespace {

/// Tiles of a bowl, every third one turned round, the last row tilted by an angle.
std::vector<ZqOwnedFaces> tiles(int count, double fold = 0, double shift = 0) {
    std::vector<ZqOwnedFaces> faces;
    for (int i = 0; i < count; ++i)
        for (int j = 0; j < count; ++j) {
            ZqOwned<zq_surface> s(zq_bld_srf(3, 2, 2, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
            for (int k = 0; k < 2; ++k)
                s->u.knots[k] = s->v.knots[k] = 0, s->u.knots[2 + k] = s->v.knots[2 + k] = 1;
            const bool isTurned = (i * count + j) % 3 == 1;
            for (int a = 0; a < 3; ++a)
                for (int b = 0; b < 3; ++b) {
                    // Control points of a paraboloid: halfway in x or y the height is the product of both ends.
                    const double x0 = i, x1 = i + 1, y0 = j, y1 = j + 1;
                    const double x = i + a / 2., y = j + b / 2.;
                    // Over a tile from 1 to 2 the values 1, 2 and 4 stand for x * x: halfway they
                    // give 0.25 + 1 + 1 = 2.25, which is 1.5 squared. All tiles thus lie on one
                    // smooth bowl.
                    const double xx = a == 1 ? x0 * x1 : x * x, yy = b == 1 ? y0 * y1 : y * y;
                    // Exchanging u and v turns the normal round while the shape stays.
                    double* cv = isTurned ? s->cv(b, a) : s->cv(a, b);
                    cv[0] = x + (i == count - 1 ? shift : 0), cv[1] = y;
                    // The tilt is 0 at the last row's inner edge and grows evenly to `fold` at its
                    // outer one, so the tiles still meet, but at an angle.
                    cv[2] = xx / 50 + yy / 80 + std::max(0., x - count + 1) * fold;
                }
            faces.emplace_back(zq_face_srf(s.get()));
        }
    return faces;
}

Patchwork check(const std::vector<ZqOwnedFaces>& tiles, bool isFlipped = false) {
    std::vector<const zq_face*> faces;
    for (const auto& face : tiles) faces.push_back(face.get());
    return MS_patchwork(faces, isFlipped, 1e-3, 1e-3);
}

TEST(Patchworks, KnowWhichFacesAreTurned) {
    for (const bool isFlipped : {false, true}) {
        const Patchwork patchwork = check(tiles(6), isFlipped);
        EXPECT_TRUE(patchwork.isSmooth()) << patchwork.message();
        for (int i = 0; i < 36; ++i)
            EXPECT_EQ(patchwork.faces[i], (i % 3 == 1) != isFlipped ? PatchSense::Turned : PatchSense::Along)
                << i;
    }
}

TEST(Patchworks, TellWhereTheyPart) {
    const Patchwork folded = check(tiles(4, 0.01));
    EXPECT_TRUE(folded.hasBreaks && !folded.hasGaps);
    // At y = 0 the slope goes from 0.12 to 0.13, which is 0.00985 as an angle; the limit allows
    // for that.
    EXPECT_NEAR(folded.angle, 0.01, 2e-4);
    const Patchwork apart = check(tiles(4, 0, 0.5));
    EXPECT_TRUE(apart.hasGaps && !apart.hasBreaks);
    EXPECT_EQ(apart.faces.back(), PatchSense::Apart);
    EXPECT_STREQ(MS_patchwork({}, false, 1, 1).message(), "Empty multi-surface is not allowed.");
}

/// Both trims end in a crumb at the corner, and these run the same way.
TEST(Patchworks, DontGoByCrumbsOfEdges) {
    const auto plane = face_tests::makePlane();
    constexpr double kCrumb = 2e-4;
    // The long edges at x = 5 run up in one outline and down in the other, as they do between
    // faces of one sense. Both crumbs run down, so a face would seem turned if they counted.
    const std::vector<std::array<double, 2>> outlines[] = {
        {{1, 1}, {5, 1}, {5, 5 + kCrumb}, {5 - kCrumb, 5}, {1, 5}},
        {{5, 1}, {9, 1}, {9, 5 + kCrumb}, {5, 5 + kCrumb}, {5, 5}}};
    std::vector<ZqOwnedFaces> halves;
    for (const auto& outline : outlines)
        halves.emplace_back(face_tests::makeRegion(plane.get(), outline).release());
    EXPECT_TRUE(check(halves).isSmooth());
}

}  // namespace
