/*
 * Aligns boundaries of surfaces and curves in a scene and then measures the joints independently
 * of the code that aligned them. Most tests put sheets below the world node, name their edges as
 * contacts, call the alignments for position (C0), tangent (G1) or curvature (G2), and sample the
 * result densely. Contacts are used again from one step to the next, while an alignment may give a
 * node a new surface, so surfaces are fetched from the node again after a call. Other tests cover
 * stretched tangents, trimmed edges, closed rings, measuring and refusals.
 */
#include "geometry/boundary_alignment.h"

#include <cmath>

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "application/tolerances.h"
#include "base/linear.h"
#include "construction/contacts/contact.h"
#include "construction/contacts/edge_samples.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/edits.h"
#include "scene/places/placement.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/curves/picked_places.h"
#include "universe/universe.h"

using namespace scene_test;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

// Gives the tests a sheet in the scene, a contact at one end of its range, and a measure of the
// joint between two contacts. The helpers are static and keep nothing between calls, so what a
// test changes lives in the scene alone.
class BoundaryAlignments : public Scene {
 protected:
    /// A waved sheet over [from, to] in y, whose x runs from 0 to 10 along u.
    static Dag_node* sheet(const char* name, double from, double to, double wave) {
        // Degree 3 with 4 spans in u and degree 4 with 2 spans in v make 7 by 6 control points,
        // over u from 0 to 4 and v from 0 to 2. Tests rely on these numbers, such as row 5 being
        // the last.
        zq_surface* s = zq_bld_srf(3, 3, 4, 4, 2, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
        // End knots are repeated as often as the degree, so that the edges run along the outer
        // rows of control points. In u the knots become 0 0 0 1 2 3 4 4 4, in v 0 0 0 0 1 2 2 2 2.
        for (auto* d : {&s->u, &s->v})
            for (int k = 0; k < d->knotCount(); ++k) d->knots[k] = std::clamp(k - d->degree + 1, 0, d->spans);
        for (int j = 0; j < s->v.cvCount(); ++j)
            for (int i = 0; i < s->u.cvCount(); ++i) {
                const double x = 10.0 * i / (s->u.cvCount() - 1),
                             y = std::lerp(from, to, j / (s->v.cvCount() - 1.0));
                // The weight depends on x + y alone, so two sheets that end at the same y have
                // equal weights there. With equal waves their edges then coincide before anything
                // is aligned.
                const double w = 1 + 0.1 * std::sin(x + y), place[] = {x, y, wave * std::sin(x / 2 + y / 5)};
                for (int c = 0; c < 3; ++c) s->cv(i, j)[c] = w * place[c];
                s->cv(i, j)[3] = w;
            }
        Dag_node* node = DAG_new_surface_node(s, name);
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }

    static MoContact contact(Dag_node* node, MO_CmdContact::Type type, bool atEnd) {
        const zq_surface& s = *DAG_get_zq_surface(node);
        // A contact at a fixed v takes its value from the range of v and runs along u. At the end
        // of a sheet from -8 to 0 that is v = 2, where y is 0.
        const auto& d = type == MO_CmdContact::AtU ? s.u : s.v;
        return MoContact(DagNodeInstance(node), type, atEnd ? d.end() : d.start());
    }

    /// Densely along the first contact, with nothing of what aligns.
    static JointDeviation check(const MoContact& first, const MoContact& second) {
        JointDeviation worst;
        // Curves and surfaces are all asked for with the same flag, so that distances, normals and
        // curvatures belong to one space.
        const zq_spline &line = *first.xyzCurve(true), &other = *second.xyzCurve(true);
        const nurbs::CurveSearch search(&other);
        for (int i = 0; i < 1000; ++i) {
            // Samples lie in the middle of 1000 equal steps. On a range from 0 to 4 they start at
            // 0.002 and miss the whole numbers, where the sheets have knots.
            const double t = std::lerp(line.start(), line.end(), (i + 0.5) / 1000);
            const auto at = *first.evaluateDerivatives(t);
            nurbs::CurvePoint nearest;
            // Places are paired by distance and not by parameter, so the contacts may differ in
            // speed, direction or length. A second curve that runs on beyond the first adds
            // nothing to the gap.
            search.closest(at.point.data(), nearest);
            worst.gap = std::max(worst.gap, nearest.distance);
            const auto n = first.evaluateNormal(t), m = second.evaluateNormal(nearest.t);
            // Without a normal on both sides there is no angle or curvature to compare, but the
            // gap at this place has been counted already.
            if (!n || !m) continue;
            // The sine does not tell parallel normals from opposite ones, so a contact's
            // orientation has no influence. Rounding can lift the length just above 1, where asin
            // has no value, hence the minimum.
            worst.angle =
                std::max(worst.angle, std::asin(std::min(1.0, cross(Vector(*n), Vector(*m)).length())));
            // Lies in the second surface's tangent plane at right angles to the joint. Both sides
            // are measured along this one direction, or their curvatures could not be compared.
            const Vector across = cross(Vector(*m), at.first);
            double k[2];
            for (const int side : {0, 1}) {
                double uv[2];
                const MoContact& c = side ? second : first;
                // Each side is evaluated on its own surface, at its own parameter: t on the first
                // contact, the nearest place's on the second.
                zq_eval_bs_0(side ? nearest.t : t, c.uvCurve(), uv);
                zq_curva_srf_ns(uv[0], uv[1], c.surface(true), across.data(), 0, &k[side]);
            }
            // The sign of a normal curvature follows its normal. With opposite normals, 0.3 and
            // -0.3 are the same bend, and turning the second one makes the difference 0.
            if (dot(Vector(*n), Vector(*m)) < 0) k[1] = -k[1];
            worst.curvature = std::max(worst.curvature, std::abs(k[0] - k[1]));
        }
        return worst;
    }
};

}  // namespace

