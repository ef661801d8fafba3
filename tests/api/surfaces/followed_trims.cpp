// Surfaces that are trimmed along drawn curves are trimmed anew when these move.
#include <algorithm>
#include <array>
#include <cmath>
#include <filesystem>
#include <memory>
#include <numbers>
#include <numeric>
#include <random>
#include <string>
#include <vector>

#include "../../nurbs/face_fixtures.h"
#include "../surfaces.h"
#include "nurbs/boxes.h"
#include "nurbs/curves/conics.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/weights.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoMeasure.h"
#include "vorel/VoOptions.h"
#include "vorel/VoRenderInfo.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoTrimRegion.h"
#include "vorel/VoTrimRegionExt.h"
#include "vorel/VoUndo.h"
#include "vorel/VoUniverse.h"

namespace {

// Tests here draw curves on a surface, by default a flat sheet of 10 by 10, trim it along them and
// compare what is left with areas worked out beforehand, often after the curves have moved. The
// scene is global, so it is emptied before a sheet is made and put in it. The usual order is to
// draw stamps, cut with trim() at a picked point, move a stamp and measure with area(). Placing
// and trimming are undo steps of their own, so a test can count its way back. Some tests put
// another surface into sheet, and area() then measures that one.
class FollowedTrims : public surface_tests::Surfaces {
 protected:
    FollowedTrims() {
        VoUniverse::initialize();
        beginAgain();
    }
    // Tests that go through several cases call this at the end of a round. The scene is emptied
    // first, so nothing drawn in the last round is left when the new sheet and its node take over
    // the members.
    void beginAgain() {
        VoUniverse::deleteAll();
        const double normal[] = {0, 0, 1}, low[] = {0, 0, 0}, high[] = {10, 10, 0};
        sheet.reset(VoSurfaceExt::createPlane(low, normal, low, high));
        node.create(sheet.get());
    }

    /// A square of size 1 above the sheet, drawn on it wherever it goes.
    struct Stamp {
        // The square is put in its place before it is projected, so the curve starts out on the
        // sheet at x, y. The projection runs straight down, so the height of 5 has no influence on
        // where it lands.
        explicit Stamp(VoSurface& sheet, double x, double y, double width = 1) {
            // The curve is created as an open one, so the fifth point repeats the first to close
            // the square.
            const double points[][4] = {
                {-.5, -.5, 5, 1}, {.5, -.5, 5, 1}, {.5, .5, 5, 1}, {-.5, .5, 5, 1}, {-.5, -.5, 5, 1}};
            const double knots[] = {0, 1, 2, 3, 4}, down[] = {0, 0, -1};
            EXPECT_EQ(square.create(1, kOpen, 5, knots, 5, points), kSuccess);
            EXPECT_EQ(node.create(&square), kSuccess);
            place(x, y, width);
            EXPECT_EQ(sheet.project(&node, down, true), kSuccess);
        }
        // Scale and translation are joined in one undo step, so a single undo takes back the whole
        // placement. The square is centred on its origin and scaled in x alone, so its height
        // stays 1 and its width is also its area: a width of 1.5 at x = 8 covers 7.25 to 8.75 and
        // takes away 1.5.
        void place(double x, double y, double width) {
            const VoUndoStep step("Place");
            node.setScale(width, 1, 1);
            node.setTranslation(x, y, 0);
        }
        VoCurve square;
        VoCurveNode node;
    };

    // Picks a region by a point in sheet coordinates from 0 to 10. With keep the picked region is
    // what stays, without it that region is cut out.
    VoStatusCode trim(double x, double y, bool keep = false) {
        const VoUndoStep step("Trim");
        double d[4];
        // The domain is read at each call, since it may have been changed: x = 2 gives u = 2 in a
        // range from 0 to 10, but u = 10 in one from 0 to 50.
        VoSurfaceExt::domain(sheet.get(), d);
        const double u = std::lerp(d[0], d[2], x / 10), v = std::lerp(d[1], d[3], y / 10);
        return sheet->trim(1, &u, &v, keep);
    }
    double area() const {
        double area = 0;
        EXPECT_EQ(sheet->area(area, false, 1e-6), kSuccess);
        return area;
    }

    /// The areas of the two surfaces in the scene.
    static void expectPieces(double smaller, double larger) {
        std::vector<double> all;
        // The next node is asked for while the current one still exists, as reset() deletes the
        // old object after its argument is evaluated.
        for (std::unique_ptr<VoDagNode> each(VoUniverse::firstDagNode()); each; each.reset(each->nextNode()))
            if (const VoSurfaceNode* surface = each->asSurfaceNodePtr()) {
                const std::unique_ptr<VoSurface> piece(surface->surface());
                EXPECT_EQ(piece->area(all.emplace_back(), false, 1e-6), kSuccess);
            }
        // The order of the nodes in the scene says nothing about their sizes, so the areas are
        // sorted before they are compared.
        std::ranges::sort(all);
        // This has to end the helper when it fails, because the two lines below index both
        // elements.
        ASSERT_EQ(all.size(), 2u);
        EXPECT_NEAR(all[0], smaller, 1e-3);
        EXPECT_NEAR(all[1], larger, 1e-3);
    }

