/*
 * Builds blend curves in a test scene, changes them or what their points lie on, and checks the
 * curve that results. Edits usually run through step(), which sends the update inside the same
 * history entry, so a test can go back and forth with undo() and redo() and compare shapes.
 * jointOf() compares position, direction and curvature with the ground under a point, while
 * shapeOf() lists places along the curve in world space. A move() or trim() outside an edit is no
 * step for undo() to take back.
 */
#include "construction/blends/blend_curves.h"

#include <gmock/gmock.h>

#include <cmath>
#include <functional>
#include <numbers>

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "application/tolerances.h"
#include "construction/blends/blend_grounds.h"
#include "construction/node_history.h"
#include "construction/points/points_in_space.h"
#include "construction/points/points_on_nodes.h"
#include "events/events.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/world_copies.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/transform.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/trim_edits.h"
#include "shapes/offsets/calm_extension.h"
#include "universe/universe.h"

using namespace scene_test;
using Pt = MO_Blend_Curve_Pt;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// What is off where a blend curve meets what its point lies on, in the tolerances of construction: above 1 is too much.
struct Joint {
    // Gap starts as a distance, angle as a sine and curvature as a difference of curvatures;
    // jointOf() divides each by its tolerance, so that one limit serves for three units.
    double gap = 0, angle = 0, curvature = 0;
};

Joint jointOf(const Pt& point) {
    const auto spline = MO_copy_world_spline(point.curve->node);
    const BlendGround ground = BlendGrounds().of(point);
    // Starts out infinitely far off, so a point without ground, or a spline that can't be
    // evaluated there, fails a check for less than 1 instead of passing as a perfect joint.
    Joint off{HUGE_VAL, HUGE_VAL, HUGE_VAL};
    double P[3] = {}, d1[3] = {}, d2[3] = {};
    if (!ground.isThere() || zq_eval_bs_2(point.parameter, spline.get(), P, d1, d2) != 0) return off;
    const Vector T = qxLinear::Normal(d1);
    const double speed = Vector(d1).length();
    // Gives the curvature vector: the part of the second derivative square to T, over the speed
    // squared. That makes it independent of how fast the parameter runs: speed 2 with a sideways
    // part of 4 gives 1, as does speed 1 with a part of 1.
    const auto across = [&](const Vector& second, double s) {
        return (second - dot(second, T) * T) * (1 / (s * s));
    };
    const Vector own = across(Vector(d2), speed);
    if (ground.curve) {
        double Q[3] = {}, e1[3] = {}, e2[3] = {};
        zq_eval_bs_2(ground.t, ground.curve.get(), Q, e1, e2);
        off.gap = distance(Point(P), Point(Q));
        // The cross product of two unit vectors is the sine of the angle between them, so a ground
        // that runs the opposite way counts as aligned. Its curvature vector doesn't depend on the
        // direction either.
        off.angle = cross(T, Vector(qxLinear::Normal(e1))).length();
        off.curvature = (own - across(Vector(e2), Vector(e1).length())).length();
    } else {
        double Q[3], u[3], v[3], uu[3], uv[3], vv[3], N[3];
        zq_eval2_2(ground.u, ground.v, ground.surface.get(), Q, u, v, uu, uv, vv);
        zq_eval2_normal(ground.u, ground.v, ground.surface.get(), ZQ_AFTER, N);
        const Vector U(u), V(v), n(N);
        const double uU = dot(U, U), uV = dot(U, V), vV = dot(V, V), det = uU * vV - uV * uV;
        // Solves T = a U + b V by dot products, since U and V needn't be square to one another or
        // of unit length. With U = (2, 0, 0), V = (0, 1, 0) and T along x, a is 0.5 and b is 0.
        // Parallel U and V would make det 0.
        const double a = (dot(T, U) * vV - dot(T, V) * uV) / det, b = (dot(T, V) * uU - dot(T, U) * uV) / det;
        // Second derivative of a path on the surface that leaves in the direction T. As a and b
        // give a tangent of length 1, its part along n is the normal curvature without a division
        // by the speed.
        const Vector bend = a * a * Vector(uu) + 2 * a * b * Vector(uv) + b * b * Vector(vv);
        off.gap = distance(Point(P), Point(Q));
        off.angle = std::abs(dot(T, n));
        // Compares just the parts along the normal: how the curve bends sideways within the
        // tangent plane is its own affair.
        off.curvature = std::abs(dot(own, n) - dot(bend, n));
    }
    off.gap /= get_max_continuity_gap();
    off.angle /= get_continuity_angle_tolerance();
    off.curvature /= get_curvature_tolerance();
    return off;
}