// Aligns position, tangent and curvature in turn on one pair of sheets, each in an edit of its
// own, since every later step builds on the one before.
TEST_F(BoundaryAlignments, JointsCloseInTheWorldAndUndoBringsTheNumbersBack) {
    struct Case {
        const char* name;
        Point place;
        Vector scale;
        bool isMirrored;
    };
    for (const Case& c : {Case{"plain", {0, 0, 0}, {1, 1, 1}, false},
                          Case{"mirrored and scaled", {10, 0.3, 0}, {-1, 1.2, 2}, true}})
        for (const int option : {ALIGN_FIRST, ALIGN_SECOND, ALIGN_BOTH, ALIGN_MOVE_FIRST, ALIGN_MOVE_BOTH}) {
            SCOPED_TRACE(testing::Message() << c.name << ", option " << option);
            Dag_node *a = sheet("a", 0.2, 8, 0.4), *b = sheet("b", -8, 0, 0.5);
            MO_set_node_translation(b, c.place);
            MO_set_node_scale(b, c.scale);
            MoContact first = contact(a, MO_CmdContact::AtV, false),
                      second = contact(b, MO_CmdContact::AtV, true);
            // Scaling x by -1 and moving by 10 takes x = 0 to 10 and x = 10 to 0. The edge then
            // covers the same stretch the other way round, and reversing it makes both contacts
            // run alike.
            if (c.isMirrored) second.reverse();
            // These are copies of the numbers, because an alignment may change a surface in place
            // or replace it.
            const auto before = std::pair(DAG_get_zq_surface(a)->cvs, DAG_get_zq_surface(b)->cvs);
            const auto changed = [&](Dag_node* node, const std::vector<double>& cvs) {
                return DAG_get_zq_surface(node)->cvs != cvs;
            };

            edit([&] {
                const zq_surface *oldA = DAG_get_zq_surface(a), *oldB = DAG_get_zq_surface(b);
                // Finds the topology node at a corner. Its identity is compared, not its position:
                // it has to be the same object even when the node gets a new surface.
                const auto corner = [](const Dag_node* node) {
                    return endv_node(endu_node(zq_corner_node(DAG_get_zq_surface(node))));
                };
                const std::pair corners(corner(a), corner(b));
                const auto result = MS_align_boundary_C0(first, second, option);
                EXPECT_EQ(result.status, ALIGN_DONE);
                EXPECT_EQ(std::pair(corner(a), corner(b)), corners) << "sets and clusters stand by them";
                // The flag has to tell exactly when the node holds another surface object, so
                // pointers are compared here and not control points.
                EXPECT_EQ(result.newVertices[0], DAG_get_zq_surface(a) != oldA);
                EXPECT_EQ(result.newVertices[1], DAG_get_zq_surface(b) != oldB);
                EXPECT_TRUE(result.joint.reached) << result.joint.left.gap;
            });
            EXPECT_LT(check(first, second).gap, 0.002);
            // Options above ALIGN_BOTH move whole shapes, and 3 less gives the plain option with
            // the same sides. Bit 1 then stands for the first side and bit 2 for the second: 6
            // becomes 3, and both must change.
            const int moving = option > ALIGN_BOTH ? option - 3 : option;
            EXPECT_EQ(changed(a, before.first), (moving & 1) != 0);
            EXPECT_EQ(changed(b, before.second), (moving & 2) != 0);

            edit([&] {
                // When both sides may change, the tangent step uses the option that turns the two
                // neighbours about the joint.
                const auto result =
                    MS_align_boundary_G1(first, second, moving == ALIGN_BOTH ? ALIGN_NEIGHBOURS : moving);
                EXPECT_TRUE(result.joint.reached) << result.joint.left.gap << " " << result.joint.left.angle;
            });
            JointDeviation now = check(first, second);
            EXPECT_LT(now.gap, 0.002);
            EXPECT_LT(now.angle, qxLinear::toRadians(0.11));

            edit([&] {
                const auto result = MS_align_boundary_G2(first, second, moving);
                EXPECT_TRUE(result.joint.reached) << result.joint.left.curvature;
            });
            now = check(first, second);
            EXPECT_LT(now.angle, qxLinear::toRadians(0.11));
            EXPECT_LT(now.curvature, 0.02);

            const auto after = DAG_get_zq_surface(a)->cvs;
            // Each edit is one step of undo, so three steps lead back to before the position was
            // aligned. The comparisons are exact: the stored numbers must return, not merely a
            // surface within tolerance.
            for (int i = 0; i < 3; ++i) undo();
            for (int i = 0; i < 3; ++i) redo();
            EXPECT_EQ(DAG_get_zq_surface(a)->cvs, after);
            for (int i = 0; i < 3; ++i) undo();
            EXPECT_FALSE(changed(a, before.first) || changed(b, before.second));
        }
}

