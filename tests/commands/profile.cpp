/*
 * Sweeps profile curves along rails and measures the surfaces that come out. Each test draws its
 * curves, fills a Profile with them and its settings, and hands it over to be installed as a
 * command; the reference it gets back then shows the surfaces, touch curves and status. Points on
 * the results are compared with places known from the drawing: u runs along the rail and v along
 * the profile. Where inputs change afterwards, an update has to be sent before the results are
 * measured again.
 */
#include "commands/construction/profile.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <functional>

#include "application/change.h"
#include "commands/surfaces/skin.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

using ProfileCommand = WithCommands;

// Builds a plain sweep first and then changes its settings, so it also covers how an existing
// surface is made anew.
TEST_F(ProfileCommand, RunsAlongItsRailAndTouchesWhatItIsTold) {
    Dag_node* const along = line({{{0, 0, 0}}, {{50, 0, 0}}});
    Dag_node* const goal = line({{{0, 10, 5}}, {{50, 20, 5}}});
    auto made = std::make_unique<Profile>();
    made->profiles = {on(line({{{0, 0, 0}}, {{0, 8, 0}}}))};
    made->rail = {on(along)};
    Profile& profile = install(std::move(made));
    ASSERT_EQ(profile.surfaces.size(), 1U);
    Dag_node* const surface = profile.surfaces[0];
    // The far corner of a profile 8 long at the end of a rail 50 long: (50, 8, 0).
    EXPECT_NEAR(at(surface, 1, 1)[0], 50, 1e-9);
    EXPECT_NEAR(at(surface, 1, 1)[1], 8, 1e-9);

    // The other curve comes later.
    edit([&] {
        // The mode needs the second curve, so both change in one edit, before the update works out
        // the surface.
        change(&profile, &Profile::second, std::vector<Input<MoContact>>{on(goal)});
        change(&profile, &Profile::mode, ProfileMode::ToCurve);
        change(&profile, &Profile::makesTouchCurves, true);
    });
    MSG_send_update();
    ASSERT_EQ(profile.surfaces.size(), 1U);
    // Whatever else refers to the surface would lose it if a new node took its place.
    EXPECT_EQ(profile.surfaces[0].value, surface) << "it stays the same node";
    // The goal ends at (50, 20, 5), and the corner that was at y = 8 has to reach it. Touching is
    // held to a looser tolerance than the plain sweep.
    EXPECT_NEAR(at(surface, 1, 1)[1], 20, 1e-2);
    EXPECT_NEAR(at(surface, 1, 1)[2], 5, 1e-2);
    EXPECT_EQ(profile.touchCurves.size(), 1U);

    // Without what it is to touch the last surface stays.
    edit([&] { change(&profile, &Profile::mode, ProfileMode::TurnedToSurface); });
    MSG_send_update();
    // The mode now wants a surface and has only a curve. The status tells of it, while the corner
    // remains at y = 20.
    EXPECT_EQ(profile.command()->status, Profile::NotMade);
    EXPECT_NEAR(at(surface, 1, 1)[1], 20, 1e-2);
}

