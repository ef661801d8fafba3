// Commands on the patches of a subdivision body go on when rows of faces are cut into its cage, and taken out again.
#include <numeric>

#include "../modelling/cage_edits.h"
#include "bodies/subdiv.h"
#include "bodies/subdiv_edits.h"
#include "commands/construction/auto_stitch.h"
#include "commands/construction/bridge_fillet.h"
#include "commands/construction/surface_offset_tool.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/flange.h"
#include "commands/lost_inputs.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/project.h"
#include "commands/surfaces/surface_lines.h"
#include "commands/surfaces/tube_surface.h"
#include "commands/surfaces/variable_offset.h"
#include "commands/trim/trim_patchwork.h"
#include "nurbs/curves/conics.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_measure.h"
#include "scene/flags.h"
#include "with_commands.h"

using namespace scene_test;
using qxDMD::Subdiv;

namespace {

using Nodes = std::vector<Dag_node*>;

// Holds one subdivision body for each test, and the checks that several tests share. Patches are
// asked for anew wherever they are needed, because an edit of the cage may put other nodes in
// their place; an installed command has to follow such changes by itself.
class NewPatches : public WithCommands {
 protected:
    /// Flat, 4 by 3 faces, each 1 wide. Vertices count along x first.
    void SetUp() override {
        WithCommands::SetUp();
        edit([&] {
            // Five vertices go to a row, so the one at column x and row y has the number x + 5 *
            // y: 0, 5, 10 and 15 are the border where x is 0, and 7 lies at (2, 1). The lists for
            // cutRow below count like that.
            body = qxDMD::createSubdiv(cages::sheet(4, 3, [](int, int) { return 0.; }));
            DAG_insert_beside(VO_getWorld(), body->dagNode());
        });
    }
    // A face may hold several patches, and they are gathered in the order of the faces. The list
    // holds for the cage as it is now; one from before an edit may name nodes that are no longer
    // part of the body.
    Nodes patches() const {
        Nodes all;
        body->eachFace([&](const qxDMD::SubdivFace& face) {
            all.insert(all.end(), face.patches.begin(), face.patches.end());
        });
        return all;
    }
    // An empty entry counts as 0, so a result that is missing shows as too small a sum and doesn't
    // stop the test.
    static double areaOf(const Nodes& nodes) {
        return std::accumulate(nodes.begin(), nodes.end(), 0., [](double sum, const Dag_node* its) {
            return sum + (its ? zq_area_srf(DAG_get_zq_surface(its), 1e-9) : 0);
        });
    }
    // Works on a copy of the cage and hands it back whole. The update is sent within the same
    // edit, so what depends on the body is rebuilt in that step, and one undo() takes back both.
    void editCage(const std::function<void(Subdiv::Cage&)>& change) {
        edit([&] {
            Subdiv::Cage cage = body->getControlCage();
            change(cage);
            body->setControlCage(cage);
            MSG_send_update();
        });
    }
    /// Between the first two columns, and across others; the first edges are deleted again.
    void expectAllAfterEachEdit(const std::function<double()>& found, const std::function<double()>& wanted) {
        // Starts with the value before any edit; each of the three edits adds one. Undoing and
        // redoing are later compared with these numbers and not with wanted(), so the very same
        // state has to come back.
        std::vector<double> states = {found()};
        const auto expectAll = [&](const char* when) {
            EXPECT_NEAR(found(), wanted(), 1e-3) << when;
            states.push_back(found());
        };
        std::vector<int32_t> middle;
        editCage([&](Subdiv::Cage& cage) { middle = cages::cutRow(cage, {0, 5, 10, 15}, {1, 6, 11, 16}); });
        expectAll("a row cut in");
        editCage([&](Subdiv::Cage& cage) {
            // Goes along the border where y is 0, from x = 4 down to 0. The vertex middle[0] from
            // the first cut now lies between 1 and 0 and has to be in the list, or the row would
            // skip a face.
            cages::cutRow(cage, {4, 3, 2, 1, middle[0], 0}, {9, 8, 7, 6, middle[1], 5});
        });
        expectAll("another one, from the other side");
        edit([&] {
            const auto& cage = body->getControlCage();
            std::vector<int32_t> edges;
            for (size_t i = 1; i < middle.size(); ++i) {
                // An edge is found in one direction only, so the other one is tried when the first
                // gives none.
                const int32_t e = cage.find(middle[i - 1], middle[i]);
                edges.push_back(e == qxGeom::kNone ? cage.find(middle[i], middle[i - 1]) : e);
            }
            // The second row passes between middle[0] and middle[1], so these two needn't share an
            // edge any more. Pairs without one are dropped before the rest is deleted.
            std::erase(edges, qxGeom::kNone);
            const qxDMD::SubdivParts parts[] = {{body->dagNode(), {}, edges, {}}};
            EXPECT_EQ(qxDMD::deleteSubdivParts(parts).message, "");
            MSG_send_update();
        });
        expectAll("edges deleted");
        // With four states, i goes 2, 1, 0: three undos, each compared with the state before the
        // edit it takes back. The index is lowered in the condition, so the unsigned counter
        // doesn't wrap within the body.
        for (size_t i = states.size() - 1; i-- > 0;) {
            undo();
            EXPECT_NEAR(found(), states[i], 1e-9) << i;
        }
        for (size_t i = 1; i < states.size(); ++i) {
            redo();
            EXPECT_NEAR(found(), states[i], 1e-9) << i;
        }
    }
    void lift(double z) {
        editCage([=](Subdiv::Cage& cage) {
            // The vertices are gathered first, so that none is edited while eachVertex still goes
            // through the cage.
            std::vector<int32_t> all;
            cage.eachVertex([&](int32_t v) { all.push_back(v); });
            for (const int32_t v : all) cage.editVertex(v)[2] += z;
        });
    }
    /// Whoever reads all patches as one doesn't notice that a row comes between them, and follows those that are there now.
    void expectNoneToNotice(const std::function<double()>& found, double within = 1e-3) {
        const double before = found();
        lift(-0.5);
        const double below = found();
        // Proves that the value depends on the height of the patches at all. Without this, a
        // command that had lost its inputs would pass the comparisons below.
        EXPECT_GT(std::abs(below - before), 0.1);
        undo();
        editCage([](Subdiv::Cage& cage) { cages::cutRow(cage, {0, 5, 10, 15}, {1, 6, 11, 16}); });
        EXPECT_NEAR(found(), before, within);
        lift(-0.5);
        EXPECT_NEAR(found(), below, within);
        // Takes back the lowering and then the row, one step each. Here the original cage is back,
        // so the value must be met far more closely than with the row, which may shift the surface
        // a little.
        undo(), undo();
        EXPECT_NEAR(found(), before, 1e-9);
        redo(), redo();
        EXPECT_NEAR(found(), below, within);
    }

