// Corners where fillets meet, while these are edited.
#include "application/change.h"
#include "commands/construction/corner_blend.h"
#include "commands/fillets/ball_corner.h"
#include "commands/fillets/surface_fillet.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/faces/faces.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "patchwork_sheet.h"
#include "scene/copies/copies.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/joints/joints.h"
#include "shapes/reading/pinches.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

// Three walls of 100 by 100 meet at the origin, and a fillet of radius 10 runs along each edge
// between them: 0 along y, 1 upright along z, 2 along x. Fillets 0 and 2 touch the floor, which
// serves as the base, and 1 stands between them. The tests put a corner patch where the three
// meet, then change radii, trims or walls and measure what is left of the fillets. The pointers
// refer to commands that install() has taken over.
class Corners : public WithCommands {
 protected:
    void SetUp() override {
        Scene::SetUp();
        const double O[] = {0, 0, 0}, X[] = {100, 0, 0}, Y[] = {0, 100, 0}, Z[] = {0, 0, 100};
        // The edges are given in cyclic order, so that first cross second points into the corner
        // for all three: X to Y gives up along z, Y to Z along x, Z to X along y.
        floor = add(zq_srf_pln(O, X, Y)), left = add(zq_srf_pln(O, Y, Z)), right = add(zq_srf_pln(O, Z, X));
        Dag_node* const walls[][2] = {{floor, left}, {left, right}, {right, floor}};
        for (int i = 0; i < 3; ++i) {
            auto made = std::make_unique<FilletSrf>();
            made->first = {walls[i][0]}, made->second = {walls[i][1]};
            fillets[i] = &install(std::move(made));
        }
    }
    // Joins the three fillets in their order, with the floor as base. Both trims are set before
    // the command is installed, so its first run already uses them.
    CornerBlend& close(CornerBlend::Trim trim, EndTrim baseTrim) {
        auto made = std::make_unique<CornerBlend>();
        for (FilletSrf* fillet : fillets) made->blends.emplace_back(DagNodeInstance(fillet->surfaces.at(0)));
        made->base = {DagNodeInstance(floor)};
        made->trim = trim, made->baseTrim = baseTrim;
        return install(std::move(made));
    }
    /// How much of a fillet is left, along its middle.
    static double start(Dag_node* fillet) {
        const zq_surface& s = *DAG_get_zq_surface(fillet);
        const zq_face* face = DAG_get_first_trim_region(fillet);
        const double u = (s.u.start() + s.u.end()) / 2;
        double least = HUGE_VAL;
        // Takes the least, over the active samples, of the largest coordinate. A whole fillet of
        // radius 10 begins near 2.93, as its middle lies 10 (1 - 1/sqrt 2) from both walls; one
        // cut at 10 gives about 10. The samples lie inside the ends, about 0.1 apart on a length
        // of 100. If none is active, the result is infinite.
        for (int k = 0; k <= 1000; ++k) {
            const double v = std::lerp(s.v.start(), s.v.end(), (k + 0.5) / 1001);
            if (face && ZQI_isParameterValueActive(face, u, v) != 1) continue;
            const auto P = at(s, u, v);
            least = std::min(least, std::max({P[0], P[1], P[2]}));
        }
        return least;
    }

    Dag_node *floor, *left, *right;
    FilletSrf* fillets[3];
};

/// A fillet that ends where another one has cut their wall goes on to the border when that one lets go of it.
TEST_F(Corners, FilletsTrimWhatOthersGiveBack) {
    const auto setTrim = [](FilletSrf& fillet, EndTrim trim) {
        FilletSettings settings = fillet.settings;
        settings.trim = trim;
        change(&fillet, &FilletSrf::settings, settings);
        MSG_send_update();
    };
    // Two strips of width 10 leave 90 x 90 = 8100 of the floor, one strip 90 x 100 = 9000. A
    // remaining fillet that still ended at the other's old contact line would leave a square of 10
    // x 10 standing, hence 9100.
    const auto expect = [&](double onFloor, const char* when) {
        EXPECT_NEAR(PatchworkTrims::areaOf(floor), onFloor, 1) << when;
        for (FilletSrf* fillet : {fillets[0], fillets[2]}) EXPECT_EQ(fillet->command()->status, 0) << when;
    };
    setTrim(*fillets[0], EndTrim::Surfaces), setTrim(*fillets[2], EndTrim::Surfaces);
    expect(8100, "both");
    setTrim(*fillets[0], EndTrim::None), expect(9000, "the first one off");
    setTrim(*fillets[0], EndTrim::Surfaces), expect(8100, "and on again");
    // Undoing the command itself has to give the floor back just as switching its trim off does,
    // and running it again has to cut the same.
    MO_cmd_undo(fillets[0]->command()), MSG_send_update(), expect(9000, "taken back");
    MO_cmd_execute(fillets[0]->command()), MSG_send_update(), expect(8100, "and made again");
}

