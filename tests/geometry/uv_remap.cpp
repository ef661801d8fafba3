#include "geometry/edits/uv_remap.h"

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "geometry/trims/trim_matching.h"
#include "geometry/trims/trim_records.h"
#include "geometry/trims/trim_stages.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/queries.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/faces.h"
#include "universe/universe.h"

namespace {
class UvRemap : public scene_test::Scene {};
}  // namespace

TEST_F(UvRemap, TrimsAndCurvesGoAlong) {
    const Surface plane = makePlane();
    const auto newFace = [&] { return makeFace(plane.get(), {makeLoop({{0.25, 0.5}, {1.5, 0.5}, {1, 1}})}); };
    const auto at = [](double u, double v) { return qxLinear::Point(u, v, 0); };
    struct Case {
        UvChange change;
        qxLinear::Point inside;  ///< where (1, 0.625) comes to
    };
    for (const Case& c : {Case{UvChange::ReverseBoth, at(1, 1.375)}, Case{UvChange::ReverseU, at(1, 0.625)},
                          Case{UvChange::ReverseV, at(1, 1.375)}, Case{UvChange::Swap, at(0.625, 1)}}) {
        const auto map = MO_uv_change_matrix(c.change, 2, 2);
        const Face face = newFace();
        MO_trim_faces_remap_uv(face.get(), map);
        EXPECT_EQ(zq_q_f_uv_act(face.get(), c.inside[0], c.inside[1]), 1);
        EXPECT_EQ(zq_get_bnd_dir(face->outer), 1) << "the material stays to the left";
        MO_trim_faces_remap_uv(face.get(), map);
        EXPECT_EQ(zq_face_compare(face.get(), newFace().get(), 1e-12, 1e-12, 1e-12), 0) << "there and back";
    }
}

TEST_F(UvRemap, TrimBoundariesKnowTheirEdges) {
    Dag_node* node = DAG_new_surface_node(makePlane().release());
    DAG_insert_below(VO_getWorld(), node);
    zq_surface* surface = DAG_get_zq_surface(node);
    ASSERT_TRUE(DAG_add_zq_face(node, makeFace(surface, {makeCircle(1, 1, 0.5)}).release()));
    const ZqOwned<zq_curve> circle(makeCircle(1, 1, 0.5));
    MO_Curve_on_Surface* curve = MO_cos_create(node, circle->first, true, false, nullptr);
    curve->flags |= COS_TRIM_CURVE;
    EXPECT_EQ(MO_cos_trim_edge_matches(DAG_get_first_trim_region(node), curve->spline).size(), 1u);
    const ZqOwned<zq_spline> edge(MO_cos_trim_edge_uv_curve(curve, 1.3));
    ASSERT_TRUE(edge);
    EXPECT_EQ(edge->dim, 2);
    const double from[] = {0, 0}, to[] = {2, 0};
    MO_Curve_on_Surface* side = MO_cos_create(node, zq_bs_line_2pt(from, to, 2), false, false, nullptr);
    EXPECT_FALSE(MO_cos_trim_edge_uv_curve(side, 0.5)) << "bounds nothing";

    // The side of the surface as a line in space, and the circle beside it.
    const double start[3] = {0, 0, 0}, end[3] = {10, 0, 0};
    const ZqOwned<zq_spline> line(zq_bs_line_2pt(start, end));
    const zq_spline* const sides[] = {nullptr, line.get()};
    EXPECT_TRUE(MO_uv_curve_near_boundary_curves(side->spline, surface, 1e-6, sides));
    EXPECT_FALSE(MO_uv_curve_near_boundary_curves(curve->spline, surface, 0.1, sides));
}
