// Tubes, and surfaces that leave others: their shapes against closed forms, and that they follow.
#include <cmath>

#include "../shapes/drawn_curves.h"
#include "application/change.h"
#include "commands/commands.h"
#include "commands/surfaces/accelerated_surface.h"
#include "commands/surfaces/tube_surface.h"
#include "commands/trim/trim_surface.h"
#include "events/events.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/joints/joints.h"
#include "shapes/offsets/offset_surface.h"
#include "shapes/sweeps/extrude.h"
#include "universe/universe.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

// Tests of TubeSurface and AcceleratedSurface share this fixture. They fill in a command, hand it
// to install, with the status expected of it where that is not 0, and measure the surface it made.
// Where a test then changes a field or moves an input, MSG_send_update has to run before the
// surface is read again.
class Tubes : public WithCommands {
 protected:
};

}  // namespace

// The law gives 2 at a share of 0.5, and the rail is 100 long, so the narrowest place has to be at
// x = 50 if shares are shares of length.
TEST_F(Tubes, ChangeTheirRadiusByLength) {
    zq_spline* rail = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 3, 0, ZQ_FORM_OPEN, 1);
    // The control points crowd towards x = 0, so that parameter and length disagree. With evenly
    // spaced knots the middle parameter lies near x = 16, and a law read by parameter would put
    // the waist there.
    for (int i = 0; const double x : {0., 5., 10., 20., 60., 100.}) {
        const double place[] = {x, 0, 0};
        std::copy_n(place, 3, rail->cv(i++));
    }
    auto made = std::make_unique<TubeSurface>();
    made->rail.emplace_back(MoContact(DagNodeInstance(add(rail))));
    made->radius.add(0, 5), made->radius.add(0.5, 2), made->radius.add(1, 5);
    const ZqOwned<zq_surface> tube = MO_copy_world_surface(install(std::move(made)).surface);
    double narrowest = 5, at = 0;
    for (int i = 0; i <= 200; ++i) {
        double P[4];
        // One line along the tube is enough: the rail is the x axis, so the distance from it in y
        // and z is the radius, whatever u is.
        zq_eval_srf_0(tube->u.start(), std::lerp(tube->v.start(), tube->v.end(), i / 200.), tube.get(), P);
        if (const double radius = std::hypot(P[1], P[2]); radius < narrowest) narrowest = radius, at = P[0];
    }
    EXPECT_NEAR(narrowest, 2, 0.02);
    // The waist is flat and is looked for in 200 steps, hence the wide tolerance. It still tells x
    // = 50 from a waist placed by parameter.
    EXPECT_NEAR(at, 50, 2);
}

/// A line and an arc in one curve, which runs faster along the line.
TEST_F(Tubes, GrowEvenlyOverJoints) {
    // The line is 500 long, and the arc of radius 200 adds a quarter turn, about 314. They touch
    // at the origin, where both run along x.
    const double foot[] = {-500, 0, 0}, joint[] = {0, 0, 0}, centre[] = {0, 200, 0}, up[] = {0, 0, 1};
    zq_spline* const rail = zq_bs_line_2pt(foot, joint, 3);
    const ZqOwned<zq_spline> arc(zq_bs_carc_ang(centre, up, 200, joint, 0, M_PI / 2));
    // Appends the arc to the rail in place. The rail goes to the scene afterwards, while the arc
    // remains owned here.
    ASSERT_EQ(zq_bs_tmerge(rail, arc.get()), 0);
    auto made = std::make_unique<TubeSurface>();
    made->rail.emplace_back(on(add(rail)));
    made->radius.add(0, 50), made->radius.add(1, 100);
    const ZqOwned<zq_surface> tube = MO_copy_world_surface(install(std::move(made)).surface);
    // A radius that grows evenly with length needs few rows of control points. The jump in the
    // rail's speed at the joint may not be paid for with many more.
    EXPECT_LE(tube->v.cvCount(), 20);
}

/// Lines and arcs are of a low degree, and have knots like those of corners.
TEST_F(Tubes, AreSmoothWhereTheirRadiusChanges) {
    // A line of 60 runs into a quarter arc of radius 20 about (60, 20), tangent to it at the
    // joint, so the rail itself has no corner there.
    const double foot[] = {0, 0, 0}, joint[] = {60, 0, 0}, centre[] = {60, 20, 0}, up[] = {0, 0, 1};
    zq_spline* const bent = zq_bs_line_2pt(foot, joint);
    const ZqOwned<zq_spline> arc(zq_bs_carc_ang(centre, up, 20, joint, 0, M_PI / 2));
    ASSERT_EQ(zq_bs_tmerge(bent, arc.get()), 0);
    // Pairs each rail with the radius at its end. The circle comes back to its start and so has to
    // end with the 3 it began with; the bent rail is open and may end with 8.
    for (const auto& [drawn, last] : {std::pair(zq_bs_line_2pt(foot, joint), 3.),
                                      {zq_bs_cir_CrN(foot, 50, up), 3.},
                                      {shapes_test::roundSquare(50, 15, 0), 3.},
                                      {bent, 8.}}) {
        auto made = std::make_unique<TubeSurface>();
        made->rail.emplace_back(on(add(drawn)));
        // The middle entry makes the radius grow and then shrink or grow on, so the law itself has
        // a place inside the rail where a crease could show.
        made->radius.add(0, 3), made->radius.add(0.5, 6), made->radius.add(1, last);
        const zq_surface& tube = *DAG_get_zq_surface(install(std::move(made)).surface);
        constexpr double kSeen = 5e-4;  // radians
        EXPECT_TRUE(MS_creases(tube, true, kSeen).empty());
        // Keeps smoothness from being bought with a flood of spans.
        EXPECT_LE(tube.v.spans, 60);
    }
}