    std::unique_ptr<VoSurface> sheet;
    VoSurfaceNode node;
};

TEST_F(FollowedTrims, HolesGoWhereTheirCurvesGo) {
    Stamp first(*sheet, 2, 2), second(*sheet, 5, 5);
    ASSERT_EQ(trim(2, 2), kSuccess);
    ASSERT_EQ(trim(5, 5), kSuccess);
    EXPECT_NEAR(area(), 98, 1e-3);

    // The hole at 8, 8 takes 1.5 and the one at 5, 5 takes 1, which leaves 97.5.
    first.place(8, 8, 1.5);
    EXPECT_NEAR(area(), 97.5, 1e-3) << "far from the place that was picked";
    // The squares now cover 5 to 6 and 4.5 to 5.5 in x. Together they are 1.5 wide, and the shared
    // half must not be subtracted twice.
    first.place(5.5, 5, 1);
    EXPECT_NEAR(area(), 98.5, 1e-3) << "half of one lies in the other";
    // This one shrinks to 5.25 to 5.75, inside the other, so it adds nothing to the hole. It must
    // still be remembered, as the next move brings it out again.
    second.place(5.5, 5, 0.5);
    EXPECT_NEAR(area(), 99, 1e-3) << "all of it";
    second.place(2, 2, 1);
    EXPECT_NEAR(area(), 98, 1e-3);
    // Turning the direction of the curve must not swap inside and outside: the hole stays a hole.
    EXPECT_EQ(first.square.reverseCurve(), kSuccess);
    VoUniverse::redrawScreen();
    EXPECT_NEAR(area(), 98, 1e-3);

    // These are the states before each step, the latest first. The first undo leads straight to
    // 99, so the reversal is expected to add no step of its own. The last two take back the trims.
    for (const double before : {99., 98.5, 97.5, 98., 99., 100.}) {
        VoUndo::undo();
        EXPECT_NEAR(area(), before, 1e-3);
    }
    // The first two redo the trims and the third the move to 8, 8. A new move after that has to
    // work from the restored state: 100 - 2 - 1 = 97.
    for (const double after : {99., 98., 97.5}) {
        VoUndo::redo();
        EXPECT_NEAR(area(), after, 1e-3);
    }
    first.place(8, 8, 2);
    EXPECT_NEAR(area(), 97, 1e-3);
}

TEST_F(FollowedTrims, GoOnWithTheNextInstanceOfTheirCurve) {
    Stamp stamp(*sheet, 2, 2);
    ASSERT_EQ(trim(2, 2), kSuccess);
    // An instance shares the curve of its original, so the copy at 7, 2 can take over the hole. As
    // long as the original exists, the hole stays with it at 2, 2.
    VoDagNode::VoCopyOptions beside;
    beside.setInstanceCopy(true);
    beside.setTranslation(5, 0, 0);
    const std::unique_ptr<VoDagNode> other(stamp.node.copyObject(&beside));
    EXPECT_FALSE(sheet->isPointActive(2, 2));
    // With the original gone, the hole moves to the remaining instance: the old place is filled
    // and the new one is open.
    ASSERT_EQ(stamp.node.deleteObject(), kSuccess);
    EXPECT_TRUE(sheet->isPointActive(2, 2));
    EXPECT_FALSE(sheet->isPointActive(7, 2));
}

TEST_F(FollowedTrims, StayInFilesWithoutTheirCurve) {
    {
        const Stamp first(*sheet, 2, 5), second(*sheet, 5, 5), last(*sheet, 8, 5);
        for (const double x : {2, 5, 8}) ASSERT_EQ(trim(x, 5), kSuccess);
        const std::unique_ptr<VoCurveOnSurface> curve(sheet->firstCurveOnSurface());
        // Deleting the curve on the surface leaves its hole in place, but nothing moves that hole
        // any more. The file therefore holds three holes and two curves that lead them.
        ASSERT_EQ(curve->deleteObject(), kSuccess);
    }
    const std::string file = testing::TempDir() + "followed trims.wire";
    ASSERT_EQ(VoUniverse::store(file.c_str()), kSuccess);
    ASSERT_EQ(VoUniverse::deleteAll(), kSuccess);
    ASSERT_EQ(VoUniverse::retrieve(file.c_str()), kSuccess);
    std::filesystem::remove(file);
    std::vector<std::unique_ptr<VoDagNode>> rings;
    // The next node is fetched before the current one may be moved into the list, since the
    // pointer is empty afterwards.
    for (std::unique_ptr<VoDagNode> each(VoUniverse::firstDagNode()); each;) {
        std::unique_ptr<VoDagNode> next(each->nextNode());
        if (const VoSurfaceNode* its = each->asSurfaceNodePtr())
            sheet.reset(its->surface());
        else
            rings.push_back(std::move(each));
        each = std::move(next);
    }
    // The scene kept the three squares although the stamps that made them went out of scope before
    // it was stored.
    ASSERT_EQ(rings.size(), 3);
    EXPECT_NEAR(area(), 97, 1e-3);
    // Each square becomes 2 high. The two holes that follow grow to 2 each and the third stays at
    // 1, so 100 - 5 = 95 is left.
    for (const auto& ring : rings) ring->setScale(1, 2, 1);
    EXPECT_NEAR(area(), 95, 1e-3) << "two of them are followed";
}

TEST_F(FollowedTrims, GoOnAfterDivisionsThatCutNothing) {
    Stamp stamp(*sheet, 2, 2);
    ASSERT_EQ(trim(2, 2), kSuccess);
    // The flat sheet has no seam and is a single region, so neither call finds anything to cut.
    // They must not end the link between hole and curve either.
    EXPECT_EQ(VoSurfaceExt::dividePeriodic(sheet.get()), kSuccess);
    EXPECT_EQ(VoSurfaceExt::splitSurface(sheet.get()), kSuccess);
    stamp.place(5, 5, 2);
    EXPECT_NEAR(area(), 98, 1e-3);
}

/// The regions are cut for good, and nobody cuts them otherwise again.
TEST_F(FollowedTrims, StayDividedWhenTheStepIsUndone) {
    const double low[] = {5, 5, -10}, high[] = {5, 5, 0};
    sheet = std::make_unique<VoSurface>();
    ASSERT_EQ(sheet->createCone(low, 4, high, 2), kSuccess);
    ASSERT_EQ(VoSurfaceNode().create(sheet.get()), kSuccess);
    Stamp stamp(*sheet, 8, 5);
    // Halfway up the cone the radius is 3, between 4 and 2, so a point at 5 + 3 = 8 in x lies on
    // the wall and under the stamp.
    const double place[] = {8, 5, -5};
    double u, v;
    ASSERT_EQ(VoMeasure::minDist(sheet.get(), place, &u, &v, nullptr), kSuccess);
    ASSERT_EQ(sheet->trim(1, &u, &v, false), kSuccess);
    const auto regions = [&] { return zq_ring_length(VoSurfaceExt::getFacePtr(sheet.get())); };
    ASSERT_EQ(regions(), 1);
    {
        const VoUndoStep step("Split");
        EXPECT_EQ(VoSurfaceExt::splitSurface(sheet.get()), kSuccess);
        EXPECT_EQ(regions(), 2);
        // The move belongs to the same step as the split, so one undo concerns both. The division
        // is expected to outlast it, and also the new trim that the later placement brings.
        stamp.node.setTranslation(8, 5.2, 0);
    }
    VoUndo::undo();
    EXPECT_EQ(regions(), 2);
    stamp.place(8, 4.8, 1);
    EXPECT_EQ(regions(), 2);
}

/// Along x = 5, and one part along y = 3. A hole lies in one of them, then in the other, and then over the line.
TEST_F(FollowedTrims, RegionsStayDivided) {
    Stamp stamp(*sheet, 2, 5);
    ASSERT_EQ(trim(2, 5), kSuccess);
    double d[4];
    VoSurfaceExt::domain(sheet.get(), d);
    const std::unique_ptr<VoTrimRegion> region(sheet->firstTrimRegion());
    // The first cut halves the sheet into 50 and 50. The second divides one half at y = 3 into 15
    // and 35, and these three sizes are checked from here on.
    ASSERT_EQ(VoTrimRegionExt::divide(region.get(), 1, std::lerp(d[0], d[2], 0.5)), kSuccess);
    ASSERT_EQ(VoTrimRegionExt::divide(region.get(), 2, std::lerp(d[1], d[3], 0.3)), kSuccess);
    // Measures the parts by the boxes around their outermost loops, as percentages of the domain.
    // Holes inside a part don't change its box, so only the divisions count here. The range is
    // read anew each time, because the test changes the parameters in between.
    const auto expectParts = [&](const char* when) {
        std::vector<double> sizes;
        double range[4];
        VoSurfaceExt::domain(sheet.get(), range);
        zq_for_ring(VoSurfaceExt::getFacePtr(sheet.get()), [&](const zq_face* part) {
            const zq_mmbox& box = *zq_box(zq_outermost(part));
            sizes.push_back(100 * (box.max[0] - box.min[0]) / (range[2] - range[0]) *
                            (box.max[1] - box.min[1]) / (range[3] - range[1]));
        });
        std::ranges::sort(sizes);
        ASSERT_EQ(sizes.size(), 3u) << when;
        EXPECT_NEAR(sizes[0], 15, 1e-3) << when;
        EXPECT_NEAR(sizes[1], 35, 1e-3) << when;
        EXPECT_NEAR(sizes[2], 50, 1e-3) << when;
    };
    expectParts("divided");
    // At 8 and 2 the hole lies within one part. At 5 it covers 4 to 6 and is cut by the line x =
    // 5, so it has to open up the borders of the parts beside it.
    for (const double x : {8., 5., 2.}) {
        stamp.place(x, 5, 2);
        expectParts("moved");
        EXPECT_NEAR(area(), 98, 1e-3) << x;
    }
    // This leads back to x = 5, where the hole lies across the line.
    VoUndo::undo();
    expectParts("undone");
    const Stamp second(*sheet, 8, 8);
    ASSERT_EQ(trim(8, 8), kSuccess);
    // A hole of 2 and the new one of 1 leave 97. The second trim must not lose the divisions made
    // before it.
    stamp.place(3, 5, 2);
    expectParts("trimmed again");
    EXPECT_NEAR(area(), 97, 1e-3);
    // The line at x = 5 is now at u = 25. A division remembered by its old number would end up
    // elsewhere on the sheet.
    EXPECT_EQ(VoSurfaceExt::reparameterizeUKnotVector(sheet.get(), 0, 50), kSuccess);
    stamp.place(2, 5, 2);
    expectParts("in other parameters");
    const std::string file = testing::TempDir() + "divided regions.wire";
    ASSERT_EQ(VoUniverse::store(file.c_str()), kSuccess);
    ASSERT_EQ(VoUniverse::deleteAll(), kSuccess);
    ASSERT_EQ(VoUniverse::retrieve(file.c_str()), kSuccess);
    std::filesystem::remove(file);
    // The scale is set, not multiplied: the first stamp loses its width of 2 and both squares
    // become 1 by 0.5. Two holes of 0.5 leave 99.
    for (std::unique_ptr<VoDagNode> each(VoUniverse::firstDagNode()); each; each.reset(each->nextNode()))
        if (const VoSurfaceNode* its = each->asSurfaceNodePtr())
            sheet.reset(its->surface());
        else
            each->setScale(1, 0.5, 1);
    expectParts("read from a file");
    EXPECT_NEAR(area(), 99, 1e-3) << "each hole is half a square";
}

TEST_F(FollowedTrims, RingsStayDivided) {
    const double centre[] = {5, 5, 5}, up[] = {0, 0, 1}, side[] = {6, 5, 5}, down[] = {0, 0, -1};
    VoCurve circle;
    VoCurveNode ring;
    ASSERT_EQ(circle.createArc(centre, up, side, 1, 0, 2 * std::numbers::pi, 3, false), kSuccess);
    ASSERT_EQ(ring.create(&circle), kSuccess);
    ASSERT_EQ(sheet->project(&ring, down, true), kSuccess);
    ASSERT_EQ(trim(5, 5, true), kSuccess);
    // Counts the edges of the outer loop, which is the circle itself since the disc is what was
    // kept.
    const auto edges = [&] {
        return zq_ring_length(zq_outermost(VoSurfaceExt::getFacePtr(sheet.get()))->first);
    };
    ASSERT_EQ(edges(), 1);
    const std::unique_ptr<VoTrimRegion> region(sheet->firstTrimRegion());
    // A loop made of a single edge is divided in two. The new trim after the move must repeat
    // that, or the count would fall back to 1.
    ASSERT_EQ(VoTrimRegionExt::divideSingleBoundaries(region.get()), kSuccess);
    EXPECT_EQ(edges(), 2);
    // The disc moves from 5 to 8 in x, so 8, 5 lies at its middle.
    ring.setTranslation(3, 0, 0);
    VoUniverse::redrawScreen();
    EXPECT_TRUE(sheet->isPointActive(8, 5));
    EXPECT_EQ(edges(), 2);
}

/// Where a program's region runs over it.
TEST_F(FollowedTrims, RegionsStayDividedAtASeam) {
    const double foot[] = {0, 0, 0}, top[] = {0, 0, 10};
    const Surface tube(zq_srf_cyl(foot, top, 3));
    // The window runs from -1 to 1 in u, across the seam at 0. The face is then handed over with
    // release(), so the fixture no longer owns it.
    Face window = makeFace(tube.get(), {makeLoop({{-1, 1}, {1, 1}, {1, 9}, {-1, 9}})});
    const std::unique_ptr<VoSurfaceNode> made(VoSurfaceExt::createSurfaceNode(window.release()));
    ASSERT_TRUE(made);
    sheet.reset(made->surface());
    const double centre[] = {5, 0, 5}, side[] = {5, 1, 5}, in[] = {-1, 0, 0};
    VoCurve circle;
    VoCurveNode ring;
    ASSERT_EQ(circle.createArc(centre, in, side, 1, 0, 2 * std::numbers::pi, 3, false), kSuccess);
    ASSERT_EQ(ring.create(&circle), kSuccess);
    ASSERT_EQ(sheet->project(&ring, in, true), kSuccess);
    // This point lies inside the circle but beside its middle line, which falls on the seam.
    const double u = 0.1, v = 5;
    ASSERT_EQ(sheet->trim(1, &u, &v, false), kSuccess);
    const auto parts = [&] { return zq_ring_length(VoSurfaceExt::getFacePtr(sheet.get())); };
    ASSERT_EQ(parts(), 1);
    const std::unique_ptr<VoTrimRegion> region(sheet->firstTrimRegion());
    // Cuts the region along the seam, so two parts are expected from here on.
    ASSERT_EQ(VoTrimRegionExt::dividePeriodic(region.get()), kSuccess);
    EXPECT_EQ(parts(), 2);
    // The hole reached from 4 to 6 in height and now reaches from 6 to 8, so the point picked at 5
    // is part of the surface again.
    ring.setTranslation(0, 0, 2);
    VoUniverse::redrawScreen();
    EXPECT_TRUE(sheet->isPointActive(0.1, 5));
    EXPECT_EQ(parts(), 2);
}

TEST_F(FollowedTrims, WhatIsKeptStaysOnItsSideOfAWall) {
    const double normal[] = {1, 0, 0}, low[] = {0, -1, -1}, high[] = {0, 11, 1};
    const std::unique_ptr<VoSurface> wall(VoSurfaceExt::createPlane(low, normal, low, high));
    VoSurfaceNode wallNode;
    ASSERT_EQ(wallNode.create(wall.get()), kSuccess);
    wallNode.setTranslation(3, 0, 0);
    Stamp hole(*sheet, 6, 5);
    ASSERT_EQ(trim(6, 5), kSuccess);
    // The hole was cut first, so the region picked next already has it: 7 by 10 right of the wall,
    // less 1, is 69.
    ASSERT_EQ(sheet->intersect(wall.get(), true), kSuccess);
    ASSERT_EQ(trim(4, 1, true), kSuccess);
    EXPECT_NEAR(area(), 69, 1e-3);
    // The wall passes the picked point at x = 4. What is kept is still the side right of it, 50
    // less the hole, and not the side where the point lies now.
    wallNode.setTranslation(5, 0, 0);
    EXPECT_NEAR(area(), 49, 1e-3) << "the picked point lies on the other side by now";
    hole.place(8, 5, 2);
    EXPECT_NEAR(area(), 48, 1e-3);
}

TEST_F(FollowedTrims, WhatACurveNoLongerCutsOffIsThereAgain) {
    const Stamp hole(*sheet, 6, 5);
    const double from[] = {3, -1, 5}, to[] = {3, 11, 5}, down[] = {0, 0, -1};
    VoCurve line;
    VoCurveNode cut;
    ASSERT_EQ(line.createLine(from, to), kSuccess);
    ASSERT_EQ(cut.create(&line), kSuccess);
    ASSERT_EQ(sheet->project(&cut, down, true), kSuccess);
    ASSERT_EQ(trim(8, 8, true), kSuccess) << "along both at once";
    EXPECT_NEAR(area(), 69, 1e-3);
    // Scales the line about the origin, so its ends move while it stays at x = 3. It runs from -1
    // to 11 in y at first, and with a share of 0.5 from -0.5 to 5.5.
    const auto lengthen = [&](double share) {
        const VoUndoStep step("Lengthen");
        cut.setScale(1, share, 1);
    };
    // A line that stops on the sheet separates nothing, so the strip of 30 on its left returns and
    // just the hole is missing.
    lengthen(0.5);  // it ends on the sheet
    EXPECT_NEAR(area(), 99, 1e-3);
    lengthen(0.6);
    EXPECT_NEAR(area(), 99, 1e-3);
    // From -1.1 to 12.1 the line crosses the whole sheet again. The strip must go once more,
    // though two trims in between had nothing to cut off.
    lengthen(1.1);
    EXPECT_NEAR(area(), 69, 1e-3);
    for (const double before : {99, 99, 69}) {
        VoUndo::undo();
        EXPECT_NEAR(area(), before, 1e-3);
    }
}

/// Thrown through a tube, they enclose as much of its lower wall.
TEST_F(FollowedTrims, OverlappingHolesStayInTheirWall) {
    const double from[] = {0, 5, 0}, to[] = {10, 5, 0};
    sheet = std::make_unique<VoSurface>();
    ASSERT_EQ(sheet->createCylinder(from, to, 2), kSuccess);
    ASSERT_EQ(VoSurfaceNode().create(sheet.get()), kSuccess);
    Stamp first(*sheet, 4, 5), second(*sheet, 4.5, 5);
    // The squares cover 3.5 to 4.5 and 4 to 5, which makes three pieces of the upper wall: one of
    // the first alone, the shared one and one of the second alone. Each needs its own pick.
    for (const double x : {3.75, 4.25, 4.75}) {
        const double place[] = {x, 5, 2};
        double u, v;
        ASSERT_LT(VoMeasure::minDist(sheet.get(), place, &u, &v, nullptr), 1e-6);
        ASSERT_EQ(sheet->trim(1, &u, &v, false), kSuccess);
    }
    // The tube of radius 2 and length 10 has an area of 40 pi. A square of width 1 over its middle
    // spans an arc of 2 * 2 * asin(0.5 / 2), and that times its length of 1 is the hole.
    const double whole = 40 * std::numbers::pi, hole = 4 * std::asin(0.25);
    EXPECT_NEAR(area(), whole - 1.5 * hole, 1e-2);
    // The curve has no other instance, so its hole stays behind where it was and is counted in
    // both sums below.
    ASSERT_EQ(first.node.deleteObject(), kSuccess);
    // The square reaches from 6.5 to 7.5 in y, past the tube's outline at 7. What it cuts starts
    // 1.5 from the axis on one wall and runs round to the other, an arc of 2 * 2 * acos(1.5 / 2).
    second.place(4.5, 7, 1);
    EXPECT_NEAR(area(), whole - hole - 4 * std::acos(0.75), 1e-2) << "both walls are one there";
    second.place(6, 5, 1);
    EXPECT_NEAR(area(), whole - 2 * hole, 1e-2);
}

TEST_F(FollowedTrims, OutlinesGoWhereTheirCurvesGo) {
    Stamp window(*sheet, 2, 2), hole(*sheet, 2, 2);
    hole.node.setScale(0.5, 0.5, 1);
    const std::unique_ptr<VoCurveOnSurface> first(sheet->firstCurveOnSurface()),
        second(first->nextCurveOnSurface());
    const VoCurveOnSurface* curves[] = {first.get(), second.get()};
    // Both curves bound one region: the window of 1 less the hole of 0.5 by 0.5 leaves 0.75.
    ASSERT_EQ(sheet->trim(2, curves), kSuccess);
    EXPECT_NEAR(area(), 0.75, 1e-3);
    window.place(5, 5, 3);
    EXPECT_NEAR(area(), 3, 1e-3) << "the hole lies beside it";
    {
        const VoUndoStep step("Into the window");
        // The translation leaves the scale alone, so the hole is still 0.25 when it comes to lie
        // in the window: 3 - 0.25 = 2.75.
        hole.node.setTranslation(5, 5, 0);
    }
    EXPECT_NEAR(area(), 2.75, 1e-3);
    for (const double before : {3., 0.75}) {
        VoUndo::undo();
        EXPECT_NEAR(area(), before, 1e-3);
    }
}

TEST_F(FollowedTrims, RegionsCutOneByOneGoOnFollowing) {
    Stamp stamps[] = {Stamp(*sheet, 2, 2), Stamp(*sheet, 5, 5), Stamp(*sheet, 8, 8)};
    std::vector<std::unique_ptr<VoCurveOnSurface>> drawn;
    drawn.emplace_back(sheet->firstCurveOnSurface());
    while (drawn.size() < std::size(stamps)) drawn.emplace_back(drawn.back()->nextCurveOnSurface());
    // Each call names one curve and adds its region to those kept before, so the total is 3 and
    // not what the last curve encloses.
    for (const auto& curve : drawn) {
        const VoCurveOnSurface* its = curve.get();
        ASSERT_EQ(sheet->trim(1, &its), kSuccess);
    }
    EXPECT_NEAR(area(), 3, 1e-3);
    // The surface is trimmed anew after many small changes, not just one. At width 3 the squares
    // touch in x but lie at different heights, so all three count in full.
    for (const double width : {1.5, 2., 3.})
        for (Stamp& stamp : stamps) stamp.node.setScale(width, 1, 1);
    EXPECT_NEAR(area(), 9, 1e-3);
    // The other two keep their 3 each and this one gives 1.
    stamps[1].place(2, 8, 1);
    EXPECT_NEAR(area(), 7, 1e-3);
    VoUndo::undo();
    EXPECT_NEAR(area(), 9, 1e-3);
}

/// What squares of this height leave of the sheet, however they lie over each other.
double areaBeside(const std::vector<std::array<double, 3>>& holes) {
    std::vector<double> lines[2] = {{0, 10}, {0, 10}};
    for (const auto& [x, y, width] : holes) {
        lines[0].insert(lines[0].end(), {x - width / 2, x + width / 2});
        lines[1].insert(lines[1].end(), {y - 0.5, y + 0.5});
    }
    for (auto& direction : lines) std::ranges::sort(direction);
    double area = 0;
    for (size_t i = 1; i < lines[0].size(); ++i)
        for (size_t k = 1; k < lines[1].size(); ++k) {
            // No edge runs through a cell, so its middle decides for all of it. Equal lines give
            // cells of no width, which add nothing.
            const double u = std::midpoint(lines[0][i - 1], lines[0][i]);
            const double v = std::midpoint(lines[1][k - 1], lines[1][k]);
            const auto isIn = [=](const auto& hole) {
                return std::abs(u - hole[0]) < hole[2] / 2 && std::abs(v - hole[1]) < 0.5;
            };
            if (std::ranges::none_of(holes, isIn))
                area += (lines[0][i] - lines[0][i - 1]) * (lines[1][k] - lines[1][k - 1]);
        }
    return area;
}

TEST_F(FollowedTrims, HolesMayCoverEachOtherForAWhile) {
    std::vector<std::array<double, 3>> holes = {{2, 2, 1}, {5, 5, 1}, {8, 8, 1}, {2, 8, 1}};
    std::vector<std::unique_ptr<Stamp>> stamps;
    for (const auto& [x, y, width] : holes) stamps.push_back(std::make_unique<Stamp>(*sheet, x, y, width));
    ASSERT_EQ(trim(2, 2), kSuccess);
    ASSERT_EQ(trim(5, 5), kSuccess);
    ASSERT_EQ(trim(9, 1, true), kSuccess) << "the other two at once, by what is kept";
    std::mt19937 random(1);
    // The engine starts from a fixed seed, so a step that fails can be repeated.
    const auto number = [&](double from, double to) {
        return std::uniform_real_distribution<double>(from, to)(random);
    };
    for (int step = 0; step < 200 && !HasFailure(); ++step) {
        const size_t i = random() % holes.size();
        // The braces fix the order of the three draws. With these ranges a square stays between 2
        // and 7 in x and 2.5 and 6.5 in y, on the sheet as areaBeside() needs it, and close enough
        // to the others to overlap them often.
        holes[i] = {number(3, 6), number(3, 6), number(0.5, 2)};
        stamps[i]->place(holes[i][0], holes[i][1], holes[i][2]);
        EXPECT_NEAR(area(), areaBeside(holes), 1e-2) << step;
    }
}

/// Most come near no other one, and are cut out alone.
TEST_F(FollowedTrims, ManyHolesAreCutOneByOne) {
    std::vector<std::array<double, 3>> holes;
    std::vector<std::unique_ptr<Stamp>> stamps;
    // Element k is the area with k holes, starting with the whole sheet. The way back at the end
    // reads the same list.
    std::vector<double> areas{100};
    std::mt19937 random(3);
    const auto number = [&](double from, double to) {
        return std::uniform_real_distribution<double>(from, to)(random);
    };
    while (holes.size() < 30) {
        const std::array<double, 3> next{number(1, 9), number(1, 9), number(0.2, 0.8)};
        const auto overlaps = [&](const auto& hole) {
            return std::abs(hole[0] - next[0]) < (hole[2] + next[2]) / 2 && std::abs(hole[1] - next[1]) < 1;
        };
        // The middle of the new square is where it will be picked, so it must not lie in a hole
        // that is already there.
        const auto hidesMiddle = [&](const auto& hole) {
            return std::abs(hole[0] - next[0]) < hole[2] / 2 && std::abs(hole[1] - next[1]) < 0.5;
        };
        // Of two that overlap, one piece is left. Three may leave more.
        if (std::ranges::count_if(holes, overlaps) > 1 || std::ranges::any_of(holes, hidesMiddle)) continue;
        holes.push_back(next);
        stamps.push_back(std::make_unique<Stamp>(*sheet, next[0], next[1], next[2]));
        ASSERT_EQ(trim(next[0], next[1]), kSuccess);
        areas.push_back(areaBeside(holes));
        ASSERT_NEAR(area(), areas.back(), 1e-3) << holes.size();
    }
    // Every seventh hole leaves the sheet and returns, which must restore the last area. The two
    // undos take back both placements, so the history ends with the last trim again.
    for (size_t i = 0; i < stamps.size(); i += 7) {
        const std::array<double, 3> place = std::exchange(holes[i], {-5, -5, 0.1});
        stamps[i]->place(-5, -5, 0.1);
        stamps[i]->place(place[0], place[1], place[2]);
        holes[i] = place;
        EXPECT_NEAR(area(), areas.back(), 1e-3) << i;
        VoUndo::undo(), VoUndo::undo();
    }
    // Each stamp left two steps, its placement and then its trim, so both are taken back in turn.
    // The loop counts down from 29 to 0 without the index running below zero in its body.
    for (size_t left = holes.size(); left-- > 0;) {
        VoUndo::undo();  // the trim
        EXPECT_NEAR(area(), areas[left], 1e-3) << left;
        VoUndo::undo();  // where the stamp was put
    }
}

/// A window is divided along a line, and then its surface gets other parameters: both pieces stay what they are.
TEST_F(FollowedTrims, PiecesStayWhereTheirSourceGetsOtherParameters) {
    using Change = VoStatusCode (*)(VoSurface*);
    const std::pair<const char*, Change> changes[] = {
        {"reversed in u", VoSurfaceExt::reverseDirectionU},
        {"reversed in v", VoSurfaceExt::reverseDirectionV},
        {"another range", [](VoSurface* its) { return VoSurfaceExt::reparameterizeUKnotVector(its, 0, 50); }},
        {"normalized", VoSurfaceExt::normalizeParameters},
        {"by lengths", [](VoSurface* its) { return VoSurfaceExt::reparameterizeArcLength(its, 1e-4); }},
    };
    const double from[] = {4, -1, 5}, to[] = {4, 11, 5}, down[] = {0, 0, -1};
    for (const auto& [name, change] : changes) {
        SCOPED_TRACE(name);
        VoCurve line;
        VoCurveNode cut;
        ASSERT_EQ(line.createLine(from, to), kSuccess);
        ASSERT_EQ(cut.create(&line), kSuccess);
        ASSERT_EQ(sheet->project(&cut, down, true), kSuccess);
        // The line at x = 4 divides the window into 3 and 4. It is drawn first, so the outline is
        // the next curve on the surface.
        Stamp window(*sheet, 4.5, 5, 7);  // from 1 to 8
        const std::unique_ptr<VoCurveOnSurface> first(sheet->firstCurveOnSurface()),
            outline(first->nextCurveOnSurface());
        const VoCurveOnSurface* its = outline.get();
        // The trim uses the outline alone. The line has no effect until the regions are extracted,
        // which makes two surfaces of them.
        ASSERT_EQ(sheet->trim(1, &its), kSuccess);
        ASSERT_EQ(VoSurfaceExt::extractRegions(sheet.get()), kSuccess);
        expectPieces(3, 4);
        // The change is made to the source, while both surfaces are measured, so a piece that
        // depends on the source's parameters would show it here.
        EXPECT_EQ(change(sheet.get()), kSuccess);
        expectPieces(3, 4);
        beginAgain();
    }
}

/// A piece that was cut down would get all of its source's surface back.
TEST_F(FollowedTrims, PiecesThatAreCutDownStayWhatTheyAre) {
    using Cut = VoStatusCode (*)(VoSurface*);
    const std::pair<const char*, Cut> cuts[] = {
        {"trimmed", [](VoSurface* its) { return VoSurfaceExt::shrinkSrfFaces(its, false); }},
        {"untrimmed", [](VoSurface* its) { return VoSurfaceExt::shrinkSurface(its, 1); }},
    };
    for (const auto& [name, cutDown] : cuts) {
        SCOPED_TRACE(name);
        const Stamp window(*sheet, 5, 5, 6);
        ASSERT_EQ(trim(5, 5, true), kSuccess);
        // This square is drawn after the trim and isn't cut out itself. Extracting the regions
        // separates it, which gives 1 and 6 - 1 = 5.
        const Stamp middle(*sheet, 5, 5);
        ASSERT_EQ(VoSurfaceExt::extractRegions(sheet.get()), kSuccess);
        expectPieces(1, 5);
        const std::unique_ptr<VoDagNode> next(node.nextNode());
        ASSERT_TRUE(next && next->asSurfaceNodePtr());
        const std::unique_ptr<VoSurface> piece(next->asSurfaceNodePtr()->surface());
        EXPECT_EQ(cutDown(piece.get()), kSuccess);
        expectPieces(1, 5);
        // The sheet moves along the direction of the projection, so its curves fall on the same
        // places and the areas must stay.
        EXPECT_EQ(node.setTranslation(0, 0, 1), kSuccess);
        expectPieces(1, 5);
        beginAgain();
    }
}

/// What is left in the middle of a frame that was cut out has no curves but the frame's.
TEST_F(FollowedTrims, IslandsThatBecomeSurfacesAreGoneFromTheirs) {
    Stamp rim(*sheet, 5, 5), island(*sheet, 5, 5);
    rim.node.setScale(6, 6, 1);
    // The point lies in the frame between the squares of 1 and 36. Cutting it out leaves 64 around
    // it and the island of 1.
    ASSERT_EQ(trim(7, 5), kSuccess);
    ASSERT_EQ(VoSurfaceExt::extractRegions(sheet.get()), kSuccess);
    expectPieces(1, 64);
    // At 5.2 the curve still overlaps the island's old place, at 7 it is clear of it, and at 5 it
    // is back. In none of these may the island appear in the source again, since it is a surface
    // of its own by then.
    for (const double x : {5.2, 7., 5.}) {  // 7: beside the place where it was
        SCOPED_TRACE(x);
        island.place(x, 5, 1);
        expectPieces(1, 64);
    }
}

TEST_F(FollowedTrims, StayWhereTheirSurfaceIsReplaced) {
    const Stamp hole(*sheet, 2, 2);
    ASSERT_EQ(trim(2, 2), kSuccess);
    const double corners[][4] = {{0, 0, 0, 1}, {0, 10, 0, 1}, {10, 0, 0, 1}, {10, 10, 0, 1}};
    // The corners describe the same square each time and just the range of the parameters changes.
    // The hole has to keep its place in space for 99 to be left.
    for (const double end : {50., 1., 200.}) {
        const double knots[] = {0, 0, end, end};
        ASSERT_EQ(sheet->replace(1, 1, kOpen, kOpen, knots, knots, 2, 2, corners), kSuccess);
        EXPECT_NEAR(area(), 99, 1e-3) << end;
    }
}

/// Nor do uniform triangles follow an edge.
TEST_F(FollowedTrims, EdgesHaveWeightsWhereUsersWantThem) {
    VoRenderInfo looks;
    ASSERT_EQ(sheet->renderInfo(looks), kSuccess);
    // Adaptive triangles are switched off first, so that the trim can be seen to switch them on
    // and the undo to switch them off again.
    looks.adaptive = false;
    ASSERT_EQ(sheet->setRenderInfo(looks), kSuccess);
    double d[4];
    VoSurfaceExt::domain(sheet.get(), d);
    const double centre[] = {(d[0] + d[2]) / 2, (d[1] + d[3]) / 2, 0}, up[] = {0, 0, 1};
    // A tenth of the range is 1 on the sheet, so the circle takes away pi.
    const double radius = (d[2] - d[0]) / 10;
    zq_spline* const circle = zq_bs_cir_CrN(centre, radius, up, 2);
    DAG_create_curve_on_surface(VoFriend::getDagNode(&node), circle);
    for (const int allowed : {1, 0}) {
        VoSetInteger("mo_allow_rat_curves_surfaces", allowed);
        ASSERT_EQ(trim(5, 5), kSuccess);
        int count = 0;
        zq_for_ring_edges(DAG_get_first_trim_region(VoFriend::getDagNode(&node)), [&](const zq_tedge* edge) {
            // Edges without a curve in the parameters are passed over. One curve with weights is
            // enough for the check below.
            if (edge->pedge) count += MC_is_rational(edge->pedge->first, 0);
        });
        EXPECT_EQ(count > 0, allowed == 1);
        EXPECT_NEAR(area(), 100 - std::numbers::pi, 1e-2);
        EXPECT_EQ(sheet->renderInfo(looks), kSuccess);
        EXPECT_TRUE(looks.adaptive);
        // Besides restoring the look, this fills the hole, so the second round can pick the same
        // point.
        VoUndo::undo();
        EXPECT_EQ(sheet->renderInfo(looks), kSuccess);
        EXPECT_FALSE(looks.adaptive);
    }
}

/// The curve begins at a corner, next to which the search for it began.
TEST_F(FollowedTrims, CurvesDontTurnBackAtCorners) {
    const Stamp narrow(*sheet, 5.666, 1.653, 0.3648);
    ASSERT_EQ(trim(5.666, 1.653), kSuccess);
    EXPECT_NEAR(area(), 100 - 0.3648, 1e-3);
}

}  // namespace
