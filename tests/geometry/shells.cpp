#include "geometry/shells.h"

#include <gtest/gtest.h>

#include "nurbs/build.h"
#include "nurbs/rings.h"

namespace {

/// A face with that many boundaries of one edge each.
zq_face* newFace(int loops) {
    auto* face = new zq_face;
    for (int i = 0; i < loops; ++i) {
        auto* loop = new zq_boundary;
        loop->face = face;
        auto* edge = new zq_tedge;
        edge->boundary = loop;
        zq_join_ring(loop->first, edge);
        zq_join_ring(face->outer, loop);
    }
    return face;
}

struct Shells : testing::Test {
    zq_shell* shell = new zq_shell;
    ~Shells() override { zq_delete(&shell); }

    zq_face* add(int loops) {
        zq_face* face = newFace(loops);
        face->shell = shell;
        zq_join_ring(shell->first, face);
        return face;
    }
};

TEST_F(Shells, AreClosedWhenEveryEdgeHasItsTwin) {
    zq_tedge* a = add(1)->outer->first;
    zq_tedge* b = add(1)->outer->first;
    MO_shell_fix_null_twin(shell);
    EXPECT_FALSE(shell->closed);
    a->twin = b;
    MO_shell_fix_null_twin(shell);
    EXPECT_TRUE(shell->closed);
}

TEST_F(Shells, LoseMarkedBoundariesAndTheFacesWithoutAny) {
    zq_face *empty = add(1), *holed = add(3), *whole = add(0);
    empty->outer->type = -1;
    holed->outer->type = -1;
    holed->outer->next->next->type = -1;
    zq_boundary* kept = holed->outer->next;
    MO_shell_remove_marked_loops(shell);
    EXPECT_EQ(shell->first, holed);
    EXPECT_EQ(holed->next, whole);
    EXPECT_EQ(whole->next, holed);
    EXPECT_EQ(holed->outer, kept);
    EXPECT_EQ(kept->next, kept);
}

TEST_F(Shells, BecomeRational) {
    zq_face* face = add(1);
    face->surface = zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    zq_tedge* edge = face->outer->first;
    edge->pedge = zq_crv_bs(zq_bld_bs(2, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN));
    MO_shell_make_rational(shell);
    EXPECT_TRUE(edge->pedge->first->rational);
    ASSERT_TRUE(face->surface->rational);
    EXPECT_EQ(face->surface->cvs.size(), 16U);
    EXPECT_EQ(face->surface->cv(1, 1)[3], 1);
}

}  // namespace