// At a corner of 90 degrees the mitre takes a length equal to the radius from each side. A side of
// 20 with a corner at both ends has room for 2 * 9 = 18, but not for 2 * 11 = 22.
TEST_F(Tubes, FitBetweenTheirCorners) {
    Dag_node* const square = line({{{0, 0, 0}}, {{20, 0, 0}}, {{20, 20, 0}}, {{0, 20, 0}}, {{0, 0, 0}}});
    for (const auto& [radius, status] : {std::pair(9., 0), {11., int(TubeSurface::NoTube)}}) {
        auto made = std::make_unique<TubeSurface>();
        made->rail.emplace_back(MoContact(DagNodeInstance(square)));
        made->radius.add(0, radius);
        install(std::move(made), status);

        // The circle stands across the first side of the square, which runs along x from the
        // origin, so it is the profile that a tube of this radius has there.
        const double centre[] = {0, 0, 0}, along[] = {1, 0, 0}, side[] = {0, radius, 0};
        const ZqOwned<zq_spline> ring(zq_bs_carc_ang(centre, along, radius, side, 0, 2 * M_PI));
        const Extruded extruded = MO_extrude_surface(*ring, *DAG_get_zq_spline(square), ExtrudeForm::Tube,
                                                     qxLinear::Point(), 0.001);
        // The extrusion underneath has to come to the same verdict as the command: it folds in
        // just the case where the command says NoTube.
        EXPECT_EQ(extruded.folds, status != 0);
    }
}

// The longer the arc, the worse a single span follows it: a fifth of a turn is within tolerance,
// half a turn and a whole one are not. The status has to say so.
TEST_F(Tubes, SayWhetherOneSpanSuffices) {
    const double centre[] = {0, 0, 0}, normal[] = {0, 0, 1}, x[] = {1, 0, 0};
    for (const auto& [part, status] : {std::pair(0.2, 0), {0.5, int(TubeSurface::StaysOff)}, {1., 3}}) {
        auto made = std::make_unique<TubeSurface>();
        made->rail.emplace_back(
            MoContact(DagNodeInstance(add(zq_bs_carc_ang(centre, normal, 50, x, 0, part * 2 * M_PI)))));
        made->radius.add(0, 5), made->isSingleSpan = true;
        const zq_surface& tube = *DAG_get_zq_surface(install(std::move(made), status).surface);
        // Holds for the failing cases too: the command reports that the surface is off, but
        // doesn't add spans on its own.
        EXPECT_EQ(tube.v.spans, 1);
        double most = 0;
        for (int i = 0; i <= 50; ++i) {
            const auto P = at(tube, std::lerp(tube.u.start(), tube.u.end(), 0.3),
                              std::lerp(tube.v.start(), tube.v.end(), i / 50.));
            // The inner hypot is the distance from the z axis, the outer one the distance from the
            // rail circle of radius 50. A point at (55, 0, 0) gives hypot(5, 0) - 5 = 0, which is
            // exactly on the torus.
            most = std::max(most, std::abs(std::hypot(std::hypot(P[0], P[1]) - 50, P[2]) - 5));
        }
        // Ties the status to the measured error in both directions: a bad fit has to be reported,
        // and a good one may not be. The limit leaves a little room above 0.01.
        EXPECT_EQ(most > 0.0101, status != 0) << part << ' ' << most;
    }
}

TEST_F(Tubes, KeepTheirRadius) {
    const double centre[3] = {}, normal[] = {0, 0, 1}, x[] = {1, 0, 0};
    // The half from 180 to 360 degrees comes first and ends at (50, 0, 0), where the other one
    // starts. In this order they make one closed rail whose seam is at (-50, 0, 0).
    Dag_node* const halves[] = {add(zq_bs_carc_ang(centre, normal, 50, x, M_PI, 2 * M_PI)),
                                add(zq_bs_carc_ang(centre, normal, 50, x, 0, M_PI))};
    auto made = std::make_unique<TubeSurface>();
    for (Dag_node* half : halves) made->rail.emplace_back(MoContact(DagNodeInstance(half)));
    made->radius.add(0, 8);
    TubeSurface& tube = install(std::move(made));
    // Gives the largest difference between the distance from the rail circle and the wanted
    // radius, over a grid of 50 by 50. It asks the node for its surface on each call, so that it
    // sees what the last update made.
    const auto offTorus = [&](auto radius) {
        const zq_surface& s = *DAG_get_zq_surface(tube.surface);
        double most = 0;
        for (int i = 0; i < 50; ++i)
            for (int j = 0; j < 50; ++j) {
                double P[4];
                zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), i / 50.),
                              std::lerp(s.v.start(), s.v.end(), j / 50.), &s, P);
                // The distance from the circle of radius 50 about the z axis, which is the radius
                // of the tube at this place.
                const double from = std::hypot(std::hypot(P[0], P[1]) - 50, P[2]);
                most = std::max(most, std::abs(from - radius(P)));
            }
        return most;
    };
    EXPECT_LT(offTorus([](const double*) { return 8; }), 1e-6);

    // Wide at one side and narrow at the other: a ball of that radius touches it everywhere.
    MO_ValueLaw law;
    // The two ends agree, as the rail is closed; otherwise the tube would have a step at its seam.
    law.add(0, 8), law.add(0.5, 4), law.add(1, 8);
    change(&tube, &TubeSurface::radius, law);
    MSG_send_update();
    EXPECT_EQ(tube.command()->status, 0);
    // Radii between 4 and 8 are at most 2 away from their middle, 6. The upper limit shows that
    // the tube doesn't leave that range.
    EXPECT_LT(offTorus([](const double*) { return 6; }), 2.01);
    // The other half of the check: somewhere the tube comes within 0.1 of 8 or of 4. A tube that
    // had stayed at an even 6 would pass the line above and fail here.
    EXPECT_GT(offTorus([](const double*) { return 6; }), 1.9);
    const zq_surface& s = *DAG_get_zq_surface(tube.surface);
    double before[4], after[4], normalBefore[3], normalAfter[3];
    // Compares the first and the last section at the same u. The places have to agree, and so do
    // the unit normals, whose product is then 1: the closed tube has neither a gap nor a crease at
    // its seam.
    zq_eval_srf_0_n(s.u.start(), s.v.start(), &s, before, normalBefore);
    zq_eval_srf_0_n(s.u.start(), s.v.end(), &s, after, normalAfter);
    EXPECT_NEAR(std::hypot(before[0] - after[0], before[1] - after[1], before[2] - after[2]), 0, 1e-6);
    EXPECT_NEAR(normalBefore[0] * normalAfter[0] + normalBefore[1] * normalAfter[1] +
                    normalBefore[2] * normalAfter[2],
                1, 1e-6);

    // What doesn't fit into the bend leaves the last one.
    const auto shape = s.cvs;
    // A radius of 0 leaves no tube at all, and 51 is more than the rail's own radius of 50, so the
    // inner side would pass the centre of the bend.
    for (const double radius : {0., 51.}) {
        law.clear(), law.add(0, radius);
        change(&tube, &TubeSurface::radius, law);
        MSG_send_update();
        EXPECT_EQ(tube.command()->status, TubeSurface::NoTube);
        // The failed commands keep the control points of the last tube that worked, exactly and
        // not just nearly, so the surface in the scene stays usable.
        EXPECT_EQ(DAG_get_zq_surface(tube.surface)->cvs, shape);
    }
}