/// The same floor may begin at any of its corners, and run either way round.
TEST_F(Corners, TrimFloorsThatAreDrawnAnew) {
    for (FilletSrf* fillet : fillets)
        change(fillet, &FilletSrf::settings, [&] {
            auto settings = fillet->settings;
            settings.trim = EndTrim::Surfaces;
            return settings;
        }());
    MSG_send_update();
    const CornerBlend& corner = close(CornerBlend::Trim::Surfaces, EndTrim::Surfaces);
    MSG_send_update();
    // Within this test the name stands for the area that is left, and hides the wall.
    const double left = PatchworkTrims::areaOf(floor);
    const double places[][3] = {{0, 0, 0}, {100, 0, 0}, {100, 100, 0}, {0, 100, 0}};
    // The corners run round the floor, and steps 1 and 3 take the two neighbours of a corner in
    // either order. From 2 with step 3 the edges lead to corners 1 and 3; with step 1 they are
    // swapped, which turns the normal over. The last round, from 0 with step 1, is the floor as
    // SetUp drew it.
    for (const int from : {2, 1, 3, 0})
        for (const int step : {3, 1}) {
            DAG_replace_zq_surface(
                floor, zq_srf_pln(places[from], places[(from + step) % 4], places[(from + 4 - step) % 4]));
            MSG_send_dag_modified(floor), MSG_send_update();
            EXPECT_EQ(corner.command()->status, 0) << from << ' ' << step;
            EXPECT_NEAR(PatchworkTrims::areaOf(floor), left, 1) << from << ' ' << step;
        }
}

TEST_F(Corners, FollowTheirFilletsAndCutThem) {
    CornerBlend& corner = close(CornerBlend::Trim::Surfaces, EndTrim::Curves);
    MSG_send_update();
    EXPECT_EQ(corner.cuts.size(), 3);
    EXPECT_EQ(corner.baseCuts.size(), 1);
    const auto expectClosed = [&](double radius) {
        EXPECT_EQ(corner.command()->status, 0);
        // The fillet between both walls ends where the others' contact lines are.
        EXPECT_NEAR(start(fillets[1]->surfaces[0]), radius, 0.2);
        // The fillets on the floor are cut further back than the upright one: with radius 10 their
        // middles begin between 11 and 20.
        for (const int i : {0, 2}) {
            const double there = start(fillets[i]->surfaces[0]);
            EXPECT_TRUE(there > radius + 1 && there < 2 * radius) << there;
        }
        const auto patch = MO_copy_world_surface(corner.patch);
        for (const double u : {0., 0.5, 1.})
            for (const double v : {0., 0.5, 1.}) {
                double P[4];
                zq_eval_srf_0(u, v, patch.get(), P);
                for (int c = 0; c < 3; ++c) EXPECT_TRUE(P[c] > -1e-3 && P[c] < 2 * radius) << P[c];
            }
    };
    expectClosed(10);
    // All three radii are changed before the one update, so the corner is checked against fillets
    // that agree again.
    for (FilletSrf* fillet : fillets)
        change(fillet, &FilletSrf::settings, [&] {
            auto settings = fillet->settings;
            settings.radius = 20;
            return settings;
        }());
    MSG_send_update();
    expectClosed(20);

    // Fillets without room leave the last corner
    const auto shape = DAG_get_zq_surface(corner.patch)->cvs;
    // A setback of 500 can't fit on walls that are 100 long. The command has to report that and
    // leave the patch as it was, not empty or half made.
    change(&corner, &CornerBlend::setback, 500.);
    MSG_send_update();
    EXPECT_EQ(corner.command()->status, CornerBlend::NoPatch);
    EXPECT_EQ(DAG_get_zq_surface(corner.patch)->cvs, shape);
    change(&corner, &CornerBlend::setback, 0.);
    // The three cuts are still drawn, but the fillets are whole again, so the upright one starts
    // below 10. With None the cuts go too.
    change(&corner, &CornerBlend::trim, CornerBlend::Trim::Curves);
    MSG_send_update();
    EXPECT_EQ(corner.cuts.size(), 3);
    EXPECT_LT(start(fillets[1]->surfaces[0]), 10) << "no longer trimmed";
    change(&corner, &CornerBlend::trim, CornerBlend::Trim::None);
    MSG_send_update();
    EXPECT_TRUE(corner.cuts.empty());
    EXPECT_LT(start(fillets[1]->surfaces[0]), 10);
}