// Both sheets have the same wave and end at y = 0, so they meet from the start and only the crease
// is left to remove. ALIGN_JOINT does that by moving the shared edge and leaving the rows beside
// it.
TEST_F(BoundaryAlignments, TheJointMovesBetweenItsNeighbours) {
    Dag_node *a = sheet("a", 0, 8, 0.4), *b = sheet("b", -8, 0, 0.4);
    MoContact first = contact(a, MO_CmdContact::AtV, false), second = contact(b, MO_CmdContact::AtV, true);
    const auto besideJoint = [&] {
        // Row 1 is the one next to the joint. It is compared as a point on a curve and not by its
        // control points, so another way of writing the same row would not count as a move.
        const ZqOwned<zq_spline> row(MC_srf_row_spline(DAG_get_zq_surface(a), false, 1, 0, 4));
        Point place;
        zq_eval_bs_0(1.7, row.get(), place.data());
        return place;
    };
    const Point before = besideJoint();
    const auto result = MS_align_boundary_G1(first, second, ALIGN_JOINT);
    EXPECT_TRUE(result.joint.reached);
    EXPECT_LT(check(first, second).angle, qxLinear::toRadians(0.11));
    EXPECT_LT(distance(before, besideJoint()), 1e-9);
}

TEST_F(BoundaryAlignments, PartsCurvesAndDirections) {
    Dag_node *a = sheet("a", 0.2, 8, 0.4), *b = sheet("b", -8, 0, 0.5);
    MoContact edge = contact(b, MO_CmdContact::AtV, true);
    // A part of an edge: what lies a span away stays, and the other edge
    MoContact part(DagNodeInstance(a), MO_CmdContact::AtV, 0, {2, 3});
    // Covers the same part of u, 2 to 3, on the other sheet's edge.
    MoContact facing(DagNodeInstance(b), MO_CmdContact::AtV, edge.contact().value, {2, 3});
    // The first place is on the aligned edge but more than a span before the part, which starts at
    // u = 2. The second is on the opposite edge, level with the middle of the part.
    const double beside[][2] = {{0.5, 0}, {2.5, 2}};
    const auto places = [&] {
        std::vector<Point> found;
        for (const auto& uv : beside)
            zq_eval_srf_0(uv[0], uv[1], DAG_get_zq_surface(a), found.emplace_back().data());
        return found;
    };
    const auto before = places();
    EXPECT_TRUE(MS_align_boundary_G1(part, facing, ALIGN_FIRST).joint.reached);
    EXPECT_LT(check(part, facing).angle, qxLinear::toRadians(0.11));
    for (const int i : {0, 1}) EXPECT_LT(distance(places()[i], before[i]), 1e-9);

    // Along a direction, nothing else changes
    Dag_node* c = sheet("c", 0, 8, 0.4);
    MoContact moved = contact(c, MO_CmdContact::AtV, false);
    const double up[] = {0, 0, 1};
    // The edges differ in height only, by waves of 0.4 and 0.5, so moving along z is enough to
    // close the gap.
    EXPECT_TRUE(MS_align_boundary_C0(moved, edge, ALIGN_FIRST, {0.5, up, false}).joint.reached);
    const zq_surface& now = *DAG_get_zq_surface(c);
    // The edge began at y = 0. Zero stays zero when multiplied by a weight, so the stored
    // coordinate can be compared without dividing.
    for (int i = 0; i < now.u.cvCount(); ++i) EXPECT_NEAR(now.cv(i, 0)[1], 0, 1e-9);

    // A curve follows an edge
    zq_spline* line = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 2, 0, ZQ_FORM_OPEN, 1);
    // Five points go from x = 10 down to x = 2, against the direction of the edge. The contact is
    // reversed below so that start meets start.
    for (int i = 0; i < line->cvCount(); ++i) line->cv(i)[0] = 10 - 2 * i, line->cv(i)[1] = 1;
    Dag_node* curve = DAG_new_spline_node(line);
    DAG_insert_below(VO_getWorld(), curve);
    // The scale puts the line at y = 2 in the world while its own points stay at 1, so the
    // alignment has to convert its result into the curve's space.
    MO_set_node_scale(curve, {1, 2, 1});
    MoContact free{DagNodeInstance(curve)};
    free.reverse();
    EXPECT_TRUE(MS_align_boundary_C0(free, edge, ALIGN_FIRST).joint.reached);
    EXPECT_LT(distance(free.evaluateEnd(MoContact::Start)->point, edge.evaluateEnd(MoContact::Start)->point),
              1e-3);

    // An edge and a curve meet where the curve is
    const double from[] = {0, 1, 1}, to[] = {10, 2, 0};
    Dag_node* other = DAG_new_spline_node(zq_bs_line_2pt(from, to));
    DAG_insert_below(VO_getWorld(), other);
    MoContact straight{DagNodeInstance(other)};
    // Both may move, but a first setting of 0 puts the meeting place wholly on the second contact.
    // The line still ends at (10, 2, 0) and the edge comes to it.
    EXPECT_TRUE(MS_align_boundary_C0(edge, straight, ALIGN_BOTH, {0, nullptr, false}).joint.reached);
    EXPECT_LT(distance(straight.evaluateEnd(MoContact::Last)->point, Point(to)), 1e-3);
    EXPECT_LT(distance(edge.evaluateEnd(MoContact::Last)->point, Point(to)), 1e-3);
}

