// Faces from outlines in a plane: which loop is a hole in which.
#include "shapes/regions/planar_face.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numbers>

#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_measure.h"

namespace {

constexpr double kPi = std::numbers::pi;

struct Disc {
    double x, radius;
};

/// The areas of the faces, the smallest first.
std::vector<double> areasWithin(std::vector<Disc> outlines) {
    std::vector<ZqOwned<zq_spline>> owned;
    std::vector<const zq_spline*> curves;
    for (const Disc& disc : outlines) {
        const double centre[] = {disc.x, 3, disc.x}, normal[] = {1, 0, -1};  // all on one slope
        curves.push_back(owned.emplace_back(zq_bs_cir_CrN(centre, disc.radius, normal)).get());
    }
    const ZqOwnedFaces faces = MO_new_planar_faces(curves);
    std::vector<double> areas;
    zq_for_ring(faces.get(), [&](const zq_face* face) {
        EXPECT_EQ(face->surface, faces->surface);
        areas.push_back(zq_mp_area_fac(face, 1e-9) / kPi);
    });
    std::ranges::sort(areas);
    return areas;
}

TEST(PlanarFaces, LieBetweenAnOutlineAndTheHolesDirectlyInIt) {
    const struct {
        std::vector<Disc> outlines;
        std::vector<double> areas;
    } cases[] = {
        {{{0, 1}}, {1}},
        {{{0, 1}, {0, 5}}, {24}},
        {{{0, 5}, {-2, 1}, {2, 1}}, {23}},
        {{{0, 1}, {0, 5}, {0, 3}}, {1, 16}},  // an island
        {{{0, 1}, {9, 2}}, {1, 4}},           // side by side
        {{{0, 5}, {2 * std::numbers::sqrt2, 1}, {-2 * std::numbers::sqrt2, 1}, {20, 1}},
         {1, 23}},  // that touch it
        {{{0, 2}, {20, 1}, {0, 6}, {20, 5}, {0, 1}, {0, 5}}, {3, 11, 24}},
    };
    for (const auto& c : cases) {
        std::vector<Disc> outlines = c.outlines;
        for (int turn = 0; turn < 3; ++turn) {
            const std::vector<double> areas = areasWithin(outlines);
            ASSERT_EQ(areas.size(), c.areas.size());
            for (size_t i = 0; i < areas.size(); ++i) EXPECT_NEAR(areas[i], c.areas[i], 1e-6);
            std::ranges::rotate(outlines, outlines.begin() + 1);
        }
    }
}

}  // namespace
