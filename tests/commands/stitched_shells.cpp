// Surfaces stitched to shells show the side that users saw of them.
#include "geometry/edits/stitch.h"

#include <cstdlib>

#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"
#include "scene/look/render_info.h"
#include "scene/shapes/surface_curves.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

class StitchedShells : public WithCommands {
 protected:
    /// A unit square whose front is above or below.
    static Dag_node* square(double x, bool isUp) {
        return isUp ? sheet({x, 0, 0}, {1, 0, 0}, {0, 1, 0}) : sheet({x, 0, 0}, {0, 1, 0}, {1, 0, 0});
    }
    static Dag_node* flipped(Dag_node* node) {
        DAG_set_surface_orientation(node, true);
        return node;
    }
    static Dag_node* mirrored(Dag_node* node) {
        DagTransform transform = DAG_transform_get(node);
        transform.scale[0] = -1;
        DAG_transform_set(node, transform);
        return node;
    }
    /// Of all faces: above is 1, below -1, and 0 stands for both.
    static int sideSeen(const std::vector<Dag_node*>& surfaces) {
        const std::vector<Dag_node*> shells = qxDMA::stitchSurfaces(surfaces, {.tolerance = 1e-3});
        EXPECT_EQ(shells.size(), 1u);
        int sum = 0, count = 0;
        zq_for_ring(DAG_get_shell_first_face(shells[0]), [&](const zq_face* face) {
            double place[4], normal[3];
            EXPECT_EQ(zq_eval2_0normal(0.5, 0.5, face->surface, place, normal), 0);
            const bool isFlipped = (face->flipNormal != 0) != DAG_get_surface_orientation(shells[0]);
            sum += (normal[2] > 0) != isFlipped ? 1 : -1, ++count;
        });
        EXPECT_EQ(count, static_cast<int>(surfaces.size()));
        return sum / count;
    }
};

TEST_F(StitchedShells, ShowTheSideThatWasSeen) {
    EXPECT_EQ(sideSeen({square(0, true), square(1, true)}), 1);
    EXPECT_EQ(sideSeen({flipped(square(0, true)), flipped(square(1, true))}), -1);
    EXPECT_EQ(sideSeen({square(0, true), flipped(square(1, false)), flipped(square(2, false))}), 1);
    EXPECT_EQ(sideSeen({flipped(square(0, false)), square(1, true), square(2, true)}), 1);
    EXPECT_EQ(sideSeen({flipped(square(0, false)), square(1, false), square(2, false)}), -1) << "most count";
    // A mirror image across x shows the same side of a level sheet as the original.
    EXPECT_EQ(sideSeen({square(0, true), mirrored(square(0, true))}), 1);
    EXPECT_EQ(sideSeen({mirrored(square(0, false)), mirrored(square(1, false))}), -1);
}

/// Half a plate that was divided along y = 1: each part is stitched with its own reflection.
TEST_F(StitchedShells, TakeTheReflectionsOfDividedSurfacesAlong) {
    const int layer = LY_create(false);
    LY_set_symmetric_of(layer, true);
    const double origin[] = {0, 0, 0}, normal[] = {1, 0, 0}, knots[] = {0, 1, 2, 3, 4};
    LY_set_symmetry_plane(layer, origin, normal);
    std::vector<Dag_node*> parts;
    edit([&] {
        for (const double from : {0., 0.5}) {
            Dag_node* const part = sheet({0, 0, 0}, {2, 0, 0}, {0, 2, 0});
            const double to = from + 0.5,
                         uv[] = {0, from, 0, 1, 1, from, 0, 1, 1, to, 0, 1, 0, to, 0, 1, 0, from, 0, 1};
            zq_curve* outline[] = {zq_crv_bs(zq_bs_data(3, 1, 4, 1, knots, uv))};
            DAG_add_zq_face(part, zq_face_crv_uv_arr_t(DAG_get_zq_surface(part), 1, outline, 1e-6, nullptr));
            layer_assign_node(part, layer);
            MO_symm_assign_layer(part);
            parts.push_back(part);
        }
    });
    int faces = 0;
    for (const Dag_node* shell : qxDMA::stitchSurfaces(parts, {.tolerance = 1e-3}))
        zq_for_ring(DAG_get_shell_first_face(shell), [&](const zq_face*) { ++faces; });
    EXPECT_EQ(faces, 4);
}

/// Cones whose tips were cut off so narrowly that nobody sees it.
TEST_F(StitchedShells, CloseNearPolesWhenAsked) {
    const double foot[] = {0, 0, 0}, top[] = {0, 0, 3};
    const auto widthOfTip = [&] {
        Dag_node* cone = DAG_new_surface_node(zq_srf_cne(foot, top, 1, 1e-4), "cone");
        DAG_insert_below(VO_getWorld(), cone);
        const auto shells = qxDMA::stitchSurfaces(std::array{cone}, {.tolerance = 1e-3});
        const zq_surface& its = *DAG_get_shell_first_face(shells.at(0))->surface;
        double a[4], b[4];
        zq_eval_srf_0(its.u.start(), its.v.end(), &its, a);
        zq_eval_srf_0((its.u.start() + its.u.end()) / 2, its.v.end(), &its, b);
        return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
    };
    EXPECT_NEAR(widthOfTip(), 2e-4, 1e-9);
    setenv("VOREL_STITCH_FIX_POLES", "1", true);
    EXPECT_NEAR(widthOfTip(), 0, 1e-12);
    unsetenv("VOREL_STITCH_FIX_POLES");
}

}  // namespace
