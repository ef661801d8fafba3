#include "geometry/edits/node_cuts.h"

#include <cmath>
#include <numbers>

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "application/lists.h"
#include "base/linear.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/surfaces/surface_knots.h"
#include "scene/edits.h"
#include "scene/look/render_info.h"
#include "scene/sets/sets.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

using namespace scene_test;
using face_tests::at;
using face_tests::makeCircle;
using face_tests::makeLoop;
using qxLinear::Point;

namespace {

class NodeCuts : public Scene {
 protected:
    /// Its x and y are its parameters, from 0 to 3.
    static Dag_node* newSheet() {
        const auto wave = [](double x, double y) { return std::sin(x) * std::cos(0.7 * y); };
        Dag_node* node = DAG_new_surface_node(face_tests::makeSheet(6, 10, wave).release(), "sheet");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    static void trim(Dag_node* node, std::initializer_list<zq_curve*> loops) {
        DAG_add_zq_face(node, face_tests::makeFace(DAG_get_zq_surface(node), loops).release());
    }
    static bool shows(const Dag_node* node, double u, double v) {
        const zq_face* faces = DAG_get_first_trim_region(node);
        return !faces || ZQI_isParameterValueActive(faces, u, v);
    }
};

}  // namespace

TEST_F(NodeCuts, PiecesCoverTheSurfaceInOrder) {
    Dag_node* node = newSheet();
    const zq_surface* whole = DAG_get_zq_surface(node);
    const ZqOwned<zq_surface> before(zq_copy(whole));
    DAG_set_surface_orientation(node, true);
    const std::string scene = dumpScene();
    const double end = whole->u.end(), u[] = {0.7 * end, 0.2 * end, 0, end, 0.2 * end},
                 v[] = {0.5 * end, 9 * end};
    EXPECT_FALSE(MO_detach_surface_at_knots(node, {}, {}));
    EXPECT_FALSE(MO_detach_surface_at_knots(node, {u + 2, 2}, {v + 1, 1}));
    EXPECT_EQ(dumpScene(), scene);

    std::vector<Dag_node*> pieces;
    edit([&] { EXPECT_TRUE(MO_detach_surface_at_knots(node, u, v, &pieces)); });
    ASSERT_EQ(pieces.size(), 5u);
    pieces.insert(pieces.begin(), node);
    const std::string after = dumpScene();
    const double us[] = {0, 0.2 * end, 0.7 * end, end}, vs[] = {0, 0.5 * end, end};
    for (int i = 0; i < 6; ++i) {
        const zq_surface* piece = DAG_get_zq_surface(pieces[i]);
        const double fromU = us[i / 2], fromV = vs[i % 2];
        EXPECT_NEAR(piece->u.end(), us[i / 2 + 1] - fromU, 1e-12);
        EXPECT_EQ(piece->u.start(), 0);
        EXPECT_TRUE(DAG_get_surface_orientation(pieces[i])) << "looks are handed on";
        for (const double s : {0.0, 0.3, 1.0}) {
            const double a = s * piece->u.end(), b = (1 - s) * piece->v.end();
            EXPECT_LT((at(piece, a, b) - at(before.get(), fromU + a, fromV + b)).length(), 1e-9);
        }
        EXPECT_EQ(i ? pieces[i - 1]->next : node, pieces[i]);
    }
    undo();
    EXPECT_EQ(dumpScene(), scene);
    redo();
    EXPECT_EQ(dumpScene(), after);
}

TEST_F(NodeCuts, TrimsAndCurvesAreCutToo) {
    Dag_node* node = newSheet();
    const double end = DAG_get_zq_surface(node)->u.end(), size = end / 3;
    // A triangle that the second line misses, with a hole that the first one cuts
    trim(node, {makeLoop({{0.2 * size, 0.2 * size}, {1.9 * size, 0.2 * size}, {0.2 * size, 2.5 * size}}),
                makeCircle(0.8 * size, 0.8 * size, 0.2 * size)});
    const ZqOwned<zq_curve> line(
        makeLoop({{0.3 * size, 0.5 * size}, {1.5 * size, 0.5 * size}, {0.3 * size, 0.4 * size}}));
    DAG_create_curve_on_surface(node, zq_copy(line->first));
    const ZqOwned<zq_surface> before(zq_copy(DAG_get_zq_surface(node)));
    const int curves = VO_ll_length(DAG_get_curves_on_surface(node));
    const std::string scene = dumpScene();

    const double u[] = {0.8 * size, 2 * size};
    std::vector<Dag_node*> pieces;
    edit([&] { EXPECT_TRUE(MO_detach_surface_at_knots(node, u, {}, &pieces)); });
    ASSERT_EQ(pieces.size(), 1u) << "the third one was trimmed away";
    for (const auto& [u, v, isIn] : {std::tuple{0.3, 1.0, true}, {0.75, 0.8, false}, {0.1, 1.0, false}})
        EXPECT_EQ(shows(node, u * size, v * size), isIn) << u;
    for (const auto& [u, v, isIn] : {std::tuple{1.2, 0.3, true}, {0.85, 0.8, false}, {1.9, 2.0, false}})
        EXPECT_EQ(shows(pieces[0], (u - 0.8) * size, v * size), isIn) << u;
    EXPECT_GT(VO_ll_length(DAG_get_curves_on_surface(node)), 0);
    for (const auto& [piece, from] : {std::pair{node, 0.0}, {pieces[0], 0.8 * size}}) {
        EXPECT_EQ(MO_trim_record_stage_points(DAG_get_trim_face(piece), 1).size(), 1u);
        for (auto* curve = DAG_get_curves_on_surface(piece); curve; curve = curve->next) {
            double uv[3];
            ASSERT_EQ(zq_eval_bs_0((curve->spline->start() + curve->spline->end()) / 2, curve->spline, uv),
                      0);
            EXPECT_GE(uv[0], -1e-9);
            EXPECT_LE(uv[0], DAG_get_zq_surface(piece)->u.end() + 1e-9);
        }
    }
    undo();
    EXPECT_EQ(dumpScene(), scene);
    EXPECT_EQ(VO_ll_length(DAG_get_curves_on_surface(node)), curves);
}

TEST_F(NodeCuts, RingsOpenAlongTheFirstLine) {
    constexpr int kSpans = 8;
    const auto newTube = [] {
        zq_surface* tube = zq_bld_srf(3, 3, 1, kSpans, 1, 0, ZQ_FORM_PERIODIC, ZQ_FORM_OPEN);
        for (int k = 0; k < tube->u.knotCount(); ++k) tube->u.knots[k] = k - 2;
        tube->v.knots = {0, 1};
        for (int j = 0; j < 2; ++j)
            for (int i = 0; i < tube->u.cvCount(); ++i) {
                const double angle = 2 * std::numbers::pi * (i % kSpans) / kSpans;
                tube->cv(i, j)[0] = std::cos(angle);
                tube->cv(i, j)[1] = 2 * std::sin(angle);
                tube->cv(i, j)[2] = j;
            }
        Dag_node* node = DAG_new_surface_node(tube);
        DAG_insert_below(VO_getWorld(), node);
        return node;
    };
    Dag_node* node = newTube();
    const ZqOwned<zq_surface> before(zq_copy(DAG_get_zq_surface(node)));
    trim(node, {makeLoop({{1, 0.2}, {4, 0.2}, {4, 0.8}, {1, 0.8}})});
    const double first[] = {2.5};
    edit([&] { EXPECT_TRUE(MO_detach_surface_at_knots(node, first, {})); });
    EXPECT_EQ(children(), DAG_get_name(node)) << "still one";
    const zq_surface* opened = DAG_get_zq_surface(node);
    EXPECT_NE(opened->u.form, ZQ_FORM_PERIODIC);
    EXPECT_EQ(opened->u.start(), 0);
    EXPECT_NEAR(opened->u.end(), kSpans, 1e-12);
    for (const double u : {0.0, 1.7, 6.0, 8.0})
        EXPECT_LT((at(opened, u, 0.3) - at(before.get(), std::fmod(u + 2.5, kSpans), 0.3)).length(), 1e-9);
    for (const auto& [u, isIn] :
         {std::pair{0.1, true}, {1.4, true}, {1.6, false}, {6.4, false}, {6.6, true}, {7.9, true}})
        EXPECT_EQ(shows(node, u, 0.5), isIn) << u;

    Dag_node* second = newTube();
    zq_spline* ring = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1);
    ring->cv(0)[0] = 1, ring->cv(1)[0] = 9, ring->cv(0)[1] = ring->cv(1)[1] = 0.5;
    DAG_create_curve_on_surface(second, ring);
    const double both[] = {2, 5};
    std::vector<Dag_node*> pieces;
    EXPECT_TRUE(MO_detach_surface_at_knots(second, both, {}, &pieces));
    ASSERT_EQ(pieces.size(), 1u);
    EXPECT_NEAR(DAG_get_zq_surface(second)->u.end(), 3, 1e-12);
    EXPECT_NEAR(DAG_get_zq_surface(pieces[0])->u.end(), 5, 1e-12);
    EXPECT_EQ(VO_ll_length(DAG_get_curves_on_surface(second)), 1);
    EXPECT_EQ(VO_ll_length(DAG_get_curves_on_surface(pieces[0])), 2) << "it began there and came round";
}