TEST_F(Corners, ShortenWhatTheyHaveTrimmed) {
    CornerBlend& corner = close(CornerBlend::Trim::Surfaces, EndTrim::None);
    for (const auto trim :
         {CornerBlend::Trim::Shorten, CornerBlend::Trim::Surfaces, CornerBlend::Trim::Shorten}) {
        change(&corner, &CornerBlend::trim, trim);
        MSG_send_update();
        EXPECT_EQ(corner.command()->status, 0);
        for (FilletSrf* fillet : fillets) {
            Dag_node* const blend = fillet->surfaces[0];
            // Shortening replaces the surface by a smaller one without a trim region, while
            // trimming keeps the surface and adds a region. Going to and fro must not leave a
            // region on a shortened fillet, nor make it shorter each time.
            EXPECT_EQ(!DAG_get_first_trim_region(blend), trim == CornerBlend::Trim::Shorten);
            EXPECT_GT(start(blend), 9.8);
        }
    }
}

/// Programs may give surfaces knots that fall.
TEST_F(Corners, FailWhereAFilletHasNoPoints) {
    CornerBlend& corner = close(CornerBlend::Trim::Shorten, EndTrim::None);
    // The knots are turned round in place and no change is announced. The corner is run directly,
    // so that no update draws the fillet anew before it is read.
    std::ranges::reverse(DAG_get_zq_surface(fillets[0]->surfaces[0])->v.knots);
    EXPECT_NE(MO_cmd_execute(corner.command()), 0);
}

/// Where another fillet changes, the corner shortens this one anew: what was cut off that stays away.
TEST_F(Corners, LeaveTrimsOfWhatTheyShorten) {
    close(CornerBlend::Trim::Shorten, EndTrim::None);
    Dag_node* const fillet = fillets[0]->surfaces[0];
    // Turns shares of the fillet into parameters. The surface is read at each call, because
    // shortening it anew may change its range.
    const auto place = [&](double u, double v) {
        const zq_surface& s = *DAG_get_zq_surface(fillet);
        return std::array{std::lerp(s.u.start(), s.u.end(), u), std::lerp(s.v.start(), s.v.end(), v)};
    };
    DAG_create_curve_on_surface(fillet, zq_bs_line_2pt(place(0, 0.7).data(), place(1, 0.7).data(), 2));
    const std::pair<double, double> end(place(0.5, 0.8)[0], place(0.5, 0.8)[1]);
    // The line crosses the fillet at 0.7 of its length. The pick at 0.8 chooses the part beyond
    // it, which is discarded.
    ASSERT_TRUE(mo_trim_node_with_picks(fillet, TrimSide::Discard, {&end, 1}));
    for (const double radius : {11., 10.}) {
        FilletSettings settings = fillets[1]->settings;
        settings.radius = radius;
        change(fillets[1], &FilletSrf::settings, settings);
        MSG_send_update();
        // The shares lie well to both sides of the cut at 0.7: 0.6 has to be there and 0.8 has to
        // stay away. No trim region counts as all there, so a lost trim fails at 0.8.
        for (const double share : {0.6, 0.8}) {
            const auto [u, v] = place(0.5, share);
            const zq_face* const left = DAG_get_first_trim_region(fillet);
            EXPECT_EQ(!left || ZQI_isParameterValueActive(left, u, v) == 1, share < 0.7)
                << radius << ' ' << share;
        }
    }
}