/// Drawn from end to end of two curves that begin in one plane, as people do: it doesn't stand across its rail.
TEST_F(ProfileCommand, LeansToWhereItsTargetEnds) {
    // A curve of three control points: it begins and ends at the outer two, and the middle one
    // only pulls it.
    const auto bent = [](std::array<double, 3> from, std::array<double, 3> over, std::array<double, 3> to) {
        zq_spline* spline = zq_bld_bs_kn(3, nullptr, nullptr, 0, 2, 1, 0, ZQ_FORM_OPEN, 1);
        for (int i = 0; const auto& point : {from, over, to}) std::copy_n(point.begin(), 3, spline->cv(i++));
        return add(spline);
    };
    // The goal runs against the rail, from x = 90 back to 0, so the two can't simply be matched
    // from start to start.
    Dag_node *const along = bent({0, 0, 0}, {40, 30, 0}, {90, 0, 0}), *const goal =
                                                                          bent({90, 25, 8}, {45, 60, 12},
                                                                               {0, 25, 8});
    for (const ProfileMode mode :
         {ProfileMode::ToCurve, ProfileMode::GrownToCurve, ProfileMode::StretchedToCurve}) {
        auto made = std::make_unique<Profile>();
        // Goes from the rail's start to the goal's last point, all in the plane x = 0, while the
        // rail sets off slantwise from there.
        made->profiles = {on(bent({0, 0, 0}, {0, 12, 9}, {0, 25, 8}))};
        made->rail = {on(along)}, made->second = {on(goal)};
        made->mode = mode;
        const Profile& profile = install(std::move(made));
        ASSERT_EQ(profile.surfaces.size(), 1U);
        const zq_surface& s = *DAG_get_zq_surface(profile.surfaces[0]);
        const nurbs::CurveSearch target(DAG_get_zq_spline(goal));
        // Checks the whole far edge at 51 places, not just its ends, where a poor fit between them
        // would go unseen.
        for (int i = 0; i <= 50; ++i) {
            nurbs::CurvePoint nearest;
            ASSERT_TRUE(
                target.closest(at(s, std::lerp(s.u.start(), s.u.end(), i / 50.), s.v.end()).data(), nearest));
            EXPECT_LT(nearest.distance, 0.01);
        }
        // All points of the drawn profile have x = 0, so the middle of the surface's first edge
        // must have it too, however the mode reshapes the rest.
        EXPECT_NEAR(at(s, s.u.start(), (s.v.start() + s.v.end()) / 2)[0], 0, 1e-6) << "as it was drawn";
    }
}

/// However it was drawn, a profile touches with the end that isn't on its rail.
TEST_F(ProfileCommand, MayBeDrawnTowardsItsRail) {
    // Rail and goal are arcs round the origin with radii 50 and 60, both from angle 0 to 2
    // radians. A profile from 50 to 60 on the x axis joins their starts, and distance from the
    // origin tells which curve a point is on.
    const double centre[] = {0, 0, 0}, up[] = {0, 0, 1}, inner[] = {50, 0, 0}, outer[] = {60, 0, 0};
    Dag_node *const along = add(zq_bs_carc_ang(centre, up, 50, inner, 0, 2)), *const goal =
                                                                                  add(zq_bs_carc_ang(
                                                                                      centre, up, 60, outer,
                                                                                      0, 2));
    for (const ProfileMode mode :
         {ProfileMode::ToCurve, ProfileMode::GrownToCurve, ProfileMode::StretchedToCurve})
        for (const bool isTowardsRail : {false, true}) {
            auto made = std::make_unique<Profile>();
            // The same line drawn either way; only its direction differs.
            made->profiles = {
                on(isTowardsRail ? line({{{60, 0, 0}}, {{50, 0, 0}}}) : line({{{50, 0, 0}}, {{60, 0, 0}}}))};
            made->rail = {on(along)}, made->second = {on(goal)};
            made->mode = mode, made->makesTouchCurves = true;
            const Profile& profile = install(std::move(made));
            ASSERT_EQ(profile.surfaces.size(), 1U);
            ASSERT_EQ(profile.touchCurves.size(), 1U);
            for (const double t : {0., 0.3, 1.}) {
                for (const double v : {0., 1.}) {
                    const auto place = at(profile.surfaces[0], t, v);
                    // The surface keeps the direction of the drawing. Drawn outwards, v = 1 is at
                    // radius 60; drawn towards the rail, v = 0 is.
                    EXPECT_NEAR(std::hypot(place[0], place[1]), (v == 1) != isTowardsRail ? 60 : 50, 0.01);
                }
                const zq_spline& touched = *DAG_get_zq_spline(profile.touchCurves[0]);
                // A curve's parameters needn't run from 0 to 1, so t is taken as a share of its
                // own range.
                const qxLinear::Point place =
                    nurbs::pointAt(touched, std::lerp(touched.start(), touched.end(), t));
                EXPECT_NEAR(std::hypot(place.x(), place.y()), 60, 0.01);
            }
        }
}

