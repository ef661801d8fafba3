/*
 * Checks what is left of a curve in a surface's parameters once it is clipped, first to the domain
 * and then to trimmed faces. The curves are chosen so that their crossings can be worked out by
 * hand, and the stretches that remain are compared with those numbers in the curve's own
 * parameters. Elsewhere a count of pieces will do, or a null result where nothing is left. The
 * last test takes the clipping to a node in the scene, whose face is added halfway through, so its
 * steps depend on their order.
 */
#include "shapes/regions/uv_clip.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <vector>

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "nurbs/curves/conics.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/surfaces.h"
#include "universe/universe.h"

using namespace face_tests;

namespace {

using Spline = ZqOwned<zq_spline>;

Spline line(double u0, double v0, double u1, double v1) {
    const double from[] = {u0, v0}, to[] = {u1, v1};
    return Spline(zq_bs_line_2pt(from, to, 2));
}

/// A square sheet over [0, 2] x [0, 2] with a round hole in its middle.
Face sheetWithHole(const zq_surface* surface) {
    return makeFace(surface, {makeLoop({{0, 0}, {2, 0}, {2, 2}, {0, 2}}), makeCircle(1, 1, 0.5)});
}

class UvClip : public scene_test::Scene {};

}  // namespace

TEST_F(UvClip, KeepsWhatLiesInTheDomain) {
    const Surface plane = makePlane();  // its parameters run over [0, 2] both ways
    struct Case {
        const char* what;
        std::array<double, 4> line;
        std::vector<std::array<double, 2>> kept;
        UvPlace place;
    };
    // The line beside a corner keeps to u + v = -0.5 and so passes (0, 0) on the outside, though
    // its bounding box overlaps the domain. The one across two sides has u = -1 + 4t, which is 0
    // at t = 0.25 and 2 at 0.75.
    for (const Case& c : {Case{"inside", {0.5, 0.5, 1.5, 1}, {{0, 1}}, UvPlace::Inside},
                          Case{"outside", {3, 0, 3, 1}, {}, UvPlace::Outside},
                          Case{"beside a corner", {-1, 0.5, 0.5, -1}, {}, UvPlace::Outside},
                          Case{"across one side", {1, 1, 3, 1}, {{0, 0.5}}, UvPlace::Across},
                          Case{"across two", {-1, 1, 3, 1}, {{0.25, 0.75}}, UvPlace::Across},
                          Case{"along a side", {0, 2, 2, 2}, {{0, 1}}, UvPlace::Inside}}) {
        const Spline curve = line(c.line[0], c.line[1], c.line[2], c.line[3]);
        const auto found = MO_uv_stretches_in_domain(curve.get(), plane.get());
        ASSERT_EQ(found.size(), c.kept.size()) << c.what;
        for (size_t i = 0; i < found.size(); ++i) {
            EXPECT_NEAR(found[i].from, c.kept[i][0], 1e-12) << c.what;
            EXPECT_NEAR(found[i].to, c.kept[i][1], 1e-12) << c.what;
        }
        EXPECT_EQ(MO_uv_curve_place(curve.get(), plane.get()), c.place) << c.what;
    }
    // A circle that leaves on all sides, and one that touches them from inside.
    const double centre[] = {1, 1, 0}, normal[] = {0, 0, 1};
    // The wide circle goes 0.2 beyond each side but doesn't reach the corners, which are 1.41 from
    // its centre. That leaves four arcs, one towards each corner. The circle of radius 1 meets the
    // sides in single points, and these must not split it.
    const Spline wide(zq_bs_cir_CrN(centre, 1.2, normal)), touching(zq_bs_cir_CrN(centre, 1, normal));
    const auto corners = MO_clip_uv_curve_to_domain(wide.get(), plane.get());
    EXPECT_EQ(corners->pieces, 4);
    EXPECT_EQ(MO_clip_uv_curve_to_domain(touching.get(), plane.get())->pieces, 1);
    EXPECT_EQ(MO_clip_uv_curve_to_domain(nullptr, plane.get()), nullptr);
}

