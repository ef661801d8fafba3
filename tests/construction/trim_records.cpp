#include "geometry/trims/trim_records.h"

#include <gmock/gmock.h>

#include "nurbs/build.h"
#include "nurbs/rings.h"
#include "shapes/faces.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

std::vector<int> stages(const TrimSelectors& selectors) {
    std::vector<int> result;
    for (const auto& selector : selectors) result.push_back(selector->stage);
    return result;
}

struct TrimRecords : testing::Test {
    Trim_info trims;
    int user = 0, other = 0;

    void add(double u, int stage, void* history = nullptr, uint32_t side = 0) {
        MO_trim_record_add_selector(&trims, u, 0.5, side, stage, history);
    }
};

TEST_F(TrimRecords, SelectorsStandByStage) {
    EXPECT_EQ(MO_trim_record_max_stage(&trims), -1);
    add(1, 1);
    add(2, 0);
    add(3, 1);
    add(4, 0, &user);
    EXPECT_THAT(stages(trims.selectors), ElementsAre(0, 0, 1, 1));
    EXPECT_THAT(MO_trim_record_stage_points(&trims, 1), ElementsAre(Pair(1, 0.5), Pair(3, 0.5)));
    EXPECT_THAT(MO_trim_record_stage_points(&trims, 7), IsEmpty());
    EXPECT_TRUE(MO_trim_record_stage_has_history(&trims, 0));
    EXPECT_FALSE(MO_trim_record_stage_has_history(&trims, 1));

    EXPECT_EQ(MO_trim_record_find_selector(&trims, {}, {}), nullptr);
    EXPECT_EQ(MO_trim_record_find_selector(&trims, &user, 0)->u, 4);
    EXPECT_EQ(MO_trim_record_find_selector(&trims, &user, 1), nullptr);
    EXPECT_EQ(MO_trim_record_find_selector(&trims, nullptr, {})->u, 2) << "the user's own have no history";
}

TEST_F(TrimRecords, SelectorsAreRemovedByStageAndHistory) {
    for (int stage = 0; stage < 4; ++stage) add(stage, stage, stage % 2 ? &user : &other);
    MO_trim_record_remove_history(&trims, &other);
    EXPECT_THAT(stages(trims.selectors), ElementsAre(1, 3));
    MO_trim_record_remove_stage(&trims, 1);
    EXPECT_THAT(stages(trims.selectors), ElementsAre(3));
    TR_deleteTrimSelectors(&trims, 2);
    EXPECT_THAT(trims.selectors, IsEmpty());
}

TEST_F(TrimRecords, HistoriesChangeHands) {
    add(0, 0, &user);
    add(0, 1, &user);
    MO_trim_record_set_history(&trims, &other, 1);
    EXPECT_EQ(trims.selectors[0]->history, &user);
    MO_trim_record_replace_history(&trims, &other, nullptr);
    EXPECT_EQ(trims.selectors[1]->history, nullptr);
    MO_trim_record_set_history(&trims, &other);
    EXPECT_EQ(trims.selectors[0]->history, &other);
}

TEST_F(TrimRecords, PickedPointsFollowTheParameters) {
    add(0.25, 0);
    const double swapAndShift[4][4] = {{0, 2, 0, 0}, {1, 0, 0, 0}, {0, 0, 1, 0}, {10, 20, 0, 1}};
    MO_trim_record_transform_uv(&trims, swapAndShift);
    EXPECT_THAT(MO_trim_record_stage_points(&trims, 0), ElementsAre(Pair(10.5, 20.5)));
}

TEST_F(TrimRecords, AStageIsSetAside) {
    add(1, 0, &user);
    add(2, 1);
    MO_trim_record_save_stage(&trims, 0);
    ASSERT_THAT(stages(trims.savedSelectors), ElementsAre(0));
    EXPECT_EQ(trims.savedSelectors[0]->history, nullptr);
    MO_trim_record_save_stage(&trims, -1);
    EXPECT_THAT(trims.savedSelectors, IsEmpty());
}

TEST_F(TrimRecords, CurvesAreForgotten) {
    MO_Curve_on_Surface gone, kept;
    add(0, 0);
    trims.selectors[0]->edges = {{&gone, {}}, {&kept, {{0, 1, true}}}};
    MO_trim_record_forget_cos(&trims, &gone);
    ASSERT_EQ(trims.selectors[0]->edges.size(), 1U);
    EXPECT_EQ(trims.selectors[0]->edges[0].curve, &kept);

    trims.selectors[0]->divides = std::make_unique<TrimDivideList>();
    TrimDivideMap& map = trims.selectors[0]->divides->pieces.emplace_back();
    map.pending = {{&gone, &gone}, {&kept, &gone}, {&gone, &kept}};
    EXPECT_THAT(MO_trim_map_merge_pending(map),
                testing::UnorderedElementsAre(Pair(&gone, &kept), Pair(&kept, &gone)));
    EXPECT_THAT(map.pending, IsEmpty());
    MO_trim_record_forget_cos(&trims, &gone);
    EXPECT_THAT(map.curves, ElementsAre(Pair(&kept, &gone)))
        << "a replay of the divide would read the freed curve";
}

TEST_F(TrimRecords, FacesAreKeptForEachStage) {
    zq_surface* surface = zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    MO_trim_record_set_stage_faces(&trims, 3);
    EXPECT_EQ(trims.stageFaces.size(), 3U);
    EXPECT_EQ(MO_trim_record_stage_faces(&trims, 3), nullptr);

    for (int i = 0; i < 2; ++i) MO_face_ring_insert(&trims, new zq_face);
    MO_face_ring_set_owner(&trims, surface);
    EXPECT_EQ(surface->shares, 3);
    MO_trim_record_set_stage_faces(&trims, 2);
    MO_trim_record_set_stage_faces(&trims, 2);  // in place of the first
    EXPECT_EQ(zq_ring_length(MO_trim_record_stage_faces(&trims, 2)), 2);
    EXPECT_EQ(surface->shares, 5);
    for (const int stage : {-1, 0, 4}) EXPECT_EQ(MO_trim_record_stage_faces(&trims, stage), nullptr);

    add(1, 0, &user);
    trims.stageCount = 1;
    const auto copy = MO_trim_record_copy(&trims);
    EXPECT_EQ(copy->stageCount, 1);
    EXPECT_EQ(zq_ring_length(copy->face), 2);
    EXPECT_EQ(copy->selectors[0]->history, nullptr);
    EXPECT_THAT(copy->stageFaces, IsEmpty());

    MO_trim_record_clear(copy.get());
    MO_trim_record_clear(&trims);
    EXPECT_EQ(surface->shares, 1) << "a face still holds the surface";
    zq_delete(&surface);
}

}  // namespace
