/*
 * Moves, saves and restores vertices of curves, surfaces and meshes through one set of calls that
 * take an untyped pointer and a kind, which have to fit each other. A table here plays the part of
 * the clusters: it answers with the position a vertex has without them, or with null if there is
 * none. The table is shared by the tests, so the fixture empties it at the end of each.
 */
#include "geometry/control_vertices.h"

#include <gtest/gtest.h>

#include <array>
#include <map>

#include "../answered.h"
#include "geometry/asks.h"
#include "meshes/polyset.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/item_kinds.h"

namespace {

using Position = std::array<double, 4>;

// The answer below gives out pointers into these entries, so the code under test can write here
// too; a map does not move its entries when others are added.
std::map<void*, Position> kept;

Position at(void* item, int kind) {
    // Values that show up in a comparison if the call writes nothing.
    Position position{-1, -1, -1, -1};
    MO_get_cv_hpos(item, kind, position.data());
    return position;
}

struct Vertices : testing::Test {
    ~Vertices() override { kept.clear(); }

    const double origin[3] = {};
    const double x[3] = {1, 0, 0}, z[3] = {0, 0, 1};
    const ZqOwned<zq_spline> circle{zq_bs_carc_ang(origin, z, 3, x, 0, 2)};
    const ZqOwned<zq_surface> sphere{zq_srf_sph(origin, 1)};
    PS_Polyset polyset;
    const Answered<double*(int, void*)> clusters{
        geometryAsks.unmovedPosition, [](int, void* item) -> double* {
            const auto found = kept.find(item);
            return found == kept.end() ? nullptr : found->second.data();
        }};

    std::vector<std::pair<void*, int>> all() {
        if (!polyset.numVertices()) polyset.newVertex(1, 2, 3);
        return {{zq_cv_node(circle.get(), 1), ITEM_CURVE_CV},
                {zq_cv_node(sphere.get(), 1, 1), ITEM_SURFACE_CV},
                {polyset.vertexRecord(0), ITEM_MESH_VERTEX}};
    }
};

}  // namespace

TEST_F(Vertices, OfEveryKindMoveAlike) {
    for (const auto& [item, kind] : all()) {
        SCOPED_TRACE(kind);
        const Position before = at(item, kind);
        const double place[3] = {7, 8, 9};
        MO_setPos(item, kind, place);
        EXPECT_EQ(at(item, kind), (Position{7, 8, 9, before[3]})) << "the weight stays";
        MO_setPW(item, 12, before.data());
        EXPECT_EQ(at(item, kind)[0], 7) << "no vertex";

        // Clusters are passed by, or followed.
        const Position without{1, 1, 1, 1}, other{2, 2, 2, 1}, now = at(item, kind);
        MO_passPWs(item, kind);
        EXPECT_EQ(at(item, kind), now);
        // From here the vertex has a second position. Setting the unclustered one changes the
        // entry to (2, 2, 2, 1) and not the vertex; the swap exchanges them, so the entry holds
        // (7, 8, 9) with the old weight; passing then copies the entry back to the vertex.
        kept[item] = without;
        MO_setUnclusteredPW(item, kind, other.data());
        EXPECT_EQ(at(item, kind), now);
        MO_swapPWs(item, kind);
        EXPECT_EQ(at(item, kind), other);
        EXPECT_EQ(kept[item], now);
        MO_passPWs(item, kind);
        EXPECT_EQ(at(item, kind), now);
    }
}

TEST_F(Vertices, ComeBackFromWhereTheyWereTaken) {
    // A quarter turn about z, doubled and shifted by the last row: the mesh vertex (1, 2, 3) goes
    // to (1, 8, 13).
    const double matrix[4][4] = {{0, 2, 0, 0}, {-2, 0, 0, 0}, {0, 0, 2, 0}, {5, 6, 7, 1}};
    for (const auto& [item, kind] : all()) {
        std::vector<Position> places{at(item, kind)};
        for (int i = 0; i < 3; ++i) {
            EXPECT_TRUE(MO_cv_push_transformed(item, kind, matrix));
            places.push_back(at(item, kind));
            EXPECT_NE(places[i], places[i + 1]);
        }
        // Saved places come back newest first and exactly equal, which undoing the matrix by
        // calculation would not promise. After three there is nothing left to take.
        for (int i = 3; i-- > 0;) {
            EXPECT_TRUE(MO_cv_pop_saved(item, kind));
            EXPECT_EQ(at(item, kind), places[i]);
        }
        EXPECT_FALSE(MO_cv_pop_saved(item, kind));
    }
}

TEST_F(Vertices, PeriodicCurvesStayClosed) {
    const ZqOwned<zq_spline> ring(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 5, 0, ZQ_FORM_PERIODIC, 1));
    const Position place{1, 2, 3, 1};
    MO_setPW(zq_cv_node(ring.get(), 6), ITEM_CURVE_CV, place.data());  // the second one again
    // Index 6 is five on from index 1, one period, so both must change together while the next
    // vertex stays at zero.
    EXPECT_EQ(at(zq_cv_node(ring.get(), 1), ITEM_CURVE_CV), place);
    EXPECT_EQ(at(zq_cv_node(ring.get(), 2), ITEM_CURVE_CV)[0], 0);
}
