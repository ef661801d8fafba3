#include "shapes/patchworks/enclosing_sheets.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/faces/faces.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_measure.h"
#include "shapes/regions/uv_regions.h"

namespace {

/// Upright, from one place to another, with what it encloses to its left: unless it is turned it shows its back there.
struct Wall {
    std::array<double, 2> from, to;
};

const struct Case {
    const char* name;
    std::vector<Wall> walls;
    bool isOpen = false;  ///< they enclose nothing, and go by the first one
    bool isRing = false;  ///< edge to edge
} kCases[] = {
    {"with an inner corner",
     {{{0, 0}, {4, 0}},
      {{4, 0}, {4, 2}},
      {{4, 2}, {2, 2}},
      {{2, 2}, {2, 4}},
      {{2, 4}, {0, 4}},
      {{0, 4}, {0, 0}}},
     false,
     true},
    {"that reach beyond each other",
     {{{-3, 0}, {7, 0}}, {{4, -3}, {4, 7}}, {{7, 4}, {-3, 4}}, {{0, 7}, {0, -3}}}},
    {"of two slots beside each other",
     {{{0, 9}, {0, 0}}, {{1, 0}, {1, 9}}, {{3, 9}, {3, 0}}, {{4, 0}, {4, 9}}}},
    {"round a corner", {{{0, 5}, {0, 0}}, {{0, 0}, {5, 0}}}, true},
    {"in a zigzag", {{{0, 9}, {0, 5}}, {{0, 5}, {3, 5}}, {{3, 5}, {3, 0}}}, true},
};

TEST(EnclosingSheets, HaveOneInsideWhicheverWayTheyWereDrawn) {
    for (const auto& [name, walls, isOpen, isRing] : kCases)
        for (unsigned turned = 0; turned < 1u << walls.size(); ++turned) {
            SCOPED_TRACE(testing::Message() << "walls " << name << ", turned " << turned);
            const auto isTurned = [=](size_t i) { return (turned >> i & 1) != 0; };
            std::vector<ZqOwnedFaces> owned;
            std::vector<const zq_face*> faces;
            for (size_t i = 0; i < walls.size(); ++i) {
                const auto& [from, to] = isTurned(i) ? Wall{walls[i].to, walls[i].from} : walls[i];
                const double foot[] = {from[0], from[1], 0}, end[] = {to[0], to[1], 0},
                             top[] = {from[0], from[1], 3};
                const ZqOwned<zq_surface> wall(zq_srf_pln(foot, end, top));
                faces.push_back(owned.emplace_back(zq_face_srf(wall.get())).get());
            }
            std::vector<std::optional<bool>> known(walls.size());
            const std::vector<bool> found = MS_sheets_facing_inwards(faces, known, 1e-3);
            for (size_t i = 0; i < walls.size(); ++i)
                EXPECT_EQ(found[i], isTurned(i) != (isOpen && isTurned(0))) << i;
            const std::vector<size_t> rings = MS_sheets_in_rings(faces, 1e-3);
            for (size_t i = 0; i < walls.size(); ++i) EXPECT_EQ(rings[i], isRing ? 0 : i) << i;
            if (!isOpen) continue;
            known[1] = !isTurned(1);
            EXPECT_EQ(MS_sheets_facing_inwards(faces, known, 1e-3)[0], !isTurned(0)) << "by the second one";
        }
}

/// Trims have left no more than a corner of what was drawn, as of the lid of a box that a tool has cut into pieces.
TEST(EnclosingSheets, HaveOneInsideWhereLittleIsLeftOfEach) {
    constexpr double kDrawn = 50;  // times as long as what is left
    constexpr Wall kWalls[] = {{{0, 0}, {4, 0}}, {{4, 0}, {4, 4}}, {{4, 4}, {0, 0}}};
    for (unsigned turned = 0; turned < 8; ++turned) {
        std::vector<UvRegion> left;
        std::vector<const zq_face*> faces;
        for (size_t i = 0; i < 3; ++i) {
            const auto& [from, to] = turned >> i & 1 ? Wall{kWalls[i].to, kWalls[i].from} : kWalls[i];
            const double end[] = {to[0], to[1], 0}, top[] = {to[0], to[1], 3},
                         foot[] = {std::lerp(to[0], from[0], kDrawn), std::lerp(to[1], from[1], kDrawn), 0};
            const ZqOwned<zq_surface> wall(zq_srf_pln(end, foot, top));
            const double u = std::lerp(wall->u.start(), wall->u.end(), 1 / kDrawn),
                         low[] = {u, wall->v.start()}, high[] = {u, wall->v.end()};
            const ZqOwned<zq_spline> line(zq_bs_line_2pt(low, high, 2));
            const zq_spline* const lines[] = {line.get()};
            const ZqOwnedFaces whole(zq_face_srf(wall.get()));
            std::vector<UvRegion> parts = MO_uv_regions(whole.get(), lines, 1e-3);
            ASSERT_EQ(parts.size(), 2);
            const auto areaOf = [](const UvRegion& part) { return zq_mp_area_fac(part.get(), 1e-3); };
            left.push_back(std::move(*std::ranges::min_element(parts, {}, areaOf)));
            faces.push_back(left.back().get());
        }
        const std::vector<bool> found =
            MS_sheets_facing_inwards(faces, std::vector<std::optional<bool>>(3), 1e-3);
        for (size_t i = 0; i < 3; ++i) EXPECT_EQ(found[i], (turned >> i & 1) == 0) << i << " of " << turned;
    }
}

}  // namespace
