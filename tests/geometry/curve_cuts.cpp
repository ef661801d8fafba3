/*
 * Cuts a spline node in two inside a scene and checks both parts against a copy taken before the
 * node received the spline. Two control points held in a set show which part inherits which
 * member. Dumps of the scene before and after the cut are compared again around undo and redo.
 */
#include "geometry/edits/curve_cuts.h"

#include "../scene/scene.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/edits.h"
#include "scene/sets/sets.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

class CurveCuts : public Scene {};

}  // namespace

TEST_F(CurveCuts, BothPartsKeepTheirPlaceAndTheirVertices) {
    zq_spline* wave = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 6, 0, ZQ_FORM_OPEN, 1);
    for (int i = 0; i < wave->cvCount(); ++i) wave->cv(i)[0] = i, wave->cv(i)[1] = i % 2;
    const ZqOwned<zq_spline> before(zq_copy(wave));
    Dag_node* curve = DAG_new_spline_node(wave, "wave");
    DAG_insert_below(VO_getWorld(), curve);
    Set* set = ST_findOrCreateSet("vertices", true);
    for (const int i : {0, 8}) ST_addItem(set, ST_CURVE_CV, zq_cv_node(DAG_get_zq_spline(curve), i), curve);
    const std::string scene = dumpScene();

    const double t = before->start() + 0.4 * (before->end() - before->start());
    Dag_node* behind = nullptr;
    // A cut at the very start yields null. It comes after the first dump, so the comparison after
    // undo also shows that it left nothing behind.
    EXPECT_EQ(MO_detach_curve_at(curve, before->start()), nullptr);
    edit([&] { behind = MO_detach_curve_at(curve, t); });
    ASSERT_TRUE(behind);
    EXPECT_EQ(curve->next, behind);
    const zq_spline *first = DAG_get_zq_spline(curve), *second = DAG_get_zq_spline(behind);
    EXPECT_NEAR(first->end(), t, 1e-12);
    EXPECT_EQ(second->start(), 0);
    for (int i = 0; i <= 20; ++i) {
        // The second part starts at 0 again, hence at - t. Sample 8 of 20 lies at the cut, 0.4 of
        // the range, where either part must give the same point.
        const double at = before->start() + (before->end() - before->start()) * i / 20;
        double p[3], q[3];
        zq_eval_bs_0(at, before.get(), p);
        zq_eval_bs_0(at < t ? at : at - t, at < t ? first : second, q);
        for (int c = 0; c < 3; ++c) EXPECT_NEAR(p[c], q[c], 1e-9) << i;
    }
    EXPECT_EQ(ST_partsInSet(set, curve).size(), 1u);
    ASSERT_EQ(ST_partsInSet(set, behind).size(), 1u);
    EXPECT_EQ(ST_partsInSet(set, behind)[0].item,
              zq_cv_node(DAG_get_zq_spline(behind), second->cvCount() - 1));
    const std::string after = dumpScene();
    undo();
    EXPECT_EQ(dumpScene(), scene);
    redo();
    EXPECT_EQ(dumpScene(), after);
}
