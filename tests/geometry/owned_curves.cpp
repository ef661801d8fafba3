#include "geometry/on_surfaces/owned_curves.h"

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "geometry/trims/trim_records.h"
#include "geometry/trims/trim_stages.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

namespace {

class OwnedCurves : public scene_test::Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        m_surface = DAG_new_surface_node(makePlane().release());
        DAG_insert_below(VO_getWorld(), m_surface);
    }

    /// Lines of constant v, told apart by it.
    std::vector<MO_Curve_on_Surface*> draw(void* owner, const std::vector<double>& heights) {
        std::vector<MO_Curve_on_Surface*> made;
        for (const double v : heights) {
            const double from[] = {0, v}, to[] = {2, v};
            made.push_back(MO_cos_create(m_surface, zq_bs_line_2pt(from, to, 2), false, false, owner));
        }
        return made;
    }
    static double height(const MO_Curve_on_Surface* curve) {
        double uv[3];
        zq_eval_bs_0(0.5, curve->spline, uv);
        return uv[1];
    }

    Dag_node* m_surface = nullptr;
    int m_command = 0;
};

}  // namespace

TEST_F(OwnedCurves, LiveOnInTheirNewShape) {
    for (const int before : {3, 2}) {
        const int now = 5 - before;
        const auto old =
            draw(kWaitingCurves, before == 3 ? std::vector{0.1, 0.2, 0.3} : std::vector{0.1, 0.2});
        for (MO_Curve_on_Surface* curve : old) curve->trimStage = 4, curve->flags |= COS_TRIM_CURVE;
        draw(&m_command, now == 3 ? std::vector{1.1, 1.2, 1.3} : std::vector{1.1, 1.2});
        EXPECT_TRUE(MO_cos_transfer_owner(m_surface, kWaitingCurves, &m_command));
        const auto left = MO_cos_collect_by_owner(m_surface, &m_command);
        ASSERT_EQ(left.size(), static_cast<size_t>(now));
        for (int i = 0; i < now; ++i) {
            EXPECT_TRUE(i >= 2 || left[i] == old[i]);
            EXPECT_NEAR(height(left[i]), 1.1 + 0.1 * i, 1e-12);
            EXPECT_EQ(left[i]->trimStage, 4u);
            EXPECT_TRUE(left[i]->flags & COS_TRIM_CURVE);
        }
        EXPECT_EQ(MO_cos_count_by_owner(m_surface, kWaitingCurves), 0);
        EXPECT_EQ(MO_cos_delete_by_owner(m_surface, &m_command), now);
    }
}

TEST_F(OwnedCurves, StayHiddenWhereACommandMadeNone) {
    const auto old = draw(kWaitingCurves, {0.1, 0.2});
    EXPECT_FALSE(MO_cos_transfer_owner(m_surface, kWaitingCurves, &m_command));
    EXPECT_EQ(MO_cos_collect_by_owner(m_surface, &m_command), old);
    EXPECT_EQ(MO_cos_count_visible_by_owner(m_surface, &m_command), 0);
    draw(&m_command, {0.5});
    MO_cos_release_owner(m_surface, &m_command);
    EXPECT_EQ(DAG_count_curves_on_surface(DAG_get_curves_on_surface(m_surface)), 1);
    EXPECT_EQ(DAG_get_curves_on_surface(m_surface)->ownerKey, nullptr) << "the visible one stays";
}

TEST_F(OwnedCurves, TakeTheLastTrimStageThatTheyBoundAlongWithThem) {
    for (const bool shared : {true, false}) {
        Trim_info* trims = DAG_get_trim_face(m_surface, true);
        MO_trim_record_add_pick(trims, 3, 0.5, 0.5);
        trims->currentStage = 3;
        auto* own = draw(&m_command, {0.1})[0];
        auto* other = draw(nullptr, {0.2})[0];
        own->trimStage = 2, own->flags |= COS_TRIM_CURVE | COS_INTERNAL;
        other->trimStage = 2;
        if (shared) other->flags |= COS_TRIM_CURVE;
        EXPECT_EQ(MO_cos_release_internal_by_owner(m_surface, &m_command), 1);
        trims = DAG_get_trim_face(m_surface, true);
        EXPECT_EQ(trims->stages.size(), shared ? 3u : 2u);
        EXPECT_EQ(trims->currentStage, shared ? 3 : 2);
        EXPECT_EQ(MO_trim_record_stage_points(trims, 3).size(), shared ? 1u : 0u);
        trims->stages.clear();
        MO_cos_free(&other);
    }
}

TEST_F(OwnedCurves, TakePartInTheStagesAfterThem) {
    auto* curve = draw(nullptr, {1})[0];
    curve->trimStage = 2;
    const auto activeStages = [&] {
        std::vector<int> stages;
        for (int stage = 1; stage <= 5; ++stage)
            if (MO_cos_active_at_stage(curve, stage)) stages.push_back(stage);
        return stages;
    };
    EXPECT_EQ(activeStages(), (std::vector{3, 4, 5}));
    curve->flags = COS_TRIM_CURVE;
    EXPECT_EQ(activeStages(), (std::vector{3}));
    curve->flags = COS_TRIM_EDGE;
    EXPECT_TRUE(activeStages().empty());
    MO_cos_cap_stage_all(curve, 1);
    EXPECT_EQ(MO_cos_min_stage_by_owner(m_surface, nullptr), 1u);
}

TEST_F(OwnedCurves, PickedPointsCountWhileTheyLieOnTheSurface) {
    Trim_info* trims = DAG_get_trim_face(m_surface, true);
    const zq_surface* surface = DAG_get_zq_surface(m_surface);
    MO_trim_record_add_pick(trims, 2, 1, 1);
    MO_trim_record_add_pick(trims, 2, 7, 1);
    MO_trim_record_add_pick(trims, 2, 1.5, 1);
    auto* internal = draw(&m_command, {1})[0];
    internal->flags |= COS_INTERNAL;
    MO_trim_record_edit_stages(trims, [&](TrimStage& stage) {
        if (!stage.picks.empty()) stage.picks[2].edges.push_back({KnownCurve(internal), {}});
    });
    EXPECT_EQ(MO_trim_stage_pick_points(surface, trims, 2, false).points.size(), 2u);
    EXPECT_EQ(MO_trim_stage_pick_points(surface, trims, 2, true).points.size(), 1u);
    EXPECT_EQ(MO_trim_stage_pick_points(surface, trims, 2, true).side, TrimSide::Keep);
}
