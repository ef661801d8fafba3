#include "shapes/faces.h"

#include "../nurbs/surface_fixtures.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"

/// Two regions that hang together along a line.
TEST(ShapeFaces, CopiesHangTogetherAsTheirOriginals) {
    const Surface surface = makeSurface({3, 3, false, Kind::Clamped}, {3, 3, false, Kind::Clamped});
    const auto newFace = [&] {
        zq_face* face = zq_face_srf(surface.get());
        zq_delete(&face->outer);
        face->outer = zq_bld_srf_bnd(surface.get(), false);
        face->outer->face = face;
        return face;
    };
    zq_face *first = newFace(), *second = newFace();
    zq_join_ring(first, second);
    zq_tedge *left = first->outer->first, *right = second->outer->first->next;
    left->twin = right, right->twin = left;
    zq_face* copies = TR_face_list_copy(first);
    zq_tedge* copied = copies->outer->first;
    ASSERT_TRUE(copied->twin);
    EXPECT_EQ(copied->twin, copies->next->outer->first->next);
    EXPECT_EQ(copied->twin->twin, copied);
    EXPECT_EQ(copies->surface, first->surface);
    for (zq_face* each : {first, copies}) zq_db_face_l(&each);
}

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
