/*
 * Checks operations on shells, which are rings of faces whose boundaries are in turn rings of
 * edges. The first tests link bare faces by hand, without surfaces, since only the pointers matter
 * there. The later ones build real surfaces and ask where a trimmed face lies or how much of its
 * surface it needs.
 */
#include "shapes/regions/shells.h"

#include <gtest/gtest.h>

#include "../nurbs/face_fixtures.h"
#include "nurbs/build.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"

namespace {

/// A face with that many boundaries of one edge each.
zq_face* newFace(int loops) {
    auto* face = new zq_face;
    for (int i = 0; i < loops; ++i) {
        auto* loop = new zq_boundary;
        loop->face = face;
        auto* edge = new zq_tedge;
        edge->boundary = loop;
        // A ring of one: the edge becomes its own neighbour, and the loop's first.
        zq_join_ring(loop->first, edge);
        zq_join_ring(face->outer, loop);
    }
    return face;
}

struct Shells : testing::Test {
    zq_shell* shell = new zq_shell;
    ~Shells() override { zq_delete(&shell); }

    // Appends to the ring, so faces follow one another in the order they were added.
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
    // Only one direction is set; the call has to add the link from b back to a before the shell
    // counts as closed.
    a->twin = b;
    MO_shell_fix_null_twin(shell);
    EXPECT_TRUE(shell->closed);
}

TEST(WholeSurfaces, AreClosedWhenTheirSidesMeet) {
    const double O[] = {0, 0, 0}, top[] = {0, 0, 4};
    // A cylinder is open at both rims, while a sphere and a torus have no free border.
    for (const auto& [surface, isClosed] : {std::pair(zq_srf_sph(O, 3), true),
                                            {zq_srf_tor(O, top, 5, 1), true},
                                            {zq_srf_cyl(O, top, 2), false}}) {
        const ZqOwned<zq_surface> owned(surface);
        const ZqOwned<zq_shell> shell(zq_sh_srf(surface));
        MO_shell_fix_null_twin(shell.get());
        EXPECT_EQ(shell->closed, isClosed);
    }
}

TEST_F(Shells, LoseMarkedBoundariesAndTheFacesWithoutAny) {
    zq_face *empty = add(1), *holed = add(3), *whole = add(0);
    // A type of -1 marks a boundary for removal. The first face loses its only one and goes too.
    // The second loses its first and third, so the middle one becomes outer. The third never had
    // any and stays.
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
    // Two by two control points now take four numbers each, the weight included.
    EXPECT_EQ(face->surface->cvs.size(), 16U);
    EXPECT_EQ(face->surface->cv(1, 1)[3], 1);
}

TEST(FacesOnShells, LieOnOneFaceOfTheShell) {
    using namespace face_tests;
    const auto flat = [](double, double) { return 0.0; };
    Surface left = makeSheet(4, 10, flat), right = makeSheet(4, 10, flat);
    // Shifts x of each control point, so the shell covers 0 to 20 in two faces.
    for (int i = 0; i < 16; ++i) right->cvs[i * right->stride()] += 10;
    ZqOwned<zq_shell> shell(zq_sh_srf(left.get()));
    zq_bld_face(nullptr, nullptr, shell.get(), right.get(), 0, 0);

    // Parameters run from 0 to 1 over ten units.
    const auto lies = [&](const Surface& surface, const std::vector<std::array<double, 2>>& corners) {
        return MO_face_lies_on_shell(shell.get(), makeFace(surface.get(), {makeLoop(corners)}).get());
    };
    EXPECT_TRUE(lies(left, {{0.1, 0.1}, {0.8, 0.2}, {0.3, 0.9}}));
    // The last corner lies 0.001 from two sides, so the face is a strip about 0.01 units wide.
    EXPECT_FALSE(lies(left, {{0.1, 0.1}, {0.9, 0.1}, {0.9, 0.9}, {0.899, 0.101}})) << "too narrow";
    const Surface wide = makeSheet(4, 20, flat),
                  above = makeSheet(4, 10, [](double, double) { return 1e-3; });
    // This surface spans 20 units, so u from 0.1 to 0.9 runs from 2 to 18 and crosses the border
    // at 10.
    EXPECT_FALSE(lies(wide, {{0.1, 0.1}, {0.9, 0.1}, {0.5, 0.4}})) << "on both";
    EXPECT_TRUE(lies(wide, {{0.1, 0.1}, {0.4, 0.1}, {0.3, 0.4}}));
    EXPECT_FALSE(lies(above, {{0.1, 0.1}, {0.8, 0.2}, {0.3, 0.9}}));
}

TEST(FacesOnShells, SurfacesAreCutDownToTheirTrims) {
    using namespace face_tests;
    const Surface plane = makePlane(5, 10);
    const Face face = makeFace(plane.get(), {makeLoop({{0.5, 0.25}, {1.5, 0.5}, {1, 1.75}})});
    MS_shrink_to_trim_box(plane.get(), face.get());
    double d[4];
    ASSERT_EQ(zq_domain(plane.get(), d), 0);
    // The domain lists both starts before both ends.
    for (const auto& [i, expected] : {std::pair{0, 0.5}, {1, 0.25}, {2, 1.5}, {3, 1.75}})
        EXPECT_NEAR(d[i], expected, 1e-9);
}

}  // namespace