// Two empty contacts with nothing to align count as done, while a missing partner is an error. A
// line at v = 0.5, inside the range from 0 to 2, cannot be moved as a boundary but will do as a
// target.
TEST_F(BoundaryAlignments, SaysWhatCannotGiveWay) {
    Dag_node *a = sheet("a", 0.2, 8, 0.4), *b = sheet("b", -8, 0, 0.5);
    MoContact edge = contact(a, MO_CmdContact::AtV, false),
              inside(DagNodeInstance(b), MO_CmdContact::AtV, 0.5), none;
    EXPECT_EQ(MS_align_boundary_C0(none, none, ALIGN_NONE).status, ALIGN_DONE);
    EXPECT_EQ(MS_align_boundary_C0(edge, none, ALIGN_FIRST).status, ALIGN_NO_CURVE);
    EXPECT_EQ(MS_align_boundary_C0(edge, inside, ALIGN_SECOND).status, ALIGN_NOT_AT_END);
    EXPECT_EQ(MS_align_boundary_C0(edge, inside, ALIGN_FIRST).status, ALIGN_DONE);
}

TEST_F(BoundaryAlignments, MeasuresWhereBoundariesDisagree) {
    Dag_node *a = sheet("a", 0, 8, 0.4), *b = sheet("b", -8, 0, 0.4);
    MoContact first = contact(a, MO_CmdContact::AtV, false), second = contact(b, MO_CmdContact::AtV, true);
    const PairQuestion question{qxLinear::toRadians(0.11), 0.1};
    const auto before = *MS_measure_contact_pair(first, second, question);
    ASSERT_FALSE(before.angles.empty());
    // The measurement under test and the dense sampling above reach the greatest angle by separate
    // ways, so their agreement supports both.
    EXPECT_NEAR(MO_measure_list_max(before.angles)->value, check(first, second).angle, 1e-3);

    EXPECT_TRUE(MS_align_boundary_G2(first, second, ALIGN_FIRST).joint.reached);
    const auto after = *MS_measure_contact_pair(first, second, question);
    // The list holds only places beyond the allowed angle, so a smooth joint leaves it empty.
    EXPECT_TRUE(after.angles.empty());
    EXPECT_LT(after.gap, 0.002);
    // Surfaces that run on smoothly are not at right angles, anywhere.
    const auto upright = *MS_measure_contact_pair(first, second, {0.1, {}, 5, {std::acos(0), std::acos(0)}});
    EXPECT_NEAR(MO_measure_list_min(upright.angles)->value, std::acos(0), 0.01);
    EXPECT_FALSE(MS_measure_contact_pair(first, MoContact(), question));
}

