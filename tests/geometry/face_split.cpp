#include "shapes/regions/face_split.h"

#include <gtest/gtest.h>

#include <functional>
#include <numbers>

#include "../nurbs/face_fixtures.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/faces/region.h"
#include "nurbs/surfaces/surface_measure.h"

namespace {

using std::numbers::pi;

double areaOf(const zq_face* face) {
    int error = 0;
    const double area = zq_mp_area_fac(face, 1e-5, &error, face->surface);
    EXPECT_EQ(error, 0);
    return area;
}
std::vector<double> areasOf(const Face& faces) {
    std::vector<double> areas;
    zq_for_ring(faces.get(), [&](const zq_face* face) { areas.push_back(areaOf(face)); });
    return areas;
}
int joinedEdges(const Face& faces) {
    int joined = 0;
    zq_for_ring(faces.get(), [&](const zq_face* face) {
        zq_for_ring(face->outer, [&](const zq_boundary* boundary) {
            zq_for_ring(boundary->first, [&](const zq_tedge* edge) { joined += edge->twin != nullptr; });
        });
    });
    return joined;
}

/// 10 by 10 in space and in its parameters.
Surface makePlate() {
    Surface plate = makePlane(6);
    zq_surface* surface = plate.get();
    for (auto* d : {&surface->u, &surface->v})
        for (double& knot : d->knots) knot *= 10 / 3.0;
    return plate;
}

struct Case {
    const char* name;
    std::function<std::vector<zq_curve*>()> loops;
    int direction;
    double t;
    int cuts;
    std::vector<double> areas;
};

TEST(FaceSplit, EveryPartKeepsWhatIsItsOwn) {
    const auto square = [] { return makeLoop({{1, 1}, {9, 1}, {9, 9}, {1, 9}}); };
    const auto comb = [] {
        return makeLoop({{1, 1}, {9, 1}, {9, 9}, {7, 9}, {7, 3}, {5, 3}, {5, 8}, {3, 8}, {3, 3}, {1, 3}});
    };
    const Case cases[] = {
        {"past it", [&] { return std::vector{square()}; }, 1, 0.5, 0, {64}},
        {"along its side", [&] { return std::vector{square()}; }, 2, 1, 0, {64}},
        {"in two", [&] { return std::vector{square()}; }, 1, 3, 1, {16, 48}},
        {"through a hole",
         [&] {
             return std::vector{square(), makeCircle(5, 5, 2)};
         },
         2,
         5,
         2,
         {32 - 2 * pi, 32 - 2 * pi}},
        {"where a hole begins",
         [&] {
             return std::vector{square(), makeLoop({{5, 7 + 1e-12}, {7, 5}, {5, 3}, {3, 5}})};
         },
         2,
         7,
         1,
         {16, 40}},
        {"beside holes",
         [&] {
             return std::vector{square(), makeCircle(3, 3, 1), makeCircle(7, 7, 1.5)};
         },
         1,
         5,
         1,
         {32 - 2.25 * pi, 32 - pi}},
        {"the teeth of a comb", [&] { return std::vector{comb()}; }, 2, 5, 2, {6, 8, 24}},
        {"along the bottom between them", [&] { return std::vector{comb()}; }, 2, 3, 2, {10, 12, 16}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        const Surface plate = makePlate();
        const Face face = makeFace(plate.get(), c.loops());
        ASSERT_EQ(MO_face_split_along_line(face.get(), c.direction, c.t), int(c.areas.size()));
        std::vector<double> areas = areasOf(face);
        ASSERT_EQ(areas.size(), c.areas.size());
        std::ranges::sort(areas);
        for (size_t i = 0; i < areas.size(); ++i) EXPECT_NEAR(areas[i], c.areas[i], 1e-4);
        EXPECT_GT(nurbs::Region(face.get()).max()[c.direction - 1], c.t);
        EXPECT_EQ(joinedEdges(face), 2 * c.cuts);
    }
}

TEST(FaceSplit, WhatRunsOverTheSeamComesBackIntoTheDomain) {
    // u goes round a cylinder of radius 2, in quarters.
    const Surface tube = revolve({{{2, 0, 1}, {2, 3, 1}, {2, 6, 1}}, ZQ_FORM_OPEN});
    const Face face = makeFace(tube.get(), {makeLoop({{3, 0.2}, {5, 0.2}, {5, 0.7}, {3, 0.7}})});
    ASSERT_EQ(MO_face_detach_periodic(face.get()), 2);
    double whole = 0;
    for (const double area : areasOf(face)) {
        EXPECT_NEAR(area, pi * 3, 1e-3);
        whole += area;
    }
    EXPECT_NEAR(whole, 6 * pi, 1e-3);
    zq_for_ring(face.get(), [](const zq_face* part) {
        const nurbs::Region region(part);
        EXPECT_GE(region.min()[0], 0);
        EXPECT_LE(region.max()[0], 4);
    });
    EXPECT_EQ(MO_face_detach_periodic(face.get()), 1) << "once is enough";
}

TEST(FaceSplit, EdgesBehindTheSeamComeBackWithTheirBoxes) {
    const Surface tube = revolve({{{2, 0, 1}, {2, 3, 1}, {2, 6, 1}}, ZQ_FORM_OPEN});
    const Face face = makeFace(tube.get(), {makeLoop({{5, 0.2}, {6, 0.2}, {6, 0.7}, {5, 0.7}})});
    zq_for_ring_edges(face.get(), [](const zq_tedge* edge) { zq_box(edge); });  // kept from now on
    ASSERT_EQ(MO_face_detach_periodic(face.get()), 1);
    zq_for_ring_edges(face.get(), [](const zq_tedge* edge) { EXPECT_LE(zq_box(edge)->max[0], 2 + 1e-9); });
}

TEST(FaceSplit, HolesOverTheSeamNeedNoStraightOutline) {
    const Surface tube = revolve({{{2, 0, 1}, {2, 3, 1}, {2, 6, 1}}, ZQ_FORM_OPEN});
    using Points = std::vector<std::array<double, 2>>;
    const std::pair<const char*, Points> outlines[] = {
        {"straight", {{0, 0.1}, {4, 0.1}, {4, 0.9}, {0, 0.9}}},
        {"jagged",
         {{0, 0.2}, {1, 0}, {2, 0.2}, {3, 0}, {4, 0.2}, {4, 0.8}, {3, 1}, {2, 0.8}, {1, 1}, {0, 0.8}}},
        {"with a step at the seam", {{0, 0.2}, {4, 0}, {4, 0.8}, {0, 1}}},
    };
    for (const auto& [name, outline] : outlines)
        for (const double from : {-0.5, 3.5}) {
            SCOPED_TRACE(name);
            const Points hole = {{from, 0.4}, {from, 0.6}, {from + 1, 0.6}, {from + 1, 0.4}};
            const Face face = makeFace(tube.get(), {makeLoop(outline), makeLoop(hole)});
            ASSERT_EQ(MO_face_detach_periodic(face.get()), 2);
            double whole = 0;
            for (const double area : areasOf(face)) whole += area;
            // All round the tube has an area of 24 pi.
            EXPECT_NEAR(whole, 24 * pi * (0.8 - 0.2 / 4), 1e-2);
        }
}

TEST(FaceSplit, BothSeamsOfATorusCut) {
    const Surface torus = makeTorus(3, 1);
    const Face face = makeFace(torus.get(), {makeLoop({{3, 3}, {5, 3}, {5, 5}, {3, 5}})});
    ASSERT_EQ(MO_face_detach_periodic(face.get()), 4);
    double whole = 0;
    for (const double area : areasOf(face)) whole += area;
    EXPECT_NEAR(whole, pi * (3 * pi + 2), 1e-3) << "half the way round, on the outer half of the tube";
    EXPECT_EQ(joinedEdges(face), 2 * 4);
}

TEST(FaceSplit, ClosedEdgesGetASecondOne) {
    const Surface plate = makePlate();
    const Face face =
        makeFace(plate.get(), {makeLoop({{1, 1}, {9, 1}, {9, 9}, {1, 9}}), makeCircle(5, 5, 2)});
    MO_face_split_single_boundaries(face.get());
    zq_for_ring(face->outer,
                [](const zq_boundary* boundary) { EXPECT_EQ(zq_ring_length(boundary->first), 2); });
    EXPECT_NEAR(areaOf(face.get()), 64 - 4 * pi, 1e-3);
}

}  // namespace
