// Bodies that are united, cut out of each other and halved, as users do it: both are met, and what is to go is picked on each surface.
#include <functional>

#include "commands/construction/arrays.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/flange.h"
#include "commands/surfaces/extrude.h"
#include "commands/surfaces/intersect.h"
#include "edited_inputs.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_measure.h"
#include "patchwork_sheet.h"
#include "scene/flags.h"
#include "shapes/sweeps/revolve.h"
#include "united_bodies.h"

namespace {

using namespace scene_test;
using qxLinear::Point;

/// A square tool of four walls through a block: over its borders and back, as a round one does.
TEST_F(UnitedBodies, HaveAHoleWhereverTheToolGoesThrough) {
    // The tool stands out by 5 above and below, so its common part with the block is always as
    // high as the block. In the middle that is 20 x 20 x 20 = 8000, which leaves 112000.
    const Box block{{0, 0, 0}, {100, 60, 20}}, tool{{40, 20, -5}, {60, 40, 25}};
    Dag_node *const drawn = draw(block), *const walls = draw(tool, false);
    meet(walls, drawn);
    // A solid is negative inside. By default cut() drops what lies inside it, and with false what
    // lies outside: the block loses the hole, and the walls lose their ends.
    cut(drawn, tool), cut(walls, block, false);
    // At 45 the tool covers x from 85 to 105, of which 15 lie in the block: 120000 - 15 x 20 x 20
    // = 114000. At (-45, -22) it stands over a corner and takes 15 x 18 x 20 = 5400.
    for (const Point& by :
         {Point(), {20, 0, 0}, {45, 0, 0}, {0, 25, 0}, {-45, -22, 0}, {47, 0, 0}, {0, 0, 0}}) {
        edit([&] { moveTo(walls, by); });
        EXPECT_NEAR(volume(), 120000 - block.common(tool.moved(by)), 0.1) << by[0] << " " << by[1];
    }
    // Seven moves were made. Four steps back from the last one lead to the third, where the tool
    // stands at 45.
    for (int i = 0; i < 4; ++i) undo();
    EXPECT_NEAR(volume(), 120000 - block.common(tool.moved({45, 0, 0})), 0.1);
}

/// Two plates in a group: the tool goes through one, through both, and through the other one.
TEST_F(UnitedBodies, HaveAHoleInEachPlateThatTheToolComesTo) {
    const Box plate{{0, 0, 0}, {50, 60, 20}}, next{{60, 0, 0}, {110, 60, 20}},
        tool{{20, 20, -5}, {40, 40, 25}};
    Dag_node *const plates = draw(plate), *const walls = draw(tool, false);
    // The second plate's faces join the first one's group, so that a single meeting covers both
    // plates.
    for (Dag_node* const face : childrenOf(draw(next))) DAG_insert_below(plates, face);
    meet(walls, plates);
    // The tool stands in the first plate here, so nothing is ever picked on the second one. Its
    // hole has to follow from what was picked on the first.
    cut(plates, tool), cut(walls, plate, false);
    // At 25 the tool covers x from 45 to 65, and each plate loses 5 x 20 x 20 = 2000. At 50 it
    // stands in the second plate alone, which loses 8000.
    for (const double by : {25., 50., 27., 0., 23.}) {
        edit([&] { moveTo(walls, {by, 0, 0}); });
        const Box now = tool.moved({by, 0, 0});
        EXPECT_NEAR(volumes(), 120000 - plate.common(now) - next.common(now), 0.1) << by;
    }
}

/// A box stands over the edge of a plate. Moved in, its sole lies inside, and nothing is left of it there; below the plate it is whole.
TEST_F(UnitedBodies, LoseWhatLiesInTheOther) {
    const Box plate{{0, 0, 0}, {100, 60, 20}}, box{{90, 20, 10}, {110, 40, 40}};
    Dag_node *const drawn = draw(plate), *const other = draw(box);
    meet(other, drawn);
    cut(drawn, box), cut(other, plate);
    // At first 10 x 20 x 10 = 2000 are common to both, so 130000 remain. At -30 the box stands
    // fully over the plate and shares 4000. Lowered by 15 it reaches from z = -5 to 25, goes
    // through the plate's whole height and shares 4000 again.
    for (const Point& by : {Point(), {-30, 0, 0}, {3, 0, 0}, {0, 0, -15}, {-30, 0, 0}, {0, 0, 0}}) {
        edit([&] { moveTo(other, by); });
        EXPECT_NEAR(volume(), 120000 + 12000 - plate.common(box.moved(by)), 0.1) << by[0] << " " << by[2];
    }
}

/// The box stands over the block's border. Then it is turned a little, so that its outer wall crosses the block's in the middle.
TEST_F(UnitedBodies, AreCutWhereWallsCrossAtASmallAngle) {
    // The box shares z from 10 to 30 with the block, hence the factor 20 in the common volume.
    const Box block{{0, 0, 0}, {100, 60, 30}}, box{{20, 20, 10}, {60, 70, 50}};
    // As a boss the box keeps its outer parts. As a pocket it keeps the inner ones, and its own 40
    // x 50 x 40 isn't added.
    for (const bool isBoss : {true, false}) {
        Dag_node *const drawn = draw(block), *const other = draw(box);
        meet(other, drawn);
        cut(drawn, box), cut(other, block, isBoss);
        for (const double angle : {0.1, 0.25, 0.5, -0.25}) {
            edit([&] {
                DagTransform turned = DAG_transform_get(other);
                turned.rotation[2] = angle;
                for (const int i : {0, 1, 2}) turned.translation[i] = 0;
                // The middle of the box's outer wall, turned about the origin without any
                // translation. The move below then brings just this point to (40, 60) on the
                // block's wall, so the walls cross there at every angle.
                const Point wall = Point(40, 70, 0) * DAG_transform_to_matrix(turned);
                DAG_transform_set(other, turned);
                moveTo(other, {40 - wall[0], 60 - wall[1], 0});
            });
            // Half of the outer wall, 20 long, leans out over the block's border. With the side
            // wall it encloses a right triangle of legs 20 and 20 tan(angle). At 0.5 degrees that
            // is about 1.75, and 39965 are common.
            const double beyond = 20 * 20 * std::tan(std::abs(angle) * M_PI / 180) / 2,
                         common = (40 * 50 - beyond) * 20;
            EXPECT_NEAR(volume(), 180000 - common + (isBoss ? 40 * 50 * 40 : 0), 0.1)
                << angle << " " << isBoss;
        }
        // The next kind starts in a fresh scene, and the list of faces must not carry over those
        // of the last one.
        TearDown(), SetUp();
        faces.clear();
    }
}

/// The box's walls draw its outline on the plate, though its sole lies there: all that users need is there, and the status says so.
TEST_F(UnitedBodies, MayStandOnEachOther) {
    const Box plate{{0, 0, 0}, {100, 60, 20}}, box{{0, 0, 20}, {20, 20, 50}};
    // The places are inside the border, along one edge, in a corner, and half over the edge. In
    // the last one only 10 x 20 of the sole lies on the plate, and the rest of it has to stay.
    for (const Point& by : {Point(40, 20, 0), {0, 20, 0}, {0, 0, 0}, {-10, 20, 0}}) {
        Dag_node *const drawn = draw(plate), *const other = draw(box.moved(by));
        meet(other, drawn);
        // Child 5 is the top and child 4 the sole, and both lie at z = 20. A solid that ended
        // there too would leave it open whether they are inside, so the box is lowered by 1 and
        // the plate raised by 1 for the picks.
        cut(childrenOf(drawn)[5], box.moved(by + qxLinear::Vector(0, 0, -1)));
        cut(childrenOf(other)[4], Box{plate.low, {100, 60, 21}});
        EXPECT_NEAR(volume(), 120000 + 12000, 0.1) << by[0] << " " << by[1];
        // The bodies stay in the scene, but the next volume has to count the new pair alone.
        faces.clear();
    }
}

/// A box that stands in a block is pushed into it, and through it: its top and its sole come to lie in there, or come out.
TEST_F(UnitedBodies, LoseFacesThatWereNeverCut) {
    const Box block{{0, 0, 0}, {100, 60, 40}}, box{{40, 20, 30}, {60, 40, 50}};
    for (const bool isBoss : {true, false}) {
        SCOPED_TRACE(isBoss ? "boss" : "pocket");
        Dag_node *const drawn = draw(block), *const other = draw(box);
        meet(other, drawn);
        cut(drawn, box), cut(other, block, isBoss);
        // A boss adds its own 8000 and loses the common part; a pocket only takes the common part
        // away. At the start 20 x 20 x 10 = 4000 are common, which gives 244000 or 236000.
        const auto expect = [&](const Point& by) {
            const double common = block.common(box.moved(by));
            EXPECT_NEAR(volume(), isBoss ? 240000 + 8000 - common : 240000 - common, 0.1)
                << by[0] << " " << by[1] << " " << by[2];
        };
        // From the top right to the bottom it is cut where it was before, on the other side.
        std::vector<Point> places{{0, 0, -5},  {0, 0, -40},  {0, 0, 0}, {0, 0, -40}, {0, 0, 0},
                                  {0, 0, -45}, {50, 0, -15}, {0, 0, 0}, {50, 0, -5}, {0, 0, 0}};
        // From z = 15 to 35 no face of the boss is left, and the volume is the block's 240000.
        if (isBoss) places.insert(places.begin() + 1, {0, 0, -15});  // wholly inside
        for (const Point& by : places) edit([&] { moveTo(other, by); }), expect(by);
        // The first move stays: each undo is compared with the place before it, down to places[0].
        for (size_t i = places.size() - 1; i > 0; --i) undo(), expect(places[i - 1]);
        TearDown(), SetUp();
        faces.clear();
    }
}

/// The boss's top has gone, and its sole is back.
TEST_F(UnitedBodies, KnowInFilesWhatHasGone) {
    const Box block{{0, 0, 0}, {100, 60, 40}}, boss{{40, 20, 30}, {60, 40, 50}};
    std::vector<Dag_node*> bodies{draw(block), draw(boss)};
    meet(bodies[1], bodies[0]);
    cut(bodies[0], boss), cut(bodies[1], block);
    // The boss now reaches from z = -15 to 5. This state, with the top gone and the sole back, is
    // what goes into the file.
    edit([&] { moveTo(bodies[1], {0, 0, -45}); });
    std::vector<std::string> names;
    // Reading makes other nodes, so the bodies can only be found again by name. The names are
    // taken after the insertion, as they are then final for the file.
    for (Dag_node* const body : bodies)
        DAG_insert_beside(VO_getWorld(), body), names.emplace_back(DAG_get_name(body));
    VO_Universe* read = nullptr;
    commands_test::readBack(read);
    // The list still holds the faces that were drawn. Volumes from here on must come from the
    // faces that were read.
    faces.clear();
    for (size_t i = 0; i < bodies.size(); ++i) {
        ASSERT_TRUE(bodies[i] = commands_test::findNamed(names[i]));
        std::ranges::copy(childrenOf(bodies[i]), std::back_inserter(faces));
    }
    // The first place is the one in the file. At -42 the boss ends at z = 8 and shares 20 x 20 x 8
    // = 3200, which leaves 244800.
    for (const double by : {-45., 0., -42.}) {
        edit([&] { moveTo(bodies[1], {0, 0, by}); });
        EXPECT_NEAR(volume(), 240000 + 8000 - block.common(boss.moved({0, 0, by})), 0.1) << by;
    }
    // The undo steps concern nodes of the universe that was read, so they go before it does.
    // Afterwards the fixture's own universe is put back for TearDown.
    qxUndo::getInstalledManager()->clear();
    VO_freeUniverse(&read, false);
    VO_setUniverse(m_universe);
}

/// Its sole was left where nobody sees it.
TEST_F(UnitedBodies, KeepFacesThatUsersHaveLeft) {
    const Box block{{0, 0, 0}, {100, 60, 40}}, boss{{40, 20, 30}, {60, 40, 50}};
    Dag_node *const drawn = draw(block), *const other = draw(boss);
    constexpr int kSole = 4, kTop = 5;
    const std::vector<Dag_node*> walls = childrenOf(other);
    meet(other, drawn);
    cut(drawn, boss), cut(other, block);
    // The sole is shown although it lies at z = 30 inside the block. From then on it counts as
    // left by the user and must not be taken away, wherever the boss goes.
    DAG_set_disp_invisible(walls[kSole], false);
    for (const double by : {-40., 0.}) {
        edit([&] { moveTo(other, {0, 0, by}); });
        EXPECT_FALSE(DAG_is_trimmed_away(walls[kSole])) << by;
        // At -40 the top comes to z = 10 inside the block and goes. Back at 0 it stands at 50 and
        // is there again.
        EXPECT_EQ(DAG_is_trimmed_away(walls[kTop]), by != 0) << by;
    }
}

/// A round one with lids that were turned about their middle. Seen from there both sides of these are alike, however all of it stands.
TEST_F(UnitedBodies, KnowTheInsideOfTheirLids) {
    constexpr double kRadius = 10;
    const Box plate{{0, 0, 0}, {100, 60, 20}};
    // The largest of the three distances decides, so a point is inside only if it lies within the
    // radius and between both lids.
    const Solid boss = [=](const Point& at) {
        return std::max({std::hypot(at[0] - 95, at[1] - 30) - kRadius, 10 - at[2], at[2] - 40});
    };
    for (const double degrees : {20., 30., 70.}) {
        SCOPED_TRACE(degrees);
        Dag_node *const drawn = draw(plate), *const other = DAG_new_node("boss");
        DAG_insert_below(VO_getWorld(), other);
        const double foot[] = {95, 30, 10}, top[] = {95, 30, 40};
        DAG_insert_below(other, draw(zq_srf_cyl(foot, top, kRadius)));
        // Each lid is a ray from the middle to the rim, revolved about the upright axis. All
        // points of its inner end fall together in the middle.
        for (const double* middle : {foot, top}) {
            const double rim[] = {middle[0] + kRadius, middle[1], middle[2]}, above[] = {95, 30, 50};
            const ZqOwned<zq_spline> ray(zq_bs_line_2pt(middle, rim));
            DAG_insert_below(other, draw(zq_srf_rev_fit(ray.get(), middle, above)));
        }
        meet(other, drawn);
        cut(drawn, boss), cut(other, plate);
        Dag_node* const all = DAG_new_node("all");
        DAG_insert_below(VO_getWorld(), all);
        // Plate and boss hang in one group that is turned as a whole. The volume stays the same,
        // and the moves below still count along the plate's own x.
        for (Dag_node* const each : {drawn, other}) DAG_group_general(all, each, true, true);
        edit([&] {
            DagTransform turned = DAG_transform_get(all);
            turned.rotation[0] = degrees * M_PI / 180, turned.rotation[2] = M_PI / 2;
            DAG_transform_set(all, turned);
            MSG_send_dag_modified(all);
            MSG_send_update();
        });
        for (const double by : {-2., 3., -20., 0.}) {
            edit([&] { moveTo(other, {by, 0, 0}); });
            // The axis stands at 95 + by and the plate ends at 100. At -20 that would be 25,
            // beyond the radius, and acos of 2.5 is no number; capped at 10 it gives nothing
            // beside the plate.
            const double far = std::min(5 - by, kRadius);  // from its middle to the plate's edge
            // The segment of the circle beyond the plate's edge. At 0 the edge is 5 from the axis,
            // and the segment is about 61.4.
            const double beside =
                kRadius * kRadius * std::acos(far / kRadius) - far * std::sqrt(kRadius * kRadius - far * far);
            const double round = M_PI * kRadius * kRadius;
            // Above the plate 20 of the boss's height count in full. Between z = 10 and 20 only
            // the segment beside the plate adds anything: about 126897 at 0.
            EXPECT_NEAR(volume(), 120000 + 20 * round + 10 * beside, 5) << by;
        }
        TearDown(), SetUp();
        faces.clear();
    }
}

/// The sheet leaves the block's top or its bottom altogether, and these are whole by then, or gone.
TEST_F(UnitedBodies, AreHalvedByALeaningSheet) {
    const Box block{{0, 0, 0}, {100, 60, 40}};
    // These corners span the plane x = z + 30, which meets the bottom at x = 30 and the top, at z
    // = 40, at x = 70.
    const double corner[] = {-200, -10, -230}, along[] = {300, -10, 270}, aside[] = {-200, 70, -230};
    Dag_node *const drawn = draw(block), *const sheet = draw(zq_srf_pln(corner, along, aside));
    // A face without trims is either whole or gone, and only the flag tells which. The 6000 is the
    // size of bottom and top, so this doesn't fit the side walls.
    const auto areaOf = [&](int child) {
        Dag_node* const face = childrenOf(drawn)[child];
        if (!DAG_get_first_trim_region(face)) return DAG_is_trimmed_away(face) ? 0. : 6000.;
        double area = 0;
        // A face may have been parted into several regions, which hang in a ring, so their areas
        // are added up.
        zq_for_ring(DAG_get_first_trim_region(face),
                    [&](const zq_face* its) { area += zq_mp_area_fac(its, 1e-6); });
        return area;
    };
    meet(sheet, drawn);
    cut(
        drawn, [](const Point& at) { return at[0] - 30 - at[2]; }, false);  // to the right of it
    constexpr int kBottom = 4, kTop = 5;
    // The move, then how far bottom and top reach in x. At -40 the sheet meets the bottom's plane
    // at -10, so that face is gone; at 40 it meets the top's plane at 110, and the top is whole.
    for (const auto& [by, bottom, top] :
         {std::array{0., 30., 70.}, {-40., 0., 30.}, {0., 30., 70.}, {40., 70., 100.}, {-20., 10., 50.}}) {
        edit([&] { moveTo(sheet, {by, 0, 0}); });
        EXPECT_NEAR(areaOf(kBottom), 60 * bottom, 1e-3) << by;
        EXPECT_NEAR(areaOf(kTop), 60 * top, 1e-3) << by;
    }
}

/// It comes to faces that it hasn't met before, and leaves others. On round ones their seam parts its line, or doesn't.
TEST_F(UnitedBodies, StayClosedWhereverALeaningSheetHalvesThem) {
    constexpr double kHigh = 40, kRadius = 50;
    const Box block{{0, 0, 0}, {100, 60, kHigh}};
    const Solid can = [=](const Point& at) {
        return std::max({std::hypot(at[0] - kRadius, at[1] - 30) - kRadius, -at[2], at[2] - kHigh});
    };
    const auto drawCan = [&] {
        Dag_node* const group = DAG_new_node("can");
        DAG_insert_below(VO_getWorld(), group);
        const double foot[] = {kRadius, 30, 0}, top[] = {kRadius, 30, kHigh}, above[] = {kRadius, 30, 100};
        DAG_insert_below(group, draw(zq_srf_cyl(foot, top, kRadius)));
        for (const double* middle : {foot, top}) {
            const double rim[] = {2 * kRadius, 30, middle[2]};
            const ZqOwned<zq_spline> ray(zq_bs_line_2pt(middle, rim));
            DAG_insert_below(group, draw(zq_srf_rev_fit(ray.get(), middle, above)));
        }
        return group;
    };
    // The area of a level section to the left of x. For the can it is a segment of the circle: x =
    // 0 gives far = 50 and nothing, x = 50 half the disc, and x = 100 gives far = -50 and the full
    // disc. Clamping keeps acos in its range beyond these.
    const auto areaUpTo = [=](bool isRound, double x) {
        if (!isRound) return 60 * std::clamp(x, 0., 100.);
        const double far = std::clamp(kRadius - x, -kRadius, kRadius);
        return kRadius * kRadius * std::acos(far / kRadius) - far * std::sqrt(kRadius * kRadius - far * far);
    };
    for (const bool isRound : {false, true}) {
        SCOPED_TRACE(isRound ? "can" : "block");
        // These corners span the plane x = z + 40.
        const double corner[] = {-200, -40, -240}, along[] = {300, -40, 260}, aside[] = {-200, 100, -240};
        Dag_node *const drawn = isRound ? drawCan() : draw(block), *const sheet =
                                                                       draw(zq_srf_pln(corner, along, aside));
        meet(sheet, drawn);
        cut(
            drawn, [](const Point& at) { return at[0] - 40 - at[2]; }, false);  // to the right of it
        // The sheet keeps only what lies in the body and so closes the cut. The conversion to
        // Solid gives both branches one type.
        cut(sheet, isRound ? can : Solid(block), false);
        // At -50 the sheet runs from x = -10 at the bottom to 30 at the top and has left the
        // bottom. At -70 only the upper 10 of the height are left under it, which is 60 x 10 x 10
        // / 2 = 3000 for the block.
        for (const double by : {0., -20., -50., -70., 15., -50., 0.}) {
            edit([&] { moveTo(sheet, {by, 0, 0}); });
            constexpr int kSlices = 4000;
            double wanted = 0;
            // Level slices are summed at their middle height. For the block at 0 the edge runs
            // from 40 to 80, 60 on average, which makes 60 x 60 x 40 = 144000.
            for (int i = 0; i < kSlices; ++i)
                wanted += areaUpTo(isRound, 40 + by + kHigh * (i + 0.5) / kSlices) * kHigh / kSlices;
            EXPECT_NEAR(volume(), wanted, 1e-4 * wanted + 1) << by;
        }
        TearDown(), SetUp();
        faces.clear();
    }
}

/// Beside them it cuts nothing. They are whole where their side was left, and else as both last met: no face is missing then, or cut alone.
TEST_F(UnitedBodies, StayClosedWhereASheetHasLeftThem) {
    prism({{0, 0, 0}, {100, 0, 0}, {100, 20, 0}, {50, 20, 0}, {50, 40, 0}, {0, 40, 0}}, 30);
    Dag_node* const stairs = make("stairs");
    for (Dag_node* const each : faces) DAG_group_general(stairs, each, true, true);
    const double corner[] = {-50, 10, -50}, along[] = {150, 10, -50}, aside[] = {-50, 10, 80};
    Dag_node* const sheet = draw(zq_srf_pln(corner, along, aside));
    meet(sheet, stairs, false);
    // The sheet stands at y = 10, and what lies beyond it goes. The sheet itself isn't cut, so the
    // areas below leave the opening out.
    cut(stairs, [](const Point& at) { return 10 - at[1]; });
    const auto expect = [&](double area) {
        double sum = 0;
        for (Dag_node* const face : childrenOf(stairs)) {
            // The faces are copied in world coordinates, and each copy is handed to an owner that
            // frees it after measuring. Hidden faces count as gone.
            std::vector<zq_face*> left;
            if (!DAG_get_disp_invisible(face)) MO_copy_world_faces(DagNodeInstance(face), left);
            for (zq_face* const each : left) sum += zq_mp_area_fac(ZqOwnedFaces(each).get(), 1e-6);
        }
        EXPECT_NEAR(sum, area, 0.1);
    };
    // The L has an area of 3000 and a border of 280, so whole it has 2 x 3000 + 280 x 30 = 14400.
    // Up to y = 10 it has 2 x 1000 + 120 x 30 = 5600, and up to y = 30 it has 2 x 2500 + 210 x 30
    // = 11300.
    constexpr double kWhole = 14400, kLow = 5600, kHigh = 11300;
    // At y = 110 the stairs lie wholly on the side that was left, so they are whole. At y = -90
    // they would lie on the other side, and keep the form of the last real cut instead. At 300 the
    // sheet is beside them in x, and the cut at y = 30 still holds, not the whole form that came
    // between.
    const std::pair<Point, double> steps[] = {
        {{0, 0, 0}, kLow},     {{0, 100, 0}, kWhole}, {{0, -100, 0}, kLow}, {{0, 20, 0}, kHigh},
        {{0, -100, 0}, kHigh}, {{0, 100, 0}, kWhole}, {{300, 0, 0}, kHigh}, {{0, 0, 0}, kLow}};
    for (const auto& [by, area] : steps) {
        SCOPED_TRACE(testing::Message() << by[0] << " " << by[1]);
        edit([&] { moveTo(sheet, by); });
        expect(area);
    }
    // Seven undos lead back through the same areas. This also covers the steps that left the form
    // as it was, since their outcome depends on what came before.
    for (size_t i = std::size(steps) - 1; i > 0; --i) undo(), expect(steps[i - 1].second);
}

/// It has cut the step's face, comes to lie in that, and moves on.
TEST_F(UnitedBodies, AreHalvedWhereASheetHasLainInAFace) {
    prism({{0, 0, 0}, {100, 0, 0}, {100, 20, 0}, {50, 20, 0}, {50, 40, 0}, {0, 40, 0}}, 30);
    Dag_node* const stepped = make("stepped");
    for (Dag_node* const each : faces) DAG_group_general(stepped, each, true, true);
    const Solid inside = [](const Point& at) {
        // The step is in the fourth term: up to x = 50 the body is 40 deep, and beyond it 20.
        return std::max({-at[0], -at[1], -at[2], at[0] - 100, at[1] - (at[0] < 50 ? 40 : 20), at[2] - 30});
    };
    const double corner[] = {75, -150, -50}, along[] = {75, 150, -50}, up[] = {75, -150, 80};
    Dag_node* const sheet = draw(zq_srf_pln(corner, along, up));
    meet(sheet, stepped);
    // Left of x = 75 remain 50 x 40 x 30 + 25 x 20 x 30 = 75000.
    cut(stepped, [](const Point& at) { return 75 - at[0]; }), cut(sheet, inside, false);
    EXPECT_NEAR(volume(), 75000, 0.1);
    for (const double height : {20., 19., 30., 20., 10.}) {
        edit([&] {
            DagTransform transform = DAG_transform_get(sheet);
            // Turned by 90 about z the sheet's plane x = 75 becomes y = 75, so height - 75 brings
            // it to y = height. The side that was left of it is now the one with the smaller y.
            transform.rotation[2] = 90;
            DAG_transform_set(sheet, transform);
            moveTo(sheet, {0, height - 75, 0});
        });
        // Up to y = 20 each unit of depth holds 100 x 30, and beyond it 50 x 30. At 20 the sheet
        // lies in the step's face itself, and the volume is just 60000.
        EXPECT_NEAR(volume(), 3000 * std::min(height, 20.) + 1500 * std::max(height - 20, 0.), 0.1) << height;
    }
}

/// At first it lies where the boss stands on the block, so that users cut nothing there: they hide what lies on one side.
TEST_F(UnitedBodies, AreHalvedBySheetsThatLayBetweenThem) {
    // The boss reaches 10 deep into the block and 20 above it, so the united body has 120000 + 20
    // x 400 = 128000.
    const Box block{{0, 0, 0}, {100, 60, 20}}, boss{{40, 10, 10}, {50, 50, 40}};
    for (const bool isBlockLeft : {false, true}) {
        SCOPED_TRACE(isBlockLeft);
        Dag_node *const below = draw(block), *const above = draw(boss), *const both = make("both");
        meet(above, below);
        cut(below, boss), cut(above, block);
        for (Dag_node* const each : {below, above}) DAG_group_general(both, each, true, true);
        // The sheet lies at z = 20, in the plane of the block's top.
        const double corner[] = {-200, -200, 20}, along[] = {300, -200, 20}, aside[] = {-200, 300, 20};
        Dag_node* const sheet = draw(zq_srf_pln(corner, along, aside));
        auto made = std::make_unique<Intersect>();
        made->first = sheet, made->target = both, made->isOnBoth = true, made->tolerance = 1e-3;
        // The command is expected to end with status 1 here rather than 0.
        install(std::move(made), 1);  // it lies in a face
        // To keep the lower part, the boss's faces are hidden. To keep the upper part, the block's
        // are, except its top: this alone has its lowest point above 19, and it belongs to both
        // sides for now.
        for (Dag_node* const face : childrenOf(isBlockLeft ? above : below))
            if (!(zq_box(MO_copy_world_surface(face).get())->min[2] > 19 && !isBlockLeft))
                DAG_set_disp_invisible(face, true);
        cut(
            sheet,
            [&](const Point& at) {
                // The sheet is level, so x and y are enough to tell what lies over the block.
                return std::max({-at[0], -at[1], at[0] - 100, at[1] - 60});
            },
            false);
        for (const double height : {15., 30., 5., 15.}) {
            edit([&] { moveTo(sheet, {0, 0, height - 20}); });
            // The volume below the sheet. At 15 that is 90000, with 38000 above it; at 30 it is
            // 120000 + 4000 below and 4000 above. What is expected depends on the side that was
            // kept.
            const double left = 6000 * std::min(height, 20.) + 400 * std::max(height - 20, 0.);
            EXPECT_NEAR(volume(), isBlockLeft ? left : 128000 - left, 0.1) << height;
        }
        TearDown(), SetUp();
        faces.clear();
    }
}

/// Only one of its walls was cut, so the sheet is no knife for all of it.
TEST_F(UnitedBodies, KeepFacesWholeBesideThoseThatWereLeftSo) {
    const double corner[] = {-200, -10, -240}, along[] = {300, -10, 260}, aside[] = {-200, 70, -240};
    Dag_node *const drawn = draw(Box{{0, 0, 0}, {100, 60, 40}}), *const sheet =
                                                                     draw(zq_srf_pln(corner, along, aside));
    const std::vector<Dag_node*> walls = childrenOf(drawn);
    meet(sheet, drawn);
    // The sheet runs from x = 40 at the bottom to 80 at the top, and only one of the walls along x
    // is picked.
    cut(
        walls[2], [](const Point& at) { return at[0] - 40 - at[2]; }, false);
    // Now the plane is x = z - 10, so the sheet also crosses the wall at x = 0, at z = 10, which
    // it didn't touch before. The picked wall is still cut, and no other may be.
    edit([&] { moveTo(sheet, {-50, 0, 0}); });
    EXPECT_TRUE(DAG_get_first_trim_region(walls[2]));
    for (const int whole : {0, 1, 3, 4, 5}) EXPECT_FALSE(DAG_get_first_trim_region(walls[whole])) << whole;
}

/// Spokes end on the hub that they are cut out of, and so do their copies. The seam of the hub runs through the first one, or beside it.
TEST_F(UnitedBodies, HaveAHoleForEachSpoke) {
    constexpr double kHub = 30, kWide = 8, kThick = 5;
    // All spokes as one solid. For each one the point is turned into its frame: across it and in z
    // the ellipse decides, and along it only the outward half counts, or the spoke would also come
    // out on the far side of the hub. The smallest value wins, and no spokes at all leave
    // everything outside.
    const auto spokes = [](int count) -> Solid {
        return [=](const Point& at) {
            double out = HUGE_VAL;
            for (int i = 0; i < count; ++i) {
                const double angle = 2 * M_PI * i / count, c = std::cos(angle), s = std::sin(angle);
                const double ring = std::hypot((at[1] * c - at[0] * s) / kWide, at[2] / kThick) - 1;
                out = std::min(out, std::max(kThick * ring, -(at[0] * c + at[1] * s)));
            }
            return out;
        };
    };
    const Solid inHub = [](const Point& at) { return std::hypot(at[0], at[1]) - kHub; };
    for (const double seam : {0., 30.})
        for (const bool isArrayFirst : {true, false}) {
            SCOPED_TRACE(testing::Message() << seam << (isArrayFirst ? ", array first" : ""));
            const double foot[] = {0, 0, -20}, top[] = {0, 0, 20}, start[] = {10, 0, 0}, out[] = {1, 0, 0},
                         wide[] = {0, kWide, 0}, thick[] = {0, 0, kThick};
            Dag_node* const hub = draw(zq_srf_cyl(foot, top, kHub));
            DagTransform turned = DAG_transform_get(hub);
            turned.rotation[2] = seam * M_PI / 180;
            DAG_transform_set(hub, turned);
            const ZqOwned<zq_spline> outline(zq_bs_ell(start, wide, thick, 0, 2 * M_PI));
            // The spoke begins at x = 10, deep in the hub of radius 30, so that it still reaches
            // the wall when the hub shrinks to 24.
            Dag_node* const spoke = draw(zq_srf_extr_bs(outline.get(), out, 100, 0, 1));
            GridArray* wheel = nullptr;
            // The array is made either before the spoke is cut, so that the cut has to reach
            // existing copies, or after it, so that the copies are made from a cut spoke. Both
            // orders have to end alike.
            const auto array = [&] {
                auto made = std::make_unique<GridArray>();
                made->sources = {spoke};
                made->type = GridPlaces::Polar, made->turnsCopies = true, made->isAtCentre = false;
                made->count[1] = 5, made->spacing[0] = 0, made->spacing[1] = 72;
                wheel = &install(std::move(made));
                meet(wheel->group, hub, false);
            };
            if (isArrayFirst) array();
            meet(spoke, hub);
            cut(spoke, inHub);
            if (!isArrayFirst) array();
            cut(hub, spokes(5));
            const auto areaOf = [](Dag_node* node) {
                return zq_mp_area_fac(DAG_get_first_trim_region(node), 1e-6);
            };
            // The hub's wall has 2 pi x 30 x 40, about 7540, and what is missing is shared by five
            // holes. Each is a little larger than the flat ellipse of pi x 8 x 5 = 125.7, as the
            // wall is curved.
            const double whole = 2 * M_PI * kHub * 40, hole = (whole - areaOf(hub)) / 5;
            EXPECT_NEAR(hole, 126.81, 0.01);
            for (const int count : {3, 7, 5}) {
                edit([&] {
                    MO_cmd_edit(wheel->command(), [=](BaseCommand& object) {
                        auto& its = static_cast<GridArray&>(object);
                        // Count and angle change in one edit, so that the spokes stay evenly
                        // spread: 3 at 120 degrees, 7 at about 51.4.
                        its.count[1] = count, its.spacing[1] = 360. / count;
                        return true;
                    });
                    MSG_send_update();
                });
                EXPECT_NEAR(areaOf(hub), whole - count * hole, 0.01) << count;
            }
            // All of them end on a smaller hub.
            edit([&] {
                const double scale[] = {0.8, 0.8, 1};
                DagTransform smaller = DAG_transform_get(hub);
                std::ranges::copy(scale, smaller.scale);
                DAG_transform_set(hub, smaller);
                MSG_send_dag_modified(hub);
                MSG_send_update();
            });
            // Five places are one spoke and four copies. Each copy has to be as long as the spoke
            // that was cut itself, so they all reach the smaller hub.
            for (int i = 0; i < 4; ++i) EXPECT_NEAR(areaOf(wheel->copies[i]), areaOf(spoke), 1e-3);
        }
}

/// Something goes along the upper rim alone. Over a plate's border both rims are one line, and the bore goes on to the next plate.
TEST_F(UnitedBodies, KeepWhatGoesAlongOneRimOfABore) {
    using Results = std::vector<Output<Dag_node*>>;
    struct Reader {
        const char* name;
        // Builds something along the given edges and returns the list of its results. It is a
        // reference, so it shows what the command holds after later moves too.
        std::function<const Results&(const std::vector<MoContact>&)> goAlong;
        double within;  ///< rounds end askew on the plate's side
    };
    const Reader readers[] = {{"round",
                               [this](const auto& rim) -> const Results& {
                                   for (const MoContact& its : rim) edges.emplace_back(its, 2);
                                   run();
                                   return round->fillets;
                               },
                               0.05},
                              {"bead",
                               [](const auto& rim) -> const Results& {
                                   auto made = std::make_unique<TubularOffset>();
                                   made->edges.assign(rim.begin(), rim.end()), made->radius.add(0, 0.5);
                                   return install(std::move(made)).tubes;
                               },
                               1e-3},
                              {"wall",
                               [](const auto& rim) -> const Results& {
                                   auto made = std::make_unique<Draft>();
                                   made->curves.assign(rim.begin(), rim.end());
                                   made->angle.add(0, 0), made->height.add(0, 2);
                                   return install(std::move(made)).walls;
                               },
                               1e-3}};
    const Box plate{{0, 0, 0}, {100, 60, 20}}, next{{0, 80, 0}, {100, 140, 20}};
    const double from[] = {50, 30, -5}, to[] = {50, 30, 25};
    const Solid bore = [](const Point& at) { return std::hypot(at[0] - 50, at[1] - 30) - 8; };
    for (const auto& [name, goAlong, within] : readers) {
        SCOPED_TRACE(name);
        Dag_node *const drawn = draw(plate), *const other = draw(next), *const all = make("plates");
        for (Dag_node* const each : {drawn, other}) DAG_group_general(all, each, true, true);
        Dag_node* const wall = draw(zq_srf_cyl(from, to, 8));
        meet(wall, all);
        cut(drawn, bore), cut(wall, plate, false);
        std::vector<MoContact> rim;
        Dag_node* const top = childrenOf(drawn)[5];
        // The top's ring has the plate's outer border as well as the bore's rim. The border is at
        // least 22 away from the bore's wall, so a distance below 1 picks the rim alone.
        zq_for_ring_edges(DAG_get_first_trim_region(top), [&](zq_tedge* edge) {
            const MoContact its(DagNodeInstance(top), edge);
            if (bore(its.evaluateEnd(MoContact::Start)->point) < 1) rim.push_back(its);
        });
        const Results& results = goAlong(rim);
        // The results are collected anew on each call, as a rim may fall into another number of
        // parts when the bore moves.
        const auto area = [&] {
            return PatchworkTrims::areaOf(std::vector<Dag_node*>(results.begin(), results.end()));
        };
        const double whole = area();
        // If nothing had been built, any share of it would fit.
        EXPECT_GT(whole, 0);
        // At 26 the bore's middle is at y = 56, 4 from the border at 60. With radius 8 the arc
        // outside spans 2 acos(4 / 8) = 120 degrees, so 2/3 of the rim remain. At 80 the bore is
        // wholly in the second plate, and at 54 it stands 4 inside that plate's border.
        for (const auto& [by, share] :
             {std::pair(26., 2 / 3.), {0., 1.}, {26., 2 / 3.}, {80., 1.}, {54., 2 / 3.}, {0., 1.}}) {
            edit([&] { moveTo(wall, {0, by, 0}); });
            EXPECT_NEAR(area(), share * whole, (share < 1 ? within : 1e-3) * whole) << by;
        }
        TearDown(), SetUp();
        faces.clear(), edges.clear();
    }
}

/// A groove ends on the body, and its copies do so when they have run again: until then wider ones don't reach its wall.
TEST_F(UnitedBodies, HaveAsManyGroovesAsTheirToolHoweverWideItGets) {
    // The groove's axis lies just outside the wall, 15.5 from the middle of a body with radius 15,
    // so a tool of radius 1.5 cuts only a shallow groove.
    constexpr double kRadius = 15, kHeight = 12, kAway = 15.5;
    const double foot[] = {0, 0, 0}, top[] = {0, 0, kHeight}, rim[] = {kRadius, 0, kHeight},
                 start[] = {kAway, 0, 0}, end[] = {kAway, 0, 20};
    const ZqOwned<zq_spline> spoke(zq_bs_line_2pt(rim, top));
    const auto circleOf = [&](double radius) {
        const double normal[] = {0, 0, 1}, first[] = {kAway + radius, 0, 0};
        return zq_bs_carc_ang(start, normal, radius, first, 0, 2 * M_PI);
    };
    Dag_node *const body = make("body"), *const wall = draw(zq_srf_cyl(foot, top, kRadius)),
                    *const lid = draw(MO_revolve_surface(*spoke, {}, {}, 1e-6).release()),
                    *const section = add(circleOf(1.5)), *const way = add(zq_bs_line_2pt(start, end));
    auto pulled = std::make_unique<Extrude>();
    pulled->shape = on(section), pulled->path = on(way), pulled->form = ExtrudeForm::Flat;
    Dag_node* const groove = install(std::move(pulled)).surface;
    for (Dag_node* const part : {wall, lid}) DAG_group_general(body, part, true, true);
    auto made = std::make_unique<GridArray>();
    made->sources = {groove};
    // Four places at 90 degrees, the groove itself being the first.
    made->type = GridPlaces::Polar, made->turnsCopies = true, made->isAtCentre = false;
    made->count[1] = 4, made->spacing[0] = 0, made->spacing[1] = 90;
    GridArray& ring = install(std::move(made));
    meet(groove, body), meet(ring.group, body, false);
    cutAtOnce(
        groove,
        [](const Point& at) {
            return std::max({std::hypot(at[0], at[1]) - kRadius, -at[2], at[2] - kHeight});
        },
        false);
    // The absolute values fold the four grooves onto two, one on each axis, so one function picks
    // them all at once.
    cutAtOnce(body, [](const Point& at) {
        const double x = std::abs(at[0]), y = std::abs(at[1]);
        return std::min(std::hypot(x - kAway, y), std::hypot(x, y - kAway)) - 1.5;
    });
    // The law of cosines gives the angle at the body's axis between a groove's middle and its edge
    // on the wall: for radius 1.5 about 0.0928. Each groove takes twice that from the full turn,
    // and four leave about 997 of the wall.
    const auto expectGrooves = [&](int count, double radius) {
        const double half = std::acos((kRadius * kRadius + kAway * kAway - radius * radius) /
                                      (2 * kRadius * kAway)),
                     left = 2 * (M_PI - count * half);
        double area = 0;
        zq_for_ring(DAG_get_first_trim_region(wall),
                    [&](const zq_face* face) { area += zq_mp_area_fac(face, 1e-6); });
        EXPECT_NEAR(area, left * kRadius * kHeight, 0.01) << count << " of " << radius;
    };
    MSG_send_update();
    expectGrooves(4, 1.5);
    edit([&] {
        MO_cmd_edit(ring.command(), [](BaseCommand& object) {
            auto& its = static_cast<GridArray&>(object);
            its.count[1] = 5, its.spacing[1] = 72;
            return true;
        });
        MSG_send_update();
    });
    expectGrooves(5, 1.5);
    for (const double radius : {2., 1., 1.5}) {
        // Only the section is replaced. The groove, its copies and the cuts in the body have to
        // follow from it in a single update.
        edit([&] {
            DAG_replace_zq_spline(section, circleOf(radius));
            MSG_send_update();
        });
        expectGrooves(5, radius);
    }
}

/// They stand on its top, as extruded lines do, and have no sole.
class BossesOnAPlate : public UnitedBodies {
 protected:
    static constexpr Box kPlate{{0, 0, 0}, {100, 60, 20}}, kBoss{{60, 20, 20}, {80, 40, 35}};
    // The smaller value wins, so this is inside wherever either box is.
    static double body(const Point& at) { return std::min(kPlate(at), kBoss(at)); }