/// Round a lamp: both curves close, and begin and run as they were drawn.
TEST_F(ProfileCommand, RunsRoundFromRingToRing) {
    // The upper ring turns about the opposite axis and starts at (0, 55, 8), a quarter turn from
    // where the rail starts. Neither its direction nor its seam fits the rail.
    const double low[] = {0, 0, 0}, high[] = {0, 0, 8}, up[] = {0, 0, 1}, down[] = {0, 0, -1};
    const double start[] = {50, 0, 0}, other[] = {0, 55, 8};
    // Without lean the profile ends on the upper ring. With a lean of 2 it ends at (55, 2, 8),
    // about 0.04 outside of it, and has to be drawn in.
    for (const double lean : {0., 2.}) {
        auto made = std::make_unique<Profile>();
        zq_spline* const bent = zq_bld_bs_kn(3, nullptr, nullptr, 0, 2, 1, 0, ZQ_FORM_OPEN, 1);
        const double points[][3] = {{50, 0, 0}, {54, lean / 2, 2}, {55, lean, 8}};
        for (int i = 0; i < 3; ++i) std::copy_n(points[i], 3, bent->cv(i));
        made->profiles = {on(add(bent))};
        made->rail = {on(add(zq_bs_carc_ang(low, up, 50, start, 0, 2 * M_PI)))};
        made->second = {on(add(zq_bs_carc_ang(high, down, 55, other, 0, 2 * M_PI)))};
        made->mode = ProfileMode::ToCurve;
        const Profile& profile = install(std::move(made));
        EXPECT_EQ(profile.command()->status, 0);
        const auto place = [](Dag_node* node, double u, double v) {
            return qxLinear::Point(at(node, u, v).data());
        };
        // The number of surfaces is left open here, so each part is checked over its own length.
        for (Dag_node* part : profile.surfaces)
            for (int i = 0; i <= 50; ++i) {
                const qxLinear::Point inner = place(part, i / 50., 0), outer = place(part, i / 50., 1);
                EXPECT_NEAR(std::hypot(inner[0], inner[1]), 50, 0.01);
                EXPECT_NEAR(std::hypot(outer[0], outer[1]), 55, 0.01);
                EXPECT_NEAR(outer[2], 8, 0.01);
                // Straight across from (50, 0, 0) to (55, 0, 8) is about 9.4. Edges paired a
                // quarter turn apart would be about 75 from each other, so this catches a twisted
                // surface.
                EXPECT_LT(distance(inner, outer), 10);
            }
        // The end of the last part meets the beginning of the first, so the outer edge closes.
        EXPECT_LT(distance(place(profile.surfaces[0], 0, 1), place(profile.surfaces.back(), 1, 1)), 0.01);
    }
}

/// However its arcs are put together, a smooth rail gives one surface. Upright profiles can't pass where it stands upright, but end there.
TEST_F(ProfileCommand, SmoothRailsGiveOneSurface) {
    const double centre[] = {3.7, -12.1, 5.3}, across[] = {0, 1, 0}, up[] = {0, 0, 1};
    const double start[] = {8.7, -12.1, 5.3};
    // Installs and executes by hand and leaves the status to the caller, as one of the rails below
    // gives no surface. The reference stays good after the move, since only the ownership of the
    // object changes hands. The profile is drawn at the origin, away from the rail, and
    // startsOnRail brings it there.
    const auto profileOn = [&](zq_spline* rail, ProfileMode mode) -> Profile& {
        auto made = std::make_unique<Profile>();
        made->profiles = {on(line({{{0, 0, 0}}, {{0.5, 0.3, 1}}}))}, made->rail = {on(add(rail))};
        made->mode = mode, made->startsOnRail = true;
        Profile& profile = *made;
        MO_Command* const command = MO_cmd_add(Profile::kNumber, std::move(made));
        EXPECT_TRUE(MO_cmd_install(command));
        MO_cmd_execute(command);
        return profile;
    };
    zq_spline* const ellipse = zq_bs_carc_ang(centre, up, 5, start, 0, 2 * M_PI);
    for (int i = 0; i < ellipse->cvCount(); ++i) {
        double& x = ellipse->cv(i)[0];
        // Stretches the circle to twice its width about its centre. Control points are stored
        // multiplied by their weights, so the centre has to be multiplied as well. With weight 1
        // the start at 8.7 goes to 2 * 8.7 - 3.7 = 13.7, which is 10 from the centre instead of 5.
        x = 2 * x - centre[0] * ellipse->weight(i);
    }
    EXPECT_EQ(profileOn(ellipse, ProfileMode::Free).surfaces.size(), 1u);
    // This quarter circle stands upright at its very start and lies flat at its end, so the
    // upright place is only touched, not passed.
    EXPECT_EQ(profileOn(zq_bs_carc_ang(centre, across, 5, start, 0, M_PI / 2), ProfileMode::Upright)
                  .surfaces.size(),
              1u);
    // The full circle is upright again halfway round, where the profile would have to pass.
    const Profile& round =
        profileOn(zq_bs_carc_ang(centre, across, 5, start, 0, 2 * M_PI), ProfileMode::Upright);
    EXPECT_EQ(round.command()->status, Profile::NotMade);
}

