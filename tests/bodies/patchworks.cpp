/*
 * Builds a patchwork of three flat patches by hand and follows it through deletion, editing,
 * copying and trimming. The patches are nodes below one group, whose MultiSurface attribute holds
 * their topology and trim stages. Neighbours are read from that topology as lines of text, so that
 * a failure shows at once which stretch is wrong. Undo has to bring back nodes, neighbours and
 * trims together.
 */
#include "bodies/patchworks.h"

#include <gmock/gmock.h>

#include <array>

#include "../scene/scene.h"
#include "geometry/trims/stages.h"
#include "nurbs/build.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/node.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"
#include "scene/shapes/surface_curves.h"

namespace {

using namespace qxDMD;
using namespace scene_test;
using testing::ElementsAre;
using testing::IsEmpty;

/// Two squares side by side, and a wide one above both:
///
///     c c
///     a b
class Patchworks : public Scene {
 protected:
    // The vertices are numbered row by row: 0 to 2 at the bottom, 3 to 5 in the middle, 6 and 7 at
    // the top. All is made in one edit, so that the undos of a test don't get between the patches
    // and their topology.
    void SetUp() override {
        Scene::SetUp();
        edit([&] {
            whole = make("whole");
            a = patch("a", 0, 0, 1);
            b = patch("b", 1, 0, 1);
            c = patch("c", 0, 1, 2);
            PatchMesh mesh;
            for (int i = 0; i < 8; ++i) mesh.addVertex();
            const auto add = [&](Dag_node* node, std::vector<int32_t> corners, std::vector<PatchSide> sides) {
                const int32_t f = mesh.addFace(corners, node);
                // The sides are handed out in the order of the corners, so there must be as many
                // of them as corners.
                size_t i = 0;
                mesh.eachSide(f, [&](int32_t e) { mesh.editEdge(e) = sides[i++]; });
            };
            // A side has its start, its end and the boundary it lies on. The loop runs round the
            // patch, so the top and left sides run against their parameter, from 1 to 0.
            add(a, {0, 1, 4, 3}, {{0, 1, 0}, {0, 1, 1}, {1, 0, 2}, {1, 0, 3}});
            add(b, {1, 2, 5, 4}, {{0, 1, 0}, {0, 1, 1}, {1, 0, 2}, {1, 0, 3}});
            // The lower boundary of c is two sides, since vertex 4 splits it at 0.5: one along a
            // and one along b. Hence five corners on a patch with four boundaries.
            add(c, {3, 4, 5, 7, 6}, {{0, 0.5, 0}, {0.5, 1, 0}, {0, 1, 1}, {1, 0, 2}, {1, 0, 3}});
            auto* attribute = new MultiSurface;
            // The node owns the attribute from here on; the plain pointer is only for setting the
            // topology.
            DAG_get_DagNode(whole)->addAttribute(Owned<DagNodeAttribute>(attribute));
            attribute->setTopology(MultiSurfaceTopology(mesh));
        });
    }
    Dag_node* patch(const char* name, double x, double y, double width) {
        const double points[] = {x, y, 0, x + width, y, 0, x, y + 1, 0, x + width, y + 1, 0},
                     knots[] = {0, 1};
        Dag_node* node = DAG_new_surface_node(
            zq_srf_from_array(3, 0, 1, 1, 1, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN, points, knots, knots), name);
        DAG_insert_below(whole, node);
        return node;
    }
    /// "c 0.5-1 = 0-1 of 2": along which stretch, and where that is on the neighbour.
    std::vector<std::string> beside(Dag_node* node, int boundary) {
        std::vector<std::string> all;
        for (const MsfSideNeighbour& n :
             MultiSurface::find(whole)->getTopology().sideNeighbours(node, boundary)) {
            char text[80];
            std::snprintf(text, sizeof text, "%s %g-%g = %g-%g of %d", n.patch->name.c_str(), n.start, n.end,
                          n.itsStart, n.itsEnd, n.itsBoundary);
            all.push_back(text);
        }
        return all;
    }
    Dag_node *whole = nullptr, *a = nullptr, *b = nullptr, *c = nullptr;
};

TEST_F(Patchworks, NeighboursLieAlongStretches) {
    EXPECT_THAT(beside(c, 0), ElementsAre("a 0-0.5 = 0-1 of 2", "b 0.5-1 = 0-1 of 2"));
    // The stretch runs the way b's own side does, from vertex 5 to 4. There c has the parameters 1
    // and 0.5.
    EXPECT_THAT(beside(b, 2), ElementsAre("c 1-0 = 1-0.5 of 0"));
    EXPECT_THAT(beside(a, 3), IsEmpty());
    // The group is no patch itself, so it has no neighbours.
    EXPECT_THAT(beside(whole, 0), IsEmpty());
}

TEST_F(Patchworks, ADeletedPatchComesBackWithItsNeighbours) {
    const auto before = beside(c, 0);
    // Deleting a patch takes it out of the topology too: c keeps only the neighbour along the
    // other half.
    edit([&] { DAG_delete_node(a); });
    EXPECT_THAT(beside(c, 0), ElementsAre("b 0.5-1 = 0-1 of 2"));
    EXPECT_THAT(MultiSurface::find(whole)->getPatchNodes(), ElementsAre(b, c));
    undo();
    EXPECT_EQ(beside(c, 0), before);
    EXPECT_EQ(MultiSurfacePatch::find(a)->owner(), MultiSurface::find(whole));
    redo();
    EXPECT_THAT(MultiSurface::find(whole)->getPatchNodes(), ElementsAre(b, c));
    undo();
    // The whole goes with its attribute and patches, and must come back with the same neighbours.
    edit([&] { DAG_delete_node(whole); });
    undo();
    EXPECT_EQ(beside(c, 0), before);
}

TEST_F(Patchworks, AfterAnEditNeighboursAreFoundByPlace) {
    edit([&] {
        // This moves the corner of a at (0, 0), which neither b nor c touches, so both still lie
        // along it.
        DAG_edit_zq_surface(DAG_get_spline_surface(a), {},
                            [](zq_surface& s) { return s.cvs[0] -= 0.5, true; });
    });
    EXPECT_TRUE(MultiSurface::find(whole)->getTopology().isPatchModified(a));
    EXPECT_THAT(beside(c, 0), ElementsAre("a 0-0.5 = 0-1 of 2", "b 0.5-1 = 0-1 of 2"));
    edit([&] {
        // Away from c, but still along b.
        DAG_edit_zq_surface(DAG_get_spline_surface(a), {},
                            [](zq_surface& s) { return s.cvs[s.cvs.size() / 2 + 2] += 0.5, true; });
    });
    // The side stored for b here runs from 1 to 0, but the stretch found by place runs from 0 to
    // 1.
    EXPECT_THAT(beside(b, 3), ElementsAre("a 0-1 = 0-1 of 1"));
    undo();
    // Only with both edits undone does the patch count as unmodified again.
    undo();
    EXPECT_FALSE(MultiSurface::find(whole)->getTopology().isPatchModified(a));
}

TEST_F(Patchworks, CopiesHaveCopiesOfThePatches) {
    Dag_node* copy = nullptr;
    edit([&] { DAG_insert_beside(whole, copy = DAG_copy_node(whole)); });
    const auto& patches = MultiSurface::find(copy)->getPatchNodes();
    ASSERT_EQ(patches.size(), 3u);
    for (Dag_node* each : patches) {
        EXPECT_EQ(DAG_get_parent(each), copy);
        EXPECT_EQ(MultiSurfacePatch::find(each)->owner(), MultiSurface::find(copy));
    }
    // A patch copied without its group belongs to no patchwork.
    edit([&] { DAG_insert_beside(whole, copy = DAG_copy_node(a)); });
    EXPECT_FALSE(MultiSurfacePatch::isMultiSurfacePatch(copy));
}

TEST_F(Patchworks, TrimsKnowWhatTheyLeftOfPatches) {
    MultiSurface* patchwork = MultiSurface::find(whole);
    edit([&] {
        // The map of a stage says which trim stage of each patch it stands for: the second stage
        // here is stage 1 of a and stage 0 of b.
        MsfTrimStage first{1, {{0.5, 0.5, 0.}}, {{a, 0}, {c, 1}}};
        MsfTrimStage second{1, {{1.5, 0.5, 0.}}, {{a, 1}, {b, 0}}};
        // Stage 9 lies beyond the two there are; the current stage is read back as 2 below.
        patchwork->setTrimInfo({{first, second}, 9});
        // With no regions given, Discard takes nothing away and Keep leaves nothing.
        const TrimWish keepsAll{TrimSide::Discard, {}, {}, {}, 0, true},
            takesAll{TrimSide::Keep, {}, {}, {}, 0, true};
        EXPECT_EQ(replaceTrimStages(a, 1, 0, std::array{keepsAll, takesAll, keepsAll}), TrimStatus::Done);
    });
    EXPECT_EQ(patchwork->getTrimInfo().currentStage, 2);
    EXPECT_TRUE(MultiSurfacePatch::isTrimmedAway(a));
    EXPECT_FALSE(MultiSurfacePatch::isTrimmedAway(b) || MultiSurfacePatch::isTrimmedAway(whole));
    // Stage 0 is the patch before its trims. The second trim takes all of it, so it is away at
    // stage 2 and stays so at 3, though the third takes nothing more.
    for (const auto& [stage, isAway] : {std::pair(0, false), {1, false}, {2, true}, {3, true}})
        EXPECT_EQ(MultiSurfacePatch::isTrimmedAwayAtStage(a, stage), isAway) << stage;

    Dag_node* copy = nullptr;
    edit([&] { DAG_insert_beside(whole, copy = DAG_copy_node(whole)); });
    const MultiSurface* copied = MultiSurface::find(copy);
    EXPECT_TRUE(MultiSurfacePatch::isTrimmedAway(copied->getPatchNodes()[0]));
    // The map of the copy must name the copied patches, not those of the original.
    EXPECT_EQ(copied->getTrimInfo().stages[1].stageMap.at(copied->getPatchNodes()[0]), 1);

    edit([&] { DAG_delete_node(a); });
    // Only c is left in the first stage, as a deleted patch leaves the maps.
    EXPECT_EQ(patchwork->getTrimInfo().stages[0].stageMap.size(), 1);
    undo();
    EXPECT_TRUE(MultiSurfacePatch::isTrimmedAway(a));
    // Going back to stage 1, before the trim that took everything, brings the patch into view
    // again.
    edit([&] { EXPECT_TRUE(showTrimStage(a, 1)); });
    EXPECT_FALSE(MultiSurfacePatch::isTrimmedAway(a));
}

TEST_F(Patchworks, OtherPatchesTakeThePlaceOfAllOrNone) {
    const MultiSurfaceTopology& layout = MultiSurface::find(whole)->getTopology();
    // The second stage names b only, so the trims depend on the entry for b that is erased below.
    const MsfTrimInfo trims{{{0, {}, {{a, 0}}}, {1, {}, {{b, 3}}}}, 1};
    MsfNodeMap others{{a, b}, {b, c}, {c, a}};
    const auto remapped = MSF_remap_topology(layout, others);
    ASSERT_TRUE(remapped);
    EXPECT_THAT(remapped->getPatchNodes(), ElementsAre(b, c, a));
    // Here a stands in the place of c, whose first lower neighbour was a, and b now stands for
    // that.
    EXPECT_EQ(remapped->sideNeighbours(a, 0)[0].patch, b);
    EXPECT_THAT(layout.getPatchNodes(), ElementsAre(a, b, c));
    EXPECT_EQ(MSF_remap_trim_info(trims, others)->stages[1].stageMap.at(c), 3);
    EXPECT_EQ(MSF_remap_trim_info(trims, others)->currentStage, 1);
    others.erase(b);
    // One patch without a replacement is enough for nothing to be remapped.
    EXPECT_FALSE(MSF_remap_topology(layout, others));
    EXPECT_FALSE(MSF_remap_trim_info(trims, others));
}

}  // namespace