TEST_F(Corners, LeaveWholeFilletsBehind) {
    CornerBlend& corner = close(CornerBlend::Trim::Surfaces, EndTrim::None);
    MSG_send_update();
    EXPECT_GT(start(fillets[0]->surfaces[0]), 10);
    const CommandsInUse inUse;  // it ends here, and its results are asked for
    MO_cmd_undo(corner.command());
    MSG_send_update();
    // A whole fillet starts below 10, so these checks show that undoing the corner gives back what
    // it had cut off, and its patch goes with it.
    for (FilletSrf* fillet : fillets) EXPECT_LT(start(fillet->surfaces[0]), 10);
    EXPECT_FALSE(corner.patch);
}

/// Blends below an instanced group are closed where they were picked.
TEST_F(Corners, CloseTheAppearanceThatWasPicked) {
    Dag_node *const group = DAG_new_node("group"), *const second = DAG_new_node("second");
    DAG_insert_below(VO_getWorld(), group);
    std::vector<Dag_node*> nodes;
    for (Dag_node* node : {fillets[0]->surfaces[0].value, fillets[1]->surfaces[0].value,
                           fillets[2]->surfaces[0].value, floor}) {
        nodes.push_back(DAG_copy_node(node));
        DAG_insert_below(group, nodes.back());
    }
    edit([&] { DAG_insert_instance(group, second); });
    DagTransform aside;
    aside.translation[0] = 300;
    DAG_transform_set(second, aside);
    auto made = std::make_unique<CornerBlend>();
    // The floor was added last, so it becomes the base and the others the blends. The paths lead
    // through second, as the nodes alone would not tell which appearance is meant.
    for (Dag_node* node : nodes)
        (node == nodes.back() ? made->base : made->blends)
            .emplace_back(DagNodeInstance(std::array{second, node}));
    made->trim = CornerBlend::Trim::Shorten;
    const CornerBlend& corner = install(std::move(made));
    const auto patch = MO_copy_world_surface(corner.patch);
    const zq_mmbox& box = *zq_box(patch.get());
    // The patch reaches some 20 from the corner, which lies at x = 300 below second. Closed below
    // the first group, it would lie near x = 0.
    EXPECT_TRUE(box.min[0] > 299 && box.max[0] < 330) << box.min[0];
}

/// Its setbacks count in even corners, and its centre moves without opening a joint.
/// Round fillets don't bend alike where they meet. With curvature asked for, the patch still leaves the floor without an edge.
TEST_F(Corners, KeepTangentPlanesWhereCurvaturesContradict) {
    auto made = std::make_unique<CornerBlend>();
    for (FilletSrf* fillet : fillets) made->blends.emplace_back(DagNodeInstance(fillet->surfaces.at(0)));
    made->base = {DagNodeInstance(floor)};
    made->continuity = 2;
    // NotSmooth is the status that is expected here. The patch is made all the same, and its edge
    // on the floor is what the loop checks.
    const auto patch = MO_copy_world_surface(install(std::move(made), CornerBlend::NotSmooth).patch);
    int onFloor = 0;
    for (int i = 0; i <= 40; ++i)
        for (const auto& [u, v] : {std::pair{i / 40., 0.}, {i / 40., 1.}, {0., i / 40.}, {1., i / 40.}}) {
            qxLinear::Point place;
            qxLinear::Vector normal;
            zq_eval2_0normal(std::lerp(patch->u.start(), patch->u.end(), u),
                             std::lerp(patch->v.start(), patch->v.end(), v), patch.get(), place.data(),
                             normal.data());
            if (std::abs(place[2]) > 1e-6) continue;
            ++onFloor;
            EXPECT_LT(std::hypot(normal[0], normal[1]), 2e-4);
        }
    // One edge that lies on the floor throughout gives 41 samples, and its ends are counted again
    // on the neighbouring edges. Fewer would mean that hardly anything was compared.
    EXPECT_GE(onFloor, 41);
}

