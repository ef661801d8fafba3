#include "meshes/polyset_checks.h"

#include <gtest/gtest.h>

#include "meshes/polyset.h"

namespace {

PS_Polyset makePolyset(std::initializer_list<std::array<double, 2>> places,
                       std::initializer_list<std::initializer_list<int>> polygons) {
    PS_Polyset polyset;
    for (const auto& [x, y] : places) polyset.newVertex(x, y, 0);
    for (const auto& corners : polygons) {
        const int polygon = polyset.newPolygon();
        for (const int corner : corners) polyset.appendVertex(polygon, corner);
    }
    return polyset;
}

TEST(PolysetChecks, PolygonsThatShowNothingGo) {
    const auto make = [] {
        return makePolyset({{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0.5, 0}, {9, 9}},
                           {{0, 1, 2, 3},
                            {0, 4, 1},        // without an area
                            {0, 1, 1},        // an edge
                            {2, 3, 0, 1},     // the first again
                            {3, 2, 1, 0},     // from behind
                            {0, 4, 4, 2, 3},  // names a corner twice
                            {4, 2, 3, 0}});
    };
    PS_Polyset polyset = make();
    EXPECT_EQ(PS_cleanUp(polyset), 4);
    EXPECT_EQ(polyset.numPolygons(), 3);
    EXPECT_EQ(polyset.numVertices(), 5);
    EXPECT_EQ(polyset.polygon(2).size(), 4u) << "of two the shorter one stays";
    PS_Polyset other = make();
    EXPECT_EQ(PS_cleanUp(other, true), 5);
    PS_Polyset none;
    EXPECT_EQ(PS_cleanUp(none), 0);
}

TEST(PolysetChecks, FaultsOfPolygonsAreNamed) {
    const PS_Polyset polyset =
        makePolyset({{0, 0}, {2, 0}, {2, 2}, {0, 2}, {1, 0.5}, {1, 3}},
                    {{0, 1, 2, 3}, {0, 4, 1, 2, 3}, {0, 1}, {0, 1, 2, 5, 3}, {0, 1, 2, 3, 0, 1, 2, 3}});
    const PolygonFault expected[] = {PolygonFault::None, PolygonFault::Hollow, PolygonFault::TooFewCorners,
                                     PolygonFault::None, PolygonFault::Winding};
    for (int i = 0; i < 5; ++i) EXPECT_EQ(PS_checkPolygon(polyset, i, false), expected[i]) << i;
    EXPECT_EQ(PS_checkPolygon(polyset, 3, true), PolygonFault::TooManyCorners);
    EXPECT_DOUBLE_EQ(PS_polygonArea(polyset, 0), 4);
    EXPECT_DOUBLE_EQ(PS_polygonArea(polyset, 1), 3.5);
}

}  // namespace
