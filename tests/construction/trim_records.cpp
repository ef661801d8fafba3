/*
 * Checks the record of a surface's trims: numbered stages that hold picked points, the curves
 * around each pick, and sometimes finished faces. Stage numbers start at 1 and index the list of
 * stages, so adding and removing must keep them steady. Copies are tested along with the
 * originals, because a copy exchanges curves, drops owners and takes its own shares of the
 * surface.
 */
#include "geometry/trims/trim_records.h"

#include <gmock/gmock.h>

#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/rings.h"
#include "shapes/faces.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

struct TrimRecords : testing::Test {
    Trim_info trims;

    std::vector<int> counts() const {
        std::vector<int> picks;
        for (const auto& stage : trims.stages) picks.push_back(static_cast<int>(stage->picks.size()));
        return picks;
    }
};

TEST_F(TrimRecords, StagesKeepTheirNumbers) {
    MO_trim_record_add_pick(&trims, 3, 1, 0.5);
    MO_trim_record_add_pick(&trims, 2, 2, 0.5, TrimSide::Discard);
    MO_trim_record_add_pick(&trims, 3, 3, 0.5);
    EXPECT_THAT(counts(), ElementsAre(0, 1, 2));
    EXPECT_THAT(MO_trim_record_stage_points(&trims, 3), ElementsAre(Pair(1, 0.5), Pair(3, 0.5)));
    // Numbers outside 1 to 3 give an empty list, not a failure.
    for (const int beyond : {-1, 0, 4}) EXPECT_THAT(MO_trim_record_stage_points(&trims, beyond), IsEmpty());

    trims.currentStage = 3;
    // A stage in the middle is emptied but stays, so that stage 3 keeps its number. The last one
    // really goes, and the current stage steps back from 3 to 2 with it.
    MO_trim_record_remove_stage(&trims, 2);
    EXPECT_THAT(counts(), ElementsAre(0, 0, 2));
    MO_trim_record_remove_stage(&trims, 3);
    EXPECT_THAT(counts(), ElementsAre(0, 0));
    EXPECT_EQ(trims.currentStage, 2);
}

TEST_F(TrimRecords, CommandsFindTheirStage) {
    const uint64_t owner = MO_new_trim_owner();
    MO_trim_record_set_stage(&trims, 1, {});
    MO_trim_record_set_stage(&trims, 2, {.owner = owner});
    EXPECT_EQ(MO_trim_record_find_owner(&trims, owner), 2);
    EXPECT_EQ(MO_trim_record_find_owner(&trims, MO_new_trim_owner()), std::nullopt);
    EXPECT_EQ(MO_trim_record_find_owner(&trims, 0), std::nullopt) << "the user's belong to nobody";
    EXPECT_EQ(MO_trim_record_find_owner(MO_trim_record_copy(&trims).get(), owner), std::nullopt);
}

TEST_F(TrimRecords, PickedPointsFollowTheParameters) {
    MO_trim_record_add_pick(&trims, 1, 0.25, 0.5);
    // Points are rows multiplied from the left, with the shift in the last row: (0.25, 0.5)
    // becomes u = 0.5 + 10 and v = 2 * 0.25 + 20.
    const double swapAndShift[4][4] = {{0, 2, 0, 0}, {1, 0, 0, 0}, {0, 0, 1, 0}, {10, 20, 0, 1}};
    const auto before = MO_trim_record_clone_header(&trims);
    MO_trim_record_transform_uv(&trims, swapAndShift);
    EXPECT_THAT(MO_trim_record_stage_points(&trims, 1), ElementsAre(Pair(10.5, 20.5)));
    EXPECT_THAT(MO_trim_record_stage_points(before.get(), 1), ElementsAre(Pair(0.25, 0.5)))
        << "an undo has the former value";
}