TEST_F(Tubes, TurnWithTheirRail) {
    // It leaves along y, where x and z stand across it alike: what lies on the tube may not go round it.
    const double centre[] = {0, 0, 0}, normal[] = {0, 0, 1};
    Dag_node* const rail = add(zq_bs_cir_CrN(centre, 50, normal));
    auto made = std::make_unique<TubeSurface>();
    made->rail.emplace_back(MoContact(DagNodeInstance(rail)));
    made->radius.add(0, 5), made->radius.add(1, 5);
    const TubeSurface& tube = install(std::move(made));
    // Follows the point at the start of both parameters, in world space. A tube that slid round
    // its rail would keep its shape but move this point.
    const auto placeOnIt = [&] {
        const auto surface = MO_copy_world_surface(tube.surface);
        return nurbs::pointAt(*surface, surface->u.start(), surface->v.start());
    };
    // Taken while the rail has no transform of its own, so multiplying it by the rail's matrix
    // gives the place it should have later.
    const qxLinear::Point before = placeOnIt();
    for (const double step : {0.1, 0.7, 33.3}) {
        DagTransform transform;
        // Each round sets a whole new transform rather than adding to the last one, so the
        // comparison with the first place holds in each. A step of 0.1 moves by (0.1, 0, 0.3), one
        // of 33.3 by (33.3, 0, 99.9).
        transform.translation[0] = step, transform.translation[2] = 3 * step;
        transform.rotation[0] = 7 * step, transform.rotation[1] = -5 * step;
        DAG_transform_set(rail, transform);
        MSG_send_dag_modified(rail);
        MSG_send_update();
        // If the frame were chosen anew from the world axes, a small turn could make it switch
        // from one axis to the other. The first step is small enough to show such a jump.
        EXPECT_LT(distance(placeOnIt(), before * DagNodeInstance(rail).worldMatrix()), 1e-3) << step;
    }
}

TEST_F(Tubes, SurfacesLeaveOthersAndBendMoreAndMore) {
    const double from[] = {0, 0, 0}, to[] = {0, 0, 100};
    Dag_node* pipe = add(zq_srf_cyl(from, to, 50));
    for (const bool isTurned : {false, true}) {
        auto made = std::make_unique<AcceleratedSurface>();
        // The contact is the rim at v = 100, the same line that the joint below is measured along.
        made->contacts.emplace_back(MoContact(DagNodeInstance(pipe), MO_CmdContact::AtV, 100));
        made->length = 30, made->turn = 30, made->isTurned = isTurned;
        AcceleratedSurface& command = install(std::move(made));
        ASSERT_EQ(command.surfaces.size(), 1);
        const auto inWorld = MO_copy_world_surface(command.surfaces[0]), ground = MO_copy_world_surface(pipe);
        // Walks round the rim of the pipe and compares the surface's starting edge with the pipe
        // there: how far apart they are, how their tangent planes meet and how their curvatures
        // differ.
        const JointDeviation left =
            measureJoint(*inWorld, {false, false}, jointOn(*ground, [&](double share, double* uv) {
                uv[0] = std::lerp(ground->u.start(), ground->u.end(), share), uv[1] = 100;
            }));
        EXPECT_LT(left.gap, 1e-2);
        // On one side it runs on, on the other one it turns back over the pipe.
        EXPECT_TRUE(left.angle < 1e-3 || left.angle > M_PI - 1e-3) << left.angle;
        EXPECT_LT(left.curvature, 0.02);

        // Along a section, the curvature grows evenly.
        const auto& u = inWorld->u;
        const double v = (inWorld->v.start() + inWorld->v.end()) / 3;
        // The curvature of a section as |P' x P''| / |P'|^3, which doesn't depend on how fast the
        // parameter runs.
        const auto bendAt = [&](double share) {
            double P[3], Pu[3], Pv[3], Puu[3], Puv[3], Pvv[3];
            zq_eval2_2(std::lerp(u.start(), u.end(), share), v, inWorld.get(), P, Pu, Pv, Puu, Puv, Pvv);
            const qxLinear::Vector first(Pu), second(Puu);
            return cross(first, second).length() / std::pow(first.length(), 3);
        };
        // A curvature that grows evenly from 0 to k over a length L turns by k * L / 2. For a turn
        // of 30 degrees over 30 this gives k = 2 * 0.5236 / 30, about 0.035.
        const double last = 2 * qxLinear::toRadians(30) / 30;
        EXPECT_NEAR(bendAt(0), 0, 0.01 * last);
        // Half the curvature at half the parameter holds only if the parameter also runs evenly
        // with length.
        EXPECT_NEAR(bendAt(0.5), last / 2, 0.01 * last);
        EXPECT_NEAR(bendAt(1), last, 0.01 * last);
    }
}

