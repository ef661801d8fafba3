/*
 * Measures where the curves of a SurfaceLines command lie on balls and a cone, and compares their
 * world heights with values worked out by hand. A test puts surfaces below the world, fills a
 * SurfaceLines, hands it to install, then changes its fields, its guide or the nodes. After
 * change() the tests send MSG_send_update before they measure again, so that the curves are made
 * anew. The last test needs no scene and checks cosines alone.
 */
#include "commands/surfaces/surface_lines.h"

#include <gmock/gmock.h>

#include "application/change.h"
#include "commands/surfaces/draft_curves.h"
#include "display/entities/planes.h"
#include "display/entities/space_points.h"
#include "display/entities/vectors.h"
#include "display/measures/readings.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/look/render_info.h"
#include "scene/places/placement.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/curves_on_surface.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

/// On a ball about (0, 0, 5), of radius 2.
class SurfaceLinesOnBalls : public WithCommands {
 protected:
    // A unit sphere scaled by 2 and raised by 5, so its world heights run from 3 to 7 and its
    // middle is at 5. The expected heights below all start from these numbers.
    static Dag_node* ball() {
        const double centre[] = {0, 0, 0};
        Dag_node* node = DAG_new_surface_node(zq_srf_sph(centre, 1), "ball");
        DAG_insert_below(VO_getWorld(), node);
        MO_set_node_translation(node, {0, 0, 5});
        MO_set_node_scale(node, {2, 2, 2});
        return node;
    }
    /// Heights in the world, least and most.
    static std::pair<double, double> heights(const SurfaceLines& lines, int surface = 0) {
        // Without any points the result stays at (HUGE_VAL, -HUGE_VAL), so expectHeights fails
        // when a command has drawn nothing.
        double low = HUGE_VAL, high = -HUGE_VAL;
        for (MO_Curve_on_Surface* curve : lines.surfaces[surface].curves) {
            const Dag_node* node = curve->surfaceNode;
            for (zq_cpl& points : MO_cos_3d_polyline(curve))
                for (int i = 0; i < points.count(); ++i) {
                    // The polyline's points are in the surface's own coordinates; the node's
                    // global matrix takes them into the world.
                    const double z = (qxLinear::Point(points.point(i)) * MO_global_affine(node, true))[2];
                    low = std::min(low, z), high = std::max(high, z);
                }
        }
        return {low, high};
    }
    // Both ends are compared, so equal values for low and high demand a level curve.
    static void expectHeights(const SurfaceLines& lines, double low, double high, int surface = 0) {
        EXPECT_NEAR(heights(lines, surface).first, low, 4e-3);
        EXPECT_NEAR(heights(lines, surface).second, high, 4e-3);
    }
};

TEST_F(SurfaceLinesOnBalls, EachKindLiesWhereItBelongs) {
    Dag_node* const node = ball();
    auto made = std::make_unique<SurfaceLines>();
    made->surfaces = {node};
    made->point = {0, 0, 6};
    SurfaceLines& lines = install(std::move(made));
    expectHeights(lines, 6, 6);
    const auto show = [&](SurfaceLineKind kind) {
        change(&lines, &SurfaceLines::kind, kind);
        MSG_send_update();
    };
    show(SurfaceLineKind::Horizon);
    expectHeights(lines, 5, 5);
    change(&lines, &SurfaceLines::isFromEye, true);
    change(&lines, &SurfaceLines::point, qxLinear::Point(0, 0, 9));
    MSG_send_update();
    expectHeights(lines, 6, 6);  // radius 2, seen from twice as far

    // On a radius of 2 the lines for 0 and 30 degrees lie 2 * sin 30 = 1 apart in height, to
    // whichever side of the middle the second one falls.
    change(&lines, &SurfaceLines::angles, std::vector<double>{0, 30});
    show(SurfaceLineKind::Parting);
    const auto [low, high] = heights(lines);
    EXPECT_NEAR(high - low, 1, 4e-3);
    edit([&] { DAG_flip_surface_orientation(node); });
    lift(node, 5);
    // Flipping mirrors the lines about the middle at 5, so a height h becomes 10 - h. Heights 5
    // and 6, with sum 11, would become 5 and 4, with sum 9 = 20 - 11. The tolerance is doubled
    // because two measured heights are added.
    EXPECT_NEAR(heights(lines).first + heights(lines).second, 20 - low - high, 8e-3)
        << "they go by the side that is shown";

    change(&lines, &SurfaceLines::direction, qxLinear::Vector(1, 0, 0));
    show(SurfaceLineKind::Highlights);
    EXPECT_FALSE(lines.surfaces[0].curves.empty());
    show(SurfaceLineKind::Curvature);
    EXPECT_TRUE(lines.surfaces[0].curves.empty()) << "it is the same everywhere";
}

