// Subdivision bodies that rigs move: alone, kept symmetric, carried about, and renumbered.
#include <gtest/gtest.h>

#include "../modelling/cages.h"
#include "bodies/subdiv.h"
#include "bodies/subdiv_edits.h"
#include "commands/deform/deform.h"
#include "commands/subdiv/symmetry.h"
#include "nurbs/surfaces/primitives.h"
#include "with_commands.h"

using namespace scene_test;
using qxDMD::Subdiv, qxLinear::Point, qxLinear::Vector;

namespace {

// The plate has 9 by 9 vertices, numbered row by row: vertex n lies at x = n % 9, y = n / 9. So 0
// and 80 are opposite corners, 40 is the middle, and 36 to 44 are the row at y = 4, right where
// rail() runs.
class DrivenBodies : public WithCommands {
 protected:
    /// A flat one of 8 by 8 faces, 1 wide each, whose first corner is the origin.
    Subdiv* plate(Dag_node* group = nullptr) {
        Subdiv* body = nullptr;
        edit([&] {
            body = qxDMD::createSubdiv(cages::sheet(8, 8, [](int, int) { return 0.0; }));
            group ? DAG_insert_below(group, body->dagNode())
                  : DAG_insert_beside(VO_getWorld(), body->dagNode());
        });
        return body;
    }
    // Gives the place in the world, so a transform on the body or on a group above it counts.
    // placesOf, in contrast, stays in the cage's own coordinates.
    static Point vertex(const Subdiv* body, int32_t number) {
        return body->getControlCage().vertex(number) * DagNodeInstance(body->dagNode()).worldMatrix();
    }
    /// Lifts what lies near the place.
    static void push(Dag_node* driver, double x, double height) {
        // Works on a copy and hands it over to the node. Each control point's z is set afresh, so
        // a push replaces the one before and height 0 flattens the driver. For x = 4 and height 1,
        // z is 1 at x = 4, 0.37 at 5 and 0.02 at 6.
        ZqOwned<zq_spline> s(zq_bs_copy(DAG_get_zq_spline(driver)));
        for (int i = 0; i < s->cvCount(); ++i) s->cv(i)[2] = height * std::exp(-std::pow(s->cv(i)[0] - x, 2));
        DAG_replace_zq_spline(driver, s.release());
        MSG_send_dag_modified_geometry(driver);
        MSG_send_update();
    }
    // 33 control points, a quarter apart from x = 0 to 8, so that the bump of push is drawn finely
    // enough.
    static Dag_node* rail() {
        std::vector<std::array<double, 3>> points;
        zq_spline* spline = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 32, 0, ZQ_FORM_OPEN, 1);
        for (int i = 0; i <= 32; ++i) spline->cv(i)[0] = i / 4.0, spline->cv(i)[1] = 4;
        return add(spline);
    }
    // The order is that of eachVertex, so lists from two bodies match by index as long as both are
    // numbered alike, as fresh plates are.
    static std::vector<Point> placesOf(const Subdiv* body) {
        std::vector<Point> places;
        body->getControlCage().eachVertex(
            [&](int32_t v) { places.push_back(body->getControlCage().vertex(v)); });
        return places;
    }
    // Lists of different sizes give HUGE_VAL, so a check for a small distance fails instead of
    // passing on the part they share.
    static double farthest(const std::vector<Point>& a, const std::vector<Point>& b) {
        double most = a.size() == b.size() ? 0 : HUGE_VAL;
        for (size_t i = 0; i < a.size() && i < b.size(); ++i) most = std::max(most, distance(a[i], b[i]));
        return most;
    }
};

}  // namespace