    Subdiv* body = nullptr;
};

TEST_F(NewPatches, AreOffsetAsThoseBeforeThem) {
    auto made = std::make_unique<Offset>();
    for (Dag_node* patch : patches()) made->surfaces.emplace_back(patch);
    const Offset& offset = install(std::move(made));
    // A flat patch keeps its area when it is offset, whatever the distance, so both sums must
    // agree. A result left over from a patch that is gone would count twice, and a new patch
    // without a result would be missing.
    expectAllAfterEachEdit([&] { return areaOf(offset.results()); }, [&] { return areaOf(patches()); });
}

TEST_F(NewPatches, AreThickenedAsThoseBeforeThem) {
    auto made = std::make_unique<SurfaceOffsetTool>();
    for (Dag_node* patch : patches()) made->surfaces.emplace_back(DagNodeInstance(patch));
    const SurfaceOffsetTool& shell = install(std::move(made));
    expectAllAfterEachEdit([&] { return areaOf(shell.resultsOn(0)); }, [&] { return areaOf(patches()); });
}

/// A wall on the border where y is 0.
TEST_F(NewPatches, HaveWallsOnTheirSides) {
    auto made = std::make_unique<Draft>();
    for (Dag_node* patch : patches()) {
        const zq_surface& its = *DAG_get_zq_surface(patch);
        // All four sides of a patch are tried, so nothing is presumed about which way its u and v
        // run. Both ends must have a y of 0: a side that only starts on the border leads into the
        // sheet and is left out.
        for (const auto& [type, value] : {std::pair(MO_CmdContact::AtU, its.u.start()),
                                          {MO_CmdContact::AtU, its.u.end()},
                                          {MO_CmdContact::AtV, its.v.start()},
                                          {MO_CmdContact::AtV, its.v.end()}}) {
            const MoContact side(DagNodeInstance(patch), type, value);
            if (side.evaluateEnd(MoContact::Start)->point[1] < 1e-9 &&
                side.evaluateEnd(MoContact::Last)->point[1] < 1e-9)
                made->curves.emplace_back(side);
        }
    }
    ASSERT_EQ(made->curves.size(), 4u);
    // Upright and 1 high, so the area of all walls is the length of the border, 4 * 1, with or
    // without a row.
    made->angle.add(0, 0), made->height.add(0, 1);
    const Draft& draft = install(std::move(made));
    expectAllAfterEachEdit(
        [&] {
            return areaOf({draft.walls.begin(), draft.walls.end()});
        },
        [] { return 4.; });
}

/// The window lies within the patch that is halved.
TEST_F(NewPatches, HaveTheRimsOfTheirWindows) {
    const double centre[] = {1.5, 1.5, 5}, up[] = {0, 0, 1};
    Dag_node* const ring = add(zq_bs_cir_CrN(centre, 0.3, up));
    auto thrown = std::make_unique<Project>();
    thrown->curves = {on(ring)}, thrown->surface = body->dagNode(), thrown->tolerance = 1e-4;
    const Project& window = install(std::move(thrown));
    edit([&] {
        ASSERT_TRUE(MO_msf_trim_command_create(body->dagNode(), TrimSide::Discard, {{1.5, 1.5, 0}}));
    });
    auto made = std::make_unique<Draft>();
    made->curves.emplace_back(
        MoContact(DagNodeInstance(window.results[0]->surfaceNode), window.results[0].value));
    made->angle.add(0, 0), made->height.add(0, 1);
    const Draft& draft = install(std::move(made));
    const auto areaOfWalls = [&] { return areaOf({draft.walls.begin(), draft.walls.end()}); };
    // The walls are 1 high, so their area equals the length of the rim, about 1.885.
    constexpr double kAround = 2 * M_PI * 0.3;
    EXPECT_NEAR(areaOfWalls(), kAround, 1e-3);
    // The new row runs at x = 1.5, through the middle of the window, so its rim is shared by two
    // patches from here on.
    editCage([](Subdiv::Cage& cage) { cages::cutRow(cage, {1, 6, 11, 16}, {2, 7, 12, 17}); });
    EXPECT_NEAR(areaOfWalls(), kAround, 1e-3);
    edit([&] {
        DagTransform moved;
        // The window then reaches from x = 1.4 to 2.0 and still lies across the new row.
        moved.translation[0] = 0.2;
        DAG_transform_set(ring, moved);
        MSG_send_dag_modified(ring);
        MSG_send_update();
    });
    EXPECT_NEAR(areaOfWalls(), kAround, 1e-3);
    ASSERT_TRUE(draft.walls[0]);
    // Takes back the move of the ring and then the row. The rim belongs to one patch again, and
    // the command must have a single curve again too, not the pieces it had meanwhile.
    for (int i = 0; i < 2; ++i) undo();
    EXPECT_NEAR(areaOfWalls(), kAround, 1e-3);
    EXPECT_EQ(draft.curves.size(), 1u);
}

/// Its edge was picked where the window is cut out, and the rows cross there.
TEST_F(NewPatches, HaveTheFlangeOfAWindowThatGoesFar) {
    const double centre[] = {1.5, 1.5, 5}, up[] = {0, 0, 1};
    constexpr double kRadius = 0.3, kRoll = 0.05;
    Dag_node* const ring = add(zq_bs_cir_CrN(centre, kRadius, up));
    auto thrown = std::make_unique<Project>();
    thrown->curves = {on(ring)}, thrown->surface = body->dagNode(), thrown->tolerance = 1e-4;
    const Project& window = install(std::move(thrown));
    edit([&] {
        ASSERT_TRUE(MO_msf_trim_command_create(body->dagNode(), TrimSide::Discard, {{1.5, 1.5, 0}}));
        MSG_send_update();
    });
    auto made = std::make_unique<TubeFlange>();
    Dag_node* const patch = window.results[0]->surfaceNode;
    zq_for_ring_edges(DAG_get_first_trim_region(patch), [&](zq_tedge* edge) {
        const MoContact its(DagNodeInstance(patch), edge);
        const auto start = its.evaluateEnd(MoContact::Start);
        // The region also has the outer border of the patch. An edge that starts within 0.31 of
        // the centre is part of the rim; the border is at least 0.5 away.
        if (std::hypot(start->point[0] - 1.5, start->point[1] - 1.5) < kRadius + 0.01)
            made->edges.emplace_back(its);
    });
    made->radius.add(0, kRoll), made->angle.add(0, 90);
    const TubeFlange& flange = install(std::move(made));
    // A quarter of a ring-shaped tube: its distance from the axis is kRadius - kRoll * sin(t)
    // while t goes from 0 to 90 degrees. Summed up, that is pi² * 0.05 * 0.3 - 2 * pi * 0.05²,
    // about 0.132. The second check tells whether the roll is at the place of the hole.
    const auto expectRoll = [&](double x, double y) {
        // It bends into the hole.
        EXPECT_NEAR(areaOf({flange.roll}), M_PI * kRoll * M_PI * kRadius - 2 * M_PI * kRoll * kRoll, 1e-3);
        const auto place = at(flange.roll, 0, 0);
        EXPECT_NEAR(std::hypot(place[0] - x, place[1] - y), kRadius, kRoll + 1e-3);
    };
    expectRoll(1.5, 1.5);
    std::vector<int32_t> middle;
    editCage([&](Subdiv::Cage& cage) { middle = cages::cutRow(cage, {1, 6, 11, 16}, {2, 7, 12, 17}); });
    expectRoll(1.5, 1.5);
    editCage([&](Subdiv::Cage& cage) {
        // This row runs at y = 1.5 and includes middle[1] and middle[2] of the first, so both
        // cross in the centre of the window, and four patches share its rim.
        cages::cutRow(cage, {9, 8, 7, middle[1], 6, 5}, {14, 13, 12, middle[2], 11, 10});
    });
    expectRoll(1.5, 1.5);
    // The centre goes to (3, 0.5), on the border between two columns, then to (2.5, 0.5) within
    // one face, and back to the crossing. The first two are outside the face on which the edges
    // were picked.
    for (const auto& [x, y] : {std::pair(1.5, -1.), {1., -1.}, {0., 0.}}) {
        edit([&, x = x, y = y] {
            DagTransform moved;
            moved.translation[0] = x, moved.translation[1] = y;
            DAG_transform_set(ring, moved);
            MSG_send_dag_modified(ring);
            MSG_send_update();
        });
        expectRoll(1.5 + x, 1.5 + y);
        EXPECT_EQ(flange.command()->status, 0);
    }
}

/// A line that is thrown onto them comes in a curve in space for each. Whoever goes along all of it does so in however many pieces.
TEST_F(NewPatches, HaveThePipeAlongALine) {
    Dag_node* const seam = line({{0.25, 1.5, 5}, {2.75, 1.5, 5}});
    auto thrown = std::make_unique<Project>();
    thrown->curves = {on(seam)}, thrown->surface = body->dagNode(), thrown->isInSpace = true;
    const Project& pieces = install(std::move(thrown));
    constexpr double kRadius = 0.05;
    auto made = std::make_unique<TubeSurface>();
    for (const auto& piece : pieces.curvesInSpace) made->rail.emplace_back(on(piece));
    made->radius.add(0, kRadius);
    const TubeSurface& pipe = install(std::move(made));
    std::vector<double> lengths;
    const auto expectLength = [&](double length, const char* when) {
        // The area of a tube without lids, divided by its circumference, is the length of its
        // rail. A gap or a piece that is used twice shows here, however many pieces there are.
        EXPECT_NEAR(areaOf({pipe.surface}) / (2 * M_PI * kRadius), length, 1e-3) << when;
        EXPECT_EQ(MO_status_with_inputs(*pipe.command()), 0) << when;
        lengths.push_back(length);
    };
    const auto moveSeam = [&](double x) {
        edit([&] {
            DAG_transform_set(seam, {.translation = {x, 0, 0}});
            MSG_send_dag_modified(seam);
            MSG_send_update();
        });
    };
    expectLength(2.5, "drawn");
    editCage([](Subdiv::Cage& cage) { cages::cutRow(cage, {1, 6, 11, 16}, {2, 7, 12, 17}); });
    expectLength(2.5, "a row cut in");
    // The line goes from 0.25 to 2.75 and the sheet ends at 0 and 4. Moved by 3 it begins at 3.25,
    // so 0.75 is left on the sheet; moved by -2 it ends at 0.75, which leaves as much.
    for (const auto& [x, length] : {std::pair(1., 2.5), {3., 0.75}, {-2., 0.75}, {0., 2.5}}) {
        moveSeam(x);
        expectLength(length, "moved");
    }
    for (size_t i = lengths.size() - 1; i-- > 0;) {
        undo();
        EXPECT_NEAR(areaOf({pipe.surface}) / (2 * M_PI * kRadius), lengths[i], 1e-3) << i;
    }
}

TEST_F(NewPatches, AreOffsetTogether) {
    auto made = std::make_unique<VariableSurfaceOffset>();
    for (Dag_node* patch : patches()) made->surfaces.emplace_back(DagNodeInstance(patch));
    // Four different distances, one for each corner, so that corners which change places can be
    // told apart.
    std::ranges::copy(std::array{0.1, 0.2, 0.3, 0.5}, made->distances);
    const VariableSurfaceOffset& offset = install(std::move(made));
    expectNoneToNotice(
        [&] {
            double sum = 0;
            for (const double u : {0., 1.})
                for (const double v : {0., 1.}) {
                    const auto place = at(offset.result, u, v);
                    // The corners are told by where they lie and not by u and v, and weigh 1, 2, 3
                    // and 6. Distances that were swapped would change the sum, which plain adding
                    // would hide.
                    sum += place[2] * (place[0] < 2 ? 1 : 2) *
                           (place[1] < 1.5 ? 1 : 3);  // each keeps its distance
                }
            return sum;
        },
        0.02);  // the sheet's corners are round, and a little less so with the row
}

/// The rail runs along their border.
TEST_F(NewPatches, AreStitchedAlongTheirSides) {
    auto made = std::make_unique<AutoStitch>();
    for (Dag_node* patch : patches()) {
        // Takes the sides where v ends and keeps those at y = 3, one for each of the four columns.
        const MoContact side(DagNodeInstance(patch), MO_CmdContact::AtV, DAG_get_zq_surface(patch)->v.end());
        if (side.evaluateEnd(MoContact::Start)->point[1] > 2.9) made->rail.emplace_back(side);
    }
    ASSERT_EQ(made->rail.size(), 4u);
    Dag_node* const other = sheet({0, 4, 0}, {4, 0, 0}, {0, 1, 0});
    made->last.emplace_back(other);
    const AutoStitch& stitch = install(std::move(made));
    expectNoneToNotice([&] { return areaOf({stitch.seams.begin(), stitch.seams.end()}); });
}

TEST_F(NewPatches, AreStitched) {
    auto made = std::make_unique<AutoStitch>();
    for (Dag_node* patch : patches()) made->first.emplace_back(patch);
    made->last.emplace_back(sheet({0, 4, 0}, {4, 0, 0}, {0, 1, 0}));
    // Runs below the gap, halfway between the border of the body at y = 3 and the other sheet at y
    // = 4.
    made->rail.emplace_back(on(line({{0, 3.5, -1}, {4, 3.5, -1}})));
    const AutoStitch& stitch = install(std::move(made));
    expectNoneToNotice([&] { return areaOf({stitch.seams.begin(), stitch.seams.end()}); });
}

TEST_F(NewPatches, AreBridged) {
    auto made = std::make_unique<BridgeFillet>();
    // Both sheets rise from z = -6 to the height of the body and lean outwards, one on each side
    // of it.
    made->first = {sheet({0, 0, -6}, {4, 0, 0}, {0, -1, 6})};
    made->second = {sheet({0, 3, -6}, {4, 0, 0}, {0, 1, 6})};
    for (Dag_node* patch : patches()) made->bridge.emplace_back(patch);
    made->shown = BridgeFillet::Bridge::Template;
    const BridgeFillet& fillet = install(std::move(made));
    expectNoneToNotice([&] { return areaOf({fillet.fillet}); });
    // The check above ends with the row cut in, so these are the patches of the changed cage, and
    // new ones must be templated as well.
    for (const Dag_node* patch : patches()) EXPECT_TRUE(DAG_get_templated(patch));
}

TEST_F(NewPatches, AreReachedByWalls) {
    auto made = std::make_unique<Draft>();
    // Slants a little, from y = 1.4 to 1.6, so it runs along no border of the patches.
    made->curves.emplace_back(on(line({{0.5, 1.4, 2}, {3.5, 1.6, 2}})));
    for (Dag_node* patch : patches()) made->targets.emplace_back(patch);
    made->standsOnTargets = made->reachesTargets = true;
    const Draft& draft = install(std::move(made));
    expectNoneToNotice([&] { return areaOf({draft.walls.begin(), draft.walls.end()}); });
}

/// Whoever has one patch alone gets what lies there, and nothing else.
TEST_F(NewPatches, GoToWhoHadTheirPlace) {
    auto made = std::make_unique<SurfaceLines>();
    made->surfaces.emplace_back(patches()[0]);
    // The plane at x = 0.7 meets the first face, which is parted at 0.5 by the row.
    made->direction = {1, 0, 0}, made->point = {0.7, 0, 0};
    const SurfaceLines& lines = install(std::move(made));
    editCage([&](Subdiv::Cage& cage) { cages::cutRow(cage, {0, 5, 10, 15}, {1, 6, 11, 16}); });
    EXPECT_EQ(lines.surfaces.size(), 2u);
    // Both halves are inputs now, but only the one from 0.5 to 1 has a line. Undoing must leave
    // one input and not an empty second one.
    EXPECT_EQ(lines.surfaces[0].curves.size() + lines.surfaces[1].curves.size(), 1u);
    undo();
    EXPECT_EQ(lines.surfaces.size(), 1u);
}

}  // namespace