/// Where round fillets meet, no patch bends like both of them. Those that run on into their walls with curvature leave it a way.
TEST_F(Corners, TellWhetherCurvatureGoesOn) {
    for (const auto section : {FilletSettings::Round, FilletSettings::Curvature}) {
        for (FilletSrf* fillet : fillets) {
            FilletSettings settings = fillet->settings;
            settings.section = section;
            change(fillet, &FilletSrf::settings, settings);
        }
        MSG_send_update();
        const bool goesOn = section == FilletSettings::Curvature;
        auto patch = std::make_unique<CornerBlend>();
        for (FilletSrf* fillet : fillets) patch->blends.emplace_back(DagNodeInstance(fillet->surfaces.at(0)));
        patch->base = {DagNodeInstance(floor)}, patch->continuity = 2;
        install(std::move(patch), goesOn ? 0 : CornerBlend::NotSmooth);
        // Installs another ball corner over the same fillets and returns its control points to
        // compare. It trims nothing, so the fillets stay whole for the next call.
        const auto ballOf = [&](int continuity, int status) {
            auto ball = std::make_unique<BallCorner>();
            ball->first = fillets[0]->surfaces[0].value, ball->middle = fillets[1]->surfaces[0].value;
            ball->second = fillets[2]->surfaces[0].value, ball->base = floor, ball->continuity = continuity;
            ball->trim = EndTrim::None;
            return DAG_get_zq_surface(install(std::move(ball), status).corner)->cvs;
        };
        const int status = goesOn ? 0 : BallCorner::IsNotSmooth;
        const auto curved = ballOf(2, status);
        EXPECT_EQ(ballOf(3, status), curved) << "as the middle one goes on";
        FilletSettings cubic = fillets[1]->settings;
        // With a middle fillet of degree 3 both ways, asking for continuity 3 has to give the same
        // patch as asking for 1, and to succeed.
        cubic.hasExplicitControl = true, cubic.degreeAcross = 3, cubic.degreeAlong = 3;
        change(fillets[1], &FilletSrf::settings, cubic);
        MSG_send_update();
        EXPECT_EQ(ballOf(3, 0), ballOf(1, 0));
        // The next section starts from these settings, so the explicit degrees are switched off
        // again. The update at its beginning takes this in.
        cubic.hasExplicitControl = false;
        change(fillets[1], &FilletSrf::settings, cubic);
    }
}

// The fillets are given by role here: the upright one is the middle, and first and second are
// those that touch the floor. There are four cuts and four curves, one more than fillets, and the
// last curve lies on the floor.
TEST_F(Corners, BallsLeaveTheBaseWhereTheyAreAskedTo) {
    auto made = std::make_unique<BallCorner>();
    made->first = fillets[0]->surfaces[0].value, made->middle = fillets[1]->surfaces[0].value,
    made->second = fillets[2]->surfaces[0].value, made->base = floor;
    made->keepsCurves = true;
    BallCorner& corner = install(std::move(made));
    EXPECT_EQ(corner.cuts.size(), 4);
    ASSERT_EQ(corner.curves.size(), 4);
    EXPECT_STREQ(DAG_get_name(corner.curves[3]), "BallCornerPivotCurve");
    for (const double t : {0., 0.5, 1.}) {
        double P[4];
        zq_eval_bs_0(t, DAG_get_zq_spline(corner.curves[3]), P);
        EXPECT_NEAR(P[2], 0, 1e-3);  // on the floor
    }
    // The contact lines cross in (10, 10) on the floor, and the middle fillet is 10 sqrt 2 wide: an even corner takes 10.
    const auto expectOnFloor = [&](double alongX, double alongY) {
        // Keeps the largest x and y among those corners of the patch that lie on the floor, which
        // is how far it reaches along both walls.
        double far[2] = {};
        const auto patch = MO_copy_world_surface(corner.corner);
        for (const double u : {0., 1.})
            for (const double v : {0., 1.}) {
                double P[4];
                zq_eval_srf_0(u, v, patch.get(), P);
                if (std::abs(P[2]) < 1e-6)
                    for (const int c : {0, 1}) far[c] = std::max(far[c], P[c]);
            }
        EXPECT_NEAR(far[0], alongX, 0.01);
        EXPECT_NEAR(far[1], alongY, 0.01);
    };
    expectOnFloor(20, 20);
    // The first fillet runs along y, so only that reach grows: 10 + 1.5 x 10 = 25, while x stays
    // at 10 + 10 = 20.
    change(&corner, &BallCorner::firstSetback, 1.5);
    MSG_send_update();
    expectOnFloor(20, 25);

    const auto centre = [&] {
        const auto patch = MO_copy_world_surface(corner.corner);
        return at(*patch, (patch->u.start() + patch->u.end()) / 2, (patch->v.start() + patch->v.end()) / 2);
    };
    const auto before = centre();
    change(&corner, &BallCorner::pushesCentre, true);
    change(&corner, &BallCorner::push, 0.5);
    MSG_send_update();
    const auto after = centre();
    EXPECT_NEAR(std::hypot(after[0] - before[0], after[1] - before[1], after[2] - before[2]), 0.5, 1e-6);
    // The push moved the centre by 0.5, but the corners on the floor have to stay, or the patch
    // would come off its fillets.
    expectOnFloor(20, 25);
    change(&corner, &BallCorner::keepsCurves, false);
    MSG_send_update();
    EXPECT_TRUE(corner.curves.empty());
}