/// Wherever they begin, and whichever way they run.
TEST_F(UvClip, OutlinesBesideTheDomainShowTheirSideOnIt) {
    const Surface plane = makePlane();
    struct Case {
        const char* what;
        std::vector<std::array<double, 2>> corners;
        double length;  ///< of what lies on the side where u is 2
    };
    // Only what runs along u = 2 is shared with the domain. The triangle's closing edge from (2,
    // 1.2) to (2, 0.5) gives 0.7, and the outline over both corners has an edge from v = 5 to -1,
    // of which the domain keeps 2.
    for (const Case& c : {Case{"square", {{2, 0.5}, {3, 0.5}, {3, 1.5}, {2, 1.5}}, 1},
                          Case{"triangle", {{2, 0.5}, {5, 1}, {2, 1.2}}, 0.7},
                          Case{"over both corners", {{2, -1}, {3, -1}, {3, 5}, {2, 5}}, 2},
                          Case{"with a corner on the side", {{2, 0.2}, {3, 1}, {2, 1.8}, {2, 1}}, 1.6}})
        for (size_t start = 0; start < 2 * c.corners.size(); ++start) {
            auto corners = c.corners;
            std::ranges::rotate(corners, corners.begin() + start / 2);
            if (start % 2) std::ranges::reverse(corners);
            const ZqOwned<zq_curve> outline(makeLoop(corners));
            double length = 0;
            for (const CurveStretch& part : MO_uv_stretches_in_domain(outline->first, plane.get())) {
                // The middle is looked at too, since a stretch with both ends on the side could
                // still lead over the outside between them.
                double from[3], middle[3], to[3];
                zq_eval_bs_0(part.from, outline->first, from);
                zq_eval_bs_0(std::midpoint(part.from, part.to), outline->first, middle);
                zq_eval_bs_0(part.to, outline->first, to);
                for (const double* uv : {from, middle, to}) EXPECT_NEAR(uv[0], 2, 1e-9) << c.what << start;
                length += std::abs(to[1] - from[1]);
            }
            EXPECT_NEAR(length, c.length, 1e-9) << c.what << start;
        }
}

TEST_F(UvClip, SeamsAreNoEndWhereTheyMayBeCrossed) {
    const double centre[3] = {}, axis[3] = {0, 0, 1};
    const ZqOwned<zq_surface> torus(zq_srf_tor(centre, axis, 3, 1));
    MS_set_formuv(torus.get(), 1e-9);
    // Runs in u from 1 to 20, about three times round the torus, while v stays within the domain.
    // Only with the last argument may it go on across the seam and count as inside.
    const Spline winding = line(1, 1, 20, 1.5);
    EXPECT_EQ(MO_uv_curve_place(winding.get(), torus.get()), UvPlace::Across);
    EXPECT_EQ(MO_uv_curve_place(winding.get(), torus.get(), true), UvPlace::Inside);
}

TEST_F(UvClip, HolesAreLeftOut) {
    const Surface plane = makePlane();
    const Face face = sheetWithHole(plane.get());
    const Spline across = line(-1, 1, 3, 1), beside = line(0.2, 0.2, 1.8, 0.2);
    const auto found = MO_uv_stretches_in_faces(across.get(), face.get());
    ASSERT_EQ(found.size(), 2u);
    // With u = -1 + 4t the line meets the side at 0.25, the hole at 0.375 (u = 0.5) and 0.625 (u =
    // 1.5), and the far side at 0.75.
    const double expected[] = {0.25, 0.375, 0.625, 0.75};
    EXPECT_NEAR(found[0].from, expected[0], 1e-9);
    EXPECT_NEAR(found[0].to, expected[1], 1e-9);
    EXPECT_NEAR(found[1].from, expected[2], 1e-9);
    EXPECT_NEAR(found[1].to, expected[3], 1e-9);
    EXPECT_EQ(MO_clip_uv_curve_to_faces(beside.get(), face.get())->pieces, 1);
    // Starts 0.0002 before the hole's edge and then runs inside the hole, so nothing but that bit
    // lies on the face. It is too short to count, and the result is null.
    const Spline fittedToEdge = line(0.4998, 1, 1, 1);
    EXPECT_EQ(MO_clip_uv_curve_to_faces(fittedToEdge.get(), face.get()), nullptr);
    // The first circle reaches u = 1.5001, a mere 0.0001 beyond the hole's edge, and counts as
    // lying in the hole. The second reaches 1.55 and leaves an arc on the face.
    const ZqOwned<zq_curve> touching(makeCircle(1.2001, 1, 0.3)), crossing(makeCircle(1.25, 1, 0.3));
    EXPECT_EQ(MO_clip_uv_curve_to_faces(touching->first, face.get()), nullptr);
    EXPECT_NE(MO_clip_uv_curve_to_faces(crossing->first, face.get()), nullptr);
    const Face whole(zq_face_srf(plane.get()));
    EXPECT_EQ(MO_uv_stretches_in_faces(across.get(), whole.get()).size(), 1u);
    EXPECT_NEAR(MO_uv_stretches_in_faces(across.get(), whole.get())[0].from, 0.25, 1e-9);
    // A curve along the hole's edge bounds the face.
    const ZqOwned<zq_curve> edge(makeCircle(1, 1, 0.5));
    EXPECT_EQ(MO_uv_stretches_in_faces(edge->first, face.get()).size(), 1u);
}

