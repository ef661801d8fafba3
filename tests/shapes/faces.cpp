#include "shapes/faces.h"

#include "../nurbs/surface_fixtures.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"

TEST(ShapeFaces, MarkedBoundariesGo) {
    const Surface surface = makeSurface({3, 3, false, Kind::Clamped}, {3, 3, false, Kind::Clamped});
    zq_face* face = zq_face_srf(surface.get());
    zq_delete(&face->outer);
    zq_boundary* kept = nullptr;
    for (const int type : {-1, 0, -1, 2}) {
        zq_boundary* boundary = zq_bld_bnd(nullptr, nullptr, face, type);
        if (type == 0) kept = boundary;
    }
    EXPECT_TRUE(MS_face_remove_negative_boundaries(face));
    EXPECT_EQ(face->outer, kept);
    EXPECT_EQ(zq_ring_length(face->outer), 2);
    EXPECT_FALSE(MS_face_remove_negative_boundaries(face));
    EXPECT_FALSE(MS_face_remove_negative_boundaries(nullptr));
    zq_db_face_l(&face);
}