TEST_F(Tubes, SectionsAreAsLongAsAsked) {
    const double P[] = {0, 0, 0}, Q[] = {100, 0, 0}, R[] = {0, 60, 0};
    Dag_node* const plate = add(zq_srf_pln(P, Q, R));
    // Covers turns to either side, just short of a right angle, and well past it, where a section
    // comes back over itself.
    for (const double turn : {-88., 30., 88., 130., 170.}) {
        auto made = std::make_unique<AcceleratedSurface>();
        made->contacts.emplace_back(
            MoContact(DagNodeInstance(plate), MO_CmdContact::AtV, DAG_get_zq_surface(plate)->v.end()));
        made->length = 100, made->turn = turn;
        const AcceleratedSurface& command = install(std::move(made));
        const zq_surface& surface = *DAG_get_zq_surface(command.surfaces[0]);
        const ZqOwned<zq_spline> section(zq_bs_srf_e(&surface, 0));
        // Measures the edge of the surface, which is one of its sections. Up to 88 degrees its
        // length has to be right to 0.01; the strong turns of 130 and 170 may be off by 0.2.
        EXPECT_NEAR(zq_len_bs(section.get(), 1e-9), 100, std::abs(turn) < 90 ? 0.01 : 0.2) << turn;
    }
}

/// Into a round hole they have room as far as its middle.
TEST_F(Tubes, TellWhereSectionsCross) {
    // The plate is a square of 60 about the origin, so a length in its parameters is that length
    // divided by 60.
    const double P[] = {-30, -30, 0}, Q[] = {30, -30, 0}, R[] = {-30, 30, 0};
    for (const double length : {4., 10.}) {
        Dag_node* const plate = add(zq_srf_pln(P, Q, R));
        const double centre[] = {0.5, 0.5, 0}, up[] = {0, 0, 1}, start[] = {1, 0.5, 0};
        // A closed curve in the plate's parameters with a radius of 5 / 60, which is a circle of
        // radius 5 on the plate. The start point only gives the direction in which the circle
        // begins.
        zq_spline* const hole = zq_bs_carc_ang(centre, up, 5. / 60, start, 0, 2 * M_PI, 2);
        auto made = std::make_unique<AcceleratedSurface>();
        made->contacts.emplace_back(
            MoContact(DagNodeInstance(plate), MO_cos_create(plate, hole, false, false, nullptr)));
        made->length = length;
        // Sections of 4 end before the middle of the hole. Those of 10 pass the middle, 5 away,
        // and run into the ones from the other side.
        install(std::move(made), length > 5 ? AcceleratedSurface::Folds : 0);
    }
}

TEST_F(Tubes, LeaveMirroredHalvesTogether) {
    const double P[] = {0, 0, 0}, Q[] = {100, 0, 0}, R[] = {0, 60, 0};
    Dag_node* const halves[] = {add(zq_srf_pln(P, Q, R)), add(zq_srf_pln(P, Q, R))};
    DagTransform mirrored;
    // Turns the second plate over the x axis, so the two touch along y = 0. This also reverses the
    // normal that follows from its parameters: x cross -y points to -z.
    mirrored.scale[1] = -1;
    DAG_transform_set(halves[1], mirrored);
    for (const bool startsMirrored : {false, true}) {
        auto made = std::make_unique<AcceleratedSurface>();
        for (const bool second : {false, true}) {
            // Swaps the order of the contacts in the second round: first plain then mirrored,
            // afterwards mirrored then plain. The result may not depend on which half comes first.
            Dag_node* half = halves[second != startsMirrored];
            made->contacts.emplace_back(
                MoContact(DagNodeInstance(half), MO_CmdContact::AtU, DAG_get_zq_surface(half)->u.end()));
        }
        AcceleratedSurface& command = install(std::move(made));
        ASSERT_EQ(command.surfaces.size(), 2);
        double ends[2][4];
        for (const int i : {0, 1}) {
            const auto inWorld = MO_copy_world_surface(command.surfaces[i]);
            zq_eval_srf_0(inWorld->u.end(), inWorld->v.start(), inWorld.get(), ends[i]);
            // Both surfaces have to rise towards +z, even that of the mirrored half, whose own
            // normal points down in the world.
            EXPECT_GT(ends[i][2], 0.1) << "on the side that is shown";
        }
        // Compares x and z at the far ends of the sections, but not y. If one half turned the
        // other way, its z would have the opposite sign.
        EXPECT_NEAR(ends[0][0], ends[1][0], 1e-9);
        EXPECT_NEAR(ends[0][2], ends[1][2], 1e-9);
    }
}