/// Between a hole and the end of a curve there is mostly a speck that rounding has made.
TEST_F(UvClip, ShortBitsCountWhereTheCurveGoesOnBehindASeam) {
    const double bit = 5 * ZQ_tol_dist, foot[] = {0, 0, 0}, top[] = {0, 0, 2};
    const ZqOwned<zq_surface> tube(zq_srf_cyl(foot, top, 1));
    MS_set_formuv(tube.get(), 1e-9);
    const Surface plane = makePlane();
    for (const zq_surface* surface : {tube.get(), plane.get()}) {
        double d[4];
        ASSERT_EQ(zq_domain(surface, d), 0);
        const double end = d[2], middle = std::midpoint(d[1], d[3]), low = middle - 0.5, high = middle + 0.5;
        const Face face = makeFace(
            surface, {makeLoop({{d[0], d[1]}, {end, d[1]}, {end, d[3]}, {d[0], d[3]}}),
                      makeLoop({{end - 1, low}, {end - 1, high}, {end - bit, high}, {end - bit, low}})});
        const Spline curve = line(end - 0.5, middle, end, middle);
        // The curve starts in the hole, so only its last bit, five tolerances long, lies on the
        // face. On the tube that bit leads on over the seam and counts as one stretch; on the
        // plane it ends at the side and is dropped. The comparison yields 1 or 0 accordingly.
        EXPECT_EQ(MO_uv_stretches_in_faces(curve.get(), face.get()).size(), surface == tube.get());
    }
}

/// What runs beside an edge counts, as lines are fitted, and what leads on from it to the surface's side doesn't.
TEST_F(UvClip, CurvesEndAtAnEdgeFromWhichTheyLeadAway) {
    constexpr double kStrip = 0.0016;  // between the face and the surface's side; 0.008 in space
    const Surface plane = makePlane();
    const double end = 2 - kStrip;
    const Face face = makeFace(plane.get(), {makeLoop({{0, 0}, {end, 0}, {end, 2}, {0, 2}})});
    const Spline across = line(0, 1, 2, 1);
    // The tolerance of 0.01 is wider than the strip's 0.008, so the strip alone wouldn't stop the
    // curve. It must end at the edge all the same: u = 2t reaches 1.9984 at t = 0.9992.
    const auto found = MO_uv_stretches_in_faces(across.get(), face.get(), 0.01);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_NEAR(found[0].to, end / 2, 1e-9);
}

/// Right on the edge, where it counts as inside.
TEST_F(UvClip, PolylinesMayHaveAPointTwice) {
    const Surface plane = makePlane();
    const Face face = makeFace(plane.get(), {makeLoop({{0, 0}, {1, 0}, {1, 2}, {0, 2}})});
    const double inside[] = {0.5, 1}, edge[] = {1, 1}, outside[] = {1.5, 1.2};
    for (const bool leads : {false, true}) {
        // Three straight spans over the parameters 0 to 3. In the middle one, from 1 to 2, the
        // curve rests on the edge, so the stretch may end anywhere in it but not beyond.
        const Spline curve(zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 3, 0, ZQ_FORM_OPEN, 1));
        const double* const points[] = {leads ? inside : outside, edge, edge, leads ? outside : inside};
        for (int i = 0; i < 4; ++i) std::copy_n(points[i], 2, curve->cv(i));
        const auto found = MO_uv_stretches_in_faces(curve.get(), face.get());
        ASSERT_EQ(found.size(), 1u);
        EXPECT_GE(found[0].from, leads ? 0 : 1);
        EXPECT_LE(found[0].to, leads ? 2 : 3);
    }
}

TEST_F(UvClip, CurvesOnNodesAreMadeOfTheParts) {
    Dag_node* node = DAG_new_surface_node(makePlane().release());
    DAG_insert_below(VO_getWorld(), node);
    int owner = 0;
    const Spline across = line(-1, 1, 3, 1);
    EXPECT_EQ(MO_cos_create_from_uv_curve(node, across.get(), false, &owner).size(), 1u);
    // From here on the node is trimmed. The line gave one shape before, from side to side, and now
    // gives two, one on each side of the hole.
    ASSERT_TRUE(DAG_add_zq_face(node, sheetWithHole(DAG_get_zq_surface(node)).release()));
    const auto made = MO_cos_create_from_uv_curve(node, across.get(), true, &owner);
    ASSERT_EQ(made.size(), 2u);
    EXPECT_EQ(made[1]->ownerKey, &owner);
    EXPECT_EQ(made[1]->precision[0], 2u);
    EXPECT_EQ(made[1]->surfaceNode, node);
    EXPECT_EQ(MO_cos_create_from_uv_curve(node, across.get(), false, &owner, true).size(), 1u)
        << "trims ignored";
}