TEST_F(DrivenBodies, AloneTheyAreBentLaidDownAndPulledOutOfBoxes) {
    Subdiv* bent = plate();
    auto made = std::make_unique<Deform>();
    ASSERT_TRUE(made->addBody(bent->dagNode()));
    // The axis is vertical and 8 long, as long as the plate, so one side of the plate ends up 8
    // above the opposite one. The check takes the absolute value, as either may be on top.
    made->rig = DeformRig::Bend, made->axis = {on(line({{20, 0, 0}, {20, 0, 8}}))};
    install(std::move(made));
    const Point corner = vertex(bent, 0), across = vertex(bent, 80);
    EXPECT_NEAR(std::abs(corner.z() - across.z()), 8, 0.01) << "it stands upright";

    Subdiv* lying = plate();
    const double from[] = {0, 0, -30}, to[] = {0, 0, 30};
    auto conform = std::make_unique<Deform>();
    ASSERT_TRUE(conform->addBody(lying->dagNode()));
    Dag_node* pipe = DAG_new_surface_node(zq_srf_cyl(from, to, 10), "pipe");
    DAG_insert_beside(VO_getWorld(), pipe);
    conform->rig = DeformRig::Conform, conform->onto = {DagNodeInstance(pipe)};
    install(std::move(conform));
    MSG_send_update();
    // Measured on the face's surface and not at cage vertices, since a subdivision surface doesn't
    // in general pass through its control points.
    const std::array<double, 3> middle = at(lying->getFace(20)->node, 0.5, 0.5);
    EXPECT_NEAR(std::hypot(middle[0], middle[1]), 10, 0.02);

    // Half of it reaches out of the box: moves fade out there as they do on surfaces.
    Subdiv* boxed = plate();
    auto lattice = std::make_unique<Deform>();
    ASSERT_TRUE(lattice->addBody(boxed->dagNode()));
    lattice->rig = DeformRig::Lattice, lattice->lattices.resize(1);
    // The box spans x = 0 to 4, y = 0 to 8 and z = -1 to 1, so vertices 41 to 44 lie outside. All
    // moves are 1 up: an abrupt end would leave a step of 1 between two neighbours, while the
    // check allows less than 0.7.
    lattice->lattices[0].place.setFrame(Point(0, 0, -1), Vector(4, 0, 0), Vector(0, 8, 0), Vector(0, 0, 2));
    lattice->lattices[0].moves.assign(64, Vector(0, 0, 1));
    install(std::move(lattice));
    double steepest = 0;
    for (int i = 0; i < 8; ++i)
        steepest = std::max(steepest, std::abs(vertex(boxed, 36 + i).z() - vertex(boxed, 37 + i).z()));
    EXPECT_GT(vertex(boxed, 36).z(), 0.9);
    EXPECT_LT(steepest, 0.7) << "no step where the box ends";
}

TEST_F(DrivenBodies, FollowAtOnceWhenTheyAreMoved) {
    Dag_node* group = make("group");
    Subdiv* body = plate(group);
    Dag_node* driver = rail();
    auto made = std::make_unique<Deform>();
    ASSERT_TRUE(made->addBody(body->dagNode()));
    ASSERT_TRUE(made->addDriver(on(driver), {}));
    install(std::move(made));
    edit([&] { push(driver, 4, 1); });
    const double up = vertex(body, 40).z();
    ASSERT_GT(up, 0.5);
    // The body's own transform and that of its group both carry it 600 away from the driver, so
    // the bump has to vanish in either case.
    for (Dag_node* moved : {body->dagNode(), group}) {
        edit([&] {
            DagTransform away;
            away.translation[0] = 600;
            DAG_transform_set(moved, away);
            MSG_send_dag_modified(moved);
            MSG_send_update();
        });
        EXPECT_NEAR(vertex(body, 40).z(), 0, 1e-3);
        undo();
        // Compared exactly, as the transform and the bending it caused were one edit, which a
        // single undo takes back.
        EXPECT_EQ(vertex(body, 40).z(), up);
    }
}

TEST_F(DrivenBodies, KeptSymmetricTheyDontFlip) {
    Subdiv* body = plate();
    Dag_node* driver = rail();
    auto mirrored = std::make_unique<MirrorCage>();
    mirrored->parts = qxDMD::CageParts{body->dagNode(), {}, {}, {}};
    // The mirror plane is x = 4, the middle of the plate, which makes 38 (x = 2) and 42 (x = 6)
    // partners.
    mirrored->layers = {{Point(4, 0, 0), Vector(1, 0, 0), 0}};
    install(std::move(mirrored));
    auto made = std::make_unique<Deform>();
    ASSERT_TRUE(made->addBody(body->dagNode()));
    ASSERT_TRUE(made->addDriver(on(driver), {}));
    Deform& rig = install(std::move(made));
    MSG_send_update();
    // One push on each side of the plane. At x = 6.5 the driver hardly reaches vertex 38, 4.5
    // away, so that vertex can rise above 1 only if the right side is carried over to the left.
    for (const double x : {1.5, 6.5}) {
        edit([&] { push(driver, x, 2); });
        const std::vector<Point> once = placesOf(body);
        EXPECT_GT(vertex(body, 38).z(), 1) << "the side that was pushed more counts";
        EXPECT_NEAR(vertex(body, 38).z(), vertex(body, 42).z(), 1e-9);
        // Running again without new input must give the same cage to the last bit; a rig that took
        // the mirrored result for a new input would drift or switch sides.
        for (int run = 0; run < 3; ++run) {
            edit([&] { MO_cmd_execute(rig.command()), MSG_send_update(); });
            EXPECT_EQ(farthest(placesOf(body), once), 0);
        }
        edit([&] { push(driver, x, 0); });
        EXPECT_LT(farthest(placesOf(body), placesOf(plate())), 0.01) << "back to where it was";
    }
}