TEST_F(SurfaceLinesOnBalls, LinesOfEqualCurvatureAreMirroredAlong) {
    // Its mean curvature rises from the upper end to the lower one.
    const double foot[] = {0, 0, 0}, head[] = {0, 0, 10};
    // The radius grows from 2 at z = 0 to 4 at z = 10. Mean curvature has the size cos(a) / 2r
    // with tan(a) = 0.2, so 1/6 is reached at r of about 2.94, which is a height of about 4.71.
    Dag_node* const cone = DAG_new_surface_node(zq_srf_cne(foot, head, 2, 4));
    DAG_insert_below(VO_getWorld(), cone);
    auto made = std::make_unique<SurfaceLines>();
    made->surfaces = {cone}, made->kind = SurfaceLineKind::Curvature, made->curvatureValue = -1. / 6;
    SurfaceLines& lines = install(std::move(made));
    const auto [low, high] = heights(lines);
    EXPECT_GT(low, 1);
    // A negative scale reverses handedness, which could turn the sign of the curvature too. The
    // line has to stay at its place on the cone: what was at z is now at -z, so least and most
    // change places.
    edit([&] { MO_set_node_scale(cone, {1, 1, -1}); });
    EXPECT_NEAR(heights(lines).first, -high, 4e-3);
    EXPECT_NEAR(heights(lines).second, -low, 4e-3);
}

TEST_F(SurfaceLinesOnBalls, FollowTheirGuideAndLoseSurfaces) {
    Dag_node *const first = ball(), *const second = ball();
    // A level plane through z = 4, which cuts both balls one below their middles.
    DISP_Plane* plane = static_cast<DISP_Plane*>(DISP_add_to_list(
        DISP_plane_create_point_axes(DISP_add_to_list(DISP_create_point({0, 0, 4})), {1, 0, 0}, {0, 0, 1})));
    auto made = std::make_unique<SurfaceLines>();
    made->surfaces = {first, second};
    made->guide.emplace(plane);
    SurfaceLines& lines = install(std::move(made));
    expectHeights(lines, 4, 4, 0);
    expectHeights(lines, 4, 4, 1);
    EXPECT_TRUE(lines.canFollow(*plane));
    // canFollow goes by the kind at the time of the call, so the kind is set here for one question
    // and put back before the next update.
    lines.kind = SurfaceLineKind::Horizon;
    EXPECT_FALSE(lines.canFollow(*plane)) << "that follows a vector, or from an eye a point";
    lines.kind = SurfaceLineKind::Contour;
    edit([&] { DAG_delete_node(first); });
    MSG_send_update();
    // The deleted ball leaves the list, so index 0 now means the second one.
    ASSERT_EQ(lines.surfaces.size(), 1u);
    expectHeights(lines, 4, 4);
    // Once its last curve is gone the command has nothing to keep and is deleted itself. Its
    // record can still be read.
    edit([&] { DAG_delete_curve_on_surface(lines.surfaces[0].curves[0]); });
    EXPECT_TRUE(lines.command()->isDeleted);
}

