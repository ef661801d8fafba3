#include "construction/adjacent_groups.h"

#include <gmock/gmock.h>

#include <ctime>

#include "../nurbs/face_fixtures.h"
#include "../packets/fixture.h"
#include "../scene/scene.h"
#include "application/tolerances.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "shapes/patchworks/matching_edges.h"
#include "universe/universe.h"

using namespace scene_test;
using qxDMD::AdjacentCurveGroup;
using qxDMD::AdjacentObjectGroup;
using qxDMD::AdjacentSurfaceGroup;
using qxLinear::Point;

namespace {

struct AdjacentGroups : Scene {
    static DagNodeInstance add(Dag_node* node) {
        DAG_insert_beside(VO_getWorld(), node);
        return DagNodeInstance(node);
    }
    /// Over a square of the ground, with control vertices wherever both coordinates are whole numbers: u runs along `U`, v
    /// along `V`, from a corner.
    static DagNodeInstance patch(Point corner, qxLinear::Vector U, qxLinear::Vector V, int countU = 4,
                                 int countV = 4) {
        zq_surface* surface = zq_bld_srf(3, 1, 1, countU - 1, countV - 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
        for (auto* d : {&surface->u, &surface->v})
            for (int i = 0; i < d->knotCount(); ++i) d->knots[i] = i;
        for (int i = 0; i < countU; ++i)
            for (int j = 0; j < countV; ++j)
                std::copy_n((corner + i * U + j * V).data(), 3, surface->cv(i, j));
        return add(DAG_new_surface_node(surface));
    }
    static constexpr qxLinear::Vector X{1, 0, 0}, Y{0, 1, 0};

    /// Each index is one place; the places of a patchwork like that lie in one raster.
    static void expectRaster(const AdjacentSurfaceGroup& group) {
        const Point origin = *group.cvWorldPosition({0, 0});
        const qxLinear::Vector U = *group.cvWorldPosition({1, 0}) - origin,
                               V = *group.cvWorldPosition({0, 1}) - origin;
        for (int u = 0; u < group.numCVsU(); ++u)
            for (int v = 0; v < group.numCVsV(); ++v) {
                const auto place = group.cvWorldPosition({u, v});
                ASSERT_TRUE(place);
                EXPECT_LT(distance(*place, origin + u * U + v * V), 1e-9) << u << " " << v;
                for (const auto& vertex : group.verticesAt({u, v}))
                    EXPECT_EQ(group.cvIndex(vertex.member->object, vertex.own),
                              (AdjacentObjectGroup::Index{u, v}));
            }
    }
};

TEST_F(AdjacentGroups, EdgesMatchWhateverTheirKnots) {
    const double centre[3] = {}, normal[] = {0, 0, 1}, x[] = {1, 0, 0};
    const auto arc = [&](double radius, double from, double to) {
        return ZqOwned<zq_spline>(zq_bs_carc_ang(centre, normal, radius, x, from, to));
    };
    const auto a = arc(5, 0, 2), raised = arc(5, 0, 2), turned = arc(5, 0, 2), wider = arc(5.1, 0, 2),
               ring = arc(5, 0, 2 * M_PI), back = arc(5, 0, 2 * M_PI);
    zq_set_deg_bs(raised.get(), 5);
    zq_bs_chv_ln(raised.get(), 3, 11);
    zq_bs_dir_rev(turned.get());
    zq_bs_dir_rev(back.get());
    const double ends[2][3] = {{5, 0, 0}, {5 * std::cos(2), 5 * std::sin(2), 0}};
    const ZqOwned<zq_spline> chord(zq_bs_line_2pt(ends[0], ends[1])), point(zq_bs_line_2pt(ends[0], ends[0]));
    const struct {
        const zq_spline *a, *b;
        bool along, against;
    } cases[] = {{a.get(), raised.get(), true, false},     {a.get(), turned.get(), false, true},
                 {a.get(), wider.get(), false, false},     {a.get(), chord.get(), false, false},
                 {ring.get(), ring.get(), true, false},    {ring.get(), back.get(), false, true},
                 {point.get(), point.get(), false, false}, {a.get(), nullptr, false, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        EXPECT_EQ(MS_check_matching_edges_no_knots(c.a, c.b, false, 1e-3), c.along);
        EXPECT_EQ(MS_check_matching_edges_no_knots(c.a, c.b, true, 1e-3), c.against);
    }
}

TEST_F(AdjacentGroups, CurvesEndToEndCountAsOne) {
    const auto line = [](double from, double to) {  // four control vertices
        const double start[] = {from, 0, 0}, end[] = {to, 0, 0};
        zq_spline* spline = zq_bs_line_2pt(start, end);
        zq_set_deg_bs(spline, 3);
        return add(DAG_new_spline_node(spline));
    };
    const DagNodeInstance middle = line(3, 6), next = line(9, 6), before = line(3, 0), apart = line(20, 23);
    const DagNodeInstance hidden = line(9, 12), last = line(9, 12);
    DAG_set_templated(hidden.node(), true);
    AdjacentCurveGroup group(middle);
    EXPECT_TRUE(group.add(next));
    EXPECT_EQ(group.numCVsU(), 7);
    EXPECT_TRUE(group.find(next)->flipU);
    EXPECT_FALSE(group.add(next) || group.add(apart));
    EXPECT_FALSE(group.add(patch({9, 0, 0}, X, Y)));
    EXPECT_TRUE(group.addAdjacentFromWorld(group.AlongU, true));
    EXPECT_TRUE(group.containsNode(before.node()));
    EXPECT_TRUE(group.addAdjacentFromWorld(group.AlongU, false));
    EXPECT_TRUE(group.containsNode(last.node()));
    EXPECT_FALSE(group.addAdjacentFromWorld(group.AlongU, false));
    ASSERT_EQ(group.numCVsU(), 13);
    EXPECT_EQ(group.numCVsV(), 0);
    for (int u = 0; u < 13; ++u) {
        EXPECT_LT(distance(*group.cvWorldPosition({u, 0}), Point(u, 0, 0)), 1e-9);
        EXPECT_EQ(group.verticesAt({u, 0}).size(), u % 3 == 0 && u > 0 && u < 12 ? 2U : 1U);
    }
    EXPECT_EQ(group.cvIndex(next, {0, 0}), (AdjacentObjectGroup::Index{9, 0}));
    EXPECT_FALSE(group.cvWorldPosition({13, 0}) || group.cvIndex(apart, {0, 0}));
    group.clear();
    EXPECT_EQ(group.numMembers(), 0U);
    EXPECT_FALSE(group.addAdjacentFromWorld(group.AlongU, true));
}

TEST_F(AdjacentGroups, SurfacesFormAGridWhicheverWayTheyRun) {
    // Every patch of a raster of 3 x 3 runs another way round.
    const auto turnedPatch = [](int column, int row, int turn) {
        const Point corner(3 * column, 3 * row, 0);
        const qxLinear::Vector U = turn & 1 ? -X : X, V = turn & 2 ? -Y : Y;
        const Point start = corner + (turn & 1 ? 3 * X : 0 * X) + (turn & 2 ? 3 * Y : 0 * Y);
        return turn & 4 ? patch(start, V, U) : patch(start, U, V);
    };
    std::vector<DagNodeInstance> patches;
    for (int i = 0; i < 9; ++i) patches.push_back(turnedPatch(i % 3, i / 3, i * 3 % 8));
    for (const int first : {4, 0, 7}) {
        AdjacentSurfaceGroup group(patches[first]);
        for (const auto direction : {group.AlongU, group.AlongV})
            for (const bool atStart : {true, false})
                while (group.addAdjacentFromWorld(direction, atStart)) {
                }
        ASSERT_EQ(group.numMembers(), 9U) << first;
        EXPECT_EQ(group.numCVsU(), 10);
        EXPECT_EQ(group.numCVsV(), 10);
        expectRaster(group);
        EXPECT_EQ(group.verticesAt({3, 6}).size(), 4U) << "a corner of four";
        EXPECT_FALSE(group.add(patches[8]));
    }
}

TEST_F(AdjacentGroups, ManyCurvesTakeNoLongerEach) {
    const auto seconds = [](int count) {
        const double height = count;  // apart from the others
        DagNodeInstance first;
        for (int i = 0; i < count; ++i) {
            const double from[] = {1. * i, height, 0}, to[] = {i + 1., height, 0};
            const DagNodeInstance curve = add(DAG_new_spline_node(zq_bs_line_2pt(from, to)));
            if (i == count / 2) first = curve;
        }
        const std::clock_t start = std::clock();  // others may be at work on the machine
        const ShownShapes scene;
        AdjacentCurveGroup group(first);
        for (const bool atStart : {true, false})
            while (group.addAdjacent(scene, group.AlongU, atStart)) {
            }
        EXPECT_EQ(group.numCVsU(), count + 1);
        for (int u = 0; u <= count; ++u) EXPECT_EQ(group.cvWorldPosition({u, 0})->x(), u);
        return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    };
    const double few = seconds(5000), many = seconds(100000);
    EXPECT_LT(many, 150 * few + 0.5) << "20 times as many";
}

void keep(Dag_node*) {}  // the scene has them

TEST_F(AdjacentGroups, AreStoredWithTheirMembers) {
    std::vector<DagNodeInstance> patches{patch({0, 0, 0}, X, Y), patch({6, 0, 0}, -X, Y),
                                         patch({0, 3, 0}, Y, X), patch({3, 3, 0}, X, Y)};
    AdjacentSurfaceGroup group(patches[0]);
    ASSERT_TRUE(group.add(patches[1]) && group.add(patches[2]));
    for (const int missing : {-1, 1}) {
        Packets packets;
        packets.write([&](ioWriteContext& io) {
            for (int i = 0; i < 4; ++i) {
                if (i == missing) continue;
                io.startPacket("node", patches[i].node());
                io.writeInt(i);
                io.endPacket();
            }
            io.startPacket("group", nullptr);
            group.write(io);
            io.endPacket();
        });
        AdjacentSurfaceGroup read;
        packets.registry.add("node", [&](ioClientReadContext& client) {
            client.io.defineReference<keep>(patches[client.io.getInt()].node());
        });
        packets.registry.add("group", [&](ioClientReadContext& client) { read.read(client.io); });
        packets.read();
        ASSERT_EQ(read.numMembers(), missing < 0 ? 4U : 0U);
        if (missing >= 0) continue;
        expectRaster(read);
        for (const DagNodeInstance& each : patches)
            EXPECT_EQ(read.cvIndex(each, {1, 2}), group.cvIndex(each, {1, 2}));
    }
}

TEST_F(AdjacentGroups, GridsStayWhole) {
    const DagNodeInstance left = patch({0, 0, 0}, X, Y), right = patch({3, 0, 0}, X, Y),
                          below = patch({0, -3, 0}, X, Y);
    AdjacentSurfaceGroup group(left);
    ASSERT_TRUE(group.add(right));
    EXPECT_EQ(group.numCVsU(), 7);
    EXPECT_FALSE(group.add(below)) << "nothing completes its row";
    EXPECT_EQ(group.numMembers(), 2U);
    patch({3, -3, 0}, X / 2, Y, 7);
    EXPECT_FALSE(group.add(below)) << "their control vertices can't share an index";
    const DagNodeInstance corner = patch({3, -3, 0}, X, Y);
    EXPECT_TRUE(group.add(below));
    EXPECT_TRUE(group.containsNode(corner.node()));
    expectRaster(group);

    DagTransform moved;
    moved.translation[2] = get_max_continuity_gap() * 2;
    const DagNodeInstance above = patch({6, 0, 0}, X, Y);
    DAG_transform_set(above.node(), moved);
    EXPECT_FALSE(group.add(above)) << "too far away";
}

}  // namespace