TEST_F(DrivenBodies, GoOnWithNewNumbersAndInParts) {
    Subdiv* body = plate();
    Dag_node* driver = rail();
    auto made = std::make_unique<Deform>();
    ASSERT_TRUE(made->addBody(body->dagNode()));
    ASSERT_TRUE(made->addDriver(on(driver), {}));
    Deform& rig = install(std::move(made));
    // A row of faces goes, and what is left is two bodies with other numbers.
    std::vector<int32_t> row;
    // Faces are numbered 8 to a row, so 3, 11, 19 and so on form the strip between x = 3 and x =
    // 4. What remains is 3 by 8 and 4 by 8 faces, with 36 and 45 vertices.
    for (int i = 0; i < 8; ++i) row.push_back(3 + 8 * i);
    std::vector<Subdiv*> parts;
    edit([&] {
        const qxDMD::SubdivParts gone{body->dagNode(), {}, {}, row};
        parts = qxDMD::deleteSubdivParts({&gone, 1}).newBodies;
        MSG_send_update();
    });
    // One new body comes out, as the other part stays in the old one, which is therefore added to
    // the list here.
    ASSERT_EQ(parts.size(), 1u);
    parts.push_back(body);
    edit([&] { push(driver, 1.5, 1), push(driver, 6.5, 1); });
    EXPECT_EQ(rig.command()->status, 0);
    // The rig has taken in the new body by itself; nothing here calls addBody again.
    ASSERT_EQ(rig.bodies.size(), 2u);
    for (const Subdiv* part : parts)
        for (const Point& place : placesOf(part)) EXPECT_LT(std::abs(place.z()), 1.1);
    double highest = 0;
    for (const Subdiv* part : parts)
        for (const Point& place : placesOf(part)) highest = std::max(highest, place.z());
    EXPECT_GT(highest, 0.8);
    // One undo for the push and one for the deletion. The body is whole again, so number 40 means
    // the middle vertex once more.
    undo(), undo();
    EXPECT_EQ(rig.bodies.size(), 1u);
    edit([&] { push(driver, 4, 1); });
    EXPECT_GT(vertex(body, 40).z(), 0.8);
}

TEST_F(DrivenBodies, MoveAsOnePieceWithOthers) {
    Subdiv* body = plate();
    Dag_node *driver = rail(), *beside = sheet({8, 0, 0}, {4, 0, 0}, {0, 8, 0});
    auto made = std::make_unique<Deform>();
    ASSERT_TRUE(made->addBody(body->dagNode()));
    made->bodies[0].rigidGroup = 1;
    made->targets = {DagNodeInstance(beside)};
    made->targets[0].rigidGroup = 1;
    ASSERT_TRUE(made->addDriver(on(driver), {}));
    Deform& rig = install(std::move(made));
    // From the plate's corner (0, 0, 0) to the sheet's far corner (12, 8, 0), measured before
    // anything moves. If both travel as one piece, it can't change.
    const double before = distance(vertex(body, 0), Point(at(beside, 1, 1).data()));
    edit([&] { push(driver, 2, 1); });
    const double along = distance(vertex(body, 0), vertex(body, 80));
    EXPECT_NEAR(along, std::hypot(8, 8), 1e-9);
    // Shows that the piece moved at all; without this, a rig that did nothing would pass the two
    // distance checks.
    EXPECT_GT(std::abs(vertex(body, 0).z()) + std::abs(vertex(body, 80).z()), 0.01);
    const Point corner = Point(at(rig.results()[0], 1, 1).data());
    EXPECT_NEAR(distance(vertex(body, 0), corner), before, 1e-9);
}