struct Blends : Scene {
    static Dag_node* show(Dag_node* node) {
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    /// A hilly surface 6 long and 1 wide.
    static Dag_node* newHills(double z = 0) {
        zq_surface* shape = newSurface(4);
        // Heights above z are 0, 0.3 or 0.6: i = 1, j = 0 gives 2 % 3 = 2, so 0.6, and i = 2, j =
        // 0 gives 4 % 3 = 1, so 0.3. On a flat surface the curvature checks would compare with 0.
        for (int i = 0; i < shape->u.cvCount(); ++i)
            for (int j = 0; j < shape->v.cvCount(); ++j) shape->cv(i, j)[2] = z + (i * (j + 2)) % 3 * 0.3;
        return show(DAG_new_surface_node(shape));
    }
    // Sets the place and the turn about z rather than adding to them, so a call without turn takes
    // an earlier turn back. It reports the change but sends no update: that is left to step() or
    // the caller.
    static void move(Dag_node* node, double x, double y, double z, double turn = 0) {
        DagTransform transform = DAG_transform_get(node);
        transform.translation[0] = x, transform.translation[1] = y, transform.translation[2] = z;
        transform.rotation[2] = turn;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
    }
    /// One step of the history, with what follows from it.
    static void step(const std::function<void()>& edits) {
        edit([&] {
            edits();
            // Sent while the edit is still open, so that curves rebuilt by it belong to the same
            // step and one undo() takes back the edit with its consequences.
            MSG_send_update();
        });
    }
    // Coordinates follow one another as x, y, z, three entries to a place. They are in world
    // space, so a change of the node's transform shows in them too.
    static std::vector<double> shapeOf(const MO_Blend_Curve* curve) {
        return scene_test::placesAlong(MO_copy_world_spline(curve->node).get());
    }
};

TEST_F(Blends, GoThroughTheirPoints) {
    MO_Blend_Curve* curve = nullptr;
    step([&] {
        curve = MO_blend_curve_create();
        MO_blend_curve_append(curve, {0, 0, 0});
        // One point makes no curve yet; the node comes with the second, within the append and
        // before the update.
        EXPECT_FALSE(curve->node);
        MO_blend_curve_append(curve, {10, 0, 0});
        ASSERT_TRUE(curve->node);
        // Nearer picks the end by distance: (11, 2, 0) goes behind 10 and (-1, 2, 0) before 0. The
        // order is then -1, 0, 10, 11, and inserting at index 2 puts 5 between 0 and 10.
        MO_blend_curve_append(curve, {11, 2, 0}, BlendEnd::Nearer);
        MO_blend_curve_append(curve, {-1, 2, 0}, BlendEnd::Nearer);
        MO_blend_curve_insert(curve, 2, {5, 1, 3});
    });
    const double expected[] = {-1, 0, 5, 10, 11};
    ASSERT_EQ(curve->points.size(), 5U);
    const auto spline = MO_copy_world_spline(curve->node);
    for (int i = 0; i < 5; ++i) {
        double P[3];
        zq_eval_bs_0(curve->points[i]->parameter, spline.get(), P);
        EXPECT_NEAR(P[0], expected[i], 1e-9);
        EXPECT_LT(distance(Point(P), curve->points[i]->place->position()), 1e-9);
    }
}

TEST_F(Blends, MeetWhatTheyLieOnAndFollowIt) {
    Dag_node *const hills = newHills(), *const far = newHills(1),
                    *const line = show(DAG_new_spline_node(newSpline(3, 4)));
    MO_Curve_on_Surface* across = nullptr;
    {
        const double from[] = {0.5, 0.2, 0}, to[] = {3.5, 0.9, 0};
        across = DAG_create_curve_on_surface(far, zq_bs_line_2pt(from, to));
    }
    // Placed outside a step, as the start that undo() comes back to. With these offsets and turns,
    // a ground read in its node's own space would show up as a gap.
    move(far, 3, 14, 2, 30);
    move(line, -4, 9, -1, 70);
    const struct {
        const char* name;
        std::function<qx::Reference<qxDMD::PointBase>()> ground;
        Dag_node* node;
    } grounds[] = {
        {"surface", [&] { return new qxDMD::SurfacePoint(DagNodeInstance(hills), 1.3, 0.4); }, hills},
        {"its edge", [&] { return new qxDMD::SurfacePoint(DagNodeInstance(hills), 1.3, 1); }, hills},
        {"its corner", [&] { return new qxDMD::SurfacePoint(DagNodeInstance(hills), 4, 1); }, hills},
        {"curve on surface",
         [&] { return new qxDMD::CurveOnSurfacePoint(DagNodeInstance(far), across, 0.6); }, far},
        {"curve", [&] { return new qxDMD::DagCurvePoint(DagNodeInstance(line), 0); }, line},
        {"its inside", [&] { return new qxDMD::DagCurvePoint(DagNodeInstance(line), 1.7); }, line},
    };
    for (const auto& [name, ground, node] : grounds)
        for (const int continuity : {1, 2, 3}) {
            SCOPED_TRACE(std::string(name) + ", continuity " + std::to_string(continuity));
            const auto expectSmooth = [&](const MO_Blend_Curve* curve, const char* when) {
                const Joint joint = jointOf(*curve->points[0]);
                EXPECT_LT(joint.gap, 1) << when;
                EXPECT_LT(joint.angle, 1) << when;
                // Continuity 1 promises a common tangent and nothing about curvature, so 0 is
                // compared there and passes. For 3 the test looks no further than curvature.
                EXPECT_LT(continuity > 1 ? joint.curvature : 0, 1) << when;
            };
            MO_Blend_Curve* curve = nullptr;
            step([&] {
                curve = MO_blend_curve_create();
                MO_Blend_Curve_Pt* start = MO_blend_curve_append(curve, {0, 0, 0});
                MO_blend_curve_append(curve, {4, 7, 5});
                MO_blend_curve_append(curve, {9, 9, 8});
                // A failing ASSERT_TRUE leaves just this lambda, so the step still closes and the
                // test runs on.
                ASSERT_TRUE(MO_blend_point_attach(start, ground()));
                change(start, &Pt::continuity, continuity);
            });
            expectSmooth(curve, "built");
            const auto built = shapeOf(curve);

            const DagTransform before = DAG_transform_get(node);
            step([&] { move(node, 1, -2, 0.5, 20); });
            expectSmooth(curve, "moved");
            const auto moved = shapeOf(curve);
            EXPECT_NE(moved, built);

            undo();
            EXPECT_EQ(shapeOf(curve), built);
            // The undo restores the shape itself. A stale curve would be built again at the next
            // update, and that could differ from what the history holds.
            EXPECT_FALSE(curve->isStale());
            redo();
            EXPECT_EQ(shapeOf(curve), moved);
            undo();

            // Deleting the ground ends the blend but leaves its spline. The undo brings back the
            // same node and lists the same curve object, so the pointers held here stay good, and
            // the next move shows that the link works again.
            step([&] { DAG_delete_node(node); });
            EXPECT_FALSE(curve->isListed) << "what it lay on is gone";
            EXPECT_EQ(shapeOf(curve), built) << "as an ordinary curve";
            undo();
            EXPECT_TRUE(curve->isListed);
            step([&] { move(node, -1, 1, 0); });
            expectSmooth(curve, "moved after its return");
            undo();
            EXPECT_EQ(DAG_transform_get(node), before);
            // The rounds share their ground, so this curve goes before the next one is attached.
            step([&] { MO_blend_curve_delete(curve); });
        }
}

TEST_F(Blends, FollowEachOtherInOrder) {
    // Each hangs on the middle of the one made after it: in the order of making, all but the last would stay behind.
    std::vector<MO_Blend_Curve*> curves;
    step([&] {
        for (int i = 0; i < 5; ++i) {
            curves.push_back(MO_blend_curve_create());
            const double y = 10 * i;
            MO_blend_curve_append(curves[i], {0, y, 0});
            MO_blend_curve_append(curves[i], {5, y + 1, 2});
            MO_blend_curve_append(curves[i], {9, y, 0});
        }
    });
    const auto middle = [&](int i) { return curves[i]->points[1]; };
    step([&] {
        for (int i = 0; i < 4; ++i) {
            const qx::Reference<qxDMD::PointBase> place(
                new qxDMD::DagCurvePoint(DagNodeInstance(curves[i + 1]->node), middle(i + 1)->parameter));
            ASSERT_TRUE(MO_blend_point_attach(curves[i]->points[0].get(), place));
            change(curves[i]->points[0].get(), &Pt::continuity, 2);
        }
    });
    const auto expectTogether = [&](const char* when) {
        for (int i = 0; i < 4; ++i) {
            const Joint joint = jointOf(*curves[i]->points[0]);
            EXPECT_LT(joint.gap, 1) << when << i;
            EXPECT_LT(joint.curvature, 1) << when << i;
            EXPECT_LT(distance(curves[i]->points[0]->place->position(), middle(i + 1)->place->position()),
                      1e-9)
                << when << i;
        }
    };
    expectTogether("attached");
    const auto before = shapeOf(curves[0]);
    // Moves the start of the last curve while its middle stays at (5, 41, 2). What reaches the
    // others is thus no shift but a new direction and curvature at that middle, passed from curve
    // 4 down to curve 0 through four joints.
    step([&] { MO_blend_point_set_position(curves[4]->points[0].get(), {-30, 41, 7}); });
    expectTogether("moved the last");
    const auto after = shapeOf(curves[0]);
    EXPECT_NE(after, before);
    undo();
    EXPECT_EQ(shapeOf(curves[0]), before);
    redo();
    EXPECT_EQ(shapeOf(curves[0]), after);

    // A ring ends, and each curve of it still meets its ground or a place near it.
    EXPECT_TRUE(MO_blend_curve_cycle(curves[0]).empty());
    step([&] {
        MO_blend_point_attach(curves[4]->points[2].get(),
                              new qxDMD::DagCurvePoint(DagNodeInstance(curves[0]->node), 1));
    });
    // Five curves form the ring, yet the list has six entries, so its size isn't the number of
    // curves.
    EXPECT_EQ(MO_blend_curve_cycle(curves[0]).size(), 6U);
    // Changes a curve inside the ring, where going from each curve to those that rest on it would
    // have no end; the update must stop all the same.
    step([&] { MO_blend_point_set_position(curves[2]->points[2].get(), {12, 25, 1}); });
    // Entry 15 is the x of the sixth place. Values that grew without bound round the ring would
    // show here as infinite or not a number.
    for (const MO_Blend_Curve* curve : curves) EXPECT_TRUE(std::isfinite(shapeOf(curve)[15]));

    // Once it is open again, none stays behind what it rests on.
    step([&] { MO_blend_point_detach(curves[4]->points[2].get()); });
    expectTogether("detached");
    // Closes the ring again, so that the release opens it in another way. The points of curve 4
    // must stay readable after that, as the check of curve 3 compares with its middle.
    undo();
    step([&] { MO_blend_curve_release(curves[4]); });
    expectTogether("released");
}

/// Its direction needn't be the curve's: one of degree 1 has none to give.
TEST_F(Blends, KeepDirectionsThatTheyDontTake) {
    MO_Blend_Curve* curve = nullptr;
    step([&] {
        curve = MO_blend_curve_create();
        change(curve, &MO_Blend_Curve::degree, 1);
        for (const double i : {0., 1., 2.}) {
            Pt* const point = MO_blend_curve_append(curve, {5 * i, 0, 0});
            MO_blend_point_set_kind(point, Pt::InDirection);
            MO_blend_point_set_tangent(point, {1, 0, i});
        }
    });
    const auto expectAlong = [&](const qxLinear::Vector& first) {
        for (const auto& point : curve->points) {
            // The number adds to z as in the tangents set above: point 2 wants (1, 0, 2) at length
            // 1. A quarter turn about z takes x to y and leaves that z part.
            const qxLinear::Normal wanted(first + qxLinear::Vector(0, 0, double(point->number)));
            const qxLinear::Vector now = *MO_blend_point_tangent(point.get());
            EXPECT_LT((now - qxLinear::Vector(wanted)).length(), 1e-9) << point->number;
        }
    };
    expectAlong({1, 0, 0});
    step([&] { move(curve->node, 0, 0, 5); });
    expectAlong({1, 0, 0});
    step([&] { move(curve->node, 0, 0, 5, 90); });
    expectAlong({0, 1, 0});
    undo();
    expectAlong({1, 0, 0});
}

/// Whoever stood on the stretch that goes with its point comes to the end that is left.
TEST_F(Blends, KeepYoungerOnesWhenTheyLoseAnEnd) {
    for (const bool last : {false, true}) {
        MO_Blend_Curve *ground = nullptr, *younger = nullptr;
        step([&] {
            ground = MO_blend_curve_create();
            for (const Point& place :
                 {Point(0, 0, 0), {500, 300, 0}, {600, 0, 0}, {700, 200, 50}, {800, 0, 0}})
                MO_blend_curve_append(ground, place);
        });
        step([&] {
            younger = MO_blend_curve_create();
            const zq_spline& curve = *DAG_get_zq_spline(ground->node);
            const double t = std::lerp(curve.start(), curve.end(), last ? 0.95 : 0.05);
            MO_blend_point_attach(MO_blend_curve_append(younger, {0, 0, 0}),
                                  new qxDMD::DagCurvePoint(DagNodeInstance(ground->node), t));
            MO_blend_curve_append(younger, {0, 0, 900});
        });
        for (int i = 0; i < 2; ++i) {
            // In the second round the younger curve stands on the very end that is deleted and has
            // to move on once more. The index is worked out anew as the size shrinks from five to
            // three points.
            step([&] { MO_blend_point_delete(ground->points[last ? ground->points.size() - 1 : 0].get()); });
            const Point end = ground->points[last ? ground->points.size() - 1 : 0]->place->position();
            EXPECT_LT(distance(younger->points[0]->place->position(), end), 1e-6) << last << i;
        }
    }
}

TEST_F(Blends, MoveAsTheirNodeDoes) {
    Dag_node* const hills = newHills();
    MO_Blend_Curve* curve = nullptr;
    step([&] {
        curve = MO_blend_curve_create();
        for (const double x : {0., 3., 6.}) MO_blend_curve_append(curve, {x, x * x / 5, 1});
        MO_blend_point_set_kind(curve->points[1].get(), Pt::InDirection);
        MO_blend_point_set_tangent(curve->points[1].get(), {1, 1, 1});
    });
    const auto built = shapeOf(curve);
    const auto expectTurned = [&](const std::vector<double>& now) {
        for (size_t i = 0; i < now.size(); i += 3) {  // by a quarter about z, and then along x
            // Turning by 90 degrees takes (x, y) to (-y, x): the middle point (3, 1.8, 1) goes to
            // (-1.8, 3, 1) and then to (5.2, 3, 1).
            EXPECT_NEAR(now[i], 7 - built[i + 1], 1e-6);
            EXPECT_NEAR(now[i + 1], built[i], 1e-6);
            EXPECT_NEAR(now[i + 2], built[i + 2], 1e-6);
        }
    };
    step([&] { move(curve->node, 7, 0, 0, 90); });
    expectTurned(shapeOf(curve));
    undo();
    EXPECT_EQ(shapeOf(curve), built);
    EXPECT_EQ(curve->points[0]->place->position(), Point(0, 0, 1));
    redo();
    expectTurned(shapeOf(curve));

    // A change after that starts from the new place, and who is attached stays behind.
    step([&] {
        MO_blend_point_attach(curve->points[2].get(), new qxDMD::SurfacePoint(DagNodeInstance(hills), 2, 0));
    });
    const Point held = curve->points[2]->place->position();
    // The height goes from 0 to 4 and the turn is kept, so the first point goes from (7, 0, 1) to
    // (7, 0, 5). The third is held by the hills.
    step([&] { move(curve->node, 7, 0, 4, 90); });
    EXPECT_LT(distance(curve->points[0]->place->position(), Point(7, 0, 5)), 1e-9);
    EXPECT_EQ(curve->points[2]->place->position(), held);
    EXPECT_LT(jointOf(*curve->points[2]).curvature, 1);
}

/// The middle point stays on the plane, and only its tangent turns round.
TEST_F(Blends, AreReflectedWithTheirTangents) {
    MO_Blend_Curve* curve = nullptr;
    step([&] {
        curve = MO_blend_curve_create();
        // Gives (-3, 1.2, 1), (0, 0, 1) and (3, 2.4, 1), so the middle one lies in the plane y = 0
        // that the scale reflects in. Were its tangent left at (1, 1, 0) instead of (1, -1, 0),
        // the points would fit but not the stretches between them.
        for (const double x : {-3., 0., 3.}) MO_blend_curve_append(curve, {x, x * (x + 1) / 5, 1});
        MO_blend_point_set_kind(curve->points[1].get(), Pt::InDirection);
        MO_blend_point_set_tangent(curve->points[1].get(), {1, 1, 0});
    });
    const auto built = shapeOf(curve);
    step([&] {
        DagTransform transform = DAG_transform_get(curve->node);
        transform.scale[1] = -1;
        DAG_transform_set(curve->node, transform);
        MSG_send_dag_modified(curve->node);
    });
    const auto now = shapeOf(curve);
    for (size_t i = 0; i < now.size(); i += 3) {
        EXPECT_NEAR(now[i], built[i], 1e-6);
        EXPECT_NEAR(now[i + 1], -built[i + 1], 1e-6);
    }
}

/// As when an animated group stands elsewhere by the time of the undo.
TEST_F(Blends, ComeBackToWhereTheirGroupIsNow) {
    Dag_node* const group = make("group");
    MO_Blend_Curve* curve = nullptr;
    step([&] {
        curve = MO_blend_curve_create();
        for (const double x : {0., 3., 6., 9.}) MO_blend_curve_append(curve, {x, x * (9 - x) / 5, 1});
        MO_blend_point_set_kind(curve->points[1].get(), Pt::InDirection);
        MO_blend_point_set_tangent(curve->points[1].get(), {1, 1, 1});
        MO_blend_point_set_kind(curve->points[2].get(), Pt::Near);
        change(curve->points[2].get(), &Pt::weight, 3);
        DAG_group_general(group, curve->node, true, true);
    });
    // Takes the places from world space into the group's, where the curve must look the same
    // wherever the group stands.
    const auto inGroup = [&] {
        const qxLinear::AffineMatrix back = DagNodeInstance(group).inverseWorldMatrix();
        std::vector<double> places = shapeOf(curve);
        for (size_t i = 0; i < places.size(); i += 3) {
            const Point place = Point(&places[i]) * back;
            std::copy_n(place.data(), 3, &places[i]);
        }
        return places;
    };
    const auto before = inGroup();
    step([&] { MO_blend_point_set_position(curve->points[0].get(), {-2, 1, 1}); });
    step([&] { MO_blend_point_delete(curve->points[3].get()); });
    const auto after = inGroup();
    // Moves the group outside an edit, so the history doesn't know of it and undo() can't put the
    // group back.
    const auto goTo = [&](double x, double turn) {
        move(group, x, 20, 0, turn);
        MSG_send_update();
    };
    const auto expectSame = [&](const std::vector<double>& expected, const char* when) {
        for (int round : {0, 1}) {  // also built anew
            const auto now = inGroup();
            for (size_t i = 0; i < now.size(); ++i) EXPECT_NEAR(now[i], expected[i], 1e-6) << when << round;
            // Asks for a rebuild, so the second round compares a shape made from the points and
            // not the one the history restored. Points that came back to the wrong place would
            // show there.
            curve->touch();
            MSG_send_update();
        }
    };
    goTo(1000, 70);
    expectSame(after, "moved");
    // Takes back both steps, the deletion first. They were recorded with the group elsewhere, so
    // the restored curve has to be brought to where the group is now.
    undo(), undo();
    MSG_send_update();
    expectSame(before, "undone");
    goTo(-500, -20);
    expectSame(before, "moved again");
    redo(), redo();
    MSG_send_update();
    expectSame(after, "redone");
}

TEST_F(Blends, EndWhenTheirShapeIsEdited) {
    MO_Blend_Curve* curve = nullptr;
    step([&] {
        curve = MO_blend_curve_create();
        MO_blend_curve_append(curve, {0, 0, 0});
        MO_blend_curve_append(curve, {4, 0, 0});
    });
    Dag_node* const node = curve->node;
    EXPECT_EQ(MO_blend_curve_of_node(node), curve);
    // A spline put in from outside ends the blend: the node lives on with the new shape, but no
    // blend curve belongs to it. As this was the scene's one blend curve, the list is empty too.
    step([&] { DAG_replace_zq_spline(node, newSpline(3, 2, 8)); });
    EXPECT_FALSE(MO_blend_curve_of_node(node));
    EXPECT_FALSE(MO_blend_curve_first());
    undo();
    EXPECT_EQ(MO_blend_curve_of_node(node), curve);

    // One of two points takes the curve with it; so does the group above.
    step([&] { MO_blend_point_delete(curve->points[0].get()); });
    EXPECT_TRUE(DAG_is_deleted(node));
    EXPECT_FALSE(MO_blend_curve_first());
    undo();
    EXPECT_FALSE(DAG_is_deleted(node));
    EXPECT_EQ(MO_blend_curve_first(), curve);
    Dag_node* const group = make("group");
    DAG_group_general(group, node, true, true);
    edit([&] { DAG_delete_node(group); });
    EXPECT_FALSE(MO_blend_curve_first());
    undo();
    EXPECT_EQ(MO_blend_curve_first(), curve);
    DAG_delete_node(group);  // for good
    EXPECT_FALSE(MO_blend_curve_first());
}

/// What is left goes up to (u, v).
void trim(Dag_node* surface, double u, double v) {
    const double corners[5][3] = {{0, 0}, {u, 0}, {u, v}, {0, v}, {0, 0}};
    zq_face* face = zq_face_srf(DAG_get_zq_surface(surface));
    zq_boundary* outline = zq_bld_bnd(nullptr, nullptr, face, 0);
    for (int i = 0; i < 4; ++i)
        zq_bld_te(nullptr, nullptr, outline, nullptr, 0, 0, 0, 0,
                  zq_crv_line_2pt(corners[i], corners[i + 1], 2), 1e-6);
    DAG_replace_trims(surface, nullptr);
    DAG_add_zq_face(surface, face);
    MSG_send_dag_trim_surface(surface, 1);
    MSG_send_update();
}

TEST_F(Blends, StayAtTheEndOfATrimEdge) {
    Dag_node* const hills = newHills();
    const double from[] = {2, 0, 0}, to[] = {2, 1, 0};
    MO_Curve_on_Surface* drawn = DAG_create_curve_on_surface(hills, zq_bs_line_2pt(from, to));
    const double start = drawn->spline->start(), end = drawn->spline->end();
    trim(hills, 2, 1);
    const struct {
        // The drawn line follows the trim edge at u = 2, and its parameter runs evenly with v, so
        // a trim at v = 0.7 ends the edge at 70 percent of its range. A point at the end comes
        // along to there; at the middle or the start it is still on the edge and keeps its
        // parameter.
        double placed, afterTrim;
    } cases[] = {{end, std::lerp(start, end, 0.7)},
                 {std::lerp(start, end, 0.5), std::lerp(start, end, 0.5)},
                 {start, start}};
    for (const auto& c : cases) {
        trim(hills, 2, 1);
        MO_Blend_Curve* curve = MO_blend_curve_create();
        for (const double z : {0, 5}) MO_blend_curve_append(curve, {2, 3, z});
        auto* const place = new qxDMD::CurveOnSurfacePoint(DagNodeInstance(hills), drawn, c.placed);
        ASSERT_TRUE(MO_blend_point_attach(curve->points[0].get(), place));
        MSG_send_update();
        trim(hills, 2, 0.7);
        EXPECT_NEAR(place->parameter(), c.afterTrim, 1e-6);
        EXPECT_LT(jointOf(*curve->points[0]).gap, 1);
    }
}

TEST_F(Blends, StayAtTheCornerOfASurfaceThatGrows) {
    Dag_node* const hills = newHills();
    const zq_surface* surface = DAG_get_zq_surface(hills);
    // Taken as numbers now, because the surface they are read from is replaced further down.
    const double u = surface->u.end(), v = surface->v.end(), inside = std::midpoint(surface->v.start(), v);
    MO_Blend_Curve* curve = MO_blend_curve_create();
    for (const double z : {0, 5}) MO_blend_curve_append(curve, {2, 3, z});
    auto *const corner = new qxDMD::SurfacePoint(DagNodeInstance(hills), u, v),
                *const side = new qxDMD::SurfacePoint(DagNodeInstance(hills), u, inside);
    ASSERT_TRUE(MO_blend_point_attach(curve->points[0].get(), corner));
    ASSERT_TRUE(MO_blend_point_attach(curve->points[1].get(), side));
    MSG_send_update();
    zq_surface* longer = zq_srf_copy(surface);
    // Lengthens the surface in v by 0.5 past its end. The corner lies on the border that moves and
    // goes with it; the side point is halfway along v and keeps its parameter.
    MS_extend_calmly(*longer, true, true, v + 0.5);
    DAG_replace_zq_surface(hills, longer);
    MSG_send_update();
    EXPECT_NEAR(corner->uv()[1], v + 0.5, 1e-9);
    EXPECT_NEAR(side->uv()[1], inside, 1e-9);
}

/// Directions of the ground are kept by its parameters.
TEST_F(Blends, StayWhereTheirGroundIsTurnedRound) {
    for (const bool isOnCurve : {false, true})
        for (const int continuity : {0, 2})
            for (const UvChange change :
                 {UvChange::ReverseU, UvChange::ReverseV, UvChange::ReverseBoth, UvChange::Swap}) {
                SCOPED_TRACE(testing::Message() << "on a curve " << isOnCurve << ", continuity " << continuity
                                                << ", change " << int(change));
                Dag_node* const hills = newHills();
                const DagNodeInstance ground(hills);
                qx::Reference<qxDMD::PointBase> place(new qxDMD::SurfacePoint(ground, 2.2, 0.3));
                const double from[] = {1, 0, 0}, to[] = {3, 1, 0};
                if (isOnCurve)
                    place = new qxDMD::CurveOnSurfacePoint(
                        ground, DAG_create_curve_on_surface(hills, zq_bs_line_2pt(from, to)), 0.4);
                MO_Blend_Curve* const curve = MO_blend_curve_create();
                for (const double z : {0, 5}) MO_blend_curve_append(curve, {2, 3, z});
                Pt* const point = curve->points[0].get();
                ASSERT_TRUE(MO_blend_point_attach(point, place));
                MO_blend_point_set_kind(point, Pt::OnGround);
                MO_blend_point_set_continuity(point, continuity);
                // Without continuity the point has a direction of its own. To stay the same in the
                // world, its part along u must change sign when u is reversed, and its parts along
                // u and v must change places when the two are swapped.
                if (continuity == 0) MO_blend_point_set_tangent(point, {0.3, 1, 0.2});
                MSG_send_update();
                const std::vector<double> shape = shapeOf(curve);
                const auto expectSame = [&](const char* when) {
                    // The update comes first, so the check covers whatever a rebuild on the turned
                    // surface would change.
                    MSG_send_update();
                    EXPECT_THAT(shapeOf(curve), testing::Pointwise(testing::DoubleNear(1e-6), shape)) << when;
                };
                step([&] { mo_srf_node_reverse_dir(hills, change); }), expectSame("turned");
                undo(), expectSame("undone");
                redo(), expectSame("redone");
            }
}

TEST_F(Blends, HaveTheShapeOfAPreset) {
    MO_Blend_Curve* curve = nullptr;
    step([&] {
        curve = MO_blend_curve_create();
        for (const Point& at : {Point(0, 0, 0), Point(1, 3, 0), Point(8, 0, 0)})
            MO_blend_curve_append(curve, at);
    });
    const auto usual = shapeOf(curve);
    EXPECT_EQ(MO_blend_curve_shape_preset(curve), 0);
    // Both calls return false: the first asks for the preset that the curve has already, the
    // second for number 2.
    EXPECT_FALSE(MO_blend_curve_set_shape_preset(curve, 0) || MO_blend_curve_set_shape_preset(curve, 2));
    step([&] { EXPECT_TRUE(MO_blend_curve_set_shape_preset(curve, 1)); });
    EXPECT_EQ(MO_blend_curve_shape_preset(curve), 1);
    EXPECT_NE(shapeOf(curve), usual);
    undo();
    EXPECT_EQ(shapeOf(curve), usual);
    change(curve, &MO_Blend_Curve::flow, 0.5);
    EXPECT_EQ(MO_blend_curve_shape_preset(curve), -1);
}

/// Blend curves and commands are one history to users.
TEST_F(Blends, StartAfreshWithADirectionOfTheirOwn) {
    MO_Blend_Curve* const curve = MO_blend_curve_create();
    Pt* const point = MO_blend_curve_append(curve, {0, 0, 0});
    MO_blend_curve_append(curve, {4, 0, 0});
    const double shaped[] = {2, 3, 4};
    change(point, &Pt::derivatives, shaped);
    MO_blend_point_set_kind(point, Pt::InDirection);
    // Turning to InDirection keeps the first derivative, 2, and puts the other two back to 1;
    // turning to Through then resets the first as well.
    EXPECT_EQ(Vector(point->derivatives), Vector(2, 1, 1));
    MO_blend_point_set_kind(point, Pt::Through);
    EXPECT_EQ(Vector(point->derivatives), Vector(1, 1, 1));
}

TEST_F(Blends, AreHistory) {
    Dag_node* const hills = newHills();
    MO_Blend_Curve *first = nullptr, *second = nullptr;
    step([&] {
        for (MO_Blend_Curve** curve : {&first, &second}) {
            *curve = MO_blend_curve_create();
            for (const double x : {0, 5}) MO_blend_curve_append(*curve, {x, 3, 0});
        }
        MO_blend_point_attach(first->points[0].get(),
                              new qxDMD::SurfacePoint(DagNodeInstance(hills), 1, 0.5));
        MO_blend_point_attach(second->points[0].get(),
                              new qxDMD::DagCurvePoint(DagNodeInstance(first->node), 0));
    });
    Dag_node *const shown = first->node, *const last = second->node;
    // The marks are read after the message that goes out before a refresh, so that they are up to
    // date. A node can be input and result at once, like the first curve, which lies on the hills
    // and carries the second.
    const auto expectMarks = [](const Dag_node* node, bool isInput, bool isResult, bool follows) {
        MSG_send_pre_refresh();
        EXPECT_EQ(DAG_get_flag_20000(node), isInput);
        EXPECT_EQ(DAG_get_flag_10000(node), isResult);
        EXPECT_EQ(DAG_get_flag_40000(node), follows);
    };
    expectMarks(hills, true, false, false);
    expectMarks(shown, true, true, false);
    // Picking the hills marks the second curve, so following reaches through the first. The two
    // calls after it pass the pick on before the marks are read.
    PK_pick_item(ITEM_NODE, hills, VO_getWorld());
    dag_send_pick_flags_modified();
    DAG_flush_pick_list_modified();
    expectMarks(last, false, true, true);
    PK_clear_picks();
    expectMarks(last, false, true, false);

    EXPECT_TRUE(mo_history_exists(shown));
    EXPECT_FALSE(mo_history_exists(hills));
    // Cuts the chain in the middle: the first curve turns into a plain one, no longer a result,
    // but remains an input of the second.
    step([&] { mo_history_delete(shown); });
    EXPECT_FALSE(mo_history_exists(shown));
    EXPECT_TRUE(mo_history_exists(last)) << "it goes on with the curve as it is";
    expectMarks(hills, false, false, false);
    expectMarks(shown, true, false, false);
    undo();
    expectMarks(shown, true, true, false);
    // Unlike mo_history_delete(), this ends the second curve too, as its ground counts as gone:
    // the list is empty afterwards.
    step([&] { mo_history_on_node_deleted(shown); });
    EXPECT_FALSE(MO_blend_curve_first());
}

}  // namespace