TEST_F(Tubes, TheOthersEndWhereTheNewOnesLeave) {
    const double P[] = {0, 0, 0}, Q[] = {100, 0, 0}, R[] = {0, 60, 0};
    Dag_node* plate = add(zq_srf_pln(P, Q, R));
    const double end = DAG_get_zq_surface(plate)->v.end();
    auto made = std::make_unique<AcceleratedSurface>();
    made->contacts.emplace_back(MoContact(DagNodeInstance(plate), MO_CmdContact::AtV, end));
    // With a setback of 10 the surface leaves the plate at y = 50 instead of at its edge, y = 60,
    // and the strip beyond is to be trimmed away.
    made->setback = 10, made->trim = EndTrim::Surfaces;
    AcceleratedSurface& command = install(std::move(made));
    MSG_send_update();
    // Tells the y at which the new surface starts, from a fresh world copy, so that it is right
    // after each change.
    const auto edgeAt = [&] {
        const auto inWorld = MO_copy_world_surface(command.surfaces[0]);
        double at[4];
        zq_eval_srf_0(inWorld->u.start(), inWorld->v.start(), inWorld.get(), at);
        return at[1];
    };
    // Whether the plate is shown at this y, half way along u. The plate is 60 high, so y / 60 is
    // the share of v. Without a trim region the plate is whole, and any place on it is there.
    const auto isThere = [&](double y) {
        const zq_surface& s = *DAG_get_zq_surface(plate);
        const zq_face* face = DAG_get_first_trim_region(plate);
        return !face || ZQI_isParameterValueActive(face, s.u.end() / 2, s.v.end() * y / 60) == 1;
    };
    EXPECT_NEAR(edgeAt(), 50, 1e-9);
    ASSERT_EQ(command.starts.size(), 1);
    // Looks 1 to either side of the line, which shows that the right part was cut and that the cut
    // is at the line.
    EXPECT_TRUE(isThere(49) && !isThere(51));
    change(&command, &AcceleratedSurface::setback, 20.);
    MSG_send_update();
    EXPECT_NEAR(edgeAt(), 40, 1e-3);
    EXPECT_TRUE(isThere(39) && !isThere(41)) << "the trim follows";

    // Nothing has failed where the surface is whole again because it was told to be.
    for (const EndTrim trim : {EndTrim::Curves, EndTrim::Surfaces, EndTrim::None, EndTrim::Surfaces}) {
        edit([&] {
            change(&command, &AcceleratedSurface::trim, trim);
            MSG_send_update();
        });
        // With the setback now 20 the line is at y = 40, so 41 is in the strip that only
        // EndTrim::Surfaces takes away. The order of the modes includes coming back to Surfaces
        // from both of the others.
        EXPECT_EQ(isThere(41), trim != EndTrim::Surfaces) << int(trim);
        EXPECT_FALSE(DAG_get_flag_80000(plate)) << int(trim);
        // There may be no trim command left once the plate is whole, and this counts as no
        // failure.
        const MO_Command* const stages = MO_trim_cmd_find(plate);
        EXPECT_EQ(stages ? stages->status : 0, 0) << int(trim);
    }
}

/// Who trims along a line that a surface leaves from keeps that, wherever the line goes.
TEST_F(Tubes, LeaveUsersTheirTrims) {
    const double P[] = {0, 0, 0}, Q[] = {100, 0, 0}, R[] = {0, 60, 0};
    for (const TrimSide side : {TrimSide::Discard, TrimSide::Keep}) {
        Dag_node* plate = add(zq_srf_pln(P, Q, R));
        const zq_surface& s = *DAG_get_zq_surface(plate);
        auto made = std::make_unique<AcceleratedSurface>();
        made->contacts.emplace_back(MoContact(DagNodeInstance(plate), MO_CmdContact::AtV, s.v.end()));
        // The command only draws its line on the plate here; the trim along it is made by the
        // user, below.
        made->setback = 10, made->trim = EndTrim::Curves;
        AcceleratedSurface& command = install(std::move(made));
        // The pick for Discard is at y = 57, beyond the line at 50, and the one for Keep at y = 6,
        // before it. Both leave the part below the line, so the same checks serve for both.
        const std::pair picked(s.u.end() / 2, s.v.end() * (side == TrimSide::Discard ? 0.95 : 0.1));
        edit([&] { ASSERT_TRUE(mo_trim_node_with_picks(plate, side, {&picked, 1})); });
        MSG_send_update();
        for (const double setback : {20., 30.}) {
            edit([&] {
                change(&command, &AcceleratedSurface::setback, setback);
                MSG_send_update();
            });
            const zq_face* face = DAG_get_first_trim_region(plate);
            ASSERT_TRUE(face) << setback;
            // A setback of 20 puts the line at y = 40 and looks at 39 and 41. The user's trim has
            // to move with the line and keep the same side.
            EXPECT_EQ(ZQI_isParameterValueActive(face, picked.first, s.v.end() * (59 - setback) / 60), 1);
            EXPECT_NE(ZQI_isParameterValueActive(face, picked.first, s.v.end() * (61 - setback) / 60), 1);
        }
    }
}