TEST_F(DrivenBodies, RunsThatChangeNothingMoveNothing) {
    // Each entry completes a rig that already has its body and its target sheet, and runs before
    // the rig is installed.
    const std::pair<const char*, std::function<void(Deform&)>> kinds[] = {
        {"drivers", [](Deform& rig) { rig.addDriver(on(rail()), {}); }},
        {"lattice and drivers",
         [](Deform& rig) {
             rig.rig = DeformRig::Lattice, rig.lattices.resize(1);
             rig.lattices[0].place.setFrame(Point(0, 0, -1), Vector(4, 0, 0), Vector(0, 8, 0),
                                            Vector(0, 0, 2));
             rig.lattices[0].moves.assign(64, Vector(0, 0, 1));
             rig.addDriver(on(rail()), {.role = DeformDriver::Role::Held});
         }},
        {"bend",
         [](Deform& rig) {
             rig.rig = DeformRig::Bend, rig.axis = {on(line({{20, 0, 0}, {20, 0, 8}}))};
         }},
        {"twist",
         [](Deform& rig) {
             rig.rig = DeformRig::Twist, rig.twist = {{0, 0}, {1, 1}};
             rig.axis = {on(line({{0, 4, 0}, {8, 4, 0}}))};
         }},
        {"conform",
         [](Deform& rig) {
             const double centre[] = {0, 0, 0};
             Dag_node* ball = DAG_new_surface_node(zq_srf_sph(centre, 40), "ball");
             DAG_insert_beside(VO_getWorld(), ball);
             rig.rig = DeformRig::Conform, rig.onto = {DagNodeInstance(ball)};
         }},
        {"snap",
         [](Deform& rig) {
             rig.rig = DeformRig::Snap,
             rig.snapFrom = DagNodeInstance(sheet({0, 0, 0}, {8, 0, 0}, {0, 8, 0}));
             rig.onto = {DagNodeInstance(sheet({0, 0, 9}, {8, 0, 1}, {0, 8, 0}))};
         }},
        {"place",
         [](Deform& rig) {
             rig.rig = DeformRig::Place, rig.axis = {on(line({{0, 0, 0}, {40, 0, 0}}))};
         }},
    };
    for (const auto& [name, fill] : kinds)
        for (const bool isMirrored : {false, true}) {
            SCOPED_TRACE(std::string(name) + (isMirrored ? ", kept symmetric" : ""));
            Subdiv* body = plate();
            // The mirror goes in before the rig, so the rig is built on a body that is already
            // kept symmetric.
            if (isMirrored) {
                auto mirror = std::make_unique<MirrorCage>();
                mirror->parts = qxDMD::CageParts{body->dagNode(), {}, {}, {}};
                mirror->layers = {{Point(4, 0, 0), Vector(1, 0, 0), 0}};
                install(std::move(mirror));
            }
            auto made = std::make_unique<Deform>();
            ASSERT_TRUE(made->addBody(body->dagNode()));
            made->targets = {DagNodeInstance(sheet({8, 0, 0}, {4, 0, 0}, {0, 8, 0}))};
            fill(*made);
            Deform& rig = install(std::move(made));
            MSG_send_update();
            const std::vector<Point> once = placesOf(body);
            const std::array<double, 3> beside = at(rig.results()[0], 0.3, 0.6);
            // The rail is still flat, so drivers alone needn't move anything, and -1 lets that
            // pass. The other rigs must move the body by more than 0.1, or the comparison below
            // would say nothing.
            EXPECT_GT(farthest(once, placesOf(plate())), rig.rig == DeformRig::Drivers ? -1 : 0.1);
            // The body is bent in place. A rig that started from its own last result would bend it
            // further with each run, so three runs have to leave both the cage and the sheet's
            // result exactly as they were.
            for (int run = 0; run < 3; ++run) edit([&] { MO_cmd_execute(rig.command()), MSG_send_update(); });
            EXPECT_EQ(farthest(placesOf(body), once), 0);
            EXPECT_EQ(at(rig.results()[0], 0.3, 0.6), beside);
        }
}