TEST_F(Corners, ShortenFilletsAtBothEnds) {
    // The same at the other end of the walls' fillet
    const double O[] = {0, 0, 100}, X[] = {100, 0, 100}, Y[] = {0, 100, 100};
    // Y comes before X here, so that the normal points down into the room, as the floor's points
    // up.
    Dag_node* const ceiling = add(zq_srf_pln(O, Y, X));
    FilletSrf* above[2];
    Dag_node* const walls[][2] = {{ceiling, left}, {right, ceiling}};
    for (const int i : {0, 1}) {
        auto made = std::make_unique<FilletSrf>();
        made->first = {walls[i][0]}, made->second = {walls[i][1]};
        above[i] = &install(std::move(made));
    }
    CornerBlend& below = close(CornerBlend::Trim::Shorten, EndTrim::None);
    auto made = std::make_unique<CornerBlend>();
    made->blends = {DagNodeInstance(above[0]->surfaces.at(0)), DagNodeInstance(fillets[1]->surfaces.at(0)),
                    DagNodeInstance(above[1]->surfaces.at(0))};
    made->base = {DagNodeInstance(ceiling)}, made->trim = CornerBlend::Trim::Shorten;
    CornerBlend& upper = install(std::move(made));
    Dag_node* const upright = fillets[1]->surfaces[0];
    // Takes the lowest and the highest point of both ends of the upright fillet. It must have no
    // trim region, so the surface itself has to end there.
    const auto expectBetween = [&](double from, double to) {
        MSG_send_update();
        for (MO_Command* command : MO_commands()) EXPECT_EQ(command->status, 0);
        EXPECT_EQ(DAG_get_first_trim_region(upright), nullptr);
        const auto s = MO_copy_world_surface(upright);
        double least = HUGE_VAL, most = 0;
        for (int k = 0; k <= 20; ++k)
            for (const double v : {s->v.start(), s->v.end()}) {
                const double z = at(*s, std::lerp(s->u.start(), s->u.end(), k / 20.), v)[2];
                least = std::min(least, z), most = std::max(most, z);
            }
        EXPECT_NEAR(least, from, 0.01);
        EXPECT_NEAR(most, to, 0.01);
    };
    expectBetween(10, 90);
    const auto withRadius = [](FilletSrf* fillet, double radius) {
        auto settings = fillet->settings;
        settings.radius = radius;
        change(fillet, &FilletSrf::settings, settings);
    };
    // The upright fillet ends at the contact lines of those it meets, so radius 15 at the floor
    // moves its lower end from 10 to 15. Below the ceiling, 20 moves the upper end to 100 - 20 =
    // 80.
    withRadius(fillets[0], 15), withRadius(fillets[2], 15);
    expectBetween(15, 90);
    withRadius(above[0], 20), withRadius(above[1], 20);
    expectBetween(15, 80);
    // Its own radius has no part in its length. It is drawn anew, though, and both corners have to
    // shorten it again.
    withRadius(fillets[1], 12);
    expectBetween(15, 80);
    // Only the lower end is given back: what the upper corner cut off has to stay away until that
    // one lets go of it too.
    MO_cmd_undo(below.command());
    expectBetween(0, 80);
    change(&upper, &CornerBlend::trim, CornerBlend::Trim::None);
    expectBetween(0, 100);
}