TEST_F(Tubes, LeaveTheAppearanceThatWasPicked) {
    const double P[] = {0, 0, 0}, Q[] = {100, 0, 0}, R[] = {0, 60, 0};
    Dag_node* const plate = add(zq_srf_pln(P, Q, R));
    Dag_node* const second = DAG_new_node("second");
    // Puts the same plate under a second transform, so it is seen in two places: x from 0 to 100
    // and, moved aside, from 200 to 300.
    edit([&] { DAG_insert_instance(plate, second); });
    DagTransform aside;
    aside.translation[0] = 200;
    DAG_transform_set(second, aside);
    // Tries it with and without a setback.
    for (const double setback : {0., 10.}) {
        auto made = std::make_unique<AcceleratedSurface>();
        made->contacts.emplace_back(
            MoContact(DagNodeInstance(second), MO_CmdContact::AtV, DAG_get_zq_surface(plate)->v.end()));
        made->setback = setback;
        const AcceleratedSurface& command = install(std::move(made));
        double at[4];
        // The copy is a temporary that lives until the end of this statement, long enough for the
        // evaluation.
        zq_eval_srf_0(0, 0, MO_copy_world_surface(command.surfaces[0]).get(), at);
        // Only the second appearance reaches beyond x = 150. A surface left from the first one
        // would start between 0 and 100.
        EXPECT_GT(at[0], 150) << setback;
    }
}

namespace {

// Adds flat or slightly twisted panels, contacts at their lower and upper edges, and a measure of
// how much of a panel is still shown.
class Accelerated : public Tubes {
 protected:
    /// Between two rows of y, from one x to another on each.
    static Dag_node* patch(std::array<double, 3> below, std::array<double, 3> above, double lift = 0) {
        const double P[] = {below[0], below[2], 0}, Q[] = {above[0], above[2], lift},
                     R[] = {below[1], below[2], 0}, S[] = {above[1], above[2], 0};
        return add(zq_srf_bilin(P, Q, R, S));
    }
    static MoContact side(Dag_node* node, bool atEnd) {
        const auto& v = DAG_get_zq_surface(node)->v;
        return MoContact(DagNodeInstance(node), MO_CmdContact::AtV, atEnd ? v.end() : v.start());
    }
    // Counts 40 by 40 places at the middles of their cells, so none lies on a border. The share is
    // one of parameters, not of area, and a single row of cells is 1 / 40 = 0.025, which is why
    // the tests allow 0.03.
    static double shareShown(const Dag_node* node) {
        // Has to come first: a panel without a trim region is counted as whole below.
        if (DAG_is_trimmed_away(node)) return 0;
        const zq_surface& s = *DAG_get_zq_surface(node);
        const zq_face* face = DAG_get_first_trim_region(node);
        constexpr int kLooks = 40;
        int count = 0;
        for (int i = 0; i < kLooks; ++i)
            for (int k = 0; k < kLooks; ++k)
                count += !face || ZQI_isParameterValueActive(
                                      face, std::lerp(s.u.start(), s.u.end(), (i + 0.5) / kLooks),
                                      std::lerp(s.v.start(), s.v.end(), (k + 0.5) / kLooks)) == 1;
        return 1. * count / (kLooks * kLooks);
    }
};

}  // namespace

