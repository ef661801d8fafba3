// Whoever turns a whole model, history and all, has nothing made anew; afterwards everything follows as before.
#include "application/change.h"
#include "commands/construction/arrays.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/project.h"
#include "commands/surfaces/rail.h"
#include "commands/surfaces/skin.h"
#include "geometry/trims/stages.h"
#include "nurbs/surfaces/surface_measure.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/fingerprint.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

// A table carries two lines, a ring, the skin between the lines and the ring's projection onto it.
// SetUp installs the commands with the table at 0 degrees and then turns it to 10, so each test
// starts from something already turned. The tests turn the table about x and compare fingerprints,
// directions or areas. put() only marks a node as modified; the update follows in turn() or in the
// test itself.
struct TurnedWholes : WithCommands {
    Dag_node *table = nullptr, *left = nullptr, *right = nullptr, *ring = nullptr;
    Skin* skin = nullptr;
    Project* mark = nullptr;

    static Dag_node* into(Dag_node* group, Dag_node* node) {
        DAG_group_general(group, node, true, true);
        return node;
    }
    void SetUp() override {
        WithCommands::SetUp();
        DAG_insert_below(VO_getWorld(), table = DAG_new_node("table"));
        left = into(table, line({{{0, 0, 0}}, {{10, 0, 0}}}));
        right = into(table, line({{{0, 10, 0}}, {{10, 10, 3}}}));
        ring = into(table, circle(1, 8));
        put(ring, 0, 5, 5);
        auto sheet = std::make_unique<Skin>();
        sheet->sections = {on(left), on(right)};
        skin = &install(std::move(sheet));
        into(table, skin->surface);
        auto thrown = std::make_unique<Project>();
        thrown->curves = {on(ring)}, thrown->surface = skin->surface.value;
        mark = &install(std::move(thrown));
        turn(10);
    }
    static void put(Dag_node* node, double degrees, double x, double y) {
        DagTransform place = DAG_transform_get(node);
        place.rotation[0] = degrees, place.translation[0] = x, place.translation[1] = y;
        DAG_transform_set(node, place);
        MSG_send_dag_modified(node);
    }
    // The angle is absolute: turn(30) after turn(90) leaves the table at 30. Its scale stays,
    // which the mirrored table below relies on.
    void turn(double degrees) {
        put(table, degrees, 0, 0);
        MSG_send_update();
    }
    /// Whoever runs goes to the world and back, which leaves other last digits.
    uint64_t shapes() const {
        return Fingerprint::of(DAG_get_zq_surface(skin->surface), mark->results[0]->spline);
    }
    double middleOfMark() const {
        return (zq_box(mark->results[0]->spline)->min[0] + zq_box(mark->results[0]->spline)->max[0]) / 2;
    }
};

TEST_F(TurnedWholes, AreMadeAnewByNobody) {
    const uint64_t before = shapes();
    // 360 is the place where the commands were installed, and 10 is where this test began.
    for (const double degrees : {30, 77, 360, 10, 25}) {
        turn(degrees);
        EXPECT_EQ(shapes(), before);
    }
    MO_cmd_execute(skin->command());
    EXPECT_NE(shapes(), before) << "this says nothing";
}

TEST_F(TurnedWholes, FollowAsBefore) {
    // The projection went down, (0, 0, -1), when the table stood at 0. Turned by 90 about x this
    // becomes (0, 1, 0).
    turn(90);
    EXPECT_NEAR(mark->direction[1], 1, 1e-9) << "down was turned to the side";
    const double middle = middleOfMark();
    // The ring goes from 5 to 7 along lines that are 10 long, and 2 / 10 is the 0.2 expected
    // below, whichever way the spline's x runs.
    put(ring, 0, 7, 5);
    MSG_send_update();
    EXPECT_NEAR(std::abs(middleOfMark() - middle), 0.2, 1e-3);

    put(left, 0, 0, -2);
    MSG_send_update();
    // This y is the surface's own. In the world, at 90 degrees, the line's -2 would show up in z.
    EXPECT_NEAR(at(skin->surface, 0, 0)[1], -2, 1e-9);

    // The new setting and the turn come together, so sparing a run for the turn must not swallow
    // the setting.
    change(skin, &Skin::subdivisions, 3);
    turn(40);
    EXPECT_EQ(DAG_get_zq_surface(skin->surface)->v.spans, 3) << "it was told so on the way";
}

TEST_F(TurnedWholes, ComeBackWithTheStep) {
    edit([&] { turn(90); });
    // The table returns to 10 degrees, and the direction has to return with it. Otherwise the next
    // turn would add its angle to a direction that still stands at 90.
    undo();
    EXPECT_NEAR(mark->direction[2], -std::cos(M_PI / 18), 1e-9);
    turn(30);
    EXPECT_NEAR(mark->direction[2], -std::cos(M_PI / 6), 1e-9);
}

