// Faces from outlines in a plane: which loop is a hole in which.
#include "shapes/regions/planar_face.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <numbers>
#include <vector>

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
std::vector<double> areasBetween(const std::vector<const zq_spline*>& curves) {
    const ZqOwnedFaces faces = MO_new_planar_faces(curves);
    std::vector<double> areas;
    zq_for_ring(faces.get(), [&](const zq_face* face) {
        EXPECT_EQ(face->surface, faces->surface);
        areas.push_back(zq_mp_area_fac(face, 1e-9));
    });
    std::ranges::sort(areas);
    return areas;
}

std::vector<double> areasWithin(const std::vector<Disc>& outlines) {
    std::vector<ZqOwned<zq_spline>> owned;
    std::vector<const zq_spline*> curves;
    for (const Disc& disc : outlines) {
        const double centre[] = {disc.x, 3, disc.x}, normal[] = {1, 0, -1};  // all on one slope
        curves.push_back(owned.emplace_back(zq_bs_cir_CrN(centre, disc.radius, normal)).get());
    }
    return areasBetween(curves);
}

using Polygon = std::vector<std::array<double, 2>>;

Polygon rectangle(double left, double low, double right, double high) {
    return {{left, low}, {right, low}, {right, high}, {left, high}};
}

std::vector<double> areasWithin(const std::vector<Polygon>& outlines) {
    std::vector<ZqOwned<zq_spline>> owned;
    std::vector<const zq_spline*> curves;
    for (const Polygon& outline : outlines) {
        const int corners = int(outline.size());
        zq_spline* const line = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, corners, 0, ZQ_FORM_OPEN, 1);
        for (int i = 0; i <= corners; ++i) std::copy_n(outline[i % corners].begin(), 2, line->cv(i));
        curves.push_back(owned.emplace_back(line).get());
    }
    return areasBetween(curves);
}

template <class Outline>
void expectAreas(std::vector<Outline> outlines, const std::vector<double>& expected, double unit = 1) {
    for (size_t turn = 0; turn < outlines.size(); ++turn) {
        const std::vector<double> areas = areasWithin(outlines);
        ASSERT_EQ(areas.size(), expected.size());
        for (size_t i = 0; i < areas.size(); ++i) EXPECT_NEAR(areas[i] / unit, expected[i], 1e-5);
        std::ranges::rotate(outlines, outlines.begin() + 1);
    }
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
    for (const auto& c : cases) expectAreas(c.outlines, c.areas, kPi);
}

/// They are dragged over each other and over the border.
TEST(PlanarFaces, LeaveOutHolesThatCross) {
    const Polygon plate = rectangle(0, 0, 100, 80);
    const struct {
        const char* what;
        std::vector<Polygon> outlines;
        std::vector<double> areas;
    } cases[] = {
        {"two cross", {plate, rectangle(10, 10, 20, 20), rectangle(15, 15, 25, 25)}, {7825}},
        {"a row of them",
         {plate, rectangle(10, 10, 20, 20), rectangle(18, 10, 28, 20), rectangle(26, 10, 36, 20)},
         {7740}},
        {"one on the other", {plate, rectangle(10, 10, 20, 20), rectangle(10, 10, 20, 20)}, {7900}},
        {"side by side", {plate, rectangle(10, 10, 20, 20), rectangle(20, 10, 30, 20)}, {7800}},
        {"over the border", {plate, rectangle(95, 10, 105, 20)}, {7950}},
        {"along the border", {plate, rectangle(90, 10, 100, 20)}, {7900}},
        {"a hair over the border", {plate, rectangle(90, 10, 100 + 1e-7, 20)}, {7900}},
        {"over a corner, and one more",
         {plate, rectangle(95, 75, 105, 85), rectangle(90, 70, 96, 76)},
         {7940}},
        {"beside the border", {plate, rectangle(100, 10, 110, 20)}, {100, 8000}},
        {"from border to border", {plate, rectangle(40, -5, 50, 85)}, {3200, 4000}},
        {"an island over the rim of its hole",
         {plate, rectangle(10, 10, 40, 40), rectangle(35, 20, 45, 30)},
         {7050}},
        {"an island beside two that cross",
         {plate, rectangle(10, 10, 40, 40), rectangle(35, 35, 45, 45), rectangle(12, 12, 22, 22)},
         {100, 7025}},
        {"nothing is left", {plate, plate}, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        expectAreas(c.outlines, c.areas);
    }
}

TEST(PlanarFaces, LieInBothLoopsOfAnOutlineThatCrossesItself) {
    expectAreas(std::vector<Polygon>{{{0, 0}, {10, 10}, {10, 0}, {0, 5}}}, {25 / 3., 100 / 3.});
}

}  // namespace
