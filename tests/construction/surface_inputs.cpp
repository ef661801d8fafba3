/*
 * Checks the keys that name a part of a surface node, and the geometry fetched for them. A key
 * orders by node, then face, then a last number. InputConstructor turns such a choice into a
 * surface or a face placed where the node lies in the scene.
 */
#include "construction/contacts/surface_inputs.h"

#include <set>

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

using qxDMD::InputConstructor;
using qxDMD::InputSpan;

namespace {

struct SurfaceInputs : scene_test::Scene {};

TEST_F(SurfaceInputs, KeysAreSortedByNodeThenFace) {
    Dag_node *a = make("a"), *b = make("b");
    const std::set<InputSpan> keys{{b, 0, 0}, {a, 0, 1}, {a, -1, 3}, {a, 0, 0}, {a, 0, 1}};
    ASSERT_EQ(keys.size(), 4U);
    // Nodes compare by address, so either may come first in the set; the search finds the first
    // key of a wherever it starts.
    const auto ofA = std::ranges::find(keys, a, &InputSpan::node);
    EXPECT_EQ(*ofA, (InputSpan{a, -1, 3}));
    EXPECT_EQ(InputSpan(), (InputSpan{nullptr, 0, 0}));
}

TEST_F(SurfaceInputs, ShowTheChosenFaceWhereItLies) {
    Dag_node* node = DAG_new_surface_node(face_tests::makePlane(5, 10).release());
    DAG_insert_below(VO_getWorld(), node);
    DagTransform moved;
    moved.translation[2] = 5;
    DAG_transform_set(node, moved);
    const DagNodeInstance surface(node);
    const InputConstructor whole(surface);
    ASSERT_TRUE(whole.geometry());
    EXPECT_EQ(whole.geometry()->kind, ZqKind::Surface);
    EXPECT_EQ(zq_box(whole.geometry())->min[2], 5);

    zq_face* first =
        face_tests::makeFace(DAG_get_zq_surface(node), {face_tests::makeCircle(0.5, 0.5, 0.2)}).release();
    ASSERT_TRUE(DAG_add_zq_face(node, first));
    // The node now has a single face, number 0, so its neighbours on both sides give no geometry.
    for (const int face : {-1, 1}) EXPECT_FALSE(InputConstructor(surface, face).geometry());
    const InputConstructor input(surface, 0, 7, true);
    ASSERT_TRUE(input.geometry());
    EXPECT_EQ(input.geometry()->kind, ZqKind::Face);
    EXPECT_EQ(zq_box(static_cast<const zq_face*>(input.geometry())->surface)->min[2], 5);
    // The last argument takes no part in equality, but the third does.
    EXPECT_TRUE(input == InputConstructor(surface, 0, 7, false));
    EXPECT_FALSE(input == InputConstructor(surface, 0, 6, true));
}

}  // namespace