TEST_F(TrimRecords, CurvesAreForgottenOrExchanged) {
    Dag_node surface;
    MO_Curve_on_Surface gone, kept, counterpart;
    kept.surfaceNode = &surface;
    MO_trim_record_set_stage(
        &trims, 1,
        {TrimSide::Keep, {{0, 0, {{KnownCurve(&gone), {}}, {KnownCurve(&kept), {{0, 1, true}}}}}}});
    // The map names a counterpart for kept alone, and the copy has just that edge, now on the
    // counterpart.
    const auto copy = MO_trim_record_copy(&trims, {{&kept, &counterpart}});
    ASSERT_EQ(copy->stages[0]->picks[0].edges.size(), 1U);
    EXPECT_EQ(copy->stages[0]->picks[0].edges[0].curve, &counterpart);

    MO_trim_record_forget_cos(&trims, &gone);
    ASSERT_EQ(counts(), std::vector{1}) << "the other curve still tells what was meant";
    kept.surfaceNode = nullptr;
    // With its last curve forgotten the pick goes too, but the stage remains and counts 0.
    MO_trim_record_forget_cos(&trims, &kept);
    EXPECT_EQ(counts(), std::vector{0});
}

/// Trims that wait in the history may come back after a curve has gone for good.
TEST_F(TrimRecords, TellHowCurvesRanThatAreFreed) {
    const double start[] = {0, 0, 0}, end[] = {1, 2, 0};
    MO_Curve_on_Surface* curve = MO_cos_alloc(nullptr);
    curve->spline = zq_bs_line_2pt(start, end);
    // The course is taken while the curve still exists, as it is freed before the pick is
    // followed. It ends at (1, 2), the end of the whole line, although the picked range stops at
    // 0.5.
    trim_selector pick{0, 0, {{KnownCurve(curve), {{0, 0.5, true}}, MO_trim_course(*curve)}}};
    pick.asPicked = std::make_shared<const trim_selector>(pick);
    MO_cos_free(&curve);
    MO_trim_follow({&pick, 1});
    EXPECT_THAT(pick.edges[0].course.end, ElementsAre(1, 2));
    EXPECT_EQ(pick.edges[0].curve->surfaceNode, nullptr);
}

TEST_F(TrimRecords, FacesAreKeptForEachStage) {
    zq_surface* surface = zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    MO_trim_record_set_stage_faces(&trims, 3);
    EXPECT_TRUE(MO_trim_record_stage(&trims, 3)->leavesNothing());

    for (int i = 0; i < 2; ++i) MO_face_ring_insert(&trims, new zq_face);
    MO_face_ring_set_owner(&trims, surface);
    // One share is the test's own and each of the two faces adds one. Stage 2 then takes two more,
    // making 5, and setting it again replaces those instead of adding to them.
    EXPECT_EQ(surface->shares, 3);
    MO_trim_record_set_stage_faces(&trims, 2);
    MO_trim_record_set_stage_faces(&trims, 2);  // in place of the first
    EXPECT_EQ(zq_ring_length(MO_trim_record_stage_faces(&trims, 2)), 2);
    EXPECT_EQ(surface->shares, 5);
    for (const int stage : {-1, 0, 4}) EXPECT_EQ(MO_trim_record_stage_faces(&trims, stage), nullptr);

    {
        const auto copy = MO_trim_record_copy(&trims);
        EXPECT_EQ(zq_ring_length(copy->face), 2);
        // The copy duplicates both the current ring and that of stage 2, so 5 grows by 4. Once a
        // stage is no longer for good, copying leaves its faces out.
        EXPECT_EQ(surface->shares, 9) << "those of the stage can't be cut again";
        MO_trim_record_edit_stages(copy.get(), [](TrimStage& stage) { stage.isForGood = false; });
        EXPECT_EQ(MO_trim_record_stage_faces(MO_trim_record_copy(copy.get()).get(), 2), nullptr);
    }
    MO_trim_record_clear(&trims);
    EXPECT_EQ(surface->shares, 1) << "a face still holds the surface";
    zq_delete(&surface);
}

}  // namespace
