// Surfaces cut into regions by the curves on them: picked points go on naming their regions, and the regions go on making
// up the surface, whatever happens to it.
#include "../nurbs/face_fixtures.h"
#include "application/lists.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"
#include "scene.h"
#include "scene/contents.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

constexpr int kCells = 3;  // both ways; each takes one span of the surface

zq_surface* newWaves(double height) {
    const auto wave = [=](double x, double y) { return height * std::sin(x) * std::cos(0.7 * y); };
    return makeSheet(kCells + 3, 10, wave).release();
}

class TrimmedRegions : public Scene {
 protected:
    static Dag_node* newNode() {
        Dag_node* node = DAG_new_surface_node(newWaves(1));
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }

    /// Draws a loop on both nodes, and gives back its curve as it lies there.
    zq_curve* draw(zq_curve* loop) {
        const Spline_surface* ss = DAG_get_spline_surface(m_kept);
        for (Dag_node* node : {m_kept, m_rest}) DAG_create_curve_on_surface(node, zq_copy(loop->first));
        zq_delete(&loop);
        MO_Curve_on_Surface* last = ss->curvesOnSurface;
        while (last->next) last = last->next;
        return zq_crv_bs(zq_copy(last->spline));
    }

    /// The region goes to one of the two nodes, with a point that names it.
    void addRegion(const std::vector<zq_curve*>& loops) {
        Dag_node* node = m_random() % 2 ? m_kept : m_rest;
        zq_face* face = makeFace(DAG_get_zq_surface(node), loops).release();
        ASSERT_TRUE(face);
        double u, v;
        ASSERT_TRUE(zq_uv_f_act(face, &u, &v, 1e-4));
        ASSERT_TRUE(DAG_add_zq_face(node, face));
        MO_trim_record_add_pick(DAG_get_trim_face(node), 1, u, v);
    }

    /// Circles and triangles in some of the cells, some with a circle inside, and what is left around them.
    void cut() {
        m_kept = newNode(), m_rest = newNode();
        std::vector<zq_curve*> around{makeLoop({{0, 0}, {kCells, 0}, {kCells, kCells}, {0, kCells}})};
        for (int cell = 0; cell < kCells * kCells; ++cell) {
            const double u = cell % kCells + 0.5, v = cell / kCells + 0.5;
            const unsigned kind = m_random() % 4;
            if (kind == 0) continue;
            zq_curve* outer =
                draw(kind == 1 ? makeLoop({{u - 0.4, v - 0.4}, {u + 0.4, v - 0.3}, {u, v + 0.4}})
                               : makeCircle(u, v, 0.45));
            around.push_back(zq_copy(outer));
            std::vector<zq_curve*> loops{outer};
            if (kind == 3) {
                zq_curve* inner = draw(makeCircle(u, v + 0.1, 0.2));
                loops.push_back(zq_copy(inner));
                addRegion({inner});
            }
            addRegion(loops);
        }
        addRegion(around);
        for (Dag_node* node : {m_kept, m_rest})
            if (Trim_info* trims = DAG_get_trim_face(node)) {
                trims->currentStage = 1;
                MO_trim_record_set_stage_faces(trims, 1);
            }
    }

    /// The area of the node's regions, each of which has exactly one point, in the order of the regions.
    static double check(const Dag_node* node, const zq_face* ring) {
        double area = 0;
        const auto points = MO_trim_record_stage_points(DAG_get_trim_face(node), 1);
        size_t i = 0;
        zq_for_ring(ring, [&](const zq_face* face) {
            EXPECT_EQ(face->surface, DAG_get_zq_surface(node));
            for (size_t k = 0; k < points.size(); ++k)
                EXPECT_EQ(zq_q_f_uv_act(face, points[k].first, points[k].second), k == i) << i << ' ' << k;
            area += zq_mp_area_fac(face, 1e-7);
            ++i;
        });
        EXPECT_EQ(i, points.size());
        return area;
    }
    static double check(const Dag_node* node) { return check(node, DAG_get_first_trim_region(node)); }

    /// Both nodes together are the whole surface, and so is what they keep of their stage.
    void checkWhole() {
        const double whole = zq_area_srf(DAG_get_zq_surface(m_kept), 1e-7);
        EXPECT_NEAR(check(m_kept) + check(m_rest), whole, 1e-5 * whole);
        const auto stage = [](const Dag_node* node) {
            return check(node, MO_trim_record_stage_faces(DAG_get_trim_face(node), 1));
        };
        EXPECT_NEAR(stage(m_kept) + stage(m_rest), whole, 1e-5 * whole);
    }

    std::mt19937 m_random;
    Dag_node *m_kept = nullptr, *m_rest = nullptr;
};

TEST_F(TrimmedRegions, StayWhatTheyAreThroughEditsAndCopies) {
    for (unsigned seed = 1; seed <= 5 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        m_random.seed(seed);
        cut();
        checkWhole();

        const int curves = DAG_count_curves_on_surface(VO_ll_last(DAG_get_curves_on_surface(m_kept)));
        int done = 0, undone = 0;
        for (int step = 0; step < 8; ++step) {
            const unsigned what = m_random() % 4;
            if (what == 0 && done) {
                undo(), --done, ++undone;
            } else if (what == 1 && undone) {
                redo(), ++done, --undone;
            } else {
                const double height = 0.1 * static_cast<double>(m_random() % 30);
                edit([&] {
                    for (Dag_node* node : {m_kept, m_rest}) {
                        zq_surface* surface = newWaves(height);
                        // One of another make comes in its own record; an equal one only lends its values.
                        if (what == 3) zq_srf_add_knu(1.5, 1, surface, 1e-9);
                        DAG_replace_zq_surface(node, surface);
                        if (what == 2) DAG_delete_curve_on_surface_n(node, 1);
                    }
                });
                ++done, undone = 0;
            }
            checkWhole();
        }
        for (; done; --done) undo();
        EXPECT_EQ(DAG_count_curves_on_surface(VO_ll_last(DAG_get_curves_on_surface(m_kept))), curves);
        checkWhole();

        // A copy stands alone, and the original comes back with its regions.
        Dag_node* copy = make("copy");
        ASSERT_TRUE(DAG_contents(DAG_get_type(m_kept)).copy(m_kept, copy));
        const double area = check(m_kept);
        edit([&] { DAG_delete_node(m_kept); });
        EXPECT_DOUBLE_EQ(check(copy), area);
        undo();
        checkWhole();
    }
}

}  // namespace
