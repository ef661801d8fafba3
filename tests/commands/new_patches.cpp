// Commands on the patches of a subdivision body go on when rows of faces are cut into its cage, and taken out again.
#include <numeric>

#include "../modelling/cage_edits.h"
#include "bodies/subdiv.h"
#include "bodies/subdiv_edits.h"
#include "commands/construction/surface_offset_tool.h"
#include "commands/fillets/draft.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/project.h"
#include "commands/surfaces/surface_lines.h"
#include "commands/trim/trim_patchwork.h"
#include "nurbs/curves/conics.h"
#include "nurbs/surfaces/surface_measure.h"
#include "with_commands.h"

using namespace scene_test;
using qxDMD::Subdiv;

namespace {

using Nodes = std::vector<Dag_node*>;

class NewPatches : public WithCommands {
 protected:
    /// Flat, 4 by 3 faces, each 1 wide. Vertices count along x first.
    void SetUp() override {
        WithCommands::SetUp();
        edit([&] {
            body = qxDMD::createSubdiv(cages::sheet(4, 3, [](int, int) { return 0.; }));
            DAG_insert_beside(VO_getWorld(), body->dagNode());
        });
    }
    Nodes patches() const {
        Nodes all;
        body->eachFace([&](const qxDMD::SubdivFace& face) {
            all.insert(all.end(), face.patches.begin(), face.patches.end());
        });
        return all;
    }
    static double areaOf(const Nodes& nodes) {
        return std::accumulate(nodes.begin(), nodes.end(), 0., [](double sum, const Dag_node* its) {
            return sum + (its ? zq_area_srf(DAG_get_zq_surface(its), 1e-9) : 0);
        });
    }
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
        std::vector<double> states = {found()};
        const auto expectAll = [&](const char* when) {
            EXPECT_NEAR(found(), wanted(), 1e-3) << when;
            states.push_back(found());
        };
        std::vector<int32_t> middle;
        editCage([&](Subdiv::Cage& cage) { middle = cages::cutRow(cage, {0, 5, 10, 15}, {1, 6, 11, 16}); });
        expectAll("a row cut in");
        editCage([&](Subdiv::Cage& cage) {
            cages::cutRow(cage, {4, 3, 2, 1, middle[0], 0}, {9, 8, 7, 6, middle[1], 5});
        });
        expectAll("another one, from the other side");
        edit([&] {
            const auto& cage = body->getControlCage();
            std::vector<int32_t> edges;
            for (size_t i = 1; i < middle.size(); ++i) {
                const int32_t e = cage.find(middle[i - 1], middle[i]);
                edges.push_back(e == qxGeom::kNone ? cage.find(middle[i], middle[i - 1]) : e);
            }
            std::erase(edges, qxGeom::kNone);
            const qxDMD::SubdivParts parts[] = {{body->dagNode(), {}, edges, {}}};
            EXPECT_EQ(qxDMD::deleteSubdivParts(parts).message, "");
            MSG_send_update();
        });
        expectAll("edges deleted");
        for (size_t i = states.size() - 1; i-- > 0;) {
            undo();
            EXPECT_NEAR(found(), states[i], 1e-9) << i;
        }
        for (size_t i = 1; i < states.size(); ++i) {
            redo();
            EXPECT_NEAR(found(), states[i], 1e-9) << i;
        }
    }

    Subdiv* body = nullptr;
};

TEST_F(NewPatches, AreOffsetAsThoseBeforeThem) {
    auto made = std::make_unique<Offset>();
    for (Dag_node* patch : patches()) made->surfaces.emplace_back(patch);
    const Offset& offset = install(std::move(made));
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
    constexpr double kAround = 2 * M_PI * 0.3;
    EXPECT_NEAR(areaOfWalls(), kAround, 1e-3);
    editCage([](Subdiv::Cage& cage) { cages::cutRow(cage, {1, 6, 11, 16}, {2, 7, 12, 17}); });
    EXPECT_NEAR(areaOfWalls(), kAround, 1e-3);
    edit([&] {
        DagTransform moved;
        moved.translation[0] = 0.2;
        DAG_transform_set(ring, moved);
        MSG_send_dag_modified(ring);
        MSG_send_update();
    });
    EXPECT_NEAR(areaOfWalls(), kAround, 1e-3);
    ASSERT_TRUE(draft.walls[0]);
    for (int i = 0; i < 2; ++i) undo();
    EXPECT_NEAR(areaOfWalls(), kAround, 1e-3);
    EXPECT_EQ(draft.curves.size(), 1u);
}

/// Whoever has one patch alone gets what lies there, and nothing else.
TEST_F(NewPatches, GoToWhoHadTheirPlace) {
    auto made = std::make_unique<SurfaceLines>();
    made->surfaces.emplace_back(patches()[0]);
    made->direction = {1, 0, 0}, made->point = {0.7, 0, 0};
    const SurfaceLines& lines = install(std::move(made));
    editCage([&](Subdiv::Cage& cage) { cages::cutRow(cage, {0, 5, 10, 15}, {1, 6, 11, 16}); });
    EXPECT_EQ(lines.surfaces.size(), 2u);
    EXPECT_EQ(lines.surfaces[0].curves.size() + lines.surfaces[1].curves.size(), 1u);
    undo();
    EXPECT_EQ(lines.surfaces.size(), 1u);
}

}  // namespace