    // Draws plate and boss, cuts the plate's top open beneath the boss and puts both into one
    // group. The boss has four walls, so its lid becomes child 4. For the pick it is lowered by 1,
    // since its foot lies exactly in the plate's top.
    Dag_node* drawBody() {
        Dag_node* const all = make("all");
        plate = draw(kPlate), boss = draw(kBoss, false);
        const double corner[] = {60, 20, 35}, along[] = {80, 20, 35}, aside[] = {60, 40, 35};
        DAG_insert_below(boss, draw(zq_srf_pln(corner, along, aside)));
        meet(boss, plate);
        cut(plate, kBoss.moved({0, 0, -1}));
        for (Dag_node* const each : {plate, boss}) DAG_group_general(all, each, true, true);
        return all;
    }
    Dag_node *plate = nullptr, *boss = nullptr;

    /// Upright, at x = 0
    Dag_node* drawSheet() {
        const double corner[] = {0, -200, -200}, along[] = {0, 200, -200}, up[] = {0, -200, 200};
        return draw(zq_srf_pln(corner, along, up));
    }
    /// What lies to the right of the sheet goes.
    void halve(Dag_node* whole, const Solid& solid, Dag_node* sheet, double x) {
        moveTo(sheet, {x, 0, 0});
        meet(sheet, whole);
        for (Dag_node* const part : childrenOf(whole))
            cut(
                part, [=](const Point& at) { return at[0] - x; }, false);
        cut(sheet, solid, false);
    }
};

TEST_F(BossesOnAPlate, KeepTheirHolesWhereBothAreHalved) {
    Dag_node* const all = drawBody();
    // The sheet goes through the middle of the boss, and so through the hole beneath it: 84000 of
    // the plate and 3000 of the boss remain.
    halve(all, body, drawSheet(), 70);
    EXPECT_NEAR(volume(), 70 * 60 * 20 + 10 * 20 * 15, 0.1);
}

/// It leaves the boss's lid, and comes to the plate's top.
TEST_F(BossesOnAPlate, AreLeftByADrillAtOnce) {
    const double from[] = {70, 30, -5}, to[] = {70, 30, 50};
    Dag_node *const all = drawBody(), *const drill = draw(zq_srf_cyl(from, to, 3));
    const Solid inDrill = [](const Point& at) { return std::hypot(at[0] - 70, at[1] - 30) - 3; };
    meet(drill, all);
    // The plate's top is open beneath the boss, so the drill meets only these two faces here.
    cut(childrenOf(plate)[4], inDrill), cut(childrenOf(boss)[4], inDrill);  // bottom and lid
    cut(drill, body, false);
    // At -50 the drill stands at x = 20, beside the boss. It leaves the lid whole and needs a hole
    // in the plate's top, where none was picked. It then goes through 20 of material instead of
    // 35.
    for (const double by : {0., -50., 0.}) {
        edit([&] { moveTo(drill, {by, 0, 0}); });
        EXPECT_NEAR(volume(), 126000 - M_PI * 9 * (by == 0 ? 35 : 20), 1) << by;
    }
}

/// Drills that are cut themselves go while their holes still know them.
TEST_F(UnitedBodies, LoseTheHolesOfDrillsThatGo) {
    const double from[] = {20, 30, -5}, to[] = {20, 30, 25};
    const Box plate{{0, 0, 0}, {100, 60, 20}};
    Dag_node *const drawn = draw(plate), *const drill = make("drill");
    DAG_insert_below(drill, draw(zq_srf_cyl(from, to, 3)));
    auto made = std::make_unique<GridArray>();
    made->sources = {drill}, made->count[0] = 4;
    GridArray& row = install(std::move(made));
    // A new count makes or removes copies, so the faces are collected again before each
    // measurement; the old list could name walls that have gone.
    const auto lookAgain = [&] {
        faces = childrenOf(drawn);
        for (const Dag_node* copy : childrenOf(row.group))
            for (Dag_node* const wall : childrenOf(copy)) faces.push_back(wall);
    };
    meet(row.group, drawn);
    cut(drawn, [](const Point& at) {
        double out = HUGE_VAL;
        // The copies stand at 40, 60 and 80. The drill itself, at 20, isn't in the group that
        // meets the plate, which is why count - 1 holes are expected.
        for (const int x : {40, 60, 80}) out = std::min(out, std::hypot(at[0] - x, at[1] - 30) - 3);
        return out;
    });
    for (const Dag_node* copy : childrenOf(row.group)) cut(childrenOf(copy)[0], plate, false);
    // From three holes to one, and then to two: 118303, 119435 and 118869 are left.
    for (const int count : {4, 2, 3}) {
        edit([&] {
            MO_cmd_edit(row.command(), [=](BaseCommand& its) {
                static_cast<GridArray&>(its).count[0] = count;
                return true;
            });
            MSG_send_update();
        });
        lookAgain();
        EXPECT_NEAR(volume(), 120000 - (count - 1) * M_PI * 9 * 20, 1) << count;
    }
}

/// The sheet passes plain walls of a square bore at once.
TEST_F(BossesOnAPlate, LoseWallsOfBoresBeyondTheSheet) {
    const Box bore{{20, 20, -5}, {40, 40, 25}};
    plate = draw(kPlate);
    Dag_node *const walls = draw(bore, false), *const all = make("all"), *const sheet = drawSheet();
    meet(walls, plate);
    cut(plate, bore), cut(walls, kPlate, false);
    for (Dag_node* const each : {plate, walls}) DAG_group_general(all, each, true, true);
    halve(
        all, [&](const Point& at) { return std::max(kPlate(at), -bore(at)); }, sheet, 50);
    // At 30 the sheet runs through the bore: 20 x (1800 - 200) = 32000. At 10 and 15 it has passed
    // the bore, whose walls must be gone altogether, and from 45 on they are whole again.
    for (const double x : {30., 45., 10., 50., 15., 60.}) {
        edit([&] { moveTo(sheet, {x, 0, 0}); });
        EXPECT_NEAR(volume(), 20 * (60 * x - 20 * std::clamp(x - 20, 0., 20.)), 1) << x;
    }
}

/// The bore's wall ends on a line that was drawn across the hole, and the body lies around it.
TEST_F(BossesOnAPlate, AreCutWithTheirBoresWhereASheetComesToThem) {
    constexpr double kRadius = 8, kFar = 5;
    const double from[] = {30, 30, -5}, to[] = {30, 30, 25};
    const Solid inBore = [](const Point& at) { return std::hypot(at[0] - 30, at[1] - 30) - kRadius; };
    plate = draw(kPlate);
    Dag_node *const bore = draw(zq_srf_cyl(from, to, kRadius)), *const all = make("all");
    meet(bore, plate);
    cut(plate, inBore), cut(bore, kPlate, false);
    for (Dag_node* const each : {plate, bore}) DAG_group_general(all, each, true, true);
    Dag_node* const sheet = drawSheet();
    halve(
        all, [=](const Point& at) { return std::max(kPlate(at), -inBore(at)); }, sheet, 50);
    // The segment of the bore that lies more than 5 from its axis, about 26.1 of 201.1. At x = 25
    // this is the part of the hole left of the sheet; at 35 it is what the hole lacks there.
    const double beside =
        kRadius * kRadius * std::acos(kFar / kRadius) - kFar * std::sqrt(kRadius * kRadius - kFar * kFar);
    const double round = M_PI * kRadius * kRadius;
    for (const auto& [x, hole] :
         {std::pair(50., round), {25., beside}, {35., round - beside}, {60., round}}) {
        edit([&] { moveTo(sheet, {x, 0, 0}); });
        EXPECT_NEAR(volume(), 20 * (60 * x - hole), 1) << x;
    }
}

/// The sheet's lines over the plate, the bore's wall and a corner meet nearly in one place. What they leave there is no face of its own.
TEST_F(BossesOnAPlate, AreClosedWhereALeaningSheetCrossesTheRimOfABore) {
    constexpr double kRadius = 8;
    const double from[] = {30, 30, -5}, to[] = {30, 30, 25};
    const Solid inBore = [](const Point& at) { return std::hypot(at[0] - 30, at[1] - 30) - kRadius; };
    // The angle is measured from upright, and x is where the sheet passes half the plate's height.
    // At 30 degrees and 27.5 it runs from 21.7 at the bottom to 33.3 at the top, so it passes the
    // rim at x = 22 very closely.
    for (const auto& [degrees, x] :
         {std::pair(10., 35.), {30., 27.5}, {45., 37.5}, {60., 40.}, {80., 80.}, {80., 85.}}) {
        SCOPED_TRACE(testing::Message() << degrees << " at " << x);
        plate = draw(kPlate);
        Dag_node *const bore = draw(zq_srf_cyl(from, to, kRadius)), *const all = make("all");
        meet(bore, plate);
        cut(plate, inBore), cut(bore, kPlate, false);
        for (Dag_node* const each : {plate, bore}) DAG_group_general(all, each, true, true);

        const double s = std::sin(degrees * M_PI / 180), c = std::cos(degrees * M_PI / 180);
        const double low[] = {x - 200 * s, -70, 10 - 200 * c}, along[] = {low[0], 130, low[2]},
                     up[] = {x + 200 * s, -70, 10 + 200 * c};
        Dag_node* const sheet = draw(zq_srf_pln(low, along, up));
        meet(sheet, all);
        const auto edgeAt = [=, middle = x](double z) { return middle + (z - 10) * s / c; };
        for (Dag_node* const part : childrenOf(all))
            cut(
                part, [=](const Point& at) { return at[0] - edgeAt(at[2]); }, false);
        cut(
            sheet, [=](const Point& at) { return std::max(kPlate(at), -inBore(at)); }, false);

        constexpr int kSlices = 4000;
        double wanted = 0;
        for (int i = 0; i < kSlices; ++i) {
            // At 80 degrees and x = 80 the edge goes past the plate's end, 100, at about z = 13.5;
            // above that the slices are full. The second clamp does the same for the bore: 8 means
            // that none of it is left of the edge, -8 all of it.
            const double edge = std::clamp(edgeAt(20 * (i + 0.5) / kSlices), 0., 100.),
                         far = std::clamp(30 - edge, -kRadius, kRadius);
            const double gone =
                kRadius * kRadius * std::acos(far / kRadius) - far * std::sqrt(kRadius * kRadius - far * far);
            wanted += 20 * (60 * edge - gone) / kSlices;
        }
        EXPECT_NEAR(volume(), wanted, 1e-4 * wanted + 1);
        TearDown(), SetUp();
        faces.clear();
    }
}

/// The rims of the bore begin at the ball's seam, and so does one half of the line that the sheet draws.
TEST_F(UnitedBodies, AreHalvedAlongTheirSeams) {
    // The bore's axis lies in the plane y = 0, as does the ball's middle, so the sheet parts the
    // body into two equal halves.
    const double middle[] = {0, 0, 0}, from[] = {-3, 0, -40}, to[] = {-3, 0, 40};
    Dag_node *const ball = draw(zq_srf_sph(middle, 30)), *const bore = draw(zq_srf_cyl(from, to, 8)),
                    *const all = make("all");
    const Solid inBall = [](const Point&at) { return std::hypot(at[0], at[1], at[2]) - 30; },
                inBore = [](const Point&at) { return std::hypot(at[0] + 3, at[1]) - 8; };
    meet(bore, ball);
    cut(ball, inBore), cut(bore, inBall, false);
    // Measured before the sheet exists, so half of it can be compared later without a formula for
    // a ball with a bore.
    const double whole = volume();
    for (Dag_node* const each : {ball, bore}) DAG_group_general(all, each, true, true);
    const double corner[] = {-100, 0, -100}, along[] = {100, 0, -100}, up[] = {-100, 0, 100};
    Dag_node* const sheet = draw(zq_srf_pln(corner, along, up));
    meet(sheet, all);
    for (Dag_node* const part : {ball, bore})
        cut(
            part, [](const Point& at) { return at[1]; }, false);
    // The sheet keeps what is in the ball but not in the bore, which closes the half.
    cut(
        sheet, [=](const Point& at) { return std::max(inBall(at), -inBore(at)); }, false);
    EXPECT_GT(whole, 0);
    EXPECT_NEAR(volume(), whole / 2, 1);
}

/// It comes to the bottom of a pocket alone, and no line of it leads there from the faces that were cut.
TEST_F(BossesOnAPlate, AreCutWithTheirPocketsWhereALeaningSheetComesToThem) {
    constexpr double kRadius = 8, kFloor = 12;
    const double floor[] = {30, 30, kFloor}, above[] = {30, 30, 25}, rim[] = {30 + kRadius, 30, kFloor};
    // Inside means within the radius and above the floor. There is no upper end, so the plate's
    // top is cut open clearly.
    const Solid inPocket = [](const Point& at) {
        return std::max(std::hypot(at[0] - 30, at[1] - 30) - kRadius, kFloor - at[2]);
    };
    const ZqOwned<zq_spline> ray(zq_bs_line_2pt(floor, rim));
    plate = draw(kPlate);
    Dag_node *const wall = draw(zq_srf_cyl(floor, above, kRadius)),
                    *const ground = draw(zq_srf_rev_fit(ray.get(), floor, above)), *const all = make("all");
    meet(wall, plate);
    cut(plate, inPocket), cut(wall, kPlate, false);
    for (Dag_node* const each : {plate, wall, ground}) DAG_group_general(all, each, true, true);

    // The sheet gains 2 in x for each 1 in z.
    const auto edgeAt = [](double x, double z) { return x + 2 * (z - 10); };
    const double low[] = {-130, -70, -90}, along[] = {-130, 130, -90}, up[] = {270, -70, 110};
    Dag_node* const sheet = draw(zq_srf_pln(low, along, up));  // through x = 70 at half height
    meet(sheet, all);
    for (Dag_node* const part : {plate, wall, ground})
        cut(
            part, [=](const Point& at) { return at[0] - edgeAt(70, at[2]); }, false);
    cut(
        sheet, [=](const Point& at) { return std::max(kPlate(at), -inPocket(at)); }, false);
    // At 0 the sheet runs from x = 50 to 90 and stays clear of the pocket, which ends at 38. At
    // -40 it runs from 10 to 50 and crosses the floor, at z = 12, at x = 34.
    for (const double by : {0., -40., 0.}) {
        edit([&] { moveTo(sheet, {by, 0, 0}); });
        constexpr int kSlices = 4000;
        double wanted = 0;
        for (int i = 0; i < kSlices; ++i) {
            const double z = 20 * (i + 0.5) / kSlices, edge = edgeAt(70 + by, z),
                         far = std::clamp(30 - edge, -kRadius, kRadius);
            const double gone =
                kRadius * kRadius * std::acos(far / kRadius) - far * std::sqrt(kRadius * kRadius - far * far);
            // The pocket takes something away only above its floor; below it the slices are solid
            // up to the edge.
            wanted += 20 * (60 * std::clamp(edge, 0., 100.) - (z > kFloor ? gone : 0)) / kSlices;
        }
        EXPECT_NEAR(volume(), wanted, 1e-4 * wanted + 1) << by;
    }
}

/// The sheet leaves the rim of a tray, which is so narrow that few places lie on it.
TEST_F(UnitedBodies, HaveAllOfTheirRimWhereASheetLeavesIt) {
    const Outline outside = rectangle(0, 0, 100, 60, 0), inside = rectangle(3, 3, 97, 57, 3);
    face({outside}), walls(outside, 30);
    face({inside}), walls(inside, 27);
    // The rim is one face with two outlines, the outer one and the hole, both at z = 30. It is 3
    // wide.
    face({lifted(outside, 30), lifted(inside, 27)});
    Dag_node* const tray = make("tray");
    for (Dag_node* const each : std::vector(faces)) DAG_group_general(tray, each, true, true);
    const double corner[] = {-200, -10, -230}, along[] = {300, -10, 270}, aside[] = {-200, 70, -230};
    Dag_node* const sheet = draw(zq_srf_pln(corner, along, aside));
    meet(sheet, tray);
    cut(
        tray, [](const Point& at) { return at[0] - 30 - at[2]; }, false);  // to the right of it
    // The hollow ends above the rim, at 40, so that the tray's opening isn't on its border.
    const Box all{{0, 0, 0}, {100, 60, 30}}, hollow{{3, 3, 3}, {97, 57, 40}};
    cut(
        sheet, [=](const Point& at) { return std::max(all(at), -hollow(at)); }, false);
    // At 0 the sheet crosses the rim at x = 60. At 55 it would reach 115 there, beyond the tray's
    // end, so the rim has to be whole, while the bottom is still cut at 85.
    for (const double by : {0., 55., 0.}) {
        edit([&] { moveTo(sheet, {by, 0, 0}); });
        constexpr int kSlices = 3000;
        double wanted = 0;
        for (int i = 0; i < kSlices; ++i) {
            const double z = 30 * (i + 0.5) / kSlices, edge = 30 + by + z;
            // From each slice of 60 wide the hollow takes 54, between x = 3 and 97, but only above
            // the bottom, which is 3 thick. The edge is never below 30, so it needs no lower
            // bound.
            wanted +=
                30 * (60 * std::min(edge, 100.) - (z > 3 ? 54 * (std::min(edge, 97.) - 3) : 0)) / kSlices;
        }
        EXPECT_NEAR(volume(), wanted, 1e-4 * wanted + 1) << by;
    }
}

/// All six sides, with the middle of the lids as poles. Edges are rows of control points in one place, as people fold panels.
zq_surface* boxOfOneSurface(const Point& low, const Point& high, int degree, int rows) {
    // Repeats each corner but the first and the last. Where at least as many rows as the degree
    // fall together, a spline goes right through them and may fold there. With 3 rows the five
    // corners around become 11 and the four upwards 8.
    const auto withFolds = [&](const std::vector<Point>& corners) {
        std::vector<Point> all;
        for (size_t i = 0; i < corners.size(); ++i)
            all.insert(all.end(), i > 0 && i + 1 < corners.size() ? rows : 1, corners[i]);
        return all;
    };
    // How far from the middle of the lids, and how high
    const std::vector<Point> up = withFolds(
                                 {{0, 0, low[2]}, {1, 0, low[2]}, {1, 0, high[2]}, {0, 0, high[2]}}),
                             round = withFolds({low, {high[0], low[1], 0}, high, {low[0], high[1], 0}, low});
    const int u = static_cast<int>(round.size()), v = static_cast<int>(up.size());
    zq_surface* const made =
        zq_bld_srf(3, degree, degree, u - degree, v - degree, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    for (auto* const direction : {&made->u, &made->v})
        for (int i = 0; double& knot : direction->knots)
            knot = std::clamp(i++ - degree + 1, 0, direction->spans);
    for (int i = 0; i < u; ++i)
        for (int j = 0; j < v; ++j) {
            // A share of 0 puts a whole row into the middle of the lid, which makes the pole; a
            // share of 1 puts it on the border.
            for (const int c : {0, 1})
                made->cv(i, j)[c] = std::lerp((low[c] + high[c]) / 2, round[i][c], up[j][0]);
            made->cv(i, j)[2] = up[j][2];
        }
    zq_set_formuv(made);
    return made;
}

/// A boss stands on its lid, over folds that lead to its corners.
TEST_F(UnitedBodies, MayBeDrawnAsOneSurface) {
    const Box panel{{0, 0, 0}, {44, 74, 35}}, stud{{6, 17, 20}, {21, 44, 50}};
    // Each case has at least as many rows as its degree, so the folds are sharp in all of them.
    const struct {
        Box block, boss;
        int degree, rows;
    } cases[] = {
        {panel, stud, 1, 1},
        {panel, stud, 3, 3},
        {panel, stud, 3, 4},
        {panel, stud, 3, 5},
        {panel, stud, 5, 6},
        // The boss covers what lies beside the corner where folds meet.
        {{{0, 0, 0}, {65.58, 50.66, 47.75}}, {{8.01, 24.58, 20}, {30.05, 37.7, 60}}, 1, 1},
        // Its outline runs over the folds next to where they meet.
        {{{0, 0, 0}, {96.85, 48.38, 22.57}}, {{21.07, 23.9, 6.25}, {47.33, 36.82, 40}}, 5, 5},
    };
    for (const auto& [block, boss, degree, rows] : cases) {
        SCOPED_TRACE(testing::Message()
                     << block.high[0] << " wide, degree " << degree << ", " << rows << " rows");
        Dag_node *const drawn = draw(boxOfOneSurface(block.low, block.high, degree, rows)), *const other =
                                                                                                draw(boss);
        meet(other, drawn);
        cut(drawn, boss), cut(other, block);
        // A box's common part with itself is its own volume. For the first panel that is 113960 +
        // 12150 - 6075 = 120035.
        EXPECT_NEAR(volume(), block.common(block) + boss.common(boss) - block.common(boss), 1);
        faces.clear();
    }
}

}  // namespace