TEST_F(SurfaceLinesOnBalls, AreKeptByDraftLocators) {
    Dag_node *const first = ball(), *const second = ball();
    auto* const draft =
        static_cast<DISP_Draft*>(DISP_add_to_list(DISP_create_reading<DISP_Draft>({first, second})));
    // The pull points down and isn't of unit length. At 30 degrees the curve lies 2 * sin 30 = 1
    // from the middle towards the pull, at 4; at 0 degrees it is at 5.
    draft->setPull({0, 0, -3});
    draft->setDraftAngle(30);
    edit([&] { EXPECT_TRUE(MO_keep_draft_curves(draft, true)); });
    SurfaceLines* const lines = MO_draft_curves(draft);
    ASSERT_TRUE(lines);
    expectHeights(*lines, 4, 4, 0);
    expectHeights(*lines, 4, 4, 1);
    EXPECT_FALSE(MO_keep_draft_curves(draft, true)) << "they are there";
    draft->setDraftAngle(0);
    MSG_send_update();
    expectHeights(*lines, 5, 5);
    lift(second, 7);
    expectHeights(*lines, 7, 7, 1);

    const auto count = [&] {
        int all = 0;
        for (const MO_Curve_on_Surface* each = DAG_get_curves_on_surface(first); each; each = each->next)
            ++all;
        return all;
    };
    const int before = count();
    EXPECT_GT(before, 0);
    edit([&] { EXPECT_TRUE(MO_keep_draft_curves(draft, false)); });
    EXPECT_EQ(count(), 0);
    EXPECT_FALSE(MO_draft_curves(draft));
    undo();
    EXPECT_EQ(count(), before);
    // Undo brings back the same object, so the pointer taken before the removal is good again.
    ASSERT_EQ(MO_draft_curves(draft), lines);
    draft->setDraftAngle(30);
    MSG_send_update();
    expectHeights(*lines, 4, 4);
    edit([&] { DISP_delete(draft); });
    MSG_send_update();
    EXPECT_EQ(count(), before) << "they are the user's now";
}

TEST_F(SurfaceLinesOnBalls, LampsLieInAPlaneAndVectorsStandAnywhere) {
    VO_Displayable* const origin = DISP_add_to_list(DISP_create_point({0, 0, 20}));
    auto made = std::make_unique<SurfaceLines>();
    made->surfaces = {ball()};
    made->guide.emplace(DISP_add_to_list(DISP_plane_create_point_axes(origin, {1, 0, 0}, {0, 0, 1})));
    made->kind = SurfaceLineKind::Highlights;
    SurfaceLines& lines = install(std::move(made));
    EXPECT_EQ(lines.point, qxLinear::Point(0, 0, 20));
    // The lamp's direction lies in the plane: its normal (0, 0, 1) times its x axis (1, 0, 0)
    // gives (0, 1, 0).
    EXPECT_EQ(lines.direction, qxLinear::Vector(0, 1, 0));
    change(&lines, &SurfaceLines::kind, SurfaceLineKind::Contour);
    change(&lines, &SurfaceLines::point, qxLinear::Point(0, 0, 6));
    // The vector stands at height 20, far above the ball. The contour stays at 6, so the vector
    // gives a direction and leaves the point alone.
    change(&lines, &SurfaceLines::guide,
           std::optional<Input<VO_Displayable*>>(
               DISP_add_to_list(DISP_create_vector_from_direction(origin, {0, 0, 1}))));
    MSG_send_update();
    expectHeights(lines, 6, 6);
}

// The first two cases step by a third, one from 0 to 1, the other from 1/6 to 5/6, so that it
// touches neither end. A zero count gives no cosines, and with false the angle of 60 degrees
// counts alone.
TEST(InclinationBands, ChangeAtEvenCosines) {
    using testing::DoubleEq, testing::ElementsAre;
    EXPECT_THAT((InclinationBands{true, 3, 2}.cosines()),
                ElementsAre(0, DoubleEq(1 / 3.), DoubleEq(2 / 3.), 1));
    EXPECT_THAT((InclinationBands{true, 2, 3}.cosines()),
                ElementsAre(DoubleEq(1 / 6.), 0.5, DoubleEq(5 / 6.)));
    EXPECT_THAT((InclinationBands{true, 0, 2}.cosines()), ElementsAre());
    EXPECT_THAT((InclinationBands{false, 0, 0, 60}.cosines()), ElementsAre(DoubleEq(0.5)));
}

}  // namespace