TEST_F(NodeCuts, WhatRunsAcrossASeamStaysWhole) {
    Dag_node* node = DAG_new_surface_node(face_tests::makeTorus(3, 1).release());
    DAG_insert_below(VO_getWorld(), node);
    trim(node, {makeLoop({{3.5, 3.5}, {4.5, 3.5}, {4.5, 4.5}, {3.5, 4.5}})});  // both run from 0 to 4
    zq_spline* line = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1);
    line->cv(0)[0] = 3.2, line->cv(1)[0] = 3.8, line->cv(0)[1] = 3, line->cv(1)[1] = 5;
    DAG_create_curve_on_surface(node, line);

    const double u[] = {2};
    std::vector<Dag_node*> pieces;
    EXPECT_TRUE(MO_detach_surface_at_knots(node, u, {}, &pieces));
    ASSERT_EQ(pieces.size(), 1u);
    for (const auto& [u, v, isIn] : {std::tuple{0.4, 0.4, true}, {0.4, 3.6, true}, {0.6, 3.6, false}})
        EXPECT_EQ(shows(node, u, v), isIn) << u;
    for (const auto& [u, v, isIn] : {std::tuple{1.9, 0.4, true}, {1.6, 3.6, true}, {1.4, 3.6, false}})
        EXPECT_EQ(shows(pieces[0], u, v), isIn) << u;
    const MO_Curve_on_Surface* last = VO_ll_last(DAG_get_curves_on_surface(pieces[0]));
    EXPECT_NEAR(last->spline->cv(1)[1] / last->spline->cv(1)[3], 5, 1e-9) << "v isn't cut";
}