TEST_F(BoundaryAlignments, StretchedTangentsKeepTheirPlanes) {
    Dag_node *a = sheet("a", 0, 8, 0.4), *b = sheet("b", -8, 0, 0.4);
    MoContact first = contact(a, MO_CmdContact::AtV, false), second = contact(b, MO_CmdContact::AtV, true);
    MS_align_boundary_G2(first, second, ALIGN_FIRST);
    // Length of the derivative that leads away from the joint, at v = 0. The surface is fetched on
    // every call, so the lambda can be used before and after a stretch.
    const auto speed = [&](double u) {
        double place[3], atU[3], atV[3];
        zq_eval2_1(u, 0, DAG_get_zq_surface(a), place, atU, atV);
        return Vector(atV).length();
    };
    const double start = speed(0), end = speed(4);
    // The factors belong to the contact's start and end as it runs. Once reversed it starts at u =
    // 4, so the factor 2 acts there and 0.5 acts at u = 0.
    first.reverse();
    EXPECT_EQ(MS_align_boundary_weighted(first, JointOrder::Tangent, 2, 0.5).status, ALIGN_DONE);
    EXPECT_NEAR(speed(0), start / 2, 1e-3);
    EXPECT_NEAR(speed(4), end * 2, 1e-3);
    EXPECT_LT(check(first, second).angle, qxLinear::toRadians(0.2));
    // The tangent stretch is only expected to keep the angle, so curvature is joined anew before
    // the next stretch is tested for keeping it.
    EXPECT_TRUE(MS_align_boundary_G2(first, second, ALIGN_FIRST).joint.reached);
    EXPECT_EQ(MS_align_boundary_weighted(first, JointOrder::Curvature, 0.3, 0.1).status, ALIGN_DONE);
    EXPECT_LT(check(first, second).curvature, 0.02);
}

/// What has no row to spare gets one.
TEST_F(BoundaryAlignments, StretchedEdgesLeaveTheOppositeOneWhereItIs) {
    const double corner[] = {0, 0, 0}, x[] = {10, 0, 0}, y[] = {0, 8, 0};
    for (const int degree : {1, 2, 3})
        for (const JointOrder order : {JointOrder::Tangent, JointOrder::Curvature}) {
            SCOPED_TRACE(testing::Message() << degree << static_cast<int>(order));
            zq_surface* flat = zq_srf_pln(corner, x, y);
            // A single span of this degree has one row of control points more than its degree, so
            // degree 1 leaves just the two edges.
            zq_srf_up_mu_mv(flat, 3, degree);
            Dag_node* node = DAG_new_surface_node(flat, "flat");
            DAG_insert_below(VO_getWorld(), node);
            MoContact edge = contact(node, MO_CmdContact::AtV, false);
            // A single linear span has no second derivative to set, and this case has to be
            // refused instead of handled by adding a row.
            if (degree == 1 && order == JointOrder::Curvature) {
                EXPECT_EQ(MS_align_boundary_weighted(edge, order, 2, 2).status, ALIGN_TOO_FEW_POINTS);
                continue;
            }
            const auto beside = [&](double v) {
                const zq_surface& s = *DAG_get_zq_surface(node);
                double place[3], u[3], across[3], uu[3], uv[3], twice[3];
                zq_eval2_2(s.u.start(), std::lerp(s.v.start(), s.v.end(), v), &s, place, u, across, uu, uv,
                           twice);
                // The y parts of place, first and second derivative stand at 0, 1 and 2, so that
                // the value of the joint order picks the derivative it concerns.
                return std::array{place[1], across[1], twice[1]};
            };
            const auto before = beside(0);
            EXPECT_EQ(MS_align_boundary_weighted(edge, order, 2, 2).status, ALIGN_DONE);
            // Both orders are compared with the old first derivative. The second derivative of an
            // evenly spaced plane is 0, and twice that would show nothing.
            EXPECT_NEAR(beside(0)[static_cast<int>(order)], 2 * before[1], 1e-9);
            // The opposite edge lies at y = 8 and must stay there, also where a row had to be
            // added.
            EXPECT_NEAR(beside(1)[0], 8, 1e-9);
        }
}