/// On a flat panel each one goes on as it would without the corner, up to the line that it has in common with the next.
TEST_F(Accelerated, MeetInCorners) {
    // Two flat pieces that meet at x = 50, the second one slanting up to y at x = 100. With y = 30
    // the lower edge has a corner that points outwards, the upper one a corner that points into
    // the panel.
    const auto creased = [](double y) {  // one side of it turns off in its middle
        zq_surface* const s = zq_bld_srf(3, 1, 1, 2, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
        s->u.knots = {0, 1, 2}, s->v.knots = {0, 1};
        for (const int i : {0, 1, 2})
            for (const int j : {0, 1})
                s->cv(i, j)[0] = 50 * i, s->cv(i, j)[1] = 60 * j + (i == 2 ? y : 0), s->cv(i, j)[2] = 0;
        return add(s);
    };
    // The upper edge and the edge at the end of u, which meet in one corner of the panel.
    const auto both = [](Dag_node* panel) {
        return std::vector<Input<MoContact>>{
            side(panel, true),
            MoContact(DagNodeInstance(panel), MO_CmdContact::AtU, DAG_get_zq_surface(panel)->u.end())};
    };
    const auto notched = [] {  // its corner at (50, 30) was cut out
        Dag_node* const panel = patch({0, 100, 0}, {0, 100, 60});
        zq_spline* const cut = zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 2, 0, ZQ_FORM_OPEN, 1);
        // Shares of the parameters: the cut runs from (100, 30) over (50, 30) to (50, 60) on the
        // panel, and the pick at 0.9 of both discards the corner beyond it.
        const double places[][2] = {{1, 0.5}, {0.5, 0.5}, {0.5, 1}};
        const zq_surface& s = *DAG_get_zq_surface(panel);
        for (const int i : {0, 1, 2}) {
            cut->cv(i)[0] = std::lerp(s.u.start(), s.u.end(), places[i][0]);
            cut->cv(i)[1] = std::lerp(s.v.start(), s.v.end(), places[i][1]);
        }
        DAG_create_curve_on_surface(panel, cut);
        const std::pair corner(std::lerp(s.u.start(), s.u.end(), 0.9),
                               std::lerp(s.v.start(), s.v.end(), 0.9));
        edit([&] { EXPECT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, {&corner, 1})); });
        std::vector<Input<MoContact>> edges;
        zq_for_ring_edges(DAG_get_first_trim_region(panel), [&](zq_tedge* edge) {
            const MoContact its(DagNodeInstance(panel), edge);
            const qxLinear::Point middle = *its.middlePoint();
            // Keeps the two edges of the notch, whose middles are (75, 30) and (50, 45). One of
            // the two differences is 0 for each, so a little less than 0 has to pass. Edges of the
            // outer border are left out.
            if (std::min(middle.x() - 50, middle.y() - 30) > -1e-6 && middle.x() < 99 && middle.y() < 59)
                edges.emplace_back(its);
        });
        return edges;
    };
    const struct {
        const char* name;
        std::vector<Input<MoContact>> edges;
        double setback = 0;
    } cases[] = {
        {"two edges", both(patch({0, 100, 0}, {0, 100, 60}))},
        {"an edge with a corner outwards", {side(creased(30), false)}},
        {"an edge with a corner inwards", {side(creased(30), true)}},
        {"before two edges", both(patch({0, 100, 0}, {0, 100, 60})), 5},
        {"before two edges of a slanted panel", both(patch({0, 100, 0}, {0, 120, 60})), 5},
        {"round the corner of a notch", notched(), 5},
    };
    for (const auto& [name, edges, setback] : cases) {
        SCOPED_TRACE(name);
        auto made = std::make_unique<AcceleratedSurface>();
        made->contacts = edges, made->length = 10, made->turn = 40, made->setback = setback;
        const AcceleratedSurface& command = install(std::move(made));
        // Two surfaces come out even where one contact was given, as its edge is split at the
        // corner.
        ASSERT_EQ(command.surfaces.size(), 2);
        const auto place = [&](int which, double u, double v) {
            const auto s = MO_copy_world_surface(command.surfaces[which]);
            return nurbs::pointAt(*s, std::lerp(s->u.start(), s->u.end(), u),
                                  std::lerp(s->v.start(), s->v.end(), v));
        };
        for (const double u : {0., 0.3, 0.7, 1.}) {
            // The end of the first surface and the start of the second are the same line along the
            // whole section, not just at the foot.
            EXPECT_LT(distance(place(0, u, 1), place(1, u, 0)), 1e-3) << u;
            for (const int which : {0, 1}) {
                const qxLinear::Point foot = place(which, 0, 0);
                const qxLinear::Vector edge = place(which, 0, 1) - foot;
                // The distance of a place from the line through the surface's foot. If it is the
                // same at both ends and in the middle of v, the surface runs on parallel to its
                // edge right into the corner.
                const auto off = [&](double v) {
                    return cross(place(which, u, v) - foot, edge).length() / edge.length();
                };
                EXPECT_NEAR(off(0), off(1), 1e-3) << u;
                EXPECT_NEAR(off(0.5), off(1), 1e-3) << u;
            }
        }
        // With a turn that grows with the square of the length, up to 40 degrees over 10, the far
        // end rises to about 2.25.
        EXPECT_GT(place(0, 1, 0)[2], 2) << "it turns to the side of the normals";
    }
}

/// Before the corner of two panels they come to the common border in two places. Nobody sees that of one by less than a degree.
TEST_F(Accelerated, TellWherePanelsTurnOff) {
    // A rise of 1 over 100 turns the second panel's edge by 0.57 degrees, which is accepted; one
    // of 60 turns it by 31 degrees, which is reported.
    for (const auto& [rise, status] : {std::pair(0., 0), {1., 0}, {60., int(AcceleratedSurface::Folds)}}) {
        Dag_node* const panels[] = {sheet({0, 0, 0}, {100, 0, 0}, {0, 60, 0}),
                                    sheet({100, 0, 0}, {100, rise, 0}, {0, 60, 0})};
        auto made = std::make_unique<AcceleratedSurface>();
        for (Dag_node* panel : panels) made->contacts.emplace_back(side(panel, false));
        made->setback = 5;
        install(std::move(made), status);
    }
}

TEST_F(Accelerated, TakeOverFromBorderToBorder) {
    for (const double wider : {-20., 20.})
        for (const bool atEnd : {false, true}) {
            SCOPED_TRACE(testing::Message() << wider << ' ' << atEnd);
            // With 20 the lower edge runs from -20 to 120 and the upper one from 0 to 100; with
            // -20 the lower one is the shorter, from 20 to 80. So the line at the setback is
            // longer or shorter than the edge it comes from.
            Dag_node* panel = patch({-wider, 100 + wider, 0}, {0, 100, 60}, 8);
            auto made = std::make_unique<AcceleratedSurface>();
            made->contacts.emplace_back(side(panel, atEnd));
            made->setback = 10, made->trim = EndTrim::Surfaces;
            AcceleratedSurface& command = install(std::move(made));
            MSG_send_update();
            // A setback of 10 takes a sixth of the panel's height of 60.
            EXPECT_NEAR(shareShown(panel), 5. / 6, 0.03);
            const zq_surface& ground = *DAG_get_zq_surface(panel);
            const zq_spline& start = *command.starts.at(0)->spline;
            for (const bool last : {false, true}) {
                double uv[3];
                zq_eval_bs_0(last ? start.end() : start.start(), &start, uv);
                // Each end of the line has to lie on a side border of the panel, at the start or
                // the end of u. A line that merely copied the edge would stop short or run past
                // it.
                EXPECT_NEAR(std::min(uv[0] - ground.u.start(), ground.u.end() - uv[0]), 0, 1e-6);
            }
            const auto inWorld = MO_copy_world_surface(command.surfaces[0]);
            const JointDeviation left =
                measureJoint(*inWorld, {false, false}, jointOn(ground, [&](double share, double* uv) {
                    // Follows the line where the surface starts, not the panel's edge, so gap and
                    // angle are measured where the two really meet.
                    double at[3];
                    zq_eval_bs_0(std::lerp(start.start(), start.end(), share), &start, at);
                    std::copy_n(at, 2, uv);
                }));
            EXPECT_LT(left.gap, 1e-2);
            EXPECT_LT(left.angle, 1e-3);
        }
}

