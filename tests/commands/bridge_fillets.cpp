// Fillets over a rib, while it is edited.
#include "application/change.h"
#include "commands/construction/bridge_fillet.h"
#include "geometry/world_copies.h"
#include "nurbs/curves/conics.h"
#include "nurbs/faces/faces.h"
#include "nurbs/surfaces/primitives.h"
#include "patchwork_sheet.h"
#include "scene/look/display_modes.h"
#include "scene/shapes/surface_curves.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

// Builds walls and bridges from simple surfaces, puts a BridgeFillet between them and compares the
// outcome with values that can be worked out by hand. A ball that touches both sides and the
// bridge gives the expected radius, and where it touches the sides is where their trims must end.
// Each test adds its nodes to the world, fills the command's inputs, hands the command over by
// moving it, and then reads the fillet surface, the trimmed sides or the status. Tests that edit
// an installed command send an update before they read the results again.
class BridgeFillets : public WithCommands {
 protected:
    // The points are three corners: the first parameter runs from P to Q and the second from P to
    // R. The order counts, since isThere() takes the second parameter of a wall for its height.
    static Dag_node* sheet(const std::array<double, 3>& P, const std::array<double, 3>& Q,
                           const std::array<double, 3>& R) {
        Dag_node* node = DAG_new_surface_node(zq_srf_pln(P.data(), Q.data(), R.data()), "sheet");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    // Tells whether a wall is left at a height, halfway along it. It holds only for walls whose
    // second parameter runs evenly from z = -50 to z = 0: a height of -10 gives a share of 40 / 50
    // = 0.8. The height is turned into a parameter, so moving the wall sideways changes nothing.
    static bool isThere(Dag_node* wall, double height) {
        const zq_surface& s = *DAG_get_zq_surface(wall);
        const zq_face* face = DAG_get_first_trim_region(wall);
        const double share = (height + 50) / 50;
        // A wall without a trim region is whole, so it is there at any height.
        return !face || ZQI_isParameterValueActive(face, (s.u.start() + s.u.end()) / 2,
                                                   std::lerp(s.v.start(), s.v.end(), share)) == 1;
    }
};

// The walls stand 20 apart under a bridge at z = 0, so the ball has a radius of 10 and touches
// them at z = -10. The checks lie 1 to either side of that line.
TEST_F(BridgeFillets, CutWallsThatAreWiderBelow) {
    const auto wall = [](double y) {
        // The lower border is 120 long, from x = -10 to 110, the upper one 100. The lines up the
        // wall therefore lean, except in the middle, where isThere() looks.
        const double P[] = {-10, y, -50}, Q[] = {0, y, 0}, R[] = {110, y, -50}, S[] = {100, y, 0};
        Dag_node* node = DAG_new_surface_node(zq_srf_bilin(P, Q, R, S), "wall");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    };
    auto made = std::make_unique<BridgeFillet>();
    Dag_node* const walls[] = {wall(0), wall(20)};
    made->first = {walls[0]}, made->second = {walls[1]};
    made->bridge = {sheet({0, 0, 0}, {100, 0, 0}, {0, 20, 0})}, made->trim = EndTrim::Surfaces;
    install(std::move(made));
    MSG_send_update();
    for (Dag_node* node : walls) EXPECT_TRUE(isThere(node, -11) && !isThere(node, -9));
}

/// The fillet passes over the upper part, or ends right at its border.
TEST_F(BridgeFillets, TakeStripsThatTheyPassOver) {
    // The ball touches the walls at z = -10. With 6 the strips end above that and the line of
    // contact lies on the lower parts; with 10 it is the very border between the two. Either way
    // nothing of the strips may remain.
    for (const double high : {6., 10.}) {
        auto made = std::make_unique<BridgeFillet>();
        std::vector<Dag_node*> upper;
        for (const double y : {0., 20.}) {
            upper.push_back(sheet({0, y, -high}, {100, y, -high}, {0, y, 0}));
            auto& side = y > 0 ? made->second : made->first;
            side = {upper.back(), sheet({0, y, -50}, {100, y, -50}, {0, y, -high})};
        }
        made->bridge = {sheet({0, 0, 0}, {100, 0, 0}, {0, 20, 0})}, made->trim = EndTrim::Surfaces;
        install(std::move(made));
        for (const Dag_node* strip : upper) EXPECT_TRUE(DAG_is_trimmed_away(strip)) << high;
    }
}

/// Sides that pass through each other leave the ball more than one room. It lies in the same one, and takes as much of them, however they are
/// divided, and in whatever order their parts were picked: also where a joint lies below the fillet, in the corner or right at its edge.
TEST_F(BridgeFillets, LieWhereMostOfTheirSidesIs) {
    using Place = std::array<double, 3>;
    // A rectangle given by its section in y and z: a corner and the vector across it. parts() adds
    // the length of 100 along x.
    struct Sheet {
        Place from, up;
    };
    // The ball stands at (r, r) in the corner and touches the slope y + z = 12 from beyond. Its
    // distance from there is (2r - 12) / √2 = r, hence r = 12 / (2 - √2), about 20.49.
    const double chamfer = 12, round = chamfer / (2 - std::sqrt(2));
    const auto floor = [](double from, double to) { return Sheet{{0, from, 0}, {0, to - from, 0}}; };
    const auto wall = [](double y, double from, double to) { return Sheet{{0, y, from}, {0, 0, to - from}}; };
    const Sheet top{{0, 0, 0}, {0, 20, 0}}, slope{{0, chamfer, 0}, {0, -chamfer, chamfer}};
    // Here y and z are the centre of the ball, and left is the width that remains of each side. In
    // the first drawing the walls reach from -50 to 30 and are cut at -10, which leaves 40.
    const struct {
        Sheet first, second, bridge;
        double y, z, radius, left;
    } drawings[] = {
        {wall(0, -50, 30), wall(20, -50, 30), top, 10, -10, 10, 40},
        {wall(0, -30, 50), wall(20, -30, 50), top, 10, 10, 10, 40},
        {floor(-60, 100), wall(0, -60, 100), slope, round, round, round, 100 - round},
        {floor(-100, 60), wall(0, -100, 60), slope, round, round, round, 60 - round},
        {floor(-80, 80), wall(0, -80, 80), slope, round, round, round, 80 - round},
    };
    // The division decides where joints fall. The first wall in two parts has its joint at -50 +
    // 40 = -10, right at the edge of the fillet; the floor from -60 to 100 has it at 20, just
    // short of the contact at 20.49; that from -80 to 80 has it in the corner at 0.
    for (const auto& [first, second, bridge, y, z, radius, left] : drawings)
        for (const int count : {1, 2, 4})
            for (const bool isBack : {false, true}) {
                SCOPED_TRACE(testing::Message() << y << ' ' << z << ' ' << count << isBack);
                // Cuts the rectangle across its width into equal strips that share their borders:
                // strip k starts at k / number of the way. They are reversed only after all are
                // made, so that the order changes but not the geometry.
                const auto parts = [&](const Sheet& whole, int number) {
                    std::vector<Dag_node*> nodes;
                    for (int k = 0; k < number; ++k) {
                        Place from = whole.from;
                        for (int c = 0; c < 3; ++c) from[c] += whole.up[c] * k / number;
                        Place along = from, up = from;
                        along[0] += 100;
                        for (int c = 0; c < 3; ++c) up[c] += whole.up[c] / number;
                        nodes.push_back(sheet(from, along, up));
                    }
                    if (isBack) std::ranges::reverse(nodes);
                    return nodes;
                };
                const std::vector<Dag_node*> sides[] = {parts(first, count), parts(second, count)};
                auto made = std::make_unique<BridgeFillet>();
                made->first.assign(sides[0].begin(), sides[0].end());
                made->second.assign(sides[1].begin(), sides[1].end());
                made->bridge = {parts(bridge, 1)[0]}, made->trim = EndTrim::Surfaces;
                const BridgeFillet& fillet = install(std::move(made));
                MSG_send_update();
                // Summed over the strips of a side, so it doesn't matter which of them are cut,
                // whole or gone. The factor 100 is their length.
                for (const auto& side : sides) EXPECT_NEAR(PatchworkTrims::areaOf(side), 100 * left, 0.1);
                const auto s = MO_copy_world_surface(fillet.fillet);
                // Samples the arc across the fillet at one of its ends. The places include both
                // borders, where the fillet meets the sides.
                for (const double share : {0., 0.3, 0.5, 1.}) {
                    const auto P = at(*s, std::lerp(s->u.start(), s->u.end(), share), s->v.start());
                    EXPECT_NEAR(std::hypot(P[1] - y, P[2] - z), radius, 1e-2);
                }
            }
}

/// On a bulging wall in four parts it comes to the place where these meet, and only just touches the joint between them.
TEST_F(BridgeFillets, CutPartsWhoseJointTheyGrazeOrTell) {
    const auto part = [](double y, double from, double low) {
        zq_surface* const s = zq_bld_srf_Bez(3, 2, 1, 0);
        const double ends[] = {from, from + 50}, x[] = {ends[0], from + 25, ends[1]};
        // The middle value is 50(a + b) - ab for a part from a to b, which makes both parts pieces
        // of one parabola x(100 - x). From 0 to 50 they are 0, 2500, 2500, from 50 to 100 they are
        // 2500, 2500, 0, so the wall is smooth at x = 50.
        const double bulge[] = {ends[0] * (100 - ends[0]), 50 * (ends[0] + ends[1]) - ends[0] * ends[1],
                                ends[1] * (100 - ends[1])};
        for (int i = 0; i < 3; ++i)
            for (const int j : {0, 1}) {
                double* const cv = s->cv(i, j);
                // Both walls shift by up to 3 towards smaller y, so they stay 20 apart along y.
                // Measured squarely they are that far apart only at x = 50, where the ball reaches
                // down to the joint at z = -10. Elsewhere it is a little smaller and touches just
                // above.
                cv[0] = x[i], cv[1] = y - 3 * bulge[i] / 2500, cv[2] = low + 40 * j;
            }
        Dag_node* const node = DAG_new_surface_node(s, "part");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    };
    auto made = std::make_unique<BridgeFillet>();
    std::vector<Dag_node*> upper;
    for (const double y : {0., 20.})
        for (const double from : {0., 50.}) {
            auto& side = y > 0 ? made->second : made->first;
            side.emplace_back(part(y, from, -50));
            // The same node goes into both lists: the command needs it as a part of the side, the
            // check as one of the upper parts.
            side.emplace_back(upper.emplace_back(part(y, from, -10)));
        }
    made->bridge = {sheet({0, 0, 0}, {100, 0, 0}, {0, 20, 0})}, made->trim = EndTrim::Surfaces;
    // Run by hand, since two results are right: a status that says the sides aren't trimmed, or
    // upper parts of which hardly anything is left. Each of them starts out about 50 by 40, so
    // less than 10 in all means thin slivers at most.
    MO_Command* const command = MO_cmd_add(BridgeFillet::kNumber, std::move(made));
    ASSERT_TRUE(MO_cmd_install(command));
    const int status = MO_cmd_execute(command);
    MSG_send_update();
    EXPECT_TRUE(status == BridgeFillet::IsNotTrimmed || PatchworkTrims::areaOf(upper) < 10) << status;
}

/// The parameters of one side leap, and no line on it follows them.
TEST_F(BridgeFillets, TellWhenTheLinesOnTheirSidesTakeTooManySpans) {
    zq_surface* const leaping = zq_bld_srf(3, 1, 1, 3, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    leaping->u.knots = {0, 0.3, 0.7, 1}, leaping->v.knots = {0, 1};
    // Between the knots 0.3 and 0.7 the wall advances by only 1e-5, while the spans beside it
    // cover 43 and 57. Equal steps in the parameter are thus wildly unequal steps along the wall.
    const double x[] = {0, 43, 43 + 1e-5, 100};
    for (int i = 0; i < 4; ++i)
        for (const int j : {0, 1}) leaping->cv(i, j)[0] = x[i], leaping->cv(i, j)[2] = 50 * j - 50;
    Dag_node* const side = DAG_new_surface_node(leaping, "leaping");
    DAG_insert_below(VO_getWorld(), side);
    auto made = std::make_unique<BridgeFillet>();
    made->first = {side}, made->second = {sheet({0, 20, -50}, {100, 20, -50}, {0, 20, 0})};
    made->bridge = {sheet({0, 0, 0}, {100, 0, 0}, {0, 20, 0})}, made->trim = EndTrim::Surfaces;
    // The status is a warning here: the fillet must exist all the same.
    EXPECT_TRUE(install(std::move(made), BridgeFillet::HasTooManySpans).fillet);
}

/// Its middle is where the wheel stands, on the other side of the lip.
TEST_F(BridgeFillets, RunRoundAWheelArch) {
    const auto band = [](double r, double z, double otherR, double otherZ) {
        const auto arch = [](double radius, double height) {
            const double from[] = {radius, 0, height}, top[] = {0, radius, height},
                         to[] = {-radius, 0, height};
            return ZqOwned<zq_spline>(zq_bs_carc_3pt(from, top, to));
        };
        // The arcs are temporaries that last until the end of this statement, so both exist while
        // the surface between them is built.
        Dag_node* node =
            DAG_new_surface_node(zq_srf_rule(arch(r, z).get(), arch(otherR, otherZ).get(), 0, 1), "band");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    };
    auto made = std::make_unique<BridgeFillet>();
    // Two flat half rings at z = 0 and z = 10, joined by a lip of radius 50. The ball has a radius
    // of 5 and lies outside the lip, so its centre runs along a half circle of radius 50 + 5 = 55
    // at z = 5.
    made->first = {band(50, 0, 75, 0)}, made->second = {band(50, 10, 75, 10)},
    made->bridge = {band(50, 0, 50, 10)};
    BridgeFillet& fillet = install(std::move(made));
    MSG_send_update();
    ASSERT_EQ(fillet.command()->status, 0);
    const auto s = MO_copy_world_surface(fillet.fillet);
    for (int i = 0; i <= 20; ++i)
        for (int j = 0; j <= 20; ++j) {
            const auto P = at(*s, std::lerp(s->u.start(), s->u.end(), i / 20.),
                              std::lerp(s->v.start(), s->v.end(), j / 20.));
            EXPECT_NEAR(std::hypot(std::hypot(P[0], P[1]) - 55, P[2] - 5), 5, 1e-2);
        }
}

TEST_F(BridgeFillets, ReplaceTheTopOfARib) {
    Dag_node *a = sheet({0, 0, -50}, {100, 0, -50}, {0, 0, 0}),
             *b = sheet({0, 20, -50}, {100, 20, -50}, {0, 20, 0}),
             *top = sheet({0, 0, 0}, {100, 0, 0}, {0, 20, 0});
    auto made = std::make_unique<BridgeFillet>();
    made->first = {a}, made->second = {b}, made->bridge = {top};
    made->trim = EndTrim::Surfaces, made->shown = BridgeFillet::Bridge::Hides, made->showsContact = true;
    BridgeFillet& fillet = install(std::move(made));
    MSG_send_update();
    // Expects half a round of the given width under z = 0. For 20 its axis is at y = 10 and z =
    // -10, and the walls end at -10.
    const auto expectRound = [&](double width) {
        EXPECT_EQ(fillet.command()->status, 0);
        const auto s = MO_copy_world_surface(fillet.fillet);
        for (int i = 0; i <= 20; ++i)
            for (int j = 0; j <= 20; ++j) {
                const auto P = at(*s, std::lerp(s->u.start(), s->u.end(), i / 20.),
                                  std::lerp(s->v.start(), s->v.end(), j / 20.));
                EXPECT_NEAR(std::hypot(P[1] - width / 2, P[2] + width / 2), width / 2, 1e-2);
                // The distance alone would also accept the lower half of the circle, which bulges
                // down between the walls.
                EXPECT_GT(P[2], -width / 2 - 1e-2);
            }
        for (Dag_node* wall : {a, b})
            EXPECT_TRUE(isThere(wall, -width / 2 - 1) && !isThere(wall, -width / 2 + 1));
    };
    expectRound(20);
    EXPECT_EQ(fillet.contact.size(), 1);
    EXPECT_TRUE(DU_is_unselectable(top));

    DagTransform transform = DAG_transform_get(b);
    // Brings the second wall from y = 20 to 16, so the same fillet must shrink to a radius of 8
    // and the walls grow back to z = -8.
    transform.translation[1] = -4;
    DAG_transform_set(b, transform);
    MSG_send_dag_modified(b);
    MSG_send_update();
    expectRound(16);

    change(&fillet, &BridgeFillet::shown, BridgeFillet::Bridge::Stays);
    change(&fillet, &BridgeFillet::showsContact, false);
    MSG_send_update();
    EXPECT_FALSE(DU_is_unselectable(top));
    EXPECT_TRUE(fillet.contact.empty());

    // It may be longer than its sides, which end there all the same.
    change(&fillet, &BridgeFillet::from, -0.1), change(&fillet, &BridgeFillet::to, 1.2);
    MSG_send_update();
    const auto longer = MO_copy_world_surface(fillet.fillet);
    // The second parameter runs along the rib, from -0.1 to 1.2 of its length of 100.
    EXPECT_NEAR(at(*longer, longer->u.start(), longer->v.start())[0], -10, 1e-6);
    EXPECT_NEAR(at(*longer, longer->u.start(), longer->v.end())[0], 120, 1e-6);
    EXPECT_FALSE(isThere(a, -1));
    change(&fillet, &BridgeFillet::trim, EndTrim::Curves);
    change(&fillet, &BridgeFillet::shown, BridgeFillet::Bridge::Hides);
    MSG_send_update();
    EXPECT_TRUE(isThere(a, -1));

    // Hiding must follow the input: the new bridge disappears, and the one that is no longer used
    // comes back.
    Dag_node* other = sheet({0, 0, -1}, {100, 0, -1}, {0, 20, -1});
    change(&fillet, &BridgeFillet::bridge, std::vector<Input<Dag_node*>>{other});
    MSG_send_update();
    EXPECT_TRUE(DU_is_unselectable(other) && !DU_is_unselectable(top));
    change(&fillet, &BridgeFillet::bridge, std::vector<Input<Dag_node*>>{top});
    MSG_send_update();

    // Without a ball that touches all, the last one stays, and what it was to replace is seen again.
    const auto shape = DAG_get_zq_surface(fillet.fillet)->cvs;
    // At z = 200 the bridge is far above the walls, which end at z = 0, so no ball reaches all
    // three.
    lift(top, 200);
    EXPECT_EQ(fillet.command()->status, BridgeFillet::NoFillet);
    EXPECT_FALSE(DU_is_unselectable(top));
    EXPECT_EQ(DAG_get_zq_surface(fillet.fillet)->cvs, shape);

    // The status tells why a side can't be used, whichever it is.
    change(&fillet, &BridgeFillet::first, std::vector<Input<Dag_node*>>{a, top});
    MSG_send_update();
    EXPECT_EQ(fillet.command()->status, BridgeFillet::IsInPieces);
    // Back at z = 0 the top meets the wall along an edge, so they are one piece, but at a right
    // angle.
    lift(top, 0);
    EXPECT_EQ(fillet.command()->status, BridgeFillet::IsNotSmooth);
}

}  // namespace