/// A lip on a twisted panel, at right angles to it all along.
TEST_F(ProfileCommand, StandsOnWhatItsRailWasPickedOn) {
    // Three corners lie flat and the fourth is raised by 25. Along the rail the normal turns from
    // straight up at x = 0 to about 32 degrees aside at x = 100, so a lip with one fixed direction
    // would fail.
    const double corners[][3] = {{0, 0, 0}, {0, 40, 0}, {100, 0, 0}, {100, 40, 25}};
    Dag_node* const panel =
        DAG_new_surface_node(zq_srf_bilin(corners[0], corners[1], corners[2], corners[3]), "panel");
    DAG_insert_below(VO_getWorld(), panel);
    const zq_surface& ground = *DAG_get_zq_surface(panel);
    for (const bool isGroundPicked : {true, false}) {
        auto made = std::make_unique<Profile>();
        made->profiles = {on(line({{{0, 0, 0}}, {{0, 0, 8}}}))};
        // The rail is an edge of the panel itself rather than a separate curve, so it brings its
        // surface with it.
        made->rail = {MoContact(DagNodeInstance(panel), MO_CmdContact::AtV, ground.v.start())};
        made->mode = ProfileMode::OnGround;
        // In the second round no ground is given, and it has to come from the surface the rail was
        // picked on.
        if (isGroundPicked) made->ground = {DagNodeInstance(panel)};
        const Profile& profile = install(std::move(made));
        ASSERT_EQ(profile.surfaces.size(), 1U);
        const zq_surface& lip = *DAG_get_zq_surface(profile.surfaces[0]);
        for (const double t : {0., 0.4, 1.}) {
            const double u = std::lerp(lip.u.start(), lip.u.end(), t);
            const qxLinear::Point foot = nurbs::pointAt(lip, u, lip.v.start());
            qxLinear::Vector normal;
            // The rail goes evenly from x = 0 to 100, so x / 100 is the share of the panel's u at
            // the foot.
            zq_eval2_normal(std::lerp(ground.u.start(), ground.u.end(), foot.x() / 100), ground.v.start(),
                            &ground, ZQ_AFTER, normal.data());
            // The profile is 8 high. Measured along the unit normal it comes to the full 8 only if
            // it stands square to the panel; leaning would make it less. Either side of the panel
            // will do.
            EXPECT_NEAR(std::abs(dot(nurbs::pointAt(lip, u, lip.v.end()) - foot, normal)), 8, 0.01) << t;
        }
    }
}

TEST_F(ProfileCommand, PiecesWithCornersMakeSeveralSurfaces) {
    auto made = std::make_unique<Profile>();
    // The two lines meet at a right angle in (3, 8, 0), so each gets its own surface, and a group
    // holds both. They are drawn 3 along the rail, but startsOnRail moves them to its start.
    made->profiles = {{{on(line({{{3, 0, 0}}, {{3, 8, 0}}})), on(line({{{3, 8, 0}}, {{3, 8, 5}}}))}}};
    made->rail = {on(line({{{0, 0, 0}}, {{50, 0, 0}}}))};
    made->startsOnRail = true;
    made->isLimited = true;
    made->limits = {0, 0.5};
    Profile& profile = install(std::move(made));
    ASSERT_EQ(profile.surfaces.size(), 2U);
    EXPECT_NEAR(at(profile.surfaces[0], 0, 0)[0], 0, 1e-9);
    // Half of a rail 50 long.
    EXPECT_NEAR(at(profile.surfaces[0], 1, 0)[0], 25, 1e-9);
    EXPECT_TRUE(profile.group);
}

