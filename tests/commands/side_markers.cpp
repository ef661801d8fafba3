#include "commands/fillets/side_markers.h"

#include "commands/fillets/picked_side.h"
#include "geometry/trims/stages.h"
#include "nurbs/faces/faces.h"
#include "scene/shapes/surface_curves.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point, qxLinear::Vector;

namespace {

class SideMarkers : public WithCommands {};

/// Two panels side by side, of which one is drawn from below, and one has a window in its middle.
TEST_F(SideMarkers, StandOnWhatIsThereAndPointToTheSide) {
    for (const bool isMirrored : {false, true})
        for (const bool isFlipped : {false, true}) {
            SCOPED_TRACE(testing::Message() << isMirrored << isFlipped);
            Dag_node* const left = sheet({0, 0, 0}, {50, 0, 0}, {0, 60, 0});
            Dag_node* const right = sheet({100, 0, 0}, {0, 60, 0}, {-50, 0, 0});
            Dag_node* const apart = sheet({300, 0, 0}, {50, 0, 0}, {0, 60, 0});
            const double middle[] = {0.5, 0.5, 0}, up[] = {0, 0, 1};
            DAG_create_curve_on_surface(left, zq_bs_cir_CrN(middle, 0.2, up));
            const std::pair window(0.5, 0.5);
            ASSERT_TRUE(mo_trim_node_with_picks(left, TrimSide::Discard, {&window, 1}));
            if (isMirrored)
                for (Dag_node* panel : {left, right, apart}) {
                    DagTransform mirror;
                    mirror.scale[0] = -1;
                    DAG_transform_set(panel, mirror);
                }

            const PickedSide side({left, right, apart}, isFlipped, Tolerances());
            const std::vector<SideMarker> markers = MO_side_markers(side);
            ASSERT_EQ(markers.size(), 2);
            for (size_t i = 0; i < markers.size(); ++i) {
                const SideMarker& marker = markers[i];
                EXPECT_EQ(marker.surface, i == 0 ? left : right);
                EXPECT_LT((marker.normal - Vector(0, 0, isFlipped ? -1 : 1)).length(), 1e-9);
                EXPECT_NEAR(marker.along.length(), 1, 1e-9);
                EXPECT_NEAR(std::abs(dot(cross(marker.along, marker.across), marker.normal)), 1, 1e-9);
            }
            const double x = std::abs(markers[0].point[0]) / 50, y = markers[0].point[1] / 60;
            EXPECT_EQ(ZQI_isParameterValueActive(DAG_get_first_trim_region(left), x, y), 1);
        }
}

}  // namespace
