/*
 * Checks that offsetting a surface node gives new nodes at the asked distance and leaves the scene
 * as it was. A test adds a surface to the world, has it offset, then samples the pieces and
 * searches the old surface for the place nearest to each sample. Trims, shapes that give no
 * offset, and a roof with a crease at u = 2 are tried as well.
 */
#include "geometry/edits/offset_nodes.h"

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

using namespace face_tests;

namespace {

class OffsetNodes : public scene_test::Scene {
 protected:
    static Dag_node* add(zq_surface* surface) {
        Dag_node* node = DAG_new_surface_node(surface);
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    /// The offsets go into the scene once it has been seen that they left it as it was.
    static std::vector<Dag_node*> offset(Dag_node* node, const PiecewiseOffset& how, int* failed = nullptr) {
        const std::string before = scene_test::dumpScene();
        const std::vector<Dag_node*> made = MS_offset_surface_node(node, how, failed);
        EXPECT_EQ(scene_test::dumpScene(), before);
        for (Dag_node* piece : made) DAG_insert_below(VO_getWorld(), piece);
        return made;
    }
    // Takes 21 by 21 places over the parameters of "to", edges included, and looks for the nearest
    // on "from". It tells how far the new surface lies, not how much of the old one it covers.
    static void expectDistance(const Dag_node* from, const Dag_node* to, double distance) {
        const nurbs::SurfaceSearch search(DAG_get_zq_surface(from));
        const zq_surface& s = *DAG_get_zq_surface(to);
        for (int i = 0; i <= 20; ++i)
            for (int j = 0; j <= 20; ++j) {
                double P[3];
                nurbs::SurfacePoint found;
                zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), i / 20.0),
                              std::lerp(s.v.start(), s.v.end(), j / 20.0), &s, P);
                ASSERT_TRUE(search.closest(P, found));
                ASSERT_NEAR(found.distance, distance, 2e-3);
            }
    }
};

/// Flat up to u = 2, and down a slope from there on.
zq_surface* roof(int degree) {
    zq_surface* s = makePlane(7).release();  // u and v run from 0 to 4, x and y to 10
    if (degree == 1) {
        ZqOwned<zq_surface> plane(std::exchange(s, zq_bld_srf(3, 1, 1, 4, 4, 0, 0, 0)));
        zq_set_srf_sim_knu(s), zq_set_srf_sim_knv(s);
        for (int j = 0; j < 5; ++j)
            for (int i = 0; i < 5; ++i) zq_eval_srf_0(i, j, plane.get(), s->cv(i, j));
    }
    // The knot at u = 2, where x is 5, puts a row of control points on the fold, so each half is
    // shaped by points of its own side. Lowering them by what x has beyond 5 then gives an exact
    // slope: x = 7.5 gets z = -2.5, and x = 2.5 stays at 0.
    zq_srf_add_kn(2, degree, 0, s, 1e-9);
    for (int k = 0; k < static_cast<int>(s->cvs.size()); k += 3)
        s->cvs[k + 2] = -std::max(0.0, s->cvs[k] - 5);
    return s;
}

}  // namespace

TEST_F(OffsetNodes, AreNewAndAsFarAsAsked) {
    Dag_node* plane = add(makePlane().release());
    ASSERT_TRUE(
        DAG_add_zq_face(plane, makeFace(DAG_get_zq_surface(plane), {makeCircle(1, 1, 0.5)}).release()));
    const auto made = offset(plane, {{.distance = 3}});
    ASSERT_EQ(made.size(), 1u);
    expectDistance(plane, made[0], 3);
    EXPECT_NEAR(zq_mp_area_fac(DAG_get_first_trim_region(made[0]), 1e-9),
                zq_mp_area_fac(DAG_get_first_trim_region(plane), 1e-9), 1e-6);

    const double O[3] = {};
    int failed = 0;
    // Going 2.5 inward would pass the centre of a sphere of radius 2.
    EXPECT_TRUE(offset(add(zq_srf_sph(O, 2)), {{.distance = -2.5}}, &failed).empty());
    EXPECT_EQ(failed, 1);
    EXPECT_TRUE(offset(make("group"), {{.distance = 1}}, &failed).empty());
    EXPECT_EQ(failed, 1);
}

TEST_F(OffsetNodes, CreasesComeApart) {
    Dag_node* node = add(roof(3));
    int failed = 0;
    EXPECT_TRUE(offset(node, {{.distance = 1}, false}, &failed).empty());
    EXPECT_EQ(failed, 1);
    for (const bool trimmed : {false, true}) {
        if (trimmed) {
            // The circle reaches from u = 1 to 3, across the crease, so both halves get a part of
            // the trim. It stays on the node, hence the untrimmed pass comes first.
            DAG_add_zq_face(node, makeFace(DAG_get_zq_surface(node), {makeCircle(2, 2, 1)}).release());
        }
        const auto made = offset(node, {{.distance = 1}});
        ASSERT_EQ(made.size(), 2u);
        for (const Dag_node* piece : made) {
            expectDistance(node, piece, 1);
            const zq_face* face = DAG_get_first_trim_region(piece);
            ASSERT_EQ(face != nullptr, trimmed);
            if (face) {
                EXPECT_EQ(face->outer->first->edge, nullptr) << "a curve in space on the old surface";
            }
        }
        EXPECT_EQ(DAG_get_zq_surface(made[0])->u.end(), DAG_get_zq_surface(made[1])->u.start());
    }

    Dag_node* facets = add(roof(1));
    // On the hollow side of the fold one sheet can keep its distance, as the corner where both
    // halves meet is 1 from each. On the other side that corner would be 1 / cos 22.5° = 1.08
    // away.
    const auto whole = offset(facets, {{.distance = -1}});
    ASSERT_EQ(whole.size(), 1u);
    expectDistance(facets, whole[0], 1);
    EXPECT_EQ(offset(facets, {{.distance = -1}, true, true}).size(), 2u);
}