/// Both turn by half of the ridge between them, whichever is named first.
TEST_F(BoundaryAlignments, NeighboursTurnAlikeWhereverTheirParametersLie) {
    for (const double fast : {1., 1.7})
        for (const int option : {ALIGN_NEIGHBOURS, ALIGN_JOINT})
            for (const bool isSwapped : {false, true}) {
                SCOPED_TRACE(testing::Message() << fast << " " << option << isSwapped);
                const auto sheet = [](double y, double rise, double speed) {
                    zq_surface* s = zq_bld_srf_Bez(3, 4, 3, 0);
                    for (int j = 0; j <= 3; ++j)
                        for (int i = 0; i <= 4; ++i) {
                            // The power spreads the points unevenly along the same straight edge:
                            // at i = 2, x is 5 for speed 1 but about 3.08 for 1.7. Equal
                            // parameters then no longer mean equal places.
                            const double place[] = {10 * std::pow(i / 4., speed), y * j / 3, rise * j / 3};
                            std::copy_n(place, 3, s->cv(i, j));
                        }
                    Dag_node* node = DAG_new_surface_node(s, "sheet");
                    DAG_insert_below(VO_getWorld(), node);
                    return node;
                };
                // Both sheets start on the line y = 0, z = 0 and fall to z = -2 at y = 9 and y =
                // -9, which makes an even ridge.
                Dag_node *a = sheet(9, -2, 1), *b = sheet(-9, -2, fast);
                MoContact first = contact(a, MO_CmdContact::AtV, false),
                          second = contact(b, MO_CmdContact::AtV, false);
                if (isSwapped) std::swap(first, second);
                EXPECT_TRUE(MS_align_boundary_G1(first, second, option).joint.reached);
                for (Dag_node* node : {a, b}) {
                    const zq_surface& s = *DAG_get_zq_surface(node);
                    for (const double u : {0., 0.3, 1.}) {
                        double place[3], along[3];
                        Vector across;
                        zq_eval2_1(std::lerp(s.u.start(), s.u.end(), u), s.v.start(), &s, place, along,
                                   across.data());
                        // Turning the neighbours leaves the joint at height 0. Moving the joint
                        // puts it on the line between the rows beside it, which lie at y = 3 and y
                        // = -3 with z = -2 / 3. Either way the surfaces leave it level.
                        EXPECT_NEAR(place[2], option == ALIGN_JOINT ? -2 / 3. : 0, 2e-3);
                        EXPECT_NEAR(across[2] / across.length(), 0, 2e-3);
                    }
                }
            }
}

/// Row by row as far as the other one, whichever is named first: a long leg would throw its panel far away for the bend of a short one.
TEST_F(BoundaryAlignments, BothBendSoThatTheirRowsGoAsFar) {
    for (const bool isSwapped : {false, true}) {
        SCOPED_TRACE(isSwapped);
        const auto sheet = [](double leg, const std::array<double, 4>& heights) {
            zq_surface* s = zq_bld_srf_Bez(3, 3, 3, 0);
            for (int j = 0; j <= 3; ++j)
                for (int i = 0; i <= 3; ++i) {
                    const double place[] = {10. * i, leg * j, heights[j]};
                    std::copy_n(place, 3, s->cv(i, j));
                }
            Dag_node* node = DAG_new_surface_node(s, "sheet");
            DAG_insert_below(VO_getWorld(), node);
            return node;
        };
        // Rows 0 and 1 have height 0 on both sheets, so position and tangent agree already. Only
        // the narrow one bends, through its row 2 at -1.
        Dag_node *wide = sheet(30, {0, 0, 0, 0}), *narrow = sheet(-3, {0, 0, -1, -3});
        MoContact first = contact(wide, MO_CmdContact::AtV, false),
                  second = contact(narrow, MO_CmdContact::AtV, false);
        if (isSwapped) std::swap(first, second);
        EXPECT_TRUE(MS_align_boundary_G2(first, second, ALIGN_BOTH).joint.reached);
        // Equal curvature needs row 2 heights in the ratio of the squared legs, 900 to 9, and both
        // rows shall travel equally far. With way = 1 / 1.01, about 0.990, the wide row goes from
        // 0 to -0.990 and the narrow one from -1 to -0.010. Each has moved 0.990, and -0.990 / 900
        // equals -0.010 / 9 before rounding.
        const double way = 1 / (1 + 3. * 3 / (30 * 30));
        for (int i = 0; i <= 3; ++i) {
            EXPECT_NEAR(DAG_get_zq_surface(wide)->cv(i, 2)[2], -way, 1e-3);
            EXPECT_NEAR(DAG_get_zq_surface(narrow)->cv(i, 2)[2], way - 1, 1e-3);
        }
    }
}

TEST_F(BoundaryAlignments, NearestPlacesNeedNoKnots) {
    for (const int option : {ALIGN_FIRST, ALIGN_SECOND, ALIGN_BOTH, ALIGN_MOVE_FIRST}) {
        SCOPED_TRACE(option);
        Dag_node *a = sheet("a", 0.2, 8, 0.4), *b = sheet("b", -8, 0, 0.5);
        MoContact first = contact(a, MO_CmdContact::AtV, false),
                  second = contact(b, MO_CmdContact::AtV, true);
        const zq_surface* before = DAG_get_zq_surface(a);
        // Row 5 is the edge opposite the joint. The value is copied because the surface is changed
        // in place, so the pointer will show the new one.
        const double far = before->cv(3, 5)[1];
        const auto result = MS_align_boundary_closest(first, second, option, 1e-3);
        EXPECT_FALSE(result.newVertices[0] || result.newVertices[1]);
        // The limit is wider than the 0.002 used elsewhere: without new knots the edge can only
        // come as near as its existing points allow.
        EXPECT_LT(result.joint.left.gap, 0.01);
        EXPECT_EQ(DAG_get_zq_surface(a), before);
        // Only moving the whole sheet reaches the opposite edge.
        EXPECT_EQ(before->cv(3, 5)[1] != far, option == ALIGN_MOVE_FIRST);
    }
}