/// Drawn where the rail begins, it passes the part that is asked for as it would on the whole rail.
TEST_F(ProfileCommand, LimitsCutOffWhatLiesBeforeThem) {
    auto made = std::make_unique<Profile>();
    made->profiles = {on(line({{{0, 0, 0}}, {{0, 0, 5}}}))};
    made->rail = {on(line({{{0, 0, 0}}, {{50, 20, 0}}}))};
    made->mode = ProfileMode::Parallel;
    made->isLimited = true;
    made->limits = {0.4, 0.8};
    const Profile& profile = install(std::move(made));
    ASSERT_EQ(profile.surfaces.size(), 1U);
    for (const double v : {0., 1.}) {
        // The rail goes to (50, 20, 0): a share of 0.4 is x = 20, and 0.8 is (40, 16). The profile
        // stands straight up and stays parallel, so both of its ends have the same x and y.
        EXPECT_NEAR(at(profile.surfaces[0], 0, v)[0], 20, 1e-9);
        EXPECT_NEAR(at(profile.surfaces[0], 1, v)[0], 40, 1e-9);
        EXPECT_NEAR(at(profile.surfaces[0], 1, v)[1], 16, 1e-9);
    }
}

/// Limits are places on the whole rail, whatever else the profiles are told: the surface is a part of the one without limits.
TEST_F(ProfileCommand, LimitsTakeAPartOfTheWholeSurface) {
    const double centre[] = {0, 0, 0}, up[] = {0, 0, 1}, start[] = {100, 0, 0};
    const auto arc = [&](double degrees) {
        return add(zq_bs_carc_ang(centre, up, 100, start, 0, degrees * M_PI / 180));
    };
    const auto upright = [](double x, double y, double height) {
        return on(line({{{x, y, 0}}, {{x, y, height}}}));
    };
    // A name for messages and a function that fills a Profile. It is called anew for each one, so
    // every command has curves of its own.
    struct Case {
        const char* what;
        std::function<void(Profile&)> draw;
    };
    const Case cases[] = {
        {"profiles at both ends of an arc",
         [&](Profile& its) {
             its.rail = {on(arc(90))}, its.profiles = {upright(100, 0, 10), upright(0, 100, 30)};
         }},
        {"profiles against the rail",
         [&](Profile& its) {
             // The first profile stands at the end of the rail, so the surface may run the other
             // way; isTurned below allows for that.
             its.rail = {on(arc(90))}, its.profiles = {upright(0, 100, 30), upright(100, 0, 10)};
         }},
        {"stations",
         [&](Profile& its) {
             its.rail = {on(arc(90))}, its.profiles = {upright(100, 0, 10)};
             its.stations = {{.at = 0}, {.at = 0.4, .width = 3}, {.at = 1, .width = 2}};
         }},
        {"ring", [&](Profile& its) { its.rail = {on(arc(360))}, its.profiles = {upright(100, 0, 10)}; }},
        {"ring with profiles that begin inside of the limits",
         [&](Profile& its) {
             // The profiles stand at shares 0.25, 0.5 and 0.75 of the ring and none at its seam,
             // so with limits from 0.1 to 0.3 the first one lies inside of them.
             its.rail = {on(arc(360))};
             its.profiles = {upright(0, 100, 10), upright(-100, 0, 20), upright(0, -100, 10)};
         }},
        {"two rails", [&](Profile& its) {
             its.mode = ProfileMode::TwoRails;
             its.rail = {on(line({{{0, 0, 0}}, {{100, 0, 0}}}))};
             its.second = {on(line({{{0, 30, 0}}, {{100, 30, 10}}}))};
             its.profiles = {on(line({{{0, 0, 0}}, {{0, 30, 0}}})),
                             on(line({{{100, 0, 0}}, {{100, 30, 10}}}))};
         }}};
    for (const auto& [what, draw] : cases) {
        auto none = std::make_unique<Profile>();
        draw(*none);
        // Equal limits leave no length to sweep, so the command must report that and make nothing.
        none->isLimited = true, none->limits = {0.3, 0.3};
        EXPECT_TRUE(install(std::move(none), Profile::NotMade).surfaces.empty()) << what;
    }
    for (const auto& [what, draw] : cases)
        for (const auto& limits : {std::array{0.25, 0.75}, {0., 0.5}, {0.1, 0.3}}) {
            SCOPED_TRACE(std::string(what) + " from " + std::to_string(limits[0]));
            // The same drawing twice, once whole and once with limits.
            auto whole = std::make_unique<Profile>(), part = std::make_unique<Profile>();
            draw(*whole), draw(*part);
            part->isLimited = true, part->limits = limits;
            const Profile &all = install(std::move(whole)), &its = install(std::move(part));
            ASSERT_EQ(its.surfaces.size(), 1U);
            ASSERT_EQ(all.surfaces.size(), 1U);
            const zq_surface &made = *DAG_get_zq_surface(its.surfaces[0]),
                             &on = *DAG_get_zq_surface(all.surfaces[0]);
            // The part has its own parameters, so its points are looked up on the whole by
            // distance instead of at equal u. This shows that it lies on the whole, but not which
            // part it is; the ends and the middle are checked for that below.
            const nurbs::SurfaceSearch search(&on);
            double off = 0;
            for (int i = 0; i <= 20; ++i)
                for (const double v : {0., 0.5, 1.}) {
                    nurbs::SurfacePoint nearest;
                    ASSERT_TRUE(search.closest(
                        at(made, std::lerp(made.u.start(), made.u.end(), i / 20.), v).data(), nearest));
                    off = std::max(off, nearest.distance);
                }
            EXPECT_LT(off, 1e-6);
            const zq_spline& rail = *its.rail[0]->xyzCurve(true);
            const auto onRail = [&](double share) {
                return nurbs::pointAt(rail, std::lerp(rail.start(), rail.end(), share));
            };
            const qxLinear::Point ends[] = {qxLinear::Point(at(made, made.u.start(), 0).data()),
                                            qxLinear::Point(at(made, made.u.end(), 0).data())},
                                  middle(at(made, (made.u.start() + made.u.end()) / 2, 0).data());
            // Whichever end is at the first limit counts as the beginning: if it isn't ends[0],
            // the index becomes 1 and the two swap places.
            const bool isTurned = distance(ends[0], onRail(limits[0])) > 1e-6;
            EXPECT_LT(distance(ends[isTurned], onRail(limits[0])), 1e-6);
            EXPECT_LT(distance(ends[!isTurned], onRail(limits[1])), 1e-6);
            // Only roughly, since halfway in u needn't be halfway along the rail. It is enough to
            // tell which way round a ring was taken: from 0.25 to 0.75 the wrong half would have
            // its middle 200 away.
            EXPECT_LT(distance(middle, onRail((limits[0] + limits[1]) / 2)), 5);
        }
}