/// What was told in the world, as the normal of an offset.
TEST_F(TurnedWholes, TakeDirectionsAlong) {
    Dag_node* const bent = into(table, line({{{0, 0, 0}}, {{9, 0, 0}}, {{9, 9, 0}}, {{6, 13, 5}}}));
    auto beside = std::make_unique<Offset>();
    beside->curves = {on(bent)};
    Dag_node* const offset = into(table, install(std::move(beside)).results().at(0));
    auto swept = std::make_unique<Rail>();
    swept->profiles = {on(left)}, swept->rails = {on(bent)};
    swept->mode = SweepMode::Direction, swept->direction = {0, 0, 1};
    Dag_node* const sheet = into(table, install(std::move(swept)).surface);
    // Both points are read in the nodes' own coordinates, so they stay put only if normal and
    // direction turn with the table.
    const auto ends = [&] {
        const zq_spline& curve = *DAG_get_zq_spline(offset);
        return std::array{qxLinear::Point(curve.cv(curve.cvCount() - 1)),
                          qxLinear::Point(at(sheet, 1, 1).data())};
    };
    turn(20);
    const auto before = ends();
    for (const double degrees : {90, 200}) {
        turn(degrees);
        for (const int i : {0, 1}) EXPECT_LT(distance(ends()[i], before[i]), 1e-4) << i << " at " << degrees;
    }
}

/// The array's own group lies beside the table, and stays there.
TEST_F(TurnedWholes, ThrowArraysAlong) {
    auto rings = std::make_unique<GridArray>();
    rings->sources = {ring}, rings->count[0] = 2, rings->spacing[0] = 2;
    auto thrown = std::make_unique<Project>();
    thrown->groups = {install(std::move(rings)).group.value}, thrown->surface = skin->surface.value;
    // This projection starts downwards while the table stands at 10, so its angle counts from
    // there: at 40 degrees y is sin 30 = 0.5.
    mark = &install(std::move(thrown));
    for (const double degrees : {40, 90}) {
        turn(degrees);
        EXPECT_EQ(mark->command()->status, 0) << degrees;
        EXPECT_NEAR(mark->direction[1], std::sin((degrees - 10) * M_PI / 180), 1e-9);
    }
}

/// Surface and piece lie beside the table: their shapes alone go along.
TEST_F(TurnedWholes, ThrowHolesIntoPiecesAlong) {
    turn(0);
    auto made = std::make_unique<Skin>();
    made->sections = {on(into(table, line({{{20, 0, 0}}, {{30, 0, 0}}}))),
                      on(into(table, line({{{20, 10, 0}}, {{30, 10, 0}}})))};
    Dag_node* const panel = install(std::move(made)).surface;
    const auto project = [&](Dag_node* curve, Dag_node* surface) {
        auto thrown = std::make_unique<Project>();
        thrown->curves = {on(into(table, curve))}, thrown->surface = surface;
        install(std::move(thrown));
    };
    // The line reaches 1 beyond the panel at both ends and parts its 10 x 10 into halves of 50.
    project(line({{{25, -1, 5}}, {{25, 11, 5}}}), panel);
    // 0.75 of the way from x = 20 to 30 is 27.5, which is in the right half and also the middle of
    // the hole. So one pick serves both to extract the piece and to discard the disc in it: 50 -
    // pi is left.
    const std::pair place(0.75, 0.5);
    std::vector<Dag_node*> pieces;
    ASSERT_TRUE(mo_extract_regions(panel, {&place, 1}, &pieces));
    Dag_node* const hole = circle(1, 5);
    put(hole, 0, 27.5, 5);
    project(hole, pieces.at(0));
    ASSERT_TRUE(mo_trim_node_with_picks(pieces[0], TrimSide::Discard, {&place, 1}));
    for (const double width : {1, -1})
        for (const double degrees : {0, 40, 70}) {
            DagTransform way = DAG_transform_get(table);
            // A width of -1 mirrors the table. Piece and panel have to agree about being flipped,
            // or the piece would face the other way.
            way.scale[0] = width;
            DAG_transform_set(table, way);
            turn(degrees);
            EXPECT_NEAR(zq_mp_area_fac(DAG_get_first_trim_region(pieces[0]), 1e-6), 50 - M_PI, 1e-2)
                << width << ' ' << degrees;
            EXPECT_EQ(DagNodeInstance(pieces[0]).isFlipped(), DagNodeInstance(panel).isFlipped())
                << width << ' ' << degrees;
        }
}

/// Another mode needs none, and users come back to it after the turn.
TEST_F(TurnedWholes, TakeDirectionsAlongThatAreNotInUse) {
    auto swept = std::make_unique<Rail>();
    Dag_node* const profile = into(table, line({{{0, 0, 0}}, {{0, 5, 0}}}));
    swept->profiles = {on(profile)}, swept->rails = {on(left)}, swept->direction = {0, 0, 1};
    Rail& rail = install(std::move(swept));
    into(table, rail.surface);
    turn(20), turn(100);
    // Moving the profile makes the rail run again. Its direction was told at 10 degrees and the
    // table now stands at 100, so (0, 0, 1) has turned by 90 to (0, -1, 0).
    put(profile, 0, 0, 0.5);
    MSG_send_update();
    EXPECT_NEAR(rail.direction[1], -1, 1e-9);
}

}  // namespace