/// However little of the panel they take.
TEST_F(Accelerated, LeaveAllBehindANarrowSetback) {
    for (const double setback : {0.025, 0.1, 0.2, 1.}) {
        Dag_node* const panel = patch({0, 100, 0}, {0, 100, 50});
        auto made = std::make_unique<AcceleratedSurface>();
        made->contacts.emplace_back(side(panel, true));
        made->setback = setback, made->trim = EndTrim::Surfaces;
        install(std::move(made));
        // A row of samples stands for 1.25 of the height, so the narrowest strips are not seen at
        // all. What this catches is the large part being taken away instead of the strip.
        EXPECT_NEAR(shareShown(panel), 1 - setback / 50, 0.03) << setback;
    }
}

TEST_F(Accelerated, LeaveFromPatchesFurtherBack) {
    // The front pair covers y from 0 to 20 and the back pair from 20 to 80. The border between
    // neighbours slants from x = 40 to 50 in front and stands at x = 50 behind.
    Dag_node* const front[] = {patch({0, 40, 0}, {0, 50, 20}), patch({40, 100, 0}, {50, 100, 20})};
    Dag_node* const back[] = {patch({0, 50, 20}, {0, 50, 80}), patch({50, 100, 20}, {50, 100, 80})};
    auto made = std::make_unique<AcceleratedSurface>();
    for (Dag_node* node : front) made->contacts.emplace_back(side(node, false));
    // These panels are not contacts, but the surfaces may leave from them once the setback has
    // passed the front ones.
    for (Dag_node* node : back) made->others.emplace_back(node);
    made->setback = 10, made->trim = EndTrim::Surfaces;
    AcceleratedSurface& command = install(std::move(made));
    for (const double setback : {10., 20., 35.}) {
        SCOPED_TRACE(setback);
        change(&command, &AcceleratedSurface::setback, setback);
        MSG_send_update();
        EXPECT_EQ(command.command()->status, 0);
        EXPECT_EQ(command.surfaces.size(), 2);
        // A setback of 10 leaves half of the front and all of the back. At 20 the front is gone,
        // and at 35 the back keeps (80 - 35) / 60 = 0.75.
        for (Dag_node* node : front) EXPECT_NEAR(shareShown(node), std::max(0., 1 - setback / 20), 0.03);
        for (Dag_node* node : back) EXPECT_NEAR(shareShown(node), std::min(1., (80 - setback) / 60), 0.03);
    }
    // All panels together reach only 80 back.
    change(&command, &AcceleratedSurface::setback, 90.);
    MSG_send_update();
    EXPECT_EQ(command.command()->status, AcceleratedSurface::NoRoom);
    // Undoing the command has to bring back each panel whole, even the front ones that were
    // trimmed away entirely.
    MO_cmd_undo(command.command());
    MSG_send_update();
    for (const auto& row : {front, back})
        for (const int i : {0, 1}) EXPECT_EQ(shareShown(row[i]), 1);
}

TEST_F(Accelerated, LeaveTrimmedEdgesAndWhatUsersUntrim) {
    Dag_node* panel = patch({0, 100, 0}, {0, 100, 60});
    const double from[] = {0.5, 0}, to[] = {0.5, 1}, kept[] = {0.25, 0.5};
    DAG_create_curve_on_surface(panel, zq_bs_line_2pt(from, to, 2));
    // The pick at a quarter of u keeps the left half, x from 0 to 50, so the panel's new border is
    // the cut in its middle.
    const std::pair pick(kept[0], kept[1]);
    edit([&] { ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Keep, {&pick, 1})); });
    zq_tedge* border = nullptr;
    zq_for_ring_edges(DAG_get_first_trim_region(panel), [&](zq_tedge* edge) {
        const MoContact contact(DagNodeInstance(panel), edge);
        const zq_spline* line = contact.uvCurve();
        // The cut has u = 0.5 at both ends, so its middle can be compared exactly. This tells it
        // from the panel's other borders.
        if (nurbs::pointAt(*line, (line->start() + line->end()) / 2).x() == 0.5) border = edge;
    });
    ASSERT_TRUE(border);
    auto made = std::make_unique<AcceleratedSurface>();
    made->contacts.emplace_back(MoContact(DagNodeInstance(panel), border));
    made->setback = 10, made->trim = EndTrim::Surfaces;
    AcceleratedSurface& command = install(std::move(made));
    for (const double setback : {20., 5.}) {  // the edge has gone with the first trim
        edit([&] { change(&command, &AcceleratedSurface::setback, setback); });
        MSG_send_update();
        EXPECT_EQ(command.command()->status, 0);
        // The user's half is 50 of 100 wide, and the setback comes off it: 0.3 is shown at 20 and
        // 0.45 at 5. The smaller setback has to give back what the larger one took.
        EXPECT_NEAR(shareShown(panel), (50 - setback) / 100, 0.03);
    }
    // Untrims the panel from outside the command. This removes the command's trim only, and the
    // command has to accept it instead of trimming again at the next update.
    edit([&] { mo_untrim_node(panel); });
    MSG_send_update();
    lift(panel, 5);
    EXPECT_NEAR(shareShown(panel), 0.5, 0.03) << "the user's own trim stays";
    // The command now says itself that it only draws its line, which is still there.
    EXPECT_EQ(command.trim, EndTrim::Curves);
    EXPECT_EQ(command.starts.size(), 1);
}