/// A ribbon that turns on its way, and one that stands upright to a direction.
TEST_F(ProfileCommand, GoesAlongWithTheGroupOfItsCurves) {
    for (const ProfileMode mode : {ProfileMode::Free, ProfileMode::Upright}) {
        Dag_node *const drawn = line({{{0, 0, 0}}, {{0, 10, 2}}}), *const along =
                                                                       line({{{0, 0, 0}}, {{80, 0, 30}}});
        auto made = std::make_unique<Profile>();
        made->profiles = {on(drawn)}, made->rail = {on(along)};
        made->mode = mode, made->stations = {{0, 1, 1, 0}, {1, 1, 1, 30}};
        const Profile& profile = install(std::move(made));
        ASSERT_EQ(profile.surfaces.size(), 1U);
        const auto corner = [&] {
            // Takes the surface as it stands in the world, with the transforms above it, since the
            // node's own geometry needn't show them.
            const ZqOwned<zq_surface> shown = MO_copy_world_surface(profile.surfaces[0]);
            return nurbs::pointAt(*shown, shown->u.end(), shown->v.end());
        };
        // Measured before grouping, as every placement below is compared with it.
        const qxLinear::Point before = corner();
        Dag_node* const group = make("half");
        // Only the two curves go into the group. The surface has to follow them through its
        // command.
        for (Dag_node* node : {drawn, along}) DAG_group_general(group, node, true, true);
        DagTransform mirrored, turned;
        // Mirroring swaps left and right, so a turn worked out again from the mirrored curves
        // could come out on the wrong side.
        mirrored.scale[0] = -1, turned.rotation[0] = 30, turned.rotation[1] = 50;
        // Each placement replaces the one before it, and the last, without any change, must bring
        // the corner back to where it began.
        for (const DagTransform& place : {mirrored, turned, DagTransform()}) {
            DAG_transform_set(group, place);
            MSG_send_dag_modified(group);
            MSG_send_update();
            EXPECT_LT(distance(corner(), before * DAG_transform_to_matrix(place)), 1e-3) << int(mode);
        }
    }
}

}  // namespace
