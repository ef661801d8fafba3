/*
 * Tests that what hangs on curves and surfaces follows when they are transformed, reversed or
 * shifted: descriptions of arcs and planes, remembered positions, and hangers on control points.
 * Points are rows multiplied from the left, so the last row of a matrix is the translation. Most
 * tests build a small shape, move it and compare with numbers worked out by hand. The later ones
 * check how periodic curves and surfaces find the control point that repeats another.
 */
#include "geometry/transforms.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <memory>
#include <numbers>

#include "../answered.h"
#include "base/linear.h"
#include "geometry/asks.h"
#include "geometry/kernel_records.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/described/curve_attributes.h"
#include "scene/hanging/hangers.h"

namespace {

struct Delete {
    template <class Object>
    void operator()(Object* object) const {
        // The kernel wants the address of the pointer. Here that is the parameter, so the owner's
        // own pointer is not touched.
        zq_delete(&object);
    }
};
template <class Object>
using Owned = std::unique_ptr<Object, Delete>;

constexpr int kUnclaimed = 12345;  // a hanger type whose data nobody frees

const double origin[3] = {}, x[3] = {1, 0, 0}, z[3] = {0, 0, 1};

/// Twice as large, a quarter turn about z, then moved.
const double moved[4][4] = {{0, 2, 0, 0}, {-2, 0, 0, 0}, {0, 0, 2, 0}, {5, 6, 7, 1}};
// A reflection: it turns the sense of rotation round, which the other matrix doesn't.
const double mirrored[4][4] = {{-1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

// Stands for positions kept outside the geometry, by control point, as x, y, z and weight with x,
// y and z already multiplied by the weight.
std::map<void*, std::array<double, 4>> remembered;

}  // namespace

TEST(Transforms, ArcsKeepTheirDescription) {
    for (const auto* matrix : {moved, mirrored}) {
        const Owned<zq_spline> arc(zq_bs_carc_ang(origin, z, 3, x, 0, std::numbers::pi / 2));
        // The record describes the arc built above in its own terms: the sweep is 90 degrees here
        // but pi / 2 there.
        auto* record = static_cast<ArcAttributes*>(MO_alloc_attribute(ATTRIBUTE_ARC));
        record->radius = 3, record->sweep = 90;
        record->normal[2] = 1, record->start[0] = 3, record->end[1] = 3;
        MO_add_key_point(record, KEY_CENTRE, false, 0, origin);
        ASSERT_TRUE(MO_attach_attribute(arc.get(), record));

        // Mirrored, the arc runs from (-3, 0, 0) to (0, 3, 0), which is clockwise about z. The arc
        // made again from the record fits only if its normal has turned to -z.
        MO_transform_zq_spline(matrix, arc.get());
        // The description still makes the arc that is there.
        const Owned<zq_spline> again(zq_bs_carc_ang(record->centre, record->normal, record->radius,
                                                    record->start, 0, std::numbers::pi / 2));
        double p[3], q[3];
        for (const double t : {0.0, 0.4, 1.5}) {
            zq_eval_bs_0(t, arc.get(), p);
            zq_eval_bs_0(t, again.get(), q);
            for (int c = 0; c < 3; ++c) EXPECT_NEAR(p[c], q[c], 1e-12);
        }
        // The key point was at the origin, so it lands on the translation: x is 5 for the first
        // matrix and 0 for the mirror.
        EXPECT_EQ(record->keyPoints->position[0], matrix[3][0]);
    }
}

TEST(Transforms, PlanesKeepTheirEquation) {
    // This record is never attached to a shape, so the test has to free it.
    const std::unique_ptr<Attributes, void (*)(Attributes*)> record(MO_alloc_attribute(ATTRIBUTE_PLANE),
                                                                    MO_free_attribute);
    auto& plane = static_cast<PlaneAttributes&>(*record);
    // The centre lies on the plane: 1 * 1 + 2 * 1 + -1 * -1 = 4. After the move the same sum with
    // the new numbers must give the new fourth coefficient.
    const double equation[] = {1, 2, -1, 4}, centre[] = {1, 1, -1};
    std::copy_n(equation, 4, plane.coefficients);
    std::copy_n(centre, 3, plane.centre);
    plane.length = 10;
    MO_transform_attribute_list(record.get(), moved);
    EXPECT_NEAR(dot(qxLinear::Vector(plane.coefficients), qxLinear::Vector(plane.centre)),
                plane.coefficients[3], 1e-12);
    EXPECT_NEAR(plane.length, 20, 1e-12);
}

TEST(Transforms, RememberedPositionsFollow) {
    // Answers the question for a remembered position while this test runs. It returns a pointer
    // into the map, so the transform changes the entry in place; points without an entry give
    // null.
    const Answered clusters(geometryAsks.unmovedPosition, [](int, void* node) -> double* {
        const auto found = remembered.find(node);
        return found == remembered.end() ? nullptr : found->second.data();
    });
    const Owned<zq_spline> line(zq_bs_line_2pt(origin, x));
    const Owned<zq_surface> sphere(zq_srf_sph(origin, 1));
    remembered[zq_cv_node(line.get(), 1)] = {1, 0, 0, 1};
    remembered[zq_cv_node(sphere.get(), 2, 1)] = {0, 0, 2, 0.5};
    MO_transform_zq_spline(moved, line.get());
    MO_transform_zq_surface(moved, sphere.get());
    EXPECT_EQ(remembered[zq_cv_node(line.get(), 1)], (std::array<double, 4>{5, 8, 7, 1}));
    // The translation counts by the weight: (0, 0, 2) becomes (0, 0, 4), and half of (5, 6, 7)
    // added gives (2.5, 3, 7.5).
    EXPECT_EQ(remembered[zq_cv_node(sphere.get(), 2, 1)], (std::array<double, 4>{2.5, 3, 7.5, 0.5}));
    // The map outlives the test and its keys are addresses that later shapes may get, so old
    // entries must go.
    remembered.clear();
}

TEST(Transforms, FacesThatShareASurfaceMoveOnce) {
    Owned<zq_shell> shell(new zq_shell);
    // A shell without faces must be accepted too.
    MO_transform_zq_shell(moved, shell.get());
    zq_surface* surface = zq_srf_sph(origin, 1);
    for (int i = 0; i < 2; ++i) {
        auto* face = new zq_face;
        // The second face takes a share of the surface, so both can give theirs up when the shell
        // is deleted.
        face->surface = i ? zq_srf_share(surface) : surface;
        auto* loop = new zq_boundary;
        auto* edge = new zq_tedge;
        edge->edge = zq_crv_line_2pt(origin, x);
        edge->pedge = zq_crv_line_2pt(origin, x, 2);
        zq_join_ring(loop->first, edge);
        zq_join_ring(face->outer, loop);
        zq_join_ring(shell->first, face);
    }
    MO_transform_zq_shell(moved, shell.get());
    double p[3];
    // Moved twice, the point would be at (-11, 16, 21) instead of (5, 8, 7).
    zq_eval_srf_0(0, 0, surface, p);  // was at (1, 0, 0)
    EXPECT_NEAR(p[0], 5, 1e-12);
    EXPECT_NEAR(p[1], 8, 1e-12);
    zq_set_pt_soe_crv(shell->first->outer->first->edge, 1, p);
    EXPECT_EQ(p[1], 8);
    // The curve in the parameters stays at 1: the parameters of a surface don't change when it
    // moves.
    zq_set_pt_soe_crv(shell->first->outer->first->pedge, 1, p);
    EXPECT_EQ(p[0], 1);
    // Called like this, the curves in the parameters are transformed as well: (1, 0) goes to (5,
    // 8).
    MO_transform_face_list_curves(moved, shell->first, false);
    zq_set_pt_soe_crv(shell->first->outer->first->pedge, 1, p);
    EXPECT_EQ(p[1], 8);
}

TEST(Transforms, BoxesAreMappedOntoEachOther) {
    const double low[] = {0, 1, 5}, high[] = {2, 3, 5}, toLow[] = {10, 1, 7}, toHigh[] = {11, 7, 9};
    double m[4][4];
    ASSERT_TRUE(MO_box_map_matrix(m, low, high, toLow, toHigh));
    // x is halved and moved by 10, so 2 gives 11; y is tripled from 1, so 2 gives 4.
    const qxLinear::Point p = qxLinear::Point(2, 2, 5) * qxLinear::AffineMatrix(m);
    EXPECT_EQ(p, qxLinear::Point(11, 4, 5));  // no extent along z: it stays
    // Equal boxes need no transform: the answer is false, but the matrix is still filled, with the
    // identity.
    EXPECT_FALSE(MO_box_map_matrix(m, low, high, low, high));
    EXPECT_EQ(m[0][0], 1);
}

namespace {

// Degree 3 with 5 spans has 8 control points, the last 3 repeating the first 3. Taking i % spans
// as x makes each repeated point equal to its original.
zq_spline* periodic(int degree, int spans) {
    zq_spline* s = zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, spans, 0, ZQ_FORM_PERIODIC, 0);
    for (int i = 0; i < s->cvCount(); ++i) s->cv(i)[0] = i % spans;
    return s;
}

}  // namespace

TEST(KernelRecords, PeriodicPointsKnowTheirOtherNode) {
    const Owned<zq_spline> s(periodic(3, 5));
    for (int i = 0; i < s->cvCount(); ++i) {
        zq_cnode* cv = zq_cv_node(s.get(), i);
        zq_cnode* other = MC_periodic_wrapped_cv(cv, s.get());
        EXPECT_EQ(MC_node_span_index(cv, s.get(), true), i);
        // Counted from the other end, the index may pass below zero: the last point, 7, gives -2.
        EXPECT_EQ(MC_node_span_index(cv, s.get(), false), 5 - i);
        // Points 0 to 2 and 5 to 7 repeat each other; 3 and 4 stand alone and have no other node.
        EXPECT_EQ(other != nullptr, i < 3 || i >= 5) << i;
        EXPECT_EQ(other ? *other->Pw : *cv->Pw, *cv->Pw) << i;
        EXPECT_EQ(zq_cv_index(MC_periodic_canonical_cv(cv, nullptr)), i % 5);
    }
    // The knot one before the domain repeats the one before its end.
    zq_cnode* outside = zq_first_cv_node(s.get())->prev;
    EXPECT_EQ(*MC_periodic_mirror_node(outside, s.get())->knot, *outside->knot + 5);

    const Owned<zq_surface> torus(zq_bld_srf_uv_bs(s.get(), s.get()));
    // Both indices lie in the repeated part, so the canonical point is 5 less in each: (6, 7) goes
    // to (1, 2). The mirror below wraps u alone and keeps 7.
    zq_snode* corner = zq_cv_node(torus.get(), 6, 7);
    EXPECT_EQ(MS_periodic_canonical_cv(corner, nullptr), zq_cv_node(torus.get(), 1, 2));
    EXPECT_EQ(MS_periodic_canonical_cv(zq_cv_node(torus.get(), 3, 7), nullptr),
              zq_cv_node(torus.get(), 3, 2));
    EXPECT_EQ(MS_periodic_mirror_node(corner, torus.get(), 0), zq_cv_node(torus.get(), 1, 7));
}

TEST(KernelRecords, HangersGoWithTheirPointWhenCurvesAreReversed) {
    const Owned<zq_spline> s(zq_bs_line_2pt(origin, x));
    ASSERT_TRUE(MO_attach_attribute(s.get(), MO_alloc_attribute(ATTRIBUTE_LINE)));
    static int mark;
    DAG_cv_add_hanger(zq_cv_node(s.get(), 0), kUnclaimed, 1, &mark);
    zq_bs_dir_rev(s.get());
    // The reversal of the curve and the move of its hangers are two steps, and the second has to
    // follow the first. What is attached to the curve as a whole must survive both.
    ASSERT_TRUE(MC_reverse_swap_cv_hangers(s.get()));
    EXPECT_TRUE(MO_spline_first_attribute(s.get()));
    EXPECT_FALSE(DAG_cv_find_hanger(zq_cv_node(s.get(), 0), kUnclaimed));
    EXPECT_TRUE(DAG_cv_find_hanger(zq_cv_node(s.get(), 1), kUnclaimed));
    EXPECT_FALSE(MC_reverse_swap_cv_hangers(nullptr));

    const Owned<zq_surface> sphere(zq_srf_sph(origin, 1));
    DAG_scv_add_hanger(zq_cv_node(sphere.get(), 1, 0), kUnclaimed, 1, &mark);
    // 1 stands for v here: the hanger goes from the first point in v to the last, and its index in
    // u stays. A direction of 2 is refused.
    ASSERT_TRUE(MS_reverse_swap_cv_hangers(1, sphere.get()));
    EXPECT_TRUE(DAG_scv_find_hanger(zq_cv_node(sphere.get(), 1, sphere->v.cvCount() - 1), kUnclaimed));
    EXPECT_FALSE(MS_reverse_swap_cv_hangers(2, sphere.get()));
}

TEST(KernelRecords, CurvesComeBackIntoTheirPeriod) {
    const double from[] = {-7.5, 1}, to[] = {-6.5, 1};
    zq_curve* curve = zq_crv_line_2pt(from, to, 2);
    const Owned<zq_curve> owner(curve);
    // Shifted by 8, which is four times the length of 0 to 2, so -7.5 comes to 0.5. The curve is
    // changed in place and its other coordinate stays.
    MO_shift_curves_into_period({&curve, 1}, 0, 0, 2);
    double p[3];
    zq_set_pt_soe_crv(curve, 0, p);
    EXPECT_EQ(p[0], 0.5);
    EXPECT_EQ(p[1], 1);
}