TEST_F(BoundaryAlignments, CurvesOnSurfacesAndRingsAreNeighboursToo) {
    Dag_node *a = sheet("a", 0.2, 8, 0.4), *b = sheet("b", -8, 0, 0.5);
    // These are parameters on the sheet, not places in space: u from 0.1 to 3.8 and v from 1.5 to
    // 1.7, inside its range.
    const double from[] = {0.1, 1.5, 0}, to[] = {3.8, 1.7, 0};
    MoContact edge = contact(a, MO_CmdContact::AtV, false),
              onSurface(DagNodeInstance(b), DAG_create_curve_on_surface(b, zq_bs_line_2pt(from, to)));
    EXPECT_TRUE(MS_align_boundary_C0(edge, onSurface, ALIGN_FIRST).joint.reached);
    EXPECT_TRUE(MS_align_boundary_G2(edge, onSurface, ALIGN_FIRST).joint.reached);
    EXPECT_LT(check(edge, onSurface).gap, 0.002);
    EXPECT_LT(check(edge, onSurface).angle, qxLinear::toRadians(0.11));
    // The curve lies within its sheet, which has no edge there to bend, so it can lead but not
    // follow.
    EXPECT_EQ(MS_align_boundary_G2(edge, onSurface, ALIGN_SECOND).status, ALIGN_SECOND_NO_EDGE);

    // Rings whose seams lie apart
    const double bottom[] = {0, 0, 0}, middle[] = {0, 0, 4}, top[] = {0, 0, 9};
    Dag_node* pipe = DAG_new_surface_node(zq_srf_cyl(bottom, middle, 2));
    Dag_node* funnel = DAG_new_surface_node(zq_srf_cne(middle, top, 2, 5));
    for (Dag_node* node : {pipe, funnel}) DAG_insert_below(VO_getWorld(), node);
    // Turning about the common axis leaves the rim on the same circle and only moves its seam, so
    // equal parameters no longer meet.
    MO_set_node_rotation(funnel, {0, 0, 70});
    MoContact rim = contact(funnel, MO_CmdContact::AtV, false), end = contact(pipe, MO_CmdContact::AtV, true);
    // The funnel widens by 3 over a height of 5 and the pipe not at all, so they meet at atan(3 /
    // 5), about 0.54.
    EXPECT_GT(check(rim, end).angle, 0.5);
    const zq_surface* untouched = DAG_get_zq_surface(funnel);
    const auto numbers = untouched->cvs;
    EXPECT_TRUE(MS_align_boundary_C0(rim, end, ALIGN_BOTH).joint.reached);
    EXPECT_EQ(untouched->cvs, numbers) << "they meet already";
    for (const auto align : {MS_align_boundary_G1, MS_align_boundary_G2}) {
        // Default arguments are lost in a call through a function pointer, so the last two are
        // written out.
        EXPECT_TRUE(align(rim, end, ALIGN_NEIGHBOURS, {}, {}).joint.reached);
        EXPECT_LT(check(rim, end).gap, 0.002);
        EXPECT_LT(check(rim, end).angle, qxLinear::toRadians(0.11));
    }
    // Stands after the loop because only its second pass joins curvature.
    EXPECT_LT(check(rim, end).curvature, 0.02);
}

TEST_F(BoundaryAlignments, PlacesStayNearWhereALineTurnsBack) {
    zq_spline* line = zq_bld_bs_kn(3, nullptr, nullptr, 0, 2, 1, 0, ZQ_FORM_OPEN, 1);
    // With control points at x = 0, 1 and 0, x is 2t(1 - t). It turns at t = 0.5, where the
    // derivative vanishes and a search that follows the slope gets no direction.
    line->cv(1)[0] = 1;  // to 0.5 and back
    Dag_node* node = DAG_new_spline_node(line);
    DAG_insert_below(VO_getWorld(), node);
    const EdgeSampler places{MoContact{DagNodeInstance(node)}};
    for (const double x : {0.499, 0.5, 0.6}) {
        const Point point{x, 0.1, 0};
        // Up to x = 0.5 the line lies straight below the point, at distance 0.1. Beyond that its
        // turning place is nearest: for 0.6 the distance is hypot(0.1, 0.1), about 0.141.
        EXPECT_NEAR(distance(places.at(places.nearest(point)).point, point),
                    std::hypot(std::max(x - 0.5, 0.0), 0.1), 1e-6);
    }
}

