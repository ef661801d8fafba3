/*
 * Checks that a trim edge whose curve in parameter space was deleted gets it back from its curve
 * in space, even if that one runs backwards, and that it fails with neither.
 */
#include <gtest/gtest.h>

#include "../nurbs/face_fixtures.h"
#include "nurbs/curves/curves.h"
#include "nurbs/faces/face_edit.h"
#include "shapes/faces.h"

TEST(TrimEdges, FindTheirCurveUnderTheOneInSpace) {
    const Surface plane = makePlane();  // 10 wide on a domain of 2
    const Face face = makeFace(plane.get(), {makeLoop({{0.2, 0.2}, {1, 0.2}, {1, 1}, {0.2, 1}})});
    ASSERT_EQ(ZQI_update3dBoundaries(face.get()), 0);
    zq_tedge* edge = face->outer->first;
    for (const bool reversed : {false, true}) {
        zq_delete(&edge->pedge);
        // Curve and flag turn together, so the edge keeps its way round the loop.
        if (reversed) zq_crv_dir_rev(edge->edge), edge->reversed = !edge->reversed;
        ASSERT_TRUE(MS_verify_tedge(edge));
        EXPECT_EQ(zq_get_bnd_dir(face->outer), 1);
        EXPECT_EQ(zq_q_f_uv_act(face.get(), 0.9, 0.3), 1);
        EXPECT_EQ(zq_q_f_uv_act(face.get(), 1.1, 0.3), 0);
    }
    zq_delete(&edge->pedge), zq_delete(&edge->edge);
    EXPECT_FALSE(MS_verify_tedge(edge));
}