TEST_F(NodeCuts, CreasesDivideSurfacesAndShells) {
    Dag_node* plain = newSheet();
    EXPECT_FALSE(MO_detach_at_multi_knots(plain, 1e-9));
    const ZqOwned<zq_surface> creased(zq_copy(DAG_get_zq_surface(plain)));
    zq_srf_add_knu(1, 3, creased.get(), 1e-9);
    zq_srf_add_knv(2, 2, creased.get(), 1e-9);
    DAG_delete_node(plain);
    Dag_node* surface = DAG_new_surface_node(zq_copy(creased.get()));
    Dag_node* shell = DAG_new_shell_node(zq_sh_srf(creased.get()));
    for (Dag_node* node : {surface, shell}) DAG_insert_below(VO_getWorld(), node);
    const std::string scene = dumpScene();

    edit([&] { EXPECT_TRUE(MO_detach_at_multi_knots(shell, 1e-9)); });
    EXPECT_EQ(zq_ring_length(DAG_get_shell_first_face(shell)), 4);
    EXPECT_EQ(zq_n_sh_null_twin(DAG_get_zq_shell(shell)), 8) << "the parts hang together";
    undo();
    EXPECT_EQ(dumpScene(), scene);
    EXPECT_EQ(zq_ring_length(DAG_get_shell_first_face(shell)), 1);
    EXPECT_TRUE(MO_detach_at_multi_knots(surface, 1e-9));
    EXPECT_EQ(DAG_get_zq_surface(surface->next->next->next)->u.end(), 2);
    EXPECT_EQ(surface->next->next->next->next, shell);
}

TEST_F(NodeCuts, SetsHoldThePiecesOfWhatTheyHeld) {
    Dag_node *node = newSheet(), *other = newSheet();
    zq_surface* surface = DAG_get_zq_surface(node);
    const double end = surface->u.end(), middle[] = {end / 2};
    const ZqOwned<zq_curve> line(
        makeLoop({{0.1 * end, 0.1 * end}, {0.9 * end, 0.1 * end}, {0.1 * end, 0.3 * end}}));
    MO_Curve_on_Surface* curve = DAG_create_curve_on_surface(node, zq_copy(line->first));
    Set *parts = ST_findOrCreateSet("parts", true), *wholes = ST_findOrCreateSet("wholes", true);
    zq_snode* corners[] = {zq_cv_node(surface, 0, 0),
                           zq_cv_node(surface, surface->u.cvCount() - 1, surface->v.cvCount() - 1)};
    const Point far(corners[1]->Pw);
    for (zq_snode* corner : corners) ST_addItem(parts, ST_SURFACE_CV, corner, node);
    ST_addItem(parts, ST_CURVE_ON_SURFACE, curve, node);
    ST_addItem(wholes, ST_NODE, other, nullptr);

    std::vector<Dag_node*> pieces;
    edit([&] {
        MO_detach_surface_at_knots(node, middle, {}, &pieces);
        MO_detach_surface_at_knots(other, {}, middle, &pieces);
    });
    ASSERT_EQ(pieces.size(), 2u);
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(ST_memberCount(parts), 5) << "the curve begins and ends on the first piece";
        EXPECT_TRUE(ST_itemInSet(parts, ST_SURFACE_CV, zq_cv_node(DAG_get_zq_surface(node), 0, 0), node));
        zq_surface* piece = DAG_get_zq_surface(pieces[0]);
        zq_snode* corner = zq_cv_node(piece, piece->u.cvCount() - 1, piece->v.cvCount() - 1);
        EXPECT_LT((Point(corner->Pw) - far).length(), 1e-9);
        EXPECT_TRUE(ST_itemInSet(parts, ST_SURFACE_CV, corner, pieces[0]));
        EXPECT_TRUE(
            ST_itemInSet(parts, ST_CURVE_ON_SURFACE, DAG_get_curves_on_surface(pieces[0]), pieces[0]));
        EXPECT_EQ(ST_memberCount(wholes), 2);
        undo();
        EXPECT_EQ(ST_memberCount(parts), 3);
        EXPECT_TRUE(ST_itemInSet(parts, ST_SURFACE_CV, corners[1], node));
        EXPECT_TRUE(ST_itemInSet(parts, ST_CURVE_ON_SURFACE, curve, node));
        EXPECT_EQ(ST_memberCount(wholes), 1);
        redo();
    }
}