TEST_F(BoundaryAlignments, AWallOpensAwayFromWhatATrimHasLeft) {
    for (const bool isLowerKept : {true, false}) {
        Dag_node* floor = sheet("floor", -8, 8, 0.1);
        const double v0 = isLowerKept ? 0 : 1, v1 = isLowerKept ? 1 : 2;
        // Keeps the half of the floor below or above v = 1, with the corners in the same turning
        // sense in both cases.
        zq_face* face =
            makeFace(DAG_get_zq_surface(floor), {makeLoop({{0, v0}, {4, v0}, {4, v1}, {0, v1}})}).release();
        zq_tedge* edge = face->outer->first;
        for (const double corner : {1, 2, 3}) ASSERT_TRUE(edge = zq_te_divide(edge, corner));
        ASSERT_TRUE(DAG_add_zq_face(floor, face));
        // The edge at v = 1 is the loop's third or first one.
        MoContact cut(DagNodeInstance(floor),
                      isLowerKept ? face->outer->first->next->next : face->outer->first);
        // In this loop the third edge runs from u = 4 back to 0, against the foot of the wall,
        // which runs towards greater x.
        if (isLowerKept) cut.reverse();
        ASSERT_TRUE(cut.xyzCurve(true));

        // Upright, it could go either way.
        const double corner[] = {0, 0, 0}, along[] = {10, 0, 0}, up[] = {0, isLowerKept ? -1.0 : 1.0, 6};
        Dag_node* wall = DAG_new_surface_node(zq_srf_pln(corner, along, up));
        DAG_insert_below(VO_getWorld(), wall);
        MoContact foot = contact(wall, MO_CmdContact::AtV, false);
        EXPECT_TRUE(MS_align_boundary_C0(foot, cut, ALIGN_FIRST).joint.reached);
        EXPECT_TRUE(MS_align_boundary_G1(foot, cut, ALIGN_FIRST).joint.reached);
        EXPECT_LT(check(foot, cut).angle, qxLinear::toRadians(0.11));
        double place[3], atU[3], atV[3];
        const zq_surface& now = *DAG_get_zq_surface(wall);
        zq_eval2_1((now.u.start() + now.u.end()) / 2, now.v.start(), &now, place, atU, atV);
        // The angle above would also be 0 for a wall folded back over the floor, so the sign of y
        // decides. With the lower half kept, the wall must leave towards positive y.
        EXPECT_GT(isLowerKept ? atV[1] : -atV[1], 0);
    }
}

TEST_F(BoundaryAlignments, TangentsAlongADirectionMeetWhatLiesThere) {
    Dag_node *a = sheet("a", 0, 8, 0.4), *b = sheet("b", -8, 0, 0.4);
    MO_set_node_translation(a, {0, 0, 1});
    MO_set_node_scale(b, {1.4, 1, 1});  // the same shares lie apart
    MoContact first = contact(a, MO_CmdContact::AtV, false), second = contact(b, MO_CmdContact::AtV, true);
    const double up[] = {0, 0, 1};
    // At half of each edge x is 5 on one sheet but 7 on the other, so pairing by share would need
    // a sideways move. Along z each place has to find what lies below it, and this single call
    // must close the gap as well as the angle.
    EXPECT_TRUE(MS_align_boundary_G1(first, second, ALIGN_FIRST, {.direction = up}).joint.reached);
    EXPECT_LT(check(first, second).gap, 0.002);
    EXPECT_LT(check(first, second).angle, qxLinear::toRadians(0.11));
}

// Both contacts belong to one node, so each change for one side alters the surface that the other
// side is read from. The sheet closes into a band.
TEST_F(BoundaryAlignments, ASurfaceMeetsItself) {
    Dag_node* band = sheet("band", 0, 8, 0.4);
    MoContact first = contact(band, MO_CmdContact::AtV, false),
              second = contact(band, MO_CmdContact::AtV, true);
    EXPECT_TRUE(MS_align_boundary_C0(first, second, ALIGN_BOTH).joint.reached);
    EXPECT_LT(check(first, second).gap, 0.002);
    // Joining positions leaves a crease, which shows that the tangent step below has something to
    // do.
    EXPECT_GT(check(first, second).angle, 0.01);
    EXPECT_TRUE(MS_align_boundary_G1(first, second, ALIGN_NEIGHBOURS).joint.reached);
    EXPECT_LT(check(first, second).gap, 0.002);
    EXPECT_LT(check(first, second).angle, qxLinear::toRadians(0.11));
}