TEST_F(Corners, MeetFilletsThatTheyHaveShortened) {
    ZqOwned<zq_surface> bent(zq_copy(DAG_get_zq_surface(floor)));
    zq_srf_up_mu_mv(bent.get(), 3, 3);
    // Raises the control points to a bowed floor: 0 at the origin and 2 x 9 + 9 = 27 at the far
    // corner. The fillets along it are then bent as well, and their ends are no longer simple to
    // place.
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j) bent->cv(i, j)[2] = 2. * i * i + 1. * j * j;
    DAG_replace_zq_surface(floor, bent.release());
    MSG_send_dag_modified(floor);
    MSG_send_update();
    CornerBlend& corner = close(CornerBlend::Trim::Shorten, EndTrim::None);
    // The fillets are copied after the corner has shortened them, so a patch edge that lies beyond
    // their new ends would show as a gap.
    std::vector<ZqOwned<zq_surface>> around;
    for (FilletSrf* fillet : fillets) around.push_back(MO_copy_world_surface(fillet->surfaces[0]));
    around.push_back(MO_copy_world_surface(floor));
    const auto patch = MO_copy_world_surface(corner.patch);
    for (int i = 0; i <= 20; ++i)
        for (const auto& [u, v] : {std::pair{i / 20., 0.}, {i / 20., 1.}, {0., i / 20.}, {1., i / 20.}}) {
            const auto place = at(*patch, std::lerp(patch->u.start(), patch->u.end(), u),
                                  std::lerp(patch->v.start(), patch->v.end(), v));
            // Takes the distance to the nearest of the four surfaces, as a point on the border
            // need only meet the one beside it.
            double gap = HUGE_VAL;
            for (const auto& surface : around) {
                double uv[2];
                zq_cls_pt_srf(surface.get(), place.data(), uv);
                gap = std::min(gap, zq_pt_to_srf_error(surface.get(), place.data(), uv));
            }
            EXPECT_LT(gap, 2e-3);
        }
}

/// Rows in planes lead from the base to the third blend, whichever was picked first, and leave their planes where they would cross there.
TEST_F(Corners, WithPlanarRowsAreTheSameInAnyOrder) {
    for (const double setback : {0., 30.}) {
        std::vector<qxLinear::Point> middles;
        // Three different radii, since with equal ones a wrong order could go unseen.
        const double radii[] = {15, 7.5, 12.5};
        for (int i = 0; i < 3; ++i) {
            FilletSettings settings = fillets[i]->settings;
            settings.radius = radii[i], settings.section = FilletSettings::Knee;
            change(fillets[i], &FilletSrf::settings, settings);
        }
        MSG_send_update();
        for (const int first : {0, 1, 2}) {
            auto made = std::make_unique<CornerBlend>();
            // Goes round from another fillet each time, for example 1, 2, 0, so neighbours stay
            // neighbours. The centre is compared with that of the first order, separately for
            // either setback.
            for (const int i : {0, 1, 2})
                made->blends.emplace_back(DagNodeInstance(fillets[(first + i) % 3]->surfaces.at(0)));
            made->base = {DagNodeInstance(floor)}, made->planarRows = true, made->setback = setback;
            const auto patch = MO_copy_world_surface(install(std::move(made)).patch);
            EXPECT_FALSE(MS_is_pinched(*patch));
            middles.emplace_back(
                at(*patch, (patch->u.start() + patch->u.end()) / 2, (patch->v.start() + patch->v.end()) / 2)
                    .data());
            EXPECT_LT(distance(middles[0], middles.back()), 0.05) << first << ' ' << setback;
        }
    }
}

// The command is run without being installed, just to ask for its status. A base without blends is
// refused by count. Then the count is right, but two walls stand where fillets should be, and
// these surfaces don't close round a corner.
TEST_F(Corners, NeedThreeBlendsAndABaseOrFour) {
    CornerBlend corner;
    corner.base = {DagNodeInstance(floor)};
    EXPECT_EQ(corner.run(), CornerBlend::WrongCount);
    for (FilletSrf* fillet : fillets) corner.blends.emplace_back(DagNodeInstance(fillet->surfaces.at(0)));
    corner.blends[0] = DagNodeInstance(left), corner.blends[1] = DagNodeInstance(floor);
    corner.base = {DagNodeInstance(right)};
    EXPECT_EQ(corner.run(), CornerBlend::NoCorner);
}

}  // namespace
